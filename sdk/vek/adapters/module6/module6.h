// What the registration of the switch module needs from its family.
#pragma once
#include "device_names.h"
#include "vek/records.h"

extern const VEK_DEVICE_NAME_TABLE VEK_JORSK_NAME_TABLE;

bool _VekJorskIsDeviceSupported(const PCI_DEVICE* header);
// 0 for a device of another family.
VEK_MAC_TYPE _VekJorskGetMacTypeFromPci(const PCI_DEVICE* header);
// Stores the MAC type that the adapter's IDs give; false when there is none.
bool _VekJorskSetMacTypeFromDeviceIds(VEK_ADAPTER_STRUCTURE* adapter);
