/*
 * Tests how simulated time passes while threads sleep, work, spin, stand aside or are terminated.
 * Each test begins with MachineStart, which dismantles the computer before it and sets the clock
 * back, so the times it checks count from 0. The thread bodies report through exit codes and
 * atomics, which the test thread reads once its waits are over.
 */
#include "machine/clock.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>
#include <vector>

#include "machine/machine.h"

namespace {

constexpr uint64_t kSecond = 1'000'000;
constexpr uint64_t kHour = 3600 * kSecond;  // a test that really waited so long would be noticed

TEST(ClockThreads, ALoneThreadMovesItExactly) {
    MachineStart("");
    MachineDelay(kHour);
    MachineTick();
    EXPECT_EQ(MachineTime(), kHour + 1);
}

TEST(ClockThreads, SleepersWakeInTheOrderOfTheirDueTimes) {
    MachineStart("");
    // Each sleeper takes the next rank as it wakes and returns it, so the exit codes show the
    // order: 1 hour gives 0, 2 hours give 1.
    std::atomic<uint32_t> next_rank = 0;
    std::vector<std::shared_ptr<MACHINE_THREAD>> threads;
    for (const uint64_t hours : {3, 1, 2}) {
        threads.push_back(MachineStartThread([&next_rank, hours] {
            MachineDelay(hours * kHour);
            return next_rank++;
        }));
    }
    // Two and a half hours, past two of the sleepers but short of the third, so this wait must run
    // out.
    EXPECT_FALSE(MachineWaitForThread(*threads[0], kHour * 5 / 2));
    EXPECT_EQ(MachineExitCode(*threads[1]), 0u);
    EXPECT_EQ(MachineExitCode(*threads[2]), 1u);
    EXPECT_TRUE(MachineWaitForThread(*threads[0], 100 * kHour));
    EXPECT_EQ(MachineTime() / kHour, 3u);
}

TEST(ClockThreads, ItDoesNotJumpWhileAnotherThreadWorks) {
    MachineStart("");
    const auto worker = MachineStartThread([] {
        // A real sleep that the clock is not told of, so the thread still counts as working.
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        return 0;
    });
    EXPECT_TRUE(MachineWaitForThread(*worker, kHour));
    EXPECT_LT(MachineTime(), kHour);
}

TEST(ClockThreads, ADelayEndsInRealTimeBesideAThreadThatNeverWaits) {
    MachineStart("");
    std::atomic<bool> stop = false;
    const auto spinner = MachineStartThread([&] {
        while (!stop) std::this_thread::yield();
        return 0;
    });
    MachineDelay(2000);
    EXPECT_GE(MachineTime(), 2000u);
    // Must come before the wait without limit, as the spinner ends only when it sees this.
    stop = true;
    EXPECT_TRUE(MachineWaitForThread(*spinner, MACHINE_FOREVER));
}

TEST(ClockThreads, ItNeverRunsBackwardsOrEndsADelayEarly) {
    MachineStart("");
    std::vector<std::shared_ptr<MACHINE_THREAD>> threads;
    for (const uint64_t pause : {0, 1, 7, 300}) {
        threads.push_back(MachineStartThread([pause] {
            uint32_t faults = 0;
            for (int i = 0; i < 300; ++i) {
                const uint64_t before = MachineTime();
                MachineTick();
                MachineDelay(pause);
                // A pause of 0 checks just that time has not gone back.
                faults += MachineTime() < before + pause;
            }
            return faults;
        }));
    }
    for (const auto& thread : threads) {
        MachineWaitForThread(*thread, MACHINE_FOREVER);
        EXPECT_EQ(MachineExitCode(*thread), 0u);
    }
}

TEST(ClockThreads, AThreadThatIsAwayHoldsNobodyUp) {
    MachineStart("");
    std::thread stranger([] { MachineDelay(kHour); });
    MachineAway(true);
    stranger.join();
    MachineAway(false);
    EXPECT_GE(MachineTime(), kHour);
}

TEST(ClockThreads, ATerminatedThreadDoesNotComeBackFromItsDelay) {
    MachineStart("");
    std::atomic<bool> came_back = false;
    const auto thread = MachineStartThread([&] {
        MachineDelay(2 * kHour);
        came_back = true;
        return 1;
    });
    MachineDelay(kHour);
    MachineTerminateThread(*thread, 7);
    // Lasts until hour 3, past the hour 2 at which the terminated thread was due.
    MachineDelay(2 * kHour);
    EXPECT_FALSE(came_back);
    EXPECT_EQ(MachineExitCode(*thread), 7u);
}

}  // namespace
