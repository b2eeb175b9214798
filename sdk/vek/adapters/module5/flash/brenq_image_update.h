// Updating a running NVM from an image, module by module through the firmware. What belongs to this
// one adapter is carried over into the new shadow RAM.
//
// Nothing is written before the image has passed the validation and every module that is to be
// written has been found inside it. A failure after that ends the update between two modules: on a
// structured NVM each of them is then whole, old or new.
#pragma once
#include <cstdint>

#include "vek/flash.h"
#include "vek/records.h"
#include "vek/status.h"

// Options, beside VEK_FLASH_OVERWRITE_MAC and VEK_FLASH_SKIP_OPTION_ROM.
constexpr uint32_t BRENQ_FLASH_OVERWRITE_FEATURES = 0x8;
constexpr uint32_t BRENQ_FLASH_SKIP_VALIDATION = 0x20;
constexpr uint32_t BRENQ_FLASH_OVERWRITE_PF_ALLOCATION = 0x8000'0000;  // and the OEM fields

// Image and NVM are both structured or both flat. The update resets the firmware.
VEK_STATUS _VekBrenqWriteSharedFlashImageEx(VEK_ADAPTER_HANDLE handle, uint8_t* image,
                                            uint32_t length, uint32_t options,
                                            VEK_FLASH_PROGRESS_CALLBACK progress);

// Modules 7 and 13, in place and without a validation: on purpose, the image is not compared with
// the adapter. VekValidateImageForUpdate with every check but 0x2 tells the adapter's own image
// from a foreign one.
VEK_STATUS _VekBrenqWriteFlatFlashImage(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length,
                                        uint32_t options, VEK_FLASH_PROGRESS_CALLBACK progress);

// Tells the firmware that an update is complete. One that lacks the command needs no telling.
VEK_STATUS _VekBrenqSendNvmUpdateCommand(VEK_ADAPTER_HANDLE handle);
