#include "module0/traffic/k30x_filters.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>

#include "machine/parts/frame.h"
#include "module0/traffic/k30x_traffic_fixture.h"

namespace {

using ADDRESS = std::array<uint8_t, 6>;

TEST_FRAME FrameTo(const ADDRESS& address) {
    TEST_FRAME frame = TestFrame(200);
    std::ranges::copy(address, frame.begin());
    return frame;
}

bool Arrives(VEK_ADAPTER_HANDLE handle, const TEST_FRAME& frame, uint32_t queue = 0) {
    EXPECT_EQ(SendTestFrame(handle, frame), VEK_SUCCESS);
    return ReceiveTestFrame(handle, queue) == frame;
}

TEST(K30xFilters, EachPromiscuousBitOpensItsKindOfAddress) {
    K30X_LOOP_BENCH bench(K30X_K305);
    for (const uint32_t mode : {0, 1, 4, 2}) {
        ASSERT_EQ(VekSetPromiscuousMode(bench.Handle, mode), VEK_SUCCESS);
        EXPECT_EQ(Arrives(bench.Handle, FrameTo({2, 1, 2, 3, 4, 5})), mode == 1);
        EXPECT_EQ(Arrives(bench.Handle, FrameTo({3, 1, 2, 3, 4, 5})), mode == 2);
        EXPECT_EQ(Arrives(bench.Handle, TestFrame(60)), mode >= 2);  // a multicast too
    }
}

TEST(K30xFilters, AWrittenAddressIsReceivedReadAndFound) {
    const struct {
        VEK_MAC_TYPE index;
        uint32_t last, count;
    } cases[] = {{K30X_K302, 7, 15}, {K30X_K365, 7, 16}, {K30X_K366, 23, 24}, {K30X_K475, 23, 32}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.index);
        K30X_LOOP_BENCH bench(c.index);
        const ADDRESS address = {2, 1, 2, 3, 4, 5};
        ASSERT_EQ(VekSetPromiscuousMode(bench.Handle, 0), VEK_SUCCESS);
        EXPECT_EQ(VekWriteReceiveAddress(bench.Handle, c.last + 1, address.data()),
                  VEK_INVALID_PARAMETER);
        EXPECT_EQ(VekFindReceiveAddress(bench.Handle, address.data(), 0), 0);
        EXPECT_EQ(VekWriteReceiveAddress(bench.Handle, c.last, address.data()), VEK_SUCCESS);
        EXPECT_EQ(VekFindReceiveAddress(bench.Handle, address.data(), 0), 1);
        EXPECT_TRUE(Arrives(bench.Handle, FrameTo(address)));

        ASSERT_EQ(VekGetReceiveAddressCount(bench.Handle), c.count);
        ADDRESS read = {};
        for (const uint32_t entry : {c.last, c.count}) {
            EXPECT_EQ(VekReadReceiveAddress(bench.Handle, entry, read.data(), nullptr, nullptr),
                      VEK_INVALID_PARAMETER);
            EXPECT_EQ(read, address);
        }
    }
}

