#include "module5/flash/brenq_flash.h"

#include <algorithm>
#include <bit>

#include "adapter.h"
#include "module5/brenq_adapter.h"
#include "module5/firmware/brenq_admin_operations.h"
#include "module5/flash/brenq_integrated_flash.h"
#include "module5/hardware/brenq_nvm.h"
#include "module5/hardware/brenq_osdep.h"
#include "module5/hardware/brenq_registers.h"
#include "registers/confirmed_read.h"
#include "storage/flash_generic.h"
#include "storage/nvm_lock.h"
#include "vek/os.h"
#include "vek/registers.h"

namespace {

constexpr VEK_DEBUG_MASK kSetUpTrace = VEK_TRACE_FLASH | VEK_TRACE_INIT;
constexpr char kMapAndId[] = "_VekBrenqMapAndIdFlash";

constexpr uint32_t kMegabyte = 1 << 20;
constexpr uint32_t kSmallestWindow = 64 << 10;
constexpr uint32_t kNearWindowOffset = 4 * kMegabyte;
constexpr uint32_t kFarWindowOffset = 8 * kMegabyte;
constexpr uint32_t kFarLayout = 2;

constexpr uint32_t kDefaultIdleLimitMs = 500;
constexpr uint32_t kDefaultIdleStepMs = 10;

constexpr uint32_t kProgrammerReadyPolls = 100;
constexpr uint32_t kProgrammerReadyPauseUs = 5;
constexpr uint32_t kProgrammerDonePolls = 200;
constexpr uint32_t kProgrammerDonePauseUs = 20;

constexpr REGISTER_STEP kWaitForGrant =
    WaitFor(BRENQ_FLASH_CONTROL, BRENQ_FLASH_CONTROL_GRANT, 1, 90, 10);
constexpr REGISTER_STEP kWaitForErase =
    WaitFor(BRENQ_FLASH_CONTROL, BRENQ_FLASH_CONTROL_FL_BUSY, 0, 400'000'000, 10'000);

uint32_t ReadRegister(VEK_ADAPTER_HANDLE handle, uint32_t offset) {
    return brenq_read_register(_VekBrenqHw(handle), offset);
}

constexpr uint32_t MaskOf(BIT_FIELD field) { return PutBits(0u, field, MaxBits(field)); }

// The ones of a failed read, written back, would start an erase of the whole part.
VEK_STATUS SetControlBit(VEK_ADAPTER_HANDLE handle, BIT_FIELD bit, uint32_t level) {
    const uint32_t control = ReadRegister(handle, BRENQ_FLASH_CONTROL);
    if (control == BRENQ_REGISTER_UNREADABLE) return VEK_REGISTERS_UNREACHABLE;
    return VekWriteMacRegister32(handle, BRENQ_FLASH_CONTROL, PutBits(control, bit, level));
}

bool IsMapped(const VEK_FLASH_INFO& flash) {
    return flash.FlashBarAddress != 0 && flash.FlashWindow != nullptr;
}

// ---- Finding, identifying and mapping

// 0 when there is no window, or no address of the registers behind which it lies.
uint64_t WindowAddress(VEK_ADAPTER_HANDLE handle, uint32_t window) {
    const uint64_t registers = handle->Registers.PhysicalAddress;
    if (registers == 0 || window == BRENQ_REGISTER_UNREADABLE ||
        GetBits(window, BRENQ_FLASH_WINDOW_VISIBLE) == 0) {
        return 0;
    }
    const bool lies_far =
        GetBits(window, BRENQ_FLASH_WINDOW_SIZE) == MaxBits(BRENQ_FLASH_WINDOW_SIZE) ||
        GetBits(window, BRENQ_FLASH_WINDOW_LAYOUT) == kFarLayout;
    return registers + (lies_far ? kFarWindowOffset : kNearWindowOffset);
}

VEK_STATUS _VekBrenqSerialFlashAcquire(VEK_ADAPTER_HANDLE handle) {
    const VEK_STATUS status = _VekBrenqRequestFlashAccess(handle);
    if (status != VEK_SUCCESS) return status;
    _VekSerialFlashSetChipSelect(handle, 1);
    _VekSerialFlashSetDataOut(handle, 0);
    _VekSerialFlashLowerClock(handle);
    return VEK_SUCCESS;
}

void _VekBrenqSerialFlashRelease(VEK_ADAPTER_HANDLE handle) {
    (void)_VekBrenqReleaseFlashAccess(handle);
}

void IdentifyBehindSpiController(VEK_ADAPTER_HANDLE handle) {
    VEK_FLASH_INFO& flash = handle->Flash;
    if (_VekBrenqHw(handle)->nvm.blank) {
        (void)_VekWqkDiscoverFlashSize(handle, &flash.FlashDeviceSize);
    }
    flash.FlashId = VEK_FLASH_ID_PROTECTED_40G;
    flash.FlashIdRegister = VEK_FLASH_ID_PROTECTED_40G;
    VekDebugPrint(kSetUpTrace, "%s: Flash ID: 0x%04X Size: 0x%08X; read using SPI controller.\n",
                  kMapAndId, flash.FlashId, flash.FlashDeviceSize);
}

void IdentifyOverPins(VEK_ADAPTER_HANDLE handle) {
    (void)_VekSerialFlashDetect(handle);
    VekDebugPrint(kSetUpTrace,
                  "%s: Flash ID: 0x%04X Size: 0x%08X; read using the serial interface.\n",
                  kMapAndId, handle->Flash.FlashId, handle->Flash.FlashDeviceSize);
}

void IdentifyByRegister(VEK_ADAPTER_HANDLE handle) {
    VEK_FLASH_INFO& flash = handle->Flash;
    const uint32_t swapped = GetBits(ReadRegister(handle, BRENQ_FLASHID), BRENQ_FLASHID_SWAPPED_ID);
    flash.FlashIdRegister = static_cast<uint16_t>(swapped << 8 | swapped >> 8);
    const VEK_FLASH_PART_INFO* part = nullptr;
    if (_VekFindFlashPart(&flash.FlashIdRegister, &part)) {
        (void)_VekApplyFlashPartInfo(handle, part, part->Size);
    }
    flash.FlashId = VEK_FLASH_ID_PROTECTED_40G;
    VekDebugPrint(kSetUpTrace,
                  "%s: Flash ID: 0x%04X (0x%04X) Size: 0x%08X; read using FLASHID register.\n",
                  kMapAndId, flash.FlashId, flash.FlashIdRegister, flash.FlashDeviceSize);
}

void Identify(VEK_ADAPTER_HANDLE handle) {
    if (handle->MacType == VEK_MAC_BRENQ_INTEGRATED) {
        IdentifyBehindSpiController(handle);
    } else if (_VekBrenqHw(handle)->nvm.blank) {
        IdentifyOverPins(handle);
    } else {
        IdentifyByRegister(handle);
    }
    handle->Flash.FlashSize = handle->Flash.FlashDeviceSize;
}

// The window moves when its size changes.
void ShrinkWindowToPart(VEK_ADAPTER_HANDLE handle, uint32_t window, uint32_t window_size) {
    const uint32_t part_size = handle->Flash.FlashDeviceSize;
    if (part_size != 2 * kMegabyte && part_size != 4 * kMegabyte && part_size != 8 * kMegabyte) {
        VekDebugPrint(kSetUpTrace | VEK_TRACE_ERROR, "%s: Incorrect flash size.\n", kMapAndId);
        return;
    }
    const int exponent = std::countr_zero(part_size / kSmallestWindow);
    (void)VekWriteMacRegister32(handle, BRENQ_FLASH_WINDOW,
                                PutBits(window, BRENQ_FLASH_WINDOW_SIZE, exponent));
    VekDebugPrint(kSetUpTrace,
                  "%s: Physical Flash size (0x%08X) is smaller than BAR Flash size (0x%08X). Align "
                  "BAR flash size to physical flash size to avoid MMIO flash access issues.\n",
                  kMapAndId, part_size, window_size);
    _VekBrenqStoreFlashAddress(handle);
}

void FitPartAndWindow(VEK_ADAPTER_HANDLE handle) {
    VEK_FLASH_INFO& flash = handle->Flash;
    const uint32_t window = ReadRegister(handle, BRENQ_FLASH_WINDOW);
    if (window == BRENQ_REGISTER_UNREADABLE) {
        flash.FlashBarAddress = 0;
        return;
    }
    const uint32_t window_size = kSmallestWindow << GetBits(window, BRENQ_FLASH_WINDOW_SIZE);
    if (flash.FlashDeviceSize == 0 || flash.FlashDeviceSize > window_size) {
        if (flash.FlashDeviceSize == 0) flash.FlashDeviceSize = window_size;
        flash.FlashSize = window_size;
        VekDebugPrint(kSetUpTrace,
                      "%s: Physical Flash size is larger than NVM setting or we could not read the "
                      "real Flash size - setting flash size to 0x%08X (Flash BAR size).\n",
                      kMapAndId, window_size);
    }
    if (handle->MacType == VEK_MAC_BRENQ_DISCRETE && flash.FlashDeviceSize < window_size) {
        ShrinkWindowToPart(handle, window, window_size);
    }
}

// ---- Reading and writing

template <typename T>
using READER = VEK_STATUS (*)(VEK_ADAPTER_HANDLE handle, uint32_t offset, T* value);

bool StaysBusy(VEK_ADAPTER_HANDLE handle) { return _VekBrenqWaitForFlashIdle(handle, 0, 0); }

VEK_STATUS ReadByCommand(VEK_ADAPTER_HANDLE handle, uint32_t offset, void* value, uint16_t size) {
    return _VekBrenqWithReadOwnership(handle, [&] {
        return _VekBrenqRunFirmwareCommand(handle, VEK_FLASH_READ_FAILED, [&] {
            return brenq_aq_read_nvm(_VekBrenqHw(handle), BRENQ_NVM_MODULE_SHADOW_RAM, offset, size,
                                     value, true);
        });
    });
}

template <typename T>
VEK_STATUS ReadValue(VEK_ADAPTER_HANDLE handle, uint32_t offset, T* value, READER<T> through_window,
                     READER<T> over_pins) {
    if (handle->Flash.FlashWindow != nullptr) {
        // In a blank NVM the value may decide what is written, and where.
        if (!StaysBusy(handle)) {
            return _VekReadConfirmed(value, VEK_FLASH_READ_FAILED, [&](T* reading) {
                return through_window(handle, offset, reading);
            });
        }
        return VekTraceFailure(VEK_FLASH_READ_FAILED, VEK_TRACE_FLASH,
                               "FLASH mem-mapped read failed - it seems the FLASH is busy.\n");
    }
    if (!_VekBrenqHw(handle)->nvm.blank) return ReadByCommand(handle, offset, value, sizeof(T));
    if (_VekBrenqRequestFlashAccess(handle) == VEK_SUCCESS) return over_pins(handle, offset, value);
    return VekTraceFailure(VEK_FLASH_READ_FAILED, VEK_TRACE_FLASH,
                           "FLASH bit banging read failed - FLASH access was not granted.\n");
}

VEK_STATUS WriteByteThroughWindow(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t value) {
    if (StaysBusy(handle)) {
        return VekTraceFailure(VEK_FLASH_WRITE_FAILED, VEK_TRACE_FLASH,
                               "FLASH mem-mapped write failed - it seems the FLASH is busy.\n");
    }
    const VEK_STATUS status = _VekMemWriteFlash8(handle, offset, value);
    if (status != VEK_SUCCESS) {
        VekDebugPrint(VEK_TRACE_FLASH, "8 bit FLASH mem-mapped write error on address 0x%x.",
                      offset);
    }
    return status;
}

VEK_STATUS WriteValue(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t value, uint32_t size) {
    if (!_VekBrenqBypassesFirmware(handle)) return VEK_NOT_IMPLEMENTED;
    if (!RangeFits(offset, size, _VekBrenqProgrammableFlashSize(handle)))
        return VEK_INVALID_PARAMETER;

    const bool through_window =
        handle->Flash.FlashWindow != nullptr && _VekBrenqHw(handle)->nvm.blank;
    for (uint32_t i = 0; i < size; ++i) {
        const uint32_t significance = through_window ? i : size - 1 - i;
        const auto byte = static_cast<uint8_t>(value >> 8 * significance);
        const VEK_STATUS status = through_window
                                      ? WriteByteThroughWindow(handle, offset + i, byte)
                                      : _VekBrenqEmpWriteFlash8(handle, offset + i, byte);
        if (status != VEK_SUCCESS) return status;
    }
    return VEK_SUCCESS;
}

bool WaitForByteProgrammer(VEK_ADAPTER_HANDLE handle) {
    return VekPoll(POLL_ORDER::READ_THEN_PAUSE, kProgrammerReadyPolls, kProgrammerReadyPauseUs,
                   [&] {
                       const uint32_t state = ReadRegister(handle, BRENQ_BYTE_PROGRAMMER);
                       return GetBits(state, BRENQ_BYTE_PROGRAMMER_BUSY) == 0 &&
                              GetBits(state, BRENQ_BYTE_PROGRAMMER_FLASH_BUSY) == 0 &&
                              GetBits(state, BRENQ_BYTE_PROGRAMMER_DONE) != 0;
                   });
}

bool IsBusy(VEK_ADAPTER_HANDLE handle) {
    constexpr uint32_t kBusy = MaskOf(BRENQ_FLASH_CONTROL_FL_BUSY) |
                               MaskOf(BRENQ_FLASH_CONTROL_REQUEST) |
                               MaskOf(BRENQ_FLASH_CONTROL_GRANT);
    return (ReadRegister(handle, BRENQ_FLASH_CONTROL) & kBusy) == kBusy;
}

}  // namespace

void _VekBrenqStoreFlashAddress(VEK_ADAPTER_HANDLE handle) {
    VekDebugPrint(VEK_TRACE_ENTRY, "Entering: %s\n", __func__);
    const uint64_t address = WindowAddress(handle, ReadRegister(handle, BRENQ_FLASH_WINDOW));
    handle->Flash.FlashBarAddress = address;
    if (address != 0) {
        VekDebugPrint(kSetUpTrace, "Flash Physical Address: %08X'%08X\n",
                      static_cast<uint32_t>(address >> 32), static_cast<uint32_t>(address));
    } else {
        VekDebugPrint(kSetUpTrace,
                      "Flash Physical Address: 00000000'00000000 - we are in Protected Flash mode "
                      "and Flash is not exposed via BAR0/1.\n");
    }
}

void _VekBrenqInitSerialFlashInterface(VEK_ADAPTER_HANDLE handle) {
    handle->Flash.Serial = {
        .ControlRegister = BRENQ_FLASH_CONTROL,
        .ClockMask = MaskOf(BRENQ_FLASH_CONTROL_CLOCK),
        .ChipSelectMask = MaskOf(BRENQ_FLASH_CONTROL_CHIP_SELECT),
        .DataRegister = BRENQ_FLASH_CONTROL,
        .DataOutMask = MaskOf(BRENQ_FLASH_CONTROL_DATA_OUT),
        .DataInMask = MaskOf(BRENQ_FLASH_CONTROL_DATA_IN),
        .DataInShift = BRENQ_FLASH_CONTROL_DATA_IN.Low,
        .Acquire = _VekBrenqSerialFlashAcquire,
        .Release = _VekBrenqSerialFlashRelease,
    };
}

VEK_STATUS _VekBrenqMapAndIdFlash(VEK_ADAPTER_HANDLE handle) {
    VekDebugPrint(VEK_TRACE_ENTRY, "Entering: %s\n", __func__);
    VEK_FLASH_INFO& flash = handle->Flash;
    if (flash.FlashWindow != nullptr) return VEK_SUCCESS;

    Identify(handle);
    if (flash.FlashBarAddress != 0) FitPartAndWindow(handle);
    if (flash.FlashBarAddress == 0) {
        VekDebugPrint(kSetUpTrace, "%s: Flash was not mapped, as it is not exposed on BAR0/1.\n",
                      __func__);
        return VEK_NO_FLASH;
    }
    const VEK_STATUS status =
        VekMapPhysicalAddress(&flash.FlashWindow, flash.FlashBarAddress, &flash.FlashSize);
    if (status == VEK_SUCCESS) {
        VekDebugPrint(kSetUpTrace, "%s: Flash was mapped.\n", __func__);
    } else {
        VekDebugPrint(kSetUpTrace, "%s: Error: Flash mapping failed.\n", __func__);
    }
    return status;
}

void _VekBrenqUnmapFlash(VEK_ADAPTER_HANDLE handle) {
    VEK_FLASH_INFO& flash = handle->Flash;
    if (flash.FlashWindow == nullptr) return;
    (void)VekUnmapPhysicalAddress(flash.FlashWindow, flash.FlashBarAddress, flash.FlashSize);
    flash.FlashWindow = nullptr;
}

uint32_t _VekBrenqGetFlashAccessMode(VEK_ADAPTER_HANDLE handle) {
    return _VekBrenqHw(handle)->nvm.blank ? 1 : 0;
}

VEK_STATUS _VekBrenqGetFlashSize(VEK_ADAPTER_HANDLE handle, uint32_t* size) {
    if (!IsMapped(handle->Flash)) return VEK_NO_FLASH;
    *size = handle->Flash.FlashSize;
    return VEK_SUCCESS;
}

VEK_STATUS _VekBrenqGetFlashId(VEK_ADAPTER_HANDLE handle, uint16_t* id) {
    if (!IsMapped(handle->Flash)) return VEK_FLASH_NOT_MAPPED;
    *id = handle->Flash.FlashId;
    return VEK_SUCCESS;
}

VEK_STATUS _VekBrenqGetFlashInformation(VEK_ADAPTER_HANDLE handle, VEK_FLASH_INFO* information) {
    if (!IsMapped(handle->Flash)) return VEK_FLASH_NOT_MAPPED;
    *information = handle->Flash;
    return VEK_SUCCESS;
}

VEK_STATUS _VekBrenqGetFlashAddresses(VEK_ADAPTER_HANDLE handle, void** address,
                                      uint64_t* physical_address) {
    if (address == nullptr) return VEK_INVALID_PARAMETER;
    if (!IsMapped(handle->Flash)) return VEK_NO_FLASH;
    *address = handle->Flash.FlashWindow;
    if (physical_address != nullptr) *physical_address = handle->Flash.FlashBarAddress;
    return VEK_SUCCESS;
}

VEK_STATUS _VekBrenqReadFlash8(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t* value) {
    return ReadValue(handle, offset, value, _VekMemReadFlash8, _VekSerialFlashRead8);
}

VEK_STATUS _VekBrenqReadFlash16(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint16_t* value) {
    return ReadValue(handle, offset, value, _VekMemReadFlash16, _VekSerialFlashRead16);
}

VEK_STATUS _VekBrenqReadFlash32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t* value) {
    return ReadValue(handle, offset, value, _VekMemReadFlash32, _VekSerialFlashRead32);
}

