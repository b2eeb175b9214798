#include "winnt_wdm/library/base_driver_control.h"

#include <windows.h>
// The system's other headers build on that one.
#include <winioctl.h>

#include "adapter.h"
#include "vek/os.h"
#include "vek/pci.h"
#include "winnt_wdm/library/base_driver_wmi.h"
#include "winnt_wdm/library/network_instance.h"

namespace {

constexpr uint32_t OID_STOP_ADAPTER = 0xFF02'01F6;
constexpr uint32_t OID_START_ADAPTER = 0xFF02'01F5;
constexpr uint32_t OID_CONTROL_DEVICE_NAME = 0xFF02'01A9;
constexpr uint32_t OID_GEN_MEDIA_CONNECT_STATUS = 0x0001'0114;
constexpr uint32_t MEDIA_CONNECTED = 0;

constexpr DWORD IOCTL_NDIS_QUERY_GLOBAL_STATS = 0x0017'0002;
constexpr DWORD IOCTL_CONTROL_DEVICE_OID =
    CTL_CODE(FILE_DEVICE_PHYSICAL_NETCARD, 0xA00, METHOD_BUFFERED, FILE_ANY_ACCESS);

#pragma pack(push, 1)
struct OID_INFO {
    uint32_t Oid;
    uint32_t Reserved[2];
    uint64_t Answer;
};
#pragma pack(pop)
static_assert(sizeof(OID_INFO) == 20);

constexpr int kAnswerBytes = sizeof(uint64_t);
constexpr DWORD kControlNameBytes = 252;

int LastError() { return static_cast<int>(GetLastError()); }

HANDLE OpenDevice(const char* name) {
    return CreateFileA(name, 0, FILE_SHARE_READ, nullptr, OPEN_EXISTING, FILE_ATTRIBUTE_READONLY,
                       nullptr);
}

HANDLE OpenByGuid(const char* instance_id) {
    char guid[VEK_NETWORK_TEXT_SIZE];
    if (instance_id[0] == '\0' || _VekGetAdapterNetCfgInstanceFromRegistry(
                                      instance_id, guid, nullptr, nullptr) != VEK_SUCCESS) {
        return INVALID_HANDLE_VALUE;
    }
    char name[VEK_NETWORK_TEXT_SIZE + 4];
    FormatText(name, "\\\\.\\%s", guid);
    VekDebugPrint(VEK_TRACE_OS, "Opening driver with string '%s'.\n", name);
    return OpenDevice(name);
}

HANDLE OpenAdapterDevice(const char* instance_id, const char* path) {
    HANDLE device = OpenByGuid(instance_id);
    if (device != INVALID_HANDLE_VALUE) return device;
    VekDebugPrint(VEK_TRACE_OS, "Driver FAILED to open using GUID, code %d.\n", LastError());
    if (path[0] != '\0') {
        VekDebugPrint(VEK_TRACE_OS, "Driver Name: '%s'\n", path);
        device = OpenDevice(path);
        if (device != INVALID_HANDLE_VALUE) return device;
    }
    VekDebugPrint(VEK_TRACE_OS, "Driver FAILED to open using name, code %d.\n", LastError());
    return device;
}

bool Query(HANDLE device, uint32_t oid, void* answer, DWORD size) {
    DWORD returned = 0;
    return DeviceIoControl(device, IOCTL_NDIS_QUERY_GLOBAL_STATS, &oid, sizeof oid, answer, size,
                           &returned, nullptr);
}

VEK_STATUS ReportFailedRequest(uint32_t oid) {
    return VekTraceFailure(
        VEK_IOCTL_FAILED, VEK_TRACE_OS,
        "_VekIssueWindowsOid: DeviceIoControl Failed Error %d, OID: 0x%xm sizeof output "
        "buffer %d\n",
        LastError(), oid, kAnswerBytes);
}

VEK_STATUS SendOidRecord(HANDLE control_device, uint32_t oid, uint64_t* answer) {
    auto* record = VekAllocate<OID_INFO>();
    if (!record) {
        VekDebugPrint(VEK_TRACE_OS, "Unable to allocate memory for OID_INFO.\n");
        return VEK_NOT_ENOUGH_SPACE;
    }
    record->Oid = oid;
    DWORD returned = 0;
    const bool sent = DeviceIoControl(control_device, IOCTL_CONTROL_DEVICE_OID, record,
                                      sizeof *record, record, sizeof *record, &returned, nullptr);
    const VEK_STATUS status = sent ? VEK_SUCCESS : ReportFailedRequest(oid);
    *answer = record->Answer;
    VekFreeMemory(record);
    return status;
}

VEK_STATUS QueryThroughControlDevice(HANDLE device, uint32_t oid, uint64_t* answer) {
    char name[4 + kControlNameBytes + 1] = "\\\\.\\";  // the driver may leave the terminator out
    if (!Query(device, OID_CONTROL_DEVICE_NAME, name + 4, kControlNameBytes)) {
        return ReportFailedRequest(OID_CONTROL_DEVICE_NAME);
    }
    const HANDLE control_device = OpenDevice(name);
    if (control_device == INVALID_HANDLE_VALUE) {
        VekDebugPrint(VEK_TRACE_OS, "Driver FAILED to open code %d.\n", LastError());
        return VEK_INVALID_DRIVER_HANDLE;
    }
    const VEK_STATUS status = SendOidRecord(control_device, oid, answer);
    CloseHandle(control_device);
    return status;
}

VEK_STATUS QueryEitherWay(HANDLE device, uint32_t oid, uint64_t* answer) {
    if (Query(device, oid, answer, kAnswerBytes)) return VEK_SUCCESS;
    VekDebugPrint(VEK_TRACE_OS,
                  "_VekIssueWindowsOid: DeviceIoControl Ist method Failed Error %d, OID: 0x%x "
                  "sizeof output buffer %d\n",
                  LastError(), oid, kAnswerBytes);
    return QueryThroughControlDevice(device, oid, answer);
}

void TraceNothingToStop() {
    VekDebugPrint(VEK_TRACE_OS, "DriverName is nothing. Returning success on driver stop\n");
}

}  // namespace

