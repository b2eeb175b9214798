// Detection, words, checksum and size word.
#include "module0/eeprom/k30x_eeprom.h"

#include <gtest/gtest.h>

#include "module0/eeprom/k30x_eeprom_detection.h"
#include "module0/eeprom/k30x_eeprom_size_word.h"
#include "module0/eeprom/k30x_storage_fixture.h"
#include "testing/log_fixture.h"
#include "testing/trace_fixture.h"

namespace {

TEST(K30xEeprom, EveryKindIsFoundAndKeepsWhatIsWritten) {
    const struct {
        VEK_MAC_TYPE index;
        const char* settings;
        uint32_t kind, words;
    } cases[] = {
        {K30X_K302, "", 0, 64},
        {K30X_K305, "words=256", 0, 256},
        {K30X_K301, "", 1, 256},
        {K30X_K307, "words=1024", 1, 1024},
        {K30X_K361, "", 1, 4096},
        {K30X_K363, "", 1, 4096},
        {K30X_K364, "nvm=flash", 2, 2048},
        {K30X_K390, "", 1, 4096},
        {K30X_QXV8, "", 2, 2048},
        {K30X_ZWBD, "", 2, 2048},
        {K30X_ZWBR, "", 2, 2048},
        {K30X_K366, "", 1, 4096},
        {K30X_K475, "", 1, 4096},
        {K30X_K461, "", 2, 2048},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.index);
        K30X_STORAGE_BENCH bench(c.index, c.settings);
        EXPECT_EQ(bench.Handle->Eeprom.Kind, c.kind);
        ASSERT_EQ(bench.Handle->Eeprom.WordCount, c.words);
        EXPECT_EQ(VekIsEepromPresent(bench.Handle), c.index == K30X_K361);
        uint16_t value = 0;
        EXPECT_EQ(VekReadEeprom16(bench.Handle, c.words, &value), VEK_EEPROM_INDEX_BAD);
        EXPECT_EQ(VekWriteEeprom16(bench.Handle, c.words, 0), VEK_EEPROM_INDEX_BAD);
        EXPECT_EQ(VekWriteEeprom16(bench.Handle, 6, 0x1234), VEK_SUCCESS);
        EXPECT_EQ(VekVerifyEepromChecksum(bench.Handle), VEK_EEPROM_READ_FAILED);
        EXPECT_EQ(VekUpdateEepromChecksum(bench.Handle), VEK_SUCCESS);

        bench.Close();
        MachineRestart();
        bench.OpenAndDetect();
        EXPECT_EQ(bench.Read(6, 1)[0], 0x1234);
        EXPECT_EQ(VekVerifyEepromChecksum(bench.Handle), VEK_SUCCESS);
        EXPECT_EQ(VekCalculateEepromChecksum(bench.Handle, &value), VEK_SUCCESS);
        EXPECT_EQ(value, bench.Read(0x3F, 1)[0]);
        EXPECT_EQ(bench.Address(), (FLASH_BYTES{0x02, 0x54, 0x56, 3, 0, 0}));
    }
}

TEST(K30xEeprom, IsLeftAloneWithoutItsFlag) {
    K30X_OPEN_BENCH bench(K30xDeviceOf(K30X_K361), "", 0);
    MachineClearLog();
    uint32_t size = 7;
    uint16_t image[64] = {};
    EXPECT_EQ(VekGetEepromSize(bench.Handle, &size), VEK_SUCCESS);
    EXPECT_EQ(size, 0u);
    EXPECT_EQ(VekWriteEepromImage(bench.Handle, image, 64, 1, nullptr), VEK_NO_EEPROM);
    EXPECT_EQ(VekVerifyEepromChecksum(bench.Handle), VEK_NO_EEPROM);
    EXPECT_EQ(VekUpdateEepromChecksum(bench.Handle), VEK_NO_EEPROM);
    EXPECT_EQ(LOG_VIEW().Of(bench.Device).Text(), "");
}

