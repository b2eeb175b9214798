#include "module5/brenq_life_cycle.h"

#include "adapter.h"
#include "module5/brenq_adapter.h"
#include "module5/firmware/brenq_admin_operations.h"
#include "module5/hardware/brenq_common.h"
#include "module5/hardware/brenq_hmc.h"
#include "module5/hardware/brenq_link_commands.h"
#include "module5/hardware/brenq_osdep.h"
#include "module5/hardware/brenq_registers.h"
#include "module5/traffic/brenq_filters.h"
#include "module5/traffic/brenq_offloads.h"
#include "module5/traffic/brenq_queue_resources.h"
#include "module5/traffic/brenq_queues.h"
#include "module5/traffic/brenq_rss.h"
#include "traffic/transmit_buffers.h"
#include "vek/os.h"

namespace {

// A receive queue's link in the list of its interrupt.
constexpr BIT_FIELD QUEUE_INTERRUPT_ON = Bits(30, 30);
constexpr BIT_FIELD QUEUE_INTERRUPT_NEXT = Bits(26, 16);
constexpr BIT_FIELD QUEUE_INTERRUPT_NUMBER = Bits(10, 0);
constexpr uint32_t kUnthrottled = 0x1800;  // between these two

constexpr uint32_t kInterruptOn = 3;
constexpr uint32_t INTERRUPT_SETUP = 0x3F800;
constexpr uint32_t kInterruptSetup = 4;

constexpr uint8_t kAllowDestinationOverride = 0x01;  // in a VSI's security flags
constexpr uint32_t kAllAddresses =
    BRENQ_PROMISCUOUS_UNICAST | BRENQ_PROMISCUOUS_MULTICAST | BRENQ_PROMISCUOUS_BROADCAST;
constexpr uint16_t kLinkEventMask = 0x80;

constexpr uint32_t kResetPolls = 600;
constexpr uint32_t kResetPauseMs = 100;
constexpr uint32_t kResetDelayUnitMs = 100;
constexpr uint32_t kAfterResetMs = 2500;
constexpr uint32_t kEmpResetPolls = 50;
constexpr uint32_t kReadyPolls = 200;
constexpr uint32_t kReadyPauseMs = 10;

constexpr VEK_DEBUG_MASK kTraceError = VEK_TRACE_START | VEK_TRACE_ERROR;
constexpr char kStart[] = "_VekBrenqStartAdapter";
constexpr char kStop[] = "_VekBrenqStopAdapter";

bool HasFlag(VEK_ADAPTER_HANDLE handle, VEK_INIT_FLAGS flag) {
    return (handle->InitFlags & flag) != 0;
}

VEK_STATUS Report(const char* caller, const char* what, VEK_STATUS status) {
    return VekTraceFailure(status, kTraceError, "%s: %s 0x%X\n", caller, what,
                           static_cast<uint32_t>(status));
}

// `failure` unless `result` is a success.
VEK_STATUS ReportCache(const char* caller, const char* what, brenq_status result,
                       VEK_STATUS failure) {
    if (result == BRENQ_SUCCESS) return VEK_SUCCESS;
    return VekTraceFailure(failure, kTraceError, "%s: Error - failed to %s HMC 0x%X (SC %d)\n",
                           caller, what, static_cast<uint32_t>(failure), result);
}

// ---- The steps of a start

VEK_STATUS AllocateResources(VEK_ADAPTER_HANDLE handle) {
    const VEK_STATUS status =
        Report(kStart, "Error - failed to allocate TX resources",
               _VekBrenqAllocateTransmitResources(handle, BRENQ_DEFAULT_AMOUNT, 0));
    if (status != VEK_SUCCESS) return status;
    return Report(kStart, "Error - failed to allocate RX resources",
                  _VekBrenqAllocateReceiveResources(handle, BRENQ_DEFAULT_AMOUNT, 0));
}

VEK_STATUS CreateCache(VEK_ADAPTER_HANDLE handle) {
    VEK_BRENQ_ADAPTER_INTERFACE* brenq = _VekBrenqInterface(handle);
    brenq_status result =
        brenq_init_lan_hmc(&brenq->Hw, brenq->TxQueueCount, brenq->RxQueueCount, 0, 0);
    if (result != BRENQ_SUCCESS)
        return ReportCache(kStart, "initialize LAN", result, VEK_ADMINQ_COMMAND_FAILED);
    result = brenq_configure_lan_hmc(&brenq->Hw, BRENQ_HMC_PREFER_DIRECT);
    return ReportCache(kStart, "configure LAN", result, VEK_ADMINQ_COMMAND_FAILED);
}

brenq_status AllowLoopback(brenq_hw* hw, brenq_vsi_context* vsi) {
    const brenq_status result = brenq_aq_get_vsi_params(hw, vsi);
    if (result != BRENQ_SUCCESS) return result;
    vsi->properties.valid_sections = BRENQ_VSI_SECTION_SWITCH | BRENQ_VSI_SECTION_SECURITY;
    vsi->properties.security_flags |= kAllowDestinationOverride;
    vsi->properties.switch_word |= BRENQ_VSI_SWITCH_LOOPBACK;
    return brenq_aq_update_vsi_params(hw, vsi);
}

VEK_STATUS ReportCommand(const char* failure, brenq_status result) {
    if (result == BRENQ_SUCCESS) return VEK_SUCCESS;
    return VekTraceFailure(VEK_ADMINQ_COMMAND_FAILED, kTraceError, "%s: Error - %s (SC %d)\n",
                           kStart, failure, result);
}

VEK_STATUS SetUpVsiLoopback(VEK_ADAPTER_HANDLE handle) {
    if (!HasFlag(handle, VEK_INIT_VSI_LOOPBACK)) return VEK_SUCCESS;
    VEK_BRENQ_ADAPTER_INTERFACE* brenq = _VekBrenqInterface(handle);
    const auto allow = [&] { return AllowLoopback(&brenq->Hw, &brenq->MainVsi); };
    return ReportCommand("failed to setup VSI loopback", _VekBrenqFirmwareResult(handle, allow));
}

VEK_STATUS ProgramQueues(VEK_ADAPTER_HANDLE handle) {
    VekDebugPrint(VEK_TRACE_START,
                  "%s: Setting up tx/rx resources and programming HW descriptor ring locations\n",
                  kStart);
    return Report(kStart, "Setup TX and RX resources failed", _VekBrenqConfigureQueues(handle));
}

VEK_STATUS ConfigureMac(VEK_ADAPTER_HANDLE handle) { return _VekBrenqConfigureMac(handle, true); }

VEK_STATUS AcceptAllAddresses(VEK_ADAPTER_HANDLE handle) {
    if (!HasFlag(handle, VEK_INIT_VSI_LOOPBACK)) return VEK_SUCCESS;
    const VEK_STATUS status = VekSetPromiscuousMode(handle, kAllAddresses);
    if (!_VekBrenqInterface(handle)->AdminQInitialized) return VEK_SUCCESS;
    return Report(kStart, "Error - setup promiscuous mode failed", status);
}

// All receive queues raise one interrupt, whose list begins with queue 0.
VEK_STATUS ChainReceiveQueues(VEK_ADAPTER_HANDLE handle) {
    VEK_BRENQ_ADAPTER_INTERFACE* brenq = _VekBrenqInterface(handle);
    brenq_hw* hw = &brenq->Hw;
    uint32_t link = PutBits(kUnthrottled, QUEUE_INTERRUPT_NUMBER, brenq->QueueMapBase);
    link = PutBits(link, QUEUE_INTERRUPT_ON, 1);
    for (uint32_t queue = 0; queue < brenq->RxQueueCount; ++queue) {
        const uint32_t next =
            queue + 1 < brenq->RxQueueCount ? queue + 1 : BRENQ_INTERRUPT_LIST_EMPTY;
        brenq_write_register(hw, BRENQ_RX_QUEUE_INTERRUPT(queue),
                             PutBits(link, QUEUE_INTERRUPT_NEXT, next));
    }
    brenq_write_register(hw, BRENQ_INTERRUPT_CONTROL(brenq->QueueMapBase - 1), kInterruptOn);
    brenq_write_register(hw, BRENQ_INTERRUPT_LIST(brenq->QueueMapBase - 1), 0);
    brenq_write_register(hw, INTERRUPT_SETUP, kInterruptSetup);
    return VEK_SUCCESS;
}

VEK_STATUS EnableLinkEvents(VEK_ADAPTER_HANDLE handle) {
    brenq_hw* hw = _VekBrenqHw(handle);
    if (hw->simulated_link) return VEK_SUCCESS;
    // The mask only chooses events. The query switches them on, for the queue that it comes from:
    // the tools queue is handed back before there could be one.
    const auto enable = [&] {
        const brenq_status result = brenq_aq_set_link_event_mask(hw, kLinkEventMask);
        if (result != BRENQ_SUCCESS || hw->aq.tools_queue) return result;
        return brenq_aq_get_link_info(hw, true, nullptr);
    };
    return ReportCommand("could not enable Link Events", _VekBrenqFirmwareResult(handle, enable));
}

VEK_STATUS StopTraffic(VEK_ADAPTER_HANDLE handle) {
    VEK_STATUS status = VEK_SUCCESS;
    if (HasFlag(handle, VEK_INIT_VSI_LOOPBACK)) {
        status = Report(kStop, "Error - disable promiscuous mode failed",
                        VekSetPromiscuousMode(handle, 0));
    }
    brenq_hw* hw = _VekBrenqHw(handle);
    brenq_quiesce_hw(hw);
    if (hw->hmc.signature != BRENQ_HMC_SIGNATURE || hw->hmc.hmc_obj == nullptr) return status;
    return VekFirstFailure(
        ReportCache(kStop, "shutdown", brenq_shutdown_lan_hmc(hw), VEK_HARDWARE_FAILURE), status);
}

VEK_STATUS StartTraffic(VEK_ADAPTER_HANDLE handle) {
    brenq_leave_pxe_mode(_VekBrenqHw(handle));
    VEK_STATUS status = AllocateResources(handle);
    if (status != VEK_SUCCESS) return status;
    for (const auto step : {CreateCache, SetUpVsiLoopback, ProgramQueues, ConfigureMac,
                            AcceptAllAddresses, ChainReceiveQueues, EnableLinkEvents}) {
        status = step(handle);
        if (status == VEK_SUCCESS) continue;
        (void)StopTraffic(handle);
        break;
    }
    return status;
}

// ---- Resets

VEK_STATUS ResetController(brenq_hw* hw, BIT_FIELD trigger, const char* name) {
    brenq_write_register(hw, BRENQ_RESET_TRIGGER, PutBits(0u, trigger, 1));
    if (!brenq_poll_register(hw, BRENQ_RESET_STATE, BRENQ_RESET_STATE_RUNNING, 0, kResetPolls,
                             kResetPauseMs)
             .reached) {
        VekDebugPrint(kTraceError, "%s reset polling failed to complete.\n", name);
        return VEK_ADAPTER_RESET_FAILED;
    }
    VekDelayMilliseconds(kAfterResetMs);
    return VEK_SUCCESS;
}

// The reset leaves receive hashing as it was.
VEK_STATUS ResetFunction(brenq_hw* hw) {
    const bool done = brenq_pf_reset(hw) == BRENQ_SUCCESS;
    if (!done) VekDebugPrint(kTraceError, "PF reset failed\n");
    brenq_write_rx_control(hw, BRENQ_HASHED_KINDS_HIGH, 0);
    brenq_write_rx_control(hw, BRENQ_HASHED_KINDS_LOW, 0);
    return done ? VEK_SUCCESS : VEK_ADAPTER_RESET_FAILED;
}

uint32_t MillisecondsPolled(const brenq_poll_result& poll, uint32_t pause_ms) {
    return (poll.reached ? poll.polls - 1 : poll.polls) * pause_ms;
}

}  // namespace

