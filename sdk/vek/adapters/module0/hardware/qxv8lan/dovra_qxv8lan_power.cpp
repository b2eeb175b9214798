/*
 * Lowers the power use of the chipset LAN's PHY and brings it back. Low-power link-up is set in
 * the MAC's control register on the older types, with smart speed adjusted on an ovq3, and in the
 * PHY itself through dovra_set_lplu_state_zwblan. Suspending collects the new control value in a
 * local variable, lets SuspendK467 change it, and writes it before the settings are copied into
 * the PHY. Resuming first makes the PHY reachable, then undoes the K467 settings. SuspendK467 and
 * ResumeK467 use the locked accessors, so their callers hold the software flag.
 */
#include "module0/hardware/qxv8lan/dovra_qxv8lan_power.h"

#include "module0/hardware/common/dovra_glue.h"
#include "module0/hardware/phy/dovra_phy_power.h"
#include "module0/hardware/qxv8lan/dovra_qxv8lan_firmware.h"
#include "module0/hardware/qxv8lan/dovra_qxv8lan_phy_reset.h"
#include "module0/hardware/qxv8lan/dovra_qxv8lan_registers.h"
#include "module0/hardware/qxv8lan/dovra_qxv8lan_workarounds.h"

namespace {

constexpr uint32_t K467_SLEEP_CONTROL = dovra_phy_offset(769, 28);
constexpr BIT_FIELD K467_SLEEP_CONTROL_ENABLED = Bits(12, 12);
constexpr uint32_t K467_LPI_GPIO = dovra_phy_offset(772, 18);
constexpr BIT_FIELD K467_LPI_GPIO_AUTOMATIC = Bits(11, 11);
constexpr uint32_t K467_MEMORY_POWER = dovra_phy_offset(772, 26);
constexpr BIT_FIELD K467_MEMORY_POWER_AWAKE = Bits(4, 4);
constexpr uint32_t K467_SUSPEND = dovra_phy_offset(772, 29);
constexpr BIT_FIELD K467_SUSPEND_ON = Bits(1, 1);
constexpr uint32_t K467_WAKEUP_CONTROL = dovra_phy_offset(DOVRA_PYM_WAKEUP_PAGE, 70);
constexpr BIT_FIELD K467_WAKEUP_CONTROL_ARMED = Bits(7, 7);

// Values of phy.smart_speed_mode; with a different value SetLplu leaves the PHY's setting as it
// is.
constexpr uint32_t kSmartSpeedOn = 1;
constexpr uint32_t kSmartSpeedOff = 2;

// Of phy.autoneg_advertised.
constexpr uint16_t k100Full = 0x08;
// Complete sets of modes: 0x0F adds the two 100 Mb/s bits to 0x03, and 0x2F adds 0x20 but not
// 0x10.
constexpr uint16_t kAllUpTo10 = 0x03;
constexpr uint16_t kAllUpTo100 = 0x0F;
constexpr uint16_t kAllUpTo1000 = 0x2F;

// Goes through the plain accessor, unlike the K467 helpers, whose caller already holds the
// software flag.
dovra_status SetSmartSpeed(dovra_hw* hw, bool on) {
    return dovra_update_phy_reg(hw, DOVRA_OVQ_CONFIG, {{DOVRA_OVQ_CONFIG_SMART_SPEED, on}});
}

// On an ovq3 low-power link-up and smart speed exclude each other.
dovra_status SetLplu(dovra_hw* hw, uint32_t control_bit, bool active) {
    (active ? dovra_set_reg_bits : dovra_clear_reg_bits)(hw, QXV_PHY_CONTROL, control_bit);
    // For other PHYs the bit in the MAC is all there is to change.
    if (hw->phy.type != dovra_phy_ovq3) return DOVRA_SUCCESS;
    if (active) {
        const dovra_status status = hw->mac.type == dovra_qxv8lan
                                        ? dovra_gig_downshift_workaround_qxv8lan(hw)
                                        : DOVRA_SUCCESS;
        return status != DOVRA_SUCCESS ? status : SetSmartSpeed(hw, false);
    }
    // Once low-power link-up is off, smart speed returns to the configured mode: 1 turns it on, 2
    // off.
    const uint32_t mode = hw->phy.smart_speed_mode;
    if (mode != kSmartSpeedOn && mode != kSmartSpeedOff) return DOVRA_SUCCESS;
    return SetSmartSpeed(hw, mode == kSmartSpeedOn);
}

// A link with EEE at 100 Mb/s saves more than low-power link-up, which *phy_control loses then.
dovra_status SuspendK467(dovra_hw* hw, uint32_t* phy_control) {
    uint16_t eee = 0;
    const dovra_status status = dovra_read_emi_reg_locked(hw, K467_EMI_EEE_ADVERTISEMENT, &eee);
    if (status != DOVRA_SUCCESS) return status;
    // Both ends must offer EEE at 100 Mb/s and the link must be allowed to run at 100 full duplex:
    // advertised 6 and partner 2 share bit 2, partner 4 does not.
    if ((eee & hw->dev_spec.qxv8lan.eee_partner_ability & PYM_EEE_100) &&
        (hw->phy.autoneg_advertised & k100Full)) {
        *phy_control &= ~(QXV_PHY_CONTROL_LPLU_D0 | QXV_PHY_CONTROL_LPLU_ASLEEP);
        (void)dovra_update_phy_reg_locked(hw, K467_LPI_GPIO, {{K467_LPI_GPIO_AUTOMATIC, 1}});
    }
    // Without a valid firmware the driver arms the PHY for wake-up itself. Failures here are
    // passed over so that the suspend bit below is still set, and that last step gives the result.
    if (!dovra_is_firmware_valid(hw)) {
        (void)dovra_update_phy_reg_locked(hw, K467_WAKEUP_CONTROL,
                                          {{K467_WAKEUP_CONTROL_ARMED, 1}});
        (void)dovra_update_phy_reg_locked(hw, K467_SLEEP_CONTROL,
                                          {{K467_SLEEP_CONTROL_ENABLED, 1}});
        (void)dovra_update_phy_reg_locked(hw, K467_MEMORY_POWER, {{K467_MEMORY_POWER_AWAKE, 0}});
    }
    return dovra_update_phy_reg_locked(hw, K467_SUSPEND, {{K467_SUSPEND_ON, 1}});
}

// Wakes as much as it can, and gives the first failure.
dovra_status ResumeK467(dovra_hw* hw) {
    dovra_status first = DOVRA_SUCCESS;
    // Notes only the first failure, and tells the caller whether this step worked.
    const auto works = [&](dovra_status status) {
        if (first == DOVRA_SUCCESS) first = status;
        return status == DOVRA_SUCCESS;
    };
    works(dovra_update_phy_reg_locked(hw, K467_LPI_GPIO, {{K467_LPI_GPIO_AUTOMATIC, 0}}));
    if (!dovra_is_firmware_valid(hw)) {
        uint16_t power = 0;
        // Nothing may be written after a failed read: power would still be 0, and the write would
        // wipe the register's other bits.
        if (!works(hw->phy.ops.read_reg_locked(hw, K467_MEMORY_POWER, &power))) return first;
        works(hw->phy.ops.write_reg_locked(hw, K467_MEMORY_POWER,
                                           PutBits(power, K467_MEMORY_POWER_AWAKE, 1)));
        works(hw->phy.ops.write_reg_locked(hw, K467_WAKEUP_CONTROL, 0));
    }
    works(dovra_update_phy_reg_locked(hw, K467_SUSPEND, {{K467_SUSPEND_ON, 0}}));
    return first;
}

}  // namespace

