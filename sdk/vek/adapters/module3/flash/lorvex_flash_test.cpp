#include "module3/flash/lorvex_flash.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "adapter.h"
#include "module3/flash/lorvex_storage_fixture.h"
#include "storage/flash_generic.h"
#include "testing/fail_each_step_fixture.h"
#include "testing/log_fixture.h"
#include "testing/trace_fixture.h"

namespace {

constexpr uint32_t EEC = 0x10010;
constexpr uint32_t FLA = 0x1001C;
constexpr uint32_t FLA_BUSY = 1u << 30;
constexpr uint32_t FLA_GRANT = 1u << 5;
constexpr uint32_t FLOP = 0x1013C;
constexpr uint32_t FIRMWARE_STATUS = 0x10148;
constexpr uint32_t KB = 1024;

uint32_t SizeOf(VEK_ADAPTER_HANDLE handle) {
    uint32_t size = 1;
    EXPECT_EQ(VekGetFlashSize(handle, &size), VEK_SUCCESS);
    return size;
}

void FillFlash(LORVEX_STORAGE_BENCH& bench) {
    std::ranges::fill(LorvexModelFlash(bench.Device), 0);
}

TEST(LorvexFlash, TheSetUpFindsPartAndUsableSize) {
    const struct {
        const char* What;
        uint16_t Device;
        uint32_t Register;
        uint32_t Value;
        uint32_t Size;
        uint32_t Opcodes;
    } cases[] = {
        {"V128", kLorvexV128, 0, 0, 512 * KB, 0xC7D8},
        {"V129, less the registers", kLorvexV129, 0x110F4, 0x300, 384 * KB, 0xC7D8},
        {"V129, too small for that", kLorvexV129, 0x110F4, 0x100, 128 * KB, 0xC7D8},
        {"V129, the part is smaller", kLorvexV129, 0x110F4, 0x2700, 512 * KB, 0xC7D8},
        {"V344", kLorvexV344, 0, 0, 2048 * KB, 0xC720},
        {"V345, the firmware reaches it all", kLorvexV345, 0x11048, 0x40, 2048 * KB, 0xC720},
        {"V345A", kLorvexV345A, 0, 0, 2048 * KB, 0xC720},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.What);
        LORVEX_ADAPTER_BENCH bench(c.Device);
        if (c.Register != 0) ModelSetRegister(bench.Device, c.Register, c.Value);
        ASSERT_EQ(bench.Open(VEK_INIT_FLASH), VEK_SUCCESS);
        EXPECT_EQ(ModelRegister(bench.Device, FLOP), c.Opcodes);
        MachineClearLog();
        uint16_t id = 0;
        EXPECT_EQ(VekGetFlashId(bench.Handle, &id), VEK_SUCCESS);
        EXPECT_EQ(id, 0xEF40);
        EXPECT_EQ(SizeOf(bench.Handle), c.Size);
        EXPECT_EQ(LoggedWrites(), REGISTER_WRITES{});
        void* window = nullptr;
        EXPECT_EQ(VekMapFlash(bench.Handle, &window, nullptr),
                  bench.Handle->MacType >= 0x30004 ? VEK_NO_FLASH : VEK_SUCCESS);
    }
}

TEST(LorvexFlash, APortThatFindsNoPartLeavesTheOtherOneItsOpcodes) {
    LORVEX_STORAGE_BENCH bench(kLorvexV344);
    ModelForceBits(RequireDevice("0:3:0.1"), FLA, FLA_GRANT, 0);
    uint32_t size = 0;
    EXPECT_EQ(VekGetFlashSize(bench.OpenAnother("0:3:0.1", kStorageFlags), &size), VEK_SUCCESS);
    EXPECT_EQ(size, 0u);
    EXPECT_EQ(ModelRegister(bench.Device, FLOP), 0xC720u);
}

