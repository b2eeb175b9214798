// The V344's shadow RAM is tested here too, where the two must behave alike.
#include "module3/hardware/v345/lorvex_V345_eeprom.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>
#include <random>
#include <utility>

#include "machine/model.h"
#include "module3/hardware/v344/lorvex_V344_eeprom.h"
#include "module3/hardware/v344/lorvex_port_fixture.h"

namespace {

// The tests that loop over these build a fresh LORVEX_PORTS for each device, so nothing written
// for one generation reaches the next.
constexpr uint16_t kGenerations[] = {VEK_DEVICE_V344_T1, VEK_DEVICE_V345_T1, VEK_DEVICE_V345X_K1,
                                     VEK_DEVICE_V345A_K1};

// Reads the flash of the model word by word, past the driver. ports.Words() gives the shadow RAM
// instead, and the tests compare the two to tell a stored word from a committed one.
std::vector<uint16_t> Committed(const LORVEX_PORTS& ports) {
    std::vector<uint16_t> words(LorvexModelNvmWords(ports.Device));
    for (uint32_t i = 0; i < words.size(); i++)
        words[i] = LorvexModelCommittedWord(ports.Device, i);
    return words;
}

// The V344 takes its plan from ports.FailingNvmSteps(), while the other generations get the
// default plan. That one has no Switch, which the checksum test below relies on to tell the two
// apart.
FAILURE_PLAN FailingSteps(const LORVEX_PORTS& ports) {
    return ports.Hw->mac.type == lorvex_mac_V344 ? ports.FailingNvmSteps() : FAILURE_PLAN{};
}

// Three words come from one port and a fourth from the other, and one update has to commit all
// four. Until then validation gives -2 and the flash still holds 0 at 0x31.
TEST(LorvexShadowRam, KeepsWhatIsWrittenOnlyAfterAChecksumUpdate) {
    for (const uint16_t device : kGenerations) {
        SCOPED_TRACE(device);
        LORVEX_PORTS ports(device);
        const uint16_t written[] = {0x1234, 0xABCD, 0x00FF};
        uint16_t checksum = 0;
        EXPECT_EQ(lorvex_validate_eeprom_checksum(ports.Hw, nullptr), 0);
        EXPECT_EQ(ports.Hw->eeprom.word_size, LorvexModelNvmWords(ports.Device));
        EXPECT_EQ(lorvex_write_eeprom_buffer(ports.Hw, 0x30, 3, written), 0);
        EXPECT_EQ(lorvex_write_eeprom(ports.SecondHw, 0x33, 0x8001), 0);
        EXPECT_EQ(lorvex_validate_eeprom_checksum(ports.Hw, &checksum), -2);
        EXPECT_EQ(checksum, LorvexModelNvmChecksum(ports.Device));
        EXPECT_EQ(LorvexModelCommittedWord(ports.Device, 0x31), 0);

        EXPECT_EQ(lorvex_update_eeprom_checksum(ports.Hw), 0);
        const std::vector<uint16_t> flash = Committed(ports);
        // The end pointer is exclusive, so this compares words 0x30 to 0x34. The last one was not
        // written and must still be 0.
        EXPECT_EQ(std::vector(&flash[0x30], &flash[0x35]),
                  (std::vector<uint16_t>{0x1234, 0xABCD, 0x00FF, 0x8001, 0}));
        // The sum covers words 0 to 0x3E and the sections, not word 0x3F where it is stored. So
        // the checksum computed before the update still holds after it.
        EXPECT_EQ(flash[0x3F], checksum);
    }
}

TEST(LorvexShadowRam, ReportsEveryFailedStepOfAWrite) {
    for (const uint16_t device : kGenerations) {
        SCOPED_TRACE(device);
        LORVEX_PORTS ports(device, "words=512");
        const std::vector<uint16_t> before = ports.Words();
        const uint16_t written[] = {1, 2, 3, 4};
        const uint32_t failures = FailEachStep(FailingSteps(ports), [&](FAILING_STEP& step) {
            // Restores the contents before each round, so that words stored by an earlier round
            // cannot pass for words of this one.
            ports.SetWords(0, before);
            step.Arm();
            step.ExpectReported(lorvex_write_eeprom_buffer(ports.Hw, 0x100, 4, written) == 0);
            std::vector<uint16_t> expected = before;
            // A run stops at its first failure with the earlier words done. When step 3 fails,
            // 0x100 and 0x101 hold 1 and 2, while 0x102 and 0x103 keep their old values.
            std::copy_n(written, step.Number - 1, &expected[0x100]);
            EXPECT_EQ(ports.Words(), expected);
            // A write that fails halfway must still give its locks back, or the other port could
            // not get at the shadow RAM any more.
            EXPECT_EQ(LorvexModelHeldLocks(ports.Device), 0u);
        });
        // Four words make four steps that can fail, one for each word, on every generation.
        EXPECT_EQ(failures, 4u);
    }
}

TEST(LorvexShadowRam, ReportsEveryFailedStepOfAChecksumUpdate) {
    for (const uint16_t device : kGenerations) {
        SCOPED_TRACE(device);
        LORVEX_PORTS ports(device, "words=512");
        const std::vector<uint16_t> flash = Committed(ports);
        ports.SetWords(6, std::vector<uint16_t>(8, 0));  // fewer sections, so fewer time-outs
        const std::vector<uint16_t> before = ports.Words();
        std::vector<uint16_t> after = before;
        // The checksum word is the one word that an update may change, so `after` differs from
        // `before` there at most.
        after[0x3F] = LorvexModelNvmChecksum(ports.Device);
        FAILURE_PLAN plan = FailingSteps(ports);
        if (plan.Switch) {
            // Each costs a whole time-out, so of the 63 reads of the header only the first and
            // last.
            plan.Switch = [&](uint32_t n) {
                // Steps 1 and 2 stand as they are, 3 becomes 64 and 4 becomes 65, so steps 3 to 63
                // are left out.
                return LorvexModelFailNvmStep(ports.Device, n <= 2 ? n : n + 61);
            };
        }
        FailEachStep(plan, [&](FAILING_STEP& step) {
            step.Arm();
            const bool done = lorvex_update_eeprom_checksum(ports.Hw) == 0;
            step.ExpectReported(done);
            // `flash` was taken before SetWords changed the shadow RAM. An update that reports a
            // failure must therefore have committed nothing at all, not even the zeroed words.
            EXPECT_EQ(Committed(ports), done ? after : flash);
            // The shadow RAM is not restored between rounds. A failure after the checksum word was
            // stored leaves `after` there, and the next round starts from it; a half-changed state
            // is not accepted.
            EXPECT_TRUE(ports.Words() == before || ports.Words() == after);
            EXPECT_EQ(LorvexModelHeldLocks(ports.Device), 0u);
        });
    }
}

// The other port tries to write and seal a word when this one has added it up already.
lorvex_hw* other_port;
// The functions of the port before the test replaced them. The replacements capture nothing, so
// they find the real ones here.
lorvex_eeprom_ops usual;

// The pointer is emptied before the write, so the attempt is made once and later calls do nothing.
// The write may fail, as it does when the first port keeps it out. If it succeeds, the update that
// follows has to succeed too.
void WriteAndSealOnce() {
    lorvex_hw* const hw = std::exchange(other_port, nullptr);
    if (hw != nullptr && lorvex_write_eeprom(hw, 0x30, 0x1234) == 0) {
        EXPECT_EQ(lorvex_update_eeprom_checksum(hw), 0);
    }
}

// Whichever port gets its way, the checksum stored at the end must match the words stored at the
// end. A driver that let go of the shadow RAM between summing and storing could seal a sum that
// lacks the new word at 0x30.
TEST(LorvexShadowRam, IsSealedWhateverTheOtherPortWritesDuringAChecksumUpdate) {
    for (const uint16_t device :
         {VEK_DEVICE_V128_F1, VEK_DEVICE_V129_K1, VEK_DEVICE_V345_T1, VEK_DEVICE_V345A_K1}) {
        SCOPED_TRACE(device);
        LORVEX_PORTS ports(device);
        other_port = ports.SecondHw;
        usual = ports.Hw->eeprom.ops;
        ports.Hw->eeprom.ops.read = [](lorvex_hw* hw, uint16_t offset, uint16_t* word) {
            const lorvex_status status = usual.read(hw, offset, word);
            // Offset 0x3E is the last word of the header before the checksum, so word 0x30 has
            // been read by then when the header is read in ascending order.
            if (offset == 0x3E) WriteAndSealOnce();
            return status;
        };
        // A generation that reads in runs comes through here. The offset is not looked at, so the
        // first run sets off the other port.
        ports.Hw->eeprom.ops.read_buffer = [](lorvex_hw* hw, uint16_t offset, uint16_t count,
                                              uint16_t* words) {
            const lorvex_status status = usual.read_buffer(hw, offset, count, words);
            WriteAndSealOnce();
            return status;
        };
        EXPECT_EQ(lorvex_update_eeprom_checksum(ports.Hw), 0);
        // Null shows that one of the hooks did run. Without this check, an update that bypassed
        // both would pass untested.
        EXPECT_EQ(other_port, nullptr);
        EXPECT_EQ(ports.Words()[0x3F], LorvexModelNvmChecksum(ports.Device));
    }
}

TEST(LorvexShadowRam, CommitsOnceMoreOnTheFirstV344Silicon) {
    for (const bool first_silicon : {true, false}) {
        LORVEX_PORTS ports(VEK_DEVICE_V344_T1, first_silicon ? "revision=0" : "revision=1");
        EXPECT_EQ(lorvex_update_flash_V344(ports.Hw), 0);
        // The shift binds before the mask, so this compares bits 25 and 26: 2 on revision 0, 3 on
        // revision 1.
        EXPECT_EQ(ModelRegister(ports.Device, 0x10010) >> 25 & 3, first_silicon ? 2u : 3u);
        EXPECT_EQ(LoggedWritesTo(0x10010).size(), first_silicon ? 2u : 1u);
        MachineSetPower(ports.Device, false);
        // A device without power cannot confirm the commit, and the driver has to report that.
        EXPECT_EQ(lorvex_update_flash_V344(ports.Hw), LORVEX_FAIL_EEPROM);
    }
}

TEST(LorvexShadowRam, SumsOnlyTheSectionsThatLieInside) {
    // With 2048 words the last one is 0x7FF. A length of 15 at 0x7F0 ends exactly there, and 16
    // ends one past it. 0x200 + 0xFFF0 is 0x101F0, which 16 bits would cut to 0x1F0 and so make
    // look harmless. The fixed size is 36 words: 0x7DC + 36 is 0x800, which just fits.
    struct {
        const char* what;
        uint16_t pointer_word, pointer, length;
    } const cases[] = {
        {"several windows", 3, 0x200, 700},      {"up to the last word", 3, 0x7F0, 15},
        {"one word too long", 3, 0x7F0, 16},     {"a length that wraps", 9, 0x200, 0xFFF0},
        {"a pointer past the end", 9, 0x800, 3}, {"a module of the flash", 4, 0x200, 3},
        {"a fixed size", 6, 0x7DC, 3},           {"word 2, from the V345 on", 2, 0x200, 3},
    };
    for (const uint16_t device : {VEK_DEVICE_V344_T1, VEK_DEVICE_V345_T1}) {
        for (const auto& c : cases) {
            SCOPED_TRACE(c.what);
            LORVEX_PORTS ports(device, "words=2048");
            std::vector<uint16_t> filler(0x600);
            // Fills 0x200 to 0x7FF with different values, none of them 0, so a word that is left
            // out or added twice shows in the sum.
            std::iota(filler.begin(), filler.end(), 0x1111);
            ports.SetWords(0x200, filler);
            ports.SetWords(0x40, {0x1357, 0x2468, 0x7777});
            ports.SetWords(c.pointer_word, {c.pointer});
            // Has to follow the filler, as it replaces the word at the section's start with the
            // length. For the fixed size that word is plain data.
            ports.SetWords(c.pointer, {c.length});
            const uint16_t expected = LorvexModelNvmChecksum(ports.Device);
            EXPECT_EQ(ports.Hw->eeprom.ops.calc_checksum(ports.Hw), expected);
            // The V344 has no checksum over an image in this test. On the V345 the image and the
            // device must give the same sum.
            if (device == VEK_DEVICE_V344_T1) continue;
            EXPECT_EQ(lorvex_calc_checksum_V345(ports.Hw, ports.Words().data(), 2048), expected);
        }
    }
}

TEST(LorvexV345Eeprom, RefusesWhatRunsPastTheImageOrTheShadowRam) {
    LORVEX_PORTS ports(VEK_DEVICE_V345_T1);
    std::vector<uint16_t> image(80, 0);
    const auto checksum = [&](uint32_t words) {
        return lorvex_calc_checksum_V345(ports.Hw, image.data(), words);
    };
    // With no sections the sum of zeros leaves 0xBABA. The image still needs 66 words, two more
    // than the header of 64.
    EXPECT_EQ(checksum(65), -5);
    EXPECT_EQ(checksum(66), 0xBABA);
    // Points at the first word past the image of 80, which is refused here and not skipped.
    image[3] = 80;
    EXPECT_EQ(checksum(80), -5);
    image[3] = 76;
    image[76] = 3;
    // The section has its length at 76 and its data at 77 to 79, so it ends with the image. Only
    // the pointer, 76, counts in the sum: the data is 0 and the length word is not added. One word
    // less cuts the data off.
    EXPECT_EQ(checksum(80), 0xBABA - 76);
    EXPECT_EQ(checksum(79), -5);

    // The section behind word 7 has 8 fixed words. From 0x2000 - 7 the last one would lie at
    // 0x2000, just past the shadow RAM, and the update has to give up.
    ports.SetWords(7, {0x2000 - 7});
    EXPECT_EQ(lorvex_update_eeprom_checksum(ports.Hw), -5);
}

TEST(LorvexShadowRam, SurvivesRandomContents) {
    // A fixed seed, so a failing round comes back with the same contents.
    std::mt19937 random(12);
    for (const uint16_t device : {VEK_DEVICE_V344_T1, VEK_DEVICE_V345_T1}) {
        LORVEX_PORTS ports(device, "words=512");
        for (int round = 0; round < 30; round++) {
            std::vector<uint16_t> words(512);
            // About one word in eight becomes 0xFFE0 to 0xFFFF, which makes sums of pointer and
            // length wrap. The others stay below 600, so most point inside the 512 words and some
            // just past them.
            for (uint16_t& word : words)
                word = random() % 8 == 0 ? ~(random() % 32) : random() % 600;
            ports.SetWords(0, words);
            const lorvex_status sum = ports.Hw->eeprom.ops.calc_checksum(ports.Hw);
            // On the V345 a section of fixed size that starts inside but ends outside is an error:
            // 504 + 8 just fits, 505 + 8 does not. A start at 512 or above is skipped without one.
            // The V344 gives a sum in each of these cases.
            const bool overhangs =
                device == VEK_DEVICE_V345_T1 &&
                ((words[6] < 512 && words[6] + 36 > 512) ||
                 (words[7] < 512 && words[7] + 8 > 512) || (words[8] < 512 && words[8] + 8 > 512));
            EXPECT_EQ(sum, overhangs ? -5 : LorvexModelNvmChecksum(ports.Device));
        }
    }
}

TEST(LorvexV345Eeprom, ReadsInChunksAndCopiesThemInsideTheLock) {
    LORVEX_PORTS ports(VEK_DEVICE_V345_T1);
    std::vector<uint16_t> stored(1025);
    // The values run from 0x8000 to 0x8400. None is 0, which the count of zeros at the end needs.
    std::iota(stored.begin(), stored.end(), 0x8000);
    ports.SetWords(0x301, stored);
    std::vector<uint16_t> words(1025);
    EXPECT_EQ(lorvex_read_eeprom_buffer(ports.Hw, 0x301, 1025, words.data()), 0);
    EXPECT_EQ(words, stored);
    EXPECT_EQ(LoggedWritesTo(0x15800), std::vector<uint32_t>(3, 0xFF06'0031));
    // 1025 words go as 512, 512 and 1. The byte count stands high byte first: 1024 is 0x0400 and
    // appears as 0x0004 in the register, and 2 appears as 0x0200.
    EXPECT_EQ(LoggedWritesTo(0x15808), (std::vector<uint32_t>{0x0004, 0x0004, 0x0200}));

    bool locked = false;
    for (const MACHINE_LOG_ROW& row : LOG_VIEW().Rows) {
        // Follows the last value written to 0x10160. Each read of the reply buffer must come while
        // bit 0x400 is set there, since the other port may use the buffer once it is cleared.
        if (row.Event == MACHINE_WRITE && row.Place == 0x10160) locked = row.Value & 0x400;
        if (row.Event == MACHINE_READ && row.Place >= 0x15800 && row.Place < 0x15F00) {
            ASSERT_TRUE(locked);
        }
    }

    std::ranges::fill(words, 0);
    MachineFail(MACHINE_COMMAND, 2);
    EXPECT_EQ(lorvex_read_eeprom_buffer(ports.Hw, 0x301, 1025, words.data()), -33);
    // The first command delivered 512 words and the second failed, so 1025 - 512 = 513 words keep
    // their 0.
    EXPECT_EQ(std::ranges::count(words, 0), 513);
}

TEST(LorvexV345Eeprom, BelievesNoFirmwareThatDoesNotConfirm) {
    using enum LORVEX_MODEL_FIRMWARE;
    for (const auto firmware : {REFUSING, WITHOUT_STATUS, SILENT, DISABLED}) {
        LORVEX_PORTS ports(VEK_DEVICE_V345_T1);
        LorvexModelSetFirmware(ports.Device, firmware);
        uint16_t word = 0xDEAD;
        EXPECT_EQ(lorvex_read_eeprom(ports.Hw, 0, &word), -33);
        // The caller's word must stay as it was, so that a failed read cannot be taken for data.
        EXPECT_EQ(word, 0xDEAD);
        EXPECT_EQ(lorvex_write_eeprom(ports.Hw, 0, 0), -33);
        EXPECT_EQ(lorvex_update_flash_V345(ports.Hw), -33);
    }
}

TEST(LorvexShadowRam, ListsTheProtectedBlocksOfItsGeneration) {
    for (const auto& [device, flash_pointers] :
         {std::pair{VEK_DEVICE_V344_T1, 3}, {VEK_DEVICE_V345_T1, 0}, {VEK_DEVICE_V345A_K1, 0}}) {
        LORVEX_PORTS ports(device);
        // Without a place for the count the call is refused before it writes any register.
        EXPECT_EQ(lorvex_get_protected_blocks(ports.Hw, nullptr, nullptr, 1, nullptr, 0), -32);
        EXPECT_EQ(LoggedWrites(), REGISTER_WRITES{});
        uint16_t count = 0;
        // Without an array the blocks are just counted. The V344 finds three more than the others,
        // 5 against 2.
        EXPECT_EQ(lorvex_get_protected_blocks(ports.Hw, nullptr, &count, 0x11, nullptr, 0), 0);
        EXPECT_EQ(count, 2 + flash_pointers);
    }
}

}  // namespace
