#include "storage/protected_blocks.h"

#include <algorithm>
#include <span>

#include "vek/os.h"
#include "vek/registers.h"

namespace {

constexpr FAMILY_STATUS kSuccess{0};

constexpr BIT_FIELD SIZE_IN_WORD = Bits(15, 1);  // bytes, so without the lowest bit: words
constexpr BIT_FIELD SIZE_IN_HIGH_BYTE = Bits(15, 9);

constexpr uint64_t kAbsent = uint64_t{1} << 40;  // beyond every memory and image

// An image, or without one the adapter's own memory.
struct SOURCE {
    const PROTECTED_BLOCK_FAMILY& Family;
    void* Hw;
    const uint16_t* Image = nullptr;
    uint32_t ImageWords = 0;
};

FAMILY_STATUS FetchWord(const SOURCE& source, uint64_t offset, uint16_t* word) {
    if (source.Image == nullptr) return source.Family.ReadWord(source.Hw, offset, word);
    if (offset >= source.ImageWords) return source.Family.BadArgument;
    *word = source.Image[offset];
    return kSuccess;
}

// The first word of the block's section: 0 for a block without one, or kAbsent.
FAMILY_STATUS FindSection(const SOURCE& source, const PROTECTED_BLOCK& block, uint64_t* section) {
    *section = 0;
    if (!block.is_pointer) return kSuccess;
    uint16_t pointer = 0;
    const FAMILY_STATUS status = FetchWord(source, block.word_offset, &pointer);
    *section = pointer == 0 || pointer == 0xFFFF ? kAbsent : pointer;
    return status;
}

// The first word of the block's area; from kAbsent on there is none.
FAMILY_STATUS FindStart(const SOURCE& source, const PROTECTED_BLOCK& block, uint64_t* start) {
    const FAMILY_STATUS status = FindSection(source, block, start);
    *start += block.is_pointer ? block.block_offset : block.word_offset;
    return status;
}

// ---- Merging

using BLOCKS = std::span<PROTECTED_BLOCK>;

// What a merge works on. `Current` is null for the adapter's own memory.
struct MERGE {
    const PROTECTED_BLOCK_FAMILY& Family;
    void* Hw;
    uint16_t* Image;
    const uint16_t* Current;
    uint32_t WordCount;
};

// The caller frees the list's memory, after a failure too.
VEK_STATUS ListBlocks(const MERGE& merge, uint32_t kinds, const uint16_t* image, const char* which,
                      BLOCKS* list) {
    uint16_t count = 0;
    const auto get = [&](PROTECTED_BLOCK* blocks) {
        return merge.Family.List(merge.Hw, blocks, &count, kinds, image, merge.WordCount);
    };
    if (get(nullptr) != kSuccess) return VEK_NOT_IMPLEMENTED;
    PROTECTED_BLOCK* blocks = VekAllocate<PROTECTED_BLOCK>(count);
    if (blocks == nullptr) return VEK_NOT_ENOUGH_SPACE;
    *list = {blocks, count};
    if (get(blocks) == kSuccess) return VEK_SUCCESS;
    return VekTraceFailure(VEK_EEPROM_READ_FAILED, VEK_TRACE_EEPROM,
                           "Error: Cannot read %s EEPROM blocks!\n", which);
}

VEK_STATUS CompareSizes(BLOCKS fresh, BLOCKS kept) {
    if (fresh.size() != kept.size()) {
        return VekTraceFailure(VEK_EEPROM_MERGE_FAILED, VEK_TRACE_EEPROM,
                               "Cannot merge config data with new EEPROM image!\n");
    }
    for (uint32_t i = 0; i < kept.size(); ++i) {
        if (fresh[i].size == kept[i].size) continue;
        return VekTraceFailure(VEK_EEPROM_MERGE_FAILED, VEK_TRACE_EEPROM,
                               "Block size mismatch at block %d!\n", i);
    }
    return VEK_SUCCESS;
}

// Leaves its buffers in both lists.
VEK_STATUS MergeLists(const MERGE& merge, BLOCKS fresh, BLOCKS kept) {
    const VEK_STATUS status = CompareSizes(fresh, kept);
    if (status != VEK_SUCCESS) return status;
    for (uint32_t i = 0; i < kept.size(); ++i) {
        fresh[i].data = kept[i].data = VekAllocate<uint16_t>(kept[i].size);
        if (kept[i].data == nullptr) return VEK_NOT_ENOUGH_SPACE;
    }
    if (merge.Family.Read(merge.Hw, kept.data(), kept.size(), merge.Current, merge.WordCount) !=
        kSuccess) {
        return VekTraceFailure(VEK_EEPROM_READ_FAILED, VEK_TRACE_EEPROM,
                               "Error: Cannot read current EEPROM blocks content!\n");
    }
    if (merge.Family.Write(merge.Hw, fresh.data(), fresh.size(), merge.Image, merge.WordCount) !=
        kSuccess) {
        return VekTraceFailure(VEK_EEPROM_READ_FAILED, VEK_TRACE_EEPROM,
                               "Error: Cannot write current EEPROM blocks content!\n");
    }
    return VEK_SUCCESS;
}

VEK_STATUS MergeKinds(const MERGE& merge, uint32_t kinds) {
    BLOCKS fresh;
    BLOCKS kept;
    VEK_STATUS status = ListBlocks(merge, kinds, merge.Image, "new", &fresh);
    if (status == VEK_SUCCESS) status = ListBlocks(merge, kinds, merge.Current, "current", &kept);
    if (status == VEK_SUCCESS) status = MergeLists(merge, fresh, kept);
    for (const PROTECTED_BLOCK& block : kept) VekFreeMemory(block.data);
    VekFreeMemory(kept.data());
    VekFreeMemory(fresh.data());
    return status;
}

}  // namespace

