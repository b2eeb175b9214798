// On which receive queue a packet lands: by its pool's address, its traffic class and its RSS hash.
// The tests leave the adapter stopped, with its first queues and neither classes nor pools.
#pragma once
#include <cstdint>

#include "tulm/diagnostics.h"

// The V128: a packet of class c to pool p arrives on queue p + 8 c.
TULM_FEATURE_TEST _TulmLorvexTestMultipleRxQueuesV128;

// From the V129 on: every pool has two queues, between which the hash chooses.
TULM_FEATURE_TEST _TulmLorvexTestMultipleRxQueues;

// The generic set-up and tests, after which the port has no receive address but its own.
VEK_STATUS _TulmLorvexSetupQuvixForTest(TULM_ADAPTER_NODE* adapter, uint32_t* addresses,
                                        uint32_t* pools, uint32_t* queues_per_pool, uint8_t* spread,
                                        bool enable);
TULM_HARDWARE_TEST _TulmLorvexTestRxFilters;
TULM_HARDWARE_TEST _TulmLorvexTestIov;

// From the V129 on: class c arrives on queue 16 c.
TULM_FEATURE_TEST _TulmLorvexTestDceArbiter;
