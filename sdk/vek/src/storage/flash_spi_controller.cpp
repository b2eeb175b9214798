#include "storage/flash_spi_controller.h"

#include <cstring>

#include "adapter.h"
#include "storage/image_helpers.h"
#include "vek/os.h"
#include "vek/registers.h"

namespace {

constexpr uint32_t SPI_CONTROL = 0xB'7020;
constexpr BIT_FIELD SPI_CONTROL_BUSY = Bits(31, 31);
constexpr BIT_FIELD SPI_CONTROL_READ_DWORDS = Bits(15, 8);
constexpr uint32_t SPI_START_READ = 0x8000'0003;
constexpr uint32_t SPI_START_CHANGE = 0xC000'0003;  // a write or an erase

constexpr uint32_t SPI_RESULT = 0xB'7024;
constexpr BIT_FIELD SPI_RESULT_ERROR = Bits(31, 31);  // also for an offset beyond the part
constexpr BIT_FIELD SPI_RESULT_SIZE_MISMATCH = Bits(30, 30);

constexpr uint32_t SPI_OPERATION = 0xB'70F4;
constexpr uint32_t SPI_OPERATION_READ = 0x1'1000;
constexpr uint32_t SPI_OPERATION_WRITE = 0x2'1000;
constexpr uint32_t SPI_OPERATION_ERASE = 0x4'1000;

constexpr uint32_t SPI_OFFSET = 0xB'70F8;
constexpr uint32_t SPI_BYTE_COUNT = 0xB'70FC;
constexpr uint32_t SPI_WRITE_DATA = 0xB'7100;
constexpr uint32_t SPI_READ_DATA = 0xB'7300;

constexpr uint32_t kDword = sizeof(uint32_t);
constexpr uint32_t kEraseByteCount = 16;
constexpr uint32_t kFirstProbeStep = 4 << 20;

constexpr uint32_t kBusyLimitMs = 500;
constexpr uint32_t kTransferStepMs = 1;
constexpr uint32_t kUsualStepMs = 10;

struct TRANSACTION {
    uint32_t Operation;
    uint32_t Offset;
    uint32_t ByteCount;
    const uint8_t* Data;  // of a write
    uint32_t Start;
    uint32_t StepMs;
};

enum class OUTCOME { DONE, BUSY_BEFORE, BUSY_AFTER, SIZE_MISMATCH, SPI_ERROR };

// Nothing is started after an access that failed: the controller would work with an old value.
VEK_STATUS Start(VEK_ADAPTER_HANDLE handle, const TRANSACTION& transaction) {
    const REGISTER_STEP steps[] = {
        Write(SPI_OPERATION, transaction.Operation),
        Write(SPI_OFFSET, transaction.Offset),
        Write(SPI_BYTE_COUNT, transaction.ByteCount),
    };
    VEK_STATUS status = VekPlayRegisterSteps(handle, steps);
    if (transaction.Data != nullptr) {
        for (uint32_t i = 0; status == VEK_SUCCESS && i < transaction.ByteCount; i += kDword) {
            status = VekWriteMacRegister32(handle, SPI_WRITE_DATA,
                                           ImageValue<uint32_t>(transaction.Data, i));
        }
    }
    if (status != VEK_SUCCESS) return status;
    return VekWriteMacRegister32(handle, SPI_CONTROL, transaction.Start);
}

OUTCOME Run(VEK_ADAPTER_HANDLE handle, const TRANSACTION& transaction) {
    if (_VekSpiFlashStaysBusy(handle, kBusyLimitMs, transaction.StepMs)) {
        return OUTCOME::BUSY_BEFORE;
    }
    if (Start(handle, transaction) != VEK_SUCCESS) return OUTCOME::SPI_ERROR;
    if (_VekSpiFlashStaysBusy(handle, kBusyLimitMs, transaction.StepMs)) {
        return OUTCOME::BUSY_AFTER;
    }
    uint32_t result = 0;
    if (VekReadMacRegister32(handle, SPI_RESULT, &result) != VEK_SUCCESS) return OUTCOME::SPI_ERROR;
    const bool moves_data = transaction.Operation != SPI_OPERATION_ERASE;
    if (moves_data && GetBits(result, SPI_RESULT_SIZE_MISMATCH) != 0) return OUTCOME::SIZE_MISMATCH;
    return GetBits(result, SPI_RESULT_ERROR) != 0 ? OUTCOME::SPI_ERROR : OUTCOME::DONE;
}

bool IsTransferLength(uint32_t length) {
    return length <= SPI_FLASH_MAX_TRANSFER && length % kDword == 0;
}

VEK_STATUS Traced(VEK_STATUS status, const char* problem) {
    return VekTraceFailure(status, VEK_TRACE_FLASH, "ERROR: %s\n", problem);
}

VEK_STATUS TracedAt(VEK_STATUS status, const char* problem, uint32_t offset) {
    return VekTraceFailure(status, VEK_TRACE_FLASH, "ERROR: %s (Offset: 0x%X).\n", problem, offset);
}

VEK_STATUS ReadStatus(OUTCOME outcome, uint32_t offset) {
    switch (outcome) {
        case OUTCOME::DONE:
            break;
        case OUTCOME::BUSY_BEFORE:
            return Traced(VEK_RESOURCE_UNAVAILABLE, "Flash is busy. Read did not succeed.");
        case OUTCOME::BUSY_AFTER:
            return TracedAt(VEK_FLASH_READ_FAILED, "Flash is busy. Read flash dword failed",
                            offset);
        case OUTCOME::SIZE_MISMATCH:
            return TracedAt(VEK_FLASH_READ_FAILED,
                            "Read flash dword failed, expected data size mismatch", offset);
        case OUTCOME::SPI_ERROR:
            return TracedAt(VEK_FLASH_READ_FAILED, "Read flash dword failed", offset);
    }
    return VEK_SUCCESS;
}

VEK_STATUS WriteStatus(OUTCOME outcome, VEK_STATUS failure) {
    switch (outcome) {
        case OUTCOME::DONE:
            break;
        case OUTCOME::BUSY_BEFORE:
            return Traced(VEK_RESOURCE_UNAVAILABLE, "Write flash not started - flash is busy.");
        case OUTCOME::BUSY_AFTER:
            return Traced(failure, "Write flash failed - flash is busy.");
        case OUTCOME::SIZE_MISMATCH:
            return Traced(failure, "Write flash failed - expected data size mismatch.");
        case OUTCOME::SPI_ERROR:
            return Traced(failure, "Write flash failed - error on SPI.");
    }
    return VEK_SUCCESS;
}

VEK_STATUS EraseStatus(OUTCOME outcome, uint32_t offset) {
    switch (outcome) {
        case OUTCOME::DONE:
            break;
        case OUTCOME::BUSY_BEFORE:
            return Traced(VEK_FLASH_ERASE_FAILED, "Flash is busy. Erase did not succeed.");
        case OUTCOME::BUSY_AFTER:
            return TracedAt(VEK_FLASH_ERASE_FAILED,
                            "Flash is busy. Erase failed in the middle of operation", offset);
        case OUTCOME::SIZE_MISMATCH:
        case OUTCOME::SPI_ERROR:
            return TracedAt(VEK_FLASH_ERASE_FAILED, "Erase flash sector failed, try one more time",
                            offset);
    }
    return VEK_SUCCESS;
}

VEK_STATUS GetSize(VEK_ADAPTER_HANDLE handle, uint32_t* size) {
    return Traced(VekGetFlashSize(handle, size), "Get flash size failed.");
}

template <typename T>
VEK_STATUS ReadValue(VEK_ADAPTER_HANDLE handle, uint32_t offset, T* value) {
    uint32_t dword = 0;
    const VEK_STATUS status = _VekSpiReadFlash(handle, offset, &dword, kDword);
    if (status == VEK_SUCCESS) *value = static_cast<T>(dword);
    return status;
}

// A lost access makes a good read fail or a bad one succeed, so two have to agree.
bool IsReadable(VEK_ADAPTER_HANDLE handle, uint32_t offset) {
    const auto reads = [&] {
        uint32_t dword = 0;
        return _VekSpiReadFlash32(handle, offset, &dword) == VEK_SUCCESS;
    };
    const bool first = reads();
    return reads() == first ? first : reads();
}

VEK_STATUS ReplaceSector(VEK_ADAPTER_HANDLE handle, uint32_t sector, const uint8_t* data,
                         VEK_STATUS failure) {
    const uint32_t start = sector * SPI_FLASH_SECTOR_SIZE;
    VEK_STATUS status = VekTraceFailure(_VekSpiEraseFlashSector(handle, sector), VEK_TRACE_FLASH,
                                        "ERROR: failed to erase sector: 0x%X\n", start);
    for (uint32_t i = 0; status == VEK_SUCCESS && i < SPI_FLASH_SECTOR_SIZE;
         i += SPI_FLASH_MAX_TRANSFER) {
        status = VekTraceFailure(
            _VekSpiWriteFlash(handle, start + i, data + i, SPI_FLASH_MAX_TRANSFER, failure),
            VEK_TRACE_FLASH, "ERROR: failed to write sector: 0x%X, byte: 0x%X\n", start, start + i);
    }
    return status;
}

}  // namespace

