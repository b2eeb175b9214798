// The NVM and the modules in the flash as they leave the factory, and the three rules for its
// checksum.
#include <algorithm>
#include <bit>

#include "machine/models/lorvex/controller.h"
#include "machine/models/lorvex/flash.h"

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

constexpr BITS EEPROM_SIZE = {11, 8};  // of word 0 in a serial EEPROM: 64 words << this
constexpr BITS FLASH_SIZE = {10, 8};   // of word 0 in a shadow RAM, and of WINDOW_WORD
constexpr uint32_t WINDOW_WORD = 7;    // in the section of word 6

// A V344's modules, by pointer word and size in sectors: PHY, firmware, free area, option ROM.
constexpr std::pair<uint32_t, uint32_t> kModulesOfV344[] = {{4, 64}, {15, 64}, {62, 64}, {5, 128}};
constexpr uint32_t kModuleSectors = 16;  // from the V345 on

// Words of the firmware's module up to the V344, where it lies in the flash.
constexpr uint32_t FIRMWARE_HEADER_WORDS = 11;
constexpr uint32_t FIRMWARE_LENGTH = 4;  // on the V344; before it the pointer to the patch
constexpr uint32_t FIRMWARE_SETTINGS_POINTER = 6;
constexpr uint32_t kSettingsOfV344 = 0x48;  // in the unused end of the header

constexpr BYTES TRAILER_SIZE = {0x18, 4};
constexpr BYTES TRAILER_SECURITY_REVISION = {0x28, 4};
constexpr BYTES TRAILER_DEVICE = {0x284, 2};
constexpr BYTES TRAILER_REVISION = {0x290, 2};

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

// From the V345 on these sections have no length word; 0 for the others.
uint32_t FixedLength(uint32_t pointer) {
    return pointer == 6 ? 36 : pointer == 7 || pointer == 8 ? 8 : 0;
}

uint8_t Crc8(const std::vector<uint16_t>& words) {
    uint8_t crc = 0;
    for (uint32_t bit = 0; bit < 16 * words.size(); bit++) {
        const bool in = words[bit / 16] >> (bit % 16 ^ 7) & 1;
        crc = crc << 1 ^ (in != (crc >> 7) ? 0x07 : 0);
    }
    return crc;
}

// Up to the V344 a module of the firmware begins with its CRC and length.
std::vector<uint16_t> FirmwareSettings() {
    std::vector<uint16_t> words = {3, 0x0201, 0x0403};
    words[0] |= Crc8(words) << 8;
    return words;
}

// From the V345 on it begins with its length and is followed by its CRC.
std::vector<uint16_t> Sealed(std::vector<uint16_t> words) {
    words.insert(words.begin(), words.size() + 1);
    words.push_back(Crc8(words) << 8);
    return words;
}

struct CHECKSUM_RULE {
    uint32_t LastType;
    uint32_t FirstWords;    // from word 0 on
    uint32_t FirstPointer;  // of those to the sections that count
    bool SkipsModules;      // to which pointers 4 and 5 lead
    bool HasFixedLengths;
};

constexpr CHECKSUM_RULE kChecksumRules[] = {
    {V129_VF, 0x40, 3, false, false},
    {V344_VF, 0x40, 3, true, false},
    {V345A_VF, 0x42, 2, true, true},
};

// The modules follow the two banks; one for which the part has no room is absent.
void PlaceModules(const FUNCTION& function, std::span<uint16_t> words) {
    uint32_t next = std::max<uint32_t>(2 * words.size_bytes() / SECTOR_BYTES, 8);
    const auto place = [&](uint32_t pointer_word, uint32_t sectors) {
        const bool fits = (next + sectors) * SECTOR_BYTES <= FlashBytes(function);
        words[pointer_word] = fits ? IN_SECTORS | next : ABSENT;
        next += sectors;
    };
    words[0] |= FLASH_SIZE.With(FlashSizeCode(function));
    if (TypeOf(function) == V344) {
        for (const auto& [pointer_word, sectors] : kModulesOfV344) place(pointer_word, sectors);
        return;
    }
    for (const SIGNED_MODULE& module : kSignedModules) {
        if (module.Code != PHY_CODE || TypeOf(function) == V345) {
            place(module.PointerWord, kModuleSectors);
        }
    }
    place(FREE_AREA_POINTER, kModuleSectors);
    words[FREE_AREA_SECTORS] = kModuleSectors;
}

void AddFirmwareWords(const FUNCTION& function, IMAGE& image, uint16_t patch) {
    if (TypeOf(function) == V344) {
        std::ranges::copy(FirmwareSettings(), image.Words.begin() + kSettingsOfV344);
        return;
    }
    std::vector<uint16_t> module;
    if (TypeOf(function) <= V129) {
        module.resize(FIRMWARE_HEADER_WORDS);
        module[FIRMWARE_LENGTH] = patch;
        module[FIRMWARE_SETTINGS_POINTER] = image.Add(FirmwareSettings());
    } else {  // its third word holds the distance to a sub-module
        module = Sealed({0, 8, 0, 0, 0, 0, 0, 0});
        for (const uint16_t word : Sealed({0x0201, 0x0403})) module.push_back(word);
    }
    image.Words[FIRMWARE_POINTER] = image.Add(module);
}

