// The firmware's lists of what the device and the function can do.
#pragma once
#include <cstdint>

#include "module7/hardware/qelt_hw.h"

constexpr uint32_t QELT_CAPABILITY_BYTES = 32;

// `buffer` holds `count` elements; `kind` is the opcode that listed them, and chooses the record.
// What the list does not name stays as it was.
void qelt_parse_capability_list(qelt_hw* hw, const void* buffer, uint32_t count, uint16_t kind);
