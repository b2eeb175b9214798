#include "packets/header_parsing.h"

#include <algorithm>

#include "packets/layout.h"

namespace {

constexpr uint32_t kIpv4Protocol = IPV4_TTL_PROTOCOL + 1;  // on the wire
constexpr uint32_t kRpcKind = 4;                           // a reply's type, a call's version
constexpr uint32_t kRpcVersion = 2;
constexpr uint32_t kLastKnownChunk = 15, kFirstTestChunk = 254;

// A frame in network order that reads 0 behind its end.
struct FRAME {
    const uint8_t* Bytes;
    uint32_t Length;

    bool Holds(uint64_t at, uint32_t size) const { return at + size <= Length; }
    uint8_t Byte(uint64_t at) const { return Holds(at, 1) ? Bytes[at] : 0; }
    uint16_t Word(uint64_t at) const { return Holds(at, 2) ? GetBig16(Bytes + at) : 0; }
    uint32_t Dword(uint64_t at) const { return Holds(at, 4) ? GetBig32(Bytes + at) : 0; }
    bool Has(uint32_t at, const void* bytes, uint32_t size) const {
        return Holds(at, size) && std::memcmp(Bytes + at, bytes, size) == 0;
    }
    uint16_t Within(uint64_t offset) const {
        return static_cast<uint16_t>(std::min<uint64_t>({offset, Length, UINT16_MAX}));
    }
};

struct LINK_HEADER {
    uint32_t Type;
    uint32_t NetworkOffset;
    uint32_t PtpOffset;
};

LINK_HEADER ClassifyLink(FRAME frame) {
    const uint16_t type = frame.Word(MAC_TYPE), tagged_type = frame.Word(VLAN_TYPE);
    if (type <= MAX_8023_LENGTH) {
        if (frame.Has(ETHERNET_BYTES, LLC_SNAP, sizeof LLC_SNAP))
            return {TULM_HEADER_SNAP, SNAP_BYTES, 0};
        return {TULM_HEADER_PLAIN, ETHERNET_BYTES, 0};
    }
    if (type == ETHER_TYPE_TEST) return {TULM_HEADER_TEST, TEST_BYTES, 0};
    if (IsOneOf(type, ETHER_TYPE_IPV4, ETHER_TYPE_IPV6))
        return {TULM_HEADER_ETHERNET, ETHERNET_BYTES, 0};
    if (type == ETHER_TYPE_PTP)
        return {TULM_HEADER_PTP, ETHERNET_BYTES + PTP_BYTES, ETHERNET_BYTES};

    // Every other type is taken for a tag.
    if (tagged_type <= MAX_8023_LENGTH) {
        if (frame.Byte(VLAN_BYTES) == LLC_SNAP[0])
            return {TULM_HEADER_VLAN_SNAP, VLAN_SNAP_BYTES, VLAN_TAG_BYTES};
        return {TULM_HEADER_VLAN, VLAN_BYTES, 0};
    }
    if (tagged_type == ETHER_TYPE_PTP)
        return {TULM_HEADER_VLAN_PTP, VLAN_BYTES + PTP_BYTES, VLAN_BYTES};
    if (tagged_type == ETHER_TYPE_FCOE) return {TULM_HEADER_FCOE_DEVICE, FCOE_BYTES, 0};
    return {TULM_HEADER_VLAN, VLAN_BYTES, VLAN_TAG_BYTES};
}

uint32_t Ipv4Length(FRAME frame, uint32_t at) { return (frame.Byte(at) & 0xF) * 4; }

uint32_t TransportType(uint8_t protocol) {
    return protocol == PROTOCOL_TCP   ? TULM_HEADER_TCP
           : protocol == PROTOCOL_UDP ? TULM_HEADER_UDP
                                      : TULM_HEADER_SCTP;
}

// `protocol` names what begins at `at`.
uint16_t WalkIpHeaders(FRAME frame, uint32_t at, uint8_t protocol, uint32_t* transport_type,
                       uint64_t* chain) {
    while (IsOneOf(protocol, PROTOCOL_IPV4, PROTOCOL_IPV6)) {
        uint32_t size;
        if (protocol == PROTOCOL_IPV4) {
            size = Ipv4Length(frame, at);
            protocol = frame.Byte(at + kIpv4Protocol);
        } else {
            size = _TulmWalkIpv6ExtensionHeaders(frame.Bytes, frame.Within(at), &protocol,
                                                 frame.Length);
        }
        if (size < IPV4_BYTES || !frame.Holds(at, size)) return frame.Within(at);
        at += size;
    }
    if (IsOneOf(protocol, PROTOCOL_TCP, PROTOCOL_UDP, PROTOCOL_SCTP)) {
        *transport_type = TransportType(protocol);
        *chain = *chain << 8 | *transport_type;
    } else if (IsOneOf(protocol, PROTOCOL_ESP, PROTOCOL_AH)) {
        at += protocol == PROTOCOL_ESP ? ESP_BYTES : AH_BYTES;
        *transport_type = TULM_HEADER_TCP;
    } else if (IsOneOf(protocol, PROTOCOL_NO_NEXT, PROTOCOL_TEST, PROTOCOL_TEST_IPV6)) {
        *transport_type = TULM_HEADER_NONE;
    }
    return frame.Within(at);
}

}  // namespace

