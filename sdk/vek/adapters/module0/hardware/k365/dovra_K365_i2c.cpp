#include "module0/hardware/k365/dovra_K365_i2c.h"

#include <initializer_list>

#include "module0/hardware/common/dovra_glue.h"
#include "module0/hardware/k365/dovra_K365_registers.h"
#include "module0/hardware/k365/dovra_K365_sync.h"

namespace {

constexpr uint32_t PINS = 0x102C;
constexpr uint32_t PINS_CLOCK_IN = 0x4000;
constexpr uint32_t PINS_CLOCK_RELEASED = 0x2000;
constexpr uint32_t PINS_DATA_IN = 0x1000;
constexpr uint32_t PINS_DATA_RELEASED = 0x0800;
constexpr uint32_t PINS_DATA_OUT = 0x0400;
constexpr uint32_t PINS_CLOCK_OUT = 0x0200;
constexpr uint32_t PINS_BIT_BANG = 0x0100;

constexpr uint8_t ADDRESS_READ = 0x01;

constexpr uint32_t kClockEdgeUs = 1;
constexpr uint32_t kDataSettleUs = 3;
constexpr uint32_t kStartSetUpUs = 5;
constexpr uint32_t kStartHoldUs = 4;
constexpr uint32_t kClockHighUs = 4;
constexpr uint32_t kClockLowUs = 5;
constexpr uint32_t kStopSetUpUs = 4;
constexpr uint32_t kBusFreeUs = 5;
constexpr uint32_t kStretchReads = 10;
constexpr uint32_t kStretchPauseUs = 1;
constexpr uint32_t kClearPulses = 9;
constexpr uint32_t kReadAttempts = 9;
constexpr uint32_t kRetryMs = 100;

uint32_t ReadPins(dovra_hw* hw) {
    uint32_t pins = 0;
    (void)dovra_read_nvm_reg(hw, PINS, &pins);
    return pins;
}

void Drive(dovra_hw* hw, uint32_t pins) {
    // Once more after a failure: with an edge missing, the device would take other bits.
    if (dovra_write_nvm_reg(hw, PINS, pins) != DOVRA_SUCCESS) dovra_write_reg(hw, PINS, pins);
    dovra_flush(hw);
}

void BeginPulse(dovra_hw* hw, uint32_t* pins) {
    dovra_raise_i2c_clk(hw, pins);
    VekDelayMicroseconds(kClockHighUs);
}

void EndPulse(dovra_hw* hw, uint32_t* pins) {
    dovra_lower_i2c_clk(hw, pins);
    VekDelayMicroseconds(kClockLowUs);
}

dovra_status StartAndSend(dovra_hw* hw, std::initializer_list<uint8_t> bytes) {
    dovra_i2c_start(hw);
    for (const uint8_t byte : bytes) {
        dovra_status status = dovra_clock_out_i2c_byte(hw, byte);
        if (status == DOVRA_SUCCESS) status = dovra_get_i2c_ack(hw);
        if (status != DOVRA_SUCCESS) return status;
    }
    return DOVRA_SUCCESS;
}

dovra_status Receive(dovra_hw* hw, uint8_t offset, uint8_t device_address, uint8_t* value) {
    const uint8_t reading = device_address | ADDRESS_READ;
    dovra_status status = StartAndSend(hw, {device_address, offset});
    if (status == DOVRA_SUCCESS) status = StartAndSend(hw, {reading});
    if (status == DOVRA_SUCCESS) status = dovra_clock_in_i2c_byte(hw, value);
    if (status == DOVRA_SUCCESS) status = dovra_clock_out_i2c_bit(hw, true);  // no acknowledge
    return status;
}

// A MAC without resource locks has no such pins either: its register is for the EEPROM.
bool TakeBus(dovra_hw* hw) {
    const auto acquire = hw->mac.ops.acquire_swfw_sync;
    return acquire != nullptr && acquire(hw, DOVRA_RESOURCE_I2C) == DOVRA_SUCCESS;
}

void GiveBusBack(dovra_hw* hw) { hw->mac.ops.release_swfw_sync(hw, DOVRA_RESOURCE_I2C); }

// While the bus is still ours: the pulses of a bus clear would hit the next owner's transfer.
void EndTransfer(dovra_hw* hw, dovra_status status) {
    if (status == DOVRA_SUCCESS) {
        dovra_i2c_stop(hw);
    } else {
        dovra_i2c_bus_clear(hw);
    }
}

}  // namespace

