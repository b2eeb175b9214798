// A 1 GbE controller's own ways to its flash: the serial pins, the write enable, the window in the
// I/O resource, and erasing. The rest is done by the services of "storage/flash_generic.h".
#pragma once
#include <cstdint>

#include "vek/flash.h"
#include "vek/records.h"
#include "vek/status.h"

// Describes the pins to the serial flash services.
void _VekK30xSetupSerialFlashRegisters(VEK_ADAPTER_HANDLE handle);

VEK_STATUS _VekK30xFlashWriteEnable(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekK30xFlashWriteDisable(VEK_ADAPTER_HANDLE handle);

// Through the I/O resource; VEK_IO_FAILURE without one. Offsets are not compared with the size.
VEK_STATUS _VekK30xReadFlashIo32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t* value);
VEK_STATUS _VekK30xReadFlashIo16(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint16_t* value);
VEK_STATUS _VekK30xReadFlashIo8(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t* value);
VEK_STATUS _VekK30xWriteFlashIo32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t value);
VEK_STATUS _VekK30xWriteFlashIo16(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint16_t value);
VEK_STATUS _VekK30xWriteFlashIo8(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t value);

// From the K365 on the controller erases the part by itself, in up to 100 seconds.
VEK_STATUS _VekK365EraseFlashImage(VEK_ADAPTER_HANDLE handle);
// K363: the whole part, the NVM too.
VEK_STATUS _VekK30xEraseSkarrowFlash(VEK_ADAPTER_HANDLE handle);
// K364: both keep the NVM, and an image begins behind it.
VEK_STATUS _VekK364EraseFlashImage(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekK364WriteFlashImage(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length,
                                   VEK_FLASH_PROGRESS_CALLBACK progress);

// Stores the NVM checksum in the last two of an image's first 128 bytes.
VEK_STATUS _VekK30xSetImageChecksum(uint8_t* block);
