/*
 * Runs queues against a modelled controller, mostly through the general Vek calls, and checks what
 * reaches the hardware as well as what the calls return. The benches open an adapter in differing
 * states: without queues, open but not started, or already looping frames back. From there the
 * tests allocate, choose, stop, free and reprogram queues, then compare register order, context
 * words, elapsed milliseconds, allocation counts or the frames that come back. Several depend on
 * state left by the step before, so the order within a test matters.
 */
#include "module5/traffic/brenq_queues.h"

#include <gtest/gtest.h>

#include <cstring>

#include "adapter.h"
#include "machine/models/brenq/traffic_model.h"
#include "module5/hardware/brenq_hw_fixture.h"
#include "module5/hardware/brenq_queue_context.h"
#include "module5/traffic/brenq_queue_resources.h"
#include "module5/traffic/brenq_traffic_fixture.h"
#include "testing/empty_adapter_fixture.h"
#include "testing/fail_each_step_fixture.h"
#include "testing/log_fixture.h"
#include "testing/trace_fixture.h"

namespace {

// A 0 in the slot columns means that the amount is refused. Transmit rounds up to a multiple of 8,
// so 33 becomes 40, while receive leaves 10 alone and turns 33 into 64. The last two amounts would
// overflow 32 bits: 0x10000008 slots of 16 bytes wrap to 128 bytes, and 0xFFFFFFFE rounded up to a
// multiple of 8 wraps to 0.
TEST(BrenqQueues, RingsAreRoundedUpAndLimited) {
    const struct {
        uint32_t amount, transmit_slots, receive_slots;
    } cases[] = {
        {0, 64, 64},  {10, 16, 10},       {33, 40, 64},       {8184, 8184, 0},
        {8185, 0, 0}, {0x10000008, 0, 0}, {0xFFFFFFFE, 0, 0},
    };
    BRENQ_OPEN_BENCH bench("queues=2", kTrafficFlags);
    const auto status_for = [](uint32_t slots) {
        return slots != 0 ? VEK_SUCCESS : VEK_ALLOCATION_FAILED;
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.amount);
        EXPECT_EQ(_VekBrenqAllocateTransmitResourcesPerQueue(bench.Handle, c.amount, 0, 0),
                  status_for(c.transmit_slots));
        EXPECT_EQ(VekAllocateReceiveResources(bench.Handle, c.amount, 0),
                  status_for(c.receive_slots));
        // Starts at 1 so that a 0 proves the call wrote it.
        uint32_t slots = 1;
        EXPECT_EQ(VekGetTransmitDescriptorCount(bench.Handle, &slots) == VEK_SUCCESS,
                  c.transmit_slots != 0);
        EXPECT_EQ(slots, c.transmit_slots);
        EXPECT_EQ(VekGetReceiveDescriptorCount(bench.Handle, &slots) == VEK_SUCCESS,
                  c.receive_slots != 0);
        EXPECT_EQ(slots, c.receive_slots);
        // Freeing has to succeed after a refused allocation too.
        EXPECT_EQ(VekFreeTransmitResources(bench.Handle), VEK_SUCCESS);
        EXPECT_EQ(VekFreeReceiveResources(bench.Handle), VEK_SUCCESS);
    }
}

