#include "module7/hardware/qelt_common.h"

#include "module7/hardware/qelt_nvm.h"
#include "module7/hardware/qelt_osdep.h"
#include "module7/hardware/qelt_registers.h"
#include "vek/os.h"
#include "vek/pci_ids.h"

namespace {

constexpr uint32_t kProbeBytes = 4096;

constexpr uint32_t kResetPauseUs = 100'000;
constexpr uint32_t kReadyPolls = 200;
constexpr uint32_t kReadyPauseUs = 10'000;
constexpr uint32_t kFunctionResetPolls = 200;
constexpr uint32_t kFunctionResetPauseUs = 1'000;

// Uses every service of the glue once, so that a missing one shows before a queue depends on it.
qelt_status probe_services(qelt_hw* hw) {
    qelt_dma_mem dma = {};
    if (qelt_alloc_dma_mem(hw, &dma, kProbeBytes) == nullptr) return QELT_NO_DMA_MEMORY;
    qelt_free_dma_mem(hw, &dma);

    qelt_init_lock(&hw->lock);
    qelt_acquire_lock(&hw->lock);
    qelt_release_lock(&hw->lock);
    qelt_destroy_lock(&hw->lock);

    void* first = VekAllocateMemory(kProbeBytes);
    void* second = VekAllocateMemory(2 * kProbeBytes);
    const bool allocated = first != nullptr && second != nullptr;
    if (allocated) {
        qelt_set_memory(first, 0xFF, kProbeBytes, QELT_DMA_MEMORY);
        qelt_copy_memory(second, first, kProbeBytes, QELT_DMA_TO_DMA);
    }
    VekFreeMemory(first);
    VekFreeMemory(second);
    return allocated ? QELT_SUCCESS : QELT_OUT_OF_MEMORY;
}

void set_bit(qelt_hw* hw, uint32_t offset, BIT_FIELD bit) {
    qelt_write_register(hw, offset, PutBits(qelt_read_register(hw, offset), bit, 1));
}

qelt_status request_reset(qelt_hw* hw, BIT_FIELD trigger, const char* name) {
    VekDebugPrint(VEK_TRACE_HARDWARE_CODE, "%s: %s requested\n", "qelt_reset", name);
    set_bit(hw, QELT_RESET_TRIGGER, trigger);
    qelt_read_register(hw, QELT_RESET_FLUSH);
    return QELT_SUCCESS;
}

qelt_status wait_for_device_reset(qelt_hw* hw, bool* was_running) {
    const uint32_t polls =
        GetBits(qelt_read_register(hw, QELT_RESET_CONTROL), QELT_RESET_CONTROL_POLLS);
    const auto is_over = [&] {
        const uint32_t state = qelt_read_register(hw, QELT_RESET_STATE);
        const bool running = GetBits(state, QELT_RESET_STATE_RUNNING) != 0;
        *was_running |= running;
        return !running;
    };
    if (VekPoll(POLL_ORDER::READ_THEN_PAUSE, polls, kResetPauseUs, is_over)) return QELT_SUCCESS;
    qelt_debug_print(hw, QELT_DEBUG_GENERAL, "Global reset polling failed to complete.\n");
    return QELT_RESET_TIMEOUT;
}

qelt_status wait_for_modules(qelt_hw* hw) {
    uint32_t polls = 0;
    uint32_t ready = 0;
    const auto is_over = [&] {
        ++polls;
        ready = qelt_read_register(hw, QELT_GLNVM_ULD) & QELT_GLNVM_ULD_READY;
        return ready == QELT_GLNVM_ULD_READY;
    };
    if (!VekPoll(POLL_ORDER::READ_THEN_PAUSE, kReadyPolls, kReadyPauseUs, is_over)) {
        qelt_debug_print(hw, QELT_DEBUG_GENERAL,
                         "Wait for FW Reset complete timed out.  GLNVM_ULD = 0x%x\n", ready);
        return QELT_RESET_TIMEOUT;
    }
    qelt_debug_print(hw, QELT_DEBUG_GENERAL, "Core and Global modules ready. %d\n", polls);
    return QELT_SUCCESS;
}

qelt_status reset_function(qelt_hw* hw) {
    set_bit(hw, QELT_FUNCTION_RESET, QELT_FUNCTION_RESET_RUNNING);
    const auto is_over = [&] {
        return !GetBits(qelt_read_register(hw, QELT_FUNCTION_RESET), QELT_FUNCTION_RESET_RUNNING);
    };
    if (VekPoll(POLL_ORDER::READ_THEN_PAUSE, kFunctionResetPolls, kFunctionResetPauseUs, is_over)) {
        return QELT_SUCCESS;
    }
    qelt_debug_print(hw, QELT_DEBUG_GENERAL, "PF reset polling failed to complete.\n");
    return QELT_RESET_TIMEOUT;
}

}  // namespace

qelt_status qelt_init_hw(qelt_hw* hw) {
    qelt_debug_print(hw, QELT_DEBUG_GENERAL, "qelt_init_hw");
    // An adapter is opened also after a failed probe, and needs its type and its NVM's size then.
    const qelt_status probed = probe_services(hw);
    qelt_status status = qelt_set_mac_type(hw);
    if (status == QELT_SUCCESS) status = qelt_init_nvm(hw);
    return status != QELT_SUCCESS ? status : probed;
}

qelt_status qelt_set_mac_type(qelt_hw* hw) {
    qelt_debug_print(hw, QELT_DEBUG_GENERAL, "qelt_set_mac_type\n");
    qelt_status status = QELT_SUCCESS;
    if (hw->vendor_id != VEK_VENDOR_ID) {
        status = QELT_UNSUPPORTED_DEVICE;
    } else if (hw->device_id == VEK_DEVICE_QLT100_P1 || hw->device_id == VEK_DEVICE_B001) {
        hw->mac_type = QELT_MAC_QLT100;
        hw->slow_device = true;
    } else {
        hw->mac_type = QELT_MAC_OTHER;
    }
    qelt_debug_print(hw, QELT_DEBUG_GENERAL, "qelt_set_mac_type found mac: %d, returns: %d\n",
                     hw->mac_type, status);
    return status;
}

bool qelt_is_control_queue_absent(const qelt_hw* hw) { return hw->device_id == VEK_DEVICE_B001; }

qelt_status qelt_reset(qelt_hw* hw, qelt_reset_kind kind) {
    switch (kind) {
        case QELT_RESET_FUNCTION:
            return qelt_poll_reset_done(hw);
        case QELT_RESET_CORE:
            return request_reset(hw, QELT_RESET_TRIGGER_CORE, "CoreR");
        case QELT_RESET_GLOBAL:
            return request_reset(hw, QELT_RESET_TRIGGER_GLOBAL, "GlobalR");
        case QELT_RESET_EMP:
            return request_reset(hw, QELT_RESET_TRIGGER_EMP, "EMP Reset");
    }
    return VekTraceFailure(QELT_BAD_RESET_KIND, VEK_TRACE_HARDWARE_CODE,
                           "%s: Unknown RESET type requested\n", __func__);
}

qelt_status qelt_poll_reset_done(qelt_hw* hw) {
    bool was_running = false;
    qelt_status status = wait_for_device_reset(hw, &was_running);
    if (status == QELT_SUCCESS) status = wait_for_modules(hw);
    // A reset of the device has reset the function too.
    return status != QELT_SUCCESS || was_running ? status : reset_function(hw);
}
