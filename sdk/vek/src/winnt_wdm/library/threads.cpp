// Periodic timers, threads, spin locks and the time base.
#include <windows.h>

#include "vek/os.h"
#include "winnt_wdm/library/os_state.h"

namespace {

constexpr uint32_t kTimerCount = 32;

// A thread may outlive its row of the table, so each registration has a record of its own.
struct TIMER {
    uint32_t Holders;  // the row and the thread; whoever leaves last frees the record
    uint32_t Running;
    VEK_TIMER_CALLBACK* Callback;
    void* Context;
    uint32_t Period;
};

struct VEK_TIMER_SLOT {
    TIMER* Timer;  // null: the row is free
    HANDLE Thread;
};

VEK_TIMER_SLOT timer_table[kTimerCount];

struct THREAD_START {
    VEK_THREAD_ROUTINE* Routine;
    void* Parameter;
};

// 0 until first used; threads that meet here compute the same value.
uint64_t stamps_per_millisecond = 0;
uint64_t stamps_per_short_delay = 0;

volatile LONG* Interlocked(uint32_t* word) { return reinterpret_cast<volatile LONG*>(word); }

bool IsRunning(const TIMER* timer) { return __atomic_load_n(&timer->Running, __ATOMIC_ACQUIRE); }

void Leave(TIMER* timer) {
    if (VekAtomicDecrement(&timer->Holders) == 0) VekFreeMemory(timer);
}

DWORD WINAPI _VekTimerThread(LPVOID parameter) {
    auto* timer = static_cast<TIMER*>(parameter);
    while (IsRunning(timer)) {
        Sleep(timer->Period);
        if (IsRunning(timer)) timer->Callback(timer->Context);
    }
    Leave(timer);
    return 0;
}

VEK_STATUS RegisterTimer(VEK_TIMER_CALLBACK* callback, const uint32_t* period, void* context,
                         uint32_t* index) {
    uint32_t row = 0;
    while (row < kTimerCount && timer_table[row].Timer != nullptr) ++row;
    if (row == kTimerCount) return VEK_TIMER_CALLBACK_FAILED;
    if (callback == nullptr || period == nullptr || index == nullptr) return VEK_INVALID_PARAMETER;

    TIMER* timer = VekAllocate<TIMER>();
    if (timer == nullptr) return VEK_TIMER_CALLBACK_FAILED;
    *timer = {
        .Holders = 2, .Running = 1, .Callback = callback, .Context = context, .Period = *period};
    HANDLE thread = CreateThread(nullptr, 0, _VekTimerThread, timer, 0, nullptr);
    if (thread == nullptr) {
        VekFreeMemory(timer);
        return VEK_TIMER_CALLBACK_FAILED;
    }
    timer_table[row] = {timer, thread};
    *index = row;
    return VEK_SUCCESS;
}

DWORD WINAPI RunThread(LPVOID parameter) {
    const THREAD_START start = *static_cast<THREAD_START*>(parameter);
    VekFreeMemory(parameter);
    start.Routine(start.Parameter);
    return 0;
}

}  // namespace

void _VekClearTimerTable() {
    for (VEK_TIMER_SLOT& row : timer_table) row = {};
}

VEK_STATUS VekRegisterTimerCallback(VEK_TIMER_CALLBACK* callback, const uint32_t* period,
                                    void* context, uint32_t* index) {
    const VEK_STATUS status = RegisterTimer(callback, period, context, index);
    VekDebugPrint(VEK_TRACE_OS, "Callback registration return code: %x\n", status);
    return status;
}

VEK_STATUS VekUnregisterTimerCallback(uint32_t index) {
    if (index >= kTimerCount || timer_table[index].Timer == nullptr) return VEK_INVALID_PARAMETER;
    VEK_TIMER_SLOT& row = timer_table[index];
    __atomic_store_n(&row.Timer->Running, 0, __ATOMIC_RELEASE);
    const uint64_t patience = uint64_t{3} * row.Timer->Period;
    WaitForSingleObject(row.Thread,
                        static_cast<DWORD>(patience < INFINITE ? patience : INFINITE - 1));
    CloseHandle(row.Thread);
    Leave(row.Timer);
    row = {};
    return VEK_SUCCESS;
}

