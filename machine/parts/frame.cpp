#include "machine/parts/frame.h"

#include <algorithm>
#include <array>

namespace brenq_model {
namespace {

constexpr uint16_t ETHER_TYPE_IPV4 = 0x0800;
constexpr uint16_t ETHER_TYPE_IPV6 = 0x86DD;
constexpr uint32_t IPV4_HEADER_BYTES = 20;
constexpr uint32_t IPV4_FRAGMENT = 6;
constexpr uint32_t IPV4_IS_FRAGMENT = 0x3FFF;
constexpr uint32_t IPV4_PROTOCOL = 9;
constexpr uint32_t IPV4_CHECKSUM = 10;
constexpr uint32_t IPV4_ADDRESSES = 12;
constexpr uint32_t IPV6_PROTOCOL = 6;
constexpr uint32_t IPV6_ADDRESSES = 8;

struct PROTOCOL {
    TRANSPORT Transport;
    uint8_t Number;
    uint32_t HeaderBytes;
    uint32_t ChecksumAt;
    uint32_t ChecksumBytes;
};

// By TRANSPORT.
constexpr PROTOCOL kProtocols[] = {
    {TRANSPORT::OTHER, 0, 0, 0, 0},
    {TRANSPORT::TCP, 6, 20, 16, 2},
    {TRANSPORT::UDP, 17, 8, 6, 2},
    {TRANSPORT::SCTP, 132, 12, 8, 4},
};

const PROTOCOL& ProtocolOf(const HEADERS& headers) {
    return kProtocols[static_cast<int>(headers.Transport)];
}

TRANSPORT TransportNumbered(uint8_t number) {
    const auto found = std::ranges::find(kProtocols, number, &PROTOCOL::Number);
    return found == std::end(kProtocols) ? TRANSPORT::OTHER : found->Transport;
}

using CRC_TABLE = std::array<uint32_t, 256>;

constexpr CRC_TABLE CrcTable(uint32_t reversed_polynomial) {
    CRC_TABLE table{};
    for (uint32_t byte = 0; byte < table.size(); byte++) {
        uint32_t crc = byte;
        for (int bit = 0; bit < 8; bit++) crc = crc >> 1 ^ (crc & 1 ? reversed_polynomial : 0);
        table[byte] = crc;
    }
    return table;
}

constexpr CRC_TABLE kEthernetCrc = CrcTable(0xEDB8'8320);
constexpr CRC_TABLE kSctpCrc = CrcTable(0x82F6'3B78);

uint32_t Crc(const CRC_TABLE& table, std::span<const uint8_t> bytes, uint32_t crc = UINT32_MAX) {
    for (const uint8_t byte : bytes) crc = table[(crc ^ byte) & 0xFF] ^ crc >> 8;
    return crc;
}

uint32_t Sum(std::span<const uint8_t> bytes) {
    uint32_t sum = 0;
    for (size_t i = 0; i < bytes.size(); i++) sum += i % 2 == 0 ? bytes[i] << 8 : bytes[i];
    return sum;
}

uint32_t Complement(uint32_t sum) {
    while (sum > 0xFFFF) sum = (sum & 0xFFFF) + (sum >> 16);
    return sum ^ 0xFFFF;
}

// Both give what GetBig should find in the field, whatever that holds now.
uint32_t IpChecksum(std::span<const uint8_t> frame, const HEADERS& headers) {
    const auto header = frame.first(headers.TransportAt).subspan(headers.NetworkAt);
    return Complement(Sum(header) - GetBig(&header[IPV4_CHECKSUM], 2));
}

uint32_t TransportChecksum(std::span<const uint8_t> frame, const HEADERS& headers) {
    const PROTOCOL& protocol = ProtocolOf(headers);
    const auto segment = frame.first(headers.End).subspan(headers.TransportAt);
    const auto before = segment.first(protocol.ChecksumAt);
    const auto behind = segment.subspan(protocol.ChecksumAt + protocol.ChecksumBytes);
    if (headers.Transport == TRANSPORT::SCTP) {
        constexpr uint8_t kEmptyField[4] = {};
        return __builtin_bswap32(
            ~Crc(kSctpCrc, behind, Crc(kSctpCrc, kEmptyField, Crc(kSctpCrc, before))));
    }
    const uint32_t checksum = Complement(Sum(IpAddresses(frame, headers)) + protocol.Number +
                                         segment.size() + Sum(before) + Sum(behind));
    return checksum == 0 && headers.Transport == TRANSPORT::UDP ? 0xFFFF : checksum;
}

HEADERS WithIp(std::span<const uint8_t> frame, HEADERS headers) {
    const auto ip = frame.subspan(headers.NetworkAt);
    if (headers.EtherType == ETHER_TYPE_IPV4 && ip.size() >= IPV4_HEADER_BYTES) {
        headers.Network = NETWORK::IPV4;
        headers.TransportAt = headers.NetworkAt + 4 * (ip[0] & 0xF);
        headers.End = headers.NetworkAt + GetBig(&ip[IPV4_LENGTH], 2);
        const bool fragment = GetBig(&ip[IPV4_FRAGMENT], 2) & IPV4_IS_FRAGMENT;
        if (!fragment) headers.Transport = TransportNumbered(ip[IPV4_PROTOCOL]);
    } else if (headers.EtherType == ETHER_TYPE_IPV6 && ip.size() >= IPV6_HEADER_BYTES) {
        headers.Network = NETWORK::IPV6;
        headers.TransportAt = headers.NetworkAt + IPV6_HEADER_BYTES;
        headers.End = headers.TransportAt + GetBig(&ip[IPV6_LENGTH], 2);
        headers.Transport = TransportNumbered(ip[IPV6_PROTOCOL]);
    }
    return headers;
}

}  // namespace

HEADERS ParseFrame(std::span<const uint8_t> frame) {
    HEADERS link;
    uint32_t at = ETHER_TYPE_OFFSET;
    if (frame.size() < at + 2) return link;
    if (GetBig(&frame[at], 2) == ETHER_TYPE_VLAN && frame.size() >= at + VLAN_TAG_BYTES + 2) {
        link.Tagged = true;
        link.Tag = GetBig(&frame[at + 2], 2);
        at += VLAN_TAG_BYTES;
    }
    link.EtherType = GetBig(&frame[at], 2);
    link.NetworkAt = at + 2;

    HEADERS headers = WithIp(frame, link);
    if (headers.End > frame.size()) return link;
    if (!HeadersFit(headers)) headers.Transport = TRANSPORT::OTHER;
    return HeadersFit(headers) ? headers : link;
}

bool HeadersFit(const HEADERS& headers) {
    if (headers.Network == NETWORK::OTHER) return headers.Transport == TRANSPORT::OTHER;
    const uint32_t shortest =
        headers.Network == NETWORK::IPV4 ? IPV4_HEADER_BYTES : IPV6_HEADER_BYTES;
    return headers.NetworkAt + shortest <= headers.TransportAt &&
           headers.TransportAt + ProtocolOf(headers).HeaderBytes <= headers.End;
}

std::span<const uint8_t> IpAddresses(std::span<const uint8_t> frame, const HEADERS& headers) {
    if (headers.Network == NETWORK::OTHER) return {};
    if (headers.Network == NETWORK::IPV4)
        return frame.subspan(headers.NetworkAt + IPV4_ADDRESSES, 2 * 4);
    return frame.subspan(headers.NetworkAt + IPV6_ADDRESSES, 2 * 16);
}

std::vector<uint8_t> WithTag(std::span<const uint8_t> bytes, uint16_t tag) {
    std::vector<uint8_t> tagged(bytes.begin(), bytes.end());
    tagged.insert(tagged.begin() + ETHER_TYPE_OFFSET, VLAN_TAG_BYTES, 0);
    PutBig(&tagged[ETHER_TYPE_OFFSET], VLAN_TAG_BYTES, uint32_t{ETHER_TYPE_VLAN} << 16 | tag);
    return tagged;
}

uint32_t GetBig(const uint8_t* at, uint32_t size) {
    uint32_t value = 0;
    for (uint32_t i = 0; i < size; i++) value = value << 8 | at[i];
    return value;
}

void PutBig(uint8_t* at, uint32_t size, uint32_t value) {
    for (; size-- != 0; value >>= 8) at[size] = static_cast<uint8_t>(value);
}

void PutIpChecksum(std::span<uint8_t> frame, const HEADERS& headers) {
    if (headers.Network != NETWORK::IPV4) return;
    PutBig(&frame[headers.NetworkAt + IPV4_CHECKSUM], 2, IpChecksum(frame, headers));
}

void PutTransportChecksum(std::span<uint8_t> frame, const HEADERS& headers) {
    if (headers.Transport == TRANSPORT::OTHER) return;
    const PROTOCOL& protocol = ProtocolOf(headers);
    PutBig(&frame[headers.TransportAt + protocol.ChecksumAt], protocol.ChecksumBytes,
           TransportChecksum(frame, headers));
}

bool IsIpChecksumWrong(std::span<const uint8_t> frame, const HEADERS& headers) {
    return headers.Network == NETWORK::IPV4 &&
           GetBig(&frame[headers.NetworkAt + IPV4_CHECKSUM], 2) != IpChecksum(frame, headers);
}

bool IsTransportChecksumWrong(std::span<const uint8_t> frame, const HEADERS& headers) {
    if (headers.Transport == TRANSPORT::OTHER) return false;
    const PROTOCOL& protocol = ProtocolOf(headers);
    const uint32_t stored =
        GetBig(&frame[headers.TransportAt + protocol.ChecksumAt], protocol.ChecksumBytes);
    const bool left_out = stored == 0 && headers.Transport == TRANSPORT::UDP;
    return !left_out && stored != TransportChecksum(frame, headers);
}

uint32_t CheckSequence(std::span<const uint8_t> frame) { return ~Crc(kEthernetCrc, frame); }

}  // namespace brenq_model
