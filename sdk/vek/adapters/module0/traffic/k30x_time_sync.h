// The IEEE 1588 clock of a 1 GbE controller, and the time stamps of its frames.
// From the K461 on a time has seconds in its high half and nanoseconds in its low one.
// The caller has validated the handle.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

VEK_STATUS _VekK30xSetDefaultTimeSyncConfiguration(VEK_ADAPTER_HANDLE handle);
// `reset` 1 goes back to the default configuration first.
VEK_STATUS _VekK30xSetupTimeSync(VEK_ADAPTER_HANDLE handle, uint8_t reset, uint8_t enable);

// ---- The clock; "fine" is the one from the K330 on

// Makes the clock count in units of `period`. Where it cannot, the adapter's configuration gets the
// unit that it counts in.
VEK_STATUS _VekK30xSetSystemTimeIncrement(VEK_ADAPTER_HANDLE handle, VEK_SCALED_TIME period);
VEK_STATUS _VekK30xSetSystemTimeIncrementFine(VEK_ADAPTER_HANDLE handle, VEK_SCALED_TIME period);
// Changes the rate by drift / interval, as far as the increment's field allows.
VEK_STATUS _VekK30xAdjustTimeIncrement(VEK_ADAPTER_HANDLE handle, uint64_t interval, int64_t drift);
VEK_STATUS _VekK30xAdjustTimeIncrementFine(VEK_ADAPTER_HANDLE handle, uint64_t interval,
                                           int64_t drift);

VEK_STATUS _VekK30xGetSystemTime(VEK_ADAPTER_HANDLE handle, uint64_t* time);
VEK_STATUS _VekK30xSetSystemTimeRegisters(VEK_ADAPTER_HANDLE handle, uint64_t time);
VEK_STATUS _VekK30xAdjustSystemTime(VEK_ADAPTER_HANDLE handle, int64_t offset);
VEK_STATUS _VekK461AdjustSystemTime(VEK_ADAPTER_HANDLE handle, int64_t offset);

// ---- The pin that toggles when the clock reaches the target time

VEK_STATUS _VekK30xResetTargetTime(VEK_ADAPTER_HANDLE handle, uint8_t use_pin);
// Arms the next multiple of the configuration's ClockOutDelay, unless one is waiting.
VEK_STATUS _VekK30xDumpTimeSyncState(VEK_ADAPTER_HANDLE handle);

// ---- Stamps. One blocks the next of its direction until it is taken or cleared.

// VEK_NO_TIMESTAMP, and a stamp of 0, when none is waiting.
VEK_STATUS _VekK30xGetTxTimestamp(VEK_ADAPTER_HANDLE handle, uint64_t* timestamp);
VEK_STATUS _VekK30xGetRxTimestamp(VEK_ADAPTER_HANDLE handle, uint64_t* timestamp);
VEK_STATUS _VekK30xClearTxTimestamp(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekK30xClearRxTimestamp(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekK30xGetRxTimestampSequenceId(VEK_ADAPTER_HANDLE handle, uint16_t* sequence_id);
// Checks that both directions have a stamp, and takes the two.
VEK_STATUS _VekK30xGetTimestamps(VEK_ADAPTER_HANDLE handle);
