#include "module0/traffic/k30x_security.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "module0/traffic/k30x_traffic_fixture.h"
#include "testing/log_fixture.h"
#include "testing/trace_fixture.h"

namespace {

TEST(K30xLinkSec, TheConfigurationGoesIntoTheRegisters) {
    K30X_OPEN_BENCH bench(VEK_DEVICE_QXV10_T5);
    VEK_LINKSEC_CONFIGURATION block;
    ASSERT_EQ(VekGetConfigurationBlock(bench.Handle, &block), VEK_SUCCESS);
    const uint32_t own_low = bench.Register(0x5400);
    const uint32_t own_high = bench.Register(0x5404) & 0xFFFF;
    block.TransmitKey[3] = 0xA;
    block.ReceiveKey[0] = 0xB;
    block.SecondPacketNumber = 0x102;
    block.TransmitAssociation = 2;
    block.ReceiveAssociation = 7;
    block.ReceivePort = 0x55;
    ASSERT_EQ(VekSetConfigurationBlock(bench.Handle, &block), VEK_SUCCESS);
    bench.Set(0x18, 0x1001);
    MachineClearLog();
    ASSERT_EQ(VekSetChecksumOffload(bench.Handle, VEK_CAPABILITY_LINKSEC | 0x50), VEK_SUCCESS);
    REGISTER_WRITES writes = LoggedWrites();
    std::erase_if(writes, [](const auto& write) { return write.first == 0x5000; });
    constexpr uint32_t kKey = 0x0123'4567;
    EXPECT_EQ(writes, (REGISTER_WRITES{{0x18, 1},
                                       {0xB004, 0xFFFF'FFA2},
                                       {0x5400, 0x0302'0100},
                                       {0x5404, 0x8000'0504},
                                       {0xB008, 0x0302'0100},
                                       {0xB00C, 0x0504},
                                       {0xB010, 0x18},
                                       {0xB018, 0x0100'0000},
                                       {0xB01C, 0x0201'0000},
                                       {0xB020, kKey},
                                       {0xB024, kKey},
                                       {0xB028, kKey},
                                       {0xB02C, 0xA},
                                       {0xB304, 0xB8},
                                       {0xB3D0, own_low},
                                       {0xB3E0, 0x55'0000 | own_high},
                                       {0xB310, 7},
                                       {0xB314, 1},
                                       {0xB330, 0x0100'0000},
                                       {0xB350, 0xB},
                                       {0xB354, kKey},
                                       {0xB358, kKey},
                                       {0xB35C, kKey}}));
    EXPECT_NE(bench.Handle->LinkSecActive, 0u);

    ASSERT_EQ(VekSetChecksumOffload(bench.Handle, 0x50), VEK_SUCCESS);
    EXPECT_EQ(bench.Register(0xB004), 0xFFFF'FFA0);
    EXPECT_EQ(bench.Register(0xB304), 0xB0u);
    bench.Handle->LinkSec.ConfiguredExternally = 1;
    MachineClearLog();
    EXPECT_EQ(_VekK30xSetupLinkSec(bench.Handle, 0, 1), VEK_SUCCESS);
    EXPECT_EQ(LoggedWrites(), REGISTER_WRITES{});
}

TEST(K30xLinkSec, LeavesAChipsetsFramesAsTheyWere) {
    K30X_WIRE_BENCH bench(K30X_ZWB2);
    for (const uint32_t offloads : {VEK_CAPABILITY_LINKSEC, 0u}) {
        ASSERT_EQ(VekSetChecksumOffload(bench.Handle, offloads), VEK_SUCCESS);
    }
    ASSERT_EQ(SendTestFrame(bench.Peer, TestFrame(100)), VEK_SUCCESS);
    EXPECT_EQ(ReceiveTestFrame(bench.Handle), TestFrame(100));
}

TEST(K30xSecurity, NoKeyIsTraced) {
    K30X_OPEN_BENCH bench(K30xDeviceOf(K30X_K366));
    const TRACE_RECORDER trace(VEK_TRACE_RECEIVE | VEK_TRACE_TRANSMIT | VEK_TRACE_MAC_READ);
    EXPECT_EQ(_VekK30xSetupLinkSec(bench.Handle, 1, 1), VEK_SUCCESS);
    EXPECT_EQ(_VekK30xSetupIpSec(bench.Handle, 1, 1), VEK_SUCCESS);
    EXPECT_EQ(_VekK30xSetupIpSec(bench.Handle, 1, 1), VEK_SUCCESS);
    EXPECT_TRUE(trace.Has("Write MAC Register offset 0x0000b004"));
    EXPECT_FALSE(trace.Has("1234567"));
    for (const char* salt : {"0x0000b404", "0x0000b454"}) EXPECT_FALSE(trace.Has(salt));
}

struct IPSEC_BENCH : K30X_OPEN_BENCH {
    explicit IPSEC_BENCH(uint32_t count) : K30X_OPEN_BENCH(K30xDeviceOf(K30X_K366)) {
        for (uint32_t i = 0; i < count; ++i) {
            List[i] = {{0, 0, 0, 0x100 + i}, 7, {1, 0, 0, 2}, i, 0, 0, 0, 0, 0, {}};
        }
    }

    VEK_STATUS SetUp() { return _VekK30xSetupIpSec(Handle, 0, 1); }

    // The last word of each key in the receive table.
    std::vector<uint32_t> ReceiveKeys() {
        std::vector<uint32_t> keys;
        for (uint32_t i = 0; i < VekGetUsedIpSecSaCount(Handle); ++i) {
            (void)VekWriteMacRegister32(Handle, 0xB400, 0x8000'0000 | i);
            MachineDelay(100);
            keys.push_back(Register(0xB41C));
        }
        return keys;
    }

    uint32_t TransmitKey(uint32_t index) {
        Set(0xB450, index);
        return Register(0xB46C);
    }

    VEK_IPSEC_ASSOCIATION* List = Handle->IpSec.Associations;
};

TEST(K30xIpSec, AnAssociationGoesIntoBothTables) {
    IPSEC_BENCH bench(2);
    bench.List[0].Mode = 1;
    bench.List[0].Ipv6 = 1;
    bench.List[1].Mode = 2;
    bench.Handle->IpSec.ReceiveEnabled = 0;
    MachineClearLog();
    ASSERT_EQ(VekSetChecksumOffload(bench.Handle, VEK_CAPABILITY_IPSEC), VEK_SUCCESS);
    std::vector<uint32_t> commands = LoggedWritesTo(0xB408);
    for (uint32_t& command : commands) command &= ~0x1'FF00;
    EXPECT_EQ(commands, (std::vector<uint32_t>{0x4000'0014, 0x4000'000C}));
    EXPECT_EQ(bench.Register(0xB430), 1u);
    EXPECT_EQ(bench.ReceiveKeys(), (std::vector<uint32_t>{0x100, 0x101}));
    EXPECT_EQ(bench.Register(0xB404), 7u);
    EXPECT_EQ(bench.Register(0xB40C), 0x0100'0000u);
    EXPECT_EQ(bench.Register(0xB42C), 0x0200'0000u);
    EXPECT_EQ(bench.TransmitKey(1), 0x101u);
    EXPECT_EQ(bench.Register(0xB454), 7u);
    ASSERT_EQ(VekSetChecksumOffload(bench.Handle, 0), VEK_SUCCESS);
    EXPECT_EQ(bench.Register(0xB430), 0u);
}

TEST(K30xIpSec, AFullTableEndsWithItsLastEntry) {
    IPSEC_BENCH bench(256);
    EXPECT_EQ(bench.SetUp(), VEK_SUCCESS);
    EXPECT_EQ(VekGetUsedIpSecSaCount(bench.Handle), 256u);
    EXPECT_EQ(bench.TransmitKey(255), 0x1FFu);
}

TEST(K30xIpSec, ThoseBehindARemovedOneKeepTheirIndex) {
    IPSEC_BENCH bench(3);
    ASSERT_EQ(bench.SetUp(), VEK_SUCCESS);
    bench.List[1].Remove = 1;
    for (const uint8_t clear_first : {0, 1}) {
        bench.Handle->IpSec.ClearFirst = clear_first;
        EXPECT_EQ(bench.SetUp(), VEK_SUCCESS);
        std::vector<uint32_t> keys = bench.ReceiveKeys();
        std::ranges::sort(keys);
        EXPECT_EQ(keys, (std::vector<uint32_t>{0x100, 0x102}));
        EXPECT_EQ(bench.TransmitKey(1), 0u);
        EXPECT_EQ(bench.TransmitKey(2), 0x102u);
    }
}

TEST(K30xIpSec, AFailureEndsTheWalk) {
    IPSEC_BENCH bench(3);
    bench.List[1].Remove = 1;
    EXPECT_EQ(bench.SetUp(), VEK_INVALID_PARAMETER);
    EXPECT_EQ(bench.ReceiveKeys(), std::vector<uint32_t>{0x100});
    ModelForceBits(bench.Device, 0xB408, 0x8000'0000, 0x8000'0000);
    EXPECT_EQ(MillisecondsOf([&] { EXPECT_EQ(bench.SetUp(), VEK_TIMEOUT); }) / 100, 10u);
    EXPECT_EQ(bench.TransmitKey(2), 0u);
}

TEST(K30xOffloadQueries, GoByTheMacIndex) {
    const struct {
        VEK_MAC_TYPE index;
        uint32_t causes, associations;
        uint8_t jumbo;
        uint8_t payload_changes_layout;
    } cases[] = {
        {K30X_K364, 0x1F, 0, 0, 1},         {K30X_QXV10, 0, 0, 1, 1},
        {K30X_K365, 0xC000'0F0F, 0, 0, 0},  {K30X_K366, 0x1FF'FFFF, 256, 1, 0},
        {K30X_K476, 0x1FF'FFFF, 256, 1, 0}, {K30X_K461, 0x1F, 256, 1, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.index);
        K30X_OPEN_BENCH bench(K30xDeviceOf(c.index), "", 0);
        EXPECT_EQ(VekGetOffloadCapabilities(bench.Handle), c.causes);
        EXPECT_EQ(VekGetMaxIpSecSaCount(bench.Handle), c.associations);
        EXPECT_EQ(bench.Handle->Table.IsJumboFrameSupported(bench.Handle), c.jumbo);

        VEK_ADAPTER_CONFIGURATION layout = {};
        const auto changed = [&] {
            EXPECT_EQ(VekSetAdapterConfiguration(bench.Handle, &layout), VEK_SUCCESS);
            return bench.Handle->Configuration.Changed;
        };
        layout.Packet = 0x12;
        EXPECT_EQ(changed(), 0);
        layout.PayloadLength = 100;
        EXPECT_EQ(changed(), c.payload_changes_layout);
        layout.MacHeaderLength = 14;
        EXPECT_EQ(changed(), 1);
    }
}

}  // namespace
