/*
 * Runs the diagnostics of K20x adapters against a machine model and checks their statuses, their
 * packet counts and the state they leave behind. Each test builds a LISTED_TESTS_BENCH from a
 * settings string, which can pick the revision and the PHY, and may bend the model before it runs
 * a diagnostic. What holds only during a run, such as a loopback setting, is sampled through the
 * StopWhen and OnProgress callbacks. Tests that look at register writes clear the machine's log
 * first, so that the writes of the set-up do not count.
 */
#include <gtest/gtest.h>

#include <algorithm>

#include "families/listed_tests_fixture.h"
#include "machine/models/k20x/k20x_model.h"
#include "module1/diagnostics/k20x_tests.h"
#include "module1/k20x_adapter.h"
#include "testing/log_fixture.h"
#include "testing/trace_fixture.h"
#include "vek/link.h"
#include "vek/operations.h"

namespace {

constexpr uint32_t kPort = 0x08;

// Shared by two tests: with these bits held at zero the listed interrupt test must report its
// failure status and the propagation check must return false.
void BreakInterrupt(LISTED_TESTS_BENCH& bench) { ModelForceBits(bench.Device, 0, 0xFF00, 0); }

TEST(K20xDiagnostics, HealthyAdaptersPassTheirWholeLists) {
    const TEST_IDS tests = {1, 3, 4, 12, 6, 5, 18, 11, 63, 15, 8, 17};
    const TEST_IDS with_cable_test = {1, 3, 4, 12, 6, 5, 18, 11, 63, 15, 8, 13, 17};
    struct {
        const char* Adapter;
        // A reference, so the two lists above must outlive the table.
        const TEST_IDS& Tests;
    } const cases[] = {
        {"k20x revision=7", tests},
        {"k20x revision=9", tests},
        {"k20x revision=12", tests},
        {"k20x revision=16 phy=0x00154210", with_cable_test},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.Adapter);
        LISTED_TESTS_BENCH bench(c.Adapter);
        // The modem test reads this word: FindsDefects writes 0xFFFE, the same word with every bit
        // inverted, and gets TULM_NO_MODEM.
        K20xModelSetWord(bench.Device, 10, 0x0001);
        EXPECT_EQ(bench.Listed(), c.Tests);
        EXPECT_EQ(bench.RunWholeList(), "");
        EXPECT_EQ(bench.Counts(), "10000 10000 10000 0");
        EXPECT_EQ(bench.Run(TULM_TEST_EXTERNAL_LOOPBACK), VEK_SUCCESS);
        VEK_LINK_STATE link{};
        // Asked after the external loopback, which forces the speed of the PHY, so this shows that
        // the port has a 100 Mb/s link again.
        EXPECT_EQ(VekGetLinkState(bench.Handle, &link), VEK_SUCCESS);
        EXPECT_EQ(link.LinkSpeedDuplex, VEK_SPEED_100M);
    }
}

TEST(K20xDiagnostics, AShortListGetsTheFullCount) {
    LISTED_TESTS_BENCH bench("k20x revision=16");
    TEST_IDS tests(5);
    // Goes in as the room in the array and comes out as the length of the whole list, 12. Only 5
    // numbers are written, so a caller must not read as many as the count says.
    uint32_t count = 5;
    EXPECT_EQ(bench.Adapter->Functions.GetSupportedTests(bench.Adapter, &count, tests.data()),
              VEK_SUCCESS);
    EXPECT_EQ(count, 12u);
    EXPECT_EQ(tests, (TEST_IDS{1, 3, 4, 12, 6}));
}

TEST(K20xDiagnostics, OnlyTwoControllersTestTheirCable) {
    // Only the first element names std::pair. It fixes the element type of the braced list, and
    // the others are converted to it.
    for (const auto& [revision, status] :
         {std::pair{"14", VEK_NOT_IMPLEMENTED}, {"15", VEK_SUCCESS}, {"16", VEK_SUCCESS}}) {
        LISTED_TESTS_BENCH bench(std::string("k20x phy=0x00154210 revision=") + revision);
        uint32_t grade = 0;
        EXPECT_EQ(bench.Run(TULM_TEST_TDR), status);
        EXPECT_EQ(TulmGetCableQuality(bench.Adapter, &grade, nullptr), status);
    }
}

