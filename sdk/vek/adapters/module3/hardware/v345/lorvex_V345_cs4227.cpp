#include "module3/hardware/v345/lorvex_V345_cs4227.h"

#include "module3/hardware/common/lorvex_glue.h"

namespace {

constexpr uint16_t SCRATCH = 0x0002;
constexpr uint16_t SCRATCH_RESET_DONE = 0x5AA5;
constexpr uint16_t SCRATCH_RESET_UNDER_WAY = 0x1357;
constexpr uint16_t BOOT_STATE = 0x0181;
constexpr uint16_t BOOT_STATE_READY = 1;
constexpr uint16_t EEPROM_STATE = 0x5001;
constexpr uint16_t EEPROM_STATE_LOADED = 1u << 0;

constexpr uint8_t I2C_PORT_EXPANDER = 0xE0;
constexpr uint8_t EXPANDER_LEVELS = 1;
constexpr uint8_t EXPANDER_IS_INPUT = 3;
constexpr uint8_t EXPANDER_RESET_LINE = 1u << 1;  // active low

constexpr uint32_t kTries = 15;
constexpr uint32_t kPauseMs = 30;

lorvex_status TraceExpander(lorvex_status status, const char* function = __builtin_FUNCTION()) {
    return VekTraceFailure(status, VEK_TRACE_HARDWARE_CODE,
                           "%s: port expander access failed with %d\n\n", function, status);
}

lorvex_status PutResetLineBit(lorvex_hw* hw, uint8_t reg, bool set) {
    uint8_t value = 0;
    const lorvex_status status = lorvex_read_pe(hw, reg, &value);
    if (status != LORVEX_SUCCESS) return status;
    return lorvex_write_pe(hw, reg,
                           set ? value | EXPANDER_RESET_LINE : value & ~EXPANDER_RESET_LINE);
}

lorvex_status PulseResetLine(lorvex_hw* hw) {
    // The level comes first, so that the line does not dip when it becomes an output.
    lorvex_status status = PutResetLineBit(hw, EXPANDER_LEVELS, true);
    if (status == LORVEX_SUCCESS) status = PutResetLineBit(hw, EXPANDER_IS_INPUT, false);
    if (status == LORVEX_SUCCESS) status = PutResetLineBit(hw, EXPANDER_LEVELS, false);
    if (status != LORVEX_SUCCESS) return status;
    VekDelayMicroseconds(500);
    return PutResetLineBit(hw, EXPANDER_LEVELS, true);
}

bool Lock(lorvex_hw* hw) {
    const lorvex_status status = hw->mac.ops.acquire_swfw_sync(hw, hw->phy.phy_sync_mask);
    return VekTraceFailure(status, VEK_TRACE_HARDWARE_CODE, "%s: semaphore failed with %d\n",
                           "lorvex_check_cs4227", status) == LORVEX_SUCCESS;
}

void Unlock(lorvex_hw* hw) { hw->mac.ops.release_swfw_sync(hw, hw->phy.phy_sync_mask); }

// Waits while the other port is resetting the part. False: the lock is not held.
bool LockAndLook(lorvex_hw* hw, bool* reset_done) {
    for (uint32_t i = 0; i < kTries; i++) {
        if (Lock(hw)) {
            uint16_t scratch = 0;
            if (lorvex_read_cs4227(hw, SCRATCH, &scratch) != LORVEX_SUCCESS) return true;
            *reset_done = scratch == SCRATCH_RESET_DONE;
            if (scratch != SCRATCH_RESET_UNDER_WAY) return true;
            Unlock(hw);
        }
        VekDelayMilliseconds(kPauseMs);
    }
    return Lock(hw);
}

}  // namespace

lorvex_status lorvex_read_cs4227(lorvex_hw* hw, uint16_t reg, uint16_t* value) {
    return hw->link.ops.read_link_unlocked(hw, hw->link.addr, reg, value);
}

lorvex_status lorvex_write_cs4227(lorvex_hw* hw, uint16_t reg, uint16_t value) {
    return hw->link.ops.write_link_unlocked(hw, hw->link.addr, reg, value);
}

lorvex_status lorvex_read_pe(lorvex_hw* hw, uint8_t reg, uint8_t* value) {
    return TraceExpander(hw->phy.ops.read_i2c_byte_unlocked(hw, reg, I2C_PORT_EXPANDER, value));
}

lorvex_status lorvex_write_pe(lorvex_hw* hw, uint8_t reg, uint8_t value) {
    return TraceExpander(hw->phy.ops.write_i2c_byte_unlocked(hw, reg, I2C_PORT_EXPANDER, value));
}

lorvex_status lorvex_reset_cs4227(lorvex_hw* hw) {
    const lorvex_status status = PulseResetLine(hw);
    if (status != LORVEX_SUCCESS) return status;
    VekDelayMilliseconds(450);

    uint16_t value = 0;
    const bool ready = VekPoll(POLL_ORDER::READ_THEN_PAUSE, kTries, kPauseMs * 1000, [&] {
        return lorvex_read_cs4227(hw, BOOT_STATE, &value) == LORVEX_SUCCESS &&
               value == BOOT_STATE_READY;
    });
    if (!ready) return lorvex_fail(LORVEX_FAIL_PHY, "CS4227 reset did not complete.");
    if (lorvex_read_cs4227(hw, EEPROM_STATE, &value) != LORVEX_SUCCESS ||
        (value & EEPROM_STATE_LOADED) == 0) {
        return lorvex_fail(LORVEX_FAIL_PHY, "CS4227 EEPROM did not load successfully.");
    }
    return LORVEX_SUCCESS;
}

void lorvex_check_cs4227(lorvex_hw* hw) {
    bool reset_done = false;
    if (!LockAndLook(hw, &reset_done)) return;
    if (!reset_done) {
        const lorvex_status status = lorvex_reset_cs4227(hw);
        if (status != LORVEX_SUCCESS) {
            VekDebugPrint(VEK_TRACE_HARDWARE_CODE, "%s: CS4227 reset failed: %d\n", __func__,
                          status);
        } else {
            // The reset has held the lock for long: let the other port in before it gives up.
            (void)lorvex_write_cs4227(hw, SCRATCH, SCRATCH_RESET_UNDER_WAY);
            Unlock(hw);
            VekDelayMilliseconds(10);
            if (!Lock(hw)) return;
            (void)lorvex_write_cs4227(hw, SCRATCH, SCRATCH_RESET_DONE);
        }
    }
    Unlock(hw);
    VekDelayMilliseconds(hw->eeprom.semaphore_delay);
}
