#include "module5/flash/brenq_flash_modules.h"

#include <algorithm>
#include <bit>
#include <iterator>

#include "module5/brenq_adapter.h"
#include "module5/hardware/brenq_nvm.h"
#include "storage/image_helpers.h"
#include "vek/os.h"
#include "vek/pci_ids.h"
#include "vek/registers.h"

namespace {

constexpr BIT_FIELD CONTROL_WORD_MARK = Bits(7, 6);
constexpr uint16_t kMarkValid = 1;

constexpr uint32_t kFirstFirmwareWithMetadata = 0x4'0016;
constexpr uint16_t kFirstNewMap[] = {0x1035, 0x1025};  // integrated controller, by revision
constexpr uint16_t kNoMapVersion = 0xFFFF;

constexpr uint32_t kSmall = 0x2000;
constexpr uint32_t kMedium = 0x2'0000;
constexpr uint32_t kLargeOfDiscrete = 0x12'2000;
constexpr uint32_t kLargeOfIntegrated = 0x13'8000;
constexpr uint32_t kLargeOfFlat = 0xA'F000;
constexpr uint32_t kFlatBody = 0x20'0000;
// In place of a size.
constexpr uint32_t kLarge = 1;          // one of the three above
constexpr uint32_t kBehindPointer = 2;  // the word behind the pointer word counts its pages

constexpr uint8_t kNoPointer = 0;
constexpr uint8_t kPointerOf10Or11 = 0x3D;  // the new map gives it to 11 and moves 10
constexpr uint8_t kNewPointerOf10 = 0x53;
constexpr uint8_t kMediumFpaPointer = 0x44;
constexpr uint8_t kMetadataPointer = 0x4D;

enum class PRESENT {
    NEVER,
    ALWAYS,
    ON_DISCRETE,
    ON_INTEGRATED,
    WITH_QLX_PHY,
    WITH_NEW_MAP,
    WITH_METADATA_FIRMWARE,
};

struct MODULE {
    uint32_t Number;
    PRESENT When;
    uint8_t Pointer;
    uint32_t Size;
    uint32_t Fpa;
};

constexpr MODULE kStructuredModules[] = {
    {VEK_FLASH_MODULE_SHADOW_RAM, PRESENT::ALWAYS, kNoPointer, BRENQ_NVM_BANK_SIZE,
     BRENQ_MODULE_NONE},
    {1, PRESENT::ON_DISCRETE, 0x03, kSmall, BRENQ_MODULE_SMALL_FPA},
    {2, PRESENT::ON_DISCRETE, 0x04, kSmall, BRENQ_MODULE_SMALL_FPA},
    {3, PRESENT::ALWAYS, 0x09, kSmall, BRENQ_MODULE_SMALL_FPA},
    {5, PRESENT::ALWAYS, 0x0E, kSmall, BRENQ_MODULE_SMALL_FPA},
    {6, PRESENT::ALWAYS, 0x0F, kSmall, BRENQ_MODULE_SMALL_FPA},
    {VEK_FLASH_MODULE_OPTION_ROM, PRESENT::ALWAYS, 0x05, kLarge, BRENQ_MODULE_LARGE_FPA},
    {8, PRESENT::ON_INTEGRATED, 0x0C, kLarge, BRENQ_MODULE_LARGE_FPA},
    {9, PRESENT::WITH_QLX_PHY, 0x4F, kMedium, BRENQ_MODULE_MEDIUM_FPA},
    {10, PRESENT::ON_INTEGRATED, kPointerOf10Or11, kSmall, BRENQ_MODULE_SMALL_FPA},
    {11, PRESENT::WITH_NEW_MAP, kPointerOf10Or11, kSmall, BRENQ_MODULE_SMALL_FPA},
    {BRENQ_MODULE_METADATA, PRESENT::WITH_METADATA_FIRMWARE, kMetadataPointer, kMedium,
     BRENQ_MODULE_MEDIUM_FPA},
    {BRENQ_MODULE_FLAT_BODY, PRESENT::NEVER, kNoPointer, kFlatBody, BRENQ_MODULE_NONE},
    {VEK_FLASH_MODULE_FIRMWARE, PRESENT::ALWAYS, 0x0B, kLarge, BRENQ_MODULE_LARGE_FPA},
    {BRENQ_MODULE_LARGE_FPA, PRESENT::ALWAYS, 0x40, kBehindPointer, BRENQ_MODULE_NONE},
    {BRENQ_MODULE_SMALL_FPA, PRESENT::ALWAYS, 0x46, kBehindPointer, BRENQ_MODULE_NONE},
    {BRENQ_MODULE_MEDIUM_FPA, PRESENT::ALWAYS, kMediumFpaPointer, kBehindPointer,
     BRENQ_MODULE_NONE},
    {BRENQ_MODULE_EXTRA_FPA, PRESENT::ALWAYS, 0x42, kBehindPointer, BRENQ_MODULE_NONE},
};

constexpr MODULE kFlatModules[] = {
    {VEK_FLASH_MODULE_SHADOW_RAM, PRESENT::ALWAYS, kNoPointer, BRENQ_NVM_BANK_SIZE,
     VEK_FLASH_MODULE_SHADOW_RAM},
    {VEK_FLASH_MODULE_OPTION_ROM, PRESENT::ALWAYS, 0x44, kLarge, VEK_FLASH_MODULE_OPTION_ROM},
    {BRENQ_MODULE_FLAT_BODY, PRESENT::ALWAYS, 0x42, kFlatBody, BRENQ_MODULE_FLAT_BODY},
};

constexpr uint32_t kPointerOfDiscreteOnly = 0x03;
constexpr uint8_t kPointerWords[] = {0x04, 0x05, 0x09, 0x0B, 0x0C, 0x0E, 0x0F,
                                     0x3D, 0x40, 0x42, 0x44, 0x46, 0x4D};

template <size_t N>
const MODULE* RowOf(const MODULE (&table)[N], uint32_t module) {
    const MODULE* row = std::ranges::find(table, module, &MODULE::Number);
    return row != std::end(table) ? row : nullptr;
}

bool IsIntegrated(VEK_ADAPTER_HANDLE handle) { return handle->MacType == VEK_MAC_BRENQ_INTEGRATED; }

// The first bank wins when both are valid.
VEK_STATUS ChooseBank(uint16_t first_control, uint16_t second_control, uint32_t* offset) {
    if (!_VekBrenqIsValidBank(first_control) && !_VekBrenqIsValidBank(second_control)) {
        return VekTraceFailure(VEK_FLASH_IMAGE_BAD, VEK_TRACE_FLASH,
                               "Error: Both SR basic banks are invalid. Status: %x\n",
                               VEK_FLASH_IMAGE_BAD);
    }
    *offset = _VekBrenqIsValidBank(first_control) ? 0 : BRENQ_NVM_BANK_SIZE;
    return VEK_SUCCESS;
}

// Either kind of pointer counts from the start of the flash or image, not from its bank.
VEK_STATUS FollowPointer(uint16_t pointer, uint32_t* offset) {
    if (_VekBrenqPointsNowhere(pointer)) {
        return VekTraceFailure(VEK_FLASH_INDEX_BAD, VEK_TRACE_FLASH,
                               "Error: Invalid module pointer. Status: %x\n", VEK_FLASH_INDEX_BAD);
    }
    const bool counts_pages = (pointer & BRENQ_NVM_POINTER_COUNTS_SECTORS) != 0;
    const uint32_t place = pointer & ~BRENQ_NVM_POINTER_COUNTS_SECTORS;
    *offset = place * (counts_pages ? BRENQ_FLASH_PAGE_SIZE : sizeof(uint16_t));
    return VEK_SUCCESS;
}

// ---- Which modules the device has

bool IsNewMapOfIntegrated(VEK_ADAPTER_HANDLE handle, uint16_t version) {
    const uint8_t revision = handle->Ids.RevisionId;
    return revision < std::size(kFirstNewMap) && version >= kFirstNewMap[revision];
}

VEK_STATUS HasNewMap(VEK_ADAPTER_HANDLE handle, bool* is_new) {
    *is_new = handle->MacType == VEK_MAC_BRENQ_DISCRETE;
    if (!IsIntegrated(handle)) return VEK_SUCCESS;
    uint16_t version = 0;
    const VEK_STATUS status = _VekBrenqGetNvmMapVersion(handle, &version, nullptr, nullptr, 0);
    *is_new = status == VEK_SUCCESS && IsNewMapOfIntegrated(handle, version);
    return status;
}

VEK_STATUS FirmwareKnowsMetadata(VEK_ADAPTER_HANDLE handle, bool* knows) {
    uint32_t version = 0;
    const VEK_STATUS status = _VekBrenqReadFirmwareModuleVersion(handle, &version);
    if (status != VEK_SUCCESS)
        return VekTraceFailure(status, VEK_TRACE_FLASH, "Can't read flash module.\n");
    const brenq_adminq_info& aq = _VekBrenqHw(handle)->aq;
    VekDebugPrint(VEK_TRACE_FLASH, "FW version from: structure: %X, flash: %X.\n",
                  uint32_t{aq.firmware_major} << 16 | aq.firmware_minor, version);
    *knows = IsIntegrated(handle) || version >= kFirstFirmwareWithMetadata;
    if (!*knows) {
        VekDebugPrint(VEK_TRACE_FLASH,
                      "WARNING: FW do not support ANVM images skipping Metadata module update.\n");
    }
    return VEK_SUCCESS;
}

VEK_STATUS Holds(VEK_ADAPTER_HANDLE handle, PRESENT condition, bool* holds) {
    *holds = false;
    switch (condition) {
        case PRESENT::NEVER:
            break;
        case PRESENT::ALWAYS:
            *holds = true;
            break;
        case PRESENT::ON_DISCRETE:
            *holds = handle->MacType == VEK_MAC_BRENQ_DISCRETE;
            break;
        case PRESENT::ON_INTEGRATED:
            *holds = IsIntegrated(handle);
            break;
        case PRESENT::WITH_QLX_PHY:
            *holds = handle->Ids.DeviceId == VEK_DEVICE_R864_P1 ||
                     handle->Ids.DeviceId == VEK_DEVICE_R864_P2;
            break;
        case PRESENT::WITH_NEW_MAP: {
            // An NVM that names no map has an old one.
            const VEK_STATUS status = HasNewMap(handle, holds);
            return status == VEK_FLASH_INDEX_BAD ? VEK_SUCCESS : status;
        }
        case PRESENT::WITH_METADATA_FIRMWARE:
            return FirmwareKnowsMetadata(handle, holds);
    }
    return VEK_SUCCESS;
}

// *row is null for a module that the device lacks, and after a failure.
VEK_STATUS LookUp(VEK_ADAPTER_HANDLE handle, uint32_t module, const MODULE** row) {
    *row = nullptr;
    bool flat = false;
    VEK_STATUS status = _VekBrenqIsFlatNvmImage(handle, &flat, nullptr, 0);
    if (status != VEK_SUCCESS) return status;
    const MODULE* candidate =
        flat ? RowOf(kFlatModules, module) : RowOf(kStructuredModules, module);
    if (candidate == nullptr) return VEK_SUCCESS;
    bool present = false;
    status = Holds(handle, candidate->When, &present);
    if (present) *row = candidate;
    return status;
}

VEK_STATUS Require(VEK_ADAPTER_HANDLE handle, uint32_t module, const MODULE** row) {
    const VEK_STATUS status = LookUp(handle, module, row);
    return status == VEK_SUCCESS && *row == nullptr ? VEK_INVALID_PARAMETER : status;
}

// ---- Sizes and places

VEK_STATUS GetLargeSize(VEK_ADAPTER_HANDLE handle, uint32_t* size) {
    bool flat = false;
    const VEK_STATUS status = _VekBrenqIsFlatNvmImage(handle, &flat, nullptr, 0);
    if (status != VEK_SUCCESS) return status;
    const uint32_t structured = IsIntegrated(handle) ? kLargeOfIntegrated : kLargeOfDiscrete;
    *size = flat ? kLargeOfFlat : structured;
    return VEK_SUCCESS;
}

VEK_STATUS ReadFpaSize(VEK_ADAPTER_HANDLE handle, const MODULE& fpa, uint32_t* size) {
    uint16_t pages = 0;
    const VEK_STATUS status = VekReadEeprom16(handle, fpa.Pointer + 1, &pages);
    if (status == VEK_SUCCESS) *size = pages * BRENQ_FLASH_PAGE_SIZE;
    return status;
}

VEK_STATUS FindBankInFlash(VEK_ADAPTER_HANDLE handle, uint32_t* offset, const char* caller) {
    uint16_t controls[2] = {};
    for (uint32_t bank = 0; bank < std::size(controls); ++bank) {
        const VEK_STATUS status =
            VekReadFlash16(handle, bank * BRENQ_NVM_BANK_SIZE, &controls[bank]);
        if (status == VEK_SUCCESS) continue;
        return VekTraceFailure(status, VEK_TRACE_FLASH,
                               "%s: ERROR - failed to read %s basic bank control word\n", caller,
                               bank == 0 ? "first" : "second");
    }
    return ChooseBank(controls[0], controls[1], offset);
}

VEK_STATUS CheckInImage(uint32_t offset, uint32_t size, uint32_t image_length) {
    if (RangeFits(offset, size, image_length)) return VEK_SUCCESS;
    return VekTraceFailure(VEK_INVALID_PARAMETER, VEK_TRACE_FLASH,
                           "Error: Module offset exceeds buffer size. Status: %x\n",
                           VEK_INVALID_PARAMETER);
}

VEK_STATUS FindInImage(VEK_ADAPTER_HANDLE handle, uint32_t module, const uint8_t* image,
                       uint32_t length, uint32_t* start) {
    VEK_STATUS status = CheckInImage(BRENQ_NVM_BANK_SIZE, sizeof(uint16_t), length);
    if (status != VEK_SUCCESS) return status;
    status = ChooseBank(ImageWord(image, 0), ImageWord(image + BRENQ_NVM_BANK_SIZE, 0), start);
    if (status != VEK_SUCCESS || module == VEK_FLASH_MODULE_SHADOW_RAM) return status;

    uint8_t pointer_word = 0;
    status = _VekBrenqGetFlashModulePointer(handle, module, &pointer_word);
    if (status != VEK_SUCCESS) return status;
    const uint32_t place = *start + pointer_word * sizeof(uint16_t);
    status = CheckInImage(place, sizeof(uint16_t), length);
    if (status != VEK_SUCCESS) return status;
    return FollowPointer(ImageValue<uint16_t>(image, place), start);
}

VEK_STATUS ReadImageType(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length,
                         uint16_t* type) {
    if (image == nullptr) return _VekBrenqGetNvmMapVersion(handle, nullptr, type, nullptr, 0);
    uint8_t* shadow_ram = nullptr;
    uint32_t size = 0;
    const VEK_STATUS status = _VekBrenqGetModuleFromComboImage(handle, VEK_FLASH_MODULE_SHADOW_RAM,
                                                               image, length, &shadow_ram, &size);
    if (status != VEK_SUCCESS) return status;
    return WithCopyOfWords(shadow_ram, size, [&](uint16_t* words, uint32_t word_count) {
        return _VekBrenqGetNvmMapVersion(handle, nullptr, type, words, word_count);
    });
}

}  // namespace

