/*
 * Runs the adapter's whole list of tests on a modelled port and collects a line of text for each
 * thing that went wrong. RunWholeList switches flow control on first, then after each test
 * restores the plug and checks status, link, traffic and flow control. Failures are gathered and
 * not thrown, so one run shows them all.
 */
#include "module5/diagnostics/brenq_diagnostics_fixture.h"

#include <span>

#include "tulm/tests.h"
#include "vek/link.h"
#include "vek/operations.h"

BRENQ_DIAGNOSTICS_BENCH::BRENQ_DIAGNOSTICS_BENCH(const std::string& settings)
    : ENGINE_BENCH("brenq " + settings, 1, "",
                   kTrafficFlags | VEK_INIT_FLASH | VEK_INIT_SHADOW_RAM | VEK_INIT_VSI_LOOPBACK) {}

std::string BRENQ_DIAGNOSTICS_BENCH::RunWholeList() {
    uint32_t tests[TULM_MAX_TESTS];
    uint32_t count = TULM_MAX_TESTS;
    RequireSuccess(TulmGetSupportedTests(Adapter, &count, tests), "listing the tests");
    const TULM_EXTERNAL_LOOPBACK_COUNTS counts = {100, 100, 100, 100, 100, 100};
    VEK_LINK_SETTINGS settings;
    RequireSuccess(VekGetLinkSettings(Handle, &settings), "reading the link settings");
    settings.AutoNegAdvertisedFlowControl = VEK_FLOW_CONTROL_BOTH;
    // A test that resets the link with settings of its own and does not restore them shows up by
    // the loss of flow control.
    RequireSuccess(VekResetLink(Handle, &settings, nullptr), "switching flow control on");
    std::string failures;
    for (const uint32_t test : std::span(tests, count)) {
        if (test == TULM_TEST_NETWORK) ConnectResponder();
        const void* record = test == TULM_TEST_EXTERNAL_LOOPBACK ? &counts : nullptr;
        const VEK_STATUS status =
            TulmPerformDiagnosticTest(Adapter, nullptr, 0, test, &Stop, record, nullptr);
        // Puts the loopback plug back, whose place the responder takes in the network test.
        MachineConnect(Device, Device);
        if (status != VEK_SUCCESS)
            failures += std::to_string(test) + ": " + VekDescribeStatus(status) + "\n";
        if (!HasLink() || !ReachesStation())
            failures += std::to_string(test) + ": leaves the port cut off\n";
        VEK_LINK_STATE state{};
        RequireSuccess(VekGetLinkState(Handle, &state), "asking for the link");
        if (state.LinkFlowControl != VEK_FLOW_CONTROL_BOTH)
            failures += std::to_string(test) + ": leaves the port without flow control\n";
    }
    return failures;
}

// A port still in an internal loopback reports a link, but its frame does not get out to the
// station, so `reached` stays false.
bool BRENQ_DIAGNOSTICS_BENCH::ReachesStation() {
    bool reached = false;
    ConnectStation([&](const TEST_FRAME&) { reached = true; });
    StartTraffic(Handle);
    RequireSuccess(SendTestFrame(Handle, TestFrame(100)), "sending a frame");
    MachineConnect(Device, Device);
    return reached;
}
