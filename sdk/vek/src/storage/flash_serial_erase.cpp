// Erasing a serial flash part over its pins.
#include <bit>

#include "adapter.h"
#include "storage/flash_generic.h"
#include "storage/flash_serial_bus.h"

namespace {

constexpr uint32_t kPollUs = 100'000;
constexpr uint32_t kSectorPolls = 100;
constexpr uint32_t kChipPolls = 600;
constexpr uint32_t kSmallestSector = 4096;  // in which a whole part is erased

VEK_STATUS EraseChip(SERIAL_BUS* bus) {
    SerialEnableWriting(bus);
    SerialCommand(bus, bus->Handle->Flash.ChipEraseOpcode);
    const uint8_t status = SerialWaitWhileBusy(bus, kChipPolls, kPollUs);
    return (status & SERIAL_STATUS_BUSY) != 0 ? VEK_TIMEOUT : VEK_SUCCESS;
}

VEK_STATUS EraseSector(SERIAL_BUS* bus, uint8_t opcode, uint32_t address, uint32_t step) {
    VekDebugPrint(VEK_TRACE_FLASH, "Erasing Sector cmd(%x) range %d-%d\n", opcode, address,
                  address + step);
    SerialEnableWriting(bus);
    SerialBeginAt(bus, opcode, address);
    if (SerialEnd(bus) != VEK_SUCCESS) return bus->Status;
    const uint8_t status = SerialWaitWhileBusy(bus, kSectorPolls, kPollUs);
    VekDebugPrint(VEK_TRACE_FLASH, "Status Register = %08X\n", status);
    if ((status & SERIAL_STATUS_BUSY) == 0) return VEK_SUCCESS;
    VekDebugPrint(VEK_TRACE_FLASH, "Timeout error on erase\n");
    return VEK_TIMEOUT;
}

VEK_STATUS EraseInSteps(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t length, uint8_t opcode,
                        uint32_t step) {
    if (!IsInsideSerialPart(handle, offset, length)) return VEK_FLASH_INDEX_BAD;
    if (length == 0) return VEK_SUCCESS;
    if (step == 0) {
        const VEK_FLASH_INFO& flash = handle->Flash;
        if (length != flash.FlashDeviceSize || flash.ChipEraseOpcode == 0) {
            return VEK_FLASH_INDEX_BAD;
        }
        return WithSerialBusForWriting(handle, EraseChip);
    }
    // An address behind the range may still name the sector in which the range ends: neither the
    // offset nor every part's step is a multiple of the sector size.
    const uint32_t sector_mask = ~(std::bit_floor(step) - 1);
    return WithSerialBusForWriting(handle, [&](SERIAL_BUS* bus) {
        for (uint32_t at = offset; (at & sector_mask) < offset + length; at += step) {
            const VEK_STATUS status = EraseSector(bus, opcode, at, step);
            if (status != VEK_SUCCESS) return status;
        }
        return VEK_SUCCESS;
    });
}

}  // namespace

VEK_STATUS _VekCheckFlashErased(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t length) {
    constexpr uint32_t dword_size = sizeof(uint32_t);  // no sector is smaller
    const uint32_t before = offset % dword_size;
    const uint32_t start = offset - before;
    const uint32_t whole = (length + before + dword_size - 1) / dword_size * dword_size;
    const uint32_t window_size = UsableFlashSize(handle);
    const auto* window = static_cast<const uint8_t*>(handle->Flash.FlashWindow);
    const uint32_t inside = window != nullptr ? LengthBelow(start, whole, window_size) : 0;
    for (uint32_t i = 0; i < inside; i += dword_size) {
        if (VekReadMappedRegister32(window + start + i) != UINT32_MAX)
            return VEK_FLASH_WRITE_FAILED;
    }
    if (inside == whole) return VEK_SUCCESS;
    return WithSerialBus(handle, [&](SERIAL_BUS* bus) {
        const uint32_t erased = SerialCountEqual(bus, start + inside, whole - inside,
                                                 [](uint32_t) { return ERASED_FLASH_BYTE; });
        return erased == whole - inside ? VEK_SUCCESS : VEK_FLASH_WRITE_FAILED;
    });
}

