#include "module5/flash/brenq_module_transfer.h"

#include <cstring>

#include "module5/brenq_adapter.h"
#include "module5/brenq_life_cycle.h"
#include "module5/firmware/brenq_admin_operations.h"
#include "module5/flash/brenq_flash.h"
#include "module5/flash/brenq_flash_modules.h"
#include "module5/hardware/brenq_nvm.h"
#include "module5/hardware/brenq_osdep.h"
#include "module5/hardware/brenq_registers.h"
#include "storage/image_helpers.h"
#include "storage/keeping.h"
#include "traffic/transmit_buffers.h"
#include "vek/os.h"
#include "vek/registers.h"

namespace {

constexpr VEK_DEBUG_MASK kFailureTrace = VEK_TRACE_FLASH | VEK_TRACE_ERROR;

constexpr uint32_t kProgressStep = 10'000;
constexpr uint16_t kEraseEverything = 0xFFFF;

constexpr uint32_t kEventLimitMs = 80'000;
constexpr uint32_t kEventPauseMs = 100;

// ---- Reading

VEK_STATUS ReadPiece(VEK_ADAPTER_HANDLE handle, uint8_t pointer_word, uint32_t offset,
                     uint8_t* buffer, uint16_t length, bool last) {
    const VEK_STATUS status = _VekBrenqWithReadOwnership(handle, [&] {
        const brenq_status result =
            brenq_aq_read_nvm(_VekBrenqHw(handle), pointer_word, offset, length, buffer, last);
        return result == BRENQ_SUCCESS ? VEK_SUCCESS : VEK_FLASH_READ_FAILED;
    });
    if (status == VEK_SUCCESS) return status;
    std::memset(buffer, ERASED_FLASH_BYTE, length);
    return status == VEK_FLASH_READ_FAILED ? status : VEK_RESOURCE_UNAVAILABLE;
}

VEK_STATUS ReadModule(VEK_ADAPTER_HANDLE handle, uint32_t module, uint32_t offset, uint8_t* buffer,
                      uint32_t length) {
    uint32_t size = 0;
    VEK_STATUS status = _VekBrenqGetFlashModuleSize(handle, module, &size);
    if (status == VEK_SUCCESS) status = _VekBrenqBeginModuleRead(size, offset, buffer, length);
    if (status != VEK_SUCCESS) return status;

    uint8_t pointer_word = BRENQ_NVM_MODULE_SHADOW_RAM;
    uint32_t bank = 0;
    status = module == VEK_FLASH_MODULE_SHADOW_RAM
                 ? _VekBrenqGetFlashModuleOffset(handle, module, &bank)
                 : _VekBrenqGetFlashModulePointer(handle, module, &pointer_word);
    for (uint32_t done = 0; status == VEK_SUCCESS && done < length;) {
        const uint32_t place = bank + offset + done;
        const uint32_t piece = _VekBrenqLengthInFlashPage(place, length - done);
        status = ReadPiece(handle, pointer_word, place, buffer + done, static_cast<uint16_t>(piece),
                           done + piece == length);
        done += piece;
    }
    return status;
}

// ---- Erasing and writing

// Other events are dropped.
VEK_STATUS WaitForEvent(VEK_ADAPTER_HANDLE handle, uint16_t opcode) {
    bool done = false;
    const bool arrived = VekPoll(
        POLL_ORDER::READ_THEN_PAUSE, kEventLimitMs / kEventPauseMs, kEventPauseMs * 1000, [&] {
            brenq_arq_event event{};
            const brenq_status result =
                brenq_arq_receive_element(_VekBrenqHw(handle), &event, nullptr);
            done = result == BRENQ_SUCCESS && brenq_aq_result(event.desc) == 0;
            return event.desc.opcode == opcode;
        });
    return arrived && done ? VEK_SUCCESS : VEK_FLASH_WRITE_FAILED;
}

// "Invalid parameter" for a module without an FPA area, and for the shadow RAM.
VEK_STATUS GetFpaPointer(VEK_ADAPTER_HANDLE handle, uint32_t module, uint8_t* pointer_word) {
    uint32_t fpa = BRENQ_MODULE_NONE;
    const VEK_STATUS status = _VekBrenqGetFpaModule(handle, module, &fpa);
    return status != VEK_SUCCESS ? status
                                 : _VekBrenqGetFlashModulePointer(handle, fpa, pointer_word);
}

template <typename Work>
VEK_STATUS WithWriteOwnership(VEK_ADAPTER_HANDLE handle, Work work) {
    return WithFlashOwnership(handle, VEK_FLASH_OWNERSHIP_WRITE, FLASH_OWNERSHIP::REQUIRED, work);
}

VEK_STATUS EraseFpa(VEK_ADAPTER_HANDLE handle, uint32_t module) {
    uint8_t fpa_pointer = 0;
    const VEK_STATUS status = GetFpaPointer(handle, module, &fpa_pointer);
    if (status != VEK_SUCCESS) return status;
    return WithWriteOwnership(handle, [&] {
        const brenq_status result =
            brenq_aq_erase_nvm(_VekBrenqHw(handle), fpa_pointer, 0, kEraseEverything, true);
        if (result != BRENQ_SUCCESS) return VEK_FLASH_WRITE_FAILED;
        return WaitForEvent(handle, BRENQ_AQ_ERASE_NVM);
    });
}

// A command names the module; its event names the FPA area that the data went to.
struct POINTER_WORDS {
    uint8_t Module;
    uint8_t Fpa;
};

bool KeepsLock(VEK_ADAPTER_HANDLE handle, uint8_t fpa_pointer, const uint8_t* data,
               uint32_t offset) {
    bool waited = false;
    if (brenq_keep_nvm(_VekBrenqHw(handle), &waited) != BRENQ_SUCCESS) return false;
    return !waited ||
           HoldsWrittenSectors(data, offset, [&](uint32_t start, uint32_t length, uint8_t* found) {
               return ReadPiece(handle, fpa_pointer, start, found, length, true) == VEK_SUCCESS;
           });
}

VEK_STATUS WritePieces(VEK_ADAPTER_HANDLE handle, POINTER_WORDS pointers, const uint8_t* data,
                       uint32_t length) {
    brenq_hw* hw = _VekBrenqHw(handle);
    for (uint32_t offset = 0; offset < length; offset += BRENQ_FLASH_PAGE_SIZE) {
        const auto piece =
            static_cast<uint16_t>(_VekBrenqLengthInFlashPage(offset, length - offset));
        if (!KeepsLock(handle, pointers.Fpa, data, offset) ||
            brenq_aq_update_nvm(hw, pointers.Module, offset, piece, data + offset,
                                offset + piece == length) != BRENQ_SUCCESS) {
            return VEK_FLASH_WRITE_FAILED;
        }
        const VEK_STATUS status =
            _VekBrenqWaitForNvmUpdateCompletion(handle, pointers.Fpa, offset, piece);
        if (status != VEK_SUCCESS) return status;
    }
    return VEK_SUCCESS;
}

// The stop drops every reference to the tools queue, but their holders go on counting on them.
VEK_STATUS RestartAdminQ(VEK_ADAPTER_HANDLE handle) {
    VEK_BRENQ_ADAPTER_INTERFACE* brenq = _VekBrenqInterface(handle);
    const int32_t references = brenq->ToolsAdminQReferences;
    VEK_STATUS status = VekStopAdminQ(handle);
    if (status != VEK_SUCCESS || !brenq->AdminQRunning) return status;
    status = VekInitializeAdminQ(handle, brenq->Hw.aq.send_entries);
    for (int32_t taken = 0; status == VEK_SUCCESS && taken < references; ++taken) {
        status = _VekBrenqAcquireToolsAdminQ(handle);
    }
    return status;
}

VEK_STATUS FollowFirmwareReset(VEK_ADAPTER_HANDLE handle) {
    VEK_BRENQ_ADAPTER_INTERFACE* brenq = _VekBrenqInterface(handle);
    VEK_STATUS status = _VekBrenqWaitForEmpReset(handle);
    if (status == VEK_SUCCESS && !VekIsDriverlessMode()) status = RestartAdminQ(handle);
    if (status != VEK_SUCCESS) return status;
    // The reset took the queues, and the start leaves an adapter alone that counts as running.
    (void)VekStopAdapter(handle);
    brenq->CurrentTxQueue = 0;
    brenq->CurrentRxQueue = 0;
    (void)_VekResetTransmitBuffers(handle);
    return VekStartAdapter(handle);
}

VEK_STATUS WriteModule(VEK_ADAPTER_HANDLE handle, uint32_t module, const uint8_t* data,
                       uint32_t length) {
    POINTER_WORDS pointers = {};
    uint32_t size = 0;
    VEK_STATUS status = _VekBrenqGetFlashModulePointer(handle, module, &pointers.Module);
    if (status == VEK_SUCCESS) status = GetFpaPointer(handle, module, &pointers.Fpa);
    if (status == VEK_SUCCESS) status = _VekBrenqGetFlashModuleSize(handle, module, &size);
    if (status != VEK_SUCCESS) return status;
    if (data == nullptr || length == 0 || length > size) return VEK_INVALID_PARAMETER;

    status = WithWriteOwnership(handle, [&] {
        const VEK_STATUS written = WritePieces(handle, pointers, data, length);
        if (module == VEK_FLASH_MODULE_FIRMWARE) {
            VekDebugPrint(VEK_TRACE_FLASH | VEK_TRACE_START,
                          "EMP Image Update: EMPR reset start\n");
        }
        return written;
    });
    if (status != VEK_SUCCESS) return status;
    if (module != BRENQ_MODULE_FLAT_BODY && module != VEK_FLASH_MODULE_FIRMWARE) return status;
    // The caller's ownership, too: it ends with the old firmware, which may finish the flat body
    // only when nobody holds the NVM.
    if (OwnsFlash(handle)) (void)VekReleaseFlashOwnership(handle);
    return module == VEK_FLASH_MODULE_FIRMWARE ? FollowFirmwareReset(handle)
                                               : WaitForEvent(handle, BRENQ_AQ_UPDATE_NVM);
}

// ---- Updating

VEK_STATUS Replace(VEK_ADAPTER_HANDLE handle, uint32_t module, const uint8_t* data,
                   uint32_t length) {
    const VEK_STATUS status = _VekBrenqEraseFlashModule(handle, module);
    return status != VEK_SUCCESS ? status : _VekBrenqWriteFlashModule(handle, module, data, length);
}

VEK_STATUS UpdateModule(VEK_ADAPTER_HANDLE handle, uint32_t module, uint32_t offset,
                        const uint8_t* data, uint32_t length, const char* caller) {
    uint32_t size = 0;
    const VEK_STATUS status = _VekBrenqGetFlashModuleSize(handle, module, &size);
    if (status != VEK_SUCCESS) return status;
    if (offset >= size || !RangeFits(offset, length, size)) {
        return VekTraceFailure(
            VEK_FLASH_IMAGE_BAD, VEK_TRACE_FLASH,
            "%s: Error - Requested Offset+BufferSize overlaps module size 0x%X\n", caller, size);
    }
    // Before the erase, which on a flat NVM takes the module itself.
    if (data == nullptr || length == 0) return VEK_INVALID_PARAMETER;
    // Under one ownership, for the modules of all ports are written to the same area.
    return WithWriteOwnership(handle, [&] {
        if (offset == 0) return Replace(handle, module, data, length);
        return WithScratch<uint8_t>(size, [&](uint8_t* merged) {
            const VEK_STATUS read = _VekBrenqReadFlashModule(handle, module, 0, merged, size);
            if (read != VEK_SUCCESS) return read;
            std::memcpy(merged + offset, data, length);
            return Replace(handle, module, merged, size);
        });
    });
}

// Runs `work` with the tools queue held, if the device has the module.
template <typename Work>
VEK_STATUS WithModule(VEK_ADAPTER_HANDLE handle, uint32_t module, Work work) {
    const VEK_STATUS status = _VekBrenqRequireFlashModule(handle, module);
    return status != VEK_SUCCESS ? status : _VekBrenqWithToolsAdminQ(handle, work);
}

}  // namespace

