// What the registration of the 100 Mb module needs from its family.
#pragma once
#include <cstdint>

#include "device_names.h"
#include "vek/records.h"

extern const VEK_DEVICE_NAME_TABLE VEK_K20X_NAME_TABLE;

bool _VekK20xIsDeviceSupported(const PCI_DEVICE* header);

struct VEK_K20X_DEVICE_ENTRY {
    uint16_t VendorId;
    uint16_t DeviceId;
    uint32_t Generation;  // 0: a stand-alone controller; else that of the chipset that holds it
};

// The vendor is not compared. `row` may be null; it changes only with a find.
bool _VekK20xLookupDeviceId(uint16_t device_id, VEK_K20X_DEVICE_ENTRY* row);

// Before the PHY has had its say.
VEK_MAC_TYPE _VekK20xGetMacTypeFromPci(const PCI_DEVICE* header);
