// The tests of the circuit breaker, with which the management firmware of a chipset LAN or a K365
// cuts off traffic to and from chosen addresses.
#pragma once
#include "tulm/diagnostics.h"

// TULM_TEST_NOT_SUPPORTED without a breaker that is enabled. Leaves the adapter stopped, and
// whatever filters the breaker had cleared.
TULM_ADAPTER_OPERATION _TulmK30xTestCircuitBreaker;
// Leaves its last pattern in the registers. No slot holds it.
TULM_ADAPTER_OPERATION _TulmK365TestCircuitBreakerRegisters;
