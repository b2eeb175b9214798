// What the frame of the hardware code calls of the generic code and of the sub-families.
#pragma once
#include "module0/hardware/dovra_hw.h"

void dovra_init_mac_ops_generic(dovra_hw* hw);
void dovra_init_phy_ops_generic(dovra_hw* hw);
void dovra_init_nvm_ops_generic(dovra_hw* hw);
void dovra_init_mbx_ops_generic(dovra_hw* hw);
void dovra_init_function_pointers_K302(dovra_hw* hw);
void dovra_init_function_pointers_K303(dovra_hw* hw);
void dovra_init_function_pointers_K300(dovra_hw* hw);
void dovra_init_function_pointers_K301(dovra_hw* hw);
void dovra_init_function_pointers_K361(dovra_hw* hw);
void dovra_init_function_pointers_k390(dovra_hw* hw);
void dovra_init_function_pointers_qxv8lan(dovra_hw* hw);
void dovra_init_function_pointers_K365(dovra_hw* hw);
void dovra_init_function_pointers_k461(dovra_hw* hw);
void dovra_init_function_pointers_vf(dovra_hw* hw);
dovra_status dovra_force_mac_fc_generic(dovra_hw* hw);
dovra_status dovra_mng_write_dhcp_info_generic(dovra_hw* hw, const uint8_t* buffer,
                                               uint16_t length);
void dovra_reset_adaptive_generic(dovra_hw* hw);
void dovra_update_adaptive_generic(dovra_hw* hw);
dovra_status dovra_disable_pcie_master_generic(dovra_hw* hw);
uint32_t dovra_hash_mc_addr_generic(dovra_hw* hw, const uint8_t* address);
dovra_status dovra_check_downshift_generic(dovra_hw* hw);
bool dovra_enable_tx_pkt_filtering_generic(dovra_hw* hw);
dovra_status dovra_mng_host_if_write_generic(dovra_hw* hw, const uint8_t* buffer, uint16_t length,
                                             uint16_t offset, uint8_t* checksum);
dovra_status dovra_mng_write_cmd_header_generic(dovra_hw* hw, dovra_host_command_header* header);
dovra_status dovra_mng_enable_host_if_generic(dovra_hw* hw);
dovra_status __dovra_read_vlsk_reg(dovra_hw* hw, uint32_t reg, uint16_t* value, bool locked);
dovra_status __dovra_write_vlsk_reg(dovra_hw* hw, uint32_t reg, uint16_t value, bool locked);
dovra_status dovra_read_mac_addr_generic(dovra_hw* hw);
dovra_status dovra_read_pba_string_generic(dovra_hw* hw, uint8_t* text, uint32_t size);
dovra_status dovra_read_pba_length_generic(dovra_hw* hw, uint32_t* length);
dovra_status dovra_read_pba_num_generic(dovra_hw* hw, uint32_t* number);
dovra_status dovra_write_8bit_ctrl_reg_generic(dovra_hw* hw, uint32_t reg, uint32_t index,
                                               uint8_t value);