TEST(K30xEeprom, DetectionByTrialFindsThePartAndLeavesItsWords) {
    const struct {
        VEK_MAC_TYPE index;
        const char* settings;
        uint16_t size_word, last_word;
        uint32_t kind, address_bits, words;
    } cases[] = {
        {K30X_K301, "nvm=microwire", 0, 0x1111, 0, 6, 64},
        {K30X_K361, "words=1024", 0, 0xA5A5, 1, 16, 1024},
        {K30X_K361, "words=1024", 0x4C05, 1, 1, 16, 512},
        {K30X_K365, "words=1024", 0x4C05, 1, 1, 16, 1024},
        {K30X_K365, "words=1024", 0x4C15, 1, 1, 16, 512},
        {K30X_K365, "words=1024", 0x7C15, 1, 1, 16, 0x8000},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.index << " " << c.size_word);
        K30X_STORAGE_BENCH bench(c.index, c.settings, false);
        const uint32_t cells = DovraModelEepromWords(bench.Device);
        DovraModelSetEepromWord(bench.Device, 7, 0xBAD);
        DovraModelSetEepromWord(bench.Device, 0x12, c.size_word);
        DovraModelSetEepromWord(bench.Device, cells - 1, c.last_word);
        const NVM_WORDS before = bench.Words(0, cells);
        bench.OpenAndDetect();
        const VEK_EEPROM_INFO& info = bench.Handle->Eeprom;
        EXPECT_EQ(info.TypeProbed, 1);
        EXPECT_EQ(info.Kind, c.kind);
        EXPECT_EQ(info.AddressBits, c.address_bits);
        EXPECT_EQ(info.WordCount, c.words);
        EXPECT_EQ(bench.Words(0, cells), before);
    }
}

TEST(K30xEeprom, TheOtherAddressWidthIsTriedForAWrongChecksumOnly) {
    K30X_STORAGE_BENCH misled(K30X_K307, "", false);
    ModelForceBits(misled.Device, 0x10, 0x400, 0x400);
    misled.OpenAndDetect();
    EXPECT_EQ(misled.Handle->Eeprom.AddressBits, 8);
    EXPECT_EQ(misled.Handle->Eeprom.TypeProbed, 0);
}

TEST(K30xEeprom, AFailedReadDoesNotChangeTheAddressWidth) {
    K30X_STORAGE_BENCH bench(K30X_K361, "", false);
    ASSERT_EQ(bench.Open(VEK_INIT_SHADOW_RAM), VEK_SUCCESS);
    DovraModelFailEepromStep(bench.Device, 5);
    EXPECT_EQ(VekGetEepromInfoStructure(bench.Handle)->AddressBits, 16);
    EXPECT_TRUE(DovraModelFailEepromStep(bench.Device, 0));
}

TEST(K30xEeprom, AFailedDetectionKeepsWhatWasKnown) {
    K30X_STORAGE_BENCH bench(K30X_K366);
    MachineFail(MACHINE_WRITE, 1);  // the first word that is read is then another one
    EXPECT_EQ(VekManuallyDetectEeprom(bench.Handle), VEK_SUCCESS);
    EXPECT_TRUE(MachineFailed());
    EXPECT_EQ(bench.Handle->Eeprom.AddressBits, 16);
    EXPECT_EQ(bench.Handle->Eeprom.WordCount, 4096u);

    DovraModelFailEepromStep(bench.Device, 70);  // behind the checksum, in the search for the size
    EXPECT_EQ(VekManuallyDetectEeprom(bench.Handle), VEK_SUCCESS);
    EXPECT_TRUE(DovraModelFailEepromStep(bench.Device, 0));
    EXPECT_EQ(bench.Handle->Eeprom.WordCount, 4096u);
    EXPECT_EQ(VekWriteEeprom16(bench.Handle, 7, 0x1234), VEK_SUCCESS);
}

