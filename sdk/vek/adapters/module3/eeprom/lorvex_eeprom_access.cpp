#include "module3/eeprom/lorvex_eeprom_access.h"

#include <bit>

#include "adapter.h"
#include "module3/hardware/common/lorvex_eeprom.h"
#include "module3/hardware/lorvex_api.h"
#include "module3/lorvex_adapter.h"
#include "storage/eeprom_generic.h"
#include "vek/registers.h"

namespace {

constexpr uint32_t SIZE_WORD = 0;
constexpr BIT_FIELD SIZE_CODE = Bits(11, 8);  // SMALLEST_EEPROM << this
constexpr uint32_t SMALLEST_EEPROM = 64;

constexpr uint16_t NARROW_ADDRESS = 8;
constexpr uint16_t WIDE_ADDRESS = 16;
constexpr uint16_t WORDS_OF_NARROW_PART = 256;
constexpr uint16_t WORDS_OF_WIDE_PART = 0x8000;

constexpr lorvex_status kHarmlessForBufferWrite{-37};
constexpr uint16_t kTrialValue = 0xA5A5;
constexpr uint32_t kSemaphoreDelayMs = 10;

constexpr VEK_DEBUG_MASK TRACE_ENTRY = VEK_TRACE_ENTRY | VEK_TRACE_EEPROM;
constexpr VEK_DEBUG_MASK TRACE_DETECTION = VEK_TRACE_EEPROM | VEK_TRACE_INIT;

constexpr VEK_STATUS Translate(lorvex_status status, VEK_STATUS failure) {
    return status == LORVEX_SUCCESS ? VEK_SUCCESS : failure;
}

constexpr VEK_STATUS TranslateForBuffer(lorvex_status status, VEK_STATUS failure) {
    return status == LORVEX_NOT_IMPLEMENTED ? VEK_NOT_IMPLEMENTED : Translate(status, failure);
}

VEK_STATUS CheckWord(VEK_ADAPTER_HANDLE handle, uint32_t word) {
    uint32_t size = 0;
    const VEK_STATUS status = VekGetEepromSize(handle, &size);
    if (status != VEK_SUCCESS) return status;
    return word < size ? VEK_SUCCESS : VEK_EEPROM_INDEX_BAD;
}

bool IsRunInside(VEK_ADAPTER_HANDLE handle, uint32_t word, uint32_t count, const uint16_t* buffer) {
    uint32_t size = 0;
    (void)VekGetEepromSize(handle, &size);
    return count != 0 && buffer != nullptr && uint64_t{word} + count <= size;
}

bool IsSerialEeprom(VEK_ADAPTER_HANDLE handle) {
    return VekGetEepromInfoStructure(handle)->Kind == VEK_EEPROM_KIND_SERIAL;
}

lorvex_status TestChecksum(lorvex_hw* hw) {
    VekDebugPrint(TRACE_DETECTION, "Verifying EEPROM checksum\n");
    const lorvex_status status = lorvex_validate_eeprom_checksum(hw, nullptr);
    VekDebugPrint(TRACE_DETECTION, "Checksum is %s\n",
                  status == LORVEX_SUCCESS ? "Correct" : "Incorrect");
    return status;
}

bool TryMode(VEK_ADAPTER_HANDLE handle, uint16_t address_bits) {
    _VekLorvexSetEepromMode(handle, address_bits);
    if (!_VekLorvexDoesEepromAccessWork(handle)) return false;
    VekDebugPrint(TRACE_DETECTION, "Manually detected working %d bit addressing mode.\n",
                  address_bits);
    return true;
}

// A trial with the wrong width damages words, so the one that the controller reports comes first.
uint16_t LikelyWidth(lorvex_hw* hw) {
    lorvex_eeprom_info& eeprom = hw->eeprom;
    const lorvex_eeprom_info before = eeprom;
    eeprom.type = LORVEX_EEPROM_UNKNOWN;
    (void)lorvex_init_eeprom_params(hw);
    const uint16_t width = eeprom.type == LORVEX_EEPROM_SPI ? eeprom.address_bits : WIDE_ADDRESS;
    eeprom = before;
    return width;
}

VEK_STATUS FindWidthAndSize(VEK_ADAPTER_HANDLE handle) {
    lorvex_eeprom_info& eeprom = _VekLorvexHw(handle)->eeprom;
    eeprom.semaphore_delay = 0;
    eeprom.word_size = WORDS_OF_WIDE_PART;
    _VekLorvexDetermineEepromType(handle);
    if (!handle->Eeprom.TypeProbed) {
        return VekTraceFailure(VEK_EEPROM_IMAGE_BAD, TRACE_DETECTION, "Unable to detect EEPROM\n");
    }
    eeprom.word_size = WORDS_OF_WIDE_PART;  // the search starts there, also on a narrow part
    uint32_t size = 0;
    const VEK_STATUS status = _VekGenericDetectEepromSize(handle, &size);
    eeprom.word_size = static_cast<uint16_t>(size);
    eeprom.semaphore_delay = kSemaphoreDelayMs;
    return status;
}

VEK_STATUS DetectSerialEeprom(VEK_ADAPTER_HANDLE handle) {
    const VEK_STATUS status = FindWidthAndSize(handle);
    if (status == VEK_SUCCESS) return status;
    // With the settings of the last trial, words would go to wrong places. The next access starts
    // anew.
    _VekLorvexHw(handle)->eeprom.type = LORVEX_EEPROM_UNKNOWN;
    handle->Eeprom.TypeProbed = 0;
    return status;
}

}  // namespace

