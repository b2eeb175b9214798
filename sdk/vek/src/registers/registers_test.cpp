#include "vek/registers.h"

#include <gtest/gtest.h>

#include "module5/brenq_fixture.h"

namespace {

static_assert(PutBits(0xFFFF'FFFFu, Bits(11, 4), 0x100) == 0xFFFF'F00F);
static_assert(GetBits(0x8000'0000'0000'0001u, Bits(63, 0)) == 0x8000'0000'0000'0001u);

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
