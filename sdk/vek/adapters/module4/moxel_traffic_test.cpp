#include "module4/moxel_traffic.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <iterator>
#include <thread>

#include "machine/kit/inspect.h"
#include "machine/parts/frame.h"
#include "machine/parts/wire.h"
#include "module4/moxel_adapter.h"
#include "module4/moxel_fixture.h"
#include "module4/moxel_queues.h"
#include "testing/fail_each_step_fixture.h"
#include "testing/trace_fixture.h"
#include "vek/link.h"

namespace {

VEK_STATUS SendLoaded(VEK_ADAPTER_HANDLE handle, const TEST_FRAME& frame, uint32_t* count) {
    return VekTransmitPackets(handle, 0, frame.data(), frame.size(), frame.size(), count);
}

uint32_t FreeResources(VEK_ADAPTER_HANDLE handle) {
    uint32_t count = 0;
    EXPECT_EQ(VekGetTransmitResourceCountOnQueue(handle, 0, &count), VEK_SUCCESS);
    return count;
}

struct WAY {
    bool Loopback;
    bool Preloaded;
};

class MoxelFrames : public testing::TestWithParam<WAY> {};

TEST_P(MoxelFrames, ArriveWholeAndInOrder) {
    MOXEL_BENCH bench(4, 1);
    VEK_ADAPTER_HANDLE receiver = bench.Handle;
    if (!GetParam().Loopback) {
        receiver = StartTrafficWithPeer(bench, "0:5:0.0", kMoxelFlags);
        StartMoxelTraffic(receiver);
    }
    StartMoxelTraffic(bench.Handle, GetParam().Loopback ? VEK_LOOPBACK_PHY : VEK_LOOPBACK_NONE);
    FRAME_RUN run = {.Smallest = 14, .Largest = 2048, .Burst = 29};
    if (GetParam().Preloaded) {
        run.Send = [&](std::span<const TEST_FRAME> burst) {
            for (const TEST_FRAME& frame : burst) {
                uint32_t count = 1;
                VEK_STATUS status = VekLoadPackets(bench.Handle, 0, frame.data(), frame.size(),
                                                   frame.size(), &count);
                if (status == VEK_SUCCESS)
                    status = VekTransmitPackets(bench.Handle, 0, nullptr, 0, 0, &count);
                if (status != VEK_SUCCESS) return status;
            }
            return VEK_SUCCESS;
        };
    }
    ExpectFramesTravel(bench.Handle, receiver, run);
}

INSTANTIATE_TEST_SUITE_P(EveryWay, MoxelFrames,
                         testing::Values(WAY{true, false}, WAY{true, true}, WAY{false, false},
                                         WAY{false, true}));

TEST(MoxelTraffic, LoadsThatNobodyWaitsForDoNotUseThePoolUp) {
    MOXEL_BENCH bench(4, 0, kDriverMode);
    StartMoxelTraffic(bench.Handle, VEK_LOOPBACK_PHY);
    for (uint32_t round = 0; round < 100; ++round) {
        const TEST_FRAME frame = TestFrame(60 + round, round);
        const uint32_t wanted = round < 60 ? 1 : 20;
        uint32_t count = wanted;
        ASSERT_EQ(SendLoaded(bench.Handle, frame, &count), VEK_SUCCESS);
        ASSERT_EQ(count, wanted);
        ASSERT_EQ(VekGetReceiveResourceCountOnQueue(bench.Handle, 0, &count), VEK_SUCCESS);
        ASSERT_EQ(count, wanted);
        while (count-- > 0) ASSERT_EQ(ReceiveTestFrame(bench.Handle), frame);
    }
    EXPECT_EQ(SendTestFrame(bench.Handle, TestFrame(60)), VEK_SUCCESS);
    ASSERT_EQ(VekResetAdapter(bench.Handle), VEK_SUCCESS);
    EXPECT_EQ(FreeResources(bench.Handle), 32u);
}

TEST(MoxelTraffic, AWholeRingIsLoadedButOneSlotLessIsSentAndCounted) {
    MOXEL_BENCH bench(4, 1);
    StartMoxelTraffic(bench.Handle, VEK_LOOPBACK_PHY);
    uint32_t count = 0xFFFF'FFFF;
    ASSERT_EQ(SendLoaded(bench.Handle, TestFrame(100), &count), VEK_SUCCESS);
    EXPECT_EQ(count, 31u);
    VEK_MOXEL_STATISTICS statistics;
    EXPECT_EQ(VekGetAdapterStatistics(bench.Handle, &statistics, 151), VEK_NOT_ENOUGH_SPACE);
    ASSERT_EQ(VekGetAdapterStatistics(bench.Handle, &statistics, 152), VEK_SUCCESS);
    EXPECT_EQ(statistics.Counters[MOXEL_TRANSMITTED_PACKETS], 31u);
    EXPECT_EQ(statistics.Counters[MOXEL_TRANSMITTED_BYTES], 3100u);
    EXPECT_EQ(statistics.Counters[MOXEL_RECEIVED_BYTES], 3000u);  // 30 entries are announced
}

TEST(MoxelTraffic, TheDifferentPacketsOfABurstTakeTurns) {
    MOXEL_BENCH bench;
    StartMoxelTraffic(bench.Handle, VEK_LOOPBACK_PHY);
    for (const uint32_t packets : {3, 20, 40}) {
        TEST_FRAME data;
        for (uint32_t n = 0; n < packets; ++n)
            std::ranges::copy(TestFrame(100, n), std::back_inserter(data));
        for (const uint32_t wanted : {10, 30}) {
            uint32_t count = wanted;
            ASSERT_EQ(VekTransmitPackets(bench.Handle, 0, data.data(), data.size(), 100, &count),
                      VEK_SUCCESS);
            EXPECT_EQ(count, wanted);
            for (uint32_t n = 0; n < wanted; ++n)
                ASSERT_EQ(ReceiveTestFrame(bench.Handle), TestFrame(100, n % packets));
            EXPECT_EQ(FreeResources(bench.Handle), 32u);
        }
    }
}

TEST(MoxelTraffic, BurstsThatFillTheRingGiveAllBuffersBackWhenTheyHaveLeft) {
    MOXEL_BENCH bench;
    ASSERT_EQ(VekStartAdapter(bench.Handle), VEK_SUCCESS);  // the transmit unit stays off
    for (uint32_t room = 32; room > 0; room -= 4) {
        EXPECT_EQ(FreeResources(bench.Handle), room);
        uint32_t count = 4;
        ASSERT_EQ(VekTransmitPackets(bench.Handle, 0, TestFrame(400).data(), 400, 100, &count),
                  VEK_SUCCESS);
        EXPECT_EQ(count, 4u);
    }
    EXPECT_EQ(FreeResources(bench.Handle), 0u);
    ASSERT_EQ(VekSetTransmitUnit(bench.Handle, 1), VEK_SUCCESS);
    EXPECT_EQ(FreeResources(bench.Handle), 32u);
}

TEST(MoxelTraffic, NoBurstLeavesLessRoomThanThereWas) {
    MOXEL_BENCH bench;
    StartMoxelTraffic(bench.Handle, VEK_LOOPBACK_PHY);
    TEST_FRAME data;
    for (uint32_t n = 0; n < 32; ++n)
        std::ranges::copy(TestFrame(100, n), std::back_inserter(data));
    for (const uint32_t wanted : {32u, 20u, 0xFFFF'FFFFu, 20u, 20u, 32u}) {
        uint32_t count = wanted;
        ASSERT_EQ(VekTransmitPackets(bench.Handle, 0, data.data(), data.size(), 100, &count),
                  VEK_SUCCESS);
        EXPECT_EQ(count, std::min(wanted, 31u));
        EXPECT_EQ(FreeResources(bench.Handle), 32u);
    }
}

TEST(MoxelTraffic, WhatDoesNotFitIntoABurstDoesNotLeaveWithTheNext) {
    MOXEL_BENCH bench;
    StartMoxelTraffic(bench.Handle, VEK_LOOPBACK_PHY);
    for (const uint8_t unit : {1, 0}) {
        ASSERT_EQ(VekSetTransmitUnit(bench.Handle, unit), VEK_SUCCESS);
        for (const auto& [wanted, sent] : {std::pair(6u, 6u), {32u, unit != 0 ? 31u : 25u}}) {
            uint32_t count = wanted;
            ASSERT_EQ(SendLoaded(bench.Handle, TestFrame(100), &count), VEK_SUCCESS);
            EXPECT_EQ(count, sent);
        }
        ASSERT_EQ(VekSetTransmitUnit(bench.Handle, 1), VEK_SUCCESS);
        uint32_t count = 5;
        EXPECT_EQ(VekTransmitPackets(bench.Handle, 0, nullptr, 0, 0, &count), VEK_SUCCESS);
        EXPECT_EQ(count, 0u);
    }
}

TEST(MoxelTraffic, ABurstAsLargeAsTheRingReplacesAllThatWasLoaded) {
    MOXEL_BENCH bench;
    StartMoxelTraffic(bench.Handle, VEK_LOOPBACK_PHY);
    uint32_t count = 0xFFFF'FFFF;
    ASSERT_EQ(VekLoadPackets(bench.Handle, 0, TestFrame(100).data(), 100, 100, &count),
              VEK_SUCCESS);
    count = 32;
    ASSERT_EQ(SendLoaded(bench.Handle, TestFrame(70), &count), VEK_SUCCESS);
    while (!ReceiveTestFrame(bench.Handle).empty()) continue;
    count = 1;
    ASSERT_EQ(VekTransmitPackets(bench.Handle, 0, nullptr, 0, 0, &count), VEK_SUCCESS);
    EXPECT_EQ(ReceiveTestFrame(bench.Handle), TestFrame(70));
}

TEST(MoxelTraffic, LoadedPacketsLeaveOnceUnlessTheWholeRingIsLoaded) {
    MOXEL_BENCH bench;
    StartMoxelTraffic(bench.Handle, VEK_LOOPBACK_PHY);
    ExpectLoadedPacketsLeaveOnce(bench.Handle);
}

TEST(MoxelTraffic, ALoadedPacketGivesWayToASingleOneOnlyWithoutAnotherBuffer) {
    for (const uint32_t buffers : {2, 1}) {
        MOXEL_BENCH bench;
        ASSERT_EQ(VekAllocateTransmitResources(bench.Handle, buffers, 0), VEK_SUCCESS);
        StartMoxelTraffic(bench.Handle, VEK_LOOPBACK_PHY);
        uint32_t count = 1;
        ASSERT_EQ(VekLoadPackets(bench.Handle, 0, TestFrame(70).data(), 70, 70, &count),
                  VEK_SUCCESS);
        ASSERT_EQ(SendTestFrame(bench.Handle, TestFrame(60)), VEK_SUCCESS);
        EXPECT_EQ(VekTransmitPackets(bench.Handle, 0, nullptr, 0, 0, &count),
                  buffers == 2 ? VEK_SUCCESS : VEK_RESOURCE_UNAVAILABLE);
        EXPECT_EQ(ReceiveTestFrame(bench.Handle), TestFrame(60));
        EXPECT_EQ(ReceiveTestFrame(bench.Handle), buffers == 2 ? TestFrame(70) : TEST_FRAME());
    }
}

TEST(MoxelTraffic, ABurstNeitherDelaysTheNextFrameNorOverwritesThoseThatWait) {
    MOXEL_BENCH bench;
    StartMoxelTraffic(bench.Handle, VEK_LOOPBACK_PHY);
    // The unit's switch need not read back.
    ModelForceBits(bench.Device, MOXEL_MODEL_INDIRECT + 0x2000, UINT32_MAX, 0);
    const auto take = [&](const TEST_FRAME& frame, uint32_t count) {
        for (uint32_t i = 0; i < count; ++i) ASSERT_EQ(ReceiveTestFrame(bench.Handle), frame);
        EXPECT_TRUE(ReceiveTestFrame(bench.Handle).empty());
    };
    uint32_t count = 0xFFFF'FFFF;
    ASSERT_EQ(VekLoadPackets(bench.Handle, 0, TestFrame(100).data(), 100, 100, &count),
              VEK_SUCCESS);
    EXPECT_EQ(count, 32u);
    for (int i = 0; i < 5; ++i) {
        count = 20;  // more than once round the ring
        ASSERT_EQ(VekTransmitPackets(bench.Handle, 0, nullptr, 0, 0, &count), VEK_SUCCESS);
        EXPECT_EQ(count, 20u);
        take(TestFrame(100), 20);
    }
    ASSERT_EQ(SendTestFrame(bench.Handle, TestFrame(70)), VEK_SUCCESS);
    take(TestFrame(70), 1);

    ASSERT_EQ(VekSetTransmitUnit(bench.Handle, 0), VEK_SUCCESS);
    for (uint32_t size = 80; size < 86; ++size) {
        count = 1;
        ASSERT_EQ(SendLoaded(bench.Handle, TestFrame(size), &count), VEK_SUCCESS);
    }
    count = 0xFFFF'FFFF;
    ASSERT_EQ(SendLoaded(bench.Handle, TestFrame(90), &count), VEK_SUCCESS);
    EXPECT_EQ(count, 25u) << "with six waiting, and one slot free";
    count = 1;
    ASSERT_EQ(SendLoaded(bench.Handle, TestFrame(95), &count), VEK_SUCCESS);
    EXPECT_EQ(count, 0u);
    EXPECT_EQ(SendTestFrame(bench.Handle, TestFrame(95)), VEK_RESOURCE_UNAVAILABLE);
    ASSERT_EQ(VekSetTransmitUnit(bench.Handle, 1), VEK_SUCCESS);
    for (uint32_t size = 80; size < 86; ++size)
        ASSERT_EQ(ReceiveTestFrame(bench.Handle), TestFrame(size));
    take(TestFrame(90), 24);  // the receive ring holds 30
}

TEST(MoxelTraffic, ALostRequestDelaysNoLaterFrameAndOverwritesNoneThatWaits) {
    MOXEL_BENCH bench(4, 0, kDriverMode);
    StartMoxelTraffic(bench.Handle, VEK_LOOPBACK_PHY);
    FailEachStep({MACHINE_REQUEST}, [&](FAILING_STEP& step) {
        ASSERT_EQ(VekSetTransmitUnit(bench.Handle, 0), VEK_SUCCESS);
        uint32_t count = 1;
        ASSERT_EQ(SendLoaded(bench.Handle, TestFrame(60), &count), VEK_SUCCESS);
        count = 0xFFFF'FFFF;
        step.Arm();
        const VEK_STATUS status = SendLoaded(bench.Handle, TestFrame(100), &count);
        EXPECT_TRUE(step.Disarm() || status == VEK_SUCCESS);
        EXPECT_EQ(count == 30, status == VEK_SUCCESS);
        ASSERT_EQ(VekSetTransmitUnit(bench.Handle, 1), VEK_SUCCESS);
        ASSERT_EQ(ReceiveTestFrame(bench.Handle), TestFrame(60));
        while (!ReceiveTestFrame(bench.Handle).empty()) continue;
        ASSERT_EQ(SendTestFrame(bench.Handle, TestFrame(70)), VEK_SUCCESS);
        ASSERT_EQ(ReceiveTestFrame(bench.Handle), TestFrame(70));
    });
    FailEachStep({MACHINE_REQUEST}, [&](FAILING_STEP& step) {
        for (const uint32_t size : {60, 70})
            ASSERT_EQ(SendTestFrame(bench.Handle, TestFrame(size)), VEK_SUCCESS);
        step.Arm();
        ASSERT_EQ(ReceiveTestFrame(bench.Handle).size(), 60u);
        step.Disarm();
        ASSERT_EQ(ReceiveTestFrame(bench.Handle), TestFrame(70));
        ASSERT_TRUE(ReceiveTestFrame(bench.Handle).empty());
    });
}

TEST(MoxelTraffic, EveryCounterRegisterReachesItsPosition) {
    MOXEL_BENCH bench(4, 1);
    const auto fill = [&] {
        for (uint32_t low = 0; low <= 0x88; low += 4) {
            ModelSetRegister(bench.Device, MOXEL_MODEL_INDIRECT + 0x2300 + low, low + 1);
        }
    };
    const auto read = [&] {
        std::vector<uint64_t> counters(19);
        EXPECT_EQ(VekGetAdapterStatistics(bench.Handle, counters.data(), 152), VEK_SUCCESS);
        return counters;
    };
    fill();
    EXPECT_EQ(read(),
              (std::vector<uint64_t>{0x81, 0x85, 0x49'0000'0045, 0x4D, 0x51, 0x41'0000'003D, 0x75,
                                     0x7D, 0x79, 0x55, 0x89, 0x49'0000'02A6, 0xD'0000'005B,
                                     0x5'0000'0001, 0xD'0000'0009, 0x39, 0x15, 0x11, 0x19}));
    fill();
    EXPECT_EQ(VekClearAdapterStatistics(bench.Handle), VEK_SUCCESS);
    EXPECT_EQ(read(), std::vector<uint64_t>(19));

    fill();
    ASSERT_EQ(VekStartAdapter(bench.Handle), VEK_SUCCESS);
    EXPECT_EQ(read(), std::vector<uint64_t>(19)) << "they counted for somebody else";
}

TEST(MoxelTraffic, KeepsTheOrderAfterTransmitsAloneHaveGoneRoundTheRing) {
    MOXEL_BENCH bench;
    VEK_ADAPTER_HANDLE peer = StartTrafficWithPeer(bench, "0:5:0.0", kMoxelFlags);
    StartMoxelTraffic(bench.Handle);
    StartMoxelTraffic(peer);
    for (int i = 0; i < 60; ++i) {
        uint32_t count = 1;
        ASSERT_EQ(SendLoaded(bench.Handle, TestFrame(60), &count), VEK_SUCCESS);  // without a wait
        ASSERT_EQ(ReceiveTestFrame(peer), TestFrame(60));
    }
    ExpectFramesTravel(peer, bench.Handle, {.Frames = 60});
}

TEST(MoxelTraffic, PacketsKeepTheirOrderAndBuffersWhateverIsSentMeanwhile) {
    struct {
        uint32_t Confirmed, Burst;            // before the first packet comes
        uint32_t LaterConfirmed, LaterBurst;  // before the second one
    } const cases[] = {
        {64, 0, 1, 0}, {63, 1, 1, 0}, {0, 65, 0, 1}, {0, 0, 66, 0}, {0, 0, 0, 66},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        MOXEL_BENCH bench;
        StartMoxelTraffic(bench.Handle);
        const auto send = [&](uint32_t confirmed, uint32_t burst) {
            for (uint32_t count = 1; burst > 0; --burst)
                ASSERT_EQ(SendLoaded(bench.Handle, TestFrame(60), &count), VEK_SUCCESS);
            for (; confirmed > 0; --confirmed)
                ASSERT_EQ(SendTestFrame(bench.Handle, TestFrame(60)), VEK_SUCCESS);
        };
        send(c.Confirmed, c.Burst);
        MachineInjectFrame(bench.Device, MachineWithCheckSequence(TestFrame(70)));
        send(c.LaterConfirmed, c.LaterBurst);
        MachineInjectFrame(bench.Device, MachineWithCheckSequence(TestFrame(80)));
        EXPECT_EQ(ReceiveTestFrame(bench.Handle), TestFrame(70));
        EXPECT_EQ(ReceiveTestFrame(bench.Handle), TestFrame(80));
    }
}

TEST(MoxelTraffic, APacketWithAnErrorIsPassedOverAndShiftsNoLaterOne) {
    MOXEL_BENCH bench;
    StartMoxelTraffic(bench.Handle);
    for (int round = 0; round < 40; ++round) {  // more than the ring has slots
        for (const uint32_t size : {5000, 70, 5000, 80})
            MachineInjectFrame(bench.Device, MachineWithCheckSequence(TestFrame(size)));
        uint32_t count = 0;
        ASSERT_EQ(VekGetReceiveResourceCountOnQueue(bench.Handle, 0, &count), VEK_SUCCESS);
        ASSERT_EQ(count, 2u);
        for (const uint32_t size : {70, 80})
            ASSERT_EQ(ReceiveTestFrame(bench.Handle), TestFrame(size));
    }
}

TEST(MoxelTraffic, EveryPacketOfTwoBurstsCanBeWaitedFor) {
    MOXEL_BENCH bench;
    StartMoxelTraffic(bench.Handle);
    for (uint32_t count : {20, 1})
        ASSERT_EQ(SendLoaded(bench.Handle, TestFrame(60), &count), VEK_SUCCESS);
    for (int i = 0; i < 21; ++i) {
        ASSERT_EQ(
            _VekMoxelWaitForNicCompletion(bench.Handle, _VekMoxelNicBaseId(bench.Handle), 1, 0, 0),
            VEK_SUCCESS);
    }
}

TEST(MoxelTraffic, MoreCompletionsAtOnceThanTheirRingHoldsStopAndShiftNothing) {
    for (uint32_t behind_them : {0, 31}) {
        MOXEL_BENCH bench;
        ASSERT_EQ(VekStartAdapter(bench.Handle), VEK_SUCCESS);  // the transmit unit stays off
        ASSERT_EQ(VekSetReceiveUnit(bench.Handle, 1), VEK_SUCCESS);
        const auto inject = [&](uint32_t size) {
            MachineInjectFrame(bench.Device, MachineWithCheckSequence(TestFrame(size)));
        };
        uint32_t count = 0xFFFF'FFFF;
        ASSERT_EQ(SendLoaded(bench.Handle, TestFrame(60), &count), VEK_SUCCESS);
        for (int i = 0; i < 2; ++i) {
            ASSERT_EQ(VekTransmitPackets(bench.Handle, 0, nullptr, 0, 0, &count), VEK_SUCCESS);
            ASSERT_EQ(count, 31u);
        }
        inject(70);
        ASSERT_EQ(VekSetTransmitUnit(bench.Handle, 1), VEK_SUCCESS);
        ASSERT_EQ(SendLoaded(bench.Handle, TestFrame(60), &behind_them), VEK_SUCCESS);
        for (uint32_t size = 71; size < 100; ++size) inject(size);
        EXPECT_EQ(SendTestFrame(bench.Handle, TestFrame(60)), VEK_SUCCESS);
        for (uint32_t size = 70; size < 100; ++size)
            ASSERT_EQ(ReceiveTestFrame(bench.Handle), TestFrame(size));
        EXPECT_GE(FreeResources(bench.Handle), 30u) << "the loaded packets keep theirs";
    }
}

TEST(MoxelTraffic, AFrameThatComesDuringTheWaitDoesNotSpoilTheNextTransmit) {
    MOXEL_BENCH bench;
    StartMoxelTraffic(bench.Handle);
    const auto inject = [](void* device) {
        MachineDelay(1000);
        MachineInjectFrame(static_cast<MACHINE_DEVICE*>(device),
                           MachineWithCheckSequence(TestFrame(60)));
    };
    VEK_THREAD thread = {};
    ASSERT_EQ(VekCreateThread(inject, bench.Device, &thread), VEK_SUCCESS);
    TEST_FRAME frame;
    for (int waits = 0; waits < 1000 && frame.empty(); ++waits)
        frame = ReceiveTestFrame(bench.Handle);
    while (VekIsThreadRunning(&thread)) VekDelayMilliseconds(1);
    (void)VekTerminateThread(&thread);
    EXPECT_EQ(frame, TestFrame(60));
    EXPECT_EQ(SendTestFrame(bench.Handle, TestFrame(60)), VEK_SUCCESS);
}

TEST(MoxelTraffic, APacketIsCutToTheRoomAndToTheLimitOrDropped) {
    MOXEL_BENCH bench;
    StartMoxelTraffic(bench.Handle, VEK_LOOPBACK_PHY);
    for (const uint32_t size : {70, 80, 4096}) {
        ASSERT_EQ(SendTestFrame(bench.Handle, TestFrame(size)), VEK_SUCCESS);
    }
    EXPECT_EQ(VekReceiveDataOnQueue(bench.Handle, 0, nullptr, nullptr, nullptr), VEK_SUCCESS);
    TEST_FRAME room(75);
    uint32_t length = room.size();
    uint32_t flags = 0;
    EXPECT_EQ(VekReceiveDataOnQueue(bench.Handle, 0, room.data(), &length, &flags), VEK_SUCCESS);
    EXPECT_EQ(room, TestFrame(75));
    EXPECT_EQ(flags, 1u);
    EXPECT_EQ(ReceiveTestFrame(bench.Handle), TestFrame(2048));
    EXPECT_EQ(VekReceiveDataOnQueue(bench.Handle, 0, room.data(), &length, nullptr),
              VEK_INITIALIZATION_FAILED);
}

TEST(MoxelTraffic, WhatCannotBeSentRingsNoDoorbell) {
    MOXEL_BENCH bench;
    const TEST_FRAME frame = TestFrame(60);
    uint32_t count = 5;
    EXPECT_EQ(SendTestFrame(bench.Handle, frame), VEK_RESOURCE_UNAVAILABLE);
    EXPECT_EQ(VekReceiveDataOnQueue(bench.Handle, 0, nullptr, nullptr, nullptr),
              VEK_RESOURCE_UNAVAILABLE);
    ASSERT_EQ(VekAllocateTransmitResources(bench.Handle, 1, 0), VEK_SUCCESS);
    StartMoxelTraffic(bench.Handle);

    MachineClearLog();
    EXPECT_EQ(VekSetCurrentTxQueue(bench.Handle, 1), VEK_INVALID_PARAMETER);
    EXPECT_EQ(VekSetCurrentRxQueue(bench.Handle, 1), VEK_INVALID_HANDLE);
    EXPECT_EQ(VekGetTransmitDescriptorCountOnQueue(bench.Handle, 1, &count), VEK_SUCCESS);
    EXPECT_EQ(SendTestFrame(bench.Handle, TestFrame(4097)), VEK_PACKET_TOO_LARGE);
    EXPECT_EQ(SendLoaded(bench.Handle, TestFrame(4097), &count), VEK_PACKET_TOO_LARGE);
    count = 5;
    for (const uint32_t packet_length : {0, 61}) {
        EXPECT_EQ(VekTransmitPackets(bench.Handle, 0, frame.data(), 60, packet_length, &count),
                  VEK_INVALID_PARAMETER);
    }
    count = 1;
    EXPECT_TRUE(LoggedWritesTo(0x40).empty());

    // Until it has left, this one has the only buffer.
    ASSERT_EQ(VekSetTransmitUnit(bench.Handle, 0), VEK_SUCCESS);
    ASSERT_EQ(SendLoaded(bench.Handle, frame, &count), VEK_SUCCESS);
    MachineClearLog();
    EXPECT_EQ(SendTestFrame(bench.Handle, frame), VEK_RESOURCE_UNAVAILABLE);
    EXPECT_EQ(SendLoaded(bench.Handle, frame, &count), VEK_SUCCESS);
    EXPECT_EQ(count, 0u);
    EXPECT_TRUE(LoggedWritesTo(0x40).empty());
}

TEST(MoxelTraffic, ResourcesThatWereFreedOrAreTooFewStillFillTheRings) {
    MOXEL_BENCH bench;
    ASSERT_EQ(VekStartAdapter(bench.Handle), VEK_SUCCESS);
    for (const bool allocate : {false, true}) {
        ASSERT_EQ(VekFreeTransmitResources(bench.Handle), VEK_SUCCESS);
        ASSERT_EQ(VekFreeReceiveResources(bench.Handle), VEK_SUCCESS);
        EXPECT_EQ(SendTestFrame(bench.Handle, TestFrame(60)), VEK_RESOURCE_UNAVAILABLE);
        if (allocate) {
            ASSERT_EQ(VekAllocateTransmitResources(bench.Handle, 8, 0), VEK_SUCCESS);
            ASSERT_EQ(VekAllocateReceiveResources(bench.Handle, 8, 0), VEK_SUCCESS);
        }
        ASSERT_EQ(VekResetAdapter(bench.Handle), VEK_SUCCESS);
        StartMoxelTraffic(bench.Handle, VEK_LOOPBACK_PHY);
        ExpectFramesTravel(bench.Handle, bench.Handle, {.Frames = 50});
    }
}

TEST(MoxelTraffic, TheControllerLeavesFreedBuffersAloneAndUsesTheNextOnes) {
    MOXEL_BENCH bench;
    StartMoxelTraffic(bench.Handle);
    const auto inject = [&](uint32_t size) {
        MachineInjectFrame(bench.Device, MachineWithCheckSequence(TestFrame(size)));
    };
    inject(60);
    ASSERT_EQ(VekFreeReceiveResources(bench.Handle), VEK_SUCCESS);
    EXPECT_EQ(VekSetReceiveUnit(bench.Handle, 1), VEK_RESOURCE_UNAVAILABLE);
    inject(70);
    ASSERT_EQ(VekAllocateReceiveResources(bench.Handle, 0, 0), VEK_SUCCESS);
    ASSERT_EQ(VekSetReceiveUnit(bench.Handle, 1), VEK_SUCCESS);
    inject(80);
    EXPECT_EQ(ReceiveTestFrame(bench.Handle), TestFrame(80));

    uint32_t count = 0xFFFF'FFFF;
    ASSERT_EQ(SendLoaded(bench.Handle, TestFrame(60), &count), VEK_SUCCESS);
    ASSERT_EQ(VekFreeTransmitResources(bench.Handle), VEK_SUCCESS);
    EXPECT_EQ(bench.Indirect(0x2000), 0u);
    ASSERT_EQ(VekAllocateTransmitResources(bench.Handle, 0, 0), VEK_SUCCESS);
    ASSERT_EQ(VekSetTransmitUnit(bench.Handle, 1), VEK_SUCCESS);
    EXPECT_EQ(VekTransmitPackets(bench.Handle, 0, nullptr, 0, 0, &count), VEK_SUCCESS);
    EXPECT_EQ(SendTestFrame(bench.Handle, TestFrame(60)), VEK_SUCCESS);
    EXPECT_EQ(FreeResources(bench.Handle), 32u);
    EXPECT_EQ(MachineStrayAccesses(), 0u);
}

TEST(MoxelTraffic, TheCompletionsOfABurstOrOfALateFrameConfirmNoLaterOne) {
    MOXEL_BENCH bench;
    StartMoxelTraffic(bench.Handle);
    for (int i = 0; i < 2; ++i) {
        ASSERT_EQ(VekSetTransmitUnit(bench.Handle, 0), VEK_SUCCESS);
        EXPECT_EQ(SendTestFrame(bench.Handle, TestFrame(60)), VEK_INITIALIZATION_FAILED);
        ASSERT_EQ(VekSetTransmitUnit(bench.Handle, 1), VEK_SUCCESS);
    }
    uint32_t count = 20;
    ASSERT_EQ(SendLoaded(bench.Handle, TestFrame(60), &count), VEK_SUCCESS);
    EXPECT_EQ(SendTestFrame(bench.Handle, TestFrame(60)), VEK_SUCCESS);
    ASSERT_EQ(VekSetTransmitUnit(bench.Handle, 0), VEK_SUCCESS);
    EXPECT_EQ(SendTestFrame(bench.Handle, TestFrame(60)), VEK_INITIALIZATION_FAILED);
}

TEST(MoxelTraffic, AFailedWaitStillRetiresItsTransmit) {
    MOXEL_BENCH bench;
    ASSERT_EQ(VekStartAdapter(bench.Handle), VEK_SUCCESS);  // the transmit unit stays off
    const TRACE_RECORDER trace(VEK_TRACE_DIAGNOSTICS);
    EXPECT_EQ(SendTestFrame(bench.Handle, TestFrame(60)), VEK_INITIALIZATION_FAILED);
    EXPECT_TRUE(trace.Has("Failed to recieve CQE after Attempt 10000 in"));

    const VEK_MOXEL_CEQ* events = _VekMoxelInterface(bench.Handle)->EventQueue;
    uint64_t& event = static_cast<uint64_t*>(events->Ring)[events->Index];
    const uint64_t foreign = event = 1ull << 63 | 5;
    EXPECT_EQ(SendTestFrame(bench.Handle, TestFrame(60)), VEK_INITIALIZATION_FAILED);
    EXPECT_TRUE(trace.Has("after Attempt 0 in"));
    EXPECT_EQ(event, foreign);
    EXPECT_EQ(FreeResources(bench.Handle), 32u);
}

TEST(MoxelTraffic, WhatWaitsForTheTransmitUnitKeepsItsBuffer) {
    MOXEL_BENCH bench;
    ASSERT_EQ(VekAllocateTransmitResources(bench.Handle, 2, 0), VEK_SUCCESS);
    StartMoxelTraffic(bench.Handle, VEK_LOOPBACK_PHY);
    ASSERT_EQ(VekSetTransmitUnit(bench.Handle, 0), VEK_SUCCESS);
    uint32_t count = 1;
    ASSERT_EQ(SendLoaded(bench.Handle, TestFrame(70, 1), &count), VEK_SUCCESS);
    EXPECT_EQ(SendTestFrame(bench.Handle, TestFrame(70, 2)), VEK_INITIALIZATION_FAILED);
    EXPECT_EQ(SendTestFrame(bench.Handle, TestFrame(70, 3)), VEK_RESOURCE_UNAVAILABLE);
    ASSERT_EQ(VekSetTransmitUnit(bench.Handle, 1), VEK_SUCCESS);
    for (const uint32_t seed : {1, 2})
        EXPECT_EQ(ReceiveTestFrame(bench.Handle), TestFrame(70, seed));
}

TEST(MoxelTrafficThreads, OneThreadSendsWhileAnotherReceives) {
    constexpr uint32_t kFrames = 30;  // the receive ring holds them all
    MOXEL_BENCH bench;
    StartMoxelTraffic(bench.Handle, VEK_LOOPBACK_PHY);
    uint32_t received = 0;
    std::atomic<bool> all_sent = false;
    std::thread receiver([&] {
        for (bool last_look = false; !last_look;) {
            last_look = all_sent;
            for (TEST_FRAME frame; !(frame = ReceiveTestFrame(bench.Handle)).empty(); ++received)
                EXPECT_EQ(frame, TestFrame(60 + received));
        }
    });
    for (uint32_t n = 0; n < kFrames; ++n)
        EXPECT_EQ(SendTestFrame(bench.Handle, TestFrame(60 + n)), VEK_SUCCESS);
    all_sent = true;
    receiver.join();
    EXPECT_EQ(received, kFrames);
}

}  // namespace
