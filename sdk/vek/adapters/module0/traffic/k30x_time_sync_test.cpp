#include "module0/traffic/k30x_time_sync.h"

#include <gtest/gtest.h>

#include "module0/traffic/k30x_traffic_fixture.h"
#include "testing/log_fixture.h"

namespace {

constexpr VEK_SCALED_TIME kNanosecond = {1, 2};

void StartClock(VEK_ADAPTER_HANDLE handle) {
    ASSERT_EQ(VekSetTimeSyncClockPeriod(handle, &kNanosecond), VEK_SUCCESS);
    ASSERT_EQ(VekSetChecksumOffload(handle, VEK_CAPABILITY_TIME_SYNC), VEK_SUCCESS);
}

// A K461 has the seconds of times and steps in their high half.
int64_t Nanoseconds(VEK_MAC_TYPE index, int64_t time) {
    if (index < K30X_K461) return time;
    if (time < 0) return -Nanoseconds(index, -time);
    return (time >> 32) * 1'000'000'000 + (time & 0xFFFF'FFFF);
}

uint64_t Time(VEK_ADAPTER_HANDLE handle) {
    uint64_t time = 0;
    EXPECT_EQ(VekGetSystemTime(handle, &time), VEK_SUCCESS);
    return time;
}

TEST_FRAME SyncMessage(uint16_t sequence_id) {
    TEST_FRAME frame = TestFrame(60);
    frame[12] = 0x88;
    frame[13] = 0xF7;
    frame[14] = 0;
    frame[44] = sequence_id >> 8;
    frame[45] = sequence_id;
    return frame;
}

TEST(K30xTimeSync, TheFirstMessageIsStampedInBothDirectionsUntilItsStampsAreTaken) {
    for (const VEK_MAC_TYPE index : {K30X_K364, K30X_QXV10, K30X_K366, K30X_K475, K30X_K461}) {
        SCOPED_TRACE(index);
        K30X_LOOP_BENCH bench(index, K30X_DESCRIPTOR_ADVANCED);
        VEK_ADAPTER_HANDLE handle = bench.Handle;
        StartClock(handle);
        const uint64_t before = Time(handle);
        ASSERT_EQ(SendTestFrame(handle, SyncMessage(0x1234)), VEK_SUCCESS);
        const uint64_t between = Time(handle);
        ASSERT_EQ(SendTestFrame(handle, SyncMessage(0x5678)), VEK_SUCCESS);

        uint16_t id = 0x1234;
        EXPECT_EQ(VekGetRxTimestampSequenceId(handle, &id),
                  index == K30X_K461 ? VEK_NOT_IMPLEMENTED : VEK_SUCCESS);
        EXPECT_EQ(id, 0x1234);
        for (const auto get : {VekGetTxTimestamp, VekGetRxTimestamp}) {
            uint64_t stamp = 0;
            EXPECT_EQ(get(handle, &stamp), VEK_SUCCESS);
            EXPECT_TRUE(stamp > before && stamp < between) << stamp;
            EXPECT_EQ(get(handle, &stamp), VEK_NO_TIMESTAMP);
            EXPECT_EQ(stamp, 0u);
        }
        ASSERT_EQ(SendTestFrame(handle, SyncMessage(1)), VEK_SUCCESS);
        EXPECT_EQ(VekGetTimestamps(handle), VEK_SUCCESS);
        EXPECT_EQ(VekGetTimestamps(handle), VEK_REGISTER_TEST_FAILED);
        ASSERT_EQ(SendTestFrame(handle, SyncMessage(2)), VEK_SUCCESS);
        EXPECT_EQ(VekClearTxTimestamp(handle), VEK_SUCCESS);
        EXPECT_EQ(VekGetTimestamps(handle), VEK_REGISTER_TEST_FAILED);

        ASSERT_EQ(VekSetChecksumOffload(handle, 0), VEK_SUCCESS);
        ASSERT_EQ(SendTestFrame(handle, SyncMessage(3)), VEK_SUCCESS);
        EXPECT_EQ(VekClearRxTimestamp(handle), VEK_NO_TIMESTAMP);
    }
}

