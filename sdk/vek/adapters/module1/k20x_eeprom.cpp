#include "module1/k20x_eeprom.h"

#include <algorithm>

#include "module1/k20x_register_access.h"
#include "module1/module1.h"
#include "storage/eeprom_generic.h"

namespace {

constexpr uint32_t kEdgeUs = 5;
constexpr uint32_t kDeselectUs = 10;
constexpr uint32_t kReadyPolls = 200'000;

constexpr uint32_t OPCODE_BITS = 3;
constexpr uint32_t OPCODE_READ = 0b110;
constexpr uint32_t OPCODE_WRITE = 0b101;
constexpr uint32_t WORD_BITS = 16;

struct PART {
    uint16_t Words;
    uint32_t AddressBits;
    uint32_t EnableWrites;  // opcode and address together
    uint32_t DisableWrites;
};
constexpr PART kSmallPart = {64, 6, 0x130, 0x10F};
constexpr PART kLargePart = {256, 8, 0x4C0, 0x43C};

constexpr uint32_t ADDRESS_WORDS = 3;
constexpr uint32_t VERSION_WORD = 8;
constexpr BIT_FIELD VERSION_MAJOR = Bits(15, 12);
constexpr BIT_FIELD VERSION_MINOR = Bits(11, 4);
constexpr BIT_FIELD VERSION_BUILD = Bits(3, 0);
constexpr uint32_t WORD_13 = 13;
constexpr BIT_FIELD WORD_13_SIGNATURE = Bits(15, 14);
constexpr uint16_t SIGNATURE_VALID = 2;
constexpr uint32_t MANAGEABILITY_START = 0x80;  // a byte offset: the area ends in the CRC's word
constexpr uint32_t MANAGEABILITY_CRC_WORD = 0xF7;
constexpr uint16_t ERASED = 0xFFFF;
constexpr uint16_t SUM = 0xBABA;

constexpr uint32_t kFirstGenerationWithManageability = 5;
constexpr uint32_t kFirstGenerationWithVersion = 6;
constexpr uint32_t kSchemeAsf1 = 1;

// ---- The lines

uint8_t ReadLines(VEK_ADAPTER_HANDLE handle) { return _VekK20xRead8(handle, K20X_EEPROM_CONTROL); }

void Drive(VEK_ADAPTER_HANDLE handle, uint8_t lines, uint32_t wait_us = 0) {
    _VekK20xWrite8(handle, K20X_EEPROM_CONTROL, lines);
    if (wait_us != 0) VekDelayMicroseconds(wait_us);
}

void Select(VEK_ADAPTER_HANDLE handle) {
    const uint8_t lines = ReadLines(handle);
    Drive(handle, PutBits(lines, K20X_EEPROM_SELECT, 0), kDeselectUs);
    Drive(handle, PutBits(lines, K20X_EEPROM_SELECT, 1));
}

void Begin(VEK_ADAPTER_HANDLE handle) {
    uint8_t lines = ReadLines(handle);
    for (const BIT_FIELD line : {K20X_EEPROM_CLOCK, K20X_EEPROM_INPUT, K20X_EEPROM_OUTPUT})
        lines = PutBits(lines, line, 0);
    Drive(handle, lines);
    Select(handle);
}

void PulseClock(VEK_ADAPTER_HANDLE handle) {
    const uint8_t lines = ReadLines(handle);
    Drive(handle, PutBits(lines, K20X_EEPROM_CLOCK, 1), kEdgeUs);
    Drive(handle, PutBits(lines, K20X_EEPROM_CLOCK, 0), kEdgeUs);
}

void ShiftOut(VEK_ADAPTER_HANDLE handle, uint32_t value, uint32_t count) {
    for (uint32_t bit = count; bit-- > 0;) {
        Drive(handle, PutBits(ReadLines(handle), K20X_EEPROM_INPUT, value >> bit), kEdgeUs);
        PulseClock(handle);
    }
}

uint16_t ShiftIn(VEK_ADAPTER_HANDLE handle) {
    uint8_t lines = ReadLines(handle);
    uint32_t word = 0;
    for (uint32_t bit = 0; bit < WORD_BITS; ++bit) {
        Drive(handle, PutBits(lines, K20X_EEPROM_CLOCK, 1), kEdgeUs);
        lines = ReadLines(handle);
        word = word << 1 | GetBits(lines, K20X_EEPROM_OUTPUT);
        VekDelayMicroseconds(kEdgeUs);
        Drive(handle, PutBits(lines, K20X_EEPROM_CLOCK, 0), kEdgeUs);
    }
    return static_cast<uint16_t>(word);
}

bool WaitUntilReady(VEK_ADAPTER_HANDLE handle) {
    Select(handle);
    return VekPoll(POLL_ORDER::READ_THEN_PAUSE, kReadyPolls, kEdgeUs, [&] {
        VekDelayMicroseconds(kEdgeUs);
        return GetBits(ReadLines(handle), K20X_EEPROM_OUTPUT) != 0;
    });
}

void Finish(VEK_ADAPTER_HANDLE handle) {
    Drive(handle, PutBits(PutBits(ReadLines(handle), K20X_EEPROM_SELECT, 0), K20X_EEPROM_INPUT, 0));
    PulseClock(handle);
}

// ---- Words

const PART& PartOf(VEK_ADAPTER_HANDLE handle) {
    return K20xOf(handle)->EepromWordCount == kSmallPart.Words ? kSmallPart : kLargePart;
}

// With the wrong address width, an access would meet other bits of another word.
uint32_t KnownWordCount(VEK_ADAPTER_HANDLE handle) {
    uint16_t& count = K20xOf(handle)->EepromWordCount;
    if (count == 0) count = _VekK20xDetectEepromSize(handle);
    return count;
}

VEK_STATUS GetEepromSize(VEK_ADAPTER_HANDLE handle, uint32_t* word_count) {
    if (word_count == nullptr) return VEK_INVALID_PARAMETER;
    *word_count = _VekK20xDetectEepromSize(handle);
    return VEK_SUCCESS;
}

VEK_STATUS WriteEeprom16(VEK_ADAPTER_HANDLE handle, uint32_t word, uint16_t value) {
    if (handle == nullptr) return VEK_INVALID_PARAMETER;
    if (word >= KnownWordCount(handle)) return VEK_EEPROM_INDEX_BAD;
    const PART& part = PartOf(handle);
    Begin(handle);
    ShiftOut(handle, part.EnableWrites, OPCODE_BITS + part.AddressBits);
    Select(handle);
    const bool was_ready = WaitUntilReady(handle);
    ShiftOut(handle, OPCODE_WRITE, OPCODE_BITS);
    ShiftOut(handle, word, part.AddressBits);
    ShiftOut(handle, value, WORD_BITS);
    const bool written = WaitUntilReady(handle);
    Select(handle);
    ShiftOut(handle, part.DisableWrites, OPCODE_BITS + part.AddressBits);
    WaitUntilReady(handle);
    Finish(handle);
    return was_ready && written ? VEK_SUCCESS : VEK_EEPROM_WRITE_FAILED;
}

VEK_STATUS CalculateEepromChecksum(VEK_ADAPTER_HANDLE handle, uint16_t* checksum) {
    if (checksum == nullptr) return VEK_INVALID_PARAMETER;
    *checksum = SUM;
    for (uint32_t word = 0; word + 1 < KnownWordCount(handle); ++word) {
        uint16_t value = 0;
        (void)_VekK20xReadEeprom16(handle, word, &value);
        *checksum -= value;
    }
    return VEK_SUCCESS;
}

VEK_STATUS UpdateEepromChecksum(VEK_ADAPTER_HANDLE handle) {
    uint16_t value = 0;
    (void)CalculateEepromChecksum(handle, &value);
    const VEK_STATUS status = WriteEeprom16(handle, KnownWordCount(handle) - 1, value);
    (void)_VekK20xReadEeprom16(handle, 0, &value);
    return status;
}

// ---- What later generations keep

uint32_t GenerationOf(VEK_ADAPTER_HANDLE handle) {
    VEK_K20X_DEVICE_ENTRY row = {};
    _VekK20xLookupDeviceId(handle->Ids.DeviceId, &row);
    return row.Generation;
}

uint32_t GetManageabilityChecksumType(VEK_ADAPTER_HANDLE handle, const uint16_t* image,
                                      uint32_t word_count) {
    return handle != nullptr && GenerationOf(handle) >= kFirstGenerationWithManageability
               ? kSchemeAsf1
               : 0;
}

VEK_STATUS VerifyOrUpdateManageabilityChecksums(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                                uint32_t word_count, uint8_t update) {
    if (GetManageabilityChecksumType(handle, image, word_count) != kSchemeAsf1) return VEK_SUCCESS;
    return _VekVerifyOrUpdateAsf1Crc(handle, image, word_count, MANAGEABILITY_CRC_WORD,
                                     MANAGEABILITY_START, update);
}

VEK_STATUS GetNvmVersionString(VEK_ADAPTER_HANDLE handle, char* text) {
    if (handle == nullptr || text == nullptr) return VEK_INVALID_PARAMETER;
    uint16_t version = 0;
    uint16_t companion = 0;
    VEK_STATUS status = VekReadEeprom16(handle, VERSION_WORD, &version);
    if (status == VEK_SUCCESS) status = VekReadEeprom16(handle, VERSION_WORD + 1, &companion);
    if (status != VEK_SUCCESS) return status;
    if (GenerationOf(handle) < kFirstGenerationWithVersion) return VEK_NOT_IMPLEMENTED;
    if (version == ERASED && companion == ERASED) return VEK_NOT_IMPLEMENTED;
    FormatText(text, sizeof "15.255.15", "%d.%d.%d", GetBits(version, VERSION_MAJOR),
               GetBits(version, VERSION_MINOR), GetBits(version, VERSION_BUILD));
    return VEK_SUCCESS;
}

}  // namespace

