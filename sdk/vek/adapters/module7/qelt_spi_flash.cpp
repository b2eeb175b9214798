#include "module7/qelt_spi_flash.h"

#include <algorithm>
#include <cstring>

#include "module7/hardware/qelt_osdep.h"
#include "module7/hardware/qelt_registers.h"
#include "module7/qelt_adapter.h"
#include "module7/qelt_flash.h"

namespace {

constexpr uint32_t SECTOR_BYTES = 4096;
constexpr uint32_t LARGEST_TRANSFER = 64;
constexpr uint32_t ERASE_BYTE_COUNT = 16;
constexpr uint32_t ERASED_DWORD = 0xFFFF'FFFF;

constexpr uint32_t kDword = sizeof(uint32_t);
constexpr uint32_t kFirstProbeStep = 4 << 20;
constexpr uint32_t kWriteAttempts = 4;
constexpr uint32_t kBusyLimitMs = 500;
constexpr uint32_t kTransferStepMs = 1;
constexpr uint32_t kUsualStepMs = 10;

struct TRANSACTION {
    uint32_t Operation;
    uint32_t Address;
    uint32_t ByteCount;
    const void* Data;  // of a write
    uint32_t Start;
    uint32_t StepMs;
};

enum class OUTCOME { DONE, BUSY_BEFORE, BUSY_AFTER, SIZE_MISMATCH, SPI_ERROR };

OUTCOME Run(VEK_ADAPTER_HANDLE handle, const TRANSACTION& transaction) {
    qelt_hw* hw = _VekQeltHw(handle);
    if (_VekQeltSpiWaitWhileBusy(handle, kBusyLimitMs, transaction.StepMs)) {
        return OUTCOME::BUSY_BEFORE;
    }
    qelt_write_register(hw, QELT_SPI_OPERATION, transaction.Operation);
    qelt_write_register(hw, QELT_SPI_ADDRESS, transaction.Address);
    qelt_write_register(hw, QELT_SPI_BYTE_COUNT, transaction.ByteCount);
    for (uint32_t i = 0; transaction.Data != nullptr && i < transaction.ByteCount; i += kDword) {
        uint32_t dword;
        std::memcpy(&dword, static_cast<const uint8_t*>(transaction.Data) + i, kDword);
        qelt_write_register(hw, QELT_SPI_WRITE_DATA, dword);
    }
    qelt_write_register(hw, QELT_SPI_CONTROL, transaction.Start);
    if (_VekQeltSpiWaitWhileBusy(handle, kBusyLimitMs, transaction.StepMs)) {
        return OUTCOME::BUSY_AFTER;
    }
    const uint32_t result = qelt_read_register(hw, QELT_SPI_RESULT);
    const bool moves_data = transaction.Operation != QELT_SPI_OPERATION_ERASE;
    if (moves_data && GetBits(result, QELT_SPI_RESULT_SIZE_MISMATCH)) return OUTCOME::SIZE_MISMATCH;
    return GetBits(result, QELT_SPI_RESULT_ERROR) ? OUTCOME::SPI_ERROR : OUTCOME::DONE;
}

bool IsTransferLength(uint32_t length) {
    return length <= LARGEST_TRANSFER && length % kDword == 0;
}

VEK_STATUS Fail(VEK_STATUS status, const char* problem) {
    return VekTraceFailure(status, VEK_TRACE_FLASH, "ERROR: %s\n", problem);
}

VEK_STATUS FailAt(VEK_STATUS status, const char* problem, uint32_t address) {
    return VekTraceFailure(status, VEK_TRACE_FLASH, "ERROR: %s (Offset: 0x%X).\n", problem,
                           address);
}

VEK_STATUS ReadStatus(OUTCOME outcome, uint32_t address) {
    switch (outcome) {
        case OUTCOME::DONE:
            break;
        case OUTCOME::BUSY_BEFORE:
            return Fail(VEK_RESOURCE_UNAVAILABLE, "Flash is busy. Read did not succeed.");
        case OUTCOME::BUSY_AFTER:
            return FailAt(VEK_FLASH_READ_FAILED, "Flash is busy. Read flash dword failed", address);
        case OUTCOME::SIZE_MISMATCH:
            return FailAt(VEK_FLASH_READ_FAILED,
                          "Read flash dword failed, expected data size mismatch", address);
        case OUTCOME::SPI_ERROR:
            return FailAt(VEK_FLASH_READ_FAILED, "Read flash dword failed", address);
    }
    return VEK_SUCCESS;
}

VEK_STATUS WriteStatus(OUTCOME outcome) {
    switch (outcome) {
        case OUTCOME::DONE:
            break;
        case OUTCOME::BUSY_BEFORE:
            return Fail(VEK_RESOURCE_UNAVAILABLE, "Write flash not started - flash is busy.");
        case OUTCOME::BUSY_AFTER:
            return Fail(VEK_FLASH_WRITE_FAILED, "Write flash failed - flash is busy.");
        case OUTCOME::SIZE_MISMATCH:
            return Fail(VEK_FLASH_WRITE_FAILED,
                        "Write flash failed - expected data size mismatch.");
        case OUTCOME::SPI_ERROR:
            return Fail(VEK_FLASH_WRITE_FAILED, "Write flash failed - error on SPI.");
    }
    return VEK_SUCCESS;
}

VEK_STATUS EraseSectorAt(VEK_ADAPTER_HANDLE handle, uint32_t address) {
    switch (Run(handle, {QELT_SPI_OPERATION_ERASE, address, ERASE_BYTE_COUNT, nullptr,
                         QELT_SPI_START_CHANGE, kUsualStepMs})) {
        case OUTCOME::DONE:
            break;
        case OUTCOME::BUSY_BEFORE:
            return Fail(VEK_FLASH_ERASE_FAILED, "Flash is busy. Erase did not succeed.");
        case OUTCOME::BUSY_AFTER:
            return FailAt(VEK_FLASH_ERASE_FAILED,
                          "Flash is busy. Erase failed in the middle of operation", address);
        case OUTCOME::SIZE_MISMATCH:
        case OUTCOME::SPI_ERROR:
            return FailAt(VEK_FLASH_ERASE_FAILED, "Erase flash sector failed, try one more time",
                          address);
    }
    return VEK_SUCCESS;
}

VEK_STATUS GetSize(VEK_ADAPTER_HANDLE handle, uint32_t* size) {
    return Fail(VekGetFlashSize(handle, size), "Get flash size failed.");
}

template <typename T>
VEK_STATUS ReadValue(VEK_ADAPTER_HANDLE handle, uint32_t address, T* value) {
    uint32_t dword = 0;
    const VEK_STATUS status = _VekQeltSpiReadFlash(handle, address, &dword, kDword);
    if (status == VEK_SUCCESS) *value = static_cast<T>(dword);
    return status;
}

VEK_STATUS MeasureAndRemap(VEK_ADAPTER_HANDLE handle, const char* caller) {
    VEK_FLASH_INFO& flash = handle->Flash;
    (void)_VekQeltSpiDiscoverFlashSize(handle, &flash.FlashDeviceSize);
    VekDebugPrint(VEK_TRACE_FLASH, "Flash size updated to: 0x%X (debug mode ON).\n",
                  flash.FlashDeviceSize);
    _VekQeltHw(handle)->flash_size_rediscovered = true;
    _VekQeltUnmapFlash(handle);
    flash.FlashSize = flash.FlashDeviceSize;
    if (flash.FlashBarAddress == 0 || flash.FlashSize == 0) return VEK_SUCCESS;
    const VEK_STATUS status =
        VekMapPhysicalAddress(&flash.FlashWindow, flash.FlashBarAddress, &flash.FlashSize);
    if (status == VEK_SUCCESS) VekDebugPrint(VEK_TRACE_FLASH, "%s: Flash was re-mapped.\n", caller);
    return status;
}

// The window of a blank NVM may be smaller than the part, and an image reach beyond it.
VEK_STATUS EraseForImage(VEK_ADAPTER_HANDLE handle, uint32_t length) {
    VEK_STATUS status = VekEraseFlashImage(handle);
    for (uint32_t address = handle->Flash.FlashSize; status == VEK_SUCCESS && address < length;
         address += SECTOR_BYTES) {
        status = EraseSectorAt(handle, address);
    }
    return Fail(status, "Flash erase failed");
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
    VEK_STATUS status = GetSize(handle, &usable);  // in debug mode this measures the part
    if (status != VEK_SUCCESS) return status;
    if (length == 0 || length > handle->Flash.FlashDeviceSize) return VEK_FLASH_IMAGE_BAD;
    if ((options & VEK_FLASH_SKIP_ERASE) == 0) status = EraseForImage(handle, length);
    if (status != VEK_SUCCESS) return status;

    VekDebugPrint(VEK_TRACE_FLASH, "Flash write started.\n");
    for (uint32_t address = 0; address < length; address += kDword) {
        if (address % QELT_BYTES_PER_PROGRESS == 0) ReportProgress(progress, address, length);
        uint32_t dword = ERASED_DWORD;
        std::memcpy(&dword, image + address, std::min(kDword, length - address));
        if (dword == ERASED_DWORD) continue;
        status = ProgramDword(handle, address, dword);
        if (status != VEK_SUCCESS) return status;
    }
    VekDebugPrint(VEK_TRACE_FLASH, "Flash write done.\n");
    return ReportEnd(progress, VEK_SUCCESS);
}

}  // namespace

