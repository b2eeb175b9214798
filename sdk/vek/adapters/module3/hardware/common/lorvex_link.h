// The MAC's link status, its negotiation control register and the LEDs.
#pragma once
#include <cstdint>

#include "module3/hardware/lorvex_hw.h"

// From the V129 on. *speed is what the MAC says, also without link.
lorvex_status lorvex_check_mac_link_generic(lorvex_hw* hw, uint32_t* speed, bool* link_up,
                                            bool wait);
// Whether the port may report a link while its cage is empty.
bool lorvex_sfp_cage_check_needed(lorvex_hw* hw);

// These take no lock.
lorvex_status lorvex_read_autoneg_control_generic(lorvex_hw* hw, bool* locked, uint32_t* value);
lorvex_status lorvex_write_autoneg_control_generic(lorvex_hw* hw, uint32_t value, bool locked);
// The registers' first values say what the board can do, and later set-ups start from them: whoever
// changes the registers keeps them first. `control2` is 0 on the V128. False: they were kept
// before.
bool lorvex_keep_autoneg_control(lorvex_hw* hw, uint32_t control, uint32_t control2);

lorvex_status lorvex_led_on_generic(lorvex_hw* hw, uint32_t index);
lorvex_status lorvex_led_off_generic(lorvex_hw* hw, uint32_t index);
// An LED blinks only with link, so the start forces one where there is none.
lorvex_status lorvex_blink_led_start_generic(lorvex_hw* hw, uint32_t index);
lorvex_status lorvex_blink_led_stop_generic(lorvex_hw* hw, uint32_t index);
