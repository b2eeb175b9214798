// The flash of a K461 as a whole: its operations by access mode, ownership, erasing and writing.
#pragma once
#include <cstdint>

#include "vek/flash.h"
#include "vek/records.h"
#include "vek/status.h"

// Puts the command engine and the modules in place of the family's usual flash operations.
void _VekK461InstallFlashOperations(VEK_ADAPTER_HANDLE handle);

// Erases the shadow RAM's banks and the firmware too; so does the image write, unless told not to.
VEK_STATUS _VekK461EraseFlashmage(VEK_ADAPTER_HANDLE handle);
// The options must hold VEK_FLASH_OVERWRITE_MAC.
VEK_STATUS _VekK461WriteFlashImage(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length,
                                   uint32_t options, VEK_FLASH_PROGRESS_CALLBACK progress);

// Whether a write there would touch the banks or the firmware; also when that cannot be told.
bool _VekK461IsRegionProtected(VEK_ADAPTER_HANDLE handle, uint32_t start, uint32_t length);
// Whether writing the first range erases a sector with some of the second.
bool _VekK461WriteReaches(uint32_t start, uint32_t length, uint32_t other_start,
                          uint32_t other_length);

// Copies the port's address, unless it is blank or has no room. No slot has it.
VEK_STATUS _VekK461SaveMacAddress(VEK_ADAPTER_HANDLE handle, uint8_t* buffer, uint32_t size);
