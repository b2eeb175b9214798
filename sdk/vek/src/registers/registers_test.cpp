/*
 * Checks the bit field helpers, where VekPoll pauses, and how a register script ends. Time is the
 * simulated machine's, so pauses can be counted exactly.
 */
#include "vek/registers.h"

#include <gtest/gtest.h>

#include "module5/brenq_fixture.h"
#include "testing/computer_fixture.h"

namespace {

// 0x100 does not fit the eight bits of the field. Its surplus bit must be cut off and not reach
// bit 12, so the field becomes 0.
static_assert(PutBits(0xFFFF'FFFFu, Bits(11, 4), 0x100) == 0xFFFF'F00F);
// A field of all 64 bits is the edge case, since shifting by the full width is undefined in C++.
static_assert(GetBits(0x8000'0000'0000'0001u, Bits(63, 0)) == 0x8000'0000'0000'0001u);

TEST(Poll, PausesWhereItsOrderSays) {
    using enum POLL_ORDER;
    constexpr uint32_t kPauseUs = 1000;
    const struct {
        POLL_ORDER order;
        uint32_t reads;
        uint32_t over_at;
        const char* events;
    } cases[] = {
        {READ_THEN_PAUSE, 3, 4, "RPRPRP"},    {READ_THEN_PAUSE, 3, 3, "RPRPR"},
        {PAUSE_THEN_READ, 3, 4, "PRPRPR"},    {PAUSE_THEN_READ, 3, 1, "PR"},
        {PAUSE_BETWEEN_READS, 3, 4, "RPRPR"}, {PAUSE_BETWEEN_READS, 3, 2, "RPR"},
        {PAUSE_THEN_READ, 0, 1, ""},
    };
    COMPUTER computer;
    for (const auto& c : cases) {
        SCOPED_TRACE(c.events);
        std::string events;
        uint64_t before = MachineTime();
        const auto note_pauses = [&] {
            // Pauses are not seen directly but counted from the time passed since the last note.
            events.append((MachineTime() - before) / kPauseUs, 'P');
            before = MachineTime();
        };
        uint32_t made = 0;
        const bool over = VekPoll(c.order, c.reads, kPauseUs, [&] {
            note_pauses();
            events += 'R';
            return ++made == c.over_at;
        });
        // Catches a pause made after the last read.
        note_pauses();
        EXPECT_EQ(events, c.events);
        EXPECT_EQ(over, c.over_at <= c.reads);
    }
}

// The update turns 0xF0F0 into 0xF120, so the first wait is met at once. Bit 0 stays 0, so the
// second runs out after 20'000 microseconds, and the final write must not happen.
TEST(RegisterSteps, StopAtTheFirstFailure) {
    constexpr uint32_t kPlain = 0x1E4640;
    constexpr REGISTER_STEP kSteps[] = {
        Write(kPlain, 0xF0F0),
        Update(kPlain, Bits(11, 4), 0x12),
        WaitFor(kPlain, Bits(7, 4), 2, 1'000'000),
        WaitFor(kPlain, Bits(0, 0), 1, 20'000),
        Write(kPlain, 0),
    };
    BRENQ_OPEN_BENCH bench;
    const uint64_t start = MachineTime();
    EXPECT_EQ(VekPlayRegisterSteps(bench.Handle, kSteps), VEK_TIMEOUT);
    EXPECT_NEAR(MachineTime() - start, 22'000, 2'000);
    EXPECT_EQ(ModelRegister(bench.Device, kPlain), 0xF120u);
}

}  // namespace
