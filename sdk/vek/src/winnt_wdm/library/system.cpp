// Questions about the running system and its user, and the few things that can be asked of it.
#include <windows.h>

#include <bit>
#include <cstdlib>

#include "vek/os.h"
#include "winnt_wdm/library/adapter_os.h"

namespace {

bool QueryVersion(OSVERSIONINFOA* version) {
    *version = {};
    version->dwOSVersionInfoSize = sizeof *version;
    return GetVersionExA(version);
}

// These systems know neither administrators nor privileges.
bool IsWindows9x() {
    OSVERSIONINFOA version;
    return QueryVersion(&version) && version.dwPlatformId == VER_PLATFORM_WIN32_WINDOWS;
}

VEK_OS_TYPE TypeOfArchitecture(WORD architecture) {
    if (architecture == PROCESSOR_ARCHITECTURE_IA64) {
        VekDebugPrint(VEK_TRACE_OS, "64 bit Windows Detected\n");
        return VEK_OS_WINDOWS_IA64;
    }
    if (architecture == PROCESSOR_ARCHITECTURE_AMD64 ||
        architecture == PROCESSOR_ARCHITECTURE_IA32_ON_WIN64) {
        VekDebugPrint(VEK_TRACE_OS, "x86-64 processor on 64-bit Windows Detected\n");
        return VEK_OS_WINDOWS_X64;
    }
    VekDebugPrint(VEK_TRACE_OS, "32 bit Windows Detected\n");
    return VEK_OS_WINDOWS_32;
}

VEK_OS_TYPE TypeOf(const OSVERSIONINFOA& version, WORD architecture) {
    if (version.dwPlatformId == VER_PLATFORM_WIN32_WINDOWS) return VEK_OS_WINDOWS_9X;
    if (version.dwPlatformId != VER_PLATFORM_WIN32_NT) return VEK_OS_UNKNOWN;
    if (version.dwMajorVersion > 5 ||
        (version.dwMajorVersion == 5 && version.dwMinorVersion >= 1)) {
        return TypeOfArchitecture(architecture);
    }
    return version.dwMajorVersion == 4 ? VEK_OS_WINDOWS_NT4 : VEK_OS_WINDOWS_2000;
}

// The thread's token, or the process's when the thread has none; null after a failure.
HANDLE OpenToken(DWORD access) {
    HANDLE token = nullptr;
    if (OpenThreadToken(GetCurrentThread(), access, TRUE, &token)) return token;
    if (GetLastError() != ERROR_NO_TOKEN) return nullptr;
    return OpenProcessToken(GetCurrentProcess(), access, &token) ? token : nullptr;
}

// For FreeSid; null after a failure.
PSID MakeAdministratorsSid() {
    SID_IDENTIFIER_AUTHORITY authority = SECURITY_NT_AUTHORITY;
    PSID sid = nullptr;
    const BOOL made = AllocateAndInitializeSid(&authority, 2, SECURITY_BUILTIN_DOMAIN_RID,
                                               DOMAIN_ALIAS_RID_ADMINS, 0, 0, 0, 0, 0, 0, &sid);
    return made ? sid : nullptr;
}

// The token of an administrator who is not elevated has the group too, but only to deny access.
bool HasAdministratorsGroup(const TOKEN_GROUPS& groups) {
    PSID administrators = MakeAdministratorsSid();
    if (administrators == nullptr) return false;
    const SID_AND_ATTRIBUTES* group = groups.Groups;
    bool found = false;
    for (DWORD i = 0; i < groups.GroupCount && !found; ++i, ++group) {
        const DWORD use = group->Attributes & (SE_GROUP_ENABLED | SE_GROUP_USE_FOR_DENY_ONLY);
        found = EqualSid(group->Sid, administrators) && use == SE_GROUP_ENABLED;
    }
    FreeSid(administrators);
    return found;
}

VEK_STATUS CheckGroups(HANDLE token) {
    DWORD size = 0;
    GetTokenInformation(token, TokenGroups, nullptr, 0, &size);
    if (size == 0) return VEK_ACCESS_DENIED;
    auto* groups = static_cast<TOKEN_GROUPS*>(VekAllocateMemory(size));
    if (groups == nullptr) return VEK_ALLOCATION_FAILED;
    const bool allowed = GetTokenInformation(token, TokenGroups, groups, size, &size) &&
                         HasAdministratorsGroup(*groups);
    VekFreeMemory(groups);
    return allowed ? VEK_SUCCESS : VEK_ACCESS_DENIED;
}

constexpr uint32_t kAssumedCpuCount = 1;

uint32_t AssumeOneCpu(const char* reason) {
    VekDebugPrint(VEK_TRACE_OS, "VekGetLogicalCpuCount: %s\n", reason);
    return kAssumedCpuCount;
}

uint32_t AssumeOneCpuAfterSystemError() {
    VekDebugPrint(VEK_TRACE_OS,
                  "VekGetLogicalCpuCount: Error, unknown error when execute "
                  "GetLogicalProcessorInformation function: %lu\n",
                  static_cast<unsigned long>(GetLastError()));
    return kAssumedCpuCount;
}

uint32_t CountLogicalCpus(SYSTEM_LOGICAL_PROCESSOR_INFORMATION* records, DWORD size) {
    if (!GetLogicalProcessorInformation(records, &size)) return AssumeOneCpuAfterSystemError();
    uint32_t count = 0;
    for (size_t i = 0; i < size / sizeof *records; ++i) {
        if (records[i].Relationship != RelationProcessorCore) continue;
        count += std::popcount(records[i].ProcessorMask);
    }
    return count;
}

}  // namespace

