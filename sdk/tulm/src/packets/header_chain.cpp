#include "packets/header_chain.h"

#include <algorithm>
#include <cstddef>
#include <iterator>

#include "packets/header_parsing.h"
#include "packets/sctp.h"
#include "tulm/status.h"

namespace {

constexpr uint8_t kEthernet = TULM_HEADER_ETHERNET, kSnap = TULM_HEADER_SNAP,
                  kVlan = TULM_HEADER_VLAN, kIpv4 = TULM_HEADER_IPV4, kIpv6 = TULM_HEADER_IPV6,
                  kTcp = TULM_HEADER_TCP, kUdp = TULM_HEADER_UDP, kSctp = TULM_HEADER_SCTP,
                  kSia = TULM_HEADER_SIA, kCtsl2 = TULM_HEADER_CTSL2, kCtsl3 = TULM_HEADER_CTSL3,
                  kNvgre = TULM_HEADER_NVGRE, kVxlan = TULM_HEADER_VXLAN;

struct RECIPE {
    uint8_t PacketType;
    uint8_t ShortestPacket;  // as reported while the chain is empty
    uint8_t Headers[7];      // innermost first
};

constexpr RECIPE kRecipes[] = {
    {1, 14, {}},
    {2, 48, {}},
    {3, 14, {kEthernet}},
    {4, 22, {kSnap}},
    {5, 74, {kTcp, kIpv6, kEthernet}},
    {6, 54, {kTcp, kIpv4, kEthernet}},
    {7, 62, {kTcp, kIpv4, kSnap}},
    {8, 42, {kUdp, kIpv4, kEthernet}},
    {9, 50, {kUdp, kIpv4, kSnap}},
    {10, 128, {}},
    {11, 64, {}},
    {12, 62, {kSctp, kIpv4, kEthernet}},
    {13, 104, {kTcp, kIpv4, kVlan, kNvgre, kIpv4, kVlan}},
    {14, 92, {kUdp, kIpv4, kVlan, kNvgre, kIpv4, kVlan}},
    {15, 96, {kSctp, kIpv4, kVlan, kNvgre, kIpv4, kVlan}},
    {16, 112, {kTcp, kIpv4, kVlan, kVxlan, kUdp, kIpv4, kVlan}},
    {17, 100, {kUdp, kIpv4, kVlan, kVxlan, kUdp, kIpv4, kVlan}},
    {18, 104, {kSctp, kIpv4, kVlan, kVxlan, kUdp, kIpv4, kVlan}},
    {19, 40, {kTcp, kIpv4, kCtsl2}},
    {20, 54, {kTcp, kCtsl3, kIpv4, kEthernet}},
    {21, 40, {kTcp, kIpv4, kSia}},
    {22, 128, {}},
    {23, 64, {}},
    {24, 62, {kUdp, kIpv6, kEthernet}},
    {25, 18, {kVlan}},
    {26, 26, {TULM_HEADER_VLAN_SNAP}},
    {27, 0, {TULM_HEADER_PTP, kEthernet}},
    {29, 14, {TULM_HEADER_8023}},
    {31, 0, {kIpv4, kEthernet}},
    {32, 54, {kIpv6, kEthernet}},
    {36, 54, {kTcp, kIpv4, kEthernet}},
    {37, 42, {kUdp, kIpv4, kEthernet}},
    {38, 62, {kSctp, kIpv4, kEthernet}},
    {39, 0, {TULM_HEADER_RPC_CALL, kUdp, kIpv4, kEthernet}},
    {40, 0, {TULM_HEADER_RPC_REPLY, kUdp, kIpv4, kEthernet}},
    {45, 0, {kIpv4, kCtsl2}},
    {46, 0, {kCtsl3, kIpv4, kEthernet}},
    {47, 0, {kIpv4, kSia}},
    {48, 28, {kUdp, kIpv4, kCtsl2}},
    {49, 0, {kSctp, kIpv4, kCtsl2}},
    {50, 42, {kUdp, kCtsl3, kIpv4, kEthernet}},
    {51, 28, {kUdp, kIpv4, kSia}},
    {52, 0, {kSctp, kIpv4, kSia}},
};

constexpr uint32_t kEspAllowance = 6;
constexpr uint16_t kConnectionWindow = 0x8000;

RECIPE RecipeOf(uint32_t packet_type) {
    const RECIPE* found = std::ranges::find(kRecipes, packet_type, &RECIPE::PacketType);
    return found != std::end(kRecipes) ? *found : RECIPE{};
}

uint32_t InnerType(const TULM_PACKET_CONTEXT* context, uint32_t index) {
    return index < TULM_MAX_HEADERS ? _TulmGetHeaderType(context, index - 1) : TULM_HEADER_NONE;
}

}  // namespace

