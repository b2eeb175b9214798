// The SPI flash controller of the integrated variant (MAC type 0x50003), usable with a blank NVM
// or direct register access. Offsets and sizes count bytes; a sector has 4 KB.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

constexpr uint32_t WQK_FLASH_SECTOR_SIZE = 4096;
constexpr uint32_t WQK_FLASH_MAX_TRANSFER = 64;

// The size of the mapped window. With direct register access the first call measures the part and
// maps the window anew; a part that does not answer is a failure, and is measured again next time.
VEK_STATUS _VekWqkGetFlashSize(VEK_ADAPTER_HANDLE handle, uint32_t* size);

// Searches for the first sector that cannot be read; finds 8 MB at most. Always succeeds.
VEK_STATUS _VekWqkDiscoverFlashSize(VEK_ADAPTER_HANDLE handle, uint32_t* size);

// `size` is a multiple of 4 up to WQK_FLASH_MAX_TRANSFER. Outputs change only on success.
VEK_STATUS _VekWqkReadFlash(VEK_ADAPTER_HANDLE handle, uint32_t offset, void* buffer, uint8_t size);
VEK_STATUS _VekWqkReadFlash8(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t* value);
VEK_STATUS _VekWqkReadFlash16(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint16_t* value);
VEK_STATUS _VekWqkReadFlash32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t* value);

// Programs erased flash; `size` as for a read. A failed transfer is "Flash read failed", too.
VEK_STATUS _VekWqkWriteFlash(VEK_ADAPTER_HANDLE handle, uint32_t offset, const void* data,
                             uint32_t size);
VEK_STATUS _VekWqkWriteFlash32(VEK_ADAPTER_HANDLE handle, uint32_t offset, const void* data);

// Erases the sector and programs it with the first 4 KB of `data`.
VEK_STATUS _VekWqkWriteFlashSector(VEK_ADAPTER_HANDLE handle, uint32_t sector, const uint8_t* data,
                                   uint32_t length);

VEK_STATUS _VekWqkEraseFlashSector(VEK_ADAPTER_HANDLE handle, uint32_t sector);
VEK_STATUS _VekWqkEraseFlashImage(VEK_ADAPTER_HANDLE handle);
