#include "module0/flash/k30x_flash_identification.h"

#include "module0/eeprom/k30x_eeprom_detection.h"
#include "module0/eeprom/k30x_storage.h"
#include "module0/flash/k30x_flash_registers.h"
#include "module0/flash/k30x_protected_flash.h"
#include "module0/flash/k461_flash.h"
#include "module0/hardware/common/dovra_glue.h"
#include "module0/hardware/qxv8lan/dovra_qxv8lan_flash.h"
#include "storage/flash_generic.h"
#include "vek/pci.h"

namespace {

constexpr uint32_t K330_BAR_CONTROL = 0x5BBC;
constexpr uint32_t K475_BAR_CONTROL = 0x5BFC;
constexpr BIT_FIELD BAR_FULL_SIZE = Bits(13, 13);
constexpr BIT_FIELD BAR_SIZE_CODE = Bits(10, 8);

constexpr uint32_t K461_FLASH_ID = 0x1'2068;  // the part's answer, as the controller read it
constexpr BIT_FIELD ID_ANSWER = Bits(31, 8);
constexpr BIT_FIELD ID_SST_DEVICE = Bits(31, 24);
constexpr BIT_FIELD ID_DEVICE = Bits(23, 16);
constexpr BIT_FIELD ID_MAKER = Bits(15, 8);
constexpr BIT_FIELD ID_BANK = Bits(7, 0);

constexpr VEK_FLSW_REGISTERS K461_FLSW = {.Control = 0x1'2048, .Data = 0x1'204C, .Count = 0x1'2050};

constexpr uint32_t RQK_STRAPS = 0x000C;
constexpr BIT_FIELD STRAPS_LAST_SECTOR = Bits(5, 1);
constexpr uint32_t RQK_FLASH_CONTROLLER = 0xE000;  // among the registers

// Size codes in the NVM.
constexpr BIT_FIELD NVM_SIZE_CODE = Bits(10, 8);  // of word 0x0F, as the next two
constexpr BIT_FIELD NVM_OLD_SIZE_CODE = Bits(10, 9);
constexpr BIT_FIELD NVM_K330_FULL_SIZE = Bits(5, 5);
constexpr uint32_t NVM_BAR_WORD = 0x28;
constexpr BIT_FIELD NVM_K475_SIZE_CODE = Bits(3, 1);
constexpr BIT_FIELD NVM_K475_FULL_SIZE = Bits(0, 0);
constexpr uint32_t NVM_K461_SIZE_WORD = 0x11;
constexpr BIT_FIELD NVM_K461_SIZE_CODE = Bits(2, 0);
constexpr uint16_t K461_LEAST_SIZE_CODE = 3;

constexpr uint32_t SIZE_UNIT = 0x1'0000;           // every size code shifts this
constexpr uint32_t REGISTER_BYTES = 0x2'0000;      // from the K330 on the window lies behind them
constexpr uint32_t kIdentificationBytes = 0x5556;  // a parallel part takes commands at 0x5555

constexpr VEK_DEBUG_MASK TRACE_IDENTIFICATION = VEK_TRACE_INIT | VEK_TRACE_FLASH;

// ---- Sizes

uint32_t WindowBytes(uint32_t code, bool full_size) {
    const uint32_t size = SIZE_UNIT << code;
    return full_size || size < 2 * REGISTER_BYTES ? size : size - REGISTER_BYTES;
}

uint32_t ReadBarControl(VEK_ADAPTER_HANDLE handle) {
    return StorageRegister(handle,
                           handle->MacType == K30X_K330 ? K330_BAR_CONTROL : K475_BAR_CONTROL);
}

// VekReadEeprom16 gives no words to a program that opened the adapter for its flash alone.
uint16_t NvmField(VEK_ADAPTER_HANDLE handle, uint32_t word, BIT_FIELD field) {
    uint16_t value = 0;
    (void)dovra_read_nvm(_VekK30xHw(handle), word, 1, &value);
    return GetBits(value, field);
}

uint16_t SizeCodeInNvm(VEK_ADAPTER_HANDLE handle) {
    const VEK_MAC_TYPE index = handle->MacType;
    if (index == K30X_K475) return NvmField(handle, NVM_BAR_WORD, NVM_K475_SIZE_CODE);
    if (index < K30X_K461) {
        return NvmField(handle, DOVRA_NVM_INIT_CONTROL_2,
                        index < K30X_K361 ? NVM_OLD_SIZE_CODE : NVM_SIZE_CODE);
    }
    const uint16_t code = NvmField(handle, NVM_K461_SIZE_WORD, NVM_K461_SIZE_CODE);
    return code < K461_LEAST_SIZE_CODE ? 0 : code;
}

uint32_t LimitOfWindow(VEK_ADAPTER_HANDLE handle, uint32_t part_size) {
    if (IsK363OrK364(handle)) return part_size;
    if (handle->MacType < K30X_K330) return _VekK30xGetEepromFlashSize(handle);
    const uint32_t control = ReadBarControl(handle);
    return WindowBytes(GetBits(control, BAR_SIZE_CODE), GetBits(control, BAR_FULL_SIZE));
}

// ---- The window

bool TakeIdFromController(VEK_ADAPTER_HANDLE handle) {
    const uint32_t value = StorageRegister(handle, K461_FLASH_ID);
    if (GetBits(value, ID_BANK) == MaxBits(ID_BANK) ||
        GetBits(value, ID_ANSWER) == MaxBits(ID_ANSWER)) {
        handle->Flash.FlashId = K30X_FLASH_ID_NONE;
        return false;
    }
    const uint32_t maker = GetBits(value, ID_MAKER);
    const uint16_t device = GetBits(value, maker == FLASH_MAKER_SST ? ID_SST_DEVICE : ID_DEVICE);
    handle->Flash.FlashId = PutBits(device, FLASH_ID_MAKER, maker);
    return true;
}

// 0 where the registers are reached through configuration space.
uint64_t InRegisterResource(VEK_ADAPTER_HANDLE handle, uint32_t offset) {
    const uint64_t registers = handle->Registers.PhysicalAddress;
    return registers != 0 ? registers + offset : 0;
}

uint64_t FindWindow(VEK_ADAPTER_HANDLE handle, const VEK_DEVICE* device) {
    const VEK_MAC_TYPE index = handle->MacType;
    if (index >= K30X_K461 && !TakeIdFromController(handle)) return 0;
    if (index >= K30X_K330) {
        const uint32_t control = ReadBarControl(handle);
        const bool shown = GetBits(control, BAR_SIZE_CODE) != 0 || GetBits(control, BAR_FULL_SIZE);
        return shown ? InRegisterResource(handle, REGISTER_BYTES) : 0;
    }
    if (index == K30X_ZWBR) return InRegisterResource(handle, RQK_FLASH_CONTROLLER);
    if (index == K30X_K366) {  // virtual functions may have it, since an earlier program
        uint32_t bar = 0;
        const VEK_STATUS status =
            VekReadPciConfig32(handle->Location, PCI_BASE_ADDRESS_DWORD + 1, &bar);
        if (status == VEK_SUCCESS && bar == 0) return 0;
    }
    // The last memory resource of these is the auxiliary region.
    if ((index == K30X_K364 || index >= K30X_K365) &&
        VekGetDeviceResourceAddress(device, 2, VEK_RESOURCE_MEMORY) == 0) {
        return 0;
    }
    return VekGetDeviceResourceAddress(device, 1, VEK_RESOURCE_MEMORY);
}

VEK_STATUS MapWindow(VEK_FLASH_INFO& flash, uint32_t length) {
    return VekMapPhysicalAddress(&flash.FlashWindow, flash.FlashBarAddress, &length);
}

void UnmapWindow(VEK_FLASH_INFO& flash, uint32_t length) {
    if (flash.FlashWindow == nullptr) return;
    (void)VekUnmapPhysicalAddress(flash.FlashWindow, flash.FlashBarAddress, length);
    flash.FlashWindow = nullptr;
}

void TraceAddress(const VEK_FLASH_INFO& flash) {
    VekDebugPrint(TRACE_IDENTIFICATION, "Flash Address: %08X'%08X\n",
                  static_cast<uint32_t>(flash.FlashBarAddress >> 32),
                  static_cast<uint32_t>(flash.FlashBarAddress));
}

void ForgetFlash(VEK_FLASH_INFO& flash, uint16_t id) {
    flash.FlashDeviceSize = flash.FlashSize = 0;
    flash.FlashId = flash.PartId = id;
}

// ---- A chipset's flash

uint32_t ReadRegionSectors(VEK_ADAPTER_HANDLE handle) {
    if (handle->MacType == K30X_ZWBR) {
        return GetBits(StorageRegister(handle, RQK_STRAPS), STRAPS_LAST_SECTOR) + 1;
    }
    VekDebugPrint(TRACE_IDENTIFICATION,
                  "Reading flash size from QXV8 flash controller register 0\n");
    const uint32_t region =
        dovra_read_flash_reg32(handle, handle->Flash.FlashWindow, QXV_FLASH_REGION);
    const uint32_t first = GetBits(region, QXV_FLASH_REGION_FIRST);
    const uint32_t last = GetBits(region, QXV_FLASH_REGION_LAST);
    return last < first ? 0 : last - first + 1;
}

VEK_STATUS MapChipsetController(VEK_ADAPTER_HANDLE handle) {
    VEK_FLASH_INFO& flash = handle->Flash;
    TraceAddress(flash);
    if (flash.FlashBarAddress == 0) return VEK_NO_FLASH;
    VekDebugPrint(TRACE_IDENTIFICATION, "Mapping QXV8 Flash Controller\n");
    const VEK_STATUS status = MapWindow(flash, K30X_CHIPSET_FLASH_WINDOW_BYTES);
    if (status != VEK_SUCCESS) return status;
    // The hardware code finds the RQK's controller by itself.
    if (handle->MacType != K30X_ZWBR) _VekK30xHw(handle)->flash_address = flash.FlashWindow;
    VekDebugPrint(TRACE_IDENTIFICATION, "QXV8 Flash Controller Registers Mapped to: %8.8x",
                  static_cast<uint32_t>(reinterpret_cast<uintptr_t>(flash.FlashWindow)));
    flash.FlashDeviceSize = flash.FlashSize = ReadRegionSectors(handle) * QXV_FLASH_REGION_UNIT;
    VekDebugPrint(TRACE_IDENTIFICATION, "Flash Size = 0x%08x\n", flash.FlashSize);
    flash.FlashId = K30X_FLASH_ID_CHIPSET;
    flash.PartId = K30X_FLASH_ID_NONE;
    return VEK_SUCCESS;
}

// ---- A part of the adapter's own

VEK_STATUS _VekK461IdentifyFlash(VEK_ADAPTER_HANDLE handle) {
    uint16_t id = VEK_FLASH_ID_PROTECTED;
    const VEK_FLASH_PART_INFO* part = nullptr;
    _VekFindFlashPart(&id, &part);
    const uint32_t size = SIZE_UNIT << GetBits(StorageRegister(handle, K30X_FLA), FLA_SIZE_CODE);
    return _VekApplyFlashPartInfo(handle, part, size);
}

void _VekK30xSetFlashOpcodesInRegisterSet(VEK_ADAPTER_HANDLE handle) {
    VekDebugPrint(VEK_TRACE_ENTRY | TRACE_IDENTIFICATION,
                  "Entering _VekK30xSetFlashOpcodesInRegisterSet - programming FLOP register\n");
    const bool holds_nvm = IsK363OrK364(handle);
    if (!holds_nvm && handle->MacType < K30X_K365) return;
    const VEK_FLASH_INFO& flash = handle->Flash;
    const uint32_t value =
        FlopValue(flash.ChipEraseOpcode, flash.SmallSectorEraseOpcode,
                  holds_nvm && flash.SmallSectorSize == FLASH_LARGE_SECTOR,
                  holds_nvm && GetBits(flash.PartId, FLASH_ID_MAKER) != FLASH_MAKER_SST);
    (void)VekWriteMacRegister32(handle, K30X_FLOP, value);
    VekDebugPrint(TRACE_IDENTIFICATION, "Wrote 0x%08X to FLOP offset 0x%08X register\n", value,
                  K30X_FLOP);
}

// *size stays 0 without a part.
void IdentifyPart(VEK_ADAPTER_HANDLE handle, uint32_t* size, uint16_t* id) {
    const VEK_MAC_TYPE index = handle->MacType;
    if (index != K30X_K300 && index < K30X_K301) {
        (void)_VekGetFlashIdAndSize(handle, size, id);
        return;
    }
    const bool guarded =
        index == K30X_K461 && _VekK461GetFlashAccessMode(handle) == K461_FLASH_GUARDED;
    const VEK_STATUS status =
        guarded ? _VekK461IdentifyFlash(handle) : _VekSerialFlashDetect(handle);
    *size = handle->Flash.FlashDeviceSize;
    *id = handle->Flash.FlashId;
    if (status == VEK_SUCCESS) {
        if (index >= K30X_K365 ||
            (_VekK30xIsNvmInFlash(handle) && !_VekK30xIsEepromValid(handle))) {
            _VekK30xSetFlashOpcodesInRegisterSet(handle);
        }
    } else if (index == K30X_K390) {
        (void)_VekGetFlashIdAndSize(handle, size, id);
    } else if (_VekK30xIsNvmInFlash(handle)) {
        _VekK30xIdentifyProtectedFlash(handle, size, id);
    }
}

// The flash operations that this calls find a window, and so do not begin the identification anew.
VEK_STATUS IdentifyThroughSmallWindow(VEK_ADAPTER_HANDLE handle, uint32_t* size, uint16_t* id) {
    VEK_FLASH_INFO& flash = handle->Flash;
    if (flash.FlashBarAddress != 0) {
        if (MapWindow(flash, kIdentificationBytes) != VEK_SUCCESS) return VEK_NO_FLASH;
        flash.FlashSize = kIdentificationBytes;
    }
    IdentifyPart(handle, size, id);
    flash.PartSize = *size;
    if (flash.FlashWindow != nullptr) {
        VekDebugPrint(TRACE_IDENTIFICATION, "Flash ID: %04X Size: %08X\n", *id, *size);
    }
    UnmapWindow(flash, kIdentificationBytes);
    return VEK_SUCCESS;
}

VEK_STATUS MapOwnPart(VEK_ADAPTER_HANDLE handle) {
    VEK_FLASH_INFO& flash = handle->Flash;
    TraceAddress(flash);
    if (flash.FlashBarAddress == 0 && handle->MacType != K30X_K461) return VEK_NO_FLASH;
    uint32_t size = 0;
    uint16_t id = 0;
    if (IdentifyThroughSmallWindow(handle, &size, &id) != VEK_SUCCESS) {
        ForgetFlash(flash, 0);
        return VEK_NO_FLASH;
    }

    const uint32_t limit = LimitOfWindow(handle, size);
    flash.FlashDeviceSize = size;
    if (limit < size) {
        size = limit;
        VekDebugPrint(
            TRACE_IDENTIFICATION,
            "Physical flash size is larger than EEPROM setting - setting flash size to %d\n", size);
    }
    if (size == 0) {
        flash.FlashBarAddress = 0;
        VekDebugPrint(VEK_TRACE_OS, "_VekK30xMapAndIdFlash: Cannot detect flash size (it is 0!)\n");
    }
    if (size == 0 || (flash.FlashBarAddress != 0 && MapWindow(flash, size) != VEK_SUCCESS)) {
        ForgetFlash(flash, 0);
        return VEK_NO_FLASH;
    }
    flash.FlashId = id;
    flash.FlashSize = size;

    if (handle->MacType == K30X_K330) {
        uint8_t value = 0;
        const VEK_STATUS status = VekReadFlash8(handle, 0, &value);
        VekDebugPrint(TRACE_IDENTIFICATION,
                      "Workaround for first FLASH read: value 0x%02X (0x%08x)\n", value, status);
    } else if (handle->MacType == K30X_K461) {
        _VekK461InstallFlashOperations(handle);
        UnmapWindow(flash, size);  // its command engine reaches the whole part
        flash.FlashSize = flash.FlashDeviceSize;
    }
    return VEK_SUCCESS;
}

// Parallel parts and the made-up IDs have no name, and are a flash all the same.
VEK_STATUS FindFlash(VEK_ADAPTER_HANDLE handle) {
    (void)VekK30xMapAndIdFlash(handle);
    const VEK_STATUS status = _VekGetFlashPartName(handle->Flash.FlashId, nullptr);
    return status == VEK_FLASH_ID_UNKNOWN ? VEK_SUCCESS : status;
}

}  // namespace

VEK_STATUS _VekK30xFindFlashBar(VEK_ADAPTER_HANDLE handle, const VEK_DEVICE* device) {
    handle->Flash.FlashBarAddress = FindWindow(handle, device);
    return handle->Flash.FlashBarAddress != 0 ? VEK_SUCCESS : VEK_NO_FLASH;
}

void _VekK461SetupFlswRegisters(VEK_ADAPTER_HANDLE handle) {
    handle->Flash.Flsw = handle->MacType == K30X_K461 ? K461_FLSW : VEK_FLSW_REGISTERS{};
}

VEK_STATUS VekK30xMapAndIdFlash(VEK_ADAPTER_HANDLE handle) {
    const VEK_MAC_TYPE index = handle->MacType;
    VekDebugPrint(VEK_TRACE_ENTRY | VEK_TRACE_INIT, "Entering VekK30xMapAndIdFlash, MacType: %x\n",
                  static_cast<uint32_t>(index));
    VEK_FLASH_INFO& flash = handle->Flash;
    if (index == K30X_K476 || (handle->InitFlags & VEK_INIT_FLASH) == 0) {
        ForgetFlash(flash, K30X_FLASH_ID_NONE);
        return VEK_NO_FLASH;
    }
    if (flash.FlashWindow != nullptr) return VEK_SUCCESS;
    if (index == K30X_K461) {
        if (_VekK461GetFlashAccessMode(handle) == K461_FLASH_ABSENT) {
            ForgetFlash(flash, K30X_FLASH_ID_NONE);
            return VEK_SUCCESS;
        }
        if (flash.FlashSize != 0) return VEK_SUCCESS;
    }
    if (IsK363OrK364(handle) && !_VekK30xIsNvmInFlash(handle)) {
        ForgetFlash(flash, 0);
        return VEK_SUCCESS;
    }
    if (K30xIsChipset(handle->MacType) && !_VekK30xHw(handle)->mac.special_device) {
        return MapChipsetController(handle);
    }
    return MapOwnPart(handle);
}

VEK_STATUS _VekK30xMapFlash(VEK_ADAPTER_HANDLE handle, void** address, uint64_t* physical_address) {
    if (address == nullptr) return VEK_INVALID_PARAMETER;
    (void)VekK30xMapAndIdFlash(handle);
    const VEK_FLASH_INFO& flash = handle->Flash;
    if (flash.FlashId == 0 || flash.FlashBarAddress == 0 || flash.FlashWindow == nullptr) {
        return VEK_NO_FLASH;
    }
    *address = flash.FlashWindow;
    if (physical_address != nullptr) *physical_address = flash.FlashBarAddress;
    return VEK_SUCCESS;
}

VEK_STATUS _VekK30xGetFlashSize(VEK_ADAPTER_HANDLE handle, uint32_t* size) {
    const VEK_STATUS status = FindFlash(handle);
    *size = handle->Flash.FlashSize;
    return status;
}

VEK_STATUS _VekK30xGetFlashId(VEK_ADAPTER_HANDLE handle, uint16_t* id) {
    const VEK_STATUS status = FindFlash(handle);
    *id = handle->Flash.FlashId;
    return status;
}

VEK_STATUS _VekK30xGetFlashInformation(VEK_ADAPTER_HANDLE handle, VEK_FLASH_INFO* information) {
    const VEK_STATUS status = FindFlash(handle);
    *information = handle->Flash;
    return status;
}

uint32_t _VekK461GetFlashAccessMode(VEK_ADAPTER_HANDLE handle) {
    if ((StorageRegister(handle, DOVRA_EECD) & EECD_K461_FLASH_PRESENT) == 0) {
        return K461_FLASH_ABSENT;
    }
    if (StorageRegister(handle, K30X_FLA) & FLA_GUARDED) return K461_FLASH_GUARDED;
    uint32_t corrupted = 1;
    (void)VekGetFirmwareStatus(handle, &corrupted);
    return corrupted ? K461_FLASH_FIRMWARE_CORRUPTED : K461_FLASH_FIRMWARE_VALID;
}

uint32_t _VekK30xGetEepromFlashSize(VEK_ADAPTER_HANDLE handle) {
    if (!_VekK30xIsEepromValid(handle)) return SIZE_UNIT;
    const uint16_t code = SizeCodeInNvm(handle);
    if (handle->MacType < K30X_K330) return WindowBytes(code, true);
    return WindowBytes(code, handle->MacType == K30X_K330
                                 ? NvmField(handle, DOVRA_NVM_INIT_CONTROL_2, NVM_K330_FULL_SIZE)
                                 : NvmField(handle, NVM_BAR_WORD, NVM_K475_FULL_SIZE));
}

VEK_STATUS _VekK30xAddFlashVerifySkip(VEK_ADAPTER_HANDLE handle, uint32_t* skip) {
    if (handle->MacType == K30X_K364) *skip += K364_NVM_AREA_BYTES;
    return VEK_SUCCESS;
}

bool _VekK30xIsNvmInFlash(VEK_ADAPTER_HANDLE handle) {
    return IsK363OrK364(handle) && _VekK30xHw(handle)->nvm.type == dovra_nvm_hardware_flash;
}

bool _VekK30xIsEepromValid(VEK_ADAPTER_HANDLE handle) {
    VekTraceEntry();
    if (_VekK30xIsNvmInFlash(handle)) return StorageRegister(handle, DOVRA_EECD) & EECD_NVM_VALID;
    VekDebugPrint(TRACE_IDENTIFICATION, "Validating EEPROM checksum\n");
    EepromWordCount(handle);  // detects the EEPROM
    return dovra_validate_nvm_checksum_generic(_VekK30xHw(handle)) == DOVRA_SUCCESS;
}
