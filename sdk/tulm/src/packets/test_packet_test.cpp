// The bytes of built frames, judged by the simulated controllers' own parser and checksums.
#include "packets/test_packet.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>

#include "adapters/adapter_fixture.h"
#include "engine/engine.h"
#include "machine/models/brenq/traffic_model.h"
#include "machine/parts/frame.h"
#include "module5/traffic/brenq_receive.h"
#include "packets/assembly.h"
#include "packets/byte_order.h"
#include "packets/checksums.h"
#include "packets/fixed_frames.h"
#include "packets/header_chain.h"
#include "packets/packet_data.h"
#include "packets/sctp.h"
#include "testing/traffic_fixture.h"
#include "tulm/test_support.h"

namespace {

using BYTES = std::vector<uint8_t>;
constexpr uint8_t kPeer[] = {2, 0, 0, 0, 0, 7};

uint32_t Big(const BYTES& frame, uint32_t at, uint32_t size) {
    return MachineGetBig(&frame.at(at + size - 1) - (size - 1), size);
}
BYTES Cut(const BYTES& frame, size_t at, size_t size) {
    at = std::min(at, frame.size());
    return {frame.begin() + at, frame.begin() + at + std::min(size, frame.size() - at)};
}

uint32_t tag_registers[2];

struct BUILDER : WATCHED_ADAPTER {
    BUILDER() {
        EXPECT_EQ(_TulmAllocatePacketContext(Adapter), VEK_SUCCESS);
        Slots = Adapter->PacketContext->Slots;
        TulmSeedRandom();
        std::srand(1);
        tag_registers[0] = tag_registers[1] = 0;
        Handle->Table.GetFlexFilterData = [](auto, uint32_t tag, uint32_t* first, uint32_t* second,
                                             uint32_t* length, uint32_t* mode, uint32_t* off) {
            *first = tag_registers[0], *second = tag_registers[1];
            *length = tag == VEK_CAPABILITY_CTSL3 ? 19 : 18, *mode = 16, *off = 17;
            return VEK_SUCCESS;
        };
        Handle->Table.SetManageabilityFilters = [](auto, uint32_t first, uint32_t second) {
            tag_registers[0] = first, tag_registers[1] = second;
            return VEK_SUCCESS;
        };
    }
    BYTES Build(uint8_t type, uint32_t size) {
        Asked.PacketFormat = TulmPacketFormat(type, TULM_PATTERN_INCREMENTING);
        Asked.PacketSize = size;
        return Again();
    }
    BYTES Again() {
        return Cut(Buffer, 0,
                   _TulmBuildTestPacket(Adapter, &Asked, kPeer, 0, nullptr, Buffer.data()));
    }
    void Chain(const std::vector<uint32_t>& types) {
        (void)_TulmClearPacketHeaders(Adapter);
        for (const uint32_t type : types) _TulmAddPacketHeader(Adapter, type);
        Adapter->PacketContext->ChainPrepared = true;
    }
    void Associate(uint32_t mode) {
        Handle->IpSec.Associations = VekAllocate<VEK_IPSEC_ASSOCIATION>();
        Handle->IpSecTableSize = 1;
        *Handle->IpSec.Associations = {{}, 0, {0, 0, 0, 0x0A000002}, 0x1234, mode, 77, 5, 0, 0, {}};
    }

