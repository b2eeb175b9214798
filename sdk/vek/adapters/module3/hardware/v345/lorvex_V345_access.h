// How the embedded variants reach their PHYs: sideband, MDIO and I2C, and the locks for them.
// *value changes only after a success.
#pragma once
#include <cstdint>

#include "module3/hardware/lorvex_hw.h"

// No bit of the register of resources: the V345A asks its firmware for this one.
constexpr uint32_t LORVEX_RESOURCE_PHY_TOKEN = 0x4000'0000;

// ---- The sideband to the internal PHYs. An access holds the PHY resources of both ports.

// *control, unless null, gets the control register as it was read last.
lorvex_status lorvex_mvrx_wait(lorvex_hw* hw, uint32_t* control);
lorvex_status lorvex_read_mvrx_sb_reg_v345(lorvex_hw* hw, uint32_t reg, uint32_t device,
                                           uint32_t* value);
lorvex_status lorvex_write_mvrx_sb_reg_v345(lorvex_hw* hw, uint32_t reg, uint32_t device,
                                            uint32_t value);

// ---- Resources

lorvex_status lorvex_acquire_swfw_sync_V345a(lorvex_hw* hw, uint32_t resources);
void lorvex_release_swfw_sync_V345a(lorvex_hw* hw, uint32_t resources);
// With LORVEX_RESOURCE_I2C, port 1 also switches the I2C lines over to itself.
lorvex_status lorvex_acquire_swfw_sync_V345em(lorvex_hw* hw, uint32_t resources);
void lorvex_release_swfw_sync_V345em(lorvex_hw* hw, uint32_t resources);
void lorvex_set_i2c_mux_v345em(lorvex_hw* hw, bool on);
// Makes the pin of the module's presence an input, and that of the I2C switch an output.
void lorvex_init_sdp_pins_v345em(lorvex_hw* hw);

// ---- MDIO

// Each access takes phy.phy_sync_mask and the token.
lorvex_status lorvex_read_phy_reg_v345a(lorvex_hw* hw, uint32_t reg, uint32_t device,
                                        uint16_t* value);
lorvex_status lorvex_write_phy_reg_v345a(lorvex_hw* hw, uint32_t reg, uint32_t device,
                                         uint16_t value);
// Clause 22 has no devices. These take no lock.
lorvex_status lorvex_read_phy_reg_mdi_22(lorvex_hw* hw, uint32_t reg, uint32_t device,
                                         uint16_t* value);
lorvex_status lorvex_write_phy_reg_mdi_22(lorvex_hw* hw, uint32_t reg, uint32_t device,
                                          uint16_t value);
// A backplane PHY has no MDIO: LORVEX_NOT_IMPLEMENTED.
lorvex_status lorvex_read_phy_reg_v345em(lorvex_hw* hw, uint32_t reg, uint32_t device,
                                         uint16_t* value);
lorvex_status lorvex_write_phy_reg_v345em(lorvex_hw* hw, uint32_t reg, uint32_t device,
                                          uint16_t value);
// Through the slots read_phy_reg and write_phy_reg; after a failed read nothing is written.
lorvex_status lorvex_update_phy_reg(lorvex_hw* hw, uint32_t reg, uint32_t device, uint16_t clear,
                                    uint16_t set);

// ---- I2C in the combined format

lorvex_status lorvex_read_i2c_combined_v345em(lorvex_hw* hw, uint8_t device, uint16_t reg,
                                              uint16_t* value);
lorvex_status lorvex_read_i2c_combined_unlocked_v345em(lorvex_hw* hw, uint8_t device, uint16_t reg,
                                                       uint16_t* value);
lorvex_status lorvex_write_i2c_combined_v345em(lorvex_hw* hw, uint8_t device, uint16_t reg,
                                               uint16_t value);
lorvex_status lorvex_write_i2c_combined_unlocked_v345em(lorvex_hw* hw, uint8_t device, uint16_t reg,
                                                        uint16_t value);
