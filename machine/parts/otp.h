// One-time-programmable memory of 32-bit words with lock bits, for device models to put behind
// their registers. Blank bits are 0 and only ever go to 1; so do the lock bits.
// The part works on storage that it is given and reads the machine's clock. It takes no lock: call
// it under the lock of the model that owns it.
#pragma once
#include <cstdint>
#include <span>

struct MACHINE_OTP {
    std::span<uint8_t> Bytes;  // each word low byte first
    std::span<uint8_t> Locks;  // 0 or 1 each; words behind the last one's span cannot be locked
    uint32_t WordsPerLock = 2;
    uint64_t BitTime = 10;  // microseconds for each bit that is programmed
    uint64_t BusyUntil = 0;
};

// While bits are being programmed, further programming is ignored.
bool MachineOtpBusy(const MACHINE_OTP* otp);

// Words and locks that the part does not have read as 0 and take nothing.
uint32_t MachineOtpRead(const MACHINE_OTP* otp, uint32_t word);
bool MachineOtpLocked(const MACHINE_OTP* otp, uint32_t lock);

// Adds the ones of `value`. A locked word stays as it is, and the part does not tell.
void MachineOtpProgram(MACHINE_OTP* otp, uint32_t word, uint32_t value);
void MachineOtpLock(MACHINE_OTP* otp, uint32_t lock);
