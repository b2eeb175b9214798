#include "module3/traffic/lorvex_receive.h"

#include <gtest/gtest.h>

#include "machine/parts/wire.h"
#include "module3/traffic/lorvex_traffic_fixture.h"

namespace {

uint32_t Waiting(VEK_ADAPTER_HANDLE handle) {
    uint32_t count = 999;
    EXPECT_EQ(VekGetReceiveResourceCount(handle, &count), VEK_SUCCESS);
    return count;
}

TEST(LorvexReceive, FlagsFollowTheWrittenBackDescriptor) {
    const LORVEX_TRAFFIC legacy, advanced = {.DescriptorType = 1}, first = {kLorvexV128, 1, 1};
    struct {
        const char* what;
        LORVEX_TRAFFIC how;
        uint32_t word0, status, flags;
    } const cases[] = {
        {"errors 0x01, 0x08, 0x40", legacy, 0, 0x4903, 0x223},
        {"errors 0x02, 0x04, 0x10, 0x20, 0x80", legacy, 0, 0xB603, 0xD41},
        {"not the end: only the tag", legacy, 0, 0x1234'FF09, 0x1234'0000},
        {"a tag that is not marked", legacy, 0, 0x1234'0003, 1},
        {"all errors", advanced, 0, 0xFF00'0003, 0xF63},
        {"not the end", advanced, 0x2001, 0xFF02'0001, 0},
        {"IPsec, good", advanced, 0x1000, 0x2'0003, 0x1'0001},
        {"IPsec, error 3", advanced, 0x2000, 0x1802'0003, 0x8'0601},
        {"MACsec, error 1", advanced, 0, 0x0802'0003, 0x2201},
        {"hash type 5, filter 6", advanced, 0x8065, 3, 5 << 23 | 6 << 20 | 1},
        {"a packet type is no filter", advanced, 0x0070, 3, 1},
        {"the first generation has none of these", first, 0xA065, 0x2'0003, 1},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        const LORVEX_LOOPBACK_BENCH bench(c.how);
        const LORVEX_DESCRIPTOR written =
            c.how.DescriptorType == 1 ? LORVEX_DESCRIPTOR{{c.word0, 0xABCD, c.status, 0x7777'003C}}
                                      : LORVEX_DESCRIPTOR{{0, 0, 0x7777'003C, c.status}};
        _VekLorvexWriteSlot(LorvexRxRecord(bench.Handle), 0, written);
        uint8_t bytes[2000];
        uint32_t length = sizeof bytes, flags = ~0u;
        LORVEX_DESCRIPTOR got{};
        ASSERT_EQ(VekReceiveDataAndDescriptor(bench.Handle, bytes, &length, &flags, &got),
                  VEK_SUCCESS);
        EXPECT_EQ(flags, c.flags);
        EXPECT_EQ(length, 60u);
        EXPECT_EQ(bench.Handle->LastReceiveHash, c.flags >> 23 == 5 ? 0xABCDu : 0u);
        EXPECT_TRUE(std::ranges::equal(got.Word, written.Word));
        const auto* shadow =
            static_cast<LORVEX_DESCRIPTOR*>(LorvexRxRecord(bench.Handle).receive.shadow_ring);
        EXPECT_TRUE(std::ranges::equal(shadow->Word, written.Word));
        EXPECT_EQ(ModelRegister(bench.Device, 0x1018), 0u);
    }
}

TEST(LorvexReceive, NoMoreIsCopiedThanRoomAndBufferHold) {
    for (const uint32_t revision : {0, 1}) {
        const LORVEX_LOOPBACK_BENCH bench({kLorvexV128, revision});
        VEK_ADAPTER_HANDLE handle = bench.Handle;
        handle->MaxFrameSize = 8128;
        for (int i = 0; i < 2; ++i) ASSERT_EQ(SendTestFrame(handle, TestFrame(100)), VEK_SUCCESS);
        TEST_FRAME room(20);
        uint32_t length = room.size();
        ASSERT_EQ(VekReceiveData(handle, room.data(), &length, nullptr), VEK_SUCCESS);
        EXPECT_EQ(room, TestFrame(20));
        EXPECT_EQ(VekReceiveData(handle, nullptr, nullptr, nullptr), VEK_SUCCESS);
        EXPECT_EQ(VekReceiveData(handle, nullptr, nullptr, nullptr), VEK_RESOURCE_UNAVAILABLE);
        EXPECT_EQ(VekReceiveDataOnQueue(handle, 1, nullptr, nullptr, nullptr),
                  VEK_RESOURCE_UNAVAILABLE);

        // Not inverted, which revision 0 takes as it is.
        _VekLorvexWriteSlot(LorvexRxRecord(handle), 2, {{0x1234'5000, 0, 0xFFFF, 3}});
        room.resize(length = 0x1'0000);
        ASSERT_EQ(VekReceiveData(handle, room.data(), &length, nullptr), VEK_SUCCESS);
        EXPECT_EQ(length, revision == 0 ? 16'384u : 8128u);
    }
}

TEST(LorvexReceive, CountsWhatWaitsAndLosesWhatFindsNoDescriptor) {
    for (const LORVEX_TRAFFIC& how : {LORVEX_TRAFFIC{},
                                      {kLorvexV129, 1, 1, 2},
                                      {kLorvexV128, 0, 1, 1},
                                      {kLorvexV128, 0, 0, 2}}) {
        const LORVEX_LOOPBACK_BENCH bench(how);
        ExpectFramesTravel(bench.Handle, bench.Handle, {.Frames = 40});
        for (uint32_t n = 0; n < 70; ++n) {
            ASSERT_EQ(Waiting(bench.Handle), std::min(n, 63u));
            ASSERT_EQ(SendTestFrame(bench.Handle, TestFrame(60, n)), VEK_SUCCESS);
        }
        EXPECT_EQ(ModelRegister(bench.Device, 0x3FA0), 7u);
        for (uint32_t n = 0; n < 63; ++n)
            ASSERT_EQ(ReceiveTestFrame(bench.Handle), TestFrame(60, n));
        ModelForceBits(bench.Device, 0x1010, ~0u, ~0u);
        EXPECT_EQ(Waiting(bench.Handle), 0u);
    }
}

TEST(LorvexReceive, ADamagedFrameIsMarkedOrDroppedAndCounted) {
    const LORVEX_WIRE_BENCH bench;
    for (const uint8_t store : {1, 0}) {
        ASSERT_EQ(VekSetStoreBadPacket(bench.Peer, store), VEK_SUCCESS);
        MachineCorruptFrame(bench.Device, 1, 20);
        ASSERT_EQ(SendTestFrame(bench.Handle, TestFrame(60)), VEK_SUCCESS);
        uint32_t flags = 0;
        EXPECT_EQ(ReceiveTestFrame(bench.Peer, 0, &flags).size(), store ? 60u : 0u);
        EXPECT_EQ(flags, store ? 3u : 0u);
        EXPECT_EQ(VekGetHwStatFailures(bench.Peer), store ? 1u : 2u);
    }
    const uint64_t* counters = _VekLorvexInterface(bench.Handle)->Statistics.Counters;
    ASSERT_EQ(VekGetAdapterStatisticsEx(bench.Handle, 0, 1), VEK_SUCCESS);
    EXPECT_EQ(counters[81], 0u);
    ASSERT_EQ(VekGetAdapterStatisticsEx(bench.Handle, 1, 0), VEK_SUCCESS);
    EXPECT_EQ(counters[81], 2u);
    ASSERT_EQ(VekGetAdapterStatisticsEx(bench.Peer, 0, 1), VEK_SUCCESS);
    EXPECT_EQ(_VekLorvexInterface(bench.Peer)->Statistics.Counters[80], 2u);
}

}  // namespace
