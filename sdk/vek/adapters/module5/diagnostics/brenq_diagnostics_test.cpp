/*
 * Checks the diagnostics table against a modelled controller: which tests each kind of port lists,
 * its default link and loopback, the counters, and what a test leaves behind. Most cases open an
 * adapter and then go through the public Tulm calls or straight through adapter->Functions. Some
 * replace single table entries, so that an answer of the hardware layer can be chosen. The last
 * suite runs complete lists on several devices and expects no complaint.
 */
#include <gtest/gtest.h>

#include "adapters/adapter_fixture.h"
#include "families/listed_tests_fixture.h"
#include "machine/model.h"
#include "machine/models/brenq/traffic_model.h"
#include "module5/brenq_adapter.h"
#include "module5/diagnostics/brenq_diagnostics_fixture.h"
#include "module5/traffic/brenq_traffic_fixture.h"
#include "testing/log_fixture.h"
#include "tulm/test_support.h"
#include "tulm/traffic_entries.h"
#include "vek/link.h"

namespace {

// Joins the identifiers with spaces in the order given, so a comparison checks order as well as
// content, and a mismatch prints the two whole lists.
std::string SupportedTests(TULM_ADAPTER_NODE* adapter) {
    uint32_t tests[TULM_MAX_TESTS];
    uint32_t count = TULM_MAX_TESTS;
    EXPECT_EQ(TulmGetSupportedTests(adapter, &count, tests), VEK_SUCCESS);
    std::string text;
    for (uint32_t i = 0; i < count; ++i) text += (i == 0 ? "" : " ") + std::to_string(tests[i]);
    return text;
}

// The rows differ by the conditions in ListTests and its helpers. Device 0x158B, for instance, has
// 6, 65 and 47 in addition to the first row, for the PHY loopback, the PCS loopback and the
// hardware alarms. The partitioned row lacks 11, 5, 8 and 12, for the link and the tests of the
// physical port, and the Flex10 row stops after 4, the interrupt test.
TEST(BrenqDiagnostics, TestsAndLoopbackFollowTheControllerAndItsMode) {
    const BRENQ_MODEL_CAPABILITY npar{0x03, 1};
    const BRENQ_MODEL_CAPABILITY flex10{0xF1, 1};
    const struct {
        const char* settings;
        std::vector<BRENQ_MODEL_CAPABILITY> capabilities;
        uint32_t loopback;
        const char* tests;
        // Rows that name no flags open with these; the row with window=none asks for exclusive
        // access instead.
        VEK_INIT_FLAGS flags = kBrenqOwnQueueFlags;
    } cases[] = {
        {"", {}, 1, "1 3 55 49 63 11 4 56 5 8 12 31 19 20 21 41 46 57 58 59 60 66 23 22 17"},
        {"window=none subvendor=0x4F45",
         {},
         1,
         "1 3 55 49 11 4 56 5 8 12 31 19 20 21 41 57 58 59 60 66 23 22 17",
         VEK_INIT_EXCLUSIVE},
        {"device=0x1586",
         {},
         1,
         "1 3 55 49 63 11 4 56 5 12 31 19 20 21 41 46 57 58 59 60 66 23 22 17"},
        {"device=0x1589",
         {},
         1,
         "1 3 55 49 63 11 4 56 5 8 6 12 31 19 20 21 41 57 58 59 60 66 23 22 17"},
        {"device=0x158B",
         {},
         1,
         "1 3 55 49 63 11 4 56 5 8 6 65 47 12 31 19 20 21 41 46 57 58 59 60 66 23 22 17"},
        {"device=0x37CC", {}, 6, "1 3 55 49 63 11 4 56 8 12 19 20 21 41 57 58 59 60 66 23 22 62"},
        {"", {npar}, 6, "1 3 55 49 63 4 56 31 19 20 21 41 57 58 59 60 66 23 22"},
        {"", {flex10}, 6, "1 3 55 49 63 11 4"},
    };
    for (const auto& c : cases) {
        // The difference of the two pointers is the index of the row, which a failure message then
        // shows.
        SCOPED_TRACE(&c - cases);
        LISTED_ADAPTER listed(c.settings);
        // The adapter's capabilities are stored with its handle, so the model must have the extra
        // ones before the adapter is opened.
        BrenqModelSwitches(listed.Bench.Device).ExtraCapabilities = c.capabilities;
        ASSERT_EQ(listed.Open(c.flags), VEK_SUCCESS);
        EXPECT_EQ(listed.Adapter->DefaultLoopbackMode, c.loopback);
        EXPECT_EQ(SupportedTests(listed.Adapter), c.tests);
    }
}

// Calls the table entry directly with room for four tests. Manageability removes the packet tests,
// so seven remain: four are stored, the status tells of the lack of space and the count still says
// seven.
TEST(BrenqDiagnostics, AManagedPortHasNoPacketTestsAndAShortListIsNotOverrun) {
    LISTED_ADAPTER listed;
    ASSERT_EQ(listed.Open(), VEK_SUCCESS);
    // Replaces the answer in the table of the open handle, so the model itself needs no managed
    // port.
    listed.Adapter->VekHandle->Table.IsManageabilityEnabled = [](auto) { return uint8_t{1}; };
    std::vector<uint32_t> tests(4);
    uint32_t count = tests.size();
    EXPECT_EQ(listed.Adapter->Functions.GetSupportedTests(listed.Adapter, &count, tests.data()),
              VEK_NOT_ENOUGH_SPACE);
    EXPECT_EQ(tests, (std::vector{1u, 3u, 55u, 49u}));
    EXPECT_EQ(count, 7u);
}

TEST(BrenqDiagnostics, TheDefaultLinkAdvertisesTheAdaptersSpeedsOrElseTenGigabits) {
    LISTED_ADAPTER listed;
    ASSERT_EQ(listed.Open(), VEK_SUCCESS);
    for (const VEK_STATUS answer : {VEK_SUCCESS, VEK_ADMINQ_COMMAND_FAILED}) {
        // The lambda below has to convert to a plain function pointer and so cannot capture
        // anything. A static variable is visible to it without a capture.
        static VEK_STATUS status;
        // An initializer on the static would run only in the first round, so the answer is
        // assigned separately each time.
        status = answer;
        listed.Adapter->VekHandle->Table.GetLinkCapabilities = [](auto, uint32_t* speeds) {
            *speeds = 0x280;
            return status;
        };
        VEK_LINK_SETTINGS settings{};
        EXPECT_EQ(listed.Adapter->Functions.GetDefaultLinkSettings(listed.Adapter, &settings),
                  VEK_SUCCESS);
        // The replaced function writes 0x280 in both rounds. In the failing one the default of
        // 0x80 must win over what was written.
        EXPECT_EQ(settings.AutoNegAdvertisedSpeedDuplex, answer == VEK_SUCCESS ? 0x280u : 0x80u);
        EXPECT_EQ(settings.ForcedSpeedDuplex, 0xFFFFu);
        EXPECT_EQ(settings.AutoNegEnabled, 1);
    }
}

// A family's loopback test in small: one frame to each kind of address, on the current queue.
VEK_STATUS LoopThreeFrames(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS*, VEK_LINK_SETTINGS*,
                           uint16_t, const uint8_t*, TULM_STOP_WORD* stop) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    StartTraffic(handle);
    VEK_LINK_SETTINGS settings{};
    EXPECT_EQ(adapter->Functions.GetDefaultLinkSettings(adapter, &settings), VEK_SUCCESS);
    // The default settings carry no loopback mode, so it is added here before the link is reset.
    settings.LoopbackMode = adapter->DefaultLoopbackMode;
    EXPECT_EQ(VekResetLink(handle, &settings, nullptr), VEK_SUCCESS);
    if (!TulmWaitForValidLink(adapter, stop, 500)) return VEK_NO_LINK;
    // A frame begins with its destination, and the lowest bit of the first byte marks a group
    // address. It is clear in 0x02 and set in 0x01 and 0xFF.
    for (const uint8_t first_byte : {0x02, 0x01, 0xFF}) {
        TEST_FRAME frame = TestFrame(100);
        frame[0] = first_byte;
        EXPECT_EQ(SendTestFrame(handle, frame), VEK_SUCCESS);
        VekDelayMilliseconds(1);
        // Each frame is fetched before the next is sent, so a lost one cannot be hidden by a later
        // one.
        if (ReceiveTestFrame(handle).empty()) return TULM_PACKET_NOT_RECEIVED;
    }
    return VEK_SUCCESS;
}

