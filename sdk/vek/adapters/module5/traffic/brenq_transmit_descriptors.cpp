#include "module5/traffic/brenq_transmit_descriptors.h"

#include "adapter.h"

namespace {

// In VEK_ADAPTER_CONFIGURATION::Packet.
constexpr uint16_t kIpPacket = 0x1 | 0x2;
constexpr uint16_t kTcpPacket = 0x10;
constexpr uint16_t kUdpPacket = 0x20;
constexpr uint16_t kGrePacket = 0x800;
constexpr uint16_t kUdpTunnelPacket = 0x1000;
constexpr uint16_t kTunnelPacket = kGrePacket | kUdpTunnelPacket;

enum IP_KIND : uint64_t { IPV6 = 1, IPV4_AS_IT_IS = 2, IPV4_WITH_CHECKSUM = 3 };
enum TUNNEL_KIND : uint64_t { UDP_TUNNEL = 1, GRE_TUNNEL = 2 };
constexpr uint64_t kSwitchToVsi = 3;

struct L4_PROTOCOL {
    VEK_CAPABILITY_MASK Offload;
    uint16_t Packets;  // those that the offload applies to
    uint64_t Kind;     // in the descriptor
};

// By VEK_ADAPTER_CONFIGURATION::L4Protocol.
constexpr L4_PROTOCOL kProtocols[] = {
    {VEK_CAPABILITY_UDP_CHECKSUM, kUdpPacket, 3},
    {VEK_CAPABILITY_TCP_CHECKSUM, kTcpPacket, 1},
    {VEK_CAPABILITY_SCTP_TX_CRC, kTcpPacket | kUdpPacket, 2},
};

constexpr uint16_t kSctp = 2;

constexpr VEK_CAPABILITY_MASK kChecksumOffloads =
    VEK_CAPABILITY_IPV4_CHECKSUM | VEK_CAPABILITY_TCP_CHECKSUM | VEK_CAPABILITY_UDP_CHECKSUM |
    VEK_CAPABILITY_SCTP_TX_CRC;

L4_PROTOCOL ProtocolOf(const VEK_ADAPTER_CONFIGURATION& layout) {
    return layout.L4Protocol < sizeof kProtocols / sizeof *kProtocols
               ? kProtocols[layout.L4Protocol]
               : L4_PROTOCOL{};
}

bool Applies(VEK_ADAPTER_HANDLE handle, VEK_CAPABILITY_MASK offloads, uint16_t packets) {
    return (handle->EnabledOffloads & offloads) != 0 &&
           (handle->Configuration.Packet & packets) != 0;
}

bool WantsL4Checksum(VEK_ADAPTER_HANDLE handle) {
    for (const L4_PROTOCOL& protocol : kProtocols) {
        if (Applies(handle, protocol.Offload, protocol.Packets)) return true;
    }
    return false;
}

IP_KIND IpKind(const VEK_ADAPTER_CONFIGURATION& layout) {
    if (layout.Ipv4 == 0) return IPV6;
    return layout.Ipv4 == 1 ? IPV4_WITH_CHECKSUM : IPV4_AS_IT_IS;
}

// TCP in a UDP tunnel has the same bits as SCTP; the protocol tells them apart.
bool AsksForSegmentation(const VEK_ADAPTER_CONFIGURATION& layout) {
    return (layout.Packet & kTcpPacket) != 0 && layout.L4Protocol != kSctp &&
           layout.SegmentSize != 0;
}

BRENQ_SLOT SegmentationContext(const VEK_ADAPTER_CONFIGURATION& layout) {
    uint64_t fields = PutBits(BRENQ_TX_TYPE_CONTEXT, BRENQ_TX_SEGMENT, 1);
    fields = PutBits(fields, BRENQ_TX_SEGMENT_SIZE, layout.SegmentSize);
    return {0, PutBits(fields, BRENQ_TX_PAYLOAD_LENGTH, layout.PayloadLength)};
}

BRENQ_SLOT TunnelContext(const VEK_ADAPTER_CONFIGURATION& layout) {
    uint64_t fields = PutBits(uint64_t{0}, BRENQ_TX_OUTER_IP_KIND, IPV4_WITH_CHECKSUM);
    fields = PutBits(fields, BRENQ_TX_OUTER_IP_DWORDS, layout.OuterIpHeaderLength / 4);
    fields = PutBits(fields, BRENQ_TX_TUNNEL_KIND,
                     (layout.Packet & kGrePacket) != 0 ? GRE_TUNNEL : UDP_TUNNEL);
    return {PutBits(fields, BRENQ_TX_TUNNEL_WORDS, layout.TunnelLength / 2), BRENQ_TX_TYPE_CONTEXT};
}

}  // namespace

void _VekBrenqBuildOffloadDescriptors(VEK_ADAPTER_HANDLE handle, BRENQ_SLOT* data,
                                      BRENQ_SLOT* context) {
    VEK_ADAPTER_CONFIGURATION& layout = handle->Configuration;
    layout.Changed = 0;
    const bool segments =
        (handle->EnabledOffloads & VEK_CAPABILITY_TSO) != 0 && AsksForSegmentation(layout);
    if (segments) {
        if (layout.Ipv4 == 1) handle->EnabledOffloads |= VEK_CAPABILITY_IPV4_CHECKSUM;
        handle->EnabledOffloads |= ProtocolOf(layout).Offload;
    }
    // Without a payload there is no segment, and nothing would be sent.
    if (segments && layout.PayloadLength != 0) {
        *context = SegmentationContext(layout);
        if ((layout.Packet & kTunnelPacket) != 0) context->First = TunnelContext(layout).First;
    } else if (Applies(handle, kChecksumOffloads, kTunnelPacket)) {
        *context = TunnelContext(layout);
    } else if ((handle->EnabledOffloads & kChecksumOffloads) == 0) {
        return;
    }
    _VekBrenqSetChecksumOffloadFields(handle, data);
}

void _VekBrenqSetChecksumOffloadFields(VEK_ADAPTER_HANDLE handle, BRENQ_SLOT* data) {
    const VEK_ADAPTER_CONFIGURATION& layout = handle->Configuration;
    uint64_t fields = PutBits(data->Second, BRENQ_TX_INSERT_CRC, 1);
    fields = PutBits(fields, BRENQ_TX_MAC_WORDS, layout.MacHeaderLength / 2);
    fields = PutBits(fields, BRENQ_TX_IP_DWORDS, layout.IpHeaderLength / 4);
    fields = PutBits(fields, BRENQ_TX_L4_DWORDS, layout.L4HeaderLength / 4);
    if (Applies(handle, VEK_CAPABILITY_IPV4_CHECKSUM, kIpPacket)) {
        fields = PutBits(fields, BRENQ_TX_IP_KIND, IpKind(layout));
    }
    if (WantsL4Checksum(handle))
        fields = PutBits(fields, BRENQ_TX_L4_KIND, ProtocolOf(layout).Kind);
    data->Second = fields;
}

void _VekBrenqSwitchToVsi(BRENQ_SLOT* context, uint32_t vsi_number) {
    uint64_t fields = PutBits(context->Second, BRENQ_TX_TYPE, BRENQ_TX_TYPE_CONTEXT);
    fields = PutBits(fields, BRENQ_TX_SWITCH, kSwitchToVsi);
    context->Second = PutBits(fields, BRENQ_TX_TARGET_VSI, vsi_number);
}
