// The link of a host interface is its PCI Express link; all that can be set is the switch loopback.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// Given settings become the adapter's even when they are refused, but for a loopback mode that it
// lacks.
VEK_STATUS _VekJorskResetLink(VEK_ADAPTER_HANDLE handle, VEK_LINK_SETTINGS* settings,
                              VEK_LINK_STATE* state);
VEK_STATUS _VekJorskGetLinkState(VEK_ADAPTER_HANDLE handle, VEK_LINK_STATE* state);
VEK_STATUS _VekJorskGetLinkSettings(VEK_ADAPTER_HANDLE handle, VEK_LINK_SETTINGS* settings);
// One speed bit; 0 after a failure.
VEK_STATUS _VekJorskGetLinkCapabilities(VEK_ADAPTER_HANDLE handle, uint32_t* speed);
// Keeps AutoNegEnabled as it is.
void _VekJorskSetDefaultLinkSettings(VEK_ADAPTER_HANDLE handle, VEK_LINK_SETTINGS* settings);

VEK_STATUS _VekJorskGetLoopbackMode(VEK_ADAPTER_HANDLE handle, uint32_t* mode);
// Ignores the modes that the family lacks.
void _VekJorskSetLoopbackMode(VEK_ADAPTER_HANDLE handle, const VEK_LINK_SETTINGS* settings);

uint32_t _VekJorskGetLinkMode(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekJorskSetLinkMode(VEK_ADAPTER_HANDLE handle, uint32_t mode);
VEK_STATUS _VekJorskGetSupportedLinkMode(VEK_ADAPTER_HANDLE handle, uint32_t* modes,
                                         uint32_t* count);

// There is no PHY, and no change of the link is ever signalled.
uint8_t _VekJorskIsLinkUp(VEK_ADAPTER_HANDLE handle);
uint32_t _VekJorskGetMediaType(VEK_ADAPTER_HANDLE handle);
uint32_t _VekJorskGetPhyType(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekJorskGetPhyId(VEK_ADAPTER_HANDLE handle, uint32_t* id);
VEK_STATUS _VekJorskResetPhy(VEK_ADAPTER_HANDLE handle);
