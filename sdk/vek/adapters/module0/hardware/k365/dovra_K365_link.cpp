#include "module0/hardware/k365/dovra_K365_link.h"

#include <algorithm>

#include "module0/hardware/common/dovra_flow_control.h"
#include "module0/hardware/common/dovra_glue.h"
#include "module0/hardware/common/dovra_link.h"
#include "module0/hardware/common/dovra_manageability.h"
#include "module0/hardware/common/dovra_nvm.h"
#include "module0/hardware/common/dovra_nvm_contents.h"
#include "module0/hardware/k365/dovra_K365_phy.h"
#include "module0/hardware/k365/dovra_K365_registers.h"
#include "module0/hardware/phy/dovra_copper_link.h"
#include "module0/hardware/phy/dovra_phy.h"
#include "module0/hardware/phy/dovra_phy_registers.h"

namespace {

constexpr uint32_t CTRL_FORCED_1000_FULL = PutBits(
    DOVRA_CTRL_FORCE_DUPLEX | DOVRA_CTRL_FORCE_SPEED | DOVRA_CTRL_FULL_DUPLEX, DOVRA_CTRL_SPEED, 2);

constexpr uint32_t STATUS_2500_OVERRIDDEN = 0x2000;  // K476
constexpr uint32_t STATUS_2500_CAPABLE = 0x1000;

constexpr uint32_t SERDES_LOOPBACK_OFF = 0x0400;

constexpr uint32_t TCTL_EXT = 0x0404;
constexpr BIT_FIELD TCTL_EXT_COLLISION_DISTANCE = Bits(19, 10);

constexpr uint32_t PCS_CONFIGURATION = 0x4200;
constexpr uint32_t PCS_CONFIGURATION_ENABLE = 0x8;

// In DOVRA_PCS_LINK_CONTROL.
constexpr uint32_t PCS_AUTONEG_TIME_OUT = 0x4'0000;
constexpr uint32_t PCS_AUTONEG_RESTART = 0x2'0000;
constexpr uint32_t PCS_AUTONEG = 0x1'0000;
constexpr uint32_t PCS_FORCE_LINK = 0x20;
constexpr uint32_t PCS_FORCE_SPEED_AND_DUPLEX = 0x10;
constexpr uint32_t PCS_FORCED_FULL_DUPLEX = 0x08;
constexpr uint32_t PCS_FORCED_1000 = 0x04;
constexpr uint32_t PCS_FORCED_LINK_UP = 0x01;

// In DOVRA_PCS_LINK_STATUS.
constexpr uint32_t PCS_STATUS_FULL_DUPLEX = 0x8;
constexpr uint32_t PCS_STATUS_1000 = 0x4;
constexpr uint32_t PCS_STATUS_100 = 0x2;
constexpr uint32_t PCS_STATUS_LINK = 0x1;

constexpr uint16_t COMPATIBILITY_NO_PCS_AUTONEG = 0x4000;

constexpr uint16_t M88_COPPER_PAGE = 0;
constexpr uint16_t M88_OTHER_MEDIA_PAGE = 1;

constexpr uint32_t kCollisionDistance = 63;
constexpr uint32_t kPhyPowerUpMs = 300;
constexpr uint32_t kPowerChangeMs = 1;

constexpr uint32_t kSecondGenerationM88[] = {
    DOVRA_PHY_ID_K461_INTERNAL, VEK_PHY_ID_M88_C90, VEK_PHY_ID_M88_DC0,
    DOVRA_PHY_ID_M88E1512,      VEK_PHY_ID_M88_DF0, DOVRA_PHY_ID_M88E1543,
};

bool IsK365OrK366(const dovra_hw* hw) {
    return hw->mac.type == dovra_K365 || hw->mac.type == dovra_K366;
}

dovra_status SetUpPhy(dovra_hw* hw) {
    if (hw->phy.type == dovra_phy_ovq3) return dovra_copper_link_setup_ovq(hw);
    if (hw->phy.type == dovra_phy_K330) return dovra_copper_link_setup_K367(hw);
    if (hw->phy.type != dovra_phy_m88 && hw->phy.type != dovra_phy_K461) return DOVRA_FAIL_PHY;
    return std::ranges::count(kSecondGenerationM88, hw->phy.id) != 0
               ? dovra_copper_link_setup_m88_gen2(hw)
               : dovra_copper_link_setup_m88(hw);
}

dovra_status DecideOnNegotiation(dovra_hw* hw, uint32_t mode, bool* negotiate) {
    *negotiate = mode == DOVRA_LINK_MODE_SGMII || (mode != DOVRA_LINK_MODE_KX && hw->mac.autoneg);
    if (mode == DOVRA_LINK_MODE_SGMII || !IsK365OrK366(hw)) return DOVRA_SUCCESS;
    uint16_t word = 0;
    const dovra_status status = dovra_read_nvm_word(hw, DOVRA_NVM_COMPATIBILITY, &word);
    if (word & COMPATIBILITY_NO_PCS_AUTONEG) *negotiate = false;
    return status;
}

void AdvertisePause(dovra_hw* hw) {
    constexpr uint32_t kBoth = DOVRA_TXCW_PAUSE | DOVRA_TXCW_ASYMMETRIC_PAUSE;
    const dovra_fc_mode mode = hw->fc.requested_mode;
    uint32_t abilities = dovra_read_reg(hw, DOVRA_PCS_ADVERTISEMENT) & ~kBoth;
    if (mode == dovra_fc_rx_pause || mode == dovra_fc_full) abilities |= kBoth;
    if (mode == dovra_fc_tx_pause) abilities |= DOVRA_TXCW_ASYMMETRIC_PAUSE;
    dovra_write_reg(hw, DOVRA_PCS_ADVERTISEMENT, abilities);
}

dovra_status SelectPage(dovra_hw* hw, uint16_t page) {
    return hw->phy.ops.write_reg(hw, DOVRA_M88_PAGE, page);
}

// Leaves the page selected.
dovra_status HasLinkOnPage(dovra_hw* hw, uint16_t page, bool* link) {
    uint16_t state = 0;
    dovra_status status = SelectPage(hw, page);
    if (status == DOVRA_SUCCESS) status = hw->phy.ops.read_reg(hw, DOVRA_MII_STATUS, &state);
    *link = GetBits(state, DOVRA_MII_STATUS_LINK) != 0;
    return status;
}

}  // namespace

