/*
 * Brings a copper link up in two stages. A set-up routine for the kind of PHY writes crossover,
 * downshift and similar settings, with resets where they are needed.
 * dovra_setup_copper_link_generic then negotiates or calls the force_speed_duplex slot, looks
 * briefly for a link, and on finding one configures collision distance and flow control. All state
 * lives in the dovra_hw passed in: requests are read from its phy, mac and fc parts, and results
 * such as master_slave_initial and get_link_status go back there. The forcing routines share one
 * helper that gives MAC and PHY the same speed and duplex.
 */
#include "module0/hardware/phy/dovra_copper_link.h"

#include "module0/hardware/common/dovra_flow_control.h"
#include "module0/hardware/common/dovra_glue.h"
#include "module0/hardware/phy/dovra_phy.h"
#include "module0/hardware/phy/dovra_phy_registers.h"

namespace {

// Of phy.autoneg_advertised, phy.autoneg_allowed and mac.forced_speed_duplex.
constexpr uint16_t k10Half = 0x01;
constexpr uint16_t k10Full = 0x02;
constexpr uint16_t k100Half = 0x04;
constexpr uint16_t k100Full = 0x08;
// Gigabit half duplex can be asked for and allowed, but dovra_phy_setup_autoneg clears its bit in
// the PHY, so at most the modes of 0x2F are advertised.
constexpr uint16_t k1000Half = 0x10;
constexpr uint16_t k1000Full = 0x20;

// Of phy.mdix_mode; all others are automatic.
constexpr uint8_t kStraight = 1;
constexpr uint8_t kCrossed = 2;
constexpr uint8_t kAutomaticAt1000 = 3;

// These values serve both for phy.master_slave_request and for phy.master_slave_initial. A request
// outside 1 to 3, such as 0, leaves the role in the PHY as it is.
constexpr uint32_t kMaster = 1;
constexpr uint32_t kSlave = 2;
constexpr uint32_t kAutomaticRole = 3;

constexpr uint32_t kAutonegPolls = 45;
constexpr uint32_t kAutonegPauseUs = 100'000;
// Ten polls of 10 us make a look of about 100 us. It can be this short because the long waiting,
// if wait_for_link asks for it, is done earlier by the negotiating or forcing routine.
constexpr uint32_t kQuickLinkPolls = 10;
constexpr uint32_t kQuickLinkPauseUs = 10;
// Twenty polls of 100 ms make 2 s. wait_for_forced_link may go through them twice, so a forced
// link that stays down costs about 4 s.
constexpr uint32_t kForcedLinkPolls = 20;
constexpr uint32_t kForcedLinkPauseUs = 100'000;
constexpr uint32_t kForcedSettleUs = 1;
constexpr uint32_t kOvqResetMs = 100;

constexpr uint32_t kM88FirstMendedRevision = 4;
constexpr uint16_t kM88DspTestAddress = 0x001D;
constexpr uint16_t kQnlFixTestAddress = 3;

// One row for each mode bit; dovra_phy_setup_autoneg traces the text of each bit that is set. The
// text for gigabit half duplex says "denied" because that mode is not passed on to the PHY.
constexpr struct {
    uint16_t mode;
    const char* text;
} kAdvertisementTexts[] = {
    {k10Half, "Advertise 10mb Half duplex"},
    {k10Full, "Advertise 10mb Full duplex"},
    {k100Half, "Advertise 100mb Half duplex"},
    {k100Full, "Advertise 100mb Full duplex"},
    {k1000Half, "Advertise 1000mb Half duplex request denied!"},
    {k1000Full, "Advertise 1000mb Full duplex"},
};

// An M88 PHY takes its settings over at a software reset.
dovra_status commit(dovra_hw* hw, const char* caller) {
    // The caller's name is handed in because __func__ would name this helper. The status comes
    // back unchanged, so callers can return it or go on from it.
    return dovra_fail(hw->phy.ops.phy_sw_reset(hw), "Error committing the PHY changes", caller);
}

dovra_status reset_phy(dovra_hw* hw, const char* caller) {
    return dovra_fail(hw->phy.ops.phy_hw_reset(hw), "Error resetting the PHY.", caller);
}

// Only computes the new control value; the caller has to write it and commit it. Without
// has_automatic_at_1000, mode 3 falls back to plain automatic: from 0x2000 it gives 0x2060 instead
// of 0x2040.
uint16_t with_m88_wiring(const dovra_hw* hw, uint16_t control, bool has_automatic_at_1000) {
    uint32_t crossover = DOVRA_M88_AUTOMATIC;
    if (hw->phy.mdix_mode == kStraight) crossover = DOVRA_M88_STRAIGHT;
    if (hw->phy.mdix_mode == kCrossed) crossover = DOVRA_M88_CROSSED;
    if (hw->phy.mdix_mode == kAutomaticAt1000 && has_automatic_at_1000) {
        crossover = DOVRA_M88_AUTOMATIC_AT_1000;
    }
    control = PutBits(control, DOVRA_M88_CONTROL_CROSSOVER, crossover);
    // The bit is written either way, so a polarity setting left from before is also taken back:
    // 0xFF0F becomes 0xFF0D while correction is on.
    return PutBits(control, DOVRA_M88_CONTROL_POLARITY_OFF, hw->phy.polarity_correction_off);
}

// Some PHYs must have been reset with downshift off before it is set up.
dovra_status commit_without_downshift(dovra_hw* hw, uint16_t control, const char* caller) {
    // The cleared bit is only in the value written here; the caller's copy keeps its other
    // settings and is written again with downshift on, then committed a second time. From 0x2800
    // with mode 2 an M88E1543 gets 0x2020, a reset, 0x5820 and another reset.
    const dovra_status status = hw->phy.ops.write_reg(
        hw, DOVRA_M88_CONTROL, PutBits(control, DOVRA_M88_CONTROL_DOWNSHIFT, 0));
    if (status != DOVRA_SUCCESS) return status;
    return commit(hw, caller);
}

dovra_status fix_early_m88(dovra_hw* hw) {
    // Revision 2 of the CC0 keeps its downshift setting in a different field and needs the value
    // 4. From 0x0700 it ends with 0x0970, while another early revision turns 0x0600 into 0x0170.
    // Neighbouring bits stay, since the register is updated and not overwritten.
    const dovra_phy_bits downshift = hw->phy.revision == 2 && hw->phy.id == VEK_PHY_ID_M88_CC0
                                         ? dovra_phy_bits{DOVRA_M88_EXTENDED_DOWNSHIFT_CC0, 4}
                                         : dovra_phy_bits{DOVRA_M88_EXTENDED_DOWNSHIFT, 1};
    return dovra_update_phy_reg(
        hw, DOVRA_M88_EXTENDED,
        {{DOVRA_M88_EXTENDED_TX_CLOCK, DOVRA_M88_TX_CLOCK_25_MHZ}, downshift});
}

dovra_status fix_second_qnl(dovra_hw* hw) {
    // The address has to be written before the data, because the data register acts on the test
    // register selected here.
    const dovra_status status =
        hw->phy.ops.write_reg(hw, DOVRA_M88_TEST_ADDRESS, kQnlFixTestAddress);
    if (status != DOVRA_SUCCESS) return status;
    return hw->phy.ops.write_reg(hw, DOVRA_M88_TEST_DATA, 0);
}

// Mode 3 counts as not forced, so the PHYs that ask this function treat it as plain automatic
// crossover.
bool is_crossover_forced(const dovra_hw* hw) {
    return hw->phy.mdix_mode == kStraight || hw->phy.mdix_mode == kCrossed;
}

dovra_status set_ovq_crossover(dovra_hw* hw) {
    // With automatic crossover the crossed bit is left as it was. When forced, both bits are
    // written in one update, so the PHY does not see automatic off together with an old crossed
    // bit.
    if (!is_crossover_forced(hw)) {
        return dovra_update_phy_reg(hw, DOVRA_OVQ_CONTROL, {{DOVRA_OVQ_CONTROL_AUTO_CROSSOVER, 1}});
    }
    return dovra_update_phy_reg(hw, DOVRA_OVQ_CONTROL,
                                {{DOVRA_OVQ_CONTROL_AUTO_CROSSOVER, 0},
                                 {DOVRA_OVQ_CONTROL_CROSSED, hw->phy.mdix_mode == kCrossed}});
}

// Picks the M88 PHYs that need the DSP reset and the restored settings in
// dovra_phy_force_speed_duplex_m88. It works by exclusion: an M88 with an id that is not listed
// counts as first generation, so a newer id has to be added here.
bool is_first_generation_m88(const dovra_hw* hw) {
    const uint32_t id = hw->phy.id;
    return hw->phy.type == dovra_phy_m88 && id != VEK_PHY_ID_M88_DF0 &&
           id != DOVRA_PHY_ID_M88E1543 && id != DOVRA_PHY_ID_M88E1512 && id != VEK_PHY_ID_M88_C90 &&
           id != VEK_PHY_ID_M88_DC0 && id != DOVRA_PHY_ID_K461_INTERNAL;
}

// The PHY control is read before anything is changed, so a failed read leaves the MAC alone. The
// set-up in between changes the MAC and edits the value, which is then written back with its
// unrelated bits kept.
dovra_status force_mac_and_phy(dovra_hw* hw) {
    uint16_t control = 0;
    const dovra_status status = hw->phy.ops.read_reg(hw, DOVRA_MII_CONTROL, &control);
    if (status != DOVRA_SUCCESS) return status;
    (void)dovra_phy_force_speed_duplex_setup(hw, &control);
    return hw->phy.ops.write_reg(hw, DOVRA_MII_CONTROL, control);
}

dovra_status reset_m88_dsp(dovra_hw* hw) {
    // Selects the test register for the generic DSP reset, which writes data only: register 29
    // gets 1D, then register 30 gets C1 and 0.
    const dovra_status status =
        hw->phy.ops.write_reg(hw, DOVRA_M88_TEST_ADDRESS, kM88DspTestAddress);
    if (status != DOVRA_SUCCESS) return status;
    return dovra_phy_reset_dsp_generic(hw);
}

// `phy_name` ends the message, with its full stop where it has one.
dovra_status wait_for_forced_link(dovra_hw* hw, const char* phy_name, bool dsp_may_hang,
                                  const char* caller) {
    // Without wait_for_link the forcing routines return at once, and only the short look in
    // dovra_setup_copper_link_generic is left.
    if (!hw->phy.wait_for_link) return DOVRA_SUCCESS;
    VekDebugPrint(VEK_TRACE_HARDWARE_CODE, "%s: Waiting for forced speed/duplex link on %s\n",
                  caller, phy_name);
    bool link = false;
    dovra_status status =
        dovra_phy_has_link_generic(hw, kForcedLinkPolls, kForcedLinkPauseUs, &link);
    if (status != DOVRA_SUCCESS) return status;
    // A PHY whose DSP may hang gets a DSP reset in place of the trace message, so this path leaves
    // no complaint in the log.
    if (!link && dsp_may_hang) {
        status = reset_m88_dsp(hw);
        if (status != DOVRA_SUCCESS) return status;
    } else if (!link) {
        dovra_trace("Link taking longer than expected.", caller);
    }
    // The second wait gives the link time after the DSP reset; if the link is up already, its
    // first poll ends it. The value of link is dropped, because only a failed read is a failure
    // here.
    return dovra_phy_has_link_generic(hw, kForcedLinkPolls, kForcedLinkPauseUs, &link);
}

}  // namespace

