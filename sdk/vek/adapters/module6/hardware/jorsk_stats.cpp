/*
 * Turns free-running hardware registers into 64-bit counts for a function's queues and, for a
 * physical function, for the global counters too. An update reads a group of registers through
 * ReadUnderOneOwner, which repeats until the owner holds still, and gets the differences from the
 * stored bases. Advance then moves each base by its difference, but adds to the count only if the
 * owner matches the stored one. The rebind functions clear the owners first, so their update sets
 * new bases and keeps the counts. The caller's records hold all the state between calls.
 */
#include "module6/hardware/jorsk_stats.h"

#include "module6/hardware/jorsk_osdep.h"

namespace {

// Keeps a bound owner apart from 0 even when its field is 0.
constexpr uint32_t kBound = 0x8000'0000;
constexpr BIT_FIELD COUNTER_48 = Bits(47, 0);

// Runs `read_counters` until the owner is the same before and after it, and gives that owner.
template <typename Read>
uint32_t ReadUnderOneOwner(jorsk_hw* hw, uint32_t reg, BIT_FIELD field, Read read_counters) {
    uint32_t after = GetBits(jorsk_read(hw, reg), field);
    uint32_t before;
    do {
        before = after;
        // This may run more than once, so it must set its results afresh and leave the counts and
        // bases alone.
        read_counters();
        after = GetBits(jorsk_read(hw, reg), field);
    } while (after != before);
    return PutBits(kBound, field, after);
}

void Advance(jorsk_counter32* counter, uint32_t difference, bool counts) {
    if (counts) counter->count += difference;
    counter->base += difference;
}

void Advance(jorsk_hw* hw, jorsk_counter48* counter, uint64_t difference, bool counts) {
    if (counts) counter->count += difference;
    jorsk_update_hw_base_48b(hw, counter, difference);
}

}  // namespace

uint32_t jorsk_read_hw_stats_32b(jorsk_hw* hw, uint32_t reg, jorsk_counter32* counter) {
    VekTraceEntry();
    // Unsigned arithmetic carries over a wrap: register 0x10 and base 0xFFFFFFF0 give 0x20.
    const uint32_t difference = jorsk_read(hw, reg) - counter->base;
    // Without a register base the value read means nothing. Owner 0 matches no bound owner, so the
    // update that called this adds nothing to the count.
    if (hw->register_base == nullptr) counter->owner = 0;
    return difference;
}

uint64_t jorsk_read_hw_stats_48b(jorsk_hw* hw, uint32_t low_reg, const jorsk_counter48* counter) {
    VekTraceEntry();
    uint32_t high = jorsk_read(hw, low_reg + 1);
    uint32_t low;
    uint32_t high_before;
    // The halves are separate reads. If the low one wraps between them, the high one changes and
    // the pair is read again.
    do {
        high_before = high;
        low = jorsk_read(hw, low_reg);
        high = jorsk_read(hw, low_reg + 1);
    } while (high != high_before);
    const uint64_t upper = uint64_t{high - counter->base_high} << 32;
    // The mask drops what a wrap leaves above bit 47: from base 0xFFFF:FFFFFFF0 to register
    // 0:00000010 the result is 0x20.
    return GetBits(upper + low - counter->base_low, COUNTER_48);
}

void jorsk_update_hw_base_48b(jorsk_hw* hw, jorsk_counter48* counter, uint64_t difference) {
    VekTraceEntry();
    const uint64_t sum = counter->base_low + difference;
    counter->base_low = static_cast<uint32_t>(sum);
    // The high half may grow past 16 bits, as from 0xFFFF to 0x10000 after such a wrap; the mask
    // of the next read removes the excess.
    counter->base_high += static_cast<uint32_t>(sum >> 32);
}

void jorsk_update_hw_stats_tx_q(jorsk_hw* hw, jorsk_queue_stats* stats, uint32_t queue) {
    VekTraceEntry();
    uint32_t packets = 0;
    uint64_t bytes = 0;
    const uint32_t owner =
        ReadUnderOneOwner(hw, JORSK_TX_ASSIGNMENT(queue), JORSK_TX_ASSIGNMENT_OWNER, [&] {
            packets = jorsk_read_hw_stats_32b(hw, JORSK_TX_PACKETS(queue), &stats->tx_packets);
            // A repeated round that finds no packets must not keep the bytes of the round before.
            bytes = 0;
            if (packets == 0) return;
            bytes = jorsk_read_hw_stats_48b(hw, JORSK_TX_BYTES(queue), &stats->tx_bytes);
        });
    // Compared after the reads, since these may have cleared the stored owner.
    const bool counts = stats->tx_packets.owner == owner;
    Advance(&stats->tx_packets, packets, counts);
    Advance(hw, &stats->tx_bytes, bytes, counts);
    stats->tx_packets.owner = owner;
}

