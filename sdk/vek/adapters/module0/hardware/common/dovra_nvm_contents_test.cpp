/*
 * Checks the board number, the firmware versions and the protected areas of the NVM against a
 * modelled adapter. Each test sets words in a DOVRA_EEPROM_BENCH, calls the hardware code with
 * bench.Hw and compares the status and the words or text that come back. Routines that take an
 * image are run on one and, with null, on the bench's own NVM, so that a mix-up of the two shows
 * as a wrong word. The last test feeds random pointers and lengths to several of the same routines
 * and pins the set of statuses they may return.
 */
#include "module0/hardware/common/dovra_nvm_contents.h"

#include <gtest/gtest.h>

#include <random>
#include <set>

#include "module0/hardware/common/dovra_eeprom_fixture.h"
#include "module0/hardware/common/dovra_filters.h"
#include "module0/hardware/common/dovra_nvm.h"
#include "module0/hardware/common/dovra_protected_blocks.h"
#include "module0/hardware/dovra_api.h"

namespace {

using WORDS = std::vector<uint16_t>;

// In the plain form the two words are printed as hex digits: 0x1234 and 0x5678 give "123456-078",
// ten characters and the zero, so 11 bytes are needed and 10 are refused. In the block form a
// length of 3 leaves two words of text, 2 * 2 + 1 = 5 bytes. A length of 4 at 0xFD reaches word
// 0x100, one beyond the 256 words: the length query still says 7, and the read fails after "ABCD".
// Lengths 0 and 0xFFFF mean that there is no block.
TEST(DovraBoardNumber, IsTextInBothForms) {
    const struct {
        WORDS pba, block;
        uint32_t size;
        dovra_status status;
        const char* text;
        uint32_t length;
    } cases[] = {
        {{0x1234, 0x5678}, {}, 11, DOVRA_SUCCESS, "123456-078", 11},
        {{0x0ABC, 0x0E0F}, {}, 11, DOVRA_SUCCESS, "0ABC0E-00F", 11},
        {{0x1234, 0x5678}, {}, 10, DOVRA_FAIL_NO_SPACE, "", 11},
        {{0xFAFA, 0xFD}, {3, 0x4142, 0x4344}, 5, DOVRA_SUCCESS, "ABCD", 5},
        {{0xFAFA, 0xFD}, {3, 0x4142, 0x4344}, 4, DOVRA_FAIL_NO_SPACE, "", 5},
        {{0xFAFA, 0xFD}, {4, 0x4142, 0x4344}, 7, DOVRA_FAIL_NVM, "ABCD", 7},
        {{0xFAFA, 0xFD}, {0}, 11, DOVRA_FAIL_PBA_SECTION, "", 0},
        {{0xFAFA, 0xFD}, {0xFFFF}, 11, DOVRA_FAIL_PBA_SECTION, "", 0},
        {{0xFAFA, 0x100}, {}, 11, DOVRA_FAIL_NVM, "", 0},
    };
    DOVRA_EEPROM_BENCH bench("device=0x4240");
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        bench.Set(8, c.pba);
        bench.Set(0xFD, c.block);
        std::vector<uint8_t> text(c.size, '?');
        // A refused call that writes nothing must read as an empty string below, while the '?' in
        // the other bytes would show a missing terminating zero.
        text[0] = 0;
        EXPECT_EQ(dovra_read_pba_string(bench.Hw, text.data(), c.size), c.status);
        EXPECT_STREQ(reinterpret_cast<char*>(text.data()), c.text);
        uint32_t length = 0, number = 0;
        // The length does not depend on the caller's buffer, so it is also found in the rows where
        // the read itself fails for lack of space.
        EXPECT_EQ(dovra_read_pba_length(bench.Hw, &length), c.length ? DOVRA_SUCCESS : c.status);
        EXPECT_EQ(length, c.length);
        const bool is_text = c.pba[0] == 0xFAFA;
        EXPECT_EQ(dovra_read_pba_num(bench.Hw, &number),
                  is_text ? DOVRA_FAIL_NOT_SUPPORTED : DOVRA_SUCCESS);
        // The numeric form joins the words with the first one on top, 0x12345678 for the first
        // row, and leaves the result at 0 when the board number is a block.
        EXPECT_EQ(number, is_text ? 0u : c.pba[0] << 16 | c.pba[1]);
    }
    EXPECT_EQ(dovra_read_pba_string(bench.Hw, nullptr, 11), DOVRA_FAIL_ARGUMENT);
    EXPECT_EQ(dovra_read_pba_length(bench.Hw, nullptr), DOVRA_FAIL_ARGUMENT);
    bench.Hw->mac.type = dovra_K476;
    EXPECT_EQ(dovra_read_pba_string(bench.Hw, nullptr, 11), DOVRA_FAIL_ARGUMENT);
    bench.Hw->mac.type = dovra_K461;  // without a flash, which is looked at first
    EXPECT_EQ(dovra_read_pba_string(bench.Hw, nullptr, 11), DOVRA_FAIL_PBA_SECTION);
}

