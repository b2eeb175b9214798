// Reads a register on which it depends what is written, and where.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// A lost access gives 0 or all ones in place of an error, and a register may really hold either. So
// these two count only when two readings in a row agree; one that reports a failure is no reading.
// *value changes only with VEK_SUCCESS; all ones are then the register's, or the device has gone.
VEK_STATUS _VekReadConfirmedMacRegister32(VEK_ADAPTER_HANDLE handle, uint32_t offset,
                                          uint32_t* value);