    VEK_ADAPTER_HANDLE Handle = Adapter->VekHandle;
    TULM_HEADER_SLOT* Slots;
    TULM_TXRX_PARAMETERS Asked{};
    BYTES Buffer = BYTES(TULM_MAX_PACKET_SIZE, 0xEE);
};

// Follows the IP packet at `at` inwards, checks each length and checksum, and names what it met.
// `shim` bytes stand behind protocol 50, and `hidden` is the protocol behind them.
std::string CheckIp(const BYTES& frame, uint32_t at, uint32_t shim = 16, uint32_t hidden = 6,
                    uint32_t trailer = 0) {
    MACHINE_HEADERS headers;
    const bool ipv4 = frame.at(at) >> 4 == 4;
    headers.Network = ipv4 ? MACHINE_NETWORK::IPV4 : MACHINE_NETWORK::IPV6;
    headers.NetworkAt = at;
    headers.TransportAt = at + (ipv4 ? (frame[at] & 15) * 4 : 40);
    headers.End = frame.size() - trailer;
    EXPECT_EQ(ipv4 ? Big(frame, at + 2, 2) : Big(frame, at + 4, 2) + 40, frame.size() - at);
    if (ipv4) {
        EXPECT_EQ(MachineInternetChecksum(Cut(frame, at, headers.TransportAt - at)), 0);
    }
    uint32_t protocol = frame[at + (ipv4 ? 9 : 6)];
    uint32_t& next = headers.TransportAt;
    const std::string name = ipv4 ? "4" : "6";
    if (protocol == 0) protocol = frame[next], next += 8;
    if (protocol == 51) protocol = frame[next], next += (frame[next + 1] + 2) * 4;
    if (protocol == 50) protocol = hidden, next += shim;
    if (protocol == 47) return name + " gre " + CheckIp(frame, next + 8 + 18);
    if (protocol != 6 && protocol != 17 && protocol != 132) return name;
    headers.Transport = protocol == 6    ? MACHINE_TRANSPORT::TCP
                        : protocol == 17 ? MACHINE_TRANSPORT::UDP
                                         : MACHINE_TRANSPORT::SCTP;
    BYTES right = frame;
    MachinePutTransportChecksum(right, headers);
    EXPECT_TRUE(right == frame) << "checksum of protocol " << protocol;
    if (protocol == 6) return name + " tcp";
    if (protocol == 132) {
        for (next += 12; next < frame.size() && Big(frame, next + 2, 2) >= 4;)
            next += (Big(frame, next + 2, 2) + 3) & ~3u;
        EXPECT_EQ(next, frame.size());
        return name + " sctp";
    }
    EXPECT_EQ(Big(frame, next + 4, 2), headers.End - next);
    if (Big(frame, next + 2, 2) == 1023) return name + " vxlan " + CheckIp(frame, next + 16 + 18);
    return name + " udp";
}

TEST(TestPacket, EveryIpTypeHasRightLengthsAndChecksumsAtEverySize) {
    constexpr uint32_t kTag = 0;  // as long as the outermost slot says
    const struct {
        uint8_t type;
        uint32_t ip;
        const char* holds;
    } cases[] = {
        {5, 14, "6 tcp"},
        {6, 14, "4 tcp"},
        {7, 22, "4 tcp"},
        {8, 14, "4 udp"},
        {9, 22, "4 udp"},
        {12, 14, "4 sctp"},
        {13, 18, "4 gre 4 tcp"},
        {14, 18, "4 gre 4 udp"},
        {15, 18, "4 gre 4 sctp"},
        {16, 18, "4 vxlan 4 tcp"},
        {17, 18, "4 vxlan 4 udp"},
        {18, 18, "4 vxlan 4 sctp"},
        {19, kTag, "4 tcp"},
        {20, 14, "4 tcp"},
        {21, kTag, "4 tcp"},
        {24, 14, "6 udp"},
        {31, 14, "4"},
        {32, 14, "6"},
        {33, 14, "4 tcp"},
        {36, 14, "4 tcp"},
        {37, 14, "4 udp"},
        {38, 14, "4 sctp"},
        {39, 14, "4 udp"},
        {40, 14, "4 udp"},
        {45, kTag, "4"},
        {46, 14, "4"},
        {47, kTag, "4"},
        {48, kTag, "4 udp"},
        {49, kTag, "4 sctp"},
        {50, 14, "4 udp"},
        {51, kTag, "4 udp"},
        {52, kTag, "4 sctp"},
    };
    BUILDER builder;
    builder.Associate(0);
    for (const auto& c : cases) {
        for (const uint32_t size : {0u, 201u, 1500u, 0x4000u, 0x1'0040u}) {
            for (const uint32_t tags : {0u, 3u}) {
                SCOPED_TRACE(testing::Message() << +c.type << " size " << size << " tags " << tags);
                tag_registers[0] = tags << 18 | tags << 16, tag_registers[1] = tags << 19;
                builder.Asked.AddFabricTag = tags != 0;
                const BYTES frame = Cut(builder.Build(c.type, size), tags != 0 ? 8 : 0, ~0u);
                const uint32_t count = _TulmCountPacketHeaders(builder.Adapter->PacketContext);
                ASSERT_FALSE(frame.empty());
                EXPECT_EQ(Cut(frame, c.ip == kTag ? 6 : 0, 6), BYTES(kPeer, kPeer + 6));
                EXPECT_EQ(CheckIp(frame, c.ip == kTag ? builder.Slots[count - 1].Length : c.ip,
                                  16 + 4 * tags,
                                  c.type == 20   ? 6
                                  : c.type == 50 ? 17
                                                 : 253),
                          c.holds);
                if (c.type != 15 && c.type != 18 && size > 200) {
                    EXPECT_GE(frame.size() + 32, std::min(size, 0x4000u));
                }
            }
        }
    }
}

TEST(TestPacket, HeadersHaveTheirDefaultsOnTheWire) {
    const struct {
        uint8_t type;
        uint32_t size, length, at;
        BYTES bytes;
    } cases[] = {
        {0, 300, 300, 254, {254, 255, 0, 1}},
        {1, 0x114, 0x114, 12, {1, 6, 0, 1}},
        {2, 20, 48, 32, {'S', 'T', 'I', 'C', 0, 0, 0, 34, 0, 0, 0, 1, 0, 0, 0, 0}},
        {3, 64, 64, 12, {0x88, 0x88, 0, 1}},
        {4, 100, 100, 12, {0, 86, 0xAA, 0xAA, 3, 0, 0, 0, 8, 0}},
        {6, 100, 100, 12, {8, 0, 0x45, 0, 0, 86, 0, 0, 0, 0, 255, 6}},
        {6, 100, 100, 26, {192, 168, 0, 1, 255, 255, 255, 255, 3,    0xFD, 3,   0xFE,
                           0,   0,   0, 0, 0,   0,   0,   0,   0x50, 0,    255, 255}},
        {10, 130, 132, 31, {14,  6, 0, 0, 0x22, 0,    0, 0,    0x11, 0, 0x29, 0, 0,
                            255, 3, 0, 0, 2,    0x50, 3, 0x50, 0,    0, 0,    0, 1}},
        {23, 0, 64, 12, {0x81, 0, 0, 1, 0x89, 6, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 13}},
        {12, 67, 70, 46, {0, 7, 0, 24, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1, 2, 3, 4, 0, 0, 0}},
        {13, 0, 104, 38, {0x20, 0, 0x65, 0x58, 0, 0, 1, 0, 255}},
        {16, 0, 112, 46, {8, 0, 0, 0, 0, 0, 1, 0, 255}},
        {24, 64, 64, 12, {0x86, 0xDD, 0x60, 0, 0, 0, 0, 10, 17, 64, 0x20, 1}},
        {25, 64, 64, 12, {0x81, 0, 0, 1, 0x88, 0x88}},
        {26, 100, 100, 12, {0x81, 0, 0, 1, 0, 82, 0xAA, 0xAA, 3, 0, 0, 0, 8, 0}},
        {27, 58, 58, 12, {0x88, 0xF7, 1, 2, 0, 44}},
        {27, 58, 58, 39, {4, 5, 6, 1, 0x40, 0xCD, 0xAB}},
        {29, 34, 34, 12, {0, 50}},
        {39, 100, 100, 42, {0, 0, 0, 0, 0, 0, 0, 2, 0, 1, 0x8A, 0x63, 0, 0, 0, 4, 0, 0, 0, 38}},
        {39, 100, 100, 90, {0, 0, 0, 6, 0, 1}},
        {40, 100, 100, 70, {0, 0, 0, 26, 0, 1}},
        {34, 100, 0, 0, {}},  // no associations
        {35, 100, 0, 0, {}},
    };
    BUILDER builder;
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        builder.Adapter->PacketContext->PacketSequence = 1;
        const BYTES frame = builder.Build(c.type, c.size);
        EXPECT_EQ(frame.size(), c.length);
        EXPECT_EQ(Cut(frame, c.at, c.bytes.size()), c.bytes);
    }
}

TEST(TestPacket, CrcsCoverTheBytesOnTheWire) {
    BUILDER builder;
    builder.Asked.CalculatePacketDataCrc = true;
    BYTES frame = builder.Build(2, 99);
    BYTES crc = Cut(frame, 44, 4);
    std::ranges::reverse(crc);
    std::fill_n(&frame[44], 4, 0);
    EXPECT_EQ(Cut(MachineWithCheckSequence(frame), 99, 4), crc);

    frame = builder.Build(10, 130);
    EXPECT_EQ(MachineWithCheckSequence(Cut(frame, 32, 92)), Cut(frame, 32, 96));
    EXPECT_EQ(Cut(frame, 128, 4), BYTES({0x42, 0, 0, 0}));
    EXPECT_EQ(builder.Handle->Configuration.FcoeFrameLength, 132);
    builder.Slots[0].FcCrc = false;
    uint32_t value;
    _TulmBuildFcoePacket(builder.Adapter, &builder.Asked, &value, builder.Buffer.data());
    EXPECT_EQ(value, Big(frame, 124, 4));
    EXPECT_EQ(Big(builder.Buffer, 124, 4), 0u);

    builder.Chain({37, 31, 3});
    builder.Slots[2].AppendCrc = true;
    frame = builder.Build(55, 0x4000);
    EXPECT_TRUE(MachineWithCheckSequence(frame) == builder.Buffer);
}

TEST(TestPacket, ACallersChainBuildsTwiceAndTheParsingChecksumsAgree) {
    const struct {
        std::vector<uint32_t> chain;
        const char* holds;
    } cases[] = {
        {{36, 31, 3}, "4 tcp"},     {{37, 31, 3}, "4 udp"}, {{38, 31, 3}, "4 sctp"},
        {{36, 32, 3}, "6 tcp"},     {{37, 32, 3}, "6 udp"}, {{36, 33, 32, 3}, "6 tcp"},
        {{36, 34, 31, 3}, "4 tcp"},
    };
    BUILDER builder;
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        builder.Chain(c.chain);
        for (TULM_HEADER_SLOT& slot : std::span(builder.Slots, c.chain.size())) {
            if (slot.Type == 31 || slot.Type == 36)
                std::memcpy(slot.Header + 20, "\1\2\3\4\5\0\7", 7);
            if (slot.Type == 32 && c.chain.size() == 3) {
                slot.ExtensionArea[0] = std::exchange(slot.Header[6], 0);
                slot.ExtensionLength = 8, slot.HasExtensions = true;
            }
        }
        BYTES frame = builder.Build(55, 201);
        EXPECT_EQ(CheckIp(frame, 14), c.holds);
        EXPECT_EQ(builder.Again(), frame);

        BYTES host = frame;
        uint16_t at = 0;
        if (c.chain[0] != 38)
            (void)_TulmApplyPacketHeaders(builder.Adapter, c.chain.size(), host.data());
        const uint32_t sum =
            c.chain[0] == 36
                ? _TulmCalculateTcpChecksum(builder.Adapter, host.data(), &at, 0, host.size())
            : c.chain[0] == 37
                ? _TulmCalculateUdpChecksum(builder.Adapter, host.data(), &at, host.size(), 0)
                : _TulmCalculateSctpCrc(builder.Adapter, host.data(), &at, host.size(), 1);
        EXPECT_EQ(sum, Big(frame, at, c.chain[0] == 38 ? 4 : 2));
    }
}

