#include "module0/hardware/common/dovra_flow_control.h"

#include "module0/hardware/common/dovra_glue.h"
#include "module0/hardware/common/dovra_link.h"
#include "module0/hardware/common/dovra_nvm.h"
#include "module0/hardware/common/dovra_nvm_contents.h"
#include "module0/hardware/phy/dovra_phy_registers.h"

namespace {

constexpr BIT_FIELD INIT_CONTROL_2_PAUSE = Bits(13, 12);
constexpr uint16_t kUsualInitControl2 = 0x30F0;
constexpr dovra_fc_mode kModesOfNvm[] = {dovra_fc_none, dovra_fc_full, dovra_fc_tx_pause,
                                         dovra_fc_full};

// Where an ability word has the two pause bits.
struct PAUSE_BITS {
    uint32_t Pause;
    uint32_t Asymmetric;
};
constexpr PAUSE_BITS kCopperBits = {PutBits(0u, DOVRA_MII_ABILITY_PAUSE, 1),
                                    PutBits(0u, DOVRA_MII_ABILITY_ASYMMETRIC, 1)};
constexpr PAUSE_BITS kSerdesBits = {DOVRA_TXCW_PAUSE, DOVRA_TXCW_ASYMMETRIC_PAUSE};

constexpr const char* kModeMessages[] = {
    "Flow Control = NONE.",
    "Flow Control = Rx PAUSE frames only.",
    "Flow Control = Tx PAUSE frames only.",
    "Flow Control = FULL.",
};

dovra_fc_mode NegotiatedMode(dovra_fc_mode requested, PAUSE_BITS bits, uint32_t ours,
                             uint32_t partner) {
    const uint32_t common = ours & partner;
    // "Receive only" cannot be advertised: such a port has offered both directions.
    if (common & bits.Pause) return requested == dovra_fc_full ? dovra_fc_full : dovra_fc_rx_pause;
    if ((common & bits.Asymmetric) == 0) return dovra_fc_none;
    if (partner & bits.Pause) return dovra_fc_tx_pause;
    return ours & bits.Pause ? dovra_fc_rx_pause : dovra_fc_none;
}

void Resolve(dovra_hw* hw, PAUSE_BITS bits, uint32_t ours, uint32_t partner, const char* function) {
    hw->fc.current_mode = NegotiatedMode(hw->fc.requested_mode, bits, ours, partner);
    dovra_trace(kModeMessages[hw->fc.current_mode], function);
}

dovra_status ForceOrTrace(dovra_hw* hw, const char* function) {
    return dovra_fail(dovra_force_mac_fc_generic(hw), "Error forcing flow control settings",
                      function);
}

dovra_status ResolveOnCopper(dovra_hw* hw, const char* function) {
    const auto read = hw->phy.ops.read_reg;
    uint16_t state = 0;
    dovra_status status = read(hw, DOVRA_MII_STATUS, &state);  // some of its bits are latched
    if (status == DOVRA_SUCCESS) status = read(hw, DOVRA_MII_STATUS, &state);
    if (status != DOVRA_SUCCESS) return status;
    if (GetBits(state, DOVRA_MII_STATUS_NEGOTIATED) == 0) {
        dovra_trace("Copper PHY and Auto Neg has not completed.", function);
        return DOVRA_SUCCESS;
    }

    uint16_t ours = 0;
    uint16_t partner = 0;
    status = read(hw, DOVRA_MII_ADVERTISEMENT, &ours);
    if (status == DOVRA_SUCCESS) status = read(hw, DOVRA_MII_PARTNER_ABILITY, &partner);
    if (status != DOVRA_SUCCESS) return status;
    Resolve(hw, kCopperBits, ours, partner, function);

    uint16_t speed = 0;
    uint16_t duplex = 0;
    status = hw->mac.ops.get_link_up_info(hw, &speed, &duplex);
    if (status != DOVRA_SUCCESS)
        return dovra_fail(status, "Error getting link speed and duplex", function);
    if (duplex == DOVRA_HALF_DUPLEX) hw->fc.current_mode = dovra_fc_none;
    return ForceOrTrace(hw, function);
}

dovra_status ResolveOnSerdes(dovra_hw* hw, const char* function) {
    if ((dovra_read_reg(hw, DOVRA_PCS_LINK_STATUS) & DOVRA_PCS_LINK_STATUS_NEGOTIATED) == 0) {
        dovra_trace("PCS Auto Neg has not completed.", function);
        return DOVRA_SUCCESS;
    }
    const uint32_t ours = dovra_read_reg(hw, DOVRA_PCS_ADVERTISEMENT);
    const uint32_t partner = dovra_read_reg(hw, DOVRA_PCS_PARTNER_ABILITY);
    Resolve(hw, kSerdesBits, ours, partner, function);
    dovra_set_reg_bits(hw, DOVRA_PCS_LINK_CONTROL, DOVRA_PCS_LINK_CONTROL_FORCE_FC);
    return ForceOrTrace(hw, function);
}

}  // namespace