// The image has its pointer in word 9 and the block in words 12 to 14. The block goes from the
// image to the NVM, back into a cleared buffer and on into an empty image, which must then equal
// the first one.
TEST(DovraBoardNumber, ItsBlockTravelsBetweenImageAndNvm) {
    DOVRA_EEPROM_BENCH bench;
    WORDS image = {0, 0, 0, 0, 0, 0, 0, 0, 0xFAFA, 12, 0, 0, 3, 0x4142, 0x4344, 0};
    WORDS block(3);
    dovra_pba pba = {{}, block.data()};
    // Nine words end before the pointer in word 9.
    EXPECT_EQ(dovra_read_pba_block(bench.Hw, image.data(), 9, 3, &pba), DOVRA_FAIL_PARAM);
    // The image must have more words than pointer and length together: 12 + 3 = 15 is refused and
    // 16 is enough. The write into `copy` below has the same limit.
    EXPECT_EQ(dovra_read_pba_block(bench.Hw, image.data(), 15, 3, &pba), DOVRA_FAIL_PARAM);
    // The caller's buffer of two words is too small for a block whose length word says 3.
    EXPECT_EQ(dovra_read_pba_block(bench.Hw, image.data(), 16, 2, &pba), DOVRA_FAIL_PARAM);
    ASSERT_EQ(dovra_read_pba_block(bench.Hw, image.data(), 16, 3, &pba), DOVRA_SUCCESS);
    ASSERT_EQ(dovra_write_pba_block(bench.Hw, nullptr, 0, &pba), DOVRA_SUCCESS);

    WORDS copy(16);
    // Cleared so that the words compared at the end can only have come from the NVM.
    block.assign(3, 0);
    pba = {{}, block.data()};
    ASSERT_EQ(dovra_read_pba_block(bench.Hw, nullptr, 0, 3, &pba), DOVRA_SUCCESS);
    EXPECT_EQ(dovra_write_pba_block(bench.Hw, copy.data(), 15, &pba), DOVRA_FAIL_PARAM);
    const WORDS before = bench.Words();
    const dovra_pba without_block = {{0xFAFA, 12}, nullptr};
    const dovra_pba behind_the_end = {{0xFAFA, 0xFFFF}, block.data()};
    EXPECT_EQ(dovra_write_pba_block(bench.Hw, nullptr, 0, &without_block), DOVRA_FAIL_PARAM);
    EXPECT_EQ(dovra_write_pba_block(bench.Hw, nullptr, 0, &behind_the_end), DOVRA_FAIL_NVM);
    EXPECT_EQ(bench.Words(), before);
    EXPECT_EQ(copy, WORDS(16));
    EXPECT_EQ(dovra_write_pba_block(bench.Hw, copy.data(), 16, &pba), DOVRA_SUCCESS);
    EXPECT_EQ(copy, image);
}

