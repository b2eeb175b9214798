/*
 * Checks the receive settings by their effect: a frame is sent in loopback and the test looks at
 * which queue it comes out of, if any. Each case builds its own bench, so no setting carries over
 * from one case to the next. The queue a case expects has to be programmed before the frame is
 * sent, or it has nowhere to land. Some cases also read registers of the device model, for
 * settings that a single frame would not show.
 */
#include "module3/traffic/lorvex_receive_setup.h"

#include <gtest/gtest.h>

#include <array>

#include "adapter.h"
#include "module3/traffic/lorvex_rss.h"
#include "module3/traffic/lorvex_traffic_fixture.h"
#include "vek/link.h"

namespace {

using ADDRESS = std::array<uint8_t, 6>;
// A first byte of 2 marks a locally administered unicast address. The two addresses differ in the
// last byte only.
constexpr ADDRESS kUnicast = {2, 0x11, 0x22, 0x33, 0x44, 0x55};
constexpr ADDRESS kOther = {2, 0x11, 0x22, 0x33, 0x44, 0x66};
constexpr int kNowhere = -1;

// Overwrites the first six bytes, which are the destination address, and leaves the rest of the
// frame alone.
TEST_FRAME To(const ADDRESS& address, TEST_FRAME frame = TestFrame(60)) {
    std::ranges::copy(address, frame.begin());
    return frame;
}

// Sends one frame and polls the queues in rising order, up to the first that returns an equal
// frame. Polling takes frames out, so a different frame that waits in an earlier queue is lost;
// the tests therefore leave nothing behind that they still need.
int QueueOf(VEK_ADAPTER_HANDLE handle, const TEST_FRAME& frame) {
    EXPECT_EQ(SendTestFrame(handle, frame), VEK_SUCCESS);
    for (uint32_t queue = 0; queue < VekGetRxQueueCount(handle); ++queue) {
        if (ReceiveTestFrame(handle, queue) == frame) return queue;
    }
    return kNowhere;
}

TEST(LorvexReceiveSetup, PromiscuousBitsAndAddressEntriesLetFramesIn) {
    const LORVEX_LOOPBACK_BENCH bench;
    VEK_ADAPTER_HANDLE handle = bench.Handle;
    // In the order of the mode bits: unicast, multicast, broadcast. That lets frame i be checked
    // against bit i of the mode.
    const TEST_FRAME frames[] = {To(kUnicast), To({1, 0, 0x5E, 0, 0, 1}), TestFrame(60)};
    // Mode 0 comes last, so that the address entries below are the only way in.
    for (const uint32_t mode : {1, 2, 4, 0}) {
        ASSERT_EQ(VekSetPromiscuousMode(handle, mode), VEK_SUCCESS);
        ASSERT_EQ(VekSetCurrentRxQueue(handle, mode), VEK_SUCCESS);  // a new one changes no filter
        for (uint32_t i = 0; i < 3; ++i)
            EXPECT_EQ(QueueOf(handle, frames[i]), mode >> i & 1 ? 0 : kNowhere);
    }
    ASSERT_EQ(VekWriteReceiveAddressEntry(handle, kUnicast.data(), 20), VEK_SUCCESS);
    EXPECT_EQ(QueueOf(handle, frames[0]), 0);
    // Overwriting the entry must also end the old match, not just add a new one.
    ASSERT_EQ(VekWriteReceiveAddressEntry(handle, ADDRESS{2}.data(), 20), VEK_SUCCESS);
    EXPECT_EQ(QueueOf(handle, frames[0]), kNowhere);

    // 128 is the first index past the entries, and a failed read must leave the caller's address
    // as it was.
    EXPECT_NE(VekWriteReceiveAddressEntry(handle, kUnicast.data(), 128), VEK_SUCCESS);
    ADDRESS untouched = kUnicast;
    EXPECT_EQ(VekReadReceiveAddress(handle, 128, untouched.data(), nullptr, nullptr),
              VEK_INVALID_PARAMETER);
    EXPECT_EQ(untouched, kUnicast);
}

TEST(LorvexReceiveSetup, AnAddressSteersToItsPoolWhilePoolsAreOn) {
    // The queue follows from the entry. On a V129, 70 modulo 64 is pool 6, which starts at queue 6
    // * 2 = 12; on a V345, 100 modulo 64 is pool 36 and queue 72. The V128 has 16 pools, so entry
    // 11 stays pool 11. Its revision 0 still steers there but reads back 0.
    struct {
        LORVEX_TRAFFIC how;
        uint32_t entry;
        uint64_t pools;
        int queue;
    } const cases[] = {
        {{kLorvexV128}, 11, 11, 11},
        {{kLorvexV128, 0}, 11, 0, 11},
        {{kLorvexV129}, 70, uint64_t{1} << 6, 12},
        {{kLorvexV345}, 100, uint64_t{1} << 36, 72},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.queue);
        const LORVEX_LOOPBACK_BENCH bench(c.how);
        VEK_ADAPTER_HANDLE handle = bench.Handle;
        ASSERT_EQ(VekSetCurrentRxQueue(handle, c.queue), VEK_SUCCESS);
        ASSERT_EQ(VekWriteReceiveAddressEntry(handle, kUnicast.data(), c.entry), VEK_SUCCESS);
        ASSERT_EQ(VekSetQuvixMode(handle, 1), VEK_SUCCESS);
        EXPECT_EQ(QueueOf(handle, To(kUnicast)), c.queue);
        // No entry holds this address. It ends in queue 0, except on revision 0 of the V128, where
        // it does not arrive.
        EXPECT_EQ(QueueOf(handle, To({2})), c.how.Revision == 0 ? kNowhere : 0);
        // 0x20 is the pool bit in the receive DMA control, which only the V128 path sets.
        EXPECT_EQ(ModelRegister(bench.Device, 0x2F00), c.how.Device == kLorvexV128 ? 0x20u : 0u);
        // An address that is written now belongs to its entry's pool, on a V128 to the first.
        const bool first = c.how.Device == kLorvexV128 && c.how.Revision != 0;
        ASSERT_EQ(VekWriteReceiveAddressEntry(handle, kOther.data(), c.entry), VEK_SUCCESS);
        EXPECT_EQ(QueueOf(handle, To(kOther)), first ? 0 : c.queue);
        // The frame must have arrived once: no further copy may wait in the pool's queue.
        EXPECT_EQ(ReceiveTestFrame(handle, c.queue), TEST_FRAME{});
        ASSERT_EQ(VekWriteReceiveAddressEntry(handle, kUnicast.data(), c.entry), VEK_SUCCESS);
        // Deals the rewritten address out again before pools go off. The frame then lands in queue
        // 0, while the entry keeps its pool, as the read below shows.
        ASSERT_EQ(VekSetQuvixMode(handle, 1), VEK_SUCCESS);
        ASSERT_EQ(VekSetQuvixMode(handle, 0), VEK_SUCCESS);
        EXPECT_EQ(QueueOf(handle, To(kUnicast)), 0);

        ADDRESS address{};
        // A value that no case expects, so that a result which was not written is noticed.
        uint64_t pools = 99;
        uint8_t valid = 0;
        ASSERT_EQ(VekReadReceiveAddress(handle, c.entry, address.data(), &pools, &valid),
                  VEK_SUCCESS);
        EXPECT_EQ(address, kUnicast);
        EXPECT_EQ(pools, c.pools);
        EXPECT_EQ(valid, 1);
        // A V128 entry that still holds a pool other than 0 is not found; writing the address
        // anew, as below, makes it so again.
        const bool found = c.how.Device != kLorvexV128 || c.pools == 0;
        EXPECT_EQ(VekFindReceiveAddress(handle, kUnicast.data(), 0), found);
        ASSERT_EQ(VekWriteReceiveAddress(handle, c.entry, kOther.data()), VEK_SUCCESS);
        EXPECT_EQ(VekFindReceiveAddress(handle, kOther.data(), 0), 1);
    }
}

