// The loopback tests of the 10 GbE family. All but the engine leave the adapter stopped and
// without a loopback.
#pragma once
#include <cstdint>

#include "tulm/diagnostics.h"

// The KR and KX4 PHYs inside the embedded controllers, which loop at the transceiver.
bool _TulmLorvexHasInternalPhy(const TULM_ADAPTER_NODE* adapter);
// The PHYs of copper ports, the only ones with a PHY loopback.
bool _TulmLorvexHasCopperPhy(const TULM_ADAPTER_NODE* adapter);

// The engine, in the mode that `settings` name.
TULM_LOOPBACK_TEST _TulmLorvexLoopback;

VEK_STATUS _TulmLorvexTestLoopback(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                                   VEK_LINK_SETTINGS* settings, uint16_t data_length,
                                   const uint8_t* data, TULM_STOP_WORD* stop, uint32_t mode);
TULM_LOOPBACK_TEST _TulmLorvexTestMacLoopback;
TULM_LOOPBACK_TEST _TulmLorvexTestPhyLoopback;
TULM_LOOPBACK_TEST _TulmLorvexTestTransceiverLoopback;

// `phy` is the transceiver on a port that is not copper. The extended test is the TSO test.
VEK_STATUS _TulmLorvexPreconfiguredLoopbackTest(TULM_ADAPTER_NODE* adapter, bool phy, bool extended,
                                                TULM_STOP_WORD* stop);
TULM_PRESET_LOOPBACK_TEST _TulmLorvexPerformPreconfiguredLoopbackTest;
TULM_PRESET_LOOPBACK_TEST _TulmLorvexPerformExtendedPreconfiguredLoopbackTest;

// At each speed that has a count and that the port can do; with no such speed it passes.
VEK_STATUS _TulmLorvexTestExternalLoopback(TULM_ADAPTER_NODE* adapter,
                                           const TULM_EXTERNAL_LOOPBACK_COUNTS* counts, char* text,
                                           TULM_STOP_WORD* stop);
// `text` and `stop` may be null.
VEK_STATUS _TulmLorvexExternalLoopbackAtSpeed(TULM_ADAPTER_NODE* adapter, uint32_t megabits,
                                              uint32_t packets, char* text, TULM_STOP_WORD* stop);
