// The descriptors of the queues, as they lie in DMA memory.
#pragma once
#include <cstdint>

#include "vek/registers.h"

struct VEK_JORSK_TX_DESCRIPTOR {
    uint64_t Address;
    uint32_t Length;
    uint32_t Flags;
};
static_assert(sizeof(VEK_JORSK_TX_DESCRIPTOR) == 16);

constexpr BIT_FIELD JORSK_TX_FLAGS_SEGMENT = Bits(27, 27);
constexpr BIT_FIELD JORSK_TX_FLAGS_CHECKSUM = Bits(26, 26);
constexpr BIT_FIELD JORSK_TX_FLAGS_HEADER_LENGTH = Bits(23, 16);
constexpr BIT_FIELD JORSK_TX_FLAGS_SEGMENT_SIZE = Bits(15, 0);
