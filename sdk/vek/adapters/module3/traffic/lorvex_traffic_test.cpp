// Frames through the whole way: library, rings, controller, loopback or wire.
#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "adapter.h"
#include "module3/traffic/lorvex_traffic_fixture.h"
#include "traffic/transmit_buffers.h"

namespace {

std::string Describe(const LORVEX_TRAFFIC& how) {
    return testing::PrintToString(
        std::vector{uint32_t{how.Device}, how.Revision, how.DescriptorType, how.Method});
}

void ExpectAllBuffersReturn(VEK_ADAPTER_HANDLE handle) {
    uint32_t count = 0;
    ASSERT_EQ(VekGetTransmitResourceCount(handle, &count), VEK_SUCCESS);
    EXPECT_EQ(count, 31u);
    EXPECT_EQ(_VekCountFreeTransmitBuffers(handle), handle->TransmitBuffers.Count);
}

TEST(LorvexTraffic, FramesComeBackWithEveryDescriptorTypeAndMethod) {
    for (const auto& [device, revision] : {std::pair{kLorvexV129, 1u}, {kLorvexV128, 0u}}) {
        for (const uint32_t type : {0, 1}) {
            for (const uint32_t method : {1, 2, 4}) {
                const LORVEX_TRAFFIC how = {device, revision, type, method};
                SCOPED_TRACE(Describe(how));
                const LORVEX_LOOPBACK_BENCH bench(how);
                ExpectFramesTravel(bench.Handle, bench.Handle,
                                   {.Smallest = 14, .Largest = 16'384, .PaddedTo = 60});
                ExpectAllBuffersReturn(bench.Handle);
                ExpectFramesTravel(bench.Handle, bench.Handle,
                                   {.Frames = 200, .Send = SendPreloaded(bench.Handle)});
                ExpectAllBuffersReturn(bench.Handle);
            }
        }
    }
}

TEST(LorvexTraffic, FramesCrossAWire) {
    const LORVEX_TRAFFIC cases[] = {
        {kLorvexV128, 0, 0, 0},
        {kLorvexV128, 1, 1, 4},
        {kLorvexV129, 1, 0, 2},
        {kLorvexV344, 1, 1, 1},
    };
    for (const LORVEX_TRAFFIC& how : cases) {
        SCOPED_TRACE(Describe(how));
        const LORVEX_WIRE_BENCH bench(how);
        ExpectFramesTravel(bench.Handle, bench.Peer, {.Largest = 9014});
        ExpectFramesTravel(bench.Peer, bench.Handle, {.Frames = 100});
    }
}

TEST(LorvexTraffic, EveryGenerationCarriesFramesAlsoThroughTheDriver) {
    for (const uint16_t device : kLorvexGenerations) {
        SCOPED_TRACE(device);
        const LORVEX_LOOPBACK_BENCH bench(
            {.Device = device, .DescriptorType = 1, .Method = 4, .More = kDriverMode});
        ExpectFramesTravel(bench.Handle, bench.Handle, {.Frames = 200});
    }
}

TEST(LorvexTrafficThreads, OneThreadSendsWhileAnotherReceives) {
    constexpr uint32_t kFrames = 63;  // the receive ring holds them all
    const LORVEX_LOOPBACK_BENCH bench({.DescriptorType = 1, .Method = 4});
    uint32_t received = 0;
    std::atomic<bool> all_sent = false;
    std::thread receiver([&] {
        for (bool last_look = false; !last_look;) {
            last_look = all_sent;
            for (TEST_FRAME frame; !(frame = ReceiveTestFrame(bench.Handle)).empty(); ++received) {
                EXPECT_EQ(frame, TestFrame(64, received));
            }
        }
    });
    for (uint32_t n = 0; n < kFrames; ++n) {
        EXPECT_EQ(SendTestFrame(bench.Handle, TestFrame(64, n)), VEK_SUCCESS);
    }
    all_sent = true;
    receiver.join();
    EXPECT_EQ(received, kFrames);
}

constexpr uint32_t kSenders = 7;
constexpr uint32_t kFramesOfEach = 200;

struct SENDER {
    VEK_ADAPTER_HANDLE Handle = nullptr;
    uint32_t Queue = 0;
    std::atomic<uint32_t> Arrived = 0;
    VEK_THREAD Thread = {};
};

// The length tells the queue. A refusal means that others have the buffers.
void SendNumberedFrames(void* parameter) {
    auto* sender = static_cast<SENDER*>(parameter);
    for (uint32_t sent = 0; sent < kFramesOfEach;) {
        const bool has_room = sent < sender->Arrived + 8;  // in the receive ring
        if (has_room && SendTestFrame(sender->Handle, TestFrame(64 + sender->Queue, sent),
                                      sender->Queue) == VEK_SUCCESS) {
            ++sent;
        } else {
            VekDelayMicroseconds(1);
        }
    }
}

TEST(LorvexTrafficThreads, QueuesThatShareTooFewBuffersTakeNoneTooEarly) {
    const LORVEX_LOOPBACK_BENCH bench({.DescriptorType = 1});
    while (_VekCountFreeTransmitBuffers(bench.Handle) > 8) {
        (void)_VekGetFreeTransmitBuffer(bench.Handle, 99);
    }
    SENDER senders[kSenders];
    for (SENDER& sender : senders) {
        sender.Handle = bench.Handle;
        sender.Queue = &sender - senders;
        ASSERT_EQ(VekSetCurrentTxQueue(bench.Handle, sender.Queue), VEK_SUCCESS);
    }
    for (SENDER& sender : senders) {
        ASSERT_EQ(VekCreateThread(SendNumberedFrames, &sender, &sender.Thread), VEK_SUCCESS);
    }
    const uint64_t deadline = MachineTime() + 60'000'000;
    for (uint32_t received = 0; received < kSenders * kFramesOfEach && MachineTime() < deadline;) {
        const TEST_FRAME frame = ReceiveTestFrame(bench.Handle);
        if (frame.empty()) {
            VekDelayMicroseconds(100);
            continue;
        }
        ASSERT_LT(frame.size() - 64, kSenders);
        EXPECT_EQ(frame, TestFrame(frame.size(), senders[frame.size() - 64].Arrived++));
        ++received;
    }
    for (SENDER& sender : senders) {
        EXPECT_EQ(sender.Arrived.exchange(kFramesOfEach), kFramesOfEach);
        while (VekIsThreadRunning(&sender.Thread)) VekDelayMilliseconds(1);
        EXPECT_EQ(VekTerminateThread(&sender.Thread), VEK_SUCCESS);
    }
}

}  // namespace
