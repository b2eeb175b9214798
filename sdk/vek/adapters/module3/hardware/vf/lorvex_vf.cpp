/*
 * Drives a port as a virtual function, which owns a few queues but must ask the physical function,
 * through a mailbox, for addresses, VLANs and frame sizes. lorvex_init_ops_vf installs the
 * operations. A reset then brings the queues to their defaults and fetches the permanent address
 * and multicast hash mode. Later requests go through Exchange and are judged by the bits in the
 * first word of the reply. The link counts as up only while link_status_needed is false, a flag
 * that the link check sets and FetchLink clears.
 */
#include "module3/hardware/vf/lorvex_vf.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "module3/hardware/common/lorvex_addresses.h"
#include "module3/hardware/common/lorvex_glue.h"
#include "module3/hardware/common/lorvex_mailbox.h"
#include "module3/hardware/lorvex_generations.h"
#include "module3/hardware/phy/lorvex_phy_codes.h"
#include "module3/hardware/vf/lorvex_vf_offsets.h"

namespace {

constexpr uint32_t VF_CTRL = 0x0;
constexpr uint32_t VF_STATUS = 0x8;
constexpr uint32_t VF_LINKS = 0x10;  // with the bits of LORVEX_LINKS
constexpr uint32_t VF_INTERRUPT_CAUSES = 0x100;
constexpr uint32_t VF_INTERRUPT_MASK = 0x10C;
constexpr uint32_t VF_ALL_INTERRUPTS = 0x7;
constexpr uint32_t VF_HEADER_SPLIT = 0x300;
constexpr uint32_t VF_QUEUE_SIZE = 0x40;
constexpr uint32_t VF_RX_QUEUE_CONTROL = 0x1028;
constexpr uint32_t VF_TX_QUEUE_CONTROL = 0x2028;
constexpr uint32_t QUEUE_CONTROL_FLUSH = 1u << 26;
constexpr uint32_t QUEUE_CONTROL_ENABLE = 1u << 25;

// The offsets are those of queue 0; a further queue lies VF_QUEUE_SIZE higher for each step.
constexpr struct {
    uint32_t Register;
    uint32_t Value;
} kQueueDefaults[] = {
    {0x1010, 0},  // receive head
    {0x1018, 0},  // receive tail
    {VF_RX_QUEUE_CONTROL, 0},
    {0x1014, 0x402},  // buffers of 2 KB, headers of 256 bytes
    {0x2010, 0},      // transmit head
    {0x2018, 0},      // transmit tail
    {VF_TX_QUEUE_CONTROL, 0},
    {0x203C, 0},       // head write-back, high half
    {0x2038, 0},       // and low half
    {0x100C, 0xA200},  // receive with relaxed ordering
    {0x200C, 0x2A00},  // transmit with relaxed ordering
};

// The first word of a message. An address follows in the next six bytes.
constexpr uint32_t MESSAGE_ACCEPTED = 1u << 31;
constexpr uint32_t MESSAGE_REFUSED = 1u << 30;
constexpr uint32_t MESSAGE_PORT_READY = 1u << 29;
// Bits 16 and up of the first word carry a small argument: a count, an index or an on/off flag.
constexpr uint32_t MESSAGE_ARGUMENT_SHIFT = 16;
constexpr uint32_t REQUEST_RESET = 1;
constexpr uint32_t REQUEST_ADDRESS = 2;
constexpr uint32_t REQUEST_MULTICAST = 3;
constexpr uint32_t REQUEST_VLAN = 4;
constexpr uint32_t REQUEST_MAX_FRAME = 5;
constexpr uint32_t REQUEST_UNICAST = 6;
constexpr uint32_t REQUEST_API_VERSION = 8;
constexpr uint32_t ADDRESS_BYTES = 6;
// The first word is the header, and each of the others holds two 16-bit hashes. A mailbox of 16
// words would take 30.
constexpr uint32_t MULTICAST_HASHES = 2 * (LORVEX_MAILBOX_WORDS - 1);

constexpr uint32_t kResetMs = 50;
// 200 polls 5 us apart make about 1 ms, on top of the fixed 50 ms wait.
constexpr uint32_t kResetPolls = 200;
constexpr uint32_t kResetPollUs = 5;
constexpr uint32_t kResetAnswerMs = 10;
constexpr uint32_t kMailboxPolls = 2000;
constexpr uint32_t kStopMs = 2;
constexpr uint32_t kLinkRereads = 5;
constexpr uint32_t kLinkRereadUs = 100;

// Reading a register back forces earlier posted writes out to the device, so that a delay after it
// counts from their arrival.
void Flush(lorvex_hw* hw) { (void)lorvex_read_reg(hw, VF_STATUS); }

// Sends the message and receives the reply in the same array, so the request is overwritten. The
// port-ready bit is removed because it can accompany any reply and would spoil comparisons of the
// whole word: 0x60000002 becomes 0x40000002, a refused address request.
template <size_t N>
lorvex_status Exchange(lorvex_hw* hw, uint32_t (&message)[N]) {
    const lorvex_status status = lorvex_send_request_vf(hw, message, message, N);
    message[0] &= ~MESSAGE_PORT_READY;
    return status;
}

// The link bit of a V129 can rise for a moment while there is no link.
bool IsPortLinkUp(lorvex_hw* hw, uint32_t* links) {
    *links = lorvex_read_reg(hw, VF_LINKS);
    if (hw->mac.type == lorvex_mac_V129_vf) {
        // Stops at the first reading without a link. Up therefore means six readings in a row,
        // spread over about 500 us.
        for (uint32_t i = 0; i < kLinkRereads && (*links & LORVEX_LINKS_UP); ++i) {
            VekDelayMicroseconds(kLinkRereadUs);
            *links = lorvex_read_reg(hw, VF_LINKS);
        }
    }
    return *links & LORVEX_LINKS_UP;
}

// Success alone does not mean a link: the caller must look at link_status_needed, which is cleared
// only at the very end. With the link down *speed is not touched, and an unknown speed code leaves
// it alone too.
lorvex_status FetchLink(lorvex_hw* hw, uint32_t* speed) {
    uint32_t links = 0;
    if (!IsPortLinkUp(hw, &links)) return LORVEX_SUCCESS;
    const uint32_t code = GetBits(links, LORVEX_LINKS_SPEED);
    if (code == LORVEX_LINKS_SPEED_100M) *speed = LORVEX_SPEED_100M;
    if (code == LORVEX_LINKS_SPEED_1G) *speed = LORVEX_SPEED_1G;
    if (code == LORVEX_LINKS_SPEED_10G) *speed = LORVEX_SPEED_10G;

    // The port's last message stays in the mailbox. A failed read only means that it is writing.
    uint32_t message = 0;
    if (hw->mbx.ops.read(hw, &message, 1, 0) != LORVEX_SUCCESS) return LORVEX_SUCCESS;
    // Without the ready bit the port cannot be used yet. An explicit refusal is an error, while
    // anything else just leaves the link reported as down.
    if (!(message & MESSAGE_PORT_READY))
        return message & MESSAGE_REFUSED ? LORVEX_FAIL_PORT_NOT_READY : LORVEX_SUCCESS;
    // A poll count of zero means that the mailbox is not in working order, so even a ready port is
    // not accepted.
    if (hw->mbx.poll_count == 0) return LORVEX_FAIL_PORT_NOT_READY;
    hw->mac.link_status_needed = false;
    return LORVEX_SUCCESS;
}

}  // namespace

