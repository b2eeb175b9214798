#include "module7/qelt_flash_modules.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "module7/hardware/qelt_nvm.h"
#include "module7/hardware/qelt_osdep.h"
#include "module7/hardware/qelt_registers.h"
#include "module7/qelt_adapter.h"
#include "module7/qelt_flash.h"
#include "storage/flash_generic.h"
#include "storage/keeping.h"

namespace {

constexpr uint32_t BANK_BYTES = 0x1'0000;
constexpr BIT_FIELD BANK_MARK = Bits(7, 6);  // of a bank's first word
constexpr uint32_t BANK_MARK_VALID = 1;

constexpr BIT_FIELD POINTER_IN_SECTORS = Bits(15, 15);  // else in words
constexpr BIT_FIELD POINTER_VALUE = Bits(14, 0);

constexpr uint16_t ERASE_WHOLE_MODULE = 0xFFFF;
constexpr uint32_t MODULE_UPDATE_FAILED = 0xC86A'2F00;  // plus the module's number

constexpr uint32_t kEventPolls = 800;
constexpr uint32_t kEventPauseUs = 100'000;

// A module behind the banks.
struct MODULE {
    uint32_t Number;
    uint8_t PointerWord;   // also its type in the firmware's commands
    uint8_t SizeWord;      // in sectors
    bool HasClosingEvent;  // the firmware posts one more when it has dealt with the whole module
};

constexpr MODULE kModules[] = {
    {VEK_FLASH_MODULE_OPTION_ROM, 0x44, 0x45, false},
    {13, 0x42, 0x43, true},
};

const MODULE* FindModule(uint32_t number) {
    const MODULE* found = std::ranges::find(kModules, number, &MODULE::Number);
    return found != std::end(kModules) ? found : nullptr;
}

uint8_t TypeOf(uint32_t module) {
    const MODULE* found = FindModule(module);
    return found != nullptr ? found->PointerWord : QELT_NVM_TYPE_FLAT;
}

bool IsValidBank(uint16_t control) { return GetBits(control, BANK_MARK) == BANK_MARK_VALID; }

bool PointsNowhere(uint16_t pointer) {
    return GetBits(pointer, POINTER_VALUE) == MaxBits(POINTER_VALUE);
}

uint32_t PointedByte(uint16_t pointer) {
    const uint32_t unit = GetBits(pointer, POINTER_IN_SECTORS) ? QELT_NVM_SECTOR_BYTES : 2;
    return GetBits(pointer, POINTER_VALUE) * unit;
}

// ---- Finding a module

VEK_STATUS FindBankInFlash(VEK_ADAPTER_HANDLE handle, uint32_t* offset) {
    uint16_t first = 0;
    uint16_t second = 0;
    VEK_STATUS status = VekTraceFailure(VekReadFlash16(handle, 0, &first), VEK_TRACE_FLASH,
                                        "ERROR: Failed to read first basic bank control word\n");
    if (status != VEK_SUCCESS) return status;
    status = VekTraceFailure(VekReadFlash16(handle, BANK_BYTES, &second), VEK_TRACE_FLASH,
                             "ERROR: Failed to read second basic bank control word\n");
    if (status != VEK_SUCCESS) return status;
    if (!IsValidBank(first) && !IsValidBank(second)) return VEK_FLASH_IMAGE_BAD;
    *offset = IsValidBank(first) ? 0 : BANK_BYTES;
    return VEK_SUCCESS;
}

// False: the word lies outside the image.
bool ReadImageWord(const uint8_t* image, uint32_t length, uint32_t offset, uint16_t* word) {
    if (!RangeFits(offset, sizeof *word, length)) return false;
    std::memcpy(word, image + offset, sizeof *word);
    return true;
}

VEK_STATUS RefuseImage(VEK_STATUS status, const char* problem) {
    return VekTraceFailure(status, VEK_TRACE_FLASH, "ERROR: %s. Status: %x\n", problem, status);
}

VEK_STATUS FindBankInImage(const uint8_t* image, uint32_t length, uint32_t* offset) {
    for (const uint32_t bank : {0u, BANK_BYTES}) {
        uint16_t control = 0;
        if (!ReadImageWord(image, length, bank, &control) || !IsValidBank(control)) continue;
        *offset = bank;
        return VEK_SUCCESS;
    }
    return RefuseImage(VEK_FLASH_IMAGE_BAD, "Both SR basic banks are invalid");
}

VEK_STATUS FindStartInImage(VEK_ADAPTER_HANDLE handle, uint32_t module, const uint8_t* image,
                            uint32_t length, uint32_t* start) {
    VEK_STATUS status = FindBankInImage(image, length, start);
    if (status != VEK_SUCCESS || module == VEK_FLASH_MODULE_SHADOW_RAM) return status;
    uint8_t pointer_word = 0;
    status = VekGetFlashModulePointer(handle, module, &pointer_word);
    if (status != VEK_SUCCESS) return status;
    uint16_t pointer = 0;
    if (!ReadImageWord(image, length, *start + 2 * pointer_word, &pointer)) {
        return VEK_FLASH_IMAGE_BAD;
    }
    if (PointsNowhere(pointer)) return RefuseImage(VEK_FLASH_INDEX_BAD, "Invalid module pointer");
    *start = PointedByte(pointer);
    if (*start <= length) return VEK_SUCCESS;
    return RefuseImage(VEK_INVALID_PARAMETER, "Module offset exceeds buffer size");
}

// ---- Transfers

VEK_STATUS ReadPieces(VEK_ADAPTER_HANDLE handle, uint32_t module, uint32_t offset, uint8_t* buffer,
                      uint32_t length) {
    uint32_t base = 0;
    VEK_STATUS status = VEK_SUCCESS;
    if (module == VEK_FLASH_MODULE_SHADOW_RAM) {
        status = VekGetFlashModuleOffset(handle, module, &base);
        if (status != VEK_SUCCESS) return status;
    }
    std::memset(buffer, ERASED_FLASH_BYTE, length);
    for (uint32_t done = 0, piece = 0; status == VEK_SUCCESS && done < length; done += piece) {
        const uint32_t at = base + offset + done;
        piece = LengthBelow(at % QELT_NVM_SECTOR_BYTES, length - done, QELT_NVM_SECTOR_BYTES);
        const auto read = [&] {
            const qelt_status result = qelt_aq_read_nvm(_VekQeltHw(handle), TypeOf(module), at,
                                                        static_cast<uint16_t>(piece), buffer + done,
                                                        done + piece == length);
            return result == QELT_SUCCESS ? VEK_SUCCESS : VEK_FLASH_READ_FAILED;
        };
        status =
            _VekQeltWithOwnership(handle, VEK_FLASH_OWNERSHIP_READ, read, VEK_RESOURCE_UNAVAILABLE);
    }
    return status;
}

// Drops events until one has this opcode. True: it came, and reports no error.
bool WaitForEvent(qelt_hw* hw, uint16_t opcode) {
    qelt_cq_event event = {};
    qelt_status result = QELT_SUCCESS;
    const bool came = VekPoll(POLL_ORDER::READ_THEN_PAUSE, kEventPolls, kEventPauseUs, [&] {
        result = qelt_receive_control_event(hw, &hw->admin_queue, &event, nullptr);
        return event.desc.opcode == opcode;
    });
    return came && result == QELT_SUCCESS && event.desc.retval == 0;
}

bool KeepsLock(qelt_hw* hw, uint8_t type, const uint8_t* data, uint32_t offset) {
    bool waited = false;
    if (qelt_keep_nvm(hw, &waited) != QELT_SUCCESS) return false;
    return !waited ||
           HoldsWrittenSectors(data, offset, [&](uint32_t start, uint32_t length, uint8_t* found) {
               return qelt_aq_read_nvm(hw, type, start, length, found, true) == QELT_SUCCESS;
           });
}

VEK_STATUS WritePieces(VEK_ADAPTER_HANDLE handle, uint8_t type, uint8_t* data, uint32_t length) {
    for (uint32_t offset = 0; offset < length; offset += QELT_NVM_SECTOR_BYTES) {
        qelt_hw* hw = _VekQeltHw(handle);
        const uint32_t piece = std::min(QELT_NVM_SECTOR_BYTES, length - offset);
        if (!KeepsLock(hw, type, data, offset) ||
            qelt_aq_update_nvm(hw, type, offset, static_cast<uint16_t>(piece), data + offset,
                               offset + piece == length) != QELT_SUCCESS) {
            return VEK_FLASH_WRITE_FAILED;
        }
        const VEK_STATUS status = _VekQeltWaitForNvmCommand(handle, type, offset, piece);
        if (status != VEK_SUCCESS) return status;
    }
    return VEK_SUCCESS;
}

VEK_STATUS WriteModule(VEK_ADAPTER_HANDLE handle, uint32_t module, uint8_t* data, uint32_t length) {
    if (!_VekQeltIsFlashModuleSupported(handle, module) || data == nullptr || length == 0) {
        return VEK_INVALID_PARAMETER;
    }
    uint32_t size = 0;
    VEK_STATUS status = VekGetFlashModuleSize(handle, module, &size);
    if (status != VEK_SUCCESS) return status;
    if (length > size) return VEK_FLASH_IMAGE_BAD;
    status = _VekQeltWithOwnership(handle, VEK_FLASH_OWNERSHIP_WRITE, [&] {
        return WritePieces(handle, TypeOf(module), data, length);
    });
    const MODULE* found = FindModule(module);
    if (status == VEK_SUCCESS && found != nullptr && found->HasClosingEvent) {
        qelt_release_nvm(_VekQeltHw(handle));  // the firmware may finish only then
        WaitForEvent(_VekQeltHw(handle), QELT_AQ_UPDATE_NVM);
    }
    return status;
}

VEK_STATUS Replace(VEK_ADAPTER_HANDLE handle, uint32_t module, uint8_t* data, uint32_t length) {
    const VEK_STATUS status = _VekQeltEraseFlashModuleFpa(handle, module);
    return status != VEK_SUCCESS ? status
                                 : _VekQeltWriteFlashModuleFpa(handle, module, data, length);
}

VEK_STATUS UpdateResult(VEK_STATUS status, uint32_t module) {
    if (status == VEK_SUCCESS) return status;
    VekDebugPrint(VEK_TRACE_FLASH, "ERROR: NVM Module (%d) update failed ().\n", module);
    return VEK_STATUS{MODULE_UPDATE_FAILED + module};
}

}  // namespace