void _VekK20xFillEepromSlots(VEK_ADAPTER_FUNCTION_TABLE* table) {
    table->ReadAdapterMacAddress = _VekK20xReadAdapterMacAddress;
    table->GetEepromSize = GetEepromSize;
    table->ReadEeprom16 = _VekK20xReadEeprom16;
    table->WriteEeprom16 = WriteEeprom16;
    table->UpdateEepromChecksum = UpdateEepromChecksum;
    table->CalculateEepromChecksum = CalculateEepromChecksum;
    table->VerifyOrUpdateManageabilityChecksums = VerifyOrUpdateManageabilityChecksums;
    table->GetManageabilityChecksumType = GetManageabilityChecksumType;
    table->WriteEepromImage = _VekWriteEepromImageByWords;
    table->WriteEepromImageToBuffer = _VekGenericWriteEepromImageToBuffer;
    table->GetNvmVersionString = GetNvmVersionString;
}

// The part answers the last bit of an address with a 0.
uint16_t _VekK20xDetectEepromSize(VEK_ADAPTER_HANDLE handle) {
    Begin(handle);
    ShiftOut(handle, OPCODE_READ, OPCODE_BITS);
    uint32_t size = 1;
    uint8_t lines = ReadLines(handle);
    do {
        size *= 2;
        Drive(handle, PutBits(PutBits(lines, K20X_EEPROM_INPUT, 0), K20X_EEPROM_OUTPUT, 1),
              kEdgeUs);
        PulseClock(handle);
        lines = ReadLines(handle);
    } while (size <= kLargePart.Words && GetBits(lines, K20X_EEPROM_OUTPUT) != 0);

    for (uint32_t bit = 0; bit < WORD_BITS; ++bit) {
        Drive(handle, PutBits(uint8_t{0}, K20X_EEPROM_CLOCK, 1), kEdgeUs);
        ReadLines(handle);
        VekDelayMicroseconds(kEdgeUs);
        Drive(handle, 0, kEdgeUs);
    }
    Finish(handle);
    return static_cast<uint16_t>(std::min<uint32_t>(size, kLargePart.Words));
}

