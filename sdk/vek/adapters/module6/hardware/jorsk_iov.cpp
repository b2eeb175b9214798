/*
 * Divides queues, queue map entries and interrupt moderators among the virtual functions, and puts
 * one function's share back in order when it resets. assign_vf_resources has to succeed first: it
 * stores the two counts from which PoolOf derives a share, and the index checks compare with the
 * same count. The share is derived again on each call, so no stored layout can go stale. A
 * function can learn its queues from the map and its address from a stopped queue before its
 * mailbox works; a later change also goes out as a message. Logical ports use just the flags and
 * glort of the function's record.
 */
#include "module6/hardware/jorsk_iov.h"

#include "module6/hardware/jorsk_common.h"
#include "module6/hardware/jorsk_messages.h"
#include "module6/hardware/jorsk_osdep.h"
#include "module6/hardware/jorsk_pf.h"
#include "module6/hardware/jorsk_stats.h"

namespace {

constexpr uint32_t kRxOptions = 0x201;
// Eleven reads with a pause between them make ten pauses, so a queue has about 1 ms to stop.
constexpr uint32_t kQueueStopReads = 11;
constexpr uint32_t kQueueStopPauseUs = 100;

constexpr uint32_t kHighestRate = 100'000;
constexpr uint32_t kLowestFastRate = 4000;
// The largest refill that leaves the interval bits alone, which begin at 0x1'0000 in the same
// register.
constexpr uint32_t kUnlimitedRefill = 0xFFFF;
constexpr uint32_t kIdleCredit = 0x1F'FFFF;
constexpr uint32_t kStartCredit = 0x1'0000;

// The part of the physical function's resources that one virtual function has.
struct POOL {
    // Numbered as the physical function sees it; the virtual function reaches it through its map
    // entries, counted from first_map_entry.
    uint32_t first_queue;
    uint32_t queues;
    uint32_t first_moderator;
    uint32_t moderators;
    uint32_t first_map_entry;
    uint32_t map_entries;
    uint32_t link_to_it;  // the register that names its last moderator in use
};

// Reads the counts that assign_vf_resources stored, so it must not run before they are set. The
// pool count fixes how many queues and moderators a share has, while the function count fixes
// where the queues begin.
POOL PoolOf(const jorsk_hw* hw, uint32_t index) {
    const uint32_t pools = hw->iov.pool_count;
    const uint32_t count = hw->iov.vf_count;
    POOL pool;
    pool.queues = pools <= 8 ? 16 : pools <= 16 ? 8 : pools <= 32 ? 4 : 2;
    // The last function ends at the top queue. With 9 functions and 9 pools, function 1 gets 8
    // queues from 256 - 8 * 8 = 192.
    pool.first_queue = JORSK_ALL_QUEUES - (count - index) * pool.queues;
    pool.moderators = pools <= 16 ? 32 : pools <= 32 ? 16 : 8;
    pool.first_moderator = JORSK_PF_MODERATORS + index * pool.moderators;
    // Depends on the functions present, not on the pools: 2 functions in 17 pools have 4 queues
    // each but 256 entries.
    pool.map_entries = count <= 8 ? 256 : 32;
    pool.first_map_entry = index * pool.map_entries;
    // Links run downwards, so the first moderator of the next pool names the last one in use here.
    // The last function has no next pool and is named by register 0.
    pool.link_to_it =
        JORSK_MODERATOR_LINK(index == count - 1 ? 0 : pool.first_moderator + pool.moderators);
    return pool;
}

uint32_t TxAssignment(uint32_t index, uint16_t vlan) {
    uint32_t word = PutBits(0u, JORSK_TX_ASSIGNMENT_VLAN, vlan);
    word = PutBits(word, JORSK_TX_ASSIGNMENT_LIMITER, index);
    return PutBits(word, JORSK_TX_ASSIGNMENT_OWNER, JORSK_OWNER_VF(index));
}

// Stops it too.
void HandQueueOver(jorsk_hw* hw, uint32_t queue, uint32_t index, uint16_t vlan) {
    // Transmission is turned off before the owner changes. The receive control word below holds
    // nothing but the owner, which clears its other bits.
    jorsk_write(hw, JORSK_TX_CONTROL(queue), 0);
    jorsk_write(hw, JORSK_TX_ASSIGNMENT(queue), TxAssignment(index, vlan));
    jorsk_write(hw, JORSK_RX_OPTIONS(queue), kRxOptions);
    jorsk_write(hw, JORSK_RX_CONTROL(queue),
                PutBits(0u, JORSK_RX_CONTROL_OWNER, JORSK_OWNER_VF(index)));
}

void MapQueue(jorsk_hw* hw, uint32_t entry, uint32_t queue) {
    jorsk_write(hw, JORSK_TX_QUEUE_MAP(entry), queue);
    jorsk_write(hw, JORSK_RX_QUEUE_MAP(entry), queue);
}

// The entries behind the last queue repeat the first: that is how the function counts its queues.
template <typename Prepare>
void MapPool(jorsk_hw* hw, const POOL& pool, Prepare prepare_queue) {
    for (uint32_t i = 0; i < pool.map_entries; ++i) {
        // The queue is made ready before its entry makes it reachable for the function.
        if (i < pool.queues) prepare_queue(pool.first_queue + i);
        MapQueue(hw, pool.first_map_entry + i, pool.first_queue + (i < pool.queues ? i : 0));
    }
}

// Leaves the address in the ring base of a stopped queue, where the function can read it without a
// mailbox. The queue must not be enabled, or the hardware would take these words for a ring.
void PlantAddress(jorsk_hw* hw, uint32_t queue, const uint8_t* address) {
    const jorsk_planted_address words = jorsk_plant_address(address);
    jorsk_write(hw, JORSK_TX_BASE_LOW(queue), words.low);
    jorsk_write(hw, JORSK_TX_BASE_HIGH(queue), words.high);
    jorsk_write(hw, JORSK_TX_LENGTH(queue),
                PutBits(0u, JORSK_TX_LENGTH_TIMER_SCALE, hw->mac.timer_scale));
}

// Leaves the limiter without refill until configure_vf_rate gives it one.
void ResetLimiter(jorsk_hw* hw, uint32_t index) {
    jorsk_write(hw, JORSK_RATE_MOST_CREDIT(index), 0);
    jorsk_write(hw, JORSK_RATE_REFILL(index), 0);
    jorsk_write(hw, JORSK_RATE_CREDIT(index), kIdleCredit);
}

// A function that does not listen yet learns the same from its queues.
void Tell(jorsk_hw* hw, jorsk_vf_info* vf, const uint32_t* message) {
    if (vf->mailbox.ops.enqueue_message == nullptr) return;
    (void)vf->mailbox.ops.enqueue_message(hw, &vf->mailbox, message);
}

// May name more pools than functions, which makes each share smaller. All checks come before the
// first write, so a refusal leaves the hardware and the stored counts as they were.
jorsk_status assign_vf_resources(jorsk_hw* hw, uint16_t vf_count, uint16_t pool_count) {
    if (vf_count == 0 || pool_count > JORSK_MOST_VFS || pool_count < vf_count ||
        vf_count > hw->iov.total_vfs) {
        return JORSK_FAIL_PARAMETER;
    }
    // Set before the first PoolOf below, which divides by these counts.
    hw->iov.vf_count = vf_count;
    hw->iov.pool_count = pool_count;

    for (uint32_t index = 0; index < vf_count; ++index) ResetLimiter(hw, index);
    jorsk_fill(hw, JORSK_MAILBOX_MEMORY(0), JORSK_MAILBOX_WORDS * vf_count, 0);
    jorsk_fill(hw, JORSK_VF_RESET_ACKNOWLEDGE, JORSK_MOST_VFS / 32, UINT32_MAX);

    const POOL first = PoolOf(hw, 0);
    // Queues between the physical function's own and the first pool belong to no virtual function,
    // so the physical function owns them.
    for (uint32_t queue = JORSK_PF_QUEUES; queue < first.first_queue; ++queue) {
        jorsk_write(hw, JORSK_TX_CONTROL(queue), 0);
        jorsk_write(hw, JORSK_TX_ASSIGNMENT(queue), jorsk_own_queue_assignment_pf(hw));
        jorsk_write(hw, JORSK_RX_CONTROL(queue),
                    PutBits(0u, JORSK_RX_CONTROL_OWNER, JORSK_OWNER_PF));
    }

    // No function uses more than its first moderator yet.
    for (uint32_t n = JORSK_PF_MODERATORS + 1; n < JORSK_ALL_MODERATORS; ++n) {
        const bool begins_pool = n % first.moderators == 0;
        jorsk_write(hw, JORSK_MODERATOR_LINK(n), n - (begins_pool ? first.moderators : 1));
    }
    jorsk_write(hw, JORSK_MODERATOR_LINK(0), PoolOf(hw, vf_count - 1).first_moderator);

    for (uint32_t index = 0; index < vf_count; ++index) {
        MapPool(hw, PoolOf(hw, index),
                [&](uint32_t queue) { HandQueueOver(hw, queue, index, hw->mac.default_vlan); });
    }
    // Map entries behind the last function's lead to queue 0, not to a queue of some pool.
    for (uint32_t entry = vf_count * first.map_entries; entry < JORSK_QUEUE_MAP_ENTRIES; ++entry) {
        MapQueue(hw, entry, 0);
    }
    return JORSK_SUCCESS;
}

// Takes 0 as unlimited. The rate becomes a refill for each interval, and the interval depends on
// the bus speed.
jorsk_status configure_vf_rate(jorsk_hw* hw, uint16_t index, uint32_t rate) {
    if (index >= hw->iov.vf_count || rate > kHighestRate) return JORSK_FAIL_PARAMETER;
    const uint32_t speed = hw->mac.bus.speed;
    uint32_t interval = speed == 2500 ? 0x2'0000 : speed == 5000 ? 0x4'0000 : 0x8'0000;
    uint32_t refill = rate != 0 ? rate * 128 / 125 : kUnlimitedRefill;
    // Halving the refill here and doubling the interval below keep the same proportion. At 100'000
    // the refill is 102'400, which would run into the interval bits; halved, it is 51'200 and
    // fits.
    if (rate >= kLowestFastRate) {
        refill /= 2;
    } else if (rate != 0) {
        interval *= 2;
        if (hw->test_platform) refill *= 5;
    }
    jorsk_write(hw, JORSK_RATE_REFILL(index), interval | refill);
    jorsk_write(hw, JORSK_RATE_MOST_CREDIT(index), kStartCredit);
    jorsk_write(hw, JORSK_RATE_CREDIT(index), kStartCredit);
    return JORSK_SUCCESS;
}

// Has to run again when the function starts to use a higher moderator, since the link holds the
// last one in use at the time of the call.
jorsk_status assign_vf_interrupt_moderator(jorsk_hw* hw, uint16_t index) {
    if (index >= hw->iov.vf_count) return JORSK_FAIL_PARAMETER;
    const POOL pool = PoolOf(hw, index);
    const uint32_t last = pool.first_moderator + pool.moderators - 1;
    jorsk_write(hw, pool.link_to_it, jorsk_last_used_vector_pf(hw, pool.first_moderator, last));
    return JORSK_SUCCESS;
}

// JORSK_FAIL_DMA_BUSY means that the queue went on running and the address was not planted. The
// message, the VLAN and the map entry are dealt with all the same.
jorsk_status assign_vf_default_mac_vlan(jorsk_hw* hw, jorsk_vf_info* vf) {
    if (vf == nullptr || vf->index >= hw->iov.vf_count) return JORSK_FAIL_PARAMETER;
    const POOL pool = PoolOf(hw, vf->index);
    // Out of the function's reach, or it could enable the queue with an address for its ring.
    jorsk_write(hw, JORSK_TX_QUEUE_MAP(pool.first_map_entry), 0);
    jorsk_write(hw, JORSK_TX_CONTROL(pool.first_queue), 0);

    // The flag tells the function that the VLAN is imposed and not a mere default.
    const uint16_t vlan = vf->pf_vlan != 0 ? vf->pf_vlan | JORSK_VLAN_IMPOSED : vf->software_vlan;
    // One word for the message header, one for the attribute header and two for address and VLAN.
    uint32_t message[4];
    (void)jorsk_tlv_msg_init(message, JORSK_VF_MESSAGE_MAC_VLAN);
    (void)jorsk_tlv_attr_put_mac_vlan(message, JORSK_MAC_VLAN_DEFAULT, vf->address, vlan);
    Tell(hw, vf, message);

    const bool stopped =
        VekPoll(POLL_ORDER::PAUSE_BETWEEN_READS, kQueueStopReads, kQueueStopPauseUs, [&] {
            const uint32_t control = jorsk_read(hw, JORSK_TX_CONTROL(pool.first_queue));
            return !GetBits(control, JORSK_TX_CONTROL_ENABLE);
        });
    // A queue that still runs would use the address as its ring, so it keeps its old base.
    if (stopped) PlantAddress(hw, pool.first_queue, vf->address);

    for (uint32_t i = 0; i < pool.queues; ++i) {
        jorsk_write(hw, JORSK_TX_ASSIGNMENT(pool.first_queue + i), TxAssignment(vf->index, vlan));
    }
    // Given back even after a timeout, or the function would lose its first queue.
    jorsk_write(hw, JORSK_TX_QUEUE_MAP(pool.first_map_entry), pool.first_queue);
    return stopped ? JORSK_SUCCESS : JORSK_FAIL_DMA_BUSY;
}

// The link at this pool's first moderator belongs to the neighbour below: the previous function,
// or the physical function for index 0. That neighbour writes it anew, and the loop leaves it out.
void RelinkModerators(jorsk_hw* hw, uint16_t index, const POOL& pool) {
    if (index == 0) {
        (void)hw->mac.ops.update_interrupt_moderator(hw);
    } else {
        (void)hw->iov.ops.assign_vf_interrupt_moderator(hw, index - 1);
    }
    jorsk_write(hw, pool.link_to_it, pool.first_moderator);
    for (uint32_t n = pool.first_moderator + 1; n < pool.first_moderator + pool.moderators; ++n) {
        jorsk_write(hw, JORSK_MODERATOR_LINK(n), n - 1);
    }
}

// Takes the queues out of reach, clears what the function had set up, and maps them again at the
// very end, so that the function finds its queues only when they are ready.
jorsk_status reset_vf_resources(jorsk_hw* hw, jorsk_vf_info* vf) {
    if (vf == nullptr || vf->index >= hw->iov.vf_count) return JORSK_FAIL_PARAMETER;
    const uint16_t index = vf->index;
    const POOL pool = PoolOf(hw, index);
    jorsk_write(hw, JORSK_VF_RESET_ACKNOWLEDGE + index / 32, 1u << index % 32);
    vf->mailbox.timeout = 0;  // so the disconnect does not wait for an answer
    if (vf->mailbox.ops.disconnect != nullptr) vf->mailbox.ops.disconnect(hw, &vf->mailbox);

    // Entries lead to queue 0 while the queues behind them change.
    for (uint32_t i = 0; i < pool.map_entries; ++i) MapQueue(hw, pool.first_map_entry + i, 0);
    for (uint32_t i = 0; i < pool.queues; ++i) {
        HandQueueOver(hw, pool.first_queue + i, index, jorsk_default_vlan_of(vf));
    }
    ResetLimiter(hw, index);
    RelinkModerators(hw, index, pool);

    // Follows the disconnect, which may still use the mailbox.
    jorsk_fill(hw, JORSK_MAILBOX_MEMORY(index), JORSK_MAILBOX_WORDS, 0);
    jorsk_fill(hw, JORSK_VLAN_TABLE(vf->vsi), JORSK_VLAN_TABLE_WORDS, 0);
    jorsk_fill(hw, JORSK_RSS_TABLE(vf->vsi), JORSK_RSS_TABLE_WORDS, 0);
    jorsk_fill(hw, JORSK_RSS_KEY(vf->vsi), JORSK_RSS_KEY_WORDS, 0);
    jorsk_write(hw, JORSK_RSS_CONTROL(vf->vsi), 0);

    // Each queue gets the address here, while assign_vf_default_mac_vlan plants it in the first
    // one alone.
    MapPool(hw, pool, [&](uint32_t queue) { PlantAddress(hw, queue, vf->address); });
    return JORSK_SUCCESS;
}

jorsk_status update_vf_stats(jorsk_hw* hw, jorsk_queue_stats* queues, uint16_t index) {
    if (index >= hw->iov.vf_count) return JORSK_FAIL_PARAMETER;
    const POOL pool = PoolOf(hw, index);
    jorsk_update_hw_stats_q(hw, queues, pool.first_queue, pool.queues);
    return JORSK_SUCCESS;
}

}  // namespace

