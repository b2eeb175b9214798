/*
 * Checks that frequent reads of the time stamp clock lose no partial ticks and that an adjustment
 * can take it below zero.
 */
#include "machine/parts/time_stamp_clock.h"

#include <gtest/gtest.h>

#include "machine/machine.h"

namespace {

TEST(TimeStampClockPart, LosesNothingBetweenLooksAndWrapsBackwards) {
    MachineStart("");
    MACHINE_TIME_STAMP_CLOCK clock = {.TickPicoseconds = 6'400, .FractionBits = 1};
    MachineDelay(7);
    MachineTimeStampSetIncrement(&clock, 3);
    for (int i = 0; i < 8; i++) {  // 156.25 ticks each
        MachineDelay(1);
        MachineTimeStampNow(&clock);
    }
    MachineTimeStampSetIncrement(&clock, 0);
    MachineDelay(5);
    // 8 microseconds are 1250 ticks of 3 halves: 3750 / 2 = 1875.
    EXPECT_EQ(MachineTimeStampNow(&clock), 1875u);
    MachineTimeStampAdjust(&clock, -1876);
    EXPECT_EQ(MachineTimeStampNow(&clock), UINT64_MAX);
}

}  // namespace
