// The LEDs of a 1 GbE port, for identifying it. The order of use: id_led_init works the two
// patterns out, setup_led takes the LEDs over, on, off and blink drive them, cleanup_led restores.
#pragma once
#include <cstdint>

#include "module0/hardware/dovra_hw.h"

// The NVM's four LED codes, or usual ones when it has none or cannot be read. Never fails.
dovra_status dovra_valid_led_default_generic(dovra_hw* hw, uint16_t* word);
dovra_status dovra_id_led_init_generic(dovra_hw* hw);
// DOVRA_FAIL_CONFIG unless it is the adapter's mac.ops.setup_led.
dovra_status dovra_setup_led_generic(dovra_hw* hw);
dovra_status dovra_cleanup_led_generic(dovra_hw* hw);
dovra_status dovra_blink_led_generic(dovra_hw* hw);
dovra_status dovra_led_on_generic(dovra_hw* hw);
dovra_status dovra_led_off_generic(dovra_hw* hw);

// Makes software pin 0, where a fiber port has its LED, an output of this level.
void dovra_drive_led_pin(dovra_hw* hw, bool high);
