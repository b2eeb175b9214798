// The protocol between a physical function and the switch manager. Only whole messages pass, and
// the indexes of a header go round once, from 1 to 511. Version 0 is the handshake.
#include "module6/hardware/jorsk_mbx_transfer.h"
#include "module6/hardware/jorsk_osdep.h"

namespace {

using enum jorsk_mbx_state;

constexpr BIT_FIELD HEADER_ERROR = Bits(31, 28);
// The head is the next index its sender wants to read, the tail the index after its last offered
// word; equal indexes mean that nothing is unread.
constexpr BIT_FIELD HEADER_HEAD = Bits(27, 16);
constexpr BIT_FIELD HEADER_VERSION = Bits(15, 12);
constexpr BIT_FIELD HEADER_TAIL = Bits(11, 0);

constexpr uint16_t kVersion = 1;
constexpr uint16_t kMemoryLength = 512;
// The header takes the first word of the memory. An index is a word's distance from it, so 0 never
// names data.
constexpr uint16_t kDataWords = kMemoryLength - 1;

uint16_t Received(const jorsk_mbx_info* mailbox, BIT_FIELD field) {
    return static_cast<uint16_t>(GetBits(mailbox->header, field));
}

// The shared arithmetic counts two rounds; these three translate to it and back.
uint16_t PeerHead(const jorsk_mbx_info* mailbox, uint16_t head) {
    // A head greater than our tail is taken as lying before the tail's wrap. With tail 5 and head
    // 510 this gives 1021, six words behind 5 in a count of 1022.
    return mailbox->tail < head ? head + kDataWords : head;
}
uint16_t PeerTail(const jorsk_mbx_info* mailbox, uint16_t tail) {
    return tail < mailbox->head ? tail + kDataWords : tail;
}
uint16_t InFirstRound(uint16_t index) { return index > kDataWords ? index - kDataWords : index; }

// ---- Headers

uint32_t Header(uint16_t tail, uint16_t version, uint16_t head) {
    const uint32_t header = PutBits(PutBits(0u, HEADER_TAIL, tail), HEADER_VERSION, version);
    return PutBits(header, HEADER_HEAD, head);
}

void jorsk_sm_make_data_hdr(jorsk_mbx_info* mailbox) {
    if (mailbox->tail_length != 0) mailbox->pending_control |= JORSK_MAILBOX_REQUEST;
    mailbox->header = Header(mailbox->tail, mailbox->remote_version, mailbox->head);
}

void jorsk_sm_make_hdr(jorsk_mbx_info* mailbox, bool error) {
    // local_version is 0 once jorsk_sm_handle_version0 has closed the connection, so that last
    // answer adds no request.
    if (mailbox->local_version != 0) mailbox->pending_control |= JORSK_MAILBOX_REQUEST;
    const uint32_t header = Header(mailbox->tail, mailbox->remote_version, mailbox->head);
    mailbox->header = PutBits(header, HEADER_ERROR, error);
}

jorsk_status jorsk_sm_mbx_validate_fifo_hdr(const jorsk_mbx_info* mailbox) {
    VekTraceEntry();
    const uint16_t version = Received(mailbox, HEADER_VERSION);
    if (version == 0) return JORSK_SUCCESS;
    if (version != kVersion) return JORSK_FAIL_MBX_VERSION;

    const uint16_t head = Received(mailbox, HEADER_HEAD);
    const uint16_t tail = Received(mailbox, HEADER_TAIL);
    if (head == 0 || head > kDataWords) return JORSK_FAIL_MBX_HEAD;
    if (tail == 0 || tail > kDataWords) return JORSK_FAIL_MBX_TAIL;
    // The peer may acknowledge only what was sent: with tail 20 and tail_length 9, heads from 11
    // to 20 pass and 10 does not.
    const uint16_t unread = jorsk_mbx_distance(mailbox, PeerHead(mailbox, head), mailbox->tail);
    if (unread > mailbox->tail_length) return JORSK_FAIL_MBX_HEAD;
    const uint16_t offered = jorsk_mbx_distance(mailbox, mailbox->head, PeerTail(mailbox, tail));
    return offered <= kDataWords ? JORSK_SUCCESS : JORSK_FAIL_MBX_TAIL;
}

// ---- Data

jorsk_status jorsk_sm_mbx_receive(jorsk_hw* hw, jorsk_mbx_info* mailbox, uint16_t peer_tail) {
    VekTraceEntry();
    const jorsk_status status = jorsk_mbx_push_tail(hw, mailbox, PeerTail(mailbox, peer_tail));
    if (status != JORSK_SUCCESS) return status;
    jorsk_mbx_deliver_rx(hw, mailbox);
    // The beginning of an incomplete message is not acknowledged, but read again.
    mailbox->head = InFirstRound(jorsk_mbx_index_back(mailbox, mailbox->head, mailbox->pushed));
    // The words left over count as not received: with 3 of them and head at 20, head went back to
    // 17, where the next read begins.
    mailbox->pushed = 0;
    return JORSK_SUCCESS;
}

void jorsk_sm_mbx_transmit(jorsk_hw* hw, jorsk_mbx_info* mailbox, uint16_t peer_head) {
    VekTraceEntry();
    jorsk_mbx_consume_acked(hw, mailbox, PeerHead(mailbox, peer_head));

    // A chunk that filled the ring would look like an empty one.
    const jorsk_mbx_fifo* fifo = &mailbox->tx;
    // With messages of 5, 4 and 6 words and a tail_length of 12, whole becomes 5, then 9, and
    // stops, as 15 is too much. The tail then goes back by 3 and tail_length becomes 9.
    uint16_t whole = 0;
    while (whole < mailbox->tail_length) {
        const uint16_t next = whole + jorsk_tlv_words(jorsk_fifo_word(fifo, fifo->head + whole));
        if (next > mailbox->tail_length || next >= kDataWords) break;
        whole = next;
    }
    mailbox->tail =
        InFirstRound(jorsk_mbx_index_back(mailbox, mailbox->tail, mailbox->tail_length - whole));
    mailbox->tail_length = whole;
}

// In OPEN and DISCONNECT words may go out, so they are settled first and the header is built from
// the resulting tail. Other states send a bare header.
void jorsk_sm_make_reply(jorsk_hw* hw, jorsk_mbx_info* mailbox, uint16_t peer_head) {
    if (mailbox->state == OPEN || mailbox->state == DISCONNECT) {
        jorsk_sm_mbx_transmit(hw, mailbox, peer_head);
        if (mailbox->tail_length != 0 || mailbox->state == OPEN) {
            return jorsk_sm_make_data_hdr(mailbox);
        }
        mailbox->remote_version = 0;  // all is sent: this asks for the end
    }
    jorsk_sm_make_hdr(mailbox, false);
}

// ---- What each header does

void jorsk_sm_reset_connection(jorsk_mbx_info* mailbox) {
    jorsk_mbx_reset_transfer(mailbox);
    // local_version is what this side offers; remote_version 0 makes its headers handshakes until
    // the peer's version 0 arrives.
    mailbox->local_version = kVersion;
    mailbox->remote_version = 0;
    mailbox->tail = mailbox->head = 1;
    mailbox->state = CONNECT;
}

// No branch leaves the state at OPEN or DISCONNECT, so the reply is a bare header and the head
// passed with it goes unused.
void jorsk_sm_handle_version0(jorsk_hw* hw, jorsk_mbx_info* mailbox) {
    if (mailbox->state == CONNECT) {
        // The answer to the peer's version 0 now carries version 1; a version 1 in return opens
        // the connection in jorsk_sm_handle_version1.
        mailbox->remote_version = mailbox->local_version;
    } else if (mailbox->state == OPEN) {
        jorsk_sm_reset_connection(mailbox);
    } else if (mailbox->state == DISCONNECT) {
        mailbox->state = CLOSED;
        mailbox->local_version = mailbox->remote_version = 0;
    }
    jorsk_sm_make_reply(hw, mailbox, mailbox->tail);
}

jorsk_status jorsk_sm_handle_version1(jorsk_hw* hw, jorsk_mbx_info* mailbox) {
    const uint16_t head = Received(mailbox, HEADER_HEAD);
    if (mailbox->state == CONNECT && mailbox->remote_version != 0) {
        if (mailbox->remote_version != kVersion) return JORSK_FAIL_MBX_VERSION;
        // The header that opens the connection may already offer words, so it goes on to the
        // receive below.
        mailbox->state = OPEN;
    }
    // Before the handshake is answered, the header is one of an earlier connection.
    if (mailbox->state != CONNECT) {
        const jorsk_status status =
            jorsk_sm_mbx_receive(hw, mailbox, Received(mailbox, HEADER_TAIL));
        if (status != JORSK_SUCCESS) return status;
    }
    jorsk_sm_make_reply(hw, mailbox, head);
    return JORSK_SUCCESS;
}

// Returns to the start of the handshake or, when disconnecting, asks for the end with version 0.
// It serves the peer's error headers and this side's own failures.
void jorsk_sm_handle_error(jorsk_mbx_info* mailbox) {
    if (mailbox->state == CONNECT && mailbox->remote_version != 0) {
        mailbox->local_version = kVersion;
        mailbox->remote_version = 0;
    } else if (mailbox->state == OPEN) {
        jorsk_sm_reset_connection(mailbox);
    } else if (mailbox->state == DISCONNECT) {
        mailbox->remote_version = 0;
    }
    jorsk_sm_make_hdr(mailbox, false);
}

jorsk_status HandleHeader(jorsk_hw* hw, jorsk_mbx_info* mailbox) {
    const jorsk_status status = jorsk_sm_mbx_validate_fifo_hdr(mailbox);
    if (status != JORSK_SUCCESS) return status;
    if (Received(mailbox, HEADER_ERROR) != 0) {
        jorsk_sm_handle_error(mailbox);
    } else if (Received(mailbox, HEADER_VERSION) == 0) {
        jorsk_sm_handle_version0(hw, mailbox);
    } else {
        return jorsk_sm_handle_version1(hw, mailbox);
    }
    return JORSK_SUCCESS;
}

// ---- Operations

jorsk_status jorsk_sm_mbx_process(jorsk_hw* hw, jorsk_mbx_info* mailbox) {
    VekTraceEntry();
    if (mailbox->state == CLOSED) return JORSK_SUCCESS;
    jorsk_status status = jorsk_mbx_read(hw, mailbox);
    if (status != JORSK_SUCCESS) return status;
    status = HandleHeader(hw, mailbox);
    if (status != JORSK_SUCCESS) {
        // The order matters: the recovery settles versions and indexes and builds a plain header,
        // which the next line replaces by one marked as an error. The peer gets that header, the
        // caller the status.
        jorsk_sm_handle_error(mailbox);
        jorsk_sm_make_hdr(mailbox, true);
    }
    jorsk_mbx_write(hw, mailbox);
    return status;
}

// Only starts the handshake: the state becomes OPEN after jorsk_sm_mbx_process has met version 0
// and then version 1 from the peer.
jorsk_status jorsk_sm_mbx_connect(jorsk_hw* hw, jorsk_mbx_info* mailbox) {
    VekTraceEntry();
    if (mailbox->rx.buffer == nullptr) return JORSK_FAIL_MBX_FULL;
    if (mailbox->state != CLOSED) return JORSK_FAIL_MBX_BUSY;
    mailbox->timeout = JORSK_MBX_RETRIES;
    jorsk_sm_reset_connection(mailbox);
    // This assigns and does not add, so it must come before jorsk_sm_make_hdr, which adds the
    // request.
    mailbox->pending_control =
        JORSK_MAILBOX_INTERRUPT_ON | JORSK_MAILBOX_PEER_ACKNOWLEDGED | JORSK_MAILBOX_PEER_REQUESTED;
    jorsk_sm_make_hdr(mailbox, false);
    jorsk_mbx_write(hw, mailbox);
    return JORSK_SUCCESS;
}

void jorsk_sm_mbx_disconnect(jorsk_hw* hw, jorsk_mbx_info* mailbox) {
    VekTraceEntry();
    jorsk_mbx_wind_down(hw, mailbox);
    // Closed however the wind-down ended, so jorsk_sm_mbx_process does nothing until the next
    // connect.
    mailbox->state = CLOSED;
    mailbox->remote_version = 0;
    jorsk_mbx_reset_transfer(mailbox);
    jorsk_mbx_fall_silent(hw, mailbox);
}

}  // namespace

