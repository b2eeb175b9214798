// The tests of what a port does with received packets: its defects, and the ways in which a test
// can end early.
#include <gtest/gtest.h>

#include <set>

#include "machine/models/lorvex/offload_model.h"
#include "module3/diagnostics/lorvex_diagnostics_fixture.h"
#include "testing/log_fixture.h"
#include "testing/trace_fixture.h"
#include "tulm/tests.h"
#include "vek/operations.h"

namespace {

using OFFLOAD = LORVEX_MODEL_OFFLOAD;

// Captures the choice by value, because the function it returns runs after this call has ended.
// Nothing is broken until that function gets a bench, so the tables below can be built before a
// board exists.
auto Broken(OFFLOAD offload) {
    return [=](LISTED_TESTS_BENCH& bench) { LorvexModelBreakOffload(bench.Device, offload); };
}

constexpr const char* kNotOnClassQueue =
    "Packet was not received on expected queue in DCE arbiter test.\n";

// Each row holds what is wrong, how to break the model, the test to run, and the status and trace
// text expected of it. An empty string from FirstDefectMissed means that no row was missed. An
// offload may appear in several rows because more than one test must notice it: a right CRC found
// wrong has to fail both the transmit and the receive test.
TEST(LorvexClassification, DefectsAreFound) {
    constexpr VEK_STATUS kInvalid = TULM_PACKET_VALIDATION_FAILED;
    const LISTED_DEFECT defects[] = {
        {"no frame", Broken(OFFLOAD::RECEPTION), TULM_TEST_NFS, kInvalid,
         "No packet received in NFS test.\n"},
        {"NFS unrecognised", Broken(OFFLOAD::NFS_RECOGNITION), TULM_TEST_NFS, kInvalid,
         "NFS packet did not set NFS packet type bit correctly.\n"},
        {"all is NFS", Broken(OFFLOAD::NFS_DISTINCTION), TULM_TEST_NFS, kInvalid,
         "Non-NFS packet set NFS packet type bit incorrectly.\n"},
        {"no frame", Broken(OFFLOAD::RECEPTION), TULM_TEST_RX_CHECKSUM_OFFLOAD,
         TULM_PACKET_NOT_RECEIVED, "No packet received in IPV4 checksum test.\n"},
        {"unchecked header", Broken(OFFLOAD::IP_CHECK), TULM_TEST_RX_CHECKSUM_OFFLOAD, kInvalid,
         "IPv4 checksum test failed to set IPCS in RX descriptor.\n"},
        {"SCTP unrecognised", Broken(OFFLOAD::SCTP_RECOGNITION), TULM_TEST_SCTP_TX_CRC, kInvalid,
         "SCTP packet is not recognized.\n"},
        {"right CRC found wrong", Broken(OFFLOAD::SCTP_CRC_VALUE), TULM_TEST_SCTP_TX_CRC, kInvalid,
         "SCTP CRC offload failed.\n"},
        {"right CRC found wrong", Broken(OFFLOAD::SCTP_CRC_VALUE), TULM_TEST_SCTP_RX_CRC, kInvalid,
         "TestPass 0: SCTP CRC error bit not set failed.\n"},
        {"wrong CRC found right", Broken(OFFLOAD::SCTP_CRC_ERRORS), TULM_TEST_SCTP_RX_CRC, kInvalid,
         "TestPass1: SCTP CRC error bit set failed.\n"},
        {"wrong queue", Broken(OFFLOAD::QUEUE_CHOICE), TULM_TEST_DCE, kInvalid, kNotOnClassQueue},
        {"wrong queue", Broken(OFFLOAD::QUEUE_CHOICE), TULM_TEST_RX_QUEUES, kInvalid,
         "Packet erroneously received in queue 0 in MRQ test\n"},
    };
    EXPECT_EQ(FirstDefectMissed(LorvexBoard(kLorvexV129), defects), "");

    // V128 needs its own rows because its function table holds another multiple-queue test, which
    // reports a wrong queue with the text of the DCE arbiter test.
    const LISTED_DEFECT defects_of_v128[] = {
        {"wrong queue", Broken(OFFLOAD::QUEUE_CHOICE), TULM_TEST_DCE, kInvalid, kNotOnClassQueue},
        {"wrong queue", Broken(OFFLOAD::QUEUE_CHOICE), TULM_TEST_RX_QUEUES, kInvalid,
         kNotOnClassQueue},
    };
    EXPECT_EQ(FirstDefectMissed(LorvexBoard(kLorvexV128), defects_of_v128), "");
}

TEST(LorvexClassification, NfsIsToldByInvertedDescriptorsToo) {
    LORVEX_DIAGNOSTICS_BENCH bench(kLorvexV128, "revision=0");
    EXPECT_EQ(bench.Run(TULM_TEST_NFS), VEK_SUCCESS);
}

TEST(LorvexClassification, OffloadsAreTestedBehindEveryTagHeader) {
    LORVEX_DIAGNOSTICS_BENCH bench(kLorvexV129, "revision=2");
    // Made once before the loop, so the text printed with a failure can also hold errors traced by
    // the tests before it.
    const TRACE_RECORDER trace(VEK_TRACE_ERROR);
    for (const uint32_t test : {TULM_TEST_TX_CHECKSUM_OFFLOAD, TULM_TEST_RX_CHECKSUM_OFFLOAD,
                                TULM_TEST_RSS, TULM_TEST_SCTP_TX_CRC, TULM_TEST_SCTP_RX_CRC}) {
        EXPECT_EQ(bench.Run(test), VEK_SUCCESS) << TulmGetTestName(test) << trace.Text();
    }
}

// The redirection table names queue 0 for a flow that arrives on queue 1.
TEST(LorvexClassification, NothingIsSoughtBelowTheFirstQueue) {
    LORVEX_DIAGNOSTICS_BENCH bench(kLorvexV129);
    // Only the top byte of the register is held at zero; the other 24 bits still take what the
    // test writes.
    ModelForceBits(bench.Device, 0x5C2C, 0xFF00'0000, 0);
    const TRACE_RECORDER trace(VEK_TRACE_ERROR);
    EXPECT_EQ(bench.Run(TULM_TEST_RX_QUEUES), TULM_PACKET_VALIDATION_FAILED);
    // One time-out is the proof that the search ended there: looking on a further queue would have
    // meant a second wait.
    EXPECT_EQ(trace.Count("receive timed out"), 1u);
}

TEST(LorvexClassification, TheQueueTestLeavesRssAtWorkThatWasOn) {
    constexpr uint32_t kQueueMode = 0x5818;
    LORVEX_DIAGNOSTICS_BENCH bench(kLorvexV129);
    ASSERT_EQ(VekSetChecksumOffload(bench.Handle, VEK_CAPABILITY_RSS), VEK_SUCCESS);
    // Read after RSS has been switched on. Otherwise the comparison would only show that a test
    // which starts with RSS off leaves it off.
    const uint32_t before = ModelRegister(bench.Device, kQueueMode);
    EXPECT_EQ(bench.Run(TULM_TEST_RX_QUEUES), VEK_SUCCESS);
    EXPECT_EQ(ModelRegister(bench.Device, kQueueMode), before);
}

uint32_t RssQueues(VEK_ADAPTER_HANDLE handle) {
    // The status of the call is dropped, so the zero matters: a port that fills in nothing counts
    // as having no RSS queues, as is expected of V128.
    uint32_t queues = 0, entries = 0;
    (void)VekGetRssHwSpecs(handle, &queues, &entries);
    return queues;
}

// Runs three endings of three tests on two boards, 18 runs in all. One bench serves all nine runs
// of a board, so anything that an early end leaves behind also meets the runs after it.
TEST(LorvexClassification, EveryEarlyEndLeavesOneQueueAndTheNextTestRuns) {
    // Progress is called in the wait for a frame that should arrive on queue 0.
    constexpr struct {
        uint32_t Test, FrameToQueue0;
    } kTests[] = {{TULM_TEST_NFS, 9}, {TULM_TEST_DCE, 9}, {TULM_TEST_RX_QUEUES, 2}};
    // Arrange prepares the fault before the run. The memory fault is armed from the progress
    // callback, so the allocations made before the first wait still succeed and it strikes a test
    // that is under way.
    const struct {
        const char* What;
        void (*Arrange)(LORVEX_DIAGNOSTICS_BENCH& bench, uint32_t frame);
        VEK_STATUS Status;
    } cases[] = {
        {"stopped",
         [](auto& bench, auto frame) {
             MachineDropFrame(bench.Device, frame);
             // With the frame dropped, the test has to wait for it, and the stop request comes
             // during that wait: for NFS once the ninth packet is sent. The number is captured by
             // value because the parameter is gone when Arrange returns.
             bench.StopWhen([&, frame] { return bench.Adapter->Statistics.PacketsSent >= frame; });
         },
         VEK_SUCCESS},
        {"no memory for the buffers",
         [](auto& bench, auto) { bench.OnProgress([] { MachineFail(MACHINE_ALLOCATION, 1); }); },
         VEK_NOT_ENOUGH_SPACE},
        {"no link",
         [](auto& bench, auto) {
             // Without a loopback inside the port the packets depend on the outside connection,
             // which the next line takes away.
             bench.Adapter->DefaultLoopbackMode = TULM_LOOPBACK_NONE;
             MachineDisconnect(bench.Device);
         },
         TULM_PACKET_VALIDATION_FAILED},
    };
    for (const uint16_t device : {kLorvexV128, kLorvexV129}) {
        LORVEX_DIAGNOSTICS_BENCH bench(device);
        const uint32_t loopback = bench.Adapter->DefaultLoopbackMode;
        for (const auto [test, frame] : kTests) {
            for (const auto& c : cases) {
                SCOPED_TRACE(LorvexBoard(device, c.What) + " " + TulmGetTestName(test));
                // Both the stop condition and the limit on sent packets below count from zero for
                // each run.
                ASSERT_EQ(TulmClearAdapterStatistics(bench.Adapter), VEK_SUCCESS);
                c.Arrange(bench, frame);
                EXPECT_EQ(bench.Run(test), c.Status);
                EXPECT_LE(bench.Adapter->Statistics.PacketsSent, frame);
                (void)TulmUnregisterProgressCallback(bench.Adapter);
                // The fault is undone before the checks, whichever case it was, so that the
                // closing QUVIX test meets a healthy port and can fail only by what the ended test
                // left.
                MachineFail(MACHINE_ALLOCATION, 0);
                bench.Adapter->DefaultLoopbackMode = loopback;
                MachineConnect(bench.Device, bench.Device);
                EXPECT_EQ(VekGetCurrentRxQueue(bench.Handle), 0u);
                EXPECT_EQ(VekGetCurrentTxQueue(bench.Handle), 0u);
                EXPECT_EQ(RssQueues(bench.Handle), device == kLorvexV128 ? 0u : 16u);
                EXPECT_EQ(bench.Run(TULM_TEST_QUVIX), VEK_SUCCESS);
            }
        }
    }
}

TEST(LorvexClassification, EachClassLeavesFromItsOwnTransmitQueue) {
    LORVEX_DIAGNOSTICS_BENCH bench(kLorvexV129);
    // Drops the writes made while the port was opened, so that only those of the DCE test are
    // counted.
    MachineClearLog();
    EXPECT_EQ(bench.Run(TULM_TEST_DCE), VEK_SUCCESS);
    std::set<uint32_t> queues;
    for (const auto& [offset, value] : LoggedWrites()) {
        // Takes 128 blocks of 0x40 bytes from 0x6000 and picks the register at 0x18 in each.
        // Offset 0x6818, for example, gives 0x818 / 0x40, which is queue 32.
        const bool is_tail = offset >= 0x6000 && offset < 0x8000 && offset % 0x40 == 0x18;
        // A zero is skipped because it can come from setting up a ring; a tail other than zero
        // shows that descriptors were handed over.
        if (is_tail && value != 0) queues.insert((offset - 0x6000) / 0x40);
    }
    // The eight first queues are unevenly spaced: the steps are 32, 32, 16, 16, 8, 8 and 8, so the
    // early classes own more queues than the late ones.
    EXPECT_EQ(queues, (std::set<uint32_t>{0, 32, 64, 80, 96, 104, 112, 120}));
}

}  // namespace
