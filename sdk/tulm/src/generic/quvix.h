// The test of receive pools: a packet to a pool's address arrives on that pool's queue.
#pragma once
#include <cstdint>

#include "tulm/diagnostics.h"

struct TULM_POOL_LAYOUT {
    uint32_t QueueOf(uint32_t pool) const { return Spread ? pool * QueuesPerPool : pool; }

    uint32_t Addresses = 0;
    uint32_t Pools = 0;
    uint32_t QueuesPerPool = 0;
    uint8_t Spread = 0;
};

// Gives `count` pools an address each, derived from `base` (null: the adapter's own), and a queue.
// Without `enable` it frees the receive queues; the addresses stay in the adapter.
VEK_STATUS _TulmSetupMultipleReceiveQueues(TULM_ADAPTER_NODE* adapter, const uint8_t* base,
                                           uint32_t count, bool enable);

// One pool for each receive address. Without `enable` it reads *addresses and sets nothing.
VEK_STATUS _TulmGenericSetupQuvixForTest(TULM_ADAPTER_NODE* adapter, uint32_t* addresses,
                                         uint32_t* pools, uint32_t* queues_per_pool,
                                         uint8_t* spread, bool enable);

TULM_FEATURE_TEST _TulmGenericTestQuvix;
