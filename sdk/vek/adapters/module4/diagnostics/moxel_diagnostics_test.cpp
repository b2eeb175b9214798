/*
 * Runs the diagnostics of the cluster adapters against a modelled adapter. A bench opens the model
 * from a text such as "moxel phy=4", the test case damages the EEPROM, a frame, the link or a
 * table entry, and the entry point under test must answer with the expected status, trace text or
 * packet counts. The PHY type in the text decides which loopback is on offer, so the lists and
 * defects are tried with both types. The same-packet cases and the lost-frame cases open a new
 * bench for each run, so that one run's damage does not reach the next.
 */
#include <gtest/gtest.h>

#include "families/listed_tests_fixture.h"
#include "machine/kit/inspect.h"
#include "machine/models/moxel/moxel_model.h"
#include "module4/diagnostics/moxel_tests.h"
#include "module4/moxel_adapter.h"
#include "testing/trace_fixture.h"

namespace {

using BENCH = LISTED_TESTS_BENCH;

constexpr uint8_t kBroadcast[] = {0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF};

// Both PHY types are run because the list and the default mode depend on them: phy=4 loops in the
// PHY, phy=1 needs the external loopback. An empty text from RunWholeList means that no listed
// test failed.
TEST(MoxelDiagnostics, HealthyAdaptersPassTheirWholeLists) {
    struct {
        const char* Adapter;
        TEST_IDS Tests;
        uint32_t DefaultMode;
    } const cases[] = {
        {"moxel phy=4", {6, 17, 1, 12, 17}, TULM_LOOPBACK_PHY},
        {"moxel phy=1", {8, 1, 12}, TULM_LOOPBACK_EXTERNAL},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.Adapter);
        BENCH bench(c.Adapter);
        EXPECT_EQ(bench.Listed(), c.Tests);
        EXPECT_EQ(bench.Adapter->DefaultLoopbackMode, c.DefaultMode);
        EXPECT_EQ(bench.RunWholeList(), "");
    }
}

TEST(MoxelDiagnostics, HasNoLoopbackUnlessOpenedForPackets) {
    BENCH bench("moxel");
    // Opening the bench has already chosen a mode. With the field cleared, a 0 at the end shows
    // that the second opening left it alone.
    bench.Adapter->DefaultLoopbackMode = 0;
    // Neither flag is VEK_INIT_TRANSMIT_RECEIVE, which is what both expectations below rest on.
    bench.Reopen(VEK_INIT_SHADOW_RAM | VEK_INIT_PCI_COMMAND);
    EXPECT_EQ(bench.Adapter->Functions.TestPhyLoopback, nullptr);
    EXPECT_EQ(bench.Adapter->DefaultLoopbackMode, 0u);
}

TEST(MoxelDiagnostics, FindsDefects) {
    // A row holds the damage, the test to run, the status it must give and, where it matters, the
    // text. The second row asks for the signature text, because the status alone would not show
    // that the checksum stage had been passed.
    const LISTED_DEFECT with_phy[] = {
        {"a changed setting", [](BENCH& b) { MoxelModelEeprom(b.Device)[2 * 70] ^= 1; },
         TULM_TEST_EEPROM, TULM_EEPROM_TEST_FAILED},
        {"the last section's signature", [](BENCH& b) { MoxelModelEeprom(b.Device)[2 * 195] ^= 1; },
         TULM_TEST_EEPROM, TULM_EEPROM_TEST_FAILED, "EEPROM Signature check failed\n"},
        {"registers that read all ones",
         [](BENCH& b) { b.MakeRegistersReadAllOnes(MOXEL_MODEL_INDIRECT); }, TULM_TEST_EEPROM,
         TULM_EEPROM_TEST_FAILED},
        {"a damaged frame", [](BENCH& b) { MachineCorruptFrame(b.Device, 7, 60); },
         TULM_TEST_PHY_LOOPBACK, TULM_PACKET_VALIDATION_FAILED},
    };
    EXPECT_EQ(FirstDefectMissed("moxel phy=4", with_phy), "");

    // The text says 1000Mbps on a 10 Gb adapter because kNominalMegabits is what the external
    // loopback hands on for its messages.
    const char* const failed = "External Loopback Test failed loopback at 1000Mbps.\n";
    // The first row changes nothing, as phy=1 is itself the reason for the failure. A missing plug
    // and a silent peer leave the same text but differ in status: VEK_NO_LINK against
    // TULM_PACKET_NOT_RECEIVED.
    const LISTED_DEFECT without_phy[] = {
        {"no PHY to loop in", [](BENCH&) {}, TULM_TEST_PHY_LOOPBACK, TULM_LOOPBACK_SETUP_FAILED},
        {"no plug", [](BENCH& b) { MachineDisconnect(b.Device); }, TULM_TEST_EXTERNAL_LOOPBACK,
         VEK_NO_LINK, "External loopback at 10Gig failed. Quitting\n", failed},
        {"a silent peer", [](BENCH& b) { b.ConnectStation([](TEST_FRAME) {}); },
         TULM_TEST_EXTERNAL_LOOPBACK, TULM_PACKET_NOT_RECEIVED, "", failed},
        {"counts for other speeds only", [](BENCH& b) { b.PlugCounts.At1Gbps = 0; },
         TULM_TEST_EXTERNAL_LOOPBACK, VEK_INVALID_PARAMETER, "Incorrect number of packets"},
    };
    EXPECT_EQ(FirstDefectMissed("moxel phy=1", without_phy), "");
}

