// The PHY of a K365 or later port: internal, or behind SGMII and reached over MDIO or I2C.
#pragma once
#include <cstdint>

#include "module0/hardware/dovra_hw.h"

constexpr uint32_t DOVRA_INTERNAL_PHY_ADDRESS = 1;

bool dovra_sgmii_uses_mdio_K365(dovra_hw* hw);  // else I2C; false for other MAC types
// A K330 with SGMII forgets at a reset how its PHY is wired. Does nothing on other ports.
dovra_status dovra_reset_mdicnfg_K330(dovra_hw* hw);

// ---- Registers; all take the PHY semaphore

// Over I2C; a `reg` above 255 gives DOVRA_FAIL_PARAM.
dovra_status dovra_read_phy_reg_sgmii_K365(dovra_hw* hw, uint32_t reg, uint16_t* data);
dovra_status dovra_write_phy_reg_sgmii_K365(dovra_hw* hw, uint32_t reg, uint16_t value);
dovra_status dovra_read_phy_reg_K330(dovra_hw* hw, uint32_t reg, uint16_t* data);
dovra_status dovra_write_phy_reg_K330(dovra_hw* hw, uint32_t reg, uint16_t value);

// A clause 45 register through registers 13 and 14.
dovra_status __dovra_access_xmdio_reg(dovra_hw* hw, uint16_t reg, uint8_t device, uint16_t* data,
                                      bool read);
dovra_status dovra_read_xmdio_reg(dovra_hw* hw, uint16_t reg, uint8_t device, uint16_t* data);
dovra_status dovra_write_xmdio_reg(dovra_hw* hw, uint16_t reg, uint8_t device, uint16_t value);
// The extended registers of the internal PHYs, through registers 16 and 17.
dovra_status __dovra_access_emi_reg(dovra_hw* hw, uint16_t address, uint16_t* data, bool read);
dovra_status dovra_read_emi_reg(dovra_hw* hw, uint16_t address, uint16_t* data);

// Everybody expects an M88 on page 0, so whoever has selected another ends with this, also after a
// failure. It tries twice. Returns `status`, or else its own first failure.
dovra_status dovra_back_to_first_page_K365(dovra_hw* hw, dovra_status status);

// ---- Start

dovra_status dovra_get_phy_id_K365(dovra_hw* hw);  // finds phy.addr too
dovra_status dovra_phy_hw_reset_sgmii_K365(dovra_hw* hw);
// Up to 100 ms for the firmware to have configured this port; in vain, that is only traced.
void dovra_wait_for_configuration_K365(dovra_hw* hw, uint16_t port,
                                       const char* function = __builtin_FUNCTION());
dovra_status dovra_get_cfg_done_K365(dovra_hw* hw);
// These take a second, and do nothing on another PHY.
dovra_status dovra_initialize_M88E1512_phy(dovra_hw* hw);
dovra_status dovra_initialize_M88E1543_phy(dovra_hw* hw);

// ---- Power

// Values of phy.autoneg_advertised: all modes up to a speed.
constexpr uint16_t DOVRA_ADVERTISE_UP_TO_10 = 0x03;
constexpr uint16_t DOVRA_ADVERTISE_UP_TO_100 = 0x0F;
constexpr uint16_t DOVRA_ADVERTISE_UP_TO_1000 = 0x2F;

// Low-power link-up: in the ovq PHY, from the K330 on in the MAC.
dovra_status dovra_set_d0_lplu_state_K365(dovra_hw* hw, bool active);
dovra_status dovra_set_d0_lplu_state_K330(dovra_hw* hw, bool active);
// It is switched on only while one of the three values above is advertised.
dovra_status dovra_set_d3_lplu_state_K330(dovra_hw* hw, bool active);
void dovra_power_down_phy_copper_K365(dovra_hw* hw);  // not while the firmware needs the link
