#include "module4/moxel_flash.h"

#include <algorithm>
#include <cstring>

#include "module4/moxel_adapter.h"
#include "module4/moxel_registers.h"
#include "registers/confirmed_read.h"
#include "storage/flash_generic.h"

namespace {

constexpr uint32_t FLASH_COMMAND = 0x28;
constexpr BIT_FIELD FLASH_COMMAND_OPCODE = Bits(31, 24);  // written, above the address
constexpr BIT_FIELD FLASH_COMMAND_FIFO = Bits(2, 1);      // read
constexpr uint32_t FIFO_EMPTY = 1;
constexpr BIT_FIELD FLASH_COMMAND_BUSY = Bits(0, 0);  // read
constexpr uint32_t FLASH_DATA = 0x2C;
constexpr BIT_FIELD STATUS_WRITING = Bits(0, 0);

constexpr uint8_t WRITE_STATUS = 0x01;
constexpr uint8_t PROGRAM = 0x02;
constexpr uint8_t READ_STATUS = 0x05;
constexpr uint8_t WRITE_ENABLE = 0x06;
constexpr uint8_t FAST_READ = 0x0B;
constexpr uint8_t ERASE_CHIP = 0xC7;
constexpr uint8_t ERASE_SECTOR = 0xD8;
constexpr uint8_t kAcceptedOpcodes[] = {WRITE_STATUS, PROGRAM,    READ_STATUS, WRITE_ENABLE,
                                        FAST_READ,    ERASE_CHIP, ERASE_SECTOR};

constexpr uint32_t VALUE_BYTES = 4;
constexpr uint32_t VALUE_ADDRESS = 0xFF'FFFC;

constexpr VEK_FLASH_PART_INFO kPart = {
    .Id = 0x2020,
    .Size = 0x10'0000,
    .SmallSectorSize = 0,
    .BlockSize = 0x1'0000,
    .Name = "Numonyx M25P080",
    .Kind = VEK_FLASH_KIND_PAGES,
    .ChipEraseOpcode = ERASE_CHIP,
    .SmallSectorEraseOpcode = 0,
    .BlockEraseOpcode = ERASE_SECTOR,
    .ReadOpcode = FAST_READ,
    .ProgramOpcode = PROGRAM,
    .WriteEnableOpcodes = WRITE_ENABLE,
    .Unprotect = 0,
};

constexpr uint32_t kPolls = 10'000'000;
constexpr uint32_t kPauseUs = 1;
constexpr uint32_t kTimeoutsInARow = 2;
constexpr uint32_t kFifoAttempts = 8;
constexpr uint32_t kProgressSteps = 100;

bool WaitForController(VEK_ADAPTER_HANDLE handle, BIT_FIELD field, uint32_t bits) {
    return VekPoll(POLL_ORDER::READ_THEN_PAUSE, kPolls, kPauseUs, [&] {
        uint32_t state = 0;
        return _VekReadConfirmedMacRegister32(handle, FLASH_COMMAND, &state) == VEK_SUCCESS &&
               GetBits(state, field) == bits;
    });
}

// The part forgets it after every change.
VEK_STATUS EnableWrite(VEK_ADAPTER_HANDLE handle) {
    return VekTraceFailure(_VekMoxelIssueFlashCommand(handle, WRITE_ENABLE, 0), VEK_TRACE_FLASH,
                           "Failed to enable flash for write\n");
}

VEK_STATUS ClearStatusRegister(VEK_ADAPTER_HANDLE handle) {
    _VekMoxelWrite(handle, FLASH_DATA, 0);
    VEK_STATUS status = _VekMoxelWaitFlashNotBusy(handle);
    if (status == VEK_SUCCESS) status = EnableWrite(handle);
    if (status == VEK_SUCCESS) status = _VekMoxelIssueFlashCommand(handle, WRITE_STATUS, 0);
    return status;
}

// Two ports share the part, and one that is write-protected ignores every command. Without an
// image, the flash must be erased.
VEK_STATUS CompareFlash(VEK_ADAPTER_HANDLE handle, const uint8_t* image, uint32_t length) {
    for (uint32_t address = 0; address < length; address += VALUE_BYTES) {
        uint32_t value = 0;
        const VEK_STATUS status = _VekMoxelReadFlash32(handle, address, &value);
        if (status != VEK_SUCCESS) return status;
        if (image == nullptr) {
            if (value != UINT32_MAX) return VEK_FLASH_ERASE_FAILED;
        } else if (std::memcmp(&value, image + address, std::min(length - address, VALUE_BYTES))) {
            return VEK_FLASH_WRITE_FAILED;
        }
    }
    return VEK_SUCCESS;
}

// Gives `transfer` the address and the number of values of each step through `length` bytes.
template <typename Transfer>
VEK_STATUS InSteps(uint32_t length, VEK_FLASH_PROGRESS_CALLBACK progress, Transfer transfer) {
    const uint32_t values = length / VALUE_BYTES;
    const uint32_t step_values = std::max(values / kProgressSteps, 1u);
    uint32_t done = 0;
    for (uint32_t steps = std::min(values, kProgressSteps); steps > 0; --steps) {
        const uint32_t count = steps == 1 ? values - done : step_values;
        const VEK_STATUS status = transfer(done * VALUE_BYTES, count);
        if (status != VEK_SUCCESS) return status;
        done += count;
        if (progress != nullptr) progress(kProgressSteps - steps, 0);
    }
    return VEK_SUCCESS;
}

}  // namespace

