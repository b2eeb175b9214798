// The 40 GbE module's entry in the registry.
#include "module5/module5.h"

#include <algorithm>

#include "module5/brenq_adapter.h"
#include "module_pattern.h"

namespace {

constexpr VEK_FAMILY kFamily = {
    .Module = VEK_MODULE_BRENQ,
    .IsDeviceSupported = _VekBrenqIsDeviceSupported,
    .GetMacType = _VekBrenqGetMacTypeFromPci,
    .OnlyMacType = 0,
    .InitializeAdapter = _VekBrenqInitializeAdapter,
    .Names = &VEK_BRENQ_NAME_TABLE,
};

constexpr uint16_t kOwnList[] = {
    VEK_DEVICE_R862_Q1, VEK_DEVICE_R862_Q2, VEK_DEVICE_R862_Q3, VEK_DEVICE_R863_P1,
    VEK_DEVICE_R863_P2, VEK_DEVICE_R863_P3, VEK_DEVICE_R863_P4, VEK_DEVICE_R863_P5,
    VEK_DEVICE_R863_T1, VEK_DEVICE_R863_T2,
};

bool IsInOwnList(VEK_DEVICE_LOCATION location) {
    return std::ranges::count(kOwnList, _VekGetRecordedDeviceId(location)) != 0;
}

}  // namespace

constinit const VEK_MODULE_ENTRY_POINTS _VekModule5 = [] {
    VEK_MODULE_ENTRY_POINTS entries = CommonEntryPoints<kFamily>();
    entries.IsDeviceInModuleList = IsInOwnList;
    return entries;
}();
