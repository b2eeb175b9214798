#include "module3/hardware/phy/lorvex_i2c.h"

#include <initializer_list>

#include "module3/hardware/common/lorvex_glue.h"
#include "module3/hardware/phy/lorvex_i2c_lines.h"
#include "module3/hardware/phy/lorvex_phy_codes.h"
#include "vek/registers.h"

namespace {

constexpr uint8_t READING = 0x01;  // in a device address, and in a combined request's first byte

// Of LORVEX_PINS, where two ports have one bus.
constexpr uint32_t PIN_BUS_GRANT = 1u << 1;
constexpr uint32_t PIN_BUS_REQUEST = 1u << 0;

constexpr uint32_t kAttempts = 10;
constexpr uint32_t kThirdGenerationAttempts = 3;
constexpr uint32_t kRetryPauseMs = 100;

bool Acquire(lorvex_hw* hw, bool lock) {
    return !lock || hw->mac.ops.acquire_swfw_sync(hw, hw->phy.phy_sync_mask) == LORVEX_SUCCESS;
}

void Release(lorvex_hw* hw, bool lock) {
    if (lock) hw->mac.ops.release_swfw_sync(hw, hw->phy.phy_sync_mask);
}

uint32_t ReadAttempts(const lorvex_hw* hw) {
    return hw->mac.type < lorvex_mac_V345 ? kAttempts : kThirdGenerationAttempts;
}

// A start, or a repeated one, and these bytes; false at the first that is not acknowledged.
bool Send(lorvex_hw* hw, std::initializer_list<uint8_t> bytes) {
    lorvex_i2c_start(hw);
    for (const uint8_t byte : bytes) {
        if (lorvex_clock_out_i2c_byte(hw, byte) != LORVEX_SUCCESS ||
            lorvex_get_i2c_ack(hw) != LORVEX_SUCCESS) {
            return false;
        }
    }
    return true;
}

bool Receive(lorvex_hw* hw, uint8_t* byte, bool acknowledge) {
    *byte = lorvex_clock_in_i2c_byte(hw);
    return lorvex_clock_out_i2c_bit(hw, !acknowledge) == LORVEX_SUCCESS;
}

// Leaves the bus idle after a transfer, and hands `succeeded` on.
bool Finish(lorvex_hw* hw, bool succeeded) {
    if (succeeded) {
        lorvex_i2c_stop(hw);
    } else {
        lorvex_i2c_bus_clear(hw);
    }
    return succeeded;
}

uint8_t Reading(uint8_t byte) { return byte | READING; }
uint8_t High(uint16_t word) { return word >> 8; }
uint8_t Low(uint16_t word) { return word & 0xFF; }
uint8_t FirstCombinedByte(uint16_t reg) { return High(reg) << 1; }

// The complement of the sum with end-around carry.
uint8_t Checksum(std::initializer_list<uint8_t> bytes) {
    uint8_t sum = 0;
    for (const uint8_t byte : bytes) sum = Low(sum + byte) + High(sum + byte);
    return ~sum;
}

bool WinSharedBus(lorvex_hw* hw, const char* function = __builtin_FUNCTION()) {
    if (!hw->phy.i2c_bus_arbitrated) return true;
    lorvex_change_pins(hw, 0, PIN_BUS_REQUEST);
    if (VekPoll(POLL_ORDER::READ_THEN_PAUSE, 200, 5'000, [hw] {
            return (lorvex_read_confirmed_reg(hw, LORVEX_PINS) & PIN_BUS_GRANT) != 0;
        })) {
        return true;
    }
    lorvex_trace("Driver can't access resource, acquiring I2C bus timeout.", function);
    return false;
}

void LeaveSharedBus(lorvex_hw* hw) {
    if (hw->phy.i2c_bus_arbitrated) lorvex_change_pins(hw, PIN_BUS_REQUEST, 0);
}

}  // namespace

// ---- Bytes

lorvex_status lorvex_read_i2c_byte_generic_int(lorvex_hw* hw, uint8_t offset, uint8_t device,
                                               uint8_t* value, bool lock) {
    VekTraceEntry();
    *value = 0;
    // A module that has just been plugged in takes its time.
    const bool looks_for_module =
        device == LORVEX_I2C_MODULE && offset == 0 && hw->phy.module_type == LORVEX_MODULE_ABSENT;
    const uint32_t attempts = looks_for_module ? kAttempts : ReadAttempts(hw);

    for (uint32_t attempt = 1; attempt <= attempts; ++attempt) {
        if (!Acquire(hw, lock)) return LORVEX_FAIL_SEMAPHORE;
        uint8_t byte = 0;
        const bool read = Finish(hw, Send(hw, {device, offset}) && Send(hw, {Reading(device)}) &&
                                         Receive(hw, &byte, false));
        Release(hw, lock);
        if (read) {
            *value = byte;
            return LORVEX_SUCCESS;
        }
        if (lock) VekDelayMilliseconds(kRetryPauseMs);
        if (attempt < attempts) lorvex_trace("I2C byte read error - Retrying.");
    }
    return lorvex_fail(LORVEX_FAIL_I2C, "I2C byte read error.");
}

lorvex_status lorvex_read_i2c_byte_locked(lorvex_hw* hw, uint8_t offset, uint8_t device,
                                          uint8_t* value) {
    VekTraceEntry();
    return lorvex_read_i2c_byte_generic_int(hw, offset, device, value, true);
}

