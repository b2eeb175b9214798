#include "winnt_wdm/library/adapter_os.h"

#include <windows.h>

#include <algorithm>
#include <cstring>

#include "adapter.h"
#include "vek/base_driver.h"
#include "vek/os.h"
#include "vek/pci.h"
#include "winnt_wdm/library/base_driver_control.h"
#include "winnt_wdm/library/device_registry.h"
#include "winnt_wdm/library/driver_requests.h"

namespace {

constexpr int kTextSize = 256;  // characters of a key's path, and of a value
constexpr uint32_t kWideTextBytes = kTextSize * sizeof(WCHAR);

constexpr char kLanInterfaceClass[] = "{ad498944-762f-11d0-8dcb-00c04fc3358c}";

VEK_STATUS ReadText(const char* path, const char* name, char* text) {
    return _VekReadLocalMachineRegistryString(path, name, text, kWideTextBytes);
}

bool Widen(const char* text, WCHAR (&wide)[kTextSize]) {
    return MultiByteToWideChar(CP_UTF8, 0, text, -1, wide, kTextSize) != 0;
}

// The device's key names its driver's key, and that one the GUID of the network instance.
VEK_STATUS ReadNetworkInstance(const VEK_DEVICE_LOCATION& location, char* guid) {
    char path[kTextSize];
    char driver[kTextSize];
    FormatText(path, VEK_DEVICE_KEY_FORMAT, location.InstanceId);
    const VEK_STATUS status = ReadText(path, "Driver", driver);
    if (status != VEK_SUCCESS) return status;
    VekDebugPrint(VEK_TRACE_OS, "Driver: %s\n", driver);

    FormatText(path, "System\\CurrentControlSet\\Control\\Class\\%s", driver);
    return ReadText(path, "NetCfgInstanceId", guid);
}

// The kernel's "\??\name" is "\\?\name" to a program.
void AskDriverForPath(uint32_t slot, OsDeviceDetails* details) {
    char path[VEK_DRIVER_PATH_SIZE];
    _VekIoctlSetAdapterLocation(details->DriverContext, slot);
    _VekIoctlGetAdapterPath(details->DriverContext, path);
    if (std::strlen(path) >= 4) FormatText(details->DevicePath, "\\\\%s", path + 2);
}

VEK_STATUS TakeExclusively(const VEK_DEVICE_LOCATION& location, const void* record,
                           VEK_ADAPTER_HANDLE adapter, OsDeviceDetails* details) {
    if (!_VekMarkAdapterInUseOs(adapter, location, true)) return VEK_ADAPTER_IN_USE;
    if (VekIsVekDevice(record) && !static_cast<const VEK_DEVICE*>(record)->Allocated) {
        VekDebugPrint(VEK_TRACE_INIT, "NDIS device driver not detected. No need to stop it\n");
        details->InUse = true;
        return VEK_SUCCESS;
    }

    VekDebugPrint(VEK_TRACE_INIT, "Detected NDIS driver running. Stopping the driver\n");
    const VEK_STATUS status = _VekStopBaseDriver(adapter, details);
    if (status == VEK_SUCCESS) return status;
    VekDebugPrint(VEK_TRACE_INIT,
                  "Could not stop NDIS. Failing init and marking adapter not in use.\n");
    _VekMarkAdapterInUseOs(adapter, location, false);
    details->InUse = false;  // by the time of the release the mark may be another process's
    return status;
}

void GiveBack(VEK_ADAPTER_HANDLE adapter, OsDeviceDetails* details, bool restart) {
    VekDebugPrint(VEK_TRACE_RELEASE, "Mark adapter available for use\n");
    if (!_VekMarkAdapterInUseOs(adapter, adapter->Location, false)) {
        _VekMarkAdapterInUseOs(adapter, adapter->Location, false);
    }
    if (!restart) return;
    VekDebugPrint(VEK_TRACE_RELEASE, "Start the windows driver\n");
    (void)_VekStartBaseDriver(adapter, details);
}

// 0, which the driver refuses, for an adapter whose opening has failed.
uint64_t DriverContextOf(VEK_ADAPTER_HANDLE adapter) {
    return adapter->OsDetails ? adapter->OsDetails->DriverContext : 0;
}

}  // namespace

