#include "module7/qelt_spi_flash.h"

#include <algorithm>
#include <cstring>

#include "module7/qelt_adapter.h"
#include "module7/qelt_flash.h"

namespace {

constexpr uint32_t ERASED_DWORD = 0xFFFF'FFFF;

constexpr uint32_t kDword = sizeof(uint32_t);
constexpr uint32_t kWriteAttempts = 4;

// The dwords whose marks make the banks valid. They come last: before them an unfinished flash is
// blank, and takes an image again also after a power cut.
constexpr uint32_t kBankMarks[] = {0x1'0000, 0};

// The window of a blank NVM may be smaller than the part, and an image reach beyond it.
VEK_STATUS EraseForImage(VEK_ADAPTER_HANDLE handle, uint32_t length) {
    VEK_STATUS status = VekEraseFlashImage(handle);
    for (uint32_t address = handle->Flash.FlashSize; status == VEK_SUCCESS && address < length;
         address += SPI_FLASH_SECTOR_SIZE) {
        status = _VekSpiEraseFlashSectorAt(handle, address);
    }
    return VekTraceFailure(status, VEK_TRACE_FLASH, "ERROR: Flash erase failed\n");
}

VEK_STATUS ProgramDword(VEK_ADAPTER_HANDLE handle, uint32_t address, uint32_t dword) {
    VEK_STATUS status = VEK_SUCCESS;
    for (uint32_t attempt = 0; attempt < kWriteAttempts; ++attempt) {
        status = _VekQeltSpiWriteFlash32(handle, address, dword);
        if (status == VEK_SUCCESS) break;
    }
    return VekTraceFailure(status, VEK_TRACE_FLASH,
                           "ERROR: Flash write failed on offset 0x%X (Status: 0x%X).\n", address,
                           status);
}

VEK_STATUS WriteImage(VEK_ADAPTER_HANDLE handle, const uint8_t* image, uint32_t length,
                      uint32_t options, VEK_FLASH_PROGRESS_CALLBACK progress) {
    uint32_t usable = 0;
    VEK_STATUS status = VekGetFlashSize(handle, &usable);  // in debug mode this measures the part
    if (status != VEK_SUCCESS) {
        return VekTraceFailure(status, VEK_TRACE_FLASH, "ERROR: Get flash size failed.\n");
    }
    if (length == 0 || length > handle->Flash.FlashDeviceSize) return VEK_FLASH_IMAGE_BAD;
    if ((options & VEK_FLASH_SKIP_ERASE) == 0) status = EraseForImage(handle, length);
    if (status != VEK_SUCCESS) return status;

    VekDebugPrint(VEK_TRACE_FLASH, "Flash write started.\n");
    const auto program = [&](uint32_t address) {
        uint32_t dword = ERASED_DWORD;
        std::memcpy(&dword, image + address, std::min(kDword, length - address));
        return dword == ERASED_DWORD ? VEK_SUCCESS : ProgramDword(handle, address, dword);
    };
    for (uint32_t address = 0; address < length; address += kDword) {
        if (address % QELT_BYTES_PER_PROGRESS == 0) ReportProgress(progress, address, length);
        if (std::ranges::count(kBankMarks, address) != 0) continue;
        status = program(address);
        if (status != VEK_SUCCESS) return status;
    }
    for (const uint32_t address : kBankMarks) {
        if (address < length) status = program(address);
        if (status != VEK_SUCCESS) return status;
    }
    VekDebugPrint(VEK_TRACE_FLASH, "Flash write done.\n");
    return ReportEnd(progress, VEK_SUCCESS);
}

}  // namespace

VEK_STATUS _VekQeltSpiWriteFlash(VEK_ADAPTER_HANDLE handle, uint32_t address, const void* data,
                                 uint32_t length) {
    return _VekSpiWriteFlash(handle, address, data, length, VEK_FLASH_WRITE_FAILED);
}

VEK_STATUS _VekQeltSpiWriteFlash32(VEK_ADAPTER_HANDLE handle, uint32_t address, uint32_t value) {
    return _VekQeltSpiWriteFlash(handle, address, &value, kDword);
}

VEK_STATUS _VekQeltSpiEraseFlashSector(VEK_ADAPTER_HANDLE handle, uint32_t sector) {
    VekTraceEntry();
    return _VekSpiEraseFlashSector(handle, sector);
}

VEK_STATUS _VekQeltSpiWriteFlashSector(VEK_ADAPTER_HANDLE handle, uint32_t sector,
                                       const uint8_t* data, uint32_t length) {
    VekTraceEntry();
    return _VekSpiWriteFlashSector(handle, sector, data, length, VEK_FLASH_WRITE_FAILED);
}

VEK_STATUS _VekQeltSpiDiscoverFlashSize(VEK_ADAPTER_HANDLE handle, uint32_t* size) {
    VekTraceEntry();
    *size = _VekSpiMeasureFlash(handle);
    VekDebugPrint(VEK_TRACE_FLASH, "Estimated flash size: 0x%X\n", *size);
    return VEK_SUCCESS;
}

VEK_STATUS _VekQeltSpiGetFlashSize(VEK_ADAPTER_HANDLE handle, uint32_t* size) {
    qelt_hw* hw = _VekQeltHw(handle);
    VEK_STATUS status = VEK_SUCCESS;
    if (hw->flash_debug_mode && !hw->flash_size_rediscovered) {
        (void)_VekQeltSpiDiscoverFlashSize(handle, &handle->Flash.FlashDeviceSize);
        hw->flash_size_rediscovered = true;
        _VekQeltUnmapFlash(handle);
        status = _VekSpiMapMeasuredFlash(handle, __func__);
    }
    *size = handle->Flash.FlashSize;
    VekDebugPrint(VEK_TRACE_FLASH, "Usable flash size: 0x%X\n", *size);
    return status;
}

VEK_STATUS _VekQeltSpiEraseFlashImage(VEK_ADAPTER_HANDLE handle) {
    VekTraceEntry();
    return _VekSpiEraseFlashImage(handle);
}

VEK_STATUS _VekQeltSpiWriteFlashImage(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length,
                                      VEK_FLASH_PROGRESS_CALLBACK progress) {
    return _VekQeltSpiWriteFlashImageEx(handle, image, length, 0, progress);
}

VEK_STATUS _VekQeltSpiWriteFlashImageEx(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length,
                                        uint32_t options, VEK_FLASH_PROGRESS_CALLBACK progress) {
    VekTraceEntry();
    return WithFlashOwnership(
        handle, VEK_FLASH_OWNERSHIP_WRITE, FLASH_OWNERSHIP::REQUIRED,
        [&] { return WriteImage(handle, image, length, options, progress); },
        "ERROR: Failed to acquire flash ownership\n");
}
