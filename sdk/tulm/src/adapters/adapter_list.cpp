#include "tulm/adapter_list.h"

#include <algorithm>
#include <span>
#include <tuple>

#include "vek/device.h"
#include "vek/operations.h"
#include "vek/os.h"

namespace {

constexpr uint8_t kNetworkController = 2;  // PCI base class
constexpr uint32_t kMaxVirtualFunctions = 256;

const TULM_ADAPTER_FILTER* filter_rows;  // the caller's
uint32_t filter_row_count;

bool IsKeptByMode(uint32_t mode, const VEK_DEVICE_LOCATION& location, const VEK_DEVICE& device) {
    switch (mode) {
        case TULM_FILTER_ALL_DEVICES:
            return true;
        case TULM_FILTER_NETWORK_DEVICES:
            return device.Class == kNetworkController;
        case TULM_FILTER_SUPPORTED_DEVICES:
            return VekIsDeviceSupported(&location);
        case TULM_FILTER_LISTED_DEVICES:
            return VekIsDeviceInModuleList(&location);
        default:
            return false;
    }
}

bool HasUserFilter() { return filter_rows != nullptr && filter_row_count != 0; }

bool IsKeptByUserFilter(const VEK_DEVICE& device) {
    if (!HasUserFilter()) return true;
    const auto matches = [](uint16_t wanted, uint16_t id) {
        return wanted == TULM_ANY_ID || wanted == id;
    };
    return std::any_of(filter_rows, filter_rows + filter_row_count,
                       [&](const TULM_ADAPTER_FILTER& row) {
                           return matches(row.VendorId, device.VendorId) &&
                                  matches(row.DeviceId, device.DeviceId) &&
                                  matches(row.SubsystemVendorId, device.SubsystemVendorId) &&
                                  matches(row.SubsystemId, device.SubsystemId);
                       });
}

std::strong_ordering _TulmCompareAdapterLocations(const TULM_ADAPTER_NODE& a,
                                                  const TULM_ADAPTER_NODE& b) {
    const auto key = [](uint32_t slot) {
        return std::tuple(PciSegment(slot), PciBus(slot), PciDevice(slot), PciFunction(slot));
    };
    return key(a.Location.Slot) <=> key(b.Location.Slot);
}

// Stable, and it moves only links: open records keep their address.
void _TulmSortAdapterList(TULM_ADAPTER_LIST** list) {
    TULM_ADAPTER_LIST* unsorted = *list;
    *list = nullptr;
    while (unsorted != nullptr) {
        TULM_ADAPTER_LIST* node = unsorted;
        unsorted = node->Next;
        TULM_ADAPTER_LIST** link = list;
        while (*link != nullptr &&
               _TulmCompareAdapterLocations((*link)->Adapter, node->Adapter) <= 0) {
            link = &(*link)->Next;
        }
        node->Next = *link;
        *link = node;
    }
}

// The copy takes over the handle and all that the record owns.
TULM_ADAPTER_NODE* _TulmAppendAdapterCopy(TULM_ADAPTER_LIST** list,
                                          const TULM_ADAPTER_NODE& adapter) {
    auto* node = VekAllocate<TULM_ADAPTER_LIST>();
    if (node == nullptr) return nullptr;
    node->Adapter = adapter;
    if (adapter.VekHandle != nullptr) _VekSetTulmAdapter(adapter.VekHandle, &node->Adapter);
    while (*list != nullptr) list = &(*list)->Next;
    *list = node;
    return &node->Adapter;
}

// `device` is a VEK_DEVICE or a PCI_DEVICE. An adapter that does not open is listed all the same.
TULM_ADAPTER_NODE* AddAdapter(TULM_ADAPTER_LIST** list, const VEK_DEVICE_LOCATION& location,
                              const void* device, bool open, uint32_t flags) {
    if (list == nullptr) return nullptr;
    auto* scratch = VekAllocate<TULM_ADAPTER_NODE>();
    if (scratch == nullptr) return nullptr;
    (void)_TulmInitializeAdapterEx(location, device, open, flags, scratch);
    TULM_ADAPTER_NODE* added = _TulmAppendAdapterCopy(list, *scratch);
    if (added == nullptr) (void)TulmReleaseAdapter(scratch);
    VekFreeMemory(scratch);
    return added;
}

// After a failure the device has the identifiers that could be read.
VEK_STATUS ReadDevice(const VEK_DEVICE_LOCATION& location, VEK_DEVICE* device) {
    *device = {};
    const VEK_STATUS status = VekGetDeviceInformation(&location, device);
    return VekTraceFailure(status, VEK_TRACE_PCI, "VekGetDeviceInformation failed %x!\n", status);
}

VEK_DEVICE_LOCATION* AllocateLocations(uint32_t count) {
    auto* locations = VekAllocate<VEK_DEVICE_LOCATION>(count);
    if (locations == nullptr) {
        VekDebugPrint(VEK_TRACE_PCI, "Unable to allocate memory for scanning the bus\n");
    }
    return locations;
}

// Passes on the status of a request for locations; after a failure there is none.
VEK_STATUS CheckScan(VEK_STATUS status, uint32_t* count) {
    if (status == VEK_SUCCESS) return status;
    VekDebugPrint(VEK_TRACE_PCI, "Unable to scan the bus\n");
    *count = 0;
    return status;
}

// Programs choose adapters by their place in the list, so none that they want may be left out.
VEK_STATUS AddScannedAdapter(uint32_t mode, const VEK_DEVICE_LOCATION& location, bool open,
                             TULM_ADAPTER_LIST** list) {
    VEK_DEVICE device;
    const VEK_STATUS status = ReadDevice(location, &device);
    if (status != VEK_SUCCESS) {
        if (!HasUserFilter() || !IsKeptByUserFilter(device)) return VEK_SUCCESS;
        return status == VEK_ALLOCATION_FAILED ? status : VEK_DEVICE_LIST_UNREADABLE;
    }
    if (!IsKeptByMode(mode, location, device) || !IsKeptByUserFilter(device)) return VEK_SUCCESS;
    return AddAdapter(list, location, &device, open, 0) ? VEK_SUCCESS : VEK_ALLOCATION_FAILED;
}

VEK_STATUS AddScannedAdapters(uint32_t mode, bool open, TULM_ADAPTER_LIST** list) {
    // VekGetDeviceCount would not tell an unreadable list from an empty one.
    uint32_t count = 0;
    VEK_STATUS status = _VekScanForDevices(nullptr, &count);
    if (status != VEK_NOT_ENOUGH_SPACE) return status;

    VEK_DEVICE_LOCATION* locations = AllocateLocations(count);
    if (locations == nullptr) return VEK_ALLOCATION_FAILED;
    status = CheckScan(VekGetDeviceLocationList(locations, &count), &count);
    for (const VEK_DEVICE_LOCATION& location : std::span(locations, count)) {
        status = AddScannedAdapter(mode, location, open, list);
        if (status != VEK_SUCCESS) break;
    }
    VekFreeMemory(locations);
    return status;
}

void AddVirtualAdapters(VEK_ADAPTER_HANDLE handle, TULM_ADAPTER_LIST** list) {
    VEK_DEVICE_LOCATION* locations = AllocateLocations(kMaxVirtualFunctions);
    if (locations == nullptr) return;
    uint32_t count = kMaxVirtualFunctions;
    (void)CheckScan(VekGetVirtualDeviceInfo(handle, locations, &count), &count);
    for (const auto& location : std::span(locations, std::min(count, kMaxVirtualFunctions))) {
        VEK_DEVICE device;
        if (ReadDevice(location, &device) != VEK_SUCCESS) continue;
        if (AddAdapter(list, location, &device, true, 0) == nullptr) break;
    }
    VekFreeMemory(locations);
}

}  // namespace

