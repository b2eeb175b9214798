// Where the modules of a V344's or V345's NVM lie, in the flash and in a combined image.
// Both begin with two banks of the shadow RAM, whose words point to the modules. Offsets and sizes
// are in bytes. The `_VekLorvex` operations are the V344's.
#pragma once
#include <cstdint>

#include "vek/flash.h"
#include "vek/registers.h"

// Beside those of "vek/flash.h".
constexpr uint32_t LORVEX_MODULE_PHY = 9;
constexpr uint32_t LORVEX_MODULE_EMBEDDED = 16;  // of the V345X and V345A; the firmware places it
constexpr uint32_t LORVEX_MODULE_FREE_AREA = 24;

constexpr uint32_t LORVEX_SECTOR_SIZE = 0x1000;
constexpr uint32_t LORVEX_BANK_SIZE_V344 = 0x1000;
constexpr uint32_t LORVEX_BANK_SIZE_V345 = 0x4000;

// Words of the shadow RAM.
constexpr BIT_FIELD LORVEX_FLASH_SIZE_CODE = Bits(10, 8);  // of word 0: 64 KB << this
constexpr uint8_t LORVEX_PHY_POINTER = 4;
constexpr uint8_t LORVEX_OPTION_ROM_POINTER = 5;
constexpr uint8_t LORVEX_FIRMWARE_POINTER_V344 = 15;
constexpr uint8_t LORVEX_FREE_AREA_POINTER_V344 = 62;
constexpr uint8_t LORVEX_FIRMWARE_POINTER_V345 = 58;
constexpr uint8_t LORVEX_FREE_AREA_POINTER_V345 = 64;
constexpr uint8_t LORVEX_FREE_AREA_SIZE_V345 = 65;  // sectors; every module is as large

constexpr uint16_t LORVEX_POINTER_IN_SECTORS = 1u << 15;

constexpr uint32_t LorvexModuleOffset(uint16_t pointer) {
    if ((pointer & LORVEX_POINTER_IN_SECTORS) == 0) return pointer;
    return (pointer & ~LORVEX_POINTER_IN_SECTORS) * LORVEX_SECTOR_SIZE;
}

// By its first byte or word.
constexpr bool LorvexIsBankValid(uint16_t start) { return GetBits(start, Bits(7, 6)) == 1; }

// ---- V344

uint8_t _VekLorvexIsFlashModuleSupported(VEK_ADAPTER_HANDLE handle, uint32_t module);
VEK_STATUS _VekLorvexGetFlashModulePointer(VEK_ADAPTER_HANDLE handle, uint32_t module,
                                           uint8_t* pointer_word);
VEK_STATUS _VekLorvexReadFlashModuleOffset(VEK_ADAPTER_HANDLE handle, uint32_t module,
                                           uint32_t* offset);
// The option ROM ends with the flash at the latest; the second takes its size from the caller.
VEK_STATUS _VekLorvexGetFlashModuleSize(VEK_ADAPTER_HANDLE handle, uint32_t module, uint32_t* size);
VEK_STATUS _VekLorvexReadFlashModuleSizeField(VEK_ADAPTER_HANDLE handle, uint32_t module,
                                              const uint8_t* image, uint32_t flash_size,
                                              uint32_t* size);

// ---- V345 and its embedded variants

uint8_t _VekV345IsFlashModuleSupported(VEK_ADAPTER_HANDLE handle, uint32_t module);
uint8_t _VekV345EMIsFlashModuleSupported(VEK_ADAPTER_HANDLE handle, uint32_t module);
VEK_STATUS _VekV345GetFlashModulePointer(VEK_ADAPTER_HANDLE handle, uint32_t module,
                                         uint8_t* pointer_word);
VEK_STATUS _VekV345GetFlashModuleOffset(VEK_ADAPTER_HANDLE handle, uint32_t module,
                                        uint32_t* offset);
VEK_STATUS _VekV345GetFlashModuleSize(VEK_ADAPTER_HANDLE handle, uint32_t module, uint32_t* size);
// The size that the image gives the module.
VEK_STATUS _VekV345ReadFlashModuleSizeField(VEK_ADAPTER_HANDLE handle, uint32_t module,
                                            const uint8_t* image, uint32_t length, uint32_t* size);

// ---- Images

// After a success the module lies wholly inside the image; after a failure *module_data is null.
// VEK_FLASH_REGION_EMPTY: the image goes without it. `module_length` may be null.
VEK_STATUS _VekV344GetModuleFromComboImage(VEK_ADAPTER_HANDLE handle, uint32_t module,
                                           uint8_t* image, uint32_t length, uint8_t** module_data,
                                           uint32_t* module_length);
VEK_STATUS _VekV345GetModuleFromComboImage(VEK_ADAPTER_HANDLE handle, uint32_t module,
                                           uint8_t* image, uint32_t length, uint8_t** module_data,
                                           uint32_t* module_length);

// The supported modules of an image but the shadow RAM. Unlike VekIsFlashModuleSupported it does
// not take an option ROM whose pointer cannot be read for none.
struct FLASH_MODULE_LIST;
VEK_STATUS _VekLorvexListImageModules(VEK_ADAPTER_HANDLE handle, FLASH_MODULE_LIST* list);
