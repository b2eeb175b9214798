// The queue objects: control commands, packets, their completions and events, and the counters.
// Everything that a doorbell sets off stands in memory when its write returns.
#include <deque>
#include <optional>

#include "machine/models/moxel/controller.h"
#include "machine/parts/frame.h"
#include "machine/parts/wire.h"

namespace moxel_model {
namespace {

// Example: three new entries on the send ring of queue pair 1 are announced with 3 << 24 | 1 << 23
// | 1 = 0x03800001.
constexpr uint32_t DOORBELL = 0x40;
constexpr BITS DOORBELL_COUNT = {31, 24};
constexpr uint32_t DOORBELL_SEND = Bit(23);
constexpr BITS DOORBELL_QP = {17, 0};
constexpr uint32_t ACKNOWLEDGE = 0x44;

// These lie 8 bytes apart for the ports.
constexpr uint32_t CONTROL_LOW = INDIRECT + 0x00;
constexpr uint32_t CONTROL_HIGH = INDIRECT + 0x04;
constexpr uint32_t READY = INDIRECT + 0x40;
constexpr uint32_t CONTROL_STRIDE = 8;

// These lie PORT_STRIDE apart.
constexpr uint32_t TRANSMIT_ON = INDIRECT + 0x2000;
constexpr uint32_t RECEIVE_ON = INDIRECT + 0x200C;
constexpr uint32_t COUNTERS = INDIRECT + 0x2100;
// 35 registers reach from 0x2100 to 0x2188 and so take in the four pairs below.
constexpr uint32_t COUNTER_COUNT = 35;
constexpr uint32_t BYTES_SENT = INDIRECT + 0x2100;  // each with its high half behind it
constexpr uint32_t FRAMES_SENT = INDIRECT + 0x2108;
constexpr uint32_t BYTES_RECEIVED = INDIRECT + 0x213C;
constexpr uint32_t FRAMES_RECEIVED = INDIRECT + 0x2144;

constexpr uint32_t ADDRESS_LOW = INDIRECT + 0x6200;
constexpr uint32_t ADDRESS_HIGH = INDIRECT + 0x6204;
constexpr uint32_t ADDRESS_VALID = Bit(20);

constexpr uint32_t RING_ENTRIES = 32;
constexpr uint32_t EVENT_ENTRIES = 32;
constexpr uint64_t EVENT_VALID = 1ull << 63;
constexpr uint32_t COMPLETION_VALID = Bit(31);
constexpr uint32_t COMPLETION_TRANSMIT = Bit(24);
constexpr uint32_t COMPLETION_ERROR = Bit(16);
constexpr uint32_t COMPLETION_CONTROL = Bit(8);

// Fields of the entries of all rings.
struct ENTRY_WORDS {
    uint64_t Words[8];
};
// Bits are counted through the whole entry from bit 0 of its first word, so {255, 192} is all of
// Words[3] and {319, 256} all of Words[4].
constexpr BITS CONTROL_OPCODE = {5, 0};
constexpr BITS CONTROL_EVENT_QUEUE = {13, 8};
constexpr BITS CONTROL_ENTRIES = {31, 16};
constexpr BITS CONTROL_ID = {47, 32};
constexpr BITS CONTROL_SECOND_ID = {63, 48};
constexpr BITS CONTROL_CONTEXT = {127, 64};
constexpr BITS CONTROL_ADDRESS = {255, 192};
constexpr BITS CONTROL_TAG = {319, 256};
constexpr BITS SEND_COMPLETION = {31, 31};
constexpr BITS SEND_LENGTH = {63, 32};
constexpr BITS SEND_FRAGMENT = {127, 112};
constexpr BITS SEND_ADDRESS = {255, 192};
constexpr BITS RECEIVE_LENGTH = {31, 0};
constexpr BITS RECEIVE_ADDRESS = {127, 64};

constexpr uint32_t CREATE_QP = 0;
constexpr uint32_t DESTROY_QP = 2;
constexpr uint32_t CREATE_CQ = 3;
constexpr uint32_t DESTROY_CQ = 5;
constexpr uint32_t CREATE_EVENT_QUEUE = 22;
constexpr uint32_t DESTROY_EVENT_QUEUE = 24;

// Beyond this number further events are dropped; their completions are written all the same.
constexpr size_t kMostWaitingEvents = 66;

// A ring of 64-byte entries that the host fills. Head is the next entry to fetch, and Announced
// counts those that a doorbell has named and Fetch has not taken yet.
struct WORK_RING {
    uint64_t Base = 0;
    uint32_t Head = 0;
    uint32_t Announced = 0;
};

// Tag is what the host gave at creation, and comes back in the events of this queue. Next is the
// slot for the next completion and wraps at Entries.
struct COMPLETION_QUEUE {
    uint32_t Id;
    uint64_t Base;
    uint32_t Entries;
    uint64_t Tag;
    uint32_t Next = 0;
};

// A ring of 8-byte entries in the host's memory, with Next as the slot to fill, and behind it the
// events that have found no free slot so far.
struct EVENT_QUEUE {
    uint64_t Base = 0;
    uint32_t Next = 0;
    std::deque<uint64_t> Waiting = {};
};

// Both rings share one id; the send bit of the doorbell tells them apart.
struct PACKET_QP {
    uint32_t Id;
    WORK_RING Send;
    WORK_RING Receive;
};

// An empty member is an object that does not exist. PacketCq can be made only after Events, and
// Packets only after PacketCq. While Packets exists neither completion queue can be destroyed, and
// CompletePacket relies on that when it dereferences PacketCq without a check.
struct QUEUES {
    std::optional<WORK_RING> Control;
    std::optional<COMPLETION_QUEUE> ControlCq;
    std::optional<EVENT_QUEUE> Events;
    std::optional<COMPLETION_QUEUE> PacketCq;
    std::optional<PACKET_QP> Packets;
};

QUEUES& QueuesOf(FUNCTION& function) { return function.State.Of<QUEUES>(); }

std::atomic<uint32_t>& PortCell(FUNCTION& function, uint32_t offset) {
    return Cell(function, offset + PORT_STRIDE * function.Port);
}

void Count(FUNCTION& function, uint32_t counter, uint32_t amount) {
    // A sum smaller than what was added means that the low half wrapped. 0xFFFFFFF0 + 0x20 leaves
    // 0x10, which is less than 0x20, so the high half 4 bytes on goes up by one.
    if ((PortCell(function, counter) += amount) < amount) PortCell(function, counter + 4)++;
}

std::optional<ENTRY_WORDS> Fetch(FUNCTION& function, WORK_RING& ring) {
    ENTRY_WORDS entry;
    // The ring moves on only after the read has succeeded. An entry that could not be read stays
    // announced and is tried again on the next occasion.
    if (ring.Announced == 0 ||
        !MachineDmaRead(function.Device, ring.Base + ring.Head * sizeof entry, &entry,
                        sizeof entry)) {
        return {};
    }
    ring.Announced--;
    ring.Head = (ring.Head + 1) % RING_ENTRIES;
    return entry;
}

// ---- Completions and events

void DeliverEvents(FUNCTION& function) {
    std::optional<EVENT_QUEUE>& events = QueuesOf(function).Events;
    while (events && !events->Waiting.empty()) {
        const uint64_t address = events->Base + events->Next * sizeof(uint64_t);
        uint64_t entry = 0;
        if (!MachineDmaRead(function.Device, address, &entry, sizeof entry)) return;
        // The host has not yet cleared this slot, so the ring is full. The events keep waiting in
        // order until the next completion or a write to ACKNOWLEDGE comes back here.
        if ((entry & EVENT_VALID) != 0) return;
        // The valid bit goes on top of the tag. The host clears it to hand the slot back.
        entry = EVENT_VALID | events->Waiting.front();
        MachineDmaWrite(function.Device, address, &entry, sizeof entry);
        events->Waiting.pop_front();
        events->Next = (events->Next + 1) % EVENT_ENTRIES;
    }
}

void Complete(FUNCTION& function, COMPLETION_QUEUE& cq, std::span<const uint64_t> entry,
              bool with_event) {
    // The size of the entry is also the distance between slots: 32 bytes for control completions,
    // 16 for packets. The completion is written before its event, so a host that sees the event
    // finds it in place.
    MachineDmaWrite(function.Device, cq.Base + cq.Next * entry.size_bytes(), entry.data(),
                    entry.size_bytes());
    cq.Next = (cq.Next + 1) % cq.Entries;
    std::optional<EVENT_QUEUE>& events = QueuesOf(function).Events;
    // Without an event queue the completion stands in memory for a host that polls.
    if (!with_event || !events) return;
    if (events->Waiting.size() < kMostWaitingEvents) events->Waiting.push_back(cq.Tag);
    DeliverEvents(function);
}

void CompletePacket(FUNCTION& function, uint32_t state) {
    // The state fills the upper half of the second word. A received frame of 60 bytes gives
    // 0x8000003C there.
    const uint64_t entry[] = {0, uint64_t{COMPLETION_VALID | state} << 32};
    Complete(function, *QueuesOf(function).PacketCq, entry, true);
}

// ---- Control commands; each answers whether it was carried out

bool CreateCq(FUNCTION& function, const uint64_t* command) {
    QUEUES& queues = QueuesOf(function);
    const COMPLETION_QUEUE cq = {
        static_cast<uint32_t>(CONTROL_ID.Of(command)), CONTROL_ADDRESS.Of(command),
        static_cast<uint32_t>(CONTROL_ENTRIES.Of(command)), CONTROL_TAG.Of(command)};
    // Entries is the divisor in Complete when the slot wraps, so it must not be zero.
    if (cq.Entries == 0 || CONTROL_SECOND_ID.Of(command) != function.Port) return false;
    // The id that equals the port number stands for the control completion queue. It needs no
    // event queue, so it can come first and then report the creation of the event queue.
    if (cq.Id == function.Port) {
        if (queues.ControlCq) return false;
        queues.ControlCq = cq;
        return true;
    }
    if (queues.PacketCq || !queues.Events) return false;
    queues.PacketCq = cq;
    return true;
}

bool DestroyCq(FUNCTION& function, uint64_t id) {
    QUEUES& queues = QueuesOf(function);
    std::optional<COMPLETION_QUEUE>& cq = id == function.Port ? queues.ControlCq : queues.PacketCq;
    // The id is compared again because any id other than the port's leads to PacketCq.
    if (!cq || cq->Id != id || queues.Packets) return false;
    cq.reset();
    return true;
}

bool CreateQp(FUNCTION& function, const uint64_t* command) {
    QUEUES& queues = QueuesOf(function);
    const auto id = static_cast<uint32_t>(CONTROL_ID.Of(command));
    uint64_t context[3];
    // The queue pair must carry the id of the packet completion queue. The first word of its
    // context holds the port from bit 12 on: port 2 expects 0x2500. The other two words are the
    // bases of the send and the receive ring.
    if (queues.Packets || !queues.PacketCq || queues.PacketCq->Id != id ||
        !MachineDmaRead(function.Device, CONTROL_ADDRESS.Of(command), context, sizeof context) ||
        context[0] != (0x500 | function.Port << 12)) {
        return false;
    }
    queues.Packets = {id, {.Base = context[1]}, {.Base = context[2]}};
    return true;
}

bool CarryOut(FUNCTION& function, const uint64_t* command) {
    QUEUES& queues = QueuesOf(function);
    const bool own_event_queue = CONTROL_EVENT_QUEUE.Of(command) == function.Port;
    switch (CONTROL_OPCODE.Of(command)) {
        case CREATE_CQ:
            return CreateCq(function, command);
        case DESTROY_CQ:
            return DestroyCq(function, CONTROL_ID.Of(command));
        case CREATE_QP:
            return CreateQp(function, command);
        case DESTROY_QP:
            if (!queues.Packets || queues.Packets->Id != CONTROL_ID.Of(command)) return false;
            queues.Packets.reset();
            return true;
        case CREATE_EVENT_QUEUE:
            if (queues.Events || !own_event_queue) return false;
            queues.Events = EVENT_QUEUE{.Base = CONTROL_ADDRESS.Of(command)};
            return true;
        case DESTROY_EVENT_QUEUE:
            if (!queues.Events || !own_event_queue) return false;
            queues.Events.reset();
            return true;
    }
    // An opcode that is not known counts as failed and is reported as such.
    return false;
}

void RunCommand(FUNCTION& function, const uint64_t* command) {
    const uint64_t opcode = CONTROL_OPCODE.Of(command);
    // A failure that is asked for stops the command before CarryOut, so it has no effect on the
    // queues.
    const bool done =
        !MachineCommandFails(function.Device, opcode, command[0]) && CarryOut(function, command);
    // Creating or destroying the control completion queue is not reported in that queue. Without
    // this check a successful creation would put an entry into the queue it has just made.
    const bool on_control_cq =
        (opcode == CREATE_CQ || opcode == DESTROY_CQ) && CONTROL_ID.Of(command) == function.Port;
    std::optional<COMPLETION_QUEUE>& cq = QueuesOf(function).ControlCq;
    if (!cq || on_control_cq || opcode == DESTROY_EVENT_QUEUE) return;
    // The context returns unchanged so that the host can match the answer to its command. The
    // lowest bit of the last word means failure and its upper half holds flags and opcode:
    // 0x80000103 for CREATE_CQ. The opcode is 64 bits wide, so the shift loses none of them.
    const uint64_t entry[] = {0, CONTROL_CONTEXT.Of(command), uint64_t{function.Port} << 32,
                              (COMPLETION_VALID | COMPLETION_CONTROL | opcode) << 32 | !done};
    // The event queue exists by the time its own creation is reported, and the flag keeps that
    // report from becoming its first event.
    Complete(function, *cq, entry, opcode != CREATE_EVENT_QUEUE);
}

// ---- Packets

bool IsAddressed(FUNCTION& function, MACHINE_FRAME frame) {
    // The comparison below reads the first six bytes.
    if (frame.size() < MACHINE_ADDRESS_BYTES) return false;
    // Multicast and broadcast frames always pass. For a unicast frame the whole high register must
    // match, valid bit included: 02:11:22:33:44:55 needs 0x100211 there and 0x22334455 in the low
    // one.
    return MachineCastOf(frame) != MACHINE_CAST::UNICAST ||
           (Cell(function, ADDRESS_HIGH) == (ADDRESS_VALID | MachineGetBig(&frame[0], 2)) &&
            Cell(function, ADDRESS_LOW) == MachineGetBig(&frame[2], 4));
}

// A frame that is longer than its buffer uses the entry up all the same.
void Receive(FUNCTION& function, MACHINE_FRAME frame) {
    std::optional<PACKET_QP>& qp = QueuesOf(function).Packets;
    if (!qp || (PortCell(function, RECEIVE_ON) & 1) == 0 || !IsAddressed(function, frame)) return;
    // Works on a copy of the ring and puts it back only once the entry is really used up. If the
    // frame cannot be written to the buffer, the entry stays for the next frame.
    WORK_RING ring = qp->Receive;
    const std::optional<ENTRY_WORDS> entry = Fetch(function, ring);
    if (!entry) return;
    if (frame.size() > RECEIVE_LENGTH.Of(entry->Words)) {
        qp->Receive = ring;
        // Carries no length, and the frame is not counted.
        CompletePacket(function, COMPLETION_ERROR);
        return;
    }
    if (!MachineDmaWrite(function.Device, RECEIVE_ADDRESS.Of(entry->Words), frame.data(),
                         frame.size())) {
        return;
    }
    qp->Receive = ring;
    const auto length = static_cast<uint32_t>(frame.size());
    Count(function, FRAMES_RECEIVED, 1);
    Count(function, BYTES_RECEIVED, length);
    CompletePacket(function, length);
}

void ReceiveFromWire(MACHINE_DEVICE* device, MACHINE_FRAME bytes) {
    const ENTRY entry(device);
    const MACHINE_CHECKED_FRAME frame = MachineTakeCheckSequence(bytes);
    // The check sequence is taken off before the frame is handed on. Damaged frames are dropped
    // without a trace in the counters, and in loopback nothing from the wire comes in.
    if (!frame.Damaged && !IsLoopedBack(entry.Function)) Receive(entry.Function, frame.Bytes);
}

// An entry that was never written, or whose two lengths differ, is passed over.
void Send(FUNCTION& function, const uint64_t* entry) {
    const auto length = static_cast<uint32_t>(SEND_LENGTH.Of(entry));
    if (length == 0 || length != SEND_FRAGMENT.Of(entry)) return;
    std::vector<uint8_t> frame(length);
    if (!MachineDmaRead(function.Device, SEND_ADDRESS.Of(entry), frame.data(), length)) return;
    Count(function, FRAMES_SENT, 1);
    Count(function, BYTES_SENT, length);
    // Comes before the frame goes out, so in loopback the host sees the completion of the sending
    // first and that of the receiving after it.
    if (SEND_COMPLETION.Of(entry)) CompletePacket(function, COMPLETION_TRANSMIT | length);
    if (IsLoopedBack(function)) {
        if (MachinePassLoopback(function.Device, frame)) Receive(function, frame);
        return;
    }
    MachineSendFrame(function.Device, MachineWithCheckSequence(frame));
}

void SendAnnounced(FUNCTION& function) {
    std::optional<PACKET_QP>& qp = QueuesOf(function).Packets;
    // Entries announced while sending is off stay announced; WriteTransmitOn comes back for them.
    if (!qp || (PortCell(function, TRANSMIT_ON) & 1) == 0) return;
    while (const std::optional<ENTRY_WORDS> entry = Fetch(function, qp->Send))
        Send(function, entry->Words);
}

// ---- Registers

void WriteDoorbell(FUNCTION& function, uint32_t offset, uint32_t value) {
    QUEUES& queues = QueuesOf(function);
    const uint32_t id = DOORBELL_QP.Of(value);
    const bool send = (value & DOORBELL_SEND) != 0;
    // The control ring goes by the port number as its id and has no receive side, so without the
    // send bit the doorbell is compared with the packet queue pair.
    if (queues.Control && id == function.Port && send) {
        queues.Control->Announced += DOORBELL_COUNT.Of(value);
        // Runs each command to its end before the next is fetched, so a command can rely on the
        // objects that earlier ones made. No command changes Control itself.
        while (const std::optional<ENTRY_WORDS> entry = Fetch(function, *queues.Control)) {
            RunCommand(function, entry->Words);
        }
    } else if (queues.Packets && id == queues.Packets->Id) {
        (send ? queues.Packets->Send : queues.Packets->Receive).Announced +=
            DOORBELL_COUNT.Of(value);
        // Also runs after a doorbell for the receive ring, where it merely picks up send entries
        // that are still announced.
        SendAnnounced(function);
    }
}

// Its value is not looked at, but the host may have made room for events.
void WriteAcknowledge(FUNCTION& function, uint32_t offset, uint32_t value) {
    DeliverEvents(function);
}

void WriteControlLow(FUNCTION& function, uint32_t offset, uint32_t value) {
    Store(function, offset, value);
    const uint32_t own = CONTROL_STRIDE * function.Port;
    // The other ports' registers just keep their value.
    if (offset != CONTROL_LOW + own) return;
    // The write to the low half sets this off, so the host must have written the high half before.
    const uint64_t address = uint64_t{Cell(function, CONTROL_HIGH + own)} << 32 | value;
    uint64_t context[2];
    std::optional<WORK_RING>& control = QueuesOf(function).Control;
    // The old ring goes first. If the context cannot be read or does not begin with 0x400, there
    // is no control ring and READY shows bit 8 clear. The objects that commands created stay as
    // they are.
    control.reset();
    if (MachineDmaRead(function.Device, address, context, sizeof context) && context[0] == 0x400) {
        control = WORK_RING{.Base = context[1]};
    }
}

uint32_t ReadReady(FUNCTION& function, uint32_t offset) {
    if (offset != READY + CONTROL_STRIDE * function.Port) return 0;
    const QUEUES& queues = QueuesOf(function);
    // 0xB00 when the control ring, its completion queue and the event queue all exist. The packet
    // objects do not show here.
    return (queues.Control ? Bit(8) : 0) | (queues.ControlCq ? Bit(9) : 0) |
           (queues.Events ? Bit(11) : 0);
}

void WriteTransmitOn(FUNCTION& function, uint32_t offset, uint32_t value) {
    // Must come first, because SendAnnounced looks at the stored value.
    Store(function, offset, value);
    SendAnnounced(function);
}

// A row has one stride, and the counters of a port already use it, so each port gets a row of its
// own. Reading clears a counter, so the host has to add up what it reads.
constexpr REGISTER CountersOf(uint32_t port) {
    return {.Offset = COUNTERS + PORT_STRIDE * port,
            .Count = COUNTER_COUNT,
            .ReadOnly = ALL_BITS,
            .ClearOnRead = ALL_BITS};
}

constexpr REGISTER kRegisters[] = {
    {.Offset = DOORBELL, .Write = WriteDoorbell},
    {.Offset = ACKNOWLEDGE, .Write = WriteAcknowledge},
    {.Offset = CONTROL_LOW,
     .Count = PORT_COUNT,
     .Stride = CONTROL_STRIDE,
     .Write = WriteControlLow},
    {.Offset = READY, .Count = PORT_COUNT, .Stride = CONTROL_STRIDE, .Read = ReadReady},
    {.Offset = TRANSMIT_ON, .Count = PORT_COUNT, .Stride = PORT_STRIDE, .Write = WriteTransmitOn},
    CountersOf(0),
    CountersOf(1),
    CountersOf(2),
    CountersOf(3),
};

bool Create(FUNCTION& function) {
    MachineAddPort(function.Device, ReceiveFromWire);
    return true;
}

// Any kind of reset forgets the queues together with the events that still wait; the host has to
// start again with the control ring.
void Reset(FUNCTION& function, RESET kind) { QueuesOf(function) = {}; }

}  // namespace

constinit const TOPIC kQueues = {.Registers = kRegisters, .Create = Create, .Reset = Reset};

}  // namespace moxel_model

uint32_t MoxelModelQueueObjects(MACHINE_DEVICE* device) {
    const kit::ENTRY entry(device);
    const auto& queues = moxel_model::QueuesOf(entry.Function);
    // The control ring is left out, since a register write makes it and not a command.
    return queues.ControlCq.has_value() + queues.Events.has_value() + queues.PacketCq.has_value() +
           queues.Packets.has_value();
}
