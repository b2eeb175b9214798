// What the registration of the 10 GbE cluster-adapter module needs from its family.
#pragma once
#include "device_names.h"
#include "vek/records.h"

extern const VEK_DEVICE_NAME_TABLE VEK_MOXEL_NAME_TABLE;

bool _VekMoxelIsDeviceSupported(const PCI_DEVICE* header);
// 0 for a device of another family. Only vendor and device ID count.
VEK_MAC_TYPE _VekMoxelGetMacTypeFromIds(const VEK_DEVICE_IDS& ids);
