// The K301 and K307: their tables, reset, initialisation, link and LEDs.

#include "module0/hardware/common/dovra_bus.h"
#include "module0/hardware/common/dovra_filters.h"
#include "module0/hardware/common/dovra_flow_control.h"
#include "module0/hardware/common/dovra_glue.h"
#include "module0/hardware/common/dovra_led.h"
#include "module0/hardware/common/dovra_link.h"
#include "module0/hardware/common/dovra_nvm.h"
#include "module0/hardware/common/dovra_nvm_contents.h"
#include "module0/hardware/common/dovra_start_up.h"
#include "module0/hardware/dovra_families.h"
#include "module0/hardware/k301/dovra_K301_phy.h"
#include "module0/hardware/phy/dovra_copper_link.h"
#include "module0/hardware/phy/dovra_phy.h"
#include "module0/hardware/phy/dovra_phy_access.h"
#include "module0/hardware/phy/dovra_phy_power.h"
#include "module0/hardware/phy/dovra_phy_registers.h"
#include "module0/hardware/phy/dovra_phy_status.h"

namespace {

constexpr uint32_t EECD_IS_SPI = 0x2000;

constexpr uint32_t LEDCTL_ACTIVITY_MODE = 0x0000'0F00;
constexpr uint32_t LEDCTL_USUAL_MODES = 0x0700'0300;

constexpr uint32_t PACKET_BUFFER = 0x1000;  // in KB
constexpr BIT_FIELD PACKET_BUFFER_TRANSMIT = Bits(31, 16);
constexpr BIT_FIELD PACKET_BUFFER_RECEIVE = Bits(15, 0);
constexpr uint32_t kBytesPerKb = 1024;
// One FIFO address stands for 1024 / 128 = 8 bytes.
constexpr uint32_t kFifoAddressesPerKb = 128;

constexpr uint32_t MANC_ANSWER_ARP = 0x2000;

constexpr BIT_FIELD ABILITY_100_FULL = Bits(8, 8);
constexpr BIT_FIELD ABILITY_10_FULL = Bits(6, 6);

constexpr uint16_t NVM_CONFIGURATION = 0x12;
constexpr BIT_FIELD NVM_CONFIGURATION_SIZE = Bits(12, 10);
// A size field of 1 means 1 << 8 = 256 words, and the largest value, 7, means 1 << 14 = 16384.
constexpr uint32_t kSizeExponentOffset = 7;

// Of nvm.override and phy.mdix_mode.
constexpr uint32_t kSmallSpi = 1;
constexpr uint32_t kLargeSpi = 2;
constexpr uint32_t kSmallMicrowire = 3;
constexpr uint32_t kLargeMicrowire = 4;
constexpr uint8_t kStraight = 1;

constexpr uint32_t kDrainMs = 10;
constexpr uint32_t kPhyResetMs = 5;
constexpr uint32_t kReloadMs = 20;

// Bits 8 to 11 are replaced, while the upper part of LEDCTL_USUAL_MODES is only added to what is
// set: 0x0F00 becomes 0x07000300.
void SetLedModes(dovra_hw* hw) {
    const uint32_t control = dovra_read_reg(hw, DOVRA_LEDCTL);
    dovra_write_reg(hw, DOVRA_LEDCTL, (control & ~LEDCTL_ACTIVITY_MODE) | LEDCTL_USUAL_MODES);
}

dovra_status dovra_reset_hw_K301(dovra_hw* hw) {
    VekTraceEntry();
    dovra_stop_traffic(hw);
    // The reset empties the transmit FIFO, so the position kept in software has to start again as
    // well.
    hw->dev_spec.K301.tx_fifo_head = 0;
    VekDelayMilliseconds(kDrainMs);

    // Read once for both resets. The second write is built from this value too, so it does not
    // carry over the PHY reset bit that the first one added.
    const uint32_t control = dovra_read_reg(hw, DOVRA_CTRL);
    if (dovra_is_first_revision_K301(hw)) {
        dovra_write_reg(hw, DOVRA_CTRL, control | DOVRA_CTRL_PHY_RESET);
        // Pushes the write out to the device, so that the delay starts when the PHY is really in
        // reset.
        dovra_flush(hw);
        VekDelayMilliseconds(kPhyResetMs);
    }
    dovra_trace("Issuing a global reset to K301/K307 MAC");
    // These two types are reset through the I/O resource where there is one, the others through
    // the mapped register.
    if (hw->mac.type == dovra_K301 || hw->mac.type == dovra_K301_b) {
        dovra_write_reg_preferring_io(hw, DOVRA_CTRL, control | DOVRA_CTRL_RESET);
    } else {
        dovra_write_reg(hw, DOVRA_CTRL, control | DOVRA_CTRL_RESET);
    }
    VekDelayMilliseconds(kReloadMs);
    dovra_clear_reg_bits(hw, DOVRA_MANC, MANC_ANSWER_ARP);

    // The first revision has had its PHY reset above, so the PHY script and the LED modes have to
    // be applied anew. The status of the script is dropped and does not fail the reset.
    if (dovra_is_first_revision_K301(hw)) {
        (void)dovra_phy_init_script_K301(hw);
        SetLedModes(hw);
    }
    dovra_trace("Masking off all interrupts");
    // Repeated after the reset, since the masking done by dovra_stop_traffic came before it.
    dovra_silence_interrupts(hw);
    return DOVRA_SUCCESS;
}

// A reset loses what the init script wrote, so the script follows each successful one. Its status
// is dropped: the caller learns only whether the reset itself worked.
dovra_status dovra_phy_hw_reset_K301(dovra_hw* hw) {
    VekTraceEntry();
    const dovra_status status = dovra_phy_hw_reset_generic(hw);
    if (status != DOVRA_SUCCESS) return status;
    (void)dovra_phy_init_script_K301(hw);
    if (dovra_is_first_revision_K301(hw)) SetLedModes(hw);
    return DOVRA_SUCCESS;
}

void dovra_clear_hw_cntrs_K301(dovra_hw* hw) {
    VekTraceEntry();
    dovra_clear_counters_up_to(hw, DOVRA_COUNTERS::MANAGEMENT);
}

// A failure to read the PHY ends this early, before the filters are touched. A failed link set-up
// does not: its status is kept and returned after the remaining steps.
dovra_status dovra_init_hw_K301(dovra_hw* hw) {
    VekTraceEntry();
    dovra_dev_spec_K301& spec = hw->dev_spec.K301;
    dovra_prepare_id_led(hw);
    // Saved here so that dovra_cleanup_led_K301 has a value to restore even if
    // dovra_setup_led_K301 never ran.
    dovra_status status = hw->phy.ops.read_reg(hw, K301_PHY_OPTIONS, &spec.saved_phy_register);
    if (status != DOVRA_SUCCESS) return status;

    // The transmit FIFO lies behind the receive FIFO.
    const uint32_t shares = dovra_read_reg(hw, PACKET_BUFFER);
    // The start is in FIFO addresses but the size in bytes. With 48 KB for receive and 16 KB for
    // transmit, the start is 48 * 128 = 6144 and the size 16 * 1024 = 16384.
    spec.tx_fifo_start = GetBits(shares, PACKET_BUFFER_RECEIVE) * kFifoAddressesPerKb;
    spec.tx_fifo_size = GetBits(shares, PACKET_BUFFER_TRANSMIT) * kBytesPerKb;

    dovra_trace("Initializing the IEEE VLAN");
    hw->mac.ops.clear_vfta(hw);
    dovra_init_rx_addrs_generic(hw, hw->mac.rar_entry_count);
    dovra_zero_multicast_table(hw, /*flush_each=*/true);
    status = hw->mac.ops.setup_link(hw);
    dovra_write_back_each_descriptor(hw, 0);
    dovra_clear_hw_cntrs_K301(hw);
    return status;
}

// The DSP state and the MDI-X mode are chosen before dovra_copper_link_setup_ovq runs, and the
// generic set-up that brings up the link comes last. A failure of the PHY set-up leaves the LED
// modes and the link alone.
dovra_status dovra_setup_copper_link_K301(dovra_hw* hw) {
    VekTraceEntry();
    dovra_dev_spec_K301& spec = hw->dev_spec.K301;
    dovra_let_phy_lead_link(hw);
    hw->phy.link_setup_disabled = false;
    // The first revision runs without the DSP adjustments and with a straight cable setting, which
    // overwrites any mdix_mode chosen earlier.
    if (dovra_is_first_revision_K301(hw)) {
        spec.dsp_state = DOVRA_DSP_DISABLED;
        hw->phy.mdix_mode = kStraight;
    } else {
        spec.dsp_state = DOVRA_DSP_ENABLED;
    }
    const dovra_status status = dovra_copper_link_setup_ovq(hw);
    if (status != DOVRA_SUCCESS) return status;
    // An active FFE state belongs to the link that is now being replaced, so it goes back to
    // enabled.
    if (hw->mac.autoneg && spec.ffe_state == DOVRA_FFE_ACTIVE) spec.ffe_state = DOVRA_FFE_ENABLED;
    SetLedModes(hw);
    return dovra_setup_copper_link_generic(hw);
}

// mac.get_link_status says that the link may have changed. While it is clear the call returns
// success at once, without asking the PHY and without telling whether there is a link.
dovra_status dovra_check_for_link_K301(dovra_hw* hw) {
    VekTraceEntry();
    if (!hw->mac.get_link_status) return DOVRA_SUCCESS;
    bool link = false;
    const dovra_status status = dovra_phy_has_link_generic(hw, 1, 0, &link);
    if (status != DOVRA_SUCCESS) return status;
    // The flag stays set, so the next call looks again until there is a link.
    if (!link) return dovra_config_dsp_after_link_change_K301(hw, false);

    hw->mac.get_link_status = false;
    (void)dovra_check_downshift_generic(hw);
    // With forced settings there is nothing negotiated to apply. The link is up all the same and
    // the flag is already clear, so this status does not mean that the link is missing.
    if (!hw->mac.autoneg) return DOVRA_FAIL_CONFIG;
    (void)dovra_config_dsp_after_link_change_K301(hw, true);
    // Depends on the duplex of the new link, so it has to wait until there is one.
    hw->mac.ops.config_collision_dist(hw);
    return dovra_fail(dovra_config_fc_after_link_up_generic(hw), "Error configuring flow control");
}

// After a downshift this PHY may say full duplex although the partner cannot do that.
dovra_status dovra_get_link_up_info_K301(dovra_hw* hw, uint16_t* speed, uint16_t* duplex) {
    VekTraceEntry();
    dovra_status status = dovra_get_speed_and_duplex_copper_generic(hw, speed, duplex);
    // Without a downshift the generic result stands and the PHY is not asked further.
    if (status != DOVRA_SUCCESS || !hw->phy.speed_downshifted) return status;
    uint16_t value = 0;
    status = hw->phy.ops.read_reg(hw, K301_PHY_EXPANSION, &value);
    if (status != DOVRA_SUCCESS) return status;
    // A partner that does not negotiate cannot have announced full duplex, so half is the only
    // mode to rely on.
    if (!GetBits(value, K301_PHY_EXPANSION_PARTNER_NEGOTIATES)) {
        *duplex = DOVRA_HALF_DUPLEX;
        return DOVRA_SUCCESS;
    }
    status = hw->phy.ops.read_reg(hw, DOVRA_MII_PARTNER_ABILITY, &value);
    if (status != DOVRA_SUCCESS) return status;
    // At 100 Mb/s bit 8 of the partner's abilities must be set for full duplex, at 10 Mb/s bit 6.
    // If the partner lacks the one for the current speed, the answer becomes half. At other speeds
    // the duplex is left as reported.
    if ((*speed == 100 && !GetBits(value, ABILITY_100_FULL)) ||
        (*speed == 10 && !GetBits(value, ABILITY_10_FULL))) {
        *duplex = DOVRA_HALF_DUPLEX;
    }
    return DOVRA_SUCCESS;
}

// Smart power down is switched off while the LED is under software control. The register is saved
// first, and dovra_cleanup_led_K301 writes it back whole.
dovra_status dovra_setup_led_K301(dovra_hw* hw) {
    VekTraceEntry();
    uint16_t& saved = hw->dev_spec.K301.saved_phy_register;
    dovra_status status = hw->phy.ops.read_reg(hw, K301_PHY_OPTIONS, &saved);
    if (status != DOVRA_SUCCESS) return status;
    status = hw->phy.ops.write_reg(hw, K301_PHY_OPTIONS,
                                   PutBits(saved, K301_PHY_OPTIONS_SMART_POWER_DOWN, 0));
    // Only after the PHY write has worked, so a failure leaves the LEDs as they were.
    if (status == DOVRA_SUCCESS) dovra_write_reg(hw, DOVRA_LEDCTL, hw->mac.ledctl_mode1);
    return status;
}

dovra_status dovra_cleanup_led_K301(dovra_hw* hw) {
    VekTraceEntry();
    const dovra_status status =
        hw->phy.ops.write_reg(hw, K301_PHY_OPTIONS, hw->dev_spec.K301.saved_phy_register);
    if (status == DOVRA_SUCCESS) dovra_write_reg(hw, DOVRA_LEDCTL, hw->mac.ledctl_default);
    return status;
}

// Does nothing while management over SMBus is enabled, since that still needs the PHY.
void dovra_power_down_phy_K301(dovra_hw* hw) {
    if (dovra_read_reg(hw, DOVRA_MANC) & DOVRA_MANC_SMBUS_ENABLED) return;
    dovra_phy_copper_power_down(hw);
}

// The PHY address and read_reg are set before dovra_get_phy_id, which has to reach the PHY. A PHY
// with another id gives DOVRA_FAIL_PHY although the slots are filled by then.
dovra_status dovra_init_phy_params_K301(dovra_hw* hw) {
    VekTraceEntry();
    dovra_phy_info& phy = hw->phy;
    phy.type = dovra_phy_ovq;
    phy.addr = 1;
    phy.autoneg_allowed = 0x2F;
    phy.reset_assert_us = 10'000;

    phy.ops.check_polarity = dovra_check_polarity_ovq;
    phy.ops.force_speed_duplex = dovra_phy_force_speed_duplex_ovq;
    phy.ops.get_cfg_done = dovra_get_cfg_done_generic;
    phy.ops.get_cable_length = dovra_get_cable_length_ovq_K301;
    phy.ops.get_phy_info = dovra_get_phy_info_ovq;
    phy.ops.read_reg = dovra_read_phy_reg_ovq;
    phy.ops.phy_hw_reset = dovra_phy_hw_reset_K301;
    phy.ops.set_d3_lplu_state = dovra_set_d3_lplu_state_K301;
    phy.ops.write_reg = dovra_write_phy_reg_ovq;
    phy.ops.power_up = dovra_phy_copper_power_up;
    phy.ops.power_down = dovra_power_down_phy_K301;

    const dovra_status status = dovra_get_phy_id(hw);
    if (status != DOVRA_SUCCESS) return status;
    return phy.id == VEK_PHY_ID_OVQ ? DOVRA_SUCCESS : DOVRA_FAIL_PHY;
}

// The override decides if it is 1 to 4: 1 and 2 mean SPI, 3 and 4 Microwire. With other values the
// EECD register tells.
bool HasSpi(const dovra_nvm_info& nvm, uint32_t eecd) {
    if (nvm.override == kSmallSpi || nvm.override == kLargeSpi) return true;
    if (nvm.override == kSmallMicrowire || nvm.override == kLargeMicrowire) return false;
    return eecd & EECD_IS_SPI;
}

// Only the part itself knows its size.
dovra_status SetUpSpi(dovra_hw* hw, uint32_t eecd) {
    dovra_nvm_info& nvm = hw->nvm;
    // The addressing must be right before the read below, which already goes to the part.
    dovra_set_spi_addressing(hw, eecd);
    nvm.ops.read = dovra_read_nvm_spi;
    nvm.ops.write = dovra_write_nvm_spi;
    // Provisional, but large enough to cover the configuration word at offset 0x12, which is 18.
    // It remains the size if the read fails or the field is 0.
    nvm.word_size = 64;
    uint16_t word = 0;
    const dovra_status status = dovra_read_nvm_spi(hw, NVM_CONFIGURATION, 1, &word);
    const uint16_t size = GetBits(word, NVM_CONFIGURATION_SIZE);
    // The field is an exponent: a word of 0x0800 gives 2 in bits 12 to 10, so 1 << (2 + 7) = 512
    // words.
    if (status == DOVRA_SUCCESS && size != 0) nvm.word_size = 1 << (size + kSizeExponentOffset);
    return status;
}

dovra_status dovra_init_nvm_params_K301(dovra_hw* hw) {
    VekTraceEntry();
    dovra_nvm_info& nvm = hw->nvm;
    // acquire and release are in place before SetUpSpi, which reads from the part while the table
    // is still being filled.
    nvm.ops.acquire = dovra_acquire_nvm_generic;
    nvm.ops.release = dovra_release_nvm_generic;
    nvm.ops.update = dovra_update_nvm_checksum_generic;
    nvm.ops.valid_led_default = dovra_valid_led_default_generic;
    nvm.ops.validate = dovra_validate_nvm_checksum_generic;

    uint32_t eecd = 0;
    const dovra_status status = dovra_read_nvm_reg(hw, DOVRA_EECD, &eecd);
    if (status != DOVRA_SUCCESS) return status;
    if (HasSpi(nvm, eecd)) return SetUpSpi(hw, eecd);
    const bool large = eecd & DOVRA_EECD_WIDE_ADDRESS;
    nvm.type = dovra_nvm_microwire;
    // Size and address width go together: 6 bits reach 64 words, 8 bits reach 256.
    nvm.word_size = large ? 256 : 64;
    nvm.address_bits = large ? 8 : 6;
    nvm.opcode_bits = 3;
    nvm.delay_usec = 50;
    nvm.ops.read = dovra_read_nvm_microwire;
    nvm.ops.write = dovra_write_nvm_microwire;
    return DOVRA_SUCCESS;
}

// read_mac_addr and config_collision_dist are not set here, so they keep the defaults of the
// set-up. dovra_check_for_link_K301 relies on the latter being there.
dovra_status dovra_init_mac_params_K301(dovra_hw* hw) {
    VekTraceEntry();
    hw->phy.media_type = dovra_media_copper;
    hw->mac.mta_reg_count = 128;
    hw->mac.rar_entry_count = 15;
    hw->mac.asf_firmware_present = true;

    dovra_mac_ops& ops = hw->mac.ops;
    ops.id_led_init = dovra_id_led_init_generic;
    ops.check_for_link = dovra_check_for_link_K301;
    ops.cleanup_led = dovra_cleanup_led_K301;
    ops.clear_hw_cntrs = dovra_clear_hw_cntrs_K301;
    ops.clear_vfta = dovra_clear_vfta_generic;
    ops.get_bus_info = dovra_get_bus_info_pci_generic;
    // One port per device, so unlike the K300 there is no second port to tell apart.
    ops.set_lan_id = dovra_set_lan_id_single_port;
    ops.get_link_up_info = dovra_get_link_up_info_K301;
    ops.led_on = dovra_led_on_generic;
    ops.led_off = dovra_led_off_generic;
    ops.update_mc_addr_list = dovra_update_mc_addr_list_generic;
    ops.reset_hw = dovra_reset_hw_K301;
    ops.init_hw = dovra_init_hw_K301;
    ops.setup_link = dovra_setup_link_generic;
    ops.setup_physical_interface = dovra_setup_copper_link_K301;
    ops.setup_led = dovra_setup_led_K301;
    ops.write_vfta = dovra_write_vfta_generic;
    return DOVRA_SUCCESS;
}

}  // namespace

// Has to run before dovra_init_all_params, which calls the three functions installed here to fill
// the rest of the tables.
void dovra_init_function_pointers_K301(dovra_hw* hw) {
    VekTraceEntry();
    hw->mac.ops.init_mac_params = dovra_init_mac_params_K301;
    hw->nvm.ops.init_nvm_params = dovra_init_nvm_params_K301;
    hw->phy.ops.init_phy_params = dovra_init_phy_params_K301;
}