bool _VekQeltSpiWaitWhileBusy(VEK_ADAPTER_HANDLE handle, uint32_t limit_ms, uint32_t step_ms) {
    if (limit_ms == 0) limit_ms = kBusyLimitMs;
    if (step_ms == 0) step_ms = kUsualStepMs;
    const uint32_t reads = (limit_ms - 1) / step_ms + 1;
    return !VekPoll(POLL_ORDER::READ_THEN_PAUSE, reads, step_ms * 1000, [&] {
        const uint32_t control = qelt_read_register(_VekQeltHw(handle), QELT_SPI_CONTROL);
        return GetBits(control, QELT_SPI_CONTROL_BUSY) == 0;
    });
}

VEK_STATUS _VekQeltSpiReadFlash(VEK_ADAPTER_HANDLE handle, uint32_t address, void* buffer,
                                uint32_t length) {
    if (!IsTransferLength(length)) return VEK_INVALID_PARAMETER;
    const uint32_t start =
        PutBits(QELT_SPI_START_READ, QELT_SPI_CONTROL_READ_DWORDS, length / kDword);
    const VEK_STATUS status = ReadStatus(
        Run(handle, {QELT_SPI_OPERATION_READ, address, length, nullptr, start, kTransferStepMs}),
        address);
    if (status != VEK_SUCCESS) return status;
    for (uint32_t i = 0; i < length; i += kDword) {
        const uint32_t dword = qelt_read_register(_VekQeltHw(handle), QELT_SPI_READ_DATA);
        std::memcpy(static_cast<uint8_t*>(buffer) + i, &dword, kDword);
    }
    return VEK_SUCCESS;
}

