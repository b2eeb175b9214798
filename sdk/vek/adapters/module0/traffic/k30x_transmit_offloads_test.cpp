#include "module0/traffic/k30x_transmit_offloads.h"

#include <gtest/gtest.h>

#include <array>
#include <utility>

#include "machine/parts/frame.h"
#include "module0/traffic/k30x_traffic_fixture.h"

namespace {

VEK_ADAPTER_CONFIGURATION LayoutOf(uint8_t protocol, uint16_t payload) {
    const bool tcp = protocol == 6;
    const bool udp = protocol == 17;
    VEK_ADAPTER_CONFIGURATION layout = {};
    layout.Packet = tcp ? 0x12 : udp ? 0x22 : protocol == 132 ? 0x32 : 0x02;
    layout.MacHeaderLength = 14;
    layout.IpHeaderLength = 20;
    layout.Ipv4 = 1;
    layout.L4HeaderLength = tcp ? 20 : 8;
    layout.L4Protocol = tcp ? 1 : udp ? 0 : 2;
    layout.TcpHeaderOffset = 34;
    layout.TcpChecksumOffset = tcp ? 50 : 40;
    layout.SegmentSize = 560;
    layout.PayloadLength = payload;
    layout.Reserved2 = 10;
    return layout;
}

TEST_FRAME WithChecksums(TEST_FRAME frame) {
    const MACHINE_HEADERS headers = MachineParseFrame(frame);
    MachinePutIpChecksum(frame, headers);
    MachinePutTransportChecksum(frame, headers);
    return frame;
}

// More frames than the ring and the pool hold, and not on the current queue.
TEST(K30xTransmitOffloads, ChecksumsOnTheWireAreRight) {
    const struct {
        VEK_MAC_TYPE index;
        uint32_t method, offloads;
        uint8_t protocol;
    } cases[] = {
        {K30X_K361, 1, 0x5, 6},         {K30X_K390, 2, 0x5, 6},         {K30X_K365, 1, 0x5, 6},
        {K30X_K366, 0, 0x1, 17},        {K30X_K461, 0, 0x21'0001, 132}, {K30X_K366, 0, 0x1, 1},
        {K30X_K330, 0, 0x20'2001, 132}, {K30X_K330, 0, 0x2005, 17},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.index);
        K30X_WIRE_BENCH bench(c.index, 1);
        ASSERT_EQ(VekSetResourceCalculationMethod(bench.Handle, c.method, 1), VEK_SUCCESS);
        ASSERT_EQ(VekSetChecksumOffload(bench.Handle, c.offloads), VEK_SUCCESS);
        ASSERT_EQ(VekSetCurrentTxQueue(bench.Handle, 1), VEK_SUCCESS);
        for (uint16_t payload = 30; payload < 130; ++payload) {
            const TEST_FRAME frame = K30xIpFrame(c.protocol, payload);
            bench.Handle->Configuration = LayoutOf(c.protocol, payload);
            ASSERT_EQ(SendTestFrame(bench.Handle, frame, 0), VEK_SUCCESS) << payload;
            uint32_t flags = 0;
            ASSERT_EQ(ReceiveTestFrame(bench.Peer, 0, &flags), WithChecksums(frame));
            ASSERT_EQ(flags, 1u);
        }
    }
}

TEST(K30xTransmitOffloads, ALargePacketLeavesInSegments) {
    for (const VEK_MAC_TYPE index : {K30X_K364, K30X_K330}) {
        SCOPED_TRACE(index);
        K30X_WIRE_BENCH bench(index, 1);
        ASSERT_EQ(VekSetChecksumOffload(bench.Handle, VEK_CAPABILITY_TSO), VEK_SUCCESS);
        const TEST_FRAME packet = K30xIpFrame(6, 3000);
        bench.Handle->Configuration = LayoutOf(6, 3000);
        ASSERT_EQ(SendTestFrame(bench.Handle, packet), VEK_SUCCESS);
        for (uint32_t at = 0; at < 3000; at += 560) {
            const TEST_FRAME segment = ReceiveTestFrame(bench.Peer);
            ASSERT_EQ(segment.size(), 54 + std::min(560u, 3000 - at));
            EXPECT_EQ(segment, WithChecksums(segment));
            EXPECT_TRUE(std::equal(segment.begin() + 54, segment.end(), &packet[54 + at]));
        }
        bench.Handle->Configuration = LayoutOf(6, 0);
        ASSERT_EQ(SendTestFrame(bench.Handle, K30xIpFrame(6, 0)), VEK_SUCCESS);
        TEST_FRAME whole = ReceiveTestFrame(bench.Peer);
        whole.resize(54);  // without padding
        EXPECT_EQ(whole, WithChecksums(K30xIpFrame(6, 0)));
        EXPECT_TRUE(ReceiveTestFrame(bench.Peer).empty());
    }
}

TEST(K30xTransmitOffloads, EachOffloadMarksItsDescriptors) {
    using WORDS = std::array<uint32_t, 4>;
    const struct {
        const char* what;
        VEK_MAC_TYPE index;
        uint32_t offloads;
        uint8_t protocol;
        uint32_t word2, word3;
        WORDS context = {};  // zeros: none is needed
        VEK_STATUS status = VEK_SUCCESS;
    } cases[] = {
        {"extended segments",
         K30X_K361,
         0x2000,
         6,
         0x2F10'0000,
         0x300,
         {0x0021'180E, 0x3222, 0x6700'0064, 0x0230'3600}},
        {"advanced segments",
         K30X_K365,
         0x2000,
         6,
         0x8200'0000,
         0x19'0300,
         {0x1C14, 0, 0x2020'0E00, 0x0230'1400}},
        {"extended, IP alone",
         K30X_K361,
         0x1,
         17,
         0x2B10'0000,
         0x100,
         {0x0021'180E, 0x2822, 0x2200'0000, 0}},
        {"extended segments are not for SCTP",
         K30X_K361,
         0x2001,
         132,
         0x2B10'0000,
         0x100,
         {0x0021'180E, 0x2822, 0x2200'0000, 0}},
        {"SCTP alone", K30X_K330, 0x20'0000, 132, 0x0200'0000, 0x200, {0x1C14, 0, 0x2020'1400, 0}},
        {"IP without SCTP", K30X_K366, 0x1, 132, 0x0200'0000, 0x100, {0x1C14, 0, 0x2020'1400, 0}},
        {"TCP's checksum is not for UDP", K30X_K330, 0x4, 17, 0, 0},
        {"nor for SCTP", K30X_K330, 0x2004, 132, 0, 0},
        {"SCTP's is not for TCP", K30X_K330, 0x20'0000, 6, 0, 0},
        {"IP's is, also beside TCP's",
         K30X_K361,
         0x2005,
         17,
         0x2B10'0000,
         0x100,
         {0x0021'180E, 0x2822, 0x2200'0000, 0}},
        {"LinkSec", K30X_K366, 0x4000, 6, 0x4'0000, 0},
        {"LinkSec of a chipset", K30X_ZWB1, 0x4000, 6, 0x1000'0000, 0},
        {"IPsec", K30X_K366, 0x8000, 6, 0, 0x400, {0x1C14, 3, 0x2020'6C12, 0}},
        {"LinkSec and a time stamp beside checksums",
         K30X_K366,
         0x1'4001,
         6,
         0x020C'0000,
         0x300,
         {0x1C14, 0, 0x2020'0C00, 0}},
        {"an extended time stamp", K30X_K364, 0x1'0000, 6, 0, 0x10},
        {"congestion tag", K30X_K366, 0x8'0000, 6, 0, 0x80, {0, 0, 0x2020'0000, 0}},
        {"no clock", K30X_K365, 0x1'0000, 6, 0, 0, {}, VEK_NOT_IMPLEMENTED},
        {"no IPsec", K30X_K330, 0x8000, 6, 0, 0, {}, VEK_NOT_IMPLEMENTED},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        K30X_OPEN_BENCH bench(K30xDeviceOf(c.index));
        VEK_ADAPTER_HANDLE handle = bench.Handle;
        ASSERT_EQ(VekSetTxDescriptorType(handle, 1), VEK_SUCCESS);
        handle->EnabledOffloads = c.offloads;
        handle->LinkSecActive = 1;
        handle->Configuration = LayoutOf(c.protocol, 100);
        handle->Configuration.LlcSnap = 1;
        handle->Configuration.EspTrailerLength = 0x12;
        VEK_IPSEC_ASSOCIATION associations[4] = {};
        associations[3].Mode = 2;
        const auto own = std::exchange(handle->IpSec, {associations, 4, 3, 1, 1, 0, 0});
        handle->IpSecTableSize = 4;

        VEK_K30X_DESCRIPTOR data = {};
        VEK_K30X_DESCRIPTOR context = {};
        bool needed = false;
        EXPECT_EQ(_VekK30xSetupOffloadDescriptors(handle, 0, &data, &context, &needed), c.status);
        EXPECT_EQ(std::to_array(data.Word), (WORDS{0, 0, c.word2, c.word3}));
        EXPECT_EQ(needed ? std::to_array(context.Word) : WORDS{}, c.context);
        handle->IpSec = own;
    }
}

}  // namespace
