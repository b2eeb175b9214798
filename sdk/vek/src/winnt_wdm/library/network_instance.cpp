#include "winnt_wdm/library/network_instance.h"

#include <cstring>

#include "vek/os.h"

namespace {

constexpr GUID kLanInterfaceClass = {
    0xAD49'8944, 0x762F, 0x11D0, {0x8D, 0xCB, 0x00, 0xC0, 0x4F, 0xC3, 0x35, 0x8C}};

// `caller` heads the trace.
VEK_STATUS QueryTextAndClose(const char* caller, HKEY key, const char* name, uint32_t size,
                             char* text) {
    DWORD length = size;
    const LSTATUS error =
        RegQueryValueExA(key, name, nullptr, nullptr, reinterpret_cast<BYTE*>(text), &length);
    VekDebugPrint(VEK_TRACE_OS, "%s: RegQuaeryValueEx returned %x\n", caller,
                  static_cast<uint32_t>(error));
    RegCloseKey(key);
    if (error != ERROR_SUCCESS) {
        text[0] = '\0';
        return VEK_ADAPTER_INITIALIZATION_FAILED;
    }
    text[length < size ? length : size - 1] = '\0';  // the registry does not promise one
    return VEK_SUCCESS;
}

bool FindMember(HDEVINFO set, const char* instance_id, SP_DEVINFO_DATA* member) {
    char wanted[256];
    FormatText(wanted, "PCI\\%.256s", instance_id);
    (void)_VekStringToLower(wanted);
    for (DWORD index = 0; SetupDiEnumDeviceInfo(set, index, member); ++index) {
        char id[VEK_NETWORK_TEXT_SIZE];
        if (!SetupDiGetDeviceInstanceIdA(set, member, id, sizeof id, nullptr)) continue;
        (void)_VekStringToLower(id);
        if (std::strcmp(id, wanted) == 0) return true;
    }
    return false;
}

void ReadFriendlyName(HDEVINFO set, SP_DEVINFO_DATA* member, char* name) {
    char found[VEK_NETWORK_TEXT_SIZE + 1] = {};
    if (SetupDiGetDeviceRegistryPropertyA(set, member, SPDRP_FRIENDLYNAME, nullptr,
                                          reinterpret_cast<BYTE*>(found), VEK_NETWORK_TEXT_SIZE,
                                          nullptr)) {
        FormatText(name, VEK_NETWORK_TEXT_SIZE, "%s", found);
    }
}

VEK_STATUS ReadNames(HDEVINFO set, const char* instance_id, char* guid, char* description,
                     char* friendly_name) {
    SP_DEVINFO_DATA member = {};
    member.cbSize = sizeof member;
    if (!FindMember(set, instance_id, &member)) return VEK_INVALID_PARAMETER;
    VekDebugPrint(
        VEK_TRACE_OS,
        "_VekGetAdapterNetCfgInstanceFromRegistry: looking for NetCfgInstance for %.256s\n",
        instance_id);

    VEK_STATUS status = _VekReadDriverRegistryValueString(set, &member, "NetCfgInstanceId",
                                                          VEK_NETWORK_TEXT_SIZE, guid);
    // Who asks for the description addresses the adapter by name, and can do without the GUID.
    if (description) {
        status = _VekReadDriverRegistryValueString(set, &member, "DriverDesc",
                                                   VEK_NETWORK_TEXT_SIZE, description);
    }
    if (friendly_name) ReadFriendlyName(set, &member, friendly_name);
    return status;
}

}  // namespace

VEK_STATUS _VekGetAdapterNetCfgInstanceFromRegistry(const char* instance_id, char* guid,
                                                    char* description, char* friendly_name) {
    guid[0] = '\0';
    if (description) description[0] = '\0';
    if (friendly_name) friendly_name[0] = '\0';
    const HDEVINFO set =
        SetupDiGetClassDevsA(&kLanInterfaceClass, nullptr, nullptr, DIGCF_DEVICEINTERFACE);
    if (set == INVALID_HANDLE_VALUE) return VEK_INVALID_PARAMETER;
    const VEK_STATUS status = ReadNames(set, instance_id, guid, description, friendly_name);
    SetupDiDestroyDeviceInfoList(set);
    return status;
}

VEK_STATUS _VekReadDriverRegistryValueString(HDEVINFO set, SP_DEVINFO_DATA* member,
                                             const char* name, uint32_t size, char* text) {
    text[0] = '\0';
    const HKEY key =
        SetupDiOpenDevRegKey(set, member, DICS_FLAG_GLOBAL, 0, DIREG_DRV, KEY_ALL_ACCESS);
    const VEK_STATUS status = key == INVALID_HANDLE_VALUE
                                  ? VEK_ADAPTER_INITIALIZATION_FAILED
                                  : QueryTextAndClose(__func__, key, name, size, text);
    VekDebugPrint(VEK_TRACE_OS, "%s: returning %x\n", __func__, static_cast<uint32_t>(status));
    return status;
}

VEK_STATUS _VekReadDriverRegistryValueStringByCfgMgr32(DEVINST node, const char* name,
                                                       uint32_t size, char* text) {
    text[0] = '\0';
    HKEY key = nullptr;
    if (CM_Open_DevNode_Key(node, KEY_ALL_ACCESS, 0, RegDisposition_OpenExisting, &key,
                            CM_REGISTRY_SOFTWARE) != CR_SUCCESS) {
        return VEK_ADAPTER_INITIALIZATION_FAILED;
    }
    return QueryTextAndClose(__func__, key, name, size, text);
}

VEK_STATUS _VekStringToLower(char* text) {
    for (; *text != '\0'; ++text) {
        if (*text >= 'A' && *text <= 'Z') *text = static_cast<char>(*text - 'A' + 'a');
    }
    return VEK_SUCCESS;
}