TEST(LorvexFlash, WithoutItsFlagOrWindowThereIsNone) {
    LORVEX_OPEN_BENCH bench(kLorvexV129, VEK_INIT_SHADOW_RAM);
    uint16_t id = 0;
    EXPECT_EQ(VekGetFlashId(bench.Handle, &id), VEK_NO_FLASH);
    EXPECT_EQ(id, 0xFFFF);
    ModelSetRegister(bench.Device, 0x110F4, 0);
    ASSERT_EQ(bench.Open(kStorageFlags), VEK_SUCCESS);
    EXPECT_EQ(VekGetFlashId(bench.Handle, &id), VEK_NO_FLASH);
}

TEST(LorvexFlash, TheAccessModeDecidesTheWayIn) {
    LORVEX_STORAGE_BENCH bench(kLorvexV345, "locked=0");
    const auto commands_of_a_byte = [&] {
        EXPECT_EQ(bench.Open(kStorageFlags), VEK_SUCCESS);
        MachineClearLog();
        uint8_t byte = 0;
        EXPECT_EQ(VekReadFlash8(bench.Handle, 0, &byte), VEK_SUCCESS);
        EXPECT_EQ(byte, 0x40);
        return LoggedOrder();
    };
    EXPECT_EQ(commands_of_a_byte(), "");
    EXPECT_EQ(VekGetFlashAccessMode(bench.Handle), LORVEX_FLASH_DIRECT);

    // Without a firmware the window stays, as far as it goes.
    ModelSetRegister(bench.Device, FIRMWARE_STATUS, 0);
    for (const auto& [control, size] : {std::pair{0x100u, 768 * KB}, {0x40, 128 * KB}}) {
        ModelSetRegister(bench.Device, 0x11048, control);
        EXPECT_EQ(commands_of_a_byte(), "");
        EXPECT_EQ(VekGetFlashAccessMode(bench.Handle), LORVEX_FLASH_FIRMWARE_CORRUPT);
        EXPECT_EQ(SizeOf(bench.Handle), size);
    }

    ModelForceBits(bench.Device, FLA, 0x40, 0x40);
    EXPECT_EQ(commands_of_a_byte(), "cmd30");
    ModelForceBits(bench.Device, EEC, 0x100, 0);
    EXPECT_EQ(VekGetFlashAccessMode(bench.Handle), LORVEX_FLASH_ABSENT);
}

TEST(LorvexFlash, ALostRequestDoesNotChangeTheAccessMode) {
    LORVEX_OPEN_BENCH bench(kLorvexV345, kStorageFlags, "", kDriverMode);
    FailEachStep({.Event = MACHINE_REQUEST}, [&](FAILING_STEP& step) {
        step.Arm();
        const uint32_t mode = VekGetFlashAccessMode(bench.Handle);
        step.Disarm();
        EXPECT_EQ(mode, LORVEX_FLASH_BY_FIRMWARE);
    });
    ModelForceBits(bench.Device, FLA, UINT32_MAX, UINT32_MAX);
    EXPECT_EQ(VekGetFlashAccessMode(bench.Handle), LORVEX_FLASH_MODE_UNKNOWN);
    uint8_t image = 0;
    EXPECT_EQ(VekWriteSharedFlashImageEx(bench.Handle, &image, 1, 0, nullptr),
              VEK_REGISTERS_UNREACHABLE);
}

TEST(LorvexFlash, TellsTheSizeThatTheNvmConfigures) {
    const struct {
        uint16_t Device;
        uint16_t Word0;
        uint16_t Control;
        bool Sealed;
        uint32_t Size;
    } cases[] = {
        {kLorvexV128, 0x0740, 0x0300, true, 512 * KB},
        {kLorvexV128, 0x0740, 0x0300, false, 64 * KB},
        {kLorvexV129, 0x0740, 0x0300, true, 384 * KB},
        {kLorvexV129, 0x0740, 0x2300, true, 512 * KB},
        {kLorvexV344, 0x0440, 0x0100, false, 896 * KB},
        {kLorvexV345, 0x0440, 0x0100, true, 1024 * KB},
    };
    for (const auto& c : cases) {
        LORVEX_STORAGE_BENCH bench(c.Device);
        bench.SetWords(0, {c.Word0});
        bench.SetWords(bench.Word(6) + 7, {c.Control});
        if (c.Sealed) bench.SetWords(0x3F, {LorvexModelNvmChecksum(bench.Device)});
        EXPECT_EQ(VekGetEepromFlashSize(bench.Handle), c.Size) << &c - cases;
    }
}

