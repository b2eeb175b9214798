// Taking turns with the firmware and other drivers, from the V344 on.
#pragma once
#include <cstdint>

#include "module3/hardware/lorvex_hw.h"

// Beside the LORVEX_RESOURCE_* bits of all generations: the I2C lines of both ports.
constexpr uint32_t LORVEX_RESOURCE_I2C = 0x1800;

// The two locks that guard the register of resources; only the inner one with mac.semaphore_bypass.
// One that stays taken for 100 ms is refused, and free for the next one.
lorvex_status lorvex_get_swfw_sync_semaphore(lorvex_hw* hw);
void lorvex_release_swfw_sync_semaphore(lorvex_hw* hw);
// Frees those locks, also when a dead program has left them taken.
void lorvex_init_swfw_sync_V344(lorvex_hw* hw);

// After a second in vain, firmware and hardware are overruled. Against another driver the
// acquisition fails, and drops all of software's bits but the host interface's for the next one.
lorvex_status lorvex_acquire_swfw_sync_V344(lorvex_hw* hw, uint32_t resources);
void lorvex_release_swfw_sync_V344(lorvex_hw* hw, uint32_t resources);

// Runs `work` with the resources, taken through their slots. A refusal is passed on.
template <typename Work>
lorvex_status lorvex_with_resources(lorvex_hw* hw, uint32_t resources, Work work) {
    const lorvex_status refused = hw->mac.ops.acquire_swfw_sync(hw, resources);
    if (refused != LORVEX_SUCCESS) return refused;
    const lorvex_status status = work();
    hw->mac.ops.release_swfw_sync(hw, resources);
    return status;
}
