/*
 * Checks ownership, wrapping and the bounds of fetch, write-back and advance on a four-descriptor
 * ring.
 */
#include "machine/parts/descriptor_ring.h"

#include <gtest/gtest.h>

#include <numeric>

#include "machine/model.h"

namespace {

TEST(DescriptorRing, WrapsAndTouchesOnlyWhatTheDeviceOwns) {
    MachineStart("adapter 0:1:0.0 plain");
    MACHINE_RING ring = {.Device = MachineDevice("0:1:0.0"), .Count = 4, .Head = 3, .Tail = 1};
    MachineWriteConfig(ring.Device, 4, 2, 0x6);  // memory and bus mastering
    auto* memory = static_cast<uint64_t*>(MachineAllocateDma(64, 16, &ring.Base));
    // Descriptor n starts at word 2n, so descriptor 0 holds 100 and 101, and descriptor 3 holds
    // 106 and 107.
    std::iota(memory, memory + 8, 100);

    uint64_t words[2] = {};
    EXPECT_EQ(MachineRingOwned(ring), 2u);
    EXPECT_FALSE(MachineRingFetch(ring, 2, words));
    ASSERT_TRUE(MachineRingFetch(ring, 1, words));
    EXPECT_EQ(words[1], 101u);

    // Skipping 8 bytes and writing 16 makes 24, beyond the 16-byte descriptor.
    EXPECT_FALSE(MachineRingWriteBack(ring, 0, words, 1));
    EXPECT_TRUE(MachineRingWriteBack(ring, 0, {words, 1}, 1));
    EXPECT_EQ(memory[6], 106u);
    EXPECT_EQ(memory[7], 100u);

    // Three is cut to the two owned: (3 + 2) % 4 = 1.
    MachineRingAdvance(&ring, 3);
    EXPECT_EQ(ring.Head, 1u);
    ring.Tail = 4;
    EXPECT_EQ(MachineRingOwned(ring), 0u);
    MachineFreeDma(memory);
}

}  // namespace
