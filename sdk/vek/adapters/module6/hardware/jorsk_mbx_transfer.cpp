/*
 * Moves messages between two software FIFOs and a shared memory, of which each side writes one
 * half: a header word, then a ring of data words. A pass begins with jorsk_mbx_read, which takes
 * the peer's header, and ends with jorsk_mbx_write, which publishes our own. Between them
 * jorsk_mbx_push_tail copies words in and jorsk_mbx_consume_acked copies words out. The count
 * pushed covers received words past rx.tail that form no whole message yet, and pulled covers
 * words past tx.head that the peer has already read, so the FIFOs' own heads and tails stay on
 * message boundaries.
 */
#include "module6/hardware/jorsk_mbx_transfer.h"

#include <cstring>

#include "module6/hardware/jorsk_osdep.h"

namespace {

constexpr uint32_t kRetryDelayUs = 500;
constexpr int32_t kDisconnectUs = 500;
constexpr int32_t kDisconnectPauseUs = 19;

// Index arithmetic needs a memory length that is a power of two. With 16 words the mask is 31,
// there are 15 data words, and indexes run from 1 to 30.
uint16_t IndexMask(const jorsk_mbx_info* mailbox) { return 2 * mailbox->memory_length - 1; }

uint16_t Smaller(uint16_t a, uint16_t b) { return a < b ? a : b; }

// Calls visit(n, word of the half) for the chunk of `count` words that ends before `end`.
template <typename Visit>
void ForEachChunkWord(const jorsk_mbx_info* mailbox, uint16_t end, uint16_t count, Visit visit) {
    const uint32_t length = mailbox->memory_length;
    const uint32_t first = jorsk_mbx_index_back(mailbox, end, count);
    // The second lap is shifted by one because the header word has no index: with 16 words, index
    // 15 is word 15, but index 16 becomes 17 and, masked, word 1.
    uint32_t word = first >= length ? first + 1 : first;
    for (uint32_t n = 0; n < count; ++n, ++word) {
        word &= length - 1;
        if (word == 0) word = 1;  // word 0 is the header
        visit(n, word);
    }
}

void jorsk_mbx_write_copy(jorsk_hw* hw, jorsk_mbx_info* mailbox) {
    VekTraceEntry();
    // The peer has read the first pulled words of the queue, so the chunk continues after them.
    const uint32_t start = mailbox->tx.head + mailbox->pulled;
    ForEachChunkWord(mailbox, mailbox->tail, mailbox->tail_length, [&](uint32_t n, uint32_t word) {
        jorsk_write(hw, mailbox->memory_register + word, jorsk_fifo_word(&mailbox->tx, start + n));
        ++mailbox->counters.tx_memory_words;
    });
}

void jorsk_mbx_read_copy(jorsk_hw* hw, jorsk_mbx_info* mailbox) {
    VekTraceEntry();
    // New words go behind those of the incomplete message. The mailbox's head must already lie
    // past the chunk, since the words are found by counting back from it.
    const uint32_t start = mailbox->rx.tail + mailbox->pushed;
    const uint32_t peer = jorsk_mbx_peer_register(mailbox);
    ForEachChunkWord(mailbox, mailbox->head, mailbox->head_length, [&](uint32_t n, uint32_t word) {
        jorsk_fifo_word(&mailbox->rx, start + n) = jorsk_read(hw, peer + word);
        ++mailbox->counters.rx_memory_words;
    });
}

// A message that is still incomplete must fit into the receive FIFO, or it would never end.
jorsk_status jorsk_mbx_validate_msg_size(const jorsk_mbx_info* mailbox, uint16_t new_words) {
    VekTraceEntry();
    const uint32_t total = mailbox->pushed + new_words;
    uint32_t walked = 0;
    uint32_t length = 0;
    // Hops from one message's first word to the next. With 3 words pushed and 5 new ones, messages
    // of 6 and 10 words reach 16, past the total of 8, so the last is incomplete and its 10 words
    // are held against longest_message.
    for (; walked < total; walked += length) {
        length = jorsk_tlv_words(jorsk_fifo_word(&mailbox->rx, mailbox->rx.tail + walked));
    }
    return walked > total && length > mailbox->longest_message ? JORSK_FAIL_MBX_SIZE
                                                               : JORSK_SUCCESS;
}

// Ids must rise strictly, which also rules out duplicates. The end entry takes part in the
// comparison, so JORSK_TLV_END has to exceed the id before it. Null counts as sorted.
bool AreRulesSorted(const jorsk_attribute_rule* rules) {
    for (; rules != nullptr && rules->id != JORSK_TLV_END; ++rules) {
        if (rules->id >= JORSK_TLV_RESULT_COUNT || rules[1].id <= rules->id) return false;
    }
    return true;
}

}  // namespace

