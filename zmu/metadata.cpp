/*
 * Finds, in an adapter's NVM, the link modes on offer and the code of the selected one, and turns
 * that code into a name. A parse starts a WALK, follows pointers from fixed words to the metadata
 * or the feature block, and fills the caller's record. The WALK goes by reference through the
 * helpers and carries the first failure with it. ZmuParseAnvm reads the metadata first and the
 * selection second, each with a WALK of its own. The name lookups work on the filled record alone.
 */
#include "metadata.h"

#include <cstring>

#include "vek/operations.h"
#include "vek/os.h"
#include "vek/registers.h"

// The layout, in words. The metadata's offsets all count from its base.
//
//   feature block   count, then count times {feature ID, value}
//   metadata        +1 offset of the records, +2 offset of a second section, +4 a length
//   records         count, then count times {feature ID, -, -, option count, -, option offset}
//   options         each {code, offset of its name, -}
//   name            length, then that many words of text, low byte first, padded with 0xFF

namespace {

constexpr uint32_t STRUCTURE_VERSION_WORD = 0x2B;
constexpr uint32_t FEATURE_BLOCK_POINTER = 0x49;
constexpr uint32_t METADATA_POINTER = 0x4D;
constexpr uint32_t THIRD_POINTER = 0x4E;

constexpr BIT_FIELD POINTER_COUNTS_SECTORS = Bits(15, 15);
constexpr BIT_FIELD POINTER_SECTOR = Bits(14, 0);
constexpr uint32_t kSectorWords = 2048;
// Bit 15 is clear, so this marker passes through ZmuConvertNvmPointer unchanged and is refused
// afterwards, even where the flash reaches beyond word 0x7FFF.
constexpr uint16_t kNoPointer = 0x7FFF;
constexpr uint16_t kErasedWord = 0xFFFF;

constexpr uint16_t kFirstVersion = 0x1000;
constexpr uint16_t kFirstVersionWithLinkModes = 0x3000;
constexpr uint16_t kLastVersion = 0x30FF;

constexpr uint32_t METADATA_RECORDS = 1;
constexpr uint32_t METADATA_SECOND_SECTION = 2;
constexpr uint32_t METADATA_LENGTH = 4;
constexpr uint32_t RECORD_OPTION_COUNT = 3;
constexpr uint32_t RECORD_OPTIONS = 5;
constexpr uint32_t kRecordWords = 6;
constexpr uint32_t OPTION_NAME = 1;
constexpr uint32_t kOptionWords = 3;

constexpr VEK_MAC_TYPE kQsfpMacType = 0x5'0001;
constexpr uint8_t kRevisionWithout40Gb = 1;

// Two codes of one mode.
constexpr uint16_t kAlternateCodes[][2] = {{0x0103, 0x6403}, {0x0501, 0xF401}};

// A walk through the NVM. The first failure stays in Status; from then on nothing is read or
// tested and every word is 0, so that a walk can be written without a test after every step.
struct WALK {
    VEK_ADAPTER_HANDLE Handle;
    uint32_t FlashSize = 0;  // bytes
    ZMU_STATUS Status = ZMU_SUCCESS;
};

bool IsGood(const WALK& walk) { return walk.Status == ZMU_SUCCESS; }

void Fail(WALK& walk, ZMU_STATUS status) {
    if (IsGood(walk)) walk.Status = status;
}

WALK BeginWalk(VEK_ADAPTER_HANDLE handle) {
    WALK walk = {handle};
    if (ZmuFailed("VekGetFlashSize", VekGetFlashSize(handle, &walk.FlashSize))) {
        Fail(walk, ZMU_CANNOT_ACCESS_DEVICE);
    }
    return walk;
}

uint16_t ReadWord(WALK& walk, uint32_t offset) {
    uint16_t value = 0;
    if (IsGood(walk) && ZmuDeviceReadNvmWord(walk.Handle, offset, &value) == VEK_SUCCESS)
        return value;
    Fail(walk, ZMU_CANNOT_ACCESS_DEVICE);
    return 0;
}

uint32_t CheckPointer(WALK& walk, uint32_t offset) {
    if (IsGood(walk) && !ZmuIsNvmPointerValid(offset, walk.FlashSize))
        Fail(walk, ZMU_INVALID_IMAGE);
    return offset;
}

void CheckLength(WALK& walk, uint32_t length) {
    if (IsGood(walk) && !ZmuIsNvmLengthValid(length, walk.FlashSize)) Fail(walk, ZMU_INVALID_IMAGE);
}

// For pointers outside the metadata, which may count sectors. Offsets inside it are plain words
// added to the base and go through CheckPointer directly.
uint32_t ReadPointer(WALK& walk, uint32_t offset) {
    const uint16_t word = ReadWord(walk, offset);
    return IsGood(walk) ? CheckPointer(walk, ZmuConvertNvmPointer(word)) : 0;
}

uint16_t ReadLength(WALK& walk, uint32_t offset) {
    const uint16_t length = ReadWord(walk, offset);
    CheckLength(walk, length);
    return length;
}

void CheckVersion(WALK& walk) {
    const uint16_t version = ReadWord(walk, STRUCTURE_VERSION_WORD);
    if (IsGood(walk) && !ZmuIsNvmStructureVersionValid(version)) Fail(walk, ZMU_INVALID_IMAGE);
    // Must come second: 0x0FFF is also below 0x3000, but Fail keeps the ZMU_INVALID_IMAGE just
    // set. The same holds for the 0 of a failed read.
    if (version < kFirstVersionWithLinkModes) Fail(walk, ZMU_STRUCTURE_TOO_OLD);
}

// Checks what lies in front of the metadata; returns its base.
uint32_t FindMetadata(WALK& walk) {
    CheckVersion(walk);
    const uint32_t feature_block = ReadPointer(walk, FEATURE_BLOCK_POINTER);
    const uint32_t base = ReadPointer(walk, METADATA_POINTER);
    // The result is dropped, but a bad pointer here still makes the image invalid.
    ReadPointer(walk, THIRD_POINTER);
    ReadLength(walk, feature_block);
    return base;
}

// Checks the metadata's head; returns the offset of the link modes' record.
uint32_t FindLinkModeRecord(WALK& walk, uint32_t base) {
    const uint32_t records = CheckPointer(walk, base + ReadWord(walk, base + METADATA_RECORDS));
    const uint32_t second =
        CheckPointer(walk, base + ReadWord(walk, base + METADATA_SECOND_SECTION));
    ReadLength(walk, base + METADATA_LENGTH);
    const uint16_t record_count = ReadWord(walk, records);
    const uint16_t second_count = ReadWord(walk, second);
    CheckLength(walk, record_count);
    CheckLength(walk, second_count);

    for (uint32_t i = 0; i < record_count && IsGood(walk); ++i) {
        // One count word, then six words a record: the second record starts 7 words behind
        // `records`.
        const uint32_t record = records + 1 + i * kRecordWords;
        if (ReadWord(walk, record) == ZMU_LINK_MODE_FEATURE) return record;
    }
    Fail(walk, ZMU_INVALID_IMAGE);
    return 0;
}

// The text of the name whose length word is at `offset`; null after a failure.
char* ReadName(WALK& walk, uint32_t offset, uint32_t words) {
    // One byte more than the text, for the terminator. Nothing below writes it, so the memory must
    // come zeroed from VekAllocate.
    char* name = VekAllocate<char>(2 * words + 1);
    if (name == nullptr) Fail(walk, ZMU_OUT_OF_MEMORY);
    for (uint32_t i = 0; i < words && IsGood(walk); ++i) {
        const uint16_t word = ReadWord(walk, offset + 1 + i);
        name[2 * i] = static_cast<char>(word);
        name[2 * i + 1] = static_cast<char>(word >> 8);
    }
    if (!IsGood(walk)) {
        VekFreeMemory(name);
        return nullptr;
    }
    // Text of odd length has one byte of padding: 'o' 'd' 'd' 0xFF becomes "odd". The test of
    // `words` keeps an empty name from indexing in front of the buffer.
    if (words > 0 && name[2 * words - 1] == '\xFF') name[2 * words - 1] = '\0';
    return name;
}

// Needs a good walk and a record whose OptionCount is 0, since that count is also the index of the
// next free entry. It rises only once a name is complete, so after a failure the record holds
// whole options and no half-read one.
void ReadOptions(WALK& walk, uint32_t base, uint32_t options, uint32_t count,
                 ZMU_ADAPTER_STRUCTURE* record) {
    record->Options = VekAllocate<ZMU_LINK_MODE_OPTION>(count);
    if (record->Options == nullptr) return Fail(walk, ZMU_OUT_OF_MEMORY);

    uint64_t all_name_bytes = 0;
    for (uint32_t i = 0; i < count; ++i) {
        const uint32_t option = options + i * kOptionWords;
        const uint16_t code = ReadWord(walk, option);
        const uint32_t name = base + ReadWord(walk, option + OPTION_NAME);
        const uint16_t words = ReadWord(walk, name);
        CheckPointer(walk, name);
        // Names that overlap could make a damaged count cost hours and gigabytes.
        all_name_bytes += 2 * words;
        // The name's last word is word name + words, so its byte offset must lie below the size.
        // In a flash of 1,048,576 bytes, word 524,287 passes as byte 1,048,574 and word 524,288
        // does not.
        if (2 * (name + words) >= walk.FlashSize || all_name_bytes > walk.FlashSize) {
            Fail(walk, ZMU_INVALID_IMAGE);
        }
        char* text = IsGood(walk) ? ReadName(walk, name, words) : nullptr;
        if (text == nullptr) return;
        record->Options[record->OptionCount++] = {code, words, text};
    }
}

const char* FindName(const ZMU_ADAPTER_STRUCTURE* record, uint16_t code) {
    for (uint32_t i = 0; i < record->OptionCount; ++i) {
        if (record->Options[i].Code == code) return record->Options[i].Name;
    }
    return nullptr;
}

// Works both ways: 0x0103 gives 0x6403 and 0x6403 gives 0x0103. A code without a partner gives 0.
uint16_t AlternateCode(uint16_t code) {
    for (const auto& pair : kAlternateCodes) {
        if (code == pair[0]) return pair[1];
        if (code == pair[1]) return pair[0];
    }
    return 0;
}

}  // namespace

