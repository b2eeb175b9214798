// Fields of registers, descriptors and records, as the device models name them.
#pragma once
#include <cstdint>

namespace kit {

constexpr uint32_t Bit(uint32_t n) { return 1u << n; }

// A field by its highest and lowest bit, as in a data sheet.
struct BITS {
    uint32_t High;
    uint32_t Low;

    // In a register of 32 bits.
    constexpr uint32_t Mask() const { return UINT32_MAX >> (31 - High + Low) << Low; }
    constexpr uint32_t Of(uint32_t value) const { return (value & Mask()) >> Low; }
    constexpr uint32_t With(uint32_t bits) const { return bits << Low & Mask(); }

    // In a descriptor or context of 64-bit words, counted across them; at most 64 bits wide.
    constexpr uint64_t Of(const uint64_t* words) const {
        const uint32_t shift = Low % 64;
        uint64_t value = words[Low / 64] >> shift;
        if (High / 64 != Low / 64) value |= words[High / 64] << (64 - shift);
        return value & UINT64_MAX >> (63 - High + Low);
    }
    // For a field within one word, which holds zeros there.
    constexpr void Add(uint64_t* words, uint64_t value) const {
        words[Low / 64] |= value << Low % 64;
    }
};

// A little-endian field of a descriptor or of a record in a buffer.
struct BYTES {
    uint32_t At;
    uint32_t Size;
};

inline uint64_t Get(const uint8_t* record, BYTES field) {
    uint64_t value = 0;
    for (uint32_t i = 0; i < field.Size; i++) value |= uint64_t{record[field.At + i]} << 8 * i;
    return value;
}

inline void Put(uint8_t* record, BYTES field, uint64_t value) {
    for (uint32_t i = 0; i < field.Size; i++) {
        record[field.At + i] = static_cast<uint8_t>(value >> 8 * i);
    }
}

}  // namespace kit
