#include "module3/eeprom/lorvex_eeprom_image.h"

#include <algorithm>
#include <array>
#include <span>

#include "adapter.h"
#include "module3/eeprom/lorvex_address_moves.h"
#include "module3/eeprom/lorvex_eeprom_access.h"
#include "module3/flash/lorvex_flash.h"
#include "module3/flash/lorvex_flash_layout.h"
#include "module3/hardware/common/lorvex_protected_blocks.h"
#include "module3/hardware/common/lorvex_words.h"
#include "module3/lorvex_adapter.h"
#include "storage/keeping.h"
#include "vek/registers.h"

namespace {

constexpr uint16_t BLANK_WORD = 0xFFFF;

// ---- Kept words

VEK_STATUS KeepPointer(VEK_ADAPTER_HANDLE handle, std::span<uint16_t> image, uint32_t word) {
    if (word >= image.size()) return VEK_SUCCESS;
    uint16_t value = 0;
    const VEK_STATUS status = _VekLorvexReadEepromIfPresent(handle, word, &value);
    if (!lorvex_is_pointer_unset(value)) image[word] = value;
    return status;
}

// Without an option ROM of the adapter none is written, so the image's must not be pointed to.
VEK_STATUS KeepOptionRomPointer(VEK_ADAPTER_HANDLE handle, std::span<uint16_t> image) {
    if (LORVEX_OPTION_ROM_POINTER >= image.size()) return VEK_SUCCESS;
    return _VekLorvexReadEepromIfPresent(handle, LORVEX_OPTION_ROM_POINTER,
                                         &image[LORVEX_OPTION_ROM_POINTER]);
}

void BlankAddressTable(std::span<uint16_t> image) {
    if (LORVEX_ADDRESS_TABLE_POINTER >= image.size()) return;
    const uint32_t table = image[LORVEX_ADDRESS_TABLE_POINTER];
    if (lorvex_is_pointer_unset(table) || table >= image.size()) return;
    const uint32_t room = image.size() - table;
    std::ranges::fill(image.subspan(table, std::min(LORVEX_WORDS_FOR_BOTH_PORTS, room)),
                      BLANK_WORD);
}

// ---- Writing

// A failed run on a serial part may have left its test pattern in words that were as `current`
// says, so there the part is asked.
VEK_STATUS WriteByWords(VEK_ADAPTER_HANDLE handle, const uint16_t* words, uint32_t first,
                        uint32_t end, const uint16_t* current) {
    VekDebugPrint(VEK_TRACE_EEPROM, "Writing EEPOM buffer did ont succeed, trying write by word");
    const bool is_serial = handle->Eeprom.Kind == VEK_EEPROM_KIND_SERIAL;
    for (uint32_t word = first; word < end; word++) {
        const uint16_t value = words[word];
        const bool is_stored = current != nullptr && current[word] == value;
        if (is_stored && !is_serial) continue;
        const VEK_STATUS status = is_stored ? _VekLorvexWriteUnlessStored(handle, word, value)
                                            : VekWriteEeprom16(handle, word, value);
        if (status != VEK_SUCCESS) {
            return VekTraceFailure(status, VEK_TRACE_EEPROM | VEK_TRACE_ERROR,
                                   "Writing EEPOM word failed, terminating the loop.");
        }
    }
    return VEK_SUCCESS;
}

struct RUN {
    uint32_t First;
    uint32_t End;
};

// Each move leaves out its pointer and its addresses.
using RUNS = std::array<RUN, 2 * LORVEX_ADDRESS_PLACES + 1>;

// What the moves have left to write, the last run first.
std::span<const RUN> ListRuns(uint32_t word_count, const LORVEX_ADDRESS_MOVES& moves, RUNS* runs) {
    uint32_t count = 0;
    for (uint32_t word = word_count; word-- > 0;) {
        const bool is_moved = std::ranges::any_of(moves, [&](const LORVEX_ADDRESS_MOVE& move) {
            return move.WordCount != 0 &&
                   (word == move.PointerWord || word - move.To < move.WordCount);
        });
        if (is_moved) continue;
        if (count == 0 || (*runs)[count - 1].First != word + 1) (*runs)[count++].End = word + 1;
        (*runs)[count - 1].First = word;
    }
    return std::span(*runs).first(count);
}

VEK_STATUS WriteSerialPart(VEK_ADAPTER_HANDLE handle, std::span<const uint16_t> image,
                           const uint16_t* current) {
    LORVEX_ADDRESS_MOVES moves = {};
    VEK_STATUS status = _VekLorvexMoveAddresses(handle, image, &moves);
    if (status != VEK_SUCCESS) return status;
    // The long run at the end comes first: with it the hardware code learns the part's page size,
    // without which it writes word by word.
    RUNS runs;
    for (const auto [first, end] : ListRuns(image.size(), moves, &runs)) {
        status = VekWriteEepromBuffer16(handle, first, end - first, &image[first]);
        if (status != VEK_SUCCESS) status = WriteByWords(handle, image.data(), first, end, current);
        if (status != VEK_SUCCESS) return status;  // half an image gets no valid checksum
    }
    return VekUpdateAllEepromChecksums(handle);
}

VEK_STATUS WriteShadowRam(VEK_ADAPTER_HANDLE handle, std::span<const uint16_t> image,
                          bool takes_buffers) {
    const auto write = [&](const uint16_t* words, const uint16_t* current) {
        LORVEX_ADDRESS_MOVES moves = {};
        VEK_STATUS status = _VekLorvexMoveAddresses(handle, {words, image.size()}, &moves);
        if (status != VEK_SUCCESS) return status;
        // The first word comes last. Until then a repeat sees that the shadow RAM was erased.
        status = takes_buffers ? VekWriteEepromBuffer16(handle, 1, image.size() - 1, words + 1)
                               : VEK_NOT_ENABLED;
        if (status != VEK_SUCCESS) status = WriteByWords(handle, words, 1, image.size(), current);
        if (status != VEK_SUCCESS || words[0] == current[0]) return status;
        return VekWriteEeprom16(handle, 0, words[0]);
    };
    return WriteShadowRamWords(handle, image.data(), image.size(), write,
                               [&] { return VekUpdateAllEepromChecksums(handle); });
}

// The image keeps its own addresses where the adapter has none.
VEK_STATUS MergeProtectedBlocks(VEK_ADAPTER_HANDLE handle, std::span<uint16_t> image,
                                const uint16_t* current, uint32_t kinds, void* blocks,
                                uint32_t block_count) {
    uint16_t* original = VekAllocate<uint16_t>(image.size());
    if (original == nullptr) return VEK_NOT_ENOUGH_SPACE;
    std::ranges::copy(image, original);
    const VEK_STATUS status =
        _VekMergeProtectedBlocks(LORVEX_PROTECTED_BLOCKS, _VekLorvexHw(handle), image.data(),
                                 current, image.size(), kinds, blocks, block_count);
    if (status == VEK_SUCCESS) _VekLorvexRestoreAddresses(handle, image, {original, image.size()});
    VekFreeMemory(original);
    return status;
}

}  // namespace

