// The hardware code's self-tests. BRENQ_SELF_TEST_FAILED unless a comment says otherwise.
#pragma once
#include <cstdint>

#include "module5/hardware/brenq_hw.h"

constexpr uint32_t BRENQ_TEST_PATTERNS[] = {0x5A5A5A5A, 0xA5A5A5A5, 0x00000000, 0xFFFFFFFF};

// Calls `test` for each register that can be tested, with the bits that keep what is written, and
// ends with the first failure.
brenq_status brenq_diag_walk_registers(brenq_hw* hw,
                                       brenq_status (*test)(brenq_hw* hw, uint32_t offset,
                                                            uint32_t mask));

// Writes patterns into queue and interrupt registers, so the adapter must be stopped. The first
// register that fails ends the test and keeps its pattern; the others have their old values.
brenq_status brenq_diag_test_registers(brenq_hw* hw);
brenq_status brenq_diag_test_register_pattern(brenq_hw* hw, uint32_t offset, uint32_t mask);

// The shadow RAM's control word, then its checksum, whose status is passed on. The caller holds the
// tools queue.
brenq_status brenq_diag_test_eeprom(brenq_hw* hw);

brenq_status brenq_diag_command_0618(brenq_hw* hw, uint16_t value);
brenq_status brenq_diag_always_pass(brenq_hw* hw);
