#include "module3/flash/lorvex_firmware_flash.h"

#include <algorithm>
#include <cstring>

#include "adapter.h"
#include "module3/flash/lorvex_flash.h"
#include "module3/flash/lorvex_flash_images.h"
#include "module3/flash/lorvex_flash_layout.h"
#include "module3/flash/lorvex_flash_modules.h"
#include "module3/flash/lorvex_image_validation.h"
#include "module3/hardware/common/lorvex_host_interface.h"
#include "module3/hardware/common/lorvex_registers.h"
#include "module3/hardware/v344/lorvex_V344_semaphore.h"
#include "module3/lorvex_adapter.h"
#include "storage/flash_generic.h"
#include "storage/flash_transfer.h"
#include "storage/image_helpers.h"
#include "storage/keeping.h"

namespace {

struct COMMAND_KIND {
    uint8_t Opcode;
    uint32_t BytesSent;
    uint16_t Length;  // as the header tells it, without any data
    uint32_t TimeoutMs;
    bool HasReply;
};

constexpr COMMAND_KIND READ_FLASH = {0x30, 12, 6, 500, false};
constexpr COMMAND_KIND WRITE_FLASH = {0x32, 12, 8, 500, false};
constexpr COMMAND_KIND AUTHENTICATE = {0x34, 8, 1, 5'000, false};
constexpr COMMAND_KIND ERASE_SECTORS = {0x35, 12, 5, 1'000, false};
constexpr COMMAND_KIND FLASH_INFORMATION = {0x37, 12, 0, 500, true};
constexpr COMMAND_KIND APPLY_UPDATE = {0x38, 4, 0, 0, false};
constexpr COMMAND_KIND UPDATE_BEHAVIOR = {0x39, 8, 0, 5'000, true};

// Bytes of a command or reply, the highest first.
struct FIELD {
    uint32_t At;
    uint32_t Size;
};

constexpr FIELD OPCODE = {0, 1};
constexpr FIELD LENGTH = {1, 2};
constexpr FIELD CHECKSUM = {3, 1};
constexpr FIELD ADDRESS = {4, 4};
constexpr FIELD BYTE_COUNT = {8, 2};
constexpr FIELD SECTOR_COUNT = {8, 1};
constexpr FIELD MODULE_CODE = {4, 1};
constexpr FIELD REPLY_FLASH_SIZE = {4, 4};
constexpr FIELD REPLY_FLASH_FLAGS = {8, 1};
constexpr FIELD REPLY_FLASH_ID = {9, 2};
constexpr FIELD REPLY_BEHAVIOR = {4, 1};

constexpr uint8_t NO_CHECKSUM = 0xFF;
constexpr uint8_t FLASH_ID_VALID = 1u << 7;
constexpr BIT_FIELD STATUS_OUTCOME = Bits(3, 0);
constexpr uint8_t DEFAULT_BEHAVIOR = 1;

constexpr uint32_t DATA_REGISTERS = LORVEX_HOST_BUFFER + 12;
constexpr uint32_t LARGEST_TRANSFER = 1024;
constexpr uint32_t DWORD_BYTES = 4;
constexpr uint32_t FIRMWARE_STARTS = 0x1'5F40;

constexpr uint32_t kSectorsAtOnce = 3;
constexpr uint32_t kErasePauseMs = 10;
constexpr uint32_t kRestartPolls = 200;
constexpr uint32_t kRestartPollUs = 1'000;
constexpr uint32_t kFirmwareStartMs = 1'000;

struct COMMAND {
    COMMAND_KIND Kind;
    uint32_t Dwords[3] = {};  // and the reply, for a kind that has one
    uint8_t Status = 0;       // 0 without an answer
};

void Put(COMMAND* command, FIELD field, uint32_t value) {
    for (uint32_t at = field.At + field.Size; at-- > field.At; value >>= 8) {
        command->Dwords[at / 4] |= (value & 0xFF) << 8 * (at % 4);
    }
}

uint32_t Get(const COMMAND& reply, FIELD field) {
    uint32_t value = 0;
    for (uint32_t at = field.At; at < field.At + field.Size; at++) {
        value = value << 8 | (reply.Dwords[at / 4] >> 8 * (at % 4) & 0xFF);
    }
    return value;
}

COMMAND NewCommand(const COMMAND_KIND& kind, uint32_t data_bytes = 0) {
    COMMAND command = {kind};
    Put(&command, OPCODE, kind.Opcode);
    Put(&command, LENGTH, kind.Length + data_bytes);
    Put(&command, CHECKSUM, NO_CHECKSUM);
    return command;
}

// Both ports share the buffer registers: data, command, status and reply need one hold of them.
template <typename Work>
bool WithHostInterface(VEK_ADAPTER_HANDLE handle, Work work) {
    lorvex_hw* hw = _VekLorvexHw(handle);
    return lorvex_with_resources(hw, LORVEX_RESOURCE_HOST_INTERFACE, [&] { return work(hw); }) ==
           LORVEX_SUCCESS;
}

// Without an answer the command's length stands where the status would, and could pass for one.
lorvex_status Exchange(lorvex_hw* hw, COMMAND* command) {
    const COMMAND_KIND& kind = command->Kind;
    const lorvex_status status = lorvex_host_interface_command_unlocked(
        hw, command->Dwords, kind.BytesSent, kind.TimeoutMs, kind.HasReply);
    return status != LORVEX_SUCCESS ? status : lorvex_get_hi_status(hw, &command->Status);
}

bool Run(VEK_ADAPTER_HANDLE handle, COMMAND* command) {
    return WithHostInterface(handle, [&](lorvex_hw* hw) { return Exchange(hw, command); });
}

// A refusal of ownership is the result; `failure` when the command fails.
template <typename Work>
VEK_STATUS RunForWriting(VEK_ADAPTER_HANDLE handle, VEK_STATUS failure, Work work) {
    return WithFlashOwnership(handle, VEK_FLASH_OWNERSHIP_WRITE, FLASH_OWNERSHIP::REQUIRED, [&] {
        return WithHostInterface(handle, work) ? VEK_SUCCESS : failure;
    });
}

VEK_STATUS CheckRange(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t length, uint32_t* size) {
    const VEK_STATUS status = VekGetFlashSize(handle, size);
    if (status != VEK_SUCCESS) return status;
    return RangeFits(offset, length, *size) ? VEK_SUCCESS : VEK_INVALID_PARAMETER;
}

void ReportPercent(VEK_FLASH_PROGRESS_CALLBACK progress, uint64_t done, uint32_t total) {
    if (progress != nullptr) progress(done * 100 / total, 0);
}

VEK_STATUS ReadChunk(VEK_ADAPTER_HANDLE handle, uint32_t address, uint32_t count, uint8_t* buffer) {
    COMMAND command = NewCommand(READ_FLASH);
    Put(&command, ADDRESS, address);
    Put(&command, BYTE_COUNT, count);
    const auto read = [&](lorvex_hw* hw) {
        (void)Exchange(hw, &command);
        if (GetBits(command.Status, STATUS_OUTCOME) != LORVEX_HOST_REPLY_SUCCESS) {
            return LORVEX_FAIL_HOST_INTERFACE;
        }
        for (uint32_t i = 0; i < count; i += DWORD_BYTES) {
            uint32_t dword = 0;
            if (VekReadMacRegister32(handle, DATA_REGISTERS + i, &dword) != VEK_SUCCESS) {
                return LORVEX_FAIL_HOST_INTERFACE;
            }
            std::memcpy(buffer + i, &dword, DWORD_BYTES);
        }
        return LORVEX_SUCCESS;
    };
    return WithFlashOwnership(
        handle, VEK_FLASH_OWNERSHIP_READ, FLASH_OWNERSHIP::REQUIRED,
        [&] { return WithHostInterface(handle, read) ? VEK_SUCCESS : VEK_FLASH_READ_FAILED; },
        "Failed to obtain flash ownership!\n");
}

// `count` is 1, 2 or a multiple of 4. The firmware takes 1 or 2 bytes from the top of a dword.
VEK_STATUS WriteChunk(VEK_ADAPTER_HANDLE handle, uint32_t address, uint32_t count,
                      const uint8_t* data) {
    COMMAND command = NewCommand(WRITE_FLASH, count);
    Put(&command, ADDRESS, address);
    Put(&command, BYTE_COUNT, count);
    const VEK_STATUS status = RunForWriting(handle, VEK_FLASH_WRITE_FAILED, [&](lorvex_hw* hw) {
        for (uint32_t i = 0; i < count; i += DWORD_BYTES) {
            const uint32_t dword = count == 1   ? uint32_t{data[0]} << 24
                                   : count == 2 ? uint32_t{ImageValue<uint16_t>(data, 0)} << 16
                                                : ImageValue<uint32_t>(data, i);
            if (VekWriteMacRegister32(handle, DATA_REGISTERS + i, dword) != VEK_SUCCESS) {
                return LORVEX_FAIL_HOST_INTERFACE;
            }
        }
        return Exchange(hw, &command);
    });
    if (status != VEK_FLASH_WRITE_FAILED) return status;
    return VekTraceFailure(status, VEK_TRACE_FLASH, "Failed to write byte 0x%X, breaking!\n",
                           address);
}

// The firmware reads whole dwords only, so the flash's last bytes come out of its last one.
template <typename T>
VEK_STATUS ReadValue(VEK_ADAPTER_HANDLE handle, uint32_t offset, T* value) {
    if (value == nullptr) return VEK_INVALID_PARAMETER;
    uint32_t size = 0;
    VEK_STATUS status = CheckRange(handle, offset, sizeof(T), &size);
    if (status != VEK_SUCCESS) return status;
    const uint32_t start = std::min(offset, size - DWORD_BYTES);
    uint8_t bytes[DWORD_BYTES] = {};
    status = _VekLorvexHostIfReadFlashData(handle, start, DWORD_BYTES, bytes, nullptr);
    if (status == VEK_SUCCESS) *value = ImageValue<T>(bytes, offset - start);
    return status;
}

template <typename T>
VEK_STATUS WriteValue(VEK_ADAPTER_HANDLE handle, uint32_t offset, T value) {
    uint32_t size = 0;
    const VEK_STATUS status = CheckRange(handle, offset, sizeof value, &size);
    if (status != VEK_SUCCESS) return status;
    return WriteChunk(handle, offset, sizeof value, reinterpret_cast<const uint8_t*>(&value));
}

VEK_STATUS EraseSectors(VEK_ADAPTER_HANDLE handle, uint32_t address, uint32_t count) {
    COMMAND command = NewCommand(ERASE_SECTORS);
    Put(&command, ADDRESS, address);
    Put(&command, SECTOR_COUNT, count);
    const VEK_STATUS status = RunForWriting(handle, VEK_FLASH_WRITE_FAILED,
                                            [&](lorvex_hw* hw) { return Exchange(hw, &command); });
    if (status != VEK_FLASH_WRITE_FAILED) return status;
    return VekTraceFailure(status, VEK_TRACE_FLASH, "Failed to erase region 0x%X, breaking!\n",
                           address);
}

}  // namespace

void _VekLorvexRefillFlashSlots(VEK_ADAPTER_HANDLE handle, uint32_t mode) {
    VEK_ADAPTER_FUNCTION_TABLE* table = &handle->Table;
    const VEK_MAC_TYPE type = handle->MacType;

    table->ReadFlash32 = _VekLorvexHostIfReadFlash32;
    table->ReadFlash16 = _VekLorvexHostIfReadFlash16;
    table->ReadFlash8 = _VekLorvexHostIfReadFlash8;
    table->WriteFlash32 = _VekLorvexHostIfWriteFlash32;
    table->WriteFlash16 = _VekLorvexHostIfWriteFlash16;
    table->WriteFlash8 = _VekLorvexHostIfWriteFlash8;
    table->FlashWriteEnable = _VekFlashWriteEnableNop;
    table->FlashWriteDisable = _VekFlashWriteDisableNop;
    table->EraseFlashRegion = _VekLorvexHostIfEraseFlashRegion;
    table->ReadFlashImage = _VekLorvexHostIfReadFlashImage;
    table->WriteFlashRegion = _VekLorvexHostIfWriteFlashRegion;
    table->VerifyFlash = _VekGenericVerifyFlash;

    table->IsFlashModuleSupported = type == VEK_MAC_V345EM_X || type == VEK_MAC_V345EM_A
                                        ? _VekV345EMIsFlashModuleSupported
                                        : _VekV345IsFlashModuleSupported;
    table->GetFlashModuleSize = _VekV345GetFlashModuleSize;
    table->ReadFlashModuleSizeField = _VekV345ReadFlashModuleSizeField;
    table->GetFlashModulePointer = _VekV345GetFlashModulePointer;
    table->GetFlashModuleOffset = _VekV345GetFlashModuleOffset;
    table->ReadFlashModule = _VekV345ReadFlashModule;
    table->UpdateFlashModule = _VekV345UpdateFlashModule;
    table->WriteSharedFlashImageEx = _VekV345WriteSharedFlashImageEx;
    table->ValidateImageForUpdate = _VekV345ValidateImageForUpdate;

    if (mode == LORVEX_FLASH_BY_FIRMWARE || type == VEK_MAC_V345EM_A) {
        table->WriteFlashImage = _VekV345WriteFlashImage;
    } else if (mode == LORVEX_FLASH_DIRECT || mode == LORVEX_FLASH_ABSENT) {
        table->ReadFlash8 = _VekSerialFlashRead8;
        table->WriteFlash8 = _VekSerialFlashWrite8;
        table->WriteFlashImage = _VekV345WriteDirectFlashImage;
        table->VerifyFlash = _VekV345VerifyDirectFlash;
        table->EraseFlashImage = _VekSerialFlashEraseEntireFlashImage;
    }
}

VEK_STATUS _VekLorvexHostIfGetFlashId(VEK_ADAPTER_HANDLE handle) {
    COMMAND command = NewCommand(FLASH_INFORMATION);
    const bool answered = Run(handle, &command);
    uint16_t id = VEK_FLASH_ID_PROTECTED;
    if (answered && (Get(command, REPLY_FLASH_FLAGS) & FLASH_ID_VALID) != 0) {
        id = static_cast<uint16_t>(Get(command, REPLY_FLASH_ID));
    }
    const VEK_FLASH_PART_INFO* part = nullptr;
    _VekFindFlashPart(&id, &part);
    (void)_VekApplyFlashPartInfo(handle, part, answered ? Get(command, REPLY_FLASH_SIZE) : 0);
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexHostIfReadFlashData(VEK_ADAPTER_HANDLE handle, uint32_t offset,
                                         uint32_t length, void* buffer,
                                         VEK_FLASH_PROGRESS_CALLBACK progress) {
    uint32_t size = 0;
    VEK_STATUS status = CheckRange(handle, offset, length, &size);
    if (status != VEK_SUCCESS) return status;
    if (length % DWORD_BYTES != 0) return VEK_INVALID_PARAMETER;
    for (uint32_t done = 0; done < length;) {
        const uint32_t count = std::min(length - done, LARGEST_TRANSFER);
        status = ReadChunk(handle, offset + done, count, static_cast<uint8_t*>(buffer) + done);
        if (status == VEK_FLASH_READ_FAILED) {
            VekDebugPrint(VEK_TRACE_FLASH, "Failed to read offset 0x%X, breaking!\n", offset);
        }
        if (status != VEK_SUCCESS) return status;
        ReportPercent(progress, done, length);
        done += count;
    }
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexHostIfReadFlash8(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t* value) {
    return ReadValue(handle, offset, value);
}

VEK_STATUS _VekLorvexHostIfReadFlash16(VEK_ADAPTER_HANDLE handle, uint32_t offset,
                                       uint16_t* value) {
    return ReadValue(handle, offset, value);
}

VEK_STATUS _VekLorvexHostIfReadFlash32(VEK_ADAPTER_HANDLE handle, uint32_t offset,
                                       uint32_t* value) {
    return ReadValue(handle, offset, value);
}

VEK_STATUS _VekLorvexHostIfReadFlashImage(VEK_ADAPTER_HANDLE handle, uint8_t* buffer,
                                          uint32_t* length, VEK_FLASH_PROGRESS_CALLBACK progress) {
    VekTraceEntry(VEK_TRACE_FLASH);
    if (length == nullptr) return VEK_INVALID_PARAMETER;
    const uint32_t size = UsableFlashSize(handle);
    if (buffer == nullptr || *length < size) {
        *length = size;
        return VEK_NOT_ENOUGH_SPACE;
    }
    return _VekLorvexHostIfReadFlashData(handle, 0, size, buffer, progress);
}

VEK_STATUS _VekLorvexHostIfWriteFlashData(VEK_ADAPTER_HANDLE handle, uint32_t offset,
                                          uint32_t length, const void* data,
                                          VEK_FLASH_PROGRESS_CALLBACK progress) {
    uint32_t size = 0;
    VEK_STATUS status = CheckRange(handle, offset, length, &size);
    for (uint32_t done = 0; done < length && status == VEK_SUCCESS;) {
        const uint32_t dwords = std::min(length - done, LARGEST_TRANSFER) / DWORD_BYTES;
        const uint32_t count = dwords != 0 ? dwords * DWORD_BYTES : 1;
        status = WriteChunk(handle, offset + done, count, static_cast<const uint8_t*>(data) + done);
        if (status == VEK_SUCCESS) ReportPercent(progress, done, length);
        done += count;
    }
    return status;
}

VEK_STATUS _VekLorvexHostIfWriteFlash8(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t value) {
    return WriteValue(handle, offset, value);
}

VEK_STATUS _VekLorvexHostIfWriteFlash16(VEK_ADAPTER_HANDLE handle, uint32_t offset,
                                        uint16_t value) {
    return WriteValue(handle, offset, value);
}

VEK_STATUS _VekLorvexHostIfWriteFlash32(VEK_ADAPTER_HANDLE handle, uint32_t offset,
                                        uint32_t value) {
    return WriteValue(handle, offset, value);
}

VEK_STATUS _VekLorvexHostIfEraseFlashRegion(VEK_ADAPTER_HANDLE handle, uint32_t offset,
                                            uint32_t length) {
    VekTraceEntry();
    const uint32_t size = UsableFlashSize(handle);
    const uint64_t end = (uint64_t{offset} + length + LORVEX_SECTOR_SIZE - 1) / LORVEX_SECTOR_SIZE;
    if (end * LORVEX_SECTOR_SIZE > size) {
        return VekTraceFailure(VEK_INVALID_PARAMETER, VEK_TRACE_FLASH,
                               "Region offset: %08x + Region Size: %08x exceeded FlashSize: %08x\n",
                               offset, length, size);
    }
    if (length == 0) return VEK_SUCCESS;
    for (uint32_t sector = offset / LORVEX_SECTOR_SIZE;;) {
        const uint32_t count = sector + kSectorsAtOnce < end ? kSectorsAtOnce : 1;
        const VEK_STATUS status = EraseSectors(handle, sector * LORVEX_SECTOR_SIZE, count);
        sector += count;
        if (status != VEK_SUCCESS || sector == end) return status;
        VekDelayMilliseconds(kErasePauseMs);
    }
}

VEK_STATUS _VekLorvexHostIfWriteFlashRegion(VEK_ADAPTER_HANDLE handle, const uint8_t* data,
                                            uint32_t length, uint32_t offset,
                                            VEK_FLASH_PROGRESS_CALLBACK progress) {
    VekTraceEntry();
    uint32_t size = 0;
    VEK_STATUS status = VekGetFlashSize(handle, &size);
    if (status != VEK_SUCCESS) {
        return VekTraceFailure(status, VEK_TRACE_FLASH, "Flash size cannot be defined\n");
    }
    if (data == nullptr || length == 0 || !RangeFits(offset, length, size)) {
        return VekTraceFailure(VEK_FLASH_IMAGE_BAD, VEK_TRACE_FLASH,
                               "Flash image doesn't fit flash device\n");
    }
    const auto read = [&](uint32_t start, uint32_t count, uint8_t* bytes) {
        return _VekLorvexHostIfReadFlashData(handle, start, count, bytes, nullptr);
    };
    const auto write = [&](uint32_t start, uint32_t count, const uint8_t* bytes) {
        const VEK_STATUS erased =
            VekTraceFailure(VekEraseFlashRegion(handle, start, count), VEK_TRACE_FLASH,
                            "Flash region cannot be erased\n");
        if (erased != VEK_SUCCESS) return erased;
        return VekTraceFailure(
            _VekLorvexHostIfWriteFlashData(handle, start, count, bytes, progress), VEK_TRACE_FLASH,
            "Flash region cannot be written\n");
    };
    return WriteWholeSectors(LORVEX_SECTOR_SIZE, offset, length, data, read, write);
}

uint8_t _VekV345GetFirmwareModuleCode(uint32_t module) {
    switch (module) {
        case VEK_FLASH_MODULE_SHADOW_RAM:
            return 0xFF;
        case VEK_FLASH_MODULE_OPTION_ROM:
            return 0xFE;
        case LORVEX_MODULE_PHY:
            return 0x05;
        case VEK_FLASH_MODULE_FIRMWARE:
            return 0x01;
        case LORVEX_MODULE_EMBEDDED:
            return 0x04;
    }
    return 0;
}

VEK_STATUS _VekLorvexHostIfApplyModule(VEK_ADAPTER_HANDLE handle, uint32_t module) {
    COMMAND command = NewCommand(AUTHENTICATE);
    Put(&command, MODULE_CODE, _VekV345GetFirmwareModuleCode(module));
    const VEK_STATUS status = RunForWriting(handle, VEK_IMAGE_AUTHENTICATION_FAILED,
                                            [&](lorvex_hw* hw) { return Exchange(hw, &command); });
    if (status == VEK_IMAGE_AUTHENTICATION_FAILED) {
        VekDebugPrint(VEK_TRACE_FLASH, "Error authenticating module 0x%02x\n", module);
    }
    return status;
}

VEK_STATUS _VekLorvexHostIfStartFirmware(VEK_ADAPTER_HANDLE handle) {
    const uint32_t starts = _VekReadMacRegister32Value(handle, FIRMWARE_STARTS);
    COMMAND command = NewCommand(APPLY_UPDATE);
    if (lorvex_host_interface_command(_VekLorvexHw(handle), command.Dwords, APPLY_UPDATE.BytesSent,
                                      APPLY_UPDATE.TimeoutMs, false) != LORVEX_SUCCESS) {
        return VEK_IMAGE_AUTHENTICATION_FAILED;
    }
    const bool started = VekPoll(POLL_ORDER::PAUSE_THEN_READ, kRestartPolls, kRestartPollUs, [&] {
        const uint32_t now = _VekReadMacRegister32Value(handle, FIRMWARE_STARTS);
        return now > starts && now != UINT32_MAX;  // all ones is a read that failed
    });
    if (!started) return VEK_FIRMWARE_AUTHENTICATION_TIMEOUT;
    VekDebugPrint(VEK_TRACE_FLASH, "Succesfully applied FW update\n");
    VekDelayMilliseconds(kFirmwareStartMs);
    return VEK_SUCCESS;
}

uint8_t _VekV345ReadUpdateBehavior(VEK_ADAPTER_HANDLE handle) {
    COMMAND command = NewCommand(UPDATE_BEHAVIOR);
    if (Run(handle, &command)) return static_cast<uint8_t>(Get(command, REPLY_BEHAVIOR));
    VekDebugPrint(VEK_TRACE_FLASH, "Unable to read Update Behavior 0x%02x\n", command.Status);
    return DEFAULT_BEHAVIOR;
}
