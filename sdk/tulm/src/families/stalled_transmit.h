// The transmit test for callers without a stop word, who would wait for ever for a stalled ring.
#pragma once
#include "tulm/diagnostics.h"

// TulmTestTransmit to all stations, whatever was sent before. TULM_TRANSMIT_FAILURE when no packet
// left for a second; but while another progress callback is registered the test waits on.
VEK_STATUS _TulmTransmitUnlessStalled(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                                      VEK_LINK_SETTINGS* settings);
