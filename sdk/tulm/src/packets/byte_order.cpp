#include "packets/byte_order.h"

#include <algorithm>

#include "packets/fixed_frames.h"
#include "packets/header_chain.h"
#include "packets/sctp.h"

namespace {

VEK_STATUS SwapChain(TULM_ADAPTER_NODE* adapter, uint32_t count, uint8_t* frame, bool to_network) {
    if (adapter == nullptr || adapter->PacketContext == nullptr || count == 0 ||
        count > TULM_MAX_HEADERS) {
        return VEK_INVALID_PARAMETER;
    }
    for (uint32_t i = count; i-- > 0;) {
        _TulmSwapSlotHeader(adapter->PacketContext, i, frame, to_network);
        frame += adapter->PacketContext->Slots[i].Length;
    }
    return VEK_SUCCESS;
}

}  // namespace

VEK_STATUS _TulmWritePacketHeaders(TULM_ADAPTER_NODE* adapter, uint16_t count, uint8_t* frame) {
    return SwapChain(adapter, count, frame, true);
}

VEK_STATUS _TulmApplyPacketHeaders(TULM_ADAPTER_NODE* adapter, uint16_t count, uint8_t* frame) {
    (void)SwapChain(adapter, count, frame, false);
    return VEK_SUCCESS;
}

void _TulmSwapSlotHeader(const TULM_PACKET_CONTEXT* context, uint32_t index, uint8_t* header,
                         bool to_network) {
    const TULM_HEADER_SLOT& slot = context->Slots[index];
    if (IsFcoe(slot.Type)) return _TulmSwapFcoeFrame(header);
    const uint32_t mark = _TulmGetRpcRecordMarkLength(context, index);
    switch (slot.Type) {
        case TULM_HEADER_ETHERNET:
            return _TulmSwapEthernetHeader(header);
        case TULM_HEADER_SNAP:
            return _TulmSwapSnapHeader(header);
        case TULM_HEADER_VLAN:
            return _TulmSwapVlanHeader(header);
        case TULM_HEADER_VLAN_SNAP:
            return _TulmSwapVlanSnapHeader(header);
        case TULM_HEADER_PTP:
            return _TulmSwapPtpHeader(header);
        case TULM_HEADER_8023:
        case TULM_HEADER_8023_RESERVED:
            return _TulmSwap8023Header(header);
        case TULM_HEADER_IPV4:
            return _TulmSwapIpv4Header(header);
        case TULM_HEADER_IPV6:
            return _TulmSwapIpv6Header(header);
        case TULM_HEADER_AH:
            return _TulmSwapAhHeader(header);
        case TULM_HEADER_ESP:
            return _TulmSwapEspHeader(header);
        case TULM_HEADER_TCP:
            return _TulmSwapTcpHeader(header);
        case TULM_HEADER_UDP:
            return _TulmSwapUdpHeader(header);
        case TULM_HEADER_SCTP:
            _TulmSwapSctpHeader(header);
            return _TulmSwapSctpChunks(header + SCTP_BYTES, slot.Length - SCTP_BYTES,
                                       slot.ChunkCount, to_network);
        case TULM_HEADER_RPC_CALL:
            return _TulmSwapRpcCallHeader(header + mark,
                                          _TulmGetRpcAreaLength(slot, RPC_CALL_CREDENTIAL),
                                          _TulmGetRpcAreaLength(slot, RPC_CALL_VERIFIER));
        case TULM_HEADER_RPC_REPLY:
            _TulmSwapRun(header, 4, mark / 4);
            return _TulmSwapRpcReplyHeader(header + mark,
                                           _TulmGetRpcAreaLength(slot, RPC_REPLY_VERIFIER));
        case TULM_HEADER_CTSL3:
            return _TulmSwapCtsl3Header(header, slot.CommandTagCount);
        case TULM_HEADER_NVGRE:
            return _TulmSwapNvgreHeader(header);
        case TULM_HEADER_VXLAN:
            return _TulmSwapVxlanHeader(header);
        default:
            return;  // the link tags are written in network order
    }
}

void _TulmSwapFields(uint8_t* header, uint32_t width, std::initializer_list<uint32_t> offsets) {
    for (const uint32_t offset : offsets) std::reverse(header + offset, header + offset + width);
}

void _TulmSwapRun(uint8_t* first, uint32_t width, uint32_t count) {
    for (; count > 0; --count, first += width) std::reverse(first, first + width);
}

