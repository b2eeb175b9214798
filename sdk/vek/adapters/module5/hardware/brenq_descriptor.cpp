/*
 * Reads, writes and builds 32-byte command descriptors by copying raw bytes at an offset. The
 * build clears the descriptor first and then puts the parameters in list order, so the later one
 * wins where two fields overlap.
 */
#include "module5/hardware/brenq_descriptor.h"

#include <bit>
#include <cstddef>
#include <cstring>

static_assert(std::endian::native == std::endian::little, "descriptors are used as they lie");

uint32_t brenq_aq_get(const brenq_aq_desc& desc, brenq_aq_field field) {
    uint32_t value = 0;
    // A field shorter than 4 bytes fills the low end of value; the rest stays 0 because value
    // starts at 0.
    std::memcpy(&value, reinterpret_cast<const uint8_t*>(&desc) + field.first, field.size);
    return value;
}

void brenq_aq_put(brenq_aq_desc* desc, brenq_aq_field field, uint32_t value) {
    std::memcpy(reinterpret_cast<uint8_t*>(desc) + field.first, &value, field.size);
}

void brenq_aq_put_bytes(brenq_aq_desc* desc, const void* bytes, uint8_t size) {
    std::memcpy(reinterpret_cast<uint8_t*>(desc) + offsetof(brenq_aq_desc, param0), bytes, size);
}

void brenq_init_aq_descriptor(brenq_aq_desc* desc, uint16_t opcode) {
    *desc = {};
    desc->flags = BRENQ_AQ_FLAG_DEFAULT;
    desc->opcode = opcode;
}

brenq_aq_desc brenq_aq_build(uint16_t opcode,
                             std::initializer_list<brenq_aq_parameter> parameters) {
    brenq_aq_desc desc;
    brenq_init_aq_descriptor(&desc, opcode);
    for (const brenq_aq_parameter& parameter : parameters) {
        brenq_aq_put(&desc, parameter.field, parameter.value);
    }
    return desc;
}