jorsk_status jorsk_sm_mbx_init(jorsk_hw* hw, jorsk_mbx_info* mailbox,
                               const jorsk_message_handler* handlers) {
    VekTraceEntry();
    mailbox->control_register = JORSK_MANAGER_MAILBOX_CONTROL;
    mailbox->memory_register = JORSK_MANAGER_MAILBOX_MEMORY;
    const jorsk_status status = jorsk_mbx_prepare(mailbox, handlers, kMemoryLength);
    if (status != JORSK_SUCCESS) return status;
    mailbox->ops.connect = jorsk_sm_mbx_connect;
    mailbox->ops.disconnect = jorsk_sm_mbx_disconnect;
    mailbox->ops.process = jorsk_sm_mbx_process;
    return JORSK_SUCCESS;
}

void jorsk_sm_simulate_manager(jorsk_hw* hw, const jorsk_mbx_info* mailbox) {
    const uint32_t peer = jorsk_mbx_peer_register(mailbox);
    const uint16_t version = GetBits(mailbox->header, HEADER_VERSION);
    // Keeps a tail that jorsk_sm_simulate_first_reply has moved, so its words stay on offer; a
    // handshake starts again at 1.
    const uint16_t tail = version != 0 ? GetBits(jorsk_read(hw, peer), HEADER_TAIL) : 1;
    jorsk_write(hw, peer, Header(tail, version, mailbox->tail));
    if (mailbox->pending_control & JORSK_MAILBOX_REQUEST) {
        jorsk_write(hw, mailbox->control_register, JORSK_MAILBOX_SIMULATED_REQUEST);
    }
}

void jorsk_sm_simulate_first_reply(jorsk_hw* hw, const jorsk_mbx_info* mailbox,
                                   const uint32_t* reply) {
    const uint32_t peer = jorsk_mbx_peer_register(mailbox);
    const uint32_t header = jorsk_read(hw, peer);
    if (GetBits(header, HEADER_TAIL) != 1) return;
    const uint32_t words = jorsk_tlv_words(*reply);
    for (uint32_t n = 0; n < words; ++n) jorsk_write(hw, peer + 1 + n, reply[n]);
    // The tail lies in the lowest bits, so the sum moves it: a reply of 4 words takes it from 1 to
    // 5. More than 510 words would carry it past 511. The words must be in place before the header
    // offers them.
    jorsk_write(hw, peer, header + words);
}
