#include "module0/eeprom/k30x_eeprom_size_word.h"

#include <bit>

#include "module0/eeprom/k30x_eeprom.h"
#include "module0/eeprom/k30x_eeprom_detection.h"
#include "module0/eeprom/k30x_storage.h"
#include "module0/hardware/common/dovra_manageability.h"
#include "module0/k30x_register_access.h"
#include "storage/eeprom_generic.h"

namespace {

constexpr uint32_t EECD_HAS_SIZE_WORD = 0x2000;
constexpr uint32_t SWSM_WAKE_FIRMWARE = 0x4;
constexpr uint32_t FWSM_FIRMWARE_HAS_EEPROM = 0x1;

constexpr BIT_FIELD SIZE_CODE = Bits(13, 10);      // 64 words << code
constexpr BIT_FIELD OLD_SIZE_CODE = Bits(12, 10);  // before the K361: 128 words << code
constexpr BIT_FIELD OLD_WIDE_ADDRESS = Bits(9, 9);
constexpr uint32_t K363_SIZE_WORD = 0x0F;
constexpr BIT_FIELD K363_SIZE_CODE = Bits(11, 8);
constexpr uint32_t kLeastWords = 64;
constexpr uint16_t kErasedSizeWord = 0xFFEF;  // without the bit that enables the protection

constexpr uint32_t PATCH_POINTER_WORD = 0xF8;
constexpr uint16_t PATCH_START = 0x200;
constexpr uint32_t PATCH_WORDS = 68;
constexpr uint32_t kLeastLeftOver = 2;

// Code for the firmware: copies word 0x3F to word 0x12. Its words add up to 0.
constexpr uint16_t kPatch[PATCH_WORDS] = {
    0x1357, 0x28F4, 0x431D, 0x61D2, 0x8513, 0xACE0, 0xD939, 0x0A1E, 0x3F8F, 0x798C, 0xB815,
    0xFB2A, 0x42CB, 0x8EF8, 0xDFB1, 0x34F6, 0x8EC7, 0xED24, 0x500D, 0xB782, 0x2383, 0x9410,
    0x0929, 0x82CE, 0x00FF, 0x83BC, 0x0B05, 0x96DA, 0x273B, 0xBC28, 0x55A1, 0xF3A6, 0x9637,
    0x3D54, 0xE8FD, 0x9932, 0x4DF3, 0x0740, 0xC519, 0x877E, 0x4E6F, 0x19EC, 0xE9F5, 0xBE8A,
    0x97AB, 0x7558, 0x5791, 0x3E56, 0x29A7, 0x1984, 0x0DED, 0x06E2, 0x0463, 0x0670, 0x0D09,
    0x182E, 0x27DF, 0x3C1C, 0x54E5, 0x723A, 0x941B, 0xA9EF,
};

constexpr uint32_t kPatchStartUs = 500;
constexpr uint32_t kPatchReads = 100;
constexpr uint32_t kPatchPauseUs = 20'000;

bool HasSpiEeprom(VEK_ADAPTER_HANDLE handle) {
    return VekGetEepromInfoStructure(handle)->Kind == VEK_EEPROM_KIND_SERIAL;
}

uint32_t PlaceOfSizeWord(VEK_ADAPTER_HANDLE handle) {
    return IsK363OrK364(handle) ? K363_SIZE_WORD : NVM_SIZE_WORD;
}

VEK_STATUS ReadSizeWord(VEK_ADAPTER_HANDLE handle, const uint16_t* image, uint32_t word_count,
                        uint16_t* value) {
    const uint32_t word = PlaceOfSizeWord(handle);
    return _VekReadEepromWord(handle, word, word < word_count ? image : nullptr, word_count, value);
}

uint16_t WithSize(VEK_ADAPTER_HANDLE handle, uint16_t word, uint32_t size) {
    const uint32_t code = std::bit_width(size / kLeastWords) - 1;
    if (IsK363OrK364(handle)) return PutBits(word, K363_SIZE_CODE, code);
    if (handle->MacType >= K30X_K361) return PutBits(word, SIZE_CODE, code);
    word = PutBits(word, OLD_SIZE_CODE, code == 0 ? 0 : code - 1);
    return PutBits(word, OLD_WIDE_ADDRESS, handle->Eeprom.AddressBits == 16);
}

// The words that the patch has displaced, in the order in which it did.
struct DISPLACED_WORDS {
    struct {
        uint32_t Word;
        uint16_t Value;
    } Entries[PATCH_WORDS + 2];
    uint32_t Count;
};

VEK_STATUS Displace(VEK_ADAPTER_HANDLE handle, uint32_t word, uint16_t value,
                    DISPLACED_WORDS* displaced) {
    uint16_t old = 0;
    const VEK_STATUS status = _VekReadConfirmedEepromWord(handle, word, &old);
    if (status != VEK_SUCCESS) return status;
    displaced->Entries[displaced->Count++] = {word, old};
    return VekWriteEeprom16(handle, word, value);
}

VEK_STATUS LoadPatch(VEK_ADAPTER_HANDLE handle, uint16_t value, DISPLACED_WORDS* displaced) {
    VEK_STATUS status = VEK_SUCCESS;
    for (uint32_t i = 0; i < PATCH_WORDS && status == VEK_SUCCESS; ++i) {
        status = Displace(handle, PATCH_START + i, kPatch[i], displaced);
    }
    if (status == VEK_SUCCESS)
        status = Displace(handle, PATCH_POINTER_WORD, PATCH_START, displaced);
    if (status == VEK_SUCCESS) status = Displace(handle, DOVRA_NVM_CHECKSUM, value, displaced);
    return status;
}

// A patch is loaded from its first word on and taken out from its last, so an interrupted one has
// left its beginning, and the pointer only with all of it. Nobody knows any more what the words
// were: they become erased. A single word may be anybody's.
VEK_STATUS TakeOutLeftOverPatch(VEK_ADAPTER_HANDLE handle) {
    uint32_t left = 0;
    while (left < PATCH_WORDS) {
        uint16_t word = 0;
        const VEK_STATUS status = VekReadEeprom16(handle, PATCH_START + left, &word);
        if (status != VEK_SUCCESS) return status;
        if (word != kPatch[left]) break;
        ++left;
    }
    if (left < kLeastLeftOver) return VEK_SUCCESS;
    uint16_t pointer = 0;
    VEK_STATUS status = VekReadEeprom16(handle, PATCH_POINTER_WORD, &pointer);
    if (status == VEK_SUCCESS && left == PATCH_WORDS && pointer == PATCH_START) {
        status = VekWriteEeprom16(handle, PATCH_POINTER_WORD, NVM_ERASED_WORD);
    }
    while (status == VEK_SUCCESS && left-- > 0) {
        status = VekWriteEeprom16(handle, PATCH_START + left, NVM_ERASED_WORD);
    }
    return status;
}

VEK_STATUS RunPatch(VEK_ADAPTER_HANDLE handle) {
    VEK_STATUS status = _VekK30xChangeRegister(handle, DOVRA_SWSM, 0, SWSM_WAKE_FIRMWARE);
    if (status != VEK_SUCCESS) return status;
    status = VekWriteMacRegister32(handle, DOVRA_HICR,
                                   DOVRA_HICR_FIRMWARE_RESET | DOVRA_HICR_FIRMWARE_RESET_EN);
    if (status != VEK_SUCCESS) return status;
    VekDelayMicroseconds(kPatchStartUs);
    const bool done = VekPoll(POLL_ORDER::READ_THEN_PAUSE, kPatchReads, kPatchPauseUs, [&] {
        return (StorageRegister(handle, DOVRA_FWSM) & FWSM_FIRMWARE_HAS_EEPROM) == 0;
    });
    if (done) return VEK_SUCCESS;
    VekDebugPrint(VEK_TRACE_EEPROM, "FW did not release semaphore!\n");
    return VEK_EEPROM_SIZE_WRITE_FAILED;
}

// Backwards, so that the pointer goes before the code that it points to. Each word is tried twice,
// since nobody else knows it any more.
VEK_STATUS PutBack(VEK_ADAPTER_HANDLE handle, const DISPLACED_WORDS& displaced) {
    VEK_STATUS status = VEK_SUCCESS;
    for (uint32_t i = displaced.Count; i-- > 0;) {
        const auto& entry = displaced.Entries[i];
        VEK_STATUS written = VekWriteEeprom16(handle, entry.Word, entry.Value);
        if (written != VEK_SUCCESS) written = VekWriteEeprom16(handle, entry.Word, entry.Value);
        status = VekFirstFailure(status, written);
    }
    return status;
}

}  // namespace

