/*
 * Puts known words into a modelled EEPROM and compares the resulting versions as one line of text
 * for each generation. A last case runs without EEPROM operations, to show what unreadable words
 * turn into.
 */
#include "module3/hardware/common/lorvex_nvm_version.h"

#include <gtest/gtest.h>

#include "module3/hardware/lorvex_api.h"
#include "module3/hardware/lorvex_fixture.h"
#include "vek/pci_ids.h"

namespace {

std::string VersionOf(lorvex_hw* hw) {
    // Needs no initial value, since lorvex_get_nvm_version clears the whole structure first.
    lorvex_nvm_version v;
    lorvex_get_nvm_version(hw, &v);
    char text[128];
    snprintf(text, sizeof text,
             "%X nvm %X.%X.%X image %X.%X.%X oem %X.%X.%X phy %X.%X rom %d %X.%X.%X", v.etrack_id,
             v.nvm_major, v.nvm_minor, v.nvm_id, v.image_major, v.image_minor, v.image_id,
             v.oem_major, v.oem_minor, v.oem_release, v.phy_firmware_major, v.phy_firmware_minor,
             v.option_rom_present, v.option_rom_major, v.option_rom_build, v.option_rom_patch);
    return text;
}

TEST(NvmVersion, ComesFromTheWordsOfTheGeneration) {
    // Option ROM section 0x100 puts the version at 0x100 + 0x83 = 0x183, and 0 means no section.
    // 0xFFF0 + 0x83 = 0x10073 is not wrapped to 16 bits, cannot be read and shows as all ones.
    struct {
        uint16_t device;
        uint16_t second_etrack_word;
        uint16_t option_rom;
        const char* version;
    } const cases[] = {
        {VEK_DEVICE_V128_T1, 0x0002, 0x100,
         "10002 nvm D.EF.1 image 0.0.0 oem 9.C.DEF1 phy 4.2 rom 1 1.203.4"},
        {VEK_DEVICE_V129_T1, 0x8002, 0,
         "80020001 nvm 0.0.0 image 0.0.0 oem 9.C.DEF1 phy 4.2 rom 0 0.0.0"},
        {VEK_DEVICE_V344_T1, 0x8002, 0xFFF0,
         "80020001 nvm 1.23.4 image 5.67.8 oem 9.C.DEF1 phy 4.2 rom 1 FF.FFFF.FF"},
    };
    for (const auto& c : cases) {
        LORVEX_READY_BENCH bench(c.device);
        ASSERT_EQ(bench.Hw->phy.ops.init(bench.Hw), LORVEX_SUCCESS);
        (void)lorvex_identify_phy(bench.Hw);
        bench.SetWords(0x17, {c.option_rom, 0x1234, 0x5678});
        // On a V128 the word 0xDEF1 shows up twice, as NVM version D.EF.1 and as OEM release.
        bench.SetWords(0x29, {0x9ABC, 0xDEF1});
        bench.SetWords(0x2D, {0x0001, c.second_etrack_word});
        bench.SetWords(0x183, {0x0102, 0x0304});
        EXPECT_EQ(VersionOf(bench.Hw), c.version);
    }
    // The option ROM pointer reads as 0xFFFF too, which counts as unset, so these fields are 0
    // rather than all ones.
    LORVEX_BENCH without_operations(VEK_DEVICE_V345_T1);
    EXPECT_EQ(VersionOf(without_operations.Hw),
              "FFFFFFFF nvm F.FF.F image F.FF.F oem F.F.FFFF phy FF.FF rom 0 0.0.0");
}

}  // namespace
