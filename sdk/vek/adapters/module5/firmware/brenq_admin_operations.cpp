/*
 * Starts and stops the adapter's admin queue, passes descriptors and events through it, and counts
 * the references to the shared tools queue. Starting hands the tools queue back at once, so
 * between commands the rings exist in memory while the tools lengths, heads and tails are zero.
 * Sending, receiving and reclaiming run between an acquire, which programs the registers from the
 * existing rings, and a release, which clears them with the last reference. AdminQInitialized and
 * ToolsAdminQReferences carry the state between calls; who owns the queue is read from the
 * registers, because another agent or a reset may have changed them.
 */
#include "module5/firmware/brenq_admin_operations.h"

#include <algorithm>
#include <cstring>

#include "adapter.h"
#include "module5/brenq_adapter.h"
#include "module5/hardware/brenq_adminq.h"
#include "module5/hardware/brenq_commands.h"
#include "module5/hardware/brenq_nvm.h"
#include "module5/hardware/brenq_osdep.h"
#include "module5/hardware/brenq_registers.h"

namespace {

constexpr VEK_DEBUG_MASK kTrace = VEK_TRACE_HARDWARE_CODE;
constexpr uint16_t kEventBufferSize = 4096;

constexpr uint32_t kToolsSendLength = BRENQ_TOOLS_QUEUE + BRENQ_AQ_SEND_LENGTH;
constexpr uint32_t kToolsReceiveLength = BRENQ_TOOLS_QUEUE + BRENQ_AQ_RECEIVE_LENGTH;

// Other agents go by the send length, so the receive ring is cleared before it.
constexpr REGISTER_STEP kHandBack[] = {
    Write(BRENQ_AQ_RECEIVE_LENGTH, 0),  // stops the events
    Write(BRENQ_AQ_RECEIVE_TAIL, 0),    //
    Write(BRENQ_AQ_RECEIVE_HEAD, 0),    //
    Write(BRENQ_AQ_SEND_LENGTH, 0),     // frees the queue for others
    Write(BRENQ_AQ_SEND_TAIL, 0),       //
    Write(BRENQ_AQ_SEND_HEAD, 0),       //
};

// The lengths carry the enable flags, so these two writes are enough to take the device off rings
// whose memory is gone.
constexpr REGISTER_STEP kDisable[] = {
    Write(BRENQ_AQ_SEND_LENGTH, 0),
    Write(BRENQ_AQ_RECEIVE_LENGTH, 0),
};

// A lost access must not open another agent's queue to us.
bool IsEnabled(brenq_hw* hw, uint32_t length_register) {
    uint32_t length = BRENQ_REGISTER_UNREADABLE;
    (void)brenq_read_confirmed(hw, length_register, &length);
    // A ring of 8 entries reads 0x80000008: the count in the low bits, the enable flag in bit 31.
    return GetBits(length, BRENQ_AQ_LENGTH_ENABLE) != 0;
}

// The hand-back leaves the base registers as they are, so a match can outlast our hold on the
// queue. Callers therefore also look at an enable flag or at the reference count.
bool ToolsBaseIsOurRing(brenq_hw* hw) {
    uint32_t low = 0;
    uint32_t high = 0;
    (void)brenq_read_confirmed(hw, BRENQ_TOOLS_QUEUE + BRENQ_AQ_SEND_BASE_LOW, &low);
    (void)brenq_read_confirmed(hw, BRENQ_TOOLS_QUEUE + BRENQ_AQ_SEND_BASE_HIGH, &high);
    return (uint64_t{high} << 32 | low) == hw->aq.send.descriptors.physical;
}

// After a lost write the rest are not made, and the queue would stay closed to others.
VEK_STATUS HandBackToolsQueue(VEK_ADAPTER_HANDLE handle) {
    const VEK_STATUS status = VekPlayRegisterSteps(handle, kHandBack, BRENQ_TOOLS_QUEUE);
    // The second pass starts again with the first step, and its status is the one that counts.
    return status == VEK_SUCCESS ? status
                                 : VekPlayRegisterSteps(handle, kHandBack, BRENQ_TOOLS_QUEUE);
}

// Expects rings in memory and a queue that is free or still names ours, which the acquire has
// checked. A failed reprogramming may leave some registers written, hence the hand-back before
// giving up.
VEK_STATUS TakeFreeToolsQueue(VEK_ADAPTER_HANDLE handle) {
    brenq_hw* hw = _VekBrenqHw(handle);
    if (brenq_adminq_reprogram(hw) != BRENQ_SUCCESS) {
        (void)HandBackToolsQueue(handle);
        return VEK_RESOURCE_UNAVAILABLE;
    }
    // This command travels through the queue just programmed, so it cannot come earlier. Its
    // failure is logged and the queue still counts as taken.
    if (brenq_aq_set_pf_context(hw, hw->pf_number) != BRENQ_SUCCESS) {
        VekDebugPrint(kTrace, "ERROR: Failed to set PF context for TOOLS AQ\n");
    }
    return VEK_SUCCESS;
}

VEK_STATUS StartQueues(VEK_ADAPTER_HANDLE handle, uint16_t entries) {
    brenq_hw* hw = _VekBrenqHw(handle);
    hw->aq.send_entries = entries;
    hw->aq.receive_entries = entries;
    const brenq_status result = brenq_adminq_start(hw);
    if (result == BRENQ_SUCCESS) return VEK_SUCCESS;

    // The hardware code leaves the tools registers alone, and their rings are freed by now.
    if (hw->aq.tools_queue) (void)VekPlayRegisterSteps(handle, kDisable, BRENQ_TOOLS_QUEUE);
    VekDebugPrint(VEK_TRACE_INIT, "ERROR: Failed to initialize Admin Queue (HW status: 0x%x)\n",
                  result);
    return result == BRENQ_API_TOO_NEW ? VEK_ADMINQ_API_UNSUPPORTED
                                       : VEK_ADMINQ_INITIALIZATION_FAILED;
}

VEK_STATUS SendStatus(brenq_status result, const brenq_aq_desc& answer) {
    if (result == BRENQ_SUCCESS) return VEK_SUCCESS;
    if (result == BRENQ_AQ_TIMEOUT) {
        VekDebugPrint(kTrace, "ERROR: Send Admin Queue timeout\n");
        return VEK_ADMINQ_TIMEOUT;
    }
    if (result == BRENQ_AQ_FAILED) {
        VekDebugPrint(kTrace, "ERROR: Admin Queue command failed (AQ retval: 0x%X)\n",
                      answer.retval);
        return VEK_ADMINQ_COMMAND_FAILED;
    }
    VekDebugPrint(kTrace, "ERROR: Send Admin Queue command failed (HW error 0x%X)\n", result);
    return VEK_ADMINQ_SEND_FAILED;
}

VEK_STATUS Send(VEK_ADAPTER_HANDLE handle, brenq_aq_desc* desc, void* buffer, uint32_t size,
                bool asynchronous) {
    VEK_BRENQ_ADAPTER_INTERFACE* brenq = _VekBrenqInterface(handle);
    brenq_hw* hw = &brenq->Hw;
    // AdminQInitialized says that the rings exist, the register that the device works on them. A
    // reset can clear the second without the first.
    const bool enabled =
        IsEnabled(hw, hw->aq.tools_queue ? kToolsSendLength : BRENQ_AQ_SEND_LENGTH);
    if (!brenq->AdminQInitialized || !enabled) return VEK_NOT_ENABLED;
    // Compared before the cast to 16 bits below, which would turn 65544 bytes into 8.
    if (size > hw->aq.send_buffer_size) return SendStatus(BRENQ_TOO_LARGE, *desc);

    brenq_aq_cmd_details details{};
    if (asynchronous) {
        // A cookie_high of 0x11 and a cookie_low of 0x22 become 0x1100000022. A synchronous
        // command leaves the details at zero.
        details.cookie = uint64_t{desc->cookie_high} << 32 | desc->cookie_low;
        details.asynchronous = true;
        details.postpone = true;
    }
    const brenq_status result =
        brenq_send_aq_command(hw, desc, buffer, static_cast<uint16_t>(size), &details);
    return SendStatus(result, *desc);
}

VEK_STATUS ReceiveStatus(brenq_status result) {
    if (result == BRENQ_SUCCESS) return VEK_SUCCESS;
    return result == BRENQ_AQ_NO_EVENT ? VEK_NO_RECEIVE_PENDING : VEK_ADMINQ_COMMAND_FAILED;
}

}  // namespace

