#include "storage/nvm_lock.h"

#include "registers/confirmed_read.h"
#include "vek/os.h"
#include "vek/registers.h"

namespace {

constexpr uint32_t kPatienceUs = NVM_LOCK_PATIENCE_MS * 1000;
constexpr uint32_t kPauseUs = 10'000;
constexpr uint32_t kReleasePauseUs = 1'000;
constexpr int32_t kLongestStepUs = 80'000'000;

// A lost reading would make a fresh lock look lapsed.
uint32_t ReadTimer(const NVM_LOCK& lock) {
    uint32_t now = 0;
    (void)_VekReadConfirmedMacRegister32(lock.Adapter, lock.Timer, &now);
    return now;
}

// A grant does not lapse that names no time, or more than the timer can tell from a lapsed one.
uint64_t DeadlineOf(uint64_t milliseconds, uint32_t now) {
    const uint64_t granted = milliseconds * 1000;
    return granted != 0 && granted <= INT32_MAX ? granted + now : NVM_LOCK_WITHOUT_END;
}

}  // namespace

FAMILY_STATUS _VekAcquireNvmLock(const NVM_LOCK& lock, uint32_t access, bool* waited) {
    uint64_t milliseconds = 0;
    FAMILY_STATUS status = lock.Request(lock.Hw, access, &milliseconds);
    const uint32_t start = ReadTimer(lock);
    uint32_t now = start;
    if (status != 0) {
        VekDebugPrint(VEK_TRACE_HARDWARE_CODE,
                      "NVM acquire type %d failed time_left=%llu ret=%d aq_err=%d\n", access,
                      static_cast<unsigned long long>(milliseconds), status, *lock.LastError);
    }
    if (status != 0 && milliseconds != 0) {
        if (waited != nullptr) *waited = true;
        // The count of the polls matters only when the timer stands still.
        (void)VekPoll(POLL_ORDER::PAUSE_THEN_READ, kPatienceUs / kPauseUs, kPauseUs, [&] {
            now = ReadTimer(lock);
            status = lock.Request(lock.Hw, access, &milliseconds);
            return status == 0 || milliseconds == 0 || now - start >= kPatienceUs;
        });
    }
    *lock.Deadline = status == 0 ? DeadlineOf(milliseconds, now) : 0;
    return VekTraceFailure(
        status, VEK_TRACE_HARDWARE_CODE,
        "NVM acquire timed out, wait %llu ms before trying again. status=%d aq_err=%d\n",
        static_cast<unsigned long long>(milliseconds), status, *lock.LastError);
}

FAMILY_STATUS _VekKeepNvmLock(const NVM_LOCK& lock, uint32_t access, bool* waited) {
    if (*lock.Deadline == NVM_LOCK_WITHOUT_END) return FAMILY_STATUS{0};
    if (*lock.Deadline != 0) {
        // The timer has 32 bits and wraps.
        const auto left =
            static_cast<int32_t>(static_cast<uint32_t>(*lock.Deadline) - ReadTimer(lock));
        if (left >= kLongestStepUs) return FAMILY_STATUS{0};
        // Also when it has lapsed: a step may always take longer than this adapter grants.
        _VekReleaseNvmLock(lock);
    }
    return _VekAcquireNvmLock(lock, access, waited);
}

void _VekReleaseNvmLock(const NVM_LOCK& lock) {
    *lock.Deadline = 0;
    // The others stay locked out until the firmware has answered.
    (void)VekPoll(POLL_ORDER::PAUSE_BETWEEN_READS, lock.ReleasePolls, kReleasePauseUs,
                  [&] { return lock.Release(lock.Hw); });
}