void jorsk_update_hw_stats_rx_q(jorsk_hw* hw, jorsk_queue_stats* stats, uint32_t queue) {
    VekTraceEntry();
    uint32_t third = 0;
    uint32_t packets = 0;
    uint64_t bytes = 0;
    const uint32_t owner =
        ReadUnderOneOwner(hw, JORSK_RX_CONTROL(queue), JORSK_RX_CONTROL_OWNER, [&] {
            third = jorsk_read_hw_stats_32b(hw, JORSK_RX_THIRD_COUNTER(queue), &stats->rx_third);
            packets = jorsk_read_hw_stats_32b(hw, JORSK_RX_PACKETS(queue), &stats->rx_packets);
            bytes = 0;
            if (packets == 0) return;
            bytes = jorsk_read_hw_stats_48b(hw, JORSK_RX_BYTES(queue), &stats->rx_bytes);
        });
    const bool counts = stats->rx_packets.owner == owner;
    Advance(&stats->rx_third, third, counts);
    Advance(&stats->rx_packets, packets, counts);
    Advance(hw, &stats->rx_bytes, bytes, counts);
    stats->rx_packets.owner = owner;
}

void jorsk_update_hw_stats_q(jorsk_hw* hw, jorsk_queue_stats* stats, uint32_t first,
                             uint32_t count) {
    VekTraceEntry();
    for (uint32_t i = 0; i < count; ++i) {
        jorsk_update_hw_stats_tx_q(hw, &stats[i], first + i);
        jorsk_update_hw_stats_rx_q(hw, &stats[i], first + i);
    }
}

void jorsk_unbind_queue_stats(jorsk_hw* hw, jorsk_queue_stats* stats, uint32_t first,
                              uint32_t count) {
    VekTraceEntry();
    for (uint32_t i = 0; i < count; ++i) stats[i].tx_packets.owner = stats[i].rx_packets.owner = 0;
}

void jorsk_update_hw_stats_pf(jorsk_hw* hw, jorsk_hw_stats* stats) {
    VekTraceEntry();
    uint32_t differences[JORSK_GLOBAL_COUNTER_COUNT] = {};
    // The owner of queue 0 stands for all global counters, which are read as one group.
    const uint32_t owner =
        ReadUnderOneOwner(hw, JORSK_TX_ASSIGNMENT(0), JORSK_TX_ASSIGNMENT_OWNER, [&] {
            for (uint32_t i = 0; i < JORSK_GLOBAL_COUNTER_COUNT; ++i) {
                differences[i] =
                    jorsk_read_hw_stats_32b(hw, JORSK_GLOBAL_COUNTERS + i, &stats->global[i]);
            }
        });
    const bool counts = stats->global[0].owner == owner;
    for (uint32_t i = 0; i < JORSK_GLOBAL_COUNTER_COUNT; ++i) {
        Advance(&stats->global[i], differences[i], counts);
    }
    stats->global[0].owner = owner;
    // The records are an array of 128, so queue_count must not exceed that.
    jorsk_update_hw_stats_q(hw, stats->queues, 0, hw->mac.queue_count);
}

void jorsk_rebind_hw_stats_pf(jorsk_hw* hw, jorsk_hw_stats* stats) {
    VekTraceEntry();
    stats->global[0].owner = 0;
    jorsk_unbind_queue_stats(hw, stats->queues, 0, hw->mac.queue_count);
    jorsk_update_hw_stats_pf(hw, stats);
}

void jorsk_update_hw_stats_vf(jorsk_hw* hw, jorsk_hw_stats* stats) {
    VekTraceEntry();
    jorsk_update_hw_stats_q(hw, stats->queues, 0, hw->mac.queue_count);
}

void jorsk_rebind_hw_stats_vf(jorsk_hw* hw, jorsk_hw_stats* stats) {
    VekTraceEntry();
    jorsk_unbind_queue_stats(hw, stats->queues, 0, hw->mac.queue_count);
    jorsk_update_hw_stats_vf(hw, stats);
}
