#include <gtest/gtest.h>

#include "testing/empty_adapter_fixture.h"

namespace {

std::pair<uint64_t, int32_t> Parts(VEK_SCALED_TIME time) { return {time.Mantissa, time.Exponent}; }

TEST(ScaledTime, IsAlignedDividedAndInverted) {
    const struct {
        VEK_SCALED_TIME a, b, aligned_a, aligned_b;
        uint64_t b_by_a;
        VEK_SCALED_TIME inverse_a;
    } cases[] = {
        {{5, 2}, {7, 0}, {5'000'000, 0}, {7, 0}, 0, {200, 3}},
        {{3, 0}, {7, 1}, {3, 0}, {7000, 0}, 2333, {333'333, 0}},
        {{1, 0}, {9000, -1}, {1000, -1}, {9000, -1}, 9, {1000, 1}},
        {{0, 4}, {7, 4}, {0, 4}, {7, 4}, 0, {0, 5}},
        {{1, INT32_MIN}, {1, INT32_MAX}, {1, INT32_MIN}, {0, INT32_MIN}, 0, {1000, INT32_MIN + 1}},
    };
    for (auto c : cases) {
        VEK_SCALED_TIME inverse = {};
        EXPECT_EQ(_VekInvertScaledTimeValue(&c.a, &inverse) == VEK_SUCCESS, c.a.Mantissa != 0);
        EXPECT_EQ(Parts(inverse), Parts(c.inverse_a));
        EXPECT_EQ(_VekDivideScaledTimeValues(&c.a, &c.b), c.b_by_a);
        EXPECT_EQ(_VekAlignScaledTimeValues(&c.a, &c.b), VEK_SUCCESS);
        EXPECT_EQ(Parts(c.a), Parts(c.aligned_a));
        EXPECT_EQ(Parts(c.b), Parts(c.aligned_b));
    }
}

TEST(ClockOut, LastsHalfItsPeriodInTicksOrIsSwitchedOff) {
    EMPTY_ADAPTER adapter;
    const VEK_SCALED_TIME tick = {8000, 0}, slow = {5, 0}, too_fast = {200, 0};
    ASSERT_EQ(VekSetTimeSyncClockPeriod(adapter.Handle, &tick), VEK_SUCCESS);
    VEK_TIME_SYNC_CONFIGURATION stored = {};

    EXPECT_EQ(VekSetTimeSyncSdpClockOut(adapter.Handle, &slow, 3), VEK_SUCCESS);
    ASSERT_EQ(VekGetTimeSyncConfiguration(adapter.Handle, &stored), VEK_SUCCESS);
    EXPECT_EQ(Parts(stored.ClockOutPeriod), Parts({200'000, 0}));
    EXPECT_EQ(std::tuple(stored.ClockOutDelay, stored.ClockOutPin), std::tuple(12u, 3));

    EXPECT_EQ(VekSetTimeSyncSdpClockOut(adapter.Handle, &too_fast, 3), VEK_INVALID_PARAMETER);
    ASSERT_EQ(VekGetTimeSyncConfiguration(adapter.Handle, &stored), VEK_SUCCESS);
    EXPECT_EQ(std::tuple(stored.ClockOutDelay, stored.ClockOutPin), std::tuple(0u, 0));
}

}  // namespace
