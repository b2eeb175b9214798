// The copper link of a K390: its K273 PHY and the interconnect to it.
// Every routine stops at its first failure; what was written before stays.
#pragma once
#include <cstdint>

#include "module0/hardware/dovra_hw.h"

dovra_status dovra_setup_copper_link_k390(dovra_hw* hw);
dovra_status dovra_copper_link_setup_k273_k390(dovra_hw* hw);
dovra_status dovra_phy_force_speed_duplex_k390(dovra_hw* hw);

// Fits the interconnect and the gap between packets to the link that is up.
dovra_status dovra_cfg_on_link_up_k390(dovra_hw* hw);
dovra_status dovra_cfg_vlsk_10_100_k390(dovra_hw* hw, uint16_t duplex);
dovra_status dovra_cfg_vlsk_1000_k390(dovra_hw* hw);
void dovra_set_packet_gap_k390(dovra_hw* hw, bool gigabit);

dovra_status dovra_get_cable_length_k390(dovra_hw* hw);
dovra_status dovra_get_cfg_done_k390(dovra_hw* hw);
void dovra_power_down_phy_k390(dovra_hw* hw);  // unless the firmware needs it
