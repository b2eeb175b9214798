#include "module5/flash/brenq_integrated_flash.h"

#include <cstring>

#include "adapter.h"
#include "module5/brenq_adapter.h"
#include "module5/flash/brenq_flash.h"
#include "module5/hardware/brenq_osdep.h"
#include "module5/hardware/brenq_registers.h"
#include "vek/os.h"

namespace {

constexpr uint32_t kDword = sizeof(uint32_t);
constexpr uint32_t kEraseByteCount = 16;
constexpr uint32_t kFirstProbeStep = 4 << 20;

constexpr uint32_t kIdleLimitMs = 500;
constexpr uint32_t kTransferPollMs = 1;
constexpr uint32_t kErasePollMs = 10;

struct TRANSACTION {
    uint32_t Command;
    uint32_t Offset;
    uint32_t ByteCount;
    const void* Data;  // of a write
    uint32_t Start;
    uint32_t PollMs;
};

enum class OUTCOME { DONE, BUSY_BEFORE, BUSY_AFTER, SIZE_MISMATCH, SPI_ERROR };

OUTCOME Run(VEK_ADAPTER_HANDLE handle, const TRANSACTION& transaction) {
    brenq_hw* hw = _VekBrenqHw(handle);
    if (_VekBrenqWaitForFlashIdle(handle, kIdleLimitMs, transaction.PollMs)) {
        return OUTCOME::BUSY_BEFORE;
    }
    brenq_write_register(hw, BRENQ_SPI_COMMAND, transaction.Command);
    brenq_write_register(hw, BRENQ_SPI_OFFSET, transaction.Offset);
    brenq_write_register(hw, BRENQ_SPI_BYTE_COUNT, transaction.ByteCount);
    for (uint32_t i = 0; transaction.Data != nullptr && i < transaction.ByteCount; i += kDword) {
        uint32_t dword;
        std::memcpy(&dword, static_cast<const uint8_t*>(transaction.Data) + i, kDword);
        brenq_write_register(hw, BRENQ_SPI_WRITE_FIFO, dword);
    }
    brenq_write_register(hw, BRENQ_SPI_CONTROL, transaction.Start);
    if (_VekBrenqWaitForFlashIdle(handle, kIdleLimitMs, transaction.PollMs)) {
        return OUTCOME::BUSY_AFTER;
    }
    const uint32_t result = brenq_read_register(hw, BRENQ_SPI_RESULT);
    const bool moves_data = transaction.Command != BRENQ_SPI_COMMAND_ERASE_SECTOR;
    if (moves_data && GetBits(result, BRENQ_SPI_RESULT_SIZE_MISMATCH) != 0) {
        return OUTCOME::SIZE_MISMATCH;
    }
    return GetBits(result, BRENQ_SPI_RESULT_ERROR) != 0 ? OUTCOME::SPI_ERROR : OUTCOME::DONE;
}

bool IsTransferSize(uint32_t size) { return size <= WQK_FLASH_MAX_TRANSFER && size % kDword == 0; }

VEK_STATUS ReadStatus(OUTCOME outcome, uint32_t offset) {
    switch (outcome) {
        case OUTCOME::DONE:
            break;
        case OUTCOME::BUSY_BEFORE:
            return VekTraceFailure(VEK_RESOURCE_UNAVAILABLE, VEK_TRACE_FLASH,
                                   "ERROR: Flash is busy. Read did not succeed.\n");
        case OUTCOME::BUSY_AFTER:
            return VekTraceFailure(
                VEK_FLASH_READ_FAILED, VEK_TRACE_FLASH,
                "ERROR: Flash is busy. Read flash dword failed (Offset: 0x%X).\n", offset);
        case OUTCOME::SIZE_MISMATCH:
            return VekTraceFailure(
                VEK_FLASH_READ_FAILED, VEK_TRACE_FLASH,
                "ERROR: Read flash dword failed, expected data size mismatch (Offset: 0x%X).\n",
                offset);
        case OUTCOME::SPI_ERROR:
            return VekTraceFailure(VEK_FLASH_READ_FAILED, VEK_TRACE_FLASH,
                                   "ERROR: Read flash dword failed (Offset: 0x%X).\n", offset);
    }
    return VEK_SUCCESS;
}

VEK_STATUS WriteStatus(OUTCOME outcome) {
    switch (outcome) {
        case OUTCOME::DONE:
            break;
        case OUTCOME::BUSY_BEFORE:
            return VekTraceFailure(VEK_RESOURCE_UNAVAILABLE, VEK_TRACE_FLASH,
                                   "ERROR: Write flash not started - flash is busy.\n");
        case OUTCOME::BUSY_AFTER:
            return VekTraceFailure(VEK_FLASH_READ_FAILED, VEK_TRACE_FLASH,
                                   "ERROR: Write flash failed - flash is busy.\n");
        case OUTCOME::SIZE_MISMATCH:
            return VekTraceFailure(VEK_FLASH_READ_FAILED, VEK_TRACE_FLASH,
                                   "ERROR: Write flash failed - expected data size mismatch.\n");
        case OUTCOME::SPI_ERROR:
            return VekTraceFailure(VEK_FLASH_READ_FAILED, VEK_TRACE_FLASH,
                                   "ERROR: Write flash failed - error on SPI.\n");
    }
    return VEK_SUCCESS;
}

VEK_STATUS EraseStatus(OUTCOME outcome, uint32_t offset) {
    switch (outcome) {
        case OUTCOME::DONE:
            break;
        case OUTCOME::BUSY_BEFORE:
            return VekTraceFailure(VEK_FLASH_ERASE_FAILED, VEK_TRACE_FLASH,
                                   "ERROR: Flash is busy. Erase did not succeed.\n");
        case OUTCOME::BUSY_AFTER:
            return VekTraceFailure(
                VEK_FLASH_ERASE_FAILED, VEK_TRACE_FLASH,
                "ERROR: Flash is busy. Erase failed in the middle of operation (Offset: 0x%X).\n",
                offset);
        case OUTCOME::SIZE_MISMATCH:
        case OUTCOME::SPI_ERROR:
            return VekTraceFailure(
                VEK_FLASH_ERASE_FAILED, VEK_TRACE_FLASH,
                "ERROR: Erase flash sector failed, try one more time (Offset: 0x%X).\n", offset);
    }
    return VEK_SUCCESS;
}

VEK_STATUS GetSize(VEK_ADAPTER_HANDLE handle, uint32_t* size) {
    const VEK_STATUS status = VekGetFlashSize(handle, size);
    return status == VEK_SUCCESS
               ? status
               : VekTraceFailure(status, VEK_TRACE_FLASH, "ERROR: Get flash size failed.\n");
}

// The controller moves whole dwords.
template <typename T>
VEK_STATUS ReadValue(VEK_ADAPTER_HANDLE handle, uint32_t offset, T* value) {
    uint32_t dword = 0;
    const VEK_STATUS status = _VekWqkReadFlash(handle, offset, &dword, kDword);
    if (status == VEK_SUCCESS) *value = static_cast<T>(dword);
    return status;
}

VEK_STATUS MeasureAndRemap(VEK_ADAPTER_HANDLE handle, const char* caller) {
    VEK_FLASH_INFO& flash = handle->Flash;
    VEK_STATUS status = _VekWqkDiscoverFlashSize(handle, &flash.FlashDeviceSize);
    if (status != VEK_SUCCESS) return status;
    VekDebugPrint(VEK_TRACE_FLASH, "Flash size updated to: 0x%X (debug mode ON).\n",
                  flash.FlashDeviceSize);
    // A size of 0 that stayed would let an erase of no sector pass for one of the whole part.
    _VekBrenqInterface(handle)->FlashSizeDiscovered = flash.FlashDeviceSize != 0;

    _VekBrenqUnmapFlash(handle);
    flash.FlashSize = flash.FlashDeviceSize;
    status = VekMapPhysicalAddress(&flash.FlashWindow, flash.FlashBarAddress, &flash.FlashSize);
    if (status == VEK_SUCCESS) VekDebugPrint(VEK_TRACE_FLASH, "%s: Flash was re-mapped.\n", caller);
    return status;
}

}  // namespace

