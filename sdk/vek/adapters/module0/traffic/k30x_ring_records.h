// The record of each queue of a 1 GbE adapter, and the descriptors in its ring.
// Callers get whole copies of the records, so the order of their fields is fixed.
#pragma once
#include <cstdint>

constexpr uint32_t K30X_DESCRIPTOR_LEGACY = 0;
constexpr uint32_t K30X_DESCRIPTOR_ADVANCED = 1;  // on MAC index 20 to 59: extended

struct VEK_K30X_DESCRIPTOR {
    uint32_t Word[4];  // a buffer's bus address lies in the first two
};

struct VEK_K30X_TX_CONTROL {
    uint64_t ring_physical_address;
    VEK_K30X_DESCRIPTOR* ring;  // DMA memory; null: not allocated
    uint32_t descriptor_count;  // a multiple of 8
    uint32_t writes_head;       // 1: the controller writes its head back
    uint32_t next_to_use;
    uint32_t free_count;     // as the last transmit found it
    uint32_t head_register;  // both 0 until the controller has been given this ring
    uint32_t tail_register;
    uint64_t head_writeback_physical_address;
    uint32_t* head_writeback;  // DMA memory, from MAC index 60 on
    uint32_t descriptor_type;
    uint32_t* buffer_indices;  // each descriptor's buffer in the adapter's pool, or 0xFFFFFFFF
};

struct VEK_K30X_RX_CONTROL {
    uint64_t ring_physical_address;
    VEK_K30X_DESCRIPTOR* ring;    // DMA memory; null: not allocated
    VEK_K30X_DESCRIPTOR* shadow;  // each descriptor as it was last written back
    uint32_t descriptor_count;    // a multiple of 8
    uint32_t next_to_clean;
    uint32_t pending_count;  // as last counted
    uint64_t* buffer_physical_addresses;
    void** buffers;  // DMA memory, one for each descriptor
    uint32_t buffer_count;
    uint32_t head_register;  // both 0 until the controller has been given this ring
    uint32_t tail_register;
    uint32_t descriptor_type;
};

static_assert(sizeof(VEK_K30X_TX_CONTROL) == 72 && sizeof(VEK_K30X_RX_CONTROL) == 72);
