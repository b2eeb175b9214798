#include "module0/diagnostics/k30x_tdr_verdicts.h"

#include <cstring>

#include "entry/test_frame.h"
#include "families/cable_quality.h"
#include "module0/diagnostics/k30x_cable_testers.h"
#include "tulm/tests.h"

namespace {

constexpr uint32_t kAttempts = 3;
constexpr uint32_t kAfterAttemptMs = 1000;

constexpr const char* kM88Problems[] = {nullptr, "Short", "Open", "Internal TDR Test Error"};
constexpr uint32_t kPairC = 2;

void Append(char* text, const char* line) {
    if (text == nullptr) return;
    const size_t used = std::strlen(text);
    FormatText(text + used, TULM_TEST_TEXT_SIZE - used, "%s", line);
}

// Null for a status that is no fault.
const char* LineOfFault(uint32_t status) {
    if (status == TULM_CABLE_SHORT) return " Cable is SHORT\n";
    if (status == TULM_CABLE_OPEN) return " Cable is OPEN\n";
    return status == TULM_CABLE_TEST_ERROR ? " Cable TEST ERROR\n" : nullptr;
}

// Lists the faulty pairs; true when C and D are not among them.
bool ExamineM88Pairs(const uint32_t* words, char* text) {
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "TDR test - Some bad pairs found.\n");
    bool first = true;
    bool found = true;
    for (uint32_t pair = 0; pair < TULM_CABLE_PAIRS; ++pair) {
        const char* problem = kM88Problems[_TulmM88StatusOfWord(words[pair])];
        if (problem == nullptr) continue;
        if (first) Append(text, "TDR Test located problems on pair(s):\n");
        first = false;
        char line[64];
        FormatText(line, "   Pair %d - %s [0x%04X]\n", pair, problem, words[pair]);
        Append(text, line);
        if (pair >= kPairC) found = false;
    }
    return found;
}

}  // namespace

VEK_STATUS _TulmK30xTdrTest(TULM_ADAPTER_NODE* adapter, char* text, TULM_STOP_WORD* stop) {
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Entering _TulmK30xTdrTest to start TDR\n");
    if (text != nullptr) *text = '\0';
    const char* fault = nullptr;
    for (uint32_t attempt = 0; attempt < kAttempts; ++attempt) {
        uint32_t grade = TULM_GRADE_FAULT;
        TULM_CABLE_QUALITY quality{};
        const VEK_STATUS status = TulmGetCableQuality(adapter, &grade, &quality);
        // The grade alone does not tell: one kind of PHY grades a short like a mismatch.
        fault = LineOfFault(quality.Status);
        if (status == VEK_SUCCESS && grade != TULM_GRADE_FAULT && fault == nullptr) {
            return VEK_SUCCESS;
        }
        VekDelayMilliseconds(kAfterAttemptMs);
    }
    Append(text, fault != nullptr ? fault : " Cable UNDETERMINED\n");
    return _TulmMakeStatus(TULM_CABLE_DIAGNOSTIC_FAILED);
}

VEK_STATUS _TulmM88JudgeTdr(bool completed, bool good, const uint32_t* words, char* text,
                            const TULM_STOP_WORD* stop) {
    if (text != nullptr) *text = '\0';
    if (!completed) return _TulmMakeStatus(TULM_CABLE_DIAGNOSTIC_FAILED);
    if (!good && !ExamineM88Pairs(words, text)) {
        constexpr char kNotFound[] = "Connection test failed to locate valid CAT-5 cable.\n";
        Append(text, kNotFound);
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "%s", kNotFound);
        return _TulmMakeStatus(TULM_CABLE_NOT_FOUND);
    }
    if (stop == nullptr || !IsStopped(stop)) return VEK_SUCCESS;
    Append(text, "Connection test cancelled by user.\n");
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "TDR test cancelled by user.\n");
    return _TulmMakeStatus(TULM_OPERATOR_TERMINATION);
}

VEK_STATUS _TulmM88TdrTest(TULM_ADAPTER_NODE* adapter, char* text, TULM_STOP_WORD* stop) {
    uint32_t words[TULM_CABLE_PAIRS];
    bool good = false;
    const bool completed = _TulmM88PerformTdr(adapter, words, &good);
    return _TulmM88JudgeTdr(completed, good, words, text, stop);
}