// Words 0x23 and 0x3F of such a flash would be rewritten.
TEST(K30xEeprom, ALostReadDoesNotTakeItForAFlash) {
    K30X_STORAGE_BENCH bench(K30X_K363);
    MachineFail(MACHINE_READ, 1);
    EXPECT_EQ(dovra_init_nvm_params(bench.Hw()), DOVRA_SUCCESS);
    EXPECT_TRUE(MachineFailed());
    EXPECT_EQ(bench.Hw()->nvm.type, dovra_nvm_spi);
}

TEST(K30xEeprom, ARunEndsWithThePart) {
    K30X_STORAGE_BENCH bench(K30X_K300);
    bench.SetWord(60, 0xAAAA);
    NVM_WORDS words(6, 7);
    EXPECT_EQ(VekReadEepromBuffer16(bench.Handle, 60, 6, words.data()), VEK_SUCCESS);
    EXPECT_EQ(words, (NVM_WORDS{0xAAAA, 0xFFFF, 0, bench.Words(63, 1)[0], 7, 7}));
    EXPECT_EQ(VekReadEepromBuffer16(bench.Handle, 64, 1, words.data()), VEK_INVALID_PARAMETER);

    EXPECT_EQ(_VekK30xReadEeprom16Eerd(bench.Handle, 60, &words[5]), VEK_SUCCESS);
    EXPECT_EQ(words[5], 0xAAAA);
    DovraModelFailEepromStep(bench.Device, 1);
    EXPECT_EQ(_VekK30xReadEeprom16Eerd(bench.Handle, 60, &words[5]), VEK_TIMEOUT);
}

TEST(K30xEeprom, ChecksumsReportFailuresAndOneTimeWordsTakeNoWrite) {
    {
        K30X_STORAGE_BENCH bench(K30X_K366);
        uint16_t sum = 7;
        DovraModelFailEepromStep(bench.Device, 9);
        EXPECT_NE(VekCalculateEepromChecksum(bench.Handle, &sum), VEK_SUCCESS);
        EXPECT_EQ(sum, 7);
        DovraModelFailEepromStep(bench.Device, 9);
        EXPECT_EQ(VekUpdateEepromChecksum(bench.Handle), VEK_EEPROM_WRITE_FAILED);
    }
    K30X_STORAGE_BENCH bench(K30X_K462);
    EXPECT_EQ(bench.Handle->Eeprom.Kind, VEK_EEPROM_KIND_SHADOW_RAM);
    EXPECT_EQ(bench.Address(), (FLASH_BYTES{0x02, 0x54, 0x56, 3, 0, 0}));
    EXPECT_EQ(VekWriteEeprom16(bench.Handle, 6, 1), VEK_EEPROM_WRITE_FAILED);
}

TEST(K30xEeprom, NoLostAccessPassesForAWordOrSealsAnother) {
    const struct {
        VEK_MAC_TYPE index;
        const char* settings;
        MACHINE_EVENT event;
        uint32_t stride, last;
    } cases[] = {
        {K30X_K361, "", MACHINE_WRITE, 1'999, 9'000},
        {K30X_K364, "nvm=flash", MACHINE_WRITE, 5, 100},
        {K30X_ZWB2, "", MACHINE_WRITE, 7, 36},
        {K30X_ZWB2, "", MACHINE_READ, 7, 36},
        {K30X_K461, "", MACHINE_WRITE, 5, 100},
        {K30X_K461, "", MACHINE_READ, 5, 100},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.index);
        FailEachStep({c.event, c.stride, 2, c.last}, [&](FAILING_STEP& step) {
            K30X_STORAGE_BENCH bench(c.index, c.settings);
            if (c.index == K30X_K364)
                (void)VekUpdateEepromChecksum(bench.Handle);  // fits its words
            NVM_WORDS expected = bench.Read(0, 0x40);
            expected[0x3F] += expected[7] - 0x1234;
            expected[7] = 0x1234;
            step.Arm();
            VEK_STATUS status = VekWriteEeprom16(bench.Handle, 7, 0x1234);
            if (status == VEK_SUCCESS) status = VekUpdateEepromChecksum(bench.Handle);
            EXPECT_TRUE(step.Disarm() || status == VEK_SUCCESS);
            // A lost read must not take the semaphores of everybody else.
            if (c.event == MACHINE_READ) {
                EXPECT_EQ(VekWriteEeprom16(bench.Handle, 7, 0x1234), VEK_SUCCESS);
            }
            if (status != VEK_SUCCESS) return;
            bench.Close();
            MachineRestart();
            bench.OpenAndDetect();
            EXPECT_EQ(bench.Read(0, 0x40), expected);
        });
    }
}

