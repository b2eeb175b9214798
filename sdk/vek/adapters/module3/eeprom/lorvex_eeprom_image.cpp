#include "module3/eeprom/lorvex_eeprom_image.h"

#include <algorithm>

#include "adapter.h"
#include "module3/eeprom/lorvex_eeprom_access.h"
#include "module3/eeprom/lorvex_eeprom_records.h"
#include "module3/flash/lorvex_flash.h"
#include "module3/flash/lorvex_flash_layout.h"
#include "module3/hardware/common/lorvex_words.h"
#include "module3/lorvex_adapter.h"
#include "vek/registers.h"

namespace {

constexpr uint32_t PER_PORT_BLOCK_POINTER = 40;
constexpr uint32_t WORDS_FOR_BOTH_PORTS = 2 * LORVEX_ADDRESS_WORDS;
constexpr uint16_t BLANK_WORD = 0xFFFF;

struct IMAGE {
    uint16_t* Words;
    uint32_t Count;
};

// ---- Kept words

VEK_STATUS KeepPointer(VEK_ADAPTER_HANDLE handle, IMAGE image, uint32_t word) {
    if (word >= image.Count) return VEK_SUCCESS;
    uint16_t value = 0;
    const VEK_STATUS status = _VekLorvexReadEepromIfPresent(handle, word, &value);
    if (!lorvex_is_pointer_unset(value)) image.Words[word] = value;
    return status;
}

// Copies `count` words that lie `distance` behind a pointer, wherever each side has them.
VEK_STATUS KeepBehindPointer(VEK_ADAPTER_HANDLE handle, IMAGE image, uint32_t pointer_word,
                             uint32_t distance, uint32_t count) {
    if (pointer_word >= image.Count) return VEK_SUCCESS;
    const uint16_t in_image = image.Words[pointer_word];
    uint16_t on_device = 0;
    VEK_STATUS status = _VekLorvexReadEepromIfPresent(handle, pointer_word, &on_device);
    if (lorvex_is_pointer_unset(in_image) || lorvex_is_pointer_unset(on_device)) return status;
    for (uint32_t i = distance; i < distance + count && in_image + i < image.Count; i++) {
        status = _VekLorvexReadEepromIfPresent(handle, on_device + i, &image.Words[in_image + i]);
        if (status != VEK_SUCCESS) break;
    }
    return status;
}

void BlankAddressTable(IMAGE image) {
    if (LORVEX_ADDRESS_TABLE_POINTER >= image.Count) return;
    const uint32_t table = image.Words[LORVEX_ADDRESS_TABLE_POINTER];
    if (lorvex_is_pointer_unset(table)) return;
    for (uint32_t word = table; word < std::min(table + WORDS_FOR_BOTH_PORTS, image.Count);
         word++) {
        image.Words[word] = BLANK_WORD;
    }
}

VEK_STATUS KeepWord6Address(VEK_ADAPTER_HANDLE handle, IMAGE image) {
    uint8_t address[2 * LORVEX_ADDRESS_WORDS] = {};
    const VEK_STATUS status = _VekLorvexReadWord6MacAddress(handle, address);
    if (status == VEK_FEATURE_NOT_SUPPORTED || status == VEK_EEPROM_INDEX_BAD) return VEK_SUCCESS;
    if (status != VEK_SUCCESS) return status;
    // It fails only where the image has no place for the words.
    (void)_VekLorvexWriteWord6MacAddress(handle, image.Words, image.Count, address);
    return VEK_SUCCESS;
}

// ---- Writing

// A failed run on a serial part may have left its test pattern in words that were as `current`
// says, so with `distrust` the part is asked.
bool HoldsAlready(VEK_ADAPTER_HANDLE handle, uint32_t word, uint16_t value, const uint16_t* current,
                  bool distrust) {
    if (current == nullptr || current[word] != value) return false;
    uint16_t stored = 0;
    return !distrust || (VekReadEeprom16(handle, word, &stored) == VEK_SUCCESS && stored == value);
}

VEK_STATUS WriteByWords(VEK_ADAPTER_HANDLE handle, IMAGE image, const uint16_t* current) {
    VekDebugPrint(VEK_TRACE_EEPROM, "Writing EEPOM buffer did ont succeed, trying write by word");
    const bool is_serial = handle->Eeprom.Kind == VEK_EEPROM_KIND_SERIAL;
    for (uint32_t word = 0; word < image.Count; word++) {
        if (HoldsAlready(handle, word, image.Words[word], current, is_serial)) continue;
        const VEK_STATUS status = VekWriteEeprom16(handle, word, image.Words[word]);
        if (status != VEK_SUCCESS) {
            return VekTraceFailure(status, VEK_TRACE_EEPROM | VEK_TRACE_ERROR,
                                   "Writing EEPOM word failed, terminating the loop.");
        }
    }
    return VEK_SUCCESS;
}

// ---- Protected blocks

struct BLOCK_LIST {
    lorvex_protected_block* Blocks = nullptr;
    uint16_t Count = 0;
};

VEK_STATUS CopyBlocks(BLOCK_LIST source, BLOCK_LIST* list) {
    list->Blocks = VekAllocate<lorvex_protected_block>(source.Count);
    if (list->Blocks == nullptr) return VEK_NOT_ENOUGH_SPACE;
    list->Count = source.Count;
    std::copy_n(source.Blocks, source.Count, list->Blocks);
    return VEK_SUCCESS;
}

VEK_STATUS ListBlocks(lorvex_hw* hw, uint32_t kinds, const uint16_t* image, uint32_t word_count,
                      const char* which, BLOCK_LIST* list) {
    uint16_t count = 0;
    if (lorvex_get_protected_blocks(hw, nullptr, &count, kinds, image, word_count) !=
        LORVEX_SUCCESS) {
        return VEK_NOT_IMPLEMENTED;
    }
    list->Blocks = VekAllocate<lorvex_protected_block>(count);
    if (list->Blocks == nullptr) return VEK_NOT_ENOUGH_SPACE;
    list->Count = count;
    if (lorvex_get_protected_blocks(hw, list->Blocks, &count, kinds, image, word_count) ==
        LORVEX_SUCCESS) {
        return VEK_SUCCESS;
    }
    return VekTraceFailure(VEK_EEPROM_READ_FAILED, VEK_TRACE_EEPROM,
                           "Error: Cannot read %s EEPROM blocks!\n", which);
}

VEK_STATUS CheckBlocksMatch(BLOCK_LIST fresh, BLOCK_LIST kept) {
    if (fresh.Count != kept.Count) {
        return VekTraceFailure(VEK_EEPROM_MERGE_FAILED, VEK_TRACE_EEPROM,
                               "Cannot merge config data with new EEPROM image!\n");
    }
    for (uint32_t i = 0; i < kept.Count; i++) {
        if (fresh.Blocks[i].size == kept.Blocks[i].size) continue;
        return VekTraceFailure(VEK_EEPROM_MERGE_FAILED, VEK_TRACE_EEPROM,
                               "Block size mismatch at block %d!\n", i);
    }
    return VEK_SUCCESS;
}

// The buffers that it allocates belong to `kept`.
VEK_STATUS MergeBlocks(lorvex_hw* hw, IMAGE image, const uint16_t* current, BLOCK_LIST fresh,
                       BLOCK_LIST kept) {
    const VEK_STATUS status = CheckBlocksMatch(fresh, kept);
    if (status != VEK_SUCCESS) return status;
    for (uint32_t i = 0; i < kept.Count; i++) {
        kept.Blocks[i].buffer = VekAllocate<uint16_t>(kept.Blocks[i].size);
        if (kept.Blocks[i].buffer == nullptr) return VEK_NOT_ENOUGH_SPACE;
        fresh.Blocks[i].buffer = kept.Blocks[i].buffer;
    }
    if (lorvex_read_protected_blocks(hw, kept.Blocks, kept.Count, current, image.Count) !=
        LORVEX_SUCCESS) {
        return VekTraceFailure(VEK_EEPROM_READ_FAILED, VEK_TRACE_EEPROM,
                               "Error: Cannot read current EEPROM blocks content!\n");
    }
    if (lorvex_write_protected_blocks(hw, fresh.Blocks, fresh.Count, image.Words, image.Count) !=
        LORVEX_SUCCESS) {
        return VekTraceFailure(VEK_EEPROM_READ_FAILED, VEK_TRACE_EEPROM,
                               "Error: Cannot write current EEPROM blocks content!\n");
    }
    return VEK_SUCCESS;
}

VEK_STATUS MergeGivenBlocks(lorvex_hw* hw, IMAGE image, const uint16_t* current, BLOCK_LIST given) {
    BLOCK_LIST fresh;
    VEK_STATUS status = CopyBlocks(given, &fresh);
    if (status == VEK_SUCCESS) status = MergeBlocks(hw, image, current, fresh, given);
    VekFreeMemory(fresh.Blocks);
    return status;
}

VEK_STATUS MergeBlocksOfKinds(lorvex_hw* hw, IMAGE image, const uint16_t* current, uint32_t kinds) {
    BLOCK_LIST fresh;
    BLOCK_LIST kept;
    VEK_STATUS status = ListBlocks(hw, kinds, image.Words, image.Count, "new", &fresh);
    if (status == VEK_SUCCESS)
        status = ListBlocks(hw, kinds, current, image.Count, "current", &kept);
    if (status == VEK_SUCCESS) status = MergeBlocks(hw, image, current, fresh, kept);
    for (uint32_t i = 0; i < kept.Count; i++) VekFreeMemory(kept.Blocks[i].buffer);
    VekFreeMemory(kept.Blocks);
    VekFreeMemory(fresh.Blocks);
    return status;
}

}  // namespace

