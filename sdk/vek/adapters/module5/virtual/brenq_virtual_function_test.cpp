#include "module5/virtual/brenq_virtual_function.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <utility>

#include "adapter.h"
#include "module5/hardware/brenq_hw_fixture.h"
#include "module5/traffic/brenq_traffic_fixture.h"
#include "testing/fail_each_step_fixture.h"

namespace {

constexpr uint8_t kMessage[] = {1, 2, 3, 5, 8, 13, 21, 34, 55, 89};

struct VF_BENCH : BRENQ_LOOPBACK_BENCH {
    explicit VF_BENCH(uint32_t number) {
        EXPECT_EQ(VekVfInitializeAdapter(Handle, number, &Vf, 1), VEK_SUCCESS);
    }
    ~VF_BENCH() {
        EXPECT_EQ(VekVfReleaseAdapter(Vf), VEK_SUCCESS);
        EXPECT_EQ(Switch.Vsis.size(), 1u);
        EXPECT_EQ(EnabledTxQueues(), std::vector<uint32_t>{});
        EXPECT_EQ(EnabledRxQueues(), std::vector<uint32_t>{});
    }

    // Beside the port's own.
    std::vector<uint32_t> EnabledQueues(uint8_t transmit) {
        std::vector<uint32_t> queues;
        for (uint32_t queue = 1; queue < 64; ++queue) {
            if (VekIsQueueEnabled(Handle, queue, transmit)) queues.push_back(queue);
        }
        return queues;
    }
    std::vector<uint32_t> EnabledTxQueues() { return EnabledQueues(1); }
    std::vector<uint32_t> EnabledRxQueues() { return EnabledQueues(0); }
    VEK_STATUS Send() { return VekVfSendMessageToPfWithBuffer(Vf, 0, kMessage, sizeof kMessage); }
    VEK_STATUS Receive(uint16_t room = 32) {
        Received.resize(room);
        const VEK_STATUS status = VekVfReceiveMessageFromPf(Handle, Received.data(), &room);
        if (status == VEK_SUCCESS) Received.resize(room);
        return status;
    }