dovra_status dovra_read_i2c_byte_generic(dovra_hw* hw, uint8_t offset, uint8_t device_address,
                                         uint8_t* value) {
    VekTraceEntry();
    for (uint32_t attempt = 1;; ++attempt) {
        if (!TakeBus(hw)) return DOVRA_RESOURCE_BUSY;
        const dovra_status status = Receive(hw, offset, device_address, value);
        EndTransfer(hw, status);
        GiveBusBack(hw);
        if (status == DOVRA_SUCCESS) return status;
        VekDelayMilliseconds(kRetryMs);
        if (attempt == kReadAttempts) return dovra_fail(status, "I2C byte read error.");
        dovra_trace("I2C byte read error - Retrying.");
    }
}

dovra_status dovra_write_i2c_byte_generic(dovra_hw* hw, uint8_t offset, uint8_t device_address,
                                          uint8_t value) {
    VekTraceEntry();
    if (!TakeBus(hw)) return DOVRA_RESOURCE_BUSY;
    const dovra_status status = StartAndSend(hw, {device_address, offset, value});
    EndTransfer(hw, status);
    if (status != DOVRA_SUCCESS) dovra_trace("I2C byte write error.");
    GiveBusBack(hw);
    return status;
}

dovra_status dovra_set_i2c_bb(dovra_hw* hw) {
    VekTraceEntry();
    dovra_set_reg_bits(hw, DOVRA_CTRL_EXT, DOVRA_CTRL_EXT_I2C_ENABLE);
    dovra_flush(hw);
    Drive(hw, ReadPins(hw) | PINS_BIT_BANG | PINS_DATA_RELEASED | PINS_CLOCK_RELEASED);
    return DOVRA_SUCCESS;
}

void dovra_i2c_start(dovra_hw* hw) {
    VekTraceEntry();
    uint32_t pins = ReadPins(hw);
    (void)dovra_set_i2c_data(hw, &pins, true);
    dovra_raise_i2c_clk(hw, &pins);
    VekDelayMicroseconds(kStartSetUpUs);
    (void)dovra_set_i2c_data(hw, &pins, false);
    VekDelayMicroseconds(kStartHoldUs);
    EndPulse(hw, &pins);
}

void dovra_i2c_stop(dovra_hw* hw) {
    VekTraceEntry();
    uint32_t pins = ReadPins(hw);
    (void)dovra_set_i2c_data(hw, &pins, false);
    dovra_raise_i2c_clk(hw, &pins);
    VekDelayMicroseconds(kStopSetUpUs);
    (void)dovra_set_i2c_data(hw, &pins, true);
    VekDelayMicroseconds(kBusFreeUs);
}

void dovra_i2c_bus_clear(dovra_hw* hw) {
    VekTraceEntry();
    uint32_t pins = ReadPins(hw);
    dovra_i2c_start(hw);
    (void)dovra_set_i2c_data(hw, &pins, true);
    for (uint32_t pulse = 0; pulse < kClearPulses; ++pulse) {
        BeginPulse(hw, &pins);
        EndPulse(hw, &pins);
    }
    dovra_i2c_start(hw);
    dovra_i2c_stop(hw);
}