VEK_STATUS ZmuDeviceReadNvmWord(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint16_t* value) {
    ZmuTraceEntry();
    *value = 0;
    uint32_t shadow_ram_words = 0;
    VEK_STATUS status = VekGetEepromSize(handle, &shadow_ram_words);
    if (ZmuFailed("VekGetEepromSize", status)) return status;
    if (offset < shadow_ram_words) {
        status = VekReadEeprom16(handle, offset, value);
        ZmuFailed("VekReadEeprom16", status);
    } else {
        // The flash is addressed in bytes: word 0x8000 is byte 0x10000.
        status = VekReadFlash16(handle, 2 * offset, value);
        ZmuFailed("VekReadFlash16", status);
    }
    VekDebugPrint(VEK_TRACE_FRONT_END, "[%04x] = %04x\n", offset, *value);
    return status;
}

uint32_t ZmuConvertNvmPointer(uint16_t word) {
    ZmuTraceEntry();
    // The erased word has bit 15 set too and must be caught first. Taken as a sector it would
    // become 0x7FFF * 2048 = 0x3FFF800, which the check for 0xFFFF no longer recognises.
    if (word == kErasedWord || GetBits(word, POINTER_COUNTS_SECTORS) == 0) return word;
    // 0x800D is sector 13, which starts at word 0x6800.
    return GetBits(word, POINTER_SECTOR) * kSectorWords;
}

