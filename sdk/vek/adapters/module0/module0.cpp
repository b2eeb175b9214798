// The 1 GbE module's entry in the registry.
#include "module0/module0.h"

#include "module0/k30x_adapter.h"
#include "module0/virtual/k30x_virtual_adapter.h"
#include "module0/virtual/k30x_virtual_devices.h"
#include "module_pattern.h"

namespace {

VEK_STATUS InitializeAdapter(VEK_DEVICE_LOCATION location, VEK_DEVICE* device,
                             VEK_ADAPTER_HANDLE* handle, uint32_t init_flags) {
    return _VekK30xIsVirtualDevice(&location)
               ? _VekK30xVirtInitializeAdapter(location, device, handle, init_flags)
               : _VekK30xInitializeAdapter(location, device, handle, init_flags);
}

constexpr VEK_FAMILY kFamily = {
    .Module = VEK_MODULE_K30X,
    .IsDeviceSupported = _VekK30xIsDeviceSupported,
    .GetMacType = [](const PCI_DEVICE* header) { return _VekK30xGetMacIdFromPci(header, nullptr); },
    .OnlyMacType = 0,
    .InitializeAdapter = InitializeAdapter,
    .Names = &VEK_K30X_NAME_TABLE,
};

// A virtual function names its module itself.
bool IsSupported(const VEK_FAMILY& family, const VEK_DEVICE_LOCATION& location) {
    const VEK_VIRTUAL_LOCATION function = VekGetVirtualLocation(location);
    if (VekIsOsDeviceLocation(&location) && function.IsVirtual == 1) {
        return function.Module == family.Module;
    }
    return _VekFamilyIsDeviceSupported(family, location);
}

}  // namespace

constinit const VEK_MODULE_ENTRY_POINTS _VekModule0 = [] {
    VEK_MODULE_ENTRY_POINTS entries = CommonEntryPoints<kFamily, IsSupported>();
    entries.GetVirtualDeviceInformation = _VekModule0GetVirtualDeviceInfo;
    return entries;
}();
