#include "module0/hardware/common/dovra_link.h"

#include "module0/hardware/common/dovra_flow_control.h"
#include "module0/hardware/common/dovra_glue.h"
#include "module0/hardware/phy/dovra_copper_link.h"
#include "module0/hardware/phy/dovra_phy_status.h"

namespace {

constexpr uint32_t kCollisionDistance = 63;
constexpr uint32_t kLinkReads = 50;
constexpr uint32_t kLinkPauseUs = 10'000;
constexpr uint32_t kAfterLinkResetMs = 1;
constexpr uint32_t kSymbolSettleUs = 10;

struct SERIAL_LINK {
    uint32_t Control;
    bool HasLink;
    bool PartnerNegotiates;
};

SERIAL_LINK ReadSerialLink(dovra_hw* hw) {
    const uint32_t control = dovra_read_reg(hw, DOVRA_CTRL);
    const uint32_t status = dovra_read_reg(hw, DOVRA_STATUS);
    const uint32_t received = dovra_read_reg(hw, DOVRA_RXCW);
    return {control, (status & DOVRA_STATUS_LINK_UP) != 0,
            (received & DOVRA_RXCW_CONFIGURATION) != 0};
}

bool NeedsForcing(const SERIAL_LINK& link) { return !link.HasLink && !link.PartnerNegotiates; }

bool IsForcedNeedlessly(const SERIAL_LINK& link) {
    return (link.Control & DOVRA_CTRL_SET_LINK_UP) && link.PartnerNegotiates;
}

dovra_status ForceLink(dovra_hw* hw, const char* function = __builtin_FUNCTION()) {
    dovra_trace("NOT Rx'ing /C/, disable AutoNeg and force link.", function);
    dovra_write_reg(hw, DOVRA_TXCW, hw->mac.txcw & ~DOVRA_TXCW_AUTONEG);
    dovra_set_reg_bits(hw, DOVRA_CTRL, DOVRA_CTRL_SET_LINK_UP | DOVRA_CTRL_FULL_DUPLEX);
    return dovra_fail(dovra_config_fc_after_link_up_generic(hw), "Error configuring flow control",
                      function);
}

void StopForcingLink(dovra_hw* hw, const SERIAL_LINK& link,
                     const char* function = __builtin_FUNCTION()) {
    dovra_trace("Rx'ing /C/, enable AutoNeg and stop forcing link.", function);
    dovra_write_reg(hw, DOVRA_TXCW, hw->mac.txcw);
    dovra_write_reg(hw, DOVRA_CTRL, link.Control & ~DOVRA_CTRL_SET_LINK_UP);
    hw->mac.serdes_has_link = true;
}

bool IsNegotiationOn(dovra_hw* hw) { return dovra_read_reg(hw, DOVRA_TXCW) & DOVRA_TXCW_AUTONEG; }

uint32_t ReadSettledWord(dovra_hw* hw) {
    VekDelayMicroseconds(kSymbolSettleUs);
    return dovra_read_reg(hw, DOVRA_RXCW);
}

void NoteSerdesLink(dovra_hw* hw, bool has_link, const char* text, const char* function) {
    hw->mac.serdes_has_link = has_link;
    dovra_trace(text, function);
}

// Invalid symbols leave the question open.
void JudgeForcedSerdes(dovra_hw* hw, const char* function = __builtin_FUNCTION()) {
    const uint32_t received = ReadSettledWord(hw);
    if ((received & DOVRA_RXCW_IN_SYNC) == 0) {
        NoteSerdesLink(hw, false, "SERDES: Link down - force failed.", function);
    } else if ((received & DOVRA_RXCW_INVALID_SYMBOL) == 0) {
        NoteSerdesLink(hw, true, "SERDES: Link up - forced.", function);
    }
}

void JudgeNegotiatedSerdes(dovra_hw* hw, const char* function = __builtin_FUNCTION()) {
    if ((dovra_read_reg(hw, DOVRA_STATUS) & DOVRA_STATUS_LINK_UP) == 0) {
        return NoteSerdesLink(hw, false, "SERDES: Link down - autoneg failed", function);
    }
    const uint32_t received = ReadSettledWord(hw);
    if ((received & DOVRA_RXCW_IN_SYNC) == 0) {
        NoteSerdesLink(hw, false, "SERDES: Link down - no sync.", function);
    } else if (received & DOVRA_RXCW_INVALID_SYMBOL) {
        NoteSerdesLink(hw, false, "SERDES: Link down - invalid codewords detected in autoneg.",
                       function);
    } else {
        NoteSerdesLink(hw, true, "SERDES: Link up - autoneg completed successfully.", function);
    }
}

}  // namespace

