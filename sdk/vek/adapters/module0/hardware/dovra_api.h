// The operations of the 1 GbE hardware code, whatever the sub-family.
// With an empty slot an operation does nothing and succeeds, unless it is marked "required": then
// it gives DOVRA_FAIL_CONFIG. A null `image` means the adapter's own NVM.
#pragma once
#include <cstdint>

#include "module0/hardware/dovra_hw.h"

dovra_status dovra_get_bus_info(dovra_hw* hw);
void dovra_clear_vfta(dovra_hw* hw);
void dovra_write_vfta(dovra_hw* hw, uint32_t index, uint32_t value);
void dovra_update_mc_addr_list(dovra_hw* hw, const uint8_t* addresses, uint32_t count);
dovra_status dovra_force_mac_fc(dovra_hw* hw);
dovra_status dovra_check_for_link(dovra_hw* hw);  // required
bool dovra_check_mng_mode(dovra_hw* hw);
dovra_status dovra_mng_write_dhcp_info(dovra_hw* hw, const uint8_t* buffer, uint16_t length);
dovra_status dovra_reset_hw(dovra_hw* hw);    // required
dovra_status dovra_init_hw(dovra_hw* hw);     // required
dovra_status dovra_setup_link(dovra_hw* hw);  // required
dovra_status dovra_get_speed_and_duplex(dovra_hw* hw, uint16_t* speed,
                                        uint16_t* duplex);  // required
dovra_status dovra_setup_led(dovra_hw* hw);
dovra_status dovra_cleanup_led(dovra_hw* hw);
dovra_status dovra_blink_led(dovra_hw* hw);
dovra_status dovra_id_led_init(dovra_hw* hw);
dovra_status dovra_led_on(dovra_hw* hw);
dovra_status dovra_led_off(dovra_hw* hw);
void dovra_reset_adaptive(dovra_hw* hw);
void dovra_update_adaptive(dovra_hw* hw);
dovra_status dovra_disable_pcie_master(dovra_hw* hw);
void dovra_config_collision_dist(dovra_hw* hw);
dovra_status dovra_rar_set(dovra_hw* hw, const uint8_t* address, uint32_t index);
dovra_status dovra_validate_mdi_setting(dovra_hw* hw);
uint32_t dovra_hash_mc_addr(dovra_hw* hw, const uint8_t* address);
void dovra_get_mac_addr(dovra_hw* hw, uint8_t* address);
void dovra_clear_hw_cntrs(dovra_hw* hw);
dovra_status dovra_check_downshift(dovra_hw* hw);
dovra_status dovra_check_polarity(dovra_hw* hw);
bool dovra_enable_tx_pkt_filtering(dovra_hw* hw);
dovra_status dovra_mng_host_if_write(dovra_hw* hw, const uint8_t* buffer, uint16_t length,
                                     uint16_t offset, uint8_t* checksum);
dovra_status dovra_mng_write_cmd_header(dovra_hw* hw, dovra_host_command_header* header);
dovra_status dovra_mng_enable_host_if(dovra_hw* hw);
dovra_status dovra_set_obff_timer(dovra_hw* hw, uint32_t value);
dovra_status dovra_check_reset_block(dovra_hw* hw);
dovra_status dovra_read_phy_reg(dovra_hw* hw, uint32_t reg, uint16_t* value);
dovra_status dovra_write_phy_reg(dovra_hw* hw, uint32_t reg, uint16_t value);
void dovra_release_phy(dovra_hw* hw);
dovra_status dovra_acquire_phy(dovra_hw* hw);
dovra_status dovra_cfg_on_link_up(dovra_hw* hw);
dovra_status dovra_read_vlsk_reg(dovra_hw* hw, uint32_t reg, uint16_t* value);
dovra_status dovra_write_vlsk_reg(dovra_hw* hw, uint32_t reg, uint16_t value);
dovra_status dovra_get_cable_length(dovra_hw* hw);
dovra_status dovra_get_phy_info(dovra_hw* hw);
dovra_status dovra_phy_hw_reset(dovra_hw* hw);
dovra_status dovra_phy_sw_reset(dovra_hw* hw);
dovra_status dovra_set_d0_lplu_state(dovra_hw* hw, bool active);
dovra_status dovra_set_d3_lplu_state(dovra_hw* hw, bool active);
dovra_status dovra_read_mac_addr(dovra_hw* hw);  // empty: from receive address 0
dovra_status dovra_read_pba_string(dovra_hw* hw, uint8_t* text, uint32_t size);
dovra_status dovra_read_pba_length(dovra_hw* hw, uint32_t* length);
dovra_status dovra_read_pba_num(dovra_hw* hw, uint32_t* number);
dovra_status dovra_validate_nvm_checksum(dovra_hw* hw);  // required
dovra_status dovra_update_nvm_checksum(dovra_hw* hw);    // required
void dovra_reload_nvm(dovra_hw* hw);
dovra_status dovra_read_nvm(dovra_hw* hw, uint16_t offset, uint16_t count,
                            uint16_t* words);  // required
// The K361 group and the K390 correct a few bits, and do so in `words`.
dovra_status dovra_write_nvm(dovra_hw* hw, uint16_t offset, uint16_t count, uint16_t* words);
dovra_status dovra_get_protected_block_size(dovra_hw* hw, dovra_protected_block* block,
                                            const uint16_t* image,
                                            uint32_t image_words);  // required
dovra_status dovra_get_protected_blocks(dovra_hw* hw, dovra_protected_block* blocks,
                                        uint16_t* count, uint32_t kinds, const uint16_t* image,
                                        uint32_t image_words);  // required
dovra_status dovra_read_protected_blocks(dovra_hw* hw, dovra_protected_block* blocks,
                                         uint16_t count, const uint16_t* image,
                                         uint32_t image_words);  // required
dovra_status dovra_write_protected_blocks(dovra_hw* hw, dovra_protected_block* blocks,
                                          uint16_t count, uint16_t* image,
                                          uint32_t image_words);  // required
dovra_status dovra_write_8bit_ctrl_reg(dovra_hw* hw, uint32_t reg, uint32_t index, uint8_t value);
dovra_status dovra_power_up_phy(dovra_hw* hw);  // and sets the link up
void dovra_power_down_phy(dovra_hw* hw);
void dovra_power_up_serdes(dovra_hw* hw);
void dovra_shutdown_serdes_link(dovra_hw* hw);
dovra_status dovra_get_thermal_sensor_data(dovra_hw* hw);
dovra_status dovra_init_thermal_sensor_thresh(dovra_hw* hw);
