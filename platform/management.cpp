// COM, and the management interface of the base network drivers. Objects and texts are ordinary
// heap blocks: the sanitizer finds one that was not released.
#include <wbemidl.h>

#include <cstdio>
#include <cstdlib>
#include <utility>

#include "machine/model.h"
#include "machine/system/network_driver.h"
#include "platform/handles.h"

namespace {

struct COM_THREAD {
    uint32_t Initializations = 0;
    DWORD Model = 0;
};
thread_local COM_THREAD com;

struct COM_PROCESS {
    bool SecurityIsSet = false;
};

template <typename INTERFACE>
struct OBJECT : INTERFACE {
    ULONG Release() override {
        if (com.Initializations == 0) {
            std::fputs("A COM object was released after CoUninitialize.\n", stderr);
            std::abort();
        }
        delete this;
        return 0;
    }
};

// A class, the signature of its method, or an instance of that.
struct CLASS_OBJECT : OBJECT<IWbemClassObject> {
    enum KIND { CLASS, SIGNATURE, INSTANCE };

    CLASS_OBJECT(KIND kind, std::string class_name) : Kind(kind), Class(std::move(class_name)) {}

    HRESULT GetMethod(LPCWSTR name, LONG, IWbemClassObject** in, IWbemClassObject**) override {
        if (PlatformRefuses(__func__)) return WBEM_E_FAILED;
        if (Kind != CLASS || !name) return WBEM_E_INVALID_PARAMETER;
        if (PlatformNarrow(name) != MachineManagementMethod(Class)) return WBEM_E_NOT_FOUND;
        *in = new CLASS_OBJECT(SIGNATURE, Class);
        return S_OK;
    }

    HRESULT SpawnInstance(LONG, IWbemClassObject** instance) override {
        if (PlatformRefuses(__func__) || Kind != SIGNATURE) return WBEM_E_FAILED;
        *instance = new CLASS_OBJECT(INSTANCE, Class);
        return S_OK;
    }

    HRESULT Put(LPCWSTR name, LONG, VARIANT* value, CIMTYPE type) override {
        if (PlatformRefuses(__func__)) return WBEM_E_FAILED;
        if (Kind != INSTANCE || value->vt != VT_BSTR || type != CIM_UINT32) {
            return WBEM_E_INVALID_PARAMETER;
        }
        Values[PlatformNarrow(name)] = PlatformNarrow(value->bstrVal);
        return S_OK;
    }

    KIND Kind;
    std::string Class;
    MACHINE_MANAGEMENT_PARAMETERS Values;
};

// The name in `Class.InstanceName="name"`, where a backslash takes the next character as it is.
std::optional<std::string> InstanceName(std::string_view path, const std::string& class_name) {
    const std::string start = class_name + ".InstanceName=\"";
    if (!path.starts_with(start)) return std::nullopt;
    std::string name;
    for (size_t i = start.size(); i < path.size(); ++i) {
        if (path[i] == '"') return i + 1 == path.size() ? std::optional(name) : std::nullopt;
        if (path[i] == '\\' && ++i == path.size()) break;
        name += path[i];
    }
    return std::nullopt;
}

struct SERVICES : OBJECT<IWbemServices> {
    HRESULT GetObject(BSTR path, LONG, IWbemContext*, IWbemClassObject** object,
                      IWbemCallResult**) override {
        if (PlatformRefuses(__func__)) return WBEM_E_FAILED;
        if (!MayImpersonate) return WBEM_E_ACCESS_DENIED;
        if (!path || MachineManagementMethod(PlatformNarrow(path)).empty()) return WBEM_E_NOT_FOUND;
        *object = new CLASS_OBJECT(CLASS_OBJECT::CLASS, PlatformNarrow(path));
        return S_OK;
    }