// Only a loss of power would free them again.
TEST(K30xSemaphores, ALostRequestAtTheReleaseKeepsNobodyOut) {
    for (const VEK_MAC_TYPE index : {K30X_K366, K30X_ZWB2}) {
        SCOPED_TRACE(index);
        K30X_BENCH bench(K30xDeviceOf(index), "", kDriverMode);
        ASSERT_EQ(bench.Open(kStorageFlags), VEK_SUCCESS);
        const dovra_phy_ops& phy = bench.Hw()->phy.ops;
        FailEachStep({MACHINE_REQUEST}, [&](FAILING_STEP& step) {
            ASSERT_EQ(phy.acquire(bench.Hw()), DOVRA_SUCCESS);
            step.Arm();
            phy.release(bench.Hw());
            step.Disarm();
            EXPECT_EQ(bench.Register(0xF00) & 0x20, 0u);
        });
    }
}

TEST(K30xSemaphores, ALostWriteAtTheReleaseKeepsNoResource) {
    for (const VEK_MAC_TYPE index : {K30X_K390, K30X_K366}) {
        SCOPED_TRACE(index);
        FailEachStep({MACHINE_WRITE}, [&](FAILING_STEP& step) {
            K30X_STORAGE_BENCH bench(index);
            const dovra_nvm_ops& nvm = bench.Hw()->nvm.ops;
            ASSERT_EQ(nvm.acquire(bench.Hw()), DOVRA_SUCCESS);
            step.Arm();
            nvm.release(bench.Hw());
            step.Disarm();
            EXPECT_EQ(bench.Register(0x5B5C), 0u);
        });
    }
}

// The end of the last commit would pass for this one's, and the word would go with the power.
TEST(K30xEeprom, ACommitWhoseStartIsLostIsStartedAgain) {
    for (const VEK_MAC_TYPE index : {K30X_K364, K30X_K461}) {
        SCOPED_TRACE(index);
        uint32_t start = 0;  // the number of that write
        for (const bool is_lost : {false, true}) {
            K30X_STORAGE_BENCH bench(index, index == K30X_K364 ? "nvm=flash" : "");
            ASSERT_EQ(VekWriteEeprom16(bench.Handle, 7, 0x1234), VEK_SUCCESS);
            MachineClearLog();
            MachineFail(MACHINE_WRITE, start);
            EXPECT_EQ(VekUpdateEepromChecksum(bench.Handle), VEK_SUCCESS);
            EXPECT_EQ(MachineFailed(), is_lost);
            MachineFail(MACHINE_WRITE, 0);
            const std::vector<uint64_t> writes = LOG_VIEW().Writes().Places();
            start = writes.rend() - std::find(writes.rbegin(), writes.rend(), 0x10);
            bench.Close();
            MachineRestart();
            bench.OpenAndDetect();
            EXPECT_EQ(bench.Read(7, 1)[0], 0x1234);
        }
    }
}

TEST(K30xEeprom, TheChecksumUpdateMarksAChipsetsNvm) {
    for (const VEK_MAC_TYPE index : {K30X_ZWB2, K30X_ZWBD}) {
        K30X_STORAGE_BENCH bench(index);
        ASSERT_EQ(VekWriteEeprom16(bench.Handle, 0x19, 0x0100), VEK_SUCCESS);
        ASSERT_EQ(VekWriteEeprom16(bench.Handle, 0x03, 0x0100), VEK_SUCCESS);
        ASSERT_EQ(VekUpdateEepromChecksum(bench.Handle), VEK_SUCCESS);
        EXPECT_EQ(bench.Read(0x19, 1)[0], index == K30X_ZWB2 ? 0x0140 : 0x0100);
        EXPECT_EQ(bench.Read(0x03, 1)[0], index == K30X_ZWB2 ? 0x0100 : 0x0101);
    }
}