// `expected` lists image version, tracking id, option ROM flag and option ROM version. Version
// word 0x1234 reads as 1.35.4 on a K366, where 0x23 is 35, but as 1.23.0 on a K476, which takes
// the same digits as decimal. Word 0x42 is the upper half of the id, as in abcd0001, unless word
// 0x43 has its top bit set as in the K476 row: then the halves change places.
TEST(DovraFirmwareVersion, DependsOnTypeAndTrackingWord) {
    const struct {
        dovra_mac_type type;
        uint16_t version, word_43, rom_pointer;
        const char* expected;
    } cases[] = {
        {dovra_K300, 0x1234, 0x0001, 0x100, "0.0.0 0 0 0.0.0"},
        {dovra_K366, 0x1234, 0x0001, 0x100, "1.35.4 abcd0001 0 0.0.0"},
        {dovra_K330, 0x1234, 0x9001, 0x100, "1.35.4 0 0 0.0.0"},
        {dovra_K476, 0x1234, 0x8001, 0x100, "1.23.0 8001abcd 0 0.0.0"},
        {dovra_K475, 0x1063, 0x0001, 0x100, "1.63.0 abcd0001 1 1.515.4"},
        {dovra_K475, 0x1063, 0x0001, 0x101, "1.63.0 abcd0001 0 0.0.0"},
        {dovra_K475, 0x1063, 0x0001, 0x0FFF, "1.63.0 abcd0001 0 0.0.0"},  // beyond the NVM
        {dovra_K475, 0x1063, 0x0001, 0xFF7D, "1.63.0 abcd0001 0 0.0.0"},  // not words 0 and 1
        {dovra_K461, 0x1063, 0x0001, 0x100, "0.0.0 0 0 0.0.0"},           // without a flash
        {dovra_K462, 0x1063, 0x0001, 0x100, "0.0.0 0 0 0.0.0"},
    };
    DOVRA_EEPROM_BENCH bench;
    // The option ROM version lies 0x83 words behind its pointer, so pointer 0x100 leads here.
    // 0x0102 and 0x0304 give major 1, build 0x0203 = 515 and patch 4. Pointer 0xFF7D plus 0x83 is
    // 0x10000, which must not wrap round to word 0.
    bench.Set(0x183, {0x0102, 0x0304});
    for (const auto& c : cases) {
        bench.Hw->mac.type = c.type;
        bench.Set(5, {c.version});
        bench.Set(0x3D, {c.rom_pointer});
        bench.Set(0x42, {0xABCD, c.word_43});
        // Every field starts out non-zero, so a printed one that the call leaves untouched shows
        // up as 9 or as a valid option ROM.
        dovra_fw_version v = {9, 9, 9, 9, 9, 9, 9, true, 9, 9, 9};
        dovra_get_fw_version(bench.Hw, &v);
        char text[64];
        snprintf(text, sizeof text, "%d.%d.%d %x %d %d.%d.%d", v.image_major, v.image_minor,
                 v.image_build, v.etrack_id, v.option_rom_valid, v.option_rom_major,
                 v.option_rom_build, v.option_rom_patch);
        EXPECT_STREQ(text, c.expected);
    }
}

// The first row names a word of the NVM itself; the others name a word that points to the block.
// The 2 in the second row is a fixed size, while the 0 in the last two means that the size is
// worked out from the block. The masks 0x0480 and 0x00FF choose the bits that a write takes from
// the caller's data.
constexpr dovra_protected_block kTable[] = {
    {0x14, 0x0008, false, 0, 1, 0x0480, nullptr},
    {0x37, 0x0002, true, 1, 2, 0x00FF, nullptr},
    {0x3D, 0x0080, true, 0, 0, 0xFFFF, nullptr},
    {0x3C, 0x1000, true, 0, 0, 0xFFFF, nullptr},
};

// An empty `image` is passed on as null, which makes the lookup use the adapter's own NVM.
dovra_status LookUp(dovra_hw* hw, dovra_protected_block* blocks, uint16_t* count, uint32_t kinds,
                    const WORDS& image = {}) {
    return dovra_get_protected_blocks_from_table(
        hw, kTable, 4, blocks, count, kinds, image.empty() ? nullptr : image.data(), image.size());
}

