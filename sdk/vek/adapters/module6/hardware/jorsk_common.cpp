/*
 * Sets up the hardware record for a physical or virtual function, passes calls through its table
 * of operations, and holds the operations that both kinds can share. jorsk_init_shared_code finds
 * the MAC type and hands over to that kind's set-up, after which the jorsk_call_ functions go
 * through the table and deal with empty slots. Starting, stopping and the host-state query are
 * tied together by hw->mac: starting sets transmit_ready, disabling the queues clears it, and the
 * query reads it to tell a queue that was never started from one that stopped unexpectedly.
 */
#include "module6/hardware/jorsk_common.h"

#include <cstring>

#include "module6/hardware/jorsk_osdep.h"
#include "module6/hardware/jorsk_pf.h"
#include "module6/hardware/jorsk_vf.h"

namespace {

// This family keeps its capabilities at fixed places of the configuration space.
constexpr uint32_t DEVICE_CAPABILITIES = 0x74;
constexpr BIT_FIELD DEVICE_CAPABILITIES_PAYLOAD = Bits(2, 0);
constexpr uint32_t DEVICE_CONTROL = 0x78;
constexpr BIT_FIELD DEVICE_CONTROL_PAYLOAD = Bits(7, 5);
constexpr uint32_t LINK_CAPABILITIES = 0x7C;
constexpr uint32_t LINK_STATUS = 0x82;
// Width and speed lie at the same bits in the link capabilities and the link status, so one pair
// of fields serves both.
constexpr BIT_FIELD LINK_WIDTH = Bits(9, 4);
constexpr BIT_FIELD LINK_SPEED = Bits(3, 0);
constexpr uint32_t MSIX_CONTROL = 0xB2;
constexpr BIT_FIELD MSIX_CONTROL_LAST_VECTOR = Bits(10, 0);

constexpr uint16_t kMostVectors = 256;
constexpr uint32_t kQueueStopPolls = 1000;
constexpr uint32_t kQueueStopPauseUs = 1;
constexpr uint16_t kWordsForRequests = 7;  // of the transmit FIFO

// For operations that return a jorsk_status. Slots returning bool or void are checked in their own
// callers.
template <typename Operation, typename... Arguments>
jorsk_status Call(Operation* operation, Arguments... arguments) {
    return operation != nullptr ? operation(arguments...) : JORSK_NOT_SUPPORTED;
}

// Translates the raw fields and gives 0 for any code it does not know. A link word of 0x83 has
// speed code 3 and width 8, thus 8000 MT/s on 8 lanes; a payload code of 1 becomes 2, which stands
// for 256 bytes.
jorsk_bus_info ReadBus(jorsk_hw* hw, uint32_t link_word, uint32_t device_word, BIT_FIELD payload) {
    constexpr uint32_t kSpeeds[] = {0, 2500, 5000, 8000};
    const uint32_t link = jorsk_read_config(hw, link_word);
    const uint32_t speed = GetBits(link, LINK_SPEED);
    const uint32_t width = GetBits(link, LINK_WIDTH);
    const uint32_t size = GetBits(jorsk_read_config(hw, device_word), payload);
    return {.speed = speed <= 3 ? kSpeeds[speed] : 0,
            .width = width == 1 || width == 2 || width == 4 || width == 8 ? width : 0,
            .payload = size <= 2 ? size + 1 : 0};
}

// A register that reads as JORSK_ABSENT counts as stopped whatever its enable bit says, so that
// nobody waits for a device that no longer answers.
bool IsStopped(uint32_t control, BIT_FIELD enable) {
    return control == JORSK_ABSENT || GetBits(control, enable) == 0;
}

bool HasQueueStopped(jorsk_hw* hw, uint32_t queue) {
    return IsStopped(jorsk_read(hw, JORSK_TX_CONTROL(queue)), JORSK_TX_CONTROL_ENABLE) &&
           IsStopped(jorsk_read(hw, JORSK_RX_CONTROL(queue)), JORSK_RX_CONTROL_ENABLE);
}

// Called while the host state is stale. It clears that flag only when the port map is known; the
// other successful ways out leave it set, so the next query tries again.
jorsk_status RefreshHostState(jorsk_hw* hw, bool queue_runs) {
    jorsk_mac_info& mac = hw->mac;
    // Before the first start an idle queue 0 is normal. Once transmit_ready is set, it means that
    // the function lost its set-up.
    if (mac.transmit_ready && !queue_runs) return JORSK_FAIL_HOST_NOT_READY;
    if (hw->mailbox.timeout == 0) return JORSK_FAIL_HOST_NOT_READY;
    if (!hw->mailbox.ops.tx_has_room(&hw->mailbox, kWordsForRequests)) return JORSK_SUCCESS;
    if (mac.dglort_map != JORSK_MAP_NONE) {
        mac.host_state_stale = false;
        return JORSK_SUCCESS;
    }
    // The request alone does not make the host ready: the flag is cleared by a later call that
    // finds dglort_map filled in.
    return mac.ops.request_lport_map != nullptr ? mac.ops.request_lport_map(hw) : JORSK_SUCCESS;
}

uint32_t ThreeBytes(const uint8_t* bytes) { return bytes[0] << 16 | bytes[1] << 8 | bytes[2]; }

}  // namespace

