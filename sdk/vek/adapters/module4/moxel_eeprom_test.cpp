#include "module4/moxel_eeprom.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <utility>

#include "module4/moxel_adapter.h"
#include "module4/moxel_fixture.h"
#include "testing/fail_each_step_fixture.h"

namespace {

using WORDS = std::vector<uint16_t>;

WORDS Words(const MOXEL_BENCH& bench, uint32_t first = 0, uint32_t count = 1024) {
    WORDS words;
    for (uint32_t i = 0; i < count; ++i) words.push_back(bench.Word(first + i));
    return words;
}

// Section 1 begins at word 41 and section 2 at 57, so the address lies at 62 and the sum at 120.
WORDS MovedImage() {
    WORDS image(128, 0x1111);
    image[0] = 0x0085;
    image[42] = 0x0102;
    return image;
}

TEST(MoxelEeprom, FindsAndChecksEverySection) {
    MOXEL_BENCH bench;
    for (uint16_t section = 1; section <= 6; ++section) {
        EXPECT_EQ(_VekMoxelVerifyEepromSignature(bench.Handle, section), VEK_SUCCESS) << section;
    }
    bench.SetWord(195, 0);
    EXPECT_EQ(_VekMoxelVerifyEepromSignature(bench.Handle, 5), VEK_EEPROM_IMAGE_BAD);
    uint16_t value = 0;
    EXPECT_EQ(VekReadEeprom16(bench.Handle, 1024, &value), VEK_EEPROM_INDEX_BAD);
    EXPECT_EQ(VekWriteEeprom16(bench.Handle, 1024, 0), VEK_EEPROM_INDEX_BAD);
}

TEST(MoxelEeprom, AnAddressIsWrittenWholeOrReportedAndLeavesTheChecksumStale) {
    MOXEL_BENCH bench(4, 1);
    const uint8_t address[] = {2, 3, 4, 5, 6, 7};
    EXPECT_EQ(_VekMoxelVerifyEepromChecksum(bench.Handle), VEK_SUCCESS);
    EXPECT_EQ(VekWriteMacAddressToEeprom(bench.Handle, 1, address), VEK_FEATURE_NOT_SUPPORTED);
    FailEachStep({MACHINE_COMMAND}, [&](FAILING_STEP& step) {
        for (uint32_t word = 42; word < 45; ++word) bench.SetWord(word, 0);
        step.Arm();
        const VEK_STATUS status = VekWriteMacAddressToEeprom(bench.Handle, 0, address);
        EXPECT_TRUE(step.Disarm() || status == VEK_SUCCESS);
        if (status != VEK_SUCCESS) return;
        EXPECT_EQ(Words(bench, 42, 3), (WORDS{0x0203, 0x0405, 0x0606})) << "that of port 0";
    });
    uint8_t read[6] = {};
    EXPECT_EQ(VekReadMacAddressFromNvm(bench.Handle, 0, read), VEK_SUCCESS);
    EXPECT_TRUE(std::ranges::equal(read, address));
    EXPECT_EQ(VekReadAdapterMacAddress(bench.Handle, read), VEK_SUCCESS);
    EXPECT_TRUE(std::ranges::equal(read, address));
    EXPECT_EQ(VekReadMacAddressFromNvm(bench.Handle, 1, read), VEK_FEATURE_NOT_SUPPORTED);
    EXPECT_EQ(_VekMoxelVerifyEepromChecksum(bench.Handle), VEK_CHECKSUM_CALCULATION_FAILED);
    EXPECT_EQ(VekUpdateEepromChecksum(bench.Handle), VEK_SUCCESS);
    EXPECT_EQ(_VekMoxelVerifyEepromChecksum(bench.Handle), VEK_SUCCESS);
}

TEST(MoxelEeprom, AWrittenWordMayTakeAWhileToBeThere) {
    MOXEL_BENCH bench;
    static uint64_t ready;
    static decltype(bench.Handle->Table.ReadEeprom16) read;
    read = std::exchange(bench.Handle->Table.ReadEeprom16, [](auto handle, auto word, auto* value) {
        const VEK_STATUS status = read(handle, word, value);
        if (MachineTime() < ready) *value = 0xFFFF;
        return status;
    });
    ready = MachineTime() + 10'000;
    EXPECT_EQ(VekWriteEeprom16(bench.Handle, 700, 0x1234), VEK_SUCCESS);
}

TEST(MoxelEeprom, AnImageGetsAddressSignatureAndChecksumInItsOwnLayout) {
    for (const bool blank : {false, true}) {
        SCOPED_TRACE(blank);
        MOXEL_BENCH bench;
        WORDS expected = MovedImage();
        if (blank) {
            std::ranges::fill(MoxelModelEeprom(bench.Device), 0xFF);
            ASSERT_EQ(bench.Open(), VEK_SUCCESS);
        } else {
            std::ranges::copy(Words(bench, 42, 3), &expected[62]);
        }
        expected[59] = 0x5753;
        expected[120] = 0;
        for (uint32_t i = 57; i < 120; ++i) expected[120] += expected[i];
        WORDS image = MovedImage();
        EXPECT_EQ(VekWriteEepromImage(bench.Handle, image.data(), 128, 0, nullptr), VEK_SUCCESS);
        EXPECT_EQ(Words(bench, 0, 128), expected);
    }
}

TEST(MoxelEeprom, AnImageWrittenThroughOnePortMovesTheAddressForTheOther) {
    MOXEL_BENCH bench;
    VEK_ADAPTER_HANDLE other = bench.OpenAnother("0:3:0.1", kMoxelFlags);
    WORDS image = MovedImage();
    ASSERT_EQ(VekWriteEepromImage(bench.Handle, image.data(), 128, 0, nullptr), VEK_SUCCESS);
    const uint8_t address[] = {2, 3, 4, 5, 6, 7};
    EXPECT_EQ(VekWriteMacAddressToEeprom(other, 0, address), VEK_SUCCESS);
    EXPECT_EQ(Words(bench, 62, 3), (WORDS{0x0203, 0x0405, 0x0606}));
    EXPECT_EQ(Words(bench, 43, 3), WORDS(3, 0x1111));
}

TEST(MoxelEeprom, IsSealedWhateverTheOtherPortWritesDuringAChecksumUpdate) {
    static VEK_ADAPTER_HANDLE other;
    static decltype(other->Table.ReadEeprom16) read;
    static uint32_t trigger;
    static bool moves;
    // The last word of the sum, and the stored sum when it is read back.
    for (const auto& [word, with_image] : {std::pair(99, false), {100, false}, {99, true}}) {
        SCOPED_TRACE(testing::Message() << word << with_image);
        MOXEL_BENCH bench;
        other = bench.OpenAnother("0:3:0.1", kMoxelFlags);
        trigger = word;
        moves = with_image;
        read = std::exchange(bench.Handle->Table.ReadEeprom16, [](auto handle, auto at, auto* out) {
            if (at == trigger && other != nullptr) {
                const VEK_ADAPTER_HANDLE port = std::exchange(other, nullptr);
                WORDS image = MovedImage();
                EXPECT_EQ(moves ? VekWriteEepromImage(port, image.data(), 128, 1, nullptr)
                                : VekWriteEeprom16(port, 60, 0x1234),
                          VEK_SUCCESS);
                EXPECT_EQ(VekUpdateEepromChecksum(port), VEK_SUCCESS);
            }
            return read(handle, at, out);
        });
        EXPECT_EQ(VekUpdateEepromChecksum(bench.Handle), VEK_SUCCESS);
        EXPECT_EQ(_VekMoxelVerifyEepromChecksum(bench.Handle), VEK_SUCCESS);
        EXPECT_EQ(bench.Word(moves ? 100 : 60), moves ? 0x1111 : 0x1234);
    }
}

TEST(MoxelEeprom, AfterAFailureANewTryStillFindsTheAddress) {
    // Section 2 stays at word 37, behind a section 1 that moves from word 21 to 25.
    WORDS other_way(128, 0x1111);
    other_way[0] = 6;
    other_way[26] = 3;
    // Only the first steps: then word 0 leads to the new place.
    struct {
        MACHINE_EVENT event;
        const char* mode;
        uint32_t stride, last;
        WORDS image;
        uint32_t place;  // of the address
    } const cases[] = {{MACHINE_COMMAND, "", 3, 55, MovedImage(), 62},
                       {MACHINE_REQUEST, kDriverMode, 13, 800, MovedImage(), 62},
                       {MACHINE_COMMAND, "", 4, 33, other_way, 42}};
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        MOXEL_BENCH bench(4, 0, c.mode);
        const WORDS before = Words(bench);
        const WORDS address = Words(bench, 42, 3);
        const FAILURE_PLAN plan = {.Event = c.event, .Stride = c.stride, .Last = c.last};
        FailEachStep(plan, [&](FAILING_STEP& step) {
            for (uint32_t i = 0; i < before.size(); ++i) bench.SetWord(i, before[i]);
            WORDS image = c.image;
            step.Arm();
            const VEK_STATUS status =
                VekWriteEepromImage(bench.Handle, image.data(), 128, 0, nullptr);
            EXPECT_TRUE(step.Disarm() || status == VEK_SUCCESS);
            if (status != VEK_SUCCESS) {
                image = c.image;
                ASSERT_EQ(VekWriteEepromImage(bench.Handle, image.data(), 128, 0, nullptr),
                          VEK_SUCCESS);
            }
            EXPECT_EQ(Words(bench, c.place, 3), address);
            EXPECT_EQ(Words(bench, c.place + 3, 55),
                      WORDS(&image[c.place + 3], &image[c.place + 58]));
            EXPECT_EQ(_VekMoxelVerifyEepromChecksum(bench.Handle), VEK_SUCCESS);
        });
    }
}

