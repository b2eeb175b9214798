// The board number (PBA) in the EEPROM: 32 bits in two words, or a pointer to a block of text.
// A null `image` means the adapter's EEPROM; sizes of images and blocks are in words.
#pragma once
#include <cstdint>

#include "module3/hardware/lorvex_hw.h"

struct lorvex_pba {
    uint16_t word[2];     // the number, or 0xFAFA and the pointer
    uint16_t* pba_block;  // the caller's; its first word is its length, that word included
};

// `size` counts the terminating NUL. A number is spelled like 123456-078.
lorvex_status lorvex_read_pba_string_generic(lorvex_hw* hw, uint8_t* text, uint32_t size);
// LORVEX_NOT_IMPLEMENTED for a text.
lorvex_status lorvex_read_pba_num_generic(lorvex_hw* hw, uint32_t* number);

// 0 for a number. `block_size` may be null.
lorvex_status lorvex_get_pba_block_size(lorvex_hw* hw, const uint16_t* image, uint32_t image_size,
                                        uint16_t* block_size);
// In an image the block has to end before the last word.
lorvex_status lorvex_read_pba_raw(lorvex_hw* hw, const uint16_t* image, uint32_t image_size,
                                  uint16_t max_block_size, lorvex_pba* pba);
// Changes nothing when the block is missing or does not fit.
lorvex_status lorvex_write_pba_raw(lorvex_hw* hw, uint16_t* image, uint32_t image_size,
                                   const lorvex_pba* pba);
