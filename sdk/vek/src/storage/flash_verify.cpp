// Comparing the flash, or its modules, with an image.
#include <algorithm>

#include "adapter.h"
#include "storage/flash_generic.h"
#include "storage/flash_transfer.h"

namespace {

constexpr uint32_t BYTES_PER_REPORT = 1000;
constexpr uint32_t REPORTS_PER_MODULE = 10;
constexpr char kModuleVerifier[] = "_VekGenericVerifyNvmModule";

struct COMPARISON {
    VEK_ADAPTER_HANDLE Handle;
    const uint8_t* Image;
    uint32_t Length;
    uint32_t* Mismatch;
    VEK_FLASH_PROGRESS_CALLBACK Progress;
};

VEK_STATUS FailAt(const COMPARISON& comparison, uint32_t offset, VEK_STATUS status) {
    if (comparison.Mismatch != nullptr) *comparison.Mismatch = offset;
    return status;
}

VEK_STATUS CompareInWindow(const COMPARISON& comparison, uint32_t start, uint32_t end) {
    for (uint32_t i = start; i < end; i++) {
        if (i % BYTES_PER_REPORT == 0) ReportProgress(comparison.Progress, i, comparison.Length);
        uint8_t found = 0;
        if (VekReadFlash8(comparison.Handle, i, &found) != VEK_SUCCESS) {
            return FailAt(comparison, i, VEK_FLASH_READ_FAILED);
        }
        if (found != comparison.Image[i]) return FailAt(comparison, i, VEK_FLASH_IMAGE_BAD);
    }
    return VEK_SUCCESS;
}

// From `start` to the image's end; the buffer has room for that.
VEK_STATUS CompareOverPins(const COMPARISON& comparison, uint32_t start, uint8_t* buffer) {
    const uint32_t count = comparison.Length - start;
    const auto percent = static_cast<uint32_t>(uint64_t{start} * 100 / comparison.Length);
    if (_VekSerialFlashReadBuffer(comparison.Handle, count, buffer, start, comparison.Progress,
                                  percent) != VEK_SUCCESS) {
        return FailAt(comparison, start, VEK_FLASH_READ_FAILED);
    }
    const auto equal = static_cast<uint32_t>(
        std::mismatch(buffer, buffer + count, comparison.Image + start).first - buffer);
    return equal == count ? VEK_SUCCESS : FailAt(comparison, start + equal, VEK_FLASH_IMAGE_BAD);
}

// The comparison's image is the module alone; the buffer has room for it.
VEK_STATUS CompareModule(const COMPARISON& comparison, uint32_t module, uint8_t* buffer) {
    const uint32_t size = comparison.Length;
    const VEK_STATUS status = VekReadFlashModule(comparison.Handle, module, 0, buffer, size);
    if (status != VEK_SUCCESS) {
        VekDebugPrint(VEK_TRACE_FLASH, "%s: Error 0x%X - read module %d failed\n", kModuleVerifier,
                      status, module);
        return status;
    }
    const uint32_t bytes_per_report = std::max(size / REPORTS_PER_MODULE, 1u);
    for (uint32_t i = 0; i < size; i++) {
        if (i % bytes_per_report == 0) ReportProgress(comparison.Progress, i + 1, size);
        if (buffer[i] == comparison.Image[i]) continue;
        VekDebugPrint(VEK_TRACE_FLASH,
                      "%s: Error 0x%X - module %d verification failed on offset 0x%X\n",
                      kModuleVerifier, VEK_FLASH_IMAGE_BAD, module, i);
        return FailAt(comparison, i, VEK_FLASH_IMAGE_BAD);
    }
    return VEK_SUCCESS;
}

// The module's place in the image, if it is as large there as in the flash.
VEK_STATUS FindModule(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length, uint32_t module,
                      uint8_t** data, uint32_t* size) {
    if (!VekIsFlashModuleSupported(handle, module)) {
        VekDebugPrint(VEK_TRACE_FLASH, "%s: Error: Module %d is not supported\n", kModuleVerifier,
                      module);
        return VEK_WRONG_MODULE_FOR_DEVICE;
    }
    uint32_t size_in_flash = 0;
    VEK_STATUS status = VekGetFlashModuleSize(handle, module, &size_in_flash);
    if (status != VEK_SUCCESS) {
        VekDebugPrint(VEK_TRACE_FLASH, "Error: Unable to get module size\n");
        return status;
    }
    status = VekGetModuleFromComboImage(handle, module, image, length, data, size);
    if (status == VEK_FLASH_REGION_EMPTY) {
        VekDebugPrint(VEK_TRACE_FLASH, "%s: Error 0x%X - Empty module %d pointer\n",
                      kModuleVerifier, status, module);
    } else if (status != VEK_SUCCESS) {
        VekDebugPrint(VEK_TRACE_FLASH,
                      "%s: Error 0x%X - Problem getting module %d from combo image\n",
                      kModuleVerifier, status, module);
    } else if (*size != size_in_flash) {
        VekDebugPrint(VEK_TRACE_FLASH,
                      "%s: Error: Mismatch between sizes of module %d in flash (%d bytes) and file "
                      "(%d bytes)\n",
                      kModuleVerifier, module, size_in_flash, *size);
        return VEK_EEPROM_SIZE_INCORRECT;
    }
    return status;
}

}  // namespace