VEK_STATUS _TulmClearPacketHeaders(TULM_ADAPTER_NODE* adapter) {
    if (adapter == nullptr) return VEK_INVALID_PARAMETER;
    TULM_PACKET_CONTEXT* context = adapter->PacketContext;
    if (context == nullptr) return VEK_SUCCESS;
    // This runs for every packet, so it leaves out the half megabyte that nobody has written to.
    for (TULM_HEADER_SLOT& slot : context->Slots) {
        const bool last = slot.Type == TULM_HEADER_NONE;
        std::memset(&slot, 0, offsetof(TULM_HEADER_SLOT, ChunkArea) + slot.ChunkBytes);
        if (last) break;
    }
    context->ChainPrepared = false;
    return VEK_SUCCESS;
}

uint16_t _TulmCountPacketHeaders(const TULM_PACKET_CONTEXT* context) {
    uint16_t count = 0;
    while (_TulmGetHeaderType(context, count) != TULM_HEADER_NONE) ++count;
    return count;
}

uint32_t _TulmGetHeaderType(const TULM_PACKET_CONTEXT* context, uint32_t index) {
    if (context == nullptr || index >= TULM_MAX_HEADERS) return TULM_HEADER_NONE;
    return context->Slots[index].Type;
}

TULM_HEADER_SLOT* _TulmFindPacketHeader(const TULM_ADAPTER_NODE* adapter, uint32_t type) {
    TULM_PACKET_CONTEXT* context = adapter->PacketContext;
    for (uint32_t i = 0, count = _TulmCountPacketHeaders(context); i < count; ++i) {
        if (context->Slots[i].Type == type) return &context->Slots[i];
    }
    return nullptr;
}

void _TulmSetHeaderDestination(TULM_HEADER_SLOT* slot, const uint8_t* destination) {
    if (destination == nullptr) return;
    const uint32_t field = IsOneOf(slot->Type, kSia, kCtsl2) ? MAC_SOURCE : 0;
    std::memcpy(slot->Header + field, destination, MAC_BYTES);
}

void _TulmAddressHeaderToItself(TULM_HEADER_SLOT* slot) {
    _TulmSetHeaderDestination(slot,
                              slot->Header + (IsOneOf(slot->Type, kSia, kCtsl2) ? 0 : MAC_SOURCE));
}

void _TulmSetUpTcpConnection(TULM_HEADER_SLOT* slot, uint16_t source_port,
                             uint16_t destination_port, uint32_t checksum_mode) {
    Put16(slot->Header + SOURCE_PORT, source_port);
    Put16(slot->Header + DESTINATION_PORT, destination_port);
    Put32(slot->Header + TCP_SEQUENCE, 1);
    Put32(slot->Header + TCP_ACKNOWLEDGEMENT, 1);
    Put16(slot->Header + TCP_WINDOW, kConnectionWindow);
    Put16(slot->Header + TCP_FLAGS, Get16(slot->Header + TCP_FLAGS) | TCP_ACK);
    slot->ChecksumMode = checksum_mode;
    slot->ContinueSequence = true;
}

VEK_STATUS _TulmAddHeadersForPacketType(TULM_ADAPTER_NODE* adapter,
                                        TULM_TXRX_PARAMETERS* parameters,
                                        const uint8_t* destination) {
    if (!parameters->EnableCustomProtocolInfo) (void)_TulmClearPacketHeaders(adapter);
    const RECIPE recipe = RecipeOf(PacketTypeOf(parameters->PacketFormat));
    TULM_HEADER_SLOT* outermost = nullptr;
    for (const uint8_t type : recipe.Headers) {
        if (type == TULM_HEADER_NONE) break;
        outermost = _TulmAddPacketHeader(adapter, type);
        if (outermost == nullptr) return VEK_NOT_ENOUGH_SPACE;
    }
    if (outermost != nullptr) _TulmSetHeaderDestination(outermost, destination);
    // The chunk comes last, when it is known how much of the frame the headers take.
    if (IsOneOf(recipe.PacketType, TULM_PACKET_SCTP, kSctp, TULM_PACKET_SCTP_CTSL2,
                TULM_PACKET_SCTP_SIA)) {
        _TulmAddSctpChunk(adapter, parameters, SCTP_WHOLE_UNORDERED, SCTP_CHUNK_DATA, nullptr, 0);
    }
    return VEK_SUCCESS;
}

uint16_t _TulmGetHeaderLengthForPacketType(TULM_ADAPTER_NODE* adapter, uint32_t packet_type) {
    if (_TulmCountPacketHeaders(adapter->PacketContext) == 0) {
        return RecipeOf(packet_type).ShortestPacket;
    }
    uint16_t total = 0;
    (void)_TulmSumHeaderLengths(adapter, &total);
    return total;
}

