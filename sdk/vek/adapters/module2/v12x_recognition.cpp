// Which devices are first-generation 10 GbE controllers.
#include "module2/module2.h"
#include "vek/pci.h"
#include "vek/pci_ids.h"

bool _VekV12xIsDeviceIdSupported(uint16_t id) {
    return id == VEK_DEVICE_V120_F1 || id == VEK_DEVICE_V120_F2 || id == VEK_DEVICE_V120_F3 ||
           id == VEK_DEVICE_V120_F4;
}

// A null header gives false. The vendor must match too, because device ids are unique only within
// one vendor.
bool _VekV12xIsDeviceSupported(const PCI_DEVICE* header) {
    return header != nullptr && header->VendorId == VEK_VENDOR_ID &&
           _VekV12xIsDeviceIdSupported(header->DeviceId);
}
