// Link state and loopback. Speed and negotiation cannot be programmed: the settings are only kept
// and compared with what the PHY can do.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

void _VekMoxelSetDefaultLinkSettings(VEK_ADAPTER_HANDLE handle, VEK_LINK_SETTINGS* settings);
VEK_STATUS _VekMoxelGetLinkSettings(VEK_ADAPTER_HANDLE handle, VEK_LINK_SETTINGS* settings);
// None while the PHY is not identified.
VEK_STATUS _VekMoxelGetLinkCapabilities(VEK_ADAPTER_HANDLE handle, uint32_t* capabilities);
uint32_t _VekMoxelGetMediaType(VEK_ADAPTER_HANDLE handle);

// Both records may be null. Settings with a speed or loopback mode that the adapter lacks give
// VEK_INVALID_PARAMETER, but are stored all the same, with the loopback mode before.
VEK_STATUS VekMoxelResetLink(VEK_ADAPTER_HANDLE handle, VEK_LINK_SETTINGS* settings,
                             VEK_LINK_STATE* state);
// With VEK_NO_LINK only LinkEstablished and LoopbackMode are written.
VEK_STATUS _VekMoxelGetLinkState(VEK_ADAPTER_HANDLE handle, VEK_LINK_STATE* state);
// Since the previous call; before the first one the link counts as down.
uint8_t _VekMoxelHasLinkStatusChanged(VEK_ADAPTER_HANDLE handle);

// A mode that is refused becomes 0 in `settings`.
VEK_STATUS _VekMoxelSetLoopbackMode(VEK_ADAPTER_HANDLE handle, VEK_LINK_SETTINGS* settings);
VEK_STATUS _VekMoxelGetLoopbackMode(VEK_ADAPTER_HANDLE handle, uint32_t* mode);
