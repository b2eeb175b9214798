// The table of receive addresses and the multicast hash table. An address has 6 bytes.
// The unicast list counts its entries in addr_filter.rar_used_count, lorvex_insert_mac_addr_generic
// in mac.rar_in_use, and neither knows of the other: a list update overwrites inserted addresses.
#pragma once
#include <cstdint>

#include "module3/hardware/lorvex_hw.h"

constexpr uint32_t LORVEX_ALL_POOLS = 0xFFFF'FFFF;  // for clear_quvix

// An address as an entry's two registers hold it.
uint32_t lorvex_address_low(const uint8_t* address);
uint32_t lorvex_address_high(const uint8_t* address);

// A station's address is neither multicast nor all zeros.
lorvex_status lorvex_validate_mac_addr(const uint8_t* address);

lorvex_status lorvex_set_rar_generic(lorvex_hw* hw, uint32_t index, const uint8_t* address,
                                     uint32_t pool, uint32_t enable);
lorvex_status lorvex_clear_rar_generic(lorvex_hw* hw, uint32_t index);
// Only the entry's two address registers; its pools stay.
void lorvex_erase_rar_address(lorvex_hw* hw, uint32_t index);
// LORVEX_FAIL_ARGUMENT, with a message, for an entry that the MAC does not have.
lorvex_status lorvex_check_rar_index(lorvex_hw* hw, uint32_t index,
                                     const char* function = __builtin_FUNCTION());
// Leaves only entry 0, with mac.addr if that is valid, and switches the multicast filter off.
lorvex_status lorvex_init_rx_addrs_generic(lorvex_hw* hw);

void lorvex_add_uc_addr(lorvex_hw* hw, const uint8_t* address, uint32_t pool);
// Replaces all entries but the first. While the list does not fit, the port is promiscuous.
lorvex_status lorvex_update_uc_addr_list_generic(lorvex_hw* hw, const uint8_t* list, uint32_t count,
                                                 lorvex_address_iterator* next);

uint32_t lorvex_mta_vector(lorvex_hw* hw, const uint8_t* address);  // 12 bits
void lorvex_set_mta(lorvex_hw* hw, const uint8_t* address);         // in mac.mta_copy only
lorvex_status lorvex_update_mc_addr_list_generic(lorvex_hw* hw, const uint8_t* list, uint32_t count,
                                                 lorvex_address_iterator* next, bool clear);
lorvex_status lorvex_enable_mc_generic(lorvex_hw* hw);
lorvex_status lorvex_disable_mc_generic(lorvex_hw* hw);