// The frame is the first one of the hash's published verification suite.
TEST(LorvexReceiveSetup, TheHashSpreadsOverQueuesAlsoWithinAPool) {
    const TEST_FRAME tcp = To(kUnicast, LorvexIpFrame(MACHINE_TRANSPORT::TCP, 20));  // 0x51CCC178
    const TEST_FRAME udp = To(kUnicast, LorvexIpFrame(MACHINE_TRANSPORT::UDP, 20));  // 0x323E8FC2
    struct {
        uint32_t per_pool;
        int tcp_queue, udp_queue;
        uint32_t entry, last_split;
    } const cases[] = {{0, 8, 2, 0, 0}, {2, 10, 10, 5, 0xEAFC}, {4, 20, 22, 32 + 5, 0xEA7C}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.per_pool);
        const LORVEX_LOOPBACK_BENCH bench({.DescriptorType = 1});
        VEK_ADAPTER_HANDLE handle = bench.Handle;
        for (const int queue : {c.tcp_queue, c.udp_queue})
            ASSERT_EQ(VekSetCurrentRxQueue(handle, queue), VEK_SUCCESS);
        if (c.per_pool != 0) {
            // Must be set before pools are switched on, which reads it for the mode and the split.
            handle->MultipleRxQueue = {1, c.per_pool, 0};
            ASSERT_EQ(VekWriteReceiveAddressEntry(handle, kUnicast.data(), c.entry), VEK_SUCCESS);
            ASSERT_EQ(VekSetQuvixMode(handle, 1), VEK_SUCCESS);
            // The split of pool 15, the last of the first register bank. The next check reads the
            // last pool of all: 63 at 0xEAFC, or 31 at 0xEA7C.
            EXPECT_EQ(ModelRegister(bench.Device, 0x54BC), c.per_pool << 29);
            EXPECT_EQ(ModelRegister(bench.Device, c.last_split), c.per_pool << 29);
        }
        ASSERT_EQ(_VekLorvexSetupRss(handle, 1), VEK_SUCCESS);
        // UDP goes first, so that the hash recorded last is the one of the TCP frame.
        EXPECT_EQ(QueueOf(handle, udp), c.udp_queue);
        EXPECT_EQ(QueueOf(handle, tcp), c.tcp_queue);
        EXPECT_EQ(handle->LastReceiveHash, 0x51CC'C178u);
        // Switches off pools where there are some, and RSS otherwise. In the first case the mode
        // left behind is 1, in the second 0.
        ASSERT_EQ((c.per_pool != 0 ? VekSetQuvixMode : _VekLorvexSetupRss)(handle, 0), VEK_SUCCESS);
        EXPECT_EQ(ModelRegister(bench.Device, 0x5818) & 0xF, c.per_pool != 0 ? 1u : 0u);
        EXPECT_EQ(QueueOf(handle, tcp), 0);
    }
}

