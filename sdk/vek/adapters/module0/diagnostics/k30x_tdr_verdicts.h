// The cable tests that turn a measurement into a verdict and a text for the operator. They empty
// `text` first; it may be null, and so may `stop`.
#pragma once
#include "tulm/diagnostics.h"

// Asks the adapter's GetCableQuality up to three times. An impedance mismatch passes. `stop` is
// not read.
VEK_STATUS _TulmK30xTdrTest(TULM_ADAPTER_NODE* adapter, char* text, TULM_STOP_WORD* stop);
