// What a test decides about a received frame: whether it is meant for the adapter, whether it is
// the one that was sent, and whether its data CRC is right. The checks keep the statistics and the
// adapter's corrupt-packet area, for one thread at a time.
#pragma once
#include <cstdint>

#include "tulm/diagnostics.h"

// The row of adapter->ThreadQueues; null without a table, or for a queue that it lacks.
inline TULM_THREAD_QUEUE_ENTRY* _TulmGetQueueRow(const TULM_ADAPTER_NODE* adapter, uint32_t queue) {
    return adapter->ThreadQueues != nullptr && queue < adapter->ThreadQueueCount
               ? &adapter->ThreadQueues[queue]
               : nullptr;
}

// Reads the two addresses of `frame`.
bool _TulmIsPacketForAdapter(const TULM_ADAPTER_NODE* adapter, const uint8_t* frame,
                             const TULM_TXRX_PARAMETERS* parameters, uint32_t queue);
bool _TulmIsPacketForAdapterOnQueue0(const TULM_ADAPTER_NODE* adapter, const uint8_t* frame,
                                     const TULM_TXRX_PARAMETERS* parameters);

// How much of a sent packet's beginning never comes back: the switch takes the fabric tag off.
uint32_t _TulmGetTakenTagLength(const TULM_ADAPTER_NODE* adapter,
                                const TULM_TXRX_PARAMETERS* parameters);

// Counts the frame as received, and as good or bad. `expected` is the packet as it was sent, or
// null.
bool _TulmValidateReceivedPacket(TULM_ADAPTER_NODE* adapter, const TULM_TXRX_PARAMETERS* parameters,
                                 const uint8_t* received, uint32_t received_length,
                                 const uint8_t* expected, uint32_t expected_length);
bool _TulmVerifyPacketData(TULM_ADAPTER_NODE* adapter, uint64_t packet_format,
                           const uint8_t* received, uint32_t received_length,
                           const uint8_t* expected, uint32_t expected_length);
// Whether the parameters say that the packets carry a CRC. It also covers the addresses, so that
// the same packet of another station has another one.
bool _TulmDoPacketsCarryCrc(const TULM_TXRX_PARAMETERS& parameters);
// Only test packets carry a CRC; a frame of any other format passes and is not counted.
bool _TulmVerifyPacketDataCrc(TULM_ADAPTER_NODE* adapter, uint64_t packet_format,
                              const uint8_t* frame, uint32_t length);

// These compare as far as the shorter packet goes. The first begins at byte 44, behind the headers
// that the way may change. A `percentage` of 0 or above 100 takes every byte.
using TULM_PACKET_COMPARISON = bool(TULM_ADAPTER_NODE* adapter, const uint8_t* received,
                                    uint32_t received_length, const uint8_t* expected,
                                    uint32_t expected_length, uint32_t percentage);
TULM_PACKET_COMPARISON _TulmComparePacketData, _TulmComparePacketDataFromStart;
bool _TulmComparePacketDataFromOffset(TULM_ADAPTER_NODE* adapter, const uint8_t* received,
                                      uint32_t received_length, const uint8_t* expected,
                                      uint32_t expected_length, uint32_t offset);