FAMILY_STATUS _VekGetProtectedBlockSize(const PROTECTED_BLOCK_FAMILY& family, void* hw,
                                        PROTECTED_BLOCK* block, const uint16_t* image,
                                        uint32_t image_words) {
    if (block == nullptr) return family.BadArgument;
    if (block->size != 0) return kSuccess;
    const SOURCE source = {family, hw, image, image_words};
    uint64_t section = 0;
    FAMILY_STATUS status = FindSection(source, *block, &section);
    if (status != kSuccess || section == kAbsent) return status;

    uint16_t word = 0;
    if (block->kind == BLOCK_SIZED_BY_LENGTH && family.HasLengthWords) {
        status = FetchWord(source, section, &word);
        if (status == kSuccess || image == nullptr) block->size = word + 1;
        return status;
    }
    const bool by_word = block->kind == BLOCK_SIZED_BY_WORD;
    if (!by_word && block->kind != BLOCK_SIZED_BY_HIGH_BYTE) return family.BadArgument;
    status = FetchWord(source, section + 1, &word);
    if (status == kSuccess) block->size = GetBits(word, by_word ? SIZE_IN_WORD : SIZE_IN_HIGH_BYTE);
    return status;
}

FAMILY_STATUS _VekReadProtectedBlock(const PROTECTED_BLOCK_FAMILY& family, void* hw,
                                     const PROTECTED_BLOCK* block, const uint16_t* image,
                                     uint32_t image_words) {
    if (block == nullptr || block->data == nullptr) return family.BadArgument;
    const SOURCE source = {family, hw, image, image_words};
    uint64_t start = 0;
    FAMILY_STATUS status = FindStart(source, *block, &start);
    if (status != kSuccess) return status;
    if (image != nullptr) {
        if (start + block->size > image_words) return family.BadArgument;
        std::copy_n(image + start, block->size, block->data);
        return kSuccess;
    }
    if (start > UINT16_MAX || block->size > UINT16_MAX) return family.MemoryFailed;
    status = family.ReadWords(hw, start, block->size, block->data);
    if (status != kSuccess || !block->is_pointer) return status;
    // Another port's image may have moved the section and written over its old place.
    uint64_t now = 0;
    status = FindStart(source, *block, &now);
    return status == kSuccess && now != start ? family.MemoryFailed : status;
}

FAMILY_STATUS _VekWriteProtectedBlock(const PROTECTED_BLOCK_FAMILY& family, void* hw,
                                      const PROTECTED_BLOCK* block, uint16_t* image,
                                      uint32_t image_words, const char* function) {
    if (block == nullptr || block->data == nullptr) return family.BadArgument;
    uint64_t start = 0;
    FAMILY_STATUS status = FindStart({family, hw, image, image_words}, *block, &start);
    if (status != kSuccess) return status;
    uint64_t on_device = start;
    if (image != nullptr && start < kAbsent) {
        if (start + block->size > image_words) return family.BadArgument;
        status = FindStart({family, hw}, *block, &on_device);  // the image may have moved it
        if (status != kSuccess) return status;
    }
    if (on_device >= kAbsent) {
        return VekTraceFailure(family.MemoryFailed, VEK_TRACE_HARDWARE_CODE,
                               "%s: Error. Cannot merge record %d", function, block->word_offset);
    }

    for (uint32_t i = 0; i < block->size && status == kSuccess; ++i) {
        uint16_t word = 0;
        status = family.ReadWord(hw, on_device + i, &word);
        if (status != kSuccess) break;
        word = (word & ~block->mask) | (block->data[i] & block->mask);
        if (image != nullptr) {
            image[start + i] = word;
        } else {
            status = family.WriteWord(hw, start + i, word);
        }
    }
    return status;
}

FAMILY_STATUS _VekGetProtectedBlocksFromTable(const PROTECTED_BLOCK_FAMILY& family, void* hw,
                                              const PROTECTED_BLOCK* table, uint32_t rows,
                                              PROTECTED_BLOCK* blocks, uint16_t* count,
                                              uint32_t kinds, const uint16_t* image,
                                              uint32_t image_words) {
    uint16_t found = 0;
    for (const PROTECTED_BLOCK& row : std::span(table, rows)) {
        if ((row.kind & kinds) == 0) continue;
        uint64_t section = 0;
        FAMILY_STATUS status = FindSection({family, hw}, row, &section);
        if (status != kSuccess) return status;
        if (section == kAbsent) continue;
        if (blocks != nullptr) {
            if (found >= *count) return family.NoSpace;
            blocks[found] = row;
            status = family.GetSize(hw, &blocks[found], image, image_words);
            if (status != kSuccess) return status;
        }
        ++found;
    }
    if (blocks == nullptr) *count = found;
    return kSuccess;
}

VEK_STATUS _VekMergeProtectedBlocks(const PROTECTED_BLOCK_FAMILY& family, void* hw, uint16_t* image,
                                    const uint16_t* current, uint32_t word_count, uint32_t kinds,
                                    void* blocks, uint32_t block_count) {
    const MERGE merge = {family, hw, image, current, word_count};
    if (blocks == nullptr) return MergeKinds(merge, kinds);
    if (block_count > UINT16_MAX) return VEK_INVALID_PARAMETER;
    const BLOCKS given = {static_cast<PROTECTED_BLOCK*>(blocks), block_count};
    return MergeLists(merge, given, given);
}
