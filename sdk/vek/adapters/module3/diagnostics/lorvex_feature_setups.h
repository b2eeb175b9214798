// What the 10 GbE family sets up before a generic test runs: coalescing, a loopback, filters.
#pragma once
#include "tulm/diagnostics.h"

// The transmit test with DMA coalescing, which stays on. TULM_TRANSMIT_FAILURE when the ring stays
// full for a second; that is not noticed while the adapter has a progress callback of the caller's.
TULM_ADAPTER_OPERATION _TulmLorvexTestDmac;

// From the V345 on. Without `settings` the generic test runs in the PHY's loopback.
TULM_FEATURE_TEST _TulmLorvexTestTimeSync;

// Fills and stores every five-tuple filter; the caller has allocated and cleared their table.
VEK_STATUS _TulmLorvexSetupFiveTupleFilters(TULM_ADAPTER_NODE* adapter,
                                            VEK_FIVE_TUPLE_CONFIGURATION* configuration);

// One flow filter for tunnelled frames, in place of all others; the parameters' offloads become
// the one that programs it. VEK_NOT_IMPLEMENTED without flow filters.
TULM_TUNNEL_FILTER_SETUP _TulmLorvexConfigureFiltersForTunneledPackets;
