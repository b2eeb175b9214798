// The sideband (MVRX) of the second generation: registers of other units on the same chip.
// There are 8 destinations with 65,536 registers each, for even and for odd ports.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// *value changes only on success.
VEK_STATUS _VekBrenqReadSbMvrxRegister(VEK_ADAPTER_HANDLE handle, uint32_t reg,
                                       uint32_t destination, uint32_t* value);
VEK_STATUS _VekBrenqWriteSbMvrxRegister(VEK_ADAPTER_HANDLE handle, uint32_t reg,
                                        uint32_t destination, uint32_t value);

// Waits up to 10 ms for the sideband to be idle. *command is its command register by then.
VEK_STATUS _VekBrenqWaitForSbMvrx(VEK_ADAPTER_HANDLE handle, uint32_t* command);
