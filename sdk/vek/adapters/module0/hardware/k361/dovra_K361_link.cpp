/*
 * Brings up and watches the link of the K361 group. The setup functions make the preparations that
 * depend on the MAC or PHY type and then hand over to the generic setup. The SerDes check is a
 * state machine whose state stays in mac.serdes_state between calls, so it has to be called
 * repeatedly. From DOWN, a partner that negotiates takes two checks to come up: the first enters
 * AN_PROG, the second AN_UP if the link bit is set by then.
 */
#include "module0/hardware/k361/dovra_K361_link.h"

#include "module0/hardware/common/dovra_flow_control.h"
#include "module0/hardware/common/dovra_glue.h"
#include "module0/hardware/common/dovra_link.h"
#include "module0/hardware/common/dovra_start_up.h"
#include "module0/hardware/k361/dovra_K361.h"
#include "module0/hardware/phy/dovra_copper_link.h"
#include "module0/hardware/phy/dovra_phy.h"

namespace {

constexpr uint32_t SERDES_CONTROL = 0x0024;
constexpr uint32_t SERDES_CONTROL_NO_LOOPBACK = 0x0400;

constexpr uint32_t kSymbolSettleUs = 10;
constexpr uint32_t kSymbolReads = 5;

// State and serdes_has_link change together here, so the flag becomes true just for the two UP
// states. The function name is handed down so that the trace shows the check and not a helper.
void Enter(dovra_hw* hw, uint32_t state, const char* text, const char* function) {
    hw->mac.serdes_state = state;
    hw->mac.serdes_has_link = state == DOVRA_SERDES_AN_UP || state == DOVRA_SERDES_FORCED_UP;
    dovra_trace(text, function);
}

// Writing the saved mac.txcw undoes Force, which clears the AUTONEG bit in the register but not in
// the saved word.
void Negotiate(dovra_hw* hw, uint32_t control, const char* text, const char* function) {
    dovra_write_reg(hw, DOVRA_TXCW, hw->mac.txcw);
    dovra_write_reg(hw, DOVRA_CTRL, control & ~DOVRA_CTRL_SET_LINK_UP);
    Enter(hw, DOVRA_SERDES_AN_PROG, text, function);
}

// The state changes last. If flow control cannot be set, it stays AN_PROG although the link is
// already forced, and the next check with a clean signal and a silent partner tries again.
dovra_status Force(dovra_hw* hw, uint32_t control, const char* function) {
    dovra_write_reg(hw, DOVRA_TXCW, hw->mac.txcw & ~DOVRA_TXCW_AUTONEG);
    dovra_write_reg(hw, DOVRA_CTRL, control | DOVRA_CTRL_SET_LINK_UP | DOVRA_CTRL_FULL_DUPLEX);
    const dovra_status status = dovra_config_fc_after_link_up_generic(hw);
    if (status != DOVRA_SUCCESS) return dovra_fail(status, "Error config flow control", function);
    Enter(hw, DOVRA_SERDES_FORCED_UP, "AN_PROG   -> FORCED_UP", function);
    return DOVRA_SUCCESS;
}

dovra_status StepWithCleanSignal(dovra_hw* hw, uint32_t control, bool link, bool partner_negotiates,
                                 const char* function = __builtin_FUNCTION()) {
    switch (hw->mac.serdes_state) {
        case DOVRA_SERDES_AN_PROG:
            if (!partner_negotiates) return Force(hw, control, function);
            if (link) {
                Enter(hw, DOVRA_SERDES_AN_UP, "AN_PROG   -> AN_UP", function);
            } else {
                Enter(hw, DOVRA_SERDES_DOWN, "AN_PROG   -> DOWN", function);
            }
            break;
        case DOVRA_SERDES_AN_UP:
            hw->mac.serdes_has_link = link;
            if (!link) Enter(hw, DOVRA_SERDES_AN_PROG, "AN_UP     -> AN_PROG", function);
            break;
        case DOVRA_SERDES_FORCED_UP:
            hw->mac.serdes_has_link = !partner_negotiates;
            if (partner_negotiates) Negotiate(hw, control, "FORCED_UP -> AN_PROG", function);
            break;
        // DOWN, and any value that is not a known state, starts negotiation afresh.
        default:
            Negotiate(hw, control, "DOWN      -> AN_PROG", function);
    }
    return DOVRA_SUCCESS;
}

// Invalid symbols are harmless while a partner negotiates.
bool StaysGarbled(dovra_hw* hw) {
    constexpr uint32_t kNegotiating = DOVRA_RXCW_IN_SYNC | DOVRA_RXCW_CONFIGURATION;
    // One bad read of the five ends the poll with true; false takes five acceptable ones, about 50
    // us.
    return VekPoll(POLL_ORDER::PAUSE_THEN_READ, kSymbolReads, kSymbolSettleUs, [&] {
        const uint32_t received = dovra_read_reg(hw, DOVRA_RXCW);
        return (received & DOVRA_RXCW_INVALID_SYMBOL) && (received & kNegotiating) != kNegotiating;
    });
}

}  // namespace