VEK_STATUS _VekIssueWindowsOid(VEK_ADAPTER_HANDLE adapter, const char* path, uint32_t oid,
                               uint32_t* answer) {
    const char* instance_id = adapter->Location.InstanceId;
    const HANDLE device = OpenAdapterDevice(instance_id, path);
    if (device == INVALID_HANDLE_VALUE) {
        TraceNothingToStop();
        if (instance_id[0] == '\0' && path[0] == '\0') TraceNothingToStop();
        return VEK_SUCCESS;
    }

    uint64_t value = 0;
    const VEK_STATUS status = QueryEitherWay(device, oid, &value);
    CloseHandle(device);
    if (status != VEK_SUCCESS) return status;
    VekDebugPrint(VEK_TRACE_OS, "_VekIssueWindowsOid: Success in oid call\n");
    if (answer) *answer = static_cast<uint32_t>(value);
    return VEK_SUCCESS;
}

VEK_STATUS _VekStopBaseDriver(VEK_ADAPTER_HANDLE adapter, OsDeviceDetails* details) {
    VEK_STATUS status =
        _VekIssueWindowsOid(adapter, details->DevicePath, OID_STOP_ADAPTER, nullptr);
    if (status != VEK_SUCCESS) status = _VekWmiStopDriver(adapter);
    details->InUse = true;
    return status;
}

VEK_STATUS _VekStartBaseDriver(VEK_ADAPTER_HANDLE adapter, OsDeviceDetails* details) {
    VEK_STATUS status =
        _VekIssueWindowsOid(adapter, details->DevicePath, OID_START_ADAPTER, nullptr);
    if (status != VEK_SUCCESS) status = _VekWmiStartDriver(adapter);
    if (status == VEK_SUCCESS) details->InUse = false;
    return status;
}

bool _VekMayHaveBaseDriver(const VEK_DEVICE_LOCATION& location) {
    VEK_DEVICE device = {};
    return !VekIsOsDeviceLocation(&location) ||
           VekGetDeviceInformation(&location, &device) != VEK_SUCCESS || device.Allocated;
}

VEK_STATUS _VekStopBaseDriverIfLoaded(VEK_ADAPTER_HANDLE adapter) {
    OsDeviceDetails* details = adapter->OsDetails;
    if (_VekMayHaveBaseDriver(adapter->Location)) return _VekStopBaseDriver(adapter, details);
    details->InUse = true;
    return VEK_SUCCESS;
}

bool _VekStartBaseDriverIfLoaded(VEK_ADAPTER_HANDLE adapter) {
    OsDeviceDetails* details = adapter->OsDetails;
    if (_VekMayHaveBaseDriver(adapter->Location)) {
        return _VekStartBaseDriver(adapter, details) == VEK_SUCCESS;
    }
    details->InUse = false;
    return true;
}

bool _VekGetNdisLinkState(VEK_ADAPTER_HANDLE adapter, const OsDeviceDetails* details) {
    uint32_t state = UINT8_MAX;
    (void)_VekIssueWindowsOid(adapter, details->DevicePath, OID_GEN_MEDIA_CONNECT_STATUS, &state);
    const bool up = state == MEDIA_CONNECTED;
    VekDebugPrint(VEK_TRACE_OS, "NDIS Link state is %s\n", up ? "Up" : "Down");
    return up;
}

VEK_STATUS _VekBaseDriverStopStartStub(VEK_ADAPTER_HANDLE adapter, bool stop) {
    return VEK_NOT_IMPLEMENTED;
}

VEK_STATUS _VekBaseDriverStopStub(VEK_ADAPTER_HANDLE adapter) {
    return _VekBaseDriverStopStartStub(adapter, true);
}

VEK_STATUS _VekBaseDriverStartStub(VEK_ADAPTER_HANDLE adapter) {
    return _VekBaseDriverStopStartStub(adapter, false);
}
