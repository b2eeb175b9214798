// The PCI functions as the device-installation interface lists them.
#include <windows.h>
// The system's other headers build on that one.
#include <setupapi.h>

#include <cstring>

#include "vek/os.h"
#include "vek/pci.h"

namespace {

constexpr size_t kEnumeratorLength = sizeof "PCI\\" - 1;
constexpr size_t kMostDigits = 3;
constexpr char kDigits[] = "0123456789";

// "PCI bus 5, device 0, function 1"; of four numbers the first is the segment. False for a number
// that is too long to be any of them: a guess might name another function.
bool ParseLocationText(const char* text, uint32_t* slot) {
    VekDebugPrint(VEK_TRACE_OS, "LocationInformation from registry = '%s'\n", text);
    uint32_t numbers[4] = {};
    uint32_t count = 0;
    for (; count < 4 && (text = std::strpbrk(text, kDigits)); ++count) {
        size_t digits = std::strspn(text, kDigits);
        if (digits > kMostDigits) return false;
        while (digits-- > 0) numbers[count] = numbers[count] * 10 + (*text++ - '0');
    }
    *slot = count == 4 ? PciSlot(numbers[0], numbers[1], numbers[2], numbers[3])
                       : PciSlot(0, numbers[0], numbers[1], numbers[2]);
    return true;
}

bool ReadSlot(HDEVINFO set, SP_DEVINFO_DATA* member, uint32_t* slot) {
    char text[256 + 1] = {};
    return SetupDiGetDeviceRegistryPropertyA(set, member, SPDRP_LOCATION_INFORMATION, nullptr,
                                             reinterpret_cast<BYTE*>(text), sizeof text - 1,
                                             nullptr) &&
           ParseLocationText(text, slot);
}

VEK_STATUS WalkDeviceSet(HDEVINFO set, VEK_DEVICE_LOCATION* locations, uint32_t room,
                         uint32_t* count) {
    SP_DEVINFO_DATA member = {};
    member.cbSize = sizeof member;
    for (DWORD index = 0; SetupDiEnumDeviceInfo(set, index, &member); ++index) {
        char id[256] = {};
        if (!SetupDiGetDeviceInstanceIdA(set, &member, id, sizeof id, nullptr)) continue;
        if (locations) {
            if (*count == room) return VEK_NOT_ENOUGH_SPACE;
            uint32_t slot = 0;
            if (!ReadSlot(set, &member, &slot)) continue;
            VEK_DEVICE_LOCATION& location = locations[*count];
            location = {slot, {}, VEK_DEVICE_MARKER};
            std::memcpy(location.InstanceId, id + kEnumeratorLength, sizeof id - kEnumeratorLength);
        }
        ++*count;
    }
    if (*count == 0) return VEK_INVALID_PARAMETER;
    return locations ? VEK_SUCCESS : VEK_NOT_ENOUGH_SPACE;
}

VEK_STATUS ListDevices(VEK_DEVICE_LOCATION* locations, uint32_t* count) {
    const uint32_t room = *count;
    *count = 0;
    const HDEVINFO set =
        SetupDiGetClassDevsA(nullptr, "PCI", nullptr, DIGCF_PRESENT | DIGCF_ALLCLASSES);
    if (set == INVALID_HANDLE_VALUE) return VEK_DEVICE_LIST_UNREADABLE;
    const VEK_STATUS status = WalkDeviceSet(set, locations, room, count);
    SetupDiDestroyDeviceInfoList(set);
    return status;
}

}  // namespace

VEK_STATUS _VekScanForDevices(VEK_DEVICE_LOCATION* locations, uint32_t* count) {
    VekTraceEntry();
    const VEK_STATUS status = count ? ListDevices(locations, count) : VEK_INVALID_PARAMETER;
    VekDebugPrint(VEK_TRACE_ENTRY, "Exiting _VekScanForDevices\n");
    return status;
}
