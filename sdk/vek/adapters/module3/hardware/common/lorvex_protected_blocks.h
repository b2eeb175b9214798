// The areas of an EEPROM that are carried over when an image is written.
// A null `image` means the adapter's own EEPROM. A section whose pointer is 0 or 0xFFFF is absent.
// Whatever lies outside the `image_words` of an image gives LORVEX_FAIL_ARGUMENT.
#pragma once
#include <cstdint>

#include "module3/hardware/lorvex_hw.h"

// The kinds whose size stands in their section.
constexpr uint32_t LORVEX_BLOCK_SIZED_BY_WORD = 0x0080;    // bytes, in the second word
constexpr uint32_t LORVEX_BLOCK_SIZED_BY_LENGTH = 0x0200;  // the words behind the first
constexpr uint32_t LORVEX_BLOCK_SIZED_BY_HIGH_BYTE =
    0x1000;  // bytes, in the second word's upper half

// Fills in a size of 0; it stays 0 for an absent section, and means nothing after a failure.
lorvex_status lorvex_get_protected_block_size_generic(lorvex_hw* hw, lorvex_protected_block* block,
                                                      const uint16_t* image, uint32_t image_words);

// Into the `buffer` of each block.
lorvex_status lorvex_read_eeprom_protected_block_generic(lorvex_hw* hw,
                                                         lorvex_protected_block* block,
                                                         const uint16_t* image,
                                                         uint32_t image_words);
lorvex_status lorvex_read_protected_blocks_generic(lorvex_hw* hw, lorvex_protected_block* blocks,
                                                   uint16_t count, const uint16_t* image,
                                                   uint32_t image_words);

// The bits of the mask come from `buffer`. The others come from the adapter's own copy of the area,
// also when the result goes into an image; so a section must be present in both.
lorvex_status lorvex_write_eeprom_protected_block_generic(lorvex_hw* hw,
                                                          lorvex_protected_block* block,
                                                          uint16_t* image, uint32_t image_words);
lorvex_status lorvex_write_protected_blocks_generic(lorvex_hw* hw, lorvex_protected_block* blocks,
                                                    uint16_t count, uint16_t* image,
                                                    uint32_t image_words);

// The rows of these `kinds` whose section the adapter has. Without `blocks`, *count becomes their
// number; else it is the room in `blocks`, which get the rows with their sizes in the image.
lorvex_status lorvex_get_protected_blocks_from_table(lorvex_hw* hw,
                                                     const lorvex_protected_block* table,
                                                     uint32_t rows, lorvex_protected_block* blocks,
                                                     uint16_t* count, uint32_t kinds,
                                                     const uint16_t* image, uint32_t image_words);
