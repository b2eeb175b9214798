#include "packets/offload_packet.h"

#include <algorithm>
#include <iterator>

#include "packets/assembly.h"
#include "packets/byte_order.h"
#include "packets/checksums.h"
#include "packets/header_chain.h"
#include "packets/tags.h"
#include "packets/test_packet.h"
#include "vek/device.h"
#include "vek/operations.h"

namespace {

constexpr VEK_CAPABILITY_MASK kSegmenting = VEK_CAPABILITY_TSO | VEK_CAPABILITY_RSC;
constexpr uint8_t kTrailerPadding = 0x0F;
constexpr uint32_t kUnpaddedBytes = 32;  // of a CTSL3 frame, beside the tag

struct OFFLOAD_CHAIN {
    uint32_t PacketType;
    uint32_t Transport;
    uint32_t Link;   // around the inner IPv4 header
    uint32_t Extra;  // CTSL3 inside that header, or the tunnel around it all
};

constexpr OFFLOAD_CHAIN kChains[] = {
    {6, TULM_HEADER_TCP, TULM_HEADER_ETHERNET, TULM_HEADER_NONE},
    {7, TULM_HEADER_TCP, TULM_HEADER_SNAP, TULM_HEADER_NONE},
    {20, TULM_HEADER_TCP, TULM_HEADER_ETHERNET, TULM_HEADER_CTSL3},
    {19, TULM_HEADER_TCP, TULM_HEADER_CTSL2, TULM_HEADER_NONE},
    {21, TULM_HEADER_TCP, TULM_HEADER_SIA, TULM_HEADER_NONE},
    {13, TULM_HEADER_TCP, TULM_HEADER_VLAN, TULM_HEADER_NVGRE},
    {16, TULM_HEADER_TCP, TULM_HEADER_VLAN, TULM_HEADER_VXLAN},
    {8, TULM_HEADER_UDP, TULM_HEADER_ETHERNET, TULM_HEADER_NONE},
    {9, TULM_HEADER_UDP, TULM_HEADER_SNAP, TULM_HEADER_NONE},
    {50, TULM_HEADER_UDP, TULM_HEADER_ETHERNET, TULM_HEADER_CTSL3},
    {48, TULM_HEADER_UDP, TULM_HEADER_CTSL2, TULM_HEADER_NONE},
    {51, TULM_HEADER_UDP, TULM_HEADER_SIA, TULM_HEADER_NONE},
    {14, TULM_HEADER_UDP, TULM_HEADER_VLAN, TULM_HEADER_NVGRE},
    {17, TULM_HEADER_UDP, TULM_HEADER_VLAN, TULM_HEADER_VXLAN},
    {15, TULM_HEADER_SCTP, TULM_HEADER_VLAN, TULM_HEADER_NVGRE},
    {18, TULM_HEADER_SCTP, TULM_HEADER_VLAN, TULM_HEADER_VXLAN},
};

const OFFLOAD_CHAIN* ChainOf(const TULM_TXRX_PARAMETERS& parameters) {
    const OFFLOAD_CHAIN* chain = std::ranges::find(kChains, PacketTypeOf(parameters.PacketFormat),
                                                   &OFFLOAD_CHAIN::PacketType);
    return chain != std::end(kChains) ? chain : nullptr;
}

bool IsTunnelled(const OFFLOAD_CHAIN& chain) {
    return IsOneOf(chain.Extra, TULM_HEADER_NVGRE, TULM_HEADER_VXLAN);
}

void AddTransport(TULM_ADAPTER_NODE* adapter, uint32_t type, VEK_CAPABILITY_MASK offloads) {
    TULM_HEADER_SLOT* slot = _TulmAddPacketHeader(adapter, type);
    if (type == TULM_HEADER_TCP && (offloads & (kSegmenting | VEK_CAPABILITY_TCP_CHECKSUM)) != 0) {
        _TulmSetUpTcpConnection(
            slot, PORT_OFFLOAD_SOURCE, PORT_OFFLOAD_DESTINATION,
            (offloads & kSegmenting) != 0 ? TCP_SUM_PSEUDO_NO_LENGTH : TCP_SUM_PSEUDO);
    } else if (type == TULM_HEADER_UDP && (offloads & VEK_CAPABILITY_UDP_CHECKSUM) != 0) {
        slot->ComputeChecksum = false;
    } else if (type == TULM_HEADER_SCTP && (offloads & VEK_CAPABILITY_SCTP_TX_CRC) != 0) {
        Put16(slot->Header + SOURCE_PORT, PORT_OFFLOAD_SOURCE);
        Put16(slot->Header + DESTINATION_PORT, PORT_OFFLOAD_DESTINATION);
    }
}

// The hardware sums the inner header only.
void AddIpv4(TULM_ADAPTER_NODE* adapter, uint32_t transport, bool outer,
             VEK_CAPABILITY_MASK offloads) {
    TULM_HEADER_SLOT* slot = _TulmAddPacketHeader(adapter, TULM_HEADER_IPV4);
    const bool segments = transport == TULM_HEADER_TCP || (transport == TULM_HEADER_SCTP && outer);
    if ((offloads & (VEK_CAPABILITY_IPV4_CHECKSUM | (segments ? kSegmenting : 0))) == 0) return;
    slot->ComputeChecksum = outer;
    if (transport == TULM_HEADER_UDP) return;
    Put16(slot->Header + IPV4_FRAGMENT, IPV4_DONT_FRAGMENT);
    Put32(slot->Header + IPV4_SOURCE, IPV4_OFFLOAD_SOURCE);
    Put32(slot->Header + IPV4_DESTINATION, IPV4_OFFLOAD_DESTINATION);
}

void AddLink(TULM_ADAPTER_NODE* adapter, uint32_t type) {
    TULM_HEADER_SLOT* slot = _TulmAddPacketHeader(adapter, type);
    if (type != TULM_HEADER_SNAP) _TulmAddressHeaderToItself(slot);
}

void AddChain(TULM_ADAPTER_NODE* adapter, const OFFLOAD_CHAIN& chain,
              VEK_CAPABILITY_MASK offloads) {
    AddTransport(adapter, chain.Transport, offloads);
    if (chain.Extra == TULM_HEADER_CTSL3) _TulmAddPacketHeader(adapter, TULM_HEADER_CTSL3);
    AddIpv4(adapter, chain.Transport, false, offloads);
    AddLink(adapter, chain.Link);
    if (!IsTunnelled(chain)) return;

    _TulmAddPacketHeader(adapter, chain.Extra);
    if (chain.Extra == TULM_HEADER_VXLAN) {
        TULM_HEADER_SLOT* udp = _TulmAddPacketHeader(adapter, TULM_HEADER_UDP);
        if ((offloads & VEK_CAPABILITY_UDP_CHECKSUM) != 0) udp->ComputeChecksum = true;
    }
    AddIpv4(adapter, chain.Transport, true, offloads);
    AddLink(adapter, TULM_HEADER_VLAN);
}

// Returns its length.
uint32_t AppendCtsl3Trailer(TULM_ADAPTER_NODE* adapter, uint8_t* packet, uint32_t length) {
    const uint32_t tag = _TulmFindIpHeaderOffset(adapter, VEK_CAPABILITY_CTSL3);
    const uint32_t covered = length - tag - kUnpaddedBytes;
    const uint32_t padding = InWholeWords(covered) - covered, added = padding + TRAILER_BYTES;
    uint8_t* trailer = std::fill_n(packet + length, padding, kTrailerPadding);
    std::memset(trailer, 0, TRAILER_BYTES);
    trailer[0] = padding;
    (void)_TulmGetCtsl3Settings(adapter->VekHandle, nullptr, &trailer[1], nullptr);

    VEK_ADAPTER_CONFIGURATION layout{};
    (void)_VekGetAdapterConfiguration(adapter->VekHandle, &layout);
    layout.IpHeaderLength += tag;
    layout.EspTrailerLength = added;
    (void)VekSetAdapterConfiguration(adapter->VekHandle, &layout);

    uint8_t* ip = packet + ETHERNET_BYTES;
    _TulmSwapIpv4HeaderToHost(ip);
    Put16(ip + IPV4_LENGTH, Get16(ip + IPV4_LENGTH) + added);
    if (_TulmFindPacketHeader(adapter, TULM_HEADER_IPV4)->ComputeChecksum)
        Put16(ip + IPV4_CHECKSUM, _TulmSumIpv4Header(ip));
    _TulmSwapIpv4Header(ip);
    return added;
}

// Where the headers of a packet lie that change from segment to segment.
struct SEGMENT_LAYOUT {
    uint32_t Ip;
    uint32_t Security;
    uint32_t Tcp;
    uint32_t Payload;
    uint32_t SecurityType;  // AH, ESP or none
    uint32_t SegmentSize;
    bool HasLengthField;  // of 802.3
};

bool FindSegmentLayout(const TULM_ADAPTER_NODE* adapter, SEGMENT_LAYOUT* layout) {
    const TULM_PACKET_CONTEXT* context = adapter->PacketContext;
    const bool ipsec = VekIsOffloadEnabled(adapter->VekHandle, VEK_CAPABILITY_IPSEC);
    const uint32_t count = _TulmCountPacketHeaders(context);
    for (uint32_t tcp = 0; tcp < count; ++tcp) {
        const uint32_t next = _TulmGetHeaderType(context, tcp + 1);
        const bool secured = ipsec && IsOneOf(next, TULM_HEADER_AH, TULM_HEADER_ESP);
        const uint32_t ip = tcp + (secured ? 2 : 1);
        const TULM_HEADER_SLOT* slots = context->Slots;
        if (slots[tcp].Type != TULM_HEADER_TCP ||
            _TulmGetHeaderType(context, ip) != TULM_HEADER_IPV4)
            continue;

        *layout = {};
        for (uint32_t outer = ip + 1; outer < count; ++outer) layout->Ip += slots[outer].Length;
        layout->Security = layout->Ip + slots[ip].Length;
        layout->Tcp = layout->Security + (secured ? slots[tcp + 1].Length : 0);
        layout->Payload = layout->Tcp + slots[tcp].Length;
        layout->SecurityType = secured ? next : TULM_HEADER_NONE;
        layout->SegmentSize = slots[tcp].SegmentSize;
        layout->HasLengthField = IsOneOf(slots[count - 1].Type, TULM_HEADER_SNAP, TULM_HEADER_8023);
        return true;
    }
    return false;
}

void AdvanceSecurityHeader(uint8_t* header, bool ah, uint32_t index) {
    TULM_HEADER_ENCODER* const swap = ah ? _TulmSwapAhHeader : _TulmSwapEspHeader;
    uint8_t* sequence = header + (ah ? AH_SEQUENCE : ESP_SEQUENCE);
    uint8_t* vector = header + (ah ? AH_VECTOR : ESP_VECTOR);
    swap(header);
    Put32(sequence, Get32(sequence) + index);
    uint64_t value;
    std::memcpy(&value, vector, sizeof value);
    value += index;
    std::memcpy(vector, &value, sizeof value);
    swap(header);
}

void EditSegment(const SEGMENT_LAYOUT& layout, uint8_t* segment, uint32_t length, uint32_t index,
                 bool last) {
    uint8_t* ip = segment + layout.Ip;
    uint8_t* tcp = segment + layout.Tcp;
    _TulmSwapIpv4HeaderToHost(ip);
    _TulmSwapTcpHeaderToHost(tcp);
    Put32(tcp + TCP_SEQUENCE, Get32(tcp + TCP_SEQUENCE) + index * layout.SegmentSize);
    if (index == 0 && !last) Put16(tcp + TCP_FLAGS, Get16(tcp + TCP_FLAGS) & ~(TCP_SYN | TCP_PSH));
    Put16(tcp + TCP_CHECKSUM, _TulmSumTcp(ip, false, tcp, length - layout.Tcp, TCP_SUM_FULL));
    Put16(ip + IPV4_LENGTH, length - layout.Ip);
    Put16(ip + IPV4_ID, Get16(ip + IPV4_ID) + index);
    Put16(ip + IPV4_CHECKSUM, _TulmSumIpv4Header(ip));
    _TulmSwapTcpHeader(tcp);
    _TulmSwapIpv4Header(ip);
    if (layout.SecurityType != TULM_HEADER_NONE) {
        AdvanceSecurityHeader(segment + layout.Security, layout.SecurityType == TULM_HEADER_AH,
                              index);
    }
    if (layout.HasLengthField) PutBig16(segment + MAC_TYPE, length - ETHERNET_BYTES);
}

}  // namespace

