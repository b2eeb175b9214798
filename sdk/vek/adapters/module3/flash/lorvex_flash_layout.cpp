#include "module3/flash/lorvex_flash_layout.h"

#include "adapter.h"
#include "module3/hardware/common/lorvex_words.h"
#include "module3/lorvex_adapter.h"
#include "storage/flash_transfer.h"
#include "storage/image_helpers.h"

namespace {

constexpr uint32_t FLA_SECOND_BANK = 1u << 25;  // mac_regs->flash_access

constexpr uint32_t MODULE_SIZE_V344 = 0x4'0000;
constexpr uint32_t OPTION_ROM_SIZE_V344 = 0x8'0000;
constexpr uint32_t EMBEDDED_MODULE_SIZE = 0x2000;
constexpr uint32_t LEADING_BLOCK_V345A = 0x1000;

constexpr uint16_t ERASED_POINTER = 0xFFFF;
constexpr uint32_t BANK_OPTIONS_BYTE = 33;
constexpr uint8_t BANK_WITHOUT_OPTION_ROM = 1u << 3;

constexpr uint8_t NO_POINTER_WORD = 0;

struct LAYOUT {
    uint32_t BankSize;
    uint8_t FirmwarePointer;
    uint8_t FreeAreaPointer;
};

constexpr LAYOUT kV344 = {LORVEX_BANK_SIZE_V344, LORVEX_FIRMWARE_POINTER_V344,
                          LORVEX_FREE_AREA_POINTER_V344};
constexpr LAYOUT kV345 = {LORVEX_BANK_SIZE_V345, LORVEX_FIRMWARE_POINTER_V345,
                          LORVEX_FREE_AREA_POINTER_V345};

// For the four modules that lie where the shadow RAM says.
constexpr uint8_t PointerWord(const LAYOUT& layout, uint32_t module) {
    switch (module) {
        case VEK_FLASH_MODULE_OPTION_ROM:
            return LORVEX_OPTION_ROM_POINTER;
        case LORVEX_MODULE_PHY:
            return LORVEX_PHY_POINTER;
        case VEK_FLASH_MODULE_FIRMWARE:
            return layout.FirmwarePointer;
        case LORVEX_MODULE_FREE_AREA:
            return layout.FreeAreaPointer;
    }
    return NO_POINTER_WORD;
}

VEK_STATUS GivePointerWord(uint8_t word, uint8_t* pointer_word) {
    if (pointer_word == nullptr || word == NO_POINTER_WORD) return VEK_INVALID_PARAMETER;
    *pointer_word = word;
    return VEK_SUCCESS;
}

VEK_STATUS FollowPointer(VEK_ADAPTER_HANDLE handle, uint8_t word, bool zero_is_corrupt,
                         uint32_t* offset) {
    if (word == NO_POINTER_WORD) return VEK_INVALID_PARAMETER;
    uint16_t pointer = 0;
    const VEK_STATUS status = VekReadEeprom16(handle, word, &pointer);
    if (status != VEK_SUCCESS) return status;
    if (pointer == ERASED_POINTER || (pointer == 0 && zero_is_corrupt)) {
        return VekTraceFailure(VEK_SHADOW_RAM_POINTERS_CORRUPT, VEK_TRACE_FLASH,
                               "Shadow RAM pointer corrupted!\n");
    }
    *offset = LorvexModuleOffset(pointer);
    return VEK_SUCCESS;
}

VEK_STATUS GetOptionRomSize(VEK_ADAPTER_HANDLE handle, uint32_t flash_size, uint32_t* size) {
    *size = OPTION_ROM_SIZE_V344;
    uint32_t offset = 0;
    const VEK_STATUS status =
        _VekLorvexReadFlashModuleOffset(handle, VEK_FLASH_MODULE_OPTION_ROM, &offset);
    if (status != VEK_SUCCESS || RangeFits(offset, *size, flash_size)) return status;
    *size = LengthBelow(offset, *size, flash_size);
    if (*size == 0) return VEK_SHADOW_RAM_POINTERS_CORRUPT;
    VekDebugPrint(VEK_TRACE_FLASH, "Warning! OROM size decreased to 0x%x", *size);
    return VEK_SUCCESS;
}

// `read_sectors(&word)` fetches the size of the free area, for the modules that have that size.
template <typename Read>
VEK_STATUS GetSizeOfV345(uint32_t module, uint32_t* size, const char* corrupt, Read read_sectors) {
    if (size == nullptr) return VEK_INVALID_PARAMETER;
    if (module == VEK_FLASH_MODULE_SHADOW_RAM || module == LORVEX_MODULE_EMBEDDED) {
        *size = module == LORVEX_MODULE_EMBEDDED ? EMBEDDED_MODULE_SIZE : LORVEX_BANK_SIZE_V345;
        return VEK_SUCCESS;
    }
    if (PointerWord(kV345, module) == NO_POINTER_WORD) return VEK_INVALID_PARAMETER;
    uint16_t sectors = 0;
    const VEK_STATUS status = read_sectors(&sectors);
    if (status != VEK_SUCCESS) return status;
    if (lorvex_is_pointer_unset(sectors)) {
        return VekTraceFailure(VEK_SHADOW_RAM_POINTERS_CORRUPT, VEK_TRACE_FLASH, "%s", corrupt);
    }
    *size = sectors * LORVEX_SECTOR_SIZE;
    return VEK_SUCCESS;
}

VEK_STATUS FindOptionRomOfV345(VEK_ADAPTER_HANDLE handle) {
    uint32_t offset = 0;
    return _VekV345GetFlashModuleOffset(handle, VEK_FLASH_MODULE_OPTION_ROM, &offset);
}

// ---- Images

struct SPAN {
    uint8_t* Bytes = nullptr;
    uint32_t Length = 0;
};

VEK_STATUS BadImage(const char* why) {
    return VekTraceFailure(VEK_FLASH_IMAGE_BAD, VEK_TRACE_FLASH, "%s", why);
}

VEK_STATUS EmptyModule(uint32_t module) {
    return VekTraceFailure(VEK_FLASH_REGION_EMPTY, VEK_TRACE_FLASH,
                           "Pointer for module %d is empty\n", module);
}

VEK_STATUS Locate(const LAYOUT& layout, SPAN image, uint32_t module, uint32_t size, SPAN* found) {
    if (image.Length < 2 * layout.BankSize) return BadImage("Given image is too small!\n");
    uint8_t* bank = image.Bytes + (LorvexIsBankValid(image.Bytes[0]) ? 0 : layout.BankSize);
    if (!LorvexIsBankValid(bank[0])) return BadImage("No valid Shadow RAM bank found in image!\n");
    if (module == VEK_FLASH_MODULE_SHADOW_RAM) {
        *found = {bank, size};
        return VEK_SUCCESS;
    }

    // An image carries the embedded variants' module in its free area.
    const bool is_embedded = module == LORVEX_MODULE_EMBEDDED;
    const uint16_t pointer = is_embedded ? ImageWord(image.Bytes, layout.FreeAreaPointer)
                                         : ImageWord(bank, PointerWord(layout, module));
    const bool is_left_out = &layout == &kV345 && module == VEK_FLASH_MODULE_OPTION_ROM &&
                             (bank[BANK_OPTIONS_BYTE] & BANK_WITHOUT_OPTION_ROM) != 0;
    if (is_left_out || lorvex_is_pointer_unset(pointer)) return EmptyModule(module);
    const uint32_t offset = LorvexModuleOffset(pointer);
    if (!RangeFits(offset, size, image.Length)) {
        return BadImage(
            "Corrupted image detected!\nModuleOffset + ModuleSize exceeds buffer size\n");
    }
    if (is_embedded && image.Bytes[offset] == ERASED_FLASH_BYTE) return EmptyModule(module);
    *found = {image.Bytes + offset, size};
    return VEK_SUCCESS;
}

VEK_STATUS LocateOfV344(VEK_ADAPTER_HANDLE handle, SPAN image, uint32_t module, SPAN* found) {
    uint32_t size = 0;
    const VEK_STATUS status = VekGetFlashModuleSize(handle, module, &size);
    SPAN in_image;
    const VEK_STATUS located = Locate(kV344, image, module, size, &in_image);
    // Without an option ROM on the adapter there is no size, and an image without one needs none.
    if (status != VEK_SUCCESS && located != VEK_FLASH_REGION_EMPTY) return status;
    if (located == VEK_SUCCESS) *found = in_image;
    return located;
}

VEK_STATUS LocateOfV345(VEK_ADAPTER_HANDLE handle, SPAN image, uint32_t module, SPAN* found) {
    uint32_t size = 0;
    const VEK_STATUS status =
        VekReadFlashModuleSizeField(handle, module, image.Bytes, image.Length, &size);
    if (status != VEK_SUCCESS) return status;
    if (handle->MacType == VEK_MAC_V345EM_A && image.Length >= LEADING_BLOCK_V345A &&
        !LorvexIsBankValid(image.Bytes[0])) {
        image = {image.Bytes + LEADING_BLOCK_V345A, image.Length - LEADING_BLOCK_V345A};
    }
    return Locate(kV345, image, module, size, found);
}

VEK_STATUS GetModule(decltype(LocateOfV344) locate, VEK_ADAPTER_HANDLE handle, uint32_t module,
                     SPAN image, uint8_t** module_data, uint32_t* module_length,
                     const char* function = __builtin_FUNCTION()) {
    SPAN found;
    VEK_STATUS status = VEK_INVALID_PARAMETER;
    if (VekIsFlashModuleSupported(handle, module) && image.Bytes != nullptr &&
        module_data != nullptr) {
        status = locate(handle, image, module, &found);
    }
    if (module_data != nullptr) *module_data = found.Bytes;
    if (module_length != nullptr) *module_length = found.Length;
    return VekTraceFailure(status, VEK_TRACE_FLASH, "Error: %s returned %x\n", function, status);
}

}  // namespace

