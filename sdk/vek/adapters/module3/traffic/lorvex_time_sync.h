// The IEEE 1588 clock of a port, from the V129 on, and the stamps of the frames that it latches.
// A latch holds one stamp until that is read or cleared; an empty one gives VEK_NO_TIMESTAMP and 0.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

VEK_STATUS _VekLorvexSetDefaultTimeSyncConfiguration(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekLorvexEnableTimeSync(VEK_ADAPTER_HANDLE handle, uint8_t load_defaults,
                                    uint8_t enable);

// ---- The clock

// Makes the time count in units of `period`. One that is 0 or longer than a tick is replaced by the
// tick, in the adapter's configuration too.
VEK_STATUS _VekLorvexSetupTimeIncrement(VEK_ADAPTER_HANDLE handle, VEK_SCALED_TIME period);
// Changes the rate by correction / reference.
VEK_STATUS _VekLorvexSetTimeIncrement(VEK_ADAPTER_HANDLE handle, uint64_t reference,
                                      int64_t correction);
VEK_STATUS _VekLorvexGetSystemTime(VEK_ADAPTER_HANDLE handle, uint64_t* time);
VEK_STATUS _VekLorvexWriteSystemTime(VEK_ADAPTER_HANDLE handle, uint64_t time);
VEK_STATUS _VekLorvexAdjustSystemTime(VEK_ADAPTER_HANDLE handle, int64_t delta);

// ---- Stamps

VEK_STATUS _VekLorvexGetTxTimestamp(VEK_ADAPTER_HANDLE handle, uint64_t* timestamp);
VEK_STATUS _VekLorvexGetRxTimestamp(VEK_ADAPTER_HANDLE handle, uint64_t* timestamp);
VEK_STATUS _VekLorvexClearTxTimestamp(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekLorvexClearRxTimestamp(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekLorvexGetRxTimestampSequenceId(VEK_ADAPTER_HANDLE handle, uint16_t* sequence_id);
// Takes both stamps; VEK_REGISTER_TEST_FAILED unless both were there and not 0.
VEK_STATUS _VekLorvexGetTimestamps(VEK_ADAPTER_HANDLE handle);
