// What the public and the generic operations on one-time-programmable memory share.
#pragma once
#include <cstdint>

#include "vek/device.h"

// In bytes; 0 for a memory without lock bits.
constexpr uint32_t OtpLockSpan(const VEK_OTP_INFO& otp) {
    return uint32_t{otp.AccessUnitSizeInBytes} * otp.AccessUnitsPerLockBit;
}

constexpr uint32_t OtpLockCount(const VEK_OTP_INFO& otp) {
    return otp.AccessUnitsPerLockBit != 0 ? otp.SizeInAccessUnits / otp.AccessUnitsPerLockBit : 0;
}

// Traces a failure with its text, and passes `status` on.
VEK_STATUS ReportOtpResult(VEK_STATUS status);
