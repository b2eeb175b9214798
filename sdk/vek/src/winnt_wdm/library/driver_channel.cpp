// The kernel driver's file, service and device. The first process installs and starts the service,
// later ones share it, the last one removes it.
#include <windows.h>

#include <cstdio>

#include "vek/os.h"
#include "winnt_wdm/library/os_state.h"

namespace {

constexpr char kServiceName[] = "VEK";

struct FILE_VERSION {
    int Major, Minor, Build, Revision;
};
constexpr FILE_VERSION kExpectedVersion = {1, 3, 2, 7};  // only the first two have to match

struct VEK_DRIVER_FILE_NAME {
    VEK_OS_TYPE Type;
    const char* Kind;
    const char* File;
};

constexpr VEK_DRIVER_FILE_NAME kDriverFiles[] = {
    {VEK_OS_WINDOWS_NT4, "NT4", "zrknt4.sys"},
    {VEK_OS_WINDOWS_IA64, "Win64", "zrkw64.sys"},
    {VEK_OS_WINDOWS_X64, "Win64e", "zrkw64e.sys"},
};
constexpr VEK_DRIVER_FILE_NAME kOtherDriverFile = {VEK_OS_UNKNOWN, "Win32", "zrkw32.sys"};

HANDLE channel = INVALID_HANDLE_VALUE;
bool service_is_ours = false;  // this process created or started it

const VEK_DRIVER_FILE_NAME& DriverFile(VEK_OS_TYPE type) {
    for (const VEK_DRIVER_FILE_NAME& file : kDriverFiles) {
        if (file.Type == type) return file;
    }
    return kOtherDriverFile;
}

void ReadSystemFolder(char (&folder)[MAX_PATH]) {
    const UINT length = GetSystemDirectoryA(folder, sizeof folder);
    if (length == 0 || length >= sizeof folder) folder[0] = '\0';
}

int LastError() { return static_cast<int>(GetLastError()); }

enum class VERSION_RESULT { READ, NO_FILE, NO_MEMORY, UNREADABLE };

bool ReadVersionResource(const char* path, void* resource, DWORD size, FILE_VERSION* version) {
    void* value = nullptr;
    UINT value_size = 0;
    if (!GetFileVersionInfoA(path, 0, size, resource)) return false;
    if (!VerQueryValueA(resource, "\\", &value, &value_size)) return false;
    if (value_size < sizeof(VS_FIXEDFILEINFO)) return false;
    const auto* info = static_cast<const VS_FIXEDFILEINFO*>(value);
    *version = {HIWORD(info->dwFileVersionMS), LOWORD(info->dwFileVersionMS),
                HIWORD(info->dwFileVersionLS), LOWORD(info->dwFileVersionLS)};
    return true;
}

VERSION_RESULT ReadFileVersion(const char* path, FILE_VERSION* version) {
    DWORD unused = 0;
    const DWORD size = GetFileVersionInfoSizeA(path, &unused);
    if (size == 0) return VERSION_RESULT::NO_FILE;
    void* resource = VekAllocateMemory(size);
    if (resource == nullptr) return VERSION_RESULT::NO_MEMORY;
    const bool read = ReadVersionResource(path, resource, size, version);
    VekFreeMemory(resource);
    return read ? VERSION_RESULT::READ : VERSION_RESULT::UNREADABLE;
}

SC_HANDLE CreateDriverService(SC_HANDLE manager, const char* path) {
    SC_HANDLE service =
        CreateServiceA(manager, kServiceName, "Vek Service ", SERVICE_ALL_ACCESS,
                       SERVICE_KERNEL_DRIVER, SERVICE_DEMAND_START, SERVICE_ERROR_NORMAL, path,
                       nullptr, nullptr, nullptr, nullptr, nullptr);
    service_is_ours = service != nullptr;
    return service;
}

void TraceFailedCreation(int error) {
    VekDebugPrint(VEK_TRACE_OS, "ServiceHandle is NULL - create failed %d\n", error);
}

// A service that does not start may name another file, so it is installed anew for the next run.
// One that runs already is only marked for deletion by this, and its driver stays available.
void ReinstallService(SC_HANDLE manager, SC_HANDLE service, const char* path) {
    DeleteService(service);
    CloseServiceHandle(service);
    service = CreateDriverService(manager, path);
    if (service != nullptr) {
        CloseServiceHandle(service);
        return;
    }
    const int error = LastError();
    VekDebugPrint(VEK_TRACE_OS, "Couldnt create the service the 2nd time either\n");
    TraceFailedCreation(error);
}

bool StartDriverService(SC_HANDLE manager, const char* path) {
    SC_HANDLE service = CreateDriverService(manager, path);
    if (service == nullptr) {
        TraceFailedCreation(LastError());
        service = OpenServiceA(manager, kServiceName, SERVICE_ALL_ACCESS);
    }
    if (service == nullptr) {
        VekDebugPrint(VEK_TRACE_OS, "ServiceHandle is still NULL - failing to start driver\n");
        return false;
    }

    VekDebugPrint(VEK_TRACE_OS, "Starting service\n");
    if (!StartServiceA(service, 0, nullptr)) {
        VekDebugPrint(VEK_TRACE_OS, "Service failed to start: %d\n", LastError());
        ReinstallService(manager, service, path);
        return false;
    }
    VekDebugPrint(VEK_TRACE_OS, "Service is running!\n");
    service_is_ours = true;
    CloseServiceHandle(service);
    return true;
}

VEK_STATUS OpenChannel() {
    InstallAndStartService();
    channel = CreateFileA("\\\\.\\VEK", 0, FILE_SHARE_READ, nullptr, OPEN_EXISTING,
                          FILE_ATTRIBUTE_READONLY, nullptr);
    return channel == INVALID_HANDLE_VALUE ? VEK_DRIVER_CONNECTION_FAILED : VEK_SUCCESS;
}

VEK_STATUS CloseChannel() {
    // Without a channel nobody can tell us who else uses the driver.
    if (channel == INVALID_HANDLE_VALUE) {
        if (service_is_ours) VekStopAndDeleteService();
        return VEK_SUCCESS;
    }
    // Ours goes all the same: among processes that end together the last one must not count it.
    const bool shared = VekGetDriverUseCount() > 1;
    if (!CloseHandle(channel)) return VEK_INVALID_DRIVER_HANDLE;
    channel = INVALID_HANDLE_VALUE;
    if (shared) {
        service_is_ours = false;
        return VEK_INVALID_DRIVER_HANDLE;
    }
    VekStopAndDeleteService();
    return VEK_SUCCESS;
}

// Processes take turns, or the last user would remove a service that the next one has just found
// running and not yet opened. Whoever gets no turn goes on without it.
VEK_STATUS InTurn(VEK_STATUS (*work)()) {
    constexpr DWORD kPatienceMs = 5000;
    HANDLE mutex = CreateMutexA(nullptr, FALSE, "Global\\VekService");
    if (mutex == nullptr) return work();
    WaitForSingleObject(mutex, kPatienceMs);
    const VEK_STATUS status = work();
    ReleaseMutex(mutex);  // refused when the wait was in vain
    CloseHandle(mutex);
    return status;
}

}  // namespace