TEST(MoxelDiagnostics, TheLoopbackGoesOnAfterALostFrameAndEndsWithTheTest) {
    // The very first frame costs an attempt, a later one a restart.
    for (const auto& [lost, restarts] : {std::pair{1u, 0u}, {7u, 1u}}) {
        BENCH bench("moxel");
        TULM_TXRX_PARAMETERS parameters = TestPackets(20);
        parameters.DontResetAdapter = false;
        parameters.ClearStatsCounts = true;
        MachineDropFrame(bench.Device, lost);
        const TRACE_RECORDER trace(VEK_TRACE_DIAGNOSTICS);
        EXPECT_EQ(TulmTestPhyLoopback(bench.Adapter, &parameters, nullptr, 0, nullptr, nullptr),
                  VEK_SUCCESS);
        EXPECT_EQ(trace.Count("_TulmMoxelLoopback resetting and continuing."), restarts);
        // A lower bound, since the run that loses frame 7 can have verified frames before its
        // restart.
        EXPECT_GE(bench.Adapter->Statistics.VerificationSuccess, 20u);
        // A mode that was still set would leave the adapter talking to itself after the test.
        EXPECT_EQ(_VekMoxelInterface(bench.Handle)->LoopbackMode, TULM_LOOPBACK_NONE);
    }
}

// The expected text gives packets sent, received, verified as good and found bad. With 1000
// packets there are 32 whole steps of 31, which is 992, and each loses one frame. The remaining 8
// all come back, so 1000 - 32 = 968 are received.
TEST(MoxelDiagnostics, SendsTheSamePacketFromALoadedRing) {
    struct {
        const char* What;
        uint32_t Packets;
        std::function<void(BENCH&, TULM_TXRX_PARAMETERS&)> Change;
        VEK_STATUS Status;
        const char* Counts;
    } const cases[] = {
        {"less than a ring", 20, [](auto&, auto&) {}, VEK_SUCCESS, "20 20 20 0"},
        // A whole step sends 31 packets, for which there are 30 receive entries.
        {"many rings", 1000, [](auto&, auto&) {}, VEK_SUCCESS, "1000 968 968 0"},
        {"counted by the hardware, not compared", 100,
         [](auto&, auto& p) {
             // Three whole steps make 93 packets and lose one each, and the last 7 all return: 97.
             // Without a comparison the two verification counts stay 0.
             p.VerifyReceiveData = false;
             p.UseTulmHardwareStats = true;
         },
         VEK_SUCCESS, "100 97 0 0"},
        {"a damaged one", 20, [](auto& b, auto&) { MachineCorruptFrame(b.Device, 7, 80, true); },
         TULM_PACKET_VALIDATION_FAILED, "20 7 6 1"},
        {"a damaged one, passed over", 20,
         [](auto& b, auto& p) {
             // Frame 7 still counts as bad, but the other 19 are taken and verified. In the row
             // above, the same damage ends the run at 7 received and 6 good.
             MachineCorruptFrame(b.Device, 7, 80, true);
             p.ContinueAfterVerifyError = true;
         },
         VEK_SUCCESS, "20 20 19 1"},
        {"none comes back", 100, [](auto& b, auto&) { b.ConnectStation([](TEST_FRAME) {}); },
         TULM_PACKET_NOT_RECEIVED, "100 0 0 0"},
        {"no link", 20, [](auto& b, auto&) { MachineDisconnect(b.Device); }, VEK_NO_LINK,
         "0 0 0 0"},
        {"too large to be built", 20, [](auto&, auto& p) { p.PacketSize = 5000; },
         VEK_INVALID_PARAMETER, "0 0 0 0"},
        {"a ring that cannot be loaded", 20,
         [](auto& b, auto&) { b.Handle->Table.LoadPackets = nullptr; }, VEK_NOT_IMPLEMENTED,
         "0 0 0 0"},
        {"a transmit that can never work", 20,
         [](auto& b, auto&) { b.Handle->Table.TransmitPackets = nullptr; }, VEK_NOT_IMPLEMENTED,
         "0 0 0 0"},
        {"random sizes go one by one", 20,
         [](auto& b, auto& p) {
             // Proves that the ring is not loaded on this path, for the missing function would
             // otherwise give VEK_NOT_IMPLEMENTED, as two rows above.
             b.Handle->Table.LoadPackets = nullptr;
             p.GenerateRandomPacketSize = true;
             p.MinRandomPacketSize = 64;
             p.MaxRandomPacketSize = 200;
             p.VerifyReceiveData = false;
         },
         VEK_SUCCESS, "20 20 0 0"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.What);
        BENCH bench("moxel");
        // Comes before the case's change, while the link and the function table are still whole.
        ASSERT_EQ(VekResetAdapter(bench.Handle), VEK_SUCCESS);
        TULM_TXRX_PARAMETERS parameters = TestPackets(c.Packets);
        c.Change(bench, parameters);
        EXPECT_EQ(TulmTestTransmitAndReceive(bench.Adapter, &parameters, nullptr, kBroadcast, 0,
                                             nullptr, &bench.Stop),
                  c.Status);
        EXPECT_EQ(bench.Counts(), c.Counts);
    }
}

// One cleared bit in either register must be enough for a false, although the other register still
// shows its lanes as good.
TEST(MoxelDiagnostics, LanesMustBeInStepAndUp) {
    BENCH bench("moxel phy=1");
    EXPECT_TRUE(_TulmMoxelCheckLaneStatus(bench.Adapter));
    for (const auto& [reg, bit] : {std::pair{0x280Cu, 0x8u}, {0x2800u, 0x0100'0000u}}) {
        ModelForceBits(bench.Device, MOXEL_MODEL_INDIRECT + reg, bit, 0);
        EXPECT_FALSE(_TulmMoxelCheckLaneStatus(bench.Adapter));
        // An empty mask forces nothing, so the next register is judged on its own missing bit and
        // not on this one.
        ModelForceBits(bench.Device, MOXEL_MODEL_INDIRECT + reg, 0, 0);
    }
}

}  // namespace
