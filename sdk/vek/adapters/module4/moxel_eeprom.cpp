#include "module4/moxel_eeprom.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "module4/moxel_adapter.h"
#include "module4/moxel_registers.h"
#include "registers/confirmed_read.h"
#include "storage/eeprom_generic.h"
#include "storage/keeping.h"

namespace {

constexpr uint32_t EEPROM_COMMAND = 0x20;  // a word's offset and one of these, set while it runs
constexpr BIT_FIELD EEPROM_COMMAND_WRITE = Bits(17, 17);
constexpr BIT_FIELD EEPROM_COMMAND_READ = Bits(16, 16);
constexpr BIT_FIELD EEPROM_COMMAND_ANY = Bits(17, 16);
constexpr uint32_t EEPROM_DATA = 0x24;

constexpr uint16_t EEPROM_WORDS = 1024;
constexpr uint32_t LENGTH_UNIT = 4;  // words

// Word 0 gives the length of what lies between it and section 1.
constexpr BIT_FIELD PREAMBLE_DOUBLED = Bits(7, 7);
constexpr BIT_FIELD PREAMBLE_LENGTH = Bits(6, 0);

// Words of every section.
constexpr uint32_t SECTION_SIZE = 1;
constexpr BIT_FIELD SECTION_SIZE_REPEATS = Bits(15, 8);
constexpr BIT_FIELD SECTION_SIZE_LENGTH = Bits(7, 0);
constexpr uint32_t SECTION_SIGNATURE = 2;
constexpr uint16_t SIGNATURES[MOXEL_EEPROM_SECTIONS] = {0x5746, 0x5753, 0x414D, 0x4F52, 0x464E};

// Words of the settings section.
constexpr uint32_t SETTINGS_MAC_ADDRESS = 5;
constexpr uint32_t SETTINGS_CHECKSUM = 63;  // the sum of the words before it

constexpr uint32_t kCommandPolls = 100'000;
constexpr uint32_t kCommandPauseUs = 10;
constexpr uint32_t kWriteCyclePolls = 20;
constexpr uint32_t kWriteCyclePauseUs = 1'000;

void TraceEntry(const char* function = __builtin_FUNCTION()) {
    VekDebugPrint(VEK_TRACE_EEPROM, "Entering function %s ...\n", function);
}

VEK_MOXEL_EEPROM_MAP& MapOf(VEK_ADAPTER_HANDLE handle) {
    return _VekMoxelInterface(handle)->EepromMap;
}

bool IsSection(uint16_t section) { return section >= 1 && section <= MOXEL_EEPROM_SECTIONS; }

uint16_t FirstSection(uint16_t preamble) {
    const uint32_t length = GetBits(preamble, PREAMBLE_LENGTH)
                            << GetBits(preamble, PREAMBLE_DOUBLED);
    return static_cast<uint16_t>(LENGTH_UNIT * length + 1);
}

uint16_t NextSection(uint16_t start, uint16_t size) {
    return static_cast<uint16_t>(start + LENGTH_UNIT * GetBits(size, SECTION_SIZE_LENGTH) *
                                             (GetBits(size, SECTION_SIZE_REPEATS) + 1));
}

VEK_STATUS FollowSections(VEK_ADAPTER_HANDLE handle, uint16_t* starts) {
    uint16_t preamble = 0;
    VEK_STATUS status = _VekReadConfirmedEepromWord(handle, 0, &preamble);
    if (status != VEK_SUCCESS) return status;
    starts[0] = FirstSection(preamble);

    uint32_t lengths = 0;
    for (uint32_t i = 1; i < MOXEL_EEPROM_SECTIONS; ++i) {
        uint16_t size = 0;
        status = _VekReadConfirmedEepromWord(handle, starts[i - 1] + SECTION_SIZE, &size);
        if (status != VEK_SUCCESS && status != VEK_EEPROM_INDEX_BAD) return status;
        lengths += GetBits(size, SECTION_SIZE_LENGTH);
        starts[i] = i + 1 < MOXEL_EEPROM_SECTIONS
                        ? NextSection(starts[i - 1], size)
                        : static_cast<uint16_t>(starts[i - 1] + LENGTH_UNIT * lengths);
    }
    return VEK_SUCCESS;
}

VEK_STATUS WaitWhileRunning(VEK_ADAPTER_HANDLE handle, BIT_FIELD commands) {
    uint32_t state = 0;
    const auto is_over = [&] {
        return _VekReadConfirmedMacRegister32(handle, EEPROM_COMMAND, &state) == VEK_SUCCESS &&
               (GetBits(state, commands) == 0 || state == UINT32_MAX);
    };
    const bool over = VekPoll(POLL_ORDER::PAUSE_THEN_READ, kCommandPolls, kCommandPauseUs, is_over);
    if (over && state == UINT32_MAX) return VEK_REGISTERS_UNREACHABLE;  // the adapter has gone
    _VekMoxelInterface(handle)->EepromOverdue = !over;
    if (over) return VEK_SUCCESS;
    VekDebugPrint(VEK_TRACE_EEPROM, "Eeprom command is in progress, Read Command: 0x%x\n", state);
    return VEK_TIMEOUT;
}

VEK_STATUS PrepareCommand(VEK_ADAPTER_HANDLE handle, uint32_t word) {
    (void)_VekMoxelReadEepromMap(handle);
    if (word >= MapOf(handle).Words) {
        VekDebugPrint(VEK_TRACE_EEPROM, "Invalid word offset: 0x%x\n", word);
        return VEK_EEPROM_INDEX_BAD;
    }
    // The end of an overdue command would be taken for the end of the next one, and its data too.
    if (!_VekMoxelInterface(handle)->EepromOverdue) return VEK_SUCCESS;
    return WaitWhileRunning(handle, EEPROM_COMMAND_ANY);
}

VEK_STATUS RunCommand(VEK_ADAPTER_HANDLE handle, BIT_FIELD command, uint32_t word) {
    const VEK_STATUS status =
        VekWriteMacRegister32(handle, EEPROM_COMMAND, PutBits(word, command, 1));
    return status != VEK_SUCCESS ? status : WaitWhileRunning(handle, command);
}

// Where an image has its settings; 0: it does not say.
uint32_t SettingsOfImage(const uint16_t* image, uint32_t word_count) {
    if (word_count == 0) return 0;
    const uint32_t size_word = FirstSection(image[0]) + SECTION_SIZE;
    return size_word < word_count ? NextSection(FirstSection(image[0]), image[size_word]) : 0;
}

bool Holds(VEK_ADAPTER_HANDLE handle, uint32_t word, uint16_t value) {
    uint16_t held = 0;
    return _VekReadConfirmedEepromWord(handle, word, &held) == VEK_SUCCESS && held == value;
}

// The address first, then the words that lead to it: until word 0 is written, the address is found
// at its old place. After a failure these words are put back, for they may lie among those that
// lead to the old place, or in the old address itself.
template <typename Write>
VEK_STATUS MoveSettings(VEK_ADAPTER_HANDLE handle, const uint16_t* image, uint32_t word_count,
                        Write write) {
    uint32_t start = 0;
    VEK_STATUS status = _VekMoxelFindSettings(handle, &start);
    const uint32_t new_start = SettingsOfImage(image, word_count);
    const uint32_t address = new_start + SETTINGS_MAC_ADDRESS;
    if (status != VEK_SUCCESS || new_start == 0 || address + MOXEL_MAC_ADDRESS_WORDS > word_count) {
        return status;
    }
    // The same place may lie behind a section 1 that moves.
    const uint16_t first = FirstSection(image[0]);
    if (new_start == start && first == MapOf(handle).SectionStart[0]) return VEK_SUCCESS;
    const uint32_t words[] = {address, address + 1, address + 2, first + SECTION_SIZE, 0u};
    uint16_t old[std::size(words)];
    for (uint32_t i = 0; i < std::size(words); ++i) {
        status = VekFirstFailure(status, _VekReadConfirmedEepromWord(handle, words[i], &old[i]));
    }
    if (status != VEK_SUCCESS) return status;
    uint32_t tried = 0;
    while (tried < std::size(words) && status == VEK_SUCCESS) status = write(words[tried++]);
    if (status == VEK_SUCCESS || Holds(handle, 0, image[0])) return status;
    while (tried-- > 0) (void)VekWriteEeprom16(handle, words[tried], old[tried]);
    return status;
}

VEK_STATUS StoreChecksum(VEK_ADAPTER_HANDLE handle) {
    uint16_t first_word = 0;
    const VEK_STATUS status = VekReadEeprom16(handle, 0, &first_word);
    if (status != VEK_SUCCESS) return status;
    uint32_t start = 0;
    const auto write = [&](VEK_ADAPTER_HANDLE, uint32_t word, uint16_t sum) {
        // The other port's image may have moved the settings since they were added up.
        const VEK_STATUS found = _VekMoxelFindSettings(handle, &start);
        if (found != VEK_SUCCESS) return found;
        const VEK_STATUS written = VekWriteEeprom16(handle, start + word, sum);
        // What does not read back may be the other port's by now.
        return written == VEK_EEPROM_WRITE_FAILED ? VEK_SUCCESS : written;
    };
    const auto read = [&](VEK_ADAPTER_HANDLE, uint32_t word, uint16_t* sum) {
        return _VekReadConfirmedEepromWord(handle, start + word, sum);
    };
    return _VekSealEeprom(handle, SETTINGS_CHECKSUM, VekCalculateEepromChecksum, write, read,
                          VEK_EEPROM_WRITE_FAILED);
}

}  // namespace