dovra_status dovra_setup_copper_link_K365(dovra_hw* hw) {
    VekTraceEntry();
    const uint32_t control = dovra_read_reg(hw, DOVRA_CTRL) | DOVRA_CTRL_SET_LINK_UP;
    dovra_write_reg(hw, DOVRA_CTRL, control & ~(DOVRA_CTRL_FORCE_SPEED | DOVRA_CTRL_FORCE_DUPLEX));
    if (hw->mac.type >= dovra_K330 && hw->mac.type != dovra_K476)
        dovra_clear_reg_bits(hw, DOVRA_PHY_POWER, DOVRA_PHY_POWER_GO_LINK_DISCONNECT);
    dovra_status status = dovra_setup_serdes_link_K365(hw);
    if (status != DOVRA_SUCCESS) return status;

    if (hw->dev_spec.K365.sgmii_active && !hw->phy.link_setup_disabled) {
        VekDelayMilliseconds(kPhyPowerUpMs);
        status = hw->phy.ops.phy_hw_reset(hw);
        if (status != DOVRA_SUCCESS) return dovra_fail(status, "Error resetting the PHY.");
    }
    status = SetUpPhy(hw);
    return status != DOVRA_SUCCESS ? status : dovra_setup_copper_link_generic(hw);
}

dovra_status dovra_setup_serdes_link_K365(dovra_hw* hw) {
    VekTraceEntry();
    if (!dovra_uses_pcs_K365(hw)) return DOVRA_SUCCESS;
    dovra_write_reg(hw, DOVRA_K365_SERDES_CONTROL, SERDES_LOOPBACK_OFF);
    const uint32_t extended = dovra_read_reg(hw, DOVRA_CTRL_EXT) & ~DOVRA_CTRL_EXT_MODULE_OFF;
    dovra_write_reg(hw, DOVRA_CTRL_EXT, extended);
    uint32_t control = dovra_read_reg(hw, DOVRA_CTRL) | DOVRA_CTRL_SET_LINK_UP;
    if (IsK365OrK366(hw)) control |= DOVRA_CTRL_PIN0 | DOVRA_CTRL_PIN1;
    uint32_t pcs = dovra_read_reg(hw, DOVRA_PCS_LINK_CONTROL);

    const uint32_t mode = GetBits(extended, DOVRA_CTRL_EXT_LINK_MODE);
    bool negotiate = false;
    const dovra_status status = DecideOnNegotiation(hw, mode, &negotiate);
    if (status != DOVRA_SUCCESS) return dovra_fail(status, "NVM Read Error");
    if (mode == DOVRA_LINK_MODE_SGMII) {
        pcs &= ~PCS_AUTONEG_TIME_OUT;  // the PHY tells the speed, however long it takes
    } else {
        control |= CTRL_FORCED_1000_FULL;
        pcs |= PCS_FORCED_1000 | PCS_FORCED_FULL_DUPLEX;
    }
    dovra_write_reg(hw, DOVRA_CTRL, control);

    pcs &= ~(PCS_FORCED_LINK_UP | PCS_FORCE_SPEED_AND_DUPLEX | PCS_FORCE_LINK | PCS_AUTONEG);
    if (negotiate) {
        pcs = (pcs | PCS_AUTONEG | PCS_AUTONEG_RESTART) & ~DOVRA_PCS_LINK_CONTROL_FORCE_FC;
        AdvertisePause(hw);
    } else {
        pcs |= PCS_FORCE_SPEED_AND_DUPLEX | DOVRA_PCS_LINK_CONTROL_FORCE_FC;
    }
    VekDebugPrint(VEK_TRACE_HARDWARE_CODE, "%s: Configuring %s:PCS_LCTL=0x%08X\n", __func__,
                  negotiate ? "Autoneg" : "Forced Link", pcs);
    dovra_write_reg(hw, DOVRA_PCS_LINK_CONTROL, pcs);
    if (!negotiate && !hw->dev_spec.K365.sgmii_active) (void)dovra_force_mac_fc_generic(hw);
    return DOVRA_SUCCESS;
}

