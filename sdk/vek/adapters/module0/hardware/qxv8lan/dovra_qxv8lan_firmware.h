// A chipset LAN and its management firmware. The software flag decides which of the two owns the
// PHY, its configuration and the shared receive addresses. It does not nest.
#pragma once
#include "module0/hardware/dovra_hw.h"

// DOVRA_FAIL_CONFIG when the flag stays taken for 100 ms, or is not granted within a second.
dovra_status dovra_acquire_swflag_qxv8lan(dovra_hw* hw);
void dovra_release_swflag_qxv8lan(dovra_hw* hw);

// Runs `work` under the flag, whatever the PHY's slots hold.
template <typename Work>
dovra_status dovra_with_swflag(dovra_hw* hw, Work work) {
    dovra_status status = dovra_acquire_swflag_qxv8lan(hw);
    if (status != DOVRA_SUCCESS) return status;
    status = work();
    dovra_release_swflag_qxv8lan(hw);
    return status;
}

// Only traces "init", "acquire" or "release": the hardware code keeps no lock of its own.
void dovra_ignore_mutex_request(const char* request);

bool dovra_is_firmware_valid(dovra_hw* hw);
bool dovra_check_mng_mode_qxv8lan(dovra_hw* hw);
bool dovra_check_mng_mode_zwblan(dovra_hw* hw);

// DOVRA_PHY_RESET_BLOCKED after 300 ms without the firmware's consent, and at once while the base
// driver runs.
dovra_status dovra_check_reset_block_qxv8lan(dovra_hw* hw);
inline bool dovra_is_phy_reset_blocked(dovra_hw* hw) {
    return dovra_check_reset_block_qxv8lan(hw) != DOVRA_SUCCESS;
}
