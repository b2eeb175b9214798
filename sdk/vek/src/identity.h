// The IDs of a PCI function, as a record and in a configuration header.
#pragma once
#include "vek/records.h"

struct PCI_DEVICE;

// A configuration header that holds nothing but these IDs, and the way back.
PCI_DEVICE _VekHeaderFromIds(const VEK_DEVICE_IDS& ids);
VEK_DEVICE_IDS _VekIdsFromHeader(const PCI_DEVICE& header);
