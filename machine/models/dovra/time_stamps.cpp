// The IEEE 1588 clock (K364, K333, QXV10, K366 to K462): its latches for frames, and its target
// time.
#include "machine/models/dovra/traffic.h"
#include "machine/parts/frame.h"
#include "machine/parts/time_stamp_clock.h"

namespace dovra_model {
namespace {

constexpr uint32_t CONTROL_PIN = Bit(18);
constexpr uint32_t PIN_USE = 0x3C;
constexpr uint32_t PIN_FOLLOWS_TARGET = Bit(8);

constexpr uint32_t ETHER_TYPE_FILTERS = 0x5CB0;
constexpr uint32_t FILTER_STAMPS = Bit(30) | Bit(26);
constexpr BITS ETHER_TYPE = {15, 0};
constexpr uint32_t ETHER_TYPE_PTP = 0x88F7;
constexpr uint32_t SEQUENCE_ID_AT = 30;  // in the message

constexpr uint32_t TIME = 0xB600;  // the two cells hold what was last latched or written
constexpr uint32_t INCREMENT = 0xB608;
constexpr BITS TICKS_PER_INCREMENT = {31, 24};
constexpr BITS COARSE_INCREMENT = {23, 0};
constexpr uint32_t NEGATIVE = Bit(31);  // of a fine increment and of an adjustment
constexpr uint32_t ADJUSTMENT = 0xB60C;
constexpr uint32_t SENT_CONTROL = 0xB614;  // each control has its stamp behind it
constexpr uint32_t RECEIVED_CONTROL = 0xB620;
constexpr uint32_t ENABLE = Bit(4);
constexpr uint32_t VALID = Bit(0);
constexpr uint32_t RECEIVED_ATTRIBUTES = 0xB630;
constexpr BITS SEQUENCE_ID = {31, 16};
constexpr uint32_t MESSAGE_FILTER = 0xB634;
constexpr uint32_t AUXILIARY = 0xB640;
constexpr uint32_t HOLD = Bit(31);
constexpr uint32_t ARMED = Bit(0);
constexpr uint32_t TARGET = 0xB644;
constexpr uint32_t TIME_FRACTION = 0xB6F8;

constexpr uint64_t SECOND = 1'000'000'000;

bool IsFine(const FUNCTION& function) { return TypeOf(function) >= K330; }
bool CountsSeconds(const FUNCTION& function) { return TypeOf(function) >= K461; }

MACHINE_TIME_STAMP_CLOCK* ClockOf(FUNCTION& function) {
    return &function.State.Of<MACHINE_TIME_STAMP_CLOCK>();
}

uint64_t Now(FUNCTION& function) {
    const uint64_t time = MachineTimeStampNow(ClockOf(function));
    return CountsSeconds(function) ? time / SECOND << 32 | time % SECOND : time;
}

void Latch(FUNCTION& function, uint32_t low) {
    const uint64_t now = Now(function);
    Cell(function, low) = static_cast<uint32_t>(now);
    Cell(function, low + 4) = static_cast<uint32_t>(now >> 32);
}

void SetRate(FUNCTION& function) {
    const uint32_t value = Cell(function, INCREMENT);
    uint64_t increment = 0;
    if (IsFine(function)) {
        const uint64_t tick = uint64_t{8} << 32;
        increment = value & NEGATIVE ? tick - (value & ~NEGATIVE) : tick + value;
    } else if (TICKS_PER_INCREMENT.Of(value) != 0) {
        increment = (uint64_t{COARSE_INCREMENT.Of(value)} << 32) / TICKS_PER_INCREMENT.Of(value);
    }
    MachineTimeStampSetIncrement(ClockOf(function),
                                 Cell(function, AUXILIARY) & HOLD ? 0 : increment);
}

void WriteAndSetRate(FUNCTION& function, uint32_t offset, uint32_t value) {
    Store(function, offset, value);
    SetRate(function);
}

// A fine clock latches when its fraction is read, the others with their low half.
uint32_t ReadAndLatch(FUNCTION& function, uint32_t offset) {
    if (offset == (IsFine(function) ? TIME_FRACTION : TIME)) Latch(function, TIME);
    return Cell(function, offset);
}

void WriteTime(FUNCTION& function, uint32_t offset, uint32_t value) {
    if (IsFine(function) && !(Cell(function, AUXILIARY) & HOLD)) return;
    Cell(function, offset) = value;
    MachineTimeStampSet(ClockOf(function),
                        CountsSeconds(function)
                            ? Cell(function, TIME + 4) * SECOND + Cell(function, TIME)
                            : AddressIn(function, TIME));
}

// The half that has the sign sets it off.
void WriteAdjustment(FUNCTION& function, uint32_t offset, uint32_t value) {
    Cell(function, offset) = value;
    if ((offset == ADJUSTMENT) != CountsSeconds(function)) return;
    int64_t amount = value & ~NEGATIVE;
    if (offset != ADJUSTMENT) amount = amount << 32 | Cell(function, ADJUSTMENT);
    MachineTimeStampAdjust(ClockOf(function), value & NEGATIVE ? -amount : amount);
}

uint32_t ReadHighHalfOfStamp(FUNCTION& function, uint32_t offset) {
    Cell(function, offset - 8) &= ~VALID;
    return Cell(function, offset);
}

// A target that has been reached shows when this register is read.
uint32_t ReadAuxiliary(FUNCTION& function, uint32_t offset) {
    if ((Cell(function, AUXILIARY) & ARMED) && Now(function) >= AddressIn(function, TARGET)) {
        Cell(function, AUXILIARY) &= ~ARMED;
        if (Cell(function, PIN_USE) & PIN_FOLLOWS_TARGET) Cell(function, CONTROL) ^= CONTROL_PIN;
    }
    return Cell(function, AUXILIARY);
}

bool TakeStamp(FUNCTION& port, uint32_t control) {
    if ((Cell(port, control) & (ENABLE | VALID)) != ENABLE) return false;
    Latch(port, control + 4);
    Cell(port, control) |= VALID;
    return true;
}

bool HasFilter(FUNCTION& port) {
    if (TypeOf(port) < K366) return ETHER_TYPE.Of(Cell(port, MESSAGE_FILTER)) == ETHER_TYPE_PTP;
    for (uint32_t n = 0; n < 8; n++) {
        const uint32_t filter = Cell(port, ETHER_TYPE_FILTERS + 4 * n);
        if ((filter & FILTER_STAMPS) == FILTER_STAMPS && ETHER_TYPE.Of(filter) == ETHER_TYPE_PTP) {
            return true;
        }
    }
    return false;
}

void FrameLeaves(FUNCTION& port, MACHINE_FRAME frame, bool stamp) {
    if (stamp) TakeStamp(port, SENT_CONTROL);
}

void FrameArrives(FUNCTION& port, MACHINE_FRAME frame) {
    if (!(Cell(port, RECEIVED_CONTROL) & ENABLE) || !MachineIsTimeEventMessage(frame)) return;
    const uint32_t at = MachineParseFrame(frame).NetworkAt + SEQUENCE_ID_AT;
    if (at + 2 > frame.size() || !HasFilter(port) || !TakeStamp(port, RECEIVED_CONTROL)) return;
    Cell(port, RECEIVED_ATTRIBUTES) = SEQUENCE_ID.With(MachineGetBig(&frame[at], 2));
}

bool Create(FUNCTION& function) {
    TrafficOf(function).FrameLeaves = FrameLeaves;
    TrafficOf(function).FrameArrives = FrameArrives;
    return true;
}

// A fine clock stands until it is let go, the others until they have an increment.
void Reset(FUNCTION& function, RESET kind) {
    *ClockOf(function) = {.TickPicoseconds = IsFine(function) ? 8'000u : 16'000u,
                          .FractionBits = 32};
    if (IsFine(function)) Cell(function, AUXILIARY) = HOLD;
}

constexpr REGISTER kRegisters[] = {
    {.Offset = TIME, .Count = 2, .Read = ReadAndLatch, .Write = WriteTime},
    {.Offset = INCREMENT, .Write = WriteAndSetRate},
    {.Offset = ADJUSTMENT, .Count = 2, .Write = WriteAdjustment},
    {.Offset = SENT_CONTROL, .ReadOnly = VALID},
    {.Offset = SENT_CONTROL + 4, .ReadOnly = ALL_BITS},
    {.Offset = SENT_CONTROL + 8, .ReadOnly = ALL_BITS, .Read = ReadHighHalfOfStamp},
    {.Offset = RECEIVED_CONTROL, .ReadOnly = VALID},
    {.Offset = RECEIVED_CONTROL + 4, .ReadOnly = ALL_BITS},
    {.Offset = RECEIVED_CONTROL + 8, .ReadOnly = ALL_BITS, .Read = ReadHighHalfOfStamp},
    {.Offset = RECEIVED_ATTRIBUTES, .ReadOnly = ALL_BITS},
    {.Offset = AUXILIARY, .Read = ReadAuxiliary, .Write = WriteAndSetRate},
    {.Offset = TIME_FRACTION, .Read = ReadAndLatch},
};

}  // namespace

extern const TOPIC kTimeStampTopic = {.Registers = kRegisters, .Create = Create, .Reset = Reset};

}  // namespace dovra_model
