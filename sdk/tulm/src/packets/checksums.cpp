#include "packets/checksums.h"

#include <algorithm>

#include "packets/header_parsing.h"
#include "packets/layout.h"
#include "packets/packet_data.h"
#include "packets/tags.h"

namespace {

uint32_t SumHostWords(const uint8_t* at, uint32_t bytes) {
    uint32_t sum = 0;
    for (uint32_t i = 0; i < bytes; i += 2) sum += Get16(at + i);
    return sum;
}

// A header whose first `fixed` bytes are in host order, and what follows it, without the checksum.
uint32_t SumHeaderAndRest(const uint8_t* header, uint32_t fixed, uint32_t checksum,
                          uint32_t length) {
    uint32_t sum = SumHostWords(header, fixed) - Get16(header + checksum);
    uint32_t i = fixed;
    for (; i + 1 < length; i += 2) sum += GetBig16(header + i);
    return i < length ? sum + (header[i] << 8) : sum;
}

uint32_t SumAddresses(const uint8_t* ip, bool ipv6) {
    return ipv6 ? SumHostWords(ip + IPV6_SOURCE, IPV6_BYTES - IPV6_SOURCE)
                : SumHostWords(ip + IPV4_SOURCE, IPV4_BYTES - IPV4_SOURCE);
}

uint16_t Fold(uint32_t sum) {
    while (sum > 0xFFFF) sum = (sum >> 16) + (sum & 0xFFFF);
    return sum;
}

uint32_t LinkHeaderLength(const uint8_t* frame, uint16_t (*read)(const uint8_t*)) {
    uint32_t length = ETHERNET_BYTES;
    uint16_t type = read(frame + MAC_TYPE);
    if (type > MAX_8023_LENGTH &&
        !IsOneOf(type, ETHER_TYPE_IPV4, ETHER_TYPE_IPV6, ETHER_TYPE_PTP)) {
        length = VLAN_BYTES;
        type = read(frame + VLAN_TYPE);
        if (type == ETHER_TYPE_FCOE) return FCOE_BYTES;
    }
    if (type <= MAX_8023_LENGTH && frame[length] == LLC_SNAP[0]) return length + LLC_SNAP_BYTES;
    return type == ETHER_TYPE_PTP ? length + PTP_BYTES : length;
}

// A frame too short for any IP header is not looked at.
uint32_t IpOffset(const TULM_ADAPTER_NODE* adapter, const uint8_t* frame, uint32_t length,
                  uint16_t (*read)(const uint8_t*) = Get16) {
    const uint32_t tag =
        _TulmFindIpHeaderOffset(adapter, VEK_CAPABILITY_CTSL2 | VEK_CAPABILITY_SIA);
    if (tag != 0) return tag;
    return length < ETHERNET_BYTES + IPV4_BYTES ? ETHERNET_BYTES : LinkHeaderLength(frame, read);
}

uint32_t IpVersion(const TULM_ADAPTER_NODE* adapter, const uint8_t* frame, uint32_t length) {
    const uint32_t at = IpOffset(adapter, frame, length);
    if (at + IPV4_BYTES > length) return 0;
    return Get16(frame + at) >> 12 == 4 ? 4 : Get32(frame + at) >> 28 == 6 ? 6 : 0;
}

uint16_t FindTransport(const TULM_ADAPTER_NODE* adapter, const uint8_t* frame, uint32_t* type,
                       uint32_t length, bool ipv6) {
    uint32_t at = IpOffset(adapter, frame, length);
    uint8_t protocol = ipv6 ? PROTOCOL_IPV6 : PROTOCOL_IPV4;
    bool inside_ipv6 = ipv6;
    for (;;) {
        if (protocol == PROTOCOL_IPV4 && at + IPV4_BYTES <= length &&
            Ipv4HeaderBytes(frame + at) >= IPV4_BYTES) {
            inside_ipv6 = false;
            protocol = Ipv4Protocol(frame + at);
            at += Ipv4HeaderBytes(frame + at);
        } else if (protocol == PROTOCOL_IPV6 && at + IPV6_BYTES <= length) {
            inside_ipv6 = true;
            protocol = frame[at + IPV6_NEXT];
            const bool extended = ipv6 && _TulmIsIpv6ExtensionHeader(protocol) &&
                                  !IsOneOf(protocol, PROTOCOL_ESP, PROTOCOL_AH);
            at +=
                extended ? _TulmWalkIpv6ExtensionHeaders(frame, at, &protocol, length) : IPV6_BYTES;
        } else {
            break;
        }
    }
    switch (protocol) {
        case PROTOCOL_TCP:
            *type = TULM_HEADER_TCP;
            return at;
        case PROTOCOL_UDP:
            *type = TULM_HEADER_UDP;
            return at;
        case PROTOCOL_SCTP:
            *type = TULM_HEADER_SCTP;
            return at;
        case PROTOCOL_AH:
            *type = TULM_HEADER_TCP;
            return at + (inside_ipv6 ? AH_IPV6_BYTES : AH_BYTES);
        case PROTOCOL_ESP:  // CTSL3 is an ESP header with command tags behind it
            return at + std::max(_TulmFindIpHeaderOffset(adapter, VEK_CAPABILITY_CTSL3), ESP_BYTES);
        default:
            *type = TULM_HEADER_NONE;
            return at;
    }
}

uint16_t TcpChecksum(const TULM_ADAPTER_NODE* adapter, const uint8_t* frame, uint16_t* position,
                     uint32_t mode, uint32_t length, bool ipv6) {
    uint32_t type = TULM_HEADER_TCP;
    const uint32_t at = FindTransport(adapter, frame, &type, length, ipv6);
    *position = 0;
    if (type == TULM_HEADER_NONE || at + TCP_BYTES > length) return 0;
    *position = at + TCP_CHECKSUM;
    return _TulmSumTcp(frame + IpOffset(adapter, frame, length), ipv6, frame + at, length - at,
                       mode);
}

uint16_t UdpChecksum(const TULM_ADAPTER_NODE* adapter, const uint8_t* frame, uint16_t* position,
                     uint32_t length, bool pseudo_header_only, bool ipv6) {
    uint32_t type = TULM_HEADER_UDP;
    const uint32_t at = FindTransport(adapter, frame, &type, length, ipv6);
    *position = 0;
    if (type == TULM_HEADER_NONE || at + UDP_BYTES > length ||
        (!pseudo_header_only && at + Get16(frame + at + UDP_LENGTH) > length)) {
        return 0;
    }
    *position = at + UDP_CHECKSUM;
    return _TulmSumUdp(frame + IpOffset(adapter, frame, length), ipv6, frame + at,
                       pseudo_header_only);
}

}  // namespace

