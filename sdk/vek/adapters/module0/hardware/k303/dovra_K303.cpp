/*
 * Fills the operation tables of the K303 and K304 and holds the routines that need their own steps
 * on these controllers. The MAC parameters must be set first, because they choose media_type from
 * the device id, and the PHY parameters and the LED sense depend on it. Reset and initialization
 * then work partly through those tables. Where the two controllers differ, mac.type decides, so it
 * has to be known before anything here runs.
 */
#include "module0/hardware/k303/dovra_K303.h"

#include "module0/hardware/common/dovra_bus.h"
#include "module0/hardware/common/dovra_filters.h"
#include "module0/hardware/common/dovra_glue.h"
#include "module0/hardware/common/dovra_led.h"
#include "module0/hardware/common/dovra_link.h"
#include "module0/hardware/common/dovra_nvm.h"
#include "module0/hardware/common/dovra_nvm_contents.h"
#include "module0/hardware/common/dovra_start_up.h"
#include "module0/hardware/dovra_families.h"
#include "module0/hardware/k303/dovra_K303_link.h"
#include "module0/hardware/k303/dovra_K303_mdio.h"
#include "module0/hardware/k303/dovra_K303_tbi.h"
#include "module0/hardware/phy/dovra_phy.h"
#include "module0/hardware/phy/dovra_phy_access.h"
#include "module0/hardware/phy/dovra_phy_power.h"
#include "module0/hardware/phy/dovra_phy_status.h"

