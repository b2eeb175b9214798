#include <gtest/gtest.h>

#include "machine/models/dovra/firmware_model.h"
#include "machine/models/dovra/flash_model.h"
#include "module0/k30x_fixture.h"

namespace {

TEST(K30xFirmware, AK475HasItsVersionBehindTwoPointers) {
    K30X_OPEN_BENCH bench(K30xDeviceOf(K30X_K475), "", VEK_INIT_SHADOW_RAM);
    for (const auto& [word, value] : {std::pair{0x51, 0x200},
                                      {0x201, 0x300},
                                      {0x305, 0x0709},
                                      {0x306, 0x5514},
                                      {0x307, 0x0102}}) {
        DovraModelSetEepromWord(bench.Device, word, value);
    }
    char text[64] = "";
    EXPECT_EQ(VekGetFirmwareVersionString(bench.Handle, text), VEK_SUCCESS);
    for (const uint32_t pointer : {0x201, 0x51}) {
        DovraModelSetEepromWord(bench.Device, pointer, 0xFFFF);
        DovraModelSetEepromWord(bench.Device, 0, 0x100);  // where a pointer that wraps would lead
        EXPECT_NE(VekGetFirmwareVersionString(bench.Handle, text), VEK_SUCCESS);
    }
    EXPECT_STREQ(text, "DATE:7-9-20 REV:1.2");
}

TEST(K30xFirmware, AK461HasItsVersionInTheFlash) {
    K30X_OPEN_BENCH bench(K30xDeviceOf(K30X_K461), "", VEK_INIT_SHADOW_RAM | VEK_INIT_FLASH);
    uint16_t pointer = 0;
    ASSERT_EQ(VekReadEeprom16(bench.Handle, 0x10, &pointer), VEK_SUCCESS);
    uint8_t* revision = &DovraModelFlash(bench.Device)[(pointer & 0x7FFF) * 4096 + 0x290];
    revision[0] = 25;
    revision[1] = 3;
    char text[64] = "";
    EXPECT_EQ(VekGetFirmwareVersionString(bench.Handle, text), VEK_SUCCESS);
    EXPECT_STREQ(text, "REV:3.25");
    uint32_t corrupted = 9;
    EXPECT_EQ(VekGetFirmwareStatus(bench.Handle, &corrupted), VEK_SUCCESS);
    EXPECT_EQ(corrupted, 0u);
}

TEST(K30xFirmware, WithoutFlashItIsLoadedByTheHost) {
    K30X_OPEN_BENCH bench(K30xDeviceOf(K30X_K462), "", VEK_INIT_SHADOW_RAM);
    char text[64];
    EXPECT_EQ(VekGetFirmwareVersionString(bench.Handle, text), VEK_NO_FLASH);
    const std::vector<uint32_t> image = {1, 2, 3};
    EXPECT_EQ(VekLoadFirmware(bench.Handle, image.data(), 11), VEK_INVALID_PARAMETER);
    EXPECT_EQ(VekLoadFirmware(bench.Handle, image.data(), 12), VEK_SUCCESS);
    EXPECT_EQ(DovraModelLoadedFirmware(bench.Device), image);
    uint32_t corrupted = 9;
    EXPECT_EQ(VekGetFirmwareStatus(bench.Handle, &corrupted), VEK_SUCCESS);
    EXPECT_EQ(corrupted, 0u);

    ModelForceBits(bench.Device, 0x5B54, 0x8000, 0);
    EXPECT_EQ(VekGetFirmwareStatus(bench.Handle, &corrupted), VEK_SUCCESS);
    EXPECT_EQ(corrupted, 1u);
    EXPECT_EQ(VekLoadFirmware(bench.Handle, image.data(), 12), VEK_HOST_INTERFACE_COMMAND_FAILURE);
    ModelForceBits(bench.Device, 0x8F00, 1, 0);
    EXPECT_EQ(VekLoadFirmware(bench.Handle, image.data(), 12), VEK_NOT_ENABLED);
}

TEST(K30xFirmware, ManageabilityShowsOnlyToWhoAskedAtTheOpening) {
    K30X_BENCH bench(K30xDeviceOf(K30X_K365));
    for (const VEK_INIT_FLAGS flags : {0u, VEK_INIT_MANAGEABILITY_QUERY}) {
        ASSERT_EQ(bench.Open(flags), VEK_SUCCESS);
        for (const uint32_t control : {0, 0x4'0000}) {
            bench.Set(0x5820, control);
            EXPECT_EQ(VekIsManageabilityEnabled(bench.Handle), flags != 0 && control != 0);
        }
    }
}

}  // namespace