TEST(TestPacket, TheParsingChecksumsStayInsideARandomFrame) {
    BUILDER builder;
    constexpr uint8_t kTelling[] = {0, 0, 0, 4, 6, 8, 17, 41, 43, 50, 51, 60, 0x40, 0x45, 0x60};
    uint32_t found = 0;
    for (int round = 0; round < 20'000; ++round) {
        BYTES frame(1 + std::rand() % 120);
        for (uint8_t& byte : frame) byte = kTelling[std::rand() % sizeof kTelling];
        const uint16_t size = frame.size();
        uint16_t tcp = 0, udp = 0, sctp = 0;
        _TulmCalculateTcpChecksum(builder.Adapter, frame.data(), &tcp, round % 3, size);
        _TulmCalculateUdpChecksum(builder.Adapter, frame.data(), &udp, size, round % 2);
        _TulmCalculateSctpCrc(builder.Adapter, frame.data(), &sctp, size, 1);
        for (const uint16_t at : {tcp, udp, sctp}) ASSERT_TRUE(at == 0 || at + 2 <= size) << round;
        found += tcp != 0 && udp != 0;
    }
    EXPECT_GT(found, 100u);
}

TEST(TestPacket, ThePseudoHeaderSumNeedsNoPayload) {
    BUILDER builder;
    BYTES frame = builder.Build(8, 100);
    (void)_TulmApplyPacketHeaders(builder.Adapter, 3, frame.data());
    uint16_t at = 0;
    EXPECT_EQ(_TulmCalculateUdpChecksum(builder.Adapter, frame.data(), &at, 42, 1),
              0xC0A8 + 1 + 17 + 66);
    EXPECT_EQ(at, 40);
}