// Only its first and last sector have content, so that a new part is quickly made. Empty: absent.
std::span<uint8_t> FillModule(std::span<uint8_t> flash, uint16_t pointer, uint32_t sectors) {
    if (pointer == ABSENT) return {};
    const auto module =
        flash.subspan((pointer & ~IN_SECTORS) * SECTOR_BYTES, sectors * SECTOR_BYTES);
    for (uint32_t i = 0; i < SECTOR_BYTES; i++) {
        module[i] = module[module.size() - 1 - i] = (pointer + i) % 251;
    }
    return module;
}

void FillFirmwareOfV344(std::span<uint8_t> module) {
    constexpr uint32_t kLength = 0x20;
    constexpr uint16_t kDateAndRevision[] = {0x0312, 0x1401, 0x0207};
    std::ranges::fill(module.first(2 * FIRMWARE_HEADER_WORDS), 0);
    Put(module.data(), {2 * FIRMWARE_LENGTH, 2}, kLength);
    Put(module.data(), {2 * FIRMWARE_SETTINGS_POINTER, 2}, kSettingsOfV344);
    uint32_t word = FIRMWARE_LENGTH + kLength + 1;
    for (const uint16_t value : kDateAndRevision) Put(module.data(), {2 * word++, 2}, value);
}

}  // namespace

void FillFlashAtFactory(const FUNCTION& function, std::span<const uint16_t> words,
                        std::span<uint8_t> flash) {
    if (TypeOf(function) == V344) {
        for (const auto& [pointer_word, sectors] : kModulesOfV344) {
            const std::span<uint8_t> module = FillModule(flash, words[pointer_word], sectors);
            if (pointer_word == FIRMWARE_POINTER && !module.empty()) FillFirmwareOfV344(module);
        }
        return;
    }
    for (const auto& [code, pointer_word] : kSignedModules) {
        const std::span<uint8_t> module = FillModule(flash, words[pointer_word], kModuleSectors);
        if (module.empty()) continue;
        uint8_t* trailer = module.data() + TrailerAt(code, module.size());
        Put(trailer, TRAILER_CODE, code);
        Put(trailer, TRAILER_SIZE, module.size());
        Put(trailer, TRAILER_SECURITY_REVISION, 2);
        Put(trailer, TRAILER_DEVICE, DeviceIdOf(function));
        Put(trailer, TRAILER_REVISION, 0x0109);
    }
}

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
    for (uint32_t pointer : {2, 3, 6, 7, 8, 11, 12, 13, 14}) {
        const uint32_t length = FixedLength(pointer) != 0 ? FixedLength(pointer) - 1 : 3;
        words[pointer] = image.AddSection(Filler(pointer, length));
    }
    if (TypeOf(function) == V128) {  // its nl PHY needs a script for each of the three module types
        const uint16_t script = image.Add({0, 0xF000, 0x1001, 0xC300, 0x0001, 0xFFFF});
        words[SCRIPT_LIST_POINTER] = image.Add({0, 0, script, 1, script, 2, script, ABSENT});
    }
    AddFirmwareWords(function, image, patch);
    if (words[6] != ABSENT)
        words[words[6] + WINDOW_WORD] |= FLASH_SIZE.With(FlashSizeCode(function));
    if (TypeOf(function) <= V129) {
        words[0] |= EEPROM_SIZE.With(std::countr_zero(words.size() / 64));
    } else {
        PlaceModules(function, words);
    }
    words[CHECKSUM] = ChecksumOf(TypeOf(function), words);
}

uint16_t ChecksumOf(uint32_t type, std::span<const uint16_t> words) {
    uint16_t rest = SUM + words[CHECKSUM];
    const auto take = [&](uint32_t first, uint32_t count) {
        for (uint32_t i = first; i < first + count; i++) rest -= words[i % words.size()];
    };
    const CHECKSUM_RULE& rule = RowOfType(kChecksumRules, type);
    take(0, rule.FirstWords);
    for (uint32_t pointer = rule.FirstPointer; pointer <= 14; pointer++) {
        const uint32_t at = words[pointer];
        if (rule.SkipsModules && (pointer == 4 || pointer == 5)) continue;
        if (at == 0 || at == ABSENT || at >= words.size()) continue;
        if (rule.HasFixedLengths && FixedLength(pointer) != 0) {
            take(at, FixedLength(pointer));
        } else if (words[at] != ABSENT && at + words[at] < words.size()) {
            take(at + 1, words[at]);
        }
    }
    return rest;
}

}  // namespace lorvex_model
