/*
 * Checks the offload setup from two sides. One test sends a frame for each pair of offload mask
 * and packet description and compares the descriptors that it finds in the ring. The others look
 * at what arrives: checksums against those computed in software, the segments of a large packet,
 * and an FCoE frame's CRC and trailer. The last one covers a ring without room for a context and
 * its data. Offloads are set by writing to the handle, so the code that switches them on in the
 * controller is not involved.
 */
#include "module3/traffic/lorvex_offload_descriptors.h"

#include <gtest/gtest.h>

#include <array>

#include "machine/models/lorvex/traffic_model.h"
#include "module3/traffic/lorvex_traffic_fixture.h"

namespace {

using WORDS = std::array<uint32_t, 4>;

// The values are chosen to be recognisable in the descriptors: the ESP trailer of 18 shows up as
// 0x12, and the payload of 8000 differs from the 100 bytes that are really sent.
VEK_ADAPTER_CONFIGURATION Description(uint16_t packet, uint16_t protocol) {
    VEK_ADAPTER_CONFIGURATION description{};
    description.Packet = packet;
    description.MacHeaderLength = 14;
    description.IpHeaderLength = description.L4HeaderLength = 20;
    description.Ipv4 = description.Changed = 1;
    description.L4Protocol = protocol;
    description.SegmentSize = 1448;
    description.PayloadLength = 8000;
    description.EspTrailerLength = 18;
    description.OuterIpHeaderLength = 0x28;
    description.TunnelLength = 0x1E;
    return description;
}

// Replaces the whole configuration, so fields such as FcoeFrameLength and SegmentSize have to be
// changed after this call.
void Offload(VEK_ADAPTER_HANDLE handle, uint32_t mask,
             const VEK_ADAPTER_CONFIGURATION& description) {
    handle->EnabledOffloads = mask;
    handle->Configuration = description;
}

TEST(LorvexOffloadDescriptors, FollowMaskAndDescription) {
    // kHeaders is word 0 of the context, 0x1C14: 14 bytes of MAC header from bit 9 on and 20 bytes
    // of IP header. kSize is the length of the 100-byte frame, in the payload field from bit 14
    // on.
    constexpr uint32_t kHeaders = 14 << 9 | 20, kSize = 100 << 14;
    struct {
        const char* what;
        uint32_t mask;
        uint16_t packet, protocol;
        WORDS context;  // all zeros: none is posted
        uint32_t added_to_word2, word3;
        uint16_t device = kLorvexV129;
        uint16_t fcoe_length = 0;
    } const cases[] = {
        {"segmentation",
         0x2004,
         0x10,
         1,
         {kHeaders, 0, 0x2020'0C00, 1448 << 16 | 20 << 8},
         0x8000'0000,
         0x300 | 8000 << 14},
        {"coalescing",
         0x2'0000,
         0x10,
         1,
         {kHeaders, 0, 0x2020'0C00, 1448 << 16 | 20 << 8},
         0x8000'0000,
         0x300 | 8000 << 14},
        {"UDP", 0x2008, 0x22, 0, {kHeaders, 0, 0x2020'0400, 0}, 0, 0x200 | kSize},
        {"IP alone", 0x1, 0x02, 2, {kHeaders, 0, 0x2020'1400, 0}, 0, 0x100 | kSize},
        {"SCTP before segmentation and checksums",
         0x20'200D,
         0x30,
         2,
         {kHeaders, 0, 0x2020'1400, 0},
         0,
         0x300 | kSize},
        {"TCP in a UDP tunnel",
         0x20'000D,
         0x1030,
         1,
         {kHeaders, 0x1E28'0000, 0x2020'0C00, 0},
         0x2'0000,
         0x300 | kSize},
        {"its segments",
         0x2000,
         0x1030,
         1,
         {kHeaders, 0x1E28'0000, 0x2020'0C00, 1448 << 16 | 20 << 8},
         0x8002'0000,
         0x300 | 8000 << 14},
        {"no SCTP on the V128", 0x20'0000, 0x30, 2, {}, 0, kSize, kLorvexV128},
        {"nothing applies", 0x54, 0x20, 0, {}, 0, kSize},
        {"CTSL3", 0x2000'0000, 0x200, 1, {kHeaders, 0, 0x2020'2C12, 0}, 0, 0x400 | kSize},
        {"IPsec", 0x8000, 0x10, 1, {kHeaders, 1, 0x2020'6C12, 0}, 0, 0x400 | kSize},
        {"IPsec takes CTSL3's place",
         0x2000'8000,
         0x200,
         0,
         {kHeaders, 1, 0x2020'6412, 0},
         0,
         0x400 | kSize},
        {"MACsec before IPsec", 0xC000, 0x10, 1, {}, 0x4'0000, kSize},
        {"time stamp", 0x1'0000, 0x20, 0, {}, 0x8'0000, kSize},
        {"time stamp beside a checksum",
         0x1'0004,
         0x10,
         1,
         {kHeaders, 0, 0x2020'0C00, 0},
         0x8'0000,
         0x200 | kSize},
        {"MACsec beside a checksum",
         0x4008,
         0x20,
         0,
         {kHeaders, 0, 0x2020'0400, 0},
         0x4'0000,
         0x200 | kSize},
        {"congestion tag", 0x8'0000, 0x20, 0, {0, 0, 0x2020'0000, 0}, 0, 0x80 | kSize},
        {"FCoE",
         0x80'0000,
         0x80,
         0,
         {0x3800 | 600 % 512, 0x5400, 0x2020'8000, 0},
         0,
         0x80 | kSize,
         kLorvexV129,
         608},
        {"FCoE, too short",
         0x80'0004,
         0x10,
         1,
         {kHeaders, 0, 0x2020'0C00, 0},
         0,
         0x200 | kSize,
         kLorvexV129,
         7},
        {"FCoE, no length", 0x80'0000, 0x80, 0, {}, 0, kSize},
        {"first outer kind",
         0x8,
         0x1820,
         0,
         {kHeaders, 0x1E28'0000, 0x2020'0400, 0},
         0x3'0000,
         0x200 | kSize},
        {"second outer kind",
         0x8,
         0x1020,
         0,
         {kHeaders, 0x1E28'0000, 0x2020'0400, 0},
         0x2'0000,
         0x200 | kSize},
        {"first on the V345A",
         0x8,
         0x820,
         0,
         {kHeaders, 0x1E28'0000, 0x2020'0400, 0},
         0x401'0000,
         0x200 | kSize,
         kLorvexV345A},
    };
    // A new bench for each case, so the descriptors start at slot 0.
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        const LORVEX_LOOPBACK_BENCH bench({.Device = c.device, .DescriptorType = 1});
        VEK_ADAPTER_HANDLE handle = bench.Handle;
        LorvexModelHoldTransmit(bench.Device, true);
        Offload(handle, c.mask, Description(c.packet, c.protocol));
        // Comes after Offload, which would set it back to 0.
        handle->Configuration.FcoeFrameLength = c.fcoe_length;
        // On in every case, so the mask alone decides whether MACsec applies. That is how 0xC000
        // shows that MACsec goes before IPsec.
        handle->LinkSecActive = 1;
        VEK_IPSEC_ASSOCIATION associations[2] = {};
        // The second association encrypts. The IPsec cases therefore expect 1 in word 1 of the
        // context, and both the ESP and the encryption bit in word 2.
        associations[1].Mode = 2;
        // The handle is about to point to an array on this stack. Its own table goes back right
        // after the send, before an ASSERT can leave the test and before the bench is taken down.
        const auto own = std::pair{handle->IpSec, handle->IpSecTableSize};
        handle->IpSec = {associations, 2, 1, 0, 0, 0, 0};
        handle->IpSecTableSize = 2;
        EXPECT_EQ(SendTestFrame(handle, TestFrame(100)), VEK_SUCCESS);
        std::tie(handle->IpSec, handle->IpSecTableSize) = own;

        const lorvex_queue_ring ring = LorvexTxRecord(handle);
        const bool has_context = c.context != WORDS{};
        // A context takes a slot of its own, in front of the data: two slots are used with it and
        // one without.
        ASSERT_EQ(ring.transmit.next_to_use, has_context ? 2u : 1u);
        if (has_context) {
            EXPECT_EQ(std::to_array(_VekLorvexReadSlot(ring, 0).Word), c.context);
        }
        // As an index, has_context is 0 or 1, which is the slot of the data descriptor.
        const LORVEX_DESCRIPTOR data = _VekLorvexReadSlot(ring, has_context);
        // The low 0x64 is the frame's 100 bytes. The case adds the bits that its offload sets on
        // top of the fixed ones.
        EXPECT_EQ(data.Word[2], 0x2B30'0064 | c.added_to_word2);
        EXPECT_EQ(data.Word[3], c.word3);
        // Sending takes note of the description and clears its mark.
        EXPECT_EQ(handle->Configuration.Changed, 0);
    }
}

TEST(LorvexOffloadDescriptors, ChecksumsOnTheWireAreRight) {
    constexpr uint32_t kAll = 0x20'000D, kAllAndSegmentation = 0x20'200D;
    constexpr MACHINE_TRANSPORT kNone = MACHINE_TRANSPORT::OTHER;
    struct {
        LORVEX_TRAFFIC how;
        MACHINE_TRANSPORT transport;
        uint32_t mask;
        uint16_t packet, protocol;
        uint32_t segment_size = 1448;
    } const cases[] = {
        {{kLorvexV128, 0, 1, 1}, MACHINE_TRANSPORT::TCP, 0x5, 0x12, 1},
        {{kLorvexV129, 1, 1, 4}, MACHINE_TRANSPORT::UDP, 0x9, 0x22, 0},
        {{kLorvexV129, 1, 1, 2}, MACHINE_TRANSPORT::SCTP, 0x20'0001, 0x32, 2},
        {{kLorvexV129, 1, 1}, MACHINE_TRANSPORT::TCP, kAll, 0x12, 1},
        {{kLorvexV129, 1, 1}, MACHINE_TRANSPORT::UDP, kAll, 0x22, 0},
        {{kLorvexV129, 1, 1}, MACHINE_TRANSPORT::SCTP, kAll, 0x32, 2},
        {{kLorvexV129, 1, 1}, kNone, kAll, 0x02, 0},
        {{kLorvexV344, 1, 1}, MACHINE_TRANSPORT::UDP, kAllAndSegmentation, 0x22, 0},
        {{kLorvexV344, 1, 1}, MACHINE_TRANSPORT::SCTP, kAllAndSegmentation, 0x32, 2},
        {{kLorvexV344, 1, 1}, MACHINE_TRANSPORT::SCTP, 0x2005, 0x32, 2},
        {{kLorvexV344, 1, 1}, MACHINE_TRANSPORT::TCP, 0x2'0005, 0x12, 1, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.mask << " for " << c.packet);
        const LORVEX_WIRE_BENCH bench(c.how);
        // First a frame with the offloads not yet set, to show that the receiver does notice wrong
        // checksums. Otherwise the clean flags further down would prove nothing.
        uint32_t flags = 0;
        ASSERT_EQ(SendTestFrame(bench.Handle, LorvexIpFrame(c.transport, 30)), VEK_SUCCESS);
        ReceiveTestFrame(bench.Peer, 0, &flags);
        EXPECT_EQ(flags,
                  c.transport == MACHINE_TRANSPORT::UDP || c.transport == kNone ? 0x41u : 0x61u);

        // Set once for 200 frames, so the description has to stay in force after the first send
        // has cleared Changed.
        Offload(bench.Handle, c.mask, Description(c.packet, c.protocol));
        // The last case has coalescing on with a segment size of 0. That rules segmentation out,
        // and the TCP frame must still get its plain checksums.
        bench.Handle->Configuration.SegmentSize = c.segment_size;
        // Covers odd and even lengths, 20 to 219 bytes.
        for (uint32_t payload = 20; payload < 220; ++payload) {
            TEST_FRAME frame = LorvexIpFrame(c.transport, payload);
            ASSERT_EQ(SendTestFrame(bench.Handle, frame), VEK_SUCCESS);
            MachinePutIpChecksum(frame, MachineParseFrame(frame));
            // Mask 0x2005 has segmentation and the IPv4 and TCP checksums, but not the SCTP CRC.
            // The SCTP frame must arrive with its CRC untouched, so none is computed for the
            // expected frame.
            if (c.mask != 0x2005) MachinePutTransportChecksum(frame, MachineParseFrame(frame));
            ASSERT_EQ(ReceiveTestFrame(bench.Peer, 0, &flags), frame);
            // In the case without a CRC the IP checksum is right, and 0x61 has shrunk to 0x21; the
            // transport error 0x20 remains.
            ASSERT_EQ(flags, c.mask != 0x2005 ? 1u : 0x21u);
        }
    }
}

TEST(LorvexOffloadDescriptors, ALargePacketArrivesInSegments) {
    const LORVEX_WIRE_BENCH bench({.DescriptorType = 1});
    // Just segmentation is on. That the segments arrive without error flags shows that it brings
    // the checksums with it.
    Offload(bench.Handle, 0x2000, Description(0x12, 1));
    const TEST_FRAME packet = LorvexIpFrame(MACHINE_TRANSPORT::TCP, 8000);
    ASSERT_EQ(SendTestFrame(bench.Handle, packet), VEK_SUCCESS);
    // 8000 bytes make five segments of 1448 and a last one of 760.
    for (uint32_t at = 0; at < 8000; at += 1448) {
        uint32_t flags = 0;
        const TEST_FRAME segment = ReceiveTestFrame(bench.Peer, 0, &flags);
        // 54 bytes of headers, 14 + 20 + 20, come before each segment's payload.
        ASSERT_EQ(segment.size(), 54 + std::min(1448u, 8000 - at));
        EXPECT_EQ(flags, 1u);
        // Offset 38 is the TCP sequence number, 4 bytes into the header that starts at 34. It must
        // grow by the payload already sent.
        EXPECT_EQ(MachineGetBig(&segment[38], 4), at);
        EXPECT_TRUE(std::equal(segment.begin() + 54, segment.end(), packet.begin() + 54 + at));
    }
    EXPECT_TRUE(ReceiveTestFrame(bench.Peer).empty());
}

TEST(LorvexOffloadDescriptors, AnFcoeFrameGetsItsCrcAndTrailer) {
    const LORVEX_LOOPBACK_BENCH bench({.DescriptorType = 1});
    Offload(bench.Handle, VEK_CAPABILITY_FCOE, Description(0x80, 0));
    // The 100 bytes that are sent plus 8 for the trailer, which the controller appends.
    bench.Handle->Configuration.FcoeFrameLength = 108;
    const TEST_FRAME frame = TestFrame(100);
    ASSERT_EQ(SendTestFrame(bench.Handle, frame), VEK_SUCCESS);
    const TEST_FRAME got = ReceiveTestFrame(bench.Handle);
    ASSERT_EQ(got.size(), 108u);
    // The CRC starts after the 28 header bytes. Leaving out the last 4 bytes, the end of frame, 76
    // remain: 72 bytes of data and the 4 of the CRC.
    EXPECT_EQ(TEST_FRAME(got.begin() + 28, got.end() - 4),
              MachineWithCheckSequence(std::span(frame).subspan(28)));
}

TEST(LorvexOffloadDescriptors, NoPacketGoesWithoutItsContext) {
    const LORVEX_LOOPBACK_BENCH bench({.DescriptorType = 1, .Method = 2});
    LorvexModelHoldTransmit(bench.Device, true);
    // Without offloads each frame takes a single descriptor. After 28 of them there is no longer
    // room for two.
    for (uint32_t n = 0; n < 28; ++n)
        ASSERT_EQ(SendTestFrame(bench.Handle, TestFrame(60)), VEK_SUCCESS);
    Offload(bench.Handle, 0x4, Description(0x12, 1));
    EXPECT_EQ(SendTestFrame(bench.Handle, LorvexIpFrame(MACHINE_TRANSPORT::TCP, 20)),
              VEK_RESOURCE_UNAVAILABLE);
    // Still the number of plain frames: the refused packet has not moved it, so no lone context
    // was handed over.
    EXPECT_EQ(ModelRegister(bench.Device, 0x6018), 28u);
}

}  // namespace
