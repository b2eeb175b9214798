#include "module0/hardware/dovra_api.h"

#include "module0/hardware/common/dovra_bus.h"
#include "module0/hardware/common/dovra_filters.h"
#include "module0/hardware/common/dovra_flow_control.h"
#include "module0/hardware/common/dovra_mac.h"
#include "module0/hardware/common/dovra_manageability.h"
#include "module0/hardware/common/dovra_nvm_contents.h"
#include "module0/hardware/dovra_families.h"
#include "module0/hardware/phy/dovra_phy_access.h"
#include "module0/hardware/phy/dovra_phy_status.h"

namespace {

template <typename SLOT, typename... ARGUMENTS>
dovra_status CallRequired(SLOT slot, ARGUMENTS... arguments) {
    return slot != nullptr ? slot(arguments...) : DOVRA_FAIL_CONFIG;
}

template <typename SLOT, typename... ARGUMENTS>
dovra_status CallOptional(SLOT slot, ARGUMENTS... arguments) {
    return slot != nullptr ? slot(arguments...) : DOVRA_SUCCESS;
}

}  // namespace

dovra_status dovra_get_bus_info(dovra_hw* hw) { return CallOptional(hw->mac.ops.get_bus_info, hw); }

void dovra_clear_vfta(dovra_hw* hw) {
    if (hw->mac.ops.clear_vfta != nullptr) hw->mac.ops.clear_vfta(hw);
}

void dovra_write_vfta(dovra_hw* hw, uint32_t index, uint32_t value) {
    if (hw->mac.ops.write_vfta != nullptr) hw->mac.ops.write_vfta(hw, index, value);
}

void dovra_update_mc_addr_list(dovra_hw* hw, const uint8_t* addresses, uint32_t count) {
    if (hw->mac.ops.update_mc_addr_list != nullptr)
        hw->mac.ops.update_mc_addr_list(hw, addresses, count);
}

dovra_status dovra_force_mac_fc(dovra_hw* hw) { return dovra_force_mac_fc_generic(hw); }

dovra_status dovra_check_for_link(dovra_hw* hw) {
    return CallRequired(hw->mac.ops.check_for_link, hw);
}

bool dovra_check_mng_mode(dovra_hw* hw) {
    return hw->mac.ops.check_mng_mode != nullptr && hw->mac.ops.check_mng_mode(hw);
}

dovra_status dovra_mng_write_dhcp_info(dovra_hw* hw, const uint8_t* buffer, uint16_t length) {
    return dovra_mng_write_dhcp_info_generic(hw, buffer, length);
}

dovra_status dovra_reset_hw(dovra_hw* hw) { return CallRequired(hw->mac.ops.reset_hw, hw); }

dovra_status dovra_init_hw(dovra_hw* hw) { return CallRequired(hw->mac.ops.init_hw, hw); }

dovra_status dovra_setup_link(dovra_hw* hw) { return CallRequired(hw->mac.ops.setup_link, hw); }

dovra_status dovra_get_speed_and_duplex(dovra_hw* hw, uint16_t* speed, uint16_t* duplex) {
    return CallRequired(hw->mac.ops.get_link_up_info, hw, speed, duplex);
}

dovra_status dovra_setup_led(dovra_hw* hw) { return CallOptional(hw->mac.ops.setup_led, hw); }

dovra_status dovra_cleanup_led(dovra_hw* hw) { return CallOptional(hw->mac.ops.cleanup_led, hw); }

dovra_status dovra_blink_led(dovra_hw* hw) { return CallOptional(hw->mac.ops.blink_led, hw); }

dovra_status dovra_id_led_init(dovra_hw* hw) { return CallOptional(hw->mac.ops.id_led_init, hw); }

dovra_status dovra_led_on(dovra_hw* hw) { return CallOptional(hw->mac.ops.led_on, hw); }

dovra_status dovra_led_off(dovra_hw* hw) { return CallOptional(hw->mac.ops.led_off, hw); }

void dovra_reset_adaptive(dovra_hw* hw) { dovra_reset_adaptive_generic(hw); }

void dovra_update_adaptive(dovra_hw* hw) { dovra_update_adaptive_generic(hw); }

dovra_status dovra_disable_pcie_master(dovra_hw* hw) {
    return dovra_disable_pcie_master_generic(hw);
}

