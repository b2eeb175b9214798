// Flash behind a controller's command engine ("Flsw").
#include <algorithm>
#include <cstring>

#include "adapter.h"
#include "storage/flash_generic.h"
#include "storage/flash_transfer.h"
#include "storage/keeping.h"
#include "vek/registers.h"

namespace {

constexpr BIT_FIELD CONTROL_BUSY = Bits(31, 31);  // counts only while CONTROL_WORKING is clear
constexpr BIT_FIELD CONTROL_STATE = Bits(30, 29);
constexpr BIT_FIELD CONTROL_WORKING = Bits(29, 29);
constexpr BIT_FIELD CONTROL_ACCEPTED = Bits(28, 28);
constexpr BIT_FIELD CONTROL_OPCODE = Bits(27, 24);
constexpr BIT_FIELD CONTROL_ADDRESS = Bits(23, 0);
constexpr uint32_t STATE_DONE = 0b10;

constexpr uint32_t kDonePolls = 10'000'000;  // a microsecond apart
constexpr uint32_t MOST_BYTES = 4095;
constexpr uint32_t DWORD_SIZE = 4;
constexpr uint32_t MOST_READ_BYTES = MOST_BYTES / DWORD_SIZE * DWORD_SIZE;
constexpr uint32_t SECTOR_SIZE = 0x1000;
constexpr uint32_t ERASE_BATCH_SIZE = 0x4000;
constexpr uint32_t kErasePauseMs = 10;

constexpr VEK_DEBUG_MASK TRACE_FAILURE = VEK_TRACE_FLASH | VEK_TRACE_ERROR;

VEK_STATUS WaitUntilReady(VEK_ADAPTER_HANDLE handle) {
    const VEK_STATUS status = _VekFlswWaitForDone(handle, nullptr);
    if (status != VEK_SUCCESS) VekDebugPrint(VEK_TRACE_FLASH, "Flash not ready!\n");
    return status;
}

VEK_STATUS StartCommand(VEK_ADAPTER_HANDLE handle, uint32_t opcode, uint32_t offset,
                        uint32_t count) {
    const VEK_STATUS status = _VekFlswSetByteCount(handle, count);
    return status != VEK_SUCCESS ? status : _VekFlswIssueCommand(handle, opcode, offset);
}

VEK_STATUS ReadNextDword(VEK_ADAPTER_HANDLE handle, uint32_t* value) {
    const VEK_STATUS status = _VekFlswWaitForDone(handle, nullptr);
    if (status != VEK_SUCCESS) return status;
    return VekReadMacRegister32(handle, handle->Flash.Flsw.Data, value);
}

VEK_STATUS RunReadCommand(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t count,
                          uint8_t* buffer) {
    VEK_STATUS status = StartCommand(handle, VEK_FLSW_READ, offset, count);
    for (uint32_t i = 0; i < count && status == VEK_SUCCESS; i += DWORD_SIZE) {
        uint32_t value = 0;
        status = ReadNextDword(handle, &value);
        std::memcpy(buffer + i, &value, DWORD_SIZE);
    }
    return status;
}

// The bytes lie in one page.
VEK_STATUS RunWriteCommand(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t count,
                           const uint8_t* data) {
    VEK_STATUS status = StartCommand(handle, VEK_FLSW_WRITE, offset, count);
    if (status == VEK_SUCCESS) status = _VekFlswWaitForDone(handle, nullptr);
    for (uint32_t i = 0; i < count && status == VEK_SUCCESS; i += DWORD_SIZE) {
        uint32_t value = 0;
        std::memcpy(&value, data + i, std::min(count - i, DWORD_SIZE));
        status = VekWriteMacRegister32(handle, handle->Flash.Flsw.Data, value);
        if (status == VEK_SUCCESS) status = _VekFlswWaitForDone(handle, nullptr);
    }
    return status;
}

VEK_STATUS EraseSectors(VEK_ADAPTER_HANDLE handle, uint32_t start, uint32_t length) {
    for (uint32_t sector = start; sector < start + length; sector += SECTOR_SIZE) {
        VEK_STATUS status = _VekFlswIssueCommand(handle, VEK_FLSW_ERASE_SECTOR, sector);
        if (status != VEK_SUCCESS) {
            VekDebugPrint(VEK_TRACE_FLASH, "Cannot erase sector %08x\n", sector);
            return status;
        }
        status = _VekFlswWaitForDone(handle, nullptr);
        if (status != VEK_SUCCESS) {
            VekDebugPrint(VEK_TRACE_FLASH, "Sector erase timed out for sector %08x\n", sector);
            return status;
        }
    }
    return VEK_SUCCESS;
}

VEK_STATUS PrepareSingleAccess(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t count) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (!RangeFits(offset, count, UsableFlashSize(handle))) {
        VekDebugPrint(VEK_TRACE_FLASH, "Error: Trying to write beyond Flash Size");
        return VEK_INVALID_PARAMETER;
    }
    if (count == 0 || count > DWORD_SIZE) return VEK_INVALID_PARAMETER;
    return _VekFlswWaitForDone(handle, nullptr);
}

