#include "module3/virtual/lorvex_virtual_opening.h"

#include "module3/hardware/common/lorvex_mailbox.h"
#include "module3/hardware/lorvex_api.h"
#include "module3/hardware/vf/lorvex_vf_offsets.h"
#include "module3/link/lorvex_link_control.h"
#include "module3/lorvex_register_access.h"
#include "module3/traffic/lorvex_packet_buffers.h"
#include "module3/traffic/lorvex_queues.h"
#include "module3/traffic/lorvex_receive.h"
#include "module3/traffic/lorvex_ring_access.h"
#include "module3/traffic/lorvex_ring_resources.h"
#include "module3/traffic/lorvex_transmit.h"
#include "module3/virtual/lorvex_virtual_devices.h"
#include "module3/virtual/lorvex_virtual_operations.h"
#include "module3/virtual/lorvex_virtual_rings.h"
#include "vek/pci.h"

namespace {

constexpr uint32_t kFunctionsWithQueues = LORVEX_MOST_QUEUES / LORVEX_VF_QUEUES;
constexpr uint32_t kStopDelayMs = 10;

VEK_STATUS AttachToPort(VEK_ADAPTER_HANDLE handle, const VEK_DEVICE_LOCATION& location) {
    VEK_VIRTUAL_FUNCTION& function = handle->VirtualFunction;
    (void)VekGetDeviceLocationFromPciExpressSlot(VekGetVirtualLocation(location).ParentSlot,
                                                 &function.ParentLocation);
    const VEK_STATUS opened =
        VekInitializeAdapter(&function.ParentLocation, nullptr, &function.Parent, 0);
    function.Number = _VekLorvexVirtNumberOf(location);
    function.IsVirtual = 1;
    if (!_VekLorvexSetAdapterMacType(handle)) return VEK_ADAPTER_INITIALIZATION_FAILED;
    // The index becomes part of register offsets. Behind the last function with queues of its own
    // lie the port's filters.
    const bool for_traffic = (handle->InitFlags & VEK_INIT_TRANSMIT_RECEIVE) != 0;
    const uint32_t functions = for_traffic ? kFunctionsWithQueues : LORVEX_MAILBOXES;
    if (_VekLorvexVirtIndex(handle) >= functions) return VEK_ADAPTER_INITIALIZATION_FAILED;

    VEK_MAPPED_REGION& registers = handle->Registers;
    if (opened == VEK_SUCCESS) {
        registers.Address = VekGetRegisterBaseAddress(function.Parent, &registers.PhysicalAddress);
    }
    if (registers.Address != nullptr) return VEK_SUCCESS;
    return VekTraceFailure(VEK_ADAPTER_INITIALIZATION_FAILED, VEK_TRACE_INIT,
                           "Register set address for parent is NULL. Cannot continue init\n");
}

void StartHardwareCode(VEK_ADAPTER_HANDLE handle) {
    lorvex_hw* hw = _VekLorvexHw(handle);
    hw->reg_base = handle->Registers.Address;
    hw->adapter = handle;
    hw->adapter_stopped = true;
    hw->device_id = handle->Ids.DeviceId;
    hw->vendor_id = handle->Ids.VendorId;
    hw->subsystem_device_id = handle->Ids.SubsystemId;
    hw->subsystem_vendor_id = handle->Ids.SubsystemVendorId;
    hw->revision_id = handle->Ids.RevisionId;
    (void)lorvex_init_shared_code(hw);
}

void SetUpQueues(VEK_ADAPTER_HANDLE handle) {
    VEK_LORVEX_ADAPTER_INTERFACE* area = _VekLorvexInterface(handle);
    area->TxQueueCount = lorvex_get_max_tx_queues(&area->Hw);
    area->RxQueueCount = lorvex_get_max_rx_queues(&area->Hw);
    VekDebugPrint(VEK_TRACE_INIT, "Queue Counts: Tx = %d, Rx = %d\n", area->TxQueueCount,
                  area->RxQueueCount);
    area->TxRings = VekAllocate<lorvex_queue_ring>(area->TxQueueCount);
    area->RxRings = VekAllocate<lorvex_queue_ring>(area->RxQueueCount);
    handle->MaxFrameSize = _VekLorvexBufferSize();
}

// Forgets a queue in which the port has its own ring again. True: there was one.
bool LeaveQueueToPort(VEK_ADAPTER_HANDLE handle) {
    bool found = false;
    lorvex_queue_ring* ring = _VekLorvexProgrammedTxRing(handle, 0);
    if (ring != nullptr && !_VekLorvexControllerHasRing(handle, ring, LORVEX_VF_TX_QUEUE(0))) {
        ring->transmit.tail_register = 0;
        found = true;
    }
    ring = _VekLorvexProgrammedRxRing(handle, 0);
    if (ring != nullptr && !_VekLorvexControllerHasRing(handle, ring, LORVEX_RX_QUEUE(0))) {
        ring->receive.tail_register = 0;
        found = true;
    }
    return found;
}

// The queues are the port's too. It may enable one again, and must not find a freed ring there.
void WithdrawReceiveRings(VEK_ADAPTER_HANDLE handle) {
    for (uint32_t queue = 0; queue < _VekLorvexGetRxQueueCount(handle); ++queue) {
        const uint32_t registers = LORVEX_RX_QUEUE(queue);
        if (!_VekLorvexControllerHasRing(handle, _VekLorvexProgrammedRxRing(handle, queue),
                                         registers)) {
            continue;
        }
        (void)_VekLorvexDisableRxQueue(handle, queue);
        (void)VekWriteMacRegister32(handle, registers + LORVEX_RING_LENGTH, 0);
    }
}

void FreeRings(VEK_ADAPTER_HANDLE handle) {
    VekDebugPrint(VEK_TRACE_RELEASE, "Freeing tx/rx resources\n");
    WithdrawReceiveRings(handle);
    (void)_VekLorvexFreeTransmitResources(handle);
    (void)_VekLorvexFreeReceiveResources(handle);
    VekFreeMemory(_VekLorvexInterface(handle)->TxRings);
    VekFreeMemory(_VekLorvexInterface(handle)->RxRings);
}

void Detach(VEK_ADAPTER_HANDLE handle) {
    VekFreeMemory(handle->PrivateData);
    handle->PrivateData = nullptr;
    handle->Registers = {};
    VEK_ADAPTER_HANDLE& port = handle->VirtualFunction.Parent;
    if (port != nullptr) (void)VekReleaseAdapter(port);
    port = nullptr;
}

}  // namespace