// Each case switches two ways of sorting on and then ends one. The frame's queue shows whether the
// other still works and whether the ended one left something behind.
TEST(LorvexReceiveSetup, WhatIsSwitchedOffLeavesTheOtherWaysToSort) {
    using SWITCH = VEK_STATUS (*)(VEK_ADAPTER_HANDLE, uint8_t);
    constexpr SWITCH kRss = VekSetupRss;
    constexpr SWITCH kRssOffload = [](VEK_ADAPTER_HANDLE handle, uint8_t enable) {
        return VekSetChecksumOffload(handle, enable ? VEK_CAPABILITY_RSS : 0);
    };
    constexpr SWITCH kPools = VekSetQuvixMode;
    // Sets the number of hashing queues on every call, so that switching off sees the same
    // configuration as switching on.
    constexpr SWITCH kPoolsThatHash = [](VEK_ADAPTER_HANDLE handle, uint8_t enable) {
        handle->MultipleRxQueue = {1, 4, 0};
        return VekSetQuvixMode(handle, enable);
    };
    // Ignores its argument: as the ending step it switches pools on again without hashing, in
    // place of those that hash.
    constexpr SWITCH kPoolsInTheirPlace = [](VEK_ADAPTER_HANDLE handle, uint8_t) {
        handle->MultipleRxQueue = {};
        return VekSetQuvixMode(handle, 1);
    };
    constexpr SWITCH kClasses = [](VEK_ADAPTER_HANDLE handle, uint8_t enable) {
        uint32_t classes = 0;
        return VekSetFifoSize(handle, enable, &classes);
    };
    constexpr SWITCH kFunctions = [](VEK_ADAPTER_HANDLE handle, uint8_t enable) {
        return VekEnableVirtualDevices(handle, 2, enable);
    };
    const TEST_FRAME udp = LorvexIpFrame(MACHINE_TRANSPORT::UDP, 20);  // 0x323E8FC2
    // The tag is 0x6005: priority 3 in the upper three bits and VLAN 5 in the lower twelve.
    const TEST_FRAME of_priority_3 = MachineWithTag(TestFrame(60), 3 << 13 | 5);
    // Queue 48 means that classes sort, 10 that pools do, through address entry 5, and 2 that RSS
    // does, by the low bits of the UDP hash. In the last case 10 also shows that the pool no
    // longer hashes, as pool 5 with four queues would start at 20.
    const struct {
        const char* what;
        SWITCH first, second, ended;
        TEST_FRAME frame;
        int queue;
    } cases[] = {
        {"classes after RSS", kClasses, kRss, kRss, of_priority_3, 48},
        {"classes in place of the RSS offload", kRssOffload, kClasses, kRssOffload, of_priority_3,
         48},
        {"classes after pools", kClasses, kPools, kPools, of_priority_3, 48},
        {"classes after functions", kClasses, kFunctions, kFunctions, of_priority_3, 48},
        {"pools over classes", kClasses, kPools, kClasses, To(kUnicast), 10},
        {"pools after RSS", kPools, kRss, kRss, To(kUnicast), 10},
        {"pools without functions", kPools, kPools, kFunctions, To(kUnicast), 10},
        {"RSS after classes", kRss, kClasses, kClasses, udp, 2},
        {"RSS after pools", kRss, kPools, kPools, udp, 2},
        {"RSS after pools that hash", kRss, kPoolsThatHash, kPoolsThatHash, udp, 2},
        {"pools after pools that hash", kRss, kPoolsThatHash, kPoolsInTheirPlace, To(kUnicast, udp),
         10},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        const LORVEX_LOOPBACK_BENCH bench;
        VEK_ADAPTER_HANDLE handle = bench.Handle;
        // Written before the switches, so that switching pools on deals this entry to pool 5.
        ASSERT_EQ(VekWriteReceiveAddressEntry(handle, kUnicast.data(), 5), VEK_SUCCESS);
        ASSERT_EQ(c.first(handle, 1), VEK_SUCCESS);
        ASSERT_EQ(c.second(handle, 1), VEK_SUCCESS);
        ASSERT_EQ(c.ended(handle, 0), VEK_SUCCESS);
        ASSERT_EQ(VekSetCurrentRxQueue(handle, c.queue), VEK_SUCCESS);
        LorvexEnableUnits(handle);
        EXPECT_EQ(QueueOf(handle, c.frame), c.queue);
    }
}

