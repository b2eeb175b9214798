// The tests of receive-side coalescing and of FCoE.
#include <gtest/gtest.h>

#include "adapter.h"
#include "machine/models/lorvex/offload_model.h"
#include "module3/diagnostics/lorvex_diagnostics_fixture.h"
#include "module3/traffic/lorvex_queues.h"
#include "testing/trace_fixture.h"
#include "tulm/feature_entries.h"
#include "tulm/tests.h"

namespace {

using OFFLOAD = LORVEX_MODEL_OFFLOAD;

// The five cases share one bench, and each is followed by a run on the repaired model. A test that
// failed without putting its settings back would show up there or in the next case.
TEST(LorvexOffloadTests, FindEachBrokenOffloadAndRunAgain) {
    const struct {
        OFFLOAD Broken;
        uint32_t Test;
        VEK_STATUS Status;
        // Searched for anywhere in the recorded text, so a beginning is enough: FcCrcExpected[3]=
        // leaves open the value printed after it.
        const char* Trace;
    } cases[] = {
        {OFFLOAD::COALESCING, TULM_TEST_RSC, TULM_NO_COALESCED_PACKETS,
         "RSC Offload: Packet received was not an RSC packet.\n"},
        {OFFLOAD::JOINED_PAYLOAD, TULM_TEST_RSC, TULM_PACKET_VALIDATION_FAILED,
         "RSC Offload: Received RSC packet did not match source packet as expected.\n"},
        {OFFLOAD::FCOE_CRC, TULM_TEST_FCOE, TULM_PACKET_VALIDATION_FAILED,
         "\n_TulmGenericTestFcoeTxRxFeatures: Fcoe Crc does not match.\n"},
        {OFFLOAD::FCOE_CRC_VALUE, TULM_TEST_FCOE, TULM_PACKET_VALIDATION_FAILED,
         "FcCrcExpected[3]="},
        {OFFLOAD::FCOE_REDIRECTION, TULM_TEST_FCOE, TULM_PACKET_NOT_RECEIVED,
         "FCoE Redirector did not forward to correct queue"},
    };
    LORVEX_DIAGNOSTICS_BENCH bench(kLorvexV129);
    for (const auto& c : cases) {
        SCOPED_TRACE(c.Trace);
        LorvexModelBreakOffload(bench.Device, c.Broken);
        // Made once per case, so it holds no text of earlier ones. It outlives the repaired run,
        // whose failure then prints the errors of both runs.
        const TRACE_RECORDER trace(VEK_TRACE_ERROR);
        EXPECT_EQ(bench.Run(c.Test), c.Status);
        EXPECT_NE(trace.Text().find(c.Trace), std::string::npos) << trace.Text();
        LorvexModelBreakOffload(bench.Device, OFFLOAD::NONE);
        EXPECT_EQ(bench.Run(c.Test), VEK_SUCCESS) << trace.Text();
    }
}

TEST(LorvexOffloadTests, AJoinedFrameMustHaveItsLastSegment) {
    LORVEX_DIAGNOSTICS_BENCH bench(kLorvexV129);
    // Frames 1 to 3 carry the first segments, 4 to 6 the second and 7 to 9 the last, so the ninth
    // ends the third flow.
    MachineDropFrame(bench.Device, 9);  // three flows of three segments take turns
    EXPECT_EQ(bench.Run(TULM_TEST_RSC), TULM_PACKET_VALIDATION_FAILED);
}

TEST(LorvexOffloadTests, FcoeIsTestedInEveryModeOfTheController) {
    const struct {
        uint16_t Device;
        const char* Settings;
        // Frames sent in one run. The V344 of revision 1 sends twice as many as the three other
        // boards.
        uint64_t Frames;
    } cases[] = {
        {kLorvexV129, "", 2000},
        {kLorvexV344, "revision=0", 2000},
        {kLorvexV344, "revision=1", 4000},
        {kLorvexV345, "", 2000},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(LorvexBoard(c.Device, c.Settings));
        LORVEX_DIAGNOSTICS_BENCH bench(c.Device, c.Settings);
        const TRACE_RECORDER trace(VEK_TRACE_ERROR);
        EXPECT_EQ(bench.Run(TULM_TEST_FCOE), VEK_SUCCESS) << trace.Text();
        EXPECT_EQ(uint64_t{bench.Adapter->Statistics.PacketsSent}, c.Frames);
        EXPECT_FALSE(VekIsQueueEnabled(bench.Handle, 6, 0));
    }
}

TEST(LorvexOffloadTests, EndCleanlyWithoutMemoryFilterOrLinkAndWhenStopped) {
    LORVEX_DIAGNOSTICS_BENCH bench(kLorvexV129);
    VEK_ADAPTER_FUNCTION_TABLE& table = bench.Handle->Table;
    const VEK_ADAPTER_FUNCTION_TABLE healthy = table;

    // The last steps before each test's own work.
    static void (*before_packets)();
    // The table holds plain function pointers, to which a lambda converts only if it captures
    // nothing. That is why before_packets and stop are static.
    table.SetReceiveUnit = [](VEK_ADAPTER_HANDLE handle, uint8_t enable) {
        const VEK_STATUS status = _VekLorvexSetReceiveUnit(handle, enable);
        // Called after the real function, so that the failing allocation or the stop first meets
        // the code that follows this step.
        before_packets();
        return status;
    };
    table.EnableRxFcoeFiltering = [](VEK_ADAPTER_HANDLE, uint8_t enable) {
        // Switching the filter off belongs to the way out, and must not plant a second fault
        // there.
        if (enable == 1) before_packets();
        return VEK_SUCCESS;
    };
    static TULM_STOP_WORD* stop;
    // Assigned apart from the declaration: a static initialiser runs once per process, and would
    // keep the address of an earlier bench if the test were repeated.
    stop = &bench.Stop;
    const struct {
        void (*Cause)();
        VEK_STATUS Status;
    } cases[] = {
        {[] { MachineFail(MACHINE_ALLOCATION, 1); }, VEK_NOT_ENOUGH_SPACE},
        {[] { *stop = 1; }, VEK_SUCCESS},
    };
    for (const auto& c : cases) {
        before_packets = c.Cause;
        EXPECT_EQ(bench.Run(TULM_TEST_RSC), c.Status);
        EXPECT_EQ(bench.Run(TULM_TEST_FCOE), c.Status);
    }
    // This also takes out the two replacements above, so that the missing filter function is the
    // one cause left.
    table = healthy;
    table.EnableRxFcoeFiltering = nullptr;
    EXPECT_EQ(bench.Run(TULM_TEST_FCOE), VEK_NOT_IMPLEMENTED);
    table = healthy;
    // Five runs have ended by now, each before its first packet.
    EXPECT_EQ(uint64_t{bench.Adapter->Statistics.PacketsSent}, 0u);

    MachineDisconnect(bench.Device);
    VEK_LINK_SETTINGS no_loopback{};
    // With zeroed settings and no link a frame has no way back, which must end as a missing packet
    // and not as success.
    EXPECT_EQ(TulmTestRscOffload(bench.Adapter, &no_loopback, nullptr), TULM_PACKET_NOT_RECEIVED);
    EXPECT_EQ(TulmTestFcoeTxRxFeatures(bench.Adapter, &no_loopback, nullptr),
              TULM_PACKET_NOT_RECEIVED);
    EXPECT_EQ(bench.Run(TULM_TEST_RSC), VEK_SUCCESS);
    EXPECT_EQ(bench.Run(TULM_TEST_FCOE), VEK_SUCCESS);
}

TEST(LorvexOffloadTests, TheFcoeCrcHasATestOfItsOwn) {
    const struct {
        OFFLOAD Broken;
        VEK_STATUS Status;
    } cases[] = {
        {OFFLOAD::NONE, VEK_SUCCESS},
        {OFFLOAD::FCOE_CRC, TULM_PACKET_VALIDATION_FAILED},
        {OFFLOAD::FCOE_CRC_VALUE, TULM_PACKET_VALIDATION_FAILED},
    };
    LORVEX_DIAGNOSTICS_BENCH bench(kLorvexV344);
    // The sound device goes first. It shows that the parameters below pass, and that the later
    // failures come from the planted faults.
    for (const auto& c : cases) {
        LorvexModelBreakOffload(bench.Device, c.Broken);
        TULM_TXRX_PARAMETERS parameters{};
        parameters.PacketSize = 1008;
        parameters.EnableOffloads = VEK_CAPABILITY_FCOE;
        parameters.AcceptBroadcastPackets = true;
        const TRACE_RECORDER trace(VEK_TRACE_ERROR);
        EXPECT_EQ(bench.Adapter->Functions.TestFcoeCrcOffload(bench.Adapter, &parameters, nullptr,
                                                              &bench.Stop),
                  c.Status)
            << trace.Text();
    }
}

}  // namespace
