// Builds the packet that a test's parameters ask for. The builders return its length, 0 for a
// failure and for an adapter without a packet context. `packet` holds the largest frame that the
// parameters allow; no more than TULM_MAX_PACKET_SIZE bytes are written. A null `destination` is
// broadcast, and only the custom pattern reads `data`.
#pragma once
#include <cstdint>

#include "tulm/diagnostics.h"

// May change PacketSize and MinRandomPacketSize. With a fabric tag, PacketSize is the length of
// the tagged frame afterwards; left alone, it does not make the next frame longer.
uint16_t _TulmBuildTestPacket(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                              const uint8_t* destination, uint16_t data_length, const uint8_t* data,
                              uint8_t* packet);
// The same with the chain and the counters of `context` in place of the adapter's.
uint16_t _TulmBuildTestPacketInContext(const TULM_ADAPTER_NODE* adapter,
                                       TULM_PACKET_CONTEXT* context,
                                       TULM_TXRX_PARAMETERS* parameters, const uint8_t* destination,
                                       uint16_t data_length, const uint8_t* data, uint8_t* packet);
uint16_t _TulmBuildPacketWithFormat(TULM_ADAPTER_NODE* adapter, const uint8_t* destination,
                                    uint32_t packet_type, uint32_t pattern, uint32_t size,
                                    const uint8_t* data, uint16_t data_length, uint8_t* packet);

// Under the adapter's current security association, whose sequence counter advances. `transport`
// is a header type.
uint16_t _TulmBuildIpsecTestPacket(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                                   const uint8_t* destination, uint16_t data_length,
                                   const uint8_t* data, uint32_t transport, uint8_t* packet,
                                   uint32_t room = TULM_MAX_PACKET_SIZE);

// Fills the ring of the current transmit queue. A packet that does not load is only traced.
VEK_STATUS _TulmLoadPacketRing(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                               const uint8_t* destination);
