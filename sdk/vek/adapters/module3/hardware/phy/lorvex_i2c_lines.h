// The two I2C lines, driven edge by edge: conditions, bits and bytes. The caller owns the bus.
// `control` is a working copy of the I2C control register, passed from step to step.
#pragma once
#include <cstdint>

#include "module3/hardware/lorvex_hw.h"

// Waits up to 500 us for a device that holds the clock low, then goes on regardless.
void lorvex_raise_i2c_clk(lorvex_hw* hw, uint32_t* control);
void lorvex_lower_i2c_clk(lorvex_hw* hw, uint32_t* control);
// Fails when the line does not follow a 1.
lorvex_status lorvex_set_i2c_data(lorvex_hw* hw, uint32_t* control, bool level);
// The level in *control, which the caller has just read.
bool lorvex_get_i2c_data(lorvex_hw* hw, uint32_t* control);

void lorvex_i2c_start(lorvex_hw* hw);
void lorvex_i2c_stop(lorvex_hw* hw);

lorvex_status lorvex_clock_out_i2c_bit(lorvex_hw* hw, bool bit);
bool lorvex_clock_in_i2c_bit(lorvex_hw* hw);
// Leaves the data line released, for the acknowledge.
lorvex_status lorvex_clock_out_i2c_byte(lorvex_hw* hw, uint8_t byte);
uint8_t lorvex_clock_in_i2c_byte(lorvex_hw* hw);
lorvex_status lorvex_get_i2c_ack(lorvex_hw* hw);
