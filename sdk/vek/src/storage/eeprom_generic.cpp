#include "storage/eeprom_generic.h"

#include <algorithm>

#include "adapter.h"
#include "registers/confirmed_read.h"
#include "storage/keeping.h"
#include "vek/registers.h"

namespace {

constexpr uint32_t kMacAddressWords = 3;

constexpr BIT_FIELD WHOLE_WORD = Bits(15, 0);
constexpr BIT_FIELD HIGH_BYTE = Bits(15, 8);
constexpr BIT_FIELD LOW_BYTE = Bits(7, 0);
constexpr uint16_t NO_MODULE = 0;
constexpr uint16_t ERASED_POINTER = 0xFFFF;

// Sizes and places in words.
constexpr uint32_t LARGEST_CANDIDATE = 32768;
constexpr uint32_t SMALLEST_CANDIDATE = 128;
constexpr uint32_t SMALLEST_PROBE = 32;
constexpr uint16_t PROBE_PATTERN = 0xA5A5;
constexpr VEK_DEBUG_MASK TRACE_DETECTION = VEK_TRACE_ENTRY | VEK_TRACE_EEPROM | VEK_TRACE_INIT;

constexpr uint32_t ASF1_SMALLEST_EEPROM = 256;
constexpr uint32_t ASF1_BYTES = 367;

constexpr uint32_t ASF2_SMALLEST_EEPROM = 496;
constexpr uint32_t ASF2_POINTER_WORD = 0xF8;
constexpr uint32_t ASF2_FIXED_AREA = 256;
constexpr uint32_t ASF2_FIXED_WORDS = 145;
constexpr uint32_t ASF2_MODULE_WORDS = 92;  // the checksum follows them

constexpr uint32_t MODULES_SMALLEST_EEPROM = 511;

constexpr uint8_t CRC_POLYNOMIAL = 0x07;

// An image, or without one the adapter's EEPROM.
struct WORDS {
    VEK_ADAPTER_HANDLE Handle;
    const uint16_t* Image;
    uint32_t Count;
};

VEK_STATUS ReadWord(const WORDS& words, uint32_t word, uint16_t* value) {
    return _VekReadEepromWord(words.Handle, word, words.Image, words.Count, value);
}

uint32_t SizeOf(const WORDS& words) {
    if (words.Image != nullptr) return words.Count;
    uint32_t size = 0;
    return VekGetEepromSize(words.Handle, &size) == VEK_SUCCESS ? size : 0;
}

constexpr uint16_t SwapBytes(uint16_t word) { return static_cast<uint16_t>(word << 8 | word >> 8); }

constexpr bool PointsToModule(uint32_t pointer) {
    return pointer != NO_MODULE && pointer != ERASED_POINTER;
}

void AddByteToCrc(uint16_t byte, uint8_t* crc) {
    *crc = static_cast<uint8_t>(*crc ^ byte);
    for (uint32_t bit = 0; bit < 8; bit++) {
        *crc = static_cast<uint8_t>(*crc << 1 ^ ((*crc & 0x80) != 0 ? CRC_POLYNOMIAL : 0));
    }
}

// `byte_count` bytes from the low byte of word `first` on.
VEK_STATUS AddToCrc(const WORDS& words, uint32_t first, uint32_t byte_count, uint8_t* crc) {
    for (uint32_t byte = 0; byte < byte_count; byte += 2) {
        uint16_t value = 0;
        const VEK_STATUS status = ReadWord(words, first + byte / 2, &value);
        if (status != VEK_SUCCESS) return status;
        AddByteToCrc(GetBits(value, LOW_BYTE), crc);
        if (byte + 1 < byte_count) AddByteToCrc(GetBits(value, HIGH_BYTE), crc);
    }
    return VEK_SUCCESS;
}

VEK_STATUS AddToSwappedSum(const WORDS& words, uint32_t first, uint32_t count, uint16_t* sum) {
    for (uint32_t word = first; word < first + count; word++) {
        uint16_t value = 0;
        if (ReadWord(words, word, &value) != VEK_SUCCESS) return VEK_EEPROM_READ_FAILED;
        *sum = static_cast<uint16_t>(*sum + SwapBytes(value));
    }
    return VEK_SUCCESS;
}

constexpr VEK_STATUS AsReadFailure(VEK_STATUS status) {
    return status == VEK_SUCCESS ? VEK_SUCCESS : VEK_EEPROM_READ_FAILED;
}

// Where the EEPROM lives in the flash, the table of pointers may lie behind its end.
VEK_STATUS ReadPointerFromFlash(VEK_ADAPTER_HANDLE handle, uint32_t word, uint32_t eeprom_size,
                                uint16_t* pointer) {
    uint32_t flash_size = 0;
    (void)VekGetFlashSize(handle, &flash_size);
    if (word >= flash_size) return VEK_INVALID_PARAMETER;
    if (VekReadFlash16(handle, 2 * word, pointer) != VEK_SUCCESS) {
        return VEK_CHECKSUM_CALCULATION_FAILED;
    }
    if (*pointer >= eeprom_size) *pointer = NO_MODULE;
    return VEK_SUCCESS;
}

VEK_STATUS ReadModuleWord(const WORDS& words, uint32_t word, uint16_t* value) {
    return ReadWord(words, word, value) == VEK_SUCCESS ? VEK_SUCCESS
                                                       : VEK_CHECKSUM_CALCULATION_FAILED;
}

// What the calculation for a module has found, and where its result belongs.
struct MODULE_CHECK {
    VEK_STATUS Calculated;
    uint32_t Pointer;
    uint32_t Word;
    BIT_FIELD Field;  // the rest of the word is kept, and not compared
    uint16_t Value;
    VEK_STATUS Mismatch;
};

VEK_STATUS VerifyOrUpdateModule(VEK_ADAPTER_HANDLE handle, uint16_t* image, uint32_t word_count,
                                const MODULE_CHECK& check, uint8_t update) {
    if (check.Calculated != VEK_SUCCESS) return VEK_CHECKSUM_CALCULATION_FAILED;
    if (check.Pointer == NO_MODULE) return VEK_SUCCESS;
    uint16_t stored = 0;
    if (check.Pointer == ERASED_POINTER ||
        _VekReadEepromWord(handle, check.Word, image, word_count, &stored) != VEK_SUCCESS) {
        return VEK_EEPROM_READ_FAILED;
    }
    const uint16_t right = PutBits(stored, check.Field, check.Value);
    if (update != 1) return stored == right ? VEK_SUCCESS : check.Mismatch;
    const VEK_STATUS status = _VekWriteEepromWord(handle, check.Word, image, word_count, right);
    return status == VEK_SUCCESS ? VEK_SUCCESS : VEK_EEPROM_WRITE_FAILED;
}

// The pattern in the candidate's last word shows again at the end of every smaller size down to the
// real one. *size becomes twice the candidate when it does not show at all.
VEK_STATUS FindWrap(VEK_ADAPTER_HANDLE handle, uint32_t candidate, uint32_t* size) {
    *size = candidate;
    VEK_STATUS status = VekWriteEeprom16(handle, candidate - 1, PROBE_PATTERN);
    for (uint32_t end = candidate; end >= SMALLEST_PROBE && status == VEK_SUCCESS; end /= 2) {
        uint16_t value = 0;
        status = _VekReadConfirmedEepromWord(handle, end - 1, &value);
        if (status == VEK_SUCCESS && value != PROBE_PATTERN) {
            *size = 2 * end;
            VekDebugPrint(TRACE_DETECTION, "Size is %d word\n", *size);
            break;
        }
    }
    return status;
}

VEK_STATUS TryCandidate(VEK_ADAPTER_HANDLE handle, uint32_t candidate, uint32_t* size) {
    VekDebugPrint(TRACE_DETECTION, "Testing for a %d word EEPROM\n", candidate);
    handle->Eeprom.WordCount = candidate;  // or the family would refuse the last word
    uint16_t saved = 0;
    VEK_STATUS status = _VekReadConfirmedEepromWord(handle, candidate - 1, &saved);
    if (status != VEK_SUCCESS) return status;
    status = FindWrap(handle, candidate, size);
    VEK_STATUS restored = VekWriteEeprom16(handle, candidate - 1, saved);
    // Nobody else knows the word any more.
    if (restored != VEK_SUCCESS) restored = VekWriteEeprom16(handle, candidate - 1, saved);
    return VekFirstFailure(status, restored);
}

// *has_one: the adapter has an address, its own or the image's.
VEK_STATUS HasAddress(VEK_ADAPTER_HANDLE handle, const uint16_t* image, bool* has_one) {
    uint16_t address[kMacAddressWords];
    for (uint32_t word = 0; word < kMacAddressWords; ++word) {
        const VEK_STATUS status = _VekReadConfirmedEepromWord(handle, word, &address[word]);
        if (status != VEK_SUCCESS) return status;
    }
    *has_one = IsOwnValue(address, image, kMacAddressWords) ||
               std::equal(address, address + kMacAddressWords, image);
    return VEK_SUCCESS;
}

}  // namespace

