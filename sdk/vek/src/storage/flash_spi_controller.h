// The SPI controller through which the integrated 40 GbE adapters and the 100 GbE adapters reach
// their flash past the firmware. Offsets and lengths are in bytes. Nothing here takes ownership of
// the flash, and a register access that fails fails the operation.
//
// `failure` is what the family answers when the controller did not write.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

constexpr uint32_t SPI_FLASH_SECTOR_SIZE = 4096;
constexpr uint32_t SPI_FLASH_MAX_TRANSFER = 64;

// True: it is still busy. A limit of 0 means 500, a step of 0 means 10.
bool _VekSpiFlashStaysBusy(VEK_ADAPTER_HANDLE handle, uint32_t limit_ms, uint32_t step_ms);

// Whole dwords, at most SPI_FLASH_MAX_TRANSFER. Outputs change only on success.
VEK_STATUS _VekSpiReadFlash(VEK_ADAPTER_HANDLE handle, uint32_t offset, void* buffer,
                            uint32_t length);
// Each reads four bytes.
VEK_STATUS _VekSpiReadFlash8(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t* value);
VEK_STATUS _VekSpiReadFlash16(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint16_t* value);
VEK_STATUS _VekSpiReadFlash32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t* value);

// Only clears bits; `length` as for a read.
VEK_STATUS _VekSpiWriteFlash(VEK_ADAPTER_HANDLE handle, uint32_t offset, const void* data,
                             uint32_t length, VEK_STATUS failure);

VEK_STATUS _VekSpiEraseFlashSector(VEK_ADAPTER_HANDLE handle, uint32_t sector);
// For what lies behind the usable size.
VEK_STATUS _VekSpiEraseFlashSectorAt(VEK_ADAPTER_HANDLE handle, uint32_t offset);
// The usable size. A flash without one is VEK_NO_FLASH.
VEK_STATUS _VekSpiEraseFlashImage(VEK_ADAPTER_HANDLE handle);

// Erases the sector and programs it with the first 4 KB of `data`; a failure is answered by a
// second try, for by then the old contents may be gone.
VEK_STATUS _VekSpiWriteFlashSector(VEK_ADAPTER_HANDLE handle, uint32_t sector, const uint8_t* data,
                                   uint32_t length, VEK_STATUS failure);

// The size of the part by where reads begin to fail: 0 when none succeeds, and 8 MB at most.
uint32_t _VekSpiMeasureFlash(VEK_ADAPTER_HANDLE handle);
// Makes the measured FlashDeviceSize the usable one, and maps a window of that size if the flash is
// exposed. The caller has unmapped the old one.
VEK_STATUS _VekSpiMapMeasuredFlash(VEK_ADAPTER_HANDLE handle, const char* caller);
