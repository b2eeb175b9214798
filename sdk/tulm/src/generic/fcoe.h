// The test of FCoE: the hardware appends the Fibre Channel CRC and steers by the exchange. Tests of
// a family's own share its steps.
#pragma once
#include <cstdint>

#include "generic/loopback_steps.h"

// Frames to queue n of 7, sent and taken one by one. The adapter stays started.
TULM_FEATURE_TEST _TulmGenericTestFcoeTxRxFeatures;

// Fibre Channel frames that leave without CRC and end of frame, which the hardware appends.
struct FCOE_EXCHANGE {
    bool HasMemory() const { return Packet != nullptr && Received.Bytes != nullptr; }
    // Begins a frame with a header of this type, in host byte order; null without a packet context.
    TULM_HEADER_SLOT* AddHeader(uint8_t type);
    void Send();
    // The first of the waiting frames that is for the adapter.
    VEK_STATUS Receive(uint32_t queue, bool trace_crc = false);
    // Looks for the CRC behind what was sent. When it differs, `complaint` and both CRCs are
    // traced.
    VEK_STATUS CheckCrc(const char* complaint) const;

    TULM_ADAPTER_NODE* Adapter;
    TULM_TXRX_PARAMETERS* Parameters;
    TULM_STOP_WORD* Stop;
    const PACKET_BUFFER Packet{};
    RECEIVED_FRAME Received{};
    uint32_t SentLength = 0;
    uint32_t Crc = 0;  // its highest byte is the first in the frame
};
