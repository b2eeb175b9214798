// The running totals of a 1 GbE adapter's counters, which clear when they are read.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// The places in VEK_K30X_STATISTICS that the diagnostics read.
constexpr uint8_t K30X_CRC_ERRORS = 0;
constexpr uint8_t K30X_MISSED_FRAMES = 4;
constexpr uint8_t K30X_GOOD_FRAMES_RECEIVED = 26;
constexpr uint8_t K30X_ALL_BYTES_RECEIVED = 40;
constexpr uint8_t K30X_ALL_BYTES_SENT = 41;
constexpr uint8_t K30X_ALL_FRAMES_SENT = 43;

// `record` is a VEK_K30X_STATISTICS. The totals advance even when it is missing or too small.
VEK_STATUS _VekK30xGetAdapterStatistics(VEK_ADAPTER_HANDLE handle, void* record, uint32_t size);
VEK_STATUS _VekK30xClearAdapterStatistics(VEK_ADAPTER_HANDLE handle);
// Brings only the totals of all frames sent, or received, up to date.
VEK_STATUS _VekK30xGetAdapterStatisticsEx(VEK_ADAPTER_HANDLE handle, uint8_t transmit,
                                          uint8_t receive);
// The total of CRC and alignment errors.
uint32_t _VekK30xGetHwStatFailures(VEK_ADAPTER_HANDLE handle);