void dovra_config_collision_dist(dovra_hw* hw) {
    if (hw->mac.ops.config_collision_dist != nullptr) hw->mac.ops.config_collision_dist(hw);
}

dovra_status dovra_rar_set(dovra_hw* hw, const uint8_t* address, uint32_t index) {
    return CallOptional(hw->mac.ops.rar_set, hw, address, index);
}

dovra_status dovra_validate_mdi_setting(dovra_hw* hw) {
    return CallOptional(hw->mac.ops.validate_mdi_setting, hw);
}

uint32_t dovra_hash_mc_addr(dovra_hw* hw, const uint8_t* address) {
    return dovra_hash_mc_addr_generic(hw, address);
}

void dovra_get_mac_addr(dovra_hw* hw, uint8_t* address) {
    if (hw->mac.ops.get_mac_addr != nullptr) hw->mac.ops.get_mac_addr(hw, address);
}

void dovra_clear_hw_cntrs(dovra_hw* hw) {
    if (hw->mac.ops.clear_hw_cntrs != nullptr) hw->mac.ops.clear_hw_cntrs(hw);
}

dovra_status dovra_check_downshift(dovra_hw* hw) { return dovra_check_downshift_generic(hw); }

dovra_status dovra_check_polarity(dovra_hw* hw) {
    return CallOptional(hw->phy.ops.check_polarity, hw);
}

bool dovra_enable_tx_pkt_filtering(dovra_hw* hw) {
    return dovra_enable_tx_pkt_filtering_generic(hw);
}

dovra_status dovra_mng_host_if_write(dovra_hw* hw, const uint8_t* buffer, uint16_t length,
                                     uint16_t offset, uint8_t* checksum) {
    return dovra_mng_host_if_write_generic(hw, buffer, length, offset, checksum);
}

dovra_status dovra_mng_write_cmd_header(dovra_hw* hw, dovra_host_command_header* header) {
    return dovra_mng_write_cmd_header_generic(hw, header);
}

dovra_status dovra_mng_enable_host_if(dovra_hw* hw) { return dovra_mng_enable_host_if_generic(hw); }

dovra_status dovra_set_obff_timer(dovra_hw* hw, uint32_t value) {
    return CallOptional(hw->mac.ops.set_obff_timer, hw, value);
}

dovra_status dovra_check_reset_block(dovra_hw* hw) {
    return CallOptional(hw->phy.ops.check_reset_block, hw);
}

dovra_status dovra_read_phy_reg(dovra_hw* hw, uint32_t reg, uint16_t* value) {
    return CallOptional(hw->phy.ops.read_reg, hw, reg, value);
}

dovra_status dovra_write_phy_reg(dovra_hw* hw, uint32_t reg, uint16_t value) {
    return CallOptional(hw->phy.ops.write_reg, hw, reg, value);
}

void dovra_release_phy(dovra_hw* hw) {
    if (hw->phy.ops.release != nullptr) hw->phy.ops.release(hw);
}

dovra_status dovra_acquire_phy(dovra_hw* hw) { return CallOptional(hw->phy.ops.acquire, hw); }

dovra_status dovra_cfg_on_link_up(dovra_hw* hw) {
    return CallOptional(hw->phy.ops.cfg_on_link_up, hw);
}

dovra_status dovra_read_vlsk_reg(dovra_hw* hw, uint32_t reg, uint16_t* value) {
    return dovra_read_vlsk_reg_generic(hw, reg, value);
}

dovra_status dovra_write_vlsk_reg(dovra_hw* hw, uint32_t reg, uint16_t value) {
    return dovra_write_vlsk_reg_generic(hw, reg, value);
}

dovra_status dovra_get_cable_length(dovra_hw* hw) {
    return CallOptional(hw->phy.ops.get_cable_length, hw);
}

dovra_status dovra_get_phy_info(dovra_hw* hw) { return CallOptional(hw->phy.ops.get_phy_info, hw); }

dovra_status dovra_phy_hw_reset(dovra_hw* hw) { return CallOptional(hw->phy.ops.phy_hw_reset, hw); }

dovra_status dovra_phy_sw_reset(dovra_hw* hw) { return CallOptional(hw->phy.ops.phy_sw_reset, hw); }

dovra_status dovra_set_d0_lplu_state(dovra_hw* hw, bool active) {
    return CallOptional(hw->phy.ops.set_d0_lplu_state, hw, active);
}