VEK_STATUS _VekLorvexKeepPortEepromWords(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                         uint32_t word_count) {
    const IMAGE words = {image, word_count};
    VEK_STATUS status = VEK_SUCCESS;
    for (const uint32_t pointer_word : {LORVEX_PORT0_POINTER, LORVEX_PORT1_POINTER}) {
        status = VekFirstFailure(
            status, KeepBehindPointer(handle, words, pointer_word, 1, LORVEX_ADDRESS_WORDS));
    }
    if (handle->MacType < VEK_MAC_V129) return status;
    BlankAddressTable(words);
    if (handle->MacType <= VEK_MAC_V345) {
        status = VekFirstFailure(status, KeepWord6Address(handle, words));
    }
    return VekFirstFailure(
        status, KeepBehindPointer(handle, words, PER_PORT_BLOCK_POINTER, 0, WORDS_FOR_BOTH_PORTS));
}

VEK_STATUS _VekLorvexKeepSharedEepromWords(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                           uint32_t word_count) {
    const VEK_EEPROM_INFO* info = VekGetEepromInfoStructure(handle);
    if (info == nullptr || info->Kind != VEK_EEPROM_KIND_SHADOW_RAM) return VEK_SUCCESS;
    VEK_STATUS status = VEK_SUCCESS;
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
    keep(LORVEX_OPTION_ROM_POINTER);
    if (word_count == 0) return status;

    uint16_t first = image[0];
    status = VekFirstFailure(status, _VekLorvexReadEepromIfPresent(handle, 0, &first));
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
    VEK_STATUS status = VEK_SUCCESS;
    if (overwrite_port == 0) status = _VekLorvexKeepPortEepromWords(handle, image, word_count);
    if (status == VEK_SUCCESS && overwrite_shared == 0) {
        status = _VekLorvexKeepSharedEepromWords(handle, image, word_count);
    }
    if (status != VEK_SUCCESS) return status;

    const uint32_t count = std::min(word_count, size);
    status = VEK_NOT_ENABLED;
    if (takes_buffers) {
        (void)VekUpdateEepromSizeWord(handle, image, count, nullptr);
        status = VekWriteEepromBuffer16(handle, 0, count, image);
    }
    if (status != VEK_SUCCESS) status = WriteByWords(handle, {image, count}, current);
    return VekFirstFailure(status, VekUpdateAllEepromChecksums(handle));
}

VEK_STATUS VekLorvexWriteEepromImageKeepConfig(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                               uint32_t word_count, uint8_t write,
                                               const uint16_t* current, uint32_t block_kinds,
                                               void* blocks, uint32_t block_count) {
    VekTraceEntry();
    lorvex_hw* hw = _VekLorvexHw(handle);
    const BLOCK_LIST given = {static_cast<lorvex_protected_block*>(blocks),
                              static_cast<uint16_t>(block_count)};
    const VEK_STATUS status =
        blocks != nullptr ? MergeGivenBlocks(hw, {image, word_count}, current, given)
                          : MergeBlocksOfKinds(hw, {image, word_count}, current, block_kinds);
    if (status != VEK_SUCCESS || write != 1) return status;
    return VekWriteEepromImage(handle, image, word_count, 1, current);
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
