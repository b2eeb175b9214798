// Resets and power states of a copper PHY.
#pragma once
#include "module0/hardware/dovra_hw.h"

// Also makes an M88 PHY take its settings over.
dovra_status dovra_phy_sw_reset_generic(dovra_hw* hw);
// Leaves the PHY as at power-on. Succeeds without a reset when the firmware forbids one.
dovra_status dovra_phy_hw_reset_generic(dovra_hw* hw);

// Low-power link-up in D3. It is switched on only while all modes up to some speed are advertised.
dovra_status dovra_set_d3_lplu_state_generic(dovra_hw* hw, bool active);
bool dovra_advertisement_allows_lplu(const dovra_hw* hw);
// The two exclude each other; without low-power link-up phy.smart_speed_mode decides.
dovra_status dovra_fit_smart_speed_to_lplu(dovra_hw* hw, bool lplu);

// These three pass over failed accesses. A PHY whose control cannot be read keeps its power state.
dovra_status dovra_phy_init_script_ovq3(dovra_hw* hw);
void dovra_phy_copper_power_up(dovra_hw* hw);
void dovra_phy_copper_power_down(dovra_hw* hw);

// Flushes the data path of a K368 PHY that has a link at 1000 Mb/s; takes 200 ms then.
dovra_status dovra_link_stall_workaround_pym(dovra_hw* hw);
