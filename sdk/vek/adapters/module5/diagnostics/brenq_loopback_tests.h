// The loopback tests of the 40 GbE family. All but the first and the last leave the port without
// loopback and the adapter stopped.
#pragma once
#include <cstdint>

#include "tulm/diagnostics.h"

// Sends 5000 packets; PacketsToSend only says how often it may start anew, and comes back changed.
TULM_LOOPBACK_TEST _TulmBrenqLoopback;

VEK_STATUS _TulmBrenqTestLoopback(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                                  VEK_LINK_SETTINGS* settings, uint16_t data_length,
                                  const uint8_t* data, TULM_STOP_WORD* stop, uint32_t mode);
TULM_LOOPBACK_TEST _TulmBrenqTestSwitchLoopback, _TulmBrenqTestMacLoopback,
    _TulmBrenqTestPhyLoopback, _TulmBrenqTestTransceiverLoopback, _TulmBrenqTestPcsPhyLoopback;

VEK_STATUS _TulmBrenqPerformPreconfiguredLoopbackTest(TULM_ADAPTER_NODE* adapter, bool phy,
                                                      bool tso, TULM_STOP_WORD* stop);
TULM_PRESET_LOOPBACK_TEST _TulmBrenqPreconfiguredLoopbackTest,
    _TulmBrenqExtendedPreconfiguredLoopbackTest;

// VEK_INVALID_PARAMETER when no speed of the adapter has a count.
VEK_STATUS _TulmBrenqExternalLoopbackTest(TULM_ADAPTER_NODE* adapter,
                                          const TULM_EXTERNAL_LOOPBACK_COUNTS* counts, char* text,
                                          TULM_STOP_WORD* stop);
// `speed` is a speed bit.
VEK_STATUS _TulmBrenqExternalLoopbackAtSpeed(TULM_ADAPTER_NODE* adapter, uint32_t speed,
                                             uint32_t packets, char* text, TULM_STOP_WORD* stop);

// The lock-step test with eight packets under way at a time. No slot holds it.
TULM_PACKET_TEST _TulmBrenqTestTransmitAndReceiveLockStep;
