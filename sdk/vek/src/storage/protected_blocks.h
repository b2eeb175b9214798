// The areas of an adapter's configuration memory that are carried over when an image is written.
// 1 and 10 GbE describe them alike; each family has its own tables, accesses and statuses.
// A null `image` means the adapter's own memory. A section whose pointer is 0 or 0xFFFF is absent.
// Whatever lies outside the `image_words` of an image gives BadArgument.
#pragma once
#include <cstdint>

#include "family_status.h"
#include "vek/status.h"

struct PROTECTED_BLOCK {
    uint32_t word_offset;  // of the block, or of the pointer to its section
    uint32_t kind;         // one bit
    bool is_pointer;
    uint32_t block_offset;  // in the section
    uint32_t size;          // words; 0: to be computed by kind
    uint32_t mask;          // the bits of each word that are kept
    uint16_t* data;         // the caller's, for the saved words
};

// The kinds whose size stands in their section.
constexpr uint32_t BLOCK_SIZED_BY_WORD = 0x0080;       // bytes, in the second word
constexpr uint32_t BLOCK_SIZED_BY_LENGTH = 0x0200;     // the words behind the first
constexpr uint32_t BLOCK_SIZED_BY_HIGH_BYTE = 0x1000;  // bytes, in the second word's upper half

// The hardware code of a family. `hw` is its record of the adapter.
struct PROTECTED_BLOCK_FAMILY {
    FAMILY_STATUS (*ReadWord)(void* hw, uint64_t word, uint16_t* value);
    FAMILY_STATUS (*ReadWords)(void* hw, uint16_t first, uint16_t count, uint16_t* words);
    FAMILY_STATUS (*WriteWord)(void* hw, uint64_t word, uint16_t value);
    FAMILY_STATUS(*GetSize)
    (void* hw, PROTECTED_BLOCK* block, const uint16_t* image, uint32_t image_words);
    FAMILY_STATUS(*List)
    (void* hw, PROTECTED_BLOCK* blocks, uint16_t* count, uint32_t kinds, const uint16_t* image,
     uint32_t image_words);
    FAMILY_STATUS(*Read)
    (void* hw, PROTECTED_BLOCK* blocks, uint16_t count, const uint16_t* image,
     uint32_t image_words);
    FAMILY_STATUS(*Write)
    (void* hw, PROTECTED_BLOCK* blocks, uint16_t count, uint16_t* image, uint32_t image_words);
    bool HasLengthWords;  // knows BLOCK_SIZED_BY_LENGTH
    FAMILY_STATUS MemoryFailed;
    FAMILY_STATUS BadArgument;
    FAMILY_STATUS NoSpace;
};

// Makes a family's own function one of those above.
template <auto Function>
struct FAMILY_CALL;
template <typename Status, typename Hw, typename... Arguments,
          Status (*Function)(Hw* hw, Arguments...)>
struct FAMILY_CALL<Function> {
    static FAMILY_STATUS Call(void* hw, Arguments... arguments) {
        return FAMILY_STATUS{Function(static_cast<Hw*>(hw), arguments...)};
    }
};

// Fills in a size of 0; it stays 0 for an absent section, and means nothing after a failure.
FAMILY_STATUS _VekGetProtectedBlockSize(const PROTECTED_BLOCK_FAMILY& family, void* hw,
                                        PROTECTED_BLOCK* block, const uint16_t* image,
                                        uint32_t image_words);

// Into the `data` of the block.
FAMILY_STATUS _VekReadProtectedBlock(const PROTECTED_BLOCK_FAMILY& family, void* hw,
                                     const PROTECTED_BLOCK* block, const uint16_t* image,
                                     uint32_t image_words);

// The bits of the mask come from `data`. The others come from the adapter's own copy of the area,
// also when the result goes into an image; so a section must be present in both.
FAMILY_STATUS _VekWriteProtectedBlock(const PROTECTED_BLOCK_FAMILY& family, void* hw,
                                      const PROTECTED_BLOCK* block, uint16_t* image,
                                      uint32_t image_words,
                                      const char* function = __builtin_FUNCTION());

// The rows of these `kinds` whose section the adapter has. Without `blocks`, *count becomes their
// number; else it is the room in `blocks`, which get the rows with their sizes in the image.
FAMILY_STATUS _VekGetProtectedBlocksFromTable(const PROTECTED_BLOCK_FAMILY& family, void* hw,
                                              const PROTECTED_BLOCK* table, uint32_t rows,
                                              PROTECTED_BLOCK* blocks, uint16_t* count,
                                              uint32_t kinds, const uint16_t* image,
                                              uint32_t image_words);

// Runs `transfer(block)` on one after the other until it fails, and on none when one has no `data`.
template <typename Status, typename Transfer>
Status TransferProtectedBlocks(PROTECTED_BLOCK* blocks, uint16_t count, Status bad_argument,
                               Transfer transfer) {
    if (blocks == nullptr) return bad_argument;
    for (uint16_t i = 0; i < count; ++i) {
        if (blocks[i].data == nullptr) return bad_argument;
    }
    Status status{0};
    for (uint16_t i = 0; i < count && status == Status{0}; ++i) status = transfer(&blocks[i]);
    return status;
}

// Carries the blocks of `current` (null: of the adapter) into the image; both have `word_count`
// words. `blocks` is null, or `block_count` of the caller's blocks in place of those of `kinds`;
// their `data` is then the caller's to free with VekFreeMemory, after a failure too.
VEK_STATUS _VekMergeProtectedBlocks(const PROTECTED_BLOCK_FAMILY& family, void* hw, uint16_t* image,
                                    const uint16_t* current, uint32_t word_count, uint32_t kinds,
                                    void* blocks, uint32_t block_count);
