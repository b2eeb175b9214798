// Flash access through the window that the family has mapped.
#include "adapter.h"
#include "storage/flash_generic.h"
#include "storage/flash_transfer.h"

namespace {

constexpr uint32_t kWriteSetupUs = 2;

// Null when the access does not lie wholly inside a mapped window.
uint8_t* WindowAddress(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t width) {
    const uint32_t size = UsableFlashSize(handle);  // first: the query may map the window anew
    auto* window = static_cast<uint8_t*>(handle->Flash.FlashWindow);
    if (window == nullptr || !RangeFits(offset, width, size)) return nullptr;
    return window + offset;
}

template <typename T>
VEK_STATUS ReadWindow(VEK_ADAPTER_HANDLE handle, uint32_t offset, T* value,
                      T (*read)(const void*)) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    const uint8_t* address = WindowAddress(handle, offset, sizeof(T));
    if (address == nullptr || value == nullptr) return VEK_INVALID_PARAMETER;
    *value = read(address);
    return VEK_SUCCESS;
}

template <typename T>
VEK_STATUS WriteWindow(VEK_ADAPTER_HANDLE handle, uint32_t offset, T value,
                       uint8_t (*write)(void*, T), T (*read)(const void*)) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    uint8_t* address = WindowAddress(handle, offset, sizeof(T));
    if (address == nullptr) return VEK_INVALID_PARAMETER;
    const auto write_once = [&] {
        VekDelayMicroseconds(kWriteSetupUs);
        return write(address, value) != 0;
    };
    return ProgramByController(handle, write_once, [&] { return read(address) == value; });
}

template <typename Value>
VEK_STATUS AccessOwned(VEK_STATUS (*access)(VEK_ADAPTER_HANDLE, uint32_t, Value), uint8_t mode,
                       VEK_ADAPTER_HANDLE handle, uint32_t offset, Value value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return WithFlashOwnership(handle, mode, FLASH_OWNERSHIP::REQUIRED,
                              [&] { return access(handle, offset, value); });
}

// Reads the first `count` bytes of a transfer of `length`.
VEK_STATUS ReadWindowBytes(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t count,
                           uint32_t length, uint8_t* buffer, VEK_FLASH_PROGRESS_CALLBACK progress) {
    for (uint32_t i = 0; i < count; i++) {
        if (IsFirmwaresTurn(i)) {
            ReportProgress(progress, i, length);
            const VEK_STATUS status = LetFirmwareAtFlash(handle);
            if (status != VEK_SUCCESS) return status;
        }
        const VEK_STATUS status = _VekMemReadFlash8(handle, offset + i, &buffer[i]);
        if (status != VEK_SUCCESS) return status;
    }
    return VEK_SUCCESS;
}

}  // namespace

VEK_STATUS _VekMemReadFlash8(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t* value) {
    return ReadWindow(handle, offset, value, VekReadMappedRegister8);
}

VEK_STATUS _VekMemReadFlash16(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint16_t* value) {
    return ReadWindow(handle, offset, value, VekReadMappedRegister16);
}

VEK_STATUS _VekMemReadFlash32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t* value) {
    return ReadWindow(handle, offset, value, VekReadMappedRegister32);
}

VEK_STATUS _VekMemWriteFlash8(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t value) {
    return WriteWindow(handle, offset, value, VekWriteMappedRegister8, VekReadMappedRegister8);
}

VEK_STATUS _VekMemWriteFlash16(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint16_t value) {
    return WriteWindow(handle, offset, value, VekWriteMappedRegister16, VekReadMappedRegister16);
}

VEK_STATUS _VekMemWriteFlash32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t value) {
    return WriteWindow(handle, offset, value, VekWriteMappedRegister32, VekReadMappedRegister32);
}

VEK_STATUS _VekMemReadFlash8Owned(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t* value) {
    return AccessOwned(_VekMemReadFlash8, VEK_FLASH_OWNERSHIP_READ, handle, offset, value);
}

VEK_STATUS _VekMemReadFlash16Owned(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint16_t* value) {
    return AccessOwned(_VekMemReadFlash16, VEK_FLASH_OWNERSHIP_READ, handle, offset, value);
}

