// Devices that CreateFileA opens, and their control requests.
#include <strings.h>

#include "machine/computer.h"
#include "machine/system/driver_service.h"
#include "machine/system/kernel_driver.h"
#include "platform/handles.h"
#include "platform/network_devices.h"

namespace {

// Counts as a user of the driver for as long as it lives, unless its computer goes first.
struct DRIVER_CHANNEL : PLATFORM_DEVICE {
    // The function captures this, so the object must stay at its address. make_shared builds it in
    // place, and only pointers to it are passed on.
    DRIVER_CHANNEL() {
        Control = [this](PLATFORM_CONTROL& control) -> DWORD {
            // A channel that outlived its computer must not reach the driver of the next one.
            if (Generation != MachineGeneration()) return ERROR_INVALID_HANDLE;
            const bool served =
                MachineDriverRequest(control.Code, control.Input, control.InputSize);
            return served ? ERROR_SUCCESS : ERROR_INVALID_FUNCTION;
        };
    }
    // Gives back the use that OpenKernelDriver took with MachineOpenDriver. A driver of a later
    // computer is left alone, since this channel was not counted there.
    ~DRIVER_CHANNEL() {
        if (Generation == MachineGeneration()) MachineCloseDriver();
    }

    const uint64_t Generation = MachineGeneration();
};

// The name is compared first, without regard to case, so that a foreign name does not open the
// driver. The shared_ptr remembers the derived type, so ~DRIVER_CHANNEL runs although
// PLATFORM_DEVICE has no virtual destructor.
std::shared_ptr<PLATFORM_DEVICE> OpenKernelDriver(const char* name) {
    const std::string own_name = std::string("\\\\.\\") + MACHINE_DRIVER_NAME;
    if (strcasecmp(name, own_name.c_str()) != 0 || !MachineOpenDriver()) return nullptr;
    return std::make_shared<DRIVER_CHANNEL>();
}

using OPEN_DEVICE = std::shared_ptr<PLATFORM_DEVICE> (*)(const char* name);

// Tried in this order by CreateFileA; the first that answers a device wins.
constexpr OPEN_DEVICE kDeviceKinds[] = {
    OpenKernelDriver,
    PlatformOpenNetworkDevice,
};

}  // namespace

HANDLE CreateFileA(LPCSTR name, DWORD access, DWORD sharing, SECURITY_ATTRIBUTES* security,
                   DWORD disposition, DWORD attributes, HANDLE template_file) {
    if (PlatformRefuses(__func__)) return INVALID_HANDLE_VALUE;
    if (name == nullptr || disposition != OPEN_EXISTING) {
        SetLastError(ERROR_INVALID_PARAMETER);
        return INVALID_HANDLE_VALUE;
    }
    for (const OPEN_DEVICE open : kDeviceKinds) {
        if (auto device = open(name)) return PlatformNewHandle(std::move(device));
    }
    SetLastError(ERROR_FILE_NOT_FOUND);
    return INVALID_HANDLE_VALUE;
}

BOOL DeviceIoControl(HANDLE device, DWORD code, LPVOID input, DWORD input_size, LPVOID output,
                     DWORD output_size, LPDWORD returned, OVERLAPPED* overlapped) {
    if (PlatformRefuses(__func__)) return FALSE;
    if (returned == nullptr) return PlatformFail(ERROR_INVALID_PARAMETER);
    // Holding the pointer keeps the device alive through the request, even if another thread
    // closes the handle meanwhile.
    const auto opened = PlatformObject<PLATFORM_DEVICE>(device);
    if (!opened) return FALSE;
    PLATFORM_CONTROL control = {code, input, input_size, output, output_size, 0};
    // The returned size is passed on after a failure too, before the error is set.
    const DWORD error = opened->Control(control);
    *returned = control.Returned;
    return error == ERROR_SUCCESS ? TRUE : PlatformFail(error);
}
