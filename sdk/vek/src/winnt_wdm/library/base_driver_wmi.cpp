#include "winnt_wdm/library/base_driver_wmi.h"

#include <windows.h>
// The system's other headers build on that one.
#include <wbemidl.h>

#include <iterator>
#include <memory>

#include "adapter.h"
#include "vek/os.h"
#include "winnt_wdm/library/network_instance.h"

namespace {

struct METHOD {
    const char* Class;
    const char* Name;
    const char* Verb;  // these two for the trace
    const char* Done;
};

constexpr METHOD kStop = {"TavrLan_AdapterStop", "WmiAdapterStop", "STOP", "STOPED"};
constexpr METHOD kStart = {"TavrLan_AdapterStart", "WmiAdapterStart", "START", "STARTED"};

struct PARAMETER {
    const WCHAR* Name;
    ULONG Value;
};

constexpr PARAMETER kParameters[] = {
    {OLESTR("Type"), 1},
    {OLESTR("Version"), 1},
    {OLESTR("Size"), 4},
};
constexpr int kParameterCount = std::size(kParameters);

constexpr int kPathSize = 260;

struct RELEASE {
    void operator()(IWbemClassObject* object) const { object->Release(); }
    void operator()(WCHAR* text) const { SysFreeString(text); }
};
using OWNED_OBJECT = std::unique_ptr<IWbemClassObject, RELEASE>;
using OWNED_TEXT = std::unique_ptr<WCHAR, RELEASE>;

// From the system's code page, in which the registry gives the adapter's name. Null after a
// failure, which the call that is given it then reports.
OWNED_TEXT ComText(const char* text) {
    WCHAR wide[kPathSize];
    if (!MultiByteToWideChar(CP_ACP, 0, text, -1, wide, kPathSize)) return nullptr;
    return OWNED_TEXT(SysAllocString(wide));
}

bool ConnectFailed(const char* call, HRESULT result, const char* remark = "") {
    VekDebugPrint(VEK_TRACE_OS,
                  "_VekWmiConnectNamespace: %s error, last error: %d , result = 0x%x%s\n", call,
                  static_cast<int>(GetLastError()), static_cast<uint32_t>(result), remark);
    return false;
}

bool InitializeCom(VEK_WMI_CONNECTION* connection) {
    HRESULT result = CoInitializeEx(nullptr, COINIT_APARTMENTTHREADED);
    connection->InitializedCom = SUCCEEDED(result);
    if (result == S_FALSE) {
        return ConnectFailed("CoInitializeEx", result,
                             " (It is already initialized on this thread)");
    }
    if (FAILED(result) && result != RPC_E_CHANGED_MODE) {
        return ConnectFailed("CoInitializeEx", result);
    }
    result = CoInitializeSecurity(nullptr, -1, nullptr, nullptr, RPC_C_AUTHN_LEVEL_DEFAULT,
                                  RPC_C_IMP_LEVEL_IMPERSONATE, nullptr, EOAC_NONE, nullptr);
    if (FAILED(result) && result != RPC_E_TOO_LATE) {
        return ConnectFailed("CoInitializeSecurity", result);
    }
    return true;
}

bool OpenNamespace(VEK_WMI_CONNECTION* connection) {
    void* locator = nullptr;
    HRESULT result = CoCreateInstance(CLSID_WbemLocator, nullptr, CLSCTX_INPROC_SERVER,
                                      IID_IWbemLocator, &locator);
    if (FAILED(result)) return ConnectFailed("CoCreateInstance", result);
    connection->Locator = static_cast<IWbemLocator*>(locator);

    result =
        connection->Locator->ConnectServer(ComText("root\\wmi").get(), nullptr, nullptr, nullptr, 0,
                                           nullptr, nullptr, &connection->Services);
    if (FAILED(result)) return ConnectFailed("ConnectServer", result);

    result =
        CoSetProxyBlanket(connection->Services, RPC_C_AUTHN_WINNT, RPC_C_AUTHZ_NONE, nullptr,
                          RPC_C_AUTHN_LEVEL_CALL, RPC_C_IMP_LEVEL_IMPERSONATE, nullptr, EOAC_NONE);
    return SUCCEEDED(result) || ConnectFailed("CoSetProxyBlanket", result);
}

OWNED_OBJECT BuildFailed(const char* reason) {
    VekDebugPrint(VEK_TRACE_OS, "ERROR - WMI call build failed. %s\n", reason);
    return nullptr;
}

bool ParameterFailed(const char* verb, int index) {
    VekDebugPrint(VEK_TRACE_OS, "ERROR - WMI call build failed. Cannot %s parameter %d\n", verb,
                  index);
    return false;
}

bool ConvertAndPut(IWbemClassObject* parameters, VARIANT (&values)[kParameterCount]) {
    for (int i = 0; i < kParameterCount; ++i) {
        values[i].vt = VT_UI4;
        values[i].ulVal = kParameters[i].Value;
        if (FAILED(VariantChangeType(&values[i], &values[i], 0, VT_BSTR))) {
            return ParameterFailed("create", i);
        }
    }
    for (int i = 0; i < kParameterCount; ++i) {
        if (FAILED(parameters->Put(kParameters[i].Name, 0, &values[i], CIM_UINT32))) {
            return ParameterFailed("put", i);
        }
    }
    return true;
}

// Null after a failure.
OWNED_OBJECT BuildParameters(IWbemServices* services, const METHOD& method) {
    IWbemClassObject* object = nullptr;
    if (FAILED(services->GetObject(ComText(method.Class).get(), 0, nullptr, &object, nullptr))) {
        return BuildFailed("Cannot get instance");
    }
    const OWNED_OBJECT wmi_class(object);
    if (FAILED(wmi_class->GetMethod(ComText(method.Name).get(), 0, &object, nullptr)) || !object) {
        return BuildFailed("Unable to get STOP/START method");
    }
    const OWNED_OBJECT signature(object);
    if (FAILED(signature->SpawnInstance(0, &object))) {
        return BuildFailed("InParams SpawnInstance failed");
    }
    OWNED_OBJECT parameters(object);

    VARIANT values[kParameterCount] = {};
    if (!ConvertAndPut(parameters.get(), values)) parameters.reset();
    for (VARIANT& value : values) VariantClear(&value);
    return parameters;
}

// The name is the user's to choose: a quote in it must not end the path's own.
OWNED_TEXT ObjectPath(const METHOD& method, const char* instance_name) {
    char escaped[2 * VEK_NETWORK_TEXT_SIZE] = {};
    char* end = escaped;
    for (const char* c = instance_name; *c != '\0'; ++c) {
        if (*c == '"' || *c == '\\') *end++ = '\\';
        *end++ = *c;
    }
    char path[kPathSize];
    FormatText(path, "%s.InstanceName=\"%s\"", method.Class, escaped);
    return ComText(path);
}

VEK_STATUS CallMethod(IWbemServices* services, const METHOD& method, const char* guid,
                      const char* instance_name) {
    const OWNED_OBJECT parameters = BuildParameters(services, method);
    if (!parameters) return VEK_IOCTL_FAILED;

    IWbemClassObject* results = nullptr;
    const HRESULT result =
        services->ExecMethod(ObjectPath(method, instance_name).get(), ComText(method.Name).get(), 0,
                             nullptr, parameters.get(), &results, nullptr);
    if (results) results->Release();
    if (FAILED(result)) {
        VekDebugPrint(VEK_TRACE_OS,
                      "ERROR - Failed to %s device driver via WMI (Istance ID: \"%s\", Instance "
                      "name: \"%s\")\n",
                      method.Verb, guid, instance_name);
        return VEK_IOCTL_FAILED;
    }
    VekDebugPrint(VEK_TRACE_OS,
                  "Device driver %s via WMI (Istance ID: \"%s\", Instance name: \"%s\")\n",
                  method.Done, guid, instance_name);
    return VEK_SUCCESS;
}

}  // namespace

