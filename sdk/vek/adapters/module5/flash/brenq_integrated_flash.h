// The flash of the integrated variant (MAC type 0x50003) behind its SPI controller, usable with a
// blank NVM or direct register access; storage/flash_spi_controller.h says what the operations do.
#pragma once
#include <cstdint>

#include "storage/flash_spi_controller.h"

// The size of the mapped window. With direct register access the first call measures the part and
// maps the window anew; a part that does not answer is a failure, and is measured again next time.
VEK_STATUS _VekWqkGetFlashSize(VEK_ADAPTER_HANDLE handle, uint32_t* size);
// Always succeeds.
VEK_STATUS _VekWqkDiscoverFlashSize(VEK_ADAPTER_HANDLE handle, uint32_t* size);

constexpr auto _VekWqkReadFlash = _VekSpiReadFlash;
constexpr auto _VekWqkReadFlash8 = _VekSpiReadFlash8;
constexpr auto _VekWqkReadFlash16 = _VekSpiReadFlash16;
constexpr auto _VekWqkReadFlash32 = _VekSpiReadFlash32;

// A failed transfer is "Flash read failed", too.
VEK_STATUS _VekWqkWriteFlash(VEK_ADAPTER_HANDLE handle, uint32_t offset, const void* data,
                             uint32_t size);
VEK_STATUS _VekWqkWriteFlash32(VEK_ADAPTER_HANDLE handle, uint32_t offset, const void* data);
VEK_STATUS _VekWqkWriteFlashSector(VEK_ADAPTER_HANDLE handle, uint32_t sector, const uint8_t* data,
                                   uint32_t length);

constexpr auto _VekWqkEraseFlashSector = _VekSpiEraseFlashSector;
VEK_STATUS _VekWqkEraseFlashImage(VEK_ADAPTER_HANDLE handle);