dovra_status dovra_check_for_copper_link_generic(dovra_hw* hw) {
    VekTraceEntry();
    if (!hw->mac.get_link_status) return DOVRA_SUCCESS;
    bool link = false;
    const dovra_status status = dovra_phy_has_link_generic(hw, 1, 0, &link);
    if (status != DOVRA_SUCCESS || !link) return status;

    hw->mac.get_link_status = false;
    (void)dovra_check_downshift_generic(hw);
    if (!hw->mac.autoneg) return DOVRA_FAIL_CONFIG;
    hw->mac.ops.config_collision_dist(hw);
    return dovra_fail(dovra_config_fc_after_link_up_generic(hw), "Error configuring flow control");
}

dovra_status dovra_check_for_fiber_link_generic(dovra_hw* hw) {
    VekTraceEntry();
    const SERIAL_LINK link = ReadSerialLink(hw);
    if ((link.Control & DOVRA_CTRL_PIN1) && NeedsForcing(link)) {
        if (hw->mac.autoneg_failed) return ForceLink(hw);
        hw->mac.autoneg_failed = true;
    } else if (IsForcedNeedlessly(link)) {
        StopForcingLink(hw, link);
    }
    return DOVRA_SUCCESS;
}

dovra_status dovra_check_for_serdes_link_generic(dovra_hw* hw) {
    VekTraceEntry();
    const SERIAL_LINK link = ReadSerialLink(hw);
    if (NeedsForcing(link)) {
        if (!hw->mac.autoneg_failed) {
            hw->mac.autoneg_failed = true;
            return DOVRA_SUCCESS;
        }
        const dovra_status status = ForceLink(hw);
        if (status != DOVRA_SUCCESS) return status;
    } else if (IsForcedNeedlessly(link)) {
        StopForcingLink(hw, link);
    } else if (!IsNegotiationOn(hw)) {
        JudgeForcedSerdes(hw);
    }
    if (IsNegotiationOn(hw)) JudgeNegotiatedSerdes(hw);
    return DOVRA_SUCCESS;
}

dovra_status dovra_setup_link_generic(dovra_hw* hw) {
    VekTraceEntry();
    const auto check_reset_block = hw->phy.ops.check_reset_block;
    if (check_reset_block != nullptr && check_reset_block(hw) != DOVRA_SUCCESS)
        return DOVRA_SUCCESS;
    if (hw->fc.requested_mode == dovra_fc_from_nvm) {
        const dovra_status status = dovra_set_default_fc_generic(hw);
        if (status != DOVRA_SUCCESS) return status;
    }
    dovra_adopt_requested_fc(hw);
    const dovra_status status = hw->mac.ops.setup_physical_interface(hw);
    if (status != DOVRA_SUCCESS) return status;

    dovra_trace("Initializing the Flow Control address, type and timer regs");
    dovra_write_reg(hw, DOVRA_FC_TYPE, DOVRA_PAUSE_ETHER_TYPE);
    dovra_write_reg(hw, DOVRA_FC_ADDRESS_HIGH, DOVRA_PAUSE_ADDRESS_HIGH);
    dovra_write_reg(hw, DOVRA_FC_ADDRESS_LOW, DOVRA_PAUSE_ADDRESS_LOW);
    dovra_write_reg(hw, DOVRA_FC_TIMER, hw->fc.pause_time);
    return dovra_set_fc_watermarks_generic(hw);
}