uint32_t _TulmGetPacketCommand(const uint8_t* frame, uint32_t length) {
    const FRAME command{frame, length};
    if (!command.Has(COMMAND_SIGNATURE, COMMAND_SIGNATURE_TEXT, sizeof COMMAND_SIGNATURE_TEXT - 1))
        return 0;
    return command.Holds(COMMAND_NUMBER, 4) ? Get32(frame + COMMAND_NUMBER) : 0;
}

bool _TulmIsDiagnosticTestPacket(const uint8_t* frame, uint32_t length) {
    const FRAME packet{frame, length};
    return packet.Dword(ETHERNET_BYTES) == 0 &&
           packet.Has(TEST_SIGNATURE, TEST_SIGNATURE_TEXT, sizeof TEST_SIGNATURE_TEXT - 1);
}

VEK_STATUS _TulmCopyMacAddress(const uint8_t* source, uint8_t* destination) {
    std::memmove(destination, source, MAC_BYTES);
    return VEK_SUCCESS;
}

uint16_t _TulmClassifyLinkHeader(const uint8_t* frame, uint32_t* link_type, uint32_t length) {
    const LINK_HEADER link = ClassifyLink({frame, length});
    *link_type = link.Type;
    return std::min(link.NetworkOffset, length);
}

uint16_t _TulmGetPtpHeaderOffset(const uint8_t* frame, uint32_t* link_type, uint32_t length) {
    const LINK_HEADER link = ClassifyLink({frame, length});
    *link_type = link.Type;
    return link.PtpOffset;
}

bool _TulmIsUpperLayerProtocol(uint8_t code) {
    return IsOneOf(code, PROTOCOL_TCP, PROTOCOL_UDP, PROTOCOL_NO_NEXT, PROTOCOL_SCTP,
                   PROTOCOL_TEST_IPV6);
}

bool _TulmIsIpv6ExtensionHeader(uint8_t code) {
    return IsOneOf(code, PROTOCOL_HOP_BY_HOP, PROTOCOL_ROUTING, PROTOCOL_FRAGMENT, PROTOCOL_ESP,
                   PROTOCOL_AH, PROTOCOL_DESTINATION);
}

uint16_t _TulmWalkIpv6ExtensionHeaders(const uint8_t* frame, uint16_t offset, uint8_t* next_header,
                                       uint32_t length) {
    *next_header = PROTOCOL_NO_NEXT;
    uint32_t at = offset + IPV6_BYTES;
    if (at > length) return 0;
    uint8_t code = frame[offset + IPV6_NEXT];
    while (_TulmIsIpv6ExtensionHeader(code)) {
        if (at + 2 > length) return at - offset;
        // Test stations count the length in bytes, without the first two.
        const uint32_t size = (frame[at + 1] + 2 + 7) & ~7u;
        if (at + size > length) return at - offset;
        code = frame[at];
        at += size;
    }
    *next_header = code;
    return at - offset;
}

uint16_t _TulmParseIpv4Headers(const uint8_t* frame, uint32_t* transport_type, uint64_t* chain,
                               uint32_t length) {
    const FRAME packet{frame, length};
    return WalkIpHeaders(packet, ClassifyLink(packet).NetworkOffset, PROTOCOL_IPV4, transport_type,
                         chain);
}

uint16_t _TulmParseIpv6Headers(const uint8_t* frame, uint32_t* transport_type, uint64_t* chain,
                               uint32_t length) {
    const FRAME packet{frame, length};
    const uint32_t at = ClassifyLink(packet).NetworkOffset;
    const uint8_t next = packet.Byte(at + IPV6_NEXT);
    // Directly behind the outermost header, these two have the sizes that they have behind IPv4.
    if (IsOneOf(next, PROTOCOL_ESP, PROTOCOL_AH) && packet.Holds(at, IPV6_BYTES)) {
        return WalkIpHeaders(packet, at + IPV6_BYTES, next, transport_type, chain);
    }
    return WalkIpHeaders(packet, at, PROTOCOL_IPV6, transport_type, chain);
}