VEK_STATUS _VekBrenqAcquireToolsAdminQ(VEK_ADAPTER_HANDLE handle) {
    VEK_BRENQ_ADAPTER_INTERFACE* brenq = _VekBrenqInterface(handle);
    brenq_hw* hw = &brenq->Hw;
    if (_VekBrenqUsesBaseDriver(handle) || !hw->aq.tools_queue) return VEK_SUCCESS;
    // Initialization ends with a release, so the queue is not held yet when this succeeds, and the
    // steps below still have to take it.
    if (!brenq->AdminQInitialized &&
        VekInitializeAdminQ(handle, hw->aq.receive_entries) != VEK_SUCCESS) {
        return VEK_RESOURCE_UNAVAILABLE;
    }
    const bool enabled = IsEnabled(hw, kToolsSendLength);
    if (enabled && !ToolsBaseIsOurRing(hw)) return VEK_RESOURCE_UNAVAILABLE;
    // Ours without a reference, it was only half handed back: with its head at 0 the firmware would
    // run the old slots again.
    const bool is_held = enabled && brenq->ToolsAdminQReferences != 0;
    // A count above 0 with the queue disabled means that it was lost under its holder, for example
    // by a reset. It is then programmed anew and the old references stay: 1 becomes 2.
    const VEK_STATUS status = is_held ? VEK_SUCCESS : TakeFreeToolsQueue(handle);
    if (status == VEK_SUCCESS) ++brenq->ToolsAdminQReferences;
    return status;
}