TEST(LorvexReceiveSetup, TheVlanFilterDropsSomeTagsAndStripsTheOthers) {
    for (const LORVEX_TRAFFIC& how : {LORVEX_TRAFFIC{kLorvexV128, 0}, {kLorvexV129}}) {
        const LORVEX_LOOPBACK_BENCH bench(how);
        VEK_ADAPTER_HANDLE handle = bench.Handle;
        const TEST_FRAME frame = TestFrame(80);
        // Returns nothing, as ASSERT_EQ needs; a failure in it ends the lambda, not the test. The
        // tag travels in the upper half of the flags.
        const auto send = [&](uint32_t tag) {
            uint32_t flags = tag << 16 | 5;
            ASSERT_EQ(VekTransmitData(handle, frame.data(), frame.size(), &flags), VEK_SUCCESS);
        };
        ASSERT_EQ(VekSetVlanFilter(handle, 1), VEK_SUCCESS);
        // VLAN 40 lies in the blocked range 32 to 63. 0xA064 is VLAN 100 with priority 5, which
        // must not disturb the lookup. 4064 and 4065 sit on either side of the rule for even and
        // odd numbers.
        for (const auto& [tag, passes] :
             {std::pair{40u, false}, {0xA064u, true}, {4064u, false}, {4065u, true}}) {
            SCOPED_TRACE(tag);
            EXPECT_EQ(VekIsVlanEnabled(handle, tag), passes);
            send(tag);
            uint32_t flags = 0;
            EXPECT_EQ(ReceiveTestFrame(handle, 0, &flags), passes ? frame : TEST_FRAME{});
            // A frame that passes comes without its tag, which is in the flags next to the end of
            // packet bit; a dropped one leaves the flags 0.
            EXPECT_EQ(flags, passes ? tag << 16 | 1 : 0);
        }
        // The filter has to outlive a stop and a new start: VLAN 100 still arrives stripped.
        ASSERT_EQ(VekStopAdapter(handle), VEK_SUCCESS);
        StartTrafficInLoopback(handle, VEK_LOOPBACK_MAC);
        ASSERT_EQ(VekSetTransmitUnit(handle, 1), VEK_SUCCESS);
        ASSERT_EQ(VekSetReceiveUnit(handle, 1), VEK_SUCCESS);
        send(100);
        EXPECT_EQ(ReceiveTestFrame(handle), frame);
        ASSERT_EQ(VekSetVlanFilter(handle, 0), VEK_SUCCESS);
        EXPECT_FALSE(VekIsVlanEnabled(handle, 100));
        // VLAN 40 was dropped before. With the filter off it arrives, and the tag stays in the
        // frame.
        send(40);
        EXPECT_EQ(ReceiveTestFrame(handle), MachineWithTag(frame, 40));
    }
}

}  // namespace
