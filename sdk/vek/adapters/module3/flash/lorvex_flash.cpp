#include "module3/flash/lorvex_flash.h"

#include <algorithm>
#include <utility>

#include "adapter.h"
#include "module3/eeprom/lorvex_eeprom_access.h"
#include "module3/eeprom/lorvex_eeprom_records.h"
#include "module3/flash/lorvex_firmware_flash.h"
#include "module3/flash/lorvex_flash_layout.h"
#include "module3/hardware/common/lorvex_registers.h"
#include "module3/hardware/lorvex_api.h"
#include "module3/hardware/v344/lorvex_V344_semaphore.h"
#include "module3/lorvex_adapter.h"
#include "registers/confirmed_read.h"
#include "storage/flash_generic.h"
#include "storage/flash_transfer.h"
#include "vek/registers.h"

namespace {

// mac_regs->eec
constexpr BIT_FIELD EEC_FLASH_WRITE = Bits(5, 4);
constexpr uint32_t FLASH_WRITE_ERASING = 0;
constexpr uint32_t FLASH_WRITE_DISABLED = 1;
constexpr uint32_t FLASH_WRITE_ENABLED = 2;

// mac_regs->flash_access
constexpr uint32_t FLA_ERASE_PART = 1u << 31;
constexpr uint32_t FLA_BUSY = 1u << 30;
constexpr uint32_t FLA_ERASE_SECTOR = 1u << 29;
constexpr BIT_FIELD FLA_SECTOR = Bits(28, 20);
constexpr uint32_t FLA_LOCKED = 1u << 6;
constexpr uint32_t FLA_GRANT = 1u << 5;
constexpr BIT_FIELD FLA_REQUEST = Bits(4, 4);
constexpr uint32_t FLA_DATA_IN_SHIFT = 3;
constexpr uint32_t FLA_DATA_OUT = 1u << 2;
constexpr uint32_t FLA_DESELECT = 1u << 1;
constexpr uint32_t FLA_CLOCK = 1u << 0;
constexpr uint32_t LAST_SECTOR = 511;

constexpr uint32_t FLOP = 0x1'013C;
constexpr BIT_FIELD FLOP_ERASE_PART = Bits(15, 8);

constexpr BIT_FIELD SETUP_RESET_PHY = Bits(6, 6);  // mac_regs->flash_setup

// mac_regs->firmware_sync
constexpr BIT_FIELD SYNC_IMAGE_UPDATE = Bits(9, 9);
// A driver, the hardware or the firmware owns the NVM, or a driver writes it through the host
// interface. Its ownership may be gone by then: others drop one that lasts for a second.
constexpr uint32_t SYNC_NVM_IN_USE = 0x31 | LORVEX_RESOURCE_HOST_INTERFACE;

// The window shares its resource with the registers; a clear bit takes their room off the flash.
// The word of the NVM that the first register is loaded from has the same bits.
constexpr uint32_t BAR_CONTROL = 0x1'10F4;
constexpr uint32_t BAR_CONTROL_WHOLE_FLASH = 1u << 13;
constexpr uint32_t BAR_CONTROL_IN_WORD6_BLOCK = 7;
constexpr uint32_t BAR_CONTROL_V345 = 0x1'1048;
constexpr BIT_FIELD BAR_CONTROL_V345_SIZE = Bits(8, 6);
constexpr uint32_t BAR_CONTROL_V345_WHOLE_FLASH = 1u << 2;
constexpr uint32_t SMALLEST_FLASH = 0x1'0000;
constexpr uint32_t ROOM_OF_REGISTERS = 0x2'0000;
constexpr uint32_t ROOM_OF_REGISTERS_V345 = 0x4'0000;

constexpr uint32_t PHY_VENDOR_DEVICE = 30;
constexpr uint32_t PHY_PROVISIONING = 0xC474;
constexpr uint32_t PHY_LOAD_CONTROL = 0xC442;
constexpr BIT_FIELD PHY_LOWEST_BIT = Bits(0, 0);

constexpr uint16_t NO_FLASH_ID = 0xFFFF;
constexpr uint32_t kIdentificationWindow = 0x5555;
constexpr uint32_t kGrantPolls = 10'000;
constexpr uint32_t kGrantPollUs = 100;
constexpr uint32_t kErasePolls = 100'000;
constexpr uint32_t kErasePollUs = 1'000;
constexpr uint32_t kSectorsPerTurn = 4;
constexpr uint32_t kOwnershipTries = 10;
constexpr uint32_t kOwnershipPauseUs = 800'000;
constexpr uint32_t kUpdatePollUs = 100'000;
constexpr uint32_t kPollsOfDeadUpdate = 21;  // two seconds
constexpr uint32_t kUpdatePolls = kPollsOfDeadUpdate + 1;
constexpr uint32_t kPatientUpdatePolls = 600;
constexpr uint32_t kSafePauseMs = 1'500;  // less than others take for a dead update's
constexpr uint32_t kPhyStartMs = 1'000;

constexpr VEK_DEBUG_MASK TRACE_SETUP = VEK_TRACE_FLASH | VEK_TRACE_INIT;
constexpr VEK_DEBUG_MASK TRACE_ERROR = VEK_TRACE_FLASH | VEK_TRACE_ERROR;

// ---- Registers

const lorvex_mac_regs& Registers(VEK_ADAPTER_HANDLE handle) {
    return *_VekLorvexHw(handle)->mac_regs;
}

VEK_STATUS ReadLive(VEK_ADAPTER_HANDLE handle, uint32_t reg, uint32_t* value) {
    const VEK_STATUS status = _VekReadConfirmedMacRegister32(handle, reg, value);
    return status == VEK_SUCCESS && *value == UINT32_MAX ? VEK_REGISTERS_UNREACHABLE : status;
}

VEK_STATUS UpdateField(VEK_ADAPTER_HANDLE handle, uint32_t reg, BIT_FIELD field, uint32_t bits) {
    uint32_t value = 0;
    const VEK_STATUS status = ReadLive(handle, reg, &value);
    if (status != VEK_SUCCESS) return status;
    return VekWriteMacRegister32(handle, reg, PutBits(value, field, bits));
}

// A bit that stayed set would shut somebody out for good, so one lost access is not the end.
VEK_STATUS GiveBitBack(VEK_ADAPTER_HANDLE handle, uint32_t reg, BIT_FIELD bit) {
    uint32_t left = 0;
    if (UpdateField(handle, reg, bit, 0) == VEK_SUCCESS &&
        ReadLive(handle, reg, &left) == VEK_SUCCESS && GetBits(left, bit) == 0) {
        return VEK_SUCCESS;
    }
    return UpdateField(handle, reg, bit, 0);
}

// ---- Sizes

constexpr uint32_t SizeOfCode(uint32_t code) { return SMALLEST_FLASH << code; }

constexpr uint32_t LessRegisters(uint32_t size, uint32_t bar_control) {
    const bool is_whole = (bar_control & BAR_CONTROL_WHOLE_FLASH) != 0;
    return is_whole || size <= ROOM_OF_REGISTERS ? size : size - ROOM_OF_REGISTERS;
}

constexpr uint32_t LessRegistersOfV345(uint32_t size, uint32_t bar_control) {
    const bool is_whole = (bar_control & BAR_CONTROL_V345_WHOLE_FLASH) != 0;
    return is_whole || size <= ROOM_OF_REGISTERS_V345 ? size : size - ROOM_OF_REGISTERS_V345;
}

uint16_t BarControlInNvm(VEK_ADAPTER_HANDLE handle) {
    const uint32_t block = _VekLorvexEepromWordOrZero(handle, LORVEX_WORD6_POINTER);
    return _VekLorvexEepromWordOrZero(handle, block + BAR_CONTROL_IN_WORD6_BLOCK);
}

uint32_t ConfiguredWindowSize(VEK_ADAPTER_HANDLE handle) {
    if (handle->MacType == VEK_MAC_V128) return _VekLorvexGetEepromFlashSize(handle);
    if (handle->MacType < VEK_MAC_V345) {
        const uint32_t control = _VekReadMacRegister32Value(handle, BAR_CONTROL);
        return LessRegisters(SizeOfCode(GetBits(control, LORVEX_FLASH_SIZE_CODE)), control);
    }
    const uint32_t control = _VekReadMacRegister32Value(handle, BAR_CONTROL_V345);
    return LessRegistersOfV345(SizeOfCode(GetBits(control, BAR_CONTROL_V345_SIZE)), control);
}

// ---- Set-up

void MapWindow(VEK_FLASH_INFO* flash, uint32_t size) {
    const VEK_STATUS status =
        VekMapPhysicalAddress(&flash->FlashWindow, flash->FlashBarAddress, &size);
    flash->FlashSize = status == VEK_SUCCESS ? size : 0;
}

void UnmapWindow(VEK_FLASH_INFO* flash) {
    if (flash->FlashWindow == nullptr) return;
    (void)VekUnmapPhysicalAddress(flash->FlashWindow, flash->FlashBarAddress, flash->FlashSize);
    flash->FlashWindow = nullptr;
}

void IdentifyPart(VEK_ADAPTER_HANDLE handle, uint32_t mode) {
    VEK_FLASH_INFO& flash = handle->Flash;
    MapWindow(&flash, kIdentificationWindow);
    if (handle->MacType == VEK_MAC_V345EM_A || mode == LORVEX_FLASH_BY_FIRMWARE) {
        (void)_VekLorvexHostIfGetFlashId(handle);
    } else {
        (void)_VekSerialFlashDetect(handle);
    }
    VekDebugPrint(TRACE_SETUP, "Flash ID: %04X Size: %08X\n", flash.FlashId, flash.FlashDeviceSize);
    (void)_VekLorvexSetFlashOpcodes(handle);
    UnmapWindow(&flash);
}

VEK_STATUS SetUpAndJudgePart(VEK_ADAPTER_HANDLE handle) {
    (void)_VekLorvexSetupFlash(handle);
    return _VekGetFlashPartName(handle->Flash.FlashId, nullptr);
}

// ---- Erasing

VEK_STATUS RunEraseEngine(VEK_ADAPTER_HANDLE handle, uint32_t command) {
    const uint32_t fla = Registers(handle).flash_access;
    const VEK_STATUS status = VekWriteMacRegister32(handle, fla, command);
    if (status != VEK_SUCCESS) return status;
    const bool done = VekPoll(POLL_ORDER::READ_THEN_PAUSE, kErasePolls, kErasePollUs, [&] {
        uint32_t value = 0;
        return ReadLive(handle, fla, &value) == VEK_SUCCESS && (value & FLA_BUSY) == 0;
    });
    if (done) return VEK_SUCCESS;
    return VekTraceFailure(
        VEK_FLASH_WRITE_FAILED, VEK_TRACE_FLASH,
        "FLA bit indicates flash is busy and is not clearing. Erase did not succeed.\n");
}

VEK_STATUS EraseSectors(VEK_ADAPTER_HANDLE handle, uint32_t first, uint32_t end) {
    VEK_STATUS status = VEK_SUCCESS;
    for (uint32_t sector = first; sector < end && status == VEK_SUCCESS; sector++) {
        status = _VekLorvexEraseFlashSector(handle, sector);
        if (status == VEK_SUCCESS) {
            status = _VekCheckFlashErased(handle, sector * LORVEX_SECTOR_SIZE, LORVEX_SECTOR_SIZE);
        }
        (void)VekTraceFailure(status, TRACE_ERROR, "Unable to erase sector %x!\n", sector);
        if (status == VEK_SUCCESS && sector != 0 && sector % kSectorsPerTurn == 0) {
            status = LetFirmwareAtFlash(handle);
        }
    }
    return status;
}

// ---- The mark of an update

// Takes away the mark of a program that was killed: one under which nobody used the NVM at so many
// polls in a row. Whoever polls next, of all that wait, sets his own.
VEK_STATUS JudgeMark(VEK_ADAPTER_HANDLE handle, uint32_t reg, uint32_t value,
                     uint32_t* idle_polls) {
    *idle_polls = (value & SYNC_NVM_IN_USE) == 0 ? *idle_polls + 1 : 0;
    if (*idle_polls == kPollsOfDeadUpdate) {
        (void)VekWriteMacRegister32(handle, reg, PutBits(value, SYNC_IMAGE_UPDATE, 0));
    }
    return VEK_OTHER_UPDATE_IN_PROGRESS;
}

// The register also holds everybody's resources, and merely reading it takes its lock.
VEK_STATUS TryToMark(VEK_ADAPTER_HANDLE handle, uint32_t* idle_polls) {
    lorvex_hw* hw = _VekLorvexHw(handle);
    if (lorvex_get_swfw_sync_semaphore(hw) != LORVEX_SUCCESS) return VEK_TIMEOUT;
    const uint32_t reg = hw->mac_regs->firmware_sync;
    uint32_t value = 0;
    VEK_STATUS status = ReadLive(handle, reg, &value);
    if (status == VEK_SUCCESS) {
        status = GetBits(value, SYNC_IMAGE_UPDATE) != 0
                     ? JudgeMark(handle, reg, value, idle_polls)
                     : VekWriteMacRegister32(handle, reg, PutBits(value, SYNC_IMAGE_UPDATE, 1));
    }
    lorvex_release_swfw_sync_semaphore(hw);
    return status;
}

// Between the modules of an image the caller's progress report may take so long that another
// program has taken the mark over, and writes the free area.
bool IsMarkOurs(VEK_ADAPTER_HANDLE handle) {
    const VEK_LORVEX_ADAPTER_INTERFACE& area = *_VekLorvexInterface(handle);
    if (area.ImageUpdates == 0 || area.ImageUpdateLost) return false;
    return OwnsFlash(handle) || VekGetTimeStamp() - area.ImageUpdateSeen <
                                    kSafePauseMs * VekGetTimeStampsPerMillisecond();
}

VEK_STATUS BeginUpdate(VEK_ADAPTER_HANDLE handle, uint32_t polls) {
    VEK_LORVEX_ADAPTER_INTERFACE& area = *_VekLorvexInterface(handle);
    VEK_STATUS status = VEK_SUCCESS;
    if (!IsMarkOurs(handle)) {
        uint32_t idle_polls = 0;
        (void)VekPoll(POLL_ORDER::PAUSE_BETWEEN_READS, polls, kUpdatePollUs, [&] {
            status = TryToMark(handle, &idle_polls);
            return status != VEK_OTHER_UPDATE_IN_PROGRESS;
        });
    }
    area.ImageUpdateLost = status != VEK_SUCCESS;
    area.ImageUpdateSeen = VekGetTimeStamp();
    if (status == VEK_SUCCESS) area.ImageUpdates++;
    if (status != VEK_OTHER_UPDATE_IN_PROGRESS) return status;
    return VekTraceFailure(
        status, VEK_TRACE_FLASH,
        "Another image update in progress, wait until it's finished and retry\n");
}

void PutPhyBit(lorvex_hw* hw, uint32_t reg, uint16_t bit) {
    uint16_t value = 0;
    if (lorvex_read_phy_reg(hw, reg, PHY_VENDOR_DEVICE, &value) != LORVEX_SUCCESS) return;
    (void)lorvex_write_phy_reg(hw, reg, PHY_VENDOR_DEVICE, PutBits(value, PHY_LOWEST_BIT, bit));
}

}  // namespace

