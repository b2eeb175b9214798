// Packets whose headers leave to the hardware what the enabled offloads do, and the segments that
// the hardware must make of such a packet.
#pragma once
#include <cstdint>

#include "tulm/diagnostics.h"

constexpr uint32_t TULM_SEGMENT_AREA_BYTES = 18252;
constexpr uint32_t TULM_MAX_SEGMENTS = 32;

// As _TulmBuildTestPacket, which builds all types but those with TCP, UDP or tunnelled SCTP over
// IPv4. These do not go to `destination`: all but the two with LLC/SNAP go to the adapter itself.
uint16_t _TulmBuildOffloadTestPacket(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                                     const uint8_t* destination, uint16_t data_length,
                                     const uint8_t* data, uint8_t* packet);

// A checksum that the hardware inserts, and its offset; 0: the packet holds no such header.
struct TULM_INSERTED_CHECKSUM {
    uint16_t Value;
    uint16_t Position;
};

// The chain that built `packet` still stands, here and below. `kind` is the offload for the IPv4
// header, TCP or UDP.
TULM_INSERTED_CHECKSUM _TulmComputeInsertedChecksum(TULM_ADAPTER_NODE* adapter,
                                                    VEK_CAPABILITY_MASK kind, uint8_t* packet,
                                                    uint16_t length);
// Makes of a packet with TCP or UDP what the hardware puts on the wire, unless it is tunnelled.
void _TulmFinishOffloadTestPacket(TULM_ADAPTER_NODE* adapter,
                                  const TULM_TXRX_PARAMETERS& parameters, uint8_t* packet,
                                  uint16_t length);
// Only such packets leave checksums to the hardware. Others are built whole, and at most segmented.
bool _TulmNeedsOffloads(const TULM_TXRX_PARAMETERS& parameters, bool segmented);

// `segments` has TULM_SEGMENT_AREA_BYTES and receives them one behind the other; `lengths` has
// TULM_MAX_SEGMENTS entries. VEK_INVALID_PARAMETER, with no output changed, for a packet that is no
// TCP over IPv4 or whose segments do not fit.
VEK_STATUS _TulmSegmentTsoPacket(TULM_ADAPTER_NODE* adapter, const uint8_t* packet, uint32_t length,
                                 uint8_t* segments, uint32_t* lengths, uint32_t* count);
