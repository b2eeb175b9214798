// Writing whole images, regions and combined images.
#include <cstring>

#include "adapter.h"
#include "storage/flash_generic.h"
#include "storage/flash_transfer.h"
#include "storage/keeping.h"

namespace {

constexpr uint32_t kEraseTries = 10;
constexpr uint32_t kAfterEraseUs = 100;
constexpr uint32_t SMALLEST_COMBINED_IMAGE = 0x10'0000;

template <typename Erase>
VEK_STATUS EraseWithRetries(const char* failure_trace, Erase erase) {
    VEK_STATUS status = erase();
    for (uint32_t tries = 1; tries < kEraseTries && status != VEK_SUCCESS; tries++) {
        status = erase();
    }
    if (status != VEK_SUCCESS) {
        VekDebugPrint(VEK_TRACE_FLASH, "%s", failure_trace);
        return status;
    }
    VekDelayMicroseconds(kAfterEraseUs);
    return VEK_SUCCESS;
}

// One ownership covers both, or a refusal between them would leave the range blank.
template <typename Erase, typename Program>
VEK_STATUS EraseAndProgram(VEK_ADAPTER_HANDLE handle, uint32_t options, const char* erase_failed,
                           Erase erase, Program program) {
    return WithFlashToChange(handle, [&] {
        if ((options & VEK_FLASH_SKIP_ERASE) == 0) {
            const VEK_STATUS erased = EraseWithRetries(erase_failed, erase);
            if (erased != VEK_SUCCESS) return erased;
        }
        TouchFlash(handle);
        (void)VekFlashWriteEnable(handle);
        const VEK_STATUS status = program();
        (void)VekFlashWriteDisable(handle);
        return status;
    });
}

// Whether there is a way to program a serial part up to this byte.
bool HasSerialWriter(VEK_ADAPTER_HANDLE handle, uint32_t end) {
    const VEK_FLASH_INFO& flash = handle->Flash;
    if (!flash.PartApplied) return false;
    return IsProgrammedOverPins(flash.Kind) ||
           (end <= UsableFlashSize(handle) && flash.FlashWindow != nullptr);
}

uint32_t SectorSize(const VEK_FLASH_INFO& flash) {
    return flash.SmallSectorSize != 0 ? flash.SmallSectorSize : flash.BlockSize;
}

// Byte by byte where the family keeps no flash ownership, as the data are written there.
VEK_STATUS ReadRange(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t length, uint8_t* bytes) {
    VEK_STATUS status = VekMemReadFlashData(handle, offset, length, bytes, nullptr);
    if (status != VEK_NOT_IMPLEMENTED) return status;
    status = VEK_SUCCESS;
    for (uint32_t i = 0; i < length && status == VEK_SUCCESS; i++) {
        status = VekReadFlash8(handle, offset + i, &bytes[i]);
    }
    return status;
}

VEK_STATUS CheckRegionStart(const VEK_FLASH_INFO& flash, uint32_t offset) {
    const uint32_t sector = SectorSize(flash);
    if (offset == 0) return VEK_SUCCESS;
    if (sector == 0) {
        VekDebugPrint(VEK_TRACE_FLASH,
                      "Flash sector erase not supported on this hardware.  Unable to program flash "
                      "at region offset 0x%X\n",
                      offset);
        return VEK_FLASH_INDEX_BAD;
    }
    if (offset % sector != 0) {
        VekDebugPrint(VEK_TRACE_FLASH,
                      "Flash region offset does not align to Flash sector size.  Sector size = "
                      "0x%X and requested Region Offset = 0x%X\n",
                      sector, offset);
        return VEK_FLASH_INDEX_BAD;
    }
    return VEK_SUCCESS;
}

// Runs `work(words, count)` on an aligned copy of the bytes.
template <typename Work>
VEK_STATUS WithWords(const uint8_t* bytes, uint32_t length, Work work) {
    const uint32_t count = length / sizeof(uint16_t);
    auto* words = VekAllocate<uint16_t>(count);
    if (words == nullptr) return VEK_ALLOCATION_FAILED;
    std::memcpy(words, bytes, count * sizeof(uint16_t));
    const VEK_STATUS status = work(words, count);
    VekFreeMemory(words);
    return status;
}

VEK_STATUS MendChecksums(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length) {
    return WithWords(image, length, [&](uint16_t* words, uint32_t count) {
        const VEK_STATUS status = VekUpdateManageabilityChecksums(handle, words, count);
        if (status == VEK_SUCCESS) std::memcpy(image, words, count * sizeof(uint16_t));
        return status;
    });
}

VEK_STATUS WriteModule(VEK_ADAPTER_HANDLE handle, uint32_t module, uint8_t* image, uint32_t length,
                       uint32_t options) {
    uint8_t* data = nullptr;
    uint32_t size = 0;
    const VEK_STATUS status =
        VekGetModuleFromComboImage(handle, module, image, length, &data, &size);
    if (status == VEK_FLASH_REGION_EMPTY) return VEK_SUCCESS;
    if (status != VEK_SUCCESS) return status;
    if (module == VEK_FLASH_MODULE_SHADOW_RAM) {
        const uint8_t overwrite_mac = (options & VEK_FLASH_OVERWRITE_MAC) != 0;
        return WithWords(data, size, [&](uint16_t* words, uint32_t count) {
            return VekWriteSharedEepromImage(handle, words, count, overwrite_mac, 1, nullptr);
        });
    }
    if (module == VEK_FLASH_MODULE_OPTION_ROM && (options & VEK_FLASH_SKIP_OPTION_ROM) != 0) {
        return VEK_SUCCESS;
    }
    return VekUpdateFlashModule(handle, module, data, size);
}

}  // namespace

