// Device IDs that chosen functions show in place of their own.
#include <cstring>

#include "pci/pci_support.h"
#include "vek/pci.h"
#include "vek/pci_ids.h"

namespace {

struct SUBSTITUTE {
    uint16_t DeviceId;  // 0: the row is free
    VEK_DEVICE_LOCATION Location;
};

SUBSTITUTE VEK_SUBSTITUTE_DEVICE_ID_TABLE[128];

// A look-up compares the slot and the first four characters of the identifier.
constexpr size_t kComparedBytes = 8;

void SetRecordIds(VEK_DEVICE* device, uint16_t device_id) {
    device->DeviceId = device_id;
    if (device->VendorId != VEK_SECOND_VENDOR_ID) device->VendorId = VEK_VENDOR_ID;
}

void SetConfigCopyIds(void* copy, uint16_t device_id) {
    const uint16_t ids[] = {VEK_VENDOR_ID, device_id};
    std::memcpy(copy, ids, sizeof ids);
}

}  // namespace

void _VekClearSubstituteDeviceIds() {
    for (SUBSTITUTE& row : VEK_SUBSTITUTE_DEVICE_ID_TABLE) row = {};
}

VEK_STATUS VekSetSubstituteDeviceId(const VEK_DEVICE_LOCATION* location, uint16_t device_id,
                                    void* record) {
    if (!location || device_id == 0) return VEK_INVALID_PARAMETER;
    for (SUBSTITUTE& row : VEK_SUBSTITUTE_DEVICE_ID_TABLE) {
        if (row.DeviceId != 0 && !IsSameSlot(row.Location.Slot, location->Slot)) continue;
        row = {device_id, *location};
        if (VekIsVekDevice(record)) {
            SetRecordIds(static_cast<VEK_DEVICE*>(record), device_id);
        } else if (record) {
            SetConfigCopyIds(record, device_id);
        }
        return VEK_SUCCESS;
    }
    return VEK_NOT_ENOUGH_SPACE;
}

VEK_STATUS VekFindSubstituteDeviceId(const VEK_DEVICE_LOCATION* location, uint16_t* device_id) {
    if (!location || !device_id) return VEK_INVALID_PARAMETER;
    for (const SUBSTITUTE& row : VEK_SUBSTITUTE_DEVICE_ID_TABLE) {
        if (row.DeviceId == 0) break;  // rows fill from the start and are never freed
        if (std::memcmp(&row.Location, location, kComparedBytes) != 0) continue;
        *device_id = row.DeviceId;
        return VEK_SUCCESS;
    }
    return VEK_NOT_A_PCI_SLOT;
}

void _VekSubstituteIdsInRecord(const VEK_DEVICE_LOCATION& location, VEK_DEVICE* device) {
    uint16_t id = 0;
    if (VekFindSubstituteDeviceId(&location, &id) == VEK_SUCCESS) SetRecordIds(device, id);
}

void _VekSubstituteIdsInConfigCopy(const VEK_DEVICE_LOCATION& location, void* copy) {
    uint16_t id = 0;
    if (VekFindSubstituteDeviceId(&location, &id) == VEK_SUCCESS) SetConfigCopyIds(copy, id);
}
