// Setting a 1 GbE link up and watching it, on copper, fiber and SerDes.
// No link is no failure.
#pragma once
#include <cstdint>

#include "module0/hardware/dovra_hw.h"

constexpr uint16_t DOVRA_HALF_DUPLEX = 1;
constexpr uint16_t DOVRA_FULL_DUPLEX = 2;

// Works only while mac.get_link_status is set, and clears that when it sees a link; at a forced
// speed it then gives DOVRA_FAIL_CONFIG.
dovra_status dovra_check_for_copper_link_generic(dovra_hw* hw);
// With a partner that does not negotiate, the first call sets mac.autoneg_failed and the next one
// forces the link.
dovra_status dovra_check_for_fiber_link_generic(dovra_hw* hw);
dovra_status dovra_check_for_serdes_link_generic(dovra_hw* hw);

dovra_status dovra_setup_link_generic(dovra_hw* hw);
dovra_status dovra_setup_fiber_serdes_link_generic(dovra_hw* hw);
dovra_status dovra_poll_fiber_serdes_link_generic(dovra_hw* hw);  // up to 500 ms
void dovra_config_collision_dist_generic(dovra_hw* hw);

// *speed is in Mb/s.
dovra_status dovra_get_speed_and_duplex_copper_generic(dovra_hw* hw, uint16_t* speed,
                                                       uint16_t* duplex);
dovra_status dovra_get_speed_and_duplex_fiber_serdes_generic(dovra_hw* hw, uint16_t* speed,
                                                             uint16_t* duplex);
// What the status register says, traced under the name of `function`.
void dovra_read_speed_and_duplex(dovra_hw* hw, uint16_t* speed, uint16_t* duplex,
                                 const char* function = __builtin_FUNCTION());
