// What the opening has recorded about an adapter, and the IDs in a configuration header.
#include "identity.h"

#include <algorithm>
#include <cstring>

#include "adapter.h"
#include "device_names.h"
#include "vek/pci.h"
#include "vek/pci_ids.h"

namespace {

constexpr uint16_t kQuirkDevices[] = {
    VEK_DEVICE_K301_T1, VEK_DEVICE_K301_T2, VEK_DEVICE_K200_T1,
    VEK_DEVICE_K202_T1, VEK_DEVICE_K202_T2,
};

}  // namespace

VEK_MAC_TYPE VekGetMacType(VEK_ADAPTER_HANDLE handle) {
    return _VekIsAdapterHandleValid(handle) ? handle->MacType : 0;
}

VEK_STATUS VekGetDeviceIds(VEK_ADAPTER_HANDLE handle, VEK_DEVICE_IDS* ids) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (ids == nullptr) return VEK_INVALID_PARAMETER;
    *ids = handle->Ids;
    return VEK_SUCCESS;
}

VEK_STATUS VekGetDeviceLocation(VEK_ADAPTER_HANDLE handle, VEK_DEVICE_LOCATION* location) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (location == nullptr) return VEK_INVALID_PARAMETER;
    *location = handle->Location;
    return VEK_SUCCESS;
}

VEK_STATUS VekGetInitFlags(VEK_ADAPTER_HANDLE handle, VEK_INIT_FLAGS* flags) {
    if (flags == nullptr || !_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    *flags = handle->InitFlags;
    return VEK_SUCCESS;
}

void* VekGetModulePrivateData(VEK_ADAPTER_HANDLE handle) {
    return _VekIsAdapterHandleValid(handle) ? handle->PrivateData : nullptr;
}

uint32_t VekGetExternalPhyKind(VEK_ADAPTER_HANDLE handle) {
    return _VekIsAdapterHandleValid(handle) ? handle->ExternalPhyKind : VEK_EXTERNAL_PHY_NONE;
}

bool VekIsSidebandAccessSupported(VEK_ADAPTER_HANDLE handle) {
    return _VekIsAdapterHandleValid(handle) && handle->SidebandAccess == 1;
}

VEK_ADAPTER_HANDLE _VekSetTulmAdapter(VEK_ADAPTER_HANDLE handle, void* record) {
    if (!_VekIsAdapterHandleValid(handle)) return nullptr;
    handle->TulmAdapter = record;
    return handle;
}

void* _VekGetTulmAdapter(VEK_ADAPTER_HANDLE handle) {
    return _VekIsAdapterHandleValid(handle) ? handle->TulmAdapter : nullptr;
}

VEK_ADAPTER_HANDLE _VekSetResetFlag(VEK_ADAPTER_HANDLE handle, uint8_t value) {
    if (!_VekIsAdapterHandleValid(handle)) return nullptr;
    handle->ResetFlag = value;
    return handle;
}

PCI_DEVICE _VekHeaderFromIds(const VEK_DEVICE_IDS& ids) {
    PCI_DEVICE header = {};
    header.VendorId = ids.VendorId;
    header.DeviceId = ids.DeviceId;
    header.SubsystemVendorId = ids.SubsystemVendorId;
    header.SubsystemId = ids.SubsystemId;
    header.RevisionId = ids.RevisionId;
    return header;
}

VEK_DEVICE_IDS _VekIdsFromHeader(const PCI_DEVICE& header) {
    return {header.VendorId, header.DeviceId, header.SubsystemVendorId, header.SubsystemId,
            header.RevisionId};
}

VEK_STATUS VekApplyDeviceIdOverride(PCI_DEVICE* header, const VEK_DEVICE_IDS* ids) {
    if (header == nullptr || ids == nullptr) return VEK_INVALID_PARAMETER;
    if (ids->VendorId != VEK_ANY_ID) header->VendorId = ids->VendorId;
    if (ids->DeviceId != VEK_ANY_ID) header->DeviceId = ids->DeviceId;
    if (ids->RevisionId != VEK_ANY_REVISION) header->RevisionId = ids->RevisionId;
    if (ids->SubsystemVendorId != VEK_ANY_ID) header->SubsystemVendorId = ids->SubsystemVendorId;
    if (ids->SubsystemId != VEK_ANY_ID) header->SubsystemId = ids->SubsystemId;
    return VEK_SUCCESS;
}

bool VekIsQuirkDeviceId(const PCI_DEVICE* header) {
    return header != nullptr && std::ranges::count(kQuirkDevices, header->DeviceId) != 0;
}

VEK_STATUS _VekDeriveMacAddress(const uint8_t* address, uint32_t index, uint8_t* derived) {
    constexpr uint32_t kMacAddressBytes = 6;
    constexpr uint32_t kDerivedByte = 2;
    constexpr uint32_t kLastDerivedIndex = 254;
    if (address == nullptr || derived == nullptr) return VEK_INVALID_PARAMETER;
    if (index > kLastDerivedIndex) return VEK_INVALID_PARAMETER;
    memmove(derived, address, kMacAddressBytes);
    derived[kDerivedByte] = static_cast<uint8_t>(derived[kDerivedByte] + index);
    return VEK_SUCCESS;
}
