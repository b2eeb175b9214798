/*
 * Runs VekSetChecksumOffload against a modelled adapter and judges it by the registers it writes,
 * the status it returns and the frames that still travel afterwards. The first tests plant or
 * switch on a mask, clear the log and compare what the next switch adds to it, so the clearing has
 * to come after all preparation. The loopback tests keep one bench open over several switches,
 * since what an earlier switch left behind is part of what they check.
 */
#include "module3/traffic/lorvex_offloads.h"

#include <gtest/gtest.h>

#include "adapter.h"
#include "module3/traffic/lorvex_traffic_fixture.h"
#include "testing/log_fixture.h"

namespace {

TEST(LorvexOffloads, EachChangeWritesWhatItNeedsAndNoMore) {
    // Success with an empty list of writes and VEK_FEATURE_NOT_SUPPORTED are different results:
    // the first is for an offload that has a switch but needs none of the logged writes, the
    // second for a change that ran no switch.
    struct {
        const char* what;
        uint32_t before, wanted;
        VEK_STATUS status;
        REGISTER_WRITES writes;
    } const cases[] = {
        {"segmentation and a checksum", 0, 0x2004, VEK_SUCCESS, {{0x4240, 0x401}, {0x4240, 0x401}}},
        {"only what is new", 0x2000, 0x20'2000, VEK_SUCCESS, {{0x4240, 1}}},
        {"FCoE", 0, 0x80'0000, VEK_SUCCESS, {{0x4240, 1}}},
        {"receive checksums", 0, 0x50, VEK_SUCCESS, {}},
        {"that of SCTP beside another", 0x10, 0x40'0010, VEK_SUCCESS, {}},
        {"traffic classes", 0, 0x10'0000, VEK_SUCCESS, {}},
        {"off, and another stays", 0x80'2005, 0x4, VEK_SUCCESS, {}},
        {"one without a switch", 0, 0x800'0000, VEK_FEATURE_NOT_SUPPORTED, {}},
        {"IPsec beside MACsec", 0x4000, 0xC000, VEK_INITIALIZATION_FAILED, {}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        const LORVEX_OPEN_BENCH bench;
        // The mask is planted without running the switches behind it, so the registers stay as the
        // opening left them and the log shows the coming change alone.
        bench.Handle->EnabledOffloads = c.before;
        MachineClearLog();
        const uint64_t start = MachineTime();
        EXPECT_EQ(VekSetChecksumOffload(bench.Handle, c.wanted), c.status);
        EXPECT_EQ(LoggedWrites(), c.writes);
        // Each expected write has to cost at least 10'000 units of machine time. The division
        // drops the rest: two writes may take from 20'000 to 29'999 units.
        EXPECT_EQ((MachineTime() - start) / 10'000, c.writes.size());
    }
}

TEST(LorvexOffloads, CoalescingMasksInterruptsFirst) {
    const LORVEX_OPEN_BENCH bench;
    // Starting values with bits set on both sides show which of them survive: 0x12 has to become
    // 0x11 and 0x82 has to become 2 in the writes below.
    ModelSetRegister(bench.Device, 0x1'2000, 0x12);
    ModelSetRegister(bench.Device, 0x2F00, 0x82);
    MachineClearLog();
    ASSERT_EQ(VekSetChecksumOffload(bench.Handle, VEK_CAPABILITY_RSC), VEK_SUCCESS);
    const REGISTER_WRITES expected = {
        {0x810, 0},       {0x888, ~0u}, {0x1'1068, 0xF'FFFF}, {0x900, 0x80}, {0x102C, 1},
        {0x1'2000, 0x11}, {0x4240, 2},  {0x2100, 0x200'0000}, {0x2F00, 2},   {0x5480, 0x110},
    };
    EXPECT_EQ(LoggedWrites(), expected);
    MachineClearLog();
    ASSERT_EQ(VekSetChecksumOffload(bench.Handle, 0), VEK_SUCCESS);
    // Switching off takes back the write to 0x102C alone; the interrupt masks and the descriptor
    // type are left as they are.
    EXPECT_EQ(LoggedWrites(), (REGISTER_WRITES{{0x102C, 0}}));
}

TEST(LorvexOffloads, EveryQueueReceivesWhileFramesAreCoalescedAndAfterwards) {
    const LORVEX_LOOPBACK_BENCH bench;
    // Selecting a queue gives it a ring and enables it. Counting down leaves queue 0 as the
    // current one.
    for (const uint32_t queue : {2, 1, 0}) {
        ASSERT_EQ(VekSetCurrentRxQueue(bench.Handle, queue), VEK_SUCCESS);
    }
    // A queue that was turned off on purpose must still be off after each switch, which the loop
    // checks.
    ASSERT_EQ(VekDisableRxQueue(bench.Handle, 2), VEK_SUCCESS);
    ASSERT_EQ(VekSetupBcnFilter(bench.Handle, 1, 0, 0, 1), VEK_SUCCESS);
    // The second round starts from what the first one left, not from a freshly opened adapter.
    for (const uint32_t offloads : {0x2'0000, 0, 0x2'0000, 0}) {
        SCOPED_TRACE(offloads);
        ASSERT_EQ(VekSetChecksumOffload(bench.Handle, offloads), VEK_SUCCESS);
        EXPECT_FALSE(VekIsQueueEnabled(bench.Handle, 2, 0));
        for (uint32_t number = 0; number < 100; ++number) {
            TEST_FRAME frame = TestFrame(100, number);
            // Odd frames carry the type that the filter above sends to queue 1, so frame 7 is
            // expected there and frame 8 in queue 0.
            if (number % 2 == 1) MachinePutBig(&frame[12], 2, 0x8886);
            ASSERT_EQ(SendTestFrame(bench.Handle, frame), VEK_SUCCESS);
            ASSERT_EQ(ReceiveTestFrame(bench.Handle, number % 2), frame);
        }
    }
}

TEST(LorvexOffloads, TheOtherSwitchesAreRunInBothDirections) {
    struct {
        uint32_t offload, reg, bits;
    } const cases[] = {
        {VEK_CAPABILITY_LINKSEC, 0x8A04, 0x3},
        {VEK_CAPABILITY_TIME_SYNC, 0x8C00, 0x10},
        {VEK_CAPABILITY_BCN, 0x4A90, 0xFF},
        {VEK_CAPABILITY_RSS, 0x5818, 0x1},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.offload);
        const LORVEX_OPEN_BENCH bench;
        ASSERT_EQ(VekSetChecksumOffload(bench.Handle, c.offload), VEK_SUCCESS);
        // One of the masked bits is enough to count as on, while off requires all of them to be
        // clear.
        EXPECT_NE(ModelRegister(bench.Device, c.reg) & c.bits, 0u);
        ASSERT_EQ(VekSetChecksumOffload(bench.Handle, 0), VEK_SUCCESS);
        EXPECT_EQ(ModelRegister(bench.Device, c.reg) & c.bits, 0u);
    }
}

TEST(LorvexOffloads, FiveTupleFiltersAreSetUpOnBothSidesOfAResetBeforeAllOthers) {
    const LORVEX_OPEN_BENCH bench;
    // RSS is on beforehand and wanted again, so it is not a change. The reset clears it all the
    // same, and it has to be run anew to be found set below.
    ASSERT_EQ(VekSetChecksumOffload(bench.Handle, VEK_CAPABILITY_RSS), VEK_SUCCESS);
    MachineClearLog();
    ASSERT_EQ(VekSetChecksumOffload(bench.Handle, VEK_CAPABILITY_FIVE_TUPLE | VEK_CAPABILITY_RSS |
                                                      VEK_CAPABILITY_LINKSEC),
              VEK_SUCCESS);
    EXPECT_EQ(ModelRegister(bench.Device, 0x5818) & 1, 1u);
    EXPECT_NE(ModelRegister(bench.Device, 0x8A04) & 3, 0u);
    const std::vector<uint64_t> order = LOG_VIEW().Writes().At({0x0, 0xE7FC}).Places();
    ASSERT_FALSE(order.empty());
    // With 0xE7FC both first and last, each write to register 0 lies between two writes of the
    // filters; the count makes sure that there is one.
    EXPECT_EQ(order.front(), 0xE7FCu);
    EXPECT_EQ(order.back(), 0xE7FCu);
    EXPECT_NE(std::ranges::count(order, 0u), 0);
}

TEST(LorvexOffloads, TrafficGoesOnWhenFiveTupleFiltersAreSwitched) {
    const LORVEX_LOOPBACK_BENCH bench;
    // Both queues get rings in both directions, and queue 0 ends up as the current one.
    for (const uint32_t queue : {1, 0}) {
        ASSERT_EQ(VekSetCurrentTxQueue(bench.Handle, queue), VEK_SUCCESS);
        ASSERT_EQ(VekSetCurrentRxQueue(bench.Handle, queue), VEK_SUCCESS);
    }
    for (const uint32_t offloads : {VEK_CAPABILITY_FIVE_TUPLE, 0u, VEK_CAPABILITY_FIVE_TUPLE}) {
        ASSERT_EQ(VekSetChecksumOffload(bench.Handle, offloads), VEK_SUCCESS);
        ExpectFramesTravel(bench.Handle, bench.Handle, {.Frames = 100});
        // Queue 1 is not the current queue, so the frames sent above do not prove that it came
        // back after a reset.
        for (const uint8_t transmit : {0, 1})
            EXPECT_TRUE(VekIsQueueEnabled(bench.Handle, 1, transmit));
    }
}

TEST(LorvexOffloads, ALaterSuccessHidesNoFailure) {
    const LORVEX_OPEN_BENCH bench;
    bench.Handle->EnabledOffloads = VEK_CAPABILITY_RX_CHECKSUM;
    // IPsec is refused beside MACsec, and its status has to outlast the success of the RSS switch.
    EXPECT_EQ(VekSetChecksumOffload(
                  bench.Handle, VEK_CAPABILITY_LINKSEC | VEK_CAPABILITY_IPSEC | VEK_CAPABILITY_RSS),
              VEK_INITIALIZATION_FAILED);
    EXPECT_EQ(ModelRegister(bench.Device, 0x5818) & 1, 1u);  // the later switch ran
}

}  // namespace
