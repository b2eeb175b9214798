#include "module5/shadow_ram/brenq_protected_blocks.h"

#include <algorithm>
#include <iterator>
#include <span>

#include "module5/hardware/brenq_nvm.h"
#include "module5/hardware/brenq_osdep.h"
#include "module5/shadow_ram/brenq_nvm_map.h"
#include "storage/flash_transfer.h"
#include "vek/os.h"

namespace {

constexpr uint16_t kAllBits = 0xFFFF;

constexpr brenq_protected_block kProtectedBlocks[] = {
    {0x17, BRENQ_BLOCK_BOOT, true, 0, 0, kAllBits, nullptr},
    {0x30, BRENQ_BLOCK_SETTINGS, true, 0, 0, kAllBits, nullptr},
    {0x31, BRENQ_BLOCK_SETTINGS, true, 0, 0, kAllBits, nullptr},
    {0x33, BRENQ_BLOCK_SETTINGS, false, 0, 1, kAllBits, nullptr},
    {0x37, BRENQ_BLOCK_MORE_SETTINGS, true, 0, 0, kAllBits, nullptr},
};

// The words of an image or, without one, of the device.
struct source {
    brenq_hw* hw;
    const uint16_t* image;
    uint32_t word_count;
    // A read that takes the lock by itself would let go of the caller's.
    bool lock_held = OwnsFlash(hw->adapter);

    uint32_t size() const { return image != nullptr ? word_count : hw->nvm.shadow_ram_words; }
};

brenq_status read_words(const source& from, uint32_t word, uint32_t count, uint16_t* values) {
    if (!RangeFits(word, count, from.size())) return BRENQ_BAD_PARAMETER;
    if (from.image != nullptr) {
        std::copy_n(from.image + word, count, values);
        return BRENQ_SUCCESS;
    }
    if (count == 0) return BRENQ_SUCCESS;
    const auto read = from.lock_held ? brenq_read_nvm_buffer_held : brenq_read_nvm_buffer;
    auto wanted = static_cast<uint16_t>(count);
    return read(from.hw, static_cast<uint16_t>(word), &wanted, values);
}

// *pointer is the value of the block's pointer word; 0 for a block that has none.
brenq_status find_start(const source& in, const brenq_protected_block& block, uint16_t* pointer,
                        uint32_t* start) {
    *pointer = 0;
    *start = block.word;
    if (!block.is_pointer) return BRENQ_SUCCESS;
    const brenq_status status = read_words(in, block.word, 1, pointer);
    if (status != BRENQ_SUCCESS) return status;
    if (block.offset > UINT32_MAX - *pointer) return BRENQ_BAD_PARAMETER;
    *start = *pointer + block.offset;
    return BRENQ_SUCCESS;
}

bool is_absent(const brenq_protected_block& block, uint16_t pointer) {
    return block.is_pointer && _VekBrenqPointsNowhere(pointer);
}

brenq_status is_on_device(brenq_hw* hw, const brenq_protected_block& block, bool* present) {
    uint16_t pointer = 0;
    uint32_t start = 0;
    const brenq_status status = find_start({hw, nullptr, 0}, block, &pointer, &start);
    *present = !is_absent(block, pointer);
    return status;
}

brenq_status read_size(const source& from, uint32_t kind, uint32_t start, uint32_t* size) {
    const bool boot = kind == BRENQ_BLOCK_BOOT;
    if (!boot && kind != BRENQ_BLOCK_SETTINGS && kind != BRENQ_BLOCK_MORE_SETTINGS) {
        return BRENQ_BAD_PARAMETER;
    }
    uint16_t length = 0;
    const brenq_status status = read_words(from, boot ? start + 1 : start, 1, &length);
    if (status == BRENQ_SUCCESS) *size = boot ? length / sizeof(uint16_t) : length + 1;
    return status;
}

brenq_status merge_word(const source& device, const brenq_protected_block& block, uint32_t word,
                        uint16_t saved, uint16_t* image) {
    uint16_t current = 0;
    const brenq_status status = read_words(device, word, 1, &current);
    if (status != BRENQ_SUCCESS) return status;
    const auto merged = static_cast<uint16_t>((current & ~block.mask) | (saved & block.mask));
    if (image == nullptr) return __brenq_write_nvm_word(device.hw, word, &merged);
    image[word] = merged;
    return BRENQ_SUCCESS;
}

template <typename Transfer>
brenq_status transfer_all(const brenq_protected_block* blocks, uint16_t count, Transfer transfer) {
    if (blocks == nullptr) return BRENQ_BAD_PARAMETER;
    const std::span all(blocks, count);
    if (std::ranges::count(all, nullptr, &brenq_protected_block::data) != 0) {
        return BRENQ_BAD_PARAMETER;
    }
    for (const brenq_protected_block& block : all) {
        const brenq_status status = transfer(&block);
        if (status != BRENQ_SUCCESS) return status;
    }
    return BRENQ_SUCCESS;
}

}  // namespace

