#include "module0/virtual/k30x_virtual_adapter.h"

#include "module0/hardware/dovra_api.h"
#include "module0/k30x_register_access.h"
#include "module0/k30x_set_up.h"
#include "module0/link/k30x_link_settings.h"
#include "module0/traffic/k30x_offload_switch.h"
#include "module0/traffic/k30x_queues.h"
#include "module0/traffic/k30x_receive.h"
#include "module0/traffic/k30x_resource_counts.h"
#include "module0/traffic/k30x_ring_access.h"
#include "module0/traffic/k30x_rings.h"
#include "module0/traffic/k30x_transmit.h"
#include "module0/traffic/k30x_units.h"
#include "module0/virtual/k30x_mailbox.h"
#include "module0/virtual/k30x_virtual_devices.h"
#include "module0/virtual/k30x_virtual_operations.h"
#include "registers/register_paths.h"
#include "traffic/transmit_buffers.h"
#include "vek/pci.h"

namespace {

constexpr uint32_t kQueues = 2;  // in each direction
constexpr VEK_INIT_FLAGS kPurposeFlags = 0xFF00'0000;

constexpr uint32_t kStopMs = 500;
constexpr uint32_t kStopSettleMs = 10;
constexpr uint32_t kAfterResetMs = 5;

bool IsForTraffic(VEK_ADAPTER_HANDLE handle) {
    return (handle->InitFlags & VEK_INIT_TRANSMIT_RECEIVE) != 0;
}

bool StartInitializesHardware(VEK_ADAPTER_HANDLE handle) {
    const VEK_INIT_FLAGS purpose = handle->InitFlags & kPurposeFlags;
    return purpose != 0 && purpose != VEK_INIT_TRANSMIT_RECEIVE;
}

void MapWindow(const VEK_DEVICE* device, uint32_t resource, VEK_MAPPED_REGION* region) {
    if (region->Address != nullptr) return;
    region->PhysicalAddress = VekGetDeviceResourceAddress(device, resource, VEK_RESOURCE_MEMORY);
    if (region->PhysicalAddress == 0) return;
    (void)VekMapPhysicalAddress(&region->Address, region->PhysicalAddress,
                                &K30X_VIRTUAL_WINDOW_SIZE);
}

void UnmapAndFreeInterface(VEK_ADAPTER_HANDLE handle) {
    _VekK30xUnmapRegion(&handle->Registers, K30X_VIRTUAL_WINDOW_SIZE);
    _VekK30xUnmapRegion(&handle->Auxiliary, K30X_VIRTUAL_WINDOW_SIZE);
    VekFreeMemory(handle->PrivateData);
    handle->PrivateData = nullptr;
}

void UseDefaultLinkSettings(VEK_ADAPTER_HANDLE handle) {
    _VekK30xLinkSettingsToSharedCode(_VekK30xGetDefaultLinkSettings(handle, &handle->LinkSettings),
                                     _VekK30xHw(handle));
}

// The table is filled: what this has done by the time of a failure is left for the release.
VEK_STATUS Open(VEK_ADAPTER_HANDLE handle, const VEK_DEVICE_LOCATION& location) {
    VEK_K30X_ADAPTER_INTERFACE* k30x = _VekK30xInterface(handle);
    k30x->Hw.hw_addr = handle->Registers.Address;
    handle->Stopped = 1;
    (void)dovra_setup_init_funcs(&k30x->Hw, true);
    (void)_VekK30xGetBusInfo(handle);
    UseDefaultLinkSettings(handle);
    handle->Flash = {};

    k30x->TxQueueCount = k30x->RxQueueCount = kQueues;
    VEK_STATUS status = _VekK30xAllocateQueueRecords(handle);
    if (status != VEK_SUCCESS) return status;
    handle->MaxFrameSize = _VekK30xVirtGetMaxFrameSize(handle);

    VEK_VIRTUAL_FUNCTION& function = handle->VirtualFunction;
    function.IsVirtual = 1;
    function.Number = _VekK30xVirtualIndexOf(location);
    status = VekGetDeviceLocationFromPciExpressSlot(VekGetVirtualLocation(location).ParentSlot,
                                                    &function.ParentLocation);
    if (status != VEK_SUCCESS) return status;
    // What others have sent and received still stands in the counters.
    (void)_VekK30xVirtClearAdapterStatistics(handle);
    return VekInitializeAdapter(&function.ParentLocation, nullptr, &function.Parent, 0);
}

VEK_STATUS SetUpRings(VEK_ADAPTER_HANDLE handle) {
    VEK_STATUS status = _VekK30xAllocateTransmitQueues(handle, K30X_DEFAULT_COUNT, 0);
    if (status != VEK_SUCCESS) {
        return VekTraceFailure(status, VEK_TRACE_START,
                               "_VekK30xVirtStartAdapter failed to allocate TX resources\n");
    }
    status = _VekK30xAllocateDefaultReceiveQueue(handle, K30X_DEFAULT_COUNT, 0);
    if (status != VEK_SUCCESS) {
        return VekTraceFailure(status, VEK_TRACE_START,
                               "_VekK30xVirtStartAdapter failed to allocate RX resources\n");
    }
    for (uint32_t queue = 0; queue < kQueues; ++queue) {
        K30xTxQueue(handle, queue)->descriptor_type = K30X_DESCRIPTOR_ADVANCED;
        K30xRxQueue(handle, queue)->descriptor_type = K30X_DESCRIPTOR_ADVANCED;
    }
    return VekTraceFailure(_VekK30xSetupTransmitReceiveStructures(handle), VEK_TRACE_START,
                           "_VekK30xStartAdapter setup TX and RX resources\n");
}

void ShutDown(VEK_ADAPTER_HANDLE handle) {
    VekDebugPrint(VEK_TRACE_RELEASE, "Stopping the adapter\n");
    (void)_VekK30xVirtStopAdapter(handle);
    VekDelayMilliseconds(kStopSettleMs);
    VekDebugPrint(VEK_TRACE_RELEASE, "Resetting the hardware\n");
    (void)dovra_reset_hw(_VekK30xHw(handle));
    handle->HardwareInitialized = 0;
}

}  // namespace

