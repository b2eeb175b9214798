// The shadow RAM of the third generation, which only the firmware reaches. Offsets and counts are
// in words. What is written is lost with the power unless a checksum update or a commit follows.
#pragma once
#include <cstdint>

#include "module3/hardware/lorvex_hw.h"

lorvex_status lorvex_init_eeprom_params_V345(lorvex_hw* hw);

// The caller holds LORVEX_RESOURCE_EEPROM.
lorvex_status lorvex_read_ee_hostif_data_V345(lorvex_hw* hw, uint32_t offset, uint16_t* value);
lorvex_status lorvex_write_ee_hostif_data_V345(lorvex_hw* hw, uint32_t offset, uint16_t value);

// These take it. A run ends at its first failure, with the words before it done.
lorvex_status lorvex_read_ee_hostif_V345(lorvex_hw* hw, uint16_t offset, uint16_t* value);
lorvex_status lorvex_read_ee_hostif_buffer_V345(lorvex_hw* hw, uint16_t offset, uint16_t count,
                                                uint16_t* words);
lorvex_status lorvex_write_ee_hostif_V345(lorvex_hw* hw, uint16_t offset, uint16_t value);
lorvex_status lorvex_write_ee_hostif_buffer_V345(lorvex_hw* hw, uint16_t offset, uint16_t count,
                                                 const uint16_t* words);
lorvex_status lorvex_update_flash_V345(lorvex_hw* hw);  // the commit

// ---- Checksum. Without an image the device is read, which stays unlocked between the reads.

// Adds the section at `pointer` to *sum. With a `fixed_size` of 0 its first word is its length.
lorvex_status lorvex_checksum_ptr_v345(lorvex_hw* hw, uint16_t pointer, uint16_t fixed_size,
                                       uint16_t* sum, const uint16_t* image, uint32_t image_words);
// These two give the checksum, or a negative status.
lorvex_status lorvex_calc_checksum_V345(lorvex_hw* hw, const uint16_t* image, uint32_t image_words);
lorvex_status lorvex_calc_eeprom_checksum_V345(lorvex_hw* hw);
// *checksum, unless null, gets the computed one, also when the stored one differs.
lorvex_status lorvex_validate_eeprom_checksum_V345(lorvex_hw* hw, uint16_t* checksum);
lorvex_status lorvex_update_eeprom_checksum_V345(lorvex_hw* hw);  // and commits

lorvex_status lorvex_get_protected_blocks_V345(lorvex_hw* hw, lorvex_protected_block* blocks,
                                               uint16_t* count, uint32_t kinds,
                                               const uint16_t* image, uint32_t image_words);
