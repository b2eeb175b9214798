#include "module3/lorvex_adapter.h"

#include <gtest/gtest.h>

#include "family_fixture.h"

namespace {

TEST(LorvexAdapter, KeepsItsMacType) {
    EXPECT_EQ(StoredMacType(_VekLorvexSetAdapterMacType, 0x5456, 0x10FB), 0x30002u);
    EXPECT_EQ(StoredMacType(_VekLorvexSetAdapterMacType, 0x5457, 0x10FB), 0u);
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