VEK_STATUS _VekBrenqReleaseToolsAdminQ(VEK_ADAPTER_HANDLE handle) {
    VEK_BRENQ_ADAPTER_INTERFACE* brenq = _VekBrenqInterface(handle);
    brenq_hw* hw = &brenq->Hw;
    if (_VekBrenqUsesBaseDriver(handle)) return VEK_SUCCESS;
    if (!brenq->AdminQInitialized || !hw->aq.tools_queue) return VEK_RESOURCE_UNAVAILABLE;

    // Our receive ring may be live although the send ring is disabled.
    const bool in_use = IsEnabled(hw, kToolsSendLength) || brenq->ToolsAdminQReferences > 0 ||
                        IsEnabled(hw, kToolsReceiveLength);
    // The base may still name our ring after the hand-back, so a surplus release ends here without
    // a write.
    if (!ToolsBaseIsOurRing(hw) || !in_use) {
        // A reset took the queue from us. A reference that stayed would keep the next one for ever.
        if (brenq->ToolsAdminQReferences > 0) --brenq->ToolsAdminQReferences;
        return VEK_RESOURCE_UNAVAILABLE;
    }
    // Start and stop come here without a reference: 0 becomes -1, the queue is handed back, and
    // the next line restores 0. A count of 2 becomes 1 and the queue stays taken.
    if (--brenq->ToolsAdminQReferences > 0) return VEK_SUCCESS;
    brenq->ToolsAdminQReferences = 0;
    return HandBackToolsQueue(handle);
}

bool _VekBrenqHoldsAdminQ(VEK_ADAPTER_HANDLE handle) {
    VEK_BRENQ_ADAPTER_INTERFACE* brenq = _VekBrenqInterface(handle);
    if (!brenq->Hw.aq.tools_queue || _VekBrenqUsesBaseDriver(handle)) return true;
    return brenq->ToolsAdminQReferences > 0 && ToolsBaseIsOurRing(&brenq->Hw);
}

VEK_STATUS _VekBrenqInitializeAdminQ(VEK_ADAPTER_HANDLE handle, uint32_t entries) {
    VekTraceEntry();
    VEK_BRENQ_ADAPTER_INTERFACE* brenq = _VekBrenqInterface(handle);
    brenq_hw* hw = &brenq->Hw;
    if (brenq->AdminQInitialized) {
        VekDebugPrint(VEK_TRACE_INIT, "ERROR: Failed to initialize AQ - AQ is already running\n");
        return VEK_ADMINQ_ALREADY_INITIALIZED;
    }
    if ((handle->InitFlags & VEK_INIT_ANY_USE) == 0 || VekIsDriverlessMode()) {
        VekDebugPrint(
            VEK_TRACE_INIT,
            "ERROR: Failed to initialize AQ - adapter is in ZERO init or Driver Less mode\n");
        return VEK_ADMINQ_INITIALIZATION_FAILED;
    }
    if (hw->aq.tools_queue && IsEnabled(hw, kToolsSendLength)) {
        VekDebugPrint(VEK_TRACE_INIT, "ERROR: Failed to initialize Tools AQ - AQ is in use\n");
        return VEK_TOOLS_ADMINQ_IN_USE;
    }
    // Beyond 16 bits the cast below would cut the number: 65568 entries would become 32.
    if (entries > UINT16_MAX) return VEK_ADMINQ_INITIALIZATION_FAILED;

    const VEK_STATUS status = StartQueues(handle, static_cast<uint16_t>(entries));
    if (status != VEK_SUCCESS) return status;
    VekDebugPrint(VEK_TRACE_INIT, "Admin Queue initialized successfully\n");
    // Set before the release, which gives up at once without this flag and would leave the tools
    // queue taken.
    brenq->AdminQInitialized = true;
    brenq->AdminQRunning = true;
    (void)_VekBrenqReleaseToolsAdminQ(handle);
    return VEK_SUCCESS;
}

