#include "module0/diagnostics/k30x_cable_quality.h"

#include <algorithm>

#include "entry/test_frame.h"
#include "families/cable_quality.h"
#include "module0/diagnostics/k30x_cable_testers.h"
#include "module0/hardware/phy/dovra_phy.h"
#include "module0/k30x_adapter.h"
#include "vek/registers.h"

namespace {

constexpr BIT_FIELD WORD_STEPS = Bits(7, 0);
constexpr BIT_FIELD EC022_WORD_OPEN = Bits(15, 15);
constexpr BIT_FIELD EC022_WORD_FAULT = Bits(3, 0);  // 0: none

constexpr double kMetresPerStep = 0.8018;
constexpr double kM88OffsetMetres = 28.751;
constexpr double kEc022OffsetMetres = 8.751;
constexpr uint32_t kRuns = 3;

uint32_t DistanceOf(uint32_t word, double offset) {
    return static_cast<uint32_t>(
        std::max(kMetresPerStep * GetBits(word, WORD_STEPS) - offset, 0.0));
}

TULM_CABLE_PAIR ReadM88Word(uint32_t word) {
    return {_TulmM88StatusOfWord(word), DistanceOf(word, kM88OffsetMetres)};
}

TULM_CABLE_PAIR ReadEc022Word(uint32_t word) {
    const uint32_t fault = GetBits(word, EC022_WORD_OPEN) ? TULM_CABLE_OPEN : TULM_CABLE_SHORT;
    return {GetBits(word, EC022_WORD_FAULT) != 0 ? fault : uint32_t{TULM_CABLE_GOOD},
            DistanceOf(word, kEc022OffsetMetres)};
}

VEK_STATUS GradeWords(TULM_ADAPTER_NODE* adapter, TULM_K30X_WORD_TESTER* tester,
                      TULM_CABLE_PAIR (*read)(uint32_t word), uint32_t* grade,
                      TULM_CABLE_QUALITY* quality) {
    quality->Distance = TULM_NO_FAULT_DISTANCE;
    uint32_t words[TULM_CABLE_PAIRS];
    bool good = false;
    if (!tester(adapter, words, &good)) return _TulmMakeStatus(TULM_CABLE_DIAGNOSTIC_FAILED);
    TULM_CABLE_PAIR pairs[TULM_CABLE_PAIRS];
    std::ranges::transform(words, pairs, read);
    return _TulmFoldCablePairs(good, pairs, grade, quality);
}

// Each pair with the status `graded` lowers the grade; any other fault makes it 0.
VEK_STATUS GradePairs(TULM_ADAPTER_NODE* adapter, TULM_K30X_PAIR_TESTER* tester, uint32_t graded,
                      uint32_t* grade, TULM_CABLE_QUALITY* quality) {
    uint32_t statuses[TULM_CABLE_PAIRS] = {};
    uint32_t distances[TULM_CABLE_PAIRS] = {};
    bool good = false;
    bool valid = false;
    for (uint32_t run = 0; run < kRuns && !valid; ++run) {
        valid = tester(adapter, statuses, distances, &good);
    }
    const VEK_STATUS status = VekTraceFailure(
        valid ? VEK_SUCCESS : _TulmMakeStatus(TULM_CABLE_DIAGNOSTIC_FAILED), VEK_TRACE_DIAGNOSTICS,
        "_TulmPymLsiPerformTdrCheck did not get a valid cable status\n");
    *grade = TULM_GRADE_GOOD;
    *quality = {};
    if (good) return status;

    for (uint32_t k = 0; k < TULM_CABLE_PAIRS; ++k) {
        quality->Pairs[k].Status = statuses[k];
        if (statuses[k] == TULM_CABLE_GOOD || statuses[k] == TULM_CABLE_TEST_ERROR) continue;
        quality->Status = statuses[k];
        quality->Distance = distances[k];
        ++quality->FaultCount;
        if (statuses[k] != graded) *grade = TULM_GRADE_FAULT;
    }
    if (*grade == TULM_GRADE_GOOD && quality->FaultCount != 0) {
        *grade = TULM_GRADE_MISMATCH - quality->FaultCount;
    }
    return status;
}

}  // namespace

VEK_STATUS _TulmM88GetCableQuality(TULM_ADAPTER_NODE* adapter, uint32_t* grade,
                                   TULM_CABLE_QUALITY* quality) {
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "... In _TulmM88GetCableQuality");
    const bool on_page_7 = VekGetMacType(adapter->VekHandle) >= K30X_K476;
    return GradeWords(adapter, on_page_7 ? _TulmM88PerformTdrPage7 : _TulmM88PerformTdr,
                      ReadM88Word, grade, quality);
}

VEK_STATUS _TulmK273GetCableQuality(TULM_ADAPTER_NODE* adapter, uint32_t* grade,
                                    TULM_CABLE_QUALITY* quality) {
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "... In _TulmK30x88EC022GetCableQuality");
    const bool is_k390 = VekGetMacType(adapter->VekHandle) == K30X_K390;
    return GradeWords(adapter, is_k390 ? _TulmK30xPerformTdrK390 : _TulmK30xPerformTdrPage5,
                      ReadM88Word, grade, quality);
}

VEK_STATUS _TulmK30x88EC022GetCableQuality(TULM_ADAPTER_NODE* adapter, uint32_t* grade,
                                           TULM_CABLE_QUALITY* quality) {
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "... In _TulmK30x88EC022GetCableQuality");
    return GradeWords(adapter, _TulmK30xPerformTdrPage5, ReadEc022Word, grade, quality);
}

VEK_STATUS _TulmPymLsiGetCableQuality(TULM_ADAPTER_NODE* adapter, uint32_t* grade,
                                      TULM_CABLE_QUALITY* quality) {
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "... In _TulmPymLsiGetCableQuality\n");
    const bool indirect = _VekK30xHw(adapter->VekHandle)->phy.type == dovra_phy_K467;
    return GradePairs(adapter,
                      indirect ? _TulmPymLsiPerformTdrCheckIndirect : _TulmPymLsiPerformTdrCheck,
                      TULM_CABLE_MISMATCH, grade, quality);
}

VEK_STATUS _TulmPymAthGetCableQuality(TULM_ADAPTER_NODE* adapter, uint32_t* grade,
                                      TULM_CABLE_QUALITY* quality) {
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "... In _TulmPymAthGetCableQuality\n");
    return GradePairs(adapter, _TulmPymAthPerformTdrCheck, TULM_CABLE_SHORT, grade, quality);
}
