// The serial link to the bypass controller of a bypass adapter (V129 and V344), over three pins.
// A command has its page in bits 31:30 (0 and 1 registers, 2 the controller's EEPROM) and writes
// with bit 29. An exchange takes 132 ms.
#pragma once
#include <cstdint>

#include "module3/hardware/lorvex_hw.h"

constexpr lorvex_status LORVEX_FAIL_BYPASS_WRITE{
    -35};  // the controller never showed what was written

// *answer has bits 29:0 from the controller and the page of the command.
lorvex_status lorvex_bypass_rw_generic(lorvex_hw* hw, uint32_t command, uint32_t* answer);
// Whether `read` shows that `written` has taken effect.
uint8_t lorvex_bypass_valid_rd_generic(uint32_t written, uint32_t read);
// Reads with `command` and writes the answer back, its `events` bits replaced by `action`.
lorvex_status lorvex_bypass_set_generic(lorvex_hw* hw, uint32_t command, uint32_t events,
                                        uint32_t action);
lorvex_status lorvex_bypass_rd_eep_generic(lorvex_hw* hw, uint32_t address, uint8_t* value);