uint8_t _VekQeltIsFlashModuleSupported(VEK_ADAPTER_HANDLE handle, uint32_t module) {
    return module == VEK_FLASH_MODULE_SHADOW_RAM || FindModule(module) != nullptr;
}

VEK_STATUS _VekQeltGetFlashModulePointer(VEK_ADAPTER_HANDLE handle, uint32_t module,
                                         uint8_t* pointer_word) {
    VekTraceEntry();
    const MODULE* found = FindModule(module);
    if (found == nullptr || pointer_word == nullptr) return VEK_INVALID_PARAMETER;
    *pointer_word = found->PointerWord;
    return VEK_SUCCESS;
}

VEK_STATUS _VekQeltGetFlashModuleSize(VEK_ADAPTER_HANDLE handle, uint32_t module, uint32_t* size) {
    VekTraceEntry();
    if (!_VekQeltIsFlashModuleSupported(handle, module) || size == nullptr) {
        return VEK_INVALID_PARAMETER;
    }
    if (module == VEK_FLASH_MODULE_SHADOW_RAM) {
        *size = BANK_BYTES;
        return VEK_SUCCESS;
    }
    uint16_t sectors = 0;
    const VEK_STATUS status = VekReadEeprom16(handle, FindModule(module)->SizeWord, &sectors);
    *size = sectors * QELT_NVM_SECTOR_BYTES;
    return status;
}

