/*
 * Brings up the link of a K303 or K304 over copper or fiber and checks on it afterwards. On a K303
 * the driver forces speed and duplex in the MAC and copies them from the PHY once there is a link;
 * on a K304 the PHY leads and the MAC needs just its collision distance. Set-up can succeed
 * without a link, which the check routines then pick up later. They carry state from call to call
 * in get_link_status for copper and autoneg_failed for fiber. Copper forced to 10 Mb/s also gets
 * the polarity fix, which drops the link and may take seconds.
 */
#include "module0/hardware/k303/dovra_K303_link.h"

#include <span>

#include "module0/hardware/common/dovra_flow_control.h"
#include "module0/hardware/common/dovra_glue.h"
#include "module0/hardware/common/dovra_link.h"
#include "module0/hardware/common/dovra_nvm_contents.h"
#include "module0/hardware/common/dovra_start_up.h"
#include "module0/hardware/k303/dovra_K303_tbi.h"
#include "module0/hardware/phy/dovra_copper_link.h"
#include "module0/hardware/phy/dovra_phy_registers.h"
#include "module0/hardware/phy/dovra_phy_status.h"

namespace {

constexpr uint32_t CTRL_NO_SIGNAL = DOVRA_CTRL_PIN1;  // the opposite of later controllers
constexpr uint32_t CTRL_FORCE_BOTH = DOVRA_CTRL_FORCE_SPEED | DOVRA_CTRL_FORCE_DUPLEX;
constexpr uint32_t CTRL_INVERT_LOSS_OF_SIGNAL = 0x80;

constexpr BIT_FIELD CTRL_EXT_PIN_DIRECTIONS = Bits(11, 8);
constexpr BIT_FIELD INIT_CONTROL_2_PIN_DIRECTIONS = Bits(7, 4);

constexpr uint32_t INTERRUPT_CAUSE_SET = 0x00C8;
constexpr uint32_t INTERRUPT_MASK_SET = 0x00D0;
constexpr uint32_t INTERRUPT_LINK_CHANGE = 0x04;
// Includes the link change, as 0x9D & 0x04 is 0x04, so later link changes are reported again.
constexpr uint32_t kUsualInterrupts = 0x9D;

constexpr uint32_t RCTL_STORE_BAD_PACKETS = 0x4;

constexpr BIT_FIELD M88_STATUS_FULL_DUPLEX = Bits(13, 13);
constexpr uint16_t M88_TEST_TRANSMITTER = 0x0019;

constexpr uint8_t kAny10 = 0x03;  // of mac.forced_speed_duplex

// Ten looks 10 us apart take about 100 us, a glance during set-up. The other pair, 20 looks
// 100,000 us apart, allows 2 s.
constexpr uint32_t kQuickLinkPolls = 10;
constexpr uint32_t kQuickLinkPauseUs = 10;
constexpr uint32_t kLinkPolls = 20;
constexpr uint32_t kLinkPauseUs = 100'000;
constexpr uint32_t kSilenceMs = 1'000;
constexpr uint32_t kAfterLinkResetMs = 1;

// One PHY write and the pause after it. Play runs a table of these from top to bottom, and a pause
// of 0 means going straight on.
struct PHY_STEP {
    uint32_t Register;
    uint16_t Value;
    uint32_t ThenWaitMs = 0;
};

// clang-format off
constexpr PHY_STEP kTransmitterOff[] = {
    {DOVRA_M88_TEST_ADDRESS, M88_TEST_TRANSMITTER},
    {DOVRA_M88_TEST_DATA, 0xFFFF},
    {DOVRA_M88_TEST_ADDRESS, 0},
};

// Takes back the 0xFFFF of kTransmitterOff bit group by bit group, through 0xFFF0 and 0xFF00 to 0,
// with 50 ms between the steps. The last step returns the test address to 0.
constexpr PHY_STEP kTransmitterOn[] = {
    {DOVRA_M88_TEST_ADDRESS, M88_TEST_TRANSMITTER, 50},
    {DOVRA_M88_TEST_DATA, 0xFFF0, 50},
    {DOVRA_M88_TEST_DATA, 0xFF00, 50},
    {DOVRA_M88_TEST_DATA, 0x0000},
    {DOVRA_M88_TEST_ADDRESS, 0},
};
// clang-format on

dovra_status Play(dovra_hw* hw, std::span<const PHY_STEP> steps) {
    for (const PHY_STEP& step : steps) {
        const dovra_status status = hw->phy.ops.write_reg(hw, step.Register, step.Value);
        // A data step goes to the address chosen by the step before it, so the sequence must not
        // carry on after a failed write.
        if (status != DOVRA_SUCCESS) return status;
        if (step.ThenWaitMs != 0) VekDelayMilliseconds(step.ThenWaitMs);
    }
    return DOVRA_SUCCESS;
}

// Running out is no failure.
dovra_status WaitForBlankStatus(dovra_hw* hw) {
    // Kept outside the poll so that a failed read can be told from a poll that merely ran out.
    dovra_status status = DOVRA_SUCCESS;
    (void)VekPoll(POLL_ORDER::READ_THEN_PAUSE, kLinkPolls, kLinkPauseUs, [&] {
        uint16_t value = 0;
        status = hw->phy.ops.read_reg(hw, DOVRA_MII_STATUS, &value);
        // The link bit of the MII status register holds on to a loss until it is read, so the
        // second read gives the present state.
        if (status == DOVRA_SUCCESS) status = hw->phy.ops.read_reg(hw, DOVRA_MII_STATUS, &value);
        // Ends the poll on a failed read, or once no bit other than the link bit is set.
        return status != DOVRA_SUCCESS || PutBits(value, DOVRA_MII_STATUS_LINK, 0) == 0;
    });
    return status;
}

bool IsForcedTo10(const dovra_hw* hw) {
    // The forced setting counts only with auto-negotiation off; with it on, a leftover value has
    // no effect here.
    return !hw->mac.autoneg && (hw->mac.forced_speed_duplex & kAny10);
}

// The fix takes the link down and up; that change must not start the next check.
void FixPolarityQuietly(dovra_hw* hw) {
    dovra_write_reg(hw, DOVRA_INTERRUPT_MASK_CLEAR, DOVRA_ALL_INTERRUPTS);
    (void)dovra_polarity_reversal_fix_K303(hw);
    // Reading takes the pending causes out, and they are set again without the link change, so
    // other events that came up during the fix are still handled. The mask is opened last, or the
    // link change would get through.
    const uint32_t causes = dovra_read_reg(hw, DOVRA_INTERRUPT_CAUSE);
    dovra_write_reg(hw, INTERRUPT_CAUSE_SET, causes & ~INTERRUPT_LINK_CHANGE);
    dovra_write_reg(hw, INTERRUPT_MASK_SET, kUsualInterrupts);
}

dovra_status FitMacToLink(dovra_hw* hw) {
    // A K303 does not follow its PHY, so it gets speed and duplex written; this also sets the
    // collision distance.
    if (hw->mac.type == dovra_K303) return dovra_config_mac_to_phy_K303(hw);
    hw->mac.ops.config_collision_dist(hw);
    return DOVRA_SUCCESS;
}

// The default argument is evaluated at the call, so an error is reported under the name of the
// calling routine.
dovra_status FitSbpToSpeed(dovra_hw* hw, const char* function = __builtin_FUNCTION()) {
    uint16_t speed = 0;
    uint16_t duplex = 0;
    const dovra_status status = hw->mac.ops.get_link_up_info(hw, &speed, &duplex);
    if (status != DOVRA_SUCCESS)
        return dovra_fail(status, "Error getting link speed and duplex", function);
    const bool wanted = speed == 1000;
    // The remembered state and the receive control bit change together, so nothing is written
    // while the state fits. When the speed falls from 1000 to 100, both are switched off.
    if (dovra_tbi_sbp_enabled_K303(hw) == wanted) return DOVRA_SUCCESS;
    dovra_set_tbi_sbp_K303(hw, wanted);
    (wanted ? dovra_set_reg_bits : dovra_clear_reg_bits)(hw, DOVRA_RCTL, RCTL_STORE_BAD_PACKETS);
    return DOVRA_SUCCESS;
}

dovra_status PrepareMacAndPhy(dovra_hw* hw) {
    if (hw->mac.type != dovra_K303) {
        dovra_let_phy_lead_link(hw);
        return DOVRA_SUCCESS;
    }
    dovra_set_reg_bits(hw, DOVRA_CTRL, DOVRA_CTRL_SET_LINK_UP | CTRL_FORCE_BOTH);
    const dovra_status status = hw->phy.ops.phy_hw_reset(hw);
    // Changed only after a good reset. On a failure dovra_setup_copper_link_K303 returns before it
    // configures the PHY.
    if (status == DOVRA_SUCCESS) hw->phy.link_setup_disabled = false;
    return status;
}

}  // namespace

