// The record of one transmit or receive queue. All zeros: the queue has no resources.
// A slot is 16 bytes; rings and buffers are DMA memory.
#pragma once
#include <cstdint>

struct brenq_transmit_state {
    uint32_t next_to_clean;
    uint32_t next_to_use;  // the tail
    uint32_t free_count;
    uint16_t unprogrammed;     // 1: the controller does not have the ring yet
    uint16_t writes_head;      // 1: it writes its head back, else each descriptor
    uint32_t* buffer_indexes;  // the pool entry of each sent packet, all ones for none
    uint64_t head_writeback_physical;
    void* head_writeback;
};

struct brenq_receive_state {
    uint32_t next_to_clean;  // counts descriptors, not slots
    uint32_t ready_count;
    uint64_t* buffer_physicals;  // one a slot
    void** buffers;              // one a slot
    uint32_t buffer_count;
    uint32_t tail;
    uint32_t descriptor_type;  // 0: a descriptor takes one slot, 1: two
};

struct brenq_queue_ring {
    uint64_t ring_physical;
    void* ring;
    void* shadow_ring;  // on the heap; null for a transmit ring
    uint32_t count;     // slots
    union {
        brenq_receive_state receive;
        brenq_transmit_state transmit;
    };
};