bool _VekBrenqIsValidBank(uint16_t control_word) {
    return GetBits(control_word, CONTROL_WORD_MARK) == kMarkValid;
}

uint8_t _VekBrenqIsFlashModuleSupported(VEK_ADAPTER_HANDLE handle, uint32_t module) {
    return _VekBrenqRequireFlashModule(handle, module) == VEK_SUCCESS;
}

VEK_STATUS _VekBrenqProbeFlashModule(VEK_ADAPTER_HANDLE handle, uint32_t module, bool* present) {
    const MODULE* row = nullptr;
    const VEK_STATUS status = LookUp(handle, module, &row);
    *present = row != nullptr;
    return status;
}

VEK_STATUS _VekBrenqListFlashModules(VEK_ADAPTER_HANDLE handle, FLASH_MODULE_LIST* list) {
    *list = {};
    for (const MODULE& row : kStructuredModules) {
        if (row.Number > VEK_FLASH_MODULE_LAST_IN_IMAGE) break;
        bool present = false;
        const VEK_STATUS status = _VekBrenqProbeFlashModule(handle, row.Number, &present);
        if (status != VEK_SUCCESS) return status;
        if (present) list->Modules[list->Count++] = row.Number;
    }
    return VEK_SUCCESS;
}

VEK_STATUS _VekBrenqRequireFlashModule(VEK_ADAPTER_HANDLE handle, uint32_t module) {
    const MODULE* row = nullptr;
    return Require(handle, module, &row);
}

