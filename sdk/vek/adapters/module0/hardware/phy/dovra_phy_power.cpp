/*
 * Resets a copper PHY, changes its power states and runs two sequences for particular PHYs. PHY
 * registers are reached through the slots in hw->phy.ops or through dovra_update_phy_reg, while
 * the hardware reset pulses a bit of the adapter's own DOVRA_CTRL under the PHY semaphore. Setting
 * low-power link-up for D3 ends by fitting smart speed to it, so the two bits are changed in one
 * call. Missing slots, a blocked reset and conditions that do not apply count as success.
 */
#include "module0/hardware/phy/dovra_phy_power.h"

#include "module0/hardware/common/dovra_glue.h"
#include "module0/hardware/phy/dovra_phy.h"
#include "module0/hardware/phy/dovra_phy_registers.h"

namespace {

constexpr uint32_t kSoftwareResetUs = 1;
constexpr uint32_t kAfterHardwareResetUs = 150;
constexpr uint32_t kPowerDownMs = 1;
constexpr uint32_t kBeforeFlushMs = 200;
constexpr uint16_t kValidationBoardLeds = 0x4104;

// Values of phy.smart_speed_mode. Without low-power link-up, any other value, such as 0, leaves
// the PHY's setting as it is.
constexpr uint32_t kSmartSpeedOn = 1;
constexpr uint32_t kSmartSpeedOff = 2;

// Values of phy.autoneg_advertised.
constexpr uint16_t kAllUpTo10 = 0x03;
// The sets are cumulative: 0x0F adds bits 2 and 3 to 0x03, and 0x2F adds bit 5. Bit 4 stays clear
// even in the largest set, so 0x3F would match none of them.
constexpr uint16_t kAllUpTo100 = 0x0F;
constexpr uint16_t kAllUpTo1000 = 0x2F;

// Written from top to bottom, so the order is part of the script. Offset 0 is DOVRA_MII_CONTROL
// and occurs twice: first without the negotiation bit, and as the last entry with negotiation and
// restart set.
constexpr struct {
    uint16_t offset;
    uint16_t value;
} kOvq3Script[] = {
    // clang-format off
    {0x2F5B, 0x9018},
    {0x2F52, 0x0000},
    {0x2FB1, 0x8B24},
    {0x2FB2, 0xF8F0},
    {0x2010, 0x10B0},
    {0x2011, 0x0000},
    {0x20DD, 0x249A},
    {0x20DE, 0x00D3},
    {0x28B4, 0x04CE},
    {0x2F70, 0x29E4},
    {0x0000, 0x0140},
    {0x1F30, 0x1606},
    {0x1F31, 0xB814},
    {0x1F35, 0x002A},
    {0x1F3E, 0x0067},
    {0x1F54, 0x0065},
    {0x1F55, 0x002A},
    {0x1F56, 0x002A},
    {0x1F72, 0x3FB0},
    {0x1F76, 0xC0FF},
    {0x1F77, 0x1DEC},
    {0x1F78, 0xF9EF},
    {0x1F79, 0x0210},
    {0x1895, 0x0003},
    {0x1796, 0x0008},
    {0x1798, 0xD008},
    {0x1898, 0xD918},
    {0x187A, 0x0800},
    {0x0019, 0x008D},
    {0x001B, 0x2080},
    {0x0014, 0x0045},
    {0x0000, 0x1340},
    // clang-format on
};

dovra_status pulse_reset_line(dovra_hw* hw) {
    // Read once and used for both writes, so the second one takes back exactly the reset bit and
    // keeps the other control bits.
    const uint32_t control = dovra_read_reg(hw, DOVRA_CTRL);
    dovra_write_reg(hw, DOVRA_CTRL, control | DOVRA_CTRL_PHY_RESET);
    // The flush comes before the delay so that the hold time does not start while the write is
    // still on its way.
    dovra_flush(hw);
    VekDelayMicroseconds(hw->phy.reset_assert_us);
    dovra_write_reg(hw, DOVRA_CTRL, control);
    dovra_flush(hw);
    VekDelayMicroseconds(kAfterHardwareResetUs);
    return DOVRA_SUCCESS;
}

dovra_status set_smart_speed(dovra_hw* hw, bool on) {
    return dovra_update_phy_reg(hw, DOVRA_OVQ_CONFIG, {{DOVRA_OVQ_CONFIG_SMART_SPEED, on}});
}

// No write follows a failed read: zeros would end negotiation and force 10 Mb/s half duplex.
void set_power_down(dovra_hw* hw, bool down) {
    (void)dovra_update_phy_reg(hw, DOVRA_MII_CONTROL, {{DOVRA_MII_CONTROL_POWER_DOWN, down}});
}

}  // namespace

dovra_status dovra_phy_sw_reset_generic(dovra_hw* hw) {
    VekTraceEntry();
    // A PHY without register access has nothing to reset this way, and callers need not check for
    // it.
    if (hw->phy.ops.read_reg == nullptr) return DOVRA_SUCCESS;
    const dovra_status status =
        dovra_update_phy_reg(hw, DOVRA_MII_CONTROL, {{DOVRA_MII_CONTROL_RESET, 1}});
    if (status == DOVRA_SUCCESS) VekDelayMicroseconds(kSoftwareResetUs);
    return status;
}

