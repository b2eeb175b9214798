// The IEEE 1588 clock, which ticks every 16 ns, and the latches for one stamp in each direction.
// Every event message is stamped, whatever type the receiver has been told.
#include "machine/models/lorvex/data_path.h"
#include "machine/parts/time_stamp_clock.h"

namespace lorvex_model {
namespace {

// Keeps a clock that software can set, and stamps event messages with it, one at a time in each
// direction. The departure and arrival watchers fill a latch that is enabled and empty; it then
// keeps its stamp until the high word is read, so the low word must be read first. The rate comes
// from the increment register, a value over a period, and further registers set or shift the time.
// From the V345 on the clock starts stopped, and another register triggers an adjustment.
struct LATCH {
    uint32_t Control;
    uint32_t Low;
    uint32_t High;
};
constexpr LATCH SENT = {0x8C00, 0x8C04, 0x8C08};
constexpr LATCH RECEIVED = {0x5188, 0x51E8, 0x51A4};
constexpr uint32_t LATCH_ENABLE = Bit(4);
constexpr uint32_t LATCH_FULL = Bit(0);

constexpr uint32_t RECEIVED_ATTRIBUTES = 0x51A8;
constexpr BITS SEQUENCE_ID = {31, 16};
// Behind an untagged MAC header of 14 bytes, the number is in bytes 44 and 45 of the frame.
constexpr uint32_t SEQUENCE_ID_IN_MESSAGE = 30;
constexpr uint32_t FILTER_STAMPS = Bit(30);  // of an EtherType filter

constexpr uint32_t TIME_LOW = 0x8C0C;  // reading it holds the high word; writing that sets both
constexpr uint32_t TIME_HIGH = 0x8C10;
constexpr uint32_t INCREMENT = 0x8C14;
constexpr BITS INCREMENT_PERIOD = {31, 24};
constexpr BITS INCREMENT_VALUE = {23, 0};
constexpr uint32_t ADJUSTMENT_LOW = 0x8C18;
constexpr uint32_t ADJUSTMENT_HIGH = 0x8C1C;
constexpr uint32_t BACKWARDS = Bit(31);
constexpr uint32_t CLOCK_CONTROL = 0x8C20;
constexpr uint32_t STOPPED = Bit(31);  // from the V345 on, where a reset sets it

struct CLOCK {
    MACHINE_TIME_STAMP_CLOCK Part = {.TickPicoseconds = 16'000};
};

MACHINE_TIME_STAMP_CLOCK* ClockOf(FUNCTION& function) { return &function.State.Of<CLOCK>().Part; }

bool IsThirdGeneration(const FUNCTION& function) { return TypeOf(function) >= V345; }

// Serves INCREMENT and CLOCK_CONTROL alike: both cells are read after the store, so software may
// write them in either order.
void WriteRate(FUNCTION& function, uint32_t offset, uint32_t value) {
    Store(function, offset, value);
    const uint32_t increment = Cell(function, INCREMENT);
    const uint32_t period = INCREMENT_PERIOD.Of(increment);
    // An INCREMENT of 0x02000140 has period 2 and value 320, which gives 160; the division drops a
    // remainder. Period 0 gives 0 without dividing.
    const bool stopped = IsThirdGeneration(function) && (Cell(function, CLOCK_CONTROL) & STOPPED);
    MachineTimeStampSetIncrement(
        ClockOf(function), stopped || period == 0 ? 0 : INCREMENT_VALUE.Of(increment) / period);
}

uint32_t ReadTime(FUNCTION& function, uint32_t offset) {
    const uint64_t time = MachineTimeStampNow(ClockOf(function));
    // Both words come from one moment this way, even if the low word overflows between the two
    // reads.
    Cell(function, TIME_HIGH) = time >> 32;
    return time;
}

void WriteTime(FUNCTION& function, uint32_t offset, uint32_t value) {
    Store(function, offset, value);
    // Both halves come from the cells, so software must have written the low word before this one.
    MachineTimeStampSet(ClockOf(function), Pair(function, TIME_LOW));
}

// From the V345 on the low register alone, else both when the high one is written.
void WriteAdjustment(FUNCTION& function, uint32_t offset, uint32_t value) {
    Store(function, offset, value);
    // Both registers share this handler; the one that does not trigger on this type has filled its
    // cell and is done.
    if ((offset == ADJUSTMENT_LOW) != IsThirdGeneration(function)) return;
    // Bit 31 of the triggering register is the sign and is masked out of the amount: 0x80000005 in
    // the low register moves a V345 back by 5.
    const int64_t amount = offset == ADJUSTMENT_LOW ? BITS{29, 0}.Of(value)
                                                    : Pair(function, ADJUSTMENT_LOW) & INT64_MAX;
    MachineTimeStampAdjust(ClockOf(function), value & BACKWARDS ? -amount : amount);
}

uint32_t ReadHighStamp(FUNCTION& function, uint32_t offset) {
    Cell(function, (offset == SENT.High ? SENT : RECEIVED).Control) &= ~LATCH_FULL;
    return Cell(function, offset);
}

bool IsWaiting(FUNCTION& function, const LATCH& latch) {
    // A full latch keeps its first stamp: later messages go by unstamped until ReadHighStamp
    // clears LATCH_FULL.
    return (Cell(function, latch.Control) & (LATCH_ENABLE | LATCH_FULL)) == LATCH_ENABLE;
}

void Stamp(FUNCTION& function, const LATCH& latch) {
    const uint64_t time = MachineTimeStampNow(ClockOf(function));
    Cell(function, latch.Low) = time;
    Cell(function, latch.High) = time >> 32;
    Cell(function, latch.Control) |= LATCH_FULL;
}

void Depart(FUNCTION& function, const DEPARTURE& departure) {
    if (departure.WantsTimeStamp && IsWaiting(function, SENT)) Stamp(function, SENT);
}

void Arrive(FUNCTION& function, ARRIVAL& arrival) {
    if (!IsWaiting(function, RECEIVED) || !MachineIsTimeEventMessage(arrival.Frame)) return;
    if (!(EtherTypeFilterFor(function, arrival.Headers) & FILTER_STAMPS)) return;
    Stamp(function, RECEIVED);
    // A frame that gets here has the 60 bytes of the shortest one.
    Cell(function, RECEIVED_ATTRIBUTES) = SEQUENCE_ID.With(
        MachineGetBig(&arrival.Frame[arrival.Headers.NetworkAt + SEQUENCE_ID_IN_MESSAGE], 2));
}

bool Create(FUNCTION& function) {
    WatchersOf(function).Arriving.push_back(Arrive);
    WatchersOf(function).Departing.push_back(Depart);
    return true;
}

void Reset(FUNCTION& function, RESET kind) {
    // The clock is made anew for each kind of reset. From the V345 on, clearing STOPPED goes
    // through WriteRate, which then takes up the stored INCREMENT.
    function.State.Of<CLOCK>() = {};
    Cell(function, CLOCK_CONTROL) = IsThirdGeneration(function) ? STOPPED : 0;
}

constexpr REGISTER kRegisters[] = {
    {.Offset = SENT.Control, .ReadOnly = LATCH_FULL},
    {.Offset = SENT.Low, .ReadOnly = ALL_BITS},
    {.Offset = SENT.High, .ReadOnly = ALL_BITS, .Read = ReadHighStamp},
    {.Offset = RECEIVED.Control, .ReadOnly = LATCH_FULL},
    {.Offset = RECEIVED.Low, .ReadOnly = ALL_BITS},
    {.Offset = RECEIVED.High, .ReadOnly = ALL_BITS, .Read = ReadHighStamp},
    {.Offset = RECEIVED_ATTRIBUTES, .ReadOnly = ALL_BITS},
    {.Offset = TIME_LOW, .Read = ReadTime},
    {.Offset = TIME_HIGH, .Write = WriteTime},
    {.Offset = INCREMENT, .Write = WriteRate},
    {.Offset = ADJUSTMENT_LOW, .Write = WriteAdjustment},
    {.Offset = ADJUSTMENT_HIGH, .Write = WriteAdjustment},
    {.Offset = CLOCK_CONTROL, .Write = WriteRate},
};

}  // namespace

extern const TOPIC kTimeStampTopic = {.Registers = kRegisters, .Create = Create, .Reset = Reset};

}  // namespace lorvex_model