void _TulmSwapEthernetHeader(uint8_t* header) { _TulmSwapFields(header, 2, {MAC_TYPE}); }
void _TulmSwap8023Header(uint8_t* header) { _TulmSwapEthernetHeader(header); }
void _TulmSwapSnapHeader(uint8_t* header) {
    _TulmSwapFields(header, 2, {MAC_TYPE, SNAP_BYTES - 2});
}
void _TulmSwapVlanHeader(uint8_t* header) {
    _TulmSwapFields(header, 2, {MAC_TYPE, VLAN_CONTROL, VLAN_TYPE});
}
void _TulmSwapVlanSnapHeader(uint8_t* header) {
    _TulmSwapFields(header, 2, {MAC_TYPE, VLAN_CONTROL, VLAN_TYPE, VLAN_SNAP_BYTES - 2});
}
void _TulmSwapPtpHeader(uint8_t* header) {
    _TulmSwapFields(header, 2, {PTP_LENGTH, PTP_FLAGS, PTP_PORT});
}

void _TulmSwapIpv4Header(uint8_t* header) {
    _TulmSwapRun(header, 2, IPV4_SOURCE / 2);
    _TulmSwapFields(header, 4, {IPV4_SOURCE, IPV4_DESTINATION});
}

void _TulmSwapIpv6Header(uint8_t* header) {
    _TulmSwapFields(header, 4, {0});
    _TulmSwapFields(header, 2, {IPV6_LENGTH});
    _TulmSwapRun(header + IPV6_SOURCE, 2, (IPV6_BYTES - IPV6_SOURCE) / 2);
}

void _TulmSwapAhHeader(uint8_t* header) {
    _TulmSwapFields(header, 2, {2});
    _TulmSwapEspHeader(header + AH_SPI);
    _TulmSwapRun(header + AH_SPI + ESP_BYTES, 4, 4);  // the integrity check value
}

void _TulmSwapEspHeader(uint8_t* header) {
    _TulmSwapFields(header, 4, {ESP_SPI, ESP_SEQUENCE});
    _TulmSwapFields(header, 8, {ESP_VECTOR});
}

void _TulmSwapTcpHeader(uint8_t* header) {
    _TulmSwapFields(header, 2, {SOURCE_PORT, DESTINATION_PORT});
    _TulmSwapFields(header, 4, {TCP_SEQUENCE, TCP_ACKNOWLEDGEMENT});
    _TulmSwapRun(header + TCP_FLAGS, 2, 4);
}

void _TulmSwapUdpHeader(uint8_t* header) { _TulmSwapRun(header, 2, UDP_BYTES / 2); }

void _TulmSwapSctpHeader(uint8_t* header) {
    _TulmSwapFields(header, 2, {SOURCE_PORT, DESTINATION_PORT});
    _TulmSwapFields(header, 4, {SCTP_TAG, SCTP_CHECKSUM});
}

void _TulmSwapNvgreHeader(uint8_t* header) { _TulmSwapRun(header, 2, 2); }
void _TulmSwapVxlanHeader(uint8_t* header) {}  // a slot holds it in network order

void _TulmSwapTestHeader(uint8_t* header) {
    _TulmSwapEthernetHeader(header);
    _TulmSwapFields(header, 4, {TEST_LENGTH, TEST_SEQUENCE, TEST_CRC});
}

void _TulmSwapCtsl3Header(uint8_t* header, uint32_t command_tags) {
    _TulmSwapEspHeader(header);
    _TulmSwapRun(header + CTSL3_BYTES, 4, command_tags);
}

void _TulmSwapRpcCallHeader(uint8_t* message, uint32_t credential_bytes, uint32_t verifier_bytes) {
    _TulmSwapRun(message, 4, RPC_CALL_CREDENTIAL / 4 + 1);
    uint8_t* verifier = message + RPC_CALL_CREDENTIAL + 4 + credential_bytes;
    _TulmSwapRun(verifier, 4, 1);
    uint8_t* tail = verifier + 4 + verifier_bytes;
    _TulmSwapRun(tail, 8, 2);
    _TulmSwapRun(tail + 16, 4, 2);
}

void _TulmSwapRpcReplyFields(uint8_t* header) { _TulmSwapRun(header, 4, 4); }

void _TulmSwapRpcReplyHeader(uint8_t* message, uint32_t verifier_bytes) {
    _TulmSwapRpcReplyFields(message);
    _TulmSwapRun(message + RPC_REPLY_VERIFIER + 4 + verifier_bytes, 4, 4);  // status and tail
}

void _TulmSwapVlanHeaderByteOrder(uint8_t* header) { _TulmSwapVlanHeader(header); }
void _TulmSwapPtpHeaderToHost(uint8_t* header) { _TulmSwapPtpHeader(header); }
void _TulmSwapIpv4HeaderToHost(uint8_t* header) { _TulmSwapIpv4Header(header); }
void _TulmSwapIpv6HeaderToHost(uint8_t* header) { _TulmSwapIpv6Header(header); }
void _TulmSwapTcpHeaderToHost(uint8_t* header) { _TulmSwapTcpHeader(header); }
void _TulmSwapUdpHeaderToHost(uint8_t* header) { _TulmSwapUdpHeader(header); }
