#include "module5/firmware/brenq_base_driver_flash.h"

#include <iterator>

#include "module5/brenq_life_cycle.h"
#include "module5/firmware/brenq_base_driver.h"
#include "module5/flash/brenq_flash_modules.h"
#include "module5/flash/brenq_module_transfer.h"
#include "module5/hardware/brenq_nvm.h"
#include "storage/image_helpers.h"
#include "vek/base_driver.h"
#include "vek/os.h"
#include "vek/registers.h"

namespace {

constexpr uint8_t kWholeFlash = BRENQ_NVM_MODULE_SHADOW_RAM;
constexpr uint32_t kPartSizes[] = {8 << 20, 4 << 20, 2 << 20};

constexpr uint32_t kStatusCommand = 6;
constexpr uint8_t kStatusModule = 15;
constexpr VEK_STATUS kStatusByAnswer[] = {
    VEK_SUCCESS, VEK_FLASH_READ_ACTIVE, VEK_FLASH_WRITE_ACTIVE, VEK_FLASH_BUSY, VEK_FLASH_BUSY,
};

constexpr uint32_t kReadyLimitMs = 4000;
constexpr uint32_t kReadyStepUs = 20'000;
constexpr uint32_t kCompleteLimitMs = 180'000;
constexpr uint32_t kCompleteStepUs = 100'000;
constexpr uint32_t kPauseAfterLostResetMs = 5000;

VEK_STATUS GetModuleSize(VEK_ADAPTER_HANDLE handle, uint32_t module, uint32_t* size) {
    return VekTraceFailure(_VekBrenqGetFlashModuleSize(handle, module, size), VEK_TRACE_FLASH,
                           "Error: Can not retrieve module size.\n");
}

VEK_STATUS GetPointerWord(VEK_ADAPTER_HANDLE handle, uint32_t module, uint8_t* pointer_word) {
    *pointer_word = BRENQ_NVM_MODULE_SHADOW_RAM;
    if (module == VEK_FLASH_MODULE_SHADOW_RAM) return VEK_SUCCESS;
    return _VekBrenqGetFlashModulePointer(handle, module, pointer_word);
}

// ---- Reading

VEK_STATUS Read(VEK_ADAPTER_HANDLE handle, uint8_t pointer_word, uint32_t offset, void* buffer,
                uint32_t length) {
    return _VekBrenqBaseDriverRetry(
        [&] { return VekBaseDriverReadNvm(handle, pointer_word, offset, buffer, length); });
}

VEK_STATUS CheckInFlash(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t length) {
    uint32_t size = 0;
    const VEK_STATUS status = VekGetFlashSize(handle, &size);
    if (status != VEK_SUCCESS) return status;
    return RangeFits(offset, length, size) ? VEK_SUCCESS : VEK_FLASH_INDEX_BAD;
}

template <typename T>
VEK_STATUS ReadValue(VEK_ADAPTER_HANDLE handle, uint32_t offset, T* value) {
    const VEK_STATUS status = CheckInFlash(handle, offset, sizeof *value);
    return status != VEK_SUCCESS ? status : Read(handle, kWholeFlash, offset, value, sizeof *value);
}

VEK_STATUS FindActiveBank(VEK_ADAPTER_HANDLE handle, uint32_t* offset) {
    for (const uint32_t bank : {0u, BRENQ_NVM_BANK_SIZE}) {
        uint16_t control = 0;
        const VEK_STATUS status = VekReadEeprom16(handle, bank / sizeof(uint16_t), &control);
        if (status != VEK_SUCCESS) break;
        if (!_VekBrenqIsValidBank(control)) continue;
        *offset = bank;
        return VEK_SUCCESS;
    }
    return VekTraceFailure(VEK_NO_EEPROM, VEK_TRACE_FLASH,
                           "Error: Can't read number of active Shadow RAM bank.\n");
}

VEK_STATUS ReadPages(VEK_ADAPTER_HANDLE handle, uint32_t module, uint8_t pointer_word,
                     uint32_t offset, uint8_t* buffer, uint32_t length) {
    for (uint32_t page = 0, done = 0; done < length; ++page) {
        const uint32_t piece = _VekBrenqLengthInFlashPage(offset + done, length - done);
        const VEK_STATUS status = Read(handle, pointer_word, offset + done, buffer + done, piece);
        if (status != VEK_SUCCESS) {
            return VekTraceFailure(status, VEK_TRACE_FLASH,
                                   "Error: Can not read Flash Module %d, page %d (offset: %d).\n",
                                   module, page, offset + done);
        }
        done += piece;
    }
    return VEK_SUCCESS;
}

// ---- Writing

VEK_STATUS Send(VEK_ADAPTER_HANDLE handle, uint32_t phase, uint8_t pointer_word, uint32_t offset,
                const uint8_t* data, uint32_t length) {
    return _VekBrenqBaseDriverRetry(
        [&] { return VekBaseDriverNvmCommand(handle, phase, pointer_word, offset, data, length); });
}

VEK_STATUS CheckSupport(VEK_ADAPTER_HANDLE handle, uint32_t module) {
    if (VekIsFlashModuleSupported(handle, module)) return VEK_SUCCESS;
    return VekTraceFailure(VEK_WRONG_MODULE_FOR_DEVICE, VEK_TRACE_FLASH,
                           "Error: Flash Module %d is not supported by this device.\n", module);
}

VEK_STATUS CheckWholeModule(VEK_ADAPTER_HANDLE handle, uint32_t module, uint32_t offset,
                            const uint8_t* data, uint32_t length) {
    VEK_STATUS status = CheckSupport(handle, module);
    if (status != VEK_SUCCESS) return status;
    if (module == VEK_FLASH_MODULE_SHADOW_RAM) return VEK_INVALID_PARAMETER;
    uint32_t size = 0;
    status = GetModuleSize(handle, module, &size);
    if (status != VEK_SUCCESS || (data != nullptr && offset == 0 && length == size)) return status;
    return VekTraceFailure(VEK_INVALID_PARAMETER, VEK_TRACE_FLASH,
                           "Error: Data buffer wrong size or buffer doesn't exist, buffer address "
                           "%X buffer size: %X, module size %X.\n",
                           static_cast<uint32_t>(reinterpret_cast<uintptr_t>(data)), length, size);
}

// A module consists of whole pages.
VEK_STATUS WritePages(VEK_ADAPTER_HANDLE handle, uint32_t module, uint8_t pointer_word,
                      const uint8_t* data, uint32_t length) {
    uint32_t phase = BRENQ_BASE_DRIVER_FIRST_WRITE;
    for (uint32_t offset = 0; offset < length; offset += BRENQ_FLASH_PAGE_SIZE) {
        const bool last = length - offset == BRENQ_FLASH_PAGE_SIZE;
        VekDebugPrint(VEK_TRACE_FLASH, "Write offset: 0x%X, data size %d.\n", offset,
                      BRENQ_FLASH_PAGE_SIZE);
        VEK_STATUS status = Send(handle, last ? BRENQ_BASE_DRIVER_LAST_WRITE : phase, pointer_word,
                                 offset, data + offset, BRENQ_FLASH_PAGE_SIZE);
        if (status != VEK_SUCCESS) {
            (void)_VekBrenqBaseDriverFinishNvmUpdate(handle, static_cast<uint8_t>(module));
            return VekTraceFailure(status, VEK_TRACE_FLASH,
                                   "Error: Can not write Flash %d, offset: %d.\n", module, offset);
        }
        if (!last) status = _VekBrenqBaseDriverWaitUntilReady(handle);
        if (status != VEK_SUCCESS) return status;
        phase = BRENQ_BASE_DRIVER_FURTHER_WRITE;
    }
    return VEK_SUCCESS;
}

// Whether the firmware came back shows in the base driver's status afterwards.
void SitOutFirmwareReset(VEK_ADAPTER_HANDLE handle) {
    if (_VekBrenqWaitForEmpReset(handle) == VEK_SUCCESS) {
        VekDebugPrint(VEK_TRACE_FLASH, "EMP reset is finished.\n");
    } else {
        VekDelayMilliseconds(kPauseAfterLostResetMs);
    }
}

VEK_STATUS WaitUntilWritten(VEK_ADAPTER_HANDLE handle, uint32_t module) {
    if (module == VEK_FLASH_MODULE_FIRMWARE) SitOutFirmwareReset(handle);
    VekDebugPrint(VEK_TRACE_FLASH, "Waiting for update module 0x%X completion.\n", module);
    const VEK_STATUS status = _VekBrenqBaseDriverWaitUntilComplete(handle);
    if (status == VEK_TIMEOUT) {
        return VekTraceFailure(status, VEK_TRACE_FLASH, "Error: Waiting for completion timeout.\n");
    }
    return VekTraceFailure(status, VEK_TRACE_FLASH,
                           "Error: Can't finish waiting for completion - error 0x%X occus.\n",
                           status);
}

VEK_STATUS GetFpaPointerWord(VEK_ADAPTER_HANDLE handle, uint32_t module, uint8_t* pointer_word) {
    uint32_t fpa = BRENQ_MODULE_NONE;
    const VEK_STATUS status = _VekBrenqGetFpaModule(handle, module, &fpa);
    if (status != VEK_SUCCESS) {
        return VekTraceFailure(status, VEK_TRACE_FLASH,
                               "Error: Can not retrieve FPA type for specified module.\n");
    }
    return VekTraceFailure(_VekBrenqGetFlashModulePointer(handle, fpa, pointer_word),
                           VEK_TRACE_FLASH,
                           "Error: Can not retrieve module pointer for specified FPA.\n");
}

}  // namespace

