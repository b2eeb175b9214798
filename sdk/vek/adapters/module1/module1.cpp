// The 100 Mb module's entry in the registry.
#include "module1/module1.h"

#include "module1/k20x_adapter.h"
#include "module_pattern.h"

namespace {

constexpr VEK_FAMILY kFamily = {
    .Module = VEK_MODULE_K20X,
    .IsDeviceSupported = _VekK20xIsDeviceSupported,
    .GetMacType = _VekK20xGetMacTypeFromPci,
    .OnlyMacType = 0,
    .InitializeAdapter = VekK20xInitializeAdapter,
    .Names = &VEK_K20X_NAME_TABLE,
};

constexpr VEK_MAC_TYPE kInChipset = VekMakeMacType(VEK_MODULE_K20X, 0x11);

}  // namespace

VEK_MAC_TYPE _VekK20xGetMacTypeFromPci(const PCI_DEVICE* header) {
    VEK_K20X_DEVICE_ENTRY row = {};
    _VekK20xLookupDeviceId(header->DeviceId, &row);
    return row.Generation != 0 ? kInChipset : VekMakeMacType(VEK_MODULE_K20X, header->RevisionId);
}

constinit const VEK_MODULE_ENTRY_POINTS _VekModule1 = CommonEntryPoints<kFamily>();
