#include "module0/flash/k461_flash.h"

#include <algorithm>

#include "module0/eeprom/k30x_nvm_identity.h"
#include "module0/eeprom/k30x_storage.h"
#include "module0/flash/k30x_flash_identification.h"
#include "module0/flash/k461_flash_modules.h"
#include "module0/flash/k461_flash_update.h"
#include "module0/flash/k461_flash_verify.h"
#include "storage/flash_generic.h"

namespace {

constexpr uint32_t FLASH_MODE = 0x1'2044;
constexpr uint32_t FLASH_MODE_FIRMWARE_ERASES = 0x0008'0000;

constexpr uint32_t FLSW_ERASE_ALL = 0x0300'0000;

constexpr uint32_t kSemaphoreTries = 10;
constexpr uint32_t kSemaphorePauseUs = 800'000;

constexpr VEK_DEBUG_MASK TRACE_FAILURE = VEK_TRACE_FLASH | VEK_TRACE_ERROR;

// Reading needs no semaphore.
VEK_STATUS _VekK461AcquireFlashOwnership(VEK_ADAPTER_HANDLE handle, uint8_t write) {
    if (write == VEK_FLASH_OWNERSHIP_READ) return VEK_SUCCESS;
    dovra_hw* hw = _VekK30xHw(handle);
    if (hw->nvm.ops.acquire == nullptr) return VEK_NOT_ENABLED;  // the registers are not mapped
    if (VekPoll(POLL_ORDER::READ_THEN_PAUSE, kSemaphoreTries, kSemaphorePauseUs,
                [&] { return hw->nvm.ops.acquire(hw) == DOVRA_SUCCESS; })) {
        hw->nvm.held_by_caller = true;  // the accesses to its words need no other
        return VEK_SUCCESS;
    }
    return VekTraceFailure(VEK_TIMEOUT, VEK_TRACE_FLASH, "Error: Unable to acquire SW semaphore\n");
}

// After a read the semaphore, if it is taken, is another program's.
VEK_STATUS _VekK461ReleaseFlashOwnership(VEK_ADAPTER_HANDLE handle) {
    dovra_hw* hw = _VekK30xHw(handle);
    if (!handle->Flash.WriteOwned) return VEK_SUCCESS;
    hw->nvm.held_by_caller = false;
    hw->nvm.ops.release(hw);
    return VEK_SUCCESS;
}

VEK_STATUS StartErase(VEK_ADAPTER_HANDLE handle) {
    return VekTraceFailure(_VekFlswIssueCommand(handle, FLSW_ERASE_ALL, 0), VEK_TRACE_FLASH,
                           "Command not valid!\n");
}

VEK_STATUS EraseWithoutFirmware(VEK_ADAPTER_HANDLE handle) {
    (void)ChangeStorageRegister(handle, FLASH_MODE, FLASH_MODE_FIRMWARE_ERASES, 0);
    const VEK_STATUS status = StartErase(handle);
    if (status != VEK_SUCCESS) return status;
    return VekTraceFailure(_VekFlswWaitForDone(handle, nullptr), VEK_TRACE_FLASH,
                           "Flash erase timed out.\n");
}

VEK_STATUS EraseByEngine(VEK_ADAPTER_HANDLE handle) {
    if ((StorageRegister(handle, DOVRA_FWSM) & DOVRA_FWSM_VALID) == 0) {
        VekDebugPrint(VEK_TRACE_FLASH, "Firmware is corrupted!.\n");
        return EraseWithoutFirmware(handle);
    }
    VEK_STATUS status = VekTraceFailure(_VekFlswWaitForDone(handle, nullptr), VEK_TRACE_FLASH,
                                        "Flash not ready!\n");
    if (status == VEK_SUCCESS) status = StartErase(handle);
    if (status != VEK_SUCCESS) return status;
    if (_VekFlswWaitForDone(handle, nullptr) == VEK_SUCCESS) {
        VekDebugPrint(VEK_TRACE_FLASH, "Flash erased successfully.\n");
        return VEK_SUCCESS;
    }
    VekDebugPrint(VEK_TRACE_FLASH, "Flash erase timed out Retrying.\n");
    return EraseWithoutFirmware(handle);
}

VEK_STATUS WriteImageWithItsAddress(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length,
                                    VEK_FLASH_PROGRESS_CALLBACK progress) {
    return _VekK461WriteFlashImage(handle, image, length, VEK_FLASH_OVERWRITE_MAC, progress);
}

VEK_STATUS _VekK461WriteFlashRegionProtected(VEK_ADAPTER_HANDLE handle, const uint8_t* data,
                                             uint32_t length, uint32_t offset,
                                             VEK_FLASH_PROGRESS_CALLBACK progress) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (_VekK461IsRegionProtected(handle, offset, length)) {
        return VekTraceFailure(VEK_FLASH_REGION_PROTECTED, VEK_TRACE_FLASH,
                               "ERROR: Trying to write to protected region\n");
    }
    return _VekFlswWriteFlashRegion(handle, data, length, offset, progress);
}

