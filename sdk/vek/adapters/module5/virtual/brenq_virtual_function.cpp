#include "module5/virtual/brenq_virtual_function.h"

#include <utility>

#include "adapter.h"
#include "module5/brenq_discovery.h"
#include "module5/hardware/brenq_osdep.h"
#include "module5/traffic/brenq_filters.h"
#include "module5/traffic/brenq_main_vsi.h"
#include "module5/traffic/brenq_queues.h"
#include "module5/virtual/brenq_vf_mailbox.h"
#include "vek/os.h"

namespace {

constexpr uint16_t kVfDeviceId = 0x154C;
constexpr uint16_t kAdminQBufferSize = 4096;
constexpr uint32_t kAdminQEntries = 100;
constexpr uint8_t kOrdinaryConnection = 1;

// ---- Ranges of queues

bool FitsPort(uint64_t first, uint32_t count, uint32_t port_queues) {
    return first + count < port_queues;
}

uint64_t FirstOfRange(VEK_VF_RECORD* vf, uint32_t count) {
    return uint64_t{count} * _VekBrenqVfInterface(vf)->Number + 1;
}

bool OwnRangeFitsPort(VEK_VF_RECORD* vf, uint32_t port_queues) {
    const VEK_BRENQ_VF_INTERFACE* function = _VekBrenqVfInterface(vf);
    return FitsPort(function->CurrentQueue, function->QueueCount, port_queues);
}

void TakeRange(VEK_VF_RECORD* vf, uint32_t count) {
    VEK_BRENQ_VF_INTERFACE* function = _VekBrenqVfInterface(vf);
    function->QueueCount = count;
    function->FirstQueue = static_cast<uint32_t>(FirstOfRange(vf, count));
    function->CurrentQueue = function->FirstQueue;
}

// Goes on after a failure, and returns the first. An empty range is one.
template <typename Step>
VEK_STATUS ForEachQueue(VEK_VF_RECORD* vf, Step step) {
    const VEK_BRENQ_VF_INTERFACE* function = _VekBrenqVfInterface(vf);
    VEK_STATUS status = function->QueueCount != 0 ? VEK_SUCCESS : VEK_INITIALIZATION_FAILED;
    for (uint32_t i = 0; i < function->QueueCount; ++i) {
        status = VekFirstFailure(status, step(function->FirstQueue + i));
    }
    return status;
}

// Those that a direction holds may lie outside the range: they were allocated one by one, or the
// other direction has moved the range since.
template <typename Free>
VEK_STATUS FreeHeldQueues(const BRENQ_QUEUE_SET& held, Free free_queue) {
    VEK_STATUS status = VEK_SUCCESS;
    for (uint32_t queue = 0; queue < held.size(); ++queue) {
        if (held[queue]) status = VekFirstFailure(status, free_queue(queue));
    }
    return status;
}

template <typename Free>
VEK_STATUS FreeRangeAndHeldQueues(VEK_VF_RECORD* vf, BRENQ_QUEUE_SET held, Free free_queue) {
    const VEK_STATUS status = ForEachQueue(vf, [&](uint32_t queue) {
        if (queue < held.size()) held[queue] = false;
        return free_queue(queue);
    });
    return VekFirstFailure(status, FreeHeldQueues(held, free_queue));
}

void GiveBackTxQueues(VEK_VF_RECORD* vf) {
    (void)FreeHeldQueues(_VekBrenqVfInterface(vf)->TxQueuesOnVsi, [&](uint32_t queue) {
        return _VekBrenqVfFreeTransmitResourcesPerQueue(vf, queue);
    });
}

void GiveBackRxQueues(VEK_VF_RECORD* vf) {
    (void)FreeHeldQueues(_VekBrenqVfInterface(vf)->RxQueues, [&](uint32_t queue) {
        return _VekBrenqVfFreeReceiveResourcesPerQueue(vf, queue);
    });
}

VEK_STATUS GetCurrentQueue(VEK_VF_RECORD* vf, uint32_t* queue, const char* operation) {
    if (queue == nullptr) return VEK_INVALID_PARAMETER;
    const VEK_BRENQ_VF_INTERFACE* function = _VekBrenqVfInterface(vf);
    if (function->CurrentQueue - function->FirstQueue >= function->QueueCount) {
        return VekTraceFailure(VEK_RESOURCE_UNAVAILABLE, VEK_TRACE_INIT,
                               "%s: current queue invalid. ", operation);
    }
    *queue = function->CurrentQueue;
    return VEK_SUCCESS;
}

// ---- The VSI

bool HasVsi(VEK_VF_RECORD* vf) { return _VekBrenqVfInterface(vf)->Vsi.seid != 0; }

bool AddVsi(VEK_VF_RECORD* vf) {
    VEK_BRENQ_ADAPTER_INTERFACE* port = _VekBrenqInterface(vf->Port);
    VEK_BRENQ_VF_INTERFACE* function = _VekBrenqVfInterface(vf);
    brenq_vsi_context& vsi = function->Vsi;
    vsi = {};
    vsi.uplink_seid = port->VebSeid;
    vsi.pf_number = port->Hw.pf_number;
    vsi.vf_number = static_cast<uint8_t>(function->Number);
    vsi.connection = kOrdinaryConnection;
    return _VekBrenqFirmwareResult(vf->Port, [&] { return brenq_aq_add_vsi(&port->Hw, &vsi); }) ==
           BRENQ_SUCCESS;
}

VEK_STATUS DeleteVsi(VEK_VF_RECORD* vf, const char* operation) {
    brenq_hw* hw = _VekBrenqHw(vf->Port);
    brenq_vsi_context& vsi = _VekBrenqVfInterface(vf)->Vsi;
    return _VekBrenqWithToolsAdminQ(vf->Port, [&] {
        brenq_mac_vlan_element filter =
            _VekBrenqAddressFilter(vf->MacAddress, 0, BRENQ_MAC_VLAN_MATCH);
        const VEK_STATUS removed =
            brenq_aq_remove_mac_vlan_filters(hw, vsi.seid, &filter, 1) == BRENQ_SUCCESS
                ? VEK_SUCCESS
                : VekTraceFailure(VEK_INITIALIZATION_FAILED, VEK_TRACE_INIT,
                                  "%s: failed to remove MAC/VLAN filter.\n", operation);
        if (brenq_aq_delete_element(hw, vsi.seid) != BRENQ_SUCCESS) {
            return VekTraceFailure(VEK_INITIALIZATION_FAILED, VEK_TRACE_INIT,
                                   "%s: failed to delete VSI.\n", operation);
        }
        vsi = {};
        return removed;
    });
}

// ---- Creation and release

void DescribeHardware(VEK_ADAPTER_HANDLE port, brenq_hw* hw) {
    hw->register_base = port->Registers.Address;
    hw->adapter = port;
    hw->mac_type = BRENQ_MAC_DISCRETE_VF;
    hw->device_id = kVfDeviceId;
    hw->vendor_id = port->Ids.VendorId;
    hw->aq.receive_buffer_size = kAdminQBufferSize;
    hw->aq.send_buffer_size = kAdminQBufferSize;
    hw->aq.send_timeout = _VekBrenqHw(port)->aq.send_timeout;
    hw->debug_mask = BRENQ_DEBUG_ALL;
    hw->adapter_stopped = true;
    hw->link.refresh = true;
}

// A reset of the port and the end of a loopback forget the VEB's SEID. The firmware may still have
// the VEB, and has no room for a new one each time.
VEK_STATUS EnsureVeb(VEK_ADAPTER_HANDLE handle) {
    VEK_BRENQ_ADAPTER_INTERFACE* port = _VekBrenqInterface(handle);
    if (port->VebPresent && port->VebSeid == 0) (void)_VekBrenqGetSwitchConfiguration(handle);
    if (port->VebPresent && port->VebSeid != 0) return VEK_SUCCESS;
    port->VebPresent = _VekBrenqAddVebAboveMainVsi(handle, 0) == BRENQ_SUCCESS;
    if (port->VebPresent) return VEK_SUCCESS;
    return VekTraceFailure(VEK_INITIALIZATION_FAILED, VEK_TRACE_INIT,
                           "_VekBrenq_VfInitializeAdapter: VEB enablement failed\n");
}

// What it has done by the time of a failure is left for the release.
VEK_STATUS Create(VEK_VF_RECORD* vf, uint32_t number, bool with_admin_queue) {
    constexpr const char* kOperation = "_VekBrenqVfInitializeAdapter";
    auto* function = VekAllocate<VEK_BRENQ_VF_INTERFACE>();
    if (function == nullptr) {
        return VekTraceFailure(
            VEK_NOT_ENOUGH_SPACE, VEK_TRACE_INIT,
            "_VekBrenq_VfInitializeAdapter: Unable to allocate memory for VF interface");
    }
    vf->Data = function;
    function->Next = std::exchange(_VekBrenqInterface(vf->Port)->FirstVf, vf);
    function->Number = number;
    DescribeHardware(vf->Port, &function->Hw);

    VEK_STATUS status = with_admin_queue && _VekBrenqInterface(vf->Port)->AdminQRunning
                            ? _VekBrenqVfInitializeAdminQ(vf, kAdminQEntries)
                            : VEK_SUCCESS;
    if (status == VEK_SUCCESS) status = EnsureVeb(vf->Port);
    if (status != VEK_SUCCESS) return status;
    status = VekVfAllocateTransmitResources(vf, 1, 0);
    if (status != VEK_SUCCESS) {
        return VekTraceFailure(status, VEK_TRACE_INIT, "%s: Failed to allocate TX resources.\n",
                               kOperation);
    }
    status = VekVfAllocateReceiveResources(vf, 1, 0);
    if (status != VEK_SUCCESS) {
        return VekTraceFailure(status, VEK_TRACE_INIT, "%s: Failed to allocate RX resources.\n",
                               kOperation);
    }
    return VEK_SUCCESS;
}

// Leaves only the record.
VEK_STATUS TakeDown(VEK_VF_RECORD* vf) {
    VEK_BRENQ_VF_INTERFACE* function = _VekBrenqVfInterface(vf);
    function->Hw.adapter_stopped = true;
    (void)_VekBrenqVfFreeTransmitResources(vf);
    GiveBackTxQueues(vf);  // also when the range was refused
    (void)_VekBrenqVfFreeReceiveResources(vf);
    GiveBackRxQueues(vf);
    const VEK_STATUS status = _VekBrenqVfStopAdminQ(vf);

    VEK_VF_RECORD** link = &_VekBrenqInterface(vf->Port)->FirstVf;
    while (*link != vf) link = &_VekBrenqVfInterface(*link)->Next;
    *link = function->Next;
    VekFreeMemory(function);
    vf->Data = nullptr;
    vf->Port = nullptr;
    return status;
}

}  // namespace