VEK_STATUS _VekReadEepromWord(VEK_ADAPTER_HANDLE handle, uint32_t word, const uint16_t* image,
                              uint32_t word_count, uint16_t* value) {
    if (image == nullptr) return VekReadEeprom16(handle, word, value);
    if (word >= word_count) return VEK_EEPROM_INDEX_BAD;
    if (value == nullptr) return VEK_INVALID_PARAMETER;
    *value = image[word];
    return VEK_SUCCESS;
}

VEK_STATUS _VekReadConfirmedEepromWord(VEK_ADAPTER_HANDLE handle, uint32_t word, uint16_t* value) {
    return _VekReadUntilAlike(value, VEK_EEPROM_READ_FAILED, [&](uint16_t* reading) {
        return VekReadEeprom16(handle, word, reading);
    });
}

VEK_STATUS _VekWriteEepromWord(VEK_ADAPTER_HANDLE handle, uint32_t word, uint16_t* image,
                               uint32_t word_count, uint16_t value) {
    if (image == nullptr) return VekWriteEeprom16(handle, word, value);
    if (word >= word_count) return VEK_EEPROM_INDEX_BAD;
    image[word] = value;
    return VEK_SUCCESS;
}

VEK_STATUS _VekGenericDetectEepromSize(VEK_ADAPTER_HANDLE handle, uint32_t* word_count) {
    VekTraceEntry(TRACE_DETECTION);
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (word_count == nullptr) return VEK_INVALID_PARAMETER;
    const uint32_t recorded = handle->Eeprom.WordCount;
    uint32_t size = 0;
    VEK_STATUS status = VEK_SUCCESS;
    for (uint32_t candidate = LARGEST_CANDIDATE; candidate >= SMALLEST_CANDIDATE; candidate /= 2) {
        status = TryCandidate(handle, candidate, &size);
        if (status != VEK_SUCCESS || size <= candidate) break;
    }
    handle->Eeprom.WordCount = status == VEK_SUCCESS ? size : recorded;
    *word_count = status == VEK_SUCCESS ? size : 0;
    return status;
}