VEK_STATUS _VekK20xReadEeprom16(VEK_ADAPTER_HANDLE handle, uint32_t word, uint16_t* value) {
    if (handle == nullptr || value == nullptr) return VEK_INVALID_PARAMETER;
    if (word >= KnownWordCount(handle)) return VEK_EEPROM_INDEX_BAD;
    Begin(handle);
    ShiftOut(handle, OPCODE_READ, OPCODE_BITS);
    ShiftOut(handle, word, PartOf(handle).AddressBits);
    *value = ShiftIn(handle);
    Finish(handle);
    return VEK_SUCCESS;
}

VEK_STATUS _VekK20xReadAdapterMacAddress(VEK_ADAPTER_HANDLE handle, uint8_t* address) {
    if (address == nullptr) return VEK_INVALID_PARAMETER;
    for (uint32_t word = 0; word < ADDRESS_WORDS; ++word) {
        uint16_t value = 0;
        (void)_VekK20xReadEeprom16(handle, word, &value);
        VekDebugPrint(VEK_TRACE_START, "%d) offset = %d, EepromWord = %04X\n", 2 * word, word,
                      value);
        address[2 * word] = static_cast<uint8_t>(value);
        address[2 * word + 1] = static_cast<uint8_t>(value >> 8);
    }
    VekDebugPrint(VEK_TRACE_START, "%s: MacAddress = %02X-%02X-%02X-%02X-%02X-%02X\n", __func__,
                  address[0], address[1], address[2], address[3], address[4], address[5]);
    return VEK_SUCCESS;
}

bool _VekK20xIsEepromWord13Valid(VEK_ADAPTER_HANDLE handle) {
    uint16_t value = 0;
    (void)_VekK20xReadEeprom16(handle, WORD_13, &value);
    return GetBits(value, WORD_13_SIGNATURE) == SIGNATURE_VALID;
}