void _VekMoxelSetFlashPartInfo(VEK_ADAPTER_STRUCTURE* adapter) {
    if (adapter->MacType != MOXEL_MAC_TYPE) return;
    adapter->Flash.FlashSize = kPart.Size;
    (void)_VekApplyFlashPartInfo(adapter, &kPart, kPart.Size);
}

VEK_STATUS _VekMoxelGetFlashSize(VEK_ADAPTER_HANDLE handle, uint32_t* size) {
    *size = handle->Flash.PartSize;
    return VEK_SUCCESS;
}

VEK_STATUS _VekMoxelGetFlashId(VEK_ADAPTER_HANDLE handle, uint16_t* id) {
    *id = handle->Flash.FlashId;
    return VEK_SUCCESS;
}

VEK_STATUS _VekMoxelGetFlashName(VEK_ADAPTER_HANDLE handle, char* text, uint32_t* length) {
    const char* name = handle->Flash.PartName;
    if (name == nullptr) return VEK_INVALID_PARAMETER;
    const auto needed = static_cast<uint32_t>(std::strlen(name) + 1);
    if (*length < needed) {
        *length = needed;
        return VEK_NOT_ENOUGH_SPACE;
    }
    std::memcpy(text, name, needed);
    *length = needed - 1;
    return VEK_SUCCESS;
}

VEK_STATUS _VekMoxelWaitFlashCommandReady(VEK_ADAPTER_HANDLE handle) {
    if (WaitForController(handle, FLASH_COMMAND_BUSY, 0)) return VEK_SUCCESS;
    VekDebugPrint(VEK_TRACE_FLASH,
                  "Flash command register busy timeout. Fatal flash controller error\n");
    return VEK_TIMEOUT;
}

VEK_STATUS _VekMoxelIssueFlashCommand(VEK_ADAPTER_HANDLE handle, uint8_t opcode, uint32_t address) {
    const VEK_STATUS status = _VekMoxelWaitFlashCommandReady(handle);
    if (status != VEK_SUCCESS) return status;
    if (std::ranges::count(kAcceptedOpcodes, opcode) == 0) return MOXEL_FLASH_OPCODE_REFUSED;
    // Without its command, a read would hand out the data of the one before.
    const VEK_STATUS issued = VekWriteMacRegister32(handle, FLASH_COMMAND,
                                                    PutBits(address, FLASH_COMMAND_OPCODE, opcode));
    return issued != VEK_SUCCESS ? issued : _VekMoxelWaitFlashCommandReady(handle);
}

VEK_STATUS _VekMoxelWaitFlashNotBusy(VEK_ADAPTER_HANDLE handle) {
    // A command that times out takes as long as all the passes together, so a controller that stays
    // busy would keep this wait going for years.
    uint32_t timeouts = 0;
    for (uint32_t pass = 0; pass < kPolls && timeouts < kTimeoutsInARow; ++pass) {
        const bool issued = _VekMoxelIssueFlashCommand(handle, READ_STATUS, 0) == VEK_SUCCESS;
        if (issued && GetBits(_VekMoxelRead(handle, FLASH_DATA), STATUS_WRITING) == 0) {
            return VEK_SUCCESS;
        }
        timeouts = issued ? 0 : timeouts + 1;
        VekDelayMicroseconds(kPauseUs);
    }
    VekDebugPrint(VEK_TRACE_FLASH, "Flash command is in progress. Fatal flash controller error\n");
    return VEK_TIMEOUT;
}

