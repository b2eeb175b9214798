// The filter tests of the 40 GbE family, and what the generic tests of filters and offloads ask of
// the family.
#pragma once
#include <cstdint>

#include "tulm/diagnostics.h"

// Both stop the adapter. The first leaves its loopback on, the second leaves it promiscuous.
TULM_FEATURE_TEST _TulmBrenqTestWakeUpFilters;
TULM_FEATURE_TEST _TulmBrenqTestPortVlan;

// The generic tests, which leave the port's own filters as they were.
TULM_FEATURE_TEST _TulmBrenqTestVlan;
TULM_HARDWARE_TEST _TulmBrenqTestRxFilters;

// Ten addresses, each to the receive queue of its number. A failed set-up leaves no filter.
VEK_STATUS _TulmBrenqSetupQuvixForTest(TULM_ADAPTER_NODE* adapter, uint32_t* addresses,
                                       uint32_t* pools, uint32_t* queues_per_pool, uint8_t* spread,
                                       bool enable);

// They add and remove a filter that sends tunnelled broadcasts to queue 1, whatever `queue` says.
TULM_TUNNEL_FILTER_SETUP _TulmBrenqConfigureFiltersForTunneledPackets,
    _TulmBrenqConfigureFiltersForTunneledPacketsEx;

VEK_STATUS _TulmBrenqCheckReceiveChecksumOffload(TULM_ADAPTER_NODE* adapter,
                                                 TULM_TXRX_PARAMETERS* parameters,
                                                 TULM_STOP_WORD* stop, bool* good);
VEK_STATUS _TulmBrenqCheckSctpCrcOffload(TULM_ADAPTER_NODE* adapter, const uint32_t* descriptor,
                                         uint32_t expected_crc, const uint8_t* frame, bool damaged);

// Both answer VEK_NOT_IMPLEMENTED.
TULM_FEATURE_TEST _TulmBrenqTestMultipleRxQueues;
TULM_ADAPTER_OPERATION _TulmBrenqNotImplemented;
