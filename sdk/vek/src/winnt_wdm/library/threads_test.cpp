#include <gtest/gtest.h>

#include "machine/machine.h"
#include "testing/computer_fixture.h"
#include "vek/os.h"

namespace {

void Count(void* counter) { VekAtomicIncrement(static_cast<uint32_t*>(counter)); }
uint32_t Load(uint32_t* counter) { return VekAtomicCompareExchange(counter, 0, 0); }

TEST(TimerThreads, CallAfterEveryPeriodUntilUnregistered) {
    COMPUTER computer;
    const uint32_t period = 100'000;
    uint32_t calls = 0, index = 99;
    ASSERT_EQ(VekRegisterTimerCallback(Count, &period, &calls, &index), VEK_SUCCESS);
    VekDelayMilliseconds(period / 2);
    EXPECT_EQ(Load(&calls), 0u);
    VekDelayMilliseconds(3 * period);
    EXPECT_EQ(VekUnregisterTimerCallback(index), VEK_SUCCESS);
    EXPECT_EQ(VekUnregisterTimerCallback(index), VEK_INVALID_PARAMETER);
    EXPECT_EQ(Load(&calls), 3u);
    EXPECT_EQ(MachineAllocations(), 0u);
}

TEST(TimerThreads, RowsAreGivenBackAndUsedAgain) {
    COMPUTER computer;
    const uint32_t period = 1000;
    uint32_t calls = 0, index = 99;
    MachineFailService("CreateThread");
    EXPECT_EQ(VekRegisterTimerCallback(Count, &period, &calls, &index), VEK_TIMER_CALLBACK_FAILED);
    MachineFailService("CreateThread", 0);
    for (uint32_t row = 0; row < 32; ++row) {
        ASSERT_EQ(VekRegisterTimerCallback(Count, &period, &calls, &index), VEK_SUCCESS);
        EXPECT_EQ(index, row);
    }
    EXPECT_EQ(VekRegisterTimerCallback(Count, &period, &calls, &index), VEK_TIMER_CALLBACK_FAILED);
    EXPECT_EQ(VekUnregisterTimerCallback(5), VEK_SUCCESS);
    EXPECT_EQ(VekRegisterTimerCallback(Count, &period, &calls, &index), VEK_SUCCESS);
    EXPECT_EQ(index, 5u);
    for (uint32_t row = 0; row <= 32; ++row) {
        EXPECT_EQ(VekUnregisterTimerCallback(row), row < 32 ? VEK_SUCCESS : VEK_INVALID_PARAMETER);
    }
}

TEST(TimerThreads, OneThatOutlivesItsRowNeverCallsAgain) {
    COMPUTER computer;
    const uint32_t period = 100'000;
    uint32_t slow_calls = 0, calls = 0, index = 99;
    const auto slow = [](void* counter) {
        Count(counter);
        VekDelayMilliseconds(1'000'000);
    };
    ASSERT_EQ(VekRegisterTimerCallback(slow, &period, &slow_calls, &index), VEK_SUCCESS);
    VekDelayMilliseconds(period * 3 / 2);
    const uint64_t start = MachineTime();
    EXPECT_EQ(VekUnregisterTimerCallback(index), VEK_SUCCESS);
    EXPECT_NEAR((MachineTime() - start) / 1000, 3 * period, period / 10);

    ASSERT_EQ(VekRegisterTimerCallback(Count, &period, &calls, &index), VEK_SUCCESS);
    VekDelayMilliseconds(period * 41 / 2);
    EXPECT_EQ(VekUnregisterTimerCallback(index), VEK_SUCCESS);
    EXPECT_EQ(Load(&slow_calls), 1u);
    EXPECT_EQ(Load(&calls), 20u);
    EXPECT_EQ(MachineAllocations(), 0u);
}

TEST(SpinLockThreads, LetsOneThreadInAtATime) {
    COMPUTER computer;
    struct SHARED {
        VEK_SPIN_LOCK Lock;
        uint32_t Count;
    } shared = {};
    VekInitializeSpinLock(&shared.Lock);
    const auto work = [](void* parameter) {
        auto* s = static_cast<SHARED*>(parameter);
        for (int i = 0; i < 200; ++i) {
            VekAcquireSpinLock(&s->Lock);
            const uint32_t count = s->Count;
            VekDelayMicroseconds(2);
            s->Count = count + 1;
            VekReleaseSpinLock(&s->Lock);
        }
    };
    VEK_THREAD thread;
    ASSERT_EQ(VekCreateThread(work, &shared, &thread), VEK_SUCCESS);
    work(&shared);
    while (VekIsThreadRunning(&thread)) VekDelayMilliseconds(1);
    EXPECT_EQ(shared.Count, 400u);

    MachineFailService("CreateThread");
    EXPECT_EQ(VekCreateThread(work, &shared, &thread), VEK_THREAD_CREATION_FAILED);
    EXPECT_FALSE(VekIsThreadRunning(&thread));
    EXPECT_EQ(MachineAllocations(), 0u);
}

TEST(TimeBase, FollowsTheCounter) {
    COMPUTER computer;
    EXPECT_EQ(VekGetTimeStampsPerMillisecond(), 10'000u);
    EXPECT_NEAR(VekCalibrateTimeStamps(), 500, 20);
}

}  // namespace
