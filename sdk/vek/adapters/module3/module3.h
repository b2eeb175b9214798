// What the registration of the 10 GbE module needs from its family.
#pragma once
#include "device_names.h"
#include "vek/records.h"

extern const VEK_DEVICE_NAME_TABLE VEK_LORVEX_NAME_TABLE;

bool _VekLorvexIsDeviceSupported(const PCI_DEVICE* header);
// 0 for a device of another family.
VEK_MAC_TYPE _VekLorvexGetMacTypeFromPci(const PCI_DEVICE* header);
