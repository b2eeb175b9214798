// The NVM as it leaves the factory, and the three rules for its checksum.
#include <algorithm>

#include "machine/models/lorvex/controller.h"

namespace lorvex_model {
namespace {

constexpr uint32_t FIRST_PORT_POINTER = 0x09;
constexpr uint32_t FIRMWARE_POINTER = 0x0F;
constexpr uint32_t BOARD_NUMBER = 0x15;
constexpr uint32_t SCRIPT_LIST_POINTER = 0x2B;
constexpr uint32_t CHECKSUM = 0x3F;
constexpr uint32_t HEADER_WORDS = 0x50;
constexpr uint16_t ABSENT = 0xFFFF;
constexpr uint16_t SUM = 0xBABA;

struct WORD {
    uint32_t At;
    uint16_t Value;
};

// The header's other words are 0, or point to the sections below.
// clang-format off
constexpr WORD kHeader[] = {
    {0x00, 0x0040},
    {0x04, ABSENT},
    {0x05, ABSENT},
    {BOARD_NUMBER, 0xFAFA},  // it is a text
    {0x17, ABSENT},          // option ROM
    {0x18, 0x1020},          // versions
    {0x19, 0x0003},
    {0x20, ABSENT},
    {0x26, ABSENT},          // sensors
    {0x27, ABSENT},          // storage addresses
    {0x28, ABSENT},
    {0x29, 0x2010},          // versions
    {0x2A, 0x0004},
    {0x2C, 0x0001},          // capabilities: any module
    {0x2D, 0x0123},          // versions
    {0x2E, 0x8000},
    {0x37, ABSENT},          // further addresses
};
// clang-format on

struct IMAGE {
    std::span<uint16_t> Words;
    uint32_t Free = HEADER_WORDS;

    // Answers where the words stand; a small part goes without what does not fit.
    uint16_t Add(const std::vector<uint16_t>& words) {
        if (Free + words.size() >= Words.size()) return ABSENT;
        std::ranges::copy(words, Words.begin() + Free);
        Free += words.size();
        return Free - words.size();
    }

    // The same behind a length word that does not count itself.
    uint16_t AddSection(std::vector<uint16_t> words) {
        words.insert(words.begin(), words.size());
        return Add(words);
    }
};

std::vector<uint16_t> Filler(uint32_t pointer, uint32_t count) {
    std::vector<uint16_t> words(count);
    for (uint32_t i = 0; i < count; i++) words[i] = pointer << 12 | (i + 1);
    return words;
}

// From type 6 on these sections have no length word; 0 for the others.
uint32_t FixedLength(uint32_t pointer) {
    return pointer == 6 ? 36 : pointer == 7 || pointer == 8 ? 8 : 0;
}

}  // namespace

void FillNvmAtFactory(const FUNCTION& function, std::span<uint16_t> words) {
    std::ranges::fill(words, ABSENT);
    std::ranges::fill(words.first(HEADER_WORDS), 0);
    for (const WORD& word : kHeader) words[word.At] = word.Value;

    IMAGE image = {words};
    const MACHINE_PLACE& place = function.Device->Place;
    for (uint32_t port = 0; port < 2; port++) {  // 02:54:56:bus:device:port
        words[FIRST_PORT_POINTER + port] =
            image.AddSection({0x5402, static_cast<uint16_t>(0x56 | place.Bus << 8),
                              static_cast<uint16_t>(place.Device | port << 8), 0, 0});
    }
    words[BOARD_NUMBER + 1] = image.Add({6, 0x5431, 0x3233, 0x3435, 0x2D30, 0x3036});  // T12345-006
    const uint16_t patch = image.AddSection({0, 0, 0, 0, 0, 0, 0x0010});  // its version is last
    words[FIRMWARE_POINTER] = image.AddSection({0, 0, 0, patch});
    for (uint32_t pointer : {2, 3, 6, 7, 8, 11, 12, 13, 14}) {
        const uint32_t length = FixedLength(pointer) != 0 ? FixedLength(pointer) - 1 : 3;
        words[pointer] = image.AddSection(Filler(pointer, length));
    }
    if (TypeOf(function) == 1) {  // its nl PHY needs a script for each of the three module types
        const uint16_t script = image.Add({0, 0xF000, 0x1001, 0xC300, 0x0001, 0xFFFF});
        words[SCRIPT_LIST_POINTER] = image.Add({0, 0, script, 1, script, 2, script, ABSENT});
    }
    words[CHECKSUM] = ChecksumOf(TypeOf(function), words);
}

uint16_t ChecksumOf(uint32_t type, std::span<const uint16_t> words) {
    uint16_t rest = SUM + words[CHECKSUM];
    const auto take = [&](uint32_t first, uint32_t count) {
        for (uint32_t i = first; i < first + count; i++) rest -= words[i % words.size()];
    };
    take(0, type >= 6 ? 0x42 : 0x40);
    for (uint32_t pointer = type >= 6 ? 2 : 3; pointer <= 14; pointer++) {
        const uint32_t at = words[pointer];
        if (type >= 4 && (pointer == 4 || pointer == 5)) continue;
        if (at == 0 || at == ABSENT || at >= words.size()) continue;
        if (type >= 6 && FixedLength(pointer) != 0) {
            take(at, FixedLength(pointer));
        } else if (words[at] != ABSENT && at + words[at] < words.size()) {
            take(at + 1, words[at]);
        }
    }
    return rest;
}

}  // namespace lorvex_model
