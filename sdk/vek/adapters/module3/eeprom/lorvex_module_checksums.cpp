#include "module3/eeprom/lorvex_module_checksums.h"

#include "adapter.h"
#include "module3/flash/lorvex_flash_layout.h"
#include "module3/hardware/common/lorvex_words.h"
#include "module3/lorvex_adapter.h"
#include "storage/eeprom_generic.h"
#include "storage/flash_transfer.h"
#include "vek/registers.h"

namespace {

constexpr uint32_t FIRMWARE_POINTER = 15;
constexpr uint32_t SMALLEST_EEPROM_WITH_MODULES = 511;
constexpr uint32_t CHECKSUM_TYPE = 2;

constexpr BIT_FIELD MODULE_CRC = Bits(15, 8);  // a module's first word
constexpr BIT_FIELD MODULE_LENGTH = Bits(7, 0);

// The firmware's words that point to modules with a CRC, up to the V344.
constexpr uint32_t kGuardedEntries[] = {0, 5, 6, 7, 8, 10};
constexpr uint32_t ENTRY_INTO_SHADOW_RAM = 6;

constexpr uint32_t ENTRIES_OF_V345 = 8;
constexpr uint32_t ENTRIES_OF_V345EM = 9;

constexpr uint32_t BANK_WORDS = LORVEX_BANK_SIZE_V344 / 2;
constexpr uint32_t FLASH_SIZE_CODE_1MB = 4;
constexpr uint32_t FIRMWARE_WORDS_IN_1MB = 0x1'0000;
constexpr uint32_t FIRMWARE_WORDS = 0x2'0000;

// Null Words: the adapter's.
struct AREA {
    uint16_t* Words;
    uint32_t Count;
};

// Here a pointer that does not count sectors counts words.
constexpr uint32_t FirmwareBase(uint16_t pointer) {
    return (pointer & LORVEX_POINTER_IN_SECTORS) != 0 ? LorvexModuleOffset(pointer) / 2 : pointer;
}

VEK_STATUS ReadModulePointer(VEK_ADAPTER_HANDLE handle, const uint16_t* image, uint32_t word_count,
                             uint32_t eeprom_size, uint32_t word, uint16_t* pointer) {
    if (word >= eeprom_size && word >= UsableFlashSize(handle)) return VEK_INVALID_PARAMETER;
    const VEK_STATUS status = word < eeprom_size
                                  ? _VekReadEepromWord(handle, word, image, word_count, pointer)
                                  : VekReadFlash16(handle, 2 * word, pointer);
    return status == VEK_SUCCESS ? VEK_SUCCESS : VEK_CHECKSUM_CALCULATION_FAILED;
}

VEK_STATUS WalkPointers(VEK_ADAPTER_HANDLE handle, AREA firmware, uint32_t base, AREA shadow_ram,
                        uint8_t update) {
    for (const uint32_t entry : kGuardedEntries) {
        const VEK_STATUS status =
            handle->MacType == VEK_MAC_V344 && entry == ENTRY_INTO_SHADOW_RAM
                ? _VekLorvexVerifyOrUpdateModuleCrc8(handle, firmware.Words, firmware.Count,
                                                     shadow_ram.Words, shadow_ram.Count,
                                                     base + entry, update)
                : _VekVerifyOrUpdateManageabilityCrc(handle, firmware.Words, firmware.Count,
                                                     base + entry, update);
        if (status != VEK_SUCCESS) return status;
    }
    return VEK_SUCCESS;
}

VEK_STATUS WalkCombinedImage(VEK_ADAPTER_HANDLE handle, AREA image, uint8_t update) {
    if (image.Count < 2 * BANK_WORDS) return VEK_EEPROM_IMAGE_BAD;
    uint16_t* bank = LorvexIsBankValid(image.Words[0]) ? image.Words : image.Words + BANK_WORDS;
    const uint16_t pointer = bank[FIRMWARE_POINTER];
    if (!LorvexIsBankValid(bank[0]) || lorvex_is_pointer_unset(pointer) ||
        (pointer & LORVEX_POINTER_IN_SECTORS) == 0) {
        return VEK_EEPROM_IMAGE_BAD;
    }
    const uint32_t start = FirmwareBase(pointer);
    const uint32_t count = GetBits(bank[0], LORVEX_FLASH_SIZE_CODE) == FLASH_SIZE_CODE_1MB
                               ? FIRMWARE_WORDS_IN_1MB
                               : FIRMWARE_WORDS;
    if (!RangeFits(start, count, image.Count)) return VEK_FLASH_IMAGE_BAD;
    return WalkPointers(handle, {image.Words + start, count}, 0, {bank, BANK_WORDS}, update);
}

// Each word behind the first holds the distance from itself to a sub-module.
VEK_STATUS WalkSubModules(VEK_ADAPTER_HANDLE handle, AREA image, uint32_t base, uint8_t update) {
    const uint32_t entries = handle->MacType == VEK_MAC_V345 ? ENTRIES_OF_V345 : ENTRIES_OF_V345EM;
    uint32_t starts[ENTRIES_OF_V345EM] = {base};
    uint32_t count = 1;
    VEK_STATUS status = VEK_SUCCESS;
    for (uint32_t i = 1; i < entries && status == VEK_SUCCESS; i++) {
        uint16_t distance = 0;
        status = _VekReadEepromWord(handle, base + i, image.Words, image.Count, &distance);
        if (!lorvex_is_pointer_unset(distance)) starts[count++] = base + i + distance;
    }
    for (uint32_t i = 0; i < count && status == VEK_SUCCESS; i++) {
        status = _VekVerifyOrUpdateFirmwareModuleCrc(handle, image.Words, image.Count, starts[i],
                                                     update);
    }
    return status;
}

}  // namespace