VEK_STATUS _VekQeltSpiWriteFlash(VEK_ADAPTER_HANDLE handle, uint32_t address, const void* data,
                                 uint32_t length) {
    if (!IsTransferLength(length)) return VEK_INVALID_PARAMETER;
    VekDebugPrint(VEK_TRACE_FLASH, "Write flash: offset 0x%X, size %dB.\n", address, length);
    return WriteStatus(Run(handle, {QELT_SPI_OPERATION_WRITE, address, length, data,
                                    QELT_SPI_START_CHANGE, kTransferStepMs}));
}

VEK_STATUS _VekQeltSpiReadFlash8(VEK_ADAPTER_HANDLE handle, uint32_t address, uint8_t* value) {
    return ReadValue(handle, address, value);
}

VEK_STATUS _VekQeltSpiReadFlash16(VEK_ADAPTER_HANDLE handle, uint32_t address, uint16_t* value) {
    return ReadValue(handle, address, value);
}

VEK_STATUS _VekQeltSpiReadFlash32(VEK_ADAPTER_HANDLE handle, uint32_t address, uint32_t* value) {
    return ReadValue(handle, address, value);
}

VEK_STATUS _VekQeltSpiWriteFlash32(VEK_ADAPTER_HANDLE handle, uint32_t address, uint32_t value) {
    return _VekQeltSpiWriteFlash(handle, address, &value, kDword);
}

