// The EEPROM with the MAC address, and the parallel flash behind its window.
#include <algorithm>

#include "module2/hardware/pexa_eeprom.h"
#include "module2/v12x_adapter.h"
#include "storage/eeprom_generic.h"
#include "storage/flash_generic.h"

namespace {

constexpr BIT_FIELD FLASH_SIZE_CODE = Bits(10, 9);
constexpr uint32_t SMALLEST_FLASH = 0x1'0000;
constexpr uint32_t kProbeBytes = 0x6000;  // the identification writes at 0x5555

// ---- EEPROM

VEK_STATUS ReadAdapterMacAddress(VEK_ADAPTER_HANDLE handle, uint8_t* address) {
    if (address == nullptr) return VEK_INVALID_PARAMETER;
    return pexa_get_ee_mac_addr(PexaOf(handle), address) ? VEK_SUCCESS : VEK_EEPROM_READ_FAILED;
}

VEK_STATUS GetEepromSize(VEK_ADAPTER_HANDLE handle, uint32_t* word_count) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (word_count == nullptr) return VEK_INVALID_PARAMETER;
    *word_count = PEXA_EEPROM_WORDS;
    return VEK_SUCCESS;
}

VEK_STATUS ReadEeprom16(VEK_ADAPTER_HANDLE handle, uint32_t word, uint16_t* value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (value == nullptr) return VEK_INVALID_PARAMETER;
    if (word >= PEXA_EEPROM_WORDS) return VEK_EEPROM_INDEX_BAD;
    return pexa_ee_read_word(PexaOf(handle), word, value);
}

VEK_STATUS WriteEeprom16(VEK_ADAPTER_HANDLE handle, uint32_t word, uint16_t value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (word >= PEXA_EEPROM_WORDS) return VEK_EEPROM_INDEX_BAD;
    return pexa_ee_write_word(PexaOf(handle), word, value);
}

VEK_STATUS UpdateEepromChecksum(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return pexa_ee_store_checksum(PexaOf(handle));
}

VEK_STATUS CalculateEepromChecksum(VEK_ADAPTER_HANDLE handle, uint16_t* checksum) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (checksum == nullptr) return VEK_INVALID_PARAMETER;
    return pexa_ee_calculate_checksum(PexaOf(handle), checksum);
}

// ---- Flash

VEK_STATUS GetFlashWindow(VEK_ADAPTER_HANDLE handle, void** address, uint64_t* physical_address) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (address == nullptr) return VEK_INVALID_PARAMETER;
    const VEK_FLASH_INFO& flash = handle->Flash;
    if (flash.FlashId == 0 || flash.FlashBarAddress == 0 || flash.FlashWindow == nullptr) {
        return VEK_NO_FLASH;
    }
    *address = flash.FlashWindow;
    if (physical_address != nullptr) *physical_address = flash.FlashBarAddress;
    return VEK_SUCCESS;
}

template <uint32_t SWITCH>
VEK_STATUS SwitchFlashWrites(VEK_ADAPTER_HANDLE handle) {
    return VekWriteMacRegister32(handle, PEXA_EEPROM_CONTROL, SWITCH);
}

bool MapWindow(VEK_FLASH_INFO& flash, uint32_t size) {
    flash.FlashSize = size;
    return VekMapPhysicalAddress(&flash.FlashWindow, flash.FlashBarAddress, &size) == VEK_SUCCESS;
}

uint32_t DeclaredFlashSize(VEK_ADAPTER_HANDLE handle) {
    pexa_hw* hw = PexaOf(handle);
    uint16_t word = 0;
    if (!pexa_ee_checksum_valid(hw) ||
        pexa_ee_read_word(hw, PEXA_EEPROM_FLASH_WORD, &word) != VEK_SUCCESS) {
        return SMALLEST_FLASH;
    }
    return SMALLEST_FLASH << GetBits(word, FLASH_SIZE_CODE);
}

bool FindAndMapFlash(VEK_ADAPTER_HANDLE handle) {
    VEK_FLASH_INFO& flash = handle->Flash;
    if (flash.FlashBarAddress == 0 || !MapWindow(flash, kProbeBytes)) return false;
    uint16_t id = 0;
    (void)_VekGetFlashIdAndSize(handle, &flash.FlashDeviceSize, &id);
    (void)VekUnmapPhysicalAddress(flash.FlashWindow, flash.FlashBarAddress, kProbeBytes);
    flash.FlashWindow = nullptr;
    flash.FlashId = id;
    return flash.FlashDeviceSize != 0 &&
           MapWindow(flash, std::min(flash.FlashDeviceSize, DeclaredFlashSize(handle)));
}

}  // namespace

VEK_STATUS _VekV12xMapFlash(VEK_ADAPTER_HANDLE handle) {
    if (FindAndMapFlash(handle)) return VEK_SUCCESS;
    handle->Flash = {};
    return VEK_NO_FLASH;
}

void _VekV12xFillStorageSlots(VEK_ADAPTER_FUNCTION_TABLE* table) {
    table->ReadAdapterMacAddress = ReadAdapterMacAddress;
    table->GetEepromSize = GetEepromSize;
    table->ReadEeprom16 = ReadEeprom16;
    table->WriteEeprom16 = WriteEeprom16;
    table->UpdateEepromChecksum = UpdateEepromChecksum;
    table->CalculateEepromChecksum = CalculateEepromChecksum;
    table->WriteEepromImage = _VekWriteEepromImageByWords;
    table->WriteEepromImageToBuffer = _VekGenericWriteEepromImageToBuffer;
    table->MapFlash = GetFlashWindow;
    table->ReadFlash32 = _VekMemReadFlash32;
    table->ReadFlash16 = _VekMemReadFlash16;
    table->ReadFlash8 = _VekMemReadFlash8;
    table->FlashWriteEnable = SwitchFlashWrites<PEXA_FLASH_WRITES_ON>;
    table->FlashWriteDisable = SwitchFlashWrites<PEXA_FLASH_WRITES_OFF>;
    table->WriteFlash32 = _VekMemWriteFlash32;
    table->WriteFlash16 = _VekMemWriteFlash16;
    table->WriteFlash8 = _VekMemWriteFlash8;
    table->EraseFlashImage = _VekParallelFlashEraseImage;
    table->WriteFlashImage = _VekGenericWriteFlashImage;
    table->VerifyFlash = _VekGenericVerifyFlash;
    table->WriteFlashStatusRegister = _VekSerialFlashWriteStatusRegister;
}