bool _VekSpiFlashStaysBusy(VEK_ADAPTER_HANDLE handle, uint32_t limit_ms, uint32_t step_ms) {
    if (limit_ms == 0) limit_ms = kBusyLimitMs;
    if (step_ms == 0) step_ms = kUsualStepMs;
    const uint32_t reads = (limit_ms - 1) / step_ms + 1;
    return !VekPoll(POLL_ORDER::READ_THEN_PAUSE, reads, step_ms * 1000, [&] {
        uint32_t control = 0;
        return VekReadMacRegister32(handle, SPI_CONTROL, &control) == VEK_SUCCESS &&
               GetBits(control, SPI_CONTROL_BUSY) == 0;
    });
}

VEK_STATUS _VekSpiReadFlash(VEK_ADAPTER_HANDLE handle, uint32_t offset, void* buffer,
                            uint32_t length) {
    if (!IsTransferLength(length)) return VEK_INVALID_PARAMETER;
    const uint32_t start = PutBits(SPI_START_READ, SPI_CONTROL_READ_DWORDS, length / kDword);
    const VEK_STATUS status = ReadStatus(
        Run(handle, {SPI_OPERATION_READ, offset, length, nullptr, start, kTransferStepMs}), offset);
    if (status != VEK_SUCCESS) return status;
    uint8_t bytes[SPI_FLASH_MAX_TRANSFER];
    for (uint32_t i = 0; i < length; i += kDword) {
        uint32_t dword = 0;
        if (VekReadMacRegister32(handle, SPI_READ_DATA, &dword) != VEK_SUCCESS) {
            return ReadStatus(OUTCOME::SPI_ERROR, offset);
        }
        std::memcpy(bytes + i, &dword, kDword);
    }
    std::memcpy(buffer, bytes, length);
    return VEK_SUCCESS;
}