VEK_STATUS _VekBrenqBaseDriverGetFlashSize(VEK_ADAPTER_HANDLE handle, uint32_t* size) {
    *size = handle->Flash.FlashSize;
    if (*size != 0) {
        VekDebugPrint(VEK_TRACE_FLASH, "Flash size read from structure.\n");
        return VEK_SUCCESS;
    }
    for (const uint32_t candidate : kPartSizes) {
        uint8_t last_byte = 0;
        if (Read(handle, kWholeFlash, candidate - 1, &last_byte, 1) != VEK_SUCCESS) continue;
        *size = handle->Flash.FlashSize = candidate;
        VekDebugPrint(VEK_TRACE_FLASH, "Read flash size is %d.\n", candidate);
        return VEK_SUCCESS;
    }
    return VekTraceFailure(VEK_NO_FLASH, VEK_TRACE_FLASH, "Error. Flash doesn't exist.\n");
}

VEK_STATUS _VekBrenqBaseDriverReadFlash8(VEK_ADAPTER_HANDLE handle, uint32_t offset,
                                         uint8_t* value) {
    return ReadValue(handle, offset, value);
}

VEK_STATUS _VekBrenqBaseDriverReadFlash16(VEK_ADAPTER_HANDLE handle, uint32_t offset,
                                          uint16_t* value) {
    uint8_t bytes[sizeof *value] = {};
    if (_VekBrenqLengthInFlashPage(offset, sizeof bytes) == sizeof bytes) {
        return ReadValue(handle, offset, value);
    }
    VEK_STATUS status = CheckInFlash(handle, offset, sizeof bytes);
    for (uint32_t i = 0; status == VEK_SUCCESS && i < sizeof bytes; ++i) {
        status = Read(handle, kWholeFlash, offset + i, &bytes[i], 1);
    }
    if (status == VEK_SUCCESS) *value = ImageWord(bytes, 0);
    return status;
}

