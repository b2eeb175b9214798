// The management firmware of a 1 GbE controller: its version and state, and loading it.
// The caller has validated the handle.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// `text` has room for 64 characters, and changes only with VEK_SUCCESS.
VEK_STATUS _VekK30xGetFirmwareVersionString(VEK_ADAPTER_HANDLE handle, char* text);
VEK_STATUS _VekK461GetFirmwareVersionString(VEK_ADAPTER_HANDLE handle, char* text);

// Into the controller's RAM. `image` is whole dwords, `length` counts bytes.
VEK_STATUS _VekK461LoadFirmware(VEK_ADAPTER_HANDLE handle, const void* image, uint32_t length);
// *corrupted is 0 or 1; 1 also when the state cannot be read.
VEK_STATUS _VekK461GetFirmwareStatus(VEK_ADAPTER_HANDLE handle, uint32_t* corrupted);

// 0 for an adapter that was opened without VEK_INIT_MANAGEABILITY_QUERY.
uint8_t _VekK30xIsManageabilityEnabled(VEK_ADAPTER_HANDLE handle);