VEK_STATUS _VekSpiReadFlash8(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t* value) {
    return ReadValue(handle, offset, value);
}

VEK_STATUS _VekSpiReadFlash16(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint16_t* value) {
    return ReadValue(handle, offset, value);
}

VEK_STATUS _VekSpiReadFlash32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t* value) {
    return ReadValue(handle, offset, value);
}

VEK_STATUS _VekSpiWriteFlash(VEK_ADAPTER_HANDLE handle, uint32_t offset, const void* data,
                             uint32_t length, VEK_STATUS failure) {
    if (!IsTransferLength(length)) return VEK_INVALID_PARAMETER;
    VekDebugPrint(VEK_TRACE_FLASH, "Write flash: offset 0x%X, size %dB.\n", offset, length);
    return WriteStatus(
        Run(handle, {SPI_OPERATION_WRITE, offset, length, static_cast<const uint8_t*>(data),
                     SPI_START_CHANGE, kTransferStepMs}),
        failure);
}

VEK_STATUS _VekSpiEraseFlashSector(VEK_ADAPTER_HANDLE handle, uint32_t sector) {
    uint32_t size = 0;
    const VEK_STATUS status = GetSize(handle, &size);
    if (status != VEK_SUCCESS) return status;
    if (uint64_t{sector} * SPI_FLASH_SECTOR_SIZE >= size) {
        return Traced(VEK_INVALID_PARAMETER, "Offset out of flash size.");
    }
    return _VekSpiEraseFlashSectorAt(handle, sector * SPI_FLASH_SECTOR_SIZE);
}

