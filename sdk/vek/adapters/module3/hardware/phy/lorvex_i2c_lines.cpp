#include "module3/hardware/phy/lorvex_i2c_lines.h"

#include "module3/hardware/common/lorvex_glue.h"
#include "module3/hardware/phy/lorvex_i2c.h"

// The output enables are active low: setting one releases its line.

namespace {

// The timing of standard mode.
constexpr uint32_t kEdgeUs = 1;
constexpr uint32_t kDataSettleUs = 3;
constexpr uint32_t kClockHighUs = 4;
constexpr uint32_t kClockLowUs = 5;
constexpr uint32_t kStartSetUpUs = 5;
constexpr uint32_t kStartHoldUs = 4;
constexpr uint32_t kStopSetUpUs = 4;
constexpr uint32_t kBusFreeUs = 5;

constexpr uint32_t kClockStretchPolls = 500;
constexpr uint32_t kAcknowledgePolls = 10;
constexpr uint32_t kClocksOfAByte = 9;

uint32_t ReadControl(lorvex_hw* hw) {
    return lorvex_read_confirmed_reg(hw, hw->mac_regs->i2c_control);
}

void WriteControl(lorvex_hw* hw, uint32_t control) {
    lorvex_write_reg(hw, hw->mac_regs->i2c_control, control);
}

void Drive(lorvex_hw* hw, uint32_t control) {
    WriteControl(hw, control);
    lorvex_flush(hw);
}

// The first half of a clock pulse in which a device drives the data line.
void RaiseClockToListen(lorvex_hw* hw) {
    const lorvex_mac_regs& bits = *hw->mac_regs;
    uint32_t control = ReadControl(hw);
    if (bits.i2c_data_enable != 0) {
        control |= bits.i2c_data_out | bits.i2c_data_enable;
        Drive(hw, control);
    }
    lorvex_raise_i2c_clk(hw, &control);
    VekDelayMicroseconds(kClockHighUs);
}

void EndPulse(lorvex_hw* hw, uint32_t* control) {
    lorvex_lower_i2c_clk(hw, control);
    VekDelayMicroseconds(kClockLowUs);
}

void PulseClock(lorvex_hw* hw, uint32_t* control) {
    lorvex_raise_i2c_clk(hw, control);
    VekDelayMicroseconds(kClockHighUs);
    EndPulse(hw, control);
}

}  // namespace

void lorvex_raise_i2c_clk(lorvex_hw* hw, uint32_t* control) {
    VekTraceEntry();
    const lorvex_mac_regs& bits = *hw->mac_regs;
    if (bits.i2c_clock_enable != 0) {
        *control |= bits.i2c_clock_enable;
        WriteControl(hw, *control);
    }
    *control |= bits.i2c_clock_out;
    for (uint32_t poll = 0; poll < kClockStretchPolls; ++poll) {
        Drive(hw, *control);
        VekDelayMicroseconds(kEdgeUs);
        if (ReadControl(hw) & bits.i2c_clock_in) return;
    }
}

void lorvex_lower_i2c_clk(lorvex_hw* hw, uint32_t* control) {
    VekTraceEntry();
    *control &= ~(hw->mac_regs->i2c_clock_out | hw->mac_regs->i2c_clock_enable);
    Drive(hw, *control);
    VekDelayMicroseconds(kEdgeUs);
}

lorvex_status lorvex_set_i2c_data(lorvex_hw* hw, uint32_t* control, bool level) {
    VekTraceEntry();
    const lorvex_mac_regs& bits = *hw->mac_regs;
    *control &= ~(bits.i2c_data_out | bits.i2c_data_enable);
    if (level) *control |= bits.i2c_data_out;
    Drive(hw, *control);
    VekDelayMicroseconds(kDataSettleUs);
    if (!level) return LORVEX_SUCCESS;

    if (bits.i2c_data_enable != 0) {
        *control |= bits.i2c_data_enable;
        Drive(hw, *control);
    }
    *control = ReadControl(hw);
    if (lorvex_get_i2c_data(hw, control)) return LORVEX_SUCCESS;
    return VekTraceFailure(LORVEX_FAIL_I2C, VEK_TRACE_HARDWARE_CODE,
                           "%s: Error - I2C data was not set to %X.\n\n", __func__, level);
}