constinit const jorsk_iov_ops JORSK_IOV_OPERATIONS = {
    .assign_vf_resources = assign_vf_resources,
    .configure_vf_rate = configure_vf_rate,
    .assign_vf_interrupt_moderator = assign_vf_interrupt_moderator,
    .assign_vf_default_mac_vlan = assign_vf_default_mac_vlan,
    .reset_vf_resources = reset_vf_resources,
    .set_vf_lport = jorsk_iov_set_lport_pf,
    .reset_vf_lport = jorsk_iov_reset_lport_pf,
    .update_vf_stats = update_vf_stats,
};

// Grants a port without bringing it up: bits 7 to 4 stay 0 if `flags` has them 0, until the
// function asks. Flags of 0x2 become 0x0A, which allows modes 1 and 3.
jorsk_status jorsk_iov_set_lport_pf(jorsk_hw* hw, jorsk_vf_info* vf, uint16_t lport,
                                    uint8_t flags) {
    VekTraceEntry();
    const auto glort = static_cast<uint16_t>(GetBits(hw->mac.dglort_map, JORSK_MAP_GLORT) + lport);
    if (!jorsk_glort_valid_pf(hw, glort)) return JORSK_FAIL_PARAMETER;
    vf->flags = flags | 1 << JORSK_XCAST_NONE;
    vf->glort = glort;
    return JORSK_SUCCESS;
}

void jorsk_iov_reset_lport_pf(jorsk_hw* hw, jorsk_vf_info* vf) {
    VekTraceEntry();
    // The switch manager and the function hear of it only if the port was up. This has to precede
    // the clearing below, which loses the glort.
    if (jorsk_is_lport_up(vf)) {
        (void)jorsk_update_lport_state_pf(hw, vf->glort, 1, false);
        uint32_t message[1];
        (void)jorsk_tlv_msg_init(message, JORSK_VF_MESSAGE_LPORT_STATE);
        Tell(hw, vf, message);
    }
    vf->flags = 0;
    vf->glort = 0;
}