dovra_status dovra_setup_link_K303(dovra_hw* hw) {
    VekTraceEntry();
    if (hw->mac.type == dovra_K303) {
        uint16_t word = 0;
        if (hw->nvm.ops.read(hw, DOVRA_NVM_INIT_CONTROL_2, 1, &word) != DOVRA_SUCCESS) {
            return dovra_fail(DOVRA_FAIL_NVM, "NVM Read Error");
        }
        // Bits 7 to 4 of the NVM word move up to 11 to 8, so 0x00F0 gives 0x0F00, and the rest of
        // the register becomes 0. dovra_phy_hw_reset_K303 keeps these directions when it adds its
        // own pin.
        dovra_write_reg(
            hw, DOVRA_CTRL_EXT,
            PutBits(0u, CTRL_EXT_PIN_DIRECTIONS, GetBits(word, INIT_CONTROL_2_PIN_DIRECTIONS)));
    }
    return dovra_setup_link_generic(hw);
}

dovra_status dovra_setup_copper_link_K303(dovra_hw* hw) {
    VekTraceEntry();
    dovra_status status = PrepareMacAndPhy(hw);
    if (status != DOVRA_SUCCESS) return status;
    status = dovra_copper_link_setup_m88(hw);
    if (status != DOVRA_SUCCESS) return status;
    if (hw->mac.autoneg) {
        status = dovra_copper_link_autoneg(hw);
    } else {
        dovra_trace("Forcing Speed and Duplex");
        status =
            dovra_fail(dovra_phy_force_speed_duplex_K303(hw), "Error Forcing Speed and Duplex");
    }
    if (status != DOVRA_SUCCESS) return status;

    bool link = false;
    status = dovra_phy_has_link_generic(hw, kQuickLinkPolls, kQuickLinkPauseUs, &link);
    if (status != DOVRA_SUCCESS) return status;
    // A missing link is no failure, for instance with no cable plugged in. MAC and flow control
    // are then left for dovra_check_for_copper_link_K303.
    if (!link) {
        dovra_trace("Unable to establish link!!!");
        return DOVRA_SUCCESS;
    }
    dovra_trace("Valid link established!!!");
    status = FitMacToLink(hw);
    if (status != DOVRA_SUCCESS) return status;
    return dovra_config_fc_after_link_up_generic(hw);
}