uint32_t _VekLorvexGetFlashAccessMode(VEK_ADAPTER_HANDLE handle) {
    const lorvex_mac_regs& registers = Registers(handle);
    uint32_t control = 0;
    if (ReadLive(handle, registers.eec, &control) != VEK_SUCCESS) return LORVEX_FLASH_MODE_UNKNOWN;
    if ((control & LORVEX_EEC_PRESENT) == 0) return LORVEX_FLASH_ABSENT;
    uint32_t access = 0;
    if (ReadLive(handle, registers.flash_access, &access) != VEK_SUCCESS) {
        return LORVEX_FLASH_MODE_UNKNOWN;
    }
    if ((access & FLA_LOCKED) != 0) return LORVEX_FLASH_BY_FIRMWARE;
    uint32_t corrupt = 1;
    if (VekGetFirmwareStatus(handle, &corrupt) != VEK_SUCCESS) return LORVEX_FLASH_MODE_UNKNOWN;
    return corrupt == 0 ? LORVEX_FLASH_DIRECT : LORVEX_FLASH_FIRMWARE_CORRUPT;
}

void _VekLorvexInitSerialFlashAccess(VEK_ADAPTER_HANDLE handle) {
    const uint32_t fla = Registers(handle).flash_access;
    handle->Flash.Serial = {
        .ControlRegister = fla,
        .ClockMask = FLA_CLOCK,
        .ChipSelectMask = FLA_DESELECT,
        .DataRegister = fla,
        .DataOutMask = FLA_DATA_OUT,
        .DataInMask = 1u << FLA_DATA_IN_SHIFT,
        .DataInShift = FLA_DATA_IN_SHIFT,
        .Acquire = _VekLorvexSerialFlashBeginAccess,
        .Release = _VekLorvexSerialFlashEndAccess,
    };
}