TEST(BrenqQueues, AnAdapterWithoutQueuesRefusesThemAllAndGivesItsPoolBack) {
    BRENQ_HW_BENCH bench;
    uint32_t count = 1;
    brenq_queue_ring record;
    // The one call here that succeeds without any queue.
    EXPECT_EQ(VekAllocateTransmitResources(bench.Handle, 8, 0), VEK_SUCCESS);
    EXPECT_EQ(VekAllocateReceiveResources(bench.Handle, 8, 0), VEK_INVALID_PARAMETER);
    EXPECT_EQ(VekSetCurrentTxQueue(bench.Handle, 0), VEK_INVALID_PARAMETER);
    EXPECT_EQ(VekSetRxDescriptorType(bench.Handle, 1), VEK_INVALID_PARAMETER);
    EXPECT_EQ(VekEnableQueue(bench.Handle, 0, 1), VEK_INVALID_PARAMETER);
    EXPECT_EQ(VekGetReceiveDescriptor(bench.Handle, &record), VEK_INVALID_PARAMETER);
    EXPECT_EQ(VekTransmitData(bench.Handle, &count, 4, nullptr), VEK_INVALID_PARAMETER);
    EXPECT_EQ(VekReceiveData(bench.Handle, nullptr, nullptr, nullptr), VEK_INVALID_HANDLE);
    EXPECT_EQ(VekGetReceiveResourceCount(bench.Handle, &count), VEK_INVALID_PARAMETER);
    // None of these calls may have touched a register.
    EXPECT_EQ(LoggedWrites(), REGISTER_WRITES{});
}

// Settings are made before the start, which programs the queues, and are then looked for in the
// raw context words.
TEST(BrenqQueues, ContextsDescribeRingsAndSettings) {
    BRENQ_OPEN_BENCH bench("", kTrafficFlags);
    _VekBrenqInterface(bench.Handle)->MainVsi.properties.first_queue_set_handle = 0x155;
    bench.Handle->EnabledOffloads = VEK_CAPABILITY_TIME_SYNC;
    EXPECT_EQ(VekGetDefaultResourceCalculationMethod(bench.Handle, BRENQ_RECEIVE), 1u);
    // Descriptor write-back is 1 and head write-back is 4; transmit supports both.
    EXPECT_EQ(VekGetDefaultResourceCalculationMethod(bench.Handle, BRENQ_TRANSMIT), 5u);
    EXPECT_EQ(VekSetResourceCalculationMethod(bench.Handle, 4, BRENQ_RECEIVE),
              VEK_INVALID_PARAMETER);
    ASSERT_EQ(VekSetResourceCalculationMethod(bench.Handle, 4, BRENQ_TRANSMIT), VEK_SUCCESS);
    EXPECT_EQ(VekGetRxDescriptorType(bench.Handle), 0u);
    ASSERT_EQ(VekSetRxDescriptorType(bench.Handle, 1), VEK_SUCCESS);
    EXPECT_EQ(VekGetRxDescriptorType(bench.Handle), 1u);
    ASSERT_EQ(VekStartAdapter(bench.Handle), VEK_SUCCESS);

    // Reads the context of queue 0 as 64-bit words, to compare whole words and so catch stray bits
    // as well.
    const auto words = [&](bool transmit) {
        const std::vector<uint8_t> bytes = BrenqModelQueueContext(bench.Device, 0, transmit);
        std::vector<uint64_t> context(bytes.size() / 8);
        std::memcpy(context.data(), bytes.data(), bytes.size());
        return context;
    };
    brenq_queue_ring ring;
    ASSERT_EQ(VekGetTransmitDescriptor(bench.Handle, &ring), VEK_SUCCESS);
    // The address divided by 128 starts at bit 32, which is the same as a shift by 25. 0x70000000
    // is new_context with the two flags, and 1 << 26 is time_sync. 0x81 is the length and the head
    // write-back bit together: 64 * 2 + 1.
    std::vector<uint64_t> expected = {ring.ring_physical << 25 | 0x70000000, 1 << 26, 0x81ull << 32,
                                      ring.transmit.head_writeback_physical};
    // The words in between must be zero; the last one carries the queue set handle.
    expected.resize(16);
    expected[15] = 0x155ull << 20;
    EXPECT_EQ(words(true), expected);
    ASSERT_EQ(VekGetReceiveDescriptorByIndex(bench.Handle, 0, &ring), VEK_SUCCESS);
    // 64 slots make 32 long descriptors, and 96 is 12288 / 128 for the buffer size. 3 << 52 sets
    // strip_crc and long_descriptors side by side.
    expected = {ring.ring_physical << 25, 32ull << 25 | 96ull << 38 | 3ull << 52, 12288ull << 46,
                0};
    EXPECT_EQ(words(false), expected);
    // The tail rests on the last of the 32 descriptors.
    EXPECT_EQ(ModelRegister(bench.Device, 0x128000), 31u);
}

