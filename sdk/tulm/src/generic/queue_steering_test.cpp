// The tests of pools, congestion management and low-power idle, through their entry points.
#include <gtest/gtest.h>

#include "engine/engine_fixture.h"
#include "generic/eee.h"
#include "machine/kit/inspect.h"
#include "machine/models/dovra/phy_model.h"
#include "testing/trace_fixture.h"
#include "tulm/feature_entries.h"
#include "tulm/tests.h"
#include "vek/device.h"
#include "vek/operations.h"
#include "vek/packet_state.h"

namespace {

constexpr VEK_STATUS kInvalid = TULM_PACKET_VALIDATION_FAILED;
constexpr char kK366[] = "dovra device=0x46C0", kK475[] = "dovra device=0x4740";

struct STEERING_TEST {
    const char* Name;
    const char* Family;
    uint32_t Id;
    uint64_t Packets;       // 0: not fixed
    uint32_t Register = 0;  // that breaks the feature when it falls to `Value`
    uint32_t Value = 0;
};

constexpr STEERING_TEST kTests[] = {
    {"Quvix40", "brenq", TULM_TEST_QUVIX, 256},
    {"Quvix10", "lorvex", TULM_TEST_QUVIX, 256, 0x51B0, 0},
    {"Quvix1", kK366, TULM_TEST_QUVIX, 256, 0x5818, 0},
    {"BcnRx10", "lorvex", TULM_TEST_BCN_RX_SHORT, 128, 0x5128, 0x8000'8886},
    {"BcnRx1", kK366, TULM_TEST_BCN_RX_SHORT, 16, 0x5CB0, 0x8400'8886},
    {"BcnTx10", "lorvex", TULM_TEST_BCN_TX, 20, 0x4A90, 0},
    {"BcnTx1", kK366, TULM_TEST_BCN_TX, 20, 0x35A4, 0},
    {"Dce", "lorvex device=0x10C7", TULM_TEST_DCE, 4000, 0x50A0, 0},
    {"Eee", kK475, TULM_TEST_EEE, 0},
};

struct STEERING_BENCH : ENGINE_BENCH {
    explicit STEERING_BENCH(const char* family)
        : ENGINE_BENCH(family, 1, "", kTrafficFlags | VEK_INIT_VSI_LOOPBACK) {
        RequireSuccess(VekStopAdapter(Handle), "stopping");
    }
    VEK_STATUS Run(uint32_t test) {
        return TulmPerformDiagnosticTest(Adapter, nullptr, 0, test, &Stop, nullptr, nullptr);
    }
};

using SteeringTest = testing::TestWithParam<STEERING_TEST>;

TEST_P(SteeringTest, PassesOnAHealthyAdapterAndFailsOnABrokenOne) {
    const STEERING_TEST& test = GetParam();
    STEERING_BENCH bench(test.Family);
    const TRACE_RECORDER trace(VEK_TRACE_ERROR);
    ASSERT_EQ(bench.Run(test.Id), VEK_SUCCESS) << trace.Text();
    if (test.Packets != 0) {
        EXPECT_EQ(uint64_t{bench.Adapter->Statistics.PacketsSent}, test.Packets);
    }
    EXPECT_EQ(bench.Adapter->ThreadQueues, nullptr);
    EXPECT_EQ(int32_t{bench.Stop}, 0);
    for (uint32_t entry = 1; entry < VekGetReceiveAddressCount(bench.Handle); ++entry) {
        uint8_t other[6], taken = 0;
        (void)VekReadReceiveAddress(bench.Handle, entry, other, nullptr, &taken);
        EXPECT_EQ(taken, 0) << entry;
    }

    if (test.Register == 0) return;
    bench.OnProgress([&] { ModelSetRegister(bench.Device, test.Register, test.Value); });
    EXPECT_EQ(bench.Run(test.Id), kInvalid);
}

INSTANTIATE_TEST_SUITE_P(, SteeringTest, testing::ValuesIn(kTests),
                         [](const auto& test) { return test.param.Name; });

TEST(SteeringTests, EndCleanlyWithoutMemoryAndWhenStopped) {
    for (const STEERING_TEST& test : kTests) {
        if (test.Id == TULM_TEST_EEE) continue;  // it allocates nothing, and needs the callback
        SCOPED_TRACE(test.Name);
        STEERING_BENCH bench(test.Family);
        const auto expect_end = [&](VEK_STATUS status) {
            EXPECT_EQ(bench.Run(test.Id), status);
            EXPECT_TRUE(_VekIsAdapterStopped(bench.Handle));
            EXPECT_EQ(bench.Adapter->ThreadQueues, nullptr);
        };
        // The callbacks come in the wait for the link, and the allocations behind it.
        const uint32_t allocations = test.Id == TULM_TEST_QUVIX ? 3 : 2;
        for (uint32_t n = 1; n <= allocations; ++n) {
            bench.OnProgress([n] { MachineFail(MACHINE_ALLOCATION, n); });
            expect_end(VEK_NOT_ENOUGH_SPACE);
        }
        (void)TulmClearAdapterStatistics(bench.Adapter);
        bench.StopWhen([] { return true; });
        expect_end(VEK_SUCCESS);
        EXPECT_EQ(uint64_t{bench.Adapter->Statistics.PacketsSent}, 0u);

        bench.OnProgress([] {});
        expect_end(VEK_SUCCESS);
        EXPECT_EQ(uint64_t{bench.Adapter->Statistics.PacketsSent}, test.Packets);
    }
}

TEST(BcnRxTest, WaitsForALinkWithEachFilterUntilItIsStopped) {
    const struct {
        bool stopped;
        VEK_STATUS status;
        uint32_t filters;
    } cases[] = {{true, VEK_SUCCESS, 1}, {false, VEK_NO_LINK, 8}};
    for (const auto& c : cases) {
        STEERING_BENCH bench(kK366);
        DovraModelSetCopperPartner(bench.Device, {.Present = false});
        bench.StopWhen([&] { return c.stopped; });
        VEK_LINK_SETTINGS no_loopback{};
        const TRACE_RECORDER trace(VEK_TRACE_DIAGNOSTICS);
        EXPECT_EQ(TulmTestBcnRx(bench.Adapter, &no_loopback, TULM_BCN_ALL_FILTERS, &bench.Stop),
                  c.status);
        EXPECT_EQ(trace.Count("BCN Rx Test Info: Test Started.\n"), c.filters);
    }
}

TEST(EeeTest, FailsWhenTheTransmitterNeverIdlesOrAlwaysDoes) {
    constexpr uint32_t kControl = 0xE30, kIdles = 1u << 31;
    ENGINE_BENCH bench(kK475);
    ModelForceBits(bench.Device, kControl, kIdles, 0);
    EXPECT_EQ(TulmTestEee(bench.Adapter, nullptr, &bench.Stop), TULM_LPI_NOT_REACHED);

    ModelForceBits(bench.Device, kControl, kIdles, kIdles);
    bench.Adapter->Progress.Interval = 250;
    VEK_STATUS result = VEK_SUCCESS;
    TULM_EEE_CALLBACK_CONTEXT context{bench.Adapter, &bench.Stop, &result, 29'750, false};
    TulmEeeTestCallback(&context);
    EXPECT_FALSE(context.StoppedByCallback);
    TulmEeeTestCallback(&context);
    EXPECT_TRUE(context.StoppedByCallback);
    EXPECT_EQ(result, TULM_LPI_NOT_REACHED);
}

TEST(EeeTest, SendsNothingWhileTheCallerHasACallback) {
    ENGINE_BENCH bench(kK475);
    bench.OnProgress([] {});
    const auto callback = bench.Adapter->Progress.Callback;
    EXPECT_EQ(TulmTestEee(bench.Adapter, nullptr, &bench.Stop), TULM_CALLBACK_NOT_REGISTERED);
    EXPECT_EQ(bench.Adapter->Progress.Callback, callback);
    EXPECT_EQ(uint64_t{bench.Adapter->Statistics.PacketsSent}, 0u);
}

}  // namespace
