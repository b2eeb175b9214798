#include "platform/mutexes.h"

#include "machine/folder.h"
#include "machine/model.h"
#include "platform/handles.h"

namespace {

constexpr DWORD kPauseMs = 10;

}  // namespace

HANDLE CreateMutexA(SECURITY_ATTRIBUTES* security, BOOL owned, LPCSTR name) {
    if (PlatformRefuses(__func__)) return nullptr;
    if (owned || name == nullptr) {
        SetLastError(ERROR_NOT_SUPPORTED);
        return nullptr;
    }
    return PlatformNewHandle(std::make_shared<PLATFORM_MUTEX>(std::string("mutex-") + name));
}

DWORD PlatformWaitForMutex(const PLATFORM_MUTEX& mutex, DWORD milliseconds) {
    for (DWORD waited = 0; !MachineTakeMark(mutex.Mark.c_str()); waited += kPauseMs) {
        if (waited >= milliseconds) return WAIT_TIMEOUT;
        MachineWaitForOtherProcess();
        Sleep(kPauseMs);
    }
    return WAIT_OBJECT_0;
}

BOOL ReleaseMutex(HANDLE handle) {
    if (PlatformRefuses(__func__)) return FALSE;
    const auto mutex = PlatformObject<PLATFORM_MUTEX>(handle);
    if (!mutex) return FALSE;
    if (!MachineHoldsMark(mutex->Mark.c_str())) return PlatformFail(ERROR_NOT_OWNER);
    MachineDropMark(mutex->Mark.c_str());
    return TRUE;
}