TEST(K20xDiagnostics, FindsDefects) {
    using BENCH = LISTED_TESTS_BENCH;
    // Rows that expect VEK_SUCCESS mark the limits of the others. With FailuresLeft at 100 the
    // register test fails and with 99 it passes, so it makes 100 attempts and one good one is
    // enough. Likewise a single lost frame does not fail the external loopback.
    const LISTED_DEFECT defects[] = {
        {"a changed EEPROM word", [](BENCH& b) { K20xModelEeprom(b.Device).Bytes[40] ^= 1; },
         TULM_TEST_EEPROM, TULM_EEPROM_TEST_FAILED},
        {"an EEPROM of unknown size",
         [](BENCH& b) {
             // The error of the size query has to reach the caller as it is, not turned into
             // TULM_EEPROM_TEST_FAILED.
             b.Handle->Table.GetEepromSize = [](VEK_ADAPTER_HANDLE, uint32_t*) {
                 return VEK_NO_EEPROM;
             };
         },
         TULM_TEST_EEPROM, VEK_NO_EEPROM},
        {"no modem", [](BENCH& b) { K20xModelSetWord(b.Device, 10, 0xFFFE); }, TULM_TEST_MODEM,
         TULM_NO_MODEM, "Adapter has no modem"},
        {"a self test that always fails",
         [](BENCH& b) { K20xModelSelfTest(b.Device).FailuresLeft = 100; }, TULM_TEST_REGISTERS,
         TULM_REGISTER_TEST_FAILED},
        {"one that passes at the last attempt",
         [](BENCH& b) { K20xModelSelfTest(b.Device).FailuresLeft = 99; }, TULM_TEST_REGISTERS,
         VEK_SUCCESS},
        {"no ROM signature", [](BENCH& b) { K20xModelSelfTest(b.Device).RomSignature = 0; },
         TULM_TEST_REGISTERS, TULM_REGISTER_TEST_FAILED},
        {"no interrupt", BreakInterrupt, TULM_TEST_INTERRUPT, TULM_INTERRUPT_TEST_FAILED,
         "Interrupt has not been registered by the adapter\n"},
        {"a frame damaged in the MAC", [](BENCH& b) { MachineCorruptFrame(b.Device, 7, 80); },
         TULM_TEST_MAC_LOOPBACK, TULM_PACKET_VALIDATION_FAILED},
        {"a frame damaged in the PHY", [](BENCH& b) { MachineCorruptFrame(b.Device, 7, 80); },
         TULM_TEST_PHY_LOOPBACK, TULM_PACKET_VALIDATION_FAILED},
        {"registers that read all ones", [](BENCH& b) { b.MakeRegistersReadAllOnes(0x20); },
         TULM_TEST_MAC_LOOPBACK, VEK_TIMEOUT},
        {"the same, and no packets", [](BENCH& b) { b.MakeRegistersReadAllOnes(0x20); },
         TULM_TEST_FLASH, TULM_ADAPTER_NOT_READY},
        {"no cable", [](BENCH& b) { K20xModelPlugCable(b.Device, false); }, TULM_TEST_LINK,
         TULM_LINK_TEST_FAILED},
        {"no cable for the plug", [](BENCH& b) { K20xModelPlugCable(b.Device, false); },
         TULM_TEST_EXTERNAL_LOOPBACK, VEK_INVALID_PARAMETER, "",
         "External Loopback Test failed loopback at 10Mbps.\n"},
        {"no plug, and 100 Mb/s only",
         [](BENCH& b) {
             MachineDisconnect(b.Device);
             // With no packets for 10 Mb/s that speed is skipped, so the first failure, and the
             // line printed for it, belongs to 100 Mb/s.
             b.PlugCounts.At10Mbps = 0;
         },
         TULM_TEST_EXTERNAL_LOOPBACK, TULM_PACKET_NOT_RECEIVED, "Extlb returns c86b7014\n",
         "External Loopback Test failed loopback at 100Mbps.\n"},
        {"a frame lost in the first attempt", [](BENCH& b) { MachineDropFrame(b.Device, 7); },
         TULM_TEST_EXTERNAL_LOOPBACK, VEK_SUCCESS},
        {"nothing to run", [](BENCH& b) { b.PlugCounts = {0, 0, 5, 0, 5, 5}; },
         TULM_TEST_EXTERNAL_LOOPBACK, VEK_INVALID_PARAMETER, "Incorrect number of packets"},
        {"a stop", [](BENCH& b) { b.StopWhen([] { return true; }); }, TULM_TEST_EXTERNAL_LOOPBACK,
         TULM_OPERATOR_TERMINATION, "",
         "External Loopback Test cancelled by user during 10Mbps test.\n"},
    };
    EXPECT_EQ(FirstDefectMissed("k20x", defects), "");
}

