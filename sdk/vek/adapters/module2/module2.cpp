// The first-generation 10 GbE module's entry in the registry.
#include "module2/module2.h"

#include "module2/v12x_adapter.h"
#include "module_pattern.h"

namespace {

// One MAC type covers the family, so no function looks it up; its number 1 must stay equal to the
// PEXA_MAC_V120 stored on opening.
constexpr VEK_FAMILY kFamily = {
    .Module = VEK_MODULE_V12X,
    .IsDeviceSupported = _VekV12xIsDeviceSupported,
    .GetMacType = nullptr,
    .OnlyMacType = VekMakeMacType(VEK_MODULE_V12X, 1),
    .InitializeAdapter = _VekV12xInitializeAdapter,
    .Names = &VEK_V12X_NAME_TABLE,
};

}  // namespace

constinit const VEK_MODULE_ENTRY_POINTS _VekModule2 = CommonEntryPoints<kFamily>();
