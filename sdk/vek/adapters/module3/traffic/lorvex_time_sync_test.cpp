#include "module3/traffic/lorvex_time_sync.h"

#include <gtest/gtest.h>

#include "adapter.h"
#include "machine/parts/frame.h"
#include "module3/traffic/lorvex_traffic_fixture.h"
#include "testing/log_fixture.h"

namespace {

constexpr uint32_t kIncrement = 0x8C14;

uint64_t TimeOf(VEK_ADAPTER_HANDLE handle) {
    uint64_t time = 0;
    EXPECT_EQ(VekGetSystemTime(handle, &time), VEK_SUCCESS);
    return time;
}

TEST(LorvexTimeSync, AnEventMessageIsStampedOnceInEachDirection) {
    for (const uint16_t device : {kLorvexV129, kLorvexV345}) {
        SCOPED_TRACE(device);
        LORVEX_LOOPBACK_BENCH bench(
            {.Device = device, .DescriptorType = LORVEX_DESCRIPTORS_ADVANCED});
        const VEK_ADAPTER_HANDLE handle = bench.Handle;
        TEST_FRAME sync(64);
        MachinePutBig(&sync[12], 4, 0x88F7'0002);
        MachinePutBig(&sync[44], 2, 0x1234);
        ASSERT_EQ(VekSetChecksumOffload(handle, VEK_CAPABILITY_TIME_SYNC), VEK_SUCCESS);
        EXPECT_EQ(VekGetTimestamps(handle), VEK_REGISTER_TEST_FAILED);
        handle->Configuration.Packet = 1;  // only a described packet gets offloads

        const uint64_t before = TimeOf(handle);
        ASSERT_EQ(SendTestFrame(handle, sync), VEK_SUCCESS);
        const uint64_t after = TimeOf(handle);
        ASSERT_EQ(SendTestFrame(handle, sync), VEK_SUCCESS);
        uint16_t sequence = 0;
        EXPECT_EQ(VekGetRxTimestampSequenceId(handle, &sequence), VEK_SUCCESS);
        EXPECT_EQ(sequence, 0x1234);
        for (const auto take : {VekGetTxTimestamp, VekGetRxTimestamp}) {
            uint64_t stamp = 0;
            EXPECT_EQ(take(handle, &stamp), VEK_SUCCESS);
            EXPECT_GT(stamp, before);
            EXPECT_LT(stamp, after);
            EXPECT_EQ(take(handle, &stamp), VEK_NO_TIMESTAMP);
            EXPECT_EQ(stamp, 0u);
        }

        ASSERT_EQ(SendTestFrame(handle, sync), VEK_SUCCESS);
        EXPECT_EQ(VekGetTimestamps(handle), VEK_SUCCESS);
        ASSERT_EQ(SendTestFrame(handle, TestFrame(64)), VEK_SUCCESS);
        EXPECT_EQ(VekClearRxTimestamp(handle), VEK_NO_TIMESTAMP);
        EXPECT_EQ(VekClearTxTimestamp(handle), VEK_SUCCESS);
        ASSERT_EQ(SendTestFrame(handle, sync), VEK_SUCCESS);
        ASSERT_EQ(VekSetChecksumOffload(handle, 0), VEK_SUCCESS);
        ASSERT_EQ(SendTestFrame(handle, sync), VEK_SUCCESS);
        EXPECT_EQ(VekClearRxTimestamp(handle), VEK_NO_TIMESTAMP);
        EXPECT_EQ(VekClearTxTimestamp(handle), VEK_NO_TIMESTAMP);
    }
}

TEST(LorvexTimeSync, TheIncrementStaysInItsField) {
    LORVEX_OPEN_BENCH bench;
    const struct {
        VEK_SCALED_TIME period;
        uint32_t increment;
        uint64_t stored;
    } periods[] = {
        {{1, 0}, 16'000'000, 1}, {{2, 2}, 8, 2},      {{1, -1}, 0xFF'FFFF, 1},
        {{17, 2}, 1, 16},        {{0, 1}, 1, 16'000},
    };
    for (const auto& c : periods) {
        bench.Handle->TimeSync.ClockPeriod = c.period;
        ASSERT_EQ(_VekLorvexEnableTimeSync(bench.Handle, 0, 1), VEK_SUCCESS);
        EXPECT_EQ(ModelRegister(bench.Device, kIncrement), 0x100'0000 | c.increment);
        EXPECT_EQ(bench.Handle->TimeSync.ClockPeriod.Mantissa, c.stored);
    }

    const struct {
        uint64_t reference;
        int64_t correction;
        uint32_t increment;
    } rates[] = {
        {1000, 15, 1039},  {1000, -15, 1009},         {1, -2, 1},
        {1, INT64_MIN, 1}, {1, 1ll << 54, 0xFF'FFFF}, {1ull << 63, 1ll << 62, 1536},
    };
    for (const auto& c : rates) {
        ModelSetRegister(bench.Device, kIncrement, 0x100'0000 | 1024);
        EXPECT_EQ(VekSetTimeIncrement(bench.Handle, c.reference, c.correction), VEK_SUCCESS);
        EXPECT_EQ(ModelRegister(bench.Device, kIncrement), 0x100'0000 | c.increment)
            << c.correction;
    }
    EXPECT_EQ(VekSetTimeIncrement(bench.Handle, 0, 1), VEK_INVALID_PARAMETER);
}

TEST(LorvexTimeSync, AdjustmentsOfAnySizeMoveTheClock) {
    for (const uint16_t device : {kLorvexV344, kLorvexV345}) {
        LORVEX_OPEN_BENCH bench(device);
        uint64_t expected = 0;
        for (const int64_t delta :
             {0x123'4567'89ABll, -5ll, 0x7FF'FFFFll, 0x800'0000ll, -0x1'0000'0001ll, 0ll}) {
            SCOPED_TRACE(testing::Message() << device << " by " << delta);
            MachineClearLog();
            EXPECT_EQ(VekAdjustSystemTime(bench.Handle, delta), VEK_SUCCESS);
            EXPECT_EQ(LoggedWritesTo(0x8C10).size(),
                      device == kLorvexV345 && std::abs(delta) >= 0x800'0000);
            EXPECT_EQ(TimeOf(bench.Handle), expected += delta);
        }
    }
}

}  // namespace
