/*
 * Keeps the machine's time in microseconds and decides who may move it. A lone working thread
 * moves it by ticks and delays; with several at work it follows real time; with none it jumps to
 * the first sleeper's due time, so waiting costs little. Threads join at their first call that
 * needs a record and leave through a pthread key's destructor. Changes to the shared worker count
 * and sleeper list are made under the mutex, taken through LockClock so that time is current, and
 * end in Settle.
 */
#include "machine/clock.h"

#include <pthread.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <utility>
#include <vector>

#include "machine/machine.h"

// All but Terminated is guarded by the clock's mutex; Away is written by the thread itself only.
struct MACHINE_THREAD {
    std::shared_ptr<MACHINE_THREAD> Self;  // while the thread lives
    std::function<uint32_t()> Routine;
    std::optional<uint32_t> ExitCode;
    std::atomic<bool> Terminated = false;
    bool Away = false;
    bool Asleep = false;
    uint64_t Due = 0;
    // Null for a plain delay; otherwise the sleep also ends once this thread has an exit code.
    const MACHINE_THREAD* Awaited = nullptr;
    std::condition_variable Wake;
};

namespace {

using REAL_CLOCK = std::chrono::steady_clock;
using LOCK = std::unique_lock<std::mutex>;

// Longer waits count as endless, which keeps the due time and the real deadline from overflowing.
constexpr uint64_t kLongestRealWaitUs = 365ull * 24 * 3600 * 1'000'000;
// As a horizon, zero makes AdvanceAlone refuse at every time. No real due time can be mistaken for
// it, as Settle wakes sleepers due at or before now.
constexpr uint64_t kRunningFreely = 0;

std::atomic<uint64_t> g_now = 0;
// A lone worker may move g_now without the mutex while it stays below this: the first due time.
std::atomic<uint64_t> g_horizon = MACHINE_FOREVER;
thread_local MACHINE_THREAD* t_self = nullptr;

struct CLOCK {
    std::mutex Mutex;
    // Threads neither away nor asleep. A started thread counts before it runs, and a woken one
    // before it gets the processor.
    uint32_t Workers = 0;
    std::vector<MACHINE_THREAD*> Sleepers;
    // While the clock runs freely, it showed AnchorTime at the real moment Anchor.
    REAL_CLOCK::time_point Anchor;
    uint64_t AnchorTime = 0;
};

CLOCK& Clock() {
    static CLOCK& clock = *new CLOCK;  // threads may outlive main
    return clock;
}

uint64_t Now() { return g_now.load(std::memory_order_relaxed); }
uint64_t Horizon() { return g_horizon.load(std::memory_order_relaxed); }

// Never moves time backwards: a failed exchange reloads now, and the loop ends once another thread
// has gone as far.
void AdvanceTo(uint64_t time) {
    uint64_t now = Now();
    while (now < time && !g_now.compare_exchange_weak(now, time, std::memory_order_relaxed)) {
    }
}

void DropAnchor() {
    Clock().Anchor = REAL_CLOCK::now();
    Clock().AnchorTime = Now();
}

// Counts from the anchor instead of adding up steps, so rounding down to whole microseconds does
// not accumulate.
void FollowRealTime() {
    if (Horizon() != kRunningFreely) return;
    const auto passed = REAL_CLOCK::now() - Clock().Anchor;
    AdvanceTo(Clock().AnchorTime + passed / std::chrono::microseconds(1));
}

LOCK LockClock() {
    LOCK lock(Clock().Mutex);
    FollowRealTime();
    return lock;
}

uint64_t FirstDue() {
    uint64_t first = MACHINE_FOREVER;
    for (const MACHINE_THREAD* sleeper : Clock().Sleepers) first = std::min(first, sleeper->Due);
    return first;
}

void WakeThoseDue() {
    std::erase_if(Clock().Sleepers, [](MACHINE_THREAD* sleeper) {
        const bool awaited_ended = sleeper->Awaited != nullptr && sleeper->Awaited->ExitCode;
        if (sleeper->Due > Now() && !awaited_ended && !sleeper->Terminated) return false;
        sleeper->Asleep = false;
        // Counted here and not by the woken thread, or time could jump on before that thread gets
        // to run.
        ++Clock().Workers;
        sleeper->Wake.notify_one();
        return true;
    });
}

// After every change, with the mutex held.
void Settle() {
    WakeThoseDue();
    // With sleepers due at 50 and 80 and nobody working, time jumps to 50, the first wakes, and 80
    // becomes the horizon.
    if (Clock().Workers == 0 && FirstDue() != MACHINE_FOREVER) {
        AdvanceTo(FirstDue());
        WakeThoseDue();
    }
    const bool freely = Clock().Workers > 1;
    // Only on the change to running freely; a new anchor at each call would drop fractions of a
    // microsecond.
    if (freely && Horizon() != kRunningFreely) DropAnchor();
    g_horizon.store(freely ? kRunningFreely : FirstDue(), std::memory_order_relaxed);
}

void Leave(void* record) {
    auto* thread = static_cast<MACHINE_THREAD*>(record);
    // The record owns itself until here. Declared before the lock, this reference outlasts it, so
    // the record survives Settle.
    const std::shared_ptr<MACHINE_THREAD> last_reference = std::move(thread->Self);
    t_self = nullptr;
    const LOCK lock = LockClock();
    // RunThread has already uncounted a thread that returned normally; one that was terminated, or
    // merely adopted, is still counted.
    if (!thread->Away) --Clock().Workers;
    Settle();
}

// Makes the record the calling thread's, until that ends in whatever way.
void Adopt(MACHINE_THREAD* thread) {
    static const pthread_key_t key = [] {
        pthread_key_t created;
        pthread_key_create(&created, Leave);
        return created;
    }();
    pthread_setspecific(key, thread);
    t_self = thread;
}

std::shared_ptr<MACHINE_THREAD> NewWorker() {
    auto thread = std::make_shared<MACHINE_THREAD>();
    // A deliberate cycle that keeps the record alive without any outside owner; Leave breaks it.
    thread->Self = thread;
    const LOCK lock = LockClock();
    ++Clock().Workers;
    Settle();
    return thread;
}

MACHINE_THREAD& Self() {
    if (t_self == nullptr) Adopt(NewWorker().get());
    return *t_self;
}

// Stops short of the horizon, because reaching it means waking someone under the mutex. At 40 with
// horizon 50, 9 is granted and 10 refused. Comparing with the difference avoids overflow.
bool AdvanceAlone(const MACHINE_THREAD& self, uint64_t microseconds) {
    const uint64_t now = Now();
    const uint64_t horizon = Horizon();
    if (self.Away || now >= horizon || microseconds >= horizon - now) return false;
    g_now.fetch_add(microseconds, std::memory_order_relaxed);
    return true;
}

// Returns when the time is up, the awaited thread has an exit code or the caller is terminated.
// With zero microseconds, Settle wakes the caller at once and no real wait happens.
void Sleep(MACHINE_THREAD& self, uint64_t microseconds, const MACHINE_THREAD* awaited) {
    LOCK lock = LockClock();
    const bool endless = microseconds > kLongestRealWaitUs;
    self.Due = endless ? MACHINE_FOREVER : Now() + microseconds;
    self.Awaited = awaited;
    self.Asleep = true;
    Clock().Sleepers.push_back(&self);
    if (!self.Away) --Clock().Workers;
    Settle();

    const auto awake = [&] { return !self.Asleep; };
    if (endless) {
        // The real wait also covers a lone worker that computes without ticking: virtual time then
        // stands still, and the sleeper itself moves it to its due time.
        self.Wake.wait(lock, awake);
    } else if (!self.Wake.wait_for(lock, std::chrono::microseconds(microseconds), awake)) {
        FollowRealTime();
        AdvanceTo(self.Due);
        // Real time goes on from the due time; this Settle also takes the caller off the sleeper
        // list.
        DropAnchor();
        Settle();
    }
    // Waking counted this thread as a worker, which an away thread must not remain.
    if (!self.Away) return;
    FollowRealTime();
    --Clock().Workers;
    Settle();
}

// Call without the mutex: pthread_exit runs Leave, which locks it.
void EndIfTerminated(const MACHINE_THREAD& self) {
    if (self.Terminated.load(std::memory_order_relaxed)) pthread_exit(nullptr);
}

void* RunThread(void* record) {
    auto* thread = static_cast<MACHINE_THREAD*>(record);
    Adopt(thread);
    EndIfTerminated(*thread);
    const uint32_t exit_code = thread->Routine();
    const LOCK lock = LockClock();
    // An exit code set by MachineTerminateThread comes first and stays.
    if (!thread->ExitCode) thread->ExitCode = exit_code;
    // In the same step, or whoever sees the exit code could go on beside a worker that is none.
    if (!std::exchange(thread->Away, true)) --Clock().Workers;
    Settle();
    return nullptr;
}

}  // namespace

