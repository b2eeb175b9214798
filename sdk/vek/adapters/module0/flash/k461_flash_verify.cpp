#include "module0/flash/k461_flash_verify.h"

#include <algorithm>

#include "module0/eeprom/k30x_storage.h"
#include "module0/flash/k461_flash_modules.h"
#include "storage/flash_transfer.h"

namespace {

constexpr uint32_t SIGNATURE_OFFSET = 0x24;
constexpr uint16_t LEAST_SIGNATURE = 0x4000;  // the controller clears it in the bank that it leaves

constexpr uint32_t PRODUCT_DATA_POINTER_WORD = 0x2F;
constexpr uint32_t PRODUCT_DATA_WORDS = 512;
constexpr uint32_t kOwnWords[] = {0x00, 0x01, 0x02, 0x10, 0x11, 0x12, 0x30, 0x31, 0x3F, 0x40, 0x41};

constexpr uint32_t kBytesPerReport = 1000;

struct COMPARISON {
    VEK_ADAPTER_HANDLE Handle;
    const uint8_t* Image;
    uint32_t Length;
    uint32_t* Mismatch;
    VEK_FLASH_PROGRESS_CALLBACK Progress;
};

struct RANGE {
    uint32_t InFlash;
    uint32_t InImage;
    uint32_t Size;
};

VEK_STATUS Traced(VEK_STATUS status, const char* text_of_failure) {
    return VekTraceFailure(status, VEK_TRACE_FLASH, "%s", text_of_failure);
}

VEK_STATUS FailAt(const COMPARISON& comparison, uint32_t place, VEK_STATUS status) {
    if (comparison.Mismatch != nullptr) *comparison.Mismatch = place;
    return status;
}

VEK_STATUS ReadFailedAt(const COMPARISON& comparison, const char* memory, uint32_t place) {
    VekDebugPrint(VEK_TRACE_FLASH, "%s read error at offset 0x%x\n", memory, place);
    return FailAt(comparison, place, VEK_FLASH_READ_FAILED);
}

// `is_left_out` gets the offset in the range.
template <typename Filter>
VEK_STATUS Compare(const COMPARISON& comparison, const RANGE& range, VEK_STATUS difference,
                   Filter is_left_out) {
    for (uint32_t i = 0; i < range.Size; ++i) {
        const uint32_t in_flash = range.InFlash + i;
        const uint32_t in_image = range.InImage + i;
        if (in_image < comparison.Length && i % kBytesPerReport == 0) {
            ReportProgress(comparison.Progress, in_image, comparison.Length);
        }
        if (is_left_out(i)) continue;
        if (in_image >= comparison.Length) return VEK_FLASH_IMAGE_BAD;
        uint8_t found = 0;
        if (VekReadFlash8(comparison.Handle, in_flash, &found) != VEK_SUCCESS) {
            return ReadFailedAt(comparison, "Flash", in_flash);
        }
        if (found == comparison.Image[in_image]) continue;
        VekDebugPrint(VEK_TRACE_FLASH, "Flash verify error at offset 0x%x\n", in_flash);
        return FailAt(comparison, in_flash, difference);
    }
    return VEK_SUCCESS;
}

VEK_STATUS CompareAll(const COMPARISON& comparison, const RANGE& range) {
    return Compare(comparison, range, VEK_INVALID_PARAMETER, [](uint32_t) { return false; });
}

bool IsInBlock(uint32_t word, uint16_t pointer, uint32_t word_count) {
    return pointer != NVM_ERASED_WORD && word >= pointer && word - pointer < word_count;
}

VEK_STATUS CompareShadowRam(const COMPARISON& comparison) {
    const VEK_ADAPTER_HANDLE handle = comparison.Handle;
    uint16_t product_data = 0;
    uint16_t alternate = 0;
    uint16_t signature = 0;
    if (VekReadEeprom16(handle, PRODUCT_DATA_POINTER_WORD, &product_data) != VEK_SUCCESS) {
        return ReadFailedAt(comparison, "Flash", PRODUCT_DATA_POINTER_WORD);
    }
    if (VekReadEeprom16(handle, DOVRA_NVM_ALTERNATE_ADDRESS_POINTER, &alternate) != VEK_SUCCESS) {
        return ReadFailedAt(comparison, "Flash", DOVRA_NVM_ALTERNATE_ADDRESS_POINTER);
    }
    RANGE range = {};
    const VEK_STATUS status =
        VekGetFlashModuleSize(handle, VEK_FLASH_MODULE_SHADOW_RAM, &range.Size);
    if (status != VEK_SUCCESS) return Traced(status, "Error reading flash Shadow Ram module siz\n");
    if (VekReadFlash16(handle, SIGNATURE_OFFSET, &signature) != VEK_SUCCESS) {
        return ReadFailedAt(comparison, "Flash", SIGNATURE_OFFSET);
    }
    if (signature < LEAST_SIGNATURE) range.InFlash = K461_BANK_BYTES;
    if (!_VekK461IsBankValidInImage(comparison.Image, comparison.Length, 0)) {
        range.InImage = K461_BANK_BYTES;
    }
    return Compare(comparison, range, VEK_FLASH_READ_FAILED, [&](uint32_t offset) {
        const uint32_t word = offset / sizeof(uint16_t);
        return std::ranges::count(kOwnWords, word) != 0 ||
               IsInBlock(word, product_data, PRODUCT_DATA_WORDS) ||
               IsInBlock(word, alternate, NVM_ADDRESS_WORDS);
    });
}

VEK_STATUS ReadPointer(const COMPARISON& comparison, uint32_t word, uint32_t* offset) {
    uint16_t pointer = 0;
    if (VekReadEeprom16(comparison.Handle, word, &pointer) != VEK_SUCCESS) {
        return ReadFailedAt(comparison, "Eeprom", word);
    }
    *offset = K461PointerToOffset(pointer);
    if (pointer != NVM_ERASED_WORD) return VEK_SUCCESS;
    return Traced(FailAt(comparison, word, VEK_FLASH_READ_FAILED),
                  "Shadow RAM FW pointer corrupted!\n");
}

VEK_STATUS CompareOptionRom(const COMPARISON& comparison) {
    constexpr uint32_t module = VEK_FLASH_MODULE_OPTION_ROM;
    uint32_t in_flash = 0;
    uint32_t in_image = 0;
    VEK_STATUS status = VekGetFlashModuleSize(comparison.Handle, module, &in_flash);
    if (status != VEK_SUCCESS) return Traced(status, "Error reading flash module size!\n");
    status = VekReadFlashModuleSizeField(comparison.Handle, module, comparison.Image,
                                         comparison.Length, &in_image);
    if (status != VEK_SUCCESS) {
        return Traced(status, "Error reading flash module size from buffer!\n");
    }
    if (in_image != 0 && in_image != in_flash) {
        return Traced(FailAt(comparison, K461_OPTION_ROM_START, VEK_INVALID_PARAMETER),
                      "Option ROM in file has different size than Option ROM in NVM!\n");
    }
    return CompareAll(comparison, {K461_OPTION_ROM_START, K461_OPTION_ROM_START, in_image});
}

VEK_STATUS CompareFirmware(const COMPARISON& comparison, uint32_t in_flash) {
    constexpr uint32_t module = VEK_FLASH_MODULE_FIRMWARE;
    RANGE range = {in_flash, 0, 0};
    if (_VekK461GetModuleOffsetInImage(comparison.Handle, module, comparison.Image,
                                       comparison.Length, &range.InImage) != VEK_SUCCESS) {
        return VEK_FLASH_IMAGE_BAD;
    }
    const VEK_STATUS status = VekGetFlashModuleSize(comparison.Handle, module, &range.Size);
    if (status != VEK_SUCCESS) return Traced(status, "Error reading FLASH FW module size");
    return CompareAll(comparison, range);
}

}  // namespace

