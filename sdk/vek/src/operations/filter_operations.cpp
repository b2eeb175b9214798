// The public operations on addresses, receive filters and offloads.
#include "adapter.h"

// ---- Addresses and receive filters

VEK_STATUS VekReadAdapterMacAddress(VEK_ADAPTER_HANDLE handle, uint8_t* address) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (address == nullptr) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.ReadAdapterMacAddress, handle, address);
}

VEK_STATUS VekWriteReceiveAddressEntry(VEK_ADAPTER_HANDLE handle, const uint8_t* address,
                                       uint32_t index) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    if (address == nullptr) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.WriteReceiveAddressEntry, handle, address, index);
}

VEK_STATUS VekReadReceiveAddress(VEK_ADAPTER_HANDLE handle, uint32_t index, uint8_t* address,
                                 uint64_t* pools, uint8_t* valid) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    if (address == nullptr) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.ReadReceiveAddress, handle, index, address, pools, valid);
}

uint32_t VekGetReceiveAddressCount(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return 0;
    return CallSlotOr(0, handle->Table.GetReceiveAddressCount, handle);
}

VEK_STATUS VekWriteReceiveAddress(VEK_ADAPTER_HANDLE handle, uint32_t index,
                                  const uint8_t* address) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_SUCCESS;
    return CallSlot(handle->Table.WriteReceiveAddress, handle, index, address);
}

uint8_t VekFindReceiveAddress(VEK_ADAPTER_HANDLE handle, const uint8_t* address, uint32_t pool) {
    if (!_VekIsAdapterHandleValid(handle)) return 0;
    return CallSlotOr(0, handle->Table.FindReceiveAddress, handle, address, pool);
}

uint32_t VekGetFilterCapability(VEK_ADAPTER_HANDLE handle, uint32_t kind) {
    if (!_VekIsAdapterHandleValid(handle)) return 0;
    return CallSlotOr(0, handle->Table.GetFilterCapability, handle, kind);
}

VEK_STATUS VekGetConfigurationByteMap(VEK_ADAPTER_HANDLE handle, void* map, uint32_t* size) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.GetConfigurationByteMap, handle, map, size);
}

VEK_STATUS VekSetConfigurationByteMap(VEK_ADAPTER_HANDLE handle, const void* map, uint32_t* size) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.SetConfigurationByteMap, handle, map, size);
}

uint8_t VekIsVlanEnabled(VEK_ADAPTER_HANDLE handle, uint32_t vlan) {
    if (!_VekIsAdapterHandleValid(handle)) return 0;
    return CallSlotOr(0, handle->Table.IsVlanEnabled, handle, vlan);
}

VEK_STATUS VekSetVlanFilter(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.SetVlanFilter, handle, enable);
}

VEK_STATUS VekSetQuvixMode(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.SetQuvixMode, handle, enable);
}

VEK_STATUS VekSetStoreBadPacket(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_SUCCESS;
    return CallSlotOr(VEK_SUCCESS, handle->Table.SetStoreBadPacket, handle, enable);
}

VEK_STATUS VekSetupBcnFilter(VEK_ADAPTER_HANDLE handle, uint8_t queue, uint8_t filter,
                             uint16_t ether_type, uint8_t enable) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.SetupBcnFilter, handle, queue, filter, ether_type, enable);
}

VEK_STATUS VekSetPromiscuousMode(VEK_ADAPTER_HANDLE handle, uint32_t mode) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_SUCCESS;
    return CallSlot(handle->Table.SetPromiscuousMode, handle, mode);
}

VEK_STATUS VekGetRssHwSpecs(VEK_ADAPTER_HANDLE handle, uint32_t* queue_count,
                            uint32_t* table_size) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.GetRssHwSpecs, handle, queue_count, table_size);
}

VEK_STATUS VekSetupRss(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    const VEK_STATUS status = CallSlot(handle->Table.SetupRss, handle, enable);
    // Else VekSetChecksumOffload would take it for on.
    if (status == VEK_SUCCESS && enable != 1) handle->EnabledOffloads &= ~VEK_CAPABILITY_RSS;
    return status;
}

uint8_t VekReadRetaEntry(VEK_ADAPTER_HANDLE handle, uint32_t hash) {
    if (!_VekIsAdapterHandleValid(handle)) return 0;
    return CallSlotOr(0, handle->Table.ReadRetaEntry, handle, hash);
}

// ---- Offloads

VEK_STATUS VekInitializeCapabilities(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.InitializeCapabilities, handle);
}

uint32_t VekGetOffloadCapabilities(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return 0;
    return CallSlotOr(VEK_NOT_IMPLEMENTED, handle->Table.GetOffloadCapabilities, handle);
}

uint32_t VekGetMaxIpSecSaCount(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return 0;
    return CallSlotOr(0, handle->Table.GetMaxIpSecSaCount, handle);
}

uint32_t VekGetUsedIpSecSaCount(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return 0;
    return CallSlotOr(0, handle->Table.GetUsedIpSecSaCount, handle);
}

VEK_STATUS VekAddUdpTunnel(VEK_ADAPTER_HANDLE handle, uint16_t port, uint8_t type, uint8_t* index) {
    VekDebugPrint(VEK_TRACE_ENTRY, "Enter VekAddUdpTunnel function\n");
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.AddUdpTunnel, handle, port, type, index);
}

VEK_STATUS VekDelUdpTunnel(VEK_ADAPTER_HANDLE handle, uint8_t index) {
    VekDebugPrint(VEK_TRACE_ENTRY, "Enter VekDelUdpTunnel function\n");
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.DelUdpTunnel, handle, index);
}

VEK_STATUS VekSetVxlanUdpPort(VEK_ADAPTER_HANDLE handle, uint16_t port) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.SetVxlanUdpPort, handle, port);
}

VEK_STATUS VekEnableRxFcoeFiltering(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.EnableRxFcoeFiltering, handle, enable);
}

VEK_STATUS VekSetFcoeLegacyMode(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.SetFcoeLegacyMode, handle, enable);
}