VEK_STATUS _VekQeltSpiEraseFlashSector(VEK_ADAPTER_HANDLE handle, uint32_t sector) {
    VekTraceEntry();
    uint32_t size = 0;
    const VEK_STATUS status = GetSize(handle, &size);
    if (status != VEK_SUCCESS) return status;
    if (uint64_t{sector} * SECTOR_BYTES >= size) {
        return Fail(VEK_INVALID_PARAMETER, "Offset out of flash size.");
    }
    return EraseSectorAt(handle, sector * SECTOR_BYTES);
}

VEK_STATUS _VekQeltSpiWriteFlashSector(VEK_ADAPTER_HANDLE handle, uint32_t sector,
                                       const uint8_t* data, uint32_t length) {
    VekTraceEntry();
    if (data == nullptr || length < SECTOR_BYTES) {
        return Fail(VEK_INVALID_PARAMETER, "InvalidParameter");
    }
    const uint32_t start = sector * SECTOR_BYTES;
    VEK_STATUS status =
        VekTraceFailure(_VekQeltSpiEraseFlashSector(handle, sector), VEK_TRACE_FLASH,
                        "ERROR: failed to erase sector: 0x%X\n", start);
    for (uint32_t i = 0; status == VEK_SUCCESS && i < SECTOR_BYTES; i += LARGEST_TRANSFER) {
        status = VekTraceFailure(
            _VekQeltSpiWriteFlash(handle, start + i, data + i, LARGEST_TRANSFER), VEK_TRACE_FLASH,
            "ERROR: failed to write sector: 0x%X, byte: 0x%X\n", start, start + i);
    }
    return status;
}

VEK_STATUS _VekQeltSpiDiscoverFlashSize(VEK_ADAPTER_HANDLE handle, uint32_t* size) {
    VekTraceEntry();
    uint32_t address = 0;
    bool readable = true;
    for (uint32_t step = kFirstProbeStep; step >= SECTOR_BYTES; step /= 2) {
        address = readable ? address + step : address - step;
        uint32_t dword = 0;
        readable = _VekQeltSpiReadFlash32(handle, address, &dword) == VEK_SUCCESS;
    }
    if (readable) {
        *size = address + SECTOR_BYTES;
    } else {
        *size = address == SECTOR_BYTES ? 0 : address;  // sector 0 was never tried
    }
    VekDebugPrint(VEK_TRACE_FLASH, "Estimated flash size: 0x%X\n", *size);
    return VEK_SUCCESS;
}

VEK_STATUS _VekQeltSpiGetFlashSize(VEK_ADAPTER_HANDLE handle, uint32_t* size) {
    const qelt_hw* hw = _VekQeltHw(handle);
    const bool measure = hw->flash_debug_mode && !hw->flash_size_rediscovered;
    const VEK_STATUS status = measure ? MeasureAndRemap(handle, __func__) : VEK_SUCCESS;
    *size = handle->Flash.FlashSize;
    VekDebugPrint(VEK_TRACE_FLASH, "Usable flash size: 0x%X\n", *size);
    return status;
}

VEK_STATUS _VekQeltSpiEraseFlashImage(VEK_ADAPTER_HANDLE handle) {
    VekTraceEntry();
    uint32_t size = 0;
    VEK_STATUS status = GetSize(handle, &size);
    if (status != VEK_SUCCESS) return status;
    if (size == 0) return VEK_NO_FLASH;  // no read was answered; erasing nothing is no success
    VekDebugPrint(VEK_TRACE_FLASH, "Flash erase started.\n");
    for (uint32_t sector = 0; status == VEK_SUCCESS && sector < size / SECTOR_BYTES; ++sector) {
        status = _VekQeltSpiEraseFlashSector(handle, sector);
    }
    VekDebugPrint(VEK_TRACE_FLASH, "Flash erase done.\n");
    return status;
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
