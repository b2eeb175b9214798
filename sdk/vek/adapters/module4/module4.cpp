// The 10 GbE cluster-adapter module's entry in the registry.
#include "module4/module4.h"

#include "module4/moxel_adapter.h"
#include "module_pattern.h"

namespace {

// The family has one MAC type, which the recognition test sees as 0x40001, so OnlyMacType is given
// and GetMacType stays null.
constexpr VEK_FAMILY kFamily = {
    .Module = VEK_MODULE_MOXEL,
    .IsDeviceSupported = _VekMoxelIsDeviceSupported,
    .GetMacType = nullptr,
    .OnlyMacType = VekMakeMacType(VEK_MODULE_MOXEL, 1),
    .InitializeAdapter = _VekMoxelInitializeAdapter,
    .Names = &VEK_MOXEL_NAME_TABLE,
};

}  // namespace

// Built at compile time, so it does not depend on the order of static initialisation.
constinit const VEK_MODULE_ENTRY_POINTS _VekModule4 = CommonEntryPoints<kFamily>();
