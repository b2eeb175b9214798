// Words of a serial EEPROM: bit by bit on its SPI or Microwire lines, or through the read register.
// The geometry is that of hw->nvm. A run that is empty or leaves the NVM gives DOVRA_FAIL_NVM
// before anything is touched.
#pragma once
#include <cstdint>

#include "module0/hardware/dovra_hw.h"

void dovra_init_nvm_ops_generic(dovra_hw* hw);  // leaves get_protected_blocks as it is
dovra_status dovra_null_read_nvm(dovra_hw* hw, uint16_t offset, uint16_t count, uint16_t* words);
dovra_status dovra_null_write_nvm(dovra_hw* hw, uint16_t offset, uint16_t count, uint16_t* words);
dovra_status dovra_null_led_default(dovra_hw* hw, uint16_t* word);
void dovra_null_nvm_generic(dovra_hw* hw);

// ---- The lines; *control is the caller's working copy of DOVRA_EECD

void dovra_raise_eec_clk(dovra_hw* hw, uint32_t* control);
void dovra_lower_eec_clk(dovra_hw* hw, uint32_t* control);
// Highest bit first.
void dovra_shift_out_eec_bits(dovra_hw* hw, uint16_t data, uint16_t count);
uint16_t dovra_shift_in_eec_bits(dovra_hw* hw, uint16_t count);
void dovra_standby_nvm(dovra_hw* hw);  // ends a command and selects the part again
void dovra_stop_nvm(dovra_hw* hw);     // ends a command; the release where there is no grant
dovra_status dovra_ready_nvm_eeprom(dovra_hw* hw);

// ---- For nvm.ops

dovra_status dovra_acquire_nvm_generic(dovra_hw* hw);
void dovra_release_nvm_generic(dovra_hw* hw);
dovra_status dovra_read_nvm_spi(dovra_hw* hw, uint16_t offset, uint16_t count, uint16_t* words);
dovra_status dovra_read_nvm_microwire(dovra_hw* hw, uint16_t offset, uint16_t count,
                                      uint16_t* words);
dovra_status dovra_read_nvm_eerd(dovra_hw* hw, uint16_t offset, uint16_t count, uint16_t* words);
// After a failure the pages or words before it have been written.
dovra_status dovra_write_nvm_spi(dovra_hw* hw, uint16_t offset, uint16_t count, uint16_t* words);
dovra_status dovra_write_nvm_microwire(dovra_hw* hw, uint16_t offset, uint16_t count,
                                       uint16_t* words);

enum dovra_nvm_poll { DOVRA_NVM_POLL_READ = 0, DOVRA_NVM_POLL_WRITE = 1 };
dovra_status dovra_poll_eerd_eewr_done(dovra_hw* hw, dovra_nvm_poll which);

// ---- For their callers

// The check of every read and write routine, with its message.
dovra_status dovra_check_nvm_bounds(const dovra_hw* hw, uint16_t offset, uint16_t count,
                                    const char* function = __builtin_FUNCTION());
// One word through nvm.ops.read. An offset that was computed from a pointer and exceeds 16 bits
// gives DOVRA_FAIL_NVM, and does not wrap to the start of the NVM.
dovra_status dovra_read_nvm_word(dovra_hw* hw, uint64_t offset, uint16_t* word);

// Blank or cleared: a pointer that leads nowhere, a word that says nothing.
constexpr bool dovra_is_nvm_word_unset(uint16_t word) { return word == 0 || word == 0xFFFF; }
