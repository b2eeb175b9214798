#include "module0/flash/k461_flash_modules.h"

#include <algorithm>
#include <cstring>

#include "module0/eeprom/k30x_eeprom.h"
#include "module0/eeprom/k30x_storage.h"
#include "storage/flash_transfer.h"
#include "storage/image_helpers.h"

namespace {

constexpr uint32_t SIGNATURE_WORD = 0x12;
constexpr BIT_FIELD SIGNATURE = Bits(15, 14);
constexpr uint16_t SIGNATURE_VALID = 1;

constexpr uint32_t LARGEST_FLASH_WITHOUT_OPTION_ROM = 0x10'0000;

// An image, or without one the adapter's shadow RAM.
struct MAP {
    VEK_ADAPTER_HANDLE Handle;
    const uint8_t* Image = nullptr;
    uint32_t Length = 0;
};

VEK_STATUS ReadWord(const MAP& map, uint32_t word, uint16_t* value) {
    if (map.Image == nullptr) return _VekK30xReadConfirmedWords(map.Handle, word, 1, value);
    const bool second = !_VekK461IsBankValidInImage(map.Image, map.Length, 0) &&
                        _VekK461IsBankValidInImage(map.Image, map.Length, K461_BANK_BYTES);
    const uint32_t offset = (second ? K461_BANK_BYTES : 0) + word * sizeof *value;
    if (!RangeFits(offset, sizeof *value, map.Length)) return VEK_FLASH_IMAGE_BAD;
    *value = ImageValue<uint16_t>(map.Image, offset);
    return VEK_SUCCESS;
}

bool HasPointer(uint32_t module) {
    return module == VEK_FLASH_MODULE_FIRMWARE || module == K461_MODULE_FREE_AREA;
}

uint32_t PointerWordOf(uint32_t module) {
    return module == VEK_FLASH_MODULE_FIRMWARE ? K461_FIRMWARE_POINTER_WORD
                                               : K461_FREE_AREA_POINTER_WORD;
}

bool HasRoomForOptionRom(VEK_ADAPTER_HANDLE handle) {
    return UsableFlashSize(handle) > LARGEST_FLASH_WITHOUT_OPTION_ROM;
}

VEK_STATUS GetOptionRomOffset(VEK_ADAPTER_HANDLE handle, uint32_t* offset) {
    if (!HasRoomForOptionRom(handle)) return VEK_FLASH_REGION_EMPTY;
    *offset = K461_OPTION_ROM_START;
    return VEK_SUCCESS;
}

VEK_STATUS ReadEndOfOptionRom(const MAP& map, uint32_t word, const char* name, uint32_t* offset) {
    uint16_t pointer = 0;
    const VEK_STATUS status = ReadWord(map, word, &pointer);
    if (status != VEK_SUCCESS && map.Image != nullptr) return status;
    *offset = K461PointerToOffset(pointer);
    if (status == VEK_SUCCESS && pointer != NVM_ERASED_WORD && *offset >= K461_OPTION_ROM_START) {
        return VEK_SUCCESS;
    }
    return VekTraceFailure(VEK_SHADOW_RAM_POINTERS_CORRUPT, VEK_TRACE_FLASH,
                           "Could not read correct %s pointer!\n", name);
}

VEK_STATUS GetOptionRomSize(const MAP& map, uint32_t* size) {
    uint32_t firmware = 0;
    uint32_t free_area = 0;
    VEK_STATUS status = ReadEndOfOptionRom(map, K461_FIRMWARE_POINTER_WORD, "FW", &firmware);
    if (status != VEK_SUCCESS) return status;
    status = ReadEndOfOptionRom(map, K461_FREE_AREA_POINTER_WORD, "Free Area", &free_area);
    if (status == VEK_SUCCESS) *size = std::min(firmware, free_area) - K461_OPTION_ROM_START;
    return status;
}

VEK_STATUS GetFirmwareSize(const MAP& map, uint32_t* size) {
    uint16_t sectors = 0;
    const VEK_STATUS status = ReadWord(map, K461_FREE_AREA_SIZE_WORD, &sectors);
    if (status != VEK_SUCCESS && map.Image == nullptr) return status;
    if (status != VEK_SUCCESS || dovra_is_nvm_word_unset(sectors)) {
        return VekTraceFailure(VekFirstFailure(status, VEK_SHADOW_RAM_POINTERS_CORRUPT),
                               VEK_TRACE_FLASH, "Shadow RAM FPA size %scorrupted!\n",
                               map.Image != nullptr ? "offset " : "");
    }
    *size = sectors * K461_SECTOR_BYTES;
    return VEK_SUCCESS;
}

VEK_STATUS GetSize(const MAP& map, uint32_t module, uint32_t* size) {
    if (size == nullptr) return VEK_INVALID_PARAMETER;
    if (module == VEK_FLASH_MODULE_OPTION_ROM) return GetOptionRomSize(map, size);
    if (HasPointer(module)) return GetFirmwareSize(map, size);
    if (module != VEK_FLASH_MODULE_SHADOW_RAM) return VEK_INVALID_PARAMETER;
    *size = K461_BANK_BYTES;
    return VEK_SUCCESS;
}

VEK_STATUS ReadFlashBytes(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t* buffer,
                          uint32_t length) {
    uint32_t done = 0;
    for (; length - done >= sizeof(uint32_t); done += sizeof(uint32_t)) {
        uint32_t dword = 0;
        if (VekReadFlash32(handle, offset + done, &dword) != VEK_SUCCESS) {
            return VEK_FLASH_READ_FAILED;
        }
        std::memcpy(buffer + done, &dword, sizeof dword);
    }
    for (; done < length; ++done) {
        if (VekReadFlash8(handle, offset + done, &buffer[done]) != VEK_SUCCESS) {
            return VEK_FLASH_READ_FAILED;
        }
    }
    return VEK_SUCCESS;
}

VEK_STATUS ReadModule(VEK_ADAPTER_HANDLE handle, uint32_t module, uint32_t offset, uint8_t* buffer,
                      uint32_t length) {
    if (!_VekK461IsFlashModuleSupported(handle, module)) return VEK_INVALID_PARAMETER;
    uint32_t size = 0;
    VEK_STATUS status = _VekK461GetFlashModuleSize(handle, module, &size);
    if (status != VEK_SUCCESS) return status;
    if (offset >= size) return VEK_INVALID_PARAMETER;
    std::memset(buffer, ERASED_FLASH_BYTE, length);
    if (size - offset < length) {
        length = size - offset;
        VekDebugPrint(VEK_TRACE_FLASH,
                      "Warning: Requested Offset+BufferSize overlaps module size.\nRead size "
                      "reduced to %d\n",
                      length);
    }
    uint32_t start = 0;
    status = _VekK461GetFlashModuleOffset(handle, module, &start);
    if (status != VEK_SUCCESS) return status;
    VekDebugPrint(VEK_TRACE_FLASH, "Requested to read Module=%d of size=0x%X from offset=0x%X\n",
                  module, length, offset);
    if (!RangeFits(start + offset, length, UsableFlashSize(handle))) {
        return VekTraceFailure(VEK_INVALID_PARAMETER, VEK_TRACE_FLASH,
                               "Error: Requested read region overlaps flash size!\n");
    }
    return WithFlashOwnership(handle, VEK_FLASH_OWNERSHIP_READ, FLASH_OWNERSHIP::REQUIRED, [&] {
        return ReadFlashBytes(handle, start + offset, buffer, length);
    });
}

VEK_STATUS FindModule(VEK_ADAPTER_HANDLE handle, uint32_t module, uint8_t* image, uint32_t length,
                      uint8_t** data, uint32_t* size) {
    if (image == nullptr || data == nullptr || size == nullptr ||
        !_VekK461IsFlashModuleSupported(handle, module)) {
        return VEK_INVALID_PARAMETER;
    }
    *data = nullptr;
    VEK_STATUS status = VekReadFlashModuleSizeField(handle, module, image, length, size);
    if (status != VEK_SUCCESS) return status;
    if (module == VEK_FLASH_MODULE_SHADOW_RAM && length < 2 * K461_BANK_BYTES) {
        return VekTraceFailure(VEK_FLASH_IMAGE_BAD, VEK_TRACE_FLASH, "Given image is too small!\n");
    }
    if (*size == 0) return VEK_FLASH_REGION_EMPTY;  // another module lies in the option ROM's place
    uint32_t offset = 0;
    status = _VekK461GetModuleOffsetInImage(handle, module, image, length, &offset);
    if (status != VEK_SUCCESS) return status;
    if (!RangeFits(offset, *size, length)) {
        *size = 0;
        return VekTraceFailure(
            VEK_FLASH_IMAGE_BAD, VEK_TRACE_FLASH,
            "Corrupted image detected!\nModuleOffset + ModuleSize exceeds buffer size\n");
    }
    *data = image + offset;
    return VEK_SUCCESS;
}

}  // namespace

