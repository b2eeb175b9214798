#include "traffic/transmit_slots.h"

#include <gtest/gtest.h>

#include <thread>
#include <vector>

#include "testing/empty_adapter_fixture.h"

namespace {

constexpr uint32_t kQueues = 3;
constexpr uint32_t kSlots = 8;
constexpr uint32_t kBuffers = 8;

// Queues whose controller has sent everything as soon as they are counted, unless it is held.
struct QUEUES : EMPTY_ADAPTER {
    QUEUES() {
        VekInitializeSpinLock(&Handle->TransmitBuffers.Lock);
        Table.ReleaseAdapter = [](VEK_ADAPTER_HANDLE handle) {
            for (uint32_t queue = 0; queue < kQueues; ++queue) _VekFreeTransmitSlots(handle, queue);
            return _VekFreeTransmitBuffers(handle);
        };
        Table.GetTxQueueCount = [](VEK_ADAPTER_HANDLE) { return kQueues; };
        Table.GetTransmitDescriptorCountOnQueue = [](VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                                     uint32_t* count) {
            *count = kSlots - 1;
            if (held) return VEK_SUCCESS;
            VekWithTransmitRings(
                handle, [&] { _VekFinishTransmitSlots(handle, queue, next[queue], next[queue]); });
            return VEK_SUCCESS;
        };
        held = false;
        for (uint32_t& slot : next) slot = 0;
        EXPECT_EQ(_VekAllocateTransmitBuffers(Handle, kBuffers, 64, 16), VEK_SUCCESS);
    }

    void AddRings() {
        for (uint32_t queue = 0; queue < kQueues; ++queue) {
            ASSERT_NE(_VekAllocateTransmitSlots(Handle, queue, kSlots), nullptr);
        }
    }

    // The packets are the letters of `data`.
    VEK_STATUS Load(uint32_t queue, const std::string& data, uint32_t count, bool whole = false) {
        _VekMakeRoomToLoad(Handle, queue, whole);
        const auto packets = static_cast<uint32_t>(data.size());
        return _VekLoadTransmitBatch(Handle, queue, {data.data(), 1, packets, count, whole, 0});
    }

    // What a burst sends, or "refused".
    std::string Send(uint32_t queue, uint32_t count) {
        return VekWithTransmitRings(Handle, [&]() -> std::string {
            if (_VekCountLoadedPackets(Handle, queue, &count) != VEK_SUCCESS) return "refused";
            std::string sent;
            for (; count != 0; --count, next[queue] = (next[queue] + 1) % kSlots) {
                const VEK_LOADED_PACKET packet = _VekPostLoadedPacket(Handle, queue, next[queue]);
                sent += *static_cast<const char*>(
                    Handle->TransmitBuffers.Entries[packet.Buffer].Address);
            }
            return sent;
        });
    }

    uint32_t FreeBuffers() {
        _VekReclaimTransmitBuffers(Handle, 0, kBuffers);
        return _VekCountFreeTransmitBuffers(Handle);
    }

