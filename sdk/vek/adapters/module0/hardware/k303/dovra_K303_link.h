// The link of a K303 or K304, on copper and fiber. No link is no failure.
#pragma once
#include "module0/hardware/dovra_hw.h"

dovra_status dovra_setup_link_K303(dovra_hw* hw);
dovra_status dovra_setup_copper_link_K303(dovra_hw* hw);
dovra_status dovra_setup_fiber_link_K303(dovra_hw* hw);

// Works only while mac.get_link_status is set; a forced link gives DOVRA_FAIL_CONFIG.
dovra_status dovra_check_for_copper_link_K303(dovra_hw* hw);
// A partner that does not negotiate gets one check of grace before the link is forced.
dovra_status dovra_check_for_fiber_link_K303(dovra_hw* hw);

// Forces the MAC to the speed and duplex that the PHY has found.
dovra_status dovra_config_mac_to_phy_K303(dovra_hw* hw);
dovra_status dovra_phy_force_speed_duplex_K303(dovra_hw* hw);
// For a link forced to 10 Mb/s; takes up to five seconds.
dovra_status dovra_polarity_reversal_fix_K303(dovra_hw* hw);
