#include "families/cable_quality.h"

#include "tulm/status.h"
#include "vek/os.h"

VEK_STATUS _TulmFoldCablePairs(bool good, const TULM_CABLE_PAIR* pairs, uint32_t* grade,
                               TULM_CABLE_QUALITY* quality) {
    *grade = TULM_GRADE_GOOD;
    if (good) {
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Final Result: Channel Good\n");
        *quality = {};
        return VEK_SUCCESS;
    }
    quality->Status = TULM_CABLE_GOOD;
    quality->Distance = 0;
    quality->FaultCount = 0;
    for (uint32_t k = 0; k < TULM_CABLE_PAIRS; ++k) {
        const TULM_CABLE_PAIR pair = pairs[k];
        quality->Pairs[k] = pair;
        const bool first = quality->FaultCount == 0;
        const bool error = pair.Status == TULM_CABLE_TEST_ERROR;
        if (pair.Status == TULM_CABLE_GOOD || (error && !first)) continue;

        ++quality->FaultCount;
        *grade = TULM_GRADE_FAULT;
        if (first || pair.Distance < quality->Distance) {
            quality->Status = pair.Status;
            quality->Distance = pair.Distance;
        }
        if (error) return _TulmMakeStatus(TULM_CABLE_DIAGNOSTIC_FAILED);
    }
    return VEK_SUCCESS;
}
