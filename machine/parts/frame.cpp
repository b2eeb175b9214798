/*
 * Finds the headers of an Ethernet frame and makes or checks the checksums they call for. Parsing
 * yields a record of offsets, and the checksum functions trust those offsets, so a record filled
 * in by hand has to pass the fit test first. Making and checking share one calculation that leaves
 * the stored field out, so both agree on the expected value. The check sequence and the tag
 * functions work on the bytes alone and need no parsed record.
 */
#include "machine/parts/frame.h"

#include <algorithm>
#include <array>

namespace {

constexpr uint16_t ETHER_TYPE_VLAN = 0x8100;
constexpr uint16_t ETHER_TYPE_IPV4 = 0x0800;
constexpr uint16_t ETHER_TYPE_IPV6 = 0x86DD;
constexpr uint32_t IPV4_HEADER_BYTES = 20;
constexpr uint32_t IPV4_LENGTH = 2;
constexpr uint32_t IPV4_FRAGMENT = 6;
// Covers the more-fragments flag and the 13-bit offset. The don't-fragment bit, 0x4000, is left
// out because it does not make a packet a fragment.
constexpr uint32_t IPV4_IS_FRAGMENT = 0x3FFF;
constexpr uint32_t IPV4_PROTOCOL = 9;
constexpr uint32_t IPV4_CHECKSUM = 10;
constexpr uint32_t IPV4_ADDRESSES = 12;
constexpr uint32_t IPV6_HEADER_BYTES = 40;
constexpr uint32_t IPV6_LENGTH = 4;
constexpr uint32_t IPV6_PROTOCOL = 6;
constexpr uint32_t IPV6_ADDRESSES = 8;

// The number in the IP header, the shortest header, and the place and size of the checksum,
// counted from the transport header.
struct PROTOCOL {
    MACHINE_TRANSPORT Transport;
    uint8_t Number;
    uint32_t HeaderBytes;
    uint32_t ChecksumAt;
    uint32_t ChecksumBytes;
};

// By MACHINE_TRANSPORT.
constexpr PROTOCOL kProtocols[] = {
    {MACHINE_TRANSPORT::OTHER, 0, 0, 0, 0},
    {MACHINE_TRANSPORT::TCP, 6, 20, 16, 2},
    {MACHINE_TRANSPORT::UDP, 17, 8, 6, 2},
    {MACHINE_TRANSPORT::SCTP, 132, 12, 8, 4},
};

// The enumerator is the index, so the table's rows must keep the order of MACHINE_TRANSPORT.
const PROTOCOL& ProtocolOf(const MACHINE_HEADERS& headers) {
    return kProtocols[static_cast<int>(headers.Transport)];
}

using CRC_TABLE = std::array<uint32_t, 256>;

// Works on the low bit first, which is why the polynomial is given bit-reversed and the shifts go
// right.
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

// The result is not yet complemented, so it can be passed in again as `crc` to continue over
// another piece.
uint32_t Crc(const CRC_TABLE& table, std::span<const uint8_t> bytes, uint32_t crc = UINT32_MAX) {
    for (const uint8_t byte : bytes) crc = table[(crc ^ byte) & 0xFF] ^ crc >> 8;
    return crc;
}

// In network byte order; the CRC itself is sent with its low byte first.
uint32_t CheckSequence(std::span<const uint8_t> frame) {
    // The swap cancels the high-byte-first order of MachinePutBig: a CRC of 0xCBF43926 becomes
    // 0x2639F4CB and is stored as 26 39 F4 CB.
    return __builtin_bswap32(~Crc(kEthernetCrc, frame));
}

// An odd last byte counts as the high half of a word whose low half is 0. For 64 KB the sum stays
// below 2^31, so the carries can wait for Complement.
uint32_t Sum(std::span<const uint8_t> bytes) {
    uint32_t sum = 0;
    size_t i = 0;
    for (; i + 1 < bytes.size(); i += 2) sum += bytes[i] << 8 | bytes[i + 1];
    return i < bytes.size() ? sum + (bytes[i] << 8) : sum;
}

// One fold may not be enough: 0x1FFFF gives 0x10000, which needs a second fold to reach 1.
uint32_t Complement(uint32_t sum) {
    while (sum > 0xFFFF) sum = (sum & 0xFFFF) + (sum >> 16);
    return sum ^ 0xFFFF;
}

// Both give what MachineGetBig should find in the field, whatever that holds now.
uint32_t IpChecksum(std::span<const uint8_t> frame, const MACHINE_HEADERS& headers) {
    const auto rest = frame.first(headers.TransportAt).subspan(headers.NetworkAt);
    // A header length field below five words still counts as 20 bytes, and the next line cuts a
    // long one at the transport header. The checksum field is thus inside `header` as long as the
    // offsets fit.
    const size_t length = std::max<size_t>(4 * (rest[0] & 0xF), IPV4_HEADER_BYTES);
    const auto header = rest.first(std::min(rest.size(), length));
    // The field starts at an even offset and so entered the sum as one whole word; subtracting it
    // equals summing with a zero field.
    return Complement(Sum(header) - MachineGetBig(&header[IPV4_CHECKSUM], 2));
}

uint32_t TransportChecksum(std::span<const uint8_t> frame, const MACHINE_HEADERS& headers) {
    const PROTOCOL& protocol = ProtocolOf(headers);
    // Ends at the IP packet's end, so Ethernet padding does not count.
    const auto segment = frame.first(headers.End).subspan(headers.TransportAt);
    const auto before = segment.first(protocol.ChecksumAt);
    const auto behind = segment.subspan(protocol.ChecksumAt + protocol.ChecksumBytes);
    if (headers.Transport == MACHINE_TRANSPORT::SCTP) {
        constexpr uint8_t kEmptyField[4] = {};
        // The field counts as four zero bytes, so the CRC runs over three pieces in order. The
        // swap is needed as for the check sequence, because this CRC also goes out low byte first.
        return __builtin_bswap32(
            ~Crc(kSctpCrc, behind, Crc(kSctpCrc, kEmptyField, Crc(kSctpCrc, before))));
    }
    // The addresses, protocol number and segment length form the pseudo header. Both parts can be
    // summed separately because the TCP and UDP fields start and end at even offsets, which keeps
    // the byte pairs intact.
    const uint32_t checksum = Complement(Sum(MachineIpAddresses(frame, headers)) + protocol.Number +
                                         segment.size() + Sum(before) + Sum(behind));
    // In UDP a 0 says that there is no checksum; 0xFFFF is the other form of zero in ones'
    // complement.
    return checksum == 0 && headers.Transport == MACHINE_TRANSPORT::UDP ? 0xFFFF : checksum;
}

// Reads the offsets as the packet states them, without checking them; MachineParseNetwork does
// that. NetworkAt must not lie beyond the frame.
MACHINE_HEADERS WithIp(std::span<const uint8_t> frame, MACHINE_HEADERS headers) {
    const auto ip = frame.subspan(headers.NetworkAt);
    if (headers.EtherType == ETHER_TYPE_IPV4 && ip.size() >= IPV4_HEADER_BYTES) {
        headers.Network = MACHINE_NETWORK::IPV4;
        headers.TransportAt = headers.NetworkAt + 4 * (ip[0] & 0xF);
        headers.End = headers.NetworkAt + MachineGetBig(&ip[IPV4_LENGTH], 2);
        const bool fragment = MachineGetBig(&ip[IPV4_FRAGMENT], 2) & IPV4_IS_FRAGMENT;
        if (!fragment) headers.Transport = MachineTransportOf(ip[IPV4_PROTOCOL]);
    } else if (headers.EtherType == ETHER_TYPE_IPV6 && ip.size() >= IPV6_HEADER_BYTES) {
        headers.Network = MACHINE_NETWORK::IPV6;
        headers.TransportAt = headers.NetworkAt + IPV6_HEADER_BYTES;
        headers.End = headers.TransportAt + MachineGetBig(&ip[IPV6_LENGTH], 2);
        // The number of an extension header is not in the table, so such a packet ends up as
        // OTHER.
        headers.Transport = MachineTransportOf(ip[IPV6_PROTOCOL]);
    }
    return headers;
}

}  // namespace

