#include "module5/flash/brenq_blank_flash.h"

#include <iterator>
#include <span>

#include "adapter.h"
#include "module5/brenq_adapter.h"
#include "module5/flash/brenq_flash.h"
#include "module5/flash/brenq_flash_modules.h"
#include "module5/flash/brenq_integrated_flash.h"
#include "module5/hardware/brenq_nvm.h"
#include "module5/hardware/brenq_registers.h"
#include "module5/shadow_ram/brenq_mac_addresses.h"
#include "storage/image_helpers.h"
#include "vek/os.h"

namespace {

constexpr uint32_t kWordBytes = sizeof(uint16_t);
constexpr uint32_t kSectorBytes = BRENQ_NVM_SECTOR_WORDS * kWordBytes;

// By the number of the section.
constexpr uint8_t kSectionPointerWords[] = {
    0x06, 0x0A, 0x0D, 0x37, 0x28, 0x27, 0x16, 0x30, 0x31, 0x2F, 0x17, 0x08,
    0x38, 0x3C, 0x3B, 0x4A, 0x48, 0x07, 0x3E, 0x03, 0x04, 0x09, 0x0E, 0x0F,
    0x46, 0x05, 0x0B, 0x40, 0x42, 0x44, 0x4B, 0x4D, 0x49, 0x4E,
};
constexpr uint32_t kVpdSection = 9;
constexpr uint32_t kAlternateAutoLoadSection = 18;

// After a failure the contents of an erased sector exist in memory only, so they are written again.
constexpr uint32_t kSectorTries = 2;

// 200 reads.
constexpr REGISTER_STEP kWaitForSectorErase =
    WaitFor(BRENQ_FLASH_CONTROL, BRENQ_FLASH_CONTROL_FL_BUSY, 0, 1'990'000, 10'000);

// The number of the bank's word at a flash offset; past its words for an offset outside of it.
uint32_t WordInBank(uint32_t base, uint32_t offset) {
    return offset >= base ? (offset - base) / kWordBytes : BRENQ_NVM_BANK_WORDS;
}

// ---- Changing words

struct SECTOR_MESSAGES {
    const char* ReadFailed;
    const char* WriteFailed;
};
constexpr SECTOR_MESSAGES kFieldMessages = {"ERROR: Failed to read Flash sector\n",
                                            "ERROR: Failed to replace Flash sector\n"};
constexpr SECTOR_MESSAGES kChecksumMessages = {"ERROR: Failed to read flash sector\n",
                                               "ERROR: Failed to write new checksum\n"};

struct SECTOR_BUFFER {
    uint32_t Number = UINT32_MAX;  // none yet
    uint8_t Bytes[kSectorBytes];

    bool Holds(uint32_t offset) const { return Number == offset / kSectorBytes; }
    uint8_t* At(uint32_t offset) { return &Bytes[offset % kSectorBytes]; }
};

VEK_STATUS LoadSector(VEK_ADAPTER_HANDLE handle, uint32_t offset, SECTOR_BUFFER* sector) {
    if (sector->Holds(offset)) return VEK_SUCCESS;
    sector->Number = offset / kSectorBytes;
    uint32_t size = sizeof sector->Bytes;
    return _VekBrenqReadFlashSector(handle, sector->Number, sector->Bytes, &size);
}

VEK_STATUS StoreSector(VEK_ADAPTER_HANDLE handle, const SECTOR_BUFFER& sector) {
    const auto write = handle->MacType > VEK_MAC_BRENQ_DISCRETE ? _VekWqkWriteFlashSector
                                                                : _VekBrenqWriteFlashSector;
    return write(handle, sector.Number, sector.Bytes, sizeof sector.Bytes);
}

struct WORD_CHANGE {
    uint32_t Offset;  // even
    uint16_t Value;
};

// Changes that follow each other in one sector share its rewrite.
VEK_STATUS ChangeWords(VEK_ADAPTER_HANDLE handle, std::span<const WORD_CHANGE> changes,
                       const SECTOR_MESSAGES& messages) {
    SECTOR_BUFFER sector;
    for (size_t i = 0; i < changes.size(); ++i) {
        VEK_STATUS status = LoadSector(handle, changes[i].Offset, &sector);
        if (status != VEK_SUCCESS)
            return VekTraceFailure(status, VEK_TRACE_FLASH, "%s", messages.ReadFailed);
        uint8_t* bytes = sector.At(changes[i].Offset);
        bytes[0] = static_cast<uint8_t>(changes[i].Value);
        bytes[1] = static_cast<uint8_t>(changes[i].Value >> 8);
        if (i + 1 < changes.size() && sector.Holds(changes[i + 1].Offset)) continue;
        status = StoreSector(handle, sector);
        if (status != VEK_SUCCESS)
            return VekTraceFailure(status, VEK_TRACE_FLASH, "%s", messages.WriteFailed);
    }
    return VEK_SUCCESS;
}

// ---- Immediate fields

// The words behind the module's length word, which are pairs of ID and value.
struct FIELD_PAIRS {
    uint32_t Start;
    uint32_t End;
};

VEK_STATUS FindFieldPairs(VEK_ADAPTER_HANDLE handle, FIELD_PAIRS* pairs) {
    uint32_t base = 0;
    VEK_STATUS status = _VekBrenqBlankFlashGetShadowRamOffset(handle, &base);
    if (status != VEK_SUCCESS) return status;
    uint16_t pointer = 0;
    status = VekReadFlash16(handle, base + BRENQ_NVM_WORD_IMMEDIATE_FIELDS_POINTER * kWordBytes,
                            &pointer);
    if (status != VEK_SUCCESS) {
        return VekTraceFailure(status, VEK_TRACE_FLASH,
                               "ERROR: Failed to get Immediate Fiels module offset\n");
    }
    if (_VekBrenqPointsNowhere(pointer)) {
        return VekTraceFailure(VEK_NOT_SUPPORTED_IN_MODE, VEK_TRACE_EEPROM,
                               "ERROR: Invalid Immediate Field module pointer\n");
    }
    const bool in_bank = pointer < BRENQ_NVM_POINTER_COUNTS_SECTORS;
    const uint32_t module = in_bank ? base + pointer * kWordBytes
                                    : (pointer - BRENQ_NVM_POINTER_COUNTS_SECTORS) * kSectorBytes;
    uint16_t length = 0;
    status = VekReadFlash16(handle, module, &length);
    if (status != VEK_SUCCESS) {
        return VekTraceFailure(status, VEK_TRACE_FLASH,
                               "ERROR: Failed to get Immediate Fiels module size\n");
    }
    if (length == BRENQ_NVM_ERASED_WORD) return VEK_NOT_SUPPORTED_IN_MODE;
    pairs->Start = module + kWordBytes;
    pairs->End = pairs->Start + length * kWordBytes;
    if (in_bank && pairs->End > base + BRENQ_NVM_BANK_SIZE) pairs->End = base + BRENQ_NVM_BANK_SIZE;
    return VEK_SUCCESS;
}

VEK_STATUS FindFieldValue(VEK_ADAPTER_HANDLE handle, uint16_t field, uint32_t* value_offset) {
    FIELD_PAIRS pairs = {};
    VEK_STATUS status = FindFieldPairs(handle, &pairs);
    if (status != VEK_SUCCESS) return status;
    SECTOR_BUFFER sector;
    for (uint32_t id = pairs.Start; id + kWordBytes < pairs.End; id += 2 * kWordBytes) {
        status = LoadSector(handle, id, &sector);
        if (status != VEK_SUCCESS) {
            return VekTraceFailure(status, VEK_TRACE_FLASH, "%s", kFieldMessages.ReadFailed);
        }
        if (ImageWord(sector.At(id), 0) != field) continue;
        *value_offset = id + kWordBytes;
        return VEK_SUCCESS;
    }
    return VEK_NOT_SUPPORTED_IN_MODE;
}

// ---- MAC addresses

VEK_STATUS WriteAddressFields(VEK_ADAPTER_HANDLE handle, uint32_t kind, const uint8_t* address) {
    uint16_t field = 0;
    if (_VekBrenqGetImmediateFieldBase(handle, kind, &field) != VEK_SUCCESS) return VEK_SUCCESS;
    for (uint32_t word = 0; word < BRENQ_ADDRESS_WORDS; ++word) {
        const VEK_STATUS status =
            _VekBrenqUnlessFieldIsMissing(_VekBrenqBlankFlashWriteImmediateField(
                handle, field, _VekBrenqAddressWord(address, word)));
        if (status != VEK_SUCCESS) return status;
        field += BRENQ_ADDRESS_FIELD_STEP;
    }
    return VEK_SUCCESS;
}

VEK_STATUS PlanAddressChanges(VEK_ADAPTER_HANDLE handle, uint32_t kind, uint32_t index,
                              const uint8_t* address, WORD_CHANGE (&changes)[BRENQ_ADDRESS_WORDS]) {
    uint32_t base = 0;
    VEK_STATUS status = _VekBrenqBlankFlashGetShadowRamOffset(handle, &base);
    if (status != VEK_SUCCESS) return status;
    BRENQ_ADDRESS_PLACE place = {};
    status = _VekBrenqFindMacAddress({handle}, kind, index, &place);
    if (status != VEK_SUCCESS) return status;
    for (uint32_t word = 0; word < BRENQ_ADDRESS_WORDS; ++word) {
        if (place[word] >= BRENQ_NVM_BANK_WORDS) return VEK_EEPROM_INDEX_BAD;
        changes[word] = {base + place[word] * kWordBytes, _VekBrenqAddressWord(address, word)};
    }
    return VEK_SUCCESS;
}

// The part would wrap around, and a number too large for its field would reach the bit that erases
// everything.
bool IsSectorOfPart(VEK_ADAPTER_HANDLE handle, uint32_t sector) {
    return sector <= MaxBits(BRENQ_FLASH_CONTROL_SECTOR) &&
           sector < handle->Flash.FlashDeviceSize / kSectorBytes;
}

VEK_STATUS ProgramSector(VEK_ADAPTER_HANDLE handle, uint32_t sector, const uint8_t* data,
                         const char* caller) {
    for (uint32_t i = 0; i < kSectorBytes; ++i) {
        const VEK_STATUS status = _VekBrenqWriteFlash8(handle, sector * kSectorBytes + i, data[i]);
        if (status == VEK_SUCCESS) continue;
        return VekTraceFailure(status, VEK_TRACE_FLASH,
                               "%s: error writing sector: 0x%X, byte: 0x%X\n", caller, sector, i);
    }
    return VEK_SUCCESS;
}

}  // namespace

VEK_STATUS _VekBrenqBlankFlashGetShadowRamOffset(VEK_ADAPTER_HANDLE handle, uint32_t* base) {
    if (base == nullptr) {
        return VekTraceFailure(VEK_INVALID_PARAMETER, VEK_TRACE_FLASH,
                               "ERROR: Invalid parameter\n");
    }
    uint16_t first = 0;
    VEK_STATUS status = VekReadFlash16(handle, 0, &first);
    if (status != VEK_SUCCESS)
        return VekTraceFailure(status, VEK_TRACE_FLASH, "ERROR: Flash read failed\n");
    uint16_t second = 0;
    status = VekReadFlash16(handle, BRENQ_NVM_BANK_SIZE, &second);
    if (status != VEK_SUCCESS)
        return VekTraceFailure(status, VEK_TRACE_FLASH, "ERROR: flash read failed\n");
    if (_VekBrenqIsValidBank(first) && _VekBrenqIsValidBank(second)) {
        return VekTraceFailure(VEK_FLASH_INDEX_BAD, VEK_TRACE_FLASH,
                               "ERROR: both banks marked valid\n");
    }
    *base = _VekBrenqIsValidBank(first) ? 0 : BRENQ_NVM_BANK_SIZE;
    return VEK_SUCCESS;
}

VEK_STATUS _VekBrenqGetAutoGeneratedPointerWord(VEK_ADAPTER_HANDLE handle, uint32_t section,
                                                uint8_t* word) {
    if (section >= std::size(kSectionPointerWords) || word == nullptr) return VEK_INVALID_PARAMETER;
    *word = kSectionPointerWords[section];
    return VEK_SUCCESS;
}

VEK_STATUS _VekBrenqBlankFlashIsSectionInShadowRam(VEK_ADAPTER_HANDLE handle, uint16_t pointer,
                                                   uint32_t* sector) {
    if (sector == nullptr)
        return VekTraceFailure(VEK_INVALID_PARAMETER, VEK_TRACE_FLASH, "%s: invalid parameter\n",
                               __func__);
    *sector =
        pointer < BRENQ_NVM_POINTER_COUNTS_SECTORS ? 0 : pointer - BRENQ_NVM_POINTER_COUNTS_SECTORS;
    return VEK_SUCCESS;
}

VEK_STATUS _VekBrenqBlankFlashGetSectionPointer(VEK_ADAPTER_HANDLE handle, uint32_t section,
                                                uint32_t* offset) {
    if (offset == nullptr)
        return VekTraceFailure(VEK_INVALID_PARAMETER, VEK_TRACE_FLASH, "%s: invalid parameter\n",
                               __func__);
    uint32_t base = 0;
    VEK_STATUS status = _VekBrenqBlankFlashGetShadowRamOffset(handle, &base);
    if (status != VEK_SUCCESS)
        return VekTraceFailure(status, VEK_TRACE_FLASH, "%s: failed to get Shadow RAM pointer\n",
                               __func__);
    uint8_t word = 0;
    status = _VekBrenqGetAutoGeneratedPointerWord(handle, section, &word);
    if (status != VEK_SUCCESS) {
        return VekTraceFailure(status, VEK_TRACE_FLASH,
                               "%s: failed to get Auto Generated Pointers module pointer\n",
                               __func__);
    }
    uint16_t pointer = 0;
    status = VekReadFlash16(handle, base + word * kWordBytes, &pointer);
    if (status != VEK_SUCCESS)
        return VekTraceFailure(status, VEK_TRACE_FLASH, "%s: flash read failed\n", __func__);
    uint32_t sector = 0;
    status = _VekBrenqBlankFlashIsSectionInShadowRam(handle, pointer, &sector);
    if (status != VEK_SUCCESS)
        return VekTraceFailure(status, VEK_TRACE_FLASH, "%s: error recognizing module pointer\n",
                               __func__);
    *offset = sector != 0 ? sector * kSectorBytes : base + pointer * kWordBytes;
    return VEK_SUCCESS;
}

VEK_STATUS _VekBrenqBlankFlashCalculateChecksum(VEK_ADAPTER_HANDLE handle, uint16_t* checksum) {
    VekTraceEntry();
    uint32_t base = 0;
    VEK_STATUS status = _VekBrenqBlankFlashGetShadowRamOffset(handle, &base);
    if (status != VEK_SUCCESS) {
        return VekTraceFailure(status, VEK_TRACE_FLASH, "Failed to get Shadow RAM pointer\n");
    }
    uint32_t vpd = 0;
    status = _VekBrenqBlankFlashGetSectionPointer(handle, kVpdSection, &vpd);
    if (status != VEK_SUCCESS)
        return VekTraceFailure(status, VEK_TRACE_FLASH, "Failed to get VPD pointer\n");
    uint32_t auto_load = 0;
    status = _VekBrenqBlankFlashGetSectionPointer(handle, kAlternateAutoLoadSection, &auto_load);
    if (status != VEK_SUCCESS) {
        return VekTraceFailure(status, VEK_TRACE_FLASH,
                               "Failed to get PCIe ALT Auto-Load pointer\n");
    }

    uint16_t sum = 0;
    for (uint32_t word = 0; word < BRENQ_NVM_BANK_WORDS; ++word) {
        if (!brenq_nvm_word_is_summed(word, WordInBank(base, vpd), WordInBank(base, auto_load))) {
            continue;
        }
        const uint32_t offset = base + word * kWordBytes;
        uint16_t value = 0;
        status = _VekBrenqReadFlash16(handle, offset, &value);
        if (status != VEK_SUCCESS) {
            return VekTraceFailure(status, VEK_TRACE_FLASH, "Failed to read flash at offset: %x\n",
                                   offset);
        }
        sum += value;
    }
    *checksum = BRENQ_NVM_CHECKSUM_TOTAL - sum;
    return VEK_SUCCESS;
}

VEK_STATUS _VekBrenqBlankFlashUpdateChecksum(VEK_ADAPTER_HANDLE handle) {
    VekTraceEntry();
    uint32_t base = 0;
    VEK_STATUS status = _VekBrenqBlankFlashGetShadowRamOffset(handle, &base);
    if (status != VEK_SUCCESS) {
        return VekTraceFailure(status, VEK_TRACE_FLASH, "ERROR: Failed to get ShadowRam pointer\n");
    }
    WORD_CHANGE change = {base + BRENQ_NVM_WORD_CHECKSUM * kWordBytes, 0};
    status = _VekBrenqBlankFlashCalculateChecksum(handle, &change.Value);
    if (status != VEK_SUCCESS) {
        return VekTraceFailure(status, VEK_TRACE_FLASH, "ERROR: Failed calculate checksum\n");
    }
    return ChangeWords(handle, {&change, 1}, kChecksumMessages);
}

VEK_STATUS _VekBrenqBlankFlashWriteImmediateField(VEK_ADAPTER_HANDLE handle, uint16_t field,
                                                  uint16_t value) {
    VekTraceEntry();
    uint16_t structure = 0;
    VEK_STATUS status = _VekBrenqGetNvmMapVersion(handle, nullptr, &structure, nullptr, 0);
    if (status != VEK_SUCCESS) return status;
    if (structure >= BRENQ_NVM_FIRST_FLAT_STRUCTURE) return VEK_NOT_SUPPORTED_IN_MODE;
    WORD_CHANGE change = {0, value};
    status = FindFieldValue(handle, field, &change.Offset);
    return status != VEK_SUCCESS ? status : ChangeWords(handle, {&change, 1}, kFieldMessages);
}

VEK_STATUS _VekBrenqBlankFlashWriteMacAddressByIndex(VEK_ADAPTER_HANDLE handle, uint32_t kind,
                                                     const uint8_t* address, uint32_t index) {
    VekDebugPrint(VEK_TRACE_ENTRY, "Entering %s (MAC Address type: %d)\n", __func__, kind);
    // The place comes first, so that a wrong index changes no field.
    WORD_CHANGE changes[BRENQ_ADDRESS_WORDS] = {};
    VEK_STATUS status = PlanAddressChanges(handle, kind, index, address, changes);
    if (status != VEK_SUCCESS) {
        return VekTraceFailure(status, VEK_TRACE_FLASH,
                               "ERROR: Failed to get MAC address offset\n");
    }
    status = WriteAddressFields(handle, kind, address);
    return VekFirstFailure(status, ChangeWords(handle, changes, kFieldMessages));
}

VEK_STATUS _VekBrenqReadFlashSector(VEK_ADAPTER_HANDLE handle, uint32_t sector, uint8_t* buffer,
                                    uint32_t* size) {
    if (buffer == nullptr || size == nullptr || sector > UINT32_MAX / kSectorBytes) {
        return VekTraceFailure(VEK_INVALID_PARAMETER, VEK_TRACE_FLASH,
                               "_VekBrenqReadFlashSector error: Invalid argument\n");
    }
    if (*size < kSectorBytes) {
        return VekTraceFailure(VEK_FLASH_READ_FAILED, VEK_TRACE_FLASH,
                               "_VekBrenqReadFlashSector error: buffer too small\n");
    }
    *size = kSectorBytes;
    VEK_STATUS status = VEK_SUCCESS;
    for (uint32_t i = 0; i < kSectorBytes && status == VEK_SUCCESS; ++i) {
        status = VekReadFlash8(handle, sector * kSectorBytes + i, &buffer[i]);
    }
    return VekTraceFailure(status, VEK_TRACE_FLASH,
                           "_VekBrenqReadFlashSector error: flash read failed");
}

VEK_STATUS _VekBrenqEraseFlashSector(VEK_ADAPTER_HANDLE handle, uint32_t sector) {
    if (!IsSectorOfPart(handle, sector)) return VEK_INVALID_PARAMETER;
    if (_VekBrenqWaitForFlashIdle(handle, 0, 0)) {
        return VekTraceFailure(
            VEK_FLASH_WRITE_FAILED, VEK_TRACE_FLASH,
            "Flash is busy (or you are in the normal programming mode)and is not "
            "clearing. Erase did not succeed.\n");
    }
    const uint32_t command = PutBits(PutBits(0u, BRENQ_FLASH_CONTROL_SECTOR, sector),
                                     BRENQ_FLASH_CONTROL_ERASE_SECTOR, 1);
    const REGISTER_STEP steps[] = {
        Write(BRENQ_FLASH_CONTROL, command), kWaitForSectorErase,
        kWaitForSectorErase,  // a lost access reads as idle, and a busy part takes no bytes
    };
    return VekPlayRegisterSteps(handle, steps) == VEK_SUCCESS ? VEK_SUCCESS
                                                              : VEK_FLASH_WRITE_FAILED;
}

VEK_STATUS _VekBrenqWriteFlashSector(VEK_ADAPTER_HANDLE handle, uint32_t sector,
                                     const uint8_t* data, uint32_t length) {
    if (data == nullptr || length < kSectorBytes) {
        return VekTraceFailure(VEK_INVALID_PARAMETER, VEK_TRACE_FLASH, "%s: InvalidParameter\n",
                               __func__);
    }
    // Nothing is erased that could not be programmed again.
    if (!_VekBrenqBypassesFirmware(handle)) return VEK_NOT_IMPLEMENTED;
    VEK_STATUS status = VEK_SUCCESS;
    for (uint32_t tries = 0; tries < kSectorTries; ++tries) {
        status = _VekBrenqEraseFlashSector(handle, sector);
        if (status != VEK_SUCCESS) {
            return VekTraceFailure(status, VEK_TRACE_FLASH, "%s: error erasing sector: 0x%X\n",
                                   __func__, sector);
        }
        status = ProgramSector(handle, sector, data, __func__);
        if (status == VEK_SUCCESS) break;
    }
    return status;
}
