// The counters of the port and of the main VSI. The hardware's run freely; the adapter keeps what
// they have counted since the last clearing, in VEK_BRENQ_ADAPTER_INTERFACE::Statistics.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// `record` receives BRENQ_STATISTICS_COUNT counters of 64 bits, all of them fresh.
VEK_STATUS _VekBrenqGetAdapterStatistics(VEK_ADAPTER_HANDLE handle, void* record, uint32_t size);
// Refreshes the traffic counters of each direction whose flag is 1, also those of a Qlx PHY.
VEK_STATUS _VekBrenqGetAdapterStatisticsEx(VEK_ADAPTER_HANDLE handle, uint8_t transmit,
                                           uint8_t receive);
VEK_STATUS _VekBrenqClearAdapterStatistics(VEK_ADAPTER_HANDLE handle);
// The frames that arrived damaged since the last clearing.
uint32_t _VekBrenqGetHwStatFailures(VEK_ADAPTER_HANDLE handle);

// `high` is 0 for a counter of one register, which wraps at 32 bits.
void _VekBrenqUpdateStatisticsCounter(VEK_ADAPTER_HANDLE handle, uint32_t low, uint32_t high,
                                      uint64_t* counter, uint64_t base);