dovra_status dovra_copper_link_setup_m88(dovra_hw* hw) {
    VekTraceEntry();
    const dovra_phy_info& phy = hw->phy;
    if (phy.link_setup_disabled) return DOVRA_SUCCESS;
    uint16_t control = 0;
    dovra_status status = phy.ops.read_reg(hw, DOVRA_M88_CONTROL, &control);
    if (status != DOVRA_SUCCESS) return status;
    control = with_m88_wiring(hw, control, true);

    const bool second_qnl = phy.type == dovra_phy_qnl && phy.id == VEK_PHY_ID_QNL_B;
    // Where this step is skipped, status still holds the success of the read, so the test below
    // serves both cases. The same pattern recurs through this code.
    if (second_qnl) status = commit_without_downshift(hw, control, __func__);
    if (status != DOVRA_SUCCESS) return status;
    // On a qnl PHY the same bit switches downshift on.
    control = PutBits(control, DOVRA_M88_CONTROL_CARRIER_ON_TX, 1);
    status = phy.ops.write_reg(hw, DOVRA_M88_CONTROL, control);
    if (status != DOVRA_SUCCESS) return status;

    // Only revisions 0 to 3 of a plain M88 get the early fix. The id test keeps the second qnl out
    // of it should its type be reported as M88.
    if (phy.type == dovra_phy_m88 && phy.revision < kM88FirstMendedRevision &&
        phy.id != VEK_PHY_ID_QNL_B) {
        status = fix_early_m88(hw);
    } else if (second_qnl) {
        status = fix_second_qnl(hw);
    }
    if (status != DOVRA_SUCCESS) return status;

    // This reset makes the settings above take effect. For the second qnl it is the second reset
    // of the routine, the first having run with downshift off.
    status = commit(hw, __func__);
    if (status != DOVRA_SUCCESS || phy.type != dovra_phy_K368) return status;
    // The K368 gets its downshift after the commit, with no further reset: from 0x001D the
    // extended register becomes 0x0021, the enabling bit set and the count field zero.
    return dovra_update_phy_reg(
        hw, DOVRA_M88_EXTENDED,
        {{DOVRA_K368_EXTENDED_DOWNSHIFT, 1}, {DOVRA_K368_EXTENDED_DOWNSHIFT_COUNT, 0}});
}