uint32_t _VekBrenqLengthInFlashPage(uint32_t offset, uint32_t length) {
    return LengthBelow(offset % BRENQ_FLASH_PAGE_SIZE, length, BRENQ_FLASH_PAGE_SIZE);
}

VEK_STATUS _VekBrenqBeginModuleRead(uint32_t size, uint32_t offset, uint8_t* buffer,
                                    uint32_t length) {
    if (offset >= size || buffer == nullptr) return VEK_INVALID_PARAMETER;
    if (!RangeFits(offset, length, size)) {
        return VekTraceFailure(VEK_INVALID_PARAMETER, VEK_TRACE_FLASH,
                               "Error: Requested Offset+BufferSize overlaps module size.\n");
    }
    std::memset(buffer, ERASED_FLASH_BYTE, length);
    return VEK_SUCCESS;
}

VEK_STATUS _VekBrenqReadFlashModule(VEK_ADAPTER_HANDLE handle, uint32_t module, uint32_t offset,
                                    uint8_t* buffer, uint32_t length) {
    const VEK_STATUS status = WithModule(
        handle, module, [&] { return ReadModule(handle, module, offset, buffer, length); });
    return VekTraceFailure(status, VEK_TRACE_FLASH, "Error: %s returned %x\n", __func__, status);
}

