// The device-installation interface and the configuration manager, over the machine's PCI bus.
#include <cfgmgr32.h>
#include <setupapi.h>
#include <strings.h>

#include <cstring>
#include <vector>

#include "machine/system/plug_and_play.h"
#include "machine/system/registry.h"
#include "platform/handles.h"

namespace {

// IsSelected compares this by value, so a caller may pass its own copy of the GUID.
constexpr GUID kLanInterfaces = {
    0xAD49'8944, 0x762F, 0x11D0, {0x8D, 0xCB, 0x00, 0xC0, 0x4F, 0xC3, 0x35, 0x8C}};

// Holds node numbers rather than device pointers, so later calls look the device up again by its
// number. The selection itself is fixed when the set is made.
struct DEVICE_SET {
    std::vector<DEVINST> Nodes;
};

// Nodes count the machine's functions from 1.
const MACHINE_DEVICE* DeviceOfNode(DEVINST node) {
    const auto devices = MachineDevices();
    // Node 1 is devices[0]. Node 0 and numbers past the end give null, which also ends the loop in
    // SetupDiGetClassDevsA.
    return node >= 1 && node <= devices.size() ? devices[node - 1] : nullptr;
}

// The set is checked first, and a bad one leaves ERROR_INVALID_HANDLE from PlatformObject. A null
// member, a wrong cbSize or an unknown node gives ERROR_INVALID_PARAMETER instead.
const MACHINE_DEVICE* DeviceOfMember(HDEVINFO set, const SP_DEVINFO_DATA* member) {
    if (!PlatformObject<DEVICE_SET>(set)) return nullptr;
    const bool valid = member && member->cbSize == sizeof *member;
    const MACHINE_DEVICE* device = valid ? DeviceOfNode(member->DevInst) : nullptr;
    if (!device) SetLastError(ERROR_INVALID_PARAMETER);
    return device;
}

// With DIGCF_DEVICEINTERFACE the class alone decides, and neither the enumerator nor
// DIGCF_ALLCLASSES is looked at. DIGCF_PRESENT narrows both kinds of query.
bool IsSelected(const MACHINE_DEVICE* device, const GUID* class_guid, LPCSTR enumerator,
                DWORD flags) {
    if (flags & DIGCF_PRESENT && !MachineHasPower(device)) return false;
    if (flags & DIGCF_DEVICEINTERFACE) {
        // A device without a driver key has no LAN interface, whatever class is asked for.
        return class_guid && *class_guid == kLanInterfaces && !MachineDriverKey(device).empty();
    }
    // A null enumerator matches every device, but without DIGCF_ALLCLASSES nothing is selected.
    return flags & DIGCF_ALLCLASSES && (!enumerator || strcasecmp(enumerator, "PCI") == 0);
}

// The size is reported before the buffer is checked, so a caller can ask with a null buffer first
// and then allocate. For 5 bytes and a size of 4, needed becomes 5 and the call fails with nothing
// copied.
BOOL HandOut(std::string_view bytes, void* buffer, DWORD size, PDWORD needed) {
    if (needed) *needed = static_cast<DWORD>(bytes.size());
    if (!buffer || bytes.size() > size) return PlatformFail(ERROR_INSUFFICIENT_BUFFER);
    std::memcpy(buffer, bytes.data(), bytes.size());
    return TRUE;
}

HKEY OpenDriverKey(const MACHINE_DEVICE* device) {
    const std::string path = MachineDriverKey(device);
    return path.empty() ? nullptr : PlatformOpenKey(path);
}

}  // namespace

HDEVINFO SetupDiGetClassDevsA(const GUID* class_guid, LPCSTR enumerator, HWND parent, DWORD flags) {
    if (PlatformRefuses(__func__)) return INVALID_HANDLE_VALUE;
    auto set = std::make_shared<DEVICE_SET>();
    // Nodes are taken in rising order, so an index in the set follows the bus order. When nothing
    // matches, the caller still gets a valid handle, of an empty set.
    for (DEVINST node = 1; const MACHINE_DEVICE* device = DeviceOfNode(node); ++node) {
        if (IsSelected(device, class_guid, enumerator, flags)) set->Nodes.push_back(node);
    }
    return PlatformNewHandle(std::move(set));
}

BOOL SetupDiDestroyDeviceInfoList(HDEVINFO set) { return PlatformClose<DEVICE_SET>(set); }

BOOL SetupDiEnumDeviceInfo(HDEVINFO set, DWORD index, SP_DEVINFO_DATA* member) {
    const auto found = PlatformObject<DEVICE_SET>(set);
    if (!found) return FALSE;
    if (!member || member->cbSize != sizeof *member) return PlatformFail(ERROR_INVALID_PARAMETER);
    // This is how a caller that counts the index up from 0 learns that it has seen the whole set.
    if (index >= found->Nodes.size()) return PlatformFail(ERROR_NO_MORE_ITEMS);
    // DevInst is the one field the other functions need to find the device again.
    member->DevInst = found->Nodes[index];
    return TRUE;
}

BOOL SetupDiGetDeviceInstanceIdA(HDEVINFO set, SP_DEVINFO_DATA* member, LPSTR id, DWORD size,
                                 PDWORD needed) {
    const MACHINE_DEVICE* device = DeviceOfMember(set, member);
    if (!device || PlatformRefuses(__func__)) return FALSE;
    // The terminating zero is part of the bytes, so it counts in needed. The temporary string
    // lives until HandOut has returned, which keeps its view valid.
    return HandOut(MachineInstanceId(device) + '\0', id, size, needed);
}

BOOL SetupDiGetDeviceRegistryPropertyA(HDEVINFO set, SP_DEVINFO_DATA* member, DWORD property,
                                       PDWORD type, PBYTE data, DWORD size, PDWORD needed) {
    const MACHINE_DEVICE* device = DeviceOfMember(set, member);
    if (!device) return FALSE;
    if (property != SPDRP_FRIENDLYNAME && property != SPDRP_LOCATION_INFORMATION) {
        return PlatformFail(ERROR_INVALID_DATA);
    }
    const auto value = MachineRegistryValue(MachineDeviceKey(device), property == SPDRP_FRIENDLYNAME
                                                                          ? "FriendlyName"
                                                                          : "LocationInformation");
    // A value missing from the registry looks the same to the caller as a property that is not
    // supported.
    if (!value) return PlatformFail(ERROR_INVALID_DATA);
    // The type is given even when the buffer then proves too small.
    if (type) *type = value->Type;
    return HandOut(value->Data, data, size, needed);
}

HKEY SetupDiOpenDevRegKey(HDEVINFO set, SP_DEVINFO_DATA* member, DWORD scope, DWORD profile,
                          DWORD key_type, REGSAM access) {
    // Failure is INVALID_HANDLE_VALUE here, not null, so the null of OpenDriverKey must be
    // translated below.
    const auto failed = static_cast<HKEY>(INVALID_HANDLE_VALUE);
    const MACHINE_DEVICE* device = DeviceOfMember(set, member);
    if (!device || PlatformRefuses(__func__)) return failed;
    const HKEY key =
        scope == DICS_FLAG_GLOBAL && key_type == DIREG_DRV ? OpenDriverKey(device) : nullptr;
    if (key) return key;
    SetLastError(ERROR_FILE_NOT_FOUND);
    return failed;
}

// Answers a CONFIGRET and takes the bare node number, without a set. An unknown node is reported
// before wrong flags.
CONFIGRET CM_Open_DevNode_Key(DEVINST node, REGSAM access, ULONG profile,
                              REGDISPOSITION disposition, HKEY* key, ULONG flags) {
    const MACHINE_DEVICE* device = DeviceOfNode(node);
    if (!device) return CR_INVALID_DEVNODE;
    if (flags != CM_REGISTRY_SOFTWARE) return CR_INVALID_FLAG;
    *key = OpenDriverKey(device);
    return *key ? CR_SUCCESS : CR_NO_SUCH_REGISTRY_KEY;
}