dovra_status dovra_set_default_fc_generic(dovra_hw* hw) {
    VekTraceEntry();
    const uint32_t section =
        hw->mac.type == dovra_K475 ? dovra_nvm_section_of_port(hw->bus.func) : 0;
    uint16_t word = 0;
    const dovra_status status = dovra_read_nvm_word(hw, section + DOVRA_NVM_INIT_CONTROL_2, &word);
    if (status != DOVRA_SUCCESS) word = kUsualInitControl2;
    hw->fc.requested_mode = kModesOfNvm[GetBits(word, INIT_CONTROL_2_PAUSE)];
    return status;
}

void dovra_adopt_requested_fc(dovra_hw* hw, const char* function) {
    hw->fc.current_mode = hw->fc.requested_mode;
    VekDebugPrint(VEK_TRACE_HARDWARE_CODE, "%s: After fix-ups FlowControl is now = %x\n", function,
                  hw->fc.current_mode);
}

dovra_status dovra_commit_fc_settings_generic(dovra_hw* hw) {
    VekTraceEntry();
    const dovra_fc_mode mode = hw->fc.current_mode;
    if (mode > dovra_fc_full)
        return dovra_fail(DOVRA_FAIL_CONFIG, "Flow control param set incorrectly");
    uint32_t word = DOVRA_TXCW_AUTONEG | DOVRA_TXCW_FULL_DUPLEX;
    if (mode != dovra_fc_none) word |= DOVRA_TXCW_ASYMMETRIC_PAUSE;
    if (mode & dovra_fc_rx_pause) word |= DOVRA_TXCW_PAUSE;
    dovra_write_reg(hw, DOVRA_TXCW, word);
    hw->mac.txcw = word;
    return DOVRA_SUCCESS;
}

dovra_status dovra_set_fc_watermarks_generic(dovra_hw* hw) {
    VekTraceEntry();
    const dovra_fc_info& fc = hw->fc;
    const bool sends_pause = fc.current_mode & dovra_fc_tx_pause;
    const uint32_t low = fc.low_water | (fc.send_xon ? DOVRA_FC_THRESHOLD_LOW_SEND_XON : 0);
    dovra_write_reg(hw, DOVRA_FC_THRESHOLD_LOW, sends_pause ? low : 0);
    dovra_write_reg(hw, DOVRA_FC_THRESHOLD_HIGH, sends_pause ? fc.high_water : 0);
    return DOVRA_SUCCESS;
}

dovra_status dovra_force_mac_fc_generic(dovra_hw* hw) {
    VekTraceEntry();
    uint32_t control = dovra_read_reg(hw, DOVRA_CTRL);
    const dovra_fc_mode mode = hw->fc.current_mode;
    VekDebugPrint(VEK_TRACE_HARDWARE_CODE, "%s: hw->fc.current_mode = %u\n", __func__, mode);
    if (mode > dovra_fc_full)
        return dovra_fail(DOVRA_FAIL_CONFIG, "Flow control param set incorrectly");
    control &= ~(DOVRA_CTRL_RX_FLOW_CONTROL | DOVRA_CTRL_TX_FLOW_CONTROL);
    if (mode & dovra_fc_rx_pause) control |= DOVRA_CTRL_RX_FLOW_CONTROL;
    if (mode & dovra_fc_tx_pause) control |= DOVRA_CTRL_TX_FLOW_CONTROL;
    dovra_write_reg(hw, DOVRA_CTRL, control);
    return DOVRA_SUCCESS;
}

dovra_status dovra_config_fc_after_link_up_generic(dovra_hw* hw) {
    VekTraceEntry();
    const bool copper = hw->phy.media_type == dovra_media_copper;
    const bool serdes = hw->phy.media_type == dovra_media_serdes;
    const bool fiber = hw->phy.media_type == dovra_media_fiber;
    // The MAC sets itself up only from a negotiation of its own that succeeded.
    if (hw->mac.autoneg_failed ? fiber || serdes : copper) {
        const dovra_status status = ForceOrTrace(hw, __func__);
        if (status != DOVRA_SUCCESS) return status;
    }
    if (copper && hw->mac.autoneg) return ResolveOnCopper(hw, __func__);
    if (serdes && hw->mac.autoneg) return ResolveOnSerdes(hw, __func__);
    return DOVRA_SUCCESS;
}
