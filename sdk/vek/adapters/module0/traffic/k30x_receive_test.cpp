/*
 * Drives the receive path through the public Vek calls on modelled adapters. The first test forges
 * finished descriptors in the ring and compares the flags, the copies and the ring entry that
 * result. The others send real frames, looped back or over a wire to a peer, and check lengths,
 * counts, errors and a change of descriptor type.
 */
#include "module0/traffic/k30x_receive.h"

#include <gtest/gtest.h>

#include <utility>

#include "machine/parts/wire.h"
#include "module0/traffic/k30x_traffic_fixture.h"

namespace {

// A security status s comes out as bit s of its field: IPsec status 3 gives 1 << 3 = 8 in bits
// 19:16, and LinkSec status 1 gives 2 in bits 15:12. The same low word 0x8055 is packet type 5 (5
// << 20) on K366 but RSS type 5 (5 << 23) on K330.
TEST(K30xReceive, WriteBacksBecomeFlags) {
    const struct {
        const char* what;
        VEK_MAC_TYPE index;
        uint32_t type;
        VEK_K30X_DESCRIPTOR written;
        uint32_t flags;  // 0x200 before
    } cases[] = {
        {"tag; error 3 is dropped", K30X_K305, 0, {0, 0, 60, 0x0123'090B}, 0x0123'0003},
        {"all other errors", K30X_K305, 0, {0, 0, 60, 0xF703}, 0xFF},
        {"legacy, not the end", K30X_K305, 0, {0, 0, 60, 1}, 0x200},
        {"extended, not the end", K30X_K361, 1, {0, 0, 1, 60}, 0},
        {"advanced, not the end", K30X_K365, 1, {0, 0, 1, 60}, 0x200},
        {"errors", K30X_K365, 1, {0x8055, 0, 0xAC02'0003, 60}, 0xA9},
        {"IPsec status 3", K30X_K366, 1, {0x1000, 0, 0x1802'0003, 60}, 0x8'0011},
        {"LinkSec status 1", K30X_K366, 1, {0, 0, 0x0802'0003, 60}, 0x2001},
        {"LinkSec of a chipset", K30X_QXV10, 1, {0x4100'0000, 0, 3, 60}, 0x4001},
        {"filter 5", K30X_K366, 1, {0x8055, 0, 3, 60}, 0x50'0001},
        {"RSS type 5", K30X_K330, 1, {0x8055, 0, 3, 60}, 0x280'0001},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        K30X_OPEN_BENCH bench(K30xDeviceOf(c.index));
        if (c.type != 0) (void)VekSetRxDescriptorType(bench.Handle, c.type);
        StartTraffic(bench.Handle);
        VEK_K30X_RX_CONTROL& rx = _VekK30xInterface(bench.Handle)->RxQueues[0];
        // Setup leaves next_to_clean at 0, so the next receive looks at this forged descriptor.
        const VEK_K30X_DESCRIPTOR empty = std::exchange(rx.ring[0], c.written);
        uint8_t bytes[100];
        uint32_t length = sizeof bytes;
        // Bit 9 belongs to no flag field, so it survives only where the receive leaves the
        // caller's value alone.
        uint32_t flags = 0x200;
        VEK_K30X_DESCRIPTOR copy = {};
        ASSERT_EQ(VekReceiveDataAndDescriptor(bench.Handle, bytes, &length, &flags, &copy),
                  VEK_SUCCESS);
        EXPECT_EQ(flags, c.flags);
        EXPECT_EQ(length, 60u);
        EXPECT_EQ(memcmp(&copy, &c.written, sizeof copy), 0);
        EXPECT_EQ(memcmp(&rx.shadow[0], &c.written, sizeof copy), 0);
        EXPECT_EQ(memcmp(&rx.ring[0], &empty, sizeof copy), 0);
    }
}

TEST(K30xReceive, NoMoreIsCopiedThanEitherBufferHolds) {
    K30X_LOOP_BENCH bench(K30X_K305);
    for (const auto& [room, copied] : {std::pair{20u, 20u}, {0x1'0000u, 16384u}}) {
        ASSERT_EQ(SendTestFrame(bench.Handle, TestFrame(60)), VEK_SUCCESS);
        // Claims 65535 bytes for a frame of 60. The caller's 20 bytes limit the first pass, the
        // 16384 bytes of a ring buffer the second.
        bench.Rx().ring[bench.Rx().next_to_clean].Word[2] = 0xFFFF;
        TEST_FRAME bytes(room);
        uint32_t length = room;
        EXPECT_EQ(VekReceiveData(bench.Handle, bytes.data(), &length, nullptr), VEK_SUCCESS);
        EXPECT_EQ(length, copied);
    }
}

TEST(K30xReceive, WaitingFramesAreCountedAndCanBeReadInPlace) {
    K30X_LOOP_BENCH bench(K30X_K361, 1);
    EXPECT_EQ(VekReturnReceiveBufferOnQueue(bench.Handle, 0), VEK_RESOURCE_UNAVAILABLE);
    const TEST_FRAME frame = TestFrame(60);
    for (int i = 0; i < 4; ++i) ASSERT_EQ(SendTestFrame(bench.Handle, frame), VEK_SUCCESS);
    EXPECT_EQ(memcmp(VekGetReceiveBufferOnQueue(bench.Handle, VEK_CURRENT_QUEUE), frame.data(), 60),
              0);
    EXPECT_EQ(VekReturnReceiveBufferOnQueue(bench.Handle, VEK_CURRENT_QUEUE), VEK_SUCCESS);
    uint32_t count = 0;
    // After four frames and one return the head is 4 and the tail 0, so method 2 gets 4 - 0 - 1 =
    // 3, as many as the done bits show. It has to come last, because the failure below needs it in
    // force.
    for (const uint32_t method : {0, 2}) {
        ASSERT_EQ(VekSetResourceCalculationMethod(bench.Handle, method, 0), VEK_SUCCESS);
        EXPECT_EQ(VekGetReceiveResourceCount(bench.Handle, &count), VEK_SUCCESS);
        EXPECT_EQ(count, 3u);
    }
    ModelForceBits(bench.Device, 0x2810, ~0u, ~0u);
    EXPECT_EQ(VekGetReceiveResourceCount(bench.Handle, &count), VEK_HARDWARE_FAILURE);
    EXPECT_EQ(count, 0u);
}

TEST(K30xReceive, DamagedFramesAreMarkedOrRefused) {
    K30X_WIRE_BENCH bench(K30X_K475);
    uint32_t flags = 0;
    ASSERT_EQ(SendTestFrame(bench.Handle, K30xIpFrame(6, 100)), VEK_SUCCESS);
    ReceiveTestFrame(bench.Peer, 0, &flags);
    EXPECT_EQ(flags, 0x61u);  // both checksums
    // Flags 0x3 are the end of the packet and the lowest error bit. With storing off no frame
    // arrives and flags stays 0, yet the failure count includes that frame too.
    for (const uint8_t store : {1, 0}) {
        ASSERT_EQ(VekSetStoreBadPacket(bench.Peer, store), VEK_SUCCESS);
        MachineCorruptFrame(bench.Device, 1, 30);
        ASSERT_EQ(SendTestFrame(bench.Handle, TestFrame(60)), VEK_SUCCESS);
        flags = 0;
        ReceiveTestFrame(bench.Peer, 0, &flags);
        EXPECT_EQ(flags, store ? 0x3u : 0);
    }
    EXPECT_EQ(VekGetHwStatFailures(bench.Peer), 2u);
}

TEST(K30xReceive, TheDescriptorTypeMayChangeOnARunningRing) {
    for (const VEK_MAC_TYPE index : {K30X_K363, K30X_K330}) {
        SCOPED_TRACE(index);
        K30X_LOOP_BENCH bench(index, 1);
        EXPECT_EQ(VekSetRxDescriptorType(bench.Handle, 2), VEK_INVALID_PARAMETER);
        // The ring starts with type 1, so the passes change it from 1 to 0 and then back.
        for (const uint32_t type : {0, 1}) {
            const TEST_FRAME waiting[] = {TestFrame(60), TestFrame(61)};
            for (const TEST_FRAME& frame : waiting) (void)SendTestFrame(bench.Handle, frame);
            ASSERT_EQ(VekSetRxDescriptorType(bench.Handle, type), VEK_SUCCESS);
            EXPECT_EQ(VekGetRxDescriptorType(bench.Handle), type);
            for (const TEST_FRAME& frame : waiting) {
                uint32_t flags = 0;
                EXPECT_EQ(ReceiveTestFrame(bench.Handle, 0, &flags), frame);
                EXPECT_EQ(flags, 1u);
            }
            EXPECT_EQ(VekReceiveData(bench.Handle, nullptr, nullptr, nullptr),
                      VEK_RESOURCE_UNAVAILABLE);
            // Seventy frames go right round a ring of the default 64 descriptors, so each one is
            // used again after the change.
            ExpectFramesTravel(bench.Handle, bench.Handle, {.Frames = 70});
        }
    }
}

}  // namespace
