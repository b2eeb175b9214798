#include "module7/qelt_flash.h"

#include <cstring>

#include "module7/hardware/qelt_osdep.h"
#include "module7/hardware/qelt_registers.h"
#include "module7/qelt_spi_flash.h"

namespace {

constexpr uint32_t SMALLEST_FLASH_WINDOW = 0x1'0000;

constexpr uint32_t kConfirmationLimitMs = 80'000;
constexpr uint32_t kSlowConfirmationLimitMs = 200'000;
constexpr uint32_t kEventPauseMs = 2;
constexpr uint32_t kNoEventPauseMs = 100;

constexpr VEK_DEBUG_MASK kTraceSetUp = VEK_TRACE_FLASH | VEK_TRACE_INIT;

// Within one sector.
VEK_STATUS ReadByFirmware(VEK_ADAPTER_HANDLE handle, uint32_t offset, void* buffer,
                          uint32_t length) {
    return _VekQeltWithOwnership(handle, VEK_FLASH_OWNERSHIP_READ, [&] {
        return qelt_aq_read_nvm(_VekQeltHw(handle), QELT_NVM_TYPE_FLAT, offset,
                                static_cast<uint16_t>(length), buffer, true) == QELT_SUCCESS
                   ? VEK_SUCCESS
                   : VEK_FLASH_READ_FAILED;
    });
}

template <typename T>
VEK_STATUS ReadValue(VEK_ADAPTER_HANDLE handle, uint32_t offset, T* value) {
    T read = 0;
    const VEK_STATUS status = ReadByFirmware(handle, offset, &read, sizeof read);
    if (status == VEK_SUCCESS) *value = read;
    return status;
}

VEK_STATUS ReadDword(VEK_ADAPTER_HANDLE handle, uint32_t offset, void* buffer, uint32_t length) {
    uint32_t dword = 0;
    const VEK_STATUS status = VekReadFlash32(handle, offset, &dword);
    std::memcpy(buffer, &dword, sizeof dword);
    return status;
}

struct PIECE_READER {
    VEK_STATUS (*Read)(VEK_ADAPTER_HANDLE handle, uint32_t offset, void* buffer, uint32_t length);
    uint32_t Length;
};

// Before a command there is a pause of 10 ms, and a transfer of the SPI controller takes 1 ms: by
// dwords, a whole flash would last hours.
PIECE_READER ReaderOf(VEK_ADAPTER_HANDLE handle) {
    const auto by_value = handle->Table.ReadFlash32;
    if (by_value == _VekQeltReadFlash32) return {ReadByFirmware, QELT_NVM_SECTOR_BYTES};
    if (by_value == _VekQeltSpiReadFlash32) return {_VekQeltSpiReadFlash, SPI_FLASH_MAX_TRANSFER};
    return {ReadDword, sizeof(uint32_t)};
}

bool Confirms(const qelt_cq_desc& event, uint8_t type, uint32_t offset, uint32_t length) {
    return event.opcode == QELT_AQ_UPDATE_NVM &&
           qelt_get_field(event, QELT_NVM_FIELD_TYPE) == type &&
           qelt_get_field(event, QELT_NVM_FIELD_OFFSET) == offset &&
           qelt_get_field(event, QELT_NVM_FIELD_LENGTH) == length;
}

bool IsConfirmed(qelt_hw* hw, uint8_t type, uint32_t offset, uint32_t length) {
    qelt_cq_info* queue = &hw->admin_queue;
    const uint32_t limit = hw->slow_device ? kSlowConfirmationLimitMs : kConfirmationLimitMs;
    uint32_t elapsed = 0;
    // What waits in the ring at the limit is still looked at, but a stream of events has an end.
    for (uint32_t overtime = 0; overtime <= queue->receive_entries;) {
        VekDelayMilliseconds(kEventPauseMs);
        qelt_cq_event event = {};
        uint16_t pending = 0;
        const qelt_status result = qelt_receive_control_event(hw, queue, &event, &pending);
        if (result == QELT_CQ_NO_EVENT) {
            VekDelayMilliseconds(kNoEventPauseMs);
            elapsed += kNoEventPauseMs;
        } else {
            (void)VekTraceFailure(result, VEK_TRACE_FLASH | VEK_TRACE_EEPROM,
                                  "ERROR: SC error %d on CQ (CQ retval: 0x%X) \n", result,
                                  queue->last_receive_error);
            if (result == QELT_CQ_UNUSABLE) return false;
            if (Confirms(event.desc, type, offset, length)) {
                return result == QELT_SUCCESS && event.desc.retval == 0;
            }
            elapsed += kEventPauseMs;
        }
        if (elapsed < limit) continue;
        if (pending == 0) return false;
        ++overtime;
    }
    return false;
}

}  // namespace