VEK_STATUS _VekBrenqVfInitializeAdapter(VEK_ADAPTER_HANDLE handle, uint32_t number,
                                        VEK_VF_RECORD** vf, uint32_t with_admin_queue) {
    *vf = nullptr;
    if (number >= BRENQ_VF_LIMIT) return VEK_INITIALIZATION_FAILED;
    auto* record = VekAllocate<VEK_VF_RECORD>();
    if (record == nullptr) {
        return VekTraceFailure(
            VEK_NOT_ENOUGH_SPACE, VEK_TRACE_INIT,
            "_VekBrenq_VfInitializeAdapter: Unable to allocate memory for VF adapter");
    }
    record->Port = handle;
    const VEK_STATUS status = Create(record, number, with_admin_queue != 0);
    if (status == VEK_SUCCESS) {
        *vf = record;
    } else {
        (void)_VekBrenqVfReleaseAdapter(record);
    }
    return status;
}

VEK_STATUS _VekBrenqVfReleaseAdapter(VEK_VF_RECORD* vf) {
    const VEK_STATUS status = vf->Data != nullptr ? TakeDown(vf) : VEK_SUCCESS;
    VekFreeMemory(vf);
    return status;
}

void _VekBrenqTakeDownVirtualFunctions(VEK_ADAPTER_HANDLE handle) {
    while (VEK_VF_RECORD* vf = _VekBrenqInterface(handle)->FirstVf) (void)TakeDown(vf);
}