dovra_status dovra_get_i2c_ack(dovra_hw* hw) {
    VekTraceEntry();
    uint32_t pins = ReadPins(hw);
    BeginPulse(hw, &pins);
    const bool clock_is_high =
        VekPoll(POLL_ORDER::PAUSE_THEN_READ, kStretchReads, kStretchPauseUs, [&] {
            pins = ReadPins(hw);
            return pins & PINS_CLOCK_IN;
        });
    if (!clock_is_high) return DOVRA_I2C_ERROR;
    const bool acknowledged = !dovra_get_i2c_data(&pins);
    if (!acknowledged) dovra_trace("I2C ack was not received.");
    EndPulse(hw, &pins);
    return acknowledged ? DOVRA_SUCCESS : DOVRA_I2C_ERROR;
}

dovra_status dovra_clock_out_i2c_byte(dovra_hw* hw, uint8_t value) {
    VekTraceEntry();
    dovra_status status = DOVRA_SUCCESS;
    for (uint32_t bit = 8; bit-- > 0 && status == DOVRA_SUCCESS;)
        status = dovra_clock_out_i2c_bit(hw, value >> bit & 1);
    Drive(hw, ReadPins(hw) | PINS_DATA_RELEASED);  // for the acknowledge
    return status;
}

dovra_status dovra_clock_in_i2c_byte(dovra_hw* hw, uint8_t* value) {
    VekTraceEntry();
    *value = 0;
    for (uint32_t count = 0; count < 8; ++count) {
        bool bit = false;
        (void)dovra_clock_in_i2c_bit(hw, &bit);
        *value = *value << 1 | bit;
    }
    return DOVRA_SUCCESS;
}

dovra_status dovra_clock_out_i2c_bit(dovra_hw* hw, bool bit) {
    VekTraceEntry();
    uint32_t pins = ReadPins(hw);
    if (dovra_set_i2c_data(hw, &pins, bit) != DOVRA_SUCCESS) {
        return VekTraceFailure(DOVRA_I2C_ERROR, VEK_TRACE_HARDWARE_CODE,
                               "%s: I2C data was not set to %X\n", __func__, bit);
    }
    BeginPulse(hw, &pins);
    EndPulse(hw, &pins);
    return DOVRA_SUCCESS;
}

dovra_status dovra_clock_in_i2c_bit(dovra_hw* hw, bool* bit) {
    VekTraceEntry();
    uint32_t pins = ReadPins(hw);
    BeginPulse(hw, &pins);
    pins = ReadPins(hw);
    *bit = dovra_get_i2c_data(&pins);
    EndPulse(hw, &pins);
    return DOVRA_SUCCESS;
}

void dovra_raise_i2c_clk(dovra_hw* hw, uint32_t* pins) {
    VekTraceEntry();
    *pins = (*pins | PINS_CLOCK_OUT) & ~PINS_CLOCK_RELEASED;
    Drive(hw, *pins);
    VekDelayMicroseconds(kClockEdgeUs);
}

void dovra_lower_i2c_clk(dovra_hw* hw, uint32_t* pins) {
    VekTraceEntry();
    *pins &= ~(PINS_CLOCK_OUT | PINS_CLOCK_RELEASED);
    Drive(hw, *pins);
    VekDelayMicroseconds(kClockEdgeUs);
}

dovra_status dovra_set_i2c_data(dovra_hw* hw, uint32_t* pins, bool level) {
    VekTraceEntry();
    const uint32_t others = *pins & ~(PINS_DATA_OUT | PINS_DATA_RELEASED);
    Drive(hw, others | PINS_CLOCK_RELEASED | (level ? PINS_DATA_OUT : 0));
    VekDelayMicroseconds(kDataSettleUs);
    *pins = ReadPins(hw);
    if (dovra_get_i2c_data(pins) == level) return DOVRA_SUCCESS;
    return VekTraceFailure(DOVRA_I2C_ERROR, VEK_TRACE_HARDWARE_CODE,
                           "%s: Error - I2C data was not set to %X.\n", __func__, level);
}

bool dovra_get_i2c_data(const uint32_t* pins) {
    VekTraceEntry();
    return *pins & PINS_DATA_IN;
}