bool ZmuIsNvmPointerValid(uint32_t offset, uint32_t flash_size) {
    ZmuTraceEntry();
    // The offset counts words and the size bytes, hence the half. Word 0 and the two markers are
    // refused although they may lie inside the flash.
    if (offset < flash_size / 2 && offset != 0 && offset != kNoPointer && offset != kErasedWord) {
        return true;
    }
    VekDebugPrint(VEK_TRACE_FRONT_END, "Invalid NVM pointer: %04x\n", offset);
    return false;
}

bool ZmuIsNvmLengthValid(uint32_t length, uint32_t flash_size) {
    ZmuTraceEntry();
    // Zero passes here, unlike in the pointer check, so an empty block is valid.
    return length < flash_size / 2;
}

bool ZmuIsNvmStructureVersionValid(uint16_t version) {
    ZmuTraceEntry();
    if (version >= kFirstVersion && version <= kLastVersion) return true;
    VekDebugPrint(VEK_TRACE_FRONT_END, "Invalid NVM structure version: %04x\n", version);
    return false;
}

ZMU_STATUS ZmuDeviceParseMetadata(TULM_ADAPTER_NODE* entry, ZMU_ADAPTER_STRUCTURE* record) {
    ZmuTraceEntry();
    const VEK_ADAPTER_HANDLE handle = TulmGetAdapterHandle(entry);
    if (handle == nullptr) return ZmuCannotAccess("Cannot access the device");

    WALK walk = BeginWalk(handle);
    const uint32_t base = FindMetadata(walk);
    const uint32_t link_modes = FindLinkModeRecord(walk, base);
    const uint16_t count = ReadWord(walk, link_modes + RECORD_OPTION_COUNT);
    const uint32_t options = CheckPointer(walk, base + ReadWord(walk, link_modes + RECORD_OPTIONS));
    // ReadOptions allocates before it looks at the walk, so a failed walk must stop here.
    if (IsGood(walk)) ReadOptions(walk, base, options, count, record);
    return walk.Status;
}

