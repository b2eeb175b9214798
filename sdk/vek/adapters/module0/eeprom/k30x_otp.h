// The one-time-programmable memory (iNVM) of the K461 and K462, and filling their shadow RAM.
// Offsets count bytes; the public operations have checked them. Nothing here takes a semaphore.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

VEK_STATUS _VekK461InitializeOtp(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekK461IsOtpAvailable(VEK_ADAPTER_HANDLE handle, uint8_t* available);
VEK_STATUS _VekK461ReadOtp32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t* value);
VEK_STATUS _VekK461WriteOtp32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t value);
VEK_STATUS _VekK461GetOtpLockBit(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t* bit);
VEK_STATUS _VekK461SetOtpLockBit(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t bit);
VEK_STATUS _VekK461GetOtpProtectionStatus(VEK_ADAPTER_HANDLE handle, uint32_t* enabled);

// Clears the shadow RAM and writes the whole words of the image. A failure leaves it half done.
VEK_STATUS _VekK30xWriteShadowRamImage(VEK_ADAPTER_HANDLE handle, const uint8_t* image,
                                       uint32_t length);