VEK_STATUS _VekInitializeAdapterOs(const VEK_DEVICE_LOCATION& location, const void* record,
                                   VEK_ADAPTER_HANDLE adapter, uint32_t flags) {
    VekDebugPrint(VEK_TRACE_ENTRY | VEK_TRACE_INIT, "Entering Windows _VekInitializeAdapterOs\n");
    adapter->BaseDriverIndex = -1;
    if (flags & (VEK_INIT_TRANSMIT_RECEIVE | VEK_INIT_EXCLUSIVE) && VekIsAdapterInUse(location)) {
        VekDebugPrint(VEK_TRACE_INIT,
                      "_VekInitializeAdapterOs bailing - early adapter already in use\n");
        return VEK_ADAPTER_IN_USE;
    }

    auto* details = VekAllocate<OsDeviceDetails>();
    if (!details) return VEK_INITIALIZATION_FAILED;
    adapter->OsDetails = details;
    (void)_VekGetOsDeviceDetails(location, details);
    if (!(flags & VEK_INIT_EXCLUSIVE)) return VEK_SUCCESS;
    return TakeExclusively(location, record, adapter, details);
}

VEK_STATUS _VekPostInitializeAdapterOs(VEK_ADAPTER_HANDLE adapter) { return VEK_SUCCESS; }

VEK_STATUS _VekReleaseAdapterOs(VEK_ADAPTER_HANDLE adapter) {
    if (!adapter) return VEK_SUCCESS;
    const bool restart = _VekMayHaveBaseDriver(adapter->Location);
    OsDeviceDetails* details = adapter->OsDetails;
    if (details && details->InUse) GiveBack(adapter, details, restart);

    VekDebugPrint(VEK_TRACE_RELEASE, "Free device context and OsDeviceDetails structures\n");
    if (details) _VekIoctlReleaseAdapterContext(details->DriverContext);
    VekFreeMemory(details);
    adapter->OsDetails = nullptr;
    return VEK_SUCCESS;
}

VEK_STATUS _VekGetOsDeviceDetails(const VEK_DEVICE_LOCATION& location, OsDeviceDetails* details) {
    *details = {};
    details->DriverContext = _VekIoctlCreateAdapterContext();
    if (VekIsOsDeviceLocation(&location)) {
        (void)_VekGetOsDeviceSymbolicLink(location, details->DevicePath);
    } else {
        AskDriverForPath(location.Slot, details);
    }
    return VEK_SUCCESS;
}

VEK_STATUS _VekGetOsDeviceSymbolicLink(const VEK_DEVICE_LOCATION& location, char* link) {
    if (!VekIsOsDeviceLocation(&location)) return VEK_INVALID_PARAMETER;
    char guid[kTextSize];
    VEK_STATUS status = ReadNetworkInstance(location, guid);
    if (status != VEK_SUCCESS) return status;
    VekDebugPrint(VEK_TRACE_OS, "Driver GUID: %s\n", guid);

    char id[kTextSize];
    FormatText(id, "%.255s", location.InstanceId);
    VekDebugPrint(VEK_TRACE_OS, "DeviceRegKey: %s\n", id);
    if (char* separator = std::strchr(id, '\\')) *separator = '#';
    VekDebugPrint(VEK_TRACE_OS, "DeviceRegKey MOd: %s\n", id);

    char path[kTextSize];
    FormatText(path, "System\\CurrentControlSet\\Control\\DeviceClasses\\%s\\##?#PCI#%s#%s\\#%s",
               kLanInterfaceClass, id, kLanInterfaceClass, guid);
    status = ReadText(path, "SymbolicLink", link);
    VekDebugPrint(VEK_TRACE_OS, "SL: %s\n", link);
    return status;
}

