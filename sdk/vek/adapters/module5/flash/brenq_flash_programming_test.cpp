#include "module5/flash/brenq_flash_programming.h"

#include "module5/flash/brenq_flash_image_fixture.h"
#include "testing/fail_each_step_fixture.h"
#include "testing/progress_fixture.h"

namespace {

constexpr uint32_t kFillingWord = 0x7000;
constexpr uint32_t kAddressWord = 0x283;  // of function 0
constexpr uint32_t kFarPlace = 0x8'0000;

const std::string kIntegratedBlank = std::string(kIntegrated) + " blank=1 flash=1";
const std::string kWaysPastTheFirmware[] = {
    "blank=1",
    "direct=1",
    kIntegratedBlank,
    std::string(kIntegrated) + " direct=1 flash=1",
};

VEK_STATUS Write(BRENQ_IMAGE_BENCH& bench, uint32_t options = 0) {
    return VekWriteFlashImageEx(bench.Handle, bench.Image.data(), bench.Length(), options,
                                RecordProgress);
}

TEST(BrenqFlashProgramming, KeepsTheAddressesOfAFlashWithDataAndMendsTheChecksum) {
    for (const std::string& settings : kWaysPastTheFirmware) {
        SCOPED_TRACE(settings);
        BRENQ_IMAGE_BENCH bench(settings);
        const uint16_t address = WordOf(bench.Flash, kAddressWord);
        const uint16_t checksum = WordOf(bench.Flash, 0x3F);
        bench.Image.resize(0x2'0002);
        SetWordOf(bench.Image, kAddressWord, address ^ 0x100);
        SetWordOf(bench.Image, kFillingWord, WordOf(bench.Image, kFillingWord) + 1);
        bench.Flash[kFarPlace] = 0;

        ASSERT_EQ(VekWriteFlashImage(bench.Handle, bench.Image.data(), bench.Length(), nullptr),
                  VEK_SUCCESS);
        EXPECT_EQ(WordOf(bench.Flash, kAddressWord), address);
        SetWordOf(bench.Image, 0x3F, checksum - 1);
        EXPECT_TRUE(bench.FlashEquals(bench.Image));
        EXPECT_EQ(bench.Flash[kFarPlace], 0xFF);
        bench.ExpectAllGivenBack();
    }
}

TEST(BrenqFlashProgramming, KeepsTheAddressesOfAShadowRamBehindAnErasedBank) {
    for (const std::string& settings : kWaysPastTheFirmware) {
        SCOPED_TRACE(settings);
        BRENQ_IMAGE_BENCH bench(settings);
        const uint16_t address = WordOf(bench.Flash, kAddressWord);
        FLASH_BYTES moved = bench.Image;
        MoveToSecondBank(moved);
        std::ranges::copy(moved, bench.Flash.begin());
        SetWordOf(bench.Image, kAddressWord, address ^ 0x100);
        ASSERT_EQ(Write(bench), VEK_SUCCESS);
        EXPECT_EQ(WordOf(bench.Flash, kAddressWord), address);
    }
}

uint32_t failing_request_near_the_end = 0;

void FailNearTheEnd(uint64_t percent, uint64_t) {
    if (percent == 99) MachineFail(MACHINE_REQUEST, failing_request_near_the_end);
}

// A failed write has put the addresses into the caller's image, and may have erased them.
TEST(BrenqFlashProgramming, ARepeatMakesGoodWhatFailedAnywhere) {
    for (const std::string& settings : kWaysPastTheFirmware) {
        SCOPED_TRACE(settings);
        BRENQ_IMAGE_BENCH bench(settings, kBrenqToolsFlags, kDriverMode);
        uint16_t checksum = WordOf(bench.Flash, 0x3F);
        for (uint32_t word = 0x1000; word < 0x8000; ++word) {  // there is less to write then
            checksum += WordOf(bench.Flash, word) + 1;
            SetWordOf(bench.Flash, word, 0xFFFF);
        }
        SetWordOf(bench.Flash, 0x3F, checksum);
        const FLASH_BYTES old(bench.Flash.begin(), bench.Flash.begin() + 0x2'0000);
        const auto write_until_done = [&](FAILING_STEP& step) {
            std::ranges::copy(old, bench.Flash.begin());
            bench.Image = old;
            SetWordOf(bench.Image, kAddressWord, WordOf(old, kAddressWord) ^ 0x100);
            step.Arm();
            (void)VekWriteFlashImage(bench.Handle, bench.Image.data(), bench.Length(),
                                     FailNearTheEnd);
            if (!step.Disarm()) return;
            MachineDelay(3'000'000);  // an erase may still be going on
            EXPECT_EQ(Write(bench), VEK_SUCCESS);
            EXPECT_TRUE(bench.FlashEquals(old));
        };
        FailEachStep({.Event = MACHINE_REQUEST, .Stride = 12'011, .StrideFrom = 2},
                     write_until_done);
        const auto fail_near_the_end = [](uint32_t n) {
            failing_request_near_the_end = n;
            return MachineFailed();
        };
        FailEachStep({.Stride = 4, .Last = 100, .Switch = fail_near_the_end}, write_until_done);
    }
}

TEST(BrenqFlashProgramming, WritesAnyBytesAsTheyAreWhenThereIsNothingToKeep) {
    struct {
        const char* what;
        const char* nvm;
        uint32_t options;
        uint8_t far_byte;
    } const cases[] = {
        {"erased flash", " nvm=erased", 0, 0xFF},
        {"no erase", " nvm=erased", VEK_FLASH_SKIP_ERASE, 0},
        {"over data", "", VEK_FLASH_OVERWRITE_MAC, 0xFF},
    };
    for (const std::string& settings : {std::string("blank=1"), kIntegratedBlank}) {
        for (const auto& c : cases) {
            SCOPED_TRACE(settings + " " + c.what);
            BRENQ_IMAGE_BENCH bench(settings + c.nvm);
            bench.Image = FlashPattern(10'001);
            bench.Image.shrink_to_fit();
            bench.Flash[kFarPlace] = 0;
            ASSERT_EQ(Write(bench, c.options), VEK_SUCCESS);
            bench.Image.resize(10'004, 0xFF);
            EXPECT_TRUE(bench.FlashEquals(bench.Image));
            EXPECT_EQ(bench.Flash[kFarPlace], c.far_byte);
            ASSERT_GE(RecordedProgress().size(), 2u);
            EXPECT_EQ(RecordedProgress()[1], 99u);
        }
    }
}

TEST(BrenqFlashProgramming, RefusesBeforeTheEraseWhatIsEmptyTooLongOrHasNoPlaceForTheAddresses) {
    for (const std::string& settings : kWaysPastTheFirmware) {
        SCOPED_TRACE(settings);
        BRENQ_IMAGE_BENCH bench(settings);
        const FLASH_BYTES old = bench.Image;
        bench.Image.push_back(0);
        EXPECT_EQ(Write(bench, VEK_FLASH_OVERWRITE_MAC), VEK_FLASH_IMAGE_BAD);
        bench.Image = FLASH_BYTES(old.begin(), old.begin() + 0x1'0001);
        EXPECT_EQ(Write(bench), VEK_INVALID_PARAMETER);
        EXPECT_EQ(VekWriteFlashImageEx(bench.Handle, bench.Flash.data(), 0, VEK_FLASH_OVERWRITE_MAC,
                                       nullptr),
                  VEK_FLASH_IMAGE_BAD);
        EXPECT_TRUE(bench.FlashEquals(old));
    }
}

TEST(BrenqFlashProgramming, OnAPartOf32MegabytesNothingWrapsOntoItsStart) {
    constexpr uint32_t kReach = 16 << 20;
    BRENQ_IMAGE_BENCH bench("direct=1");
    bench.Handle->Flash.FlashDeviceSize = 2 * kReach;
    const FLASH_BYTES old = bench.Image;
    bench.Image.assign(kReach + 1, 0xFF);
    bench.Image.back() = 0;
    EXPECT_EQ(Write(bench, VEK_FLASH_OVERWRITE_MAC), VEK_FLASH_IMAGE_BAD);
    EXPECT_EQ(VekWriteFlash8(bench.Handle, kReach, 0), VEK_INVALID_PARAMETER);
    EXPECT_TRUE(bench.FlashEquals(old));
}

TEST(BrenqFlashProgramming, ReportsEveryStepThatFails) {
    struct {
        const char* what;
        std::string settings;
        uint32_t stuck_register;
        uint32_t stuck_bits;
        uint32_t options;
        VEK_STATUS status;
    } const cases[] = {
        {"erase", "blank=1", 0xB6108, 0x4000'0030, 0x2, VEK_FLASH_WRITE_FAILED},
        {"programmer not ready", "blank=1", 0xB6120, 0x0800'0000, 0x2, VEK_FLASH_WRITE_FAILED},
        {"SPI erase", kIntegratedBlank, 0xB7024, 0x8000'0000, 0x2, VEK_FLASH_ERASE_FAILED},
        {"SPI write", kIntegratedBlank, 0xB7024, 0x4000'0000, 0x2, VEK_FLASH_READ_FAILED},
        {"checksum", "blank=1", 0, 0, 0, VEK_FLASH_INDEX_BAD},
        {"SPI checksum", kIntegratedBlank, 0, 0, 0, VEK_FLASH_INDEX_BAD},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        BRENQ_IMAGE_BENCH bench(c.settings);
        bench.Image.resize(0x2'0000);
        bench.Image[0x1'0000] = 0x40;  // with two valid banks the checksum has no place
        ModelForceBits(bench.Device, c.stuck_register, c.stuck_bits, c.stuck_bits);
        EXPECT_EQ(Write(bench, c.options), c.status);
        bench.ExpectAllGivenBack();
    }
}

TEST(BrenqFlashProgramming, TheSpiWriterRepeatsADwordAndLeavesTheCallersOwnership) {
    BRENQ_IMAGE_BENCH bench(std::string(kIntegrated) + " direct=1 flash=1");
    ASSERT_EQ(VekAcquireFlashOwnership(bench.Handle, VEK_FLASH_OWNERSHIP_WRITE), VEK_SUCCESS);
    bench.Image = FlashPattern(8);
    const auto spoil_next_read = [](uint64_t percent, uint64_t) {
        if (percent == 0) MachineFail(MACHINE_READ, 3);  // after two of the busy bit: the result
    };
    EXPECT_EQ(VekWriteFlashImageEx(bench.Handle, bench.Image.data(), 8, VEK_FLASH_OVERWRITE_MAC,
                                   spoil_next_read),
              VEK_SUCCESS);
    EXPECT_TRUE(MachineFailed());
    EXPECT_TRUE(bench.FlashEquals(bench.Image));
    EXPECT_EQ(BrenqModelNvmAccess(bench.Device), 2u);
}

// Every register access is a request here.
TEST(BrenqFlashProgramming, ALostRequestNeverGivesAWrongImageWithSuccess) {
    for (const std::string& settings : kWaysPastTheFirmware) {
        SCOPED_TRACE(settings);
        BRENQ_IMAGE_BENCH bench(settings, kBrenqToolsFlags, kDriverMode);
        bench.Image = FlashPattern(12);
        const auto lose_requests = [&](FAILURE_PLAN plan, uint32_t options, uint8_t old) {
            plan.Event = MACHINE_REQUEST;
            FailEachStep(plan, [&](FAILING_STEP& step) {
                MachineDelay(3'000'000);  // the last run's erase may still be going on
                std::fill_n(bench.Flash.begin(), 64, old);
                bench.Flash[kFarPlace] = old;
                step.Arm();
                const VEK_STATUS status = Write(bench, VEK_FLASH_OVERWRITE_MAC | options);
                const bool is_lost = step.Disarm();
                const bool is_complete =
                    bench.FlashEquals(bench.Image) && bench.Flash[kFarPlace] == 0xFF;
                EXPECT_TRUE(is_complete || status != VEK_SUCCESS);
                EXPECT_TRUE(is_lost || status == VEK_SUCCESS);
            });
        };
        lose_requests({}, VEK_FLASH_SKIP_ERASE, 0xFF);
        lose_requests({.Stride = 61, .StrideFrom = 20}, 0, 0);
    }
}

}  // namespace
