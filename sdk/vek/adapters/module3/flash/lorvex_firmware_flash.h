// The flash of the third generation, reached through commands to its firmware.
// Offsets and lengths are in bytes; buffers need no alignment. Each command runs under flash
// ownership: the caller's if that is enough, else one that is taken for it and given back.
#pragma once
#include <cstdint>

#include "vek/flash.h"

// Puts these operations, and the V345's for modules and images, into the function table, as far as
// they suit the access mode.
void _VekLorvexRefillFlashSlots(VEK_ADAPTER_HANDLE handle, uint32_t mode);

// Applies the part that the firmware names; without an answer a protected one of size 0.
VEK_STATUS _VekLorvexHostIfGetFlashId(VEK_ADAPTER_HANDLE handle);

// The length is a multiple of 4.
VEK_STATUS _VekLorvexHostIfReadFlashData(VEK_ADAPTER_HANDLE handle, uint32_t offset,
                                         uint32_t length, void* buffer,
                                         VEK_FLASH_PROGRESS_CALLBACK progress);
VEK_STATUS _VekLorvexHostIfReadFlash8(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t* value);
VEK_STATUS _VekLorvexHostIfReadFlash16(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint16_t* value);
VEK_STATUS _VekLorvexHostIfReadFlash32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t* value);
// VEK_NOT_ENOUGH_SPACE puts the flash's size into *length.
VEK_STATUS _VekLorvexHostIfReadFlashImage(VEK_ADAPTER_HANDLE handle, uint8_t* buffer,
                                          uint32_t* length, VEK_FLASH_PROGRESS_CALLBACK progress);

// These four program what has been erased.
VEK_STATUS _VekLorvexHostIfWriteFlashData(VEK_ADAPTER_HANDLE handle, uint32_t offset,
                                          uint32_t length, const void* data,
                                          VEK_FLASH_PROGRESS_CALLBACK progress);
VEK_STATUS _VekLorvexHostIfWriteFlash8(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t value);
VEK_STATUS _VekLorvexHostIfWriteFlash16(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint16_t value);
VEK_STATUS _VekLorvexHostIfWriteFlash32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t value);

// Both erase every 4 KB sector that the range touches.
VEK_STATUS _VekLorvexHostIfEraseFlashRegion(VEK_ADAPTER_HANDLE handle, uint32_t offset,
                                            uint32_t length);
VEK_STATUS _VekLorvexHostIfWriteFlashRegion(VEK_ADAPTER_HANDLE handle, const uint8_t* data,
                                            uint32_t length, uint32_t offset,
                                            VEK_FLASH_PROGRESS_CALLBACK progress);

// The firmware checks what stands in the free area and makes it this module.
VEK_STATUS _VekLorvexHostIfApplyModule(VEK_ADAPTER_HANDLE handle, uint32_t module);
// Has a new firmware load itself from the flash, which should be free for it.
VEK_STATUS _VekLorvexHostIfStartFirmware(VEK_ADAPTER_HANDLE handle);
// The firmware's own number for a module; 0 when it has none.
uint8_t _VekV345GetFirmwareModuleCode(uint32_t module);

constexpr uint8_t LORVEX_UPDATE_ALLOWS_ROLLBACK = 3;

// 1 when the firmware does not tell.
uint8_t _VekV345ReadUpdateBehavior(VEK_ADAPTER_HANDLE handle);
