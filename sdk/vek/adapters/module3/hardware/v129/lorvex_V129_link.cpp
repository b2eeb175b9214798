#include "module3/hardware/v129/lorvex_V129_link.h"

#include "module3/hardware/common/lorvex_glue.h"
#include "module3/hardware/common/lorvex_host_interface.h"
#include "module3/hardware/common/lorvex_link.h"
#include "module3/hardware/common/lorvex_multispeed_fiber.h"
#include "module3/hardware/common/lorvex_words.h"
#include "module3/hardware/lorvex_api.h"
#include "module3/hardware/phy/lorvex_phy.h"
#include "module3/hardware/v129/lorvex_V129.h"

namespace {

constexpr uint32_t MODE_TOP_BIT = 1u << LORVEX_V129_MODE.High;
// Of LORVEX_V129_AUTONEG_CONTROL2.
constexpr BIT_FIELD LINK_STOPS = Bits(30, 28);
constexpr uint32_t LINK_STOP_ON_D3 = 1u << 30 | 1u << 28;
// Of LORVEX_BACKPLANE_PARTNER.
constexpr BIT_FIELD NEGOTIATION_STATE = Bits(19, 16);
// Of LORVEX_PINS.
constexpr uint32_t PIN_RATE_IS_OUTPUT = 1u << 13;
constexpr uint32_t PIN_RATE_10G = 1u << 5;
constexpr uint32_t PIN_LASER_OFF = 1u << 3;

constexpr uint16_t EEPROM_CONTROL_2 = 1;
constexpr uint16_t EEPROM_NO_LINK_IN_D3 = 1u << 1;

constexpr uint32_t SMARTSPEED_ON = 1;  // and 0 automatic

constexpr uint32_t kSettleMs = 50;
constexpr uint32_t kTriesWithKr = 3;

bool NegotiatesOnBackplane(uint32_t control) {
    const uint32_t mode = GetBits(control, LORVEX_V129_MODE);
    return mode == LORVEX_V129_MODE_BACKPLANE || mode == LORVEX_V129_MODE_BACKPLANE_1G ||
           mode == LORVEX_V129_MODE_BACKPLANE_100M;
}

uint32_t SpeedsOfMode(uint32_t control) {
    const uint32_t advertised =
        (control & (LORVEX_V129_KR | LORVEX_V129_KX4) ? LORVEX_SPEED_10G : 0) |
        (control & LORVEX_V129_KX ? LORVEX_SPEED_1G : 0);
    switch (GetBits(control, LORVEX_V129_MODE)) {
        case LORVEX_V129_MODE_1G:
        case LORVEX_V129_MODE_1G_NEGOTIATED:
            return LORVEX_SPEED_1G;
        case LORVEX_V129_MODE_10G_PARALLEL:
        case LORVEX_V129_MODE_10G_SERIAL:
            return LORVEX_SPEED_10G;
        case LORVEX_V129_MODE_1G_100M:
            return LORVEX_SPEED_1G | LORVEX_SPEED_100M;
        case LORVEX_V129_MODE_BACKPLANE_100M:
            return advertised | LORVEX_SPEED_100M;
    }
    return advertised;
}

// 10 Gb/s is advertised only in the ways that `original` has.
uint32_t AdvertiseOnBackplane(const lorvex_hw* hw, uint32_t control, uint32_t original,
                              uint32_t speeds) {
    control &= ~(LORVEX_V129_KX4 | LORVEX_V129_KX | LORVEX_V129_KR);
    if (speeds & LORVEX_SPEED_10G) {
        control |= original & LORVEX_V129_KX4;
        if (!hw->phy.smartspeed_downshift) control |= original & LORVEX_V129_KR;
    }
    if (speeds & LORVEX_SPEED_1G) control |= LORVEX_V129_KX;
    return control;
}

// SFI cannot negotiate its speed, so only a request for a single one changes the mode.
uint32_t SwitchSfiSpeed(const lorvex_hw* hw, uint32_t control, uint32_t speeds, bool autoneg) {
    uint32_t mode = GetBits(control, LORVEX_V129_MODE);
    if (speeds == LORVEX_SPEED_10G &&
        (mode == LORVEX_V129_MODE_1G || mode == LORVEX_V129_MODE_1G_NEGOTIATED)) {
        mode = LORVEX_V129_MODE_10G_SERIAL;
    } else if (speeds == LORVEX_SPEED_1G && mode == LORVEX_V129_MODE_10G_SERIAL) {
        mode = autoneg || hw->phy.type == LORVEX_PHY_QSFP_OWN ? LORVEX_V129_MODE_1G_NEGOTIATED
                                                              : LORVEX_V129_MODE_1G;
    }
    return PutBits(control, LORVEX_V129_MODE, mode);
}

lorvex_status LetLinkSettle(lorvex_hw* hw, bool await_negotiation,
                            const char* function = __builtin_FUNCTION()) {
    lorvex_status status = LORVEX_SUCCESS;
    if (await_negotiation && !VekPoll(POLL_ORDER::READ_THEN_PAUSE, 45, 100'000, [hw] {
            return (lorvex_read_reg(hw, LORVEX_LINKS) & LORVEX_LINKS_AUTONEG_COMPLETE) != 0;
        })) {
        status = lorvex_fail(LORVEX_FAIL_AUTONEG, "Autoneg did not complete.", function);
    }
    VekDelayMilliseconds(kSettleMs);
    return status;
}

