// The packet tests of the 10 GbE cluster adapters. Their loopback frames go to the broadcast
// address, so the tests set AcceptBroadcastPackets in the caller's parameters.
#pragma once
#include <cstdint>

#include "tulm/diagnostics.h"

// ---- moxel_loopback.cpp

TULM_LOOPBACK_TEST _TulmMoxelLoopback;
// Up to five attempts while packets go missing. The loopback stays set.
VEK_STATUS _TulmMoxelTestLoopbackInMode(TULM_ADAPTER_NODE* adapter,
                                        TULM_TXRX_PARAMETERS* parameters,
                                        VEK_LINK_SETTINGS* settings, uint16_t data_length,
                                        const uint8_t* data, TULM_STOP_WORD* stop, uint32_t mode);
TULM_LOOPBACK_TEST _TulmMoxelTestPhyLoopback;

// `extended` is not read.
VEK_STATUS _TulmMoxelPreconfiguredLoopbackTest(TULM_ADAPTER_NODE* adapter, bool phy, bool extended,
                                               TULM_STOP_WORD* stop);
TULM_PRESET_LOOPBACK_TEST _TulmMoxelPerformPreconfiguredLoopbackTest;

// Takes its number of packets from counts->At1Gbps.
VEK_STATUS _TulmMoxelTestExternalLoopback(TULM_ADAPTER_NODE* adapter,
                                          const TULM_EXTERNAL_LOOPBACK_COUNTS* counts, char* text,
                                          TULM_STOP_WORD* stop);
// `megabits` only shows in the texts. `text` and `stop` may be null.
VEK_STATUS _TulmMoxelExternalLoopbackAtSpeed(TULM_ADAPTER_NODE* adapter, uint32_t megabits,
                                             uint32_t packets, char* text, TULM_STOP_WORD* stop);

// Whether the port's four lanes are in step and up.
bool _TulmMoxelCheckLaneStatus(TULM_ADAPTER_NODE* adapter);

// ---- moxel_same_packet.cpp

// Packets that do not come back only show in the statistics, unless VerifyReceiveData finds none.
TULM_PACKET_TEST _TulmMoxelTransmitAndReceiveSamePacket;
