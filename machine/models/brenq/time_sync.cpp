// A port's IEEE 1588 clock, in nanoseconds, and the latches for the times of event messages.
#include <bit>

#include "machine/models/brenq/forwarding.h"
#include "machine/parts/time_stamp_clock.h"

namespace brenq_model {
namespace {

constexpr uint32_t TRANSMIT_CONTROL = 0x1E'4200;
constexpr uint32_t RECEIVE_CONTROL = 0x8'5020;
// Both control registers use this bit, so each direction is switched on separately.
constexpr uint32_t STAMPING = Bit(31);

// Reading the low half holds the high one; writing the high half takes both over.
constexpr uint32_t TIME_LOW = 0x1E'4100;
constexpr uint32_t TIME_HIGH = 0x1E'4120;
constexpr uint32_t INCREMENT_LOW = 0x1E'4040;
constexpr uint32_t INCREMENT_HIGH = 0x1E'4060;
// With the low register this makes an increment of 38 bits; higher bits are dropped on a write.
constexpr BITS INCREMENT_HIGH_BITS = {5, 0};

constexpr uint32_t ADJUSTMENT = 0x1E'4280;
constexpr uint32_t SUBTRACT = Bit(31);

// Reading a stamp's high half frees its latch.
constexpr uint32_t TRANSMIT_LATCHES = 0x1E'4220;
constexpr uint32_t TRANSMIT_LATCHED = Bit(4);
constexpr uint32_t TRANSMIT_STAMP_LOW = 0x1E'41C0;
constexpr uint32_t TRANSMIT_STAMP_HIGH = 0x1E'41E0;
constexpr uint32_t RECEIVE_LATCHES = 0x8'5140;
constexpr uint32_t RECEIVE_LATCH_COUNT = 4;
constexpr uint32_t RECEIVE_STAMP_LOW = 0x8'50C0;
constexpr uint32_t RECEIVE_STAMP_HIGH = 0x8'5040;
constexpr uint32_t RECEIVE_STAMP_STRIDE = 32;

constexpr uint32_t TICK_PICOSECONDS = 1'600;
constexpr uint32_t FRACTION_BITS = 33;
// The nanoseconds per tick as fixed point with 33 fraction bits: 1.6 * 2^33, rounded down, is
// 0x3'3333'3333. The shift needs 64 bits, and the high part, 3, fits the six bits of its register.
constexpr uint64_t TRUE_INCREMENT = (uint64_t{TICK_PICOSECONDS} << FRACTION_BITS) / 1'000;

MACHINE_TIME_STAMP_CLOCK* ClockOf(FUNCTION& function) {
    return &function.State.Of<MACHINE_TIME_STAMP_CLOCK>();
}

void StoreWide(FUNCTION& function, uint32_t low, uint32_t high, uint64_t value) {
    Cell(function, low) = static_cast<uint32_t>(value);
    Cell(function, high) = static_cast<uint32_t>(value >> 32);
}

// Splits a single reading of the clock, so the two halves belong to the same moment.
void StoreTime(FUNCTION& function, uint32_t low, uint32_t high) {
    StoreWide(function, low, high, MachineTimeStampNow(ClockOf(function)));
}

// Refreshes both halves, so the low one must be read first; the high one then still matches it
// even if the clock has carried over since.
uint32_t ReadTimeLow(FUNCTION& function, uint32_t offset) {
    StoreTime(function, TIME_LOW, TIME_HIGH);
    return Cell(function, TIME_LOW);
}

// The low half must already be in its register, since only this write sets the clock.
void WriteTimeHigh(FUNCTION& function, uint32_t offset, uint32_t value) {
    MachineTimeStampSet(ClockOf(function), uint64_t{value} << 32 | Cell(function, TIME_LOW));
}

// The low half must be written first here too, as it takes effect only together with the high one.
void WriteIncrementHigh(FUNCTION& function, uint32_t offset, uint32_t value) {
    Cell(function, offset) = INCREMENT_HIGH_BITS.Of(value);
    MachineTimeStampSetIncrement(
        ClockOf(function), uint64_t{Cell(function, offset)} << 32 | Cell(function, INCREMENT_LOW));
}

void WriteAdjustment(FUNCTION& function, uint32_t offset, uint32_t value) {
    // The value is a sign bit and a magnitude, not two's complement: 0x8000'0005 takes 5 away.
    const int64_t amount = value & ~SUBTRACT;
    MachineTimeStampAdjust(ClockOf(function), value & SUBTRACT ? -amount : amount);
}

// The low half should be read before this one, because a frame sent after the latch is freed may
// overwrite both.
uint32_t ReadTransmitStamp(FUNCTION& function, uint32_t offset) {
    Cell(function, TRANSMIT_LATCHES) &= ~TRANSMIT_LATCHED;
    return Cell(function, offset);
}

uint32_t ReadReceiveStamp(FUNCTION& function, uint32_t offset) {
    // Works out the latch from the register's place: offset 0x8'5080 is 0x40 past the first, and
    // 0x40 / 32 gives latch 2.
    Cell(function, RECEIVE_LATCHES) &= ~Bit((offset - RECEIVE_STAMP_HIGH) / RECEIVE_STAMP_STRIDE);
    return Cell(function, offset);
}

void LatchTransmitted(FUNCTION& function) {
    // There is one latch for this direction. While it is full, further messages are sent without a
    // stamp and the first one's time is kept.
    if (Cell(function, TRANSMIT_LATCHES) & TRANSMIT_LATCHED) return;
    StoreTime(function, TRANSMIT_STAMP_LOW, TRANSMIT_STAMP_HIGH);
    Cell(function, TRANSMIT_LATCHES) |= TRANSMIT_LATCHED;
}

void LatchReceived(FUNCTION& function) {
    // The number of trailing ones is the lowest free latch: 0b0101 gives 1. With all four taken,
    // 0b1111 gives 4 and the frame goes unstamped.
    const uint32_t latch = std::countr_one(Cell(function, RECEIVE_LATCHES).load());
    if (latch >= RECEIVE_LATCH_COUNT) return;
    const uint32_t offset = RECEIVE_STAMP_STRIDE * latch;
    StoreTime(function, RECEIVE_STAMP_LOW + offset, RECEIVE_STAMP_HIGH + offset);
    // Marked only after the stamp is stored, so a set bit stands for a complete stamp.
    Cell(function, RECEIVE_LATCHES) |= Bit(latch);
}

constexpr REGISTER kRegisters[] = {
    {.Offset = TIME_LOW, .Read = ReadTimeLow},
    {.Offset = TIME_HIGH, .Write = WriteTimeHigh},
    {.Offset = INCREMENT_HIGH, .Write = WriteIncrementHigh},
    {.Offset = ADJUSTMENT, .Write = WriteAdjustment},
    {.Offset = TRANSMIT_LATCHES, .ReadOnly = ALL_BITS},
    {.Offset = TRANSMIT_STAMP_HIGH, .ReadOnly = ALL_BITS, .Read = ReadTransmitStamp},
    {.Offset = RECEIVE_LATCHES, .ReadOnly = ALL_BITS},
    {
        .Offset = RECEIVE_STAMP_HIGH,
        .Count = RECEIVE_LATCH_COUNT,
        .Stride = RECEIVE_STAMP_STRIDE,
        .ReadOnly = ALL_BITS,
        .Read = ReadReceiveStamp,
    },
};

void Reset(FUNCTION& function, RESET kind) {
    // Relies on the order of RESET's values; lesser resets leave the clock running and the latches
    // as they are.
    if (kind < RESET::GLOBAL) return;
    *ClockOf(function) = {.TickPicoseconds = TICK_PICOSECONDS, .FractionBits = FRACTION_BITS};
    // Must follow the assignment above, which replaces the whole clock. The registers get the same
    // value, so that writing only the high half later combines with the right low half.
    MachineTimeStampSetIncrement(ClockOf(function), TRUE_INCREMENT);
    StoreWide(function, INCREMENT_LOW, INCREMENT_HIGH, TRUE_INCREMENT);
    for (uint32_t offset : {TRANSMIT_CONTROL, RECEIVE_CONTROL, TRANSMIT_LATCHES, RECEIVE_LATCHES}) {
        Cell(function, offset) = 0;
    }
}

}  // namespace

extern const TOPIC kTimeSyncTopic = {.Registers = kRegisters, .Reset = Reset};

// Stamps a frame only if its direction is switched on and it is a time event message; otherwise no
// latch is used up.
void StampFrame(FUNCTION& function, DIRECTION direction, const FRAME& frame) {
    const bool received = direction == DIRECTION::RECEIVED;
    if (!(Cell(function, received ? RECEIVE_CONTROL : TRANSMIT_CONTROL) & STAMPING)) return;
    if (MachineIsTimeEventMessage(frame.Bytes))
        (received ? LatchReceived : LatchTransmitted)(function);
}

}  // namespace brenq_model
