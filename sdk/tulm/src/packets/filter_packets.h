// Packets that a receive filter must catch.
#pragma once
#include <cstdint>

#include "tulm/diagnostics.h"

enum TULM_RSS_TYPE : uint32_t {
    TULM_RSS_IPV4_TCP = 1,
    TULM_RSS_IPV4 = 2,
    TULM_RSS_IPV6_TCP = 3,
    TULM_RSS_IPV6_EXTENDED = 4,
    TULM_RSS_IPV6 = 5,
};

struct TULM_RSS_TEST_CASE {
    uint32_t SourceAddress[4];  // IPv4 in the last word; IPv6 two groups a word, the first one low
    uint32_t DestinationAddress[4];
    uint16_t SourcePort;
    uint16_t DestinationPort;
    uint32_t ExpectedHash;
    uint32_t RssType;  // TULM_RSS_TYPE
};
static_assert(sizeof(TULM_RSS_TEST_CASE) == 44);

// These two prepare the chain for filter `number`, modulo the number of filters, and make the
// packet type TULM_PACKET_PREPARED; the caller builds. They always succeed, and do nothing unless
// that kind of filter is enabled and the adapter has a list of them.
VEK_STATUS _TulmBuildFiveTupleTestPacket(TULM_ADAPTER_NODE* adapter,
                                         TULM_TXRX_PARAMETERS* parameters, uint32_t number);
VEK_STATUS _TulmBuildStrandelTestPacket(TULM_ADAPTER_NODE* adapter,
                                        TULM_TXRX_PARAMETERS* parameters, uint32_t number);

// Returns the length, 0 for a failure. A null `destination` is the adapter itself.
uint16_t _TulmBuildRssTestPacket(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                                 const TULM_RSS_TEST_CASE* table, uint32_t row,
                                 const uint8_t* destination, uint8_t* packet);
