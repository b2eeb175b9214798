/*
 * Takes and gives back the hardware locks that guard the NVM and the PHY. Both kinds end alike: a
 * bit is set and read back, and the lock is owned once it reads as set. A get that fails gives
 * back by itself what it may hold, so a put belongs after a successful get alone. The K364 pair
 * adds traces to that of the K363 and shares its flag.
 */
#include "module0/hardware/k361/dovra_K361_semaphores.h"

#include "module0/hardware/common/dovra_glue.h"

namespace {

constexpr uint32_t kSemaphorePauseUs = 50;
constexpr uint32_t kTimeoutsUntilImpatient = 3;
constexpr uint32_t kOwnershipTries = 10;
constexpr uint32_t kOwnershipPauseUs = 2'000;

void TraceMutexRelease() {
    VekDebugPrint(VEK_TRACE_HARDWARE_CODE, "Shared code requesting mutex release, we ignore");
}

}  // namespace

dovra_status dovra_get_hw_semaphore_K361(dovra_hw* hw) {
    VekTraceEntry();
    // One more than the words, so that a word_size of 0 still gives one try.
    const uint32_t tries = hw->nvm.word_size + 1;
    uint32_t& timeouts = hw->dev_spec.K361.semaphore_timeouts;
    // The first three timeouts cost the full wait each; from then on SMBI is tested just once per
    // call.
    const bool entered = VekPoll(
        POLL_ORDER::READ_THEN_PAUSE, timeouts < kTimeoutsUntilImpatient ? tries : 1,
        kSemaphorePauseUs, [&] { return (dovra_read_reg(hw, DOVRA_SWSM) & DOVRA_SWSM_SMBI) == 0; });
    // Not fatal: the count goes up, and the SOFTWARE bit below decides the result.
    if (!entered) {
        dovra_trace("Driver can't access device - SMBI bit is set.");
        ++timeouts;
    }

    const bool owned = VekPoll(POLL_ORDER::READ_THEN_PAUSE, tries, kSemaphorePauseUs, [&] {
        (void)dovra_change_nvm_reg(hw, DOVRA_SWSM, 0, DOVRA_SWSM_SOFTWARE);
        return dovra_read_reg(hw, DOVRA_SWSM) & DOVRA_SWSM_SOFTWARE;
    });
    if (owned) return DOVRA_SUCCESS;
    // SMBI may already be held from the first step, so both bits go back.
    dovra_put_hw_semaphore_K361(hw);
    return dovra_fail(DOVRA_FAIL_NVM, "Driver can't access the NVM");
}

void dovra_put_hw_semaphore_K361(dovra_hw* hw) {
    VekTraceEntry();
    dovra_give_back(hw, DOVRA_SWSM, DOVRA_SWSM_SMBI | DOVRA_SWSM_SOFTWARE);
}

dovra_status dovra_get_hw_semaphore_K363(dovra_hw* hw) {
    VekTraceEntry();
    // Ten tries 2 ms apart, about 20 ms in all.
    const bool owned =
        VekPoll(POLL_ORDER::READ_THEN_PAUSE, kOwnershipTries, kOwnershipPauseUs, [&] {
            uint32_t control = 0;
            (void)dovra_change_nvm_reg(hw, DOVRA_EXTCNF_CTRL, 0, DOVRA_EXTCNF_CTRL_SOFTWARE_FLAG);
            (void)dovra_read_nvm_reg(hw, DOVRA_EXTCNF_CTRL, &control);
            return control & DOVRA_EXTCNF_CTRL_SOFTWARE_FLAG;
        });
    if (owned) return DOVRA_SUCCESS;
    dovra_put_hw_semaphore_K363(hw);
    return dovra_fail(DOVRA_FAIL_PHY, "Driver can't access the PHY");
}

void dovra_put_hw_semaphore_K363(dovra_hw* hw) {
    VekTraceEntry();
    dovra_give_back(hw, DOVRA_EXTCNF_CTRL, DOVRA_EXTCNF_CTRL_SOFTWARE_FLAG);
}

dovra_status dovra_get_hw_semaphore_K364(dovra_hw* hw) {
    VekTraceEntry();
    VekDebugPrint(VEK_TRACE_HARDWARE_CODE, "Shared code requesting mutex acquire, we ignore");
    const dovra_status status = dovra_get_hw_semaphore_K363(hw);
    // Keeps the traces of acquire and release in pairs, since no put follows a failed get.
    if (status != DOVRA_SUCCESS) TraceMutexRelease();
    return status;
}

void dovra_put_hw_semaphore_K364(dovra_hw* hw) {
    VekTraceEntry();
    dovra_put_hw_semaphore_K363(hw);
    TraceMutexRelease();
}