uint32_t _VekQeltGetFlashAccessMode(VEK_ADAPTER_HANDLE handle) {
    const qelt_hw* hw = _VekQeltHw(handle);
    if (hw->nvm.blank) return QELT_FLASH_MODE_BLANK;
    return hw->flash_debug_mode ? QELT_FLASH_MODE_DEBUG : QELT_FLASH_MODE_FIRMWARE;
}

VEK_STATUS _VekQeltAcquireFlashOwnership(VEK_ADAPTER_HANDLE handle, uint8_t write) {
    return VEK_SUCCESS;
}

VEK_STATUS _VekQeltReleaseFlashOwnership(VEK_ADAPTER_HANDLE handle) { return VEK_SUCCESS; }

void _VekQeltStoreFlashAddress(VEK_ADAPTER_HANDLE handle) {
    VekTraceEntry();
    uint64_t& address = handle->Flash.FlashBarAddress;
    uint32_t window = 0;
    if (qelt_read_confirmed(_VekQeltHw(handle), QELT_FLASH_WINDOW, &window) != QELT_SUCCESS ||
        GetBits(window, QELT_FLASH_WINDOW_EXPOSED) == 0) {
        address = 0;
        VekDebugPrint(kTraceSetUp,
                      "Flash Physical Address: 00000000'00000000 - we are in Protected Flash mode "
                      "and Flash is not exposed via BAR0/1.\n");
        return;
    }
    address = handle->Registers.PhysicalAddress + QELT_FLASH_WINDOW_OFFSET;
    VekDebugPrint(kTraceSetUp, "Flash Physical Address: %08X'%08X\n",
                  static_cast<uint32_t>(address >> 32), static_cast<uint32_t>(address));
}

VEK_STATUS _VekQeltMapAndIdFlash(VEK_ADAPTER_HANDLE handle) {
    VekTraceEntry();
    VEK_FLASH_INFO& flash = handle->Flash;
    if (flash.FlashWindow != nullptr) return VEK_SUCCESS;
    if (_VekQeltGetFlashAccessMode(handle) == QELT_FLASH_MODE_BLANK) {
        (void)_VekQeltSpiDiscoverFlashSize(handle, &flash.FlashDeviceSize);
    }
    flash.FlashSize = flash.FlashDeviceSize;
    flash.FlashId = flash.FlashIdRegister = VEK_FLASH_ID_PROTECTED;
    VekDebugPrint(kTraceSetUp, "Flash ID: 0x%04X Size: 0x%08X; read using SPI controller.\n",
                  flash.FlashId, flash.FlashDeviceSize);
    if (flash.FlashBarAddress == 0) {
        return VekTraceFailure(VEK_NO_FLASH, kTraceSetUp,
                               "ERROR: Flash was not mapped, as it is not exposed on BAR0/1.\n");
    }

    uint32_t window = 0;
    if (qelt_read_confirmed(_VekQeltHw(handle), QELT_FLASH_WINDOW, &window) != QELT_SUCCESS) {
        return VEK_REGISTERS_UNREACHABLE;
    }
    const uint32_t window_size = SMALLEST_FLASH_WINDOW << GetBits(window, QELT_FLASH_WINDOW_SIZE);
    if (flash.FlashDeviceSize == 0 || flash.FlashDeviceSize > window_size) {
        if (flash.FlashDeviceSize == 0) flash.FlashDeviceSize = window_size;
        flash.FlashSize = window_size;
        VekDebugPrint(kTraceSetUp,
                      "Physical Flash size is larger than NVM setting or we could not read the "
                      "real Flash size - setting flash size to 0x%08X (Flash BAR size).\n",
                      window_size);
    }
    const VEK_STATUS status =
        VekMapPhysicalAddress(&flash.FlashWindow, flash.FlashBarAddress, &flash.FlashSize);
    VekDebugPrint(kTraceSetUp,
                  status == VEK_SUCCESS ? "Flash was mapped.\n" : "ERROR: Flash mapping failed.\n");
    return status;
}