VEK_STATUS _VekBrenqStartAdapter(VEK_ADAPTER_HANDLE handle) {
    VekTraceEntry();
    brenq_hw* hw = _VekBrenqHw(handle);
    if (!hw->adapter_stopped) return VEK_SUCCESS;
    const VEK_STATUS status =
        HasFlag(handle, VEK_INIT_TRANSMIT_RECEIVE) ? StartTraffic(handle) : VEK_SUCCESS;
    hw->adapter_stopped = status != VEK_SUCCESS;
    return status;
}

VEK_STATUS _VekBrenqStopAdapter(VEK_ADAPTER_HANDLE handle) {
    VekTraceEntry();
    const VEK_STATUS status =
        HasFlag(handle, VEK_INIT_TRANSMIT_RECEIVE) ? StopTraffic(handle) : VEK_SUCCESS;
    _VekBrenqHw(handle)->adapter_stopped = true;
    return status;
}

VEK_STATUS _VekBrenqResetAdapter(VEK_ADAPTER_HANDLE handle) {
    VekTraceEntry();
    VEK_BRENQ_ADAPTER_INTERFACE* brenq = _VekBrenqInterface(handle);
    const bool global = brenq->Hw.nvm.blank && !brenq->AdminQRunning && handle->InitFlags != 0;
    const VEK_STATUS status =
        _VekBrenqPerformHardwareReset(handle, global ? BRENQ_RESET_GLOBAL : BRENQ_RESET_PF);
    brenq->VebSeid = 0;
    return status;
}

