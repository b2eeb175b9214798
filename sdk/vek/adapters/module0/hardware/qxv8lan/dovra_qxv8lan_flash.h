// Cycles of the chipset's flash controller, whose registers lie at hw->flash_address.
// Offsets count from the start of the LAN region, in bytes unless they are called `word`. Every
// failure is DOVRA_FAIL_NVM, also that of a record without the window, and leaves outputs alone.
// A hung controller holds the caller for ten million polls.
#pragma once
#include <cstdint>

#include "module0/hardware/dovra_hw.h"
#include "vek/registers.h"

constexpr uint32_t QXV_FLASH_REGION = 0x00;
constexpr BIT_FIELD QXV_FLASH_REGION_LAST = Bits(28, 16);
constexpr BIT_FIELD QXV_FLASH_REGION_FIRST = Bits(12, 0);
constexpr uint32_t QXV_FLASH_REGION_UNIT = 4096;  // bytes

dovra_status dovra_flash_cycle_init_qxv8lan(dovra_hw* hw);
// Starts the cycle that the registers describe; `timeout` counts polls, a microsecond apart.
dovra_status dovra_flash_cycle_qxv8lan(dovra_hw* hw, uint32_t timeout);

// A cycle that ends with an error is repeated ten times. The RQK alone reads dwords; it reads no
// single byte and writes nothing but four bytes at a time.
dovra_status dovra_read_flash_data_qxv8lan(dovra_hw* hw, uint32_t offset, uint8_t size,
                                           uint16_t* data);
dovra_status dovra_read_flash_data32_qxv8lan(dovra_hw* hw, uint32_t offset, uint32_t* data);
dovra_status dovra_read_flash_byte_qxv8lan(dovra_hw* hw, uint32_t offset, uint8_t* data);
dovra_status dovra_read_flash_word_qxv8lan(dovra_hw* hw, uint32_t word, uint16_t* data);
dovra_status dovra_read_flash_dword_qxv8lan(dovra_hw* hw, uint32_t word, uint32_t* data);
dovra_status dovra_write_flash_data_qxv8lan(dovra_hw* hw, uint32_t offset, uint8_t size,
                                            uint16_t data);
dovra_status dovra_write_flash_data32_qxv8lan(dovra_hw* hw, uint32_t offset, uint32_t data);
dovra_status dovra_write_flash_byte_qxv8lan(dovra_hw* hw, uint32_t offset, uint8_t data);
dovra_status dovra_write_flash_word_qxv8lan(dovra_hw* hw, uint32_t word, uint16_t data);

// These repeat the whole write another hundred times.
dovra_status dovra_retry_write_flash_byte_qxv8lan(dovra_hw* hw, uint32_t offset, uint8_t data);
dovra_status dovra_retry_write_flash_dword_qxv8lan(dovra_hw* hw, uint32_t word, uint32_t data);

// Bank 0 or 1. Erases whole sectors, with whatever else lies in them.
dovra_status dovra_erase_flash_bank_qxv8lan(dovra_hw* hw, uint32_t bank);
// Whether that erase begins where the bank does, and stays inside it.
bool dovra_can_erase_flash_bank_alone(dovra_hw* hw, uint32_t bank);
