// The hardware code's self-tests. BRENQ_SELF_TEST_FAILED unless a comment says otherwise.
#pragma once
#include <cstdint>

#include "module5/hardware/brenq_hw.h"

// Writes patterns into queue and interrupt registers, so the adapter must be stopped. The first
// register that fails ends the test and keeps its pattern; the others have their old values.
brenq_status brenq_diag_test_registers(brenq_hw* hw);
brenq_status brenq_diag_test_register_pattern(brenq_hw* hw, uint32_t offset, uint32_t mask);

// The shadow RAM's control word, then its checksum, whose status is passed on. The caller holds the
// tools queue.
brenq_status brenq_diag_test_eeprom(brenq_hw* hw);

brenq_status brenq_diag_command_0618(brenq_hw* hw, uint16_t value);
brenq_status brenq_diag_always_pass(brenq_hw* hw);
