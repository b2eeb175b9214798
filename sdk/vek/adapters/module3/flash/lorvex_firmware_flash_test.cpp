#include "module3/flash/lorvex_firmware_flash.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "adapter.h"
#include "module3/flash/lorvex_storage_fixture.h"
#include "testing/log_fixture.h"
#include "testing/progress_fixture.h"

namespace {

constexpr uint32_t kSize = 0x20'0000;
constexpr uint32_t kUnused = 0x10'0000;

TEST(LorvexFirmwareFlash, ReadsInChunks) {
    LORVEX_STORAGE_BENCH bench(kLorvexV345, "flash=64");
    BYTE_LIST found(0x1'0001);
    MachineClearLog();
    EXPECT_EQ(_VekLorvexHostIfReadFlashData(bench.Handle, 1, 4096, &found[1], RecordProgress),
              VEK_SUCCESS);
    EXPECT_EQ(LOG_VIEW().Commands().Values(),
              (std::vector<uint64_t>{0x4'0100'0000, 0x4'0104'0000, 0x4'0108'0000, 0x4'010C'0000}));
    EXPECT_EQ(RecordedProgress(), (std::vector<uint64_t>{0, 25, 50, 75}));
    EXPECT_EQ(BYTE_LIST(&found[1], &found[4097]), bench.Flash(1, 4096));

    uint32_t length = 0xFFFF;
    EXPECT_EQ(VekReadFlashImage(bench.Handle, found.data(), &length, nullptr),
              VEK_NOT_ENOUGH_SPACE);
    EXPECT_EQ(length++, 0x1'0000u);
    EXPECT_EQ(VekReadFlashImage(bench.Handle, found.data(), &length, nullptr), VEK_SUCCESS);
    BYTE_LIST expected = bench.Flash();
    expected.push_back(0);
    EXPECT_TRUE(found == expected);
}

TEST(LorvexFirmwareFlash, SingleValuesReachTheLastByte) {
    LORVEX_STORAGE_BENCH bench(kLorvexV345);
    const VEK_ADAPTER_HANDLE handle = bench.Handle;
    EXPECT_EQ(VekWriteFlash32(handle, kSize - 7, 0x4433'2211), VEK_SUCCESS);
    EXPECT_EQ(VekWriteFlash16(handle, kSize - 3, 0x6655), VEK_SUCCESS);
    EXPECT_EQ(VekWriteFlash8(handle, kSize - 1, 0x77), VEK_SUCCESS);
    EXPECT_EQ(bench.Flash(kSize - 8, 8),
              (BYTE_LIST{0xFF, 0x11, 0x22, 0x33, 0x44, 0x55, 0x66, 0x77}));
    uint8_t byte = 0;
    uint16_t word = 0;
    EXPECT_EQ(VekReadFlash8(handle, kSize - 1, &byte), VEK_SUCCESS);
    EXPECT_EQ(VekReadFlash16(handle, kSize - 3, &word), VEK_SUCCESS);
    EXPECT_EQ(std::pair(+byte, +word), std::pair(0x77, 0x6655));
}

TEST(LorvexFirmwareFlash, ErasesThreeSectorsAtOnceWhileMoreFollow) {
    LORVEX_STORAGE_BENCH bench(kLorvexV345);
    MachineClearLog();
    EXPECT_EQ(VekEraseFlashRegion(bench.Handle, 0x1234, 0x5000), VEK_SUCCESS);
    EXPECT_EQ(LOG_VIEW().Commands().Values(),
              (std::vector<uint64_t>{0x3'0010'0000, 0x1'0040'0000, 0x1'0050'0000, 0x1'0060'0000}));
}

TEST(LorvexFirmwareFlash, NoCommandLeavesTheFlash) {
    LORVEX_STORAGE_BENCH bench(kLorvexV345);
    const VEK_ADAPTER_HANDLE handle = bench.Handle;
    uint8_t bytes[8] = {};
    uint16_t word = 0;
    MachineClearLog();
    for (const uint32_t offset : {kSize - 4, UINT32_MAX - 3}) {
        EXPECT_EQ(_VekLorvexHostIfReadFlashData(handle, offset, 8, bytes, nullptr), 1u);
        EXPECT_EQ(_VekLorvexHostIfWriteFlashData(handle, offset, 8, bytes, nullptr), 1u);
        EXPECT_EQ(VekEraseFlashRegion(handle, offset, 8), 1u);
        EXPECT_EQ(VekWriteFlashRegion(handle, bytes, 8, offset, nullptr), VEK_FLASH_IMAGE_BAD);
        EXPECT_EQ(VekReadFlash16(handle, offset + 3, &word), 1u);
        EXPECT_EQ(VekWriteFlash16(handle, offset + 3, word), 1u);
    }
    EXPECT_EQ(_VekLorvexHostIfReadFlashData(handle, 0, 6, bytes, nullptr), 1u);
    EXPECT_EQ(VekEraseFlashRegion(handle, 1, 0), VEK_SUCCESS);
    EXPECT_EQ(LoggedOrder(), "");
}

// The buffer still holds the last command, so a lost register write would make up another one.
TEST(LorvexFirmwareFlash, ALostRequestNeverChangesAnotherPlace) {
    LORVEX_OPEN_BENCH bench(kLorvexV345, kStorageFlags, "", kDriverMode);
    const std::span<uint8_t> flash = LorvexModelFlash(bench.Device);
    FailEachStep({.Event = MACHINE_REQUEST}, [&](FAILING_STEP& step) {
        std::ranges::fill(flash.subspan(kUnused, 0x4000), 0xFF);
        ASSERT_EQ(VekWriteFlash32(bench.Handle, kUnused, 0x4433'2211), VEK_SUCCESS);
        BYTE_LIST expected(&flash[kUnused], &flash[kUnused + 0x4000]);
        step.Arm();
        VEK_STATUS status = VekWriteFlash32(bench.Handle, kUnused + 0x1000, 0);
        if (status == VEK_SUCCESS) status = VekEraseFlashRegion(bench.Handle, kUnused + 0x2000, 1);
        step.Disarm();
        BYTE_LIST found(&flash[kUnused], &flash[kUnused + 0x4000]);
        std::fill_n(&expected[0x1000], 4, status == VEK_SUCCESS ? 0 : found[0x1000]);
        EXPECT_TRUE(found == expected);
        ModelSetRegister(bench.Device, 0x10140, 0);  // what a lost request did to the semaphores
        ModelSetRegister(bench.Device, 0x10160, 0);
    });
}

TEST(LorvexFirmwareFlash, ACommandWithoutAGoodAnswerFails) {
    using enum LORVEX_MODEL_FIRMWARE;
    for (const LORVEX_MODEL_FIRMWARE firmware : {REFUSING, SILENT, WITHOUT_STATUS, DISABLED}) {
        SCOPED_TRACE(static_cast<int>(firmware));
        LORVEX_STORAGE_BENCH bench(kLorvexV345);
        const VEK_ADAPTER_HANDLE handle = bench.Handle;
        LorvexModelSetUpdateBehavior(bench.Device, 3);
        LorvexModelSetFirmware(bench.Device, firmware);
        uint32_t dword = 0;
        EXPECT_EQ(VekReadFlash32(handle, 0, &dword), VEK_FLASH_READ_FAILED);
        EXPECT_EQ(VekWriteFlash32(handle, kUnused, 0), VEK_FLASH_WRITE_FAILED);
        EXPECT_EQ(VekEraseFlashRegion(handle, kUnused, 1), VEK_FLASH_WRITE_FAILED);
        EXPECT_EQ(_VekLorvexHostIfApplyModule(handle, 7), VEK_IMAGE_AUTHENTICATION_FAILED);
        EXPECT_EQ(_VekV345ReadUpdateBehavior(handle), 1);
        EXPECT_TRUE(bench.HoldsNothing());
        EXPECT_EQ(_VekLorvexHostIfGetFlashId(handle), VEK_SUCCESS);
        EXPECT_EQ(std::pair(+handle->Flash.FlashId, handle->Flash.FlashDeviceSize),
                  std::pair(0xFAFA, 0u));
    }
}

TEST(LorvexFirmwareFlash, WorksUnderTheCallersOwnershipAndNotWithoutAny) {
    LORVEX_STORAGE_BENCH bench(kLorvexV345);
    const BYTE_LIST data = LorvexPattern(8, 1);
    uint8_t byte = 0;
    const auto write = [&] {
        return VekWriteFlashRegion(bench.Handle, data.data(), data.size(), kUnused, nullptr);
    };
    ASSERT_EQ(VekAcquireFlashOwnership(bench.Handle, 1), VEK_SUCCESS);
    EXPECT_EQ(write(), VEK_SUCCESS);
    EXPECT_EQ(VekReadFlash8(bench.Handle, kUnused, &byte), VEK_SUCCESS);
    EXPECT_TRUE(bench.Handle->Flash.WriteOwned);
    EXPECT_EQ(VekReleaseFlashOwnership(bench.Handle), VEK_SUCCESS);

    ModelForceBits(bench.Device, 0x1001C, 1u << 30, 1u << 30);
    MachineClearLog();
    EXPECT_EQ(write(), VEK_TIMEOUT);
    EXPECT_EQ(VekReadFlash8(bench.Handle, kUnused, &byte), VEK_TIMEOUT);
    EXPECT_EQ(LoggedOrder(), "");
}

TEST(LorvexFirmwareFlash, TheBufferIsTouchedOnlyUnderItsLock) {
    constexpr uint32_t RESOURCES = 0x10160;
    LORVEX_STORAGE_BENCH bench(kLorvexV345);
    uint32_t dword = 0;
    MachineClearLog();
    EXPECT_EQ(VekWriteFlash32(bench.Handle, kUnused, 1), VEK_SUCCESS);
    EXPECT_EQ(VekReadFlash32(bench.Handle, kUnused, &dword), VEK_SUCCESS);
    bool locked = false;
    uint32_t accesses = 0;
    for (const MACHINE_LOG_ROW& row : LOG_VIEW().At({RESOURCES, 0x15800, 0x1580C}).Rows) {
        if (row.Place == RESOURCES) {
            if (row.Event == MACHINE_WRITE) locked = (row.Value & 0x400) != 0;
            continue;
        }
        accesses++;
        EXPECT_TRUE(locked);
    }
    EXPECT_EQ(accesses, 6u);
}

}  // namespace
