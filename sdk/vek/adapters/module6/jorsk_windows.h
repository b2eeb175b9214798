// The three memory resources: the function's registers, its MSI-X region, and the switch's own
// registers ("BAR4"), which only some endpoints may use.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// *address stays null when the resource is missing or cannot be mapped.
void _VekJorskMapMemoryBar(VEK_ADAPTER_HANDLE handle, const VEK_DEVICE* device, uint32_t resource,
                           uint32_t length, void** address, uint64_t* physical_address);
void _VekJorskMapMsixBar(VEK_ADAPTER_HANDLE handle, const VEK_DEVICE* device);
void _VekJorskUnmapWindows(VEK_ADAPTER_HANDLE handle);
uint32_t _VekJorskGetMsixBarSize(VEK_ADAPTER_HANDLE handle);
// Asks the device.
bool _VekJorskIsBar4Enabled(VEK_ADAPTER_HANDLE handle);

void* _VekJorskGetRegisterBaseAddress(VEK_ADAPTER_HANDLE handle, uint64_t* physical_address);
// `index` counts words, with JORSK_BAR4 for the switch's registers; on a test platform those count
// bytes.
VEK_STATUS _VekJorskReadMacRegister32(VEK_ADAPTER_HANDLE handle, uint32_t index, uint32_t* value);
VEK_STATUS _VekJorskWriteMacRegister32(VEK_ADAPTER_HANDLE handle, uint32_t index, uint32_t value);