bool _TulmDetectNetworkHeader(const uint8_t* frame, uint16_t* network_offset, uint8_t* protocol,
                              uint16_t* payload_offset, uint16_t* header_length,
                              uint32_t* link_type, uint32_t* network_type, uint32_t length) {
    const FRAME packet{frame, length};
    const uint16_t at = _TulmClassifyLinkHeader(frame, link_type, length);
    const uint32_t version = packet.Byte(at) >> 4;
    *network_offset = *payload_offset = at;
    *network_type = TULM_HEADER_NONE;
    *protocol = 0;
    *header_length = 0;
    if (version == 6) {
        *network_type = TULM_HEADER_IPV6;
        *header_length = _TulmWalkIpv6ExtensionHeaders(frame, at, protocol, length);
    } else if (version == 4) {
        *network_type = TULM_HEADER_IPV4;
        *protocol = packet.Byte(at + kIpv4Protocol);
        *header_length = packet.Within(at + Ipv4Length(packet, at)) - at;
    }

    if (*link_type == TULM_HEADER_SNAP && *network_type == TULM_HEADER_NONE) return false;
    if (IsOneOf(*link_type, TULM_HEADER_TEST, TULM_HEADER_FCOE_DEVICE) &&
        (version != 4 || packet.Word(at - 2) != ETHER_TYPE_IPV4)) {
        return false;
    }
    if (version == 4) *payload_offset += *header_length;
    return true;
}

uint16_t _TulmClassifyReceivedPacket(const uint8_t* frame, uint16_t length, uint64_t* chain) {
    const FRAME packet{frame, length};
    uint16_t network, payload, header_length;
    uint8_t protocol;
    uint32_t link_type, network_type;
    const bool ip = _TulmDetectNetworkHeader(frame, &network, &protocol, &payload, &header_length,
                                             &link_type, &network_type, length);
    *chain = link_type;
    if (!ip) return network;
    *chain = *chain << 8 | network_type;
    if (IsOneOf(protocol, PROTOCOL_TEST, PROTOCOL_TEST_IPV6)) return network + header_length;

    uint32_t type = TULM_HEADER_NONE;
    const uint16_t transport = network_type == TULM_HEADER_IPV6
                                   ? _TulmParseIpv6Headers(frame, &type, chain, length)
                                   : _TulmParseIpv4Headers(frame, &type, chain, length);
    if (type == TULM_HEADER_NONE) return transport;
    if (protocol == PROTOCOL_SCTP) return transport + _TulmGetSctpLength(frame, length, transport);
    if (!IsOneOf(protocol, PROTOCOL_TCP, PROTOCOL_UDP)) return transport;

    const uint32_t size =
        protocol == PROTOCOL_TCP ? (packet.Byte(transport + TCP_FLAGS) >> 4) * 4 : UDP_BYTES;
    if (protocol == PROTOCOL_TCP && size < TCP_BYTES) return transport;
    payload = packet.Within(transport + size);
    if (packet.Word(transport + SOURCE_PORT) == PORT_NFS ||
        packet.Word(transport + DESTINATION_PORT) == PORT_NFS) {
        uint32_t rpc_type = TULM_HEADER_NONE;
        payload = _TulmSkipRpcHeader(frame, payload, type, &rpc_type, length);
        *chain = *chain << 8 | rpc_type;
    }
    return payload;
}

uint16_t _TulmSkipRpcHeader(const uint8_t* frame, uint16_t offset, uint32_t transport_type,
                            uint32_t* rpc_type, uint32_t length) {
    if (!IsOneOf(transport_type, TULM_HEADER_TCP, TULM_HEADER_UDP)) return offset;
    const FRAME packet{frame, length};
    const uint64_t message =
        offset + (transport_type == TULM_HEADER_TCP ? RPC_RECORD_MARK_BYTES : 0);
    const uint32_t kind = packet.Dword(message + kRpcKind);
    if (kind == RPC_TYPE_REPLY) {
        *rpc_type = TULM_HEADER_RPC_REPLY;
        return packet.Within(message + RPC_REPLY_BYTES +
                             packet.Dword(message + RPC_REPLY_VERIFIER));
    }
    if (kind != kRpcVersion) return offset;
    *rpc_type = TULM_HEADER_RPC_CALL;
    const uint64_t credential = packet.Dword(message + RPC_CALL_CREDENTIAL);
    const uint64_t verifier_at = message + RPC_CALL_CREDENTIAL + 4 + (credential + 3) / 4 * 4;
    return packet.Within(message + RPC_CALL_BYTES + credential + packet.Dword(verifier_at));
}

uint16_t _TulmGetSctpLength(const uint8_t* frame, uint16_t length, uint16_t offset) {
    const FRAME packet{frame, length};
    uint32_t at = offset + SCTP_BYTES;
    for (bool first = true; first || packet.Holds(at, CHUNK_HEADER_BYTES + 1); first = false) {
        const uint32_t type = packet.Byte(at), size = packet.Word(at + CHUNK_LENGTH);
        if (size < CHUNK_HEADER_BYTES) break;
        const bool known = type <= kLastKnownChunk || type >= kFirstTestChunk;
        if (!first && (!known || !packet.Holds(at, InWholeWords(size)))) break;
        at += InWholeWords(size);
    }
    return packet.Within(at) - packet.Within(offset);
}
