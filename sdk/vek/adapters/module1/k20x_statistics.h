// The controller's counters, which it dumps into DMA memory and clears, summed up in the private
// area.
#pragma once
#include "module1/k20x_adapter.h"

void _VekK20xFillStatisticsSlots(VEK_ADAPTER_FUNCTION_TABLE* table);

// And tells the controller. One that takes no command is no failure: it goes without counters until
// the adapter is reset.
VEK_STATUS _VekK20xAllocateStatisticsDump(VEK_ADAPTER_HANDLE handle);
void _VekK20xFreeStatisticsDump(VEK_ADAPTER_HANDLE handle);

// Takes 20 ms, and updates the sums also when it refuses `record`. A stopped adapter delivers its
// last sums with VEK_ADAPTER_START_REQUIRED.
VEK_STATUS _VekK20xGetAdapterStatistics(VEK_ADAPTER_HANDLE handle, void* record, uint32_t size);
VEK_STATUS _VekK20xClearAdapterStatistics(VEK_ADAPTER_HANDLE handle);