VEK_STATUS _VekWmiConnectNamespace(VEK_WMI_CONNECTION* connection) {
    if (InitializeCom(connection) && OpenNamespace(connection)) return VEK_SUCCESS;
    _VekWmiDisconnectNamespace(connection);
    return VEK_INITIALIZATION_FAILED;
}

// The objects go first: their code is unloaded with COM.
void _VekWmiDisconnectNamespace(VEK_WMI_CONNECTION* connection) {
    if (connection->Services) connection->Services->Release();
    if (connection->Locator) connection->Locator->Release();
    if (connection->InitializedCom) CoUninitialize();
    *connection = {};
}

VEK_STATUS _VekWmiStopStartDriver(VEK_ADAPTER_HANDLE adapter, bool stop) {
    VekTraceEntry();
    char guid[VEK_NETWORK_TEXT_SIZE];
    char description[VEK_NETWORK_TEXT_SIZE];
    char friendly_name[VEK_NETWORK_TEXT_SIZE];
    VEK_STATUS status = _VekGetAdapterNetCfgInstanceFromRegistry(adapter->Location.InstanceId, guid,
                                                                 description, friendly_name);
    if (status != VEK_SUCCESS) {
        VekDebugPrint(VEK_TRACE_OS, "_VekWmiStopStartDriver: error - 0x%x\n",
                      static_cast<uint32_t>(status));
        return status;
    }
    VekDebugPrint(VEK_TRACE_OS,
                  "_VekWmiStopStartDriver: _VekGetAdapterNetCfgInstanceFromRegistry success\n");

    VEK_WMI_CONNECTION connection = {};
    status = _VekWmiConnectNamespace(&connection);
    if (status != VEK_SUCCESS) {
        VekDebugPrint(VEK_TRACE_OS, "_VekWmiStopStartDriver: connect namespace error, 0x%x\n",
                      static_cast<uint32_t>(status));
        return status;
    }
    status = CallMethod(connection.Services, stop ? kStop : kStart, guid,
                        friendly_name[0] != '\0' ? friendly_name : description);
    _VekWmiDisconnectNamespace(&connection);
    return status;
}

VEK_STATUS _VekWmiStopDriver(VEK_ADAPTER_HANDLE adapter) {
    return _VekWmiStopStartDriver(adapter, true);
}

VEK_STATUS _VekWmiStartDriver(VEK_ADAPTER_HANDLE adapter) {
    return _VekWmiStopStartDriver(adapter, false);
}
