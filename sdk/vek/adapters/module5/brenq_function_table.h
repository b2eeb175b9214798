// Which operation serves which slot of a 40 GbE adapter.
#pragma once
#include <cstdint>

#include "vek/records.h"

// Needs the private area, and may run again when more is known of the adapter. Of `init_flags`
// only the flag for registers through configuration space counts; all others are the adapter's.
void _VekBrenqFillFunctionTable(VEK_ADAPTER_HANDLE handle, uint32_t init_flags);