VEK_STATUS _VekBrenqVfAllocateTransmitResources(VEK_VF_RECORD* vf, uint32_t queue_count,
                                                uint64_t amount) {
    if (!FitsPort(FirstOfRange(vf, queue_count), queue_count, VekGetTxQueueCount(vf->Port))) {
        return VekTraceFailure(VEK_INITIALIZATION_FAILED, VEK_TRACE_INIT,
                               "%s: invalid number of LQPs to allocate\n", __func__);
    }
    if (queue_count == 0) return VEK_INITIALIZATION_FAILED;
    GiveBackTxQueues(vf);
    TakeRange(vf, queue_count);
    return ForEachQueue(vf, [&](uint32_t queue) {
        return VekVfAllocateTransmitResourcesPerQueue(vf, queue_count, amount, queue);
    });
}

VEK_STATUS _VekBrenqVfAllocateReceiveResources(VEK_VF_RECORD* vf, uint32_t queue_count,
                                               uint64_t amount) {
    if (!FitsPort(FirstOfRange(vf, queue_count), queue_count, VekGetRxQueueCount(vf->Port))) {
        return VekTraceFailure(VEK_INITIALIZATION_FAILED, VEK_TRACE_INIT,
                               "%s: invalid number of LQPs to allocate\n", __func__);
    }
    if (queue_count == 0) return VEK_INITIALIZATION_FAILED;
    GiveBackRxQueues(vf);
    TakeRange(vf, queue_count);
    return ForEachQueue(vf, [&](uint32_t queue) {
        return VekVfAllocateReceiveResourcesPerQueue(vf, queue_count, amount, queue);
    });
}