VEK_STATUS _VekSpiEraseFlashSectorAt(VEK_ADAPTER_HANDLE handle, uint32_t offset) {
    return EraseStatus(Run(handle, {SPI_OPERATION_ERASE, offset, kEraseByteCount, nullptr,
                                    SPI_START_CHANGE, kUsualStepMs}),
                       offset);
}

VEK_STATUS _VekSpiEraseFlashImage(VEK_ADAPTER_HANDLE handle) {
    uint32_t size = 0;
    VEK_STATUS status = GetSize(handle, &size);
    if (status != VEK_SUCCESS) return status;
    if (size == 0) return VEK_NO_FLASH;  // no read was answered; erasing nothing is no success
    VekDebugPrint(VEK_TRACE_FLASH, "Flash erase started.\n");
    for (uint32_t sector = 0; status == VEK_SUCCESS && sector < size / SPI_FLASH_SECTOR_SIZE;
         ++sector) {
        status = _VekSpiEraseFlashSector(handle, sector);
    }
    VekDebugPrint(VEK_TRACE_FLASH, "Flash erase done.\n");
    return status;
}

VEK_STATUS _VekSpiWriteFlashSector(VEK_ADAPTER_HANDLE handle, uint32_t sector, const uint8_t* data,
                                   uint32_t length, VEK_STATUS failure) {
    if (data == nullptr || length < SPI_FLASH_SECTOR_SIZE) {
        return Traced(VEK_INVALID_PARAMETER, "InvalidParameter");
    }
    const VEK_STATUS status = ReplaceSector(handle, sector, data, failure);
    return status == VEK_SUCCESS ? status : ReplaceSector(handle, sector, data, failure);
}

uint32_t _VekSpiMeasureFlash(VEK_ADAPTER_HANDLE handle) {
    uint32_t offset = 0;
    bool readable = true;
    for (uint32_t step = kFirstProbeStep; step >= SPI_FLASH_SECTOR_SIZE; step /= 2) {
        offset = readable ? offset + step : offset - step;
        readable = IsReadable(handle, offset);
    }
    if (readable) return offset + SPI_FLASH_SECTOR_SIZE;
    return offset == SPI_FLASH_SECTOR_SIZE ? 0 : offset;  // sector 0 was never tried
}

VEK_STATUS _VekSpiMapMeasuredFlash(VEK_ADAPTER_HANDLE handle, const char* caller) {
    VEK_FLASH_INFO& flash = handle->Flash;
    VekDebugPrint(VEK_TRACE_FLASH, "Flash size updated to: 0x%X (debug mode ON).\n",
                  flash.FlashDeviceSize);
    flash.FlashSize = flash.FlashDeviceSize;
    if (flash.FlashBarAddress == 0 || flash.FlashSize == 0) return VEK_SUCCESS;
    const VEK_STATUS status =
        VekMapPhysicalAddress(&flash.FlashWindow, flash.FlashBarAddress, &flash.FlashSize);
    if (status == VEK_SUCCESS) VekDebugPrint(VEK_TRACE_FLASH, "%s: Flash was re-mapped.\n", caller);
    return status;
}
