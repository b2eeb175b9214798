/*
 * Checks steering from both ends: frames are sent on a bench that hands them back, then looked for
 * in each receive queue, and register values are compared with ones worked out by hand. Most
 * settings go through the general Vek calls, so the choice of the right adapter function is tested
 * as well. Queues have to be opened before frames are sent, and registers are sometimes preset to
 * all ones to show which bits a call keeps.
 */
#include "module0/traffic/k30x_steering.h"

#include <gtest/gtest.h>

#include "machine/parts/frame.h"
#include "module0/traffic/k30x_traffic_fixture.h"

namespace {

// Larger than the queue numbers expected here, so it cannot pass for one of them.
constexpr uint32_t kNowhere = 99;

// A failed ASSERT leaves only this function, not the test that called it.
void OpenAllQueues(VEK_ADAPTER_HANDLE handle) {
    for (uint32_t queue = 0; queue < VekGetRxQueueCount(handle); ++queue) {
        ASSERT_EQ(VekSetCurrentRxQueue(handle, queue), VEK_SUCCESS);
    }
}

// EXPECT is used because ASSERT needs a function that returns void. The search stops at the first
// queue with an equal frame, so `flags` then belongs to that frame.
uint32_t QueueOf(VEK_ADAPTER_HANDLE handle, const TEST_FRAME& frame, uint32_t* flags = nullptr) {
    EXPECT_EQ(SendTestFrame(handle, frame), VEK_SUCCESS);
    for (uint32_t queue = 0; queue < VekGetRxQueueCount(handle); ++queue) {
        if (ReceiveTestFrame(handle, queue, flags) == frame) return queue;
    }
    return kNowhere;
}

// The hashes are those published for these addresses and ports.
TEST(K30xSteering, RssDealsFlowsOutByThePublishedHash) {
    for (const auto& [index, queues] :
         {std::pair{K30X_K330, 8u}, {K30X_K461, 4u}, {K30X_K462, 2u}}) {
        SCOPED_TRACE(index);
        K30X_LOOP_BENCH bench(index, 1);
        OpenAllQueues(bench.Handle);
        ASSERT_EQ(VekSetChecksumOffload(bench.Handle, VEK_CAPABILITY_RSS), VEK_SUCCESS);
        // The entry wraps to 127, and 127 % queues is the last queue: 7, 3 or 1.
        EXPECT_EQ(VekReadRetaEntry(bench.Handle, 0xFFFF), queues - 1);
        uint32_t flags = 0;
        // The low seven bits of the hash below are 0x78, or 120, which divides by 8, 4 and 2
        // alike.
        EXPECT_EQ(QueueOf(bench.Handle, K30xIpFrame(6, 50), &flags), 0u);
        EXPECT_EQ(bench.Handle->LastReceiveHash, 0x51CC'C178u);
        EXPECT_EQ(flags >> 23, 1u);
        // Here they are 0x42, or 66: queue 2 of 8 or 4 queues, but queue 0 of 2.
        EXPECT_EQ(QueueOf(bench.Handle, K30xIpFrame(17, 50), &flags), 2 % queues);
        EXPECT_EQ(bench.Handle->LastReceiveHash, 0x323E'8FC2u);
        EXPECT_EQ(flags >> 23, 2u);

        // Entering and leaving pools must bring the dealt-out table back, not leave the zeros that
        // pools use.
        for (const uint8_t on : {1, 0}) ASSERT_EQ(VekSetQuvixMode(bench.Handle, on), VEK_SUCCESS);
        EXPECT_EQ(QueueOf(bench.Handle, K30xIpFrame(17, 50)), 2 % queues);
        // The other order: hashing goes off while pools are on, and must not return when they end.
        ASSERT_EQ(VekSetQuvixMode(bench.Handle, 1), VEK_SUCCESS);
        ASSERT_EQ(VekSetChecksumOffload(bench.Handle, 0), VEK_SUCCESS);
        EXPECT_EQ(bench.Register(0x5818), 3u) << "The pools stay";
        ASSERT_EQ(VekSetQuvixMode(bench.Handle, 0), VEK_SUCCESS);
        EXPECT_EQ(QueueOf(bench.Handle, K30xIpFrame(17, 50)), 0u);
    }
}

// IPv6 addresses and ports make 36 bytes of input. The hash slides a 32-bit window along the key,
// so this input draws on all 40 key bytes, where IPv4 with ports needs just 16.
TEST(K30xSteering, TheWholeKeyIsThePublishedOne) {
    K30X_LOOP_BENCH bench(K30X_K330, 1);
    ASSERT_EQ(VekSetChecksumOffload(bench.Handle, VEK_CAPABILITY_RSS), VEK_SUCCESS);
    OpenAllQueues(bench.Handle);
    // [3ffe:2501:200:1fff::7]:2794 to [3ffe:2501:200:3::1]:1766, TCP.
    TEST_FRAME frame = TestFrame(74);
    MachinePutBig(&frame[12], 2, 0x86DD);
    // Ten words of IPv6 header and five of TCP header fill the 60 bytes after the Ethernet header.
    // 0x0AEA'06E6 holds the two ports.
    const uint32_t words[] = {0x6000'0000, 0x0014'0640, 0x3FFE'2501, 0x0200'1FFF, 0,
                              7,           0x3FFE'2501, 0x0200'0003, 0,           1,
                              0x0AEA'06E6, 0,           0,           0x5000'0000, 0};
    for (uint32_t i = 0; i < std::size(words); ++i) MachinePutBig(&frame[14 + 4 * i], 4, words[i]);
    uint32_t flags = 0;
    // 0x3D is 61, and 61 % 8 is 5.
    EXPECT_EQ(QueueOf(bench.Handle, frame, &flags), 5u);
    EXPECT_EQ(bench.Handle->LastReceiveHash, 0x4020'7D3Du);
}

TEST(K30xSteering, WithPoolsRssHasNoQueuesAndATableOfZeros) {
    K30X_OPEN_BENCH bench(K30xDeviceOf(K30X_K475));
    bench.Handle->MultipleRxQueue.Quvix = 1;
    // The nines show which outputs are written: the queue count is, the table size is not.
    uint32_t queues = 9;
    uint32_t size = 9;
    EXPECT_EQ(VekGetRssHwSpecs(bench.Handle, &queues, &size), VEK_SUCCESS);
    EXPECT_EQ(queues, 0u);
    EXPECT_EQ(size, 9u);
    // The last register of the table, preset to ones, proves that the fill runs to the end.
    bench.Set(0x5C7C, ~0u);
    EXPECT_EQ(VekSetChecksumOffload(bench.Handle, VEK_CAPABILITY_RSS), VEK_SUCCESS);
    EXPECT_EQ(bench.Register(0x5C7C), 0u);
}

TEST(K30xSteering, TupleFiltersChooseByProtocolPortAndPriority) {
    K30X_LOOP_BENCH bench(K30X_K475);
    OpenAllQueues(bench.Handle);
    // From the fourth value on: destination port, protocol index, queue, mask, priority, enabled,
    // remove.
    VEK_FIVE_TUPLE_FILTER filters[8] = {
        {0, 0, 0, 80, 0, 1, 0, 5, 1, 0, {}},
        {0, 0, 0, 80, 2, 2, 0x10, 2, 1, 0, {}},  // any protocol
        {0, 0, 0, 53, 1, 3, 0x08, 1, 1, 0, {}},  // any port
        {0, 0, 0, 0, 2, 4, 0x08, 7, 1, 0, {}},   // without a port: passed over
        {0, 0, 0, 81, 2, 5, 0, 7, 1, 1, {}},     // to be removed
        {0, 0, 0, 82, 2, 6, 0, 7, 1, 0, {}},
    };
    VEK_FIVE_TUPLE_CONFIGURATION configuration = {};
    configuration.Filters = filters;
    configuration.ClearFirst = 1;
    ASSERT_EQ(VekSetFiveTupleFilterConfiguration(bench.Handle, &configuration, 1), VEK_SUCCESS);
    // Ones in the registers of filter 0 show what a clear followed by programming keeps: the
    // reserved port bits and the top of the third register.
    for (const uint32_t reg : {0x59E0, 0x5A80, 0x5AA0}) bench.Set(reg, ~0u);
    ASSERT_EQ(VekSetChecksumOffload(bench.Handle, VEK_CAPABILITY_FIVE_TUPLE), VEK_SUCCESS);
    EXPECT_EQ(bench.Register(0x59E0), 0x0001'0106u);
    EXPECT_EQ(bench.Register(0x5A80), 0xAFFC'5000u);
    EXPECT_EQ(bench.Register(0x5AA0), 0xFFF8'1FFFu);
    // TCP to port 80 fits the first two filters and priority 5 beats 2; UDP to port 80 fits the
    // second and third, and 2 beats 1. SCTP to port 81 reaches queue 0 only if the portless filter
    // is passed over and the removed one is gone.
    const struct {
        uint8_t protocol;
        uint16_t port;
        uint32_t queue;
    } cases[] = {{6, 80, 1}, {17, 80, 2}, {17, 99, 3}, {132, 81, 0}, {132, 82, 6}, {6, 82, 0}};
    for (const auto& c : cases) {
        EXPECT_EQ(QueueOf(bench.Handle, K30xIpFrame(c.protocol, 50, c.port)), c.queue) << c.port;
    }
    constexpr uint32_t kBoth = VEK_CAPABILITY_FIVE_TUPLE | VEK_CAPABILITY_FIVE_TUPLE_OLD;
    // Moving between the old and the new flag, or having both, must not lose the filters.
    for (const uint32_t offload :
         {VEK_CAPABILITY_FIVE_TUPLE_OLD, kBoth, VEK_CAPABILITY_FIVE_TUPLE}) {
        ASSERT_EQ(VekSetChecksumOffload(bench.Handle, offload), VEK_SUCCESS);
        EXPECT_EQ(QueueOf(bench.Handle, K30xIpFrame(6, 50, 80)), 1u);
    }
    // A frame steered to a closed queue is lost rather than moved to another.
    ASSERT_EQ(VekDisableRxQueue(bench.Handle, 1), VEK_SUCCESS);
    EXPECT_EQ(QueueOf(bench.Handle, K30xIpFrame(6, 50, 80)), kNowhere);
    ASSERT_EQ(VekSetCurrentRxQueue(bench.Handle, 1), VEK_SUCCESS);
    EXPECT_EQ(QueueOf(bench.Handle, K30xIpFrame(6, 50, 80)), 1u);
    EXPECT_EQ(_VekK30xSetupTupleFilters(bench.Handle, 2), VEK_INITIALIZATION_FAILED);
    ASSERT_EQ(VekSetChecksumOffload(bench.Handle, 0), VEK_SUCCESS);
    EXPECT_EQ(QueueOf(bench.Handle, K30xIpFrame(6, 50, 80)), 0u);
}

TEST(K30xSteering, TheDefaultTupleFiltersOnlyClear) {
    K30X_OPEN_BENCH bench(K30xDeviceOf(K30X_K461));
    EXPECT_EQ(bench.Handle->FiveTuple.Filters[0].DestinationPort, 21);
    // The queue register of the last filter, 0x59E0 + 4 * 7, made to look like an enabled TCP
    // filter.
    bench.Set(0x59FC, 0x106);
    ASSERT_EQ(VekSetChecksumOffload(bench.Handle, VEK_CAPABILITY_FIVE_TUPLE), VEK_SUCCESS);
    EXPECT_EQ(bench.Register(0x59E0) | bench.Register(0x59FC), 0u);
}

TEST(K30xSteering, CongestionNoticesGoToTheirFiltersQueue) {
    TEST_FRAME notice = TestFrame(60);
    MachinePutBig(&notice[12], 2, 0x8886);
    {
        K30X_LOOP_BENCH bench(K30X_K366, 1);
        OpenAllQueues(bench.Handle);
        // Both numbers are too large on purpose: queue 25 wraps to 9, and filter 10 to 2, whose
        // register is 0x5CB8.
        ASSERT_EQ(VekSetupBcnFilter(bench.Handle, 16 + 9, 10, 0x8886, 1), VEK_SUCCESS);
        EXPECT_EQ(bench.Register(0x5CB8), 0xB409'8886u);
        EXPECT_EQ(bench.Register(0xB200), 0x8886'0001u);
        uint32_t flags = 0;
        EXPECT_EQ(QueueOf(bench.Handle, notice, &flags), 9u);
        EXPECT_EQ(flags >> 20, 2u);
        // Another EtherType is steered without the BCN bit, hence 0xA4 and not 0xB4 at the top.
        ASSERT_EQ(VekSetupBcnFilter(bench.Handle, 3, 0, 0x88B5, 1), VEK_SUCCESS);
        EXPECT_EQ(bench.Register(0x5CB0), 0xA403'88B5u);
        // Names filter 2, the one the first call wrapped to, so notices fall back to queue 0.
        ASSERT_EQ(VekSetupBcnFilter(bench.Handle, 0, 2, 0, 0), VEK_SUCCESS);
        EXPECT_EQ(QueueOf(bench.Handle, notice), 0u);
    }
    K30X_OPEN_BENCH bench(K30xDeviceOf(K30X_K330));
    EXPECT_EQ(VekSetupBcnFilter(bench.Handle, 0, 0, 0x8886, 1), VEK_NOT_IMPLEMENTED);
    EXPECT_EQ(_VekK30xEnableBcn(bench.Handle, 1), VEK_FEATURE_NOT_SUPPORTED);
}

}  // namespace