VEK_STATUS _VekQeltGetFlashModuleOffset(VEK_ADAPTER_HANDLE handle, uint32_t module,
                                        uint32_t* offset) {
    VekTraceEntry();
    if (!_VekQeltIsFlashModuleSupported(handle, module) || offset == nullptr) {
        return VEK_INVALID_PARAMETER;
    }
    if (module == VEK_FLASH_MODULE_SHADOW_RAM) return FindBankInFlash(handle, offset);
    uint16_t pointer = 0;
    const VEK_STATUS status = VekReadEeprom16(handle, FindModule(module)->PointerWord, &pointer);
    if (status != VEK_SUCCESS || !GetBits(pointer, POINTER_IN_SECTORS) || PointsNowhere(pointer)) {
        return VekTraceFailure(VekFirstFailure(status, VEK_INVALID_PARAMETER), VEK_TRACE_FLASH,
                               "ERROR: Failed to read module (%d) pointer\n", module);
    }
    *offset = PointedByte(pointer);
    VekDebugPrint(VEK_TRACE_FLASH, "Module %d offset in image: 0x%X\n", module, *offset);
    return VEK_SUCCESS;
}

VEK_STATUS _VekQeltReadFlashModuleSizeField(VEK_ADAPTER_HANDLE handle, uint32_t module,
                                            const uint8_t* image, uint32_t length, uint32_t* size) {
    VekTraceEntry();
    if (!_VekQeltIsFlashModuleSupported(handle, module) || size == nullptr) {
        return VEK_INVALID_PARAMETER;
    }
    if (module == VEK_FLASH_MODULE_SHADOW_RAM) {
        *size = BANK_BYTES;
        return VEK_SUCCESS;
    }
    if (image == nullptr) return VEK_INVALID_PARAMETER;
    uint16_t sectors = 0;
    if (!ReadImageWord(image, length, 2 * FindModule(module)->SizeWord, &sectors)) {
        return VEK_FLASH_IMAGE_BAD;
    }
    *size = sectors * QELT_NVM_SECTOR_BYTES;
    return VEK_SUCCESS;
}

