// The PHY behind MDIO: finding it, its registers, its reset, and the speeds that it advertises.
// The *_mdi routines take no lock; all others take phy.phy_sync_mask for each single access.
#pragma once
#include <cstdint>

#include "module3/hardware/lorvex_hw.h"
#include "module3/hardware/phy/lorvex_phy_codes.h"

// The devices of a clause 45 PHY.
constexpr uint32_t LORVEX_MMD_PMA_PMD = 1;
constexpr uint32_t LORVEX_MMD_PHY_XS = 4;
constexpr uint32_t LORVEX_MMD_AUTONEG = 7;
constexpr uint32_t LORVEX_MMD_VENDOR_1 = 30;

// Fills the slots that all generations start from, and forgets the module type.
lorvex_status lorvex_init_phy_ops_generic(lorvex_hw* hw);

// ---- Registers. *value changes only after a success.

lorvex_status lorvex_read_phy_reg_mdi(lorvex_hw* hw, uint32_t reg, uint32_t device,
                                      uint16_t* value);
lorvex_status lorvex_write_phy_reg_mdi(lorvex_hw* hw, uint32_t reg, uint32_t device,
                                       uint16_t value);
lorvex_status lorvex_read_phy_reg_generic(lorvex_hw* hw, uint32_t reg, uint32_t device,
                                          uint16_t* value);
lorvex_status lorvex_write_phy_reg_generic(lorvex_hw* hw, uint32_t reg, uint32_t device,
                                           uint16_t value);
// Starts one cycle of the MDIO master and waits for its end. False: it is still busy after 1 ms.
bool lorvex_run_mdio_cycle(lorvex_hw* hw, uint32_t command);

// ---- Identification

lorvex_status lorvex_identify_phy_generic(lorvex_hw* hw);
// Both leave `address` in phy.mdio_addr, whoever answered.
bool lorvex_probe_phy_at(lorvex_hw* hw, uint32_t address);
bool lorvex_validate_phy_addr(lorvex_hw* hw, uint32_t address);
lorvex_status lorvex_get_phy_id(lorvex_hw* hw);
uint32_t lorvex_get_phy_type_from_id(uint32_t id);  // `id` without its revision

// ---- Reset and power

// Whether the management firmware needs the link, and forbids whatever would take it down.
bool lorvex_check_reset_blocked(lorvex_hw* hw);
lorvex_status lorvex_reset_phy_generic(lorvex_hw* hw);
// Also plays the EEPROM's script for the module in the cage.
lorvex_status lorvex_reset_phy_nl(lorvex_hw* hw);
lorvex_status lorvex_tn_check_overtemp(lorvex_hw* hw);
lorvex_status lorvex_set_copper_phy_power(lorvex_hw* hw, bool on);

// ---- The copper link

// These three advertise phy.advertised_speeds, and succeed whatever the PHY says.
lorvex_status lorvex_setup_phy_link_generic(lorvex_hw* hw);
lorvex_status lorvex_setup_phy_link_tnx(lorvex_hw* hw);
lorvex_status lorvex_setup_phy_link_speed_generic(lorvex_hw* hw, uint32_t speeds, bool wait);
lorvex_status lorvex_get_copper_link_capabilities_generic(lorvex_hw* hw, uint32_t* speeds,
                                                          bool* autoneg);
lorvex_status lorvex_read_phy_speed_ability(lorvex_hw* hw);  // into phy.supported_speeds
// The LORVEX_LAYER_* bits of a copper PHY's extended abilities; none when they cannot be read.
uint32_t lorvex_get_copper_physical_layer(lorvex_hw* hw);
lorvex_status lorvex_check_phy_link_tnx(lorvex_hw* hw, uint32_t* speed, bool* link_up);
lorvex_status lorvex_get_phy_firmware_version_generic(lorvex_hw* hw, uint16_t* version);
lorvex_status lorvex_get_phy_firmware_version_tnx(lorvex_hw* hw, uint16_t* version);
