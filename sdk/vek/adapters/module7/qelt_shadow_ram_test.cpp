#include <gtest/gtest.h>

#include <cstring>

#include "module7/qelt_fixture.h"
#include "module7/qelt_flash.h"
#include "testing/fail_each_step_fixture.h"

namespace {

std::vector<uint16_t> Words(const QELT_BENCH& bench, uint32_t count) {
    std::vector<uint16_t> words(count);
    for (uint32_t i = 0; i < count; ++i) words[i] = QeltModelWord(bench.Device, i);
    return words;
}

TEST(QeltShadowRam, ReadsUpToItsLastWord) {
    QELT_OPEN_BENCH bench;
    QeltModelSetWord(bench.Device, 0x7FFF, 0x1234);
    uint16_t words[2] = {};
    EXPECT_EQ(VekReadEeprom16(bench.Handle, 0x7FFF, words), VEK_SUCCESS);
    EXPECT_EQ(words[0], 0x1234);
    EXPECT_EQ(VekReadEepromBuffer16(bench.Handle, 0x7FFE, 2, words), VEK_SUCCESS);
    EXPECT_EQ(words[1], 0x1234);
    EXPECT_EQ(VekReadEeprom16(bench.Handle, 0x8000, words), VEK_INVALID_PARAMETER);
    EXPECT_EQ(VekWriteEeprom16(bench.Handle, 0x8000, 0), VEK_INVALID_PARAMETER);
    EXPECT_EQ(VekReadEepromBuffer16(bench.Handle, 0x7FFF, 2, words), VEK_INVALID_PARAMETER);
    EXPECT_EQ(VekReadEepromBuffer16(bench.Handle, ~0u, 2, words), VEK_INVALID_PARAMETER);
    EXPECT_EQ(VekGetEepromInfoStructure(bench.Handle)->Kind, 2u);
    MachineFail(MACHINE_COMMAND, 1);
    EXPECT_EQ(VekReadEeprom16(bench.Handle, 0, words), VEK_EEPROM_READ_FAILED);
}

TEST(QeltShadowRam, TheChecksumCoversEverySize) {
    for (const uint32_t code : {0, 1, 6}) {
        SCOPED_TRACE(code);
        QELT_BENCH bench;
        ModelSetRegister(bench.Device, 0xB6100, code << 5);
        ASSERT_EQ(bench.Open(), VEK_SUCCESS);
        for (const uint32_t word :
             {0x1FF, 0x3FF, 0x400, 0x5FF, 0x600, 0xEFF, 0xF00, 0x10FF, 0x1100}) {
            QeltModelSetWord(bench.Device, word, static_cast<uint16_t>(word));
        }
        uint16_t checksum = 0;
        EXPECT_EQ(VekCalculateEepromChecksum(bench.Handle, &checksum), VEK_SUCCESS);
        EXPECT_EQ(checksum, QeltModelChecksum(bench.Device, 512 << code));
        EXPECT_EQ(VekVerifyEepromChecksum(bench.Handle), VEK_CHECKSUM_CALCULATION_FAILED);
        EXPECT_EQ(VekUpdateEepromChecksum(bench.Handle), VEK_SUCCESS);
        EXPECT_EQ(VekVerifyEepromChecksum(bench.Handle), VEK_SUCCESS);
        EXPECT_EQ(BrenqModelNvmAccess(bench.Device), 0u);
    }
}

TEST(QeltShadowRam, TheLargestSizeIsReadWhole) {
    QELT_BENCH bench;
    ModelSetRegister(bench.Device, 0xB6100, 7 << 5);
    ASSERT_EQ(bench.Open(), VEK_SUCCESS);
    std::vector<uint16_t> words(0x1'0000);
    ASSERT_EQ(VekReadEepromBuffer16(bench.Handle, 0, 0x1'0000, words.data()), VEK_SUCCESS);
    EXPECT_EQ(std::memcmp(words.data(), QeltModelFlash(bench.Device).data(), 0x2'0000), 0);
}

TEST(QeltShadowRam, TellsVersionAndPartNumber) {
    QELT_OPEN_BENCH bench;
    QeltModelSetWord(bench.Device, 0x18, 0x1234);
    QeltModelSetWord(bench.Device, 0x29, 0x2056);
    char text[13];
    ASSERT_EQ(VekGetNvmVersionString(bench.Handle, text), VEK_SUCCESS);
    EXPECT_STREQ(text, "1.34 MAP2.56");

    uint32_t room = 10;
    EXPECT_EQ(VekReadPbaString(bench.Handle, text, &room), VEK_EEPROM_READ_FAILED);
    ASSERT_EQ(room, 11u);
    FailEachStep({.PassedOver = {3, 6, 9, 12, 15, 18, 21, 24}}, [&](FAILING_STEP& step) {
        step.Arm();  // every third command gives the lock back
        step.ExpectReported(VekReadPbaString(bench.Handle, text, &room) == VEK_SUCCESS);
    });
    EXPECT_STREQ(text, "Q10047-002");
    for (const auto& [word, value] : {std::pair(0x100, 0), {0x100, 0x8002}, {0x15, 0}}) {
        const uint16_t old = QeltModelWord(bench.Device, word);
        QeltModelSetWord(bench.Device, word, value);
        room = 11;
        EXPECT_EQ(VekReadPbaString(bench.Handle, text, &room), VEK_EEPROM_READ_FAILED) << value;
        QeltModelSetWord(bench.Device, word, old);
    }
}

TEST(QeltShadowRam, HasNoMacAddressInItsFirstWords) {
    QELT_OPEN_BENCH bench;
    const std::vector<uint16_t> before = Words(bench, 3);
    uint8_t address[6] = {0x02, 0x54, 0x56, 0, 0, 1};
    EXPECT_EQ(VekWriteMacAddressToEeprom(bench.Handle, 0, address), VEK_FEATURE_NOT_SUPPORTED);
    EXPECT_EQ(VekReadMacAddressFromNvm(bench.Handle, 0, address), VEK_FEATURE_NOT_SUPPORTED);
    EXPECT_EQ(Words(bench, 3), before);
}

TEST(QeltShadowRam, KnowsItsModuleIds) {
    QELT_OPEN_BENCH bench;
    std::string map;
    for (uint32_t id = 0; id < 80; ++id)
        map += VekIsFlashModuleIdValid(bench.Handle, id) ? 'x' : '.';
    EXPECT_EQ(map,
              "....xxxxxx.xxxxx......xx...............x"
              "x......xxx.....xx.xxxxx.xxx.x...x....xx.");
}

TEST(QeltShadowRam, AWriteReportsEveryFailure) {
    for (const auto failure : {BRENQ_MODEL_FAILURE::ERROR, BRENQ_MODEL_FAILURE::SILENCE}) {
        // Command 26 gives the lock back.
        FailEachStep({.PassedOver = {26}}, [&](FAILING_STEP& step) {
            QELT_OPEN_BENCH bench("flash=1");
            bench.Switches().Failure = failure;
            step.Arm();
            uint32_t id = 0;
            const VEK_STATUS written = VekWriteETrackId(bench.Handle, 0x1234'5678);
            step.ExpectReported(written == VEK_SUCCESS &&
                                VekReadETrackId(bench.Handle, &id) == VEK_SUCCESS);
            EXPECT_FALSE(bench.OwnsFlash());
            bench.Close();
            MachineRestart();
            // Both halves or none: a write whose event was lost has taken place.
            const uint32_t saved =
                QeltModelWord(bench.Device, 0x2E) * 0x1'0000u + QeltModelWord(bench.Device, 0x2D);
            EXPECT_TRUE(saved == 0x1234'5678 || (written != VEK_SUCCESS && saved == 0x8000'0A17));
            EXPECT_EQ(QeltModelWord(bench.Device, 0x3F), QeltModelChecksum(bench.Device));
            if (!step.Disarm()) {
                EXPECT_EQ(id, 0x1234'5678u);
            }
        });
    }
}

// Before one of the first port's register writes the second port changes a word, too. Its checksum
// has to wait when the first one is at it.
TEST(QeltShadowRam, TwoPortsThatWriteAtOnceLeaveAValidChecksum) {
    static VEK_ADAPTER_HANDLE second;
    static uint32_t until_turn;
    static VEK_STATUS updated;
    for (uint32_t step = 1; until_turn == 0; ++step) {
        QELT_OPEN_BENCH bench("flash=1", "adapter 0:3:0.1 qelt flash=1\n");
        second = bench.OpenAnother("0:3:0.1", kQeltFlags);
        bench.Handle->Table.WriteMacRegister32 = [](VEK_ADAPTER_HANDLE handle, uint32_t offset,
                                                    uint32_t value) {
            if (until_turn != 0 && --until_turn == 0) {
                EXPECT_EQ(VekWriteEeprom16(second, 0x900, 0x4321), VEK_SUCCESS);
                updated = VekUpdateEepromChecksum(second);
            }
            return _VekQeltWriteMacRegister32(handle, offset, value);
        };
        until_turn = step;
        EXPECT_EQ(VekWriteETrackId(bench.Handle, 0x1234'5678), VEK_SUCCESS);
        bench.Handle->Table.WriteMacRegister32 = _VekQeltWriteMacRegister32;
        if (updated != VEK_SUCCESS) updated = VekUpdateEepromChecksum(second);
        EXPECT_EQ(updated, VEK_SUCCESS);
        EXPECT_EQ(QeltModelWord(bench.Device, 0x3F), QeltModelChecksum(bench.Device)) << step;
    }
}

TEST(QeltShadowRam, AWriteSaysWhyItFailed) {
    QELT_OPEN_BENCH bench;
    BrenqModelAnswer(bench.Device, 0x0703, 1, 1);
    EXPECT_EQ(VekWriteEeprom16(bench.Handle, 7, 0), VEK_READ_ONLY_WORD);
    BrenqModelAnswer(bench.Device, 0x0703, 2, 1);
    EXPECT_EQ(VekWriteEeprom16(bench.Handle, 7, 0), VEK_EEPROM_WRITE_FAILED);
    bench.Switches().LoseCompletionEvents = true;
    const auto write = [&] {
        EXPECT_EQ(VekWriteEeprom16(bench.Handle, 7, 0), VEK_ADMINQ_COMMAND_FAILED);
    };
    EXPECT_NEAR(MillisecondsOf(write), 204'000, 100);
    bench.Hw()->slow_device = false;
    EXPECT_NEAR(MillisecondsOf(write), 81'600, 100);
}

TEST(QeltShadowRam, LeavesTheCallersOwnershipAlone) {
    QELT_OPEN_BENCH bench;
    ASSERT_EQ(VekAcquireFlashOwnership(bench.Handle, VEK_FLASH_OWNERSHIP_WRITE), VEK_SUCCESS);
    EXPECT_EQ(VekWriteETrackId(bench.Handle, 1), VEK_SUCCESS);
    EXPECT_EQ(VekVerifyEepromChecksum(bench.Handle), VEK_SUCCESS);
    EXPECT_EQ(bench.Handle->Flash.WriteOwned, 1);
}

TEST(QeltConfirmation, IsTheEventWithTheCommandsFields) {
    QELT_OPEN_BENCH bench;
    const auto post = [&](uint16_t opcode, uint8_t type, uint32_t offset, uint16_t length,
                          uint16_t retval) {
        BRENQ_MODEL_DESCRIPTOR event;
        event.Put(2, 2, opcode);
        event.Put(6, 2, retval);
        event.Put(16, 8, uint64_t{offset} << 32 | length << 16 | type << 8);
        ASSERT_TRUE(BrenqModelPostEvent(bench.Device, false, event));
    };
    const auto wait = [&] { return _VekQeltWaitForNvmCommand(bench.Handle, 0x42, 8, 2); };
    post(0x0702, 0x42, 8, 2, 1);
    post(0x0703, 0x44, 8, 2, 1);
    post(0x0703, 0x42, 6, 2, 1);
    post(0x0703, 0x42, 8, 4, 1);
    post(0x0703, 0x42, 8, 2, 0);
    post(0x0703, 0x42, 8, 2, 1);  // without the error flag
    EXPECT_EQ(wait(), VEK_SUCCESS);
    EXPECT_EQ(MillisecondsOf([&] { EXPECT_EQ(wait(), VEK_ADMINQ_COMMAND_FAILED); }), 2u);
    ASSERT_EQ(VekStopAdminQ(bench.Handle), VEK_SUCCESS);
    EXPECT_EQ(MillisecondsOf([&] { EXPECT_EQ(wait(), VEK_ADMINQ_COMMAND_FAILED); }), 2u);
}

TEST(QeltConfirmation, AStreamOfOtherEventsDoesNotPutOffTheLimit) {
    QELT_OPEN_BENCH bench;
    bench.Hw()->slow_device = false;
    static qelt_hw* hw;
    hw = bench.Hw();
    // The head is always two slots ahead.
    bench.Handle->Table.ReadMacRegister32 = [](VEK_ADAPTER_HANDLE, uint32_t, uint32_t* value) {
        *value = (hw->admin_queue.receive.next_to_clean + 2) % 32;
        return VEK_SUCCESS;
    };
    const auto wait = [&] {
        EXPECT_EQ(_VekQeltWaitForNvmCommand(bench.Handle, 0, 0, 2), VEK_ADMINQ_COMMAND_FAILED);
    };
    EXPECT_NEAR(MillisecondsOf(wait), 80'100, 100);
}

TEST(QeltShadowRamImage, GoesInSectorsAndRoundReadOnlyWords) {
    QELT_OPEN_BENCH bench;
    const std::vector<uint16_t> current = Words(bench, 5000);
    std::vector<uint16_t> image = current;
    image[10] = image[2050] = image[2051] = image[4999] = 0x5A5A;
    bench.Switches().ReadOnlyWords = {2050};
    EXPECT_EQ(VekWriteEepromImage(bench.Handle, image.data(), 5000, 0, current.data()),
              VEK_NOT_IMPLEMENTED);
    EXPECT_TRUE(BrenqModelCommands(bench.Device).empty());
    ASSERT_EQ(VekWriteEepromImage(bench.Handle, image.data(), 5000, 1, current.data()),
              VEK_SUCCESS);
    EXPECT_EQ(bench.NvmCommands(0x0703),
              "0:0+4096 0:4096+4096 0:4100+2 0:4102+2 0:8192+1808 0:126+2.");
    image[2050] = current[2050];
    image[0x3F] = QeltModelChecksum(bench.Device);
    EXPECT_EQ(std::memcmp(image.data(), QeltModelFlash(bench.Device).data(), 10'000), 0);

    bench.Switches().ReadOnlyWords = {};
    image.resize(0x8001, 0x1111);
    EXPECT_EQ(VekWriteEepromImage(bench.Handle, image.data(), 0x8001, 1, nullptr), VEK_SUCCESS);
    EXPECT_EQ(bench.Flash(0xFFFF, 2), (BYTE_LIST{0x11, 0xFF}));
}

TEST(QeltShadowRamImage, EveryWriteHasEightySecondsLeftUnderTheLock) {
    QELT_OPEN_BENCH bench;
    bench.Switches().LockMilliseconds = 100'000;
    bench.Switches().EventLatency = 15'000'000;
    bench.Switches().Intercept = [&](const BRENQ_MODEL_COMMAND& command) {
        if (command.Request.Opcode() == 0x0703) {
            EXPECT_GE(bench.Hw()->nvm.semaphore_deadline, MachineTime() + 79'000'000)
                << command.Request.Get(20, 4);
        }
        return false;
    };
    std::vector<uint16_t> image = Words(bench, 0x1000);
    EXPECT_EQ(VekWriteEepromImage(bench.Handle, image.data(), 0x1000, 1, nullptr), VEK_SUCCESS);
}

TEST(QeltShadowRamImage, IsCompleteOrReportsAFailure) {
    // Commands 4 and 6 are the chunks, whose refusal the single words make up for; the last one
    // gives the lock back.
    const FAILURE_PLAN commands = {.PassedOver = {4, 6, 28}};
    const std::pair<FAILURE_PLAN, BRENQ_MODEL_FAILURE> cases[] = {
        {commands, BRENQ_MODEL_FAILURE::ERROR},
        {commands, BRENQ_MODEL_FAILURE::SILENCE},  // the lock lapses while an event is waited for
        {{MACHINE_ALLOCATION}, BRENQ_MODEL_FAILURE::ERROR},
    };
    for (const auto& [plan, failure] : cases) {
        FailEachStep(plan, [&](FAILING_STEP& step) {
            QELT_OPEN_BENCH bench("flash=1");
            bench.Switches().Failure = failure;
            const std::vector<uint16_t> current = Words(bench, 2100);
            std::vector<uint16_t> image = current;
            image[10] = image[2099] = 0x5A5A;
            step.Arm();
            const VEK_STATUS status =
                VekWriteEepromImage(bench.Handle, image.data(), 2100, 1, current.data());
            step.ExpectReported(status == VEK_SUCCESS);
            EXPECT_FALSE(bench.OwnsFlash());
            // The next checksum update of any port saves what is there now.
            std::vector<uint16_t> words = Words(bench, 2100);
            words[0x3F] = current[0x3F];
            EXPECT_TRUE(words == image || words == current);
            bench.Close();
            MachineRestart();
            image[0x3F] = QeltModelChecksum(bench.Device);
            EXPECT_EQ(QeltModelWord(bench.Device, 0x3F), image[0x3F]);
            words = Words(bench, 2100);
            EXPECT_TRUE(words == image || (status != VEK_SUCCESS && words == current));
        });
    }
}

// A request to the kernel driver that is lost reports nothing: a register reads 0, and a copy
// leaves what was there before.
TEST(QeltShadowRamImage, NoLostRequestPassesForAWrittenWord) {
    constexpr uint32_t kCount = 2100;
    using WORDS = std::vector<uint16_t>;
    using WRITE = VEK_STATUS (*)(VEK_ADAPTER_HANDLE, WORDS&, const WORDS&);
    const WRITE writes[] = {
        [](VEK_ADAPTER_HANDLE handle, WORDS& image, const WORDS& current) {
            return VekWriteEepromImage(handle, image.data(), kCount, 1, current.data());
        },
        [](VEK_ADAPTER_HANDLE handle, WORDS& image, const WORDS& current) {
            for (const uint32_t word : {10u, kCount - 1}) {
                const VEK_STATUS status = VekWriteEeprom16(handle, word, image[word]);
                if (status != VEK_SUCCESS) return status;
            }
            return VekUpdateEepromChecksum(handle);
        },
    };
    for (const WRITE write : writes) {
        const FAILURE_PLAN plan = {.Event = MACHINE_REQUEST, .Stride = 7, .StrideFrom = 60};
        FailEachStep(plan, [&](FAILING_STEP& step) {
            QELT_OPEN_BENCH bench("flash=1", kDriverMode);
            const WORDS current = Words(bench, kCount);
            WORDS image = current;
            image[10] = image[kCount - 1] = 0x5A5A;
            step.Arm();
            const VEK_STATUS status = write(bench.Handle, image, current);
            uint16_t read = 0;
            const VEK_STATUS read_status = VekReadEeprom16(bench.Handle, 10, &read);
            EXPECT_TRUE(read_status != VEK_SUCCESS || read == QeltModelWord(bench.Device, 10));
            if (!step.Disarm()) {
                EXPECT_EQ(VekFirstFailure(status, read_status), VEK_SUCCESS);
            }
            if (status != VEK_SUCCESS) return;
            image[0x3F] = QeltModelChecksum(bench.Device);
            EXPECT_EQ(Words(bench, kCount), image);
        });
    }
}

}  // namespace
