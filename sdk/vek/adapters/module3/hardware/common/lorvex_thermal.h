// The thermal sensors on the I2C bus of a V129's first port, as its EEPROM lists them.
// Every other port, and one without such a list, gives LORVEX_NOT_IMPLEMENTED.
#pragma once
#include "module3/hardware/lorvex_hw.h"

// Into the temperatures of mac.thermal_sensor_data.
lorvex_status lorvex_get_thermal_sensor_data_generic(lorvex_hw* hw);
// Gives the sensors their thresholds, and fills the rest of mac.thermal_sensor_data.
lorvex_status lorvex_init_thermal_sensor_thresh_generic(lorvex_hw* hw);
