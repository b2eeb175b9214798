/*
 * Advertises the requested pause mode and later works out which mode both ends agreed on. The
 * setup functions check fc.requested_mode and, except on fiber, write it into the port's
 * advertisement register. The autoneg functions then read the negotiation's status and both ends'
 * advertisements through a NEGOTIATION table, and fall back on the requested mode when that gives
 * no result. The two halves share hw->fc, where fc_autoneg_off makes the second half skip the
 * negotiation.
 */
#include "module3/hardware/v345/lorvex_V345_flow_control.h"

#include "module3/hardware/common/lorvex_flow_control.h"
#include "module3/hardware/common/lorvex_glue.h"
#include "module3/hardware/v345/lorvex_V345_link.h"
#include "module3/hardware/v345/lorvex_V345_m88.h"
#include "module3/hardware/v345/lorvex_V345_roles.h"

namespace {

// Pause and Asymmetric are masks within Register. Their places differ between the two ends of a
// link, so each end has its own.
struct PAUSE_REGISTER {
    uint32_t Register;
    uint32_t Pause;
    uint32_t Asymmetric;
};

// Where a kind of port keeps the state of its negotiation.
struct NEGOTIATION {
    lorvex_status (*Read)(lorvex_hw* hw, uint32_t reg, uint32_t* value);
    uint32_t Status;
    uint32_t StatusComplete;
    PAUSE_REGISTER Local;
    PAUSE_REGISTER Partner;
    // Concerns the reads of Local and Partner. A failed read of Status is reported on every path.
    bool TracesFailedReads;
};

// Gives the 16-bit PHY read the signature that NEGOTIATION::Read needs.
lorvex_status ReadM88(lorvex_hw* hw, uint32_t reg, uint32_t* value) {
    uint16_t word = 0;
    const lorvex_status status = hw->phy.ops.read_phy_reg(hw, reg, 0, &word);
    *value = word;
    return status;
}

constexpr uint32_t SERDES_STATUS = 0x4200;
constexpr uint32_t SERDES_STATUS_COMPLETE = 1u << 28;

// The local pair is in bits 28 and 29, the partner's in bits 10 and 11, so the two values cannot
// be compared mask for mask.
constexpr NEGOTIATION kBackplane = {
    .Read = lorvex_read_serdes,
    .Status = SERDES_STATUS,
    .StatusComplete = SERDES_STATUS_COMPLETE,
    .Local = {0x422C, 1u << 28, 1u << 29},
    .Partner = {0x436C, 1u << 10, 1u << 11},
    .TracesFailedReads = true,
};

// Shares the status register with the backplane, but the partner's pair stands one bit higher than
// the local one.
constexpr NEGOTIATION kFiber = {
    .Read = lorvex_read_serdes,
    .Status = SERDES_STATUS,
    .StatusComplete = SERDES_STATUS_COMPLETE,
    .Local = {0x5918, 1u << 1, 1u << 2},
    .Partner = {0x591C, 1u << 2, 1u << 3},
    .TracesFailedReads = true,
};

constexpr NEGOTIATION kM88 = {
    .Read = ReadM88,
    .Status = LORVEX_MII_STATUS,
    .StatusComplete = LORVEX_MII_STATUS_AUTONEG_COMPLETE,
    .Local = {LORVEX_MII_ADVERTISEMENT, LORVEX_MII_PAUSE, LORVEX_MII_ASYMMETRIC_PAUSE},
    .Partner = {LORVEX_MII_PARTNER, LORVEX_MII_PAUSE, LORVEX_MII_ASYMMETRIC_PAUSE},
    .TracesFailedReads = false,
};

constexpr char kNotComplete[] = "Auto-Negotiation did not complete";

// The default argument is evaluated where the call stands, so a trace names the setup function and
// not this helper. lorvex_fc_default is replaced in hw->fc itself, so that later steps, the
// fallback in Resolve among them, find a real mode.
lorvex_status SettleRequestedMode(lorvex_hw* hw, const char* function = __builtin_FUNCTION()) {
    if (hw->fc.strict_ieee && hw->fc.requested_mode == lorvex_fc_rx_pause) {
        return lorvex_fail(LORVEX_FAIL_FLOW_CONTROL_CONFIG,
                           "lorvex_fc_rx_pause not valid in strict IEEE mode\n", function);
    }
    if (hw->fc.requested_mode == lorvex_fc_default) hw->fc.requested_mode = lorvex_fc_full;
    return LORVEX_SUCCESS;
}

// Relies on lorvex_fc_full being the highest valid mode. It has to run after SettleRequestedMode,
// because lorvex_fc_default lies above it and would be refused.
lorvex_status CheckRequestedMode(lorvex_hw* hw, const char* function = __builtin_FUNCTION()) {
    if (hw->fc.requested_mode <= lorvex_fc_full) return LORVEX_SUCCESS;
    return lorvex_fail(LORVEX_FAIL_CONFIG, "Flow control param set incorrectly\n", function);
}

// Receiving alone cannot be advertised: it offers both directions, and the resolution settles it.
uint32_t Advertise(lorvex_hw* hw, const PAUSE_REGISTER& reg, uint32_t value) {
    const lorvex_fc_mode mode = hw->fc.requested_mode;
    // Both bits go first, so that an earlier advertisement does not linger; the rest of the
    // register is kept.
    value &= ~(reg.Pause | reg.Asymmetric);
    if (mode == lorvex_fc_rx_pause || mode == lorvex_fc_full)
        return value | reg.Pause | reg.Asymmetric;
    // Sending alone offers the asymmetric bit. Any other mode left here, an unknown one included,
    // offers neither.
    return mode == lorvex_fc_tx_pause ? value | reg.Asymmetric : value;
}

// Goes from the cheapest reason to give up to the dearest: negotiation switched off, link down,
// negotiation incomplete, advertisements unreadable. Each one gives the same status, since the
// caller falls back in the same way.
lorvex_status Negotiate(lorvex_hw* hw, const NEGOTIATION& path, const char* function) {
    constexpr lorvex_status kNotNegotiated = LORVEX_FAIL_FLOW_CONTROL_AUTONEG;
    if (hw->fc.fc_autoneg_off) {
        return lorvex_fail(kNotNegotiated, "Flow control autoneg is disabled", function);
    }
    uint32_t speed = 0;
    bool link_up = false;
    (void)hw->mac.ops.check_link(hw, &speed, &link_up, false);
    // The status of check_link is ignored. link_up starts as false, so a check that fails without
    // storing anything counts as a link that is down.
    if (!link_up) return lorvex_fail(kNotNegotiated, "The link is down", function);
    uint32_t state = 0;
    if (path.Read(hw, path.Status, &state) != LORVEX_SUCCESS || !(state & path.StatusComplete)) {
        return lorvex_fail(kNotNegotiated, kNotComplete, function);
    }
    uint32_t local = 0;
    uint32_t partner = 0;
    if (path.Read(hw, path.Local.Register, &local) != LORVEX_SUCCESS ||
        path.Read(hw, path.Partner.Register, &partner) != LORVEX_SUCCESS) {
        if (path.TracesFailedReads) lorvex_trace(kNotComplete, function);
        return kNotNegotiated;
    }
    // Both pairs of masks go along, because the two registers may hold the bits in different
    // places.
    return lorvex_negotiate_fc(hw, local, partner, path.Local.Pause, path.Local.Asymmetric,
                               path.Partner.Pause, path.Partner.Asymmetric);
}

void Resolve(lorvex_hw* hw, const NEGOTIATION& path, const char* function = __builtin_FUNCTION()) {
    // After a success the mode that lorvex_negotiate_fc settled on stands. Otherwise the requested
    // mode replaces whatever an earlier negotiation left in current_mode.
    hw->fc.fc_was_autonegged = Negotiate(hw, path, function) == LORVEX_SUCCESS;
    if (!hw->fc.fc_was_autonegged) hw->fc.current_mode = hw->fc.requested_mode;
}

}  // namespace

