// The test of virtual functions, and the lists that these have themselves.
#include "generic/virtual_functions.h"

#include <gtest/gtest.h>

#include <set>
#include <span>

#include "adapter.h"
#include "engine/engine_fixture.h"
#include "generic/link.h"
#include "machine/kit/inspect.h"
#include "machine/model.h"
#include "machine/models/lorvex/lorvex_model.h"
#include "testing/fail_each_step_fixture.h"
#include "testing/trace_fixture.h"
#include "tulm/tests.h"
#include "vek/operations.h"

namespace {

// The cases below call the second port copper and the third, kK366, 1 GbE.
constexpr char kV129[] = "lorvex", kV344[] = "lorvex device=0x7100";
constexpr char kK366[] = "dovra device=0x46C0 flash=0x100000";
constexpr char kV345[] = "lorvex device=0x1306";  // whose functions have no device record
// The frames of one function's own exchange.
constexpr uint32_t kOwnFrames = 500;

struct IOV_BENCH : ENGINE_BENCH {
    explicit IOV_BENCH(const char* port)
        : ENGINE_BENCH(port, 1, "", kTrafficFlags | VEK_INIT_SHADOW_RAM) {}

    // Goes through the public entry point, so the engine's own steps around a test are covered as
    // well. Without `function` the port itself is tested.
    VEK_STATUS Run(uint32_t test = TULM_TEST_IOV, TULM_ADAPTER_NODE* function = nullptr) {
        // Only the external loopback test is handed these counts; the others get null.
        const TULM_EXTERNAL_LOOPBACK_COUNTS counts = {100, 100, 100, 0, 100, 100};
        return TulmPerformDiagnosticTest(
            function != nullptr ? function : Adapter, nullptr, 0, test, &Stop,
            test == TULM_TEST_EXTERNAL_LOOPBACK ? &counts : nullptr, nullptr);
    }
    // Either trace in config space is enough: bit 0 of the word at 0x168, or anything but 0 in the
    // word at 0x170. A test that expects false thus needs both cleared.
    bool HasFunctions() const {
        return (MachinePeekConfig(Device, 0x168, 2) & 1) != 0 ||
               MachinePeekConfig(Device, 0x170, 2) != 0;
    }
};

// A port with two functions that are open for everything.
struct FUNCTIONS_BENCH : IOV_BENCH {
    // The order is that of the real test: reset, loopback, functions on, then the list. `looped`
    // is false for a test that must reach a partner outside the port.
    explicit FUNCTIONS_BENCH(const char* port, bool looped = true) : IOV_BENCH(port) {
        RequireSuccess(VekResetAdapter(Handle), "resetting the port");
        if (looped)
            RequireSuccess(_TulmResetLinkToDefaultLoopback(Adapter, nullptr), "its loopback");
        RequireSuccess(VekEnableVirtualDevices(Handle, 2, 1), "switching functions on");
        Functions = TulmInitializeVirtualFunctionAdapters(Adapter, 2);
        First = TulmGetNthAdapter(Functions, 0);
        Second = TulmGetNthAdapter(Functions, 1);
    }
    // Runs before the base bench is torn down, so the list goes while the port's adapter is still
    // there. First and Second are not valid after it.
    ~FUNCTIONS_BENCH() { TulmFreeAdapterList(&Functions); }

