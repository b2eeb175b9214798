// The link of a K365 or later port: through a PHY, on the MAC's own PCS, or with SGMII on both.
// Speeds are in Mb/s.
#pragma once
#include <cstdint>

#include "module0/hardware/dovra_hw.h"

dovra_status dovra_setup_copper_link_K365(dovra_hw* hw);
dovra_status dovra_check_for_link_K365(dovra_hw* hw);
// For a PHY with two media: checks the one that has a link. Only its page selects and status reads
// can fail.
dovra_status dovra_check_for_link_media_swap(dovra_hw* hw);
dovra_status dovra_get_link_up_info_K365(dovra_hw* hw, uint16_t* speed, uint16_t* duplex);
// Both are 0 without a link. Also sets mac.serdes_has_link.
dovra_status dovra_get_pcs_speed_and_duplex_K365(dovra_hw* hw, uint16_t* speed, uint16_t* duplex);
void dovra_config_collision_dist_K365(dovra_hw* hw);

// These do nothing on a port with an internal PHY.
dovra_status dovra_setup_serdes_link_K365(dovra_hw* hw);
void dovra_power_up_serdes_link_K365(dovra_hw* hw);
void dovra_shutdown_serdes_link_K365(dovra_hw* hw);  // not while the firmware needs the link

inline bool dovra_uses_pcs_K365(const dovra_hw* hw) {
    return hw->phy.media_type == dovra_media_serdes || hw->dev_spec.K365.sgmii_active;
}