// The byte counts come from the stored block, so they stay at 0 after the loopback until something
// reads the statistics. The transmit count refreshes the transmit side only, and a separate
// reading then brings in the receive side.
TEST(BrenqDiagnostics, ALoopbackShowsInTheCountsOnceThePacketCountHasRefreshedThem) {
    LISTED_ADAPTER listed;
    ASSERT_EQ(listed.Open(kTrafficFlags), VEK_SUCCESS);
    TULM_ADAPTER_NODE* adapter = listed.Adapter;
    EXPECT_GT(adapter->QueueCounterCount, 0u);
    // With the cable out, a link can only come from the loopback, so frames that arrive have been
    // through it.
    BrenqModelPlugCable(listed.Bench.Device, false);
    // The port's default mode is the MAC loopback, so the general loopback test comes to this
    // entry.
    adapter->Functions.TestMacLoopback = LoopThreeFrames;
    for (int run = 0; run < 2; ++run) {  // the second one starts from 0 again
        SCOPED_TRACE(run);
        ASSERT_EQ(TulmPerformDiagnosticTest(adapter, nullptr, 0, TULM_TEST_LOOPBACK, nullptr,
                                            nullptr, nullptr),
                  VEK_SUCCESS);
        uint64_t sent, received;
        EXPECT_EQ(TulmGetTransmittedByteCount(adapter, &sent), VEK_SUCCESS);
        EXPECT_EQ(sent, 0u);

        TULM_TXRX_PARAMETERS parameters{};
        EXPECT_EQ(adapter->Functions.GetHardwareTransmitCount(adapter, &parameters), VEK_SUCCESS);
        EXPECT_EQ(adapter->Statistics.PacketsSent, 3u);
        EXPECT_EQ(TulmGetTransmittedByteCount(adapter, &sent), VEK_SUCCESS);
        // Three frames of 100 bytes make 300. The comparison leaves room for bytes that the
        // controller counts on top of these.
        EXPECT_GE(sent, 300u);
        EXPECT_EQ(TulmGetReceivedByteCount(adapter, &received), VEK_SUCCESS);
        EXPECT_EQ(received, 0u);

        // The arguments are the reverse of those in _TulmBrenqGetHardwareTransmitCount and ask for
        // the receive side.
        ASSERT_EQ(VekGetAdapterStatisticsEx(adapter->VekHandle, 0, 1), VEK_SUCCESS);
        EXPECT_EQ(TulmGetReceivedByteCount(adapter, &received), VEK_SUCCESS);
        EXPECT_EQ(received, sent);
    }
}