VEK_STATUS _VekBrenqWriteFlash8(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t value) {
    return WriteValue(handle, offset, value, sizeof value);
}

VEK_STATUS _VekBrenqWriteFlash16(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint16_t value) {
    return WriteValue(handle, offset, value, sizeof value);
}

VEK_STATUS _VekBrenqWriteFlash32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t value) {
    return WriteValue(handle, offset, value, sizeof value);
}

uint32_t _VekBrenqProgrammableFlashSize(VEK_ADAPTER_HANDLE handle) {
    constexpr uint32_t kReach = MaxBits(BRENQ_BYTE_PROGRAMMER_OFFSET) + 1;
    return std::min(handle->Flash.FlashDeviceSize, kReach);
}

VEK_STATUS _VekBrenqProgramFlashByte(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t value) {
    if (!WaitForByteProgrammer(handle)) return VEK_RESOURCE_UNAVAILABLE;
    const uint32_t start =
        MaskOf(BRENQ_BYTE_PROGRAMMER_WRITE) | MaskOf(BRENQ_BYTE_PROGRAMMER_START);
    const REGISTER_STEP steps[] = {
        Write(BRENQ_BYTE_PROGRAMMER_DATA, value),
        Write(BRENQ_BYTE_PROGRAMMER, PutBits(start, BRENQ_BYTE_PROGRAMMER_OFFSET, offset)),
    };
    if (VekPlayRegisterSteps(handle, steps) != VEK_SUCCESS) return VEK_FLASH_WRITE_FAILED;
    // The first pause is for DONE to drop.
    const bool done =
        VekPoll(POLL_ORDER::PAUSE_THEN_READ, kProgrammerDonePolls, kProgrammerDonePauseUs, [&] {
            const uint32_t state = ReadRegister(handle, BRENQ_BYTE_PROGRAMMER);
            return state != BRENQ_REGISTER_UNREADABLE &&
                   GetBits(state, BRENQ_BYTE_PROGRAMMER_DONE) != 0;
        });
    return done ? VEK_SUCCESS : VEK_FLASH_WRITE_FAILED;
}

