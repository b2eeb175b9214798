// Finding and changing the registers of a port's MAC and link, which the firmware guards.
#pragma once
#include <cstdint>

#include "module5/brenq_adapter.h"
#include "module5/brenq_register_access.h"
#include "vek/registers.h"

// The firmware sees the registers of all ports side by side; the window shows the function's own.
inline uint32_t _VekBrenqPortRegister(VEK_ADAPTER_HANDLE handle, uint32_t first) {
    return _VekBrenqBypassesFirmware(handle) ? first : first + 4 * _VekBrenqHw(handle)->port;
}

// Writes back what `change` makes of the register's value; nothing when it cannot be read.
template <typename Change>
VEK_STATUS _VekBrenqChangeGuardedRegister(VEK_ADAPTER_HANDLE handle, uint32_t offset,
                                          Change change) {
    uint32_t value = 0;
    const VEK_STATUS status = _VekBrenqReadRegisterViaAdminQ(handle, offset, &value);
    if (status != VEK_SUCCESS) return status;
    return _VekBrenqWriteRegisterViaAdminQ(handle, offset, change(value));
}

inline VEK_STATUS _VekBrenqSetGuardedField(VEK_ADAPTER_HANDLE handle, uint32_t offset,
                                           BIT_FIELD field, uint32_t bits) {
    return _VekBrenqChangeGuardedRegister(
        handle, offset, [&](uint32_t value) { return PutBits(value, field, bits); });
}
