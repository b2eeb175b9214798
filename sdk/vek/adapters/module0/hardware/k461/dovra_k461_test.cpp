#include "module0/hardware/k461/dovra_k461.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>

#include "machine/model.h"
#include "module0/hardware/common/dovra_nvm_contents.h"
#include "module0/hardware/dovra_families.h"
#include "module0/hardware/k365/dovra_K365_fixture.h"
#include "module0/hardware/k365/dovra_K365_sync.h"
#include "module0/hardware/k461/dovra_k461_invm.h"
#include "module0/hardware/k461/dovra_k461_shadow_ram.h"

namespace {

using WORDS = std::vector<uint16_t>;
using DWORDS = std::vector<uint32_t>;

constexpr const char* kWithFlash = "device=0x47C0 flash=8192";
constexpr const char* kWithoutFlash = "device=0x47C0 flash=0";

// The first 64 words of the bank that the controller would load.
WORDS ActiveWords(K365_BENCH& bench) {
    const uint8_t* bank =
        DovraModelServerFlash(bench.Device).data() + (bench.Register(0x1'2010) >> 25 & 1) * 4096;
    WORDS words(64);
    for (size_t i = 0; i < words.size(); ++i) words[i] = bank[2 * i] | bank[2 * i + 1] << 8;
    return words;
}

void SetInvm(K365_BENCH& bench, const DWORDS& dwords) {
    for (uint32_t i = 0; i < 64; ++i)
        DovraModelSetOneTimeDword(bench.Device, i, i < dwords.size() ? dwords[i] : 0);
}

constexpr uint32_t WordRecord(uint32_t address, uint32_t value) {
    return value << 16 | address << 9 | 1;
}

// ---- With a flash

TEST(DovraK461, ALongRunGivesTheNvmBackAfter512Words) {
    K365_BENCH bench(kWithFlash);
    EXPECT_EQ(bench.Hw->nvm.type, dovra_nvm_hardware_flash);
    WORDS words(600);
    std::iota(words.begin(), words.end(), 0x8000);
    ASSERT_EQ(dovra_write_nvm(bench.Hw, 0x100, 600, words.data()), DOVRA_SUCCESS);
    EXPECT_EQ(DovraModelShadowWord(bench.Device, 0x357), words.back());
    EXPECT_EQ(DovraModelShadowWord(bench.Device, 0x358), 0xFFFF);
    const DWORDS written = LOG_VIEW().Writes().At({0x5B5C, 0x1'2018}).Dwords();
    EXPECT_EQ(DWORDS(&written.at(512), &written.at(516)), (DWORDS{0x81FF'0BFD, 0, 1, 0x8200'0C01}));

    MachineClearLog();
    WORDS back(600);
    ASSERT_EQ(dovra_read_nvm(bench.Hw, 0x100, 600, back.data()), DOVRA_SUCCESS);
    EXPECT_TRUE(back == words);
    EXPECT_EQ(LoggedWritesTo(0x5B5C), (DWORDS{1, 0, 1, 0}));
}

TEST(DovraK461, RefusesRunsOutsideTheShadowRamAndAnNvmThatIsNotOurs) {
    const struct {
        const char* hold;
        uint16_t offset, count;
        dovra_status status;
    } cases[] = {
        {"", 2047, 1, DOVRA_SUCCESS},          {"", 2048, 1, DOVRA_FAIL_NVM},
        {"", 2047, 2, DOVRA_FAIL_NVM},         {"", 5, 0, DOVRA_FAIL_NVM},
        {" hold=nvm", 5, 1, dovra_status{13}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        K365_BENCH bench(std::string(kWithFlash) + c.hold);
        uint16_t words[2] = {};
        EXPECT_EQ(dovra_write_nvm(bench.Hw, c.offset, c.count, words), c.status);
        EXPECT_EQ(dovra_read_nvm(bench.Hw, c.offset, c.count, words), c.status);
        EXPECT_EQ(LoggedWritesTo(0x1'2018).size(), c.status == DOVRA_SUCCESS ? 1u : 0u);
        const dovra_status checksum = *c.hold ? DOVRA_RESOURCE_BUSY : DOVRA_SUCCESS;
        EXPECT_EQ(dovra_validate_nvm_checksum(bench.Hw), checksum);
        EXPECT_EQ(dovra_update_nvm_checksum(bench.Hw), checksum);
    }
}

TEST(DovraK461, WhicheverStepOfAnUpdateFailsOneValidBankIsLeft) {
    K365_BENCH* current = nullptr;
    // The word, the trial read, the first and the last read for the sum, the checksum, the first
    // and the last read for its validation, the flash.
    const uint32_t kSteps[] = {1, 2, 3, 65, 66, 67, 130, 131, 132};
    const auto fail = [&](uint32_t n) {
        return DovraModelFailEepromStep(current->Device, n == 0 ? 0 : kSteps[n - 1]);
    };
    const uint32_t steps = FailEachStep({.Switch = fail}, [&](FAILING_STEP& step) {
        K365_BENCH bench(kWithFlash);
        current = &bench;
        WORDS expected = ActiveWords(bench);
        uint16_t word = 0x1234;
        step.Arm();
        dovra_status status = dovra_write_nvm(bench.Hw, 0x10, 1, &word);
        if (status == DOVRA_SUCCESS) status = dovra_update_nvm_checksum(bench.Hw);
        step.ExpectReported(status == DOVRA_SUCCESS);
        if (status == DOVRA_SUCCESS) {
            expected[0x10] = word;
            expected[0x3F] -= word;
        } else {
            EXPECT_EQ(status, DOVRA_FAIL_NVM);
        }
        EXPECT_EQ(ActiveWords(bench), expected);
        EXPECT_EQ(bench.Register(0x10) >> 25 & 1, status == DOVRA_SUCCESS);
    });
    EXPECT_EQ(steps, 8u);
}

TEST(DovraK461, ADeviceThatHasGoneHasCommittedNothing) {
    K365_BENCH bench(kWithFlash);
    ModelForceBits(bench.Device, 0x10, UINT32_MAX, UINT32_MAX);
    EXPECT_EQ(dovra_update_flash_k461(bench.Hw), DOVRA_FAIL_NVM);
    ModelForceBits(bench.Device, 0x10, 0, 0);
}

TEST(DovraK461, OnlyCommittedWordsOutlastThePower) {
    K365_BENCH bench(kWithFlash);
    for (uint16_t word : {0x1110, 0x2220, 0x3330}) {
        ASSERT_EQ(dovra_write_nvm(bench.Hw, 0, 1, &word), DOVRA_SUCCESS);
        EXPECT_EQ(dovra_validate_nvm_checksum(bench.Hw), DOVRA_FAIL_NVM);
        if (word == 0x3330) ModelForceBits(bench.Device, 0x10, 1 << 26, 0);  // one is under way
        MachineClearLog();
        EXPECT_EQ(dovra_update_nvm_checksum(bench.Hw),
                  word == 0x3330 ? DOVRA_FAIL_NVM : DOVRA_SUCCESS);
        EXPECT_EQ(dovra_validate_nvm_checksum(bench.Hw), DOVRA_SUCCESS);
    }
    MachineClearLog();
    uint16_t word = 0;
    EXPECT_EQ(dovra_read_nvm(bench.Hw, 0, 1, &word), DOVRA_SUCCESS);
    EXPECT_EQ(LoggedWritesTo(0x5B5C), (DWORDS{1, 0}));  // the validation has put the read back
    MachineSetPower(bench.Device, false);
    MachineSetPower(bench.Device, true);
    EXPECT_EQ(bench.Register(0x5400) & 0xFFFF, 0x2220u);
}

TEST(DovraK461, VersionsAndBoardNumberComeFromTheFlashOrTheInvm) {
    for (const bool flash : {true, false}) {
        K365_BENCH bench(flash ? kWithFlash : kWithoutFlash);
        std::pair<uint16_t, uint16_t> words[] = {{0x05, 0x3025}, {0x42, 0x05BD},  {0x43, 0x8000},
                                                 {0x3D, 0x0100}, {0x183, 0x0104}, {0x184, 0x2F07}};
        for (auto& [offset, word] : words)
            ASSERT_EQ(dovra_write_nvm(bench.Hw, offset, 1, &word), DOVRA_SUCCESS);
        dovra_fw_version v;
        dovra_get_fw_version(bench.Hw, &v);
        char text[64];
        snprintf(text, sizeof text, "%d.%d %x %d %d.%d.%d %d.%d-%d", v.image_major, v.image_minor,
                 v.etrack_id, v.option_rom_valid, v.option_rom_major, v.option_rom_build,
                 v.option_rom_patch, v.invm_major, v.invm_minor, v.invm_image_type);
        EXPECT_STREQ(text, flash ? "3.25 800005bd 1 1.1071.7 0.0-0" : "0.0 0 0 0.0.0 1.2-1");

        char board[16] = "";
        EXPECT_EQ(dovra_read_pba_string(bench.Hw, reinterpret_cast<uint8_t*>(board), sizeof board),
                  flash ? DOVRA_SUCCESS : DOVRA_FAIL_PBA_SECTION);
        EXPECT_STREQ(board, flash ? "A12345-006" : "");
    }
}

// ---- Without one

TEST(DovraK461Invm, TheWalkPassesOverTheDataOfOtherRecords) {
    const uint32_t decoy = WordRecord(0x13, 0xBAD);
    const uint32_t wanted = WordRecord(0x13, 0x600D);
    DWORDS key_at_the_end(63, 3);
    key_at_the_end.push_back(4);
    const struct {
        DWORDS dwords;
        uint16_t word;
        size_t reads;
    } cases[] = {
        {{0, wanted}, 0, 1},
        {{2, decoy, decoy + 4, 4, 0, 0, 0, 0, 0, 0, 0, decoy, wanted, decoy}, 0x600D, 4},
        {{WordRecord(0x53, 0xBAD), wanted}, 0x600D, 2},
        {key_at_the_end, 0, 64},
    };
    K365_BENCH bench(kWithoutFlash);
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        SetInvm(bench, c.dwords);
        MachineClearLog();
        uint16_t word = 0;
        EXPECT_EQ(dovra_read_invm_word_k461(bench.Hw, 0x13, &word),
                  c.word != 0 ? DOVRA_SUCCESS : DOVRA_FAIL_INVM_NOT_FOUND);
        EXPECT_EQ(word, c.word);
        EXPECT_EQ(LOG_VIEW().Reads().Rows.size(), c.reads);
    }
}

TEST(DovraK461Invm, EachWordIsAnsweredByItsOwnRule) {
    constexpr uint16_t kUntouched = 0x7777;
    const struct {
        uint16_t offset, count;
        dovra_status status;
        WORDS words;
    } cases[] = {
        {0, 1, DOVRA_SUCCESS, {0xA0}},
        {2, 3, DOVRA_SUCCESS, {0xA2, 0xFFFF, 0xFFFF}},
        {0, 3, DOVRA_FAIL_INVM_NOT_FOUND, {0xA0, kUntouched, 0xA2}},
        {0x0A, 6, DOVRA_SUCCESS, {0xFFFF, 0x1357, 0x2468, 0x4801, 0x5456, 0x7243}},
        {0x13, 1, DOVRA_SUCCESS, {0x00C1}},
        {0x1C, 5, DOVRA_SUCCESS, {0x0184, 0xFFFF, 0xFFFF, 0xAF, 0xFFFF}},
        {0xFFFF, 2, DOVRA_SUCCESS, {0xFFFF, 0xFFFF}},
    };
    K365_BENCH bench("device=0x4801 subsystem=0x1357 subvendor=0x2468");
    EXPECT_EQ(bench.Hw->nvm.type, dovra_nvm_otp);
    SetInvm(bench, {WordRecord(2, 0xA2), WordRecord(0, 0xA0), WordRecord(0x1F, 0xAF),
                    WordRecord(0x20, 0xBAD), WordRecord(0x0D, 0xBAD)});
    for (const auto& c : cases) {
        WORDS words(c.count, kUntouched);
        EXPECT_EQ(dovra_read_nvm(bench.Hw, c.offset, c.count, words.data()), c.status);
        EXPECT_EQ(words, c.words);
    }
    EXPECT_EQ(dovra_validate_nvm_checksum(bench.Hw), DOVRA_SUCCESS);
    EXPECT_EQ(dovra_update_nvm_checksum(bench.Hw), DOVRA_SUCCESS);
    EXPECT_TRUE(LoggedWrites().empty());
}

TEST(DovraK461Invm, TheLatestVersionIsTheLowestOne) {
    const auto version = [](uint32_t first, uint32_t second, uint32_t image_type) {
        return image_type << 23 | second << 13 | first << 3;
    };
    const uint32_t full = version(0x11, 0x12, 5);
    const struct {
        DWORDS downwards;
        dovra_status status;
        DWORDS expected;  // 9: left alone
    } cases[] = {
        {{}, DOVRA_SUCCESS, {0, 0, 0}},
        {{version(0x3FF, 0, 63) | 1}, DOVRA_SUCCESS, {63, 15, 63}},
        {{full}, DOVRA_SUCCESS, {1, 2, 5}},
        {{full, version(0x23, 0, 0)}, DOVRA_SUCCESS, {2, 3, 5}},
        {{full | 2, version(0x23, 0x24, 6), full | 1}, DOVRA_SUCCESS, {2, 4, 6}},
        {DWORDS(61, version(0x11, 0x12, 0)), DOVRA_SUCCESS, {9, 9, 0}},
        {DWORDS(61, full), DOVRA_FAIL_INVM_NOT_FOUND, {9, 9, 9}},
    };
    K365_BENCH bench(kWithoutFlash);
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        DWORDS dwords(62);
        std::ranges::copy(c.downwards, dwords.rbegin());
        dwords.push_back(UINT32_MAX);
        SetInvm(bench, dwords);
        dovra_fw_version v = {};
        v.invm_major = v.invm_minor = v.invm_image_type = 9;
        EXPECT_EQ(dovra_read_invm_version(bench.Hw, &v), c.status);
        EXPECT_EQ((DWORDS{v.invm_major, v.invm_minor, v.invm_image_type}), c.expected);
    }
}

TEST(DovraK461Pll, IsLoadedAgainUpToFiveTimesOnAPartWithoutAFlash) {
    const struct {
        const char* settings;
        uint32_t loads_needed, failing_command;
        bool has_record;
        size_t rounds;
        dovra_status status;
    } cases[] = {
        {kWithoutFlash, 0, 0, false, 0, DOVRA_SUCCESS},
        {kWithoutFlash, 4, 0, true, 4, DOVRA_SUCCESS},
        {kWithoutFlash, 5, 0, false, 5, DOVRA_FAIL_PHY},
        {kWithoutFlash, 0, 2, false, 1, DOVRA_SUCCESS},
        {kWithFlash, 1, 0, false, 0, DOVRA_SUCCESS},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        K365_BENCH bench(c.settings);
        if (c.has_record) SetInvm(bench, {WordRecord(0x0A, 0x1203)});
        bench.Set(0x5800, 0x6);
        bench.Set(0xE04, 0x8020'0000);
        DovraModelStopPll(bench.Device, c.loads_needed);
        DovraModelFailPhyCommand(bench.Device, c.failing_command);
        EXPECT_EQ(dovra_init_hw(bench.Hw), c.status);

        const uint32_t request = (c.has_record ? 0x1203 : 0x202F) << 16 | 0xA0;
        REGISTER_WRITES expected;
        for (size_t round = 0; round < c.rounds; ++round) {
            expected.insert(expected.end(), {{0x18, 0x14'0000},
                                             {0x5800, 0},
                                             {0x1'2024, request | 0x10'0000},
                                             {0x1'2024, request},
                                             {0x5800, 0x6}});
        }
        if (c.settings == kWithoutFlash) {
            expected.insert(expected.begin(), {0xE04, 0x20'0000});
            expected.push_back({0xE04, 0x8020'0000});
        }
        EXPECT_EQ(LOG_VIEW().Writes().At({0x18, 0xE04, 0x5800, 0x1'2024}).Pairs(), expected);
        const DWORDS controls = LoggedWritesTo(0x0);
        EXPECT_EQ(std::ranges::count(controls, 0x8000'0000), c.rounds);
        EXPECT_EQ(bench.Hw->phy.ops.get_cfg_done == dovra_get_cfg_done_k461,
                  c.status == DOVRA_SUCCESS);
    }
}

TEST(DovraK461Pll, IsThatOfTheInternalPhyWhateverTheLinkUses) {
    for (const char* link : {"device=0x47C6", "device=0x47C6 link=kx", "device=0x47C7",
                             "device=0x47C7 phy_bus=mdio phy_address=2"}) {
        SCOPED_TRACE(link);
        K365_BENCH bench(std::string(link) + " flash=0");
        DovraModelStopPll(bench.Device, 2);
        EXPECT_EQ(dovra_init_hw(bench.Hw), DOVRA_SUCCESS);
        EXPECT_EQ(LoggedWritesTo(0x1'2024).size(), 2 * 2u);
    }
}

}  // namespace