lorvex_status LockAgainstLinkManager(lorvex_hw* hw, bool* locked) {
    *locked = false;
    if (!lorvex_verify_lesm_fw_enabled_V129(hw)) return LORVEX_SUCCESS;
    const lorvex_status status = hw->mac.ops.acquire_swfw_sync(hw, LORVEX_RESOURCE_LINK_CONTROL);
    *locked = status == LORVEX_SUCCESS;
    return status;
}

void Unlock(lorvex_hw* hw, bool locked) {
    if (locked) hw->mac.ops.release_swfw_sync(hw, LORVEX_RESOURCE_LINK_CONTROL);
}

struct LINK_ATTEMPT {
    lorvex_status Status = LORVEX_SUCCESS;
    uint32_t Speed = LORVEX_SPEED_UNKNOWN;
    bool Up = false;

    bool IsFinal() const { return Status != LORVEX_SUCCESS || Up; }
};

LINK_ATTEMPT TryLink(lorvex_hw* hw, uint32_t speeds, bool wait, uint32_t checks) {
    LINK_ATTEMPT attempt = {lorvex_setup_mac_link_V129(hw, speeds, wait)};
    for (uint32_t check = 0; check < checks && !attempt.IsFinal(); ++check) {
        VekDelayMilliseconds(100);
        attempt.Status = lorvex_check_link(hw, &attempt.Speed, &attempt.Up, false);
    }
    return attempt;
}

}  // namespace

void lorvex_init_mac_link_ops_V129(lorvex_hw* hw) {
    VekTraceEntry();
    lorvex_mac_ops& ops = hw->mac.ops;
    // The laser stays on for management traffic.
    const bool owns_laser =
        ops.get_media_type(hw) == LORVEX_MEDIA_FIBER && !lorvex_fw_manageability_enabled(hw);
    ops.disable_tx_laser = owns_laser ? lorvex_disable_tx_laser_V129 : nullptr;
    ops.enable_tx_laser = owns_laser ? lorvex_enable_tx_laser_V129 : nullptr;
    ops.flap_tx_laser = owns_laser ? lorvex_flap_tx_laser_multispeed_fiber : nullptr;

    const uint32_t media = lorvex_get_media_type(hw);
    if (hw->phy.dual_speed_fiber) {
        ops.setup_link = lorvex_setup_mac_link_multispeed_fiber;
        ops.setup_mac_link = lorvex_setup_mac_link_V129;
        ops.set_rate_select_speed = media == LORVEX_MEDIA_FIBER_FIXED
                                        ? lorvex_set_soft_rate_select_speed
                                        : lorvex_set_hard_rate_select_speed;
    } else if (media == LORVEX_MEDIA_BACKPLANE && hw->phy.smartspeed_mode <= SMARTSPEED_ON &&
               !lorvex_verify_lesm_fw_enabled_V129(hw)) {
        ops.setup_link = lorvex_setup_mac_link_smartspeed;
    } else {
        ops.setup_link = lorvex_setup_mac_link_V129;
    }
}

// ---- The mode register

lorvex_status lorvex_read_autoneg_control_V129(lorvex_hw* hw, bool* locked, uint32_t* value) {
    VekTraceEntry();
    if (LockAgainstLinkManager(hw, locked) != LORVEX_SUCCESS) return LORVEX_FAIL_SEMAPHORE;
    *value = lorvex_read_confirmed_reg(hw, LORVEX_AUTONEG_CONTROL);
    return LORVEX_SUCCESS;
}

