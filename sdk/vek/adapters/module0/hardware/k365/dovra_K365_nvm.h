// The EEPROM's contents from the K365 to the K476. From the K330 on each of the four ports has a
// section with a checksum of its own; the routines stop at the first one that fails.
#pragma once
#include <cstdint>

#include "module0/hardware/dovra_hw.h"

// `offset` is the section's first word.
dovra_status dovra_validate_nvm_checksum_with_offset(dovra_hw* hw, uint16_t offset);
dovra_status dovra_update_nvm_checksum_with_offset(dovra_hw* hw, uint16_t offset);
// An older NVM has the first checksum only; the update gives it all four.
dovra_status dovra_validate_nvm_checksum_K330(dovra_hw* hw);
dovra_status dovra_update_nvm_checksum_K330(dovra_hw* hw);
dovra_status dovra_validate_nvm_checksum_k475(dovra_hw* hw);
dovra_status dovra_update_nvm_checksum_k475(dovra_hw* hw);

// As dovra_get_protected_blocks_from_table.
dovra_status dovra_get_protected_blocks_K366(dovra_hw* hw, dovra_protected_block* blocks,
                                             uint16_t* count, uint32_t kinds, const uint16_t* image,
                                             uint32_t image_words);
dovra_status dovra_get_protected_blocks_K330(dovra_hw* hw, dovra_protected_block* blocks,
                                             uint16_t* count, uint32_t kinds, const uint16_t* image,
                                             uint32_t image_words);

// The NVM's four LED codes; the usual ones of the media when it has none, and after a failure.
dovra_status dovra_valid_led_default_K365(dovra_hw* hw, uint16_t* word);
