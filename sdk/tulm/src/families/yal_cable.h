// The cable tester of the yal PHY, which adapters of the 100 Mb and of the 1 GbE family have. It
// looks at one pair at a time, and reports each as pair A.
#pragma once
#include <cstdint>

#include "tulm/diagnostics.h"

// One pass. `quality` may be null. TULM_CABLE_DIAGNOSTIC_FAILED when the PHY cannot be reached.
VEK_STATUS _TulmYalRunTdr(TULM_ADAPTER_NODE* adapter, uint32_t* grade, TULM_CABLE_QUALITY* quality);

// Tests the second pair when the first is good, and puts the PHY's settings back.
VEK_STATUS _TulmYalGetCableQuality(TULM_ADAPTER_NODE* adapter, uint32_t* grade,
                                   TULM_CABLE_QUALITY* quality);

// Writes `text`, which may be null, only with a failure. `stop` is not read.
VEK_STATUS _TulmYalTestTdr(TULM_ADAPTER_NODE* adapter, char* text, TULM_STOP_WORD* stop);
