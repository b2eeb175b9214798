// GetCableQuality for the 1 GbE PHYs that have a cable tester of their own.
#pragma once
#include <cstdint>

#include "tulm/diagnostics.h"

using TULM_K30X_CABLE_TEST = VEK_STATUS(TULM_ADAPTER_NODE* adapter, uint32_t* grade,
                                        TULM_CABLE_QUALITY* quality);

// The nearest fault decides. A tester that does not complete leaves the grade alone.
TULM_K30X_CABLE_TEST _TulmM88GetCableQuality;
TULM_K30X_CABLE_TEST _TulmK273GetCableQuality;
TULM_K30X_CABLE_TEST _TulmK30x88EC022GetCableQuality;

// The last faulty pair decides, and the pairs get no distances. Grade and record are written after
// a failure too. The second grades shorts like mismatches.
TULM_K30X_CABLE_TEST _TulmPymLsiGetCableQuality;
TULM_K30X_CABLE_TEST _TulmPymAthGetCableQuality;