dovra_status dovra_phy_hw_reset_generic(dovra_hw* hw) {
    VekTraceEntry();
    const dovra_phy_ops& ops = hw->phy.ops;
    // Asked before the semaphore is taken. Any answer but success counts as a block, and the
    // caller then gets success although no reset took place.
    if (ops.check_reset_block != nullptr && ops.check_reset_block(hw) != DOVRA_SUCCESS) {
        return DOVRA_SUCCESS;
    }
    dovra_status status = dovra_with_phy_semaphore(hw, false, [&] { return pulse_reset_line(hw); });
    if (status != DOVRA_SUCCESS) return status;

    // Runs after the semaphore has been released. Its result is what the caller gets, but the LED
    // write below happens even if it failed.
    status = ops.get_cfg_done(hw);
    if (hw->mac.special_device && hw->phy.id == VEK_PHY_ID_M88_CD0) {
        (void)ops.write_reg(hw, DOVRA_M88_LED_CONTROL, kValidationBoardLeds);
    }
    return status;
}

dovra_status dovra_set_d3_lplu_state_generic(dovra_hw* hw, bool active) {
    VekTraceEntry();
    const dovra_phy_info& phy = hw->phy;
    if (phy.ops.read_reg == nullptr) return DOVRA_SUCCESS;
    uint16_t power = 0;
    dovra_status status = phy.ops.read_reg(hw, DOVRA_OVQ_POWER, &power);
    if (status != DOVRA_SUCCESS) return status;
    // Refusing leaves both the power register and smart speed untouched. Switching off never
    // depends on the advertisement.
    if (active && !dovra_advertisement_allows_lplu(hw)) return DOVRA_SUCCESS;
    status =
        phy.ops.write_reg(hw, DOVRA_OVQ_POWER, PutBits(power, DOVRA_OVQ_POWER_D3_LPLU, active));
    if (status != DOVRA_SUCCESS) return status;
    return dovra_fit_smart_speed_to_lplu(hw, active);
}

bool dovra_advertisement_allows_lplu(const dovra_hw* hw) {
    // Compares whole sets, not single bits: 0x20 alone is refused because the slower modes are
    // missing.
    const uint16_t modes = hw->phy.autoneg_advertised;
    return modes == kAllUpTo1000 || modes == kAllUpTo100 || modes == kAllUpTo10;
}

dovra_status dovra_fit_smart_speed_to_lplu(dovra_hw* hw, bool lplu) {
    const uint32_t mode = hw->phy.smart_speed_mode;
    // Low-power link-up overrides the configured mode, so smart speed goes off even when the mode
    // asks for it.
    if (lplu || mode == kSmartSpeedOff) return set_smart_speed(hw, false);
    return mode == kSmartSpeedOn ? set_smart_speed(hw, true) : DOVRA_SUCCESS;
}

dovra_status dovra_phy_init_script_ovq3(dovra_hw* hw) {
    VekTraceEntry();
    dovra_trace("Running OVQ 3 PHY init script");
    for (const auto& step : kOvq3Script) (void)hw->phy.ops.write_reg(hw, step.offset, step.value);
    return DOVRA_SUCCESS;
}

void dovra_phy_copper_power_up(dovra_hw* hw) {
    VekTraceEntry();
    set_power_down(hw, false);
}

void dovra_phy_copper_power_down(dovra_hw* hw) {
    VekTraceEntry();
    set_power_down(hw, true);
    // Waits whether or not the control register could be changed.
    VekDelayMilliseconds(kPowerDownMs);
}

dovra_status dovra_link_stall_workaround_pym(dovra_hw* hw) {
    VekTraceEntry();
    if (hw->phy.type != dovra_phy_K368) return DOVRA_SUCCESS;
    // A failed read of the control register is passed over; the starting value 0 has no loopback
    // bit, so the link check below still decides.
    uint16_t control = 0;
    (void)hw->phy.ops.read_reg(hw, DOVRA_MII_CONTROL, &control);
    if (GetBits(control, DOVRA_MII_CONTROL_LOOPBACK)) return DOVRA_SUCCESS;

    uint16_t link = 0;
    dovra_status status = hw->phy.ops.read_reg(hw, DOVRA_M88_STATUS, &link);
    if (status != DOVRA_SUCCESS) return status;
    // The speed field counts only together with the link and resolved bits, so all three must hold
    // before the data path is touched.
    if (!GetBits(link, DOVRA_K368_STATUS_LINK) || !GetBits(link, DOVRA_K368_STATUS_RESOLVED) ||
        GetBits(link, DOVRA_M88_STATUS_SPEED) != DOVRA_M88_SPEED_1000) {
        return DOVRA_SUCCESS;
    }
    VekDelayMilliseconds(kBeforeFlushMs);
    // Flushing and running differ in bit 2, which is set and then cleared. If setting it fails,
    // the second write is not attempted.
    status = hw->phy.ops.write_reg(hw, DOVRA_K368_DATA_PATH, DOVRA_K368_DATA_PATH_FLUSHING);
    if (status != DOVRA_SUCCESS) return status;
    return hw->phy.ops.write_reg(hw, DOVRA_K368_DATA_PATH, DOVRA_K368_DATA_PATH_RUNNING);
}
