/*
 * Runs the self-tests against a modelled device: how far the register walk reaches, which NVM
 * fault gives which status, and that a refused command is a failure. The -62 expected here is
 * BRENQ_SELF_TEST_FAILED.
 */
#include "module5/hardware/brenq_self_checks.h"

#include <gtest/gtest.h>

#include "module5/hardware/brenq_hw_fixture.h"

namespace {

TEST(BrenqSelfTests, TheRegisterTestReachesAsFarAsTheFunctionsCapabilities) {
    const struct {
        const char* what;
        uint32_t vectors;
        uint32_t offset;
        uint32_t dead_bit;
        int32_t status;
    } cases[] = {
        {"last queue", 8, 0x104000 + 4 * 63, 0x8000, -62},
        {"behind it", 8, 0x104000 + 4 * 64, 0x8000, 0},
        {"outside the mask", 8, 0x104000, 0x40, 0},
        {"last vector", 8, 0x3A000 + 4 * 6, 1, -62},
        {"behind it", 8, 0x3A000 + 4 * 7, 1, 0},
        {"no count is inherited", 0, 0x3A004, 1, 0},
        {"by stride", 0, 0x38100, 1, -62},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        // Each case needs a new bench, since a register that fails keeps its pattern.
        BRENQ_HW_BENCH bench;
        bench.Hw->function_capabilities.msix_vectors = c.vectors;
        // The second queue's register comes before the failing ones in the walk, so it must have
        // its old value back even when the test fails.
        ModelSetRegister(bench.Device, 0x104004, 0x12345678);
        ModelForceBits(bench.Device, c.offset, c.dead_bit, 0);
        EXPECT_EQ(brenq_diag_test_registers(bench.Hw), c.status);
        EXPECT_EQ(ModelRegister(bench.Device, 0x104004), 0x12345678u);
    }
}

TEST(BrenqSelfTests, TheEepromTestLooksAtTheControlWordAndThenAtTheChecksum) {
    BRENQ_HW_BENCH bench;
    EXPECT_EQ(brenq_diag_test_eeprom(bench.Hw), 0);
    const uint16_t control = BrenqModelWord(bench.Device, 0);
    // Bit 0 lies outside the signature, so only the checksum notices the change.
    BrenqModelSetWord(bench.Device, 0, control ^ 1);
    EXPECT_EQ(brenq_diag_test_eeprom(bench.Hw), BRENQ_BAD_CHECKSUM);
    // Sets both signature bits, which gives 3 instead of 1.
    BrenqModelSetWord(bench.Device, 0, control | 0xC0);
    EXPECT_EQ(brenq_diag_test_eeprom(bench.Hw), -62);
}

TEST(BrenqSelfTests, ARefusedCommandIsAFailedTest) {
    BRENQ_HW_BENCH bench;
    BrenqModelAnswer(bench.Device, 0x0618, BRENQ_MODEL_BUSY, 1);
    EXPECT_EQ(brenq_diag_command_0618(bench.Hw, 1), -62);
    EXPECT_EQ(brenq_diag_command_0618(bench.Hw, 1), 0);
}

}  // namespace
