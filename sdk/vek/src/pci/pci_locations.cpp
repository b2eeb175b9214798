// Lists of PCI functions and searches in them, from the operating system or by a scan of the bus.
#include <algorithm>
#include <cstring>

#include "pci/pci_services.h"
#include "pci/pci_support.h"
#include "vek/os.h"
#include "vek/pci.h"
#include "vek/pci_express.h"

namespace {

// Places in the identifier area of a virtual function's location.
constexpr size_t VIRTUAL_PARENT_SLOT = 4;
constexpr size_t VIRTUAL_MODULE = 8;
constexpr size_t VIRTUAL_FLAG = 10;

constexpr uint32_t kScanPasses = 5;

struct BUS_ACCESS {
    PCI_DWORD_READER* Read;
    bool ZeroIsAbsent;
};

bool IsPresent(const BUS_ACCESS& access, uint32_t slot) {
    uint32_t ids = 0;
    if (access.Read(LocationOfSlot(slot), PCI_ID_DWORD, &ids) != VEK_SUCCESS) return false;
    return ids != PCI_ABSENT && !(access.ZeroIsAbsent && ids == 0);
}

bool HasFurtherFunctions(const BUS_ACCESS& access, uint32_t slot) {
    uint32_t value = 0;
    return access.Read(LocationOfSlot(slot), PCI_HEADER_TYPE_DWORD, &value) == VEK_SUCCESS &&
           GetBits(value, PCI_MULTI_FUNCTION);
}

// The number of functions found, at most `room`. `locations` may be null.
uint32_t ScanOnce(const BUS_ACCESS& access, VEK_DEVICE_LOCATION* locations, uint32_t room) {
    uint32_t found = 0;
    for (uint32_t i = 0; i < PCI_BUS_COUNT * PCI_DEVICES_PER_BUS && found < room; ++i) {
        uint32_t functions = 1;
        for (uint32_t function = 0; function < functions && found < room; ++function) {
            const uint32_t slot =
                PciSlot(0, i / PCI_DEVICES_PER_BUS, i % PCI_DEVICES_PER_BUS, function);
            if (!IsPresent(access, slot)) continue;
            if (locations) locations[found].Slot = slot;
            ++found;
            if (function == 0 && HasFurtherFunctions(access, slot)) {
                functions = PCI_FUNCTIONS_PER_DEVICE;
            }
        }
    }
    return found;
}

VEK_STATUS Scan(const BUS_ACCESS& access, VEK_DEVICE_LOCATION* locations, uint32_t* count) {
    if (!count) return VEK_INVALID_PARAMETER;
    uint32_t found = 0;
    for (uint32_t pass = 0; pass < kScanPasses && found == 0; ++pass) {
        found = ScanOnce(access, locations, locations ? *count : UINT16_MAX);
        if (found == 0) {
            VekDebugPrint(VEK_TRACE_PCI,
                          "Reattempting scan of PCI bus - no devices were located.\n");
        }
    }
    if (locations) return VEK_SUCCESS;
    *count = found;
    return VEK_NOT_ENOUGH_SPACE;
}

bool HasIds(const VEK_DEVICE& device, const PCI_DEVICE& ids) {
    return device.VendorId == ids.VendorId && device.DeviceId == ids.DeviceId &&
           device.SubsystemVendorId == ids.SubsystemVendorId &&
           device.SubsystemId == ids.SubsystemId && device.RevisionId == ids.RevisionId;
}

}  // namespace

bool VekIsOsDeviceLocation(const VEK_DEVICE_LOCATION* location) {
    return location && location->Marker == VEK_DEVICE_MARKER;
}

VEK_VIRTUAL_LOCATION VekGetVirtualLocation(const VEK_DEVICE_LOCATION& location) {
    VEK_VIRTUAL_LOCATION fields = {};
    const char* area = location.InstanceId;
    std::memcpy(&fields.ParentSlot, area + VIRTUAL_PARENT_SLOT, sizeof fields.ParentSlot);
    std::memcpy(&fields.Module, area + VIRTUAL_MODULE, sizeof fields.Module);
    fields.IsVirtual = area[VIRTUAL_FLAG] == 1;
    return fields;
}

