// The Microwire EEPROM of 64 words, and its copy in the hardware structure. Every write makes the
// copy stale, and the next use of it reads all words again, which takes 200 ms.
#pragma once
#include <cstdint>

#include "module2/hardware/pexa_hw.h"

constexpr uint32_t PEXA_EEPROM_FLASH_WORD = 15;
constexpr uint32_t PEXA_EEPROM_CHECKSUM_WORD = 63;
constexpr uint16_t PEXA_EEPROM_SUM = 0xBABA;

// ---- The part itself. A written word is read back.

VEK_STATUS pexa_ee_read_word(pexa_hw* hw, uint32_t word, uint16_t* value);
VEK_STATUS pexa_ee_write_word(pexa_hw* hw, uint32_t word, uint16_t value);
bool pexa_ee_checksum_valid(pexa_hw* hw);
VEK_STATUS pexa_ee_calculate_checksum(pexa_hw* hw, uint16_t* checksum);  // what its word must hold
VEK_STATUS pexa_ee_store_checksum(pexa_hw* hw);

// ---- The copy. It cannot be loaded while the checksum or the signature is wrong.

bool pexa_get_eeprom_data(pexa_hw* hw);  // loads it
bool pexa_ee_cache_ready(pexa_hw* hw);   // loads it unless it is there
// False, with `address` untouched, without the copy.
bool pexa_get_ee_mac_addr(pexa_hw* hw, uint8_t* address);

// These give 0 without the copy.
uint16_t pexa_ee_cached_word(pexa_hw* hw, uint32_t word);
uint16_t pexa_get_ee_word_3(pexa_hw* hw);
uint32_t pexa_get_ee_words_8_and_9(pexa_hw* hw);
uint16_t pexa_get_ee_signature_word(pexa_hw* hw);
uint16_t pexa_get_ee_word_11(pexa_hw* hw);
uint16_t pexa_get_ee_word_12(pexa_hw* hw);
uint16_t pexa_get_ee_device_id(pexa_hw* hw);
uint16_t pexa_get_ee_word_14(pexa_hw* hw);
uint16_t pexa_get_ee_flash_word(pexa_hw* hw);
uint16_t pexa_get_ee_word_32(pexa_hw* hw);
uint8_t pexa_get_ee_word_34_low(pexa_hw* hw);
uint8_t pexa_get_ee_word_34_high(pexa_hw* hw);