VEK_STATUS _VekLorvexKeepPortEepromWords(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                         uint32_t word_count) {
    const std::span words(image, word_count);
    const VEK_STATUS status = _VekLorvexKeepAddresses(handle, words);
    if (handle->MacType >= VEK_MAC_V129) BlankAddressTable(words);
    return status;
}

VEK_STATUS _VekLorvexKeepSharedEepromWords(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                           uint32_t word_count) {
    const VEK_EEPROM_INFO* info = VekGetEepromInfoStructure(handle);
    if (info == nullptr || info->Kind != VEK_EEPROM_KIND_SHADOW_RAM) return VEK_SUCCESS;
    if (word_count == 0) return VEK_SUCCESS;
    uint16_t first = image[0];
    VEK_STATUS status = _VekLorvexReadEepromIfPresent(handle, 0, &first);
    const auto keep = [&](uint32_t word) {
        status = VekFirstFailure(status, KeepPointer(handle, {image, word_count}, word));
    };
    if (handle->MacType == VEK_MAC_V344) {
        keep(LORVEX_FREE_AREA_POINTER_V344);
        keep(LORVEX_FIRMWARE_POINTER_V344);
    } else {
        keep(LORVEX_FREE_AREA_POINTER_V345);
        keep(LORVEX_FIRMWARE_POINTER_V345);
        keep(LORVEX_FREE_AREA_SIZE_V345);
    }
    if (handle->MacType < VEK_MAC_V345EM_X) keep(LORVEX_PHY_POINTER);
    if (first == BLANK_WORD) {  // erased, though perhaps not to its end
        keep(LORVEX_OPTION_ROM_POINTER);
        return status;
    }
    status = VekFirstFailure(status, KeepOptionRomPointer(handle, {image, word_count}));
    image[0] = PutBits(image[0], LORVEX_FLASH_SIZE_CODE, GetBits(first, LORVEX_FLASH_SIZE_CODE));
    return status;
}

