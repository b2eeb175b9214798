#include "module3/hardware/common/lorvex_eeprom.h"

#include <gtest/gtest.h>

#include <random>

#include "module3/hardware/common/lorvex_generic_fixture.h"
#include "module3/hardware/common/lorvex_mac.h"
#include "module3/hardware/common/lorvex_semaphore.h"
#include "module3/hardware/lorvex_api.h"
#include "testing/log_fixture.h"

namespace {

using WORDS = std::vector<uint16_t>;

WORDS Pattern(uint32_t count) {
    WORDS words(count);
    for (uint32_t i = 0; i < count; ++i) words[i] = 0xA500 + 7 * i;
    return words;
}

WORDS With(WORDS all, uint32_t offset, const WORDS& run) {
    std::ranges::copy(run, all.begin() + offset);
    return all;
}

void ExpectNothingHeld(LORVEX_GENERIC_BENCH& bench) {
    EXPECT_EQ(LorvexModelHeldLocks(bench.Device), 0u);
    EXPECT_EQ(bench.Register(0x10010) & 0xC0, 0u);
}

TEST(LorvexEeprom, WritesARunAndNothingElse) {
    const struct {
        const char* settings;
        uint16_t offset, count, learnt_page;
    } cases[] = {
        {"words=256", 126, 4, 0},  // over the ninth address bit
        {"words=256", 100, 156, 4},
        {"words=512 page=32", 64, 300, 32},
        {"words=512 page=128", 1, 255, 128},
        {"words=512 page=1", 0, 129, 1},
        {"words=512 page=32", 70, 130, 0},  // holds no whole block of 128 words
        {"words=512 page=32", 128, 128, 0},
        {"words=32768", 32767, 1, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.settings + (" at " + std::to_string(c.offset)));
        LORVEX_GENERIC_BENCH bench(c.settings);
        const WORDS run = Pattern(c.count);
        const WORDS expected = With(bench.Words(), c.offset, run);
        EXPECT_EQ(lorvex_write_eeprom_buffer(bench.Hw, c.offset, c.count, run.data()), 0);
        EXPECT_EQ(bench.Words(), expected);
        EXPECT_EQ(bench.Hw->eeprom.word_page_size, c.learnt_page);

        WORDS read(c.count);
        EXPECT_EQ(
            lorvex_read_eeprom_buffer_bit_bang_generic(bench.Hw, c.offset, c.count, read.data()),
            0);
        EXPECT_EQ(read, run);
        ExpectNothingHeld(bench);
    }
}

TEST(LorvexEeprom, GoesWordByWordWhenThePageSizeIsNotLearnt) {
    static MACHINE_DEVICE* device;
    static uint32_t transfers;
    static uint16_t read_back;
    // 0: the pattern's write finds the EEPROM taken. The others stand for pages of 96 and 0 words.
    for (const uint16_t word : {0, 32, 128}) {
        SCOPED_TRACE(word);
        LORVEX_GENERIC_BENCH bench("words=512 page=32");
        device = bench.Device;
        transfers = 0;
        read_back = word;
        if (word == 0) bench.Set(0x10160, 0x20);
        bench.Hw->mac.ops.acquire_swfw_sync = [](lorvex_hw* hw, uint32_t resources) {
            if (++transfers == 2) LorvexModelSetNvmWord(device, 128, read_back);
            return lorvex_acquire_swfw_sync(hw, resources);
        };
        const WORDS run = Pattern(130);
        const WORDS expected = With(bench.Words(), 127, run);
        EXPECT_EQ(lorvex_write_eeprom_buffer(bench.Hw, 127, run.size(), run.data()), 0);
        EXPECT_EQ(bench.Words(), expected);
        EXPECT_EQ(bench.Hw->eeprom.word_page_size, 0);
    }
}

TEST(LorvexEeprom, TheHeaderIsWholeWhenThePartIsLostAfterTheProbe) {
    LORVEX_GENERIC_BENCH bench("words=512");
    const WORDS before = bench.Words();
    LorvexModelFailNvmStep(bench.Device, 5);  // the lines are refused to the run itself
    EXPECT_EQ(lorvex_write_eeprom_buffer(bench.Hw, 0, 512, before.data()), LORVEX_FAIL_EEPROM);
    EXPECT_EQ(bench.Hw->eeprom.word_page_size, 32);
    const WORDS after = bench.Words();
    EXPECT_TRUE(std::equal(&before[0], &before[384], &after[0]));
}

TEST(LorvexEeprom, TheWordRegistersReachTheShadowRam) {
    LORVEX_GENERIC_BENCH bench("device=0x7100");
    const WORDS expected = With(bench.Words(), 0x7FE, {0x1234, 0xFEDC});
    EXPECT_EQ(lorvex_write_eewr_buffer_generic(bench.Hw, 0x7FE, 2, &expected[0x7FE]), 0);
    EXPECT_EQ(LoggedWritesTo(0x10018), (std::vector<uint32_t>{0x1234'1FF9, 0xFEDC'1FFD}));
    EXPECT_EQ(bench.Words(), expected);
    WORDS read(3);
    EXPECT_EQ(lorvex_read_eeprom_buffer(bench.Hw, 0x7FE, 3, read.data()), 0);
    EXPECT_EQ(read, (WORDS{0x1234, 0xFEDC, expected[0]}));
}

TEST(LorvexEeprom, RefusesRunsOutsideThePart) {
    LORVEX_GENERIC_BENCH bench;
    uint16_t word = 0;
    EXPECT_EQ(lorvex_write_eeprom_buffer(bench.Hw, 0, 0, &word), -32);
    EXPECT_EQ(lorvex_write_eeprom_buffer(bench.Hw, 0x1FFF, 2, &word), -1);
    EXPECT_EQ(lorvex_write_eeprom_buffer(bench.Hw, 0x20, 0xFFF0, &word), -1);
    EXPECT_EQ(lorvex_write_eeprom(bench.Hw, 0x2000, 0), -1);
    EXPECT_EQ(lorvex_write_eewr_generic(bench.Hw, 0x2000, 0), -1);
    EXPECT_EQ(lorvex_write_eewr_buffer_generic(bench.Hw, 0, 0, &word), -32);
    EXPECT_EQ(lorvex_read_eeprom_buffer_bit_bang_generic(bench.Hw, 0x20, 0xFFF0, &word), -1);
    EXPECT_EQ(lorvex_read_eeprom_bit_bang_generic(bench.Hw, 0x2000, &word), -1);
    EXPECT_EQ(lorvex_read_eeprom(bench.Hw, 0x2000, &word), -1);
    EXPECT_EQ(LoggedWrites(), REGISTER_WRITES{});
}

TEST(LorvexEeprom, AnAbsentOrOversizedPartHasNoWords) {
    for (const uint32_t bits : {0x0000, 0x5100}) {
        LORVEX_GENERIC_BENCH bench;
        ModelForceBits(bench.Device, 0x10010, 0x7900, bits);
        ASSERT_EQ(lorvex_init_ops_generic(bench.Hw), 0);
        EXPECT_EQ(bench.Hw->eeprom.ops.read,
                  bits != 0 ? lorvex_read_eerd_generic : lorvex_read_eeprom_bit_bang_generic);
        uint16_t word = 0;
        EXPECT_EQ(lorvex_read_eeprom(bench.Hw, 0, &word), -1);
        EXPECT_EQ(bench.Hw->eeprom.type, bits != 0 ? 1u : 3u);
    }
}

TEST(LorvexEeprom, TheChecksumCoversTheHeaderAndItsSections) {
    LORVEX_GENERIC_BENCH bench;
    EXPECT_EQ(lorvex_validate_eeprom_checksum(bench.Hw, nullptr), 0);

    bench.SetWords(0, WORDS(0x40));
    bench.SetWords(2, {0x300, 0xFFFF, 0x210, 0x200});
    bench.SetWords(14, {0x220, 0x300});
    bench.SetWords(0x200, {3, 1, 2, 4, 8});
    bench.SetWords(0x210, {0, 0x10});
    bench.SetWords(0x220, {1, 0x20});
    bench.SetWords(0x300, {1, 0x40});
    const uint16_t expected = 0xBABA - (0x300 - 1 + 0x210 + 0x200 + 0x220 + 0x300) - 7 - 0x20;
    uint16_t checksum = 0;
    EXPECT_EQ(lorvex_validate_eeprom_checksum(bench.Hw, &checksum), LORVEX_FAIL_CHECKSUM);
    EXPECT_EQ(checksum, expected);
    EXPECT_EQ(lorvex_update_eeprom_checksum(bench.Hw), 0);
    EXPECT_EQ(bench.Words()[0x3F], expected);

    bench.SetWords(0x200, {0xFFF0});
    EXPECT_EQ(lorvex_update_eeprom_checksum(bench.Hw), LORVEX_FAIL_EEPROM);
    EXPECT_EQ(bench.Words()[0x3F], expected);
}

TEST(LorvexEeprom, RandomContentsEndInAStatus) {
    LORVEX_GENERIC_BENCH bench("words=256");
    std::minstd_rand random;
    for (uint32_t round = 0; round < 20; ++round) {
        WORDS words(256);
        for (uint16_t& word : words) word = random() % (round % 2 ? 0x10000 : 128);
        bench.SetWords(0, words);
        uint16_t checksum = 0;
        const lorvex_status status = lorvex_validate_eeprom_checksum(bench.Hw, &checksum);
        EXPECT_EQ(status, round % 2 ? LORVEX_FAIL_EEPROM : LORVEX_FAIL_CHECKSUM);
        EXPECT_EQ(checksum, round % 2 ? 0 : LorvexModelNvmChecksum(bench.Device));
    }
}

TEST(LorvexEeprom, NoFailedStepLooksLikeSuccess) {
    static const WORDS run = Pattern(260);
    const struct {
        const char* what;
        lorvex_status (*change)(lorvex_hw* hw);
        uint32_t first, count;
    } cases[] = {
        {"serial", [](lorvex_hw* hw) { return lorvex_write_eeprom_buffer(hw, 100, 260, &run[0]); },
         100, 260},
        {"register",
         [](lorvex_hw* hw) { return lorvex_write_eewr_buffer_generic(hw, 9, 3, &run[0]); }, 9, 3},
        {"checksum", lorvex_update_eeprom_checksum, 0x3F, 1},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        LORVEX_GENERIC_BENCH bench("words=512");
        bench.SetWords(3, WORDS(12));
        bench.SetWords(5, {0x1F0});
        bench.SetWords(0x1F0, {1});
        const WORDS before = bench.Words();
        FAILURE_PLAN plan = bench.FailingNvmSteps();
        // A word that never comes costs 100,000 polls; the header's 63 are all alike.
        plan.Switch = [&](uint32_t n) {
            return LorvexModelFailNvmStep(bench.Device, c.count == 1 && n > 2 ? n + 61 : n);
        };
        FailEachStep(plan, [&](FAILING_STEP& step) {
            bench.SetWords(0, before);
            bench.Hw->eeprom.word_page_size = 0;
            step.Arm();
            step.ExpectReported(c.change(bench.Hw) == LORVEX_SUCCESS);
            const WORDS old_run(&before[c.first], &before[c.first + c.count]);
            EXPECT_EQ(With(bench.Words(), c.first, old_run), before);
            ExpectNothingHeld(bench);
        });
    }
}

TEST(LorvexEeprom, IsLeftAloneWhileTheFirmwareOwnsIt) {
    LORVEX_GENERIC_BENCH bench;
    bench.Set(0x10160, 0x20);
    EXPECT_EQ(lorvex_write_eeprom(bench.Hw, 1, 0x1234), LORVEX_FAIL_SEMAPHORE);
    EXPECT_EQ(LoggedWritesTo(0x10010), std::vector<uint32_t>{});
}

}  // namespace
