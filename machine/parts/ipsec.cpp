/*
 * Finds the ESP or AH header of an IPv4 frame, counts it up for a segment, and fills in or
 * compares the integrity check value. MachineFindIpSec gives the offsets on which the protecting
 * and the checking function work, so their header must come from a frame of the same layout. Both
 * use CheckValueOf and therefore agree. MachineCountIpSecHeader has to run before the protection,
 * because the sequence number and the vector go into the check value.
 */
#include "machine/parts/ipsec.h"

#include <algorithm>
#include <cstring>

#include "machine/parts/frame.h"

namespace {

constexpr uint32_t IPV4_PROTOCOL = 9;
constexpr uint32_t IPV4_DESTINATION = 16;
constexpr uint8_t PROTOCOL_ESP = 50;
constexpr uint8_t PROTOCOL_AH = 51;

// AH has these behind its first four bytes.
constexpr uint32_t ESP_SPI = 0;
constexpr uint32_t ESP_SEQUENCE = 4;
constexpr uint32_t ESP_VECTOR = 8;
constexpr uint32_t ESP_BYTES = 16;
constexpr uint32_t AH_LENGTH = 1;  // in dwords, without the first two
constexpr uint32_t AH_SPI = 4;

using CHECK_VALUE = std::array<uint8_t, 16>;
constexpr uint32_t AH_BYTES = AH_SPI + ESP_BYTES + sizeof(CHECK_VALUE);

uint32_t AsRegister(const uint8_t* bytes) {
    uint32_t value;
    std::memcpy(&value, bytes, sizeof value);
    return value;
}

// Mixes in the key, then the bytes from the header to the check value and those behind it up to
// the packet's end. The check value itself is left out, so the result is the same before and after
// it is filled in. For ESP the last range is empty, as the check value ends the packet.
CHECK_VALUE CheckValueOf(std::span<const uint8_t> frame, const MACHINE_IPSEC_HEADER& header,
                         const MACHINE_IPSEC_KEY& key) {
    uint64_t sum = 0xCBF2'9CE4'8422'2325;
    const auto add = [&sum](uint32_t part) { sum = (sum ^ part) * 0x100'0000'01B3; };
    std::ranges::for_each(key, add);
    std::ranges::for_each(frame.first(header.CheckAt).subspan(header.At), add);
    const size_t rest = header.CheckAt + sizeof(CHECK_VALUE);
    std::ranges::for_each(frame.first(header.End).subspan(rest), add);

    CHECK_VALUE value;
    std::memcpy(&value[0], &sum, sizeof sum);
    // The sum has only 8 bytes; its complement fills the other 8.
    sum = ~sum;
    std::memcpy(&value[sizeof sum], &sum, sizeof sum);
    return value;
}

}  // namespace

std::optional<MACHINE_IPSEC_HEADER> MachineFindIpSec(std::span<const uint8_t> frame) {
    const MACHINE_HEADERS ip = MachineParseFrame(frame);
    if (ip.Network != MACHINE_NETWORK::IPV4) return {};
    const uint8_t protocol = frame[ip.NetworkAt + IPV4_PROTOCOL];
    const bool esp = protocol == PROTOCOL_ESP;
    if (!esp && protocol != PROTOCOL_AH) return {};
    const uint32_t least = esp ? ESP_BYTES + sizeof(CHECK_VALUE) : AH_BYTES;
    // This must come before the header is read: ESP needs 16 + 16 = 32 bytes, AH 4 + 16 + 16 = 36.
    if (ip.TransportAt + least > ip.End) return {};

    const uint8_t* header = &frame[ip.TransportAt];
    // Only an AH with a check value of 16 bytes passes: its length field must be 7, as 4 * (7 + 2)
    // = 36.
    if (!esp && 4u * (header[AH_LENGTH] + 2) != AH_BYTES) return {};
    const uint32_t check_end = esp ? ip.End : ip.TransportAt + AH_BYTES;
    return MACHINE_IPSEC_HEADER{
        .Esp = esp,
        .At = ip.TransportAt,
        .CheckAt = check_end - static_cast<uint32_t>(sizeof(CHECK_VALUE)),
        .End = ip.End,
        .Spi = AsRegister(header + (esp ? ESP_SPI : AH_SPI)),
        .Destination = AsRegister(&frame[ip.NetworkAt + IPV4_DESTINATION]),
    };
}

void MachineCountIpSecHeader(std::span<uint8_t> frame, uint32_t number) {
    const auto header = MachineFindIpSec(frame);
    if (!header) return;
    // Skipping the first four bytes of AH lets the ESP offsets below serve both headers.
    uint8_t* at = &frame[header->At + (header->Esp ? 0 : AH_SPI)];
    MachinePutBig(at + ESP_SEQUENCE, 4, MachineGetBig(at + ESP_SEQUENCE, 4) + number);
    const uint32_t low = MachineGetBig(at + ESP_VECTOR + 4, 4) + number;
    MachinePutBig(at + ESP_VECTOR + 4, 4, low);
    // The vector counts in 64 bits, so a wrapped low half carries: FFFFFFFF + 2 gives 1, which is
    // less than 2, and the high half goes up by one.
    if (low < number) MachinePutBig(at + ESP_VECTOR, 4, MachineGetBig(at + ESP_VECTOR, 4) + 1);
}

bool MachineIsIpSecCheckWrong(std::span<const uint8_t> frame, const MACHINE_IPSEC_HEADER& header,
                              const MACHINE_IPSEC_KEY& key) {
    return !std::ranges::equal(CheckValueOf(frame, header, key),
                               frame.subspan(header.CheckAt, sizeof(CHECK_VALUE)));
}

bool MachineProtectWithIpSec(std::span<uint8_t> frame, const MACHINE_IPSEC_HEADER& header,
                             const MACHINE_IPSEC_KEY& key, MACHINE_IPSEC_FAULT& fault) {
    // Frame counts down with each call and strikes on reaching 0, where it stays: with 1 this
    // frame is hit, with 2 the next, and later ones pass unharmed.
    const bool strikes = fault.Frame != 0 && --fault.Frame == 0;
    const auto defect = strikes ? fault.Defect : MACHINE_IPSEC_DEFECT::NONE;
    if (defect == MACHINE_IPSEC_DEFECT::LOST) return false;
    if (defect == MACHINE_IPSEC_DEFECT::UNCHECKED) return true;
    // The last byte that is no part of an ESP check value.
    if (defect == MACHINE_IPSEC_DEFECT::GARBLED)
        frame[(header.Esp ? header.CheckAt : header.End) - 1] ^= 1;
    std::ranges::copy(CheckValueOf(frame, header, key), frame.begin() + header.CheckAt);
    return true;
}
