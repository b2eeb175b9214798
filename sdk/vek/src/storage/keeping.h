// What a write to an adapter's memory keeps: the neighbours of a flash region, the old words of a
// shadow RAM after a failure, and the adapter's own values in an image.
// Nothing here takes ownership of a flash: the caller holds it over the whole work.
#pragma once
#include <algorithm>
#include <cstdint>
#include <cstring>

#include "storage/image_helpers.h"
#include "vek/operations.h"
#include "vek/status.h"

// A value of `count` words counts as none when it is erased, or half erased by an update that
// failed: words of all ones beside words that are the image's already. An image then keeps its own.
inline bool IsOwnValue(const uint16_t* of_adapter, const uint16_t* of_image, uint32_t count) {
    for (uint32_t i = 0; i < count; ++i) {
        if (of_adapter[i] != 0xFFFF && of_adapter[i] != of_image[i]) return true;
    }
    return false;
}

// Completes a region to whole sectors, for an erase that knows nothing smaller. `read(offset,
// length, bytes)` gets the sectors in which the region starts or ends; when it fails, nothing has
// changed. `write(offset, length, bytes)` then erases and programs whole sectors; when that fails,
// once more, since by then the neighbours may exist in `bytes` only.
template <typename Read, typename Write>
VEK_STATUS WriteWholeSectors(uint32_t sector_size, uint32_t offset, uint32_t length,
                             const uint8_t* data, Read read, Write write) {
    const uint32_t before = offset % sector_size;
    const uint32_t sectors = (uint64_t{before} + length + sector_size - 1) / sector_size;
    const uint32_t whole = sectors * sector_size;
    if (whole == length) return write(offset, length, data);
    const uint32_t start = offset - before;
    const uint32_t last = whole - sector_size;
    const auto complete = [&](uint8_t* bytes) {
        VEK_STATUS status = VEK_SUCCESS;
        if (before != 0) status = read(start, sector_size, bytes);
        const bool last_is_read = before != 0 && last == 0;
        if (status == VEK_SUCCESS && before + length != whole && !last_is_read) {
            status = read(start + last, sector_size, bytes + last);
        }
        std::memcpy(bytes + before, data, length);
        return status;
    };
    return WithScratch<uint8_t>(whole, [&](uint8_t* bytes) {
        VEK_STATUS status = complete(bytes);
        if (status != VEK_SUCCESS) return status;
        // A lost access reads something else in place of an error, which must not be written back.
        status = WithScratch<uint8_t>(whole, [&](uint8_t* again) {
            const VEK_STATUS second = complete(again);
            if (second != VEK_SUCCESS) return second;
            return std::memcmp(bytes, again, whole) == 0 ? VEK_SUCCESS : VEK_FLASH_READ_FAILED;
        });
        if (status != VEK_SUCCESS) return status;
        status = write(start, whole, bytes);
        return status == VEK_SUCCESS ? status : write(start, whole, bytes);
    });
}

// For work that had to wait for the NVM lock half-way: whether the first `count` words are as it
// has written them, or as they were before, which those stay that are read-only or still to come.
inline bool HoldsShadowRamWords(VEK_ADAPTER_HANDLE handle, const uint16_t* words,
                                const uint16_t* old, uint32_t count) {
    const auto compare = [&](uint16_t* found) {
        const VEK_STATUS status = VekReadEepromBuffer16(handle, 0, count, found);
        for (uint32_t i = 0; status == VEK_SUCCESS && i < count; ++i) {
            if (found[i] != words[i] && found[i] != old[i]) return VEK_FLASH_WRITE_FAILED;
        }
        return status;
    };
    return WithScratch<uint16_t>(count, compare) == VEK_SUCCESS;
}

// The same for a module that was erased and then written up to `offset`, where a sector that is
// still erased must follow. `read(offset, length, bytes)` reads where the data went.
template <typename Read>
bool HoldsWrittenSectors(const uint8_t* data, uint32_t offset, Read read) {
    constexpr uint32_t kSectorSize = 4096;
    uint8_t found[kSectorSize];
    for (uint32_t start = 0; start < offset; start += kSectorSize) {
        if (!read(start, kSectorSize, found)) return false;
        if (std::memcmp(found, data + start, kSectorSize) != 0) return false;
    }
    return read(offset, kSectorSize, found) && std::ranges::count(found, 0xFF) == kSectorSize;
}

// Writes the first `count` words of a shadow RAM with `write(words, current)`, where `current` is
// what the adapter holds as far as we know. After a failure the old words are written in the same
// way, so that no pointer of the image stays without what it leads to. `seal` makes the words
// valid; it is left out when the old ones could not be put back either.
template <typename Write, typename Seal>
VEK_STATUS WriteShadowRamWords(VEK_ADAPTER_HANDLE handle, const uint16_t* image, uint32_t count,
                               Write write, Seal seal) {
    if (count == 0) return seal();
    return WithScratch<uint16_t>(count, [&](uint16_t* old) {
        VEK_STATUS status = VekReadEepromBuffer16(handle, 0, count, old);
        if (status != VEK_SUCCESS) return status;
        status = write(image, old);
        if (status != VEK_SUCCESS && write(old, image) != VEK_SUCCESS) return status;
        return VekFirstFailure(status, seal());
    });
}
