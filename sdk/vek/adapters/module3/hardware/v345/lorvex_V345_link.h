// The internal PHY of an embedded port, set up over the sideband for what lies behind it.
#pragma once
#include <cstdint>

#include "module3/hardware/lorvex_hw.h"

// ---- Its registers, by their addresses on port 0. The calls below pick the port's own.

constexpr uint32_t LORVEX_SERDES_LINK_CONTROL = 0x420C;

lorvex_status lorvex_read_serdes(lorvex_hw* hw, uint32_t reg, uint32_t* value);
lorvex_status lorvex_write_serdes(lorvex_hw* hw, uint32_t reg, uint32_t value);
lorvex_status lorvex_update_serdes(lorvex_hw* hw, uint32_t reg, uint32_t clear, uint32_t set);

lorvex_status lorvex_restart_an_internal_phy_v345em(lorvex_hw* hw);

// ---- Backplanes and SGMII

lorvex_status lorvex_setup_kr_v345em(lorvex_hw* hw, uint32_t speeds);
// These two advertise phy.advertised_speeds. The KR link of a V345A is left as it is.
lorvex_status lorvex_setup_kr_link_v345em(lorvex_hw* hw);
lorvex_status lorvex_setup_kx4_link_v345em(lorvex_hw* hw);
lorvex_status lorvex_setup_sgmii_v345em_a(lorvex_hw* hw, uint32_t speeds, bool wait);
lorvex_status lorvex_setup_sgmii_ext_phy_v345em_a(lorvex_hw* hw, uint32_t speeds, bool wait);

// ---- Fixed speeds: exactly 1 or 10 Gb/s, else LORVEX_FAIL_LINK_SETUP

lorvex_status lorvex_set_internal_link_speed_v345em(lorvex_hw* hw, uint32_t speed);
lorvex_status lorvex_set_pmd_speed_v345a(lorvex_hw* hw, uint32_t speed);
// Stops the equaliser's training, which a V345X has no partner for at a fixed speed.
lorvex_status lorvex_setup_x_internal_link_v345em(lorvex_hw* hw);

// For the identified module; with an empty cage they do nothing and succeed.
lorvex_status lorvex_setup_mac_link_sfp_v345em(lorvex_hw* hw, uint32_t speed, bool wait);
lorvex_status lorvex_setup_mac_link_sfp_v345a(lorvex_hw* hw, uint32_t speed, bool wait);