VEK_STATUS _VekLorvexGetEepromSize(VEK_ADAPTER_HANDLE handle, uint32_t* word_count) {
    if (word_count == nullptr) return VEK_INVALID_PARAMETER;
    *word_count = 0;
    if ((handle->InitFlags & VEK_INIT_SHADOW_RAM) == 0) return VEK_SUCCESS;
    if (!handle->Eeprom.TypeProbed) {
        _VekLorvexFillEepromInfo(handle);
        const uint32_t type = _VekLorvexHw(handle)->eeprom.type;
        if (type == LORVEX_EEPROM_UNKNOWN || type == LORVEX_EEPROM_NONE) {
            (void)_VekLorvexSetSharedCodeEepromSettings(handle);
        }
    }
    *word_count = handle->Eeprom.WordCount;
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexReadEeprom16(VEK_ADAPTER_HANDLE handle, uint32_t word, uint16_t* value) {
    const VEK_STATUS status = CheckWord(handle, word);
    if (status != VEK_SUCCESS) return status;
    return Translate(lorvex_read_eeprom(_VekLorvexHw(handle), word, value), VEK_EEPROM_READ_FAILED);
}

VEK_STATUS _VekLorvexWriteEeprom16(VEK_ADAPTER_HANDLE handle, uint32_t word, uint16_t value) {
    const VEK_STATUS status = CheckWord(handle, word);
    if (status != VEK_SUCCESS) return status;
    return Translate(lorvex_write_eeprom(_VekLorvexHw(handle), word, value),
                     VEK_EEPROM_WRITE_FAILED);
}

VEK_STATUS _VekLorvexReadEepromBuffer16(VEK_ADAPTER_HANDLE handle, uint32_t word,
                                        uint32_t word_count, uint16_t* buffer) {
    if (!IsRunInside(handle, word, word_count, buffer)) return VEK_INVALID_PARAMETER;
    return TranslateForBuffer(
        lorvex_read_eeprom_buffer(_VekLorvexHw(handle), word, word_count, buffer),
        VEK_EEPROM_READ_FAILED);
}

VEK_STATUS _VekLorvexWriteEepromBuffer16(VEK_ADAPTER_HANDLE handle, uint32_t word,
                                         uint32_t word_count, const uint16_t* buffer) {
    if (!IsRunInside(handle, word, word_count, buffer)) return VEK_INVALID_PARAMETER;
    const lorvex_status status =
        lorvex_write_eeprom_buffer(_VekLorvexHw(handle), word, word_count, buffer);
    if (status == kHarmlessForBufferWrite) return VEK_SUCCESS;
    return TranslateForBuffer(status, VEK_EEPROM_WRITE_FAILED);
}

uint16_t _VekLorvexEepromWordOrZero(VEK_ADAPTER_HANDLE handle, uint32_t word) {
    uint16_t value = 0;
    if (word > UINT16_MAX) return 0;
    return lorvex_read_eeprom(_VekLorvexHw(handle), word, &value) == LORVEX_SUCCESS ? value : 0;
}

VEK_STATUS _VekLorvexReadEepromIfPresent(VEK_ADAPTER_HANDLE handle, uint32_t word,
                                         uint16_t* value) {
    uint16_t found = 0;
    const VEK_STATUS status = VekReadEeprom16(handle, word, &found);
    if (status == VEK_SUCCESS) *value = found;
    return status == VEK_EEPROM_INDEX_BAD ? VEK_SUCCESS : status;
}

VEK_STATUS _VekLorvexWriteUnlessStored(VEK_ADAPTER_HANDLE handle, uint32_t word, uint16_t value) {
    uint16_t stored = 0;
    const VEK_STATUS status = VekReadEeprom16(handle, word, &stored);
    return status != VEK_SUCCESS || stored == value ? status
                                                    : VekWriteEeprom16(handle, word, value);
}

VEK_STATUS _VekLorvexUpdateEepromChecksum(VEK_ADAPTER_HANDLE handle) {
    VekDebugPrint(TRACE_ENTRY, "Entering %s to update checksum in EEPROM\n", __func__);
    return Translate(lorvex_update_eeprom_checksum(_VekLorvexHw(handle)), VEK_EEPROM_WRITE_FAILED);
}

VEK_STATUS _VekLorvexVerifyEepromChecksum(VEK_ADAPTER_HANDLE handle) {
    return _VekLorvexIsEepromChecksumValid(handle) ? VEK_SUCCESS : VEK_EEPROM_READ_FAILED;
}

VEK_STATUS _VekLorvexCalculateEepromChecksum(VEK_ADAPTER_HANDLE handle, uint16_t* checksum) {
    return Translate(lorvex_validate_eeprom_checksum(_VekLorvexHw(handle), checksum),
                     VEK_EEPROM_IMAGE_BAD);
}

bool _VekLorvexIsEepromChecksumValid(VEK_ADAPTER_HANDLE handle) {
    return lorvex_validate_eeprom_checksum(_VekLorvexHw(handle), nullptr) == LORVEX_SUCCESS;
}

VEK_STATUS _VekLorvexComputeEepromSizeWord(VEK_ADAPTER_HANDLE handle, uint16_t* size_word,
                                           const uint16_t* image, uint32_t word_count) {
    if (size_word == nullptr) return VEK_INVALID_PARAMETER;
    uint32_t size = 0;
    VEK_STATUS status = VekGetEepromSize(handle, &size);
    if (status != VEK_SUCCESS) return status;
    uint16_t word = 0;
    status =
        _VekReadEepromWord(handle, SIZE_WORD, word_count != 0 ? image : nullptr, word_count, &word);
    if (status != VEK_SUCCESS) return status;
    if (size < SMALLEST_EEPROM) return VEK_EEPROM_SIZE_INCORRECT;
    *size_word = PutBits(word, SIZE_CODE, std::bit_width(size / SMALLEST_EEPROM) - 1);
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexCalculateEepromSizeWord(VEK_ADAPTER_HANDLE handle, uint16_t* size_word) {
    return _VekLorvexComputeEepromSizeWord(handle, size_word, nullptr, 0);
}

VEK_STATUS _VekLorvexUpdateEepromSizeWord(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                          uint32_t word_count, uint8_t* changed) {
    if (!IsSerialEeprom(handle)) return VEK_SUCCESS;
    VekDebugPrint(TRACE_ENTRY, "Entering %s to update the EEPROM size in the EEPROM\n", __func__);
    if (changed != nullptr) *changed = 0;
    if (word_count == 0) image = nullptr;
    uint16_t right = 0;
    uint16_t stored = 0;
    VEK_STATUS status = _VekLorvexComputeEepromSizeWord(handle, &right, image, word_count);
    if (status != VEK_SUCCESS) return status;
    status = _VekReadEepromWord(handle, SIZE_WORD, image, word_count, &stored);
    if (status != VEK_SUCCESS || stored == right) return status;
    status = _VekWriteEepromWord(handle, SIZE_WORD, image, word_count, right);
    if (changed != nullptr) *changed = status == VEK_SUCCESS;
    return status;
}

VEK_STATUS _VekLorvexVerifyEepromSizeWord(VEK_ADAPTER_HANDLE handle) {
    if (!IsSerialEeprom(handle)) return VEK_SUCCESS;
    VekDebugPrint(TRACE_ENTRY,
                  "Entering %s to verify the EEPROM size is set correctly in the EEPROM\n",
                  __func__);
    uint16_t right = 0;
    uint16_t stored = 0;
    VEK_STATUS status = VekCalculateEepromSizeWord(handle, &right);
    if (status == VEK_SUCCESS) status = VekReadEeprom16(handle, SIZE_WORD, &stored);
    if (status != VEK_SUCCESS) return status;
    return stored == right ? VEK_SUCCESS : VEK_EEPROM_SIZE_INCORRECT;
}

void _VekLorvexFillEepromInfo(VEK_ADAPTER_HANDLE handle) {
    VekTraceEntry();
    const lorvex_eeprom_info& eeprom = _VekLorvexHw(handle)->eeprom;
    VEK_EEPROM_INFO& info = handle->Eeprom;
    if (eeprom.type != LORVEX_EEPROM_FLASH) info.AddressBits = eeprom.address_bits;
    if (eeprom.type != LORVEX_EEPROM_SPI && eeprom.type != LORVEX_EEPROM_FLASH) {
        info.Kind = VEK_EEPROM_KIND_NONE;
        info.Present[0] = 0;
        info.WordCount = 0;
        return;
    }
    info.Kind =
        eeprom.type == LORVEX_EEPROM_SPI ? VEK_EEPROM_KIND_SERIAL : VEK_EEPROM_KIND_SHADOW_RAM;
    info.Present[0] = info.Present[1] = 1;
    info.WordCount = eeprom.word_size;
}

VEK_STATUS _VekLorvexSetSharedCodeEepromSettings(VEK_ADAPTER_HANDLE handle) {
    VekDebugPrint(TRACE_DETECTION, "Setting shared code EEPROM settings..\n");
    lorvex_hw* hw = _VekLorvexHw(handle);
    (void)lorvex_init_eeprom_params(hw);
    hw->eeprom.semaphore_delay = 0;
    if (hw->eeprom.type == LORVEX_EEPROM_NONE) {
        VekDebugPrint(
            TRACE_DETECTION,
            "Manually detecting EEPROM settings because EEPROM image and EEC is invalid\n");
        return _VekLorvexManuallyDetectEeprom(handle);
    }

    VekDebugPrint(TRACE_DETECTION,
                  "Shared code settings seem to work - bypassing manual EEPROM detection.\n");
    _VekLorvexFillEepromInfo(handle);
    VekDebugPrint(TRACE_DETECTION, "Validating EEPROM settings work\n");
    if (_VekLorvexAreStoredSettingsWorkable(handle)) {
        hw->eeprom.semaphore_delay = kSemaphoreDelayMs;
        return VEK_SUCCESS;
    }
    if (handle->MacType >= VEK_MAC_V344) return VEK_SUCCESS;
    VekDebugPrint(TRACE_DETECTION,
                  "Manually detecting EEPROM settings because EEPROM image validation failed.\n");
    return _VekLorvexManuallyDetectEeprom(handle);
}

bool _VekLorvexAreStoredSettingsWorkable(VEK_ADAPTER_HANDLE handle) {
    _VekLorvexFillEepromInfo(handle);
    VEK_EEPROM_INFO& info = handle->Eeprom;
    if (handle->MacType > VEK_MAC_V344 && info.Kind == VEK_EEPROM_KIND_SHADOW_RAM) return true;
    lorvex_hw* hw = _VekLorvexHw(handle);
    // One disturbed reading must not change the width.
    if (TestChecksum(hw) == LORVEX_SUCCESS) return true;
    const lorvex_status status = TestChecksum(hw);
    if (status == LORVEX_SUCCESS) return true;
    // A part that the controller reports is read through the word register, whatever the width.
    // After a read that merely failed the wrong width would pass, and every write go astray.
    if (status == LORVEX_FAIL_CHECKSUM || hw->eeprom.type != LORVEX_EEPROM_SPI) {
        info.AddressBits = info.AddressBits == NARROW_ADDRESS ? WIDE_ADDRESS : NARROW_ADDRESS;
        hw->eeprom.address_bits = info.AddressBits;
    }
    return TestChecksum(hw) == LORVEX_SUCCESS;
}

void _VekLorvexSetEepromMode(VEK_ADAPTER_HANDLE handle, uint16_t address_bits) {
    VekDebugPrint(TRACE_DETECTION, "Setting SPI %d bit address EEPROM\n", address_bits);
    lorvex_eeprom_info& eeprom = _VekLorvexHw(handle)->eeprom;
    eeprom.type = LORVEX_EEPROM_SPI;
    eeprom.address_bits = address_bits;
    eeprom.word_size = address_bits == WIDE_ADDRESS ? WORDS_OF_WIDE_PART : WORDS_OF_NARROW_PART;
    handle->Eeprom.Kind = VEK_EEPROM_KIND_SERIAL;
    handle->Eeprom.AddressBits = address_bits;
    handle->Eeprom.WordCount = eeprom.word_size;
}

bool _VekLorvexDoesEepromAccessWork(VEK_ADAPTER_HANDLE handle) {
    lorvex_hw* hw = _VekLorvexHw(handle);
    const uint16_t word = hw->eeprom.word_size - 1;
    uint16_t saved = 0;
    uint16_t found = 0;
    VekDebugPrint(TRACE_DETECTION, "Reading word 0x%x from EEPROM to save it off.\n", word);
    const bool can_restore = lorvex_read_eeprom(hw, word, &saved) == LORVEX_SUCCESS;
    if (can_restore) {
        VekDebugPrint(TRACE_DETECTION, "Writing 0x%x to word 0x%x in EEPROM\n", kTrialValue, word);
        (void)lorvex_write_eeprom(hw, word, kTrialValue);
        (void)lorvex_read_eeprom(hw, word, &found);
        VekDebugPrint(TRACE_DETECTION, "Read 0x%x from word 0x%x in EEPROM\n", found, word);
    }
    const bool works = found == kTrialValue;
    VekDebugPrint(TRACE_DETECTION,
                  works ? "Current settings work. EEPROM detection succeeded\n"
                        : "Current settings do not work. EEPROM detection not yet complete.\n");
    if (can_restore) (void)lorvex_write_eeprom(hw, word, saved);
    return works;
}

void _VekLorvexDetermineEepromType(VEK_ADAPTER_HANDLE handle) {
    const lorvex_eeprom_info& eeprom = _VekLorvexHw(handle)->eeprom;
    if (_VekLorvexAreStoredSettingsWorkable(handle)) {
        if (eeprom.type == LORVEX_EEPROM_NONE) _VekLorvexSetEepromMode(handle, eeprom.address_bits);
        VekDebugPrint(TRACE_DETECTION,
                      "Initial settings for EEPROM addressing works, usiing %d bit addressing.\n",
                      eeprom.address_bits);
        handle->Eeprom.TypeProbed = 1;
        return;
    }
    const uint16_t likely = LikelyWidth(_VekLorvexHw(handle));
    const uint16_t other = likely == WIDE_ADDRESS ? NARROW_ADDRESS : WIDE_ADDRESS;
    handle->Eeprom.TypeProbed = TryMode(handle, likely) || TryMode(handle, other);
    if (handle->Eeprom.TypeProbed) return;
    VekDebugPrint(
        TRACE_DETECTION | VEK_TRACE_ERROR,
        "EEPROM addressing mode manual detection not succeeded. No working addressing mode.\n");
}

VEK_STATUS _VekLorvexManuallyDetectEeprom(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    // At its first access the hardware code would otherwise replace the settings under trial.
    (void)lorvex_init_eeprom_params(_VekLorvexHw(handle));
    VEK_STATUS status = VEK_SUCCESS;
    if (_VekLorvexHw(handle)->eeprom.type == LORVEX_EEPROM_FLASH) {
        // The controller knows its shadow RAM. The trial words lie beyond it: the firmware refuses
        // them, and in the V344's word register their address runs over into the data.
        handle->Eeprom.TypeProbed = 1;
    } else {
        status = DetectSerialEeprom(handle);
    }
    _VekLorvexFillEepromInfo(handle);
    return status;
}
