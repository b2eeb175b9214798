#include "module3/eeprom/lorvex_module_checksums.h"

#include <gtest/gtest.h>

#include <cstring>

#include "module3/flash/lorvex_storage_fixture.h"

namespace {

// A word that only a CRC guards, by the model's own rules.
uint32_t GuardedWord(const LORVEX_STORAGE_BENCH& bench, uint16_t device) {
    if (device == kLorvexV344) return bench.Module(15, 14)[12] + 1;
    const bool old = device == kLorvexV128 || device == kLorvexV129;
    return old ? bench.Word(bench.Word(15) + 6) + 1 : bench.Word(15) + 11;
}

TEST(LorvexModuleChecksums, AChangedModuleIsNoticedAndMended) {
    for (const uint16_t device : kLorvexGenerations) {
        SCOPED_TRACE(device);
        LORVEX_STORAGE_BENCH bench(device);
        const WORD_LIST factory = bench.Words();
        EXPECT_EQ(VekVerifyManageabilityChecksums(bench.Handle, nullptr, 0), VEK_SUCCESS);

        const uint32_t word = GuardedWord(bench, device);
        bench.SetWords(word, {0x7777});
        const WORD_LIST changed = bench.Words();
        EXPECT_EQ(VekVerifyManageabilityChecksums(bench.Handle, nullptr, 0),
                  device == kLorvexV128 || device == kLorvexV129 || device == kLorvexV344
                      ? VEK_MANAGEABILITY_CHECKSUM_FAILED
                      : VEK_FIRMWARE_CHECKSUM_CALCULATION_FAILED);
        EXPECT_EQ(bench.Words(), changed);
        EXPECT_EQ(VekUpdateManageabilityChecksums(bench.Handle, nullptr, 0), VEK_SUCCESS);
        EXPECT_EQ(VekVerifyManageabilityChecksums(bench.Handle, nullptr, 0), VEK_SUCCESS);

        bench.SetWords(word, {factory[word]});
        EXPECT_EQ(VekUpdateManageabilityChecksums(bench.Handle, nullptr, 0), VEK_SUCCESS);
        EXPECT_EQ(bench.Words(), factory);
    }
}

TEST(LorvexModuleChecksums, AnImageNamesItsOwnSubModules) {
    for (const auto& [device, has_ninth] : {std::pair{kLorvexV345, false}, {kLorvexV345X, true}}) {
        LORVEX_STORAGE_BENCH bench(device);
        WORD_LIST image = bench.Words();
        const uint32_t base = image[15];
        image[base + 8] = 0x400 - (base + 8);
        image[0x400] = 1;
        ASSERT_EQ(VekUpdateManageabilityChecksums(bench.Handle, image.data(), image.size()),
                  VEK_SUCCESS);
        EXPECT_EQ(image[0x401], has_ninth ? 0x1500 : 0xFFFF);
    }
}

TEST(LorvexModuleChecksums, WalksTheFirmwareOfACombinedImage) {
    LORVEX_STORAGE_BENCH bench(kLorvexV344);
    WORD_LIST factory(0x10'0000);
    std::memcpy(factory.data(), bench.Flash().data(), 2 * factory.size());
    const uint32_t firmware = bench.Place(15) / 2;
    const uint32_t settings = factory[firmware + 6];

    // The second bank counts; one module lies in it, the other in the firmware's area.
    WORD_LIST image = factory;
    image[0] = 0xFFFF;
    image[0x800 + settings] = 0x0003;
    image[firmware + 10] = 0x4000;
    std::copy_n(&image[0x800 + settings], 3, &image[firmware + 0x4000]);
    const auto update = [&](uint32_t count) {
        return VekUpdateManageabilityChecksums(bench.Handle, image.data(), count);
    };
    EXPECT_EQ(update(firmware + 0x2'0000), VEK_SUCCESS);
    EXPECT_EQ(image[0x800 + settings], factory[settings]);
    EXPECT_EQ(image[firmware + 0x4000], factory[settings]);

    EXPECT_EQ(update(firmware + 0x1'FFFF), VEK_FLASH_IMAGE_BAD);
    image[0x800] = 0x0440;  // 1 MB of flash, half the area
    EXPECT_EQ(update(firmware + 0x1'0000), VEK_SUCCESS);
    EXPECT_EQ(update(4095), VEK_EEPROM_IMAGE_BAD);
    image[0x800 + 15] &= 0x7FFF;
    EXPECT_EQ(update(image.size()), VEK_EEPROM_IMAGE_BAD);
}

}  // namespace
