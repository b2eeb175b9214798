// The M88 PHY of the V345A's 1 Gb/s copper ports. It has pages, and is always left on page 0.
#pragma once
#include <cstdint>

#include "module3/hardware/lorvex_hw.h"

// Registers of page 0.
constexpr uint32_t LORVEX_MII_CONTROL = 0;
constexpr uint16_t LORVEX_MII_CONTROL_RESET = 1u << 15;
constexpr uint16_t LORVEX_MII_CONTROL_AUTONEG = 1u << 12;
constexpr uint16_t LORVEX_MII_CONTROL_POWER_DOWN = 1u << 11;
constexpr uint16_t LORVEX_MII_CONTROL_RESTART = 1u << 9;
constexpr uint32_t LORVEX_MII_STATUS = 1;
constexpr uint16_t LORVEX_MII_STATUS_AUTONEG_COMPLETE = 1u << 5;
constexpr uint32_t LORVEX_MII_ADVERTISEMENT = 4;
constexpr uint32_t LORVEX_MII_PARTNER = 5;
constexpr uint16_t LORVEX_MII_ASYMMETRIC_PAUSE = 1u << 11;  // in both
constexpr uint16_t LORVEX_MII_PAUSE = 1u << 10;

// Each holds the PHY and the token for its whole sequence, and does nothing under the firmware's
// veto. The link set-up advertises phy.advertised_speeds, in full duplex.
lorvex_status lorvex_reset_phy_m88_v345em(lorvex_hw* hw);
lorvex_status lorvex_setup_phy_link_m88_v345em(lorvex_hw* hw);

// The caller holds the PHY and the token.
lorvex_status lorvex_m88_soft_reset_v345em(lorvex_hw* hw);
lorvex_status lorvex_m88_select_page0_v345em(lorvex_hw* hw);
