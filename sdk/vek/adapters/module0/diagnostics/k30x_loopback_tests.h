// The loopback tests of the 1 GbE family: inside the adapter, and through a plug.
#pragma once
#include <cstdint>

#include "tulm/diagnostics.h"

// The engine. It changes `parameters`, and leaves the units off and the loopback on.
TULM_LOOPBACK_TEST _TulmK30xLoopback;

// These leave the adapter stopped and without loopback.
VEK_STATUS _TulmK30xTestLoopback(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                                 VEK_LINK_SETTINGS* settings, uint16_t data_length,
                                 const uint8_t* data, TULM_STOP_WORD* stop, uint32_t mode);
TULM_LOOPBACK_TEST _TulmK30xTestMacLoopback;
TULM_LOOPBACK_TEST _TulmK30xTestPhyLoopback;
TULM_LOOPBACK_TEST _TulmK30xTestTransceiverLoopback;

// With the smallest receive buffer, then with the largest; the extended one segments there.
TULM_PRESET_LOOPBACK_TEST _TulmK30xPreconfiguredLoopbackTest;
TULM_PRESET_LOOPBACK_TEST _TulmK30xExtendedPreconfiguredLoopbackTest;

// 10, 100 or 1000 Mb/s, else VEK_NOT_IMPLEMENTED. `parameters` is not read.
VEK_STATUS _TulmK30xSetupExternalLoopback(TULM_ADAPTER_NODE* adapter, uint32_t megabits,
                                          TULM_TXRX_PARAMETERS* parameters);
// From the slowest speed up, until one fails. `text` may be null.
VEK_STATUS _TulmK30xTestExternalLoopback(TULM_ADAPTER_NODE* adapter,
                                         const TULM_EXTERNAL_LOOPBACK_COUNTS* counts, char* text,
                                         TULM_STOP_WORD* stop);