lorvex_status lorvex_init_ops_vf(lorvex_hw* hw) {
    VekTraceEntry();
    lorvex_mac_ops& ops = hw->mac.ops;
    ops.init_hw = lorvex_init_hw_vf;
    ops.reset_hw = lorvex_reset_hw_vf;
    ops.start_hw = lorvex_start_hw_vf;
    ops.get_mac_addr = lorvex_get_mac_addr_vf;
    ops.stop_adapter = lorvex_stop_adapter_vf;
    ops.setup_link = lorvex_setup_link_vf;
    ops.check_link = lorvex_check_mac_link_vf;
    ops.set_rar = lorvex_set_rar_vf;
    ops.set_uc_addr = lorvex_set_uc_addr_vf;
    ops.update_mc_addr_list = lorvex_update_mc_addr_list_vf;
    ops.set_vfta = lorvex_set_vfta_vf;

    // These have no counterpart in a virtual function. Callers must check for null.
    ops.clear_hw_cntrs = nullptr;
    ops.get_media_type = nullptr;
    ops.get_bus_info = nullptr;
    ops.get_link_capabilities = nullptr;
    ops.init_rx_addrs = nullptr;
    ops.enable_mc = nullptr;
    ops.disable_mc = nullptr;
    ops.clear_vfta = nullptr;

    // lorvex_stop_adapter_vf walks these counts, so whoever uses more queues has to raise them
    // first or the extra ones keep running.
    hw->mac.max_tx_queues = 1;
    hw->mac.max_rx_queues = 1;
    // While this is set, lorvex_reset_hw_vf leaves out the write to the control register.
    hw->mac.fixed_link_platform = true;
    hw->mbx.ops.init_params = lorvex_init_mbx_params_vf;
    hw->mbx.ops.init_params(hw);
    return LORVEX_SUCCESS;
}

