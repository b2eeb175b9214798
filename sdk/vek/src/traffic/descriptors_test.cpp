#include "traffic/descriptors.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>

#include "testing/empty_adapter_fixture.h"
#include "testing/trace_fixture.h"

namespace {

TEST(Descriptors, AreCopiedUnlessTheProcessMayWorkInPlace) {
    using DESCRIPTOR = std::array<uint8_t, 32>;
    const struct {
        const char* mode;
        uint32_t type;
        uint8_t direct;
        int copied;
    } cases[] = {{"", 3, 1, 0}, {"", 3, 0, 16}, {"", 4, 0, 32}, {kDriverMode, 0, 1, 16}};
    for (const auto& c : cases) {
        EMPTY_ADAPTER adapter(c.mode);
        void* ring = VekAllocateDeviceDmaMemory(adapter.Handle, 32, 16, nullptr);
        DESCRIPTOR written, read = {}, in_ring;
        written.fill(0xAB);
        _VekWriteDescriptor(ring, written.data(), c.type, c.direct);
        VekKernelToUserMemcpy(in_ring.data(), ring, in_ring.size());
        EXPECT_EQ(std::ranges::count(in_ring, 0xAB), c.copied);
        VekKernelMemset(ring, 0xCD, 32);
        EXPECT_EQ(_VekReadDescriptor(ring, read.data(), c.type, c.direct),
                  c.copied != 0 ? read.data() : ring);
        EXPECT_EQ(std::ranges::count(read, 0xCD), c.copied);
        VekFreeDeviceDmaMemory(adapter.Handle, ring);
    }
}

TEST(Descriptors, AreDumpedInFullAndNoFurther) {
    const COMPUTER computer("");
    const uint32_t short_one[4] = {0, 1, 2, 3}, long_one[8] = {0, 1, 2, 3, 4, 5, 6, 7};
    const TRACE_RECORDER trace(VEK_TRACE_DESCRIPTORS);
    _VekDumpDescriptor(short_one, 3);
    _VekDumpDescriptor(long_one, 4);
    EXPECT_EQ(trace.Count(".LowDword:"), 6u);
    EXPECT_EQ(trace.Count(" HighPart.LowDword:\t00000002 HighPart.HighDword:\t00000003\n"), 1u);
    EXPECT_EQ(trace.Count(" PartTwo.LowDword:\t00000002 HighPart.HighDword:\t00000003\n"), 1u);
    EXPECT_EQ(trace.Count(" PartFour.LowDword:\t00000006 PartFour.HighDword:\t00000007\n"), 1u);
}

}  // namespace
