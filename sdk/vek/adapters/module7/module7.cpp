// The 100 GbE module's entry in the registry.
#include "module7/module7.h"

#include "module7/qelt_adapter.h"
#include "module_pattern.h"

namespace {

constexpr VEK_FAMILY kFamily = {
    .Module = VEK_MODULE_QELT,
    .IsDeviceSupported = _VekQeltIsDeviceSupported,
    .GetMacType = _VekQeltGetMacTypeFromPci,
    .OnlyMacType = 0,
    .InitializeAdapter = _VekQeltInitializeAdapter,
    .Names = &VEK_QELT_NAME_TABLE,
};

}  // namespace

constinit const VEK_MODULE_ENTRY_POINTS _VekModule7 = [] {
    VEK_MODULE_ENTRY_POINTS entries = CommonEntryPoints<kFamily>();
    entries.IsDeviceInModuleList = entries.IsDeviceSupported;
    return entries;
}();
