// The shadow RAM of a V344, through the word registers. Offsets and counts are in words.
// What is written is lost with the power unless a checksum update or a commit follows.
#pragma once
#include <cstdint>

#include "module3/hardware/lorvex_hw.h"

lorvex_status lorvex_init_eeprom_params_V344(lorvex_hw* hw);
// Its work, for every generation with a shadow RAM; the message carries the caller's name.
void lorvex_measure_shadow_ram(lorvex_hw* hw, const char* function = __builtin_FUNCTION());

// ---- These hold LORVEX_RESOURCE_EEPROM while they work.

lorvex_status lorvex_read_eerd_V344(lorvex_hw* hw, uint16_t offset, uint16_t* value);
lorvex_status lorvex_read_eerd_buffer_V344(lorvex_hw* hw, uint16_t offset, uint16_t count,
                                           uint16_t* words);
lorvex_status lorvex_write_eewr_V344(lorvex_hw* hw, uint16_t offset, uint16_t value);
lorvex_status lorvex_write_eewr_buffer_V344(lorvex_hw* hw, uint16_t offset, uint16_t count,
                                            const uint16_t* words);
// *checksum, unless null, gets the computed one, also when the stored one differs.
lorvex_status lorvex_validate_eeprom_checksum_V344(lorvex_hw* hw, uint16_t* checksum);
lorvex_status lorvex_update_eeprom_checksum_V344(lorvex_hw* hw);  // and commits
lorvex_status lorvex_get_protected_blocks_V344(lorvex_hw* hw, lorvex_protected_block* blocks,
                                               uint16_t* count, uint32_t kinds,
                                               const uint16_t* image, uint32_t image_words);

// ---- These take no lock.

lorvex_status lorvex_calc_eeprom_checksum_V344(lorvex_hw* hw);  // or a negative status
lorvex_status lorvex_update_flash_V344(lorvex_hw* hw);          // the commit
lorvex_status lorvex_poll_flash_update_done_V344(lorvex_hw* hw);