TEST(BrenqQueues, TheSchedulerHearsOfATransmitQueueByItsNumberInTheController) {
    // With 128 queues to a function, queue 2 of the second one is number 130 in the controller,
    // while its enable register is still the function's own third, 0x100008.
    BRENQ_BENCH bench("queues=128");
    MACHINE_DEVICE* second = MachineDevice("0:3:0.1");
    ASSERT_EQ(OpenFunction(second, kTrafficFlags, &bench.Handle), VEK_SUCCESS);
    const auto switching = [&](auto operation, uint32_t transmit) {
        MachineClearLog();
        EXPECT_EQ(operation(bench.Handle, 2, transmit), VEK_SUCCESS);
        return LoggedOrder({0xE6504, 0x100008});
    };
    // In order: is it on already, the notice to the scheduler, the change of the request bit, and
    // one poll that finds it enabled.
    EXPECT_EQ(switching(VekEnableQueue, 1), "r100008 rE6504 wE6504 r100008 w100008 r100008");
    EXPECT_FALSE(BrenqModelIsQueuePredisabled(second, 130));
    // Already on, so a single read is enough.
    EXPECT_EQ(switching(VekEnableQueue, 1), "r100008");
    // The drain, one poll and the pause after disabling.
    EXPECT_EQ(MillisecondsOf([&] { switching(VekDisableQueue, 1); }), 20u + 5 + 50);
    EXPECT_TRUE(BrenqModelIsQueuePredisabled(second, 130));
    EXPECT_EQ(switching(VekDisableQueue, 1), "r100008");
    // A direction of 2 still means the transmit queue, but the scheduler must not hear of it.
    EXPECT_EQ(switching(VekEnableQueue, 2).find("E6504"), std::string::npos);

    // On, but asked to stop: not to be taken for enabled.
    ModelSetRegister(second, 0x100008, 4);
    switching(VekEnableQueue, 1);
    // 4 is the state bit alone; 5 adds the request bit, which shows that the request was made
    // again.
    EXPECT_EQ(ModelRegister(second, 0x100008), 5u);

    // An emulated controller is asked again whatever it shows.
    _VekBrenqHw(bench.Handle)->simulated_link = true;
    // Without simulated_link the same call on a running queue took one read.
    EXPECT_EQ(switching(VekEnableQueue, 1), "r100008 rE6504 wE6504 r100008 w100008 r100008");
}

// The controller may still write to memory of a queue that does not stop, so freeing it must fail
// and leave the allocations as they were.
TEST(BrenqQueues, WhatAStuckQueueUsesIsNotFreed) {
    BRENQ_LOOPBACK_BENCH bench("queues=2");
    const uint32_t blocks = MachineAllocations();
    // Refused even before the model is told to stick.
    EXPECT_EQ(VekFreeReceiveResourcesPerQueue(bench.Handle, 0), VEK_QUEUE_DISABLE_FAILED);
    BrenqModelStickQueues(bench.Device, true);
    EXPECT_EQ(MillisecondsOf(
                  [&] { EXPECT_EQ(VekEnableQueue(bench.Handle, 1, 0), VEK_QUEUE_ENABLE_FAILED); }),
              21u * 5);
    const TRACE_RECORDER trace(VEK_TRACE_MEMORY);
    EXPECT_EQ(VekFreeTransmitResources(bench.Handle), VEK_QUEUE_DISABLE_FAILED);
    EXPECT_EQ(VekFreeReceiveResources(bench.Handle), VEK_QUEUE_DISABLE_FAILED);
    EXPECT_EQ(trace.Count("Could not disable"), 2u);
    EXPECT_EQ(trace.Count("Tx queue no 0 is still enabled"), 1u);
    EXPECT_EQ(trace.Count("Rx queue no 0 is still enabled"), 0u);
    // Moving a ring away from the stuck queue 0 is refused as well.
    EXPECT_EQ(VekAllocateReceiveResourcesPerQueue(bench.Handle, 1, 0), VEK_QUEUE_DISABLE_FAILED);
    EXPECT_EQ(MachineAllocations(), blocks);
    BrenqModelStickQueues(bench.Device, false);
}