lorvex_status lorvex_write_autoneg_control_V129(lorvex_hw* hw, uint32_t value, bool locked) {
    VekTraceEntry();
    lorvex_status status = LORVEX_SUCCESS;
    if (!lorvex_check_reset_blocked(hw)) {
        if (!locked && LockAgainstLinkManager(hw, &locked) != LORVEX_SUCCESS) {
            return LORVEX_FAIL_SEMAPHORE;
        }
        lorvex_write_reg(hw, LORVEX_AUTONEG_CONTROL, value);
        status = lorvex_reset_pipeline_V129(hw);
    }
    Unlock(hw, locked);
    return status;
}

lorvex_status lorvex_reset_pipeline_V129(lorvex_hw* hw) {
    VekTraceEntry();
    lorvex_allow_link_V129(hw);
    const uint32_t control =
        lorvex_read_confirmed_reg(hw, LORVEX_AUTONEG_CONTROL) | LORVEX_AUTONEG_CONTROL_RESTART;
    // Only a change of the mode restarts the whole pipeline.
    lorvex_write_reg(hw, LORVEX_AUTONEG_CONTROL, control ^ MODE_TOP_BIT);
    const bool restarted = VekPoll(POLL_ORDER::PAUSE_THEN_READ, 10, 4'000, [hw] {
        return GetBits(lorvex_read_reg(hw, LORVEX_BACKPLANE_PARTNER), NEGOTIATION_STATE) != 0;
    });
    if (!restarted) lorvex_trace("auto negotiation not completed");
    lorvex_write_reg(hw, LORVEX_AUTONEG_CONTROL, control);
    lorvex_flush(hw);
    return restarted ? LORVEX_SUCCESS : LORVEX_FAIL_RESET;
}

// ---- Link set-up

lorvex_status lorvex_get_link_capabilities_V129(lorvex_hw* hw, uint32_t* speeds, bool* autoneg) {
    VekTraceEntry();
    const uint32_t module = hw->phy.module_type;
    if (hw->mac.fixed_link_platform ||
        (module >= LORVEX_MODULE_1G_T_PORT0 && module <= LORVEX_MODULE_1G_LX_PORT1)) {
        *speeds = LORVEX_SPEED_1G;
        *autoneg = !hw->mac.fixed_link_platform;
        return LORVEX_SUCCESS;
    }

    // The register itself has only what the last set-up asked for.
    const uint32_t control = hw->mac.saved_autoneg_control_valid
                                 ? hw->mac.saved_autoneg_control
                                 : lorvex_read_reg(hw, LORVEX_AUTONEG_CONTROL);
    *speeds = SpeedsOfMode(control);
    *autoneg = NegotiatesOnBackplane(control) ||
               GetBits(control, LORVEX_V129_MODE) == LORVEX_V129_MODE_1G_NEGOTIATED;
    if (hw->phy.dual_speed_fiber) {
        *speeds |= LORVEX_SPEED_10G | LORVEX_SPEED_1G;
        *autoneg = hw->phy.media_type != LORVEX_MEDIA_FIBER_QSFP;
    }
    return LORVEX_SUCCESS;
}

lorvex_status lorvex_setup_mac_link_V129(lorvex_hw* hw, uint32_t speeds, bool wait) {
    VekTraceEntry();
    const uint32_t current = lorvex_read_confirmed_reg(hw, LORVEX_AUTONEG_CONTROL);
    const uint32_t control2 = lorvex_read_confirmed_reg(hw, LORVEX_V129_AUTONEG_CONTROL2);
    const uint32_t original =
        hw->mac.saved_autoneg_control_valid ? hw->mac.saved_autoneg_control : current;

    uint32_t possible = 0;
    bool autoneg = false;
    lorvex_status status = lorvex_get_link_capabilities(hw, &possible, &autoneg);
    if (status != LORVEX_SUCCESS) return status;
    speeds &= possible;
    if (speeds == 0) return LORVEX_FAIL_LINK_SETUP;

    uint32_t control = current;
    if (NegotiatesOnBackplane(current)) {
        control = AdvertiseOnBackplane(hw, current, original, speeds);
    } else if (GetBits(control2, LORVEX_V129_SERIAL_PMA) == LORVEX_V129_SERIAL_SFI &&
               !(current & LORVEX_V129_1G_PMA_KX_BX)) {
        control = SwitchSfiSpeed(hw, current, speeds, autoneg);
    }
    if (control == current) return LORVEX_SUCCESS;

    lorvex_keep_autoneg_control(hw, current, PutBits(control2, LINK_STOPS, 0));
    status = hw->mac.ops.write_autoneg_control(hw, control, false);
    if (status != LORVEX_SUCCESS) return status;
    return LetLinkSettle(hw, wait && NegotiatesOnBackplane(current));
}