VEK_STATUS _VekK30xVirtInitializeAdapter(VEK_DEVICE_LOCATION location, VEK_DEVICE* device,
                                         VEK_ADAPTER_HANDLE* handle, uint32_t init_flags) {
    VekTraceEntry(VEK_TRACE_ENTRY | VEK_TRACE_INIT);
    if (handle == nullptr || device == nullptr) return VEK_INVALID_PARAMETER;
    VekDebugPrint(VEK_TRACE_INIT, "  InitFlags       = 0x%08X\n", init_flags);
    VEK_ADAPTER_HANDLE adapter = *handle;
    if (!_VekIsAdapterHandleValid(adapter)) return VEK_INVALID_HANDLE;
    if (_VekK30xVirtualIndexOf(location) > K30X_LAST_VIRTUAL_INDEX) return VEK_INVALID_PCI_SLOT;

    const VEK_STATUS status = _VekK30xCreateInterface(adapter);
    if (status != VEK_SUCCESS) return status;
    MapWindow(device, 0, &adapter->Registers);
    MapWindow(device, 1, &adapter->Auxiliary);
    if (adapter->Registers.Address == nullptr) {
        UnmapAndFreeInterface(adapter);
        return VekTraceFailure(VEK_ADAPTER_INITIALIZATION_FAILED, VEK_TRACE_INIT,
                               "Device could not get mapped memory address\n");
    }
    _VekK30xFillVirtFunctionTable(adapter);
    return Open(adapter, location);
}

VEK_STATUS _VekK30xVirtReleaseAdapter(VEK_ADAPTER_HANDLE handle) {
    VEK_K30X_ADAPTER_INTERFACE* k30x = _VekK30xInterface(handle);
    if (k30x == nullptr) return VEK_SUCCESS;
    VekDebugPrint(VEK_TRACE_ENTRY | VEK_TRACE_RELEASE, "_VekK30xVirtReleaseAdapter: Begin ");
    VEK_ADAPTER_HANDLE& parent = handle->VirtualFunction.Parent;
    if (parent != nullptr) {
        if (IsForTraffic(handle)) ShutDown(handle);  // which needs the port
        (void)VekReleaseAdapter(parent);
    }
    parent = nullptr;

    VekDebugPrint(VEK_TRACE_RELEASE, "Freeing tx/rx resources\n");
    (void)_VekK30xFreeTransmitResources(handle);
    (void)_VekK30xFreeReceiveResources(handle);
    VekFreeMemory(k30x->TxQueues);
    VekFreeMemory(k30x->RxQueues);

    VekDebugPrint(VEK_TRACE_RELEASE, "Unmapping registerset and flash\n");
    UnmapAndFreeInterface(handle);
    VekFreeMemory(handle->IpSec.Associations);
    handle->IpSec.Associations = nullptr;
    return VEK_SUCCESS;
}