void RemoveModuleOperations(VEK_ADAPTER_FUNCTION_TABLE* table) {
    table->IsFlashModuleSupported = nullptr;
    table->GetFlashModuleSize = nullptr;
    table->ReadFlashModule = nullptr;
    table->UpdateFlashModule = nullptr;
    table->VerifyFlash = nullptr;
    table->VerifyNvm = nullptr;
    table->VerifyNvmModule = nullptr;
}

void RemoveAccessOperations(VEK_ADAPTER_FUNCTION_TABLE* table) {
    table->ReadFlash32 = nullptr;
    table->ReadFlash16 = nullptr;
    table->ReadFlash8 = nullptr;
    table->FlashWriteEnable = nullptr;
    table->FlashWriteDisable = nullptr;
    table->WriteFlash32 = nullptr;
    table->WriteFlash16 = nullptr;
    table->WriteFlash8 = nullptr;
    table->EraseFlashImage = nullptr;
    table->EraseFlashRegion = nullptr;
    table->WriteFlashImage = nullptr;
    table->WriteFlashRegion = nullptr;
    table->WriteSharedFlashImageEx = nullptr;
}

}  // namespace

void _VekK461InstallFlashOperations(VEK_ADAPTER_HANDLE handle) {
    VEK_ADAPTER_FUNCTION_TABLE* table = &handle->Table;
    table->IsFlashModuleSupported = _VekK461IsFlashModuleSupported;
    table->GetFlashModuleSize = _VekK461GetFlashModuleSize;
    table->ReadFlashModuleSizeField = _VekK461ReadFlashModuleSizeField;
    table->GetFlashModulePointer = _VekK461GetFlashModulePointer;
    table->GetFlashModuleOffset = _VekK461GetFlashModuleOffset;
    table->ReadFlash32 = _VekFlswReadFlash32;
    table->ReadFlash16 = _VekFlswReadFlash16;
    table->ReadFlash8 = _VekFlswReadFlash8;
    table->ReadFlashImage = _VekFlswReadFlashImage;
    table->ReadFlashModule = _VekK461ReadFlashModule;
    table->FlashWriteEnable = _VekFlashWriteEnableNop;
    table->FlashWriteDisable = _VekFlashWriteDisableNop;
    table->WriteFlash32 = _VekFlswWriteFlash32;
    table->WriteFlash16 = _VekFlswWriteFlash16;
    table->WriteFlash8 = _VekFlswWriteFlash8;
    table->EraseFlashImage = _VekK461EraseFlashmage;
    table->EraseFlashRegion = VekFlswEraseFlashRegion;
    table->UpdateFlashModule = _VekK461UpdateFlashModule;
    table->WriteFlashImage = WriteImageWithItsAddress;
    table->WriteFlashRegion = _VekFlswWriteFlashRegion;
    table->WriteSharedFlashImageEx = _VekK461WriteSharedFlashImageEx;
    table->AcquireFlashOwnership = _VekK461AcquireFlashOwnership;
    table->ReleaseFlashOwnership = _VekK461ReleaseFlashOwnership;
    table->VerifyFlash = _VekGenericVerifyFlash;
    table->VerifyNvm = _VekK461VerifyNvm;
    table->VerifyNvmModule = _VekGenericVerifyNvmModule;

    const uint32_t mode = _VekK461GetFlashAccessMode(handle);
    if (mode == K461_FLASH_ABSENT) {
        RemoveModuleOperations(table);
        RemoveAccessOperations(table);
    } else if (handle->Ids.DeviceId == VEK_DEVICE_K461_N1) {  // its flash is still blank
        RemoveModuleOperations(table);
        table->WriteSharedFlashImageEx = _VekK461WriteFlashImage;
    } else if (mode == K461_FLASH_GUARDED) {
        table->EraseFlashImage = nullptr;
        table->WriteFlashImage = nullptr;
        table->WriteFlashRegion = _VekK461WriteFlashRegionProtected;
        table->VerifyFlash = _VekK461VerifyFlash;
    }
}