VEK_STATUS _VekK461VerifyFlash(VEK_ADAPTER_HANDLE handle, uint32_t start, uint8_t* image,
                               uint32_t length, uint32_t* mismatch,
                               VEK_FLASH_PROGRESS_CALLBACK progress) {
    const COMPARISON comparison = {handle, image, length, mismatch, progress};
    uint32_t free_area = 0;
    uint32_t firmware = 0;
    VEK_STATUS status = CompareShadowRam(comparison);
    if (status == VEK_SUCCESS) {
        status = ReadPointer(comparison, K461_FREE_AREA_POINTER_WORD, &free_area);
    }
    if (status == VEK_SUCCESS)
        status = ReadPointer(comparison, K461_FIRMWARE_POINTER_WORD, &firmware);
    if (status != VEK_SUCCESS) return status;

    // A small flash has got none of an image that has one.
    if (free_area == K461_OPTION_ROM_START || firmware == K461_OPTION_ROM_START ||
        !_VekK461IsFlashModuleSupported(handle, VEK_FLASH_MODULE_OPTION_ROM)) {
        VekDebugPrint(VEK_TRACE_FLASH, "Option ROM not present in Flash ");
    } else {
        status = CompareOptionRom(comparison);
    }
    if (status == VEK_SUCCESS) status = CompareFirmware(comparison, firmware);
    return ReportEnd(progress, status);
}

VEK_STATUS _VekK461VerifyNvm(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length,
                             uint32_t* failing_module, uint32_t* mismatch,
                             VEK_FLASH_PROGRESS_CALLBACK progress) {
    return _VekK461VerifyFlash(handle, 0, image, length, mismatch, progress);
}
