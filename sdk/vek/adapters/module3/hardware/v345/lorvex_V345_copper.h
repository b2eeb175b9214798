// The external 10GBASE-T PHY of the embedded variants: its link, alarms, low power and LEDs.
#pragma once
#include <cstdint>

#include "module3/hardware/lorvex_hw.h"

// ---- Link. The internal PHY must run at the speed that the external one has negotiated.

lorvex_status lorvex_ext_phy_link_up_t_V345em(lorvex_hw* hw, bool* link_up);
lorvex_status lorvex_setup_internal_phy_t_V345em(lorvex_hw* hw);  // nothing without link
lorvex_status lorvex_setup_mac_link_t_V345em(lorvex_hw* hw, uint32_t speeds, bool wait);
// The MAC sees only the link to the PHY, so the PHY is asked too.
lorvex_status lorvex_check_link_t_V345em(lorvex_hw* hw, uint32_t* speed, bool* link_up, bool wait);

// ---- Alarms and reset

// Reading clears them. A PHY that is too hot is powered down: LORVEX_FAIL_TOO_HOT.
lorvex_status lorvex_read_ext_phy_alarms_t_V345em(lorvex_hw* hw, bool* link_changed);
lorvex_status lorvex_enable_ext_phy_alarms_t_V345em(lorvex_hw* hw);
lorvex_status lorvex_handle_ext_phy_alarm_t_V345em(lorvex_hw* hw);
lorvex_status lorvex_reset_phy_t_V345em(lorvex_hw* hw);
// Lets a PHY go on that has stalled after power came.
lorvex_status lorvex_clear_ext_phy_bit_t_V345em(lorvex_hw* hw);

// ---- Low-power link-up

// The lowest speed that the partner has and eeprom.lplu_control_word allows; 0: none.
lorvex_status lorvex_get_lplu_speed_t_V345em(lorvex_hw* hw, uint32_t* speed);
// Keeps a link at that speed for the management firmware, else powers the PHY down.
lorvex_status lorvex_enter_lplu_t_V345em(lorvex_hw* hw);

// ---- The PHY's three LEDs. A failure of the PHY is not reported.

lorvex_status lorvex_led_on_t_V345em(lorvex_hw* hw, uint32_t index);
lorvex_status lorvex_led_off_t_V345em(lorvex_hw* hw, uint32_t index);
