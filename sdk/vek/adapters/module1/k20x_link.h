// The link of a 100 Mb adapter: negotiated or forced, on copper or fiber, and its loopbacks.
#pragma once
#include "module1/k20x_adapter.h"

void _VekK20xFillLinkSlots(VEK_ADAPTER_FUNCTION_TABLE* table);
void _VekK20xSetDefaultLinkSettings(VEK_ADAPTER_HANDLE handle, bool negotiate);

// Starts the adapter if need be. On the fiber board it changes `settings`, which then force 100
// Mb/s full duplex. Both records may be null.
VEK_STATUS _VekK20xResetLink(VEK_ADAPTER_HANDLE handle, VEK_LINK_SETTINGS* settings,
                             VEK_LINK_STATE* state);
// In a loopback: VEK_NO_LINK, with all but speed and flow control filled in.
VEK_STATUS _VekK20xGetLinkState(VEK_ADAPTER_HANDLE handle, VEK_LINK_STATE* state);
// The controller learns its share with the next configure command.
VEK_STATUS _VekK20xSetLoopbackMode(VEK_ADAPTER_HANDLE handle, const VEK_LINK_SETTINGS* settings);
VEK_STATUS _VekK20xSetAutoNegSpeedDuplex(VEK_ADAPTER_HANDLE handle,
                                         const VEK_LINK_SETTINGS* settings);
