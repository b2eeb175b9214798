#include "module3/hardware/common/lorvex_protected_blocks.h"

#include <algorithm>

#include "module3/hardware/common/lorvex_glue.h"
#include "module3/hardware/common/lorvex_words.h"
#include "module3/hardware/lorvex_api.h"

namespace {

constexpr uint32_t SECTION_SIZE_WORD = 1;
constexpr BIT_FIELD SIZE_IN_WORD = Bits(15, 1);  // bytes, so without the lowest bit: words
constexpr BIT_FIELD SIZE_IN_HIGH_BYTE = Bits(15, 9);

constexpr uint64_t kAbsent = uint64_t{1} << 40;  // beyond every EEPROM and image

lorvex_status FetchWord(lorvex_hw* hw, const uint16_t* image, uint32_t image_words, uint32_t offset,
                        uint16_t* word) {
    if (image == nullptr) return lorvex_read_word(hw, offset, word);
    if (offset >= image_words) return LORVEX_FAIL_ARGUMENT;
    *word = image[offset];
    return LORVEX_SUCCESS;
}

// The first word of the block's area, or kAbsent.
lorvex_status Locate(lorvex_hw* hw, const lorvex_protected_block& block, const uint16_t* image,
                     uint32_t image_words, uint64_t* start) {
    *start = block.word_offset;
    if (!block.behind_pointer) return LORVEX_SUCCESS;
    uint16_t section = 0;
    const lorvex_status status = FetchWord(hw, image, image_words, block.word_offset, &section);
    *start =
        lorvex_is_pointer_unset(section) ? kAbsent : uint64_t{section} + block.offset_in_section;
    return status;
}

bool HaveBuffers(const lorvex_protected_block* blocks, uint16_t count) {
    return blocks != nullptr && std::all_of(blocks, blocks + count, [](const auto& block) {
               return block.buffer != nullptr;
           });
}

}  // namespace

lorvex_status lorvex_get_protected_block_size_generic(lorvex_hw* hw, lorvex_protected_block* block,
                                                      const uint16_t* image, uint32_t image_words) {
    VekTraceEntry();
    if (block == nullptr) return LORVEX_FAIL_ARGUMENT;
    if (block->size != 0) return LORVEX_SUCCESS;
    uint16_t section = 0;
    if (block->behind_pointer) {
        const lorvex_status status =
            FetchWord(hw, image, image_words, block->word_offset, &section);
        if (status != LORVEX_SUCCESS || lorvex_is_pointer_unset(section)) return status;
    }

    uint16_t word = 0;
    if (block->kind == LORVEX_BLOCK_SIZED_BY_LENGTH) {
        const lorvex_status status = FetchWord(hw, image, image_words, section, &word);
        if (status == LORVEX_SUCCESS || image == nullptr) block->size = word + 1;
        return status;
    }
    const bool by_word = block->kind == LORVEX_BLOCK_SIZED_BY_WORD;
    if (!by_word && block->kind != LORVEX_BLOCK_SIZED_BY_HIGH_BYTE) return LORVEX_FAIL_ARGUMENT;
    const lorvex_status status =
        FetchWord(hw, image, image_words, section + SECTION_SIZE_WORD, &word);
    if (status == LORVEX_SUCCESS)
        block->size = GetBits(word, by_word ? SIZE_IN_WORD : SIZE_IN_HIGH_BYTE);
    return status;
}

lorvex_status lorvex_read_eeprom_protected_block_generic(lorvex_hw* hw,
                                                         lorvex_protected_block* block,
                                                         const uint16_t* image,
                                                         uint32_t image_words) {
    VekTraceEntry();
    if (!HaveBuffers(block, 1)) return LORVEX_FAIL_ARGUMENT;
    uint64_t start = 0;
    lorvex_status status = Locate(hw, *block, image, image_words, &start);
    if (status != LORVEX_SUCCESS) return status;
    if (image == nullptr) {
        if (start > UINT16_MAX || block->size > UINT16_MAX) return LORVEX_FAIL_EEPROM;
        status = lorvex_read_eeprom_buffer(hw, start, block->size, block->buffer);
        if (status != LORVEX_SUCCESS || !block->behind_pointer) return status;
        // Another port's image may have moved the section and written over its old place.
        uint64_t now = 0;
        status = Locate(hw, *block, nullptr, 0, &now);
        return status == LORVEX_SUCCESS && now != start ? LORVEX_FAIL_EEPROM : status;
    }
    if (start + block->size > image_words) return LORVEX_FAIL_ARGUMENT;
    std::copy_n(image + start, block->size, block->buffer);
    return LORVEX_SUCCESS;
}

