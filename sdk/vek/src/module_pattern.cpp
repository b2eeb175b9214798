#include "module_pattern.h"

namespace {

constexpr VEK_DEVICE_NAME_ENTRY kNoNames[] = {kUnknownDevice};
constexpr VEK_DEVICE_NAME_TABLE kNoNameTable = kNoNames;

constexpr VEK_FAMILY kNoFamily = {
    .Module = VEK_MODULE_COUNT - 1,
    .IsDeviceSupported = [](const PCI_DEVICE*) { return false; },
    .GetMacType = nullptr,
    .OnlyMacType = 0,
    .InitializeAdapter = nullptr,
    .Names = &kNoNameTable,
};

bool RefuseUnread(const VEK_FAMILY&, const VEK_DEVICE_LOCATION&) { return false; }

}  // namespace

constinit const VEK_MODULE_ENTRY_POINTS _VekEmptyModule = [] {
    VEK_MODULE_ENTRY_POINTS entries = CommonEntryPoints<kNoFamily, RefuseUnread>();
    entries.GetMacType = [](VEK_DEVICE_LOCATION, VEK_MAC_TYPE* type) {
        *type = 0;
        return VEK_WRONG_MODULE_FOR_DEVICE;
    };
    entries.IsModuleEnabled = [] { return false; };
    entries.GetModuleSignature = [] { return uint32_t{0}; };
    return entries;
}();

bool _VekFamilyIsDeviceSupported(const VEK_FAMILY& family, const VEK_DEVICE_LOCATION& location) {
    const PCI_DEVICE header = _VekReadDeviceHeader(location);
    return family.IsDeviceSupported(&header);
}

VEK_STATUS _VekFamilyGetMacType(const VEK_FAMILY& family, const VEK_DEVICE_LOCATION& location,
                                VEK_MAC_TYPE* type) {
    *type = family.OnlyMacType;
    if (family.GetMacType == nullptr) return VEK_SUCCESS;
    PCI_DEVICE header = {};
    const VEK_STATUS status = VekReadPciConfigSpace(location, &header, PCI_HEADER_DWORDS);
    if (status == VEK_SUCCESS) *type = family.GetMacType(&header);
    return status;
}

uint16_t _VekGetRecordedDeviceId(const VEK_DEVICE_LOCATION& location) {
    VEK_DEVICE device = {};
    return VekGetDeviceInformation(&location, &device) == VEK_SUCCESS ? device.DeviceId : 0;
}
