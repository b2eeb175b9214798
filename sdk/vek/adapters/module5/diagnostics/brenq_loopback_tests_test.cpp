/*
 * Drives the 40 GbE loopback tests on a modelled adapter and checks the status, packet counters,
 * trace lines and the state they leave behind. Each test walks a table of cases, gives every case
 * a fresh bench, plants its fault in the model before the call, and compares the outcome with the
 * row. The cases are independent, so one can be added or moved without touching the others. Most
 * end in the shared check that loopback is off and the adapter stopped, after failures just as
 * after passes.
 */
#include "module5/diagnostics/brenq_loopback_tests.h"

#include <gtest/gtest.h>

#include "engine/engine_fixture.h"
#include "machine/models/brenq/brenq_model.h"
#include "machine/models/brenq/traffic_model.h"
#include "module5/brenq_adapter.h"
#include "module5/link/brenq_loopback.h"
#include "testing/trace_fixture.h"
#include "tulm/tests.h"

namespace {

void ExpectStoppedWithoutLoopback(const ENGINE_BENCH& bench) {
    uint32_t mode = 0;
    EXPECT_EQ(_VekBrenqGetLoopbackMode(bench.Handle, &mode), VEK_SUCCESS);
    EXPECT_EQ(mode, TULM_LOOPBACK_NONE);
    EXPECT_TRUE(_VekBrenqHw(bench.Handle)->adapter_stopped);
}

// With the cable out and the machine disconnected, packets can come back only inside the device,
// so a pass proves that the loopback mode itself took effect.
TEST(BrenqLoopbackTests, EveryModeWorksWithoutAPlugAndIsTakenBack) {
    const struct {
        const char* settings;
        TULM_LOOPBACK_TEST* test;
    } cases[] = {
        {"brenq", TulmTestMacLoopback},
        {"brenq device=0x37CC", TulmTestSwitchLoopback},
        {"brenq device=0x1589", TulmTestTcvrLoopback},
        {"brenq device=0x158B", TulmTestPhyLoopback},
        {"brenq device=0x158B", TulmTestPcsPhyLoopback},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        ENGINE_BENCH bench(c.settings);
        MachineDisconnect(bench.Device);
        BrenqModelPlugCable(bench.Device, false);
        // Seven is far below the 5000 packets counted afterwards, which shows that the caller's
        // number doesn't set the length of the run.
        TULM_TXRX_PARAMETERS parameters = TestPackets(7);
        EXPECT_EQ(c.test(bench.Adapter, &parameters, nullptr, 0, nullptr, nullptr), VEK_SUCCESS);
        EXPECT_EQ(bench.Counts(), "5000 5000 5000 0");
        ExpectStoppedWithoutLoopback(bench);
    }
}

// Only plentiful loss leads to restarts: with every 10th frame lost a count of 10,000 gives 3 and
// 30,000 gives 6, while losing every frame fails at once with none. Damaged packets never cause a
// restart, even under the count of 30,000.
TEST(BrenqLoopbackTests, LostPacketsStartItAnewAsOftenAsTheCallersCountAllows) {
    const struct {
        uint64_t to_send;
        uint32_t lost, spoilt;
        VEK_STATUS status;
        size_t restarts;
    } cases[] = {
        {10'000, 10, 0, TULM_PACKET_NOT_RECEIVED, 3},
        {30'000, 10, 0, TULM_PACKET_NOT_RECEIVED, 6},
        {30'000, 1, 0, TULM_PACKET_NOT_RECEIVED, 0},
        {30'000, 0, 10, TULM_PACKET_VALIDATION_FAILED, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        ENGINE_BENCH bench;
        // Each row has one period at zero, which leaves that fault out, so the status can be put
        // down to the other.
        BrenqModelLoseEveryFrame(bench.Device, c.lost);
        BrenqModelSpoilEveryFrame(bench.Device, c.spoilt);
        TULM_TXRX_PARAMETERS parameters = TestPackets(c.to_send);
        const TRACE_RECORDER trace(VEK_TRACE_DIAGNOSTICS);
        EXPECT_EQ(TulmTestMacLoopback(bench.Adapter, &parameters, nullptr, 0, nullptr, nullptr),
                  c.status);
        EXPECT_EQ(trace.Count("  Resetting and continuing."), c.restarts);
        // The line about too many attempts has to appear when restarts were used up, and must be
        // absent when the test gave up without one.
        EXPECT_EQ(trace.Has("  Too many times"), c.restarts != 0);
        ExpectStoppedWithoutLoopback(bench);
    }
}

TEST(BrenqLoopbackTests, TheExternalTestNamesTheSpeedAtWhichItEnded) {
    using BENCH = ENGINE_BENCH&;
    // The last count belongs to 40000 Mbps, as the rows with a lone 9 there show by their texts.
    constexpr TULM_EXTERNAL_LOOPBACK_COUNTS kAll = {1, 20, 30, 1, 40, 50};
    const struct {
        const char* settings;
        TULM_EXTERNAL_LOOPBACK_COUNTS counts;
        void (*defect)(BENCH);
        VEK_STATUS status;
        // One dropped frame costs a single traced attempt and still passes, a lasting fault uses
        // up five, and a stop request ends the test after one.
        size_t retries;
        const char* text;
    } cases[] = {
        {"brenq", kAll, [](BENCH b) { MachineDropFrame(b.Device, 5); }, VEK_SUCCESS, 1, ""},
        {"brenq device=0x1589", kAll, [](BENCH b) { BrenqModelLoseEveryFrame(b.Device, 1); },
         TULM_PACKET_NOT_RECEIVED, 5, "External Loopback Test failed loopback at 10000Mbps.\n"},
        {"brenq",
         {0, 0, 0, 0, 0, 9},
         [](BENCH b) { BrenqModelPlugCable(b.Device, false); },
         VEK_NO_LINK,
         5,
         "External Loopback Test failed loopback at 40000Mbps.\n"},
        {"brenq",
         {0, 0, 0, 0, 0, 9},
         [](BENCH b) { b.StopWhen([] { return true; }); },
         TULM_OPERATOR_TERMINATION,
         1,
         "External Loopback Test cancelled by user during 40000Mbps test.\n"},
        {"brenq", {0, 9, 0, 0, 0, 0}, [](BENCH) {}, VEK_INVALID_PARAMETER, 0, ""},
        {"brenq", {9, 0, 0, 9, 0, 0}, [](BENCH) {}, VEK_INVALID_PARAMETER, 0, "old"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        ENGINE_BENCH bench(c.settings);
        c.defect(bench);
        // Starting from a known word tells an emptied text from an untouched one: the row with its
        // 9 in second place expects "", the last row still expects "old".
        char text[TULM_TEST_TEXT_SIZE] = "old";
        const TRACE_RECORDER trace(VEK_TRACE_DIAGNOSTICS);
        EXPECT_EQ(TulmTestExternalLoopback(bench.Adapter, &c.counts, text, &bench.Stop), c.status);
        EXPECT_STREQ(text, c.text);
        EXPECT_EQ(trace.Count(", attempt "), c.retries);
        // A call rejected for its counts need not have stopped the adapter, so those rows skip the
        // check.
        if (c.status != VEK_INVALID_PARAMETER) ExpectStoppedWithoutLoopback(bench);
    }
}

// Twenty packets are asked for but 24 go out, as three whole batches of eight. A fault in the
// second batch shows up after all 16 of its frames are sent: losing frame 16 leaves 15 received,
// and damaging frame 11 leaves 10 good ones and 1 bad.
TEST(BrenqLoopbackTests, BatchesOfEightPassOverAForeignFrameButNoMissingOrDamagedOne) {
    enum FAULT { FOREIGN, LOST, DAMAGED };
    const struct {
        FAULT fault;
        uint32_t frame;
        VEK_STATUS status;
        const char* counts;
    } cases[] = {
        {FOREIGN, 11, VEK_SUCCESS, "24 24 24 0"},
        {LOST, 16, TULM_PACKET_NOT_RECEIVED, "16 15 15 0"},
        {DAMAGED, 11, TULM_PACKET_VALIDATION_FAILED, "16 10 10 1"},
    };
    for (const auto& c : cases) {
        ENGINE_BENCH bench;
        uint32_t seen = 0;
        bench.ConnectStation([&](TEST_FRAME frame) {
            // Counting starts at one, so frame 11 is the third of the second batch.
            const bool hit = ++seen == c.frame;
            // The foreign frame goes in ahead of the echo, so the receiver meets it while it still
            // waits for its own packet.
            if (hit && c.fault == FOREIGN) bench.Inject(FrameTo(kForeignAddress));
            // A single flipped bit has to be enough to fail the validation.
            if (hit && c.fault == DAMAGED) frame[70] ^= 1;
            if (!hit || c.fault != LOST) bench.Echo(frame);
        });
        TULM_TXRX_PARAMETERS parameters = TestPackets(20);
        parameters.PacketFormat = TulmPacketFormat(2, TULM_PATTERN_RANDOM);
        parameters.GenerateRandomPayloadData = true;
        EXPECT_EQ(_TulmBrenqTestTransmitAndReceiveLockStep(
                      bench.Adapter, &parameters, kStationAddress, 0, nullptr, &bench.Stop),
                  c.status);
        EXPECT_EQ(bench.Counts(), c.counts);
    }
}

}  // namespace
