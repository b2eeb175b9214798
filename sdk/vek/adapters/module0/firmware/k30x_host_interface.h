// Commands without data for the management firmware of a 1 GbE controller.
// The caller has validated the handle.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// VEK_HOST_INTERFACE_COMMAND_FAILURE also on a port without that firmware.
VEK_STATUS _VekK30xHostInterfaceCommand(VEK_ADAPTER_HANDLE handle, uint8_t command);
// A failure of the test itself comes back as the hardware code's own status.
VEK_STATUS _VekK30xHostInterfaceSelfTest(VEK_ADAPTER_HANDLE handle);
// Restarts the firmware, if there is any.
void _VekK30xPulseManageabilityLoopback(VEK_ADAPTER_HANDLE handle);

// The byte with which these sum to 0.
uint8_t _VekK30xComputeHostInterfaceChecksum(const uint8_t* bytes, uint16_t length);
