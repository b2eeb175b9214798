// Which operations the third generation gets. The set-ups lie on top of each other: V344, V345,
// V345EM, then the variant's own. PHY and link operations are chosen once the PHY is known.
#pragma once
#include <cstdint>

#include "module3/hardware/lorvex_hw.h"

// In phy.mgmt_phy_select: the internal PHY speaks KR to the external one.
constexpr uint32_t LORVEX_MGMT_SELECT_INTERNAL_KR = 1u << 24;

lorvex_status lorvex_init_ops_V345EM(lorvex_hw* hw);
// Gives the status of the identification, and chooses the operations also when that failed.
lorvex_status lorvex_init_phy_ops_V345em(lorvex_hw* hw);
void lorvex_init_mac_link_ops_V345em(lorvex_hw* hw);

lorvex_status lorvex_identify_phy_v345em(lorvex_hw* hw);
// Into phy.mgmt_phy_select and phy.mdio_addr. A value that does not fit the board is only traced.
lorvex_status lorvex_read_mng_if_sel_v345em(lorvex_hw* hw);

// Judges phy.module_type. *passive_cable changes only after a success.
lorvex_status lorvex_supported_sfp_modules_V345em(lorvex_hw* hw, bool* passive_cable);
lorvex_status lorvex_identify_sfp_module_V345em(lorvex_hw* hw);
lorvex_status lorvex_setup_sfp_modules_V345em(lorvex_hw* hw);
