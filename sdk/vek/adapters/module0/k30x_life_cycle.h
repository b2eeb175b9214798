// Starting, stopping and resetting an open 1 GbE adapter. The hardware's failures are passed over
// throughout; only a start without its rings fails.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

VEK_STATUS _VekK30xStartAdapter(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekK30xStopAdapter(VEK_ADAPTER_HANDLE handle);  // takes 500 ms
// Back to the default link settings and offloads, and started.
VEK_STATUS _VekK30xResetAdapter(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekK30xSkipReset(VEK_ADAPTER_HANDLE handle);
// 1 unmasks all, 0 masks all, any other value does nothing.
VEK_STATUS _VekK30xSetInterrupts(VEK_ADAPTER_HANDLE handle, uint8_t enable);

// ---- Their steps; the caller has validated the handle

// Once after the opening, and once after each reset of the adapter. Always true.
bool _VekK30xInitHardware(VEK_ADAPTER_HANDLE handle);

constexpr uint8_t K30X_RESET_AT_START = 0;    // reloads the NVM unless the hardware is initialised
constexpr uint8_t K30X_RESET_AT_RELEASE = 1;  // reloads it always
VEK_STATUS _VekK30xPerformHardwareReset(VEK_ADAPTER_HANDLE handle, uint8_t mode);

// Tells the firmware whether a driver owns the port; only 1 says that one does.
VEK_STATUS _VekK30xSetDriverLoaded(VEK_ADAPTER_HANDLE handle, uint8_t loaded);
VEK_STATUS _VekK30xApplyStartTimeSettings(VEK_ADAPTER_HANDLE handle);