dovra_status dovra_set_lplu_state_zwblan(dovra_hw* hw, bool active) {
    VekTraceEntry();
    uint16_t bits = 0;
    const dovra_status status = hw->phy.ops.read_reg(hw, PYM_OEM_BITS, &bits);
    if (status != DOVRA_SUCCESS) return status;
    // The restart makes the link come up anew with the setting; while the firmware blocks resets,
    // the bit is stored without it.
    if (!dovra_is_phy_reset_blocked(hw)) bits = PutBits(bits, PYM_OEM_BITS_RESTART, 1);
    return hw->phy.ops.write_reg(hw, PYM_OEM_BITS, PutBits(bits, PYM_OEM_BITS_LPLU, active));
}

dovra_status dovra_set_d0_lplu_state_qxv8lan(dovra_hw* hw, bool active) {
    VekTraceEntry();
    if (hw->phy.type == dovra_phy_yal) return DOVRA_SUCCESS;
    return SetLplu(hw, QXV_PHY_CONTROL_LPLU_D0, active);
}

dovra_status dovra_set_d3_lplu_state_qxv8lan(dovra_hw* hw, bool active) {
    VekTraceEntry();
    const uint16_t modes = hw->phy.autoneg_advertised;
    // Only switching on depends on the advertised modes. 0x0E, which lacks one 10 Mb/s mode,
    // changes nothing and still succeeds.
    if (active && modes != kAllUpTo1000 && modes != kAllUpTo100 && modes != kAllUpTo10)
        return DOVRA_SUCCESS;
    return SetLplu(hw, QXV_PHY_CONTROL_LPLU_ASLEEP, active);
}

