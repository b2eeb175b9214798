// Filling, opening and releasing an adapter record, and its accessors.
#include <cstring>

#include "adapters/family_tables.h"
#include "engine/engine.h"
#include "entry/test_frame.h"
#include "scripts/register_script.h"
#include "tulm/adapter_list.h"
#include "tulm/test_support.h"
#include "vek/device.h"

namespace {

// Keeps a copy of `device`, if one is given, and returns the record's own description to open with.
const void* TakeDevice(const void* device, TULM_ADAPTER_NODE* adapter) {
    if (device == nullptr) {
        if (VekIsOsDeviceLocation(&adapter->Location)) return &adapter->VekDevice;
        return &adapter->PciDevice;
    }
    if (!VekIsVekDevice(device))
        return std::memmove(&adapter->PciDevice, device, sizeof(PCI_DEVICE));
    std::memmove(&adapter->VekDevice, device, sizeof(VEK_DEVICE));
    (void)VekConvertVekDeviceToPciDevice(&adapter->VekDevice, &adapter->PciDevice);
    return &adapter->VekDevice;
}

template <typename T>
void FreeAndClear(T*& block) {
    VekFreeMemory(block);
    block = nullptr;
}

// Undoes an opening, complete or not.
VEK_STATUS Close(TULM_ADAPTER_NODE* adapter) {
    FreeAndClear(adapter->ModuleData);
    const VEK_STATUS status =
        adapter->VekHandle != nullptr ? VekReleaseAdapter(adapter->VekHandle) : VEK_INVALID_HANDLE;
    adapter->VekHandle = nullptr;
    _TulmClearFunctionTable(adapter);  // its operations rely on the handle
    FreeAndClear(adapter->PacketContext);
    FreeAndClear(adapter->QueueCounters);
    adapter->QueueCounterCount = 0;
    return status;
}

// Tests do without what cannot be allocated.
void PrepareForPackets(TULM_ADAPTER_NODE* adapter) {
    TulmShuffleRandomTable(adapter, true);
    (void)_TulmAllocatePacketContext(adapter);
    const uint32_t queues = VekGetRxQueueCount(adapter->VekHandle);
    adapter->QueueCounters = VekAllocate<TULM_QUEUE_COUNTER>(queues);
    adapter->QueueCounterCount = adapter->QueueCounters != nullptr ? queues : 0;
}

VEK_STATUS PrepareDiagnostics(TULM_ADAPTER_NODE* adapter, uint32_t flags) {
    (void)_TulmInitializeFunctionTable(adapter->Location, adapter);
    (void)CallSlot(adapter, &SLOTS::InitializeDiagnostics);
    if ((flags & (VEK_INIT_SHADOW_RAM | VEK_INIT_TRANSMIT_RECEIVE)) != 0) {
        VekDebugPrint(VEK_TRACE_INIT, "Reading MAC address\n");
        (void)VekReadAdapterMacAddress(adapter->VekHandle, adapter->MacAddress);
    }
    (void)TulmUnregisterProgressCallback(adapter);
    adapter->CorruptPacket = {};
    if ((flags & VEK_INIT_TRANSMIT_RECEIVE) != 0) PrepareForPackets(adapter);
    adapter->LinkState = {};
    if (adapter->Functions.SetDefaultLoopbackMode == nullptr) return VEK_SUCCESS;
    return adapter->Functions.SetDefaultLoopbackMode(adapter, flags);
}

VEK_STATUS Open(TULM_ADAPTER_NODE* adapter, const void* device, uint32_t flags) {
    VekDebugPrint(VEK_TRACE_INIT, "TULM Initializing adapter\n");
    if (adapter->VekHandle != nullptr) {
        VekDebugPrint(VEK_TRACE_INIT, "Adapter needs to be released first\n");
        (void)Close(adapter);
    }
    const VEK_STATUS status =
        VekInitializeAdapter(&adapter->Location, device, &adapter->VekHandle, flags);
    VekDebugPrint(VEK_TRACE_INIT, "VekInitializeAdapter returns %x\n", status);
    if (status != VEK_SUCCESS) {
        (void)Close(adapter);  // a failed opening may leave a registered handle
        return status;
    }
    _VekSetTulmAdapter(adapter->VekHandle, adapter);
    return PrepareDiagnostics(adapter, flags);
}

}  // namespace