VEK_STATUS _VekBrenqGetFlashModuleSize(VEK_ADAPTER_HANDLE handle, uint32_t module, uint32_t* size) {
    const MODULE* row = RowOf(kStructuredModules, module);
    if (row == nullptr || size == nullptr) return VEK_INVALID_PARAMETER;
    if (row->Size == kLarge) return GetLargeSize(handle, size);
    if (row->Size == kBehindPointer) return ReadFpaSize(handle, *row, size);
    *size = row->Size;
    return VEK_SUCCESS;
}

VEK_STATUS _VekBrenqGetFlashModulePointer(VEK_ADAPTER_HANDLE handle, uint32_t module,
                                          uint8_t* pointer_word) {
    if (pointer_word == nullptr) return VEK_INVALID_PARAMETER;
    const MODULE* row = nullptr;
    VEK_STATUS status = Require(handle, module, &row);
    if (status != VEK_SUCCESS) return status;
    if (row->Pointer == kNoPointer) return VEK_INVALID_PARAMETER;

    bool moved = false;
    if (row->Pointer == kPointerOf10Or11 && row->When != PRESENT::WITH_NEW_MAP) {
        status = HasNewMap(handle, &moved);
    }
    if (status == VEK_SUCCESS) *pointer_word = moved ? kNewPointerOf10 : row->Pointer;
    return status;
}