VEK_STATUS _VekBrenqVfFreeTransmitResources(VEK_VF_RECORD* vf) {
    if (!OwnRangeFitsPort(vf, VekGetTxQueueCount(vf->Port))) {
        return VekTraceFailure(VEK_INITIALIZATION_FAILED, VEK_TRACE_INIT,
                               "%s: invalid number of LQPs to free\n", __func__);
    }
    return FreeRangeAndHeldQueues(vf, _VekBrenqVfInterface(vf)->TxQueuesOnVsi, [&](uint32_t queue) {
        return VekVfFreeTransmitResourcesPerQueue(vf, queue);
    });
}

VEK_STATUS _VekBrenqVfFreeReceiveResources(VEK_VF_RECORD* vf) {
    if (!OwnRangeFitsPort(vf, VekGetRxQueueCount(vf->Port))) return VEK_INITIALIZATION_FAILED;
    return FreeRangeAndHeldQueues(vf, _VekBrenqVfInterface(vf)->RxQueues, [&](uint32_t queue) {
        const VEK_STATUS status = VekVfFreeReceiveResourcesPerQueue(vf, queue);
        if (status == VEK_SUCCESS) return status;
        VekDebugPrint(VEK_TRACE_INIT,
                      "_VekBrenqVfFreeReceiveResources: Failed to free RX Queue #%u\n", queue);
        return status;
    });
}

