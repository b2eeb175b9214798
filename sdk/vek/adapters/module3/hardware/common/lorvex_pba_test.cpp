/*
 * Checks the board number functions on modelled EEPROMs and on images in memory: both layouts, the
 * way from one place to the other, and the refusals. Expected statuses are written as plain
 * numbers. The refusal tests compare the whole contents afterwards, so a partial write would show.
 */
#include "module3/hardware/common/lorvex_pba.h"

#include <gtest/gtest.h>

#include "module3/hardware/common/lorvex_generic_fixture.h"
#include "module3/hardware/lorvex_api.h"
#include "testing/log_fixture.h"

namespace {

using WORDS = std::vector<uint16_t>;

TEST(LorvexPba, SpellsBothLayouts) {
    // The length 0x8001 would ask for just 1 byte if the size were computed in 16 bits. In the
    // last row the text starts at 0x1FFF, the last word of the EEPROM; the next read fails, and
    // "AB" remains with the error.
    const struct {
        WORDS words, block;
        uint32_t size;
        int status;
        const char* text;
    } cases[] = {
        {{0x12AF, 0x5678}, {}, 11, 0, "12AF56-078"},
        {{0x12AF, 0x5678}, {}, 10, -25, ""},
        {{0xFAFA, 0x200}, {3, 0x4142, 0x4344}, 5, 0, "ABCD"},
        {{0xFAFA, 0x200}, {3, 0x4142, 0x4344}, 4, -25, ""},
        {{0xFAFA, 0x200}, {1}, 1, 0, ""},
        {{0xFAFA, 0x200}, {0x8001}, 11, -25, ""},
        {{0xFAFA, 0x200}, {0}, 11, -31, ""},
        {{0xFAFA, 0x200}, {0xFFFF}, 11, -31, ""},
        {{0xFAFA, 0x2000}, {}, 11, -1, ""},
        {{0xFAFA, 0x1FFE}, {4, 0x4142}, 11, -1, "AB"},
    };
    LORVEX_GENERIC_BENCH bench;
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        bench.SetWords(0x15, c.words);
        // For a number the block is empty and nothing is written, as the second word is no pointer
        // there.
        bench.SetWords(c.words[1], c.block);
        // The filling of '?' would show a missing NUL, and the 0 in front makes an untouched
        // buffer read as "".
        std::vector<uint8_t> text(c.size, '?');
        text[0] = 0;
        EXPECT_EQ(lorvex_read_pba_string(bench.Hw, text.data(), c.size), c.status);
        EXPECT_STREQ(reinterpret_cast<const char*>(text.data()), c.text);
        // The 7 has to survive when the board number is a text.
        uint32_t number = 7;
        const bool is_text = c.words[0] == 0xFAFA;
        EXPECT_EQ(lorvex_read_pba_num(bench.Hw, &number), is_text ? 0x7FFF'FFFF : 0);
        EXPECT_EQ(number, is_text ? 7u : 0x12AF'5678u);
    }
    EXPECT_EQ(lorvex_read_pba_string(bench.Hw, nullptr, 11), -32);
}

TEST(LorvexPba, TravelsBetweenEepromAndImage) {
    LORVEX_GENERIC_BENCH bench;
    const WORDS factory = bench.Words();
    uint16_t block[6] = {};
    lorvex_pba pba = {{}, block};
    // The factory block is 6 words long, so room for 5 is refused.
    EXPECT_EQ(lorvex_read_pba_raw(bench.Hw, nullptr, 0, 5, &pba), -5);
    ASSERT_EQ(lorvex_read_pba_raw(bench.Hw, nullptr, 0, 6, &pba), 0);

    pba.word[1] = 0x200;
    // The block ends at 0x200 + 6 = 0x206, so 0x207 is the smallest image that takes it; the read
    // with 0x206 below fails.
    WORDS image(0x207);
    ASSERT_EQ(lorvex_write_pba_raw(bench.Hw, image.data(), 0x207, &pba), 0);
    uint16_t copy[6] = {};
    pba = {{}, copy};
    EXPECT_EQ(lorvex_read_pba_raw(bench.Hw, image.data(), 0x206, 6, &pba), -5);
    ASSERT_EQ(lorvex_read_pba_raw(bench.Hw, image.data(), 0x207, 6, &pba), 0);
    ASSERT_EQ(lorvex_write_pba_raw(bench.Hw, nullptr, 0, &pba), 0);

    WORDS expected = factory;
    // Just the pointer and the words at 0x200 change; the factory block stays at its old place.
    expected[0x16] = 0x200;
    std::copy_n(&factory[factory[0x16]], 6, &expected[0x200]);
    EXPECT_EQ(bench.Words(), expected);
}

TEST(LorvexPba, ChangesNothingWhenItRefuses) {
    LORVEX_GENERIC_BENCH bench;
    // 23 words just hold 0x15 and 0x16. A block of 2 at 21 ends at 23, which is not below the
    // size, and one at 0xFFFF would seem to end at 1 in 16 bits.
    WORDS image(23);
    uint16_t block[] = {2, 0x4142};
    const lorvex_pba number = {{1, 2}, nullptr};
    const lorvex_pba without_block = {{0xFAFA, 1}, nullptr};
    const lorvex_pba at_the_end = {{0xFAFA, 21}, block};
    const lorvex_pba wrapping = {{0xFAFA, 0xFFFF}, block};
    EXPECT_EQ(lorvex_write_pba_raw(bench.Hw, nullptr, 0, &without_block), -5);
    EXPECT_EQ(lorvex_write_pba_raw(bench.Hw, image.data(), 22, &number), -5);
    // The last entry is a null pointer.
    for (const lorvex_pba* pba : {&without_block, &at_the_end, &wrapping, {}}) {
        EXPECT_EQ(lorvex_write_pba_raw(bench.Hw, image.data(), 23, pba), -5);
    }
    EXPECT_EQ(image, WORDS(23));
    EXPECT_EQ(LoggedWrites(), REGISTER_WRITES{});

    uint16_t size = 9;
    EXPECT_EQ(lorvex_get_pba_block_size(bench.Hw, image.data(), 22, &size), -5);
    EXPECT_EQ(lorvex_get_pba_block_size(bench.Hw, image.data(), 23, &size), 0);
    EXPECT_EQ(size, 0);
    // The pointer is still 0, so the length comes from image[0], which is 0 and invalid.
    image[0x15] = 0xFAFA;
    EXPECT_EQ(lorvex_get_pba_block_size(bench.Hw, image.data(), 23, nullptr), -31);
    // 23 is the first index outside the image, so not even the length can be read.
    image[0x16] = 23;
    EXPECT_EQ(lorvex_get_pba_block_size(bench.Hw, image.data(), 23, nullptr), -5);
}

TEST(LorvexPba, KeepsTheOldNumberUnlessTheBlockFitsTheEeprom) {
    const struct {
        uint16_t pointer, length;
        // With 512 words the block may end at 0x200: 0x1FE + 2 fits, 0x1FF + 2 does not.
        int status;
    } cases[] = {{0x1FF, 2, -1}, {0xFFFF, 2, -1}, {0x100, 0, -32}, {0x1FE, 2, 0}};
    for (const uint16_t device : {0x10FB, 0x7100, 0x1306}) {
        LORVEX_READY_BENCH bench(device, "words=512");
        for (const auto& c : cases) {
            SCOPED_TRACE(testing::Message() << std::hex << device << " at " << c.pointer);
            // Taken anew for each case, so a refused write is compared with the contents just
            // before it.
            WORDS expected = bench.Words();
            uint16_t block[] = {c.length, 0x4142};
            const lorvex_pba pba = {{0xFAFA, c.pointer}, block};
            EXPECT_EQ(lorvex_write_pba_raw(bench.Hw, nullptr, 0, &pba), c.status);
            if (c.status == 0) {
                std::ranges::copy(pba.word, &expected[0x15]);
                std::ranges::copy(block, &expected[c.pointer]);
            }
            EXPECT_EQ(bench.Words(), expected);
        }
    }
}

}  // namespace
