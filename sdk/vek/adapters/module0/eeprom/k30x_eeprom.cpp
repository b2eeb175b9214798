#include "module0/eeprom/k30x_eeprom.h"

#include <algorithm>

#include "module0/eeprom/k30x_storage.h"
#include "storage/eeprom_generic.h"

namespace {

constexpr uint32_t EECD_CLEAR_ERRORS = 0x0004'0000;  // K475 and K476

// A chipset's mark that the checksum counts.
constexpr uint32_t EARLY_VALID_WORD = 0x19;
constexpr BIT_FIELD EARLY_VALID_MARK = Bits(6, 6);
constexpr uint32_t LATE_VALID_WORD = 0x03;
constexpr BIT_FIELD LATE_VALID_MARK = Bits(0, 0);

constexpr BIT_FIELD FLASH_LOADS_OPCODES = Bits(7, 7);  // of NVM_FLASH_WORD
constexpr uint32_t K364_DETECTION_WORD = 0x15;
constexpr BIT_FIELD DETECTION_BY_HARDWARE = Bits(7, 7);

constexpr uint32_t kAfterWordUs = 100;
constexpr uint32_t kReloadMs = 100;
constexpr uint32_t kEerdReads = 10'000;
constexpr uint32_t kEerdPauseUs = 5;

VEK_STATUS ReadWord(VEK_ADAPTER_HANDLE handle, uint32_t word, uint16_t* value) {
    const uint32_t size = EepromWordCount(handle);
    if (value == nullptr) return VEK_INVALID_PARAMETER;
    if (word >= size) return VEK_EEPROM_INDEX_BAD;
    return static_cast<VEK_STATUS>(dovra_read_nvm(_VekK30xHw(handle), word, 1, value));
}

// A word that cannot be read is left alone.
VEK_STATUS FixField(VEK_ADAPTER_HANDLE handle, uint32_t word, BIT_FIELD field, uint16_t bits,
                    const char* trace = "") {
    uint16_t value = 0;
    VEK_STATUS status = _VekReadConfirmedEepromWord(handle, word, &value);
    if (status != VEK_SUCCESS || GetBits(value, field) == bits) return status;
    status = VekWriteEeprom16(handle, word, PutBits(value, field, bits));
    VekDebugPrint(VEK_TRACE_EEPROM, "%s", trace);
    return status;
}

VEK_STATUS FixFlashWordsOfK364(VEK_ADAPTER_HANDLE handle) {
    VekDebugPrint(VEK_TRACE_EEPROM, "Checking and updating K364 flash OpCodes\n");
    VEK_FLASH_INFO flash = {};
    (void)VekGetFlashInformation(handle, &flash);
    if (VekGetEepromInfoStructure(handle)->Kind != VEK_EEPROM_KIND_SHADOW_RAM) return VEK_SUCCESS;
    VEK_STATUS status = VEK_SUCCESS;
    // Without a known part, or for one that has only blocks, the opcode would become 0, with which
    // no commit erases any more.
    if (flash.PartApplied && flash.SmallSectorEraseOpcode != 0) {
        status =
            FixField(handle, NVM_SECTOR_ERASE_WORD, NVM_ERASE_OPCODE, flash.SmallSectorEraseOpcode,
                     "  Fixing word 11h, was incorrect sector erase opcode.\n");
    }
    const uint32_t sector = flash.PartApplied ? flash.SmallSectorSize : 0;
    if (status == VEK_SUCCESS && (sector == FLASH_SMALL_SECTOR || sector == FLASH_LARGE_SECTOR)) {
        status =
            FixField(handle, NVM_FLASH_WORD, NVM_FLASH_LARGE_SECTORS, sector == FLASH_LARGE_SECTOR,
                     "  Fixing word 12h, was incorrect sector erase size.\n");
    }
    if (status == VEK_SUCCESS) {
        status = FixField(handle, NVM_FLASH_WORD, FLASH_LOADS_OPCODES, 1,
                          "  Fixing word 12h, setting FLOP loaded from NVM.\n");
    }
    if (status != VEK_SUCCESS) return status;
    return FixField(handle, K364_DETECTION_WORD, DETECTION_BY_HARDWARE, 0,
                    "  Fixing word 15h, disabling HW NVM ID.\n");
}

// What the words beside the checksum have to say before it is sealed.
VEK_STATUS PrepareForChecksum(VEK_ADAPTER_HANDLE handle) {
    if (IsMacIndex(handle, K30X_QXV8, K30X_ZWB2)) {
        return FixField(handle, EARLY_VALID_WORD, EARLY_VALID_MARK, 1);
    }
    if (K30xIsChipset(handle->MacType)) {
        return FixField(handle, LATE_VALID_WORD, LATE_VALID_MARK, 1);
    }
    return handle->MacType == K30X_K364 ? FixFlashWordsOfK364(handle) : VEK_SUCCESS;
}

}  // namespace

VEK_STATUS _VekK30xReadEeprom16(VEK_ADAPTER_HANDLE handle, uint32_t word, uint16_t* value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (IsMacIndex(handle, K30X_K475, K30X_K476)) {
        (void)ChangeStorageRegister(handle, DOVRA_EECD, 0, EECD_CLEAR_ERRORS);
    }
    const VEK_STATUS status = ReadWord(handle, word, value);
    VekDelayMicroseconds(kAfterWordUs);
    return status;
}

