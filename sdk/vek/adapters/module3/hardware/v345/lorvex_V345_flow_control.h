// Pause frames on the embedded variants: advertised through the internal PHY, or the M88.
#pragma once
#include "module3/hardware/lorvex_hw.h"

// Advertises only on the KR ports that can, and then switches the negotiation off.
lorvex_status lorvex_setup_fc_V345em(lorvex_hw* hw);
lorvex_status lorvex_setup_fc_backplane_v345em_a(lorvex_hw* hw);
lorvex_status lorvex_setup_fc_sgmii_v345em_a(lorvex_hw* hw);
// Only switches the negotiation off.
lorvex_status lorvex_setup_fc_fiber_v345em_a(lorvex_hw* hw);

// These set fc.current_mode: the negotiated one, else the requested one.
void lorvex_fc_autoneg_backplane_v345em_a(lorvex_hw* hw);
void lorvex_fc_autoneg_sgmii_v345em_a(lorvex_hw* hw);
void lorvex_fc_autoneg_fiber_v345em_a(lorvex_hw* hw);
