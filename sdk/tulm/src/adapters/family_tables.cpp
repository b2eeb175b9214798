#include "adapters/family_tables.h"

#include "tulm/status.h"
#include "vek/device.h"

namespace {

VEK_STATUS FillIfServed(uint32_t module, TULM_ADAPTER_OPERATION* fill,
                        const VEK_DEVICE_LOCATION& location, TULM_ADAPTER_NODE* adapter) {
    if (!_VekIsDeviceSupportedByModule(location, module)) return VEK_WRONG_MODULE_FOR_DEVICE;
    return fill(adapter);
}

VEK_STATUS _TulmSelectK30xFunctionTable(const VEK_DEVICE_LOCATION& location,
                                        TULM_ADAPTER_NODE* adapter) {
    return FillIfServed(VEK_MODULE_K30X, _TulmK30xInitializeFunctionTable, location, adapter);
}

VEK_STATUS _TulmSelectK20xFunctionTable(const VEK_DEVICE_LOCATION& location,
                                        TULM_ADAPTER_NODE* adapter) {
    return FillIfServed(VEK_MODULE_K20X, _TulmK20xInitializeFunctionTable, location, adapter);
}

VEK_STATUS _TulmSelectV12xFunctionTable(const VEK_DEVICE_LOCATION& location,
                                        TULM_ADAPTER_NODE* adapter) {
    return FillIfServed(VEK_MODULE_V12X, _TulmV12xInitializeFunctionTable, location, adapter);
}

VEK_STATUS _TulmSelectLorvexFunctionTable(const VEK_DEVICE_LOCATION& location,
                                          TULM_ADAPTER_NODE* adapter) {
    return FillIfServed(VEK_MODULE_LORVEX, _TulmLorvexInitializeFunctionTable, location, adapter);
}

VEK_STATUS _TulmSelectMoxelFunctionTable(const VEK_DEVICE_LOCATION& location,
                                         TULM_ADAPTER_NODE* adapter) {
    return FillIfServed(VEK_MODULE_MOXEL, _TulmMoxelInitializeFunctionTable, location, adapter);
}

VEK_STATUS _TulmSelectBrenqFunctionTable(const VEK_DEVICE_LOCATION& location,
                                         TULM_ADAPTER_NODE* adapter) {
    return FillIfServed(VEK_MODULE_BRENQ, _TulmBrenqInitializeFunctionTable, location, adapter);
}

VEK_STATUS _TulmSelectJorskFunctionTable(const VEK_DEVICE_LOCATION& location,
                                         TULM_ADAPTER_NODE* adapter) {
    return FillIfServed(VEK_MODULE_JORSK, _TulmJorskInitializeFunctionTable, location, adapter);
}

// One for each family that has diagnostics, by rising module number.
constexpr VEK_STATUS (*kSelectors[])(const VEK_DEVICE_LOCATION&, TULM_ADAPTER_NODE*) = {
    _TulmSelectK30xFunctionTable,   _TulmSelectK20xFunctionTable,  _TulmSelectV12xFunctionTable,
    _TulmSelectLorvexFunctionTable, _TulmSelectMoxelFunctionTable, _TulmSelectBrenqFunctionTable,
    _TulmSelectJorskFunctionTable,
};

}  // namespace

VEK_STATUS _TulmInitializeFunctionTable(VEK_DEVICE_LOCATION location, TULM_ADAPTER_NODE* adapter) {
    if (adapter == nullptr) return VEK_INVALID_PARAMETER;
    _TulmClearFunctionTable(adapter);
    for (auto* select : kSelectors) {
        if (select(location, adapter) == VEK_SUCCESS) return VEK_SUCCESS;
    }
    return _TulmMakeStatus(TULM_FUNCTION_TABLE_INIT_FAILED);
}

void _TulmClearFunctionTable(TULM_ADAPTER_NODE* adapter) {
    if (adapter != nullptr) adapter->Functions = {};
}
