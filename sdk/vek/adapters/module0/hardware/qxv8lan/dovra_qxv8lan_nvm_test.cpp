#include "module0/hardware/qxv8lan/dovra_qxv8lan_nvm.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>

#include "module0/hardware/qxv8lan/dovra_qxv8lan_fixture.h"
#include "module0/hardware/qxv8lan/dovra_qxv8lan_flash.h"

namespace {

using WORDS = std::vector<uint16_t>;

struct FLASH_BENCH : DOVRA_DEVICE_BENCH {
    explicit FLASH_BENCH(uint16_t device_id, const std::string& settings = "")
        : DOVRA_DEVICE_BENCH(device_id, settings), Flash(DovraModelChipsetFlash(Device)) {
        EXPECT_EQ(dovra_init_nvm_params(Hw), DOVRA_SUCCESS);
        for (size_t i = 0x80; i < Flash.size() / 2; ++i) Flash[i] = i * 7 + (i >> 8);
        MachineClearLog();
    }
    uint8_t* BankBytes(uint32_t bank) { return &Flash[bank * Flash.size() / 2]; }
    WORDS Bank(uint32_t bank) {
        WORDS words(Hw->nvm.word_size);
        std::memcpy(words.data(), BankBytes(bank), 2 * words.size());
        return words;
    }
    // Bank 0 is left with an outdated image.
    void MoveToBank1() {
        std::memcpy(BankBytes(1), BankBytes(0), Flash.size() / 2);
        Flash[0x27] = Flash[0x100] = Flash[0x101] = 0;
    }
    WORDS Read(uint16_t offset, uint16_t count) {
        WORDS words(count);
        EXPECT_EQ(dovra_read_nvm(Hw, offset, count, words.data()), DOVRA_SUCCESS);
        return words;
    }
    void Write(uint16_t offset, WORDS words) {
        EXPECT_EQ(dovra_write_nvm(Hw, offset, words.size(), words.data()), DOVRA_SUCCESS);
    }
    uint32_t ValidBank() {
        uint32_t bank = 7;
        EXPECT_EQ(dovra_valid_nvm_bank_detect_qxv8lan(Hw, &bank), DOVRA_SUCCESS);
        return bank;
    }

