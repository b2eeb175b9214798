#include "module3/flash/lorvex_flash_modules.h"

#include <cstring>

#include "adapter.h"
#include "module3/eeprom/lorvex_eeprom_records.h"
#include "module3/flash/lorvex_firmware_flash.h"
#include "module3/flash/lorvex_flash.h"
#include "module3/flash/lorvex_flash_images.h"
#include "module3/flash/lorvex_flash_layout.h"
#include "module3/lorvex_adapter.h"
#include "storage/flash_generic.h"
#include "storage/flash_transfer.h"
#include "storage/image_helpers.h"

namespace {

constexpr uint32_t FIRMWARE_REVISION = 0x290;      // in its module
constexpr uint32_t PHY_VERSION_IN_MODULE = 0x5FE;  // two bytes, the high one first
constexpr uint32_t PHY_VERSION_WORD = 0x19;

constexpr size_t kVersionTextSize = 64;

struct GENERATION {
    uint32_t BankSize;
    VEK_STATUS (*GetOffset)(VEK_ADAPTER_HANDLE handle, uint32_t module, uint32_t* offset);
    VEK_STATUS (*ReadFlash)(VEK_ADAPTER_HANDLE handle, uint32_t at, uint32_t count, uint8_t* bytes);
    decltype(_VekV344ReadFlashModule)* ReadModule;
    decltype(_VekV344WriteFlashModule)* WriteModule;
};

VEK_STATUS ReadThroughWindow(VEK_ADAPTER_HANDLE handle, uint32_t at, uint32_t count,
                             uint8_t* bytes) {
    return VekMemReadFlashData(handle, at, count, bytes, nullptr);
}

VEK_STATUS ReadThroughFirmware(VEK_ADAPTER_HANDLE handle, uint32_t at, uint32_t count,
                               uint8_t* bytes) {
    const uint32_t whole = count - count % sizeof(uint32_t);
    VEK_STATUS status = _VekLorvexHostIfReadFlashData(handle, at, whole, bytes, nullptr);
    for (uint32_t i = whole; i < count && status == VEK_SUCCESS; i++) {
        status = _VekLorvexHostIfReadFlash8(handle, at + i, &bytes[i]);
    }
    return status;
}

constexpr GENERATION kV344 = {LORVEX_BANK_SIZE_V344, _VekLorvexReadFlashModuleOffset,
                              ReadThroughWindow, _VekV344ReadFlashModule, _VekV344WriteFlashModule};
constexpr GENERATION kV345 = {LORVEX_BANK_SIZE_V345, _VekV345GetFlashModuleOffset,
                              ReadThroughFirmware, _VekV345ReadFlashModule,
                              _VekV345WriteFlashModule};

VEK_STATUS Returned(VEK_STATUS status, const char* function = __builtin_FUNCTION()) {
    return VekTraceFailure(status, VEK_TRACE_FLASH, "Error: %s returned %x\n", function, status);
}

VEK_STATUS ReadModule(const GENERATION& generation, VEK_ADAPTER_HANDLE handle, uint32_t module,
                      uint32_t offset, uint8_t* buffer, uint32_t length) {
    uint32_t size = 0;
    if (!VekIsFlashModuleSupported(handle, module) ||
        VekGetFlashModuleSize(handle, module, &size) != VEK_SUCCESS || offset >= size) {
        return VEK_INVALID_PARAMETER;
    }
    std::memset(buffer, ERASED_FLASH_BYTE, length);
    if (length > size - offset) {
        length = size - offset;
        VekDebugPrint(
            VEK_TRACE_FLASH,
            "Warning: Requested Offset+BufferSize overlaps module size.\nRead size reduced to %d\n",
            length);
    }
    uint32_t start = 0;
    const VEK_STATUS status = generation.GetOffset(handle, module, &start);
    if (status != VEK_SUCCESS) return status;
    VekDebugPrint(VEK_TRACE_FLASH, "Requested to read Module=%d of size=0x%X from offset=0x%X\n",
                  module, size, start);
    uint32_t flash_size = 0;
    if (VekGetFlashSize(handle, &flash_size) != VEK_SUCCESS ||
        !RangeFits(start, offset + length, flash_size)) {
        return VekTraceFailure(VEK_INVALID_PARAMETER, VEK_TRACE_FLASH,
                               "Error: Requested read region overlaps flash size!\n");
    }
    return generation.ReadFlash(handle, start + offset, length, buffer);
}

VEK_STATUS UpdateModule(const GENERATION& generation, VEK_ADAPTER_HANDLE handle, uint32_t module,
                        uint32_t offset, const uint8_t* data, uint32_t length) {
    if (!VekIsFlashModuleSupported(handle, module)) return VEK_INVALID_PARAMETER;
    uint32_t size = 0;
    const VEK_STATUS status = VekGetFlashModuleSize(handle, module, &size);
    if (status != VEK_SUCCESS) {
        return VekTraceFailure(status, VEK_TRACE_FLASH, "Error reading module size.\n");
    }
    if (offset >= size || length > size - offset) {
        return VekTraceFailure(VEK_FLASH_IMAGE_BAD, VEK_TRACE_FLASH,
                               "Error: Requested Offset+BufferSize overlaps module size.\n");
    }
    const auto write = [&](const uint8_t* bytes, uint32_t count) {
        return VekTraceFailure(generation.WriteModule(handle, module, bytes, &count),
                               VEK_TRACE_FLASH, "Error writing module %d.\n", module);
    };
    const bool is_shadow_ram = module == VEK_FLASH_MODULE_SHADOW_RAM;
    if (offset == 0 && !is_shadow_ram) return write(data, length);
    return WithScratch<uint8_t>(size, [&](uint8_t* copy) {
        if (length < size) {
            const VEK_STATUS read = generation.ReadModule(handle, module, 0, copy, size);
            if (read != VEK_SUCCESS) {
                return VekTraceFailure(read, VEK_TRACE_FLASH, "Error reading module %d.\n", module);
            }
        }
        std::memcpy(copy + offset, data, length);
        const VEK_STATUS kept =
            is_shadow_ram ? _VekV345PersonaliseBank(handle, copy, size) : VEK_SUCCESS;
        return kept != VEK_SUCCESS ? kept : write(copy, size);
    });
}

// Where `length` bytes may be written in place of the module `target`.
VEK_STATUS FindRoom(const GENERATION& generation, VEK_ADAPTER_HANDLE handle, uint32_t target,
                    uint32_t length, uint32_t* offset) {
    uint32_t size = 0;
    VEK_STATUS status = generation.GetOffset(handle, target, offset);
    if (status == VEK_SUCCESS) status = VekGetFlashModuleSize(handle, target, &size);
    if (status != VEK_SUCCESS) return status;
    if (length > size) {
        return VekTraceFailure(VEK_FLASH_TOO_SMALL, VEK_TRACE_FLASH,
                               "Module too big for provisioning area.\n");
    }
    if (*offset >= 2 * generation.BankSize) return VEK_SUCCESS;
    // The write would erase the shadow RAM's own banks.
    return VekTraceFailure(VEK_SHADOW_RAM_POINTERS_CORRUPT, VEK_TRACE_FLASH,
                           "Shadow RAM pointer corrupted!\n");
}

// ---- V344

struct POINTER {
    uint8_t Word = 0;
    uint16_t Value = 0;
};

VEK_STATUS ReadPointer(VEK_ADAPTER_HANDLE handle, uint32_t module, POINTER* pointer) {
    const VEK_STATUS status = VekGetFlashModulePointer(handle, module, &pointer->Word);
    return status != VEK_SUCCESS ? status : VekReadEeprom16(handle, pointer->Word, &pointer->Value);
}

VEK_STATUS ExchangePointers(VEK_ADAPTER_HANDLE handle, uint32_t module, uint32_t target) {
    POINTER first;
    POINTER second;
    VEK_STATUS status = ReadPointer(handle, module, &first);
    if (status == VEK_SUCCESS) status = ReadPointer(handle, target, &second);
    if (status == VEK_SUCCESS) status = VekWriteEeprom16(handle, first.Word, second.Value);
    if (status != VEK_SUCCESS) return status;
    status = VekWriteEeprom16(handle, second.Word, first.Value);
    // Or the next update would take the module in use for the free area.
    if (status != VEK_SUCCESS) (void)VekWriteEeprom16(handle, first.Word, first.Value);
    return status;
}

// Each commit goes to the other one.
uint32_t ActiveBankOfV344(VEK_ADAPTER_HANDLE handle) {
    uint32_t offset = 0;
    (void)_VekLorvexReadFlashModuleOffset(handle, VEK_FLASH_MODULE_SHADOW_RAM, &offset);
    return offset;
}

VEK_STATUS ReplaceModuleOfV344(VEK_ADAPTER_HANDLE handle, uint32_t module, const uint8_t* data,
                               uint32_t length) {
    const bool in_place = module == VEK_FLASH_MODULE_OPTION_ROM || module == LORVEX_MODULE_PHY;
    const uint32_t target = in_place ? module : LORVEX_MODULE_FREE_AREA;
    uint32_t offset = 0;
    VEK_STATUS status = FindRoom(kV344, handle, target, length, &offset);
    if (status != VEK_SUCCESS) return status;
    VekDebugPrint(VEK_TRACE_FLASH, "Writing new image to free area\n");
    status = VekWriteFlashRegion(handle, data, length, offset, nullptr);
    if (status != VEK_SUCCESS || module == VEK_FLASH_MODULE_OPTION_ROM) return status;
    status = ExchangePointers(handle, module, target);
    if (status != VEK_SUCCESS) return status;
    const uint32_t old_bank = ActiveBankOfV344(handle);
    status = VekUpdateAllEepromChecksums(handle);
    // While the flash has the old pointers, the next update would erase the module in use. The
    // first silicon commits twice, and so may have the new ones.
    if (status != VEK_SUCCESS && ActiveBankOfV344(handle) == old_bank) {
        (void)ExchangePointers(handle, module, target);
    }
    return status;
}

VEK_STATUS WriteModuleOfV344(VEK_ADAPTER_HANDLE handle, uint32_t module, const uint8_t* data,
                             uint32_t length) {
    const VEK_STATUS status =
        WithImageUpdate(handle, [&] { return ReplaceModuleOfV344(handle, module, data, length); });
    if (status != VEK_SUCCESS || module != LORVEX_MODULE_PHY) return status;
    return VekResetExternalPhyLink(handle);
}

// ---- V345

VEK_STATUS WriteFreeArea(VEK_ADAPTER_HANDLE handle, const uint8_t* data, uint32_t length) {
    uint32_t offset = 0;
    const VEK_STATUS status = FindRoom(kV345, handle, LORVEX_MODULE_FREE_AREA, length, &offset);
    if (status != VEK_SUCCESS) return status;
    return VekWriteFlashRegion(handle, data, length, offset, nullptr);
}

// Ownership of the flash begins before the update's mark goes. So whoever begins the next update
// learns where the free area lies only after the exchange, and does not erase the module in use.
VEK_STATUS ReplaceModuleOfV345(VEK_ADAPTER_HANDLE handle, uint32_t module, const uint8_t* data,
                               uint32_t length) {
    VekDebugPrint(VEK_TRACE_FLASH, "Writing new image to free area\n");
    const bool is_owner = handle->Flash.WriteOwned != 0;
    VEK_STATUS status = WithImageUpdate(handle, [&] {
        const VEK_STATUS written = WriteFreeArea(handle, data, length);
        if (written != VEK_SUCCESS || is_owner) return written;
        return VekAcquireFlashOwnership(handle, VEK_FLASH_OWNERSHIP_WRITE);
    });
    if (status == VEK_SUCCESS) status = _VekLorvexHostIfApplyModule(handle, module);
    if (!is_owner && handle->Flash.WriteOwned) (void)VekReleaseFlashOwnership(handle);
    if (status != VEK_SUCCESS || module != VEK_FLASH_MODULE_FIRMWARE) return status;
    return _VekLorvexHostIfStartFirmware(handle);
}

// The word counts in the checksum, whose update also commits it.
VEK_STATUS RecordPhyVersion(VEK_ADAPTER_HANDLE handle, const uint8_t* data, uint32_t length) {
    if (length < PHY_VERSION_IN_MODULE + sizeof(uint16_t)) return VEK_SUCCESS;
    const uint16_t version = data[PHY_VERSION_IN_MODULE] << 8 | data[PHY_VERSION_IN_MODULE + 1];
    const VEK_STATUS status = VekWriteEeprom16(handle, PHY_VERSION_WORD, version);
    return status != VEK_SUCCESS ? status : VekUpdateEepromChecksum(handle);
}

VEK_STATUS WriteModuleOfV345(VEK_ADAPTER_HANDLE handle, uint32_t module, const uint8_t* data,
                             uint32_t length) {
    VekDebugPrint(VEK_TRACE_FLASH, "Upgrading NVM module - redirecting writes to 1st free area\n");
    VekDebugPrint(VEK_TRACE_FLASH, "Storing current MAC address.\n");
    uint8_t address[2 * LORVEX_ADDRESS_WORDS] = {};
    VEK_STATUS status = VekReadMacAddressFromNvm(handle, LORVEX_ADDRESS_KIND_LAN, address);
    if (status != VEK_SUCCESS) {
        return VekTraceFailure(status, VEK_TRACE_FLASH, "Error: Cannot read MAC address!\n");
    }

    status = ReplaceModuleOfV345(handle, module, data, length);
    if (status != VEK_SUCCESS) return status;

    VekDebugPrint(VEK_TRACE_FLASH, "Reverting MAC Address\n");
    status = VekWriteMacAddressToEeprom(handle, LORVEX_ADDRESS_KIND_LAN, address);
    status = VekFirstFailure(status, VekUpdateAllEepromChecksums(handle));
    if (status != VEK_SUCCESS || module != LORVEX_MODULE_PHY) return status;
    status = RecordPhyVersion(handle, data, length);
    return VekFirstFailure(status, VekResetExternalPhyLink(handle));
}

}  // namespace

