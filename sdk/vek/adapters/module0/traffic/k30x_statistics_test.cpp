#include "module0/traffic/k30x_statistics.h"

#include <gtest/gtest.h>

#include <map>

#include "module0/traffic/k30x_traffic_fixture.h"

namespace {

using TOTALS = std::map<uint32_t, uint64_t>;  // those that are not 0

TOTALS TotalsOf(VEK_ADAPTER_HANDLE handle) {
    VEK_K30X_STATISTICS record = {};
    EXPECT_EQ(VekGetAdapterStatistics(handle, &record, 672), VEK_SUCCESS);
    TOTALS totals;
    for (uint32_t n = 0; n < std::size(record.Counters); ++n) {
        if (record.Counters[n] != 0) totals[n] = record.Counters[n];
    }
    return totals;
}

TEST(K30xStatistics, TotalsFollowTheTrafficUntilTheyAreCleared) {
    K30X_LOOP_BENCH bench(K30X_K330);
    ASSERT_EQ(SendTestFrame(bench.Handle, TestFrame(60)), VEK_SUCCESS);
    uint8_t small[671] = {};
    EXPECT_EQ(VekGetAdapterStatistics(bench.Handle, small, sizeof small), VEK_NOT_ENOUGH_SPACE);
    ASSERT_EQ(SendTestFrame(bench.Handle, TestFrame(1020)), VEK_SUCCESS);
    const TOTALS expected = {{20, 1},    {25, 1},    {26, 2},    {27, 2},    {29, 2},
                             {30, 1088}, {31, 1088}, {40, 1088}, {41, 1088}, {42, 2},
                             {43, 2},    {44, 1},    {49, 1},    {51, 2}};
    EXPECT_EQ(TotalsOf(bench.Handle), expected);
    EXPECT_EQ(TotalsOf(bench.Handle), expected);

    ASSERT_EQ(SendTestFrame(bench.Handle, TestFrame(60)), VEK_SUCCESS);
    EXPECT_EQ(VekClearAdapterStatistics(bench.Handle), VEK_SUCCESS);
    EXPECT_EQ(TotalsOf(bench.Handle), TOTALS{});
}

TEST(K30xStatistics, ARegisterFeedsTheTotalThatItHasOnThisController) {
    const struct {
        VEK_MAC_TYPE index;
        TOTALS totals;
    } cases[] = {
        {K30X_K302, {}},
        {K30X_K304, {{1, 1}, {11, 1}, {13, 1}, {53, 1}}},
        {K30X_ZWBR, {{1, 1}, {11, 1}, {13, 1}, {37, 1}, {53, 1}}},
        {K30X_K475, {{1, 1}, {11, 1}, {37, 1}, {53, 1}, {64, 1}, {71, 1}, {75, 1ull << 32}}},
        {K30X_K461, {{1, 1}, {37, 1}, {53, 1}, {64, 1}, {71, 1}, {75, 1ull << 32}}},
    };
    for (const auto& c : cases) {
        K30X_OPEN_BENCH bench(K30xDeviceOf(c.index));
        for (const uint32_t reg : {0x4004, 0x4034, 0x403C, 0x40B4, 0x40FC, 0x411C, 0x4134}) {
            bench.Set(reg, 1);
        }
        EXPECT_EQ(TotalsOf(bench.Handle), c.totals) << c.index;
    }
}

}  // namespace