uint16_t _TulmBuildOffloadTestPacket(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                                     const uint8_t* destination, uint16_t data_length,
                                     const uint8_t* data, uint8_t* packet) {
    if (adapter->PacketContext == nullptr) return 0;
    (void)_TulmClearPacketHeaders(adapter);
    const OFFLOAD_CHAIN* chain = ChainOf(*parameters);
    if (chain == nullptr)
        return _TulmBuildTestPacket(adapter, parameters, destination, data_length, data, packet);

    AddChain(adapter, *chain, VekGetEnabledOffloads(adapter->VekHandle));
    const bool trailer = chain->Extra == TULM_HEADER_CTSL3;
    const uint16_t length =
        _TulmBuildPacketFromHeaderChain(adapter, parameters, data, data_length, packet,
                                        TULM_MAX_PACKET_SIZE - (trailer ? MAX_TRAILER_BYTES : 0));
    return trailer && length != 0 ? length + AppendCtsl3Trailer(adapter, packet, length) : length;
}

TULM_INSERTED_CHECKSUM _TulmComputeInsertedChecksum(TULM_ADAPTER_NODE* adapter,
                                                    VEK_CAPABILITY_MASK kind, uint8_t* packet,
                                                    uint16_t length) {
    VEK_ADAPTER_CONFIGURATION layout{};
    (void)_VekGetAdapterConfiguration(adapter->VekHandle, &layout);
    length -= layout.EspTrailerLength;
    const uint16_t headers = _TulmCountPacketHeaders(adapter->PacketContext);
    (void)_TulmApplyPacketHeaders(adapter, headers, packet);
    TULM_INSERTED_CHECKSUM sum{};
    if (kind == VEK_CAPABILITY_IPV4_CHECKSUM) {
        sum.Value = _TulmCalculateIpv4HeaderChecksum(adapter, packet, &sum.Position);
    } else if (kind == VEK_CAPABILITY_TCP_CHECKSUM) {
        sum.Value = _TulmCalculateTcpChecksum(adapter, packet, &sum.Position, TCP_SUM_FULL, length);
    } else {
        sum.Value = _TulmCalculateUdpChecksum(adapter, packet, &sum.Position, length, 0);
    }
    (void)_TulmWritePacketHeaders(adapter, headers, packet);
    return sum;
}

