#include "winnt_wdm/library/device_registry.h"

#include <windows.h>

#include <charconv>
#include <cstring>

#include "pci/pci_support.h"
#include "vek/os.h"
#include "vek/pci.h"
#include "winnt_wdm/library/device_resources.h"

namespace {

// Places in "VEN_vvvv&DEV_dddd&SUBSYS_ssssvvvv&REV_rr".
constexpr size_t ID_VENDOR = 4;
constexpr size_t ID_DEVICE = 13;
constexpr size_t ID_SUBSYSTEM = 25;
constexpr size_t ID_SUBSYSTEM_VENDOR = 29;
constexpr size_t ID_REVISION = 38;

constexpr size_t kKeyPathSize = 320;
constexpr DWORD kUsualListBytes = 1024;

uint32_t ParseNibbles(const char* text, uint32_t count, int base) {
    uint32_t value = 0;
    for (uint32_t i = 0; i < count; ++i) {
        uint32_t digit = 0;
        std::from_chars(text + i, text + i + 1, digit, base);
        value = value << 4 | digit;
    }
    return value;
}

void TakeIds(const char* instance_id, VEK_DEVICE* device) {
    const auto word = [&](size_t place) {
        return static_cast<uint16_t>(_VekParseHexadecimalDigits(instance_id + place, 4));
    };
    device->VendorId = word(ID_VENDOR);
    device->DeviceId = word(ID_DEVICE);
    device->SubsystemId = word(ID_SUBSYSTEM);
    device->SubsystemVendorId = word(ID_SUBSYSTEM_VENDOR);
    device->RevisionId =
        static_cast<uint8_t>(_VekParseHexadecimalDigits(instance_id + ID_REVISION, 2));
}

// One of the compatible IDs holds "CC_ccss", class and subclass.
void ReadClass(HKEY key, VEK_DEVICE* device) {
    constexpr DWORD kEntryLength = sizeof "CC_ccss" - 1;
    char ids[256];
    DWORD length = sizeof ids;
    if (RegQueryValueExA(key, "CompatibleIDs", nullptr, nullptr, reinterpret_cast<BYTE*>(ids),
                         &length) != ERROR_SUCCESS) {
        return;
    }
    for (DWORD i = 0; i + kEntryLength < length; ++i) {
        if (std::memcmp(ids + i, "CC_", 3) != 0) continue;
        device->Class = _VekParseHexadecimalDigits(ids + i + 3, 2);
        device->Subclass = static_cast<uint8_t>(_VekParseHexadecimalDigits(ids + i + 5, 2));
        return;
    }
}

LSTATUS ReadBelowDeviceKey(const VEK_DEVICE_LOCATION& location, const char* subkey,
                           const char* name, uint8_t* data, DWORD* length) {
    char path[kKeyPathSize];
    FormatText(path, VEK_DEVICE_KEY_FORMAT "\\%s", location.InstanceId, subkey);
    HKEY key = nullptr;
    LSTATUS error = RegOpenKeyExA(HKEY_LOCAL_MACHINE, path, 0, KEY_READ, &key);
    if (error != ERROR_SUCCESS) return error;
    error = RegQueryValueExA(key, name, nullptr, nullptr, data, length);
    RegCloseKey(key);
    return error;
}

// What a driver was given, else what the firmware assigned. With VEK_NOT_ENOUGH_SPACE, *size is
// the size needed.
VEK_STATUS ReadResourcesThrough(uint8_t* buffer, DWORD* size, const VEK_DEVICE_LOCATION& location,
                                VEK_DEVICE* device) {
    struct {
        const char* Subkey;
        const char* Name;
        uint8_t Allocated;
    } constexpr kLists[] = {
        {"Control", "AllocConfig", 1},
        {"LogConf", "BootConfig", 0},
    };
    for (const auto& list : kLists) {
        DWORD length = *size;
        const LSTATUS error = ReadBelowDeviceKey(location, list.Subkey, list.Name, buffer, &length);
        if (error == ERROR_MORE_DATA) {
            *size = length;
            return VEK_NOT_ENOUGH_SPACE;
        }
        if (error != ERROR_SUCCESS) continue;
        device->Allocated = list.Allocated;
        _VekFillResourcesFromList(buffer, length, device);
        return VEK_SUCCESS;
    }
    return VEK_IO_FAILURE;
}

VEK_STATUS ReadResources(const VEK_DEVICE_LOCATION& location, VEK_DEVICE* device) {
    uint8_t usual[kUsualListBytes];
    DWORD size = sizeof usual;
    VEK_STATUS status = ReadResourcesThrough(usual, &size, location, device);
    if (status != VEK_NOT_ENOUGH_SPACE) return status;

    auto* larger = VekAllocate<uint8_t>(size);
    if (!larger) return VEK_ALLOCATION_FAILED;
    status = ReadResourcesThrough(larger, &size, location, device);
    VekFreeMemory(larger);
    return status;
}

void TraceResources(const VEK_DEVICE& device, uint32_t slot) {
    VekDebugPrint(VEK_TRACE_OS, "Resources for device %04x%04x at %d/%d/%d:\n", device.VendorId,
                  device.DeviceId, PciBus(slot), PciDevice(slot), PciFunction(slot));
    for (uint32_t i = 0; i < device.ResourceCount; ++i) {
        const uint64_t base = device.Resources[i].Base;
        VekDebugPrint(VEK_TRACE_OS, "  Resource %d: %08X'%08X\n", i,
                      static_cast<uint32_t>(base >> 32), static_cast<uint32_t>(base));
    }
}

// False when they cannot be learnt either way; the record is left with none.
bool FillResources(const VEK_DEVICE_LOCATION& location, VEK_DEVICE* device) {
    if (ReadResources(location, device) != VEK_SUCCESS) {
        VekDebugPrint(VEK_TRACE_OS,
                      "Unable to read PCI resources from OS, use PCI Config Space instead");
        if (_VekFillDeviceFromConfigSpace(location, device) != VEK_SUCCESS) return false;
    }
    if (_VekAreResourcesTranslated() && _VekTranslateResources(device) == VEK_SUCCESS) {
        TraceResources(*device, location.Slot);
    }
    return true;
}

}  // namespace