// ---- FIFOs

uint16_t jorsk_fifo_first_length(const jorsk_mbx_fifo* fifo) {
    return jorsk_fifo_used(fifo) != 0 ? jorsk_tlv_words(jorsk_fifo_word(fifo, fifo->head)) : 0;
}

jorsk_status jorsk_fifo_enqueue(jorsk_mbx_fifo* fifo, const uint32_t* message) {
    VekTraceEntry();
    const uint16_t length = jorsk_tlv_words(*message);
    // Waiting cannot help here, whereas a full FIFO may drain; jorsk_mbx_enqueue_message retries
    // only in the second case.
    if (length > fifo->size) return JORSK_FAIL_MBX_SIZE;
    if (length > jorsk_fifo_free(fifo)) return JORSK_FAIL_MBX_FULL;
    // Positions run on freely and are masked at each access, so the FIFO size must be a power of
    // two. The 16-bit difference survives an overflow: tail 2 less head 65534 is 4 words used.
    for (uint32_t n = 0; n < length; ++n) jorsk_fifo_word(fifo, fifo->tail + n) = message[n];
    fifo->tail += length;
    return JORSK_SUCCESS;
}

// ---- Indexes

uint16_t jorsk_mbx_distance(const jorsk_mbx_info* mailbox, uint16_t from, uint16_t to) {
    uint16_t distance = to - from;
    // With 16 words, from 28 to 3 gives -25, then -27, and masked 5: the steps 29, 30, 1, 2 and 3.
    if (distance > to) distance -= 2;  // it has wrapped, past the two that are left out
    return distance & IndexMask(mailbox);
}

uint16_t jorsk_mbx_index_ahead(const jorsk_mbx_info* mailbox, uint16_t index, uint16_t words) {
    // The extra one carries an index over the left-out mask value. With 16 words, 28 and 3 would
    // stop at 31; instead 32 is masked to 0, which is not above 28, and the result is 1.
    const uint16_t beyond = (index + words + 1) & IndexMask(mailbox);
    return beyond > index ? beyond - 1 : beyond + 1;
}

uint16_t jorsk_mbx_index_back(const jorsk_mbx_info* mailbox, uint16_t index, uint16_t words) {
    // The mirror image of jorsk_mbx_index_ahead: with 16 words, 5 back from 3 gives -3, masked 29,
    // which is above 3, so the result is 28.
    const uint16_t beyond = (index - words - 1) & IndexMask(mailbox);
    return beyond < index ? beyond + 1 : beyond - 1;
}

// ---- Operations

jorsk_status jorsk_mbx_validate_handlers(const jorsk_message_handler* handlers) {
    if (handlers == nullptr) return JORSK_SUCCESS;
    for (; handlers->id != JORSK_TLV_END; ++handlers) {
        if (handlers->handle == nullptr || handlers[1].id <= handlers->id ||
            !AreRulesSorted(handlers->attributes)) {
            return JORSK_FAIL_PARAMETER;
        }
    }
    // The end entry needs a handler too, though its attribute rules are not checked.
    return handlers->handle != nullptr ? JORSK_SUCCESS : JORSK_FAIL_PARAMETER;
}

jorsk_status jorsk_mbx_register_handlers(jorsk_mbx_info* mailbox,
                                         const jorsk_message_handler* handlers) {
    const jorsk_status status = jorsk_mbx_validate_handlers(handlers);
    // Only the pointer is kept, so the table must live as long as the mailbox uses it. After a
    // refusal the former table stays.
    if (status == JORSK_SUCCESS) mailbox->handlers = handlers;
    return status;
}

