// The public operations on the link and its media.
#include "adapter.h"
#include "vek/pci.h"

namespace {

constexpr uint32_t kNoSfpType = 2;

}  // namespace

VEK_STATUS VekGetLinkState(VEK_ADAPTER_HANDLE handle, VEK_LINK_STATE* state) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (state == nullptr) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.GetLinkState, handle, state);
}

VEK_STATUS VekGetLinkSettings(VEK_ADAPTER_HANDLE handle, VEK_LINK_SETTINGS* settings) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (settings == nullptr) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.GetLinkSettings, handle, settings);
}

VEK_STATUS VekGetAutoNegotiationAdvertisement(VEK_ADAPTER_HANDLE handle, uint32_t* value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (value == nullptr) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.GetAutoNegotiationAdvertisement, handle, value);
}

VEK_STATUS VekSetLinkSettingsOverride(VEK_ADAPTER_HANDLE handle, uint32_t value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.SetLinkSettingsOverride, handle, value);
}

VEK_STATUS VekGetLinkCapabilities(VEK_ADAPTER_HANDLE handle, uint32_t* capabilities) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (capabilities == nullptr) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.GetLinkCapabilities, handle, capabilities);
}

uint8_t VekHasLinkStatusChanged(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return 0;
    return CallSlotOr(VEK_FLAG_NOT_KNOWN, handle->Table.HasLinkStatusChanged, handle);
}

VEK_STATUS VekGetFecMode(VEK_ADAPTER_HANDLE handle, uint8_t lane, uint8_t side, uint32_t* mode) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.GetFecMode, handle, lane, side, mode);
}

VEK_STATUS VekSetFecMode(VEK_ADAPTER_HANDLE handle, uint8_t lane, uint8_t side, uint32_t mode) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.SetFecMode, handle, lane, side, mode);
}

uint32_t VekGetPortNumber(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return 0;
    return CallSlotOr(PciFunction(handle->Location.Slot), handle->Table.GetPortNumber, handle);
}

uint32_t VekGetMediaType(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_MEDIA_UNKNOWN;
    return CallSlotOr(VEK_MEDIA_UNKNOWN, handle->Table.GetMediaType, handle);
}

VEK_STATUS VekGetSfpModuleType(VEK_ADAPTER_HANDLE handle, uint32_t* type) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.GetSfpModuleType, handle, type);
}

uint32_t VekGetSfpType(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return kNoSfpType;
    return CallSlotOr(kNoSfpType, handle->Table.GetSfpType, handle);
}

VEK_STATUS VekSetMediaType(VEK_ADAPTER_HANDLE handle, uint32_t type) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.SetMediaType, handle, type);
}

VEK_STATUS VekSetSwitchPortMode(VEK_ADAPTER_HANDLE handle, uint8_t* number) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    if (number == nullptr) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.GetCachedPepNumber, handle, number);
}

VEK_STATUS VekGetPepNumber(VEK_ADAPTER_HANDLE handle, uint8_t* number) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    if (number == nullptr) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.GetPepNumber, handle, number);
}

VEK_STATUS VekSetLineLoopback(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.SetLineLoopback, handle, enable);
}