dovra_status dovra_copper_link_setup_m88_gen2(dovra_hw* hw) {
    VekTraceEntry();
    const dovra_phy_info& phy = hw->phy;
    if (phy.link_setup_disabled) return DOVRA_SUCCESS;
    uint16_t control = 0;
    dovra_status status = phy.ops.read_reg(hw, DOVRA_M88_CONTROL, &control);
    if (status != DOVRA_SUCCESS) return status;
    control = with_m88_wiring(hw, control, phy.id != VEK_PHY_ID_M88_C90);

    if (phy.id == DOVRA_PHY_ID_M88E1543) status = commit_without_downshift(hw, control, __func__);
    if (status != DOVRA_SUCCESS) return status;
    // Count and enabling bit go into the same write. From 0x2000 with mode 3 the value is 0x5840:
    // the old count is replaced, not combined with the new one.
    control = PutBits(control, DOVRA_M88_CONTROL_DOWNSHIFT_COUNT, 5);
    control = PutBits(control, DOVRA_M88_CONTROL_DOWNSHIFT, 1);
    status = phy.ops.write_reg(hw, DOVRA_M88_CONTROL, control);
    if (status != DOVRA_SUCCESS) return status;
    status = commit(hw, __func__);
    if (status != DOVRA_SUCCESS) return status;
    // The role sits in the gigabit control register and is written after the commit, so no reset
    // of this routine comes after it.
    return dovra_apply_master_slave(hw);
}