lorvex_status lorvex_setup_fc_V345em(lorvex_hw* hw) {
    VekTraceEntry();
    lorvex_status status = SettleRequestedMode(hw);
    if (status == LORVEX_SUCCESS) status = CheckRequestedMode(hw);
    if (status != LORVEX_SUCCESS) return status;
    // Comes after the checks, so a bad mode is refused even on a port that has nothing to
    // advertise.
    if (!lorvex_has_role(hw, lorvex_role::X_KR_SECOND, lorvex_role::A_KR)) return LORVEX_SUCCESS;

    const PAUSE_REGISTER& local = kBackplane.Local;
    uint32_t value = 0;
    status = lorvex_read_serdes(hw, local.Register, &value);
    if (status != LORVEX_SUCCESS) return status;
    // Set once the register has been read, so a failed read leaves the flag as it was. From here
    // on Negotiate gives up at once and the requested mode applies.
    hw->fc.fc_autoneg_off = true;
    return lorvex_write_serdes(hw, local.Register, Advertise(hw, local, value));
}

lorvex_status lorvex_setup_fc_backplane_v345em_a(lorvex_hw* hw) {
    VekTraceEntry();
    lorvex_status status = SettleRequestedMode(hw);
    if (status != LORVEX_SUCCESS) return status;
    const PAUSE_REGISTER& local = kBackplane.Local;
    uint32_t value = 0;
    status = lorvex_fail(lorvex_read_serdes(hw, local.Register, &value), kNotComplete);
    // Here the mode is checked after the read, so when both are bad the failed read is the one
    // reported.
    if (status == LORVEX_SUCCESS) status = CheckRequestedMode(hw);
    if (status != LORVEX_SUCCESS) return status;
    (void)lorvex_write_serdes(hw, local.Register, Advertise(hw, local, value));
    // The partner learns of a new advertisement in a new negotiation, so the restart has to follow
    // the write.
    return lorvex_restart_an_internal_phy_v345em(hw);
}

