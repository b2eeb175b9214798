/*
 * Checks that several transmit queues can live on a few shared buffers without losing or
 * reordering frames. It first uses up buffers until at most eight are free, then one thread for
 * each queue sends numbered frames while the calling thread receives and compares them. The
 * arrival counters also hold the senders back.
 */
#include "testing/shared_buffers_fixture.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>
#include <vector>

#include "testing/traffic_fixture.h"
#include "traffic/transmit_buffers.h"
#include "vek/operations.h"

// The length of a frame tells its queue. A refusal means that others have the buffers.
void ExpectQueuesShareBuffers(VEK_ADAPTER_HANDLE handle, uint32_t queues) {
    constexpr uint32_t kFrames = 150;
    while (_VekCountFreeTransmitBuffers(handle) > 8) (void)_VekGetFreeTransmitBuffer(handle, 99);
    for (uint32_t queue = 0; queue < queues; ++queue) {
        ASSERT_EQ(VekSetCurrentTxQueue(handle, queue), VEK_SUCCESS);
    }
    std::vector<std::atomic<uint32_t>> arrived(queues);
    std::vector<std::thread> senders;
    for (uint32_t queue = 0; queue < queues; ++queue) {
        senders.emplace_back([&, queue] {
            for (uint32_t sent = 0; sent < kFrames;) {
                if (sent == arrived[queue] + 8) continue;  // the receive ring holds no more
                // A refused frame adds 0, so the same number is tried again and no gap arises.
                sent += SendTestFrame(handle, TestFrame(64 + queue, sent), queue) == VEK_SUCCESS;
            }
        });
    }
    // Machine time is in microseconds, so this is 60 seconds.
    const uint64_t deadline = MachineTime() + 60'000'000;
    for (uint32_t received = 0; received < queues * kFrames && MachineTime() < deadline;) {
        const TEST_FRAME frame = ReceiveTestFrame(handle);
        if (frame.empty()) continue;
        // Length 64 means queue 0 and 65 queue 1; the remainder keeps the index in range for a
        // wrong length.
        const size_t queue = (frame.size() - 64) % queues;
        // The queue's arrival count is the number that its next frame must carry, so a lost or
        // overtaken frame does not match.
        EXPECT_EQ(frame, TestFrame(frame.size(), arrived[queue]++));
        ++received;
    }
    // Checks the count and also sets it to 150, which frees a sender still waiting for arrivals
    // after a timeout; join would otherwise hang.
    for (std::atomic<uint32_t>& count : arrived) EXPECT_EQ(count.exchange(kFrames), kFrames);
    for (std::thread& sender : senders) sender.join();
}
