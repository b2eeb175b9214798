// What the registration of the first-generation 10 GbE module needs from its family.
#pragma once
#include "device_names.h"
#include "vek/records.h"

extern const VEK_DEVICE_NAME_TABLE VEK_V12X_NAME_TABLE;

bool _VekV12xIsDeviceIdSupported(uint16_t id);
bool _VekV12xIsDeviceSupported(const PCI_DEVICE* header);
