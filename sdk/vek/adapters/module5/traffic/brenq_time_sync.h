// The port's IEEE 1588 clock, and the time stamps that it puts on event messages.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// Always 0, although the clock and its stamps work.
uint8_t _VekBrenqIsTimeSyncSupported(VEK_ADAPTER_HANDLE handle);
// Disabling also drops the stamps that wait.
VEK_STATUS _VekBrenqEnableTimeSync(VEK_ADAPTER_HANDLE handle, bool set_default, bool enable);

// Taking a stamp frees its latch for the next one. Without one: VEK_NO_TIMESTAMP, and 0.
VEK_STATUS _VekBrenqGetTxTimestamp(VEK_ADAPTER_HANDLE handle, uint64_t* timestamp);
VEK_STATUS _VekBrenqClearTxTimestamp(VEK_ADAPTER_HANDLE handle);
// Frees all four latches, and gives the stamp of the highest that held one.
VEK_STATUS _VekBrenqGetRxTimestamp(VEK_ADAPTER_HANDLE handle, uint64_t* timestamp);
VEK_STATUS _VekBrenqClearRxTimestamp(VEK_ADAPTER_HANDLE handle);

VEK_STATUS _VekBrenqGetSystemTime(VEK_ADAPTER_HANDLE handle, uint64_t* time);
VEK_STATUS _VekBrenqAdjustSystemTime(VEK_ADAPTER_HANDLE handle, int64_t offset);

// In spite of its name: sets the clock's increment from a period, which must lie within half of
// the configured one.
VEK_STATUS _VekBrenqSetSystemTime(VEK_ADAPTER_HANDLE handle, VEK_SCALED_TIME period);
// Changes the clock's rate by the ratio amount / divisor, at most to 1.5 times the configured one.
// A divisor of 0 does nothing.
VEK_STATUS _VekBrenqSetTimeIncrement(VEK_ADAPTER_HANDLE handle, uint64_t divisor, int64_t amount);