VEK_STATUS _VekLorvexVirtInitializeAdapter(VEK_DEVICE_LOCATION location, VEK_DEVICE* device,
                                           VEK_ADAPTER_HANDLE* handle, VEK_INIT_FLAGS flags) {
    VekTraceEntry(VEK_TRACE_ENTRY | VEK_TRACE_INIT, "_VekLorvexInitializeAdapter");
    if (device == nullptr || handle == nullptr) return VEK_INVALID_PARAMETER;
    VEK_ADAPTER_STRUCTURE* adapter = _VekHandleToStructurePtr(*handle);
    if (adapter == nullptr) return VEK_INVALID_HANDLE;
    adapter->PrivateData = VekAllocate<VEK_LORVEX_ADAPTER_INTERFACE>();
    if (adapter->PrivateData == nullptr) return VEK_ALLOCATION_FAILED;

    const VEK_STATUS status = AttachToPort(adapter, location);
    if (status != VEK_SUCCESS) {
        Detach(adapter);  // there is no release slot yet
        return status;
    }
    _VekLorvexVirtFillFunctionTable(adapter, flags);
    StartHardwareCode(adapter);
    adapter->Flash = {};
    SetUpQueues(adapter);
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexVirtReleaseAdapter(VEK_ADAPTER_HANDLE handle) {
    VekDebugPrint(VEK_TRACE_ENTRY | VEK_TRACE_RELEASE, "%s: Begin ", __func__);
    const bool is_taken = LeaveQueueToPort(handle);
    if ((handle->InitFlags & VEK_INIT_TRANSMIT_RECEIVE) != 0 && !is_taken) {
        VekDebugPrint(VEK_TRACE_RELEASE, "Stopping the adapter\n");
        (void)VekStopAdapter(handle);
        VekDelayMilliseconds(kStopDelayMs);
        handle->HardwareInitialized = 0;
    }
    FreeRings(handle);
    VekDebugPrint(VEK_TRACE_RELEASE, "Unmapping registerset and flash\n");
    Detach(handle);  // last: the queues are stopped through the port
    return VEK_SUCCESS;
}

void _VekLorvexVirtFillFunctionTable(VEK_ADAPTER_HANDLE handle, VEK_INIT_FLAGS flags) {
    VEK_ADAPTER_FUNCTION_TABLE* table = &handle->Table;

    // ---- Life cycle and registers
    table->FillFunctionTable = _VekLorvexVirtFillFunctionTable;
    table->InitializeAdapter = _VekLorvexVirtInitializeAdapter;
    table->ReleaseAdapter = _VekLorvexVirtReleaseAdapter;
    table->StartAdapter = _VekLorvexVirtStartAdapter;
    table->StopAdapter = _VekLorvexVirtStopAdapter;
    table->ResetAdapter = _VekLorvexVirtResetAdapter;
    table->SetInterrupts = _VekLorvexVirtSetInterrupts;
    table->GetRegisterBaseAddress = _VekLorvexGetRegisterBaseAddress;
    table->ReadMacRegister32 = _VekLorvexVirtReadMacRegister32;
    table->WriteMacRegister32 = _VekLorvexVirtWriteMacRegister32;
    table->WriteMailbox = _VekLorvexVirtWriteMailbox;
    table->ReadMailbox = _VekLorvexVirtReadMailbox;

    // ---- Link, identity and statistics
    table->ResetLink = _VekLorvexVirtResetLink;
    table->GetLinkState = _VekLorvexVirtGetLinkState;
    table->GetLinkSettings = _VekLorvexGetLinkSettings;
    table->GetLinkCapabilities = _VekLorvexVirtGetLinkCapabilities;
    table->HasLinkStatusChanged = _VekLorvexVirtIsLinkUp;
    table->GetMediaType = _VekLorvexVirtGetMediaType;
    table->GetPhyType = _VekLorvexVirtGetPhyType;
    table->ReadAdapterMacAddress = _VekLorvexVirtReadAdapterMacAddress;
    table->InitializeCapabilities = _VekLorvexVirtSetAdapterCapabilities;
    table->GetMaxFrameSize = _VekLorvexGetMaxFrameSize;
    table->GetAdapterStatistics = _VekLorvexVirtGetAdapterStatistics;
    table->GetAdapterStatisticsEx = _VekLorvexVirtGetAdapterStatisticsEx;
    table->ClearAdapterStatistics = nullptr;
    table->GetHwStatFailures = nullptr;
    table->GetPacketBufferSize = nullptr;
    table->SetChecksumOffload = nullptr;

    // ---- Queues
    table->SetTransmitUnit = _VekLorvexVirtSetTransmitUnit;
    table->SetReceiveUnit = _VekLorvexVirtSetReceiveUnit;
    table->SetCurrentTxQueue = _VekLorvexVirtSetCurrentTxQueue;
    table->SetCurrentRxQueue = _VekLorvexVirtSetCurrentRxQueue;
    table->IsQueueEnabled = _VekLorvexVirtIsQueueEnabled;
    table->SetRxDescriptorType = _VekLorvexVirtSetRxDescriptorType;
    table->SetTxDescriptorType = _VekLorvexVirtSetTxDescriptorType;

    // ---- Rings and traffic, as on a port
    table->AllocateTransmitResources = _VekLorvexAllocateTransmitResources;
    table->AllocateReceiveResources = _VekLorvexAllocateReceiveResources;
    table->FreeTransmitResources = _VekLorvexFreeTransmitResources;
    table->FreeReceiveResources = _VekLorvexFreeReceiveResources;
    table->GetReceiveDescriptor = _VekLorvexCopyReceiveRingRecord;
    table->GetReceiveDescriptorByIndex = _VekLorvexCopyReceiveRingRecordByIndex;
    table->GetTransmitDescriptor = _VekLorvexCopyTransmitRingRecord;
    table->GetTransmitDescriptorByIndex = _VekLorvexCopyTransmitRingRecordByIndex;
    table->GetCurrentTxQueue = _VekLorvexGetCurrentTxQueue;
    table->GetCurrentRxQueue = _VekLorvexGetCurrentRxQueue;
    table->GetTxQueueCount = _VekLorvexGetTxQueueCount;
    table->GetRxQueueCount = _VekLorvexGetRxQueueCount;
    table->GetTransmitDescriptorCount = _VekLorvexGetTransmitDescriptorCount;
    table->GetReceiveDescriptorCount = _VekLorvexGetReceiveDescriptorCount;
    table->GetTransmitDescriptorCountOnQueue = _VekLorvexGetTransmitDescriptorCountOnQueue;
    table->TransmitData = _VekLorvexTransmitData;
    table->TransmitDataAndConfirm = _VekLorvexTransmitDataAndConfirm;
    table->TransmitDataAndDescriptorOnQueueAndConfirm =
        _VekLorvexTransmitDataAndDescriptorOnQueueAndConfirm;
    table->TransmitDescriptorOnQueue = _VekLorvexTransmitDescriptorOnQueue;
    table->TransmitDataAndDescriptorOnQueue = _VekLorvexTransmitDataAndDescriptorOnQueue;
    table->ReceiveData = _VekLorvexReceiveData;
    table->ReceiveDataAndDescriptorOnQueue = _VekLorvexReceiveDataAndDescriptorOnQueue;
    table->GetTransmitResourceCountOnQueue = _VekGetTransmitResourceCountOnQueue;
    table->GetReceiveResourceCountOnQueue = _VekLorvexGetReceiveResourceCountOnQueue;
    table->GetRxDescriptorType = _VekLorvexGetRxDescriptorType;
    table->GetTxDescriptorType = _VekLorvexGetTxDescriptorType;
    table->SetResourceCalculationMethod = _VekLorvexSetResourceCalculationMethod;
    table->GetSupportedResourceCalculationMethods =
        _VekLorvexGetSupportedResourceCalculationMethods;
    table->LoadPackets = _VekLorvexLoadPackets;
    table->TransmitPackets = _VekLorvexTransmitPackets;
}