bool jorsk_mbx_rx_has_message(const jorsk_mbx_info* mailbox) {
    const uint16_t length = jorsk_fifo_first_length(&mailbox->rx);
    // The length is what the first word claims, so it is compared with the words really there.
    return length != 0 && length <= jorsk_fifo_used(&mailbox->rx);
}

bool jorsk_mbx_tx_has_room(const jorsk_mbx_info* mailbox, uint16_t words) {
    return mailbox->state == jorsk_mbx_state::OPEN && jorsk_fifo_free(&mailbox->tx) >= words;
}

bool jorsk_mbx_tx_is_empty(const jorsk_mbx_info* mailbox) {
    // A message leaves the FIFO only when the peer has read all of it or it is dropped, so one
    // under way still counts.
    return jorsk_fifo_used(&mailbox->tx) == 0;
}

jorsk_status jorsk_mbx_enqueue_message(jorsk_hw* hw, jorsk_mbx_info* mailbox,
                                       const uint32_t* message) {
    if (mailbox->state == jorsk_mbx_state::CLOSED ||
        mailbox->state == jorsk_mbx_state::DISCONNECT) {
        return JORSK_FAIL_MBX_UNUSABLE;
    }
    jorsk_status status = jorsk_fifo_enqueue(&mailbox->tx, message);
    if (status == JORSK_FAIL_MBX_SIZE) return status;
    // The timeout is a budget shared by all calls and is not refilled here: once it is 0, a full
    // FIFO fails at once. Each retry runs a pass, which can make room.
    while (status != JORSK_SUCCESS && mailbox->timeout != 0) {
        --mailbox->timeout;
        VekDelayMicroseconds(mailbox->retry_delay_us);
        (void)mailbox->ops.process(hw, mailbox);
        status = jorsk_fifo_enqueue(&mailbox->tx, message);
    }
    if (status != JORSK_SUCCESS) ++mailbox->counters.tx_busy;
    // With no chunk in the memory, a pass is started now; otherwise the message follows once the
    // peer has read on.
    if (mailbox->tail_length == 0) (void)mailbox->ops.process(hw, mailbox);
    return status;
}

// ---- Steps of the two protocols

jorsk_status jorsk_mbx_prepare(jorsk_mbx_info* mailbox, const jorsk_message_handler* handlers,
                               uint16_t memory_length) {
    mailbox->state = jorsk_mbx_state::CLOSED;
    // On a refusal the mailbox stays CLOSED, so nothing can be queued in the FIFOs that are not
    // set up yet.
    const jorsk_status status = jorsk_mbx_register_handlers(mailbox, handlers);
    if (status != JORSK_SUCCESS) return status;
    // Until this is raised, jorsk_mbx_enqueue_message does not wait and jorsk_mbx_wind_down makes
    // a single pass.
    mailbox->timeout = 0;
    mailbox->retry_delay_us = kRetryDelayUs;
    mailbox->longest_message = JORSK_MBX_LONGEST_MESSAGE;
    mailbox->memory_length = memory_length;
    mailbox->tx = {mailbox->tx_buffer, 0, 0, JORSK_MBX_TX_FIFO_WORDS};
    mailbox->rx = {mailbox->rx_buffer, 0, 0, JORSK_MBX_RX_FIFO_WORDS};
    mailbox->ops.rx_has_message = jorsk_mbx_rx_has_message;
    mailbox->ops.tx_has_room = jorsk_mbx_tx_has_room;
    mailbox->ops.tx_is_empty = jorsk_mbx_tx_is_empty;
    mailbox->ops.enqueue_message = jorsk_mbx_enqueue_message;
    mailbox->ops.register_handlers = jorsk_mbx_register_handlers;
    return JORSK_SUCCESS;
}