TEST(K30xEeprom, TheChecksumUpdateFitsAK364ToItsFlashIfThatIsKnown) {
    for (const VEK_INIT_FLAGS flags : {kStorageFlags, VEK_INIT_SHADOW_RAM}) {
        K30X_STORAGE_BENCH bench(K30X_K364, "nvm=flash", false);
        ASSERT_EQ(bench.Open(flags), VEK_SUCCESS);
        bench.SetWord(0x11, 0xD755);
        bench.SetWord(0x12, 0x7E18);
        bench.SetWord(0x15, 0x0081);
        EXPECT_EQ(VekUpdateEepromChecksum(bench.Handle), VEK_SUCCESS);
        EXPECT_EQ(bench.Words(0x11, 2),
                  (flags == kStorageFlags ? NVM_WORDS{0x2055, 0x7E94} : NVM_WORDS{0xD755, 0x7E98}));
        EXPECT_EQ(bench.Words(0x15, 1)[0], 0x0001);
    }
}

TEST(K30xSizeWord, HasEachGenerationsForm) {
    const struct {
        VEK_MAC_TYPE index;
        const char* settings;
        uint32_t word;
        uint16_t fitted;  // from all ones
    } cases[] = {
        {K30X_K307, "words=256", 0x12, 0xE5FF},  {K30X_K307, "words=1024", 0x12, 0xEFFF},
        {K30X_K361, "words=1024", 0x12, 0xD3FF}, {K30X_K363, "words=4096", 0x0F, 0xF6FF},
        {K30X_K475, "words=4096", 0x12, 0xDBFF}, {K30X_K307, "nvm=microwire", 0x12, 0xFFFF},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.index << " " << c.settings);
        K30X_STORAGE_BENCH bench(c.index, c.settings);
        NVM_WORDS image(0x13, 0xFFFF);
        uint8_t changed = 7;
        EXPECT_EQ(_VekK30xUpdateEepromSizeWord(bench.Handle, image.data(), 0x13, &changed),
                  VEK_SUCCESS);
        EXPECT_EQ(image[c.word], c.fitted);
        EXPECT_EQ(changed, c.fitted != 0xFFFF);
    }
}

TEST(K30xSizeWord, TheFirmwareWritesALockedOneAndNothingElseChanges) {
    K30X_STORAGE_BENCH bench(K30X_K361, "words=1024");
    bench.SetWord(0x12, 0x4400);
    bench.SetWord(0xF8, 0x0777);
    NVM_WORDS expected = bench.Words(0, 1024);
    const std::string trace = HardwareTraceOf([&] {
        EXPECT_EQ(VekUpdateEepromSizeWord(bench.Handle, nullptr, 0, nullptr), VEK_SUCCESS);
    });
    EXPECT_EQ(trace.find("SMBI bit is set"), std::string::npos);
    expected[0x12] = expected[0x3F] = 0x5000;
    EXPECT_EQ(bench.Words(0, 1024), expected);
}

