// The cable tester of the external 10GBASE-T PHYs. Pairs count from D (0) to A (3). A run resets
// the adapter and takes up to 20 s.
#pragma once
#include <cstdint>

#include "tulm/diagnostics.h"

// Gives the metres to the worst reflection of each of the four pairs. False, with distances of 0
// and no `good` cable, when the tester does not finish or the PHY cannot be reached.
bool _TulmGetPhyTdrPairDistances(TULM_ADAPTER_NODE* adapter, uint32_t* distances, bool* good);

// Runs the tester and grades the cable: 9 without a fault, else 0 and the nearest fault.
// TULM_CABLE_DIAGNOSTIC_FAILED without a result, or when the first pair that is not good has a
// status that cannot be graded. *completed tells whether the tester finished.
VEK_STATUS _TulmGradeCableByPairDistances(TULM_ADAPTER_NODE* adapter, uint32_t* grade,
                                          TULM_CABLE_QUALITY* quality, bool* completed = nullptr);