// Copies the permanent address into mac.addr, so the reset that fetches it has to come first. The
// result is that of start_hw.
lorvex_status lorvex_init_hw_vf(lorvex_hw* hw) {
    VekTraceEntry();
    const lorvex_status status = hw->mac.ops.start_hw(hw);
    (void)hw->mac.ops.get_mac_addr(hw, hw->mac.addr);
    return status;
}

// The order matters: stop the queues, reset, wait until the reset is seen, restore queue defaults,
// and only then talk to the physical function. A failure part way leaves the adapter stopped.
lorvex_status lorvex_reset_hw_vf(lorvex_hw* hw) {
    VekTraceEntry();
    (void)hw->mac.ops.stop_adapter(hw);
    lorvex_trace("Issuing a function level reset to MAC");
    if (!hw->mac.fixed_link_platform) {
        lorvex_write_reg(hw, lorvex_get_pf_reg_offset_vf(VF_CTRL, 0), LORVEX_CTRL_RESET);
        Flush(hw);
    }
    VekDelayMilliseconds(kResetMs);
    if (!VekPoll(POLL_ORDER::READ_THEN_PAUSE, kResetPolls, kResetPollUs,
                 [&] { return hw->mbx.ops.check_for_rst(hw, 0) == LORVEX_SUCCESS; })) {
        return LORVEX_FAIL_RESET;
    }
    lorvex_reset_vf_queue_registers(hw);

    // FetchLink reports no link while this is zero, so it is set only once the reset has been
    // seen.
    hw->mbx.poll_count = kMailboxPolls;
    // The request uses one word and the reply four: the result, six address bytes in words 1 and
    // 2, and the hash mode in word 3.
    uint32_t message[4] = {REQUEST_RESET};
    (void)hw->mbx.ops.write_posted(hw, message, 1, 0);
    VekDelayMilliseconds(kResetAnswerMs);
    const lorvex_status status = hw->mbx.ops.read_posted(hw, message, std::size(message), 0);
    if (status != LORVEX_SUCCESS) return status;
    // 0x80000001 brings an address. 0x40000001 means that none was assigned: perm_addr stays as it
    // was, but the hash mode is still taken and the reset succeeds.
    if (message[0] == (REQUEST_RESET | MESSAGE_ACCEPTED)) {
        std::memcpy(hw->mac.perm_addr, &message[1], ADDRESS_BYTES);
    } else if (message[0] != (REQUEST_RESET | MESSAGE_REFUSED)) {
        return LORVEX_FAIL_ADDRESS;
    }
    hw->mac.mta_hash_mode = message[3];
    return LORVEX_SUCCESS;
}

void lorvex_reset_vf_queue_registers(lorvex_hw* hw) {
    VekTraceEntry();
    lorvex_write_reg(hw, VF_HEADER_SPLIT, 0);
    // Covers every queue that a function can have, not just those in use. The receive control of
    // queue 1 is at 0x1028 + 0x40 = 0x1068.
    for (uint32_t queue = 0; queue < LORVEX_VF_QUEUES; ++queue) {
        for (const auto& row : kQueueDefaults)
            lorvex_write_reg(hw, row.Register + VF_QUEUE_SIZE * queue, row.Value);
    }
    Flush(hw);
}