lorvex_status lorvex_setup_mac_link_smartspeed(lorvex_hw* hw, uint32_t speeds, bool wait) {
    VekTraceEntry();
    const uint32_t control = lorvex_read_reg(hw, LORVEX_AUTONEG_CONTROL);
    hw->phy.advertised_speeds = speeds & (LORVEX_SPEED_10G | LORVEX_SPEED_1G | LORVEX_SPEED_100M);
    hw->phy.smartspeed_downshift = false;

    LINK_ATTEMPT attempt;
    for (uint32_t i = 0; i < kTriesWithKr && !attempt.IsFinal(); ++i) {
        attempt = TryLink(hw, speeds, wait, 5);
    }
    if (!attempt.IsFinal() && (control & LORVEX_V129_KR) &&
        (control & (LORVEX_V129_KX | LORVEX_V129_KX4))) {
        hw->phy.smartspeed_downshift = true;
        attempt = TryLink(hw, speeds, wait, 6);
        hw->phy.smartspeed_downshift = false;
        if (!attempt.IsFinal()) attempt.Status = lorvex_setup_mac_link_V129(hw, speeds, wait);
    }
    if (attempt.Up && attempt.Speed == LORVEX_SPEED_1G) {
        lorvex_trace("Smartspeed has downgraded the link speed from the maximum advertised");
    }
    return attempt.Status;
}

lorvex_status lorvex_start_mac_link_V129(lorvex_hw* hw, bool wait) {
    VekTraceEntry();
    bool locked = false;
    const lorvex_status status = LockAgainstLinkManager(hw, &locked);
    if (status != LORVEX_SUCCESS) return status;
    (void)lorvex_reset_pipeline_V129(hw);
    Unlock(hw, locked);
    return LetLinkSettle(
        hw, wait && NegotiatesOnBackplane(lorvex_read_reg(hw, LORVEX_AUTONEG_CONTROL)));
}

lorvex_status lorvex_setup_copper_link_V129(lorvex_hw* hw, uint32_t speeds, bool wait) {
    VekTraceEntry();
    const lorvex_status status = hw->phy.ops.setup_phy_link_speed(hw, speeds, wait);
    (void)lorvex_start_mac_link_V129(hw, wait);
    return status;
}

void lorvex_stop_mac_link_on_d3_V129(lorvex_hw* hw) {
    VekTraceEntry();
    uint16_t word = 0;
    (void)lorvex_read_word(hw, EEPROM_CONTROL_2, &word);
    if (!lorvex_fw_passthrough_mode(hw) && (word & EEPROM_NO_LINK_IN_D3)) {
        lorvex_set_reg_bits(hw, LORVEX_V129_AUTONEG_CONTROL2, LINK_STOP_ON_D3);
    }
}

uint32_t lorvex_allow_link_V129(lorvex_hw* hw) {
    const uint32_t found = lorvex_read_confirmed_reg(hw, LORVEX_V129_AUTONEG_CONTROL2);
    const uint32_t control2 = PutBits(found, LINK_STOPS, 0);
    if (control2 != found) {
        lorvex_write_reg(hw, LORVEX_V129_AUTONEG_CONTROL2, control2);
        lorvex_flush(hw);
    }
    return control2;
}

// ---- Laser and rate select

void lorvex_disable_tx_laser_V129(lorvex_hw* hw) {
    VekTraceEntry();
    if (lorvex_check_reset_blocked(hw)) return;
    lorvex_change_pins(hw, 0, PIN_LASER_OFF);
    VekDelayMicroseconds(100);
}

void lorvex_enable_tx_laser_V129(lorvex_hw* hw) {
    VekTraceEntry();
    lorvex_change_pins(hw, PIN_LASER_OFF, 0);
    VekDelayMilliseconds(100);
}

void lorvex_flap_tx_laser_multispeed_fiber(lorvex_hw* hw) {
    VekTraceEntry();
    if (lorvex_check_reset_blocked(hw) || !hw->mac.laser_flap_pending) return;
    lorvex_disable_tx_laser_V129(hw);
    lorvex_enable_tx_laser_V129(hw);
    hw->mac.laser_flap_pending = false;
}

void lorvex_set_hard_rate_select_speed(lorvex_hw* hw, uint32_t speed) {
    VekTraceEntry();
    if (speed != LORVEX_SPEED_10G && speed != LORVEX_SPEED_1G) {
        return lorvex_trace("Invalid fixed module speed");
    }
    lorvex_change_pins(hw, PIN_RATE_10G,
                       PIN_RATE_IS_OUTPUT | (speed == LORVEX_SPEED_10G ? PIN_RATE_10G : 0));
}