dovra_status dovra_setup_fiber_serdes_link_generic(dovra_hw* hw) {
    VekTraceEntry();
    const uint32_t control = dovra_read_reg(hw, DOVRA_CTRL);
    hw->mac.ops.config_collision_dist(hw);
    const dovra_status status = dovra_commit_fc_settings_generic(hw);
    if (status != DOVRA_SUCCESS) return status;

    dovra_trace("Auto-negotiation enabled");
    dovra_write_reg(hw, DOVRA_CTRL, control & ~DOVRA_CTRL_LINK_RESET);
    dovra_flush(hw);
    VekDelayMilliseconds(kAfterLinkResetMs);
    if (hw->phy.media_type == dovra_media_serdes ||
        (dovra_read_reg(hw, DOVRA_CTRL) & DOVRA_CTRL_PIN1)) {
        return dovra_poll_fiber_serdes_link_generic(hw);
    }
    dovra_trace("No signal detected");
    return DOVRA_SUCCESS;
}

dovra_status dovra_poll_fiber_serdes_link_generic(dovra_hw* hw) {
    VekTraceEntry();
    const bool link = VekPoll(POLL_ORDER::PAUSE_THEN_READ, kLinkReads, kLinkPauseUs, [&] {
        return dovra_read_reg(hw, DOVRA_STATUS) & DOVRA_STATUS_LINK_UP;
    });
    if (link) {
        dovra_trace("Valid Link Found");
    } else {
        dovra_trace("Never got a valid link from auto-neg!!!");
        hw->mac.autoneg_failed = true;  // so that the check forces the link at once
        const dovra_status status = hw->mac.ops.check_for_link(hw);
        if (status != DOVRA_SUCCESS) return dovra_fail(status, "Error while checking for link");
    }
    hw->mac.autoneg_failed = false;
    return DOVRA_SUCCESS;
}

void dovra_config_collision_dist_generic(dovra_hw* hw) {
    VekTraceEntry();
    const uint32_t control = dovra_read_reg(hw, DOVRA_TCTL);
    dovra_write_reg(hw, DOVRA_TCTL,
                    PutBits(control, DOVRA_TCTL_COLLISION_DISTANCE, kCollisionDistance));
    dovra_flush(hw);
}

dovra_status dovra_get_speed_and_duplex_copper_generic(dovra_hw* hw, uint16_t* speed,
                                                       uint16_t* duplex) {
    VekTraceEntry();
    dovra_read_speed_and_duplex(hw, speed, duplex);
    return DOVRA_SUCCESS;
}

dovra_status dovra_get_speed_and_duplex_fiber_serdes_generic(dovra_hw* hw, uint16_t* speed,
                                                             uint16_t* duplex) {
    VekTraceEntry();
    *speed = 1000;
    *duplex = DOVRA_FULL_DUPLEX;
    return DOVRA_SUCCESS;
}

void dovra_read_speed_and_duplex(dovra_hw* hw, uint16_t* speed, uint16_t* duplex,
                                 const char* function) {
    const uint32_t status = dovra_read_reg(hw, DOVRA_STATUS);
    *speed = status & DOVRA_STATUS_SPEED_1000 ? 1000 : status & DOVRA_STATUS_SPEED_100 ? 100 : 10;
    *duplex = status & DOVRA_STATUS_FULL_DUPLEX ? DOVRA_FULL_DUPLEX : DOVRA_HALF_DUPLEX;
    VekDebugPrint(VEK_TRACE_HARDWARE_CODE, "%s: %u Mbs, ", function, *speed);
    dovra_trace(*duplex == DOVRA_FULL_DUPLEX ? "Full Duplex" : "Half Duplex", function);
}