VEK_STATUS _VekQeltGetModuleFromComboImage(VEK_ADAPTER_HANDLE handle, uint32_t module,
                                           uint8_t* image, uint32_t length, uint8_t** module_data,
                                           uint32_t* module_length) {
    VekTraceEntry();
    if (!_VekQeltIsFlashModuleSupported(handle, module) || module_data == nullptr ||
        module_length == nullptr) {
        return VEK_INVALID_PARAMETER;
    }
    uint32_t start = 0;
    uint32_t size = 0;
    VEK_STATUS status = FindStartInImage(handle, module, image, length, &start);
    if (status == VEK_SUCCESS) status = VekGetFlashModuleSize(handle, module, &size);
    if (status != VEK_SUCCESS) return status;
    if (!RangeFits(start, size, length)) return VEK_FLASH_IMAGE_BAD;
    *module_data = image + start;
    *module_length = size;
    return VEK_SUCCESS;
}

VEK_STATUS _VekQeltReadFlashModule(VEK_ADAPTER_HANDLE handle, uint32_t module, uint32_t offset,
                                   uint8_t* buffer, uint32_t length) {
    VekTraceEntry();
    if (!_VekQeltIsFlashModuleSupported(handle, module)) return VEK_INVALID_PARAMETER;
    uint32_t size = 0;
    VEK_STATUS status = VekGetFlashModuleSize(handle, module, &size);
    if (status == VEK_SUCCESS && (offset >= size || size - offset < length)) {
        status = VekTraceFailure(VEK_INVALID_PARAMETER, VEK_TRACE_FLASH,
                                 "ERROR: Requested Offset+BufferSize overlaps module size.\n");
    }
    if (status == VEK_SUCCESS) status = ReadPieces(handle, module, offset, buffer, length);
    return VekTraceFailure(status, VEK_TRACE_FLASH, "ERROR: NVM Module read failed (0x%X)\n",
                           status);
}

VEK_STATUS _VekQeltEraseFlashModuleFpa(VEK_ADAPTER_HANDLE handle, uint32_t module) {
    VekTraceEntry();
    const auto erase = [&] {
        qelt_hw* hw = _VekQeltHw(handle);
        const bool erased =
            qelt_aq_erase_nvm(hw, TypeOf(module), 0, ERASE_WHOLE_MODULE, true) == QELT_SUCCESS &&
            WaitForEvent(hw, QELT_AQ_ERASE_NVM);
        return erased ? VEK_SUCCESS : VEK_FLASH_WRITE_FAILED;
    };
    const VEK_STATUS status = FindModule(module) != nullptr
                                  ? _VekQeltWithOwnership(handle, VEK_FLASH_OWNERSHIP_WRITE, erase)
                                  : VEK_INVALID_PARAMETER;
    return VekTraceFailure(status, VEK_TRACE_FLASH, "ERROR: NVM module %d erase failed 0x%X\n",
                           module, status);
}

VEK_STATUS _VekQeltWriteFlashModuleFpa(VEK_ADAPTER_HANDLE handle, uint32_t module, uint8_t* data,
                                       uint32_t length) {
    VekTraceEntry();
    const VEK_STATUS status = WriteModule(handle, module, data, length);
    return VekTraceFailure(status, VEK_TRACE_FLASH, "ERROR: NVM module %d write failed 0x%X\n",
                           module, status);
}

