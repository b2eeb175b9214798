// The packets for offloads and filters, judged by the simulated controllers' own parser.
#include "packets/offload_packet.h"

#include <gtest/gtest.h>

#include "adapter.h"
#include "engine/engine_fixture.h"
#include "machine/parts/frame.h"
#include "packets/filter_packets.h"
#include "packets/header_chain.h"
#include "packets/hex_text.h"
#include "packets/test_packet.h"

namespace {

uint32_t Big(const TEST_FRAME& frame, uint32_t at, uint32_t size) {
    return MachineGetBig(&frame.at(at + size - 1) - (size - 1), size);
}

TEST_FRAME OffloadPacket(ENGINE_BENCH& bench, uint8_t type, uint32_t size, uint32_t offloads) {
    bench.Handle->EnabledOffloads = offloads;
    TULM_TXRX_PARAMETERS parameters{};
    parameters.PacketFormat = TulmPacketFormat(type, TULM_PATTERN_INCREMENTING);
    parameters.PacketSize = size;
    parameters.MaxRandomPacketSize = 20'000;
    TEST_FRAME frame(TULM_MAX_PACKET_SIZE);
    frame.resize(_TulmBuildOffloadTestPacket(bench.Adapter, &parameters, kStationAddress, 0,
                                             nullptr, frame.data()));
    return frame;
}

bool HasRightIpChecksum(const TEST_FRAME& frame, uint32_t at) {
    uint32_t sum = 0;
    for (uint32_t i = 0; i < 20; i += 2) sum += Big(frame, at + i, 2);
    return sum != 0 && sum % 0xFFFF == 0;
}

TEST(OffloadPacket, LeavesTheInnerChecksumToTheHardware) {
    const struct {
        uint8_t type;
        uint32_t inner_ip, outer_ip;
        bool connection;
    } cases[] = {{6, 14, 0, true},    {7, 22, 0, true},   {8, 14, 0, false},  {13, 64, 18, true},
                 {14, 64, 18, false}, {15, 64, 18, true}, {16, 72, 18, true}, {17, 72, 18, false}};
    ENGINE_BENCH bench;
    for (const auto& c : cases) {
        SCOPED_TRACE(+c.type);
        EXPECT_TRUE(HasRightIpChecksum(OffloadPacket(bench, c.type, 200, 0), c.inner_ip));
        const TEST_FRAME frame = OffloadPacket(bench, c.type, 200, VEK_CAPABILITY_IPV4_CHECKSUM);
        EXPECT_EQ(Big(frame, c.inner_ip + 10, 2), 0u);
        EXPECT_TRUE(c.outer_ip == 0 || HasRightIpChecksum(frame, c.outer_ip));
        EXPECT_EQ(Big(frame, c.inner_ip + 12, 4) == 0xC044'0001, c.connection);
        EXPECT_EQ(std::equal(&frame[0], &frame[6], &frame[6]), c.type != 7);
    }
}

TEST(OffloadPacket, OnlyASumForSegmentsLeavesTheLengthOut) {
    ENGINE_BENCH bench;
    const auto sum = [&](uint32_t size, uint32_t offloads) {
        return Big(OffloadPacket(bench, 6, size, offloads), 50, 2);
    };
    const uint32_t without = sum(55, VEK_CAPABILITY_TSO);
    EXPECT_EQ(sum(54, VEK_CAPABILITY_TSO), without + 20);
    EXPECT_EQ(sum(55, VEK_CAPABILITY_IPV4_CHECKSUM | VEK_CAPABILITY_TCP_CHECKSUM), without + 21);
}

TEST(OffloadPacket, TheHeadersOfATunnelAreNoPayloadToSegment) {
    for (const char* family : {"brenq", "lorvex device=0x1306"}) {
        for (const uint8_t type : {6, 13, 16}) {
            SCOPED_TRACE(std::string(family) + " " + std::to_string(type));
            ENGINE_BENCH bench(family);
            ASSERT_TRUE(bench.HasLink());
            (void)VekSetTxDescriptorType(bench.Handle, 1);
            ASSERT_EQ(VekSetTransmitUnit(bench.Handle, 1), VEK_SUCCESS);
            ASSERT_EQ(VekSetReceiveUnit(bench.Handle, 1), VEK_SUCCESS);
            ASSERT_EQ(VekSetChecksumOffload(bench.Handle, VEK_CAPABILITY_TSO), VEK_SUCCESS);
            const TEST_FRAME frame = OffloadPacket(bench, type, 300, VEK_CAPABILITY_TSO);
            ASSERT_EQ(SendTestFrame(bench.Handle, frame), VEK_SUCCESS);
            EXPECT_EQ(ReceiveTestFrame(bench.Handle).size(), 300u);
        }
    }
}

TEST(OffloadPacket, TheCtsl3TrailerFitsAndCountsInTheIpHeader) {
    ENGINE_BENCH bench;
    for (const uint32_t size : {200, 201, 16384}) {
        const TEST_FRAME frame = OffloadPacket(bench, 50, size, 0);
        const uint32_t padding = frame.at(frame.size() - 18);
        EXPECT_EQ(frame.size(), std::min(size, 16363u) + padding + 18);
        EXPECT_EQ((frame.size() - 18) % 4, 0u);
        EXPECT_EQ(Big(frame, 16, 2), frame.size() - 14);
        EXPECT_TRUE(HasRightIpChecksum(frame, 14));
    }
}

TEST(Segmentation, CutsWhatFitsTheAreaAndRefusesTheRest) {
    const struct {
        uint8_t type;
        uint32_t size, segment_size;
        int count;  // -1: refused
    } cases[] = {
        {6, 54 + 300, 100, 3}, {7, 62 + 101, 100, 2}, {6, 54, 100, 0},   {6, 200, 0, -1},
        {6, 54 + 33, 1, -1},   {7, 16384, 512, -1},   {8, 200, 100, -1}, {6, 200, ~0u, 1},
    };
    ENGINE_BENCH bench;
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        TEST_FRAME frame = OffloadPacket(bench, c.type, c.size, VEK_CAPABILITY_TSO);
        bench.Adapter->PacketContext->Slots[0].SegmentSize = c.segment_size;
        const uint32_t ip = c.type == 7 ? 22 : 14;
        frame.at(ip + 33) |= TCP_PSH;
        TEST_FRAME area(TULM_SEGMENT_AREA_BYTES);
        std::vector<uint32_t> lengths(TULM_MAX_SEGMENTS);
        uint32_t count = ~0u;
        EXPECT_EQ(_TulmSegmentTsoPacket(bench.Adapter, frame.data(), frame.size(), area.data(),
                                        lengths.data(), &count),
                  c.count < 0 ? VEK_INVALID_PARAMETER : VEK_SUCCESS);
        ASSERT_EQ(static_cast<int>(count), c.count);
        for (int i = 0, at = 0; i < c.count; at += lengths[i++]) {
            const TEST_FRAME segment(&area[at], &area[at + lengths[i]]);
            EXPECT_EQ(Big(segment, ip + 24, 4), Big(frame, ip + 24, 4) + i * c.segment_size);
            EXPECT_EQ(Big(segment, 12, 2), c.type == 7 ? segment.size() - 14 : 0x0800);
            EXPECT_EQ((segment[ip + 33] & TCP_PSH) == 0, i == 0 && c.count > 1);
            EXPECT_TRUE(HasRightIpChecksum(segment, ip));
        }
    }
}

TEST(FilterPackets, TakeTheirFlowFromTheListOrTheTableWithinTheProtocolMask) {
    const struct {
        uint32_t source, number;
        uint16_t mask;
        uint32_t protocol, port;  // protocol 0: no packet is prepared
    } cases[] = {
        {0, 0, 7, 6, 100}, {0, 4, 7, 17, 101}, {0, 2, 7, 132, 102}, {0, 2, 2, 17, 101},
        {0, 0, 0, 0, 0},   {1, 1, 7, 6, 201},  {1, 1, 4, 132, 201},
    };
    ENGINE_BENCH bench;
    bench.Handle->Table.GetFilterCapability = [](auto, auto) { return 3u; };
    bench.Handle->EnabledOffloads = VEK_CAPABILITY_FIVE_TUPLE;
    VEK_FIVE_TUPLE_CONFIGURATION& record = bench.Handle->FiveTuple;
    record.Filters = VekAllocate<VEK_FIVE_TUPLE_FILTER>(bench.Handle->FiveTupleTableSize = 3);
    for (uint8_t i = 0; i < 3; ++i) {
        record.Filters[i].SourcePort = 100 + i, record.Filters[i].Protocol = i;
        record.Generated[i].SourcePort = 200 + i;
    }
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        record.PacketSource = c.source;
        record.ProtocolMask = c.mask;
        (void)_TulmClearPacketHeaders(bench.Adapter);
        TULM_TXRX_PARAMETERS parameters = TestPackets(1);
        EXPECT_EQ(_TulmBuildFiveTupleTestPacket(bench.Adapter, &parameters, c.number), VEK_SUCCESS);
        EXPECT_EQ(record.CurrentFilter, c.number % 3);
        ASSERT_EQ(PacketTypeOf(parameters.PacketFormat), c.protocol != 0 ? 55u : 2u);
        if (c.protocol == 0) continue;
        TEST_FRAME frame(TULM_MAX_PACKET_SIZE);
        ASSERT_NE(
            _TulmBuildTestPacket(bench.Adapter, &parameters, nullptr, 0, nullptr, frame.data()), 0);
        EXPECT_EQ(frame[23], c.protocol);
        EXPECT_EQ(Big(frame, 34, 2), c.port);
    }
}

