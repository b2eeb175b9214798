// What saves power on a 1 GbE link: Energy Efficient Ethernet and the K1 state of the interconnect
// between MAC and PHY; and the work-around that a chipset's PHY needs for jumbo frames.
// The caller has validated the handle, but for _VekK30xSetK1.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// The fields count from 1 to 15; 6 to 8 tell the state and cannot be set. A value is cut to its
// field.
VEK_STATUS _VekK30xSetEeeField(VEK_ADAPTER_HANDLE handle, uint32_t field, uint32_t value);
VEK_STATUS _VekK30xGetEeeField(VEK_ADAPTER_HANDLE handle, uint32_t field, uint32_t* value);
VEK_STATUS _VekK30xSetEeeDefaults(VEK_ADAPTER_HANDLE handle);
// Whether the outside PHY of a K476 offers it at 100 or 1000 Mb/s.
VEK_STATUS _VekK30xReadEeeAdvertisement(VEK_ADAPTER_HANDLE handle, uint8_t* advertised);
VEK_STATUS _VekK30xSetEee(VEK_ADAPTER_HANDLE handle, uint8_t enable);  // always succeeds

// These two refuse all but a chipset LAN. VEK_INVALID_HANDLE also when the hardware code fails.
VEK_STATUS _VekK30xSetK1(VEK_ADAPTER_HANDLE handle, uint8_t enable);
VEK_STATUS _VekK30xSetK1Config(VEK_ADAPTER_HANDLE handle, uint8_t enable);

// Switching it on makes every receive address valid.
VEK_STATUS _VekK30xSetJumboFrameWorkaround(VEK_ADAPTER_HANDLE handle, uint8_t enable);
