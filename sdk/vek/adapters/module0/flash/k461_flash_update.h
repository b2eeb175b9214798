// Writing the modules of a K461's flash, one by one or from a combined image.
// A new firmware goes into the free area, and runs only when the controller has authenticated it.
// No module is written over the running firmware, and only the shadow RAM's own over its banks:
// that gives VEK_FLASH_REGION_PROTECTED. The shadow RAM's is always a whole bank.
#pragma once
#include <cstdint>

#include "vek/flash.h"
#include "vek/records.h"
#include "vek/status.h"

// `offset` lies in the module and below `length`; the rest of the module is kept unless it is 0.
VEK_STATUS _VekK461UpdateFlashModule(VEK_ADAPTER_HANDLE handle, uint32_t module, uint32_t offset,
                                     uint8_t* data, uint32_t length);

// Option ROM and firmware. With the new firmware the flash gets the new place and size of the free
// area.
VEK_STATUS _VekK461WriteProtectedFlashImageEx(VEK_ADAPTER_HANDLE handle, uint8_t* image,
                                              uint32_t length, uint32_t options,
                                              VEK_FLASH_PROGRESS_CALLBACK progress);
// The same, and then the shadow RAM, but for the words that locate firmware and free area.
VEK_STATUS _VekK461WriteSharedFlashImageEx(VEK_ADAPTER_HANDLE handle, uint8_t* image,
                                           uint32_t length, uint32_t options,
                                           VEK_FLASH_PROGRESS_CALLBACK progress);