VEK_STATUS _VekMoxelPrepareFlashWrite(VEK_ADAPTER_HANDLE handle) {
    for (uint32_t attempt = 0; attempt < kFifoAttempts; ++attempt) {
        if (WaitForController(handle, FLASH_COMMAND_FIFO, FIFO_EMPTY)) {
            return attempt == 0 ? VEK_SUCCESS : ClearStatusRegister(handle);
        }
        // What is left in the FIFO goes into the status register, where it can be undone.
        VEK_STATUS status = EnableWrite(handle);
        if (status != VEK_SUCCESS) return status;
        status = VekTraceFailure(_VekMoxelIssueFlashCommand(handle, WRITE_STATUS, 0),
                                 VEK_TRACE_FLASH, "Failed to write flash status register\n");
        if (status != VEK_SUCCESS) return status;
    }
    VekDebugPrint(VEK_TRACE_FLASH, "Flash FIFO is not empty. Fatal flash controller error\n");
    return MOXEL_FLASH_FIFO_NOT_EMPTY;
}

VEK_STATUS _VekMoxelReadFlash32(VEK_ADAPTER_HANDLE handle, uint32_t address, uint32_t* value) {
    return _VekReadConfirmed(value, VEK_FLASH_READ_FAILED, [&](uint32_t* reading) {
        const VEK_STATUS status = _VekMoxelIssueFlashCommand(handle, FAST_READ, address);
        if (status == VEK_SUCCESS) *reading = _VekMoxelRead(handle, FLASH_DATA);
        return status;
    });
}

VEK_STATUS _VekMoxelReadFlash16(VEK_ADAPTER_HANDLE handle, uint32_t address, uint16_t* value) {
    uint32_t dword = 0;
    const VEK_STATUS status = _VekMoxelReadFlash32(handle, address, &dword);
    if (status == VEK_SUCCESS) *value = static_cast<uint16_t>(dword >> 16 * (address % 2));
    return status;
}

VEK_STATUS _VekMoxelReadFlash8(VEK_ADAPTER_HANDLE handle, uint32_t address, uint8_t* value) {
    // The controller does not round the address down by itself.
    uint32_t dword = 0;
    const VEK_STATUS status = _VekMoxelReadFlash32(handle, address & VALUE_ADDRESS, &dword);
    if (status == VEK_SUCCESS) *value = static_cast<uint8_t>(dword >> 8 * (address % VALUE_BYTES));
    return status;
}

VEK_STATUS _VekMoxelReadFlashDwords(VEK_ADAPTER_HANDLE handle, uint32_t address, uint32_t count,
                                    void* values) {
    for (uint32_t i = 0; i < count; ++i) {
        const uint32_t offset = i * VALUE_BYTES;
        uint32_t value = 0;
        const VEK_STATUS status =
            _VekMoxelReadFlash32(handle, (address & VALUE_ADDRESS) + offset, &value);
        if (status != VEK_SUCCESS) return status;
        std::memcpy(static_cast<uint8_t*>(values) + offset, &value, sizeof value);
    }
    return VEK_SUCCESS;
}

VEK_STATUS _VekMoxelWriteFlashDwords(VEK_ADAPTER_HANDLE handle, const void* values,
                                     uint32_t address, uint32_t count) {
    VEK_STATUS status = _VekMoxelPrepareFlashWrite(handle);
    for (uint32_t i = 0; i < count && status == VEK_SUCCESS; ++i) {
        const uint32_t offset = i * VALUE_BYTES;
        uint32_t value = 0;
        std::memcpy(&value, static_cast<const uint8_t*>(values) + offset, sizeof value);
        _VekMoxelWrite(handle, FLASH_DATA, value);
        status = EnableWrite(handle);
        if (status != VEK_SUCCESS) return status;
        status = _VekMoxelIssueFlashCommand(handle, handle->Flash.ProgramOpcode,
                                            (address & VALUE_ADDRESS) + offset);
        status = VekFirstFailure(status, _VekMoxelWaitFlashNotBusy(handle));
    }
    return status;
}

