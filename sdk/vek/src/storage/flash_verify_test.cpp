// Comparing flash and modules with an image, and writing a combined image by modules.
#include <gtest/gtest.h>

#include <algorithm>

#include "machine/machine.h"
#include "storage/flash_fixture.h"
#include "storage/flash_generic.h"
#include "testing/fail_each_step_fixture.h"
#include "testing/progress_fixture.h"

namespace {

constexpr uint32_t kUntouched = 0xDEAD;

TEST(VerifyFlash, FindsTheFirstDifferenceBehindWhatIsLeftOut) {
    const struct {
        const char* what;
        uint32_t start, length, changed;
        VEK_STATUS status;
    } cases[] = {
        {"last skipped byte", 0, 0x1100, 0xFF, VEK_SUCCESS},
        {"first compared byte", 0, 0x1100, 0x100, VEK_FLASH_IMAGE_BAD},
        {"before the start", 0x10, 0x1100, 0x10F, VEK_SUCCESS},
        {"last byte, in the window", 0x10, 0x800, 0x7FF, VEK_FLASH_IMAGE_BAD},
        {"first byte behind the window", 0x10, 0x1100, 0x1000, VEK_FLASH_IMAGE_BAD},
        {"last byte, behind the window", 0x10, 0x1100, 0x10FF, VEK_FLASH_IMAGE_BAD},
        {"start behind the window", 0xF80, 0x1100, 0x107F, VEK_SUCCESS},
        {"all skipped", 0, 0x80, 0, VEK_SUCCESS},
        {"start behind the image", 0xFFFFFFFF, 0x80, 0, VEK_INVALID_PARAMETER},
        {"longer than the part", 0, 0x2001, 0, VEK_FLASH_TOO_SMALL},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        FLASH_BOARD board(0x2000);
        ASSERT_EQ(board.UseSerialPart(0xEF400D, 0x1000), VEK_SUCCESS);
        board.Handle->Table.AddFlashVerifySkip = [](VEK_ADAPTER_HANDLE, uint32_t* skip) {
            *skip += 0x100;
            return VEK_SUCCESS;
        };
        BYTES image = PatternBytes(c.length, 0);
        image[c.changed] ^= 1;
        uint32_t mismatch = kUntouched;
        EXPECT_EQ(VekVerifyFlash(board.Handle, c.start, image.data(), c.length, &mismatch, nullptr),
                  c.status);
        EXPECT_EQ(mismatch, c.status == VEK_FLASH_IMAGE_BAD ? c.changed : kUntouched);
        EXPECT_TRUE(board.HoldsNothing());
    }
}

TEST(VerifyFlash, FailsForWhatItCannotRead) {
    FLASH_BOARD board(0x2000);
    ASSERT_EQ(board.UseSerialPart(0xEF400D, 0x1000), VEK_SUCCESS);
    BYTES image = board.Flash;
    uint32_t module = kUntouched;
    uint32_t mismatch = kUntouched;
    const auto verify = [&] {
        return VekVerifyNvm(board.Handle, image.data(), 0x1010, &module, &mismatch, nullptr);
    };
    EXPECT_EQ(verify(), VEK_SUCCESS);
    EXPECT_EQ(module, kUntouched);
    board.PinsAvailable = false;
    EXPECT_EQ(verify(), VEK_FLASH_READ_FAILED);
    EXPECT_EQ(mismatch, 0x1000u);
    EXPECT_EQ(module, 30u);
    MachineFail(MACHINE_ALLOCATION, 1);
    EXPECT_EQ(verify(), VEK_ALLOCATION_FAILED);
    board.GrantsLeft = 0;
    EXPECT_EQ(verify(), VEK_RESOURCE_UNAVAILABLE);
}

// A family whose module n has 6 bytes at n * 4 KB, in the flash and in an image.
constexpr uint32_t kModuleSize = 6;
constexpr uint32_t kMegabyte = 0x100000;

struct BOARD_WITH_MODULES : FLASH_BOARD {
    BOARD_WITH_MODULES() : FLASH_BOARD(kMegabyte), Image(Flash) {
        EXPECT_EQ(UseSerialPart(0xEF4014, kMegabyte), VEK_SUCCESS);
        Handle->Eeprom.Kind = 2;
        VEK_ADAPTER_FUNCTION_TABLE& table = Handle->Table;
        table.IsFlashModuleSupported = [](VEK_ADAPTER_HANDLE, uint32_t m) -> uint8_t {
            return m == 0 || m == 7 || m == 16 || m == 21 || m == 22;
        };
        table.GetFlashModuleSize = [](VEK_ADAPTER_HANDLE, uint32_t, uint32_t* size) {
            *size = kModuleSize;
            return VEK_SUCCESS;
        };
        table.GetModuleFromComboImage = [](VEK_ADAPTER_HANDLE, uint32_t m, uint8_t* image,
                                           uint32_t length, uint8_t** data, uint32_t* size) {
            if (m * 0x1000 >= length) return VEK_FLASH_REGION_EMPTY;
            *data = image + m * 0x1000;
            *size = std::min(kModuleSize, length - m * 0x1000);
            return VEK_SUCCESS;
        };
        table.ReadFlashModule = [](VEK_ADAPTER_HANDLE h, uint32_t m, uint32_t offset,
                                   uint8_t* buffer, uint32_t length) {
            return VekMemReadFlashData(h, m * 0x1000 + offset, length, buffer, nullptr);
        };
        table.UpdateFlashModule = [](VEK_ADAPTER_HANDLE h, uint32_t m, uint32_t offset,
                                     uint8_t* data, uint32_t length) {
            return VekWriteFlashRegion(h, data, length, m * 0x1000 + offset, nullptr);
        };
        table.WriteSharedEepromImage = [](VEK_ADAPTER_HANDLE h, uint16_t* words, uint32_t count,
                                          uint8_t overwrite_mac, uint8_t, const uint16_t*) {
            for (uint32_t i = overwrite_mac ? 0 : 1; i < count; i++) {
                EXPECT_EQ(VekWriteEeprom16(h, i, words[i]), VEK_SUCCESS);
            }
            return VEK_SUCCESS;
        };
        table.VerifyOrUpdateManageabilityChecksums = [](VEK_ADAPTER_HANDLE, uint16_t* words,
                                                        uint32_t, uint8_t) {
            words[2] = 0x1234;
            return VEK_SUCCESS;
        };
        table.VerifyNvm = VekGenericVerifyNvm;
        table.WriteSharedFlashImageEx = VekGenericWriteSharedFlashImageEx;
    }
    BYTES Image;
};

TEST(VerifyNvm, NamesTheModuleAndThePlaceInIt) {
    const struct {
        const char* what;
        uint32_t changed, length;
        VEK_STATUS status;
        uint32_t module = kUntouched, mismatch = kUntouched;
    } cases[] = {
        {"shadow RAM", 0x0001, kMegabyte, VEK_SUCCESS},
        {"module 16", 0x10001, kMegabyte, VEK_SUCCESS},
        {"module 22", 0x16001, kMegabyte, VEK_SUCCESS},
        {"first module", 0x7000, kMegabyte, VEK_FLASH_IMAGE_BAD, 7, 0},
        {"last byte", 0x15005, kMegabyte, VEK_FLASH_IMAGE_BAD, 21, 5},
        {"module cut short", 0, 0x15005, VEK_EEPROM_SIZE_INCORRECT, 21},
        {"module missing", 0, 0x15000, VEK_FLASH_REGION_EMPTY, 21},
    };
    BOARD_WITH_MODULES board;
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        BYTES image = board.Image;
        image[c.changed] ^= 1;
        uint32_t module = kUntouched;
        uint32_t mismatch = kUntouched;
        EXPECT_EQ(VekVerifyNvm(board.Handle, image.data(), c.length, &module, &mismatch, nullptr),
                  c.status);
        EXPECT_EQ(module, c.module);
        EXPECT_EQ(mismatch, c.mismatch);
    }
}

