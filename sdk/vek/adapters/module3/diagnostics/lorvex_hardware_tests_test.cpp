#include <gtest/gtest.h>

#include "adapter.h"
#include "machine/kit/message_defects.h"
#include "machine/model.h"
#include "machine/models/lorvex/memory_model.h"
#include "machine/models/lorvex/phy_model.h"
#include "machine/models/lorvex/traffic_model.h"
#include "module3/diagnostics/lorvex_diagnostics_fixture.h"
#include "module3/diagnostics/lorvex_nvm_tests.h"
#include "scripts/register_script.h"
#include "testing/fail_each_step_fixture.h"
#include "testing/log_fixture.h"
#include "testing/trace_fixture.h"
#include "tulm/tests.h"

namespace {

using CAUSE = decltype(LISTED_DEFECT::Cause);

CAUSE Stuck(uint32_t offset, uint32_t mask, uint32_t bits) {
    return [=](LISTED_TESTS_BENCH& bench) {
        ShrinkPacketBuffer(bench.Handle);
        ModelForceBits(bench.Device, offset, mask, bits);
    };
}

CAUSE Messages(MODEL_MESSAGE_DEFECTS defects) {
    return [=](LISTED_TESTS_BENCH& bench) { ModelSetMessageDefects(bench.Device, defects); };
}

CAUSE FlippedInWord(uint32_t word, uint16_t bits, bool mend_checksum) {
    return [=](LISTED_TESTS_BENCH& bench) {
        MACHINE_DEVICE* device = bench.Device;
        LorvexModelSetNvmWord(device, word, LorvexModelNvmWord(device, word) ^ bits);
        if (mend_checksum) LorvexModelSetNvmWord(device, 0x3F, LorvexModelNvmChecksum(device));
    };
}

// ---- Defects

TEST(LorvexDefects, OfTheFirstGenerationAreFound) {
    const LISTED_DEFECT defects[] = {
        {"a reserved bit that can be set", Stuck(0x200, 0x20'0000, 0x20'0000), TULM_TEST_REGISTERS,
         TULM_REGISTER_TEST_FAILED},
        {"the last cause, which only this one has", Stuck(0x800, 1u << 31, 0), TULM_TEST_INTERRUPT,
         TULM_INTERRUPT_TEST_FAILED, "did not respond to the ICS trigger"},
        {"a cause that never shows", Stuck(0x800, 4, 0), TULM_TEST_MSIX_INTERRUPTS,
         TULM_INTERRUPT_TEST_FAILED, "Failed. EICR is 00000000 but Expected 00000004\n"},
        {"a damaged message", Messages({.FlippedBits = 0x1'0000}), TULM_TEST_MSIX_INTERRUPTS,
         TULM_INTERRUPT_TEST_FAILED, "Received/Expected FFFE7FFF/FFFF7FFF\n"},
        {"no message with auto-clear", Messages({.LostFrom = 17}), TULM_TEST_MSIX_INTERRUPTS,
         TULM_INTERRUPT_TEST_FAILED, "00000000/FFFFFFFE\n"},
        {"a cause that stays", Stuck(0x800, 0x8000, 0x8000), TULM_TEST_MSIX_INTERRUPTS,
         TULM_INTERRUPT_TEST_FAILED, "Failed Auto-Clear test."},
    };
    EXPECT_EQ(FirstDefectMissed(LorvexBoard(kLorvexV128), defects), "");
}

TEST(LorvexDefects, OfTheSecondGenerationAreFound) {
    const LISTED_DEFECT defects[] = {
        {"a wrong checksum", FlippedInWord(0x30, 1, false), TULM_TEST_EEPROM,
         TULM_EEPROM_TEST_FAILED},
        {"a wrong size", FlippedInWord(0, 0x100, true), TULM_TEST_EEPROM, TULM_EEPROM_UNCONFIGURED,
         "(size word failed)\n"},
        {"a lost MSI message", Messages({.LostFrom = 21}), TULM_TEST_INTERRUPT,
         TULM_INTERRUPT_TEST_FAILED, "Received/Expected 0000/BEEF\n"},
        {"the last vector is dead", Messages({.LostFrom = 16}), TULM_TEST_MSIX_INTERRUPTS,
         TULM_INTERRUPT_TEST_FAILED, "Vectors test 15 out of 16."},
        {"a cause that stays", Stuck(0x800, 1, 1), TULM_TEST_MSIX_INTERRUPTS,
         TULM_INTERRUPT_TEST_FAILED, "InterruptRegister = 0x00000001 (should be 0)."},
        {"a bit of the packet buffer", Stuck(0x3614, 0x100, 0), TULM_TEST_FIFO,
         TULM_FIFO_TEST_FAILED},
        {"no error correction", Stuck(0xCF70, 1, 0), TULM_TEST_FIFO, TULM_FIFO_TEST_FAILED,
         " Error (ECC on): Expected 0 but read 0x00000001 from DWORD offset 0 in FIFO\n"},
        {"the loopback is refused", Stuck(0x4240, 0x8000, 0), TULM_TEST_MAC_LOOPBACK,
         TULM_LOOPBACK_SETUP_FAILED, "loopback state could not be established\n"},
        {"no frame leaves", [](auto& bench) { LorvexModelHoldTransmit(bench.Device, true); },
         TULM_TEST_MAC_LOOPBACK, VEK_TRANSMIT_TIMEOUT},
        {"a damaged frame", [](auto& bench) { MachineCorruptFrame(bench.Device, 7, 500, true); },
         TULM_TEST_EXTERNAL_LOOPBACK, TULM_PACKET_VALIDATION_FAILED, "10000Mbps loopback failed.",
         "External Loopback Test failed loopback at 10000Mbps.\n"},
        {"no plug", [](auto& bench) { MachineDisconnect(bench.Device); },
         TULM_TEST_EXTERNAL_LOOPBACK, TULM_PACKET_NOT_RECEIVED, "10000Mbps loopback failed.",
         "External Loopback Test failed loopback at 10000Mbps.\n"},
        {"no link", [](auto& bench) { LorvexModelSetLink(bench.Device, 0); }, TULM_TEST_LINK,
         TULM_LINK_TEST_FAILED},
    };
    EXPECT_EQ(FirstDefectMissed(LorvexBoard(kLorvexV129), defects), "");
}

TEST(LorvexDefects, OfShadowRamAndFirmwareAreFound) {
    const auto fail_commit = [](uint32_t n) -> CAUSE {
        return [=](auto& bench) {
            bench.Handle->Table.ResetAdapter = [](auto) { return VEK_SUCCESS; };  // it reads words
            LorvexModelFailNvmStep(bench.Device, n);
        };
    };
    const LISTED_DEFECT defects[] = {
        {"signature 11", FlippedInWord(0, 0x80, true), TULM_TEST_EEPROM, TULM_EEPROM_UNCONFIGURED,
         "invalid siguature"},
        {"signature 00", FlippedInWord(0, 0x40, true), TULM_TEST_EEPROM, TULM_EEPROM_UNCONFIGURED,
         "invalid siguature"},
        {"not present", Stuck(0x10010, 0x100, 0), TULM_TEST_EEPROM, TULM_EEPROM_TEST_FAILED,
         "in EEC bit 8. Failing test\n"},
        {"no firmware", Stuck(0x10148, 0x8000, 0), TULM_TEST_SHADOW_RAM, TULM_FLASH_TEST_FAILED,
         "Flash not present or not valid!\n"},
        {"a commit under way", Stuck(0x10010, 1u << 26, 0), TULM_TEST_SHADOW_RAM,
         TULM_FLASH_TEST_FAILED, "Previous ShadowRAM commit failed!\n"},
        {"the first commit", fail_commit(1), TULM_TEST_SHADOW_RAM, TULM_FLASH_TEST_FAILED,
         "First Shadow RAM commit failed!\n"},
        {"the second commit", fail_commit(2), TULM_TEST_SHADOW_RAM, TULM_FLASH_TEST_FAILED,
         "Second Shadow RAM commit failed!\n"},
        {"a firmware error", Stuck(0x10148, 0x40, 0x40), TULM_TEST_NVM_AUTOLOAD,
         TULM_REGISTER_TEST_FAILED, "FWSM register autoload failed! Read: 0x00008040!\n"},
        {"a firmware restart", Stuck(0x15F40, 3, 2), TULM_TEST_NVM_AUTOLOAD,
         TULM_REGISTER_TEST_FAILED, "Expected 1, Read: 0x00000002!\n"},
    };
    EXPECT_EQ(FirstDefectMissed(LorvexBoard(kLorvexV345X), defects), "");
}

TEST(LorvexDefects, RegistersThatReadAllOnesEndEveryTest) {
    LORVEX_DIAGNOSTICS_BENCH bench(kLorvexV345X);
    ShrinkPacketBuffer(bench.Handle);
    for (uint32_t offset = 0; offset < 0x2'0000; offset += 4)
        ModelForceBits(bench.Device, offset, UINT32_MAX, UINT32_MAX);
    for (const uint32_t test : {1, 2, 3, 4, 5, 6, 8, 11, 18, 44, 63, 64, 50, 37, 39}) {
        EXPECT_NE(bench.Run(test), VEK_SUCCESS) << test;
    }
}

// Thousands of commands set up one association, and none ends here.
TEST(LorvexDefects, TheIpSecTestsEndSoonOnAPortWithoutPower) {
    LORVEX_DIAGNOSTICS_BENCH bench(kLorvexV129);
    bench.Handle->Table.GetMaxIpSecSaCount = [](auto) { return 2u; };
    for (uint32_t offset = 0; offset < 0x2'0000; offset += 4)
        ModelForceBits(bench.Device, offset, UINT32_MAX, UINT32_MAX);
    for (const uint32_t test : {TULM_TEST_IPSEC, TULM_TEST_IPSEC_WITH_TSO}) {
        const uint64_t took = MillisecondsOf(
            [&] { EXPECT_EQ(bench.Run(test), TULM_PACKET_VALIDATION_FAILED) << test; });
        EXPECT_LT(took, 60'000u);
    }
}

TEST(LorvexHealth, EachBoardIsAskedInItsOwnWay) {
    const CAUSE healthy = [](auto&) {};
    const CAUSE hot_phy = [](auto& bench) {
        LorvexModelPhy(bench.Device).Registers[MachinePhyPlace(1, 0x9005)] = 8;
    };
    const CAUSE hot_mac = [](auto& bench) {
        ModelForceBits(bench.Device, 0x10148, 1, 1);
        ModelForceBits(bench.Device, 0x8, 1u << 20, 1u << 20);
    };
    const struct {
        uint16_t Device;
        CAUSE Cause;
        VEK_STATUS Fan, Heat;
    } cases[] = {
        {kLorvexV128Copper, healthy, VEK_SUCCESS, VEK_SUCCESS},
        {kLorvexV128Copper, Stuck(0x20, 2, 2), TULM_FAN_FAILED, TULM_FAN_FAILED},
        {kLorvexV129Copper, healthy, VEK_NOT_IMPLEMENTED, VEK_SUCCESS},
        {kLorvexV129Copper, hot_phy, VEK_NOT_IMPLEMENTED, TULM_ADAPTER_OVERHEATED},
        {kLorvexV344, healthy, VEK_NOT_IMPLEMENTED, VEK_SUCCESS},
        {kLorvexV344, hot_mac, VEK_NOT_IMPLEMENTED, TULM_ADAPTER_OVERHEATED},
        {kLorvexV345X, hot_mac, VEK_NOT_IMPLEMENTED, VEK_NOT_IMPLEMENTED},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        LORVEX_DIAGNOSTICS_BENCH bench(c.Device);
        ModelSetRegister(bench.Device, 0x20, 0x200);
        c.Cause(bench);
        EXPECT_EQ(TulmTestFanFailure(bench.Adapter), c.Fan);
        EXPECT_EQ(ModelRegister(bench.Device, 0x20) & 0x200,
                  c.Fan == VEK_NOT_IMPLEMENTED ? 0x200u : 0);
        EXPECT_EQ(TulmCheckOverheat(bench.Adapter), c.Heat);
    }
}

TEST(LorvexHealth, TheMailboxKeepsItsWord) {
    LORVEX_DIAGNOSTICS_BENCH bench(kLorvexV129);
    const auto test = bench.Adapter->Functions.TestIovMailbox;
    EXPECT_EQ(test(bench.Adapter, nullptr, &bench.Stop), VEK_SUCCESS);
    ModelForceBits(bench.Device, 0x13000, 1, 0);
    EXPECT_EQ(test(bench.Adapter, nullptr, &bench.Stop), TULM_PACKET_NOT_RECEIVED);
}

// ---- Registers

TEST(LorvexRegisters, EachGenerationHasItsScript) {
    const struct {
        uint16_t Device;
        size_t Lines;
        uint32_t Broken;
    } cases[] = {
        {kLorvexV128, 872, 0x1FC4},  {kLorvexV129, 860, 0x11010},  {kLorvexV344, 2144, 0xDFC0},
        {kLorvexV345, 2140, 0x7FC4}, {kLorvexV345A, 2140, 0xCC1C},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(LorvexBoard(c.Device));
        LORVEX_DIAGNOSTICS_BENCH bench(c.Device);
        uint32_t failing = 1;
        {
            const TRACE_RECORDER trace(VEK_TRACE_DIAGNOSTICS);
            EXPECT_EQ(TulmTestRegisters(bench.Adapter, &failing, nullptr), VEK_SUCCESS);
            EXPECT_EQ(trace.Count("Adding Line"), c.Lines);
            EXPECT_EQ(failing, 0u);
        }
        ModelForceBits(bench.Device, c.Broken, 0x1000'1000, 0);
        EXPECT_EQ(TulmTestRegisters(bench.Adapter, &failing, nullptr), TULM_REGISTER_TEST_FAILED);
        EXPECT_EQ(failing, c.Broken);
        EXPECT_EQ(ModelRegister(bench.Device, 0x6004), 0u);
        EXPECT_EQ(bench.Adapter->RegisterScript, nullptr);
    }
}

TEST(LorvexRegisters, NeitherALoadedScriptNorHalfOfItsOwnIsRun) {
    LORVEX_DIAGNOSTICS_BENCH bench(kLorvexV344);
    const uint16_t word = LorvexModelNvmWord(bench.Device, 0x30);
    ASSERT_EQ(_TulmAddRegisterScriptLine(bench.Adapter, TULM_SCRIPT_WRITE, TULM_MEMORY_EEPROM, 0x30,
                                         word ^ 1, TULM_WHOLE_VALUE, 1),
              VEK_SUCCESS);
    EXPECT_EQ(bench.Run(TULM_TEST_REGISTERS), VEK_SUCCESS);
    EXPECT_EQ(LorvexModelNvmWord(bench.Device, 0x30), word);

    uint32_t failing;
    MachineFail(MACHINE_ALLOCATION, 100);
    EXPECT_EQ(bench.Adapter->Functions.TestRegisters(bench.Adapter, &failing, &bench.Stop),
              VEK_ALLOCATION_FAILED);
    EXPECT_EQ(bench.Adapter->RegisterScript, nullptr);
}

// ---- NVM

TEST(LorvexNvm, TheWriteTestLeavesTheOldWordOrReportsAFailure) {
    constexpr uint16_t kWord = 0x1234;
    LORVEX_DIAGNOSTICS_BENCH bench(kLorvexV344, "words=256");
    MACHINE_DEVICE* device = bench.Device;
    ASSERT_EQ(VekUpdateEepromChecksum(bench.Handle), VEK_SUCCESS);
    MachineClearLog();
    ASSERT_EQ(_TulmLorvexTestEepromWrite(bench.Adapter), VEK_SUCCESS);
    // After the first read, twice: the write, the checksum's reads, its write, the commit and the
    // reading back. Of the checksum's many reads the first stands for all.
    const uint32_t last = LOG_VIEW().Writes().At({0x10014, 0x10018}).Rows.size() + 2;
    const uint32_t half = (last + 1) / 2;
    const uint32_t steps[] = {0,        1,        2,        3,        half - 2, half - 1, half,
                              half + 1, half + 2, last - 2, last - 1, last,     last + 1};
    const FAILURE_PLAN plan = {
        .Last = std::size(steps) - 1,
        .Switch = [&](uint32_t n) { return LorvexModelFailNvmStep(device, steps[n]); },
    };
    const uint32_t failures = FailEachStep(plan, [&](FAILING_STEP& step) {
        LorvexModelSetNvmWord(device, 0x30, kWord);
        ASSERT_EQ(VekUpdateEepromChecksum(bench.Handle), VEK_SUCCESS);
        const TRACE_RECORDER trace(VEK_TRACE_ERROR);
        MachineClearLog();
        step.Arm();
        const VEK_STATUS status = _TulmLorvexTestEepromWrite(bench.Adapter);
        step.ExpectReported(status == VEK_SUCCESS);
        if (step.Number == 1) {
            EXPECT_TRUE(LoggedWritesTo(0x10018).empty());
        }
        if (trace.Has("PXE word 0x0030 may be corrupted")) return;
        EXPECT_EQ(LorvexModelCommittedWord(device, 0x30), kWord);
        EXPECT_EQ(LorvexModelCommittedWord(device, 0x3F), LorvexModelNvmChecksum(device));
    });
    EXPECT_EQ(failures, std::size(steps) - 2);
}

TEST(LorvexNvm, TheOldWordComesBackAfterOneFailedCommit) {
    LORVEX_DIAGNOSTICS_BENCH bench(kLorvexV344, "words=256");
    const uint16_t before = LorvexModelCommittedWord(bench.Device, 0x30);
    static uint32_t commits;
    static decltype(bench.Handle->Table.UpdateEepromChecksum) commit;
    commits = 0;
    commit = bench.Handle->Table.UpdateEepromChecksum;
    bench.Handle->Table.UpdateEepromChecksum = [](VEK_ADAPTER_HANDLE handle) {
        return ++commits == 2 ? VEK_HARDWARE_FAILURE : commit(handle);
    };
    EXPECT_EQ(_TulmLorvexTestEepromWrite(bench.Adapter), TULM_EEPROM_TEST_FAILED);
    EXPECT_EQ(LorvexModelCommittedWord(bench.Device, 0x30), before);
}

TEST(LorvexNvm, OnlyASoundShadowRamIsWritten) {
    const struct {
        uint16_t Device;
        CAUSE Cause;
        bool Written;
    } cases[] = {
        {kLorvexV344, [](auto&) {}, true},
        {kLorvexV344, FlippedInWord(0x30, 1, false), false},
        {kLorvexV344, FlippedInWord(0, 0x40, true), false},
        {kLorvexV129, [](auto&) {}, false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        LORVEX_DIAGNOSTICS_BENCH bench(c.Device);
        c.Cause(bench);
        const TRACE_RECORDER trace(VEK_TRACE_DIAGNOSTICS);
        (void)bench.Run(TULM_TEST_EEPROM);
        EXPECT_EQ(trace.Has("to test EEPROM writes"), c.Written);
    }
}

TEST(LorvexNvm, ABankThatDoesNotMoveIsOnlyWarnedOf) {
    LORVEX_DIAGNOSTICS_BENCH bench(kLorvexV344);
    ModelForceBits(bench.Device, 0x10148, 0x8000, 0);  // this generation has no firmware to ask
    const TRACE_RECORDER trace(VEK_TRACE_DIAGNOSTICS);
    EXPECT_EQ(bench.Run(TULM_TEST_SHADOW_RAM), VEK_SUCCESS);
    EXPECT_FALSE(trace.Has("warning"));
    ModelForceBits(bench.Device, 0x10010, 1u << 25, 0);
    EXPECT_EQ(bench.Run(TULM_TEST_SHADOW_RAM), VEK_SUCCESS);
    EXPECT_EQ(trace.Count("warning"), 1u);
    EXPECT_TRUE(trace.Has("bank haven't changed for first commit!\n"));
}

// ---- Interrupts

TEST(LorvexInterrupts, AShortTableIsTestedToItsEndAndPutBack) {
    constexpr uint32_t kVectors = 5;
    for (const uint16_t device : {kLorvexV128, kLorvexV129}) {
        for (const bool broken : {false, true}) {
            SCOPED_TRACE(LorvexBoard(device, broken ? "broken" : ""));
            LORVEX_DIAGNOSTICS_BENCH bench(device);
            MachinePokeConfig(bench.Device, 0x72, 2, kVectors - 1);
            for (uint32_t dword = 0; dword < 4 * kVectors; ++dword) {
                ASSERT_EQ(VekWriteAuxiliaryRegister32(bench.Handle, dword, 0x101 + 2 * dword),
                          VEK_SUCCESS);
            }
            ModelSetMessageDefects(bench.Device, {.LostFrom = broken ? kVectors : 0});
            MachineClearLog();
            EXPECT_EQ(bench.Run(TULM_TEST_MSIX_INTERRUPTS),
                      broken ? TULM_INTERRUPT_TEST_FAILED : VEK_SUCCESS);
            for (const uint64_t place : LOG_VIEW().Writes().In(3).Places())
                EXPECT_LT(place, 16 * kVectors);
            for (uint32_t dword = 0; dword < 4 * kVectors; ++dword) {
                uint32_t value = 0;
                ASSERT_EQ(VekReadAuxiliaryRegister32(bench.Handle, dword, &value), VEK_SUCCESS);
                EXPECT_EQ(value, 0x101 + 2 * dword);
            }
            EXPECT_EQ(MachinePeekConfig(bench.Device, 0x72, 2), kVectors - 1);
            EXPECT_EQ(ModelRegister(bench.Device, 0x898) & 0xC000'0010, 0u);
        }
    }
}

// The bench finds a page that is left behind.
TEST(LorvexInterrupts, AMissingCapabilityPassesOneTestAndRefusesTheOther) {
    LORVEX_DIAGNOSTICS_BENCH bench(kLorvexV129);
    MachinePokeConfig(bench.Device, 0x51, 1, 0xA0);  // the list of capabilities skips MSI-X
    EXPECT_EQ(bench.Run(TULM_TEST_MSIX_INTERRUPTS), VEK_FEATURE_NOT_SUPPORTED);
    MachinePokeConfig(bench.Device, 0x41, 1, 0xA0);  // and MSI
    EXPECT_EQ(bench.Run(TULM_TEST_INTERRUPT), VEK_SUCCESS);
    EXPECT_EQ(ModelMessagesDelivered(bench.Device), 0u);
}

// ---- Packet buffers

TEST(LorvexPacketBuffers, EccIsTriedToTheEndOfBothBuffers) {
    LORVEX_DIAGNOSTICS_BENCH bench(kLorvexV344);
    EXPECT_EQ(TulmTestEcc(bench.Adapter, &bench.Stop), VEK_SUCCESS);
    EXPECT_EQ(LorvexModelPacketBufferDword(bench.Device, true, 160 * 256 - 8), 1u);
}

TEST(LorvexPacketBuffers, AShortIsNamedByItsPatternAndDword) {
    LORVEX_DIAGNOSTICS_BENCH bench(kLorvexV129);
    ModelForceBits(bench.Device, 0x361C, 0x100, 0);
    const TRACE_RECORDER trace(VEK_TRACE_ERROR);
    EXPECT_EQ(TulmTestMemoryShorts(bench.Adapter, &bench.Stop), TULM_FIFO_TEST_FAILED);
    EXPECT_TRUE(trace.Has("Expected 0x00000100 but read 0x00000000 from DWORD offset 3 in FIFO\n"));
}

}  // namespace
