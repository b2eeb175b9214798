#include "traffic/dma_copy.h"

#include <algorithm>
#include <cstring>

#include "vek/os.h"

namespace {

constexpr uint32_t kComparedBytes = 512;  // at a time

bool Equals(const void* dma, const void* host, uint32_t size) {
    for (uint32_t done = 0; done < size; done += kComparedBytes) {
        const uint8_t* expected = static_cast<const uint8_t*>(host) + done;
        const uint32_t length = std::min(size - done, kComparedBytes);
        uint8_t found[kComparedBytes] = {static_cast<uint8_t>(~*expected)};  // if this copy is lost
        VekKernelToUserMemcpy(found, static_cast<const uint8_t*>(dma) + done, length);
        if (std::memcmp(found, expected, length) != 0) return false;
    }
    return true;
}

template <typename Copy>
bool CopyChecked(const void* dma, const void* host, uint32_t size, Copy copy) {
    if (host == nullptr) return true;
    copy();
    if (VekIsMapToUserEnabled() || Equals(dma, host, size)) return true;
    copy();
    return Equals(dma, host, size);
}

}  // namespace

bool _VekCopyToDma(void* dma, const void* host, uint32_t size) {
    return CopyChecked(dma, host, size, [&] { VekUserToKernelMemcpy(dma, host, size); });
}

bool _VekCopyFromDma(void* host, const void* dma, uint32_t size) {
    return CopyChecked(dma, host, size, [&] { VekKernelToUserMemcpy(host, dma, size); });
}

void _VekClearDma(void* dma, uint32_t size) {
    VekKernelMemset(dma, 0, size);
    if (!VekIsMapToUserEnabled()) VekKernelMemset(dma, 0, size);
}
