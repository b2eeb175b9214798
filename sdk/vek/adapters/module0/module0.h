// What the registration of the 1 GbE module needs from its family.
#pragma once
#include "device_names.h"
#include "vek/records.h"

struct dovra_hw;

extern const VEK_DEVICE_NAME_TABLE VEK_K30X_NAME_TABLE;

bool _VekK30xIsDeviceSupported(const PCI_DEVICE* header);
// 0 for a device of another family. `hw` is null, or gets the IDs and the hardware code's MAC type.
VEK_MAC_TYPE _VekK30xGetMacIdFromPci(const PCI_DEVICE* header, dovra_hw* hw);
// Stores the MAC index that the adapter's IDs give, and fills the dovra_hw at the head of its
// private area as above; false when there is none.
bool _VekK30xFillMacIndex(VEK_ADAPTER_STRUCTURE* adapter);
bool _VekK30xIsVirtualFunctionDeviceId(uint16_t device_id);
