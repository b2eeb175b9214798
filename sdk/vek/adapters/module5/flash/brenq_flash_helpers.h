// Small things that the code for flash modules and whole images shares.
#pragma once
#include <cstdarg>
#include <cstdint>
#include <cstring>

#include "vek/os.h"
#include "vek/status.h"

// Hands the status on, and traces the message if it is a failure.
__attribute__((format(printf, 2, 3))) inline VEK_STATUS TraceFlashFailure(VEK_STATUS status,
                                                                          const char* format, ...) {
    if (status == VEK_SUCCESS || !VekIsTraceEnabled(VEK_TRACE_FLASH)) return status;
    char message[256];
    va_list arguments;
    va_start(arguments, format);
    FormatTextList(message, sizeof message, format, arguments);
    va_end(arguments);
    VekDebugPrint(VEK_TRACE_FLASH, "%s", message);
    return status;
}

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
