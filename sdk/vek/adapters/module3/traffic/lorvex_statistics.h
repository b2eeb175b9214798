// The totals of a 10 GbE port's counters, which clear when they are read.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// `record` gets a VEK_LORVEX_STATISTICS; with less room nothing is read.
VEK_STATUS _VekV128GetAdapterStatistics(VEK_ADAPTER_HANDLE handle, void* record, uint32_t size);
// For the later generations, and for revision 0 of the first.
VEK_STATUS _VekLorvexGetAdapterStatistics(VEK_ADAPTER_HANDLE handle, void* record, uint32_t size);
VEK_STATUS _VekLorvexClearAdapterStatistics(VEK_ADAPTER_HANDLE handle);
