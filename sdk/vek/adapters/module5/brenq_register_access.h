// The controller's registers, reached through the mapped window or through the firmware.
// Offsets count bytes; one beyond the window is refused and touches nothing.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// Null when registers are reached through configuration space. `physical_address` may be null.
void* _VekBrenqGetRegisterBaseAddress(VEK_ADAPTER_HANDLE handle, uint64_t* physical_address);

// The mapped window itself. Other code calls VekReadMacRegister32 and VekWriteMacRegister32,
// which also work without one.
VEK_STATUS _VekBrenqReadMacRegister32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t* value);
VEK_STATUS _VekBrenqWriteMacRegister32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t value);

// For the MAC and PHY control registers, which the firmware guards: it makes the access, under the
// tools queue. With a blank NVM or direct register access they are accessed like any other.
VEK_STATUS _VekBrenqReadRegisterViaAdminQ(VEK_ADAPTER_HANDLE handle, uint32_t offset,
                                          uint32_t* value);
VEK_STATUS _VekBrenqWriteRegisterViaAdminQ(VEK_ADAPTER_HANDLE handle, uint32_t offset,
                                           uint32_t value);

// Maps the register window into *address unless it is mapped already. A window that cannot be
// mapped or does not answer leaves both outputs 0. They are the adapter's own fields, through
// which the window is tried.
void _VekBrenqGetMemoryAddress(VEK_ADAPTER_HANDLE handle, VEK_DEVICE* device, void** address,
                               uint64_t* physical_address);

// Whether reads through the mapped window reach the device.
VEK_STATUS _VekBrenqTestRegisterAccess(VEK_ADAPTER_HANDLE handle);

// Sets up the register window in configuration space and answers 1 when it works.
uint8_t _VekBrenqTestCsrAccessViaPciIo(VEK_ADAPTER_HANDLE handle);

// The MSI-X table is the adapter's auxiliary region.
uint32_t _VekBrenqGetMsixBarSize(VEK_ADAPTER_HANDLE handle);
void _VekBrenqMapMsixBar(VEK_ADAPTER_HANDLE handle, VEK_DEVICE* device);
