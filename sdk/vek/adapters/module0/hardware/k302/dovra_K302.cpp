// The K302: the first controller. PCI, fiber only, a Microwire EEPROM without request and grant.
// Its revision 2 must not use memory write and invalidate while it or its receiver is reset.
#include <algorithm>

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
#include "module0/hardware/phy/dovra_phy.h"

namespace {

constexpr uint32_t kDrainMs = 10;
constexpr uint32_t kReloadMs = 2;
constexpr uint32_t kReceiverResetMs = 5;
constexpr uint32_t kReceiverStartMs = 1;

bool IsRevision2(const dovra_hw* hw) { return hw->revision_id == 2; }

// Turns memory write and invalidate back on only if pci_cmd_word has the bit, so a bus that ran
// without it stays that way.
void RestoreMwi(dovra_hw* hw) {
    if (hw->bus.pci_cmd_word & DOVRA_PCI_COMMAND_MWI) (void)dovra_pci_set_mwi(hw);
}

void SetReceiveControl(dovra_hw* hw, uint32_t value, uint32_t milliseconds) {
    dovra_write_reg(hw, DOVRA_RCTL, value);
    // The flush pushes the write out to the device before the delay starts. Without it part of the
    // wait could pass while the write is still on its way.
    dovra_flush(hw);
    VekDelayMilliseconds(milliseconds);
}

dovra_status dovra_get_bus_info_K302(dovra_hw* hw) {
    VekTraceEntry();
    hw->bus.type = dovra_bus_pci;
    hw->bus.speed = dovra_speed_unknown;
    hw->bus.width = dovra_width_unknown;
    return DOVRA_SUCCESS;
}

dovra_status dovra_reset_hw_K302(dovra_hw* hw) {
    VekTraceEntry();
    // The mode goes off before traffic is stopped and comes back after the reset and the reload of
    // the NVM, so the whole reset runs without it.
    if (IsRevision2(hw)) {
        dovra_trace("Disabling MWI on K302 rev 2");
        (void)dovra_pci_clear_mwi(hw);
    }
    dovra_stop_traffic(hw);
    // Leaves time for transfers already under way before the reset hits them.
    VekDelayMilliseconds(kDrainMs);

    const uint32_t control = dovra_read_reg(hw, DOVRA_CTRL);
    dovra_trace("Issuing a global reset to K302/K303 MAC");
    dovra_write_reg(hw, DOVRA_CTRL, control | DOVRA_CTRL_RESET);
    hw->nvm.ops.reload(hw);
    VekDelayMilliseconds(kReloadMs);

    dovra_silence_interrupts(hw);
    if (IsRevision2(hw)) RestoreMwi(hw);
    return DOVRA_SUCCESS;
}

dovra_status dovra_setup_link_K302(dovra_hw* hw) {
    VekTraceEntry();
    // Replaces whatever mode was requested with the default from the NVM, so the narrowing below
    // has to come after it.
    dovra_status status = dovra_set_default_fc_generic(hw);
    if (status != DOVRA_SUCCESS) return status;
    // This MAC cannot send pause frames.
    hw->fc.requested_mode =
        hw->fc.requested_mode & dovra_fc_rx_pause ? dovra_fc_rx_pause : dovra_fc_none;
    // Runs after the narrowing, so the mode in use is not one that sends: dovra_fc_full has become
    // dovra_fc_rx_pause by now.
    dovra_adopt_requested_fc(hw);
    status = hw->mac.ops.setup_physical_interface(hw);
    if (status != DOVRA_SUCCESS) return status;

    dovra_trace("Initializing Flow Control address, type and timer regs");
    // Reached once the physical set-up has succeeded; after a failure above these registers keep
    // their old values.
    dovra_write_reg(hw, DOVRA_FC_ADDRESS_LOW, DOVRA_PAUSE_ADDRESS_LOW);
    dovra_write_reg(hw, DOVRA_FC_ADDRESS_HIGH, DOVRA_PAUSE_ADDRESS_HIGH);
    dovra_write_reg(hw, DOVRA_FC_TYPE, DOVRA_PAUSE_ETHER_TYPE);
    dovra_write_reg(hw, DOVRA_FC_TIMER, hw->fc.pause_time);
    return dovra_set_fc_watermarks_generic(hw);
}

void dovra_clear_hw_cntrs_K302(dovra_hw* hw) {
    VekTraceEntry();
    dovra_clear_counters_up_to(hw, DOVRA_COUNTERS::FRAME_SIZES);
}

dovra_status dovra_init_hw_K302(dovra_hw* hw) {
    VekTraceEntry();
    dovra_write_reg(hw, DOVRA_VLAN_ETHER_TYPE, 0);
    hw->mac.ops.clear_vfta(hw);

    if (IsRevision2(hw)) {
        dovra_trace("Disabling MWI on K302 rev 2.0");
        (void)dovra_pci_clear_mwi(hw);
        // The receiver stays in reset while the address entries are written, and is let go by the
        // 0 written afterwards. Memory write and invalidate must be off for that whole stretch, so
        // it is restored last.
        SetReceiveControl(hw, DOVRA_RCTL_RESET, kReceiverResetMs);
    }
    dovra_init_rx_addrs_generic(hw, hw->mac.rar_entry_count);
    if (IsRevision2(hw)) {
        SetReceiveControl(hw, 0, kReceiverStartMs);
        RestoreMwi(hw);
    }

    dovra_zero_multicast_table(hw, /*flush_each=*/false);
    const dovra_status status = dovra_setup_link_K302(hw);
    // The counters are cleared even if the link set-up failed; its status is kept and returned
    // afterwards.
    dovra_clear_hw_cntrs_K302(hw);
    return status;
}

// The pin has the opposite sense on later controllers.
dovra_status dovra_led_on_K302(dovra_hw* hw) {
    VekTraceEntry();
    dovra_drive_led_pin(hw, /*high=*/true);
    return DOVRA_SUCCESS;
}

dovra_status dovra_led_off_K302(dovra_hw* hw) {
    VekTraceEntry();
    dovra_drive_led_pin(hw, /*high=*/false);
    return DOVRA_SUCCESS;
}

dovra_status dovra_rar_set_K302(dovra_hw* hw, const uint8_t* address, uint32_t index) {
    VekTraceEntry();
    const dovra_receive_address entry = dovra_pack_receive_address(address);
    // An entry takes two neighbouring registers, so entry 3 goes to elements 6 and 7. The caller
    // must keep the index below rar_entry_count, as nothing here checks it.
    dovra_write_reg_array(hw, DOVRA_RECEIVE_ADDRESSES, 2 * index, entry.low);
    dovra_write_reg_array(hw, DOVRA_RECEIVE_ADDRESSES, 2 * index + 1, entry.high);
    return DOVRA_SUCCESS;
}

dovra_status dovra_read_mac_addr_K302(dovra_hw* hw) {
    VekTraceEntry();
    const dovra_status status = dovra_read_nvm_address(hw, 0, hw->mac.perm_addr);
    // Copied only after a good read, so a failure leaves the address in use as it was.
    if (status == DOVRA_SUCCESS) std::ranges::copy(hw->mac.perm_addr, hw->mac.addr);
    return status;
}

dovra_status dovra_init_phy_params_K302(dovra_hw* hw) {
    VekTraceEntry();
    // With fiber there is no PHY to talk to, so none of the PHY operations are filled in here.
    hw->phy.type = dovra_phy_none;
    return DOVRA_SUCCESS;
}

dovra_status dovra_init_nvm_params_K302(dovra_hw* hw) {
    VekTraceEntry();
    dovra_nvm_info& nvm = hw->nvm;
    nvm.type = dovra_nvm_microwire;
    nvm.word_size = 64;
    // Six address bits reach 2^6 = 64 words, so this and word_size have to change together.
    nvm.address_bits = 6;
    nvm.opcode_bits = 3;
    nvm.delay_usec = 50;

    nvm.ops.read = dovra_read_nvm_microwire;
    nvm.ops.release = dovra_stop_nvm;
    nvm.ops.write = dovra_write_nvm_microwire;
    nvm.ops.update = dovra_update_nvm_checksum_generic;
    nvm.ops.validate = dovra_validate_nvm_checksum_generic;
    return DOVRA_SUCCESS;
}

dovra_status dovra_init_mac_params_K302(dovra_hw* hw) {
    VekTraceEntry();
    hw->phy.media_type = dovra_media_fiber;
    // 128 registers of 32 bits give the multicast hash table 4096 bits.
    hw->mac.mta_reg_count = 128;
    // The entries are 0 to 14, and dovra_init_hw_K302 passes this count on when it loads the
    // addresses.
    hw->mac.rar_entry_count = 15;

    dovra_mac_ops& ops = hw->mac.ops;
    ops.get_bus_info = dovra_get_bus_info_K302;
    ops.set_lan_id = dovra_set_lan_id_multi_port_pci;
    ops.reset_hw = dovra_reset_hw_K302;
    ops.init_hw = dovra_init_hw_K302;
    ops.setup_link = dovra_setup_link_K302;
    // dovra_setup_link_K302 calls this through the table, after it has settled the flow control
    // mode.
    ops.setup_physical_interface = dovra_setup_fiber_serdes_link_generic;
    ops.check_for_link = dovra_check_for_fiber_link_generic;
    ops.update_mc_addr_list = dovra_update_mc_addr_list_generic;
    ops.write_vfta = dovra_write_vfta_generic;
    ops.clear_vfta = dovra_clear_vfta_generic;
    ops.read_mac_addr = dovra_read_mac_addr_K302;
    ops.rar_set = dovra_rar_set_K302;
    ops.led_on = dovra_led_on_K302;
    ops.led_off = dovra_led_off_K302;
    ops.clear_hw_cntrs = dovra_clear_hw_cntrs_K302;
    ops.get_link_up_info = dovra_get_speed_and_duplex_fiber_serdes_generic;
    return DOVRA_SUCCESS;
}

}  // namespace

// Stores just the three initializers. The operations they fill in, such as reset_hw or
// nvm.ops.read, must not be called before they have run.
void dovra_init_function_pointers_K302(dovra_hw* hw) {
    VekTraceEntry();
    hw->mac.ops.init_mac_params = dovra_init_mac_params_K302;
    hw->nvm.ops.init_nvm_params = dovra_init_nvm_params_K302;
    hw->phy.ops.init_phy_params = dovra_init_phy_params_K302;
}
