#include "storage/eeprom_generic.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <utility>

#include "storage/flash_fixture.h"
#include "testing/empty_adapter_fixture.h"
#include "testing/fail_each_step_fixture.h"

namespace {

using IMAGE = std::vector<uint16_t>;

IMAGE CountingWords(uint32_t count) {
    IMAGE words(count);
    for (uint32_t i = 0; i < count; i++) words[i] = static_cast<uint16_t>(i * 0x0103);
    return words;
}

struct BOARD_WITH_WORDS : FLASH_BOARD {
    explicit BOARD_WITH_WORDS(const IMAGE& words) : FLASH_BOARD(0x1000, words.size()) {
        std::ranges::copy(words, Words.begin());
    }
};

TEST(DetectEepromSize, FindsTheWrapAndLeavesTheWordsAsTheyWere) {
    for (const uint32_t size : {64, 256, 32768}) {
        BOARD_WITH_WORDS board(CountingWords(size));
        uint32_t found = 0;
        EXPECT_EQ(_VekGenericDetectEepromSize(board.Handle, &found), VEK_SUCCESS);
        EXPECT_EQ(found, size);
        EXPECT_EQ(board.Handle->Eeprom.WordCount, size);
        EXPECT_TRUE(board.Words == CountingWords(size));
    }
}

TEST(DetectEepromSize, RestoresTheWordItSavedWhenThePatternDoesNotShow) {
    BOARD_WITH_WORDS board(CountingWords(32768));
    static const auto write = board.Handle->Table.WriteEeprom16;
    board.Handle->Table.WriteEeprom16 = [](VEK_ADAPTER_HANDLE h, uint32_t word, uint16_t value) {
        return word >= 4096 ? VEK_SUCCESS : write(h, word, value);
    };
    uint32_t found = 0;
    EXPECT_EQ(_VekGenericDetectEepromSize(board.Handle, &found), VEK_SUCCESS);
    EXPECT_EQ(found, 4096u);
    EXPECT_TRUE(board.Words == CountingWords(32768));
}

TEST(DetectEepromSize, NoFailedOrLostAccessChangesAWordOrTheSize) {
    constexpr uint32_t kRestoringWrite = 22;  // after the save, the pattern and nine looks
    for (uint32_t n = 1; n <= kRestoringWrite; n++) {
        BOARD_WITH_WORDS board(CountingWords(256));
        board.FailingAccess = n;
        uint32_t found = 1;
        EXPECT_EQ(_VekGenericDetectEepromSize(board.Handle, &found),
                  n == kRestoringWrite ? VEK_SUCCESS : VEK_IO_FAILURE);
        EXPECT_EQ(found, n == kRestoringWrite ? 256u : 0u);
        EXPECT_TRUE(board.Words == CountingWords(256));
    }
    FailEachStep({MACHINE_READ}, [](FAILING_STEP& step) {
        BOARD_WITH_WORDS board(CountingWords(256));
        uint32_t found = 0;
        step.Arm();
        EXPECT_EQ(_VekGenericDetectEepromSize(board.Handle, &found), VEK_SUCCESS);
        step.Disarm();
        EXPECT_EQ(found, 256u);
        EXPECT_TRUE(board.Words == CountingWords(256));
    });
}

TEST(SealEeprom, TellsSuccessOnlyOfAChecksumThatHolds) {
    static IMAGE* words;
    static uint32_t disturbances;
    const auto calculate = [](VEK_ADAPTER_HANDLE handle, uint16_t* checksum) {
        VEK_STATUS status = VEK_SUCCESS;
        *checksum = 0;
        for (uint32_t word = 0; word < 3 && status == VEK_SUCCESS; word++) {
            uint16_t value = 0;
            status = VekReadEeprom16(handle, word, &value);
            *checksum += value;
        }
        if (disturbances == 0) return status;
        disturbances--;
        // Another port writes a word and seals the EEPROM.
        words->at(0)++;
        words->at(3) = words->at(0) + words->at(1) + words->at(2);
        return status;
    };
    for (const uint32_t times : {0, 1, 2, 3}) {
        for (uint32_t step = 1;; step++) {
            BOARD_WITH_WORDS board(CountingWords(64));
            words = &board.Words;
            disturbances = times;
            board.FailingAccess = step;
            const VEK_STATUS status = _VekSealEeprom(board.Handle, 3, calculate, VekWriteEeprom16,
                                                     VekReadEeprom16, VEK_EEPROM_WRITE_FAILED);
            if (board.FailingAccess == 0) {
                EXPECT_EQ(status, VEK_IO_FAILURE) << times << ' ' << step;
                continue;
            }
            EXPECT_EQ(status, times < 3 ? VEK_SUCCESS : VEK_EEPROM_WRITE_FAILED);
            EXPECT_EQ(words->at(3) == words->at(0) + words->at(1) + words->at(2), times < 3);
            break;
        }
    }
}

// All five areas in one image. The check values come from a separate calculation.
IMAGE ImageWithAreas() {
    IMAGE words = CountingWords(1024);
    words[0xF8] = 0x0002;  // 0x200
    words[0x10] = 0x300;
    words[0x300] = 0x7705;
    words[0x11] = 0x310;
    words[0x310] = 4;
    words[0x320] = 3;
    return words;
}

struct CHECK {
    const char* what;
    VEK_STATUS (*run)(VEK_ADAPTER_HANDLE, uint16_t*, uint32_t, uint8_t);
    uint32_t word;
    uint16_t value;
    VEK_STATUS mismatch;
    VEK_STATUS unreadable;
    uint32_t pointer_word;
};

constexpr CHECK kChecks[] = {
    {"ASF1",
     [](VEK_ADAPTER_HANDLE h, uint16_t* image, uint32_t count, uint8_t update) {
         return _VekVerifyOrUpdateAsf1Crc(h, image, count, 0xF7, 128, update);
     },
     0xF7, 0xDFE5, VEK_ASF1_CRC_BAD, VEK_EEPROM_READ_FAILED, 0},
    {"ASF2",
     [](VEK_ADAPTER_HANDLE h, uint16_t* image, uint32_t count, uint8_t update) {
         return _VekVerifyOrUpdateAsf2Checksum(h, image, count, 0, 0, update);
     },
     0x25C, 0xC25C, VEK_ASF2_CHECKSUM_BAD, VEK_CHECKSUM_CALCULATION_FAILED, 0xF8},
    {"first layout",
     [](VEK_ADAPTER_HANDLE h, uint16_t* image, uint32_t count, uint8_t update) {
         return _VekVerifyOrUpdateManageabilityCrc(h, image, count, 0x10, update);
     },
     0x300, 0x6305, VEK_MANAGEABILITY_CHECKSUM_FAILED, VEK_CHECKSUM_CALCULATION_FAILED, 0x10},
    {"second layout",
     [](VEK_ADAPTER_HANDLE h, uint16_t* image, uint32_t count, uint8_t update) {
         return _VekVerifyOrUpdateManageabilityCrc2(h, image, count, 0x11, update);
     },
     0x311, 0x0019, VEK_MANAGEABILITY_CHECKSUM_FAILED, VEK_CHECKSUM_CALCULATION_FAILED, 0x11},
    {"firmware",
     [](VEK_ADAPTER_HANDLE h, uint16_t* image, uint32_t count, uint8_t update) {
         return _VekVerifyOrUpdateFirmwareModuleCrc(h, image, count, 0x320, update);
     },
     0x323, 0x8A00, VEK_FIRMWARE_CHECKSUM_CALCULATION_FAILED, VEK_CHECKSUM_CALCULATION_FAILED, 0},
};

TEST(ManageabilityChecksums, AreUpdatedAndVerifiedInAnImageAndOnTheDevice) {
    for (const CHECK& check : kChecks) {
        SCOPED_TRACE(check.what);
        IMAGE image = ImageWithAreas();
        IMAGE expected = image;
        expected[check.word] = check.value;
        BOARD_WITH_WORDS board(image);
        for (uint16_t* words : {image.data(), static_cast<uint16_t*>(nullptr)}) {
            const uint32_t count = words != nullptr ? image.size() : 0;
            EXPECT_EQ(check.run(board.Handle, words, count, 0), check.mismatch);
            EXPECT_EQ(check.run(board.Handle, words, count, 1), VEK_SUCCESS);
            EXPECT_EQ(check.run(board.Handle, words, count, 0), VEK_SUCCESS);
        }
        EXPECT_TRUE(image == expected) << std::hex << image[check.word];
        EXPECT_TRUE(board.Words == expected);
    }
}

TEST(ManageabilityChecksums, ComeBeforeTheEepromsOwnWhichDoesNotDependOnThem) {
    for (const bool erased : {false, true}) {
        IMAGE image = ImageWithAreas();
        if (erased) image[0x10] = 0xFFFF;
        BOARD_WITH_WORDS board(image);
        board.Handle->Table.VerifyOrUpdateManageabilityChecksums = kChecks[2].run;
        // This family's checksum covers just the area's check word.
        board.Handle->Table.UpdateEepromChecksum = [](VEK_ADAPTER_HANDLE handle) {
            uint16_t word = 0;
            EXPECT_EQ(VekReadEeprom16(handle, kChecks[2].word, &word), VEK_SUCCESS);
            return VekWriteEeprom16(handle, 0x3F, word);
        };
        EXPECT_EQ(VekUpdateAllEepromChecksums(board.Handle), VEK_SUCCESS);
        EXPECT_EQ(board.Words[0x3F], erased ? image[kChecks[2].word] : kChecks[2].value);
    }
}

TEST(ManageabilityChecksums, AreUpdatedAgainAfterAFailedAccessOrAWrongReading) {
    static decltype(VEK_ADAPTER_FUNCTION_TABLE::ReadEeprom16) read;
    static bool is_misread;
    for (uint32_t n = 0;; n++) {
        BOARD_WITH_WORDS board(ImageWithAreas());
        board.Handle->Table.VerifyOrUpdateManageabilityChecksums = kChecks[2].run;
        board.Handle->Table.UpdateEepromChecksum = [](VEK_ADAPTER_HANDLE) { return VEK_SUCCESS; };
        read = std::exchange(board.Handle->Table.ReadEeprom16,
                             [](VEK_ADAPTER_HANDLE handle, uint32_t word, uint16_t* value) {
                                 const VEK_STATUS status = read(handle, word, value);
                                 if (word == 0x302 && std::exchange(is_misread, false)) *value ^= 1;
                                 return status;
                             });
        is_misread = n == 0;
        board.FailingAccess = n;
        EXPECT_EQ(VekUpdateAllEepromChecksums(board.Handle), VEK_SUCCESS);
        EXPECT_EQ(board.Words[kChecks[2].word], kChecks[2].value) << n;
        if (board.FailingAccess != 0) break;
    }
}

TEST(ManageabilityChecksums, StoreNothingAfterAFailedAccess) {
    for (const CHECK& check : kChecks) {
        SCOPED_TRACE(check.what);
        const IMAGE before = ImageWithAreas();
        BOARD_WITH_WORDS board(before);
        for (uint32_t n = 1;; n++) {
            board.FailingAccess = n;
            const VEK_STATUS status = check.run(board.Handle, nullptr, 0, 1);
            if (board.FailingAccess != 0) break;
            ASSERT_NE(status, VEK_SUCCESS) << n;
            ASSERT_TRUE(board.Words == before) << n;
            ASSERT_TRUE(n != 3 || status == check.unreadable);
        }
    }
}

TEST(ManageabilityChecksums, PassAnAbsentAreaAndRefuseAnErasedOrStrayPointer) {
    for (const CHECK& check : kChecks) {
        if (check.pointer_word == 0) continue;
        SCOPED_TRACE(check.what);
        const bool swapped = check.pointer_word == 0xF8;
        const std::pair<uint16_t, VEK_STATUS> cases[] = {
            {0, VEK_SUCCESS},
            {0xFFFF, VEK_EEPROM_READ_FAILED},
            swapped ? std::pair<uint16_t, VEK_STATUS>{0xA403, VEK_EEPROM_INDEX_BAD}  // 1024 - 92
                    : std::pair<uint16_t, VEK_STATUS>{1023, VEK_CHECKSUM_CALCULATION_FAILED},
        };
        for (const auto& [pointer, status] : cases) {
            IMAGE image = ImageWithAreas();
            image[check.pointer_word] = pointer;
            const IMAGE before = image;
            EXPECT_EQ(check.run(nullptr, image.data(), image.size(), 1), status) << pointer;
            EXPECT_TRUE(image == before);
        }
    }
}

TEST(ManageabilityChecksums, NeedAnImageOfTheirSmallestSize) {
    const IMAGE image(511);
    uint8_t crc = 0;
    uint16_t word = 0;
    for (const uint32_t more : {0, 1}) {
        const VEK_STATUS status = more ? VEK_SUCCESS : VEK_INVALID_PARAMETER;
        EXPECT_EQ(_VekCalculateAsf1Crc(nullptr, image.data(), 255 + more, 0, &crc), status);
        EXPECT_EQ(_VekCalculateAsf2Checksum(nullptr, image.data(), 495 + more, 1, &word), status);
        for (const auto run : {_VekCalculateManageabilityCrc, _VekCalculateManageabilityCrc2}) {
            EXPECT_EQ(run(nullptr, image.data(), 510 + more, 0, &crc, &word), status);
        }
    }
}

TEST(ManageabilityChecksums, TakeAPointerBehindTheEepromFromTheFlash) {
    BOARD_WITH_WORDS board(ImageWithAreas());
    ASSERT_EQ(board.UseSerialPart(0xEF400C, 0x1000), VEK_SUCCESS);
    std::ranges::copy(BYTES{0x00, 0x03, 0x00, 0x04}, board.Flash.begin() + 2 * 1024);
    uint8_t crc = 0;
    uint16_t pointer = 1;
    const auto calculate = [&](uint32_t word) {
        return _VekCalculateManageabilityCrc(board.Handle, nullptr, 0, word, &crc, &pointer);
    };
    EXPECT_EQ(calculate(1024), VEK_SUCCESS);
    EXPECT_EQ(crc, kChecks[2].value >> 8);
    EXPECT_EQ(calculate(1025), VEK_SUCCESS);
    EXPECT_EQ(pointer, 0);
    EXPECT_EQ(calculate(0x1000), VEK_INVALID_PARAMETER);
}

TEST(EepromImageToBuffer, KeepsTheAddressUnlessToldAndStopsAtTheShorter) {
    EMPTY_ADAPTER adapter;
    adapter.Table.UpdateEepromSizeWord = [](VEK_ADAPTER_HANDLE, uint16_t* image, uint32_t count,
                                            uint8_t*) {
        image[4] = static_cast<uint16_t>(100 + count);
        return VEK_SUCCESS;
    };
    using WORDS = std::vector<uint16_t>;
    WORDS image = {1, 2, 3, 4, 5, 6, 7}, buffer(6, 9);
    EXPECT_EQ(
        _VekGenericWriteEepromImageToBuffer(adapter.Handle, image.data(), 7, 0, buffer.data(), 6),
        VEK_SUCCESS);
    EXPECT_EQ(buffer, WORDS({9, 9, 9, 4, 106, 6}));
    image[5] = 0;
    EXPECT_EQ(
        _VekGenericWriteEepromImageToBuffer(adapter.Handle, image.data(), 5, 1, buffer.data(), 6),
        VEK_SUCCESS);
    EXPECT_EQ(buffer, WORDS({1, 2, 3, 4, 105, 6}));
}

}  // namespace
