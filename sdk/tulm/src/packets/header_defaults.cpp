// What a header holds when it joins the chain.
#include "packets/fixed_frames.h"
#include "packets/header_chain.h"
#include "packets/packet_data.h"
#include "packets/tags.h"
#include "vek/device.h"
#include "vek/operations.h"

namespace {

constexpr uint16_t kVlanId = 1;
constexpr uint16_t kClientPort = 1021, kServerPort = 1022, kVxlanPort = 1023;
constexpr uint32_t kSourceAddress = 0xC0A8'0001;  // 192.168.0.1
constexpr uint16_t kIpv6SourcePrefix = 0x2001;
constexpr uint32_t kRscSegmentSize = 600;
constexpr uint8_t kPtpMessageType = 1;
constexpr uint16_t kPtpSequence = 0xABCD;
constexpr uint8_t kPtpClock[] = {0, 0, 1, 2, 3, 4, 5, 6};

void FillLink(const TULM_ADAPTER_NODE* adapter, TULM_HEADER_SLOT* slot, uint32_t index) {
    _TulmWriteMacAddresses(adapter, nullptr, slot->Header);
    uint8_t* type = slot->Header + MAC_TYPE;
    if (IsOneOf(slot->Type, TULM_HEADER_VLAN, TULM_HEADER_VLAN_SNAP)) {
        Put16(type, ETHER_TYPE_VLAN);
        Put16(slot->Header + VLAN_CONTROL, kVlanId);
        type += VLAN_TAG_BYTES;
    }
    if (IsOneOf(slot->Type, TULM_HEADER_ETHERNET, TULM_HEADER_VLAN)) {
        Put16(type, _TulmGetEtherTypeForSlot(adapter->PacketContext, index));
    } else if (slot->Type != TULM_HEADER_8023) {
        if (slot->Type == TULM_HEADER_VLAN_SNAP) Put16(type, LLC_SNAP_BYTES);
        std::memcpy(type + 2, LLC_SNAP, sizeof LLC_SNAP);
        Put16(type + LLC_SNAP_BYTES, ETHER_TYPE_IPV4);
    }
    slot->PadTo64 = slot->Type == TULM_HEADER_ETHERNET;
}

void FillPtp(uint8_t* header, uint8_t message_type, uint16_t sequence_id) {
    header[0] = message_type;
    header[PTP_VERSION] = 2;
    std::memcpy(header + PTP_CLOCK, kPtpClock, sizeof kPtpClock);
    Put16(header + PTP_PORT, 0x0140);
    Put16(header + PTP_SEQUENCE, sequence_id);  // never converted: both stations read it so
}

void FillIpv4(TULM_HEADER_SLOT* slot, uint8_t protocol) {
    Put16(slot->Header, IPV4_PLAIN_VERSION);
    Put16(slot->Header + IPV4_LENGTH, IPV4_BYTES);
    Put16(slot->Header + IPV4_TTL_PROTOCOL, IPV4_FULL_TTL | protocol);
    Put32(slot->Header + IPV4_SOURCE, kSourceAddress);
    Put32(slot->Header + IPV4_DESTINATION, 0xFFFF'FFFF);
    slot->ComputeChecksum = true;
}

void FillIpv6(uint8_t* header, uint8_t next_header) {
    Put32(header, 6u << 28);
    Put16(header + IPV6_LENGTH, 6);
    header[IPV6_NEXT] = next_header;
    header[IPV6_HOPS] = 64;
    Put16(header + IPV6_SOURCE, kIpv6SourcePrefix);
    std::memset(header + IPV6_DESTINATION, 0xFF, IPV6_BYTES - IPV6_DESTINATION);
}

// SPI, sequence number and vector follow each other in AH as in ESP.
void FillSecurity(uint8_t* spi, uint32_t sequence) {
    Put32(spi, 1);
    Put32(spi + ESP_SEQUENCE, sequence);
    Put32(spi + ESP_VECTOR, _TulmRandom());
    Put32(spi + ESP_VECTOR + 4, _TulmRandom());
}

void FillPorts(uint8_t* header, uint32_t inner, uint16_t source, uint16_t destination) {
    if (!IsOneOf(inner, TULM_HEADER_NONE, TULM_HEADER_RPC_CALL, TULM_HEADER_RPC_REPLY)) return;
    Put16(header + SOURCE_PORT, inner == TULM_HEADER_RPC_REPLY ? PORT_NFS : source);
    Put16(header + DESTINATION_PORT, inner == TULM_HEADER_RPC_CALL ? PORT_NFS : destination);
}

void FillTcp(const TULM_ADAPTER_NODE* adapter, TULM_HEADER_SLOT* slot, uint32_t inner) {
    FillPorts(slot->Header, inner, kClientPort, kServerPort);
    Put32(slot->Header + TCP_SEQUENCE, adapter->PacketContext->NextTcpSequence);
    Put16(slot->Header + TCP_FLAGS, TCP_BYTES / 4 << 12);
    Put16(slot->Header + TCP_WINDOW, 0xFFFF);
    if ((VekGetEnabledOffloads(adapter->VekHandle) & VEK_CAPABILITY_RSC) != 0) {
        slot->SegmentSize = kRscSegmentSize;
    } else {
        (void)VekGetTsoConfiguration(adapter->VekHandle, &slot->SegmentSize);
    }
}

void FillUdp(TULM_HEADER_SLOT* slot, uint32_t inner) {
    if (inner == TULM_HEADER_VXLAN) {
        FillPorts(slot->Header, TULM_HEADER_NONE, kClientPort, kVxlanPort);
    } else {
        FillPorts(slot->Header, inner, kClientPort, kServerPort);
    }
    Put16(slot->Header + UDP_LENGTH, UDP_BYTES);
    slot->ComputeChecksum = true;
}

void Fill(TULM_ADAPTER_NODE* adapter, TULM_HEADER_SLOT* slot, uint32_t index) {
    const TULM_PACKET_CONTEXT* context = adapter->PacketContext;
    const uint32_t inner = _TulmGetHeaderType(context, index - 1);
    uint8_t* header = slot->Header;
    switch (slot->Type) {
        case TULM_HEADER_ETHERNET:
        case TULM_HEADER_SNAP:
        case TULM_HEADER_VLAN:
        case TULM_HEADER_VLAN_SNAP:
        case TULM_HEADER_8023:
            return FillLink(adapter, slot, index);
        case TULM_HEADER_PTP:
            return FillPtp(header, kPtpMessageType, kPtpSequence);
        case TULM_HEADER_IPV4:
            return FillIpv4(slot, _TulmGetIpProtocolForSlot(context, index));
        case TULM_HEADER_IPV6:
            return FillIpv6(header, _TulmGetIpv6NextHeaderForSlot(context, index));
        case TULM_HEADER_AH:
            if (IsOneOf(inner, TULM_HEADER_NONE, TULM_HEADER_TCP, TULM_HEADER_UDP)) {
                header[0] = _TulmGetIpProtocolForSlot(context, index);
            }
            header[AH_LENGTH] = AH_BYTES / 4 - 2;
            return FillSecurity(header + AH_SPI, context->PacketSequence);
        case TULM_HEADER_ESP:
            return FillSecurity(header + ESP_SPI, context->PacketSequence);
        case TULM_HEADER_TCP:
            return FillTcp(adapter, slot, inner);
        case TULM_HEADER_UDP:
            return FillUdp(slot, inner);
        case TULM_HEADER_SCTP:
            FillPorts(header, inner, kServerPort, kClientPort);
            return Put32(header + SCTP_TAG, _TulmRandom());
        case TULM_HEADER_RPC_CALL:
            std::memcpy(header, RPC_CALL_FIELDS, sizeof RPC_CALL_FIELDS);
            return;
        case TULM_HEADER_RPC_REPLY:
            return Put32(header + RPC_REPLY_TYPE, RPC_TYPE_REPLY);
        case TULM_HEADER_SIA:
            return _TulmFillSiaHeader(adapter, slot, index);
        case TULM_HEADER_CTSL2:
            return _TulmFillCtsl2Header(adapter, slot, index);
        case TULM_HEADER_CTSL3:
            return _TulmFillCtsl3Header(adapter, slot, index);
        case TULM_HEADER_NVGRE:
            return _TulmFillNvgreHeader(slot);
        case TULM_HEADER_VXLAN:
            return _TulmFillVxlanHeader(slot);
        default:
            return _TulmFillFcoeHeader(adapter, slot);
    }
}

}  // namespace

uint32_t _TulmGetDefaultHeaderLength(uint32_t type) {
    if (IsFcoe(type)) return HasFcDeviceHeader(type) ? FCOE_DEVICE_BYTES : FCOE_BYTES;
    switch (type) {
        case TULM_HEADER_ETHERNET:
        case TULM_HEADER_8023:
            return ETHERNET_BYTES;
        case TULM_HEADER_SNAP:
            return SNAP_BYTES;
        case TULM_HEADER_VLAN:
            return VLAN_BYTES;
        case TULM_HEADER_VLAN_SNAP:
            return VLAN_SNAP_BYTES;
        case TULM_HEADER_PTP:
            return PTP_BYTES;
        case TULM_HEADER_IPV4:
            return IPV4_BYTES;
        case TULM_HEADER_IPV6:
            return IPV6_BYTES;
        case TULM_HEADER_AH:
            return AH_BYTES;
        case TULM_HEADER_ESP:
            return ESP_BYTES;
        case TULM_HEADER_TCP:
            return TCP_BYTES;
        case TULM_HEADER_UDP:
            return UDP_BYTES;
        case TULM_HEADER_SCTP:
            return SCTP_BYTES;
        case TULM_HEADER_RPC_CALL:
            return RPC_CALL_BYTES;
        case TULM_HEADER_RPC_REPLY:
            return RPC_REPLY_BYTES;
        case TULM_HEADER_NVGRE:
        case TULM_HEADER_VXLAN:
            return TUNNEL_BYTES;
        default:
            return 0;
    }
}

TULM_HEADER_SLOT* _TulmAddPacketHeader(TULM_ADAPTER_NODE* adapter, uint32_t type) {
    if (adapter == nullptr || adapter->PacketContext == nullptr) return nullptr;
    const uint32_t index = _TulmCountPacketHeaders(adapter->PacketContext);
    if (index == TULM_MAX_HEADERS) return nullptr;
    TULM_HEADER_SLOT* slot = &adapter->PacketContext->Slots[index];
    const uint32_t length = _TulmGetDefaultHeaderLength(type);
    if (length == 0 && !IsOneOf(type, TULM_HEADER_SIA, TULM_HEADER_CTSL2, TULM_HEADER_CTSL3)) {
        return slot;
    }
    // Whoever asked for an unknown type may have written into the free slot.
    std::memset(slot, 0, offsetof(TULM_HEADER_SLOT, ChunkArea));
    slot->Type = type;
    slot->Length = length;
    Fill(adapter, slot, index);
    return slot;
}

TULM_HEADER_SLOT* _TulmAddPtpHeader(TULM_ADAPTER_NODE* adapter, uint8_t message_type,
                                    uint16_t sequence_id) {
    TULM_HEADER_SLOT* slot = _TulmAddPacketHeader(adapter, TULM_HEADER_PTP);
    if (slot != nullptr) FillPtp(slot->Header, message_type, sequence_id);
    return slot;
}