uint64_t MachineTime() {
    if (Horizon() != kRunningFreely) return Now();
    const LOCK lock = LockClock();
    // Real time may have passed a due time, so sleepers are woken before the time is returned.
    Settle();
    return Now();
}

void MachineTick() {
    const MACHINE_THREAD& self = Self();
    // An away thread does not move time, and a freely running clock moves by itself.
    if (AdvanceAlone(self, 1) || self.Away || Horizon() == kRunningFreely) return;
    const LOCK lock = LockClock();
    AdvanceTo(Now() + 1);
    Settle();
}

void MachineDelay(uint64_t microseconds) {
    MACHINE_THREAD& self = Self();
    if (!AdvanceAlone(self, microseconds)) Sleep(self, microseconds, nullptr);
    EndIfTerminated(self);
}

// Does not nest: after two calls with true, one with false brings the thread back.
void MachineAway(bool away) {
    MACHINE_THREAD& self = Self();
    if (self.Away == away) return;
    const LOCK lock = LockClock();
    self.Away = away;
    away ? --Clock().Workers : ++Clock().Workers;
    Settle();
}

void MachineResetClock() {
    Self();
    const LOCK lock = LockClock();
    const uint64_t before = g_now.exchange(0, std::memory_order_relaxed);
    for (MACHINE_THREAD* sleeper : Clock().Sleepers) {
        // Keeps the remaining wait: at time 100, a due time of 130 becomes 30.
        if (sleeper->Due != MACHINE_FOREVER) sleeper->Due -= std::min(sleeper->Due, before);
    }
    // Settle would not do this if the clock already ran freely, and the old anchor would bring the
    // old time back.
    DropAnchor();
    Settle();
}

