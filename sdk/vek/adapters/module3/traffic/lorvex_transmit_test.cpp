#include "module3/traffic/lorvex_transmit.h"

#include <gtest/gtest.h>

#include "machine/models/lorvex/traffic_model.h"
#include "module3/traffic/lorvex_traffic_fixture.h"
#include "testing/log_fixture.h"
#include "testing/trace_fixture.h"

namespace {

constexpr uint32_t TX_HEAD = 0x6010;
constexpr uint32_t TX_TAIL = 0x6018;

uint32_t FreeDescriptors(VEK_ADAPTER_HANDLE handle) {
    uint32_t count = 999;
    EXPECT_EQ(VekGetTransmitDescriptorCountOnQueue(handle, 0, &count), VEK_SUCCESS);
    return count;
}

uint32_t BuffersInUse(VEK_ADAPTER_HANDLE handle) {
    return handle->TransmitBuffers.Count - _VekCountFreeTransmitBuffers(handle);
}

TEST_FRAME Frames(uint32_t count, uint32_t size) {
    TEST_FRAME all;
    for (uint32_t n = 0; n < count; ++n) {
        const TEST_FRAME frame = TestFrame(size, n);
        all.insert(all.end(), frame.begin(), frame.end());
    }
    return all;
}

TEST(LorvexTransmit, DescriptorsAsTheyLieInTheRing) {
    struct {
        const char* what;
        LORVEX_TRAFFIC how;
        uint32_t flags, word2, word3;
    } const cases[] = {
        {"legacy with a tag", {}, 100 << 16 | 5, 0x4B00'003C, 100 << 16},
        {"legacy, not the end", {}, 0, 0x0A00'003C, 0},
        {"advanced takes no tag", {.DescriptorType = 1}, 100 << 16 | 5, 0x2B30'003C, 60 << 14},
        {"revision 0", {kLorvexV128, 0}, 1, 0xF4FF'FFC3, ~0u},
        {"revision 0 has no payload length", {kLorvexV128, 0, 1}, 1, ~0x2B30'003Cu, ~0u},
    };
    for (auto c : cases) {
        SCOPED_TRACE(c.what);
        const LORVEX_LOOPBACK_BENCH bench(c.how);
        LorvexModelHoldTransmit(bench.Device, true);
        ASSERT_EQ(VekTransmitData(bench.Handle, TestFrame(60).data(), 60, &c.flags), VEK_SUCCESS);
        const LORVEX_DESCRIPTOR posted = _VekLorvexReadSlot(LorvexTxRecord(bench.Handle), 0);
        EXPECT_EQ(posted.Word[2], c.word2);
        EXPECT_EQ(posted.Word[3], c.word3);
    }
}

TEST(LorvexTransmit, AFullRingRefusesUntilTheControllerHasSent) {
    for (const LORVEX_TRAFFIC& how :
         {LORVEX_TRAFFIC{.Method = 1}, {.Method = 2}, {.Method = 4}, {kLorvexV128, 0}}) {
        SCOPED_TRACE(how.Method);
        const LORVEX_LOOPBACK_BENCH bench(how);
        VEK_ADAPTER_HANDLE handle = bench.Handle;
        ExpectFramesTravel(handle, handle, {.Frames = 20});
        LorvexModelHoldTransmit(bench.Device, true);
        for (uint32_t n = 0; n < 28; ++n) {
            ASSERT_EQ(FreeDescriptors(handle), 31 - n);
            ASSERT_EQ(SendTestFrame(handle, TestFrame(60, n)), VEK_SUCCESS);
        }
        const TEST_FRAME last = TestFrame(60, 28);
        uint32_t not_the_end = 0;
        EXPECT_EQ(VekTransmitData(handle, last.data(), 60, &not_the_end), VEK_RESOURCE_UNAVAILABLE);
        const uint64_t before = MachineTime();
        EXPECT_EQ(VekTransmitDataAndConfirm(handle, last.data(), 60, 300, nullptr),
                  VEK_TRANSMIT_TIMEOUT);
        EXPECT_GE(MachineTime() - before, 300u);
        EXPECT_EQ(SendTestFrame(handle, last), VEK_RESOURCE_UNAVAILABLE);
        EXPECT_EQ(BuffersInUse(handle), 29u);

        LorvexModelHoldTransmit(bench.Device, false);
        for (uint32_t n = 0; n <= 28; ++n) ASSERT_EQ(ReceiveTestFrame(handle), TestFrame(60, n));
        EXPECT_EQ(FreeDescriptors(handle), 31u);
        EXPECT_EQ(BuffersInUse(handle), 0u);
    }
}

TEST(LorvexTransmit, ConfirmedFramesAndOwnDescriptorsGoRoundTheRing) {
    for (const LORVEX_TRAFFIC& how :
         {LORVEX_TRAFFIC{.Method = 1}, {.Method = 4}, {kLorvexV128, 0}}) {
        SCOPED_TRACE(how.Method);
        const LORVEX_LOOPBACK_BENCH bench(how);
        VEK_ADAPTER_HANDLE handle = bench.Handle;
        LORVEX_DESCRIPTOR context = {{0, 0, 0x2020'0000, 0}};
        LORVEX_DESCRIPTOR data = {{0, 0, 0x0B00'0000, 0xFF}};
        for (uint32_t n = 0; n < 40; ++n) {
            const TEST_FRAME frame = TestFrame(100 + n, n);
            ASSERT_EQ(VekTransmitDescriptor(handle, &context), VEK_SUCCESS);
            ASSERT_EQ(VekTransmitDataAndDescriptorOnQueueAndConfirm(
                          handle, 0, frame.data(), frame.size(), 1, nullptr, &data),
                      VEK_SUCCESS);
            ASSERT_EQ(BuffersInUse(handle), 0u);
            uint32_t not_the_end = 0;
            ASSERT_EQ(VekTransmitData(handle, frame.data(), 30, &not_the_end), VEK_SUCCESS);
            ASSERT_EQ(
                VekTransmitDataAndConfirm(handle, frame.data() + 30, frame.size() - 30, 1, nullptr),
                VEK_SUCCESS);
            ASSERT_EQ(ReceiveTestFrame(handle), frame);
            ASSERT_EQ(ReceiveTestFrame(handle), frame);
        }
        EXPECT_EQ(VekTransmitDescriptor(handle, nullptr), VEK_INVALID_PARAMETER);
        EXPECT_EQ(SendTestFrame(handle, TestFrame(16'385)), VEK_INVALID_PARAMETER);
        EXPECT_EQ(VekGetTransmitDescriptorCountOnQueue(handle, 0, nullptr), VEK_INVALID_PARAMETER);
    }
}

TEST(LorvexTransmit, ARunningQueueGoesOnAfterAChangeOfTheMethod) {
    for (const uint32_t first : {0, 2, 4}) {
        const LORVEX_LOOPBACK_BENCH bench({.Method = first});
        for (const uint32_t method : {4, 2, 0}) {
            SCOPED_TRACE(testing::Message() << first << ", then " << method);
            ASSERT_EQ(VekSetResourceCalculationMethod(bench.Handle, method, 1), VEK_SUCCESS);
            for (uint32_t i = 0; i < 70; ++i) {  // more than once round the ring
                const TEST_FRAME frame = TestFrame(64, i);
                ASSERT_EQ(VekTransmitDataAndConfirm(bench.Handle, frame.data(), 64, 10, nullptr),
                          VEK_SUCCESS);
                ASSERT_EQ(ReceiveTestFrame(bench.Handle), frame);
            }
        }
        ASSERT_EQ(VekStopAdapter(bench.Handle), VEK_SUCCESS);
        ASSERT_EQ(VekStartAdapter(bench.Handle), VEK_SUCCESS);
        EXPECT_EQ(_VekReadMacRegister32Value(bench.Handle, 0x6038) & 1, 0u)
            << "with its head, the controller writes no descriptor back";
    }
}

TEST(LorvexTransmit, ContextDescriptorsThatWaitKeepTheirPlaceAndNoBuffers) {
    for (const LORVEX_TRAFFIC& how :
         {LORVEX_TRAFFIC{.Method = 1}, {.Method = 2}, {kLorvexV128, 0}, {kLorvexV128, 0, 0, 4}}) {
        SCOPED_TRACE(how.Method);
        const LORVEX_LOOPBACK_BENCH bench(how);
        LorvexModelHoldTransmit(bench.Device, true);
        LORVEX_DESCRIPTOR context = {{0, 0, 0x2020'0000, 0}};
        for (uint32_t n = 0; n < 4; ++n) {
            ASSERT_EQ(VekTransmitDescriptor(bench.Handle, &context), VEK_SUCCESS);
        }
        uint32_t sent = 0;
        for (; SendTestFrame(bench.Handle, TestFrame(60, sent)) == VEK_SUCCESS; ++sent) {
            (void)VekTransmitDescriptor(bench.Handle, &context);
        }
        EXPECT_GE(sent, 12u);
        LorvexModelHoldTransmit(bench.Device, false);
        for (uint32_t n = 0; n < sent; ++n) {
            ASSERT_EQ(ReceiveTestFrame(bench.Handle), TestFrame(60, n)) << n;
        }
        EXPECT_EQ(FreeDescriptors(bench.Handle), 31u);
        EXPECT_EQ(BuffersInUse(bench.Handle), 0u);
    }
}

TEST(LorvexTransmit, AConfirmationReturnsTheBuffersOfTheFramesBeforeItToo) {
    for (const uint32_t method : {1, 2, 4}) {
        const LORVEX_LOOPBACK_BENCH bench({.Method = method});
        LorvexModelHoldTransmit(bench.Device, true);
        for (uint32_t n = 0; n < 4; ++n)
            ASSERT_EQ(SendTestFrame(bench.Handle, TestFrame(60)), VEK_SUCCESS);
        LorvexModelHoldTransmit(bench.Device, false);
        lorvex_queue_ring* ring = _VekLorvexTxRing(bench.Handle, 0);
        ASSERT_EQ(_VekLorvexWaitForTransmitDone(bench.Handle, ring, 1, 0), VEK_SUCCESS);
        FreeDescriptors(bench.Handle);
        EXPECT_EQ(BuffersInUse(bench.Handle), 0u) << method;
    }
}

TEST(LorvexTransmit, ABurstLeavesWaitingFramesAloneAndSendsOnlyWhatWasLoaded) {
    for (const LORVEX_TRAFFIC& how :
         {LORVEX_TRAFFIC{.DescriptorType = 1}, {.Method = 2}, {.Method = 4}, {kLorvexV128, 0}}) {
        SCOPED_TRACE(how.Method);
        const LORVEX_LOOPBACK_BENCH bench(how);
        VEK_ADAPTER_HANDLE handle = bench.Handle;
        ExpectFramesTravel(handle, handle, {.Frames = 40});
        uint32_t count = 0xFFFF'FFFF;
        ASSERT_EQ(VekTransmitPackets(handle, 0, nullptr, 0, 0, &count), VEK_SUCCESS);
        EXPECT_EQ(count, 0u);
        EXPECT_TRUE(ReceiveTestFrame(handle).empty());

        LorvexModelHoldTransmit(bench.Device, true);
        LORVEX_DESCRIPTOR context = {{0, 0, 0x2020'0000, 0}};
        ASSERT_EQ(VekTransmitDescriptor(handle, &context), VEK_SUCCESS);
        ASSERT_EQ(SendTestFrame(handle, TestFrame(60)), VEK_SUCCESS);
        count = 0xFFFF'FFFF;
        const TEST_FRAME packet = TestFrame(70, 1);
        ASSERT_EQ(VekTransmitPackets(handle, 0, packet.data(), 70, 70, &count), VEK_SUCCESS);
        EXPECT_EQ(count, 29u);
        for (const uint32_t wanted : {1u, 0xFFFF'FFFF}) {
            count = wanted;
            EXPECT_EQ(VekTransmitPackets(handle, 0, nullptr, 0, 0, &count), VEK_SUCCESS);
            EXPECT_EQ(count, 0u);
        }
        LorvexModelHoldTransmit(bench.Device, false);
        EXPECT_EQ(ReceiveTestFrame(handle), TestFrame(60));
        for (uint32_t n = 0; n < 29; ++n) ASSERT_EQ(ReceiveTestFrame(handle), packet);

        for (uint32_t round = 0; round < 5; ++round) {  // the loaded ring can be sent for ever
            count = 0xFFFF'FFFF;
            ASSERT_EQ(VekTransmitPackets(handle, 0, nullptr, 0, 0, &count), VEK_SUCCESS);
            EXPECT_EQ(count, 31u);
            uint32_t loaded = 0;
            for (TEST_FRAME got; !(got = ReceiveTestFrame(handle)).empty();) {
                loaded += got == packet;
                ASSERT_TRUE(got == packet || got == TestFrame(60));
            }
            EXPECT_GE(loaded, 28u);
            ASSERT_EQ(VekSetCurrentTxQueue(handle, 1), VEK_SUCCESS);
            for (uint32_t n = 0; n < 130; ++n) {  // more than the pool has buffers
                ASSERT_EQ(SendTestFrame(handle, TestFrame(80, n), 1), VEK_SUCCESS);
                ASSERT_EQ(ReceiveTestFrame(handle), TestFrame(80, n));
            }
        }
    }
}

TEST(LorvexTransmit, LoadedPacketsRepeatInTurnAndTheirBuffersReturn) {
    struct {
        uint32_t packets, wanted, loaded, sent, buffers, kept;
    } const cases[] = {
        {3, 8, 8, 8, 3, 0},
        {10, 4, 4, 4, 4, 0},
        {2, 100, 31, 31, 2, 0},
        {5, 0xFFFF'FFFF, 32, 31, 5, 5},  // for the next burst
    };
    for (const LORVEX_TRAFFIC& how : {LORVEX_TRAFFIC{.DescriptorType = 1}, {kLorvexV128, 0}}) {
        const LORVEX_LOOPBACK_BENCH bench(how);
        VEK_ADAPTER_HANDLE handle = bench.Handle;
        for (const auto& c : cases) {
            SCOPED_TRACE(c.wanted);
            const TEST_FRAME all = Frames(c.packets, 70);
            uint32_t count = c.wanted;
            ASSERT_EQ(VekLoadPackets(handle, 0, all.data(), all.size(), 70, &count), VEK_SUCCESS);
            EXPECT_EQ(count, c.loaded);
            EXPECT_EQ(BuffersInUse(handle), c.buffers);
            EXPECT_TRUE(ReceiveTestFrame(handle).empty());
            count = c.wanted;
            ASSERT_EQ(VekTransmitPackets(handle, 0, all.data(), all.size(), 70, &count),
                      VEK_SUCCESS);
            EXPECT_EQ(count, c.sent);
            for (uint32_t n = 0; n < c.sent; ++n)
                ASSERT_EQ(ReceiveTestFrame(handle), TestFrame(70, n % c.packets));
            EXPECT_TRUE(ReceiveTestFrame(handle).empty());
            EXPECT_EQ(FreeDescriptors(handle), 31u);
            EXPECT_EQ(BuffersInUse(handle), c.kept);
        }
    }
}

TEST(LorvexTransmit, ALoadGoesOnWithTheBuffersThatThePoolHas) {
    for (const uint32_t method : {1, 2, 4}) {
        SCOPED_TRACE(method);
        const LORVEX_LOOPBACK_BENCH bench({.Method = method});
        VEK_ADAPTER_HANDLE handle = bench.Handle;
        for (uint32_t n = 0; n < 126; ++n) _VekGetFreeTransmitBuffer(handle, 7);
        const TEST_FRAME all = Frames(5, 70);
        uint32_t count = 0xFFFF'FFFF;
        ASSERT_EQ(VekTransmitPackets(handle, 0, all.data(), all.size(), 70, &count), VEK_SUCCESS);
        for (uint32_t n = 0; n < 31; ++n) ASSERT_EQ(ReceiveTestFrame(handle), TestFrame(70, n % 2));

        // The packets that wait in the ring have the last buffers.
        count = 2;
        ASSERT_EQ(VekLoadPackets(handle, 0, all.data(), all.size(), 70, &count), VEK_SUCCESS);
        EXPECT_EQ(_VekCountFreeTransmitBuffers(handle), 0u);
        ASSERT_EQ(VekTransmitPackets(handle, 0, &all[140], 140, 70, &count), VEK_SUCCESS);
        EXPECT_EQ(count, 2u);
        EXPECT_EQ(ReceiveTestFrame(handle), TestFrame(70, 2));
        EXPECT_EQ(ReceiveTestFrame(handle), TestFrame(70, 3));

        ASSERT_EQ(_VekResetTransmitBuffers(handle), VEK_SUCCESS);
        while (_VekGetFreeTransmitBuffer(handle, 7) != VEK_NO_TRANSMIT_BUFFER) continue;
        EXPECT_EQ(VekLoadPackets(handle, 0, all.data(), all.size(), 70, &count),
                  VEK_RESOURCE_UNAVAILABLE);
    }
}

TEST(LorvexTransmit, FinishedBurstsOfOtherQueuesLeaveBuffersForAll) {
    for (const LORVEX_TRAFFIC& how : {LORVEX_TRAFFIC{.Method = 1}, {.Method = 2}, {.Method = 4}}) {
        SCOPED_TRACE(how.Method);
        const LORVEX_LOOPBACK_BENCH bench(how);
        VEK_ADAPTER_HANDLE handle = bench.Handle;
        const TEST_FRAME loaded = TestFrame(100, 99);
        uint32_t count = 5;  // these wait for their turn while the pool runs dry
        ASSERT_EQ(VekLoadPackets(handle, 0, loaded.data(), 100, 100, &count), VEK_SUCCESS);
        const TEST_FRAME all = Frames(7, 70);
        for (uint32_t queue = 1; queue < 60; ++queue) {
            ASSERT_EQ(VekSetCurrentTxQueue(handle, queue), VEK_SUCCESS);
            count = 7;
            ASSERT_EQ(VekTransmitPackets(handle, queue, all.data(), all.size(), 70, &count),
                      VEK_SUCCESS);
            for (uint32_t n = 0; n < 7; ++n) ASSERT_EQ(ReceiveTestFrame(handle), TestFrame(70, n));
        }
        count = 5;
        ASSERT_EQ(VekTransmitPackets(handle, 0, nullptr, 0, 0, &count), VEK_SUCCESS);
        for (uint32_t n = 0; n < 5; ++n) ASSERT_EQ(ReceiveTestFrame(handle), loaded);

        for (uint32_t queue = 0; queue < 128; ++queue) {  // as many as there are buffers
            ASSERT_EQ(VekSetCurrentTxQueue(handle, queue), VEK_SUCCESS);
            count = 0xFFFF'FFFF;
            ASSERT_EQ(VekTransmitPackets(handle, queue, loaded.data(), 100, 100, &count),
                      VEK_SUCCESS);
            while (count-- != 0) ASSERT_EQ(ReceiveTestFrame(handle), loaded);
        }
        for (uint32_t queue = 0; queue < 128; ++queue) {
            ASSERT_EQ(SendTestFrame(handle, TestFrame(80, queue), queue), VEK_SUCCESS);
            ASSERT_EQ(ReceiveTestFrame(handle), TestFrame(80, queue));
        }
    }
}

TEST(LorvexTransmit, PacketsThatStayLoadedKeepNoOthersFromABuffer) {
    for (const uint32_t method : {1, 2, 4}) {
        SCOPED_TRACE(method);
        const LORVEX_LOOPBACK_BENCH bench({.Method = method});
        VEK_ADAPTER_HANDLE handle = bench.Handle;
        const auto load = [&](uint32_t queue, uint32_t packets) {
            const TEST_FRAME all = Frames(packets, 70);
            uint32_t count = 0xFFFF'FFFF;
            ASSERT_EQ(VekSetCurrentTxQueue(handle, queue), VEK_SUCCESS);
            ASSERT_EQ(VekLoadPackets(handle, queue, all.data(), all.size(), 70, &count),
                      VEK_SUCCESS);
        };
        for (uint32_t queue = 0; queue < 128; ++queue) load(queue, 1);
        EXPECT_EQ(_VekCountFreeTransmitBuffers(handle), 0u);
        LorvexModelHoldTransmit(bench.Device, true);
        uint32_t count = 4;
        EXPECT_EQ(VekTransmitPackets(handle, 9, nullptr, 0, 0, &count), VEK_SUCCESS);
        EXPECT_EQ(SendTestFrame(handle, TestFrame(80), 5), VEK_RESOURCE_UNAVAILABLE);
        for (const uint32_t loaded : {1, 0}) {
            count = 1;
            EXPECT_EQ(VekTransmitPackets(handle, 7, nullptr, 0, 0, &count),
                      loaded != 0 ? VEK_SUCCESS : VEK_RESOURCE_UNAVAILABLE);
            EXPECT_EQ(count, loaded);
            LorvexModelHoldTransmit(bench.Device, false);
            EXPECT_EQ(SendTestFrame(handle, TestFrame(80), 5), VEK_SUCCESS);
        }
        for (uint32_t queue = 0; queue < 10; ++queue) load(queue, 32);
    }
}

TEST(LorvexTransmit, ALostRequestSpoilsNoOtherFrame) {
    for (LORVEX_TRAFFIC how :
         {LORVEX_TRAFFIC{.Method = 1}, {.Method = 2}, {.Method = 4}, {kLorvexV128, 0}}) {
        SCOPED_TRACE(how.Method);
        how.More = kDriverMode;
        const LORVEX_LOOPBACK_BENCH bench(how);
        ExpectLostRequestsSpareOtherFrames(
            bench.Handle, [&](bool held) { LorvexModelHoldTransmit(bench.Device, held); });
    }
}

TEST(LorvexTransmit, ALostRequestStopsNoQueue) {
    const LORVEX_LOOPBACK_BENCH bench({.More = kDriverMode});
    ExpectLostRequestsStopNoQueue(bench.Handle);
}

TEST(LorvexTransmit, HeadAndTailOutsideTheRingAreNoIndex) {
    for (const uint32_t revision : {0, 1}) {
        for (const uint32_t value : {32u, ~0u}) {
            const LORVEX_LOOPBACK_BENCH bench({kLorvexV128, revision, 0, 2});
            VEK_ADAPTER_HANDLE handle = bench.Handle;
            ModelForceBits(bench.Device, TX_HEAD, ~0u, value);
            EXPECT_EQ(FreeDescriptors(handle), 0u);
            ModelForceBits(bench.Device, TX_HEAD, 0, 0);

            ModelForceBits(bench.Device, TX_TAIL, ~0u, value);
            EXPECT_EQ(FreeDescriptors(handle), 0u);
            ASSERT_EQ(VekSetResourceCalculationMethod(handle, 1, 1), VEK_SUCCESS);
            uint32_t count = 4;
            EXPECT_EQ(VekLoadPackets(handle, 0, TestFrame(60).data(), 60, 60, &count),
                      VEK_HARDWARE_FAILURE);
            MachineClearLog();
            const TRACE_RECORDER trace(VEK_TRACE_ERROR);
            EXPECT_EQ(VekTransmitPackets(handle, 0, nullptr, 0, 0, &count), VEK_HARDWARE_FAILURE);
            EXPECT_EQ(trace.Count("re-reading Tail Offset"),
                      revision != 0 && value > 32 ? 20u : 0u);
            EXPECT_TRUE(LoggedWrites().empty());
            EXPECT_EQ(BuffersInUse(handle), 0u);

            ModelForceBits(bench.Device, TX_TAIL, 0, 0);
            LorvexStartTraffic(handle, {kLorvexV128, revision, 0, 4});
            VekUserToKernelMemcpy(LorvexTxRecord(handle).transmit.head_writeback, &value,
                                  sizeof value);
            EXPECT_EQ(FreeDescriptors(handle), 0u);
        }
    }
}

}  // namespace
