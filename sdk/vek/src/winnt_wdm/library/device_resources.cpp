#include "winnt_wdm/library/device_resources.h"

#include <windows.h>

#include <cstring>

#include "pci/pci_support.h"
#include "vek/os.h"
#include "vek/pci.h"

namespace {

// A list is a 32-bit count of full descriptors, each followed by its partial ones.
#pragma pack(push, 1)
struct FULL_DESCRIPTOR {
    uint32_t InterfaceType;
    uint32_t Bus;
    uint16_t Version;
    uint16_t Revision;
    uint32_t PartialCount;
};

struct PARTIAL_DESCRIPTOR {
    uint8_t Type;
    uint8_t Sharing;
    uint16_t Flags;
    union {
        struct {
            uint64_t Start;
            uint32_t Length;
        } Range;
        struct {
            uint32_t Level;
            uint32_t Vector;
            uint64_t Affinity;
        } Interrupt;
    };
};
#pragma pack(pop)
static_assert(sizeof(FULL_DESCRIPTOR) == 16 && sizeof(PARTIAL_DESCRIPTOR) == 20);

constexpr uint8_t TYPE_PORTS = 1;
constexpr uint8_t TYPE_INTERRUPT = 2;
constexpr uint8_t TYPE_MEMORY = 3;

constexpr char kResourceMapKey[] = "Hardware\\Resourcemap\\PnP Manager\\PnpManager";
constexpr DWORD kMapListBytes = 16383;
constexpr DWORD kMapNameSize = 256;

bool resources_are_translated = false;

void TakeDescriptor(const PARTIAL_DESCRIPTOR& descriptor, VEK_DEVICE* device) {
    if (descriptor.Type == TYPE_PORTS) {
        _VekAppendDeviceResource(device, VEK_RESOURCE_IO, descriptor.Range.Start);
    } else if (descriptor.Type == TYPE_MEMORY) {
        _VekAppendDeviceResource(device, VEK_RESOURCE_MEMORY, descriptor.Range.Start);
    } else if (descriptor.Type == TYPE_INTERRUPT) {
        device->InterruptPresent = 1;
        device->InterruptLine = descriptor.Interrupt.Vector;
        device->InterruptVector = descriptor.Interrupt.Vector;
        device->InterruptLevel = descriptor.Interrupt.Level;
        device->InterruptAffinity = static_cast<uint32_t>(descriptor.Interrupt.Affinity);
    }
}

void ClearResources(VEK_DEVICE* device) {
    constexpr size_t first = offsetof(VEK_DEVICE, ResourceCount);
    std::memset(reinterpret_cast<uint8_t*>(device) + first, 0,
                offsetof(VEK_DEVICE, Location) - first);
}

bool HasResourceAt(const VEK_DEVICE& device, uint64_t base) {
    for (uint32_t i = 0; i < device.ResourceCount; ++i) {
        if (device.Resources[i].Base == base) return true;
    }
    return false;
}

bool HaveSameResources(const VEK_DEVICE& first, const VEK_DEVICE& second) {
    uint32_t matched = 0;
    while (matched < first.ResourceCount && first.InterruptVector == second.InterruptVector &&
           HasResourceAt(second, first.Resources[matched].Base)) {
        ++matched;
    }
    if (matched == first.ResourceCount && matched == second.ResourceCount) return true;

    const uint64_t base = matched < first.ResourceCount ? first.Resources[matched].Base : 0;
    VekDebugPrint(VEK_TRACE_OS, "Resources differ Raw=%d, Trans=%d, Resource=%x\n", matched,
                  second.ResourceCount, static_cast<uint32_t>(base));
    return false;
}

// One driver's pair of values in the resource map.
struct MAP_ENTRY {
    HKEY Key;
    uint8_t* Buffer;
    char Stem[kMapNameSize];
};

// `form` is "Raw" or "Translated". After a failure the record is as it was.
bool ReadMapList(const MAP_ENTRY& entry, const char* form, VEK_DEVICE* device) {
    char name[kMapNameSize + sizeof ".Translated"];
    FormatText(name, "%s.%s", entry.Stem, form);
    DWORD length = kMapListBytes;
    if (RegQueryValueExA(entry.Key, name, nullptr, nullptr, entry.Buffer, &length) !=
        ERROR_SUCCESS) {
        return false;
    }
    _VekFillResourcesFromList(entry.Buffer, length, device);
    return true;
}

// False for a value that is not the raw list of a Plug and Play device.
bool CutToStem(char* name) {
    if (!std::strstr(name, "NTPNP") || !std::strstr(name, "Raw")) return false;
    char* dot = std::strrchr(name, '.');
    if (!dot || dot == name) return false;
    *dot = '\0';
    return true;
}

// Whether is_wanted(entry, its raw resources) held for one of the map's entries.
template <typename TEST>
bool SearchResourceMap(TEST is_wanted) {
    MAP_ENTRY entry = {};
    if (RegOpenKeyExA(HKEY_LOCAL_MACHINE, kResourceMapKey, 0, KEY_READ, &entry.Key) !=
        ERROR_SUCCESS) {
        return false;
    }
    entry.Buffer = VekAllocate<uint8_t>(kMapListBytes);
    bool found = false;
    LSTATUS error = ERROR_SUCCESS;
    for (DWORD index = 0; entry.Buffer && !found && error == ERROR_SUCCESS; ++index) {
        DWORD length = kMapNameSize;
        entry.Stem[0] = '\0';
        error = RegEnumValueA(entry.Key, index, entry.Stem, &length, nullptr, nullptr, nullptr,
                              nullptr);
        if (error != ERROR_SUCCESS && error != ERROR_MORE_DATA) break;
        entry.Stem[kMapNameSize - 1] = '\0';
        VEK_DEVICE raw = {};
        found = CutToStem(entry.Stem) && ReadMapList(entry, "Raw", &raw) && is_wanted(entry, raw);
    }
    VekFreeMemory(entry.Buffer);
    RegCloseKey(entry.Key);
    return found;
}

}  // namespace

