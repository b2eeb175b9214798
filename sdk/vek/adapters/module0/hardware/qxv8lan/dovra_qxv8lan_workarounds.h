// What single generations of the chipset LAN and its PHYs need. Each routine does nothing, and
// succeeds, on the others; only the tuning leaves that choice to its caller.
#pragma once
#include "module0/hardware/dovra_hw.h"

// After a PHY reset, on the first and the second ZWB.
dovra_status dovra_pym_phy_workarounds_qxv8lan(dovra_hw* hw);
dovra_status dovra_sdy_phy_workarounds_qxv8lan(dovra_hw* hw);
dovra_status dovra_pym_phy_tuning_workaround_qxv8lan(dovra_hw* hw);

// QXV8: after 1000 Mb/s has been given up, and before the next access to the PHY.
dovra_status dovra_gig_downshift_workaround_qxv8lan(dovra_hw* hw);

// QXV8: the interconnect may fail to lock at 1000 Mb/s. After ten PHY resets in vain that speed is
// disabled, and the result is DOVRA_FAIL_PHY.
dovra_status dovra_vlsk_lock_loss_workaround_qxv8lan(dovra_hw* hw);
bool dovra_get_vlsk_lock_loss_workaround_qxv8lan(dovra_hw* hw);
void dovra_set_vlsk_lock_loss_workaround_qxv8lan(dovra_hw* hw, bool enabled);

// Before the system powers down.
dovra_status dovra_pym_phy_powerdown_workaround_qxv8lan(dovra_hw* hw);
void dovra_ovq3_phy_powerdown_workaround_qxv8lan(dovra_hw* hw);
