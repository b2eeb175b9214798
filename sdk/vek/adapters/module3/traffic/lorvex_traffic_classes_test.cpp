#include <gtest/gtest.h>

#include "adapter.h"
#include "module3/lorvex_adapter.h"
#include "module3/lorvex_adapter_fixture.h"
#include "module3/traffic/lorvex_queue_ring.h"
#include "module3/traffic/lorvex_traffic_fixture.h"
#include "testing/log_fixture.h"
#include "vek/link.h"

namespace {

using QUEUES = std::vector<uint32_t>;

QUEUES EnabledQueues(VEK_ADAPTER_HANDLE handle, uint8_t transmit) {
    QUEUES queues;
    const uint32_t count = transmit ? VekGetTxQueueCount(handle) : VekGetRxQueueCount(handle);
    for (uint32_t queue = 0; queue < count; ++queue) {
        if (VekIsQueueEnabled(handle, queue, transmit)) queues.push_back(queue);
    }
    return queues;
}

TEST(LorvexTrafficClasses, EachGetsItsQueuesAndTrafficGoesOnWithoutThem) {
    const struct {
        uint16_t device;
        QUEUES transmit, receive;
        REGISTER_WRITES on, off;
    } cases[] = {
        {kLorvexV128,
         {0, 4, 8, 12, 16, 20, 24, 28},
         {0, 8, 16, 24, 32, 40, 48, 56},
         {{0x3C1C, 0x1'0000}, {0x3D00, 0}, {0x50A0, 0x8000'0000}},
         {{0x3C1C, 0}, {0x3D00, 0x40}, {0x50A0, 0}}},
        {kLorvexV129,
         {0, 32, 64, 80, 96, 104, 112, 120},
         {0, 16, 32, 48, 64, 80, 96, 112},
         {{0xCC1C, 0x5000}, {0x5818, 2}, {0x8120, 0xD}, {0x3020, 0xFAC688}, {0xC800, 0xFAC688}},
         {{0xCC1C, 0}, {0x2430, 0x40}, {0x5818, 0}, {0x8120, 0}, {0x3020, 0}, {0xC800, 0}}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.device);
        LORVEX_OPEN_BENCH bench(c.device);
        StartTrafficInLoopback(bench.Handle, VEK_LOOPBACK_MAC);
        uint32_t classes = 0;
        MachineFail(MACHINE_ALLOCATION, 1);
        EXPECT_EQ(VekSetFifoSize(bench.Handle, 1, &classes), VEK_ALLOCATION_FAILED);
        ASSERT_EQ(VekSetFifoSize(bench.Handle, 1, &classes), VEK_SUCCESS);
        EXPECT_EQ(classes, 8u);
        EXPECT_EQ(EnabledQueues(bench.Handle, 1), c.transmit);
        EXPECT_EQ(EnabledQueues(bench.Handle, 0), c.receive);
        for (const auto& [reg, value] : c.on) EXPECT_EQ(ModelRegister(bench.Device, reg), value);

        ASSERT_EQ(VekSetFifoSize(bench.Handle, 0, &classes), VEK_SUCCESS);
        for (const auto& [reg, value] : c.off) EXPECT_EQ(ModelRegister(bench.Device, reg), value);
        LorvexEnableUnits(bench.Handle);
        ExpectFramesTravel(bench.Handle, bench.Handle, {.Frames = 3});
    }
}

TEST(LorvexQueueRate, GoesToTheQueuesRegisterAndIsTripledOnTheValidationBoard) {
    const struct {
        uint16_t device;
        uint32_t queue, rate, reg, value;
    } cases[] = {
        {kLorvexV344, 23, 0x2FFF, 0x87C, 0x1'0FF8},
        {kLorvexV344, 24, 1, 0x12300, 8},
        {0xF304, 0, 100, 0x820, 300 << 3},
        {0xF304, 0, 0x5555'5556, 0x820, 511 << 3},
    };
    for (const auto& c : cases) {
        LORVEX_OPEN_BENCH bench(c.device, 0);
        MachineClearLog();
        EXPECT_EQ(VekSetQueueRate(bench.Handle, c.queue, c.rate), VEK_SUCCESS);
        EXPECT_EQ(LoggedWrites(), (REGISTER_WRITES{{c.reg, c.value}}));
    }
}

}  // namespace
