/*
 * Checks the offloads on the model device, partly through looped-back traffic and partly through
 * its registers and the log of accesses. The RSS tests send packets with known hashes and expect
 * each on the queue that its hash selects. The others follow which commands and register bits a
 * change of the mask, a new header layout, FCoE filtering or a wake-up filter leads to.
 */
#include "module5/traffic/brenq_offloads.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <thread>

#include "adapter.h"
#include "module5/brenq_adapter.h"
#include "module5/traffic/brenq_traffic_fixture.h"
#include "testing/log_fixture.h"

namespace {

// From 66.9.149.187:2794 to 161.142.100.80:1766, the first sample of the published hash.
TEST_FRAME SampleSegment(uint8_t protocol) {
    // Starts at the frame's type field. The length of 50 is the frame's 64 bytes without the 14 of
    // the Ethernet header, and the last four bytes are the ports: 0x0AEA is 2794, 0x06E6 is 1766.
    const uint8_t headers[] = {
        0x08, 0x00, 0x45, 0,   0,   50,  0,   0,   0,  0,    64,   protocol, 0,
        0,    66,   9,    149, 187, 161, 142, 100, 80, 0x0A, 0xEA, 0x06,     0xE6,
    };
    TEST_FRAME frame = TestFrame(64);
    std::ranges::copy(headers, frame.begin() + 12);
    // The TCP header starts at 34, after 14 and 20 bytes; its byte 12 gives a header length of
    // five words, or 20 bytes.
    frame[46] = 0x50;
    return frame;
}

TEST(BrenqRss, APacketReachesTheQueueOfItsHash) {
    // For TCP, protocol 6, the ports are part of the hash; for 253 only the addresses are. The
    // remainders by 8 are 0 and 2, so the two packets belong on different queues.
    const struct {
        uint8_t protocol;
        uint32_t hash;
    } packets[] = {{6, 0x51CC'C178}, {253, 0x323E'8FC2}};
    for (const char* settings : {"", "device=0x37CC"}) {
        SCOPED_TRACE(settings);
        BRENQ_LOOPBACK_BENCH bench(settings);
        uint32_t queues = 0;
        uint32_t size = 0;
        ASSERT_EQ(VekGetRssHwSpecs(bench.Handle, &queues, &size), VEK_SUCCESS);
        // Checks two numbers at once: 8 queues and a table of 512 entries.
        EXPECT_EQ(queues * 1000 + size, 8512u);
        ASSERT_EQ(VekSetChecksumOffload(bench.Handle, VEK_CAPABILITY_RX_CHECKSUM), VEK_SUCCESS);
        ASSERT_EQ(VekSetChecksumOffload(bench.Handle, VEK_CAPABILITY_RSS), VEK_SUCCESS);
        EXPECT_EQ(ModelRegister(bench.Device, 0x1C0AC0) >> 16 & 1, 1u);
        EXPECT_EQ(ModelRegister(bench.Device, 0x245980), 0x7A1Eu);
        EXPECT_EQ(VekReadRetaEntry(bench.Handle, 511), 7);
        for (uint32_t queue = 0; queue < queues; ++queue) {
            ASSERT_EQ(VekSetCurrentRxQueue(bench.Handle, queue), VEK_SUCCESS);
        }
        for (const auto& p : packets) {
            ASSERT_EQ(SendTestFrame(bench.Handle, SampleSegment(p.protocol)), VEK_SUCCESS);
            uint32_t flags = 0;
            // The hash is far larger than the table, but 512 is a multiple of 8, so taking its low
            // bits leaves the remainder by 8 unchanged.
            EXPECT_EQ(VekReadRetaEntry(bench.Handle, p.hash), p.hash % 8);
            EXPECT_EQ(ReceiveTestFrame(bench.Handle, p.hash % 8, &flags).size(), 64u);
            EXPECT_EQ(bench.Handle->LastReceiveHash, p.hash);
        }
        ASSERT_EQ(VekSetChecksumOffload(bench.Handle, 0), VEK_SUCCESS);
        ASSERT_EQ(SendTestFrame(bench.Handle, SampleSegment(253)), VEK_SUCCESS);
        // The same packet went to queue 2 while RSS was on.
        EXPECT_EQ(ReceiveTestFrame(bench.Handle, 0).size(), 64u);
    }
}

TEST(BrenqRss, EndsWithAResetOrReleaseAndLeavesThePortReceiving) {
    BRENQ_LOOPBACK_BENCH bench;
    ASSERT_EQ(VekSetChecksumOffload(bench.Handle, VEK_CAPABILITY_RSS), VEK_SUCCESS);
    ASSERT_EQ(VekSetChecksumOffload(bench.Handle, 0), VEK_SUCCESS);
    ASSERT_EQ(SendTestFrame(bench.Handle, SampleSegment(253)), VEK_SUCCESS);
    EXPECT_EQ(ReceiveTestFrame(bench.Handle), SampleSegment(253));
    // The second round shows that RSS can be enabled again after a reset has ended it.
    for (int times = 0; times < 2; ++times) {
        ASSERT_EQ(VekSetChecksumOffload(bench.Handle, VEK_CAPABILITY_RSS), VEK_SUCCESS);
        ASSERT_EQ(VekSetCurrentRxQueue(bench.Handle, 2), VEK_SUCCESS);
        ASSERT_EQ(SendTestFrame(bench.Handle, SampleSegment(253)), VEK_SUCCESS);
        EXPECT_EQ(ReceiveTestFrame(bench.Handle, 2), SampleSegment(253));
        ASSERT_EQ(VekResetAdapter(bench.Handle), VEK_SUCCESS);
        EXPECT_FALSE(VekIsOffloadEnabled(bench.Handle, VEK_CAPABILITY_RSS));
    }
    ASSERT_EQ(VekSetChecksumOffload(bench.Handle, VEK_CAPABILITY_RSS), VEK_SUCCESS);
    // Opened again with RSS still on, so the hashed kinds must be cleared without a call that
    // disables it.
    ASSERT_EQ(bench.Open(kTrafficFlags), VEK_SUCCESS);
    EXPECT_EQ(ModelRegister(bench.Device, 0x245980), 0u);
    // Goes around the mask of offloads, so closing has to end an RSS that was set up directly as
    // well.
    ASSERT_EQ(VekSetupRss(bench.Handle, 1), VEK_SUCCESS);
    bench.Close();
    EXPECT_EQ(ModelRegister(bench.Device, 0x245980), 0u);
}

TEST(BrenqRssThreads, TwoQueuesAreReadAtOnce) {
    BRENQ_LOOPBACK_BENCH bench;
    ASSERT_EQ(VekSetChecksumOffload(bench.Handle, VEK_CAPABILITY_RX_CHECKSUM), VEK_SUCCESS);
    ASSERT_EQ(VekSetChecksumOffload(bench.Handle, VEK_CAPABILITY_RSS), VEK_SUCCESS);
    for (const uint32_t queue : {0, 2})
        ASSERT_EQ(VekSetCurrentRxQueue(bench.Handle, queue), VEK_SUCCESS);
    constexpr uint32_t kFrames = 50;
    // Even frames hash to queue 0 and odd ones to queue 2, which leaves 50 waiting on each before
    // the reading starts.
    for (uint32_t i = 0; i < 2 * kFrames; ++i)
        ASSERT_EQ(SendTestFrame(bench.Handle, SampleSegment(i % 2 == 0 ? 6 : 253)), VEK_SUCCESS);
    const auto receive = [&](uint32_t queue, uint8_t protocol) {
        uint32_t flags = 0;
        for (uint32_t i = 0; i < kFrames; ++i)
            EXPECT_EQ(ReceiveTestFrame(bench.Handle, queue, &flags), SampleSegment(protocol));
    };
    // The thread joins when it goes out of scope, before the lambda and the bench that it uses are
    // destroyed.
    std::jthread other(receive, 2, 253);
    receive(0, 6);
}

TEST(BrenqRss, NoRefusalIsLostAmongTheOtherOffloads) {
    // Each command is refused once. The steps after a refused one may succeed, and the failure has
    // to come through all the same.
    for (const uint16_t opcode : {0x0603, 0x0B02, 0x0B03, 0x0212, 0x0211}) {
        BRENQ_OPEN_BENCH bench("device=0x37CC", kTrafficFlags);
        ASSERT_EQ(VekSetChecksumOffload(bench.Handle, VEK_CAPABILITY_RX_CHECKSUM), VEK_SUCCESS);
        BrenqModelAnswer(bench.Device, opcode, BRENQ_MODEL_BROKEN, 1);
        EXPECT_EQ(VekSetChecksumOffload(bench.Handle, VEK_CAPABILITY_RSS),
                  VEK_ADMINQ_COMMAND_FAILED)
            << opcode;
        // Without the capability, the setup is turned down as not implemented.
        _VekBrenqHw(bench.Handle)->device_capabilities.rss = false;
        EXPECT_EQ(VekSetupRss(bench.Handle, 1), VEK_NOT_IMPLEMENTED);
    }
}

TEST(BrenqOffloads, OnlyTheChangedBitsReachTheMac) {
    const struct {
        uint32_t mask;
        VEK_STATUS status;
        const char* traffic;
        bool crc;
    } steps[] = {
        {0x10, VEK_SUCCESS, "cmd603", false},
        {0x14, VEK_SUCCESS, "cmd603 r1E2000 w1E2000", true},
        {0x04, VEK_SUCCESS, "", true},
        {0x00, VEK_SUCCESS, "", true},
    };
    BRENQ_OPEN_BENCH bench("", kTrafficFlags);
    for (const auto& step : steps) {
        MachineClearLog();
        EXPECT_EQ(VekSetChecksumOffload(bench.Handle, step.mask), step.status);
        EXPECT_EQ(LoggedOrder({0x1E2000, 0x1E3560}), step.traffic);
        EXPECT_EQ(BrenqModelLink(bench.Device).AppendsCrc, step.crc);
    }
    EXPECT_EQ(ModelRegister(bench.Device, 0x1E2000), 0x400u);
    // The same offload now has to set its bit in the other MAC register.
    _VekBrenqInterface(bench.Handle)->Is40GbCapable = false;
    EXPECT_EQ(VekSetChecksumOffload(bench.Handle, VEK_CAPABILITY_TSO), VEK_SUCCESS);
    EXPECT_EQ(ModelRegister(bench.Device, 0x1E3560), 0x8u);
}

TEST(BrenqOffloads, OnlyANewLayoutOfTheHeadersIsAChange) {
    BRENQ_OPEN_BENCH bench("", kTrafficFlags);
    VEK_ADAPTER_CONFIGURATION layout{};
    // These two fields are not part of the header layout, so they are stored without marking a
    // change.
    layout.Packet = 0x12;
    layout.PayloadLength = 100;
    ASSERT_EQ(VekSetAdapterConfiguration(bench.Handle, &layout), VEK_SUCCESS);
    EXPECT_EQ(bench.Handle->Configuration.Changed, 0);
    EXPECT_EQ(bench.Handle->Configuration.PayloadLength, 100);
    // One field of the layout is enough to mark the record as changed.
    layout.TunnelLength = 8;
    ASSERT_EQ(VekSetAdapterConfiguration(bench.Handle, &layout), VEK_SUCCESS);
    EXPECT_EQ(bench.Handle->Configuration.Changed, 1);
}

TEST(BrenqOffloads, FcoeFilteringChangesItsBitsOnly) {
    const struct {
        // The starting values have bits set outside the fields to be changed, or all bits set, so
        // an update that touched too much would show. The last register is the one for seid 576.
        uint32_t offset, before, after;
    } registers[] = {
        {0x1C0AC0, 1, 0x40001}, {0x245980, 1, 0x31},  {0x269BA4, 0xFF, 0xFB},
        {0x245700, 0xFF, 0x11}, {0x206100, 1, 0x801},
    };
    BRENQ_BENCH bench;
    MACHINE_DEVICE* device = MachineDevice("0:3:0.1");
    ASSERT_EQ(OpenFunction(device, kTrafficFlags, &bench.Handle), VEK_SUCCESS);
    for (const auto& r : registers) ModelSetRegister(device, r.offset, r.before);
    EXPECT_EQ(VekEnableRxFcoeFiltering(bench.Handle, 1), VEK_SUCCESS);
    for (const auto& r : registers) EXPECT_EQ(ModelRegister(device, r.offset), r.after);
    EXPECT_EQ(VekEnableRxFcoeFiltering(bench.Handle, 0), VEK_NOT_IMPLEMENTED);
    // Disabling takes only the two hashing bits back out of 0x31.
    EXPECT_EQ(ModelRegister(device, 0x245980), 1u);
}

TEST(BrenqWakeUp, TheStatusTellsOfWhatTheFilterWatches) {
    BRENQ_LOOPBACK_BENCH bench;
    TEST_FRAME magic = TestFrame(200);
    // A magic packet: six bytes of 0xFF, then the adapter's own address 16 times. The copies start
    // at 26 and the last one at 116, well inside the 200 bytes.
    std::fill_n(&magic[20], 6, 0xFF);
    for (int i = 1; i <= 16; ++i) {
        ASSERT_EQ(VekReadAdapterMacAddress(bench.Handle, &magic[20 + 6 * i]), VEK_SUCCESS);
    }
    const auto reasons = [&] {
        // Starts with a foreign bit, to show that the reasons are added to the caller's value
        // instead of replacing it.
        uint32_t found = 0x100;
        EXPECT_EQ(VekGetWakeUpStatus(bench.Handle, &found), VEK_SUCCESS);
        return found;
    };
    // Kinds 1 and 2 each report their own reason, and 0xF00FF reports both. Kind 3 is not the sum
    // of the first two: it reports the same as 1.
    for (const auto& [kind, seen] : {std::pair{1, 1u}, {2, 2u}, {0xF00FF, 3u}, {3, 1u}}) {
        ASSERT_EQ(VekSetWakeUpFilter(bench.Handle, kind), VEK_SUCCESS);
        // Clears what the round before has left, so that each kind is judged on its own events.
        ASSERT_EQ(VekClearWakeUpStatus(bench.Handle), VEK_SUCCESS);
        ASSERT_EQ(SendTestFrame(bench.Handle, TestFrame(200)), VEK_SUCCESS);
        // An ordinary frame gives no reason for any of the kinds; only the magic packet and the
        // cable do.
        EXPECT_EQ(reasons(), 0x100u);
        ASSERT_EQ(SendTestFrame(bench.Handle, magic), VEK_SUCCESS);
        BrenqModelPlugCable(bench.Device, true);
        EXPECT_EQ(reasons(), 0x100 | seen) << kind;
    }
    ModelSetRegister(bench.Device, 0x6B600, 3);  // not valid
    EXPECT_EQ(reasons(), 0x100u);
}

}  // namespace
