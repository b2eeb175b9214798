// The K390: its tables, its NVM, reset and initialisation.

#include "module0/hardware/common/dovra_bus.h"
#include "module0/hardware/common/dovra_filters.h"
#include "module0/hardware/common/dovra_glue.h"
#include "module0/hardware/common/dovra_led.h"
#include "module0/hardware/common/dovra_link.h"
#include "module0/hardware/common/dovra_mac.h"
#include "module0/hardware/common/dovra_manageability.h"
#include "module0/hardware/common/dovra_nvm.h"
#include "module0/hardware/common/dovra_nvm_contents.h"
#include "module0/hardware/common/dovra_start_up.h"
#include "module0/hardware/dovra_families.h"
#include "module0/hardware/k390/dovra_k390_access.h"
#include "module0/hardware/k390/dovra_k390_phy.h"
#include "module0/hardware/phy/dovra_phy.h"
#include "module0/hardware/phy/dovra_phy_power.h"
#include "module0/hardware/phy/dovra_phy_status.h"

namespace {

constexpr uint32_t TCTL_RETRANSMIT_ON_LATE_COLLISION = 0x0100'0000;

constexpr uint32_t TCTL_EXT = 0x0404;
constexpr BIT_FIELD TCTL_EXT_CARRIER_EXTENSION = Bits(19, 10);
constexpr uint32_t kCarrierExtension = 0x40;

constexpr uint32_t TARC_COPPER_ONLY = 0x0010'0000;

constexpr uint32_t FILTER_CONTROL = 0x5F04;
constexpr uint32_t FILTER_CONTROL_MUST_BE_CLEAR = 0x0010'0000;

// Bits of the NVM that must have one value, whatever is written.
constexpr uint32_t NVM_FIRST_FIXED_WORD = 0x19;
constexpr uint16_t NVM_FIRST_FIXED_WORD_SET = 0x1000;
constexpr uint32_t NVM_SECOND_FIXED_WORD = 0x1B;
constexpr uint16_t NVM_SECOND_FIXED_WORD_CLEAR = 0x03C0;

constexpr uint32_t kDrainMs = 10;

bool IsCopper(const dovra_hw* hw) { return hw->phy.media_type == dovra_media_copper; }

void DisableFarEndLoopback(dovra_hw* hw, const char* function = __builtin_FUNCTION()) {
    (void)dovra_fail(
        dovra_set_vlsk_bits_k390(hw, K390_VLSK_PARAMETERS, K390_VLSK_PARAMETERS_NO_FAR_LOOPBACK),
        "Error disabling far-end loopback", function);
}

dovra_status dovra_acquire_nvm_k390(dovra_hw* hw) {
    VekTraceEntry();
    dovra_status status = dovra_acquire_swfw_sync_k390(hw, K390_RESOURCE_NVM);
    if (status != DOVRA_SUCCESS) return status;
    status = dovra_acquire_nvm_generic(hw);
    if (status != DOVRA_SUCCESS) dovra_release_swfw_sync_k390(hw, K390_RESOURCE_NVM);
    return status;
}

void dovra_release_nvm_k390(dovra_hw* hw) {
    VekTraceEntry();
    dovra_release_nvm_generic(hw);
    dovra_release_swfw_sync_k390(hw, K390_RESOURCE_NVM);
}

void dovra_validate_nvm_bits_k390(dovra_hw* hw, uint16_t offset, uint16_t count, uint16_t* words) {
    VekTraceEntry();
    for (uint32_t i = 0; i < count; ++i) {
        if (offset + i == NVM_FIRST_FIXED_WORD) words[i] |= NVM_FIRST_FIXED_WORD_SET;
        if (offset + i == NVM_SECOND_FIXED_WORD) words[i] &= ~NVM_SECOND_FIXED_WORD_CLEAR;
    }
}

dovra_status dovra_write_nvm_k390(dovra_hw* hw, uint16_t offset, uint16_t count, uint16_t* words) {
    VekTraceEntry();
    dovra_validate_nvm_bits_k390(hw, offset, count, words);
    return dovra_write_nvm_spi(hw, offset, count, words);
}

dovra_status dovra_reset_hw_k390(dovra_hw* hw) {
    VekTraceEntry();
    dovra_stop_bus_master(hw);
    dovra_stop_traffic(hw);
    VekDelayMilliseconds(kDrainMs);

    const uint32_t control = dovra_read_reg(hw, DOVRA_CTRL);
    dovra_status status = dovra_acquire_phy_k390(hw);
    if (status != DOVRA_SUCCESS) return status;
    dovra_trace("Issuing a global reset to MAC");
    dovra_write_reg(hw, DOVRA_CTRL, control | DOVRA_CTRL_RESET);
    dovra_release_phy_k390(hw);

    DisableFarEndLoopback(hw);
    status = dovra_get_auto_rd_done_generic(hw);
    if (status != DOVRA_SUCCESS) return status;
    dovra_silence_interrupts(hw);
    return dovra_check_alt_mac_addr_generic(hw);
}

void dovra_initialize_hw_bits_k390(dovra_hw* hw) {
    VekTraceEntry();
    if (hw->mac.keep_hw_bits) return;
    for (uint32_t reg : DOVRA_TXDCTL) dovra_set_reg_bits(hw, reg, DOVRA_TXDCTL_COUNT_DESCRIPTORS);
    dovra_clear_reg_bits(hw, DOVRA_TARC[0],
                         DOVRA_TARC_MUST_BE_CLEAR | (IsCopper(hw) ? 0 : TARC_COPPER_ONLY));
    dovra_write_second_arbiter(hw, dovra_read_reg(hw, DOVRA_TARC[1]));
    dovra_set_reg_bits(hw, DOVRA_RFCTL, DOVRA_RFCTL_IGNORE_IPV6_EXTENSIONS);
}

void dovra_clear_hw_cntrs_k390(dovra_hw* hw) {
    VekTraceEntry();
    dovra_clear_counters_up_to(hw, DOVRA_COUNTERS::INTERRUPTS);
}

void SetUpTransmitter(dovra_hw* hw) {
    dovra_write_back_each_descriptor(hw, 0, DOVRA_TXDCTL_COUNT_DESCRIPTORS);
    dovra_write_back_each_descriptor(hw, 1, DOVRA_TXDCTL_COUNT_DESCRIPTORS);
    dovra_set_reg_bits(hw, DOVRA_TCTL, TCTL_RETRANSMIT_ON_LATE_COLLISION);
    const uint32_t extended = dovra_read_reg(hw, TCTL_EXT);
    dovra_write_reg(hw, TCTL_EXT, PutBits(extended, TCTL_EXT_CARRIER_EXTENSION, kCarrierExtension));
    dovra_set_packet_gap_k390(hw, /*gigabit=*/true);
}

dovra_status dovra_init_hw_k390(dovra_hw* hw) {
    VekTraceEntry();
    dovra_initialize_hw_bits_k390(hw);
    dovra_prepare_id_led(hw);
    dovra_trace("Initializing the IEEE VLAN");
    hw->mac.ops.clear_vfta(hw);
    dovra_init_rx_addrs_generic(hw, hw->mac.rar_entry_count);
    dovra_zero_multicast_table(hw, /*flush_each=*/false);
    dovra_status status = hw->mac.ops.setup_link(hw);
    if (status != DOVRA_SUCCESS) return status;

    DisableFarEndLoopback(hw);
    SetUpTransmitter(hw);
    dovra_clear_reg_bits(hw, FILTER_CONTROL, FILTER_CONTROL_MUST_BE_CLEAR);

    uint16_t mode = 0;
    status = dovra_read_vlsk_reg_k390(hw, K390_VLSK_MODE, &mode);
    hw->dev_spec.k390.check_page_select =
        status != DOVRA_SUCCESS || GetBits(mode, K390_VLSK_MODE_MDIO) != K390_VLSK_MDIO_IN_BAND;
    dovra_clear_hw_cntrs_k390(hw);
    return status;
}

dovra_status dovra_read_mac_addr_k390(dovra_hw* hw) {
    VekTraceEntry();
    const dovra_status status = dovra_check_alt_mac_addr_generic(hw);
    if (status != DOVRA_SUCCESS) return status;
    return dovra_read_mac_addr_generic(hw);
}

dovra_status dovra_get_link_up_info_k390(dovra_hw* hw, uint16_t* speed, uint16_t* duplex) {
    VekTraceEntry();
    if (!IsCopper(hw)) return dovra_get_speed_and_duplex_fiber_serdes_generic(hw, speed, duplex);
    const dovra_status status = dovra_get_speed_and_duplex_copper_generic(hw, speed, duplex);
    (void)hw->phy.ops.cfg_on_link_up(hw);
    return status;
}

dovra_status dovra_init_phy_params_k390(dovra_hw* hw) {
    VekTraceEntry();
    dovra_phy_info& phy = hw->phy;
    if (!IsCopper(hw)) {
        phy.type = dovra_phy_none;
        return DOVRA_SUCCESS;
    }
    phy.type = dovra_phy_K273;
    phy.addr = 1;
    phy.autoneg_allowed = 0x2F;
    phy.reset_assert_us = 100;

    phy.ops.acquire = dovra_acquire_phy_k390;
    phy.ops.cfg_on_link_up = dovra_cfg_on_link_up_k390;
    phy.ops.check_polarity = dovra_check_polarity_m88;
    phy.ops.check_reset_block = dovra_check_reset_block_generic;
    phy.ops.phy_sw_reset = dovra_phy_sw_reset_generic;
    phy.ops.force_speed_duplex = dovra_phy_force_speed_duplex_k390;
    phy.ops.get_cfg_done = dovra_get_cfg_done_k390;
    phy.ops.get_cable_length = dovra_get_cable_length_k390;
    phy.ops.get_phy_info = dovra_get_phy_info_m88;
    phy.ops.read_reg = dovra_read_phy_reg_k273_k390;
    phy.ops.release = dovra_release_phy_k390;
    phy.ops.phy_hw_reset = dovra_phy_hw_reset_generic;
    phy.ops.set_d3_lplu_state = dovra_set_d3_lplu_state_generic;
    phy.ops.write_reg = dovra_write_phy_reg_k273_k390;
    phy.ops.power_up = dovra_phy_copper_power_up;
    phy.ops.power_down = dovra_power_down_phy_k390;

    const dovra_status status = dovra_get_phy_id(hw);
    return phy.id == VEK_PHY_ID_K273 ? status : DOVRA_FAIL_PHY;
}

dovra_status dovra_init_nvm_params_k390(dovra_hw* hw) {
    uint32_t eecd = 0;
    const dovra_status status = dovra_read_nvm_reg(hw, DOVRA_EECD, &eecd);
    VekTraceEntry();
    if (status != DOVRA_SUCCESS) return status;
    dovra_set_spi_addressing(hw, eecd);
    hw->nvm.word_size = dovra_spi_word_size(eecd);

    dovra_nvm_ops& ops = hw->nvm.ops;
    ops.acquire = dovra_acquire_nvm_k390;
    ops.read = dovra_read_nvm_eerd;
    ops.release = dovra_release_nvm_k390;
    ops.update = dovra_update_nvm_checksum_generic;
    ops.valid_led_default = dovra_valid_led_default_generic;
    ops.validate = dovra_validate_nvm_checksum_generic;
    ops.write = dovra_write_nvm_k390;
    return DOVRA_SUCCESS;
}

dovra_status dovra_init_mac_params_k390(dovra_hw* hw) {
    VekTraceEntry();
    dovra_mac_info& mac = hw->mac;
    dovra_mac_ops& ops = mac.ops;
    if (hw->device_id == VEK_DEVICE_K390_S1) {
        hw->phy.media_type = dovra_media_serdes;
        ops.check_for_link = dovra_check_for_serdes_link_generic;
        ops.setup_physical_interface = dovra_setup_fiber_serdes_link_generic;
    } else {
        hw->phy.media_type = dovra_media_copper;
        ops.check_for_link = dovra_check_for_copper_link_generic;
        ops.setup_physical_interface = dovra_setup_copper_link_k390;
    }
    mac.mta_reg_count = 128;
    mac.rar_entry_count = 15;
    mac.asf_firmware_present = true;
    mac.has_fwsm = true;
    mac.arc_subsystem_valid = GetBits(dovra_read_reg(hw, DOVRA_FWSM), DOVRA_FWSM_MODE) != 0;
    mac.adaptive_ifs = false;

    ops.id_led_init = dovra_id_led_init_generic;
    ops.blink_led = dovra_blink_led_generic;
    ops.check_mng_mode = dovra_check_mng_mode_generic;
    ops.cleanup_led = dovra_cleanup_led_generic;
    ops.clear_hw_cntrs = dovra_clear_hw_cntrs_k390;
    ops.clear_vfta = dovra_clear_vfta_generic;
    ops.get_bus_info = dovra_get_bus_info_pcie_generic;
    ops.get_link_up_info = dovra_get_link_up_info_k390;
    ops.led_on = dovra_led_on_generic;
    ops.led_off = dovra_led_off_generic;
    ops.update_mc_addr_list = dovra_update_mc_addr_list_generic;
    ops.reset_hw = dovra_reset_hw_k390;
    ops.init_hw = dovra_init_hw_k390;
    ops.setup_link = dovra_setup_link_generic;
    ops.setup_led = dovra_setup_led_generic;
    ops.write_vfta = dovra_write_vfta_generic;
    ops.read_mac_addr = dovra_read_mac_addr_k390;

    ops.set_lan_id(hw);  // which PHY resource is ours
    return DOVRA_SUCCESS;
}

}  // namespace

void dovra_init_function_pointers_k390(dovra_hw* hw) {
    VekTraceEntry();
    hw->mac.ops.init_mac_params = dovra_init_mac_params_k390;
    hw->nvm.ops.init_nvm_params = dovra_init_nvm_params_k390;
    hw->phy.ops.init_phy_params = dovra_init_phy_params_k390;
}
