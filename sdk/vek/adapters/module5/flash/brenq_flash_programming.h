// Erasing the whole flash and programming an image into it, past the firmware: for a blank NVM and
// for direct register access. The content is not checked and not read back; only an image that is
// empty or longer than the flash is refused, before the erase. A failure after that leaves the
// flash unusable until the write is repeated with the same buffer.
//
// Over a flash that holds data the adapter's MAC addresses and the checksum that goes with them are
// first put into `image`, unless the options have VEK_FLASH_OVERWRITE_MAC. An image with two valid
// banks is then VEK_FLASH_INDEX_BAD. VEK_FLASH_SKIP_ERASE is heeded too.
#pragma once
#include <cstdint>

#include "vek/flash.h"
#include "vek/records.h"
#include "vek/status.h"

// Byte by byte through the embedded processor.
VEK_STATUS _VekBrenqWriteFlashImage(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length,
                                    VEK_FLASH_PROGRESS_CALLBACK progress);
VEK_STATUS _VekBrenqWriteFlashImageEx(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length,
                                      uint32_t options, VEK_FLASH_PROGRESS_CALLBACK progress);

// Through the SPI controller of the integrated variant, under the caller's write ownership or one
// taken for it.
VEK_STATUS _VekWqkWriteFlashImage(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length,
                                  VEK_FLASH_PROGRESS_CALLBACK progress);
VEK_STATUS _VekWqkWriteFlashImageEx(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length,
                                    uint32_t options, VEK_FLASH_PROGRESS_CALLBACK progress);
