/*
 * Moves transmit and receive queue contexts between host records and their packed form in DMA
 * memory, driven by one table for each kind of queue. A public call picks a layout, locate() turns
 * the queue number into an address and checks the room there, and a table walker hands each
 * element to the routine for its record size. Writing reads the bytes first and merges into them,
 * and nothing here takes a lock, so two writers of one context must not run at once.
 */
#include "module5/hardware/brenq_queue_context.h"

#include <algorithm>
#include <cstddef>
#include <cstring>

#include "module5/hardware/brenq_osdep.h"
#include "traffic/dma_copy.h"

namespace {

// Offset and size come from the record's declaration, so moving or retyping a member needs no
// change in the tables. Width and lowest bit describe the packed form and are kept by hand.
#define ELEMENT(record, field, width, lowest_bit) \
    { offsetof(record, field), sizeof(record::field), width, lowest_bit }
#define TX(...) ELEMENT(brenq_hmc_obj_txq, __VA_ARGS__)
#define RX(...) ELEMENT(brenq_hmc_obj_rxq, __VA_ARGS__)

// No two elements share a bit, so their order does not matter, but neighbours do share bytes:
// field_928 ends at bit 979 and queue_set_handle starts at 980, both in byte 122. ring_base has 57
// bits because a unit of 128 bytes leaves out the low 7 of a 64-bit address; a ring at 0x10000 is
// stored as 0x200.
constexpr brenq_context_element kTxElements[] = {
    TX(head, 13, 0),
    TX(new_context, 1, 30),
    TX(ring_base, 57, 32),
    TX(flag_89, 1, 89),
    TX(time_sync, 1, 90),
    TX(flag_91, 1, 91),
    TX(flag_92, 1, 92),
    TX(field_96, 8, 96),
    TX(field_128, 13, 128),
    TX(head_writeback, 1, 160),
    TX(queue_length, 13, 161),
    TX(flag_174, 1, 174),
    TX(flag_175, 1, 175),
    TX(flag_176, 1, 176),
    TX(head_writeback_address, 64, 192),
    TX(field_896, 32, 896),
    TX(queue_set_handle, 10, 980),
    TX(flag_990, 1, 990),
    TX(field_13, 13, 13),
    TX(flag_26, 1, 26),
    TX(flag_27, 1, 27),
    TX(flag_28, 1, 28),
    TX(flag_29, 1, 29),
    TX(field_384, 7, 384),
    TX(field_391, 2, 391),
    TX(field_393, 2, 393),
    TX(field_395, 4, 395),
    TX(field_399, 16, 399),
    TX(field_415, 16, 415),
    TX(flag_453, 1, 453),
    TX(flag_454, 1, 454),
    TX(field_456, 2, 456),
    TX(flag_458, 1, 458),
    TX(field_478, 18, 478),
    TX(field_498, 14, 498),
    TX(flag_512, 1, 512),
    TX(flag_513, 1, 513),
    TX(flag_514, 1, 514),
    TX(flag_515, 1, 515),
    TX(flag_516, 1, 516),
    TX(flag_517, 1, 517),
    TX(field_518, 10, 518),
    TX(field_528, 18, 528),
    TX(field_546, 3, 546),
    TX(field_549, 3, 549),
    TX(field_552, 16, 552),
    TX(field_568, 16, 568),
    TX(field_584, 8, 584),
    TX(field_592, 22, 592),
    TX(field_614, 16, 614),
    TX(field_640, 64, 640),
    TX(field_704, 64, 704),
    TX(field_768, 64, 768),
    TX(field_832, 10, 832),
    TX(field_842, 10, 842),
    TX(field_852, 10, 852),
    TX(field_928, 52, 928),
    {},
};

// data_buffer_size has 7 bits of 128-byte units, so 2048 bytes are given as 16 and the most is 127
// units, or 16256 bytes.
constexpr brenq_context_element kRxElements[] = {
    RX(head, 13, 0),
    RX(field_13, 8, 13),
    RX(ring_base, 57, 32),
    RX(queue_length, 13, 89),
    RX(data_buffer_size, 7, 102),
    RX(header_buffer_size, 5, 109),
    RX(descriptor_type, 2, 114),
    RX(long_descriptors, 1, 116),
    RX(strip_crc, 1, 117),
    RX(flag_118, 1, 118),
    RX(flag_119, 1, 119),
    RX(field_120, 4, 120),
    RX(field_124, 2, 124),
    RX(flag_127, 1, 127),
    RX(max_frame, 14, 174),
    RX(flag_193, 1, 193),
    RX(flag_194, 1, 194),
    RX(flag_195, 1, 195),
    RX(flag_196, 1, 196),
    RX(field_198, 3, 198),
    RX(field_132, 16, 132),
    RX(field_148, 16, 148),
    RX(field_128, 4, 128),
    RX(flag_201, 1, 201),
    {},
};

struct context_layout {
    brenq_hmc_object_type type;
    const brenq_context_element* elements;
    uint32_t bytes;
};

// The highest bit in kTxElements is 990, in byte 123, and in kRxElements 201, in byte 25. An
// element beyond the sizes given here needs a larger size, or locate() would accept an object too
// small for it.
constexpr context_layout kTxLayout = {BRENQ_HMC_TX_CONTEXT, kTxElements, 128};
constexpr context_layout kRxLayout = {BRENQ_HMC_RX_CONTEXT, kRxElements, 32};

// The bytes of a context that hold bits of one field: up to one more than the record gives it.
struct field_bytes {
    uint8_t bytes[sizeof(uint64_t) + 1];
    uint32_t count;
    uint32_t shift;
    uint32_t width;
};

// Copies the bytes that a field touches. max_frame, 14 bits from bit 174, starts in byte 21 with a
// shift of 6 and takes (6 + 14 + 7) / 8 = 3 bytes.
field_bytes fetch(const uint8_t* context, const brenq_context_element& element) {
    field_bytes field{};
    field.shift = element.lowest_bit % 8;
    // A width beyond the record's type would make the bit loops shift a value further than it is
    // wide.
    field.width = std::min<uint32_t>(element.width, 8 * element.size);
    field.count = (field.shift + field.width + 7) / 8;
    (void)_VekCopyFromDma(field.bytes, context + element.lowest_bit / 8, field.count);
    return field;
}

// Reads, merges and writes back, because the first and last byte may hold bits of other fields. A
// value too large for its width loses its high bits: 8192 in the 13-bit queue_length is stored as
// 0.
template <typename T>
void write_field(uint8_t* context, const brenq_context_element& element, const uint8_t* record) {
    T value;
    std::memcpy(&value, record + element.offset, sizeof value);
    field_bytes field = fetch(context, element);
    for (uint32_t i = 0, bit = field.shift; i < field.width; ++i, ++bit) {
        uint8_t& byte = field.bytes[bit / 8];
        byte = static_cast<uint8_t>((byte & ~(1u << bit % 8)) | (value >> i & 1) << bit % 8);
    }
    (void)_VekCopyToDma(context + element.lowest_bit / 8, field.bytes, field.count);
}

// Builds the value up from zero, so record bits above the field's width come out as 0.
template <typename T>
void read_field(const uint8_t* context, const brenq_context_element& element, uint8_t* record) {
    const field_bytes field = fetch(context, element);
    T value = 0;
    for (uint32_t i = 0, bit = field.shift; i < field.width; ++i, ++bit) {
        // The cast comes before the shift: in a 64-bit field i passes 31, which an int could not
        // take.
        value |= static_cast<T>(field.bytes[bit / 8] >> bit % 8 & 1) << i;
    }
    std::memcpy(record + element.offset, &value, sizeof value);
}

constexpr auto brenq_write_context_byte = write_field<uint8_t>;
constexpr auto brenq_write_context_word = write_field<uint16_t>;
constexpr auto brenq_write_context_dword = write_field<uint32_t>;
constexpr auto brenq_write_context_qword = write_field<uint64_t>;
constexpr auto brenq_read_context_byte = read_field<uint8_t>;
constexpr auto brenq_read_context_word = read_field<uint16_t>;
constexpr auto brenq_read_context_dword = read_field<uint32_t>;
constexpr auto brenq_read_context_qword = read_field<uint64_t>;

// Finds a queue's context and refuses a cache object smaller than the layout. The address may
// already be set when that check fails, so callers look at the status first.
brenq_status locate(brenq_hw* hw, const context_layout& layout, uint16_t queue, uint8_t** address) {
    const brenq_status status = brenq_hmc_get_object_va(hw, address, layout.type, queue);
    if (status != BRENQ_SUCCESS) return status;
    return hw->hmc.hmc_obj[layout.type].size < layout.bytes ? BRENQ_BAD_OBJECT_INDEX
                                                            : BRENQ_SUCCESS;
}

brenq_status clear_context(brenq_hw* hw, const context_layout& layout, uint16_t queue) {
    uint8_t* address = nullptr;
    const brenq_status status = locate(hw, layout, queue, &address);
    return status != BRENQ_SUCCESS ? status : brenq_clear_hmc_context(hw, address, layout.type);
}

// The record's type is lost here. The public functions must pair kTxLayout with brenq_hmc_obj_txq
// and kRxLayout with brenq_hmc_obj_rxq, since the table's offsets are applied to whatever comes
// in.
brenq_status set_context(brenq_hw* hw, const context_layout& layout, uint16_t queue,
                         const void* record) {
    uint8_t* address = nullptr;
    const brenq_status status = locate(hw, layout, queue, &address);
    return status != BRENQ_SUCCESS ? status
                                   : brenq_write_hmc_context(address, layout.elements, record);
}

brenq_status get_context(brenq_hw* hw, const context_layout& layout, uint16_t queue, void* record) {
    uint8_t* address = nullptr;
    const brenq_status status = locate(hw, layout, queue, &address);
    return status != BRENQ_SUCCESS ? status
                                   : brenq_read_hmc_context(address, layout.elements, record);
}

}  // namespace

