#include "families/listed_tests_fixture.h"

#include "machine/kit/inspect.h"
#include "testing/trace_fixture.h"
#include "vek/operations.h"
#include "vek/os.h"

namespace {

std::string Hexadecimal(VEK_STATUS status) {
    char text[9];
    FormatText(text, "%X", status);
    return text;
}

}  // namespace

std::string KeptSettings(VEK_ADAPTER_HANDLE handle) {
    VEK_LINK_STATE state{};
    (void)VekGetLinkState(handle, &state);
    return "loopback " + std::to_string(state.LoopbackMode) + ", descriptors " +
           std::to_string(VekGetTxDescriptorType(handle)) + " and " +
           std::to_string(VekGetRxDescriptorType(handle));
}

LISTED_TESTS_BENCH::LISTED_TESTS_BENCH(const std::string& adapter) : ENGINE_BENCH(adapter) {
    Reopen(kTrafficFlags | VEK_INIT_FLASH | VEK_INIT_SHADOW_RAM);
}

void LISTED_TESTS_BENCH::Reopen(VEK_INIT_FLAGS flags) {
    RequireSuccess(TulmInitializeAdapter(flags, Adapter), "opening again");
    Handle = Adapter->VekHandle;
}

TEST_IDS LISTED_TESTS_BENCH::Listed() const {
    TEST_IDS tests(TULM_MAX_TESTS);
    uint32_t count = TULM_MAX_TESTS;
    RequireSuccess(TulmGetSupportedTests(Adapter, &count, tests.data()), "listing the tests");
    tests.resize(count);
    return tests;
}

VEK_STATUS LISTED_TESTS_BENCH::Run(uint32_t test) {
    if (test == TULM_TEST_NETWORK) ConnectResponder();
    const void* record = test == TULM_TEST_EXTERNAL_LOOPBACK ? &PlugCounts : nullptr;
    const VEK_STATUS status =
        TulmPerformDiagnosticTest(Adapter, nullptr, 0, test, &Stop, record, Text);
    if (test == TULM_TEST_NETWORK) MachineConnect(Device, Device);
    return status;
}

std::string LISTED_TESTS_BENCH::RunWholeList() {
    std::string failures;
    const std::string before = KeptSettings(Handle);
    for (const uint32_t test : Listed()) {
        const VEK_STATUS status = Run(test);
        if (status != VEK_SUCCESS)
            failures += std::to_string(test) + ":" + Hexadecimal(status) + " ";
        if (!HasLink()) failures += std::to_string(test) + ":unlinked ";
        const std::string left = KeptSettings(Handle);
        if (left != before) failures += std::to_string(test) + ":" + left + " ";
    }
    return failures;
}

void LISTED_TESTS_BENCH::MakeRegistersReadAllOnes(uint32_t end) const {
    for (uint32_t offset = 0; offset < end; offset += 4) {
        ModelForceBits(Device, offset, UINT32_MAX, UINT32_MAX);
    }
}

std::string FirstDefectMissed(const std::string& adapter, std::span<const LISTED_DEFECT> defects) {
    for (const LISTED_DEFECT& defect : defects) {
        LISTED_TESTS_BENCH bench(adapter);
        defect.Cause(bench);
        const TRACE_RECORDER trace(VEK_TRACE_ERROR);
        const VEK_STATUS status = bench.Run(defect.Test);
        if (status == defect.Status && std::string(bench.Text) == defect.Text &&
            trace.Text().find(defect.Trace) != std::string::npos) {
            continue;
        }
        return std::string(defect.What) + ": status " + Hexadecimal(status) + ", text \"" +
               bench.Text + "\", trace \"" + trace.Text().substr(0, 600) + "\"";
    }
    return "";
}
