// The link of a 1 GbE port: setting it up, its state, and the LED.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// Without `settings` the adapter's own apply; `state` may be null too. A LoopbackMode of 0 or
// 0xFFFF comes back as 0. Waits for a negotiation only with WaitForLink: VEK_NO_LINK while the link
// is down, else VEK_INVALID_HANDLE also for settings that could not be applied. A loopback that is
// refused does not stay in the adapter's settings.
VEK_STATUS _VekK30xResetLink(VEK_ADAPTER_HANDLE handle, VEK_LINK_SETTINGS* settings,
                             VEK_LINK_STATE* state);
// On entry state->MediaType says whether the PHY of an old controller is asked for its loopback.
VEK_STATUS _VekK30xGetLinkState(VEK_ADAPTER_HANDLE handle, VEK_LINK_STATE* state);
// In spite of its name: whether the link has changed. Asking clears all causes of an interrupt.
uint8_t _VekK30xIsLinkUp(VEK_ADAPTER_HANDLE handle);

// ---- The caller has validated the handle

// What the hardware shows, else the last mode that was set up.
VEK_STATUS _VekK30xGetLoopbackMode(VEK_ADAPTER_HANDLE handle, uint32_t* mode, uint32_t media_type);
