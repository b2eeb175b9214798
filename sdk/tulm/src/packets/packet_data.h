// Payload patterns, random numbers and sizes, and the CRCs of test packets.
#pragma once
#include <cstdint>

#include "tulm/diagnostics.h"

constexpr uint32_t TULM_RANDOM_RANGE = 32768;

// 0 to 32767, from the generator that TulmSeedRandom seeds. A test that needs the same numbers
// again calls TulmSeedRandom, then std::srand.
uint32_t _TulmRandom();
// Between the parameters' two bounds.
uint16_t _TulmGetRandomPacketSize(const TULM_TXRX_PARAMETERS* parameters);
// PacketSize or a random size. One below `shortest` raises PacketSize or the lower bound.
uint32_t _TulmChoosePacketSize(TULM_TXRX_PARAMETERS* parameters, uint32_t shortest);

// Returns `length`; 0 without `payload`, and for the custom pattern without data. `adapter` may be
// null.
uint16_t _TulmFillPacketPayload(const TULM_ADAPTER_NODE* adapter, uint16_t pattern,
                                uint8_t* payload, uint16_t length, const uint8_t* data,
                                uint16_t data_length);
// `destination` (null: broadcast), then the adapter's own address.
void _TulmWriteMacAddresses(const TULM_ADAPTER_NODE* adapter, const uint8_t* destination,
                            uint8_t* frame);

// With its bytes reversed: in network order it stands as SCTP wants it.
uint32_t _TulmCalculateCrc32c(const uint8_t* data, uint16_t length);
// The same value as TulmCalculateCrc32.
uint32_t _TulmCalculateCrc32Bitwise(const uint8_t* data, uint32_t length);