VEK_STATUS PrepareTransfer(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t length,
                           bool arguments_valid) {
    uint32_t size = 0;
    const VEK_STATUS status = VekGetFlashSize(handle, &size);
    if (status != VEK_SUCCESS) return status;
    if (!arguments_valid || !RangeFits(offset, length, size)) return VEK_INVALID_PARAMETER;
    return length == 0 ? VEK_SUCCESS : WaitUntilReady(handle);
}

template <typename T>
VEK_STATUS ReadValue(VEK_ADAPTER_HANDLE handle, uint32_t offset, T* value) {
    uint32_t dword = 0;
    const VEK_STATUS status = _VekFlswRead(handle, offset, sizeof(T), value ? &dword : nullptr);
    if (status == VEK_SUCCESS) *value = static_cast<T>(dword);
    return status;
}

}  // namespace

VEK_STATUS _VekFlswWaitForDone(VEK_ADAPTER_HANDLE handle, bool* busy) {
    VEK_STATUS status = VEK_SUCCESS;
    const bool over = VekPoll(POLL_ORDER::READ_THEN_PAUSE, kDonePolls, 1, [&] {
        uint32_t control = 0;
        status = VekReadMacRegister32(handle, handle->Flash.Flsw.Control, &control);
        if (busy != nullptr) {
            *busy = GetBits(control, CONTROL_BUSY) && !GetBits(control, CONTROL_WORKING);
        }
        return status != VEK_SUCCESS || GetBits(control, CONTROL_STATE) == STATE_DONE;
    });
    return over ? status : VEK_TIMEOUT;
}

VEK_STATUS _VekFlswIssueCommand(VEK_ADAPTER_HANDLE handle, uint32_t opcode, uint32_t address) {
    if (address > MaxBits(CONTROL_ADDRESS) || PutBits(opcode, CONTROL_OPCODE, 0) != 0) {
        return VEK_INVALID_PARAMETER;
    }
    const uint32_t reg = handle->Flash.Flsw.Control;
    uint32_t control = 0;
    VEK_STATUS status = VekWriteMacRegister32(handle, reg, opcode | address);
    if (status == VEK_SUCCESS) status = VekReadMacRegister32(handle, reg, &control);
    if (status != VEK_SUCCESS || GetBits(control, CONTROL_ACCEPTED)) return status;
    VekDebugPrint(VEK_TRACE_FLASH, "Hardware rejected opcode=%x, addr=%x\n", opcode, address);
    return VEK_INVALID_PARAMETER;
}

VEK_STATUS _VekFlswSetByteCount(VEK_ADAPTER_HANDLE handle, uint32_t count) {
    if (count > MOST_BYTES) return VEK_INVALID_PARAMETER;
    return VekWriteMacRegister32(handle, handle->Flash.Flsw.Count, count);
}

VEK_STATUS _VekFlswRead(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t count,
                        uint32_t* value) {
    VEK_STATUS status = PrepareSingleAccess(handle, offset, count);
    if (status != VEK_SUCCESS) return status;
    if (value == nullptr) return VEK_INVALID_PARAMETER;
    status = StartCommand(handle, VEK_FLSW_READ, offset, count);
    return status != VEK_SUCCESS ? status : ReadNextDword(handle, value);
}

VEK_STATUS _VekFlswWrite(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t count,
                         uint32_t value) {
    const VEK_STATUS prepared = PrepareSingleAccess(handle, offset, count);
    if (prepared != VEK_SUCCESS) return prepared;
    const auto* bytes = reinterpret_cast<const uint8_t*>(&value);
    const uint32_t first = LengthInPage(offset, count);
    return WithFlashToChange(handle, [&] {
        const VEK_STATUS status = RunWriteCommand(handle, offset, first, bytes);
        if (status != VEK_SUCCESS || first == count) return status;
        return RunWriteCommand(handle, offset + first, count - first, bytes + first);
    });
}

VEK_STATUS _VekFlswReadFlash8(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t* value) {
    return ReadValue(handle, offset, value);
}

VEK_STATUS _VekFlswReadFlash16(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint16_t* value) {
    return ReadValue(handle, offset, value);
}

VEK_STATUS _VekFlswReadFlash32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t* value) {
    return ReadValue(handle, offset, value);
}

VEK_STATUS _VekFlswWriteFlash8(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t value) {
    return _VekFlswWrite(handle, offset, sizeof value, value);
}

VEK_STATUS _VekFlswWriteFlash16(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint16_t value) {
    return _VekFlswWrite(handle, offset, sizeof value, value);
}

VEK_STATUS _VekFlswWriteFlash32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t value) {
    return _VekFlswWrite(handle, offset, sizeof value, value);
}

