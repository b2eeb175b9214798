// Frames through the whole way: library, rings, controller, loopback or wire.
#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "adapter.h"
#include "module3/traffic/lorvex_traffic_fixture.h"
#include "testing/shared_buffers_fixture.h"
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

TEST(LorvexTrafficThreads, QueuesThatShareTooFewBuffersTakeNoneTooEarly) {
    const LORVEX_LOOPBACK_BENCH bench({.DescriptorType = 1});
    ExpectQueuesShareBuffers(bench.Handle, 6);
}

}  // namespace
