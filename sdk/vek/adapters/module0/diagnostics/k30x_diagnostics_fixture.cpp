/*
 * Opens a modelled adapter, runs single diagnostic tests on it, and can work through the adapter's
 * whole list. Run lends the network test another peer and joins the device to itself again
 * afterwards. RunWholeList calls Run for each listed number and gathers complaints as text, so an
 * empty string means that all went well.
 */
#include "module0/diagnostics/k30x_diagnostics_fixture.h"

#include <set>
#include <span>

#include "families/listed_tests_fixture.h"
#include "tulm/tests.h"

namespace {

// Listed tests whose slots are empty.
bool MayLackFunction(VEK_MAC_TYPE controller, uint32_t test) {
    return test == TULM_TEST_FIVE_TUPLE_FILTERS && controller == K30X_K476;
}

}  // namespace

K30X_DIAGNOSTICS_BENCH::K30X_DIAGNOSTICS_BENCH(uint16_t device_id, const std::string& settings,
                                               const std::string& more)
    : ENGINE_BENCH("dovra configured=1 device=" + std::to_string(device_id) + " " + settings, 1,
                   more, kTrafficFlags | VEK_INIT_FLASH | VEK_INIT_SHADOW_RAM) {}

VEK_STATUS K30X_DIAGNOSTICS_BENCH::Run(uint32_t test) {
    const TULM_EXTERNAL_LOOPBACK_COUNTS counts = {100, 100, 100, 0, 0, 0};
    const void* record = test == TULM_TEST_EXTERNAL_LOOPBACK ? &counts : nullptr;
    if (test == TULM_TEST_NETWORK) ConnectResponder();
    const VEK_STATUS status =
        TulmPerformDiagnosticTest(Adapter, nullptr, 0, test, &Stop, record, Text);
    // Done whatever the status was, so that the next loopback test finds its plug in place.
    if (test == TULM_TEST_NETWORK) MachineConnect(Device, Device);
    return status;
}

std::string K30X_DIAGNOSTICS_BENCH::RunWholeList() {
    uint32_t tests[TULM_MAX_TESTS];
    uint32_t count = TULM_MAX_TESTS;
    RequireSuccess(TulmGetSupportedTests(Adapter, &count, tests), "listing the tests");
    std::set<uint32_t> done;
    std::string failures;
    const std::string before = KeptSettings(Handle);
    for (const uint32_t test : std::span(tests, count)) {
        // A number that is listed twice runs once.
        if (!done.insert(test).second) continue;
        const VEK_STATUS status = Run(test);
        const std::string left = KeptSettings(Handle);
        // The comparison is with the state before the first test, so one lasting change is also
        // reported for the tests that follow it.
        if (left != before) failures += std::to_string(test) + ": leaves " + left + "\n";
        if (status == VEK_SUCCESS) continue;
        // Only the pair named in MayLackFunction is excused; an empty slot elsewhere still counts
        // as a failure.
        if (status == VEK_NOT_IMPLEMENTED && MayLackFunction(Handle->MacType, test)) continue;
        failures += std::to_string(test) + ": " + VekDescribeStatus(status) + "\n";
    }
    return failures;
}