void _VekFillResourcesFromList(const uint8_t* list, uint32_t length, VEK_DEVICE* device) {
    const auto take = [&](auto* item) {
        if (length < sizeof *item) return false;
        std::memcpy(item, list, sizeof *item);
        list += sizeof *item;
        length -= sizeof *item;
        return true;
    };
    ClearResources(device);
    uint32_t full_count = 0;
    if (!take(&full_count)) return;
    for (FULL_DESCRIPTOR full; full_count > 0 && take(&full); --full_count) {
        for (uint32_t i = 0; i < full.PartialCount; ++i) {
            PARTIAL_DESCRIPTOR partial;
            if (!take(&partial)) return;
            TakeDescriptor(partial, device);
        }
    }
}

bool VekSystemUsesTranslatedResources() {
    return SearchResourceMap([](const MAP_ENTRY& entry, const VEK_DEVICE& raw) {
        VEK_DEVICE translated = {};
        return ReadMapList(entry, "Translated", &translated) && !HaveSameResources(raw, translated);
    });
}

void _VekDetectTranslatedResources() {
    resources_are_translated = VekSystemUsesTranslatedResources();
    VekDebugPrint(VEK_TRACE_OS, resources_are_translated ? "System uses translated resources\n"
                                                         : "System can use raw resources\n");
}

bool _VekAreResourcesTranslated() { return resources_are_translated; }

VEK_STATUS _VekTranslateResources(VEK_DEVICE* device) {
    VEK_STATUS status = VEK_RESOURCE_UNAVAILABLE;
    SearchResourceMap([&](const MAP_ENTRY& entry, const VEK_DEVICE& raw) {
        if (!HaveSameResources(raw, *device)) return false;
        if (ReadMapList(entry, "Translated", device)) {
            VekDebugPrint(VEK_TRACE_OS, "Found a matching translated resource. Filling\n");
            status = VEK_SUCCESS;
        }
        return true;
    });
    return status;
}