    static inline bool held;
    static inline uint32_t next[kQueues];
};

TEST(TransmitSlots, ABatchIsSentOnceAndAWholeRingAgainAndAgain) {
    QUEUES queues;
    queues.AddRings();
    ASSERT_EQ(queues.Load(0, "abc", 5), VEK_SUCCESS);
    EXPECT_EQ(queues.Send(0, 3), "abc");
    EXPECT_EQ(queues.Send(0, 7), "ab");
    EXPECT_EQ(queues.Send(0, 7), "");
    EXPECT_EQ(queues.FreeBuffers(), kBuffers);

    ASSERT_EQ(queues.Load(0, "abc", 5), VEK_SUCCESS);
    ASSERT_EQ(queues.Load(0, "d", 1), VEK_SUCCESS);
    EXPECT_EQ(queues.Send(0, 7), "d") << "the next batch replaces the one that waits";

    ASSERT_EQ(queues.Load(0, "abc", kSlots, true), VEK_SUCCESS);
    EXPECT_EQ(queues.Send(0, 7), "abcabca");
    EXPECT_EQ(queues.Send(0, 7), "babcabc");
    ASSERT_EQ(queues.Load(0, "de", 2), VEK_SUCCESS);
    EXPECT_EQ(queues.Send(0, 7), "deabcab") << "the rest of a whole ring stays";
    EXPECT_EQ(queues.FreeBuffers(), kBuffers - 5);
}

TEST(TransmitSlots, LoadedPacketsGiveWayWhenThePoolWouldStayEmpty) {
    QUEUES queues;
    queues.AddRings();
    ASSERT_EQ(queues.Load(0, "abc", kSlots, true), VEK_SUCCESS);
    ASSERT_EQ(queues.Load(1, "defgh", 5), VEK_SUCCESS);
    QUEUES::held = true;
    EXPECT_EQ(queues.Send(1, 1), "d");
    uint32_t free = 0;
    EXPECT_FALSE(_VekHasRoomToTransmit(queues.Handle, 2, true, true, &free))
        << "a buffer is under way, and will come back";
    QUEUES::held = false;
    EXPECT_TRUE(_VekHasRoomToTransmit(queues.Handle, 2, true, true, &free));
    EXPECT_EQ(free, 4u);
    EXPECT_EQ(queues.Send(0, 7), "refused");
    EXPECT_EQ(queues.Send(1, 7), "efgh");
    ASSERT_EQ(queues.Load(0, "i", 2), VEK_SUCCESS);
    EXPECT_EQ(queues.Send(0, 7), "iiiiiii") << "the ring is whole again";

    ASSERT_EQ(queues.Load(1, "jkl", 3), VEK_SUCCESS);
    ASSERT_EQ(queues.Load(2, "mnopqrst", 8), VEK_SUCCESS);
    EXPECT_TRUE(_VekHasRoomToTransmit(queues.Handle, 0, true, true, &free));
    for (int time = 0; time < 2; ++time) EXPECT_EQ(queues.Send(1, 7), "refused");
    EXPECT_EQ(queues.Send(2, 7), "mnopmno");
    ASSERT_EQ(queues.Load(1, "u", 1), VEK_SUCCESS);
    EXPECT_EQ(queues.Send(1, 7), "u");
    EXPECT_EQ(queues.Send(1, 7), "") << "nothing is loaded, and nothing lost";
}

TEST(TransmitSlots, OnlyFinishedSlotsGiveTheirBuffersBack) {
    QUEUES queues;
    queues.AddRings();
    const auto post = [&](uint32_t slot) {
        const uint32_t buffer = _VekCopyToTransmitBuffer(queues.Handle, 0, "x", 1);
        _VekPostPacket(queues.Handle, 0, slot, buffer);
    };
    for (uint32_t slot = 0; slot < 6; ++slot) post(slot);
    const struct {
        uint32_t head, next, free;
    } steps[] = {
        {0, 6, 2},
        {4, 6, 6},
        {3, 6, 6},  // a context descriptor waits again, now that its packet has come
        {6, 6, 8},
    };
    for (const auto& step : steps) {
        _VekFinishTransmitSlots(queues.Handle, 0, step.head, step.next);
        EXPECT_EQ(_VekCountFreeTransmitBuffers(queues.Handle), step.free);
    }
    for (const uint32_t slot : {6, 7, 0}) post(slot);
    _VekFinishTransmitSlots(queues.Handle, 0, 0, 1);
    EXPECT_EQ(_VekCountFreeTransmitBuffers(queues.Handle), kBuffers - 1);
}

TEST(TransmitSlotsThreads, QueuesMayGetTheirFirstRingsAtOnce) {
    for (uint32_t round = 0; round < 20; ++round) {
        QUEUES queues;
        std::vector<std::thread> threads;
        for (uint32_t queue = 0; queue < kQueues; ++queue) {
            threads.emplace_back([&, queue] {
                EXPECT_NE(_VekAllocateTransmitSlots(queues.Handle, queue, kSlots), nullptr);
                EXPECT_EQ(queues.Load(queue, "a", 1), VEK_SUCCESS);
            });
        }
        MachineAway(true);
        for (std::thread& thread : threads) thread.join();
        MachineAway(false);
        for (uint32_t queue = 0; queue < kQueues; ++queue) EXPECT_EQ(queues.Send(queue, 7), "a");
    }
}

}  // namespace
