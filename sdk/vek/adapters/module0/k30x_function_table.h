// Which operation a 1 GbE adapter gets in which slot.
#pragma once
#include <cstdint>

#include "vek/records.h"

// Needs the private area and the MAC index. Of `flags` only the ways to registers and flash and
// VEK_INIT_SHADOW_RAM count. A slot that it does not mention stays as it is.
void _VekK30xFillFunctionTable(VEK_ADAPTER_HANDLE handle, uint32_t flags);
