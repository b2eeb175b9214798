#include "packets/tags.h"

#include "entry/test_frame.h"
#include "packets/byte_order.h"
#include "packets/header_chain.h"
#include "packets/packet_data.h"
#include "vek/registers.h"

namespace {

constexpr uint16_t kVlanId = 100, kOuterVlanId = 30;
constexpr uint16_t kSiaEtherType = 0x8847, kSiaModeWord = 0x8848;
constexpr uint32_t kCtsl3Word = 0x02DA'5487;
constexpr uint32_t kMostCtsl2Tags = 31, kMostCtsl3Tags = 15, kMostSiaTags = 29;

constexpr BIT_FIELD SIA_WORD = Bits(15, 0);        // first register
constexpr BIT_FIELD SIA_VLAN = Bits(27, 16);       // second register
constexpr BIT_FIELD SIA_ETHER_TYPE = Bits(15, 0);  // second register

// The two registers of a tag, and where the family has its fields in them.
struct FILTER_DATA {
    uint32_t First, Second, LengthAt, ModeAt, SecondTypeOffAt;
};

FILTER_DATA ReadFilter(VEK_ADAPTER_HANDLE handle, uint32_t tag) {
    FILTER_DATA data{};
    (void)VekGetFlexFilterData(handle, tag, &data.First, &data.Second, &data.LengthAt, &data.ModeAt,
                               &data.SecondTypeOffAt);
    return data;
}

template <typename T>
void Give(T* output, uint32_t value) {
    if (output != nullptr) *output = static_cast<T>(value);
}

void FillLinkTag(const TULM_ADAPTER_NODE* adapter, TULM_HEADER_SLOT* slot, uint32_t command_tags) {
    std::memcpy(slot->Header, adapter->MacAddress, MAC_BYTES);
    std::memset(slot->Header + MAC_SOURCE, 0xFF, MAC_BYTES);
    slot->CommandTagCount = command_tags;
    slot->VlanTagCount = _TulmRandom() % 3;
    (void)VekSetNoSnoop(adapter->VekHandle, slot->VlanTagCount == 2);
}

// Addresses, VLAN tags, one EtherType and the command tags.
uint32_t LinkTagBytes(const TULM_HEADER_SLOT& slot) {
    return ETHERNET_BYTES + VLAN_TAG_BYTES * slot.VlanTagCount + 2 * slot.CommandTagCount;
}

uint32_t SiaModeBytes(const TULM_HEADER_SLOT& slot) {
    if (slot.ModeWord == 0) return 0;
    return sizeof slot.ModeWord + (slot.EtherType == ETHER_TYPE_IPV4 ? IPV4_BYTES : IPV6_BYTES);
}

uint8_t* Append16(uint8_t* at, uint16_t value) {
    PutBig16(at, value);
    return at + 2;
}

uint8_t* AppendAddressesAndVlans(uint8_t* at, const TULM_HEADER_SLOT& slot) {
    std::memcpy(at, slot.Header, MAC_TYPE);
    at += MAC_TYPE;
    for (uint32_t left = slot.VlanTagCount; left > 0; --left) {
        at = Append16(Append16(at, ETHER_TYPE_VLAN), left == 2 ? kOuterVlanId : kVlanId);
    }
    return at;
}

uint8_t* AppendCommandTags(uint8_t* at, const TULM_HEADER_SLOT& slot) {
    for (uint16_t i = 0; i < slot.CommandTagCount; ++i, at += 2) Put16(at, i);  // low byte first
    return at;
}

// The chain's IP header, as if it carried GRE.
void CopyIpHeader(const TULM_ADAPTER_NODE* adapter, uint16_t ether_type, uint8_t* at) {
    const bool ipv4 = ether_type == ETHER_TYPE_IPV4;
    const TULM_HEADER_SLOT* ip =
        _TulmFindPacketHeader(adapter, ipv4 ? TULM_HEADER_IPV4 : TULM_HEADER_IPV6);
    if (ip == nullptr || ether_type == kSiaEtherType) return;
    std::memcpy(at, ip->Header, ipv4 ? IPV4_BYTES : IPV6_BYTES);
    if (ipv4) {
        Put16(at + IPV4_TTL_PROTOCOL, IPV4_FULL_TTL | PROTOCOL_GRE);
        _TulmSwapIpv4Header(at);
    } else {
        at[IPV6_NEXT] = PROTOCOL_GRE;
        _TulmSwapIpv6Header(at);
    }
}

}  // namespace