VEK_STATUS _VekBrenqBaseDriverReadFlash32(VEK_ADAPTER_HANDLE handle, uint32_t offset,
                                          uint32_t* value) {
    return ReadValue(handle, offset, value);
}

VEK_STATUS _VekBrenqBaseDriverReadFlashImage(VEK_ADAPTER_HANDLE handle, uint8_t* buffer,
                                             uint32_t* length,
                                             VEK_FLASH_PROGRESS_CALLBACK progress) {
    if (buffer == nullptr || length == nullptr) return VEK_INVALID_PARAMETER;
    uint32_t size = 0;
    VEK_STATUS status = VekGetFlashSize(handle, &size);
    if (status != VEK_SUCCESS) {
        return VekTraceFailure(status, VEK_TRACE_FLASH, "Error: Can not retrieve flash size.\n");
    }
    const bool fits = *length >= size;
    *length = size;
    if (!fits)
        return VekTraceFailure(VEK_NOT_ENOUGH_SPACE, VEK_TRACE_FLASH,
                               "Error: Buffer is too small.\n");

    const uint32_t pages = size / BRENQ_FLASH_PAGE_SIZE;
    for (uint32_t page = 0; page < pages; ++page) {
        const uint32_t offset = page * BRENQ_FLASH_PAGE_SIZE;
        status = Read(handle, kWholeFlash, offset, buffer + offset, BRENQ_FLASH_PAGE_SIZE);
        if (status != VEK_SUCCESS) {
            return VekTraceFailure(status, VEK_TRACE_FLASH,
                                   "Error: Can not read Flash page %d (offset: %d).\n", page,
                                   offset);
        }
        ReportProgress(progress, page, pages);
    }
    return VEK_SUCCESS;
}

