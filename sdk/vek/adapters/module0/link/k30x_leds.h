// The LEDs of a 1 GbE port. The caller has validated the handle.
// The two that blink return when it is over, with the LEDs as they were.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

VEK_STATUS _VekK30xSetLed(VEK_ADAPTER_HANDLE handle, uint8_t on);
// Sets the NVM up for an adapter that was opened without it. A controller that blinks by itself
// keeps its own pace. VEK_INVALID_PARAMETER when either number is 0.
VEK_STATUS _VekK30xBlinkAdapterLeds(VEK_ADAPTER_HANDLE handle, uint32_t seconds,
                                    uint32_t interval_ms);
// The four LEDs count through their 16 patterns once in each interval, of at least 1.6 seconds, and
// do so at least three times. A K476 switches its one LED instead.
VEK_STATUS _VekK30xBlinkPortLeds(VEK_ADAPTER_HANDLE handle, uint32_t seconds, uint32_t interval_ms);
