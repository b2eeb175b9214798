// The packet tests of one adapter that send, receive or do both without waiting for each packet.
// They count into the adapter's statistics and end at their packet limit or through the stop word.
#pragma once
#include <cstdint>

#include "tulm/diagnostics.h"

// ---- Sending. PacketsToSend 0 is one packet for _TulmTransmit, none for the others.

// Chooses between the next two.
TULM_TRAFFIC_TEST _TulmGenericTestTransmit;
// Builds and sends packet by packet. VEK_INVALID_PARAMETER unless its last send was good or only
// found the ring full.
TULM_PACKET_TEST _TulmTransmit;
// Fills the ring once and has the hardware send it again and again.
TULM_PACKET_TEST _TulmGenericTransmitSamePacket;

// Stores PacketsToSend packets in the library, then sends them on all queues until it is stopped.
VEK_STATUS _TulmGenericTestCustomBlastTransmit(TULM_ADAPTER_NODE* adapter,
                                               TULM_TXRX_PARAMETERS* parameters,
                                               VEK_LINK_SETTINGS* settings,
                                               const uint8_t* destination, const char* payload_file,
                                               TULM_STOP_WORD* stop);
VEK_STATUS _TulmCustomBlastTransmit(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                                    const uint8_t* destination, TULM_STOP_WORD* stop);

TULM_COUNTED_TEST _TulmGenericTestTransmitWithConfirm;

// The rates since the call before.
TULM_ADAPTER_OPERATION _TulmCalculateThroughput;

// ---- Receiving. These poll without a pause.

TULM_LOOPBACK_TEST _TulmGenericTestReceive;
VEK_STATUS _TulmReceive(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                        uint16_t data_length, const uint8_t* data, TULM_STOP_WORD* stop);
// Counts any frames up to PacketsToReceive.
TULM_COUNTED_TEST _TulmGenericTestReceivePackets;
// Sends counting frames through an outside loop and traces the first that comes back wrong. Fails
// when none comes back.
VEK_STATUS _TulmGenericTestReceiveDump(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                                       uint8_t* destination, TULM_STOP_WORD* stop);
// For a frame to the bridge group address. `timeout` is in milliseconds, 0 means 90000, and it
// shows in *found only. Clears *stop.
VEK_STATUS _TulmWaitForBridgePacket(TULM_ADAPTER_NODE* adapter, uint32_t timeout, bool* found,
                                    TULM_STOP_WORD* stop);

// ---- Both. With Threads above 1 the receiving side goes on until it is stopped or a frame is bad.

TULM_TRAFFIC_TEST _TulmGenericTestTransmitAndReceive;
// From a preloaded ring, where the parameters allow that; else as the next one.
TULM_PACKET_TEST _TulmGenericTransmitAndReceiveSamePacket;
TULM_PACKET_TEST _TulmTransmitAndReceivePacketByPacket;

// These call the slots of their names.
TULM_PACKET_TEST _TulmTransmitAndReceiveSamePacket;
VEK_STATUS _TulmSetupExternalLoopback(TULM_ADAPTER_NODE* adapter, uint32_t megabits_per_second,
                                      TULM_TXRX_PARAMETERS* parameters);
TULM_LOOPBACK_TEST _TulmLoopback;