VEK_STATUS _VekK30xComputeEepromSizeWord(VEK_ADAPTER_HANDLE handle, uint16_t* size_word,
                                         const uint16_t* image, uint32_t word_count) {
    if (!HasSpiEeprom(handle)) return VEK_SUCCESS;
    (void)_VekK30xManuallyDetectEeprom(handle);
    uint32_t size = 0;
    VEK_STATUS status = VekGetEepromSize(handle, &size);
    if (status != VEK_SUCCESS) return status;
    if (size < kLeastWords) return VEK_EEPROM_SIZE_INCORRECT;  // the field cannot say that
    uint16_t word = 0;
    status = ReadSizeWord(handle, image, word_count, &word);
    if (status == VEK_SUCCESS) *size_word = WithSize(handle, word, size);
    return status;
}

VEK_STATUS _VekK30xCalculateEepromSizeWord(VEK_ADAPTER_HANDLE handle, uint16_t* size_word) {
    return _VekK30xComputeEepromSizeWord(handle, size_word, nullptr, 0);
}

VEK_STATUS _VekK30xUpdateEepromSizeWord(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                        uint32_t word_count, uint8_t* changed) {
    if (changed != nullptr) *changed = 0;
    if (!HasSpiEeprom(handle)) return VEK_SUCCESS;
    uint16_t wanted = 0;
    uint16_t current = 0;
    VEK_STATUS status = _VekK30xComputeEepromSizeWord(handle, &wanted, image, word_count);
    if (status == VEK_SUCCESS) status = ReadSizeWord(handle, image, word_count, &current);
    if (status != VEK_SUCCESS) return status;
    const bool differs = current != wanted;
    if (differs) {
        VekDebugPrint(VEK_TRACE_EEPROM, "Word 12h = 0x%04x. Need to write 0x%04x\n", current,
                      wanted);
    }
    const uint32_t word = PlaceOfSizeWord(handle);
    if (image != nullptr && word < word_count) {
        image[word] = wanted;
    } else if (handle->MacType == K30X_K361) {
        // Also for a word that is right: an interrupted patch may have left something behind.
        status = _VekK30xWriteLockedWord12(handle, wanted, EepromWordCount(handle));
    } else if (differs) {
        status = VekWriteEeprom16(handle, word, wanted);
    }
    if (changed != nullptr) *changed = differs && status == VEK_SUCCESS;
    return status;
}

