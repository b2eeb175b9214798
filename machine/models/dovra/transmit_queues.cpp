// The transmit rings: legacy, extended and advanced descriptors, checksums, segmentation and tags.
// A frame whose descriptors make no sense is lost, and its descriptors are done all the same.
#include <algorithm>
#include <utility>
#include <vector>

#include "machine/models/dovra/interrupts.h"
#include "machine/models/dovra/traffic.h"
#include "machine/parts/descriptor_ring.h"
#include "machine/parts/frame.h"
#include "machine/parts/segmentation.h"

namespace dovra_model {
namespace {

constexpr uint32_t TRANSMIT_CONTROL = 0x400;
constexpr uint32_t PAD_SHORT_FRAMES = Bit(3);
constexpr uint32_t TRANSMIT_ENABLE = Bit(1);

constexpr uint32_t VIRTUAL_TRANSMIT_ENABLES = 0xC90;
constexpr uint32_t VIRTUAL_SENT = 0xF14;
constexpr uint32_t VIRTUAL_SENT_BYTES = 0xF34;
constexpr uint32_t SEGMENTED_PACKETS = 0x40F8;
constexpr uint32_t COALESCING = 0x2508;
constexpr uint32_t COALESCING_ON = Bit(31);
constexpr uint32_t COALESCING_COUNT = 0x3F1C;
constexpr uint32_t BCN_TAGGING = 0x35A4;  // K366
constexpr uint32_t BCN_TAGGING_ON = 0x3;
constexpr uint32_t BCN_CONTROL = 0xB200;
constexpr BITS BCN_ETHER_TYPE = {31, 16};

constexpr QUEUE_BANKS kQueues = {0x3800, 0xE000};
constexpr uint32_t QUEUE_OF_K302 = 0x420;
constexpr uint32_t RING_WRITEBACK = 0x38;
constexpr uint32_t WRITEBACK_ENABLE = Bit(0);
constexpr uint32_t RING_ARBITRATION = 0x40;
constexpr uint32_t ARBITRATION_ENABLE = Bit(10);

// Every descriptor; bits count through all 128.
constexpr BITS KIND = {87, 84};
constexpr BITS NOT_LEGACY = {93, 93};
constexpr uint64_t EXTENDED_CONTEXT = 0;
constexpr uint64_t EXTENDED_DATA = 1;
constexpr uint64_t ADVANCED_CONTEXT = 2;
constexpr uint64_t ADVANCED_DATA = 3;

// Data descriptors.
constexpr BITS LENGTH = {79, 64};
constexpr BITS ADVANCED_LINKSEC = {82, 82};
constexpr BITS ADVANCED_STAMP = {83, 83};
constexpr BITS END_OF_PACKET = {88, 88};
constexpr BITS ADD_CHECK_SEQUENCE = {89, 89};
constexpr BITS EXTENDED_SEGMENT = {90, 90};
constexpr BITS EXTENDED_LINKSEC = {92, 92};
constexpr BITS ADD_TAG = {94, 94};
constexpr BITS ADVANCED_SEGMENT = {95, 95};
constexpr BITS DONE = {96, 96};
constexpr BITS EXTENDED_STAMP = {100, 100};
constexpr BITS ADD_CONGESTION_TAG = {103, 103};
constexpr BITS ADD_IP_CHECKSUM = {104, 104};
constexpr BITS ADD_TRANSPORT_CHECKSUM = {105, 105};
constexpr BITS ADVANCED_IPSEC = {106, 106};
constexpr BITS ADVANCED_PAYLOAD = {127, 110};
constexpr BITS TAG = {127, 112};

// Both kinds of context.
constexpr BITS HEADER_BYTES = {111, 104};  // extended: of all headers; advanced: of TCP's
constexpr BITS SEGMENT_SIZE = {127, 112};

constexpr BITS EXTENDED_IP_START = {7, 0};
constexpr BITS EXTENDED_IP_CHECKSUM_AT = {15, 8};
constexpr BITS EXTENDED_IP_LAST = {31, 16};
constexpr BITS EXTENDED_TRANSPORT_START = {39, 32};
constexpr BITS EXTENDED_TRANSPORT_CHECKSUM_AT = {47, 40};
constexpr BITS EXTENDED_PAYLOAD = {83, 64};
constexpr BITS EXTENDED_TCP = {88, 88};
constexpr BITS EXTENDED_IPV4 = {89, 89};

constexpr BITS ADVANCED_IP_BYTES = {8, 0};
constexpr BITS ADVANCED_MAC_BYTES = {15, 9};
constexpr BITS ADVANCED_TAG = {31, 16};
constexpr BITS ADVANCED_ASSOCIATION = {39, 32};
constexpr BITS ADVANCED_IPV4 = {74, 74};
constexpr BITS ADVANCED_TRANSPORT = {76, 75};
constexpr MACHINE_TRANSPORT kTransports[] = {MACHINE_TRANSPORT::UDP, MACHINE_TRANSPORT::TCP,
                                             MACHINE_TRANSPORT::SCTP, MACHINE_TRANSPORT::OTHER};

constexpr uint32_t IPV4_LENGTH_AT = 2;
constexpr uint32_t IPV4_CHECKSUM_AT = 10;
constexpr uint32_t IPV6_LENGTH_AT = 4;
constexpr uint32_t IPV6_HEADER_BYTES = 40;
constexpr uint32_t UDP_CHECKSUM_AT = 6;
constexpr uint32_t TCP_CHECKSUM_AT = 16;

constexpr size_t kLargestPacket = 0x4'0000;

struct QUEUE {
    uint64_t Context[2] = {};
    uint64_t First[2] = {};  // descriptor of the packet that is being gathered
    uint32_t Pieces = 0;
    bool Spoilt = false;
    std::vector<uint8_t> Packet;
};

struct QUEUES {
    QUEUE Of[MOST_QUEUES];
};

// What a packet's first descriptor and the context ask for.
struct ORDER {
    MACHINE_HEADERS Headers;
    bool IpChecksum = false;
    bool TransportChecksum = false;
    bool Segment = false;
    uint32_t PayloadAt = 0;
    uint32_t PayloadBytes = 0;
    bool Stamp = false;
    bool LinkSec = false;
    bool IpSec = false;
    uint32_t Association = 0;
    uint16_t Tag = 0;
    uint32_t CongestionTag = 0;  // 0: none
};

FUNCTION& PortBehind(FUNCTION& function) {
    return IsVirtual(function) ? *TrafficOf(function).Port : function;
}

uint32_t RegistersOf(FUNCTION& function, uint32_t queue) {
    return TypeOf(function) == K302 ? QUEUE_OF_K302 : kQueues.At(queue);
}

bool IsRunning(FUNCTION& function, uint32_t queue) {
    if (IsVirtual(function)) {
        const TRAFFIC& traffic = TrafficOf(function);
        if (traffic.Port == nullptr) return false;
        if (!(Cell(*traffic.Port, VIRTUAL_TRANSMIT_ENABLES) & Bit(traffic.Number))) return false;
    }
    if (!(Cell(PortBehind(function), TRANSMIT_CONTROL) & TRANSMIT_ENABLE)) return false;
    const uint32_t at = kQueues.At(queue);
    if (HasAdvancedDescriptors(function)) return Cell(function, at + RING_CONTROL) & QUEUE_ENABLE;
    return queue == 0 || (queue == 1 && HasExtendedDescriptors(function) &&
                          (Cell(function, at + RING_ARBITRATION) & ARBITRATION_ENABLE));
}

// A checksum whose place the context gets wrong is not made.
ORDER ExtendedOrder(const uint64_t* data, const uint64_t* context) {
    ORDER order;
    MACHINE_HEADERS& headers = order.Headers;
    const bool tcp = EXTENDED_TCP.Of(context);
    headers.Network = EXTENDED_IPV4.Of(context) ? MACHINE_NETWORK::IPV4 : MACHINE_NETWORK::IPV6;
    headers.Transport = tcp ? MACHINE_TRANSPORT::TCP : MACHINE_TRANSPORT::UDP;
    headers.NetworkAt = EXTENDED_IP_START.Of(context);
    headers.TransportAt = EXTENDED_IP_LAST.Of(context) + 1;
    order.IpChecksum = ADD_IP_CHECKSUM.Of(data) &&
                       EXTENDED_IP_CHECKSUM_AT.Of(context) == headers.NetworkAt + IPV4_CHECKSUM_AT;
    order.TransportChecksum = ADD_TRANSPORT_CHECKSUM.Of(data) &&
                              EXTENDED_TRANSPORT_START.Of(context) == headers.TransportAt &&
                              EXTENDED_TRANSPORT_CHECKSUM_AT.Of(context) ==
                                  headers.TransportAt + (tcp ? TCP_CHECKSUM_AT : UDP_CHECKSUM_AT);
    order.Segment = EXTENDED_SEGMENT.Of(data);
    order.PayloadAt = HEADER_BYTES.Of(context);
    order.PayloadBytes = EXTENDED_PAYLOAD.Of(context);
    order.Stamp = EXTENDED_STAMP.Of(data);
    order.Tag = TAG.Of(data);
    return order;
}

ORDER AdvancedOrder(const uint64_t* data, const uint64_t* context) {
    ORDER order;
    MACHINE_HEADERS& headers = order.Headers;
    headers.Network = ADVANCED_IPV4.Of(context) ? MACHINE_NETWORK::IPV4 : MACHINE_NETWORK::IPV6;
    headers.Transport = kTransports[ADVANCED_TRANSPORT.Of(context)];
    headers.NetworkAt = ADVANCED_MAC_BYTES.Of(context);
    headers.TransportAt = headers.NetworkAt + ADVANCED_IP_BYTES.Of(context);
    order.IpChecksum = ADD_IP_CHECKSUM.Of(data);
    order.TransportChecksum = ADD_TRANSPORT_CHECKSUM.Of(data);
    order.Segment = ADVANCED_SEGMENT.Of(data);
    order.PayloadAt = headers.TransportAt + HEADER_BYTES.Of(context);
    order.PayloadBytes = ADVANCED_PAYLOAD.Of(data);
    order.Stamp = ADVANCED_STAMP.Of(data);
    order.Tag = ADVANCED_TAG.Of(context);
    order.IpSec = ADVANCED_IPSEC.Of(data);
    order.Association = ADVANCED_ASSOCIATION.Of(context);
    return order;
}

void PutChecksums(std::vector<uint8_t>& frame, const ORDER& order) {
    MACHINE_HEADERS headers = order.Headers;
    const MACHINE_TRANSPORT transport = std::exchange(headers.Transport, MACHINE_TRANSPORT::OTHER);
    headers.End = frame.size();
    if (!MachineHeadersFit(headers)) return;
    if (order.IpChecksum) MachinePutIpChecksum(frame, headers);

    // Padding behind the IP packet does not count.
    const uint8_t* ip = &frame[headers.NetworkAt];
    const uint32_t ip_bytes = headers.Network == MACHINE_NETWORK::IPV4
                                  ? MachineGetBig(ip + IPV4_LENGTH_AT, 2)
                                  : MachineGetBig(ip + IPV6_LENGTH_AT, 2) + IPV6_HEADER_BYTES;
    headers.End = std::min(headers.End, headers.NetworkAt + ip_bytes);
    headers.Transport = transport;
    if (order.TransportChecksum && MachineHeadersFit(headers)) {
        MachinePutTransportChecksum(frame, headers);
    }
}

void Send(FUNCTION& function, const uint64_t* data, const ORDER& order,
          std::vector<uint8_t>& frame) {
    FUNCTION& port = PortBehind(function);
    bool damaged = false;
    if (!ADD_CHECK_SEQUENCE.Of(data)) {
        const MACHINE_CHECKED_FRAME checked = MachineTakeCheckSequence(frame);
        damaged = checked.Damaged;
        frame.resize(checked.Bytes.size());
    }
    if (frame.size() < MACHINE_ETHERNET_HEADER_BYTES) return;
    if (order.IpChecksum || order.TransportChecksum) PutChecksums(frame, order);
    if (order.IpSec && TrafficOf(port).ProtectFrame &&
        !TrafficOf(port).ProtectFrame(port, order.Association, frame)) {
        return;
    }
    if (ADD_TAG.Of(data) &&
        (HasAdvancedDescriptors(port) || (Cell(port, CONTROL) & CONTROL_VLAN_MODE))) {
        frame = MachineWithTag(frame, order.Tag);
    }
    if (order.CongestionTag != 0 && MachineParseFrame(frame).Tagged) {
        uint8_t tag[4];
        MachinePutBig(tag, sizeof tag, order.CongestionTag);
        frame.insert(frame.begin() + MACHINE_ETHER_TYPE_OFFSET + MACHINE_VLAN_TAG_BYTES, tag,
                     std::end(tag));
    }
    if (frame.size() < SHORTEST_FRAME &&
        (IsVirtual(function) || (Cell(port, TRANSMIT_CONTROL) & PAD_SHORT_FRAMES))) {
        frame.resize(SHORTEST_FRAME);
    }
    if (IsVirtual(function)) {
        ++Cell(function, VIRTUAL_SENT);
        Cell(function, VIRTUAL_SENT_BYTES) += frame.size() + MACHINE_CHECK_SEQUENCE_BYTES;
    }
    if (TrafficOf(port).FrameLeaves) TrafficOf(port).FrameLeaves(port, frame, order.Stamp);
    TrafficOf(port).ProtectedFrame = order.LinkSec;
    SendFrame(port, frame, damaged);
    TrafficOf(port).ProtectedFrame = false;
    if (IsType(port, K461, K462) && (Cell(port, COALESCING) & COALESCING_ON)) {
        ++Cell(port, COALESCING_COUNT);
    }
}

// The EtherType, 0 and the complement of the queue's number; 0 while the port inserts no tag.
uint32_t CongestionTag(FUNCTION& function, const QUEUE& queue) {
    if (TypeOf(function) != K366 || (Cell(function, BCN_TAGGING) & BCN_TAGGING_ON) == 0) return 0;
    const auto number = &queue - function.State.Of<QUEUES>().Of;
    return BCN_ETHER_TYPE.Of(Cell(function, BCN_CONTROL)) << 16 | static_cast<uint8_t>(~number);
}

void SendPacket(FUNCTION& function, QUEUE& queue) {
    const uint64_t* data = queue.First;
    ORDER order;
    if (!NOT_LEGACY.Of(data)) {
        order.Tag = TAG.Of(data);
    } else if (HasExtendedDescriptors(function) && KIND.Of(data) == EXTENDED_DATA) {
        order = ExtendedOrder(data, queue.Context);
        order.LinkSec = EXTENDED_LINKSEC.Of(data);
    } else if (HasAdvancedDescriptors(function) && KIND.Of(data) == ADVANCED_DATA) {
        order = AdvancedOrder(data, queue.Context);
        order.LinkSec = ADVANCED_LINKSEC.Of(data);
        const bool is_whole = !order.Segment && queue.Pieces == 1;
        if (is_whole && order.PayloadBytes != queue.Packet.size()) return;
        if (ADD_CONGESTION_TAG.Of(data)) order.CongestionTag = CongestionTag(function, queue);
    } else {
        return;
    }
    if (!order.Segment) return Send(function, data, order, queue.Packet);

    if (order.PayloadAt + order.PayloadBytes > queue.Packet.size()) return;
    queue.Packet.resize(order.PayloadAt + order.PayloadBytes);
    const MACHINE_SEGMENTATION how = {
        .Headers = order.Headers,
        .PayloadAt = order.PayloadAt,
        .SegmentSize = static_cast<uint32_t>(SEGMENT_SIZE.Of(queue.Context)),
        .HasIpSec = order.IpSec};
    ++Cell(PortBehind(function), SEGMENTED_PACKETS);
    for (std::vector<uint8_t>& segment : MachineSegment(queue.Packet, how)) {
        Send(function, data, order, segment);
    }
}

void Gather(FUNCTION& function, QUEUE& queue, const uint64_t* descriptor) {
    if (queue.Pieces++ == 0) std::copy_n(descriptor, 2, queue.First);
    const size_t held = queue.Packet.size();
    const size_t length = LENGTH.Of(descriptor);
    if (held + length > kLargestPacket) queue.Spoilt = true;
    if (length != 0 && !queue.Spoilt) {
        queue.Packet.resize(held + length);
        queue.Spoilt = !MachineDmaRead(function.Device, descriptor[0], &queue.Packet[held], length);
    }
    if (!END_OF_PACKET.Of(descriptor)) return;
    if (!queue.Spoilt) SendPacket(function, queue);
    queue.Packet.clear();
    queue.Pieces = 0;
    queue.Spoilt = false;
}

bool IsContext(FUNCTION& function, const uint64_t* descriptor) {
    const uint64_t kind = HasAdvancedDescriptors(function) ? ADVANCED_CONTEXT : EXTENDED_CONTEXT;
    return NOT_LEGACY.Of(descriptor) && KIND.Of(descriptor) == kind;
}

enum class TAKEN { NOTHING, CONTEXT, DATA };

// Takes up to `most` descriptors, and tells of the last.
TAKEN Take(FUNCTION& function, uint32_t number, uint32_t most) {
    TAKEN taken = TAKEN::NOTHING;
    if (!IsRunning(function, number)) return taken;
    const uint32_t at = RegistersOf(function, number);
    MACHINE_RING ring = {.Device = function.Device,
                         .Base = AddressIn(function, at + RING_BASE),
                         .Count = Cell(function, at + RING_LENGTH) / 16,
                         .Head = Cell(function, at + RING_HEAD),
                         .Tail = Cell(function, at + RING_TAIL)};
    const uint32_t old_head = ring.Head;
    QUEUE& queue = function.State.Of<QUEUES>().Of[number];
    for (uint64_t descriptor[2]; most-- > 0 && MachineRingFetch(ring, 0, descriptor);
         MachineRingAdvance(&ring)) {
        taken = IsContext(function, descriptor) ? TAKEN::CONTEXT : TAKEN::DATA;
        if (taken == TAKEN::CONTEXT) {
            std::copy_n(descriptor, 2, queue.Context);
            continue;
        }
        Gather(function, queue, descriptor);
        DONE.Add(descriptor, 1);
        MachineRingWriteBack(ring, 0, {&descriptor[1], 1}, 1);
    }
    if (ring.Head == old_head) return taken;
    Cell(function, at + RING_HEAD) = ring.Head;
    RaiseCauses(function, CAUSE_DESCRIPTOR_WRITTEN_BACK);
    if (!HasAdvancedDescriptors(function)) return taken;
    const uint64_t writeback = AddressIn(function, at + RING_WRITEBACK);
    if (writeback & WRITEBACK_ENABLE) {
        MachineDmaWrite(function.Device, writeback & ~uint64_t{3}, &ring.Head, sizeof ring.Head);
    }
    return taken;
}

// ---- The Qav scheduler of K461 and K462. Every data descriptor counts as a frame of 8192 bits.

constexpr uint32_t QAV_CONTROL = 0x3570;
constexpr uint32_t QAV_RESERVATION = Bit(8);
constexpr uint32_t QAV_FETCH_TIMER = Bit(5);
constexpr uint32_t QAV_MODE = Bit(0);
constexpr uint32_t SHAPER = 0x3004;  // + 0x40 a queue
constexpr uint32_t SHAPER_ON = Bit(31);
constexpr BITS IDLE_SLOPE = {15, 0};
constexpr uint64_t FULL_SLOPE = 61034;
constexpr uint32_t QUEUE_SENT = 0x10014;  // + 0x100 a queue
constexpr uint32_t CLOCK_FRACTION = 0xB6F8;
constexpr uint32_t CLOCK_NANOSECONDS = 0xB600;
constexpr BITS LAUNCH_TIME = {56, 32};  // in 32 ns
constexpr uint32_t QAV_QUEUES = 4;
constexpr uint64_t SECOND_NS = 1'000'000'000;

// Nanoseconds of the machine's clock.
struct SCHEDULER {
    uint64_t ReadyAt[QAV_QUEUES] = {};  // with strict priority all queues share the first
    uint64_t WakesAt = NEVER;
};

// 0 for a time that has just passed. What the host has latched of the clock stays.
uint64_t UntilLaunch(FUNCTION& function, const uint64_t* context) {
    const uint32_t low = Cell(function, CLOCK_NANOSECONDS);
    const uint32_t high = Cell(function, CLOCK_NANOSECONDS + 4);
    ReadRegister(function, CLOCK_FRACTION);
    const uint64_t now = ReadRegister(function, CLOCK_NANOSECONDS);
    Cell(function, CLOCK_NANOSECONDS) = low;
    Cell(function, CLOCK_NANOSECONDS + 4) = high;
    const uint64_t wait = (LAUNCH_TIME.Of(context) * 32 + SECOND_NS - now) % SECOND_NS;
    return wait < SECOND_NS / 2 ? wait : 0;
}

// Sends what has become due, and sets a timer for the rest.
void Schedule(FUNCTION& function) {
    const uint32_t control = Cell(function, QAV_CONTROL);
    if (!(control & QAV_MODE)) return;
    SCHEDULER& scheduler = function.State.Of<SCHEDULER>();
    const uint64_t now = MachineTime() * 1000;
    uint64_t next = NEVER;
    for (uint32_t q = 0; q < QAV_QUEUES; q++) {
        const uint32_t shaper = q < 2 ? Cell(function, SHAPER + 0x40 * q).load() : 0;
        const bool shaped = (control & QAV_RESERVATION) && (shaper & SHAPER_ON);
        const uint64_t slope = shaped ? IDLE_SLOPE.Of(shaper) : FULL_SLOPE;
        if (slope == 0) continue;
        uint64_t& ready = scheduler.ReadyAt[control & QAV_RESERVATION ? q : 0];
        while (ready <= now) {
            const TAKEN taken = Take(function, q, 1);
            if (taken == TAKEN::NOTHING) break;
            if (taken == TAKEN::DATA) {
                ++Cell(function, QUEUE_SENT + 0x100 * q);
                ready += 8192 * FULL_SLOPE / slope;
            } else if (control & QAV_FETCH_TIMER) {
                const uint64_t wait =
                    UntilLaunch(function, function.State.Of<QUEUES>().Of[q].Context);
                if (wait != 0) ready = now + wait;
            }
        }
        if (ready > now) next = std::min(next, ready);
    }
    if (next >= scheduler.WakesAt) return;
    scheduler.WakesAt = next;
    After(function, (next - now + 999) / 1000, [&function] {
        function.State.Of<SCHEDULER>().WakesAt = NEVER;
        Schedule(function);
    });
}

void Run(FUNCTION& function, uint32_t number) {
    if (!IsType(function, K461, K462) || !(Cell(function, QAV_CONTROL) & QAV_MODE)) {
        Take(function, number, UINT32_MAX);
        return;
    }
    // An idle queue saves up no credit.
    for (uint64_t& ready : function.State.Of<SCHEDULER>().ReadyAt) {
        ready = std::max(ready, MachineTime() * 1000);
    }
    Schedule(function);
}

void WriteAndRun(FUNCTION& function, uint32_t offset, uint32_t value) {
    Cell(function, offset) = value;
    Run(function, TypeOf(function) == K302 ? 0 : kQueues.QueueOf(offset));
}

void WriteTransmitControl(FUNCTION& function, uint32_t offset, uint32_t value) {
    Cell(function, offset) = value;
    for (uint32_t queue = 0; queue < MOST_QUEUES; queue++) Run(function, queue);
}

void Reset(FUNCTION& function, RESET kind) {
    function.State.Of<QUEUES>() = {};
    function.State.Of<SCHEDULER>() = {};
}

constexpr REGISTER kK302Registers[] = {
    {.Offset = TRANSMIT_CONTROL, .Write = WriteTransmitControl},
    {.Offset = QUEUE_OF_K302 + RING_TAIL, .Write = WriteAndRun},
};

constexpr REGISTER kRegisters[] = {
    {.Offset = TRANSMIT_CONTROL, .Write = WriteTransmitControl},
    {.Offset = kQueues.At(0) + RING_TAIL, .Count = 4, .Stride = 0x100, .Write = WriteAndRun},
    {.Offset = kQueues.At(0) + RING_CONTROL, .Count = 4, .Stride = 0x100, .Write = WriteAndRun},
    {.Offset = kQueues.At(1) + RING_ARBITRATION, .Write = WriteAndRun},
};

constexpr REGISTER kFurtherRegisters[] = {
    {.Offset = kQueues.At(4) + RING_TAIL, .Count = 12, .Stride = 0x40, .Write = WriteAndRun},
    {.Offset = kQueues.At(4) + RING_CONTROL, .Count = 12, .Stride = 0x40, .Write = WriteAndRun},
};

}  // namespace

extern const TOPIC kK302TransmitTopic = {.Registers = kK302Registers, .Reset = Reset};
extern const TOPIC kTransmitTopic = {.Registers = kRegisters, .Reset = Reset};
extern const TOPIC kFurtherTransmitTopic = {.Registers = kFurtherRegisters};

}  // namespace dovra_model