VEK_STATUS _VekMoxelReadEepromMap(VEK_ADAPTER_HANDLE handle) {
    VEK_MOXEL_EEPROM_MAP& map = MapOf(handle);
    if (map.Parsed) return VEK_SUCCESS;
    // First, because the word reads ask for the map themselves.
    map = {.Parsed = 1, .Words = EEPROM_WORDS, .SectionStart = {}};
    const VEK_STATUS status = FollowSections(handle, map.SectionStart);
    if (status != VEK_SUCCESS) map = {.Parsed = 0, .Words = EEPROM_WORDS, .SectionStart = {}};
    return status;
}

uint16_t _VekMoxelGetEepromSectionStartOffset(VEK_ADAPTER_HANDLE handle, uint16_t section) {
    TraceEntry();
    (void)_VekMoxelReadEepromMap(handle);
    return IsSection(section) ? MapOf(handle).SectionStart[section - 1] : 0;
}

VEK_STATUS _VekMoxelFindSettings(VEK_ADAPTER_HANDLE handle, uint32_t* start) {
    MapOf(handle).Parsed = 0;
    const VEK_STATUS status = _VekMoxelReadEepromMap(handle);
    if (status != VEK_SUCCESS) return status;
    *start = _VekMoxelGetEepromSectionStartOffset(handle, MOXEL_SETTINGS_SECTION);
    return VEK_SUCCESS;
}