void _VekMarkVirtualLocation(VEK_DEVICE_LOCATION* location, uint32_t parent_slot, uint16_t module) {
    char* area = location->InstanceId;
    std::memcpy(area + VIRTUAL_PARENT_SLOT, &parent_slot, sizeof parent_slot);
    std::memcpy(area + VIRTUAL_MODULE, &module, sizeof module);
    area[VIRTUAL_FLAG] = 1;
    location->Marker = VEK_DEVICE_MARKER;
}

VEK_STATUS VekGetDeviceLocationList(VEK_DEVICE_LOCATION* locations, uint32_t* count) {
    const VEK_STATUS status = _VekScanForDevices(locations, count);
    return locations && count && *count > 0 ? VEK_SUCCESS : status;
}

uint32_t VekGetDeviceCount() {
    uint32_t count = 0;
    return _VekScanForDevices(nullptr, &count) == VEK_NOT_ENOUGH_SPACE ? count : 0;
}

VEK_STATUS VekFindFullDeviceLocation(const VEK_DEVICE_LOCATION* location,
                                     VEK_DEVICE_LOCATION* found) {
    if (!location || !found) return VEK_INVALID_PARAMETER;
    if (VekIsOsDeviceLocation(location)) {
        *found = *location;
        return VEK_SUCCESS;
    }
    return SearchDeviceList(VEK_NOT_A_PCI_SLOT, VEK_NOT_A_PCI_SLOT, found,
                            [&](const VEK_DEVICE_LOCATION& listed) {
                                return TakeIf(IsSameSlot(listed.Slot, location->Slot));
                            });
}

VEK_STATUS VekGetDeviceLocationFromPciExpressSlot(uint32_t slot, VEK_DEVICE_LOCATION* found) {
    if (!found) return VEK_INVALID_PARAMETER;
    return SearchDeviceList(VEK_NOT_A_PCI_SLOT, VEK_ALLOCATION_FAILED, found,
                            [&](const VEK_DEVICE_LOCATION& listed) {
                                return TakeIf(IsSameSlotInAnySegment(listed.Slot, slot));
                            });
}

VEK_STATUS VekFindDeviceLocationByIds(const PCI_DEVICE* ids, VEK_DEVICE_LOCATION* found) {
    if (!ids || !found) return VEK_INVALID_PARAMETER;
    return SearchDeviceList(VEK_NOT_A_PCI_SLOT, VEK_NOT_ENOUGH_SPACE, found,
                            [&](const VEK_DEVICE_LOCATION& listed) {
                                VEK_DEVICE device = {};
                                if (VekGetDeviceInformation(&listed, &device) != VEK_SUCCESS) {
                                    return SEARCH_VERDICT::GIVE_UP;
                                }
                                return TakeIf(HasIds(device, *ids));
                            });
}

VEK_STATUS VekScanPciBus(VEK_DEVICE_LOCATION* locations, uint32_t* count) {
    return Scan({.Read = VekReadPciConfig32, .ZeroIsAbsent = false}, locations, count);
}

VEK_STATUS VekScanPciExpressBus(VEK_DEVICE_LOCATION* locations, uint32_t* count) {
    return Scan({.Read = VekReadPciExpressConfig32, .ZeroIsAbsent = true}, locations, count);
}

VEK_STATUS VekGetLastFunctionNumber(const VEK_DEVICE_LOCATION* location, uint32_t* function) {
    if (!location || !function) return VEK_INVALID_PARAMETER;
    uint32_t count = 0;
    VEK_STATUS status = VekScanPciBus(nullptr, &count);
    if (status != VEK_NOT_ENOUGH_SPACE) return status;
    auto* locations = VekAllocate<VEK_DEVICE_LOCATION>(count);
    if (!locations) return VEK_NOT_ENOUGH_SPACE;

    status = VekScanPciBus(locations, &count);
    if (status == VEK_SUCCESS) {
        *function = 0;
        for (uint32_t i = 0; i < count; ++i) {
            const uint32_t number = PciFunction(locations[i].Slot);
            if (IsSameSlot(locations[i].Slot, PutBits(location->Slot, PCI_SLOT_FUNCTION, number))) {
                *function = std::max(*function, number);
            }
        }
    }
    VekFreeMemory(locations);
    return status;
}
