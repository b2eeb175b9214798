// What the EEPROM holds for storage networks, and the device's capabilities word.
#pragma once
#include <cstdint>

#include "module3/hardware/lorvex_hw.h"

lorvex_status lorvex_get_san_mac_addr_offset(lorvex_hw* hw, uint16_t* offset);
// Always succeeds: an address that is absent or cannot be read is six times 0xFF.
lorvex_status lorvex_get_san_mac_addr_generic(lorvex_hw* hw, uint8_t* address);
// Leaves the checksum to the caller.
lorvex_status lorvex_set_san_mac_addr_generic(lorvex_hw* hw, const uint8_t* address);
// Always succeeds: a prefix that is absent or cannot be read is 0xFFFF.
lorvex_status lorvex_get_wwn_prefix_generic(lorvex_hw* hw, uint16_t* node_prefix,
                                            uint16_t* port_prefix);
// 1 enabled, 0 disabled, 0xFFFF not known.
lorvex_status lorvex_get_fcoe_boot_status_generic(lorvex_hw* hw, uint16_t* boot_status);
// Always succeeds: a word that cannot be read is 0.
lorvex_status lorvex_get_device_caps_generic(lorvex_hw* hw, uint16_t* capabilities);
