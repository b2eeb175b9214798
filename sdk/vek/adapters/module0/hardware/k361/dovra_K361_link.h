// The link of the K361 group, on copper, fiber and SerDes.
#pragma once
#include <cstdint>

#include "module0/hardware/dovra_hw.h"

// The values of mac.serdes_state.
constexpr uint32_t DOVRA_SERDES_DOWN = 0;
constexpr uint32_t DOVRA_SERDES_AN_PROG = 1;
constexpr uint32_t DOVRA_SERDES_AN_UP = 2;
constexpr uint32_t DOVRA_SERDES_FORCED_UP = 3;

dovra_status dovra_setup_link_K361(dovra_hw* hw);
dovra_status dovra_setup_copper_link_K361(dovra_hw* hw);
dovra_status dovra_setup_fiber_serdes_link_K361(dovra_hw* hw);
// Takes at most one step; the answer is in mac.serdes_has_link.
dovra_status dovra_check_for_serdes_link_K361(dovra_hw* hw);
