// The protocol between a physical and a virtual function. Messages pass in chunks of seven words,
// and every header carries a CRC of all data since the connection was made.
#include "module6/hardware/jorsk_mbx.h"

#include <array>
#include <bit>

#include "module6/hardware/jorsk_mbx_transfer.h"
#include "module6/hardware/jorsk_osdep.h"

namespace {

using enum jorsk_mbx_state;

// Data and disconnect headers carry a CRC here, connect the longest message, error the code.
// 0x7F'010C is a connect with head 1, tail 0 and a longest message of 127 words.
constexpr BIT_FIELD HEADER_ARGUMENT = Bits(31, 16);  // CRC, longest message or error code
constexpr BIT_FIELD HEADER_RESERVED = Bits(15, 12);
constexpr BIT_FIELD HEADER_HEAD = JORSK_MBX_HEADER_HEAD;
constexpr BIT_FIELD HEADER_TAIL = Bits(7, 4);
constexpr BIT_FIELD HEADER_TYPE = Bits(3, 0);

constexpr uint32_t TYPE_DATA = 8;
constexpr uint32_t TYPE_CONNECT = 12;
constexpr uint32_t TYPE_DISCONNECT = 13;
constexpr uint32_t TYPE_ERROR = 14;

// Each side owns one half, and its first word is the header; the other seven hold data.
constexpr uint16_t kMemoryLength = JORSK_MAILBOX_WORDS / 2;
constexpr uint16_t kChunkWords = kMemoryLength - 1;

uint16_t Received(const jorsk_mbx_info* mailbox, BIT_FIELD field) {
    return static_cast<uint16_t>(GetBits(mailbox->header, field));
}

// ---- CRC

constexpr uint16_t kCrcSeed = 0xFFFF;
constexpr uint16_t kReflectedPolynomial = 0xAC9A;

// Entry b is the effect of shifting byte b out, lowest bit first, so that jorsk_mbx_crc16 needs
// one lookup for each byte.
constexpr std::array<uint16_t, 256> kCrcTable = [] {
    std::array<uint16_t, 256> table = {};
    for (uint16_t byte = 0; byte < table.size(); ++byte) {
        uint16_t crc = byte;
        for (int bit = 0; bit < 8; ++bit) crc = crc >> 1 ^ (crc & 1 ? kReflectedPolynomial : 0);
        table[byte] = crc;
    }
    return table;
}();

// Of a word that counts as one half only, the upper half is XORed into the result: a header with
// the right CRC gives 0.
uint16_t jorsk_mbx_crc16(const uint32_t* words, uint16_t seed, uint32_t halves) {
    uint32_t value = seed;
    for (uint32_t half = 0; half < halves; ++half) {
        // The whole word goes in at once. Two byte steps use up its low half and move the high
        // half down, where the next two steps find it; if there are none, it stays in the result.
        if (half % 2 == 0) value ^= words[half / 2];
        value = value >> 8 ^ kCrcTable[value & 0xFF];
        value = value >> 8 ^ kCrcTable[value & 0xFF];
    }
    return static_cast<uint16_t>(value);
}

uint16_t jorsk_fifo_crc16(const jorsk_mbx_fifo* fifo, uint32_t position, uint16_t words,
                          uint16_t crc) {
    // Word by word, because a chunk may run past the end of the buffer and go on at its start.
    // Each result seeds the next, so a CRC can be continued from any word; with no words it comes
    // back unchanged.
    for (uint32_t n = 0; n < words; ++n) {
        crc = jorsk_mbx_crc16(&jorsk_fifo_word(fifo, position + n), crc, 2);
    }
    return crc;
}

// The local CRC, continued over the first words of the current chunk.
uint16_t CrcWithChunk(const jorsk_mbx_info* mailbox, uint16_t words) {
    return jorsk_fifo_crc16(&mailbox->tx, mailbox->tx.head + mailbox->pulled, words,
                            mailbox->local_crc);
}

// Folds in what the peer has just acknowledged. The words are found through the FIFO's head and
// `pulled`, so this has to happen before jorsk_mbx_consume_acked moves on.
void jorsk_mbx_advance_local_crc(jorsk_mbx_info* mailbox, uint16_t peer_head) {
    mailbox->local_crc = CrcWithChunk(mailbox, jorsk_mbx_acknowledged(mailbox, peer_head));
}

jorsk_status jorsk_mbx_check_remote_crc(jorsk_mbx_info* mailbox) {
    // The words of the last pass are already in the FIFO, at the end of the unfinished message.
    // With 10 words pushed, 3 of them new, the CRC goes on from the eighth.
    const uint32_t start = mailbox->rx.tail + mailbox->pushed - mailbox->head_length;
    mailbox->remote_crc =
        jorsk_fifo_crc16(&mailbox->rx, start, mailbox->head_length, mailbox->remote_crc);
    const bool matches = jorsk_mbx_crc16(&mailbox->header, mailbox->remote_crc, 1) == 0;
    return matches ? JORSK_SUCCESS : JORSK_FAIL_MBX_CRC;
}

// ---- Headers

uint32_t Header(uint32_t type, uint16_t tail, uint16_t head, uint16_t argument = 0) {
    const uint32_t header = PutBits(PutBits(type, HEADER_TAIL, tail), HEADER_HEAD, head);
    return PutBits(header, HEADER_ARGUMENT, argument);
}

uint32_t WithCrc(uint32_t header, uint16_t crc) {
    // The argument must still be 0 here: it would be XORed into the result. Once the CRC is in its
    // place, the receiver's calculation cancels it to 0.
    return PutBits(header, HEADER_ARGUMENT, jorsk_mbx_crc16(&header, crc, 1));
}

// Offers the largest message this side can take, 127 words for a FIFO of 128. Tail 0 marks a
// header without data; the peer takes the head as the place to write to.
void jorsk_mbx_make_connect_hdr(jorsk_mbx_info* mailbox) {
    mailbox->pending_control |= JORSK_MAILBOX_REQUEST;
    mailbox->header = Header(TYPE_CONNECT, 0, mailbox->head, mailbox->rx.size - 1);
}

void jorsk_mbx_make_data_hdr(jorsk_mbx_info* mailbox) {
    // A header that brings no words just acknowledges and asks for nothing.
    if (mailbox->tail_length != 0) mailbox->pending_control |= JORSK_MAILBOX_REQUEST;
    // The chunk is added to a copy of the CRC. `local_crc` itself waits for the acknowledgement.
    mailbox->header = WithCrc(Header(TYPE_DATA, mailbox->tail, mailbox->head),
                              CrcWithChunk(mailbox, mailbox->tail_length));
}

void jorsk_mbx_make_disconnect_hdr(jorsk_mbx_info* mailbox) {
    mailbox->pending_control |= JORSK_MAILBOX_ACKNOWLEDGE;
    mailbox->header =
        WithCrc(Header(TYPE_DISCONNECT, mailbox->tail, mailbox->head), mailbox->local_crc);
}

// As the peer would write it.
void jorsk_mbx_make_peer_disconnect_hdr(jorsk_mbx_info* mailbox) {
    mailbox->pending_control |= JORSK_MAILBOX_ACKNOWLEDGE;
    mailbox->header =
        WithCrc(Header(TYPE_DISCONNECT, mailbox->head, mailbox->tail), mailbox->local_crc);
}

// Assigns the control bits where the others add to them, so an acknowledgement that was pending is
// dropped. The code is cut to 16 bits: -497 becomes 0xFE0F.
void jorsk_mbx_make_error_hdr(jorsk_mbx_info* mailbox, jorsk_status error) {
    mailbox->pending_control = JORSK_MAILBOX_REQUEST;
    mailbox->header = Header(TYPE_ERROR, 0, mailbox->head, static_cast<uint16_t>(error));
}

void jorsk_mbx_make_reply(jorsk_hw* hw, jorsk_mbx_info* mailbox, uint16_t peer_head) {
    // Without a connection there is nothing to acknowledge, so the peer's head is ignored in these
    // two states.
    if (mailbox->state == CONNECT) return jorsk_mbx_make_connect_hdr(mailbox);
    if (mailbox->state == CLOSED) return jorsk_mbx_make_disconnect_hdr(mailbox);
    jorsk_mbx_advance_local_crc(mailbox, peer_head);
    jorsk_mbx_consume_acked(hw, mailbox, peer_head);
    // In DISCONNECT the queue is drained first: data headers go out while words are
    // unacknowledged, then the disconnect header.
    if (mailbox->tail_length != 0 || mailbox->state == OPEN) {
        jorsk_mbx_make_data_hdr(mailbox);
    } else {
        jorsk_mbx_make_disconnect_hdr(mailbox);
    }
}

// Positions run from 1 to 14, twice the seven data words, so that a full chunk can be told from an
// empty one. Seven words from position 1 lead to tail 8, three more to 11.
bool IsIndex(uint16_t index) { return index != 0 && index != MaxBits(HEADER_HEAD); }

jorsk_status jorsk_mbx_validate_msg_hdr(const jorsk_mbx_info* mailbox) {
    VekTraceEntry();
    if (Received(mailbox, HEADER_RESERVED) != 0) return JORSK_FAIL_MBX_RESERVED_BITS;
    const uint16_t type = Received(mailbox, HEADER_TYPE);
    const uint16_t head = Received(mailbox, HEADER_HEAD);
    const uint16_t tail = Received(mailbox, HEADER_TAIL);

    if (type == TYPE_DATA || type == TYPE_DISCONNECT) {
        // A disconnect brings no words, so its tail must be where this side has stopped reading.
        if (type == TYPE_DISCONNECT && tail != mailbox->head) return JORSK_FAIL_MBX_TAIL;
        // The peer can acknowledge no more than is under way. With this side's tail at 1 and
        // nothing unacknowledged, head 2 is refused.
        if (!IsIndex(head) ||
            jorsk_mbx_distance(mailbox, head, mailbox->tail) > mailbox->tail_length) {
            return JORSK_FAIL_MBX_HEAD;
        }
        // With this side's head at 1, tail 8 is a full chunk and tail 9 one word too many.
        if (!IsIndex(tail) || jorsk_mbx_distance(mailbox, mailbox->head, tail) > kChunkWords) {
            return JORSK_FAIL_MBX_TAIL;
        }
        return JORSK_SUCCESS;
    }
    if (type == TYPE_CONNECT) {
        // The size must hold a chunk and be one less than a power of two: 7, 63 and 127 pass, 3
        // and 64 do not. In 32 bits, 0xFFFF + 1 does not wrap to 0.
        const uint32_t size = Received(mailbox, HEADER_ARGUMENT);
        if (size < kChunkWords || !std::has_single_bit(size + 1)) return JORSK_FAIL_MBX_SIZE;
    } else if (type != TYPE_ERROR) {
        return JORSK_FAIL_MBX_TYPE;
    }
    // Connect and error headers may name any position, because the handlers take it as this side's
    // new tail instead of comparing it with the old one.
    if (!IsIndex(head)) return JORSK_FAIL_MBX_HEAD;
    return tail == 0 ? JORSK_SUCCESS : JORSK_FAIL_MBX_TAIL;
}

// ---- What each header does

bool HasConnection(const jorsk_mbx_info* mailbox) {
    return mailbox->state == OPEN || mailbox->state == DISCONNECT;
}

// Positions and CRCs restart together, since each CRC covers the whole stream from the start of a
// connection.
void RestartStreams(jorsk_mbx_info* mailbox) {
    jorsk_mbx_reset_transfer(mailbox);
    mailbox->local_crc = mailbox->remote_crc = kCrcSeed;
}

void jorsk_mbx_reset_connection(jorsk_mbx_info* mailbox) {
    RestartStreams(mailbox);
    // An open mailbox tries to connect again; one that was leaving is done.
    mailbox->state = mailbox->state == OPEN ? CONNECT : CLOSED;
}

// Messages can be queued before the peer has told its limit. Those at the front of the queue that
// exceed it are dropped: with a limit of 63, one of 64 words goes and one of 63 stays.
void jorsk_mbx_update_max_size(jorsk_mbx_info* mailbox, uint16_t size) {
    VekTraceEntry();
    mailbox->longest_message = size;
    while (jorsk_fifo_first_length(&mailbox->tx) > size) jorsk_mbx_drop_unsent(mailbox);
}

jorsk_status jorsk_mbx_handle_connect(jorsk_hw* hw, jorsk_mbx_info* mailbox) {
    const uint16_t size = Received(mailbox, HEADER_ARGUMENT);
    // A connect in an existing connection means that the peer has started anew. An open mailbox
    // answers with its own connect, a leaving one with a disconnect.
    if (HasConnection(mailbox)) {
        jorsk_mbx_reset_connection(mailbox);
    } else if (size > mailbox->rx.size) {
        mailbox->longest_message = mailbox->rx.size - 1;  // the peer has to come down to it
    } else {
        mailbox->state = OPEN;
        jorsk_mbx_update_max_size(mailbox, size);
    }
    // Data will be written where the peer says it reads. Passed on as the acknowledged position
    // too, it acknowledges nothing.
    mailbox->tail = Received(mailbox, HEADER_HEAD);
    jorsk_mbx_make_reply(hw, mailbox, mailbox->tail);
    return JORSK_SUCCESS;
}

jorsk_status jorsk_mbx_process_data(jorsk_hw* hw, jorsk_mbx_info* mailbox) {
    VekTraceEntry();
    const uint16_t head = Received(mailbox, HEADER_HEAD);
    // Data in answer to a connect shows that the peer has accepted it, so no connect header of its
    // own is awaited.
    if (mailbox->state == CONNECT) {
        mailbox->tail = head;
        mailbox->state = OPEN;
    }
    // The words must be in the FIFO before the CRC can run over them, and the CRC must match
    // before handlers see a message.
    jorsk_status status = jorsk_mbx_push_tail(hw, mailbox, Received(mailbox, HEADER_TAIL));
    if (status == JORSK_SUCCESS) status = jorsk_mbx_check_remote_crc(mailbox);
    if (status != JORSK_SUCCESS) return status;
    jorsk_mbx_deliver_rx(hw, mailbox);
    jorsk_mbx_make_reply(hw, mailbox, head);
    return JORSK_SUCCESS;
}

jorsk_status jorsk_mbx_handle_disconnect(jorsk_hw* hw, jorsk_mbx_info* mailbox) {
    const uint16_t head = Received(mailbox, HEADER_HEAD);
    // A peer may not leave in the middle of a message.
    if (mailbox->pushed != 0) return JORSK_FAIL_MBX_TAIL;
    // No words came with this header; the count of an earlier pass would run old words through the
    // CRC again.
    mailbox->head_length = 0;
    const jorsk_status status = jorsk_mbx_check_remote_crc(mailbox);
    if (status != JORSK_SUCCESS) return status;
    // What is still queued goes out first.
    if (HasConnection(mailbox) && jorsk_mbx_tx_is_empty(mailbox)) {
        // With nothing left to send, the peer must have acknowledged everything.
        if (head != mailbox->tail) return JORSK_FAIL_MBX_HEAD;
        jorsk_mbx_reset_connection(mailbox);
    }
    jorsk_mbx_make_reply(hw, mailbox, head);
    return JORSK_SUCCESS;
}

jorsk_status jorsk_mbx_handle_error(jorsk_hw* hw, jorsk_mbx_info* mailbox) {
    if (HasConnection(mailbox)) {
        RestartStreams(mailbox);
        mailbox->tail = Received(mailbox, HEADER_HEAD);
        if (mailbox->state == DISCONNECT) {
            // Made directly, because the state stays DISCONNECT and jorsk_mbx_make_reply would not
            // choose a connect header for it.
            jorsk_mbx_make_connect_hdr(mailbox);
            return JORSK_SUCCESS;
        }
        mailbox->state = CONNECT;
    }
    jorsk_mbx_make_reply(hw, mailbox, mailbox->tail);
    return JORSK_SUCCESS;
}

jorsk_status HandleHeader(jorsk_hw* hw, jorsk_mbx_info* mailbox) {
    const jorsk_status status = jorsk_mbx_validate_msg_hdr(mailbox);
    if (status != JORSK_SUCCESS) return status;
    const uint16_t type = Received(mailbox, HEADER_TYPE);
    if (type == TYPE_DATA) return jorsk_mbx_process_data(hw, mailbox);
    if (type == TYPE_CONNECT) return jorsk_mbx_handle_connect(hw, mailbox);
    if (type == TYPE_DISCONNECT) return jorsk_mbx_handle_disconnect(hw, mailbox);
    // Validation has refused all other types, so this is an error header.
    return jorsk_mbx_handle_error(hw, mailbox);
}

// ---- Operations

jorsk_status jorsk_mbx_process(jorsk_hw* hw, jorsk_mbx_info* mailbox) {
    if (mailbox->state == CLOSED) return JORSK_SUCCESS;
    jorsk_status status = jorsk_mbx_read(hw, mailbox);
    if (status != JORSK_SUCCESS) return status;
    status = HandleHeader(hw, mailbox);
    // The peer learns of the failure through the header and the caller through the status. The
    // header is written either way.
    if (status != JORSK_SUCCESS) jorsk_mbx_make_error_hdr(mailbox, status);
    jorsk_mbx_write(hw, mailbox);
    return status;
}

jorsk_status jorsk_mbx_connect(jorsk_hw* hw, jorsk_mbx_info* mailbox) {
    // The buffer is null in a record that was not initialised.
    if (mailbox->rx.buffer == nullptr) return JORSK_FAIL_MBX_FULL;
    if (mailbox->state != CLOSED) return JORSK_FAIL_MBX_BUSY;
    mailbox->timeout = JORSK_MBX_RETRIES;
    mailbox->state = CONNECT;
    jorsk_mbx_reset_transfer(mailbox);

    // Whatever an earlier peer left there must not be taken for an answer.
    jorsk_mbx_make_peer_disconnect_hdr(mailbox);
    jorsk_write(hw, jorsk_mbx_peer_register(mailbox), mailbox->header);

    // Assigned, not added: this discards the acknowledgement bit that the header made for the
    // peer's half has left, and a single control write goes out.
    mailbox->pending_control =
        JORSK_MAILBOX_INTERRUPT_ON | JORSK_MAILBOX_PEER_ACKNOWLEDGED | JORSK_MAILBOX_PEER_REQUESTED;
    jorsk_mbx_make_connect_hdr(mailbox);
    jorsk_mbx_write(hw, mailbox);
    return JORSK_SUCCESS;
}

void jorsk_mbx_disconnect(jorsk_hw* hw, jorsk_mbx_info* mailbox) {
    // The order matters: first what is under way gets its time, then positions and CRCs are reset,
    // and last the mailbox falls silent.
    jorsk_mbx_wind_down(hw, mailbox);
    jorsk_mbx_reset_connection(mailbox);
    jorsk_mbx_fall_silent(hw, mailbox);
}

}  // namespace