dovra_status dovra_setup_fiber_link_K303(dovra_hw* hw) {
    VekTraceEntry();
    const uint32_t control = dovra_read_reg(hw, DOVRA_CTRL);
    hw->mac.ops.config_collision_dist(hw);
    const dovra_status status = dovra_commit_fc_settings_generic(hw);
    if (status != DOVRA_SUCCESS) return status;

    dovra_trace("Auto-negotiation enabled");
    // Negotiation can start once the link leaves reset, so the collision distance and the flow
    // control settings have to be in place by now.
    dovra_write_reg(hw, DOVRA_CTRL, control & ~DOVRA_CTRL_LINK_RESET);
    dovra_flush(hw);
    VekDelayMilliseconds(kAfterLinkResetMs);
    // The bit is set when there is no signal. Polling would then be in vain, so the routine
    // reports success at once.
    if ((dovra_read_reg(hw, DOVRA_CTRL) & CTRL_NO_SIGNAL) == 0)
        return dovra_poll_fiber_serdes_link_generic(hw);
    dovra_trace("No signal detected");
    return DOVRA_SUCCESS;
}

dovra_status dovra_check_for_copper_link_K303(dovra_hw* hw) {
    VekTraceEntry();
    if (!hw->mac.get_link_status) return DOVRA_SUCCESS;
    bool link = false;
    dovra_status status = dovra_phy_has_link_generic(hw, 1, 0, &link);
    // get_link_status stays set on both of these ways out, so the next call looks again.
    if (status != DOVRA_SUCCESS || !link) return status;

    hw->mac.get_link_status = false;
    (void)dovra_check_downshift_generic(hw);
    if (IsForcedTo10(hw)) FixPolarityQuietly(hw);
    // With forced settings there is no negotiated result to take over, so this ends here even
    // though the link is up, after the polarity fix where it applies.
    if (!hw->mac.autoneg) return DOVRA_FAIL_CONFIG;

    status = FitMacToLink(hw);
    if (status != DOVRA_SUCCESS) return dovra_fail(status, "Error configuring MAC to PHY settings");
    status =
        dovra_fail(dovra_config_fc_after_link_up_generic(hw), "Error configuring flow control");
    return dovra_tbi_compatibility_enabled_K303(hw) ? FitSbpToSpeed(hw) : status;
}

