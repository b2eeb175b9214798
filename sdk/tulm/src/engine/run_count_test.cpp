#include "engine/run_count.h"

#include <gtest/gtest.h>

#include "engine/engine_fixture.h"

namespace {

constexpr uint64_t kPackets = 100;

using CHANGE = void(TULM_TXRX_PARAMETERS&);
void Plain(TULM_TXRX_PARAMETERS&) {}
void Cleared(TULM_TXRX_PARAMETERS& p) { p.ClearStatsCounts = true; }
void RandomSizes(TULM_TXRX_PARAMETERS& p) {
    p.GenerateRandomPacketSize = true, p.MinRandomPacketSize = 80, p.MaxRandomPacketSize = 200;
}
void Offload(TULM_TXRX_PARAMETERS& p) { p.EnableOffloads = VEK_CAPABILITY_IPV4_CHECKSUM; }
void Bursts(TULM_TXRX_PARAMETERS& p) { p.BytesPerTransmit = 300; }
void HardwareCount(TULM_TXRX_PARAMETERS& p) { p.UseTulmHardwareStats = true; }
void ReceiveTarget(TULM_TXRX_PARAMETERS& p) { p.PacketsToSend = 50, p.PacketsToReceive = kPackets; }

enum KIND { TRANSMIT, EXCHANGE, LOCK_STEP, LOOPBACK };

constexpr struct {
    const char* What;
    KIND Kind;
    CHANGE* Change;
} kRuns[] = {
    {"transmit", TRANSMIT, Plain},
    {"transmit, cleared first", TRANSMIT, Cleared},
    {"transmit, random sizes", TRANSMIT, RandomSizes},
    {"transmit, hardware's count", TRANSMIT, HardwareCount},
    {"exchange", EXCHANGE, Plain},
    {"exchange, random sizes", EXCHANGE, RandomSizes},
    {"exchange, offload", EXCHANGE, Offload},
    {"exchange, hardware's count", EXCHANGE, HardwareCount},
    {"lock-step", LOCK_STEP, Plain},
    {"lock-step, bursts", LOCK_STEP, Bursts},
    {"lock-step, offload", LOCK_STEP, Offload},
    {"lock-step, hardware's count", LOCK_STEP, HardwareCount},
    {"lock-step, receive target", LOCK_STEP, ReceiveTarget},
    {"loopback", LOOPBACK, Plain},
    {"loopback, cleared first", LOOPBACK, Cleared},
    {"loopback, bursts", LOOPBACK, Bursts},
    {"loopback, offload", LOOPBACK, Offload},
    {"loopback, hardware's count", LOOPBACK, HardwareCount},
};

VEK_STATUS RunOnce(ENGINE_BENCH& bench, KIND kind, TULM_LOOPBACK_TEST* loopback, CHANGE* change) {
    TULM_TXRX_PARAMETERS parameters = TestPackets(kPackets);
    parameters.AcceptBroadcastPackets = true;
    change(parameters);
    if (kind == LOOPBACK)
        return loopback(bench.Adapter, &parameters, nullptr, 0, nullptr, &bench.Stop);
    TULM_TRAFFIC_TEST* const test = kind == TRANSMIT   ? TulmTestTransmit
                                    : kind == EXCHANGE ? TulmTestTransmitAndReceive
                                                       : TulmTestTransmitAndReceiveLockStep;
    return test(bench.Adapter, &parameters, nullptr, nullptr, 0, nullptr, &bench.Stop);
}

TEST(RunCount, EveryRunDoesItsWholeWorkAlsoWhenTheStatisticsAreClearedMeanwhile) {
    const struct {
        const char* family;
        TULM_LOOPBACK_TEST* loopback;
        uint64_t looped = kPackets;
        bool wired = true;
    } families[] = {
        {"k20x", TulmTestMacLoopback},
        {"dovra", TulmTestMacLoopback},
        {"v12x", TulmTestMacLoopback},
        {"lorvex", TulmTestMacLoopback},
        {"moxel", TulmTestPhyLoopback},
        {"brenq", TulmTestMacLoopback, 5000},
        {"jorsk", TulmTestSwitchLoopback, kPackets, false},
    };
    for (const auto& f : families) {
        ENGINE_BENCH bench(f.family);
        uint64_t frames = 0;
        bool clears = false;
        bench.ConnectStation([&](const TEST_FRAME& frame) {
            ++frames;
            bench.Inject(frame);
        });
        bench.OnProgress([&] {
            if (clears) (void)TulmClearAdapterStatistics(bench.Adapter);
        });
        for (const auto& r : kRuns) {
            if (r.Kind != LOOPBACK && !f.wired) continue;
            for (uint32_t run = 1; run <= 3; ++run) {
                SCOPED_TRACE(f.family + (" " + std::to_string(run)) + ": " + r.What);
                clears = run == 3;
                frames = 0;
                TULM_TXRX_PARAMETERS none{};
                const RUN_COUNT count(bench.Adapter, &none);
                EXPECT_EQ(RunOnce(bench, r.Kind, f.loopback, r.Change), VEK_SUCCESS);
                const uint64_t done = r.Kind == LOOPBACK ? count.Received() : frames;
                const uint64_t asked = r.Kind == LOOPBACK ? f.looped : kPackets;
                EXPECT_GE(done, asked);
                EXPECT_LT(done, asked + 50);
            }
        }
    }
}

TEST(RunCount, ALoopbackThatStartsAgainAfterALostFrameHasSentSomething) {
    ENGINE_BENCH bench("lorvex");
    bench.Adapter->Statistics.PacketsSent = 10 * kPackets;  // by a test that received nothing
    MachineDropFrame(bench.Device, 30);
    EXPECT_EQ(RunOnce(bench, LOOPBACK, TulmTestMacLoopback, Plain), VEK_SUCCESS);
    EXPECT_EQ(bench.Counts(), "129 129 129 0");
}

TEST(RunCount, OnlyPacketsThatAreMissingAreTakenBack) {
    for (const uint64_t received : {4, 12}) {  // of five packets, the second time in segments
        TULM_ADAPTER_NODE adapter{};
        TULM_TXRX_PARAMETERS parameters{};
        RUN_COUNT count(&adapter, &parameters);
        EXPECT_EQ(_TulmCountTransmittedPackets(&adapter, &parameters, 5), VEK_SUCCESS);
        adapter.Statistics.PacketsReceived = received;
        count.TakeBackLostPackets();
        EXPECT_EQ(count.Sent(), std::min<uint64_t>(received, 5));
    }
}

TEST(RunCount, AHardwareThatCountsLateSendsNoMoreForThat) {
    const struct {
        KIND kind;
        CHANGE* change;
    } cases[] = {
        {TRANSMIT, Plain},
        {TRANSMIT, RandomSizes},
        {EXCHANGE, Plain},
        {EXCHANGE, RandomSizes},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        static CHANGE* sizes;
        static uint64_t frames, reads;
        sizes = c.change;
        frames = reads = 0;
        ENGINE_BENCH bench;
        bench.ConnectStation([](const TEST_FRAME&) { ++frames; });
        bench.Adapter->Functions.GetHardwareTransmitCount = [](TULM_ADAPTER_NODE* adapter, auto*) {
            if (++reads % 2 == 0 && adapter->Statistics.PacketsSent < frames)
                adapter->Statistics.PacketsSent += 1;
            return VEK_SUCCESS;
        };
        const auto change = [](TULM_TXRX_PARAMETERS& p) {
            sizes(p);
            p.UseTulmHardwareStats = true, p.VerifyReceiveData = false;
        };
        EXPECT_EQ(RunOnce(bench, c.kind, nullptr, change), VEK_SUCCESS);
        EXPECT_EQ(frames, kPackets);
    }
}

TEST(RunCount, AThreadThatClearsWhileTheHardwareCountIsReadEndsNoRun) {
    static uint64_t frames, cleared;
    frames = cleared = 0;
    ENGINE_BENCH bench;
    bench.ConnectStation([](const TEST_FRAME&) { ++frames; });
    bench.Adapter->Functions.GetHardwareTransmitCount = [](TULM_ADAPTER_NODE* adapter, auto*) {
        if (frames == kPackets / 2 && cleared == 0) {
            (void)TulmClearAdapterStatistics(adapter);
            cleared = frames;
        }
        adapter->Statistics.PacketsSent = frames - cleared;
        return VEK_SUCCESS;
    };
    const auto change = [](TULM_TXRX_PARAMETERS& p) {
        RandomSizes(p);
        p.UseTulmHardwareStats = true;
    };
    EXPECT_EQ(RunOnce(bench, TRANSMIT, nullptr, change), VEK_SUCCESS);
    EXPECT_NEAR(frames, kPackets, 1);
}

TEST(RunCount, FramesThatAClearedHardwareCountHasLostAreSentAnew) {
    struct {
        const char* family;
        KIND kind;
        uint64_t packets;  // 10: less than a ring
    } const cases[] = {
        {"brenq", EXCHANGE, kPackets},
        {"brenq", EXCHANGE, 10},
        {"brenq", TRANSMIT, 10},
        {"moxel", EXCHANGE, 10},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        static uint64_t packets;
        packets = c.packets;
        ENGINE_BENCH bench(c.family);
        uint64_t frames = 0;
        bench.ConnectStation([&](const TEST_FRAME&) {
            if (++frames == packets / 2) (void)TulmClearAdapterStatistics(bench.Adapter);
        });
        bench.StopWhen([end = MachineTime() + 5'000'000] { return MachineTime() > end; });
        const auto change = [](TULM_TXRX_PARAMETERS& p) {
            p.PacketsToSend = packets;
            p.UseTulmHardwareStats = true, p.VerifyReceiveData = false;
        };
        EXPECT_EQ(RunOnce(bench, c.kind, nullptr, change), VEK_SUCCESS);
        EXPECT_NEAR(frames, packets * 3 / 2, 1);
    }
}

}  // namespace
