// Which devices are 10 GbE cluster adapters.
#include "module4/module4.h"
#include "vek/pci.h"
#include "vek/pci_ids.h"

bool _VekMoxelIsDeviceSupported(const PCI_DEVICE* header) {
    if (header == nullptr || header->VendorId != VEK_SECOND_VENDOR_ID) return false;
    const uint16_t id = header->DeviceId;
    return id == VEK_DEVICE_MOX10_T1 || id == VEK_DEVICE_MOX10_P1;
}
