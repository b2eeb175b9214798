/*
 * Keeps fuse words and their locks in storage that the caller provides. Programming changes the
 * bytes at once; BusyUntil alone stands for the time it takes, and until then further programming
 * and locking are dropped.
 */
#include "machine/parts/otp.h"

#include <bit>
#include <cstring>

#include "machine/machine.h"

namespace {

bool HasWord(const MACHINE_OTP* otp, uint32_t word) {
    // A last word that is not whole does not count: 10 bytes hold words 0 and 1.
    return word < otp->Bytes.size() / sizeof(uint32_t);
}

}  // namespace

bool MachineOtpBusy(const MACHINE_OTP* otp) { return MachineTime() < otp->BusyUntil; }

uint32_t MachineOtpRead(const MACHINE_OTP* otp, uint32_t word) {
    uint32_t value = 0;
    if (HasWord(otp, word)) std::memcpy(&value, &otp->Bytes[word * sizeof value], sizeof value);
    return value;
}

bool MachineOtpLocked(const MACHINE_OTP* otp, uint32_t lock) {
    return lock < otp->Locks.size() && otp->Locks[lock] != 0;
}

void MachineOtpProgram(MACHINE_OTP* otp, uint32_t word, uint32_t value) {
    if (MachineOtpBusy(otp) || !HasWord(otp, word)) return;
    // Zero words per lock means no locking, and the test also prevents a division by zero. With 2,
    // words 6 and 7 hang on lock 3.
    if (otp->WordsPerLock != 0 && MachineOtpLocked(otp, word / otp->WordsPerLock)) return;
    const uint32_t before = MachineOtpRead(otp, word);
    const uint32_t after = before | value;
    std::memcpy(&otp->Bytes[word * sizeof after], &after, sizeof after);
    // Only bits that newly become 1 take time: 0011 with 0110 added gives 0111, one bit.
    otp->BusyUntil = MachineTime() + otp->BitTime * std::popcount(before ^ after);
}

void MachineOtpLock(MACHINE_OTP* otp, uint32_t lock) {
    if (MachineOtpBusy(otp) || lock >= otp->Locks.size()) return;
    otp->Locks[lock] = 1;
    otp->BusyUntil = MachineTime() + otp->BitTime;
}
