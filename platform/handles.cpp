/*
 * Keeps the table that maps handle numbers to objects of any type, and the last error of each
 * thread. PlatformNewHandle stores a shared_ptr here, PlatformObject fetches a copy and checks its
 * type, and PlatformClose removes the entry. The table's mutex guards lookups and changes but not
 * the objects themselves.
 */
#include "platform/handles.h"

#include <mutex>
#include <unordered_map>

#include "machine/clock.h"
#include "machine/events.h"
#include "platform/mutexes.h"
#include "platform/tokens.h"

namespace {

struct HANDLE_TABLE {
    std::mutex Mutex;
    // Raised by 4 before use, so the first handle is 0x104. It does not go back when handles
    // close, so a stale handle finds nothing.
    uintptr_t Next = 0x100;
    std::unordered_map<const void*, std::any> Objects;
};

HANDLE_TABLE& Table() {
    static HANDLE_TABLE& table = *new HANDLE_TABLE;  // threads may outlive main
    return table;
}

thread_local DWORD t_last_error = ERROR_SUCCESS;

}  // namespace

DWORD GetLastError() { return t_last_error; }

void SetLastError(DWORD error) { t_last_error = error; }

BOOL PlatformFail(DWORD error) {
    SetLastError(error);
    return FALSE;
}

bool PlatformRefuses(const char* service) {
    if (!MachineServiceFails(service)) return false;
    SetLastError(ERROR_GEN_FAILURE);
    return true;
}

HANDLE PlatformAddObject(std::any object) {
    HANDLE_TABLE& table = Table();
    const std::lock_guard lock(table.Mutex);
    const HANDLE handle = reinterpret_cast<HANDLE>(table.Next += 4);
    table.Objects[handle] = std::move(object);
    return handle;
}

std::any PlatformFindObject(const void* handle) {
    HANDLE_TABLE& table = Table();
    const std::lock_guard lock(table.Mutex);
    const auto found = table.Objects.find(handle);
    // The copy shares ownership, so the object outlives a removal by another thread while the
    // caller uses it.
    return found != table.Objects.end() ? found->second : std::any();
}

void PlatformRemoveObject(const void* handle) {
    HANDLE_TABLE& table = Table();
    std::unique_lock lock(table.Mutex);
    // Taking the entry out moves the object's end past the unlock; erasing it here would destroy
    // it under the mutex.
    const auto removed = table.Objects.extract(handle);
    lock.unlock();  // before the object ends, which may close handles of its own
}

size_t PlatformHandleCount() {
    HANDLE_TABLE& table = Table();
    const std::lock_guard lock(table.Mutex);
    return table.Objects.size();
}

// INVALID_HANDLE_VALUE is also the handle of the own process, and closing that does nothing.
BOOL CloseHandle(HANDLE handle) {
    if (PlatformRefuses(__func__)) return FALSE;
    if (handle == GetCurrentProcess() || handle == GetCurrentThread()) return TRUE;
    // Each kind that does not match sets ERROR_INVALID_HANDLE, so a close that succeeds on a later
    // try must put the earlier error back.
    const DWORD earlier_error = GetLastError();
    if (!PlatformClose<PLATFORM_DEVICE>(handle) && !PlatformClose<MACHINE_THREAD>(handle) &&
        !PlatformClose<PLATFORM_TOKEN>(handle) && !PlatformClose<PLATFORM_MUTEX>(handle)) {
        return FALSE;
    }
    SetLastError(earlier_error);
    return TRUE;
}
