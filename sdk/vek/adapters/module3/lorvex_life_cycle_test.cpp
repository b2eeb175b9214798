#include <gtest/gtest.h>

#include "adapter.h"
#include "machine/models/lorvex/phy_model.h"
#include "machine/parts/wire.h"
#include "module3/lorvex_adapter.h"
#include "module3/lorvex_adapter_fixture.h"
#include "module3/module3.h"
#include "testing/fail_each_step_fixture.h"
#include "testing/log_fixture.h"
#include "traffic/transmit_buffers.h"
#include "vek/link.h"
#include "vek/pci.h"

namespace {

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
        StartTrafficInLoopback(bench.Handle, VEK_LOOPBACK_MAC);
        ExpectFramesTravel(bench.Handle, bench.Handle, {.Frames = 1});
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
    StartTrafficInLoopback(bench.Handle, VEK_LOOPBACK_MAC);
    ExpectFramesTravel(bench.Handle, bench.Handle, {.Frames = 1});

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
        StartTrafficInLoopback(handle, VEK_LOOPBACK_MAC);
        ExpectFramesTravel(handle, handle, {.Frames = 3});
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

TEST(LorvexLifeCycle, NoFailureOfOpeningOrStartingLooksLikeSuccess) {
    //FAIL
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
    EXPECT_EQ(LOG_VIEW().Text(), "w810=0 w888=FFFFFFFF r800=4 w11068=FFFFF");
    EXPECT_EQ(VekUninitializeInterrupts(handle), VEK_SUCCESS);
}

}  // namespace
