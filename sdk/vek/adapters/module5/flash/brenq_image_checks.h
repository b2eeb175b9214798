// Comparing an NVM image with the device, before an update and after it, and the step that an
// update to an Adaptive NVM begins with. Lengths count bytes; nothing beyond them is read.
#pragma once
#include <cstdint>

#include "vek/flash.h"
#include "vek/records.h"
#include "vek/status.h"

// What _VekBrenqValidateImageForUpdate compares; all but the FPA sizes in every signed module.
constexpr uint32_t BRENQ_CHECK_SECURITY_REVISION = 0x1;  // no lower, unless the firmware allows it
constexpr uint32_t BRENQ_CHECK_FPA_SIZES = 0x2;
constexpr uint32_t BRENQ_CHECK_MODULE_ID = 0x4;
constexpr uint32_t BRENQ_CHECK_MODULE_SIZE = 0x8;
constexpr uint32_t BRENQ_CHECK_DEVICE_ID = 0x10;
constexpr uint32_t BRENQ_CHECK_KEY = 0x20;
constexpr uint32_t BRENQ_CHECK_ALL = 0xFFFF'FFFF;

// "Flash image is bad" at the first difference.
VEK_STATUS _VekBrenqValidateImageForUpdate(VEK_ADAPTER_HANDLE handle, uint32_t checks,
                                           uint8_t* image, uint32_t length);

bool _VekBrenqIsSignedFlashModule(VEK_ADAPTER_HANDLE handle, uint32_t module);

// Whether the flash holds the image's modules; the shadow RAM is not compared. The outputs are
// written only when the comparison of a module fails, *mismatch counting from its start.
VEK_STATUS _VekBrenqVerifyNvm(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length,
                              uint32_t* failing_module, uint32_t* mismatch,
                              VEK_FLASH_PROGRESS_CALLBACK progress);

// An Adaptive NVM has metadata, a feature configuration and immediate fields. Both outputs are
// false after a failure.
VEK_STATUS _VekBrenqIsAdaptiveNvmEnabled(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length,
                                         bool* in_image, bool* in_flash);

// An image may carry a transition firmware in its large FPA area. If that is meant for the running
// firmware it is installed, with the reset that this brings; otherwise nothing happens.
VEK_STATUS _VekBrenqPreUpdateEmpImage(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length);

struct BRENQ_IMAGE_MODULE {
    uint8_t* Data;
    uint32_t Size;
};

// _VekBrenqGetModuleFromComboImage, with the trace of a failure that checks and writers share.
VEK_STATUS _VekBrenqLocateImageModule(VEK_ADAPTER_HANDLE handle, uint32_t module, uint8_t* image,
                                      uint32_t length, BRENQ_IMAGE_MODULE* located);