VEK_STATUS _TulmSumHeaderLengths(TULM_ADAPTER_NODE* adapter, uint16_t* total) {
    const TULM_PACKET_CONTEXT* context = adapter->PacketContext;
    uint32_t sum = 0, failures = 0;
    for (uint32_t i = 0, count = _TulmCountPacketHeaders(context); i < count; ++i) {
        const TULM_HEADER_SLOT& slot = context->Slots[i];
        if (HasFcDeviceHeader(slot.Type)) {
            sum = FCOE_DEVICE_BYTES;
        } else if (IsFcoe(slot.Type)) {
            sum += FCOE_BYTES;
        } else if (slot.Type == TULM_HEADER_ESP) {
            sum += slot.Length + kEspAllowance;
        } else if (slot.Type == kSctp) {
            sum = slot.ChunkBytes + SCTP_BYTES;
        } else if (IsOneOf(slot.Type, TULM_HEADER_RPC_CALL, TULM_HEADER_RPC_REPLY)) {
            sum += _TulmGetRpcLength(context, i);
        } else if (_TulmGetDefaultHeaderLength(slot.Type) != 0 ||
                   IsOneOf(slot.Type, kSia, kCtsl2, kCtsl3)) {
            sum += slot.Length;
        } else {
            failures += _TulmMakeStatus(TULM_HEADER_TYPE_INVALID);
        }
    }
    *total = static_cast<uint16_t>(sum);
    return VEK_STATUS{failures};
}

uint16_t _TulmGetEtherTypeForSlot(const TULM_PACKET_CONTEXT* context, uint32_t index) {
    switch (InnerType(context, index)) {
        case kIpv4:
            return ETHER_TYPE_IPV4;
        case kIpv6:
            return ETHER_TYPE_IPV6;
        case TULM_HEADER_PTP:
            return ETHER_TYPE_PTP;
        default:
            return ETHER_TYPE_NONE;
    }
}

uint8_t _TulmGetIpProtocolForSlot(const TULM_PACKET_CONTEXT* context, uint32_t index) {
    switch (_TulmGetHeaderType(context, index - 1)) {
        case kIpv4:
            return PROTOCOL_IPV4;
        case kIpv6:
            return PROTOCOL_IPV6;
        case TULM_HEADER_AH:
            return PROTOCOL_AH;
        case TULM_HEADER_ESP:
        case kCtsl3:
            return PROTOCOL_ESP;
        case kTcp:
            return PROTOCOL_TCP;
        case kUdp:
            return PROTOCOL_UDP;
        case kSctp:
            return PROTOCOL_SCTP;
        case kNvgre:
            return PROTOCOL_GRE;
        default:
            return PROTOCOL_TEST;
    }
}

uint8_t _TulmGetIpv6NextHeaderForSlot(const TULM_PACKET_CONTEXT* context, uint32_t index) {
    if (index == 0 || index >= TULM_MAX_HEADERS) return PROTOCOL_NO_NEXT;
    const uint8_t protocol = _TulmGetIpProtocolForSlot(context, index);
    if (!IsOneOf(protocol, PROTOCOL_GRE, PROTOCOL_TEST)) return protocol;
    const uint8_t standing = context->Slots[index].Header[IPV6_NEXT];
    return _TulmIsIpv6ExtensionHeader(standing) ? standing : uint8_t{PROTOCOL_TEST_IPV6};
}

uint16_t _TulmGetTagEtherTypeForSlot(const TULM_PACKET_CONTEXT* context, uint32_t index) {
    const uint32_t inner = InnerType(context, index);
    if (IsIp(inner)) return _TulmGetEtherTypeForSlot(context, index);
    return IsOneOf(inner, kTcp, kUdp) ? _TulmGetIpProtocolForSlot(context, index) : 0;
}

uint32_t _TulmGetOptionLength(const TULM_HEADER_SLOT& slot) {
    static_assert(IPV4_BYTES == TCP_BYTES);
    const uint8_t* options = slot.Header + IPV4_BYTES;
    const auto used = static_cast<uint32_t>(std::find(options, std::end(slot.Header), 0) - options);
    return used == 0 ? 0 : InWholeWords(used + 1);
}

uint32_t _TulmGetRpcAreaLength(const TULM_HEADER_SLOT& slot, uint32_t field) {
    return InWholeWords(std::min(Get32(slot.Header + field), RPC_AREA_BYTES));
}

uint32_t _TulmGetRpcRecordMarkLength(const TULM_PACKET_CONTEXT* context, uint32_t index) {
    return _TulmGetHeaderType(context, index + 1) == kTcp ? RPC_RECORD_MARK_BYTES : 0;
}

uint32_t _TulmGetRpcLength(const TULM_PACKET_CONTEXT* context, uint32_t index) {
    const TULM_HEADER_SLOT& slot = context->Slots[index];
    const uint32_t mark = _TulmGetRpcRecordMarkLength(context, index);
    if (slot.Type == TULM_HEADER_RPC_REPLY) {
        return mark + RPC_REPLY_BYTES + _TulmGetRpcAreaLength(slot, RPC_REPLY_VERIFIER);
    }
    return mark + RPC_CALL_BYTES + _TulmGetRpcAreaLength(slot, RPC_CALL_CREDENTIAL) +
           _TulmGetRpcAreaLength(slot, RPC_CALL_VERIFIER);
}