ZMU_STATUS ZmuDeviceParseFeatureConfiguration(TULM_ADAPTER_NODE* entry,
                                              ZMU_ADAPTER_STRUCTURE* record) {
    ZmuTraceEntry();
    const VEK_ADAPTER_HANDLE handle = TulmGetAdapterHandle(entry);
    if (handle == nullptr) return ZmuCannotAccess("TulmGetAdapterHandle");

    // Some images count words here, twice their entries; the first match serves both kinds.
    WALK walk = BeginWalk(handle);
    const uint32_t block = ReadPointer(walk, FEATURE_BLOCK_POINTER);
    const uint16_t count = ReadLength(walk, block);
    for (uint32_t i = 0; i < count && IsGood(walk); ++i) {
        const uint16_t feature = ReadWord(walk, block + 1 + 2 * i);
        const uint16_t value = ReadWord(walk, block + 2 + 2 * i);
        // A failed read of the value also gives 0, which must not be stored as the code.
        if (IsGood(walk) && feature == ZMU_LINK_MODE_FEATURE) {
            record->CurrentCode = value;
            return ZMU_SUCCESS;
        }
    }
    // Without an entry for the link modes the status is ZMU_CANNOT_ACCESS_DEVICE, not
    // ZMU_INVALID_IMAGE; an earlier failure keeps its own.
    Fail(walk, ZMU_CANNOT_ACCESS_DEVICE);
    return walk.Status;
}

ZMU_STATUS ZmuParseAnvm(TULM_ADAPTER_NODE* entry, ZMU_ADAPTER_STRUCTURE* record) {
    ZmuTraceEntry();
    const ZMU_STATUS status = ZmuDeviceParseMetadata(entry, record);
    return status != ZMU_SUCCESS ? status : ZmuDeviceParseFeatureConfiguration(entry, record);
}

const char* ZmuGetCurrentLinkModeString(const ZMU_ADAPTER_STRUCTURE* record) {
    ZmuTraceEntry();
    const char* name = FindName(record, record->CurrentCode);
    // The selection and the option list may use different codes for one mode: 0xF401 selected and
    // 0x0501 listed still finds the name.
    if (name == nullptr) name = FindName(record, AlternateCode(record->CurrentCode));
    // A refused mode counts as "Invalid" even when the NVM lists it. Other results point into the
    // record and end with it.
    return name != nullptr && ZmuIsLinkModeRefused(record, name) == ZMU_SUCCESS ? name : "Invalid";
}

// ZMU_SUCCESS means that the mode is not refused. On the one controller type and revision tested,
// a "40" anywhere in the name refuses it: "2x40" is refused, "4x10" is not.
ZMU_STATUS ZmuIsLinkModeRefused(const ZMU_ADAPTER_STRUCTURE* record, const char* name) {
    ZmuTraceEntry();
    const bool early =
        record->MacType == kQsfpMacType && record->RevisionId == kRevisionWithout40Gb;
    return early && strstr(name, "40") != nullptr ? ZMU_MODE_NOT_SUPPORTED : ZMU_SUCCESS;
}

// "2x40 GbE" gives 4; a name without white space gives its whole length.
size_t ZmuFirstWordLength(const char* name) { return strcspn(name, " \t\n\v\f\r"); }
