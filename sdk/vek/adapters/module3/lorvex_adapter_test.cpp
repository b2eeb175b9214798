#include "module3/lorvex_adapter.h"

#include <gtest/gtest.h>

#include "adapter.h"
#include "testing/empty_adapter_fixture.h"
#include "testing/family_fixture.h"

namespace {

TEST(LorvexAdapter, KeepsItsMacType) {
    EXPECT_EQ(StoredMacType(_VekLorvexSetAdapterMacType, 0x5456, 0x10FB), 0x30002u);
    EXPECT_EQ(StoredMacType(_VekLorvexSetAdapterMacType, 0x5457, 0x10FB), 0u);
}

TEST(LorvexAdapter, OnlyTheVirtualFunctionsOfTwoGenerationsCountAsSuch) {
    std::vector<uint32_t> ids;
    for (uint32_t id = 0; id <= UINT16_MAX; ++id) {
        if (_VekLorvexIsVfDeviceId(id)) ids.push_back(id);
    }
    EXPECT_EQ(ids, (std::vector<uint32_t>{0x10ED, 0x1515, 0x152E, 0x1530}));
}

TEST(LorvexAdapter, TheDefaultLinkForcesItsSpeedsOnlyWhereItCannotNegotiate) {
    static bool negotiates;
    VEK_LORVEX_ADAPTER_INTERFACE area = {};
    area.Hw.mac.ops.get_link_capabilities = [](lorvex_hw*, uint32_t* speeds, bool* autoneg) {
        *speeds = 0xA0;
        *autoneg = negotiates;
        return LORVEX_SUCCESS;
    };
    EMPTY_ADAPTER adapter;
    adapter.Handle->PrivateData = &area;
    for (const bool autoneg : {false, true}) {
        SCOPED_TRACE(autoneg);
        negotiates = autoneg;
        VEK_LINK_SETTINGS settings = {};
        settings.AutoNegAdvertisedFlowControl = settings.LoopbackMode = 3;
        _VekLorvexInitializeLinkSettings(adapter.Handle, &settings);
        EXPECT_EQ(settings.Size, 32u);
        EXPECT_EQ(settings.AutoNegEnabled, autoneg);
        EXPECT_EQ(settings.AutoNegAdvertisedSpeedDuplex, autoneg ? 0xA0u : 0xFFFFu);
        EXPECT_EQ(settings.ForcedSpeedDuplex, autoneg ? 0xFFFFu : 0xA0u);
        EXPECT_EQ(settings.AutoNegAdvertisedFlowControl, 0u);
        EXPECT_EQ(settings.LoopbackMode, 0u);
    }
    adapter.Handle->PrivateData = nullptr;
}

TEST(LorvexAdapter, MemorySizesFollowTheGeneration) {
    const struct {
        VEK_MAC_TYPE type;
        std::vector<uint32_t> sizes;
    } cases[] = {
        {0x30001, {0x50000, 0x80000, 0x8000, 0x10000}},
        {0x30002, {0x28000, 0x80000, 0x14000, 0x870}},
        {0x30003, {0x28000, 0x60000, 0x14000, 0x870}},
    };
    for (const auto& c : cases) {
        VEK_LORVEX_ADAPTER_INTERFACE area = {};
        area.TxQueueCount = 32;
        area.RxQueueCount = 64;
        _VekLorvexSetMemorySizes(&area, c.type);
        EXPECT_EQ((std::vector{area.TxPacketBufferSize, area.RxPacketBufferSize,
                               area.TxFifoMemorySize, area.RxFifoMemorySize}),
                  c.sizes);
    }
}

}  // namespace
