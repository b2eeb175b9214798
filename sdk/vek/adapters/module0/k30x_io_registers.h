// The registers of a 1 GbE controller through the address and data port of its I/O resource.
// Offsets are taken as they are, also on a K302. Without the resource: VEK_IO_FAILURE.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// *value changes only when the result is VEK_SUCCESS.
VEK_STATUS _VekK30xReadMacRegisterIo32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t* value);
VEK_STATUS _VekK30xWriteMacRegisterIo32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t value);
