#include "module0/eeprom/k30x_eeprom_image.h"

#include <algorithm>
#include <bit>

#include "module0/eeprom/k30x_eeprom.h"
#include "module0/eeprom/k30x_eeprom_detection.h"
#include "module0/eeprom/k30x_eeprom_size_word.h"
#include "module0/eeprom/k30x_storage.h"
#include "module0/flash/k30x_flash_identification.h"
#include "module0/hardware/common/dovra_protected_blocks.h"
#include "storage/keeping.h"

namespace {

constexpr uint32_t BANK_WORDS = 0x800;
constexpr uint32_t kNoWord = UINT32_MAX;

constexpr uint32_t ADDRESS_BLOCKS = 0x0001;  // kinds of protected blocks
constexpr uint32_t ALTERNATE_ADDRESS_BLOCKS = 0x0002;

constexpr uint16_t FLASH_WORD_KEPT_BITS = NVM_FLASH_OPTION | 0x43;
constexpr BIT_FIELD K364_FLASH_SIZE_CODE = Bits(11, 8);  // of word 0x0F: 128 bytes << code
constexpr uint32_t kLeastFlashBytes = 128;

// The addresses that the adapter and the image have in common. They are not written again: the
// write can take a minute, in which another port may get a new one.
struct SHARED_ADDRESSES {
    uint32_t Ports = 0;       // a bit for each
    uint32_t Alternates = 0;  // the first word of the alternate ones; 0: these are written
};

uint32_t PortsWithKeptAddress(VEK_ADAPTER_HANDLE handle) {
    const VEK_MAC_TYPE index = handle->MacType;
    if (index == K30X_K361) return 2;
    const bool one = index == K30X_K364 || K30xIsChipset(handle->MacType) || index == K30X_K365 ||
                     index == K30X_K366 || index >= K30X_K461;
    return one ? 1 : NVM_PORTS;
}

// `ports` has a bit for each port that counts.
bool IsAddressWord(uint32_t word, uint32_t ports) {
    for (uint32_t port = 0; port < NVM_PORTS; ++port) {
        if (word - dovra_nvm_section_of_port(port) < NVM_ADDRESS_WORDS) return ports >> port & 1;
    }
    return false;
}

// 0 where the alternate addresses are left alone.
uint32_t AlternateAddressWords(VEK_ADAPTER_HANDLE handle) {
    if (handle->MacType <= K30X_K330) return 0;
    return NVM_ADDRESS_WORDS * (handle->MacType < K30X_K461 ? NVM_PORTS : 1);
}

void BlankAlternatesOfBank(VEK_ADAPTER_HANDLE handle, uint16_t* image, uint32_t word_count,
                           uint32_t bank_start) {
    if (bank_start + DOVRA_NVM_ALTERNATE_ADDRESS_POINTER >= word_count) return;
    const uint16_t pointer = image[bank_start + DOVRA_NVM_ALTERNATE_ADDRESS_POINTER];
    if (dovra_is_nvm_word_unset(pointer)) return;
    const uint32_t first = bank_start + pointer;
    const uint32_t end = std::min(first + AlternateAddressWords(handle), word_count);
    for (uint32_t word = first; word < end; ++word) image[word] = NVM_ERASED_WORD;
}

// Without a known part the image's own opcodes are the better guess, and so is its sector erase for
// a part that has only blocks.
void FitFlashWords(VEK_ADAPTER_HANDLE handle, uint16_t* image, uint32_t word_count) {
    (void)VekK30xMapAndIdFlash(handle);
    const VEK_FLASH_INFO& flash = handle->Flash;
    if (!flash.PartApplied) return;
    const bool is_k364 = handle->MacType == K30X_K364;
    if (word_count > NVM_SECTOR_ERASE_WORD && flash.SmallSectorEraseOpcode != 0) {
        uint16_t& word = image[NVM_SECTOR_ERASE_WORD];
        word = PutBits(word, NVM_ERASE_OPCODE, flash.SmallSectorEraseOpcode);
    }
    if (word_count > NVM_FLASH_WORD) {
        uint16_t& word = image[NVM_FLASH_WORD];
        const uint16_t sector_size = flash.SmallSectorSize != 0
                                         ? flash.SmallSectorSize == FLASH_LARGE_SECTOR
                                         : GetBits(word, NVM_FLASH_LARGE_SECTORS);
        word = NVM_FLASH_SIGNATURE | (word & FLASH_WORD_KEPT_BITS);
        word = PutBits(word, NVM_FLASH_LARGE_SECTORS, sector_size);
        if (is_k364) word |= NVM_FLASH_LOADS_OPCODES | NVM_FLASH_OPTION;
    }
    const uint32_t size = flash.FlashDeviceSize / kLeastFlashBytes;
    if (is_k364 && word_count > DOVRA_NVM_INIT_CONTROL_2 && size != 0) {
        uint16_t& word = image[DOVRA_NVM_INIT_CONTROL_2];
        word = PutBits(word, K364_FLASH_SIZE_CODE, std::countr_zero(size));
    }
    if (word_count > NVM_CHIP_ERASE_WORD) {
        image[NVM_CHIP_ERASE_WORD] = PutBits(uint16_t{0}, NVM_ERASE_OPCODE, flash.ChipEraseOpcode);
    }
}

// *taken_care_of becomes the size word's place when a plain write would not reach it.
VEK_STATUS WriteSizeWordIfLocked(VEK_ADAPTER_HANDLE handle, const uint16_t* image,
                                 uint32_t word_count, uint32_t* taken_care_of) {
    if (word_count <= NVM_SIZE_WORD || handle->MacType != K30X_K361) return VEK_SUCCESS;
    uint16_t stored = 0;
    const VEK_STATUS status = VekReadEeprom16(handle, NVM_SIZE_WORD, &stored);
    if (status != VEK_SUCCESS || stored == NVM_ERASED_WORD || !_VekK30xIsEepromPresent(handle)) {
        return status;
    }
    *taken_care_of = NVM_SIZE_WORD;
    return _VekK30xWriteLockedWord12(handle, image[NVM_SIZE_WORD], EepromWordCount(handle));
}

VEK_STATUS KeepAddresses(VEK_ADAPTER_HANDLE handle, uint16_t* image, uint32_t word_count,
                         SHARED_ADDRESSES* shared) {
    // First, so that a stray pointer cannot blank an address that is to be kept.
    BlankAlternatesOfBank(handle, image, word_count, 0);
    const uint32_t end = std::min(word_count, EepromWordCount(handle));
    for (uint32_t port = 0; port < PortsWithKeptAddress(handle); ++port) {
        const uint32_t first = dovra_nvm_section_of_port(port);
        if (first >= end) break;
        const uint32_t count = std::min(NVM_ADDRESS_WORDS, end - first);
        uint16_t address[NVM_ADDRESS_WORDS] = {};
        const VEK_STATUS status = _VekK30xReadConfirmedWords(handle, first, count, address);
        if (status != VEK_SUCCESS) return status;
        if (IsOwnValue(address, &image[first], count)) std::copy_n(address, count, &image[first]);
        if (std::equal(address, address + count, &image[first])) shared->Ports |= 1 << port;
    }
    return VEK_SUCCESS;
}

// 0 when the image has them elsewhere.
uint32_t FindSharedAlternates(VEK_ADAPTER_HANDLE handle, const uint16_t* image,
                              uint32_t word_count) {
    constexpr uint32_t kPointer = DOVRA_NVM_ALTERNATE_ADDRESS_POINTER;
    uint16_t pointer = 0;
    (void)VekReadEeprom16(handle, kPointer, &pointer);
    return word_count > kPointer && image[kPointer] == pointer ? pointer : 0;
}

VEK_STATUS WriteWordsAndChecksums(VEK_ADAPTER_HANDLE handle, const uint16_t* image, uint32_t end,
                                  const SHARED_ADDRESSES& shared, const uint16_t* reference,
                                  uint32_t left_out) {
    const uint32_t alternate_words = shared.Alternates != 0 ? AlternateAddressWords(handle) : 0;
    const auto write = [&](const uint16_t* words, const uint16_t* current) {
        for (uint32_t word = 0; word < end; ++word) {
            if (word == left_out || IsAddressWord(word, shared.Ports)) continue;
            if (word - shared.Alternates < alternate_words) continue;
            if (current != nullptr && current[word] == words[word]) continue;
            const VEK_STATUS status = _VekK30xWriteEeprom16(handle, word, words[word]);
            if (status != VEK_SUCCESS) return status;
        }
        return VEK_SUCCESS;
    };
    const auto seal = [&] { return VekUpdateAllEepromChecksums(handle); };
    if (handle->Eeprom.Kind != VEK_EEPROM_KIND_SHADOW_RAM) {
        const VEK_STATUS status = write(image, reference);
        return status != VEK_SUCCESS ? status : seal();
    }
    return WriteShadowRamWords(
        handle, image, end,
        [&](const uint16_t* words, const uint16_t* current) {
            return write(words, words == image ? reference : current);
        },
        seal);
}

VEK_STATUS WriteImage(VEK_ADAPTER_HANDLE handle, uint16_t* image, uint32_t word_count,
                      const SHARED_ADDRESSES& shared, const uint16_t* current) {
    const uint32_t size = EepromWordCount(handle);
    if (size == 0) return VEK_NO_EEPROM;
    word_count = std::min(word_count, size);

    VEK_STATUS status = VEK_SUCCESS;
    uint32_t left_out = kNoWord;
    if (!IsK363OrK364(handle)) {
        (void)VekUpdateEepromSizeWord(handle, image, word_count, nullptr);
        status = WriteSizeWordIfLocked(handle, image, word_count, &left_out);
    } else if (_VekK30xIsNvmInFlash(handle)) {
        FitFlashWords(handle, image, word_count);
    } else {
        (void)_VekK30xUpdateEepromSizeWord(handle, image, word_count, nullptr);
    }
    if (IsK363OrK364(handle) && handle->Eeprom.Kind == VEK_EEPROM_KIND_SHADOW_RAM) {
        (void)ChangeStorageRegister(handle, DOVRA_EECD, EECD_AUTONOMOUS_UPDATE, 0);
    }
    status = VekFirstFailure(
        status, WriteWordsAndChecksums(handle, image, word_count, shared, current, left_out));
    uint16_t unused = 0;
    if (handle->MacType < K30X_K330) (void)VekReadEeprom16(handle, 0, &unused);
    if (handle->Eeprom.Kind == VEK_EEPROM_KIND_SERIAL) (void)_VekK30xReloadEeprom(handle);
    return status;
}

}  // namespace