TEST(TestPacket, AnInvalidChainGivesNoFrameButCounts) {
    const struct {
        const char* what;
        std::vector<uint32_t> chain;
        uint32_t slot, at;
        BYTES bytes;
    } cases[] = {
        {"protocol", {36, 31, 3}, 1, 8, {17}},
        {"a caller's checksum", {36, 31, 3}, 0, 16, {1}},
        {"SYN with FIN", {36, 31, 3}, 0, 12, {3}},
        {"44 bytes of options", {36, 31, 3}, 0, 20, BYTES(40, 1)},
        {"VLAN 0 around SCTP", {38, 31, 25}, 2, 14, {0}},
        {"long credential", {39, 37, 31, 3}, 0, 20, {0, 0, 0, 1}},
        {"short tunnel", {53, 31}, 0, 0, {}},
        {"ESP without IP", {34}, 0, 0, {}},
        {"TCP alone", {36}, 0, 0, {}},
        {"CTSL2 without IP", {42}, 0, 0, {}},
    };
    BUILDER builder;
    builder.Asked.AddFabricTag = true;
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        builder.Chain(c.chain);
        std::ranges::copy(c.bytes, builder.Slots[c.slot].Header + c.at);
        EXPECT_EQ(builder.Build(55, 200), BYTES());
        EXPECT_EQ(builder.Adapter->PacketContext->PacketSequence, &c - cases + 2);
    }
    builder.Asked.EnableCustomProtocolInfo = true;
    builder.Chain({36, 31});
    EXPECT_EQ(builder.Build(16, 200), BYTES());  // nine headers
}

