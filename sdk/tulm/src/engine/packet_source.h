// Where the packets of a test come from: built one by one, or loaded into a transmit ring.
#pragma once
#include <cstdint>

#include "tulm/diagnostics.h"

// The packet that a test sends, and what it is built from.
struct PACKET_SOURCE {
    TULM_ADAPTER_NODE* Adapter;
    TULM_TXRX_PARAMETERS* Parameters;
    const uint8_t* Destination;
    uint16_t DataLength;
    const uint8_t* Data;
    uint8_t* Packet;      // TULM_MAX_PACKET_SIZE bytes
    uint16_t Length = 0;  // 0: not built, or the build failed
    uint32_t Builds = 0;

    void Build();
    // Builds under the next IPsec association, if there is no packet yet or `anew` asks for it.
    void Refresh(bool anew);
};

// Chooses the IPsec association for packet `number`, when that offload is enabled; with it in
// EnableOffloads, too, the packet type becomes IPsec. Always succeeds.
VEK_STATUS _TulmsetIpSec(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                         uint32_t number);

// ---- The ring that is sent again and again

constexpr uint16_t TULM_PATTERN_RANDOM_RING = 2;  // random data, different in each entry
constexpr uint32_t TULM_WHOLE_RING = 0xFFFF'FFFF;

// Traces how such a test works.
void _TulmExplainSamePacketTest(const char* test);
// Loads `count` entries of the current transmit queue.
VEK_STATUS _TulmPreloadRing(const PACKET_SOURCE& source, uint32_t count);
// Sends up to *count of them, and says how many.
VEK_STATUS _TulmSendPreloadedPackets(const TULM_ADAPTER_NODE* adapter, uint32_t queue,
                                     uint32_t* count);
// Counts what that sent, and pauses if the parameters name a pause.
void _TulmCountPreloadedPackets(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                                uint32_t count);