TEST(BrenqDiagnostics, TheWaitForALinkFollowsTheCable) {
    LISTED_ADAPTER listed;
    ASSERT_EQ(listed.Open(kTrafficFlags), VEK_SUCCESS);
    for (const bool plugged : {false, true}) {
        BrenqModelPlugCable(listed.Bench.Device, plugged);
        EXPECT_EQ(TulmWaitForValidLink(listed.Adapter, nullptr, 500), plugged);
    }
    EXPECT_EQ(TulmGetLinkStateStruct(listed.Adapter)->LinkSpeedDuplex, 0x200u);
}

// Calls that the family cannot carry out, or that are stopped before any traffic, must return an
// error of their own and not success.
TEST(BrenqDiagnostics, TestsWithoutAnIdentifierDoNotPassWithoutARunEither) {
    LISTED_ADAPTER listed;
    ASSERT_EQ(listed.Open(kTrafficFlags), VEK_SUCCESS);
    TULM_ADAPTER_NODE* adapter = listed.Adapter;
    BrenqModelPlugCable(listed.Bench.Device, false);
    TULM_STOP_WORD stop = 0;
    ASSERT_EQ(TulmEnableMultiQueueReceive(adapter, 0), VEK_SUCCESS);
    // The callback gets the stop word as its context and sets it, so that a call which would
    // otherwise go on receiving comes to an end.
    const auto stop_at_once = [](void* word) { *static_cast<TULM_STOP_WORD*>(word) = TULM_STOP; };
    ASSERT_EQ(TulmRegisterProgressCallback(adapter, stop_at_once, 1, &stop), VEK_SUCCESS);
    uint8_t lanes[4];
    const VEK_STATUS results[] = {
        TulmGetIeeeLaneTestEnables(adapter, lanes),
        TulmSetIeeeLaneTestEnables(adapter, 0),
    };
    for (const VEK_STATUS& status : results) {
        EXPECT_EQ(status, VEK_NOT_IMPLEMENTED) << &status - results;
    }
    EXPECT_EQ(TulmMultiQueueReceive(adapter, nullptr, &stop), VEK_NO_LINK);
    // The family has no choice of transmit descriptors.
    EXPECT_EQ(TulmTestIovTransmitAndReceive(adapter, &stop), TULM_ADAPTER_NOT_READY);
}

