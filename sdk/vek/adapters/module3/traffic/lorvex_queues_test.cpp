#include "module3/traffic/lorvex_queues.h"

#include <gtest/gtest.h>

#include "adapter.h"
#include "module3/lorvex_adapter.h"
#include "module3/traffic/lorvex_fifo_modes.h"
#include "module3/traffic/lorvex_ring_access.h"
#include "module3/traffic/lorvex_traffic_fixture.h"
#include "testing/log_fixture.h"
#include "testing/trace_fixture.h"

namespace {

TEST(LorvexQueues, AReceiveRingIsProgrammedInThisOrder) {
    const LORVEX_OPEN_BENCH bench;
    ASSERT_EQ(VekSetRxDescriptorType(bench.Handle, 1), VEK_SUCCESS);
    ModelSetRegister(bench.Device, 0xD194, 0x1400'7FFF);
    MachineClearLog();
    ASSERT_EQ(VekSetCurrentRxQueue(bench.Handle, 70), VEK_SUCCESS);
    const lorvex_queue_ring ring = LorvexRxRecord(bench.Handle, 70);
    const REGISTER_WRITES expected = {
        {0xD1A8, 0x0200'0000},
        {0x5080, 0x702},
        {0xD194, 0x1200'40D0},
        {0xF118, 0x1900'0000},
        {0xD180, _VekLorvexLow(ring.ring_physical)},
        {0xD184, _VekLorvexHigh(ring.ring_physical)},
        {0xD188, 128},
        {0xD190, 0},
        {0xD198, 7},
    };
    EXPECT_EQ(LoggedWrites(), expected);

    MachineClearLog();
    ASSERT_EQ(VekSetCurrentRxQueue(bench.Handle, 70), VEK_SUCCESS);
    EXPECT_TRUE(LoggedWrites().empty());
    ASSERT_EQ(VekSetCurrentRxQueue(bench.Handle, 5), VEK_SUCCESS);
    EXPECT_EQ(VekSetRxDescriptorType(bench.Handle, 2), VEK_INVALID_PARAMETER);
    EXPECT_EQ(VekGetRxDescriptorType(bench.Handle), 1u);
    ASSERT_EQ(VekSetRxDescriptorType(bench.Handle, 0), VEK_SUCCESS);
    EXPECT_EQ(LoggedWritesTo(0x2114), (std::vector<uint32_t>{0x0200'0010, 0x10}));
    EXPECT_EQ(VekSetCurrentRxQueue(bench.Handle, 128), VEK_INVALID_HANDLE);
    EXPECT_EQ(VekDisableRxQueue(bench.Handle, 128), VEK_INVALID_PARAMETER);
    EXPECT_EQ(VekDisableRxQueue(bench.Handle, 70), VEK_SUCCESS);
    EXPECT_FALSE(VekIsQueueEnabled(bench.Handle, 70, 0));
    EXPECT_TRUE(VekIsQueueEnabled(bench.Handle, 5, 0));
}

TEST(LorvexQueues, EachSelectedTransmitQueueIsProgrammedOnce) {
    const LORVEX_OPEN_BENCH bench;
    EXPECT_EQ(VekSetResourceCalculationMethod(bench.Handle, 4, 0), VEK_INVALID_PARAMETER);
    EXPECT_EQ(VekSetResourceCalculationMethod(bench.Handle, 3, 1), VEK_INVALID_PARAMETER);
    for (const auto& [queue, method] : {std::pair{3u, 2u}, {2u, 4u}}) {
        ASSERT_EQ(VekSetResourceCalculationMethod(bench.Handle, method, 1), VEK_SUCCESS);
        MachineClearLog();
        ASSERT_EQ(VekSetCurrentTxQueue(bench.Handle, queue), VEK_SUCCESS);
        ASSERT_EQ(VekSetCurrentTxQueue(bench.Handle, queue), VEK_SUCCESS);
        const lorvex_queue_ring ring = LorvexTxRecord(bench.Handle, queue);
        const uint32_t at = 0x6000 + 0x40 * queue;
        REGISTER_WRITES expected = {{at, _VekLorvexLow(ring.ring_physical)},
                                    {at + 4, _VekLorvexHigh(ring.ring_physical)},
                                    {at + 8, 128},
                                    {at + 0x10, 0},
                                    {at + 0x18, 0}};
        if (method == 4) {
            expected.emplace_back(0x60B8, _VekLorvexLow(ring.transmit.head_writeback_physical) | 1);
            expected.emplace_back(0x60BC, _VekLorvexHigh(ring.transmit.head_writeback_physical));
        }
        expected.emplace_back(at + 0x28, 0x0200'0000);
        EXPECT_EQ(LoggedWrites(), expected);
    }
    EXPECT_EQ(VekSetCurrentTxQueue(bench.Handle, 128), VEK_INVALID_PARAMETER);
    EXPECT_EQ(VekGetCurrentTxQueue(bench.Handle), 2u);

    MachineClearLog();
    ASSERT_EQ(VekSetTransmitUnit(bench.Handle, 1), VEK_SUCCESS);
    ASSERT_EQ(VekSetTransmitUnit(bench.Handle, 0), VEK_SUCCESS);
    EXPECT_EQ(LoggedWrites(),
              (REGISTER_WRITES{{0x4A80, 1}, {0x60A8, 0}, {0x60E8, 0}, {0x4A80, 0}}));
}

TEST(LorvexQueues, AReceiveQueueIsProgrammedAgainAfterAResetOrAStop) {
    const LORVEX_OPEN_BENCH bench;
    ASSERT_EQ(VekSetCurrentRxQueue(bench.Handle, 9), VEK_SUCCESS);
    ASSERT_EQ(VekResetAdapter(bench.Handle), VEK_SUCCESS);
    EXPECT_EQ(ModelRegister(bench.Device, 0x4268) >> 16, 16'388u);
    EXPECT_EQ(ModelRegister(bench.Device, 0x1248), 0u);
    ASSERT_EQ(VekSetCurrentRxQueue(bench.Handle, 9), VEK_SUCCESS);
    EXPECT_EQ(ModelRegister(bench.Device, 0x1248), 128u);
    EXPECT_TRUE(VekIsQueueEnabled(bench.Handle, 9, 0));

    ASSERT_EQ(VekStopAdapter(bench.Handle), VEK_SUCCESS);
    ASSERT_EQ(VekStartAdapter(bench.Handle), VEK_SUCCESS);
    ASSERT_EQ(VekSetCurrentRxQueue(bench.Handle, 9), VEK_SUCCESS);
    EXPECT_TRUE(VekIsQueueEnabled(bench.Handle, 9, 0));
}

TEST(LorvexQueues, TrafficGoesOnAfterUnitsAndAdapterWereSwitchedOffAndOn) {
    const LORVEX_LOOPBACK_BENCH bench({.Method = 4});
    VEK_ADAPTER_HANDLE handle = bench.Handle;
    ExpectFramesTravel(handle, handle, {.Frames = 63});  // the head is on the last descriptor
    ASSERT_EQ(VekSetReceiveUnit(handle, 0), VEK_SUCCESS);
    ASSERT_EQ(SendTestFrame(handle, TestFrame(60)), VEK_SUCCESS);
    ASSERT_EQ(VekSetReceiveUnit(handle, 1), VEK_SUCCESS);
    ExpectFramesTravel(handle, handle, {.Frames = 70});

    ASSERT_EQ(VekStopAdapter(handle), VEK_SUCCESS);
    ASSERT_EQ(VekStartAdapter(handle), VEK_SUCCESS);
    EXPECT_EQ(_VekCountFreeTransmitBuffers(handle), 128u);
    uint32_t count = 0;
    ASSERT_EQ(VekGetTransmitResourceCount(handle, &count), VEK_SUCCESS);
    EXPECT_EQ(count, 31u);
    ASSERT_EQ(SendTestFrame(handle, TestFrame(60)), VEK_SUCCESS);
    ASSERT_EQ(VekSetReceiveUnit(handle, 1), VEK_SUCCESS);
    EXPECT_TRUE(ReceiveTestFrame(handle).empty());
    ASSERT_EQ(VekSetTransmitUnit(handle, 1), VEK_SUCCESS);
    EXPECT_EQ(ReceiveTestFrame(handle), TestFrame(60));

    ASSERT_EQ(VekStopAdapter(handle), VEK_SUCCESS);
    LorvexEnableUnits(handle);  // without a start
    ExpectFramesTravel(handle, handle, {.Frames = 70});
}

TEST(LorvexQueues, WithTrafficClassesASelectionResetsTheArbiters) {
    for (const auto& [device, arbiter] :
         {std::pair{kLorvexV128, 0x7F40u}, {kLorvexV129, 0x4900u}}) {
        const LORVEX_LOOPBACK_BENCH bench({.Device = device});
        ModelSetRegister(bench.Device, arbiter, 3);
        ModelSetRegister(bench.Device, 0xCD00, 0x21);
        MachineClearLog();
        ASSERT_EQ(VekSetCurrentTxQueue(bench.Handle, 0), VEK_SUCCESS);
        EXPECT_TRUE(LoggedWrites().empty());
        bench.Handle->EnabledOffloads = VEK_CAPABILITY_TRAFFIC_CLASSES;
        ASSERT_EQ(VekSetCurrentTxQueue(bench.Handle, 0), VEK_SUCCESS);
        EXPECT_EQ(LoggedWrites(), (REGISTER_WRITES{{arbiter, 2}}));
        _VekLorvexInterface(bench.Handle)->TxFifoMode = LORVEX_FIFO_EIGHT_BUFFERS;
        EXPECT_EQ(VekSetCurrentTxQueue(bench.Handle, 999), VEK_INVALID_PARAMETER);
        EXPECT_EQ(LoggedWrites(), (REGISTER_WRITES{{arbiter, 2}, {0xCD00, 1}}));
    }
}

TEST(LorvexFifoModes, DivideThePacketBufferAndWriteOnlyWhatDiffers) {
    const LORVEX_OPEN_BENCH bench;
    const TRACE_RECORDER trace(VEK_TRACE_TRANSMIT);
    const auto sizes = [&](uint32_t first) {
        std::vector<uint32_t> values;
        for (uint32_t i = 0; i < 8; ++i)
            values.push_back(ModelRegister(bench.Device, first + 4 * i));
        return values;
    };
    ASSERT_EQ(_VekLorvexSetTxFifoSize(bench.Handle, 1), VEK_SUCCESS);
    EXPECT_EQ(sizes(0xCC00), std::vector<uint32_t>(8, 0x5000));
    EXPECT_TRUE(trace.Has("Setting TX FIFO size to 8 buffers of 20K\n"));
    ASSERT_EQ(_VekLorvexSetTxFifoSize(bench.Handle, 0), VEK_SUCCESS);
    EXPECT_EQ(sizes(0xCC00), (std::vector<uint32_t>{0x28000, 0, 0, 0, 0, 0, 0, 0}));

    MachineClearLog();
    ASSERT_EQ(_VekLorvexSetRxFifoSize(bench.Handle, 2), VEK_SUCCESS);
    ASSERT_EQ(_VekLorvexSetRxFifoSize(bench.Handle, 2), VEK_SUCCESS);
    EXPECT_EQ(_VekLorvexSetRxFifoSize(bench.Handle, 3), VEK_INVALID_PARAMETER);
    EXPECT_EQ(LoggedWrites(),
              (REGISTER_WRITES{
                  {0x3C00, 0x20000}, {0x3C04, 0x20000}, {0x3C08, 0x20000}, {0x3C0C, 0x20000}}));
    uint32_t mode = 9;
    ASSERT_EQ(_VekLorvexGetRxFifoMode(bench.Handle, &mode), VEK_SUCCESS);
    EXPECT_EQ(mode, 2u);
}

}  // namespace