VEK_STATUS _TulmGetCtsl2Settings(VEK_ADAPTER_HANDLE handle, uint32_t* command_tags,
                                 uint16_t* tag_word) {
    const FILTER_DATA data = ReadFilter(handle, VEK_CAPABILITY_CTSL2);
    Give(command_tags, GetBits(data.First >> data.LengthAt, Bits(4, 0)));
    Give(tag_word, data.Second);
    return VEK_SUCCESS;
}

VEK_STATUS _TulmGetCtsl3Settings(VEK_ADAPTER_HANDLE handle, uint32_t* command_tags,
                                 uint8_t* trailer, uint32_t* first_word) {
    const FILTER_DATA data = ReadFilter(handle, VEK_CAPABILITY_CTSL3);
    Give(command_tags, GetBits(data.Second >> data.LengthAt, Bits(3, 0)));
    Give(trailer, data.Second);
    Give(first_word, data.First);
    return VEK_SUCCESS;
}

VEK_STATUS _TulmGetSiaSettings(VEK_ADAPTER_HANDLE handle, bool* mode, bool* second_ether_type_off,
                               uint32_t* skip_length) {
    const FILTER_DATA data = ReadFilter(handle, VEK_CAPABILITY_SIA);
    Give(mode, data.First >> data.ModeAt & 1);
    Give(second_ether_type_off, data.First >> data.SecondTypeOffAt & 1);
    Give(skip_length, GetBits(data.First >> data.LengthAt, Bits(4, 0)));
    return VEK_SUCCESS;
}

VEK_STATUS _TulmSetSiaFilter(VEK_ADAPTER_HANDLE handle, uint16_t vlan, uint16_t ether_type,
                             uint16_t word) {
    const FILTER_DATA data = ReadFilter(handle, VEK_CAPABILITY_SIA);
    return VekSetManageabilityFilters(
        handle, PutBits(data.First, SIA_WORD, word),
        PutBits(PutBits(data.Second, SIA_VLAN, vlan), SIA_ETHER_TYPE, ether_type));
}

uint32_t _TulmFindIpHeaderOffset(const TULM_ADAPTER_NODE* adapter, uint32_t tags) {
    for (uint32_t i = 0, count = _TulmCountPacketHeaders(adapter->PacketContext); i < count; ++i) {
        const TULM_HEADER_SLOT& slot = adapter->PacketContext->Slots[i];
        if ((slot.Type == TULM_HEADER_CTSL2 && (tags & VEK_CAPABILITY_CTSL2) != 0) ||
            (slot.Type == TULM_HEADER_CTSL3 && (tags & VEK_CAPABILITY_CTSL3) != 0) ||
            (slot.Type == TULM_HEADER_SIA && (tags & VEK_CAPABILITY_SIA) != 0)) {
            return slot.Length;
        }
    }
    return 0;
}

void _TulmFillCtsl2Header(TULM_ADAPTER_NODE* adapter, TULM_HEADER_SLOT* slot, uint32_t index) {
    uint32_t command_tags;
    (void)_TulmGetCtsl2Settings(adapter->VekHandle, &command_tags, &slot->TagWord);
    if (command_tags > kMostCtsl2Tags) {
        VekDebugPrint(TULM_TRACE_TEST_ERROR,
                      "Error: CTSL2 CMD Tag Length exceed the maximum allowed. Set it to zero to "
                      "prevent a crash\n");
        VekDebugPrint(TULM_TRACE_TEST_ERROR, "CmdTagLength = %d\n", command_tags);
        command_tags = 0;
    }
    FillLinkTag(adapter, slot, command_tags);
    slot->InnerEtherType = _TulmGetTagEtherTypeForSlot(adapter->PacketContext, index);
    slot->Length = LinkTagBytes(*slot) + sizeof slot->TagWord;
}

void _TulmFillCtsl3Header(TULM_ADAPTER_NODE* adapter, TULM_HEADER_SLOT* slot, uint32_t index) {
    uint32_t command_tags, first_word;
    uint8_t trailer;
    (void)_TulmGetCtsl3Settings(adapter->VekHandle, &command_tags, &trailer, &first_word);
    if (command_tags > kMostCtsl3Tags) {
        VekDebugPrint(TULM_TRACE_TEST_ERROR,
                      "Error: CTSL3 CMD Tag Length exceed the maximum allowed. Set it to zero to "
                      "prevent a crash\n");
        VekDebugPrint(TULM_TRACE_TEST_ERROR, "CmdTagLength = %d,\n", command_tags);
        command_tags = 0;
    }
    const uint32_t words[] = {first_word, kCtsl3Word, kCtsl3Word, uint32_t{trailer} << 24};
    std::memcpy(slot->Header, words, sizeof words);
    const uint32_t protocol = _TulmGetTagEtherTypeForSlot(adapter->PacketContext, index);
    for (uint32_t i = 0; i < command_tags; ++i) {
        Put32(slot->Header + CTSL3_BYTES + 4 * i, i == 0 ? (protocol << 24) + 1 : i);
    }
    slot->CommandTagCount = command_tags;
    slot->Length = CTSL3_BYTES + 4 * command_tags;
}

