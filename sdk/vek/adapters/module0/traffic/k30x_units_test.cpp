#include "module0/traffic/k30x_units.h"

#include <gtest/gtest.h>

#include "module0/traffic/k30x_offload_switch.h"
#include "module0/traffic/k30x_traffic_fixture.h"
#include "testing/fail_each_step_fixture.h"
#include "testing/log_fixture.h"

namespace {

TEST(K30xUnits, TransmitDefaultsAndTheQueuesSwitchFollowTheController) {
    const struct {
        uint16_t device;
        uint32_t control, gap, arbitration;
    } cases[] = {
        {VEK_DEVICE_K302_F1, 0x3'F0FA, 0x00A0'080A, 0},
        {VEK_DEVICE_K305_F1, 0x3'F0FA, 0x0060'2009, 0},
        {VEK_DEVICE_K363_T1, 0x3'F0FA, 0x0060'2008, 0x402},
        {VEK_DEVICE_QXV9_T1, 0x1003'F0FA, 0x0060'2008, 0x401},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.device);
        K30X_OPEN_BENCH bench(c.device);
        if (c.arbitration != 0) bench.Set(0x3840, 2);
        EXPECT_EQ(_VekK30xSetupTransmitControl(bench.Handle), VEK_SUCCESS);
        EXPECT_EQ(VekSetTransmitUnit(bench.Handle, 1), VEK_SUCCESS);
        EXPECT_EQ(bench.Register(0x400), c.control);
        EXPECT_EQ(bench.Register(0x410), c.gap);
        EXPECT_EQ(bench.Register(0x3840), c.arbitration);
        EXPECT_EQ(VekIsQueueEnabled(bench.Handle, 0, 1), 1);
        EXPECT_EQ(VekIsQueueEnabled(bench.Handle, 1, 1), 0);
    }
}