VEK_STATUS _VekBrenqPerformHardwareReset(VEK_ADAPTER_HANDLE handle, BRENQ_RESET_KIND kind) {
    VEK_BRENQ_ADAPTER_INTERFACE* brenq = _VekBrenqInterface(handle);
    const bool owns_admin_queue = !VekIsDriverlessMode();
    (void)VekStopAdapter(handle);
    VEK_STATUS status = owns_admin_queue ? VekStopAdminQ(handle) : VEK_SUCCESS;
    if (status == VEK_SUCCESS) status = _VekBrenqTriggerReset(handle, kind);
    if (status == VEK_SUCCESS) handle->EnabledOffloads &= ~VEK_CAPABILITY_RSS;  // hashing has ended
    if (status == VEK_SUCCESS && owns_admin_queue && brenq->AdminQRunning) {
        status = VekInitializeAdminQ(handle, brenq->Hw.aq.receive_entries);
    }
    if (status != VEK_SUCCESS) return status;
    brenq->CurrentTxQueue = brenq->CurrentRxQueue = 0;
    (void)_VekResetTransmitBuffers(handle);
    return VekStartAdapter(handle);
}

VEK_STATUS _VekBrenqTriggerReset(VEK_ADAPTER_HANDLE handle, BRENQ_RESET_KIND kind) {
    brenq_hw* hw = _VekBrenqHw(handle);
    switch (kind) {
        case BRENQ_RESET_EMP:
            return ResetController(hw, BRENQ_RESET_TRIGGER_FIRMWARE, "EMP");
        case BRENQ_RESET_GLOBAL:
            return ResetController(hw, BRENQ_RESET_TRIGGER_GLOBAL, "Global");
        case BRENQ_RESET_CORE:
            return ResetController(hw, BRENQ_RESET_TRIGGER_CORE, "Core");
        case BRENQ_RESET_PF:
            return ResetFunction(hw);
        case BRENQ_RESET_VF:
            VekDebugPrint(kTraceError, "VF reset currently not supported.\n");
            return VEK_NOT_IMPLEMENTED;
    }
    return VEK_INVALID_PARAMETER;
}