TEST(BrenqDiagnostics, RegistersThatReadAllOnesEndEveryTest) {
    LISTED_TESTS_BENCH bench("brenq");
    bench.Bench.ExpectLeftovers = true;  // memory that the controller may still use is not freed
    // The list is taken while the adapter still answers, since the next step cuts it off.
    const TEST_IDS tests = bench.Listed();
    // Offset 4 of the PCI configuration space is the command register. Writing zero to its two
    // bytes switches memory decoding off, and register reads then return all ones.
    MachinePokeConfig(bench.Device, 4, 2, 0);  // the function no longer answers
    for (const uint32_t test : tests) EXPECT_NE(bench.Run(test), VEK_SUCCESS) << test;
}

// One bench serves all rows, so a loopback that one test left behind would also upset the next.
// The row that loses its frames shows that a failing test restores the mode as well.
TEST(BrenqDiagnostics, ATestPutsBackTheLoopbackThatItFound) {
    BRENQ_DIAGNOSTICS_BENCH bench;
    const struct {
        uint32_t test, found, left;
        bool loses_frames = false;
        VEK_STATUS status = VEK_SUCCESS;
    } cases[] = {
        {TULM_TEST_RSS, VEK_LOOPBACK_MAC, VEK_LOOPBACK_MAC},
        {TULM_TEST_RSS, VEK_LOOPBACK_SWITCH, VEK_LOOPBACK_SWITCH},
        {TULM_TEST_RSS, TULM_LOOPBACK_UNCHANGED, VEK_LOOPBACK_NONE},
        {TULM_TEST_RSS, VEK_LOOPBACK_NONE, VEK_LOOPBACK_NONE, true, TULM_PACKET_VALIDATION_FAILED},
        {TULM_TEST_WAKE_UP_FILTERS, VEK_LOOPBACK_SWITCH, VEK_LOOPBACK_SWITCH},
        {TULM_TEST_PORT_VLAN, VEK_LOOPBACK_MAC, VEK_LOOPBACK_MAC},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        // Starting from no loopback gives the row with TULM_LOOPBACK_UNCHANGED something definite
        // to leave unchanged, which is why it expects VEK_LOOPBACK_NONE at the end.
        StartTrafficInLoopback(bench.Handle, VEK_LOOPBACK_NONE);
        StartTrafficInLoopback(bench.Handle, c.found);
        // Set in each round, so the loss from one row does not last into the next.
        BrenqModelLoseEveryFrame(bench.Device, c.loses_frames);
        EXPECT_EQ(
            TulmPerformDiagnosticTest(bench.Adapter, nullptr, 0, c.test, nullptr, nullptr, nullptr),
            c.status);
        VEK_LINK_STATE state{};
        EXPECT_EQ(VekGetLinkState(bench.Handle, &state), VEK_SUCCESS);
        EXPECT_EQ(state.LoopbackMode, c.left);
    }
}

struct BrenqTestList : testing::TestWithParam<const char*> {};

TEST_P(BrenqTestList, PassesOnHealthyHardware) {
    // RunWholeList returns one line for each failure, so the empty string means that the whole
    // list passed and a mismatch prints what went wrong.
    EXPECT_EQ(BRENQ_DIAGNOSTICS_BENCH(GetParam()).RunWholeList(), "");
}

INSTANTIATE_TEST_SUITE_P(Ports, BrenqTestList,
                         testing::Values("", "device=0x1589", "device=0x158B", "device=0x37D2"));

}  // namespace