// Each word of the patch has the same steps, so the first three words stand for all that are
// written, and step 468 for those that are put back.
TEST(K30xSizeWord, OnlyAWholePatchRunsAndNoneIsLeftWithSuccess) {
    FAILURE_PLAN plan = NvmSteps(456);
    plan.StrideFrom = 12;
    uint32_t failed_behind_patch = 0;
    FailEachStep(plan, [&](FAILING_STEP& step) {
        K30X_STORAGE_BENCH bench(K30X_K361, "words=1024");
        bench.SetWord(0x12, 0x4400);
        NVM_WORDS expected = bench.Words(0, 1024);
        step.Arm();
        const VEK_STATUS status = _VekK30xWriteLockedWord12(bench.Handle, 0x5000, 1024);
        step.Disarm();
        EXPECT_EQ(bench.Register(0x10) & 0x40, 0u);
        if (bench.Words(0x12, 1)[0] != 0x5000) {
            const NVM_WORDS start(expected.begin(), expected.begin() + 0x200);
            EXPECT_EQ(bench.Words(0, 0x200), start);
        }
        expected[0x12] = expected[0x3F] = 0x5000;
        if (status != VEK_SUCCESS) {
            failed_behind_patch += bench.Words(0x12, 1)[0] == 0x5000;
            // What the first try could not take out again goes with the second one, but for a
            // single word, which may be anybody's.
            const NVM_WORDS left = bench.Words(0x200, 2);
            if (left[1] == 0xFFFF) expected[0x200] = left[0];
            EXPECT_EQ(VekUpdateEepromSizeWord(bench.Handle, nullptr, 0, nullptr), VEK_SUCCESS);
        }
        EXPECT_EQ(bench.Words(0, 1024), expected);
    });
    EXPECT_EQ(failed_behind_patch, 1u);
}

// The first steps stand for each word that makes room for the patch, the later ones for those that
// are loaded and put back.
TEST(K30xSizeWord, NoLostAccessLosesAWordThatMakesRoom) {
    const FAILURE_PLAN plan = {.Event = MACHINE_WRITE, .Stride = 4'500, .StrideFrom = 8};
    FailEachStep(plan, [](FAILING_STEP& step) {
        K30X_STORAGE_BENCH bench(K30X_K361, "words=1024");
        bench.SetWord(0x12, 0x4400);
        NVM_WORDS expected = bench.Words(0, 1024);
        step.Arm();
        const VEK_STATUS status = _VekK30xWriteLockedWord12(bench.Handle, 0x5000, 1024);
        step.Disarm();
        if (status == VEK_SUCCESS) expected[0x12] = expected[0x3F] = 0x5000;
        EXPECT_EQ(bench.Words(0, 1024), expected);
    });
}

TEST(K30xSizeWord, APatchThatDoesNotEndIsTakenOutAgain) {
    K30X_STORAGE_BENCH bench(K30X_K361, "words=1024");
    bench.SetWord(0x12, 0x4400);
    EXPECT_EQ(VekVerifyEepromSizeWord(bench.Handle), VEK_EEPROM_SIZE_INCORRECT);
    NVM_WORDS expected = bench.Words(0, 1024);
    EXPECT_EQ(_VekK30xWriteLockedWord12(bench.Handle, 0x5000, 580), VEK_EEPROM_INDEX_BAD);
    ModelForceBits(bench.Device, 0x5B54, 1, 1);
    EXPECT_EQ(_VekK30xWriteLockedWord12(bench.Handle, 0x5000, 1024), VEK_EEPROM_SIZE_WRITE_FAILED);
    expected[0x12] = 0x5000;  // this firmware only seemed to hang
    EXPECT_EQ(bench.Words(0, 1024), expected);
}

TEST(K30xEeprom, EraseLeavesOnesButForTheProtectionBit) {
    K30X_STORAGE_BENCH bench(K30X_K307, "words=128");
    EXPECT_EQ(VekEraseEeprom(bench.Handle), VEK_SUCCESS);
    NVM_WORDS expected(128, 0xFFFF);
    expected[0x12] = 0xFFEF;
    EXPECT_EQ(bench.Words(0, 128), expected);
    EXPECT_EQ(bench.Register(0x5400), 0xFFFF'FFFF);  // loaded anew
}

TEST(K30xEeprom, EraseReportsALockedWordAndGoesOn) {
    K30X_STORAGE_BENCH bench(K30X_K361, "words=64");
    EXPECT_EQ(VekEraseEeprom(bench.Handle), VEK_EEPROM_INDEX_BAD);
    EXPECT_EQ(bench.Words(0x11, 3), (NVM_WORDS{0xFFFF, 0, 0xFFFF}));
}

}  // namespace