VEK_STATUS _VekK30xVerifyEepromSizeWord(VEK_ADAPTER_HANDLE handle) {
    uint32_t control = 0;
    VEK_STATUS status = VekReadMacRegister32(handle, DOVRA_EECD, &control);
    if (status != VEK_SUCCESS || (control & EECD_HAS_SIZE_WORD) == 0) return status;
    uint16_t wanted = 0;
    uint16_t stored = 0;
    status = _VekK30xCalculateEepromSizeWord(handle, &wanted);
    if (status == VEK_SUCCESS) status = VekReadEeprom16(handle, NVM_SIZE_WORD, &stored);
    if (status != VEK_SUCCESS) return status;
    return stored == wanted ? VEK_SUCCESS : VEK_EEPROM_SIZE_INCORRECT;
}

VEK_STATUS _VekK30xSkipCalculateEepromSizeWord(VEK_ADAPTER_HANDLE handle, uint16_t* size_word) {
    return VEK_SUCCESS;
}

VEK_STATUS _VekK30xSkipUpdateEepromSizeWord(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                            uint32_t word_count, uint8_t* changed) {
    if (changed != nullptr) *changed = 0;
    return VEK_SUCCESS;
}

VEK_STATUS _VekK30xSkipVerifyEepromSizeWord(VEK_ADAPTER_HANDLE handle) { return VEK_SUCCESS; }

VEK_STATUS _VekK30xWriteLockedWord12(VEK_ADAPTER_HANDLE handle, uint16_t value,
                                     uint32_t eeprom_size) {
    // A K307 reports a valid EEPROM too, but has neither the lock nor a firmware for the patch.
    const bool is_locked = _VekK30xIsEepromPresent(handle);
    const bool has_room = eeprom_size > PATCH_START + PATCH_WORDS;
    VEK_STATUS status = is_locked && has_room ? TakeOutLeftOverPatch(handle) : VEK_SUCCESS;
    uint16_t current = 0;
    if (status == VEK_SUCCESS) status = VekReadEeprom16(handle, NVM_SIZE_WORD, &current);
    if (status != VEK_SUCCESS || current == value) return status;
    if (!is_locked) return VekWriteEeprom16(handle, NVM_SIZE_WORD, value);

    VekDebugPrint(VEK_TRACE_EEPROM, "Word 12h is locked, must unlock\n");
    if (!has_room) {
        VekDebugPrint(VEK_TRACE_EEPROM,
                      "Cannot update word 12h with FW patch because EEPROM is not large enough to "
                      "write patch data. Size = %d words\n",
                      eeprom_size);
        return VEK_EEPROM_INDEX_BAD;
    }
    DISPLACED_WORDS displaced = {};
    status = LoadPatch(handle, value, &displaced);
    if (status == VEK_SUCCESS) status = RunPatch(handle);
    if (status == VEK_SUCCESS) --displaced.Count;  // the old checksum fits no more
    return VekFirstFailure(status, PutBack(handle, displaced));
}

VEK_STATUS _VekK30xEraseEeprom(VEK_ADAPTER_HANDLE handle) {
    const uint32_t size = EepromWordCount(handle);
    VekDebugPrint(VEK_TRACE_EEPROM, "Erasing Dunvar EEPROM image\n");
    VEK_STATUS status = size != 0 ? VEK_SUCCESS : VEK_NO_EEPROM;
    for (uint32_t word = 0; word < size; ++word) {
        status = VekFirstFailure(
            status, word == NVM_SIZE_WORD ? _VekK30xWriteLockedWord12(handle, kErasedSizeWord, size)
                                          : VekWriteEeprom16(handle, word, NVM_ERASED_WORD));
    }
    (void)_VekK30xReloadEeprom(handle);
    return status;
}