VEK_STATUS _VekMoxelGetEepromSize(VEK_ADAPTER_HANDLE handle, uint32_t* word_count) {
    TraceEntry();
    if (MapOf(handle).Words == 0) (void)_VekMoxelReadEepromMap(handle);
    *word_count = MapOf(handle).Words;
    return VEK_SUCCESS;
}

VEK_STATUS _VekMoxelReadEeprom16(VEK_ADAPTER_HANDLE handle, uint32_t word, uint16_t* value) {
    TraceEntry();
    VEK_STATUS status = PrepareCommand(handle, word);
    if (status == VEK_SUCCESS) status = RunCommand(handle, EEPROM_COMMAND_READ, word);
    uint32_t data = 0;
    if (status == VEK_SUCCESS) status = _VekReadConfirmedMacRegister32(handle, EEPROM_DATA, &data);
    if (status == VEK_SUCCESS) *value = static_cast<uint16_t>(data);
    return status;
}

VEK_STATUS _VekMoxelWriteEeprom16(VEK_ADAPTER_HANDLE handle, uint32_t word, uint16_t value) {
    TraceEntry();
    VEK_STATUS status = PrepareCommand(handle, word);
    if (status == VEK_SUCCESS) status = VekWriteMacRegister32(handle, EEPROM_DATA, value);
    if (status == VEK_SUCCESS) status = RunCommand(handle, EEPROM_COMMAND_WRITE, word);
    if (status != VEK_SUCCESS) return status;
    // The part may still be writing when its command has ended, and then gives other data.
    const bool holds = VekPoll(POLL_ORDER::READ_THEN_PAUSE, kWriteCyclePolls, kWriteCyclePauseUs,
                               [&] { return Holds(handle, word, value); });
    return holds ? VEK_SUCCESS : VEK_EEPROM_WRITE_FAILED;
}

