// The steps that every transmit and receive test is made of. A test starts the adapter, waits for
// its link, then chooses queues, sends and polls, with the progress callback between its passes.
#pragma once
#include <cstdint>

#include "tulm/diagnostics.h"
#include "tulm/traffic_entries.h"

constexpr uint64_t TULM_NO_LIMIT = 0xFFFF'FFFF;  // as a number of packets

// The control word of a transmit; the tag is in its upper half.
constexpr uint32_t TULM_SEND_END_OF_PACKET = 0x1, TULM_SEND_MORE_FOLLOW = 0x2,
                   TULM_SEND_INSERT_TAG = 0x4;
// The status word of a receive; a stripped tag is in its upper half.
constexpr uint32_t TULM_RECEIVED_END_OF_PACKET = 0x1, TULM_RECEIVED_CRC_ERROR = 0x2;

// Gives the adapter a fresh packet context; VEK_NOT_ENOUGH_SPACE leaves it without one.
TULM_ADAPTER_OPERATION _TulmAllocatePacketContext;

// Resets or starts the adapter as `parameters` ask (null: reset), and applies `settings` if given.
// Only a failure to set the offloads shows in the result, as VEK_INVALID_PARAMETER.
VEK_STATUS _TulmStartAdapterForTest(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                                    VEK_LINK_SETTINGS* settings, bool enable_units);
// The family's defaults for tests. The port keeps its flow control if they name none.
VEK_STATUS _TulmGetTestLinkSettings(TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* settings);

// Gives the adapter's progress callback its turn, if that is due. Tests call it between packets.
void _TulmDetermineAndRunTxRxCallback(TULM_ADAPTER_NODE* adapter);

// Refreshes adapter->LinkState. An internal loopback is as good as a link.
bool _TulmCheckForValidLinkState(TULM_ADAPTER_NODE* adapter);
// `timeout` is in milliseconds; 0 means 20000. `ignore_link` waits a fixed time and says true.
bool _TulmWaitForValidLink(TULM_ADAPTER_NODE* adapter, TULM_STOP_WORD* stop, uint32_t timeout,
                           bool ignore_link);

// Makes the parameters' queue the current one. The turns of TULM_ALL_QUEUES are counted once for
// the process, and go on from test to test.
void _TulmSelectTestQueue(TULM_ADAPTER_NODE* adapter, const TULM_TXRX_PARAMETERS* parameters,
                          bool transmit);

// Sends, counts and pauses. `packet` has TULM_MAX_PACKET_SIZE bytes, since some adapters and a
// custom descriptor send more than `length`. `control` may be null.
VEK_STATUS _TulmSendOnePacket(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                              uint32_t queue, const uint8_t* packet, uint32_t length,
                              const uint32_t* control);
VEK_STATUS _TulmCountTransmittedPacket(TULM_ADAPTER_NODE* adapter,
                                       TULM_TXRX_PARAMETERS* parameters);

// The number of frames that wait; 0 when the time is over. `stop` is not read.
uint32_t _TulmWaitForReceiveResources(TULM_ADAPTER_NODE* adapter, uint32_t queue,
                                      uint32_t milliseconds, TULM_STOP_WORD* stop);
// Takes frames until one is for this adapter, and counts it. *length: room on entry, at least 12
// bytes; the last frame's length on return. TULM_PACKET_NOT_RECEIVED when none comes in 200 ms,
// TULM_PACKET_VALIDATION_FAILED when all were for others. `receive_status` may be null.
VEK_STATUS _TulmPollForAndReceivePacket(TULM_ADAPTER_NODE* adapter,
                                        const TULM_TXRX_PARAMETERS* parameters, uint32_t queue,
                                        uint8_t* buffer, uint32_t* length, TULM_STOP_WORD* stop,
                                        uint32_t* receive_status);

void _TulmPrintTxrxParameters(const TULM_TXRX_PARAMETERS* parameters);