dovra_status dovra_get_pcs_speed_and_duplex_K365(dovra_hw* hw, uint16_t* speed, uint16_t* duplex) {
    VekTraceEntry();
    const uint32_t pcs = dovra_read_reg(hw, DOVRA_PCS_LINK_STATUS);
    hw->mac.serdes_has_link = pcs & PCS_STATUS_LINK;
    if (!hw->mac.serdes_has_link) {
        *speed = 0;
        *duplex = 0;
        return DOVRA_SUCCESS;
    }
    *speed = pcs & PCS_STATUS_1000 ? 1000 : pcs & PCS_STATUS_100 ? 100 : 10;
    *duplex = pcs & PCS_STATUS_FULL_DUPLEX ? DOVRA_FULL_DUPLEX : DOVRA_HALF_DUPLEX;
    if (hw->mac.type != dovra_K476) return DOVRA_SUCCESS;

    const uint32_t state = dovra_read_reg(hw, DOVRA_STATUS);
    if ((state & STATUS_2500_CAPABLE) && (state & STATUS_2500_OVERRIDDEN) == 0) {
        *speed = 2500;
        *duplex = DOVRA_FULL_DUPLEX;
        VekDebugPrint(VEK_TRACE_HARDWARE_CODE, "%s: 2500 Mbs, ", __func__);
        dovra_trace("Full Duplex");
    }
    return DOVRA_SUCCESS;
}

dovra_status dovra_get_link_up_info_K365(dovra_hw* hw, uint16_t* speed, uint16_t* duplex) {
    VekTraceEntry();
    return hw->phy.media_type == dovra_media_copper
               ? dovra_get_speed_and_duplex_copper_generic(hw, speed, duplex)
               : dovra_get_pcs_speed_and_duplex_K365(hw, speed, duplex);
}

dovra_status dovra_check_for_link_K365(dovra_hw* hw) {
    VekTraceEntry();
    if (hw->phy.media_type == dovra_media_copper) return dovra_check_for_copper_link_generic(hw);
    uint16_t speed = 0;
    uint16_t duplex = 0;
    (void)dovra_get_pcs_speed_and_duplex_K365(hw, &speed, &duplex);
    hw->mac.get_link_status = !hw->mac.serdes_has_link;
    return dovra_fail(dovra_config_fc_after_link_up_generic(hw), "Error configuring flow control");
}

dovra_status dovra_check_for_link_media_swap(dovra_hw* hw) {
    VekTraceEntry();
    bool on_copper = false;
    bool on_other = false;
    dovra_status status = HasLinkOnPage(hw, M88_COPPER_PAGE, &on_copper);
    if (status == DOVRA_SUCCESS) status = HasLinkOnPage(hw, M88_OTHER_MEDIA_PAGE, &on_other);
    if (status != DOVRA_SUCCESS) return dovra_back_to_first_page_K365(hw, status);

    if (on_copper && !on_other) {
        status = dovra_back_to_first_page_K365(hw, DOVRA_SUCCESS);
        if (status == DOVRA_SUCCESS) (void)dovra_check_for_link_K365(hw);
        return status;
    }
    (void)dovra_check_for_link_K365(hw);
    return dovra_back_to_first_page_K365(hw, DOVRA_SUCCESS);
}

void dovra_power_up_serdes_link_K365(dovra_hw* hw) {
    VekTraceEntry();
    if (!dovra_uses_pcs_K365(hw)) return;
    dovra_set_reg_bits(hw, PCS_CONFIGURATION, PCS_CONFIGURATION_ENABLE);
    dovra_clear_reg_bits(hw, DOVRA_CTRL_EXT, DOVRA_CTRL_EXT_MODULE_OFF);
    dovra_flush(hw);
    VekDelayMilliseconds(kPowerChangeMs);
}

void dovra_shutdown_serdes_link_K365(dovra_hw* hw) {
    VekTraceEntry();
    if (!dovra_uses_pcs_K365(hw) || dovra_enable_mng_pass_thru(hw)) return;
    dovra_clear_reg_bits(hw, PCS_CONFIGURATION, PCS_CONFIGURATION_ENABLE);
    dovra_set_reg_bits(hw, DOVRA_CTRL_EXT, DOVRA_CTRL_EXT_MODULE_OFF);
    dovra_flush(hw);
    VekDelayMilliseconds(kPowerChangeMs);
}

void dovra_config_collision_dist_K365(dovra_hw* hw) {
    VekTraceEntry();
    const uint32_t control = dovra_read_reg(hw, TCTL_EXT);
    dovra_write_reg(hw, TCTL_EXT,
                    PutBits(control, TCTL_EXT_COLLISION_DISTANCE, kCollisionDistance));
    dovra_flush(hw);
}