void _VekSendToDriver(uint32_t code, void* envelope, uint32_t length) {
    if (channel == INVALID_HANDLE_VALUE) return;
    DWORD returned = 0;
    DeviceIoControl(channel, code, envelope, length, nullptr, 0, &returned, nullptr);
}

bool VekCheckDriverFileVersion(const char* path) {
    FILE_VERSION version;
    if (ReadFileVersion(path, &version) != VERSION_RESULT::READ) return false;
    const FILE_VERSION& expected = kExpectedVersion;
    if (version.Major == expected.Major && version.Minor == expected.Minor) return true;
    printf(
        "\nDriver Mismatch Error - please reinstall the driver.\n"
        "Driver version is v%d.%d.%d.%d - expected v%d.%d.%d.%d\n",
        version.Major, version.Minor, version.Build, version.Revision, expected.Major,
        expected.Minor, expected.Build, expected.Revision);
    return false;
}

VEK_STATUS VekGetDriverVersionString(char* text) {
    constexpr size_t kTextSize = 24;
    if (text == nullptr) return VEK_INVALID_PARAMETER;
    VEK_OS_TYPE type = VEK_OS_UNKNOWN;
    if (!OsVersionInfo(&type)) {
        VekDebugPrint(VEK_TRACE_OS, "Incorrect OS\n");
        return VEK_INITIALIZATION_FAILED;
    }
    char folder[MAX_PATH];
    char path[MAX_PATH];
    ReadSystemFolder(folder);
    FormatText(path, "%s\\Drivers\\%s", folder, DriverFile(type).File);

    FILE_VERSION version;
    switch (ReadFileVersion(path, &version)) {
        case VERSION_RESULT::NO_FILE:
            VekDebugPrint(VEK_TRACE_OS, "ZR driver not found\n");
            return VEK_INITIALIZATION_FAILED;
        case VERSION_RESULT::NO_MEMORY:
            VekDebugPrint(VEK_TRACE_OS, "Cannot allocate memory\n");
            return VEK_NOT_ENOUGH_SPACE;
        case VERSION_RESULT::UNREADABLE:
            VekDebugPrint(VEK_TRACE_OS, "Cannot get ZR driver info\n");
            return VEK_INITIALIZATION_FAILED;
        case VERSION_RESULT::READ:
            FormatText(text, kTextSize, "%d.%d.%d.%d", version.Major, version.Minor, version.Build,
                       version.Revision);
    }
    return VEK_SUCCESS;
}

