// The speeds that a copper PHY has, and those that it advertises.
#include <span>

#include "module3/hardware/common/lorvex_glue.h"
#include "module3/hardware/lorvex_api.h"
#include "module3/hardware/phy/lorvex_phy.h"
#include "vek/registers.h"

namespace {

// PMA/PMD.
constexpr uint32_t SPEED_ABILITY = 4;
constexpr uint16_t SPEED_ABILITY_10G = 1u << 0;
constexpr uint16_t SPEED_ABILITY_1G = 1u << 4;
constexpr uint16_t SPEED_ABILITY_100M = 1u << 5;
constexpr uint32_t EXTENDED_ABILITY = 11;
constexpr uint16_t EXTENDED_10GBASE_T = 1u << 2;
constexpr uint16_t EXTENDED_1000BASE_T = 1u << 5;
constexpr uint16_t EXTENDED_100BASE_TX = 1u << 7;
// Autonegotiation.
constexpr uint32_t AUTONEG_CONTROL = 0;
constexpr uint16_t AUTONEG_RESTART = 1u << 9;
constexpr uint32_t BASE_PAGE = 0x10;
constexpr uint16_t BASE_PAGE_100_HALF = 1u << 7;
constexpr uint32_t TNX_NEXT_PAGE = 0x17;
constexpr uint32_t CONTROL_10GBASE_T = 0x20;
constexpr uint32_t VENDOR_PROVISIONING = 0xC400;
// The first vendor device.
constexpr uint32_t TNX_STATUS = 1;
constexpr uint16_t TNX_LINK_UP = 1u << 3;
constexpr uint16_t TNX_SPEED_1G = 1u << 4;

constexpr uint32_t kIntermediateSpeeds = LORVEX_SPEED_5G | LORVEX_SPEED_2_5G;
constexpr uint32_t kAllSpeeds =
    LORVEX_SPEED_10G | kIntermediateSpeeds | LORVEX_SPEED_1G | LORVEX_SPEED_100M | LORVEX_SPEED_10M;

struct ADVERTISEMENT {
    uint32_t Speed;
    uint32_t Register;
    uint16_t Bit;
    uint16_t AlsoCleared = 0;
};

constexpr ADVERTISEMENT kGenericAdvertisement[] = {
    {LORVEX_SPEED_10G, CONTROL_10GBASE_T, 0x1000},
    {LORVEX_SPEED_5G, VENDOR_PROVISIONING, 0x0800},
    {LORVEX_SPEED_2_5G, VENDOR_PROVISIONING, 0x0400},
    {LORVEX_SPEED_1G, VENDOR_PROVISIONING, 0x8000},
    {LORVEX_SPEED_100M, BASE_PAGE, 0x0100, BASE_PAGE_100_HALF},
};

constexpr ADVERTISEMENT kTnxAdvertisement[] = {
    {LORVEX_SPEED_10G, CONTROL_10GBASE_T, 0x1000},
    {LORVEX_SPEED_1G, TNX_NEXT_PAGE, 0x4000},
    {LORVEX_SPEED_100M, BASE_PAGE, 0x0100},
};

// A register that cannot be read is not written either.
void UpdateAutonegRegister(lorvex_hw* hw, uint32_t reg, uint16_t cleared, uint16_t set) {
    uint16_t value = 0;
    if (hw->phy.ops.read_phy_reg(hw, reg, LORVEX_MMD_AUTONEG, &value) != LORVEX_SUCCESS) return;
    (void)hw->phy.ops.write_phy_reg(hw, reg, LORVEX_MMD_AUTONEG, (value & ~cleared) | set);
}

void Advertise(lorvex_hw* hw, std::span<const ADVERTISEMENT> rows) {
    uint32_t supported = 0;
    bool autoneg = false;
    (void)lorvex_get_copper_link_capabilities_generic(hw, &supported, &autoneg);
    if (hw->mac.type != lorvex_mac_V345) supported &= ~kIntermediateSpeeds;
    for (const ADVERTISEMENT& row : rows) {
        if (!(supported & row.Speed)) continue;
        UpdateAutonegRegister(hw, row.Register, row.Bit | row.AlsoCleared,
                              hw->phy.advertised_speeds & row.Speed ? row.Bit : 0);
    }
    if (!lorvex_check_reset_blocked(hw)) {
        UpdateAutonegRegister(hw, AUTONEG_CONTROL, 0, AUTONEG_RESTART);
    }
}

}  // namespace