TEST(BrenqQueues, ReceiveResourcesMoveToAQueueThatHasNone) {
    BRENQ_OPEN_BENCH bench("queues=4", kTrafficFlags);
    StartTraffic(bench.Handle);
    ASSERT_EQ(VekSetCurrentRxQueue(bench.Handle, 1), VEK_SUCCESS);
    const uint32_t blocks = MachineAllocations();
    // Pairs of target and source. In turn: a queue onto itself, a target that has a ring, a target
    // that does not exist, a source that does not exist, and a source with nothing to give.
    const std::pair<uint32_t, uint32_t> refused[] = {{0, 0}, {1, 0}, {4, 0}, {2, 4}, {2, 3}};
    for (const auto& [target, source] : refused) {
        EXPECT_EQ(VekAllocateReceiveResourcesPerQueue(bench.Handle, target, source),
                  VEK_ALLOCATION_FAILED);
    }
    ASSERT_EQ(VekAllocateReceiveResourcesPerQueue(bench.Handle, 2, 0), VEK_SUCCESS);
    // The queue that receives the resources also becomes the current one.
    EXPECT_EQ(VekGetCurrentRxQueue(bench.Handle), 2u);
    const TEST_FRAME frame = TestFrame(64);
    BrenqModelInjectFrame(bench.Device, frame);
    EXPECT_TRUE(ReceiveTestFrame(bench.Handle, 2).empty());  // queue 0 no longer writes there

    ASSERT_EQ(VekAllocateReceiveResourcesPerQueue(bench.Handle, 0, 2), VEK_SUCCESS);
    BrenqModelInjectFrame(bench.Device, frame);
    EXPECT_EQ(ReceiveTestFrame(bench.Handle), frame);
    // The memory was handed over both times, so no block was added or lost.
    EXPECT_EQ(MachineAllocations(), blocks);
}

// Receive queue 5 is chosen while running and transmit queue 7 while stopped, to cover both sides
// of a start.
TEST(BrenqQueues, QueuesChosenBeforeAStartWorkAfterIt) {
    BRENQ_LOOPBACK_BENCH bench;
    ASSERT_EQ(VekSetCurrentRxQueue(bench.Handle, 5), VEK_SUCCESS);
    ASSERT_EQ(VekStopAdapter(bench.Handle), VEK_SUCCESS);
    ASSERT_EQ(VekSetCurrentTxQueue(bench.Handle, 7), VEK_SUCCESS);
    ASSERT_EQ(VekStartAdapter(bench.Handle), VEK_SUCCESS);
    const TEST_FRAME frame = TestFrame(64);
    EXPECT_EQ(VekTransmitDataAndConfirm(bench.Handle, frame.data(), 64, 0, nullptr), VEK_SUCCESS);
    for (const uint32_t queue : {0, 7}) {
        brenq_queue_ring ring;
        ASSERT_EQ(VekGetTransmitDescriptorByIndex(bench.Handle, queue, &ring), VEK_SUCCESS);
        // The one frame took one slot of queue 7, the current queue, and none of queue 0.
        EXPECT_EQ(ring.transmit.next_to_use, queue == 7 ? 1u : 0u);
    }

    // The start programs receive queue 0 only, so 5 stays off until it is chosen again.
    EXPECT_FALSE(VekIsQueueEnabled(bench.Handle, 5, BRENQ_RECEIVE));
    ASSERT_EQ(VekSetCurrentRxQueue(bench.Handle, 5), VEK_SUCCESS);
    brenq_hmc_obj_rxq context{};
    ASSERT_EQ(brenq_get_lan_rx_queue_context(_VekBrenqHw(bench.Handle), 5, &context), 0);
    EXPECT_EQ(context.queue_length, 64);
    // Choosing a queue that works does not empty it.
    ASSERT_EQ(VekSetCurrentRxQueue(bench.Handle, 0), VEK_SUCCESS);
    // The frame sent earlier came back to queue 0 and waited there while queue 5 was chosen.
    EXPECT_EQ(ReceiveTestFrame(bench.Handle), frame);
}

