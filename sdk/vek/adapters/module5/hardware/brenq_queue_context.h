// The contexts of transmit and receive queues: records in host order, and their way into and out of
// the packed form in the host memory cache. A field whose meaning the library does not know is
// called after its lowest bit there. Bits that a field has no room for are cut off.
#pragma once
#include <cstdint>

#include "module5/hardware/brenq_hmc.h"

constexpr uint32_t BRENQ_CONTEXT_UNIT = 128;  // bytes

struct brenq_hmc_obj_txq {
    uint16_t head;
    uint8_t new_context;
    uint64_t ring_base;  // in units
    uint8_t flag_89;
    uint8_t time_sync;
    uint8_t flag_91;
    uint8_t flag_92;
    uint16_t field_128;
    uint8_t field_96;
    uint8_t head_writeback;
    uint16_t queue_length;
    uint8_t flag_174;
    uint8_t flag_175;
    uint8_t flag_176;
    uint64_t head_writeback_address;
    uint32_t field_896;
    uint16_t queue_set_handle;
    uint8_t flag_990;
    uint16_t field_13;
    uint8_t flag_26;
    uint8_t flag_27;
    uint8_t flag_28;
    uint8_t flag_29;
    uint8_t field_384;
    uint8_t field_391;
    uint8_t field_393;
    uint8_t field_395;
    uint16_t field_399;
    uint16_t field_415;
    uint8_t flag_453;
    uint8_t flag_454;
    uint8_t field_456;
    uint8_t flag_458;
    uint32_t field_478;
    uint32_t field_498;
    uint8_t flag_512;
    uint8_t flag_513;
    uint8_t flag_514;
    uint8_t flag_515;
    uint8_t flag_516;
    uint8_t flag_517;
    uint16_t field_518;
    uint32_t field_528;
    uint8_t field_546;
    uint8_t field_549;
    uint16_t field_552;
    uint16_t field_568;
    uint8_t field_584;
    uint32_t field_592;
    uint16_t field_614;
    uint64_t field_640;
    uint64_t field_704;
    uint64_t field_768;
    uint16_t field_832;
    uint16_t field_842;
    uint16_t field_852;
    uint64_t field_928;
};

struct brenq_hmc_obj_rxq {
    uint16_t head;
    uint16_t field_13;
    uint64_t ring_base;  // in units
    uint16_t queue_length;
    uint16_t data_buffer_size;  // in units
    uint16_t header_buffer_size;
    uint8_t descriptor_type;
    uint8_t long_descriptors;  // 32 bytes
    uint8_t strip_crc;
    uint8_t flag_118;
    uint8_t flag_119;
    uint8_t field_120;
    uint8_t field_124;
    uint8_t flag_127;
    uint32_t max_frame;
    uint8_t flag_193;
    uint8_t flag_194;
    uint8_t flag_195;
    uint8_t flag_196;
    uint16_t field_198;
    uint8_t flag_201;
    uint16_t field_132;
    uint16_t field_148;
    uint8_t field_128;
};

// All fail as brenq_hmc_get_object_va does. Clear a context before setting it: the bits between the
// fields stay as they are.
brenq_status brenq_clear_lan_tx_queue_context(brenq_hw* hw, uint16_t queue);
brenq_status brenq_clear_lan_rx_queue_context(brenq_hw* hw, uint16_t queue);
brenq_status brenq_set_lan_tx_queue_context(brenq_hw* hw, uint16_t queue,
                                            const brenq_hmc_obj_txq* context);
brenq_status brenq_set_lan_rx_queue_context(brenq_hw* hw, uint16_t queue,
                                            const brenq_hmc_obj_rxq* context);
brenq_status brenq_get_lan_tx_queue_context(brenq_hw* hw, uint16_t queue,
                                            brenq_hmc_obj_txq* context);
brenq_status brenq_get_lan_rx_queue_context(brenq_hw* hw, uint16_t queue,
                                            brenq_hmc_obj_rxq* context);

// One field. A table of them ends with a width of 0.
struct brenq_context_element {
    uint16_t offset;  // in the record
    uint16_t size;    // in the record: 1, 2, 4 or 8 bytes; any other is skipped
    uint16_t width;
    uint16_t lowest_bit;
};

// `address` is DMA memory.
brenq_status brenq_clear_hmc_context(brenq_hw* hw, uint8_t* address, brenq_hmc_object_type type);
brenq_status brenq_write_hmc_context(uint8_t* address, const brenq_context_element* table,
                                     const void* record);
brenq_status brenq_read_hmc_context(const uint8_t* address, const brenq_context_element* table,
                                    void* record);
