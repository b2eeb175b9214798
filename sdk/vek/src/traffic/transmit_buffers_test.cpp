#include "traffic/transmit_buffers.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>
#include <vector>

#include "testing/empty_adapter_fixture.h"

namespace {

struct POOL_ADAPTER : EMPTY_ADAPTER {
    POOL_ADAPTER() {
        Table.ReleaseAdapter = _VekFreeTransmitBuffers;
        EXPECT_EQ(_VekAllocateTransmitBuffers(Handle, 4, 64, 16), VEK_SUCCESS);
    }
};

TEST(TransmitBuffers, APartialPoolStaysFromEightBuffersOn) {
    const struct {
        uint32_t failing_allocation;  // the first is the array's
        VEK_STATUS status;
        uint32_t count;
    } cases[] = {
        {1, VEK_ALLOCATION_FAILED, 0},
        {9, VEK_ALLOCATION_FAILED, 0},
        {10, VEK_ALLOCATED_LESS_THAN_REQUESTED, 8},
        {0, VEK_SUCCESS, 16},
    };
    for (const auto& c : cases) {
        POOL_ADAPTER adapter;  // its smaller pool is replaced
        MachineFail(MACHINE_ALLOCATION, c.failing_allocation);
        EXPECT_EQ(_VekAllocateTransmitBuffers(adapter.Handle, 16, 64, 16), c.status);
        EXPECT_EQ(_VekCountFreeTransmitBuffers(adapter.Handle), c.count);
        EXPECT_EQ(VekGetTransmitBufferEntry(adapter.Handle, c.count), nullptr);
        EXPECT_EQ(_VekResetTransmitBuffers(adapter.Handle),
                  c.count != 0 ? VEK_SUCCESS : VEK_ADAPTER_START_REQUIRED);
    }
}

TEST(TransmitBuffers, ABufferIsFreeWhenItsOwnerHasGivenEveryUseBack) {
    POOL_ADAPTER adapter;
    VEK_ADAPTER_HANDLE handle = adapter.Handle;
    for (uint32_t i = 0; i < 4; ++i) EXPECT_EQ(_VekGetFreeTransmitBuffer(handle, 0), i);
    EXPECT_EQ(_VekGetFreeTransmitBuffer(handle, 0), VEK_NO_TRANSMIT_BUFFER);

    uint32_t index = 3;
    EXPECT_EQ(_VekAddTransmitBufferReference(handle, 4, 0), VEK_INVALID_PARAMETER);
    EXPECT_EQ(_VekAddTransmitBufferReference(handle, index, 1), VEK_INVALID_PARAMETER);
    EXPECT_EQ(_VekReleaseTransmitBuffer(handle, &index, 1), VEK_INVALID_PARAMETER);
    EXPECT_EQ(_VekAddTransmitBufferReference(handle, index, 0), VEK_SUCCESS);
    for (const uint32_t free_after : {0, 1}) {
        index = 3;
        EXPECT_EQ(_VekReleaseTransmitBuffer(handle, &index, 0), VEK_SUCCESS);
        EXPECT_EQ(index, VEK_NO_TRANSMIT_BUFFER);
        EXPECT_EQ(_VekCountFreeTransmitBuffers(handle), free_after);
    }

    adapter.Table.GetTransmitDescriptorCountOnQueue = [](VEK_ADAPTER_HANDLE, uint32_t queue,
                                                         uint32_t* count) {
        *count = queue;
        return VEK_SUCCESS;
    };
    for (const uint32_t descriptors : {0, 5}) {
        uint32_t count = 9;
        EXPECT_EQ(_VekGetTransmitResourceCountOnQueue(handle, descriptors, &count), VEK_SUCCESS);
        EXPECT_EQ(count, std::min(descriptors, 1u));
    }

    // The start of the search moves on by one, not to behind the find.
    EXPECT_EQ(_VekGetFreeTransmitBuffer(handle, 7), 3u);
    EXPECT_EQ(VekGetTransmitBufferPool(handle)->Next, 1u);
}

TEST(TransmitBuffersThreads, NoBufferHasTwoOwners) {
    POOL_ADAPTER adapter;
    std::atomic<uint32_t> clashes = 0;
    std::vector<std::thread> threads;
    for (uint32_t owner = 0; owner < 4; ++owner) {
        threads.emplace_back([&, owner] {
            for (int round = 0; round < 2000; ++round) {
                uint32_t index = _VekGetFreeTransmitBuffer(adapter.Handle, owner);
                if (_VekCountFreeTransmitBuffers(adapter.Handle) > 3) ++clashes;
                if (_VekReleaseTransmitBuffer(adapter.Handle, &index, owner) != VEK_SUCCESS)
                    ++clashes;
            }
        });
    }
    MachineAway(true);
    for (std::thread& thread : threads) thread.join();
    MachineAway(false);
    EXPECT_EQ(clashes, 0u);
}

}  // namespace
