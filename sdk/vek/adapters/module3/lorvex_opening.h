// Opening and releasing a 10 GbE port.
#pragma once
#include <cstdint>

#include "vek/flags.h"
#include "vek/records.h"
#include "vek/status.h"

// Leaves the adapter stopped. What a failure leaves behind goes with the release.
VEK_STATUS _VekLorvexInitializeAdapter(VEK_DEVICE_LOCATION location, VEK_DEVICE* device,
                                       VEK_ADAPTER_HANDLE* handle, VEK_INIT_FLAGS flags);
// Resets the adapter only if it was opened for transmitting and receiving.
VEK_STATUS _VekLorvexReleaseAdapter(VEK_ADAPTER_HANDLE handle);

// Both outputs are 0 when the window cannot be mapped or the controller does not answer in it.
void _VekLorvexMapRegisters(VEK_ADAPTER_STRUCTURE* adapter, const VEK_DEVICE* device,
                            void** address, uint64_t* physical_address);
VEK_STATUS _VekLorvexTestRegisterAccess(VEK_ADAPTER_STRUCTURE* adapter);
void _VekLorvexMapAuxiliaryRegion(VEK_ADAPTER_STRUCTURE* adapter, const VEK_DEVICE* device);
// Stores the physical address of the flash window; 0 and VEK_NO_FLASH without one.
VEK_STATUS _VekLorvexSetFlashAddress(VEK_ADAPTER_STRUCTURE* adapter, const VEK_DEVICE* device);
