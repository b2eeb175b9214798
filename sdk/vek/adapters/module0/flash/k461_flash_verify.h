// Comparing the flash of a K461 with an image, module by module, wherever each of them lies.
// Words that belong to the adapter are left out. A difference in the shadow RAM gives
// VEK_FLASH_READ_FAILED, one elsewhere VEK_INVALID_PARAMETER; *mismatch, which may be null, is then
// its place in the flash. An image that lacks a byte to compare gives VEK_FLASH_IMAGE_BAD.
#pragma once
#include <cstdint>

#include "vek/flash.h"
#include "vek/records.h"
#include "vek/status.h"

// `start` and `failing_module` are not used.
VEK_STATUS _VekK461VerifyFlash(VEK_ADAPTER_HANDLE handle, uint32_t start, uint8_t* image,
                               uint32_t length, uint32_t* mismatch,
                               VEK_FLASH_PROGRESS_CALLBACK progress);
VEK_STATUS _VekK461VerifyNvm(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length,
                             uint32_t* failing_module, uint32_t* mismatch,
                             VEK_FLASH_PROGRESS_CALLBACK progress);
