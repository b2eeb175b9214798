/*
 * Runs the compliance modes against simulated adapters and checks what comes out: frames at a
 * station on the wire, the link left behind, status values and registers. A run holds its calling
 * thread until the stop word reads TULM_STOP, so each test that starts one sets the word
 * beforehand, from the station's callback or from a second thread. A word set beforehand still
 * gives a set-up, one pass and a stop.
 */
#include "ieee/ieee.h"

#include <gtest/gtest.h>

#include <set>
#include <thread>

#include "engine/engine_fixture.h"
#include "machine/kit/inspect.h"
#include "machine/models/dovra/phy_model.h"
#include "vek/operations.h"
#include "vek/os.h"

namespace {

TEST(IeeeRunTest, SendsTheTestsPacketUntilItIsStopped) {
    struct {
        uint32_t test;
        // The number of distinct frames among the five: 1 where the packet repeats, 5 where each
        // one differs.
        size_t size, different;
    } const cases[] = {{1, 1500, 1}, {2, 512, 5}, {5, 1500, 5}, {10, 512, 1}, {12, 64, 1}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.test);
        ENGINE_BENCH bench("k20x");
        std::vector<TEST_FRAME> frames;
        bench.ConnectStation([&](TEST_FRAME frame) {
            frames.push_back(frame);
            // The fifth frame sets the stop word from inside its own delivery, so the run ends
            // with exactly five frames.
            if (frames.size() >= 5) bench.Stop = TULM_STOP;
        });
        EXPECT_EQ(TulmRunIeeeTest(bench.Adapter, c.test, &bench.Stop, 0), VEK_SUCCESS);
        ASSERT_EQ(frames.size(), 5u);
        EXPECT_EQ(frames.back().size(), c.size);
        EXPECT_EQ(std::set(frames.begin(), frames.end()).size(), c.different);

        // The word still reads TULM_STOP from the callback.
        EXPECT_EQ(TulmRunIeeeTest(bench.Adapter, c.test, &bench.Stop, 0), VEK_SUCCESS);
        EXPECT_EQ(frames.size(), 6u) << "stopped from the start, it makes one pass";
        EXPECT_EQ(TulmRunIeeeTestWithParameters(bench.Adapter, c.test, 0, 0, &bench.Stop),
                  VEK_SUCCESS);
        EXPECT_EQ(frames.size(), 6u);
    }
}

TEST(IeeeRunTest, LeavesAPortThatReachesItsPartnerAtItsOwnSpeed) {
    for (const char* family : {"k20x", "dovra device=0x4140", "dovra device=0x4740"}) {
        for (const uint32_t test : {1, 10, 15}) {
            SCOPED_TRACE(std::string(family) + " test " + std::to_string(test));
            ENGINE_BENCH bench(family);
            VEK_LINK_STATE before{}, after{};
            EXPECT_TRUE(bench.HasLink());
            EXPECT_EQ(VekGetLinkState(bench.Handle, &before), VEK_SUCCESS);
            bench.Stop = TULM_STOP;
            EXPECT_EQ(TulmRunIeeeTest(bench.Adapter, test, &bench.Stop, 0), VEK_SUCCESS);

            bool reached = false;
            // The station joins after the run, so a packet of the test itself cannot set the flag.
            bench.ConnectStation([&](const TEST_FRAME&) { reached = true; });
            EXPECT_TRUE(bench.HasLink());
            EXPECT_EQ(VekGetLinkState(bench.Handle, &after), VEK_SUCCESS);
            EXPECT_EQ(after.LinkSpeedDuplex, before.LinkSpeedDuplex);
            EXPECT_EQ(VekSetTransmitUnit(bench.Handle, 1), VEK_SUCCESS);
            EXPECT_EQ(SendTestFrame(bench.Handle, TestFrame(100)), VEK_SUCCESS);
            EXPECT_TRUE(reached);
        }
    }
}