void _TulmFillSiaHeader(TULM_ADAPTER_NODE* adapter, TULM_HEADER_SLOT* slot, uint32_t index) {
    bool mode, second_type_off;
    uint32_t skip_length;
    (void)_TulmGetSiaSettings(adapter->VekHandle, &mode, &second_type_off, &skip_length);
    if (skip_length > kMostSiaTags) {
        VekDebugPrint(TULM_TRACE_TEST_ERROR,
                      "Error: SIA Skip Length exceed the maximum allowed. Set it to zero to "
                      "prevent a crash\n");
        VekDebugPrint(TULM_TRACE_TEST_ERROR, "SiaSkipLength = %d\n", skip_length);
        skip_length = 0;
    }
    FillLinkTag(adapter, slot, skip_length);
    const uint16_t inner = _TulmGetTagEtherTypeForSlot(adapter->PacketContext, index);
    slot->EtherType = mode ? inner : kSiaEtherType;
    slot->ModeWord = mode ? kSiaModeWord : 0;
    (void)_TulmSetSiaFilter(adapter->VekHandle, slot->VlanTagCount > 0 ? kVlanId : 0,
                            slot->EtherType, slot->ModeWord);
    slot->InnerEtherType = second_type_off ? 0 : inner;
    slot->Length = LinkTagBytes(*slot) + SiaModeBytes(*slot) + (second_type_off ? 0 : 2);
}

void _TulmFillNvgreHeader(TULM_HEADER_SLOT* slot) {
    Put16(slot->Header, GRE_KEY_PRESENT);
    Put16(slot->Header + 2, ETHER_TYPE_BRIDGED);
    PutBig32(slot->Header + 4, 1 << 8);  // subnet 1, flow 0
}

void _TulmFillVxlanHeader(TULM_HEADER_SLOT* slot) {
    slot->Header[0] = VXLAN_FLAGS;
    PutBig32(slot->Header + 4, 1 << 8);  // network 1
}

VEK_STATUS _TulmWriteCtsl2Header(const TULM_HEADER_SLOT& slot, uint8_t* at) {
    if (!IsOneOf(slot.InnerEtherType, ETHER_TYPE_IPV4, ETHER_TYPE_IPV6) ||
        LinkTagBytes(slot) + sizeof slot.TagWord > slot.Length) {
        return _TulmMakeStatus(TULM_HEADER_TYPE_INVALID);
    }
    at = Append16(AppendAddressesAndVlans(at, slot), slot.TagWord);
    Append16(AppendCommandTags(at, slot), slot.InnerEtherType);
    return VEK_SUCCESS;
}

VEK_STATUS _TulmWriteCtsl3Header(const TULM_HEADER_SLOT& slot, uint8_t* at, uint32_t ip_version) {
    if (!IsOneOf(ip_version, 4, 6) || slot.Length > sizeof slot.Header ||
        CTSL3_BYTES + 4 * slot.CommandTagCount > slot.Length) {
        return _TulmMakeStatus(TULM_HEADER_TYPE_INVALID);
    }
    std::memcpy(at, slot.Header, slot.Length);
    return VEK_SUCCESS;
}

VEK_STATUS _TulmWriteSiaHeader(const TULM_ADAPTER_NODE* adapter, const TULM_HEADER_SLOT& slot,
                               uint8_t* at) {
    if (!IsOneOf(slot.EtherType, kSiaEtherType, ETHER_TYPE_IPV4, ETHER_TYPE_IPV6) ||
        LinkTagBytes(slot) + SiaModeBytes(slot) + (slot.InnerEtherType != 0 ? 2 : 0) >
            slot.Length) {
        return _TulmMakeStatus(TULM_HEADER_TYPE_INVALID);
    }
    at = Append16(AppendAddressesAndVlans(at, slot), slot.EtherType);
    if (slot.ModeWord != 0) {
        CopyIpHeader(adapter, slot.EtherType, at);
        at += SiaModeBytes(slot);
        PutBig32(at - sizeof slot.ModeWord, slot.ModeWord);
    }
    at = AppendCommandTags(at, slot);
    if (slot.InnerEtherType != 0) Append16(at, slot.InnerEtherType);
    return VEK_SUCCESS;
}
