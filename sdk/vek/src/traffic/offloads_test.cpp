#include <gtest/gtest.h>

#include <vector>

#include "testing/empty_adapter_fixture.h"
#include "traffic/offload_defaults.h"

namespace {

using PAIRS = std::vector<std::pair<uint32_t, uint32_t>>;

uint32_t table_size;
uint32_t family_calls;

struct ADAPTER_WITH_TABLES : EMPTY_ADAPTER {
    ADAPTER_WITH_TABLES() {
        table_size = 4;
        Table.GetFilterCapability = [](VEK_ADAPTER_HANDLE, uint32_t) { return table_size; };
        Table.GetMaxIpSecSaCount = [](VEK_ADAPTER_HANDLE) { return table_size; };
    }
};

TEST(Offloads, OnlyANewMaskWithinTheCapabilitiesReachesTheFamily) {
    EMPTY_ADAPTER adapter;
    adapter.Handle->Capabilities = 0xD | VEK_CAPABILITY_TRAFFIC_CLASSES;
    adapter.Table.SetChecksumOffload = [](VEK_ADAPTER_HANDLE, uint32_t mask) {
        ++family_calls;
        return mask == 0x8 ? VEK_TIMEOUT : VEK_SUCCESS;
    };
    const struct {
        uint32_t mask;
        VEK_STATUS status;
        uint32_t calls, enabled;
    } steps[] = {
        {0x5, VEK_SUCCESS, 1, 0x5},
        {0x5, VEK_SUCCESS, 0, 0x5},
        {0x7, VEK_INVALID_PARAMETER, 0, 0x5},
        {0x8, VEK_TIMEOUT, 1, 0},
    };
    for (const auto& step : steps) {
        family_calls = 0;
        EXPECT_EQ(VekSetChecksumOffload(adapter.Handle, step.mask), step.status);
        EXPECT_EQ(family_calls, step.calls);
        EXPECT_EQ(VekGetEnabledOffloads(adapter.Handle), step.enabled);
    }

    adapter.Table.SetFifoSize = [](auto...) { return VEK_SUCCESS; };
    uint32_t classes = 0;
    EXPECT_EQ(VekSetFifoSize(adapter.Handle, 1, &classes), VEK_SUCCESS);
    EXPECT_TRUE(VekIsOffloadEnabled(adapter.Handle, VEK_CAPABILITY_TRAFFIC_CLASSES));
    EXPECT_FALSE(VekIsOffloadEnabled(adapter.Handle, VEK_CAPABILITY_TRAFFIC_CLASSES | 1));

    adapter.Table.SetupRss = [](auto...) { return VEK_SUCCESS; };
    adapter.Handle->EnabledOffloads = VEK_CAPABILITY_RSS | 1;
    EXPECT_EQ(VekSetupRss(adapter.Handle, 0), VEK_SUCCESS);
    EXPECT_EQ(VekGetEnabledOffloads(adapter.Handle), 1u);
}

TEST(FiveTupleFilters, GeneratedOnesAvoidTheCallersNumbers) {
    const PAIRS all = {{31, 37},   {67, 71},   {101, 103}, {133, 137}, {167, 169}, {199, 203},
                       {233, 239}, {269, 241}, {271, 277}, {307, 311}, {341, 343}};
    for (const bool first_is_taken : {false, true}) {
        ADAPTER_WITH_TABLES adapter;
        adapter.Handle->MacType = first_is_taken ? 64 : 63;
        VEK_FIVE_TUPLE_FILTER filters[4] = {};
        filters[3].SourcePort = first_is_taken ? 31 : 37;
        VEK_FIVE_TUPLE_CONFIGURATION given = {}, stored = {};
        given.Filters = filters;
        ASSERT_EQ(VekSetFiveTupleFilterConfiguration(adapter.Handle, &given, 1), VEK_SUCCESS);
        ASSERT_EQ(VekGetFiveTupleFilterConfiguration(adapter.Handle, &stored), VEK_SUCCESS);
        EXPECT_EQ(stored.Filters, nullptr);
        for (uint32_t i = 0; i < 10; ++i) {
            const VEK_FIVE_TUPLE_FILTER& filter = stored.Generated[i];
            const auto [source, destination] = all[i + first_is_taken];
            EXPECT_EQ(std::tie(filter.SourceAddress, filter.SourcePort, filter.DestinationAddress,
                               filter.DestinationPort),
                      std::tie(source, source, destination, destination));
            EXPECT_EQ(filter.Protocol, first_is_taken ? 0 : i % 3);
        }
    }
}

TEST(FlowFilters, NeedATableFirstAndNeverOutgrowIt) {
    ADAPTER_WITH_TABLES adapter;
    std::vector<VEK_FLOW_FILTER> filters(8), copy(8);
    filters[3].DestinationAddress[0] = 37;
    filters[4].Queue = 9;
    VEK_FLOW_FILTER_CONFIGURATION given = {}, stored = {};
    EXPECT_EQ(VekSetFlowFilterConfiguration(adapter.Handle, &given, 0), VEK_ALLOCATION_FAILED);
    EXPECT_EQ(VekSetFlowFilterConfiguration(adapter.Handle, &given, 1), VEK_INVALID_PARAMETER);

    table_size = 8;
    given.Filters = filters.data();
    stored.Filters = copy.data();
    ASSERT_EQ(VekSetFlowFilterConfiguration(adapter.Handle, &given, 1), VEK_SUCCESS);
    ASSERT_EQ(VekGetFlowFilterConfiguration(adapter.Handle, &stored), VEK_SUCCESS);
    EXPECT_EQ(copy[3].DestinationAddress[0], 37u);
    EXPECT_EQ(copy[4].Queue, 0);
    const VEK_FLOW_FILTER& second = stored.Generated[1];
    EXPECT_EQ(std::tuple(second.VlanId, second.SourceAddress[3], second.DestinationPort,
                         second.FlexBytes, second.Protocol),
              std::tuple(1, 101u, 103, 0x0800, 1));
}

TEST(IpSec, TheCurrentAssociationIsAlwaysOneOfTheTable) {
    ADAPTER_WITH_TABLES adapter;
    VEK_IPSEC_ASSOCIATION entry = {};
    EXPECT_EQ(VekSetCurrentIpSecSa(adapter.Handle, 0, &entry), VEK_INVALID_PARAMETER);
    ASSERT_EQ(_VekInitializeIpSecConfiguration(adapter.Handle), VEK_SUCCESS);
    EXPECT_EQ(VekGetCurrentIpSecSa(adapter.Handle, &entry), 0);
    EXPECT_EQ(std::tuple(entry.Address[3], entry.Spi, entry.Mode), std::tuple(~0u, 1u, 0u));

    table_size = 8;
    VEK_IPSEC_ASSOCIATION table[8] = {};
    table[3].Spi = 33;
    const VEK_IPSEC_CONFIGURATION configuration = {table, 8, 4, 1, 1, 0, 0};
    ASSERT_EQ(VekSetIpSecConfiguration(adapter.Handle, &configuration), VEK_SUCCESS);
    EXPECT_EQ(VekGetCurrentIpSecSa(adapter.Handle, &entry), 0);
    EXPECT_EQ(entry.Spi, 0u);
    EXPECT_EQ(VekSetCurrentIpSecSa(adapter.Handle, 4, &entry), VEK_INVALID_PARAMETER);
    EXPECT_EQ(VekSetCurrentIpSecSa(adapter.Handle, 3, &entry), VEK_SUCCESS);
    EXPECT_EQ(entry.Spi, 33u);
    EXPECT_EQ(VekGetCurrentIpSecSa(adapter.Handle, &entry), 3);
}

}  // namespace