bool lorvex_get_i2c_data(lorvex_hw* hw, uint32_t* control) {
    VekTraceEntry();
    const lorvex_mac_regs& bits = *hw->mac_regs;
    if (bits.i2c_data_enable != 0) {
        *control |= bits.i2c_data_enable;
        Drive(hw, *control);
        VekDelayMicroseconds(kEdgeUs);
    }
    return *control & bits.i2c_data_in;
}

void lorvex_i2c_start(lorvex_hw* hw) {
    VekTraceEntry();
    uint32_t control = ReadControl(hw) | hw->mac_regs->i2c_bit_bang_enable;
    (void)lorvex_set_i2c_data(hw, &control, true);
    lorvex_raise_i2c_clk(hw, &control);
    VekDelayMicroseconds(kStartSetUpUs);
    (void)lorvex_set_i2c_data(hw, &control, false);
    VekDelayMicroseconds(kStartHoldUs);
    EndPulse(hw, &control);
}

void lorvex_i2c_stop(lorvex_hw* hw) {
    VekTraceEntry();
    const lorvex_mac_regs& bits = *hw->mac_regs;
    uint32_t control = ReadControl(hw);
    (void)lorvex_set_i2c_data(hw, &control, false);
    lorvex_raise_i2c_clk(hw, &control);
    VekDelayMicroseconds(kStopSetUpUs);
    (void)lorvex_set_i2c_data(hw, &control, true);
    VekDelayMicroseconds(kBusFreeUs);

    const uint32_t enables = bits.i2c_data_enable | bits.i2c_clock_enable;
    if ((enables | bits.i2c_bit_bang_enable) != 0) {
        Drive(hw, (control & ~bits.i2c_bit_bang_enable) | enables);
    }
}

lorvex_status lorvex_clock_out_i2c_bit(lorvex_hw* hw, bool bit) {
    VekTraceEntry();
    uint32_t control = ReadControl(hw);
    if (lorvex_set_i2c_data(hw, &control, bit) != LORVEX_SUCCESS) {
        return VekTraceFailure(LORVEX_FAIL_I2C, VEK_TRACE_HARDWARE_CODE,
                               "%s: I2C data was not set to %X\n\n", __func__, bit);
    }
    PulseClock(hw, &control);
    return LORVEX_SUCCESS;
}

bool lorvex_clock_in_i2c_bit(lorvex_hw* hw) {
    VekTraceEntry();
    RaiseClockToListen(hw);
    uint32_t control = ReadControl(hw);
    const bool bit = lorvex_get_i2c_data(hw, &control);
    EndPulse(hw, &control);
    return bit;
}

lorvex_status lorvex_clock_out_i2c_byte(lorvex_hw* hw, uint8_t byte) {
    VekTraceEntry();
    lorvex_status status = LORVEX_SUCCESS;
    for (uint8_t bit = 0x80; bit != 0 && status == LORVEX_SUCCESS; bit >>= 1) {
        status = lorvex_clock_out_i2c_bit(hw, byte & bit);
    }
    Drive(hw, ReadControl(hw) | hw->mac_regs->i2c_data_out | hw->mac_regs->i2c_data_enable);
    return status;
}

uint8_t lorvex_clock_in_i2c_byte(lorvex_hw* hw) {
    VekTraceEntry();
    uint8_t byte = 0;
    for (uint32_t bit = 0; bit < 8; ++bit) byte = byte << 1 | lorvex_clock_in_i2c_bit(hw);
    return byte;
}

lorvex_status lorvex_get_i2c_ack(lorvex_hw* hw) {
    VekTraceEntry();
    RaiseClockToListen(hw);
    uint32_t control = 0;
    bool acknowledged = false;
    for (uint32_t poll = 0; poll < kAcknowledgePolls && !acknowledged; ++poll) {
        control = ReadControl(hw);
        acknowledged = !lorvex_get_i2c_data(hw, &control);
        VekDelayMicroseconds(kEdgeUs);
    }
    if (!acknowledged) lorvex_trace("I2C ack was not received.");
    EndPulse(hw, &control);
    return acknowledged ? LORVEX_SUCCESS : LORVEX_FAIL_I2C;
}

void lorvex_i2c_bus_clear(lorvex_hw* hw) {
    VekTraceEntry();
    lorvex_i2c_start(hw);
    uint32_t control = ReadControl(hw);
    (void)lorvex_set_i2c_data(hw, &control, true);
    for (uint32_t pulse = 0; pulse < kClocksOfAByte; ++pulse) PulseClock(hw, &control);
    lorvex_i2c_start(hw);
    lorvex_i2c_stop(hw);
}