MACHINE_CAST MachineCastOf(std::span<const uint8_t> frame) {
    // The lowest bit of the first address byte marks a group address.
    if (!(frame[0] & 1)) return MACHINE_CAST::UNICAST;
    const auto ones = std::ranges::count(frame.first(MACHINE_ADDRESS_BYTES), 0xFF);
    return ones == MACHINE_ADDRESS_BYTES ? MACHINE_CAST::BROADCAST : MACHINE_CAST::MULTICAST;
}

MACHINE_TRANSPORT MachineTransportOf(uint8_t protocol) {
    // Protocol 0 matches the first row, which gives OTHER like a number that is not found.
    const auto found = std::ranges::find(kProtocols, protocol, &PROTOCOL::Number);
    return found == std::end(kProtocols) ? MACHINE_TRANSPORT::OTHER : found->Transport;
}

MACHINE_HEADERS MachineParseFrame(std::span<const uint8_t> frame) {
    MACHINE_HEADERS link;
    uint32_t at = MACHINE_ETHER_TYPE_OFFSET;
    if (frame.size() < at + 2) return link;
    // The tag is looked through only if the EtherType behind it is there too. A frame of 14 to 17
    // bytes with 0x8100 stays untagged, with 0x8100 as its EtherType.
    if (MachineGetBig(&frame[at], 2) == ETHER_TYPE_VLAN &&
        frame.size() >= at + MACHINE_VLAN_TAG_BYTES + 2) {
        link.Tagged = true;
        link.Tag = MachineGetBig(&frame[at + 2], 2);
        at += MACHINE_VLAN_TAG_BYTES;
    }
    link.EtherType = MachineGetBig(&frame[at], 2);
    link.NetworkAt = at + 2;
    return MachineParseNetwork(frame, link);
}

