// The set-up and initialisation of a K461 or K462, with or without a flash.
// dovra_families.h declares the family's entry and dovra_get_flash_presence_k461.
#pragma once
#include <cstdint>

#include "module0/hardware/dovra_hw.h"

dovra_status dovra_init_nvm_params_k461(dovra_hw* hw);
// The NVM's four LED codes, or the usual ones of the media. Never fails.
dovra_status dovra_valid_led_default_k461(dovra_hw* hw, uint16_t* word);
dovra_status dovra_get_cfg_done_k461(dovra_hw* hw);
dovra_status dovra_init_hw_k461(dovra_hw* hw);
// Without a flash the PHY's PLL may come up unconfigured; takes the function through D3 up to five
// times to have it loaded again.
dovra_status dovra_pll_workaround_k461(dovra_hw* hw);
