// The one table of handles behind all services, and what their bodies share.
#pragma once
#include <windows.h>

#include <any>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

// A handle stands for a shared_ptr to an object of any type; it is never given out twice.
HANDLE PlatformAddObject(std::any object);
std::any PlatformFindObject(const void* handle);
void PlatformRemoveObject(const void* handle);

template <typename OBJECT>
HANDLE PlatformNewHandle(std::shared_ptr<OBJECT> object) {
    return PlatformAddObject(std::move(object));
}

// Null, with ERROR_INVALID_HANDLE as the last error, for a closed handle or one of another kind.
template <typename OBJECT>
std::shared_ptr<OBJECT> PlatformObject(const void* handle) {
    std::any found = PlatformFindObject(handle);
    if (auto* object = std::any_cast<std::shared_ptr<OBJECT>>(&found)) return std::move(*object);
    SetLastError(ERROR_INVALID_HANDLE);
    return nullptr;
}

template <typename OBJECT>
BOOL PlatformClose(const void* handle) {
    if (!PlatformObject<OBJECT>(handle)) return FALSE;
    PlatformRemoveObject(handle);
    return TRUE;
}

// Handles open in this process, for tests that look for a forgotten one.
size_t PlatformHandleCount();

// Sets the last error and answers FALSE.
BOOL PlatformFail(DWORD error);
// True, with the last error set, when a test wants the service to fail (MachineFailService).
bool PlatformRefuses(const char* service);

// A device that CreateFileA has opened. A kind of device is a row of kDeviceKinds in devices.cpp:
// a function that answers null for a name which is not its own.
struct PLATFORM_CONTROL {
    DWORD Code;
    void* Input;
    DWORD InputSize;
    void* Output;
    DWORD OutputSize;
    DWORD Returned;  // 0 before
};
struct PLATFORM_DEVICE {
    std::function<DWORD(PLATFORM_CONTROL& control)> Control;  // answers an error, or 0
};

// A handle of the key at this path below the local machine's; null when there is no such key.
HKEY PlatformOpenKey(std::string_view path);

std::u16string PlatformWiden(std::string_view text);
std::string PlatformNarrow(std::u16string_view wide);