TEST(MoxelEeprom, TheAddressIsMergedOnlyInsideAShortImage) {
    MOXEL_BENCH bench;
    for (const uint32_t count : {1, 42, 43, 63}) {
        const WORDS whole = MovedImage();
        WORDS image(whole.begin(), whole.begin() + count);
        WORDS expected = image;
        if (count == 63) expected[62] = bench.Word(42);
        WORDS buffer(count);
        EXPECT_EQ(
            VekWriteEepromImageToBuffer(bench.Handle, image.data(), count, 0, buffer.data(), 1024),
            VEK_SUCCESS);
        EXPECT_EQ(buffer, expected);
    }
}

TEST(MoxelEeprom, NoFailedStepOfAnImageWriteLooksLikeSuccessOrWritesElsewhere) {
    MOXEL_BENCH bench;
    const WORDS before = Words(bench);
    // Behind the first steps the checksum is calculated.
    const FAILURE_PLAN plan = {.Event = MACHINE_COMMAND, .Stride = 9, .StrideFrom = 31};
    FailEachStep(plan, [&](FAILING_STEP& step) {
        for (uint32_t i = 0; i < before.size(); ++i) bench.SetWord(i, before[i]);
        WORDS image = before;
        image[43] = image[60] = image[500] = 0x7777;
        step.Arm();
        const VEK_STATUS status =
            VekWriteEepromImage(bench.Handle, image.data(), 1024, 0, before.data());
        EXPECT_TRUE(step.Disarm() || status == VEK_SUCCESS);

        WORDS after = Words(bench);
        if (status == VEK_SUCCESS) {
            EXPECT_TRUE(after[60] == 0x7777 && after[500] == 0x7777);
        }
        const auto right_sum = static_cast<uint16_t>(before[100] + after[60]);
        EXPECT_TRUE(after[100] == right_sum ||
                    (status != VEK_SUCCESS && after[100] == before[100]));
        for (const uint32_t word : {60, 100, 500}) after[word] = before[word];
        EXPECT_EQ(after, before);
        EXPECT_EQ(_VekMoxelGetEepromSectionStartOffset(bench.Handle, 5), 193);
    });
}

}  // namespace