VEK_STATUS TulmSetUserAdapterFilter(const TULM_ADAPTER_FILTER* rows, uint32_t count) {
    if (rows == filter_rows && count == filter_row_count) return VEK_INVALID_PARAMETER;
    filter_rows = rows;
    filter_row_count = count;
    return VEK_SUCCESS;
}

VEK_STATUS TulmClearUserAdapterFilter() {
    filter_rows = nullptr;
    filter_row_count = 0;
    return VEK_SUCCESS;
}

VEK_STATUS TulmGenerateAdapterList(uint32_t mode, bool open, TULM_ADAPTER_LIST** list) {
    const VEK_STATUS not_generated = _TulmMakeStatus(TULM_LIST_NOT_GENERATED);
    if (list == nullptr) return VEK_INVALID_PARAMETER;
    TulmFreeAdapterList(list);
    const VEK_STATUS status = AddScannedAdapters(mode, open, list);
    if (status == VEK_DEVICE_LIST_UNREADABLE || status == VEK_ALLOCATION_FAILED) {
        TulmFreeAdapterList(list);
        return status;
    }
    if (*list == nullptr) return not_generated;
    _TulmSortAdapterList(list);
    return VEK_SUCCESS;
}

VEK_STATUS TulmGenerateVirtualAdapterList(VEK_ADAPTER_HANDLE handle, TULM_ADAPTER_LIST** list) {
    const VEK_STATUS not_generated = _TulmMakeStatus(TULM_LIST_NOT_GENERATED);
    if (list == nullptr) return VEK_INVALID_PARAMETER;
    TulmFreeAdapterList(list);
    AddVirtualAdapters(handle, list);
    return *list == nullptr ? not_generated : VEK_SUCCESS;
}

