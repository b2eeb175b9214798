// Filters and security associations reach the registers with their bytes reversed.
#pragma once
#include <bit>
#include <cstdint>

constexpr uint16_t _VekLorvexSwap16(uint16_t value) { return std::rotl(value, 8); }

constexpr uint32_t _VekLorvexSwap32(uint32_t value) {
    return uint32_t{_VekLorvexSwap16(static_cast<uint16_t>(value))} << 16 |
           _VekLorvexSwap16(static_cast<uint16_t>(value >> 16));
}