VEK_STATUS _VekBrenqBaseDriverReadFlashModule(VEK_ADAPTER_HANDLE handle, uint32_t module,
                                              uint32_t offset, uint8_t* buffer, uint32_t length) {
    uint8_t pointer_word = 0;
    uint32_t size = 0;
    VEK_STATUS status = GetPointerWord(handle, module, &pointer_word);
    if (status == VEK_SUCCESS) status = GetModuleSize(handle, module, &size);
    if (status == VEK_SUCCESS) status = _VekBrenqBeginModuleRead(size, offset, buffer, length);
    if (status != VEK_SUCCESS) return status;

    uint32_t bank = 0;
    if (module == VEK_FLASH_MODULE_SHADOW_RAM) status = FindActiveBank(handle, &bank);
    if (status != VEK_SUCCESS) return status;
    return ReadPages(handle, module, pointer_word, bank + offset, buffer, length);
}

VEK_STATUS _VekBrenqBaseDriverUpdateFlashModule(VEK_ADAPTER_HANDLE handle, uint32_t module,
                                                uint32_t offset, uint8_t* data, uint32_t length) {
    VEK_STATUS status = _VekBrenqBaseDriverWaitUntilReady(handle);
    if (status != VEK_SUCCESS) {
        return VekTraceFailure(status, VEK_TRACE_FLASH,
                               "Waiting for driver readiness failed, probably driver is not "
                               "supporting extended communication.\n");
    }
    // Before the erase, which on a flat NVM takes the module itself.
    status = CheckWholeModule(handle, module, offset, data, length);
    if (status != VEK_SUCCESS) return status;
    VekDebugPrint(VEK_TRACE_FLASH, "Erasing FPA for module 0x%X.\n", module);
    status = _VekBrenqBaseDriverEraseFlashModule(handle, module);
    if (status != VEK_SUCCESS) return status;
    VekDebugPrint(VEK_TRACE_FLASH, "Writing module 0x%X.\n", module);
    return _VekBrenqBaseDriverWriteFlashModule(handle, module, offset, data, length);
}

VEK_STATUS _VekBrenqBaseDriverEraseFlashModule(VEK_ADAPTER_HANDLE handle, uint32_t module) {
    uint32_t size = 0;
    uint8_t fpa_pointer = 0;
    VEK_STATUS status = CheckSupport(handle, module);
    if (status == VEK_SUCCESS) status = GetModuleSize(handle, module, &size);
    if (status == VEK_SUCCESS) status = GetFpaPointerWord(handle, module, &fpa_pointer);
    if (status != VEK_SUCCESS) return status;
    status = _VekBrenqBaseDriverRetry([&] {
        return VekBaseDriverEraseNvmModule(handle, fpa_pointer, size / BRENQ_FLASH_PAGE_SIZE);
    });
    if (status != VEK_SUCCESS)
        return VekTraceFailure(status, VEK_TRACE_FLASH, "Error: Can not erase FPA.\n");
    return VekTraceFailure(_VekBrenqBaseDriverWaitUntilComplete(handle), VEK_TRACE_FLASH,
                           "Error: Timeout waiting for erase completion.\n");
}