TULM_ADAPTER_NODE* _TulmAddAdapterFromPciDevice(TULM_ADAPTER_LIST** list,
                                                VEK_DEVICE_LOCATION location,
                                                const PCI_DEVICE* header, bool open,
                                                uint32_t flags) {
    PCI_DEVICE read{};
    if (header == nullptr) (void)VekReadPciConfigSpace(location, &read, PCI_CONFIG_DWORDS);
    return AddAdapter(list, location, header != nullptr ? header : &read, open, flags);
}

TULM_ADAPTER_NODE* _TulmAddAdapterFromVekDevice(TULM_ADAPTER_LIST** list,
                                                VEK_DEVICE_LOCATION location,
                                                const VEK_DEVICE* device, bool open,
                                                uint32_t flags) {
    VEK_DEVICE read{};
    if (device == nullptr) (void)VekGetDeviceInformation(&location, &read);
    if (device == nullptr) device = &read;
    TULM_ADAPTER_NODE* added = AddAdapter(list, location, device, open, flags);
    if (added != nullptr) added->VekDevice = *device;  // also one without its marker
    return added;
}

void TulmFreeAdapterList(TULM_ADAPTER_LIST** list) {
    if (list == nullptr) return;
    while (TULM_ADAPTER_LIST* node = *list) {
        *list = node->Next;
        (void)TulmReleaseAdapter(&node->Adapter);  // also a closed record may own a script
        VekFreeMemory(node);
    }
}

uint32_t TulmGetAdapterCount(const TULM_ADAPTER_LIST* list) {
    uint32_t count = 0;
    for (; list != nullptr; list = list->Next) ++count;
    return count;
}

TULM_ADAPTER_NODE* TulmGetNthAdapter(TULM_ADAPTER_LIST* list, uint32_t n) {
    for (; list != nullptr; list = list->Next) {
        if (n-- == 0) return &list->Adapter;
    }
    return nullptr;
}

TULM_ADAPTER_NODE* TulmFindAdapterByHandle(VEK_ADAPTER_HANDLE handle, TULM_ADAPTER_LIST* list) {
    for (; list != nullptr; list = list->Next) {
        if (list->Adapter.VekHandle == handle) return &list->Adapter;
    }
    return nullptr;
}