TEST(DovraProtectedBlocks, AreThoseOfTheAdapterWithTheSizesOfTheImage) {
    DOVRA_EEPROM_BENCH bench("device=0x4240");
    // A zero pointer takes the second row out of the result, so of the three kinds in 0x1082 only
    // two blocks are found.
    bench.Set(0x37, {0});
    bench.Set(0x3C, {0x50, 0x60});
    bench.Set(0x51, {0x0C33});
    bench.Set(0x61, {0x0009});
    uint16_t count = 0;
    // Without a `blocks` array the call only counts, and needs no room.
    EXPECT_EQ(LookUp(bench.Hw, nullptr, &count, 0x1082), DOVRA_SUCCESS);
    EXPECT_EQ(count, 2);

    dovra_protected_block blocks[2] = {};
    // All kinds together add the row of word 0x14, which makes three blocks for an array of two.
    EXPECT_EQ(LookUp(bench.Hw, blocks, &count, 0xFFFF), DOVRA_FAIL_NO_SPACE);
    EXPECT_EQ(LookUp(bench.Hw, blocks, &count, 0x1082), DOVRA_SUCCESS);
    // Blocks come in table order, so the one behind 0x3D is first: the 9 in word 0x61 gives a size
    // of 4. The 0x0C33 in word 0x51 gives 6.
    EXPECT_EQ(std::pair(blocks[0].size, blocks[1].size), std::pair(4u, 6u));

    WORDS image = bench.Words();
    // Which blocks exist is decided by the adapter and how big they are by the image. The block
    // behind 0x3C therefore stays in the list with size 0, and 0x20 in word 0x61 gives 16.
    image[0x3C] = 0;
    image[0x61] = 0x20;
    EXPECT_EQ(LookUp(bench.Hw, blocks, &count, 0x1082, image), DOVRA_SUCCESS);
    EXPECT_EQ(std::pair(blocks[0].size, blocks[1].size), std::pair(16u, 0u));
    // The size word would be word 0x100, just behind the 256 words of the image.
    image[0x3D] = 0xFF;
    EXPECT_EQ(LookUp(bench.Hw, blocks, &count, 0x1082, image), DOVRA_FAIL_ARGUMENT);
}

TEST(DovraProtectedBlocks, MergeWithTheAdaptersOwnSection) {
    DOVRA_EEPROM_BENCH bench("device=0x4240");
    bench.Set(0x14, {0x1111});
    bench.Set(0x37, {0x50});
    bench.Set(0x51, {0xA1A2, 0xA3A4});
    uint16_t data[3] = {};
    dovra_protected_block blocks[] = {kTable[0], kTable[1]};
    blocks[0].data = &data[0];
    // The second block has no buffer yet. The call must find that before it reads the first block,
    // which is why data[0] is still 0.
    EXPECT_EQ(dovra_read_protected_blocks(bench.Hw, blocks, 2, nullptr, 0), DOVRA_FAIL_ARGUMENT);
    EXPECT_EQ(data[0], 0);
    blocks[1].data = &data[1];
    ASSERT_EQ(dovra_read_protected_blocks(bench.Hw, blocks, 2, nullptr, 0), DOVRA_SUCCESS);
    EXPECT_EQ(WORDS(data, data + 3), (WORDS{0x1111, 0xA1A2, 0xA3A4}));

    data[0] = 0xFFFF;
    data[1] = 0x7777;
    // 0x63 words are just enough: the image's pointer 0x60 puts the two words of the second block
    // at 0x61 and 0x62, and one word less is refused.
    WORDS image(0x63, 0x2222);
    image[0x37] = 0x60;
    WORDS expected = image;
    // Bits inside the mask come from the data and the others from the adapter, not from the image:
    // 0x1111 with the bits 0x0480 set is 0x1591. In the same way 0xA1A2 and 0x7777 with mask
    // 0x00FF give 0xA177.
    expected[0x14] = 0x1591;
    expected[0x61] = 0xA177;
    expected[0x62] = 0xA3A4;
    EXPECT_EQ(dovra_write_protected_blocks(bench.Hw, blocks, 2, image.data(), 0x62),
              DOVRA_FAIL_ARGUMENT);
    const WORDS before = bench.Words();
    EXPECT_EQ(dovra_write_protected_blocks(bench.Hw, blocks, 2, image.data(), 0x63), DOVRA_SUCCESS);
    EXPECT_EQ(image, expected);
    EXPECT_EQ(bench.Words(), before);

    expected = before;
    expected[0x14] = 0x1591;
    expected[0x51] = 0xA177;
    // The write can be repeated for each failing step because merging the same data into its own
    // result changes nothing: 0x1591 stays 0x1591.
    FailEachStep(bench.FailingSteps(), [&](FAILING_STEP& step) {
        step.Arm();
        step.ExpectReported(dovra_write_protected_blocks(bench.Hw, blocks, 2, nullptr, 0) ==
                            DOVRA_SUCCESS);
    });
    EXPECT_EQ(bench.Words(), expected);

    // Both values mean that there is no block. A write to an image needs the pointer of the image
    // and that of the adapter, whose bits are merged in, so either one missing makes it fail.
    for (uint16_t absent : {0, 0xFFFF}) {
        WORDS without(0x63, absent);
        // The round before left an absent pointer here.
        bench.Set(0x37, {0x50});
        EXPECT_EQ(dovra_write_protected_blocks(bench.Hw, &blocks[1], 1, without.data(), 0x63),
                  DOVRA_FAIL_NVM);
        bench.Set(0x37, {absent});
        EXPECT_EQ(dovra_write_protected_blocks(bench.Hw, &blocks[1], 1, image.data(), 0x63),
                  DOVRA_FAIL_NVM);
        EXPECT_EQ(dovra_write_protected_blocks(bench.Hw, &blocks[1], 1, nullptr, 0),
                  DOVRA_FAIL_NVM);
        EXPECT_EQ(dovra_read_protected_blocks(bench.Hw, &blocks[1], 1, nullptr, 0), DOVRA_FAIL_NVM);
    }
}