dovra_status dovra_copper_link_setup_ovq(dovra_hw* hw) {
    VekTraceEntry();
    const dovra_phy_info& phy = hw->phy;
    if (phy.link_setup_disabled) return DOVRA_SUCCESS;
    dovra_status status = reset_phy(hw, __func__);
    if (status != DOVRA_SUCCESS) return status;
    // The registers are first touched after this pause, since the settings written below must not
    // fall into the reset.
    VekDelayMilliseconds(kOvqResetMs);

    // Only the plain ovq type has its D3 slot called, and it is called without a null test, so
    // that type must have it filled. The D0 slot is optional for the others too.
    if (phy.type == dovra_phy_ovq) status = phy.ops.set_d3_lplu_state(hw, false);
    if (status != DOVRA_SUCCESS) return dovra_fail(status, "Error Disabling LPLU D3");
    if (phy.ops.set_d0_lplu_state != nullptr) status = phy.ops.set_d0_lplu_state(hw, false);
    if (status != DOVRA_SUCCESS) return dovra_fail(status, "Error Disabling LPLU D0");

    status = set_ovq_crossover(hw);
    // Without negotiation the crossover is all that is set: smart speed and the role are left as
    // the reset made them.
    if (status != DOVRA_SUCCESS || !hw->mac.autoneg) return status;

    // Smart speed would fall back to a speed that is not wanted.
    if (phy.autoneg_advertised == k1000Full) {
        status = dovra_update_phy_reg(hw, DOVRA_OVQ_CONFIG, {{DOVRA_OVQ_CONFIG_SMART_SPEED, 0}});
        if (status != DOVRA_SUCCESS) return status;
        // This runs before dovra_apply_master_slave records the old role, so master_slave_initial
        // becomes automatic here whatever was set before. From 0x1A00 the register goes to 0x0A00,
        // and a request for slave then makes it 0x1200.
        status = dovra_update_phy_reg(hw, DOVRA_MII_GIGABIT_CONTROL,
                                      {{DOVRA_MII_GIGABIT_MANUAL_ROLE, 0}});
        if (status != DOVRA_SUCCESS) return status;
    }
    return dovra_apply_master_slave(hw);
}

