// The modules of a K461's flash, and of an image of it:
//
//     0x0000  two banks of the shadow RAM, 4 KB each
//     0x2000  the option ROM, up to the next module; only in a flash of more than 1 MB
//             the firmware and the free area for the next one, in either order and of one size
//
// An image's pointers are the words of its valid bank. Nothing is read outside an image.
#pragma once
#include <cstdint>

#include "vek/flash.h"
#include "vek/records.h"
#include "vek/status.h"

constexpr uint32_t K461_MODULE_FREE_AREA = 24;

constexpr uint32_t K461_SECTOR_BYTES = 0x1000;
constexpr uint32_t K461_BANK_BYTES = 0x1000;
constexpr uint32_t K461_OPTION_ROM_START = 0x2000;

constexpr uint32_t K461_FIRMWARE_POINTER_WORD = 0x10;
constexpr uint32_t K461_FREE_AREA_POINTER_WORD = 0x40;
constexpr uint32_t K461_FREE_AREA_SIZE_WORD = 0x41;  // in sectors

constexpr uint16_t K461_POINTER_IN_SECTORS = 0x8000;  // else in bytes

constexpr uint32_t K461PointerToOffset(uint16_t pointer) {
    if ((pointer & K461_POINTER_IN_SECTORS) == 0) return pointer;
    return (pointer - K461_POINTER_IN_SECTORS) * K461_SECTOR_BYTES;
}

constexpr uint16_t K461OffsetToPointer(uint32_t offset) {
    return static_cast<uint16_t>(offset / K461_SECTOR_BYTES | K461_POINTER_IN_SECTORS);
}

// Whether the image is long enough to say so, and the bank at this offset has the signature.
bool _VekK461IsBankValidInImage(const uint8_t* image, uint32_t length, uint32_t bank_offset);

// ---- In the flash

uint8_t _VekK461IsFlashModuleSupported(VEK_ADAPTER_HANDLE handle, uint32_t module);
VEK_STATUS _VekK461GetFlashModulePointer(VEK_ADAPTER_HANDLE handle, uint32_t module,
                                         uint8_t* pointer_word);
VEK_STATUS _VekK461GetFlashModuleOffset(VEK_ADAPTER_HANDLE handle, uint32_t module,
                                        uint32_t* offset);
VEK_STATUS _VekK461GetFlashModuleSize(VEK_ADAPTER_HANDLE handle, uint32_t module, uint32_t* size);
// What lies behind the module's end reads as erased.
VEK_STATUS _VekK461ReadFlashModule(VEK_ADAPTER_HANDLE handle, uint32_t module, uint32_t offset,
                                   uint8_t* buffer, uint32_t length);

// ---- In an image

VEK_STATUS _VekK461GetModuleOffsetInImage(VEK_ADAPTER_HANDLE handle, uint32_t module,
                                          const uint8_t* image, uint32_t length, uint32_t* offset);
VEK_STATUS _VekK461ReadFlashModuleSizeField(VEK_ADAPTER_HANDLE handle, uint32_t module,
                                            const uint8_t* image, uint32_t length, uint32_t* size);
// *module_data points into the image, and is null after a failure.
VEK_STATUS _VekK461GetModuleFromComboImage(VEK_ADAPTER_HANDLE handle, uint32_t module,
                                           uint8_t* image, uint32_t length, uint8_t** module_data,
                                           uint32_t* module_length);
