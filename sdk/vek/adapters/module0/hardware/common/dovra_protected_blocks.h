// The areas of an NVM that are carried over when an image is written.
// A null `image` means the adapter's own NVM. A section whose pointer is 0 or 0xFFFF is absent.
// Whatever lies outside the `image_words` of an image gives DOVRA_FAIL_ARGUMENT.
#pragma once
#include <cstdint>

#include "module0/hardware/dovra_hw.h"

// The kinds whose size stands in the second word of their section, in bytes.
constexpr uint32_t DOVRA_BLOCK_SIZED_BY_WORD = 0x0080;
constexpr uint32_t DOVRA_BLOCK_SIZED_BY_HIGH_BYTE = 0x1000;

// Fills in a size of 0; it stays 0 for an absent section.
dovra_status dovra_get_protected_block_size_generic(dovra_hw* hw, dovra_protected_block* block,
                                                    const uint16_t* image, uint32_t image_words);

// Into the `data` of each block.
dovra_status dovra_read_protected_block_generic(dovra_hw* hw, dovra_protected_block* block,
                                                const uint16_t* image, uint32_t image_words);
dovra_status dovra_read_protected_blocks_generic(dovra_hw* hw, dovra_protected_block* blocks,
                                                 uint16_t count, const uint16_t* image,
                                                 uint32_t image_words);

// The bits of the mask come from `data`. The others come from the adapter's own copy of the area,
// also when the result goes into an image; so a section must be present in both.
dovra_status dovra_write_protected_block_generic(dovra_hw* hw, dovra_protected_block* block,
                                                 uint16_t* image, uint32_t image_words);
dovra_status dovra_write_protected_blocks_generic(dovra_hw* hw, dovra_protected_block* blocks,
                                                  uint16_t count, uint16_t* image,
                                                  uint32_t image_words);

// The rows of these `kinds` whose section the adapter has. Without `blocks`, *count becomes their
// number; else it is the room in `blocks`, which get the rows with their sizes in the image.
dovra_status dovra_get_protected_blocks_from_table(dovra_hw* hw, const dovra_protected_block* table,
                                                   uint16_t rows, dovra_protected_block* blocks,
                                                   uint16_t* count, uint32_t kinds,
                                                   const uint16_t* image, uint32_t image_words);