VEK_STATUS _VekV344ReadFlashModule(VEK_ADAPTER_HANDLE handle, uint32_t module, uint32_t offset,
                                   uint8_t* buffer, uint32_t length) {
    return Returned(ReadModule(kV344, handle, module, offset, buffer, length));
}

VEK_STATUS _VekV345ReadFlashModule(VEK_ADAPTER_HANDLE handle, uint32_t module, uint32_t offset,
                                   uint8_t* buffer, uint32_t length) {
    return Returned(ReadModule(kV345, handle, module, offset, buffer, length));
}

VEK_STATUS _VekV344UpdateFlashModule(VEK_ADAPTER_HANDLE handle, uint32_t module, uint32_t offset,
                                     uint8_t* data, uint32_t length) {
    // Nothing would take a shadow RAM over from the free area.
    if (module == VEK_FLASH_MODULE_SHADOW_RAM) return Returned(VEK_NOT_IMPLEMENTED);
    return Returned(UpdateModule(kV344, handle, module, offset, data, length));
}

VEK_STATUS _VekV345UpdateFlashModule(VEK_ADAPTER_HANDLE handle, uint32_t module, uint32_t offset,
                                     uint8_t* data, uint32_t length) {
    return Returned(UpdateModule(kV345, handle, module, offset, data, length));
}