VEK_STATUS _VekBrenqGetFlashModuleOffset(VEK_ADAPTER_HANDLE handle, uint32_t module,
                                         uint32_t* offset) {
    if (offset == nullptr) return VEK_INVALID_PARAMETER;
    if (module == VEK_FLASH_MODULE_SHADOW_RAM) return FindBankInFlash(handle, offset, __func__);
    uint8_t pointer_word = 0;
    VEK_STATUS status = _VekBrenqGetFlashModulePointer(handle, module, &pointer_word);
    if (status != VEK_SUCCESS) return status;
    uint16_t pointer = 0;
    status = VekReadEeprom16(handle, pointer_word, &pointer);
    return status != VEK_SUCCESS ? status : FollowPointer(pointer, offset);
}

VEK_STATUS _VekBrenqGetFpaModule(VEK_ADAPTER_HANDLE handle, uint32_t module, uint32_t* fpa_module) {
    if (fpa_module == nullptr) return VEK_INVALID_PARAMETER;
    const MODULE* row = nullptr;
    const VEK_STATUS status = Require(handle, module, &row);
    if (status == VEK_SUCCESS && row->Fpa != BRENQ_MODULE_NONE) *fpa_module = row->Fpa;
    return status;
}

VEK_STATUS _VekBrenqReadFirmwareModuleVersion(VEK_ADAPTER_HANDLE handle, uint32_t* version) {
    uint8_t bytes[sizeof *version] = {};
    const VEK_STATUS status = VekReadFlashModule(
        handle, VEK_FLASH_MODULE_FIRMWARE, BRENQ_FIRMWARE_VERSION_OFFSET, bytes, sizeof bytes);
    if (status == VEK_SUCCESS) *version = std::rotl(ImageValue<uint32_t>(bytes, 0), 16);
    return status;
}