// Every buffer has exactly its stated size, so that the address sanitizer sees a step beyond it.
TEST(DovraNvmContents, RandomPointersAndLengthsEndInAStatedStatus) {
    DOVRA_EEPROM_BENCH bench("device=0x4240");
    bench.Hw->nvm.ops.read = dovra_read_nvm_eerd;
    std::mt19937 random(15);
    const auto random_words = [&] {
        WORDS words(256);
        // A quarter of the words are 0xFF70 or more, so that an added offset passes 16 bits. The
        // rest are below 0x110, which is a little beyond the 256 words, or below 0x20, which makes
        // short lengths likely.
        for (uint16_t& word : words)
            word = random() % 4 == 0 ? 0xFFFF - random() % 0x90
                                     : random() % (random() % 2 ? 0x110 : 0x20);
        // Keeps the board number in its block form, so that each round follows the random pointer
        // in word 9.
        words[8] = 0xFAFA;
        return words;
    };
    std::set<int> seen;
    for (int round = 0; round < 300; ++round) {
        bench.Set(0, random_words());
        WORDS image = random_words();
        std::vector<uint8_t> text(40);
        seen.insert(dovra_read_pba_string(bench.Hw, text.data(), text.size()));
        WORDS block(20);
        dovra_pba pba = {{}, block.data()};
        seen.insert(dovra_read_pba_block(bench.Hw, image.data(), 256, 20, &pba));
        seen.insert(dovra_read_pba_block(bench.Hw, nullptr, 0, 20, &pba));
        // The type stays for the following rounds, so only the first round reads the board number
        // with the type of the bench.
        bench.Hw->mac.type = dovra_K361;
        seen.insert(dovra_check_alt_mac_addr_generic(bench.Hw));

        dovra_protected_block found = {};
        uint16_t count = 1;
        seen.insert(LookUp(bench.Hw, &found, &count, kTable[round % 4].kind, image));
        // The buffer is sized by what the lookup stored in `found`, and is empty when that is 0.
        WORDS data(found.size);
        found.data = data.data();
        seen.insert(dovra_read_protected_blocks(bench.Hw, &found, 1, image.data(), 256));
        seen.insert(dovra_read_protected_blocks(bench.Hw, &found, 1, nullptr, 0));
        seen.insert(dovra_write_protected_blocks(bench.Hw, &found, 1, image.data(), 256));
    }
    // The sets must be equal, so the test fails on a new status and also when one of these six is
    // no longer reached.
    EXPECT_EQ(seen, (std::set{-18, -17, -16, -4, -1, 0}));
}

}  // namespace
