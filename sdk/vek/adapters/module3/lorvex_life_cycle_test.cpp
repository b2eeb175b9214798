#include <gtest/gtest.h>

#include "adapter.h"
#include "machine/models/lorvex/phy_model.h"
#include "machine/parts/wire.h"
#include "module3/lorvex_adapter.h"
#include "module3/lorvex_adapter_fixture.h"
#include "module3/module3.h"
#include "module3/traffic/lorvex_traffic_fixture.h"
#include "testing/fail_each_step_fixture.h"
#include "testing/log_fixture.h"
#include "traffic/transmit_buffers.h"
#include "vek/link.h"
#include "vek/pci.h"

namespace {

void ExpectFramesLoop(VEK_ADAPTER_HANDLE handle) {
    StartTrafficInLoopback(handle, VEK_LOOPBACK_MAC);
    LorvexEnableUnits(handle);
    ExpectFramesTravel(handle, handle, {.Frames = 3});
}

// After a release, a frame from the wire must find no ring.
void ExpectCleanRelease(ADAPTER_BENCH& bench) {
    bench.Close();
    MachineInjectFrame(bench.Device, TestFrame(64));
    EXPECT_EQ(bench.Leftovers(), "");
}

TEST(LorvexLifeCycle, EveryPortOpensStartsAndLoopsAFrame) {
    uint32_t ports = 0;
    for (uint32_t id = 0; id <= UINT16_MAX; ++id) {
        PCI_DEVICE header = {};
        header.VendorId = 0x5456;
        header.DeviceId = id;
        const VEK_MAC_TYPE type = _VekLorvexGetMacTypeFromPci(&header);
        if (type == 0 || type == VEK_MAC_LORVEX_VF) continue;
        ++ports;
        SCOPED_TRACE(testing::Message() << std::hex << id);
        ADAPTER_BENCH bench(LorvexLine("0:3:0.0", id));
        ASSERT_EQ(bench.Open(kTrafficFlags | VEK_INIT_FLASH), VEK_SUCCESS);
        ASSERT_EQ(VekResetAdapter(bench.Handle), VEK_SUCCESS);
        ExpectFramesLoop(bench.Handle);
        ExpectCleanRelease(bench);
        EXPECT_EQ(LorvexModelHeldLocks(bench.Device), 0u);
    }
    EXPECT_EQ(ports, 62u);
}

TEST(LorvexLifeCycle, AFailedHardwareStartIsReportedAndCanBeRepeated) {
    LORVEX_OPEN_BENCH bench(kLorvexV344);
    lorvex_hw* hw = _VekLorvexHw(bench.Handle);
    static decltype(hw->mac.ops.start_hw) start;
    start = hw->mac.ops.start_hw;
    hw->mac.ops.start_hw = [](lorvex_hw* started) {
        EXPECT_EQ(start(started), LORVEX_SUCCESS);
        return LORVEX_FAIL_CONFIG;
    };
    EXPECT_EQ(VekStartAdapter(bench.Handle), VEK_HARDWARE_FAILURE);
    EXPECT_EQ(VekStartAdapter(bench.Handle), VEK_HARDWARE_FAILURE);
    hw->mac.ops.start_hw = start;
    ExpectFramesLoop(bench.Handle);

    MachineClearLog();
    EXPECT_EQ(VekStartAdapter(bench.Handle), VEK_SUCCESS);
    EXPECT_EQ(LOG_VIEW().Text(), "");
}

TEST(LorvexLifeCycle, AResetGivesBuffersBackAndRestoresTheDefaults) {
    for (const uint16_t device : {kLorvexV128, kLorvexV129, kLorvexV345X}) {
        SCOPED_TRACE(device);
        LORVEX_OPEN_BENCH bench(device);
        const VEK_ADAPTER_HANDLE handle = bench.Handle;
        StartTrafficInLoopback(handle, VEK_LOOPBACK_MAC);
        const uint32_t buffers = _VekCountFreeTransmitBuffers(handle);
        ASSERT_EQ(SendTestFrame(handle, TestFrame(60)), VEK_SUCCESS);
        uint32_t classes = 0;
        ASSERT_EQ(VekSetFifoSize(handle, 1, &classes), VEK_SUCCESS);

        MachineClearLog();
        ASSERT_EQ(VekResetAdapter(handle), VEK_SUCCESS);
        EXPECT_EQ(LoggedWrites().front() == std::pair(0u, 8u), device != kLorvexV345X);
        EXPECT_EQ(_VekCountFreeTransmitBuffers(handle), buffers);
        EXPECT_EQ(VekGetEnabledOffloads(handle), 0x50u);
        EXPECT_EQ(VekGetCurrentTxQueue(handle) + VekGetCurrentRxQueue(handle), 0u);
        EXPECT_EQ(ModelRegister(bench.Device, 0x3C04), 0u);
        EXPECT_EQ(ModelRegister(bench.Device, 0x18) >> 28 & 1, 1u);
        EXPECT_EQ(handle->LinkSettings.LoopbackMode, VEK_LOOPBACK_NONE);
        ExpectFramesLoop(handle);
    }
}

TEST(LorvexLifeCycle, RingsThatAResetBuiltForAReaderAreStoppedBeforeTheyGo) {
    LORVEX_OPEN_BENCH bench(kLorvexV129, VEK_INIT_PCI_COMMAND);
    ASSERT_EQ(VekResetAdapter(bench.Handle), VEK_SUCCESS);
    ASSERT_EQ(VekSetPromiscuousMode(bench.Handle, 3), VEK_SUCCESS);
    ASSERT_EQ(VekSetReceiveUnit(bench.Handle, 1), VEK_SUCCESS);
    ExpectCleanRelease(bench);
    EXPECT_EQ(ModelRegister(bench.Device, 0x3000) & 1, 0u);
}

// Of the n-th request in the log. Reading configuration space makes some.
bool IsRequestToUnmap(uint32_t n) {
    const std::vector<uint64_t> requests = LOG_VIEW().Only(MACHINE_REQUEST).Places();
    return n <= requests.size() && (requests[n - 1] == 26 || requests[n - 1] == 58);
}

// An opening passes over the lack of ring records; such a port has no resources.
void ExpectTrafficUnlessWithoutRecords(VEK_ADAPTER_HANDLE handle) {
    const VEK_LORVEX_ADAPTER_INTERFACE* area = _VekLorvexInterface(handle);
    if (area->TxRings != nullptr && area->RxRings != nullptr) return ExpectFramesLoop(handle);
    (void)VekResetAdapter(handle);
    uint32_t count = 0;
    EXPECT_NE(area->TxRings == nullptr ? VekGetTransmitDescriptorCount(handle, &count)
                                       : VekGetReceiveDescriptorCount(handle, &count),
              VEK_SUCCESS);
}

TEST(LorvexLifeCycle, AnOpeningThatMeetsAFailureLeavesNothingBehind) {
    for (const uint16_t device : {kLorvexV128, kLorvexV129, kLorvexV344, kLorvexV345A}) {
        for (const MACHINE_EVENT event : {MACHINE_ALLOCATION, MACHINE_REQUEST, MACHINE_READ}) {
            SCOPED_TRACE(LorvexLine("", device) + std::to_string(event));
            FailEachStep({.Event = event, .Stride = 211, .StrideFrom = 20},
                         [&](FAILING_STEP& step) {
                             ADAPTER_BENCH bench(LorvexLine("0:3:0.0", device));
                             MachineClearLog();
                             step.Arm();
                             const VEK_STATUS opened = bench.Open(kTrafficFlags);
                             const bool met = step.Disarm();
                             ASSERT_TRUE(met || opened == VEK_SUCCESS);
                             bench.ExpectLeftovers =
                                 event == MACHINE_REQUEST && IsRequestToUnmap(step.Number);
                             if (bench.ExpectLeftovers) return;
                             if (event == MACHINE_ALLOCATION && opened == VEK_SUCCESS) {
                                 ExpectTrafficUnlessWithoutRecords(bench.Handle);
                             }
                             ExpectCleanRelease(bench);
                         });
        }
    }
}

TEST(LorvexLifeCycle, AStartWithoutMemorySaysSoAndTheNextOneWorks) {
    for (const bool again : {false, true}) {
        const FAILURE_PLAN plan = {.Event = MACHINE_ALLOCATION, .Stride = 37, .StrideFrom = 12};
        FailEachStep(plan, [&](FAILING_STEP& step) {
            LORVEX_OPEN_BENCH bench(kLorvexV128);
            step.Arm();
            step.ExpectReported(VekStartAdapter(bench.Handle) == VEK_SUCCESS);
            if (again) {
                ExpectFramesLoop(bench.Handle);
            }
            ExpectCleanRelease(bench);
        });
    }
}

TEST(LorvexLifeCycle, ThePhyIsResetWhereThereIsOne) {
    LORVEX_OPEN_BENCH bench(kLorvexV345X);
    ASSERT_EQ(VekWritePhyRegister16Ex(bench.Handle, 7, 0x20, 0), VEK_SUCCESS);
    lorvex_hw* hw = _VekLorvexHw(bench.Handle);
    EXPECT_EQ(VekResetPhy(bench.Handle), VEK_SUCCESS);
    EXPECT_EQ(LorvexModelPhy(bench.Device).Registers[MachinePhyPlace(7, 0x20)], 0x1000);
    EXPECT_FALSE(hw->phy.reset_despite_overtemp);
    LorvexModelPhy(bench.Device).Forced[MachinePhyPlace(4, 0)] = {0x8000, 0x8000};
    EXPECT_EQ(VekResetPhy(bench.Handle), VEK_ADAPTER_RESET_FAILED);
    LorvexModelPhy(bench.Device).Forced.clear();
    hw->phy.ops.reset_phy = nullptr;
    EXPECT_EQ(VekResetPhy(bench.Handle), VEK_NOT_IMPLEMENTED);
}

TEST(LorvexLifeCycle, OnlyUnmaskedCausesInterrupt) {
    LORVEX_OPEN_BENCH bench;
    const VEK_ADAPTER_HANDLE handle = bench.Handle;
    ASSERT_EQ(VekInitializeInterrupts(handle), VEK_SUCCESS);
    for (const uint8_t enable : {1, 2}) {
        ASSERT_EQ(VekSetInterrupts(handle, enable), VEK_SUCCESS);
        EXPECT_EQ(ModelRegister(bench.Device, 0x800), 0u);
        ASSERT_EQ(VekWriteMacRegister32(handle, 0x808, 4), VEK_SUCCESS);
        EXPECT_EQ(VekHasInterruptOccurred(handle), enable == 1);
    }
    MachineClearLog();
    ASSERT_EQ(VekSetInterrupts(handle, 0), VEK_SUCCESS);
    EXPECT_EQ(LOG_VIEW().At({0x800, 0x810, 0x888, 0x11068}).Text(),
              "w810=0 w888=FFFFFFFF r800=4 w11068=FFFFF");
    EXPECT_EQ(VekUninitializeInterrupts(handle), VEK_SUCCESS);
}

}  // namespace
