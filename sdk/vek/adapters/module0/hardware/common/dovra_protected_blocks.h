// The areas of an NVM that are carried over when an image is written: the slots of nvm.ops, over
// storage/protected_blocks.h.
#pragma once
#include <cstdint>

#include "module0/hardware/dovra_hw.h"

// The shared code takes this table by name, and the definition relies on this declaration for its
// external linkage.
extern const PROTECTED_BLOCK_FAMILY DOVRA_PROTECTED_BLOCKS;  // calls the slots

dovra_status dovra_get_protected_block_size_generic(dovra_hw* hw, dovra_protected_block* block,
                                                    const uint16_t* image, uint32_t image_words);
dovra_status dovra_read_protected_block_generic(dovra_hw* hw, dovra_protected_block* block,
                                                const uint16_t* image, uint32_t image_words);
// Blocks are stored through their `data` pointers, which must all be set by the caller with room
// for `size` words.
dovra_status dovra_read_protected_blocks_generic(dovra_hw* hw, dovra_protected_block* blocks,
                                                 uint16_t count, const uint16_t* image,
                                                 uint32_t image_words);
// Bits outside the block's mask are taken from the adapter's NVM, also when the target is an
// image.
dovra_status dovra_write_protected_block_generic(dovra_hw* hw, dovra_protected_block* block,
                                                 uint16_t* image, uint32_t image_words);
dovra_status dovra_write_protected_blocks_generic(dovra_hw* hw, dovra_protected_block* blocks,
                                                  uint16_t count, uint16_t* image,
                                                  uint32_t image_words);
// With null `blocks` only the number found is stored in *count; otherwise *count gives the room on
// entry. The adapter's pointers decide which blocks exist, and the image, if given, decides their
// sizes.
dovra_status dovra_get_protected_blocks_from_table(dovra_hw* hw, const dovra_protected_block* table,
                                                   uint16_t rows, dovra_protected_block* blocks,
                                                   uint16_t* count, uint32_t kinds,
                                                   const uint16_t* image, uint32_t image_words);
