// A controller's IEEE 1588 clock: a counter of 64 bits, and a fraction behind it, to which every
// tick adds an increment. Its unit, its registers and the latches for stamps are the model's.
// The part reads the machine's clock. It takes no lock: call it under that of the model.
#pragma once
#include <cstdint>
#include <span>

// Only time_stamp_clock.cpp looks inside.
struct MACHINE_TIME_STAMP_CLOCK_STATE {
    unsigned __int128 Time;  // with the fraction
    uint64_t Increment;
    uint64_t AsOf;  // on the machine's clock
};

// A new one stands at 0 until it is given an increment.
struct MACHINE_TIME_STAMP_CLOCK {
    uint32_t TickPicoseconds = 8'000;
    uint32_t FractionBits = 0;  // of the increment, behind the point; at most 64
    MACHINE_TIME_STAMP_CLOCK_STATE State = {};
};

// Times are without the fraction, and wrap in both directions.
uint64_t MachineTimeStampNow(MACHINE_TIME_STAMP_CLOCK* clock);
void MachineTimeStampSet(MACHINE_TIME_STAMP_CLOCK* clock, uint64_t time);  // clears the fraction
void MachineTimeStampAdjust(MACHINE_TIME_STAMP_CLOCK* clock, int64_t amount);
// Holds from now on; 0 stops the clock.
void MachineTimeStampSetIncrement(MACHINE_TIME_STAMP_CLOCK* clock, uint64_t increment);

// Whether the frame is one that gets a stamp: an event message right behind EtherType 0x88F7, with
// or without a tag. Messages in UDP are not recognised.
bool MachineIsTimeEventMessage(std::span<const uint8_t> frame);
