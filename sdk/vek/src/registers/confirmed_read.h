// Readings on which it depends what is written, and where. A lost access gives 0 or all ones in
// place of an error; a lost command leaves the value of the one before.
#pragma once
#include <cstdint>
#include <optional>
#include <type_traits>

#include "vek/records.h"
#include "vek/status.h"

// Both call read(T*) until a reading counts. Its first failure is the result, and `unsteady` after
// eight readings in vain. *value changes only with VEK_SUCCESS.

// A reading counts when it is as the one before, or when `is_certain` says so of it alone.
template <typename T, typename Read>
VEK_STATUS _VekReadUntilAlike(T* value, VEK_STATUS unsteady, Read read,
                              std::type_identity_t<bool (*)(T)> is_certain = nullptr) {
    std::optional<T> last;
    for (uint32_t made = 0; made < 8; ++made) {
        T reading = 0;
        const VEK_STATUS status = read(&reading);
        if (status != VEK_SUCCESS) return status;
        if (reading == last || (is_certain != nullptr && is_certain(reading))) {
            *value = reading;
            return VEK_SUCCESS;
        }
        last = reading;
    }
    return unsteady;
}

// Only 0 and all ones have to come twice in a row.
template <typename T, typename Read>
VEK_STATUS _VekReadConfirmed(T* value, VEK_STATUS unsteady, Read read) {
    return _VekReadUntilAlike(value, unsteady, read, [](T reading) {
        return reading != 0 && reading != static_cast<T>(~T{0});
    });
}

// The latter for a register. A reading that reports a failure is none here, and is repeated. All
// ones are the register's, or the device has gone.
VEK_STATUS _VekReadConfirmedMacRegister32(VEK_ADAPTER_HANDLE handle, uint32_t offset,
                                          uint32_t* value);
