/*
 * Checks reads, writes, checksum updates and turn-taking on modelled microwire and SPI parts. A
 * DOVRA_EEPROM_BENCH attaches an adapter, the calls run on bench.Hw, and bench.Words() shows what
 * the part really holds, whatever the calls report. FailEachStep repeats an operation with a
 * failure at one step after another, so the tests also pin how many steps an operation takes. Two
 * of the tests attach a second port that shares the NVM with the first.
 */
#include "module0/hardware/common/dovra_nvm.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>
#include <utility>

#include "machine/models/dovra/dovra_model.h"
#include "module0/hardware/common/dovra_eeprom_fixture.h"
#include "module0/hardware/dovra_api.h"
#include "testing/log_fixture.h"
#include "testing/trace_fixture.h"

namespace {

using WORDS = std::vector<uint16_t>;

// The offsets put the eleven words at the end of a part or across a boundary. A microwire write
// takes a step per word and one before them, 11 + 1 = 12. An SPI write takes two steps per page:
// words 123 to 133 touch four pages of four words, which makes 8, and the last two rows cross one
// page boundary after five words, which makes 4.
const struct {
    const char* settings;
    uint16_t offset;
    uint32_t steps;  // of writing eleven words there
} kParts[] = {
    {"device=0x4100 nvm=microwire", 53, 12},
    {"device=0x4100 nvm=microwire words=256", 123, 12},
    {"device=0x4240", 123, 8},                 // four pages, across the ninth address bit
    {"device=0x4340", 2043, 4},                // from the middle of a page
    {"device=0x4340 words=32768", 0x3FBB, 4},  // pages of 128 bytes
};

// The words run from 0x8A31 to 0x8A3B and are all different, so one that lands in the wrong place
// is noticed.
WORDS ElevenWords() {
    WORDS words(11);
    std::iota(words.begin(), words.end(), 0x8A31);
    return words;
}

// Both bits must be clear after an access, also after one that failed; otherwise the NVM would
// still be held.
void ExpectGivenBack(MACHINE_DEVICE* device) { EXPECT_EQ(ModelRegister(device, 0x10) & 0xC0, 0u); }

TEST(DovraNvm, EveryKindOfPartKeepsWhatIsWrittenAndNothingElse) {
    for (const auto& part : kParts) {
        SCOPED_TRACE(part.settings);
        DOVRA_EEPROM_BENCH bench(part.settings);
        WORDS words = ElevenWords();
        WORDS expected = bench.Words();
        std::ranges::copy(words, expected.begin() + part.offset);
        ASSERT_EQ(dovra_write_nvm(bench.Hw, part.offset, 11, words.data()), DOVRA_SUCCESS);
        // The run is read back through the register and through the adapter's own slot, in parts
        // of 6 and 5 words, so that a read also starts in the middle of what was written.
        for (auto read : {dovra_read_nvm_eerd, bench.Hw->nvm.ops.read}) {
            WORDS back(11);
            EXPECT_EQ(read(bench.Hw, part.offset, 6, &back[0]), DOVRA_SUCCESS);
            EXPECT_EQ(read(bench.Hw, part.offset + 6, 5, &back[6]), DOVRA_SUCCESS);
            EXPECT_EQ(back, words);
        }
        EXPECT_EQ(bench.Words(), expected);
        ExpectGivenBack(bench.Device);
    }
}

// A run is refused when it is empty, starts behind the 256 words or ends behind them. 2 + 0xFFFF
// is 0x10001, which would look like 1 in 16 bits and pass as a short run.
TEST(DovraNvm, RefusesRunsOutsideBeforeAnyAccess) {
    DOVRA_EEPROM_BENCH bench("device=0x4240");
    uint16_t word = 0;
    // Attaching the bench may have left entries; after this, any entry comes from the calls under
    // test.
    MachineClearLog();
    const std::pair<uint16_t, uint16_t> runs[] = {{0, 0}, {256, 1}, {255, 2}, {2, 0xFFFF}};
    for (const auto& [offset, count] : runs) {
        for (auto read : {dovra_read_nvm_spi, dovra_read_nvm_microwire, dovra_read_nvm_eerd}) {
            EXPECT_EQ(read(bench.Hw, offset, count, &word), DOVRA_FAIL_NVM);
        }
        for (auto write : {dovra_write_nvm_spi, dovra_write_nvm_microwire}) {
            EXPECT_EQ(write(bench.Hw, offset, count, &word), DOVRA_FAIL_NVM);
        }
    }
    // Cut to 16 bits, this offset would be word 1 and the read would succeed.
    EXPECT_EQ(dovra_read_nvm_word(bench.Hw, 0x1'0001, &word), DOVRA_FAIL_NVM);
    EXPECT_EQ(LOG_VIEW().Text(), "");
}

TEST(DovraNvm, AFailedWriteSaysSoAndStaysInsideItsRun) {
    for (const auto& part : kParts) {
        SCOPED_TRACE(part.settings);
        DOVRA_EEPROM_BENCH bench(part.settings);
        const WORDS before = bench.Words();
        WORDS words = ElevenWords();
        const uint32_t steps = FailEachStep(bench.FailingSteps(), [&](FAILING_STEP& step) {
            bench.Set(0, before);
            step.Arm();
            step.ExpectReported(dovra_write_nvm(bench.Hw, part.offset, 11, words.data()) ==
                                DOVRA_SUCCESS);
            ExpectGivenBack(bench.Device);
            WORDS after = bench.Words();
            // After a failure a word of the run may hold its old or its new value. New ones are
            // turned back to old ones here, so any difference that remains is a damaged word or
            // one outside the run.
            for (uint32_t i = 0, at = part.offset; i < 11; ++i, ++at) {
                if (after[at] == words[i]) after[at] = before[at];
            }
            EXPECT_EQ(after, before);
        });
        EXPECT_EQ(steps, part.steps);
    }
}

// Adding 0x1234 in word 0x3E lowers the checksum word by as much, modulo 0x10000. The first 64
// steps come before that word is written, so a failure there leaves the old one; from step 65 on
// the new one is in place although the update reports a failure. The total of 129 fits 63 reads,
// two steps for the write and 64 reads that check the result.
TEST(DovraNvm, AFailedChecksumUpdateSaysSoAndChangesNoOtherWord) {
    DOVRA_EEPROM_BENCH bench("device=0x4100 nvm=microwire");
    bench.Set(0x3E, {0x1234});
    const WORDS before = bench.Words();
    const uint32_t steps = FailEachStep(bench.FailingSteps(), [&](FAILING_STEP& step) {
        bench.Set(0, before);
        step.Arm();
        step.ExpectReported(dovra_update_nvm_checksum(bench.Hw) == DOVRA_SUCCESS);
        ExpectGivenBack(bench.Device);
        const WORDS after = bench.Words();
        EXPECT_TRUE(std::equal(before.begin(), before.end() - 1, after.begin()));
        EXPECT_EQ(after[0x3F], step.Number <= 64 ? before[0x3F] : uint16_t(before[0x3F] - 0x1234));
    });
    EXPECT_EQ(steps, 129u);
    EXPECT_EQ(dovra_validate_nvm_checksum(bench.Hw), DOVRA_SUCCESS);
    // Validating reads 64 words, so this makes its last read fail. The status must be that failure
    // and not a verdict on the sum.
    DovraModelFailEepromStep(bench.Device, 64);
    EXPECT_EQ(dovra_validate_nvm_checksum(bench.Hw), DOVRA_FAIL_NVM);
}

// The first port has already added up word 0x30 when the second one changes it and seals the NVM.
// The checksum the first port then writes is out of date, so its update must notice that and go
// round again.
TEST(DovraNvm, IsSealedWhateverTheOtherPortWritesDuringAChecksumUpdate) {
    // Static because the lambda below has to convert to a plain function pointer and so cannot
    // capture anything.
    static dovra_hw* other_port;
    DOVRA_EEPROM_BENCH bench("device=0x4340", "adapter 0:3:0.1 dovra device=0x4340\n");
    other_port = bench.AttachHw("0:3:0.1");
    // Copied before the slot is replaced below, so the second port reads without the hook.
    other_port->nvm = bench.Hw->nvm;
    bench.Hw->nvm.ops.read = [](dovra_hw* hw, uint16_t offset, uint16_t count, uint16_t* words) {
        const dovra_status status = dovra_read_nvm_spi(hw, offset, count, words);
        if (offset != 0x3E || other_port == nullptr) return status;
        uint16_t word = 0x1234;  // when this port has added it up already
        EXPECT_EQ(dovra_write_nvm(other_port, 0x30, 1, &word), DOVRA_SUCCESS);
        // The exchange clears the pointer before the nested update runs, so the second port
        // interferes only once and the first port's next attempt can succeed.
        EXPECT_EQ(dovra_update_nvm_checksum(std::exchange(other_port, nullptr)), DOVRA_SUCCESS);
        return status;
    };
    EXPECT_EQ(dovra_update_nvm_checksum(bench.Hw), DOVRA_SUCCESS);
    EXPECT_EQ(dovra_validate_nvm_checksum(bench.Hw), DOVRA_SUCCESS);
    EXPECT_EQ(bench.Words()[0x30], 0x1234);
}

// Step 1 of a write is the grant and step 2 the first access to the part. A count of exactly one
// also catches a message that a caller repeats.
TEST(DovraNvm, EachFailureHasItsMessage) {
    const struct {
        const char* settings;
        uint32_t step;
        bool by_register;
        const char* message;
    } cases[] = {
        {"device=0x4340", 1, false, "dovra_acquire_nvm_generic: Could not acquire NVM grant\n"},
        {"device=0x4340", 2, false, "dovra_ready_nvm_eeprom: SPI NVM Status error\n"},
        {"device=0x4340", 2, true, "dovra_read_nvm_eerd: NVM read error: -1\n"},
        {"device=0x4100 nvm=microwire", 2, false,
         "dovra_write_nvm_microwire: NVM Write did not complete\n"},
    };
    for (const auto& c : cases) {
        DOVRA_EEPROM_BENCH bench(c.settings);
        DovraModelFailEepromStep(bench.Device, c.step);
        const TRACE_RECORDER trace(VEK_TRACE_HARDWARE_CODE);
        uint16_t words[3] = {};
        EXPECT_EQ(c.by_register ? dovra_read_nvm_eerd(bench.Hw, 0, 3, words)
                                : dovra_write_nvm(bench.Hw, 0, 3, words),
                  DOVRA_FAIL_NVM);
        EXPECT_EQ(trace.Count(c.message), 1u) << trace.Text();
    }
}

// A finished read must not count as a finished write: the poll fails until the bit is forced on in
// register 0x102C.
TEST(DovraNvm, TheWritePollLooksAtItsOwnRegister) {
    DOVRA_EEPROM_BENCH bench;
    uint16_t word = 0;
    ASSERT_EQ(dovra_read_nvm_eerd(bench.Hw, 0, 1, &word), DOVRA_SUCCESS);  // that one says "done"
    EXPECT_EQ(dovra_poll_eerd_eewr_done(bench.Hw, DOVRA_NVM_POLL_WRITE), DOVRA_FAIL_NVM);
    ModelForceBits(bench.Device, 0x102C, 0x2, 0x2);
    EXPECT_EQ(dovra_poll_eerd_eewr_done(bench.Hw, DOVRA_NVM_POLL_WRITE), DOVRA_SUCCESS);
}

// While the first port holds the NVM the second one's read fails, and it works as soon as the
// first port has released it.
TEST(DovraNvm, ThePortsOfAControllerTakeTurns) {
    DOVRA_EEPROM_BENCH bench("device=0x4340", "adapter 0:3:0.1 dovra device=0x4340\n");
    dovra_hw* second = bench.AttachHw("0:3:0.1");
    second->nvm = bench.Hw->nvm;
    uint16_t word = 0;
    ASSERT_EQ(dovra_acquire_nvm_generic(bench.Hw), DOVRA_SUCCESS);
    EXPECT_EQ(dovra_read_nvm(second, 8, 1, &word), DOVRA_FAIL_NVM);
    dovra_release_nvm_generic(bench.Hw);
    EXPECT_EQ(dovra_read_nvm(second, 8, 1, &word), DOVRA_SUCCESS);
    EXPECT_EQ(word, bench.Words()[8]);
}

}  // namespace
