// The areas of an EEPROM that are carried over when an image is written: the slots of eeprom.ops,
// over storage/protected_blocks.h.
#pragma once
#include <cstdint>

#include "module3/hardware/lorvex_hw.h"

extern const PROTECTED_BLOCK_FAMILY LORVEX_PROTECTED_BLOCKS;  // calls the slots

// A size that is not 0 on entry is kept. A section whose pointer is 0 or 0xFFFF is absent, which
// gives size 0 and success. A null image means the device.
lorvex_status lorvex_get_protected_block_size_generic(lorvex_hw* hw, lorvex_protected_block* block,
                                                      const uint16_t* image, uint32_t image_words);
// Fills the buffer that the block points to, from the image or, if that is null, from the device.
lorvex_status lorvex_read_eeprom_protected_block_generic(lorvex_hw* hw,
                                                         lorvex_protected_block* block,
                                                         const uint16_t* image,
                                                         uint32_t image_words);
lorvex_status lorvex_read_protected_blocks_generic(lorvex_hw* hw, lorvex_protected_block* blocks,
                                                   uint16_t count, const uint16_t* image,
                                                   uint32_t image_words);
// With an image the device is not written. Bits outside the block's mask come from what the device
// holds, not from the image.
lorvex_status lorvex_write_eeprom_protected_block_generic(lorvex_hw* hw,
                                                          lorvex_protected_block* block,
                                                          uint16_t* image, uint32_t image_words);
lorvex_status lorvex_write_protected_blocks_generic(lorvex_hw* hw, lorvex_protected_block* blocks,
                                                    uint16_t count, uint16_t* image,
                                                    uint32_t image_words);
// With null `blocks` it only counts the matches in *count. Otherwise *count is the room in
// `blocks`, and too little of it gives LORVEX_FAIL_NO_SPACE.
lorvex_status lorvex_get_protected_blocks_from_table(lorvex_hw* hw,
                                                     const lorvex_protected_block* table,
                                                     uint32_t rows, lorvex_protected_block* blocks,
                                                     uint16_t* count, uint32_t kinds,
                                                     const uint16_t* image, uint32_t image_words);