VEK_STATUS _VekMoxelCalculateEepromSwChecksum(VEK_ADAPTER_HANDLE handle, uint16_t* sum) {
    TraceEntry();
    uint32_t start = 0;
    uint16_t total = 0;
    VEK_STATUS status = _VekMoxelFindSettings(handle, &start);
    for (uint32_t i = 0; i < SETTINGS_CHECKSUM && status == VEK_SUCCESS; ++i) {
        uint16_t value = 0;
        status = _VekReadConfirmedEepromWord(handle, start + i, &value);
        total = static_cast<uint16_t>(total + value);
    }
    if (sum != nullptr) *sum = total;
    return status;
}

VEK_STATUS _VekMoxelUpdateEepromSwSignature(VEK_ADAPTER_HANDLE handle) {
    TraceEntry();
    uint32_t start = 0;
    const VEK_STATUS status = _VekMoxelFindSettings(handle, &start);
    if (status != VEK_SUCCESS) return status;
    return _VekMoxelWriteEeprom16(handle, start + SECTION_SIGNATURE,
                                  SIGNATURES[MOXEL_SETTINGS_SECTION - 1]);
}

VEK_STATUS _VekMoxelUpdateEepromSwChecksum(VEK_ADAPTER_HANDLE handle) {
    TraceEntry();
    const VEK_STATUS signature = _VekMoxelUpdateEepromSwSignature(handle);
    return VekFirstFailure(signature, StoreChecksum(handle));
}

VEK_STATUS _VekMoxelVerifyEepromChecksum(VEK_ADAPTER_HANDLE handle) {
    TraceEntry();
    uint16_t first_word = 0;
    if (VekReadEeprom16(handle, 0, &first_word) != VEK_SUCCESS) return VEK_EEPROM_READ_FAILED;
    uint16_t sum = 0;
    uint16_t stored = 0;
    (void)VekCalculateEepromChecksum(handle, &sum);
    const uint16_t start = _VekMoxelGetEepromSectionStartOffset(handle, MOXEL_SETTINGS_SECTION);
    (void)VekReadEeprom16(handle, start + SETTINGS_CHECKSUM, &stored);
    return stored == sum ? VEK_SUCCESS : VEK_CHECKSUM_CALCULATION_FAILED;
}

VEK_STATUS _VekMoxelVerifyEepromSignature(VEK_ADAPTER_HANDLE handle, uint16_t section) {
    TraceEntry();
    const uint16_t expected = IsSection(section) ? SIGNATURES[section - 1] : 0;
    const uint16_t start = _VekMoxelGetEepromSectionStartOffset(handle, section);
    uint16_t found = 0;
    (void)VekReadEeprom16(handle, start + SECTION_SIGNATURE, &found);
    return found == expected ? VEK_SUCCESS : VEK_EEPROM_IMAGE_BAD;
}

VEK_STATUS _VekMoxelReadMacAddressWords(VEK_ADAPTER_HANDLE handle, uint32_t start,
                                        uint16_t* words) {
    VEK_STATUS status = VEK_SUCCESS;
    for (uint32_t i = 0; i < MOXEL_MAC_ADDRESS_WORDS && status == VEK_SUCCESS; ++i) {
        status = _VekReadConfirmedEepromWord(handle, start + SETTINGS_MAC_ADDRESS + i, &words[i]);
    }
    return status;
}

