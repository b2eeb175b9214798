// Reading modules of the NVM and the whole flash, and rewriting a module through the firmware.
// Offsets and lengths count bytes, within a module from its start.
//
// Each runs under the flash ownership that the caller holds, if that will do, else under its own.
#pragma once
#include <cstdint>

#include "vek/flash.h"
#include "vek/records.h"
#include "vek/status.h"

// A range that does not lie in the module is refused. What could not be read is 0xFF.
VEK_STATUS _VekBrenqReadFlashModule(VEK_ADAPTER_HANDLE handle, uint32_t module, uint32_t offset,
                                    uint8_t* buffer, uint32_t length);

// Through the mapped window. Without a buffer of *length bytes that holds the whole flash, *length
// becomes the room needed.
VEK_STATUS _VekBrenqReadFlashImage(VEK_ADAPTER_HANDLE handle, uint8_t* buffer, uint32_t* length,
                                   VEK_FLASH_PROGRESS_CALLBACK progress);

// At offset 0 the data become the whole module: what lies behind them is left erased. At another
// offset the rest of the module is kept. Every failure is _VekBrenqModuleUpdateFailed(module).
//
// The update of the firmware's module resets the controller and starts admin queue and adapter
// anew; the caller's references to the tools queue outlast that.
// The caller's flash ownership ends with it, and with the update of a flat NVM's module 13.
VEK_STATUS _VekBrenqUpdateFlashModule(VEK_ADAPTER_HANDLE handle, uint32_t module, uint32_t offset,
                                      uint8_t* data, uint32_t length);

constexpr VEK_STATUS _VekBrenqModuleUpdateFailed(uint32_t module) {
    return VEK_STATUS{0xC86A'2F00 | (module & 0xFF)};
}

// The two halves of an update. The erase clears the module's FPA area.
VEK_STATUS _VekBrenqEraseFlashModule(VEK_ADAPTER_HANDLE handle, uint32_t module);
VEK_STATUS _VekBrenqWriteFlashModule(VEK_ADAPTER_HANDLE handle, uint32_t module,
                                     const uint8_t* data, uint32_t length);

// ---- For every route to the flash

// Refuses a range that does not lie in a module of `size` bytes, else fills the buffer with 0xFF.
VEK_STATUS _VekBrenqBeginModuleRead(uint32_t size, uint32_t offset, uint8_t* buffer,
                                    uint32_t length);

// How much of a range lies in the flash page of its first byte.
uint32_t _VekBrenqLengthInFlashPage(uint32_t offset, uint32_t length);