MACHINE_HEADERS MachineParseNetwork(std::span<const uint8_t> frame, MACHINE_HEADERS link) {
    // The caller's record may name headers from an earlier parse; they must not survive when
    // nothing is found here.
    link.Network = MACHINE_NETWORK::OTHER;
    link.Transport = MACHINE_TRANSPORT::OTHER;
    MACHINE_HEADERS headers = WithIp(frame, link);
    if (headers.End > frame.size()) return link;
    // Drops the transport first and IP only if the rest still does not fit. An untagged IPv4
    // packet of 30 bytes that claims TCP has TransportAt 34 and End 44: 34 + 20 is too much, so it
    // stays IPv4 without a transport.
    if (!MachineHeadersFit(headers)) headers.Transport = MACHINE_TRANSPORT::OTHER;
    return MachineHeadersFit(headers) ? headers : link;
}

bool MachineHeadersFit(const MACHINE_HEADERS& headers) {
    if (headers.Network == MACHINE_NETWORK::OTHER)
        return headers.Transport == MACHINE_TRANSPORT::OTHER;
    const uint32_t shortest =
        headers.Network == MACHINE_NETWORK::IPV4 ? IPV4_HEADER_BYTES : IPV6_HEADER_BYTES;
    // For OTHER the header size is 0, so the transport offset only has to lie no further than End.
    return headers.NetworkAt + shortest <= headers.TransportAt &&
           headers.TransportAt + ProtocolOf(headers).HeaderBytes <= headers.End;
}

std::span<const uint8_t> MachineIpAddresses(std::span<const uint8_t> frame,
                                            const MACHINE_HEADERS& headers) {
    if (headers.Network == MACHINE_NETWORK::OTHER) return {};
    if (headers.Network == MACHINE_NETWORK::IPV4)
        return frame.subspan(headers.NetworkAt + IPV4_ADDRESSES, 2 * 4);
    return frame.subspan(headers.NetworkAt + IPV6_ADDRESSES, 2 * 16);
}