// The status of jorsk_set_mac_type is dropped because mac.type decides. An unknown device leaves
// that field untouched, so the record must come in with neither kind set for the last line to
// report it.
jorsk_status jorsk_init_shared_code(jorsk_hw* hw) {
    VekTraceEntry();
    if (jorsk_read(hw, JORSK_PLATFORM) != 0) hw->test_platform = true;
    (void)jorsk_set_mac_type(hw);
    if (hw->mac.type == jorsk_mac_physical) return jorsk_init_ops_pf(hw);
    if (hw->mac.type == jorsk_mac_virtual) return jorsk_init_ops_vf(hw);
    return JORSK_FAIL_UNKNOWN_DEVICE;
}

jorsk_status jorsk_init_ops_generic(jorsk_hw* hw) {
    hw->mac.ops.get_bus_info = jorsk_get_bus_info_generic;
    // Marks the map as unknown, which makes the host-state query ask for it.
    hw->mac.dglort_map = JORSK_MAP_NONE;
    return JORSK_SUCCESS;
}

// ---- Calls through the table

jorsk_status jorsk_call_reset_hw(jorsk_hw* hw) { return Call(hw->mac.ops.reset_hw, hw); }
jorsk_status jorsk_call_init_hw(jorsk_hw* hw) { return Call(hw->mac.ops.init_hw, hw); }
jorsk_status jorsk_call_start_hw(jorsk_hw* hw) { return Call(hw->mac.ops.start_hw, hw); }
jorsk_status jorsk_call_stop_hw(jorsk_hw* hw) { return Call(hw->mac.ops.stop_hw, hw); }
jorsk_status jorsk_call_get_bus_info(jorsk_hw* hw) { return Call(hw->mac.ops.get_bus_info, hw); }
jorsk_status jorsk_call_read_mac_addr(jorsk_hw* hw) { return Call(hw->mac.ops.read_mac_addr, hw); }

// A kind of function without this check accepts any slot.
bool jorsk_call_is_slot_appropriate(jorsk_hw* hw) {
    return hw->mac.ops.is_slot_appropriate == nullptr || hw->mac.ops.is_slot_appropriate(hw);
}

jorsk_status jorsk_call_update_vlan_table(jorsk_hw* hw, uint32_t vlans, uint8_t vsi, bool set) {
    return Call(hw->mac.ops.update_vlan_table, hw, vlans, vsi, set);
}

jorsk_status jorsk_call_update_uc_addr(jorsk_hw* hw, uint16_t glort, const uint8_t* address,
                                       uint16_t vlan, bool add, uint8_t flags) {
    return Call(hw->mac.ops.update_uc_addr, hw, glort, address, vlan, add, flags);
}

jorsk_status jorsk_call_update_mc_addr(jorsk_hw* hw, uint16_t glort, const uint8_t* address,
                                       uint16_t vlan, bool add) {
    return Call(hw->mac.ops.update_mc_addr, hw, glort, address, vlan, add);
}

// With an empty slot the caller's statistics keep their old content, and nothing reports that.
void jorsk_call_update_hw_stats(jorsk_hw* hw, jorsk_hw_stats* stats) {
    if (hw->mac.ops.update_hw_stats != nullptr) hw->mac.ops.update_hw_stats(hw, stats);
}

void jorsk_call_rebind_hw_stats(jorsk_hw* hw, jorsk_hw_stats* stats) {
    if (hw->mac.ops.rebind_hw_stats != nullptr) hw->mac.ops.rebind_hw_stats(hw, stats);
}

jorsk_status jorsk_call_configure_dglort_map(jorsk_hw* hw,
                                             const jorsk_dglort_description* description) {
    return Call(hw->mac.ops.configure_dglort_map, hw, description);
}

void jorsk_call_set_dma_mask(jorsk_hw* hw, uint64_t mask) {
    if (hw->mac.ops.set_dma_mask != nullptr) hw->mac.ops.set_dma_mask(hw, mask);
}

jorsk_status jorsk_call_get_fault(jorsk_hw* hw, uint32_t group, jorsk_fault_record* fault) {
    return Call(hw->mac.ops.get_fault, hw, group, fault);
}

// ---- For both kinds of function

jorsk_status jorsk_get_bus_info_generic(jorsk_hw* hw) {
    VekTraceEntry();
    // The first record tells what the device can do, the second what is in force. The payload code
    // sits at different bits in the two device registers, hence the extra argument of ReadBus.
    hw->mac.bus_capabilities =
        ReadBus(hw, LINK_CAPABILITIES, DEVICE_CAPABILITIES, DEVICE_CAPABILITIES_PAYLOAD);
    hw->mac.bus = ReadBus(hw, LINK_STATUS, DEVICE_CONTROL, DEVICE_CONTROL_PAYLOAD);
    return JORSK_SUCCESS;
}

