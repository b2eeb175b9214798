#include "module5/flash/brenq_flash.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>

#include "module5/brenq_fixture.h"
#include "module5/brenq_log_fixture.h"
#include "testing/fail_each_step_fixture.h"
#include "testing/log_fixture.h"

namespace {

constexpr uint32_t kMegabyte = 1 << 20;
constexpr uint32_t kPlace = 0x30'0100;

using BYTES = std::vector<uint8_t>;

BYTES BytesAt(MACHINE_DEVICE* device, uint32_t offset, uint32_t count) {
    const auto bytes = BrenqModelFlash(device).subspan(offset, count);
    return {bytes.begin(), bytes.end()};
}

TEST(BrenqFlash, IsIdentifiedAndMappedWhereItsWindowLies) {
    struct {
        const char* settings;
        uint16_t id;
        uint32_t usable_mb;
        uint32_t part_mb;
        uint32_t offset_mb;
        uint32_t window_field;
    } const cases[] = {
        {"", 0xFEFE, 4, 4, 4, 6},
        {"flash=8", 0xFEFE, 8, 8, 8, 7},
        {"window=7", 0xFEFE, 4, 4, 4, 6},  // shrunk to the part, and so moved
        {"window=5", 0xFEFE, 2, 4, 4, 5},
        {"flash=2 flashid=0x7777", 0xFEFE, 2, 2, 4, 5},           // unknown: as the window
        {"flash=1 flashid=0x9D13 window=6", 0xFEFE, 1, 1, 4, 6},  // too small to shrink to
        {"blank=1", 0x0102, 4, 4, 4, 6},
        {"device=0x37CC", 0xFEFE, 8, 8, 8, 7},
        {"device=0x37CC blank=1 flash=1 window=7", 0xFEFE, 1, 1, 8, 7},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.settings);
        BRENQ_OPEN_BENCH bench(c.settings);
        VEK_FLASH_INFO flash;
        ASSERT_EQ(VekGetFlashInformation(bench.Handle, &flash), VEK_SUCCESS);
        EXPECT_EQ(flash.FlashId, c.id);
        EXPECT_EQ(flash.FlashSize, c.usable_mb * kMegabyte);
        EXPECT_EQ(flash.FlashDeviceSize, c.part_mb * kMegabyte);
        EXPECT_EQ(flash.FlashBarAddress - bench.Handle->Registers.PhysicalAddress,
                  c.offset_mb * kMegabyte);
        EXPECT_EQ(ModelRegister(bench.Device, 0xBE484) >> 6 & 7, c.window_field);

        BrenqModelFlash(bench.Device)[flash.FlashSize - 1] = 0x5A;
        uint8_t last = 0;
        EXPECT_EQ(VekReadFlash8(bench.Handle, flash.FlashSize - 1, &last), VEK_SUCCESS);
        EXPECT_EQ(last, 0x5A);
        EXPECT_EQ(VekReadFlash8(bench.Handle, flash.FlashSize, &last), VEK_INVALID_PARAMETER);
    }
}

TEST(BrenqFlash, APartWithBlockProtectionIsLeftAloneInNormalMode) {
    BRENQ_BENCH bench("flashid=0x1F47");
    MachineClearLog();
    ASSERT_EQ(bench.Open(), VEK_SUCCESS);
    EXPECT_EQ(LoggedOrder({0xB6108}).find('w'), std::string::npos);
}