VEK_STATUS _VekBrenqWaitForEmpReset(VEK_ADAPTER_HANDLE handle) {
    brenq_hw* hw = _VekBrenqHw(handle);
    const uint32_t delay =
        GetBits(brenq_read_register(hw, BRENQ_RESET_CONTROL), BRENQ_RESET_CONTROL_DELAY) *
        kResetDelayUnitMs;
    VekDelayMilliseconds(delay);
    const brenq_poll_result reset = brenq_poll_register(
        hw, BRENQ_RESET_STATE, BRENQ_RESET_STATE_RUNNING, 0, kEmpResetPolls, kResetPauseMs);
    const uint32_t polled = MillisecondsPolled(reset, kResetPauseMs);
    if (!reset.reached) {
        VekDebugPrint(VEK_TRACE_FLASH,
                      "ERROR: EMP Image Update: EMP reset timeout after %d + %d [ms].\n", delay,
                      polled);
        return VEK_TIMEOUT;
    }
    VekDebugPrint(VEK_TRACE_FLASH, "EMP Image Update: EMP reset done after %d + %d [ms]\n", delay,
                  polled);

    const brenq_poll_result ready =
        brenq_poll_register(hw, BRENQ_GLNVM_ULD, BRENQ_GLNVM_ULD_READY, BRENQ_ALL_MODULES_READY,
                            kReadyPolls, kReadyPauseMs);
    if (!ready.reached) {
        VekDebugPrint(
            VEK_TRACE_FLASH,
            "ERROR: EMP Image Update: FW or other modules affected are not ready after EMPR\n");
        return VEK_TIMEOUT;
    }
    VekDebugPrint(VEK_TRACE_FLASH, "EMP Image Update: FW ready after EMPR (+%d[ms])\n",
                  MillisecondsPolled(ready, kReadyPauseMs));
    return VEK_SUCCESS;
}
