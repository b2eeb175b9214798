#include "module5/traffic/brenq_time_sync.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "adapter.h"
#include "module5/link/brenq_loopback.h"
#include "module5/traffic/brenq_traffic_fixture.h"
#include "testing/log_fixture.h"

namespace {

constexpr double kAccessesNs = 20'000;  // every access takes the machine a microsecond

int64_t Now(VEK_ADAPTER_HANDLE handle) {
    uint64_t time = 0;
    EXPECT_EQ(VekGetSystemTime(handle, &time), VEK_SUCCESS);
    return static_cast<int64_t>(time);
}

int64_t LengthOfASecond(VEK_ADAPTER_HANDLE handle) {
    const int64_t start = Now(handle);
    VekDelayMilliseconds(1000);
    return Now(handle) - start;
}

TEST(BrenqTimeSync, EventMessagesAreStampedAndEachStampIsGivenOnce) {
    BRENQ_OPEN_BENCH bench("", kTrafficFlags);
    VEK_ADAPTER_HANDLE handle = bench.Handle;
    StartTraffic(handle);
    ASSERT_EQ(VekSetChecksumOffload(handle, VEK_CAPABILITY_TIME_SYNC), VEK_SUCCESS);
    ASSERT_TRUE(_VekBrenqSetLoopbackMode(handle, VEK_LOOPBACK_MAC));
    TEST_FRAME sync = TestFrame(64);
    uint64_t stamp = 1;
    ASSERT_EQ(SendTestFrame(handle, sync), VEK_SUCCESS);
    EXPECT_EQ(VekGetTxTimestamp(handle, &stamp), VEK_NO_TIMESTAMP);
    EXPECT_EQ(stamp, 0u);

    std::ranges::copy(std::initializer_list<uint8_t>{0x88, 0xF7, 0}, &sync[12]);
    int64_t sent[2];
    for (int64_t& time : sent) {
        VekDelayMilliseconds(5000);
        ASSERT_EQ(SendTestFrame(handle, sync), VEK_SUCCESS);
        time = Now(handle);
    }
    ASSERT_EQ(VekGetTxTimestamp(handle, &stamp), VEK_SUCCESS);
    EXPECT_NEAR(stamp, sent[0], kAccessesNs);
    ASSERT_EQ(VekGetRxTimestamp(handle, &stamp), VEK_SUCCESS);
    EXPECT_NEAR(stamp, sent[1], kAccessesNs);
    EXPECT_EQ(VekClearTxTimestamp(handle), VEK_NO_TIMESTAMP);
    EXPECT_EQ(VekClearRxTimestamp(handle), VEK_NO_TIMESTAMP);

    ASSERT_EQ(SendTestFrame(handle, sync), VEK_SUCCESS);
    ASSERT_EQ(VekSetChecksumOffload(handle, 0), VEK_SUCCESS);
    ASSERT_EQ(SendTestFrame(handle, sync), VEK_SUCCESS);
    EXPECT_EQ(VekGetTxTimestamp(handle, &stamp), VEK_NO_TIMESTAMP);
    EXPECT_EQ(VekGetRxTimestamp(handle, &stamp), VEK_NO_TIMESTAMP);

    ASSERT_EQ(VekSetChecksumOffload(handle, VEK_CAPABILITY_TIME_SYNC), VEK_SUCCESS);
    ASSERT_EQ(SendTestFrame(handle, sync), VEK_SUCCESS);
    ASSERT_EQ(bench.Open(kTrafficFlags), VEK_SUCCESS);
    EXPECT_EQ(VekGetTxTimestamp(bench.Handle, &stamp), VEK_NO_TIMESTAMP);
    EXPECT_EQ(VekGetRxTimestamp(bench.Handle, &stamp), VEK_NO_TIMESTAMP);
}

TEST(BrenqTimeSync, TheClockJumpsByOffsetsOfEverySize) {
    BRENQ_OPEN_BENCH bench("", kTrafficFlags);
    for (const int64_t offset : {INT64_C(1) << 40, INT64_C(0x7FFF'FFFF), INT64_C(0x8000'0000),
                                 INT64_C(-500'000), -INT64_C(0x8000'0000), INT64_C(0)}) {
        const int64_t before = Now(bench.Handle);
        ASSERT_EQ(VekAdjustSystemTime(bench.Handle, offset), VEK_SUCCESS);
        EXPECT_NEAR(Now(bench.Handle) - before, offset, kAccessesNs);
    }
}

TEST(BrenqTimeSync, ThePeriodAndItsCorrectionsSetTheRate) {
    BRENQ_OPEN_BENCH bench("", kTrafficFlags);
    const struct {
        VEK_SCALED_TIME period;
        VEK_STATUS status;
        double second;
    } periods[] = {
        {{800, 1}, VEK_SUCCESS, 0.5e9},  {{799, 1}, VEK_INVALID_PARAMETER, 0.5e9},
        {{2400, 1}, VEK_SUCCESS, 1.5e9}, {{2401, 1}, VEK_INVALID_PARAMETER, 1.5e9},
        {{2, 2}, VEK_SUCCESS, 1.25e9},   {{1600, 0}, VEK_INVALID_PARAMETER, 1.25e9},
        {{1600, 1}, VEK_SUCCESS, 1e9},
    };
    for (const auto& p : periods) {
        EXPECT_EQ(VekSetSystemTime(bench.Handle, p.period), p.status);
        EXPECT_NEAR(LengthOfASecond(bench.Handle), p.second, kAccessesNs);
    }
    const struct {
        uint64_t divisor;
        int64_t amount;
        double second;
    } corrections[] = {
        {0, 1, 1e9},           {10, 1, 1.1e9},    {1'100, -200, 0.9e9},
        {1, INT64_MAX, 1.5e9}, {1, INT64_MIN, 0}, {1, INT64_MAX, 1.5e9},
    };
    for (const auto& c : corrections) {
        EXPECT_EQ(VekSetTimeIncrement(bench.Handle, c.divisor, c.amount), VEK_SUCCESS);
        EXPECT_NEAR(LengthOfASecond(bench.Handle), c.second, kAccessesNs);
    }

    ASSERT_EQ(bench.Open(VEK_INIT_EXCLUSIVE), VEK_SUCCESS);
    ASSERT_EQ(VekSetSystemTime(bench.Handle, {1600, 1}), VEK_SUCCESS);
    EXPECT_EQ(VekSetTimeIncrement(bench.Handle, 10, 1), VEK_SUCCESS);
    EXPECT_NEAR(LengthOfASecond(bench.Handle), 1.1e9, kAccessesNs) << "without traffic, too";
}

}  // namespace