TEST(VerifyNvmModule, FallsBackOnTheGenericComparison) {
    BOARD_WITH_MODULES board;
    uint32_t mismatch = 0;
    const auto verify = [&](uint32_t module) {
        return VekVerifyNvmModule(board.Handle, board.Image.data(), kMegabyte, module, &mismatch,
                                  RecordProgress);
    };
    EXPECT_EQ(verify(22), VEK_SUCCESS);
    EXPECT_EQ(RecordedProgress(), (std::vector<uint64_t>{16, 33, 50, 66, 83, 100}));
    EXPECT_EQ(verify(8), VEK_WRONG_MODULE_FOR_DEVICE);
    board.GrantsLeft = 0;
    EXPECT_EQ(verify(7), VEK_RESOURCE_UNAVAILABLE);
}

TEST(CombinedImage, IsWrittenModuleByModule) {
    for (const uint32_t options : {VEK_FLASH_OVERWRITE_MAC, VEK_FLASH_SKIP_OPTION_ROM}) {
        BOARD_WITH_MODULES board;
        BYTES image = PatternBytes(kMegabyte, 1);
        ASSERT_EQ(
            VekWriteSharedFlashImageEx(board.Handle, image.data(), kMegabyte, options, nullptr),
            VEK_SUCCESS);
        const auto written = [&](uint32_t at) {
            return board.Holds({&image[at], &image[at + kModuleSize]}, at);
        };
        const bool all = options == VEK_FLASH_OVERWRITE_MAC;
        EXPECT_EQ(written(0x7000), all);
        EXPECT_TRUE(written(0x10000) && written(0x15000));
        EXPECT_FALSE(written(0) || written(0x16000));
        EXPECT_EQ(board.Words[0], all ? image[0] | image[1] << 8 : 0);
        EXPECT_EQ(board.Words[2], 0x1234);
        EXPECT_EQ(board.Words[3], 0);
    }
}

TEST(CombinedImage, StopsAtTheFirstFailure) {
    BOARD_WITH_MODULES board;
    BYTES image = PatternBytes(kMegabyte + 1, 1);
    const auto write = [&](uint32_t length) {
        return VekGenericWriteSharedFlashImage(board.Handle, image.data(), length, nullptr);
    };
    EXPECT_EQ(write(kMegabyte - 1), VEK_FLASH_IMAGE_BAD);
    EXPECT_EQ(write(kMegabyte + 1), VEK_FLASH_IMAGE_BAD);
    const uint32_t allocations = MachineAllocations();
    FailEachStep({.Event = MACHINE_ALLOCATION, .Last = 2}, [&](FAILING_STEP& step) {
        step.Arm();
        EXPECT_EQ(write(kMegabyte), VEK_ALLOCATION_FAILED);
    });
    EXPECT_EQ(MachineAllocations(), allocations);
    board.Handle->Eeprom.Kind = 1;
    EXPECT_EQ(write(kMegabyte), VEK_NOT_IMPLEMENTED);
    EXPECT_TRUE(board.Holds(board.Image));
}

}  // namespace
