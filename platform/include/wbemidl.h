// Windows management instrumentation, with as much of COM as a method call takes.
// MachineFailService knows the methods by their bare names ("ConnectServer", "Put").
#pragma once
#include <windows.h>

// ---- COM

constexpr HRESULT S_OK = 0;
// Not negative, so it counts as a success: SUCCEEDED(S_FALSE) is true although its name suggests
// otherwise.
constexpr HRESULT S_FALSE = 1;
// The cast turns the set top bit into the sign, which is what FAILED tests.
constexpr HRESULT E_FAIL = static_cast<HRESULT>(0x8000'4005);
constexpr HRESULT E_INVALIDARG = static_cast<HRESULT>(0x8007'0057);
constexpr HRESULT RPC_E_CHANGED_MODE = static_cast<HRESULT>(0x8001'0106);
constexpr HRESULT RPC_E_TOO_LATE = static_cast<HRESULT>(0x8001'0119);
constexpr HRESULT CO_E_NOTINITIALIZED = static_cast<HRESULT>(0x8004'01F0);

// Compares with zero rather than S_OK, so other success codes pass as well.
constexpr bool SUCCEEDED(HRESULT result) { return result >= 0; }
constexpr bool FAILED(HRESULT result) { return result < 0; }

constexpr DWORD COINIT_MULTITHREADED = 0;
constexpr DWORD COINIT_APARTMENTTHREADED = 2;
constexpr DWORD CLSCTX_INPROC_SERVER = 1;
constexpr DWORD RPC_C_AUTHN_WINNT = 10;
constexpr DWORD RPC_C_AUTHZ_NONE = 0;
constexpr DWORD RPC_C_AUTHN_LEVEL_DEFAULT = 0;
constexpr DWORD RPC_C_AUTHN_LEVEL_CALL = 3;
constexpr DWORD RPC_C_IMP_LEVEL_IMPERSONATE = 3;
constexpr DWORD EOAC_NONE = 0;

// Release is the one way to give an object back. There is no AddRef here, so a pointer that is
// copied does not count as a second reference.
struct IUnknown {
    virtual ULONG Release() = 0;

protected:
    // Protected, so that a delete through an interface pointer does not compile.
    virtual ~IUnknown() = default;
};

HRESULT CoInitializeEx(LPVOID reserved, DWORD model);
void CoUninitialize();
HRESULT CoInitializeSecurity(PVOID descriptor, LONG service_count, PVOID services, PVOID reserved1,
                             DWORD authentication_level, DWORD impersonation_level,
                             PVOID authentication_list, DWORD capabilities, PVOID reserved3);
// The result comes back untyped. The caller must treat it as the interface that interface_id
// names, which the compiler cannot check.
HRESULT CoCreateInstance(const GUID& class_id, IUnknown* outer, DWORD context,
                         const GUID& interface_id, LPVOID* object);
HRESULT CoSetProxyBlanket(IUnknown* proxy, DWORD authentication, DWORD authorization,
                          LPWSTR principal, DWORD authentication_level, DWORD impersonation_level,
                          PVOID identity, DWORD capabilities);

// ---- Texts and variants

using BSTR = WCHAR*;
using VARTYPE = WORD;

constexpr VARTYPE VT_EMPTY = 0;
constexpr VARTYPE VT_BSTR = 8;
constexpr VARTYPE VT_UI4 = 19;

// vt says which member of the union holds the value: ulVal for VT_UI4, bstrVal for VT_BSTR. Set
// both together, since VariantClear has just vt to judge by.
struct VARIANT {
    VARTYPE vt;
    union {
        ULONG ulVal;
        BSTR bstrVal;
    };
};

// BSTR is a plain WCHAR pointer to the compiler, so it will not notice a literal or an array
// passed to SysFreeString. Keep track of which texts came from here.
BSTR SysAllocString(const WCHAR* text);
void SysFreeString(BSTR text);
HRESULT VariantClear(VARIANT* value);
// Only from VT_UI4 to VT_BSTR.
HRESULT VariantChangeType(VARIANT* destination, const VARIANT* source, USHORT flags, VARTYPE type);

// ---- Management

using CIMTYPE = LONG;
// The same number as VT_UI4, but it describes the property in the class, while vt describes the
// value handed over.
constexpr CIMTYPE CIM_UINT32 = 19;

// These are negative as well, so FAILED catches them together with the COM errors.
constexpr HRESULT WBEM_E_FAILED = static_cast<HRESULT>(0x8004'1001);
constexpr HRESULT WBEM_E_NOT_FOUND = static_cast<HRESULT>(0x8004'1002);
constexpr HRESULT WBEM_E_ACCESS_DENIED = static_cast<HRESULT>(0x8004'1003);
constexpr HRESULT WBEM_E_INVALID_PARAMETER = static_cast<HRESULT>(0x8004'1008);

// Only their being different matters here.
constexpr GUID CLSID_WbemLocator = {1, 0, 0, {}};
constexpr GUID IID_IWbemLocator = {2, 0, 0, {}};

// Declared without a body, so callers can pass pointers to these two, such as null, but cannot
// create one.
struct IWbemContext;
struct IWbemCallResult;

// Serves as a class, as a method's signature and as an instance with parameter values. The usual
// path is GetMethod on the class, SpawnInstance on the input signature, then Put for each
// parameter. Each object received is released on its own.
struct IWbemClassObject : IUnknown {
    virtual HRESULT GetMethod(LPCWSTR name, LONG flags, IWbemClassObject** in_signature,
                              IWbemClassObject** out_signature) = 0;
    virtual HRESULT SpawnInstance(LONG flags, IWbemClassObject** instance) = 0;
    virtual HRESULT Put(LPCWSTR name, LONG flags, VARIANT* value, CIMTYPE type) = 0;
};

// GetObject fetches the class whose method is to be called, and ExecMethod takes the instance
// filled from its signature.
struct IWbemServices : IUnknown {
    virtual HRESULT GetObject(BSTR path, LONG flags, IWbemContext* context,
                              IWbemClassObject** object, IWbemCallResult** call_result) = 0;
    virtual HRESULT ExecMethod(BSTR path, BSTR method, LONG flags, IWbemContext* context,
                               IWbemClassObject* in_parameters, IWbemClassObject** out_parameters,
                               IWbemCallResult** call_result) = 0;
};

// The start of the chain: CoCreateInstance gives the locator, and ConnectServer gives the services
// for a name space.
struct IWbemLocator : IUnknown {
    virtual HRESULT ConnectServer(BSTR name_space, BSTR user, BSTR password, BSTR locale,
                                  LONG flags, BSTR authority, IWbemContext* context,
                                  IWbemServices** services) = 0;
};