dovra_status dovra_setup_link_K361(dovra_hw* hw) {
    VekTraceEntry();
    // Their NVM has no setting for flow control.
    if (dovra_is_K363_to_K333(hw) && hw->fc.requested_mode == dovra_fc_from_nvm) {
        hw->fc.requested_mode = dovra_fc_full;
    }
    return dovra_setup_link_generic(hw);
}

dovra_status dovra_setup_copper_link_K361(dovra_hw* hw) {
    VekTraceEntry();
    dovra_let_phy_lead_link(hw);
    // Stays a failure for any other PHY type, so the generic setup is not reached.
    dovra_status status = DOVRA_FAIL_PHY;
    if (hw->phy.type == dovra_phy_m88 || hw->phy.type == dovra_phy_qnl) {
        status = dovra_copper_link_setup_m88(hw);
    } else if (hw->phy.type == dovra_phy_ovq2) {
        status = dovra_copper_link_setup_ovq(hw);
    }
    if (status != DOVRA_SUCCESS) return status;
    return dovra_setup_copper_link_generic(hw);
}

dovra_status dovra_setup_fiber_serdes_link_K361(dovra_hw* hw) {
    VekTraceEntry();
    if (dovra_is_K361_or_K362(hw)) dovra_write_reg(hw, SERDES_CONTROL, SERDES_CONTROL_NO_LOOPBACK);
    return dovra_setup_fiber_serdes_link_generic(hw);
}

dovra_status dovra_check_for_serdes_link_K361(dovra_hw* hw) {
    VekTraceEntry();
    const uint32_t control = dovra_read_reg(hw, DOVRA_CTRL);
    const bool link = dovra_read_reg(hw, DOVRA_STATUS) & DOVRA_STATUS_LINK_UP;
    dovra_read_reg(hw, DOVRA_RXCW);  // its bits are latched
    // The first read drops what was latched earlier, so the second tells of this short pause
    // alone.
    VekDelayMicroseconds(kSymbolSettleUs);
    const uint32_t received = dovra_read_reg(hw, DOVRA_RXCW);

    const bool in_sync = received & DOVRA_RXCW_IN_SYNC;
    if (in_sync && (received & DOVRA_RXCW_INVALID_SYMBOL) == 0) {
        return StepWithCleanSignal(hw, control, link, received & DOVRA_RXCW_CONFIGURATION);
    }
    // Without sync the link is down at once; the further reads are made just for a signal that is
    // in sync but has invalid symbols.
    if (!in_sync || StaysGarbled(hw)) {
        Enter(hw, DOVRA_SERDES_DOWN, "ANYSTATE  -> DOWN", __func__);
    } else {
        dovra_set_reg_bits(hw, DOVRA_TXCW, DOVRA_TXCW_AUTONEG);
        Enter(hw, DOVRA_SERDES_AN_PROG, "ANYSTATE  -> AN_PROG", __func__);
    }
    return DOVRA_SUCCESS;
}