// Does without CheckRequestedMode, so an unknown mode is no error here: Advertise then offers
// neither bit.
lorvex_status lorvex_setup_fc_sgmii_v345em_a(lorvex_hw* hw) {
    uint32_t value = 0;
    lorvex_status status = SettleRequestedMode(hw);
    if (status == LORVEX_SUCCESS) status = ReadM88(hw, LORVEX_MII_ADVERTISEMENT, &value);
    if (status != LORVEX_SUCCESS) return status;
    (void)hw->phy.ops.write_phy_reg(hw, LORVEX_MII_ADVERTISEMENT, 0,
                                    static_cast<uint16_t>(Advertise(hw, kM88.Local, value)));
    // Read back first, so that the restart bit is added to the control bits already set.
    status = ReadM88(hw, LORVEX_MII_CONTROL, &value);
    if (status != LORVEX_SUCCESS) return status;
    (void)hw->phy.ops.write_phy_reg(hw, LORVEX_MII_CONTROL, 0,
                                    static_cast<uint16_t>(value | LORVEX_MII_CONTROL_RESTART));
    return LORVEX_SUCCESS;
}

lorvex_status lorvex_setup_fc_fiber_v345em_a(lorvex_hw* hw) {
    VekTraceEntry();
    // The fiber setup leaves the requested mode unchecked and the advertisement untouched. While
    // the flag is set, resolving falls back on the requested mode.
    hw->fc.fc_autoneg_off = true;
    return LORVEX_SUCCESS;
}

void lorvex_fc_autoneg_backplane_v345em_a(lorvex_hw* hw) { Resolve(hw, kBackplane); }
void lorvex_fc_autoneg_sgmii_v345em_a(lorvex_hw* hw) { Resolve(hw, kM88); }
void lorvex_fc_autoneg_fiber_v345em_a(lorvex_hw* hw) { Resolve(hw, kFiber); }
