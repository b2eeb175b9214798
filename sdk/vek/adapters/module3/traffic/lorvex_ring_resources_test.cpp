#include "module3/traffic/lorvex_ring_resources.h"

#include <gtest/gtest.h>

#include <cstring>

#include "adapter.h"
#include "module3/traffic/lorvex_traffic_fixture.h"
#include "testing/fail_each_step_fixture.h"
#include "testing/log_fixture.h"

namespace {

bool IsAllZero(const lorvex_queue_ring& record) {
    const uint8_t zeros[sizeof record] = {};
    return std::memcmp(&record, zeros, sizeof record) == 0;
}

void ExpectOneFrameTravels(VEK_ADAPTER_HANDLE handle) {
    ExpectFramesTravel(handle, handle, {.Frames = 1});
}

TEST(LorvexRingResources, SizesFollowTheCount) {
    struct {
        uint16_t device;
        uint32_t count;
        VEK_STATUS status;
        uint32_t first_tx, last_tx, pool, rx;
    } const cases[] = {
        {kLorvexV128, 0, VEK_SUCCESS, 32, 8, 64, 64},
        {kLorvexV129, 0xFFFF'FFFF, VEK_SUCCESS, 32, 8, 128, 64},
        {kLorvexV129, 10, VEK_SUCCESS, 16, 16, 10, 16},
        {kLorvexV129, 8193, VEK_ALLOCATION_FAILED, 0, 0, 0, 0},
        {kLorvexV128, 0x1000'0008, VEK_ALLOCATION_FAILED, 0, 0, 0, 0},  // 128 bytes, if it wrapped
        {kLorvexV129, 0xFFFF'FFFE, VEK_ALLOCATION_FAILED, 0, 0, 0, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.count);
        const LORVEX_OPEN_BENCH bench(c.device);
        VEK_ADAPTER_HANDLE handle = bench.Handle;
        EXPECT_EQ(VekAllocateTransmitResources(handle, c.count, 0), c.status);
        EXPECT_EQ(VekAllocateReceiveResources(handle, c.count, 0), c.status);
        if (c.status == VEK_SUCCESS) {  // what exists stays as it is
            EXPECT_EQ(VekAllocateTransmitResources(handle, 200, 0), VEK_SUCCESS);
            EXPECT_EQ(VekAllocateReceiveResources(handle, 200, 0), VEK_SUCCESS);
        }
        const VEK_STATUS counted = c.status == VEK_SUCCESS ? VEK_SUCCESS : VEK_RESOURCE_UNAVAILABLE;
        uint32_t count = 99;
        EXPECT_EQ(VekGetTransmitDescriptorCount(handle, &count), counted);
        EXPECT_EQ(count, c.first_tx);
        EXPECT_EQ(VekGetReceiveDescriptorCount(handle, &count), counted);
        EXPECT_EQ(count, c.rx);
        const uint32_t queues = VekGetTxQueueCount(handle);
        EXPECT_EQ(LorvexTxRecord(handle, queues - 1).transmit.count, c.last_tx);
        EXPECT_EQ(handle->TransmitBuffers.Count, c.pool);
        EXPECT_EQ(LorvexRxRecord(handle).receive.buffer_count, c.rx);
        EXPECT_TRUE(IsAllZero(LorvexRxRecord(handle, 1)));
        lorvex_queue_ring record;
        EXPECT_EQ(VekGetTransmitDescriptorByIndex(handle, queues, &record), VEK_INVALID_PARAMETER);
    }
}

TEST(LorvexRingResources, EveryFailedAllocationOfAStartIsReportedAndTheNextStartWorks) {
    const FAILURE_PLAN plan = {MACHINE_ALLOCATION};
    const uint32_t failures = FailEachStep(plan, [](FAILING_STEP& step) {
        const LORVEX_OPEN_BENCH bench(kLorvexV128);
        step.Arm();
        step.ExpectReported(VekStartAdapter(bench.Handle) == VEK_SUCCESS);
        const lorvex_queue_ring receive = LorvexRxRecord(bench.Handle);
        EXPECT_EQ(receive.receive.buffer_count, receive.ring != nullptr ? 64u : 0u);
        if (step.Number % 2 == 0) return;  // straight to the release
        StartTrafficInLoopback(bench.Handle, 1);
        LorvexEnableUnits(bench.Handle);
        ExpectOneFrameTravels(bench.Handle);
    });
    EXPECT_GT(failures, 64u + 3 * 32 + 64);
}

TEST(LorvexRingResources, AQueueIsEnabledOnlyIfItsRingCouldBeBuilt) {
    FailEachStep({.Event = MACHINE_ALLOCATION, .Stride = 7}, [](FAILING_STEP& step) {
        const LORVEX_OPEN_BENCH bench(kLorvexV128);
        step.Arm();
        const VEK_STATUS status = VekSetCurrentTxQueue(bench.Handle, 3);
        step.ExpectReported(status == VEK_SUCCESS);
        const bool usable = status == VEK_SUCCESS || status == VEK_ALLOCATED_LESS_THAN_REQUESTED;
        EXPECT_EQ(VekIsQueueEnabled(bench.Handle, 3, 1), usable);
        EXPECT_EQ(ModelRegister(bench.Device, 0x60C8), usable ? 128u : 0u);
    });
}

TEST(LorvexRingResources, TheControllerLeavesFreedRingsAlone) {
    const LORVEX_WIRE_BENCH bench({.Method = 4});
    ASSERT_EQ(VekFreeReceiveResources(bench.Peer), VEK_SUCCESS);
    ASSERT_EQ(SendTestFrame(bench.Handle, TestFrame(60)), VEK_SUCCESS);
    ASSERT_EQ(VekSetReceiveUnit(bench.Peer, 1), VEK_SUCCESS);
    ASSERT_EQ(SendTestFrame(bench.Handle, TestFrame(60)), VEK_SUCCESS);
    EXPECT_TRUE(ReceiveTestFrame(bench.Peer).empty());

    // New rings: unusable until they are selected, and without the old write-back area.
    ASSERT_EQ(VekFreeTransmitResources(bench.Handle), VEK_SUCCESS);
    EXPECT_FALSE(VekIsQueueEnabled(bench.Handle, 0, 1));
    ASSERT_EQ(VekSetResourceCalculationMethod(bench.Handle, 1, 1), VEK_SUCCESS);
    ASSERT_EQ(VekAllocateTransmitResources(bench.Handle, 40, 0), VEK_SUCCESS);
    MachineClearLog();
    EXPECT_EQ(SendTestFrame(bench.Handle, TestFrame(60)), VEK_RESOURCE_UNAVAILABLE);
    EXPECT_TRUE(LoggedWrites().empty());
    ASSERT_EQ(VekSetCurrentTxQueue(bench.Handle, 0), VEK_SUCCESS);
    ASSERT_EQ(VekSetCurrentRxQueue(bench.Peer, 0), VEK_SUCCESS);
    ExpectFramesTravel(bench.Handle, bench.Peer, {.Frames = 100});
}

TEST(LorvexRingResources, AnAdapterOpenedWithoutTrafficIsStoppedOnlyIfItHasRings) {
    for (const bool with_ring : {false, true}) {
        LORVEX_OPEN_BENCH bench(kLorvexV129, 0);
        ModelSetRegister(bench.Device, 0x3000, 1);
        if (with_ring) {
            ASSERT_EQ(VekSetCurrentRxQueue(bench.Handle, 5), VEK_SUCCESS);
        }
        bench.Close();
        EXPECT_EQ(ModelRegister(bench.Device, 0x3000), with_ring ? 0u : 1u);
    }
}

TEST(LorvexRingResources, AReceiveRingMovesToAnotherQueue) {
    const LORVEX_LOOPBACK_BENCH bench;
    VEK_ADAPTER_HANDLE handle = bench.Handle;
    const lorvex_queue_ring before = LorvexRxRecord(handle);
    EXPECT_EQ(VekAllocateReceiveResourcesPerQueue(handle, 128, 0), VEK_INVALID_HANDLE);
    EXPECT_EQ(VekAllocateReceiveResourcesPerQueue(handle, 3, 128), VEK_INVALID_HANDLE);
    EXPECT_EQ(VekAllocateReceiveResourcesPerQueue(handle, 0, 3), VEK_INVALID_HANDLE);
    EXPECT_EQ(VekAllocateReceiveResourcesPerQueue(handle, 3, 4), VEK_ALLOCATION_FAILED);

    void* const buffer = std::exchange(before.receive.buffers[9], nullptr);
    EXPECT_EQ(VekAllocateReceiveResourcesPerQueue(handle, 3, 0), VEK_ALLOCATION_FAILED);
    before.receive.buffers[9] = buffer;
    EXPECT_TRUE(IsAllZero(LorvexRxRecord(handle, 3)));
    ExpectOneFrameTravels(handle);

    ASSERT_EQ(VekAllocateReceiveResourcesPerQueue(handle, 3, 0), VEK_SUCCESS);
    EXPECT_TRUE(IsAllZero(LorvexRxRecord(handle)));
    EXPECT_EQ(VekGetCurrentRxQueue(handle), 3u);
    EXPECT_EQ(ModelRegister(bench.Device, 0x10C0), static_cast<uint32_t>(before.ring_physical));
    ASSERT_EQ(VekAllocateReceiveResourcesPerQueue(handle, 0, 3), VEK_SUCCESS);
    ExpectFramesTravel(handle, handle, {.Frames = 100});

    // The controller still steers frames to the first queue. The bench looks for stray accesses.
    ASSERT_EQ(VekAllocateReceiveResourcesPerQueue(handle, 3, 0), VEK_SUCCESS);
    ASSERT_EQ(VekFreeReceiveResources(handle), VEK_SUCCESS);
    ASSERT_EQ(SendTestFrame(handle, TestFrame(60)), VEK_SUCCESS);
}

TEST(LorvexBlast, TheLayoutFollowsFromSizeAndCountOrTheDefaultOneStays) {
    struct {
        uint32_t size, wanted;
        VEK_STATUS status;
        uint32_t total, ring, pool;
    } const cases[] = {
        {60, 8000, VEK_SUCCESS, 8192, 256, 32},
        {1500, 700, VEK_SUCCESS, 768, 24, 96},  // 10 packets in a buffer
        {0, 1000, VEK_INVALID_PARAMETER, 1000, 32, 64},
        {16'385, 1000, VEK_INVALID_PARAMETER, 1000, 32, 64},
        {60, 32 * 8200, VEK_NOT_ENOUGH_SPACE, 32 * 8200, 32, 64},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.size);
        const LORVEX_LOOPBACK_BENCH bench({.Device = kLorvexV128});
        uint32_t total = c.wanted;
        EXPECT_EQ(VekAllocateTxBlastResources(bench.Handle, c.size, &total), c.status);
        EXPECT_EQ(total, c.total);
        EXPECT_EQ(LorvexTxRecord(bench.Handle).transmit.count, c.ring);
        EXPECT_EQ(bench.Handle->TransmitBuffers.Count, c.pool);
        EXPECT_EQ(VekReadPacketBufferInfo(bench.Handle, TestFrame(60).data(), 60),
                  c.status == VEK_SUCCESS ? VEK_SUCCESS : VEK_INVALID_PARAMETER);
    }
}

TEST(LorvexBlast, EveryQueueSendsItsPacketsAgainAndAgain) {
    for (const auto& [revision, method] : {std::pair{1u, 4u}, {1u, 0u}, {0u, 4u}}) {
        SCOPED_TRACE(testing::PrintToString(std::pair{revision, method}));
        const LORVEX_LOOPBACK_BENCH bench({kLorvexV128, revision, revision, method});
        VEK_ADAPTER_HANDLE handle = bench.Handle;
        ExpectOneFrameTravels(handle);
        uint32_t total = 32 * 8;
        ASSERT_EQ(VekAllocateTxBlastResources(handle, 4000, &total), VEK_SUCCESS);
        EXPECT_EQ(VekReadPacketBufferInfo(handle, TestFrame(4033).data(), 4033),
                  VEK_INVALID_PARAMETER);
        for (uint32_t n = 0; n <= total; ++n) {
            ASSERT_EQ(VekReadPacketBufferInfo(handle, TestFrame(4000 - n, n).data(), 4000 - n),
                      n < total ? VEK_SUCCESS : VEK_INVALID_PARAMETER);
        }
        uint32_t count = 9;
        EXPECT_EQ(VekAssignTransmitBuffers(handle, 32, &count), VEK_RESOURCE_UNAVAILABLE);

        for (const uint32_t queue : {0, 31}) {
            ASSERT_EQ(VekSetCurrentTxQueue(handle, queue), VEK_SUCCESS);
            for (uint32_t sent = 0; sent < 21;) {
                ASSERT_EQ(VekAssignTransmitBuffers(handle, queue, &count), VEK_SUCCESS);
                ASSERT_EQ(count, 7u);
                for (; count != 0; --count, ++sent) {
                    const uint32_t n = 8 * queue + sent % 8;
                    ASSERT_EQ(ReceiveTestFrame(handle), TestFrame(4000 - n, n)) << sent;
                }
            }
        }
    }
}

}  // namespace
