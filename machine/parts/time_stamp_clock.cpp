/*
 * Keeps a counter that is brought up to date only when it is read or changed. CatchUp adds the
 * ticks since AsOf, each worth Increment; the functions that read or change the clock call it
 * first, so ticks already past count at the old increment. A separate check picks out the frames
 * to stamp.
 */
#include "machine/parts/time_stamp_clock.h"

#include "machine/machine.h"
#include "machine/parts/frame.h"

namespace {

using WIDE = unsigned __int128;

constexpr uint64_t PICOSECONDS_PER_MICROSECOND = 1'000'000;
constexpr uint16_t ETHER_TYPE_PTP = 0x88F7;
constexpr uint8_t GENERAL_MESSAGE = 0x08;  // in the first byte

// Counted from the machine's start, so that no part of a tick is lost between two looks.
WIDE TicksAt(const MACHINE_TIME_STAMP_CLOCK* clock, uint64_t microseconds) {
    return WIDE{microseconds} * PICOSECONDS_PER_MICROSECOND / clock->TickPicoseconds;
}

MACHINE_TIME_STAMP_CLOCK_STATE& CatchUp(MACHINE_TIME_STAMP_CLOCK* clock) {
    MACHINE_TIME_STAMP_CLOCK_STATE& state = clock->State;
    const uint64_t now = MachineTime();
    // Both counts are rounded down from the machine's start, so the differences add up exactly: at
    // 6,400 ps a tick, 7 to 8 microseconds gives 1250 - 1093 = 157.
    state.Time += (TicksAt(clock, now) - TicksAt(clock, state.AsOf)) * state.Increment;
    state.AsOf = now;
    return state;
}

}  // namespace

uint64_t MachineTimeStampNow(MACHINE_TIME_STAMP_CLOCK* clock) {
    return CatchUp(clock).Time >> clock->FractionBits;
}

void MachineTimeStampSet(MACHINE_TIME_STAMP_CLOCK* clock, uint64_t time) {
    CatchUp(clock).Time = WIDE{time} << clock->FractionBits;
}

void MachineTimeStampAdjust(MACHINE_TIME_STAMP_CLOCK* clock, int64_t amount) {
    // Sign extension to 128 bits makes adding a negative amount a subtraction modulo 2^128.
    CatchUp(clock).Time += static_cast<WIDE>(amount) << clock->FractionBits;
}

void MachineTimeStampSetIncrement(MACHINE_TIME_STAMP_CLOCK* clock, uint64_t increment) {
    CatchUp(clock).Increment = increment;
}

bool MachineIsTimeEventMessage(std::span<const uint8_t> frame) {
    const MACHINE_HEADERS headers = MachineParseFrame(frame);
    return headers.EtherType == ETHER_TYPE_PTP && headers.NetworkAt < frame.size() &&
           !(frame[headers.NetworkAt] & GENERAL_MESSAGE);
}