VEK_STATUS _VekK30xKeepMacAddressWords(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                       uint32_t word_count) {
    SHARED_ADDRESSES unused;
    return KeepAddresses(handle, image, word_count, &unused);
}

VEK_STATUS _VekK30xWriteEepromImage(VEK_ADAPTER_HANDLE handle, uint16_t* image, uint32_t word_count,
                                    uint8_t overwrite_mac, const uint16_t* current) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (image == nullptr) return VEK_EEPROM_IMAGE_BAD;
    SHARED_ADDRESSES shared;
    const VEK_STATUS status =
        overwrite_mac == 0 ? KeepAddresses(handle, image, word_count, &shared) : VEK_SUCCESS;
    return status != VEK_SUCCESS ? status : WriteImage(handle, image, word_count, shared, current);
}

VEK_STATUS _VekK330WriteEepromImageToBuffer(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                            uint32_t word_count, uint8_t overwrite_mac,
                                            uint16_t* buffer, uint32_t buffer_word_count) {
    if (handle == nullptr) return VEK_INVALID_PARAMETER;
    if (image == nullptr || buffer == nullptr) return VEK_EEPROM_IMAGE_BAD;
    if (overwrite_mac == 0) (void)_VekK30xKeepMacAddressWords(handle, image, word_count);
    const uint32_t count = std::min(word_count, buffer_word_count);
    (void)VekUpdateEepromSizeWord(handle, image, count, nullptr);
    const uint32_t kept_ports = overwrite_mac == 0 ? (1u << PortsWithKeptAddress(handle)) - 1 : 0;
    for (uint32_t word = 0; word < count; ++word) {
        if (!IsAddressWord(word, kept_ports)) buffer[word] = image[word];
    }
    return VEK_SUCCESS;
}