VEK_STATUS _VekMoxelEraseFlashSectors(VEK_ADAPTER_HANDLE handle, uint32_t length, uint8_t opcode,
                                      uint32_t sector_size) {
    VekDebugPrint(VEK_TRACE_FLASH, "Entering _VekMoxelEraseFlashSectors...\n");
    if (length == 0 || sector_size == 0) return VEK_TIMEOUT;
    const uint32_t sectors = (length - 1) / sector_size + 1;
    for (uint32_t i = 0; i < sectors; ++i) {
        const uint32_t start = i * sector_size;
        const uint32_t end = start + sector_size;
        VekDebugPrint(VEK_TRACE_FLASH, "Erasing Sector cmd(%x) range %d-%d\n", opcode, start, end);
        VEK_STATUS status = EnableWrite(handle);
        if (status != VEK_SUCCESS) return status;
        status = VekTraceFailure(_VekMoxelIssueFlashCommand(handle, opcode, start), VEK_TRACE_FLASH,
                                 "Failed to erase Sector range %d-%d\n", start, end);
        if (status == VEK_SUCCESS) status = _VekMoxelWaitFlashNotBusy(handle);
        if (status != VEK_SUCCESS) return status;
    }
    return VEK_SUCCESS;
}

VEK_STATUS _VekMoxelEraseEntireFlashImage(VEK_ADAPTER_HANDLE handle) {
    VekDebugPrint(VEK_TRACE_FLASH, "Entering _VekMoxelEraseEntireFlashImage ...\n");
    VEK_STATUS status = EnableWrite(handle);
    if (status != VEK_SUCCESS) return status;
    status = VekTraceFailure(_VekMoxelIssueFlashCommand(handle, handle->Flash.ChipEraseOpcode, 0),
                             VEK_TRACE_FLASH, "Failed to erase entire flash\n");
    if (status == VEK_SUCCESS) status = _VekMoxelWaitFlashNotBusy(handle);
    return status != VEK_SUCCESS ? status : CompareFlash(handle, nullptr, handle->Flash.PartSize);
}

VEK_STATUS _VekMoxelReadFlashImage(VEK_ADAPTER_HANDLE handle, uint8_t* buffer, uint32_t* length,
                                   VEK_FLASH_PROGRESS_CALLBACK progress) {
    VekDebugPrint(VEK_TRACE_FLASH, "Entering _VekMoxelReadFlashImage ...\n");
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (length == nullptr) return VEK_INVALID_PARAMETER;
    const uint32_t room = *length;
    (void)VekGetFlashSize(handle, length);
    if (buffer == nullptr || room < *length) return VEK_NOT_ENOUGH_SPACE;
    if (*length == 0) return VEK_NO_FLASH;
    return InSteps(*length, progress, [&](uint32_t address, uint32_t count) {
        return _VekMoxelReadFlashDwords(handle, address, count, buffer + address);
    });
}

VEK_STATUS _VekMoxelWriteFlashImage(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length,
                                    VEK_FLASH_PROGRESS_CALLBACK progress) {
    VekDebugPrint(VEK_TRACE_FLASH, "Entering _VekMoxelWriteFlashImage...\n");
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    const VEK_FLASH_INFO& flash = handle->Flash;
    if (image == nullptr || length > flash.PartSize) return VEK_FLASH_IMAGE_BAD;
    if (flash.PartApplied != 1 &&
        (flash.BlockEraseOpcode == 0 || length <= flash.SmallSectorSize)) {
        return VEK_FLASH_ID_UNKNOWN;
    }
    VEK_STATUS status =
        _VekMoxelEraseFlashSectors(handle, length, flash.BlockEraseOpcode, flash.BlockSize);
    if (status != VEK_SUCCESS) return status;
    status = InSteps(length, progress, [&](uint32_t address, uint32_t count) {
        return _VekMoxelWriteFlashDwords(handle, image + address, address, count);
    });

    const uint32_t rest = length % VALUE_BYTES;
    if (status == VEK_SUCCESS && rest != 0) {
        uint32_t last = UINT32_MAX;
        std::memcpy(&last, image + length - rest, rest);
        status = _VekMoxelWriteFlashDwords(handle, &last, length - rest, 1);
    }
    return status != VEK_SUCCESS ? status : CompareFlash(handle, image, length);
}
