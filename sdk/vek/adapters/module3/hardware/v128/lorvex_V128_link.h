// The link of the first 10 GbE generation: one register decides its mode and speeds, and an SFP+
// module sits behind an nl PHY.
#pragma once
#include <cstdint>

#include "module3/hardware/lorvex_hw.h"

uint32_t lorvex_get_media_type_V128(lorvex_hw* hw);
uint32_t lorvex_get_supported_physical_layer_V128(lorvex_hw* hw);
// By the link mode that the first reset found. No speed after a failure.
lorvex_status lorvex_get_link_capabilities_V128(lorvex_hw* hw, uint32_t* speeds, bool* autoneg);

lorvex_status lorvex_setup_mac_link_V128(lorvex_hw* hw, uint32_t speeds, bool wait);
lorvex_status lorvex_setup_copper_link_V128(lorvex_hw* hw, uint32_t speeds, bool wait);
// Restarts the link; `wait` concerns backplane negotiation only.
lorvex_status lorvex_start_mac_link_V128(lorvex_hw* hw, bool wait);
// *speed stays as it was when an nl PHY has no link.
lorvex_status lorvex_check_mac_link_V128(lorvex_hw* hw, uint32_t* speed, bool* link_up, bool wait);
// The MAC of a V128-T2 shows a link before its PHY has one; this waits up to 5 s for the PHY.
lorvex_status lorvex_validate_link_ready(lorvex_hw* hw);

// A byte of the module, fetched by the nl PHY. *value changes only after a success.
lorvex_status lorvex_read_i2c_phy_V128(lorvex_hw* hw, uint8_t device_address, uint8_t offset,
                                       uint8_t* value);
lorvex_status lorvex_read_i2c_eeprom_V128(lorvex_hw* hw, uint8_t offset, uint8_t* value);
lorvex_status lorvex_read_i2c_sff8472_V128(lorvex_hw* hw, uint8_t offset, uint8_t* value);