// Zeroes the object's configured size, which may be more than the layout's bytes, so the tail
// behind the known fields is cleared too.
brenq_status brenq_clear_hmc_context(brenq_hw* hw, uint8_t* address, brenq_hmc_object_type type) {
    brenq_set_memory(address, 0, static_cast<uint32_t>(hw->hmc.hmc_obj[type].size),
                     BRENQ_DMA_MEMORY);
    return BRENQ_SUCCESS;
}

// Stops at the element of width 0; a table without one would be read past its end. The size in the
// record, not the width, picks the routine, because that many bytes are copied from the record.
brenq_status brenq_write_hmc_context(uint8_t* address, const brenq_context_element* table,
                                     const void* record) {
    const auto* fields = static_cast<const uint8_t*>(record);
    for (; table->width != 0; ++table) {
        if (table->size == 1) brenq_write_context_byte(address, *table, fields);
        if (table->size == 2) brenq_write_context_word(address, *table, fields);
        if (table->size == 4) brenq_write_context_dword(address, *table, fields);
        if (table->size == 8) brenq_write_context_qword(address, *table, fields);
    }
    return BRENQ_SUCCESS;
}

brenq_status brenq_read_hmc_context(const uint8_t* address, const brenq_context_element* table,
                                    void* record) {
    auto* fields = static_cast<uint8_t*>(record);
    for (; table->width != 0; ++table) {
        if (table->size == 1) brenq_read_context_byte(address, *table, fields);
        if (table->size == 2) brenq_read_context_word(address, *table, fields);
        if (table->size == 4) brenq_read_context_dword(address, *table, fields);
        if (table->size == 8) brenq_read_context_qword(address, *table, fields);
    }
    return BRENQ_SUCCESS;
}

brenq_status brenq_clear_lan_tx_queue_context(brenq_hw* hw, uint16_t queue) {
    return clear_context(hw, kTxLayout, queue);
}

brenq_status brenq_clear_lan_rx_queue_context(brenq_hw* hw, uint16_t queue) {
    return clear_context(hw, kRxLayout, queue);
}

brenq_status brenq_set_lan_tx_queue_context(brenq_hw* hw, uint16_t queue,
                                            const brenq_hmc_obj_txq* context) {
    return set_context(hw, kTxLayout, queue, context);
}

brenq_status brenq_set_lan_rx_queue_context(brenq_hw* hw, uint16_t queue,
                                            const brenq_hmc_obj_rxq* context) {
    return set_context(hw, kRxLayout, queue, context);
}

brenq_status brenq_get_lan_tx_queue_context(brenq_hw* hw, uint16_t queue,
                                            brenq_hmc_obj_txq* context) {
    return get_context(hw, kTxLayout, queue, context);
}

brenq_status brenq_get_lan_rx_queue_context(brenq_hw* hw, uint16_t queue,
                                            brenq_hmc_obj_rxq* context) {
    return get_context(hw, kRxLayout, queue, context);
}