bool _VekBrenqIsFlashModulePointer(VEK_ADAPTER_HANDLE handle, uint32_t version, uint32_t word) {
    VekDebugPrint(VEK_TRACE_ENTRY | VEK_TRACE_EEPROM, "Entering %s.\n", __func__);
    if (!IsIntegrated(handle)) {
        if (word == kPointerOfDiscreteOnly) return true;
        if (word == kMetadataPointer || word == kMediumFpaPointer) {
            return version > kFirstFirmwareWithMetadata;
        }
    }
    return std::ranges::find(kPointerWords, word) != std::end(kPointerWords);
}

VEK_STATUS _VekBrenqGetModuleFromComboImage(VEK_ADAPTER_HANDLE handle, uint32_t module,
                                            uint8_t* image, uint32_t length, uint8_t** module_data,
                                            uint32_t* module_length) {
    if (module_data == nullptr || module_length == nullptr) return VEK_INVALID_PARAMETER;
    *module_data = nullptr;
    *module_length = 0;
    if (image == nullptr) return VEK_INVALID_PARAMETER;

    uint32_t start = 0;
    uint32_t size = 0;
    VEK_STATUS status = _VekBrenqRequireFlashModule(handle, module);
    if (status == VEK_SUCCESS) status = FindInImage(handle, module, image, length, &start);
    if (status == VEK_SUCCESS) status = _VekBrenqGetFlashModuleSize(handle, module, &size);
    if (status == VEK_SUCCESS) status = CheckInImage(start, size, length);
    if (status != VEK_SUCCESS) return status;
    *module_data = image + start;
    *module_length = size;
    return VEK_SUCCESS;
}