lorvex_status lorvex_read_protected_blocks_generic(lorvex_hw* hw, lorvex_protected_block* blocks,
                                                   uint16_t count, const uint16_t* image,
                                                   uint32_t image_words) {
    VekTraceEntry();
    lorvex_status status = HaveBuffers(blocks, count) ? LORVEX_SUCCESS : LORVEX_FAIL_ARGUMENT;
    for (uint16_t i = 0; i < count && status == LORVEX_SUCCESS; ++i) {
        status = lorvex_read_eeprom_protected_block_generic(hw, &blocks[i], image, image_words);
    }
    return status;
}

lorvex_status lorvex_write_eeprom_protected_block_generic(lorvex_hw* hw,
                                                          lorvex_protected_block* block,
                                                          uint16_t* image, uint32_t image_words) {
    VekTraceEntry();
    if (!HaveBuffers(block, 1)) return LORVEX_FAIL_ARGUMENT;
    uint64_t start = 0;
    lorvex_status status = Locate(hw, *block, image, image_words, &start);
    if (status != LORVEX_SUCCESS) return status;
    uint64_t on_device = start;
    if (image != nullptr && start != kAbsent) {
        if (start + block->size > image_words) return LORVEX_FAIL_ARGUMENT;
        status = Locate(hw, *block, nullptr, 0, &on_device);  // the image may have moved it
        if (status != LORVEX_SUCCESS) return status;
    }
    if (on_device == kAbsent) {
        return VekTraceFailure(LORVEX_FAIL_EEPROM, VEK_TRACE_HARDWARE_CODE,
                               "%s: Error. Cannot merge record %d", __func__, block->word_offset);
    }

    for (uint32_t i = 0; i < block->size && status == LORVEX_SUCCESS; ++i) {
        uint16_t word = 0;
        status = lorvex_read_word(hw, on_device + i, &word);
        if (status != LORVEX_SUCCESS) break;
        word = (word & ~block->protected_mask) | (block->buffer[i] & block->protected_mask);
        if (image != nullptr) {
            image[start + i] = word;
        } else {
            status = lorvex_write_word(hw, start + i, word);
        }
    }
    return status;
}

lorvex_status lorvex_write_protected_blocks_generic(lorvex_hw* hw, lorvex_protected_block* blocks,
                                                    uint16_t count, uint16_t* image,
                                                    uint32_t image_words) {
    VekTraceEntry();
    lorvex_status status = HaveBuffers(blocks, count) ? LORVEX_SUCCESS : LORVEX_FAIL_ARGUMENT;
    for (uint16_t i = 0; i < count && status == LORVEX_SUCCESS; ++i) {
        status = lorvex_write_eeprom_protected_block_generic(hw, &blocks[i], image, image_words);
    }
    return status;
}

lorvex_status lorvex_get_protected_blocks_from_table(lorvex_hw* hw,
                                                     const lorvex_protected_block* table,
                                                     uint32_t rows, lorvex_protected_block* blocks,
                                                     uint16_t* count, uint32_t kinds,
                                                     const uint16_t* image, uint32_t image_words) {
    VekTraceEntry();
    uint16_t found = 0;
    for (const lorvex_protected_block* row = table; row != table + rows; ++row) {
        if ((row->kind & kinds) == 0) continue;
        uint64_t start = 0;
        lorvex_status status = Locate(hw, *row, nullptr, 0, &start);
        if (status != LORVEX_SUCCESS) return status;
        if (start == kAbsent) continue;
        if (blocks != nullptr) {
            if (found >= *count) return LORVEX_FAIL_NO_SPACE;
            blocks[found] = *row;
            status = lorvex_get_protected_block_size(hw, &blocks[found], image, image_words);
            if (status != LORVEX_SUCCESS) return status;
        }
        ++found;
    }
    if (blocks == nullptr) *count = found;
    return LORVEX_SUCCESS;
}
