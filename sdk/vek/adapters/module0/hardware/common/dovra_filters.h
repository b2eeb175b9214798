// What a 1 GbE port receives: station and further addresses, multicast hash and VLAN table.
// An address is six bytes; those of a list follow each other without a gap.
#pragma once
#include <cstdint>

#include "module0/hardware/dovra_hw.h"

constexpr uint32_t DOVRA_ADDRESS_BYTES = 6;

// An entry of the receive addresses.
struct dovra_receive_address {
    uint32_t low;
    uint32_t high;  // with DOVRA_RECEIVE_ADDRESS_VALID, unless the address is all zeros
};
dovra_receive_address dovra_pack_receive_address(const uint8_t* address);
// Three words from `offset` on, with the message of `function` when one cannot be read.
dovra_status dovra_read_nvm_address(dovra_hw* hw, uint32_t offset, uint8_t* address,
                                    const char* function = __builtin_FUNCTION());

dovra_status dovra_read_mac_addr_generic(dovra_hw* hw);  // entry 0 into perm_addr and addr
void dovra_get_mac_addr_generic(dovra_hw* hw, uint8_t* address);
dovra_status dovra_rar_set_generic(dovra_hw* hw, const uint8_t* address, uint32_t index);
void dovra_init_rx_addrs_generic(dovra_hw* hw, uint16_t count);
// Puts the NVM's alternate address, if there is one, into entry 0; the record keeps its addresses.
dovra_status dovra_check_alt_mac_addr_generic(dovra_hw* hw);

void dovra_clear_vfta_generic(dovra_hw* hw);
void dovra_write_vfta_generic(dovra_hw* hw, uint32_t index, uint32_t value);

// The number of the address's bit in a table of `registers` words; 0 when these are fewer than 8.
uint32_t dovra_multicast_hash(uint16_t registers, uint32_t filter_type, const uint8_t* address);
uint32_t dovra_hash_mc_addr_generic(dovra_hw* hw, const uint8_t* address);
void dovra_update_mc_addr_list_generic(dovra_hw* hw, const uint8_t* addresses, uint32_t count);
