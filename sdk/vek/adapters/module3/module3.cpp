// The 10 GbE module's entry in the registry.
#include "module3/module3.h"

#include "module3/lorvex_opening.h"
#include "module3/virtual/lorvex_virtual_devices.h"
#include "module3/virtual/lorvex_virtual_opening.h"
#include "module_pattern.h"

namespace {

VEK_STATUS InitializeAdapter(VEK_DEVICE_LOCATION location, VEK_DEVICE* device,
                             VEK_ADAPTER_HANDLE* handle, VEK_INIT_FLAGS flags) {
    return _VekLorvexIsVirtualDevice(location)
               ? _VekLorvexVirtInitializeAdapter(location, device, handle, flags)
               : _VekLorvexInitializeAdapter(location, device, handle, flags);
}

constexpr VEK_FAMILY kFamily = {
    .Module = VEK_MODULE_LORVEX,
    .IsDeviceSupported = _VekLorvexIsDeviceSupported,
    .GetMacType = _VekLorvexGetMacTypeFromPci,
    .OnlyMacType = 0,
    .InitializeAdapter = InitializeAdapter,
    .Names = &VEK_LORVEX_NAME_TABLE,
};

bool IsInOwnList(VEK_DEVICE_LOCATION location) {
    const uint16_t device = _VekGetRecordedDeviceId(location);
    return device == VEK_DEVICE_V345_T1 || device == VEK_DEVICE_V345_T2;
}

}  // namespace

constinit const VEK_MODULE_ENTRY_POINTS _VekModule3 = [] {
    VEK_MODULE_ENTRY_POINTS entries = CommonEntryPoints<kFamily>();
    entries.GetVirtualDeviceInformation = _VekModule3GetVirtualDeviceInfo;
    entries.IsDeviceInModuleList = IsInOwnList;
    return entries;
}();
