/*
 * Checks the diagnostics of simulated 10 GbE boards: which tests and functions each board gets,
 * how counters reach the statistics, and how the loopbacks and test set-ups behave. Nearly every
 * case opens a fresh bench, alters the model or the function table, runs a test by identifier and
 * then looks at the status, counts, traces or registers. Changes to a bench's model or table
 * therefore have to be made after it is opened and before the run. One parameterized test runs the
 * whole list of a board on a single bench, to show that no test spoils the port for the next.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <set>

#include "adapter.h"
#include "engine/engine.h"
#include "machine/models/lorvex/phy_model.h"
#include "machine/models/lorvex/traffic_model.h"
#include "module3/diagnostics/lorvex_cable_quality.h"
#include "module3/diagnostics/lorvex_diagnostics_fixture.h"
#include "testing/log_fixture.h"
#include "testing/trace_fixture.h"
#include "tulm/tests.h"
#include "vek/link.h"

namespace {

// Compares the identifiers in their order, not only as a set, so moving a line in ListTests fails
// here.
TEST(LorvexDiagnostics, ListAndDefaultLoopbackFollowTheBoard) {
    const struct {
        uint16_t Device;
        uint32_t Loopback;
        TEST_IDS Tests;
    } cases[] = {
        // clang-format off
        {kLorvexV128, TULM_LOOPBACK_MAC,
         {63, 1, 3, 4, 12, 5, 8, 7, 11, 17, 18, 19, 20, 21, 22, 23, 24, 25, 26, 31, 44, 17}},
        {kLorvexV128Copper, TULM_LOOPBACK_PHY,
         {63, 1, 3, 4, 12, 5, 6, 7, 11, 17, 18, 19, 20, 21, 22, 23, 24, 25, 26, 31, 44, 17}},
        {kLorvexV129, TULM_LOOPBACK_MAC,
         {63, 1, 3, 4, 12, 5, 8, 2, 7, 11, 17, 18, 19, 20, 21, 22, 23, 24, 25, 26, 31, 44, 32, 33,
          34, 36, 37, 39, 28, 29, 27, 41, 40, 45, 46, 30, 17}},
        {kLorvexV344, TULM_LOOPBACK_MAC,
         {63, 1, 3, 4, 12, 5, 8, 6, 2, 7, 11, 17, 18, 19, 20, 21, 22, 23, 24, 25, 26, 31, 44, 32,
          33, 34, 36, 37, 39, 28, 29, 27, 41, 40, 45, 46, 49, 30, 17}},
        {kLorvexV345, TULM_LOOPBACK_MAC,
         {63, 1, 3, 4, 12, 5, 8, 6, 2, 7, 11, 17, 18, 19, 20, 21, 22, 23, 25, 26, 31, 44, 33, 34,
          36, 37, 39, 28, 29, 27, 41, 40, 45, 46, 49, 50, 55, 57, 58, 59, 60, 30, 17}},
        {kLorvexV345XBackplane, TULM_LOOPBACK_MAC,
         {63, 1, 3, 4, 12, 5, 2, 7, 11, 17, 18, 19, 20, 21, 22, 23, 25, 26, 31, 44, 33, 34, 36, 37,
          39, 41, 40, 45, 46, 49, 50, 55, 57, 58, 59, 60, 6, 64, 30, 17}},
        {0x15AC, TULM_LOOPBACK_MAC,
         {63, 1, 3, 4, 12, 5, 8, 2, 7, 11, 17, 18, 19, 20, 21, 22, 23, 25, 26, 31, 44, 33, 34, 36,
          37, 39, 41, 40, 45, 46, 49, 50, 55, 57, 58, 59, 60, 64, 17}},
        {kLorvexV345A, TULM_LOOPBACK_MAC,
         {63, 1, 3, 4, 12, 5, 6, 2, 7, 11, 17, 18, 19, 20, 21, 22, 23, 25, 26, 31, 44, 33, 36, 37,
          39, 41, 40, 45, 46, 49, 50, 55, 57, 58, 59, 60, 30, 17}},
        // clang-format on
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(LorvexBoard(c.Device));
        LORVEX_DIAGNOSTICS_BENCH bench(c.Device);
        EXPECT_EQ(bench.Listed(), c.Tests);
        EXPECT_EQ(bench.Adapter->DefaultLoopbackMode, c.Loopback);
    }
}

TEST(LorvexDiagnostics, AShortListGetsTheFullCountAndAManagedPortTwoTests) {
    LORVEX_DIAGNOSTICS_BENCH bench(kLorvexV129);
    // Room for three on a board that has many more: the array gets the first three and the count
    // reports them all.
    uint32_t count = 3;
    TEST_IDS tests(count);
    EXPECT_EQ(bench.Adapter->Functions.GetSupportedTests(bench.Adapter, &count, tests.data()),
              VEK_SUCCESS);
    EXPECT_EQ(tests, (TEST_IDS{63, 1, 3}));
    // The list of V129 above has 37 entries, one more than this. Its closing 17 repeats an
    // identifier and is added by the bench's listing, not by GetSupportedTests.
    EXPECT_EQ(count, 36u);

    // Forced before the port is opened again, so that the manageability query made under the new
    // flags finds the bit set.
    ModelForceBits(bench.Device, 0x42D0, 1, 1);
    bench.Reopen(kTrafficFlags | VEK_INIT_MANAGEABILITY_QUERY);
    EXPECT_EQ(bench.Listed(), (TEST_IDS{1, 3}));
}

TEST(LorvexDiagnostics, ThePhyIsLeftAloneUnlessPacketsAreAskedFor) {
    LORVEX_DIAGNOSTICS_BENCH bench(kLorvexV344);
    // A reference, so the checks after Reopen see the table as it was filled the second time.
    const TULM_DIAGNOSTICS_FUNCTION_TABLE& table = bench.Adapter->Functions;
    EXPECT_TRUE(table.TestPhyLoopback && table.CheckOverheat && table.TestTimesyncSlaveMode);
    bench.Reopen(VEK_INIT_SHADOW_RAM);
    // The same board had the first two functions a moment ago, so their absence is due to the
    // flags alone.
    EXPECT_FALSE(table.TestPhyLoopback || table.CheckOverheat || table.GetCableQuality);
    EXPECT_EQ(bench.Adapter->DefaultLoopbackMode, TULM_LOOPBACK_TRANSCEIVER);
}

// The rows cover each outcome of FillByPhy: the TNX copper PHY, other copper PHYs, a graded serial
// link, and a port that is neither and keeps a null entry.
TEST(LorvexDiagnostics, TheCableTesterFollowsThePhy) {
    const struct {
        uint16_t Device;
        decltype(&_TulmLorvexGetCableQuality) Tester;
    } cases[] = {
        {kLorvexV128Copper, _TulmLorvexGetCableQuality},
        {kLorvexV344, _TulmLorvexGetCableQualityAq},
        {kLorvexV345X, _TulmLorvexGetCableQualityAq},
        {kLorvexV129, _TulmLorvexGetCableQualitySerialLink},
        {0x708E, nullptr},  // CX4
    };
    for (const auto& c : cases) {
        const LORVEX_DIAGNOSTICS_BENCH bench(c.Device);
        EXPECT_EQ(bench.Adapter->Functions.GetCableQuality, c.Tester) << LorvexBoard(c.Device);
    }
}

TEST(LorvexDiagnostics, DefaultSpeedsAreAdvertisedOrForced) {
    const struct {
        uint16_t Device;
        uint32_t Advertised, Forced;
    } cases[] = {{kLorvexV344, 0xA8, 0}, {kLorvexV128, 0, 0x80}};
    for (const auto& c : cases) {
        LORVEX_DIAGNOSTICS_BENCH bench(c.Device);
        VEK_LINK_SETTINGS settings{};
        ASSERT_EQ(_TulmGetTestLinkSettings(bench.Adapter, &settings), VEK_SUCCESS);
        // Negotiation is expected exactly where speeds are advertised, so each row checks that the
        // other field stays zero.
        EXPECT_EQ(settings.AutoNegEnabled, c.Advertised != 0);
        EXPECT_EQ(settings.AutoNegAdvertisedSpeedDuplex, c.Advertised);
        EXPECT_EQ(settings.ForcedSpeedDuplex, c.Forced);
    }
}

// The first six values are powers of two, so a sum shows which counters went into it: 15 is 1 + 2
// + 4 + 8 and 48 is 16 + 32. Those last two sit in the first and the eighth of the missed-packet
// registers, which checks both ends of the range.
TEST(LorvexDiagnostics, CountsComeFromTheirRegisters) {
    LORVEX_DIAGNOSTICS_BENCH bench(kLorvexV129);
    const REGISTER_WRITES counters = {
        {0x4000, 1},   {0x4004, 2},   {0x4008, 4},   {0x40A8, 8},   {0x3FA0, 16},  {0x3FBC, 32},
        {0x4074, 100}, {0x40D0, 200}, {0x4090, 300}, {0x40C0, 400}, {0x40D4, 500},
    };
    for (const auto& [offset, value] : counters) ModelSetRegister(bench.Device, offset, value);
    ASSERT_EQ(bench.Adapter->Functions.GetHardwareTransmitCount(bench.Adapter, nullptr),
              VEK_SUCCESS);
    EXPECT_EQ(bench.Adapter->Statistics.PacketsSent, 500u);

    TULM_IEEE_STATISTICS s{};
    // Not a hardware counter; the 7 has to come through the call unchanged.
    s.PacketsExpected = 7;
    ASSERT_EQ(TulmGetIeeeStatistics(bench.Adapter, &s), VEK_SUCCESS);
    EXPECT_EQ((std::vector{s.GoodPacketsReceived, s.CrcErrors, s.MissedPackets, s.PacketsExpected,
                           s.ReceiveErrors, s.PacketsReceived}),
              (std::vector<uint64_t>{100, 1, 48, 7, 15, 200}));
    // These two calls read no registers. They return 300 and 400 only because the statistics have
    // been read above, so this block cannot move ahead of them.
    uint64_t sent = 0, received = 0;
    EXPECT_EQ(TulmGetTransmittedByteCount(bench.Adapter, &sent), VEK_SUCCESS);
    EXPECT_EQ(TulmGetReceivedByteCount(bench.Adapter, &received), VEK_SUCCESS);
    EXPECT_EQ(sent, 300u);
    EXPECT_EQ(received, 400u);

    // Makes the next allocation fail, which is the one for the temporary record.
    MachineFail(MACHINE_ALLOCATION, 1);
    EXPECT_EQ(TulmGetIeeeStatistics(bench.Adapter, &s), VEK_ALLOCATION_FAILED);
}

// ---- The whole list

// The listed tests that may have no function behind them.
const std::set<uint32_t> kMayLackFunction = {TULM_TEST_TRANSCEIVER_LOOPBACK,
                                             TULM_TEST_FLASH_SECURITY};

struct LorvexWholeList : testing::TestWithParam<std::pair<uint16_t, const char*>> {};

// Runs every listed test on one bench and checks after each that the link, the kept settings, the
// current queues and the second receive address are as before. Because the bench is shared, a
// failure may be caused by a test that ran earlier.
TEST_P(LorvexWholeList, PassesOnHealthyHardware) {
    LORVEX_DIAGNOSTICS_BENCH bench(GetParam().first, GetParam().second);
    // Has to precede the loop, or the packet buffer tests would go through the whole memory.
    ShrinkPacketBuffer(bench.Handle);
    bool long_run = false;  // of many thousand packets, which the benchmark sits through
    // Installed once. It holds long_run by reference, so the loop can switch the early stop on for
    // the long tests and leave the others to finish by themselves.
    bench.StopWhen([&] { return long_run && bench.Adapter->Statistics.PacketsReceived > 1500; });
    const std::string before = KeptSettings(bench.Handle);
    for (const uint32_t test : bench.Listed()) {
        SCOPED_TRACE(test);
        long_run = test == TULM_TEST_MAC_LOOPBACK || test == TULM_TEST_PHY_LOOPBACK ||
                   test == TULM_TEST_LOOPBACK || test == TULM_TEST_NETWORK ||
                   test == TULM_TEST_TSO || test == TULM_TEST_EXTENDED_LOOPBACK;
        // Without this the packets of one long test would already satisfy the stop condition of
        // the next, which would then end before it had tested anything.
        ASSERT_EQ(TulmClearAdapterStatistics(bench.Adapter), VEK_SUCCESS);
        const VEK_STATUS status = bench.Run(test);
        // The checks below are skipped too. For a test outside the set, a missing function is a
        // failure.
        if (status == VEK_NOT_IMPLEMENTED && kMayLackFunction.contains(test)) continue;
        EXPECT_EQ(status, VEK_SUCCESS);
        EXPECT_TRUE(bench.HasLink());
        EXPECT_EQ(KeptSettings(bench.Handle), before);
        EXPECT_EQ(VekGetCurrentTxQueue(bench.Handle), 0u);
        EXPECT_EQ(VekGetCurrentRxQueue(bench.Handle), 0u);
        uint8_t other[6], taken = 0;
        // Place 1 must be free again: a test that adds an address there has to remove it.
        EXPECT_EQ(VekReadReceiveAddress(bench.Handle, 1, other, nullptr, &taken), VEK_SUCCESS);
        EXPECT_EQ(taken, 0);
    }
}

// V128 appears twice because its revision 0 is run as a board of its own.
INSTANTIATE_TEST_SUITE_P(Boards, LorvexWholeList,
                         testing::Values(std::pair(kLorvexV128, ""),
                                         std::pair(kLorvexV128, "revision=0"),
                                         std::pair(kLorvexV129, ""), std::pair(kLorvexV344, ""),
                                         std::pair(kLorvexV345, ""), std::pair(kLorvexV345X, "")));

// ---- Loopbacks

TEST(LorvexLoopback, ThePhyTestTakesThePlaceThatTheMediaHas) {
    const struct {
        uint16_t Device;
        const char* Trace;
    } cases[] = {
        {kLorvexV128, "Running Transceiver loopback\n"},
        {kLorvexV129, "Running Transceiver loopback\n"},
        {kLorvexV345XBackplane, "Running Transceiver loopback\n"},
        {kLorvexV128Copper, "Running PHY loopback\n"},
        {kLorvexV345, "Running PHY loopback\n"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(LorvexBoard(c.Device));
        LORVEX_DIAGNOSTICS_BENCH bench(c.Device);
        // With the cable gone, packets can come back only through a loopback inside the port, so
        // success proves that one was set up.
        MachineDisconnect(bench.Device);
        // Ends the run after 20 verified packets; the check below makes sure that it did not end
        // sooner.
        bench.StopWhen([&] { return bench.Adapter->Statistics.VerificationSuccess >= 20; });
        const TRACE_RECORDER trace(VEK_TRACE_DIAGNOSTICS);
        EXPECT_EQ(bench.Run(TULM_TEST_PHY_LOOPBACK), VEK_SUCCESS);
        EXPECT_TRUE(trace.Has(c.Trace));
        EXPECT_GE(bench.Adapter->Statistics.VerificationSuccess, 20u);
        VEK_LINK_STATE state{};
        state.Size = sizeof state;
        (void)VekGetLinkState(bench.Handle, &state);
        // The test has to take its loopback off again, or the port would stay cut off from the
        // line.
        EXPECT_EQ(state.LoopbackMode, TULM_LOOPBACK_NONE);
    }
}

TEST(LorvexLoopback, WakesACopperPhyButWritesNothingUnread) {
    for (const bool readable : {true, false}) {
        LORVEX_DIAGNOSTICS_BENCH bench(kLorvexV344);
        // The port is started first, so that the control value set below is the one that the
        // loopback finds.
        ASSERT_EQ(VekStartAdapter(bench.Handle), VEK_SUCCESS);
        uint16_t& control = LorvexModelPhy(bench.Device).Registers[MachinePhyPlace(1, 0)];
        // Differs from the expected 0x2040 in the bit 0x0800 alone, which is the one that waking
        // clears.
        control = 0x2840;
        // Static because the replacement below has to become a plain function pointer and so
        // cannot capture anything. It is assigned on a line of its own, since a static initializer
        // would run in the first pass only.
        static decltype(bench.Handle->Table.ReadPhyRegister16Ex) read;
        read = bench.Handle->Table.ReadPhyRegister16Ex;
        if (!readable) {
            bench.Handle->Table.ReadPhyRegister16Ex = [](auto handle, auto device, auto reg,
                                                         auto value) {
                // Fails for this one register of device 1 and hands every other read on, so the
                // rest of the PHY code works as usual.
                return device == 1 && reg == 0 ? VEK_INVALID_PARAMETER
                                               : read(handle, device, reg, value);
            };
        }
        TULM_TXRX_PARAMETERS parameters = TestPackets(3);
        VEK_LINK_SETTINGS settings{};
        ASSERT_EQ(_TulmGetTestLinkSettings(bench.Adapter, &settings), VEK_SUCCESS);
        settings.LoopbackMode = TULM_LOOPBACK_MAC;
        EXPECT_EQ(bench.Adapter->Functions.Loopback(bench.Adapter, &parameters, &settings, 0,
                                                    nullptr, &bench.Stop),
                  VEK_SUCCESS);
        // The loopback succeeds either way. When the read fails the register must keep its value,
        // because a write would be based on bits that were never obtained.
        EXPECT_EQ(control, readable ? 0x2040 : 0x2840);
    }
}

// A frame lost later is made good by a reset and a whole new run: four packets came back before
// the fifth was lost, and 4 + 20 gives the 24. Losing the very first frame ends the test at once,
// with one packet sent and none received.
TEST(LorvexLoopback, StartsAnewAfterALostFrameUnlessItWasTheFirst) {
    const struct {
        uint32_t LostFrame;
        VEK_STATUS Status;
        size_t Restarts;
        const char* Counts;
    } cases[] = {{5, VEK_SUCCESS, 1, "24 24 24 0"}, {1, TULM_PACKET_NOT_RECEIVED, 0, "1 0 0 0"}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.LostFrame);
        LORVEX_DIAGNOSTICS_BENCH bench(kLorvexV129);
        MachineDropFrame(bench.Device, c.LostFrame);
        TULM_TXRX_PARAMETERS parameters = TestPackets(20);
        // Lets the test reset and start the adapter by itself, unlike a run on a port that is
        // already prepared.
        parameters.DontResetAdapter = parameters.DontStartAdapter = false;
        const TRACE_RECORDER trace(VEK_TRACE_DIAGNOSTICS);
        EXPECT_EQ(TulmTestMacLoopback(bench.Adapter, &parameters, nullptr, 0, nullptr, &bench.Stop),
                  c.Status);
        // The text includes the number sent, so it also checks that the restart came at the fifth
        // packet.
        EXPECT_EQ(trace.Count("_TulmLorvexLoopback resetting and continuing. Packets Sent: 5\n"),
                  c.Restarts);
        EXPECT_EQ(bench.Counts(), c.Counts);
    }
}

// Each place in the counts belongs to a speed, and zero leaves that speed out. On V344 the second,
// third and fifth places run. The first is a speed that the port lacks, which is passed over with
// success, while counts in the fourth and sixth places alone are refused as invalid.
TEST(LorvexLoopback, ThePlugRunsAtTheSpeedsThatHaveACountAndThatThePortCanDo) {
    const struct {
        const char* What;
        TULM_EXTERNAL_LOOPBACK_COUNTS Counts;
        uint32_t LostFrame;
        VEK_STATUS Status;
        size_t Runs;
        // Verified packets do not add up over the speeds: the row with all counts ends with 5, not
        // 2 + 3 + 5. They do add up over the attempts at one speed, hence 1 + 9 after the second
        // frame was lost.
        uint64_t Verified;  // at the last speed
    } cases[] = {
        {"all", {1, 2, 3, 4, 5, 6}, 0, VEK_SUCCESS, 3, 5},
        {"1 Gb/s", {0, 0, 7, 0, 0, 0}, 0, VEK_SUCCESS, 1, 7},
        {"a whole second attempt", {0, 0, 0, 0, 9, 0}, 2, VEK_SUCCESS, 1, 1 + 9},
        {"a speed that it lacks", {7, 0, 0, 0, 0, 0}, 0, VEK_SUCCESS, 0, 0},
        {"no count of this family", {0, 0, 0, 7, 0, 7}, 0, VEK_INVALID_PARAMETER, 0, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.What);
        LORVEX_DIAGNOSTICS_BENCH bench(kLorvexV344);
        bench.PlugCounts = c.Counts;
        // A LostFrame of 0 drops nothing, as the missing retry trace confirms.
        MachineDropFrame(bench.Device, c.LostFrame);
        const TRACE_RECORDER trace(VEK_TRACE_DIAGNOSTICS);
        EXPECT_EQ(bench.Run(TULM_TEST_EXTERNAL_LOOPBACK), c.Status);
        EXPECT_EQ(trace.Count("Performing Ext. Loopback"), c.Runs);
        EXPECT_EQ(trace.Has("attempt 1 of 5"), c.LostFrame != 0);
        EXPECT_EQ(bench.Adapter->Statistics.VerificationSuccess, c.Verified);
    }
}

// ---- Set-ups

TEST(LorvexSetups, CoalescingStaysOnAndItsWatchdogPacesThePackets) {
    LORVEX_DIAGNOSTICS_BENCH bench(kLorvexV345);
    uint64_t milliseconds[2];
    for (const uint32_t slow : {0, 1}) {
        // Holds the low 16 bits at 1 or 1001 whatever the test writes, so that the second run has
        // to live with a much longer watchdog.
        ModelForceBits(bench.Device, 0x2400, 0xFFFF, slow ? 1001 : 1);
        MachineClearLog();
        milliseconds[slow] =
            MillisecondsOf([&] { EXPECT_EQ(bench.Run(TULM_TEST_DMAC), VEK_SUCCESS); });
        ASSERT_FALSE(LoggedWritesTo(0x2400).empty());
        // The last write carries the forced low bits, 0x3E9 being 1001, together with bit 31. It
        // shows that the test kept what it read and left coalescing on.
        EXPECT_EQ(LoggedWritesTo(0x2400).back(), slow ? 0x8000'03E9 : 0x8000'0001);
        EXPECT_EQ(ModelRegister(bench.Device, 0x2400) >> 31, 1u);
    }
    // Only a difference is checked, not a duration, so the speed of the machine that runs the test
    // matters little.
    EXPECT_GT(milliseconds[1], milliseconds[0] + 60);
}

TEST(LorvexSetups, TheCoalescingTestEndsOnARingThatStaysFull) {
    LORVEX_DIAGNOSTICS_BENCH bench(kLorvexV345);
    LorvexModelHoldTransmit(bench.Device, true);
    // A large count from before must not pass for packets of this run; the test has to see that
    // nothing is leaving the ring.
    bench.Adapter->Statistics.PacketsSent = 5000;  // by an earlier test
    EXPECT_EQ(bench.Run(TULM_TEST_DMAC), TULM_TRANSMIT_FAILURE) << bench.Counts();
    // The failure path must also take the progress callback away, or later tests would call it.
    EXPECT_EQ(bench.Adapter->Progress.Callback, nullptr);
}

TEST(LorvexSetups, TimeSyncFindsALoopbackInEveryKindOfPhy) {
    for (const uint16_t device : {kLorvexV345, kLorvexV345XBackplane, kLorvexV345XFiber}) {
        SCOPED_TRACE(LorvexBoard(device));
        LORVEX_DIAGNOSTICS_BENCH bench(device);
        // No outside connection is left, so the time sync packets need the loopback that suits the
        // PHY of each board.
        MachineDisconnect(bench.Device);
        EXPECT_EQ(bench.Run(TULM_TEST_TIME_SYNC), VEK_SUCCESS);
        // Without this function the test cannot learn the link settings that it needs, and it has
        // to report its own failure status instead of going on.
        bench.Adapter->Functions.GetDefaultLinkSettings = nullptr;
        EXPECT_EQ(bench.Run(TULM_TEST_TIME_SYNC), TULM_TIME_SYNC_TEST_FAILED);
    }
}

TEST(LorvexSetups, FiveTupleFiltersTakeEveryPriorityInTurn) {
    LORVEX_DIAGNOSTICS_BENCH bench(kLorvexV129);
    // The caller provides the memory for all 128 filters; the set-up function only receives a
    // pointer to it.
    std::vector<VEK_FIVE_TUPLE_FILTER> filters(128);
    VEK_FIVE_TUPLE_CONFIGURATION configuration{};
    configuration.Filters = filters.data();
    ASSERT_EQ(bench.Adapter->Functions.SetupFiveTupleFilters(bench.Adapter, &configuration),
              VEK_SUCCESS);
    const auto fields = [&](uint32_t index) {
        // Reads the port's own table and not the caller's array, which proves that the filters
        // were handed to the adapter.
        const VEK_FIVE_TUPLE_FILTER& f = bench.Handle->FiveTuple.Filters[index];
        return std::vector<uint32_t>{f.Priority,           f.Mask,       f.SourceAddress,
                                     f.DestinationAddress, f.SourcePort, f.DestinationPort,
                                     f.Protocol,           f.Queue,      f.QueueEnabled};
    };
    // Priorities run from 1 to 7 and start again: index 7 gives 7 % 7 + 1 = 1, index 9 gives 3 and
    // index 127 gives 2. Addresses and ports also follow the index, with 7 + 1 = 8 and 7 + 257 =
    // 264, so no two filters match the same packet by accident.
    EXPECT_EQ(fields(7), (std::vector<uint32_t>{1, 16, 8, 264, 264, 8, 0, 7, 1}));
    EXPECT_EQ(fields(9), (std::vector<uint32_t>{3, 13, 10, 266, 266, 10, 0, 9, 1}));
    EXPECT_EQ(fields(127), (std::vector<uint32_t>{2, 15, 128, 384, 384, 128, 2, 127, 1}));
    EXPECT_TRUE(std::ranges::equal(configuration.QueuePerProtocol, std::vector{0u, 8u, 1u}));
}

TEST(LorvexSetups, TunnelTestsPassOnTheOtherControllersToo) {
    for (const uint16_t device : {kLorvexV345, kLorvexV345A}) {
        LORVEX_DIAGNOSTICS_BENCH bench(device);
        // Counts through the identifiers, which works because the four tunnel tests are numbered
        // 57 to 60 without a gap.
        for (uint32_t test = TULM_TEST_NVGRE_FILTERING; test <= TULM_TEST_VXLAN_OFFLOAD; ++test) {
            EXPECT_EQ(bench.Run(test), VEK_SUCCESS) << LorvexBoard(device) << test;
        }
    }
}

TEST(LorvexSetups, TheTunnelFilterReplacesAllOthers) {
    LORVEX_DIAGNOSTICS_BENCH bench(kLorvexV345);
    TULM_TXRX_PARAMETERS parameters{};
    const auto configure = [&] {
        return bench.Adapter->Functions.ConfigureFiltersForTunneledPackets(bench.Adapter, 5,
                                                                           &parameters);
    };
    ASSERT_EQ(configure(), VEK_SUCCESS);
    const VEK_FLOW_FILTER* filters = bench.Handle->FlowFilter.Filters;
    EXPECT_EQ(filters[0].Queue, 5);
    // Counts the entries that are not marked for removal in the whole table. Exactly one may
    // remain, or an older filter could send tunneled packets to another queue.
    EXPECT_EQ(std::count_if(filters, filters + 8191, [](auto& f) { return f.Remove == 0; }), 1);

    // The set-up needs memory for its work and has to report the lack of it.
    MachineFail(MACHINE_ALLOCATION, 1);
    EXPECT_EQ(configure(), VEK_NOT_ENOUGH_SPACE);
    // A port that reports no filter capability is told apart from one that is short of memory.
    bench.Handle->Table.GetFilterCapability = [](auto, auto) { return 0u; };
    EXPECT_EQ(configure(), VEK_NOT_IMPLEMENTED);
}

}  // namespace
