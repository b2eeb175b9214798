// LinkSec and IPsec of a 1 GbE controller, programmed from the adapter's two configurations.
// Keys never appear in the trace. The caller has validated the handle.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// With the library's test key, which protects nothing.
VEK_STATUS _VekK30xSetDefaultLinkSecConfiguration(VEK_ADAPTER_HANDLE handle);

// For both: `reset` 1 goes back to the default configuration first. `enable` 1 does nothing when
// the configuration is external; values above 1 never do anything.
VEK_STATUS _VekK30xSetupLinkSec(VEK_ADAPTER_HANDLE handle, uint8_t reset, uint8_t enable);
// The K366 alone has it. The first association without a key ends the list. One that is to be
// removed loses key and salt, and stays in the list as a gap. VEK_INVALID_PARAMETER when the
// controller does not hold it, VEK_TIMEOUT when the table stays busy; those before it are done.
VEK_STATUS _VekK30xSetupIpSec(VEK_ADAPTER_HANDLE handle, uint8_t reset, uint8_t enable);

VEK_STATUS _VekK30xSetIpSecEnable(VEK_ADAPTER_HANDLE handle, uint8_t transmit, uint8_t receive);
uint32_t _VekK30xGetUsedIpSecSaCount(VEK_ADAPTER_HANDLE handle);
uint32_t _VekK30xGetMaxIpSecSaCount(VEK_ADAPTER_HANDLE handle);