std::vector<uint8_t> MachineWithTag(std::span<const uint8_t> frame, uint16_t tag) {
    std::vector<uint8_t> tagged(frame.begin(), frame.end());
    tagged.insert(tagged.begin() + MACHINE_ETHER_TYPE_OFFSET, MACHINE_VLAN_TAG_BYTES, 0);
    // The tag goes in front of the old EtherType or tag, so it becomes the outer one; 0x2005 is
    // stored as 81 00 20 05.
    MachinePutBig(&tagged[MACHINE_ETHER_TYPE_OFFSET], MACHINE_VLAN_TAG_BYTES,
                  uint32_t{ETHER_TYPE_VLAN} << 16 | tag);
    return tagged;
}

void MachineRemoveTag(std::vector<uint8_t>& frame) {
    const auto tag = frame.begin() + MACHINE_ETHER_TYPE_OFFSET;
    frame.erase(tag, tag + MACHINE_VLAN_TAG_BYTES);
}

uint32_t MachineGetBig(const uint8_t* at, uint32_t size) {
    uint32_t value = 0;
    for (uint32_t i = 0; i < size; i++) value = value << 8 | at[i];
    return value;
}

void MachinePutBig(uint8_t* at, uint32_t size, uint32_t value) {
    // Fills from the last byte to the first, taking the low byte of the value each time.
    for (; size-- != 0; value >>= 8) at[size] = static_cast<uint8_t>(value);
}

void MachinePutIpChecksum(std::span<uint8_t> frame, const MACHINE_HEADERS& headers) {
    if (headers.Network != MACHINE_NETWORK::IPV4) return;
    MachinePutBig(&frame[headers.NetworkAt + IPV4_CHECKSUM], 2, IpChecksum(frame, headers));
}

void MachinePutTransportChecksum(std::span<uint8_t> frame, const MACHINE_HEADERS& headers) {
    if (headers.Transport == MACHINE_TRANSPORT::OTHER) return;
    const PROTOCOL& protocol = ProtocolOf(headers);
    MachinePutBig(&frame[headers.TransportAt + protocol.ChecksumAt], protocol.ChecksumBytes,
                  TransportChecksum(frame, headers));
}

bool MachineIsIpChecksumWrong(std::span<const uint8_t> frame, const MACHINE_HEADERS& headers) {
    return headers.Network == MACHINE_NETWORK::IPV4 &&
           MachineGetBig(&frame[headers.NetworkAt + IPV4_CHECKSUM], 2) !=
               IpChecksum(frame, headers);
}

bool MachineIsTransportChecksumWrong(std::span<const uint8_t> frame,
                                     const MACHINE_HEADERS& headers) {
    if (headers.Transport == MACHINE_TRANSPORT::OTHER) return false;
    const PROTOCOL& protocol = ProtocolOf(headers);
    const uint32_t stored =
        MachineGetBig(&frame[headers.TransportAt + protocol.ChecksumAt], protocol.ChecksumBytes);
    // A UDP sender may leave the checksum out by storing 0, so there is nothing to compare.
    const bool left_out = stored == 0 && headers.Transport == MACHINE_TRANSPORT::UDP;
    return !left_out && stored != TransportChecksum(frame, headers);
}

uint16_t MachineInternetChecksum(std::span<const uint8_t> bytes) { return Complement(Sum(bytes)); }

std::vector<uint8_t> MachineWithCheckSequence(std::span<const uint8_t> frame, bool damaged) {
    std::vector<uint8_t> bytes(frame.size() + MACHINE_CHECK_SEQUENCE_BYTES);
    uint8_t* end = std::ranges::copy(frame, bytes.data()).out;
    const uint32_t right = CheckSequence(frame);
    // The complement differs in every bit, so it cannot match by chance.
    MachinePutBig(end, MACHINE_CHECK_SEQUENCE_BYTES, damaged ? ~right : right);
    return bytes;
}

MACHINE_CHECKED_FRAME MachineTakeCheckSequence(std::span<const uint8_t> bytes) {
    if (bytes.size() < MACHINE_CHECK_SEQUENCE_BYTES) return {bytes, true};
    const auto frame = bytes.first(bytes.size() - MACHINE_CHECK_SEQUENCE_BYTES);
    return {frame, MachineGetBig(&bytes[frame.size()], MACHINE_CHECK_SEQUENCE_BYTES) !=
                       CheckSequence(frame)};
}
