// Start and end of the layer, and the settings that it reads once.
#include <windows.h>

#include "adapter.h"
#include "pci/pci_support.h"
#include "vek/os.h"
#include "winnt_wdm/library/os_state.h"

VEK_OS_SETTINGS _VekOsSettings;

namespace {

uint32_t ReadSetting(const char* name, uint32_t when_missing) {
    HKEY key = nullptr;
    if (RegOpenKeyExA(HKEY_LOCAL_MACHINE, "Software\\Tavro\\SDK", 0, KEY_READ, &key) !=
        ERROR_SUCCESS) {
        return when_missing;
    }
    DWORD value = 0;
    DWORD size = sizeof value;
    DWORD type = 0;
    const LSTATUS result =
        RegQueryValueExA(key, name, nullptr, &type, reinterpret_cast<BYTE*>(&value), &size);
    RegCloseKey(key);
    return result == ERROR_SUCCESS && type == REG_DWORD ? value : when_missing;
}

// The registry has the last word.
void SetUpTrace() {
    VEK_DEBUG_MASK mask = 0;
    if (VekGetDebugMaskFromEnvironment(&mask)) {
        VekSetDebugPrintMask(mask);
        VekDebugPrint(VEK_TRACE_OS, "Debug print enabled by system variable\n");
    }
    mask = ReadSetting("DebugPrint", 0);
    if (mask != 0) {
        VekSetDebugPrintMask(mask);
        VekDebugPrint(VEK_TRACE_OS, "Debug print enabled by registry parameter\n");
    }
}

}  // namespace

VEK_STATUS VekInitializeOsLayer() {
    _VekClearTimerTable();
    _VekClearHandleTable();
    _VekOsSettings.ProcessId = GetCurrentProcessId();
    _VekOsSettings.MapToUser = static_cast<uint8_t>(ReadSetting("MapToUser", 1)) == 1;
    SetUpTrace();
    _VekDetectTranslatedResources();
    _VekClearSubstituteDeviceIds();
    _VekClearPciExpConfigStore();
    _VekForgetSavedLocations();
    _VekResetPciExpressRoute();
    return OsVersionInfo(nullptr) ? VekOpenDriver() : VEK_INCORRECT_OS;
}

VEK_STATUS VekExitOsLayer() {
    (void)VekCloseDriver();
    return VEK_SUCCESS;
}

bool VekIsMapToUserEnabled() { return _VekOsSettings.MapToUser; }

void VekDisableMapToUser() { _VekOsSettings.MapToUser = false; }