VEK_STATUS _VekLorvexWriteEepromImage(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                      uint32_t word_count, uint8_t overwrite_port,
                                      const uint16_t* current) {
    return _VekLorvexWriteSharedEepromImage(handle, image, word_count, overwrite_port, 0, current);
}

VEK_STATUS _VekLorvexWriteSharedEepromImage(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                            uint32_t word_count, uint8_t overwrite_port,
                                            uint8_t overwrite_shared, const uint16_t* current) {
    const uint32_t mode = VekGetFlashAccessMode(handle);
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (image == nullptr) return VEK_EEPROM_IMAGE_BAD;
    uint32_t size = 0;
    (void)VekGetEepromSize(handle, &size);
    if (size == 0) return VEK_EEPROM_INDEX_BAD;

    const bool takes_buffers = handle->MacType <= VEK_MAC_V345 || mode != LORVEX_FLASH_BY_FIRMWARE;
    const std::span words(image, std::min(word_count, size));
    const auto write = [&] {
        VEK_STATUS status = VEK_SUCCESS;
        if (overwrite_port == 0) status = _VekLorvexKeepPortEepromWords(handle, image, word_count);
        if (status == VEK_SUCCESS && overwrite_shared == 0) {
            status = _VekLorvexKeepSharedEepromWords(handle, image, word_count);
        }
        if (status != VEK_SUCCESS) return status;
        if (takes_buffers) (void)VekUpdateEepromSizeWord(handle, image, words.size(), nullptr);
        return handle->Eeprom.Kind == VEK_EEPROM_KIND_SERIAL
                   ? WriteSerialPart(handle, words, current)
                   : WriteShadowRam(handle, words, takes_buffers);
    };
    // A module of the other port would meanwhile exchange pointers that are kept here.
    return WithShadowRam(handle, write);
}

VEK_STATUS VekLorvexWriteEepromImageKeepConfig(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                               uint32_t word_count, uint8_t write,
                                               const uint16_t* current, uint32_t block_kinds,
                                               void* blocks, uint32_t block_count) {
    VekTraceEntry();
    const auto merge = [&] {
        const VEK_STATUS status = MergeProtectedBlocks(handle, {image, word_count}, current,
                                                       block_kinds, blocks, block_count);
        if (status != VEK_SUCCESS || write != 1) return status;
        return VekWriteEepromImage(handle, image, word_count, 1, current);
    };
    return write == 1 ? WithShadowRam(handle, merge) : merge();
}

VEK_STATUS _VekLorvexWriteEepromImageToBuffer(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                              uint32_t word_count, uint8_t overwrite_port,
                                              uint16_t* buffer, uint32_t buffer_word_count) {
    if (handle == nullptr) return VEK_INVALID_PARAMETER;
    if (image == nullptr || buffer == nullptr) return VEK_EEPROM_IMAGE_BAD;
    if (overwrite_port == 0) {
        const VEK_STATUS status = _VekLorvexKeepPortEepromWords(handle, image, word_count);
        if (status != VEK_SUCCESS) return status;
    }
    const uint32_t count = std::min(word_count, buffer_word_count);
    if (count == 0) return VEK_SUCCESS;  // without words the size would go into the adapter
    (void)VekUpdateEepromSizeWord(handle, image, count, nullptr);
    std::copy_n(image, count, buffer);
    return VEK_SUCCESS;
}
