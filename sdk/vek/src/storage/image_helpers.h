// Values in an image of a flash or shadow RAM, and scratch memory for work on one.
// Nothing here checks an offset: the caller has compared it with the size of the image.
#pragma once
#include <cstdint>
#include <cstring>

#include "vek/os.h"
#include "vek/status.h"

// The little-endian value at any address of an image.
template <typename T>
T ImageValue(const uint8_t* bytes, uint32_t offset) {
    T value;
    std::memcpy(&value, bytes + offset, sizeof value);
    return value;
}

inline uint16_t ImageWord(const uint8_t* shadow_ram, uint32_t word) {
    return ImageValue<uint16_t>(shadow_ram, word * sizeof(uint16_t));
}

// Runs `work` on `count` zeroed objects, which are gone afterwards.
template <typename T, typename Work>
VEK_STATUS WithScratch(uint32_t count, Work work) {
    T* scratch = VekAllocate<T>(count);
    if (scratch == nullptr) return VEK_ALLOCATION_FAILED;
    const VEK_STATUS status = work(scratch);
    VekFreeMemory(scratch);
    return status;
}

// Runs `work(words, word_count)` on an aligned copy of an image's shadow RAM.
template <typename Work>
VEK_STATUS WithCopyOfWords(const uint8_t* shadow_ram, uint32_t size, Work work) {
    const uint32_t word_count = size / sizeof(uint16_t);
    return WithScratch<uint16_t>(word_count, [&](uint16_t* words) {
        std::memcpy(words, shadow_ram, word_count * sizeof(uint16_t));
        return work(words, word_count);
    });
}
