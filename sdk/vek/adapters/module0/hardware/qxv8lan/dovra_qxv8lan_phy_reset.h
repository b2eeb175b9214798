// Making the PHY of a chipset LAN reachable, resetting it, and configuring it as the platform
// wants. After power-up a ZWB's PHY may listen to SMBus in place of MDIO, sleep, or be the
// firmware's.
#pragma once
#include <cstdint>

#include "module0/hardware/dovra_hw.h"
#include "module0/hardware/phy/dovra_phy.h"

// DOVRA_FAIL_PHY for a PHY that stays out of reach, DOVRA_PHY_RESET_BLOCKED when the firmware takes
// it right after its reset. May fill phy.id.
dovra_status dovra_init_phy_workarounds_zwblan(dovra_hw* hw);
// Switches the PHY's power off and on.
void dovra_toggle_lanphypc_zwb_dmk(dovra_hw* hw);
// While gated, the hardware does not configure the PHY after a reset. From the ZWB2 on.
void dovra_gate_hw_phy_config_qxv8lan(dovra_hw* hw, bool gate);
// Sets the time that the hardware allows for that configuration.
void dovra_set_phy_config_counter(dovra_hw* hw);
dovra_status dovra_set_mdio_slow_mode_pym(dovra_hw* hw);

dovra_status dovra_phy_hw_reset_qxv8lan(dovra_hw* hw);
// DOVRA_FAIL_CONFIG from the QXV10 on, when no valid NVM bank is found.
dovra_status dovra_get_cfg_done_qxv8lan(dovra_hw* hw);
void dovra_lan_init_done_qxv8lan(dovra_hw* hw);
dovra_status dovra_post_phy_reset_qxv8lan(dovra_hw* hw);
// Plays the NVM's script for the PHY, where that is left to software and the NVM is set up.
dovra_status dovra_sw_lcd_config_qxv8lan(dovra_hw* hw);
// Copies the MAC's power settings for D0, or for the other states, into the PHY.
dovra_status dovra_oem_bits_config_qxv8lan(dovra_hw* hw, bool d0_state);

// ---- The caller holds the software flag

// May give the flag back for a while.
bool dovra_check_phy_access_zwblan(dovra_hw* hw);
dovra_status dovra_write_smbus_addr(dovra_hw* hw);
dovra_status __dovra_access_emi_reg_locked(dovra_hw* hw, uint16_t address, uint16_t* data,
                                           bool read);
dovra_status dovra_read_emi_reg_locked(dovra_hw* hw, uint16_t address, uint16_t* data);
dovra_status dovra_write_emi_reg_locked(dovra_hw* hw, uint16_t address, uint16_t data);
// As dovra_update_phy_reg.
dovra_status dovra_update_phy_reg_locked(dovra_hw* hw, uint32_t offset,
                                         std::initializer_list<dovra_phy_bits> changes);
