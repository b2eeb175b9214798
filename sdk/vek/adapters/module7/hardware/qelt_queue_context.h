// Queue contexts: from a record to the bit-packed form that the controller takes, and back.
// A packed context may lie in DMA memory.
#pragma once
#include <cstdint>

#include "module7/hardware/qelt_hw.h"

// One field. Shifted to its lowest bit, it fits into `size` bytes. A width of 0 ends a table.
struct qelt_ctx_element {
    uint16_t offset;  // in the record
    uint16_t size;    // 1, 2, 4 or 8 bytes
    uint16_t width;
    uint16_t lowest_bit;  // in the packed context
};

// QELT_BAD_SIZE at a row of another size; the rows before it are packed.
qelt_status qelt_set_context(const void* record, uint8_t* context, const qelt_ctx_element* table);
// Skips rows of another size.
qelt_status qelt_get_context(const uint8_t* context, void* record, const qelt_ctx_element* table);

void qelt_pack_field_u8(const void* record, uint8_t* context, const qelt_ctx_element* row);
void qelt_pack_field_u16(const void* record, uint8_t* context, const qelt_ctx_element* row);
void qelt_pack_field_u32(const void* record, uint8_t* context, const qelt_ctx_element* row);
void qelt_pack_field_u64(const void* record, uint8_t* context, const qelt_ctx_element* row);
void qelt_unpack_field_u8(const uint8_t* context, void* record, const qelt_ctx_element* row);
void qelt_unpack_field_u16(const uint8_t* context, void* record, const qelt_ctx_element* row);
void qelt_unpack_field_u32(const uint8_t* context, void* record, const qelt_ctx_element* row);
void qelt_unpack_field_u64(const uint8_t* context, void* record, const qelt_ctx_element* row);

// ---- Receive queues

constexpr uint32_t QELT_RX_CONTEXT_BYTES = 32;

// The fields are called after their lowest bit in the packed context.
struct qelt_rx_queue_context {
    uint16_t field_0;
    uint16_t field_13;
    uint64_t field_32;
    uint16_t field_89;
    uint16_t field_102;
    uint16_t field_109;
    uint8_t field_114;
    uint8_t field_116;
    uint8_t field_117;
    uint8_t field_119;
    uint8_t field_120;
    uint8_t field_124;
    uint8_t field_126;
    uint8_t field_127;
    uint32_t field_174;
    uint8_t field_193;
    uint8_t field_194;
    uint8_t field_195;
    uint8_t field_196;
    uint8_t field_197;
    uint16_t field_198;
};
extern const qelt_ctx_element qelt_rx_queue_context_elements[];

// For queues below 2048 of functions below 8.
qelt_status qelt_store_rx_queue_context(qelt_hw* hw, const uint8_t* context, uint32_t queue);
qelt_status qelt_program_rx_queue_context(qelt_hw* hw, const qelt_rx_queue_context* record,
                                          uint32_t queue);
qelt_status qelt_zero_rx_queue_context(qelt_hw* hw, uint32_t queue);