VEK_STATUS VekFlswEraseFlashRegion(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t length) {
    VekTraceEntry();
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    const uint32_t size = UsableFlashSize(handle);
    if (!RangeFits(offset, length, size / SECTOR_SIZE * SECTOR_SIZE)) {
        VekDebugPrint(VEK_TRACE_FLASH,
                      "Region offset: %08x + Region Size: %08x exceeded FlashSize: %08x\n", offset,
                      length, size);
        return VEK_INVALID_PARAMETER;
    }
    if (length == 0) return VEK_SUCCESS;
    const uint32_t start = offset / SECTOR_SIZE * SECTOR_SIZE;
    const uint32_t end = offset + length;
    VEK_STATUS status = WaitUntilReady(handle);
    for (uint32_t batch = start; batch < end && status == VEK_SUCCESS; batch += ERASE_BATCH_SIZE) {
        if (batch != start) VekDelayMilliseconds(kErasePauseMs);
        status = WithFlashToChange(handle, [&] {
            return EraseSectors(handle, batch, LengthBelow(batch, ERASE_BATCH_SIZE, end));
        });
    }
    return status;
}

VEK_STATUS _VekFlswReadFlashData(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t length,
                                 void* buffer, VEK_FLASH_PROGRESS_CALLBACK progress) {
    VekTraceEntry();
    VEK_STATUS status =
        PrepareTransfer(handle, offset, length, buffer != nullptr && length % DWORD_SIZE == 0);
    if (status != VEK_SUCCESS) return status;
    for (uint32_t done = 0; done < length;) {
        const uint32_t count = std::min(length - done, MOST_READ_BYTES);
        status = RunReadCommand(handle, offset + done, count, static_cast<uint8_t*>(buffer) + done);
        if (status != VEK_SUCCESS) return status;
        done += count;
        ReportProgress(progress, done / DWORD_SIZE, length / DWORD_SIZE);
    }
    return VEK_SUCCESS;
}

VEK_STATUS _VekFlswReadFlashImage(VEK_ADAPTER_HANDLE handle, uint8_t* buffer, uint32_t* length,
                                  VEK_FLASH_PROGRESS_CALLBACK progress) {
    VekTraceEntry();
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (length == nullptr) return VEK_INVALID_PARAMETER;
    const uint32_t size = UsableFlashSize(handle);
    if (buffer != nullptr && *length >= size) {
        return _VekFlswReadFlashData(handle, 0, *length, buffer, progress);
    }
    *length = size;
    return VEK_NOT_ENOUGH_SPACE;
}

VEK_STATUS _VekFlswWriteFlashData(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t length,
                                  const uint8_t* data, VEK_FLASH_PROGRESS_CALLBACK progress) {
    VekTraceEntry();
    VEK_STATUS status = PrepareTransfer(handle, offset, length, data != nullptr);
    if (status != VEK_SUCCESS) return status;
    // Whole dwords up to the end of a page or of the data; what is left before either, byte by
    // byte.
    for (uint32_t done = 0; done < length;) {
        const uint32_t count = LengthInPage(offset + done, length - done) / DWORD_SIZE * DWORD_SIZE;
        if (count == 0) {
            status = VekWriteFlash8(handle, offset + done, data[done]);
            if (status != VEK_SUCCESS) return status;
            if (++done == length) ReportProgress(progress, done, length);
            continue;
        }
        status = WithFlashToChange(
            handle, [&] { return RunWriteCommand(handle, offset + done, count, data + done); });
        if (status != VEK_SUCCESS) return status;
        done += count;
        ReportProgress(progress, done / DWORD_SIZE, length / DWORD_SIZE);
    }
    return VEK_SUCCESS;
}

VEK_STATUS _VekFlswWriteFlashRegion(VEK_ADAPTER_HANDLE handle, const uint8_t* data, uint32_t length,
                                    uint32_t offset, VEK_FLASH_PROGRESS_CALLBACK progress) {
    VekTraceEntry();
    uint32_t size = 0;
    VEK_STATUS status = VekGetFlashSize(handle, &size);
    if (status != VEK_SUCCESS) {
        VekDebugPrint(TRACE_FAILURE, "Flash size cannot be defined\n");
        return status;
    }
    if (data == nullptr || length == 0 || !RangeFits(offset, length, size)) {
        VekDebugPrint(TRACE_FAILURE, "Flash image doesn't fit flash device\n");
        return VEK_FLASH_IMAGE_BAD;
    }
    const auto read = [&](uint32_t start, uint32_t count, uint8_t* bytes) {
        return _VekFlswReadFlashData(handle, start, count, bytes, nullptr);
    };
    const auto write = [&](uint32_t start, uint32_t count, const uint8_t* bytes) {
        const VEK_STATUS erased = VekTraceFailure(VekEraseFlashRegion(handle, start, count),
                                                  TRACE_FAILURE, "Flash region cannot be erased\n");
        if (erased != VEK_SUCCESS) return erased;
        return VekTraceFailure(_VekFlswWriteFlashData(handle, start, count, bytes, progress),
                               TRACE_FAILURE, "Flash region cannot be written\n");
    };
    return WriteWholeSectors(SECTOR_SIZE, offset, length, data, read, write);
}