uint16_t _TulmSumIpv4Header(const uint8_t* ip) {
    return ~Fold(SumHeaderAndRest(ip, IPV4_BYTES, IPV4_CHECKSUM, Ipv4HeaderBytes(ip)));
}

uint16_t _TulmSumTcp(const uint8_t* ip, bool ipv6, const uint8_t* tcp, uint32_t length,
                     uint32_t mode) {
    const uint32_t pseudo =
        SumAddresses(ip, ipv6) + PROTOCOL_TCP + (mode != TCP_SUM_PSEUDO_NO_LENGTH ? length : 0);
    if (mode != TCP_SUM_FULL) return Fold(pseudo);
    return ~Fold(pseudo + SumHeaderAndRest(tcp, TCP_BYTES, TCP_CHECKSUM, length));
}

uint16_t _TulmSumUdp(const uint8_t* ip, bool ipv6, const uint8_t* udp, bool pseudo_header_only) {
    const uint32_t length = Get16(udp + UDP_LENGTH);
    const uint32_t pseudo = SumAddresses(ip, ipv6) + PROTOCOL_UDP + length;
    const uint16_t sum =
        pseudo_header_only ? Fold(pseudo)
                           : ~Fold(pseudo + SumHeaderAndRest(udp, UDP_BYTES, UDP_CHECKSUM, length));
    return sum != 0 ? sum : 0xFFFF;  // 0 would say that there is no checksum
}

uint32_t _TulmSumSctp(uint8_t* sctp, uint16_t length) {
    Put32(sctp + SCTP_CHECKSUM, 0);
    return _TulmCalculateCrc32c(sctp, length);
}

