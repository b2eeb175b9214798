// The tests of the external PHYs of the 40 GbE family.
#pragma once
#include <cstdint>

#include "tulm/diagnostics.h"

// For the 10GBASE-T adapters; it resets the adapter. The record's pairs count from D to A.
VEK_STATUS _TulmBrenqGetCableQualityAq(TULM_ADAPTER_NODE* adapter, uint32_t* grade,
                                       TULM_CABLE_QUALITY* quality);

// For the Qlx PHY: sets its alarm off by a low threshold, which it takes back on every path.
TULM_ADAPTER_OPERATION _TulmBrenqTestOverheatingAlarms;