jorsk_status jorsk_mbx_read(jorsk_hw* hw, jorsk_mbx_info* mailbox) {
    VekTraceEntry();
    // A header other than 0 marks a pass under way. Only jorsk_mbx_write clears it, so a pass has
    // to end there or the next read is refused.
    if (mailbox->header != 0) return JORSK_FAIL_MBX_BUSY;
    if (jorsk_read(hw, mailbox->control_register) & JORSK_MAILBOX_PEER_REQUESTED) {
        mailbox->pending_control = JORSK_MAILBOX_ACKNOWLEDGE;
    }
    // Cleared before the header is read, so that a later signal is not lost.
    jorsk_write(hw, mailbox->control_register,
                JORSK_MAILBOX_PEER_REQUESTED | JORSK_MAILBOX_PEER_ACKNOWLEDGED);
    mailbox->header = jorsk_read(hw, jorsk_mbx_peer_register(mailbox));
    return JORSK_SUCCESS;
}

void jorsk_mbx_write(jorsk_hw* hw, jorsk_mbx_info* mailbox) {
    VekTraceEntry();
    if (hw->test_platform && mailbox->control_register == JORSK_MANAGER_MAILBOX_CONTROL) {
        jorsk_sm_simulate_manager(hw, mailbox);
    }
    jorsk_write(hw, mailbox->memory_register, mailbox->header);
    // The signal follows the header, so that the peer finds the new one when it looks.
    if (mailbox->pending_control != 0) {
        jorsk_write(hw, mailbox->control_register, mailbox->pending_control);
    }
    mailbox->header = 0;
    mailbox->pending_control = 0;
}

jorsk_status jorsk_mbx_push_tail(jorsk_hw* hw, jorsk_mbx_info* mailbox, uint16_t peer_tail) {
    VekTraceEntry();
    jorsk_mbx_fifo* fifo = &mailbox->rx;
    // Pushed words lie past the FIFO's tail and are not counted as used, so they are taken off the
    // free room. Words left over stay in the peer's half for a later pass.
    const uint16_t count = Smaller(jorsk_mbx_distance(mailbox, mailbox->head, peer_tail),
                                   jorsk_fifo_free(fifo) - mailbox->pushed);
    mailbox->head = jorsk_mbx_index_ahead(mailbox, mailbox->head, count);
    mailbox->head_length = count;
    if (count == 0) return JORSK_SUCCESS;

    jorsk_mbx_read_copy(hw, mailbox);
    const jorsk_status status = jorsk_mbx_validate_msg_size(mailbox, count);
    if (status != JORSK_SUCCESS) return status;

    mailbox->pushed += count;
    // Releases whole messages only. With 9 words pushed and messages of 4 and 8, the tail moves by
    // 4 and 5 words stay pushed.
    while (mailbox->pushed != 0) {
        const uint16_t length = jorsk_tlv_words(jorsk_fifo_word(fifo, fifo->tail));
        if (length > mailbox->pushed) break;
        fifo->tail += length;
        mailbox->pushed -= length;
        ++mailbox->counters.rx_messages;
        mailbox->counters.rx_words += length;
    }
    return JORSK_SUCCESS;
}

// The receive FIFO starts at word 0 again after every delivery, so no message wraps in it.
void jorsk_mbx_deliver_rx(jorsk_hw* hw, jorsk_mbx_info* mailbox) {
    jorsk_mbx_fifo* fifo = &mailbox->rx;
    for (; jorsk_fifo_used(fifo) != 0; fifo->head += jorsk_fifo_first_length(fifo)) {
        const uint32_t* message = fifo->buffer + fifo->head;
        if (jorsk_tlv_msg_parse(hw, message, mailbox, mailbox->handlers) < 0) {
            ++mailbox->counters.rx_parse_errors;
        }
    }
    // Keeps the start of an incomplete message: with tail 12 and 5 words pushed, words 12 to 16
    // move to 0 to 4. The ranges may overlap.
    std::memmove(fifo->buffer, fifo->buffer + fifo->tail, mailbox->pushed * sizeof(uint32_t));
    fifo->head = fifo->tail = 0;
}

uint16_t jorsk_mbx_acknowledged(const jorsk_mbx_info* mailbox, uint16_t peer_head) {
    // With a chunk of 6 words and 2 unread, 4 are acknowledged. A head outside the chunk can make
    // the difference wrap to a large number.
    return mailbox->tail_length - jorsk_mbx_distance(mailbox, peer_head, mailbox->tail);
}

