#include "module3/eeprom/lorvex_eeprom_access.h"

#include <gtest/gtest.h>

#include "adapter.h"
#include "module3/flash/lorvex_storage_fixture.h"
#include "module3/lorvex_adapter.h"
#include "testing/computer_fixture.h"

namespace {

constexpr uint32_t EEC = 0x10010;
constexpr uint32_t EEC_DATA_FROM_PART = 0x8;
constexpr uint32_t EEC_PRESENT = 0x100;
constexpr uint32_t EEC_WIDE = 0x400;

TEST(LorvexEepromAccess, EveryGenerationReadsWritesAndSeals) {
    for (const uint16_t device : kLorvexGenerations) {
        SCOPED_TRACE(device);
        LORVEX_STORAGE_BENCH bench(device);
        const VEK_ADAPTER_HANDLE handle = bench.Handle;
        uint32_t size = 0;
        ASSERT_EQ(VekGetEepromSize(handle, &size), VEK_SUCCESS);
        ASSERT_EQ(size, LorvexModelNvmWords(bench.Device));
        const bool serial = device == kLorvexV128 || device == kLorvexV129;
        EXPECT_EQ(handle->Eeprom.Kind, serial ? 1u : 2u);
        EXPECT_EQ(VekVerifyEepromChecksum(handle), VEK_SUCCESS);

        const WORD_LIST run = {1, 2, 3};
        WORD_LIST found(3);
        uint16_t word = 0;
        EXPECT_EQ(VekWriteEeprom16(handle, 0x31, 0xBEEF), VEK_SUCCESS);
        EXPECT_EQ(VekWriteEepromBuffer16(handle, size - 3, 3, run.data()), VEK_SUCCESS);
        EXPECT_EQ(bench.Words(size - 3, 3), run);
        EXPECT_EQ(VekReadEepromBuffer16(handle, size - 3, 3, found.data()), VEK_SUCCESS);
        EXPECT_EQ(found, run);
        EXPECT_EQ(VekReadEeprom16(handle, 0x31, &word), VEK_SUCCESS);
        EXPECT_EQ(word, 0xBEEF);

        EXPECT_EQ(VekVerifyEepromChecksum(handle), VEK_EEPROM_READ_FAILED);
        EXPECT_EQ(VekCalculateEepromChecksum(handle, &word), VEK_EEPROM_IMAGE_BAD);
        EXPECT_EQ(word, LorvexModelNvmChecksum(bench.Device));
        EXPECT_EQ(VekUpdateEepromChecksum(handle), VEK_SUCCESS);
        EXPECT_TRUE(bench.IsSealed());

        const WORD_LIST before = bench.Words();
        EXPECT_EQ(VekReadEeprom16(handle, size, &word), VEK_EEPROM_INDEX_BAD);
        EXPECT_EQ(VekWriteEeprom16(handle, 0x1'0000, 0), VEK_EEPROM_INDEX_BAD);
        for (const uint32_t start : {size - 2, UINT32_MAX - 1}) {
            EXPECT_EQ(VekWriteEepromBuffer16(handle, start, 3, run.data()), VEK_INVALID_PARAMETER);
            EXPECT_EQ(VekReadEepromBuffer16(handle, start, 3, found.data()), VEK_INVALID_PARAMETER);
        }
        EXPECT_EQ(bench.Words(), before);
        EXPECT_TRUE(bench.HoldsNothing());
    }
}

TEST(LorvexEepromAccess, TranslatesTheHardwareCodesResults) {
    LORVEX_STORAGE_BENCH bench(kLorvexV345);
    const VEK_ADAPTER_HANDLE handle = bench.Handle;
    uint16_t word = 0;
    LorvexModelSetFirmware(bench.Device, LORVEX_MODEL_FIRMWARE::REFUSING);
    EXPECT_EQ(VekReadEeprom16(handle, 1, &word), VEK_EEPROM_READ_FAILED);
    EXPECT_EQ(VekReadEepromBuffer16(handle, 1, 1, &word), VEK_EEPROM_READ_FAILED);
    EXPECT_EQ(VekWriteEeprom16(handle, 1, 0), VEK_EEPROM_WRITE_FAILED);
    EXPECT_EQ(VekWriteEepromBuffer16(handle, 1, 1, &word), VEK_EEPROM_WRITE_FAILED);
    EXPECT_EQ(VekUpdateEepromChecksum(handle), VEK_EEPROM_WRITE_FAILED);

    lorvex_eeprom_ops& ops = _VekLorvexHw(handle)->eeprom.ops;
    ops.read_buffer = nullptr;
    ops.write_buffer = [](lorvex_hw*, uint16_t, uint16_t, const uint16_t*) {
        return lorvex_status{-37};
    };
    EXPECT_EQ(VekReadEepromBuffer16(handle, 1, 1, &word), VEK_NOT_IMPLEMENTED);
    EXPECT_EQ(VekWriteEepromBuffer16(handle, 1, 1, &word), VEK_SUCCESS);
}

TEST(LorvexEepromAccess, HasNoWordsWithoutItsFlag) {
    LORVEX_OPEN_BENCH bench(kLorvexV129, 0);
    uint16_t words[2] = {};
    EXPECT_EQ(VekReadEeprom16(bench.Handle, 0, words), VEK_EEPROM_INDEX_BAD);
    EXPECT_EQ(VekReadEepromBuffer16(bench.Handle, 0, 1, words), VEK_INVALID_PARAMETER);
    EXPECT_EQ(VekWriteEepromImage(bench.Handle, words, 2, 1, nullptr), VEK_EEPROM_INDEX_BAD);
}

TEST(LorvexEepromAccess, KeepsTheSizeInWord0) {
    for (const auto& [settings, right] :
         {std::pair{"words=256", 0xA25A}, {"words=32768", 0xA95A}}) {
        SCOPED_TRACE(settings);
        LORVEX_STORAGE_BENCH bench(kLorvexV129, settings);
        bench.SetWords(0, {0xAF5A});
        EXPECT_EQ(VekVerifyEepromSizeWord(bench.Handle), VEK_EEPROM_SIZE_INCORRECT);

        uint16_t image[] = {0xA05A};
        uint8_t changed = 7;
        for (const uint8_t expected : {1, 0}) {
            EXPECT_EQ(VekUpdateEepromSizeWord(bench.Handle, image, 1, &changed), VEK_SUCCESS);
            EXPECT_EQ(changed, expected);
        }
        EXPECT_EQ(image[0], right);
        EXPECT_EQ(bench.Word(0), 0xAF5A);

        EXPECT_EQ(VekUpdateEepromSizeWord(bench.Handle, nullptr, 0, &changed), VEK_SUCCESS);
        EXPECT_EQ(bench.Word(0), right);
        EXPECT_EQ(VekVerifyEepromSizeWord(bench.Handle), VEK_SUCCESS);
    }
}

TEST(LorvexEepromAccess, DetectsAPartThatTheControllerDoesNotReport) {
    const struct {
        const char* What;
        uint32_t Words;
        uint32_t ReportedWidth;
        bool ChecksumRight;
        uint16_t AddressBits;
    } cases[] = {
        {"width as reported", 4096, EEC_WIDE, true, 16},
        {"the checksum shows the other width", 1024, 0, true, 16},
        {"a narrow part", 256, EEC_WIDE, true, 8},
        {"only a trial write shows the width", 2048, 0, false, 16},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.What);
        LORVEX_STORAGE_BENCH bench(kLorvexV129, "words=" + std::to_string(c.Words));
        ModelForceBits(bench.Device, EEC, EEC_PRESENT | EEC_WIDE, c.ReportedWidth);
        bench.SetWords(c.Words - 1, {0x1234});
        if (!c.ChecksumRight) bench.SetWords(0x3F, {0});
        const WORD_LIST before = bench.Words();
        ASSERT_EQ(bench.Open(kStorageFlags), VEK_SUCCESS);

        uint32_t size = 0;
        LorvexFailWordWrite(bench.Handle, 1);  // in the search for the size, which then starts anew
        EXPECT_EQ(VekGetEepromSize(bench.Handle, &size), VEK_SUCCESS);
        EXPECT_EQ(size, 0u);
        EXPECT_EQ(VekGetEepromSize(bench.Handle, &size), VEK_SUCCESS);
        EXPECT_EQ(size, c.Words);
        EXPECT_EQ(bench.Handle->Eeprom.AddressBits, c.AddressBits);
        EXPECT_EQ(_VekLorvexHw(bench.Handle)->eeprom.semaphore_delay, 10u);
        WORD_LIST found(c.Words);
        EXPECT_EQ(VekReadEepromBuffer16(bench.Handle, 0, c.Words, found.data()), VEK_SUCCESS);
        EXPECT_EQ(found, before);
        EXPECT_EQ(bench.Words(), before);
    }
}

TEST(LorvexEepromAccess, DetectsTheLargestPart) {
    for (const uint16_t device : {kLorvexV128, kLorvexV129}) {
        SCOPED_TRACE(device);
        LORVEX_STORAGE_BENCH bench(device, "words=32768");
        const WORD_LIST before = bench.Words();
        EXPECT_EQ(VekManuallyDetectEeprom(bench.Handle), VEK_SUCCESS);
        EXPECT_EQ(bench.Handle->Eeprom.WordCount, 32768u);
        EXPECT_EQ(bench.Words(), before);
    }
}

TEST(LorvexEepromAccess, AWrongChecksumCostsAReportedPartNoWord) {
    for (const char* settings : {"words=256", "words=512", "words=8192"}) {
        SCOPED_TRACE(settings);
        LORVEX_STORAGE_BENCH bench(kLorvexV129, settings);
        bench.SetWords(0x3F, {0});
        const WORD_LIST before = bench.Words();
        uint16_t word = 0;
        EXPECT_EQ(VekReadEeprom16(bench.Handle, 9, &word), VEK_SUCCESS);
        EXPECT_EQ(word, before[9]);
        EXPECT_EQ(bench.Handle->Eeprom.WordCount, before.size());
        EXPECT_EQ(bench.Words(), before);
    }
}

TEST(LorvexEepromAccess, OneDisturbedReadingLeadsNoWriteAstray) {
    for (const uint16_t device : {kLorvexV129, kLorvexV344}) {
        for (const uint32_t reading : {1, 5, 60, 195}) {
            SCOPED_TRACE(testing::Message() << device << " reading " << reading);
            LORVEX_STORAGE_BENCH bench(device);
            WORD_LIST expected = bench.Words();
            expected[0x31] = 0xBEEF;
            MachineFail(MACHINE_READ, reading);
            (void)VekWriteEeprom16(bench.Handle, 0x31, 0xBEEF);
            EXPECT_TRUE(VekUpdateEepromChecksum(bench.Handle) != VEK_SUCCESS || bench.IsSealed());
            EXPECT_TRUE(MachineFailed());
            EXPECT_EQ(VekWriteEeprom16(bench.Handle, 0x31, 0xBEEF), VEK_SUCCESS);
            EXPECT_EQ(VekUpdateEepromChecksum(bench.Handle), VEK_SUCCESS);
            expected[0x3F] = bench.Word(0x3F);
            EXPECT_EQ(bench.Words(), expected);
        }
    }
}

TEST(LorvexEepromAccess, ALostRequestNeitherPassesForAWrittenWordNorFreesTheOtherPortsLock) {
    constexpr uint32_t kOtherPortsPhy = 0x4;
    for (const uint16_t device : {kLorvexV129, kLorvexV344, kLorvexV345}) {
        SCOPED_TRACE(device);
        LORVEX_OPEN_BENCH bench(device, kStorageFlags, "words=512", kDriverMode);
        uint32_t size = 0;
        ASSERT_EQ(VekGetEepromSize(bench.Handle, &size), VEK_SUCCESS);
        ModelSetRegister(bench.Device, 0x10160, kOtherPortsPhy);
        FailEachStep({.Event = MACHINE_REQUEST, .Stride = 5, .StrideFrom = 60},
                     [&](FAILING_STEP& step) {
                         LorvexModelSetNvmWord(bench.Device, 0x31, 0);
                         step.Arm();
                         const VEK_STATUS status = VekWriteEeprom16(bench.Handle, 0x31, 0xBEEF);
                         EXPECT_TRUE(step.Disarm() || status == VEK_SUCCESS);
                         EXPECT_TRUE(status != VEK_SUCCESS ||
                                     LorvexModelNvmWord(bench.Device, 0x31) == 0xBEEF);
                         EXPECT_EQ(LorvexModelHeldLocks(bench.Device), kOtherPortsPhy);
                     });
        ModelSetRegister(bench.Device, 0x10160, 0);
    }
}

TEST(LorvexEepromAccess, TheOwnerOfTheFlashKeepsItOverItsWordAccesses) {
    for (const uint16_t device : {kLorvexV344, kLorvexV345, kLorvexV345X, kLorvexV345A}) {
        SCOPED_TRACE(device);
        LORVEX_STORAGE_BENCH bench(device);
        uint16_t word = 0;
        for (const uint8_t mode : {VEK_FLASH_OWNERSHIP_READ, VEK_FLASH_OWNERSHIP_WRITE}) {
            ASSERT_EQ(VekAcquireFlashOwnership(bench.Handle, mode), VEK_SUCCESS);
            EXPECT_EQ(VekReadEeprom16(bench.Handle, 0x31, &word), VEK_SUCCESS);
            EXPECT_EQ(VekWriteEeprom16(bench.Handle, 0x31, word + 1), VEK_SUCCESS);
            EXPECT_EQ(VekUpdateEepromChecksum(bench.Handle), VEK_SUCCESS);
            EXPECT_EQ(LorvexModelHeldLocks(bench.Device), 1u);
        }
        EXPECT_EQ(VekReleaseFlashOwnership(bench.Handle), VEK_SUCCESS);
        EXPECT_TRUE(bench.HoldsNothing());
    }
}

TEST(LorvexEepromAccess, AFailedTrialLeavesTheWordAsItWas) {
    LORVEX_STORAGE_BENCH bench(kLorvexV129, "words=32768");
    _VekLorvexSetEepromMode(bench.Handle, 16);
    ModelForceBits(bench.Device, EEC, EEC_DATA_FROM_PART, 0);  // every word reads as 0
    bench.SetWords(0x7FFF, {0});
    EXPECT_FALSE(_VekLorvexDoesEepromAccessWork(bench.Handle));
    EXPECT_EQ(bench.Word(0x7FFF), 0);

    ModelForceBits(bench.Device, EEC, 0, 0);
    bench.SetWords(0x7FFF, {0x1234});
    LorvexModelFailNvmStep(bench.Device, 1);  // the read that saves the word
    EXPECT_FALSE(_VekLorvexDoesEepromAccessWork(bench.Handle));
    EXPECT_EQ(bench.Word(0x7FFF), 0x1234);
}

TEST(LorvexEepromAccess, DetectionFailsWithoutAPartAndSparesAShadowRam) {
    {
        LORVEX_STORAGE_BENCH bench(kLorvexV129, "hold=nvm");
        ModelForceBits(bench.Device, EEC, EEC_PRESENT, 0);
        ASSERT_EQ(bench.Open(kStorageFlags), VEK_SUCCESS);
        EXPECT_EQ(VekManuallyDetectEeprom(bench.Handle), VEK_EEPROM_IMAGE_BAD);
        uint16_t word = 0;
        EXPECT_EQ(VekReadEeprom16(bench.Handle, 1, &word), VEK_EEPROM_INDEX_BAD);
        ModelForceBits(bench.Device, EEC, 0, 0);  // the next access starts anew
        EXPECT_EQ(VekReadEeprom16(bench.Handle, 1, &word), VEK_SUCCESS);
        EXPECT_EQ(bench.Handle->Eeprom.WordCount, LorvexModelNvmWords(bench.Device));
    }
    LORVEX_STORAGE_BENCH bench(kLorvexV344);
    bench.SetWords(0x7FF, {0x1234});
    const WORD_LIST before = bench.Words();
    EXPECT_EQ(VekManuallyDetectEeprom(bench.Handle), VEK_SUCCESS);
    EXPECT_EQ(bench.Words(), before);
    EXPECT_EQ(bench.Handle->Eeprom.WordCount, 0x800u);
}

}  // namespace
