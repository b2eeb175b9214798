// The transmit and receive engine, as far as the entry points call them.
#pragma once
#include <cstdint>

#include "tulm/diagnostics.h"

// Gives the adapter a fresh packet context; VEK_NOT_ENOUGH_SPACE leaves it without one.
TULM_ADAPTER_OPERATION _TulmAllocatePacketContext;

// Gives the adapter's progress callback its turn, if that is due. Tests call it between packets.
void _TulmDetermineAndRunTxRxCallback(TULM_ADAPTER_NODE* adapter);

// Refreshes adapter->LinkState. An internal loopback is as good as a link.
bool _TulmCheckForValidLinkState(TULM_ADAPTER_NODE* adapter);
// `timeout` is in milliseconds; 0 means 20000. `ignore_link` waits a fixed time and says true.
bool _TulmWaitForValidLink(TULM_ADAPTER_NODE* adapter, TULM_STOP_WORD* stop, uint32_t timeout,
                           bool ignore_link);

// ---- Not built: not_implemented.cpp answers for these

// Resets or starts the adapter as `parameters` ask (null: reset), and applies `settings` if given.
VEK_STATUS _TulmStartAdapterForTest(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                                    VEK_LINK_SETTINGS* settings, bool enable_units);
// The family's defaults for tests. After a failure the record is all zero.
VEK_STATUS _TulmGetTestLinkSettings(TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* settings);

VEK_STATUS _TulmFindResponder(TULM_ADAPTER_NODE* adapter, uint8_t* responder,
                              VEK_LINK_SETTINGS* settings, TULM_STOP_WORD* stop);
VEK_STATUS _TulmWaitForBridgePacket(TULM_ADAPTER_NODE* adapter, uint32_t timeout, bool* found,
                                    TULM_STOP_WORD* stop);

TULM_PACKET_TEST _TulmGenericTestTransmitAndReceiveLockStep;
VEK_STATUS _TulmTransmitAndReceiveLockStepWithDefaults(
    TULM_ADAPTER_NODE* adapter, uint32_t packet_count, VEK_LINK_SETTINGS* settings,
    uint16_t data_length, const uint8_t* data, uint32_t packet_format, const uint8_t* destination,
    TULM_STOP_WORD* stop);
VEK_STATUS _TulmGenericTestDualAdapterSenderResponder(
    TULM_ADAPTER_NODE* sender, TULM_ADAPTER_NODE* responder, TULM_TXRX_PARAMETERS* parameters,
    VEK_LINK_SETTINGS* settings, uint16_t data_length, const uint8_t* data, TULM_STOP_WORD* stop);
VEK_STATUS _TulmLaunchMultipleAdapterTxRx(TULM_TXRX_PARAMETERS* parameters,
                                          VEK_LINK_SETTINGS* settings, uint16_t data_length,
                                          const uint8_t* data, TULM_STOP_WORD* stop);
VEK_STATUS _TulmLaunchMultipleAdapterExternalLoopback(TULM_TXRX_PARAMETERS* parameters,
                                                      uint32_t megabits_per_second,
                                                      TULM_STOP_WORD* stop);

VEK_STATUS _TulmTestRegistersFromTable(TULM_ADAPTER_NODE* adapter, TULM_REGISTER_TEST_ROW* rows,
                                       uint32_t count, TULM_STOP_WORD* stop);