VEK_STATUS _VekBrenqEmpWriteFlash8(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t value) {
    const VEK_STATUS status = _VekBrenqProgramFlashByte(handle, offset, value);
    if (status != VEK_SUCCESS) {
        VekDebugPrint(VEK_TRACE_FLASH | VEK_TRACE_ERROR,
                      "%s: ERROR 0x%X - failed to write flash at offset: 0x%X\n", __func__, status,
                      offset);
    }
    return status;
}

VEK_STATUS _VekBrenqEraseFlashImage(VEK_ADAPTER_HANDLE handle) {
    if (StaysBusy(handle)) {
        return VekTraceFailure(
            VEK_FLASH_WRITE_FAILED, VEK_TRACE_FLASH,
            "Flash is busy (or you are in the normal programming mode)and is not "
            "clearing. Erase did not succeed.\n");
    }
    if (SetControlBit(handle, BRENQ_FLASH_CONTROL_ERASE_ALL, 1) != VEK_SUCCESS) {
        return VEK_FLASH_WRITE_FAILED;
    }
    if (VekPlayRegisterStep(handle, kWaitForErase) == VEK_SUCCESS) return VEK_SUCCESS;
    return VekTraceFailure(
        VEK_FLASH_WRITE_FAILED, VEK_TRACE_FLASH,
        "FL_BUSY bit indicates Flash is busy and is not clearing. Erase did not succeed.\n");
}