    VEK_VF_RECORD* Vf = nullptr;
    BRENQ_MODEL_SWITCH& Switch = BrenqModelSwitch(Device);
    std::vector<uint8_t> Received;
};

TEST(BrenqVf, AMessageTravelsFromItsQueueToThePorts) {
    VF_BENCH bench(5);
    EXPECT_EQ(ModelRegister(bench.Device, 0x81C14), 0x8000'0064u);
    BrenqModelSwitches(bench.Device).CommandLatency = 3'000;
    ASSERT_TRUE(BrenqModelPostEvent(bench.Device, false, {}));
    ASSERT_EQ(bench.Send(), VEK_SUCCESS);
    ASSERT_EQ(bench.Receive(), VEK_SUCCESS);
    EXPECT_TRUE(std::ranges::equal(bench.Received, kMessage));

    EXPECT_EQ(VekVfInitializeAdminQ(bench.Vf, 100), VEK_ADMINQ_INITIALIZATION_FAILED);
    ASSERT_EQ(VekVfInitializeAdminQ(bench.Vf, 4), VEK_SUCCESS);
    for (int round = 0; round < 6; ++round) {
        ASSERT_EQ(bench.Send(), VEK_SUCCESS);
        ASSERT_EQ(bench.Receive(), VEK_SUCCESS);
    }
    ASSERT_EQ(bench.Send(), VEK_SUCCESS);
    EXPECT_EQ(bench.Receive(9), VEK_NOT_ENOUGH_SPACE);
}

TEST(BrenqVf, AMessageThatDoesNotTravelIsNotReceived) {
    VF_BENCH bench(0);
    EXPECT_EQ(VekVfSendMessageToPf(bench.Vf, kMessage, sizeof kMessage), VEK_SUCCESS);
    BrenqModelAnswer(bench.Device, 0x0802, BRENQ_MODEL_BROKEN, 1);
    EXPECT_EQ(bench.Send(), VEK_ADMINQ_COMMAND_FAILED);
    EXPECT_EQ(MillisecondsOf([&] { EXPECT_EQ(bench.Receive(), VEK_NO_RECEIVE_PENDING); }), 100u);
    for (int i = 0; i < 10; ++i) ASSERT_TRUE(BrenqModelPostEvent(bench.Device, false, {}));
    EXPECT_EQ(bench.Receive(), VEK_NO_RECEIVE_PENDING);

    uint8_t message[10];
    uint16_t length = sizeof message;
    EXPECT_EQ(VekVfReceiveMessageFromPfWithBuffer(bench.Vf, message, &length), VEK_NOT_IMPLEMENTED);
    BrenqModelFreeze(bench.Device, true);
    EXPECT_EQ(bench.Send(), VEK_ADMINQ_TIMEOUT);
    BrenqModelFreeze(bench.Device, false);
}

TEST(BrenqVf, ItsQueuesShareOneVsi) {
    VF_BENCH bench(2);
    EXPECT_EQ(bench.EnabledTxQueues(), std::vector<uint32_t>{3});
    ASSERT_EQ(VekVfAllocateTransmitResources(bench.Vf, 4, 0), VEK_SUCCESS);
    EXPECT_EQ(VekVfAllocateTransmitResources(bench.Vf, 21, 0), VEK_INITIALIZATION_FAILED);
    EXPECT_EQ(VekVfAllocateTransmitResources(bench.Vf, 0x5555'5556, 0), VEK_INITIALIZATION_FAILED);
    EXPECT_EQ(bench.EnabledTxQueues(), (std::vector<uint32_t>{9, 10, 11, 12}));
    uint32_t queue = 0;
    ASSERT_EQ(VekVfGetCurrentTxQueue(bench.Vf, &queue), VEK_SUCCESS);
    EXPECT_EQ(queue, 9u);
    ASSERT_EQ(bench.Switch.Vsis.size(), 2u);
    EXPECT_EQ(bench.Switch.Vsis[1].Uplink, bench.Switch.Vebs.at(0).Seid);

    ASSERT_EQ(VekVfFreeTransmitResourcesPerQueue(bench.Vf, 12), VEK_SUCCESS);
    EXPECT_EQ(bench.Switch.Vsis.size(), 2u);
    EXPECT_EQ(VekVfFreeTransmitResources(bench.Vf), VEK_SUCCESS);
    EXPECT_EQ(bench.Switch.Vsis.size(), 1u);
}

TEST(BrenqVf, EachDirectionGivesBackTheQueuesThatItEnabled) {
    using QUEUES = std::vector<uint32_t>;
    VF_BENCH bench(2);
    EXPECT_EQ(VekVfAllocateTransmitResources(bench.Vf, 0, 0), VEK_INITIALIZATION_FAILED);
    EXPECT_EQ(VekVfAllocateReceiveResources(bench.Vf, 0, 0), VEK_INITIALIZATION_FAILED);
    EXPECT_EQ(bench.EnabledTxQueues(), QUEUES{3});
    EXPECT_EQ(bench.EnabledRxQueues(), QUEUES{3});
    uint32_t queue = 0;
    EXPECT_EQ(VekVfGetCurrentRxQueue(bench.Vf, &queue), VEK_SUCCESS);

    ASSERT_EQ(VekVfAllocateReceiveResources(bench.Vf, 2, 0), VEK_SUCCESS);
    EXPECT_EQ(bench.EnabledRxQueues(), (QUEUES{5, 6}));
    EXPECT_EQ(VekVfFreeTransmitResources(bench.Vf), VEK_SUCCESS);
    EXPECT_EQ(bench.EnabledTxQueues(), QUEUES{});
    // The release finds the range moved away from the receive queues.
    ASSERT_EQ(VekVfAllocateTransmitResources(bench.Vf, 4, 0), VEK_SUCCESS);
    EXPECT_EQ(bench.EnabledRxQueues(), (QUEUES{5, 6}));
}

TEST(BrenqVf, ThePortsReleaseTakesItsVfsDown) {
    BRENQ_OPEN_BENCH bench("", kTrafficFlags);
    VEK_VF_RECORD* vfs[3] = {};
    for (uint32_t i = 0; i < 3; ++i) {
        ASSERT_EQ(VekVfInitializeAdapter(bench.Handle, i, &vfs[i], 1), VEK_SUCCESS);
    }
    EXPECT_EQ(VekVfReleaseAdapter(vfs[1]), VEK_SUCCESS);
    EXPECT_EQ(VekReleaseAdapter(std::exchange(bench.Handle, nullptr)), VEK_SUCCESS);
    EXPECT_EQ(BrenqModelSwitch(bench.Device).Vsis.size(), 1u);
    EXPECT_EQ(ModelRegister(bench.Device, 0x81800), 0u);
    for (VEK_VF_RECORD* vf : {vfs[0], vfs[2]}) {
        EXPECT_EQ(vf->Port, nullptr);
        EXPECT_EQ(VekVfStopAdminQ(vf), VEK_INVALID_HANDLE);
        EXPECT_EQ(VekVfReleaseAdapter(vf), VEK_INVALID_HANDLE);
    }
    EXPECT_EQ(bench.Leftovers(), "");
}

TEST(BrenqVf, AVsiThatTheFirmwareKeptIsNotForgotten) {
    VF_BENCH bench(2);
    BrenqModelAnswer(bench.Device, 0x0243, BRENQ_MODEL_BROKEN, 2);
    EXPECT_EQ(VekVfFreeTransmitResources(bench.Vf), VEK_INITIALIZATION_FAILED);
    EXPECT_EQ(VekVfFreeTransmitResources(bench.Vf), VEK_INITIALIZATION_FAILED);
    ASSERT_EQ(VekVfAllocateTransmitResources(bench.Vf, 2, 0), VEK_SUCCESS);
    ASSERT_EQ(bench.Switch.Vsis.size(), 2u);
    EXPECT_EQ(bench.Switch.Vsis[1].AddressFilters.size(), 1u);
}

TEST(BrenqVf, FramesForItsAddressReachItsQueue) {
    VF_BENCH bench(2);
    TEST_FRAME frame = TestFrame(80);
    frame[0] = 2;
    std::copy_n(frame.begin(), 6, bench.Vf->MacAddress);
    ASSERT_EQ(VekVfAllocateTransmitResources(bench.Vf, 1, 0), VEK_SUCCESS);
    uint32_t queue = 0;
    ASSERT_EQ(VekVfGetCurrentRxQueue(bench.Vf, &queue), VEK_SUCCESS);
    ASSERT_EQ(VekVfFreeReceiveResources(bench.Vf), VEK_SUCCESS);
    ASSERT_EQ(VekSetCurrentRxQueue(bench.Handle, queue), VEK_SUCCESS);
    ASSERT_EQ(VekSetPromiscuousMode(bench.Handle, 0), VEK_SUCCESS);
    ASSERT_EQ(SendTestFrame(bench.Handle, frame), VEK_SUCCESS);
    EXPECT_EQ(ReceiveTestFrame(bench.Handle, queue), frame);
    EXPECT_TRUE(ReceiveTestFrame(bench.Handle, 0).empty());
}

TEST(BrenqVf, AllShareOneVebAndNoneGetsThePortsLastQueue) {
    VF_BENCH bench(61);
    VEK_VF_RECORD* other = nullptr;
    for (const uint32_t number : {62u, 0x4000'0000u}) {
        EXPECT_EQ(VekVfInitializeAdapter(bench.Handle, number, &other, 1),
                  VEK_INITIALIZATION_FAILED);
    }
    ASSERT_EQ(VekResetAdapter(bench.Handle), VEK_SUCCESS);
    ASSERT_EQ(VekVfInitializeAdapter(bench.Handle, 0, &other, 0), VEK_SUCCESS);
    EXPECT_EQ(ModelRegister(bench.Device, 0x81800), 0u);
    EXPECT_EQ(bench.Switch.Vebs.size(), 1u);
    EXPECT_EQ(VekVfReleaseAdapter(other), VEK_SUCCESS);
}

TEST(BrenqVf, ACreationThatFailsAnywhereLeavesNothing) {
    uint32_t passed_over = 0;
    for (const MACHINE_EVENT event : {MACHINE_COMMAND, MACHINE_ALLOCATION}) {
        FailEachStep({event}, [&](FAILING_STEP& step) {
            BRENQ_LOOPBACK_BENCH bench;  // a VEB that stayed would shift the commands
            const uint32_t blocks = MachineAllocations();
            VEK_VF_RECORD* vf = nullptr;
            step.Arm();
            const VEK_STATUS status = VekVfInitializeAdapter(bench.Handle, 1, &vf, 1);
            const bool failed = step.Disarm();
            // Only a refused MAC filter is passed over.
            const auto& vsis = BrenqModelSwitch(bench.Device).Vsis;
            const bool without_filter = vsis.size() == 2 && vsis[1].AddressFilters.empty();
            passed_over += without_filter;
            ASSERT_EQ(status != VEK_SUCCESS, failed && !without_filter);
            if (status == VEK_SUCCESS) {
                ASSERT_EQ(VekVfReleaseAdapter(vf), VEK_SUCCESS);
            }
            ASSERT_EQ(MachineAllocations(), blocks);
            ASSERT_EQ(BrenqModelSwitch(bench.Device).Vsis.size(), 1u);
            ASSERT_EQ(ModelRegister(bench.Device, 0x81804), 0u);
            ASSERT_EQ(VekIsQueueEnabled(bench.Handle, 2, 1), 0);
        });
    }
    EXPECT_EQ(passed_over, 1u);
}

}  // namespace