namespace {

constexpr uint32_t CTRL_DMA_FAIRNESS = 0x4;

constexpr uint32_t CTRL_EXT_PHY_PIN_OUTPUT = 0x0100;
constexpr uint32_t CTRL_EXT_PHY_RUNS = 0x0010;

constexpr uint32_t kDrainMs = 10;
constexpr uint32_t kReloadMs = 2;
constexpr uint32_t kPhyResetMs = 10;
constexpr uint32_t kAfterPhyResetUs = 150;
constexpr uint32_t kBeforePhyIdMs = 20;

bool IsK303(const dovra_hw* hw) { return hw->mac.type == dovra_K303; }

bool IsCopper(const dovra_hw* hw) { return hw->phy.media_type == dovra_media_copper; }

dovra_status dovra_phy_hw_reset_K303(dovra_hw* hw) {
    VekTraceEntry();
    // Both writes below build on this one read, so the other bits of the register keep their
    // values throughout the pulse.
    const uint32_t pins = dovra_read_reg(hw, DOVRA_CTRL_EXT) | CTRL_EXT_PHY_PIN_OUTPUT;
    dovra_write_reg(hw, DOVRA_CTRL_EXT, pins & ~CTRL_EXT_PHY_RUNS);
    // The PHY is held in reset while CTRL_EXT_PHY_RUNS is low. Flushing makes the hold time count
    // from the moment the pin changes, not from when the write was issued.
    dovra_flush(hw);
    VekDelayMilliseconds(kPhyResetMs);
    dovra_write_reg(hw, DOVRA_CTRL_EXT, pins | CTRL_EXT_PHY_RUNS);
    dovra_flush(hw);
    VekDelayMicroseconds(kAfterPhyResetUs);
    // The operation is optional here; without it the fixed delay above is the whole wait.
    return hw->phy.ops.get_cfg_done != nullptr ? hw->phy.ops.get_cfg_done(hw) : DOVRA_SUCCESS;
}

dovra_status dovra_reset_hw_K303(dovra_hw* hw) {
    VekTraceEntry();
    dovra_stop_traffic(hw);
    // Stopping traffic clears the receive control register, so the remembered state must become
    // false with it. FitSbpToSpeed touches the register only when the remembered state differs
    // from the wanted one, and a stale true would leave the bit off at 1000 Mb/s.
    dovra_set_tbi_sbp_K303(hw, false);
    VekDelayMilliseconds(kDrainMs);

    const uint32_t control = dovra_read_reg(hw, DOVRA_CTRL);
    dovra_trace("Issuing a global reset to K303/K304 MAC");
    if (IsK303(hw)) {
        dovra_write_reg(hw, DOVRA_CTRL, control | DOVRA_CTRL_RESET);
    } else {
        // The value is the same as for a K303, but it goes by the I/O route where there is one.
        dovra_write_reg_preferring_io(hw, DOVRA_CTRL, control | DOVRA_CTRL_RESET);
    }
    hw->nvm.ops.reload(hw);
    VekDelayMilliseconds(kReloadMs);
    dovra_silence_interrupts(hw);
    return DOVRA_SUCCESS;
}

void dovra_clear_hw_cntrs_K303(dovra_hw* hw) {
    VekTraceEntry();
    dovra_clear_counters_up_to(hw, DOVRA_COUNTERS::ERRORS);
}

dovra_status dovra_init_hw_K303(dovra_hw* hw) {
    VekTraceEntry();
    dovra_write_reg(hw, DOVRA_VLAN_ETHER_TYPE, 0);
    hw->mac.ops.clear_vfta(hw);
    dovra_init_rx_addrs_generic(hw, hw->mac.rar_entry_count);
    dovra_zero_multicast_table(hw, /*flush_each=*/true);
    if (IsK303(hw) && hw->dev_spec.K303.dma_fairness)
        dovra_set_reg_bits(hw, DOVRA_CTRL, CTRL_DMA_FAIRNESS);
    dovra_pcix_mmrbc_workaround_generic(hw);
    // Filters and addresses are in place before the link comes up, so the first frames already
    // meet them.
    const dovra_status status = hw->mac.ops.setup_link(hw);
    // Runs after a failed link set-up too; the status is returned unchanged.
    dovra_clear_hw_cntrs_K303(hw);
    return status;
}

// On a K304 writing an odd entry damages the one before it.
void dovra_write_vfta_K303(dovra_hw* hw, uint32_t index, uint32_t value) {
    VekTraceEntry();
    // For entry 5 on a K304 the steps are: read 4, write 5, flush, write 4 back, flush. The read
    // has to come first, because the write to 5 destroys what it fetches. A K303, or an even
    // entry, goes straight to the generic routine.
    if (IsK303(hw) || index % 2 == 0) return dovra_write_vfta_generic(hw, index, value);
    const uint32_t before = dovra_read_reg_array(hw, DOVRA_VLAN_TABLE, index - 1);
    dovra_write_reg_array(hw, DOVRA_VLAN_TABLE, index, value);
    // Completes the damaging write before the repair is sent.
    dovra_flush(hw);
    dovra_write_reg_array(hw, DOVRA_VLAN_TABLE, index - 1, before);
    dovra_flush(hw);
}

// This leaves a K304 with copper as the one case lit by a low pin. On and off both ask here, so
// they cannot disagree about the sense.
bool IsLedLitByHighPin(const dovra_hw* hw) { return IsK303(hw) || !IsCopper(hw); }

dovra_status dovra_led_on_K303(dovra_hw* hw) {
    VekTraceEntry();
    dovra_drive_led_pin(hw, IsLedLitByHighPin(hw));
    return DOVRA_SUCCESS;
}

dovra_status dovra_led_off_K303(dovra_hw* hw) {
    VekTraceEntry();
    dovra_drive_led_pin(hw, !IsLedLitByHighPin(hw));
    return DOVRA_SUCCESS;
}

dovra_status dovra_init_phy_params_K303(dovra_hw* hw) {
    VekTraceEntry();
    dovra_phy_info& phy = hw->phy;
    // Relies on media_type, which dovra_init_mac_params_K303 sets. With fiber the PHY operations
    // are left unset and no PHY is looked for.
    if (!IsCopper(hw)) {
        phy.type = dovra_phy_none;
        return DOVRA_SUCCESS;
    }
    phy.type = dovra_phy_m88;
    phy.addr = 1;
    phy.autoneg_allowed = 0x2F;
    phy.reset_assert_us = 10'000;

    // The table has to be filled before the reset and the reading of the id further down, as the
    // reset is called through it and the K303 reset calls get_cfg_done in turn.
    phy.ops.check_polarity = dovra_check_polarity_m88;
    phy.ops.phy_sw_reset = dovra_phy_sw_reset_generic;
    phy.ops.force_speed_duplex = dovra_phy_force_speed_duplex_K303;
    phy.ops.get_cfg_done = dovra_get_cfg_done_generic;
    phy.ops.get_cable_length = dovra_get_cable_length_m88;
    phy.ops.get_phy_info = dovra_get_phy_info_m88;
    phy.ops.read_reg = IsK303(hw) ? dovra_read_phy_reg_K303 : dovra_read_phy_reg_m88;
    phy.ops.write_reg = IsK303(hw) ? dovra_write_phy_reg_K303 : dovra_write_phy_reg_m88;
    phy.ops.phy_hw_reset = IsK303(hw) ? dovra_phy_hw_reset_K303 : dovra_phy_hw_reset_generic;
    phy.ops.power_up = dovra_phy_copper_power_up;
    phy.ops.power_down = dovra_phy_copper_power_down;

    // With the reset disabled the PHY keeps the state it is in, and the pause before reading its
    // id is skipped as well.
    if (!dovra_init_phy_disabled_K303(hw)) {
        const dovra_status status = phy.ops.phy_hw_reset(hw);
        if (status != DOVRA_SUCCESS) return dovra_fail(status, "Resetting PHY during init failed.");
        VekDelayMilliseconds(kBeforePhyIdMs);
    }
    const dovra_status status = dovra_get_phy_id(hw);
    if (status != DOVRA_SUCCESS) return status;
    // The expected id depends on the controller, so a PHY that belongs to the other type is
    // refused with DOVRA_FAIL_PHY.
    return phy.id == (IsK303(hw) ? VEK_PHY_ID_M88_C50 : VEK_PHY_ID_M88_C30) ? DOVRA_SUCCESS
                                                                            : DOVRA_FAIL_PHY;
}

dovra_status dovra_init_nvm_params_K303(dovra_hw* hw) {
    VekTraceEntry();
    dovra_nvm_info& nvm = hw->nvm;
    nvm.type = dovra_nvm_microwire;
    nvm.word_size = 64;
    // Six bits address 2^6 = 64 words, matching word_size.
    nvm.address_bits = 6;
    nvm.opcode_bits = 3;
    nvm.delay_usec = 50;

    nvm.ops.read = dovra_read_nvm_microwire;
    // A part that stays selected after a write ignores the next command.
    nvm.ops.release = dovra_stop_nvm;
    nvm.ops.update = dovra_update_nvm_checksum_generic;
    nvm.ops.valid_led_default = dovra_valid_led_default_generic;
    nvm.ops.validate = dovra_validate_nvm_checksum_generic;
    nvm.ops.write = dovra_write_nvm_microwire;
    return DOVRA_SUCCESS;
}

dovra_status dovra_init_mac_params_K303(dovra_hw* hw) {
    VekTraceEntry();
    hw->mac.mta_reg_count = 128;
    hw->mac.rar_entry_count = 15;

    dovra_mac_ops& ops = hw->mac.ops;
    // A device id other than these two is taken to be copper.
    if (hw->device_id == VEK_DEVICE_K303_F1 || hw->device_id == VEK_DEVICE_K304_F1) {
        hw->phy.media_type = dovra_media_fiber;
        ops.check_for_link = dovra_check_for_fiber_link_K303;
        ops.get_link_up_info = dovra_get_speed_and_duplex_fiber_serdes_generic;
        ops.setup_physical_interface = dovra_setup_fiber_link_K303;
    } else {
        hw->phy.media_type = dovra_media_copper;
        ops.check_for_link = dovra_check_for_copper_link_K303;
        ops.get_link_up_info = dovra_get_speed_and_duplex_copper_generic;
        ops.setup_physical_interface = dovra_setup_copper_link_K303;
    }
    ops.clear_hw_cntrs = dovra_clear_hw_cntrs_K303;
    ops.clear_vfta = dovra_clear_vfta_generic;
    ops.get_bus_info = dovra_get_bus_info_pci_generic;
    ops.set_lan_id = dovra_set_lan_id_multi_port_pci;
    ops.led_on = dovra_led_on_K303;
    ops.led_off = dovra_led_off_K303;
    ops.update_mc_addr_list = dovra_update_mc_addr_list_generic;
    ops.reset_hw = dovra_reset_hw_K303;
    ops.init_hw = dovra_init_hw_K303;
    ops.setup_link = dovra_setup_link_K303;
    ops.write_vfta = dovra_write_vfta_K303;

    // A K303 with copper keeps the compatibility setting it has; in the other cases it is switched
    // off. The test needs media_type, so it must stay below the choice above.
    if (!IsK303(hw) || !IsCopper(hw)) dovra_set_tbi_compatibility_K303(hw, false);
    return DOVRA_SUCCESS;
}

}  // namespace

bool dovra_init_phy_disabled_K303(dovra_hw* hw) {
    VekTraceEntry();
    // The type is checked first, so a K304 answers false whatever is stored.
    return IsK303(hw) && hw->dev_spec.K303.phy_init_disabled;
}

void dovra_disable_init_phy_K303(dovra_hw* hw, bool state) {
    VekTraceEntry();
    // Has to be called before dovra_init_phy_params_K303 runs, since the flag decides there
    // whether the PHY is reset.
    if (IsK303(hw)) hw->dev_spec.K303.phy_init_disabled = state;
}

void dovra_init_function_pointers_K303(dovra_hw* hw) {
    VekTraceEntry();
    hw->mac.ops.init_mac_params = dovra_init_mac_params_K303;
    hw->nvm.ops.init_nvm_params = dovra_init_nvm_params_K303;
    hw->phy.ops.init_phy_params = dovra_init_phy_params_K303;
}
