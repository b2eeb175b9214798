#include <gtest/gtest.h>

#include "module7/qelt_fixture.h"
#include "module7/qelt_flash.h"
#include "testing/fail_each_step_fixture.h"
#include "testing/log_fixture.h"

namespace {

TEST(QeltOpening, TouchesTheRegistersInOrder) {
    QELT_BENCH bench;
    MachineClearLog();
    ASSERT_EQ(bench.Open(0x6000'0800), VEK_SUCCESS);
    const LOG_VIEW log = LOG_VIEW().Of(bench.Device);
    EXPECT_EQ(log.Order({0xB6100, 0xB6108, 0x73254, 0x9CE78, 0x80000, 0x80100, 0x80200, 0x80300,
                         0x80400, 0x80080, 0x80180, 0x80280, 0x80380, 0x80480}),
              "rB6100 rB6108 r73254 r9CE78 w80300 w80400 w80200 w80000 w80100 r80000 "
              "r80100 w80380 w80480 w80280 w80080 w80180 w80480 r80080 r80180 r80300 w80400 cmd1 "
              "r80300");
    EXPECT_EQ(log.Writes().At({0x80300, 0x80400, 0x80200, 0x80380, 0x80480, 0x80280}).Pairs(),
              (REGISTER_WRITES{{0x80300, 0},
                               {0x80400, 0},
                               {0x80200, 0x8000'0020},
                               {0x80380, 0},
                               {0x80480, 0},
                               {0x80280, 0x8000'0020},
                               {0x80480, 31},
                               {0x80400, 1}}));
    EXPECT_EQ(bench.Hw()->firmware_major, 5);
    EXPECT_EQ(bench.Hw()->firmware_minor, 2);
    EXPECT_EQ(bench.Hw()->firmware_build, 40'123u);
    EXPECT_EQ(bench.Hw()->api_minor, 5);
    EXPECT_EQ(bench.Handle->MacType, 0x70001u);

    MachineClearLog();
    bench.Close();
    EXPECT_EQ(LOG_VIEW().Of(bench.Device).Writes().Places(),
              (std::vector<uint64_t>{0x80300, 0x80400, 0x80200, 0x80100, 0x80000, 0x80380, 0x80480,
                                     0x80280, 0x80180, 0x80080}));
    EXPECT_TRUE(LOG_VIEW().Commands().Rows.empty());
}

TEST(QeltOpening, RefusesWhatItCannotServe) {
    const struct {
        const char* settings;
        VEK_INIT_FLAGS flags;
        uint16_t api_major;
        uint32_t status;
    } cases[] = {
        {"", kQeltFlags | 0x2, 0, 1},
        {"", kQeltFlags | 0x4, 0, 1},
        {"vendor=0x5457", kQeltFlags, 0, 0xC86A2002},
        {"", kQeltFlags, 1, 0xC86A0A05},
        {"", kQeltFlags | 0x20, 1, 0},
        {"", 0, 1, 0},
    };
    for (const auto& c : cases) {
        QELT_BENCH bench(c.settings);
        bench.Switches().ApiMajor = c.api_major;
        EXPECT_EQ(bench.Open(c.flags), c.status) << c.settings << c.flags;
    }
}

TEST(QeltOpening, FillsTheTableByFlagsAndMode) {
    const struct {
        const char* settings;
        VEK_INIT_FLAGS flags;
        uint32_t mode;
        bool queue, shadow_ram, spi, modules;
    } cases[] = {
        {"", 0, 0, false, false, false, false},
        {"", VEK_INIT_SHADOW_RAM, 0, true, true, false, false},
        {"", VEK_INIT_FLASH, 0, true, false, false, true},
        {"debug=1", kQeltFlags, 1, true, true, true, true},
        {"debug=1 blank=1", kQeltFlags, 4, true, true, true, false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.settings << c.flags);
        QELT_BENCH bench(c.settings);
        ASSERT_EQ(bench.Open(c.flags), VEK_SUCCESS);
        const VEK_ADAPTER_FUNCTION_TABLE& table = bench.Handle->Table;
        EXPECT_EQ(VekGetFlashAccessMode(bench.Handle), c.mode);
        EXPECT_EQ(ModelRegister(bench.Device, 0x80200) != 0, c.queue);
        EXPECT_EQ(table.SendAdminQCommand != nullptr, c.queue);
        uint16_t word = 0;
        EXPECT_EQ(VekReadEeprom16(bench.Handle, 0x15, &word) == VEK_SUCCESS,
                  c.shadow_ram && c.mode != 4);
        EXPECT_EQ(table.EraseFlashImage != nullptr, c.spi);
        EXPECT_EQ(table.UpdateFlashModule != nullptr, c.modules);
    }
}

TEST(QeltOpening, ALaterFillReadsThroughTheWindow) {
    QELT_OPEN_BENCH bench;
    void* window = nullptr;
    uint64_t flash = 0;
    uint64_t registers = 0;
    ASSERT_EQ(_VekQeltGetFlashAddress(bench.Handle, &window, &flash), VEK_SUCCESS);
    ASSERT_NE(VekGetRegisterBaseAddress(bench.Handle, &registers), nullptr);
    EXPECT_EQ(flash - registers, 0x100'0000u);
    for (const char* commands : {"0:42+2.", ""}) {
        uint16_t value = 0;
        EXPECT_EQ(VekReadFlash16(bench.Handle, 42, &value), VEK_SUCCESS);
        EXPECT_EQ(value, 0xFAFA);
        EXPECT_EQ(bench.NvmCommands(0x0701), commands);
        bench.Handle->Table.FillFunctionTable(bench.Handle, kQeltFlags);
    }
}

TEST(QeltOpening, LeavesNothingBehindWhicheverStepFails) {
    for (const MACHINE_EVENT event : {MACHINE_ALLOCATION, MACHINE_COMMAND, MACHINE_READ}) {
        QELT_BENCH bench("flash=1");
        FailEachStep({event}, [&](FAILING_STEP& step) {
            step.Arm();
            const VEK_STATUS status = bench.Open();
            step.Disarm();
            if (status != VEK_SUCCESS) {
                EXPECT_EQ(ModelRegister(bench.Device, 0x80200), 0u);
                EXPECT_EQ(ModelRegister(bench.Device, 0x80280), 0u);
            } else if (event == MACHINE_ALLOCATION) {
                EXPECT_EQ(bench.Hw()->mac_type, QELT_MAC_QLT100);
                EXPECT_EQ(bench.Hw()->nvm.shadow_ram_words, QELT_MODEL_SHADOW_RAM_WORDS);
            }
            bench.Close();
            EXPECT_EQ(bench.Leftovers(), "");
            ASSERT_EQ(bench.Open(), VEK_SUCCESS);
            bench.Close();
        });
    }
}

TEST(QeltOpening, TheUpperHalvesOfTheRingsAddressesNeedNotReadBack) {
    QELT_BENCH bench;
    for (const uint32_t upper_half : {0x80100, 0x80180}) {
        ModelForceBits(bench.Device, upper_half, ~0u, 0);
    }
    EXPECT_EQ(bench.Open(), VEK_SUCCESS);
}

// With a wrong mode, flash would be written past the firmware.
TEST(QeltOpening, NoLostAccessChangesSizeOrModeOrForeignMemory) {
    for (const MACHINE_EVENT event : {MACHINE_READ, MACHINE_REQUEST}) {
        FailEachStep({event}, [&](FAILING_STEP& step) {
            QELT_BENCH bench("flash=1", kDriverMode);
            bench.ExpectLeftovers = event == MACHINE_REQUEST;
            step.Arm();
            const VEK_STATUS status = bench.Open();
            step.Disarm();
            if (status == VEK_SUCCESS) {
                const uint32_t words = bench.Hw()->nvm.shadow_ram_words;
                EXPECT_TRUE(words == 0 || words == QELT_MODEL_SHADOW_RAM_WORDS) << words;
                EXPECT_EQ(VekGetFlashAccessMode(bench.Handle), 0u);
                const VEK_FLASH_INFO& flash = bench.Handle->Flash;
                EXPECT_TRUE(flash.FlashWindow == nullptr || flash.FlashSize == 0x10'0000);
                (void)VekWriteEeprom16(bench.Handle, 9, 1);
            }
            EXPECT_EQ(MachineStrayAccesses(), 0u);
        });
    }
}

TEST(QeltOpening, WithoutSizeOrModeNothingIsWritten) {
    for (const uint32_t unreadable : {0xB6100, 0xB6108, 0x73254}) {
        SCOPED_TRACE(unreadable);
        QELT_BENCH bench("flash=1");
        const BYTE_LIST before = bench.Flash(0, 0x10'0000);
        ModelForceBits(bench.Device, unreadable, ~0u, ~0u);
        ASSERT_EQ(bench.Open(), VEK_SUCCESS);
        ModelForceBits(bench.Device, unreadable, 0, 0);
        uint16_t words[2] = {};
        BYTE_LIST bytes(0x4'0000);
        EXPECT_NE(VekWriteFlashImage(bench.Handle, bytes.data(), 4, nullptr), VEK_SUCCESS);
        if (unreadable != 0x73254) {
            EXPECT_NE(VekWriteEeprom16(bench.Handle, 7, 0), VEK_SUCCESS);
            EXPECT_NE(VekWriteEepromImage(bench.Handle, words, 2, 1, nullptr), VEK_SUCCESS);
            EXPECT_NE(VekUpdateEepromChecksum(bench.Handle), VEK_SUCCESS);
            EXPECT_NE(VekUpdateFlashModule(bench.Handle, 7, bytes.data(), 2), VEK_SUCCESS);
        }
        EXPECT_TRUE(bench.Flash(0, 0x10'0000) == before);
    }
}

TEST(QeltRegisters, EndWithTheLastWholeDword) {
    QELT_OPEN_BENCH bench;
    uint32_t value = 0;
    EXPECT_EQ(VekWriteMacRegister32(bench.Handle, 0x7F'FFFC, 0x1234), VEK_SUCCESS);
    EXPECT_EQ(VekReadMacRegister32(bench.Handle, 0x7F'FFFC, &value), VEK_SUCCESS);
    EXPECT_EQ(value, 0x1234u);
    for (const uint32_t offset : {0x7F'FFFDu, 0x80'0000u, 0xFFFF'FFFEu}) {
        EXPECT_EQ(VekReadMacRegister32(bench.Handle, offset, &value), VEK_INVALID_MAC_REGISTER);
        EXPECT_EQ(VekWriteMacRegister32(bench.Handle, offset, 0), VEK_INVALID_MAC_REGISTER);
    }
}

TEST(QeltOwnership, ARefusalEndsEveryWriteBeforeItsFirstAccess) {
    QELT_OPEN_BENCH bench("debug=1");
    bench.Handle->Table.AcquireFlashOwnership = [](VEK_ADAPTER_HANDLE, uint8_t write) {
        return write ? VEK_FLASH_BUSY : VEK_SUCCESS;
    };
    uint16_t words[2] = {};
    uint8_t bytes[4] = {};
    MachineClearLog();
    EXPECT_EQ(VekWriteEeprom16(bench.Handle, 7, 0), VEK_FLASH_BUSY);
    EXPECT_EQ(VekUpdateEepromChecksum(bench.Handle), VEK_FLASH_BUSY);
    EXPECT_EQ(VekWriteFlashImage(bench.Handle, bytes, 4, nullptr), VEK_FLASH_BUSY);
    EXPECT_TRUE(LoggedWrites().empty());
    EXPECT_EQ(VekWriteEepromImage(bench.Handle, words, 2, 1, nullptr), VEK_FLASH_WRITE_FAILED);
    EXPECT_EQ(bench.NvmCommands(0x0703), "");
    EXPECT_FALSE(bench.OwnsFlash());
}

}  // namespace
