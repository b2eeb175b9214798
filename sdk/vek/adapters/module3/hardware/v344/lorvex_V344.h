// The 10GBASE-T generation: reset, start, link, LEDs and thermal sensor. The V345 builds on it.
#pragma once
#include <cstdint>

#include "module3/hardware/lorvex_hw.h"

constexpr lorvex_status LORVEX_FAIL_NO_FIRMWARE_SUBSYSTEM{-36};

lorvex_status lorvex_reset_hw_V344(lorvex_hw* hw);
lorvex_status lorvex_start_hw_V344(lorvex_hw* hw);
// Sets `bit` of the control register, and waits up to 10 microseconds for both reset bits to fall.
bool lorvex_request_mac_reset(lorvex_hw* hw, uint32_t bit);
// Whether mac.reset_flags asks for another reset; the request is used up.
bool lorvex_take_reset_request(lorvex_hw* hw);

uint32_t lorvex_get_media_type_V344(lorvex_hw* hw);
uint32_t lorvex_get_supported_physical_layer_V344(lorvex_hw* hw);
lorvex_status lorvex_get_link_capabilities_V344(lorvex_hw* hw, uint32_t* speeds, bool* autoneg);
lorvex_status lorvex_setup_mac_link_V344(lorvex_hw* hw, uint32_t speeds, bool wait);

// An LED blinks only with link, so the start forces the indication where there is none.
lorvex_status lorvex_blink_led_start_V344(lorvex_hw* hw, uint32_t index);
lorvex_status lorvex_blink_led_stop_V344(lorvex_hw* hw, uint32_t index);

// The one sensor lies in the PHY of the first port, and goes into the first entry of
// mac.thermal_sensor_data. Both need a reset before them.
lorvex_status lorvex_get_thermal_sensor_data_V344(lorvex_hw* hw);
lorvex_status lorvex_init_thermal_sensor_thresh_V344(lorvex_hw* hw);

// For the start of a V128: gives PCI Express completions a time-out where the NVM has set none.
void lorvex_pcie_control_fixup_V128(lorvex_hw* hw);