std::shared_ptr<MACHINE_THREAD> MachineStartThread(std::function<uint32_t()> routine) {
    Self();  // or the new thread would believe that it works alone
    std::shared_ptr<MACHINE_THREAD> thread = NewWorker();
    thread->Routine = std::move(routine);
    pthread_t started;
    if (pthread_create(&started, nullptr, RunThread, thread.get()) == 0) {
        pthread_detach(started);
        return thread;
    }
    // Without a thread, Leave never runs, so the self-reference and the worker count are undone
    // here.
    thread->Self.reset();
    const LOCK lock = LockClock();
    --Clock().Workers;
    Settle();
    return nullptr;
}

std::optional<uint32_t> MachineExitCode(const MACHINE_THREAD& thread) {
    const LOCK lock = LockClock();
    return thread.ExitCode;
}

bool MachineWaitForThread(const MACHINE_THREAD& thread, uint64_t microseconds) {
    MACHINE_THREAD& self = Self();
    // Sleeps even if the thread has already ended; Settle then wakes the caller at once.
    Sleep(self, microseconds, &thread);
    EndIfTerminated(self);
    return MachineExitCode(thread).has_value();
}

// The exit code is visible at once, but the thread itself ends only at its next delay or wait, or
// when woken from the current one. Until then it may still run and counts as a worker.
void MachineTerminateThread(MACHINE_THREAD& thread, uint32_t exit_code) {
    const LOCK lock = LockClock();
    if (thread.ExitCode) return;
    thread.ExitCode = exit_code;
    thread.Terminated = true;
    Settle();
}
