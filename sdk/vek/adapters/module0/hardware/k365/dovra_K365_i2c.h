// The I2C bus of a K365 or later port, bit by bit on its two pins.
// Device addresses have eight bits, with bit 0 clear.
#pragma once
#include <cstdint>

#include "module0/hardware/dovra_hw.h"

constexpr dovra_status DOVRA_I2C_ERROR{19};  // positive

// Both take the bus from its other users, or give DOVRA_RESOURCE_BUSY. The read makes up to nine
// attempts 100 ms apart, the write one.
dovra_status dovra_read_i2c_byte_generic(dovra_hw* hw, uint8_t offset, uint8_t device_address,
                                         uint8_t* value);
dovra_status dovra_write_i2c_byte_generic(dovra_hw* hw, uint8_t offset, uint8_t device_address,
                                          uint8_t value);
// Takes the pins from the command engine and releases both lines.
dovra_status dovra_set_i2c_bb(dovra_hw* hw);

// ---- For a caller that holds DOVRA_RESOURCE_I2C

void dovra_i2c_start(dovra_hw* hw);
void dovra_i2c_stop(dovra_hw* hw);
void dovra_i2c_bus_clear(dovra_hw* hw);  // frees a device that is in the middle of a byte
dovra_status dovra_get_i2c_ack(dovra_hw* hw);
dovra_status dovra_clock_out_i2c_byte(dovra_hw* hw, uint8_t value);
dovra_status dovra_clock_in_i2c_byte(dovra_hw* hw, uint8_t* value);
dovra_status dovra_clock_out_i2c_bit(dovra_hw* hw, bool bit);
dovra_status dovra_clock_in_i2c_bit(dovra_hw* hw, bool* bit);

// *pins is the caller's working copy of the register.
void dovra_raise_i2c_clk(dovra_hw* hw, uint32_t* pins);
void dovra_lower_i2c_clk(dovra_hw* hw, uint32_t* pins);
dovra_status dovra_set_i2c_data(dovra_hw* hw, uint32_t* pins, bool level);
bool dovra_get_i2c_data(const uint32_t* pins);
