#include <gtest/gtest.h>

#include <array>
#include <sstream>

#include "module0/hardware/k365/dovra_K365_fixture.h"

namespace {

using WORDS = std::vector<uint16_t>;

WORDS WordsOf(MACHINE_DEVICE* device) {
    WORDS words(DovraModelEepromWords(device));
    for (uint32_t i = 0; i < words.size(); ++i) words[i] = DovraModelEepromWord(device, i);
    return words;
}

TEST(DovraK365Nvm, WhichSectionsCountDependsOnTheType) {
    const struct {
        const char* settings;
        uint16_t changed;
        dovra_status before_update, later;
        std::vector<uint32_t> written;
    } cases[] = {
        {"device=0x46C0", 0x10, DOVRA_FAIL_NVM, DOVRA_FAIL_NVM, {0x3F}},
        {"device=0x46C0 words=32768", 0xC5, DOVRA_SUCCESS, DOVRA_SUCCESS, {}},
        {"device=0x4700", 0x13E, DOVRA_SUCCESS, DOVRA_FAIL_NVM, {0x3, 0x3F, 0x13F}},
        {"device=0x4740", 0xC5, DOVRA_FAIL_NVM, DOVRA_FAIL_NVM, {0xFF}},
        {"device=0x4783", 0x80, DOVRA_FAIL_NVM, DOVRA_FAIL_NVM, {0xBF}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.settings);
        K365_BENCH bench(c.settings);
        uint16_t word = 0x1234;
        ASSERT_EQ(dovra_write_nvm(bench.Hw, c.changed, 1, &word), DOVRA_SUCCESS);
        EXPECT_EQ(dovra_validate_nvm_checksum(bench.Hw), c.before_update);
        const WORDS before = WordsOf(bench.Device);
        EXPECT_EQ(dovra_update_nvm_checksum(bench.Hw), DOVRA_SUCCESS);
        EXPECT_EQ(dovra_validate_nvm_checksum(bench.Hw), DOVRA_SUCCESS);
        std::vector<uint32_t> written;
        for (uint32_t i = 0; i < before.size(); ++i) {
            if (DovraModelEepromWord(bench.Device, i) != before[i]) written.push_back(i);
        }
        EXPECT_EQ(written, c.written);
        DovraModelSetEepromWord(bench.Device, c.changed, 0x1235);
        EXPECT_EQ(dovra_validate_nvm_checksum(bench.Hw), c.later);
    }
}

TEST(DovraK365Nvm, SurvivesEveryFailedStep) { ExpectNvmSurvives("device=0x46C0", 16); }

TEST(DovraK365Nvm, AnUpdateOfFourSectionsEndsAtItsFirstFailure) {
    K365_BENCH bench("device=0x4700 words=512");
    for (const uint32_t word : {0x10, 0x90, 0xD0, 0x110})
        DovraModelSetEepromWord(bench.Device, word, word);
    const WORDS before = WordsOf(bench.Device);
    ASSERT_EQ(dovra_update_nvm_checksum(bench.Hw), DOVRA_SUCCESS);
    const WORDS after = WordsOf(bench.Device);

    // Around each of the five writes: the read before it, the grant, the busy part, and for the
    // checksums the first and the last read of their validation.
    static constexpr struct {
        uint32_t Step;
        uint32_t Written;  // words before it
    } kSteps[] = {
        {1, 0},   {2, 0},   {3, 0},   {66, 1},  {67, 1},  {68, 1},  {69, 2},  {132, 2},
        {195, 2}, {196, 2}, {197, 2}, {198, 3}, {261, 3}, {324, 3}, {325, 3}, {326, 3},
        {327, 4}, {390, 4}, {453, 4}, {454, 4}, {455, 4}, {456, 5}, {519, 5}, {520, 5},
    };
    const auto fail = [&](uint32_t n) {
        return DovraModelFailEepromStep(bench.Device, n == 0 ? 0 : kSteps[n - 1].Step);
    };
    const uint32_t steps = FailEachStep({.Switch = fail}, [&](FAILING_STEP& step) {
        for (uint32_t i = 0; i < before.size(); ++i)
            DovraModelSetEepromWord(bench.Device, i, before[i]);
        step.Arm();
        step.ExpectReported(dovra_update_nvm_checksum(bench.Hw) == DOVRA_SUCCESS);
        bench.ExpectNothingHeld();
        WORDS expected = before;
        const uint32_t order[] = {0x3, 0x3F, 0xBF, 0xFF, 0x13F};
        for (uint32_t i = 0; i < kSteps[step.Number - 1].Written; ++i) {
            expected[order[i]] = after[order[i]];
        }
        EXPECT_TRUE(WordsOf(bench.Device) == expected);
    });
    EXPECT_EQ(steps, std::size(kSteps) - 1);
}

TEST(DovraK365Nvm, AnImageKeepsWhatBelongsToTheAdapter) {
    const struct {
        const char* settings;
        uint32_t kinds;
        const char* kept;  // word:mask
    } cases[] = {
        {"device=0x46C0", 0x1109, "0:FFFF 1:FFFF 2:FFFF 14:480 24:480 14:2000 24:2000 F:700"},
        {"device=0x46C0", 0x0082, "200:FFFF 201:FFFF 202:FFFF 300:FFFF 301:FFFF"},
        {"device=0x4740", 0x0108, "24:480 A4:480 E4:480 124:480 F:720"},
        {"device=0x4700", 0x0001,
         "0:FFFF 1:FFFF 2:FFFF 80:FFFF 81:FFFF 82:FFFF C0:FFFF C1:FFFF C2:FFFF 100:FFFF 101:FFFF "
         "102:FFFF"},
        {"device=0x4700", 0, ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        K365_BENCH bench(c.settings);
        DovraModelSetEepromWord(bench.Device, 0x37, 0x200);
        DovraModelSetEepromWord(bench.Device, 0x3D, 0x300);
        DovraModelSetEepromWord(bench.Device, 0x301, 4);
        EXPECT_EQ(dovra_get_protected_blocks(bench.Hw, nullptr, nullptr, c.kinds, nullptr, 0),
                  DOVRA_FAIL_ARGUMENT);
        uint16_t count = 99;
        ASSERT_EQ(dovra_get_protected_blocks(bench.Hw, nullptr, &count, c.kinds, nullptr, 0),
                  DOVRA_SUCCESS);
        std::vector<dovra_protected_block> blocks(count);
        ASSERT_EQ(dovra_get_protected_blocks(bench.Hw, blocks.data(), &count, c.kinds, nullptr, 0),
                  DOVRA_SUCCESS);
        std::ostringstream kept;
        for (const dovra_protected_block& block : blocks) {
            const uint32_t start = block.is_pointer
                                       ? DovraModelEepromWord(bench.Device, block.word_offset)
                                       : block.word_offset;
            for (uint32_t i = 0; i < block.size; ++i) {
                kept << (kept.tellp() > 0 ? " " : "") << std::hex << std::uppercase << start + i
                     << ':' << block.mask;
            }
        }
        EXPECT_EQ(kept.str(), c.kept);
    }
}

TEST(DovraK365Nvm, TheUsualLedCodesGoByTypeAndMedia) {
    const struct {
        const char* settings;
        uint16_t usual;
        dovra_status unreadable;
    } cases[] = {
        {"device=0x46C0", 0x8911, DOVRA_FAIL_NVM},
        {"device=0x46C6", 0x1118, DOVRA_FAIL_NVM},
        {"device=0x47C0", 0x0819, DOVRA_SUCCESS},
        {"device=0x47C6", 0x0118, DOVRA_SUCCESS},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.settings);
        K365_BENCH bench(c.settings);
        uint16_t codes = 0;
        for (uint16_t stored : {0x0000, 0xFFFF, 0x1234}) {
            ASSERT_EQ(dovra_write_nvm(bench.Hw, 4, 1, &stored), DOVRA_SUCCESS);
            EXPECT_EQ(bench.Hw->nvm.ops.valid_led_default(bench.Hw, &codes), DOVRA_SUCCESS);
            EXPECT_EQ(codes, stored == 0x1234 ? stored : c.usual);
        }
        DovraModelFailEepromStep(bench.Device, 1);
        EXPECT_EQ(bench.Hw->nvm.ops.valid_led_default(bench.Hw, &codes), c.unreadable);
        EXPECT_EQ(codes, c.usual);
    }
}

}  // namespace