lorvex_status lorvex_start_hw_vf(lorvex_hw* hw) {
    VekTraceEntry();
    hw->adapter_stopped = false;
    return LORVEX_SUCCESS;
}

// Marks the adapter stopped, then silences interrupts before it touches the queues. It always
// succeeds.
lorvex_status lorvex_stop_adapter_vf(lorvex_hw* hw) {
    VekTraceEntry();
    hw->adapter_stopped = true;
    lorvex_write_reg(hw, VF_INTERRUPT_MASK, VF_ALL_INTERRUPTS);
    (void)lorvex_read_reg(hw, VF_INTERRUPT_CAUSES);  // clears them
    for (uint32_t queue = 0; queue < hw->mac.max_tx_queues; ++queue) {
        // Writes the whole register, so the enable bit (25) falls at the same time as the flush
        // bit is set.
        lorvex_write_reg(hw, VF_TX_QUEUE_CONTROL + VF_QUEUE_SIZE * queue, QUEUE_CONTROL_FLUSH);
    }
    for (uint32_t queue = 0; queue < hw->mac.max_rx_queues; ++queue) {
        // Unlike on the transmit side, the other bits of the register are kept.
        lorvex_clear_reg_bits(hw, VF_RX_QUEUE_CONTROL + VF_QUEUE_SIZE * queue,
                              QUEUE_CONTROL_ENABLE);
    }
    lorvex_write_reg(hw, VF_HEADER_SPLIT, 0);
    Flush(hw);
    // Gives transfers already under way time to end before the caller goes on, perhaps to free the
    // buffers.
    VekDelayMilliseconds(kStopMs);
    return LORVEX_SUCCESS;
}

lorvex_status lorvex_get_mac_addr_vf(lorvex_hw* hw, uint8_t* address) {
    VekTraceEntry();
    // memmove also allows perm_addr itself as the destination.
    std::memmove(address, hw->mac.perm_addr, ADDRESS_BYTES);
    return LORVEX_SUCCESS;
}

// Changes nothing: the speeds and the wait are ignored.
lorvex_status lorvex_setup_link_vf(lorvex_hw* hw, uint32_t speeds, bool wait) {
    VekTraceEntry();
    return LORVEX_SUCCESS;
}

// A link once found up is remembered, and its registers are not read again until a reset is seen
// or the poll count is zero. On that short path *speed is not written, so the caller must keep the
// last value. The wait argument is ignored.
lorvex_status lorvex_check_mac_link_vf(lorvex_hw* hw, uint32_t* speed, bool* link_up, bool wait) {
    VekTraceEntry();
    if (hw->mbx.ops.check_for_rst(hw, 0) == LORVEX_SUCCESS || hw->mbx.poll_count == 0)
        hw->mac.link_status_needed = true;
    const lorvex_status status = hw->mac.link_status_needed ? FetchLink(hw, speed) : LORVEX_SUCCESS;
    *link_up = !hw->mac.link_status_needed;
    return status;
}

// The reply may be the request's own array, as in Exchange, because it is read only after the
// sending is done. If the sending fails, the reply is left untouched.
lorvex_status lorvex_send_request_vf(lorvex_hw* hw, const uint32_t* request, uint32_t* reply,
                                     uint16_t size) {
    VekTraceEntry();
    const lorvex_status status = hw->mbx.ops.write_posted(hw, request, size, 0);
    return status != LORVEX_SUCCESS ? status : hw->mbx.ops.read_posted(hw, reply, size, 0);
}

lorvex_status lorvex_set_rar_vf(lorvex_hw* hw, uint32_t index, const uint8_t* address,
                                uint32_t pool, uint32_t enable) {
    VekTraceEntry();
    uint32_t message[3] = {REQUEST_ADDRESS};
    std::memcpy(&message[1], address, ADDRESS_BYTES);
    const lorvex_status status = Exchange(hw, message);
    if (status != LORVEX_SUCCESS || message[0] != (REQUEST_ADDRESS | MESSAGE_REFUSED))
        return status;
    (void)lorvex_get_mac_addr_vf(hw, hw->mac.addr);
    return LORVEX_FAIL_MAILBOX;
}