dovra_status dovra_copper_link_setup_K367(dovra_hw* hw) {
    VekTraceEntry();
    const dovra_phy_info& phy = hw->phy;
    if (phy.link_setup_disabled) return DOVRA_SUCCESS;
    dovra_status status = phy.type == dovra_phy_K330 ? reset_phy(hw, __func__) : DOVRA_SUCCESS;
    if (status != DOVRA_SUCCESS) return status;

    uint16_t config = 0;
    status = phy.ops.read_reg(hw, DOVRA_K367_CONFIG, &config);
    if (status != DOVRA_SUCCESS) return status;
    // The K369 and K467 keep their carrier bit as it is: from 0x0601 a K369 gets 0x0C00 in the
    // register where a K367 gets 0x8C00.
    if (phy.type != dovra_phy_K369 && phy.type != dovra_phy_K467) {
        config = PutBits(config, DOVRA_K367_CONFIG_CARRIER_ON_TX, 1);
    }
    config = PutBits(config, DOVRA_K367_CONFIG_DOWNSHIFT, 3);
    status = phy.ops.write_reg(hw, DOVRA_K367_CONFIG, config);
    if (status != DOVRA_SUCCESS) return status;

    // The crossed bit is cleared in automatic mode too, unlike in set_ovq_crossover: 0x0201 with
    // mode 3 becomes 0x0401.
    status = dovra_update_phy_reg(hw, DOVRA_K367_CONTROL,
                                  {{DOVRA_K367_CONTROL_AUTO_CROSSOVER, !is_crossover_forced(hw)},
                                   {DOVRA_K367_CONTROL_CROSSED, phy.mdix_mode == kCrossed}});
    if (status != DOVRA_SUCCESS) return status;
    return dovra_apply_master_slave(hw);
}

// Reads the gigabit control once, takes the old role from it, then changes the same value to the
// role asked for. The old role must be taken first, since the edit destroys it. 0x1000 is recorded
// as slave and becomes 0x1800 for a master request.
dovra_status dovra_apply_master_slave(dovra_hw* hw) {
    VekTraceEntry();
    uint16_t control = 0;
    const dovra_status status = hw->phy.ops.read_reg(hw, DOVRA_MII_GIGABIT_CONTROL, &control);
    if (status != DOVRA_SUCCESS) return status;
    const uint32_t manual_role = GetBits(control, DOVRA_MII_GIGABIT_MASTER) ? kMaster : kSlave;
    hw->phy.master_slave_initial =
        GetBits(control, DOVRA_MII_GIGABIT_MANUAL_ROLE) ? manual_role : kAutomaticRole;

    const uint32_t request = hw->phy.master_slave_request;
    if (request == kMaster || request == kSlave) {
        control = PutBits(control, DOVRA_MII_GIGABIT_MANUAL_ROLE, 1);
        control = PutBits(control, DOVRA_MII_GIGABIT_MASTER, request == kMaster);
    } else if (request == kAutomaticRole) {
        // The master bit stays as it was, since it has a meaning only with the manual bit: 0x1800
        // becomes 0x0800.
        control = PutBits(control, DOVRA_MII_GIGABIT_MANUAL_ROLE, 0);
    }
    return hw->phy.ops.write_reg(hw, DOVRA_MII_GIGABIT_CONTROL, control);
}

dovra_status dovra_setup_copper_link_generic(dovra_hw* hw) {
    VekTraceEntry();
    dovra_status status = DOVRA_SUCCESS;
    if (hw->mac.autoneg) {
        status = dovra_copper_link_autoneg(hw);
    } else {
        dovra_trace("Forcing Speed and Duplex");
        status = dovra_fail(hw->phy.ops.force_speed_duplex(hw), "Error Forcing Speed and Duplex");
    }
    if (status != DOVRA_SUCCESS) return status;

    bool link = false;
    // This look runs whether or not the earlier step waited, because that step reports success
    // without a link as well.
    status = dovra_phy_has_link_generic(hw, kQuickLinkPolls, kQuickLinkPauseUs, &link);
    if (status != DOVRA_SUCCESS) return status;
    if (!link) {
        dovra_trace("Unable to establish link!!!");
        return DOVRA_SUCCESS;
    }
    dovra_trace("Valid link established!!!");
    // Collision distance and flow control depend on the speed and duplex the link came up with, so
    // both are left until there is one.
    hw->mac.ops.config_collision_dist(hw);
    return dovra_config_fc_after_link_up_generic(hw);
}

