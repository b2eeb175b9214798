// Reading, erasing and programming the switch's flash, by byte offsets. Values lie low byte first.
// Each operation takes flash ownership and gives it back, unless the caller holds it in any mode.
// VEK_FLASH_WRITE_FAILED, with nothing sent, is the answer for a part that these commands do not
// fit: an unknown one, one without the erase that is needed or without page programming, and an
// Atmel part that still has its long pages. It is also the answer when an erase, a single value or
// a region does not read back. A part whose protection could not be lifted refuses every change
// with VEK_FLASH_REGION_PROTECTED.
#pragma once
#include <cstdint>

#include "vek/flash.h"

enum VEK_JORSK_FLASH_WIDTH : uint32_t { JORSK_WIDTH_8 = 0, JORSK_WIDTH_16 = 1, JORSK_WIDTH_32 = 2 };

// *value changes only on success, for which two readings must agree.
VEK_STATUS _VekJorskReadFlash(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t* value,
                              VEK_JORSK_FLASH_WIDTH width);
VEK_STATUS _VekJorskReadFlash32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t* value);
VEK_STATUS _VekJorskReadFlash16(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint16_t* value);
VEK_STATUS _VekJorskReadFlash8(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t* value);

// With VEK_NOT_ENOUGH_SPACE *length becomes the flash's size, which is what the second one needs.
VEK_STATUS _VekJorskReadFlashData(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t* buffer,
                                  uint32_t* length, VEK_FLASH_PROGRESS_CALLBACK progress);
VEK_STATUS _VekJorskReadFlashImage(VEK_ADAPTER_HANDLE handle, uint8_t* buffer, uint32_t* length,
                                   VEK_FLASH_PROGRESS_CALLBACK progress);

// ---- Erasing

// The whole part, by the one of the next two that it needs.
VEK_STATUS _VekJorskEraseFlashImage(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekJorskEraseFlash(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekJorskEraseFlashAtmel(VEK_ADAPTER_HANDLE handle);
// Every sector of 4 KB that the range touches.
VEK_STATUS _VekJorskEraseFlashRegion(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t size);

// ---- Programming what is erased

VEK_STATUS _VekJorskWriteFlash(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t value,
                               VEK_JORSK_FLASH_WIDTH width);
VEK_STATUS _VekJorskWriteFlash32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t value);
VEK_STATUS _VekJorskWriteFlash16(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint16_t value);
VEK_STATUS _VekJorskWriteFlash8(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t value);

// A range starts at a page: 256 bytes, on an Atmel part 512. Else VEK_INVALID_PARAMETER.
VEK_STATUS _VekJorskWriteWholeFlash(VEK_ADAPTER_HANDLE handle, const uint8_t* data, uint32_t size,
                                    uint32_t offset, VEK_FLASH_PROGRESS_CALLBACK progress);
VEK_STATUS _VekJorskWriteFlashAtmel(VEK_ADAPTER_HANDLE handle, const uint8_t* data, uint32_t size,
                                    uint32_t offset, VEK_FLASH_PROGRESS_CALLBACK progress);

// ---- Erasing and programming; what could not be programmed is refused before the erase. A region
// lies anywhere, unless the erase is skipped, and keeps its neighbours in the sectors that it
// begins or ends in. A failure is answered by a second try, for by then the old contents may be
// gone.

VEK_STATUS _VekJorskWriteFlashRegionEx(VEK_ADAPTER_HANDLE handle, const uint8_t* data,
                                       uint32_t size, uint32_t offset, uint32_t options,
                                       VEK_FLASH_PROGRESS_CALLBACK progress);
VEK_STATUS _VekJorskWriteFlashRegion(VEK_ADAPTER_HANDLE handle, const uint8_t* data, uint32_t size,
                                     uint32_t offset, VEK_FLASH_PROGRESS_CALLBACK progress);

// Erases the whole part and mends the checksums afterwards. Without VEK_FLASH_OVERWRITE_MAC the
// adapter's MAC addresses are put into `image` first.
VEK_STATUS _VekJorskWriteFlashImageEx(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t size,
                                      uint32_t options, VEK_FLASH_PROGRESS_CALLBACK progress);
VEK_STATUS _VekJorskWriteFlashImage(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t size,
                                    VEK_FLASH_PROGRESS_CALLBACK progress);