lorvex_status lorvex_set_uc_addr_vf(lorvex_hw* hw, uint32_t index, const uint8_t* address) {
    VekTraceEntry();
    // Index 2 gives 0x00020006. The refusal is compared with the index included, as 0x40020006.
    const uint32_t request = REQUEST_UNICAST | index << MESSAGE_ARGUMENT_SHIFT;
    uint32_t message[3] = {request};
    // Without an address the two words stay zero.
    if (address != nullptr) std::memcpy(&message[1], address, ADDRESS_BYTES);
    const lorvex_status status = Exchange(hw, message);
    if (status != LORVEX_SUCCESS) return status;
    return message[0] == (request | MESSAGE_REFUSED) ? LORVEX_FAIL_UNICAST_REFUSED : LORVEX_SUCCESS;
}

// Sends the whole mailbox and does not wait for an answer, so success means only that the message
// was delivered. The clear argument is ignored.
lorvex_status lorvex_update_mc_addr_list_vf(lorvex_hw* hw, const uint8_t* list, uint32_t count,
                                            lorvex_address_iterator* next, bool clear) {
    VekTraceEntry();
    VekDebugPrint(VEK_TRACE_HARDWARE_CODE, "%s: MC Addr Count = %d\n", __func__, count);
    // Addresses beyond the limit are dropped without an error.
    count = std::min(count, MULTICAST_HASHES);
    uint32_t message[LORVEX_MAILBOX_WORDS] = {REQUEST_MULTICAST | count << MESSAGE_ARGUMENT_SHIFT};
    for (uint32_t i = 0; i < count; ++i) {
        uint32_t pool = 0;
        // The iterator gets the list by reference and moves it on to the next address. The pool
        // that it reports is not used.
        const uint32_t hash = lorvex_mta_vector(hw, next(hw, &list, &pool));
        VekDebugPrint(VEK_TRACE_HARDWARE_CODE, "%s: Hash value = 0x%03X\n", __func__, hash);
        // Hashes 0 and 1 fill the low and high half of word 1, and hash 2 starts word 2. This
        // needs a hash of at most 16 bits.
        message[1 + i / 2] |= hash << 16 * (i % 2);
    }
    return hw->mbx.ops.write_posted(hw, message, std::size(message), 0);
}

lorvex_status lorvex_set_vfta_vf(lorvex_hw* hw, uint32_t vlan, uint32_t pool, bool on,
                                 bool pool_table_flag) {
    VekTraceEntry();
    // Switching on VLAN 100 sends 0x00010004 and 100. The pool is not sent.
    uint32_t message[] = {REQUEST_VLAN | uint32_t{on} << MESSAGE_ARGUMENT_SHIFT, vlan};
    const lorvex_status status = Exchange(hw, message);
    // Here the accepted bit must be present: a reply with neither bit counts as refused, unlike
    // with the addresses.
    if (status != LORVEX_SUCCESS || (message[0] & MESSAGE_ACCEPTED)) return status;
    return LORVEX_FAIL_VLAN_REFUSED;
}

lorvex_status lorvex_set_max_frame_vf(lorvex_hw* hw, uint16_t size) {
    VekTraceEntry();
    uint32_t message[] = {REQUEST_MAX_FRAME, size};
    const lorvex_status status = Exchange(hw, message);
    if (status != LORVEX_SUCCESS) return status;
    const bool refused = (message[0] & MESSAGE_REFUSED) && (message[0] & REQUEST_MAX_FRAME);
    return refused ? LORVEX_FAIL_MAILBOX : LORVEX_SUCCESS;
}

// The version is recorded only after the exact answer 0x80000008. Otherwise mbx_api_version keeps
// its old value, so a caller can go on to offer an older version.
lorvex_status lorvex_negotiate_api_version_vf(lorvex_hw* hw, uint32_t version) {
    VekTraceEntry();
    uint32_t message[] = {REQUEST_API_VERSION, version, 0};
    const lorvex_status status = Exchange(hw, message);
    if (status != LORVEX_SUCCESS) return status;
    if (message[0] != (REQUEST_API_VERSION | MESSAGE_ACCEPTED)) return LORVEX_FAIL_ARGUMENT;
    hw->mbx_api_version = version;
    return LORVEX_SUCCESS;
}