VEK_STATUS _VekLorvexSetupFlash(VEK_ADAPTER_HANDLE handle) {
    VEK_FLASH_INFO& flash = handle->Flash;
    if ((handle->InitFlags & VEK_INIT_FLASH) == 0) {
        flash.FlashDeviceSize = flash.FlashSize = flash.ExpansionRomEnabled = 0;
        flash.FlashId = flash.PartId = NO_FLASH_ID;
        return VEK_NO_FLASH;
    }
    if (flash.FlashWindow != nullptr) return VEK_SUCCESS;
    const bool has_modes = handle->MacType >= VEK_MAC_V345;
    const uint32_t mode = has_modes ? _VekLorvexGetFlashAccessMode(handle) : LORVEX_FLASH_DIRECT;
    if (mode == LORVEX_FLASH_MODE_UNKNOWN) return VEK_REGISTERS_UNREACHABLE;
    if (has_modes && mode != LORVEX_FLASH_ABSENT && flash.FlashSize != 0) return VEK_SUCCESS;
    VekDebugPrint(TRACE_SETUP, "Flash Address: %08X'%08X\n",
                  static_cast<uint32_t>(flash.FlashBarAddress >> 32),
                  static_cast<uint32_t>(flash.FlashBarAddress));
    if (flash.FlashBarAddress == 0) return VEK_NO_FLASH;

    IdentifyPart(handle, mode);
    uint32_t size = flash.FlashDeviceSize;
    const uint32_t configured = ConfiguredWindowSize(handle);
    if (size > configured) {
        VekDebugPrint(
            TRACE_SETUP,
            "Physical flash size is larger than EEPROM setting - setting flash size to %d\n",
            configured);
        size = configured;
    }
    MapWindow(&flash, size);
    flash.ExpansionRomEnabled = 0;

    if (has_modes && mode != LORVEX_FLASH_FIRMWARE_CORRUPT) {
        _VekLorvexRefillFlashSlots(handle, mode);
        UnmapWindow(&flash);
        flash.FlashSize = flash.FlashDeviceSize;
    }
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexSetFlashOpcodes(VEK_ADAPTER_HANDLE handle) {
    const VEK_FLASH_INFO& flash = handle->Flash;
    // The ports share the register, and the other one may know the part.
    if (flash.FlashDeviceSize == 0) return VEK_SUCCESS;
    const uint32_t partial_erase =
        handle->MacType > VEK_MAC_V129 ? flash.SmallSectorEraseOpcode : flash.BlockEraseOpcode;
    const uint32_t opcodes = PutBits(partial_erase, FLOP_ERASE_PART, flash.ChipEraseOpcode);
    if (_VekReadMacRegister32Value(handle, FLOP) != opcodes) {
        (void)VekWriteMacRegister32(handle, FLOP, opcodes);
        VekDebugPrint(VEK_TRACE_FLASH, "Wrote %X to FLOP register\n", opcodes);
    }
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexMapFlash(VEK_ADAPTER_HANDLE handle, void** address,
                              uint64_t* physical_address) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (address == nullptr) return VEK_INVALID_PARAMETER;
    (void)_VekLorvexSetupFlash(handle);
    const VEK_FLASH_INFO& flash = handle->Flash;
    if (flash.FlashId == 0 || flash.FlashBarAddress == 0 || flash.FlashWindow == nullptr) {
        return VEK_NO_FLASH;
    }
    *address = flash.FlashWindow;
    if (physical_address != nullptr) *physical_address = flash.FlashBarAddress;
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexGetFlashSize(VEK_ADAPTER_HANDLE handle, uint32_t* size) {
    const VEK_STATUS status = SetUpAndJudgePart(handle);
    *size = handle->Flash.FlashSize;
    return status;
}

VEK_STATUS _VekLorvexGetFlashId(VEK_ADAPTER_HANDLE handle, uint16_t* id) {
    const VEK_STATUS status = SetUpAndJudgePart(handle);
    *id = handle->Flash.FlashId;
    return status;
}

VEK_STATUS _VekLorvexGetFlashInformation(VEK_ADAPTER_HANDLE handle, VEK_FLASH_INFO* information) {
    const VEK_STATUS status = SetUpAndJudgePart(handle);
    *information = handle->Flash;
    return status;
}

uint32_t _VekLorvexGetEepromFlashSize(VEK_ADAPTER_HANDLE handle) {
    const VEK_MAC_TYPE type = handle->MacType;
    if (type >= VEK_MAC_V344) {
        const uint32_t size =
            SizeOfCode(GetBits(_VekLorvexEepromWordOrZero(handle, 0), LORVEX_FLASH_SIZE_CODE));
        if (type == VEK_MAC_V344) return LessRegisters(size, BarControlInNvm(handle));
        return LessRegistersOfV345(size, _VekReadMacRegister32Value(handle, BAR_CONTROL_V345));
    }
    if (type < VEK_MAC_V128 || !_VekLorvexIsEepromChecksumValid(handle)) return SMALLEST_FLASH;
    const uint16_t control = BarControlInNvm(handle);
    const uint32_t size = SizeOfCode(GetBits(control, LORVEX_FLASH_SIZE_CODE));
    return type == VEK_MAC_V129 ? LessRegisters(size, control) : size;
}

VEK_STATUS _VekLorvexAddFlashVerifySkip(VEK_ADAPTER_HANDLE handle, uint32_t* skip) {
    *skip += 2 * LORVEX_BANK_SIZE_V344;
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexAcquireFlashOwnership(VEK_ADAPTER_HANDLE handle, uint8_t write) {
    const uint32_t fla = Registers(handle).flash_access;
    const bool taken =
        VekPoll(POLL_ORDER::READ_THEN_PAUSE, kOwnershipTries, kOwnershipPauseUs, [&] {
            uint32_t access = 0;
            return ReadLive(handle, fla, &access) == VEK_SUCCESS && (access & FLA_BUSY) == 0 &&
                   lorvex_acquire_swfw_semaphore(_VekLorvexHw(handle), LORVEX_RESOURCE_EEPROM) ==
                       LORVEX_SUCCESS;
        });
    if (taken) return VEK_SUCCESS;
    return VekTraceFailure(VEK_TIMEOUT, VEK_TRACE_FLASH, "Error: Unable to acquire SW semaphore\n");
}

VEK_STATUS _VekLorvexReleaseFlashOwnership(VEK_ADAPTER_HANDLE handle) {
    lorvex_release_swfw_semaphore(_VekLorvexHw(handle), LORVEX_RESOURCE_EEPROM);
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexSerialFlashBeginAccess(VEK_ADAPTER_HANDLE handle) {
    VEK_LORVEX_ADAPTER_INTERFACE* area = _VekLorvexInterface(handle);
    if (!OwnsFlash(handle)) {
        const VEK_STATUS status = VekAcquireFlashOwnership(handle, VEK_FLASH_OWNERSHIP_READ);
        if (IsFailureOfFamily(status)) return status;
        area->FlashOwnedForLines = status == VEK_SUCCESS;
    }
    const uint32_t fla = Registers(handle).flash_access;
    const VEK_STATUS status = UpdateField(handle, fla, FLA_REQUEST, 1);
    if (status != VEK_SUCCESS) return status;
    area->FlashLinesRequested = true;
    const bool granted = VekPoll(POLL_ORDER::READ_THEN_PAUSE, kGrantPolls, kGrantPollUs, [&] {
        uint32_t value = 0;
        return ReadLive(handle, fla, &value) == VEK_SUCCESS && (value & FLA_GRANT) != 0;
    });
    if (!granted) return VEK_TIMEOUT;  // an idle line would pass for the part's answer
    _VekSerialFlashSetChipSelect(handle, 1);
    _VekSerialFlashSetDataOut(handle, 0);
    _VekSerialFlashLowerClock(handle);
    return VEK_SUCCESS;
}

void _VekLorvexSerialFlashEndAccess(VEK_ADAPTER_HANDLE handle) {
    VEK_LORVEX_ADAPTER_INTERFACE* area = _VekLorvexInterface(handle);
    if (std::exchange(area->FlashLinesRequested, false)) {
        (void)GiveBitBack(handle, Registers(handle).flash_access, FLA_REQUEST);
    }
    if (std::exchange(area->FlashOwnedForLines, false)) (void)VekReleaseFlashOwnership(handle);
}

VEK_STATUS _VekLorvexBeginImageUpdate(VEK_ADAPTER_HANDLE handle) {
    // The other update may itself be waiting for the flash.
    return BeginUpdate(handle, OwnsFlash(handle) ? 1 : kUpdatePolls);
}

VEK_STATUS _VekLorvexEndImageUpdate(VEK_ADAPTER_HANDLE handle) {
    VEK_LORVEX_ADAPTER_INTERFACE& area = *_VekLorvexInterface(handle);
    area.ImageUpdateSeen = VekGetTimeStamp();
    if (--area.ImageUpdates != 0 || area.ImageUpdateLost) return VEK_SUCCESS;
    lorvex_hw* hw = _VekLorvexHw(handle);
    (void)lorvex_get_swfw_sync_semaphore(hw);  // the bit has to go even without the lock
    const VEK_STATUS status = GiveBitBack(handle, hw->mac_regs->firmware_sync, SYNC_IMAGE_UPDATE);
    lorvex_release_swfw_sync_semaphore(hw);
    return status;
}

VEK_STATUS _VekLorvexAwaitImageUpdate(VEK_ADAPTER_HANDLE handle) {
    if (handle->MacType < VEK_MAC_V344) return VEK_NOT_IMPLEMENTED;
    return BeginUpdate(handle, OwnsFlash(handle) ? 1 : kPatientUpdatePolls);
}

VEK_STATUS _VekLorvexFlashWriteEnable(VEK_ADAPTER_HANDLE handle) {
    return UpdateField(handle, Registers(handle).eec, EEC_FLASH_WRITE, FLASH_WRITE_ENABLED);
}

VEK_STATUS _VekLorvexFlashWriteDisable(VEK_ADAPTER_HANDLE handle) {
    return UpdateField(handle, Registers(handle).eec, EEC_FLASH_WRITE, FLASH_WRITE_DISABLED);
}

VEK_STATUS _VekLorvexEraseFlashSector(VEK_ADAPTER_HANDLE handle, uint32_t sector) {
    if (sector != LORVEX_ALL_SECTORS && sector > LAST_SECTOR) return VEK_INVALID_PARAMETER;
    const lorvex_mac_regs& registers = Registers(handle);
    uint32_t access = 0;
    uint32_t control = 0;
    VEK_STATUS status = ReadLive(handle, registers.flash_access, &access);
    if (status == VEK_SUCCESS) status = ReadLive(handle, registers.eec, &control);
    if (status != VEK_SUCCESS) return status;

    const uint32_t command = sector == LORVEX_ALL_SECTORS
                                 ? access | FLA_ERASE_PART
                                 : PutBits(access, FLA_SECTOR, sector) | FLA_ERASE_SECTOR;
    status = VekWriteMacRegister32(handle, registers.eec,
                                   PutBits(control, EEC_FLASH_WRITE, FLASH_WRITE_ERASING));
    if (status == VEK_SUCCESS) status = RunEraseEngine(handle, command);
    (void)VekWriteMacRegister32(handle, registers.eec, control);
    return status;
}

VEK_STATUS _VekLorvexEraseFlashImage(VEK_ADAPTER_HANDLE handle) {
    return WithFlashOwnership(handle, VEK_FLASH_OWNERSHIP_WRITE, FLASH_OWNERSHIP::REQUIRED, [&] {
        const VEK_STATUS status = _VekLorvexEraseFlashSector(handle, LORVEX_ALL_SECTORS);
        if (status != VEK_SUCCESS) return status;
        return _VekCheckFlashPartErased(handle);
    });
}

VEK_STATUS _VekLorvexEraseFlashRegion(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t length) {
    // A sector behind the part's end is one at its start, where the shadow RAM lies. One that the
    // engine cannot name would end the erase half-way.
    constexpr uint32_t kReach = (LAST_SECTOR + 1) * LORVEX_SECTOR_SIZE;
    if (offset % LORVEX_SECTOR_SIZE != 0 ||
        !RangeFits(offset, length, std::min(handle->Flash.FlashDeviceSize, kReach))) {
        return VEK_INVALID_PARAMETER;
    }
    const uint32_t first = offset / LORVEX_SECTOR_SIZE;
    const uint32_t end = first + (uint64_t{length} + LORVEX_SECTOR_SIZE - 1) / LORVEX_SECTOR_SIZE;
    bool granted = false;
    const VEK_STATUS status =
        WithFlashOwnership(handle, VEK_FLASH_OWNERSHIP_WRITE, FLASH_OWNERSHIP::REQUIRED, [&] {
            granted = true;
            return EraseSectors(handle, first, end);
        });
    if (!granted) VekDebugPrint(TRACE_ERROR, "Unable to acquire access!\n");
    return status;
}

VEK_STATUS _VekLorvexResetExternalPhyLink(VEK_ADAPTER_HANDLE handle) {
    lorvex_hw* hw = _VekLorvexHw(handle);
    (void)UpdateField(handle, hw->mac_regs->flash_setup, SETUP_RESET_PHY, 1);
    (void)GiveBitBack(handle, hw->mac_regs->flash_setup, SETUP_RESET_PHY);
    PutPhyBit(hw, PHY_PROVISIONING, 0);
    PutPhyBit(hw, PHY_LOAD_CONTROL, 1);
    VekDelayMilliseconds(kPhyStartMs);
    return VEK_SUCCESS;
}