VEK_STATUS _VekBrenqCheckMapOfImage(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length) {
    if (!IsIntegrated(handle)) return VEK_SUCCESS;
    uint8_t* shadow_ram = nullptr;
    uint32_t size = 0;
    bool new_on_device = false;
    VEK_STATUS status = _VekBrenqGetModuleFromComboImage(handle, VEK_FLASH_MODULE_SHADOW_RAM, image,
                                                         length, &shadow_ram, &size);
    if (status == VEK_SUCCESS) status = HasNewMap(handle, &new_on_device);
    if (status != VEK_SUCCESS) return status;

    const uint16_t version = ImageWord(shadow_ram, BRENQ_NVM_WORD_MAP_VERSION);
    if (version == kNoMapVersion) return VEK_FLASH_INDEX_BAD;
    if (!IsNewMapOfIntegrated(handle, version)) {
        return new_on_device ? VEK_INVALID_PARAMETER : VEK_SUCCESS;
    }
    uint32_t start = 0;
    status = FollowPointer(ImageWord(shadow_ram, kNewPointerOf10), &start);
    return status != VEK_SUCCESS ? status : CheckInImage(start, kSmall, length);
}

VEK_STATUS _VekBrenqReadFlashModuleSizeField(VEK_ADAPTER_HANDLE handle, uint32_t module,
                                             const uint8_t* image, uint32_t length,
                                             uint32_t* size) {
    const MODULE* row = RowOf(kStructuredModules, module);
    if (row == nullptr || row->Size != kBehindPointer) {
        return _VekBrenqGetFlashModuleSize(handle, module, size);
    }
    const uint32_t word = row->Pointer + 1;
    if (image == nullptr || size == nullptr || word >= length / sizeof(uint16_t)) {
        return VEK_INVALID_PARAMETER;
    }
    *size = ImageWord(image, word) * BRENQ_FLASH_PAGE_SIZE;
    return VEK_SUCCESS;
}

VEK_STATUS _VekBrenqIsFlatNvmImage(VEK_ADAPTER_HANDLE handle, bool* flat, uint8_t* image,
                                   uint32_t length) {
    uint16_t type = 0;
    const VEK_STATUS status = ReadImageType(handle, image, length, &type);
    *flat = status == VEK_SUCCESS && type >= BRENQ_NVM_FIRST_FLAT_STRUCTURE;
    return status;
}