VEK_STATUS _VekK461EraseFlashmage(VEK_ADAPTER_HANDLE handle) {
    VekTraceEntry(VEK_TRACE_ENTRY | VEK_TRACE_FLASH);
    if (EraseByEngine(handle) == VEK_SUCCESS) return VEK_SUCCESS;
    VekDebugPrint(VEK_TRACE_FLASH,
                  "Erase operation failed using FLSW! Trying to erase using Bit-banging\n");
    return _VekSerialFlashEraseEntireFlashImage(handle);
}

VEK_STATUS _VekK461WriteFlashImage(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length,
                                   uint32_t options, VEK_FLASH_PROGRESS_CALLBACK progress) {
    VekTraceEntry();
    uint32_t size = 0;
    VEK_STATUS status = VekGetFlashSize(handle, &size);
    if (status != VEK_SUCCESS) {
        return VekTraceFailure(status, TRACE_FAILURE, "Flash size cannot be defined\n");
    }
    if (image == nullptr || length == 0 || length > size) {
        return VekTraceFailure(VEK_FLASH_IMAGE_BAD, TRACE_FAILURE,
                               "Flash image doesn't fit flash device\n");
    }
    if ((options & VEK_FLASH_OVERWRITE_MAC) == 0) {
        return VekTraceFailure(VEK_NOT_IMPLEMENTED, TRACE_FAILURE,
                               "MAC address preservation not supported.\n");
    }
    if ((options & VEK_FLASH_SKIP_ERASE) == 0) status = VekEraseFlashImage(handle);
    if (status != VEK_SUCCESS) {
        return VekTraceFailure(status, TRACE_FAILURE, "Flash region cannot be erased\n");
    }
    return VekTraceFailure(_VekFlswWriteFlashData(handle, 0, length, image, progress),
                           TRACE_FAILURE, "Flash region cannot be written\n");
}

bool _VekK461WriteReaches(uint32_t start, uint32_t length, uint32_t other_start,
                          uint32_t other_length) {
    constexpr uint64_t sector = K461_SECTOR_BYTES;
    const uint64_t first = start / sector * sector;
    const uint64_t end = (uint64_t{start} + length + sector - 1) / sector * sector;
    return end > other_start && first < uint64_t{other_start} + other_length;
}

bool _VekK461IsRegionProtected(VEK_ADAPTER_HANDLE handle, uint32_t start, uint32_t length) {
    if (start < K461_OPTION_ROM_START) return true;
    uint32_t firmware = 0;
    uint32_t size = 0;
    if (_VekK461GetFlashModuleOffset(handle, VEK_FLASH_MODULE_FIRMWARE, &firmware) != VEK_SUCCESS) {
        VekDebugPrint(VEK_TRACE_FLASH, "Error reading FLASH module offset");
        return true;
    }
    if (_VekK461GetFlashModuleSize(handle, VEK_FLASH_MODULE_FIRMWARE, &size) != VEK_SUCCESS) {
        VekDebugPrint(VEK_TRACE_FLASH, "Error reading FLASH module size");
        return true;
    }
    VekDebugPrint(VEK_TRACE_FLASH, "Protected module Start 0x%x, End 0x%x\n", firmware,
                  firmware + size - 1);
    VekDebugPrint(VEK_TRACE_FLASH, "Tried to write from 0x%x to 0x%x\n", start, start + length - 1);
    if (!_VekK461WriteReaches(start, length, firmware, size)) return false;
    VekDebugPrint(VEK_TRACE_FLASH, "Tried to write to protected region!\n");
    return true;
}

VEK_STATUS _VekK461SaveMacAddress(VEK_ADAPTER_HANDLE handle, uint8_t* buffer, uint32_t size) {
    uint8_t address[2 * NVM_ADDRESS_WORDS] = {};
    const VEK_STATUS status = VekReadMacAddressFromNvm(handle, K30X_ADDRESS_OWN, address);
    if (status != VEK_SUCCESS) {
        return VekTraceFailure(status, VEK_TRACE_FLASH, "MAC Address cannot be saved\n");
    }
    const auto is_all = [&](uint8_t byte) {
        return std::ranges::count(address, byte) == sizeof address;
    };
    if (!is_all(0x00) && !is_all(0xFF) && size >= sizeof address)
        std::ranges::copy(address, buffer);
    return VEK_SUCCESS;
}
