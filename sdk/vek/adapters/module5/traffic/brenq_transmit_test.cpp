#include "module5/traffic/brenq_transmit.h"

#include <gtest/gtest.h>

#include <atomic>

#include "adapter.h"
#include "machine/models/brenq/traffic_model.h"
#include "module5/brenq_adapter.h"
#include "module5/traffic/brenq_ring_access.h"
#include "module5/traffic/brenq_traffic_fixture.h"
#include "module5/traffic/brenq_transmit_descriptors.h"
#include "traffic/transmit_buffers.h"

namespace {

constexpr uint32_t kTail = 0x108000;
constexpr uint32_t kPoolSize = 64;

void Restart(VEK_ADAPTER_HANDLE handle, uint32_t method) {
    ASSERT_EQ(VekSetResourceCalculationMethod(handle, method, BRENQ_TRANSMIT), VEK_SUCCESS);
    ASSERT_EQ(VekStopAdapter(handle), VEK_SUCCESS);
    ASSERT_EQ(VekStartAdapter(handle), VEK_SUCCESS);
}

void SwitchToOwnVsi(VEK_ADAPTER_HANDLE handle) {
    VEK_BRENQ_ADAPTER_INTERFACE* brenq = _VekBrenqInterface(handle);
    brenq->VsiLoopback = true;
    brenq->VsiLoopbackNumber = brenq->MainVsi.vsi_number;
}

// After a count has collected what was sent.
uint32_t FreeBuffers(VEK_ADAPTER_HANDLE handle) {
    uint32_t count = 0;
    EXPECT_EQ(VekGetTransmitResourceCount(handle, &count), VEK_SUCCESS);
    return _VekCountFreeTransmitBuffers(handle);
}

// And the sender gets all its buffers back.
void ExpectFramesArrive(VEK_ADAPTER_HANDLE sender, VEK_ADAPTER_HANDLE receiver, uint32_t frames) {
    ASSERT_NO_FATAL_FAILURE(
        ExpectFramesTravel(sender, receiver, {.Frames = frames, .Smallest = 14, .Largest = 12288}));
    EXPECT_EQ(FreeBuffers(sender), std::max(kPoolSize, VekGetTxQueueCount(sender)));
}

class BrenqPackets : public testing::TestWithParam<uint32_t> {};  // by receive descriptor type
INSTANTIATE_TEST_SUITE_P(Forms, BrenqPackets, testing::Values(0, 1));

TEST_P(BrenqPackets, ComeBackThroughTheLoopback) {
    BRENQ_LOOPBACK_BENCH bench;
    ASSERT_EQ(VekSetRxDescriptorType(bench.Handle, GetParam()), VEK_SUCCESS);
    ExpectFramesArrive(bench.Handle, bench.Handle, 10'000);
}

TEST_P(BrenqPackets, CrossTheWire) {
    BRENQ_PAIR_BENCH bench;
    ASSERT_EQ(VekSetRxDescriptorType(bench.Peer, GetParam()), VEK_SUCCESS);
    Restart(bench.Handle, BRENQ_METHOD_HEAD_WRITEBACK);
    ExpectFramesArrive(bench.Handle, bench.Peer, 10'000);
    ExpectFramesArrive(bench.Peer, bench.Handle, 100);
}

TEST_P(BrenqPackets, TravelInDriverModeWithAPagedCache) {
    BRENQ_LOOPBACK_BENCH bench("queues=900", kDriverMode);
    ASSERT_EQ(BrenqModelSegment(bench.Device, 0), BRENQ_MODEL_SEGMENT::PAGED);
    ASSERT_EQ(VekSetRxDescriptorType(bench.Handle, GetParam()), VEK_SUCCESS);
    Restart(bench.Handle, GetParam() == 0 ? BRENQ_METHOD_DEFAULT : BRENQ_METHOD_HEAD_WRITEBACK);
    ExpectFramesArrive(bench.Handle, bench.Handle, 200);
}

TEST(BrenqTransmit, AFullRingRefusesAndLosesNothing) {
    for (const uint32_t method : {BRENQ_METHOD_DEFAULT, BRENQ_METHOD_HEAD_WRITEBACK}) {
        SCOPED_TRACE(method);
        BRENQ_LOOPBACK_BENCH bench;
        ASSERT_EQ(VekTransmitDataAndConfirm(bench.Handle, "a runt", 6, 0, nullptr), VEK_SUCCESS);
        Restart(bench.Handle, method);
        BrenqModelHoldTransmit(bench.Device, true);
        for (uint32_t i = 0; i < 59; ++i)
            ASSERT_EQ(SendTestFrame(bench.Handle, TestFrame(64, i)), VEK_SUCCESS);
        const TEST_FRAME last = TestFrame(64, 59);
        uint32_t more_follows = 0;
        EXPECT_EQ(VekTransmitData(bench.Handle, last.data(), 64, &more_follows),
                  VEK_RESOURCE_UNAVAILABLE);
        EXPECT_EQ(VekTransmitDataAndConfirm(bench.Handle, last.data(), 64, 10, nullptr),
                  VEK_TRANSMIT_TIMEOUT);
        EXPECT_EQ(SendTestFrame(bench.Handle, last), VEK_RESOURCE_UNAVAILABLE);

        BrenqModelHoldTransmit(bench.Device, false);
        for (uint32_t i = 0; i < 60; ++i)
            ASSERT_EQ(ReceiveTestFrame(bench.Handle), TestFrame(64, i));
        EXPECT_EQ(VekTransmitDataAndConfirm(bench.Handle, last.data(), 64, 1, nullptr),
                  VEK_SUCCESS);
        EXPECT_EQ(_VekCountFreeTransmitBuffers(bench.Handle), kPoolSize);
    }
}

TEST(BrenqTransmit, ARunningQueueGoesOnAfterAChangeOfTheMethod) {
    BRENQ_LOOPBACK_BENCH bench;
    for (const uint32_t method : {BRENQ_METHOD_HEAD_WRITEBACK, BRENQ_METHOD_DEFAULT}) {
        ASSERT_EQ(VekSetResourceCalculationMethod(bench.Handle, method, 1), VEK_SUCCESS);
        for (uint32_t i = 0; i < 70; ++i) {  // more than once round the ring
            const TEST_FRAME frame = TestFrame(64, i);
            ASSERT_EQ(VekTransmitDataAndConfirm(bench.Handle, frame.data(), 64, 1, nullptr),
                      VEK_SUCCESS);
            ASSERT_EQ(ReceiveTestFrame(bench.Handle), frame);
        }
        Restart(bench.Handle, method);
    }
}

TEST(BrenqTransmit, ContextDescriptorsThatWaitKeepTheirPlace) {
    for (const uint32_t method : {BRENQ_METHOD_DEFAULT, BRENQ_METHOD_HEAD_WRITEBACK}) {
        SCOPED_TRACE(method);
        BRENQ_LOOPBACK_BENCH bench;
        Restart(bench.Handle, method);
        BrenqModelHoldTransmit(bench.Device, true);
        BRENQ_SLOT context = {0, 1};
        for (uint32_t n = 0; n < 6; ++n) {
            ASSERT_EQ(VekTransmitDescriptor(bench.Handle, &context), VEK_SUCCESS);
        }
        uint32_t sent = 0;
        while (SendTestFrame(bench.Handle, TestFrame(64, sent)) == VEK_SUCCESS) ++sent;
        EXPECT_GE(sent, 50u);
        BrenqModelHoldTransmit(bench.Device, false);
        for (uint32_t n = 0; n < sent; ++n) {
            ASSERT_EQ(ReceiveTestFrame(bench.Handle), TestFrame(64, n)) << n;
        }

        BrenqModelHoldTransmit(bench.Device, true);
        ASSERT_EQ(SendTestFrame(bench.Handle, TestFrame(64)), VEK_SUCCESS);
        uint32_t contexts = 0;
        while (contexts < 64 && VekTransmitDescriptor(bench.Handle, &context) == VEK_SUCCESS) {
            ++contexts;
        }
        BrenqModelHoldTransmit(bench.Device, false);
        EXPECT_EQ(ReceiveTestFrame(bench.Handle), TestFrame(64)) << contexts;
    }
}

TEST(BrenqTransmit, JoinsPiecesAndInsertsATag) {
    BRENQ_LOOPBACK_BENCH bench;
    TEST_FRAME frame = TestFrame(100);
    uint32_t flags = 0xA1230004;
    ASSERT_EQ(VekTransmitData(bench.Handle, frame.data(), 30, &flags), VEK_SUCCESS);
    flags |= 1;
    ASSERT_EQ(VekTransmitData(bench.Handle, &frame[30], 70, &flags), VEK_SUCCESS);
    TEST_FRAME received = ReceiveTestFrame(bench.Handle, 0, &flags);
    frame.insert(frame.begin() + 12, {0x81, 0x00, 0xA1, 0x23});
    EXPECT_EQ(received, frame);
}

TEST(BrenqTransmit, SendsTheCallersDescriptorMoreThanOnce) {
    BRENQ_LOOPBACK_BENCH bench;
    BRENQ_SLOT descriptor = {0, 0x70};
    for (const uint32_t size : {64, 128}) {
        const TEST_FRAME frame = TestFrame(size);
        ASSERT_EQ(VekTransmitDataAndDescriptorOnQueueAndConfirm(bench.Handle, 0, frame.data(), size,
                                                                0, nullptr, &descriptor),
                  VEK_SUCCESS);
        EXPECT_EQ(ReceiveTestFrame(bench.Handle), frame);
    }
    EXPECT_EQ(VekTransmitDescriptor(bench.Handle, nullptr), VEK_INVALID_PARAMETER);
}

TEST(BrenqTransmit, ARefusedPacketLeavesNoContextDescriptorBehind) {
    BRENQ_LOOPBACK_BENCH bench;
    SwitchToOwnVsi(bench.Handle);
    EXPECT_EQ(SendTestFrame(bench.Handle, TestFrame(12289)), VEK_INVALID_PARAMETER);
    _VekBrenqInterface(bench.Handle)->VsiLoopback = false;
    ASSERT_EQ(SendTestFrame(bench.Handle, TestFrame(64)), VEK_SUCCESS);
    EXPECT_EQ(ModelRegister(bench.Device, kTail), 1u);
}

TEST(BrenqTransmit, DoesNotFollowAHeadOrTailBeyondTheRing) {
    BRENQ_LOOPBACK_BENCH bench;
    const TEST_FRAME frame = TestFrame(64);
    ModelForceBits(bench.Device, kTail, 64, 64);
    uint32_t count = 1;
    EXPECT_EQ(VekLoadPackets(bench.Handle, 0, frame.data(), 64, 64, &count), VEK_HARDWARE_FAILURE);
    count = 1;
    EXPECT_EQ(VekTransmitPackets(bench.Handle, 0, nullptr, 0, 0, &count), VEK_HARDWARE_FAILURE);
    EXPECT_EQ(FreeBuffers(bench.Handle), kPoolSize);
    ModelForceBits(bench.Device, kTail, 0, 0);

    Restart(bench.Handle, BRENQ_METHOD_HEAD_WRITEBACK);
    *static_cast<uint32_t*>(_VekBrenqTxQueue(bench.Handle, 0)->transmit.head_writeback) = 64;
    EXPECT_EQ(VekGetTransmitDescriptorCountOnQueue(bench.Handle, 0, &count),
              VEK_HEAD_WRITEBACK_FAILED);
    EXPECT_EQ(count, 0u);
}

TEST(BrenqTransmit, BatchesGoRoundTheirPacketsAndReturnTheirBuffers) {
    const struct {
        const char* what;
        uint32_t packets, wanted;
        bool vsi_loopback;
        uint32_t sent, frames;
    } cases[] = {
        {"round robin", 3, 8, false, 8, 8},
        {"more packets than descriptors", 20, 5, false, 5, 5},
        {"more than is free", 2, 1000, false, 62, 62},
        {"none", 2, 0, false, 0, 0},
        {"pairs", 3, 5, true, 4, 2},
        {"pairs, round robin", 2, 10, true, 10, 5},
    };
    for (const uint32_t method : {BRENQ_METHOD_DEFAULT, BRENQ_METHOD_HEAD_WRITEBACK}) {
        BRENQ_LOOPBACK_BENCH bench("", "", kTrafficFlags | VEK_INIT_VSI_LOOPBACK);
        Restart(bench.Handle, method);
        SwitchToOwnVsi(bench.Handle);
        for (const auto& c : cases) {
            SCOPED_TRACE(c.what);
            _VekBrenqInterface(bench.Handle)->VsiLoopback = c.vsi_loopback;
            TEST_FRAME data;
            for (uint32_t i = 0; i < c.packets; ++i) {
                std::ranges::copy(TestFrame(80, i), std::back_inserter(data));
            }
            uint32_t count = c.wanted;
            ASSERT_EQ(VekTransmitPackets(bench.Handle, 0, data.data(), data.size(), 80, &count),
                      VEK_SUCCESS);
            EXPECT_EQ(count, c.sent);
            for (uint32_t i = 0; i < c.frames; ++i) {
                ASSERT_EQ(ReceiveTestFrame(bench.Handle), TestFrame(80, i % c.packets));
            }
            EXPECT_TRUE(ReceiveTestFrame(bench.Handle).empty());
            EXPECT_EQ(FreeBuffers(bench.Handle), kPoolSize);
        }
    }
}

TEST(BrenqTransmit, AWholeRingIsLoadedOnceAndFiredAgainAndAgain) {
    BRENQ_LOOPBACK_BENCH bench;
    const TEST_FRAME frame = TestFrame(64);
    uint32_t count = UINT32_MAX;
    for (int load = 0; load < 3; ++load) {
        count = UINT32_MAX;
        ASSERT_EQ(VekLoadPackets(bench.Handle, 0, frame.data(), 64, 64, &count), VEK_SUCCESS);
    }
    EXPECT_EQ(count, 64u);
    EXPECT_EQ(FreeBuffers(bench.Handle), kPoolSize - 1);
    EXPECT_TRUE(ReceiveTestFrame(bench.Handle).empty());
    for (const uint8_t* data : {frame.data(), {}, {}}) {
        count = UINT32_MAX;
        ASSERT_EQ(VekTransmitPackets(bench.Handle, 0, data, 64, 64, &count), VEK_SUCCESS);
        ASSERT_EQ(count, 62u);
        while (count-- != 0) ASSERT_EQ(ReceiveTestFrame(bench.Handle), frame);
    }
}

TEST(BrenqTransmit, ASingleFrameLeavesNoHalfPairInARingThatIsSentAgain) {
    BRENQ_LOOPBACK_BENCH bench("", "", kTrafficFlags | VEK_INIT_VSI_LOOPBACK);
    SwitchToOwnVsi(bench.Handle);
    const TEST_FRAME frame = TestFrame(64);
    uint32_t count = UINT32_MAX;
    ASSERT_EQ(VekLoadPackets(bench.Handle, 0, frame.data(), 64, 64, &count), VEK_SUCCESS);
    BRENQ_SLOT own = {0, 0x70};  // without a context descriptor
    ASSERT_EQ(VekTransmitDataAndDescriptorOnQueueAndConfirm(bench.Handle, 0, frame.data(), 64, 0,
                                                            nullptr, &own),
              VEK_SUCCESS);
    BrenqModelHoldTransmit(bench.Device, true);
    count = 5;
    ASSERT_EQ(VekTransmitPackets(bench.Handle, 0, nullptr, 0, 0, &count), VEK_SUCCESS);
    EXPECT_EQ(count, 4u);
    for (uint32_t slot = 1; slot <= count; ++slot) {
        const BRENQ_SLOT& sent = *_VekBrenqRingSlot(*_VekBrenqTxQueue(bench.Handle, 0), slot);
        EXPECT_EQ(_VekBrenqIsContextDescriptor(sent), slot % 2 == 1) << slot;
    }
}

TEST(BrenqTransmit, LoadedPacketsKeepTheirBuffersUntilTheyAreSent) {
    BRENQ_LOOPBACK_BENCH bench;
    ExpectFramesArrive(bench.Handle, bench.Handle, 75);  // every slot says "done" now
    const TEST_FRAME frame = TestFrame(64);
    uint32_t count = 4;
    ASSERT_EQ(VekLoadPackets(bench.Handle, 0, frame.data(), 64, 64, &count), VEK_SUCCESS);
    BrenqModelHoldTransmit(bench.Device, true);
    for (const uint32_t loaded : {4, 0}) {
        count = UINT32_MAX;
        ASSERT_EQ(VekTransmitPackets(bench.Handle, 0, nullptr, 0, 0, &count), VEK_SUCCESS);
        EXPECT_EQ(count, loaded);
    }
    EXPECT_EQ(FreeBuffers(bench.Handle), kPoolSize - 1);
    BrenqModelHoldTransmit(bench.Device, false);
    EXPECT_EQ(FreeBuffers(bench.Handle), kPoolSize);
}

TEST(BrenqTransmit, BuffersComeBackAlsoFromAQueueThatIsNotUsedAgain) {
    for (const uint32_t method : {BRENQ_METHOD_DEFAULT, BRENQ_METHOD_HEAD_WRITEBACK}) {
        SCOPED_TRACE(method);
        BRENQ_LOOPBACK_BENCH bench;
        Restart(bench.Handle, method);
        ASSERT_EQ(VekSetCurrentTxQueue(bench.Handle, 1), VEK_SUCCESS);
        const TEST_FRAME data = TestFrame(62 * 64);
        uint32_t count = 62;
        ASSERT_EQ(VekTransmitPackets(bench.Handle, 0, data.data(), data.size(), 64, &count),
                  VEK_SUCCESS);
        EXPECT_EQ(_VekCountFreeTransmitBuffers(bench.Handle), kPoolSize - 62);
        EXPECT_EQ(SendTestFrame(bench.Handle, TestFrame(64), 1), VEK_SUCCESS);
    }
}

TEST(BrenqTransmit, PacketsThatStayLoadedKeepNoOthersFromABuffer) {
    BRENQ_LOOPBACK_BENCH bench;
    const TEST_FRAME frame = TestFrame(64);
    uint32_t count;
    for (uint32_t queue = 0; queue < VekGetTxQueueCount(bench.Handle); ++queue) {
        count = UINT32_MAX;
        ASSERT_EQ(VekSetCurrentTxQueue(bench.Handle, queue), VEK_SUCCESS);
        ASSERT_EQ(VekLoadPackets(bench.Handle, queue, frame.data(), 64, 64, &count), VEK_SUCCESS);
    }
    EXPECT_EQ(_VekCountFreeTransmitBuffers(bench.Handle), 0u);
    BrenqModelHoldTransmit(bench.Device, true);
    count = 4;
    EXPECT_EQ(VekTransmitPackets(bench.Handle, 9, frame.data(), 64, 64, &count), VEK_SUCCESS);
    EXPECT_EQ(SendTestFrame(bench.Handle, frame, 5), VEK_RESOURCE_UNAVAILABLE);
    for (const uint32_t loaded : {1, 0}) {
        count = 1;
        EXPECT_EQ(VekTransmitPackets(bench.Handle, 7, nullptr, 0, 0, &count),
                  loaded != 0 ? VEK_SUCCESS : VEK_RESOURCE_UNAVAILABLE);
        EXPECT_EQ(count, loaded);
        BrenqModelHoldTransmit(bench.Device, false);
        EXPECT_EQ(SendTestFrame(bench.Handle, frame, 5), VEK_SUCCESS);
    }
}

TEST(BrenqTransmit, ABatchTakesItsBuffersFromTheQueueThatWasLoadedFirst) {
    BRENQ_LOOPBACK_BENCH bench;
    const TEST_FRAME frame = TestFrame(64 * 64);
    uint32_t count;
    for (const uint32_t queue : {2, 3, 4}) {  // the first one's packets take all that is left
        ASSERT_EQ(VekSetCurrentTxQueue(bench.Handle, queue), VEK_SUCCESS);
        count = UINT32_MAX;
        ASSERT_EQ(VekLoadPackets(bench.Handle, queue, frame.data(), queue == 2 ? 64 * 64 : 64, 64,
                                 &count),
                  VEK_SUCCESS);
    }
    for (const uint32_t queue : {2, 3, 4}) {
        count = 1;
        EXPECT_EQ(VekTransmitPackets(bench.Handle, queue, nullptr, 0, 0, &count),
                  queue == 2 ? VEK_RESOURCE_UNAVAILABLE : VEK_SUCCESS);
        EXPECT_EQ(count, queue == 2 ? 0u : 1u);
    }
}

TEST(BrenqTransmit, ARingThatLostItsBuffersToASmallerBatchSendsNothingOfOtherQueues) {
    BRENQ_LOOPBACK_BENCH bench;
    const TEST_FRAME frames = TestFrame(64 * 64), batch = TestFrame(64, 1);
    uint32_t count = UINT32_MAX;
    ASSERT_EQ(VekLoadPackets(bench.Handle, 0, frames.data(), 64 * 64, 64, &count), VEK_SUCCESS);
    count = 1;
    ASSERT_EQ(VekLoadPackets(bench.Handle, 0, batch.data(), 64, 64, &count), VEK_SUCCESS);
    EXPECT_EQ(count, 1u);
    ASSERT_EQ(VekSetCurrentTxQueue(bench.Handle, 1), VEK_SUCCESS);
    for (uint32_t i = 0; i < 3; ++i) {
        ASSERT_EQ(SendTestFrame(bench.Handle, TestFrame(64, 2), 1), VEK_SUCCESS);
        EXPECT_EQ(ReceiveTestFrame(bench.Handle), TestFrame(64, 2));
    }
    count = 3;
    ASSERT_EQ(VekTransmitPackets(bench.Handle, 0, nullptr, 0, 0, &count), VEK_SUCCESS);
    for (uint32_t i = 0; i < count; ++i) EXPECT_EQ(ReceiveTestFrame(bench.Handle), batch);
}

TEST(BrenqTransmit, AWholeRingLoadLeavesPacketsInFlightAlone) {
    for (const uint32_t method : {BRENQ_METHOD_DEFAULT, BRENQ_METHOD_HEAD_WRITEBACK}) {
        SCOPED_TRACE(method);
        BRENQ_LOOPBACK_BENCH bench;
        Restart(bench.Handle, method);
        BrenqModelHoldTransmit(bench.Device, true);
        for (uint32_t i = 0; i < 10; ++i)
            ASSERT_EQ(SendTestFrame(bench.Handle, TestFrame(64, i)), VEK_SUCCESS);
        const TEST_FRAME loaded = TestFrame(64, 99);
        uint32_t count = 0;
        for (uint32_t load = 0; load < kPoolSize; ++load) {  // once round the pool
            count = UINT32_MAX;
            ASSERT_EQ(VekLoadPackets(bench.Handle, 0, loaded.data(), 64, 64, &count), VEK_SUCCESS);
            ASSERT_EQ(count, 64u);
        }
        count = UINT32_MAX;
        ASSERT_EQ(VekTransmitPackets(bench.Handle, 0, loaded.data(), 64, 64, &count), VEK_SUCCESS);
        EXPECT_EQ(count, 52u);
        EXPECT_EQ(FreeBuffers(bench.Handle), kPoolSize - 11);

        BrenqModelHoldTransmit(bench.Device, false);
        for (uint32_t i = 0; i < 62; ++i)
            ASSERT_EQ(ReceiveTestFrame(bench.Handle), i < 10 ? TestFrame(64, i) : loaded);
        EXPECT_EQ(FreeBuffers(bench.Handle), kPoolSize - 1);  // twelve slots are still loaded
        Restart(bench.Handle, method);
        EXPECT_EQ(FreeBuffers(bench.Handle), kPoolSize);
    }
}

// ---- Offloads

// Ethernet, IPv4 from 10.0.0.1 to 10.0.0.2, TCP with sequence number 0x1000; no checksums.
TEST_FRAME TcpFrame(uint8_t payload) {
    TEST_FRAME frame = TestFrame(12 + 2);
    frame.resize(12);
    frame.insert(frame.end(), {0x08, 0x00, 0x45, 0, 0,  static_cast<uint8_t>(40 + payload),
                               0,    7,    0,    0, 64, 6,
                               0,    0,    10,   0, 0,  1,
                               10,   0,    0,    2});
    frame.insert(frame.end(),
                 {0, 1, 0, 2, 0, 0, 0x10, 0, 0, 0, 0, 0, 0x50, 0x18, 0, 0, 0, 0, 0, 0});
    for (uint8_t i = 0; i < payload; ++i) frame.push_back(i);
    return frame;
}

VEK_ADAPTER_CONFIGURATION Layout(uint16_t packet, uint16_t ipv4, uint16_t protocol) {
    VEK_ADAPTER_CONFIGURATION layout{};
    layout.Packet = packet;
    layout.MacHeaderLength = 14;
    layout.IpHeaderLength = layout.L4HeaderLength = layout.OuterIpHeaderLength = 20;
    layout.Ipv4 = ipv4;
    layout.L4Protocol = protocol;
    layout.SegmentSize = 40;
    layout.PayloadLength = 100;
    layout.TunnelLength = 30;
    return layout;
}

uint32_t Word(const TEST_FRAME& frame, uint32_t at) { return frame.at(at) << 8 | frame.at(at + 1); }

TEST(BrenqOffloads, ShowInTheDescriptors) {
    constexpr uint64_t kLengths = 7 << 16 | 5 << 23 | 5ull << 30;
    const struct {
        const char* what;
        uint32_t offloads;
        VEK_ADAPTER_CONFIGURATION layout;
        uint64_t data;
        BRENQ_SLOT context = {};
    } cases[] = {
        {"none that shapes packets", 0x10, Layout(0x12, 1, 1), 0},
        {"packet not described", 0x5, Layout(0, 1, 1), 0},
        {"IPv4", 0x1, Layout(0x12, 1, 1), kLengths | 0x600},
        {"IPv6 and TCP", 0x5, Layout(0x11, 0, 1), kLengths | 0x1200},
        {"IPv4 as it is and UDP", 0x9, Layout(0x22, 2, 0), kLengths | 0x3400},
        {"UDP offload, TCP packet", 0x8, Layout(0x12, 1, 1), kLengths},
        {"SCTP", 0x200000, Layout(0x32, 1, 2), kLengths | 0x2000},
        {"GRE", 0x4, Layout(0x812, 1, 1), kLengths | 0x1000, {15 << 12 | 0x400 | 5 << 2 | 3, 1}},
        {"UDP tunnel",
         0x4,
         Layout(0x1012, 1, 1),
         kLengths | 0x1000,
         {15 << 12 | 0x200 | 5 << 2 | 3, 1}},
        {"segmentation",
         0x2000,
         Layout(0x12, 1, 1),
         kLengths | 0x1600,
         {0, 40ull << 50 | 100ull << 30 | 0x11}},
        {"segmentation in a UDP tunnel",
         0x2000,
         Layout(0x1032, 1, 1),
         kLengths | 0x1600,
         {15 << 12 | 0x200 | 5 << 2 | 3, 40ull << 50 | 100ull << 30 | 0x11}},
    };
    BRENQ_LOOPBACK_BENCH bench;
    BrenqModelHoldTransmit(bench.Device, true);
    const BRENQ_SLOT* slot = _VekBrenqRingSlot(*_VekBrenqTxQueue(bench.Handle, 0), 0);
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        bench.Handle->EnabledOffloads = c.offloads;
        bench.Handle->Configuration = c.layout;
        ASSERT_EQ(SendTestFrame(bench.Handle, TcpFrame(100)), VEK_SUCCESS);
        if (c.context.Second != 0) {
            EXPECT_EQ(slot->First, c.context.First);
            EXPECT_EQ(slot++->Second, c.context.Second);
        }
        EXPECT_EQ(slot++->Second, 154ull << 34 | c.data | 0x70);
    }
    SwitchToOwnVsi(bench.Handle);
    EXPECT_EQ(SendTestFrame(bench.Handle, TcpFrame(100)), VEK_INVALID_PARAMETER);
}

TEST(BrenqOffloads, ChecksumsAreInsertedAndChecked) {
    const struct {
        uint32_t offloads, ip, tcp, flags;
    } cases[] = {
        {0, 0, 0, 0x61}, {1, 0x66C4, 0, 0x21}, {4, 0, 0x89C3, 0x41}, {5, 0x66C4, 0x89C3, 1}};
    BRENQ_LOOPBACK_BENCH bench;
    bench.Handle->Configuration = Layout(0x12, 1, 1);
    for (const auto& c : cases) {
        bench.Handle->EnabledOffloads = c.offloads;
        ASSERT_EQ(SendTestFrame(bench.Handle, TcpFrame(3)), VEK_SUCCESS);
        uint32_t flags = 0;
        const TEST_FRAME frame = ReceiveTestFrame(bench.Handle, 0, &flags);
        EXPECT_EQ(Word(frame, 24), c.ip);
        EXPECT_EQ(Word(frame, 50), c.tcp);
        EXPECT_EQ(flags, c.flags);
    }
}

TEST_FRAME Joined(std::initializer_list<TEST_FRAME> pieces) {
    TEST_FRAME frame;
    for (const TEST_FRAME& piece : pieces) std::ranges::copy(piece, std::back_inserter(frame));
    return frame;
}

// From the Ethernet header to the end of the IP header, from host 1 to host 2.
TEST_FRAME IpHeaders(uint8_t version, uint8_t protocol, uint8_t payload) {
    TEST_FRAME frame = TcpFrame(0);
    frame.resize(14 + 20);
    frame[17] = 20 + payload;
    frame[23] = protocol;
    if (version == 4) return frame;
    frame.resize(12);
    frame = Joined({frame, {0x86, 0xDD, 0x60, 0, 0, 0, 0, payload, protocol, 64}, TEST_FRAME(32)});
    frame[37] = 1;
    frame[53] = 2;
    return frame;
}

TEST(BrenqOffloads, ReachOtherProtocolsAndTheInsideOfATunnel) {
    const TEST_FRAME udp = {0, 1, 0, 2, 0, 11, 0, 0, 1, 2, 3};
    const TEST_FRAME sctp = {0, 1, 0, 2, 0, 0, 0, 9, 0, 0, 0, 0, 1, 2, 3, 4};
    const TEST_FRAME udp4 = Joined({IpHeaders(4, 17, 11), udp});
    VEK_ADAPTER_CONFIGURATION whole = Layout(0x12, 1, 1);
    whole.SegmentSize = 0;
    VEK_ADAPTER_CONFIGURATION ipv6 = Layout(0x24, 0, 0);
    ipv6.IpHeaderLength = 40;
    const struct {
        const char* what;
        uint32_t offloads;
        VEK_ADAPTER_CONFIGURATION layout;
        TEST_FRAME frame;
        std::vector<std::pair<uint32_t, uint16_t>> inserted;
    } cases[] = {
        {"UDP", 0x8, Layout(0x22, 1, 0), udp4, {{40, 0xE7D0}}},
        {"UDP over IPv6", 0x9, ipv6, Joined({IpHeaders(6, 17, 11), udp}), {{60, 0xFBD0}}},
        {"SCTP",
         0x200000,
         Layout(0x32, 1, 2),
         Joined({IpHeaders(4, 132, 16), sctp}),
         {{42, 0xCDF4}, {44, 0x4069}}},
        {"TCP beside segmentation", 0x2000, whole, TcpFrame(100), {}},
        {"SCTP beside segmentation",
         0x2000,
         Layout(0x32, 1, 2),
         Joined({IpHeaders(4, 132, 16), sctp}),
         {}},
        {"GRE",
         0x9,
         Layout(0x822, 1, 0),
         Joined({IpHeaders(4, 47, 61), TEST_FRAME(16), udp4}),
         {{24, 0x6675}, {74, 0x66C5}, {90, 0xE7D0}}},
    };
    BRENQ_LOOPBACK_BENCH bench;
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        bench.Handle->EnabledOffloads = c.offloads;
        bench.Handle->Configuration = c.layout;
        ASSERT_EQ(SendTestFrame(bench.Handle, c.frame), VEK_SUCCESS);
        TEST_FRAME expected = c.frame;
        for (const auto& [at, word] : c.inserted) {
            expected[at] = word >> 8;
            expected[at + 1] = word & 0xFF;
        }
        EXPECT_EQ(ReceiveTestFrame(bench.Handle), expected);
    }
}

TEST(BrenqOffloads, ALargeTcpPacketArrivesInSegments) {
    BRENQ_LOOPBACK_BENCH bench;
    bench.Handle->Configuration = Layout(0x12, 1, 1);
    uint32_t done = 0;
    for (const uint32_t payload : {40, 40, 20, 40, 40, 20}) {
        if (done % 100 == 0) {
            done = 0;
            ASSERT_EQ(VekSetChecksumOffload(bench.Handle, VEK_CAPABILITY_TSO), VEK_SUCCESS);
            ASSERT_EQ(SendTestFrame(bench.Handle, TcpFrame(100)), VEK_SUCCESS);
        }
        uint32_t flags = 0;
        const TEST_FRAME segment = ReceiveTestFrame(bench.Handle, 0, &flags);
        ASSERT_EQ(segment.size(), 54 + payload);
        EXPECT_EQ(flags, 1u);
        EXPECT_EQ(Word(segment, 16), 40 + payload);
        EXPECT_EQ(Word(segment, 40), 0x1000 + done);
        EXPECT_EQ(segment[47], done == 0 ? 0x10 : 0x18);
        EXPECT_EQ(segment[54], done);
        done += payload;
    }
}

TEST(BrenqOffloads, ALargePacketInATunnelArrivesInSegments) {
    constexpr uint32_t kTunnelHeaders = 14 + 20 + 16;
    BRENQ_LOOPBACK_BENCH bench;
    bench.Handle->Configuration = Layout(0x1032, 1, 1);
    ASSERT_EQ(VekSetChecksumOffload(bench.Handle, VEK_CAPABILITY_TSO), VEK_SUCCESS);
    const TEST_FRAME packet = Joined({IpHeaders(4, 17, 16 + 154), TEST_FRAME(16), TcpFrame(100)});
    ASSERT_EQ(SendTestFrame(bench.Handle, packet), VEK_SUCCESS);
    for (const uint32_t payload : {40, 40, 20}) {
        const TEST_FRAME segment = ReceiveTestFrame(bench.Handle);
        ASSERT_EQ(segment.size(), kTunnelHeaders + 54 + payload);
        EXPECT_EQ(Word(segment, 16), segment.size() - 14);
        EXPECT_EQ(Word(segment, 38), segment.size() - 34);
        EXPECT_EQ(Word(segment, kTunnelHeaders + 16), 40 + payload);
    }
}

// ---- Threads

constexpr uint32_t kFramesPerThread = 500;

struct SENDER {
    VEK_ADAPTER_HANDLE Handle;
    uint32_t Queue;
    std::atomic<uint32_t> Arrived = 0;
    VEK_THREAD Thread = {};
};

// The length tells the queue. No more are under way than the receive ring takes.
void SendNumberedFrames(void* parameter) {
    auto* sender = static_cast<SENDER*>(parameter);
    for (uint32_t i = 0; i < kFramesPerThread; ++i) {
        while (i >= sender->Arrived + 16) VekDelayMicroseconds(1);
        EXPECT_EQ(SendTestFrame(sender->Handle, TestFrame(64 + sender->Queue, i), sender->Queue),
                  VEK_SUCCESS);
    }
}

TEST(BrenqTrafficThreads, TwoQueuesSendWhileAThirdThreadReceives) {
    BRENQ_LOOPBACK_BENCH bench;
    ASSERT_EQ(VekSetCurrentTxQueue(bench.Handle, 1), VEK_SUCCESS);
    SENDER senders[] = {{bench.Handle, 0}, {bench.Handle, 1}};
    for (SENDER& sender : senders) {
        ASSERT_EQ(VekCreateThread(SendNumberedFrames, &sender, &sender.Thread), VEK_SUCCESS);
    }
    const uint64_t deadline = MachineTime() + 60'000'000;
    for (uint32_t received = 0; received < 2 * kFramesPerThread && MachineTime() < deadline;) {
        const TEST_FRAME frame = ReceiveTestFrame(bench.Handle);
        if (frame.empty()) {
            VekDelayMicroseconds(100);
            continue;
        }
        EXPECT_EQ(frame, TestFrame(frame.size(), senders[frame.size() % 2].Arrived++));
        ++received;
    }
    for (SENDER& sender : senders) {
        EXPECT_EQ(sender.Arrived.exchange(kFramesPerThread), kFramesPerThread);
        while (VekIsThreadRunning(&sender.Thread)) VekDelayMilliseconds(1);
        EXPECT_EQ(VekTerminateThread(&sender.Thread), VEK_SUCCESS);
    }
}

TEST(BrenqTransmit, ALostRequestStopsNoQueue) {
    BRENQ_LOOPBACK_BENCH bench("", kDriverMode);
    ExpectLostRequestsStopNoQueue(bench.Handle);
}

TEST(BrenqTransmit, ALostRequestSpoilsNoOtherFrame) {
    for (const uint32_t method : {BRENQ_METHOD_DEFAULT, BRENQ_METHOD_HEAD_WRITEBACK}) {
        SCOPED_TRACE(method);
        BRENQ_LOOPBACK_BENCH bench("", kDriverMode);
        Restart(bench.Handle, method);
        ExpectFramesTravel(bench.Handle, bench.Handle, {.Frames = 30});
        ExpectLostRequestsSpareOtherFrames(
            bench.Handle, [&](bool held) { BrenqModelHoldTransmit(bench.Device, held); });
    }
}

}  // namespace
