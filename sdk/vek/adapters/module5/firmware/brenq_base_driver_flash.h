// The flash by way of the adapter's base network driver, for the library's driverless mode.
// Offsets and sizes count bytes. The base driver arbitrates the flash; a request that it answers
// with "Flash is busy." is repeated for up to 180 s.
#pragma once
#include <cstdint>

#include "vek/flash.h"
#include "vek/records.h"
#include "vek/status.h"

// Phases of a write that takes several commands. A write of one command is its last.
constexpr uint32_t BRENQ_BASE_DRIVER_FIRST_WRITE = 0;
constexpr uint32_t BRENQ_BASE_DRIVER_FURTHER_WRITE = 1;
constexpr uint32_t BRENQ_BASE_DRIVER_LAST_WRITE = 2;

// Probes for the size unless the adapter knows it.
VEK_STATUS _VekBrenqBaseDriverGetFlashSize(VEK_ADAPTER_HANDLE handle, uint32_t* size);

VEK_STATUS _VekBrenqBaseDriverReadFlash8(VEK_ADAPTER_HANDLE handle, uint32_t offset,
                                         uint8_t* value);
VEK_STATUS _VekBrenqBaseDriverReadFlash16(VEK_ADAPTER_HANDLE handle, uint32_t offset,
                                          uint16_t* value);
VEK_STATUS _VekBrenqBaseDriverReadFlash32(VEK_ADAPTER_HANDLE handle, uint32_t offset,
                                          uint32_t* value);
// *length is the buffer's room and becomes the size of the flash.
VEK_STATUS _VekBrenqBaseDriverReadFlashImage(VEK_ADAPTER_HANDLE handle, uint8_t* buffer,
                                             uint32_t* length,
                                             VEK_FLASH_PROGRESS_CALLBACK progress);
VEK_STATUS _VekBrenqBaseDriverReadFlashModule(VEK_ADAPTER_HANDLE handle, uint32_t module,
                                              uint32_t offset, uint8_t* buffer, uint32_t length);

// An update is an erase of the module's FPA area and a write. Only whole modules are written.
VEK_STATUS _VekBrenqBaseDriverUpdateFlashModule(VEK_ADAPTER_HANDLE handle, uint32_t module,
                                                uint32_t offset, uint8_t* data, uint32_t length);
VEK_STATUS _VekBrenqBaseDriverEraseFlashModule(VEK_ADAPTER_HANDLE handle, uint32_t module);
VEK_STATUS _VekBrenqBaseDriverWriteFlashModule(VEK_ADAPTER_HANDLE handle, uint32_t module,
                                               uint32_t offset, const uint8_t* data,
                                               uint32_t length);
// Ends a write that broke off.
VEK_STATUS _VekBrenqBaseDriverFinishNvmUpdate(VEK_ADAPTER_HANDLE handle, uint8_t module);

// Both do nothing.
VEK_STATUS _VekBrenqBaseDriverAcquireFlashOwnership(VEK_ADAPTER_HANDLE handle, uint8_t write);
VEK_STATUS _VekBrenqBaseDriverReleaseFlashOwnership(VEK_ADAPTER_HANDLE handle);

// What the base driver is doing with the flash; success when it is idle.
VEK_STATUS _VekBrenqBaseDriverReadStatus(VEK_ADAPTER_HANDLE handle);
// Until it takes the next request, which it also does in the middle of a read or a write. Succeeds
// without asking when the limit has no room for one step.
VEK_STATUS _VekBrenqBaseDriverWaitForStatus(VEK_ADAPTER_HANDLE handle, uint32_t limit_ms,
                                            uint32_t step_us);
// That wait between two requests (4 s), and after one that the flash takes long over (180 s).
VEK_STATUS _VekBrenqBaseDriverWaitUntilReady(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekBrenqBaseDriverWaitUntilComplete(VEK_ADAPTER_HANDLE handle);