bool _VekK461IsBankValidInImage(const uint8_t* image, uint32_t length, uint32_t bank_offset) {
    return RangeFits(bank_offset, (SIGNATURE_WORD + 1) * sizeof(uint16_t), length) &&
           GetBits(ImageWord(image + bank_offset, SIGNATURE_WORD), SIGNATURE) == SIGNATURE_VALID;
}

uint8_t _VekK461IsFlashModuleSupported(VEK_ADAPTER_HANDLE handle, uint32_t module) {
    if (module == VEK_FLASH_MODULE_SHADOW_RAM || HasPointer(module) ||
        (module == VEK_FLASH_MODULE_OPTION_ROM && HasRoomForOptionRom(handle))) {
        return 1;
    }
    VekDebugPrint(VEK_TRACE_FLASH, "Flash module not supported: %d\n", module);
    return 0;
}

VEK_STATUS _VekK461GetFlashModulePointer(VEK_ADAPTER_HANDLE handle, uint32_t module,
                                         uint8_t* pointer_word) {
    if (!_VekK461IsFlashModuleSupported(handle, module) || !HasPointer(module) ||
        pointer_word == nullptr) {
        return VEK_INVALID_PARAMETER;
    }
    *pointer_word = static_cast<uint8_t>(PointerWordOf(module));
    return VEK_SUCCESS;
}

