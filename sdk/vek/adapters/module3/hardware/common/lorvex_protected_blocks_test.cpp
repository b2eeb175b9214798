/*
 * Runs the protected-block calls on a modelled V129 device, with and without an image. The tests
 * follow a block through its life: it is measured, listed from a table, read into a buffer and
 * merged into an image or written to the device. Both the results and the words that must stay
 * untouched are compared, the latter by taking a copy of the whole EEPROM first. The last test
 * repeats a device write with a failure at one step after another.
 */
#include "module3/hardware/common/lorvex_protected_blocks.h"

#include <gtest/gtest.h>

#include "machine/models/lorvex/lorvex_model.h"
#include "module3/hardware/lorvex_api.h"
#include "module3/hardware/lorvex_fixture.h"
#include "vek/pci_ids.h"

namespace {

using WORDS = std::vector<uint16_t>;

// The word that holds the section's address in these tests, on the device and in the images alike.
constexpr uint32_t kPointer = 0x30;

TEST(ProtectedBlocks, AreMeasuredByKindOnTheDeviceAndInAnImage) {
    LORVEX_READY_BENCH bench(VEK_DEVICE_V129_P1);
    // The sizes below come from these two words. 0x0C41 bytes make 0x620 words, the odd byte being
    // dropped; a length of 0x11 words plus the length word itself makes 0x12; the high byte 0x0C
    // is 12 bytes, or 6 words.
    bench.SetWords(0x100, {0x0011, 0x0C41});
    struct {
        const char* what;
        uint16_t pointer;
        uint32_t kind;
        uint32_t given;
        lorvex_status status;
        uint32_t size;
    } const cases[] = {
        {"bytes in the second word", 0x100, 0x80, 0, LORVEX_SUCCESS, 0x620},
        {"a length word", 0x100, 0x200, 0, LORVEX_SUCCESS, 0x12},
        {"bytes in the high byte", 0x100, 0x1000, 0, LORVEX_SUCCESS, 6},
        {"known already", 0x100, 0x80, 5, LORVEX_SUCCESS, 5},
        {"a kind without a rule", 0x100, 0x1, 0, LORVEX_FAIL_ARGUMENT, 0},
        {"absent", 0xFFFF, 0x200, 0, LORVEX_SUCCESS, 0},
        {"not a section at word 0", 0, 0x200, 0, LORVEX_SUCCESS, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        bench.SetWords(kPointer, {c.pointer});
        const WORDS image = bench.Words();
        // The image is a copy of the device, so both sources must give the same size.
        for (const uint16_t* source : {image.data(), static_cast<const uint16_t*>(nullptr)}) {
            lorvex_protected_block block = {kPointer, c.kind, 1, 0, c.given, 0xFFFF, nullptr};
            EXPECT_EQ(lorvex_get_protected_block_size(bench.Hw, &block, source, image.size()),
                      c.status);
            EXPECT_EQ(block.size, c.size);
        }
    }
}

TEST(ProtectedBlocks, AreListedByTheDevicesPointersAndTheImagesSizes) {
    LORVEX_READY_BENCH bench(VEK_DEVICE_V129_P1);
    constexpr lorvex_protected_block table[] = {
        {kPointer, 0x200, 1, 0, 0, 0xFFFF, nullptr},
        {kPointer + 1, 0x1, 1, 0, 3, 0xFFFF, nullptr},
        {kPointer + 2, 0x1, 1, 0, 3, 0xFFFF, nullptr},
        {0x38, 0x2, 0, 0, 1, 0xFFFF, nullptr},
        {0x39, 0x1, 0, 0, 1, 0x3, nullptr},
    };
    // The device has the first section and lacks the next two, whose pointers are 0xFFFF and 0.
    bench.SetWords(kPointer, {0x100, 0xFFFF, 0});
    bench.SetWords(0x100, {4});
    WORDS image = bench.Words();
    // The image has a pointer for the second section, but the row must still be left out, since
    // the device decides what exists.
    image[kPointer + 1] = 0x180;
    image[0x100] = 9;
    const auto list = [&](lorvex_protected_block* blocks, uint16_t* count, const uint16_t* source) {
        return lorvex_get_protected_blocks_from_table(bench.Hw, table, 5, blocks, count, 0x201,
                                                      source, image.size());
    };

    uint16_t count = 0;
    ASSERT_EQ(list(nullptr, &count, image.data()), LORVEX_SUCCESS);
    // Only rows 0 and 4 match: two sections are absent on the device, and kind 0x2 is not in the
    // mask 0x201.
    ASSERT_EQ(count, 2);
    lorvex_protected_block blocks[3] = {};
    ASSERT_EQ(list(blocks, &(count = 3), image.data()), LORVEX_SUCCESS);
    EXPECT_EQ(count, 3);
    // The size is taken from the image, 9 words and the length word, although the pointer came
    // from the device.
    EXPECT_EQ(blocks[0].size, 10u);
    EXPECT_EQ(blocks[1].word_offset, 0x39u);
    EXPECT_EQ(list(blocks, &(count = 1), nullptr), LORVEX_FAIL_NO_SPACE);
    // The first block was filled in before the room ran out. Without an image its size is the
    // device's, 4 + 1.
    EXPECT_EQ(blocks[0].size, 5u);
}

TEST(ProtectedBlocks, AreMergedIntoAnImageThatHasMovedTheirSection) {
    LORVEX_READY_BENCH bench(VEK_DEVICE_V129_P1);
    bench.SetWords(kPointer, {0x100});
    bench.SetWords(0x101, {0x1234, 0x5678});
    const WORDS device = bench.Words();
    uint16_t saved[2] = {};
    // Two words from offset 1 of the section, so 0x101 and 0x102 on the device; the mask lets the
    // low byte of a word be replaced.
    lorvex_protected_block block = {kPointer, 0x1, 1, 1, 2, 0x00FF, saved};
    ASSERT_EQ(lorvex_read_protected_blocks(bench.Hw, &block, 1, nullptr, 0), LORVEX_SUCCESS);
    EXPECT_EQ(WORDS(saved, saved + 2), (WORDS{0x1234, 0x5678}));

    // The section moves to 0x80, so the block's last word is 0x82 and 0x83 words are just enough.
    WORDS image(0x83, 0xAAAA);
    image[kPointer] = 0x80;
    WORDS expected = image;
    saved[1] = 0xEEEE;
    ASSERT_EQ(lorvex_write_protected_blocks(bench.Hw, &block, 1, image.data(), image.size()),
              LORVEX_SUCCESS);
    expected[0x81] = 0x1234;
    // The low byte is from the buffer and the high byte 0x56 from the device; the image's own 0xAA
    // is not kept.
    expected[0x82] = 0x56EE;
    EXPECT_EQ(image, expected);
    EXPECT_EQ(bench.Words(), device);
    ASSERT_EQ(lorvex_read_protected_blocks(bench.Hw, &block, 1, image.data(), image.size()),
              LORVEX_SUCCESS);
    EXPECT_EQ(saved[1], 0x56EE);
}

TEST(ProtectedBlocks, ChangeNothingWhenTheyHaveNoPlace) {
    LORVEX_READY_BENCH bench(VEK_DEVICE_V129_P1);
    struct {
        const char* what;
        uint16_t on_device;
        uint16_t in_image;
        uint32_t image_words;
        lorvex_status status;
    } const cases[] = {
        {"the pointer lies outside the image", 0x100, 0x40, kPointer, LORVEX_FAIL_ARGUMENT},
        {"the last word does", 0x100, 0x40, 0x45, LORVEX_FAIL_ARGUMENT},
        {"absent in the image", 0x100, 0, 0x50, LORVEX_FAIL_EEPROM},
        {"absent on the device", 0xFFFF, 0x40, 0x50, LORVEX_FAIL_EEPROM},
        {"no image: absent", 0, 0, 0, LORVEX_FAIL_EEPROM},
        {"no image: it would wrap to word 2", 0xFFFE, 0, 0, LORVEX_FAIL_EEPROM},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        bench.SetWords(kPointer, {c.on_device});
        const WORDS device = bench.Words();
        // The whole image is filled with one value, so the word at kPointer, if the image reaches
        // that far, is the section's address. At 0x40 the block covers 0x44 and 0x45, which an
        // image of 0x45 words cuts off.
        WORDS image(c.image_words, c.in_image);
        uint16_t saved[2] = {0x1111, 0x2222};
        // With offset 4 a section at 0xFFFE would start at 0x10002, which is 2 in 16 bits.
        lorvex_protected_block block = {kPointer, 0x1, 1, 4, 2, 0xFFFF, saved};
        // An empty vector need not return null from data(), so null is passed explicitly to select
        // the device.
        EXPECT_EQ(lorvex_write_protected_blocks(
                      bench.Hw, &block, 1, image.empty() ? nullptr : image.data(), image.size()),
                  c.status);
        EXPECT_EQ(image, WORDS(c.image_words, c.in_image));
        EXPECT_EQ(bench.Words(), device);
    }

    uint16_t saved = 0x1111;
    const WORDS device = bench.Words();
    // The second block has no buffer. The first is valid but must not be written either, so the
    // list has to be checked before the first transfer.
    lorvex_protected_block blocks[] = {{0x38, 0x1, 0, 0, 1, 0xFFFF, &saved},
                                       {0x39, 0x1, 0, 0, 1, 0xFFFF, nullptr}};
    EXPECT_EQ(lorvex_write_protected_blocks(bench.Hw, blocks, 2, nullptr, 0), LORVEX_FAIL_ARGUMENT);
    EXPECT_EQ(bench.Words(), device);
}

TEST(ProtectedBlocks, ReportEveryFailedStepOfAWriteToTheDevice) {
    LORVEX_READY_BENCH bench(VEK_DEVICE_V129_P1);
    bench.SetWords(kPointer, {0x100});
    FailEachStep(bench.FailingNvmSteps(), [&](FAILING_STEP& step) {
        // Restored for each step, because the run before may have changed one or both words.
        bench.SetWords(0x100, {0x1230, 0x5673});
        WORDS expected = bench.Words();
        uint16_t saved[2] = {0xFFFF, 0xFFFD};
        // The mask 0x0003 applies to both words: 0x1230 takes the bits 3 and becomes 0x1233, and
        // 0x5673 takes the bits 1 and becomes 0x5671.
        lorvex_protected_block block = {kPointer, 0x1, 1, 0, 2, 0x0003, saved};
        step.Arm();
        const bool written =
            lorvex_write_protected_blocks(bench.Hw, &block, 1, nullptr, 0) == LORVEX_SUCCESS;
        step.ExpectReported(written);
        const WORDS words = bench.Words();
        // After a failure a word may be old or new but nothing in between, and the rest of the
        // EEPROM must be unchanged. After a success both must be new.
        if (written || words[0x100] != 0x1230) expected[0x100] = 0x1233;
        if (written || words[0x101] != 0x5673) expected[0x101] = 0x5671;
        EXPECT_EQ(words, expected);
        // Locks must be released on the failure paths too.
        EXPECT_EQ(LorvexModelHeldLocks(bench.Device), 0u);
    });
}

}  // namespace
