// The entry points that all family modules have in common. A registration file describes its family
// in a VEK_FAMILY, takes CommonEntryPoints of it and replaces those that differ.
#pragma once
#include <cstdint>

#include "adapter.h"
#include "device_names.h"
#include "identity.h"
#include "module_registry.h"
#include "vek/pci.h"

struct VEK_FAMILY {
    uint32_t Module;
    bool (*IsDeviceSupported)(const PCI_DEVICE* header);
    VEK_MAC_TYPE (*GetMacType)(const PCI_DEVICE* header);  // null: always OnlyMacType
    VEK_MAC_TYPE OnlyMacType;
    // Null: the family's devices are recognised and named, but opening gives VEK_NOT_IMPLEMENTED.
    decltype(VEK_MODULE_ENTRY_POINTS::InitializeAdapter) InitializeAdapter;
    const VEK_DEVICE_NAME_TABLE* Names;
};

bool _VekFamilyIsDeviceSupported(const VEK_FAMILY& family, const VEK_DEVICE_LOCATION& location);
VEK_STATUS _VekFamilyGetMacType(const VEK_FAMILY& family, const VEK_DEVICE_LOCATION& location,
                                VEK_MAC_TYPE* type);

// `IsSupported` is for a family that has more to say about a location than its header does.
template <const VEK_FAMILY& Family, auto IsSupported = _VekFamilyIsDeviceSupported>
constexpr VEK_MODULE_ENTRY_POINTS CommonEntryPoints() {
    VEK_MODULE_ENTRY_POINTS entries = {};
    entries.IsDeviceSupported = [](VEK_DEVICE_LOCATION location) {
        return IsSupported(Family, location);
    };
    entries.IsDeviceSupportedByIds = [](const VEK_DEVICE_IDS* ids) {
        const PCI_DEVICE header = _VekHeaderFromIds(*ids);
        return Family.IsDeviceSupported(&header);
    };
    entries.GetMacType = [](VEK_DEVICE_LOCATION location, VEK_MAC_TYPE* type) {
        return _VekFamilyGetMacType(Family, location, type);
    };
    entries.InitializeAdapter = [](VEK_DEVICE_LOCATION location, VEK_DEVICE* device,
                                   VEK_ADAPTER_HANDLE* handle, VEK_INIT_FLAGS flags) {
        if (!IsSupported(Family, location)) return VEK_WRONG_MODULE_FOR_DEVICE;
        return CallSlot(Family.InitializeAdapter, location, device, handle, flags);
    };
    entries.GetDeviceName = [](VEK_DEVICE_LOCATION location, char* text, uint32_t* length) {
        if (!IsSupported(Family, location)) return VEK_WRONG_MODULE_FOR_DEVICE;
        return _VekGetDeviceNameFromTable(&location, text, length, *Family.Names);
    };
    entries.GetDeviceNameByIds = [](const VEK_DEVICE_IDS* ids, char* text, uint32_t* length) {
        return _VekCopyDeviceName(ids, text, length, *Family.Names);
    };
    entries.IsModuleEnabled = [] { return true; };
    entries.GetModuleSignature = [] { return VEK_MODULE_SIGNATURE_TABLE[Family.Module]; };
    entries.ModuleReserved = [](void*, uint64_t) { return VEK_SUCCESS; };
    entries.GetVirtualDeviceInformation = [](VEK_DEVICE_LOCATION, VEK_DEVICE*) {
        return VEK_SUCCESS;
    };
    entries.IsDeviceInModuleList = [](VEK_DEVICE_LOCATION) { return false; };
    return entries;
}

// The device ID in the operating system's record; 0 when that cannot be read.
uint16_t _VekGetRecordedDeviceId(const VEK_DEVICE_LOCATION& location);