VEK_STATUS _VekK461GetFlashModuleOffset(VEK_ADAPTER_HANDLE handle, uint32_t module,
                                        uint32_t* offset) {
    if (!_VekK461IsFlashModuleSupported(handle, module) || offset == nullptr) {
        return VEK_INVALID_PARAMETER;
    }
    if (module == VEK_FLASH_MODULE_OPTION_ROM) return GetOptionRomOffset(handle, offset);
    if (module == VEK_FLASH_MODULE_SHADOW_RAM) {
        *offset = StorageRegister(handle, DOVRA_EECD) & EECD_K461_SECOND_BANK ? K461_BANK_BYTES : 0;
        return VEK_SUCCESS;
    }
    uint16_t pointer = 0;
    const VEK_STATUS status = ReadWord({handle}, PointerWordOf(module), &pointer);
    if (status != VEK_SUCCESS) return status;
    if (pointer == NVM_ERASED_WORD) {
        return VekTraceFailure(VEK_SHADOW_RAM_POINTERS_CORRUPT, VEK_TRACE_FLASH,
                               "Shadow RAM FPA pointer corrupted!\n");
    }
    *offset = K461PointerToOffset(pointer);
    return VEK_SUCCESS;
}

VEK_STATUS _VekK461GetFlashModuleSize(VEK_ADAPTER_HANDLE handle, uint32_t module, uint32_t* size) {
    return GetSize({handle}, module, size);
}

VEK_STATUS _VekK461ReadFlashModule(VEK_ADAPTER_HANDLE handle, uint32_t module, uint32_t offset,
                                   uint8_t* buffer, uint32_t length) {
    const VEK_STATUS status = ReadModule(handle, module, offset, buffer, length);
    return VekTraceFailure(status, VEK_TRACE_FLASH, "Error: _VekK461ReadFlashModule returned %x\n",
                           status);
}

VEK_STATUS _VekK461GetModuleOffsetInImage(VEK_ADAPTER_HANDLE handle, uint32_t module,
                                          const uint8_t* image, uint32_t length, uint32_t* offset) {
    if (module == VEK_FLASH_MODULE_OPTION_ROM) return GetOptionRomOffset(handle, offset);
    if (module == VEK_FLASH_MODULE_SHADOW_RAM) {
        for (const uint32_t bank : {0u, K461_BANK_BYTES}) {
            if (!_VekK461IsBankValidInImage(image, length, bank)) continue;
            *offset = bank;
            return VEK_SUCCESS;
        }
        return VekTraceFailure(VEK_FLASH_IMAGE_BAD, VEK_TRACE_FLASH,
                               "No valid Shadow RAM bank found in image!\n");
    }
    if (!HasPointer(module)) return VEK_INVALID_PARAMETER;
    uint16_t pointer = 0;
    const VEK_STATUS status = ReadWord({handle, image, length}, PointerWordOf(module), &pointer);
    if (status != VEK_SUCCESS) return status;
    if (dovra_is_nvm_word_unset(pointer)) {
        return VekTraceFailure(VEK_FLASH_REGION_EMPTY, VEK_TRACE_FLASH,
                               "Pointer for module %d is empty\n", module);
    }
    *offset = K461PointerToOffset(pointer);
    return VEK_SUCCESS;
}

VEK_STATUS _VekK461ReadFlashModuleSizeField(VEK_ADAPTER_HANDLE handle, uint32_t module,
                                            const uint8_t* image, uint32_t length, uint32_t* size) {
    if (image == nullptr) return VEK_INVALID_PARAMETER;
    return GetSize({handle, image, length}, module, size);
}

VEK_STATUS _VekK461GetModuleFromComboImage(VEK_ADAPTER_HANDLE handle, uint32_t module,
                                           uint8_t* image, uint32_t length, uint8_t** module_data,
                                           uint32_t* module_length) {
    const VEK_STATUS status = FindModule(handle, module, image, length, module_data, module_length);
    return VekTraceFailure(status, VEK_TRACE_FLASH,
                           "Error: _VekK461GetModuleFromComboImage returned %x\n", status);
}
