#include "module0/hardware/common/dovra_protected_blocks.h"

#include <algorithm>

#include "module0/hardware/common/dovra_glue.h"
#include "module0/hardware/common/dovra_nvm.h"
#include "module0/hardware/dovra_api.h"

namespace {

constexpr uint32_t SECTION_SIZE_WORD = 1;
constexpr BIT_FIELD SIZE_IN_WORD = Bits(15, 1);  // bytes, so without the lowest bit: words
constexpr BIT_FIELD SIZE_IN_HIGH_BYTE = Bits(15, 9);

constexpr uint64_t kAbsent = uint64_t{1} << 40;  // beyond every NVM and image

dovra_status FetchWord(dovra_hw* hw, const uint16_t* image, uint32_t image_words, uint32_t offset,
                       uint16_t* word) {
    if (image == nullptr) return dovra_read_nvm_word(hw, offset, word);
    if (offset >= image_words) return DOVRA_FAIL_ARGUMENT;
    *word = image[offset];
    return DOVRA_SUCCESS;
}

// The first word of the block's area, or kAbsent.
dovra_status Locate(dovra_hw* hw, const dovra_protected_block& block, const uint16_t* image,
                    uint32_t image_words, uint64_t* start) {
    *start = block.word_offset;
    if (!block.is_pointer) return DOVRA_SUCCESS;
    uint16_t section = 0;
    const dovra_status status = FetchWord(hw, image, image_words, block.word_offset, &section);
    *start = dovra_is_nvm_word_unset(section) ? kAbsent : uint64_t{section} + block.block_offset;
    return status;
}

bool HasData(const dovra_protected_block* blocks, uint16_t count) {
    return blocks != nullptr && std::all_of(blocks, blocks + count, [](const auto& block) {
               return block.data != nullptr;
           });
}

}  // namespace

dovra_status dovra_get_protected_block_size_generic(dovra_hw* hw, dovra_protected_block* block,
                                                    const uint16_t* image, uint32_t image_words) {
    VekTraceEntry();
    if (block == nullptr) return DOVRA_FAIL_ARGUMENT;
    if (block->size != 0) return DOVRA_SUCCESS;
    uint16_t section = 0;
    if (block->is_pointer) {
        const dovra_status status = FetchWord(hw, image, image_words, block->word_offset, &section);
        if (status != DOVRA_SUCCESS || dovra_is_nvm_word_unset(section)) return status;
    }
    const bool by_word = block->kind == DOVRA_BLOCK_SIZED_BY_WORD;
    if (!by_word && block->kind != DOVRA_BLOCK_SIZED_BY_HIGH_BYTE) return DOVRA_FAIL_ARGUMENT;
    uint16_t word = 0;
    const dovra_status status =
        FetchWord(hw, image, image_words, section + SECTION_SIZE_WORD, &word);
    if (status == DOVRA_SUCCESS)
        block->size = GetBits(word, by_word ? SIZE_IN_WORD : SIZE_IN_HIGH_BYTE);
    return status;
}

dovra_status dovra_read_protected_block_generic(dovra_hw* hw, dovra_protected_block* block,
                                                const uint16_t* image, uint32_t image_words) {
    VekTraceEntry();
    if (!HasData(block, 1)) return DOVRA_FAIL_ARGUMENT;
    uint64_t start = 0;
    const dovra_status status = Locate(hw, *block, image, image_words, &start);
    if (status != DOVRA_SUCCESS) return status;
    if (image == nullptr) {
        if (start > UINT16_MAX || block->size > UINT16_MAX) return DOVRA_FAIL_NVM;
        return dovra_read_nvm(hw, start, block->size, block->data);
    }
    if (start + block->size > image_words) return DOVRA_FAIL_ARGUMENT;
    std::copy_n(image + start, block->size, block->data);
    return DOVRA_SUCCESS;
}

dovra_status dovra_read_protected_blocks_generic(dovra_hw* hw, dovra_protected_block* blocks,
                                                 uint16_t count, const uint16_t* image,
                                                 uint32_t image_words) {
    VekTraceEntry();
    dovra_status status = HasData(blocks, count) ? DOVRA_SUCCESS : DOVRA_FAIL_ARGUMENT;
    for (uint16_t i = 0; i < count && status == DOVRA_SUCCESS; ++i) {
        status = dovra_read_protected_block_generic(hw, &blocks[i], image, image_words);
    }
    return status;
}

dovra_status dovra_write_protected_block_generic(dovra_hw* hw, dovra_protected_block* block,
                                                 uint16_t* image, uint32_t image_words) {
    VekTraceEntry();
    if (!HasData(block, 1)) return DOVRA_FAIL_ARGUMENT;
    uint64_t start = 0;
    dovra_status status = Locate(hw, *block, image, image_words, &start);
    if (status != DOVRA_SUCCESS) return status;
    uint64_t on_device = start;
    if (image != nullptr && start != kAbsent) {
        if (start + block->size > image_words) return DOVRA_FAIL_ARGUMENT;
        status = Locate(hw, *block, nullptr, 0, &on_device);  // the image may have moved it
        if (status != DOVRA_SUCCESS) return status;
    }
    if (on_device == kAbsent) {
        return VekTraceFailure(DOVRA_FAIL_NVM, VEK_TRACE_HARDWARE_CODE,
                               "%s: Error. Cannot merge record %d", __func__, block->word_offset);
    }

    for (uint32_t i = 0; i < block->size && status == DOVRA_SUCCESS; ++i) {
        uint16_t word = 0;
        status = dovra_read_nvm_word(hw, on_device + i, &word);
        if (status != DOVRA_SUCCESS) break;
        word = (word & ~block->mask) | (block->data[i] & block->mask);
        if (image != nullptr) {
            image[start + i] = word;
        } else {
            status = dovra_write_nvm(hw, start + i, 1, &word);
        }
    }
    return status;
}

dovra_status dovra_write_protected_blocks_generic(dovra_hw* hw, dovra_protected_block* blocks,
                                                  uint16_t count, uint16_t* image,
                                                  uint32_t image_words) {
    VekTraceEntry();
    dovra_status status = HasData(blocks, count) ? DOVRA_SUCCESS : DOVRA_FAIL_ARGUMENT;
    for (uint16_t i = 0; i < count && status == DOVRA_SUCCESS; ++i) {
        status = dovra_write_protected_block_generic(hw, &blocks[i], image, image_words);
    }
    return status;
}

dovra_status dovra_get_protected_blocks_from_table(dovra_hw* hw, const dovra_protected_block* table,
                                                   uint16_t rows, dovra_protected_block* blocks,
                                                   uint16_t* count, uint32_t kinds,
                                                   const uint16_t* image, uint32_t image_words) {
    VekTraceEntry();
    uint16_t found = 0;
    for (const dovra_protected_block* row = table; row != table + rows; ++row) {
        if ((row->kind & kinds) == 0) continue;
        uint64_t start = 0;
        dovra_status status = Locate(hw, *row, nullptr, 0, &start);
        if (status != DOVRA_SUCCESS) return status;
        if (start == kAbsent) continue;
        if (blocks != nullptr) {
            if (found >= *count) return DOVRA_FAIL_NO_SPACE;
            blocks[found] = *row;
            status = dovra_get_protected_block_size(hw, &blocks[found], image, image_words);
            if (status != DOVRA_SUCCESS) return status;
        }
        ++found;
    }
    if (blocks == nullptr) *count = found;
    return DOVRA_SUCCESS;
}
