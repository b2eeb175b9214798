#include "module4/moxel_flash.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "machine/kit/inspect.h"
#include "module4/moxel_adapter.h"
#include "module4/moxel_fixture.h"
#include "testing/fail_each_step_fixture.h"
#include "testing/progress_fixture.h"

namespace {

using BYTES = std::vector<uint8_t>;
constexpr uint32_t kSize = 0x10'0000;

BYTES Content(const MOXEL_BENCH& bench) {
    const std::span<uint8_t> flash = MoxelModelFlash(bench.Device);
    return {flash.begin(), flash.end()};
}

TEST(MoxelFlash, AnImageIsWrittenToItsLastByteAndOnlyItsSectorsAreErased) {
    struct {
        uint32_t length, erased, steps, first_percent;
    } const cases[] = {{399, 0x1'0000, 99, 1}, {0x1'0001, 0x2'0000, 100, 0}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.length);
        MOXEL_BENCH bench;
        std::ranges::fill(MoxelModelFlash(bench.Device), 0);
        BYTES image = TestFrame(c.length);
        ASSERT_EQ(VekWriteFlashImage(bench.Handle, image.data(), c.length, RecordProgress),
                  VEK_SUCCESS);
        ASSERT_EQ(RecordedProgress().size(), c.steps);
        EXPECT_EQ(RecordedProgress().front(), c.first_percent);
        EXPECT_EQ(RecordedProgress().back(), 99u);
        BYTES expected = image;
        expected.resize(c.erased, 0xFF);
        expected.resize(kSize, 0);
        EXPECT_TRUE(Content(bench) == expected);

        uint32_t mismatch = 0;
        EXPECT_EQ(VekVerifyFlash(bench.Handle, 0, image.data(), c.length, &mismatch, nullptr),
                  VEK_SUCCESS);
        image[203] ^= 1;
        EXPECT_EQ(VekVerifyFlash(bench.Handle, 0, image.data(), c.length, &mismatch, nullptr),
                  VEK_FLASH_IMAGE_BAD);
        EXPECT_EQ(mismatch, 203u);
    }
}

TEST(MoxelFlash, AnImageIsReadToTheEndOfTheFlashAndNoFurther) {
    MOXEL_BENCH bench;
    MoxelModelFlash(bench.Device).back() = 0x42;
    BYTES buffer(kSize + 8, 0x11);
    uint32_t length = kSize - 1;
    EXPECT_EQ(VekReadFlashImage(bench.Handle, buffer.data(), &length, nullptr),
              VEK_NOT_ENOUGH_SPACE);
    EXPECT_EQ(length, kSize);
    length = kSize + 8;
    EXPECT_EQ(VekReadFlashImage(bench.Handle, buffer.data(), &length, nullptr), VEK_SUCCESS);
    BYTES expected = Content(bench);
    expected.resize(kSize + 8, 0x11);
    EXPECT_TRUE(buffer == expected);
}

TEST(MoxelFlash, ALostAccessGivesNoWrongData) {
    MOXEL_BENCH bench(4, 0, kDriverMode);
    std::ranges::copy(BYTES{1, 2, 3, 4, 5, 6, 7, 8}, MoxelModelFlash(bench.Device).begin());
    FailEachStep({MACHINE_REQUEST}, [&](FAILING_STEP& step) {
        uint32_t value = 0;
        ASSERT_EQ(VekReadFlash32(bench.Handle, 0, &value), VEK_SUCCESS);
        step.Arm();
        const VEK_STATUS status = VekReadFlash32(bench.Handle, 4, &value);
        EXPECT_TRUE(step.Disarm() || status == VEK_SUCCESS);
        EXPECT_TRUE(status != VEK_SUCCESS || value == 0x0807'0605) << value;
    });
}

TEST(MoxelFlash, WhatDoesNotFitOrHasNoPartChangesNothing) {
    MOXEL_BENCH bench;
    const BYTES before = Content(bench);
    BYTES image(kSize + 1);
    char name[16];
    uint32_t length = 15;
    EXPECT_EQ(VekWriteFlashImage(bench.Handle, image.data(), kSize + 1, nullptr),
              VEK_FLASH_IMAGE_BAD);
    EXPECT_EQ(VekWriteFlashImage(bench.Handle, image.data(), 0, nullptr), VEK_TIMEOUT);
    EXPECT_EQ(VekGetFlashName(bench.Handle, name, &length), VEK_NOT_ENOUGH_SPACE);
    EXPECT_EQ(VekGetFlashName(bench.Handle, name, &length), VEK_SUCCESS);
    EXPECT_EQ(length, 15u);
    ASSERT_EQ(bench.Open(kTrafficFlags), VEK_SUCCESS);
    EXPECT_EQ(VekEraseFlashImage(bench.Handle), MOXEL_FLASH_OPCODE_REFUSED);
    EXPECT_EQ(VekWriteFlashImage(bench.Handle, image.data(), 0, nullptr), VEK_FLASH_ID_UNKNOWN);
    EXPECT_EQ(VekReadFlashImage(bench.Handle, image.data(), &length, nullptr), VEK_NO_FLASH);
    EXPECT_TRUE(Content(bench) == before);

    ASSERT_EQ(bench.Open(), VEK_SUCCESS);
    EXPECT_EQ(VekEraseFlashImage(bench.Handle), VEK_SUCCESS);
    EXPECT_TRUE(Content(bench) == BYTES(kSize, 0xFF));
}

TEST(MoxelFlash, WhatACloggedFifoPutsIntoTheStatusRegisterIsUndone) {
    MOXEL_BENCH bench;
    MoxelModelClogFlashFifo(bench.Device);
    ASSERT_EQ(VekWriteMacRegister32(bench.Handle, 0x2C, 0xFF), VEK_SUCCESS);  // protects the part
    const uint32_t value = 0x4433'2211;
    EXPECT_EQ(_VekMoxelWriteFlashDwords(bench.Handle, &value, 0x203, 1), VEK_SUCCESS);
    EXPECT_EQ(MoxelModelFlash(bench.Device)[0x200], 0x11);
}

TEST(MoxelFlash, AnImageThatDidNotArriveWholeIsReported) {
    MOXEL_BENCH bench;
    static VEK_ADAPTER_HANDLE other_port;
    static BYTES other_image;
    other_port = bench.OpenAnother("0:3:0.1", kMoxelFlags);
    other_image.assign(2000, 0x0F);
    BYTES image(2000, 0xF0);
    const auto write_other = [](uint64_t percent, uint64_t) {
        if (percent != 50) return;
        EXPECT_EQ(VekWriteFlashImage(other_port, other_image.data(), 2000, nullptr), VEK_SUCCESS);
    };
    EXPECT_EQ(VekWriteFlashImage(bench.Handle, image.data(), 2000, write_other),
              VEK_FLASH_WRITE_FAILED);

    for (const auto& [offset, value] : REGISTER_WRITES{
             {0x2C, 0x1C}, {0x28, 0x0600'0000}, {0x28, 0x0100'0000}}) {  // protects the part
        ASSERT_EQ(VekWriteMacRegister32(bench.Handle, offset, value), VEK_SUCCESS);
        VekDelayMilliseconds(100);
    }
    EXPECT_EQ(VekWriteFlashImage(bench.Handle, image.data(), 2000, nullptr),
              VEK_FLASH_WRITE_FAILED);
    EXPECT_EQ(VekEraseFlashImage(bench.Handle), VEK_FLASH_ERASE_FAILED);
}

TEST(MoxelFlash, TheWaitForThePartEndsWhenTheControllerStaysBusy) {
    MOXEL_BENCH bench;
    ModelSetRegister(bench.Device, 0x28, 0x3);
    const uint64_t start = MachineTime();
    EXPECT_EQ(_VekMoxelWaitFlashNotBusy(bench.Handle), VEK_TIMEOUT);
    EXPECT_NEAR(MachineTime() - start, 40e6, 1e6);  // two time-outs: the first is passed over
}

// A test for each step, because each takes ten million polls: write enable and erase, then write
// enable and program.
class MoxelFlashFailure : public testing::TestWithParam<uint32_t> {};

TEST_P(MoxelFlashFailure, EndsAnImageWriteAndIsReported) {
    MOXEL_BENCH bench;
    uint8_t image[5] = {};
    MachineFail(MACHINE_COMMAND, GetParam());
    EXPECT_EQ(VekWriteFlashImage(bench.Handle, image, sizeof image, nullptr), VEK_TIMEOUT);
    EXPECT_NE(MoxelModelFlash(bench.Device)[4], 0);
}

INSTANTIATE_TEST_SUITE_P(EachStep, MoxelFlashFailure, testing::Range(1u, 5u));

}  // namespace