VEK_STATUS _VekGenericVerifyFlash(VEK_ADAPTER_HANDLE handle, uint32_t start, uint8_t* image,
                                  uint32_t length, uint32_t* mismatch,
                                  VEK_FLASH_PROGRESS_CALLBACK progress) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (image == nullptr || start > length) return VEK_INVALID_PARAMETER;
    const uint32_t window_end = std::min(UsableFlashSize(handle), length);
    uint32_t part_size = 0;
    (void)VekGetFlashChipSize(handle, &part_size);
    if (part_size < length) return VEK_FLASH_TOO_SMALL;
    uint32_t skipped = 0;
    VEK_STATUS status = CallSlot(handle->Table.AddFlashVerifySkip, handle, &skipped);
    if (IsFailureOfFamily(status)) return status;

    const COMPARISON comparison = {handle, image, length, mismatch, progress};
    const uint32_t first = start + LengthBelow(start, skipped, length);
    status = WithFlashOwnership(handle, VEK_FLASH_OWNERSHIP_READ, FLASH_OWNERSHIP::IF_KEPT,
                                [&] { return CompareInWindow(comparison, first, window_end); });
    const uint32_t rest = std::max(first, window_end);
    if (status != VEK_SUCCESS || rest == length) return ReportEnd(progress, status);

    auto* buffer = VekAllocate<uint8_t>(length - rest);
    if (buffer == nullptr) return VEK_ALLOCATION_FAILED;
    status = CompareOverPins(comparison, rest, buffer);
    VekFreeMemory(buffer);
    return ReportEnd(progress, status);
}

VEK_STATUS _VekGenericVerifyNvmModule(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length,
                                      uint32_t module, uint32_t* mismatch,
                                      VEK_FLASH_PROGRESS_CALLBACK progress) {
    if (handle == nullptr || image == nullptr || mismatch == nullptr || length == 0) {
        VekDebugPrint(VEK_TRACE_FLASH, "%s: Error: Invalid parameter\n", kModuleVerifier);
        return VEK_INVALID_PARAMETER;
    }
    uint8_t* data = nullptr;
    uint32_t size = 0;
    VEK_STATUS status = FindModule(handle, image, length, module, &data, &size);
    if (status != VEK_SUCCESS) return status;
    auto* buffer = VekAllocate<uint8_t>(size);
    if (buffer == nullptr) {
        VekDebugPrint(VEK_TRACE_FLASH,
                      "%s: Error: Unable to allocate ModuleBufferFromFlash memory\n",
                      kModuleVerifier);
        return VEK_ALLOCATION_FAILED;
    }
    status = CompareModule({handle, data, size, mismatch, progress}, module, buffer);
    VekFreeMemory(buffer);
    return status;
}

VEK_STATUS VekGenericVerifyNvm(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length,
                               uint32_t* failing_module, uint32_t* mismatch,
                               VEK_FLASH_PROGRESS_CALLBACK progress) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    const FLASH_MODULE_LIST list = ListFlashModules(
        handle, 1u << VEK_FLASH_MODULE_SHADOW_RAM | 1u << VEK_FLASH_MODULE_UNVERIFIED);
    for (uint32_t i = 0; i < list.Count; i++) {
        const uint32_t module = list.Modules[i];
        uint32_t size = 0;
        VEK_STATUS status = VekGetFlashModuleSize(handle, module, &size);
        if (status != VEK_SUCCESS) return status;
        status = _VekGenericVerifyNvmModule(handle, image, length, module, mismatch, nullptr);
        if (status != VEK_SUCCESS) {
            if (failing_module != nullptr) *failing_module = module;
            VekDebugPrint(VEK_TRACE_FLASH, "%s: Error 0x%X - module %d verification failed\n",
                          __func__, status, module);
            return status;
        }
        ReportProgress(progress, i + 1, list.Count);
    }
    return VEK_SUCCESS;
}
