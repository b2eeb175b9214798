// Link set-up on optics that can do both 10 and 1 Gb/s, and negotiate neither.
#pragma once
#include <cstdint>

#include "module3/hardware/lorvex_hw.h"

// Tries the speeds from the highest down, and returns to the highest when none gives a link.
lorvex_status lorvex_setup_mac_link_multispeed_fiber(lorvex_hw* hw, uint32_t speeds, bool wait);
// Through the two rate-select bits of an SFP+ module (SFF-8472); failures are only traced.
void lorvex_set_soft_rate_select_speed(lorvex_hw* hw, uint32_t speed);
