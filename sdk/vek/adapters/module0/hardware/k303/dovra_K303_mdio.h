// The PHY registers of a K303, through management frames on two pins of the control register.
// Nothing notices a PHY that is silent; only a register above 31 fails, with DOVRA_FAIL_PARAM.
#pragma once
#include <cstdint>

#include "module0/hardware/dovra_hw.h"

dovra_status dovra_read_phy_reg_K303(dovra_hw* hw, uint32_t reg, uint16_t* data);
dovra_status dovra_write_phy_reg_K303(dovra_hw* hw, uint32_t reg, uint16_t value);
