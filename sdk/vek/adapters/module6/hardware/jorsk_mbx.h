// The mailboxes: between a physical and a virtual function, and between a physical function and the
// switch manager. Each side owns half of a small shared memory: a header word, and a ring of data
// words through which the messages of its transmit FIFO pass. Nothing moves unless `process` is
// called, and that also runs the handlers of the messages that have come. One thread drives a
// mailbox. The record points into itself: it is not copied.
#pragma once
#include <cstdint>

#include "module6/hardware/jorsk_tlv.h"

struct jorsk_mbx_ops {
    jorsk_status (*connect)(jorsk_hw* hw, jorsk_mbx_info* mailbox);
    // Waits half a millisecond at most for what is under way; the rest is lost.
    void (*disconnect)(jorsk_hw* hw, jorsk_mbx_info* mailbox);
    bool (*rx_has_message)(const jorsk_mbx_info* mailbox);
    bool (*tx_has_room)(const jorsk_mbx_info* mailbox, uint16_t words);
    bool (*tx_is_empty)(const jorsk_mbx_info* mailbox);
    // After a failure the message is not queued. A full FIFO is waited for, one second in all for
    // each connect.
    jorsk_status (*enqueue_message)(jorsk_hw* hw, jorsk_mbx_info* mailbox, const uint32_t* message);
    // A failure is one of the transfer; that of a message is only counted.
    jorsk_status (*process)(jorsk_hw* hw, jorsk_mbx_info* mailbox);
    jorsk_status (*register_handlers)(jorsk_mbx_info* mailbox,
                                      const jorsk_message_handler* handlers);
};

// Holds whole messages. Head and tail run freely and are masked where they are used.
struct jorsk_mbx_fifo {
    uint32_t* buffer;
    uint16_t head;
    uint16_t tail;
    uint16_t size;  // a power of two
};

enum class jorsk_mbx_state : uint32_t { CLOSED, CONNECT, OPEN, DISCONNECT };

struct jorsk_mbx_counters {
    uint64_t tx_busy;
    uint64_t tx_dropped;
    uint64_t tx_messages;
    uint64_t tx_words;
    uint64_t tx_memory_words;
    uint64_t rx_messages;
    uint64_t rx_words;
    uint64_t rx_memory_words;
    uint64_t rx_parse_errors;
};

constexpr uint16_t JORSK_MBX_TX_FIFO_WORDS = 512;
constexpr uint16_t JORSK_MBX_RX_FIFO_WORDS = 128;

// Lengths count words.
struct jorsk_mbx_info {
    jorsk_mbx_ops ops;
    const jorsk_message_handler* handlers;
    jorsk_mbx_fifo rx;
    jorsk_mbx_fifo tx;
    uint32_t timeout;  // retries left for a full transmit FIFO; 0 before the first connect
    uint32_t retry_delay_us;
    uint32_t control_register;
    uint32_t memory_register;  // this side's header
    uint32_t pending_control;  // written behind the header
    uint32_t header;           // the peer's, then the answer; 0 between two passes
    uint16_t longest_message;
    uint16_t memory_length;  // of one half
    uint16_t tail;           // where this side will write next
    uint16_t tail_length;    // written, and not yet acknowledged
    uint16_t pulled;         // acknowledged, of a message that is not yet finished
    uint16_t head;           // where this side will read next
    uint16_t head_length;    // read in the last pass
    uint16_t pushed;         // received, of a message that is not yet finished
    // The switch manager's mailbox has versions in place of CRCs.
    union {
        uint16_t local_crc;  // of all that the peer has acknowledged
        uint16_t local_version;
    };
    union {
        uint16_t remote_crc;  // of all that was received
        uint16_t remote_version;
    };
    jorsk_mbx_state state;
    int32_t test_result;
    jorsk_mbx_counters counters;
    uint32_t tx_buffer[JORSK_MBX_TX_FIFO_WORDS];
    uint32_t rx_buffer[JORSK_MBX_RX_FIFO_WORDS];
};

// Both take a zeroed record and leave it closed. A virtual function ignores `vf_index`.
jorsk_status jorsk_pfvf_mbx_init(jorsk_hw* hw, jorsk_mbx_info* mailbox,
                                 const jorsk_message_handler* handlers, uint8_t vf_index);
jorsk_status jorsk_sm_mbx_init(jorsk_hw* hw, jorsk_mbx_info* mailbox,
                               const jorsk_message_handler* handlers);
