#include "module5/traffic/brenq_wake_up.h"

#include "adapter.h"
#include "module5/brenq_port_access.h"
#include "module5/hardware/brenq_port_registers.h"

namespace {

struct ENABLE {
    uint32_t Register;
    BIT_FIELD Field;
};

constexpr ENABLE kEnables[] = {
    {0xB8080, Bits(0, 0)},  // of the function's power management
    {0x6B200, Bits(5, 5)},  // of waking
    {0x6C800, Bits(0, 0)},  // of the port's filters
};

constexpr uint32_t WAKE_FILTERS = 0x6B400;
constexpr uint32_t kAllFilters = 0xB;

constexpr uint32_t WAKE_STATUS = 0x6B600;  // a written 1 clears
constexpr BIT_FIELD WAKE_STATUS_VALID = Bits(2, 2);
constexpr BIT_FIELD WAKE_STATUS_REASONS = Bits(1, 0);

uint32_t FiltersOfKind(uint32_t kind) {
    if (kind == BRENQ_WAKE_ON_ANYTHING) return kAllFilters;
    return kind == BRENQ_WAKE_ON_MAGIC_PACKET ? kind : BRENQ_WAKE_ON_LINK_CHANGE;
}

}  // namespace

VEK_STATUS _VekBrenqSetWakeUpFilter(VEK_ADAPTER_HANDLE handle, uint32_t kind) {
    for (const ENABLE& enable : kEnables) {
        const VEK_STATUS status =
            _VekBrenqSetGuardedField(handle, enable.Register, enable.Field, 1);
        if (status != VEK_SUCCESS) return status;
    }
    return _VekBrenqWriteRegisterViaAdminQ(handle, WAKE_FILTERS, FiltersOfKind(kind));
}

VEK_STATUS _VekBrenqClearWakeUpStatus(VEK_ADAPTER_HANDLE handle) {
    return _VekBrenqWriteRegisterViaAdminQ(handle, WAKE_STATUS, UINT32_MAX);
}

VEK_STATUS _VekBrenqGetWakeUpStatus(VEK_ADAPTER_HANDLE handle, uint32_t* reasons) {
    if (reasons == nullptr) return VEK_INVALID_PARAMETER;
    uint32_t state = 0;
    const VEK_STATUS status = VekReadMacRegister32(handle, WAKE_STATUS, &state);
    if (status != VEK_SUCCESS) return status;
    if (GetBits(state, WAKE_STATUS_VALID) != 0) *reasons |= GetBits(state, WAKE_STATUS_REASONS);
    return VEK_SUCCESS;
}