VEK_STATUS _VekWqkGetFlashSize(VEK_ADAPTER_HANDLE handle, uint32_t* size) {
    const VEK_BRENQ_ADAPTER_INTERFACE* brenq = _VekBrenqInterface(handle);
    const bool measure = brenq->DirectRegisterAccess && !brenq->FlashSizeDiscovered;
    const VEK_STATUS status = measure ? MeasureAndRemap(handle, __func__) : VEK_SUCCESS;
    *size = handle->Flash.FlashSize;
    return status;
}

VEK_STATUS _VekWqkDiscoverFlashSize(VEK_ADAPTER_HANDLE handle, uint32_t* size) {
    VekTraceEntry();
    uint32_t offset = 0;
    bool readable = true;
    for (uint32_t step = kFirstProbeStep; step >= WQK_FLASH_SECTOR_SIZE; step /= 2) {
        offset = readable ? offset + step : offset - step;
        uint32_t dword = 0;
        readable = _VekWqkReadFlash32(handle, offset, &dword) == VEK_SUCCESS;
    }
    if (readable) {
        *size = offset + WQK_FLASH_SECTOR_SIZE;
    } else {
        *size = offset == WQK_FLASH_SECTOR_SIZE ? 0 : offset;  // sector 0 was never tried
    }
    return VEK_SUCCESS;
}

