/*
 * Shares the adapter between drivers and firmware in two layers. The inner one is a semaphore of
 * two bits, SMBI against other drivers and then SWESMBI against the firmware. It is held just
 * while the outer one, the ownership bits in firmware_sync, is read and changed. An acquired
 * resource stays marked there after the semaphore is released, until lorvex_release_swfw_sync
 * clears its bits.
 */
#include "module3/hardware/common/lorvex_semaphore.h"

#include "module3/hardware/common/lorvex_glue.h"

namespace {

constexpr uint32_t FIRMWARE_BITS_SHIFT = 5;

// 2,000 tries with pauses of 50 us: about 100 ms for each of the two bits.
constexpr uint32_t kSemaphoreTries = 2'000;
constexpr uint32_t kSemaphorePauseUs = 50;
constexpr uint32_t kResourceTries = 200;
constexpr uint32_t kResourcePauseMs = 5;

}  // namespace

lorvex_status lorvex_get_eeprom_semaphore(lorvex_hw* hw) {
    VekTraceEntry();
    if (hw->mac.semaphore_bypass) return LORVEX_SUCCESS;
    const uint32_t semaphore = hw->mac_regs->software_semaphore;

    // The read itself takes SMBI: a clear bit means that it is now ours, and no write follows.
    const auto take_among_drivers = [&] {
        return (lorvex_read_reg(hw, semaphore) & LORVEX_SEMAPHORE_SMBI) == 0;
    };
    if (!VekPoll(POLL_ORDER::READ_THEN_PAUSE, kSemaphoreTries, kSemaphorePauseUs,
                 take_among_drivers)) {
        // Nobody holds it that long: its owner has died.
        lorvex_trace("Driver can't access the Eeprom - SMBI Semaphore not granted.");
        // Clears both bits whoever set them; a single further try follows.
        lorvex_release_eeprom_semaphore(hw);
        VekDelayMicroseconds(kSemaphorePauseUs);
        if (!take_among_drivers()) {
            return lorvex_fail(LORVEX_FAIL_EEPROM,
                               "Software semaphore SMBI between device drivers not granted.\n");
        }
    }

    // The bit is read back because the write alone does not show that it was granted. A failed
    // register access counts as a try in vain.
    const auto take_from_firmware = [&] {
        uint32_t value = 0;
        return lorvex_try_read_reg(hw, semaphore, &value) &&
               lorvex_try_write_reg(hw, semaphore, value | LORVEX_SEMAPHORE_SWESMBI) &&
               lorvex_try_read_reg(hw, semaphore, &value) &&
               (value & LORVEX_SEMAPHORE_SWESMBI) != 0;
    };
    if (VekPoll(POLL_ORDER::READ_THEN_PAUSE, kSemaphoreTries, kSemaphorePauseUs,
                take_from_firmware)) {
        return LORVEX_SUCCESS;
    }
    lorvex_trace("SWESMBI Software EEPROM semaphore not granted.\n");
    // SMBI was taken above and must go back too, or other drivers would be shut out.
    lorvex_release_eeprom_semaphore(hw);
    return LORVEX_FAIL_EEPROM;
}

void lorvex_release_eeprom_semaphore(lorvex_hw* hw) {
    VekTraceEntry();
    if (hw->mac.semaphore_bypass) return;
    lorvex_free_lock_bits(hw, hw->mac_regs->software_semaphore,
                          LORVEX_SEMAPHORE_SWESMBI | LORVEX_SEMAPHORE_SMBI);
    lorvex_flush(hw);
}

lorvex_status lorvex_acquire_swfw_sync(lorvex_hw* hw, uint32_t resources) {
    VekTraceEntry();
    // The firmware's bits lie 5 above the drivers': 0x1 gives the mask 0x21, so owners of 0x22
    // block it through 0x20.
    const uint32_t of_anybody = resources | resources << FIRMWARE_BITS_SHIFT;
    uint32_t taken = 0;
    for (uint32_t attempt = 0; attempt < kResourceTries; ++attempt) {
        if (lorvex_get_eeprom_semaphore(hw) != LORVEX_SUCCESS) return LORVEX_FAIL_SEMAPHORE;
        uint32_t owners = 0;
        bool got = lorvex_try_read_reg(hw, hw->mac_regs->firmware_sync, &owners);
        taken = owners & of_anybody;
        got = got && taken == 0 &&
              lorvex_try_write_reg(hw, hw->mac_regs->firmware_sync, owners | resources);
        // Released before the pause, so that the present owner can get in and clear its bits.
        lorvex_release_eeprom_semaphore(hw);
        if (got) return LORVEX_SUCCESS;
        VekDelayMilliseconds(kResourcePauseMs);
    }
    // taken holds the conflicts of the last attempt: with owners 0x22 and 0x1 wanted, 0x20 is
    // cleared and 0x2 stays.
    lorvex_release_swfw_sync(hw, taken);
    VekDelayMilliseconds(kResourcePauseMs);
    return LORVEX_FAIL_SEMAPHORE;
}

void lorvex_release_swfw_sync(lorvex_hw* hw, uint32_t resources) {
    VekTraceEntry();
    (void)lorvex_get_eeprom_semaphore(hw);
    lorvex_free_lock_bits(hw, hw->mac_regs->firmware_sync, resources);
    lorvex_release_eeprom_semaphore(hw);
}
