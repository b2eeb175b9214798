// The LEDs by which a person finds a port. Blinking returns when it is over, with the LEDs as they
// were; with 0 seconds or an interval of 0 it is over at once.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// All LEDs of the port that hang on the controller's pins.
VEK_STATUS _VekBrenqSetLed(VEK_ADAPTER_HANDLE handle, uint8_t on);
VEK_STATUS _VekBrenqBlinkLeds(VEK_ADAPTER_HANDLE handle, uint32_t seconds, uint32_t interval_ms);

// The LED of a copper PHY. Every failure is VEK_TIMEOUT.
VEK_STATUS _VekBrenqBlinkPhyLeds(VEK_ADAPTER_HANDLE handle, uint32_t seconds, uint32_t interval_ms);