void _TulmFinishOffloadTestPacket(TULM_ADAPTER_NODE* adapter,
                                  const TULM_TXRX_PARAMETERS& parameters, uint8_t* packet,
                                  uint16_t length) {
    const OFFLOAD_CHAIN* chain = ChainOf(parameters);
    if (chain == nullptr || IsTunnelled(*chain)) return;
    for (const VEK_CAPABILITY_MASK kind :
         {VEK_CAPABILITY_IPV4_CHECKSUM, chain->Transport == TULM_HEADER_TCP
                                            ? VEK_CAPABILITY_TCP_CHECKSUM
                                            : VEK_CAPABILITY_UDP_CHECKSUM}) {
        const TULM_INSERTED_CHECKSUM sum =
            _TulmComputeInsertedChecksum(adapter, kind, packet, length);
        if (sum.Position != 0) PutBig16(packet + sum.Position, sum.Value);
    }
}

bool _TulmNeedsOffloads(const TULM_TXRX_PARAMETERS& parameters, bool segmented) {
    const OFFLOAD_CHAIN* chain = ChainOf(parameters);
    return chain != nullptr ? !IsTunnelled(*chain) : segmented;
}

VEK_STATUS _TulmSegmentTsoPacket(TULM_ADAPTER_NODE* adapter, const uint8_t* packet, uint32_t length,
                                 uint8_t* segments, uint32_t* lengths, uint32_t* count) {
    SEGMENT_LAYOUT layout;
    if (!FindSegmentLayout(adapter, &layout) || layout.SegmentSize == 0 || length < layout.Payload)
        return VEK_INVALID_PARAMETER;
    const uint64_t payload = length - layout.Payload;
    const uint64_t total = (payload + layout.SegmentSize - 1) / layout.SegmentSize;
    if (total > TULM_MAX_SEGMENTS || total * layout.Payload + payload > TULM_SEGMENT_AREA_BYTES)
        return VEK_INVALID_PARAMETER;

    *count = static_cast<uint32_t>(total);
    for (uint32_t i = 0, taken = layout.Payload; i < total; ++i) {
        const uint32_t share = std::min(layout.SegmentSize, length - taken);
        std::memcpy(segments, packet, layout.Payload);
        std::memcpy(segments + layout.Payload, packet + taken, share);
        lengths[i] = layout.Payload + share;
        EditSegment(layout, segments, lengths[i], i, i + 1 == total);
        segments += lengths[i];
        taken += share;
    }
    return VEK_SUCCESS;
}