VEK_STATUS _VekGetAdapterConnectionName(const VEK_DEVICE_LOCATION* location, char* name,
                                        uint32_t* length) {
    if (!location || !name || !length || *length == 0) return VEK_INVALID_PARAMETER;
    VekDebugPrint(VEK_TRACE_OS, "DeviceRegKey: %.256s\n", location->InstanceId);
    char guid[kTextSize];
    VEK_STATUS status = ReadNetworkInstance(*location, guid);
    if (status != VEK_SUCCESS) return status;
    VekDebugPrint(VEK_TRACE_OS, "Driver GUID [NetCfgInstanceId]: %s\n", guid);

    char path[kTextSize];
    FormatText(path,
               "System\\CurrentControlSet\\Control\\Network\\"
               "{4D36E972-E325-11CE-BFC1-08002BE10318}\\%s\\Connection\\",
               guid);
    VekDebugPrint(VEK_TRACE_OS, "Opening: %s\n", path);
    char found[kTextSize];
    status = ReadText(path, "Name", found);
    if (status != VEK_SUCCESS) return status;

    const auto needed = static_cast<uint32_t>(std::strlen(found) + 1);
    if (needed > *length) {
        *length = needed;
        return VEK_NOT_ENOUGH_SPACE;
    }
    std::memcpy(name, found, needed);
    VekDebugPrint(VEK_TRACE_OS, "ConnectionName: %s\n", name);
    return VEK_SUCCESS;
}

VEK_STATUS _VekReadLocalMachineRegistryString(const char* path, const char* name, char* text,
                                              uint32_t size) {
    text[0] = '\0';
    WCHAR wide_path[kTextSize];
    WCHAR wide_name[kTextSize];
    HKEY key = nullptr;
    if (!Widen(path, wide_path) || !Widen(name, wide_name) ||
        RegOpenKeyExW(HKEY_LOCAL_MACHINE, wide_path, 0, KEY_READ, &key) != ERROR_SUCCESS) {
        return VEK_INVALID_PARAMETER;
    }
    WCHAR value[kTextSize + 1] = {};  // the registry does not promise a terminator
    DWORD bytes = std::min(size, kWideTextBytes);
    const LSTATUS error =
        RegQueryValueExW(key, wide_name, nullptr, nullptr, reinterpret_cast<BYTE*>(value), &bytes);
    RegCloseKey(key);
    if (error != ERROR_SUCCESS) return VEK_INVALID_PARAMETER;

    char whole[3 * kTextSize + 1] = {};  // a wide character takes up to three bytes
    WideCharToMultiByte(CP_UTF8, 0, value, -1, whole, sizeof whole, nullptr, nullptr);
    FormatText(text, kTextSize, "%s", whole);
    return VEK_SUCCESS;
}

bool _VekMarkAdapterInUseOs(VEK_ADAPTER_HANDLE adapter, const VEK_DEVICE_LOCATION& location,
                            bool in_use) {
    return _VekIoctlMarkAdapterInUse(location, in_use);
}

VEK_STATUS _VekInitializeInterruptsOs(VEK_ADAPTER_HANDLE adapter) {
    VekDebugPrint(VEK_TRACE_OS, "_VekInitializeInterruptsOs - Initializing Interrupts\n");
    return _VekIoctlInitializeInterrupts(DriverContextOf(adapter));
}

VEK_STATUS _VekUninitializeInterruptsOs(VEK_ADAPTER_HANDLE adapter) {
    return _VekIoctlUninitializeInterrupts(DriverContextOf(adapter));
}

bool _VekHasInterruptOccurredOs(VEK_ADAPTER_HANDLE adapter) {
    return _VekIoctlHasInterruptOccurred(DriverContextOf(adapter));
}

void* _VekAllocateDmaMemoryOs(VEK_ADAPTER_HANDLE adapter, uint32_t size, uint32_t alignment,
                              uint64_t* physical_address) {
    return VekAllocateContiguousMemory(size, alignment, physical_address);
}

void _VekFreeDmaMemoryOs(VEK_ADAPTER_HANDLE adapter, void* memory) {
    VekFreeContiguousMemory(memory);
}

VEK_STATUS VekGetBaseDriverVersionString(VEK_ADAPTER_HANDLE adapter, char* text, uint32_t size) {
    return VEK_NOT_IMPLEMENTED;
}
