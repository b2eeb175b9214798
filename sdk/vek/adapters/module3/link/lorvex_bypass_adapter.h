// The controller on a bypass adapter, which can connect its two ports with each other: its control
// fields, its watchdog and its event log. What settings and time codes mean is the controller's.
// A setter answers VEK_INVALID_PARAMETER for every failure. Outputs change only after a success.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

bool _VekLorvexIsBypassDevice(uint16_t device_id);
// For the opening of every adapter; only function 1 of a bypass adapter records anything.
void _VekLorvexInitBypassPinMap(VEK_ADAPTER_HANDLE handle);

// Fields 0 to 5, settings 0 to 4. Settings 0 and 4 are one: field 0 reads it as 0, the others as 4.
VEK_STATUS _VekLorvexSetBypassField(VEK_ADAPTER_HANDLE handle, uint32_t field, uint32_t setting);
VEK_STATUS _VekLorvexGetBypassField(VEK_ADAPTER_HANDLE handle, uint32_t field, uint32_t* setting);

// Time codes 0 to 7.
VEK_STATUS _VekLorvexSetBypassWatchdogTimeout(VEK_ADAPTER_HANDLE handle, uint32_t code);
VEK_STATUS _VekLorvexSetBypassWatchdog(VEK_ADAPTER_HANDLE handle, uint8_t enable);
VEK_STATUS _VekLorvexGetBypassWatchdog(VEK_ADAPTER_HANDLE handle, uint8_t* enabled, uint32_t* code);

// The newest 43 entries at most, which takes 2 s for each.
VEK_STATUS _VekLorvexClearBypassLog(VEK_ADAPTER_HANDLE handle);
