// What a header must satisfy, and how it gets from its slot into the frame.
#include <algorithm>

#include "packets/assembly.h"
#include "packets/header_chain.h"
#include "packets/header_parsing.h"
#include "packets/tags.h"
#include "tulm/status.h"
#include "vek/os.h"

namespace {

bool HasValidVlanId(const uint8_t* header) {
    return !IsOneOf(Get16(header + VLAN_CONTROL) & 0xFFF, 0, 0xFFF);
}

bool IsValidIpv4(const TULM_PACKET_CONTEXT* context, uint32_t index) {
    const TULM_HEADER_SLOT& slot = context->Slots[index];
    const bool version = _TulmGetOptionLength(slot) == 0 ? Get16(slot.Header) == IPV4_PLAIN_VERSION
                                                         : slot.Length > IPV4_BYTES;
    return version && Get16(slot.Header + IPV4_CHECKSUM) == 0 &&
           Ipv4Protocol(slot.Header) == _TulmGetIpProtocolForSlot(context, index);
}

bool IsValidIpv6(const TULM_HEADER_SLOT& slot) {
    const uint8_t next = slot.Header[IPV6_NEXT];
    return Get32(slot.Header) >> 28 == 6 && slot.Length <= IPV6_BYTES + sizeof slot.ExtensionArea &&
           (_TulmIsIpv6ExtensionHeader(next) ||
            IsOneOf(next, PROTOCOL_ICMP, PROTOCOL_IPV4, PROTOCOL_TCP, PROTOCOL_UDP, PROTOCOL_IPV6,
                    PROTOCOL_NO_NEXT, PROTOCOL_SCTP, PROTOCOL_TEST_IPV6));
}

// Judged by the innermost header of the type.
bool HasCarrier(const TULM_ADAPTER_NODE* adapter, uint32_t type) {
    const TULM_PACKET_CONTEXT* context = adapter->PacketContext;
    if (_TulmCountPacketHeaders(context) == 1) return true;
    const uint32_t outer =
        _TulmGetHeaderType(context, _TulmFindPacketHeader(adapter, type) - context->Slots + 1);
    return IsIp(outer) || IsOneOf(outer, TULM_HEADER_AH, TULM_HEADER_ESP) ||
           (outer == TULM_HEADER_CTSL3 && type != TULM_HEADER_SCTP);
}

// `ip_version` is that of the last IP header written, 0 before the first.
bool IsValid(const TULM_ADAPTER_NODE* adapter, uint32_t index, uint32_t ip_version) {
    const TULM_PACKET_CONTEXT* context = adapter->PacketContext;
    const TULM_HEADER_SLOT& slot = context->Slots[index];
    const uint8_t* header = slot.Header;
    const bool alone = _TulmCountPacketHeaders(context) == 1;
    const uint32_t inner = _TulmGetHeaderType(context, index - 1);
    switch (slot.Type) {
        case TULM_HEADER_ETHERNET:
            return alone || IsIp(inner) || inner == TULM_HEADER_PTP;
        case TULM_HEADER_SNAP:
            return alone || IsIp(inner);
        case TULM_HEADER_VLAN:
            return (alone || IsIp(inner)) && HasValidVlanId(header);
        case TULM_HEADER_VLAN_SNAP:
            return (alone || IsIp(inner)) && HasValidVlanId(header) &&
                   Get16(header + VLAN_TYPE) <= MAX_8023_LENGTH;
        case TULM_HEADER_PTP:
            return !alone;
        case TULM_HEADER_8023:
            return Get16(header + MAC_TYPE) <= MAX_8023_LENGTH;
        case TULM_HEADER_IPV4:
            return IsValidIpv4(context, index);
        case TULM_HEADER_IPV6:
            return IsValidIpv6(slot);
        case TULM_HEADER_AH:
        case TULM_HEADER_ESP:
            return ip_version != 0;
        case TULM_HEADER_TCP: {
            const uint16_t flags = Get16(header + TCP_FLAGS);
            return HasCarrier(adapter, slot.Type) && (flags & TCP_RESERVED) == 0 &&
                   ((flags & TCP_SYN) == 0 || (flags & TCP_FIN) == 0) &&
                   Get16(header + TCP_CHECKSUM) == 0;
        }
        case TULM_HEADER_UDP:
            return HasCarrier(adapter, slot.Type) && Get16(header + UDP_CHECKSUM) == 0;
        case TULM_HEADER_SCTP:
            return HasCarrier(adapter, slot.Type);
        case TULM_HEADER_RPC_CALL:
            return std::memcmp(header, RPC_CALL_FIELDS, sizeof RPC_CALL_FIELDS) == 0 &&
                   Get32(header + RPC_CALL_CREDENTIAL) < RPC_AREA_BYTES &&
                   Get32(header + RPC_CALL_VERIFIER) < RPC_AREA_BYTES;
        case TULM_HEADER_RPC_REPLY:
            return Get32(header + RPC_REPLY_TYPE) == RPC_TYPE_REPLY &&
                   Get32(header + RPC_REPLY_VERIFIER) < RPC_AREA_BYTES;
        case TULM_HEADER_SIA:
        case TULM_HEADER_CTSL2:
        case TULM_HEADER_CTSL3:
            return true;  // their writers judge
        case TULM_HEADER_NVGRE:
            return Get16(header) == GRE_KEY_PRESENT || Get16(header + 2) == ETHER_TYPE_BRIDGED;
        case TULM_HEADER_VXLAN:
            return header[0] == VXLAN_FLAGS;
        default:
            return false;
    }
}

// The options end at their terminator; the frame's zeros fill them up.
void CopyWithOptions(const TULM_HEADER_SLOT& slot, uint8_t* at) {
    std::copy(slot.Header, std::find(slot.Header + IPV4_BYTES, slot.Header + slot.Length, 0), at);
}

// The slot's bytes from `first` through the credential or verifier whose length is at `field`.
uint8_t* CopyThroughRpcArea(const TULM_HEADER_SLOT& slot, uint32_t first, uint32_t field,
                            uint8_t* at) {
    const uint32_t fixed = field + 4 - first;
    std::memcpy(at, slot.Header + first, fixed + Get32(slot.Header + field));
    return at + fixed + _TulmGetRpcAreaLength(slot, field);
}

// `rest`: bytes of the frame from `at` on.
VEK_STATUS Copy(TULM_ADAPTER_NODE* adapter, uint32_t index, uint8_t* at, uint32_t rest,
                uint32_t ip_version) {
    TULM_PACKET_CONTEXT* context = adapter->PacketContext;
    TULM_HEADER_SLOT& slot = context->Slots[index];
    switch (slot.Type) {
        case TULM_HEADER_SIA:
            return _TulmWriteSiaHeader(adapter, slot, at);
        case TULM_HEADER_CTSL2:
            return _TulmWriteCtsl2Header(slot, at);
        case TULM_HEADER_CTSL3:
            return _TulmWriteCtsl3Header(slot, at, ip_version);
        case TULM_HEADER_IPV4:
            CopyWithOptions(slot, at);
            break;
        case TULM_HEADER_IPV6:
            std::memcpy(at, slot.Header, IPV6_BYTES);
            std::memcpy(at + IPV6_BYTES, slot.ExtensionArea, slot.Length - IPV6_BYTES);
            break;
        case TULM_HEADER_AH:
            std::memcpy(at, slot.Header, slot.Length);
            if (ip_version == 6) PutBig32(at + AH_BYTES, 0x0001'0203);
            break;
        case TULM_HEADER_TCP:
            if (slot.ContinueSequence)
                context->NextTcpSequence = Get32(slot.Header + TCP_SEQUENCE) + rest - slot.Length;
            CopyWithOptions(slot, at);
            break;
        case TULM_HEADER_SCTP:
            std::memcpy(at, slot.Header, SCTP_BYTES);
            if (slot.ChunkCount != 0) std::memcpy(at + SCTP_BYTES, slot.ChunkArea, slot.ChunkBytes);
            std::memset(slot.ChunkArea, 0, slot.ChunkBytes);
            slot.ChunkBytes = 0;  // ChunkCount stays for whoever converts the finished frame
            break;
        case TULM_HEADER_RPC_CALL:
            at += _TulmGetRpcRecordMarkLength(context, index);
            at = CopyThroughRpcArea(slot, 0, RPC_CALL_CREDENTIAL, at);
            at = CopyThroughRpcArea(slot, RPC_CALL_VERIFIER, RPC_CALL_VERIFIER, at);
            std::memcpy(at, slot.Header + RPC_CALL_TAIL, RPC_CALL_TAIL_BYTES);
            break;
        case TULM_HEADER_RPC_REPLY:
            at += _TulmGetRpcRecordMarkLength(context, index);
            at = CopyThroughRpcArea(slot, 0, RPC_REPLY_VERIFIER, at);
            std::copy(slot.Header + RPC_REPLY_STATUS, slot.Header + RPC_REPLY_DATA_LENGTH + 4, at);
            break;
        default:
            std::memcpy(at, slot.Header, slot.Length);
            break;
    }
    return VEK_SUCCESS;
}

}  // namespace

uint32_t _TulmCopyHeadersToPacket(TULM_ADAPTER_NODE* adapter, uint8_t* frame, uint32_t length) {
    uint32_t offset = 0, ip_version = 0;
    for (uint32_t i = _TulmCountPacketHeaders(adapter->PacketContext); i-- > 0;) {
        const TULM_HEADER_SLOT& slot = adapter->PacketContext->Slots[i];
        if (!IsValid(adapter, i, ip_version) ||
            Copy(adapter, i, frame + offset, length - offset, ip_version) != VEK_SUCCESS) {
            if (slot.Type == TULM_HEADER_SCTP)
                VekDebugPrint(VEK_TRACE_DESCRIPTORS, "Sctp packet header build error\n");
            break;
        }
        if (IsIp(slot.Type)) ip_version = slot.Type == TULM_HEADER_IPV4 ? 4 : 6;
        offset += slot.Length;
    }
    return offset;
}
