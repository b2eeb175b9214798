#include "module3/traffic/lorvex_filters.h"

#include <gtest/gtest.h>

#include "adapter.h"
#include "machine/models/lorvex/flow_filter_model.h"
#include "machine/parts/frame.h"
#include "module3/traffic/lorvex_traffic_fixture.h"
#include "testing/log_fixture.h"

namespace {

constexpr uint8_t TCP = 0, UDP = 1, SCTP = 2, ICMP = 3;
constexpr uint32_t kQueues = 4;
constexpr uint32_t kLost = UINT32_MAX;

struct FLOW {
    uint8_t Protocol;
    uint32_t Source, Destination;
    uint16_t SourcePort, DestinationPort;
};

TEST_FRAME FrameOf(const FLOW& flow) {
    constexpr uint8_t kNumbers[] = {6, 17, 132, 1};
    TEST_FRAME frame(100);
    frame[0] = 2;
    MachinePutBig(&frame[12], 4, 0x0800'4500);
    MachinePutBig(&frame[16], 2, frame.size() - 14);
    frame[23] = kNumbers[flow.Protocol];
    MachinePutBig(&frame[26], 4, flow.Source);
    MachinePutBig(&frame[30], 4, flow.Destination);
    MachinePutBig(&frame[34], 2, flow.SourcePort);
    MachinePutBig(&frame[36], 2, flow.DestinationPort);
    frame[46] = 0x50;  // the length of a TCP header
    return frame;
}

VEK_FIVE_TUPLE_FILTER Tuple(const FLOW& flow, uint8_t queue, uint8_t mask, uint8_t priority) {
    return {flow.Source,
            flow.Destination,
            flow.SourcePort,
            flow.DestinationPort,
            flow.Protocol,
            queue,
            mask,
            priority,
            1,
            0,
            {}};
}

VEK_FLOW_FILTER Filter(const FLOW& flow, uint8_t queue, uint16_t flex = 0x0800) {
    VEK_FLOW_FILTER filter = {};
    filter.SourceAddress[3] = flow.Source;
    filter.DestinationAddress[3] = flow.Destination;
    filter.SourcePort = flow.SourcePort;
    filter.DestinationPort = flow.DestinationPort;
    filter.FlexBytes = flex;
    filter.Protocol = flow.Protocol;
    filter.Queue = queue;
    return filter;
}

struct STEERING_BENCH : LORVEX_LOOPBACK_BENCH {
    explicit STEERING_BENCH(uint16_t device = kLorvexV129)
        : LORVEX_LOOPBACK_BENCH({.Device = device, .DescriptorType = LORVEX_DESCRIPTORS_ADVANCED}) {
        OpenQueues();
    }

    void OpenQueues() {
        for (uint32_t queue = 0; queue < kQueues; ++queue) {
            EXPECT_EQ(VekSetCurrentRxQueue(Handle, queue), VEK_SUCCESS);
        }
    }

    uint32_t QueueOfFrame(const TEST_FRAME& frame) {
        EXPECT_EQ(SendTestFrame(Handle, frame), VEK_SUCCESS);
        for (uint32_t queue = 0; queue < kQueues; ++queue) {
            if (!ReceiveTestFrame(Handle, queue, &Flags).empty()) return queue;
        }
        return kLost;
    }
    uint32_t QueueOf(const FLOW& flow) { return QueueOfFrame(FrameOf(flow)); }

    // The entries behind these are neither added nor removed.
    void SetFlows(std::vector<VEK_FLOW_FILTER> filters, uint8_t perfect) {
        VEK_FLOW_FILTER idle = {};
        idle.Remove = 2;
        filters.resize(VekGetFilterCapability(Handle, VEK_FILTER_FLOW), idle);
        VEK_FLOW_FILTER_CONFIGURATION configuration = {};
        configuration.Filters = filters.data();
        configuration.PerfectMatch = perfect;
        ASSERT_EQ(VekSetFlowFilterConfiguration(Handle, &configuration, 1), VEK_SUCCESS);
        ASSERT_EQ(_VekLorvexSetupStrandelFilters(Handle, 1), VEK_SUCCESS);
    }

    uint32_t Flags = 0;
};

constexpr FLOW kWeb = {TCP, 0x0A00'0001, 0xC0A8'0102, 0x1234, 80};
constexpr FLOW kName = {UDP, 0x0A00'0002, 0xC0A8'0103, 0x4321, 53};

TEST(LorvexFilters, FiveTuplesSteerByPriorityUntilTheyAreRemoved) {
    STEERING_BENCH bench;
    VEK_FIVE_TUPLE_FILTER* filters = bench.Handle->FiveTuple.Filters;
    filters[0] = Tuple(kName, 1, 0xF, 1);  // all UDP
    filters[1] = Tuple(kWeb, 2, 0, 1);
    filters[127] = Tuple(kName, 3, 0x4, 2);  // from any port
    ASSERT_EQ(VekSetChecksumOffload(bench.Handle, VEK_CAPABILITY_FIVE_TUPLE), VEK_SUCCESS);
    StartTrafficInLoopback(bench.Handle, 1);  // the switch has reset the adapter
    LorvexEnableUnits(bench.Handle);
    bench.OpenQueues();

    EXPECT_EQ(bench.QueueOf(kWeb), 2u);
    EXPECT_EQ(bench.QueueOf({TCP, kWeb.Source, kWeb.Destination, 0x1234, 81}), 0u);
    EXPECT_EQ(bench.QueueOf({TCP, kWeb.Destination, kWeb.Source, 0x1234, 80}), 0u);
    EXPECT_EQ(bench.QueueOf({UDP, kName.Source, kName.Destination, 9, 53}), 3u);
    EXPECT_EQ(bench.QueueOf({UDP, kName.Source, kName.Destination, 0x4321, 9}), 1u);

    bench.Handle->FiveTuple.ClearFirst = 0;
    filters[127].Remove = 1;
    filters[1] = {};  // its filter stays
    ASSERT_EQ(_VekLorvexSetupTupleFilters(bench.Handle, 1), VEK_SUCCESS);
    EXPECT_EQ(bench.QueueOf(kName), 1u);
    EXPECT_EQ(bench.QueueOf(kWeb), 2u);
    constexpr uint32_t kBoth = VEK_CAPABILITY_FIVE_TUPLE | VEK_CAPABILITY_FIVE_TUPLE_OLD;
    for (const uint32_t offload :
         {VEK_CAPABILITY_FIVE_TUPLE_OLD, kBoth, VEK_CAPABILITY_FIVE_TUPLE}) {
        ASSERT_EQ(VekSetChecksumOffload(bench.Handle, offload), VEK_SUCCESS);
        EXPECT_EQ(bench.QueueOf(kName), 1u);
    }
    ASSERT_EQ(VekSetChecksumOffload(bench.Handle, 0), VEK_SUCCESS);
    EXPECT_EQ(bench.QueueOf(kName), 0u);
    EXPECT_EQ(bench.QueueOf(kWeb), 0u);
}

TEST(LorvexFilters, FlowsSteerInBothModesUntilTheyAreRemoved) {
    const FLOW stream = {SCTP, 0x0A00'0003, 0xC0A8'0104, 7, 8};
    for (const uint16_t device : {kLorvexV129, kLorvexV345}) {
        for (const uint8_t perfect : {0, 1}) {
            SCOPED_TRACE(testing::Message() << device << " perfect " << +perfect);
            STEERING_BENCH bench(device);
            std::vector filters = {Filter(kWeb, 1), Filter(stream, 3), Filter(kName, 2)};
            bench.SetFlows(filters, perfect);
            EXPECT_EQ(bench.QueueOf(kWeb), 1u);
            EXPECT_EQ(bench.QueueOf(kName), 2u);
            EXPECT_EQ(bench.QueueOf(stream), 3u);
            EXPECT_EQ(bench.QueueOf({UDP, kWeb.Source, kWeb.Destination, 0x1234, 80}), 0u);
            EXPECT_EQ(bench.QueueOf({TCP, kWeb.Source, kWeb.Destination, 0x1235, 80}), 0u);

            filters[0].Remove = filters[1].Remove = 1;
            bench.SetFlows(filters, perfect);
            EXPECT_EQ(LorvexModelFlowFilters(bench.Device).size(), 1u);
            EXPECT_EQ(bench.QueueOf(kWeb), 0u);
            EXPECT_EQ(bench.QueueOf(kName), 2u);
            ASSERT_EQ(_VekLorvexSetupStrandelFilters(bench.Handle, 0), VEK_SUCCESS);
            EXPECT_EQ(bench.QueueOf(kName), 0u);
        }
    }
}

TEST(LorvexFilters, AFullTableOfFlowsSteersEachOfThem) {
    const auto flow = [](uint32_t n) {
        return FLOW{static_cast<uint8_t>(n & 1), n + 1, n + 257, static_cast<uint16_t>(n + 257),
                    static_cast<uint16_t>(n + 1)};
    };
    std::vector<VEK_FLOW_FILTER> filters;
    for (uint32_t n = 0; n < 8191; ++n) filters.push_back(Filter(flow(n), 1 + n % 3));
    for (const uint8_t perfect : {0, 1}) {
        STEERING_BENCH bench;
        bench.SetFlows(filters, perfect);
        EXPECT_EQ(LorvexModelFlowFilters(bench.Device).size(), 8191u);
        for (uint32_t n = 0; n < 8191; n += 13) ASSERT_EQ(bench.QueueOf(flow(n)), 1 + n % 3) << n;
    }
}

TEST(LorvexFilters, AFlowInheritsNothingFromTheEntryBeforeIt) {
    STEERING_BENCH bench;
    const FLOW ping = {ICMP, 0, 0xC0A8'0105, 5, 6};
    bench.SetFlows({Filter(kName, 2), Filter(ping, 3, 0)}, 1);
    EXPECT_EQ(bench.QueueOf({ICMP, 77, ping.Destination, 0, 0}), 3u);

    std::vector filters = {Filter(ping, 3, 0), Filter(kWeb, 1)};
    filters[0].Remove = 1;
    bench.SetFlows(filters, 1);
    EXPECT_EQ(bench.QueueOf(kWeb), 1u);
    EXPECT_EQ(bench.QueueOf({TCP, 77, kWeb.Destination, 0x1234, 80}), 0u);
}

TEST(LorvexFilters, InExtendedModeTheTunnelsIdentifierSteers) {
    STEERING_BENCH bench(kLorvexV345);
    ASSERT_EQ(VekSetVxlanUdpPort(bench.Handle, 4789), VEK_SUCCESS);
    VEK_FLOW_FILTER filter = Filter({13, 0, 0, 1, 2}, 2, 0);
    filter.Mode = 0x40'0000;
    filter.ExtendedC = 0x0102'0300;
    bench.SetFlows({filter}, 1);
    TEST_FRAME frame = FrameOf({UDP, 1, 2, 3, 4789});
    EXPECT_EQ(bench.QueueOfFrame(frame), 0u);
    MachinePutBig(&frame[46], 4, filter.ExtendedC);
    EXPECT_EQ(bench.QueueOfFrame(frame), 2u);
    filter.Remove = 1;
    bench.SetFlows({filter}, 1);
    EXPECT_EQ(bench.QueueOfFrame(frame), 0u);
}

TEST(LorvexFilters, ASetUpWithoutItsTableWritesNothing) {
    LORVEX_OPEN_BENCH bench(kLorvexV129, 0);
    MachineClearLog();
    for (const auto set_up : {_VekLorvexSetupTupleFilters, _VekLorvexSetupStrandelFilters}) {
        for (const uint8_t enable : {1, 2}) {
            EXPECT_EQ(set_up(bench.Handle, enable), VEK_INITIALIZATION_FAILED);
        }
    }
    EXPECT_EQ(LoggedWrites(), REGISTER_WRITES{});
}

TEST(LorvexFilters, ACongestionNotificationNamesItsFilter) {
    STEERING_BENCH bench;
    TEST_FRAME frame = TestFrame(60);
    MachinePutBig(&frame[12], 2, 0x8886);
    MachineClearLog();
    ASSERT_EQ(VekSetupBcnFilter(bench.Handle, 128 + 3, 8 + 5, 0x8886, 1), VEK_SUCCESS);
    EXPECT_EQ(
        LoggedWrites(),
        (REGISTER_WRITES{
            {0x8B00, 0x8886'0000}, {0x4A90, 0xFF}, {0x513C, 0x9000'8886}, {0xEC14, 0x8003'0000}}));
    EXPECT_EQ(bench.QueueOfFrame(frame), 3u);
    EXPECT_EQ(bench.Flags >> 20, 5u);
    ASSERT_EQ(VekSetupBcnFilter(bench.Handle, 3, 5, 0, 0), VEK_SUCCESS);
    EXPECT_EQ(bench.QueueOfFrame(frame), 0u);
}

TEST(LorvexFilters, AnAddressIsFoundForTheQueuesOfItsPool) {
    const uint8_t address[] = {2, 0, 0, 0, 0, 9};
    const struct {
        uint16_t device;
        std::vector<uint32_t> queues;
    } cases[] = {{kLorvexV128, {5, 13}}, {kLorvexV129, {10, 11}}};
    for (const auto& c : cases) {
        LORVEX_OPEN_BENCH bench(c.device);
        ASSERT_EQ(VekResetAdapter(bench.Handle), VEK_SUCCESS);
        ASSERT_EQ(VekWriteReceiveAddressEntry(bench.Handle, address, 5), VEK_SUCCESS);
        ASSERT_EQ(VekSetQuvixMode(bench.Handle, 1), VEK_SUCCESS);
        std::vector<uint32_t> found;
        for (uint32_t queue = 0; queue < 16; ++queue) {
            if (VekFindReceiveAddress(bench.Handle, address, queue)) found.push_back(queue);
        }
        EXPECT_EQ(found, c.queues);
    }
}

}  // namespace
