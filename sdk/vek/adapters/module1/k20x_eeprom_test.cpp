#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>

#include "module1/k20x_fixture.h"
#include "testing/fail_each_step_fixture.h"

namespace {

std::vector<uint16_t> WordsOf(MACHINE_DEVICE* device) {
    const auto* words = reinterpret_cast<const uint16_t*>(K20xModelEeprom(device).Bytes);
    return {words, words + K20xModelEeprom(device).Words};
}

TEST(K20xEeprom, BothPartsTakeAnImageWhetherTheirSizeWasKnownOrNot) {
    struct {
        const char* settings;
        VEK_INIT_FLAGS flags;
        uint32_t words;
        uint8_t overwrite;
    } const cases[] = {
        {"words=64", VEK_INIT_SHADOW_RAM, 64, 1},
        {"words=64", VEK_INIT_UTILITY, 64, 0},
        {"words=256", VEK_INIT_SHADOW_RAM, 256, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.settings);
        K20X_BENCH bench(c.settings, c.flags);
        std::vector<uint16_t> image(300);
        std::iota(image.begin(), image.end(), 0x8100);
        std::vector<uint16_t> expected = WordsOf(bench.Device);
        const uint32_t first = c.overwrite ? 0 : 3;
        std::copy(&image[first], &image[c.words], &expected[first]);
        expected.back() = 0xBABA - std::accumulate(expected.begin(), expected.end() - 1, 0);
        ASSERT_EQ(bench.Handle->Table.WriteEepromImage(bench.Handle, image.data(), 300, c.overwrite,
                                                       nullptr),
                  VEK_SUCCESS);
        EXPECT_EQ(WordsOf(bench.Device), expected);
        uint16_t word = 0;
        EXPECT_EQ(VekReadEeprom16(bench.Handle, c.words, &word), VEK_EEPROM_INDEX_BAD);

        ASSERT_EQ(VekEraseEeprom(bench.Handle), VEK_SUCCESS);
        std::vector<uint16_t> backup = expected;
        ASSERT_EQ(VekWriteEepromImage(bench.Handle, backup.data(), c.words, c.overwrite, nullptr),
                  VEK_SUCCESS);
        EXPECT_EQ(WordsOf(bench.Device), expected) << "with its address: the adapter has none left";
    }
}

TEST(K20xEeprom, AReadTakesItsTimeAndASilentPartCountsAsLarge) {
    K20X_BENCH bench("words=256", VEK_INIT_SHADOW_RAM);
    uint16_t word = 0;
    const uint64_t start = MachineTime();
    EXPECT_EQ(VekReadEeprom16(bench.Handle, 1, &word), VEK_SUCCESS);
    EXPECT_EQ(MachineTime() - start, 114u + 425) << "accesses and waits";
    ModelForceBits(bench.Device, 0xC, 0x8'0000, ~0u);
    uint32_t size = 0;
    EXPECT_EQ(VekGetEepromSize(bench.Handle, &size), VEK_SUCCESS);
    EXPECT_EQ(size, 256u);
}

TEST(K20xEeprom, NeedsNeitherClockNorDataToReadBack) {
    K20X_BENCH bench("words=64", VEK_INIT_SHADOW_RAM);
    static decltype(VEK_ADAPTER_FUNCTION_TABLE::ReadMacRegister8) read;
    read = bench.Handle->Table.ReadMacRegister8;
    bench.Handle->Table.ReadMacRegister8 = [](VEK_ADAPTER_HANDLE handle, uint32_t offset,
                                              uint8_t* value) {
        const VEK_STATUS status = read(handle, offset, value);
        if (offset == 0xE) *value &= ~5;
        return status;
    };
    uint32_t size = 0;
    EXPECT_EQ(VekGetEepromSize(bench.Handle, &size), VEK_SUCCESS);
    EXPECT_EQ(size, 64u);
    EXPECT_EQ(VekWriteEeprom16(bench.Handle, 0x21, 0x1234), VEK_SUCCESS);
    EXPECT_EQ(WordsOf(bench.Device)[0x21], 0x1234);
}

uint16_t SumOf(const std::vector<uint16_t>& words) {
    return std::accumulate(words.begin(), words.end(), uint16_t{0});
}

TEST(K20xEeprom, AWriteThatDoesNotEndIsReportedAndLeavesTheChecksum) {
    K20X_BENCH bench("", VEK_INIT_SHADOW_RAM);
    const auto slow = [&](uint32_t n) { return K20xModelSlowDownWrite(bench.Device, n); };
    const uint32_t writes = FailEachStep({.Switch = slow}, [&](FAILING_STEP& step) {
        MachineDelay(10'000'000);
        const std::vector<uint16_t> current = WordsOf(bench.Device);
        std::vector<uint16_t> image = current;
        image[20] += 7;
        image[40] += 7;
        step.Arm();
        const VEK_STATUS status =
            bench.Handle->Table.WriteEepromImage(bench.Handle, image.data(), 64, 1, current.data());
        EXPECT_EQ(status, step.Disarm() ? VEK_EEPROM_WRITE_FAILED : VEK_SUCCESS);
        image[63] -= step.Number < 3 ? 0 : 14;
        EXPECT_EQ(WordsOf(bench.Device)[63], image[63]);
        K20xModelSetWord(bench.Device, 20, image[20]);  // and the checksum for the next run
    });
    EXPECT_EQ(writes, 3u) << "the words that differ, and the checksum";
}

TEST(K20xEeprom, NoFailedAccessPassesForAWriteOrReachesAnotherWord) {
    struct {
        MACHINE_EVENT event;
        const char* mode;
    } const cases[] = {{MACHINE_READ, ""}, {MACHINE_WRITE, ""}, {MACHINE_REQUEST, kDriverMode}};
    for (const auto& c : cases) {
        K20X_BENCH bench(std::string("device=0x5140 words=256\n") + c.mode, VEK_INIT_SHADOW_RAM);
        const std::vector<uint16_t> factory = WordsOf(bench.Device);
        const auto restore = [&] {
            MachineDelay(10'000);
            std::ranges::copy(factory,
                              reinterpret_cast<uint16_t*>(K20xModelEeprom(bench.Device).Bytes));
        };
        FailEachStep({c.event}, [&](FAILING_STEP& step) {
            restore();
            step.Arm();
            const VEK_STATUS status = VekWriteEeprom16(bench.Handle, 0x41, 0x1234);
            EXPECT_TRUE(step.Disarm() || status == VEK_SUCCESS);
            std::vector<uint16_t> after = WordsOf(bench.Device);
            EXPECT_TRUE(status != VEK_SUCCESS || after[0x41] == 0x1234);
            after[0x41] = factory[0x41];
            EXPECT_EQ(after, factory);
        });

        std::vector<uint16_t> image = factory;
        image[0x41] = 0x1234;
        FailEachStep({.Event = c.event, .Stride = 20011}, [&](FAILING_STEP& step) {
            restore();
            step.Arm();
            const VEK_STATUS status =
                VekWriteEepromImage(bench.Handle, image.data(), 256, 1, factory.data());
            EXPECT_TRUE(step.Disarm() || status == VEK_SUCCESS);
            if (status != VEK_SUCCESS) return;
            EXPECT_EQ(SumOf(WordsOf(bench.Device)), 0xBABA);
            EXPECT_EQ(VekVerifyManageabilityChecksums(bench.Handle, nullptr, 0), VEK_SUCCESS);
        });
    }
}

TEST(K20xEeprom, NoFailedAccessGivesAnotherAddress) {
    K20X_BENCH bench(std::string("\n") + kDriverMode, VEK_INIT_SHADOW_RAM);
    FailEachStep({MACHINE_REQUEST, 7}, [&](FAILING_STEP& step) {
        uint8_t address[6] = {};
        step.Arm();
        const VEK_STATUS status = VekReadAdapterMacAddress(bench.Handle, address);
        EXPECT_TRUE(step.Disarm() || status == VEK_SUCCESS);
        if (status != VEK_SUCCESS) return;
        EXPECT_EQ(0, memcmp(address, WordsOf(bench.Device).data(), sizeof address));
    });
}

TEST(K20xEeprom, ASmallPartIsReadRightThoughTheOpeningDidNotLookAtIt) {
    K20X_BENCH bench("words=64", kTrafficFlags);
    ASSERT_EQ(VekStartAdapter(bench.Handle), VEK_SUCCESS);
    EXPECT_EQ(K20xModelSetUp(bench.Device).Address,
              (std::array<uint8_t, 6>{0x02, 0x54, 0x56, 0x50, 3, 0}));
}

TEST(K20xEeprom, LaterGenerationsHaveAManageabilityCrcAndAVersion) {
    struct {
        const char* settings;
        VEK_STATUS crc;
        VEK_STATUS version;
    } const cases[] = {
        {"words=256 device=0x5100", VEK_SUCCESS, VEK_NOT_IMPLEMENTED},
        {"device=0x5140", VEK_ASF1_CRC_BAD, VEK_NOT_IMPLEMENTED},
        {"device=0x5180", VEK_ASF1_CRC_BAD, VEK_SUCCESS},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.settings);
        K20X_BENCH bench(c.settings, VEK_INIT_SHADOW_RAM);
        K20xModelSetWord(bench.Device, 0x3F, 1);  // the last word before the area
        EXPECT_EQ(VekVerifyManageabilityChecksums(bench.Handle, nullptr, 0), VEK_SUCCESS);
        K20xModelSetWord(bench.Device, 0x40, 1);
        EXPECT_EQ(VekVerifyManageabilityChecksums(bench.Handle, nullptr, 0), c.crc);
        K20xModelSetWord(bench.Device, 0x40, 0);
        K20xModelSetWord(bench.Device, 0xF7, 1);  // its last byte
        EXPECT_EQ(VekUpdateManageabilityChecksums(bench.Handle, nullptr, 0), VEK_SUCCESS);
        EXPECT_EQ(WordsOf(bench.Device)[0xF7], c.crc != VEK_SUCCESS ? 0x0701 : 1);
        K20xModelSetWord(bench.Device, 8, 0xFFFE);
        char text[16] = "";
        EXPECT_EQ(VekGetNvmVersionString(bench.Handle, text), c.version);
        EXPECT_STREQ(text, c.version == VEK_SUCCESS ? "15.255.14" : "");
    }
}

}  // namespace
