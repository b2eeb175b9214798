// The parts of the shadow RAM that outlive a new image: listing them, and carrying their contents
// from one image into another. Where `image` is null the device takes its place; the caller then
// holds the admin queue, and for a write the NVM's write lock.
//
// The order of use: count the blocks, list them, give each a buffer, read them, write them.
#pragma once
#include <cstdint>

#include "module5/hardware/brenq_hw.h"

// Kinds of block, which a caller combines into a mask.
constexpr uint32_t BRENQ_BLOCK_SETTINGS = 0x40;         // a length word, then that many words
constexpr uint32_t BRENQ_BLOCK_BOOT = 0x80;             // its second word is its length in bytes
constexpr uint32_t BRENQ_BLOCK_MORE_SETTINGS = 0x1000;  // laid out like the first kind

struct brenq_protected_block {
    uint32_t word;  // the pointer to the block, or else its first word
    uint32_t kind;
    bool is_pointer;
    uint32_t offset;  // words from where the pointer points to the protected part
    uint32_t size;    // words; 0: not worked out yet, or absent
    uint16_t mask;    // the bits that a write takes from `data`; the others are the device's
    uint16_t* data;   // `size` words, the caller's
};

// The blocks of these kinds that the DEVICE has, with their sizes in the image. Null `blocks` only
// counts them into *count; else *count is their room and stays as it is.
brenq_status brenq_get_protected_blocks(brenq_hw* hw, brenq_protected_block* blocks,
                                        uint16_t* count, uint32_t kinds, const uint16_t* image,
                                        uint32_t word_count);
brenq_status brenq_get_protected_blocks_from_table(brenq_hw* hw, const brenq_protected_block* table,
                                                   uint16_t rows, brenq_protected_block* blocks,
                                                   uint16_t* count, uint32_t kinds,
                                                   const uint16_t* image, uint32_t word_count);

// Works out a size of 0.
brenq_status brenq_get_protected_block_size(brenq_hw* hw, brenq_protected_block* block,
                                            const uint16_t* image, uint32_t word_count);

// A block that reaches beyond the image or the shadow RAM is BRENQ_BAD_PARAMETER, and untouched.
// One whose pointer is erased cannot be written: BRENQ_BAD_CONFIGURATION.
brenq_status brenq_read_protected_block(brenq_hw* hw, const brenq_protected_block* block,
                                        const uint16_t* image, uint32_t word_count);
brenq_status brenq_write_protected_block(brenq_hw* hw, const brenq_protected_block* block,
                                         uint16_t* image, uint32_t word_count);

// In order, up to the first failure; nothing is done unless every block has a buffer.
brenq_status brenq_read_protected_blocks(brenq_hw* hw, const brenq_protected_block* blocks,
                                         uint16_t count, const uint16_t* image,
                                         uint32_t word_count);
brenq_status brenq_write_protected_blocks(brenq_hw* hw, const brenq_protected_block* blocks,
                                          uint16_t count, uint16_t* image, uint32_t word_count);
