// The only way from the 10 GbE hardware code to the adapter, and its messages.
// A register read that fails gives 0. A write that fails is tried once more, and then goes
// unnoticed.
#pragma once
#include <cstdint>

#include "module3/hardware/common/lorvex_registers.h"
#include "module3/hardware/lorvex_hw.h"
#include "vek/os.h"

// ---- Messages: "<function>: <text>\n". One with arguments goes to VekDebugPrint or
// VekTraceFailure with VEK_TRACE_HARDWARE_CODE.

void lorvex_trace(const char* text, const char* function = __builtin_FUNCTION());
// Returns `status`, with the message unless it is success.
lorvex_status lorvex_fail(lorvex_status status, const char* text,
                          const char* function = __builtin_FUNCTION());

// ---- Registers

uint32_t lorvex_read_reg(lorvex_hw* hw, uint32_t reg);
void lorvex_write_reg(lorvex_hw* hw, uint32_t reg, uint32_t value);
// These two tell. The first is for a register that is never all ones, and that may be read twice: a
// device that has gone fails it, too. *value changes only after a success.
bool lorvex_try_read_reg(lorvex_hw* hw, uint32_t reg, uint32_t* value);
// For data, which may well be all ones.
bool lorvex_read_data(lorvex_hw* hw, uint32_t reg, uint32_t* value);
bool lorvex_try_write_reg(lorvex_hw* hw, uint32_t reg, uint32_t value);
// For a register whose value is remembered: a lost access does not count.
uint32_t lorvex_read_confirmed_reg(lorvex_hw* hw, uint32_t reg);
// One read and one write each.
void lorvex_set_reg_bits(lorvex_hw* hw, uint32_t reg, uint32_t bits);
void lorvex_clear_reg_bits(lorvex_hw* hw, uint32_t reg, uint32_t bits);
// For locks, which others share: a reading that failed is not written back, and what is lost is
// tried once more, since a bit that stayed would shut everybody out.
void lorvex_free_lock_bits(lorvex_hw* hw, uint32_t reg, uint32_t bits);
// The same for LORVEX_PINS, with a flush. Each of its bits belongs to another part of the board.
void lorvex_change_pins(lorvex_hw* hw, uint32_t clear, uint32_t set);
// Pushes posted writes out to the device. Not for a virtual function.
void lorvex_flush(lorvex_hw* hw);

// `offset` counts bytes. 0 after a failure.
uint16_t lorvex_read_pci_cfg(lorvex_hw* hw, uint32_t offset);
void lorvex_write_pci_cfg(lorvex_hw* hw, uint32_t offset, uint16_t value);