VEK_STATUS _VekGenericWriteFlashImage(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length,
                                      VEK_FLASH_PROGRESS_CALLBACK progress) {
    return _VekGenericWriteFlashImageEx(handle, image, length, VEK_FLASH_OVERWRITE_MAC, progress);
}

VEK_STATUS _VekGenericWriteFlashImageEx(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length,
                                        uint32_t options, VEK_FLASH_PROGRESS_CALLBACK progress) {
    if (!_VekIsAdapterHandleValid(handle)) {
        VekDebugPrint(VEK_TRACE_FLASH, "ERROR: Invalid adapter handle.\n");
        return VEK_INVALID_HANDLE;
    }
    if ((options & VEK_FLASH_OVERWRITE_MAC) == 0) {
        VekDebugPrint(VEK_TRACE_FLASH,
                      "MAC address preservation not supported in generic function.\n");
        return VEK_NOT_IMPLEMENTED;
    }
    const VEK_FLASH_INFO& flash = handle->Flash;
    const uint32_t size = flash.PartApplied ? flash.FlashDeviceSize : UsableFlashSize(handle);
    if (image == nullptr || length == 0 || length > size) {
        VekDebugPrint(VEK_TRACE_FLASH, "ERROR: Bad flash image.\n");
        return VEK_FLASH_IMAGE_BAD;
    }
    const FLASH_IMAGE_WRITER write_parallel = _VekFindParallelFlashWriter(flash.FlashId);
    if (write_parallel == nullptr && !HasSerialWriter(handle, length)) return VEK_FLASH_ID_UNKNOWN;

    const auto erase = [&] { return _VekSerialFlashEraseForLength(handle, length); };
    const auto program = [&] {
        if (write_parallel != nullptr) return write_parallel(handle, image, length, progress);
        return _VekSerialFlashWriteImage(handle, image, length, 0, progress);
    };
    return EraseAndProgram(handle, options, "ERROR: Flash erase failed\n", erase, program);
}

VEK_STATUS _VekGenericWriteFlashRegion(VEK_ADAPTER_HANDLE handle, const uint8_t* data,
                                       uint32_t length, uint32_t offset,
                                       VEK_FLASH_PROGRESS_CALLBACK progress) {
    return _VekGenericWriteFlashRegionEx(handle, data, length, offset, 0, progress);
}

VEK_STATUS _VekGenericWriteFlashRegionEx(VEK_ADAPTER_HANDLE handle, const uint8_t* data,
                                         uint32_t length, uint32_t offset, uint32_t options,
                                         VEK_FLASH_PROGRESS_CALLBACK progress) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    const VEK_FLASH_INFO& flash = handle->Flash;
    if (!flash.PartApplied) return VEK_NOT_IMPLEMENTED;
    if (offset > flash.FlashDeviceSize) {
        VekDebugPrint(VEK_TRACE_FLASH, "Incorrect Region Offset 0x%X\n", offset);
        return VEK_FLASH_INDEX_BAD;
    }
    if (data == nullptr || length > flash.FlashDeviceSize - offset) return VEK_FLASH_IMAGE_BAD;
    const VEK_STATUS status = CheckRegionStart(flash, offset);
    if (status != VEK_SUCCESS) return status;

    const auto write = [&](uint32_t start, uint32_t size, const uint8_t* bytes) {
        if (!HasSerialWriter(handle, start + size)) return VEK_FLASH_ID_UNKNOWN;
        const auto erase = [&] { return VekEraseFlashRegion(handle, start, size); };
        const auto program = [&] {
            return _VekSerialFlashWriteImage(handle, bytes, size, start, progress);
        };
        return EraseAndProgram(handle, options, "Flash erase error\n", erase, program);
    };
    const uint32_t sector = SectorSize(flash);
    if ((options & VEK_FLASH_SKIP_ERASE) != 0 || sector == 0) return write(offset, length, data);
    return WithFlashToChange(handle, [&] {
        const auto read = [&](uint32_t start, uint32_t size, uint8_t* bytes) {
            return ReadRange(handle, start, size, bytes);
        };
        return WriteWholeSectors(sector, offset, length, data, read, write);
    });
}

VEK_STATUS VekGenericWriteSharedFlashImage(VEK_ADAPTER_HANDLE handle, uint8_t* image,
                                           uint32_t length, VEK_FLASH_PROGRESS_CALLBACK progress) {
    return VekGenericWriteSharedFlashImageEx(handle, image, length, 0, progress);
}

VEK_STATUS VekGenericWriteSharedFlashImageEx(VEK_ADAPTER_HANDLE handle, uint8_t* image,
                                             uint32_t length, uint32_t options,
                                             VEK_FLASH_PROGRESS_CALLBACK progress) {
    VekDebugPrint(VEK_TRACE_ENTRY, "Entering VekGenericWriteSharedFlashImageEx. \n");
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (image == nullptr) return VEK_INVALID_PARAMETER;
    if (VekGetEepromInfoStructure(handle)->Kind != VEK_EEPROM_KIND_SHADOW_RAM) {
        return VEK_NOT_IMPLEMENTED;
    }
    if (length < SMALLEST_COMBINED_IMAGE || length > UsableFlashSize(handle)) {
        return VEK_FLASH_IMAGE_BAD;
    }
    VEK_STATUS status = MendChecksums(handle, image, length);
    if (status != VEK_SUCCESS) return status;

    const FLASH_MODULE_LIST list = ListFlashModules(handle);
    for (uint32_t i = 0; i < list.Count && status == VEK_SUCCESS; i++) {
        ReportProgress(progress, i, list.Count);
        status = WriteModule(handle, list.Modules[i], image, length, options);
    }
    ReportProgress(progress, 1, 1);
    return status;
}
