// Configuration spaces, kept while their slot is without power.
#include "pci/pci_support.h"
#include "vek/os.h"
#include "vek/pci.h"
#include "vek/pci_express.h"
#include "vek/pci_slots.h"

namespace {

struct STORE_ENTRY {
    VEK_DEVICE_LOCATION Location;
    uint32_t Config[PCI_EXPRESS_CONFIG_DWORDS];
};

constexpr int32_t kEntries = 32;
STORE_ENTRY PciExpConfigStore[kEntries];

bool IsEmpty(const STORE_ENTRY& entry) { return entry.Config[PCI_ID_DWORD] == 0; }

VEK_DEVICE_LOCATION WithFunction(VEK_DEVICE_LOCATION location, uint32_t function) {
    location.Slot = PutBits(location.Slot, PCI_SLOT_FUNCTION, function);
    return location;
}

// A failed read leaves the entry as it was: half a copy must never be written back.
VEK_STATUS StoreFunction(const VEK_DEVICE_LOCATION& location) {
    VekDebugPrint(VEK_TRACE_PCI, "Function %d is implemented\n", PciFunction(location.Slot));
    const int32_t index = VekFindStorageForConfigSpace(&location, nullptr);
    VekDebugPrint(VEK_TRACE_PCI, "Index returned from VekFindStorageForConfigSpace %d\n", index);
    if (index < 0) return VEK_NOT_ENOUGH_SPACE;

    STORE_ENTRY entry = {location, {}};
    const VEK_STATUS status =
        VekReadPciExpressConfigSpace(location, entry.Config, PCI_EXPRESS_CONFIG_DWORDS);
    if (status == VEK_SUCCESS) PciExpConfigStore[index] = entry;
    VekDebugPrint(VEK_TRACE_PCI, "Status returned from vekgetPciExdevInfo %d\n",
                  static_cast<int>(status));
    return status;
}

VEK_STATUS WriteBack(const VEK_DEVICE_LOCATION& location, const STORE_ENTRY& entry) {
    const uint32_t ids = entry.Config[PCI_ID_DWORD];
    VekDebugPrint(VEK_TRACE_PCI, "about to write vendor id %x%x, device id %x%x\n",
                  ByteOfDword(ids, 0), ByteOfDword(ids, 1), ByteOfDword(ids, 2),
                  ByteOfDword(ids, 3));
    return VekWritePciExpressConfigBytes(location, 0, sizeof entry.Config, entry.Config);
}

// One that fails does not keep the others from getting their configuration back.
VEK_STATUS RestoreOtherFunctions(const VEK_DEVICE_LOCATION& location) {
    VekDebugPrint(VEK_TRACE_PCI,
                  "Multiport device, need to write back config for all other functions !!\n");
    VEK_STATUS first_failure = VEK_SUCCESS;
    for (uint32_t function = 0; function < PCI_FUNCTIONS_PER_DEVICE; ++function) {
        if (function == PciFunction(location.Slot)) {
            VekDebugPrint(VEK_TRACE_PCI, "skipping the original function this time");
            continue;
        }
        const VEK_DEVICE_LOCATION other = WithFunction(location, function);
        const int32_t index = VekFindStorageForConfigSpace(&other, nullptr);
        if (index < 0 || IsEmpty(PciExpConfigStore[index])) continue;
        first_failure = VekFirstFailure(first_failure, WriteBack(other, PciExpConfigStore[index]));
    }
    return first_failure;
}

}  // namespace

void _VekClearPciExpConfigStore() {
    for (STORE_ENTRY& entry : PciExpConfigStore) entry = {};
}

bool _VekIsPciExpressFunctionPresent(const VEK_DEVICE_LOCATION& location) {
    uint32_t ids = 0;
    return VekReadPciExpressConfig32(location, PCI_ID_DWORD, &ids) != VEK_SUCCESS ||
           ids != PCI_ABSENT;
}

bool VekIsMultiFunctionDevice(const VEK_DEVICE_LOCATION& location) {
    uint32_t value = 0;
    (void)VekReadPciExpressConfig32(location, PCI_HEADER_TYPE_DWORD, &value);
    return GetBits(value, PCI_MULTI_FUNCTION);
}

int32_t VekFindStorageForConfigSpace(const VEK_DEVICE_LOCATION* location, bool* is_new) {
    TraceSlotService();
    if (!location) return -1;
    int32_t index = 0;
    while (index < kEntries &&
           (IsEmpty(PciExpConfigStore[index]) ||
            !IsSameSlotInAnySegment(PciExpConfigStore[index].Location.Slot, location->Slot))) {
        ++index;
    }
    const bool matched = index < kEntries;
    if (matched) {
        VekDebugPrint(VEK_TRACE_PCI, "found a match in PciExpConfigStore\n");
    } else {
        VekDebugPrint(VEK_TRACE_PCI,
                      "Now we will try to find an empty spot in PciExpConfigStore\n");
        index = 0;
        while (index < kEntries && !IsEmpty(PciExpConfigStore[index])) ++index;
    }
    VekDebugPrint(VEK_TRACE_PCI, "Index at the end of VekfindStorageForConfigSpace %d\n", index);
    if (index == kEntries) return -1;
    if (is_new) *is_new = !matched;
    return index;
}

VEK_STATUS _VekStoreConfigSpace(const VEK_DEVICE_LOCATION* location) {
    TraceSlotService();
    if (!location) return VEK_INVALID_PARAMETER;
    const bool all_functions = VekIsMultiFunctionDevice(*location);
    if (all_functions) VekDebugPrint(VEK_TRACE_PCI, "Multiport adapter\n");

    VEK_STATUS status = VEK_NOT_ENOUGH_SPACE;
    for (uint32_t function = 0; function < PCI_FUNCTIONS_PER_DEVICE; ++function) {
        if (!all_functions && function != PciFunction(location->Slot)) continue;
        const VEK_DEVICE_LOCATION one = WithFunction(*location, function);
        if (!_VekIsPciExpressFunctionPresent(one)) continue;
        status = StoreFunction(one);
        if (status != VEK_SUCCESS) break;
    }
    return status;
}

VEK_STATUS _VekRestoreConfigSpace(const VEK_DEVICE_LOCATION* location) {
    TraceSlotService();
    bool is_new = false;
    const int32_t index = VekFindStorageForConfigSpace(location, &is_new);
    if (index < 0) return VEK_INVALID_PARAMETER;
    if (is_new) {
        VekDebugPrint(VEK_TRACE_PCI,
                      "The Config space is missing in the store, cannot be restored\n");
        return VEK_INVALID_HANDLE;
    }
    const VEK_STATUS status = WriteBack(*location, PciExpConfigStore[index]);
    if (!VekIsMultiFunctionDevice(*location)) return status;
    return VekFirstFailure(status, RestoreOtherFunctions(*location));
}
