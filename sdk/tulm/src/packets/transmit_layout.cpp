// Tells the adapter where the headers of a frame lie, for its transmit offloads.
#include "packets/assembly.h"
#include "packets/header_chain.h"
#include "vek/operations.h"

namespace {

// VEK_ADAPTER_CONFIGURATION::Packet
constexpr uint16_t HAS_IPV4 = 0x02, HAS_IPV6 = 0x04, HAS_TCP = 0x10, HAS_UDP = 0x20,
                   HAS_SCTP = 0x30;
constexpr uint16_t HAS_ETHERNET = 0x40, HAS_CTSL2 = 0x100, HAS_CTSL3 = 0x200, HAS_SIA = 0x400;
constexpr uint16_t HAS_NVGRE = 0x800, HAS_VXLAN = 0x1000;
constexpr uint16_t L4_UDP = 0, L4_TCP = 1, L4_SCTP = 2;

// False for any header but those of the link and network layers.
bool DescribeLowerHeader(const TULM_HEADER_SLOT& slot, VEK_ADAPTER_CONFIGURATION* layout) {
    switch (slot.Type) {
        case TULM_HEADER_ETHERNET:
            layout->Packet |= HAS_ETHERNET;
            break;
        case TULM_HEADER_SIA:
            layout->Packet |= HAS_SIA;
            break;
        case TULM_HEADER_CTSL2:
            layout->Packet |= HAS_CTSL2;
            break;
        case TULM_HEADER_SNAP:
        case TULM_HEADER_VLAN_SNAP:
            layout->LlcSnap = 1;
            break;
        case TULM_HEADER_VLAN:
        case TULM_HEADER_8023:
        case TULM_HEADER_8023_RESERVED:
            if ((layout->Packet & (HAS_NVGRE | HAS_VXLAN)) != 0)
                layout->TunnelLength += slot.Length;
            break;
        case TULM_HEADER_IPV4:
        case TULM_HEADER_IPV6:
            layout->Ipv4 = slot.Type == TULM_HEADER_IPV4;
            if (layout->Ipv4 && layout->IpHeaderLength == 0)
                layout->OuterIpHeaderLength = slot.Length;
            layout->IpHeaderLength = slot.Length;
            layout->Packet |= layout->Ipv4 ? HAS_IPV4 : HAS_IPV6;
            return true;
        case TULM_HEADER_PTP:
        case TULM_HEADER_AH:
        case TULM_HEADER_ESP:
            layout->IpHeaderLength += slot.Length;
            return true;
        case TULM_HEADER_CTSL3:
            layout->Packet |= HAS_CTSL3;
            return true;
        default:
            return false;
    }
    layout->MacHeaderLength = slot.Length;
    return true;
}

}  // namespace

VEK_STATUS _TulmDescribePacketOffloads(TULM_ADAPTER_NODE* adapter,
                                       VEK_ADAPTER_CONFIGURATION* layout, uint16_t length,
                                       uint16_t count) {
    if (count == 0 || count > TULM_MAX_HEADERS) return VEK_INVALID_PARAMETER;
    uint32_t offset = 0, total = 0, outer_length = 0;
    for (uint32_t i = count; i-- > 0;) {
        const TULM_HEADER_SLOT& slot = adapter->PacketContext->Slots[i];
        const auto describe_transport = [&](uint16_t flags, uint16_t protocol) {
            layout->Packet |= flags;
            layout->L4Protocol = protocol;
            layout->L4HeaderLength = slot.Length;
        };
        if (DescribeLowerHeader(slot, layout)) {
            offset += slot.Type == TULM_HEADER_PTP ? 2 * slot.Length : slot.Length;
            total += slot.Length;
        } else if (slot.Type == TULM_HEADER_TCP) {
            describe_transport(HAS_TCP, L4_TCP);
            layout->TcpHeaderOffset = offset;
            layout->TcpChecksumOffset = offset + TCP_CHECKSUM;
            layout->SegmentSize = slot.SegmentSize;
            total += slot.Length;
        } else if (slot.Type == TULM_HEADER_UDP) {
            describe_transport(HAS_UDP, L4_UDP);
        } else if (IsOneOf(slot.Type, TULM_HEADER_SCTP, TULM_PACKET_SCTP, TULM_PACKET_SCTP_CTSL2,
                           TULM_PACKET_SCTP_SIA)) {
            describe_transport(HAS_SCTP, L4_SCTP);
        } else if (slot.Type == TULM_HEADER_NVGRE) {
            layout->Packet |= HAS_NVGRE;
            layout->TunnelLength += slot.Length;
            total += slot.Length;
        } else if (slot.Type == TULM_HEADER_VXLAN) {
            layout->Packet |= HAS_VXLAN;
            layout->TunnelLength += slot.Length + outer_length;
            total += slot.Length + outer_length;
        }
        outer_length = slot.Length;
    }
    layout->PayloadLength = length - total;
    layout->Reserved2 = 10;
    return VekSetAdapterConfiguration(adapter->VekHandle, layout);
}
