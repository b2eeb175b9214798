// The port on the wire and its receive rings. The check sequence is always stripped, and nothing
// waits in the packet buffer: a frame that finds no descriptor is lost.
#include <algorithm>
#include <bit>
#include <bitset>

#include "machine/models/lorvex/data_path.h"
#include "machine/parts/tunnel.h"
#include "machine/parts/wire.h"

namespace lorvex_model {
namespace {

// Takes frames from the wire to the descriptors of the receive rings. ReceiveFrame drops what the
// port would not accept, lets the watchers see the rest, has Examine judge type and checksums
// once, and then hands one copy to a queue of each pool. Coalesce may keep a copy back; otherwise
// Deliver writes it to memory, and DeliverJoined sends joined frames down that same path. A queue
// takes frames only while its Fetching bit is set, which takes a write of its tail after it was
// enabled.
constexpr uint32_t LOW_QUEUES = 0x1000;
constexpr uint32_t HIGH_QUEUES = 0xD000;  // from queue 64 on
constexpr uint32_t QUEUE_STRIPS_TAGS = Bit(30);

constexpr uint32_t BUFFER_CONTROL = 0x14;
constexpr uint32_t FIRST_BUFFER_CONTROLS = 0x2100;  // those of 16 queues, a second time
constexpr BITS DESCRIPTOR_TYPE = {27, 25};
constexpr BITS BUFFER_KB = {5, 0};

constexpr uint32_t RECEIVE_ENABLE = Bit(0);

constexpr uint32_t MAC_CONTROL = 0x4240;
constexpr uint32_t JUMBO_FRAMES = Bit(2);
constexpr uint32_t FRAME_SIZE = 0x4268;
constexpr BITS LARGEST_FRAME = {31, 16};
constexpr uint32_t SHORTEST_FRAME = 64;
constexpr uint32_t STANDARD_FRAME = 1518;

constexpr uint32_t PACKET_TYPES = 0x5008;
constexpr BITS NFS_RECOGNITION = {9, 8};
constexpr uint32_t NFS_RECOGNISED = 2;
constexpr uint32_t NFS_PORT = 2049;

constexpr uint32_t CHECKSUM_CONTROL = 0x5000;
constexpr uint32_t REPORT_HASH = Bit(13);
constexpr uint32_t VXLAN_PORT = 0x507C;
constexpr uint32_t FILTER_CONTROL = 0x5080;
constexpr uint32_t STORE_BAD_FRAMES = Bit(1);
constexpr uint32_t VLAN_CONTROL = 0x5088;
constexpr uint32_t V128_STRIPS_TAGS = Bit(31);

// For each virtual function, QUEUE_STRIDE apart.
constexpr uint32_t RECEIVED_BY_FUNCTION = 0x101C;
constexpr uint32_t BYTES_RECEIVED_BY_FUNCTION = 0x1020;
constexpr uint32_t HIGH_BYTES_RECEIVED_BY_FUNCTION = 0xD020;
constexpr uint32_t MULTICASTS_RECEIVED_BY_FUNCTION = 0xD01C;

// The status and errors of an advanced descriptor. A legacy one has the lowest and highest byte.
constexpr uint32_t IP_CHECKSUM_ERROR = Bit(31);
constexpr uint32_t TRANSPORT_CHECKSUM_ERROR = Bit(30);
constexpr uint32_t CHECK_SEQUENCE_ERROR = Bit(24);
constexpr uint32_t IP_CHECKED = Bit(6);
constexpr uint32_t TRANSPORT_CHECKED = Bit(5);
constexpr uint32_t TAG_STRIPPED = Bit(3);
constexpr uint32_t END_OF_PACKET = Bit(1);
constexpr uint32_t DONE = Bit(0);

constexpr uint32_t TYPE_FILTER_MATCH = Bit(15);
constexpr uint32_t TYPE_NFS = Bit(11);
constexpr uint32_t kNetworkTypes[] = {0, Bit(4), Bit(6)};             // by MACHINE_NETWORK
constexpr uint32_t kTransportTypes[] = {0, Bit(8), Bit(9), Bit(10)};  // by MACHINE_TRANSPORT

struct RECEIVER {
    std::bitset<128> Fetching;  // an enabled queue waits for its tail to be written
};

uint32_t QueueCount(const FUNCTION& function) { return TypeOf(function) == V128 ? 64 : 128; }

uint32_t RegistersOf(uint32_t queue) {
    // Queues 64 to 127 lie in a second block, so queue 70 has the seventh set of registers behind
    // HIGH_QUEUES.
    return (queue < 64 ? LOW_QUEUES : HIGH_QUEUES) + QUEUE_STRIDE * (queue % 64);
}

// The reverse of RegistersOf. It takes the offset of any register of a queue, since the division
// drops the place within the stride.
uint32_t QueueAt(uint32_t offset) {
    return offset < HIGH_QUEUES ? (offset - LOW_QUEUES) / QUEUE_STRIDE
                                : 64 + (offset - HIGH_QUEUES) / QUEUE_STRIDE;
}

// From the V345 on, type and checksums of a tunnelled frame are those of the inner one.
MACHINE_HEADERS HeadersToJudge(FUNCTION& function, const ARRIVAL& arrival) {
    if (TypeOf(function) < V345) return arrival.Headers;
    const auto tunnel = MachineFindTunnel(arrival.Frame, arrival.Headers, [&](uint16_t port) {
        // A port register of 0 matches nothing, so a frame to UDP port 0 is not taken for a
        // tunnel.
        return port != 0 && port == (Cell(function, VXLAN_PORT) & 0xFFFF);
    });
    // The inner offsets must count from the start of the whole frame, as the callers use them on
    // arrival.Frame.
    return tunnel ? tunnel->Inner : arrival.Headers;
}

bool IsNfs(FUNCTION& function, std::span<const uint8_t> frame, const MACHINE_HEADERS& headers) {
    // This has to come before all other tests, as with this fault even frames without ports are
    // called NFS.
    if (!Works(function, LORVEX_MODEL_OFFLOAD::NFS_DISTINCTION)) return true;
    if (!Works(function, LORVEX_MODEL_OFFLOAD::NFS_RECOGNITION)) return false;
    if (NFS_RECOGNITION.Of(Cell(function, PACKET_TYPES).load()) != NFS_RECOGNISED) return false;
    if (headers.Transport != MACHINE_TRANSPORT::TCP && headers.Transport != MACHINE_TRANSPORT::UDP)
        return false;
    // Source and destination port are the first four bytes of the header. 0x080103E8 goes from
    // port 2049 to port 1000 and matches by its upper half.
    const uint32_t ports = MachineGetBig(&frame[headers.TransportAt], 4);
    return ports >> 16 == NFS_PORT || (ports & 0xFFFF) == NFS_PORT;
}

bool IsTransportWrong(FUNCTION& function, std::span<const uint8_t> frame,
                      const MACHINE_HEADERS& headers) {
    // The two faults replace the result for SCTP alone; TCP and UDP are judged by their checksum
    // in any case.
    if (headers.Transport == MACHINE_TRANSPORT::SCTP) {
        if (!Works(function, LORVEX_MODEL_OFFLOAD::SCTP_CRC_ERRORS)) return false;
        if (!Works(function, LORVEX_MODEL_OFFLOAD::SCTP_CRC_VALUE)) return true;
    }
    return MachineIsTransportChecksumWrong(frame, headers);
}

REPORT Examine(FUNCTION& function, const ARRIVAL& arrival, RSS_RESULT rss) {
    const MACHINE_HEADERS headers = HeadersToJudge(function, arrival);
    REPORT report = {.PacketType = arrival.PacketType | rss.Type, .Status = arrival.Status};
    if (Cell(function, CHECKSUM_CONTROL) & REPORT_HASH) report.Hash = rss.Hash;
    // SCTP that is not recognised becomes OTHER here, which takes away both its type bit and the
    // check of its CRC below.
    const MACHINE_TRANSPORT transport =
        headers.Transport == MACHINE_TRANSPORT::SCTP &&
                (TypeOf(function) == V128 ||
                 !Works(function, LORVEX_MODEL_OFFLOAD::SCTP_RECOGNITION))
            ? MACHINE_TRANSPORT::OTHER
            : headers.Transport;
    // A frame that a type filter has matched gets no protocol bits, so that the filter's packet
    // type stays as it is. Its checksums are still examined.
    if (!(arrival.PacketType & TYPE_FILTER_MATCH)) {
        report.PacketType |= kNetworkTypes[static_cast<int>(headers.Network)] |
                             kTransportTypes[static_cast<int>(transport)];
        if (IsNfs(function, arrival.Frame, headers)) report.PacketType |= TYPE_NFS;
    }
    if (headers.Network == MACHINE_NETWORK::IPV4 &&
        Works(function, LORVEX_MODEL_OFFLOAD::IP_CHECK)) {
        // The checked bit is set for right and wrong headers alike. Only together with a clear
        // error bit does it mean that the checksum was found right.
        report.Status |= IP_CHECKED;
        if (MachineIsIpChecksumWrong(arrival.Frame, headers)) report.Status |= IP_CHECKSUM_ERROR;
    }
    if (transport != MACHINE_TRANSPORT::OTHER) {
        report.Status |= TRANSPORT_CHECKED;
        if (IsTransportWrong(function, arrival.Frame, headers)) {
            report.Status |= TRANSPORT_CHECKSUM_ERROR;
        }
    }
    return report;
}

void WriteBack(FUNCTION& function, const MACHINE_RING& ring, bool advanced, uint64_t length,
               const REPORT& report) {
    const uint64_t status = report.Status | DONE;
    const uint64_t tag = uint64_t{report.Tag} << 48;
    const uint64_t inversion = InversionOf(function);
    // A last buffer with 1514 bytes, no tag and status 3 gives 0x000005EA00000003 as the second
    // word of an advanced descriptor and 0x00000003000005EA as that of a legacy one. The legacy
    // form moves the error byte, bits 31 to 24 of the status, to bits 47 to 40.
    const uint64_t words[] = {
        inversion ^ (uint64_t{report.Hash} << 32 | report.PacketType),
        inversion ^ (advanced ? tag | length << 32 | status
                              : tag | (status >> 24) << 40 | (status & 0xFF) << 32 | length),
    };
    // A legacy write-back leaves the first word alone, so the buffer address stays in the
    // descriptor.
    const uint32_t first = advanced ? 0 : 1;
    MachineRingWriteBack(ring, 0, std::span(words).subspan(first), first);
}

// False: the queue is off or has too few descriptors.
bool Deliver(FUNCTION& function, uint32_t queue, const ARRIVAL& arrival, REPORT report) {
    // The count is tested first, as it also keeps the index within the bitset.
    if (queue >= QueueCount(function) || !function.State.Of<RECEIVER>().Fetching[queue])
        return false;
    const uint32_t registers = RegistersOf(queue);
    const uint32_t control = Cell(function, registers + QUEUE_CONTROL);
    if (!(control & QUEUE_ENABLE) || !MayReachMemory(function)) return false;

    std::span<const uint8_t> frame = arrival.Frame;
    std::vector<uint8_t> untagged;
    // V128 has one switch for all queues, later types have one in each queue's control register.
    const bool strips = TypeOf(function) == V128 ? Cell(function, VLAN_CONTROL) & V128_STRIPS_TAGS
                                                 : control & QUEUE_STRIPS_TAGS;
    if (arrival.Headers.Tagged && strips) {
        // The tag is removed from a copy, because the same frame may still go to other pools whose
        // queues keep it. The report is a parameter by value for the same reason.
        untagged.assign(frame.begin(), frame.end());
        MachineRemoveTag(untagged);
        frame = untagged;
        report.Status |= TAG_STRIPPED;
        report.Tag = arrival.Headers.Tag;
    }
    report.Status |= END_OF_PACKET;

    const uint32_t buffers = Cell(function, registers + BUFFER_CONTROL);
    const size_t buffer_size = 1024 * BUFFER_KB.Of(buffers);
    MACHINE_RING ring = RingAt(function, registers);
    // Refuses a frame that does not fit before the first descriptor is used. A buffer size of 0
    // makes the product 0 and is refused here too; the loop below would never end with it.
    if (frame.size() > buffer_size * MachineRingOwned(ring)) return false;
    // With buffers of 2 KB a frame of 5000 bytes fills three of them with 2048, 2048 and 904
    // bytes. Only the last carries the report with the end of packet; the others show no more than
    // their length and that they are done.
    while (!frame.empty()) {
        const size_t length = std::min(frame.size(), buffer_size);
        uint64_t address[1];
        if (!MachineRingFetch(ring, 0, address) ||
            !MachineDmaWrite(function.Device, address[0] ^ InversionOf(function), frame.data(),
                             length)) {
            return false;
        }
        frame = frame.subspan(length);
        WriteBack(function, ring, DESCRIPTOR_TYPE.Of(buffers) != 0, length,
                  frame.empty() ? report : REPORT{});
        MachineRingAdvance(&ring);
        // The head moves on after each write-back, so it does not pass a descriptor that is still
        // unwritten.
        Cell(function, registers + RING_HEAD) = ring.Head;
    }
    return true;
}

// Counts a copy for the virtual function that owns the queue, if one does. The bytes are those on
// the wire, with the check sequence and with a tag that the queue may have stripped.
void CountForVirtualFunction(FUNCTION& function, uint32_t queue, std::span<const uint8_t> frame) {
    const auto vf = VirtualFunctionOf(function, queue);
    if (!vf) return;
    const uint32_t own = QUEUE_STRIDE * *vf;
    ++Cell(function, RECEIVED_BY_FUNCTION + own);
    AddToWideCounter(function, BYTES_RECEIVED_BY_FUNCTION + own,
                     HIGH_BYTES_RECEIVED_BY_FUNCTION + own,
                     frame.size() + MACHINE_CHECK_SEQUENCE_BYTES);
    if (MachineCastOf(frame) == MACHINE_CAST::MULTICAST) {
        ++Cell(function, MULTICASTS_RECEIVED_BY_FUNCTION + own);
    }
}

// The limit includes the check sequence, and a tag comes on top of it: without jumbo frames 1518
// bytes, or 1522 with a tag.
uint32_t LargestFrame(FUNCTION& function, const MACHINE_HEADERS& headers) {
    const bool jumbo = Cell(function, MAC_CONTROL) & JUMBO_FRAMES;
    return (jumbo ? LARGEST_FRAME.Of(Cell(function, FRAME_SIZE).load()) : STANDARD_FRAME) +
           (headers.Tagged ? MACHINE_VLAN_TAG_BYTES : 0);
}

void ReceiveFromWire(MACHINE_DEVICE* device, MACHINE_FRAME bytes) {
    const ENTRY entry(device);
    // While the port is looped back or has no link, frames from the wire vanish without being
    // counted.
    if (IsLooped(entry.Function) || LinkSpeed(entry.Function) == 0) return;
    const MACHINE_CHECKED_FRAME frame = MachineTakeCheckSequence(bytes);
    ReceiveFrame(entry.Function, frame.Bytes, frame.Damaged);
}

// Any write starts the fetching, even one that leaves the tail at its old value.
void WriteTail(FUNCTION& function, uint32_t offset, uint32_t value) {
    Store(function, offset, value);
    function.State.Of<RECEIVER>().Fetching[QueueAt(offset)] = true;
}

void WriteQueueControl(FUNCTION& function, uint32_t offset, uint32_t value) {
    // Only the change from off to on stops the fetching, so this must compare with the old value
    // before it is stored. A tail written before the enabling does not count, while a rewrite of
    // the control of a running queue leaves it receiving.
    if (value & ~Cell(function, offset) & QUEUE_ENABLE) {
        function.State.Of<RECEIVER>().Fetching[QueueAt(offset)] = false;
    }
    Store(function, offset, value);
}

// Offset 0x2108 is the third of these registers and leads to the buffer control of queue 2. The
// value lives only in the queue's own block, so both addresses always show the same.
uint32_t OwnPlaceOf(uint32_t offset) {
    return RegistersOf((offset - FIRST_BUFFER_CONTROLS) / 4) + BUFFER_CONTROL;
}

uint32_t ReadBufferControl(FUNCTION& function, uint32_t offset) {
    return Cell(function, OwnPlaceOf(offset));
}

void WriteBufferControl(FUNCTION& function, uint32_t offset, uint32_t value) {
    Store(function, OwnPlaceOf(offset), value);
}

bool Create(FUNCTION& function) {
    MachineAddPort(function.Device, ReceiveFromWire);
    return true;
}

// After any reset a queue needs a new write of its tail before it receives again.
void Reset(FUNCTION& function, RESET kind) { function.State.Of<RECEIVER>() = {}; }

constexpr REGISTER OfQueues(uint32_t first, decltype(REGISTER::Write) write) {
    return {.Offset = first, .Count = 64, .Stride = QUEUE_STRIDE, .Write = write};
}

constexpr REGISTER kRegisters[] = {
    OfQueues(LOW_QUEUES + RING_TAIL, WriteTail),
    OfQueues(LOW_QUEUES + QUEUE_CONTROL, WriteQueueControl),
    {.Offset = FIRST_BUFFER_CONTROLS,
     .Count = 16,
     .Read = ReadBufferControl,
     .Write = WriteBufferControl},
};

// Queues from 64 on exist only from V129 on, as QueueCount has it.
constexpr REGISTER kRegistersFromV129[] = {
    OfQueues(HIGH_QUEUES + RING_TAIL, WriteTail),
    OfQueues(HIGH_QUEUES + QUEUE_CONTROL, WriteQueueControl),
};

}  // namespace

void ReceiveFrame(FUNCTION& function, std::span<const uint8_t> frame, bool damaged) {
    if (!(Cell(function, RECEIVE_CONTROL) & RECEIVE_ENABLE)) return;
    if (!Works(function, LORVEX_MODEL_OFFLOAD::RECEPTION)) return;
    // The headers are parsed before the size is judged, because a tag raises the limit.
    ARRIVAL arrival = {frame, ParseFrame(function, frame)};
    const size_t size = frame.size() + MACHINE_CHECK_SEQUENCE_BYTES;
    if (size > LargestFrame(function, arrival.Headers)) {
        return CountLost(function, frame, LOSS::TOO_LONG);
    }
    // The shortest frame includes the four bytes of the check sequence, so fewer than 60 bytes
    // here are too few.
    const bool bad = damaged || size < SHORTEST_FRAME;
    if (bad) {
        // A bad frame is counted as lost even if it is stored afterwards. The later steps
        // therefore leave it out of all other counts, and neither the watchers nor Coalesce get to
        // see it.
        CountLost(function, frame, damaged ? LOSS::BAD_CHECK_SEQUENCE : LOSS::FILTERED);
        if (!(Cell(function, FILTER_CONTROL) & STORE_BAD_FRAMES)) return;
        if (frame.size() < MACHINE_ETHERNET_HEADER_BYTES) return;
        if (damaged) arrival.Status = CHECK_SEQUENCE_ERROR;
    }

    uint64_t pools = PoolsFor(function, frame, arrival.Headers);
    if (pools != 0 && !bad) {
        // The watchers come before the queue, the drop flag and the report are looked at, so that
        // what they set in the arrival takes effect on this same frame.
        for (const auto watch : WatchersOf(function).Arriving) watch(function, arrival);
    }
    if (pools == 0 || arrival.Dropped) {
        if (!bad) CountLost(function, frame, LOSS::FILTERED);
        return;
    }

    const RSS_RESULT rss = HashOf(function, arrival);
    const REPORT report = Examine(function, arrival, rss);
    // A queue that is already chosen replaces the choice by pools. Any single bit will do, as its
    // number is then not used.
    if (arrival.Queue) pools = 1;  // one copy
    std::optional<uint32_t> first_queue;
    // Each round clears the lowest bit: pools 0b1010 give one copy for pool 1 and one for pool 3.
    for (; pools != 0; pools &= pools - 1) {
        uint32_t queue = arrival.Queue ? *arrival.Queue
                                       : QueueFor(function, arrival, std::countr_zero(pools), rss);
        if (!Works(function, LORVEX_MODEL_OFFLOAD::QUEUE_CHOICE)) queue ^= 1;
        const bool kept = !bad && Coalesce(function, queue, arrival, report);
        // A copy that was kept for joining counts as received now, though it reaches memory later.
        // A pool whose queue has no room does not stop the others.
        if ((!kept && !Deliver(function, queue, arrival, report)) || bad) continue;
        if (!first_queue) first_queue = queue;
        CountForVirtualFunction(function, queue, frame);
    }
    // However many pools took a copy, the port counts the frame once, for the first queue that
    // did. It is lost for want of a descriptor only if no queue took it.
    if (first_queue) {
        CountReceived(function, frame, *first_queue);
    } else if (!bad) {
        CountLost(function, frame, LOSS::NO_DESCRIPTOR);
    }
}

// The result is not used, since the segments were counted as received when Coalesce kept them. The
// headers are parsed anew from the joined bytes, as Deliver needs them to find the tag.
void DeliverJoined(FUNCTION& function, uint32_t queue, std::span<const uint8_t> frame,
                   const REPORT& report) {
    (void)Deliver(function, queue, {frame, MachineParseFrame(frame)}, report);
}

extern const TOPIC kReceiveTopic = {.Registers = kRegisters, .Create = Create, .Reset = Reset};
extern const TOPIC kReceiveFromV129Topic = {.Registers = kRegistersFromV129};

}  // namespace lorvex_model
