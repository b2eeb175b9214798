// What a copper PHY has found out about its link and cable, read into the phy block.
// After a failure the fields that were filled before it stay, and the others are unchanged.
#pragma once
#include "module0/hardware/dovra_hw.h"

dovra_status dovra_check_downshift_generic(dovra_hw* hw);

dovra_status dovra_check_polarity_m88(dovra_hw* hw);
dovra_status dovra_check_polarity_ovq(dovra_hw* hw);
dovra_status dovra_check_polarity_yal(dovra_hw* hw);  // goes by phy.polarity_correction_state
dovra_status dovra_check_polarity_K367(dovra_hw* hw);

// A reading that is no length gives DOVRA_FAIL_PHY.
dovra_status dovra_get_cable_length_m88(dovra_hw* hw);
dovra_status dovra_get_cable_length_m88_gen2(dovra_hw* hw);
dovra_status dovra_get_cable_length_ovq_2(dovra_hw* hw);
dovra_status dovra_get_cable_length_K367(dovra_hw* hw);  // leaves the two bounds alone

// Polarity, crossover and, at 1000 Mb/s, cable length and receivers. No link: DOVRA_FAIL_CONFIG.
dovra_status dovra_get_phy_info_m88(dovra_hw* hw);
dovra_status dovra_get_phy_info_ovq(dovra_hw* hw);
dovra_status dovra_get_phy_info_yal(dovra_hw* hw);
dovra_status dovra_get_phy_info_K367(dovra_hw* hw);
