// The tests of a 10 GbE adapter's EEPROM or shadow RAM, and of what its firmware loads from there.
#pragma once
#include "tulm/diagnostics.h"

// Checksum, size word, signature and presence; on a shadow RAM that passes these, the write test.
TULM_ADAPTER_OPERATION _TulmLorvexTestEeprom;
// Changes word 0x30 and puts it back, each time with a commit to the flash. After a failure the
// word may be lost; the trace says so.
TULM_ADAPTER_OPERATION _TulmLorvexTestEepromWrite;

// Commits twice. A flash bank that does not change only gets a warning in the trace.
TULM_ADAPTER_OPERATION _TulmLorvexTestShadowRam;

// V345X only; `stop` is not read.
TULM_HARDWARE_TEST _TulmLorvexTestNvmAutoload;
