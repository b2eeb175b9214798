// The switch module's entry in the registry.
#include "module6/module6.h"

#include "module6/jorsk_adapter.h"
#include "module_pattern.h"

namespace {

constexpr VEK_FAMILY kFamily = {
    .Module = VEK_MODULE_JORSK,
    .IsDeviceSupported = _VekJorskIsDeviceSupported,
    .GetMacType = _VekJorskGetMacTypeFromPci,
    .OnlyMacType = 0,
    .InitializeAdapter = _VekJorskInitializeAdapter,
    .Names = &VEK_JORSK_NAME_TABLE,
};

}  // namespace

constinit const VEK_MODULE_ENTRY_POINTS _VekModule6 = CommonEntryPoints<kFamily>();
