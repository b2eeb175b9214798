// The CTSL2 and SIA headers between the MAC addresses and an IP header, and the CTSL3 header behind
// one. Three filters describe them; while one is on, the controller looks behind its header.
#include "machine/models/lorvex/data_path.h"

namespace lorvex_model {
namespace {

constexpr uint32_t EXTENDED_CONTROL = 0x18;
constexpr uint32_t TWO_TAGS = Bit(26);  // the frames may have an outer VLAN tag

constexpr uint32_t CTSL2 = 0x5B80;
constexpr uint32_t CTSL3 = 0x5B88;
constexpr uint32_t SIA = 0x5B00;
constexpr BITS SKIPPED_WORDS = {22, 18};  // of two bytes, before the IP header's EtherType
constexpr uint32_t SIA_HAS_NO_ETHER_TYPE = Bit(17);
constexpr uint32_t SIA_BEHIND_GRE = Bit(16);
constexpr BITS SIA_GRE_TYPE = {15, 0};
constexpr uint32_t FILTER_ENABLE = Bit(31);  // these in the register that follows
constexpr BITS CTSL3_TAGS = {22, 19};        // of four bytes
constexpr BITS CTSL3_TRAILER = {7, 0};
constexpr BITS SIA_VLAN = {27, 16};
constexpr BITS ETHER_TYPE = {15, 0};

constexpr uint32_t VLAN_ID = BITS{11, 0}.Mask();
constexpr uint16_t ETHER_TYPE_VLAN = 0x8100;
constexpr uint16_t ETHER_TYPE_IPV4 = 0x0800;
constexpr uint16_t ETHER_TYPE_IPV6 = 0x86DD;
constexpr uint32_t IPV4_HEADER_BYTES = 20;
constexpr uint32_t IPV6_HEADER_BYTES = 40;
constexpr uint32_t GRE_HEADER_BYTES = 4;

// CTSL3 looks like ESP; its first tag begins with the number of the protocol behind it.
constexpr uint32_t IPV4_PROTOCOL = 9;
constexpr uint32_t IPV6_PROTOCOL = 6;
constexpr uint8_t PROTOCOL_ESP = 50;
constexpr uint32_t ESP_HEADER_BYTES = 16;
constexpr uint32_t ESP_TRAILER_BYTES = 18;  // behind the padding; begins with its length

// Reads on through a frame; beyond its end there are zeros.
struct READER {
    uint32_t Take(uint32_t bytes) {
        At += bytes;
        return At <= Frame.size() ? MachineGetBig(&Frame[At - bytes], bytes) : 0;
    }

    std::span<const uint8_t> Frame;
    uint32_t At;
};

bool SkipGre(READER& reader, uint32_t ether_type, uint32_t gre_type) {
    if (ether_type != ETHER_TYPE_IPV4 && ether_type != ETHER_TYPE_IPV6) return false;
    reader.At += ether_type == ETHER_TYPE_IPV4 ? IPV4_HEADER_BYTES : IPV6_HEADER_BYTES;
    return reader.Take(GRE_HEADER_BYTES) == gre_type;
}

uint32_t EtherTypeOfVersion(READER reader) {
    const uint32_t version = reader.Take(1) >> 4;
    return version == 4 ? ETHER_TYPE_IPV4 : version == 6 ? ETHER_TYPE_IPV6 : 0;
}

// The EtherType of the IP header at which the reader then stands; 0: no such header.
uint32_t SkipTagHeader(FUNCTION& function, READER& reader, uint32_t ether_type, uint32_t vlan) {
    const uint64_t ctsl2 = Pair(function, CTSL2);
    if ((ctsl2 >> 32 & FILTER_ENABLE) && ETHER_TYPE.Of(ctsl2 >> 32) == ether_type) {
        reader.At += 2 * SKIPPED_WORDS.Of(ctsl2);
        return reader.Take(2);
    }
    const uint64_t sia = Pair(function, SIA);
    if (!(sia >> 32 & FILTER_ENABLE) || ETHER_TYPE.Of(sia >> 32) != ether_type) return 0;
    if (SIA_VLAN.Of(sia >> 32) != vlan) return 0;
    if ((sia & SIA_BEHIND_GRE) && !SkipGre(reader, ether_type, SIA_GRE_TYPE.Of(sia))) return 0;
    reader.At += 2 * SKIPPED_WORDS.Of(sia);
    return sia & SIA_HAS_NO_ETHER_TYPE ? EtherTypeOfVersion(reader) : reader.Take(2);
}

MACHINE_HEADERS BehindLinkTag(FUNCTION& function, std::span<const uint8_t> frame,
                              MACHINE_HEADERS headers) {
    READER reader = {frame, headers.NetworkAt};
    uint32_t ether_type = headers.EtherType;
    uint32_t vlan = headers.Tag & VLAN_ID;
    if (ether_type == ETHER_TYPE_VLAN && (Cell(function, EXTENDED_CONTROL) & TWO_TAGS)) {
        vlan = reader.Take(2) & VLAN_ID;
        ether_type = reader.Take(2);
    }
    const uint32_t inner_type = SkipTagHeader(function, reader, ether_type, vlan);
    if (inner_type == 0 || reader.At > frame.size()) return headers;
    headers.EtherType = inner_type;
    headers.NetworkAt = reader.At;
    return MachineParseNetwork(frame, headers);
}

MACHINE_HEADERS BehindCtsl3(FUNCTION& function, std::span<const uint8_t> frame,
                            const MACHINE_HEADERS& ip) {
    const uint64_t filter = Pair(function, CTSL3);
    if (!(filter >> 32 & FILTER_ENABLE) || ip.Network == MACHINE_NETWORK::OTHER) return ip;
    const uint32_t protocol_at =
        ip.NetworkAt + (ip.Network == MACHINE_NETWORK::IPV4 ? IPV4_PROTOCOL : IPV6_PROTOCOL);
    READER reader = {frame.first(ip.End), ip.TransportAt};
    if (frame[protocol_at] != PROTOCOL_ESP || reader.Take(4) != static_cast<uint32_t>(filter))
        return ip;

    MACHINE_HEADERS headers = ip;
    reader.At = ip.TransportAt + ESP_HEADER_BYTES;
    headers.Transport = MachineTransportOf(reader.Take(1));
    headers.TransportAt += ESP_HEADER_BYTES + 4 * CTSL3_TAGS.Of(filter >> 32);
    if (ip.End >= headers.TransportAt + ESP_TRAILER_BYTES) {
        const uint8_t* trailer = &frame[ip.End - ESP_TRAILER_BYTES];
        const uint32_t length = ESP_TRAILER_BYTES + trailer[0];
        if (trailer[1] == CTSL3_TRAILER.Of(filter >> 32) && length <= headers.End)
            headers.End -= length;
    }
    return MachineHeadersFit(headers) ? headers : ip;
}

bool IsFilterOn(FUNCTION& function) {
    return TypeOf(function) != V128 &&
           ((Cell(function, CTSL2 + 4) | Cell(function, CTSL3 + 4) | Cell(function, SIA + 4)) &
            FILTER_ENABLE);
}

}  // namespace

MACHINE_HEADERS ParseFrame(FUNCTION& function, std::span<const uint8_t> frame) {
    const MACHINE_HEADERS headers = MachineParseFrame(frame);
    if (!IsFilterOn(function)) return headers;
    return BehindCtsl3(function, frame, BehindLinkTag(function, frame, headers));
}

}  // namespace lorvex_model
