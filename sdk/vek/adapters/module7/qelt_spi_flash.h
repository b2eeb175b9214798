// The flash behind the SPI controller, past the firmware: for a blank NVM and for the flash debug
// mode. storage/flash_spi_controller.h says what the operations do.
#pragma once
#include <cstdint>

#include "storage/flash_spi_controller.h"
#include "vek/flash.h"

constexpr auto _VekQeltSpiWaitWhileBusy = _VekSpiFlashStaysBusy;

constexpr auto _VekQeltSpiReadFlash = _VekSpiReadFlash;
constexpr auto _VekQeltSpiReadFlash8 = _VekSpiReadFlash8;
constexpr auto _VekQeltSpiReadFlash16 = _VekSpiReadFlash16;
constexpr auto _VekQeltSpiReadFlash32 = _VekSpiReadFlash32;

VEK_STATUS _VekQeltSpiWriteFlash(VEK_ADAPTER_HANDLE handle, uint32_t address, const void* data,
                                 uint32_t length);
VEK_STATUS _VekQeltSpiWriteFlash32(VEK_ADAPTER_HANDLE handle, uint32_t address, uint32_t value);
VEK_STATUS _VekQeltSpiEraseFlashSector(VEK_ADAPTER_HANDLE handle, uint32_t sector);
VEK_STATUS _VekQeltSpiWriteFlashSector(VEK_ADAPTER_HANDLE handle, uint32_t sector,
                                       const uint8_t* data, uint32_t length);

// Always succeeds.
VEK_STATUS _VekQeltSpiDiscoverFlashSize(VEK_ADAPTER_HANDLE handle, uint32_t* size);
// The usable size. In flash debug mode the first call measures the part and moves the window.
VEK_STATUS _VekQeltSpiGetFlashSize(VEK_ADAPTER_HANDLE handle, uint32_t* size);

// The usable size is erased. An image may be as large as the part.
VEK_STATUS _VekQeltSpiEraseFlashImage(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekQeltSpiWriteFlashImage(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length,
                                      VEK_FLASH_PROGRESS_CALLBACK progress);
VEK_STATUS _VekQeltSpiWriteFlashImageEx(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length,
                                        uint32_t options, VEK_FLASH_PROGRESS_CALLBACK progress);