bool OsVersionInfo(VEK_OS_TYPE* type) {
    OSVERSIONINFOA version;
    if (!QueryVersion(&version)) {
        VekDebugPrint(VEK_TRACE_OS, "Cannot get OS Version. Error code: %d\n",
                      static_cast<int>(GetLastError()));
        return false;
    }
    VekDebugPrint(VEK_TRACE_OS, "OsVersionInfo: %d, Minor: %d, Platform %d, WIN32_NT: %d\n",
                  static_cast<int>(version.dwMajorVersion),
                  static_cast<int>(version.dwMinorVersion), static_cast<int>(version.dwPlatformId),
                  static_cast<int>(VER_PLATFORM_WIN32_NT));
    SYSTEM_INFO information = {};
    GetSystemInfo(&information);
    const VEK_OS_TYPE found = TypeOf(version, information.wProcessorArchitecture);
    if (type != nullptr) *type = found;
    return found == VEK_OS_WINDOWS_2000 || found == VEK_OS_WINDOWS_32 ||
           found == VEK_OS_WINDOWS_X64;
}

VEK_STATUS VekCheckAdministratorRights() {
    if (IsWindows9x()) return VEK_SUCCESS;
    HANDLE token = OpenToken(TOKEN_QUERY);
    if (token == nullptr) return VEK_ACCESS_DENIED;
    const VEK_STATUS status = CheckGroups(token);
    CloseHandle(token);
    return status;
}

bool VekIsUserAdministrator() {
    PSID administrators = MakeAdministratorsSid();
    if (administrators == nullptr) return false;
    BOOL is_member = FALSE;
    const BOOL checked = CheckTokenMembership(nullptr, administrators, &is_member);
    FreeSid(administrators);
    return checked && is_member;
}

bool VekIsNanoServer() {
    constexpr char kKey[] = "Software\\Microsoft\\Windows NT\\CurrentVersion\\Server\\ServerLevels";
    char value[256] = {};  // a number, which reads as one character
    return _VekReadLocalMachineRegistryString(kKey, "NanoServer", value, sizeof value) ==
               VEK_SUCCESS &&
           value[0] == 1;
}

uint32_t VekGetLogicalCpuCount() {
    DWORD size = 0;
    if (GetLogicalProcessorInformation(nullptr, &size)) return AssumeOneCpu("Allocation error");
    if (GetLastError() != ERROR_INSUFFICIENT_BUFFER) return AssumeOneCpuAfterSystemError();
    if (size == 0) return AssumeOneCpu("Error, buffer length returned by the function is 0!");
    auto* records = static_cast<SYSTEM_LOGICAL_PROCESSOR_INFORMATION*>(VekAllocateMemory(size));
    if (records == nullptr) return AssumeOneCpu("Error, cannot allocate memory!");
    const uint32_t count = CountLogicalCpus(records, size);
    VekFreeMemory(records);
    return count;
}

uint64_t VekGetPhysicalMemorySize() {
    MEMORYSTATUSEX status = {};
    status.dwLength = sizeof status;
    return GlobalMemoryStatusEx(&status) ? status.ullTotalPhys : 0;
}

void VekEnableShutdownPrivilege() {
    if (IsWindows9x()) return;
    HANDLE token = OpenToken(TOKEN_WRITE);
    if (token == nullptr) return;
    TOKEN_PRIVILEGES privileges = {};
    privileges.PrivilegeCount = 1;
    privileges.Privileges[0].Attributes = SE_PRIVILEGE_ENABLED;
    if (LookupPrivilegeValueA(nullptr, "SeShutdownPrivilege", &privileges.Privileges[0].Luid)) {
        AdjustTokenPrivileges(token, FALSE, &privileges, 0, nullptr, nullptr);
    }
    CloseHandle(token);
}

void VekRestartSystem() {
    VekEnableShutdownPrivilege();
    ExitWindowsEx(EWX_REBOOT, 0);
}

void VekClearScreen() { [[maybe_unused]] const int result = system("cls"); }

uint32_t VekGetMaximumContiguousAllocationSize() { return 0x2'0000; }

bool VekIsPortIoAllowed() { return true; }

uint64_t VekGetOsRsdpAddress() { return 0; }

const char* VekGetBuildYear() {
    // The release's date, not the compiler's: two builds of one version say the same.
    constexpr const char* kBuildDate = "Dec 01 2016";
    return kBuildDate + sizeof "Mmm dd";
}

uint8_t VekCountSetBits(uint32_t value) { return static_cast<uint8_t>(std::popcount(value)); }

uint32_t VekReverseBits(uint32_t value, uint32_t count) {
    uint32_t reversed = 0;
    for (uint32_t i = 0; i < count && i < 32; ++i) reversed = reversed << 1 | (value >> i & 1);
    return reversed;
}
