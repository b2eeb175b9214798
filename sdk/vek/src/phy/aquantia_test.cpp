#include "phy/aquantia.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "adapter.h"
#include "machine/models/lorvex/phy_model.h"
#include "module3/lorvex_adapter_fixture.h"
#include "testing/computer_fixture.h"
#include "testing/fail_each_step_fixture.h"
#include "testing/progress_fixture.h"
#include "testing/trace_fixture.h"

namespace {

using BYTES = std::vector<uint8_t>;
using PERCENTS = std::vector<uint64_t>;

constexpr MACHINE_PHY_FLASH_ID kParts[] = {MACHINE_COMMON_PHY_FLASH, MACHINE_BUFFERED_PHY_FLASH};

struct BENCH : LORVEX_OPEN_BENCH {
    explicit BENCH(MACHINE_PHY_FLASH_ID id = MACHINE_COMMON_PHY_FLASH,
                   uint16_t device = kLorvexV345X, const char* more = "")
        : LORVEX_OPEN_BENCH(device, 0, "", more) {
        Flash.Id = id;
    }

    VEK_STATUS Detect() { return VekDetectPhyFlash(Handle, &Info); }
    bool PhyHasItsFlash() { return MachinePhyHasItsFlash(&Phy) && !Handle->PhyFlash.Owned; }
    BYTES Stored(size_t count) { return BYTES(Flash.Bytes.begin(), Flash.Bytes.begin() + count); }
    void StickControl(uint16_t bits) { Phy.Forced[MachinePhyPlace(30, 0x100)] = {bits, bits}; }

