// Whole-memory operations on one-time-programmable memory, for the families' slots.
// The caller has validated the handle.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// By the adapter's Otp record and its word and lock-bit slots; words must have 4 bytes. The public
// operations have checked the room. The counts say how far a failed transfer came.
VEK_STATUS _VekGetOtpSize(VEK_ADAPTER_HANDLE handle, uint32_t* size);
VEK_STATUS _VekReadOtp(VEK_ADAPTER_HANDLE handle, uint8_t* data, uint32_t* length,
                       uint8_t* lock_bits, uint32_t* lock_count);
VEK_STATUS _VekWriteOtp(VEK_ADAPTER_HANDLE handle, const uint8_t* data, uint32_t* length,
                        const uint8_t* lock_bits, uint32_t* lock_count);
// The length of the first run of blank, unlocked words; the last 16 bytes do not count.
VEK_STATUS _VekGetAvailableOtpSize(VEK_ADAPTER_HANDLE handle, uint32_t* size);