VEK_STATUS _VekBrenqReadFlashImage(VEK_ADAPTER_HANDLE handle, uint8_t* buffer, uint32_t* length,
                                   VEK_FLASH_PROGRESS_CALLBACK progress) {
    if (length == nullptr) return VEK_INVALID_PARAMETER;
    uint32_t size = 0;
    VEK_STATUS status = VekGetFlashSize(handle, &size);
    if (status != VEK_SUCCESS) return status;
    if (buffer == nullptr || *length < size) {
        *length = size;
        return VEK_NOT_ENOUGH_SPACE;
    }
    if (handle->Flash.FlashWindow == nullptr) {
        return VekTraceFailure(VEK_FLASH_READ_FAILED, VEK_TRACE_FLASH,
                               "FLASH mem-mapped read failed - it seems the FLASH in not MM.\n");
    }
    if (_VekBrenqWaitForFlashIdle(handle, 0, 0)) {
        return VekTraceFailure(VEK_FLASH_READ_FAILED, VEK_TRACE_FLASH,
                               "FLASH mem-mapped read failed - it seems the FLASH is busy.\n");
    }
    for (uint32_t offset = 0; offset < size; offset += sizeof(uint32_t)) {
        if (offset % kProgressStep == 0) ReportProgress(progress, offset, size);
        uint32_t value = 0;
        status = VekReadFlash32(handle, offset, &value);
        if (status != VEK_SUCCESS) {
            return VekTraceFailure(status, VEK_TRACE_FLASH, "ERROR 0x%X: Read flash failed.\n",
                                   status);
        }
        std::memcpy(buffer + offset, &value, sizeof value);
    }
    return VEK_SUCCESS;
}

