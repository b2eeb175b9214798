// The service manager, which knows the kernel driver's service only, and the driver file's version.
#include <strings.h>

#include <cstdio>
#include <cstring>

#include "machine/system/driver_service.h"
#include "platform/handles.h"

namespace {

struct MANAGER {};
struct SERVICE {};

constexpr DWORD kVersionSignature = 0xFEEF'04BD;
// The version resource: a header that nobody reads, then the fixed record.
constexpr DWORD kVersionHeaderBytes = 40;
constexpr DWORD kVersionBytes = kVersionHeaderBytes + sizeof(VS_FIXEDFILEINFO);

template <typename OBJECT>
SC_HANDLE NewHandle() {
    return static_cast<SC_HANDLE>(PlatformNewHandle(std::make_shared<OBJECT>()));
}

SC_HANDLE NoHandle(DWORD error) {
    SetLastError(error);
    return nullptr;
}

bool IsDriverService(LPCSTR name) {
    return name != nullptr && strcasecmp(name, MACHINE_DRIVER_NAME) == 0;
}

using CHANGE = std::function<DWORD(MACHINE_SERVICE& service)>;  // answers an error, or 0

BOOL Change(const CHANGE& change) {
    DWORD error = ERROR_SUCCESS;
    if (!MachineChangeService([&](MACHINE_SERVICE& service) { error = change(service); })) {
        error = ERROR_GEN_FAILURE;
    }
    return error == ERROR_SUCCESS ? TRUE : PlatformFail(error);
}

BOOL ChangeExisting(SC_HANDLE handle, const CHANGE& change) {
    return PlatformObject<SERVICE>(handle) && Change([&](MACHINE_SERVICE& service) -> DWORD {
               return service.Exists ? change(service) : ERROR_SERVICE_MARKED_FOR_DELETE;
           });
}

}  // namespace

SC_HANDLE OpenSCManagerA(LPCSTR computer, LPCSTR database, DWORD access) {
    if (PlatformRefuses(__func__)) return nullptr;
    if (MachineSystem().User != MACHINE_USER::ADMINISTRATOR) return NoHandle(ERROR_ACCESS_DENIED);
    return NewHandle<MANAGER>();
}

SC_HANDLE CreateServiceA(SC_HANDLE manager, LPCSTR name, LPCSTR display_name, DWORD access,
                         DWORD type, DWORD start, DWORD error_control, LPCSTR path,
                         LPCSTR load_order_group, LPDWORD tag, LPCSTR dependencies, LPCSTR account,
                         LPCSTR password) {
    if (PlatformRefuses(__func__) || !PlatformObject<MANAGER>(manager)) return nullptr;
    if (!IsDriverService(name) || type != SERVICE_KERNEL_DRIVER || start != SERVICE_DEMAND_START ||
        path == nullptr) {
        return NoHandle(ERROR_INVALID_PARAMETER);
    }
    const BOOL created = Change([&](MACHINE_SERVICE& service) -> DWORD {
        if (service.MarkedForDeletion) return ERROR_SERVICE_MARKED_FOR_DELETE;
        if (service.Exists) return ERROR_SERVICE_EXISTS;
        service.Exists = true;
        std::snprintf(service.DisplayName, sizeof service.DisplayName, "%s",
                      display_name != nullptr ? display_name : name);
        std::snprintf(service.Path, sizeof service.Path, "%s", path);
        return ERROR_SUCCESS;
    });
    return created ? NewHandle<SERVICE>() : nullptr;
}

SC_HANDLE OpenServiceA(SC_HANDLE manager, LPCSTR name, DWORD access) {
    if (PlatformRefuses(__func__) || !PlatformObject<MANAGER>(manager)) return nullptr;
    if (!IsDriverService(name) || !MachineService().Exists) {
        return NoHandle(ERROR_SERVICE_DOES_NOT_EXIST);
    }
    return NewHandle<SERVICE>();
}

BOOL StartServiceA(SC_HANDLE handle, DWORD argument_count, LPCSTR* arguments) {
    if (PlatformRefuses(__func__)) return FALSE;
    return ChangeExisting(handle, [](MACHINE_SERVICE& service) -> DWORD {
        if (service.Running) return ERROR_SERVICE_ALREADY_RUNNING;
        if (!MachineIsDriverFile(service.Path)) return ERROR_FILE_NOT_FOUND;
        service.Running = true;
        return ERROR_SUCCESS;
    });
}

// Channels that are open keep working.
BOOL ControlService(SC_HANDLE handle, DWORD control, SERVICE_STATUS* status) {
    if (PlatformRefuses(__func__)) return FALSE;
    if (control != SERVICE_CONTROL_STOP || status == nullptr) {
        return PlatformFail(ERROR_INVALID_PARAMETER);
    }
    return ChangeExisting(handle, [&](MACHINE_SERVICE& service) -> DWORD {
        *status = {SERVICE_KERNEL_DRIVER, SERVICE_STOPPED, 0, 0, 0, 0, 0};
        if (!service.Running) return ERROR_SERVICE_NOT_ACTIVE;
        service.Running = false;
        return ERROR_SUCCESS;
    });
}

BOOL DeleteService(SC_HANDLE handle) {
    if (PlatformRefuses(__func__)) return FALSE;
    return ChangeExisting(handle, [](MACHINE_SERVICE& service) -> DWORD {
        if (service.MarkedForDeletion) return ERROR_SERVICE_MARKED_FOR_DELETE;
        service.MarkedForDeletion = true;
        return ERROR_SUCCESS;
    });
}

BOOL CloseServiceHandle(SC_HANDLE handle) {
    const DWORD earlier_error = GetLastError();
    if (!PlatformClose<SERVICE>(handle) && !PlatformClose<MANAGER>(handle)) return FALSE;
    SetLastError(earlier_error);
    return TRUE;
}

DWORD GetFileVersionInfoSizeA(LPCSTR path, LPDWORD unused) {
    if (unused != nullptr) *unused = 0;
    if (PlatformRefuses(__func__)) return 0;
    return MachineIsDriverFile(path) ? kVersionBytes : PlatformFail(ERROR_FILE_NOT_FOUND);
}

BOOL GetFileVersionInfoA(LPCSTR path, DWORD unused, DWORD size, LPVOID data) {
    if (PlatformRefuses(__func__)) return FALSE;
    if (!MachineIsDriverFile(path)) return PlatformFail(ERROR_FILE_NOT_FOUND);
    if (data == nullptr || size < kVersionBytes) return PlatformFail(ERROR_INSUFFICIENT_BUFFER);
    const uint16_t* version = MachineSystem().DriverVersion;
    VS_FIXEDFILEINFO fixed = {};
    fixed.dwSignature = kVersionSignature;
    fixed.dwFileVersionMS = DWORD{version[0]} << 16 | version[1];
    fixed.dwFileVersionLS = DWORD{version[2]} << 16 | version[3];
    std::memset(data, 0, kVersionHeaderBytes);
    std::memcpy(static_cast<BYTE*>(data) + kVersionHeaderBytes, &fixed, sizeof fixed);
    return TRUE;
}

BOOL VerQueryValueA(LPCVOID data, LPCSTR block, LPVOID* value, UINT* size) {
    if (PlatformRefuses(__func__)) return FALSE;
    if (std::strcmp(block, "\\") != 0) return PlatformFail(ERROR_NOT_FOUND);
    *value = static_cast<BYTE*>(const_cast<void*>(data)) + kVersionHeaderBytes;
    *size = sizeof(VS_FIXEDFILEINFO);
    return TRUE;
}
