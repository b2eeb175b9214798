// The public flash operations that keep ownership, check their arguments against the part, or stand
// in for a family that lacks them.
#include "adapter.h"
#include "storage/flash_generic.h"
#include "storage/flash_transfer.h"
#include "vek/flash.h"
#include "vek/operations.h"

namespace {

// This part has small sectors only at its start, and the module writers need them everywhere.
constexpr uint16_t MIXED_SECTOR_FLASH_ID = 0x0120;
constexpr uint32_t MIXED_SECTOR_ERASE_LIMIT = 0x2'0000;

VEK_STATUS FlashIdStatus(VEK_ADAPTER_HANDLE handle) {
    return _VekGetFlashPartName(handle->Flash.FlashId, nullptr);
}

// `refusal` for the part with mixed sectors.
VEK_STATUS RefuseMixedSectors(VEK_ADAPTER_HANDLE handle, VEK_STATUS refusal) {
    VEK_FLASH_INFO information = {};
    const VEK_STATUS status = VekGetFlashInformation(handle, &information);
    if (status != VEK_SUCCESS) return status;
    return information.FlashId == MIXED_SECTOR_FLASH_ID ? refusal : VEK_SUCCESS;
}

template <typename Slot, typename... Arguments>
VEK_STATUS CallModuleSlot(Slot VEK_ADAPTER_FUNCTION_TABLE::*slot, VEK_ADAPTER_HANDLE handle,
                          uint32_t module, Arguments... arguments) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (module > VEK_FLASH_MODULE_LAST) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.*slot, handle, module, arguments...);
}

}  // namespace

VEK_STATUS VekAcquireFlashOwnership(VEK_ADAPTER_HANDLE handle, uint8_t write) {
    VekTraceEntry();
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    VEK_FLASH_INFO& flash = handle->Flash;
    uint8_t& owned = write == VEK_FLASH_OWNERSHIP_WRITE ? flash.WriteOwned : flash.ReadOwned;
    if (OwnsFlash(handle)) {
        VekDebugPrint(VEK_TRACE_FLASH, "Warning! Trying to reacquire flash ownership!\n");
        if (owned) return VEK_SUCCESS;
        (void)VekReleaseFlashOwnership(handle);
    }
    const VEK_STATUS status = CallSlot(handle->Table.AcquireFlashOwnership, handle, write);
    if (status == VEK_SUCCESS) owned = 1;
    return status;
}

VEK_STATUS VekReleaseFlashOwnership(VEK_ADAPTER_HANDLE handle) {
    VekTraceEntry();
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (!OwnsFlash(handle)) return WarnOfStrayRelease();
    const VEK_STATUS status = CallSlot(handle->Table.ReleaseFlashOwnership, handle);
    if (status == VEK_SUCCESS) handle->Flash.ReadOwned = handle->Flash.WriteOwned = 0;
    return status;
}

VEK_STATUS VekGetFlashSize(VEK_ADAPTER_HANDLE handle, uint32_t* size) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (size == nullptr) return VEK_INVALID_PARAMETER;
    const VEK_STATUS status = CallSlot(handle->Table.GetFlashSize, handle, size);
    if (status != VEK_NOT_IMPLEMENTED) return status;
    *size = handle->Flash.FlashSize;
    return FlashIdStatus(handle);
}

VEK_STATUS VekGetFlashChipSize(VEK_ADAPTER_HANDLE handle, uint32_t* size) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_SUCCESS;
    if (size == nullptr) return VEK_INVALID_PARAMETER;
    *size = handle->Flash.FlashDeviceSize;
    return FlashIdStatus(handle);
}

VEK_STATUS VekGetFlashId(VEK_ADAPTER_HANDLE handle, uint16_t* id) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (id == nullptr) return VEK_INVALID_PARAMETER;
    const VEK_STATUS status = CallSlot(handle->Table.GetFlashId, handle, id);
    if (status != VEK_NOT_IMPLEMENTED) return status;
    *id = handle->Flash.FlashId;
    return FlashIdStatus(handle);
}

VEK_STATUS VekGetFlashInformation(VEK_ADAPTER_HANDLE handle, VEK_FLASH_INFO* information) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (information == nullptr) return VEK_INVALID_PARAMETER;
    const VEK_STATUS status = CallSlot(handle->Table.GetFlashInformation, handle, information);
    if (status != VEK_NOT_IMPLEMENTED) return status;
    if (FlashIdStatus(handle) == VEK_NO_FLASH) return VEK_NO_FLASH;
    *information = handle->Flash;
    return VEK_SUCCESS;
}

uint8_t VekIsFlashModuleSupported(VEK_ADAPTER_HANDLE handle, uint32_t module) {
    if (!_VekIsAdapterHandleValid(handle) || module > VEK_FLASH_MODULE_LAST) return 0;
    return CallSlotOr(0, handle->Table.IsFlashModuleSupported, handle, module);
}

VEK_STATUS VekGetFlashModuleSize(VEK_ADAPTER_HANDLE handle, uint32_t module, uint32_t* size) {
    return CallModuleSlot(&VEK_ADAPTER_FUNCTION_TABLE::GetFlashModuleSize, handle, module, size);
}

VEK_STATUS VekReadFlashModuleSizeField(VEK_ADAPTER_HANDLE handle, uint32_t module,
                                       const uint8_t* image, uint32_t length, uint32_t* size) {
    return CallModuleSlot(&VEK_ADAPTER_FUNCTION_TABLE::ReadFlashModuleSizeField, handle, module,
                          image, length, size);
}