VEK_STATUS _VekMemReadFlash32Owned(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t* value) {
    return AccessOwned(_VekMemReadFlash32, VEK_FLASH_OWNERSHIP_READ, handle, offset, value);
}

VEK_STATUS _VekMemWriteFlash8Owned(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t value) {
    return AccessOwned(_VekMemWriteFlash8, VEK_FLASH_OWNERSHIP_WRITE, handle, offset, value);
}

VEK_STATUS _VekMemWriteFlash16Owned(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint16_t value) {
    return AccessOwned(_VekMemWriteFlash16, VEK_FLASH_OWNERSHIP_WRITE, handle, offset, value);
}

VEK_STATUS _VekMemWriteFlash32Owned(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t value) {
    return AccessOwned(_VekMemWriteFlash32, VEK_FLASH_OWNERSHIP_WRITE, handle, offset, value);
}

VEK_STATUS _VekFlashWriteEnableNop(VEK_ADAPTER_HANDLE handle) { return VEK_SUCCESS; }

VEK_STATUS _VekFlashWriteDisableNop(VEK_ADAPTER_HANDLE handle) { return VEK_SUCCESS; }

VEK_STATUS VekMemReadFlashData(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t length,
                               uint8_t* buffer, VEK_FLASH_PROGRESS_CALLBACK progress) {
    VekTraceEntry();
    if (!_VekIsAdapterHandleValid(handle)) {
        VekDebugPrint(VEK_TRACE_FLASH, "Invalid adapter handle!");
        return VEK_INVALID_HANDLE;
    }
    if (buffer == nullptr || !RangeFits(offset, length, handle->Flash.FlashDeviceSize)) {
        VekDebugPrint(VEK_TRACE_FLASH, "Trying to read beyond flash size!");
        return VEK_INVALID_PARAMETER;
    }
    if (length == 0) return VEK_SUCCESS;
    uint32_t window_size = 0;
    VEK_STATUS status = VekGetFlashSize(handle, &window_size);
    if (status != VEK_SUCCESS) return status;
    if (handle->Flash.FlashWindow == nullptr) {
        VekDebugPrint(VEK_TRACE_FLASH, "Flash not mapped! Using bit-banging.");
        return _VekSerialFlashReadBuffer(handle, length, buffer, offset, progress, 0);
    }

    const uint32_t inside = LengthBelow(offset, length, window_size);
    status = WithFlashOwnership(handle, VEK_FLASH_OWNERSHIP_READ, FLASH_OWNERSHIP::REQUIRED, [&] {
        return ReadWindowBytes(handle, offset, inside, length, buffer, progress);
    });
    if (status != VEK_SUCCESS || inside == length) return status;
    const auto percent = static_cast<uint32_t>(uint64_t{inside} * 100 / length);
    return _VekSerialFlashReadBuffer(handle, length - inside, buffer + inside, offset + inside,
                                     progress, percent);
}

VEK_STATUS VekMemReadFlashImageWithSemaphore(VEK_ADAPTER_HANDLE handle, uint8_t* buffer,
                                             uint32_t* length,
                                             VEK_FLASH_PROGRESS_CALLBACK progress) {
    VekTraceEntry();
    if (!_VekIsAdapterHandleValid(handle) || handle->Flash.FlashWindow == nullptr) {
        VekDebugPrint(VEK_TRACE_FLASH, "Flash not mapped!");
        return VEK_INVALID_PARAMETER;
    }
    if (length == nullptr) return VEK_INVALID_PARAMETER;
    const uint32_t window_size = UsableFlashSize(handle);
    if (buffer == nullptr || *length < window_size) {
        *length = window_size;
        return VEK_NOT_ENOUGH_SPACE;
    }
    if (*length > handle->Flash.FlashDeviceSize) {
        *length = handle->Flash.FlashDeviceSize;
        return VEK_INVALID_PARAMETER;
    }
    return VekMemReadFlashData(handle, 0, *length, buffer, progress);
}
