// The set-up of the K365 and all later ports, and what is plugged into them.
#pragma once
#include "module0/hardware/dovra_hw.h"

// In this order: the PHY's needs the media and the NVM.
dovra_status dovra_init_mac_params_K365(dovra_hw* hw);
dovra_status dovra_init_nvm_params_K365(dovra_hw* hw);
// An unknown PHY gives DOVRA_FAIL_PHY, but its registers can be reached then.
dovra_status dovra_init_phy_params_K365(dovra_hw* hw);

bool dovra_sgmii_active_K365(dovra_hw* hw);

// Sets phy.media_type, also when it fails: without a module that it knows, by the link mode.
dovra_status dovra_get_media_type_K365(dovra_hw* hw);
// For a reset: a module that has come into the empty cage gets its medium and operations.
void dovra_look_for_module_K365(dovra_hw* hw);
// Leaves the module powered. A failure leaves phy.media_type alone.
dovra_status dovra_set_sfp_media_type_K365(dovra_hw* hw);
