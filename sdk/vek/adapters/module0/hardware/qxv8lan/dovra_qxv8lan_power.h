// Power states of a chipset LAN's PHY: low-power link-up (LPLU), power-down, suspend and resume.
#pragma once
#include "module0/hardware/dovra_hw.h"

dovra_status dovra_set_lplu_state_zwblan(dovra_hw* hw, bool active);  // for D0 and D3 alike
dovra_status dovra_set_d0_lplu_state_qxv8lan(dovra_hw* hw, bool active);
// Switches it on only while all modes up to some speed are advertised.
dovra_status dovra_set_d3_lplu_state_qxv8lan(dovra_hw* hw, bool active);

// Leaves a PHY that the firmware uses as it is.
void dovra_copper_power_down_qxv8lan(dovra_hw* hw);

void dovra_suspend_workarounds_qxv8lan(dovra_hw* hw);  // goes on after failed accesses
dovra_status dovra_resume_workarounds_zwblan(dovra_hw* hw);
