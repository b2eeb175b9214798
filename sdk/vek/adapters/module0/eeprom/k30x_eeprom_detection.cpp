#include "module0/eeprom/k30x_eeprom_detection.h"

#include <algorithm>

#include "module0/eeprom/k30x_eeprom.h"
#include "module0/eeprom/k30x_storage.h"
#include "module0/flash/k30x_flash_identification.h"
#include "storage/eeprom_generic.h"
#include "vek/pci_ids.h"

namespace {

constexpr BIT_FIELD EECD_SPI_WIDTH = Bits(16, 15);
constexpr uint32_t SPI_WIDTH_8_BITS = 1;
constexpr uint32_t SPI_WIDTH_16_BITS = 2;

// Of NVM_SIZE_WORD.
constexpr BIT_FIELD SIZE_SIGNATURE = Bits(15, 14);
constexpr uint16_t SIGNATURE_VALID = 1;
constexpr BIT_FIELD SIZE_CODE = Bits(13, 10);  // 64 words << code
constexpr BIT_FIELD SIZE_PROTECTION_ENABLED = Bits(4, 4);
constexpr BIT_FIELD SIZE_HIDDEN_PART = Bits(3, 0);  // not 0: its end cannot be probed

constexpr uint32_t kLeastWords = 64;
constexpr uint32_t kMostWords = 0x8000;
constexpr uint32_t kPageWriteMs = 10;
constexpr uint16_t kTestPattern = 0xA5A5;

constexpr VEK_DEBUG_MASK TRACE_DETECTION = VEK_TRACE_INIT | VEK_TRACE_EEPROM;

VEK_STATUS CompareChecksum(VEK_ADAPTER_HANDLE handle, bool* correct) {
    uint16_t calculated = 0;
    uint16_t stored = 0;
    VEK_STATUS status = _VekK30xCalculateEepromChecksum(handle, &calculated);
    status = VekFirstFailure(status, VekReadEeprom16(handle, DOVRA_NVM_CHECKSUM, &stored));
    *correct = status == VEK_SUCCESS && calculated == stored;
    return status;
}

VEK_STATUS TestChecksum(VEK_ADAPTER_HANDLE handle, bool* correct) {
    VekDebugPrint(TRACE_DETECTION, "Verifying EEPROM checksum\n");
    const VEK_STATUS status = CompareChecksum(handle, correct);
    VekDebugPrint(TRACE_DETECTION, "Checksum is %s\n", *correct ? "Correct" : "Incorrect");
    return status;
}

void SetSpiAddressWidth(VEK_ADAPTER_HANDLE handle, uint16_t bits) {
    dovra_nvm_info& nvm = _VekK30xHw(handle)->nvm;
    handle->Eeprom.AddressBits = nvm.address_bits = bits;
    nvm.page_size = bits == 16 ? 32 : 8;
}

void _VekK30xLoadEepromSettings(VEK_ADAPTER_HANDLE handle) {
    const dovra_nvm_info& nvm = _VekK30xHw(handle)->nvm;
    VEK_EEPROM_INFO& eeprom = handle->Eeprom;
    eeprom.Kind = nvm.type == dovra_nvm_microwire        ? VEK_EEPROM_KIND_MICROWIRE
                  : nvm.type == dovra_nvm_hardware_flash ? VEK_EEPROM_KIND_SHADOW_RAM
                                                         : VEK_EEPROM_KIND_SERIAL;
    eeprom.AddressBits = nvm.address_bits;
    eeprom.PageSize = nvm.page_size;
    eeprom.WordCount = nvm.word_size;
}

bool _VekK30xAreStoredSettingsWorkable(VEK_ADAPTER_HANDLE handle) {
    VekTraceEntry(VEK_TRACE_ENTRY | VEK_TRACE_INIT);
    if (handle->MacType >= K30X_K361 && handle->MacType != K30X_QXV10 &&
        (StorageRegister(handle, DOVRA_EECD) & EECD_NVM_VALID) == 0) {
        VekDebugPrint(TRACE_DETECTION,
                      "HW does not believe EEPROM is present and valid. Flagging settings as "
                      "unworkable.\n");
        return false;
    }
    _VekK30xLoadEepromSettings(handle);
    if (handle->MacType < K30X_K301) return true;

    bool correct = false;
    VEK_STATUS status = TestChecksum(handle, &correct);
    // One disturbed reading must not change the width.
    if (!correct) status = TestChecksum(handle, &correct);
    if (correct) return true;
    // A read that failed says nothing about the width. Where the controller does the reading, the
    // wrong width would pass the second test, and then send every write to the wrong place.
    if (status == VEK_SUCCESS) SetSpiAddressWidth(handle, handle->Eeprom.AddressBits == 8 ? 16 : 8);
    (void)TestChecksum(handle, &correct);
    return correct;
}

void _VekK30xSetEepromType(VEK_ADAPTER_HANDLE handle, uint32_t kind, uint16_t address_bits) {
    dovra_nvm_info& nvm = _VekK30xHw(handle)->nvm;
    VEK_EEPROM_INFO& eeprom = handle->Eeprom;
    eeprom.Kind = kind;
    if (kind == VEK_EEPROM_KIND_MICROWIRE) {
        VekDebugPrint(TRACE_DETECTION, "Setting Microwire %d bit address EEPROM\n", address_bits);
        nvm.type = dovra_nvm_microwire;
        nvm.opcode_bits = 3;
        nvm.delay_usec = 50;
        eeprom.AddressBits = nvm.address_bits = address_bits;
        eeprom.WordCount = nvm.word_size = 1 << address_bits;
        return;
    }
    VekDebugPrint(TRACE_DETECTION, "Setting SPI %d bit address EEPROM\n", address_bits);
    nvm.type = dovra_nvm_spi;
    nvm.delay_usec = 1;
    SetSpiAddressWidth(handle, address_bits);
    _VekK30xUpdateEecdForEepromType(handle);
    if (address_bits == 16) nvm.opcode_bits = 8;
    nvm.word_size = address_bits == 16 ? 0x4000 : 256;
}

bool _VekK30xDoesEepromAccessWork(VEK_ADAPTER_HANDLE handle) {
    VekDebugPrint(
        VEK_TRACE_ENTRY | TRACE_DETECTION,
        "Entering _VekK30xDoesEepromAccessWork to test EEPROM settings by trial and error\n");
    dovra_hw* hw = _VekK30xHw(handle);
    const uint16_t word = hw->nvm.word_size - 1;
    VekDebugPrint(TRACE_DETECTION, "Reading word 0x%x from EEPROM to save it off.\n", word);
    uint16_t kept = 0;
    const bool saved = dovra_read_nvm(hw, word, 1, &kept) == DOVRA_SUCCESS;
    uint16_t pattern = kept == kTestPattern ? kTestPattern - 1 : kTestPattern;
    uint16_t found = 0;
    if (saved) {
        VekDebugPrint(TRACE_DETECTION, "Writing 0x%x to word 0x%x in EEPROM\n", pattern, word);
        (void)dovra_write_nvm(hw, word, 1, &pattern);
        (void)dovra_read_nvm(hw, word, 1, &found);
        VekDebugPrint(TRACE_DETECTION, "Read 0x%x from word 0x%x in EEPROM\n", found, word);
    }
    const bool works = found == pattern;
    VekDebugPrint(TRACE_DETECTION, "%s",
                  works ? "Current settings work. EEPROM detection succeeded\n"
                        : "Current settings do not work. EEPROM detection not yet complete.\n");
    if (saved) (void)dovra_write_nvm(hw, word, 1, &kept);
    return works;
}

bool TryType(VEK_ADAPTER_HANDLE handle, uint32_t kind, uint16_t address_bits) {
    _VekK30xSetEepromType(handle, kind, address_bits);
    return _VekK30xDoesEepromAccessWork(handle);
}

// The last candidate stays when none works.
void FindTypeByTrial(VEK_ADAPTER_HANDLE handle) {
    if (handle->MacType < K30X_K361 && (TryType(handle, VEK_EEPROM_KIND_MICROWIRE, 6) ||
                                        TryType(handle, VEK_EEPROM_KIND_MICROWIRE, 8))) {
        return;
    }
    if (!TryType(handle, VEK_EEPROM_KIND_SERIAL, 16)) TryType(handle, VEK_EEPROM_KIND_SERIAL, 8);
}

void _VekK30xDetermineEepromType(VEK_ADAPTER_HANDLE handle) {
    VekDebugPrint(
        VEK_TRACE_ENTRY | VEK_TRACE_INIT,
        "Entering _VekK30xDetermineEepromType - current EEPROM settings were not workable\n");
    if (IsK363OrK364(handle)) _VekK30xSetEepromType(handle, VEK_EEPROM_KIND_SERIAL, 16);
    if (!_VekK30xAreStoredSettingsWorkable(handle)) FindTypeByTrial(handle);
    handle->Eeprom.TypeProbed = 1;
}

bool SizeWordHolds(VEK_ADAPTER_HANDLE handle, uint16_t word) {
    if (GetBits(word, SIZE_SIGNATURE) != SIGNATURE_VALID || GetBits(word, SIZE_HIDDEN_PART) == 0) {
        return false;
    }
    const VEK_MAC_TYPE index = handle->MacType;
    if (index == K30X_K361) return true;
    return (index == K30X_K390 || index == K30X_K365 || index == K30X_K366 || index >= K30X_K330) &&
           GetBits(word, SIZE_PROTECTION_ENABLED) != 0;
}

void _VekK30xDetectSpiEepromSize(VEK_ADAPTER_HANDLE handle) {
    dovra_hw* hw = _VekK30xHw(handle);
    uint16_t word = 0;
    uint16_t again = 0;
    (void)dovra_read_nvm(hw, NVM_SIZE_WORD, 1, &word);
    (void)dovra_read_nvm(hw, NVM_SIZE_WORD, 1, &again);  // a lost access may give another word
    uint32_t size = 0;
    if (word == again && SizeWordHolds(handle, word)) {
        size = kLeastWords << GetBits(word, SIZE_CODE);
        VekDebugPrint(TRACE_DETECTION,
                      "HEPSize different than 0000, took the EEPROM size from word 0x12\n");
    } else {
        hw->nvm.word_size = kMostWords;
        (void)_VekGenericDetectEepromSize(handle, &size);
        hw->nvm.word_size = static_cast<uint16_t>(std::min(size, kMostWords));
    }
    handle->Eeprom.WordCount = std::min(size, kMostWords);
}

void DetectSerialEeprom(VEK_ADAPTER_HANDLE handle, bool force) {
    VEK_EEPROM_INFO& eeprom = handle->Eeprom;
    if (!force && _VekK30xAreStoredSettingsWorkable(handle)) {
        _VekK30xHw(handle)->nvm.write_delay_ms = kPageWriteMs;
    } else {
        _VekK30xDetermineEepromType(handle);
        if (eeprom.Kind == VEK_EEPROM_KIND_SERIAL) {
            VekDebugPrint(TRACE_DETECTION, "SPI EEPROM Detected\n");
            _VekK30xDetectSpiEepromSize(handle);
        } else {
            VekDebugPrint(TRACE_DETECTION, "Non-SPI EEPROM Detected. Skipping size detection.\n");
        }
    }
    VekDebugPrint(TRACE_DETECTION, "EepromSize: %d\n", eeprom.WordCount);
}

void _VekK30xDetectAndIdEeprom(VEK_ADAPTER_HANDLE handle, bool force) {
    VekTraceEntry(VEK_TRACE_ENTRY | VEK_TRACE_INIT);
    const K30X_EXTRA_TRACE trace(VEK_TRACE_INIT, VEK_TRACE_EEPROM | VEK_TRACE_HARDWARE_CODE);
    dovra_hw* hw = _VekK30xHw(handle);
    VEK_EEPROM_INFO& eeprom = handle->Eeprom;
    const dovra_nvm_info known_settings = hw->nvm;
    const VEK_EEPROM_INFO known = eeprom;
    _VekK30xRefreshNvmParameters(handle);
    const dovra_nvm_type type = hw->nvm.type;
    eeprom.Present[0] = type != dovra_nvm_none;
    eeprom.Present[1] = 1;  // first, or the word accesses below would begin the detection anew
    if (type == dovra_nvm_none) {
        eeprom.Kind = VEK_EEPROM_KIND_NONE;
        eeprom.WordCount = 0;
    } else if (type == dovra_nvm_hardware_flash || type == dovra_nvm_otp ||
               type == dovra_nvm_platform_flash) {
        eeprom.Kind = VEK_EEPROM_KIND_SHADOW_RAM;
        eeprom.WordCount = hw->nvm.word_size;
        (void)dovra_validate_nvm_checksum(hw);
        VekDebugPrint(TRACE_DETECTION, "Detected emulated eeprom type.\n");
    } else {
        DetectSerialEeprom(handle, force);
        if (eeprom.WordCount != 0 || known.WordCount == 0) return;
        // The part has not gone: an access got lost, or it takes no trial word.
        hw->nvm = known_settings;
        eeprom = known;
        _VekK30xUpdateEecdForEepromType(handle);
    }
}

}  // namespace

