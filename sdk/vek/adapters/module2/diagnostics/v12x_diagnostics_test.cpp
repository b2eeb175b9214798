/*
 * Runs the V12x diagnostics against a software model of the adapter. One test passes the whole
 * list on a healthy adapter, and a table of defects names the status that each single fault must
 * give. The others, each on a bench of its own, look closer at the EEPROM, register, interrupt,
 * loopback and statistics functions. Faults are made by changing EEPROM bytes, forcing register
 * bits, or damaging and dropping frames.
 */
#include <gtest/gtest.h>

#include "families/listed_tests_fixture.h"
#include "machine/models/v12x/v12x_model.h"
#include "module2/diagnostics/v12x_self_tests.h"
#include "testing/log_fixture.h"

namespace {

TEST(V12xDiagnostics, AHealthyAdapterPassesItsWholeList) {
    LISTED_TESTS_BENCH bench("v12x");
    EXPECT_EQ(bench.Listed(), (TEST_IDS{1, 3, 4, 12, 5, 11, 63, 17}));
    EXPECT_EQ(bench.RunWholeList(), "");
    EXPECT_EQ(bench.Counts(), "50000 50000 50000 0");

    // Room for six ids while seven apply, the six fixed ones and the flash test. The count still
    // says seven, which tells the caller how much room to bring.
    TEST_IDS tests(6);
    uint32_t count = 6;
    EXPECT_EQ(bench.Adapter->Functions.GetSupportedTests(bench.Adapter, &count, tests.data()),
              VEK_NOT_ENOUGH_SPACE);
    EXPECT_EQ(count, 7u);
}

TEST(V12xDiagnostics, FindsDefects) {
    using BENCH = LISTED_TESTS_BENCH;
    // Byte 80 belongs to EEPROM word 40, so one flipped bit spoils the sum over all words. Loop
    // index 16 is the last of the 17 register blocks, the one at 0x640. The dead cause 0x200 is
    // bit 9, which is tested on a V120 only.
    const LISTED_DEFECT defects[] = {
        {"a changed EEPROM word", [](BENCH& b) { V12xModelEeprom(b.Device).Bytes[80] ^= 1; },
         TULM_TEST_EEPROM, TULM_ADAPTER_NOT_READY},  // the reset before the test notices it
        {"a stuck bit in the last register",
         [](BENCH& b) { ModelForceBits(b.Device, 0x640, 4, 0); }, TULM_TEST_REGISTERS,
         TULM_REGISTER_TEST_FAILED, "Register Test Failing, Loop index: 16, Register: 00000640\n"},
        {"a dead cause", [](BENCH& b) { ModelForceBits(b.Device, 0x80, 0x200, 0); },
         TULM_TEST_INTERRUPT, TULM_INTERRUPT_TEST_FAILED},
        {"loopback refused", [](BENCH& b) { ModelForceBits(b.Device, 0, 0x20, 0); },
         TULM_TEST_MAC_LOOPBACK, TULM_LOOPBACK_FAILED},
        {"a damaged frame", [](BENCH& b) { MachineCorruptFrame(b.Device, 7, 80); },
         TULM_TEST_MAC_LOOPBACK, TULM_PACKET_VALIDATION_FAILED},
        {"registers that read all ones", [](BENCH& b) { b.MakeRegistersReadAllOnes(0x7000); },
         TULM_TEST_MAC_LOOPBACK, VEK_RESOURCE_UNAVAILABLE},
        {"the same, and no packets", [](BENCH& b) { b.MakeRegistersReadAllOnes(0x7000); },
         TULM_TEST_LINK, TULM_ADAPTER_NOT_READY},
        {"no cable", [](BENCH& b) { V12xModelPlugCable(b.Device, false); }, TULM_TEST_LINK,
         TULM_LINK_TEST_FAILED},
    };
    EXPECT_EQ(FirstDefectMissed("v12x", defects), "");
}

TEST(V12xDiagnostics, TheEepromTestFindsAWrongChecksum) {
    LISTED_TESTS_BENCH bench("v12x");
    // A byte of word 63. The test function is called directly, so no reset comes first to stumble
    // over the wrong sum, as happens with the changed word in the table.
    V12xModelEeprom(bench.Device).Bytes[2 * 0x3F] ^= 1;
    EXPECT_EQ(bench.Adapter->Functions.TestEeprom(bench.Adapter), TULM_EEPROM_TEST_FAILED);
}

TEST(V12xDiagnostics, TheRegisterTestNamesTheFirstRegisterOfTheBlock) {
    LISTED_TESTS_BENCH bench("v12x");
    uint32_t failing = 0;
    EXPECT_EQ(TulmTestRegisters(bench.Adapter, &failing, nullptr), VEK_SUCCESS);
    EXPECT_EQ(failing, 0xFFFF'FFFFu);
    // The last of the 128 registers that start at 0x400, for 0x400 + 4 * 127 = 0x5FC. The test
    // reports the start of the block and not this register.
    ModelForceBits(bench.Device, 0x5FC, 1, 1);
    EXPECT_EQ(TulmTestRegisters(bench.Adapter, &failing, nullptr), TULM_REGISTER_TEST_FAILED);
    EXPECT_EQ(failing, 0x400u);
}

TEST(V12xDiagnostics, InterruptTestsRaiseTheirCausesAndMaskThemAgain) {
    LISTED_TESTS_BENCH bench("v12x");
    MachineClearLog();
    EXPECT_EQ(bench.Run(TULM_TEST_INTERRUPT), VEK_SUCCESS);
    // Bits 0 to 4, 6 and 7 in rising order, then bit 9 because this adapter is a V120. Bit 5 is
    // left out.
    EXPECT_EQ(LoggedWritesTo(0x88), (std::vector<uint32_t>{1, 2, 4, 8, 0x10, 0x40, 0x80, 0x200}));

    EXPECT_TRUE(_TulmV12xTestInterruptPropagation(bench.Handle));
    EXPECT_EQ(ModelRegister(bench.Device, 0x90), 0u);
    MachineFail(MACHINE_WRITE, 2);  // the cause stays masked
    EXPECT_FALSE(_TulmV12xTestInterruptPropagation(bench.Handle));
}

TEST(V12xDiagnostics, ALostFrameEndsTheLoopbackWithoutARestart) {
    LISTED_TESTS_BENCH bench("v12x");
    // The counts stop at this seventh frame of 20, and the loopback bit must be off again although
    // the test failed.
    TULM_TXRX_PARAMETERS parameters = TestPackets(20);
    parameters.UseTulmHardwareStats = true;
    MachineDropFrame(bench.Device, 7);
    EXPECT_EQ(TulmTestMacLoopback(bench.Adapter, &parameters, nullptr, 0, nullptr, nullptr),
              TULM_PACKET_NOT_RECEIVED);
    EXPECT_EQ(bench.Counts(), "7 6 6 0");
    EXPECT_EQ(ModelRegister(bench.Device, 0) & 0x20, 0u);
}

TEST(V12xDiagnostics, SummarisesThreeCounters) {
    LISTED_TESTS_BENCH bench("v12x");
    // Each register holds its own offset as its value, so a summary that mixes up two counters
    // shows.
    for (const uint32_t counter : {0x2008, 0x2068, 0x2080}) {
        ModelSetRegister(bench.Device, counter, counter);
    }
    TULM_IEEE_STATISTICS summary{};
    EXPECT_EQ(TulmGetIeeeStatistics(bench.Adapter, &summary), VEK_SUCCESS);
    EXPECT_EQ(std::tuple(summary.GoodPacketsReceived, summary.CrcErrors, summary.MissedPackets),
              std::tuple(0x2008u, 0x2068u, 0x2080u));

    // The same state as after a failed allocation. `bytes` starts at 1, so the 0 must have been
    // written.
    VekFreeMemory(std::exchange(bench.Adapter->ModuleData, nullptr));
    uint64_t bytes = 1;
    EXPECT_EQ(TulmGetReceivedByteCount(bench.Adapter, &bytes), VEK_SUCCESS);
    EXPECT_EQ(bytes, 0u);
}

}  // namespace
