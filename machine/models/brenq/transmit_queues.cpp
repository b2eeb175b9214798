// Descriptors into frames, with checksums, segmentation and tags. Sending takes no time.
#include "machine/models/brenq/function.h"
#include "machine/models/brenq/queues.h"
#include "machine/models/brenq/traffic_model.h"
#include "machine/parts/frame.h"
#include "machine/parts/segmentation.h"

namespace brenq_model {
namespace {

constexpr uint32_t TRANSMIT_HEAD = 0xE'4000;
constexpr uint32_t TRANSMIT_TAIL = 0x10'8000;
// One register for each queue, four bytes apart. MaySend compares the whole register, so a stray
// bit elsewhere in it keeps the queue silent.
constexpr uint32_t QUEUE_OWNER = 0x10'4000;
// High bit first, then low bit. Function 3 owns a queue whose register reads 2 | 3 << 2 = 14.
constexpr BITS OWNER_NUMBER = {9, 2};
constexpr uint32_t OWNER_IS_PHYSICAL = 2;

// The queue's context.
constexpr BITS RING = {88, 32};
constexpr BITS TIME_SYNC = {90, 90};
// Chooses how the host learns of progress: set, the head is written to HEAD_ADDRESS after a run;
// clear, each descriptor with REPORT is marked as done in the ring.
constexpr BITS WRITES_HEAD_BACK = {160, 160};
constexpr BITS RING_LENGTH = {173, 161};
constexpr BITS HEAD_ADDRESS = {255, 192};

// The low four bits of the second word. The constants with "64 +" count from the start of that
// same word.
constexpr BITS TYPE = {67, 64};
enum : uint64_t { TYPE_DATA = 0, TYPE_CONTEXT = 1, TYPE_DONE = 0xF };

// A data descriptor.
constexpr BITS BUFFER = {63, 0};
constexpr BITS LAST = {64 + 4, 64 + 4};
constexpr BITS REPORT = {64 + 5, 64 + 5};
constexpr BITS APPEND_CHECK_SEQUENCE = {64 + 6, 64 + 6};
constexpr BITS INSERT_TAG = {64 + 7, 64 + 7};
constexpr BITS IP_KIND = {64 + 10, 64 + 9};
constexpr uint64_t IPV4_WITH_CHECKSUM = 3;
constexpr BITS TRANSPORT_KIND = {64 + 13, 64 + 12};
// Indexed by the two bits of TRANSPORT_KIND, so the four entries cover each value it can have.
constexpr MACHINE_TRANSPORT kTransports[] = {MACHINE_TRANSPORT::OTHER, MACHINE_TRANSPORT::TCP,
                                             MACHINE_TRANSPORT::SCTP, MACHINE_TRANSPORT::UDP};
// Header lengths come in different units: 7 words here are 14 bytes, while 5 in IP_DWORDS are 20
// bytes.
constexpr BITS MAC_WORDS = {64 + 22, 64 + 16};
constexpr BITS IP_DWORDS = {64 + 29, 64 + 23};
constexpr BITS TRANSPORT_DWORDS = {64 + 33, 64 + 30};
constexpr BITS SIZE = {64 + 47, 64 + 34};
constexpr BITS TAG = {64 + 63, 64 + 48};

// A context descriptor.
constexpr BITS OUTER_IP_KIND = {1, 0};
constexpr BITS OUTER_IP_DWORDS = {8, 2};
constexpr BITS TUNNEL_KIND = {10, 9};
constexpr uint64_t TUNNEL_IN_UDP = 1;
constexpr BITS TUNNEL_WORDS = {18, 12};
constexpr BITS SEGMENT = {64 + 4, 64 + 4};
constexpr BITS SWITCHING = {64 + 9, 64 + 8};
constexpr uint64_t SWITCH_TO_VSI = 3;
constexpr BITS PAYLOAD_LENGTH = {64 + 47, 64 + 30};
// One field with two readings: SendSegments takes it as the segment size, and SendWhole as the
// target VSI when SWITCHING asks for that.
constexpr BITS SEGMENT_SIZE_OR_VSI = {64 + 63, 64 + 50};

struct DESCRIPTOR {
    uint64_t Words[2] = {};
    uint64_t operator[](BITS field) const { return field.Of(Words); }
};

// What a queue has fetched of the packet whose end is still to come.
struct PACKET {
    DESCRIPTOR Context;
    // Each data descriptor replaces the one before, so the flags and header lengths of the last
    // one hold for the whole packet.
    DESCRIPTOR Data;  // the latest
    std::vector<uint8_t> Bytes;
};

// Reset clears the packets but leaves Held alone, so a hold set by a test outlasts a reset of the
// function.
struct TRANSMITTER {
    bool Held = false;
    std::map<uint32_t, PACKET> Packets;  // by queue
};

// The headers where the descriptors say they are; none if the packet is too short for that.
MACHINE_HEADERS InnerHeaders(const PACKET& packet) {
    MACHINE_HEADERS headers;
    // Without a tunnel the context is all zero and only the MAC header counts. With 7 MAC words, 5
    // outer IP dwords and 8 tunnel words the inner IP header is at 14 + 20 + 16 = 50.
    headers.NetworkAt = 2 * packet.Data[MAC_WORDS] + 4 * packet.Context[OUTER_IP_DWORDS] +
                        2 * packet.Context[TUNNEL_WORDS];
    headers.TransportAt = headers.NetworkAt + 4 * packet.Data[IP_DWORDS];
    headers.End = packet.Bytes.size();
    // The next statement reads the byte at NetworkAt to tell the IP version, so the offset must
    // lie inside the packet.
    if (headers.NetworkAt >= headers.End) return {};
    headers.Network =
        packet.Bytes[headers.NetworkAt] >> 4 == 6 ? MACHINE_NETWORK::IPV6 : MACHINE_NETWORK::IPV4;
    headers.Transport = kTransports[packet.Data[TRANSPORT_KIND]];
    return MachineHeadersFit(headers) ? headers : MACHINE_HEADERS{};
}

// Takes its offsets from the descriptors, so it must see the bytes before a tag is inserted. The
// inner checksums also depend on the features that a test can switch; the outer one does not.
void PutChecksums(FUNCTION& function, PACKET& packet) {
    const MACHINE_HEADERS inner = InnerHeaders(packet);
    if (packet.Data[IP_KIND] == IPV4_WITH_CHECKSUM &&
        Works(function, BRENQ_MODEL_FEATURE::IP_INSERTION))
        MachinePutIpChecksum(packet.Bytes, inner);
    if (Works(function, BRENQ_MODEL_FEATURE::TRANSPORT_INSERTION))
        MachinePutTransportChecksum(packet.Bytes, inner);
    if (packet.Context[OUTER_IP_KIND] != IPV4_WITH_CHECKSUM) return;
    MACHINE_HEADERS outer = {.Network = MACHINE_NETWORK::IPV4};
    // The outer IP header follows the MAC header directly, and the tunnel's headers follow it.
    outer.NetworkAt = 2 * packet.Data[MAC_WORDS];
    outer.TransportAt = outer.NetworkAt + 4 * packet.Context[OUTER_IP_DWORDS];
    outer.End = packet.Bytes.size();
    if (MachineHeadersFit(outer)) MachinePutIpChecksum(packet.Bytes, outer);
}

// `frame` tells of the queue.
void SendWhole(FUNCTION& function, PACKET& packet, FRAME frame) {
    // Checksums come before the tag, since the tag moves all that follows it and the descriptors
    // give offsets without it.
    PutChecksums(function, packet);
    if (packet.Data[INSERT_TAG] && packet.Bytes.size() >= MACHINE_ETHER_TYPE_OFFSET) {
        packet.Bytes = MachineWithTag(packet.Bytes, packet.Data[TAG]);
    }
    if (packet.Context[SWITCHING] == SWITCH_TO_VSI)
        frame.TargetVsi = packet.Context[SEGMENT_SIZE_OR_VSI];
    frame.Bytes = packet.Bytes;
    ForwardFrame(function, packet.Data[APPEND_CHECK_SEQUENCE] ? frame : TakeCheckSequence(frame));
}

// The headers of a tunnel hold the length of the segment, too.
void PutOuterLengths(PACKET& segment) {
    // Offsets of the length fields within an IPv4 and a UDP header.
    constexpr uint32_t IPV4_LENGTH = 2, UDP_LENGTH = 4;
    const uint32_t ip = 2 * segment.Data[MAC_WORDS];
    const uint32_t udp = ip + 4 * segment.Context[OUTER_IP_DWORDS];
    // No outer IP header means no tunnel, and no lengths to mend. Otherwise, with 14 bytes of MAC
    // and 20 of outer IP, a segment of 1514 bytes gets 1500 at offset 16 and, for UDP, 1480 at
    // offset 38.
    if (udp == ip) return;
    MachinePutBig(&segment.Bytes[ip + IPV4_LENGTH], 2, segment.Bytes.size() - ip);
    if (segment.Context[TUNNEL_KIND] == TUNNEL_IN_UDP)
        MachinePutBig(&segment.Bytes[udp + UDP_LENGTH], 2, segment.Bytes.size() - udp);
}

// A packet that its descriptors do not describe is dropped.
void SendSegments(FUNCTION& function, const PACKET& packet, const FRAME& frame) {
    const MACHINE_HEADERS headers = InnerHeaders(packet);
    // Headers of 14, 20 and 20 bytes make 54; with a PAYLOAD_LENGTH of 2800 the packet must have
    // exactly 2854 bytes, or nothing is sent.
    const uint32_t header_bytes = headers.TransportAt + 4 * packet.Data[TRANSPORT_DWORDS];
    if (header_bytes + packet.Context[PAYLOAD_LENGTH] != packet.Bytes.size()) return;
    const MACHINE_SEGMENTATION how = {
        .Headers = headers,
        .PayloadAt = header_bytes,
        .SegmentSize = static_cast<uint32_t>(packet.Context[SEGMENT_SIZE_OR_VSI]),
    };
    for (std::vector<uint8_t>& bytes : MachineSegment(packet.Bytes, how)) {
        // Each segment carries the descriptors of the whole packet, so tag, checksum and tunnel
        // settings apply to each of them.
        PACKET segment = {packet.Context, packet.Data, std::move(bytes)};
        // Must come before SendWhole, because the outer IP checksum made there covers the length
        // written here.
        PutOuterLengths(segment);
        SendWhole(function, segment, frame);
    }
}

// Appends one buffer to what the queue has collected, and sends the packet when the descriptor is
// marked LAST. Until then the bytes wait in the queue's PACKET, even from one write of the tail to
// the next.
void TakeData(FUNCTION& function, PACKET& packet, const DESCRIPTOR& data, const FRAME& frame) {
    const size_t had = packet.Bytes.size();
    packet.Data = data;
    packet.Bytes.resize(had + data[SIZE]);
    MachineDmaRead(function.Device, data[BUFFER], packet.Bytes.data() + had, data[SIZE]);
    if (!data[LAST]) return;
    if (packet.Context[SEGMENT]) {
        SendSegments(function, packet, frame);
    } else if (!packet.Bytes.empty()) {
        SendWhole(function, packet, frame);
    }
    // A context descriptor holds for one packet only; left in place, it would turn the next plain
    // packet into segments or a tunnel.
    packet.Context = {};
    packet.Bytes.clear();
}

bool MaySend(FUNCTION& function, uint32_t queue) {
    return IsQueueOn(function, QUEUE_KIND::TRANSMIT, queue) &&
           !function.State.Of<TRANSMITTER>().Held && !IsQueuePredisabled(function, queue) &&
           Cell(function, QUEUE_OWNER + 4 * queue) ==
               (OWNER_IS_PHYSICAL | OWNER_NUMBER.With(function.Number));
}

// The offset gives the queue: 0x10'8008 is eight bytes past the first tail, hence queue 2. The
// value is stored first because RunTransmitQueue reads it back from the register.
void WriteTail(FUNCTION& function, uint32_t offset, uint32_t value) {
    Cell(function, offset) = value;
    RunTransmitQueue(function, (offset - TRANSMIT_TAIL) / 4);
}

// Moving the head abandons a half-collected packet, whose remaining descriptors may never come.
void WriteHead(FUNCTION& function, uint32_t offset, uint32_t value) {
    Cell(function, offset) = value;
    function.State.Of<TRANSMITTER>().Packets.erase((offset - TRANSMIT_HEAD) / 4);
}

constexpr REGISTER kRegisters[] = {
    {.Offset = TRANSMIT_HEAD, .Count = MOST_QUEUES, .Write = WriteHead},
    {.Offset = TRANSMIT_TAIL, .Count = MOST_QUEUES, .Write = WriteTail},
};

void Reset(FUNCTION& function, RESET kind) { function.State.Of<TRANSMITTER>().Packets.clear(); }

}  // namespace

extern const TOPIC kTransmitQueuesTopic = {.Registers = kRegisters, .Reset = Reset};

// Works from the stored head to the stored tail in one go, and does nothing if the queue may not
// send, has no context or is already level. WriteTail calls it, and so does the end of a hold.
void RunTransmitQueue(FUNCTION& function, uint32_t queue) {
    uint64_t context[4] = {};
    if (!MaySend(function, queue) || !FetchContext(function, QUEUE_KIND::TRANSMIT, queue, context))
        return;
    const uint32_t length = RING_LENGTH.Of(context);
    const uint32_t tail = Cell(function, TRANSMIT_TAIL + 4 * queue);
    uint32_t head = Cell(function, TRANSMIT_HEAD + 4 * queue);
    // Also turns away a ring of length 0, since a head is never below 0; the remainder in the loop
    // would otherwise divide by zero.
    if (head >= length || tail >= length || head == tail) return;

    PACKET& packet = function.State.Of<TRANSMITTER>().Packets[queue];
    const FRAME frame = {.Bytes = {}, .Queue = queue, .TimeSync = TIME_SYNC.Of(context) != 0};
    // Wraps at the end of the ring: with length 8, head 6 and tail 1 it takes slots 6, 7 and 0.
    for (; head != tail; head = (head + 1) % length) {
        DESCRIPTOR descriptor;
        const uint64_t slot = RING.Of(context) * CONTEXT_UNIT + head * sizeof descriptor;
        // On a failed read the head stays at this slot, and a later run tries it again.
        if (!MachineDmaRead(function.Device, slot, &descriptor, sizeof descriptor)) break;
        if (descriptor[TYPE] == TYPE_CONTEXT) packet.Context = descriptor;
        // Context descriptors, and types this model does not know, are passed over without a mark
        // of completion.
        if (descriptor[TYPE] != TYPE_DATA) continue;
        TakeData(function, packet, descriptor, frame);
        if (!descriptor[REPORT] || WRITES_HEAD_BACK.Of(context)) continue;
        // The type is TYPE_DATA here, which is 0, so the addition yields exactly TYPE_DONE. Only
        // then does the descriptor go back into its slot.
        TYPE.Add(descriptor.Words, TYPE_DONE);
        MachineDmaWrite(function.Device, slot, &descriptor, sizeof descriptor);
    }
    // Stored also after a break, so that the next run does not send the same descriptors twice.
    Cell(function, TRANSMIT_HEAD + 4 * queue) = head;
    if (WRITES_HEAD_BACK.Of(context))
        MachineDmaWrite(function.Device, HEAD_ADDRESS.Of(context), &head, sizeof head);
}

}  // namespace brenq_model

using namespace brenq_model;

void BrenqModelHoldTransmit(MACHINE_DEVICE* device, bool held) {
    const ENTRY entry(device);
    entry.Function.State.Of<TRANSMITTER>().Held = held;
    // Runs at the start of a hold too, where MaySend turns each queue away. At its end each queue
    // sends what its tail has announced meanwhile.
    for (uint32_t queue = 0; queue < QueuesOf(entry.Function).Count; queue++)
        RunTransmitQueue(entry.Function, queue);
}
