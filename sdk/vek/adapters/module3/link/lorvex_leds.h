// The LED by which a 10 GbE port is found.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

VEK_STATUS _VekLorvexSetLed(VEK_ADAPTER_HANDLE handle, uint8_t on);
// Toggles the LED every `interval_ms`; afterwards all LEDs show what they did before. The first
// failure is returned, and the blinking goes on.
VEK_STATUS _VekLorvexBlinkAdapterLeds(VEK_ADAPTER_HANDLE handle, uint32_t seconds,
                                      uint32_t interval_ms);