bool _VekBrenqWaitForFlashIdle(VEK_ADAPTER_HANDLE handle, uint32_t limit_ms, uint32_t step_ms) {
    if (handle->MacType > VEK_MAC_BRENQ_DISCRETE) {
        return _VekSpiFlashStaysBusy(handle, limit_ms, step_ms);
    }
    if (limit_ms == 0) limit_ms = kDefaultIdleLimitMs;
    if (step_ms == 0) step_ms = kDefaultIdleStepMs;
    const uint64_t pauses = (uint64_t{limit_ms} + step_ms - 1) / step_ms;
    return !VekPoll(POLL_ORDER::PAUSE_BETWEEN_READS, pauses + 1, step_ms * 1000,
                    [&] { return !IsBusy(handle); });
}

VEK_STATUS _VekBrenqRequestFlashAccess(VEK_ADAPTER_HANDLE handle) {
    const bool granted = _VekBrenqBypassesFirmware(handle) &&
                         SetControlBit(handle, BRENQ_FLASH_CONTROL_REQUEST, 1) == VEK_SUCCESS &&
                         VekPlayRegisterStep(handle, kWaitForGrant) == VEK_SUCCESS;
    return granted ? VEK_SUCCESS : VEK_RESOURCE_UNAVAILABLE;
}

