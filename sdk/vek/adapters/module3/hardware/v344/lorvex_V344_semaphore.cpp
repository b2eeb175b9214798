/*
 * Shares the chip's resources with firmware, hardware and other drivers through ownership bits in
 * one register. That register is changed under two locks, the software semaphore outside and
 * REGSMP inside, which are held only for a short read and write and not while waiting for a
 * resource. Acquire retries for about a second and then leaves the decision to DealWithStuckOwner.
 * The count mac.eeprom_holds lets one owner take the EEPROM again without waiting for itself.
 */
#include "module3/hardware/v344/lorvex_V344_semaphore.h"

#include "module3/hardware/common/lorvex_glue.h"

namespace {

// mac_regs->firmware_sync
constexpr uint32_t SYNC_REGSMP = 1u << 31;  // guards the register itself; reading 0 takes it
constexpr uint32_t SYNC_HARDWARE_EEPROM = 1u << 4;
constexpr uint32_t SYNC_EEPROM_PHYS_AND_LINK = 0xF;
constexpr uint32_t SYNC_SOFTWARE =
    LORVEX_RESOURCE_I2C | LORVEX_RESOURCE_HOST_INTERFACE | SYNC_EEPROM_PHYS_AND_LINK;

constexpr uint32_t kTries = 200;
constexpr uint32_t kPauseMs = 5;

// A bit that reads 0 was free and is now ours, so a successful read must be followed by a release.
bool TakeByReading(lorvex_hw* hw, uint32_t reg, uint32_t bit) {
    return VekPoll(POLL_ORDER::READ_THEN_PAUSE, 2000, 50,
                   [&] { return (lorvex_read_reg(hw, reg) & bit) == 0; });
}

// The bits by which firmware and hardware claim these resources.
uint32_t RivalBits(uint32_t resources) {
    // I2C 0x1800 gives 0x6000 and resource 0x4 gives 0x80. The host interface has no rival bits,
    // so only software can keep it busy.
    return (resources & SYNC_EEPROM_PHYS_AND_LINK) << 5 | (resources & LORVEX_RESOURCE_I2C) << 2 |
           (resources & LORVEX_RESOURCE_EEPROM ? SYNC_HARDWARE_EEPROM : 0);
}

lorvex_status DealWithStuckOwner(lorvex_hw* hw, uint32_t software) {
    if (lorvex_get_swfw_sync_semaphore(hw) != LORVEX_SUCCESS) return LORVEX_FAIL_SEMAPHORE;
    const uint32_t reg = hw->mac_regs->firmware_sync;
    uint32_t owners = 0;
    const bool known = lorvex_try_read_reg(hw, reg, &owners);
    // Firmware or hardware is overruled by adding our bits; theirs stay set. Wanting 0x1 with 0x10
    // in the register leaves 0x11.
    if (known && (owners & RivalBits(software)) != 0) {
        const bool taken = lorvex_try_write_reg(hw, reg, owners | software);
        lorvex_release_swfw_sync_semaphore(hw);
        VekDelayMilliseconds(kPauseMs);
        return taken ? LORVEX_SUCCESS : LORVEX_FAIL_SEMAPHORE;
    }
    if (owners & software) {
        // Wanting 0x2 with owners 0x1C0B clears 0xF and leaves 0x1C00; the I2C bits go only if
        // they were asked for. The call still fails, and the cleared bits serve the next attempt.
        const uint32_t stale =
            SYNC_EEPROM_PHYS_AND_LINK | (software & LORVEX_RESOURCE_I2C ? LORVEX_RESOURCE_I2C : 0);
        lorvex_write_reg(hw, reg, owners & ~stale);
    }
    lorvex_release_swfw_sync_semaphore(hw);
    return LORVEX_FAIL_SEMAPHORE;
}

lorvex_status Acquire(lorvex_hw* hw, uint32_t software) {
    const uint32_t reg = hw->mac_regs->firmware_sync;
    for (uint32_t i = 0; i < kTries; i++) {
        // Looking and claiming happen under the same locks, so two drivers cannot both find a
        // resource free. Without the locks there is no retry.
        if (lorvex_get_swfw_sync_semaphore(hw) != LORVEX_SUCCESS) return LORVEX_FAIL_SEMAPHORE;
        uint32_t owners = 0;
        const bool taken = lorvex_try_read_reg(hw, reg, &owners) &&
                           (owners & (software | RivalBits(software))) == 0 &&
                           lorvex_try_write_reg(hw, reg, owners | software);
        // Released before the pause, or the present owner could not get in to give its resource
        // back.
        lorvex_release_swfw_sync_semaphore(hw);
        if (taken) return LORVEX_SUCCESS;
        VekDelayMilliseconds(kPauseMs);
    }
    // Returns before anyone's bits are dropped, since a host interface in use is not taken over.
    if (software == LORVEX_RESOURCE_HOST_INTERFACE) {
        return lorvex_fail(LORVEX_FAIL_SEMAPHORE, "Failed to get SW only semaphore");
    }
    return DealWithStuckOwner(hw, software);
}

}  // namespace