VEK_STATUS _VekBrenqBaseDriverWriteFlashModule(VEK_ADAPTER_HANDLE handle, uint32_t module,
                                               uint32_t offset, const uint8_t* data,
                                               uint32_t length) {
    VEK_STATUS status = CheckWholeModule(handle, module, offset, data, length);
    if (status != VEK_SUCCESS) return status;
    uint8_t pointer_word = 0;
    status = GetPointerWord(handle, module, &pointer_word);
    if (status != VEK_SUCCESS) {
        return VekTraceFailure(status, VEK_TRACE_FLASH, "Error: Can not get module pointer.\n");
    }
    status = WritePages(handle, module, pointer_word, data, length);
    return status != VEK_SUCCESS ? status : WaitUntilWritten(handle, module);
}

VEK_STATUS _VekBrenqBaseDriverFinishNvmUpdate(VEK_ADAPTER_HANDLE handle, uint8_t module) {
    uint8_t pointer_word = 0;
    const VEK_STATUS status = GetPointerWord(handle, module, &pointer_word);
    if (status != VEK_SUCCESS) return status;
    const uint8_t filler = ERASED_FLASH_BYTE;  // clears no bit, should it be programmed
    return Send(handle, BRENQ_BASE_DRIVER_LAST_WRITE, pointer_word, 0, &filler, sizeof filler);
}

VEK_STATUS _VekBrenqBaseDriverAcquireFlashOwnership(VEK_ADAPTER_HANDLE handle, uint8_t write) {
    return VEK_SUCCESS;
}

VEK_STATUS _VekBrenqBaseDriverReleaseFlashOwnership(VEK_ADAPTER_HANDLE handle) {
    return VEK_SUCCESS;
}

VEK_STATUS _VekBrenqBaseDriverReadStatus(VEK_ADAPTER_HANDLE handle) {
    uint8_t answer = 0;
    const VEK_STATUS status = _VekBrenqBaseDriverRetry([&] {
        return VekBaseDriverGetStatus(handle, kStatusCommand, kStatusModule, 0, &answer,
                                      sizeof answer);
    });
    if (status != VEK_SUCCESS) {
        return VekTraceFailure(VEK_IO_FAILURE, VEK_TRACE_FLASH,
                               "Reading driver status failed with error 0x%X.\n", status);
    }
    if (answer < std::size(kStatusByAnswer)) return kStatusByAnswer[answer];
    return VekTraceFailure(VEK_FLASH_READ_FAILED, VEK_TRACE_FLASH,
                           "Unexpected status returned from driver.\n");
}

VEK_STATUS _VekBrenqBaseDriverWaitForStatus(VEK_ADAPTER_HANDLE handle, uint32_t limit_ms,
                                            uint32_t step_us) {
    const uint64_t limit_us = uint64_t{limit_ms} * 1000;
    if (step_us == 0 || step_us > limit_us) return VEK_SUCCESS;
    const uint64_t reads = (limit_us + step_us - 1) / step_us;
    VEK_STATUS status = VEK_SUCCESS;
    const bool over = VekPoll(POLL_ORDER::READ_THEN_PAUSE, reads, step_us, [&] {
        status = _VekBrenqBaseDriverReadStatus(handle);
        VekDebugPrint(VEK_TRACE_FLASH, "Returned status from driver 0x%X.\n", status);
        if (status == VEK_FLASH_READ_ACTIVE || status == VEK_FLASH_WRITE_ACTIVE)
            status = VEK_SUCCESS;
        return status != VEK_FLASH_READ_FAILED && status != VEK_FLASH_BUSY;
    });
    return over ? status : VEK_TIMEOUT;
}

VEK_STATUS _VekBrenqBaseDriverWaitUntilReady(VEK_ADAPTER_HANDLE handle) {
    return _VekBrenqBaseDriverWaitForStatus(handle, kReadyLimitMs, kReadyStepUs);
}

VEK_STATUS _VekBrenqBaseDriverWaitUntilComplete(VEK_ADAPTER_HANDLE handle) {
    return _VekBrenqBaseDriverWaitForStatus(handle, kCompleteLimitMs, kCompleteStepUs);
}
