// The line loopback, in which the PHY sends the partner's frames back, and the scripts of three
// PHYs for the other loopbacks. The caller has validated the handle.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// VEK_NOT_IMPLEMENTED for a PHY without one, and for switching it on inside another loopback.
VEK_STATUS _VekK30xSetLineLoopback(VEK_ADAPTER_HANDLE handle, uint8_t enable);
VEK_STATUS _VekK30xSetPhyLineLoopbackBit(VEK_ADAPTER_HANDLE handle, uint8_t enable, uint32_t page,
                                         uint32_t reg);

// Through a plug, at 1000 Mb/s.
void _VekK30xSetupExternalLoopbackPhyType3(VEK_ADAPTER_HANDLE handle);
void _VekK30xSetupExternalLoopbackPhyType4(VEK_ADAPTER_HANDLE handle);

// False, with nothing written, unless `speed` is 10, 100 or 1000.
bool _VekK461SetPhyLoopback(VEK_ADAPTER_HANDLE handle, uint16_t speed);