VEK_STATUS _VekK30xWriteEepromImageKeepConfig(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                              uint32_t word_count, uint8_t write,
                                              const uint16_t* current, uint32_t block_kinds,
                                              void* blocks, uint32_t block_count) {
    VekTraceEntry();
    if (blocks != nullptr) block_kinds = 0;
    SHARED_ADDRESSES shared;
    VEK_STATUS status = VEK_SUCCESS;
    if (write == 1 && (block_kinds & ADDRESS_BLOCKS) != 0) {
        // Unlike a merge, this leaves the image its own addresses where the adapter has none.
        status = KeepAddresses(handle, image, word_count, &shared);
        block_kinds &= ~ADDRESS_BLOCKS;
    }
    if (status == VEK_SUCCESS) {
        status = _VekMergeProtectedBlocks(DOVRA_PROTECTED_BLOCKS, _VekK30xHw(handle), image,
                                          current, word_count, block_kinds, blocks, block_count);
    }
    if (status != VEK_SUCCESS || write != 1) return status;
    if ((block_kinds & ALTERNATE_ADDRESS_BLOCKS) != 0) {
        shared.Alternates = FindSharedAlternates(handle, image, word_count);
    }
    return WriteImage(handle, image, word_count, shared, current);
}

VEK_STATUS _VekK30xBlankAlternateMacAddresses(VEK_ADAPTER_HANDLE handle) {
    const uint32_t count = AlternateAddressWords(handle);
    if (count == 0) return VEK_SUCCESS;
    uint16_t pointer = 0;
    VEK_STATUS status = VekReadEeprom16(handle, DOVRA_NVM_ALTERNATE_ADDRESS_POINTER, &pointer);
    if (dovra_is_nvm_word_unset(pointer)) return status;
    for (uint32_t i = 0; i < count && status == VEK_SUCCESS; ++i) {
        status = VekWriteEeprom16(handle, pointer + i, NVM_ERASED_WORD);
    }
    return status;
}

void _VekK30xBlankAlternateMacAddressesInImage(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                               uint32_t word_count) {
    BlankAlternatesOfBank(handle, image, word_count, 0);
    BlankAlternatesOfBank(handle, image, word_count, BANK_WORDS);
}
