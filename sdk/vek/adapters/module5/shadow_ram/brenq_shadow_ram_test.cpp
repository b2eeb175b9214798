#include "module5/shadow_ram/brenq_shadow_ram.h"

#include <gtest/gtest.h>

#include "module5/brenq_fixture.h"
#include "module5/brenq_log_fixture.h"
#include "testing/log_fixture.h"
#include "vek/operations.h"

namespace {

constexpr const char* kGenerations[] = {"", "device=0x37CC"};
constexpr uint32_t kFreeWord = 0x7000;

uint16_t WordInFlash(MACHINE_DEVICE* device, uint32_t word) {
    const auto bytes = BrenqModelFlash(device).subspan(BrenqModelBank(device) + 2 * word);
    return static_cast<uint16_t>(bytes[0] | bytes[1] << 8);
}

TEST(BrenqShadowRam, AWordIsReadUnderTheToolsQueueAndTheReadLock) {
    BRENQ_OPEN_BENCH bench;
    BrenqModelSetWord(bench.Device, 0x7FFF, 0x1234);
    BrenqModelForgetCommands(bench.Device);
    MachineClearLog();
    uint16_t value = 0;
    EXPECT_EQ(VekReadEeprom16(bench.Handle, 0x8000, &value), VEK_INVALID_PARAMETER);
    EXPECT_EQ(VekReadEeprom16(bench.Handle, 0x7FFF, &value), VEK_SUCCESS);
    EXPECT_EQ(value, 0x1234);
    EXPECT_EQ(LoggedOrder({0x802C0, 0xB6114}), "w802C0 cmd4 cmd8 rB6114 cmd9 w802C0");
    EXPECT_EQ(BrenqModelCommands(bench.Device)[1].Request.Get(18, 2), 1u);
}

TEST(BrenqShadowRam, ReadsSayWhatFailedAndGiveEverythingBack) {
    BRENQ_OPEN_BENCH bench;
    uint16_t value = 0;
    uint32_t id = 7;
    char text[64] = "old";
    BrenqModelOtherAgentHoldsNvm(bench.Device, UINT32_MAX);
    EXPECT_EQ(VekReadEeprom16(bench.Handle, 0, &value), VEK_ADMINQ_COMMAND_FAILED);
    EXPECT_TRUE(IsBrenqToolsQueueFree(bench.Device));

    BrenqModelOtherAgentHoldsNvm(bench.Device, 0);
    ModelForceBits(bench.Device, 0xB6110, 1u << 31, 0);
    EXPECT_EQ(VekReadEeprom16(bench.Handle, 0, &value), VEK_EEPROM_READ_FAILED);
    EXPECT_EQ(VekReadEepromBuffer16(bench.Handle, 0, 1, &value), VEK_EEPROM_READ_FAILED);
    EXPECT_EQ(VekCalculateEepromChecksum(bench.Handle, &value), VEK_CHECKSUM_CALCULATION_FAILED);
    EXPECT_EQ(VekUpdateEepromChecksum(bench.Handle), VEK_EEPROM_WRITE_FAILED);
    EXPECT_EQ(VekReadETrackId(bench.Handle, &id), VEK_EEPROM_READ_FAILED);
    EXPECT_EQ(id, 7u);
    EXPECT_EQ(VekGetNvmVersionString(bench.Handle, text), VEK_EEPROM_READ_FAILED);
    EXPECT_STREQ(text, "old");
    EXPECT_EQ(BrenqModelNvmAccess(bench.Device), 0u);
    EXPECT_TRUE(IsBrenqToolsQueueFree(bench.Device));
}

TEST(BrenqShadowRam, ReadsKeepTheCallersWriteLock) {
    for (const char* settings : kGenerations) {
        SCOPED_TRACE(settings);
        BRENQ_OPEN_BENCH bench(settings);
        ASSERT_EQ(VekAcquireFlashOwnership(bench.Handle, 1), VEK_SUCCESS);
        std::vector<uint16_t> words(0x8000);
        uint16_t value = 0;
        EXPECT_EQ(VekReadEepromBuffer16(bench.Handle, 0, 0x8000, words.data()), VEK_SUCCESS);
        EXPECT_TRUE(words == BrenqModelShadowRam(bench.Device));
        EXPECT_EQ(VekReadEepromBuffer16(bench.Handle, 1, 0x8000, words.data()),
                  VEK_INVALID_PARAMETER);
        EXPECT_EQ(VekReadEepromBuffer16(bench.Handle, 0xFFFF'FFFF, 2, words.data()),
                  VEK_INVALID_PARAMETER);
        EXPECT_EQ(VekReadEeprom16(bench.Handle, 0x2B, &value), VEK_SUCCESS);
        EXPECT_EQ(VekCalculateEepromChecksum(bench.Handle, &value), VEK_SUCCESS);
        EXPECT_EQ(value, BrenqModelChecksum(bench.Device));
        char part_number[64];
        uint32_t room = sizeof part_number;
        EXPECT_EQ(VekReadPbaString(bench.Handle, part_number, &room), VEK_SUCCESS);
        EXPECT_EQ(BrenqModelNvmAccess(bench.Device), 2u);
        EXPECT_EQ(VekReleaseFlashOwnership(bench.Handle), VEK_SUCCESS);
    }
}

TEST(BrenqShadowRam, AWrittenWordReachesTheFlashWithTheChecksum) {
    for (const char* settings : kGenerations) {
        SCOPED_TRACE(settings);
        BRENQ_OPEN_BENCH bench(settings);
        EXPECT_EQ(VekVerifyEepromChecksum(bench.Handle), VEK_SUCCESS);
        ASSERT_EQ(VekWriteEeprom16(bench.Handle, 0x18, 0x1234), VEK_SUCCESS);
        EXPECT_EQ(VekVerifyEepromChecksum(bench.Handle), VEK_CHECKSUM_CALCULATION_FAILED);
        ASSERT_EQ(VekWriteEeprom16(bench.Handle, 0x29, 0x2005), VEK_SUCCESS);
        ASSERT_EQ(VekWriteETrackId(bench.Handle, 0x8000'ABCD), VEK_SUCCESS);
        EXPECT_EQ(WordInFlash(bench.Device, 0x2D), 0xABCD);
        EXPECT_EQ(WordInFlash(bench.Device, 0x3F), BrenqModelChecksum(bench.Device));

        uint32_t id = 0;
        char version[13];
        EXPECT_EQ(VekReadETrackId(bench.Handle, &id), VEK_SUCCESS);
        EXPECT_EQ(id, 0x8000'ABCDu);
        EXPECT_EQ(VekGetNvmVersionString(bench.Handle, version), VEK_SUCCESS);
        EXPECT_STREQ(version, "1.34 MAP2.05");
        EXPECT_TRUE(IsBrenqToolsQueueFree(bench.Device));
    }
}

TEST(BrenqShadowRam, WritesSayWhatFailed) {
    struct {
        const char* what;
        uint32_t word;
        uint16_t answer;
        uint16_t completion;
        VEK_STATUS status;
    } const cases[] = {
        {"beyond the end", 0x8000, 0, 0, VEK_INVALID_PARAMETER},
        {"read-only", kFreeWord, 1, 0, VEK_READ_ONLY_WORD},
        {"refused", kFreeWord, 0x41, 0, VEK_EEPROM_WRITE_FAILED},
        {"accepted, then failed", kFreeWord, 0, 0x41, VEK_ADMINQ_COMMAND_FAILED},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        BRENQ_OPEN_BENCH bench;
        if (c.answer != 0) BrenqModelAnswer(bench.Device, 0x0703, c.answer);
        BrenqModelSwitches(bench.Device).CompletionReturnValue = c.completion;
        EXPECT_EQ(VekWriteEeprom16(bench.Handle, c.word, 0x1234), c.status);
        EXPECT_EQ(BrenqModelNvmAccess(bench.Device), 0u);
        EXPECT_TRUE(IsBrenqToolsQueueFree(bench.Device));
    }
}

TEST(BrenqShadowRam, InBlankModeAWriteChangesItsOwnWordOnly) {
    BRENQ_OPEN_BENCH bench("blank=1");
    std::vector<uint16_t> expected = BrenqModelShadowRam(bench.Device);
    expected[kFreeWord] = 0x1234;
    MachineClearLog();
    uint16_t value = 0;
    ASSERT_EQ(VekReadEeprom16(bench.Handle, 0x0155, &value), VEK_SUCCESS);
    EXPECT_EQ(VekWriteEeprom16(bench.Handle, kFreeWord, 0x1234), VEK_SUCCESS);
    EXPECT_TRUE(BrenqModelShadowRam(bench.Device) == expected);

    ModelForceBits(bench.Device, 0xB6110, 1u << 31, 0);
    EXPECT_EQ(VekWriteEeprom16(bench.Handle, kFreeWord, 0x5678), VEK_EEPROM_WRITE_FAILED);
    EXPECT_EQ(BrenqModelWord(bench.Device, kFreeWord), 0x1234);
    EXPECT_EQ(LoggedOrder({0x80240}), "");
}

TEST(BrenqShadowRam, InBlankModeAFailedReadIsNotTakenForDone) {
    BRENQ_OPEN_BENCH bench("blank=1");
    ModelForceBits(bench.Device, 0xB6110, ~0u, ~0u);
    EXPECT_EQ(VekWriteEeprom16(bench.Handle, kFreeWord, 0x1234), VEK_EEPROM_WRITE_FAILED);
}

TEST(BrenqShadowRam, ThePartNumberTellsTheRoomItNeeds) {
    for (const char* settings : kGenerations) {
        SCOPED_TRACE(settings);
        BRENQ_OPEN_BENCH bench(settings);
        BrenqModelSetWord(bench.Device, 0x16, kFreeWord);
        BrenqModelSetWord(bench.Device, kFreeWord, 3);
        BrenqModelSetWord(bench.Device, kFreeWord + 1, 'A' << 8 | 'B');
        BrenqModelSetWord(bench.Device, kFreeWord + 2, '-' << 8 | '1');
        char text[5];
        uint32_t room = 4;
        EXPECT_EQ(VekReadPbaString(bench.Handle, text, &room), VEK_EEPROM_READ_FAILED);
        ASSERT_EQ(room, 5u);
        ASSERT_EQ(VekReadPbaString(bench.Handle, text, &room), VEK_SUCCESS);
        EXPECT_STREQ(text, "AB-1");
    }
}

TEST(BrenqShadowRam, ARefusedEraseLeavesEveryWord) {
    BRENQ_OPEN_BENCH bench;
    const std::vector<uint16_t> before = BrenqModelShadowRam(bench.Device);
    EXPECT_EQ(VekEraseEeprom(bench.Handle), VEK_READ_ONLY_WORD);
    EXPECT_EQ(BrenqModelShadowRam(bench.Device), before);
}

TEST(BrenqShadowRam, OnlyTheFirstGenerationHasModuleId3) {
    for (const char* settings : kGenerations) {
        BRENQ_OPEN_BENCH bench(settings);
        EXPECT_EQ(VekIsFlashModuleIdValid(bench.Handle, 3), settings == kGenerations[0]);
        EXPECT_EQ(VekIsFlashModuleIdValid(bench.Handle, 78), 1);
        EXPECT_EQ(VekIsFlashModuleIdValid(bench.Handle, 33), 0);
        EXPECT_EQ(VekIsFlashModuleIdValid(bench.Handle, 256 + 4), 0);
    }
}

}  // namespace
