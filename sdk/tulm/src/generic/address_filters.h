// The test of the exact address filters and the promiscuous modes, for unicast and multicast.
#pragma once
#include <cstdint>

#include "tulm/diagnostics.h"

// Overwrites receive addresses 0 to 5, the adapter's own among them, until the next reset. `stop`
// is not read.
TULM_HARDWARE_TEST _TulmGenericTestRxFilters;

// All addresses that it writes, for families without a table of them, which add a filter for each.
constexpr uint32_t TULM_FILTERED_ADDRESSES = 12;
void _TulmGetFilteredAddresses(const TULM_ADAPTER_NODE* adapter, uint8_t (*addresses)[6]);
