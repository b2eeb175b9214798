// Reading and replacing single modules of a V344's or V345's flash.
// Offsets count bytes from the module's start. An update leaves the caller his write ownership.
#pragma once
#include <cstdint>

#include "vek/flash.h"

// What lies behind the module's end reads as 0xFF.
VEK_STATUS _VekV344ReadFlashModule(VEK_ADAPTER_HANDLE handle, uint32_t module, uint32_t offset,
                                   uint8_t* buffer, uint32_t length);
VEK_STATUS _VekV345ReadFlashModule(VEK_ADAPTER_HANDLE handle, uint32_t module, uint32_t offset,
                                   uint8_t* buffer, uint32_t length);

// At offset 0 the data are the whole new module, however short; elsewhere the rest of it stays. Of
// the shadow RAM the rest and the addresses of both ports always stay; a V344 does not take one.
// VEK_OTHER_UPDATE_IN_PROGRESS: another program, or the other port, is at it.
VEK_STATUS _VekV344UpdateFlashModule(VEK_ADAPTER_HANDLE handle, uint32_t module, uint32_t offset,
                                     uint8_t* data, uint32_t length);
VEK_STATUS _VekV345UpdateFlashModule(VEK_ADAPTER_HANDLE handle, uint32_t module, uint32_t offset,
                                     uint8_t* data, uint32_t length);

// The new module goes into the free area, and the old one stays in use until their pointers are
// exchanged: here on the V344, by the firmware on the V345. The V344 writes its option ROM and the
// PHY's module in place.
VEK_STATUS _VekV344WriteFlashModule(VEK_ADAPTER_HANDLE handle, uint32_t module, const uint8_t* data,
                                    const uint32_t* length);
VEK_STATUS _VekV345WriteFlashModule(VEK_ADAPTER_HANDLE handle, uint32_t module, const uint8_t* data,
                                    const uint32_t* length);

// `text` has room for 64 characters.
VEK_STATUS _VekV345GetFirmwareVersionString(VEK_ADAPTER_HANDLE handle, char* text);
