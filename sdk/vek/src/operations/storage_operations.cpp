// The public operations on EEPROM and flash that the library passes on without a part of its own.
#include "adapter.h"

namespace {

constexpr uint32_t kAccessModeOfInvalidHandle = 1;
constexpr uint32_t kAccessModeNotKnown = 3;

}  // namespace

// ---- EEPROM and shadow RAM

VEK_STATUS VekGetEepromSize(VEK_ADAPTER_HANDLE handle, uint32_t* word_count) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (word_count == nullptr) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.GetEepromSize, handle, word_count);
}

VEK_STATUS VekCalculateEepromSizeWord(VEK_ADAPTER_HANDLE handle, uint16_t* size_word) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (size_word == nullptr) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.CalculateEepromSizeWord, handle, size_word);
}

VEK_STATUS VekUpdateEepromSizeWord(VEK_ADAPTER_HANDLE handle, uint16_t* image, uint32_t word_count,
                                   uint8_t* changed) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.UpdateEepromSizeWord, handle, image, word_count, changed);
}

VEK_STATUS VekVerifyEepromSizeWord(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.VerifyEepromSizeWord, handle);
}

uint8_t VekIsEepromPresent(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return 0;
    return CallSlotOr(VEK_FLAG_NOT_KNOWN, handle->Table.IsEepromPresent, handle);
}

VEK_STATUS VekUpdateEepromChecksum(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.UpdateEepromChecksum, handle);
}

VEK_STATUS VekVerifyEepromChecksum(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.VerifyEepromChecksum, handle);
}

VEK_STATUS VekCalculateEepromChecksum(VEK_ADAPTER_HANDLE handle, uint16_t* checksum) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (checksum == nullptr) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.CalculateEepromChecksum, handle, checksum);
}

VEK_STATUS VekUpdateManageabilityChecksums(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                           uint32_t word_count) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.VerifyOrUpdateManageabilityChecksums, handle, image, word_count,
                    1);
}

VEK_STATUS VekVerifyManageabilityChecksums(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                           uint32_t word_count) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.VerifyOrUpdateManageabilityChecksums, handle, image, word_count,
                    0);
}

uint32_t VekGetManageabilityChecksumType(VEK_ADAPTER_HANDLE handle, const uint16_t* image,
                                         uint32_t word_count) {
    if (!_VekIsAdapterHandleValid(handle)) return 0;
    return CallSlotOr(0, handle->Table.GetManageabilityChecksumType, handle, image, word_count);
}

VEK_STATUS VekWriteEepromImage(VEK_ADAPTER_HANDLE handle, uint16_t* image, uint32_t word_count,
                               uint8_t overwrite_mac, const uint16_t* current) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (image == nullptr) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.WriteEepromImage, handle, image, word_count, overwrite_mac,
                    current);
}

VEK_STATUS VekWriteEepromImageKeepConfig(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                         uint32_t word_count, uint8_t write,
                                         const uint16_t* current, uint32_t block_kinds,
                                         void* blocks, uint32_t block_count) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (image == nullptr) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.WriteEepromImageKeepConfig, handle, image, word_count, write,
                    current, block_kinds, blocks, block_count);
}

VEK_STATUS VekWriteSharedEepromImage(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                     uint32_t word_count, uint8_t overwrite_mac,
                                     uint8_t overwrite_shared, const uint16_t* current) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (image == nullptr) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.WriteSharedEepromImage, handle, image, word_count, overwrite_mac,
                    overwrite_shared, current);
}

VEK_STATUS VekWriteEepromImageToBuffer(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                       uint32_t word_count, uint8_t overwrite_mac, uint16_t* buffer,
                                       uint32_t buffer_word_count) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (image == nullptr) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.WriteEepromImageToBuffer, handle, image, word_count,
                    overwrite_mac, buffer, buffer_word_count);
}

VEK_STATUS VekManuallyDetectEeprom(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.ManuallyDetectEeprom, handle);
}

VEK_STATUS VekReadPbaString(VEK_ADAPTER_HANDLE handle, char* text, uint32_t* length) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (text == nullptr) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.ReadPbaString, handle, text, length);
}

VEK_STATUS VekReadMacAddressByIndex(VEK_ADAPTER_HANDLE handle, uint32_t kind, uint8_t* address,
                                    uint32_t index) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (address == nullptr) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.ReadMacAddressByIndex, handle, kind, address, index);
}

