// Opening and releasing a 100 GbE adapter, and its registers.
// The operations of this module get a handle that the core has validated.
#pragma once
#include <cstdint>

#include "adapter.h"
#include "module7/hardware/qelt_hw.h"

// The private area is the hardware record and nothing else. Null after a failed opening.
inline qelt_hw* _VekQeltHw(VEK_ADAPTER_HANDLE handle) {
    return static_cast<qelt_hw*>(handle->PrivateData);
}

// After a failure the windows that were mapped stay so until the release.
VEK_STATUS _VekQeltInitializeAdapter(VEK_DEVICE_LOCATION location, VEK_DEVICE* device,
                                     VEK_ADAPTER_HANDLE* handle, VEK_INIT_FLAGS flags);
VEK_STATUS _VekQeltReleaseAdapter(VEK_ADAPTER_HANDLE handle);

// The family moves no packets: these three do nothing.
VEK_STATUS _VekQeltStartAdapter(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekQeltStopAdapter(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekQeltResetAdapter(VEK_ADAPTER_HANDLE handle);

uint32_t _VekQeltGetPhyType(VEK_ADAPTER_HANDLE handle);

// Maps the registers unless *address is set already; it stays null when that fails.
void _VekQeltGetMemoryAddress(VEK_ADAPTER_HANDLE handle, const VEK_DEVICE* device, void** address,
                              uint64_t* physical_address);
void* _VekQeltGetRegisterBaseAddress(VEK_ADAPTER_HANDLE handle, uint64_t* physical_address);
VEK_STATUS _VekQeltReadMacRegister32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t* value);
VEK_STATUS _VekQeltWriteMacRegister32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t value);

// Never clears a slot.
void _VekQeltFillFunctionTable(VEK_ADAPTER_HANDLE handle, VEK_INIT_FLAGS flags);