TEST(K30xFilters, PoolsGetTheFramesOfTheirAddresses) {
    for (const auto& [index, expected_pools] :
         {std::pair{K30X_QXV10, 2u}, {K30X_K365, 4u}, {K30X_K366, 8u}, {K30X_K475, 8u}}) {
        SCOPED_TRACE(index);
        K30X_WIRE_BENCH bench(index);
        uint32_t pools = 0;
        ASSERT_EQ(VekGetQueueLimits(bench.Peer, &pools, nullptr, nullptr), VEK_SUCCESS);
        ASSERT_EQ(pools, expected_pools);
        const uint32_t entries = VekGetReceiveAddressCount(bench.Peer);
        for (uint8_t n = 0; n < entries; ++n) {
            ASSERT_EQ(VekWriteReceiveAddressEntry(bench.Peer, ADDRESS{2, 0, n}.data(), n),
                      VEK_SUCCESS);
            ASSERT_EQ(VekSetCurrentRxQueue(bench.Peer, n % pools), VEK_SUCCESS);
        }
        for (const uint8_t on : {1, 0}) {
            ASSERT_EQ(VekSetQuvixMode(bench.Peer, on), VEK_SUCCESS);
            if (on) {
                ASSERT_EQ(VekSetReceiveUnit(bench.Peer, 0), VEK_SUCCESS);
                ASSERT_EQ(VekSetReceiveUnit(bench.Peer, 1), VEK_SUCCESS);
            }
            ASSERT_EQ(SendTestFrame(bench.Handle, TestFrame(60)), VEK_SUCCESS);
            EXPECT_EQ(ReceiveTestFrame(bench.Peer).empty(), on && index >= K30X_K366);
            for (uint8_t n = 0; n < entries; ++n) {
                ADDRESS address = {};
                uint64_t pool = 99;
                (void)VekReadReceiveAddress(bench.Peer, n, address.data(), &pool, nullptr);
                EXPECT_EQ(pool, n % pools);
                ASSERT_EQ(SendTestFrame(bench.Handle, FrameTo(address)), VEK_SUCCESS);
                EXPECT_EQ(ReceiveTestFrame(bench.Peer, on ? n % pools : 0), FrameTo({2, 0, n}));
            }
        }
        EXPECT_EQ(VekFindReceiveAddress(bench.Peer, ADDRESS{2, 0, 1}.data(), 1), 1);
        EXPECT_EQ(VekFindReceiveAddress(bench.Peer, ADDRESS{2, 0, 1}.data(), 2), 0);
    }
}

TEST(K30xFilters, TagsAreInsertedFilteredAndTakenOff) {
    for (const VEK_MAC_TYPE index : {K30X_K302, K30X_K304, K30X_QXV9, K30X_K461}) {
        SCOPED_TRACE(index);
        K30X_WIRE_BENCH bench(index);
        const TEST_FRAME frame = TestFrame(100);
        ASSERT_EQ(VekSetVlanFilter(bench.Handle, 1), VEK_SUCCESS);
        ASSERT_EQ(VekSetVlanFilter(bench.Peer, 1), VEK_SUCCESS);
        for (const uint32_t vlan : {5, 32, 63, 64, 4064, 4065}) {
            const bool passes = index == K30X_QXV9 || vlan == 5 || vlan == 64 || vlan == 4065;
            EXPECT_EQ(VekIsVlanEnabled(bench.Peer, vlan), passes) << vlan;
            uint32_t flags = vlan << 16 | 5;
            ASSERT_EQ(VekTransmitData(bench.Handle, frame.data(), 100, &flags), VEK_SUCCESS);
            flags = 0;
            EXPECT_EQ(ReceiveTestFrame(bench.Peer, 0, &flags), passes ? frame : TEST_FRAME{});
            EXPECT_EQ(flags, passes ? vlan << 16 | 1 : 0);
        }
        ASSERT_EQ(VekSetVlanFilter(bench.Peer, 0), VEK_SUCCESS);
        EXPECT_EQ(VekIsVlanEnabled(bench.Peer, 64), index == K30X_QXV9);
        const TEST_FRAME tagged = MachineWithTag(frame, 40);
        ASSERT_EQ(SendTestFrame(bench.Handle, tagged), VEK_SUCCESS);
        EXPECT_EQ(ReceiveTestFrame(bench.Peer), tagged);
    }
}

TEST(K30xFilters, WakeUpCausesAreKeptUntilCleared) {
    K30X_LOOP_BENCH bench(K30X_K475);
    ADDRESS own = {};
    ASSERT_EQ(VekReadAdapterMacAddress(bench.Handle, own.data()), VEK_SUCCESS);
    TEST_FRAME magic = FrameTo(own);
    std::fill_n(&magic[20], 6, 0xFF);
    for (uint32_t i = 0; i < 16; ++i) std::ranges::copy(own, &magic[26 + 6 * i]);

    ASSERT_EQ(VekSetWakeUpFilter(bench.Handle, 0xF'00FF), VEK_SUCCESS);
    for (const auto& [frame, causes] : {std::pair{magic, 0x6u}, {TestFrame(60), 0x10u}}) {
        ASSERT_EQ(VekClearWakeUpStatus(bench.Handle), VEK_SUCCESS);
        EXPECT_TRUE(Arrives(bench.Handle, frame));
        uint32_t status = 0;
        EXPECT_EQ(VekGetWakeUpStatus(bench.Handle, &status), VEK_SUCCESS);
        EXPECT_EQ(status, causes);
    }
}

}  // namespace
