// The temperatures of a K475 board, in mac.thermal_sensors: its own, and those of an I2C sensor
// that the NVM describes. A sensor whose NVM word or I2C access fails is passed over.
#pragma once
#include <cstdint>

#include "module0/hardware/dovra_hw.h"

constexpr uint8_t DOVRA_THERMAL_SENSOR_I2C_ADDR = 0xF8;
// Positive: any port but the first of a K475, or a sensor of another type.
constexpr dovra_status DOVRA_THERMAL_NOT_SUPPORTED{14};

// Also gives the I2C sensor its limits.
dovra_status dovra_init_thermal_sensor_thresh_generic(dovra_hw* hw);
dovra_status dovra_get_thermal_sensor_data_generic(dovra_hw* hw);
