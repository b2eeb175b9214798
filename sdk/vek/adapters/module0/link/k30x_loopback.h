// The loopbacks of a 1 GbE port. The caller has validated the handle.
// False means that the port lacks the mode or the speed, that its copper PHY shows another state of
// its loopback afterwards, or that a chipset's interconnect did not let go of its own; other failed
// accesses are passed over. A mode that has been set up is remembered in the private area.
#pragma once
#include <cstdint>

#include "vek/records.h"

// Beside the modes of "vek/link.h".
constexpr uint32_t K30X_LOOPBACK_TRANSCEIVER = 3;
constexpr uint32_t K30X_LOOPBACK_MPHY = 5;

// As the forced speed of an external loopback: the highest one that there is a script for.
constexpr uint32_t K30X_SPEED_MAXIMUM = 0x8000;

// By LoopbackMode and ForcedSpeedDuplex. Where another mode stands in, `settings` say so
// afterwards.
bool _VekK30xSetLoopbackMode(VEK_ADAPTER_HANDLE handle, VEK_LINK_SETTINGS* settings);
// For a reset and the release. A PHY behind SGMII has only a software reset, which does not end its
// loopback.
void _VekK30xEndLoopback(VEK_ADAPTER_HANDLE handle);

bool _VekK30xSetMacLoopback(VEK_ADAPTER_HANDLE handle);
bool _VekK30xSetSerdesLoopback(VEK_ADAPTER_HANDLE handle);
// Through a plug. On some PHYs it negotiates, which replaces the adapter's link settings.
bool _VekK30xSetExternalLoopback(VEK_ADAPTER_HANDLE handle, const VEK_LINK_SETTINGS* settings);
