#include "module1/k20x_eeprom.h"

#include <algorithm>

#include "module1/k20x_register_access.h"
#include "module1/module1.h"
#include "storage/eeprom_generic.h"
#include "storage/microwire_lines.h"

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

using LINES = MICROWIRE_LINES<uint8_t>;

LINES LinesOf(VEK_ADAPTER_HANDLE handle) { return {handle, K20X_EEPROM_CONTROL}; }

void Select(LINES& lines) {
    lines.Begin();
    lines.Set(MICROWIRE_SELECT, 0).Write(kDeselectUs);
    lines.Set(MICROWIRE_SELECT, 1).Write();
}

void Begin(LINES& lines) {
    lines.Begin();
    lines.Set(MICROWIRE_CLOCK, 0).Set(MICROWIRE_INPUT, 0).Set(MICROWIRE_OUTPUT, 0).Write();
    Select(lines);
}

void PulseClock(LINES& lines) {
    lines.Read();
    lines.Set(MICROWIRE_CLOCK, 1).Write(kEdgeUs);
    lines.Set(MICROWIRE_CLOCK, 0).Write(kEdgeUs);
}

void ShiftOut(LINES& lines, uint32_t value, uint32_t count) {
    for (uint32_t bit = count; bit-- > 0;) {
        lines.Read();
        lines.Set(MICROWIRE_INPUT, value >> bit).Write(kEdgeUs);
        PulseClock(lines);
    }
}

// With the line to the part low, a lost read of all ones cannot pass for a bit.
uint16_t ShiftIn(LINES& lines) {
    lines.Read();
    uint32_t word = 0;
    for (uint32_t bit = 0; bit < WORD_BITS; ++bit) {
        lines.Set(MICROWIRE_INPUT, 0).Set(MICROWIRE_CLOCK, 1).Write(kEdgeUs);
        lines.Read();
        word = word << 1 | lines.Output();
        VekDelayMicroseconds(kEdgeUs);
        lines.Set(MICROWIRE_CLOCK, 0).Write(kEdgeUs);
    }
    return static_cast<uint16_t>(word);
}

bool WaitUntilReady(LINES& lines) {
    Select(lines);
    const bool ended = VekPoll(POLL_ORDER::READ_THEN_PAUSE, kReadyPolls, kEdgeUs, [&] {
        VekDelayMicroseconds(kEdgeUs);
        lines.Read();
        return lines.Broken || lines.Output();
    });
    return ended && !lines.Broken;
}

