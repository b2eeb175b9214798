// The LAN's region of a chipset's flash, through the hardware code. Offsets count bytes from the
// region's start, and are not compared with its size. The RQK reads no single bytes and takes no
// writes. All fail on an adapter whose NVM has not been set up.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

VEK_STATUS _VekK30xReadChipsetFlash32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t* value);
VEK_STATUS _VekK30xReadChipsetFlash16(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint16_t* value);
VEK_STATUS _VekK30xReadChipsetFlash8(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t* value);
VEK_STATUS _VekK30xWriteChipsetFlash32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t value);
VEK_STATUS _VekK30xWriteChipsetFlash16(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint16_t value);
VEK_STATUS _VekK30xWriteChipsetFlash8(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t value);

// Both erase both NVM banks; the second does so for any range that lies inside the region.
VEK_STATUS _VekK30xEraseChipsetFlashImage(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekK30xEraseChipsetFlashRegion(VEK_ADAPTER_HANDLE handle, uint32_t offset,
                                           uint32_t length);