TEST(K20xDiagnostics, ThePhyDecidesWhereFramesLoop) {
    struct {
        const char* Settings;
        uint32_t Default;
        uint8_t LoopbackPlace;
    } const cases[] = {
        {"", TULM_LOOPBACK_PHY, 3},
        {"phy=0x00154061", TULM_LOOPBACK_MAC, 1},
        {"phy=0x004DD061", TULM_LOOPBACK_MAC, 1},
        {"subvendor=0x0E11 subsystem=0xB0E1", TULM_LOOPBACK_TRANSCEIVER, 3},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.Settings);
        LISTED_TESTS_BENCH bench(std::string("k20x ") + c.Settings);
        EXPECT_EQ(bench.Adapter->DefaultLoopbackMode, c.Default);
        // Without a cable, frames can come back only if they loop inside the adapter or its PHY.
        K20xModelPlugCable(bench.Device, false);
        uint8_t place = 0;
        // The stop condition serves as a probe. It samples the place on each call, while the
        // loopback is in force, and ends the run once a frame has come back; that still counts as
        // success.
        bench.StopWhen([&] {
            // The place is the top two bits of the byte: 0xC0 gives 3 and 0x40 gives 1.
            place = K20xModelSetUp(bench.Device).Configuration[10] >> 6;
            return bench.Adapter->Statistics.PacketsReceived != 0;
        });
        EXPECT_EQ(bench.Run(TULM_TEST_PHY_LOOPBACK), VEK_SUCCESS);
        EXPECT_EQ(place, c.LoopbackPlace);
        // Bit 14 of PHY register 0 is the loopback bit of the MII standard. It must be clear again
        // after the run.
        EXPECT_EQ(K20xModelPhy(bench.Device).Registers[0] & 0x4000, 0);
        EXPECT_FALSE(K20xOf(bench.Handle)->AdapterStarted);
        // The run leaves the adapter stopped, so the configuration is checked only after a new
        // start, which must load one without loopback.
        ASSERT_EQ(VekStartAdapter(bench.Handle), VEK_SUCCESS);
        EXPECT_EQ(K20xModelSetUp(bench.Device).Configuration[10] >> 6, 0);
    }
}

TEST(K20xDiagnostics, APlugIsTestedAtTheForcedSpeed) {
    for (const auto& [counts, control] :
         {std::pair{TULM_EXTERNAL_LOOPBACK_COUNTS{500, 0, 0, 0, 0, 0}, 0x0100},
          {{0, 500, 0, 0, 0, 0}, 0x2100}}) {
        LISTED_TESTS_BENCH bench("k20x phy=0x00154061");
        bench.PlugCounts = counts;
        uint16_t seen = 0;
        // Sampled during the run, because the register may hold something else once the test has
        // put the port back.
        bench.OnProgress([&] { seen = K20xModelPhy(bench.Device).Registers[0]; });
        EXPECT_EQ(bench.Run(TULM_TEST_EXTERNAL_LOOPBACK), VEK_SUCCESS);
        // The mask covers loopback (0x4000), 100 Mb/s (0x2000), negotiation (0x1000) and full
        // duplex (0x0100). 0x2100 thus means 100 Mb/s full duplex with loopback and negotiation
        // off; with negotiation on it would read 0x3100.
        EXPECT_EQ(seen & 0x7100, control);
        EXPECT_EQ(bench.Counts(), "500 500 500 0");
        EXPECT_EQ(K20xModelSetUp(bench.Device).Configuration[19] & 0x40, 0) << "full duplex";
    }
}

TEST(K20xDiagnostics, ALoopbackChangesTheCallersSettingsAndIsCounted) {
    LISTED_TESTS_BENCH bench("k20x");
    TULM_TXRX_PARAMETERS parameters = TestPackets(20);
    parameters.UseTulmHardwareStats = true;
    VEK_LINK_SETTINGS settings{};
    EXPECT_EQ(TulmTestPhyLoopback(bench.Adapter, &parameters, &settings, 0, nullptr, &bench.Stop),
              VEK_SUCCESS);
    // The caller's structure started as zeros, so this value was written by the test, while the
    // loopback mode is back at 0 when it returns.
    EXPECT_EQ(settings.ForcedSpeedDuplex, 0x8000u);
    EXPECT_EQ(settings.LoopbackMode, 0u);
    EXPECT_EQ(bench.Counts(), "20 20 20 0");

    uint64_t sent = 0, received = 0;
    EXPECT_EQ(TulmGetTransmittedByteCount(bench.Adapter, &sent), VEK_SUCCESS);
    EXPECT_EQ(TulmGetReceivedByteCount(bench.Adapter, &received), VEK_SUCCESS);
    // 20 packets of 100 bytes each.
    EXPECT_EQ(sent, 2000u);
    EXPECT_EQ(received, 2000u);
    // Planted in the driver's own counters, to show which of them end up as CrcErrors and
    // MissedPackets.
    K20xOf(bench.Handle)->Statistics[10] = 3;
    K20xOf(bench.Handle)->Statistics[13] = 4;
    TULM_IEEE_STATISTICS summary{};
    // The status reports that the adapter is not started, yet the summary is filled from the
    // counters kept so far.
    EXPECT_EQ(TulmGetIeeeStatistics(bench.Adapter, &summary), VEK_ADAPTER_START_REQUIRED);
    EXPECT_EQ(std::tuple(summary.GoodPacketsReceived, summary.CrcErrors, summary.MissedPackets),
              std::tuple(20u, 3u, 4u));
}