VEK_STATUS _VekK30xGetEepromSize(VEK_ADAPTER_HANDLE handle, uint32_t* word_count) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (word_count == nullptr) return VEK_INVALID_PARAMETER;
    *word_count = 0;
    if ((handle->InitFlags & VEK_INIT_SHADOW_RAM) == 0) return VEK_SUCCESS;
    if (!handle->Eeprom.Present[1]) {
        const K30X_EXTRA_TRACE trace(VEK_TRACE_EEPROM, VEK_TRACE_INIT);
        const uint16_t id = handle->Ids.DeviceId;
        if (K30xIsChipset(handle->MacType) && id != VEK_DEVICE_QXV9_B1 &&
            id != VEK_DEVICE_QXV10_B1) {
            (void)VekK30xMapAndIdFlash(handle);
        }
        _VekK30xDetectAndIdEeprom(handle, /*force=*/false);
    }
    *word_count = handle->Eeprom.WordCount;
    return VEK_SUCCESS;
}

VEK_STATUS _VekK30xManuallyDetectEeprom(VEK_ADAPTER_HANDLE handle) {
    _VekK30xDetectAndIdEeprom(handle, /*force=*/true);
    return VEK_SUCCESS;
}

uint8_t _VekK30xIsEepromPresent(VEK_ADAPTER_HANDLE handle) {
    return handle->MacType == K30X_K361 && (StorageRegister(handle, DOVRA_EECD) & EECD_NVM_VALID);
}