VEK_STATUS VekWriteMacAddressByIndex(VEK_ADAPTER_HANDLE handle, uint32_t kind,
                                     const uint8_t* address, uint32_t index) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (address == nullptr) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.WriteMacAddressByIndex, handle, kind, address, index);
}

VEK_STATUS VekGetNvmVersionString(VEK_ADAPTER_HANDLE handle, char* text) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    if (text == nullptr) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.GetNvmVersionString, handle, text);
}

VEK_STATUS VekGetInvmVersionString(VEK_ADAPTER_HANDLE handle, char* text) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (text == nullptr) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.GetInvmVersionString, handle, text);
}

uint8_t VekIsNvmFeatureConfigSupported(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return 0;
    return CallSlotOr(0, handle->Table.IsNvmFeatureConfigSupported, handle);
}

VEK_STATUS VekReadNvmFeatureConfigDirect(VEK_ADAPTER_HANDLE handle, uint32_t element, void* buffer,
                                         uint16_t length, uint16_t* count) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (buffer == nullptr || count == nullptr) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.ReadNvmFeatureConfigDirect, handle, element, buffer, length,
                    count);
}

VEK_STATUS VekWriteNvmFeatureConfigDirect(VEK_ADAPTER_HANDLE handle, void* buffer, uint16_t length,
                                          uint16_t count) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (buffer == nullptr) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.WriteNvmFeatureConfigDirect, handle, buffer, length, count);
}

VEK_STATUS VekWriteNvmFeatureConfig(VEK_ADAPTER_HANDLE handle, void* buffer, uint16_t length,
                                    uint16_t count) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (buffer == nullptr) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.WriteNvmFeatureConfig, handle, buffer, length, count);
}

VEK_STATUS VekReadNvmFeatureConfig(VEK_ADAPTER_HANDLE handle, uint32_t element, void* buffer,
                                   uint16_t length, uint16_t* count) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (buffer == nullptr || count == nullptr) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.ReadNvmFeatureConfig, handle, element, buffer, length, count);
}

VEK_STATUS VekGetNvmImageParameter(VEK_ADAPTER_HANDLE handle, uint32_t* value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (value == nullptr) return VEK_INVALID_PARAMETER;
    return CallSlot(ExtensionOf(handle).GetNvmImageParameter, value);
}

VEK_STATUS VekPreserveFeatureConfiguration(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                           uint32_t word_count) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(ExtensionOf(handle).PreserveFeatureConfiguration, handle, image, word_count);
}

// ---- Flash

VEK_STATUS VekMapFlash(VEK_ADAPTER_HANDLE handle, void** address, uint64_t* physical_address) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.MapFlash, handle, address, physical_address);
}

uint32_t VekGetFlashAccessMode(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return kAccessModeOfInvalidHandle;
    return CallSlotOr(kAccessModeNotKnown, handle->Table.GetFlashAccessMode, handle);
}

VEK_STATUS VekGetModuleFromComboImage(VEK_ADAPTER_HANDLE handle, uint32_t module, uint8_t* image,
                                      uint32_t length, uint8_t** module_data,
                                      uint32_t* module_length) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (image == nullptr) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.GetModuleFromComboImage, handle, module, image, length,
                    module_data, module_length);
}

VEK_STATUS VekReadFlash32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t* value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (value == nullptr) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.ReadFlash32, handle, offset, value);
}

VEK_STATUS VekReadFlash16(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint16_t* value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (value == nullptr) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.ReadFlash16, handle, offset, value);
}

VEK_STATUS VekReadFlash8(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t* value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (value == nullptr) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.ReadFlash8, handle, offset, value);
}

VEK_STATUS VekReadFlashImage(VEK_ADAPTER_HANDLE handle, uint8_t* buffer, uint32_t* length,
                             VEK_FLASH_PROGRESS_CALLBACK progress) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.ReadFlashImage, handle, buffer, length, progress);
}

VEK_STATUS VekFlashWriteEnable(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.FlashWriteEnable, handle);
}

VEK_STATUS VekFlashWriteDisable(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.FlashWriteDisable, handle);
}

VEK_STATUS VekWriteFlash32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.WriteFlash32, handle, offset, value);
}

