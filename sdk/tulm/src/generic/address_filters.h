// The test of the exact address filters and the promiscuous modes, for unicast and multicast.
#pragma once
#include "tulm/diagnostics.h"

// Overwrites receive addresses 0 to 5, the adapter's own among them, until the next reset. `stop`
// is not read.
TULM_HARDWARE_TEST _TulmGenericTestRxFilters;