TEST(FilterPackets, TheAdapterHashesAnRssPacketAsItsRowSays) {
    const TULM_RSS_TEST_CASE rows[] = {
        {{0, 0, 0, 0xC75C'6F02},
         {0, 0, 0, 0x4145'8C53},
         14230,
         4739,
         0xC626'B0EA,
         TULM_RSS_IPV4_TCP},
        {{0x2501'3FFE, 0x1FFF'0200, 0, 0x0007'0000},
         {0x2501'3FFE, 0x0003'0200, 0, 0x0001'0000},
         2794,
         1766,
         0x4020'7D3D,
         TULM_RSS_IPV6_TCP},
    };
    ENGINE_BENCH bench;
    ASSERT_EQ(VekSetChecksumOffload(bench.Handle, VEK_CAPABILITY_RSS), VEK_SUCCESS);
    for (uint32_t row = 0; row < 2; ++row) {
        TULM_TXRX_PARAMETERS parameters = TestPackets(1);
        TEST_FRAME frame(TULM_MAX_PACKET_SIZE);
        frame.resize(
            _TulmBuildRssTestPacket(bench.Adapter, &parameters, rows, row, nullptr, frame.data()));
        const uint32_t queue = VekReadRetaEntry(bench.Handle, rows[row].ExpectedHash);
        ASSERT_EQ(VekSetCurrentRxQueue(bench.Handle, queue), VEK_SUCCESS);
        ASSERT_EQ(SendTestFrame(bench.Handle, frame), VEK_SUCCESS);
        uint32_t flags;
        EXPECT_EQ(ReceiveTestFrame(bench.Handle, queue, &flags), frame);
        EXPECT_EQ(bench.Handle->LastReceiveHash, rows[row].ExpectedHash);
    }
}

TEST(HexText, ReadsUpToTheSemicolonTheRoomOrTenCharactersAByte) {
    const struct {
        const char* text;
        TEST_FRAME bytes;
    } cases[] = {{"0a 1B;ff", {0x0A, 0x1B}},
                 {"123", {0x12, 0x31, 0x23, 0x12}},
                 {"", {}},
                 {"xyz", {}},
                 {"1;", {}}};
    for (const auto& c : cases) {
        std::FILE* file = std::tmpfile();
        std::fputs(c.text, file);
        std::rewind(file);
        TEST_FRAME bytes(4);
        bytes.resize(_TulmReadHexPacket(file, bytes.data(), 4));
        std::fclose(file);
        EXPECT_EQ(bytes, c.bytes) << c.text;
    }
}

}  // namespace
