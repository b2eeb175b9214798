// The flash through the controller's SPI registers, past the firmware: for a blank NVM and for the
// flash debug mode. Addresses and lengths are in bytes; a sector has 4096.
#pragma once
#include <cstdint>

#include "vek/flash.h"

// True: it is still busy. A limit of 0 means 500, a step of 0 means 10.
bool _VekQeltSpiWaitWhileBusy(VEK_ADAPTER_HANDLE handle, uint32_t limit_ms, uint32_t step_ms);

// Whole dwords, at most 64 bytes. A write only clears bits.
VEK_STATUS _VekQeltSpiReadFlash(VEK_ADAPTER_HANDLE handle, uint32_t address, void* buffer,
                                uint32_t length);
VEK_STATUS _VekQeltSpiWriteFlash(VEK_ADAPTER_HANDLE handle, uint32_t address, const void* data,
                                 uint32_t length);
// Each reads four bytes.
VEK_STATUS _VekQeltSpiReadFlash8(VEK_ADAPTER_HANDLE handle, uint32_t address, uint8_t* value);
VEK_STATUS _VekQeltSpiReadFlash16(VEK_ADAPTER_HANDLE handle, uint32_t address, uint16_t* value);
VEK_STATUS _VekQeltSpiReadFlash32(VEK_ADAPTER_HANDLE handle, uint32_t address, uint32_t* value);
VEK_STATUS _VekQeltSpiWriteFlash32(VEK_ADAPTER_HANDLE handle, uint32_t address, uint32_t value);

VEK_STATUS _VekQeltSpiEraseFlashSector(VEK_ADAPTER_HANDLE handle, uint32_t sector);
// Erases first.
VEK_STATUS _VekQeltSpiWriteFlashSector(VEK_ADAPTER_HANDLE handle, uint32_t sector,
                                       const uint8_t* data, uint32_t length);

// The size of the part, up to 8 MB, by where reads begin to fail. Always succeeds.
VEK_STATUS _VekQeltSpiDiscoverFlashSize(VEK_ADAPTER_HANDLE handle, uint32_t* size);
// The usable size. In flash debug mode the first call measures the part and moves the window.
VEK_STATUS _VekQeltSpiGetFlashSize(VEK_ADAPTER_HANDLE handle, uint32_t* size);

// The usable size is erased. An image may be as large as the part.
VEK_STATUS _VekQeltSpiEraseFlashImage(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekQeltSpiWriteFlashImage(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length,
                                      VEK_FLASH_PROGRESS_CALLBACK progress);
VEK_STATUS _VekQeltSpiWriteFlashImageEx(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length,
                                        uint32_t options, VEK_FLASH_PROGRESS_CALLBACK progress);
