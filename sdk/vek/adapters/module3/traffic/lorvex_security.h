// The LinkSec and IPsec engines, from the V129 on, set up from the adapter's two configurations.
// Without an engine, enabling gives VEK_FEATURE_NOT_SUPPORTED and disabling succeeds.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// The test key in both directions, and the port's own address as the peer's.
VEK_STATUS _VekLorvexSetLinkSecDefaults(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekLorvexSetupLinkSec(VEK_ADAPTER_HANDLE handle, uint8_t load_defaults, uint8_t enable);

// Takes every association that has a key, and reports the first that found no room. An association
// that has been removed leaves an empty entry in the adapter's table.
VEK_STATUS _VekLorvexSetupIpSec(VEK_ADAPTER_HANDLE handle, uint8_t load_defaults, uint8_t enable);
VEK_STATUS _VekLorvexEnableIpSecEngines(VEK_ADAPTER_HANDLE handle, uint8_t transmit,
                                        uint8_t receive);
uint32_t _VekLorvexGetMaxIpSecSaCount(VEK_ADAPTER_HANDLE handle);
// Up to the last association that has not been removed, and one empty entry behind it.
uint32_t _VekLorvexGetUsedIpSecSaCount(VEK_ADAPTER_HANDLE handle);
