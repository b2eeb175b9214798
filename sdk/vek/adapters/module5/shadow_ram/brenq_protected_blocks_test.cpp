#include "module5/shadow_ram/brenq_protected_blocks.h"

#include <gtest/gtest.h>

#include "module5/brenq_adapter.h"
#include "module5/brenq_fixture.h"
#include "module5/hardware/brenq_nvm.h"

namespace {

using WORDS = std::vector<uint16_t>;
constexpr uint32_t kAllKinds = 0x10C0;

TEST(BrenqProtectedBlocks, TheDeviceSaysWhichThereAreAndTheImageHowLarge) {
    BRENQ_OPEN_BENCH bench("device=0x37CC", kBrenqOwnQueueFlags);
    brenq_hw* hw = _VekBrenqHw(bench.Handle);
    WORDS image = BrenqModelShadowRam(bench.Device);
    image[image[0x17] + 1] = 11;
    image[image[0x31]] = 10;
    image[0x37] = 0x7FFF;

    uint16_t count = 0;
    for (const uint16_t unset : {0, 0xFFFF, 0x7FFF}) {
        BrenqModelSetWord(bench.Device, 0x30, unset);
        EXPECT_EQ(brenq_get_protected_blocks(hw, nullptr, &count, 0x40, nullptr, 0), 0);
        EXPECT_EQ(count, 2);
    }
    brenq_protected_block blocks[5] = {};
    EXPECT_EQ(brenq_get_protected_blocks(hw, blocks, &count, kAllKinds, nullptr, 0), -55);
    EXPECT_EQ(blocks[0].size, 0x86u);
    EXPECT_EQ(blocks[2].word, 0u);

    count = 5;
    EXPECT_EQ(brenq_get_protected_blocks(hw, blocks, &count, kAllKinds, image.data(), 0x401), -5);
    EXPECT_EQ(brenq_get_protected_blocks(hw, blocks, &count, kAllKinds, image.data(), 0x8000), 0);
    EXPECT_EQ(count, 5);
    const std::pair<uint32_t, uint32_t> expected[] = {{0x17, 5}, {0x31, 11}, {0x33, 1}, {0x37, 0}};
    for (size_t i = 0; i < std::size(expected); ++i) {
        EXPECT_EQ(std::pair(blocks[i].word, blocks[i].size), expected[i]);
    }
}

TEST(BrenqProtectedBlocks, AWriteMergesUnderTheMaskIntoImageOrDevice) {
    for (const char* settings : {"", "device=0x37CC"}) {
        SCOPED_TRACE(settings);
        BRENQ_OPEN_BENCH bench(settings, kBrenqOwnQueueFlags);
        brenq_hw* hw = _VekBrenqHw(bench.Handle);
        BrenqModelSetWord(bench.Device, 0x4A2, 0x1111);
        BrenqModelSetWord(bench.Device, 0x4A3, 0x2222);
        WORDS expected = BrenqModelShadowRam(bench.Device);
        WORDS image = expected;
        image[0x4A2] = 0;
        expected[0x4A2] = 0x11AB;
        expected[0x4A3] = 0x22CD;

        uint16_t data[] = {0xFFAB, 0xFFCD};
        const brenq_protected_block block = {0x30, 0x40, true, 2, 2, 0x00FF, data};
        EXPECT_EQ(brenq_write_protected_block(hw, &block, image.data(), image.size()), 0);
        EXPECT_TRUE(image == expected);
        ASSERT_EQ(brenq_acquire_nvm(hw, BRENQ_ACCESS_WRITE), 0);
        EXPECT_EQ(brenq_write_protected_block(hw, &block, nullptr, 0), 0);
        brenq_release_nvm(hw);
        EXPECT_TRUE(BrenqModelShadowRam(bench.Device) == expected);
    }
}

TEST(BrenqProtectedBlocks, ABlockThatCannotBeWholeIsNotTouched) {
    BRENQ_OPEN_BENCH bench("", kBrenqOwnQueueFlags);
    brenq_hw* hw = _VekBrenqHw(bench.Handle);
    WORDS image = BrenqModelShadowRam(bench.Device);
    image[0x31] = 0xFFFF;
    image[0x37] = 0;
    const WORDS before = image;
    WORDS data(0x1'0000);
    brenq_protected_block blocks[] = {
        {0x30, 0x40, true, 0, 9, 0xFFFF, data.data()},
        {0x31, 0x40, true, 0, 1, 0xFFFF, nullptr},
    };
    EXPECT_EQ(brenq_write_protected_blocks(hw, blocks, 2, image.data(), image.size()), -5);
    EXPECT_EQ(brenq_write_protected_block(hw, blocks, image.data(), 0x4A8), -5);
    EXPECT_EQ(brenq_read_protected_block(hw, blocks, image.data(), 0x4A8), -5);
    blocks[1].data = data.data();
    for (const uint32_t unset : {0x31, 0x37}) {
        blocks[1].word = unset;
        EXPECT_EQ(brenq_write_protected_block(hw, &blocks[1], image.data(), image.size()), -4);
    }

    BrenqModelSetWord(bench.Device, 0x4A0, 0xFFFF);
    blocks[0].size = 0;
    EXPECT_EQ(brenq_get_protected_block_size(hw, blocks, nullptr, 0), 0);
    EXPECT_EQ(brenq_read_protected_block(hw, blocks, nullptr, 0), -5);

    blocks[0].size = 9;
    ModelForceBits(bench.Device, 0xB6110, 1u << 31, 0);
    EXPECT_EQ(brenq_write_protected_block(hw, blocks, image.data(), image.size()), -37);
    EXPECT_TRUE(image == before);
}

}  // namespace