bool InstallAndStartService() {
    VekDebugPrint(VEK_TRACE_OS, "InstallAndStartService - Starting the service.\n");
    char folder[MAX_PATH];
    ReadSystemFolder(folder);
    VekDebugPrint(VEK_TRACE_OS, "System folder is %s\n", folder);

    VEK_OS_TYPE type = VEK_OS_UNKNOWN;
    const VEK_DRIVER_FILE_NAME& file = OsVersionInfo(&type) ? DriverFile(type) : kOtherDriverFile;
    char path[280];
    FormatText(path, "%s\\Drivers\\%s", folder, file.File);
    VekDebugPrint(VEK_TRACE_OS, "Loading %s driver\n", file.Kind);
    VekDebugPrint(VEK_TRACE_OS, "%s\n", path);
    if (!VekCheckDriverFileVersion(path)) {
        VekDebugPrint(VEK_TRACE_OS, "Driver not found !!!\n");
        return false;
    }

    SC_HANDLE manager = OpenSCManagerA(nullptr, nullptr, SC_MANAGER_ALL_ACCESS);
    const bool started = StartDriverService(manager, path);
    if (manager != nullptr) CloseServiceHandle(manager);
    return started;
}

void VekStopAndDeleteService() {
    SC_HANDLE manager = OpenSCManagerA(nullptr, nullptr, SC_MANAGER_ALL_ACCESS);
    if (manager == nullptr) return;
    if (SC_HANDLE service = OpenServiceA(manager, kServiceName, SERVICE_ALL_ACCESS)) {
        SERVICE_STATUS status;
        ControlService(service, SERVICE_CONTROL_STOP, &status);
        DeleteService(service);
        CloseServiceHandle(service);
    }
    CloseServiceHandle(manager);
    service_is_ours = false;
}

VEK_STATUS VekOpenDriver() {
    service_is_ours = false;
    return VekIsUserAdministrator() ? InTurn(OpenChannel) : VEK_ACCESS_DENIED;
}

VEK_STATUS VekCloseDriver() { return InTurn(CloseChannel); }
