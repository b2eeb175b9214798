// Identifying the flash of a K363 or K364 that holds the NVM and does not answer on the pins.
#pragma once
#include <cstdint>

#include "vek/records.h"

// Goes by the opcodes that the controller has loaded. Where the NVM is not valid and software may
// write, it tries which opcodes erase the part, and leaves a test image as the NVM. The first 8 KB
// of the flash must be mapped. *size is 0 when no part is found.
void _VekK30xIdentifyProtectedFlash(VEK_ADAPTER_HANDLE handle, uint32_t* size, uint16_t* id);
