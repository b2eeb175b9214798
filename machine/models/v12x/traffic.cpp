// The two rings, the port's end of the wire, and the counters.
#include "machine/models/v12x/topics.h"
#include "machine/parts/descriptor_ring.h"
#include "machine/parts/frame.h"
#include "machine/parts/wire.h"

namespace v12x_model {
namespace {

struct UNIT {
    uint32_t Control;
    uint32_t BaseLow;
    uint32_t BaseHigh;
    uint32_t Length;
    uint32_t Head;
    uint32_t Tail;
};
constexpr UNIT kReceive = {0x100, 0x118, 0x11C, 0x120, 0x128, 0x130};
constexpr UNIT kTransmit = {0x600, 0x608, 0x60C, 0x610, 0x618, 0x620};
constexpr uint32_t UNIT_ON = Bit(1);
constexpr uint32_t STORES_BAD_FRAMES = Bit(2);

constexpr uint32_t LOW_WATER = 0x108;
constexpr uint32_t HIGH_WATER = 0x110;
constexpr uint32_t RECEIVE_DELAY = 0x138;

constexpr uint32_t DESCRIPTOR_BYTES = 16;
constexpr uint32_t BUFFER_BYTES = 0x4000;
constexpr BITS BUFFER = {63, 0};
constexpr BITS LENGTH = {64 + 19, 64};
constexpr BITS TYPE = {64 + 23, 64 + 20};
constexpr BITS DONE = {96, 96};
constexpr BITS LAST = {97, 97};

constexpr uint32_t FRAMES_RECEIVED = 0x2000, GOOD_FRAMES_RECEIVED = 0x2008;
constexpr uint32_t FRAMES_MISSED = 0x2068;
constexpr uint32_t FRAMES_SENT = 0x2100;

// Of a unit that is off the device owns nothing.
MACHINE_RING RingOf(FUNCTION& function, const UNIT& unit) {
    if (!(Cell(function, unit.Control) & UNIT_ON)) return {};
    return {function.Device,
            uint64_t{Cell(function, unit.BaseHigh)} << 32 | Cell(function, unit.BaseLow),
            Cell(function, unit.Length) / DESCRIPTOR_BYTES,
            DESCRIPTOR_BYTES,
            Cell(function, unit.Head),
            Cell(function, unit.Tail)};
}

void Complete(FUNCTION& function, const UNIT& unit, MACHINE_RING* ring,
              const uint64_t* descriptor) {
    MachineRingWriteBack(*ring, 0, {descriptor + 1, 1}, 1);
    MachineRingAdvance(ring);
    Cell(function, unit.Head) = ring->Head;
}

void Receive(FUNCTION& function, MACHINE_FRAME frame) {
    if (!(Cell(function, kReceive.Control) & UNIT_ON)) return;
    MACHINE_RING ring = RingOf(function, kReceive);
    uint64_t descriptor[2];
    if (frame.size() > BUFFER_BYTES || !MachineRingFetch(ring, 0, descriptor) ||
        !MachineDmaWrite(function.Device, BUFFER.Of(descriptor), frame.data(), frame.size())) {
        Cell(function, FRAMES_MISSED)++;
        return;
    }
    descriptor[1] = 0;
    LENGTH.Add(descriptor, frame.size());
    DONE.Add(descriptor, 1);
    LAST.Add(descriptor, 1);
    Cell(function, FRAMES_RECEIVED)++;
    Cell(function, GOOD_FRAMES_RECEIVED)++;
    Complete(function, kReceive, &ring, descriptor);
}

void ArriveFromWire(MACHINE_DEVICE* device, MACHINE_FRAME bytes) {
    const ENTRY entry(device);
    if (!HasLink(entry.Function) || IsLoopedBack(entry.Function)) return;
    const MACHINE_CHECKED_FRAME frame = MachineTakeCheckSequence(bytes);
    if (frame.Damaged && !(Cell(entry.Function, kReceive.Control) & STORES_BAD_FRAMES)) return;
    Receive(entry.Function, frame.Bytes);
}

void Send(FUNCTION& function, uint64_t address, uint32_t length) {
    std::vector<uint8_t> frame(length);
    if (length == 0 || !MachineDmaRead(function.Device, address, frame.data(), length)) return;
    Cell(function, FRAMES_SENT)++;
    if (IsLoopedBack(function)) {
        if (MachinePassLoopback(function.Device, frame)) Receive(function, frame);
        return;
    }
    if (HasLink(function)) MachineSendFrame(function.Device, MachineWithCheckSequence(frame));
}

// Of the tail, and of the control, which may have switched the unit on.
void WriteTransmit(FUNCTION& function, uint32_t offset, uint32_t value) {
    Store(function, offset, value);
    MACHINE_RING ring = RingOf(function, kTransmit);
    uint64_t descriptor[2];
    while (MachineRingFetch(ring, 0, descriptor)) {
        if (TYPE.Of(descriptor) != 0) Send(function, BUFFER.Of(descriptor), LENGTH.Of(descriptor));
        DONE.Add(descriptor, 1);
        Complete(function, kTransmit, &ring, descriptor);
    }
}

constexpr REGISTER Counters(uint32_t first, uint32_t count, uint32_t stride) {
    return {.Offset = first,
            .Count = count,
            .Stride = stride,
            .ReadOnly = ALL_BITS,
            .ClearOnRead = ALL_BITS};
}

constexpr REGISTER Keeps(uint32_t offset, uint32_t bits) {
    return {.Offset = offset, .ReadOnly = ~bits};
}

constexpr REGISTER kRegisters[] = {
    Keeps(kReceive.BaseLow, 0xFFFF'FFF0),
    Keeps(kReceive.Length, 0xF'FF80),
    Keeps(kReceive.Head, 0xFFFF),
    Keeps(kReceive.Tail, 0xFFFF),
    Keeps(RECEIVE_DELAY, 0xFFFF),
    Keeps(LOW_WATER, 0x8000'FFF8),
    Keeps(HIGH_WATER, 0xFFF8),
    Keeps(kTransmit.BaseLow, 0xFFFF'FFF0),
    Keeps(kTransmit.Length, 0xF'FF80),
    Keeps(kTransmit.Head, 0xFFFF),
    {.Offset = kTransmit.Control, .Write = WriteTransmit},
    {.Offset = kTransmit.Tail, .ReadOnly = 0xFFFF'0000, .Write = WriteTransmit},
    Counters(0x2000, 18, 4),
    Counters(0x2048, 8, 8),
    Counters(0x2100, 18, 4),
    Counters(0x2148, 2, 8),
    Counters(0x2170, 14, 8),
};

bool Create(FUNCTION& function) {
    MachineAddPort(function.Device, ArriveFromWire);
    return true;
}

}  // namespace

constinit const TOPIC kTrafficTopic = {.Registers = kRegisters, .Create = Create};

}  // namespace v12x_model