    HRESULT ExecMethod(BSTR path, BSTR method, LONG, IWbemContext*, IWbemClassObject* in,
                       IWbemClassObject** out, IWbemCallResult**) override {
        if (PlatformRefuses(__func__)) return WBEM_E_FAILED;
        if (!path || !method || !in) return WBEM_E_INVALID_PARAMETER;
        const auto& parameters = *static_cast<CLASS_OBJECT*>(in);
        const auto instance = InstanceName(PlatformNarrow(path), parameters.Class);
        if (!instance || PlatformNarrow(method) != MachineManagementMethod(parameters.Class)) {
            return WBEM_E_NOT_FOUND;
        }
        if (!MachineCallManagementMethod(parameters.Class, *instance, parameters.Values)) {
            return WBEM_E_FAILED;
        }
        if (out) *out = new CLASS_OBJECT(CLASS_OBJECT::INSTANCE, parameters.Class);
        return S_OK;
    }

    bool MayImpersonate = false;
};

struct LOCATOR : OBJECT<IWbemLocator> {
    HRESULT ConnectServer(BSTR name_space, BSTR, BSTR, BSTR, LONG, BSTR, IWbemContext*,
                          IWbemServices** services) override {
        *services = nullptr;
        if (PlatformRefuses(__func__)) return WBEM_E_FAILED;
        if (!name_space || PlatformNarrow(name_space) != "root\\wmi") return WBEM_E_NOT_FOUND;
        *services = new SERVICES;
        return S_OK;
    }
};

}  // namespace

HRESULT CoInitializeEx(LPVOID reserved, DWORD model) {
    if (PlatformRefuses(__func__)) return E_FAIL;
    if (com.Initializations > 0 && com.Model != model) return RPC_E_CHANGED_MODE;
    com.Model = model;
    return com.Initializations++ == 0 ? S_OK : S_FALSE;
}

void CoUninitialize() {
    if (com.Initializations > 0) --com.Initializations;
}

HRESULT CoInitializeSecurity(PVOID, LONG, PVOID, PVOID, DWORD, DWORD, PVOID, DWORD, PVOID) {
    if (PlatformRefuses(__func__)) return E_FAIL;
    if (com.Initializations == 0) return CO_E_NOTINITIALIZED;
    return std::exchange(MachinePart<COM_PROCESS>().SecurityIsSet, true) ? RPC_E_TOO_LATE : S_OK;
}

HRESULT CoCreateInstance(const GUID& class_id, IUnknown* outer, DWORD context,
                         const GUID& interface_id, LPVOID* object) {
    *object = nullptr;
    if (PlatformRefuses(__func__)) return E_FAIL;
    if (com.Initializations == 0) return CO_E_NOTINITIALIZED;
    if (class_id != CLSID_WbemLocator || interface_id != IID_IWbemLocator) return E_INVALIDARG;
    *object = static_cast<IWbemLocator*>(new LOCATOR);
    return S_OK;
}

HRESULT CoSetProxyBlanket(IUnknown* proxy, DWORD, DWORD, LPWSTR, DWORD, DWORD impersonation_level,
                          PVOID, DWORD) {
    if (PlatformRefuses(__func__)) return E_FAIL;
    auto* services = dynamic_cast<SERVICES*>(proxy);
    if (!services) return E_INVALIDARG;
    services->MayImpersonate = impersonation_level >= RPC_C_IMP_LEVEL_IMPERSONATE;
    return S_OK;
}

BSTR SysAllocString(const WCHAR* text) {
    if (!text || PlatformRefuses(__func__)) return nullptr;
    const std::u16string_view source = text;
    BSTR copy = new WCHAR[source.size() + 1]();
    source.copy(copy, source.size());
    return copy;
}

void SysFreeString(BSTR text) { delete[] text; }

HRESULT VariantClear(VARIANT* value) {
    if (value->vt == VT_BSTR) SysFreeString(value->bstrVal);
    value->vt = VT_EMPTY;
    return S_OK;
}

HRESULT VariantChangeType(VARIANT* destination, const VARIANT* source, USHORT flags, VARTYPE type) {
    if (PlatformRefuses(__func__)) return E_FAIL;
    if (source->vt != VT_UI4 || type != VT_BSTR) return E_INVALIDARG;
    BSTR text = SysAllocString(PlatformWiden(std::to_string(source->ulVal)).c_str());
    if (!text) return E_FAIL;
    VariantClear(destination);
    destination->vt = VT_BSTR;
    destination->bstrVal = text;
    return S_OK;
}