void _VekAddWordToCrc8(uint16_t word, uint8_t* crc) {
    AddByteToCrc(GetBits(word, LOW_BYTE), crc);
    AddByteToCrc(GetBits(word, HIGH_BYTE), crc);
}

VEK_STATUS _VekCalculateAsf1Crc(VEK_ADAPTER_HANDLE handle, const uint16_t* image,
                                uint32_t word_count, uint32_t start_byte, uint8_t* crc) {
    const WORDS words = {handle, image, word_count};
    if (SizeOf(words) < ASF1_SMALLEST_EEPROM || crc == nullptr) return VEK_INVALID_PARAMETER;
    *crc = 0;
    return AsReadFailure(AddToCrc(words, start_byte / 2, ASF1_BYTES, crc));
}

VEK_STATUS _VekVerifyOrUpdateAsf1Crc(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                     uint32_t word_count, uint32_t check_word, uint32_t start_byte,
                                     uint8_t update) {
    uint16_t stored = 0;
    VEK_STATUS status = _VekReadEepromWord(handle, check_word, image, word_count, &stored);
    if (status != VEK_SUCCESS) return status;
    uint8_t crc = 0;
    status = _VekCalculateAsf1Crc(handle, image, word_count, start_byte, &crc);
    if (status != VEK_SUCCESS) return status;
    const uint16_t right = PutBits(stored, HIGH_BYTE, crc);
    if (update == 1) return _VekWriteEepromWord(handle, check_word, image, word_count, right);
    return stored == right ? VEK_SUCCESS : VEK_ASF1_CRC_BAD;
}

VEK_STATUS _VekCalculateAsf2Checksum(VEK_ADAPTER_HANDLE handle, const uint16_t* image,
                                     uint32_t word_count, uint16_t pointer, uint16_t* checksum) {
    const WORDS words = {handle, image, word_count};
    if (SizeOf(words) < ASF2_SMALLEST_EEPROM || checksum == nullptr) return VEK_INVALID_PARAMETER;
    uint16_t sum = 0;
    VEK_STATUS status = AddToSwappedSum(words, ASF2_FIXED_AREA, ASF2_FIXED_WORDS, &sum);
    if (status == VEK_SUCCESS) status = AddToSwappedSum(words, pointer, ASF2_MODULE_WORDS, &sum);
    *checksum = static_cast<uint16_t>(-sum);
    return status;
}

