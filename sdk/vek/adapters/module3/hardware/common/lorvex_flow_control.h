// Pause frames: advertising the requested mode, resolving it with the partner, and applying it.
// The caller fills the water marks, pause time, strict mode and requested mode of hw->fc first.
#pragma once
#include <cstdint>

#include "module3/hardware/lorvex_hw.h"

bool lorvex_device_supports_autoneg_fc(lorvex_hw* hw);

lorvex_status lorvex_setup_fc_generic(lorvex_hw* hw);
lorvex_status lorvex_fc_enable_generic(lorvex_hw* hw);

// Sets fc.current_mode: the negotiated one, else the requested one.
void lorvex_fc_autoneg(lorvex_hw* hw);
// These set fc.current_mode only when they succeed.
lorvex_status lorvex_fc_autoneg_fiber(lorvex_hw* hw);
lorvex_status lorvex_fc_autoneg_backplane(lorvex_hw* hw);
lorvex_status lorvex_fc_autoneg_copper(lorvex_hw* hw);
// The last four arguments are the masks of the pause bits in the two advertisements.
lorvex_status lorvex_negotiate_fc(lorvex_hw* hw, uint32_t local_adv, uint32_t partner_adv,
                                  uint32_t local_sym, uint32_t local_asym, uint32_t partner_sym,
                                  uint32_t partner_asym);
