/*
 * Tests the receive path against a modelled controller: which frames arrive, which are dropped,
 * how LLDP frames are skipped, and how a written-back descriptor becomes flags and a length. Most
 * frames are sent from a bench's handle or injected into the model. The translation test instead
 * writes descriptors straight into the ring at next_to_clean and then receives them.
 */
#include "module5/traffic/brenq_receive.h"

#include <gtest/gtest.h>

#include <cstring>

#include "adapter.h"
#include "machine/models/brenq/traffic_model.h"
#include "machine/parts/wire.h"
#include "module5/traffic/brenq_ring_access.h"
#include "module5/traffic/brenq_traffic_fixture.h"
#include "testing/fail_each_step_fixture.h"

namespace {

// Only byte 13 is changed, so the EtherType relies on TestFrame for the 0x88 in byte 12.
TEST_FRAME LldpFrame() {
    TEST_FRAME frame = TestFrame(60);
    frame[13] = 0xCC;
    return frame;
}

uint32_t Waiting(VEK_ADAPTER_HANDLE handle) {
    uint32_t count = 0;
    EXPECT_EQ(VekGetReceiveResourceCount(handle, &count), VEK_SUCCESS);
    return count;
}

TEST(BrenqReceive, ADamagedFrameIsDroppedUnlessBadPacketsAreStored) {
    BRENQ_PAIR_BENCH bench;
    TEST_FRAME frame = TestFrame(200);
    MachineCorruptFrame(bench.Device, 1, 100);
    ASSERT_EQ(SendTestFrame(bench.Handle, frame), VEK_SUCCESS);
    EXPECT_EQ(Waiting(bench.Peer), 0u);

    ASSERT_EQ(VekSetStoreBadPacket(bench.Peer, 1), VEK_SUCCESS);
    // The 2 picks the second of the two frames sent next. The first arrives whole with flags 1,
    // the other with byte 100 inverted and the damaged flag added, 0x100001.
    MachineCorruptFrame(bench.Device, 2, 100);
    ASSERT_EQ(SendTestFrame(bench.Handle, frame), VEK_SUCCESS);
    ASSERT_EQ(SendTestFrame(bench.Handle, frame), VEK_SUCCESS);
    uint32_t flags = 0;
    EXPECT_EQ(ReceiveTestFrame(bench.Peer, 0, &flags), frame);
    EXPECT_EQ(flags, 1u);
    frame[100] ^= 0xFF;
    EXPECT_EQ(ReceiveTestFrame(bench.Peer, 0, &flags), frame);
    EXPECT_EQ(flags, 0x100001u);
}

TEST(BrenqReceive, AFullRingDropsTheNewestFrames) {
    for (const uint32_t type : {0, 1}) {
        BRENQ_OPEN_BENCH bench("", kTrafficFlags);
        StartTraffic(bench.Handle);
        ASSERT_EQ(VekSetRxDescriptorType(bench.Handle, type), VEK_SUCCESS);
        for (uint32_t i = 0; i < 70; ++i) BrenqModelInjectFrame(bench.Device, TestFrame(64, i));
        // One descriptor always stays unused: 63 of 64 remain in the short form, and 31 of 32 in
        // the long form, which takes two slots for each. Seventy frames overfill both.
        const uint32_t room = type == 0 ? 63 : 31;
        ASSERT_EQ(Waiting(bench.Handle), room);
        for (uint32_t i = 0; i < room; ++i)
            ASSERT_EQ(ReceiveTestFrame(bench.Handle), TestFrame(64, i));
        EXPECT_EQ(Waiting(bench.Handle), 0u);
    }
}

TEST(BrenqReceive, SkipsUpToFiveLldpFramesAndKeepsTheCallersRoom) {
    BRENQ_OPEN_BENCH bench("", kTrafficFlags);
    StartTraffic(bench.Handle);
    const TEST_FRAME frame = TestFrame(300);
    // In the first round the frame is the fifth descriptor and still comes within one call. In the
    // second, five LLDP frames use up the call and the frame stays in the ring.
    for (const uint32_t lldp_frames : {4, 5}) {
        for (uint32_t i = 0; i < lldp_frames; ++i) BrenqModelInjectFrame(bench.Device, LldpFrame());
        BrenqModelInjectFrame(bench.Device, frame);
    }
    EXPECT_EQ(ReceiveTestFrame(bench.Handle), frame);
    TEST_FRAME buffer(200);
    uint32_t length = 200;
    EXPECT_EQ(VekReceiveData(bench.Handle, buffer.data(), &length, nullptr),
              VEK_RESOURCE_UNAVAILABLE);
    EXPECT_EQ(length, 200u);

    // What an earlier frame left behind the bytes copied is no EtherType.
    length = 12;
    // Takes the frame left over from the second round, cut to 12 bytes. Were it mistaken for LLDP,
    // the ring would be empty and the call would fail.
    EXPECT_EQ(VekReceiveData(bench.Handle, buffer.data(), &length, nullptr), VEK_SUCCESS);
    EXPECT_EQ(length, 12u);
    BrenqModelInjectFrame(bench.Device, frame);
    // Without a buffer the frame is consumed all the same, so nothing waits afterwards.
    EXPECT_EQ(VekReceiveData(bench.Handle, nullptr, nullptr, nullptr), VEK_SUCCESS);
    EXPECT_EQ(Waiting(bench.Handle), 0u);
}

// The test writes the descriptors, for the model has no cause for most of these.
TEST(BrenqReceive, TranslatesEveryFieldOfADescriptor) {
    constexpr uint64_t kTyped = 0x3003;
    const struct {
        const char* what;
        BRENQ_RX_DESCRIPTOR written;
        uint32_t flags;
        uint32_t length = 0;
    } cases[] = {
        {"errors before the end of a packet", {{0, 0x3F << 19 | 1}, {}}, 0},
        {"errors 1 and 3", {{0, 0x0A << 19 | 3}, {}}, 0x200041},
        {"errors 2 and 4", {{0, 0x14 << 19 | 3}, {}}, 0x400021},
        {"errors 5 to 7", {{0, 0xE0 << 19 | 3}, {}}, 0x1000001},
        {"tag", {{0xA1230000, 7}, {}}, 0xA1230001},
        {"tag that is not marked", {{0xA1230000, 3}, {0x0456ull << 48, 0}}, 1},
        {"second tag", {{0xA1230000, 7}, {0x0456ull << 48 | 1, 0}}, 0x04560001},
        {"type that is not valid", {{0, 23ull << 30 | 0x1003}, {}}, 1},
        {"type 23", {{0, 23ull << 30 | kTyped}, {}}, 0x1000001},
        {"type 26", {{0, 26ull << 30 | kTyped}, {}}, 0x0800001},
        {"type 89", {{0, 89ull << 30 | kTyped}, {}}, 0x2800001},
        {"type 92", {{0, 92ull << 30 | kTyped}, {}}, 0x1800001},
        {"other type", {{0xCAFEF00Dull << 32, 24ull << 30 | kTyped}, {}}, 0x7800001},
        {"length beyond the buffer", {{0, 0x3FFFull << 38 | 3}, {}}, 1, 12288},
    };
    BRENQ_LOOPBACK_BENCH bench;
    ASSERT_EQ(VekSetRxDescriptorType(bench.Handle, 1), VEK_SUCCESS);
    const brenq_queue_ring& ring = *_VekBrenqRxQueue(bench.Handle, 0);
    // Larger than the 16383 bytes that the last case reports, so the 12288 expected there comes
    // from MaxFrameSize and not from the room.
    TEST_FRAME buffer(0x4000);
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        const uint32_t index = ring.receive.next_to_clean;
        _VekBrenqWriteRxDescriptor(ring, index, c.written);
        uint32_t flags = 0xFFFF;
        uint32_t length = buffer.size();
        BRENQ_RX_DESCRIPTOR copy{};
        ASSERT_EQ(VekReceiveDataAndDescriptor(bench.Handle, buffer.data(), &length, &flags, &copy),
                  VEK_SUCCESS);
        EXPECT_EQ(flags, c.flags);
        EXPECT_EQ(length, c.length);
        EXPECT_EQ(std::memcmp(&copy, &c.written, sizeof copy), 0);
        // Rearming has wiped the extension, so the mark of a second tag does not outlive its
        // packet.
        EXPECT_EQ(_VekBrenqReadRxDescriptor(ring, index).Extension.First, 0u);
    }
    // Stored by the case of type 24. The last case has no valid hash state and must leave the word
    // alone.
    EXPECT_EQ(bench.Handle->LastReceiveHash, 0xCAFEF00Du);
}

TEST(BrenqReceive, GivesWholeFramesAfterALostLookAtTheirLimit) {
    BRENQ_LOOPBACK_BENCH bench("", kDriverMode);
    FailEachStep({.Event = MACHINE_REQUEST, .Last = 1}, [&](FAILING_STEP& step) {
        uint32_t size = 0;
        step.Arm();
        EXPECT_EQ(VekGetMaxFrameSize(bench.Handle, &size), VEK_SUCCESS);
        EXPECT_TRUE(step.Disarm());
        // Receiving cuts a frame to the handle's MaxFrameSize, so a failed request that left a
        // limit below 64 there would show as a shortened frame.
        ASSERT_EQ(SendTestFrame(bench.Handle, TestFrame(64)), VEK_SUCCESS);
        EXPECT_EQ(ReceiveTestFrame(bench.Handle), TestFrame(64));
    });
}

}  // namespace