VEK_STATUS _TulmInitializeAdapterEx(VEK_DEVICE_LOCATION location, const void* device, bool open,
                                    uint32_t flags, TULM_ADAPTER_NODE* adapter) {
    if (adapter == nullptr) return VEK_INVALID_PARAMETER;
    adapter->InitFlags = flags;
    adapter->Location = location;
    const void* own_device = TakeDevice(device, adapter);
    return open ? Open(adapter, own_device, flags) : VEK_SUCCESS;
}

VEK_STATUS TulmInitializeAdapter(uint32_t flags, TULM_ADAPTER_NODE* adapter) {
    if (adapter == nullptr) return VEK_INVALID_PARAMETER;
    return _TulmInitializeAdapterEx(adapter->Location, nullptr, true, flags, adapter);
}

VEK_STATUS TulmCreateAdapterFromLocation(const VEK_DEVICE_LOCATION* location,
                                         TULM_ADAPTER_NODE* adapter) {
    if (location == nullptr || adapter == nullptr) return VEK_INVALID_PARAMETER;
    const VEK_DEVICE_LOCATION place = *location;  // it may be the record's own
    *adapter = {};
    if (VekIsOsDeviceLocation(&place)) {
        VEK_DEVICE device{};
        (void)VekGetDeviceInformation(&place, &device);
        return _TulmInitializeAdapterEx(place, &device, false, 0, adapter);
    }
    PCI_DEVICE header{};
    (void)VekReadPciConfigSpace(place, &header, PCI_CONFIG_DWORDS);
    return _TulmInitializeAdapterEx(place, &header, false, 0, adapter);
}

VEK_STATUS TulmReleaseAdapter(TULM_ADAPTER_NODE* adapter) {
    if (adapter == nullptr) return VEK_INVALID_PARAMETER;
    const VEK_STATUS status = Close(adapter);
    (void)_TulmFreeRegisterScript(adapter);
    return status == VEK_SUCCESS ? VEK_SUCCESS : VEK_INVALID_PARAMETER;
}

VEK_ADAPTER_HANDLE TulmGetAdapterHandle(const TULM_ADAPTER_NODE* adapter) {
    return adapter != nullptr ? adapter->VekHandle : nullptr;
}

uint8_t* TulmGetMacAddress(TULM_ADAPTER_NODE* adapter) {
    return adapter != nullptr ? adapter->MacAddress : nullptr;
}

TULM_STATISTICS* TulmGetStatisticsBlock(TULM_ADAPTER_NODE* adapter) {
    return adapter != nullptr ? &adapter->Statistics : nullptr;
}

void* TulmGetModuleData(const TULM_ADAPTER_NODE* adapter) {
    return adapter != nullptr ? adapter->ModuleData : nullptr;
}

VEK_DEVICE_LOCATION* TulmGetDeviceLocationStruct(TULM_ADAPTER_NODE* adapter) {
    return adapter != nullptr ? &adapter->Location : nullptr;
}

PCI_DEVICE* TulmGetPciDeviceStruct(TULM_ADAPTER_NODE* adapter) {
    return adapter != nullptr ? &adapter->PciDevice : nullptr;
}

VEK_LINK_STATE* TulmGetLinkStateStruct(TULM_ADAPTER_NODE* adapter) {
    return adapter != nullptr ? &adapter->LinkState : nullptr;
}

uint32_t TulmGetInitFlags(const TULM_ADAPTER_NODE* adapter) {
    return adapter != nullptr ? adapter->InitFlags : 0;
}

uint32_t TulmIsTestInProgress(const TULM_ADAPTER_NODE* adapter) {
    if (adapter == nullptr) return TULM_STATE_IDLE;
    return adapter->TestState;
}