lorvex_status lorvex_setup_phy_link_generic(lorvex_hw* hw) {
    VekTraceEntry();
    Advertise(hw, kGenericAdvertisement);
    return LORVEX_SUCCESS;
}

lorvex_status lorvex_setup_phy_link_tnx(lorvex_hw* hw) {
    VekTraceEntry();
    Advertise(hw, kTnxAdvertisement);
    return LORVEX_SUCCESS;
}

lorvex_status lorvex_setup_phy_link_speed_generic(lorvex_hw* hw, uint32_t speeds, bool wait) {
    VekTraceEntry();
    hw->phy.advertised_speeds = speeds & kAllSpeeds;
    (void)lorvex_setup_phy_link(hw);
    return LORVEX_SUCCESS;
}

lorvex_status lorvex_read_phy_speed_ability(lorvex_hw* hw) {
    VekTraceEntry();
    uint16_t ability = 0;
    const lorvex_status status =
        hw->phy.ops.read_phy_reg(hw, SPEED_ABILITY, LORVEX_MMD_PMA_PMD, &ability);
    if (status != LORVEX_SUCCESS) return status;
    uint32_t& speeds = hw->phy.supported_speeds;
    if (ability & SPEED_ABILITY_10G) speeds |= LORVEX_SPEED_10G;
    if (ability & SPEED_ABILITY_1G) speeds |= LORVEX_SPEED_1G;
    if (ability & SPEED_ABILITY_100M) speeds |= LORVEX_SPEED_100M;
    if (hw->mac.type == lorvex_mac_V345) speeds |= kIntermediateSpeeds;
    if (hw->mac.type == lorvex_mac_V345EM_x || hw->mac.type == lorvex_mac_V345EM_a) {
        speeds &= ~LORVEX_SPEED_100M;
    }
    return LORVEX_SUCCESS;
}

lorvex_status lorvex_get_copper_link_capabilities_generic(lorvex_hw* hw, uint32_t* speeds,
                                                          bool* autoneg) {
    VekTraceEntry();
    *autoneg = true;
    const lorvex_status status =
        hw->phy.supported_speeds == 0 ? lorvex_read_phy_speed_ability(hw) : LORVEX_SUCCESS;
    *speeds = hw->phy.supported_speeds;
    return status;
}

uint32_t lorvex_get_copper_physical_layer(lorvex_hw* hw) {
    uint16_t ability = 0;
    (void)hw->phy.ops.read_phy_reg(hw, EXTENDED_ABILITY, LORVEX_MMD_PMA_PMD, &ability);
    return (ability & EXTENDED_10GBASE_T ? LORVEX_LAYER_10GBASE_T : 0) |
           (ability & EXTENDED_1000BASE_T ? LORVEX_LAYER_1000BASE_T : 0) |
           (ability & EXTENDED_100BASE_TX ? LORVEX_LAYER_100BASE_TX : 0);
}

lorvex_status lorvex_check_phy_link_tnx(lorvex_hw* hw, uint32_t* speed, bool* link_up) {
    VekTraceEntry();
    lorvex_status status = LORVEX_SUCCESS;
    uint16_t state = 0;
    *link_up = VekPoll(POLL_ORDER::PAUSE_THEN_READ, 10, 10, [&] {
        status = hw->phy.ops.read_phy_reg(hw, TNX_STATUS, LORVEX_MMD_VENDOR_1, &state);
        return (state & TNX_LINK_UP) != 0;
    });
    *speed = *link_up && (state & TNX_SPEED_1G) ? LORVEX_SPEED_1G : LORVEX_SPEED_10G;
    return status;
}
