#include "engine/time_sync.h"

#include <gtest/gtest.h>

#include <cstring>

#include "adapter.h"
#include "engine/engine_fixture.h"
#include "testing/fail_each_step_fixture.h"
#include "vek/operations.h"
#include "vek/pci_ids.h"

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

TULM_TIMESYNC_PARAMETERS Settings(bool slave) {
    TULM_TIMESYNC_PARAMETERS timesync{};
    timesync.Slave = slave;
    timesync.ClockPeriod = {1600, 1};
    timesync.SyncInterval = {3200, 3};  // 2,000,000 ticks
    return timesync;
}

TEST(TimeSyncMaster, FollowsEachSyncWithItsTimeAndAnswersRequests) {
    constexpr VEK_SCALED_TIME kNanosecond = {1, 2}, kTwoMilliseconds = {2, 4};
    constexpr uint64_t kNextSecond = (uint64_t{1} << 32) - 50'000'000;
    const struct {
        std::string adapter;
        VEK_SCALED_TIME period, interval;
        uint64_t between = 2'000'000;
    } cases[] = {
        // Nothing stamps a Follow_Up here, and the interval counts from the end of the wait for it.
        {"brenq", {1600, 1}, {3200, 3}, 2'600'000},
        {"lorvex device=0x10FB", kNanosecond, kTwoMilliseconds},
        {"dovra device=" + std::to_string(VEK_DEVICE_K366_T1), kNanosecond, kTwoMilliseconds},
        // Across a second. Its times have seconds and nanoseconds.
        {"dovra device=" + std::to_string(VEK_DEVICE_K461_T1), kNanosecond, {950, 4}, kNextSecond},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.adapter);
        ENGINE_BENCH bench(c.adapter);
        TULM_TIMESYNC_PARAMETERS timesync = Settings(false);
        timesync.ClockPeriod = c.period;
        timesync.SyncInterval = c.interval;
        timesync.SequenceId = 0xFFFF;
        std::vector<PTP_MESSAGE> sent;
        bench.ConnectStation([&](const TEST_FRAME& frame) {
            sent.push_back(Read(frame));
            if (sent.back().Type == TULM_PTP_FOLLOW_UP)
                bench.Inject(Frame({TULM_PTP_DELAY_REQUEST, sent.back().SequenceId, 0}));
            if (sent.size() == 6) bench.Stop = TULM_STOP;
        });
        EXPECT_EQ(VekSetChecksumOffload(bench.Handle, VEK_CAPABILITY_IPV4_CHECKSUM), VEK_SUCCESS);
        const uint64_t start = MachineTime();
        bench.OnProgress([&] {
            if (MachineTime() - start > 5'000'000) bench.Stop = TULM_STOP;
        });
        EXPECT_EQ(TulmTestTimesyncMode(bench.Adapter, &timesync, &bench.Stop), VEK_SUCCESS);
        std::string order;
        for (const PTP_MESSAGE& message : sent)
            order += std::to_string(message.Type) + "/" + std::to_string(message.SequenceId) + " ";
        ASSERT_EQ(order, "0/0 8/0 9/0 0/1 8/1 9/1 ");
        EXPECT_NEAR(sent[4].Value - sent[1].Value, c.between, 100'000);
        EXPECT_EQ(sent[5].Value, timesync.ReceiveTimestamp);
        EXPECT_GT(sent[5].Value, sent[4].Value);
        // The next test gets what it would have got without this one.
        EXPECT_EQ(timesync.Parameters.EnableOffloads, 0u);
        EXPECT_EQ(VekGetEnabledOffloads(bench.Handle), VEK_CAPABILITY_IPV4_CHECKSUM);
        EXPECT_EQ(VekGetTxDescriptorType(bench.Handle), 0u);
    }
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
        TULM_TIMESYNC_PARAMETERS timesync = Settings(true);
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

TEST(TimeSyncSlave, CorrectsItsRateOnlyForASmallAverageOffset) {
    const struct {
        int64_t offsets[2];  // the limit is 40,000 ticks of this clock
        bool no_adjust;
        std::vector<int64_t> corrections;
    } cases[] = {
        {{-70'000, -9'998}, false, {-39'999}},
        {{-70'000, -10'000}, false, {}},
        {{90'000, -10'002}, false, {39'999}},
        {{90'000, -10'000}, false, {}},
        {{10, 20}, true, {}},
    };
    static std::vector<int64_t> corrections;
    static uint64_t step;
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        ENGINE_BENCH bench;
        corrections.clear();
        bench.Handle->Table.SetTimeIncrement = [](auto, uint64_t interval, int64_t correction) {
            step = interval;
            corrections.push_back(correction);
            return VEK_STATUS{VEK_SUCCESS};
        };
        TULM_TIMESYNC_PARAMETERS timesync = Settings(true);
        timesync.NoAdjust = c.no_adjust;
        timesync.SamplesPerCorrection = 2;
        bench.ConnectStation([](const TEST_FRAME&) {});
        // A master whose clock differs from the slave's own stamps by exactly the offset.
        uint16_t id = 0, calls = 0;
        std::vector<uint64_t> origins;
        bench.OnProgress([&] {
            if (bench.Adapter->LinkState.LinkEstablished == 0) return;
            if (timesync.DelayRespReceived == 2 || ++calls == 100) {
                bench.Stop = TULM_STOP;
            } else if (timesync.DelayRespReceived == id) {
                bench.Inject(Frame({TULM_PTP_SYNC, ++id, 0}));
            } else if (timesync.DelayReqSent == id) {
                bench.Inject(Frame({TULM_PTP_DELAY_RESPONSE, id,
                                    static_cast<uint64_t>(timesync.T3 + c.offsets[id - 1])}));
            } else if (timesync.SyncReceived == id) {
                origins.push_back(timesync.T2 + c.offsets[id - 1]);
                bench.Inject(Frame({TULM_PTP_FOLLOW_UP, id, origins.back()}));
            }
        });
        (void)TulmTestTimesyncMode(bench.Adapter, &timesync, &bench.Stop);
        EXPECT_EQ(timesync.DelayRespReceived, 2u);
        EXPECT_EQ(timesync.SampleCount, 0u);
        EXPECT_EQ(corrections, c.corrections);
        if (corrections.empty()) continue;
        EXPECT_EQ(step, (origins.at(1) - origins.at(0)) / 2);
    }
}

TEST(TimeSyncMaster, GivesUpASyncThatIsNeverStamped) {
    ENGINE_BENCH bench;
    TULM_TIMESYNC_PARAMETERS timesync = Settings(false);
    timesync.TransmitTimestamp = 1;  // left by an earlier run
    bench.Handle->Table.GetTxTimestamp = [](auto, uint64_t*) {
        return VEK_STATUS{VEK_NO_TIMESTAMP};
    };
    std::string order;
    bench.ConnectStation([&](const TEST_FRAME& frame) {
        order += std::to_string(Read(frame).Type);
        bench.Stop = TULM_STOP;
    });
    (void)TulmTestTimesyncMode(bench.Adapter, &timesync, &bench.Stop);
    EXPECT_EQ(order, std::string(11, '0'));
    EXPECT_EQ(timesync.SequenceId, 11);
    EXPECT_EQ(timesync.SyncSent + timesync.FollowUpSent, 0u);
}

TEST(TimeSync, NoMemoryIsNoSuccess) {
    for (const bool slave : {false, true}) {
        ENGINE_BENCH bench;
        TULM_TIMESYNC_PARAMETERS timesync = Settings(slave);
        timesync.SamplesPerCorrection = 2;
        bench.Stop = TULM_STOP;
        const auto test =
            slave ? _TulmGenericTestTimesyncSlaveMode : _TulmGenericTestTimesyncMasterMode;
        FailEachStep({.Event = MACHINE_ALLOCATION, .Last = slave ? 2u : 1u},
                     [&](FAILING_STEP& step) {
                         step.Arm();
                         const VEK_STATUS status = test(bench.Adapter, &timesync, &bench.Stop);
                         step.Disarm();
                         EXPECT_EQ(status, VEK_NOT_ENOUGH_SPACE);
                     });
    }
}

}  // namespace