dovra_status dovra_phy_setup_autoneg(dovra_hw* hw) {
    VekTraceEntry();
    dovra_phy_info& phy = hw->phy;
    // Masking again matters for callers that come here directly. Unlike dovra_copper_link_autoneg,
    // this routine does not turn an empty result into all allowed modes.
    phy.autoneg_advertised &= phy.autoneg_allowed;
    // Goes by what is allowed, not by what is asked for. A gigabit PHY told to advertise only
    // slower modes still has its gigabit register written, which clears the old gigabit bits.
    const bool has_gigabit = phy.autoneg_allowed & k1000Full;

    uint16_t ability = 0;
    uint16_t gigabit = 0;
    dovra_status status = phy.ops.read_reg(hw, DOVRA_MII_ADVERTISEMENT, &ability);
    if (status != DOVRA_SUCCESS) return status;
    if (has_gigabit) status = phy.ops.read_reg(hw, DOVRA_MII_GIGABIT_CONTROL, &gigabit);
    if (status != DOVRA_SUCCESS) return status;

    VekDebugPrint(VEK_TRACE_HARDWARE_CODE, "%s: autoneg_advertised %x\n", __func__,
                  phy.autoneg_advertised);
    for (const auto& row : kAdvertisementTexts) {
        if (phy.autoneg_advertised & row.mode) dovra_trace(row.text);
    }
    // The four slower modes stand in the register's own order.
    ability = PutBits(ability, DOVRA_MII_ABILITY_MODES, phy.autoneg_advertised);
    // Without gigabit this value starts from 0 and is not written.
    gigabit = PutBits(gigabit, DOVRA_MII_GIGABIT_HALF, 0);
    gigabit = PutBits(gigabit, DOVRA_MII_GIGABIT_FULL, (phy.autoneg_advertised & k1000Full) != 0);

    // Receiving pauses alone cannot be advertised: it goes out as full flow control.
    const dovra_fc_mode mode = hw->fc.current_mode;
    // Relies on full being the highest valid mode in the enumeration; dovra_fc_from_nvm lies above
    // it and must have been resolved before. Nothing has been written so far, so the PHY keeps its
    // old advertisement.
    if (mode > dovra_fc_full) {
        return dovra_fail(DOVRA_FAIL_CONFIG, "Flow control param set incorrectly");
    }
    // No flow control sets neither bit, sending alone sets the asymmetric bit only, and receiving
    // or full sets both. From 0x0DE1 with all four slower modes, no flow control gives 0x01E1.
    ability = PutBits(ability, DOVRA_MII_ABILITY_PAUSE,
                      mode == dovra_fc_rx_pause || mode == dovra_fc_full);
    ability = PutBits(ability, DOVRA_MII_ABILITY_ASYMMETRIC, mode != dovra_fc_none);

    status = phy.ops.write_reg(hw, DOVRA_MII_ADVERTISEMENT, ability);
    if (status != DOVRA_SUCCESS) return status;
    VekDebugPrint(VEK_TRACE_HARDWARE_CODE, "%s: Auto-Neg Advertising %x\n", __func__, ability);
    return has_gigabit ? phy.ops.write_reg(hw, DOVRA_MII_GIGABIT_CONTROL, gigabit) : DOVRA_SUCCESS;
}

dovra_status dovra_copper_link_autoneg(dovra_hw* hw) {
    VekTraceEntry();
    dovra_phy_info& phy = hw->phy;
    phy.autoneg_advertised &= phy.autoneg_allowed;
    // An empty choice would leave nothing to negotiate. Asking for 0x10 where 0x2F is allowed
    // masks down to 0, so all of 0x2F is advertised.
    if (phy.autoneg_advertised == 0) phy.autoneg_advertised = phy.autoneg_allowed;

    dovra_trace("Reconfiguring auto-neg advertisement params");
    dovra_status status = dovra_phy_setup_autoneg(hw);
    if (status != DOVRA_SUCCESS) {
        return dovra_fail(status, "Error Setting up Auto-Negotiation");
    }
    dovra_trace("Restarting Auto-Neg");
    // The restart comes after the advertisement is written, because the partner is sent what the
    // registers hold when negotiation begins. 0x0140 becomes 0x1340.
    status = dovra_update_phy_reg(hw, DOVRA_MII_CONTROL,
                                  {{DOVRA_MII_CONTROL_AUTONEG, 1}, {DOVRA_MII_CONTROL_RESTART, 1}});
    if (status != DOVRA_SUCCESS) return status;

    if (phy.wait_for_link) status = dovra_wait_autoneg(hw);
    if (status != DOVRA_SUCCESS) {
        return dovra_fail(status, "Error while waiting for autoneg to complete");
    }
    // Set even when no wait took place or it ran out, so the link still counts as one to be looked
    // up.
    hw->mac.get_link_status = true;
    return DOVRA_SUCCESS;
}