VEK_STATUS _VekK30xVirtStartAdapter(VEK_ADAPTER_HANDLE handle) {
    VekDebugPrint(VEK_TRACE_ENTRY, "_VekK30xVirtStartAdapter: Begin ");
    if (handle->Stopped == 0) {
        VekDebugPrint(VEK_TRACE_START,
                      "Adapter is already started, exiting _VekK30xStartAdapter\n");
        return VEK_SUCCESS;
    }
    (void)_VekK30xVirtStopAdapter(handle);
    const bool initialized = StartInitializesHardware(handle) && _VekK30xVirtInitHardware(handle);
    if (IsForTraffic(handle)) {
        const VEK_STATUS status = SetUpRings(handle);
        if (status != VEK_SUCCESS) return status;
        if (initialized) {
            VekDebugPrint(VEK_TRACE_START,
                          "Setting up tx/rx defaults by writing to several tx and rx registers\n");
            (void)_VekK30xVirtSetupReceiveControl(handle, 0);
        }
    }
    handle->Stopped = 0;
    return VEK_SUCCESS;
}

VEK_STATUS _VekK30xVirtStopAdapter(VEK_ADAPTER_HANDLE handle) {
    VekDebugPrint(VEK_TRACE_ENTRY, "_VekK30xVirtStopAdapter: Begin ");
    VekDebugPrint(VEK_TRACE_START,
                  "Stopping the transmit unit, receive unit, and masking off interrupts\n");
    (void)_VekK30xVirtSetTransmitUnit(handle, 0);
    (void)_VekK30xVirtSetReceiveUnit(handle, 0);
    (void)_VekK30xVirtSetInterrupts(handle, 0);
    handle->Stopped = 1;
    VekDelayMilliseconds(kStopMs);
    return VEK_SUCCESS;
}

VEK_STATUS _VekK30xVirtResetAdapter(VEK_ADAPTER_HANDLE handle) {
    (void)_VekK30xVirtStopAdapter(handle);
    UseDefaultLinkSettings(handle);
    handle->HardwareInitialized = 0;
    return VekStartAdapter(handle);
}

bool _VekK30xVirtInitHardware(VEK_ADAPTER_HANDLE handle) {
    VekTraceEntry(VEK_TRACE_ENTRY | VEK_TRACE_START);
    if (handle->HardwareInitialized != 0) {
        VekDebugPrint(VEK_TRACE_START,
                      "Initialization skipped because NIC is already initialized.\n");
        return true;
    }
    dovra_hw* hw = _VekK30xHw(handle);
    VekDebugPrint(VEK_TRACE_START, "Reading MAC Address from shared code\n");
    (void)_VekK30xVirtReadAdapterMacAddress(handle, hw->mac.perm_addr);
    (void)dovra_reset_hw(hw);
    VekDelayMilliseconds(kAfterResetMs);
    (void)_VekK30xResetTransmitBufferState(handle);
    {
        const K30X_EXTRA_TRACE trace(VEK_TRACE_START, VEK_TRACE_HARDWARE_CODE);
        (void)dovra_init_hw(hw);
    }
    hw->mbx.vf_index = handle->VirtualFunction.Number;
    handle->HardwareInitialized = 1;
    return true;
}