// A count of 3 is cut to 1, so that a single release reaches the hand-back. Stopping queues that
// do not run succeeds.
VEK_STATUS _VekBrenqStopAdminQ(VEK_ADAPTER_HANDLE handle) {
    VEK_BRENQ_ADAPTER_INTERFACE* brenq = _VekBrenqInterface(handle);
    // Also without a reference: the tools registers must not name rings that are about to go.
    brenq->ToolsAdminQReferences = std::min(brenq->ToolsAdminQReferences, 1);
    (void)_VekBrenqReleaseToolsAdminQ(handle);
    // The release returns early, with the count as it was, when the queues are not running.
    brenq->ToolsAdminQReferences = 0;

    if (!brenq->AdminQInitialized) return VEK_SUCCESS;
    if (brenq_adminq_stop(&brenq->Hw) != BRENQ_SUCCESS) {
        VekDebugPrint(kTrace, "Failed to stop Admin Queue\n");
        return VEK_ADMINQ_COMMAND_FAILED;
    }
    brenq->AdminQInitialized = false;
    return VEK_SUCCESS;
}

VEK_STATUS _VekBrenqSendAdminQCommand(VEK_ADAPTER_HANDLE handle, void* descriptor,
                                      uint32_t descriptor_size, void* buffer, uint32_t buffer_size,
                                      uint8_t asynchronous) {
    brenq_aq_desc desc;  // the caller's need not be aligned
    if (descriptor_size != sizeof desc) return VEK_INVALID_PARAMETER;
    std::memcpy(&desc, descriptor, sizeof desc);
    const VEK_STATUS status = _VekBrenqWithToolsAdminQ(
        handle, [&] { return Send(handle, &desc, buffer, buffer_size, asynchronous == 1); });
    // Copied back after a failure too, since the caller reads the firmware's retval there.
    std::memcpy(descriptor, &desc, sizeof desc);
    return status;
}

VEK_STATUS _VekBrenqCleanupAdminQ(VEK_ADAPTER_HANDLE handle) {
    return _VekBrenqWithToolsAdminQ(handle, [&] {
        brenq_adminq_reclaim_send_ring(_VekBrenqHw(handle));
        return VEK_SUCCESS;
    });
}

VEK_STATUS _VekBrenqReceiveAdminQEvent(VEK_ADAPTER_HANDLE handle, void* descriptor,
                                       uint32_t descriptor_size, void* buffer, uint32_t buffer_size,
                                       uint32_t* pending) {
    if (descriptor_size != sizeof(brenq_aq_desc)) return VEK_INVALID_PARAMETER;
    brenq_arq_event event{};
    event.buffer_length = kEventBufferSize;
    // The caller's buffer may be null or shorter than an event, hence one of our own. It is
    // allocated before the queue is taken, so a failure needs no release.
    event.buffer = VekAllocateMemory(kEventBufferSize);
    if (event.buffer == nullptr) return VEK_ALLOCATION_FAILED;

    const VEK_STATUS status = _VekBrenqWithToolsAdminQ(handle, [&] {
        uint16_t waiting = 0;
        const brenq_status result =
            brenq_arq_receive_element(_VekBrenqHw(handle), &event, &waiting);
        // Written before the result is looked at: an event that reports an error still shows its
        // opcode.
        std::memcpy(descriptor, &event.desc, sizeof event.desc);
        if (buffer != nullptr) {
            std::memcpy(buffer, event.buffer, std::min<uint32_t>(buffer_size, kEventBufferSize));
        }
        if (pending != nullptr) *pending = waiting;
        return ReceiveStatus(result);
    });
    VekFreeMemory(event.buffer);
    return status;
}

VEK_STATUS _VekBrenqWaitForNvmUpdateCompletion(VEK_ADAPTER_HANDLE handle, uint8_t module,
                                               uint32_t offset, uint16_t length) {
    // The hardware code answers yes or no, so an event that never came and one that reports a
    // failure end in the same status.
    if (brenq_nvm_update_succeeds(_VekBrenqHw(handle), module, offset, length, __func__)) {
        return VEK_SUCCESS;
    }
    const VEK_STATUS status = VEK_ADMINQ_COMMAND_FAILED;
    VekDebugPrint(VEK_TRACE_ERROR | VEK_TRACE_FLASH, "Function %s returned error 0x%X - %s\n",
                  __func__, status, VekGetStatusText(status));
    return status;
}
