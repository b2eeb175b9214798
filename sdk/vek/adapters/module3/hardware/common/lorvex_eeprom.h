// The EEPROM of a 10 GbE controller: by its serial lines, by the word registers, and its checksum.
// Offsets and counts are in words. After a failed read the words before the failure are filled.
#pragma once
#include <cstdint>

#include "module3/hardware/lorvex_hw.h"

// eeprom.type
constexpr uint32_t LORVEX_EEPROM_UNKNOWN = 0;
constexpr uint32_t LORVEX_EEPROM_SPI = 1;
constexpr uint32_t LORVEX_EEPROM_FLASH = 2;
constexpr uint32_t LORVEX_EEPROM_NONE = 3;

constexpr uint16_t LORVEX_EEPROM_CHECKSUM_WORD = 0x3F;
constexpr uint16_t LORVEX_EEPROM_SUM = 0xBABA;
constexpr uint32_t LORVEX_EERD_REACH = 0x4000;  // words that the word registers can address

lorvex_status lorvex_init_eeprom_params_generic(lorvex_hw* hw);

// ---- Serial lines. These take LORVEX_RESOURCE_EEPROM themselves.

lorvex_status lorvex_read_eeprom_bit_bang_generic(lorvex_hw* hw, uint16_t offset, uint16_t* value);
lorvex_status lorvex_read_eeprom_buffer_bit_bang_generic(lorvex_hw* hw, uint16_t offset,
                                                         uint16_t count, uint16_t* words);
lorvex_status lorvex_write_eeprom_generic(lorvex_hw* hw, uint16_t offset, uint16_t value);
// A long run is first used to learn the part's page size: after a failure 128 of its words may
// hold a test pattern.
lorvex_status lorvex_write_eeprom_buffer_bit_bang_generic(lorvex_hw* hw, uint16_t offset,
                                                          uint16_t count, const uint16_t* words);

// ---- Word registers. These take no lock, and test only the first offset against the size. Words
// of a serial part beyond their reach are read by its lines.

lorvex_status lorvex_read_eerd_generic(lorvex_hw* hw, uint16_t offset, uint16_t* value);
lorvex_status lorvex_read_eerd_buffer_generic(lorvex_hw* hw, uint16_t offset, uint16_t count,
                                              uint16_t* words);
lorvex_status lorvex_write_eewr_generic(lorvex_hw* hw, uint16_t offset, uint16_t value);
lorvex_status lorvex_write_eewr_buffer_generic(lorvex_hw* hw, uint16_t offset, uint16_t count,
                                               const uint16_t* words);

// ---- Checksum

// The checksum, or a negative status.
lorvex_status lorvex_calc_eeprom_checksum_generic(lorvex_hw* hw);
// *checksum, unless null, gets the computed one, also when the stored one differs.
lorvex_status lorvex_validate_eeprom_checksum_generic(lorvex_hw* hw, uint16_t* checksum);
lorvex_status lorvex_update_eeprom_checksum_generic(lorvex_hw* hw);
