#include "module7/qelt_admin_operations.h"

#include <algorithm>
#include <cstring>

#include "module7/hardware/qelt_controlq.h"
#include "module7/hardware/qelt_osdep.h"
#include "module7/hardware/qelt_registers.h"
#include "module7/qelt_adapter.h"

namespace {

constexpr uint16_t kLargestMessage = 4096;
constexpr VEK_DEBUG_MASK kTraceEntry = VEK_TRACE_ENTRY | VEK_TRACE_INIT;

VEK_STATUS TranslateSend(qelt_status result, const qelt_cq_desc& desc) {
    if (result == QELT_SUCCESS) return VEK_SUCCESS;
    if (result == QELT_CQ_TIMEOUT) {
        return VekTraceFailure(VEK_ADMINQ_TIMEOUT, VEK_TRACE_INIT,
                               "ERROR: Send Admin Queue timeout\n");
    }
    if (result == QELT_CQ_FAILED) {
        return VekTraceFailure(VEK_ADMINQ_COMMAND_FAILED, VEK_TRACE_INIT,
                               "ERROR: Admin Queue command failed (AQ retval: 0x%X)\n",
                               desc.retval);
    }
    return VekTraceFailure(VEK_ADMINQ_SEND_FAILED, VEK_TRACE_INIT,
                           "ERROR: Send Admin Queue command failed (HW error 0x%X)\n",
                           static_cast<uint32_t>(result));
}

}  // namespace

VEK_STATUS _VekQeltInitializeAdminQ(VEK_ADAPTER_HANDLE handle, uint32_t entries) {
    VekTraceEntry(kTraceEntry);
    qelt_hw* hw = _VekQeltHw(handle);
    if (hw->admin_queue_running) {
        return VekTraceFailure(VEK_ADMINQ_ALREADY_INITIALIZED, VEK_TRACE_INIT,
                               "ERROR: Failed to initialize AQ - AQ is already running\n");
    }
    if ((handle->InitFlags & VEK_INIT_ANY_USE) == 0) {
        return VekTraceFailure(
            VEK_ADMINQ_INITIALIZATION_FAILED, VEK_TRACE_INIT,
            "ERROR: Failed to initialize AQ - adapter is in ZERO init or Driver Less mode\n");
    }
    if (entries > QELT_RING_MAX_ENTRIES) return VEK_ADMINQ_INITIALIZATION_FAILED;

    hw->admin_queue.receive_entries = hw->admin_queue.send_entries = static_cast<uint16_t>(entries);
    const qelt_status result = qelt_init_admin_queue(hw);
    if (result != QELT_SUCCESS) {
        qelt_write_register(hw, QELT_ADMIN_SEND_LENGTH, 0);
        qelt_write_register(hw, QELT_ADMIN_RECEIVE_LENGTH, 0);
        VekDebugPrint(VEK_TRACE_INIT, "ERROR: Failed to initialize Admin Queue (HW status: 0x%x)\n",
                      static_cast<uint32_t>(result));
        return result == QELT_UNSUPPORTED_API ? VEK_ADMINQ_API_UNSUPPORTED
                                              : VEK_ADMINQ_INITIALIZATION_FAILED;
    }
    VekDebugPrint(VEK_TRACE_INIT, "Admin Queue initialized successfully\n");
    hw->admin_queue_running = true;
    return VEK_SUCCESS;
}

VEK_STATUS _VekQeltStopAdminQ(VEK_ADAPTER_HANDLE handle) {
    VekTraceEntry(kTraceEntry);
    qelt_hw* hw = _VekQeltHw(handle);
    if (hw->admin_queue_running) (void)qelt_shutdown_admin_queue(hw);
    hw->admin_queue_running = false;
    return VEK_SUCCESS;
}

VEK_STATUS _VekQeltSendAdminQCommand(VEK_ADAPTER_HANDLE handle, void* descriptor,
                                     uint32_t descriptor_size, void* buffer, uint32_t buffer_size,
                                     uint8_t with_completion) {
    VekTraceEntry(kTraceEntry);
    qelt_cq_desc desc;
    if (descriptor_size != sizeof desc) return VEK_INVALID_PARAMETER;
    qelt_hw* hw = _VekQeltHw(handle);
    if (!hw->admin_queue_running || !qelt_is_admin_send_queue_enabled(hw)) return VEK_NOT_ENABLED;

    std::memcpy(&desc, descriptor, sizeof desc);
    qelt_cq_cmd_details details = {};
    if (with_completion == 1) {
        const uint64_t cookie = uint64_t{desc.cookie_high} << 32 | desc.cookie_low;
        details = {reinterpret_cast<qelt_cq_completion>(cookie), {1, 1}, nullptr};
    }
    const qelt_status result =
        qelt_send_control_command(hw, &hw->admin_queue, &desc, buffer, buffer_size, &details);
    std::memcpy(descriptor, &desc, sizeof desc);
    return TranslateSend(result, desc);
}

VEK_STATUS _VekQeltCleanupAdminQ(VEK_ADAPTER_HANDLE handle) {
    VekTraceEntry(kTraceEntry);
    qelt_hw* hw = _VekQeltHw(handle);
    qelt_clean_send_queue(hw, &hw->admin_queue);
    return VEK_SUCCESS;
}

VEK_STATUS _VekQeltReceiveAdminQEvent(VEK_ADAPTER_HANDLE handle, void* descriptor,
                                      uint32_t descriptor_size, void* buffer, uint32_t buffer_size,
                                      uint32_t* pending) {
    VekTraceEntry(kTraceEntry);
    if (descriptor_size != sizeof(qelt_cq_desc)) return VEK_INVALID_PARAMETER;
    qelt_cq_event event = {{}, 0, kLargestMessage, VekAllocateMemory(kLargestMessage)};
    if (event.buffer == nullptr) return VEK_ALLOCATION_FAILED;

    qelt_hw* hw = _VekQeltHw(handle);
    uint16_t further = 0;
    const qelt_status result = qelt_receive_control_event(hw, &hw->admin_queue, &event, &further);
    std::memcpy(descriptor, &event.desc, sizeof event.desc);
    if (buffer != nullptr) {
        std::memcpy(buffer, event.buffer, std::min<uint32_t>(buffer_size, kLargestMessage));
    }
    if (pending != nullptr) *pending = further;
    VekFreeMemory(event.buffer);
    if (result == QELT_CQ_NO_EVENT) return VEK_NO_RECEIVE_PENDING;
    return result == QELT_SUCCESS ? VEK_SUCCESS : VEK_ADMINQ_COMMAND_FAILED;
}
