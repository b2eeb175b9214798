// The checks that every family relies on must be able to fail.
#include <gtest/gtest-spi.h>
#include <gtest/gtest.h>

#include <set>

#include "testing/bare_adapter_fixture.h"
#include "testing/traffic_fixture.h"
#include "vek/link.h"
#include "vek/pci_express.h"

namespace {

constexpr char kTwoAdapters[] = "adapter 0:3:0.0 brenq\nadapter 0:5:0.0 brenq\n";

// The message of the one failure that `action` must cause.
template <typename Action>
std::string FailureOf(Action action) {
    testing::TestPartResultArray results;
    {
        // With this constructor the reporter catches what the current thread reports. The inner
        // block ends the catching before the results are read, so later checks count for the real
        // test again.
        const testing::ScopedFakeTestPartResultReporter reporter(&results);
        action();
    }
    return results.size() == 1 ? results.GetTestPartResult(0).message() : "";
}

TEST(AdapterBench, NamesWhatIsLeftBehind) {
    void* block = nullptr;
    // The bench lives inside the action, so its destructor makes its complaint while the reporter
    // still catches it.
    const std::string failure = FailureOf([&] {
        ADAPTER_BENCH bench(kTwoAdapters);
        bench.OpenAnother("0:5:0.0", 0);
        // Allocated after the bench took its counts, so it is the one surplus block. The adapter
        // from OpenAnother must not show up in the message, as the destructor releases it before
        // it counts.
        block = VekAllocate<uint32_t>();
    });
    VekFreeMemory(block);
    EXPECT_TRUE(failure.ends_with("Left behind:\n1 blocks\n")) << failure;
}

TEST(BareAdapter, EachHandleReachesItsOwnFunction) {
    // The second pass appends the registry line that sends register accesses through the kernel
    // driver. Both ways must give the same results.
    for (const std::string mode : {"", kDriverMode}) {
        SCOPED_TRACE(mode);
        BARE_ADAPTER bare(
            "adapter 0:3:0.0 plain size=0x1000 ports=32 device=0x11\n"
            "adapter 0:3:0.1 plain size=0x2000 device=0x22 revision=3\n" +
            mode);
        VEK_ADAPTER_HANDLE second = bare.Attach("0:3:0.1");
        // Both functions get a different value at the same offset, so a slot that mixed up the
        // handles would show. 0xFFC is also the last dword of the first function: 0xFFC + 4 =
        // 0x1000.
        EXPECT_EQ(VekWriteMacRegister32(bare.Handle, 0xFFC, 0x1122'3344), VEK_SUCCESS);
        EXPECT_EQ(VekWriteMacRegister32(second, 0xFFC, 0x5566'7788), VEK_SUCCESS);
        // Registers are little-endian, so the byte at 0xFFF is the top one of the dword at 0xFFC:
        // 0x11223344 becomes 0xAA223344.
        EXPECT_EQ(VekWriteMacRegister8(bare.Handle, 0xFFF, 0xAA), VEK_SUCCESS);
        uint32_t value = 0;
        EXPECT_EQ(VekReadMacRegister32(bare.Handle, 0xFFC, &value), VEK_SUCCESS);
        EXPECT_EQ(value, 0xAA22'3344u);
        EXPECT_EQ(VekReadMappedRegister32(static_cast<char*>(bare.Map(bare.Device, 0)) + 0xFFC),
                  value);
        // 0x1000 lies within the second function's 0x2000 bytes but is the first offset behind the
        // end of the first function, where the same read has to fail the test.
        EXPECT_EQ(VekReadMacRegister32(second, 0x1000, &value), VEK_SUCCESS);
        EXPECT_NE(FailureOf([&] { (void)VekReadMacRegister32(bare.Handle, 0x1000, &value); }), "");

        EXPECT_EQ(VekReadPciExpressConfig32(second->Location, 0, &value), VEK_SUCCESS);
        // The first configuration dword has the vendor ID in its low half and the device ID in its
        // high half.
        EXPECT_EQ(value >> 16, 0x22u);
        EXPECT_EQ(std::pair(second->Ids.DeviceId, second->Ids.RevisionId),
                  (std::pair<uint16_t, uint8_t>(0x22, 3)));
        // Only the first function was given ports.
        EXPECT_NE(bare.Handle->IoBase, 0u);
        EXPECT_EQ(second->IoBase, 0u);
    }
}

TEST(FramesThatTravel, HaveEverySize) {
    ADAPTER_BENCH bench(kTwoAdapters, kTrafficFlags);
    ASSERT_EQ(bench.Open(), VEK_SUCCESS);
    StartTrafficInLoopback(bench.Handle, VEK_LOOPBACK_MAC);
    std::set<size_t> sizes;
    const auto send = [&](std::span<const TEST_FRAME> burst) {
        for (const TEST_FRAME& frame : burst) {
            sizes.insert(frame.size());
            EXPECT_EQ(SendTestFrame(bench.Handle, frame), VEK_SUCCESS);
        }
        return VEK_SUCCESS;
    };
    ExpectFramesTravel(bench.Handle, bench.Handle,
                       {.Frames = 3100, .Smallest = 64, .Largest = 2000, .Send = send});
    // The set holds each size once, and the distance counts those up to 1600. From 64 to 1600
    // there are 1537 sizes, so one that was never sent makes the count too small.
    EXPECT_EQ(std::distance(sizes.begin(), sizes.upper_bound(1600)), 1600 - 63);
    EXPECT_EQ(*sizes.rbegin(), 2000u);
}

TEST(FramesThatTravel, ALostAChangedAndASurplusFrameFailTheTest) {
    // Three frames are expected. The last one is dropped, sent with its lowest bit flipped, or
    // sent twice.
    const struct {
        uint32_t copies;  // of the last frame
        uint8_t flipped_bits;
        const char* message;
    } cases[] = {
        {0, 0, "frame 2"},
        {1, 1, "frame 2"},
        {2, 0, "one too many before frame 3"},
    };
    for (const auto& c : cases) {
        ADAPTER_BENCH bench(kTwoAdapters, kTrafficFlags);
        ASSERT_EQ(bench.Open(), VEK_SUCCESS);
        VEK_ADAPTER_HANDLE peer = StartTrafficWithPeer(bench, "0:5:0.0");
        const auto send = [&](std::span<const TEST_FRAME> burst) {
            std::vector<TEST_FRAME> frames(burst.begin(), burst.end());
            frames.back().back() ^= c.flipped_bits;
            // For a burst of three, 0 copies shorten it to two frames, 1 leaves it alone and 2
            // append a duplicate of the last frame.
            frames.resize(2 + c.copies, TEST_FRAME(frames.back()));
            for (const TEST_FRAME& frame : frames) (void)SendTestFrame(bench.Handle, frame);
            return VEK_SUCCESS;
        };
        const std::string failure = FailureOf([&] {
            ExpectFramesTravel(bench.Handle, peer, {.Frames = 3, .LatencyUs = 100, .Send = send});
        });
        EXPECT_TRUE(failure.ends_with(c.message)) << failure;
    }
}

}  // namespace