VEK_STATUS VekWriteFlash16(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint16_t value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.WriteFlash16, handle, offset, value);
}

VEK_STATUS VekWriteFlash8(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.WriteFlash8, handle, offset, value);
}

VEK_STATUS VekEraseFlashImage(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.EraseFlashImage, handle);
}

VEK_STATUS VekWriteFlashImage(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length,
                              VEK_FLASH_PROGRESS_CALLBACK progress) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (image == nullptr) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.WriteFlashImage, handle, image, length, progress);
}

VEK_STATUS VekWriteFlashImageEx(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length,
                                uint32_t options, VEK_FLASH_PROGRESS_CALLBACK progress) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (image == nullptr) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.WriteFlashImageEx, handle, image, length, options, progress);
}

VEK_STATUS VekWriteFlashRegion(VEK_ADAPTER_HANDLE handle, const uint8_t* data, uint32_t length,
                               uint32_t offset, VEK_FLASH_PROGRESS_CALLBACK progress) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (data == nullptr) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.WriteFlashRegion, handle, data, length, offset, progress);
}

VEK_STATUS VekWriteFlashRegionEx(VEK_ADAPTER_HANDLE handle, const uint8_t* data, uint32_t length,
                                 uint32_t offset, uint32_t options,
                                 VEK_FLASH_PROGRESS_CALLBACK progress) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (data == nullptr) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.WriteFlashRegionEx, handle, data, length, offset, options,
                    progress);
}

VEK_STATUS VekGetFlashSectorSize(VEK_ADAPTER_HANDLE handle, uint32_t* size) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (size == nullptr) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.GetFlashSectorSize, handle, size);
}

VEK_STATUS VekSetFlashUpdateMode(VEK_ADAPTER_HANDLE handle, uint32_t mode) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_SUCCESS;
    return CallSlot(handle->Table.SetFlashUpdateMode, handle, mode);
}

VEK_STATUS VekValidateImageForUpdate(VEK_ADAPTER_HANDLE handle, uint32_t checks, uint8_t* image,
                                     uint32_t length) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (image == nullptr) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.ValidateImageForUpdate, handle, checks, image, length);
}

VEK_STATUS VekSendNvmUpdateCommand(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return CallSlot(handle->Table.SendNvmUpdateCommand, handle);
}

uint8_t VekIsFlashModuleIdValid(VEK_ADAPTER_HANDLE handle, uint32_t module) {
    if (!_VekIsAdapterHandleValid(handle)) return 0;
    return CallSlotOr(0, handle->Table.IsFlashModuleIdValid, handle, module);
}

// ---- Storage of an external PHY

uint8_t VekGetPhyIdNvmConfiguration(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return 0;
    return CallSlotOr(0, handle->Table.GetPhyIdNvmConfiguration, handle);
}

VEK_STATUS VekWritePhyIdNvmByte(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (VekGetPhyIdNvmConfiguration(handle) != 1) return VEK_NOT_SUPPORTED_IN_MODE;
    return CallSlot(handle->Table.WritePhyIdNvmByte, handle, offset, value);
}

VEK_STATUS VekReadPhyIdNvmByte(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t* value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (VekGetPhyIdNvmConfiguration(handle) != 1) return VEK_NOT_SUPPORTED_IN_MODE;
    return CallSlot(handle->Table.ReadPhyIdNvmByte, handle, offset, value);
}

VEK_STATUS VekWritePhyIdNvmImage(VEK_ADAPTER_HANDLE handle, const uint8_t* image, uint32_t length,
                                 VEK_FLASH_PROGRESS_CALLBACK progress) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (VekGetPhyIdNvmConfiguration(handle) != 1) return VEK_NOT_SUPPORTED_IN_MODE;
    return CallSlot(handle->Table.WritePhyIdNvmImage, handle, image, length, progress);
}

VEK_STATUS VekReadPhyIdNvmImage(VEK_ADAPTER_HANDLE handle, uint8_t* buffer, uint32_t length,
                                VEK_FLASH_PROGRESS_CALLBACK progress) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (VekGetPhyIdNvmConfiguration(handle) != 1) return VEK_NOT_SUPPORTED_IN_MODE;
    return CallSlot(handle->Table.ReadPhyIdNvmImage, handle, buffer, length, progress);
}
