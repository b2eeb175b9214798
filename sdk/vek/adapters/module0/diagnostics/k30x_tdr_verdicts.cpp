#include "module0/diagnostics/k30x_tdr_verdicts.h"

#include <cstring>

#include "entry/test_frame.h"
#include "families/cable_quality.h"
#include "tulm/tests.h"

namespace {

constexpr uint32_t kAttempts = 3;
constexpr uint32_t kAfterAttemptMs = 1000;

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
