// Single EEPROM words at offsets that were computed from the EEPROM's own pointers.
// An offset beyond 16 bits gives LORVEX_FAIL_EEPROM; it does not wrap round to the first words.
#pragma once
#include <cstdint>

#include "module3/hardware/lorvex_api.h"
#include "vek/os.h"

constexpr bool lorvex_is_pointer_unset(uint16_t pointer) {
    return pointer == 0 || pointer == 0xFFFF;
}

// *value changes only after a success.
inline lorvex_status lorvex_read_word(lorvex_hw* hw, uint64_t offset, uint16_t* value) {
    if (offset > UINT16_MAX) return LORVEX_FAIL_EEPROM;
    uint16_t word = 0;
    const lorvex_status status = lorvex_read_eeprom(hw, offset, &word);
    if (status == LORVEX_SUCCESS) *value = word;
    return status;
}

// The same, with a message of the calling function after a failure.
inline lorvex_status lorvex_read_word_traced(lorvex_hw* hw, uint32_t offset, uint16_t* value,
                                             const char* function = __builtin_FUNCTION()) {
    return VekTraceFailure(lorvex_read_word(hw, offset, value), VEK_TRACE_HARDWARE_CODE,
                           "%s: eeprom read at offset %d failed\n", function, offset);
}

inline lorvex_status lorvex_write_word(lorvex_hw* hw, uint64_t offset, uint16_t value) {
    return offset > UINT16_MAX ? LORVEX_FAIL_EEPROM : lorvex_write_eeprom(hw, offset, value);
}