dovra_status dovra_check_for_fiber_link_K303(dovra_hw* hw) {
    VekTraceEntry();
    const uint32_t control = dovra_read_reg(hw, DOVRA_CTRL);
    const bool link = dovra_read_reg(hw, DOVRA_STATUS) & DOVRA_STATUS_LINK_UP;
    const bool partner_negotiates = dovra_read_reg(hw, DOVRA_RXCW) & DOVRA_RXCW_CONFIGURATION;

    if ((control & CTRL_NO_SIGNAL) == 0 && !link && !partner_negotiates) {
        // The first check that finds a signal but neither a link nor a negotiating partner just
        // sets the flag. That gives negotiation until the next call, which forces the link.
        if (!hw->mac.autoneg_failed) {
            hw->mac.autoneg_failed = true;
            return DOVRA_SUCCESS;
        }
        dovra_trace("NOT RXing /C/, disable AutoNeg and force link.");
        dovra_write_reg(hw, DOVRA_TXCW, hw->mac.txcw & ~DOVRA_TXCW_AUTONEG);
        dovra_set_reg_bits(hw, DOVRA_CTRL, DOVRA_CTRL_SET_LINK_UP | DOVRA_CTRL_FULL_DUPLEX);
        return dovra_fail(dovra_config_fc_after_link_up_generic(hw),
                          "Error configuring flow control");
    }
    // Applies when an earlier check forced the link and the partner has begun to negotiate since.
    // Sending the full txcw again turns auto-negotiation back on before the forced link is
    // dropped.
    if ((control & DOVRA_CTRL_SET_LINK_UP) && partner_negotiates) {
        dovra_trace("RXing /C/, enable AutoNeg and stop forcing link.");
        dovra_write_reg(hw, DOVRA_TXCW, hw->mac.txcw);
        dovra_write_reg(hw, DOVRA_CTRL, control & ~DOVRA_CTRL_SET_LINK_UP);
        hw->mac.serdes_has_link = true;
    }
    return DOVRA_SUCCESS;
}

dovra_status dovra_config_mac_to_phy_K303(dovra_hw* hw) {
    VekTraceEntry();
    if (hw->phy.ops.read_reg == nullptr) return DOVRA_SUCCESS;
    uint32_t control = dovra_read_reg(hw, DOVRA_CTRL) | CTRL_FORCE_BOTH;
    // Full duplex is cleared first and set again only if the PHY reports it, so a change to half
    // duplex gets through.
    control &= ~(CTRL_INVERT_LOSS_OF_SIGNAL | DOVRA_CTRL_FULL_DUPLEX);
    uint16_t found = 0;
    const dovra_status status = hw->phy.ops.read_reg(hw, DOVRA_M88_STATUS, &found);
    if (status != DOVRA_SUCCESS) return status;
    if (GetBits(found, M88_STATUS_FULL_DUPLEX)) control |= DOVRA_CTRL_FULL_DUPLEX;
    hw->mac.ops.config_collision_dist(hw);

    // MAC and PHY have the same codes for the three speeds.
    const uint16_t speed = GetBits(found, DOVRA_M88_STATUS_SPEED);
    // A code above DOVRA_M88_SPEED_1000 stands for none of the three speeds and is written as 0.
    dovra_write_reg(hw, DOVRA_CTRL,
                    PutBits(control, DOVRA_CTRL_SPEED, speed <= DOVRA_M88_SPEED_1000 ? speed : 0));
    return DOVRA_SUCCESS;
}

dovra_status dovra_phy_force_speed_duplex_K303(dovra_hw* hw) {
    VekTraceEntry();
    const dovra_status status = dovra_phy_force_speed_duplex_m88(hw);
    // Forcing any speed other than 10 Mb/s ends here without the polarity fix.
    if (status != DOVRA_SUCCESS || !IsForcedTo10(hw)) return status;
    return dovra_polarity_reversal_fix_K303(hw);
}

// The partner has to lose the link, and then to meet a signal that rises in steps.
dovra_status dovra_polarity_reversal_fix_K303(dovra_hw* hw) {
    if (hw->phy.ops.write_reg == nullptr) return DOVRA_SUCCESS;
    dovra_status status = Play(hw, kTransmitterOff);
    if (status != DOVRA_SUCCESS) return status;
    status = WaitForBlankStatus(hw);
    if (status != DOVRA_SUCCESS) return status;
    // Keeps the transmitter quiet for another second after the status went blank, so that the
    // partner loses the link too.
    VekDelayMilliseconds(kSilenceMs);
    status = Play(hw, kTransmitterOn);
    if (status != DOVRA_SUCCESS) return status;
    bool link = false;
    // The link state itself is dropped, so a link that stays down is no failure while an
    // unreadable PHY is. With 2 s for the blank status, 1 s of silence, 150 ms of steps and 2 s
    // here, the fix may take over 5 s.
    return dovra_phy_has_link_generic(hw, kLinkPolls, kLinkPauseUs, &link);
}