VEK_STATUS _VekWqkReadFlash(VEK_ADAPTER_HANDLE handle, uint32_t offset, void* buffer,
                            uint8_t size) {
    if (!IsTransferSize(size)) return VEK_INVALID_PARAMETER;
    const uint32_t start =
        PutBits(BRENQ_SPI_START_READ, BRENQ_SPI_CONTROL_READ_DWORDS, size / kDword);
    const VEK_STATUS status = ReadStatus(
        Run(handle, {BRENQ_SPI_COMMAND_READ, offset, size, nullptr, start, kTransferPollMs}),
        offset);
    if (status != VEK_SUCCESS) return status;
    for (uint32_t i = 0; i < size; i += kDword) {
        const uint32_t dword = brenq_read_register(_VekBrenqHw(handle), BRENQ_SPI_READ_FIFO);
        std::memcpy(static_cast<uint8_t*>(buffer) + i, &dword, kDword);
    }
    return VEK_SUCCESS;
}

VEK_STATUS _VekWqkReadFlash8(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t* value) {
    return ReadValue(handle, offset, value);
}

VEK_STATUS _VekWqkReadFlash16(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint16_t* value) {
    return ReadValue(handle, offset, value);
}

VEK_STATUS _VekWqkReadFlash32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t* value) {
    return ReadValue(handle, offset, value);
}

VEK_STATUS _VekWqkWriteFlash(VEK_ADAPTER_HANDLE handle, uint32_t offset, const void* data,
                             uint32_t size) {
    if (!IsTransferSize(size)) return VEK_INVALID_PARAMETER;
    VekDebugPrint(VEK_TRACE_FLASH, "Write flash: offset 0x%X, size %dB.\n", offset, size);
    return WriteStatus(Run(handle, {BRENQ_SPI_COMMAND_WRITE, offset, size, data,
                                    BRENQ_SPI_START_CHANGE, kTransferPollMs}));
}

VEK_STATUS _VekWqkWriteFlash32(VEK_ADAPTER_HANDLE handle, uint32_t offset, const void* data) {
    return _VekWqkWriteFlash(handle, offset, data, kDword);
}

VEK_STATUS _VekWqkWriteFlashSector(VEK_ADAPTER_HANDLE handle, uint32_t sector, const uint8_t* data,
                                   uint32_t length) {
    VekTraceEntry();
    if (data == nullptr || length < WQK_FLASH_SECTOR_SIZE) {
        return VekTraceFailure(VEK_INVALID_PARAMETER, VEK_TRACE_FLASH, "ERROR: InvalidParameter\n");
    }
    const uint32_t offset = sector * WQK_FLASH_SECTOR_SIZE;
    VEK_STATUS status = _VekWqkEraseFlashSector(handle, sector);
    if (status != VEK_SUCCESS) {
        VekDebugPrint(VEK_TRACE_FLASH, "ERROR: failed to erase sector: 0x%X\n", offset);
        return status;
    }
    for (uint32_t piece = 0; piece < WQK_FLASH_SECTOR_SIZE; piece += WQK_FLASH_MAX_TRANSFER) {
        status = _VekWqkWriteFlash(handle, offset + piece, data + piece, WQK_FLASH_MAX_TRANSFER);
        if (status != VEK_SUCCESS) {
            VekDebugPrint(VEK_TRACE_FLASH, "ERROR: failed to write sector: 0x%X, byte: 0x%X\n",
                          offset, piece);
            return status;
        }
    }
    return VEK_SUCCESS;
}

VEK_STATUS _VekWqkEraseFlashSector(VEK_ADAPTER_HANDLE handle, uint32_t sector) {
    uint32_t size = 0;
    const VEK_STATUS status = GetSize(handle, &size);
    if (status != VEK_SUCCESS) return status;
    if (uint64_t{sector} * WQK_FLASH_SECTOR_SIZE >= size) {
        return VekTraceFailure(VEK_INVALID_PARAMETER, VEK_TRACE_FLASH,
                               "ERROR: Offset out of flash size.\n");
    }
    const uint32_t offset = sector * WQK_FLASH_SECTOR_SIZE;
    return EraseStatus(Run(handle, {BRENQ_SPI_COMMAND_ERASE_SECTOR, offset, kEraseByteCount,
                                    nullptr, BRENQ_SPI_START_CHANGE, kErasePollMs}),
                       offset);
}

VEK_STATUS _VekWqkEraseFlashImage(VEK_ADAPTER_HANDLE handle) {
    VekTraceEntry();
    uint32_t size = 0;
    VEK_STATUS status = GetSize(handle, &size);
    if (status != VEK_SUCCESS) return status;
    VekDebugPrint(VEK_TRACE_FLASH, "Flash erase started.\n");
    const uint32_t sectors = size / WQK_FLASH_SECTOR_SIZE;
    for (uint32_t sector = 0; status == VEK_SUCCESS && sector < sectors; ++sector) {
        status = _VekWqkEraseFlashSector(handle, sector);
    }
    VekDebugPrint(VEK_TRACE_FLASH, "Flash erase done.\n");
    return status;
}