    MACHINE_MDIO_PHY& Phy = LorvexModelPhy(Device);
    MACHINE_PHY_FLASH& Flash = LorvexModelPhyFlash(Device);
    VEK_PHY_FLASH_INFO Info = {};
};

BYTES Pattern(size_t length) {
    BYTES bytes(length);
    for (size_t i = 0; i < length; i++) bytes[i] = static_cast<uint8_t>(i * 7 + i / 256 + 1);
    return bytes;
}

TEST(AquantiaFlash, TheSizeFollowsFromTheIdentification) {
    struct {
        MACHINE_PHY_FLASH_ID id;
        uint32_t size;
    } const cases[] = {
        {{0x1F, 0x23, 0x00}, 0x4'0000},  {{0x1F, 0x44, 0x01}, 0x8'0000},
        {{0x1F, 0x25, 0x00}, 0x10'0000}, {{0x1F, 0x86, 0x00}, 0x20'0000},
        {{0x1F, 0x27, 0x13}, 0},         {{0x20, 0x20, 0x13}, 0x8'0000},
        {{0xEF, 0x40, 0xFF}, 0x20'0000}, {{0xC2, 0x24, 0x14}, 0},
        {{0xBF, 0x24, 0x13}, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::PrintToString(c.id));
        BENCH bench(c.id);
        EXPECT_EQ(bench.Detect(), c.size != 0 ? VEK_SUCCESS : VEK_NO_FLASH);
        EXPECT_EQ(bench.Info.MakerId, c.id[0]);
        EXPECT_EQ(bench.Info.DeviceId, c.id[1] * 256u + c.id[2]);
        EXPECT_EQ(bench.Info.Size, c.size);
        EXPECT_EQ(bench.Info.Detected, c.size != 0);
        EXPECT_TRUE(bench.PhyHasItsFlash());
    }
}

TEST(AquantiaFlash, TakesAndGivesBackTheInterfaceInOrder) {
    BENCH bench;
    uint16_t version = 0;
    EXPECT_EQ(VekGetExternalPhyFirmwareVersion(bench.Handle, &version), VEK_SUCCESS);
    EXPECT_EQ(version, 0x0402);
    EXPECT_EQ(VekGetExternalPhyKind(bench.Handle), 2u);
    bench.Phy.Writes.clear();
    EXPECT_EQ(VekAcquirePhyFlashOwnership(bench.Handle), VEK_SUCCESS);
    EXPECT_EQ(VekReleasePhyFlashOwnership(bench.Handle), VEK_SUCCESS);
    const std::vector<MACHINE_PHY_WRITE> expected = {
        {30, 0xC452, 3},    {30, 0x100, 0x2000},  {30, 0xC001, 0x41}, {30, 0xC006, 0x4000},
        {30, 0, 0x8000},    {30, 0, 0},           {30, 0xC006, 0},    {30, 0xC451, 0x1FF},
        {30, 0xC001, 0x41}, {30, 0xC001, 0x8041}, {30, 0xC001, 0x40}, {30, 0x100, 0},
        {30, 0xC452, 0},
    };
    EXPECT_EQ(bench.Phy.Writes, expected);
}

TEST(AquantiaFlash, AnImageIsWrittenInWholePagesAndReadBack) {
    for (const uint16_t device : {kLorvexV345X, kLorvexV345A}) {
        for (const MACHINE_PHY_FLASH_ID& part : kParts) {
            SCOPED_TRACE(testing::PrintToString(std::pair(device, part)));
            BENCH bench(part, device);
            std::ranges::fill(bench.Flash.Bytes, 0x5A);
            BYTES image = Pattern(1001);
            ASSERT_EQ(VekWritePhyFlashImage(bench.Handle, image.data(), 1001, 1, RecordProgress),
                      VEK_SUCCESS);
            EXPECT_EQ(RecordedProgress(), (PERCENTS{0, 25, 51, 76, 100}));

            RecordedProgress().clear();
            BYTES read(1001);
            EXPECT_EQ(bench.Handle->Table.ReadPhyFlashImage(bench.Handle, read.data(), 1001,
                                                            RecordProgress),
                      VEK_SUCCESS);
            EXPECT_EQ(read, image);
            EXPECT_EQ(RecordedProgress(), (PERCENTS{0, 25, 51, 76, 100}));
            image.resize(bench.Flash.Bytes.size(), 0xFF);
            EXPECT_TRUE(bench.Flash.Bytes == image);
            EXPECT_TRUE(bench.PhyHasItsFlash());
            EXPECT_EQ(bench.Flash.Violations, 0u);
        }
    }
}

TEST(AquantiaFlash, WordsAreStoredWithTheirHighByteFirst) {
    for (const MACHINE_PHY_FLASH_ID& part : kParts) {
        SCOPED_TRACE(testing::PrintToString(part));
        BENCH bench(part);
        std::ranges::fill(bench.Flash.Bytes, 0);
        ASSERT_EQ(VekErasePhyFlash(bench.Handle), VEK_SUCCESS);
        EXPECT_EQ(VekWritePhyFlash32(bench.Handle, 0x1'FFFE, 0x1234'5678), VEK_SUCCESS);
        const auto at = bench.Flash.Bytes.begin() + 0x1'FFFD;
        EXPECT_EQ(BYTES(at, at + 6), (BYTES{0xFF, 0x12, 0x34, 0x56, 0x78, 0xFF}));
        uint32_t value = 0;
        EXPECT_EQ(VekReadPhyFlash32(bench.Handle, 0x1'FFFF, &value), VEK_SUCCESS);
        EXPECT_EQ(value, 0x3456'78FFu);

        EXPECT_EQ(_VekAquantiaWritePhyFlash8(bench.Handle, 0x8'0000, 0), VEK_INVALID_PARAMETER);
        EXPECT_EQ(bench.Flash.Bytes[0], 0xFF);
        EXPECT_EQ(VekErasePhyFlash(bench.Handle), VEK_SUCCESS);
        EXPECT_EQ(*(at + 1), 0xFF);
        EXPECT_TRUE(bench.PhyHasItsFlash());
        EXPECT_EQ(bench.Flash.Violations, 0u);
    }
}

TEST(AquantiaFlash, TheCallersOwnershipOutlastsEveryOperation) {
    BENCH bench;
    ASSERT_EQ(VekAcquirePhyFlashOwnership(bench.Handle), VEK_SUCCESS);
    BYTES bytes = Pattern(4);
    EXPECT_EQ(_VekAquantiaWritePhyFlash8(bench.Handle, 9, 0), VEK_SUCCESS);  // detects on its way
    EXPECT_EQ(bench.Flash.Bytes[9], 0);
    EXPECT_EQ(VekErasePhyFlash(bench.Handle), VEK_SUCCESS);
    EXPECT_EQ(VekWritePhyFlashImage(bench.Handle, bytes.data(), 4, 0, nullptr), VEK_SUCCESS);
    EXPECT_EQ(_VekAquantiaReadPhyFlashImage(bench.Handle, bytes.data(), 4, nullptr), VEK_SUCCESS);
    EXPECT_EQ(std::ranges::count(bench.Phy.Writes, MACHINE_PHY_WRITE{30, 0xC452, 0}), 0);
    EXPECT_EQ(bench.Handle->PhyFlash.Owned, 1);
}

TEST(AquantiaFlash, AnotherPageSizeIsRefusedUntilThePowerHasBeenOff) {
    for (const bool held : {false, true}) {
        SCOPED_TRACE(held);
        BENCH bench(MACHINE_BUFFERED_PHY_FLASH);
        bench.Flash.PagesOf256 = false;
        if (held) {
            ASSERT_EQ(VekAcquirePhyFlashOwnership(bench.Handle), VEK_SUCCESS);
        }
        const TRACE_RECORDER trace(VEK_TRACE_FLASH);
        EXPECT_EQ(VekWritePhyFlash8(bench.Handle, 0, 1), VEK_FLASH_WRITE_FAILED);
        EXPECT_TRUE(trace.Has("PowerOn reset is required.\n"));
        EXPECT_EQ(VekWritePhyFlash8(bench.Handle, 0, 1), VEK_FLASH_WRITE_FAILED);
        EXPECT_EQ(bench.Flash.Bytes[0], 0xFF);
        EXPECT_EQ(bench.PhyHasItsFlash(), !held);
        MachinePhyFlashPowerOn(&bench.Flash);
        EXPECT_EQ(VekWritePhyFlash8(bench.Handle, 0, 1), VEK_SUCCESS);
    }
}

TEST(AquantiaFlash, EveryFaultOfTheHardwareHasItsStatus) {
    struct {
        const char* what;
        void (*spoil)(BENCH& bench);
        VEK_STATUS status;
    } const cases[] = {
        {"interface busy", [](BENCH& b) { b.StickControl(0x100); }, VEK_TIMEOUT},
        {"command never ends", [](BENCH& b) { b.StickControl(0x8000); }, VEK_TIMEOUT},
        {"write protected", [](BENCH& b) { b.Flash.Protected = true; }, VEK_CONFIGURATION_FAILED},
        {"erase fails", [](BENCH& b) { b.Flash.Worn = true; }, VEK_FLASH_ERASE_FAILED},
        {"slow erase", [](BENCH& b) { b.Flash.EraseTime = 14'800'000; }, VEK_SUCCESS},
        {"endless erase", [](BENCH& b) { b.Flash.EraseTime = 20'000'000; }, VEK_TIMEOUT},
        {"endless page", [](BENCH& b) { b.Flash.ByteTime = 20'000; }, VEK_TIMEOUT},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        BENCH bench;
        ASSERT_EQ(bench.Detect(), VEK_SUCCESS);
        c.spoil(bench);
        const uint8_t byte = 1;
        EXPECT_EQ(VekWritePhyFlashImage(bench.Handle, &byte, 1, 1, RecordProgress), c.status);
        EXPECT_EQ(RecordedProgress().empty(), c.status != VEK_SUCCESS);
        EXPECT_TRUE(bench.PhyHasItsFlash());
    }
    BENCH bench;
    bench.StickControl(0x8000);
    EXPECT_EQ(bench.Detect(), VEK_NO_FLASH);
}

TEST(AquantiaFlash, AByteLeavesItsPageAloneWhicheverAccessFails) {
    const BYTES before = Pattern(0x300);
    for (const char* more : {"", kDriverMode}) {
        SCOPED_TRACE(more);
        BENCH bench(MACHINE_BUFFERED_PHY_FLASH, kLorvexV345X, more);
        ASSERT_EQ(bench.Detect(), VEK_SUCCESS);
        FAILURE_PLAN plan = {.Event = MACHINE_REQUEST, .Stride = 1'283};
        if (more != kDriverMode) {
            plan = {.Stride = 13, .StrideFrom = 30, .Switch = [&](uint32_t n) {
                        return LorvexModelFailMdioCycle(bench.Device, n);
                    }};
        }
        FailEachStep(plan, [&](FAILING_STEP& step) {
            std::ranges::copy(before, bench.Flash.Bytes.begin());
            step.Arm();
            const VEK_STATUS status = VekWritePhyFlash8(bench.Handle, 0x1FE, 0x5A);
            EXPECT_TRUE(step.Disarm() || status == VEK_SUCCESS);
            BYTES expected = before;
            if (status == VEK_SUCCESS || bench.Flash.Bytes[0x1FE] == 0x5A) expected[0x1FE] = 0x5A;
            EXPECT_EQ(bench.Stored(0x300), expected);
            EXPECT_EQ(bench.Handle->PhyFlash.Owned, 0);
        });
    }
}

// The polls of a busy bit ask again, and so does the release.
TEST(AquantiaFlash, ALostAccessIsReportedOrTheImageIsWhole) {
    BENCH bench;
    ASSERT_EQ(bench.Detect(), VEK_SUCCESS);
    bench.Flash.CommandTime = bench.Flash.EraseTime = bench.Flash.ByteTime = 0;
    const BYTES image = Pattern(256);
    const auto fail = [&](uint32_t n) { return LorvexModelFailMdioCycle(bench.Device, n); };
    FailEachStep({.Stride = 2, .Switch = fail}, [&](FAILING_STEP& step) {
        bench.Flash.Bytes.assign(256, 0);
        step.Arm();
        const VEK_STATUS status =
            VekWritePhyFlashImage(bench.Handle, image.data(), 256, 1, nullptr);
        if (!step.Disarm()) {
            EXPECT_EQ(status, VEK_SUCCESS);
        }
        EXPECT_FALSE(bench.Handle->PhyFlash.Owned);
        EXPECT_TRUE(bench.PhyHasItsFlash());
        EXPECT_TRUE(status != VEK_SUCCESS || bench.Stored(256) == image);
    });
}

}  // namespace