void Finish(LINES& lines) {
    lines.Begin();
    lines.Set(MICROWIRE_SELECT, 0).Set(MICROWIRE_INPUT, 0).Write();
    PulseClock(lines);
    lines.WithdrawBroken();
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

VEK_STATUS CheckWord(VEK_ADAPTER_HANDLE handle, uint32_t word) {
    const uint32_t count = KnownWordCount(handle);
    if (count == 0) return VEK_REGISTERS_UNREACHABLE;
    return word < count ? VEK_SUCCESS : VEK_EEPROM_INDEX_BAD;
}

VEK_STATUS GetEepromSize(VEK_ADAPTER_HANDLE handle, uint32_t* word_count) {
    if (word_count == nullptr) return VEK_INVALID_PARAMETER;
    *word_count = _VekK20xDetectEepromSize(handle);
    return *word_count != 0 ? VEK_SUCCESS : VEK_REGISTERS_UNREACHABLE;
}

VEK_STATUS WriteEeprom16(VEK_ADAPTER_HANDLE handle, uint32_t word, uint16_t value) {
    if (handle == nullptr) return VEK_INVALID_PARAMETER;
    VEK_STATUS status = CheckWord(handle, word);
    if (status != VEK_SUCCESS) return status;
    const PART& part = PartOf(handle);
    LINES lines = LinesOf(handle);
    Begin(lines);
    ShiftOut(lines, part.EnableWrites, OPCODE_BITS + part.AddressBits);
    Select(lines);
    (void)WaitUntilReady(lines);
    ShiftOut(lines, OPCODE_WRITE, OPCODE_BITS);
    ShiftOut(lines, word, part.AddressBits);
    ShiftOut(lines, value, WORD_BITS);
    bool is_ready = WaitUntilReady(lines);
    Select(lines);
    ShiftOut(lines, part.DisableWrites, OPCODE_BITS + part.AddressBits);
    // Only after a write is a part sure to tell that it is ready.
    is_ready = WaitUntilReady(lines) || is_ready;
    Finish(lines);

    uint16_t stored = 0;
    status = lines.Status;
    if (status == VEK_SUCCESS) status = _VekK20xReadEeprom16(handle, word, &stored);
    if (status != VEK_SUCCESS) return status;
    return is_ready && stored == value ? VEK_SUCCESS : VEK_EEPROM_WRITE_FAILED;
}

VEK_STATUS CalculateEepromChecksum(VEK_ADAPTER_HANDLE handle, uint16_t* checksum) {
    if (checksum == nullptr) return VEK_INVALID_PARAMETER;
    *checksum = SUM;
    VEK_STATUS status = CheckWord(handle, 0);
    for (uint32_t word = 0; status == VEK_SUCCESS && word + 1 < KnownWordCount(handle); ++word) {
        uint16_t value = 0;
        status = _VekK20xReadEeprom16(handle, word, &value);
        *checksum -= value;
    }
    return status;
}

VEK_STATUS UpdateEepromChecksum(VEK_ADAPTER_HANDLE handle) {
    const VEK_STATUS status =
        _VekSealEeprom(handle, KnownWordCount(handle) - 1, CalculateEepromChecksum, WriteEeprom16,
                       _VekK20xReadEeprom16, VEK_EEPROM_WRITE_FAILED);
    uint16_t first = 0;
    (void)_VekK20xReadEeprom16(handle, 0, &first);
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
    LINES lines = LinesOf(handle);
    Begin(lines);
    ShiftOut(lines, OPCODE_READ, OPCODE_BITS);
    uint32_t size = 1;
    lines.Read();
    do {
        size *= 2;
        lines.Set(MICROWIRE_INPUT, 0).Set(MICROWIRE_OUTPUT, 1).Write(kEdgeUs);
        PulseClock(lines);
        lines.Read();
    } while (size <= kLargePart.Words && lines.Output());

    for (uint32_t bit = 0; bit < WORD_BITS; ++bit) {
        lines.Value = 0;
        lines.Set(MICROWIRE_CLOCK, 1).Write(kEdgeUs);
        lines.Read();
        VekDelayMicroseconds(kEdgeUs);
        lines.Value = 0;
        lines.Write(kEdgeUs);
    }
    Finish(lines);
    size = std::min<uint32_t>(size, kLargePart.Words);
    // Another size means that the part has missed an edge of the clock.
    const bool is_certain =
        lines.Status == VEK_SUCCESS && (size == kSmallPart.Words || size == kLargePart.Words);
    return is_certain ? static_cast<uint16_t>(size) : 0;
}

VEK_STATUS _VekK20xReadEeprom16(VEK_ADAPTER_HANDLE handle, uint32_t word, uint16_t* value) {
    if (handle == nullptr || value == nullptr) return VEK_INVALID_PARAMETER;
    const VEK_STATUS status = CheckWord(handle, word);
    if (status != VEK_SUCCESS) return status;
    LINES lines = LinesOf(handle);
    Begin(lines);
    ShiftOut(lines, OPCODE_READ, OPCODE_BITS);
    ShiftOut(lines, word, PartOf(handle).AddressBits);
    const uint16_t read = ShiftIn(lines);
    Finish(lines);
    if (lines.Status == VEK_SUCCESS) *value = read;
    return lines.Status;
}

VEK_STATUS _VekK20xReadAdapterMacAddress(VEK_ADAPTER_HANDLE handle, uint8_t* address) {
    if (address == nullptr) return VEK_INVALID_PARAMETER;
    VEK_STATUS status = VEK_SUCCESS;
    for (uint32_t word = 0; word < ADDRESS_WORDS; ++word) {
        uint16_t value = 0;
        status = VekFirstFailure(status, _VekK20xReadEeprom16(handle, word, &value));
        VekDebugPrint(VEK_TRACE_START, "%d) offset = %d, EepromWord = %04X\n", 2 * word, word,
                      value);
        address[2 * word] = static_cast<uint8_t>(value);
        address[2 * word + 1] = static_cast<uint8_t>(value >> 8);
    }
    VekDebugPrint(VEK_TRACE_START, "%s: MacAddress = %02X-%02X-%02X-%02X-%02X-%02X\n", __func__,
                  address[0], address[1], address[2], address[3], address[4], address[5]);
    return status;
}

bool _VekK20xIsEepromWord13Valid(VEK_ADAPTER_HANDLE handle) {
    uint16_t value = 0;
    (void)_VekK20xReadEeprom16(handle, WORD_13, &value);
    return GetBits(value, WORD_13_SIGNATURE) == SIGNATURE_VALID;
}