VEK_STATUS _VekV344WriteFlashModule(VEK_ADAPTER_HANDLE handle, uint32_t module, const uint8_t* data,
                                    const uint32_t* length) {
    return Returned(WriteModuleOfV344(handle, module, data, *length));
}

VEK_STATUS _VekV345WriteFlashModule(VEK_ADAPTER_HANDLE handle, uint32_t module, const uint8_t* data,
                                    const uint32_t* length) {
    if (module == LORVEX_MODULE_PHY && _VekLorvexHw(handle)->mac.fixed_link_platform) {
        return VEK_SUCCESS;
    }
    if (!VekIsFlashModuleSupported(handle, module) || data == nullptr || length == nullptr) {
        return Returned(VEK_INVALID_PARAMETER);
    }
    return Returned(WriteModuleOfV345(handle, module, data, *length));
}

VEK_STATUS _VekV345GetFirmwareVersionString(VEK_ADAPTER_HANDLE handle, char* text) {
    if (text == nullptr) return VEK_INVALID_PARAMETER;
    if (_VekLorvexGetFlashAccessMode(handle) == LORVEX_FLASH_ABSENT) {
        return VekTraceFailure(VEK_NO_FLASH, VEK_TRACE_FLASH, "Flash not present");
    }
    uint32_t offset = 0;
    VEK_STATUS status = _VekV345GetFlashModuleOffset(handle, VEK_FLASH_MODULE_FIRMWARE, &offset);
    if (status != VEK_SUCCESS)
        return VekTraceFailure(status, VEK_TRACE_FLASH, "Error reading EEPROM");
    uint16_t revision = 0;
    status = VekReadFlash16(handle, offset + FIRMWARE_REVISION, &revision);
    if (status != VEK_SUCCESS)
        return VekTraceFailure(status, VEK_TRACE_FLASH, "Error reading FLASH");
    FormatText(text, kVersionTextSize, "REV:%d.%d", revision >> 8, revision & 0xFF);
    return VEK_SUCCESS;
}