    std::span<uint8_t> Flash;
};

// With the checksum that keeps the sum of the first 64 words.
WORDS WithWord(WORDS image, uint32_t offset, uint16_t word) {
    if (offset < 0x3F) image[0x3F] += image[offset] - word;
    image[offset] = word;
    return image;
}

TEST(DovraChipsetFlash, RunsCyclesInTheRegistersOfItsType) {
    FLASH_BENCH dmk(kDmk);
    EXPECT_EQ(dovra_write_flash_word_qxv8lan(dmk.Hw, 0x801, 0x1234), DOVRA_SUCCESS);
    EXPECT_EQ(LOG_VIEW().Writes().Text(), "w4=400E w4=400F w6=104 w8=11002 w10=1234 w6=105");
    EXPECT_EQ(dovra_write_flash_byte_qxv8lan(dmk.Hw, 0x1003, 0x0F), DOVRA_SUCCESS);
    uint16_t word = 0;
    EXPECT_EQ(dovra_read_flash_word_qxv8lan(dmk.Hw, 0x801, &word), DOVRA_SUCCESS);
    EXPECT_EQ(word, 0x0234);
    EXPECT_EQ(dovra_read_flash_data_qxv8lan(dmk.Hw, 0x1002, 1, &word), DOVRA_SUCCESS);
    EXPECT_EQ(word, 0x0034);
}

TEST(DovraChipsetFlash, TheRqkHasStatusAndControlInOneRegister) {
    FLASH_BENCH rqk(kRqk);
    EXPECT_EQ(dovra_retry_write_flash_dword_qxv8lan(rqk.Hw, 0x802, 0x1234'5678), DOVRA_SUCCESS);
    EXPECT_EQ(LOG_VIEW().Writes().Text(),
              "wE004=400E wE004=400F wE004=3040000 wE008=1004 wE010=12345678 wE004=3050000");
    MachineClearLog();
    uint16_t word = 0;
    EXPECT_EQ(dovra_read_flash_word_qxv8lan(rqk.Hw, 0x803, &word), DOVRA_SUCCESS);
    EXPECT_EQ(word, 0x1234);
    EXPECT_EQ(LoggedWritesTo(0xE006), std::vector<uint32_t>{0x100});
}

TEST(DovraChipsetFlash, RefusesWithoutAnAccess) {
    static uint8_t byte;
    static uint16_t word;
    static uint32_t dword;
    const struct {
        uint16_t device;
        dovra_status (*call)(dovra_hw*);
    } cases[] = {
        {kRqk, [](dovra_hw* hw) { return dovra_read_flash_byte_qxv8lan(hw, 0, &byte); }},
        {kRqk, [](dovra_hw* hw) { return dovra_write_flash_byte_qxv8lan(hw, 0, 0); }},
        {kRqk, [](dovra_hw* hw) { return dovra_write_flash_word_qxv8lan(hw, 0, 0); }},
        {kRqk, [](dovra_hw* hw) { return dovra_write_flash_data32_qxv8lan(hw, 1 << 24, 0); }},
        {kRqk, [](dovra_hw* hw) { return dovra_read_flash_dword_qxv8lan(hw, 0, nullptr); }},
        {kDmk, [](dovra_hw* hw) { return dovra_read_flash_dword_qxv8lan(hw, 0, &dword); }},
        {kDmk, [](dovra_hw* hw) { return dovra_read_flash_word_qxv8lan(hw, 0, nullptr); }},
        {kDmk, [](dovra_hw* hw) { return dovra_read_flash_data_qxv8lan(hw, 0, 3, &word); }},
        {kDmk, [](dovra_hw* hw) { return dovra_read_flash_data_qxv8lan(hw, 1 << 24, 1, &word); }},
        {kDmk, [](dovra_hw* hw) { return dovra_write_flash_word_qxv8lan(hw, 1u << 31, 0); }},
        {kDmk, [](dovra_hw* hw) { return dovra_read_nvm(hw, 2047, 2, &word); }},
        {kDmk, [](dovra_hw* hw) { return dovra_write_nvm(hw, 2048, 1, &word); }},
    };
    for (const auto& c : cases) {
        FLASH_BENCH bench(c.device);
        EXPECT_EQ(c.call(bench.Hw), DOVRA_FAIL_NVM) << &c - cases;
        EXPECT_EQ(LOG_VIEW().Reads().Text(), "") << &c - cases;
    }
}

TEST(DovraChipsetFlash, RepeatsAFailedCycleAsOftenAsItsKindAllows) {
    static uint8_t byte;
    const struct {
        const char* settings;
        uint32_t attempts;
        dovra_status (*call)(dovra_hw*);
    } cases[] = {
        {"", 11, [](dovra_hw* hw) { return dovra_read_flash_byte_qxv8lan(hw, 0, &byte); }},
        {"", 11 * 101, [](dovra_hw* hw) { return dovra_retry_write_flash_byte_qxv8lan(hw, 0, 0); }},
        {"", 10, [](dovra_hw* hw) { return dovra_erase_flash_bank_qxv8lan(hw, 1); }},
        {"erase=0", 10, [](dovra_hw* hw) { return dovra_erase_flash_bank_qxv8lan(hw, 1); }},
    };
    for (const auto& c : cases) {
        FLASH_BENCH bench(kZwb, c.settings);
        DovraModelFailChipsetCycle(bench.Device, 1, c.attempts - 1);
        EXPECT_EQ(c.call(bench.Hw), DOVRA_SUCCESS) << &c - cases;
        DovraModelFailChipsetCycle(bench.Device, 1, c.attempts);
        EXPECT_EQ(c.call(bench.Hw), DOVRA_FAIL_NVM) << &c - cases;
    }
}

TEST(DovraChipsetFlash, GivesUpOnAControllerThatHangsOrIsNotThere) {
    FLASH_BENCH bench(kZwb);
    uint16_t word = 0xDEAD;
    const TRACE_RECORDER trace(VEK_TRACE_HARDWARE_CODE);
    DovraModelHangChipsetFlash(bench.Device);
    const uint64_t milliseconds = MillisecondsOf(
        [&] { EXPECT_EQ(dovra_flash_cycle_qxv8lan(bench.Hw, 10'000), DOVRA_FAIL_NVM); });
    EXPECT_EQ(milliseconds, 20u);  // a read takes as long as a pause

    DovraModelInvalidateFlashDescriptor(bench.Device);
    EXPECT_EQ(dovra_read_nvm(bench.Hw, 0, 1, &word), DOVRA_FAIL_NVM);
    EXPECT_TRUE(trace.Has("Flash descriptor invalid.  SW Sequencing must be used.\n"));

    bench.Hw->flash_address = nullptr;
    EXPECT_EQ(dovra_read_nvm(bench.Hw, 0, 1, &word), DOVRA_FAIL_NVM);
    EXPECT_EQ(dovra_erase_flash_bank_qxv8lan(bench.Hw, 0), DOVRA_FAIL_NVM);
    EXPECT_EQ(dovra_flash_cycle_qxv8lan(bench.Hw, 1), DOVRA_FAIL_NVM);
    EXPECT_EQ(dovra_init_nvm_params(bench.Hw), DOVRA_FAIL_CONFIG);
    EXPECT_EQ(word, 0xDEAD);
}

TEST(DovraChipsetNvm, ReadsTheValidBankWithTheWrittenWordsOverIt) {
    for (const uint16_t device : {kQxv8, kZwb, kRqk}) {
        SCOPED_TRACE(device);
        FLASH_BENCH bench(device);
        bench.MoveToBank1();
        WORDS image = bench.Bank(1);
        for (const uint16_t offset : {0x81, 0x84, 0x85, 0x86})
            bench.Write(offset, {image[offset] = offset});
        for (uint16_t offset = 0x7F; offset < 0x88; ++offset) {
            for (const uint16_t count : {1, 2, 3}) {
                EXPECT_EQ(bench.Read(offset, count), WORDS(&image[offset], &image[offset + count]));
            }
        }
        EXPECT_EQ(bench.Read(2047, 1), WORDS{image.back()});

        bench.BankBytes(1)[0x27] = 0xC0;
        const TRACE_RECORDER trace(VEK_TRACE_HARDWARE_CODE);
        EXPECT_EQ(bench.Read(0x80, 1), WORDS{0});
        EXPECT_TRUE(trace.Has("Could not detect valid bank, assuming bank 0\n"));
        EXPECT_EQ(trace.Has("Unable to determine valid NVM bank via EEC"), device == kQxv8);
    }
}

TEST(DovraChipsetNvm, AnUpdateWritesTheOtherBankAndLoadsIt) {
    const struct {
        uint16_t device;
        const char* settings;
        uint16_t words;
    } cases[] = {
        {kQxv9, "", 2048},
        {kZwb2, "sectors=1 erase=0", 1024},
        {kRqk, "sectors=4 erase=2", 2048},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.device);
        FLASH_BENCH bench(c.device, c.settings);
        ASSERT_EQ(bench.Hw->nvm.word_size, c.words);
        WORDS image = bench.Bank(0);
        for (const uint32_t bank : {1, 0}) {
            const uint16_t word = 0x1202 + bank;
            image = WithWord(WithWord(image, 0, word), c.words - 1, word);
            bench.Write(0, {word});
            bench.Write(c.words - 1, {word});
            ASSERT_EQ(dovra_update_nvm_checksum(bench.Hw), DOVRA_SUCCESS);
            EXPECT_EQ(bench.ValidBank(), bank);
            EXPECT_EQ(bench.Bank(bank), image);
            EXPECT_EQ(bench.BankBytes(1 - bank)[0x27], 0);
            EXPECT_EQ(ModelRegister(bench.Device, 0x5400) & 0xFFFF, word);
        }
        bench.Flash[0] = 0x77;  // the shadow RAM hides it no longer
        EXPECT_EQ(bench.Read(0, 1), WORDS{0x1277});
    }
}

TEST(DovraChipsetNvm, SurvivesAFailedCycleInEachStepOfAnUpdate) {
    // The sum takes 63 words and its validation 64, each after the signatures that are looked at,
    // and two of them from the shadow RAM. Then come those signatures again, the erase, the copy,
    // its comparison with the old bank, and the move of the signature: one byte or pair of each
    // bank is read, written and read again.
    constexpr uint32_t compare = 2 * 2048;
    constexpr uint32_t move = 2 * 3;
    const struct {
        uint16_t device;
        uint32_t old_bank;
        uint32_t erase;  // the number of that cycle
        uint32_t after_erase;
    } cases[] = {
        {kQxv8, 1, 125, 3 * 2048 - 2 + compare + move},
        {kDmk, 0, 253, 3 * 2048 - 2 + compare + move},
        {kDmk, 1, 381, 3 * 2048 - 2 + compare + move},
        {kRqk, 0, 253, 2048 + compare / 2 + move},
        {kRqk, 1, 381, 2048 + compare / 2 + move},
    };
    for (const auto& c : cases) {
        FLASH_BENCH bench(c.device);
        if (c.old_bank == 1) bench.MoveToBank1();
        const std::vector<uint8_t> before(bench.Flash.begin(), bench.Flash.end());
        const WORDS old_image = bench.Bank(c.old_bank);
        const WORDS new_image = WithWord(old_image, 0x20, 0x1234);
        const uint32_t last = c.erase + c.after_erase;
        std::vector<uint32_t> steps = {1, 2, 3, last / 2};
        for (uint32_t step = c.erase - 3; step <= c.erase + 3; ++step) steps.push_back(step);
        for (uint32_t step = last - move; step <= last; ++step) steps.push_back(step);
        steps.push_back(last - 1);  // takes the old signature away

        bench.Write(0x20, {0x1234});
        for (const uint32_t step : steps) {
            SCOPED_TRACE(testing::Message() << "case " << &c - cases << " at " << step);
            std::ranges::copy(before, bench.Flash.begin());
            DovraModelFailChipsetCycle(bench.Device, step);
            EXPECT_EQ(dovra_update_nvm_checksum(bench.Hw), DOVRA_FAIL_NVM);
            ASSERT_TRUE(DovraModelFailChipsetCycle(bench.Device, 0));
            const uint32_t bank = bench.ValidBank();
            EXPECT_EQ(bench.Bank(bank), bank == c.old_bank ? old_image : new_image);
        }
        // The next update finds two signatures.
        EXPECT_EQ(bench.Bank(c.old_bank), old_image);
        EXPECT_EQ(bench.Bank(1 - c.old_bank), new_image);
        EXPECT_EQ(dovra_update_nvm_checksum(bench.Hw), DOVRA_SUCCESS);
        EXPECT_EQ(bench.ValidBank(), 1u);
        EXPECT_EQ(bench.Bank(1), new_image);
    }
}

// A lost write leaves the place and the kind of the last cycle in the controller. After a lost
// start it only waits.
TEST(DovraChipsetNvm, NoLostWriteHarmsTheOldImageOrPassesItForTheNewOne) {
    const struct {
        uint16_t device;
        uint32_t control;
        uint32_t shift;
    } cases[] = {{kDmk, 0x06, 0}, {kRqk, 0xE004, 16}};
    for (const auto& c : cases) {
        std::vector<MACHINE_LOG_ROW> writes;
        size_t erase = 0;
        for (size_t lost = 0; lost <= writes.size(); ++lost) {
            const bool is_control = lost != 0 && writes[lost - 1].Place == c.control;
            const uint64_t control = is_control ? writes[lost - 1].Value >> c.shift : 0;
            if (erase == 0 && control == 6) erase = lost;
            const bool matters = erase != 0 && (lost < erase + 16 || lost + 40 > writes.size());
            if (lost != 0 && (!matters || (control & 1))) continue;

            SCOPED_TRACE(testing::Message() << std::hex << c.device << std::dec << " at " << lost);
            FLASH_BENCH bench(c.device);
            bench.Hw->nvm.word_size = 0x40;  // enough for the signature and the checksum
            const WORDS old_image = bench.Bank(0);
            const WORDS new_image = WithWord(old_image, 7, 0x1234);
            bench.Write(7, {0x1234});
            MachineFail(MACHINE_WRITE, lost);
            const dovra_status status = dovra_update_nvm_checksum(bench.Hw);
            if (lost == 0) writes = LOG_VIEW().Writes().Rows;
            EXPECT_EQ(MachineFailed(), lost != 0);
            MachineFail(MACHINE_WRITE, 0);
            const WORDS image = bench.Bank(bench.ValidBank());
            EXPECT_TRUE(image == new_image || (status != DOVRA_SUCCESS && image == old_image));
        }
        EXPECT_NE(erase, 0u);
    }
}

TEST(DovraChipsetNvm, ErasesNothingWhenASectorDoesNotFitTheBank) {
    for (const char* settings :
         {"sectors=1", "erase=2", "erase=3", "sectors=3", "sectors=4 erase=2 first_sector=1"}) {
        FLASH_BENCH bench(kDmk, settings);
        const std::vector<uint8_t> before(bench.Flash.begin(), bench.Flash.end());
        EXPECT_EQ(dovra_update_nvm_checksum(bench.Hw), DOVRA_FAIL_NVM) << settings;
        EXPECT_TRUE(std::ranges::equal(bench.Flash, before)) << settings;
    }
    FLASH_BENCH bench(kDmk);
    ModelSetRegister(bench.Device, 0x2'0000, 0x0000'1FFF);  // an empty region
    EXPECT_EQ(dovra_init_nvm_params(bench.Hw), DOVRA_FAIL_CONFIG);
}

TEST(DovraChipsetNvm, ValidationGivesAnImageWithoutAChecksumOne) {
    const struct {
        uint16_t device;
        uint32_t word;
        uint16_t bit;
    } cases[] = {{kZwb2, 0x19, 0x40}, {kDmk, 0x03, 0x01}};
    for (const auto& c : cases) {
        FLASH_BENCH bench(c.device);
        bench.Flash[0x40] = 0x55;
        EXPECT_EQ(dovra_validate_nvm_checksum(bench.Hw), DOVRA_FAIL_NVM);
        EXPECT_EQ(bench.ValidBank(), 0u);
        bench.Flash[2 * c.word] = 0;
        EXPECT_EQ(dovra_validate_nvm_checksum(bench.Hw), DOVRA_SUCCESS);
        EXPECT_EQ(bench.ValidBank(), 1u);
        EXPECT_EQ(bench.Bank(1)[c.word], c.bit);
    }
}

}  // namespace