    TULM_ADAPTER_LIST* Functions;
    TULM_ADAPTER_NODE *First, *Second;
};

// Each case breaks one thing, and expects the status, a line of the trace that shows how far the
// run came, and a port without functions or leftovers whatever the outcome.
TEST(IovTest, FindsWhatIsBrokenAndSwitchesTheFunctionsOff) {
    // Frames are counted over the whole run. Each function first sends 500 to itself, so number 2
    // * 500 + 1 = 1001 is the one between them. That one is sent once, and its loss fails the
    // test, while losing number 10, within the first function's own exchange, is tolerated. Damage
    // to frame 1001 ends in VEK_RESOURCE_UNAVAILABLE because the polls after the mismatch find
    // nothing.
    const struct {
        const char* What;
        const char* Port;
        void (*Cause)(IOV_BENCH& bench);
        VEK_STATUS Status;
        const char* Trace;
    } cases[] = {
        {"healthy", kV129, [](auto&) {}, VEK_SUCCESS, "TwoVfTxRx:Packet validated correctly.\n"},
        {"healthy copper", kV344, [](auto&) {}, VEK_SUCCESS, "Releasing virtual adapter 1\n"},
        {"healthy 1 GbE", kK366,
         [](auto& bench) { bench.Adapter->Functions.TestIov = _TulmGenericTestIov; }, VEK_SUCCESS,
         "Mail sent successfully\n"},
        {"a frame lost once", kV129, [](auto& bench) { MachineDropFrame(bench.Device, 10); },
         VEK_SUCCESS, "Mail sent successfully\n"},
        {"a frame lost between them", kV129,
         [](auto& bench) { MachineDropFrame(bench.Device, 2 * kOwnFrames + 1); },
         VEK_RESOURCE_UNAVAILABLE, "Transmitting packet from VF1 to VF2\n"},
        {"a frame damaged between them", kV129,
         [](auto& bench) { MachineCorruptFrame(bench.Device, 2 * kOwnFrames + 1, 700); },
         VEK_RESOURCE_UNAVAILABLE, "Will see if another packet exists.\n"},
        {"a silent mailbox", kV129,
         [](auto& bench) { ModelForceBits(bench.Device, 0x13000, UINT32_MAX, 0); },
         TULM_PACKET_NOT_RECEIVED, "Received nothing or 0x00000000"},
        {"no mailbox test", kV129,
         [](auto& bench) { bench.Adapter->Functions.TestIovMailbox = nullptr; },
         VEK_NOT_IMPLEMENTED, "Releasing virtual adapter 1\n"},
        {"loopback refused", kV129,
         [](auto& bench) {
             // The refusal must come out as it is, with the step named in the trace, and before
             // the functions are switched on.
             bench.Handle->Table.ResetLink = [](auto, auto, auto) { return VEK_NOT_IMPLEMENTED; };
         },
         VEK_NOT_IMPLEMENTED, "Could not setup loopback mode code 0xc86a0003 - Not Implemented\n"},
        {"no link", kV129,
         [](auto& bench) {
             // The loopback set-up lets this status pass, so the run gets as far as the wait for
             // the link. The trace expected below is that of the wait, not of the set-up.
             bench.Handle->Table.ResetLink = [](auto, auto, auto) { return VEK_NO_LINK; };
             // Keeps the link down, so that the wait fails as well.
             LorvexModelSetLink(bench.Device, 0);
         },
         VEK_NO_LINK, "Could establish link error code 0xc86a2008 - Adapter has no link\n"},
        {"no link on the functions", kV129,
         [](auto& bench) { ModelForceBits(bench.Device, 0x42A4, 1u << 30, 0); }, VEK_NO_LINK,
         "Releasing virtual adapter 0\n"},
        {"no power", kV129, [](auto& bench) { MachineSetPower(bench.Device, false); },
         TULM_TEST_NOT_SUPPORTED, "VF[1] not found.\n"},
        {"one function only", kV129,
         [](auto& bench) { bench.Handle->Table.GetNumOfSupportedVfs = [](auto) { return 1u; }; },
         TULM_TEST_NOT_SUPPORTED, "Error no supported VF's.\n"},
        {"no function opens", kV345, [](auto&) {}, TULM_TEST_NOT_SUPPORTED,
         "VF adapter list not found.\n"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.What);
        // A new bench for each case, so that no cause carries over into the next.
        IOV_BENCH bench(c.Port);
        c.Cause(bench);
        // Made after the cause, so that only what the run itself leaves behind is counted.
        const LEFTOVER_CHECK check;
        const TRACE_RECORDER trace(VEK_TRACE_DIAGNOSTICS);
        EXPECT_EQ(bench.Run(), c.Status);
        EXPECT_TRUE(trace.Has(c.Trace)) << trace.Text().substr(0, 3000);
        EXPECT_FALSE(bench.HasFunctions());
        EXPECT_EQ(check.Leftovers(), "");
    }
}

// All four tests share one bench, so each has to cope with what the one before left. Receive
// address entry 1 must be free after each of them.
TEST(IovTest, LeavesAPortThatPassesTheNextTests) {
    IOV_BENCH bench(kV129);
    for (const uint32_t test :
         {TULM_TEST_IOV, TULM_TEST_IOV, TULM_TEST_WAKE_UP_FILTERS, TULM_TEST_QUVIX}) {
        EXPECT_EQ(bench.Run(test), VEK_SUCCESS) << test;
        uint8_t other[6], taken = 0;
        EXPECT_EQ(VekReadReceiveAddress(bench.Handle, 1, other, nullptr, &taken), VEK_SUCCESS);
        EXPECT_EQ(taken, 0);
    }
}

// A stop is no failure: _TulmGenericTestIov turns a missing link under a stop into success. The
// functions must be off all the same.
TEST(IovTest, EndsAtOnceWhenItIsStopped) {
    IOV_BENCH bench(kV129);
    bench.StopWhen([] { return true; });
    EXPECT_EQ(bench.Run(), VEK_SUCCESS);
    EXPECT_FALSE(bench.HasFunctions());
}

// The bench outlives the steps, so each run starts on the port that the previous failed run left.
TEST(IovTest, WithoutMemoryLeavesNothingBehind) {
    IOV_BENCH bench(kV129);
    FailEachStep({.Event = MACHINE_ALLOCATION, .Stride = 41}, [&](FAILING_STEP& step) {
        const LEFTOVER_CHECK check;
        // Armed around the run alone, so that neither the check nor the expectations meet the
        // failing allocation. The run's status is ignored, as only what stays behind matters here.
        step.Arm();
        (void)bench.Run();
        step.Disarm();
        EXPECT_FALSE(bench.HasFunctions());
        EXPECT_EQ(check.Leftovers(), "");
    });
}

// ---- The exchange between two functions

struct STRAY {
    uint32_t Frames;  // that come before the right one
    uint32_t Length;
};
// Globals, because the replacement for the slot is a lambda without captures and can reach nothing
// else.
STRAY stray;
decltype(VEK_ADAPTER_FUNCTION_TABLE::ReceiveData) receive;

// AwaitFrame polls 500 times. After 499 strays the last poll still gets the right frame; with 500
// none is left for it, and the mismatch in the last poll gives TULM_PACKET_NOT_RECEIVED. The frame
// that stays unread then does not disturb the next case, since the exchange starts with a reset of
// both functions.
TEST(IovExchange, LooksForItsFrameAmongOthers) {
    const struct {
        STRAY Stray;
        VEK_STATUS Status;
    } cases[] = {
        {{0, 0}, VEK_SUCCESS},
        {{3, 60}, VEK_SUCCESS},  // the next one still has all the room
        {{499, 1008}, VEK_SUCCESS},
        {{500, 1008}, TULM_PACKET_NOT_RECEIVED},
        {{500, 0}, TULM_PACKET_NOT_RECEIVED},
    };
    FUNCTIONS_BENCH bench(kV129);
    // Only the receiver's slot is replaced, and by reference, so the assignment below reaches the
    // table itself.
    auto& slot = bench.Second->VekHandle->Table.ReceiveData;
    receive = slot;
    slot = [](auto handle, auto queue, auto packet, auto length, auto flags) {
        if (stray.Frames == 0) return receive(handle, queue, packet, length, flags);
        // A stray reports a length but writes nothing into the packet. Once they are used up, the
        // saved original takes over.
        --stray.Frames;
        *length = stray.Length;
        return VEK_SUCCESS;
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.Stray.Frames);
        stray = c.Stray;
        EXPECT_EQ(_TulmTestIovTwoVfTxRx(bench.First, bench.Second, &bench.Stop), c.Status);
    }
}