void _VekQeltUnmapFlash(VEK_ADAPTER_HANDLE handle) {
    VEK_FLASH_INFO& flash = handle->Flash;
    if (flash.FlashWindow == nullptr) return;
    (void)VekUnmapPhysicalAddress(flash.FlashWindow, flash.FlashBarAddress, flash.FlashSize);
    flash.FlashWindow = nullptr;
}

VEK_STATUS _VekQeltGetFlashAddress(VEK_ADAPTER_HANDLE handle, void** address,
                                   uint64_t* physical_address) {
    VekTraceEntry();
    if (address == nullptr) return VEK_INVALID_PARAMETER;
    const VEK_FLASH_INFO& flash = handle->Flash;
    if (flash.FlashBarAddress == 0 || flash.FlashWindow == nullptr) return VEK_NO_FLASH;
    *address = flash.FlashWindow;
    if (physical_address != nullptr) *physical_address = flash.FlashBarAddress;
    VekDebugPrint(VEK_TRACE_FLASH, "Flash address (Virtual): 0x%llX\n",
                  reinterpret_cast<unsigned long long>(flash.FlashWindow));
    VekDebugPrint(VEK_TRACE_FLASH, "Flash address (Physical): 0x%llX\n",
                  static_cast<unsigned long long>(flash.FlashBarAddress));
    return VEK_SUCCESS;
}

VEK_STATUS _VekQeltReadFlash8(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t* value) {
    return ReadValue(handle, offset, value);
}

VEK_STATUS _VekQeltReadFlash16(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint16_t* value) {
    return ReadValue(handle, offset, value);
}

VEK_STATUS _VekQeltReadFlash32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t* value) {
    return ReadValue(handle, offset, value);
}

VEK_STATUS _VekQeltWaitForNvmCommand(VEK_ADAPTER_HANDLE handle, uint8_t type, uint32_t offset,
                                     uint32_t length) {
    if (IsConfirmed(_VekQeltHw(handle), type, offset, length)) return VEK_SUCCESS;
    const VEK_STATUS status = VEK_ADMINQ_COMMAND_FAILED;
    return VekTraceFailure(status, VEK_TRACE_ERROR | VEK_TRACE_FLASH,
                           "ERROR: Failed to confirm CQ NVM cmd 0x%X - %s\n", status,
                           VekDescribeStatus(status));
}

VEK_STATUS _VekQeltReadFlashImage(VEK_ADAPTER_HANDLE handle, uint8_t* buffer, uint32_t* length,
                                  VEK_FLASH_PROGRESS_CALLBACK progress) {
    VekTraceEntry();
    if (length == nullptr) return VEK_INVALID_PARAMETER;
    uint32_t size = 0;
    if (VekGetFlashSize(handle, &size) != VEK_SUCCESS || buffer == nullptr || *length < size) {
        *length = size;
        return VEK_NOT_ENOUGH_SPACE;
    }
    if (size == 0) return VEK_NO_FLASH;
    const PIECE_READER reader = ReaderOf(handle);
    uint32_t next_report = 0;
    for (uint32_t offset = 0; offset < size; offset += reader.Length) {
        if (next_report < offset + reader.Length) {
            ReportProgress(progress, next_report, size);
            next_report += QELT_BYTES_PER_PROGRESS;
        }
        const VEK_STATUS status = reader.Read(handle, offset, buffer + offset, reader.Length);
        if (status != VEK_SUCCESS) {
            return VekTraceFailure(status, VEK_TRACE_FLASH, "ERROR: Read flash failed (0x%X)\n",
                                   status);
        }
    }
    return VEK_SUCCESS;
}
