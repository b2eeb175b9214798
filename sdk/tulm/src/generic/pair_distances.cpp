#include "generic/pair_distances.h"

#include <algorithm>

#include "entry/test_frame.h"
#include "families/cable_quality.h"

namespace {

constexpr uint32_t TESTER_DEVICE = 30;
constexpr uint32_t TESTER_CONTROL = 0xC470;
constexpr uint16_t TESTER_RUNNING = 0x0010;
constexpr uint32_t TESTER_STATUS = 0xC800;  // four bits for each pair
constexpr uint16_t STATUS_CODE = 0x7;
constexpr uint16_t STATUS_ALL_CODES = 0x7777;
constexpr uint32_t PAIR_RESULTS[TULM_CABLE_PAIRS] = {0xC807, 0xC805, 0xC803,
                                                     0xC801};  // metres: high byte

constexpr uint32_t kAfterResetMs = 50;
constexpr uint32_t kAfterStartMs = 10;
constexpr uint32_t kPolls = 200;
constexpr uint32_t kPollMs = 100;

constexpr uint32_t kStatusOfCode[] = {
    TULM_CABLE_GOOD,  TULM_CABLE_TEST_ERROR, TULM_CABLE_TEST_ERROR, TULM_CABLE_TEST_ERROR,
    TULM_CABLE_SHORT, TULM_CABLE_GOOD,       TULM_CABLE_GOOD,       TULM_CABLE_OPEN,
};
constexpr uint32_t kLongestCable = 100;

bool Read(const TULM_ADAPTER_NODE* adapter, uint32_t reg, uint16_t* value) {
    return VekReadPhyRegister16Ex(adapter->VekHandle, TESTER_DEVICE, reg, value) == VEK_SUCCESS;
}

bool RunTester(const TULM_ADAPTER_NODE* adapter) {
    if (VekWritePhyRegister16Ex(adapter->VekHandle, TESTER_DEVICE, TESTER_CONTROL,
                                TESTER_RUNNING) != VEK_SUCCESS) {
        return false;
    }
    VekDelayMilliseconds(kAfterStartMs);
    // A PHY that misses a read while it tests is asked again.
    for (uint32_t poll = 0; poll < kPolls; ++poll) {
        uint16_t control = 0;
        if (Read(adapter, TESTER_CONTROL, &control) && (control & TESTER_RUNNING) == 0) return true;
        VekDelayMilliseconds(kPollMs);
    }
    VekDebugPrint(TULM_TRACE_TEST_ERROR, "TDR function did not complete in 20 sec.\n");
    return false;
}

}  // namespace

bool _TulmGetPhyTdrPairDistances(TULM_ADAPTER_NODE* adapter, uint32_t* distances, bool* good) {
    *good = false;
    (void)VekResetAdapter(adapter->VekHandle);
    VekDelayMilliseconds(kAfterResetMs);
    std::fill_n(distances, TULM_CABLE_PAIRS, 0);
    if (!RunTester(adapter)) return false;

    uint32_t metres[TULM_CABLE_PAIRS];
    for (uint32_t k = TULM_CABLE_PAIRS; k-- > 0;) {
        uint16_t result = 0;
        if (!Read(adapter, PAIR_RESULTS[k], &result)) return false;
        metres[k] = result >> 8;
    }
    for (uint32_t k = TULM_CABLE_PAIRS; k-- > 0;) {
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Distance for Pair %c worst Reflection - %d meters\n",
                      'D' - k, metres[k]);
    }
    uint16_t codes = 0;
    if (!Read(adapter, TESTER_STATUS, &codes)) return false;
    std::copy_n(metres, TULM_CABLE_PAIRS, distances);
    *good = (codes & STATUS_ALL_CODES) == 0;
    if (!*good) VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "TDR results indicate bad cable\n");
    return true;
}

VEK_STATUS _TulmGradeCableByPairDistances(TULM_ADAPTER_NODE* adapter, uint32_t* grade,
                                          TULM_CABLE_QUALITY* quality, bool* completed) {
    quality->Distance = kLongestCable;
    uint32_t distances[TULM_CABLE_PAIRS];
    bool good = false;
    const bool measured = _TulmGetPhyTdrPairDistances(adapter, distances, &good);
    if (completed != nullptr) *completed = measured;
    uint16_t codes = 0;
    if (!measured || (!good && !Read(adapter, TESTER_STATUS, &codes))) {
        return _TulmMakeStatus(TULM_CABLE_DIAGNOSTIC_FAILED);
    }
    TULM_CABLE_PAIR pairs[TULM_CABLE_PAIRS];
    for (uint32_t k = 0; k < TULM_CABLE_PAIRS; ++k) {
        const uint32_t status = kStatusOfCode[codes >> 4 * k & STATUS_CODE];
        pairs[k] = {status, status == TULM_CABLE_GOOD ? 0 : distances[k]};
    }
    return _TulmFoldCablePairs(good, pairs, grade, quality);
}