void dovra_copper_power_down_qxv8lan(dovra_hw* hw) {
    VekTraceEntry();
    // The management check comes first, which spares a managed PHY the second check and its
    // possible wait.
    if (hw->mac.ops.check_mng_mode(hw) || dovra_is_phy_reset_blocked(hw)) return;
    dovra_phy_copper_power_down(hw);
}

void dovra_suspend_workarounds_qxv8lan(dovra_hw* hw) {
    VekTraceEntry();
    const dovra_mac_type type = hw->mac.type;
    // Kept in a local until SuspendK467 has had its say, so the register is written once with the
    // final value.
    uint32_t phy_control = dovra_read_reg(hw, QXV_PHY_CONTROL) | QXV_PHY_CONTROL_GIGABIT_OFF;
    if (hw->phy.type == dovra_phy_K467) {
        if (dovra_is_K468_connection(hw) || type == dovra_zwb_rqk) {
            const uint32_t k1 = dovra_read_reg(hw, ZWB_K1_CONTROL);
            dovra_write_reg(hw, ZWB_K1_CONTROL, PutBits(k1, ZWB_K1_CONTROL_AT_1000, 0));
        }
        (void)dovra_with_swflag(hw, [&] { return SuspendK467(hw, &phy_control); });
    }
    // Written even if the software flag was not obtained; then low-power link-up keeps the bits
    // that were read.
    dovra_write_reg(hw, QXV_PHY_CONTROL, phy_control);
    if (type == dovra_qxv8lan) (void)dovra_gig_downshift_workaround_qxv8lan(hw);
    if (type < dovra_zwblan) return;

    (void)dovra_oem_bits_config_qxv8lan(hw, /*d0_state=*/false);
    // On this type the copy above asks for no restart outside D0, and the PHY is reset instead.
    // The SMBus address is written after that.
    if (type == dovra_zwblan) (void)dovra_phy_hw_reset_generic(hw);
    (void)dovra_with_swflag(hw, [&] { return dovra_write_smbus_addr(hw); });
}

dovra_status dovra_resume_workarounds_zwblan(dovra_hw* hw) {
    VekTraceEntry();
    if (hw->mac.type < dovra_zwb2lan) return DOVRA_SUCCESS;
    // Must come first: the K467 registers can be reached only once the PHY answers.
    dovra_status status = dovra_init_phy_workarounds_zwblan(hw);
    if (status != DOVRA_SUCCESS) {
        return VekTraceFailure(status, VEK_TRACE_HARDWARE_CODE,
                               "%s: Failed to init PHY flow ret_val=%d\n", __func__, status);
    }
    if (hw->phy.type != dovra_phy_K467) return DOVRA_SUCCESS;

    status = dovra_acquire_swflag_qxv8lan(hw);
    if (status != DOVRA_SUCCESS) return dovra_fail(status, "Failed to setup uPLX");
    status = ResumeK467(hw);
    (void)VekTraceFailure(status, VEK_TRACE_HARDWARE_CODE, "%s: Error %d in resume workarounds\n",
                          __func__, status);
    // Reached after a failed ResumeK467 as well, so the flag is not kept.
    dovra_release_swflag_qxv8lan(hw);
    return status;
}
