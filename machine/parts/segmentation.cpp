/*
 * Cuts the payload of a TCP packet into pieces and puts a copy of all headers in front of each.
 * MachineSegment first checks that the described offsets fit the packet, then corrects lengths,
 * counters, sequence number and flags in each copy.
 */
#include "machine/parts/segmentation.h"

#include <algorithm>

#include "machine/parts/ipsec.h"

namespace {

constexpr uint32_t IPV4_LENGTH = 2;
constexpr uint32_t IPV4_IDENTIFICATION = 4;
constexpr uint32_t IPV6_LENGTH = 4;
constexpr uint32_t IPV6_HEADER_BYTES = 40;
constexpr uint32_t TCP_SEQUENCE = 4;
constexpr uint32_t TCP_FLAGS = 13;

void AddTo(uint8_t* field, uint32_t size, uint32_t amount) {
    MachinePutBig(field, size, MachineGetBig(field, size) + amount);
}

void AdjustIpHeader(std::span<uint8_t> segment, const MACHINE_HEADERS& headers, uint32_t number) {
    uint8_t* ip = &segment[headers.NetworkAt];
    // The payload must be in place by now, as the length comes from the segment's size. With 20
    // bytes of TCP header, 1440 of payload give 1460 for IPv6, which leaves out its own 40 bytes;
    // IPv4 counts its header.
    const uint32_t length = segment.size() - headers.NetworkAt;
    if (headers.Network == MACHINE_NETWORK::IPV6) {
        return MachinePutBig(ip + IPV6_LENGTH, 2, length - IPV6_HEADER_BYTES);
    }
    MachinePutBig(ip + IPV4_LENGTH, 2, length);
    AddTo(ip + IPV4_IDENTIFICATION, 2, number);
}

bool IsAsDescribed(std::span<const uint8_t> packet, const MACHINE_SEGMENTATION& how) {
    MACHINE_HEADERS headers = how.Headers;
    headers.End = packet.size();
    // The flags byte must lie within the copied headers, because it is changed in each segment but
    // the last.
    return headers.Transport == MACHINE_TRANSPORT::TCP && MachineHeadersFit(headers) &&
           how.PayloadAt > headers.TransportAt + TCP_FLAGS && how.PayloadAt <= packet.size();
}

}  // namespace

std::vector<std::vector<uint8_t>> MachineSegment(std::span<const uint8_t> packet,
                                                 const MACHINE_SEGMENTATION& how) {
    std::vector<std::vector<uint8_t>> segments;
    if (how.SegmentSize == 0 || !IsAsDescribed(packet, how)) return segments;
    const auto payload = packet.subspan(how.PayloadAt);
    // A payload of 3000 with a segment size of 1460 gives 1460, 1460 and 80 bytes, numbered 0 to
    // 2, with 0, 1460 and 2920 added to the sequence number. A segment size of 0 would not
    // advance.
    for (size_t done = 0; done < payload.size(); done += how.SegmentSize) {
        const size_t end = std::min(payload.size(), done + how.SegmentSize);
        auto& segment = segments.emplace_back(packet.begin(), packet.begin() + how.PayloadAt);
        segment.insert(segment.end(), payload.begin() + done, payload.begin() + end);
        AdjustIpHeader(segment, how.Headers, done / how.SegmentSize);
        if (how.HasIpSec) MachineCountIpSecHeader(segment, done / how.SegmentSize);
        uint8_t* tcp = &segment[how.Headers.TransportAt];
        AddTo(tcp + TCP_SEQUENCE, 4, done);
        if (end != payload.size())
            tcp[TCP_FLAGS] &= ~(done == 0 ? how.LostByFirst : how.LostByMiddle);
    }
    return segments;
}
