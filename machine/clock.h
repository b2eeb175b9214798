// The clock's side for the rest of the machine and for the platform: ticks and threads.
// A thread that works alone moves the clock; while several work it runs like a real one; when
// nobody works it jumps to the first thread that is due. A thread that was not started here
// counts from its first tick or delay.
#pragma once
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>

constexpr uint64_t MACHINE_FOREVER = UINT64_MAX;

// What a register access or a look at the time stamp costs: one microsecond.
void MachineTick();
// Back to 0. Threads that sleep keep the rest of their delay.
void MachineResetClock();

struct MACHINE_THREAD;

// Null: the system refused. The thread lives on when its record is dropped.
std::shared_ptr<MACHINE_THREAD> MachineStartThread(std::function<uint32_t()> routine);
// Nothing while it runs.
std::optional<uint32_t> MachineExitCode(const MACHINE_THREAD& thread);
// A delay that the thread's end cuts short. True: it has ended.
bool MachineWaitForThread(const MACHINE_THREAD& thread, uint64_t microseconds);
// It has this exit code at once, and goes no further than its present or next delay.
void MachineTerminateThread(MACHINE_THREAD& thread, uint32_t exit_code);
