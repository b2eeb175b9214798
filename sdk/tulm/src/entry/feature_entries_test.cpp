#include "tulm/feature_entries.h"

#include <gtest/gtest.h>

#include "adapters/adapter_fixture.h"
#include "entry/test_frame.h"

namespace {

TEST(FeatureTests, RunOnePassForEveryKindOfPacketThatTheyCanTest) {
    const struct {
        TULM_LINK_TEST* run;
        uint32_t capabilities;
        VEK_STATUS status;
        std::vector<uint32_t> offloads;
        uint64_t packets = 0;
    } cases[] = {
        {TulmTestTxChecksumOffload,
         0x7000'0000,
         VEK_SUCCESS,
         {0x1, 0x1000'0000, 0x2000'0000, 0x4000'0000},
         3500},
        {TulmTestTxChecksumOffload, 0x5000'0000, VEK_SUCCESS, {0x1}, 15000},
        {TulmTestRxChecksumOffload,
         0x7000'0000,
         VEK_SUCCESS,
         {0x10, 0x1000'0000, 0x2000'0000, 0x4000'0000},
         3500},
        {TulmTestSctpRxCrcOffload, 0x5040'0000, VEK_SUCCESS, {0x40'0000, 0x1040'0000, 0x4040'0000}},
        {TulmTestSctpTxCrcOffload, 0x3020'0000, VEK_SUCCESS, {0x20'0000}},
        {TulmTestSctpTxCrcOffload, 0x7040'0000, VEK_NOT_IMPLEMENTED, {}},
        {TulmTestRssOffload, 0x2100'0000, VEK_SUCCESS, {0x100'0000, 0x2100'0000}},
        {TulmTestRssOffload, 0x7000'0000, TULM_TEST_NOT_SUPPORTED, {}},
        {TulmTestFiveTupleFilterOffload, 0x4'0000, VEK_SUCCESS, {0x400'0000}},
        {TulmTestFiveTupleFilterOffload, 0, TULM_TEST_NOT_SUPPORTED, {}},
        {TulmTestIpSecWithTso, 0x8000, TULM_TEST_NOT_SUPPORTED, {}},
    };
    WATCHED_ADAPTER watched;
    Watch<&SLOTS::TestTxChecksumOffload>();
    Watch<&SLOTS::TestRxChecksumOffload>();
    Watch<&SLOTS::TestSctpTxCrcOffload>();
    Watch<&SLOTS::TestSctpRxCrcOffload>();
    Watch<&SLOTS::TestRssOffload>();
    Watch<&SLOTS::TestFiveTupleFilters>();
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        watched.Adapter->VekHandle->Capabilities = c.capabilities;
        watched.Parameters.clear();
        TULM_STOP_WORD stop = 0;
        EXPECT_EQ(c.run(watched.Adapter, nullptr, &stop), c.status);
        std::vector<uint32_t> offloads;
        for (const auto& parameters : watched.Parameters) {
            offloads.push_back(parameters.EnableOffloads);
            EXPECT_EQ(parameters.PacketsToSend, c.packets);
        }
        EXPECT_EQ(offloads, c.offloads);
    }
}

TEST(FeatureTests, AFailingOrStoppedPassIsTheLastAndTheOffloadsComeBack) {
    WATCHED_ADAPTER watched;
    const VEK_ADAPTER_HANDLE handle = watched.Adapter->VekHandle;
    handle->Capabilities = ~0u;
    handle->EnabledOffloads = VEK_CAPABILITY_RSS;
    Watch<&SLOTS::TestTxChecksumOffload>();
    watched.Answer = [&] {
        handle->EnabledOffloads = watched.Parameters.back().EnableOffloads;
        return watched.Parameters.size() == 2 ? TULM_PACKET_NOT_RECEIVED : VEK_SUCCESS;
    };
    EXPECT_EQ(TulmTestTxChecksumOffload(watched.Adapter, nullptr, nullptr),
              TULM_PACKET_NOT_RECEIVED);
    EXPECT_EQ(watched.TakeCalls(), "test test offloads(1000000)");

    TULM_STOP_WORD stop = 0;
    watched.Answer = [&] {
        stop = TULM_STOP;
        return VEK_SUCCESS;
    };
    EXPECT_EQ(TulmTestTxChecksumOffload(watched.Adapter, nullptr, &stop), VEK_SUCCESS);
    EXPECT_EQ(watched.TakeCalls(), "test");
}

TEST(FeatureTests, PacketsFitTheAdapterAndReachIt) {
    const struct {
        TULM_LINK_TEST* run;
        void (*watch)();
        uint32_t max_size;
        uint64_t format;
        bool broadcast;
        uint32_t loopback;
    } cases[] = {
        {TulmTestVlan, Watch<&SLOTS::TestVlan>, kWatchedFrameSize - 4, 0xFFFF'FFFF'FF02'0001, false,
         0},
        {TulmTestRxChecksumOffload, Watch<&SLOTS::TestRxChecksumOffload>, kWatchedFrameSize,
         0xFFFF'FFFF'FF2F'0001, false, 0},
        {TulmTestSctpRxCrcOffload, Watch<&SLOTS::TestSctpRxCrcOffload>, 1008, 0, true, 0},
        {TulmTestFcoeTxRxFeatures, Watch<&SLOTS::TestFcoeTxRxFeatures>, 1008, 0, true, 0},
        {TulmTestVxlanFiltering, Watch<&SLOTS::TestVxlanFiltering>, kWatchedFrameSize, 0, true, 0},
        {TulmTestVxlanOffload, Watch<&SLOTS::TestVxlanOffload>, kWatchedFrameSize, 0, false, 0},
        {TulmTestRscOffload, Watch<&SLOTS::TestRscOffload>, 0, 0xFFFF'FFFF'FF06'0001, false,
         TULM_LOOPBACK_MAC},
    };
    WATCHED_ADAPTER watched;
    watched.Adapter->VekHandle->Capabilities = ~0u;
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        c.watch();
        TULM_STOP_WORD stop = 0;
        ASSERT_EQ(c.run(watched.Adapter, nullptr, &stop), VEK_SUCCESS);
        EXPECT_EQ(watched.Parameters.back().MaxRandomPacketSize, c.max_size);
        EXPECT_EQ(watched.Parameters.back().PacketFormat, c.format);
        EXPECT_EQ(watched.Parameters.back().AcceptBroadcastPackets, c.broadcast);
        EXPECT_EQ(watched.Settings.LoopbackMode, c.loopback);
    }
}

TEST(BcnRx, TestsEveryFilterInLoopbackAndReportsTheFirstFailure) {
    WATCHED_ADAPTER watched;
    watched.AdapterSettings.LoopbackMode = TULM_LOOPBACK_EXTERNAL;
    Watch<&SLOTS::TestBcnRx>();
    const auto perform = [&](uint32_t test) {
        return TulmPerformDiagnosticTest(watched.Adapter, nullptr, 0, test, nullptr, nullptr,
                                         nullptr);
    };
    EXPECT_EQ(perform(TULM_TEST_BCN_RX_SHORT), VEK_SUCCESS);
    EXPECT_TRUE(watched.TakeCalls().ends_with("link(1) TEST(4) link(4) stop"));

    watched.Parameters.clear();
    watched.Answer = [&] {
        if (watched.Parameters.size() == 2) return TULM_PACKET_NOT_RECEIVED;
        return watched.Parameters.size() == 5 ? VEK_NO_LINK : VEK_SUCCESS;
    };
    EXPECT_EQ(perform(TULM_TEST_BCN_RX), TULM_PACKET_NOT_RECEIVED);
    EXPECT_EQ(watched.Parameters.size(), 8u);
}

TEST(Generators, AssociationsGrowAndShrinkWithinTheCapacity) {
    WATCHED_ADAPTER watched;
    watched.Adapter->VekHandle->Table.GetMaxIpSecSaCount = [](auto) { return 8u; };
    std::vector<VEK_IPSEC_ASSOCIATION> rows(8);
    VEK_IPSEC_CONFIGURATION configuration{};
    configuration.Associations = rows.data();
    const auto generate = [&](uint16_t count) {
        configuration.Count = count;
        EXPECT_EQ(TulmGenerateIpSecAssociations(watched.Adapter, &configuration), VEK_SUCCESS);
    };
    generate(2);
    const uint32_t key = rows[1].Key[0];
    generate(1000);
    EXPECT_EQ(configuration.Count, 8);
    EXPECT_EQ(rows[1].Key[0], key);
    for (uint32_t i = 0; i < rows.size(); ++i) {
        EXPECT_EQ(rows[i].Mode, i % 3);
        EXPECT_EQ(rows[i].Sequence, i);
        EXPECT_LT(rows[i].Address[3], 128u);
    }
    generate(5);
    EXPECT_EQ(rows[4].Sequence, 4u);
    EXPECT_EQ(rows[5].Sequence, 0u);
    EXPECT_EQ(watched.Adapter->VekHandle->IpSec.Count, 5);
}

TEST(Generators, TheFirstCallAllocatesTheFiltersAndTheSecondFillsThem) {
    WATCHED_ADAPTER watched;
    const VEK_ADAPTER_HANDLE handle = watched.Adapter->VekHandle;
    handle->Table.GetFilterCapability = [](auto, auto) { return 40u; };
    handle->Table.GetRxQueueCount = [](auto) { return 4u; };
    VEK_FIVE_TUPLE_CONFIGURATION configuration{};
    configuration.Count = 200;
    MachineFail(MACHINE_ALLOCATION, 1);
    EXPECT_EQ(TulmGenerateFiveTupleFilters(watched.Adapter, &configuration), VEK_ALLOCATION_FAILED);
    ASSERT_EQ(TulmGenerateFiveTupleFilters(watched.Adapter, &configuration), VEK_SUCCESS);
    EXPECT_EQ(configuration.Filters[0].QueueEnabled, 0);

    ASSERT_EQ(TulmGenerateFiveTupleFilters(watched.Adapter, &configuration), VEK_SUCCESS);
    ASSERT_EQ(handle->FiveTuple.Count, 40);
    const VEK_FIVE_TUPLE_FILTER& row = handle->FiveTuple.Filters[38];
    EXPECT_EQ((std::vector<int>{row.Protocol, row.Queue, row.Mask, row.Priority, row.QueueEnabled}),
              (std::vector{2, 2, 7, 4, 1}));
    VekFreeMemory(configuration.Filters);
}

}  // namespace
