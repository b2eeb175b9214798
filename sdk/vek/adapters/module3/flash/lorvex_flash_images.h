// Writing a combined image to a V344 or V345. The options are those of "vek/flash.h" and the one
// below. A failure ends the write at its module; the modules before it stay written.
#pragma once
#include <cstdint>

#include "vek/flash.h"

constexpr uint32_t LORVEX_FLASH_SKIP_VALIDATION = 0x20;

// Module after module, without the shadow RAM.
VEK_STATUS _VekV344WriteProtectedFlashImageEx(VEK_ADAPTER_HANDLE handle, uint8_t* image,
                                              uint32_t length, uint32_t options,
                                              VEK_FLASH_PROGRESS_CALLBACK progress);
VEK_STATUS _VekV345WriteProtectedFlashImageEx(VEK_ADAPTER_HANDLE handle, uint8_t* image,
                                              uint32_t length, uint32_t options,
                                              VEK_FLASH_PROGRESS_CALLBACK progress);
VEK_STATUS _VekV345WriteFlashImage(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length,
                                   VEK_FLASH_PROGRESS_CALLBACK progress);

// The same and then the shadow RAM, whose pointers stay those of the adapter.
VEK_STATUS _VekV344WriteSharedFlashImageEx(VEK_ADAPTER_HANDLE handle, uint8_t* image,
                                           uint32_t length, uint32_t options,
                                           VEK_FLASH_PROGRESS_CALLBACK progress);
VEK_STATUS _VekV345WriteSharedFlashImageEx(VEK_ADAPTER_HANDLE handle, uint8_t* image,
                                           uint32_t length, uint32_t options,
                                           VEK_FLASH_PROGRESS_CALLBACK progress);

// Puts the adapter's addresses, and the checksum, into a shadow RAM that is to replace its own.
// After a failure the bank is as before.
VEK_STATUS _VekV345PersonaliseBank(VEK_ADAPTER_HANDLE handle, uint8_t* bank, uint32_t size);

// ---- A V345 whose flash is not locked takes the image byte for byte.

// The same for the image's bank. The other two begin with it.
VEK_STATUS _VekV345PrepareImageShadowRam(VEK_ADAPTER_HANDLE handle, uint8_t* image,
                                         uint32_t length);
VEK_STATUS _VekV345WriteDirectFlashImage(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length,
                                         VEK_FLASH_PROGRESS_CALLBACK progress);
VEK_STATUS _VekV345VerifyDirectFlash(VEK_ADAPTER_HANDLE handle, uint32_t start, uint8_t* image,
                                     uint32_t length, uint32_t* mismatch,
                                     VEK_FLASH_PROGRESS_CALLBACK progress);
