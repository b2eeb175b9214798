/*
 * Runs frames through the adapter's transmit and receive queues against a model of the device,
 * looped back so that what one queue sends arrives at a receive queue of the same adapter. Most
 * tests open the loopback bench, optionally stop the transmit unit so that frames pile up in the
 * rings, send one by one or in bursts, then compare what arrives, the free descriptors and the
 * free buffers. The transmit queues share one pool of buffers, and many tests check who may take a
 * buffer back and when. The last groups cover competing threads, failed allocations and the
 * release of memory the device could still use.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <functional>

#include "machine/parts/frame.h"
#include "module6/jorsk_fixture.h"
#include "module6/jorsk_transmit.h"
#include "testing/fail_each_step_fixture.h"
#include "testing/traffic_fixture.h"
#include "traffic/transmit_buffers.h"
#include "vek/link.h"

namespace {

// Bases of the per-queue registers. Each queue has a block of 64 registers, so receive queue 5
// starts at 0x4000 + 64 * 5 = 0x4140.
constexpr uint32_t kTx = 0x8000;
constexpr uint32_t kRx = 0x4000;

// 66.9.149.187:2794 to 161.142.100.80:1766, with all checksums 0.
TEST_FRAME TcpFrame(uint32_t payload) {
    // 54 bytes of headers: 14 for Ethernet, 20 for IPv4 and 20 for TCP. The payload keeps the
    // pattern of TestFrame.
    TEST_FRAME frame = TestFrame(54 + payload);
    constexpr uint8_t kHeaders[] = {
        8,  0,   0x45, 0, 0,    0, 0, 1, 0, 0, 64, 6, 0, 0,    66,   9, 149, 187, 161, 142, 100,
        80, 0xA, 0xEA, 6, 0xE6, 0, 0, 0, 1, 0, 0,  0, 0, 0x50, 0x10, 0, 0,   0,   0,   0,   0};
    // The 42 header bytes begin with the EtherType at offset 12, behind the two MAC addresses, and
    // end exactly at 54, where the payload starts.
    std::ranges::copy(kHeaders, &frame[12]);
    // The IPv4 total length sits 2 bytes into the IP header and leaves out the Ethernet header: a
    // payload of 10 gives a frame of 64 bytes and a length of 50.
    MachinePutBig(&frame[16], 2, 40 + payload);
    return frame;
}

// An adapter that receives its own frames. The constructor leaves it running with both units on,
// so a test can send at once.
struct LOOP_BENCH : JORSK_BENCH {
    // `descriptors` of each transmit ring, and buffers in the pool; 0: as usual.
    explicit LOOP_BENCH(uint32_t mode = JORSK_PULL_MODE, uint32_t descriptors = 0,
                        const char* more = "")
        : JORSK_BENCH("", more) {
        RequireSuccess(Open(kTrafficFlags), "opening the host interface");
        RequireSuccess(VekAllocateTransmitResources(Handle, descriptors, 0), "the rings");
        StartTrafficInLoopback(Handle, VEK_LOOPBACK_SWITCH);
        // A chosen mode only takes hold at the next start, hence the order here: choose the mode,
        // start the adapter again, then switch the transmit unit on.
        RequireSuccess(VekSetTxMode(Handle, mode), "the mode");
        RequireSuccess(VekStartAdapter(Handle), "the change of the mode");
        RequireSuccess(VekSetTransmitUnit(Handle, 1), "the transmit unit");
    }
    // Of the transmit unit alone; the queues stay enabled.
    void Pause(bool paused) const {
        // The two values differ in bit 0 only. While it is clear, sends are still accepted and
        // their frames wait in the rings, which lets a test fill a ring to a known level.
        RequireSuccess(VekWriteMacRegister32(Handle, 0x20C3, paused ? 0x110 : 0x111), "the pause");
    }
    // `flags` is taken by value, so the pointer handed on refers to a copy and the caller's
    // constant stays as it was.
    VEK_STATUS Send(const TEST_FRAME& frame, uint32_t flags) const {
        return VekTransmitData(Handle, frame.data(), frame.size(), &flags);
    }
    // Takes one of the driver's counting functions and applies it to queue 0, where most tests
    // send.
    uint32_t Count(VEK_STATUS (*count)(VEK_ADAPTER_HANDLE, uint32_t, uint32_t*)) const {
        uint32_t value = 0;
        EXPECT_EQ(count(Handle, 0, &value), VEK_SUCCESS);
        return value;
    }
    // Receives until an empty frame says that nothing is left. The frames are consumed, so a
    // second call in a row returns 0 unless more was sent.
    uint32_t Drain() const {
        uint32_t frames = 0;
        while (!ReceiveTestFrame(Handle).empty()) ++frames;
        return frames;
    }
    VEK_JORSK_TX_QUEUE& Tx() const { return JorskOf(Handle)->TxQueues[0]; }
    VEK_JORSK_RX_QUEUE& Rx() const { return JorskOf(Handle)->RxQueues[0]; }
};

// ---- Queues

TEST(JorskQueues, TheSetUpWritesItsRegistersInOrder) {
    LOOP_BENCH bench;
    MachineClearLog();
    ASSERT_EQ(VekSetCurrentRxQueue(bench.Handle, 5), VEK_SUCCESS);
    VEK_JORSK_RX_QUEUE rx = {};
    ASSERT_EQ(VekGetReceiveDescriptorByIndex(bench.Handle, 5, &rx), VEK_SUCCESS);
    EXPECT_EQ(std::pair(rx.BufferCount, rx.DescriptorType), std::pair(128u, 0u));
    EXPECT_EQ(VekGetRxDescriptorType(bench.Handle), 1u);
    const uint32_t r = kRx + 64 * 5;
    const uint64_t ring = rx.RingPhysicalAddress;
    // The length of 4096 bytes is 128 descriptors of 32 bytes, and 127 is the last index. That
    // index goes to r + 5 twice: before the write to r + 6, which carries the enable bit 0, and
    // again after it.
    EXPECT_EQ(bench.Writes(), (REGISTER_WRITES{{0x20C3, 0x111},
                                               {r, ring},
                                               {r + 1, ring >> 32},
                                               {r + 2, 4096},
                                               {r + 9, 0x813C},
                                               {r + 7, 0x301},
                                               {r + 4, 0},
                                               {r + 5, 127},
                                               {r + 3, 0},
                                               {r + 6, 0xFD},
                                               {r + 5, 127}}));

    // A ring that was only allocated is set up before its queue is enabled.
    ASSERT_EQ(VekFreeTransmitResources(bench.Handle), VEK_SUCCESS);
    ASSERT_EQ(VekAllocateTransmitResources(bench.Handle, 30, 0), VEK_SUCCESS);
    // The pool gets exactly the 30 buffers asked for, while the ring length of 512 bytes expected
    // below is no multiple of 30: the ring is not cut to the same number.
    EXPECT_EQ(bench.Handle->TransmitBuffers.Count, 30u);
    // The log is cleared before the refused send and the change of mode, so the list below also
    // shows that neither of them writes a register.
    MachineClearLog();
    EXPECT_EQ(SendTestFrame(bench.Handle, TestFrame(60), 3), VEK_RESOURCE_UNAVAILABLE);
    ASSERT_EQ(VekSetTxMode(bench.Handle, JORSK_PUSH_MODE), VEK_SUCCESS);
    ASSERT_EQ(VekSetCurrentTxQueue(bench.Handle, 3), VEK_SUCCESS);
    VEK_JORSK_TX_QUEUE tx = {};
    ASSERT_EQ(VekGetTransmitDescriptor(bench.Handle, &tx), VEK_SUCCESS);
    const uint32_t t = kTx + 64 * 3;
    const uint64_t sent = tx.RingPhysicalAddress;
    // Address, length and positions come first. Register t + 6 is written twice, and only the
    // second write adds the enable bit 0x4000, so the queue starts with everything else in place.
    EXPECT_EQ(bench.Writes(), (REGISTER_WRITES{{t, sent},
                                               {t + 1, sent >> 32},
                                               {t + 2, 512},
                                               {t + 4, 0},
                                               {t + 5, 0},
                                               {t + 3, 0},
                                               {t + 14, 1},
                                               {t + 7, 0},
                                               {t + 12, 0x5'0018},
                                               {t + 6, 0x1000'0000},
                                               {t + 6, 0x1000'4000}}));
    EXPECT_EQ(bench.Register(0x37), 0xFFFF'0000u);

    // Queues are numbered 0 to 127, so 128 is the first bad index. The status differs between the
    // transmit and the receive call, and callers may depend on either.
    EXPECT_EQ(VekSetCurrentTxQueue(bench.Handle, 128), VEK_INVALID_PARAMETER);
    EXPECT_EQ(VekSetCurrentRxQueue(bench.Handle, 128), VEK_INVALID_HANDLE);
    EXPECT_EQ(VekGetTransmitDescriptorByIndex(bench.Handle, 128, &tx), VEK_INVALID_PARAMETER);
    // The last argument chooses the direction, 1 for transmit and 0 for receive. Method 4 is
    // accepted for transmit only.
    EXPECT_EQ(VekSetResourceCalculationMethod(bench.Handle, 4, 0), VEK_INVALID_PARAMETER);
}

// The transmit resources can be allocated here, yet no queue exists to use them. The statuses are
// not uniform, so each call is pinned to its own.
TEST(JorskQueues, AnAdapterWithoutThemRefusesPackets) {
    JORSK_OPEN_BENCH bench;
    uint32_t value = 60;
    VEK_JORSK_RX_QUEUE record;
    EXPECT_EQ(VekAllocateTransmitResources(bench.Handle, 8, 0), VEK_SUCCESS);
    EXPECT_EQ(VekTransmitData(bench.Handle, &value, 4, nullptr), VEK_RESOURCE_UNAVAILABLE);
    EXPECT_EQ(VekReceiveData(bench.Handle, nullptr, nullptr, nullptr), VEK_INVALID_HANDLE);
    EXPECT_EQ(VekReceiveDataAndDescriptor(bench.Handle, nullptr, nullptr, nullptr, nullptr),
              VEK_RESOURCE_UNAVAILABLE);
    EXPECT_EQ(VekGetTransmitResourceCount(bench.Handle, &value), VEK_RESOURCE_UNAVAILABLE);
    EXPECT_EQ(VekGetReceiveResourceCount(bench.Handle, &value), VEK_INVALID_PARAMETER);
    EXPECT_EQ(VekGetTransmitDescriptorCount(bench.Handle, &value), VEK_INVALID_PARAMETER);
    EXPECT_EQ(VekGetReceiveDescriptor(bench.Handle, &record), VEK_INVALID_PARAMETER);
    EXPECT_EQ(VekSetReceiveUnit(bench.Handle, 1), VEK_SUCCESS);
    EXPECT_EQ(VekFreeReceiveResources(bench.Handle), VEK_RESOURCE_UNAVAILABLE);
}

TEST(JorskQueues, GoOnAfterEveryKindOfPause) {
    LOOP_BENCH bench(JORSK_PULL_MODE, 8);
    // Each entry stops traffic in a different way, from one unit alone to a reset of the adapter.
    // The same three calls after the pause must bring traffic back from all of them.
    const std::function<VEK_STATUS(VEK_ADAPTER_HANDLE)> pauses[] = {
        [](auto h) { return VekSetReceiveUnit(h, 0); },
        [](auto h) { return VekSetTransmitUnit(h, 0); },
        [](auto h) { return VekFirstFailure(VekSetReceiveUnit(h, 0), VekFreeReceiveResources(h)); },
        VekStopAdapter,
        VekResetAdapter,
    };
    for (const auto& pause : pauses) {
        SCOPED_TRACE(&pause - pauses);
        // 127 frames leave rings that began at 0 just before their wrap: 127 % 8 = 7 in the
        // transmit ring and 127 in the receive ring of 128. A restart that mixed old and new
        // positions would show in the next round.
        ExpectFramesTravel(bench.Handle, bench.Handle, {.Frames = 127, .Burst = 3});
        ASSERT_EQ(pause(bench.Handle), VEK_SUCCESS);
        StartTrafficInLoopback(bench.Handle, VEK_LOOPBACK_SWITCH);
        ASSERT_EQ(VekSetReceiveUnit(bench.Handle, 1), VEK_SUCCESS);
        ASSERT_EQ(VekSetTransmitUnit(bench.Handle, 1), VEK_SUCCESS);
        // One descriptor of the 8 always stays empty, so that a full ring differs from an empty
        // one. The pool has no such gap, and all 8 buffers must be back.
        EXPECT_EQ(bench.Count(VekGetTransmitDescriptorCountOnQueue), 7u);
        EXPECT_EQ(_VekCountFreeTransmitBuffers(bench.Handle), 8u);
    }
    // The loop sends before each pause, so the last pause needs this extra run to prove that
    // traffic goes on after it.
    ExpectFramesTravel(bench.Handle, bench.Handle, {.Frames = 9, .Burst = 3});
}

// ---- Packets

TEST(JorskTraffic, FramesOfAllSizesTravel) {
    for (const uint32_t mode : {JORSK_PULL_MODE, JORSK_PUSH_MODE}) {
        LOOP_BENCH bench(mode);
        ExpectFramesTravel(bench.Handle, bench.Handle, {.Smallest = 14, .Largest = 15'360});
        // In pull mode this register follows the ring: 10'000 = 312 * 32 + 16, so it ends at 16.
        // In push mode it stays at 0.
        EXPECT_EQ(bench.Register(kTx + 4), mode == JORSK_PULL_MODE ? 10'000u % 32 : 0u);
        ExpectFramesTravel(bench.Handle, bench.Handle,
                           {.Largest = 15'360, .Send = SendPreloaded(bench.Handle)});
        // Both runs count, the plain one and the preloaded one, with 10'000 frames each. The
        // counters of the two directions must agree, so no frame was lost or doubled.
        EXPECT_EQ(bench.Register(kTx + 9), 20'000u);
        EXPECT_EQ(bench.Register(kRx + 10), 20'000u);
        EXPECT_EQ(bench.Register(kRx + 12), bench.Register(kTx + 10));
        // One byte more than the largest size that travelled above.
        EXPECT_EQ(SendTestFrame(bench.Handle, TestFrame(15'361)), VEK_INVALID_PARAMETER);
        ASSERT_EQ(VekSetResourceCalculationMethod(bench.Handle, 4, 1), VEK_SUCCESS);
        // With the transmit unit stopped the frame cannot leave, so the confirmation has to give
        // up by itself instead of waiting for ever.
        bench.Pause(true);
        EXPECT_EQ(VekTransmitDataAndConfirm(bench.Handle, TestFrame(60).data(), 60, 5, nullptr),
                  VEK_TRANSMIT_TIMEOUT);
    }
}

TEST(JorskTraffic, AModeThatIsChosenHoldsFromTheNextStartAndCostsNoFrame) {
    LOOP_BENCH bench;
    // The bench starts in pull mode, so each of the three steps is a real change.
    for (const uint32_t mode : {JORSK_PUSH_MODE, JORSK_PULL_MODE, JORSK_PUSH_MODE}) {
        ASSERT_EQ(VekSetTxMode(bench.Handle, mode), VEK_SUCCESS);
        // Sent between the choice and the start: the new mode is stored but the queues still run
        // in the old one, and frames must pass all the same.
        ExpectFramesTravel(bench.Handle, bench.Handle, {.Frames = 9, .Burst = 3});
        ASSERT_EQ(VekStartAdapter(bench.Handle), VEK_SUCCESS);
        EXPECT_EQ(_VekJorskGetQueueTxMode(bench.Handle, 0), mode);
        ExpectFramesTravel(bench.Handle, bench.Handle, {.Frames = 9, .Burst = 3});
    }
}

TEST(JorskTraffic, FramesThatWaitForTheTransmitUnitLeaveInWhateverModeFollows) {
    for (const uint32_t mode : {JORSK_PULL_MODE, JORSK_PUSH_MODE}) {
        LOOP_BENCH bench(mode);
        // Stay, switch, switch back. `1 - mode` names the other mode, which works because the two
        // constants are 0 and 1.
        for (const uint32_t next : {mode, 1 - mode, mode}) {
            for (const bool queues_too : {false, true}) {
                SCOPED_TRACE(testing::Message() << mode << next << queues_too);
                // 40 frames go once round a ring of 32, so the frames that wait do not sit at its
                // beginning: from position 0, for example, they would start at 40 % 32 = 8.
                ExpectFramesTravel(bench.Handle, bench.Handle, {.Frames = 40, .Burst = 3});
                bench.Pause(true);
                if (queues_too) {
                    ASSERT_EQ(VekSetTransmitUnit(bench.Handle, 0), VEK_SUCCESS);
                }
                // These three frames stay in the ring across the restart. The driver has accepted
                // them, so it must carry them over, in order, even when the mode changes.
                for (const uint32_t n : {0, 1, 2}) {
                    ASSERT_EQ(SendTestFrame(bench.Handle, TestFrame(60, n)), VEK_SUCCESS);
                }
                ASSERT_EQ(VekSetTxMode(bench.Handle, next), VEK_SUCCESS);
                ASSERT_EQ(VekStartAdapter(bench.Handle), VEK_SUCCESS);
                ASSERT_EQ(VekSetTransmitUnit(bench.Handle, 1), VEK_SUCCESS);
                for (const uint32_t n : {0, 1, 2}) {
                    ASSERT_EQ(ReceiveTestFrame(bench.Handle), TestFrame(60, n));
                }
                // Nothing may be left: a frame that the restart queued a second time would turn up
                // here.
                EXPECT_EQ(bench.Drain(), 0u);
            }
        }
    }
}

TEST(JorskTraffic, AFullRingRefusesUnderEveryMethod) {
    for (const uint32_t method : {0, 1, 2, 4}) {
        SCOPED_TRACE(method);
        LOOP_BENCH bench;
        ASSERT_EQ(VekSetResourceCalculationMethod(bench.Handle, method, 1), VEK_SUCCESS);
        // The receive side refuses method 4, so `method % 4` turns it into 0 there and leaves 0, 1
        // and 2 alone.
        ASSERT_EQ(VekSetResourceCalculationMethod(bench.Handle, method % 4, 0), VEK_SUCCESS);
        // Lets the model keep the head in the queue's own memory word, which is what method 4 goes
        // by.
        JorskModelWritesHeadTo(bench.Device, 0, bench.Tx().HeadWritebackPhysicalAddress);
        const TEST_FRAME frame = TestFrame(60);
        const auto confirm = [&] {
            return VekTransmitDataAndConfirm(bench.Handle, frame.data(), 60, 5, nullptr);
        };
        for (int i = 0; i < 20; ++i) ASSERT_EQ(confirm(), VEK_SUCCESS);
        EXPECT_EQ(bench.Count(VekGetReceiveResourceCountOnQueue), 20u);
        EXPECT_EQ(bench.Drain(), 20u);
        // One register write is lost, so the device does not learn of the frame and the
        // confirmation times out. The frame stays in the ring, and the next send announces both,
        // which is why 2 frames arrive.
        MachineFail(MACHINE_WRITE, 1);
        EXPECT_EQ(confirm(), VEK_TRANSMIT_TIMEOUT);
        EXPECT_EQ(confirm(), VEK_SUCCESS);
        EXPECT_EQ(bench.Drain(), 2u);

        bench.Pause(true);
        // A timeout does not withdraw the frame. Each of the 28 calls keeps its descriptor and its
        // buffer.
        for (int i = 0; i < 28; ++i) ASSERT_EQ(confirm(), VEK_TRANSMIT_TIMEOUT);
        VEK_JORSK_TX_DESCRIPTOR not_last = {};
        EXPECT_EQ(VekTransmitDescriptor(bench.Handle, &not_last), VEK_RESOURCE_UNAVAILABLE);
        // Frame 29 is the last one accepted. 32 - 29 = 3 descriptors are then unused, and 128 - 29
        // = 99 buffers are free: a refused send must not keep a buffer.
        EXPECT_EQ(SendTestFrame(bench.Handle, frame), VEK_SUCCESS);
        EXPECT_EQ(SendTestFrame(bench.Handle, frame), VEK_RESOURCE_UNAVAILABLE);
        EXPECT_EQ(bench.Count(VekGetTransmitResourceCountOnQueue), 3u);
        EXPECT_EQ(_VekCountFreeTransmitBuffers(bench.Handle), 128u - 29);

        bench.Pause(false);
        EXPECT_EQ(bench.Drain(), 29u);
        // With all 29 frames gone the ring offers 31 again, one less than its 32 descriptors.
        EXPECT_EQ(bench.Count(VekGetTransmitDescriptorCountOnQueue), 31u);
        EXPECT_EQ(_VekCountFreeTransmitBuffers(bench.Handle), 128u);
        *bench.Tx().HeadWriteback = 32;
        // The head word now holds 32, one past the last index of the ring. Method 4 must report
        // that instead of deriving a count from it; the other methods are expected to succeed
        // regardless.
        uint32_t free = 0;
        EXPECT_EQ(VekGetTransmitDescriptorCountOnQueue(bench.Handle, 0, &free),
                  method == 4 ? VEK_HEAD_WRITEBACK_FAILED : VEK_SUCCESS);
    }
}

TEST(JorskTraffic, ABurstTakesOnlyWhatIsFreeAndKeepsItsBuffers) {
    TEST_FRAME data;
    for (uint32_t n = 0; n < 40; ++n) std::ranges::copy(TestFrame(64, n), std::back_inserter(data));
    for (const uint32_t mode : {JORSK_PULL_MODE, JORSK_PUSH_MODE}) {
        SCOPED_TRACE(mode);
        LOOP_BENCH bench(mode, 32);
        // Returns the number of packets the driver took, which it writes over the number asked
        // for.
        const auto burst = [&](uint32_t packets, uint32_t count) {
            EXPECT_EQ(VekTransmitPackets(bench.Handle, 0, data.data(), 64 * packets, 64, &count),
                      VEK_SUCCESS);
            return count;
        };
        // The frames repeat after `packets`: 31 frames of a burst of 3 packets are 0, 1, 2, 0, 1
        // and so on, ending with 30 % 3 = 0.
        const auto expect = [&](uint32_t frames, uint32_t packets) {
            for (uint32_t n = 0; n < frames; ++n) {
                ASSERT_EQ(ReceiveTestFrame(bench.Handle), TestFrame(64, n % packets)) << n;
            }
        };
        // Counting must not give away the buffers of what is loaded.
        uint32_t count = 20;
        ASSERT_EQ(VekLoadPackets(bench.Handle, 0, data.data(), data.size(), 64, &count),
                  VEK_SUCCESS);
        bench.Pause(true);
        count = UINT32_MAX;
        // Without data the call sends what was loaded before. Asked for as many as possible, it
        // must stop at the 20 that were loaded, and their buffers leave 32 - 20 = 12 free.
        ASSERT_EQ(VekTransmitPackets(bench.Handle, 0, nullptr, 0, 0, &count), VEK_SUCCESS);
        EXPECT_EQ(count, 20u);
        EXPECT_EQ(_VekCountFreeTransmitBuffers(bench.Handle), 12u);
        bench.Pause(false);
        expect(20, 40);
        EXPECT_EQ(bench.Drain(), 0u);
        EXPECT_EQ(bench.Count(VekGetTransmitDescriptorCountOnQueue), 31u);
        EXPECT_EQ(_VekCountFreeTransmitBuffers(bench.Handle), 32u);

        // The short burst between two long ones checks that descriptors are filled anew each time:
        // left-over packets of the 40 would break the pattern of 3.
        for (const uint32_t packets : {40, 3, 40}) {
            EXPECT_EQ(burst(packets, UINT32_MAX), 31u);
            expect(31, packets);
        }

        bench.Pause(true);
        EXPECT_EQ(burst(40, 5), 5u);
        // 31 - 5 = 26 descriptors are left. The five frames that still wait must not be
        // overwritten by the second burst, so they are expected first and unchanged.
        EXPECT_EQ(burst(2, UINT32_MAX), 26u);
        bench.Pause(false);
        expect(5, 40);
        expect(26, 2);
    }
}

TEST(JorskTraffic, EveryQueueSendsAfterBurstsOnTheOthers) {
    for (const uint32_t method : {0, 2}) {
        LOOP_BENCH bench;
        ASSERT_EQ(VekSetResourceCalculationMethod(bench.Handle, method, 1), VEK_SUCCESS);
        // 20 queues with 25 single frames each need 500 buffers against a pool of 128, so a queue
        // can only go on if buffers of finished frames return from the others.
        for (uint32_t queue = 0; queue < 20; ++queue) {
            SCOPED_TRACE(queue);
            for (uint32_t n = 0; n < 25; ++n) {
                ASSERT_EQ(SendTestFrame(bench.Handle, TestFrame(60, n), queue), VEK_SUCCESS) << n;
            }
            for (uint32_t n = 0; n < 25; ++n) {
                ASSERT_EQ(ReceiveTestFrame(bench.Handle), TestFrame(60, n));
            }
            TEST_FRAME data;
            for (uint32_t n = 0; n < 31; ++n) {
                std::ranges::copy(TestFrame(64, n), std::back_inserter(data));
            }
            uint32_t count = 31;
            ASSERT_EQ(VekTransmitPackets(bench.Handle, queue, data.data(), data.size(), 64, &count),
                      VEK_SUCCESS);
            for (uint32_t n = 0; n < 31; ++n) {
                ASSERT_EQ(ReceiveTestFrame(bench.Handle), TestFrame(64, n));
            }
            // All that is free is loaded, then replaced by less.
            ASSERT_EQ(VekGetTransmitDescriptorCountOnQueue(bench.Handle, queue, &count),
                      VEK_SUCCESS);
            ASSERT_EQ(VekLoadPackets(bench.Handle, queue, data.data(), data.size(), 64, &count),
                      VEK_SUCCESS);
            // Only the first of the loaded packets is replaced and sent. The rest must stay
            // unsent, or the next queue's first receive would find one of them.
            count = 1;
            ASSERT_EQ(VekTransmitPackets(bench.Handle, queue, data.data(), 64, 64, &count),
                      VEK_SUCCESS);
            ASSERT_EQ(ReceiveTestFrame(bench.Handle), TestFrame(64));
        }

        for (uint32_t queue = 0; queue < 128; ++queue) {  // as many as there are buffers
            // One packet repeated as often as the ring allows. `count` then holds the number sent,
            // and exactly that many frames are read back.
            uint32_t count = UINT32_MAX;
            ASSERT_EQ(VekTransmitPackets(bench.Handle, queue, TestFrame(64).data(), 64, 64, &count),
                      VEK_SUCCESS);
            while (count-- > 0) ASSERT_EQ(ReceiveTestFrame(bench.Handle), TestFrame(64));
        }
        for (uint32_t queue = 0; queue < 128; ++queue) {
            ASSERT_EQ(SendTestFrame(bench.Handle, TestFrame(60, queue), queue), VEK_SUCCESS);
            ASSERT_EQ(ReceiveTestFrame(bench.Handle), TestFrame(60, queue));
        }
    }
}

TEST(JorskTraffic, PacketsThatStayLoadedKeepNoOthersFromABuffer) {
    for (const uint32_t buffers : {0, 32}) {
        LOOP_BENCH bench(JORSK_PULL_MODE, buffers);
        // `count` is a copy that serves twice: it numbers the packet's content and limits how many
        // descriptors get it.
        const auto load = [&](uint32_t queue, uint32_t count) {
            return VekLoadPackets(bench.Handle, queue, TestFrame(64, count).data(), 64, 64, &count);
        };
        // Sends what the queue still has loaded and returns how much that was. It is not a mere
        // count: the packets go out, or wait if the unit is paused. A queue that has lost its
        // packets gives 0 and a refusal.
        const auto loaded = [&](uint32_t queue) {
            uint32_t count = UINT32_MAX;
            const VEK_STATUS status =
                VekTransmitPackets(bench.Handle, queue, nullptr, 0, 0, &count);
            EXPECT_EQ(status, count != 0 ? VEK_SUCCESS : VEK_RESOURCE_UNAVAILABLE);
            return count;
        };
        // Each descriptor of four rings gets a packet of its own, and all queues' rings get one.
        for (uint32_t queue = 9; queue < 13; ++queue) {
            // Each round overwrites one descriptor less than the round before, so descriptor i
            // keeps packet i + 1 and needs a buffer of its own. Four rings of 32 make 128, as many
            // as the usual pool has.
            for (uint32_t left = 33; left > 0; --left) ASSERT_EQ(load(queue, left), VEK_SUCCESS);
        }
        // One buffer per queue, starting at queue 50 and ending at (50 + 127) % 128 = 49. A pool
        // of 128 serves them all; with 32 only the last 32 loads, queues 18 to 49, still hold one.
        for (uint32_t n = 0; n < 128; ++n) {
            ASSERT_EQ(load((50 + n) % 128, UINT32_MAX), VEK_SUCCESS) << n;
        }
        EXPECT_EQ(_VekCountFreeTransmitBuffers(bench.Handle), 0u);
        bench.Pause(true);
        EXPECT_EQ(loaded(49), 31u);
        EXPECT_EQ(SendTestFrame(bench.Handle, TestFrame(60), 5), VEK_RESOURCE_UNAVAILABLE);
        EXPECT_EQ(loaded(48), 31u);
        bench.Pause(false);
        // 31 frames each from queues 49 and 48. Nothing came from the refused send.
        EXPECT_EQ(bench.Drain(), 62u);

        for (const uint32_t queue : {48, 49}) ASSERT_EQ(load(queue, UINT32_MAX), VEK_SUCCESS);
        // No buffer is free at this point, so queue 5 has to take one from a queue whose packets
        // are loaded but not under way.
        for (uint32_t n = 0; n < 40; ++n) {
            ASSERT_EQ(SendTestFrame(bench.Handle, TestFrame(60, n), 5), VEK_SUCCESS) << n;
            ASSERT_EQ(ReceiveTestFrame(bench.Handle), TestFrame(60, n));
        }
        // The search for a buffer goes upwards from the sender. After queue 5 that is 6 when all
        // queues hold one, and 18 when only 18 to 49 do. Queue 49 further on keeps its packets.
        EXPECT_EQ(loaded(buffers == 0 ? 6 : 18), 0u);  // the next one that had any
        EXPECT_EQ(loaded(49), 31u);
    }
}

TEST(JorskTraffic, ARingThatIsSentAgainAndAgainKeepsItsPacketsWhileOthersSend) {
    for (const uint32_t method : {0, 2}) {
        LOOP_BENCH bench;
        ASSERT_EQ(VekSetResourceCalculationMethod(bench.Handle, method, 1), VEK_SUCCESS);
        uint32_t count = UINT32_MAX;
        // The count shrinks with each round, from no limit to 1, so that descriptor i ends up with
        // packet i + 1.
        for (uint32_t left = 33; left > 0; count = --left) {  // each descriptor gets its own
            ASSERT_EQ(
                VekLoadPackets(bench.Handle, 0, TestFrame(100, left).data(), 100, 100, &count),
                VEK_SUCCESS);
        }
        // Each round sends 31 of the 32 descriptors, so the start moves back by one: round 0 sends
        // packets 1 to 31, round 1 sends 32 and then 1 to 30. `sent % 32 + 1` follows that across
        // rounds.
        for (uint32_t n = 0, sent = 0; n < 300; ++n) {
            count = UINT32_MAX;
            ASSERT_EQ(VekTransmitPackets(bench.Handle, 0, nullptr, 0, 0, &count), VEK_SUCCESS);
            ASSERT_EQ(count, 31u);
            for (; count > 0; --count, ++sent) {
                ASSERT_EQ(ReceiveTestFrame(bench.Handle), TestFrame(100, sent % 32 + 1));
            }
            // Another queue takes a buffer in every round. It must never be one of ring 0's,
            // although those packets look finished after each pass.
            ASSERT_EQ(SendTestFrame(bench.Handle, TestFrame(80, n), 1), VEK_SUCCESS);
            ASSERT_EQ(ReceiveTestFrame(bench.Handle), TestFrame(80, n));
        }
    }
}

TEST(JorskTraffic, ALostRequestStopsNoQueueAndSpoilsNoFrameInFlight) {
    struct {
        uint32_t Mode, Method;
    } const cases[] = {{JORSK_PULL_MODE, 0}, {JORSK_PULL_MODE, 2}, {JORSK_PUSH_MODE, 2}};
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        LOOP_BENCH bench(c.Mode, 8, kDriverMode);
        ASSERT_EQ(VekSetResourceCalculationMethod(bench.Handle, c.Method, 1), VEK_SUCCESS);
        const auto burst = [&](const TEST_FRAME& frame) {
            // All that a ring of 8 can hold, so the burst needs the two waiting frames to be gone
            // before it fits completely.
            uint32_t count = 7;
            return VekTransmitPackets(bench.Handle, 0, frame.data(), 64, 64, &count);
        };
        for (const bool single : {false, true}) {
            FailEachStep({MACHINE_REQUEST}, [&](FAILING_STEP& step) {
                // Two frames wait in queue 0 while the request is lost, so any recovery has to
                // work around descriptors and buffers in use.
                bench.Pause(true);
                for (const uint32_t size : {60, 61})
                    ASSERT_EQ(SendTestFrame(bench.Handle, TestFrame(size)), VEK_SUCCESS);
                step.Arm();
                const VEK_STATUS status =
                    single ? SendTestFrame(bench.Handle, TestFrame(64)) : burst(TestFrame(64));
                // The call may fail only if the fault was really hit. The loop that follows then
                // fills queue 1 until it is refused: had a buffer of a waiting frame been given
                // back, it would now be overwritten.
                EXPECT_TRUE(step.Disarm() || status == VEK_SUCCESS);
                while (SendTestFrame(bench.Handle, TestFrame(62), 1) == VEK_SUCCESS) continue;
                bench.Pause(false);
                // The two waiting frames must come first and intact. What follows them depends on
                // where the fault struck, so it is only drained.
                for (const uint32_t size : {60, 61})
                    ASSERT_EQ(ReceiveTestFrame(bench.Handle), TestFrame(size));
                bench.Drain();
                // Two rounds of a full burst and a single frame show that the queue has all its
                // descriptors back and that both ways of sending still work.
                for (uint32_t round = 0; round < 2; ++round) {
                    ASSERT_EQ(burst(TestFrame(64, 5)), VEK_SUCCESS);
                    for (int n = 0; n < 7; ++n) {
                        ASSERT_EQ(ReceiveTestFrame(bench.Handle), TestFrame(64, 5));
                    }
                    ASSERT_EQ(SendTestFrame(bench.Handle, TestFrame(70)), VEK_SUCCESS);
                    ASSERT_EQ(ReceiveTestFrame(bench.Handle), TestFrame(70));
                }
            });
        }
        bench.Pause(true);
        ASSERT_EQ(SendTestFrame(bench.Handle, TestFrame(60)), VEK_SUCCESS);
        // The set-up of a queue must also succeed when its request is lost. MachineFailed confirms
        // that the fault was hit, so the success is not an empty one.
        MachineFail(MACHINE_REQUEST, 1);
        ASSERT_EQ(_VekJorskSetupTransmitStructuresPerQueue(bench.Handle, 0), VEK_SUCCESS);
        EXPECT_TRUE(MachineFailed());
        EXPECT_EQ(SendTestFrame(bench.Handle, TestFrame(60)), VEK_SUCCESS);
    }
}

TEST(JorskTraffic, ThePushWindowEndsAt256) {
    LOOP_BENCH bench(JORSK_PUSH_MODE, 304);
    const TEST_FRAME frame = TestFrame(64);
    // The ring has room for 300, but in push mode only descriptors 0 to 255 can be reached. The
    // burst stops there, reports 256, and the single send after it finds no place either.
    uint32_t count = 300;
    EXPECT_EQ(VekTransmitPackets(bench.Handle, 0, frame.data(), 64, 64, &count),
              VEK_INVALID_PARAMETER);
    EXPECT_EQ(count, 256u);
    EXPECT_EQ(SendTestFrame(bench.Handle, frame), VEK_INVALID_PARAMETER);
    EXPECT_EQ(bench.Register(kTx + 5), 0u);
    // Nobody reads while the burst runs, so the receive ring of 128 fills up at 127 frames. The
    // other 256 - 127 = 129 are counted as missed.
    EXPECT_EQ(bench.Drain(), 127u);
    EXPECT_EQ(bench.Register(kRx + 11), 256u - 127);
}

TEST(JorskTraffic, TagsChecksumsAndSegmentsAreTheDevicesWork) {
    LOOP_BENCH bench;
    uint32_t flags = 0;
    // Sends with the given wishes and leaves the flags of the received frame in `flags`, which
    // each check below reads before the next call.
    const auto loop = [&](const TEST_FRAME& frame, uint32_t wishes) {
        EXPECT_EQ(bench.Send(frame, wishes), VEK_SUCCESS);
        return ReceiveTestFrame(bench.Handle, 0, &flags);
    };
    ASSERT_EQ(VekSetVlanFilter(bench.Handle, 1), VEK_SUCCESS);
    // The upper half of the flags carries the VLAN tag. The frame with tag 0x0028 is stopped by
    // the filter, while 0x2041 passes and comes back in the same half.
    EXPECT_TRUE(loop(TestFrame(60), 0x0028'0005).empty());
    EXPECT_EQ(loop(TestFrame(60), 0x2041'0005), TestFrame(60));
    EXPECT_EQ(flags, 0x2041'0001u);

    // With 0x10 the checksums stay 0 as they were, and the receiver marks them with 0x20 and 0x40.
    // Without it the device fills them in, so the frame differs from what was sent and neither
    // mark is set.
    EXPECT_EQ(loop(TcpFrame(10), 0x11), TcpFrame(10));
    EXPECT_EQ(flags, 0x61u);
    EXPECT_NE(loop(TcpFrame(10), 0x01), TcpFrame(10));
    EXPECT_EQ(flags, 0x01u);

    TEST_FRAME tagged = TestFrame(60);
    // With FramesTagged set, 8 bytes stand in front of the frame. They must not go out with it, so
    // the frame arrives without them.
    tagged.insert(tagged.begin(), 8, 0);
    bench.Handle->FramesTagged = 1;
    EXPECT_EQ(loop(tagged, 1), TestFrame(60));
    bench.Handle->FramesTagged = 0;

    ASSERT_EQ(VekSetChecksumOffload(bench.Handle, VEK_CAPABILITY_TSO), VEK_SUCCESS);
    // A reference: these fields change the adapter's own configuration, and the sends below go by
    // it.
    VEK_ADAPTER_CONFIGURATION& packet = bench.Handle->Configuration;
    packet.Packet = 0x12;
    packet.MacHeaderLength = 14;
    packet.IpHeaderLength = packet.L4HeaderLength = 20;
    packet.SegmentSize = 1000;
    // A payload of 2500 is cut into 1000, 1000 and 500. The first segment has 54 + 1000 = 1054
    // bytes, and two more follow.
    EXPECT_EQ(loop(TcpFrame(2500), 1).size(), 1054u);
    EXPECT_EQ(flags, 0x01u);
    EXPECT_EQ(bench.Drain(), 2u);
    // Without payload there is nothing to cut: one frame of bare headers leaves, with the 8 bytes
    // in front or without them.
    for (const uint8_t is_tagged : {1, 0}) {
        TEST_FRAME whole = TcpFrame(0);
        whole.insert(whole.begin(), 8 * is_tagged, 0);
        bench.Handle->FramesTagged = is_tagged;
        EXPECT_EQ(loop(whole, 1).size(), 54u);
        EXPECT_EQ(flags, 0x01u);
    }
    packet.SegmentSize = 64;
    EXPECT_EQ(bench.Send(TcpFrame(2500), 1), VEK_INVALID_PARAMETER);
}

TEST(JorskTraffic, TheHashChoosesTheQueue) {
    LOOP_BENCH bench;
    // The well-known Toeplitz test value for the addresses and ports in TcpFrame. The low 7 bits
    // choose the queue: 0x78 = 120.
    constexpr uint32_t kPublishedHash = 0x51CC'C178;
    ASSERT_EQ(VekSetChecksumOffload(bench.Handle, VEK_CAPABILITY_RSS), VEK_SUCCESS);
    // The queue has to exist before the frame is sent, or there would be no ring for it to land
    // in.
    ASSERT_EQ(VekSetCurrentRxQueue(bench.Handle, kPublishedHash % 128), VEK_SUCCESS);
    EXPECT_EQ(bench.Send(TcpFrame(10), 1), VEK_SUCCESS);
    EXPECT_EQ(bench.Send(TestFrame(60), 1), VEK_SUCCESS);
    uint32_t flags = 0;
    EXPECT_EQ(ReceiveTestFrame(bench.Handle, kPublishedHash % 128, &flags).size(), 64u);
    EXPECT_EQ(flags, 1u << 23 | 1);
    EXPECT_EQ(bench.Handle->LastReceiveHash, kPublishedHash);
    // The second frame is not IP and has no such hash, so it goes to queue 0, where Drain finds
    // it.
    EXPECT_EQ(bench.Drain(), 1u);
    jorsk_hw_stats counted;  // from the start on, though nobody has asked before
    ASSERT_EQ(VekGetAdapterStatistics(bench.Handle, &counted, sizeof counted), VEK_SUCCESS);
    EXPECT_EQ(counted.queues[0].tx_packets.count, 2u);
    EXPECT_EQ(counted.queues[0].rx_packets.count, 1u);
    EXPECT_EQ(counted.queues[kPublishedHash % 128].rx_packets.count, 1u);
    bench.Close();
    EXPECT_EQ(bench.Register(0x2100), 0u) << "the next program would miss frames";
    EXPECT_EQ(bench.Register(1) & 4, 0u) << "and get its own back";
}

TEST(JorskTraffic, AnyReceiveDescriptorStaysWithinTheCallersRoom) {
    // The third row's length is 0 and its 42 bytes come from the header field, shifted by 5. The
    // fourth row has more in its header than the 100 bytes of room, and the second is cut to the
    // largest frame. The last lacks status bit 0x2, so flag 0x1 is missing.
    struct {
        uint16_t header, status, length;
        uint32_t room, copied, flags;
    } const cases[] = {
        {0, 0x0003, 60, 20, 20, 0x1},
        {0, 0x2403, 0xFFFF, 0x4000, 15'360, 0x50'0001},
        {0x8000 | 42 << 5, 0x1003, 0, 0x4000, 42, 0x41},
        {0xFFFF, 0x0803, 60, 100, 100, 0x21},
        {0, 0xFC01, 60, 60, 60, 0},
    };
    LOOP_BENCH bench;
    for (const auto& c : cases) {
        const uint32_t index = &c - cases;
        SCOPED_TRACE(index);
        const VEK_JORSK_RX_DESCRIPTOR planted = {0, c.header, 0, c.status, 0, c.length, 0, {7, 8}};
        // Nothing is sent: the finished descriptor is written straight into the ring. Reading
        // starts at descriptor 0 and moves on by one per call, so case and descriptor share an
        // index.
        bench.Rx().Ring[index] = planted;
        TEST_FRAME buffer(c.room);
        VEK_JORSK_RX_DESCRIPTOR seen = {};
        uint32_t length = c.room, flags = 0xAAAA;
        ASSERT_EQ(VekReceiveDataAndDescriptor(bench.Handle, buffer.data(), &length, &flags, &seen),
                  VEK_SUCCESS);
        EXPECT_EQ(std::pair(length, flags), std::pair(c.copied, c.flags));
        EXPECT_EQ(std::memcmp(&seen, &planted, sizeof seen), 0);
        const uint64_t address = bench.Rx().BufferPhysicalAddresses[index];
        // After the read the descriptor must be ready for the device again, with the same buffer
        // in both address words and the rest cleared. The register then names the descriptor just
        // returned.
        const uint64_t armed[] = {address, address, 0, 0};
        EXPECT_EQ(std::memcmp(&bench.Rx().Ring[index], armed, sizeof armed), 0);
        EXPECT_EQ(bench.Register(kRx + 5), index);
    }
}

// ---- Threads

constexpr uint32_t kSenders = 7;
constexpr uint32_t kFramesPerThread = 200;

// Handle and Queue are set before the thread starts and only read afterwards. Arrived is shared
// while both sides run: the receiver raises it and the sender waits for it, so it is atomic.
struct SENDER {
    VEK_ADAPTER_HANDLE Handle = nullptr;
    uint32_t Queue = 0;
    std::atomic<uint32_t> Arrived = 0;
    VEK_THREAD Thread = {};
};

// The length tells the queue. A refusal means that others have the buffers.
void SendNumberedFrames(void* parameter) {
    auto* sender = static_cast<SENDER*>(parameter);
    for (uint32_t sent = 0; sent < kFramesPerThread;) {
        // Holds a sender to 16 frames ahead of the receiver. Seven senders have at most 7 * 16 =
        // 112 frames under way, which fits the 127 places of the one receive ring, so no frame is
        // lost there.
        const bool has_room = sent < sender->Arrived + 16;
        if (has_room && SendTestFrame(sender->Handle, TestFrame(64 + sender->Queue, sent),
                                      sender->Queue) == VEK_SUCCESS) {
            ++sent;
        } else {
            VekDelayMicroseconds(1);
        }
    }
}

TEST(JorskTrafficThreads, QueuesThatShareTooFewBuffersTakeNoneTooEarly) {
    LOOP_BENCH bench(JORSK_PULL_MODE, 8);  // that is also the number of buffers
    SENDER senders[kSenders];
    for (SENDER& sender : senders) {
        sender.Handle = bench.Handle;
        sender.Queue = &sender - senders;
        ASSERT_EQ(VekCreateThread(SendNumberedFrames, &sender, &sender.Thread), VEK_SUCCESS);
    }
    // Ends the loop if a frame is lost, since the count alone would then never be reached.
    const uint64_t deadline = MachineTime() + 60'000'000;
    for (uint32_t received = 0;
         received < kSenders * kFramesPerThread && MachineTime() < deadline;) {
        const TEST_FRAME frame = ReceiveTestFrame(bench.Handle);
        if (frame.empty()) {
            VekDelayMicroseconds(100);
            continue;
        }
        // Guards the index below. A frame shorter than 64 bytes fails too, as the unsigned
        // difference wraps to a huge number.
        ASSERT_LT(frame.size() - 64, kSenders);
        // The old value of Arrived is the number the next frame of that queue must carry, so order
        // and content are checked together. The increment also gives the sender room for one more.
        EXPECT_EQ(frame, TestFrame(frame.size(), senders[frame.size() - 64].Arrived++));
        ++received;
    }
    for (SENDER& sender : senders) {
        // Checks the count and at the same time sets it to 200, so a sender still waiting for lost
        // frames gets room, finishes and lets the wait below end.
        EXPECT_EQ(sender.Arrived.exchange(kFramesPerThread), kFramesPerThread);
        while (VekIsThreadRunning(&sender.Thread)) VekDelayMilliseconds(1);
        EXPECT_EQ(VekTerminateThread(&sender.Thread), VEK_SUCCESS);
    }
}

// ---- Release; the bench fails the test for a leak, and for any DMA to freed memory

TEST(JorskRelease, FreedQueuesGetNoDma) {
    LOOP_BENCH bench;
    ASSERT_EQ(VekFreeReceiveResources(bench.Handle), VEK_SUCCESS);
    // With the receive rings gone the send still succeeds, but the frame must not be written
    // anywhere.
    EXPECT_EQ(SendTestFrame(bench.Handle, TestFrame(60)), VEK_SUCCESS);
    // The set-up of the receive queue breaks off at its ninth allocation. The queue must not stay
    // enabled with part of its memory, which the next send puts to the test.
    MachineFail(MACHINE_ALLOCATION, 9);
    EXPECT_EQ(VekSetCurrentRxQueue(bench.Handle, 0), VEK_ALLOCATION_FAILED);
    EXPECT_EQ(SendTestFrame(bench.Handle, TestFrame(60)), VEK_SUCCESS);
    EXPECT_TRUE(ReceiveTestFrame(bench.Handle).empty());

    bench.Pause(true);
    // A frame still waits in the ring when the ring is freed. When the unit runs again at the end,
    // the device must not fetch it from there.
    EXPECT_EQ(SendTestFrame(bench.Handle, TestFrame(60)), VEK_SUCCESS);
    ASSERT_EQ(VekFreeTransmitResources(bench.Handle), VEK_SUCCESS);
    MachineFail(MACHINE_ALLOCATION, 1);
    EXPECT_EQ(VekSetCurrentTxQueue(bench.Handle, 0), VEK_ALLOCATION_FAILED);
    bench.Pause(false);
}

TEST(JorskRelease, AQueueThatWillNotStopKeepsItsMemory) {
    LOOP_BENCH bench;
    ASSERT_EQ(VekSetCurrentRxQueue(bench.Handle, 1), VEK_SUCCESS);
    // The enable bits of queue 0 are held at 1 in both directions, so the driver sees a queue that
    // never stops.
    bench.ForceBits(kTx + 6, 0x4000, 0x4000);
    bench.ForceBits(kRx + 6, 1, 1);
    EXPECT_EQ(MillisecondsOf(
                  [&] { EXPECT_EQ(VekDisableRxQueue(bench.Handle, 0), VEK_QUEUE_DISABLE_FAILED); }),
              105u);
    // Both calls report the failure but still free the other queues: the rings of queue 1 are
    // gone, while queue 0 keeps the memory its device side may still use.
    EXPECT_EQ(VekFreeTransmitResources(bench.Handle), VEK_QUEUE_DISABLE_FAILED);
    EXPECT_EQ(VekFreeReceiveResources(bench.Handle), VEK_QUEUE_DISABLE_FAILED);
    EXPECT_EQ((&bench.Tx())[1].Ring, nullptr);
    EXPECT_EQ((&bench.Rx())[1].Ring, nullptr);

    // Sets the enable bits again after the failed attempts to clear them. Frames then travel
    // through queue 0, which proves that its rings and buffers are intact.
    bench.SetRegister(kTx + 6, 0x4000);
    bench.SetRegister(kRx + 6, 1);
    ExpectFramesTravel(bench.Handle, bench.Handle, {.Frames = 3});
    // An empty mask ends the forcing, so that the queues can be stopped when the bench closes.
    bench.ForceBits(kTx + 6, 0, 0);
    bench.ForceBits(kRx + 6, 0, 0);
}

TEST(JorskRelease, LeavesNothingAfterAStartThatRanOutOfMemory) {
    FailEachStep(
        {.Event = MACHINE_ALLOCATION, .Stride = 43, .StrideFrom = 2}, [](FAILING_STEP& step) {
            JORSK_BENCH bench;
            ASSERT_EQ(bench.Open(kTrafficFlags), VEK_SUCCESS);
            step.Arm();
            const VEK_STATUS status = VekStartAdapter(bench.Handle);
            step.Disarm();
            if (status != VEK_SUCCESS) {
                // Running out of memory is the only reason allowed for a failed start, and the
                // adapter must then count as stopped.
                EXPECT_EQ(status, VEK_ALLOCATION_FAILED);
                EXPECT_TRUE(bench.Handle->Stopped);
                return;
            }
            // A smaller pool is enough, and so is a queue without a word for its head.
            StartTrafficInLoopback(bench.Handle, VEK_LOOPBACK_SWITCH);
            ASSERT_EQ(VekSetTransmitUnit(bench.Handle, 1), VEK_SUCCESS);
            ExpectFramesTravel(bench.Handle, bench.Handle, {.Frames = 3});
            bench.Close();
            // Closing must clear both enable bits, 0x4000 for transmit and 1 for receive, since
            // the rings behind them are freed.
            EXPECT_EQ((bench.Register(kTx + 6) & 0x4000) | (bench.Register(kRx + 6) & 1), 0u);
        });
}

TEST(JorskRelease, FreesTheRingsOfQueuesThatAreNotTheFunctions) {
    JORSK_BENCH bench("device=0xA003");
    ASSERT_EQ(bench.Open(kTrafficFlags), VEK_SUCCESS);
    EXPECT_EQ(VekStartAdapter(bench.Handle), VEK_SUCCESS);
    // Closed here and not left to the end of the bench, so that what remains can be checked
    // afterwards.
    bench.Close();
    EXPECT_EQ(bench.Leftovers(), "");
}

}  // namespace
