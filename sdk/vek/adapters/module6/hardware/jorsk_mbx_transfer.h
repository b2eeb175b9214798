// What both kinds of mailbox share: FIFOs, indexes, and the way of words through the memory.
// An index runs from 1 to twice the number of data words, so that a full ring differs from an empty
// one; 0 and the mask itself are left out.
#pragma once
#include <cstdint>

#include "module6/hardware/jorsk_hw.h"

constexpr uint32_t JORSK_MBX_RETRIES = 2000;
constexpr uint16_t JORSK_MBX_LONGEST_MESSAGE = JORSK_MBX_RX_FIFO_WORDS - 1;

// The sender's receive index in a header between two functions.
constexpr BIT_FIELD JORSK_MBX_HEADER_HEAD = Bits(11, 8);

// ---- FIFOs

inline uint16_t jorsk_fifo_used(const jorsk_mbx_fifo* fifo) { return fifo->tail - fifo->head; }
inline uint16_t jorsk_fifo_free(const jorsk_mbx_fifo* fifo) {
    return fifo->size - jorsk_fifo_used(fifo);
}
inline uint32_t& jorsk_fifo_word(const jorsk_mbx_fifo* fifo, uint32_t position) {
    return fifo->buffer[position & (fifo->size - 1)];
}
// 0 for an empty FIFO.
uint16_t jorsk_fifo_first_length(const jorsk_mbx_fifo* fifo);
jorsk_status jorsk_fifo_enqueue(jorsk_mbx_fifo* fifo, const uint32_t* message);

// ---- Indexes

uint16_t jorsk_mbx_distance(const jorsk_mbx_info* mailbox, uint16_t from, uint16_t to);
uint16_t jorsk_mbx_index_ahead(const jorsk_mbx_info* mailbox, uint16_t index, uint16_t words);
uint16_t jorsk_mbx_index_back(const jorsk_mbx_info* mailbox, uint16_t index, uint16_t words);

// The peer's header.
inline uint32_t jorsk_mbx_peer_register(const jorsk_mbx_info* mailbox) {
    return mailbox->memory_register ^ mailbox->memory_length;
}

// ---- Operations

// Null is a valid table.
jorsk_status jorsk_mbx_validate_handlers(const jorsk_message_handler* handlers);
jorsk_status jorsk_mbx_register_handlers(jorsk_mbx_info* mailbox,
                                         const jorsk_message_handler* handlers);
bool jorsk_mbx_rx_has_message(const jorsk_mbx_info* mailbox);
bool jorsk_mbx_tx_has_room(const jorsk_mbx_info* mailbox, uint16_t words);
bool jorsk_mbx_tx_is_empty(const jorsk_mbx_info* mailbox);
jorsk_status jorsk_mbx_enqueue_message(jorsk_hw* hw, jorsk_mbx_info* mailbox,
                                       const uint32_t* message);

// ---- Steps of the two protocols

// All but the registers, the indexes and the operations connect, disconnect and process.
jorsk_status jorsk_mbx_prepare(jorsk_mbx_info* mailbox, const jorsk_message_handler* handlers,
                               uint16_t memory_length);
// JORSK_FAIL_MBX_BUSY within a pass: so a handler that queues a reply starts no second one.
jorsk_status jorsk_mbx_read(jorsk_hw* hw, jorsk_mbx_info* mailbox);
void jorsk_mbx_write(jorsk_hw* hw, jorsk_mbx_info* mailbox);
// Takes as many of the peer's words as the receive FIFO has room for.
jorsk_status jorsk_mbx_push_tail(jorsk_hw* hw, jorsk_mbx_info* mailbox, uint16_t peer_tail);
void jorsk_mbx_deliver_rx(jorsk_hw* hw, jorsk_mbx_info* mailbox);
// How many words of the current chunk lie before the peer's head.
uint16_t jorsk_mbx_acknowledged(const jorsk_mbx_info* mailbox, uint16_t peer_head);
// Drops what the peer has read, and writes the next chunk.
void jorsk_mbx_consume_acked(jorsk_hw* hw, jorsk_mbx_info* mailbox, uint16_t peer_head);
// Gives the length of the message that it drops from the transmit FIFO.
uint16_t jorsk_mbx_drop_unsent(jorsk_mbx_info* mailbox);
// Forgets what was received, and every message of which the peer has read a part.
void jorsk_mbx_reset_transfer(jorsk_mbx_info* mailbox);
// The two ends of a disconnect.
void jorsk_mbx_wind_down(jorsk_hw* hw, jorsk_mbx_info* mailbox);
void jorsk_mbx_fall_silent(jorsk_hw* hw, jorsk_mbx_info* mailbox);

// On a test platform: answers the header that is about to be written in the switch manager's place.
void jorsk_sm_simulate_manager(jorsk_hw* hw, const jorsk_mbx_info* mailbox);
// The same with a message, unless the manager's half has had one before.
void jorsk_sm_simulate_first_reply(jorsk_hw* hw, const jorsk_mbx_info* mailbox,
                                   const uint32_t* reply);
