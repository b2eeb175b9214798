#include "module3/flash/lorvex_flash_images.h"

#include <cstring>
#include <initializer_list>

#include "adapter.h"
#include "module3/eeprom/lorvex_eeprom_image.h"
#include "module3/flash/lorvex_flash.h"
#include "module3/flash/lorvex_flash_layout.h"
#include "module3/flash/lorvex_image_validation.h"
#include "module3/hardware/common/lorvex_eeprom.h"
#include "module3/hardware/v345/lorvex_V345_eeprom.h"
#include "module3/lorvex_adapter.h"
#include "storage/flash_generic.h"
#include "storage/flash_transfer.h"
#include "storage/image_helpers.h"

namespace {

VEK_STATUS Returned(VEK_STATUS status, const char* function = __builtin_FUNCTION()) {
    return VekTraceFailure(status, VEK_TRACE_FLASH, "Error: %s returned %x\n", function, status);
}

VEK_STATUS TraceProblem(VEK_STATUS status, uint32_t module) {
    return VekTraceFailure(status, VEK_TRACE_FLASH, "Error: Problem updating module %x\n", module);
}

VEK_STATUS WriteModules(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length,
                        uint32_t options, VEK_FLASH_PROGRESS_CALLBACK progress) {
    FLASH_MODULE_LIST list;
    VEK_STATUS status = _VekLorvexListImageModules(handle, &list);
    if (status != VEK_SUCCESS) return status;
    ReportProgress(progress, 0, 1);
    for (uint32_t i = 0; i < list.Count; i++) {
        const uint32_t module = list.Modules[i];
        if (module == VEK_FLASH_MODULE_OPTION_ROM && (options & VEK_FLASH_SKIP_OPTION_ROM) != 0) {
            continue;
        }
        uint8_t* data = nullptr;
        uint32_t size = 0;
        status = VekGetModuleFromComboImage(handle, module, image, length, &data, &size);
        if (status == VEK_FLASH_REGION_EMPTY) {
            VekDebugPrint(VEK_TRACE_FLASH, "Warning: Empty module pointer %x\n", module);
            continue;
        }
        if (status == VEK_SUCCESS) status = VekUpdateFlashModule(handle, module, data, size);
        if (status != VEK_SUCCESS) return TraceProblem(status, module);
        ReportProgress(progress, i + 1, list.Count);
    }
    return VEK_SUCCESS;
}

// Every module that was written has changed places with the free area. The writer of the shadow RAM
// keeps the places of the others.
VEK_STATUS KeepFreeAreaOfV345(VEK_ADAPTER_HANDLE handle, uint16_t* words) {
    for (const uint32_t word : {LORVEX_FREE_AREA_POINTER_V345, LORVEX_FREE_AREA_SIZE_V345}) {
        const VEK_STATUS status = VekReadEeprom16(handle, word, &words[word]);
        if (status != VEK_SUCCESS) return status;
    }
    return VEK_SUCCESS;
}

VEK_STATUS WriteShadowRam(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length,
                          uint32_t options) {
    const auto write = [&](uint16_t* words, uint32_t count) {
        if (handle->MacType >= VEK_MAC_V345) {
            const VEK_STATUS kept = KeepFreeAreaOfV345(handle, words);
            if (kept != VEK_SUCCESS) return kept;
        }
        VekDebugPrint(VEK_TRACE_FLASH | VEK_TRACE_EEPROM,
                      "Writing EEPROM portion of shared flash image.\n");
        const uint8_t overwrite_port = (options & VEK_FLASH_OVERWRITE_MAC) != 0;
        return VekWriteSharedEepromImage(handle, words, count, overwrite_port, 0, nullptr);
    };
    uint8_t* bank = nullptr;
    uint32_t size = 0;
    VEK_STATUS status = VekGetModuleFromComboImage(handle, VEK_FLASH_MODULE_SHADOW_RAM, image,
                                                   length, &bank, &size);
    // A module of the other port would meanwhile exchange pointers that are kept here.
    if (status == VEK_SUCCESS) {
        status = WithImageUpdate(handle, [&] { return WithCopyOfWords(bank, size, write); });
    }
    return TraceProblem(status, VEK_FLASH_MODULE_SHADOW_RAM);
}

VEK_STATUS PersonaliseWords(VEK_ADAPTER_HANDLE handle, uint16_t* words, uint32_t count) {
    // With a blank flash no firmware answers, and there is nothing to keep.
    const VEK_STATUS status = _VekLorvexKeepPortEepromWords(handle, words, count);
    if (status != VEK_SUCCESS && _VekLorvexGetFlashAccessMode(handle) != LORVEX_FLASH_ABSENT) {
        return status;
    }
    const lorvex_status checksum = lorvex_calc_checksum_V345(_VekLorvexHw(handle), words, count);
    if (checksum < 0) return VEK_FLASH_IMAGE_BAD;
    words[LORVEX_EEPROM_CHECKSUM_WORD] = static_cast<uint16_t>(checksum);
    return VEK_SUCCESS;
}

}  // namespace