VEK_STATUS _VekFillDeviceStructure(const VEK_DEVICE_LOCATION* location, VEK_DEVICE* device) {
    *device = {};
    device->Marker = VEK_DEVICE_MARKER;
    TakeIds(location->InstanceId, device);

    char path[kKeyPathSize];
    FormatText(path, VEK_DEVICE_KEY_FORMAT, location->InstanceId);
    HKEY key = nullptr;
    const LSTATUS error = RegOpenKeyExA(HKEY_LOCAL_MACHINE, path, 0, KEY_READ, &key);
    if (error != ERROR_SUCCESS) {
        VekDebugPrint(VEK_TRACE_OS,
                      "_VekFillDeviceStructure: Register open failed: %#x, KeyToOpen = %s, "
                      "PrimaryKey = %.256s\n",
                      static_cast<uint32_t>(error), path, location->InstanceId);
        return VEK_IO_FAILURE;
    }
    ReadClass(key, device);
    RegCloseKey(key);

    // A location without an identifier has opened the enumerator's own key, and even its IDs come
    // from the configuration space.
    if (!FillResources(*location, device) && location->InstanceId[0] == '\0') return VEK_IO_FAILURE;
    device->Location = *location;
    return VEK_SUCCESS;
}

uint32_t _VekParseHexadecimalDigits(const char* text, uint32_t count) {
    return ParseNibbles(text, count, 16);
}

uint32_t _VekParseDecimalDigitsAsNibbles(const char* text, uint32_t count) {
    return ParseNibbles(text, count, 10);
}

uint32_t _VekCopyHighBytes(char* text, const uint16_t* units, uint32_t length) {
    uint32_t copied = 0;
    for (; copied < length && units[copied] != 0; ++copied) {
        text[copied] = static_cast<char>(units[copied] >> 8);
    }
    text[copied] = '\0';
    return copied;
}

bool _VekAreEqual64(const uint64_t* first, const uint64_t* second) {
    return first && second && *first == *second;
}