VEK_STATUS _VekMoxelWriteMacAddressToEeprom(VEK_ADAPTER_HANDLE handle, uint32_t kind,
                                            const uint8_t* address) {
    TraceEntry();
    if (kind != 0) return VEK_FEATURE_NOT_SUPPORTED;
    uint32_t start = 0;
    VEK_STATUS status = _VekMoxelFindSettings(handle, &start);
    if (status != VEK_SUCCESS) return status;
    uint8_t of_port_0[2 * MOXEL_MAC_ADDRESS_WORDS];
    std::memcpy(of_port_0, address, sizeof of_port_0);
    of_port_0[5] = static_cast<uint8_t>(of_port_0[5] - _VekMoxelPort(handle));
    for (uint32_t i = 0; i < MOXEL_MAC_ADDRESS_WORDS; ++i) {
        const auto value = static_cast<uint16_t>(of_port_0[2 * i] << 8 | of_port_0[2 * i + 1]);
        const uint32_t word = start + SETTINGS_MAC_ADDRESS + i;
        status = VekFirstFailure(status, VekWriteEeprom16(handle, word, value));
    }
    return status;
}

VEK_STATUS _VekMoxelWriteMacAddressToImage(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                           uint32_t word_count) {
    TraceEntry();
    uint32_t start = 0;
    uint16_t words[MOXEL_MAC_ADDRESS_WORDS];
    VEK_STATUS status = _VekMoxelFindSettings(handle, &start);
    if (status == VEK_SUCCESS) status = _VekMoxelReadMacAddressWords(handle, start, words);
    if (status == VEK_EEPROM_INDEX_BAD) return VEK_SUCCESS;
    if (status != VEK_SUCCESS) return status;

    const uint32_t settings = SettingsOfImage(image, word_count);
    const uint32_t place = settings + SETTINGS_MAC_ADDRESS;
    if (settings == 0 || place >= word_count) return VEK_SUCCESS;
    const uint32_t count = std::min(word_count - place, MOXEL_MAC_ADDRESS_WORDS);
    if (IsOwnValue(words, &image[place], count)) std::copy_n(words, count, &image[place]);
    return VEK_SUCCESS;
}

VEK_STATUS _VekMoxelWriteEepromImage(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                     uint32_t word_count, uint8_t overwrite_mac,
                                     const uint16_t* current) {
    VekDebugPrint(VEK_TRACE_EEPROM, "Entering function _VekMoxelWriteEepromImage\n");
    if (image == nullptr) return VEK_EEPROM_IMAGE_BAD;
    VEK_STATUS status = VEK_SUCCESS;
    if (overwrite_mac == 0) status = _VekMoxelWriteMacAddressToImage(handle, image, word_count);
    if (status != VEK_SUCCESS) return status;

    uint32_t size = 0;
    (void)VekGetEepromSize(handle, &size);
    const uint32_t end = std::min(word_count, size);
    const auto write = [&](uint32_t word) {
        if (word >= end || (current != nullptr && current[word] == image[word])) return VEK_SUCCESS;
        // A failed write might spoil a word that was right.
        return Holds(handle, word, image[word]) ? VEK_SUCCESS
                                                : VekWriteEeprom16(handle, word, image[word]);
    };
    status = MoveSettings(handle, image, end, write);
    const bool moved = status == VEK_SUCCESS;
    for (uint32_t word = 0; moved && word < end; ++word) {
        status = VekFirstFailure(status, write(word));
    }
    MapOf(handle).Parsed = 0;
    return status != VEK_SUCCESS ? status : VekUpdateEepromChecksum(handle);
}

VEK_STATUS _VekMoxelWriteEepromImageToBuffer(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                             uint32_t word_count, uint8_t overwrite_mac,
                                             uint16_t* buffer, uint32_t buffer_word_count) {
    TraceEntry();
    if (handle == nullptr) return VEK_INVALID_PARAMETER;
    if (image == nullptr || buffer == nullptr) return VEK_EEPROM_IMAGE_BAD;
    if (overwrite_mac == 0) {
        const VEK_STATUS status = _VekMoxelWriteMacAddressToImage(handle, image, word_count);
        if (status != VEK_SUCCESS) return status;
    }
    std::memmove(buffer, image, std::min(word_count, buffer_word_count) * sizeof *image);
    return VEK_SUCCESS;
}
