/*
 * Tests registers, the NVM and one admin command of the adapter. The register test walks a table
 * in which the function's capabilities set the length of some rows, so they have to be known
 * before. Each register gets a series of patterns and then its old value back, and the first
 * failure ends the walk.
 */
#include "module5/hardware/brenq_self_checks.h"

#include "module5/hardware/brenq_numbered_commands.h"
#include "module5/hardware/brenq_nvm.h"
#include "module5/hardware/brenq_osdep.h"
#include "module5/hardware/brenq_registers.h"

namespace {

enum class repeat { as_listed, for_each_queue, for_each_further_vector };

struct brenq_register_test_row {
    uint32_t offset;
    // Bits outside the mask are written as 0 during the test and are not compared with the
    // pattern.
    uint32_t mask;
    uint32_t count;  // unless the function's capabilities give one
    uint32_t stride;
    repeat rule;
};

constexpr brenq_register_test_row kRows[] = {
    {0x104000, 0x0000FFBF, 1, 4, repeat::for_each_queue},
    {0x038000, 0x00000FFF, 3, 0x80, repeat::as_listed},
    {0x030000, 0x00000FFF, 1, 4, repeat::for_each_further_vector},
    {0x030800, 0x00000FFF, 1, 4, repeat::for_each_further_vector},
    {0x031000, 0x00000FFF, 1, 4, repeat::for_each_further_vector},
    {0x038400, 0x0000000C, 1, 0, repeat::as_listed},
    {0x038500, 0x00001FFF, 1, 0, repeat::as_listed},
    {0x035000, 0x000007FF, 1, 4, repeat::as_listed},
    {0x03C000, 0x000000FF, 1, 4, repeat::for_each_further_vector},
    {0x03A000, 0x000000FF, 1, 4, repeat::for_each_further_vector},
    {0x038800, 0xF7F20000, 1, 0, repeat::as_listed},
};

constexpr uint16_t kControlWord = 0;
constexpr BIT_FIELD CONTROL_WORD_SIGNATURE = Bits(7, 6);
constexpr uint16_t kValidSignature = 1;

// A capability of 0 falls back to the row's own count, which for vectors also keeps 0 - 1 from
// wrapping round. 8 vectors give 7 registers; 1 vector gives none, so the row is skipped.
uint32_t register_count(const brenq_register_test_row& row, const brenq_hw_capabilities& function) {
    if (row.rule == repeat::for_each_queue && function.tx_queue_pairs != 0) {
        return function.tx_queue_pairs;
    }
    if (row.rule == repeat::for_each_further_vector && function.msix_vectors != 0) {
        return function.msix_vectors - 1;
    }
    return row.count;
}

}  // namespace

brenq_status brenq_diag_walk_registers(brenq_hw* hw,
                                       brenq_status (*test)(brenq_hw* hw, uint32_t offset,
                                                            uint32_t mask)) {
    for (const brenq_register_test_row& row : kRows) {
        const uint32_t count = register_count(row, hw->function_capabilities);
        for (uint32_t i = 0; i < count; ++i) {
            const brenq_status status = test(hw, row.offset + i * row.stride, row.mask);
            if (status != BRENQ_SUCCESS) return status;
        }
    }
    return BRENQ_SUCCESS;
}

brenq_status brenq_diag_test_registers(brenq_hw* hw) {
    return brenq_diag_walk_registers(hw, brenq_diag_test_register_pattern);
}

brenq_status brenq_diag_test_register_pattern(brenq_hw* hw, uint32_t offset, uint32_t mask) {
    const uint32_t kept = brenq_read_register(hw, offset);
    for (const uint32_t pattern : BRENQ_TEST_PATTERNS) {
        brenq_write_register(hw, offset, pattern & mask);
        // With the mask 0xFFBF the pattern 0x5A5A5A5A is written as 0x5A1A, and a difference
        // counts only inside the mask.
        if (((brenq_read_register(hw, offset) ^ pattern) & mask) != 0)
            return BRENQ_SELF_TEST_FAILED;
    }
    // After the old value is back all 32 bits have to match, also those outside the mask.
    brenq_write_register(hw, offset, kept);
    return brenq_read_register(hw, offset) == kept ? BRENQ_SUCCESS : BRENQ_SELF_TEST_FAILED;
}

// The signature comes first: bits 7 and 6 of the control word must be 01, so 0x40 passes and 0xC0
// does not. If the lock cannot be had, its own status is returned.
brenq_status brenq_diag_test_eeprom(brenq_hw* hw) {
    uint16_t control = 0;
    if (brenq_read_nvm_word(hw, kControlWord, &control) != BRENQ_SUCCESS ||
        GetBits(control, CONTROL_WORD_SIGNATURE) != kValidSignature) {
        return BRENQ_SELF_TEST_FAILED;
    }
    // Reads by command need the lock, which the read above has given back. The validation
    // releases it.
    if ((hw->flags & BRENQ_FLAG_NVM_READ_BY_COMMAND) != 0) {
        const brenq_status locked = brenq_acquire_nvm(hw, BRENQ_ACCESS_READ);
        if (locked != BRENQ_SUCCESS) return locked;
    }
    return brenq_validate_nvm_checksum(hw, nullptr);
}

// Whatever error the command ends with, the caller sees the one status of a failed test.
brenq_status brenq_diag_command_0618(brenq_hw* hw, uint16_t value) {
    return brenq_aq_command_0618(hw, value) == BRENQ_SUCCESS ? BRENQ_SUCCESS
                                                             : BRENQ_SELF_TEST_FAILED;
}

brenq_status brenq_diag_always_pass(brenq_hw* hw) { return BRENQ_SUCCESS; }
