// The transmit rings: legacy, advanced and context descriptors, the offloads, head write-back.
// All that a tail write hands over has left when the write returns.
#include <algorithm>
#include <map>

#include "machine/models/lorvex/data_path.h"
#include "machine/models/lorvex/traffic_model.h"
#include "machine/parts/segmentation.h"
#include "machine/parts/wire.h"

namespace lorvex_model {
namespace {

// Runs the transmit rings of a port. A write to a tail, an enable or a send switch leads to
// RunQueue, which fetches descriptors, remembers the last context and gathers buffers through
// TakeData until one ends the packet. SendPacket then applies the offloads that the first
// descriptor asks for and hands the frame, or each segment, to Emit, which counts it, tells the
// departure watchers and sends it out or back into the port. A queue's state outlasts a run, so a
// packet may be spread over several tail writes.
constexpr uint32_t QUEUES = 0x6000;
constexpr uint32_t WRITE_BACK_ADDRESS = 0x38;
constexpr uint64_t WRITE_BACK_ENABLE = 1;
constexpr uint64_t WRITE_BACK_FLAGS = 3;

constexpr uint32_t MAC_CONTROL = 0x4240;
constexpr uint32_t PAD_SHORT_FRAMES = Bit(10);
constexpr uint32_t SHORTEST_FRAME = 60;

constexpr uint32_t DMA_CONTROL = 0x4A80;  // from the V129 on
constexpr uint32_t DMA_ENABLE = Bit(0);

constexpr uint32_t POOL_MODE = 0x8120;  // from the V129 on, like the pools that may send
constexpr uint32_t POOLS_ON = Bit(1);
constexpr uint32_t POOLS_THAT_SEND = 0x8110;

constexpr uint32_t BCN_CONTROL = 0x4A90;  // from the V129 on: a bit for each traffic class
constexpr uint32_t BCN_TAG = 0x8B00;
constexpr BITS BCN_ETHER_TYPE = {31, 16};

constexpr uint32_t SENT_BY_FUNCTION = 0x8300;
constexpr uint32_t BYTES_SENT_BY_FUNCTION = 0x8400;

// Of every descriptor.
constexpr BITS EXTENDED = {93, 93};
// Positions count through the descriptor's two 64-bit words: bits 87 to 84 are bits 23 to 20 of
// the second word.
constexpr BITS KIND = {87, 84};  // of an extended one
constexpr uint64_t KIND_CONTEXT = 2;
constexpr uint64_t KIND_DATA = 3;

// Of a data descriptor.
constexpr BITS LEGACY_TAG = {127, 112};
constexpr BITS PAYLOAD_LENGTH = {127, 110};
constexpr BITS IPSEC = {106, 106};
constexpr BITS TRANSPORT_CHECKSUM = {105, 105};
constexpr BITS IP_CHECKSUM = {104, 104};
constexpr BITS USES_CONTEXT = {103, 103};
constexpr BITS DONE = {96, 96};
constexpr BITS SEGMENT = {95, 95};
constexpr BITS INSERT_TAG = {94, 94};
constexpr BITS REPORT_STATUS = {91, 91};
constexpr BITS TUNNELLED_OF_V345A = {90, 90};
constexpr BITS INSERT_CHECK_SEQUENCE = {89, 89};
constexpr BITS END_OF_PACKET = {88, 88};
constexpr BITS TIME_STAMP = {83, 83};
constexpr BITS LINKSEC = {82, 82};
constexpr BITS TUNNELLED = {81, 81};  // V345 and V345X
constexpr BITS LENGTH = {79, 64};

// Of a context descriptor.
constexpr BITS SEGMENT_SIZE = {127, 112};
constexpr BITS TRANSPORT_HEADER_LENGTH = {111, 104};
constexpr BITS FCOE = {79, 79};
constexpr BITS TRANSPORT = {76, 75};
constexpr BITS IPV4 = {74, 74};
constexpr BITS TUNNEL_LENGTH = {63, 56};  // up to the inner IP header
constexpr BITS OUTER_IP_HEADER_LENGTH = {55, 48};
constexpr BITS IPSEC_ASSOCIATION = {39, 32};
constexpr BITS MAC_HEADER_LENGTH = {15, 9};
constexpr BITS IP_HEADER_LENGTH = {8, 0};

constexpr MACHINE_TRANSPORT kTransports[] = {MACHINE_TRANSPORT::UDP, MACHINE_TRANSPORT::TCP,
                                             MACHINE_TRANSPORT::SCTP, MACHINE_TRANSPORT::OTHER};
constexpr uint8_t kFcoeEndOfFrame[] = {0x42, 0, 0, 0};
constexpr size_t kLargestPacket = 256 * 1024;

// Context outlives the packet: it holds until another context descriptor comes, the head is
// written or the function is reset. The other fields belong to the packet under way.
struct QUEUE {
    uint64_t Context[2] = {};
    uint64_t First[2] = {};  // the packet's first descriptor, which says what is done to it
    bool Tunnelled = false;  // the offloads mean the inner headers
    std::vector<uint8_t> Packet;
};

struct TRANSMITTER {
    std::map<uint32_t, QUEUE> Queues;
    // Set by tests; Reset clears the queues and leaves this as it is.
    bool Held = false;
};

uint32_t QueueCount(const FUNCTION& function) { return TypeOf(function) == V128 ? 32 : 128; }

bool WantsIpSec(const QUEUE& queue) { return EXTENDED.Of(queue.First) && IPSEC.Of(queue.First); }

void Emit(FUNCTION& function, uint32_t number, const QUEUE& queue, std::vector<uint8_t>& bytes) {
    // IPsec goes before the padding and the check sequence, since both work on the protected
    // bytes. A frame that cannot be protected is dropped, and its descriptors are completed all
    // the same.
    if (WantsIpSec(queue) && !ProtectFrame(function, IPSEC_ASSOCIATION.Of(queue.Context), bytes))
        return;
    MACHINE_CHECKED_FRAME frame = {bytes, false};
    if (!INSERT_CHECK_SEQUENCE.Of(queue.First)) {
        // Here the packet brings its own check sequence: it is taken off for counting and
        // loopback, while the wire gets bytes as they are.
        frame = MachineTakeCheckSequence(bytes);
    } else if (bytes.size() < SHORTEST_FRAME && (Cell(function, MAC_CONTROL) & PAD_SHORT_FRAMES)) {
        bytes.resize(SHORTEST_FRAME);
        // The resize changes the length and may move the buffer, so frame.Bytes must be set again.
        frame.Bytes = bytes;
    }
    const bool looped = IsLooped(function);
    // Without a link the frame is gone, uncounted and unseen by the watchers; the ring still moves
    // on.
    if (!looped && LinkSpeed(function) == 0) return;

    CountSent(function, frame.Bytes, number);
    if (const auto vf = VirtualFunctionOf(function, number)) {
        ++Cell(function, SENT_BY_FUNCTION + 4 * *vf);
        const uint32_t low = BYTES_SENT_BY_FUNCTION + 8 * *vf;
        // frame.Bytes is without the check sequence, so a frame of 60 bytes counts as 64.
        AddToWideCounter(function, low, low + 4, frame.Bytes.size() + MACHINE_CHECK_SEQUENCE_BYTES);
    }
    const DEPARTURE departure = {frame.Bytes,
                                 EXTENDED.Of(queue.First) && TIME_STAMP.Of(queue.First),
                                 EXTENDED.Of(queue.First) && LINKSEC.Of(queue.First)};
    // Must come before ReceiveFrame: the LinkSec mark that a watcher sets here is taken when the
    // frame arrives.
    for (const auto watch : WatchersOf(function).Departing) watch(function, departure);

    if (looped) {
        if (MachinePassLoopback(function.Device, bytes))
            ReceiveFrame(function, frame.Bytes, frame.Damaged);
        return;
    }
    if (!INSERT_CHECK_SEQUENCE.Of(queue.First)) return MachineSendFrame(function.Device, bytes);
    MachineSendFrame(function.Device, MachineWithCheckSequence(bytes));
}

// The controller believes the context, not the packet.
MACHINE_HEADERS DescribedHeaders(const QUEUE& queue) {
    MACHINE_HEADERS headers;
    headers.Network = IPV4.Of(queue.Context) ? MACHINE_NETWORK::IPV4 : MACHINE_NETWORK::IPV6;
    if (TRANSPORT_CHECKSUM.Of(queue.First)) {
        headers.Transport = kTransports[TRANSPORT.Of(queue.Context)];
    }
    headers.NetworkAt = MAC_HEADER_LENGTH.Of(queue.Context);
    if (queue.Tunnelled) {
        headers.NetworkAt +=
            OUTER_IP_HEADER_LENGTH.Of(queue.Context) + TUNNEL_LENGTH.Of(queue.Context);
    }
    headers.TransportAt = headers.NetworkAt + IP_HEADER_LENGTH.Of(queue.Context);
    return headers;
}

void PutChecksums(FUNCTION& function, const QUEUE& queue, std::vector<uint8_t>& frame) {
    MACHINE_HEADERS headers = DescribedHeaders(queue);
    // Padding behind the IP packet is no part of it.
    const MACHINE_HEADERS found = ParseFrame(function, frame);
    // The parsed end counts if the parser found the very header that the context describes.
    // Otherwise, as with an inner header that it did not reach, the sum runs to the end of the
    // frame.
    const bool agree = found.Network == headers.Network && found.NetworkAt == headers.NetworkAt;
    headers.End = agree ? found.End : frame.size();
    // A context whose headers do not fit leaves the frame's checksums as they are.
    if (!MachineHeadersFit(headers)) return;
    if (IP_CHECKSUM.Of(queue.First)) MachinePutIpChecksum(frame, headers);
    MachinePutTransportChecksum(frame, headers);
    // With a tunnel, headers describes the inner IP header, so the one that the parser found is
    // summed separately.
    if (queue.Tunnelled) MachinePutIpChecksum(frame, found);
}

// The CRC of the Fibre Channel frame behind the MAC header, then the end-of-frame word. Here the
// header's length does not count a tag in the frame.
void AppendFcoeTrailer(FUNCTION& function, QUEUE& queue) {
    // With 14 in the context, the Fibre Channel frame of a tagged packet starts at 18.
    const size_t start = MAC_HEADER_LENGTH.Of(queue.Context) +
                         (MachineParseFrame(queue.Packet).Tagged ? MACHINE_VLAN_TAG_BYTES : 0);
    if (start > queue.Packet.size() || !Works(function, LORVEX_MODEL_OFFLOAD::FCOE_CRC)) return;
    const auto checked =
        MachineWithCheckSequence(std::span(queue.Packet).subspan(start),
                                 !Works(function, LORVEX_MODEL_OFFLOAD::FCOE_CRC_VALUE));
    queue.Packet.insert(queue.Packet.end(), checked.end() - MACHINE_CHECK_SEQUENCE_BYTES,
                        checked.end());
    for (const uint8_t byte : kFcoeEndOfFrame) queue.Packet.push_back(byte);
}

void SendSegments(FUNCTION& function, uint32_t number, const QUEUE& queue) {
    MACHINE_SEGMENTATION how = {.Headers = DescribedHeaders(queue)};
    how.PayloadAt = how.Headers.TransportAt + TRANSPORT_HEADER_LENGTH.Of(queue.Context);
    // The lengths must add up exactly: headers of 54 bytes and a payload of 2960 need a packet of
    // 3014, else nothing is sent. A segment size of 1460 then makes three segments, the last with
    // 40 bytes.
    if (how.PayloadAt + PAYLOAD_LENGTH.Of(queue.First) != queue.Packet.size()) return;
    how.SegmentSize = SEGMENT_SIZE.Of(queue.Context);
    how.HasIpSec = WantsIpSec(queue);
    for (std::vector<uint8_t>& segment : MachineSegment(queue.Packet, how)) {
        // Checksums go in after the split, since each segment has its own length and payload. Emit
        // too runs for each segment, so counters and watchers see segments and not the whole
        // packet.
        PutChecksums(function, queue, segment);
        Emit(function, number, queue, segment);
    }
}

// Behind the VLAN tag: the EtherType, 0 and the complement of the queue's number.
void InsertCongestionTag(FUNCTION& function, uint32_t number, std::vector<uint8_t>& packet) {
    const uint32_t classes = Cell(function, BCN_CONTROL) & 0xFF;
    if (TypeOf(function) == V128 || classes == 0) return;
    const MACHINE_HEADERS headers = MachineParseFrame(packet);
    // The priority picks the bit: tag 0x6005 has priority 3 and needs 0x08 in classes.
    if (!headers.Tagged || !(classes & Bit(headers.Tag >> 13))) return;
    const uint32_t type = BCN_ETHER_TYPE.Of(Cell(function, BCN_TAG).load());
    // Goes in at byte 16, behind the MAC addresses and the tag. Queue 5 gives 0xFA as the last
    // byte.
    packet.insert(packet.begin() + MACHINE_ETHER_TYPE_OFFSET + MACHINE_VLAN_TAG_BYTES,
                  {static_cast<uint8_t>(type >> 8), static_cast<uint8_t>(type), 0,
                   static_cast<uint8_t>(~number)});
}

void SendPacket(FUNCTION& function, uint32_t number, QUEUE& queue) {
    const uint32_t type = TypeOf(function);
    // Set for each packet before the offloads, since DescribedHeaders and PutChecksums depend on
    // it; the V345A has the bit in another place.
    queue.Tunnelled =
        type >= V345 && (type == V345A ? TUNNELLED_OF_V345A : TUNNELLED).Of(queue.First);
    if (!EXTENDED.Of(queue.First)) {
        if (INSERT_TAG.Of(queue.First) && queue.Packet.size() >= MACHINE_ETHER_TYPE_OFFSET) {
            queue.Packet = MachineWithTag(queue.Packet, LEGACY_TAG.Of(queue.First));
        }
    } else if (SEGMENT.Of(queue.First)) {
        return SendSegments(function, number, queue);
    } else if (USES_CONTEXT.Of(queue.First) && FCOE.Of(queue.Context)) {
        AppendFcoeTrailer(function, queue);
    } else if (IP_CHECKSUM.Of(queue.First) || TRANSPORT_CHECKSUM.Of(queue.First)) {
        PutChecksums(function, queue, queue.Packet);
    }
    InsertCongestionTag(function, number, queue.Packet);
    Emit(function, number, queue, queue.Packet);
}

// False: the buffer cannot be read, and the queue hangs.
bool TakeData(FUNCTION& function, uint32_t number, QUEUE& queue, const uint64_t* words) {
    const size_t had = queue.Packet.size();
    const size_t length = LENGTH.Of(words);
    // Later descriptors of the packet add data and do not change what is done to it. After a first
    // buffer of no bytes had is still 0, so the next descriptor takes over.
    if (had == 0) std::copy_n(words, 2, queue.First);
    if (had + length > kLargestPacket) return false;
    queue.Packet.resize(had + length);
    if (length != 0 && !MachineDmaRead(function.Device, words[0], &queue.Packet[had], length)) {
        // Cuts off the part that was not read, so that a retry of the same descriptor does not add
        // its buffer twice.
        queue.Packet.resize(had);
        return false;
    }
    if (!END_OF_PACKET.Of(words)) return true;
    if (!queue.Packet.empty()) SendPacket(function, number, queue);
    queue.Packet.clear();
    return true;
}

bool MayPoolSend(FUNCTION& function, uint32_t queue) {
    if (!(Cell(function, POOL_MODE) & POOLS_ON)) return true;
    const auto pool = VirtualFunctionOf(function, queue);
    // A queue that belongs to no pool is not held back. Pool 40 is bit 8 of the second register.
    return !pool || (Pair(function, POOLS_THAT_SEND) >> *pool & 1);
}

bool MaySend(FUNCTION& function, uint32_t number) {
    if (!(Cell(function, QUEUES + QUEUE_STRIDE * number + QUEUE_CONTROL) & QUEUE_ENABLE))
        return false;
    if (TypeOf(function) != V128 &&
        (!(Cell(function, DMA_CONTROL) & DMA_ENABLE) || !MayPoolSend(function, number))) {
        return false;
    }
    return MayReachMemory(function) && !function.State.Of<TRANSMITTER>().Held;
}

void RunQueue(FUNCTION& function, uint32_t number) {
    if (!MaySend(function, number)) return;
    const uint32_t registers = QUEUES + QUEUE_STRIDE * number;
    MACHINE_RING ring = RingAt(function, registers);
    // Leaves an idle ring alone: no state is made for it, and no head is written back.
    if (MachineRingOwned(ring) == 0) return;
    QUEUE& queue = function.State.Of<TRANSMITTER>().Queues[number];
    const uint64_t inversion = InversionOf(function);

    for (uint64_t words[2]; MachineRingFetch(ring, 0, words); MachineRingAdvance(&ring)) {
        // The ring holds its words in this form, so the same mask is applied again before the
        // status goes back.
        for (uint64_t& word : words) word ^= inversion;
        // Extended descriptors other than data are passed over with no status written, even if
        // they ask for one; a context is copied first.
        if (EXTENDED.Of(words) && KIND.Of(words) != KIND_DATA) {
            if (KIND.Of(words) == KIND_CONTEXT) std::copy_n(words, 2, queue.Context);
            continue;
        }
        // Leaves before the advance: the head stays on the descriptor that failed, and a later run
        // tries it again.
        if (!TakeData(function, number, queue, words)) break;
        if (!REPORT_STATUS.Of(words)) continue;
        // Bit 96 is bit 32 of the second word, so that word alone is written back.
        DONE.Add(words, 1);
        const uint64_t status[] = {words[1] ^ inversion};
        MachineRingWriteBack(ring, 0, status, 1);
    }

    Cell(function, registers + RING_HEAD) = ring.Head;
    const uint64_t address = Pair(function, registers + WRITE_BACK_ADDRESS);
    // One write serves the whole run, and it is made even when the loop stopped early. 0x1001
    // means enabled, at address 0x1000.
    if (address & WRITE_BACK_ENABLE) {
        MachineDmaWrite(function.Device, address & ~WRITE_BACK_FLAGS, &ring.Head, sizeof ring.Head);
    }
}

void RunAllQueues(FUNCTION& function) {
    for (uint32_t number = 0; number < QueueCount(function); number++) RunQueue(function, number);
}

uint32_t QueueAt(uint32_t offset) { return (offset - QUEUES) / QUEUE_STRIDE; }

void WriteAndRun(FUNCTION& function, uint32_t offset, uint32_t value) {
    Store(function, offset, value);
    // The control register comes here too, so enabling a queue sends what its tail has already
    // handed over.
    RunQueue(function, QueueAt(offset));
}

// A ring that starts anew has no packet under way.
void WriteHead(FUNCTION& function, uint32_t offset, uint32_t value) {
    Store(function, offset, value);
    // Drops the remembered context along with the gathered bytes, so software must send a context
    // again before it uses one.
    function.State.Of<TRANSMITTER>().Queues.erase(QueueAt(offset));
}

void WriteAndRunAll(FUNCTION& function, uint32_t offset, uint32_t value) {
    Store(function, offset, value);
    RunAllQueues(function);
}

void Reset(FUNCTION& function, RESET kind) { function.State.Of<TRANSMITTER>().Queues.clear(); }

constexpr REGISTER OfQueues(uint32_t within, uint32_t count, decltype(REGISTER::Write) write) {
    return {.Offset = QUEUES + within, .Count = count, .Stride = QUEUE_STRIDE, .Write = write};
}

constexpr REGISTER kRegistersOfV128[] = {
    OfQueues(RING_HEAD, 32, WriteHead),
    OfQueues(RING_TAIL, 32, WriteAndRun),
    OfQueues(QUEUE_CONTROL, 32, WriteAndRun),
};

constexpr REGISTER kRegistersFromV129[] = {
    OfQueues(RING_HEAD, 128, WriteHead),
    OfQueues(RING_TAIL, 128, WriteAndRun),
    OfQueues(QUEUE_CONTROL, 128, WriteAndRun),
    {.Offset = DMA_CONTROL, .Write = WriteAndRunAll},
    {.Offset = POOLS_THAT_SEND, .Count = 2, .Write = WriteAndRunAll},
    {.Offset = POOL_MODE, .Write = WriteAndRunAll},
};

}  // namespace

extern const TOPIC kTransmitOfV128Topic = {.Registers = kRegistersOfV128, .Reset = Reset};
extern const TOPIC kTransmitFromV129Topic = {.Registers = kRegistersFromV129, .Reset = Reset};

}  // namespace lorvex_model

using namespace lorvex_model;

void LorvexModelHoldTransmit(MACHINE_DEVICE* device, bool held) {
    const ENTRY entry(device);
    // Must precede the run: with held true MaySend refuses each queue, and with false the waiting
    // descriptors are worked off before this returns.
    entry.Function.State.Of<TRANSMITTER>().Held = held;
    RunAllQueues(entry.Function);
}