void jorsk_mbx_consume_acked(jorsk_hw* hw, jorsk_mbx_info* mailbox, uint16_t peer_head) {
    jorsk_mbx_fifo* fifo = &mailbox->tx;
    // Taken before the tail moves, as it is measured against the old chunk.
    const uint16_t unread = jorsk_mbx_distance(mailbox, peer_head, mailbox->tail);
    mailbox->pulled += jorsk_mbx_acknowledged(mailbox, peer_head);
    // The new chunk holds the unread words and as many more as fit. With 16 memory words, 16 words
    // still to be read and 2 of them unread in the old chunk, it has 15, and the tail moves by 13.
    mailbox->tail_length =
        Smaller(jorsk_fifo_used(fifo) - mailbox->pulled, mailbox->memory_length - 1);
    mailbox->tail = jorsk_mbx_index_ahead(mailbox, mailbox->tail, mailbox->tail_length - unread);

    // Head and pulled change by the same length, so the place where jorsk_mbx_write_copy starts
    // stays the same.
    while (jorsk_fifo_used(fifo) != 0) {
        const uint16_t length = jorsk_fifo_first_length(fifo);
        if (length > mailbox->pulled) break;
        fifo->head += length;
        mailbox->pulled -= length;
        ++mailbox->counters.tx_messages;
        mailbox->counters.tx_words += length;
    }
    jorsk_mbx_write_copy(hw, mailbox);
}

uint16_t jorsk_mbx_drop_unsent(jorsk_mbx_info* mailbox) {
    const uint16_t length = jorsk_fifo_first_length(&mailbox->tx);
    // The count pulled is left for the caller to adjust.
    mailbox->tx.head += length;
    ++mailbox->counters.tx_dropped;
    return length;
}

void jorsk_mbx_reset_transfer(jorsk_mbx_info* mailbox) {
    mailbox->longest_message = JORSK_MBX_LONGEST_MESSAGE;
    // A head outside the chunk, as before the first header, makes this more than the FIFO holds.
    mailbox->pulled +=
        jorsk_mbx_acknowledged(mailbox, GetBits(mailbox->header, JORSK_MBX_HEADER_HEAD));
    // A message read in part cannot be resumed, so it goes as a whole. With 5 words pulled and
    // messages of 3, 4 and 6, the first two are dropped and the third is sent later from its first
    // word.
    while (mailbox->pulled != 0 && !jorsk_mbx_tx_is_empty(mailbox)) {
        const uint16_t length = jorsk_mbx_drop_unsent(mailbox);
        mailbox->pulled -= Smaller(length, mailbox->pulled);
    }
    mailbox->pushed = mailbox->pulled = mailbox->tail_length = mailbox->head_length = 0;
    mailbox->rx.head = mailbox->rx.tail = 0;
}

void jorsk_mbx_wind_down(jorsk_hw* hw, jorsk_mbx_info* mailbox) {
    int32_t left_us = mailbox->timeout != 0 ? kDisconnectUs : 0;
    mailbox->state = jorsk_mbx_state::DISCONNECT;
    jorsk_write(hw, mailbox->control_register, JORSK_MAILBOX_INTERRUPT_OFF | JORSK_MAILBOX_REQUEST);
    // Runs at least one pass, and with a timeout at most 27, since 26 pauses of 19 make only 494
    // of the 500 microseconds. The state may still be DISCONNECT afterwards.
    do {
        VekDelayMicroseconds(kDisconnectPauseUs);
        (void)mailbox->ops.process(hw, mailbox);
        left_us -= kDisconnectPauseUs;
    } while (left_us > 0 && mailbox->state != jorsk_mbx_state::CLOSED);
}

void jorsk_mbx_fall_silent(jorsk_hw* hw, jorsk_mbx_info* mailbox) {
    // Discards everything queued, including messages that the peer has read in part.
    mailbox->tx.head = mailbox->tx.tail;
    jorsk_write(hw, mailbox->memory_register, 0);
}