TEST(K30xUnits, TheReceiveUnitTakesTheAddressesWithIt) {
    K30X_OPEN_BENCH bench(VEK_DEVICE_K330_B1);
    ASSERT_EQ(VekAllocateReceiveResources(bench.Handle, 0, 0), VEK_SUCCESS);
    for (const uint32_t reg : {0x5404, 0x5474, 0x547C}) bench.Set(reg, 0x8000'0001);
    for (const uint32_t reg : {0x100, 0x2814, 0x5800}) bench.Set(reg, 0x903E);
    EXPECT_EQ(VekSetReceiveUnit(bench.Handle, 0), VEK_SUCCESS);
    const REGISTER_WRITES expected = {{0x100, 0x1020}, {0x2814, 0x803E},      {0x5404, 1},
                                      {0x5474, 1},     {0x547C, 0x8000'0001}, {0x5800, 0}};
    for (const auto& [reg, value] : expected) EXPECT_EQ(bench.Register(reg), value) << reg;

    // With pools it is not promiscuous; the board wants time, and its tail once more.
    ASSERT_EQ(VekSetCurrentRxQueue(bench.Handle, 0), VEK_SUCCESS);
    ASSERT_EQ(VekStartAdapter(bench.Handle), VEK_SUCCESS);
    bench.Set(0x100, 0);
    bench.Set(0x5818, 3);
    MachineClearLog();
    EXPECT_GE(MillisecondsOf([&] { (void)VekSetReceiveUnit(bench.Handle, 1); }), 500u);
    EXPECT_EQ(LOG_VIEW().Writes().At({0x100, 0x2818}).Pairs(),
              (REGISTER_WRITES{{0x100, 0x6}, {0x2818, 63}, {0x2818, 63}}));
    EXPECT_EQ(bench.Register(0x5404) >> 31, 1u);
}

TEST(K30xUnits, OnlyLaterControllersSwitchSingleQueuesAndFormats) {
    {
        K30X_LOOP_BENCH bench(K30X_K307);
        EXPECT_EQ(VekDisableRxQueue(bench.Handle, 0), VEK_INVALID_PARAMETER);
        EXPECT_EQ(VekSetTxDescriptorType(bench.Handle, 0), VEK_FEATURE_NOT_SUPPORTED);
        EXPECT_EQ(_VekK30xSetChecksumOffload(bench.Handle, 1), VEK_FEATURE_NOT_SUPPORTED);
    }
    K30X_LOOP_BENCH bench(K30X_K365);
    EXPECT_EQ(VekDisableRxQueue(bench.Handle, 4), VEK_INVALID_PARAMETER);
    EXPECT_EQ(VekDisableRxQueue(bench.Handle, 0), VEK_SUCCESS);
    EXPECT_EQ(VekIsQueueEnabled(bench.Handle, 0, 0), 0);
    ASSERT_EQ(SendTestFrame(bench.Handle, TestFrame(60)), VEK_SUCCESS);
    EXPECT_TRUE(ReceiveTestFrame(bench.Handle).empty());
}

TEST(K30xUnits, TheFifosOfTheK366SplitForQueues0And8) {
    K30X_LOOP_BENCH bench(K30X_K366);
    uint32_t buffers = 0;
    ASSERT_EQ(VekSetFifoSize(bench.Handle, 1, &buffers), VEK_SUCCESS);
    EXPECT_EQ(buffers, 2u);
    EXPECT_EQ(bench.Register(0x3404), 0x0014'0014u);
    EXPECT_EQ(bench.Register(0x2404), 0x0020'0020u);
    EXPECT_EQ(bench.Register(0x5818), 1u);
    EXPECT_EQ(bench.Register(0x18) >> 29 & 1, 1u);
    EXPECT_EQ(bench.Register(0xC20C), 0x8200'0010u);
    EXPECT_TRUE(VekIsQueueEnabled(bench.Handle, 8, 1) && VekIsQueueEnabled(bench.Handle, 8, 0));

    ASSERT_EQ(VekSetFifoSize(bench.Handle, 0, &buffers), VEK_SUCCESS);
    EXPECT_EQ(bench.Rx(8).ring, nullptr);
    ExpectFramesTravel(bench.Handle, bench.Handle, {.Frames = 10});
    FailEachStep({.Event = MACHINE_ALLOCATION, .Stride = 9}, [&](FAILING_STEP& step) {
        step.Arm();
        step.ExpectReported(VekSetFifoSize(bench.Handle, 0, &buffers) == VEK_SUCCESS);
    });
}

TEST(K30xOffloadSwitch, ActsOnWhatChangesAndReportsTheFirstFailure) {
    K30X_OPEN_BENCH bench(K30xDeviceOf(K30X_K366));
    const struct {
        uint32_t enabled, wanted, checks_before, checks;
        VEK_STATUS status = VEK_SUCCESS;
    } cases[] = {
        {0, 0x40'00B0, 0, 0xF00},
        {0x10, 0x15, 0, 0},
        {0x40'00F0, 0x60, 0xF00, 0x400},
        {0x4010, 0x8'C000, 0x100, 0, VEK_FEATURE_NOT_SUPPORTED},  // IPsec beside LinkSec
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.wanted);
        bench.Handle->EnabledOffloads = c.enabled;
        bench.Set(0x5000, c.checks_before);
        EXPECT_EQ(_VekK30xSetChecksumOffload(bench.Handle, c.wanted), c.status);
        EXPECT_EQ(bench.Register(0x5000), c.checks);
    }
    EXPECT_EQ(bench.Register(0x35A4), 3u);  // the step behind the failure has run
    EXPECT_EQ(bench.Register(0xB200), 0x8886'0000u);
    bench.Handle->EnabledOffloads = VEK_CAPABILITY_BCN;
    EXPECT_EQ(VekSetChecksumOffload(bench.Handle, VEK_CAPABILITY_TSO), VEK_SUCCESS);
    EXPECT_EQ(bench.Register(0x35A4), 0u);
    EXPECT_EQ(bench.Register(0x400), 8u);
}

}  // namespace
