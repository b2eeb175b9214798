// Which devices are 10 GbE cluster adapters.
#include "module4/module4.h"
#include "module4/moxel_adapter.h"
#include "vek/pci.h"
#include "vek/pci_ids.h"

VEK_MAC_TYPE _VekMoxelGetMacTypeFromIds(const VEK_DEVICE_IDS& ids) {
    const bool known = ids.DeviceId == VEK_DEVICE_MOX10_T1 || ids.DeviceId == VEK_DEVICE_MOX10_P1;
    return known && ids.VendorId == VEK_SECOND_VENDOR_ID ? MOXEL_MAC_TYPE : 0;
}

bool _VekMoxelIsDeviceSupported(const PCI_DEVICE* header) {
    return header != nullptr &&
           _VekMoxelGetMacTypeFromIds({header->VendorId, header->DeviceId, 0, 0, 0}) != 0;
}
