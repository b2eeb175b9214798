// The version numbers that an adapter's EEPROM and PHY hold.
#pragma once
#include <cstdint>

#include "module3/hardware/lorvex_hw.h"

struct lorvex_nvm_version {
    uint32_t etrack_id;
    uint8_t nvm_major;  // these three stay 0 on a V129
    uint16_t nvm_minor;
    uint8_t nvm_id;
    uint8_t image_major;  // these three from the V344 on
    uint16_t image_minor;
    uint8_t image_id;
    uint8_t oem_major;
    uint8_t oem_minor;
    uint16_t oem_release;
    uint8_t phy_firmware_major;
    uint8_t phy_firmware_minor;
    bool option_rom_present;
    uint8_t option_rom_major;
    uint16_t option_rom_build;
    uint8_t option_rom_patch;
};
static_assert(sizeof(lorvex_nvm_version) == 28);

// A word that cannot be read counts as 0xFFFF, and so does the PHY's version.
void lorvex_get_nvm_version(lorvex_hw* hw, lorvex_nvm_version* version);