void _VekK30xFillVirtFunctionTable(VEK_ADAPTER_HANDLE handle) {
    VEK_ADAPTER_FUNCTION_TABLE* table = &handle->Table;
    *table = {};
    table->InitializeAdapter = _VekK30xVirtInitializeAdapter;
    table->ReleaseAdapter = _VekK30xVirtReleaseAdapter;
    table->StartAdapter = _VekK30xVirtStartAdapter;
    table->StopAdapter = _VekK30xVirtStopAdapter;
    table->ResetAdapter = _VekK30xVirtResetAdapter;

    table->GetRegisterBaseAddress = _VekK30xGetRegisterBaseAddress;
    table->ReadMacRegister32 = _VekK30xVirtReadMacRegister32;
    table->WriteMacRegister32 = _VekK30xVirtWriteMacRegister32;
    table->ReadAuxiliaryRegister32 = _VekReadAuxiliaryRegister32;
    table->WriteAuxiliaryRegister32 = _VekWriteAuxiliaryRegister32;
    table->GetAuxiliaryRegionSize = _VekK30xVirtGetAuxiliaryRegionSize;

    table->SetTransmitUnit = _VekK30xVirtSetTransmitUnit;
    table->SetReceiveUnit = _VekK30xVirtSetReceiveUnit;
    table->SetInterrupts = _VekK30xVirtSetInterrupts;
    table->IsQueueEnabled = _VekK30xVirtIsQueueEnabled;
    table->SetRxDescriptorType = _VekK30xVirtSetRxDescriptorType;
    table->SetTxDescriptorType = _VekK30xVirtSetTxDescriptorType;

    table->ResetLink = _VekK30xVirtResetLink;
    table->GetLinkState = _VekK30xVirtGetLinkState;
    table->GetLinkSettings = _VekK30xGetLinkSettings;
    table->GetLinkCapabilities = _VekK30xVirtGetLinkCapabilities;
    table->HasLinkStatusChanged = _VekK30xVirtIsLinkUp;
    table->ReadAdapterMacAddress = _VekK30xVirtReadAdapterMacAddress;
    table->GetMediaType = _VekK30xVirtGetMediaType;

    table->GetAdapterStatistics = _VekK30xVirtGetAdapterStatistics;
    table->ClearAdapterStatistics = _VekK30xVirtClearAdapterStatistics;
    table->GetAdapterStatisticsEx = _VekK30xVirtGetAdapterStatisticsEx;

    table->GetMaxFrameSize = _VekK30xVirtGetMaxFrameSize;
    table->InitializeCapabilities = _VekK30xVirtInitializeCapabilities;
    table->SetChecksumOffload = _VekK30xSetChecksumOffload;
    table->GetOffloadCapabilities = _VekK30xVirtGetOffloadCapabilities;
    table->GetPhyType = _VekK30xVirtGetPhyType;
    table->WriteMailbox = _VekK30xVirtWriteMailbox;
    table->ReadMailbox = _VekK30xVirtReadMailbox;

    // Rings and packets are as on a port.
    table->AllocateTransmitResources = _VekK30xAllocateTransmitQueues;
    table->AllocateReceiveResources = _VekK30xAllocateDefaultReceiveQueue;
    table->FreeTransmitResources = _VekK30xFreeTransmitResources;
    table->FreeReceiveResources = _VekK30xFreeReceiveResources;
    table->TransmitData = _VekK30xTransmitData;
    table->TransmitDataAndConfirm = _VekK30xTransmitDataAndConfirm;
    table->TransmitDescriptorOnQueue = _VekK30xTransmitDescriptorOnQueue;
    table->ReceiveData = _VekK30xReceiveData;
    table->ReceiveDataAndDescriptorOnQueue = VekK30xReceiveDataAndDescriptor;
    table->GetTransmitResourceCountOnQueue = _VekGetTransmitResourceCountOnQueue;
    table->GetReceiveResourceCountOnQueue = _VekK30xGetReceiveResourceCountOnQueue;
    table->TransmitDataAndDescriptorOnQueue = _VekK30xTransmitDataAndDescriptorOnQueue;
    table->GetRxDescriptorType = _VekK30xGetRxDescriptorType;
    table->GetTxDescriptorType = _VekK30xGetTxDescriptorType;
    table->SetResourceCalculationMethod = _VekK30xSetResourceCalculationMethod;
    table->GetSupportedResourceCalculationMethods = _VekK30xGetDefaultResourceCalculationMethod;
    table->GetReceiveDescriptor = _VekK30xCopyCurrentRxControl;
    table->GetReceiveDescriptorByIndex = _VekK30xCopyRxControl;
    table->GetTransmitDescriptor = _VekK30xCopyCurrentTxControl;
    table->GetTransmitDescriptorByIndex = _VekK30xCopyTxControl;
    table->GetTransmitBufferOnQueue = _VekK30xGetTransmitBufferOnQueue;
    table->GetReceiveBufferOnQueue = _VekK30xGetReceiveBufferOnQueue;
    table->ReturnReceiveBufferOnQueue = _VekK30xReturnReceiveBufferOnQueue;
    table->SetCurrentTxQueue = _VekK30xSetCurrentTxQueue;
    table->SetCurrentRxQueue = _VekK30xSetCurrentRxQueue;
    table->GetCurrentTxQueue = _VekK30xGetCurrentTxQueue;
    table->GetCurrentRxQueue = _VekK30xGetCurrentRxQueue;
    table->GetTxQueueCount = _VekK30xGetTxQueueCount;
    table->GetRxQueueCount = _VekK30xGetRxQueueCount;
    table->GetTransmitDescriptorCount = _VekK30xGetTransmitDescriptorCount;
    table->GetReceiveDescriptorCount = _VekK30xGetReceiveDescriptorCount;
    table->LoadPackets = _VekK30xLoadPackets;
    table->TransmitPackets = _VekK30xTransmitPackets;
    table->GetTransmitDescriptorCountOnQueue = _VekK30xGetTransmitDescriptorCountOnQueue;
}
