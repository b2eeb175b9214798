// Where the opening has found the external PHYs of a controller's ports.
#pragma once
#include <cstdint>

#include "vek/records.h"

constexpr uint32_t VEK_EXTERNAL_PHY_PORTS = 4;

// One address for each port, without an access to the device. False, with `addresses` as they were,
// when the family has not filled them in, and for an invalid handle.
bool VekGetExternalPhyAddresses(VEK_ADAPTER_HANDLE handle,
                                uint32_t (&addresses)[VEK_EXTERNAL_PHY_PORTS]);