TEST(IeeeRunTest, ReportsWhatKeepsItFromRunning) {
    ENGINE_BENCH bench("v12x");
    bench.Stop = TULM_STOP;
    TULM_IEEE_TEST_RECORD record{};
    EXPECT_EQ(IeeeSetupTest(bench.Adapter, 20, &record), VEK_NOT_IMPLEMENTED);
    EXPECT_EQ(IeeeSetupTest(bench.Adapter, IEEE_STOP, &record), VEK_SUCCESS);
    EXPECT_EQ(TulmRunIeeeTest(bench.Adapter, 20, &bench.Stop, 0), VEK_NOT_IMPLEMENTED);
    EXPECT_EQ(TulmSetIeeeLaneTestEnables(bench.Adapter, 1), VEK_NOT_IMPLEMENTED);

    record.TrafficMode = IEEE_TRAFFIC_PACKETS;
    record.PacketSize = 64;
    // The stop word is already set; without that the call would not return, since it holds on
    // after a failure too.
    MachineFail(MACHINE_ALLOCATION, 1);
    EXPECT_EQ(IeeeTransmitReceive(bench.Adapter, &record, &bench.Stop), VEK_ALLOCATION_FAILED);
    // Without its packet context the adapter cannot send. The pointer is put back before the bench
    // goes out of scope.
    TULM_PACKET_CONTEXT* context = std::exchange(bench.Adapter->PacketContext, nullptr);
    EXPECT_EQ(IeeeTransmitReceive(bench.Adapter, &record, &bench.Stop), TULM_TRANSMIT_FAILURE);
    bench.Adapter->PacketContext = context;
}

// The K330's set-up reports a failure for this mode, although the mode is on.
TEST(IeeeRunTestThreads, HoldsTheModeUntilAnotherThreadStopsIt) {
    ENGINE_BENCH bench("dovra device=0x4700");
    // The top three bits of register 9 hold the mode: 0x8000 >> 13 is 4, the value of test 19.
    const auto mode = [&] { return DovraModelPhyRegister(bench.Device, 0, 9) >> 13; };
    // Needs no atomic: the thread writes it and the test reads it after join().
    bool held = false;
    std::thread operator_at_the_instrument([&] {
        while (mode() != 4) std::this_thread::yield();
        // The mode must last for this whole span; if it drops, the loop breaks off early and held
        // comes out false.
        const uint64_t until = MachineTime() + 20'000;
        while (MachineTime() < until && mode() == 4) std::this_thread::yield();
        held = mode() == 4;
        bench.Stop = TULM_STOP;
    });
    EXPECT_EQ(TulmRunIeeeTest(bench.Adapter, 19, &bench.Stop, 0), VEK_SUCCESS);
    operator_at_the_instrument.join();
    EXPECT_TRUE(held);
    EXPECT_EQ(mode(), 0);
}

TEST(IeeeLaneTestEnables, AreFourBitsOfOneRegister) {
    ENGINE_BENCH bench("lorvex");
    // The enables sit in bits 25 to 28, lane 0 lowest. The argument's bytes from lane 0 up are 01,
    // 00, 02 and 80, and a byte other than zero counts as on, so the bits become 1, 0, 1, 1. Each
    // of the four flips here, while bit 24 and bits 29 to 31 stay.
    ModelSetRegister(bench.Device, 0x42B8, 0xE500'0001);
    ASSERT_EQ(TulmSetIeeeLaneTestEnables(bench.Adapter, 0x8002'0001), VEK_SUCCESS);
    EXPECT_EQ(ModelRegister(bench.Device, 0x42B8), 0xFB00'0001);
    std::vector<uint8_t> lanes(4, 9);
    ASSERT_EQ(TulmGetIeeeLaneTestEnables(bench.Adapter, lanes.data()), VEK_SUCCESS);
    EXPECT_EQ(lanes, (std::vector<uint8_t>{1, 0, 1, 1}));
}

}  // namespace