VEK_STATUS _VekBrenqReleaseFlashAccess(VEK_ADAPTER_HANDLE handle) {
    const bool released = _VekBrenqBypassesFirmware(handle) &&
                          SetControlBit(handle, BRENQ_FLASH_CONTROL_REQUEST, 0) == VEK_SUCCESS;
    return released ? VEK_SUCCESS : VEK_RESOURCE_UNAVAILABLE;
}

VEK_STATUS _VekBrenqAcquireFlashOwnership(VEK_ADAPTER_HANDLE handle, uint8_t write) {
    VEK_BRENQ_ADAPTER_INTERFACE* brenq = _VekBrenqInterface(handle);
    if (brenq->Hw.nvm.blank) return VEK_SUCCESS;

    const brenq_access access =
        write == VEK_FLASH_OWNERSHIP_WRITE ? BRENQ_ACCESS_WRITE : BRENQ_ACCESS_READ;
    VEK_STATUS status = _VekBrenqAcquireToolsAdminQ(handle);
    if (status == VEK_SUCCESS && brenq_acquire_nvm(&brenq->Hw, access) != BRENQ_SUCCESS) {
        status = VEK_ADMINQ_COMMAND_FAILED;
        if (!brenq->DirectRegisterAccess) (void)_VekBrenqReleaseToolsAdminQ(handle);
    }
    if (status == VEK_SUCCESS || !brenq->DirectRegisterAccess) return status;
    // Direct register access is for repairs, which must work without the firmware's consent.
    brenq->Hw.nvm.semaphore_deadline = NVM_LOCK_WITHOUT_END;
    return VEK_SUCCESS;
}

VEK_STATUS _VekBrenqReleaseFlashOwnership(VEK_ADAPTER_HANDLE handle) {
    brenq_hw* hw = _VekBrenqHw(handle);
    if (hw->nvm.blank) return VEK_SUCCESS;
    // Ownership with direct register access may have come without the tools queue.
    if (_VekBrenqHoldsAdminQ(handle)) brenq_release_nvm(hw);
    (void)_VekBrenqReleaseToolsAdminQ(handle);
    return VEK_SUCCESS;
}