VEK_STATUS _VekLorvexCalculateModuleCrc8(VEK_ADAPTER_HANDLE handle, const uint16_t* image,
                                         uint32_t word_count, const uint16_t* content,
                                         uint32_t content_words, uint32_t pointer_word,
                                         uint8_t* crc, uint16_t* pointer) {
    uint32_t eeprom_size = 0;
    (void)VekGetEepromSize(handle, &eeprom_size);
    const uint32_t limit = image != nullptr ? word_count : eeprom_size;
    if (limit < SMALLEST_EEPROM_WITH_MODULES || crc == nullptr || pointer == nullptr) {
        return VEK_INVALID_PARAMETER;
    }
    *crc = 0;
    *pointer = 0;
    const VEK_STATUS status =
        ReadModulePointer(handle, image, word_count, eeprom_size, pointer_word, pointer);
    if (*pointer >= limit) *pointer = 0;
    if (status != VEK_SUCCESS || lorvex_is_pointer_unset(*pointer)) return status;

    uint16_t word = 0;
    if (_VekReadEepromWord(handle, *pointer, content, content_words, &word) != VEK_SUCCESS) {
        return VEK_CHECKSUM_CALCULATION_FAILED;
    }
    const uint32_t length = GetBits(word, MODULE_LENGTH);
    word = PutBits(word, MODULE_CRC, 0);
    for (uint32_t i = 0; i < length; i++) {
        if (i != 0 && _VekReadEepromWord(handle, *pointer + i, content, content_words, &word) !=
                          VEK_SUCCESS) {
            return VEK_EEPROM_READ_FAILED;
        }
        _VekAddWordToCrc8(word, crc);
    }
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexVerifyOrUpdateModuleCrc8(VEK_ADAPTER_HANDLE handle, const uint16_t* image,
                                              uint32_t word_count, uint16_t* content,
                                              uint32_t content_words, uint32_t pointer_word,
                                              uint8_t update) {
    uint8_t crc = 0;
    uint16_t pointer = 0;
    if (_VekLorvexCalculateModuleCrc8(handle, image, word_count, content, content_words,
                                      pointer_word, &crc, &pointer) != VEK_SUCCESS) {
        return VEK_CHECKSUM_CALCULATION_FAILED;
    }
    if (pointer == 0) return VEK_SUCCESS;
    uint16_t stored = 0;
    if (lorvex_is_pointer_unset(pointer) ||
        _VekReadEepromWord(handle, pointer, content, content_words, &stored) != VEK_SUCCESS) {
        return VEK_EEPROM_READ_FAILED;
    }
    const uint16_t right = PutBits(stored, MODULE_CRC, crc);
    if (update != 1) return stored == right ? VEK_SUCCESS : VEK_MANAGEABILITY_CHECKSUM_FAILED;
    const VEK_STATUS status = _VekWriteEepromWord(handle, pointer, content, content_words, right);
    return status == VEK_SUCCESS ? VEK_SUCCESS : VEK_EEPROM_WRITE_FAILED;
}

VEK_STATUS _VekLorvexVerifyOrUpdateManageabilityChecksums(VEK_ADAPTER_HANDLE handle,
                                                          uint16_t* image, uint32_t word_count,
                                                          uint8_t update) {
    const AREA all = {image, word_count};
    if (handle->MacType == VEK_MAC_V344 && image != nullptr && word_count > BANK_WORDS) {
        return WalkCombinedImage(handle, all, update);
    }
    uint16_t pointer = 0;
    const VEK_STATUS status =
        _VekReadEepromWord(handle, FIRMWARE_POINTER, image, word_count, &pointer);
    if (status != VEK_SUCCESS || lorvex_is_pointer_unset(pointer)) return status;
    const uint32_t base = FirmwareBase(pointer);
    return handle->MacType <= VEK_MAC_V344 ? WalkPointers(handle, all, base, all, update)
                                           : WalkSubModules(handle, all, base, update);
}

uint32_t _VekLorvexGetManageabilityChecksumType(VEK_ADAPTER_HANDLE handle, const uint16_t* image,
                                                uint32_t word_count) {
    return CHECKSUM_TYPE;
}