uint16_t _TulmCalculateIpv4HeaderChecksum(const TULM_ADAPTER_NODE* adapter, const uint8_t* frame,
                                          uint16_t* position) {
    const uint32_t at = IpOffset(adapter, frame, TULM_MAX_PACKET_SIZE);
    *position = at + IPV4_CHECKSUM;
    return _TulmSumIpv4Header(frame + at);
}

uint16_t _TulmCalculateTcpChecksumIpv4(const TULM_ADAPTER_NODE* adapter, const uint8_t* frame,
                                       uint16_t* position, uint32_t mode, uint16_t length) {
    return TcpChecksum(adapter, frame, position, mode, length, false);
}

uint16_t _TulmCalculateTcpChecksumIpv6(const TULM_ADAPTER_NODE* adapter, const uint8_t* frame,
                                       uint16_t* position, uint32_t mode, uint16_t length) {
    return TcpChecksum(adapter, frame, position, mode, length, true);
}

uint16_t _TulmCalculateTcpChecksum(const TULM_ADAPTER_NODE* adapter, const uint8_t* frame,
                                   uint16_t* position, uint32_t mode, uint16_t length) {
    const uint32_t version = IpVersion(adapter, frame, length);
    return version != 0 ? TcpChecksum(adapter, frame, position, mode, length, version == 6) : 0;
}

uint16_t _TulmCalculateUdpChecksumIpv4(const TULM_ADAPTER_NODE* adapter, const uint8_t* frame,
                                       uint16_t* position, uint16_t length,
                                       uint8_t pseudo_header_only) {
    return UdpChecksum(adapter, frame, position, length, pseudo_header_only != 0, false);
}

uint16_t _TulmCalculateUdpChecksumIpv6(const TULM_ADAPTER_NODE* adapter, const uint8_t* frame,
                                       uint16_t* position, uint16_t length,
                                       uint8_t pseudo_header_only) {
    return UdpChecksum(adapter, frame, position, length, pseudo_header_only != 0, true);
}

uint16_t _TulmCalculateUdpChecksum(const TULM_ADAPTER_NODE* adapter, const uint8_t* frame,
                                   uint16_t* position, uint16_t length,
                                   uint8_t pseudo_header_only) {
    const uint32_t version = IpVersion(adapter, frame, length);
    if (version == 0) return 0;
    return UdpChecksum(adapter, frame, position, length, pseudo_header_only != 0, version == 6);
}

uint32_t _TulmCalculateSctpCrc(const TULM_ADAPTER_NODE* adapter, uint8_t* frame, uint16_t* position,
                               uint16_t length, uint8_t enable) {
    if (enable != 1 || position == nullptr) return 0;
    *position = 0;
    const uint32_t ip = IpOffset(adapter, frame, length, GetBig16);
    if (ip + IPV4_BYTES > length) return 0;
    const uint32_t at = ip + std::max((frame[ip] & 0xFu) * 4, IPV4_BYTES);
    if (at + SCTP_BYTES > length) return 0;
    *position = at + SCTP_CHECKSUM;
    return _TulmSumSctp(frame + at, length - at);
}

uint16_t _TulmGetLinkHeaderLength(const uint8_t* frame) { return LinkHeaderLength(frame, Get16); }

uint16_t _TulmFindTransportHeaderIpv4(const TULM_ADAPTER_NODE* adapter, const uint8_t* frame,
                                      uint32_t* type, uint32_t length) {
    return FindTransport(adapter, frame, type, length, false);
}

uint16_t _TulmFindTransportHeaderIpv6(const TULM_ADAPTER_NODE* adapter, const uint8_t* frame,
                                      uint32_t* type, uint32_t length) {
    return FindTransport(adapter, frame, type, length, true);
}

uint16_t _TulmFindTunnelPayload(const uint8_t* frame) {
    const uint32_t ip = _TulmGetLinkHeaderLength(frame);
    const uint32_t at = ip + Ipv4HeaderBytes(frame + ip);
    const uint8_t protocol = Ipv4Protocol(frame + ip);
    if (protocol == PROTOCOL_GRE) return at + TUNNEL_BYTES;
    if (protocol != PROTOCOL_UDP || frame[at + UDP_BYTES] != VXLAN_FLAGS) return 0;
    return at + UDP_BYTES + TUNNEL_BYTES;
}