// ---- The functions' own lists

// Of the others the functions lack the operations or the registers.
TEST(VirtualFunction, RunsItsWholeListAndPassesWhatItCan) {
    // The set holds the numbers of the tests that must pass. The others on the list are run too,
    // but their status is not judged.
    const struct {
        const char* Port;
        std::set<uint32_t> Passed;
    } cases[] = {
        {kV129, {2, 3, 4, 5, 8, 11, 17, 18, 19, 50}},
        {kV344, {2, 3, 4, 5, 11, 17, 18, 19, 50}},
        {kK366, {2, 6, 8, 11, 17, 18, 19}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.Port);
        FUNCTIONS_BENCH bench(c.Port);
        // Static, so that the callback can reach the bench without a capture. It is aimed at the
        // new bench in each round.
        static FUNCTIONS_BENCH* current;
        current = &bench;
        const auto stop_long_run = [](void*) {
            // Ends a long test once the function has received more than 300 packets.
            if (current->Second->Statistics.PacketsReceived > 300) current->Stop = TULM_STOP;
        };
        ASSERT_EQ(TulmRegisterProgressCallback(bench.Second, stop_long_run, 1, nullptr),
                  VEK_SUCCESS);
        uint32_t tests[TULM_MAX_TESTS], count = TULM_MAX_TESTS;
        ASSERT_EQ(TulmGetSupportedTests(bench.Second, &count, tests), VEK_SUCCESS);
        for (const uint32_t test : std::span(tests, count)) {
            // The callback's limit is meant for one test. Without this, the packets of earlier
            // tests would count and stop the next one too soon.
            bench.Second->Statistics = {};
            const VEK_STATUS status = bench.Run(test, bench.Second);
            if (c.Passed.contains(test)) {
                EXPECT_EQ(status, VEK_SUCCESS) << test;
            }
        }
    }
}

// The port stays out of loopback here, as its frames have to get out to the responder.
TEST(VirtualFunction, FindsAResponderBeyondItsPort) {
    for (const char* port : {kV129, kK366}) {
        SCOPED_TRACE(port);
        FUNCTIONS_BENCH bench(port, false);
        bench.ConnectResponder();
        EXPECT_EQ(bench.Run(TULM_TEST_NETWORK, bench.Second), VEK_SUCCESS);
    }
}

}  // namespace
