#include <gtest/gtest.h>

#include "machine/parts/wire.h"
#include "module1/k20x_fixture.h"
#include "module1/k20x_register_access.h"
#include "testing/fail_each_step_fixture.h"

namespace {

TEST(K20xTraffic, TravelsInBothLoopbacksAndOnAWireSinglyAndPreloaded) {
    for (const uint32_t mode : {0, 1, 2}) {
        K20X_BENCH bench;
        VEK_ADAPTER_HANDLE peer = bench.Handle;
        if (mode == 0) {
            peer = StartTrafficWithPeer(bench, kK20xPeer, kK20xFlags);
            ASSERT_EQ(VekSetReceiveUnit(peer, 1), VEK_SUCCESS);
        } else {
            bench.StartInLoopback(mode);
        }
        ExpectFramesTravel(bench.Handle, peer, {.Largest = 1518});
        ExpectFramesTravel(bench.Handle, peer,
                           {.Largest = 1518, .Send = SendPreloaded(bench.Handle)});
    }
}

TEST(K20xTransmit, CutsLongFramesSendsBatchesAndRefusesABadOne) {
    K20X_BENCH bench;
    const TEST_FRAME frame = TestFrame(1600);
    EXPECT_EQ(SendTestFrame(bench.Handle, frame), VEK_ADAPTER_START_REQUIRED);
    bench.StartInLoopback();
    EXPECT_EQ(VekTransmitDataAndConfirm(bench.Handle, frame.data(), 1600, 0, nullptr), VEK_SUCCESS);
    EXPECT_EQ(ReceiveTestFrame(bench.Handle), TEST_FRAME(&frame[0], &frame[1518]));

    uint32_t count = 9;
    EXPECT_EQ(VekTransmitPackets(bench.Handle, 0, nullptr, 0, 0, &count), VEK_SUCCESS);
    EXPECT_EQ(count, 0u) << "nothing was loaded";
    count = 1000;
    EXPECT_EQ(VekTransmitPackets(bench.Handle, 0, frame.data(), 1600, 1600, &count),
              VEK_INVALID_PARAMETER);
    ASSERT_EQ(VekTransmitPackets(bench.Handle, 0, frame.data(), 200, 100, &count), VEK_SUCCESS);
    EXPECT_EQ(count, 62u);
    for (uint32_t i = 0; i < count; ++i) {
        ASSERT_EQ(ReceiveTestFrame(bench.Handle),
                  TEST_FRAME(&frame[i % 2 * 100], &frame[i % 2 * 100 + 100]));
    }
    EXPECT_TRUE(ReceiveTestFrame(bench.Handle).empty());

    for (const uint32_t length : {100u, 60u}) {
        count = 1000;
        ASSERT_EQ(VekLoadPackets(bench.Handle, 0, frame.data(), length, length, &count),
                  VEK_SUCCESS);
        for (uint32_t again = 0; again < 3; ++again) {  // also from where it loaded nothing
            count = 1000;
            ASSERT_EQ(VekTransmitPackets(bench.Handle, 0, nullptr, 0, 0, &count), VEK_SUCCESS);
            EXPECT_EQ(count, 62u);
            for (uint32_t i = 0; i < count; ++i) {
                ASSERT_EQ(ReceiveTestFrame(bench.Handle).size(), length) << i;
            }
        }
    }
}

TEST(K20xTransmit, KeepsABlockForStoppingWhenTheUnitHangs) {
    K20X_BENCH bench;
    bench.StartInLoopback();
    ASSERT_EQ(VekWriteMacRegister32(bench.Handle, 8, 2), VEK_SUCCESS);  // idle: it ignores a resume
    const TEST_FRAME frame = TestFrame(60);
    const uint64_t start = MachineTime();
    EXPECT_EQ(VekTransmitDataAndConfirm(bench.Handle, frame.data(), 60, 3, nullptr),
              VEK_TRANSMIT_TIMEOUT);
    EXPECT_EQ((MachineTime() - start) / 1000, 3u);
    uint32_t sent = 1;
    while (sent < 100 && SendTestFrame(bench.Handle, frame) == VEK_SUCCESS) ++sent;
    EXPECT_EQ(sent, 60u);
    EXPECT_EQ(VekSetTransmitUnit(bench.Handle, 0), VEK_SUCCESS);

    ASSERT_EQ(VekResetAdapter(bench.Handle), VEK_SUCCESS);
    ASSERT_EQ(VekWriteMacRegister32(bench.Handle, 8, 2), VEK_SUCCESS);
    uint32_t count = 1000;
    EXPECT_EQ(VekTransmitPackets(bench.Handle, 0, frame.data(), 60, 60, &count),
              VEK_RESOURCE_UNAVAILABLE);
    EXPECT_EQ(count, 60u) << "those that were accepted";
}

TEST(K20xReceive, GoesOnInOrderAfterAFullRingAndAfterAPause) {
    K20X_BENCH bench;
    ASSERT_EQ(VekAllocateReceiveResources(bench.Handle, 5, 0), VEK_SUCCESS);
    bench.StartInLoopback();
    for (const bool pause : {false, true}) {
        for (uint32_t i = 0; i < 7; ++i)
            ASSERT_EQ(SendTestFrame(bench.Handle, TestFrame(60, i)), VEK_SUCCESS);
        if (pause) {
            ASSERT_EQ(VekSetReceiveUnit(bench.Handle, 0), VEK_SUCCESS);
            ASSERT_EQ(VekSetReceiveUnit(bench.Handle, 1), VEK_SUCCESS);
        }
        uint32_t count = 0;
        EXPECT_EQ(VekGetReceiveResourceCount(bench.Handle, &count), VEK_SUCCESS);
        EXPECT_EQ(count, 5u);
        for (uint32_t i = 0; i < 5; ++i)
            ASSERT_EQ(ReceiveTestFrame(bench.Handle), TestFrame(60, i));
        ExpectFramesTravel(bench.Handle, bench.Handle, {.Frames = 12, .Burst = 4});
    }
    for (uint32_t i = 0; i < 3; ++i) {
        ASSERT_EQ(SendTestFrame(bench.Handle, TestFrame(60, i)), VEK_SUCCESS);
        ASSERT_EQ(VekSetReceiveUnit(bench.Handle, 0), VEK_SUCCESS);
        ASSERT_EQ(VekSetReceiveUnit(bench.Handle, 1), VEK_SUCCESS);
    }
    for (uint32_t i = 0; i < 3; ++i) EXPECT_EQ(ReceiveTestFrame(bench.Handle), TestFrame(60, i));
    ExpectFramesTravel(bench.Handle, bench.Handle, {.Frames = 12, .Burst = 1});

    ASSERT_EQ(VekFreeReceiveResources(bench.Handle), VEK_SUCCESS);
    EXPECT_EQ(SendTestFrame(bench.Handle, TestFrame(60)),
              VEK_SUCCESS);  // the bench would notice its arrival
    ASSERT_EQ(VekFreeTransmitResources(bench.Handle), VEK_SUCCESS);
    EXPECT_EQ(SendTestFrame(bench.Handle, TestFrame(60)), VEK_ADAPTER_START_REQUIRED);
}

TEST(K20xRings, AreUsableAsSoonAsTheyAreAllocated) {
    enum { OPEN, STARTED, RUNNING };
    for (const int state : {OPEN, STARTED, RUNNING}) {
        SCOPED_TRACE(state);
        K20X_BENCH bench;
        VEK_ADAPTER_HANDLE peer = bench.OpenAnother(kK20xPeer, kK20xFlags);
        MachineConnect(bench.Device, MachineDevice(kK20xPeer));
        const auto switch_units_on = [](VEK_ADAPTER_HANDLE handle) {
            ASSERT_EQ(VekSetTransmitUnit(handle, 1), VEK_SUCCESS);
            ASSERT_EQ(VekSetReceiveUnit(handle, 1), VEK_SUCCESS);
        };
        for (VEK_ADAPTER_HANDLE handle : {bench.Handle, peer}) {
            if (state != OPEN) RequireSuccess(VekStartAdapter(handle), "the start");
            if (state == RUNNING) switch_units_on(handle);
            ASSERT_EQ(VekAllocateTransmitResources(handle, 16, 0), VEK_SUCCESS);
            ASSERT_EQ(VekAllocateReceiveResources(handle, 16, 0), VEK_SUCCESS);
            if (state != RUNNING) switch_units_on(handle);
        }
        ExpectFramesTravel(bench.Handle, peer, {.Frames = 50, .Burst = 5});
    }
}

TEST(K20xTransmit, AUnitThatDidNotStartIsReported) {
    K20X_BENCH bench(std::string("\n") + kDriverMode);
    ASSERT_EQ(VekStartAdapter(bench.Handle), VEK_SUCCESS);
    FailEachStep({MACHINE_REQUEST}, [&](FAILING_STEP& step) {
        ASSERT_EQ(VekSetTransmitUnit(bench.Handle, 0), VEK_SUCCESS);
        step.Arm();
        VEK_STATUS status = VekSetTransmitUnit(bench.Handle, 1);
        EXPECT_TRUE(step.Disarm() || status == VEK_SUCCESS);
        if (status != VEK_SUCCESS) status = VekSetTransmitUnit(bench.Handle, 1);
        EXPECT_EQ(status, VEK_SUCCESS);
        EXPECT_EQ(VekTransmitDataAndConfirm(bench.Handle, TestFrame(60).data(), 60, 5, nullptr),
                  VEK_SUCCESS);
    });
}

TEST(K20xTraffic, ALostRequestSpoilsNoOtherFrame) {
    K20X_BENCH bench(std::string("\n") + kDriverMode);
    ASSERT_EQ(VekAllocateReceiveResources(bench.Handle, 8, 0), VEK_SUCCESS);
    bench.StartInLoopback();
    const auto take_all = [&] {
        TEST_FRAME last;
        for (TEST_FRAME got; !(got = ReceiveTestFrame(bench.Handle)).empty();) last = got;
        return last;
    };
    FailEachStep({.Event = MACHINE_REQUEST, .Last = 30}, [&](FAILING_STEP& step) {
        K20xModelStickAtCommand(bench.Device, 1);  // the first frame waits
        ASSERT_EQ(SendTestFrame(bench.Handle, TestFrame(60)), VEK_SUCCESS);
        step.Arm();
        (void)SendTestFrame(bench.Handle, TestFrame(70));
        step.Disarm();
        ASSERT_TRUE(K20xModelStickAtCommand(bench.Device, 0));
        ASSERT_EQ(ReceiveTestFrame(bench.Handle), TestFrame(60));
        ASSERT_EQ(SendTestFrame(bench.Handle, TestFrame(80)), VEK_SUCCESS);
        ASSERT_EQ(take_all(), TestFrame(80));
        ExpectFramesTravel(bench.Handle, bench.Handle, {.Frames = 70, .Burst = 1});
    });
    FailEachStep({MACHINE_REQUEST}, [&](FAILING_STEP& step) {
        ASSERT_EQ(SendTestFrame(bench.Handle, TestFrame(60)), VEK_SUCCESS);
        step.Arm();
        (void)ReceiveTestFrame(bench.Handle);
        step.Disarm();
        (void)take_all();
        ExpectFramesTravel(bench.Handle, bench.Handle, {.Frames = 20, .Burst = 1});
    });
}

TEST(K20xReceive, IsSwitchedOnAgainAfterTheResetOfAStart) {
    K20X_BENCH bench;
    ASSERT_EQ(VekSetReceiveUnit(bench.Handle, 1), VEK_SUCCESS);
    bench.StartInLoopback();
    ExpectFramesTravel(bench.Handle, bench.Handle, {.Frames = 3});
}

TEST(K20xTransmit, AUnitSwitchedOnBetweenStopAndStartBeginsTheRenewedRingAtItsFirstBlock) {
    K20X_BENCH bench;
    bench.StartInLoopback();
    ASSERT_EQ(VekStopAdapter(bench.Handle), VEK_SUCCESS);
    ASSERT_EQ(VekSetTransmitUnit(bench.Handle, 1), VEK_SUCCESS);
    ASSERT_EQ(VekStartAdapter(bench.Handle), VEK_SUCCESS);
    ASSERT_EQ(VekWriteMacRegister32(bench.Handle, 8, 2), VEK_SUCCESS);  // idle: it ignores a resume
    const TEST_FRAME frame = TestFrame(60);
    for (int i = 0; i < 10; ++i) {
        EXPECT_EQ(VekTransmitDataAndConfirm(bench.Handle, frame.data(), 60, 1, nullptr),
                  VEK_TRANSMIT_TIMEOUT);
    }
}

TEST(K20xReceive, AUnitSwitchedOnBetweenStopAndStartFollowsTheRenewedRing) {
    K20X_BENCH bench;
    bench.StartInLoopback();
    ExpectFramesTravel(bench.Handle, bench.Handle, {.Frames = 3});
    ASSERT_EQ(VekStopAdapter(bench.Handle), VEK_SUCCESS);
    ASSERT_EQ(VekSetReceiveUnit(bench.Handle, 1), VEK_SUCCESS);
    StartTrafficInLoopback(bench.Handle, 1);
    ExpectFramesTravel(bench.Handle, bench.Handle, {.Frames = 3});
}

TEST(K20xReceive, AUnitThatRestartedItselfIsStoppedBeforeItsRingGoes) {
    K20X_BENCH bench;
    ASSERT_EQ(VekAllocateReceiveResources(bench.Handle, 2, 0), VEK_SUCCESS);
    StartTrafficInLoopback(bench.Handle, 1);
    // What VekSetReceiveUnit leaves when a busy wire fills the ring before it looks at the state.
    ASSERT_EQ(_VekK20xIssueUnitCommand(bench.Handle, K20X_START_RECEIVE_UNIT,
                                       K20xOf(bench.Handle)->RfdRing->PhysicalAddress),
              VEK_SUCCESS);
    for (int i = 0; i < 2; ++i) ASSERT_EQ(SendTestFrame(bench.Handle, TestFrame(60)), VEK_SUCCESS);
    ASSERT_EQ(ReceiveTestFrame(bench.Handle), TestFrame(60));
    ASSERT_EQ(VekFreeReceiveResources(bench.Handle), VEK_SUCCESS);
    EXPECT_EQ(_VekK20xRead8(bench.Handle, 0) & 0x3C, 0);
}

TEST(K20xReceive, IsNotFreedUnderAUnitAfterALostAccess) {
    const std::pair<MACHINE_EVENT, const char*> accesses[] = {{MACHINE_REQUEST, kDriverMode},
                                                              {MACHINE_WRITE, ""}};
    const auto check = [](MACHINE_EVENT event, const char* mode, bool is_on) {
        FailEachStep({event}, [&](FAILING_STEP& step) {
            K20X_BENCH bench(std::string("\n") + mode);  // it notices one to freed memory
            VEK_ADAPTER_HANDLE peer = StartTrafficWithPeer(bench, kK20xPeer, kK20xFlags);
            ASSERT_EQ(VekSetReceiveUnit(bench.Handle, is_on), VEK_SUCCESS);
            step.Arm();
            (void)(is_on ? VekStopAdapter(bench.Handle) : VekSetReceiveUnit(bench.Handle, 1));
            step.Disarm();
            ASSERT_EQ(VekFreeReceiveResources(bench.Handle), VEK_SUCCESS);
            ASSERT_EQ(SendTestFrame(peer, TestFrame(60)), VEK_SUCCESS);
        });
    };
    for (const auto& [event, mode] : accesses) {
        for (const bool is_on : {false, true}) check(event, mode, is_on);
    }
}

TEST(K20xReceive, DeliversAFrameWithABadCountAsFarAsTheBufferGoes) {
    K20X_BENCH bench;
    bench.StartInLoopback();
    ASSERT_EQ(SendTestFrame(bench.Handle, TestFrame(60)), VEK_SUCCESS);
    const uint16_t count = 0xBFFF;
    VekUserToKernelMemcpy(static_cast<uint8_t*>(K20xOf(bench.Handle)->RxToProcess->Block) + 12,
                          &count, 2);
    std::vector<uint8_t> buffer(0x4000);
    uint32_t length = buffer.size();
    EXPECT_EQ(VekReceiveData(bench.Handle, buffer.data(), &length, nullptr), VEK_HARDWARE_FAILURE);
    EXPECT_EQ(length, 2048u);
    EXPECT_EQ(VekReceiveData(bench.Handle, buffer.data(), &length, nullptr),
              VEK_NO_RECEIVE_PENDING);
}

TEST(K20xStatistics, AddEveryDumpOnceAndOutlastTheStop) {
    K20X_BENCH bench;
    VEK_ADAPTER_HANDLE peer = StartTrafficWithPeer(bench, kK20xPeer, kK20xFlags);
    ASSERT_EQ(VekSetReceiveUnit(peer, 1), VEK_SUCCESS);
    MachineCorruptFrame(bench.Device, 2, 20);
    for (int i = 0; i < 3; ++i) ASSERT_EQ(SendTestFrame(bench.Handle, TestFrame(100)), VEK_SUCCESS);
    while (!ReceiveTestFrame(peer).empty()) {
    }
    uint64_t sums[23] = {};
    EXPECT_EQ(VekGetAdapterStatistics(peer, sums, 183), VEK_NOT_ENOUGH_SPACE);
    EXPECT_EQ(VekGetHwStatFailures(peer), 1u);
    ASSERT_EQ(VekGetAdapterStatistics(peer, sums, 184), VEK_SUCCESS);
    EXPECT_EQ(std::tuple(sums[9], sums[10], sums[22]), std::tuple(2u, 1u, 200u));
    EXPECT_EQ(VekClearAdapterStatistics(peer), VEK_SUCCESS);
    EXPECT_EQ(VekGetHwStatFailures(peer), 0u);

    ASSERT_EQ(VekStopAdapter(bench.Handle), VEK_SUCCESS);
    EXPECT_EQ(VekGetAdapterStatistics(bench.Handle, sums, 184), VEK_ADAPTER_START_REQUIRED);
    EXPECT_EQ(std::tuple(sums[0], sums[21]), std::tuple(3u, 300u));
}

}  // namespace
