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

constexpr BIT_FIELD JORSK_TX_LENGTH_VLAN = Bits(31, 16);
constexpr BIT_FIELD JORSK_TX_LENGTH_BYTES = Bits(15, 0);

// The device sets it when it has sent the descriptor.
constexpr BIT_FIELD JORSK_TX_FLAGS_DONE = Bits(31, 31);
constexpr BIT_FIELD JORSK_TX_FLAGS_LAST = Bits(30, 30);  // of its packet
constexpr BIT_FIELD JORSK_TX_FLAGS_FRAME_TAG = Bits(28, 28);
constexpr BIT_FIELD JORSK_TX_FLAGS_SEGMENT = Bits(27, 27);
constexpr BIT_FIELD JORSK_TX_FLAGS_CHECKSUM = Bits(26, 26);
constexpr BIT_FIELD JORSK_TX_FLAGS_HEADER_LENGTH = Bits(23, 16);
constexpr BIT_FIELD JORSK_TX_FLAGS_SEGMENT_SIZE = Bits(15, 0);
constexpr uint32_t JORSK_TX_FLAGS_USUAL = 0x6400'0000;

// As the device gives it back. It gets the buffer's address in each of the first two quadwords.
struct VEK_JORSK_RX_DESCRIPTOR {
    uint16_t Kind;
    uint16_t Header;
    uint32_t Hash;
    uint16_t Status;
    uint16_t Reserved1;
    uint16_t Length;
    uint16_t Vlan;  // 0: none
    uint64_t Reserved2[2];
};
static_assert(sizeof(VEK_JORSK_RX_DESCRIPTOR) == 32);

constexpr BIT_FIELD JORSK_RX_KIND_RSS = Bits(3, 0);        // 0: not hashed
constexpr BIT_FIELD JORSK_RX_HEADER_SMALL = Bits(15, 15);  // the header is the whole packet
constexpr BIT_FIELD JORSK_RX_HEADER_LENGTH = Bits(14, 5);
constexpr BIT_FIELD JORSK_RX_STATUS_SUMS_WRONG = Bits(15, 14);
constexpr BIT_FIELD JORSK_RX_STATUS_SUMS_CHECKED = Bits(4, 3);
constexpr BIT_FIELD JORSK_RX_STATUS_LAST = Bits(1, 1);  // of its packet
constexpr BIT_FIELD JORSK_RX_STATUS_DONE = Bits(0, 0);

// For "traffic/descriptors.h", which tells a descriptor's size by these.
constexpr uint32_t JORSK_COPY_16_BYTES = 0;
constexpr uint32_t JORSK_COPY_32_BYTES = 4;