brenq_status brenq_get_protected_blocks(brenq_hw* hw, brenq_protected_block* blocks,
                                        uint16_t* count, uint32_t kinds, const uint16_t* image,
                                        uint32_t word_count) {
    VekTraceEntry();
    if (count == nullptr) return BRENQ_BAD_PARAMETER;
    return brenq_get_protected_blocks_from_table(hw, kProtectedBlocks, std::size(kProtectedBlocks),
                                                 blocks, count, kinds, image, word_count);
}

brenq_status brenq_get_protected_blocks_from_table(brenq_hw* hw, const brenq_protected_block* table,
                                                   uint16_t rows, brenq_protected_block* blocks,
                                                   uint16_t* count, uint32_t kinds,
                                                   const uint16_t* image, uint32_t word_count) {
    VekTraceEntry();
    if (table == nullptr || count == nullptr) return BRENQ_BAD_PARAMETER;
    uint16_t found = 0;
    for (const brenq_protected_block& row : std::span(table, rows)) {
        if ((row.kind & kinds) == 0) continue;
        bool present = false;
        brenq_status status = is_on_device(hw, row, &present);
        if (status != BRENQ_SUCCESS) return status;
        if (!present) continue;
        if (blocks != nullptr) {
            if (found == *count) return BRENQ_TOO_MANY_BLOCKS;
            blocks[found] = row;
            status = brenq_get_protected_block_size(hw, &blocks[found], image, word_count);
            if (status != BRENQ_SUCCESS) return status;
        }
        ++found;
    }
    if (blocks == nullptr) *count = found;
    return BRENQ_SUCCESS;
}

brenq_status brenq_get_protected_block_size(brenq_hw* hw, brenq_protected_block* block,
                                            const uint16_t* image, uint32_t word_count) {
    VekTraceEntry();
    if (block == nullptr) return BRENQ_BAD_PARAMETER;
    if (block->size != 0 || !block->is_pointer) return BRENQ_SUCCESS;
    const source from = {hw, image, word_count};
    uint16_t pointer = 0;
    const brenq_status status = read_words(from, block->word, 1, &pointer);
    if (status != BRENQ_SUCCESS || _VekBrenqPointsNowhere(pointer)) return status;
    return read_size(from, block->kind, pointer, &block->size);
}

brenq_status brenq_read_protected_block(brenq_hw* hw, const brenq_protected_block* block,
                                        const uint16_t* image, uint32_t word_count) {
    VekTraceEntry();
    if (block == nullptr || block->data == nullptr) return BRENQ_BAD_PARAMETER;
    const source from = {hw, image, word_count};
    uint16_t pointer = 0;
    uint32_t start = 0;
    const brenq_status status = find_start(from, *block, &pointer, &start);
    return status != BRENQ_SUCCESS ? status : read_words(from, start, block->size, block->data);
}

brenq_status brenq_write_protected_block(brenq_hw* hw, const brenq_protected_block* block,
                                         uint16_t* image, uint32_t word_count) {
    VekTraceEntry();
    if (block == nullptr || block->data == nullptr) return BRENQ_BAD_PARAMETER;
    const bool lock_held = image == nullptr || OwnsFlash(hw->adapter);
    const source target = {hw, image, word_count, lock_held};
    const source device = {hw, nullptr, 0, lock_held};
    uint16_t pointer = 0;
    uint32_t start = 0;
    brenq_status status = find_start(target, *block, &pointer, &start);
    if (status != BRENQ_SUCCESS) return status;
    if (is_absent(*block, pointer)) {
        brenq_trace("%s: Error. Cannot merge record %d", __func__, block->word);
        return BRENQ_BAD_CONFIGURATION;
    }
    if (!RangeFits(start, block->size, std::min(target.size(), device.size()))) {
        return BRENQ_BAD_PARAMETER;
    }
    for (uint32_t i = 0; i < block->size && status == BRENQ_SUCCESS; ++i) {
        status = merge_word(device, *block, start + i, block->data[i], image);
    }
    return status;
}

brenq_status brenq_read_protected_blocks(brenq_hw* hw, const brenq_protected_block* blocks,
                                         uint16_t count, const uint16_t* image,
                                         uint32_t word_count) {
    VekTraceEntry();
    return transfer_all(blocks, count, [&](const brenq_protected_block* block) {
        return brenq_read_protected_block(hw, block, image, word_count);
    });
}

brenq_status brenq_write_protected_blocks(brenq_hw* hw, const brenq_protected_block* blocks,
                                          uint16_t count, uint16_t* image, uint32_t word_count) {
    VekTraceEntry();
    return transfer_all(blocks, count, [&](const brenq_protected_block* block) {
        return brenq_write_protected_block(hw, block, image, word_count);
    });
}
