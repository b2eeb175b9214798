#include "module6/jorsk_flash.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <functional>
#include <utility>

#include "module6/jorsk_flash_fixture.h"
#include "module6/jorsk_spi.h"
#include "testing/fail_each_step_fixture.h"
#include "testing/progress_fixture.h"

namespace {

constexpr uint32_t kFlashBytes = 0x10'0000;
constexpr uint32_t kBlank = 0x2'0000;
constexpr char kAtmel[] = "flash=0x1F2701";

std::vector<uint32_t> SwitchWrites(uint32_t number) {
    return LOG_VIEW().Writes().In(4).At({4 * number}).Dwords();
}

// ---- Identification and ownership

TEST(JorskFlashIdentity, TheUtilitysOpeningOnlyAsks) {
    JORSK_BENCH bench;
    ModelSetRegister(bench.Device, JorskModelSwitchRegister(0x442), 0x11);
    ModelSetRegister(bench.Device, JorskModelSwitchRegister(0x443), 0x22);
    ModelSetRegister(bench.Device, JorskModelSwitchRegister(0xC29), 0x15);
    MachineClearLog();
    ASSERT_EQ(bench.Open(0x6000'0800), VEK_SUCCESS);

    LOG_VIEW log = LOG_VIEW().Of(bench.Device);
    const auto first = std::ranges::find(log.Rows, MACHINE_READ, &MACHINE_LOG_ROW::Event);
    log.Rows.erase(log.Rows.begin(), first);
    EXPECT_EQ(log.Order({0, 0x2000, 0x30A4, 4 * 0x1886A}),
              "r0 cmd100 r2000 cmd100 r2000 w2000 r30A4 w30A4 r30A4 w30A4 cmd9F r30A4 w30A4 r30A4 "
              "w30A4 r2000 "
              "w2000 r621A8");
    EXPECT_EQ(SwitchWrites(0xC29), (std::vector<uint32_t>{0x415, 0xEC00, 0x8400, 0x8000}));
    EXPECT_EQ(SwitchWrites(0x800), (std::vector<uint32_t>{1, 0}));
    EXPECT_EQ(SwitchWrites(0x442), (std::vector<uint32_t>{UINT32_MAX, 0x11}));
    EXPECT_EQ(SwitchWrites(0x443), (std::vector<uint32_t>{UINT32_MAX, 0x22}));
    EXPECT_TRUE(bench.Writes().empty());

    // Then the configuration words, and last the vital product data.
    log.Rows.erase(log.Rows.begin(),
                   std::ranges::find(log.Rows, 4 * 0x1886A, &MACHINE_LOG_ROW::Place));
    const std::vector<uint64_t> places = log.Only(MACHINE_CONFIG_READ).Places();
    ASSERT_GT(places.size(), 5u);
    EXPECT_EQ(std::vector(places.begin(), places.begin() + 5),
              (std::vector<uint64_t>{0xB2, 0x7C, 0x74, 0x82, 0x78}));
    EXPECT_EQ(places.back(), 0xE4u);
}

TEST(JorskFlashIdentity, FollowsTheJedecId) {
    struct {
        const char* settings;
        VEK_STATUS status;
        uint16_t id;
        uint32_t capacity, page;
        const char* commands;
    } const cases[] = {
        {"flash=0xEF4016", VEK_SUCCESS, 0xEF40, 4 << 20, 256, "own 9F"},
        {kAtmel, VEK_SUCCESS, 0x1F27, 4 << 20, 512, "own 9F"},
        {"flash=0x1F2701 page=528", VEK_SUCCESS, 0x1F27, 4 << 20, 528, "own 9F 3D@2A80A6"},
        {"flash=0xC22014", VEK_SUCCESS, 0xC220, 1 << 20, 4096, "own 9F 6 1@20000"},
        {"flash=0xBF8E14", VEK_SUCCESS, 0xBF8E, 1 << 20, 4096, "own 9F 50 1@20000"},
        {"flash=0x123414", VEK_SUCCESS, 0xFDFD, 1 << 20, 0, "own 9F"},
        {"flash=0xFFFFFF", VEK_NO_FLASH, 0, 0, 0, "own 9F"},
        {"bar4=0", VEK_RESOURCE_UNAVAILABLE, 0, 0, 0, ""},
        {"hold=nvm", VEK_TIMEOUT, 0, 0, 0, ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.settings);
        JORSK_FLASH_BENCH bench(c.settings, VEK_INIT_PCI_COMMAND);
        uint16_t id = 0;
        uint32_t size = 1;
        EXPECT_EQ(VekGetFlashId(bench.Handle, &id), c.status);
        EXPECT_EQ(bench.Commands(), c.commands);
        EXPECT_EQ(id, c.id);
        EXPECT_EQ(bench.Handle->Flash.FlashDeviceSize, c.capacity);
        EXPECT_EQ(bench.Handle->Flash.SmallSectorSize, c.page);
        EXPECT_EQ(VekGetFlashSize(bench.Handle, &size), id != 0 ? VEK_SUCCESS : VEK_NO_FLASH);
        EXPECT_EQ(size, id != 0 ? kFlashBytes : 0);
        EXPECT_TRUE(bench.IsAtRest());
        if (id == 0) continue;
        EXPECT_EQ(VekGetFlashId(bench.Handle, &id), VEK_SUCCESS);
        EXPECT_EQ(bench.Commands(), "");
    }
}

TEST(JorskFlashIdentity, AProtectedPartIsReadAndRefusesEveryChange) {
    JORSK_FLASH_BENCH bench("flash=0xC22014");
    bench.Flash().StaysProtected = true;
    ASSERT_EQ(bench.Open(VEK_INIT_FLASH), VEK_SUCCESS);
    const JORSK_BYTES before = bench.Content(0, kFlashBytes);
    JORSK_BYTES data(kFlashBytes);
    uint32_t length = kFlashBytes;
    EXPECT_EQ(VekReadFlashImage(bench.Handle, data.data(), &length, nullptr), VEK_SUCCESS);
    EXPECT_TRUE(data == before);

    const std::function<VEK_STATUS(VEK_ADAPTER_HANDLE)> changes[] = {
        VekEraseFlashImage,
        [](auto h) { return VekEraseFlashRegion(h, kBlank, 1); },
        [](auto h) { return VekWriteFlash8(h, kBlank, 0); },
        [&](auto h) { return VekWriteFlashRegion(h, data.data(), 0x1000, kBlank, nullptr); },
        [&](auto h) {
            return VekWriteFlashRegionEx(h, data.data(), 600, kBlank, VEK_FLASH_SKIP_ERASE,
                                         nullptr);
        },
        [&](auto h) { return VekWriteFlashImage(h, data.data(), kFlashBytes, nullptr); },
    };
    for (const auto& change : changes) {
        SCOPED_TRACE(&change - changes);
        MachineClearLog();
        EXPECT_EQ(change(bench.Handle), VEK_FLASH_REGION_PROTECTED);
        EXPECT_TRUE(LOG_VIEW().Commands().At({0x02, 0x20, 0xC7}).Rows.empty());
        EXPECT_TRUE(bench.IsAtRest());
    }
}

TEST(JorskFlashIdentity, AnotherOpeningLiftsTheProtectionThatAFailureLeft) {
    JORSK_FLASH_BENCH bench("flash=0xC22014");
    const JORSK_BYTES before = bench.Content(0, 0x8000);
    FailEachStep({}, [&](FAILING_STEP& step) {
        ASSERT_EQ(VekAcquireFlashOwnership(bench.Handle, VEK_FLASH_OWNERSHIP_WRITE), VEK_SUCCESS);
        ASSERT_EQ(_VekJorskEnableSpi(bench.Handle), VEK_SUCCESS);
        ASSERT_EQ(_VekJorskWriteStatusRegister(bench.Handle, 0), VEK_SUCCESS);
        ASSERT_EQ(_VekJorskDisableSpi(bench.Handle), VEK_SUCCESS);
        ASSERT_EQ(VekReleaseFlashOwnership(bench.Handle), VEK_SUCCESS);
        bench.Close();
        std::ranges::copy(before, bench.Flash().Bytes.begin());
        step.Arm();
        ASSERT_EQ(bench.Open(VEK_INIT_FLASH), VEK_SUCCESS);
        step.Disarm();
        const bool erased = VekEraseFlashRegion(bench.Handle, 0x4000, 1) == VEK_SUCCESS;
        EXPECT_EQ(bench.Content(0x4000, 0x1000) == JORSK_BYTES(0x1000, 0xFF), erased);
        MachineDelay(60'000'000);  // of another agent at the flash
        ASSERT_EQ(bench.Open(VEK_INIT_FLASH), VEK_SUCCESS);
        EXPECT_EQ(VekEraseFlashRegion(bench.Handle, 0x5000, 1), VEK_SUCCESS);
        EXPECT_EQ(bench.Content(0x5000, 0x1000), JORSK_BYTES(0x1000, 0xFF));
    });
}

TEST(JorskFlashOwnership, TheCallersOwnStaysAndAnothersIsAwaited) {
    for (const uint8_t mode : {VEK_FLASH_OWNERSHIP_READ, VEK_FLASH_OWNERSHIP_WRITE}) {
        JORSK_FLASH_BENCH bench;
        ASSERT_EQ(VekAcquireFlashOwnership(bench.Handle, mode), VEK_SUCCESS);
        uint8_t byte = 0x5A;
        EXPECT_EQ(VekEraseFlashRegion(bench.Handle, kBlank, 1), VEK_SUCCESS);
        EXPECT_EQ(VekWriteFlash8(bench.Handle, kBlank, byte), VEK_SUCCESS);
        EXPECT_EQ(VekReadFlash8(bench.Handle, kBlank, &byte), VEK_SUCCESS);
        EXPECT_EQ(bench.Commands(),
                  "own 6 6 20@20000 4 3@20000 6 2@20000 4 3@20000 3@20000 3@20000 3@20000");
        EXPECT_EQ(VekEraseFlashImage(bench.Handle), VEK_SUCCESS);
        EXPECT_EQ(bench.Commands().rfind("6 C7 4 3 3@1000 ", 0), 0u);
        EXPECT_EQ(bench.Handle->Flash.WriteOwned, mode);
        EXPECT_EQ(VekReleaseFlashOwnership(bench.Handle), VEK_SUCCESS);
        EXPECT_TRUE(bench.IsAtRest());
    }
    uint8_t byte = 7;
    {
        JORSK_FLASH_BENCH bench("hold=nvm");
        EXPECT_EQ(
            MillisecondsOf([&] { EXPECT_EQ(VekReadFlash8(bench.Handle, 0, &byte), VEK_TIMEOUT); }),
            8000u);
        EXPECT_TRUE(LoggedWrites().empty());
    }
    JORSK_FLASH_BENCH bench("bar4=0");
    EXPECT_EQ(VekReadFlash8(bench.Handle, 0, &byte), VEK_NOT_ENABLED);
    EXPECT_EQ(byte, 7);
}

// ---- Data

TEST(JorskFlash, ValuesLieLowByteFirstAlsoAcrossPages) {
    for (const char* settings : {"", kAtmel}) {
        JORSK_FLASH_BENCH bench(settings);
        constexpr uint32_t kAt = kBlank + 0x1F7;
        EXPECT_EQ(VekWriteFlash8(bench.Handle, kAt, 1), VEK_SUCCESS);
        EXPECT_EQ(VekWriteFlash16(bench.Handle, kAt + 1, 0x0302), VEK_SUCCESS);
        EXPECT_EQ(VekWriteFlash32(bench.Handle, kAt + 3, 0x0706'0504), VEK_SUCCESS);
        EXPECT_EQ(VekWriteFlash32(bench.Handle, kAt + 7, 0x0B0A'0908), VEK_SUCCESS);
        EXPECT_EQ(bench.Content(kAt, 12), (JORSK_BYTES{1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 0xFF}));
        uint16_t word = 0;
        uint32_t dword = 0;
        EXPECT_EQ(VekReadFlash16(bench.Handle, kAt + 2, &word), VEK_SUCCESS);
        EXPECT_EQ(VekReadFlash32(bench.Handle, kAt + 6, &dword), VEK_SUCCESS);
        EXPECT_EQ(word, 0x0403);
        EXPECT_EQ(dword, 0x0A09'0807u);
        EXPECT_EQ(_VekJorskReadFlash(bench.Handle, 0, &dword, VEK_JORSK_FLASH_WIDTH{3}),
                  VEK_INVALID_PARAMETER);
        EXPECT_TRUE(bench.IsAtRest());
    }
}

TEST(JorskFlash, ARegionIsErasedAndProgrammedPageByPage) {
    struct {
        const char* settings;
        uint32_t offset, size;
        const char* commands;
    } const cases[] = {
        {"", 0x100, 301, "own 6 6 20 4 3 own 6 2@100 6 2@200 4 own 3@100"},
        {"flash=0xC22014", 0x4F00, 258,
         "own 6 6 20@4000 6 20@5000 4 3@4000 3@5000 own 6 2@4F00 6 2@5000 4 own 3@4F00"},
        {"flash=0x207114", 0x1000, 3, "own 6 6 20@1000 4 3@1000 own 6 2@1000 4 own 3@1000"},
        {kAtmel, 0x4E00, 600,
         "own 6 50@4000 50@5000 4 3@4000 3@5000 own 6 82@4E00 82@5000 4 own 3@4E00"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.commands);
        JORSK_FLASH_BENCH bench(c.settings);
        const JORSK_BYTES data = JorskPattern(c.size, 1);
        JORSK_BYTES expected = bench.Content(0, 0x8000);
        std::fill(&expected[c.offset & ~0xFFF], &expected[(c.offset + c.size + 0xFFF) & ~0xFFF],
                  0xFF);
        std::ranges::copy(data, &expected[c.offset]);
        ASSERT_EQ(VekEraseFlashRegion(bench.Handle, c.offset, c.size), VEK_SUCCESS);
        ASSERT_EQ(VekWriteFlashRegionEx(bench.Handle, data.data(), c.size, c.offset,
                                        VEK_FLASH_SKIP_ERASE, nullptr),
                  VEK_SUCCESS);
        EXPECT_EQ(bench.Commands(), c.commands);
        EXPECT_EQ(bench.Content(0, 0x8000), expected);

        JORSK_BYTES back(c.size);
        uint32_t length = c.size;
        EXPECT_EQ(_VekJorskReadFlashData(bench.Handle, c.offset, back.data(), &length, nullptr),
                  VEK_SUCCESS);
        EXPECT_EQ(back, data);
        EXPECT_TRUE(bench.IsAtRest());
    }
}

TEST(JorskFlash, ARegionKeepsItsNeighboursUnderOneOwnership) {
    for (const char* settings : {"", kAtmel}) {
        for (const auto& [offset, size] : {std::pair(0x4E00u, 600u),
                                           {0x4000, 1},
                                           {0x4200, 0xE00},
                                           {0x4000, 0x1000},
                                           {0x4FFD, 9}}) {
            SCOPED_TRACE(testing::Message() << settings << offset);
            JORSK_FLASH_BENCH bench(settings);
            const JORSK_BYTES data = JorskPattern(size, 1);
            JORSK_BYTES expected = bench.Content(0, 0x8000);
            std::ranges::copy(data, &expected[offset]);
            ASSERT_EQ(VekWriteFlashRegion(bench.Handle, data.data(), size, offset, nullptr),
                      VEK_SUCCESS);
            EXPECT_EQ(bench.Commands().rfind("own"), 0u);
            EXPECT_EQ(bench.Content(0, 0x8000), expected);
            EXPECT_TRUE(bench.IsAtRest());
        }
    }
}

TEST(JorskFlash, TheWholeFlashIsReadAndErased) {
    for (const char* settings : {"", kAtmel}) {
        JORSK_BENCH bench(settings);
        ASSERT_EQ(bench.Open(VEK_INIT_FLASH), VEK_SUCCESS);
        const std::span part = JorskModelFlash(bench.Device).Bytes;
        part[kFlashBytes - 1] = part.back() = 0x42;
        JORSK_BYTES image(kFlashBytes);
        for (uint32_t length : {kFlashBytes - 1, kFlashBytes + 1}) {
            EXPECT_EQ(VekReadFlashImage(bench.Handle, image.data(), &length, nullptr),
                      VEK_NOT_ENOUGH_SPACE);
            EXPECT_EQ(length, kFlashBytes);
        }
        uint32_t length = kFlashBytes;
        if (*settings == 0) {
            EXPECT_EQ(VekReadFlashImage(bench.Handle, image.data(), &length, RecordProgress),
                      VEK_SUCCESS);
            EXPECT_TRUE(std::ranges::equal(image, part));
            EXPECT_EQ(RecordedProgress().size(), kFlashBytes / 100);
            EXPECT_EQ(RecordedProgress().back(), 99u);
        }
        EXPECT_EQ(VekEraseFlashImage(bench.Handle), VEK_SUCCESS);
        EXPECT_EQ(std::ranges::count(part.first(0x8000), 0xFF), 0x8000);
        EXPECT_EQ(part.back(), 0xFF);
    }
}

TEST(JorskFlash, WhatCannotBeDoneSendsNothing) {
    JORSK_BYTES data = JorskPattern(0x2000, 2);
    using ACTION = std::function<VEK_STATUS(VEK_ADAPTER_HANDLE)>;
    const auto region = [&](uint32_t offset, uint32_t options = 0) -> ACTION {
        return [&, offset, options](auto h) {
            return VekWriteFlashRegionEx(h, data.data(), 0x2000, offset, options, nullptr);
        };
    };
    const auto image = [&](uint32_t size) -> ACTION {
        return [&, size](auto h) {
            return VekWriteFlashImageEx(h, data.data(), size, VEK_FLASH_OVERWRITE_MAC, nullptr);
        };
    };
    const ACTION byte = [](auto h) { return VekWriteFlash8(h, 0, 0); };
    const ACTION behind = [](auto h) { return VekWriteFlash32(h, kFlashBytes - 3, 0); };
    const ACTION sector = [](auto h) { return VekEraseFlashRegion(h, 0x1000, 1); };
    struct {
        const char* settings;
        ACTION action;
        VEK_STATUS status;
    } const cases[] = {
        {"", region(kFlashBytes - 0x1000), VEK_INVALID_PARAMETER},
        {"", region(0xFFFF'F000), VEK_INVALID_PARAMETER},
        {"", region(0xFFFF'F000, VEK_FLASH_SKIP_ERASE), VEK_FLASH_IMAGE_BAD},
        {"", region(0x1004, VEK_FLASH_SKIP_ERASE), VEK_INVALID_PARAMETER},
        {kAtmel, region(0x1100, VEK_FLASH_SKIP_ERASE), VEK_INVALID_PARAMETER},
        {"", behind, VEK_INVALID_PARAMETER},
        {"", image(0), VEK_FLASH_IMAGE_BAD},
        {"", image(kFlashBytes + 1), VEK_FLASH_IMAGE_BAD},
        {"",
         [&](auto h) {
             uint32_t length = 8;
             return _VekJorskReadFlashData(h, 0xFFFF'FFFC, data.data(), &length, nullptr);
         },
         VEK_NOT_ENOUGH_SPACE},
        // An unknown part.
        {"flash=0x123414", region(0), VEK_FLASH_WRITE_FAILED},
        {"flash=0x123414", byte, VEK_FLASH_WRITE_FAILED},
        {"flash=0x123414", VekEraseFlashImage, VEK_FLASH_WRITE_FAILED},
        // Without a chip erase, without a sector erase, and with one of 256 bytes.
        {"flash=0x9D1314", image(0x2000), VEK_FLASH_WRITE_FAILED},
        {"flash=0x202014", image(0x2000), VEK_FLASH_WRITE_FAILED},
        {"flash=0x202014", sector, VEK_FLASH_WRITE_FAILED},
        {"flash=0x208014", region(0), VEK_FLASH_WRITE_FAILED},
        // Programmed by words, protected, and with long pages.
        {"flash=0xBF8E14", image(0x2000), VEK_FLASH_WRITE_FAILED},
        {"flash=0x1C3014", region(0), VEK_FLASH_WRITE_FAILED},
        {"flash=0x1F2701 page=528", region(0), VEK_FLASH_WRITE_FAILED},
        {"flash=0x1F2701 page=528", sector, VEK_FLASH_WRITE_FAILED},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        JORSK_FLASH_BENCH bench(c.settings);
        EXPECT_EQ(c.action(bench.Handle), c.status);
        EXPECT_EQ(bench.Commands(), "");
        uint32_t value = 0;
        EXPECT_EQ(VekReadFlash32(bench.Handle, 0x4321, &value), VEK_SUCCESS);
        EXPECT_EQ(std::memcmp(&value, &bench.Flash().Bytes[0x4321], 4), 0);
    }
}

// ---- Failures

TEST(JorskFlash, APartThatStaysBusyIsReported) {
    const uint8_t data[600] = {};
    const auto program = [&](VEK_ADAPTER_HANDLE h) {
        return VekWriteFlashRegionEx(h, data, sizeof data, 0, VEK_FLASH_SKIP_ERASE, nullptr);
    };
    struct {
        const char* settings;
        std::function<VEK_STATUS(VEK_ADAPTER_HANDLE)> action;
        VEK_STATUS status;
    } const cases[] = {
        {"", VekEraseFlashImage, VEK_FLASH_WRITE_FAILED},
        {"", [](auto h) { return VekEraseFlashRegion(h, 0, 0x2000); }, VEK_TIMEOUT},
        {"", [](auto h) { return VekWriteFlash8(h, 0, 0); }, VEK_TIMEOUT},
        {"", program, VEK_FLASH_BUSY},
        {kAtmel, VekEraseFlashImage, VEK_FLASH_WRITE_FAILED},
        {kAtmel, program, VEK_FLASH_BUSY},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        JORSK_BENCH bench(c.settings);
        ASSERT_EQ(bench.Open(VEK_INIT_FLASH), VEK_SUCCESS);
        JORSK_MODEL_FLASH& flash = JorskModelFlash(bench.Device);
        flash.StaysBusy = true;
        EXPECT_EQ(c.action(bench.Handle), c.status);
        EXPECT_FALSE(flash.Selected || bench.Handle->Flash.WriteOwned);
    }
}

TEST(JorskFlash, EveryStalledTransferIsReported) {
    for (const char* settings : {"", kAtmel}) {
        JORSK_FLASH_BENCH bench(settings);
        const FAILURE_PLAN plan = {.Stride = 41, .StrideFrom = 20, .Switch = [&](uint32_t n) {
                                       return std::exchange(bench.Flash().StallIn, n) == 0;
                                   }};
        const JORSK_BYTES data = JorskPattern(262, 3);
        FailEachStep(plan, [&](FAILING_STEP& step) {
            JORSK_BYTES back(6);
            uint32_t length = back.size();
            uint16_t word = 0;
            MachineClearLog();
            step.Arm();
            VEK_STATUS status = VekEraseFlashRegion(bench.Handle, kBlank, 1);
            if (status == VEK_SUCCESS) {
                status = VekWriteFlashRegionEx(bench.Handle, data.data(), data.size(), kBlank,
                                               VEK_FLASH_SKIP_ERASE, nullptr);
            }
            if (status == VEK_SUCCESS) {
                EXPECT_EQ(bench.Content(kBlank, data.size()), data);
                status =
                    _VekJorskReadFlashData(bench.Handle, kBlank, back.data(), &length, nullptr);
            }
            if (status == VEK_SUCCESS) status = VekReadFlash16(bench.Handle, kBlank, &word);
            if (status == VEK_SUCCESS) status = VekWriteFlash16(bench.Handle, kBlank, word);
            EXPECT_EQ(status, step.Disarm() ? VEK_TIMEOUT : VEK_SUCCESS);
            EXPECT_TRUE(bench.IsAtRest());
        });
    }
}

TEST(JorskFlash, NoLostWritePassesForAProgrammedRegion) {
    JORSK_FLASH_BENCH bench;
    const std::span region = bench.Flash().Bytes.subspan(kBlank, 30);
    const JORSK_BYTES data = JorskPattern(region.size(), 3);
    FailEachStep({MACHINE_WRITE}, [&](FAILING_STEP& step) {
        std::ranges::fill(region, 0xFF);
        step.Arm();
        const VEK_STATUS status = VekWriteFlashRegionEx(bench.Handle, data.data(), data.size(),
                                                        kBlank, VEK_FLASH_SKIP_ERASE, nullptr);
        EXPECT_TRUE(step.Disarm() || status == VEK_SUCCESS);
        EXPECT_TRUE(status != VEK_SUCCESS || std::ranges::equal(region, data));
        ModelSetRegister(bench.Device, JorskModelSwitchRegister(0x800), 0);
    });
}

// Whatever fails once: what a region write erases is still in its memory.
TEST(JorskFlash, NoSingleFailureLosesDataOrLeavesTheFlashLocked) {
    for (const MACHINE_EVENT event : {MACHINE_COMMAND, MACHINE_REQUEST, MACHINE_WRITE}) {
        JORSK_BENCH bench("", event == MACHINE_REQUEST ? kDriverMode : "");
        ASSERT_EQ(bench.Open(VEK_INIT_FLASH), VEK_SUCCESS);
        const std::span part = JorskModelFlash(bench.Device).Bytes.first(0x8000);
        const JORSK_BYTES before(part.begin(), part.end());
        const JORSK_BYTES data = JorskPattern(262, 3);
        FailEachStep({.Event = event, .Stride = 307, .StrideFrom = 40}, [&](FAILING_STEP& step) {
            JORSK_BYTES expected = before;
            std::ranges::copy(before, part.begin());
            step.Arm();
            VEK_STATUS status =
                VekWriteFlashRegion(bench.Handle, data.data(), data.size(), 0x4100, nullptr);
            if (status == VEK_SUCCESS) {
                std::ranges::copy(data, &expected[0x4100]);
                EXPECT_TRUE(std::ranges::equal(part, expected));
                status = VekEraseFlashRegion(bench.Handle, 0x5000, 1);
            }
            if (status == VEK_SUCCESS) status = VekWriteFlash32(bench.Handle, 0x5000, 0x1234'5678);
            uint32_t value = 0;
            if (status == VEK_SUCCESS) {
                EXPECT_EQ(std::memcmp(&part[0x5000], "\x78\x56\x34\x12", 4), 0);
                status = VekReadFlash32(bench.Handle, 0x4104, &value);
            }
            if (status == VEK_SUCCESS) {
                EXPECT_EQ(std::memcmp(&value, &data[4], 4), 0);
            }
            step.Disarm();
            MachineDelay(60'000'000);
            // Nobody can tell a release that got lost from the next owner.
            if (event == MACHINE_WRITE) {
                ModelSetRegister(bench.Device, JorskModelSwitchRegister(0x800), 0);
            }
            EXPECT_EQ(VekReadFlash32(bench.Handle, 0x4000, &value), VEK_SUCCESS);
            EXPECT_EQ(std::memcmp(&value, &before[0x4000], 4), 0);
        });
    }
}

}  // namespace