lorvex_status lorvex_get_swfw_sync_semaphore(lorvex_hw* hw) {
    VekTraceEntry();
    if (!hw->mac.semaphore_bypass &&
        !TakeByReading(hw, hw->mac_regs->software_semaphore, LORVEX_SEMAPHORE_SMBI)) {
        // Nobody holds it that long: its release was lost, or its owner has died.
        lorvex_free_lock_bits(hw, hw->mac_regs->software_semaphore, LORVEX_SEMAPHORE_SMBI);
        return lorvex_fail(LORVEX_FAIL_EEPROM,
                           "Software semaphore SMBI between device drivers not granted.\n");
    }
    if (TakeByReading(hw, hw->mac_regs->firmware_sync, SYNC_REGSMP)) return LORVEX_SUCCESS;
    lorvex_trace("REGSMP Software NVM semaphore not granted.\n");
    // Gives the outer lock back too, so a failure leaves neither of them taken.
    lorvex_release_swfw_sync_semaphore(hw);
    return LORVEX_FAIL_EEPROM;
}

void lorvex_release_swfw_sync_semaphore(lorvex_hw* hw) {
    VekTraceEntry();
    lorvex_free_lock_bits(hw, hw->mac_regs->firmware_sync, SYNC_REGSMP);
    if (!hw->mac.semaphore_bypass) {
        lorvex_free_lock_bits(hw, hw->mac_regs->software_semaphore, LORVEX_SEMAPHORE_SMBI);
    }
    lorvex_flush(hw);
}

void lorvex_init_swfw_sync_V344(lorvex_hw* hw) {
    VekTraceEntry();
    (void)lorvex_get_swfw_sync_semaphore(hw);
    lorvex_release_swfw_sync_semaphore(hw);
}

// Who owns the flash has the EEPROM's resource already; its own word accesses would wait for it.
lorvex_status lorvex_acquire_swfw_sync_V344(lorvex_hw* hw, uint32_t resources) {
    VekTraceEntry();
    // Only a request for the EEPROM alone can nest. An outer hold makes the count 1, a word access
    // inside makes it 2, and its release goes back to 1 without touching the register.
    const bool held = resources == LORVEX_RESOURCE_EEPROM && hw->mac.eeprom_holds != 0;
    const lorvex_status status = held ? LORVEX_SUCCESS : Acquire(hw, resources & SYNC_SOFTWARE);
    if (status == LORVEX_SUCCESS && (resources & LORVEX_RESOURCE_EEPROM)) hw->mac.eeprom_holds++;
    return status;
}

void lorvex_release_swfw_sync_V344(lorvex_hw* hw, uint32_t resources) {
    VekTraceEntry();
    if (resources == LORVEX_RESOURCE_EEPROM && hw->mac.eeprom_holds > 1) {
        hw->mac.eeprom_holds--;
        return;
    }
    // The last release, or one that names other resources as well, ends the hold and clears the
    // bits.
    if (resources & LORVEX_RESOURCE_EEPROM) hw->mac.eeprom_holds = 0;
    const uint32_t reg = hw->mac_regs->firmware_sync;
    const uint32_t software = resources & SYNC_SOFTWARE;
    // Also without the locks: bits that stay set would shut everybody out.
    (void)lorvex_get_swfw_sync_semaphore(hw);
    lorvex_free_lock_bits(hw, reg, software);
    // A lost write would keep the host interface until power is lost.
    if ((lorvex_read_reg(hw, reg) & software) != 0) lorvex_free_lock_bits(hw, reg, software);
    lorvex_release_swfw_sync_semaphore(hw);
}