uint8_t _VekLorvexIsFlashModuleSupported(VEK_ADAPTER_HANDLE handle, uint32_t module) {
    return module == VEK_FLASH_MODULE_SHADOW_RAM || PointerWord(kV344, module) != NO_POINTER_WORD;
}

VEK_STATUS _VekLorvexGetFlashModulePointer(VEK_ADAPTER_HANDLE handle, uint32_t module,
                                           uint8_t* pointer_word) {
    return GivePointerWord(PointerWord(kV344, module), pointer_word);
}

VEK_STATUS _VekLorvexReadFlashModuleOffset(VEK_ADAPTER_HANDLE handle, uint32_t module,
                                           uint32_t* offset) {
    if (offset == nullptr) return VEK_INVALID_PARAMETER;
    if (module != VEK_FLASH_MODULE_SHADOW_RAM) {
        return FollowPointer(handle, PointerWord(kV344, module), true, offset);
    }
    const uint32_t access =
        _VekReadMacRegister32Value(handle, _VekLorvexHw(handle)->mac_regs->flash_access);
    *offset = (access & FLA_SECOND_BANK) != 0 ? LORVEX_BANK_SIZE_V344 : 0;
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexGetFlashModuleSize(VEK_ADAPTER_HANDLE handle, uint32_t module,
                                        uint32_t* size) {
    return _VekLorvexReadFlashModuleSizeField(handle, module, nullptr, handle->Flash.FlashSize,
                                              size);
}

VEK_STATUS _VekLorvexReadFlashModuleSizeField(VEK_ADAPTER_HANDLE handle, uint32_t module,
                                              const uint8_t* image, uint32_t flash_size,
                                              uint32_t* size) {
    if (size == nullptr || !_VekLorvexIsFlashModuleSupported(handle, module)) {
        return VEK_INVALID_PARAMETER;
    }
    if (module == VEK_FLASH_MODULE_OPTION_ROM) return GetOptionRomSize(handle, flash_size, size);
    *size = module == VEK_FLASH_MODULE_SHADOW_RAM ? LORVEX_BANK_SIZE_V344 : MODULE_SIZE_V344;
    return VEK_SUCCESS;
}

uint8_t _VekV345IsFlashModuleSupported(VEK_ADAPTER_HANDLE handle, uint32_t module) {
    if (module == VEK_FLASH_MODULE_OPTION_ROM) return FindOptionRomOfV345(handle) == VEK_SUCCESS;
    return module == VEK_FLASH_MODULE_SHADOW_RAM || PointerWord(kV345, module) != NO_POINTER_WORD;
}

uint8_t _VekV345EMIsFlashModuleSupported(VEK_ADAPTER_HANDLE handle, uint32_t module) {
    if (module == LORVEX_MODULE_EMBEDDED) return true;
    return module != LORVEX_MODULE_PHY && _VekV345IsFlashModuleSupported(handle, module);
}

VEK_STATUS _VekV345GetFlashModulePointer(VEK_ADAPTER_HANDLE handle, uint32_t module,
                                         uint8_t* pointer_word) {
    return GivePointerWord(
        module == LORVEX_MODULE_EMBEDDED ? kV345.FreeAreaPointer : PointerWord(kV345, module),
        pointer_word);
}

VEK_STATUS _VekV345GetFlashModuleOffset(VEK_ADAPTER_HANDLE handle, uint32_t module,
                                        uint32_t* offset) {
    if (offset == nullptr) return VEK_INVALID_PARAMETER;
    if (module != VEK_FLASH_MODULE_SHADOW_RAM) {
        return FollowPointer(handle, PointerWord(kV345, module), false, offset);
    }
    *offset = 0;
    return VEK_SUCCESS;
}

VEK_STATUS _VekV345GetFlashModuleSize(VEK_ADAPTER_HANDLE handle, uint32_t module, uint32_t* size) {
    return GetSizeOfV345(module, size, "Shadow RAM FPA size corrupted!\n", [&](uint16_t* sectors) {
        return VekReadEeprom16(handle, LORVEX_FREE_AREA_SIZE_V345, sectors);
    });
}

VEK_STATUS _VekV345ReadFlashModuleSizeField(VEK_ADAPTER_HANDLE handle, uint32_t module,
                                            const uint8_t* image, uint32_t length, uint32_t* size) {
    const auto read_sectors = [&](uint16_t* sectors) {
        uint8_t* bank = nullptr;
        const VEK_STATUS status =
            _VekV345GetModuleFromComboImage(handle, VEK_FLASH_MODULE_SHADOW_RAM,
                                            const_cast<uint8_t*>(image), length, &bank, nullptr);
        if (status == VEK_SUCCESS) *sectors = ImageWord(bank, LORVEX_FREE_AREA_SIZE_V345);
        return status;
    };
    return GetSizeOfV345(module, size, "Shadow RAM FPA size offset corrupted!\n", read_sectors);
}

VEK_STATUS _VekV344GetModuleFromComboImage(VEK_ADAPTER_HANDLE handle, uint32_t module,
                                           uint8_t* image, uint32_t length, uint8_t** module_data,
                                           uint32_t* module_length) {
    return GetModule(LocateOfV344, handle, module, {image, length}, module_data, module_length);
}

VEK_STATUS _VekV345GetModuleFromComboImage(VEK_ADAPTER_HANDLE handle, uint32_t module,
                                           uint8_t* image, uint32_t length, uint8_t** module_data,
                                           uint32_t* module_length) {
    return GetModule(LocateOfV345, handle, module, {image, length}, module_data, module_length);
}

VEK_STATUS _VekLorvexListImageModules(VEK_ADAPTER_HANDLE handle, FLASH_MODULE_LIST* list) {
    *list = {};
    for (uint32_t module = 1; module <= VEK_FLASH_MODULE_LAST_IN_IMAGE; module++) {
        if (module == VEK_FLASH_MODULE_OPTION_ROM && handle->MacType >= VEK_MAC_V345) {
            const VEK_STATUS status = FindOptionRomOfV345(handle);
            if (status == VEK_SHADOW_RAM_POINTERS_CORRUPT) continue;
            if (status != VEK_SUCCESS) return status;
        } else if (!VekIsFlashModuleSupported(handle, module)) {
            continue;
        }
        list->Modules[list->Count++] = module;
    }
    return VEK_SUCCESS;
}
