// Reading the machine's registry.
#include "machine/system/registry.h"

#include <cstring>

#include "platform/handles.h"

namespace {

struct OPEN_KEY {
    std::string Path;
};

std::optional<std::string> PathOf(HKEY key) {
    if (key == HKEY_LOCAL_MACHINE) return std::string();
    const auto open = PlatformObject<OPEN_KEY>(key);
    if (!open) return std::nullopt;
    return open->Path;
}

LSTATUS Open(HKEY key, std::string_view below, HKEY* result) {
    if (result == nullptr) return ERROR_INVALID_PARAMETER;
    *result = nullptr;
    std::optional<std::string> path = PathOf(key);
    if (!path) return ERROR_INVALID_HANDLE;
    *result = PlatformOpenKey(path->append("\\").append(below));
    return *result != nullptr ? ERROR_SUCCESS : ERROR_FILE_NOT_FOUND;
}

// Without a buffer, or with one that is too small, only type and size are told.
LSTATUS Deliver(const MACHINE_REGISTRY_VALUE& value, LPDWORD type, LPBYTE data, LPDWORD size) {
    if (type != nullptr) *type = value.Type;
    if (size == nullptr) return data == nullptr ? ERROR_SUCCESS : ERROR_INVALID_PARAMETER;
    const DWORD room = *size;
    *size = value.Data.size();
    if (data == nullptr) return ERROR_SUCCESS;
    if (room < *size) return ERROR_MORE_DATA;
    std::memcpy(data, value.Data.data(), *size);
    return ERROR_SUCCESS;
}

LSTATUS DeliverName(const std::string& name, LPSTR buffer, LPDWORD length) {
    if (buffer == nullptr || length == nullptr) return ERROR_INVALID_PARAMETER;
    if (*length <= name.size()) return ERROR_MORE_DATA;
    std::memcpy(buffer, name.c_str(), name.size() + 1);
    *length = name.size();
    return ERROR_SUCCESS;
}

LSTATUS Query(HKEY key, std::string_view name, bool wide, LPDWORD type, LPBYTE data, LPDWORD size) {
    const std::optional<std::string> path = PathOf(key);
    if (!path) return ERROR_INVALID_HANDLE;
    std::optional<MACHINE_REGISTRY_VALUE> value = MachineRegistryValue(*path, name);
    if (!value) return ERROR_FILE_NOT_FOUND;
    if (wide && (value->Type == REG_SZ || value->Type == REG_MULTI_SZ)) {
        const std::u16string text = PlatformWiden(value->Data);
        value->Data.assign(reinterpret_cast<const char*>(text.data()), text.size() * sizeof(WCHAR));
    }
    return Deliver(*value, type, data, size);
}

}  // namespace

HKEY PlatformOpenKey(std::string_view path) {
    if (!MachineRegistryKeyExists(path)) return nullptr;
    return static_cast<HKEY>(PlatformNewHandle(std::make_shared<OPEN_KEY>(std::string(path))));
}

LSTATUS RegOpenKeyExA(HKEY key, LPCSTR path, DWORD options, REGSAM access, HKEY* result) {
    if (PlatformRefuses(__func__)) return GetLastError();
    return Open(key, path != nullptr ? path : "", result);
}

LSTATUS RegOpenKeyExW(HKEY key, LPCWSTR path, DWORD options, REGSAM access, HKEY* result) {
    if (PlatformRefuses(__func__)) return GetLastError();
    return Open(key, PlatformNarrow(path != nullptr ? path : u""), result);
}

LSTATUS RegQueryValueExA(HKEY key, LPCSTR name, LPDWORD reserved, LPDWORD type, LPBYTE data,
                         LPDWORD size) {
    if (PlatformRefuses(__func__)) return GetLastError();
    return Query(key, name != nullptr ? name : "", false, type, data, size);
}

LSTATUS RegQueryValueExW(HKEY key, LPCWSTR name, LPDWORD reserved, LPDWORD type, LPBYTE data,
                         LPDWORD size) {
    if (PlatformRefuses(__func__)) return GetLastError();
    return Query(key, PlatformNarrow(name != nullptr ? name : u""), true, type, data, size);
}

LSTATUS RegEnumKeyExA(HKEY key, DWORD index, LPSTR name, LPDWORD name_length, LPDWORD reserved,
                      LPSTR class_name, LPDWORD class_length, FILETIME* written) {
    if (PlatformRefuses(__func__)) return GetLastError();
    const std::optional<std::string> path = PathOf(key);
    if (!path) return ERROR_INVALID_HANDLE;
    const std::vector<std::string> names = MachineRegistrySubkeys(*path);
    if (index >= names.size()) return ERROR_NO_MORE_ITEMS;
    if (class_name != nullptr) DeliverName("", class_name, class_length);
    return DeliverName(names[index], name, name_length);
}

LSTATUS RegEnumValueA(HKEY key, DWORD index, LPSTR name, LPDWORD name_length, LPDWORD reserved,
                      LPDWORD type, LPBYTE data, LPDWORD size) {
    if (PlatformRefuses(__func__)) return GetLastError();
    const std::optional<std::string> path = PathOf(key);
    if (!path) return ERROR_INVALID_HANDLE;
    const std::vector<MACHINE_REGISTRY_VALUE> values = MachineRegistryValues(*path);
    if (index >= values.size()) return ERROR_NO_MORE_ITEMS;
    const LSTATUS status = DeliverName(values[index].Name, name, name_length);
    return status != ERROR_SUCCESS ? status : Deliver(values[index], type, data, size);
}

LSTATUS RegCloseKey(HKEY key) {
    if (key == HKEY_LOCAL_MACHINE) return ERROR_SUCCESS;
    return PlatformClose<OPEN_KEY>(key) ? ERROR_SUCCESS : ERROR_INVALID_HANDLE;
}