uint16_t jorsk_get_pcie_msix_count_generic(jorsk_hw* hw) {
    VekTraceEntry();
    const uint16_t last = GetBits(jorsk_read_config(hw, MSIX_CONTROL), MSIX_CONTROL_LAST_VECTOR);
    // The field holds the number of the last vector, one less than the count: 0 means 1 vector and
    // 255 means 256. Larger values are cut to 256.
    return last < kMostVectors ? last + 1 : kMostVectors;
}

jorsk_status jorsk_start_hw_generic(jorsk_hw* hw) {
    VekTraceEntry();
    // Enables no queue by itself; from now on the host-state query treats a stopped queue 0 as a
    // failure.
    hw->mac.transmit_ready = true;
    return JORSK_SUCCESS;
}

jorsk_status jorsk_stop_hw_generic(jorsk_hw* hw) {
    VekTraceEntry();
    return jorsk_disable_queues_generic(hw, hw->mac.queue_count);
}

jorsk_status jorsk_disable_queues_generic(jorsk_hw* hw, uint16_t count) {
    VekTraceEntry();
    // Cleared before any queue is touched, and also without hardware, so that the host-state query
    // does not take the intended stop for a failure.
    hw->mac.transmit_ready = false;
    if (hw->register_base == nullptr) return JORSK_SUCCESS;
    for (uint32_t queue = 0; queue < count; ++queue) {
        jorsk_update(hw, JORSK_TX_CONTROL(queue), JORSK_TX_CONTROL_ENABLE, 0);
        jorsk_update(hw, JORSK_RX_CONTROL(queue), JORSK_RX_CONTROL_ENABLE, 0);
    }
    // Pushes the writes out to the device before the waiting time starts to run.
    jorsk_flush(hw);

    // Kept across polls, so each one resumes at the first queue still running: if 0 to 4 are idle
    // and 5 is busy, the next poll starts at 5. A count of 0 succeeds at the first poll.
    uint32_t stopped = 0;
    const bool all = VekPoll(POLL_ORDER::PAUSE_THEN_READ, kQueueStopPolls, kQueueStopPauseUs, [&] {
        while (stopped < count && HasQueueStopped(hw, stopped)) ++stopped;
        return stopped == count;
    });
    return all ? JORSK_SUCCESS : JORSK_FAIL_QUEUES_RUNNING;
}

jorsk_status jorsk_get_host_state_generic(jorsk_hw* hw, bool* ready) {
    VekTraceEntry();
    // Read once, before the mailbox is served, and used for both decisions below, so they rest on
    // the same value.
    const uint32_t control = jorsk_read(hw, JORSK_TX_CONTROL(0));
    (void)hw->mailbox.ops.process(hw, &hw->mailbox);
    const bool queue_runs = !IsStopped(control, JORSK_TX_CONTROL_ENABLE);
    if (!queue_runs) hw->mac.host_state_stale = true;

    // An absent device is not asked for anything. The state was marked stale just above, so the
    // caller gets JORSK_SUCCESS with *ready false.
    const bool refresh = hw->mac.host_state_stale && control != JORSK_ABSENT;
    const jorsk_status status = refresh ? RefreshHostState(hw, queue_runs) : JORSK_SUCCESS;
    *ready = !hw->mac.host_state_stale;
    return status;
}

// ---- MAC addresses

bool jorsk_is_unicast(const uint8_t* address) {
    // One nonzero byte in either half is enough. Broadcast falls out with multicast, as the lowest
    // bit of its first byte is set.
    return !jorsk_is_multicast(address) && (ThreeBytes(address) | ThreeBytes(address + 3)) != 0;
}

bool jorsk_is_same_address(const uint8_t* a, const uint8_t* b) {
    return std::memcmp(a, b, JORSK_ADDRESS_BYTES) == 0;
}

void jorsk_take_address(jorsk_hw* hw, uint32_t first_half, uint32_t second_half) {
    for (uint32_t i = 0; i < 3; ++i) {
        // The shifts are 16, 8 and 0: a half of 0x123456 gives the bytes 0x12, 0x34, 0x56.
        // Anything above 24 bits is lost.
        hw->mac.address[i] = static_cast<uint8_t>(first_half >> (16 - 8 * i));
        hw->mac.address[3 + i] = static_cast<uint8_t>(second_half >> (16 - 8 * i));
    }
    std::memcpy(hw->mac.permanent_address, hw->mac.address, JORSK_ADDRESS_BYTES);
}

// The last three bytes go into low and the first three into high: an address starting 02:11:22
// gives 0x021122 there, with 0xFF put into the JORSK_ADDRESS_HIGHEST_BYTE field. That marker keeps
// a real address apart from the all-zero result.
jorsk_planted_address jorsk_plant_address(const uint8_t* address) {
    if (!jorsk_is_unicast(address)) return {};
    return {.low = PutBits(0u, JORSK_ADDRESS_UPPER_BYTES, ThreeBytes(address + 3)),
            .high = PutBits(ThreeBytes(address), JORSK_ADDRESS_HIGHEST_BYTE, 0xFF)};
}
