#include "module3/eeprom/lorvex_eeprom_image.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "adapter.h"
#include "module3/eeprom/lorvex_eeprom_access.h"
#include "module3/flash/lorvex_storage_fixture.h"
#include "module3/hardware/lorvex_hw.h"
#include "module3/lorvex_adapter.h"
#include "testing/trace_fixture.h"

namespace {

constexpr uint32_t kMarkedWord = 0x1F0;
constexpr uint32_t kImageWords = 0x200;

void Copy(const WORD_LIST& from, uint32_t source, WORD_LIST* to, uint32_t target, uint32_t count) {
    std::copy_n(from.begin() + source, count, to->begin() + target);
}

// The adapter gets storage addresses and a copy of them; the image has these and port 0 elsewhere,
// and other values in all that belongs to an adapter.
WORD_LIST GenericImage(LORVEX_STORAGE_BENCH& bench) {
    bench.SetWords(40, {0x180});
    bench.SetWords(0x180, {1, 2, 3, 4, 5, 6});
    bench.SetWords(0x27, {0x186});
    bench.SetWords(0x186, {7, 1, 2, 3, 4, 5, 6, 8});
    WORD_LIST image = bench.Words(0, kImageWords);
    std::fill(image.begin() + 0x180, image.end(), 0x0BAD);
    Copy(image, image[9], &image, 0x190, 6);
    image[9] = 0x190;
    image[40] = 0x1A0;
    image[55] = 0x1B0;
    image[0x27] = 0x1C0;
    for (const uint32_t first : {image[9] + 1, image[10] + 1, image[6] + 4, image[6] + 17}) {
        std::fill_n(image.begin() + first, 3, 0x0BA0);
    }
    for (const uint32_t word : {4, 5, 58, 62, 64, 65}) image[word] = 0;
    image[0] ^= 0x0100;
    return image;
}

TEST(LorvexEepromImage, WhatBelongsToTheAdapterSurvives) {
    const struct {
        uint16_t Device;
        const char* Settings;
        uint32_t Word6Address;
        std::vector<uint32_t> SharedWords;
    } cases[] = {
        {kLorvexV128, "", 0, {0}},
        {kLorvexV129, "", 17, {0}},
        {kLorvexV344, "", 17, {0, 4, 5, 15, 62}},
        {kLorvexV345, "", 4, {0, 4, 5, 58, 64, 65}},
        {kLorvexV345X, "locked=0", 0, {0, 5, 58, 64, 65}},
        {kLorvexV345A, "", 0, {0, 5, 58, 64, 65}},
    };
    for (const auto& c : cases) {
        for (const uint8_t overwrite : {0, 1}) {
            SCOPED_TRACE(testing::Message() << c.Device << " overwrite " << int{overwrite});
            LORVEX_STORAGE_BENCH bench(c.Device, c.Settings);
            WORD_LIST image = GenericImage(bench);
            if (c.Device == kLorvexV344) image[15] = 0x8100;
            const WORD_LIST before = bench.Words();
            WORD_LIST expected = image;
            for (const uint32_t word : c.SharedWords) expected[word] = before[word];
            if (!overwrite) {
                Copy(before, before[9] + 1, &expected, 0x191, 3);
                Copy(before, before[10] + 1, &expected, before[10] + 1, 3);
                const uint32_t word6 = before[6] + c.Word6Address;
                if (c.Word6Address != 0) Copy(before, word6, &expected, word6, 3);
            }
            if (!overwrite && c.Device != kLorvexV128) {
                Copy(before, 0x180, &expected, 0x1A0, 6);
                Copy(before, 0x187, &expected, 0x1C1, 6);
                std::fill_n(expected.begin() + 0x1B0, 6, 0xFFFF);
            }

            EXPECT_EQ(
                VekWriteEepromImage(bench.Handle, image.data(), kImageWords, overwrite, nullptr),
                VEK_SUCCESS);
            expected[0x3F] = bench.Word(0x3F);
            EXPECT_EQ(bench.Words(0, kImageWords), expected);
            EXPECT_TRUE(bench.IsSealed());
        }
    }
}

TEST(LorvexEepromImage, AnErasedAddressIsNoneAndAnAbsentOptionRomStaysAbsent) {
    const struct {
        WORD_LIST OfAdapter, Expected;
    } cases[] = {
        {{0xFFFF, 0xFFFF, 0xFFFF}, {0x0BA0, 0x0BA0, 0x0BA0}},
        {{0x0BA0, 0xFFFF, 0xFFFF}, {0x0BA0, 0x0BA0, 0x0BA0}},
        {{0x5402, 0x0356, 0xFFFF}, {0x5402, 0x0356, 0xFFFF}},
    };
    for (const uint16_t device : {kLorvexV129, kLorvexV344, kLorvexV345}) {
        for (const auto& c : cases) {
            SCOPED_TRACE(testing::Message() << device << " case " << &c - cases);
            LORVEX_STORAGE_BENCH bench(device);
            bench.SetWords(bench.Word(9) + 1, c.OfAdapter);
            bench.SetWords(5, {0xFFFF});
            WORD_LIST image = GenericImage(bench);
            if (device != kLorvexV129) image[5] = 0x8100;
            EXPECT_EQ(VekWriteEepromImage(bench.Handle, image.data(), kImageWords, 0, nullptr),
                      VEK_SUCCESS);
            EXPECT_EQ(bench.Words(0x191, 3), c.Expected);
            EXPECT_EQ(bench.Word(5), device == kLorvexV129 ? 0 : 0xFFFF);
        }
    }
}

TEST(LorvexEepromImage, ABackupRestoresAnErasedEeprom) {
    for (const uint16_t device : {kLorvexV128, kLorvexV129, kLorvexV344, kLorvexV345}) {
        SCOPED_TRACE(device);
        LORVEX_STORAGE_BENCH bench(device);
        if (device == kLorvexV344 || device == kLorvexV345) bench.SetWords(5, {0x8100});
        ASSERT_EQ(VekUpdateAllEepromChecksums(bench.Handle), VEK_SUCCESS);
        const WORD_LIST backup = bench.Words();
        for (int time = 0; time < 2; ++time) {
            ASSERT_EQ(VekEraseEeprom(bench.Handle), VEK_SUCCESS);
            EXPECT_EQ(bench.Word(9), 0xFFFF);
            const TRACE_RECORDER trace(VEK_TRACE_EEPROM);
            WORD_LIST image = backup;
            EXPECT_EQ(VekWriteEepromImage(bench.Handle, image.data(), image.size(), 0, nullptr),
                      VEK_SUCCESS);
            EXPECT_EQ(bench.Words(), backup);
            EXPECT_FALSE(trace.Has("trying write by word"));
        }
    }
}

TEST(LorvexEepromImage, AnEraseThatStoppedEarlyLosesNoPointerOfTheAdapter) {
    for (const uint16_t device : {kLorvexV344, kLorvexV345}) {
        SCOPED_TRACE(device);
        LORVEX_STORAGE_BENCH bench(device);
        bench.SetWords(5, {0x8100});
        WORD_LIST image = GenericImage(bench);
        const WORD_LIST before = bench.Words();
        bench.SetWords(0, {0xFFFF});
        for (const uint32_t word : {5, 15, 58, 62, 64}) image[word] = 0x8123;
        EXPECT_EQ(VekWriteEepromImage(bench.Handle, image.data(), kImageWords, 0, nullptr),
                  VEK_SUCCESS);
        EXPECT_EQ(bench.Word(0), image[0]);
        for (const uint32_t word :
             device == kLorvexV344 ? WORD_LIST{5, 15, 62} : WORD_LIST{5, 58, 64}) {
            EXPECT_EQ(bench.Word(word), before[word]) << word;
        }
    }
}

// Words that a part takes before it is lost.
uint32_t g_words_left;

VEK_STATUS WriteWhilePresent(VEK_ADAPTER_HANDLE handle, uint32_t word, uint16_t value) {
    if (g_words_left == 0) return VEK_EEPROM_WRITE_FAILED;
    g_words_left--;
    return _VekLorvexWriteEeprom16(handle, word, value);
}

VEK_STATUS WriteRunWhilePresent(VEK_ADAPTER_HANDLE handle, uint32_t word, uint32_t count,
                                const uint16_t* words) {
    VEK_STATUS status = VEK_SUCCESS;
    for (uint32_t i = 0; i < count && status == VEK_SUCCESS; i++) {
        status = WriteWhilePresent(handle, word + i, words[i]);
    }
    return status;
}

TEST(LorvexEepromImage, ABackupRestoresAnErasedShadowRamAlsoAfterARunThatWasCutShort) {
    for (const uint16_t device : {kLorvexV344, kLorvexV345}) {
        LORVEX_STORAGE_BENCH bench(device);
        bench.SetWords(5, {0x8100});
        ASSERT_EQ(VekUpdateAllEepromChecksums(bench.Handle), VEK_SUCCESS);
        const WORD_LIST backup = bench.Words();
        const VEK_ADAPTER_FUNCTION_TABLE table = bench.Handle->Table;
        for (uint32_t words = 0; words < 40; words++) {
            SCOPED_TRACE(testing::Message() << device << " lost after " << words);
            ASSERT_EQ(VekEraseEeprom(bench.Handle), VEK_SUCCESS);
            bench.Handle->Table.WriteEeprom16 = WriteWhilePresent;
            bench.Handle->Table.WriteEepromBuffer16 = WriteRunWhilePresent;
            g_words_left = words;
            WORD_LIST image = backup;
            EXPECT_NE(VekWriteEepromImage(bench.Handle, image.data(), image.size(), 0, nullptr),
                      VEK_SUCCESS);
            bench.Handle->Table = table;
            image = backup;
            EXPECT_EQ(VekWriteEepromImage(bench.Handle, image.data(), image.size(), 0, nullptr),
                      VEK_SUCCESS);
            EXPECT_EQ(bench.Words(), backup);
        }
    }
}

TEST(LorvexEepromImage, AMovedAddressSurvivesTheLossOfThePartAtAnyWord) {
    for (const uint16_t device : {kLorvexV128, kLorvexV129, kLorvexV344, kLorvexV345X}) {
        LORVEX_STORAGE_BENCH bench(device);
        const WORD_LIST generic = GenericImage(bench);
        const WORD_LIST before = bench.Words(0, kImageWords);
        const VEK_ADAPTER_FUNCTION_TABLE table = bench.Handle->Table;
        const auto write = [&](WORD_LIST image) {
            // Port 1 goes to where port 0 was.
            std::fill_n(image.begin() + before[9], 6, 5);
            image[10] = before[9];
            return VekWriteEepromImage(bench.Handle, image.data(), kImageWords, 0, nullptr);
        };
        bool is_lost = true;
        for (uint32_t words = 0; is_lost; words += words < 24 ? 1 : 149) {
            SCOPED_TRACE(testing::Message() << device << " lost after " << words);
            bench.SetWords(0, before);
            bench.Handle->Table.WriteEeprom16 = WriteWhilePresent;
            bench.Handle->Table.WriteEepromBuffer16 = WriteRunWhilePresent;
            g_words_left = words;
            is_lost = write(generic) != VEK_SUCCESS;
            EXPECT_EQ(bench.IsSealed(), !is_lost);
            bench.Handle->Table = table;
            EXPECT_EQ(write(generic), VEK_SUCCESS);
            EXPECT_TRUE(bench.IsSealed());
            EXPECT_EQ(bench.Words(0x191, 3),
                      WORD_LIST(&before[before[9] + 1], &before[before[9] + 4]));
            EXPECT_EQ(bench.Words(before[9] + 1, 3),
                      WORD_LIST(&before[before[10] + 1], &before[before[10] + 4]));
        }
    }
}

// Port 1 goes to where port 0 is.
WORD_LIST ImageThatMovesBothPorts(LORVEX_STORAGE_BENCH& bench) {
    WORD_LIST image = GenericImage(bench);
    image[10] = bench.Word(9);
    std::fill_n(image.begin() + image[10], 6, 5);
    return image;
}

VEK_STATUS WriteImage(VEK_ADAPTER_HANDLE handle, WORD_LIST image) {
    return VekWriteEepromImage(handle, image.data(), kImageWords, 0, nullptr);
}

VEK_STATUS WriteImageKeepingBlocks(VEK_ADAPTER_HANDLE handle, WORD_LIST image) {
    return VekWriteEepromImageKeepConfig(handle, image.data(), kImageWords, 1, nullptr, 0xFFFF'FFFF,
                                         nullptr, 0);
}

VEK_STATUS UpdateFirmware(VEK_ADAPTER_HANDLE handle, WORD_LIST) {
    BYTE_LIST firmware(0x100);
    const VEK_STATUS status = VekReadFlashModule(handle, 15, 0, firmware.data(), firmware.size());
    if (status != VEK_SUCCESS) return status;
    return VekUpdateFlashModule(handle, 15, firmware.data(), firmware.size());
}

// After one of this port's looks at the pointer to its address the other port writes an image.
TEST(LorvexEepromImage, AnAddressSurvivesThatTheOtherPortMovesIt) {
    static VEK_ADAPTER_HANDLE other;
    static WORD_LIST image;
    static lorvex_status (*read)(lorvex_hw*, uint16_t, uint16_t*);
    static uint32_t until_turn;
    const struct {
        const char* What;
        uint16_t Device;
        VEK_STATUS (*Work)(VEK_ADAPTER_HANDLE handle, WORD_LIST image);
    } cases[] = {
        {"image", kLorvexV129, WriteImage},
        {"image with the adapter's blocks", kLorvexV129, WriteImageKeepingBlocks},
        {"firmware, after which the address is written back", kLorvexV345, UpdateFirmware},
    };
    for (const auto& c : cases) {
        until_turn = 0;
        for (uint32_t look = 1; until_turn == 0; look++) {
            SCOPED_TRACE(testing::Message() << c.What << ", look " << look);
            LORVEX_STORAGE_BENCH bench(c.Device);
            other = bench.OpenAnother("0:3:0.1", kStorageFlags);
            image = ImageThatMovesBothPorts(bench);
            const WORD_LIST addresses[] = {bench.Words(bench.Word(9) + 1, 3),
                                           bench.Words(bench.Word(10) + 1, 3)};
            (void)VekVerifyEepromChecksum(bench.Handle);  // the first access looks at everything
            lorvex_eeprom_ops& ops = _VekLorvexHw(bench.Handle)->eeprom.ops;
            read = ops.read;
            ops.read = [](lorvex_hw* hw, uint16_t word, uint16_t* value) {
                const lorvex_status status = read(hw, word, value);
                if (word == 9 && until_turn != 0 && --until_turn == 0) {
                    (void)WriteImage(other, image);  // has to wait in vain where this port is owner
                }
                return status;
            };
            until_turn = look;
            const VEK_STATUS status = c.Work(bench.Handle, image);
            EXPECT_TRUE(status == VEK_SUCCESS || c.Work == WriteImageKeepingBlocks);
            EXPECT_EQ(bench.Words(bench.Word(9) + 1, 3), addresses[0]);
            EXPECT_EQ(bench.Words(bench.Word(10) + 1, 3), addresses[1]);
        }
    }
}

TEST(LorvexEepromImage, AFailedWriteLeavesAShadowRamAsItWas) {
    for (const uint16_t device : {kLorvexV344, kLorvexV345, kLorvexV345X}) {
        LORVEX_STORAGE_BENCH bench(device);
        const WORD_LIST generic = GenericImage(bench);
        ASSERT_EQ(VekUpdateAllEepromChecksums(bench.Handle), VEK_SUCCESS);
        const WORD_LIST before = bench.Words();
        bench.Handle->Table.WriteEepromBuffer16 = [](VEK_ADAPTER_HANDLE handle, uint32_t first,
                                                     uint32_t, const uint16_t* words) {
            for (uint32_t word = 0; word < 0x20; word++) {
                (void)_VekLorvexWriteEeprom16(handle, first + word, words[word]);
            }
            return VEK_EEPROM_WRITE_FAILED;
        };
        for (const uint32_t failing : {1, 3, 8, 30}) {
            SCOPED_TRACE(testing::Message() << device << " word " << failing);
            LorvexFailWordWrite(bench.Handle, failing);
            WORD_LIST image = generic;
            EXPECT_EQ(VekWriteEepromImage(bench.Handle, image.data(), kImageWords, 0, nullptr),
                      VEK_EEPROM_WRITE_FAILED);
            EXPECT_EQ(bench.Words(), before);
            EXPECT_TRUE(bench.IsSealed());
        }
    }
}

TEST(LorvexEepromImage, NothingIsWrittenWhenAKeptWordCannotBeRead) {
    LORVEX_STORAGE_BENCH bench(kLorvexV345);
    const WORD_LIST generic = GenericImage(bench);
    const WORD_LIST before = bench.Words();
    for (const uint32_t word : {9, before[10] + 3, 6, before[6] + 4, 40, 0x185, 58, 65, 0}) {
        SCOPED_TRACE(word);
        LorvexFailWordRead(bench.Handle, word);
        WORD_LIST image = generic;
        EXPECT_EQ(VekWriteEepromImage(bench.Handle, image.data(), kImageWords, 0, nullptr),
                  VEK_EEPROM_READ_FAILED);
        EXPECT_EQ(bench.Words(), before);
    }
}

TEST(LorvexEepromImage, WordByWordOnlyWhatDiffersIsWrittenAndAFailureIsReturned) {
    LORVEX_STORAGE_BENCH bench(kLorvexV345X);
    WORD_LIST current = bench.Words();
    current.resize(current.size() + 5);  // longer than the shadow RAM
    WORD_LIST image = current;
    image[0x30] = image[0x31] = image[0x32] = image.back() = 0x1111;
    const auto write = [&] {
        return VekWriteEepromImage(bench.Handle, image.data(), image.size(), 0, current.data());
    };
    LorvexFailWordWrite(bench.Handle, 2);
    EXPECT_EQ(write(), VEK_EEPROM_WRITE_FAILED);
    EXPECT_EQ(bench.Words(0x30, 3), WORD_LIST(3, 0));
    EXPECT_TRUE(bench.IsSealed());
    EXPECT_EQ(write(), VEK_SUCCESS);
    EXPECT_EQ(bench.Words(0x30, 3), WORD_LIST(3, 0x1111));
}

TEST(LorvexEepromImage, AfterAFailedRunTheWordsAreMendedOneByOne) {
    LORVEX_STORAGE_BENCH bench(kLorvexV129);
    const WORD_LIST current = bench.Words(0, kImageWords);
    WORD_LIST image = current;
    image[kMarkedWord] = 0x1111;
    // As the hardware code does when it fails after it has probed the page size.
    bench.Handle->Table.WriteEepromBuffer16 = [](VEK_ADAPTER_HANDLE handle, uint32_t word, uint32_t,
                                                 const uint16_t*) {
        (void)VekWriteEeprom16(handle, word, 0x11);
        return VEK_EEPROM_WRITE_FAILED;
    };
    EXPECT_EQ(VekWriteEepromImage(bench.Handle, image.data(), kImageWords, 0, current.data()),
              VEK_SUCCESS);
    EXPECT_EQ(bench.Words(0, kImageWords), image);
}

TEST(LorvexEepromImage, WhicheverStepOfThePartFailsSuccessMeansTheWholeImage) {
    for (const uint16_t device : {kLorvexV129, kLorvexV344}) {
        SCOPED_TRACE(device);
        LORVEX_STORAGE_BENCH bench(device);
        const WORD_LIST before = bench.Words(0, 0x60);
        const uint32_t address = before[9] + 1;
        FailEachStep(bench.FailingNvmSteps(29, 12), [&](FAILING_STEP& step) {
            bench.SetWords(0, before);
            WORD_LIST image = before;
            image[0x30] = image[address] = 0x1111;
            step.Arm();
            const VEK_STATUS status =
                VekWriteEepromImage(bench.Handle, image.data(), image.size(), 0, nullptr);
            EXPECT_TRUE(step.Disarm() || status == VEK_SUCCESS);
            EXPECT_TRUE(status != VEK_SUCCESS || (bench.Word(0x30) == 0x1111 && bench.IsSealed()));
            EXPECT_EQ(bench.Word(address), before[address]);
            EXPECT_TRUE(bench.HoldsNothing());
        });
    }
}

TEST(LorvexEepromImage, KeepsTheProtectedBlocks) {
    constexpr uint32_t kAllKinds = 0xFFFF'FFFF;
    for (const uint16_t device : {kLorvexV129, kLorvexV344, kLorvexV345}) {
        SCOPED_TRACE(device);
        LORVEX_STORAGE_BENCH bench(device);
        bench.SetWords(0x30, {0x1234});
        bench.SetWords(0x38, {0x0002});
        bench.SetWords(0x27, {0x1A0});
        bench.SetWords(0x1A0, {7, 1, 2, 3, 4, 5, 6, 8});
        const WORD_LIST before = bench.Words(0, kImageWords);
        WORD_LIST image = before;
        image[0x30] = image[0x38] = image[image[9] + 1] = image[kMarkedWord] = 0x7771;
        image[0x1A2] = image[image[6] + (device == kLorvexV345 ? 4 : 17)] = 0x7771;
        const auto merge = [&](uint8_t write) {
            return VekWriteEepromImageKeepConfig(bench.Handle, image.data(), kImageWords, write,
                                                 nullptr, kAllKinds, nullptr, 0);
        };
        image[image[10]]++;  // a block of another length
        EXPECT_EQ(merge(1), VEK_EEPROM_MERGE_FAILED);
        image[image[10]]--;
        FailEachStep({.Event = MACHINE_ALLOCATION}, [&](FAILING_STEP& step) {
            step.Arm();
            const VEK_STATUS status = merge(0);
            EXPECT_EQ(status, step.Disarm() ? VEK_NOT_ENOUGH_SPACE : VEK_SUCCESS);
        });
        EXPECT_EQ(bench.Words(0, kImageWords), before);

        bench.SetWords(before[10] + 1, {0xFFFF, 0xFFFF, 0xFFFF});  // port 1 has no address
        EXPECT_EQ(merge(1), VEK_SUCCESS);
        WORD_LIST expected = before;
        expected[kMarkedWord] = 0x7771;
        expected[0x3F] = bench.Word(0x3F);
        EXPECT_EQ(bench.Words(0, kImageWords), expected);
    }
}

TEST(LorvexEepromImage, TheCallersBlocksComeFromTheCurrentImageAndKeepTheirBuffers) {
    LORVEX_STORAGE_BENCH bench(kLorvexV129);
    WORD_LIST current = bench.Words(0, kImageWords);
    WORD_LIST image = current;
    current[0x31] = 0xABCD;
    lorvex_protected_block block = {0x31, 1, 0, 0, 1, 0xFFFF, nullptr};
    ASSERT_EQ(VekWriteEepromImageKeepConfig(bench.Handle, image.data(), kImageWords, 0,
                                            current.data(), 0, &block, 1),
              VEK_SUCCESS);
    EXPECT_EQ(image, current);
    EXPECT_EQ(block.data[0], 0xABCD);
    VekFreeMemory(block.data);
}

TEST(LorvexEepromImage, ABufferGetsWhatTheAdapterWould) {
    LORVEX_STORAGE_BENCH bench(kLorvexV129);
    WORD_LIST image = GenericImage(bench);
    bench.SetWords(0, {0x0040});  // a wrong size, which stays
    const WORD_LIST before = bench.Words();
    WORD_LIST buffer(0x193);
    for (const uint32_t room : {0, 0x193}) {
        EXPECT_EQ(VekWriteEepromImageToBuffer(bench.Handle, image.data(), kImageWords, 0,
                                              buffer.data(), room),
                  VEK_SUCCESS);
    }
    EXPECT_EQ(buffer[0], 0x0740);
    EXPECT_EQ(buffer[0x192], before[before[9] + 2]);
    EXPECT_EQ(bench.Words(), before);
}

}  // namespace