TEST(TestPacket, AFabricTagDoesNotMakeFramesGrow) {
    BUILDER builder;
    builder.Asked.AddFabricTag = true;
    builder.Adapter->PacketContext->FabricTag[1] = 0x01020304;
    EXPECT_EQ(Cut(builder.Build(2, 64), 4, 5), BYTES({1, 2, 3, 4, 2}));
    EXPECT_EQ(builder.Again().size(), 72u);
    EXPECT_EQ(builder.Asked.PacketSize, 72u);
    EXPECT_EQ(builder.Handle->FramesTagged, 1);
    for (const uint8_t type : {2, 10}) EXPECT_EQ(builder.Build(type, 99'999).size(), 0x4000u);

    builder.Associate(1);
    for (const uint32_t bound : {0, 1500}) {
        builder.Asked.MaxRandomPacketSize = bound;
        for (const uint8_t type : {12, 20, 34}) {  // padding, room for a trailer, a trailer
            const size_t first = builder.Build(type, 201).size();
            EXPECT_EQ(builder.Again().size(), first) << +type;
        }
    }
    builder.Build(2, 64);
    builder.Asked.AddFabricTag = false;
    EXPECT_EQ(builder.Again().size(), 64u);
}

TEST(TestPacket, RandomSizesKeepToTheBoundsAndTheHeader) {
    BUILDER builder;
    builder.Asked.GenerateRandomPacketSize = true;
    builder.Asked.MinRandomPacketSize = 40, builder.Asked.MaxRandomPacketSize = 51;
    uint64_t seen = 0;
    for (int i = 0; i < 100; ++i) seen |= 1ull << builder.Build(2, 0).size();
    EXPECT_EQ(seen, 15ull << 48);
    EXPECT_EQ(builder.Asked.MinRandomPacketSize, 48u);
}

TEST(TestPacket, EspGetsItsTrailerAndTheAssociationItsCount) {
    BUILDER builder;
    builder.Associate(1);
    builder.Asked.MaxRandomPacketSize = 1500;
    const BYTES frame = builder.Build(33, 101);
    ASSERT_EQ(frame.size(), 122u);
    EXPECT_EQ(CheckIp(frame, 14, 16, 6, 21), "4 tcp");
    EXPECT_EQ(Cut(frame, 30, 12), BYTES({10, 0, 0, 2, 0, 0, 0x12, 0x34, 0, 0, 0, 6}));
    EXPECT_EQ(Cut(frame, 50, 12), BYTES({4, 1, 0, 23, 0, 0, 0, 77, 0, 0, 0, 45}));
    EXPECT_EQ(Cut(frame, 101, 6), BYTES({0, 1, 2, 3, 6, 0}));
    EXPECT_EQ(builder.Handle->Configuration.EspTrailerLength, 21);
    EXPECT_EQ(builder.Handle->Configuration.IpHeaderLength, 20 + 16 + 21);
    builder.Asked.MaxRandomPacketSize = 99'999;
    EXPECT_EQ(Big(builder.Build(34, 0x4000), 38, 4), 7u);

    builder.Handle->EnabledOffloads = VEK_CAPABILITY_TSO;
    const BYTES whole = builder.Build(34, 101);
    EXPECT_EQ(whole.size(), 101u);
    EXPECT_EQ(Cut(whole, 24, 6), BYTES({0, 0, 192, 68, 0, 1}));
    EXPECT_EQ(Big(whole, 66, 2), 0xC044 + 1 + 0x0A00 + 2 + 6u);
}

TEST(TestPacket, TagsFollowTheAdaptersRegisters) {
    BUILDER builder;
    const auto with_two_vlans = [&](uint8_t type) {
        BYTES frame;
        do frame = builder.Build(type, 200);
        while (builder.Slots[1].VlanTagCount != 2);
        EXPECT_EQ(Cut(frame, 12, 8), BYTES({0x81, 0, 0, 30, 0x81, 0, 0, 100}));
        return frame;
    };
    tag_registers[0] = 2 << 18, tag_registers[1] = 0xF0101234;
    EXPECT_EQ(Cut(with_two_vlans(45), 20, 9), BYTES({0x12, 0x34, 0, 0, 1, 0, 8, 0, 0x45}));
    EXPECT_EQ(Cut(builder.Build(20, 200), 34, 24),
              BYTES({0, 8,    0,    0,    2, 0xDA, 0x54, 0x87, 0x34, 0, 0, 0,
                     2, 0xDA, 0x54, 0x87, 6, 0,    0,    1,    0,    0, 0, 1}));
    tag_registers[0] = 30 << 18;  // too many
    EXPECT_EQ(Cut(with_two_vlans(47), 20, 5), BYTES({0x88, 0x47, 8, 0, 0x45}));
    tag_registers[0] = 1 << 18 | 3 << 16;
    const BYTES frame = with_two_vlans(47);
    EXPECT_EQ(Cut(frame, 20, 12), BYTES({8, 0, 0x45, 0, 0, 152, 0, 0, 0, 0, 255, 47}));
    EXPECT_EQ(Cut(frame, 42, 7), BYTES({0, 0, 0x88, 0x48, 0, 0, 0x45}));
    EXPECT_EQ(tag_registers[0], 0x00078848u);
    EXPECT_EQ(tag_registers[1], 0xF0640800u);
}

TEST(TestPacket, TheAdapterLearnsTheLayoutOfATunnel) {
    BUILDER builder;
    builder.Handle->TsoSegmentSize = 500;
    builder.Build(16, 200);
    const VEK_ADAPTER_CONFIGURATION& c = builder.Handle->Configuration;
    EXPECT_EQ(
        std::vector<uint32_t>({c.Packet, c.MacHeaderLength, c.IpHeaderLength, c.L4HeaderLength,
                               c.L4Protocol, c.TcpHeaderOffset, c.SegmentSize, c.PayloadLength,
                               c.OuterIpHeaderLength, c.TunnelLength}),
        std::vector<uint32_t>({0x1032, 18, 20, 20, 1, 76, 500, 88, 20, 34}));
    builder.Handle->EnabledOffloads = VEK_CAPABILITY_SCTP_TX_CRC;
    EXPECT_EQ(Big(builder.Build(15, 0), 92, 4), 0u);
}

TEST(TestPacket, ChunksConvertBothWaysAndServeOneBuild) {
    BUILDER builder;
    builder.Chain({38, 31, 3});
    builder.Asked.GenerateRandomPacketSize = true;
    const BYTES data = {1, 2, 3, 4, 5}, huge(0x4000);
    for (const uint32_t kind : {1, 15, 8, 0})
        _TulmAddSctpChunk(builder.Adapter, &builder.Asked, 0, kind, data.data(), 5);
    _TulmAddSctpChunk(builder.Adapter, &builder.Asked, 0, 0, huge.data(), huge.size());
    const BYTES frame = builder.Build(55, 0);
    EXPECT_EQ(frame.size(), 46u + 12 + 12 + 4 + 24);
    EXPECT_EQ(CheckIp(frame, 14), "4 sctp");
    EXPECT_EQ(Cut(frame, 46, 18), BYTES({1, 0, 0, 9, 4, 3, 2, 1, 5, 0, 0, 0, 0x84, 0, 0, 9, 1, 2}));
    BYTES turned = frame;
    (void)_TulmApplyPacketHeaders(builder.Adapter, 3, turned.data());
    EXPECT_EQ(Cut(turned, 76, 2), BYTES({24, 0}));
    (void)_TulmWritePacketHeaders(builder.Adapter, 3, turned.data());
    EXPECT_EQ(turned, frame);
    EXPECT_EQ(builder.Again().size(), 46u);
}

TEST(TestPacket, PatternsAndControlFrames) {
    BUILDER builder;
    const uint8_t* mac = builder.Adapter->MacAddress;
    const struct {
        uint16_t pattern;
        BYTES bytes;
    } cases[] = {
        {3, {2, 0, 0, 0, 0, 7, 2, 0}},
        {6, {0xAA, 0xAA}},
        {8, {10, 12, 14, 5, 3, 10}},
        {9, {3, 0, 3}},
        {10, {0, 8, 0x80, 0}},
        {14, {255, 255, 255, 255, 255, 255, mac[0], mac[1]}},
        {99, {0, 0}},
    };
    for (const auto& c : cases) {
        BYTES payload(c.bytes.size(), 0xEE);
        _TulmFillPacketPayload(builder.Adapter, c.pattern, payload.data(), payload.size(), kPeer,
                               6);
        EXPECT_EQ(payload, c.bytes) << c.pattern;
    }
    const uint16_t values[] = {0x1FF, 1, 2, 3, 4, 5, 6, 7, 8};
    const struct {
        uint32_t kind;
        BYTES bytes;
    } frames[] = {
        {0, {0x88, 8, 0, 1, 1, 255}},
        {1, {0x88, 8, 1, 1, 1, 255, 0, 1, 0, 2, 0, 3, 0, 4, 0, 5, 0, 6, 0, 7, 0, 8}},
        {2, {0x81, 0, 0, 0, 0x88, 0x86, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0x88, 0x86}},
        {7, {0x88, 8, 0, 1}},
    };
    for (auto c : frames) {
        EXPECT_EQ(
            _TulmBuildBcnTestFrame(builder.Adapter, nullptr, c.kind, values, builder.Buffer.data()),
            60);
        c.bytes.resize(48);
        EXPECT_EQ(Cut(builder.Buffer, 12, 48), c.bytes) << c.kind;
    }
}

TEST(TestPacket, TheRingGetsANewPacketForEverShorterRuns) {
    BUILDER builder;
    builder.Handle->Table.LoadPackets = [](auto, auto, auto data, auto, auto, uint32_t* count) {
        const uint32_t sequence = static_cast<const uint8_t*>(data)[43];
        WATCHED_ADAPTER::Current().Note(std::to_string(sequence) + "x" +
                                        std::to_string(int(*count)));
        return VEK_TIMEOUT;
    };
    builder.Handle->Table.GetTransmitDescriptorCount = [](auto, uint32_t* count) {
        *count = 3;
        return VEK_SUCCESS;
    };
    builder.Handle->Table.GetTxQueueCount = [](auto) { return 1u; };
    builder.Handle->Table.GetCurrentTxQueue = [](auto) { return 0u; };
    builder.Asked.PacketFormat = TulmPacketFormat(2, 2);
    EXPECT_EQ(_TulmLoadPacketRing(builder.Adapter, &builder.Asked, kPeer), VEK_SUCCESS);
    EXPECT_EQ(builder.Calls, "1x-1 2x3 3x2 4x1");
}

// Builds on an adapter whose frames come back to it.
struct LOOPED_BUILDER : LISTED_ADAPTER {
    LOOPED_BUILDER() {
        RequireSuccess(Open(kTrafficFlags), "opening");
        StartTraffic(Adapter->VekHandle);
        BrenqModelLoopMac(Bench.Device);
    }
    BYTES Build(uint8_t type) {
        Asked.PacketFormat = TulmPacketFormat(type, TULM_PATTERN_INCREMENTING);
        Asked.PacketSize = 301;
        BYTES frame(TULM_MAX_PACKET_SIZE);
        frame.resize(_TulmBuildTestPacket(Adapter, &Asked, nullptr, 0, nullptr, frame.data()));
        return frame;
    }
    BYTES RoundTrip(const BYTES& frame) {
        EXPECT_EQ(SendTestFrame(Adapter->VekHandle, frame), VEK_SUCCESS);
        return ReceiveTestFrame(Adapter->VekHandle, 0, &Flags);
    }

    TULM_TXRX_PARAMETERS Asked{};
    uint32_t Flags = 0;
};

TEST(TestPacket, EveryTypeComesBackFromTheAdapterWithoutAChecksumError) {
    LOOPED_BUILDER builder;
    for (uint8_t type = 0; type <= 55; ++type) {
        SCOPED_TRACE(+type);
        const BYTES frame = builder.Build(type);
        ASSERT_EQ(frame.empty(), IsOneOf(type, 28, 30, 33, 34, 35, 41, 42, 43, 44, 53, 54));
        if (frame.empty()) continue;
        EXPECT_EQ(builder.RoundTrip(frame), frame);
        EXPECT_EQ(builder.Flags, 1u);
    }
    BYTES damaged = builder.Build(6);
    damaged.back() ^= 1;
    builder.RoundTrip(damaged);
    EXPECT_EQ(builder.Flags, 1 | BRENQ_RECEIVED_BAD_L4_CHECKSUM);
}

TEST(TestPacket, TheLayoutLeadsTheAdapterToTheChecksumFields) {
    const struct {
        uint8_t type;
        uint32_t ip;
        const char* holds;
        std::vector<uint32_t> fields;
    } cases[] = {
        {5, 14, "6 tcp", {70}},
        {6, 14, "4 tcp", {24, 50}},
        {9, 22, "4 udp", {32, 48}},
        {12, 14, "4 sctp", {24, 42}},
        {13, 18, "4 gre 4 tcp", {28, 74, 100}},
        {15, 18, "4 gre 4 sctp", {28, 74, 92}},
        {17, 18, "4 vxlan 4 udp", {28, 82, 98}},
    };
    LOOPED_BUILDER builder;
    builder.Adapter->VekHandle->EnabledOffloads =
        VEK_CAPABILITY_IPV4_CHECKSUM | VEK_CAPABILITY_TCP_CHECKSUM | VEK_CAPABILITY_UDP_CHECKSUM |
        VEK_CAPABILITY_SCTP_TX_CRC;
    for (const auto& c : cases) {
        SCOPED_TRACE(+c.type);
        BYTES frame = builder.Build(c.type);
        for (const uint32_t field : c.fields) Put16(&frame.at(field), 0);
        frame = builder.RoundTrip(frame);
        ASSERT_FALSE(frame.empty());
        EXPECT_EQ(CheckIp(frame, c.ip), c.holds);
    }
}

}  // namespace