VEK_STATUS _VekV344WriteProtectedFlashImageEx(VEK_ADAPTER_HANDLE handle, uint8_t* image,
                                              uint32_t length, uint32_t options,
                                              VEK_FLASH_PROGRESS_CALLBACK progress) {
    return Returned(WriteModules(handle, image, length, options, progress));
}

VEK_STATUS _VekV345WriteProtectedFlashImageEx(VEK_ADAPTER_HANDLE handle, uint8_t* image,
                                              uint32_t length, uint32_t options,
                                              VEK_FLASH_PROGRESS_CALLBACK progress) {
    return Returned(WriteModules(handle, image, length, options, progress));
}

VEK_STATUS _VekV345WriteFlashImage(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length,
                                   VEK_FLASH_PROGRESS_CALLBACK progress) {
    return _VekV345WriteProtectedFlashImageEx(handle, image, length, 0, progress);
}

VEK_STATUS _VekV344WriteSharedFlashImageEx(VEK_ADAPTER_HANDLE handle, uint8_t* image,
                                           uint32_t length, uint32_t options,
                                           VEK_FLASH_PROGRESS_CALLBACK progress) {
    // Images from both ports at once would leave a mixture.
    return Returned(WithImageUpdate(handle, [&] {
        uint32_t offset = 0;
        if (_VekLorvexReadFlashModuleOffset(handle, VEK_FLASH_MODULE_FIRMWARE, &offset) ==
            VEK_SHADOW_RAM_POINTERS_CORRUPT) {
            // That writer begins with the shadow RAM, and so takes the image's pointers.
            return VekGenericWriteSharedFlashImageEx(handle, image, length, options, progress);
        }
        VEK_STATUS status =
            _VekV344WriteProtectedFlashImageEx(handle, image, length, options, progress);
        if (status == VEK_SUCCESS) status = WriteShadowRam(handle, image, length, options);
        return status;
    }));
}

VEK_STATUS _VekV345WriteSharedFlashImageEx(VEK_ADAPTER_HANDLE handle, uint8_t* image,
                                           uint32_t length, uint32_t options,
                                           VEK_FLASH_PROGRESS_CALLBACK progress) {
    const uint32_t mode = _VekLorvexGetFlashAccessMode(handle);
    if (mode == LORVEX_FLASH_MODE_UNKNOWN) return Returned(VEK_REGISTERS_UNREACHABLE);
    VEK_STATUS status = VEK_SUCCESS;
    if (mode == LORVEX_FLASH_BY_FIRMWARE && (options & LORVEX_FLASH_SKIP_VALIDATION) == 0) {
        status = VekValidateImageForUpdate(handle, LORVEX_CHECK_ALL, image, length);
    }
    if (status == VEK_SUCCESS) {
        status = _VekV345WriteProtectedFlashImageEx(handle, image, length, options, progress);
    }
    if (status == VEK_SUCCESS) status = WriteShadowRam(handle, image, length, options);
    return Returned(status);
}

VEK_STATUS _VekV345PrepareImageShadowRam(VEK_ADAPTER_HANDLE handle, uint8_t* image,
                                         uint32_t length) {
    uint8_t* bank = nullptr;
    uint32_t size = 0;
    const VEK_STATUS found = _VekV345GetModuleFromComboImage(handle, VEK_FLASH_MODULE_SHADOW_RAM,
                                                             image, length, &bank, &size);
    return found != VEK_SUCCESS ? found : _VekV345PersonaliseBank(handle, bank, size);
}

VEK_STATUS _VekV345PersonaliseBank(VEK_ADAPTER_HANDLE handle, uint8_t* bank, uint32_t size) {
    return WithCopyOfWords(bank, size, [&](uint16_t* words, uint32_t count) {
        const VEK_STATUS status = PersonaliseWords(handle, words, count);
        if (status == VEK_SUCCESS) std::memcpy(bank, words, size);
        return status;
    });
}

VEK_STATUS _VekV345WriteDirectFlashImage(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length,
                                         VEK_FLASH_PROGRESS_CALLBACK progress) {
    const VEK_STATUS status = _VekV345PrepareImageShadowRam(handle, image, length);
    if (status != VEK_SUCCESS) return status;
    return _VekGenericWriteFlashImage(handle, image, length, progress);
}

VEK_STATUS _VekV345VerifyDirectFlash(VEK_ADAPTER_HANDLE handle, uint32_t start, uint8_t* image,
                                     uint32_t length, uint32_t* mismatch,
                                     VEK_FLASH_PROGRESS_CALLBACK progress) {
    const VEK_STATUS status = _VekV345PrepareImageShadowRam(handle, image, length);
    if (status != VEK_SUCCESS) return status;
    return _VekGenericVerifyFlash(handle, start, image, length, mismatch, progress);
}