VEK_STATUS _VekCheckFlashPartErased(VEK_ADAPTER_HANDLE handle) {
    const uint32_t size = handle->Flash.FlashDeviceSize;
    const uint32_t window_size = handle->Flash.FlashWindow != nullptr ? UsableFlashSize(handle) : 0;
    const uint32_t inside = LengthBelow(0, size, window_size);
    VEK_STATUS status = _VekCheckFlashErased(handle, 0, inside);
    for (uint32_t at = inside; at < size && status == VEK_SUCCESS; at += kSmallestSector) {
        status = _VekCheckFlashErased(handle, at, sizeof(uint32_t));
    }
    return status;
}

VEK_STATUS _VekSerialFlashEraseSectors(VEK_ADAPTER_HANDLE handle, uint32_t offset,
                                       uint32_t length) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_TIMEOUT;
    const VEK_FLASH_INFO& flash = handle->Flash;
    const bool by_blocks = flash.SmallSectorSize == 0;
    const uint32_t step = by_blocks ? flash.BlockSize : flash.SmallSectorSize;
    // The rest of a block would go along with the range.
    if (by_blocks && step != 0 && (offset % step != 0 || length % step != 0)) {
        return VEK_FLASH_INDEX_BAD;
    }
    return WithFlashToChange(handle, [&] {
        const VEK_STATUS status =
            EraseInSteps(handle, offset, length,
                         by_blocks ? flash.BlockEraseOpcode : flash.SmallSectorEraseOpcode, step);
        return status != VEK_SUCCESS ? status : _VekCheckFlashErased(handle, offset, length);
    });
}

VEK_STATUS _VekSerialFlashEraseRegion(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t length) {
    return _VekSerialFlashEraseSectors(handle, offset, length);
}

VEK_STATUS _VekEraseFlashRegionTimeoutStub(VEK_ADAPTER_HANDLE handle, uint32_t offset,
                                           uint32_t length) {
    return VEK_TIMEOUT;
}

VEK_STATUS _VekSerialFlashEraseRange(VEK_ADAPTER_HANDLE handle, uint32_t length, uint8_t opcode,
                                     uint32_t sector_size) {
    return EraseInSteps(handle, 0, length, opcode, sector_size);
}

VEK_STATUS _VekSerialFlashEraseForLength(VEK_ADAPTER_HANDLE handle, uint32_t length) {
    if (handle == nullptr) return VEK_INVALID_PARAMETER;
    const VEK_FLASH_INFO& flash = handle->Flash;
    if (!flash.PartApplied) return VekEraseFlashImage(handle);
    if (flash.SmallSectorEraseOpcode == 0 ||
        (flash.BlockEraseOpcode != 0 && flash.SmallSectorSize < length)) {
        VekDebugPrint(VEK_TRACE_FLASH, "Running large sector erase\n");
        return _VekSerialFlashEraseRange(handle, length, flash.BlockEraseOpcode, flash.BlockSize);
    }
    VekDebugPrint(VEK_TRACE_FLASH, "Running small sector erase\n");
    return _VekSerialFlashEraseRange(handle, length, flash.SmallSectorEraseOpcode,
                                     flash.SmallSectorSize);
}

VEK_STATUS _VekSerialFlashEraseEntireFlashImage(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    const VEK_FLASH_INFO& flash = handle->Flash;
    if (!flash.PartApplied) return VEK_FLASH_ID_UNKNOWN;
    const uint32_t size = flash.FlashDeviceSize;
    if (flash.ChipEraseOpcode == 0 && size == 0) return VEK_NO_FLASH;
    return WithFlashToChange(handle, [&] {
        const VEK_STATUS status = flash.ChipEraseOpcode != 0
                                      ? WithSerialBusForWriting(handle, EraseChip)
                                      : _VekSerialFlashEraseForLength(handle, size);
        return status != VEK_SUCCESS ? status : _VekCheckFlashPartErased(handle);
    });
}
