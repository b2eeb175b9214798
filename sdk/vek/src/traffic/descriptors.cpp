// Moving descriptors between DMA memory and the process.
#include "traffic/descriptors.h"

#include <cstring>

#include "traffic/dma_copy.h"
#include "vek/os.h"

namespace {

constexpr uint32_t kLastShortType = 3;
constexpr uint32_t kShortBytes = 16;
constexpr uint32_t kLongBytes = 32;

// What the trace calls the low and the high dword of each 64 bits.
struct QUADWORD_NAMES {
    const char* Low;
    const char* High;
};

constexpr QUADWORD_NAMES kShortNames[] = {{"LowPart", "LowPart"}, {"HighPart", "HighPart"}};
constexpr QUADWORD_NAMES kLongNames[] = {
    {"PartOne", "LowPart"},
    {"PartTwo", "HighPart"},
    {"PartThree", "PartThree"},
    {"PartFour", "PartFour"},
};

uint32_t DescriptorBytes(uint32_t type) { return type > kLastShortType ? kLongBytes : kShortBytes; }

// A lost request copies nothing, and a frame in flight would pass for a slot that was never used.
void* ReadByRequest(const void* descriptor, void* local, uint32_t bytes) {
    uint8_t before[kLongBytes];
    memcpy(before, local, bytes);
    VekKernelToUserMemcpy(local, descriptor, bytes);
    if (memcmp(before, local, bytes) == 0) VekKernelToUserMemcpy(local, descriptor, bytes);
    return local;
}

}  // namespace

void* _VekReadDescriptor(void* descriptor, void* local, uint32_t type, uint8_t direct) {
    if (!VekIsMapToUserEnabled()) return ReadByRequest(descriptor, local, DescriptorBytes(type));
    if (direct == 1) return descriptor;
    return VekKernelToUserMemcpy(local, descriptor, DescriptorBytes(type));
}

void _VekWriteDescriptor(void* descriptor, const void* local, uint32_t type, uint8_t direct) {
    if (direct == 1 && VekIsMapToUserEnabled()) return;
    // Where a lost copy leaves the old one, the controller would work with that.
    (void)_VekCopyToDma(descriptor, local, DescriptorBytes(type));
}

void* _VekGetDescriptorAddress(void* descriptor, uint32_t type) { return descriptor; }

void _VekDumpDescriptor(const void* local, uint32_t type) {
    if (!VekIsTraceEnabled(VEK_TRACE_DESCRIPTORS)) return;
    const uint32_t bytes = DescriptorBytes(type);
    const QUADWORD_NAMES* names = bytes == kLongBytes ? kLongNames : kShortNames;
    uint32_t dwords[kLongBytes / sizeof(uint64_t)][2];
    memcpy(dwords, local, bytes);
    for (uint32_t i = 0; i < bytes / sizeof(uint64_t); ++i) {
        VekDebugPrint(VEK_TRACE_DESCRIPTORS, " %s.LowDword:\t%08X %s.HighDword:\t%08X\n",
                      names[i].Low, dwords[i][0], names[i].High, dwords[i][1]);
    }
}
