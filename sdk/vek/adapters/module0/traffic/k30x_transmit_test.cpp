#include "module0/traffic/k30x_transmit.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "module0/traffic/k30x_traffic_fixture.h"
#include "traffic/transmit_buffers.h"

namespace {

uint32_t FreeBuffers(K30X_LOOP_BENCH& bench) { return _VekCountFreeTransmitBuffers(bench.Handle); }

uint32_t FreeDescriptors(K30X_LOOP_BENCH& bench) {
    uint32_t count = 0;
    EXPECT_EQ(VekGetTransmitDescriptorCountOnQueue(bench.Handle, 0, &count), VEK_SUCCESS);
    return count;
}

void UseMethod(K30X_LOOP_BENCH& bench, uint32_t method) {
    ASSERT_EQ(VekSetResourceCalculationMethod(bench.Handle, method, 1), VEK_SUCCESS);
    ASSERT_EQ(VekStopAdapter(bench.Handle), VEK_SUCCESS);
    StartK30xTraffic(bench.Handle);
}

TEST(K30xTransmit, DescriptorsFollowTheFlagsAndTheController) {
    const struct {
        VEK_MAC_TYPE index;
        uint32_t type, flags, word2, word3;
    } cases[] = {
        {K30X_K305, 0, 1, 0x0B00'0064, 0},
        {K30X_K305, 0, 0x0123'0004, 0x4A00'0064, 0x0123'0000},
        {K30X_K361, 1, 0x0123'0005, 0x2B10'0064, 0},
        {K30X_K365, 1, 1, 0x2B30'0064, 100 << 14},
    };
    for (auto c : cases) {
        SCOPED_TRACE(c.word2);
        K30X_LOOP_BENCH bench(c.index, c.type);
        ASSERT_EQ(VekSetTransmitUnit(bench.Handle, 0), VEK_SUCCESS);
        ASSERT_EQ(VekTransmitData(bench.Handle, TestFrame(100).data(), 100, &c.flags), VEK_SUCCESS);
        EXPECT_EQ(bench.Tx().ring[0].Word[2], c.word2);
        EXPECT_EQ(bench.Tx().ring[0].Word[3], c.word3);
    }
}

TEST(K30xTransmit, TheCallersDescriptorLosesOnlyItsStatus) {
    for (const auto& [index, word3] :
         {std::pair{K30X_K363, 0u}, {K30X_K364, 0xF0u}, {K30X_K390, 0u}, {K30X_K365, 0xF0u}}) {
        K30X_LOOP_BENCH bench(index);
        const TEST_FRAME frame = TestFrame(70);
        uint32_t words[4] = {0, 0, 0x0B00'0000, 0xFF};
        EXPECT_EQ(VekTransmitDataAndDescriptorOnQueueAndConfirm(bench.Handle, 0, frame.data(), 70,
                                                                0, nullptr, words),
                  VEK_SUCCESS);
        EXPECT_EQ(words[3], word3) << index;
        EXPECT_EQ(ReceiveTestFrame(bench.Handle), frame);
        EXPECT_EQ(
            VekTransmitDataAndDescriptor(bench.Handle, TestFrame(100).data(), 100, nullptr, words),
            VEK_SUCCESS);
        EXPECT_EQ(ReceiveTestFrame(bench.Handle), TestFrame(100)) << "the descriptor's second use";
    }
}

TEST(K30xTransmit, APacketMayComeInPiecesButNoneBeyondABuffer) {
    K30X_LOOP_BENCH bench(K30X_K305);
    const TEST_FRAME frame = TestFrame(200);
    uint32_t more = 0;
    ASSERT_EQ(VekTransmitData(bench.Handle, frame.data(), 50, &more), VEK_SUCCESS);
    ASSERT_EQ(VekTransmitData(bench.Handle, &frame[50], 150, nullptr), VEK_SUCCESS);
    EXPECT_EQ(ReceiveTestFrame(bench.Handle), frame);
    EXPECT_EQ(SendTestFrame(bench.Handle, TestFrame(16385)), VEK_INVALID_PARAMETER);
    EXPECT_EQ(FreeBuffers(bench), 64u);
    EXPECT_EQ(VekTransmitDescriptor(bench.Handle, nullptr), VEK_INVALID_HANDLE);
}

TEST(K30xTransmit, WaitingFramesKeepTheirBuffersUntilTheyHaveLeft) {
    for (const uint32_t method : {0, 1, 4}) {
        SCOPED_TRACE(method);
        K30X_LOOP_BENCH bench(K30X_K330);
        UseMethod(bench, method);
        const TEST_FRAME frame = TestFrame(60);
        EXPECT_EQ(FreeDescriptors(bench), 31u);
        EXPECT_EQ(VekTransmitDataAndConfirm(bench.Handle, frame.data(), 60, 0, nullptr),
                  VEK_SUCCESS);
        EXPECT_EQ(FreeBuffers(bench), 64u);

        ASSERT_EQ(VekSetTransmitUnit(bench.Handle, 0), VEK_SUCCESS);
        EXPECT_EQ(VekTransmitDataAndConfirm(bench.Handle, frame.data(), 60, 0, nullptr),
                  VEK_TRANSMIT_TIMEOUT);
        for (uint32_t n = 1; n < 28; ++n) {
            ASSERT_EQ(SendTestFrame(bench.Handle, TestFrame(60, n)), VEK_SUCCESS);
        }
        // The last three descriptors take the end of a packet only, and only one.
        uint32_t more = 0;
        EXPECT_EQ(VekTransmitData(bench.Handle, frame.data(), 60, &more), VEK_RESOURCE_UNAVAILABLE);
        EXPECT_EQ(SendTestFrame(bench.Handle, TestFrame(60, 28)), VEK_SUCCESS);
        EXPECT_EQ(SendTestFrame(bench.Handle, frame), VEK_RESOURCE_UNAVAILABLE);
        EXPECT_EQ(FreeDescriptors(bench), 2u);
        EXPECT_EQ(FreeBuffers(bench), 64u - 29);

        ASSERT_EQ(VekSetTransmitUnit(bench.Handle, 1), VEK_SUCCESS);
        EXPECT_EQ(ReceiveTestFrame(bench.Handle), frame);
        for (uint32_t n = 0; n < 29; ++n)
            EXPECT_EQ(ReceiveTestFrame(bench.Handle), TestFrame(60, n));
        EXPECT_EQ(FreeDescriptors(bench), 31u);
        EXPECT_EQ(FreeBuffers(bench), 64u);
    }
}

TEST(K30xTransmit, ARunningQueueGoesOnAfterAChangeOfTheMethod) {
    K30X_LOOP_BENCH bench(K30X_K366);
    for (const uint32_t method : {4, 1}) {
        ASSERT_EQ(VekSetResourceCalculationMethod(bench.Handle, method, 1), VEK_SUCCESS);
        for (uint32_t n = 0; n < 70; ++n) {  // more than once round the ring
            const TEST_FRAME frame = TestFrame(64, n);
            ASSERT_EQ(VekTransmitDataAndConfirm(bench.Handle, frame.data(), 64, 1, nullptr),
                      VEK_SUCCESS);
            ASSERT_EQ(ReceiveTestFrame(bench.Handle), frame);
        }
        UseMethod(bench, method);
        EXPECT_EQ(bench.Register(0x3838) & 1, method == 4)
            << "with its head, the controller writes no descriptor back";
    }
}

TEST(K30xTransmit, PositionsOutsideTheRingAreNeverUsed) {
    const struct {
        uint32_t method, dead_register;
        VEK_STATUS counted;
    } cases[] = {
        {0, 0x3810, VEK_HARDWARE_FAILURE},
        {2, 0x3818, VEK_HARDWARE_FAILURE},
        {4, 0x3818, VEK_HARDWARE_FAILURE},
        {1, 0x3818, VEK_SUCCESS},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.method);
        K30X_LOOP_BENCH bench(K30X_K365);
        UseMethod(bench, c.method);
        ModelForceBits(bench.Device, c.dead_register, ~0u, ~0u);
        uint32_t count = 5;
        EXPECT_EQ(VekGetTransmitDescriptorCountOnQueue(bench.Handle, 0, &count), c.counted);
        EXPECT_EQ(count, c.counted == VEK_SUCCESS ? 31u : 0);
        count = 5;
        EXPECT_EQ(VekLoadPackets(bench.Handle, 0, TestFrame(60).data(), 60, 60, &count),
                  VEK_HARDWARE_FAILURE);
        EXPECT_EQ(count, 0u);
        count = 5;
        EXPECT_EQ(VekTransmitPackets(bench.Handle, 0, nullptr, 0, 0, &count), VEK_HARDWARE_FAILURE);
        EXPECT_EQ(FreeBuffers(bench), 64u);
    }
    K30X_LOOP_BENCH bench(K30X_K365);
    UseMethod(bench, 4);
    *bench.Tx().head_writeback = 32;
    uint32_t count = 5;
    EXPECT_EQ(VekGetTransmitDescriptorCountOnQueue(bench.Handle, 0, &count),
              VEK_HEAD_WRITEBACK_FAILED);
    EXPECT_EQ(count, 0u);
}

TEST(K30xTransmit, MethodsAreThoseOfTheController) {
    K30X_LOOP_BENCH bench(K30X_K363);
    EXPECT_EQ(VekGetDefaultResourceCalculationMethod(bench.Handle, 1), 3u);
    for (const uint32_t method : {3, 4, 5}) {
        EXPECT_EQ(VekSetResourceCalculationMethod(bench.Handle, method, 1), VEK_INVALID_PARAMETER);
    }
    EXPECT_EQ(VekGetResourceCalculationMethod(bench.Handle, 1), 0u);
    FreeDescriptors(bench);
    EXPECT_EQ(VekGetResourceCalculationMethod(bench.Handle, 1), 1u);
}

TEST(K30xTransmit, ABatchRepeatsThePacketsThatGotABuffer) {
    const struct {
        const char* what;
        uint32_t buffers, count, sent, different;
        uint32_t kept = 0;  // for the next burst
    } cases[] = {
        {"more descriptors than packets", 64, 25, 25, 10},
        {"fewer", 64, 4, 4, 4},
        {"none", 64, 0, 0, 1},
        {"the whole ring", 64, 0xFFFF'FFFF, 31, 10, 10},
        {"the whole ring, with few buffers", 6, 0xFFFF'FFFF, 31, 6},
    };
    TEST_FRAME data;
    for (uint32_t n = 0; n < 10; ++n) std::ranges::copy(TestFrame(80, n), std::back_inserter(data));
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        K30X_LOOP_BENCH bench(K30X_K475, 1);
        while (FreeBuffers(bench) > c.buffers) _VekGetFreeTransmitBuffer(bench.Handle, 7);
        uint32_t count = c.count;
        ASSERT_EQ(VekTransmitPackets(bench.Handle, 0, data.data(), data.size(), 80, &count),
                  VEK_SUCCESS);
        EXPECT_EQ(count, c.sent);
        for (uint32_t n = 0; n < c.sent; ++n) {
            EXPECT_EQ(ReceiveTestFrame(bench.Handle), TestFrame(80, n % c.different));
        }
        EXPECT_TRUE(ReceiveTestFrame(bench.Handle).empty());
        EXPECT_EQ(SendTestFrame(bench.Handle, TestFrame(60)), VEK_SUCCESS);
        FreeDescriptors(bench);
        EXPECT_EQ(FreeBuffers(bench), c.buffers - c.kept);
    }
}

TEST(K30xTransmit, ALoadedPacketLiesInTheBufferOfTheNextDescriptor) {
    K30X_LOOP_BENCH bench(K30X_K475);
    ASSERT_EQ(SendTestFrame(bench.Handle, TestFrame(60)), VEK_SUCCESS);
    const TEST_FRAME frame = TestFrame(80, 1);
    uint32_t count = 1;
    ASSERT_EQ(VekLoadPackets(bench.Handle, 0, frame.data(), 80, 80, &count), VEK_SUCCESS);
    const auto* buffer =
        static_cast<const uint8_t*>(VekGetTransmitBufferOnQueue(bench.Handle, VEK_CURRENT_QUEUE));
    ASSERT_NE(buffer, nullptr);
    EXPECT_EQ(TEST_FRAME(buffer, buffer + frame.size()), frame);
}

TEST(K30xTransmit, ABurstWaitsBehindTheFramesBeforeIt) {
    for (const uint32_t method : {1, 2, 4}) {
        for (const uint32_t offloads : {0, 1}) {
            SCOPED_TRACE(method);
            SCOPED_TRACE(offloads);
            K30X_LOOP_BENCH bench(K30X_K330, 1);
            UseMethod(bench, method);
            bench.Handle->EnabledOffloads = offloads;  // each frame has a context descriptor
            bench.Handle->Configuration.Packet = offloads;
            uint32_t count = 9;
            EXPECT_EQ(VekTransmitPackets(bench.Handle, 0, nullptr, 0, 0, &count), VEK_SUCCESS);
            EXPECT_EQ(count, 0u) << "nothing was loaded";

            ASSERT_EQ(VekSetTransmitUnit(bench.Handle, 0), VEK_SUCCESS);
            for (uint32_t n = 0; n < 3; ++n) {
                ASSERT_EQ(SendTestFrame(bench.Handle, TestFrame(70, n)), VEK_SUCCESS);
            }
            const TEST_FRAME burst = TestFrame(80);
            count = 0xFFFF'FFFF;
            EXPECT_EQ(VekTransmitPackets(bench.Handle, 0, burst.data(), 80, 80, &count),
                      VEK_SUCCESS);
            EXPECT_EQ(count, offloads ? 25u : 28u);
            ASSERT_EQ(VekSetTransmitUnit(bench.Handle, 1), VEK_SUCCESS);
            for (uint32_t n = 0; n < 3; ++n) {
                EXPECT_EQ(ReceiveTestFrame(bench.Handle), TestFrame(70, n));
            }
            for (uint32_t n = 0; n < count; ++n) EXPECT_EQ(ReceiveTestFrame(bench.Handle), burst);

            for (uint32_t again = 0; again < 3; ++again) {  // now in the places of the others too
                EXPECT_EQ(VekTransmitPackets(bench.Handle, 0, nullptr, 0, 0, &(count = 40)),
                          VEK_SUCCESS);
                EXPECT_EQ(count, 31u);
                for (uint32_t n = 0; n < 31; ++n) ASSERT_EQ(ReceiveTestFrame(bench.Handle), burst);
            }
            EXPECT_EQ(SendTestFrame(bench.Handle, TestFrame(90)), VEK_SUCCESS);
            EXPECT_EQ(ReceiveTestFrame(bench.Handle), TestFrame(90));

            ASSERT_EQ(VekSetTransmitUnit(bench.Handle, 0), VEK_SUCCESS);
            uint32_t context[] = {0, 0, 0x2020'0000, 0};
            ASSERT_EQ(VekTransmitDescriptor(bench.Handle, context), VEK_SUCCESS);
            EXPECT_EQ(VekTransmitPackets(bench.Handle, 0, nullptr, 0, 0, &(count = 40)),
                      VEK_SUCCESS);
            EXPECT_EQ(count, 30u);
            ASSERT_EQ(VekSetTransmitUnit(bench.Handle, 1), VEK_SUCCESS);
            for (uint32_t n = 0; n < 30; ++n) ASSERT_EQ(ReceiveTestFrame(bench.Handle), burst);
        }
    }
}

TEST(K30xTransmit, ARingIsLoadedAndSentAgainAndAgain) {
    for (const uint32_t method : {1, 2, 4}) {
        SCOPED_TRACE(method);
        K30X_LOOP_BENCH bench(K30X_K461, 1);
        UseMethod(bench, method);
        for (uint32_t round = 0; round < 70; ++round) {
            const TEST_FRAME frame = TestFrame(60, round);
            uint32_t count = round % 2 ? 32 : 0xFFFF'FFFF;
            ASSERT_EQ(VekLoadPackets(bench.Handle, 0, frame.data(), 60, 60, &count), VEK_SUCCESS);
            for (uint32_t again = 0; again < 3; ++again) {
                count = 40;
                ASSERT_EQ(VekTransmitPackets(bench.Handle, 0, nullptr, 0, 0, &count), VEK_SUCCESS);
                ASSERT_EQ(count, 31u);
                for (uint32_t n = 0; n < 31; ++n) ASSERT_EQ(ReceiveTestFrame(bench.Handle), frame);
            }
        }
        EXPECT_GE(FreeBuffers(bench), 63u);

        ASSERT_EQ(VekSetCurrentTxQueue(bench.Handle, 1), VEK_SUCCESS);
        for (uint32_t n = 0; n < 300; ++n) {  // other frames take its places and use up the pool
            ASSERT_EQ(SendTestFrame(bench.Handle, TestFrame(80), n % 2), VEK_SUCCESS);
            ASSERT_EQ(ReceiveTestFrame(bench.Handle), TestFrame(80));
            if (n % 8 != 0) continue;
            uint32_t count = 1;
            ASSERT_EQ(VekTransmitPackets(bench.Handle, 0, nullptr, 0, 0, &count), VEK_SUCCESS);
            ASSERT_EQ(ReceiveTestFrame(bench.Handle), TestFrame(60, 69));
        }
    }
}

TEST(K30xTransmit, ABatchReplacesThoseThatHaveWaitedLongest) {
    K30X_LOOP_BENCH bench(K30X_K366, 1);
    TEST_FRAME data;
    for (uint32_t n = 0; n < 31; ++n) std::ranges::copy(TestFrame(80, n), std::back_inserter(data));
    uint32_t waiting[16] = {};
    for (uint32_t n = 0; n <= 16; ++n) {
        const uint32_t queue = n % 16;
        waiting[queue] = queue == 0 ? 31 : 7;
        ASSERT_EQ(VekSetCurrentTxQueue(bench.Handle, queue), VEK_SUCCESS);
        ASSERT_EQ(
            VekLoadPackets(bench.Handle, queue, data.data(), data.size(), 80, &waiting[queue]),
            VEK_SUCCESS);
    }
    for (const uint32_t queue : {13, 14, 15, 0}) {
        uint32_t count = 31;
        ASSERT_EQ(VekTransmitPackets(bench.Handle, queue, nullptr, 0, 0, &count), VEK_SUCCESS);
        EXPECT_EQ(count, waiting[queue]);
        for (uint32_t n = 0; n < count; ++n) {
            ASSERT_EQ(ReceiveTestFrame(bench.Handle), TestFrame(80, n));
        }
    }
}

TEST(K30xTransmit, PacketsThatStayLoadedKeepNoOthersFromABuffer) {
    for (const uint32_t method : {1, 2, 4}) {
        SCOPED_TRACE(method);
        K30X_LOOP_BENCH bench(K30X_K366, 1);
        UseMethod(bench, method);
        ExpectFramesTravel(bench.Handle, bench.Handle, {.Frames = 50});
        const TEST_FRAME data(7 * 80);
        uint32_t count = 0;
        for (uint32_t queue = 1; FreeBuffers(bench) != 0; ++queue) {
            count = 7;
            ASSERT_EQ(VekSetCurrentTxQueue(bench.Handle, queue), VEK_SUCCESS);
            ASSERT_EQ(VekLoadPackets(bench.Handle, queue, data.data(), data.size(), 80, &count),
                      VEK_SUCCESS);
        }
        EXPECT_EQ(SendTestFrame(bench.Handle, TestFrame(90)), VEK_SUCCESS);
        EXPECT_EQ(ReceiveTestFrame(bench.Handle), TestFrame(90));
        EXPECT_EQ(VekTransmitPackets(bench.Handle, 1, nullptr, 0, 0, &count),
                  VEK_RESOURCE_UNAVAILABLE);
        EXPECT_EQ(count, 0u);
    }
}

TEST(K30xTransmit, ALostRequestSpoilsNoOtherFrame) {
    for (const uint32_t method : {1, 2, 4}) {
        SCOPED_TRACE(method);
        K30X_OPEN_BENCH bench(VEK_DEVICE_K366_T1, "", kTrafficFlags, kDriverMode);
        ASSERT_EQ(VekSetResourceCalculationMethod(bench.Handle, method, 1), VEK_SUCCESS);
        StartK30xTraffic(bench.Handle);
        ExpectLostRequestsSpareOtherFrames(bench.Handle, [&](bool held) {
            ASSERT_EQ(VekSetTransmitUnit(bench.Handle, !held), VEK_SUCCESS);
        });
    }
}

TEST(K30xTransmit, ALostRequestStopsNoQueue) {
    K30X_OPEN_BENCH bench(K30xDeviceOf(K30X_K363), "", kTrafficFlags, kDriverMode);
    StartK30xTraffic(bench.Handle);
    ExpectLostRequestsStopNoQueue(bench.Handle);
}

TEST(K30xTransmit, PartOfARingIsSentOnce) {
    K30X_LOOP_BENCH bench(K30X_K365, 1);
    ExpectFramesTravel(bench.Handle, bench.Handle, {.Frames = 50});
    const TEST_FRAME frame = TestFrame(60, 1);
    uint32_t count = 5;
    ASSERT_EQ(VekLoadPackets(bench.Handle, 0, frame.data(), 60, 60, &count), VEK_SUCCESS);
    for (const uint32_t sent : {3, 2, 0}) {
        count = sent == 3 ? 3 : 9;
        ASSERT_EQ(VekTransmitPackets(bench.Handle, 0, nullptr, 0, 0, &count), VEK_SUCCESS);
        EXPECT_EQ(count, sent);
        for (uint32_t n = 0; n < sent; ++n) EXPECT_EQ(ReceiveTestFrame(bench.Handle), frame);
        EXPECT_TRUE(ReceiveTestFrame(bench.Handle).empty());
    }
}

}  // namespace