dovra_status dovra_phy_force_speed_duplex_setup(dovra_hw* hw, uint16_t* phy_control) {
    VekTraceEntry();
    hw->fc.current_mode = dovra_fc_none;
    // Duplex and speed are tested separately: 0x4 is in both masks and gives 100 Mb half, 0x2 is
    // in neither and gives 10 Mb full.
    const bool full_duplex = !(hw->mac.forced_speed_duplex & (k10Half | k100Half));
    const bool speed_100 = hw->mac.forced_speed_duplex & (k100Half | k100Full);

    uint32_t control = dovra_read_reg(hw, DOVRA_CTRL);
    control |= DOVRA_CTRL_FORCE_DUPLEX | DOVRA_CTRL_FORCE_SPEED;
    // Automatic speed detection has to go off, or it would compete with the forced speed. Full
    // duplex is cleared first and set again only if wanted: 0x0361 becomes 0x1941 for 0x8 and
    // 0x1840 for 0x1.
    control &= ~(DOVRA_CTRL_AUTO_SPEED | DOVRA_CTRL_FULL_DUPLEX);
    if (full_duplex) control |= DOVRA_CTRL_FULL_DUPLEX;
    control = PutBits(control, DOVRA_CTRL_SPEED, speed_100 ? 1 : 0);

    *phy_control = PutBits(*phy_control, DOVRA_MII_CONTROL_AUTONEG, 0);
    *phy_control = PutBits(*phy_control, DOVRA_MII_CONTROL_FULL_DUPLEX, full_duplex);
    *phy_control = PutBits(*phy_control, DOVRA_MII_CONTROL_SPEED_100, speed_100);
    *phy_control = PutBits(*phy_control, DOVRA_MII_CONTROL_SPEED_1000, 0);
    dovra_trace(full_duplex ? "Full Duplex" : "Half Duplex");
    dovra_trace(speed_100 ? "Forcing 100mb" : "Forcing 10mb");

    hw->mac.ops.config_collision_dist(hw);
    dovra_write_reg(hw, DOVRA_CTRL, control);
    return DOVRA_SUCCESS;
}

// Automatic crossover needs negotiation, so the routines below force a straight connection.
dovra_status dovra_phy_force_speed_duplex_m88(dovra_hw* hw) {
    VekTraceEntry();
    dovra_status status = DOVRA_SUCCESS;
    // The K461 skips the crossover register and goes straight to forcing; the others need it
    // written before the software reset below, which puts it into force.
    if (hw->phy.type != dovra_phy_K461) {
        uint16_t control = 0;
        status = dovra_update_phy_reg(
            hw, DOVRA_M88_CONTROL, {{DOVRA_M88_CONTROL_CROSSOVER, DOVRA_M88_STRAIGHT}}, &control);
        if (status != DOVRA_SUCCESS) return status;
        VekDebugPrint(VEK_TRACE_HARDWARE_CODE, "%s: M88 PSCR: %X\n", __func__, control);
    }
    status = force_mac_and_phy(hw);
    if (status != DOVRA_SUCCESS) return status;
    status = hw->phy.ops.phy_sw_reset(hw);
    if (status != DOVRA_SUCCESS) return status;

    // Decides two things: whether a missing link leads to a DSP reset, and whether settings have
    // to be restored after the wait.
    const bool first_generation = is_first_generation_m88(hw);
    status = wait_for_forced_link(hw, "M88 phy.", first_generation, __func__);
    if (status != DOVRA_SUCCESS || !first_generation) return status;

    // The reset has taken these two settings away.
    status = dovra_update_phy_reg(hw, DOVRA_M88_EXTENDED,
                                  {{DOVRA_M88_EXTENDED_TX_CLOCK, DOVRA_M88_TX_CLOCK_25_MHZ}});
    if (status != DOVRA_SUCCESS) return status;
    return dovra_update_phy_reg(hw, DOVRA_M88_CONTROL, {{DOVRA_M88_CONTROL_CARRIER_ON_TX, 1}});
}

