// What a port of the embedded V345X and V345A is wired to. Its device ID tells.
#pragma once
#include <cstdint>

#include "module3/hardware/lorvex_hw.h"

enum class lorvex_role {
    NONE,  // also every device that is not embedded
    X_KR_FIRST,
    X_KR_SECOND,
    X_KX4,
    X_SFP,  // through a CS4227
    X_COPPER_FIRST,
    X_COPPER_SECOND,
    A_KR,
    A_SGMII,
    A_SFP_FIRST,
    A_SFP_SECOND,  // through an external PHY on MDIO
    A_FIBER_FIRST,
    A_FIBER_SECOND,
    A_COPPER_10G,
    A_COPPER_1G,
};

lorvex_role lorvex_role_of(const lorvex_hw* hw);

template <typename... Roles>
bool lorvex_has_role(const lorvex_hw* hw, Roles... roles) {
    const lorvex_role role = lorvex_role_of(hw);
    return ((role == roles) || ...);
}

// Also sets phy.type on an SGMII backplane, which has no PHY to identify.
uint32_t lorvex_get_media_type_V345em(lorvex_hw* hw);

// The silicon revision of a V345X, from its fuses. Only revision 0 has low-power link-up, and only
// the later ones have energy-efficient Ethernet.
uint32_t lorvex_fused_revision_v345em(lorvex_hw* hw);
