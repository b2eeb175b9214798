// The lock under which the firmware of an adapter lets one agent at a time at its NVM, mostly for a
// limited time. A family says how its firmware is asked, and gets its own statuses back.
#pragma once
#include <cstdint>

#include "family_status.h"
#include "vek/records.h"

constexpr uint32_t NVM_LOCK_PATIENCE_MS = 18'000;
constexpr uint64_t NVM_LOCK_WITHOUT_END = UINT64_MAX;  // a deadline that never comes

struct NVM_LOCK {
    void* Hw;
    // *milliseconds is the time granted or left to the other owner; untouched when none is named.
    FAMILY_STATUS (*Request)(void* hw, uint32_t access, uint64_t* milliseconds);
    bool (*Release)(void* hw);  // whether the firmware has answered
    VEK_ADAPTER_HANDLE Adapter;
    uint32_t Timer;             // a register that counts microseconds, and wraps
    const uint32_t* LastError;  // the firmware's own, for the trace
    uint32_t ReleasePolls;
    // The timer when the grant ends, not reduced to 32 bits; 0 while the lock is not held.
    uint64_t* Deadline;
};

// Waits for another owner, and then sets *waited, which may be null.
FAMILY_STATUS _VekAcquireNvmLock(const NVM_LOCK& lock, uint32_t access, bool* waited = nullptr);
// Before every step of long work: gives the lock back and takes it again when little time is left,
// or none. When that had to wait, the other owner may have changed what the work has written.
FAMILY_STATUS _VekKeepNvmLock(const NVM_LOCK& lock, uint32_t access, bool* waited);
void _VekReleaseNvmLock(const NVM_LOCK& lock);
