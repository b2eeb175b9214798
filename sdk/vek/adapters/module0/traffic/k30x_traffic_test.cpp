// Frames through whole adapters.
#include <gtest/gtest.h>

#include "module0/traffic/k30x_traffic_fixture.h"
#include "testing/shared_buffers_fixture.h"

namespace {

TEST(K30xTraffic, EveryControllerCarriesFramesInItsLoopbackAndOverAWire) {
    for (const K30X_SAMPLE& sample : K30xSamples()) {
        SCOPED_TRACE(sample.Index);
        {
            K30X_LOOP_BENCH bench(sample.Index);
            // Their loopback ends the jumbo work-around, and with it the stripping of the CRC.
            const bool keeps_crc = K30xIsOneOf(sample.Index, K30X_ZWB2, K30X_ZWBD, K30X_ZWBR);
            ExpectFramesTravel(bench.Handle, bench.Handle,
                               {.Frames = 100, .Appended = keeps_crc ? 4u : 0});
        }
        K30X_WIRE_BENCH bench(sample.Index);
        ExpectFramesTravel(bench.Peer, bench.Handle, {.Frames = 100});
    }
}

TEST(K30xTraffic, TenThousandFramesArriveWithEveryDescriptorAndMethod) {
    const struct {
        VEK_MAC_TYPE index;
        uint32_t type, method;
        bool wire;
    } cases[] = {
        {K30X_K305, 0, 0, false}, {K30X_K305, 0, 1, true}, {K30X_K361, 1, 2, false},
        {K30X_K364, 1, 0, true},  {K30X_K366, 0, 4, true}, {K30X_K366, 1, 4, false},
        {K30X_K475, 1, 1, false}, {K30X_K461, 1, 2, true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.index << " type " << c.type << " method " << c.method);
        K30X_WIRE_BENCH bench(c.index, c.type);
        ASSERT_EQ(VekSetResourceCalculationMethod(bench.Handle, c.method, 1), VEK_SUCCESS);
        ASSERT_EQ(VekStopAdapter(bench.Handle), VEK_SUCCESS);
        StartK30xTraffic(bench.Handle, c.wire ? VEK_LOOPBACK_NONE : VEK_LOOPBACK_MAC);
        ExpectFramesTravel(bench.Handle, c.wire ? bench.Peer : bench.Handle,
                           {.Smallest = 14, .Largest = 9014, .PaddedTo = 60});
    }
}

TEST(K30xTraffic, AnExternalLoopbackChangesNoFrame) {
    for (const VEK_MAC_TYPE index : {K30X_K301, K30X_K361}) {
        SCOPED_TRACE(index);
        K30X_WIRE_BENCH bench(index);
        VEK_LINK_SETTINGS settings = {};
        ASSERT_EQ(VekGetLinkSettings(bench.Handle, &settings), VEK_SUCCESS);
        settings.LoopbackMode = VEK_LOOPBACK_EXTERNAL;
        settings.ForcedSpeedDuplex = VEK_SPEED_1G;
        ASSERT_EQ(VekResetLink(bench.Handle, &settings, nullptr), VEK_SUCCESS);
        ExpectFramesTravel(bench.Peer, bench.Handle, {.Frames = 50, .Largest = 4000});
    }
}

TEST(K30xTraffic, FramesTravelThroughTheDriverToo) {
    K30X_BENCH bench(K30xDeviceOf(K30X_K475));
    VekDisableMapToUser();
    ASSERT_EQ(bench.Open(), VEK_SUCCESS);
    ASSERT_EQ(VekSetResourceCalculationMethod(bench.Handle, 4, 1), VEK_SUCCESS);
    StartK30xTraffic(bench.Handle);
    ExpectFramesTravel(bench.Handle, bench.Handle, {.Frames = 100});
}

TEST(K30xTraffic, PreloadedFramesArriveInEveryFormat) {
    for (const auto& [index, type] : {std::pair{K30X_K300, 0}, {K30X_K361, 1}, {K30X_K330, 1}}) {
        SCOPED_TRACE(index);
        K30X_LOOP_BENCH bench(index, type);
        ExpectFramesTravel(bench.Handle, bench.Handle,
                           {.Frames = 200, .Send = SendPreloaded(bench.Handle)});
    }
}

TEST(K30xTraffic, EveryQueueOfTheK366Sends) {
    K30X_LOOP_BENCH bench(K30X_K366, 1);
    // The first ones use up the pool, and are not used again.
    ASSERT_EQ(VekSetTransmitUnit(bench.Handle, 0), VEK_SUCCESS);
    for (uint32_t queue = 0; queue < 16; ++queue) {
        ASSERT_EQ(VekSetCurrentTxQueue(bench.Handle, queue), VEK_SUCCESS);
        while (SendTestFrame(bench.Handle, TestFrame(60), queue) == VEK_SUCCESS) continue;
    }
    ASSERT_EQ(VekSetTransmitUnit(bench.Handle, 1), VEK_SUCCESS);
    while (!ReceiveTestFrame(bench.Handle).empty()) continue;
    for (uint32_t queue = 16; queue-- != 0;) {
        ASSERT_EQ(VekSetCurrentTxQueue(bench.Handle, queue), VEK_SUCCESS);
        const TEST_FRAME frame = TestFrame(100, queue);
        ASSERT_EQ(VekTransmitDataAndConfirm(bench.Handle, frame.data(), 100, 0, nullptr),
                  VEK_SUCCESS);
        EXPECT_EQ(ReceiveTestFrame(bench.Handle), frame) << queue;
    }
}

TEST(K30xTrafficThreads, QueuesThatShareTooFewBuffersTakeNoneTooEarly) {
    const K30X_LOOP_BENCH bench(K30X_K366, 1);
    ExpectQueuesShareBuffers(bench.Handle, 6);
}

}  // namespace
