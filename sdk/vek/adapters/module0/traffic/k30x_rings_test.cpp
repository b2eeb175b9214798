/*
 * Tests how transmit and receive rings are sized, handed to the controller, used and freed, on
 * simulated adapters of several MAC types. The benches open an adapter on a simulated device. The
 * tests then work through the public calls and check the status, the registers, the log of writes
 * or the frames that travel. Allocating a ring and giving it to the controller are separate steps:
 * choosing a queue as the current one does the second, and the first too if the ring is missing.
 * Several tests rely on that split.
 */
#include "module0/traffic/k30x_rings.h"

#include <gtest/gtest.h>

#include "machine/parts/frame.h"
#include "machine/parts/wire.h"
#include "module0/traffic/k30x_traffic_fixture.h"
#include "testing/fail_each_step_fixture.h"
#include "testing/log_fixture.h"
#include "traffic/transmit_buffers.h"

namespace {

// Gives 0 for a queue that has no ring, so callers can use the result both as a size and as a test
// for existence.
uint32_t TxDescriptors(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    VEK_K30X_TX_CONTROL record = {};
    EXPECT_EQ(VekGetTransmitDescriptorByIndex(handle, queue, &record), VEK_SUCCESS);
    return record.ring != nullptr ? record.descriptor_count : 0;
}

TEST(K30xRings, CountsAreDefaultsOrRoundedAndARingKeepsItsSize) {
    const struct {
        // A count of 9 shows the difference between the two: the pool takes it as it is, while the
        // rings are rounded up to 16.
        uint32_t count, pool, first, further, receive;
    } cases[] = {{0, 64, 32, 8, 64}, {0xFFFF'FFFF, 64, 32, 8, 64}, {9, 9, 16, 16, 16}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.count);
        K30X_OPEN_BENCH bench(K30xDeviceOf(K30X_K365));
        // The second pass asks for 100 when everything exists already. The expected numbers are
        // those of the first pass, so a ring that was made again would show up as 104.
        for (const uint32_t count : {c.count, 100u}) {
            ASSERT_EQ(VekAllocateTransmitResources(bench.Handle, count, 0), VEK_SUCCESS);
            ASSERT_EQ(VekAllocateReceiveResources(bench.Handle, count, 0), VEK_SUCCESS);
        }
        EXPECT_EQ(bench.Handle->TransmitBuffers.Count, c.pool);
        EXPECT_EQ(TxDescriptors(bench.Handle, 0), c.first);
        EXPECT_EQ(TxDescriptors(bench.Handle, 3), c.further);
        uint32_t count = 0;
        EXPECT_EQ(VekGetReceiveDescriptorCount(bench.Handle, &count), VEK_SUCCESS);
        EXPECT_EQ(count, c.receive);
        ASSERT_EQ(VekSetCurrentRxQueue(bench.Handle, 3), VEK_SUCCESS);
        VEK_K30X_RX_CONTROL record = {};
        EXPECT_EQ(VekGetReceiveDescriptor(bench.Handle, &record), VEK_SUCCESS);
        // Queue 3 gets its receive ring from being chosen, not from the allocation above, so its
        // 16 buffers do not depend on the count of the case.
        EXPECT_EQ(record.buffer_count, 16u);
        EXPECT_EQ(VekGetReceiveDescriptorByIndex(bench.Handle, 4, &record), VEK_INVALID_PARAMETER);
        EXPECT_EQ(VekSetCurrentTxQueue(bench.Handle, 4), VEK_INVALID_PARAMETER);
    }
}

TEST(K30xRings, ACountWhoseBytesWouldWrapIsRefused) {
    K30X_OPEN_BENCH bench(K30xDeviceOf(K30X_K365));
    // Both counts overflow 32 bits, at different steps. Rounding 0xFFFF'FFFE up to a multiple of 8
    // passes 2^32 and would leave 0. 0x1000'0008 is a multiple of 8 already, but at 16 bytes each
    // it would come to 0x1'0000'0080, cut to 0x80.
    for (const uint32_t count : {0xFFFF'FFFEu, 0x1000'0008u}) {
        EXPECT_EQ(VekAllocateReceiveResources(bench.Handle, count, 0), VEK_ALLOCATION_FAILED);
    }
}

TEST(K30xRings, EachGenerationIsProgrammedInItsOwnOrder) {
    const struct {
        VEK_MAC_TYPE index;
        const char* order;
        uint32_t receive_control;
    } cases[] = {
        {K30X_K302, "w110 w120 w128 w138 w150 w420 w430 w438 w100", 0x0601'0020},
        {K30X_K305, "w2800 w2810 w2818 w3800 w3818 w100", 0x0601'0020},
        {K30X_K363, "w5008 w100 w100 w100 w5008 w2800 w2810 w2818 w3800 w3818 w100 w100 w5008",
         0x0601'0020},
        {K30X_K365, "w100 w2828 w100 w280C w2800 w2810 w2818 w3800 w3818 w100 w280C", 0x0400'0022},
        {K30X_K330, "w2800 w2828 w100 w5AD0 w280C w100 w2810 w2818 w3800 w3818 w100 w5AD0 w280C",
         0x0400'0022},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.index);
        K30X_OPEN_BENCH bench(K30xDeviceOf(c.index));
        ASSERT_EQ(VekAllocateTransmitResources(bench.Handle, 0, 0), VEK_SUCCESS);
        ASSERT_EQ(VekAllocateReceiveResources(bench.Handle, 0, 0), VEK_SUCCESS);
        // Allocation comes before this, so the order compared below holds only what the two setup
        // calls write, and of that only the registers listed.
        MachineClearLog();
        ASSERT_EQ(_VekK30xSetupTransmitReceiveStructures(bench.Handle), VEK_SUCCESS);
        ASSERT_EQ(_VekK30xSetupDefaultReceiveControl(bench.Handle), VEK_SUCCESS);
        EXPECT_EQ(LOG_VIEW().Writes().Order({0x100, 0x110, 0x120, 0x128, 0x138, 0x150, 0x420, 0x430,
                                             0x438, 0x2800, 0x280C, 0x2810, 0x2818, 0x2828, 0x3800,
                                             0x3818, 0x5008, 0x5AD0}),
                  c.order);
        EXPECT_EQ(bench.Register(0x100), c.receive_control);
        // These comparisons follow the order of the enumerators, not the digits in their names.
        EXPECT_EQ(bench.Register(0x280C), c.index >= K30X_K365 ? 0x8000'0010 : 0);
        EXPECT_EQ(bench.Register(0x5AD0), c.index >= K30X_K366 ? 0x5901'0000 : 0);
    }
}

TEST(K30xRings, AFailedAllocationIsReportedAndCanBeRepeated) {
    K30X_LOOP_BENCH bench(K30X_K462);
    FailEachStep({MACHINE_ALLOCATION}, [&](FAILING_STEP& step) {
        // Freeing first makes the choice of queue 1 allocate again in every round. The check for
        // leftovers starts after it, so it measures only what the failing call leaves behind.
        ASSERT_EQ(VekFreeReceiveResources(bench.Handle), VEK_SUCCESS);
        const LEFTOVER_CHECK check;
        step.Arm();
        const VEK_STATUS status = VekSetCurrentRxQueue(bench.Handle, 1);
        step.ExpectReported(status == VEK_SUCCESS);
        EXPECT_TRUE(status == VEK_SUCCESS || check.Leftovers().empty());
    });
    // A pool of 8 buffers or more will do.
    FailEachStep({MACHINE_ALLOCATION}, [&](FAILING_STEP& step) {
        // Transmit differs from receive here: one failed ring does not undo the others, so this
        // part looks at which rings exist instead of at leftovers.
        ASSERT_EQ(VekFreeTransmitResources(bench.Handle), VEK_SUCCESS);
        step.Arm();
        const VEK_STATUS status = VekSetCurrentTxQueue(bench.Handle, 1);
        // The calls from here on must be able to allocate, since they show that the adapter
        // recovers.
        step.Disarm();
        // Success is promised only if both rings exist. If just one was made, the call reports the
        // failure and queue 1 stays off.
        const bool whole = TxDescriptors(bench.Handle, 0) && TxDescriptors(bench.Handle, 1);
        EXPECT_EQ(status, whole ? VEK_SUCCESS : VEK_ALLOCATION_FAILED);
        EXPECT_EQ(VekIsQueueEnabled(bench.Handle, 1, 1), whole);
        // Choosing queue 0 repeats the allocation that may have failed, and the frame proves that
        // ring and pool are usable.
        ASSERT_EQ(VekSetCurrentTxQueue(bench.Handle, 0), VEK_SUCCESS);
        EXPECT_EQ(SendTestFrame(bench.Handle, TestFrame(60)), VEK_SUCCESS);
        EXPECT_EQ(bench.Register(0x3810), 1u);
    });
}

TEST(K30xRings, ANewRingWorksAsSoonAsItsQueueIsChosen) {
    for (const VEK_MAC_TYPE index : {K30X_K302, K30X_K305, K30X_K361, K30X_K366, K30X_K461}) {
        SCOPED_TRACE(index);
        K30X_LOOP_BENCH bench(index);
        // Each adapter goes through two full rounds of freeing and allocating, so the second shows
        // that new rings work after others were in use.
        for (const uint32_t count : {0, 64}) {
            ASSERT_EQ(VekFreeTransmitResources(bench.Handle), VEK_SUCCESS);
            ASSERT_EQ(VekFreeReceiveResources(bench.Handle), VEK_SUCCESS);
            ASSERT_EQ(VekAllocateTransmitResources(bench.Handle, count, 0), VEK_SUCCESS);
            ASSERT_EQ(VekAllocateReceiveResources(bench.Handle, count, 0), VEK_SUCCESS);
            ASSERT_EQ(VekSetCurrentTxQueue(bench.Handle, 0), VEK_SUCCESS);
            ASSERT_EQ(VekSetCurrentRxQueue(bench.Handle, 0), VEK_SUCCESS);
            // The same handle sends and receives, since this bench loops the frames back.
            ExpectFramesTravel(bench.Handle, bench.Handle, {.Frames = 100});
        }
    }
}

TEST(K30xRings, AQueueWithoutARingInUseOffersNothing) {
    K30X_OPEN_BENCH bench(K30xDeviceOf(K30X_K366));
    VEK_ADAPTER_HANDLE handle = bench.Handle;
    const TEST_FRAME frame = TestFrame(60);
    // The first pass runs with no rings. The allocation at the end of the loop body lets the
    // second run with rings that exist but were never given to the controller, as no queue is
    // chosen.
    for (const bool allocated : {false, true}) {
        SCOPED_TRACE(allocated);
        MachineClearLog();
        // Starting from 1 shows that each call sets its count to 0 even though it fails. The OR
        // below is 0 only if all three did.
        uint32_t counts[] = {1, 1, 1};
        EXPECT_EQ(SendTestFrame(handle, frame), VEK_RESOURCE_UNAVAILABLE);
        EXPECT_EQ(VekReceiveData(handle, nullptr, nullptr, nullptr), VEK_RESOURCE_UNAVAILABLE);
        EXPECT_EQ(VekReturnReceiveBufferOnQueue(handle, 0), VEK_RESOURCE_UNAVAILABLE);
        EXPECT_EQ(VekGetTransmitDescriptorCountOnQueue(handle, 0, &counts[0]),
                  VEK_RESOURCE_UNAVAILABLE);
        EXPECT_EQ(VekGetReceiveResourceCount(handle, &counts[1]), VEK_RESOURCE_UNAVAILABLE);
        EXPECT_EQ(VekTransmitPackets(handle, 0, nullptr, 0, 0, &counts[2]),
                  VEK_RESOURCE_UNAVAILABLE);
        EXPECT_EQ(counts[0] | counts[1] | counts[2], 0u);
        EXPECT_EQ(VekGetTransmitBufferOnQueue(handle, VEK_CURRENT_QUEUE), nullptr);
        // The one answer that changes with allocation: receive buffers can then be reached, while
        // transmit still offers none.
        EXPECT_EQ(VekGetReceiveBufferOnQueue(handle, VEK_CURRENT_QUEUE) != nullptr, allocated);
        EXPECT_TRUE(LoggedWrites().empty());
        ASSERT_EQ(VekAllocateTransmitResources(handle, 0, 0), VEK_SUCCESS);
        ASSERT_EQ(VekAllocateReceiveResources(handle, 0, 0), VEK_SUCCESS);
    }
}

// The bench fails the test for a device's access to freed memory.
TEST(K30xRings, NothingReachesRingsThatWereFreedOrReleased) {
    for (const VEK_MAC_TYPE index : {K30X_K302, K30X_K305, K30X_K361, K30X_K366, K30X_K461}) {
        SCOPED_TRACE(index);
        K30X_WIRE_BENCH bench(index);
        VEK_ADAPTER_HANDLE handle = bench.Handle;
        const TEST_FRAME frame = TestFrame(60);
        const auto arrive = [&] {
            MachineInjectFrame(bench.Device, MachineWithCheckSequence(frame));
        };
        (void)VekSetResourceCalculationMethod(handle, 4, 1);
        // Stopping and starting again sets up traffic with the method chosen above.
        ASSERT_EQ(VekStopAdapter(handle), VEK_SUCCESS);
        StartK30xTraffic(handle, VEK_LOOPBACK_NONE);

        // A frame waits in the transmit ring, and the receive unit runs.
        ASSERT_EQ(VekSetTransmitUnit(handle, 0), VEK_SUCCESS);
        ASSERT_EQ(SendTestFrame(handle, frame), VEK_SUCCESS);
        ASSERT_EQ(VekFreeTransmitResources(handle), VEK_SUCCESS);
        ASSERT_EQ(VekFreeReceiveResources(handle), VEK_SUCCESS);
        // The transmit unit is still off here. Once it is turned on, it must not fetch the frame
        // left in the freed ring, and the frame that arrives must not be written to the freed
        // receive ring.
        ASSERT_EQ(VekAllocateTransmitResources(handle, 8, 0), VEK_SUCCESS);
        ASSERT_EQ(VekSetTransmitUnit(handle, 1), VEK_SUCCESS);
        ASSERT_EQ(VekSetReceiveUnit(handle, 1), VEK_SUCCESS);
        arrive();

        // New rings, now without the head's write-back.
        ASSERT_EQ(VekSetResourceCalculationMethod(handle, 2, 1), VEK_SUCCESS);
        ASSERT_EQ(VekStopAdapter(handle), VEK_SUCCESS);
        StartK30xTraffic(handle, VEK_LOOPBACK_NONE);
        ExpectFramesTravel(handle, bench.Peer, {.Frames = 20, .Burst = 3});
        arrive();
        EXPECT_EQ(ReceiveTestFrame(handle), frame);

        bench.Close();
        // The device outlives the handle, so a frame can still arrive after closing. It must not
        // be written into memory that the close released.
        arrive();
        EXPECT_EQ(MachineStrayAccesses(), 0u);
    }
}

TEST(K30xRings, AnAdapterThatWasNotOpenedForTrafficIsReleasedAsSafely) {
    K30X_OPEN_BENCH bench(K30xDeviceOf(K30X_K475), "", VEK_INIT_PCI_COMMAND);
    // Nothing was set up for traffic when opening, so this call has to make the ring and give it
    // to the controller. Closing must take it back all the same.
    ASSERT_EQ(VekSetCurrentRxQueue(bench.Handle, 0), VEK_SUCCESS);
    ASSERT_EQ(VekSetReceiveUnit(bench.Handle, 1), VEK_SUCCESS);
    const TEST_FRAME frame = MachineWithCheckSequence(TestFrame(60));
    MachineInjectFrame(bench.Device, frame);
    EXPECT_FALSE(ReceiveTestFrame(bench.Handle).empty());
    bench.Close();
    MachineInjectFrame(bench.Device, frame);
    EXPECT_EQ(MachineStrayAccesses(), 0u);
}

TEST(K30xRings, AStopAndAResetGiveAllBuffersBack) {
    K30X_LOOP_BENCH bench(K30X_K361);
    for (const auto interrupt : {VekStopAdapter, VekResetAdapter}) {
        // With the unit off the frame stays in the ring and holds a pool buffer. Without the
        // release on stop or reset, fewer than the 64 of the default pool would be free at the
        // end.
        ASSERT_EQ(VekSetTransmitUnit(bench.Handle, 0), VEK_SUCCESS);
        ASSERT_EQ(SendTestFrame(bench.Handle, TestFrame(60)), VEK_SUCCESS);
        ASSERT_EQ(interrupt(bench.Handle), VEK_SUCCESS);
        ASSERT_EQ(VekStartAdapter(bench.Handle), VEK_SUCCESS);
        EXPECT_EQ(_VekCountFreeTransmitBuffers(bench.Handle), 64u);
    }
}

}  // namespace
