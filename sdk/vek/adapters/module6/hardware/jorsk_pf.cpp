/*
 * Drives the registers that a physical function owns: reset, start-up, MAC address, VLAN tables,
 * interrupt moderators, fault records and the path from glorts to queues. jorsk_init_ops_pf comes
 * first, as it puts the other routines into the operation table and prepares the mailbox to the
 * switch manager. Reset masks interrupts and stops the queues before it touches the DMA units;
 * initialisation then writes defaults for all queues and turns the units on last. What it derives
 * from the bus and configuration space stays in `hw` as timer scale, queue count and number of
 * virtual functions.
 */
#include "module6/hardware/jorsk_pf.h"

#include "module6/hardware/jorsk_common.h"
#include "module6/hardware/jorsk_iov.h"
#include "module6/hardware/jorsk_messages.h"
#include "module6/hardware/jorsk_osdep.h"
#include "module6/hardware/jorsk_stats.h"

namespace {

constexpr uint32_t VIRTUALIZATION_CONTROL = 0x190;  // in the configuration space
constexpr BIT_FIELD VIRTUALIZATION_CONTROL_ARI = Bits(4, 4);

constexpr uint32_t kResetUs = 1000;
// Without ARI a PCI function number has three bits, so eight functions share a device and the
// physical one leaves seven.
constexpr uint16_t kVfsWithoutAri = 7;

constexpr uint32_t kTxSetup = 0x2A20;
constexpr uint32_t kRxSetup = 0xA220;
constexpr uint32_t kDmaSetup0 = 0x30'0FF6;
constexpr uint32_t kDmaSetup1 = 0x39;
constexpr uint32_t kDmaControl = 0x8111;  // both units on

// 00:DE:AD:BE:EF:FF
constexpr uint32_t kTestAddressHigh = 0x00DE'ADFF;
// The last byte of the high word and the first byte of this one are the 0xFF markers that
// jorsk_read_mac_addr_pf demands.
constexpr uint32_t kTestAddressLow = 0xFFBE'EFFF;

// Both limits are tighter than the decoder's fields, which could hold 7 and 15; 1 << 8 is already
// all 256 queues.
constexpr uint32_t kLongestVsiLength = 6;
constexpr uint32_t kLongestQueueLength = 8;

struct BUS_TIMING {
    uint8_t timer_scale;
    uint32_t dma_control;
};

// A speed not listed adds nothing to kDmaControl. At 5000 the register becomes 0x400'0000 | 0x8111
// = 0x400'8111.
BUS_TIMING TimingAt(uint32_t speed) {
    if (speed == 2500) return {2, 0x380'0000};
    if (speed == 5000) return {1, 0x400'0000};
    if (speed == 8000) return {0, 0x480'0000};
    return {0, 0};
}

// Keeps each value within its field and first_queue below 256, so that the room computed in
// AssignGlortsAndClasses is at least 1. The shared length needs no limit, because MapWord copes
// with any sum.
bool IsPossible(const jorsk_dglort_description& d) {
    return d.decoder < JORSK_DECODERS && d.rss_length <= MaxBits(JORSK_DECODER_RSS_LENGTH) &&
           d.class_length <= MaxBits(JORSK_DECODER_CLASS_LENGTH) &&
           d.vsi_length <= kLongestVsiLength && d.first_vsi <= JORSK_LAST_VSI &&
           d.queue_length <= kLongestQueueLength && d.first_queue < JORSK_ALL_QUEUES;
}

// Consecutive queues share a glort in groups of 1 << (rss_length + class_length), and the range is
// cut at the last queue. With first_queue 250 and rss, class, VSI and queue lengths of 1, a group
// has 4 queues and 16 would be covered, but only 6 remain: four get the first glort, two the next.
void AssignGlortsAndClasses(jorsk_hw* hw, const jorsk_dglort_description& d) {
    const uint32_t per_glort = 1u << (d.rss_length + d.class_length);
    const uint32_t covered = per_glort << (d.vsi_length + d.queue_length);
    const uint32_t room = JORSK_ALL_QUEUES - d.first_queue;
    const uint32_t count = covered < room ? covered : room;
    for (uint32_t i = 0; i < count; ++i) {
        const auto glort = static_cast<uint16_t>(d.glort + i / per_glort);
        jorsk_write(hw, JORSK_TX_GLORT(d.first_queue + i), glort);
        jorsk_write(hw, JORSK_RX_GLORT(d.first_queue + i), glort);
    }
    const uint32_t classes = 1u << d.class_length;
    // Classes alternate from queue to queue: with two classes, even offsets get 0 and odd ones 1.
    // The update leaves the owner and VLAN in the same register as they were.
    for (uint32_t traffic_class = 0; traffic_class < classes; ++traffic_class) {
        for (uint32_t i = traffic_class; i < count; i += classes) {
            jorsk_update(hw, JORSK_TX_ASSIGNMENT(d.first_queue + i), JORSK_TX_ASSIGNMENT_CLASS,
                         traffic_class);
        }
    }
}

uint32_t DecoderWord(const jorsk_dglort_description& d) {
    uint32_t word = PutBits(0u, JORSK_DECODER_INNER_RSS, d.inner_rss);
    word = PutBits(word, JORSK_DECODER_RSS_LENGTH, d.rss_length);
    word = PutBits(word, JORSK_DECODER_FIRST_QUEUE, d.first_queue);
    word = PutBits(word, JORSK_DECODER_CLASS_LENGTH, d.class_length);
    word = PutBits(word, JORSK_DECODER_FIRST_VSI, d.first_vsi);
    word = PutBits(word, JORSK_DECODER_VSI_LENGTH, d.vsi_length);
    return PutBits(word, JORSK_DECODER_QUEUE_LENGTH, d.queue_length);
}

// Decoder 0 has no mask: it takes what no other one matches.
uint32_t MapWord(const jorsk_dglort_description& d) {
    // These low glort bits select a VSI, queue or sharer, so the mask must leave them out. Four
    // free bits turn 0xFFFF'0000 into 0xFFF0'0000. From 16 on no mask bit would be left, and a
    // shift by 32 or more would be undefined, hence the test.
    const uint32_t free_bits = d.vsi_length + d.queue_length + d.shared_length;
    const bool has_mask = d.decoder != 0 && free_bits < 16;
    return d.glort | (has_mask ? JORSK_MAP_EXACT << free_bits : 0);
}

}  // namespace

jorsk_status jorsk_init_ops_pf(jorsk_hw* hw) {
    (void)jorsk_init_ops_generic(hw);
    // The generic operations are already in place, so the entries set here win over them.
    jorsk_mac_ops* ops = &hw->mac.ops;
    ops->reset_hw = jorsk_reset_hw_pf;
    ops->init_hw = jorsk_init_hw_pf;
    ops->start_hw = jorsk_start_hw_generic;
    ops->stop_hw = jorsk_stop_hw_generic;
    ops->get_host_state = jorsk_get_host_state_pf;
    ops->request_lport_map = jorsk_request_lport_map_pf;
    ops->is_slot_appropriate = jorsk_is_slot_appropriate_pf;
    ops->update_vlan_table = jorsk_update_vlan_table_pf;
    ops->read_mac_addr = jorsk_read_mac_addr_pf;
    ops->update_uc_addr = jorsk_update_uc_addr_pf;
    ops->update_mc_addr = jorsk_update_mc_addr_pf;
    ops->update_xcast_mode = jorsk_update_xcast_mode_pf;
    ops->update_interrupt_moderator = jorsk_update_interrupt_moderator_pf;
    ops->update_lport_state = jorsk_update_lport_state_pf;
    ops->update_hw_stats = jorsk_update_hw_stats_pf;
    ops->rebind_hw_stats = jorsk_rebind_hw_stats_pf;
    ops->configure_dglort_map = jorsk_configure_dglort_map_pf;
    ops->set_dma_mask = jorsk_set_dma_mask_pf;
    ops->get_fault = jorsk_get_fault_pf;
    hw->mac.msix_vector_count = jorsk_get_pcie_msix_count_generic(hw);
    hw->iov.ops = JORSK_IOV_OPERATIONS;
    return jorsk_sm_mbx_init(hw, &hw->mailbox, JORSK_MESSAGES_FROM_MANAGER);
}

jorsk_status jorsk_reset_hw_pf(jorsk_hw* hw) {
    VekTraceEntry();
    jorsk_write(hw, JORSK_INTERRUPT_MASK, JORSK_INTERRUPT_MASK_ALL);
    jorsk_write(hw, JORSK_MODERATOR_LINK(0), 0);
    jorsk_write(hw, JORSK_MODERATOR_CONTROL, 0);
    // Without their maps the virtual functions cannot enable a queue again.
    for (uint32_t entry = 0; entry < JORSK_QUEUE_MAP_ENTRIES; ++entry) {
        jorsk_write(hw, JORSK_TX_QUEUE_MAP(entry), 0);
        jorsk_write(hw, JORSK_RX_QUEUE_MAP(entry), 0);
    }

    // Queues that keep running are only counted, and the busy bits are not consulted then. If all
    // queues stopped, a unit that is still busy ends the attempt before the reset bit is written.
    const jorsk_status stopped = jorsk_disable_queues_generic(hw, JORSK_ALL_QUEUES);
    if (stopped == JORSK_FAIL_QUEUES_RUNNING) {
        ++hw->mac.forced_resets;
    } else if (stopped != JORSK_SUCCESS) {
        return stopped;
    } else if (const uint32_t dma = jorsk_read(hw, JORSK_DMA_CONTROL);
               GetBits(dma, JORSK_DMA_CONTROL_RX_BUSY) || GetBits(dma, JORSK_DMA_CONTROL_TX_BUSY)) {
        return JORSK_FAIL_DMA_BUSY;
    }

    // The word holds nothing but the reset bit, so the same write also clears both enable bits.
    jorsk_write(hw, JORSK_DMA_CONTROL, PutBits(0u, JORSK_DMA_CONTROL_RESET, 1));
    // Without the flush the wait could run out before the posted write has reached the device.
    jorsk_flush(hw);
    VekDelayMicroseconds(kResetUs);
    jorsk_write(hw, JORSK_MANAGER_MAILBOX_CONTROL, JORSK_MAILBOX_HOST_RESET);
    const bool done = GetBits(jorsk_read(hw, JORSK_RESET_STATUS), JORSK_RESET_STATUS_DONE);
    return done ? JORSK_SUCCESS : JORSK_FAIL_RESET;
}

jorsk_status jorsk_init_hw_pf(jorsk_hw* hw) {
    VekTraceEntry();
    jorsk_write(hw, JORSK_DGLORT_DECODER(0), 0);
    jorsk_write(hw, JORSK_DGLORT_MAP(0), 0);
    // With the other seven maps matching nothing, all traffic falls to decoder 0 until
    // jorsk_configure_dglort_map_pf sets one up.
    jorsk_fill(hw, JORSK_DGLORT_MAP(1), JORSK_DECODERS - 1, JORSK_MAP_NONE);

    jorsk_write(hw, JORSK_MODERATOR_LINK(0), 0);
    jorsk_write(hw, JORSK_MODERATOR_LINK(JORSK_PF_MODERATORS), 0);
    // Links 255 to 254 and so on down to 0, which names itself. The entry just above the range
    // also leads to 0 until jorsk_update_interrupt_moderator_pf moves it.
    for (uint32_t n = 1; n < JORSK_PF_MODERATORS; ++n) {
        jorsk_write(hw, JORSK_MODERATOR_LINK(n), n - 1);
    }
    jorsk_write(hw, JORSK_MODERATOR_CONTROL, JORSK_MODERATOR_CONTROL_RUN);

    // Covers all 256 queues, although the physical function counts only 128 as its own below.
    for (uint32_t queue = 0; queue < JORSK_ALL_QUEUES; ++queue) {
        jorsk_write(hw, JORSK_TX_INTERRUPT(queue), JORSK_TX_INTERRUPT_WORD(queue));
        jorsk_write(hw, JORSK_TX_ASSIGNMENT(queue), jorsk_own_queue_assignment_pf(hw));
        jorsk_write(hw, JORSK_TX_SETUP(queue), kTxSetup);
        jorsk_write(hw, JORSK_RX_SETUP(queue), kRxSetup);
    }

    const BUS_TIMING timing = TimingAt(hw->mac.bus.speed);
    hw->mac.timer_scale = timing.timer_scale;
    jorsk_write(hw, JORSK_DMA_SETUP_0, kDmaSetup0);
    jorsk_write(hw, JORSK_DMA_SETUP_1, kDmaSetup1);
    // Comes after the queue and setup registers, since this write enables both units.
    jorsk_write(hw, JORSK_DMA_CONTROL, timing.dma_control | kDmaControl);

    hw->mac.queue_count = JORSK_PF_QUEUES;
    hw->iov.total_vfs = jorsk_is_ari_hierarchy_pf(hw) ? JORSK_MOST_VFS : kVfsWithoutAri;
    return JORSK_SUCCESS;
}

bool jorsk_is_ari_hierarchy_pf(jorsk_hw* hw) {
    VekTraceEntry();
    return GetBits(jorsk_read_config(hw, VIRTUALIZATION_CONTROL), VIRTUALIZATION_CONTROL_ARI);
}

bool jorsk_is_slot_appropriate_pf(jorsk_hw* hw) {
    VekTraceEntry();
    return hw->mac.bus.speed == hw->mac.bus_capabilities.speed &&
           hw->mac.bus.width == hw->mac.bus_capabilities.width;
}

jorsk_status jorsk_read_mac_addr_pf(jorsk_hw* hw) {
    VekTraceEntry();
    if (hw->test_platform) {
        jorsk_write(hw, JORSK_ADDRESS_HIGH, kTestAddressHigh);
        jorsk_write(hw, JORSK_ADDRESS_LOW, kTestAddressLow);
    }
    const uint32_t high = jorsk_read(hw, JORSK_ADDRESS_HIGH);
    // Each half must carry its marker before anything is stored, so a failure leaves the address
    // in `hw` untouched.
    if (GetBits(high, JORSK_ADDRESS_LOWEST_BYTE) != 0xFF) return JORSK_FAIL_MAC_ADDRESS;
    const uint32_t low = jorsk_read(hw, JORSK_ADDRESS_LOW);
    if (GetBits(low, JORSK_ADDRESS_HIGHEST_BYTE) != 0xFF) return JORSK_FAIL_MAC_ADDRESS;
    jorsk_take_address(hw, GetBits(high, JORSK_ADDRESS_UPPER_BYTES),
                       GetBits(low, JORSK_ADDRESS_LOWER_BYTES));
    return JORSK_SUCCESS;
}

jorsk_status jorsk_get_host_state_pf(jorsk_hw* hw, bool* ready) {
    VekTraceEntry();
    if (GetBits(jorsk_read(hw, JORSK_DMA_STATUS), JORSK_DMA_STATUS_SWITCH_READY)) {
        return jorsk_get_host_state_generic(hw, ready);
    }
    *ready = false;
    // A switch that is not ready is no error; callers must look at `ready` as well as the status.
    return JORSK_SUCCESS;
}

// Bit 15 of `vlans` belongs to neither field and is ignored. The two fields add up to less than
// 2^17, so the sum cannot wrap past the range check.
jorsk_status jorsk_update_vlan_table_pf(jorsk_hw* hw, uint32_t vlans, uint8_t vsi, bool set) {
    const uint32_t first = GetBits(vlans, JORSK_VLANS_FIRST);
    const uint32_t last = first + GetBits(vlans, JORSK_VLANS_FURTHER);
    // The next VSI's table follows, and a virtual function chooses the range.
    if (vsi > JORSK_LAST_VSI || last >= JORSK_VLAN_COUNT) return JORSK_FAIL_PARAMETER;

    const uint32_t first_word = first / JORSK_VLANS_PER_WORD;
    const uint32_t last_word = last / JORSK_VLANS_PER_WORD;
    for (uint32_t word = first_word; word <= last_word; ++word) {
        uint32_t mask = UINT32_MAX;
        // The first and last words are trimmed, and both cuts apply when they are the same word.
        // VLANs 30 to 33 give UINT32_MAX << 30 = 0xC000'0000 in word 0 and UINT32_MAX >> 30 = 3 in
        // word 1.
        if (word == first_word) mask &= UINT32_MAX << first % JORSK_VLANS_PER_WORD;
        if (word == last_word) mask &= UINT32_MAX >> (31 - last % JORSK_VLANS_PER_WORD);
        const uint32_t old_bits = jorsk_read(hw, JORSK_VLAN_TABLE(vsi) + word);
        const uint32_t new_bits = set ? old_bits | mask : old_bits & ~mask;
        if (new_bits != old_bits) jorsk_write(hw, JORSK_VLAN_TABLE(vsi) + word, new_bits);
    }
    return JORSK_SUCCESS;
}

// The moderators stand still while their list is relinked. The entry above the range is moved to
// the last used vector each time, entry 0 only while there are no virtual functions.
jorsk_status jorsk_update_interrupt_moderator_pf(jorsk_hw* hw) {
    jorsk_write(hw, JORSK_MODERATOR_CONTROL, 0);
    const uint32_t last = jorsk_last_used_vector_pf(hw, 0, JORSK_PF_MODERATORS - 1);
    jorsk_write(hw, JORSK_MODERATOR_LINK(JORSK_PF_MODERATORS), last);
    if (hw->iov.vf_count == 0) jorsk_write(hw, JORSK_MODERATOR_LINK(0), last);
    // Written directly because jorsk_write drops the status that is returned here.
    return static_cast<jorsk_status>(
        VekWriteMacRegister32(hw->adapter, JORSK_MODERATOR_CONTROL, JORSK_MODERATOR_CONTROL_RUN));
}

jorsk_status jorsk_configure_dglort_map_pf(jorsk_hw* hw,
                                           const jorsk_dglort_description* description) {
    if (description == nullptr || !IsPossible(*description)) return JORSK_FAIL_PARAMETER;
    AssignGlortsAndClasses(hw, *description);
    jorsk_write(hw, JORSK_DGLORT_DECODER(description->decoder), DecoderWord(*description));
    // The map goes last, so that a glort it newly matches finds its queues and decoder ready.
    jorsk_write(hw, JORSK_DGLORT_MAP(description->decoder), MapWord(*description));
    return JORSK_SUCCESS;
}

void jorsk_set_dma_mask_pf(jorsk_hw* hw, uint64_t mask) {
    VekTraceEntry();
    // Only the upper half has a register; the low 32 bits of the mask are dropped.
    jorsk_write(hw, JORSK_DMA_MASK_HIGH, static_cast<uint32_t>(mask >> 32));
}

jorsk_status jorsk_get_fault_pf(jorsk_hw* hw, uint32_t group, jorsk_fault_record* fault) {
    VekTraceEntry();
    if (group != JORSK_FAULT_GROUP_0 && group != JORSK_FAULT_GROUP_1 &&
        group != JORSK_FAULT_GROUP_2) {
        return JORSK_FAIL_PARAMETER;
    }
    const uint32_t source = jorsk_read(hw, group + JORSK_FAULT_SOURCE);
    if (!GetBits(source, JORSK_FAULT_SOURCE_VALID)) return JORSK_FAIL_PARAMETER;

    fault->address = uint64_t{jorsk_read(hw, group + JORSK_FAULT_ADDRESS_HIGH)} << 32;
    fault->address |= jorsk_read(hw, group + JORSK_FAULT_ADDRESS_LOW);
    fault->details = jorsk_read(hw, group + JORSK_FAULT_DETAILS);
    // Clearing the valid bit waits until the record has been read; afterwards the group counts as
    // empty.
    jorsk_write(hw, group + JORSK_FAULT_SOURCE, PutBits(0u, JORSK_FAULT_SOURCE_VALID, 1));
    const bool is_own = GetBits(source, JORSK_FAULT_SOURCE_IS_PF);
    // Function 0 is the physical one, so virtual function 5 is reported as 6.
    fault->function = is_own ? 0 : GetBits(source, JORSK_FAULT_SOURCE_VF) + 1;
    fault->type = GetBits(source, JORSK_FAULT_SOURCE_TYPE);
    return JORSK_SUCCESS;
}

uint32_t jorsk_own_queue_assignment_pf(const jorsk_hw* hw) {
    // VLAN 0x123 turns 0x1000'003F into 0x1123'003F.
    return PutBits(JORSK_TX_ASSIGNMENT_OF_PF, JORSK_TX_ASSIGNMENT_VLAN, hw->mac.default_vlan);
}

// The mask of `first` itself is never read. A device that is gone reads as all ones, hence as
// masked, and the search ends at `first`.
uint32_t jorsk_last_used_vector_pf(jorsk_hw* hw, uint32_t first, uint32_t last) {
    while (last > first && jorsk_read(hw, JORSK_VECTOR_MASK(last)) != 0) --last;
    return last;
}