dovra_status dovra_phy_force_speed_duplex_ovq(dovra_hw* hw) {
    VekTraceEntry();
    dovra_status status = force_mac_and_phy(hw);
    if (status != DOVRA_SUCCESS) return status;
    uint16_t control = 0;
    status = dovra_update_phy_reg(
        hw, DOVRA_OVQ_CONTROL,
        {{DOVRA_OVQ_CONTROL_AUTO_CROSSOVER, 0}, {DOVRA_OVQ_CONTROL_CROSSED, 0}}, &control);
    if (status != DOVRA_SUCCESS) return status;
    VekDebugPrint(VEK_TRACE_HARDWARE_CODE, "%s: OVQ PSCR: %X\n", __func__, control);
    VekDelayMicroseconds(kForcedSettleUs);
    return wait_for_forced_link(hw, "OVQ phy.", false, __func__);
}

dovra_status dovra_phy_force_speed_duplex_yal(dovra_hw* hw) {
    VekTraceEntry();
    dovra_status status = force_mac_and_phy(hw);
    if (status != DOVRA_SUCCESS) return status;
    uint16_t crossover = 0;
    // Both bits are cleared, so crossover is neither automatic nor forced to crossed: 0xFFFF
    // becomes 0xFF3F.
    status = dovra_update_phy_reg(
        hw, DOVRA_YAL_CROSSOVER,
        {{DOVRA_YAL_CROSSOVER_AUTOMATIC, 0}, {DOVRA_YAL_CROSSOVER_FORCED, 0}}, &crossover);
    if (status != DOVRA_SUCCESS) return status;
    VekDebugPrint(VEK_TRACE_HARDWARE_CODE, "%s: YAL PMC: %X\n", __func__, crossover);
    VekDelayMicroseconds(kForcedSettleUs);
    return wait_for_forced_link(hw, "YAL phy.", false, __func__);
}

// The forced control value is the one PHY write made here; no crossover register is touched.
dovra_status dovra_phy_force_speed_duplex_K367(dovra_hw* hw) {
    VekTraceEntry();
    const dovra_status status = force_mac_and_phy(hw);
    if (status != DOVRA_SUCCESS) return status;
    VekDelayMicroseconds(kForcedSettleUs);
    return wait_for_forced_link(hw, "K367 phy", false, __func__);
}

dovra_status dovra_wait_autoneg(dovra_hw* hw) {
    VekTraceEntry();
    // An empty slot leaves nothing to poll, so it counts as success.
    if (hw->phy.ops.read_reg == nullptr) return DOVRA_SUCCESS;
    dovra_status status = DOVRA_SUCCESS;
    (void)VekPoll(POLL_ORDER::READ_THEN_PAUSE, kAutonegPolls, kAutonegPauseUs, [&] {
        uint16_t value = 0;
        status = hw->phy.ops.read_reg(hw, DOVRA_MII_STATUS, &value);
        // The second value decides, as the first may be a latched one. Here a failure of either
        // read ends the wait, while dovra_phy_has_link_generic forgives the first.
        if (status == DOVRA_SUCCESS) status = hw->phy.ops.read_reg(hw, DOVRA_MII_STATUS, &value);
        return status != DOVRA_SUCCESS || GetBits(value, DOVRA_MII_STATUS_NEGOTIATED);
    });
    return status;
}

dovra_status dovra_phy_has_link_generic(dovra_hw* hw, uint32_t iterations, uint32_t interval_us,
                                        bool* link) {
    VekTraceEntry();
    if (hw->phy.ops.read_reg == nullptr) return DOVRA_SUCCESS;
    // Long intervals count in whole milliseconds.
    const uint32_t pause_us = interval_us < 1'000 ? interval_us : interval_us / 1'000 * 1'000;
    dovra_status status = DOVRA_SUCCESS;
    *link = VekPoll(POLL_ORDER::READ_THEN_PAUSE, iterations, pause_us, [&] {
        // The first read only clears the latch. If it fails, somebody else may hold the PHY.
        uint16_t value = 0;
        if (hw->phy.ops.read_reg(hw, DOVRA_MII_STATUS, &value) != DOVRA_SUCCESS) {
            // Gives the other holder one interval to let go before the read that counts. A round
            // with a failed first read can thus last two intervals.
            VekDelayMicroseconds(pause_us);
        }
        status = hw->phy.ops.read_reg(hw, DOVRA_MII_STATUS, &value);
        // A failed read also answers true to stop the polling at once, which is why link is true
        // on failure. status holds the result of the last second read.
        return status != DOVRA_SUCCESS || GetBits(value, DOVRA_MII_STATUS_LINK);
    });
    return status;
}
