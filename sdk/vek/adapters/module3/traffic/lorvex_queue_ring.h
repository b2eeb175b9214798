// The record of one transmit or receive queue. All zeros: the queue has no resources.
// A release keeps the count and the descriptor type. Rings and buffers are DMA memory.
#pragma once
#include <cstdint>

constexpr uint32_t LORVEX_DESCRIPTORS_LEGACY = 0;
constexpr uint32_t LORVEX_DESCRIPTORS_ADVANCED = 1;

// In both, the two register offsets are 0 until the ring has been programmed.
struct lorvex_transmit_state {
    uint32_t count;
    uint32_t next_to_use;  // the tail
    uint32_t free_count;   // as the last post found it
    uint32_t head_register;
    uint32_t tail_register;
    uint32_t writes_head;  // 1: the controller writes its head back, and no descriptor
    uint64_t head_writeback_physical;
    void* head_writeback;
    uint32_t descriptor_type;
    uint32_t* buffer_indexes;  // the pool entry of each sent descriptor, all ones for none
};

struct lorvex_receive_state {
    void* shadow_ring;  // on the heap: each descriptor as it was before it was last re-armed
    uint32_t count;
    uint32_t next_to_clean;
    uint32_t resource_count;  // as last counted
    uint64_t* buffer_physicals;
    void** buffers;  // one for each descriptor
    uint32_t buffer_count;
    uint32_t head_register;
    uint32_t tail_register;
    uint32_t descriptor_type;
};

struct lorvex_queue_ring {
    uint64_t ring_physical;
    void* ring;
    union {
        lorvex_transmit_state transmit;
        lorvex_receive_state receive;
    };
};

static_assert(sizeof(lorvex_transmit_state) == sizeof(lorvex_receive_state));

// How the buffers of the blast layout are divided; the transmit pool owns it.
struct lorvex_blast_record {
    uint32_t packets_in_buffer;  // of the one being filled
    uint32_t packets_per_buffer;
    uint32_t slot_size;  // bytes
};
