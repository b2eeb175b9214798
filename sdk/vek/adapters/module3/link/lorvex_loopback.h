// The loopbacks of a 10 GbE port: in the MAC, in the PHY, at the transceiver, and by a plug.
// VEK_NOT_IMPLEMENTED: the port has no such loopback. Without its semaphore the analog core is left
// alone, with the hardware code's result. After a failed access to the PHY or the sideband the same
// call can be repeated.
#pragma once
#include <cstdint>

#include "vek/link.h"
#include "vek/records.h"
#include "vek/status.h"

constexpr uint32_t LORVEX_LOOPBACK_TRANSCEIVER = 3;  // beside the VEK_LOOPBACK_ modes

// As the hardware has it; *mode is VEK_LOOPBACK_NONE unless one was found.
VEK_STATUS _VekLorvexGetLoopbackMode(VEK_ADAPTER_HANDLE handle, uint32_t* mode);
// Reverts the active loopback and applies that of the settings, if the two differ.
VEK_STATUS _VekLorvexApplyLinkLoopback(VEK_ADAPTER_HANDLE handle,
                                       const VEK_LINK_SETTINGS* settings);

// Both keep the private area's LoopbackMode; the second always leaves it at none.
VEK_STATUS _VekLorvexApplyLoopbackMode(VEK_ADAPTER_HANDLE handle, uint32_t mode);
VEK_STATUS _VekLorvexRevertLoopbackMode(VEK_ADAPTER_HANDLE handle, uint32_t mode);

void _VekLorvexSetMacLoopback(VEK_ADAPTER_HANDLE handle);
void _VekLorvexClearMacLoopback(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekLorvexSetPhyLoopback(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekLorvexClearPhyLoopback(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekLorvexSetTransceiverLoopback(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekLorvexClearTransceiverLoopback(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekLorvexSetExternalLoopback(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekLorvexClearExternalLoopback(VEK_ADAPTER_HANDLE handle);

// The first generation's transmit lanes: off for a MAC loopback, and on again.
void _VekV128SetAnalogLoopback(VEK_ADAPTER_HANDLE handle);
void _VekV128ResetAnalogLoopback(VEK_ADAPTER_HANDLE handle);
