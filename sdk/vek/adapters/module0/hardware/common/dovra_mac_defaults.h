// The MAC operations that every 1 GbE controller starts with.
#pragma once
#include <cstdint>

#include "module0/hardware/dovra_hw.h"

// Leaves id_led_init and the slots of SerDes power, thermal sensors and resource locks as they are.
void dovra_init_mac_ops_generic(dovra_hw* hw);

// These trace their entry, succeed or answer false, and leave their outputs alone.
dovra_status dovra_null_ops_generic(dovra_hw* hw);
void dovra_null_mac_generic(dovra_hw* hw);
dovra_status dovra_null_link_info(dovra_hw* hw, uint16_t* speed, uint16_t* duplex);
bool dovra_null_mng_mode(dovra_hw* hw);
void dovra_null_update_mc(dovra_hw* hw, const uint8_t* addresses, uint32_t count);
void dovra_null_write_vfta(dovra_hw* hw, uint32_t index, uint32_t value);
dovra_status dovra_null_rar_set(dovra_hw* hw, const uint8_t* address, uint32_t index);
dovra_status dovra_null_set_obff_timer(dovra_hw* hw, uint32_t value);
void dovra_null_mac_addr(dovra_hw* hw, uint8_t* address);