TEST(BrenqFlash, ReadsTheSameOnEveryPathAndKeepsTheCallersLock) {
    struct {
        const char* what;
        const char* settings;
        bool mapped;
        uint32_t lock;
    } const cases[] = {
        {"window", "", true, 0},
        {"firmware", "", false, 0},
        {"firmware, under a read lock", "", false, 1},
        {"firmware, under a write lock", "", false, 2},
        {"pins", "blank=1", false, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        BRENQ_OPEN_BENCH bench(c.settings);
        std::memcpy(&BrenqModelFlash(bench.Device)[kPlace], "\x11\x22\x33\x44", 4);
        if (!c.mapped) _VekBrenqUnmapFlash(bench.Handle);
        if (c.lock != 0) {
            ASSERT_EQ(VekAcquireFlashOwnership(bench.Handle, c.lock == 2), VEK_SUCCESS);
        }
        uint8_t byte = 0;
        uint16_t word = 0;
        uint32_t dword = 0;
        EXPECT_EQ(VekReadFlash8(bench.Handle, kPlace + 3, &byte), VEK_SUCCESS);
        EXPECT_EQ(VekReadFlash16(bench.Handle, kPlace + 2, &word), VEK_SUCCESS);
        EXPECT_EQ(VekReadFlash32(bench.Handle, kPlace, &dword), VEK_SUCCESS);
        EXPECT_EQ(byte, 0x44);
        EXPECT_EQ(word, 0x4433);
        EXPECT_EQ(dword, 0x4433'2211u);
        EXPECT_EQ(BrenqModelNvmAccess(bench.Device), c.lock);
        EXPECT_EQ(VekGetFlashSize(bench.Handle, &dword), c.mapped ? VEK_SUCCESS : VEK_NO_FLASH);
        void* window = nullptr;
        EXPECT_EQ(_VekBrenqGetFlashAddresses(bench.Handle, &window, nullptr),
                  c.mapped ? VEK_SUCCESS : VEK_NO_FLASH);
        EXPECT_EQ(window != nullptr, c.mapped);
        EXPECT_EQ(VekGetFlashId(bench.Handle, &word),
                  c.mapped ? VEK_SUCCESS : VEK_FLASH_NOT_MAPPED);
    }
}

TEST(BrenqFlash, AReadFailsOnEveryPathThatIsBlocked) {
    struct {
        const char* what;
        const char* settings;
        bool mapped;
        uint32_t mask;
        uint32_t bits;
    } const cases[] = {
        {"busy", "", true, 0x4000'0030, 0x4000'0030},
        {"no grant", "blank=1", false, 0x20, 0},
        {"refused by the firmware", "", false, 0, 0},
    };
    for (const auto& c : cases) {
        BRENQ_OPEN_BENCH bench(c.settings);
        if (!c.mapped) _VekBrenqUnmapFlash(bench.Handle);
        ModelForceBits(bench.Device, 0xB6108, c.mask, c.bits);
        BrenqModelAnswer(bench.Device, 0x0701, 0x41);
        uint16_t word = 0;
        EXPECT_EQ(VekReadFlash16(bench.Handle, kPlace, &word), VEK_FLASH_READ_FAILED) << c.what;
        EXPECT_EQ(BrenqModelNvmAccess(bench.Device), 0u);
    }
}

TEST(BrenqFlash, WritesInTheByteOrderOfItsPath) {
    struct {
        const char* settings;
        VEK_STATUS status;
        BYTES bytes;
    } const cases[] = {
        {"blank=1", VEK_SUCCESS, {0x44, 0x33, 0x22, 0x11, 0x66, 0x55, 0x77, 0xFF}},
        {"direct=1", VEK_SUCCESS, {0x11, 0x22, 0x33, 0x44, 0x55, 0x66, 0x77, 0xFF}},
        {"", VEK_NOT_IMPLEMENTED, BYTES(8, 0xFF)},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.settings);
        BRENQ_OPEN_BENCH bench(c.settings);
        std::ranges::fill(BrenqModelFlash(bench.Device).subspan(kPlace, 8), 0xFF);
        EXPECT_EQ(_VekBrenqWriteFlash32(bench.Handle, kPlace, 0x1122'3344), c.status);
        EXPECT_EQ(_VekBrenqWriteFlash16(bench.Handle, kPlace + 4, 0x5566), c.status);
        EXPECT_EQ(_VekBrenqWriteFlash8(bench.Handle, kPlace + 6, 0x77), c.status);
        EXPECT_EQ(BytesAt(bench.Device, kPlace, 8), c.bytes);

        const BYTES start = BytesAt(bench.Device, 0, 4);
        EXPECT_NE(_VekBrenqWriteFlash32(bench.Handle, 4 * kMegabyte - 2, 0), VEK_SUCCESS);
        EXPECT_NE(_VekBrenqWriteFlash32(bench.Handle, 16 * kMegabyte, 0), VEK_SUCCESS);
        EXPECT_EQ(BytesAt(bench.Device, 0, 4), start);
    }
}

TEST(BrenqFlash, AByteProgrammerThatHangsFailsTheWrite) {
    BRENQ_OPEN_BENCH bench("direct=1");
    for (const uint32_t busy : {1u << 27, 1u << 30}) {
        ModelForceBits(bench.Device, 0xB6120, busy, busy);
        EXPECT_EQ(VekWriteFlash8(bench.Handle, kPlace, 0), VEK_RESOURCE_UNAVAILABLE);
    }
}

TEST(BrenqFlash, AnAdapterThatIsGoneHasWrittenNothing) {
    BRENQ_OPEN_BENCH bench("direct=1");
    bench.Handle->Table.WriteMacRegister32 = [](VEK_ADAPTER_HANDLE, uint32_t, uint32_t) {
        ModelForceBits(MachineDevice("0:3:0.0"), 0xB6120, UINT32_MAX, UINT32_MAX);
        return VEK_SUCCESS;
    };
    EXPECT_EQ(VekWriteFlash8(bench.Handle, kPlace, 0), VEK_FLASH_WRITE_FAILED);
}

TEST(BrenqFlash, IsErasedWholeOrSaysThatItWasNot) {
    BRENQ_OPEN_BENCH bench("blank=1");
    EXPECT_EQ(VekEraseFlashImage(bench.Handle), VEK_SUCCESS);
    EXPECT_EQ(std::ranges::count(BrenqModelFlash(bench.Device), 0xFF), 4 * kMegabyte);

    ModelForceBits(bench.Device, 0xB6108, 1u << 30, 1u << 30);
    const uint64_t start = MachineTime();
    EXPECT_EQ(VekEraseFlashImage(bench.Handle), VEK_FLASH_WRITE_FAILED);
    EXPECT_NEAR((MachineTime() - start) / 1e6, 400, 1);

    // Busy beforehand: no erase is started.
    BrenqModelFlash(bench.Device)[kPlace] = 0x11;
    ModelForceBits(bench.Device, 0xB6108, 0x4000'0030, 0x4000'0030);
    EXPECT_EQ(VekEraseFlashImage(bench.Handle), VEK_FLASH_WRITE_FAILED);
    EXPECT_EQ(VekWriteFlash8(bench.Handle, kPlace, 0), VEK_FLASH_WRITE_FAILED);
    EXPECT_EQ(BrenqModelFlash(bench.Device)[kPlace], 0x11);
}

TEST(BrenqFlash, AFailedReadOfTheControlRegisterStartsNoErase) {
    BRENQ_OPEN_BENCH bench("blank=1");
    _VekBrenqUnmapFlash(bench.Handle);
    BrenqModelFlash(bench.Device)[kPlace] = 0x11;
    FailEachStep({MACHINE_READ}, [&](FAILING_STEP& step) {
        step.Arm();
        uint8_t byte = 0;
        const VEK_STATUS status = VekReadFlash8(bench.Handle, kPlace, &byte);
        const bool failed = step.Disarm();
        ASSERT_TRUE(status != VEK_SUCCESS ? failed : byte == 0x11);
        ASSERT_EQ(BrenqModelFlash(bench.Device)[kPlace], 0x11);
    });
}

TEST(BrenqFlash, ARegionIsWrittenByTheGenericServices) {
    constexpr uint32_t kStart = 0x30'0000;
    struct {
        const char* settings;
        bool caller_locks;
    } const cases[] = {
        {"blank=1", false},
        {"direct=1", false},
        {"direct=1", true},
        {"direct=1 hold=nvm", false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.settings << ", caller locks: " << c.caller_locks);
        BRENQ_OPEN_BENCH bench(c.settings);
        const uint32_t length = 0x1004;  // with a pause for the firmware
        std::ranges::fill(BrenqModelFlash(bench.Device).subspan(kStart, 0x2000), 0);
        BYTES data(0x1000, 0xFF);
        data.insert(data.end(), {1, 2, 3, 4});
        if (c.caller_locks) {
            ASSERT_EQ(VekAcquireFlashOwnership(bench.Handle, VEK_FLASH_OWNERSHIP_WRITE),
                      VEK_SUCCESS);
        }
        const uint32_t lock = BrenqModelNvmAccess(bench.Device);
        EXPECT_EQ(VekWriteFlashRegionEx(bench.Handle, data.data(), length, kStart,
                                        VEK_FLASH_OVERWRITE_MAC, nullptr),
                  VEK_SUCCESS);
        EXPECT_EQ(BytesAt(bench.Device, kStart, length), data);
        EXPECT_EQ(BytesAt(bench.Device, kStart + length, 0xFFC), BYTES(0xFFC, 0));
        EXPECT_EQ(BrenqModelNvmAccess(bench.Device), lock);
        EXPECT_EQ(OwnsFlash(bench.Handle), c.caller_locks);
        EXPECT_EQ(IsBrenqToolsQueueFree(bench.Device), !c.caller_locks);
    }
}

TEST(BrenqFlashOwnership, ARefusedLockCountsOnlyWhereTheFirmwareIsInCharge) {
    struct {
        const char* settings;
        VEK_STATUS status;
        bool holds_queue;
    } const cases[] = {
        {"hold=nvm", VEK_ADMINQ_COMMAND_FAILED, false},
        {"hold=nvm direct=1", VEK_SUCCESS, true},
        {"hold=nvm blank=1", VEK_SUCCESS, false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.settings);
        BRENQ_OPEN_BENCH bench(c.settings);
        EXPECT_EQ(VekAcquireFlashOwnership(bench.Handle, 1), c.status);
        EXPECT_EQ(IsBrenqToolsQueueFree(bench.Device), !c.holds_queue);
        EXPECT_EQ(VekReleaseFlashOwnership(bench.Handle), VEK_SUCCESS);
        EXPECT_TRUE(IsBrenqToolsQueueFree(bench.Device));
    }
}

TEST(BrenqFlashOwnership, IsGivenBackWithoutAWordToAQueueThatIsAnothersByNow) {
    BRENQ_OPEN_BENCH bench;
    ASSERT_EQ(VekAcquireFlashOwnership(bench.Handle, VEK_FLASH_OWNERSHIP_WRITE), VEK_SUCCESS);
    BrenqModelOtherAgentHoldsToolsQueue(bench.Device, true);
    MachineClearLog();
    EXPECT_EQ(VekReleaseFlashOwnership(bench.Handle), VEK_SUCCESS);
    EXPECT_EQ(LoggedWrites(), REGISTER_WRITES{});

    BrenqModelOtherAgentHoldsToolsQueue(bench.Device, false);
    EXPECT_EQ(VekAcquireFlashOwnership(bench.Handle, VEK_FLASH_OWNERSHIP_WRITE), VEK_SUCCESS);
    EXPECT_EQ(VekReleaseFlashOwnership(bench.Handle), VEK_SUCCESS);
    EXPECT_TRUE(IsBrenqToolsQueueFree(bench.Device));
    EXPECT_EQ(BrenqModelNvmAccess(bench.Device), 0u);
}

}  // namespace
