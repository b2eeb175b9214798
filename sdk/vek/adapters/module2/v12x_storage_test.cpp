#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>

#include "module2/v12x_fixture.h"
#include "testing/fail_each_step_fixture.h"

namespace {

constexpr VEK_INIT_FLAGS kFlags = VEK_INIT_FLASH | VEK_INIT_SHADOW_RAM;

std::vector<uint16_t> WordsOf(MACHINE_DEVICE* device) {
    const auto* words = reinterpret_cast<const uint16_t*>(V12xModelEeprom(device).Bytes);
    return {words, words + 64};
}

uint16_t SumOf(MACHINE_DEVICE* device) {
    const std::vector<uint16_t> words = WordsOf(device);
    return std::accumulate(words.begin(), words.end(), 0);
}

TEST(V12xEeprom, AnImageKeepsTheAddressUnlessToldAndGetsItsChecksum) {
    V12X_BENCH bench("", kFlags);
    const std::vector<uint16_t> before = WordsOf(bench.Device);
    std::vector<uint16_t> image(70);
    std::iota(image.begin(), image.end(), 0x8100);
    for (const uint8_t overwrite : {0, 1}) {
        ASSERT_EQ(bench.Handle->Table.WriteEepromImage(bench.Handle, image.data(), 70, overwrite,
                                                       nullptr),
                  VEK_SUCCESS);
        const std::vector<uint16_t> words = WordsOf(bench.Device);
        EXPECT_TRUE(std::equal(&words[0], &words[3], overwrite ? image.data() : before.data()));
        EXPECT_TRUE(std::equal(&words[3], &words[63], &image[3]));
        EXPECT_EQ(SumOf(bench.Device), 0xBABA);
    }
    uint16_t word = 0;
    EXPECT_EQ(VekCalculateEepromChecksum(bench.Handle, &word), VEK_SUCCESS);
    EXPECT_EQ(word, WordsOf(bench.Device)[63]);
    EXPECT_EQ(VekReadEeprom16(bench.Handle, 64, &word), VEK_EEPROM_INDEX_BAD);
    EXPECT_EQ(VekWriteEeprom16(bench.Handle, 64, 0), VEK_EEPROM_INDEX_BAD);
}

TEST(V12xEeprom, AWriteThatDoesNotEndIsReported) {
    V12X_BENCH bench("", kFlags);
    const auto stall = [&](uint32_t n) { return V12xModelStallEepromWrite(bench.Device, n); };
    const uint32_t writes = FailEachStep({.Switch = stall}, [&](FAILING_STEP& step) {
        MachineDelay(2'000'000);
        const std::vector<uint16_t> current = WordsOf(bench.Device);
        std::vector<uint16_t> image = current;
        ++image[20];
        ++image[40];
        step.Arm();
        step.ExpectReported(bench.Handle->Table.WriteEepromImage(bench.Handle, image.data(), 64, 1,
                                                                 current.data()) == VEK_SUCCESS);
    });
    EXPECT_EQ(writes, 3u) << "two words and the checksum";
}

TEST(V12xEeprom, ASlowPartStillGetsTheWholeImageAndItsChecksum) {
    V12X_BENCH bench("", kFlags);
    V12xModelEeprom(bench.Device).WriteTime = 10'700;  // ends just after the wait for it
    const std::vector<uint16_t> current = WordsOf(bench.Device);
    std::vector<uint16_t> image = current;
    ++image[20];
    ++image[40];
    EXPECT_EQ(VekWriteEepromImage(bench.Handle, image.data(), 64, 1, current.data()), VEK_SUCCESS);
    image[63] -= 2;
    EXPECT_EQ(WordsOf(bench.Device), image);
}

TEST(V12xEeprom, NoFailedAccessPassesForAWrite) {
    struct {
        MACHINE_EVENT event;
        const char* mode;
    } const cases[] = {{MACHINE_READ, ""}, {MACHINE_WRITE, ""}, {MACHINE_REQUEST, kDriverMode}};
    for (const auto& c : cases) {
        V12X_BENCH bench(std::string("\n") + c.mode, VEK_INIT_SHADOW_RAM);
        const std::vector<uint16_t> factory = WordsOf(bench.Device);
        const auto restore = [&] {
            MachineDelay(10'000);
            std::ranges::copy(factory,
                              reinterpret_cast<uint16_t*>(V12xModelEeprom(bench.Device).Bytes));
        };
        FailEachStep({c.event}, [&](FAILING_STEP& step) {
            restore();
            step.Arm();
            const VEK_STATUS status = VekWriteEeprom16(bench.Handle, 20, 0x1234);
            EXPECT_TRUE(step.Disarm() || status == VEK_SUCCESS);
            EXPECT_TRUE(status != VEK_SUCCESS || WordsOf(bench.Device)[20] == 0x1234);
        });
        FailEachStep({.Event = c.event, .Stride = 1009}, [&](FAILING_STEP& step) {
            restore();
            step.Arm();
            const VEK_STATUS status = VekUpdateEepromChecksum(bench.Handle);
            EXPECT_TRUE(step.Disarm() || status == VEK_SUCCESS);
            EXPECT_TRUE(status != VEK_SUCCESS || SumOf(bench.Device) == 0xBABA);
        });
    }
}

TEST(V12xFlash, AWindowThatCannotBeMappedMeansNoFlash) {
    V12X_BENCH bench("", 0);
    uint32_t without_flash = 0;
    FailEachStep({.Event = MACHINE_REQUEST}, [&](FAILING_STEP& step) {
        step.Arm();
        const VEK_STATUS status = bench.Open(kFlags);
        step.Disarm();
        void* window = nullptr;
        if (status == VEK_SUCCESS && VekMapFlash(bench.Handle, &window, nullptr) == VEK_NO_FLASH) {
            const VEK_FLASH_INFO& flash = bench.Handle->Flash;
            EXPECT_EQ(std::tuple(flash.FlashId, flash.FlashSize, flash.FlashDeviceSize),
                      std::tuple(0, 0u, 0u));
            ++without_flash;
        }
        bench.Close();
    });
    EXPECT_EQ(without_flash, 2u) << "the probe and the window itself";
    bench.ExpectLeftovers = true;  // one of the requests unmaps the probe
}

TEST(V12xFlash, NoLostWritePassesForAWrittenImage) {
    std::vector<uint8_t> expected = {0x12, 0xA5, 0x00};
    std::vector<uint8_t> image = expected;
    expected.resize(0x1'0000, 0xFF);
    uint32_t reported = 0;
    FailEachStep({.Event = MACHINE_WRITE}, [&](FAILING_STEP& step) {
        // A new part each time: one left in the middle of a command would shift the steps.
        V12X_BENCH bench("", kFlags);
        const std::span<uint8_t> flash = V12xModelFlash(bench.Device).first(expected.size());
        std::ranges::fill(flash, 0x5A);
        step.Arm();
        const VEK_STATUS status =
            VekWriteFlashImage(bench.Handle, image.data(), image.size(), nullptr);
        EXPECT_TRUE(step.Disarm() || status == VEK_SUCCESS);
        EXPECT_EQ(status == VEK_SUCCESS, std::ranges::equal(flash, expected));
        reported += status != VEK_SUCCESS;
    });
    EXPECT_EQ(reported, 1u + 3 * 4)
        << "the write enable and four writes a byte; erasing is retried";
}

TEST(V12xFlash, TheWindowIsAsLargeAsPartAndEepromAllow) {
    struct {
        const char* what;
        const char* settings;
        uint16_t word15;
        bool valid;
        uint32_t size;
    } const cases[] = {
        {"the EEPROM's size", "flashid=0xBFD7", 0x400, true, 0x4'0000},
        {"the part's size", "", 0x600, true, 0x2'0000},
        {"a wrong checksum", "", 0x200, false, 0x1'0000},
        {"an unknown part", "flashid=0x7A7A", 0x200, true, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        V12X_BENCH bench(c.settings, 0);
        V12xModelSetWord(bench.Device, 15, c.word15);
        if (!c.valid) V12xModelEeprom(bench.Device).Bytes[60] ^= 1;
        ASSERT_EQ(bench.Open(kFlags), VEK_SUCCESS);
        EXPECT_EQ(bench.Handle->Flash.FlashSize, c.size);
        void* window = nullptr;
        EXPECT_EQ(bench.Handle->Table.MapFlash(bench.Handle, &window, nullptr),
                  c.size ? VEK_SUCCESS : VEK_NO_FLASH);
    }
}

TEST(V12xFlash, TakesAnImageOverAnOldOneAndRefusesOneThatDoesNotFit) {
    V12X_BENCH bench("", kFlags);
    const std::span<uint8_t> flash = V12xModelFlash(bench.Device);
    std::ranges::fill(flash, 0x5A);
    std::vector<uint8_t> image(flash.size() + 1);
    std::iota(image.begin(), image.end(), 0);
    EXPECT_EQ(VekWriteFlashImage(bench.Handle, image.data(), image.size(), nullptr),
              VEK_FLASH_IMAGE_BAD);
    EXPECT_EQ(flash[0], 0x5A);

    ASSERT_EQ(VekWriteFlashImage(bench.Handle, image.data(), 3000, nullptr), VEK_SUCCESS);
    EXPECT_TRUE(std::ranges::equal(flash.first(3000), std::span(image).first(3000)));
    EXPECT_EQ(flash[3000], 0xFF);
    EXPECT_EQ(ModelRegister(bench.Device, 0x18) & 0x30, 0x10u) << "writes are off again";
    uint32_t mismatch = 0;
    flash[1234] ^= 1;
    EXPECT_NE(
        bench.Handle->Table.VerifyFlash(bench.Handle, 0, image.data(), 3000, &mismatch, nullptr),
        VEK_SUCCESS);
    EXPECT_EQ(mismatch, 1234u);
}

}  // namespace
