// Counts made from the hardware's free-running counters. A queue may pass to another function at
// any time, so a difference is added only while the owner is the one of the last update: the first
// update after a rebind adds nothing.
#pragma once
#include <cstdint>

#include "module6/hardware/jorsk_hw.h"

struct jorsk_counter32 {
    uint64_t count;
    uint32_t base;   // the register at the last update
    uint32_t owner;  // 0: unbound; else bit 31 and the owner's field as it lies in its register
};

struct jorsk_counter48 {
    uint64_t count;
    uint32_t base_low;
    uint32_t base_high;
};

// The owner of a direction is kept with its packets.
struct jorsk_queue_stats {
    jorsk_counter48 tx_bytes;
    jorsk_counter32 tx_packets;
    jorsk_counter48 rx_bytes;
    jorsk_counter32 rx_packets;
    jorsk_counter32 rx_third;
};

constexpr uint32_t JORSK_GLOBAL_COUNTER_COUNT = 8;

// Callers of the library get a copy of it, so its places are fixed.
struct jorsk_hw_stats {
    jorsk_counter32 global[JORSK_GLOBAL_COUNTER_COUNT];  // the first one's owner serves for all
    jorsk_queue_stats queues[128];
};
static_assert(sizeof(jorsk_hw_stats) == 10368);

// Both give the difference from the counter's base.
uint32_t jorsk_read_hw_stats_32b(jorsk_hw* hw, uint32_t reg, jorsk_counter32* counter);
uint64_t jorsk_read_hw_stats_48b(jorsk_hw* hw, uint32_t low_reg, const jorsk_counter48* counter);
void jorsk_update_hw_base_48b(jorsk_hw* hw, jorsk_counter48* counter, uint64_t difference);

void jorsk_update_hw_stats_tx_q(jorsk_hw* hw, jorsk_queue_stats* stats, uint32_t queue);
void jorsk_update_hw_stats_rx_q(jorsk_hw* hw, jorsk_queue_stats* stats, uint32_t queue);
// Record i counts for queue first + i.
void jorsk_update_hw_stats_q(jorsk_hw* hw, jorsk_queue_stats* stats, uint32_t first,
                             uint32_t count);
void jorsk_unbind_queue_stats(jorsk_hw* hw, jorsk_queue_stats* stats, uint32_t first,
                              uint32_t count);

void jorsk_update_hw_stats_pf(jorsk_hw* hw, jorsk_hw_stats* stats);
void jorsk_rebind_hw_stats_pf(jorsk_hw* hw, jorsk_hw_stats* stats);
void jorsk_update_hw_stats_vf(jorsk_hw* hw, jorsk_hw_stats* stats);
void jorsk_rebind_hw_stats_vf(jorsk_hw* hw, jorsk_hw_stats* stats);