TEST(BrenqQueues, ARingThatWasFreedAndAllocatedAgainWorksOnceItsQueueIsChosen) {
    BRENQ_LOOPBACK_BENCH bench;
    const VEK_ADAPTER_HANDLE handle = bench.Handle;
    // Once with the default queue and once with one that first gets its ring by being chosen.
    for (const uint32_t queue : {0, 3}) {
        SCOPED_TRACE(queue);
        ASSERT_EQ(VekSetCurrentTxQueue(handle, queue), VEK_SUCCESS);
        ASSERT_EQ(VekFreeTransmitResources(handle), VEK_SUCCESS);
        ASSERT_EQ(VekFreeReceiveResources(handle), VEK_SUCCESS);
        ASSERT_EQ(VekAllocateTransmitResources(handle, 16, 0), VEK_SUCCESS);
        ASSERT_EQ(VekAllocateReceiveResources(handle, 16, 0), VEK_SUCCESS);
        // The new rings exist, but the queue is not programmed until it is chosen again.
        EXPECT_EQ(SendTestFrame(handle, TestFrame(64)), VEK_RESOURCE_UNAVAILABLE);
        ASSERT_EQ(VekSetCurrentTxQueue(handle, queue), VEK_SUCCESS);
        ASSERT_EQ(VekSetCurrentRxQueue(handle, 0), VEK_SUCCESS);
        // The second size goes through after another choice, which shows that a working ring keeps
        // its place.
        for (const uint32_t size : {64, 65}) {
            const TEST_FRAME frame = TestFrame(size);
            EXPECT_EQ(SendTestFrame(handle, frame, queue), VEK_SUCCESS);
            ASSERT_EQ(VekSetCurrentTxQueue(handle, queue), VEK_SUCCESS);  // which empties nothing
            EXPECT_EQ(ReceiveTestFrame(handle), frame);
        }
    }
}

// Loses requests to the controller at one point after another while the queues are programmed. An
// error may be reported, but a success has to mean that traffic works.
TEST(BrenqQueues, ARingThatIsProgrammedInSpiteOfALostRequestWorks) {
    BRENQ_LOOPBACK_BENCH bench("", kDriverMode);
    FailEachStep({.Event = MACHINE_REQUEST, .Stride = 3}, [&](FAILING_STEP& step) {
        // A restart gives every round the same beginning.
        ASSERT_EQ(VekStopAdapter(bench.Handle), VEK_SUCCESS);
        ASSERT_EQ(VekStartAdapter(bench.Handle), VEK_SUCCESS);
        // Holding transmission leaves the 70-byte frame in the ring, so that the programming has
        // something to empty.
        BrenqModelHoldTransmit(bench.Device, true);
        ASSERT_EQ(SendTestFrame(bench.Handle, TestFrame(70)), VEK_SUCCESS);
        step.Arm();
        const VEK_STATUS status = _VekBrenqConfigureQueues(bench.Handle);
        step.Disarm();
        BrenqModelHoldTransmit(bench.Device, false);
        // A reported failure is a valid outcome, and nothing more is expected of the queues then.
        if (status != VEK_SUCCESS) return;
        ASSERT_EQ(SendTestFrame(bench.Handle, TestFrame(64)), VEK_SUCCESS);
        // The 64-byte frame must be the first to arrive; the 70-byte one would show that the ring
        // had not been emptied.
        ASSERT_EQ(ReceiveTestFrame(bench.Handle), TestFrame(64));
    });
}

}  // namespace