VEK_STATUS _VekBrenqVfAllocateTransmitResourcesPerQueue(VEK_VF_RECORD* vf, uint32_t queue_count,
                                                        uint64_t amount, uint32_t queue) {
    VEK_BRENQ_VF_INTERFACE* function = _VekBrenqVfInterface(vf);
    if (queue >= function->TxQueuesOnVsi.size() || queue >= VekGetTxQueueCount(vf->Port)) {
        return VekTraceFailure(VEK_INITIALIZATION_FAILED, VEK_TRACE_INIT,
                               "%s: failed to enable queue", __func__);
    }
    if (function->TxQueuesOnVsi.none()) {
        if (!HasVsi(vf) && !AddVsi(vf)) {
            return VekTraceFailure(VEK_INITIALIZATION_FAILED, VEK_TRACE_INIT,
                                   "%s: VSI enablement failed\n", __func__);
        }
        // A new VF's address is all zeros, which the firmware may refuse.
        if (_VekBrenqAddAddressToVsi(vf->Port, function->Vsi.seid, vf->MacAddress) != VEK_SUCCESS) {
            VekDebugPrint(VEK_TRACE_INIT, "%s: failed to add MAC/VLAN pair\n", __func__);
        }
    }
    function->TxQueuesOnVsi[queue] = true;
    if (_VekBrenqVfEnableQueue(vf, queue, BRENQ_TRANSMIT) == VEK_SUCCESS) return VEK_SUCCESS;
    return VekTraceFailure(VEK_INITIALIZATION_FAILED, VEK_TRACE_INIT, "%s: failed to enable queue",
                           __func__);
}

VEK_STATUS _VekBrenqVfAllocateReceiveResourcesPerQueue(VEK_VF_RECORD* vf, uint32_t queue_count,
                                                       uint64_t amount, uint32_t queue) {
    BRENQ_QUEUE_SET& held = _VekBrenqVfInterface(vf)->RxQueues;
    // An enabling that times out may still take effect.
    if (queue < held.size() && queue < VekGetRxQueueCount(vf->Port)) held[queue] = true;
    return _VekBrenqVfEnableQueue(vf, queue, BRENQ_RECEIVE);
}

VEK_STATUS _VekBrenqVfFreeTransmitResourcesPerQueue(VEK_VF_RECORD* vf, uint32_t queue) {
    const VEK_STATUS status = _VekBrenqVfDisableQueue(vf, queue, BRENQ_TRANSMIT);
    if (status != VEK_SUCCESS) {
        VekDebugPrint(VEK_TRACE_INIT, "%s: Failed to disable queue %u\n", __func__, queue);
        return status;
    }
    auto& queues = _VekBrenqVfInterface(vf)->TxQueuesOnVsi;
    if (queue < queues.size()) queues[queue] = false;
    return queues.none() && HasVsi(vf) ? DeleteVsi(vf, __func__) : VEK_SUCCESS;
}

VEK_STATUS _VekBrenqVfFreeReceiveResourcesPerQueue(VEK_VF_RECORD* vf, uint32_t queue) {
    const VEK_STATUS status = _VekBrenqVfDisableQueue(vf, queue, BRENQ_RECEIVE);
    BRENQ_QUEUE_SET& held = _VekBrenqVfInterface(vf)->RxQueues;
    if (status == VEK_SUCCESS && queue < held.size()) held[queue] = false;
    return status;
}

VEK_STATUS _VekBrenqVfEnableQueue(VEK_VF_RECORD* vf, uint32_t queue, uint32_t transmit) {
    return VekEnableQueue(vf->Port, queue, transmit);
}

VEK_STATUS _VekBrenqVfDisableQueue(VEK_VF_RECORD* vf, uint32_t queue, uint32_t transmit) {
    return VekDisableQueue(vf->Port, queue, transmit);
}

VEK_STATUS _VekBrenqVfGetCurrentTxQueue(VEK_VF_RECORD* vf, uint32_t* queue) {
    return GetCurrentQueue(vf, queue, __func__);
}

VEK_STATUS _VekBrenqVfGetCurrentRxQueue(VEK_VF_RECORD* vf, uint32_t* queue) {
    return GetCurrentQueue(vf, queue, __func__);
}

VEK_STATUS _VekBrenqVfNotImplemented7(VEK_VF_RECORD* vf) { return VEK_NOT_IMPLEMENTED; }

VEK_STATUS _VekBrenqVfNotImplemented15(VEK_VF_RECORD* vf) { return VEK_NOT_IMPLEMENTED; }
