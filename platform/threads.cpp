// Threads, waits and the performance counter, all on the machine's clock.
#include <unistd.h>

#include <atomic>

#include "machine/clock.h"
#include "machine/machine.h"
#include "platform/handles.h"
#include "platform/mutexes.h"

namespace {

constexpr LONGLONG kCountsPerMicrosecond = 10;

std::atomic<DWORD> g_last_thread_id = 0x1000;

uint64_t Microseconds(DWORD milliseconds) {
    return milliseconds == INFINITE ? MACHINE_FOREVER : uint64_t{milliseconds} * 1000;
}

}  // namespace

HANDLE GetCurrentProcess() { return reinterpret_cast<HANDLE>(intptr_t{-1}); }

HANDLE GetCurrentThread() { return reinterpret_cast<HANDLE>(intptr_t{-2}); }

DWORD GetCurrentProcessId() { return getpid(); }

HANDLE CreateThread(SECURITY_ATTRIBUTES* security, SIZE_T stack_size,
                    LPTHREAD_START_ROUTINE routine, LPVOID parameter, DWORD flags, LPDWORD id) {
    if (PlatformRefuses(__func__)) return nullptr;
    if (routine == nullptr || flags != 0) {
        SetLastError(ERROR_INVALID_PARAMETER);
        return nullptr;
    }
    auto thread = MachineStartThread([=] { return routine(parameter); });
    if (!thread) {
        SetLastError(ERROR_NOT_ENOUGH_MEMORY);
        return nullptr;
    }
    if (id != nullptr) *id = ++g_last_thread_id;
    return PlatformNewHandle(std::move(thread));
}

BOOL GetExitCodeThread(HANDLE handle, LPDWORD exit_code) {
    if (PlatformRefuses(__func__)) return FALSE;
    const auto thread = PlatformObject<MACHINE_THREAD>(handle);
    if (!thread) return FALSE;
    *exit_code = MachineExitCode(*thread).value_or(STILL_ACTIVE);
    return TRUE;
}

BOOL TerminateThread(HANDLE handle, DWORD exit_code) {
    if (PlatformRefuses(__func__)) return FALSE;
    const auto thread = PlatformObject<MACHINE_THREAD>(handle);
    if (!thread) return FALSE;
    MachineTerminateThread(*thread, exit_code);
    return TRUE;
}

DWORD WaitForSingleObject(HANDLE handle, DWORD milliseconds) {
    if (PlatformRefuses(__func__)) return WAIT_FAILED;
    if (const auto mutex = PlatformObject<PLATFORM_MUTEX>(handle)) {
        return PlatformWaitForMutex(*mutex, milliseconds);
    }
    const auto thread = PlatformObject<MACHINE_THREAD>(handle);
    if (!thread) return WAIT_FAILED;
    return MachineWaitForThread(*thread, Microseconds(milliseconds)) ? WAIT_OBJECT_0 : WAIT_TIMEOUT;
}

void Sleep(DWORD milliseconds) { MachineDelay(Microseconds(milliseconds)); }

BOOL QueryPerformanceCounter(LARGE_INTEGER* count) {
    if (PlatformRefuses(__func__)) return FALSE;
    MachineTick();
    count->QuadPart = MachineTime() * kCountsPerMicrosecond;
    return TRUE;
}

BOOL QueryPerformanceFrequency(LARGE_INTEGER* frequency) {
    if (PlatformRefuses(__func__)) return FALSE;
    frequency->QuadPart = kCountsPerMicrosecond * 1'000'000;
    return TRUE;
}
