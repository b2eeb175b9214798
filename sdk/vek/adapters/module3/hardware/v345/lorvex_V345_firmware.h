// The commands that the firmware of the third generation carries out for the driver.
// But for the token, each gives LORVEX_FAIL_HOST_INTERFACE when the firmware refuses it.
#pragma once
#include <cstdint>

#include "module3/hardware/lorvex_hw.h"

constexpr lorvex_status LORVEX_FAIL_TOKEN_REFUSED{-39};
constexpr lorvex_status LORVEX_FAIL_TOKEN_BUSY{-40};

constexpr uint32_t LORVEX_SHADOW_RAM_READ_WORDS = 512;  // at most, with one command

// The caller of a read or write holds LORVEX_RESOURCE_EEPROM. A failed read changes no word.
lorvex_status lorvex_firmware_read_words(lorvex_hw* hw, uint32_t offset, uint32_t count,
                                         uint16_t* words);
lorvex_status lorvex_firmware_write_word(lorvex_hw* hw, uint32_t offset, uint16_t value);
lorvex_status lorvex_firmware_commit(lorvex_hw* hw);

lorvex_status lorvex_firmware_disable_rx(lorvex_hw* hw);

// These ignore `device`. *value is stored after a failure too, and means nothing then.
lorvex_status lorvex_read_mvrx_sb_reg_hostif_v345a(lorvex_hw* hw, uint32_t reg, uint32_t device,
                                                   uint32_t* value);
lorvex_status lorvex_write_mvrx_sb_reg_hostif_v345a(lorvex_hw* hw, uint32_t reg, uint32_t device,
                                                    uint32_t value);

// On a V345A the MDIO bus is the firmware's, which lends it out.
lorvex_status lorvex_get_phy_token(lorvex_hw* hw);
lorvex_status lorvex_put_phy_token(lorvex_hw* hw);