TEST(LorvexFlash, EveryGenerationRewritesARegion) {
    for (const uint16_t device : kLorvexGenerations) {
        SCOPED_TRACE(device);
        LORVEX_STORAGE_BENCH bench(device);
        FillFlash(bench);
        const BYTE_LIST data = LorvexPattern(0x1403, 1);
        BYTE_LIST expected = bench.Flash();
        std::ranges::copy(data, &expected[0x4'0000]);
        EXPECT_EQ(VekWriteFlashRegion(bench.Handle, data.data(), data.size(), 0x4'0000, nullptr),
                  VEK_SUCCESS);
        EXPECT_TRUE(bench.Flash() == expected);
        uint32_t dword = 0;
        EXPECT_EQ(VekReadFlash32(bench.Handle, 0x4'0000, &dword), VEK_SUCCESS);
        EXPECT_EQ(dword, 0x2827'2625u);
        EXPECT_TRUE(bench.HoldsNothing());
    }
}

TEST(LorvexFlash, ALostReadingLeavesTheRestOfARegionsSectors) {
    for (const uint16_t device : {kLorvexV129, kLorvexV345}) {
        SCOPED_TRACE(device);
        LORVEX_STORAGE_BENCH bench(device);
        FillFlash(bench);
        const BYTE_LIST before = bench.Flash(0x4'0000, 0x1000);
        FailEachStep({MACHINE_READ, 1'499, 20}, [&](FAILING_STEP& step) {
            const BYTE_LIST data = LorvexPattern(0x300, step.Number);
            step.Arm();
            const VEK_STATUS status =
                VekWriteFlashRegion(bench.Handle, data.data(), data.size(), 0x4'0000, nullptr);
            EXPECT_TRUE(step.Disarm() || status == VEK_SUCCESS);
            BYTE_LIST expected = before;
            if (status == VEK_SUCCESS) std::ranges::copy(data, expected.begin());
            const BYTE_LIST found = bench.Flash(0x4'0000, 0x1000);
            EXPECT_TRUE(std::equal(found.begin() + 0x300, found.end(), expected.begin() + 0x300));
            EXPECT_TRUE(status != VEK_SUCCESS || found == expected);
        });
    }
}

TEST(LorvexFlash, EveryGenerationWritesByteAfterByte) {
    const std::pair<uint16_t, const char*> cases[] = {
        {kLorvexV128, ""},         {kLorvexV129, ""},         {kLorvexV344, ""},
        {kLorvexV345, ""},         {kLorvexV345X, ""},        {kLorvexV345A, ""},
        {kLorvexV345, "locked=0"}, {kLorvexV345X, "locked=0"}};
    for (const auto& [device, settings] : cases) {
        SCOPED_TRACE(testing::Message() << device << " " << settings);
        LORVEX_STORAGE_BENCH bench(device, settings);
        std::ranges::fill(LorvexModelFlash(bench.Device), 0xFF);
        ASSERT_EQ(VekFlashWriteEnable(bench.Handle), VEK_SUCCESS);
        for (const uint8_t byte : {1, 2, 3}) {
            EXPECT_EQ(VekWriteFlash8(bench.Handle, 0x4'0000 + byte, byte), VEK_SUCCESS);
        }
        EXPECT_EQ(bench.Flash(0x4'0000, 5), (BYTE_LIST{0xFF, 1, 2, 3, 0xFF}));
        EXPECT_TRUE(bench.HoldsNothing());
    }
}

TEST(LorvexFlash, TheEngineErasesWholeSectorsInsideThePart) {
    const struct {
        uint32_t Offset;
        uint32_t Length;
        VEK_STATUS Status;
        uint32_t Erased;
        size_t Acquisitions;
    } cases[] = {
        {0x3000, 1, VEK_SUCCESS, 0x1000, 1},
        {0, 0x5001, VEK_SUCCESS, 0x6000, 2},
        {0xF'F000, 0x1000, VEK_SUCCESS, 0x1000, 1},
        {0x1800, 1, VEK_INVALID_PARAMETER, 0, 0},
        {0xF'F000, 0x1001, VEK_INVALID_PARAMETER, 0, 0},
        {0x1000, UINT32_MAX, VEK_INVALID_PARAMETER, 0, 0},
    };
    LORVEX_STORAGE_BENCH bench(kLorvexV344, "flash=1024");
    ASSERT_EQ(VekFlashWriteDisable(bench.Handle), VEK_SUCCESS);
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        FillFlash(bench);
        BYTE_LIST expected = bench.Flash();
        std::fill_n(&expected[c.Offset], c.Erased, 0xFF);
        const TRACE_RECORDER trace(VEK_TRACE_ENTRY);
        EXPECT_EQ(VekEraseFlashRegion(bench.Handle, c.Offset, c.Length), c.Status);
        EXPECT_TRUE(bench.Flash() == expected);
        EXPECT_EQ(trace.Count("Entering VekAcquireFlashOwnership"), c.Acquisitions);
        EXPECT_EQ(ModelRegister(bench.Device, EEC) & 0x30, 0x10u);
        EXPECT_TRUE(bench.HoldsNothing());
    }
    EXPECT_EQ(_VekLorvexEraseFlashSector(bench.Handle, 512), VEK_INVALID_PARAMETER);
    ModelSetRegister(bench.Device, FLOP, 0);  // the part ignores the erase
    EXPECT_EQ(VekEraseFlashRegion(bench.Handle, 0, 1), VEK_FLASH_WRITE_FAILED);
    EXPECT_EQ(VekEraseFlashImage(bench.Handle), VEK_FLASH_WRITE_FAILED);
    ModelSetRegister(bench.Device, FLOP, 0xC720);
    EXPECT_EQ(VekEraseFlashImage(bench.Handle), VEK_SUCCESS);
    EXPECT_TRUE(bench.Flash() == BYTE_LIST(1024 * KB, 0xFF));
}

TEST(LorvexFlash, AnUnlockedPartIsErasedInSeconds) {
    LORVEX_STORAGE_BENCH bench(kLorvexV345, "locked=0");
    FillFlash(bench);
    EXPECT_LT(MillisecondsOf([&] { EXPECT_EQ(VekEraseFlashImage(bench.Handle), VEK_SUCCESS); }),
              5'000u);
    EXPECT_TRUE(bench.Flash() == BYTE_LIST(2048 * KB, 0xFF));
}

TEST(LorvexFlash, NothingIsErasedForARegionThatRunsOutOfTheEnginesReach) {
    LORVEX_STORAGE_BENCH bench(kLorvexV344, "flash=4096");
    FillFlash(bench);
    EXPECT_EQ(VekEraseFlashRegion(bench.Handle, 0x1F'F000, 0x2000), VEK_INVALID_PARAMETER);
    EXPECT_TRUE(bench.Flash() == BYTE_LIST(4096 * KB, 0));
}

TEST(LorvexFlash, ABusyEngineEndsInATimeOut) {
    LORVEX_STORAGE_BENCH bench(kLorvexV344);
    ModelForceBits(bench.Device, FLA, FLA_BUSY, FLA_BUSY);
    VEK_STATUS status = VEK_SUCCESS;
    EXPECT_EQ(MillisecondsOf([&] { status = VekEraseFlashImage(bench.Handle); }), 8000u);
    EXPECT_EQ(status, VEK_TIMEOUT);
    EXPECT_EQ(_VekLorvexEraseFlashSector(bench.Handle, 9), VEK_FLASH_WRITE_FAILED);
    EXPECT_TRUE(bench.HoldsNothing());
}

TEST(LorvexFlash, AFailedReadNeverErasesMoreThanWasAskedFor) {
    for (const uint16_t device : {kLorvexV129, kLorvexV344}) {
        LORVEX_STORAGE_BENCH bench(device, "flash=64");
        FailEachStep({.Event = MACHINE_READ, .Stride = 7, .StrideFrom = 40},
                     [&](FAILING_STEP& step) {
                         FillFlash(bench);
                         step.Arm();
                         const VEK_STATUS status = VekEraseFlashRegion(bench.Handle, 0x9000, 1);
                         step.Disarm();
                         BYTE_LIST flash = bench.Flash();
                         EXPECT_TRUE(status != VEK_SUCCESS || flash[0x9000] == 0xFF);
                         std::fill_n(&flash[0x9000], 0x1000, 0);
                         EXPECT_TRUE(flash == BYTE_LIST(64 * KB, 0));
                         EXPECT_EQ(ModelRegister(bench.Device, FLA) & 0x10, 0u);
                         VekDelayMilliseconds(100);
                         ModelSetRegister(bench.Device, 0x10140,
                                          0);  // what a failed read did to the semaphores
                         ModelSetRegister(bench.Device, 0x10160, 0);
                     });
    }
}

TEST(LorvexFlash, TheSerialLinesLeaveTheCallersOwnershipAlone) {
    LORVEX_STORAGE_BENCH bench(kLorvexV344);
    const VEK_ADAPTER_HANDLE handle = bench.Handle;
    uint8_t byte = 0;
    ASSERT_EQ(VekAcquireFlashOwnership(handle, 1), VEK_SUCCESS);
    EXPECT_EQ(_VekSerialFlashRead8(handle, 0, &byte), VEK_SUCCESS);
    EXPECT_EQ(byte, 0x40);
    EXPECT_EQ(VekEraseFlashRegion(handle, 0x1F'F000, 1), VEK_SUCCESS);
    EXPECT_TRUE(handle->Flash.WriteOwned);
    EXPECT_EQ(LorvexModelHeldLocks(bench.Device), 1u);
    EXPECT_EQ(VekReleaseFlashOwnership(handle), VEK_SUCCESS);

    ModelForceBits(bench.Device, FLA, FLA_GRANT, 0);
    EXPECT_EQ(_VekSerialFlashRead8(handle, 0, &byte), VEK_TIMEOUT);
    EXPECT_TRUE(bench.HoldsNothing());

    ModelForceBits(bench.Device, FLA, FLA_BUSY, FLA_BUSY);
    MachineClearLog();
    EXPECT_EQ(_VekSerialFlashRead8(handle, 0, &byte), VEK_TIMEOUT);
    EXPECT_EQ(LoggedWrites(), REGISTER_WRITES{});
}

// Only a loss of power would free the host interface or end the update.
TEST(LorvexFlash, ALostWriteKeepsNobodyOutForGood) {
    for (const uint16_t device : {kLorvexV344, kLorvexV345}) {
        SCOPED_TRACE(device);
        FailEachStep({MACHINE_WRITE}, [&](FAILING_STEP& step) {
            LORVEX_STORAGE_BENCH bench(device);
            const auto use = [&] {
                return WithImageUpdate(bench.Handle, [&] {
                    uint16_t word = 0;
                    return VekReadEeprom16(bench.Handle, 0, &word);
                });
            };
            ASSERT_EQ(use(), VEK_SUCCESS);
            step.Arm();
            (void)use();
            step.Disarm();
            EXPECT_TRUE(use() == VEK_SUCCESS || use() == VEK_SUCCESS);
        });
    }
}

}  // namespace
