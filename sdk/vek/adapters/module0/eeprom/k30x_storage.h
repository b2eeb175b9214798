// What the EEPROM and the flash code of the 1 GbE module share: registers, words, ways to both.
#pragma once
#include <cstdint>

#include "adapter.h"
#include "module0/hardware/common/dovra_nvm.h"
#include "module0/hardware/common/dovra_nvm_contents.h"
#include "module0/hardware/common/dovra_registers.h"
#include "module0/hardware/dovra_api.h"
#include "module0/k30x_adapter.h"
#include "registers/confirmed_read.h"

// Of DOVRA_EECD.
constexpr uint32_t EECD_K461_DUMP_DONE = 0x0400'0000;
constexpr uint32_t EECD_K461_SECOND_BANK = 0x0200'0000;
constexpr uint32_t EECD_FLASH_WRITABLE = 0x0200'0000;  // this and the next two: K363 and K364
constexpr uint32_t EECD_AUTONOMOUS_UPDATE = 0x0010'0000;
constexpr uint32_t EECD_COMMIT = 0x0008'0000;
constexpr uint32_t EECD_K461_FLASH_PRESENT = 0x0008'0000;
constexpr uint32_t EECD_NVM_VALID = 0x0000'0100;

constexpr uint32_t NVM_ADDRESS_WORDS = 3;
constexpr uint32_t NVM_PORTS = 4;
constexpr uint16_t NVM_ERASED_WORD = 0xFFFF;
constexpr uint32_t NVM_SIZE_WORD = 0x12;

// How a K363 or K364 is to erase the flash that holds its NVM.
constexpr uint32_t NVM_SECTOR_ERASE_WORD = 0x11;
constexpr uint32_t NVM_CHIP_ERASE_WORD = 0x4A;
constexpr BIT_FIELD NVM_ERASE_OPCODE = Bits(15, 8);  // of both
constexpr uint32_t NVM_FLASH_WORD = 0x12;
constexpr uint16_t NVM_FLASH_SIGNATURE = 0x7E00;
constexpr uint16_t NVM_FLASH_LOADS_OPCODES = 0x0080;
constexpr uint16_t NVM_FLASH_OPTION = 0x0010;
constexpr BIT_FIELD NVM_FLASH_LARGE_SECTORS = Bits(3, 2);  // 0 256 bytes, 1 4 KB

constexpr uint32_t FLASH_SMALL_SECTOR = 256;
constexpr uint32_t FLASH_LARGE_SECTOR = 4096;

inline bool IsMacIndex(VEK_ADAPTER_HANDLE handle, VEK_MAC_TYPE first, VEK_MAC_TYPE last) {
    return handle->MacType >= first && handle->MacType <= last;
}

inline bool IsK363OrK364(VEK_ADAPTER_HANDLE handle) {
    return IsMacIndex(handle, K30X_K363, K30X_K364);
}

// What a lost read gives decides nothing here. All ones is a device that has gone: written back to
// one of these registers, it would commit the shadow RAM or erase the flash.
inline VEK_STATUS ReadStorageRegister(VEK_ADAPTER_HANDLE handle, uint32_t reg, uint32_t* value) {
    const VEK_STATUS status = _VekReadConfirmedMacRegister32(handle, reg, value);
    return status == VEK_SUCCESS && *value == UINT32_MAX ? VEK_REGISTERS_UNREACHABLE : status;
}

// Writes nothing after a failed read.
inline VEK_STATUS ChangeStorageRegister(VEK_ADAPTER_HANDLE handle, uint32_t reg, uint32_t clear,
                                        uint32_t set) {
    uint32_t value = 0;
    const VEK_STATUS status = ReadStorageRegister(handle, reg, &value);
    if (status != VEK_SUCCESS) return status;
    return VekWriteMacRegister32(handle, reg, (value & ~clear) | set);
}

// The register as it reads, all ones included; 0 where it cannot be reached.
inline uint32_t StorageRegister(VEK_ADAPTER_HANDLE handle, uint32_t reg) {
    uint32_t value = 0;
    (void)_VekReadConfirmedMacRegister32(handle, reg, &value);
    return value;
}

inline uint32_t EepromWordCount(VEK_ADAPTER_HANDLE handle) {
    uint32_t size = 0;
    (void)VekGetEepromSize(handle, &size);
    return size;
}
