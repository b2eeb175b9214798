// The cable quality of 10 GbE ports. The two for copper reset the adapter first, and the PHY after
// a completed run; TULM_CABLE_DIAGNOSTIC_FAILED when the tester does not finish or cannot be read.
#pragma once
#include <cstdint>

#include "tulm/diagnostics.h"

// The tester of PHY type 2; gives the four pairs' lengths in decimetres. False, and no `good`
// cable, without a result.
bool _TulmLorvexRunPhyTdr(TULM_ADAPTER_NODE* adapter, uint32_t* lengths, bool* good);

// PHY type 2.
VEK_STATUS _TulmLorvexGetCableQuality(TULM_ADAPTER_NODE* adapter, uint32_t* grade,
                                      TULM_CABLE_QUALITY* quality);
// PHY types 3 and 6.
VEK_STATUS _TulmLorvexGetCableQualityAq(TULM_ADAPTER_NODE* adapter, uint32_t* grade,
                                        TULM_CABLE_QUALITY* quality);
// Grades the signal from 0 to 5; *grade stays for a module of no known class. `quality` may be
// null. A failure of the measurement writes nothing.
VEK_STATUS _TulmLorvexGetCableQualitySerialLink(TULM_ADAPTER_NODE* adapter, uint32_t* grade,
                                                TULM_CABLE_QUALITY* quality);