VEK_STATUS _VekBrenqEraseFlashModule(VEK_ADAPTER_HANDLE handle, uint32_t module) {
    const VEK_STATUS status = WithModule(handle, module, [&] { return EraseFpa(handle, module); });
    return VekTraceFailure(status, VEK_TRACE_FLASH, "Error: %s returned %x\n", __func__, status);
}

VEK_STATUS _VekBrenqWriteFlashModule(VEK_ADAPTER_HANDLE handle, uint32_t module,
                                     const uint8_t* data, uint32_t length) {
    const VEK_STATUS status =
        WithModule(handle, module, [&] { return WriteModule(handle, module, data, length); });
    if (status != VEK_SUCCESS) {
        VekDebugPrint(kFailureTrace, "Function %s returned error 0x%X - %s\n", __func__, status,
                      VekDescribeStatus(status));
    }
    return status;
}

VEK_STATUS _VekBrenqUpdateFlashModule(VEK_ADAPTER_HANDLE handle, uint32_t module, uint32_t offset,
                                      uint8_t* data, uint32_t length) {
    VekTraceEntry();
    const char* const name = __func__;
    const auto update = [&] { return UpdateModule(handle, module, offset, data, length, name); };
    const VEK_STATUS status = module == VEK_FLASH_MODULE_SHADOW_RAM
                                  ? VEK_INVALID_PARAMETER
                                  : WithModule(handle, module, update);
    if (status == VEK_SUCCESS) return status;
    VekDebugPrint(kFailureTrace, "%s: Error 0x%X - %s. NVM Module (%d) update failed.\n", name,
                  status, VekDescribeStatus(status), module);
    return _VekBrenqModuleUpdateFailed(module);
}
