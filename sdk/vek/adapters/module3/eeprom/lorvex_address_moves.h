// The adapter's own addresses, and their way to where a new image has them.
#pragma once
#include <array>
#include <cstdint>
#include <span>

#include "module3/eeprom/lorvex_eeprom_records.h"

constexpr uint32_t LORVEX_ADDRESS_PLACES = 6;
constexpr uint32_t LORVEX_WORDS_FOR_BOTH_PORTS = 2 * LORVEX_ADDRESS_WORDS;

// The addresses behind a pointer word.
struct LORVEX_ADDRESS_MOVE {
    uint32_t PointerWord;
    uint32_t To;
    uint32_t WordCount;  // 0: the image has no place for them
    uint32_t From;       // 0: nor has the adapter
    bool Done;
};

using LORVEX_ADDRESS_MOVES = std::array<LORVEX_ADDRESS_MOVE, LORVEX_ADDRESS_PLACES>;

// Into the image, but none that the adapter lacks. After a failure the image must not be written.
VEK_STATUS _VekLorvexKeepAddresses(VEK_ADAPTER_HANDLE handle, std::span<uint16_t> image);

// In the adapter. They go to their new places before anything else is written, each followed by its
// pointer: whatever fails then or later, the next update finds them.
VEK_STATUS _VekLorvexMoveAddresses(VEK_ADAPTER_HANDLE handle, std::span<const uint16_t> image,
                                   LORVEX_ADDRESS_MOVES* moves);

// After the adapter's protected blocks have been merged into the image, whose words before were
// `original`: it gets its own addresses back where the adapter has none, and its blocks have
// brought erased words. `original` changes too.
void _VekLorvexRestoreAddresses(VEK_ADAPTER_HANDLE handle, std::span<uint16_t> image,
                                std::span<uint16_t> original);