lorvex_status lorvex_read_i2c_byte_nolock(lorvex_hw* hw, uint8_t offset, uint8_t device,
                                          uint8_t* value) {
    VekTraceEntry();
    return lorvex_read_i2c_byte_generic_int(hw, offset, device, value, false);
}

lorvex_status lorvex_write_i2c_byte_generic_int(lorvex_hw* hw, uint8_t offset, uint8_t device,
                                                uint8_t value, bool lock) {
    VekTraceEntry();
    if (!Acquire(hw, lock)) return LORVEX_FAIL_SEMAPHORE;
    const bool written = Finish(hw, Send(hw, {device, offset, value}));
    if (!written) lorvex_trace("I2C byte write error.");
    Release(hw, lock);
    return written ? LORVEX_SUCCESS : LORVEX_FAIL_I2C;
}

lorvex_status lorvex_write_i2c_byte_locked(lorvex_hw* hw, uint8_t offset, uint8_t device,
                                           uint8_t value) {
    VekTraceEntry();
    return lorvex_write_i2c_byte_generic_int(hw, offset, device, value, true);
}

lorvex_status lorvex_write_i2c_byte_nolock(lorvex_hw* hw, uint8_t offset, uint8_t device,
                                           uint8_t value) {
    VekTraceEntry();
    return lorvex_write_i2c_byte_generic_int(hw, offset, device, value, false);
}

lorvex_status lorvex_read_i2c_byte_V129(lorvex_hw* hw, uint8_t offset, uint8_t device,
                                        uint8_t* value) {
    VekTraceEntry();
    *value = 0;
    const lorvex_status status =
        WinSharedBus(hw) ? lorvex_read_i2c_byte_locked(hw, offset, device, value) : LORVEX_FAIL_I2C;
    LeaveSharedBus(hw);
    return status;
}

bool lorvex_module_answers(lorvex_hw* hw) {
    VekTraceEntry();
    bool answers = false;
    if (WinSharedBus(hw) && Acquire(hw, true)) {
        answers = Finish(hw, Send(hw, {LORVEX_I2C_MODULE}));
        Release(hw, true);
    }
    LeaveSharedBus(hw);
    return answers;
}

lorvex_status lorvex_write_i2c_byte_V129(lorvex_hw* hw, uint8_t offset, uint8_t device,
                                         uint8_t value) {
    VekTraceEntry();
    const lorvex_status status = WinSharedBus(hw)
                                     ? lorvex_write_i2c_byte_locked(hw, offset, device, value)
                                     : LORVEX_FAIL_I2C;
    LeaveSharedBus(hw);
    return status;
}

// ---- The module's memories

lorvex_status lorvex_read_i2c_eeprom_generic(lorvex_hw* hw, uint8_t offset, uint8_t* value) {
    VekTraceEntry();
    return hw->phy.ops.read_i2c_byte(hw, offset, LORVEX_I2C_MODULE, value);
}

lorvex_status lorvex_write_i2c_eeprom_generic(lorvex_hw* hw, uint8_t offset, uint8_t value) {
    VekTraceEntry();
    return hw->phy.ops.write_i2c_byte(hw, offset, LORVEX_I2C_MODULE, value);
}

lorvex_status lorvex_read_i2c_diag_page(lorvex_hw* hw, uint8_t offset, uint8_t* value) {
    VekTraceEntry();
    return hw->phy.ops.read_i2c_byte(hw, offset, LORVEX_I2C_MODULE_DIAGNOSTICS, value);
}

// ---- The combined format

lorvex_status lorvex_read_i2c_combined_generic_int(lorvex_hw* hw, uint8_t device, uint16_t reg,
                                                   uint16_t* value, bool lock) {
    VekTraceEntry();
    const uint8_t first = Reading(FirstCombinedByte(reg));
    const uint8_t checksum = Checksum({first, Low(reg)});
    const uint32_t attempts = ReadAttempts(hw);

    for (uint32_t attempt = 1; attempt <= attempts; ++attempt) {
        if (!Acquire(hw, lock)) return LORVEX_FAIL_SEMAPHORE;
        uint8_t high = 0;
        uint8_t low = 0;
        uint8_t unverified_checksum = 0;
        const bool read =
            Finish(hw, Send(hw, {device, first, Low(reg), checksum}) &&
                           Send(hw, {Reading(device)}) && Receive(hw, &high, true) &&
                           Receive(hw, &low, true) && Receive(hw, &unverified_checksum, true));
        Release(hw, lock);
        if (read) {
            *value = high << 8 | low;
            return LORVEX_SUCCESS;
        }
        if (attempt < attempts) lorvex_trace("I2C byte read combined error - Retrying.");
    }
    return lorvex_fail(LORVEX_FAIL_I2C, "I2C byte read combined error.");
}

lorvex_status lorvex_write_i2c_combined_generic_int(lorvex_hw* hw, uint8_t device, uint16_t reg,
                                                    uint16_t value, bool lock) {
    VekTraceEntry();
    const uint8_t first = FirstCombinedByte(reg);
    const uint8_t checksum = Checksum({first, Low(reg), High(value), Low(value)});
    if (!Acquire(hw, lock)) return LORVEX_FAIL_SEMAPHORE;
    const bool written =
        Finish(hw, Send(hw, {device, first, Low(reg), High(value), Low(value), checksum}));
    Release(hw, lock);
    return written ? LORVEX_SUCCESS
                   : lorvex_fail(LORVEX_FAIL_I2C, "I2C byte write combined error.");
}
