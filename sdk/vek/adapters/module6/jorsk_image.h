// Whole NVM images in memory. They are laid out like the flash (see jorsk_nvm.h), with pointers
// that count from the image's start; an image may end inside bank B.
#pragma once
#include <cstdint>

#include "vek/flash.h"

// Options of the update, beside VEK_FLASH_OVERWRITE_MAC.
constexpr uint32_t VEK_JORSK_SKIP_OPAQUE_MODULE = 0x10;
constexpr uint32_t VEK_JORSK_SKIP_VALIDATION = 0x20;

VEK_STATUS _VekJorskReadFlashModuleSizeField(VEK_ADAPTER_HANDLE handle, uint32_t module,
                                             const uint8_t* image, uint32_t length, uint32_t* size);
VEK_STATUS _VekJorskGetModuleFromComboImage(VEK_ADAPTER_HANDLE handle, uint32_t module,
                                            uint8_t* image, uint32_t length, uint8_t** module_data,
                                            uint32_t* module_length);

// Bank A must be the active one, and the checksums right but for that of the device data.
VEK_STATUS _VekJorskValidateImage(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length);
VEK_STATUS _VekJorskValidateImageForUpdate(VEK_ADAPTER_HANDLE handle, uint32_t options,
                                           uint8_t* image, uint32_t length);

// Puts the device's own entries into the image's data module, and mends that one's checksum. Where
// the device's are erased, the image keeps its own: it has them from an update that failed.
// Without a whole base module in the flash, they are found by an image of the same layout.
VEK_STATUS _VekJorskPreserveMacAddresses(VEK_ADAPTER_HANDLE handle, uint8_t* image,
                                         uint32_t length);

// Module by module, into the device's layout, and never into the active bank; bank A is active at
// the end. Nothing is written unless the image holds every module that will be. A failure leaves
// the modules written so far. The image gets the device's own entries.
// It owns the flash throughout, for a minute with a full one: two endpoints would mix their images.
VEK_STATUS _VekJorskWriteSharedFlashImageEx(VEK_ADAPTER_HANDLE handle, uint8_t* image,
                                            uint32_t length, uint32_t options,
                                            VEK_FLASH_PROGRESS_CALLBACK progress);

// Both leave out checksums and what is the device's own. *mismatch counts from the module's start.
VEK_STATUS _VekJorskVerifyNvmModule(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length,
                                    uint32_t module, uint32_t* mismatch,
                                    VEK_FLASH_PROGRESS_CALLBACK progress);
// All but bank B, which must not be active.
VEK_STATUS _VekJorskVerifyNvm(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length,
                              uint32_t* failing_module, uint32_t* mismatch,
                              VEK_FLASH_PROGRESS_CALLBACK progress);
