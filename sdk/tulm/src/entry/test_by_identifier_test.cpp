/*
 * Runs the diagnostic entry points on a watched adapter and compares the status, the noted calls
 * and the test state with what is expected. A case clears the function table, has Watch put one
 * slot under observation, sets what that slot answers, and reads the noted calls back with
 * TakeCalls. The later tests bring in a second thread: a timer that calls a progress callback, or
 * a thread of the caller that writes the stop word. Callbacks and table functions here are lambdas
 * without captures, so what they share with a test is static or is reached through their context
 * or WATCHED_ADAPTER::Current().
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <thread>

#include "adapters/adapter_fixture.h"
#include "engine/engine.h"
#include "entry/test_frame.h"
#include "testing/trace_fixture.h"
#include "tulm/test_support.h"
#include "tulm/tests.h"

namespace {

// Fills in the arguments that most cases leave out: no progress callback, interval 0, no stop
// word. The identifier stays 64 bits wide, which the case of 0x1'0000'0001 below depends on.
VEK_STATUS Perform(TULM_ADAPTER_NODE* adapter, uint64_t test, const void* record = nullptr) {
    return TulmPerformDiagnosticTest(adapter, nullptr, 0, test, nullptr, record, nullptr);
}

// The expected text pins the steps around the slot as well as the slot itself, in their order:
// "reset tx(0) rx(0) clear TEST" fails if the clearing moves before the queue selection.
// Identifiers 5, 6 and 47 appear twice because each can reach two slots. Identifiers 51 to 54
// share TestQav and differ only in the number that the slot is given.
TEST(PerformTest, EveryIdentifierReachesItsSlotInItsFrame) {
    const struct {
        uint32_t test;
        void (*watch)();
        const char* calls;
    } cases[] = {
        {1, Watch<&SLOTS::TestEeprom>, "reset TEST"},
        {2, Watch<&SLOTS::TestFifo>, "reset TEST"},
        {3, Watch<&SLOTS::TestRegisters>, "reset TEST"},
        {4, Watch<&SLOTS::TestInterrupt>, "TEST"},
        {5, Watch<&SLOTS::PerformPreconfiguredLoopbackTest>, "test(false)"},
        {5, Watch<&SLOTS::TestMacLoopback>, "reset tx(0) rx(0) clear TEST"},
        {6, Watch<&SLOTS::PerformPreconfiguredLoopbackTest>, "test(true)"},
        {6, Watch<&SLOTS::TestTransceiverLoopback>, "reset tx(0) rx(0) clear TEST"},
        {8, Watch<&SLOTS::TestExternalLoopback>, "test"},
        {13, Watch<&SLOTS::TestTdr>, "reset TEST"},
        {14, Watch<&SLOTS::TestIpSecurity>, "reset TEST"},
        {15, Watch<&SLOTS::TestModem>, "reset TEST"},
        {16, Watch<&SLOTS::TestKxb>, "test"},
        {19, Watch<&SLOTS::TestLoopback>,
         "reset offloads(2000) tx(0) rx(0) clear TEST(1) offloads(0)"},
        {20, Watch<&SLOTS::TestTxChecksumOffload>, "test"},
        {21, Watch<&SLOTS::TestRxChecksumOffload>, "test"},
        {22, Watch<&SLOTS::TestVlan>, "test"},
        {23, Watch<&SLOTS::TestQuvix>, "test"},
        {24, Watch<&SLOTS::TestNfsPacketType>, "test"},
        {25, Watch<&SLOTS::TestDceArbiter>, "test"},
        {26, Watch<&SLOTS::TestMultipleRxQueues>, "test"},
        {27, Watch<&SLOTS::TestLinkSec>, "test"},
        {28, Watch<&SLOTS::TestIpSec>, "test"},
        {29, Watch<&SLOTS::TestIpSecWithTso>, "test"},
        {30, Watch<&SLOTS::TestTimeSync>, "test"},
        {31, Watch<&SLOTS::TestRxFilters>, "test"},
        {32, Watch<&SLOTS::TestFiveTupleFilters>, "test"},
        {33, Watch<&SLOTS::TestSctpTxCrcOffload>, "test"},
        {34, Watch<&SLOTS::TestBcnTx>, "test"},
        {37, Watch<&SLOTS::TestRscOffload>, "reset test"},
        {38, Watch<&SLOTS::TestIov>, "test"},
        {39, Watch<&SLOTS::TestFcoeTxRxFeatures>, "test"},
        {40, Watch<&SLOTS::TestSctpRxCrcOffload>, "test"},
        {41, Watch<&SLOTS::TestRssOffload>, "test"},
        {42, Watch<&SLOTS::TestPhyPowerDown>, "test"},
        {43, Watch<&SLOTS::TestLinkDisconnect>, "test(true)"},
        {44, Watch<&SLOTS::TestMsiXInterrupts>, "TEST"},
        {45, Watch<&SLOTS::TestStrandelFilters>, "test"},
        {46, Watch<&SLOTS::TestWakeUpFilters>, "test"},
        {47, Watch<&SLOTS::TestFanFailure>, "test"},
        {47, Watch<&SLOTS::TestOverheatingAlarms>, "test"},
        {48, Watch<&SLOTS::TestEee>, "test"},
        {49, Watch<&SLOTS::TestShadowRam>, "reset TEST"},
        {50, Watch<&SLOTS::TestDmac>, "reset TEST"},
        {51, Watch<&SLOTS::TestQav>, "reset TEST(51) stop"},
        {52, Watch<&SLOTS::TestQav>, "reset TEST(52) stop"},
        {53, Watch<&SLOTS::TestQav>, "reset TEST(53) stop"},
        {54, Watch<&SLOTS::TestQav>, "reset TEST(54) stop"},
        {55, Watch<&SLOTS::TestFlashSecurity>, "TEST"},
        {56, Watch<&SLOTS::TestSwitchLoopback>, "reset tx(0) rx(0) clear TEST"},
        {57, Watch<&SLOTS::TestNvgreFiltering>, "test"},
        {58, Watch<&SLOTS::TestNvgreOffload>, "test"},
        {59, Watch<&SLOTS::TestVxlanFiltering>, "test"},
        {60, Watch<&SLOTS::TestVxlanOffload>, "test"},
        {61, Watch<&SLOTS::TestPushMode>, "test"},
        {62, Watch<&SLOTS::TestPeBasic>, "test"},
        {63, Watch<&SLOTS::TestFlash>, "TEST"},
        {64, Watch<&SLOTS::TestNvmAutoload>, "test"},
        {65, Watch<&SLOTS::TestPcsPhyLoopback>, "reset tx(0) rx(0) clear TEST"},
        {66, Watch<&SLOTS::TestPortVlan>, "test"},
    };
    WATCHED_ADAPTER watched;
    // Sets bits 0 to 27 and leaves the higher ones clear.
    watched.Adapter->VekHandle->Capabilities = 0x0FFF'FFFF;  // all but the tunnels
    // The loopback test 19 switches offloads on and must end with offloads(0), which is the value
    // set here.
    watched.Adapter->VekHandle->EnabledOffloads = 0;
    // A failure, because a success could also come from an entry that never called its slot.
    // CallTest hands a failure on without reading the answering register, so the status has to
    // arrive unchanged.
    watched.Answer = [] { return VEK_HARDWARE_FAILURE; };
    // Identifiers 8 and 14 are refused without a record, as the next test shows, so each case gets
    // one.
    const TULM_EXTERNAL_LOOPBACK_COUNTS record{};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.test);
        // Drops the slot of the case before. Otherwise the second case of 5, 6 or 47 would still
        // find the first one's slot, and a wrong route could pass unnoticed.
        watched.Adapter->Functions = {};
        c.watch();
        EXPECT_EQ(Perform(watched.Adapter, c.test, &record), VEK_HARDWARE_FAILURE);
        EXPECT_EQ(watched.TakeCalls(), c.calls);
        // Also after a failure the adapter must not be left looking as if a test still ran.
        EXPECT_EQ(TulmIsTestInProgress(watched.Adapter), TULM_STATE_IDLE);
    }
}

// Goes through the whole range of identifiers, those without a test included, with no slot filled.
// An identifier added without handling for an empty slot or a null adapter shows up here.
TEST(PerformTest, NoIdentifierPassesWithoutItsSlotOrCrashesWithoutAnAdapter) {
    WATCHED_ADAPTER watched;
    // With the 32 low bits set, a missing capability among them cannot be what refuses a test.
    watched.Adapter->VekHandle->Capabilities = ~0u;
    const TULM_EXTERNAL_LOOPBACK_COUNTS record{};
    for (uint64_t test = 0; test <= TULM_MAX_TESTS; ++test) {
        SCOPED_TRACE(test);
        EXPECT_NE(Perform(nullptr, test, &record), VEK_SUCCESS);
        if (test == TULM_TEST_NETWORK) continue;  // it has no slot
        // For these two an empty slot counts as a pass, while the others must say that they are
        // not implemented.
        const bool optional = test == TULM_TEST_HARDWARE_ALARMS || test == TULM_TEST_FLASH;
        EXPECT_EQ(Perform(watched.Adapter, test, &record),
                  optional ? VEK_SUCCESS : VEK_NOT_IMPLEMENTED);
    }
    // Cut to 32 bits, 0x1'0000'0001 would be 1 and would reach this slot, the only one filled.
    // VEK_NOT_IMPLEMENTED therefore proves that the whole identifier is compared.
    Watch<&SLOTS::TestEeprom>();
    EXPECT_EQ(Perform(watched.Adapter, 0x1'0000'0001), VEK_NOT_IMPLEMENTED);
    // Without a record the external loopback still looks at the adapter first. With an adapter,
    // the missing record decides before the empty slot does: the loop above passed a record and
    // got VEK_NOT_IMPLEMENTED from the same identifiers.
    EXPECT_EQ(Perform(nullptr, TULM_TEST_EXTERNAL_LOOPBACK), VEK_INVALID_PARAMETER);
    EXPECT_EQ(Perform(watched.Adapter, TULM_TEST_EXTERNAL_LOOPBACK), TULM_LOOPBACK_FAILED);
    EXPECT_EQ(Perform(watched.Adapter, TULM_TEST_IP_SECURITY), VEK_INVALID_PARAMETER);
}

TEST(PerformTest, ReportsAFailureOnlyOfATestWithAName) {
    WATCHED_ADAPTER watched;
    const TRACE_RECORDER trace(VEK_TRACE_ERROR);
    // The status still reaches the caller; only the trace stays without a "failed" line.
    EXPECT_EQ(Perform(watched.Adapter, TULM_TEST_SHADOW_RAM), VEK_NOT_IMPLEMENTED);
    EXPECT_FALSE(trace.Has("failed"));
    EXPECT_EQ(Perform(watched.Adapter, 7), VEK_NOT_IMPLEMENTED);
    EXPECT_TRUE(trace.Has("Test 'Tranceiver Loopback' failed 0xc86a0003 (Not Implemented)\n"));
    EXPECT_STREQ(TulmGetTestName(31), "RX Filters");
    EXPECT_STREQ(TulmGetTestName(9), "Unknown");
}

// The loopback runs with interval 0 and polls for its progress callback from inside the slot. The
// thread check fails if that callback ever moves to a timer thread.
TEST(PerformTest, ALoopbackCallsItsProgressOnItsOwnThreadAndLeavesAForeignCallbackAlone) {
    WATCHED_ADAPTER watched;
    Watch<&SLOTS::PerformPreconfiguredLoopbackTest>();
    watched.Answer = [&] {
        // Eleven polls, 100 ms apart, fall at 0 to 1000 ms. Three progress calls in that span fit
        // a period of 500 ms: at 0, 500 and 1000 ms.
        for (int i = 0; i < 11; ++i) {
            _TulmDetermineAndRunTxRxCallback(watched.Adapter);
            VekDelayMilliseconds(100);
        }
        return VEK_SUCCESS;
    };
    // Static, so that the lambda below can read it without a capture and still convert to a plain
    // function pointer.
    static const std::thread::id test_thread = std::this_thread::get_id();
    const auto progress = [](void* context) {
        EXPECT_EQ(std::this_thread::get_id(), test_thread);
        EXPECT_EQ(context, WATCHED_ADAPTER::Current().Adapter);
        WATCHED_ADAPTER::Current().Note("progress");
    };
    const auto run = [&] {
        return TulmPerformDiagnosticTest(watched.Adapter, progress, 0, TULM_TEST_MAC_LOOPBACK,
                                         nullptr, nullptr, nullptr);
    };
    const uint64_t start = MachineTime();
    EXPECT_EQ(run(), VEK_SUCCESS);
    EXPECT_EQ(watched.TakeCalls(), "test(false) progress progress progress");
    EXPECT_NEAR(MachineTime() - start, 1'600'000, 10'000);

    const auto foreign = [](void*) { WATCHED_ADAPTER::Current().Note("foreign"); };
    // Succeeds only if the first run took its own callback away again, since a second registration
    // is refused while one is in place. The interval of 5000 is longer than the polled second,
    // hence a single "foreign" below.
    ASSERT_EQ(TulmRegisterProgressCallback(watched.Adapter, foreign, 5000, nullptr), VEK_SUCCESS);
    EXPECT_EQ(run(), VEK_SUCCESS);
    EXPECT_EQ(watched.TakeCalls(), "test(false) foreign");
    // The first call finds the foreign registration still there after the loopback; the second
    // shows that it was removed.
    EXPECT_EQ(TulmUnregisterProgressCallback(watched.Adapter), VEK_SUCCESS);
    EXPECT_EQ(TulmUnregisterProgressCallback(watched.Adapter), TULM_CALLBACK_NOT_REGISTERED);
}

// The progress timer cannot start here, yet the test itself must pass. Unregistering the foreign
// timer afterwards proves that cleaning up after the failed start did not remove somebody else's
// registration.
TEST(PerformTest, ATimerThatDoesNotStartCostsNobodyElseHis) {
    WATCHED_ADAPTER watched;
    Watch<&SLOTS::TestInterrupt>();
    const uint32_t period = 100'000;  // a starved thread has three periods of real time to end
    uint32_t foreign;
    ASSERT_EQ(VekRegisterTimerCallback([](void*) {}, &period, nullptr, &foreign), VEK_SUCCESS);
    MachineFailService("CreateThread");
    EXPECT_EQ(
        TulmPerformDiagnosticTest(
            watched.Adapter, [](void*) {}, period, TULM_TEST_INTERRUPT, nullptr, nullptr, nullptr),
        VEK_SUCCESS);
    EXPECT_EQ(VekUnregisterTimerCallback(foreign), VEK_SUCCESS);
}

TEST(StopWordThreads, TheTimerSeesTheTestRunAndEndsIt) {
    WATCHED_ADAPTER watched;
    static TULM_STOP_WORD stop;
    // If the entry did not clear this, the slot would return at its first check with nothing sent,
    // and the count of more than 50 below would fail.
    stop = TULM_STOP;  // from an earlier test
    Watch<&SLOTS::TestFifo>();
    watched.Answer = [&] {
        // Bounds the wait to 10'000 delays of 1 ms, so a callback that never stops the test gives
        // VEK_TIMEOUT and not a hang.
        for (int i = 0; i < 10'000; ++i) {
            if (IsStopped(watched.Stop)) return VEK_SUCCESS;
            ++watched.Adapter->Statistics.PacketsSent;
            VekDelayMilliseconds(1);
        }
        return VEK_TIMEOUT;
    };
    const auto progress = [](void* context) {
        auto* adapter = static_cast<TULM_ADAPTER_NODE*>(context);
        // Stops only if it sees the testing state from the timer's side, so the state must be set
        // while the slot runs.
        if (TulmIsTestInProgress(adapter) == TULM_STATE_TESTING &&
            adapter->Statistics.PacketsSent > 50) {
            stop = TULM_STOP;
        }
    };
    EXPECT_EQ(TulmPerformDiagnosticTest(watched.Adapter, progress, 5, TULM_TEST_FIFO, &stop,
                                        nullptr, nullptr),
              VEK_SUCCESS);
    EXPECT_GT(watched.Adapter->Statistics.PacketsSent, 50u);
    VekDelayMilliseconds(100'000);  // a starved timer thread outlives its three periods of grace
}

TEST(StopWordThreads, AThreadOfTheCallerEndsTheResets) {
    WATCHED_ADAPTER watched;
    static TULM_SHARED<uint32_t> seen;
    // The static outlives the test, so a repeated run in the same process has to start from 0
    // again.
    seen = 0;
    // Each reset fails, which shows that failures neither end the loop nor go uncounted.
    watched.Adapter->VekHandle->Table.ResetAdapter = [](auto) {
        ++seen;
        return VEK_ADAPTER_RESET_FAILED;
    };
    TULM_STOP_WORD stop = TULM_STOP;
    // Waits for 100 resets before it writes the stop. A stop written before the entry clears the
    // word would be lost, and the loop would never end.
    std::thread stopper([&] {
        while (seen < 100) std::this_thread::yield();
        stop = TULM_STOP;
    });
    // Any value but 0 will do: the final comparison fails unless the entry starts its count
    // afresh.
    uint32_t resets = 7;
    EXPECT_EQ(TulmResetUntilStopped(watched.Adapter, &stop, &resets), VEK_SUCCESS);
    // The thread refers to locals of this test, and destroying a std::thread that was not joined
    // ends the program.
    stopper.join();
    EXPECT_EQ(resets, seen);
}

TEST(SupportedTests, TheLoopbackTestCountsWhetherItFitsOrNot) {
    using TESTS = std::vector<uint32_t>;
    // Test 17 is the one added to the family's list. For {1, 3, 6} the count is 4 whether the
    // capacity is 4, 3 or 1, so a caller learns how much room to bring. {1, 3} gets no 17 although
    // there is room, and its third element stays 0.
    const struct {
        TESTS family;
        uint32_t capacity;
        VEK_STATUS status;
        uint32_t count;
        TESTS written;
    } cases[] = {
        {{1, 3, 6}, 4, VEK_SUCCESS, 4, {1, 3, 6, 17}},
        {{5, 6}, 3, VEK_SUCCESS, 3, {5, 6, 17}},
        {{1, 3, 6}, 3, VEK_NOT_ENOUGH_SPACE, 4, {1, 3, 6}},
        {{1, 3, 6}, 1, VEK_NOT_ENOUGH_SPACE, 4, {1}},
        {{1, 3}, 3, VEK_SUCCESS, 2, {1, 3, 0}},
        {TESTS(67, 5), 67, VEK_SUCCESS, 67, TESTS(67, 5)},
    };
    static TULM_ADAPTER_NODE adapter;
    static const TESTS* family;
    adapter.Functions = {};
    EXPECT_FALSE(TulmIsTestSupported(&adapter, 0));
    // Copies what fits but reports its full number with VEK_SUCCESS. The entry has to notice the
    // lack of space by itself.
    adapter.Functions.GetSupportedTests = [](auto, uint32_t* count, uint32_t* tests) {
        std::copy_n(family->begin(), std::min<size_t>(*count, family->size()), tests);
        *count = family->size();
        return VEK_SUCCESS;
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        family = &c.family;
        // Exactly as large as the capacity, so the comparison covers each element, also those that
        // must stay 0.
        TESTS tests(c.capacity);
        uint32_t count = c.capacity;
        EXPECT_EQ(TulmGetSupportedTests(&adapter, &count, tests.data()), c.status);
        EXPECT_EQ(count, c.count);
        EXPECT_EQ(tests, c.written);
    }
    uint32_t count = 0;
    // The usual question for the size: no buffer and a count of 0. The family is still the one of
    // the last case, whose 67 tests are reported without a further one.
    EXPECT_EQ(TulmGetSupportedTests(&adapter, &count, nullptr), VEK_NOT_ENOUGH_SPACE);
    EXPECT_EQ(count, 67u);
}

}  // namespace