dovra_status dovra_set_d3_lplu_state(dovra_hw* hw, bool active) {
    return CallOptional(hw->phy.ops.set_d3_lplu_state, hw, active);
}

dovra_status dovra_read_mac_addr(dovra_hw* hw) {
    return hw->mac.ops.read_mac_addr != nullptr ? hw->mac.ops.read_mac_addr(hw)
                                                : dovra_read_mac_addr_generic(hw);
}

dovra_status dovra_read_pba_string(dovra_hw* hw, uint8_t* text, uint32_t size) {
    return dovra_read_pba_string_generic(hw, text, size);
}

dovra_status dovra_read_pba_length(dovra_hw* hw, uint32_t* length) {
    return dovra_read_pba_length_generic(hw, length);
}

dovra_status dovra_read_pba_num(dovra_hw* hw, uint32_t* number) {
    return dovra_read_pba_num_generic(hw, number);
}

dovra_status dovra_validate_nvm_checksum(dovra_hw* hw) {
    return CallRequired(hw->nvm.ops.validate, hw);
}

dovra_status dovra_update_nvm_checksum(dovra_hw* hw) {
    return CallRequired(hw->nvm.ops.update, hw);
}

void dovra_reload_nvm(dovra_hw* hw) {
    if (hw->nvm.ops.reload != nullptr) hw->nvm.ops.reload(hw);
}

dovra_status dovra_read_nvm(dovra_hw* hw, uint16_t offset, uint16_t count, uint16_t* words) {
    return CallRequired(hw->nvm.ops.read, hw, offset, count, words);
}

dovra_status dovra_write_nvm(dovra_hw* hw, uint16_t offset, uint16_t count, uint16_t* words) {
    return CallOptional(hw->nvm.ops.write, hw, offset, count, words);
}

dovra_status dovra_get_protected_block_size(dovra_hw* hw, dovra_protected_block* block,
                                            const uint16_t* image, uint32_t image_words) {
    return CallRequired(hw->nvm.ops.get_protected_block_size, hw, block, image, image_words);
}

dovra_status dovra_get_protected_blocks(dovra_hw* hw, dovra_protected_block* blocks,
                                        uint16_t* count, uint32_t kinds, const uint16_t* image,
                                        uint32_t image_words) {
    return CallRequired(hw->nvm.ops.get_protected_blocks, hw, blocks, count, kinds, image,
                        image_words);
}

dovra_status dovra_read_protected_blocks(dovra_hw* hw, dovra_protected_block* blocks,
                                         uint16_t count, const uint16_t* image,
                                         uint32_t image_words) {
    return CallRequired(hw->nvm.ops.read_protected_blocks, hw, blocks, count, image, image_words);
}

dovra_status dovra_write_protected_blocks(dovra_hw* hw, dovra_protected_block* blocks,
                                          uint16_t count, uint16_t* image, uint32_t image_words) {
    return CallRequired(hw->nvm.ops.write_protected_blocks, hw, blocks, count, image, image_words);
}

dovra_status dovra_write_8bit_ctrl_reg(dovra_hw* hw, uint32_t reg, uint32_t index, uint8_t value) {
    return dovra_write_8bit_ctrl_reg_generic(hw, reg, index, value);
}

dovra_status dovra_power_up_phy(dovra_hw* hw) {
    if (hw->phy.ops.power_up != nullptr) hw->phy.ops.power_up(hw);
    return dovra_setup_link(hw);
}

void dovra_power_down_phy(dovra_hw* hw) {
    if (hw->phy.ops.power_down != nullptr) hw->phy.ops.power_down(hw);
}

void dovra_power_up_serdes(dovra_hw* hw) {
    if (hw->mac.ops.power_up_serdes != nullptr) hw->mac.ops.power_up_serdes(hw);
}

void dovra_shutdown_serdes_link(dovra_hw* hw) {
    if (hw->mac.ops.shutdown_serdes != nullptr) hw->mac.ops.shutdown_serdes(hw);
}

dovra_status dovra_get_thermal_sensor_data(dovra_hw* hw) {
    return CallOptional(hw->mac.ops.get_thermal_sensor_data, hw);
}

dovra_status dovra_init_thermal_sensor_thresh(dovra_hw* hw) {
    return CallOptional(hw->mac.ops.init_thermal_sensor_thresh, hw);
}