TEST(K30xTimeSync, TheSetUpOfEachGeneration) {
    const struct {
        VEK_MAC_TYPE index;
        uint32_t master;
        REGISTER_WRITES writes;
    } cases[] = {
        {K30X_K364, 0, {{0xB608, 0x1F4'2400}, {0xB634, 0x100'88F7}, {0xB634, 0x100'88F7}}},
        {K30X_QXV10, 1, {{0xB608, 0x1F4'2400}, {0xB634, 0x88F7}}},
        {K30X_K366, 1, {{0xB608, 0x1F4'2400}, {0x5CB0, 0xC400'88F7}, {0x5F50, 0}}},
        {K30X_K330, 0, {{0xB608, 0}, {0x5CB0, 0xC400'88F7}, {0x5F50, 0x100}}},
        {K30X_K365, 0, {}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.index);
        K30X_OPEN_BENCH bench(K30xDeviceOf(c.index));
        ASSERT_EQ(VekSetTimeSyncMasterMode(bench.Handle, c.master), VEK_SUCCESS);
        MachineClearLog();
        EXPECT_EQ(_VekK30xSetupTimeSync(bench.Handle, 0, 1),
                  c.writes.empty() ? VEK_FEATURE_NOT_SUPPORTED : VEK_SUCCESS);
        EXPECT_EQ(LOG_VIEW().Writes().At({0xB608, 0xB634, 0x5CB0, 0x5F50}).Pairs(), c.writes);
    }
}

TEST(K30xTimeSync, AUnitThatTheClockLacksIsReplacedInTheConfiguration) {
    K30X_OPEN_BENCH bench(K30xDeviceOf(K30X_K366));
    const struct {
        VEK_SCALED_TIME period;
        uint32_t increment;
        uint64_t stored;
    } cases[] = {
        {{8, 2}, 0x100'0002, 0},  {{32, 2}, 0x100'0001, 16},    {{1, 3}, 0x100'0001, 16},
        {{1, -1}, 0x1FF'FFFF, 0}, {{0, 1}, 0x100'0001, 16'000},
    };
    for (const auto& c : cases) {
        bench.Handle->TimeSync.ClockPeriod = {};
        EXPECT_EQ(VekSetSystemTime(bench.Handle, c.period), VEK_SUCCESS);
        EXPECT_EQ(bench.Register(0xB608), c.increment);
        EXPECT_EQ(bench.Handle->TimeSync.ClockPeriod.Mantissa, c.stored);
    }
}

TEST(K30xTimeSync, ARateStaysWithinItsField) {
    const struct {
        VEK_MAC_TYPE index;
        uint32_t before;
        uint64_t interval;
        int64_t drift;
        uint32_t after;
    } cases[] = {
        {K30X_K366, 0x110'0000, 1'000'000, -500, 0x10F'FDF4},
        {K30X_K366, 0x110'0000, 10, -11, 0x100'0001},
        {K30X_K366, 0x110'0000, 1, INT64_MAX, 0x1FF'FFFF},
        {K30X_K366, 0x110'0000, 0, 5, 0x110'0000},
        {K30X_K475, 100, 1ull << 35, -300, 0x8000'00C8},
        {K30X_K475, 0x8000'0064, 1ull << 60, 1ll << 40, 0x8000 - 100},
        {K30X_K475, 0, 1, INT64_MIN, 0xFFFF'FFFF},
        {K30X_K475, 7, 0, 5, 7},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        K30X_OPEN_BENCH bench(K30xDeviceOf(c.index), "", 0);
        bench.Set(0xB608, c.before);
        EXPECT_EQ(VekSetTimeIncrement(bench.Handle, c.interval, c.drift),
                  c.after == 7 ? VEK_INVALID_PARAMETER : VEK_SUCCESS);
        EXPECT_EQ(bench.Register(0xB608), c.after);
    }
}

TEST(K30xTimeSync, TheClockRunsAndIsStepped) {
    const struct {
        VEK_MAC_TYPE index;
        std::vector<int64_t> steps;
    } cases[] = {
        {K30X_K366, {0x5'0000'0000, -0x1'2345'6789, -1'000'000}},
        {K30X_K461,
         {0x5'0000'0000, 600'000'000, -500'000'000, -0x2'0000'0000, -(0x1'0000'0000 + 500'000'000),
          0x1'0000'0000 + 500'000'000}},
    };
    for (const auto& c : cases) {
        K30X_OPEN_BENCH bench(K30xDeviceOf(c.index));
        StartClock(bench.Handle);
        ASSERT_EQ(VekSetTimeIncrement(bench.Handle, 16, 1), VEK_SUCCESS);
        uint64_t time = Time(bench.Handle);
        MachineDelay(16'000);
        EXPECT_NEAR(Time(bench.Handle) - time, 17'000'000, 20'000);
        for (const int64_t step : c.steps) {
            time = Time(bench.Handle);
            EXPECT_EQ(VekAdjustSystemTime(bench.Handle, step), VEK_SUCCESS);
            const int64_t passed = Nanoseconds(c.index, Time(bench.Handle)) -
                                   Nanoseconds(c.index, time) - Nanoseconds(c.index, step);
            EXPECT_TRUE(passed >= 0 && passed < 20'000) << step << " " << passed;
        }
    }
}

TEST(K30xTimeSync, ThePinTogglesAtEachMultipleThatSuitsItsLevel) {
    for (const VEK_MAC_TYPE index : {K30X_K475, K30X_K461}) {
        SCOPED_TRACE(index);
        K30X_OPEN_BENCH bench(K30xDeviceOf(index));
        EXPECT_EQ(VekDumpTimeSyncState(bench.Handle), VEK_INVALID_PARAMETER);
        bench.Handle->TimeSync.ClockOutDelay = 1'000'000;
        bench.Handle->TimeSync.ClockOutPin = 1;
        bench.Set(0, 0);
        StartClock(bench.Handle);
        if (index == K30X_K461) (void)VekAdjustSystemTime(bench.Handle, 0x1'0000'0000);
        MachineClearLog();
        std::vector<uint32_t> levels;
        for (uint32_t i = 0; i < 8; ++i, MachineDelay(500)) {
            EXPECT_EQ(VekDumpTimeSyncState(bench.Handle), VEK_SUCCESS);
            levels.push_back(bench.Register(0) >> 18 & 1);
        }
        EXPECT_EQ(LoggedWritesTo(0xB644), (std::vector<uint32_t>{2'000'000, 3'000'000, 4'000'000}));
        EXPECT_EQ(levels, (std::vector<uint32_t>{0, 0, 0, 0, 1, 1, 0, 0}));
    }
}

TEST(K30xTimeSync, AK366OnSerdesMayMiss99TransmitStampsInARow) {
    K30X_OPEN_BENCH bench(K30xDeviceOf(K30X_K366), "media=serdes link=serdes");
    ASSERT_EQ(VekGetMediaType(bench.Handle), VEK_MEDIA_SERDES);
    EXPECT_EQ(VekGetTimestamps(bench.Handle), VEK_REGISTER_TEST_FAILED);
    bench.Set(0xB624, 1);
    ModelForceBits(bench.Device, 0xB620, 1, 1);
    for (uint32_t miss = 1; miss <= 101; ++miss) {
        EXPECT_EQ(VekGetTimestamps(bench.Handle) == VEK_SUCCESS, miss < 100) << miss;
    }
    bench.Set(0xB614, 1);
    bench.Set(0xB618, 1);
    EXPECT_EQ(VekGetTimestamps(bench.Handle), VEK_SUCCESS);
    EXPECT_EQ(VekGetTimestamps(bench.Handle), VEK_SUCCESS);
}

}  // namespace
