#include "module3/traffic/lorvex_security.h"

#include <gtest/gtest.h>

#include <map>

#include "adapter.h"
#include "machine/models/lorvex/memory_model.h"
#include "module3/lorvex_adapter_fixture.h"
#include "testing/log_fixture.h"
#include "testing/trace_fixture.h"

namespace {

using TABLE = LORVEX_MODEL_IPSEC_TABLE;
using ENTRY = std::array<uint32_t, 6>;
using HELD = std::map<uint32_t, uint32_t>;  // the last word of the address, by SPI

VEK_IPSEC_ASSOCIATION Association(uint32_t spi, uint32_t address, uint8_t remove = 0) {
    VEK_IPSEC_ASSOCIATION association = {};
    association.Key[0] = 0x5EC0'0000 + spi;
    association.Address[3] = address;
    association.Spi = spi;
    association.Remove = remove;
    return association;
}

struct IPSEC_BENCH : LORVEX_OPEN_BENCH {
    IPSEC_BENCH() { Table[0] = {}; }

    VEK_STATUS SetUp() { return _VekLorvexSetupIpSec(Handle, 0, 1); }

    // What the receive tables hold, each with its own key.
    HELD Held() const {
        HELD held;
        for (uint32_t i = 0; i < 1024; ++i) {
            const ENTRY entry = LorvexModelIpSecEntry(Device, TABLE::SPIS, i);
            const ENTRY key = LorvexModelIpSecEntry(Device, TABLE::KEYS, i);
            const uint32_t spi = __builtin_bswap32(entry[0]);
            EXPECT_EQ(key[0], spi == 0 ? 0 : 0x5EC0'0000 + spi);
            EXPECT_EQ(key[5] & 1, spi != 0);
            if (spi == 0) continue;
            const ENTRY address = LorvexModelIpSecEntry(Device, TABLE::ADDRESSES, entry[1]);
            EXPECT_TRUE(held.emplace(spi, __builtin_bswap32(address[3])).second);
        }
        return held;
    }

    VEK_IPSEC_ASSOCIATION* Table = Handle->IpSec.Associations;
};

TEST(LorvexLinkSec, EveryEnableProgramsTheSameChannels) {
    LORVEX_OPEN_BENCH bench;
    const uint32_t key = 0x0123'4567;
    const REGISTER_WRITES expected = {
        {0x8800, 0},           {0x8D00, 0},   {0x8A04, 0xFFFF'FF22}, {0x8A08, 0x0356'5402},
        {0x8A0C, 0},           {0x8A10, 8},   {0x8A14, 0x0100'0000}, {0x8A1C, key},
        {0x8A20, key},         {0x8A24, key}, {0x8A28, key},         {0x8F04, 0x88},
        {0x8F08, 0x0356'5402}, {0x8F0C, 0},   {0x8F10, 4},           {0x8F14, 1},
        {0x8F18, 0x0100'0000}, {0x8F20, key}, {0x8F24, key},         {0x8F28, key},
        {0x8F2C, key},
    };
    for (int pass = 0; pass < 2; ++pass) {
        MachineClearLog();
        EXPECT_EQ(_VekLorvexSetupLinkSec(bench.Handle, 0, 1), VEK_SUCCESS);
        EXPECT_EQ(LoggedWrites(), expected);
        EXPECT_NE(bench.Handle->LinkSecActive, 0u);
        MachineClearLog();
        EXPECT_EQ(_VekLorvexSetupLinkSec(bench.Handle, 0, 0), VEK_SUCCESS);
        EXPECT_EQ(LoggedWrites(), (REGISTER_WRITES{{0x8A04, 0xFFFF'FF20}, {0x8F04, 0x80}}));
    }
}

TEST(LorvexSecurity, NoKeyReachesTheTrace) {
    LORVEX_OPEN_BENCH bench;
    const TRACE_RECORDER trace(VEK_TRACE_TRANSMIT | VEK_TRACE_RECEIVE);
    EXPECT_EQ(_VekLorvexSetupLinkSec(bench.Handle, 1, 1), VEK_SUCCESS);
    EXPECT_TRUE(trace.Has("Write MAC Register offset 0x00008a04"));
    EXPECT_TRUE(trace.Has("LSECRXPN(0) = 01000000\n"));
    EXPECT_EQ(_VekLorvexSetupIpSec(bench.Handle, 1, 1), VEK_SUCCESS);
    EXPECT_TRUE(trace.Has("IpSec initialization complete.\n"));
    EXPECT_FALSE(trace.Has("01234567"));
    EXPECT_FALSE(trace.Has("89abcdef"));
    EXPECT_EQ(VekGetDebugPrintMask(), VEK_TRACE_TRANSMIT | VEK_TRACE_RECEIVE);
}

TEST(LorvexSecurity, TheFirstGenerationHasNoEngines) {
    LORVEX_OPEN_BENCH bench(kLorvexV128);
    MachineClearLog();
    for (const auto set_up : {_VekLorvexSetupLinkSec, _VekLorvexSetupIpSec}) {
        EXPECT_EQ(set_up(bench.Handle, 1, 1), VEK_FEATURE_NOT_SUPPORTED);
        EXPECT_EQ(set_up(bench.Handle, 1, 0), VEK_SUCCESS);
    }
    EXPECT_EQ(LOG_VIEW().Text(), "");
}

TEST(LorvexIpSec, AnAssociationReachesAllFourTables) {
    IPSEC_BENCH bench;
    bench.Table[0] = Association(1, 1);
    bench.Table[1] = {{1, 2, 3, 4}, 5, {0x0A, 0x0B, 0x0C, 0x0D}, 0x1234, 2, 0, 0, 0, 1, {}};
    EXPECT_EQ(VekGetUsedIpSecSaCount(bench.Handle), 3u);
    bench.Table[3] = Association(3, 3);  // behind one that was removed
    EXPECT_EQ(VekGetUsedIpSecSaCount(bench.Handle), 5u);
    bench.Table[3] = {};
    ASSERT_EQ(bench.SetUp(), VEK_SUCCESS);
    const auto entry = [&](TABLE table) { return LorvexModelIpSecEntry(bench.Device, table, 1); };
    EXPECT_EQ(entry(TABLE::TRANSMIT), (ENTRY{5, 1, 2, 3, 4}));
    EXPECT_EQ(entry(TABLE::ADDRESSES), (ENTRY{0x0A00'0000, 0x0B00'0000, 0x0C00'0000, 0x0D00'0000}));
    EXPECT_EQ(entry(TABLE::SPIS), (ENTRY{0x3412'0000, 1}));
    EXPECT_EQ(entry(TABLE::KEYS), (ENTRY{1, 2, 3, 4, 5, 0x1D}));
    EXPECT_EQ(ModelRegister(bench.Device, 0x8900) & ModelRegister(bench.Device, 0x8E00) & 1, 1u);

    bench.Table[0] = bench.Table[1] = {};
    bench.Handle->IpSec.ClearFirst = 1;
    ASSERT_EQ(bench.SetUp(), VEK_SUCCESS);
    EXPECT_EQ(bench.Held(), HELD{});
    EXPECT_EQ(entry(TABLE::TRANSMIT), ENTRY{});
    EXPECT_EQ(entry(TABLE::ADDRESSES), ENTRY{});
    EXPECT_EQ(_VekLorvexSetupIpSec(bench.Handle, 0, 0), VEK_SUCCESS);
    EXPECT_EQ((ModelRegister(bench.Device, 0x8900) | ModelRegister(bench.Device, 0x8E00)) & 1, 0u);
}

TEST(LorvexIpSec, LaterSetUpsLeaveTheLiveEntriesAlone) {
    IPSEC_BENCH bench;
    const struct {
        const char* what;
        uint32_t index;
        VEK_IPSEC_ASSOCIATION association;
        HELD held;
    } steps[] = {
        {"an address of zeros", 0, Association(1, 0), {{1, 0}}},
        {"a new address", 1, Association(2, 20), {{1, 0}, {2, 20}}},
        {"a shared one", 2, Association(3, 20), {{1, 0}, {2, 20}, {3, 20}}},
        {"one of two goes", 1, Association(2, 20, 1), {{1, 0}, {3, 20}}},
        {"behind the gap", 1023, Association(4, 40), {{1, 0}, {3, 20}, {4, 40}}},
        {"an unknown SPI goes", 5, Association(9, 40, 1), {{1, 0}, {3, 20}, {4, 40}}},
        {"the last of its address goes", 2, Association(3, 20, 1), {{1, 0}, {4, 40}}},
        {"its place is taken", 3, Association(5, 50), {{1, 0}, {4, 40}, {5, 50}}},
    };
    for (const auto& step : steps) {
        SCOPED_TRACE(step.what);
        bench.Table[step.index] = step.association;
        ASSERT_EQ(bench.SetUp(), VEK_SUCCESS);
        ASSERT_EQ(bench.Held(), step.held);
        EXPECT_EQ(LorvexModelIpSecEntry(bench.Device, TABLE::TRANSMIT, step.index)[1],
                  step.association.Remove ? 0 : step.association.Key[0]);
    }
    EXPECT_EQ(bench.Table[2].Spi, 0u);
    EXPECT_EQ(LorvexModelIpSecEntry(bench.Device, TABLE::ADDRESSES, 1)[3], 50u << 24);
    EXPECT_EQ(LorvexModelIpSecEntry(bench.Device, TABLE::ADDRESSES, 3), ENTRY{});
}

TEST(LorvexIpSec, The129thAddressIsRefusedWhateverFollows) {
    IPSEC_BENCH bench;
    HELD expected = {{200, 7}};
    for (uint32_t i = 1; i <= 129; ++i) {
        bench.Table[i - 1] = Association(i, i);
        if (i <= 128) expected[i] = i;
    }
    bench.Table[129] = Association(200, 7);
    EXPECT_EQ(bench.SetUp(), VEK_NOT_ENOUGH_SPACE);
    EXPECT_EQ(bench.Held(), expected);
}

TEST(LorvexIpSec, ACommandThatHangsIsOnlyTraced) {
    IPSEC_BENCH bench;
    bench.Table[0] = Association(1, 1);
    ModelForceBits(bench.Device, 0x8900, 1u << 31, 1u << 31);
    const TRACE_RECORDER trace(VEK_TRACE_DESCRIPTORS);
    EXPECT_EQ(bench.SetUp(), VEK_SUCCESS);
    EXPECT_EQ(trace.Count("Write Incomplete in VekIpSecStoreTxSaTableEntry function"), 1u);
    EXPECT_EQ(bench.Held(), (HELD{{1, 1}}));

    ModelForceBits(bench.Device, 0x8E00, 3u << 30, 3u << 30);
    EXPECT_EQ(bench.SetUp(), VEK_SUCCESS);
    EXPECT_TRUE(trace.Has("Read Incomplete in VekIpSecLoadRxSaTableEntry function"));
}

}  // namespace
