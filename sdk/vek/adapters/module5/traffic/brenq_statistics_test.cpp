#include "module5/traffic/brenq_statistics.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>

#include "adapter.h"
#include "machine/parts/wire.h"
#include "module5/brenq_adapter.h"
#include "module5/traffic/brenq_traffic_fixture.h"

namespace {

using RECORD = std::array<uint64_t, 102>;

RECORD StatisticsOf(VEK_ADAPTER_HANDLE handle) {
    RECORD record{};
    EXPECT_EQ(VekGetAdapterStatistics(handle, record.data(), sizeof record), VEK_SUCCESS);
    return record;
}

TEST(BrenqStatistics, BothEndsCountTheFramesSinceTheClearing) {
    BRENQ_PAIR_BENCH bench;
    TEST_FRAME frame = TestFrame(96);
    ASSERT_EQ(SendTestFrame(bench.Handle, frame), VEK_SUCCESS);
    ASSERT_EQ(VekClearAdapterStatistics(bench.Handle), VEK_SUCCESS);
    ASSERT_EQ(VekClearAdapterStatistics(bench.Peer), VEK_SUCCESS);
    for (const uint8_t first : {0xFF, 1, 1, 2, 2, 2}) {
        frame[0] = first;
        ASSERT_EQ(SendTestFrame(bench.Handle, frame), VEK_SUCCESS);
    }
    const auto traffic_at = [](uint32_t port, uint32_t vsi) {
        RECORD record{};
        for (const uint32_t at : {port, vsi})
            std::ranges::copy(std::array{600, 3, 2, 1}, &record[at]);
        return record;
    };
    EXPECT_EQ(StatisticsOf(bench.Handle), traffic_at(6, 96));

    const uint64_t* kept = _VekBrenqInterface(bench.Peer)->Statistics;
    ASSERT_EQ(VekGetAdapterStatisticsEx(bench.Peer, 1, 0), VEK_SUCCESS);
    EXPECT_EQ(kept[0], 0u);
    ASSERT_EQ(VekGetAdapterStatisticsEx(bench.Peer, 0, 1), VEK_SUCCESS);
    EXPECT_EQ(kept[0], 600u);
    EXPECT_EQ(StatisticsOf(bench.Peer), traffic_at(0, 90));

    const TEST_FRAME without_check_sequence = TestFrame(100);
    MachineInjectFrame(bench.PeerDevice, without_check_sequence);
    EXPECT_EQ(VekGetHwStatFailures(bench.Peer), 1u);
    EXPECT_EQ(VekGetAdapterStatistics(bench.Peer, frame.data(), 815), VEK_NOT_ENOUGH_SPACE);
}

TEST(BrenqStatistics, CountersAreThoseOfTheOwnPortAndVsiAndSurviveAWrap) {
    const struct {
        uint32_t index, offset;
        bool pair;
    } cases[] = {
        {3, 0x3005E8, true},   {10, 0x348008, false}, {13, 0x300088, false},  {17, 0x300048, false},
        {28, 0x300268, false}, {38, 0x3009A8, false}, {62, 0x300468, false},  {67, 0x300508, true},
        {80, 0x300748, true},  {93, 0x36DA00, true},  {101, 0x344100, false},
    };
    BRENQ_BENCH bench;
    MACHINE_DEVICE* device = MachineDevice("0:3:0.1");  // port 1, VSI 64
    ASSERT_EQ(OpenFunction(device, kTrafficFlags, &bench.Handle), VEK_SUCCESS);
    for (const auto& c : cases) ModelSetRegister(device, c.offset, 0xFFFF'FFFE);
    ASSERT_EQ(VekClearAdapterStatistics(bench.Handle), VEK_SUCCESS);
    RECORD expected{};
    for (const auto& c : cases) {
        ModelSetRegister(device, c.offset, c.index);
        ModelSetRegister(device, c.offset + 4, 2);
        expected[c.index] = c.index + 2 + (c.pair ? uint64_t{1} << 32 : 0);
    }
    EXPECT_EQ(StatisticsOf(bench.Handle), expected);
    EXPECT_EQ(VekGetHwStatFailures(bench.Handle), 15u);
}

}  // namespace
