#include "module0/hardware/k365/dovra_K365_sync.h"

#include <iterator>

#include "module0/hardware/common/dovra_glue.h"
#include "module0/hardware/common/dovra_mac.h"
#include "module0/hardware/common/dovra_nvm.h"

namespace {

constexpr uint32_t EECD_CLEAR_ERRORS = 0x0004'0000;  // K475
constexpr uint32_t EECD_ERRORS = 0x0003'8000;        // K475: timed out, aborted, blocked
constexpr uint32_t EECD_BLOCKED = 0x0000'8000;       // K330: cleared by writing it

constexpr uint32_t kAcquireAttempts = 200;
constexpr uint32_t kSemaphorePauseUs = 50;

bool TakeSoftwareSemaphore(dovra_hw* hw, uint32_t polls) {
    return VekPoll(POLL_ORDER::READ_THEN_PAUSE, polls, kSemaphorePauseUs,
                   [&] { return (dovra_read_reg(hw, DOVRA_SWSM) & DOVRA_SWSM_SMBI) == 0; });
}

uint16_t PhyResource(const dovra_hw* hw) {
    return DOVRA_RESOURCE_PHYS[hw->bus.func < std::size(DOVRA_RESOURCE_PHYS) ? hw->bus.func : 0];
}

void ClearAccessErrors(dovra_hw* hw, uint32_t errors, uint32_t command,
                       const char* function = __builtin_FUNCTION()) {
    uint32_t control = 0;
    (void)dovra_read_nvm_reg(hw, DOVRA_EECD, &control);
    if ((control & errors) == 0) return;
    dovra_write_reg(hw, DOVRA_EECD, control | command);
    dovra_trace("Nvm bit banging access error detected and cleared.", function);
}

}  // namespace

dovra_status dovra_acquire_swfw_sync_K365(dovra_hw* hw, uint16_t resources) {
    VekTraceEntry();
    return dovra_acquire_resources(hw, resources, kAcquireAttempts, dovra_get_hw_semaphore_generic);
}

dovra_status dovra_acquire_swfw_sync_k461(dovra_hw* hw, uint16_t resources) {
    VekTraceEntry();
    return dovra_acquire_resources(hw, resources, kAcquireAttempts, dovra_get_hw_semaphore_k461);
}

void dovra_release_swfw_sync_K365(dovra_hw* hw, uint16_t resources) {
    VekTraceEntry();
    dovra_release_resources(hw, resources, dovra_get_hw_semaphore_generic);
}

void dovra_release_swfw_sync_k461(dovra_hw* hw, uint16_t resources) {
    VekTraceEntry();
    dovra_release_resources(hw, resources, dovra_get_hw_semaphore_k461);
}

dovra_status dovra_get_hw_semaphore_k461(dovra_hw* hw) {
    const uint32_t polls = hw->nvm.word_size + 1;
    VekTraceEntry();
    bool entered = TakeSoftwareSemaphore(hw, polls);
    if (!entered && hw->dev_spec.K365.semaphore_clear_allowed) {
        hw->dev_spec.K365.semaphore_clear_allowed = false;
        dovra_put_hw_semaphore_generic(hw);
        entered = TakeSoftwareSemaphore(hw, polls);
    }
    if (!entered)
        return dovra_fail(DOVRA_FAIL_NVM, "Driver can't access device - SMBI bit is set.");

    const bool owned = VekPoll(POLL_ORDER::READ_THEN_PAUSE, polls, kSemaphorePauseUs, [&] {
        (void)dovra_change_nvm_reg(hw, DOVRA_SWSM, 0, DOVRA_SWSM_SOFTWARE);
        return dovra_read_reg(hw, DOVRA_SWSM) & DOVRA_SWSM_SOFTWARE;
    });
    if (owned) return DOVRA_SUCCESS;
    dovra_put_hw_semaphore_generic(hw);
    return dovra_fail(DOVRA_FAIL_NVM, "Driver can't access the NVM");
}

dovra_status dovra_acquire_phy_K365(dovra_hw* hw) {
    VekTraceEntry();
    const auto acquire = hw->mac.ops.acquire_swfw_sync;
    return acquire != nullptr ? acquire(hw, PhyResource(hw)) : DOVRA_SUCCESS;
}

void dovra_release_phy_K365(dovra_hw* hw) {
    VekTraceEntry();
    const auto release = hw->mac.ops.release_swfw_sync;
    if (release != nullptr) release(hw, PhyResource(hw));
}

dovra_status dovra_acquire_nvm_K365(dovra_hw* hw) {
    VekTraceEntry();
    dovra_status status = dovra_acquire_swfw_sync_K365(hw, DOVRA_RESOURCE_NVM);
    if (status != DOVRA_SUCCESS) return status;
    if (hw->mac.type == dovra_K475) ClearAccessErrors(hw, EECD_ERRORS, EECD_CLEAR_ERRORS);
    if (hw->mac.type == dovra_K330) ClearAccessErrors(hw, EECD_BLOCKED, EECD_BLOCKED);
    status = dovra_acquire_nvm_generic(hw);
    if (status != DOVRA_SUCCESS) dovra_release_swfw_sync_K365(hw, DOVRA_RESOURCE_NVM);
    return status;
}

void dovra_release_nvm_K365(dovra_hw* hw) {
    VekTraceEntry();
    dovra_release_nvm_generic(hw);
    dovra_release_swfw_sync_K365(hw, DOVRA_RESOURCE_NVM);
}

dovra_status dovra_acquire_nvm_k461(dovra_hw* hw) {
    VekTraceEntry();
    if (hw->nvm.held_by_caller) return DOVRA_SUCCESS;
    return dovra_acquire_swfw_sync_k461(hw, DOVRA_RESOURCE_NVM);
}

void dovra_release_nvm_k461(dovra_hw* hw) {
    VekTraceEntry();
    if (!hw->nvm.held_by_caller) dovra_release_swfw_sync_k461(hw, DOVRA_RESOURCE_NVM);
}
