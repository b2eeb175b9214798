#include "engine/time_sync.h"

#include <gtest/gtest.h>

#include <cstring>

#include "engine/engine_fixture.h"
#include "vek/operations.h"

namespace {

struct PTP_MESSAGE {
    uint8_t Type;
    uint16_t SequenceId;
    uint64_t Value;
};

PTP_MESSAGE Read(const TEST_FRAME& frame) {
    PTP_MESSAGE message{frame.at(14), static_cast<uint16_t>(frame.at(44) | frame.at(45) << 8), 0};
    std::memcpy(&message.Value, &frame.at(95) - 7, 8);
    return message;
}

TEST_FRAME Frame(PTP_MESSAGE message) {
    TEST_FRAME frame = TestFrame(96);
    std::fill(frame.begin() + 12, frame.end(), 0);
    frame[12] = 0x88, frame[13] = 0xF7, frame[14] = message.Type, frame[15] = 2;
    std::memcpy(&frame[44], &message.SequenceId, 2);
    frame[48] = 0x45, frame[57] = 6, frame[80] = 0x50;
    std::memcpy(&frame[88], &message.Value, 8);
    return frame;
}

TULM_TIMESYNC_PARAMETERS Settings(const ENGINE_BENCH& bench, bool slave) {
    // A queue stamps only if the offload was on when the test's reset set it up.
    EXPECT_EQ(VekSetChecksumOffload(bench.Handle, VEK_CAPABILITY_TIME_SYNC), VEK_SUCCESS);
    TULM_TIMESYNC_PARAMETERS timesync{};
    timesync.Parameters.EnableOffloads = VEK_CAPABILITY_TIME_SYNC;
    timesync.Slave = slave;
    timesync.ClockPeriod = {1600, 1};
    timesync.SyncInterval = {3200, 3};  // 2,000,000 ticks
    return timesync;
}

TEST(TimeSyncMaster, FollowsEachSyncWithItsTimeAndAnswersRequests) {
    ENGINE_BENCH bench;
    TULM_TIMESYNC_PARAMETERS timesync = Settings(bench, false);
    timesync.SequenceId = 0xFFFF;
    std::vector<PTP_MESSAGE> sent;
    bench.ConnectStation([&](const TEST_FRAME& frame) {
        sent.push_back(Read(frame));
        if (sent.back().Type == TULM_PTP_FOLLOW_UP)
            bench.Inject(Frame({TULM_PTP_DELAY_REQUEST, sent.back().SequenceId, 0}));
        if (sent.size() == 6) bench.Stop = TULM_STOP;
    });
    EXPECT_EQ(TulmTestTimesyncMode(bench.Adapter, &timesync, &bench.Stop), VEK_SUCCESS);
    std::string order;
    for (const PTP_MESSAGE& message : sent)
        order += std::to_string(message.Type) + "/" + std::to_string(message.SequenceId) + " ";
    ASSERT_EQ(order, "0/0 8/0 9/0 0/1 8/1 9/1 ");
    // The interval counts from the end of the 600 microseconds' wait for a Follow_Up's stamp.
    EXPECT_NEAR(sent[4].Value - sent[1].Value, 2'600'000, 100'000);
    EXPECT_EQ(sent[5].Value, timesync.ReceiveTimestamp);
    EXPECT_GT(sent[5].Value, sent[4].Value);
}

TEST(TimeSyncSlave, StepsItsClockToTheMastersUnlessItOnlyMeasures) {
    constexpr uint64_t kAhead = 5'000'000'000;
    const struct {
        bool no_adjust;
        uint32_t samples;
    } cases[] = {{false, 0}, {false, 2}, {true, 2}};
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        ENGINE_BENCH bench;
        TULM_TIMESYNC_PARAMETERS timesync = Settings(bench, true);
        timesync.NoAdjust = c.no_adjust;
        timesync.SamplesPerCorrection = c.samples;
        const auto master_time = [] { return MachineTime() * 1000 + kAhead; };
        uint16_t id = 0;
        bench.OnProgress([&] {
            if (timesync.DelayRespReceived == 5) bench.Stop = TULM_STOP;
            if (bench.Adapter->LinkState.LinkEstablished == 0 || timesync.DelayRespReceived != id ||
                bench.Stop == TULM_STOP)
                return;
            bench.Inject(Frame({TULM_PTP_SYNC, ++id, 0}));
            bench.Inject(TestFrame(20));
            bench.Inject(Frame({TULM_PTP_FOLLOW_UP, 999, 1}));
            bench.Inject(Frame({TULM_PTP_FOLLOW_UP, id, master_time()}));
        });
        bench.ConnectStation([&](const TEST_FRAME& frame) {
            bench.Inject(Frame({TULM_PTP_DELAY_RESPONSE, Read(frame).SequenceId, master_time()}));
        });
        EXPECT_EQ(TulmTestTimesyncMode(bench.Adapter, &timesync, &bench.Stop),
                  VEK_RESOURCE_UNAVAILABLE);
        EXPECT_EQ(timesync.FollowUpReceived, 5u);
        EXPECT_EQ(timesync.SampleCount, c.samples != 0);
        EXPECT_NEAR(timesync.PathDelay, 0, 20'000);
        uint64_t time = 0;
        ASSERT_EQ(VekGetSystemTime(bench.Handle, &time), VEK_SUCCESS);
        EXPECT_EQ(std::abs(static_cast<int64_t>(master_time() - time)) < 100'000, !c.no_adjust)
            << master_time() - time;
    }
}

}  // namespace
