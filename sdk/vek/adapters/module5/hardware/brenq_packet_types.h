// What the packet type of a receive descriptor says about the packet.
#pragma once
#include <array>
#include <cstdint>

#include "vek/registers.h"

constexpr uint32_t BRENQ_PACKET_TYPE_COUNT = 256;

// The types that the library tells apart. Their numbers are provisional: they have not been
// confirmed on a controller, and the rows of all other types hold no classification.
constexpr uint8_t BRENQ_PACKET_TYPE_IPV4_SCTP = 0x43;
constexpr uint8_t BRENQ_PACKET_TYPE_IPV6_SCTP = 0x63;

// Fields of a row.
constexpr BIT_FIELD BRENQ_PACKET_TYPE_SCTP = Bits(19, 18);  // 0 none, 1 over IPv4, 2 over IPv6
constexpr BIT_FIELD BRENQ_PACKET_TYPE_NUMBER = Bits(7, 0);  // the row's own index

extern const std::array<uint32_t, BRENQ_PACKET_TYPE_COUNT> brenq_ptype_table;

// Traces every row that does not stand in its place.
void brenq_internally_validate_ptype_table();