jorsk_status jorsk_pfvf_mbx_init(jorsk_hw* hw, jorsk_mbx_info* mailbox,
                                 const jorsk_message_handler* handlers, uint8_t vf_index) {
    VekTraceEntry();
    if (hw->mac.type == jorsk_mac_virtual) {
        mailbox->control_register = JORSK_VF_MAILBOX_CONTROL;
        mailbox->memory_register = JORSK_VF_MAILBOX_MEMORY;
    } else if (hw->mac.type == jorsk_mac_physical && vf_index < JORSK_MOST_VFS) {
        mailbox->control_register = JORSK_MAILBOX_CONTROL(vf_index);
        mailbox->memory_register = JORSK_MAILBOX_MEMORY(vf_index);
    } else {
        return JORSK_FAIL_MBX_UNUSABLE;
    }
    // Comes after the choice of registers, so a bad index is reported before the handler table is
    // looked at, and a refused table leaves these operations unset.
    const jorsk_status status = jorsk_mbx_prepare(mailbox, handlers, kMemoryLength);
    if (status != JORSK_SUCCESS) return status;
    // The first valid position, as 0 means no data in a connect or error header.
    mailbox->tail = mailbox->head = 1;
    mailbox->local_crc = mailbox->remote_crc = kCrcSeed;
    mailbox->ops.connect = jorsk_mbx_connect;
    mailbox->ops.disconnect = jorsk_mbx_disconnect;
    mailbox->ops.process = jorsk_mbx_process;
    return JORSK_SUCCESS;
}
