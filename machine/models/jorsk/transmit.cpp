// The transmit queues, in pull and in push mode. A frame is sent, and in the switch loopback
// received, before the write that hands it over returns.
#include <utility>

#include "machine/models/jorsk/controller.h"
#include "machine/parts/segmentation.h"
#include "machine/parts/wire.h"

namespace jorsk_model {
namespace {

// Takes descriptors from a queue's ring, or from its push window, and turns them into frames.
// Writes to the tail, the control register or a pushed descriptor's last word all lead to Run,
// which gives descriptors to Work one by one. Work gathers their bytes in the queue's Packet until
// a last descriptor; SendPacket then strips the tag and segments, and SendFrame fills in
// checksums, counts and loops back. Ring positions live in the register cells, while half-gathered
// packets, pushed descriptors and the head's address live in TRANSMITTER.
constexpr uint32_t CONTROL_PUSH = Bit(28);
constexpr uint32_t CONTROL_ENABLE = Bit(14);
constexpr uint32_t PACKETS_SENT = Word(9);
constexpr uint32_t BYTES_SENT = Word(10);
constexpr uint32_t SOURCE_PORT = Word(13);

constexpr uint32_t PUSH_WINDOWS = Word(0x4'0000);
constexpr uint32_t PUSH_DESCRIPTORS = 256;  // of each queue

constexpr uint32_t DESCRIPTOR_BYTES = 16;
// Bit positions run through both 64-bit words of a descriptor, so those from 64 on lie in the
// second word. The first word is the address of the data.
constexpr BITS DESCRIPTOR_DONE = {127, 127};
constexpr BITS DESCRIPTOR_LAST = {126, 126};
constexpr BITS DESCRIPTOR_FABRIC_TAG = {124, 124};
constexpr BITS DESCRIPTOR_SEGMENT = {123, 123};
constexpr BITS DESCRIPTOR_CHECKSUMS = {122, 122};
constexpr BITS DESCRIPTOR_HEADER_BYTES = {119, 112};
constexpr BITS DESCRIPTOR_SEGMENT_SIZE = {111, 96};
constexpr BITS DESCRIPTOR_VLAN = {95, 80};
constexpr BITS DESCRIPTOR_LENGTH = {79, 64};

constexpr uint32_t FABRIC_TAG_BYTES = 8;

struct PUSHED {
    uint32_t Index;
    uint64_t Words[2];
};

struct QUEUE {
    std::vector<uint8_t> Packet;  // what its earlier descriptors held
    std::vector<PUSHED> Pushed;   // waiting for the transmit unit
    // Zero means that the head is not written to memory. Forget leaves it alone.
    uint64_t HeadAddress = 0;
};

struct TRANSMITTER {
    QUEUE Queues[QUEUES];
};

uint32_t OffsetOf(uint32_t number) { return TRANSMIT_QUEUES + number * QUEUE_STRIDE; }
QUEUE& StateOf(FUNCTION& function, uint32_t number) {
    return function.State.Of<TRANSMITTER>().Queues[number];
}

void SendFrame(FUNCTION& function, uint32_t queue, const uint64_t* descriptor,
               std::vector<uint8_t> frame) {
    // This runs once for each segment, so the headers are parsed anew and the checksums match the
    // segment, not the packet it was cut from.
    if (DESCRIPTOR_CHECKSUMS.Of(descriptor)) {
        const MACHINE_HEADERS headers = MachineParseFrame(frame);
        MachinePutIpChecksum(frame, headers);
        MachinePutTransportChecksum(frame, headers);
    }
    // Frames count as sent whether or not loopback is on, so this comes before the loopback
    // checks.
    CountFrame(function, queue + PACKETS_SENT, queue + BYTES_SENT, frame.size());
    if ((Cell(function, EXTENDED_CONTROL) & EXTENDED_CONTROL_LOOPBACK) == 0) return;
    if (!MachinePassLoopback(function.Device, frame)) return;
    Receive(function, Cell(function, queue + SOURCE_PORT),
            static_cast<uint16_t>(DESCRIPTOR_VLAN.Of(descriptor)), frame);
}

// The last descriptor of a packet says what is done with it.
void SendPacket(FUNCTION& function, uint32_t queue, const uint64_t* descriptor,
                std::vector<uint8_t> packet) {
    // The size check covers the tag and an Ethernet header together, so the erase stays inside the
    // packet and a header is left to parse. A shorter packet is dropped uncounted, yet Work still
    // marks its descriptor done.
    const uint32_t tag = DESCRIPTOR_FABRIC_TAG.Of(descriptor) ? FABRIC_TAG_BYTES : 0;
    if (packet.size() < tag + MACHINE_ETHERNET_HEADER_BYTES) return;
    packet.erase(packet.begin(), packet.begin() + tag);
    if (!DESCRIPTOR_SEGMENT.Of(descriptor)) {
        return SendFrame(function, queue, descriptor, std::move(packet));
    }
    // The tag is already gone, so the descriptor's header length counts from the Ethernet header.
    const MACHINE_SEGMENTATION how = {
        .Headers = MachineParseFrame(packet),
        .PayloadAt = static_cast<uint32_t>(DESCRIPTOR_HEADER_BYTES.Of(descriptor)),
        .SegmentSize = static_cast<uint32_t>(DESCRIPTOR_SEGMENT_SIZE.Of(descriptor)),
    };
    for (std::vector<uint8_t>& segment : MachineSegment(packet, how)) {
        SendFrame(function, queue, descriptor, std::move(segment));
    }
}

// Sends the descriptor and marks it done in the ring. False: a DMA failed, and the queue hangs.
bool Work(FUNCTION& function, uint32_t number, const MACHINE_RING& ring, uint32_t index,
          uint64_t* descriptor) {
    // A reference into the queue's state: a packet may begin in one run of the queue and end in a
    // later one.
    std::vector<uint8_t>& packet = StateOf(function, number).Packet;
    const size_t before = packet.size();
    const size_t length = DESCRIPTOR_LENGTH.Of(descriptor);
    packet.resize(before + length);
    // An empty descriptor adds no bytes, and `before` would then be no valid index. A failed read
    // drops what earlier descriptors gathered and leaves this one unmarked.
    if (length != 0 && !MachineDmaRead(function.Device, descriptor[0], &packet[before], length)) {
        packet.clear();
        return false;
    }
    if (DESCRIPTOR_LAST.Of(descriptor)) {
        // The exchange leaves an empty packet behind for the next descriptor to start from.
        SendPacket(function, OffsetOf(number), descriptor, std::exchange(packet, {}));
    }
    DESCRIPTOR_DONE.Add(descriptor, 1);
    // The done bit is in the second word, so that word alone goes back: for index 3 it lands at
    // Base + 3 * 16 + 8 = Base + 56. A pushed descriptor is marked in the ring in the same way.
    const uint64_t address = ring.Base + uint64_t{index} * DESCRIPTOR_BYTES + sizeof(uint64_t);
    return MachineDmaWrite(function.Device, address, &descriptor[1], sizeof(uint64_t));
}

// Needs both the queue's own enable and the transmit DMA of the whole function. While either is
// off nothing is consumed, and pushed descriptors wait for a later run.
void Run(FUNCTION& function, uint32_t number) {
    const uint32_t queue = OffsetOf(number);
    const uint32_t control = Cell(function, queue + QUEUE_CONTROL);
    if (!(control & CONTROL_ENABLE) || !(Cell(function, DMA_CONTROL) & DMA_CONTROL_TRANSMIT))
        return;
    QUEUE& state = StateOf(function, number);
    MACHINE_RING ring = RingOf(function, queue, DESCRIPTOR_BYTES);
    if (control & CONTROL_PUSH) {
        for (PUSHED& pushed : state.Pushed) {
            // An index that the ring does not have is skipped, as it has no place for the done
            // mark.
            if (pushed.Index < ring.Count) Work(function, number, ring, pushed.Index, pushed.Words);
        }
        return state.Pushed.clear();
    }
    uint64_t descriptor[2];
    // Stops when there is nothing to fetch or when Work fails. After a failure the head stays on
    // that descriptor.
    while (MachineRingFetch(ring, 0, descriptor) &&
           Work(function, number, ring, ring.Head, descriptor)) {
        MachineRingAdvance(&ring);
        // `ring` is a copy, so the new head must go back to its cell for the next run to go on
        // from there.
        Cell(function, queue + QUEUE_HEAD) = ring.Head;
        if (state.HeadAddress == 0) continue;
        MachineDmaWrite(function.Device, state.HeadAddress, &ring.Head, sizeof ring.Head);
    }
}

void WriteTail(FUNCTION& function, uint32_t offset, uint32_t value) {
    Store(function, offset, value);
    Run(function, (offset - TRANSMIT_QUEUES) / QUEUE_STRIDE);
}

void Forget(QUEUE& state) {
    state.Packet.clear();
    state.Pushed.clear();
}

void WriteControl(FUNCTION& function, uint32_t offset, uint32_t value) {
    const uint32_t number = (offset - TRANSMIT_QUEUES) / QUEUE_STRIDE;
    // The mode does not change under a running queue.
    const uint32_t before = Cell(function, offset);
    // The old mode wins only if the queue was on and stays on. To change it, switch the queue off
    // first, which also forgets what was pushed.
    if (before & value & CONTROL_ENABLE) value = (value & ~CONTROL_PUSH) | (before & CONTROL_PUSH);
    Store(function, offset, value);
    if ((value & CONTROL_ENABLE) == 0) Forget(StateOf(function, number));
    // The tail may have moved while the queue was off; this run picks up that work.
    Run(function, number);
}

// A push is complete with its fourth word, so the other three must be written before it. Slot 259
// of the windows, for example, is queue 1 (259 / 256) and ring index 3 (259 % 256).
void WriteLastPushedWord(FUNCTION& function, uint32_t offset, uint32_t value) {
    const uint32_t slot = (offset - PUSH_WINDOWS) / DESCRIPTOR_BYTES;
    const uint32_t number = slot / PUSH_DESCRIPTORS;
    const uint32_t control = Cell(function, OffsetOf(number) + QUEUE_CONTROL);
    if (!(control & CONTROL_ENABLE) || !(control & CONTROL_PUSH)) return;
    // The earlier words are still in their cells, word 0 three words before this one. The fourth
    // comes straight from the write.
    const auto word = [&](uint32_t n) -> uint64_t { return Cell(function, offset - Word(3 - n)); };
    StateOf(function, number)
        .Pushed.push_back(
            {slot % PUSH_DESCRIPTORS, {word(1) << 32 | word(0), uint64_t{value} << 32 | word(2)}});
    Run(function, number);
}

constexpr REGISTER kRegisters[] = {
    KeptOfEachQueue(TRANSMIT_QUEUES + QUEUE_BASE_LOW, QUEUE_BASE_LOW_BITS),
    KeptOfEachQueue(TRANSMIT_QUEUES + QUEUE_BYTES, QUEUE_BYTES_BITS),
    KeptOfEachQueue(TRANSMIT_QUEUES + SOURCE_PORT, QUEUE_PORT_BITS),
    {.Offset = TRANSMIT_QUEUES + QUEUE_TAIL,
     .Count = QUEUES,
     .Stride = QUEUE_STRIDE,
     .Write = WriteTail},
    {.Offset = TRANSMIT_QUEUES + QUEUE_CONTROL,
     .Count = QUEUES,
     .Stride = QUEUE_STRIDE,
     .Write = WriteControl},
    {.Offset = PUSH_WINDOWS + Word(3),
     .Count = QUEUES * PUSH_DESCRIPTORS,
     .Stride = DESCRIPTOR_BYTES,
     .Write = WriteLastPushedWord},
};

// The base and size of a ring are not cleared here, nor is the address for the head.
void Reset(FUNCTION& function, RESET kind) {
    for (uint32_t number = 0; number < QUEUES; number++) {
        Forget(StateOf(function, number));
        for (const uint32_t reg : {QUEUE_HEAD, QUEUE_TAIL, QUEUE_CONTROL, SOURCE_PORT}) {
            Cell(function, OffsetOf(number) + reg) = 0;
        }
    }
}

}  // namespace

extern const TOPIC kTransmitTopic = {.Registers = kRegisters, .Reset = Reset};

// A snapshot of the registers: advancing it changes no cell. The count rounds down, so a rest too
// small for a descriptor is not used.
MACHINE_RING RingOf(FUNCTION& function, uint32_t queue, uint32_t descriptor_bytes) {
    const uint64_t high = Cell(function, queue + QUEUE_BASE_HIGH);
    return {.Device = function.Device,
            .Base = high << 32 | Cell(function, queue + QUEUE_BASE_LOW),
            .Count = Cell(function, queue + QUEUE_BYTES) / descriptor_bytes,
            .DescriptorBytes = descriptor_bytes,
            .Head = Cell(function, queue + QUEUE_HEAD),
            .Tail = Cell(function, queue + QUEUE_TAIL)};
}

void CountFrame(FUNCTION& function, uint32_t packets, uint32_t bytes, size_t length) {
    Cell(function, packets)++;
    const auto added = static_cast<uint32_t>(length);
    // A sum below what was added has wrapped: 0xFFFFFFF0 + 0x20 gives 0x10, which is less than
    // 0x20. The carry then goes to the next word, of which 16 bits count.
    if ((Cell(function, bytes) += added) >= added) return;
    Cell(function, bytes + Word(1)) = BITS{15, 0}.Of(Cell(function, bytes + Word(1)) + 1);
}

// Run returns at once for a queue that is off, so no queue needs a check here.
void ResumeTransmit(FUNCTION& function) {
    for (uint32_t number = 0; number < QUEUES; number++) Run(function, number);
}

}  // namespace jorsk_model

// The queue must be below QUEUES. An address of zero ends the writing of the head.
void JorskModelWritesHeadTo(MACHINE_DEVICE* device, uint32_t queue, uint64_t address) {
    const kit::ENTRY entry(device);
    jorsk_model::StateOf(entry.Function, queue).HeadAddress = address;
}