VEK_STATUS _VekQeltUpdateFlashModule(VEK_ADAPTER_HANDLE handle, uint32_t module, uint32_t offset,
                                     uint8_t* data, uint32_t length) {
    VekTraceEntry();
    if (FindModule(module) == nullptr || data == nullptr || length == 0) {
        return VEK_INVALID_PARAMETER;
    }
    uint32_t size = 0;
    VEK_STATUS status = VekGetFlashModuleSize(handle, module, &size);
    if (status != VEK_SUCCESS) return UpdateResult(status, module);
    if (!RangeFits(offset, length, size)) {
        return VekTraceFailure(VEK_FLASH_IMAGE_BAD, VEK_TRACE_FLASH,
                               "ERROR: Requested Offset+BufferSize overlaps module size 0x%X\n",
                               size);
    }
    if (offset == 0) {
        const auto replace = [&] { return Replace(handle, module, data, length); };
        return UpdateResult(_VekQeltWithNvmLock(handle, replace), module);
    }

    auto* copy = VekAllocate<uint8_t>(size);
    if (copy == nullptr) return VEK_ALLOCATION_FAILED;
    std::memset(copy, ERASED_FLASH_BYTE, size);
    status = _VekQeltWithNvmLock(handle, [&] {
        const VEK_STATUS read = VekReadFlashModule(handle, module, 0, copy, size);
        if (read != VEK_SUCCESS) return read;
        std::memcpy(copy + offset, data, length);
        return Replace(handle, module, copy, size);
    });
    VekFreeMemory(copy);
    return UpdateResult(status, module);
}

VEK_STATUS _VekQeltWriteSharedFlashImageEx(VEK_ADAPTER_HANDLE handle, uint8_t* image,
                                           uint32_t length, uint32_t options,
                                           VEK_FLASH_PROGRESS_CALLBACK progress) {
    VekTraceEntry();
    uint32_t left_out = 1u << VEK_FLASH_MODULE_SHADOW_RAM;
    if (options & VEK_FLASH_SKIP_OPTION_ROM) left_out |= 1u << VEK_FLASH_MODULE_OPTION_ROM;
    const FLASH_MODULE_LIST list = ListFlashModules(handle, left_out);
    if (list.Count == 0) return VEK_INVALID_PARAMETER;

    struct {
        uint8_t* Data;
        uint32_t Length;
    } found[VEK_FLASH_MODULE_LAST_IN_IMAGE] = {};
    for (uint32_t i = 0; i < list.Count; ++i) {
        const VEK_STATUS status = VekGetModuleFromComboImage(handle, list.Modules[i], image, length,
                                                             &found[i].Data, &found[i].Length);
        if (status == VEK_SUCCESS) continue;
        return VekTraceFailure(status, VEK_TRACE_FLASH,
                               "ERROR 0x%X: Cannot get module %d from image\n", status,
                               list.Modules[i]);
    }
    return _VekQeltWithNvmLock(handle, [&] {
        for (uint32_t i = 0; i < list.Count; ++i) {
            const uint32_t module = list.Modules[i];
            VekDebugPrint(VEK_TRACE_FLASH, "Updating module 0x%X.\n", module);
            const VEK_STATUS status =
                VekUpdateFlashModule(handle, module, found[i].Data, found[i].Length);
            if (status != VEK_SUCCESS) {
                return VekTraceFailure(status, VEK_TRACE_FLASH,
                                       "ERROR 0x%X: Failed updating module %d\n", status, module);
            }
            ReportProgress(progress, i + 1, list.Count);
        }
        return VEK_SUCCESS;
    });
}

VEK_STATUS _VekQeltVerifyNvm(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length,
                             uint32_t* failing_module, uint32_t* mismatch,
                             VEK_FLASH_PROGRESS_CALLBACK progress) {
    VekTraceEntry();
    const FLASH_MODULE_LIST list = ListFlashModules(handle, 1u << VEK_FLASH_MODULE_SHADOW_RAM);
    for (uint32_t i = 0; i < list.Count; ++i) {
        const uint32_t module = list.Modules[i];
        const VEK_STATUS status =
            _VekGenericVerifyNvmModule(handle, image, length, module, mismatch, nullptr);
        if (status != VEK_SUCCESS) {
            if (failing_module != nullptr) *failing_module = module;
            return VekTraceFailure(status, VEK_TRACE_FLASH,
                                   "ERROR: module %d verification failed 0x%X\n", module, status);
        }
        ReportProgress(progress, i + 1, list.Count);
    }
    return VEK_SUCCESS;
}
