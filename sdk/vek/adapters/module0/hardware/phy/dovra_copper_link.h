// Bringing up a copper link: a sub-family runs the set-up of its PHY, then
// dovra_setup_copper_link_generic. Every routine stops at its first failure; no link is no failure.
#pragma once
#include <cstdint>

#include "module0/hardware/dovra_hw.h"

// Crossover, polarity and the PHY's own fixes. They do nothing while phy.link_setup_disabled.
dovra_status dovra_copper_link_setup_m88(dovra_hw* hw);  // also qnl and K368
dovra_status dovra_copper_link_setup_m88_gen2(dovra_hw* hw);
dovra_status dovra_copper_link_setup_ovq(dovra_hw* hw);
dovra_status dovra_copper_link_setup_K367(dovra_hw* hw);  // also K369, K467 and K330
// Records the role that the PHY had in phy.master_slave_initial.
dovra_status dovra_apply_master_slave(dovra_hw* hw);

dovra_status dovra_setup_copper_link_generic(dovra_hw* hw);
// Both cut phy.autoneg_advertised down to what is allowed; the second takes all that for nothing.
dovra_status dovra_phy_setup_autoneg(dovra_hw* hw);
dovra_status dovra_copper_link_autoneg(dovra_hw* hw);

// Forces the MAC and switches flow control off; *phy_control is changed to match, for the caller
// to write. Always succeeds.
dovra_status dovra_phy_force_speed_duplex_setup(dovra_hw* hw, uint16_t* phy_control);
dovra_status dovra_phy_force_speed_duplex_m88(dovra_hw* hw);
dovra_status dovra_phy_force_speed_duplex_ovq(dovra_hw* hw);
dovra_status dovra_phy_force_speed_duplex_yal(dovra_hw* hw);
dovra_status dovra_phy_force_speed_duplex_K367(dovra_hw* hw);

// Up to 4.5 s; succeeds also when the negotiation has not ended by then.
dovra_status dovra_wait_autoneg(dovra_hw* hw);
// Test the status first: a failure comes with *link true. An empty read_reg slot leaves it alone.
dovra_status dovra_phy_has_link_generic(dovra_hw* hw, uint32_t iterations, uint32_t interval_us,
                                        bool* link);