VEK_STATUS _VekVerifyOrUpdateAsf2Checksum(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                          uint32_t word_count, uint32_t, uint32_t, uint8_t update) {
    const WORDS words = {handle, image, word_count};
    uint16_t stored = 0;
    if (ReadWord(words, ASF2_POINTER_WORD, &stored) != VEK_SUCCESS || stored == ERASED_POINTER) {
        return VEK_EEPROM_READ_FAILED;
    }
    if (stored == NO_MODULE) return VEK_SUCCESS;
    const uint16_t pointer = SwapBytes(stored);
    const uint32_t check_word = pointer + ASF2_MODULE_WORDS;
    if (check_word >= SizeOf(words)) return VEK_EEPROM_INDEX_BAD;
    uint16_t checksum = 0;
    if (_VekCalculateAsf2Checksum(handle, image, word_count, pointer, &checksum) != VEK_SUCCESS) {
        return VEK_CHECKSUM_CALCULATION_FAILED;
    }
    const uint16_t right = SwapBytes(checksum);
    if (update == 1) return _VekWriteEepromWord(handle, check_word, image, word_count, right);
    if (ReadWord(words, check_word, &stored) != VEK_SUCCESS) return VEK_EEPROM_READ_FAILED;
    return stored == right ? VEK_SUCCESS : VEK_ASF2_CHECKSUM_BAD;
}

VEK_STATUS _VekCalculateManageabilityCrc(VEK_ADAPTER_HANDLE handle, const uint16_t* image,
                                         uint32_t word_count, uint32_t pointer_word, uint8_t* crc,
                                         uint16_t* pointer) {
    const WORDS words = {handle, image, word_count};
    const uint32_t size = SizeOf(words);
    if (size < MODULES_SMALLEST_EEPROM || crc == nullptr || pointer == nullptr) {
        return VEK_INVALID_PARAMETER;
    }
    *crc = 0;
    *pointer = NO_MODULE;
    VEK_STATUS status = image == nullptr && pointer_word >= size
                            ? ReadPointerFromFlash(handle, pointer_word, size, pointer)
                            : ReadModuleWord(words, pointer_word, pointer);
    if (status != VEK_SUCCESS || !PointsToModule(*pointer)) return status;
    uint16_t header = 0;
    status = ReadModuleWord(words, *pointer, &header);
    const uint16_t length = GetBits(header, LOW_BYTE);
    if (status != VEK_SUCCESS || length == 0) return status;
    AddByteToCrc(length, crc);
    AddByteToCrc(0, crc);  // in place of the CRC itself
    return AsReadFailure(AddToCrc(words, *pointer + 1u, 2u * (length - 1), crc));
}

VEK_STATUS _VekVerifyOrUpdateManageabilityCrc(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                              uint32_t word_count, uint32_t pointer_word,
                                              uint8_t update) {
    uint8_t crc = 0;
    uint16_t pointer = 0;
    const VEK_STATUS status =
        _VekCalculateManageabilityCrc(handle, image, word_count, pointer_word, &crc, &pointer);
    const MODULE_CHECK check = {.Calculated = status,
                                .Pointer = pointer,
                                .Word = pointer,
                                .Field = HIGH_BYTE,
                                .Value = crc,
                                .Mismatch = VEK_MANAGEABILITY_CHECKSUM_FAILED};
    return VerifyOrUpdateModule(handle, image, word_count, check, update);
}

VEK_STATUS _VekCalculateManageabilityCrc2(VEK_ADAPTER_HANDLE handle, const uint16_t* image,
                                          uint32_t word_count, uint32_t pointer_word, uint8_t* crc,
                                          uint16_t* pointer) {
    const WORDS words = {handle, image, word_count};
    if (SizeOf(words) < MODULES_SMALLEST_EEPROM || crc == nullptr || pointer == nullptr) {
        return VEK_INVALID_PARAMETER;
    }
    *crc = 0;
    *pointer = NO_MODULE;
    VEK_STATUS status = ReadModuleWord(words, pointer_word, pointer);
    if (status != VEK_SUCCESS || !PointsToModule(*pointer)) return status;
    uint16_t length = 0;
    status = ReadModuleWord(words, *pointer, &length);
    if (status != VEK_SUCCESS) return status;
    return AsReadFailure(AddToCrc(words, *pointer + 2u, 2u * length, crc));
}

