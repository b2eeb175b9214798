// What the system says about itself, its heap, the debugger, restart and console commands.
#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <vector>

#include "machine/bus/memory.h"
#include "machine/computer.h"
#include "machine/system/console.h"
#include "machine/system/driver_service.h"
#include "platform/handles.h"

static_assert(sizeof(OSVERSIONINFOA) == 148 && sizeof(MEMORYSTATUSEX) == 64);
static_assert(sizeof(SYSTEM_LOGICAL_PROCESSOR_INFORMATION) == 32);

namespace {

constexpr DWORD kPageBytes = 4096;
constexpr uint32_t kProcessorsPerGroup = 64;

char g_process_heap;

// The length without the terminating zero, or, when the text does not fit, the size needed.
DWORD DeliverText(const char* text, LPSTR buffer, DWORD size) {
    const DWORD length = std::strlen(text);
    if (buffer == nullptr || size <= length) return length + 1;
    std::memcpy(buffer, text, length + 1);
    return length;
}

// The cores of the first processor group, then their package.
std::vector<SYSTEM_LOGICAL_PROCESSOR_INFORMATION> Processors() {
    const MACHINE_SYSTEM& system = MachineSystem();
    std::vector<SYSTEM_LOGICAL_PROCESSOR_INFORMATION> records;
    ULONG_PTR package = 0;
    uint32_t next = 0;
    for (uint32_t core = 0; core < system.Cores && next < kProcessorsPerGroup; ++core) {
        ULONG_PTR mask = 0;
        const uint32_t end = std::min(next + system.ThreadsPerCore, kProcessorsPerGroup);
        while (next < end) mask |= ULONG_PTR{1} << next++;
        records.push_back({mask, RelationProcessorCore, {}});
        package |= mask;
    }
    if (package != 0) records.push_back({package, RelationProcessorPackage, {}});
    return records;
}

}  // namespace

HANDLE GetProcessHeap() { return &g_process_heap; }

LPVOID HeapAlloc(HANDLE heap, DWORD flags, SIZE_T size) {
    if (heap != GetProcessHeap() || PlatformRefuses(__func__)) return nullptr;
    return MachineAllocate(size, (flags & HEAP_ZERO_MEMORY) != 0);
}

BOOL HeapFree(HANDLE heap, DWORD flags, LPVOID block) {
    if (heap != GetProcessHeap()) return PlatformFail(ERROR_INVALID_HANDLE);
    MachineFree(block);
    return TRUE;
}

BOOL GetVersionExA(OSVERSIONINFOA* version) {
    if (PlatformRefuses(__func__)) return FALSE;
    if (version->dwOSVersionInfoSize != sizeof *version) {
        return PlatformFail(ERROR_INSUFFICIENT_BUFFER);
    }
    const MACHINE_SYSTEM& system = MachineSystem();
    *version = {
        sizeof *version, system.MajorVersion, system.MinorVersion, 0, system.PlatformId, ""};
    return TRUE;
}

void GetSystemInfo(SYSTEM_INFO* information) {
    const MACHINE_SYSTEM& system = MachineSystem();
    *information = {system.Architecture, kPageBytes, system.Cores * system.ThreadsPerCore};
}

BOOL GlobalMemoryStatusEx(MEMORYSTATUSEX* status) {
    if (PlatformRefuses(__func__)) return FALSE;
    if (status->dwLength != sizeof *status) return PlatformFail(ERROR_INVALID_PARAMETER);
    const uint64_t total = MachineSystem().MemoryBytes;
    *status = {.dwLength = sizeof *status,
               .dwMemoryLoad = 50,
               .ullTotalPhys = total,
               .ullAvailPhys = total / 2,
               .Unused = {}};
    return TRUE;
}

BOOL GetLogicalProcessorInformation(SYSTEM_LOGICAL_PROCESSOR_INFORMATION* records, PDWORD size) {
    if (PlatformRefuses(__func__)) return FALSE;
    const auto processors = Processors();
    const DWORD room = *size;
    *size = processors.size() * sizeof *records;
    if (records == nullptr || room < *size) return PlatformFail(ERROR_INSUFFICIENT_BUFFER);
    std::ranges::copy(processors, records);
    return TRUE;
}

UINT GetSystemDirectoryA(LPSTR buffer, UINT size) {
    if (PlatformRefuses(__func__)) return 0;
    return DeliverText(MACHINE_SYSTEM_DIRECTORY, buffer, size);
}

DWORD GetEnvironmentVariableA(LPCSTR name, LPSTR buffer, DWORD size) {
    const char* value = std::getenv(name);
    if (value == nullptr) return PlatformFail(ERROR_ENVVAR_NOT_FOUND);
    SetLastError(ERROR_SUCCESS);  // so that an empty value can be told from none
    return DeliverText(value, buffer, size);
}

void OutputDebugStringA(LPCSTR text) {
    if (text != nullptr) MachineTellDebugger(text);
}

BOOL ExitWindowsEx(UINT flags, DWORD reason) {
    if (PlatformRefuses(__func__)) return FALSE;
    if (flags != EWX_REBOOT) return PlatformFail(ERROR_NOT_SUPPORTED);
    MACHINE_SYSTEM& system = MachineSystem();
    if (system.PlatformId == VER_PLATFORM_WIN32_NT && !system.ShutdownPrivilege) {
        return PlatformFail(ERROR_PRIVILEGE_NOT_HELD);
    }
    ++system.Restarts;
    MachineRestart();
    return TRUE;
}

// The linker sends every call of system() here. The machine's console knows one command.
extern "C" int __wrap_system(const char* command) {
    if (command == nullptr || std::strcmp(command, "cls") != 0) return 1;
    ++MachineSystem().ScreenClears;
    MachineClearConsole();
    return 0;
}
