// The tests of a 10 GbE port's packet buffers. They leave their patterns there, and end at the
// first wrong dword with TULM_FIFO_TEST_FAILED.
#pragma once
#include "tulm/diagnostics.h"

// The generic pattern test, which alone reads `stop`, then the next two.
TULM_HARDWARE_TEST _TulmLorvexTestFifo;
TULM_HARDWARE_TEST _TulmLorvexTestMemoryShorts;
// Resets the adapter. The V128 has no error correction, and passes.
TULM_HARDWARE_TEST _TulmLorvexTestEcc;