VEK_STATUS _VekVerifyOrUpdateManageabilityCrc2(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                               uint32_t word_count, uint32_t pointer_word,
                                               uint8_t update) {
    uint8_t crc = 0;
    uint16_t pointer = 0;
    const VEK_STATUS status =
        _VekCalculateManageabilityCrc2(handle, image, word_count, pointer_word, &crc, &pointer);
    const MODULE_CHECK check = {.Calculated = status,
                                .Pointer = pointer,
                                .Word = pointer + 1u,
                                .Field = WHOLE_WORD,
                                .Value = crc,
                                .Mismatch = VEK_MANAGEABILITY_CHECKSUM_FAILED};
    return VerifyOrUpdateModule(handle, image, word_count, check, update);
}

VEK_STATUS _VekCalculateFirmwareModuleCrc(VEK_ADAPTER_HANDLE handle, const uint16_t* image,
                                          uint32_t word_count, uint32_t start_word, uint8_t* crc,
                                          uint32_t* check_word) {
    const WORDS words = {handle, image, word_count};
    if (start_word > SizeOf(words) || crc == nullptr || check_word == nullptr) {
        return VEK_INVALID_PARAMETER;
    }
    *crc = 0;
    *check_word = 0;
    uint16_t length = 0;
    if (ReadWord(words, start_word, &length) != VEK_SUCCESS) return VEK_EEPROM_READ_FAILED;
    *check_word = start_word + length;
    return AddToCrc(words, start_word, 2u * length, crc);
}

VEK_STATUS _VekVerifyOrUpdateFirmwareModuleCrc(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                               uint32_t word_count, uint32_t start_word,
                                               uint8_t update) {
    uint8_t crc = 0;
    uint32_t word = 0;
    const VEK_STATUS status =
        _VekCalculateFirmwareModuleCrc(handle, image, word_count, start_word, &crc, &word);
    const MODULE_CHECK check = {.Calculated = status,
                                .Pointer = word,
                                .Word = word,
                                .Field = WHOLE_WORD,
                                .Value = PutBits(uint16_t{0}, HIGH_BYTE, crc),
                                .Mismatch = VEK_FIRMWARE_CHECKSUM_CALCULATION_FAILED};
    return VerifyOrUpdateModule(handle, image, word_count, check, update);
}

VEK_STATUS _VekGenericWriteEepromImageToBuffer(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                               uint32_t word_count, uint8_t overwrite_mac,
                                               uint16_t* buffer, uint32_t buffer_word_count) {
    if (handle == nullptr) return VEK_INVALID_PARAMETER;
    if (image == nullptr || buffer == nullptr) return VEK_EEPROM_IMAGE_BAD;
    const uint32_t count = std::min(word_count, buffer_word_count);
    (void)VekUpdateEepromSizeWord(handle, image, count, nullptr);  // not every family has one
    for (uint32_t word = overwrite_mac != 0 ? 0 : kMacAddressWords; word < count; ++word) {
        buffer[word] = image[word];
    }
    return VEK_SUCCESS;
}

VEK_STATUS _VekWriteEepromImageByWords(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                       uint32_t word_count, uint8_t overwrite_mac,
                                       const uint16_t* current) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (image == nullptr) return VEK_EEPROM_IMAGE_BAD;
    uint32_t size = 0;
    VEK_STATUS status = VekGetEepromSize(handle, &size);
    if (status != VEK_SUCCESS) return status;
    const uint32_t end = std::min(word_count, size);
    bool keeps_address = overwrite_mac == 0;
    if (keeps_address && end > kMacAddressWords) {
        status = HasAddress(handle, image, &keeps_address);
        if (status != VEK_SUCCESS) return status;
    }
    for (uint32_t word = keeps_address ? kMacAddressWords : 0; word < end; ++word) {
        if (current != nullptr && current[word] == image[word]) continue;
        status = VekFirstFailure(status,
                                 CallSlot(handle->Table.WriteEeprom16, handle, word, image[word]));
    }
    if (status != VEK_SUCCESS) return status;
    status = VekUpdateManageabilityChecksums(handle, nullptr, 0);
    // They are calculated from words that may have been misread.
    if (status == VEK_SUCCESS) status = VekVerifyManageabilityChecksums(handle, nullptr, 0);
    const bool has_none = status == VEK_NOT_IMPLEMENTED || status == VEK_EEPROM_INDEX_BAD;
    return status == VEK_SUCCESS || has_none ? VekUpdateEepromChecksum(handle) : status;
}