void _VekK30xRefreshNvmParameters(VEK_ADAPTER_HANDLE handle) {
    dovra_hw* hw = _VekK30xHw(handle);
    (void)dovra_init_nvm_params(hw);
    hw->nvm.write_delay_ms = 0;
}

void _VekK30xUpdateEecdForEepromType(VEK_ADAPTER_HANDLE handle) {
    if (!IsMacIndex(handle, K30X_K363, K30X_K390) && handle->MacType < K30X_K365) return;
    VekDebugPrint(VEK_TRACE_START, "Updating the EECD register for EEPROM type\n");
    uint32_t control = 0;
    if (ReadStorageRegister(handle, DOVRA_EECD, &control) != VEK_SUCCESS) return;
    const uint32_t width = GetBits(control, EECD_SPI_WIDTH);
    const uint16_t bits = handle->Eeprom.AddressBits;
    if (width == SPI_WIDTH_8_BITS && bits != 8) {
        control = PutBits(control, EECD_SPI_WIDTH, SPI_WIDTH_16_BITS);
    } else if (width == SPI_WIDTH_16_BITS && bits != 16) {
        control = PutBits(control, EECD_SPI_WIDTH, SPI_WIDTH_8_BITS);
    } else {
        return;
    }
    (void)VekWriteMacRegister32(handle, DOVRA_EECD, control);
}
