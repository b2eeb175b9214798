// The public operations on the flash or EEPROM of an external PHY. All but the two for ownership
// answer an invalid handle as they answer any other bad argument.
#include "adapter.h"
#include "storage/flash_transfer.h"
#include "vek/flash.h"
#include "vek/operations.h"

namespace {

struct PHY_STORAGE {
    VEK_STATUS (*GetSize)(VEK_ADAPTER_HANDLE handle, uint32_t* size);
    const char* Name;
};
constexpr PHY_STORAGE kFlash = {VekGetPhyFlashSize, "flash"};
constexpr PHY_STORAGE kEeprom = {VekGetPhyEepromSize, "Eeprom"};

constexpr VEK_DEBUG_MASK TRACE_PHY_STORAGE =
    VEK_TRACE_FLASH | VEK_TRACE_PHY_READ | VEK_TRACE_PHY_WRITE;

// The three checks refuse an invalid handle too, through the size query.

VEK_STATUS CheckOffset(VEK_ADAPTER_HANDLE handle, const PHY_STORAGE& storage, uint32_t offset) {
    uint32_t size = 0;
    const VEK_STATUS status = storage.GetSize(handle, &size);
    if (status != VEK_SUCCESS || offset < size) return status;
    VekDebugPrint(TRACE_PHY_STORAGE, "Specified offset is not in range of %s.\n", storage.Name);
    return VEK_INVALID_PARAMETER;
}

VEK_STATUS CheckImage(VEK_ADAPTER_HANDLE handle, const PHY_STORAGE& storage, const uint8_t* image,
                      uint32_t length) {
    if (image == nullptr) return VEK_INVALID_PARAMETER;
    uint32_t size = 0;
    const VEK_STATUS status = storage.GetSize(handle, &size);
    if (status != VEK_SUCCESS || length <= size) return status;
    VekDebugPrint(TRACE_PHY_STORAGE, "Flash size is too small to fit image.\n");
    return VEK_INVALID_PARAMETER;
}

VEK_STATUS CheckBuffer(VEK_ADAPTER_HANDLE handle, const PHY_STORAGE& storage, const uint8_t* buffer,
                       uint32_t length) {
    if (buffer == nullptr) return VEK_INVALID_PARAMETER;
    uint32_t size = 0;
    const VEK_STATUS status = storage.GetSize(handle, &size);
    if (status != VEK_SUCCESS || length >= size) return status;
    VekDebugPrint(TRACE_PHY_STORAGE, "Buffer is too small to fit image.\n");
    return VEK_INVALID_PARAMETER;
}

}  // namespace

VEK_STATUS VekAcquirePhyFlashOwnership(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (handle->PhyFlash.Owned) {
        VekDebugPrint(VEK_TRACE_FLASH, "Warning! Trying to reacquire PHY flash ownership!\n");
        return VEK_SUCCESS;
    }
    const VEK_STATUS status = CallSlot(handle->Table.AcquirePhyFlashOwnership, handle);
    if (status == VEK_SUCCESS) handle->PhyFlash.Owned = 1;
    return status;
}

VEK_STATUS VekReleasePhyFlashOwnership(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (!handle->PhyFlash.Owned) return WarnOfStrayRelease();
    const VEK_STATUS status = CallSlot(handle->Table.ReleasePhyFlashOwnership, handle);
    if (status == VEK_SUCCESS) handle->PhyFlash.Owned = 0;
    return status;
}

VEK_STATUS VekDetectPhyFlash(VEK_ADAPTER_HANDLE handle, VEK_PHY_FLASH_INFO* information) {
    if (!_VekIsAdapterHandleValid(handle) || information == nullptr) return VEK_INVALID_PARAMETER;
    const VEK_STATUS status = handle->PhyFlash.Detected == 1
                                  ? VEK_SUCCESS
                                  : CallSlot(handle->Table.DetectPhyFlash, handle);
    *information = handle->PhyFlash;
    return status;
}

VEK_STATUS VekDetectPhyEeprom(VEK_ADAPTER_HANDLE handle, VEK_PHY_EEPROM_INFO* information) {
    if (!_VekIsAdapterHandleValid(handle) || information == nullptr) return VEK_INVALID_PARAMETER;
    const VEK_STATUS status = handle->PhyEeprom.Detected == 1
                                  ? VEK_SUCCESS
                                  : CallSlot(handle->Table.DetectPhyEeprom, handle);
    *information = handle->PhyEeprom;
    return status;
}