VEK_STATUS _VekK30xReadEepromBuffer16(VEK_ADAPTER_HANDLE handle, uint32_t word, uint32_t word_count,
                                      uint16_t* buffer) {
    if (buffer == nullptr) return VEK_INVALID_PARAMETER;
    const uint32_t size = EepromWordCount(handle);
    if (word >= size) return VEK_INVALID_PARAMETER;
    VEK_STATUS status = VEK_SUCCESS;
    for (uint32_t i = 0; i < std::min(word_count, size - word) && status == VEK_SUCCESS; ++i) {
        status = _VekK30xReadEeprom16(handle, word + i, &buffer[i]);
    }
    return status;
}

VEK_STATUS _VekK30xReadConfirmedWords(VEK_ADAPTER_HANDLE handle, uint32_t word, uint32_t word_count,
                                      uint16_t* words) {
    VEK_STATUS status = VEK_SUCCESS;
    for (uint32_t i = 0; i < word_count && status == VEK_SUCCESS; ++i) {
        status = _VekReadConfirmedEepromWord(handle, word + i, &words[i]);
    }
    return status;
}

VEK_STATUS _VekK30xWriteEeprom16(VEK_ADAPTER_HANDLE handle, uint32_t word, uint16_t value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (handle->MacType == K30X_K475) {
        (void)ChangeStorageRegister(handle, DOVRA_EECD, 0, EECD_CLEAR_ERRORS);
    }
    if (word >= EepromWordCount(handle)) return VEK_EEPROM_INDEX_BAD;
    dovra_hw* hw = _VekK30xHw(handle);
    if (hw->nvm.type == dovra_nvm_otp) return VEK_EEPROM_WRITE_FAILED;
    const dovra_status written = dovra_write_nvm(hw, word, 1, &value);  // may correct the value
    uint16_t found = 0;
    const dovra_status read = dovra_read_nvm(hw, word, 1, &found);
    VekDelayMicroseconds(kAfterWordUs);
    const bool holds = read == DOVRA_SUCCESS && found == value;
    return written == DOVRA_SUCCESS && holds ? VEK_SUCCESS : VEK_EEPROM_WRITE_FAILED;
}

VEK_STATUS _VekK30xCalculateEepromChecksum(VEK_ADAPTER_HANDLE handle, uint16_t* checksum) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (checksum == nullptr) return VEK_INVALID_PARAMETER;
    uint16_t rest = DOVRA_NVM_SUM;
    for (uint32_t word = 0; word < DOVRA_NVM_CHECKSUM; ++word) {
        uint16_t value = 0;
        const VEK_STATUS status = VekReadEeprom16(handle, word, &value);
        if (status != VEK_SUCCESS) return status;
        rest -= value;
    }
    *checksum = rest;
    return VEK_SUCCESS;
}

VEK_STATUS _VekK30xVerifyEepromChecksum(VEK_ADAPTER_HANDLE handle) {
    if (EepromWordCount(handle) == 0) return VEK_NO_EEPROM;
    const dovra_status status = dovra_validate_nvm_checksum(_VekK30xHw(handle));
    return status == DOVRA_SUCCESS ? VEK_SUCCESS : VEK_EEPROM_READ_FAILED;
}

VEK_STATUS _VekK30xUpdateEepromChecksum(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (EepromWordCount(handle) == 0) return VEK_NO_EEPROM;
    const VEK_STATUS status = PrepareForChecksum(handle);
    if (status != VEK_SUCCESS) return status;
    dovra_hw* hw = _VekK30xHw(handle);
    const dovra_status updated = dovra_update_nvm_checksum(hw);
    uint16_t unused = 0;
    (void)dovra_read_nvm(hw, 0, 1, &unused);  // waits until the part has finished
    return updated == DOVRA_SUCCESS ? VEK_SUCCESS : VEK_EEPROM_WRITE_FAILED;
}

VEK_STATUS _VekK30xReloadEeprom(VEK_ADAPTER_HANDLE handle) {
    (void)ChangeStorageRegister(handle, DOVRA_CTRL_EXT, 0, DOVRA_CTRL_EXT_RELOAD_NVM);
    VekDelayMilliseconds(kReloadMs);
    return VEK_SUCCESS;
}

bool _VekK30xWaitEerdDone(VEK_ADAPTER_HANDLE handle) {
    return VekPoll(POLL_ORDER::READ_THEN_PAUSE, kEerdReads, kEerdPauseUs,
                   [&] { return StorageRegister(handle, DOVRA_EERD) & DOVRA_EERW_DONE; });
}

uint16_t _VekK30xReadEepromWordEerd(VEK_ADAPTER_HANDLE handle, uint32_t word, bool* done) {
    (void)VekWriteMacRegister32(handle, DOVRA_EERD,
                                word << DOVRA_EERW_ADDRESS_SHIFT | DOVRA_EERW_START);
    *done = _VekK30xWaitEerdDone(handle);
    return static_cast<uint16_t>(GetBits(StorageRegister(handle, DOVRA_EERD), DOVRA_EERW_DATA));
}

VEK_STATUS _VekK30xReadEeprom16Eerd(VEK_ADAPTER_HANDLE handle, uint32_t word, uint16_t* value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    const uint32_t size = EepromWordCount(handle);
    if (value == nullptr) return VEK_INVALID_PARAMETER;
    if (word >= size) return VEK_EEPROM_INDEX_BAD;
    bool done = false;
    *value = _VekK30xReadEepromWordEerd(handle, word, &done);
    return done ? VEK_SUCCESS : VEK_TIMEOUT;
}
