#include <gtest/gtest.h>

#include "adapter_fixture.h"
#include "module5/brenq_adapter.h"
#include "tulm/tests.h"

namespace {

std::string SupportedTests(TULM_ADAPTER_NODE* adapter) {
    uint32_t tests[TULM_MAX_TESTS];
    uint32_t count = TULM_MAX_TESTS;
    EXPECT_EQ(TulmGetSupportedTests(adapter, &count, tests), VEK_SUCCESS);
    std::string text;
    for (uint32_t i = 0; i < count; ++i) text += (i == 0 ? "" : " ") + std::to_string(tests[i]);
    return text;
}

TEST(BrenqDiagnostics, TestsAndLoopbackFollowTheControllerAndItsMode) {
    const BRENQ_MODEL_CAPABILITY npar{0x03, 1};
    const BRENQ_MODEL_CAPABILITY flex10{0xF1, 1};
    const struct {
        const char* settings;
        std::vector<BRENQ_MODEL_CAPABILITY> capabilities;
        uint32_t loopback;
        const char* tests;
        VEK_INIT_FLAGS flags = kBrenqOwnQueueFlags;
    } cases[] = {
        {"", {}, 1, "1 3 55 49 63 11 4 56 5 8 12 31 19 20 21 41 46 57 58 59 60 66 23 22 17"},
        {"window=none subvendor=0x4F45",
         {},
         1,
         "1 3 55 49 11 4 56 5 8 12 31 19 20 21 41 57 58 59 60 66 23 22 17",
         VEK_INIT_EXCLUSIVE},
        {"device=0x1586",
         {},
         1,
         "1 3 55 49 63 11 4 56 5 12 31 19 20 21 41 46 57 58 59 60 66 23 22 17"},
        {"device=0x1589",
         {},
         1,
         "1 3 55 49 63 11 4 56 5 8 6 12 31 19 20 21 41 57 58 59 60 66 23 22 17"},
        {"device=0x158B",
         {},
         1,
         "1 3 55 49 63 11 4 56 5 8 6 65 47 12 31 19 20 21 41 46 57 58 59 60 66 23 22 17"},
        {"device=0x37CC", {}, 6, "1 3 55 49 63 11 4 56 8 12 19 20 21 41 57 58 59 60 66 23 22 62"},
        {"", {npar}, 6, "1 3 55 49 63 4 56 31 19 20 21 41 57 58 59 60 66 23 22"},
        {"", {flex10}, 6, "1 3 55 49 63 11 4"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        LISTED_ADAPTER listed(c.settings);
        BrenqModelSwitches(listed.Bench.Device).ExtraCapabilities = c.capabilities;
        ASSERT_EQ(listed.Open(c.flags), VEK_SUCCESS);
        EXPECT_EQ(listed.Adapter->DefaultLoopbackMode, c.loopback);
        EXPECT_EQ(SupportedTests(listed.Adapter), c.tests);
    }
}

TEST(BrenqDiagnostics, AManagedPortHasNoPacketTestsAndAShortListIsNotOverrun) {
    LISTED_ADAPTER listed;
    ASSERT_EQ(listed.Open(), VEK_SUCCESS);
    listed.Adapter->VekHandle->Table.IsManageabilityEnabled = [](auto) { return uint8_t{1}; };
    std::vector<uint32_t> tests(4);
    uint32_t count = tests.size();
    EXPECT_EQ(listed.Adapter->Functions.GetSupportedTests(listed.Adapter, &count, tests.data()),
              VEK_NOT_ENOUGH_SPACE);
    EXPECT_EQ(tests, (std::vector{1u, 3u, 55u, 49u}));
    EXPECT_EQ(count, 7u);
}

TEST(BrenqDiagnostics, TheDefaultLinkAdvertisesTheAdaptersSpeedsOrElseTenGigabits) {
    LISTED_ADAPTER listed;
    ASSERT_EQ(listed.Open(), VEK_SUCCESS);
    for (const VEK_STATUS answer : {VEK_SUCCESS, VEK_ADMINQ_COMMAND_FAILED}) {
        static VEK_STATUS status;
        status = answer;
        listed.Adapter->VekHandle->Table.GetLinkCapabilities = [](auto, uint32_t* speeds) {
            *speeds = 0x280;
            return status;
        };
        VEK_LINK_SETTINGS settings{};
        EXPECT_EQ(listed.Adapter->Functions.GetDefaultLinkSettings(listed.Adapter, &settings),
                  VEK_SUCCESS);
        EXPECT_EQ(settings.AutoNegAdvertisedSpeedDuplex, answer == VEK_SUCCESS ? 0x280u : 0x80u);
        EXPECT_EQ(settings.ForcedSpeedDuplex, 0xFFFFu);
        EXPECT_EQ(settings.AutoNegEnabled, 1);
    }
}

TEST(BrenqDiagnostics, OnlyThePacketCountRefreshesTheStatistics) {
    LISTED_ADAPTER listed;
    ASSERT_EQ(listed.Open(), VEK_SUCCESS);
    TULM_ADAPTER_NODE* adapter = listed.Adapter;
    adapter->VekHandle->Table.GetAdapterStatisticsEx = [](auto handle, uint8_t transmit,
                                                          uint8_t receive) {
        EXPECT_TRUE(transmit == 1 && receive == 0);
        for (uint32_t i = 0; i < BRENQ_STATISTICS_COUNT; ++i)
            _VekBrenqInterface(handle)->Statistics[i] += i;
        return VEK_SUCCESS;
    };
    TULM_TXRX_PARAMETERS parameters{};
    EXPECT_EQ(adapter->Functions.GetHardwareTransmitCount(adapter, &parameters), VEK_SUCCESS);
    EXPECT_EQ(adapter->Statistics.PacketsSent, 97u + 98 + 99);
    uint64_t bytes;
    EXPECT_EQ(TulmGetTransmittedByteCount(adapter, &bytes), VEK_SUCCESS);
    EXPECT_EQ(bytes, 96u);
    EXPECT_EQ(TulmGetReceivedByteCount(adapter, &bytes), VEK_SUCCESS);
    EXPECT_EQ(bytes, 90u);
}

}  // namespace
