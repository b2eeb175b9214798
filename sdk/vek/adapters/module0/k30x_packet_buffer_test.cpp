#include <gtest/gtest.h>

#include "module0/k30x_fixture.h"
#include "testing/log_fixture.h"

namespace {

constexpr uint32_t kKb = 256;  // dwords
using RANGE = std::pair<uint32_t, uint32_t>;

RANGE RangeInKb(VEK_ADAPTER_HANDLE handle, uint32_t region) {
    RANGE range;
    EXPECT_EQ(VekGetPacketBufferRange(handle, region, &range.first, &range.second), VEK_SUCCESS);
    return {range.first / kKb, range.second / kKb};
}

TEST(K30xPacketBuffer, EveryDwordOfEveryLayoutKeepsItsOwnValue) {
    for (const auto& [index, kilobytes] : {std::pair{K30X_K305, 64u},
                                           {K30X_QXV9, 22u},
                                           {K30X_K365, 48u},
                                           {K30X_K366, 124u},
                                           {K30X_K330, 56u},
                                           {K30X_K461, 60u}}) {
        SCOPED_TRACE(index);
        K30X_OPEN_BENCH bench(K30xDeviceOf(index), "", 0);
        ASSERT_EQ(VekGetPacketBufferSize(bench.Handle), kilobytes * 1024);
        const uint32_t count = kilobytes * kKb;
        for (uint32_t i = count; i-- > 0;) {
            ASSERT_EQ(VekWritePacketBufferMemory(bench.Handle, i, ~i), VEK_SUCCESS);
        }
        uint32_t value = 0;
        for (uint32_t i = 0; i < count; ++i) {
            ASSERT_EQ(VekReadPacketBufferMemory(bench.Handle, i, &value), VEK_SUCCESS);
            ASSERT_EQ(value, ~i);
        }
        MachineClearLog();
        for (const uint32_t beyond : {count, 0x4000'0000u}) {
            EXPECT_EQ(VekReadPacketBufferMemory(bench.Handle, beyond, &value),
                      VEK_INVALID_PARAMETER);
            EXPECT_EQ(VekWritePacketBufferMemory(bench.Handle, beyond, 0), VEK_INVALID_PARAMETER);
            EXPECT_NE(VekReadFifoMemory(bench.Handle, 0, beyond, &value), VEK_SUCCESS);
        }
        EXPECT_EQ(LoggedWrites(), REGISTER_WRITES{});
    }
}

TEST(K30xPacketBuffer, RegionsLieWhereTheSizeRegistersSay) {
    const struct {
        VEK_MAC_TYPE index;
        REGISTER_WRITES sizes;
        std::vector<RANGE> regions;  // from 0 on
        uint32_t dword;
        REGISTER_WRITES write;
    } cases[] = {
        {K30X_K365,
         {{0x1000, 30}},
         {{0, 30}, {30, 48}, {30, 48}},
         0x805,
         {{0x3400, 2}, {0x1'0010, 0}, {0x1'0014, 7}, {0x1'0018, 0}, {0x1'001C, 0}}},
        {K30X_K366,
         {{0x2404, 0x41'0001}, {0x3404, 0x21'0002}, {0x3004, 0x11'0003}},
         {{0, 66}, {66, 101}, {101, 121}, {66, 101}},
         101 * kKb + 5,
         {{0x3100, 0x4010'0014}, {0x3114, 7}, {0x3100, 0x8010'0014}}},
        {K30X_K330,
         {{0x2404, 2}, {0x3404, 8}},
         {{0, 144}, {144, 163}, {144, 163}},
         144 * kKb + 6,
         {{0x3100, 0x4008'0010}, {0x3118, 7}, {0x3100, 0x8008'0010}}},
        {K30X_K461,
         {{0x2404, 2 << 6 | 1}, {0x3404, 7 << 24 | 6 << 18 | 5 << 12 | 4 << 6 | 3}},
         {{0, 1}, {3, 21}, {28, 28}, {21, 28}, {1, 3}},
         27 * kKb + 7,
         {{0x3100, 0x4000'6C10}, {0x311C, 7}, {0x3100, 0x8000'6C10}}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.index);
        K30X_OPEN_BENCH bench(K30xDeviceOf(c.index), "", 0);
        for (const auto& [reg, value] : c.sizes) bench.Set(reg, value);
        for (uint32_t region = 0; region < c.regions.size(); ++region) {
            EXPECT_EQ(RangeInKb(bench.Handle, region), c.regions[region]) << region;
        }
        MachineClearLog();
        EXPECT_EQ(VekWritePacketBufferMemory(bench.Handle, c.dword, 7), VEK_SUCCESS);
        EXPECT_EQ(LoggedWrites(), c.write);
    }
}

TEST(K30xPacketBuffer, ThePortsOfAK475ShareIt) {
    const uint16_t device = K30xDeviceOf(K30X_K475);
    K30X_OPEN_BENCH bench(device, "", VEK_INIT_SHADOW_RAM, K30xAdapterLine("0:3:0.1", device));
    VEK_ADAPTER_HANDLE second = bench.OpenAnother("0:3:0.1", VEK_INIT_SHADOW_RAM);
    DovraModelSetEepromWord(bench.Device, 19, 0x0100);
    DovraModelSetEepromWord(bench.Device, 147, 0xF8FF);
    EXPECT_EQ(RangeInKb(bench.Handle, 4), RANGE(72 + 35, 146));

    uint32_t value = 0;
    for (const uint32_t dword : {5u, 36 * kKb + 5}) {
        ASSERT_EQ(VekWritePacketBufferMemory(second, dword, dword + 1), VEK_SUCCESS);
        ASSERT_EQ(VekWritePacketBufferMemory(bench.Handle, dword, 0), VEK_SUCCESS);
        EXPECT_EQ(VekReadPacketBufferMemory(second, dword, &value), VEK_SUCCESS);
        EXPECT_EQ(value, dword + 1);
    }
    EXPECT_EQ(VekReadFifoMemory(second, 4, 36 * kKb + 5, &value), VEK_SUCCESS);
    EXPECT_EQ(value, 6u);

    // Dword 300 of the second port's transmit queues lies at 768 + 300.
    ASSERT_EQ(VekWriteMacRegister32(second, 0x35FC, 0x51), VEK_SUCCESS);
    ASSERT_EQ(VekWriteMacRegister32(second, 0x7000 + 4 * 44, 0xABCD), VEK_SUCCESS);
    ASSERT_EQ(VekWriteMacRegister32(second, 0x35FC, 0x52), VEK_SUCCESS);
    EXPECT_EQ(VekReadPacketBufferDword(second, 512 + 300, &value), VEK_SUCCESS);
    EXPECT_EQ(value, 0xABCDu);
    EXPECT_EQ(ModelRegister(RequireDevice("0:3:0.1"), 0x35FC), 0x51u);
}

TEST(K30xPacketBuffer, TheQueuesMemoryGoesByTheirNumber) {
    const struct {
        VEK_MAC_TYPE index;
        uint32_t receive, total;  // dwords
    } cases[] = {{K30X_K365, 1024, 2048}, {K30X_K366, 2048, 4096}, {K30X_K461, 256, 640}};
    for (const auto& c : cases) {
        K30X_OPEN_BENCH bench(K30xDeviceOf(c.index), "", 0);
        EXPECT_EQ(VekGetPacketBufferTotal(bench.Handle), 4 * c.total);
        RANGE range;
        EXPECT_EQ(VekGetPacketBufferBounds(bench.Handle, 1, &range.first, &range.second),
                  VEK_SUCCESS);
        EXPECT_EQ(range, RANGE(c.receive, c.total));
        uint32_t value = 0;
        MachineClearLog();
        EXPECT_EQ(VekReadPacketBufferDword(bench.Handle, c.total, &value), VEK_INVALID_PARAMETER);
        EXPECT_EQ(VekReadPacketBufferDword(bench.Handle, c.receive - 1, &value), VEK_SUCCESS);
        EXPECT_EQ(LoggedWrites(), (REGISTER_WRITES{{0x25FC, (c.receive - 1) / 1024}}));
        EXPECT_EQ(LOG_VIEW().Reads().Places().back(), 0x6000 + (c.receive - 1) % 1024 * 4);
    }
}

}  // namespace
