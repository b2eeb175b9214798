#include "module7/hardware/qelt_queue_context.h"

#include <cstddef>
#include <cstring>

#include "module7/hardware/qelt_osdep.h"
#include "module7/hardware/qelt_registers.h"

namespace {

constexpr uint32_t kQueueLimit = 2048;
constexpr uint32_t kFunctionLimit = 8;

// The field's bits within its container, which starts at the byte that holds the lowest one.
template <typename T>
T mask_of(const qelt_ctx_element* row) {
    const uint64_t ones = row->width >= 64 ? ~uint64_t{0} : (uint64_t{1} << row->width) - 1;
    return static_cast<T>(ones << row->lowest_bit % 8);
}

template <typename T>
void pack(const void* record, uint8_t* context, const qelt_ctx_element* row) {
    T field;
    std::memcpy(&field, static_cast<const uint8_t*>(record) + row->offset, sizeof field);
    uint8_t* place = context + row->lowest_bit / 8;
    T container = 0;
    qelt_copy_memory(&container, place, sizeof container, QELT_DMA_TO_HOST);
    const T mask = mask_of<T>(row);
    container = static_cast<T>((container & ~mask) | (field << row->lowest_bit % 8 & mask));
    qelt_copy_memory(place, &container, sizeof container, QELT_HOST_TO_DMA);
}

template <typename T>
void unpack(const uint8_t* context, void* record, const qelt_ctx_element* row) {
    T container = 0;
    qelt_copy_memory(&container, context + row->lowest_bit / 8, sizeof container, QELT_DMA_TO_HOST);
    const auto field = static_cast<T>((container & mask_of<T>(row)) >> row->lowest_bit % 8);
    qelt_copy_memory(static_cast<uint8_t*>(record) + row->offset, &field, sizeof field,
                     QELT_HOST_TO_DMA);
}

}  // namespace

const qelt_ctx_element qelt_rx_queue_context_elements[] = {
    {offsetof(qelt_rx_queue_context, field_0), 2, 13, 0},
    {offsetof(qelt_rx_queue_context, field_13), 2, 8, 13},
    {offsetof(qelt_rx_queue_context, field_32), 8, 57, 32},
    {offsetof(qelt_rx_queue_context, field_89), 2, 13, 89},
    {offsetof(qelt_rx_queue_context, field_102), 2, 7, 102},
    {offsetof(qelt_rx_queue_context, field_109), 2, 5, 109},
    {offsetof(qelt_rx_queue_context, field_114), 1, 2, 114},
    {offsetof(qelt_rx_queue_context, field_116), 1, 1, 116},
    {offsetof(qelt_rx_queue_context, field_117), 1, 1, 117},
    {offsetof(qelt_rx_queue_context, field_119), 1, 1, 119},
    {offsetof(qelt_rx_queue_context, field_120), 1, 4, 120},
    {offsetof(qelt_rx_queue_context, field_124), 1, 2, 124},
    {offsetof(qelt_rx_queue_context, field_126), 1, 1, 126},
    {offsetof(qelt_rx_queue_context, field_127), 1, 1, 127},
    {offsetof(qelt_rx_queue_context, field_174), 4, 14, 174},
    {offsetof(qelt_rx_queue_context, field_193), 1, 1, 193},
    {offsetof(qelt_rx_queue_context, field_194), 1, 1, 194},
    {offsetof(qelt_rx_queue_context, field_195), 1, 1, 195},
    {offsetof(qelt_rx_queue_context, field_196), 1, 1, 196},
    {offsetof(qelt_rx_queue_context, field_197), 1, 1, 197},
    {offsetof(qelt_rx_queue_context, field_198), 2, 3, 198},
    {},
};
static_assert(offsetof(qelt_rx_queue_context, field_174) == 32 &&
              offsetof(qelt_rx_queue_context, field_198) == 42);

void qelt_pack_field_u8(const void* record, uint8_t* context, const qelt_ctx_element* row) {
    pack<uint8_t>(record, context, row);
}

void qelt_pack_field_u16(const void* record, uint8_t* context, const qelt_ctx_element* row) {
    pack<uint16_t>(record, context, row);
}

void qelt_pack_field_u32(const void* record, uint8_t* context, const qelt_ctx_element* row) {
    pack<uint32_t>(record, context, row);
}

void qelt_pack_field_u64(const void* record, uint8_t* context, const qelt_ctx_element* row) {
    pack<uint64_t>(record, context, row);
}

void qelt_unpack_field_u8(const uint8_t* context, void* record, const qelt_ctx_element* row) {
    unpack<uint8_t>(context, record, row);
}

void qelt_unpack_field_u16(const uint8_t* context, void* record, const qelt_ctx_element* row) {
    unpack<uint16_t>(context, record, row);
}

void qelt_unpack_field_u32(const uint8_t* context, void* record, const qelt_ctx_element* row) {
    unpack<uint32_t>(context, record, row);
}

void qelt_unpack_field_u64(const uint8_t* context, void* record, const qelt_ctx_element* row) {
    unpack<uint64_t>(context, record, row);
}

qelt_status qelt_set_context(const void* record, uint8_t* context, const qelt_ctx_element* table) {
    for (const qelt_ctx_element* row = table; row->width != 0; ++row) {
        switch (row->size) {
            case 1:
                qelt_pack_field_u8(record, context, row);
                break;
            case 2:
                qelt_pack_field_u16(record, context, row);
                break;
            case 4:
                qelt_pack_field_u32(record, context, row);
                break;
            case 8:
                qelt_pack_field_u64(record, context, row);
                break;
            default:
                return QELT_BAD_SIZE;
        }
    }
    return QELT_SUCCESS;
}

qelt_status qelt_get_context(const uint8_t* context, void* record, const qelt_ctx_element* table) {
    for (const qelt_ctx_element* row = table; row->width != 0; ++row) {
        switch (row->size) {
            case 1:
                qelt_unpack_field_u8(context, record, row);
                break;
            case 2:
                qelt_unpack_field_u16(context, record, row);
                break;
            case 4:
                qelt_unpack_field_u32(context, record, row);
                break;
            case 8:
                qelt_unpack_field_u64(context, record, row);
                break;
        }
    }
    return QELT_SUCCESS;
}

qelt_status qelt_store_rx_queue_context(qelt_hw* hw, const uint8_t* context, uint32_t queue) {
    if (context == nullptr) return QELT_BAD_POINTER;
    if (queue >= kQueueLimit || hw->function_number >= kFunctionLimit) return QELT_BAD_PARAMETER;
    for (uint32_t i = 0; i < QELT_RX_CONTEXT_BYTES / sizeof(uint32_t); ++i) {
        uint32_t dword = 0;
        qelt_copy_memory(&dword, context + i * sizeof dword, sizeof dword, QELT_DMA_TO_HOST);
        qelt_write_register(hw, QELT_RX_QUEUE_CONTEXT(hw->function_number, queue, i), dword);
    }
    return QELT_SUCCESS;
}

qelt_status qelt_program_rx_queue_context(qelt_hw* hw, const qelt_rx_queue_context* record,
                                          uint32_t queue) {
    uint8_t context[QELT_RX_CONTEXT_BYTES] = {};
    const qelt_status status = qelt_set_context(record, context, qelt_rx_queue_context_elements);
    return status != QELT_SUCCESS ? status : qelt_store_rx_queue_context(hw, context, queue);
}

qelt_status qelt_zero_rx_queue_context(qelt_hw* hw, uint32_t queue) {
    const uint8_t context[QELT_RX_CONTEXT_BYTES] = {};
    return qelt_store_rx_queue_context(hw, context, queue);
}