VEK_STATUS VekCreateThread(VEK_THREAD_ROUTINE* routine, void* parameter, VEK_THREAD* thread) {
    if (routine == nullptr || thread == nullptr) return VEK_INVALID_PARAMETER;
    *thread = {};
    THREAD_START* start = VekAllocate<THREAD_START>();
    if (start == nullptr) return VEK_THREAD_CREATION_FAILED;
    *start = {routine, parameter};
    DWORD id = 0;
    HANDLE handle = CreateThread(nullptr, 0, RunThread, start, 0, &id);
    if (handle == nullptr) {
        VekFreeMemory(start);
        return VEK_THREAD_CREATION_FAILED;
    }
    *thread = {handle, id};
    return VEK_SUCCESS;
}

bool VekIsThreadRunning(const VEK_THREAD* thread) {
    DWORD exit_code = 0;
    return thread != nullptr && GetExitCodeThread(thread->Handle, &exit_code) &&
           exit_code == STILL_ACTIVE;
}

VEK_STATUS VekTerminateThread(VEK_THREAD* thread) {
    return thread != nullptr && TerminateThread(thread->Handle, 0) ? VEK_SUCCESS
                                                                   : VEK_RESOURCE_UNAVAILABLE;
}

void VekInitializeSpinLock(VEK_SPIN_LOCK* lock) {
    if (lock != nullptr) *lock = {.Word = 0, .Initialized = 1, .Held = 0};
}

void VekAcquireSpinLock(VEK_SPIN_LOCK* lock) {
    if (lock == nullptr || lock->Initialized != 1) return;
    while (VekAtomicCompareExchange(&lock->Word, 0, 1) == 1) VekDelayMicroseconds(1);
    lock->Held = 1;
}

void VekReleaseSpinLock(VEK_SPIN_LOCK* lock) {
    if (lock == nullptr || lock->Initialized != 1 || lock->Held != 1) return;
    lock->Held = 0;
    __atomic_store_n(&lock->Word, 0, __ATOMIC_RELEASE);
}

void VekUninitializeSpinLock(VEK_SPIN_LOCK* lock) {
    if (lock != nullptr && lock->Initialized == 1) *lock = {};
}

uint32_t VekAtomicIncrement(uint32_t* word) {
    return word == nullptr ? 0 : InterlockedIncrement(Interlocked(word));
}

uint32_t VekAtomicDecrement(uint32_t* word) {
    return word == nullptr ? 0 : InterlockedDecrement(Interlocked(word));
}

uint32_t VekAtomicCompareExchange(uint32_t* word, uint32_t expected, uint32_t value) {
    if (word == nullptr) return 0;
    return InterlockedCompareExchange(Interlocked(word), static_cast<LONG>(value),
                                      static_cast<LONG>(expected));
}

uint64_t VekGetTimeStamp() {
    LARGE_INTEGER count = {};
    QueryPerformanceCounter(&count);
    return count.QuadPart;
}

uint64_t VekGetTimeStampsPerMillisecond() {
    uint64_t stamps = __atomic_load_n(&stamps_per_millisecond, __ATOMIC_RELAXED);
    if (stamps != 0) return stamps;
    LARGE_INTEGER frequency = {};
    QueryPerformanceFrequency(&frequency);
    stamps = frequency.QuadPart / 1000;
    __atomic_store_n(&stamps_per_millisecond, stamps, __ATOMIC_RELAXED);
    return stamps;
}

uint64_t VekCalibrateTimeStamps() {
    constexpr uint32_t kWarmUpSamples = 10;
    constexpr uint32_t kCountedSamples = 20;
    uint64_t stamps = __atomic_load_n(&stamps_per_short_delay, __ATOMIC_RELAXED);
    if (stamps != 0) return stamps;
    for (uint32_t sample = 0; sample < kWarmUpSamples + kCountedSamples; ++sample) {
        const uint64_t start = VekGetTimeStamp();
        VekDelayMicroseconds(50);
        const uint64_t end = VekGetTimeStamp();
        if (sample >= kWarmUpSamples) stamps += end - start;
    }
    stamps /= kCountedSamples;
    __atomic_store_n(&stamps_per_short_delay, stamps, __ATOMIC_RELAXED);
    return stamps;
}