VEK_STATUS VekGetFlashModulePointer(VEK_ADAPTER_HANDLE handle, uint32_t module,
                                    uint8_t* pointer_word) {
    return CallModuleSlot(&VEK_ADAPTER_FUNCTION_TABLE::GetFlashModulePointer, handle, module,
                          pointer_word);
}

VEK_STATUS VekGetFlashModuleOffset(VEK_ADAPTER_HANDLE handle, uint32_t module, uint32_t* offset) {
    return CallModuleSlot(&VEK_ADAPTER_FUNCTION_TABLE::GetFlashModuleOffset, handle, module,
                          offset);
}

VEK_STATUS VekWriteFlashModuleWithChecksum(VEK_ADAPTER_HANDLE handle, uint32_t module) {
    return CallModuleSlot(&VEK_ADAPTER_FUNCTION_TABLE::WriteFlashModuleWithChecksum, handle,
                          module);
}

VEK_STATUS VekReadFlashModule(VEK_ADAPTER_HANDLE handle, uint32_t module, uint32_t offset,
                              uint8_t* buffer, uint32_t length) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (!VekIsFlashModuleSupported(handle, module)) {
        VekDebugPrint(VEK_TRACE_FLASH, "Error: Flash Module %d is not supported by this device.\n",
                      module);
        return VEK_WRONG_MODULE_FOR_DEVICE;
    }
    if (buffer == nullptr || length == 0) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.ReadFlashModule, handle, module, offset, buffer, length);
}

VEK_STATUS VekEraseFlashRegion(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t length) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    const bool near_start = RangeFits(offset, length, MIXED_SECTOR_ERASE_LIMIT);
    const VEK_STATUS status =
        RefuseMixedSectors(handle, near_start ? VEK_SUCCESS : VEK_FLASH_INDEX_BAD);
    if (status != VEK_SUCCESS) return status;
    return CallSlot(handle->Table.EraseFlashRegion, handle, offset, length);
}

VEK_STATUS VekUpdateFlashModule(VEK_ADAPTER_HANDLE handle, uint32_t module, uint8_t* data,
                                uint32_t length) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    const VEK_STATUS status = RefuseMixedSectors(handle, VEK_FLASH_CHIP_NOT_SUPPORTED);
    if (status != VEK_SUCCESS) return status;
    if (data == nullptr || length == 0 || module > VEK_FLASH_MODULE_LAST) {
        return VEK_INVALID_PARAMETER;
    }
    return CallSlot(handle->Table.UpdateFlashModule, handle, module, 0, data, length);
}

VEK_STATUS VekWriteSharedFlashImageEx(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length,
                                      uint32_t options, VEK_FLASH_PROGRESS_CALLBACK progress) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    const VEK_STATUS status = RefuseMixedSectors(handle, VEK_FLASH_CHIP_NOT_SUPPORTED);
    if (status != VEK_SUCCESS) return status;
    if (image == nullptr) return VEK_INVALID_PARAMETER;
    return ReportEnd(progress, CallSlot(handle->Table.WriteSharedFlashImageEx, handle, image,
                                        length, options, progress));
}

VEK_STATUS VekWriteSharedFlashImage(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length,
                                    VEK_FLASH_PROGRESS_CALLBACK progress) {
    return VekWriteSharedFlashImageEx(handle, image, length, 0, progress);
}

VEK_STATUS VekVerifyFlash(VEK_ADAPTER_HANDLE handle, uint32_t start, uint8_t* image,
                          uint32_t length, uint32_t* mismatch,
                          VEK_FLASH_PROGRESS_CALLBACK progress) {
    VekDebugPrint(VEK_TRACE_ENTRY, "Enter VekVerifyFlash function\n");
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (image == nullptr) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.VerifyFlash, handle, start, image, length, mismatch, progress);
}

uint32_t VekGetEepromFlashSize(VEK_ADAPTER_HANDLE handle) {
    VekDebugPrint(VEK_TRACE_ENTRY, "Enter VekGetEepromFlashSize function\n");
    if (!_VekIsAdapterHandleValid(handle)) return 0;
    return CallSlotOr(0, handle->Table.GetEepromFlashSize, handle);
}

VEK_STATUS VekVerifyNvm(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length,
                        uint32_t* failing_module, uint32_t* mismatch,
                        VEK_FLASH_PROGRESS_CALLBACK progress) {
    VekDebugPrint(VEK_TRACE_ENTRY, "Enter VekVerifyNvm function\n");
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (image == nullptr) {
        VekDebugPrint(VEK_TRACE_EEPROM | VEK_TRACE_FLASH, "%s error: invalid input parameter.\n",
                      __func__);
        return VEK_INVALID_PARAMETER;
    }
    VEK_STATUS status = CallSlot(handle->Table.VerifyNvm, handle, image, length, failing_module,
                                 mismatch, progress);
    if (status != VEK_NOT_IMPLEMENTED) return status;
    status = VekVerifyFlash(handle, 0, image, length, mismatch, progress);
    if (IsFailureOfFamily(status) && failing_module != nullptr) {
        *failing_module = VEK_FLASH_MODULE_WHOLE_FLASH;
    }
    return status;
}

VEK_STATUS VekVerifyNvmModule(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length,
                              uint32_t module, uint32_t* mismatch,
                              VEK_FLASH_PROGRESS_CALLBACK progress) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (image == nullptr || mismatch == nullptr || length == 0) return VEK_INVALID_PARAMETER;
    const VEK_STATUS status =
        CallSlot(handle->Table.VerifyNvmModule, handle, image, length, module, mismatch, progress);
    if (status != VEK_NOT_IMPLEMENTED) return status;
    return _VekGenericVerifyNvmModule(handle, image, length, module, mismatch, progress);
}
