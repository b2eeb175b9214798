#include <gtest/gtest.h>

#include <cstring>

#include "module2/v12x_fixture.h"
#include "testing/fail_each_step_fixture.h"
#include "testing/log_fixture.h"

namespace {

TEST(V12xTraffic, TravelsInLoopbackAndOnAWireSinglyAndPreloaded) {
    for (const bool wire : {false, true}) {
        V12X_BENCH bench;
        VEK_ADAPTER_HANDLE peer = bench.Handle;
        if (wire) {
            peer = StartTrafficWithPeer(bench, kV12xPeer);
        } else {
            StartTrafficInLoopback(bench.Handle, 1);
        }
        SwitchV12xUnitsOn(bench.Handle);
        SwitchV12xUnitsOn(peer);
        ExpectFramesTravel(bench.Handle, peer, {.Largest = 16384});

        ExpectFramesTravel(bench.Handle, peer,
                           {.Largest = 16384, .Send = SendPreloaded(bench.Handle)});
    }
}

TEST(V12xTransmit, WritesTheDescriptorOfEveryKindOfSend) {
    V12X_BENCH bench;
    StartTraffic(bench.Handle);  // the unit stays off, so no status is written back
    const TEST_FRAME frame = TestFrame(0x40);
    for (uint32_t flags : {1, 2}) {
        ASSERT_EQ(VekTransmitData(bench.Handle, frame.data(), 0x40, &flags), VEK_SUCCESS);
    }
    ASSERT_EQ(VekTransmitData(bench.Handle, frame.data(), 0x40, nullptr), VEK_SUCCESS);
    for (const uint64_t command : {0x0210'003F, 0x0200'0000}) {
        uint64_t own[] = {0x1234, command};
        ASSERT_EQ(VekTransmitDataAndDescriptor(bench.Handle, frame.data(), 0x40, nullptr, own),
                  VEK_SUCCESS);
    }
    uint64_t without_data[] = {0x5678, 0x0110'0020};
    ASSERT_EQ(VekTransmitDescriptor(bench.Handle, without_data), VEK_SUCCESS);
    uint32_t count = 1;
    ASSERT_EQ(VekLoadPackets(bench.Handle, 0, frame.data(), 0x40, 0x40, &count), VEK_SUCCESS);

    const v12x_ring& ring = V12xOf(bench.Handle)->Transmit;
    const uint64_t* buffers = ring.BufferPhysicalAddresses;
    const std::vector<uint64_t> expected = {
        buffers[0], 0x0910'0040,  // the last part of a frame
        buffers[1], 0x0810'0040,  // not the last
        buffers[2], 0x0910'0040,  // no flags
        buffers[3], 0x0210'0040,  // the caller's descriptor, used before
        0x1234,     0x0200'0000,  // one of a type that carries no data
        0x5678,     0x0110'0020,  // one without a packet
        buffers[6], 0x0910'0040,  // preloaded
    };
    std::vector<uint64_t> written(expected.size());
    VekKernelToUserMemcpy(written.data(), ring.Address, written.size() * sizeof(uint64_t));
    EXPECT_EQ(written, expected);
    EXPECT_EQ(ModelRegister(bench.Device, 0x620), 6u) << "preloading leaves the tail alone";
}

TEST(V12xTransmit, AWholeRingLeavesOneDescriptorFree) {
    V12X_LOOPBACK_BENCH bench;
    TEST_FRAME data = TestFrame(100, 0);
    const TEST_FRAME second = TestFrame(100, 1);
    data.insert(data.end(), second.begin(), second.end());
    uint32_t count = 1000;
    ASSERT_EQ(VekTransmitPackets(bench.Handle, 0, data.data(), 200, 100, &count), VEK_SUCCESS);
    EXPECT_EQ(count, 63u);
    EXPECT_EQ(VekGetReceiveResourceCount(bench.Handle, &count), VEK_SUCCESS);
    EXPECT_EQ(count, 63u);
    for (uint32_t i = 0; i < 63; ++i)
        ASSERT_EQ(ReceiveTestFrame(bench.Handle), TestFrame(100, i % 2));

    ASSERT_EQ(VekSetTransmitUnit(bench.Handle, 0), VEK_SUCCESS);
    EXPECT_EQ(VekTransmitDataAndConfirm(bench.Handle, data.data(), 100, 0, nullptr),
              VEK_TRANSMIT_TIMEOUT);
    count = 1000;
    ASSERT_EQ(VekTransmitPackets(bench.Handle, 0, data.data(), 200, 100, &count), VEK_SUCCESS);
    EXPECT_EQ(count, 62u) << "with a packet in flight too";
}

TEST(V12xTransmit, LoadedPacketsLeaveOnceUnlessTheWholeRingIsLoaded) {
    V12X_LOOPBACK_BENCH bench;
    ExpectLoadedPacketsLeaveOnce(bench.Handle);
}

TEST(V12xTransmit, ALostRequestSpoilsNoOtherFrame) {
    V12X_BENCH bench(std::string("\n") + kDriverMode);
    ASSERT_EQ(VekAllocateTransmitResources(bench.Handle, 32, 0), VEK_SUCCESS);
    StartTrafficInLoopback(bench.Handle, 1);
    SwitchV12xUnitsOn(bench.Handle);
    ExpectLostRequestsSpareOtherFrames(bench.Handle, [&](bool held) {
        ASSERT_EQ(VekSetTransmitUnit(bench.Handle, !held), VEK_SUCCESS);
        // The model looks at the ring when its tail is written.
        const uint32_t tail = V12xOf(bench.Handle)->Transmit.NextToFill;
        ASSERT_EQ(VekWriteMacRegister32(bench.Handle, 0x620, tail), VEK_SUCCESS);
    });
    FailEachStep({MACHINE_REQUEST}, [&](FAILING_STEP& step) {
        uint32_t count = 5;  // of those that were loaded before
        step.Arm();
        EXPECT_EQ(VekTransmitPackets(bench.Handle, 0, nullptr, 0, 0, &count), VEK_SUCCESS);
        step.Disarm();
        for (; count > 0; --count) EXPECT_FALSE(ReceiveTestFrame(bench.Handle).empty());
    });
}

TEST(V12xTransmit, RefusesWhatHasNoRoomAndLeavesTheTailAlone) {
    V12X_LOOPBACK_BENCH bench;
    const TEST_FRAME frame = TestFrame(60);
    EXPECT_EQ(VekTransmitDataAndConfirm(bench.Handle, frame.data(), 60, 0, nullptr), VEK_SUCCESS);
    EXPECT_EQ(SendTestFrame(bench.Handle, TestFrame(16385)), VEK_PACKET_TOO_LARGE);
    ASSERT_EQ(VekSetTransmitUnit(bench.Handle, 0), VEK_SUCCESS);
    for (uint32_t i = 0; i < 62; ++i) ASSERT_EQ(SendTestFrame(bench.Handle, frame), VEK_SUCCESS);
    EXPECT_EQ(SendTestFrame(bench.Handle, frame), VEK_RESOURCE_UNAVAILABLE);
    EXPECT_EQ(ModelRegister(bench.Device, 0x620), 63u);

    ModelForceBits(bench.Device, 0x620, ~0u, ~0u);
    uint32_t count = 1;
    EXPECT_EQ(VekTransmitPackets(bench.Handle, 0, frame.data(), 60, 60, &count),
              VEK_HARDWARE_FAILURE);
    EXPECT_EQ(count, 0u);
}

TEST(V12xReceive, CopiesNoMoreThanEitherBufferHolds) {
    V12X_LOOPBACK_BENCH bench;
    std::vector<uint8_t> buffer(0x1'0000);
    uint32_t length = 100;
    uint32_t last = 7;
    uint64_t descriptor[2] = {};
    EXPECT_EQ(VekReceiveDataAndDescriptor(bench.Handle, buffer.data(), &length, &last, descriptor),
              VEK_RESOURCE_UNAVAILABLE);
    const v12x_ring& ring = V12xOf(bench.Handle)->Receive;
    EXPECT_EQ(descriptor[0], ring.BufferPhysicalAddresses[0]);
    EXPECT_EQ(last, 0u);

    for (int i = 0; i < 2; ++i)
        ASSERT_EQ(SendTestFrame(bench.Handle, TestFrame(1514)), VEK_SUCCESS);
    EXPECT_EQ(VekReceiveDataAndDescriptor(bench.Handle, buffer.data(), &length, &last, descriptor),
              VEK_SUCCESS);
    EXPECT_EQ(std::tuple(length, last, descriptor[1], buffer[100]),
              std::tuple(100u, 1u, 0x3'0000'05EAu, 0));
    VekKernelMemset(static_cast<uint8_t*>(ring.Address) + 16 + 8, 0xFF, 2);
    length = buffer.size();
    EXPECT_EQ(VekReceiveData(bench.Handle, buffer.data(), &length, nullptr), VEK_SUCCESS);
    EXPECT_EQ(length, 16384u);
}

TEST(V12xRings, AreRoundedUpKeptAndNotUsedOnceFreed) {
    V12X_BENCH bench;
    uint32_t count = 0;
    EXPECT_EQ(VekAllocateTransmitResources(bench.Handle, 0xFFFF'FFFE, 0), VEK_ALLOCATION_FAILED);
    EXPECT_EQ(VekAllocateTransmitResources(bench.Handle, 9, 0), VEK_SUCCESS);
    VEK_ADAPTER_HANDLE peer = StartTrafficWithPeer(bench, kV12xPeer);
    EXPECT_EQ(VekGetTransmitDescriptorCount(bench.Handle, &count), VEK_SUCCESS);
    EXPECT_EQ(count, 16u);
    SwitchV12xUnitsOn(bench.Handle);
    SwitchV12xUnitsOn(peer);

    EXPECT_EQ(VekFreeTransmitResources(bench.Handle), VEK_SUCCESS);
    EXPECT_EQ(VekFreeReceiveResources(bench.Handle), VEK_SUCCESS);
    const TEST_FRAME frame = TestFrame(60);
    EXPECT_EQ(SendTestFrame(peer, frame), VEK_SUCCESS);  // the bench would notice its arrival
    EXPECT_EQ(SendTestFrame(bench.Handle, frame), VEK_RESOURCE_UNAVAILABLE);
    EXPECT_EQ(VekLoadPackets(bench.Handle, 0, frame.data(), 60, 60, &count),
              VEK_RESOURCE_UNAVAILABLE);
    EXPECT_EQ(count, 0u);
    EXPECT_EQ(VekReceiveData(bench.Handle, nullptr, nullptr, nullptr), VEK_RESOURCE_UNAVAILABLE);
    for (const auto get_count : {VekGetTransmitResourceCount, VekGetReceiveResourceCount}) {
        count = 7;
        EXPECT_EQ(get_count(bench.Handle, &count), VEK_RESOURCE_UNAVAILABLE);
        EXPECT_EQ(count, 0u);
    }
}

TEST(V12xRings, AUnitSwitchedOnAfterAStopDoesNotOutliveItsRing) {
    V12X_LOOPBACK_BENCH bench;
    ASSERT_EQ(VekStopAdapter(bench.Handle), VEK_SUCCESS);
    SwitchV12xUnitsOn(bench.Handle);
    ASSERT_EQ(VekFreeReceiveResources(bench.Handle), VEK_SUCCESS);
    EXPECT_EQ(SendTestFrame(bench.Handle, TestFrame(60)), VEK_SUCCESS);
    ASSERT_EQ(VekFreeTransmitResources(bench.Handle), VEK_SUCCESS);
    EXPECT_EQ(ModelRegister(bench.Device, 0x100), 0x0403'8018u);
    EXPECT_EQ(ModelRegister(bench.Device, 0x600), 5u);
}

TEST(V12xRings, AUnitStartsOnlyWithARingAndANewOneIsProgrammed) {
    V12X_LOOPBACK_BENCH bench;
    ExpectFramesTravel(bench.Handle, bench.Handle, {.Frames = 7, .Burst = 1});
    ASSERT_EQ(VekFreeTransmitResources(bench.Handle), VEK_SUCCESS);
    ASSERT_EQ(VekFreeReceiveResources(bench.Handle), VEK_SUCCESS);
    EXPECT_EQ(VekSetTransmitUnit(bench.Handle, 1), VEK_RESOURCE_UNAVAILABLE);
    EXPECT_EQ(VekSetReceiveUnit(bench.Handle, 1), VEK_RESOURCE_UNAVAILABLE);
    ASSERT_EQ(VekAllocateTransmitResources(bench.Handle, 16, 0), VEK_SUCCESS);
    ASSERT_EQ(VekAllocateReceiveResources(bench.Handle, 24, 0), VEK_SUCCESS);
    SwitchV12xUnitsOn(bench.Handle);
    ExpectFramesTravel(bench.Handle, bench.Handle, {.Frames = 70, .Burst = 5});
}

TEST(V12xStatistics, SumUpEveryReadingInBothBlocks) {
    V12X_LOOPBACK_BENCH bench;
    for (int i = 0; i < 65; ++i) ASSERT_EQ(SendTestFrame(bench.Handle, TestFrame(60)), VEK_SUCCESS);
    ModelSetRegister(bench.Device, 0x2104, 1);
    ModelSetRegister(bench.Device, 0x21D8, 9);
    uint64_t combined[42];
    uint64_t raw[60];
    MachineClearLog();
    EXPECT_EQ(VekGetAdapterStatistics(bench.Handle, raw, 100), VEK_NOT_ENOUGH_SPACE);
    std::vector<uint64_t> order = LOG_VIEW().Reads().Places();
    EXPECT_EQ(order.size(), 60u);
    order.resize(6);
    EXPECT_EQ(order, (std::vector<uint64_t>{0x2100, 0x2104, 0x2000, 0x2004, 0x2068, 0x2008}));

    ASSERT_EQ(VekGetAdapterStatistics(bench.Handle, combined, sizeof combined), VEK_SUCCESS);
    ASSERT_EQ(VekGetAdapterStatistics(bench.Handle, raw, sizeof raw), VEK_SUCCESS);
    EXPECT_EQ(std::tuple(combined[0], combined[17], combined[41]),
              std::tuple(63u, 0x1'0000'0041u, 9u));
    EXPECT_EQ(std::tuple(raw[22], raw[26], raw[27], raw[59]), std::tuple(2u, 65u, 1u, 9u));
    EXPECT_EQ(VekGetHwStatFailures(bench.Handle), 2u);

    ASSERT_EQ(VekStopAdapter(bench.Handle), VEK_SUCCESS);
    ModelSetRegister(bench.Device, 0x2068, 5);
    EXPECT_EQ(VekClearAdapterStatistics(bench.Handle), VEK_SUCCESS);
    EXPECT_EQ(VekGetHwStatFailures(bench.Handle), 0u);
}

TEST(V12xPacketBuffer, IsReadPageByPage) {
    V12X_BENCH bench;
    uint32_t value = 0;
    for (const uint32_t index : {0x3FF, 0xFFFF, 0x1'0000, 0x1'0401, 0x1'1FFF}) {
        V12xModelPacketBuffer(bench.Device)[index] = index;
        EXPECT_EQ(VekReadPacketBufferMemory(bench.Handle, index, &value), VEK_SUCCESS);
        EXPECT_EQ(value, index);
    }
    for (const uint32_t index : {0x1'2000, 0x4000'0000}) {
        EXPECT_EQ(VekReadPacketBufferMemory(bench.Handle, index, &value), VEK_INVALID_PARAMETER);
    }
}

TEST(V12xRings, AreNotFreedUnderAUnitWhoseSwitchingOffGotLost) {
    constexpr uint32_t kRequestsOfTheSwitch = 2;
    FailEachStep({.Event = MACHINE_REQUEST, .Last = kRequestsOfTheSwitch}, [](FAILING_STEP& step) {
        V12X_BENCH bench(std::string("\n") + kDriverMode);  // it notices an access to freed memory
        VEK_ADAPTER_HANDLE peer = StartTrafficWithPeer(bench, kV12xPeer);
        SwitchV12xUnitsOn(bench.Handle);
        SwitchV12xUnitsOn(peer);
        step.Arm();
        ASSERT_EQ(VekFreeReceiveResources(bench.Handle), VEK_SUCCESS);
        ASSERT_TRUE(step.Disarm());
        ASSERT_EQ(SendTestFrame(peer, TestFrame(60)), VEK_SUCCESS);
    });
}

}  // namespace