TEST(K20xDiagnostics, APortKeepsItsSpeedAndFlowControlThroughALoopback) {
    const struct {
        const char* What;
        VEK_LINK_SETTINGS Settings;
        bool Reset;
        // In the MII standard 0x2100 is forced 100 Mb/s full duplex and 0x1000 is negotiation.
        // 0x05E1 is 0x01E1 plus 0x0400, the pause bit, which only the flow control case offers.
        uint16_t Control, Advertisement;  // of the PHY
    } cases[] = {
        {"forced", {32, 0, 0, 0, VEK_SPEED_100M, 0, 0, {}}, false, 0x2100, 0x01E1},
        {"no speed", {32, 0, 0, 0, 0, 0, 0, {}}, false, 0x1000, 0x01E1},
        {"flow control", {32, 1, 15, 3, 0xFFFF, 0, 0, {}}, true, 0x1000, 0x05E1},
    };
    for (const auto& c : cases) {
        for (TULM_LOOPBACK_TEST* test : {TulmTestMacLoopback, TulmTestPhyLoopback}) {
            SCOPED_TRACE(c.What);
            LISTED_TESTS_BENCH bench("k20x");
            VEK_LINK_SETTINGS settings = c.Settings;
            EXPECT_EQ(VekResetLink(bench.Handle, &settings, nullptr), VEK_SUCCESS);
            TULM_TXRX_PARAMETERS parameters = TestPackets(20);
            parameters.DontResetAdapter = !c.Reset;
            // No settings are passed, so the port can get its speed and flow control back only
            // from what VekResetLink left in the driver.
            EXPECT_EQ(test(bench.Adapter, &parameters, nullptr, 0, nullptr, nullptr), VEK_SUCCESS);
            uint16_t control = 0, advertisement = 0;
            EXPECT_EQ(VekReadPhyRegister16(bench.Handle, 0, &control), VEK_SUCCESS);
            EXPECT_EQ(VekReadPhyRegister16(bench.Handle, 4, &advertisement), VEK_SUCCESS);
            EXPECT_EQ(std::tuple(control, advertisement), std::tuple(c.Control, c.Advertisement));
        }
    }
}

TEST(K20xDiagnostics, TheSelfTestBeginsWithRevision8) {
    for (const auto& [revision, self_tests] : {std::pair{"7", 0}, {"8", 1}, {"9", 1}}) {
        LISTED_TESTS_BENCH bench(std::string("k20x revision=") + revision);
        MachineClearLog();
        EXPECT_EQ(bench.Run(TULM_TEST_REGISTERS), VEK_SUCCESS);
        // Counts the writes with bit 0 set. Revision 7 passes the register test without one, while
        // 8 and 9 need exactly one.
        EXPECT_EQ(std::ranges::count_if(LoggedWritesTo(kPort), [](uint32_t v) { return v & 1; }),
                  self_tests);
    }
}

TEST(K20xDiagnostics, OnlyThePropagationTestUnmasksItsInterrupt) {
    LISTED_TESTS_BENCH bench("k20x");
    ASSERT_EQ(VekInitializeInterrupts(bench.Handle), VEK_SUCCESS);
    // Passes although no interrupt has occurred: registration is judged without raising one.
    EXPECT_TRUE(_TulmK20xTestInterruptRegistration(bench.Adapter));
    EXPECT_FALSE(VekHasInterruptOccurred(bench.Handle));
    ASSERT_EQ(VekUninitializeInterrupts(bench.Handle), VEK_SUCCESS);

    MachineClearLog();
    EXPECT_TRUE(_TulmK20xTestInterruptPropagation(bench.Adapter));
    // Only the second write has bit 0 clear, which is the one moment without the mask. The two
    // writes after it set the bit again, so the mask is on at the end.
    EXPECT_EQ(LoggedWritesTo(3), (std::vector<uint32_t>{1, 2, 1, 1}));
    BreakInterrupt(bench);
    EXPECT_FALSE(_TulmK20xTestInterruptPropagation(bench.Adapter));
}

TEST(K20xDiagnostics, TellsTheSelectedMedia) {
    LISTED_TESTS_BENCH bench("k20x");
    // 9 is none of the media asked about, so with status 0x10 each answer must be false.
    for (const auto& [status, selected] : {std::pair{0x28u, 1u}, {0x30u, 3u}, {0x10u, 9u}}) {
        // The shift puts the status into the second byte of the register: 0x28 is written as
        // 0x2800.
        ModelSetRegister(bench.Device, 0x1C, status << 8);
        for (const uint32_t media : {1, 2, 3}) {
            EXPECT_EQ(TulmCheckMediaSelect(bench.Adapter, media), media == selected);
        }
    }
}

}  // namespace
