/*
 * Drives the loopback tests against modelled adapters and checks them through status, packet
 * counts, model registers and trace lines. Each test builds a bench for a device and then
 * disconnects it, forces register bits, loses frames or raises the stop word to reach one path.
 * Several tests count trace lines to learn how many passes, speeds or restarts took place, so the
 * wording of those traces is part of what is tested.
 */
#include <gtest/gtest.h>

#include <array>

#include "machine/models/dovra/phy_model.h"
#include "module0/diagnostics/k30x_diagnostics_fixture.h"
#include "testing/trace_fixture.h"
#include "tulm/tests.h"

namespace {

TEST(K30xLoopback, EveryControllerLoopsBackInItsDefaultMode) {
    for (const K30X_SAMPLE& sample : K30xSamples()) {
        SCOPED_TRACE(sample.Index);
        K30X_DIAGNOSTICS_BENCH bench(sample.DeviceId);
        // With the cable off, frames can return only inside the adapter.
        MachineDisconnect(bench.Device);
        TULM_TXRX_PARAMETERS parameters = TestPackets(20);
        EXPECT_EQ(TulmTestLoopback(bench.Adapter, &parameters, nullptr, 0, nullptr, &bench.Stop),
                  VEK_SUCCESS);
        EXPECT_EQ(bench.Counts(), "20 20 20 0");
    }
}

TEST(K30xLoopback, AnEarlyK461SendsInBursts) {
    // Revision 0 selects the path through `SendInBursts`. Its changes reach the caller's
    // parameters, which is why 2048 can be read back below.
    K30X_DIAGNOSTICS_BENCH bench(VEK_DEVICE_K461_T1, "revision=0");
    TULM_TXRX_PARAMETERS parameters = TestPackets(20);
    EXPECT_EQ(TulmTestPhyLoopback(bench.Adapter, &parameters, nullptr, 0, nullptr, &bench.Stop),
              VEK_SUCCESS);
    EXPECT_EQ(parameters.BytesPerTransmit, 2048u);
    uint64_t bytes = 0;
    EXPECT_EQ(TulmGetReceivedByteCount(bench.Adapter, &bytes), VEK_SUCCESS);
    // Twenty packets of the fixed 1024 bytes make at least 20480.
    EXPECT_GE(bytes, 20 * 1024u);
}

TEST(K30xLoopback, AModeThatDoesNotTakeFailsTheFirstPassAndGivesTheBufferBack) {
    K30X_DIAGNOSTICS_BENCH bench(VEK_DEVICE_K361_T1);
    // Holds both mode bits of the receive control register at one, so the mode reads back as 0xC0
    // >> 6 = 3, although MAC loopback asked for 1.
    ModelForceBits(bench.Device, 0x100, 0xC0, 0xC0);
    const uint32_t pba = ModelRegister(bench.Device, 0x1000);
    const TRACE_RECORDER trace(VEK_TRACE_DIAGNOSTICS);
    EXPECT_EQ(bench.Run(TULM_TEST_MAC_LOOPBACK), TULM_LOOPBACK_SETUP_FAILED);
    EXPECT_TRUE(trace.Has("Asked for loopback mode 1 got 3\n"));
    EXPECT_TRUE(trace.Has("Not running second pass because first pass failed 0xc86b701b"));
    // The first pass ran with the smallest receive buffer, so an unchanged value shows that the
    // restore also happens after a failure.
    EXPECT_EQ(ModelRegister(bench.Device, 0x1000), pba);
}

// A stop is no failure, so the status is success. A second pass would have traced its return as
// well and made the count 2.
TEST(K30xLoopback, AStopInTheFirstPassEndsTheTest) {
    K30X_DIAGNOSTICS_BENCH bench(VEK_DEVICE_K366_T1);
    bench.StopWhen([&] { return bench.Adapter->Statistics.PacketsSent > 5 && bench.Stop == 0; });
    const TRACE_RECORDER trace(VEK_TRACE_DIAGNOSTICS);
    EXPECT_EQ(TulmTestPreconfiguredPhyLoopback(bench.Adapter, &bench.Stop), VEK_SUCCESS);
    EXPECT_EQ(trace.Count("Loopback function returned"), 1u);
}

TEST(K30xLoopback, MissingPacketsRestartItOnceForEachBatch) {
    K30X_DIAGNOSTICS_BENCH bench(VEK_DEVICE_K366_T1);
    // Both cases share one bench, and the lossy one must come first: the station connected in the
    // second swallows the frames from then on. A small loss stays within the limit of 10 and costs
    // one restart; losing everything fails after two.
    for (const auto& [lost, status] : {std::pair{3, VEK_SUCCESS}, {0, TULM_PACKET_NOT_RECEIVED}}) {
        TULM_TXRX_PARAMETERS parameters = TestPackets(10'000);
        parameters.DiagTestMaxMissingPackets = 10;
        parameters.ClearStatsCounts = true;
        VEK_LINK_SETTINGS settings{};
        settings.Size = sizeof settings;
        settings.AutoNegEnabled = 1;
        settings.ForcedSpeedDuplex = VEK_SPEED_100M;
        settings.LoopbackMode = TULM_LOOPBACK_EXTERNAL;
        lost != 0 ? MachineDropFrame(bench.Device, lost) : bench.ConnectStation([](TEST_FRAME) {});
        const TRACE_RECORDER trace(VEK_TRACE_DIAGNOSTICS);
        EXPECT_EQ(TulmTestLoopback(bench.Adapter, &parameters, &settings, 0, nullptr, &bench.Stop),
                  status);
        EXPECT_EQ(trace.Count("_TulmK30xLoopback resetting and continuing"), lost != 0 ? 1u : 2u);
    }
}

// `runs` counts the speeds that were started, including one that fails. In the last case 100 Mb/s
// fails without a plug, so 1 Gb/s is never started and the count is 1.
TEST(K30xExternalLoopback, RunsTheSpeedsThatAreAskedAndPossibleUntilOneFails) {
    const struct {
        uint16_t device;
        TULM_EXTERNAL_LOOPBACK_COUNTS counts;
        bool plug;
        VEK_STATUS status;
        size_t runs;
        const char* text = "";
    } cases[] = {
        {VEK_DEVICE_K361_T1, {5, 5, 5, 0, 0, 0}, true, VEK_SUCCESS, 3},
        {VEK_DEVICE_ZWB2_T1, {0, 5, 0, 0, 0, 0}, true, VEK_SUCCESS, 1},
        {VEK_DEVICE_K461_G1, {5, 5, 5, 0, 0, 0}, true, VEK_SUCCESS, 3},
        {VEK_DEVICE_K305_T1, {0, 0, 5, 0, 0, 0}, false, VEK_SUCCESS, 0},
        {VEK_DEVICE_K361_T1, {0, 0, 0, 5, 5, 5}, true, VEK_INVALID_PARAMETER, 0},
        {VEK_DEVICE_K361_T1,
         {0, 5, 5, 0, 0, 0},
         false,
         TULM_PACKET_NOT_RECEIVED,
         1,
         "External Loopback Test failed loopback at 100Mbps.\n"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        K30X_DIAGNOSTICS_BENCH bench(c.device);
        if (!c.plug) MachineDisconnect(bench.Device);
        const TRACE_RECORDER trace(VEK_TRACE_DIAGNOSTICS);
        EXPECT_EQ(TulmTestExternalLoopback(bench.Adapter, &c.counts, bench.Text, &bench.Stop),
                  c.status);
        EXPECT_EQ(trace.Count("mbit running.\n"), c.runs);
        EXPECT_STREQ(bench.Text, c.text);
    }
}

TEST(K30xExternalLoopback, TheSetUpForcesPhyAndMac) {
    K30X_DIAGNOSTICS_BENCH bench(VEK_DEVICE_K305_T1);
    const auto set_up = bench.Adapter->Functions.SetupExternalLoopback;
    // 100 Mb/s comes first on purpose of the check: the mask 0x1B41 covers the speed bits 0x0300,
    // so a 0x0100 left over from the first round would show as 0x1941 in the second.
    for (const auto [megabits, phy, mac] :
         {std::array{100u, 0x2100u, 0x1941u}, {10, 0x100, 0x1841}}) {
        EXPECT_EQ(set_up(bench.Adapter, megabits, nullptr), VEK_SUCCESS);
        EXPECT_EQ(DovraModelPhyRegister(bench.Device, 0, 0), phy);
        EXPECT_EQ(ModelRegister(bench.Device, 0) & 0x1B41, mac);
    }
    EXPECT_EQ(set_up(bench.Adapter, 1000, nullptr), VEK_SUCCESS);
    // 0x4000 is the loopback bit of the PHY control register, which only the gigabit set-up turns
    // on.
    EXPECT_NE(DovraModelPhyRegister(bench.Device, 0, 0) & 0x4000, 0);
    EXPECT_EQ(set_up(bench.Adapter, 2500, nullptr), VEK_NOT_IMPLEMENTED);
}

}  // namespace