VEK_STATUS VekGetPhyFlashSize(VEK_ADAPTER_HANDLE handle, uint32_t* size) {
    if (!_VekIsAdapterHandleValid(handle) || size == nullptr) return VEK_INVALID_PARAMETER;
    VEK_PHY_FLASH_INFO information = {};
    const VEK_STATUS status = VekDetectPhyFlash(handle, &information);
    *size = information.Size;
    return status;
}

VEK_STATUS VekGetPhyEepromSize(VEK_ADAPTER_HANDLE handle, uint32_t* size) {
    if (!_VekIsAdapterHandleValid(handle) || size == nullptr) return VEK_INVALID_PARAMETER;
    VEK_PHY_EEPROM_INFO information = {};
    const VEK_STATUS status = VekDetectPhyEeprom(handle, &information);
    *size = information.Size;
    return status;
}

VEK_STATUS VekReadPhyFlash8(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t* value) {
    if (value == nullptr) return VEK_INVALID_PARAMETER;
    const VEK_STATUS status = CheckOffset(handle, kFlash, offset);
    if (status != VEK_SUCCESS) return status;
    return CallSlot(handle->Table.ReadPhyFlash8, handle, offset, value);
}

VEK_STATUS VekReadPhyFlash16(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint16_t* value) {
    if (!_VekIsAdapterHandleValid(handle) || value == nullptr) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.ReadPhyFlash16, handle, offset, value);
}

VEK_STATUS VekReadPhyFlash32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t* value) {
    if (!_VekIsAdapterHandleValid(handle) || value == nullptr) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.ReadPhyFlash32, handle, offset, value);
}

VEK_STATUS VekWritePhyFlash8(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t value) {
    const VEK_STATUS status = CheckOffset(handle, kFlash, offset);
    if (status != VEK_SUCCESS) return status;
    return CallSlot(handle->Table.WritePhyFlash8, handle, offset, value);
}

VEK_STATUS VekWritePhyFlash16(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint16_t value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.WritePhyFlash16, handle, offset, value);
}

VEK_STATUS VekWritePhyFlash32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.WritePhyFlash32, handle, offset, value);
}

VEK_STATUS VekReadPhyFlashImage(VEK_ADAPTER_HANDLE handle, uint8_t* buffer, uint32_t length,
                                VEK_FLASH_PROGRESS_CALLBACK progress) {
    const VEK_STATUS status = CheckBuffer(handle, kFlash, buffer, length);
    if (status != VEK_SUCCESS) return status;
    return CallSlot(handle->Table.ReadPhyFlashImage, handle, buffer, length, progress);
}

VEK_STATUS VekWritePhyFlashImage(VEK_ADAPTER_HANDLE handle, const uint8_t* image, uint32_t length,
                                 uint8_t erase_first, VEK_FLASH_PROGRESS_CALLBACK progress) {
    const VEK_STATUS status = CheckImage(handle, kFlash, image, length);
    if (status != VEK_SUCCESS) return status;
    return CallSlot(handle->Table.WritePhyFlashImage, handle, image, length, erase_first, progress);
}

VEK_STATUS VekErasePhyFlash(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.ErasePhyFlash, handle);
}

VEK_STATUS VekReadPhyEeprom8(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t* value) {
    if (value == nullptr) return VEK_INVALID_PARAMETER;
    const VEK_STATUS status = CheckOffset(handle, kEeprom, offset);
    if (status != VEK_SUCCESS) return status;
    return CallSlot(handle->Table.ReadPhyEeprom8, handle, offset, value);
}

VEK_STATUS VekWritePhyEeprom8(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t value) {
    const VEK_STATUS status = CheckOffset(handle, kEeprom, offset);
    if (status != VEK_SUCCESS) return status;
    return CallSlot(handle->Table.WritePhyEeprom8, handle, offset, value);
}

VEK_STATUS VekReadPhyEepromImage(VEK_ADAPTER_HANDLE handle, uint8_t* buffer, uint32_t length,
                                 VEK_FLASH_PROGRESS_CALLBACK progress) {
    const VEK_STATUS status = CheckBuffer(handle, kEeprom, buffer, length);
    if (status != VEK_SUCCESS) return status;
    return CallSlot(handle->Table.ReadPhyEepromImage, handle, buffer, length, progress);
}

VEK_STATUS VekWritePhyEepromImage(VEK_ADAPTER_HANDLE handle, const uint8_t* image, uint32_t length,
                                  uint8_t erase_first, VEK_FLASH_PROGRESS_CALLBACK progress) {
    const VEK_STATUS status = CheckImage(handle, kEeprom, image, length);
    if (status != VEK_SUCCESS) return status;
    return CallSlot(handle->Table.WritePhyEepromImage, handle, image, length, erase_first,
                    progress);
}

VEK_STATUS VekErasePhyEeprom(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.ErasePhyEeprom, handle);
}
