// The 64 receive pools from the V129 on: their addresses and VLANs, and anti-spoofing.
#pragma once
#include <cstdint>

#include "module3/hardware/lorvex_hw.h"

// The entry that holds the address now, or a negative status. See lorvex_addresses.h.
lorvex_status lorvex_insert_mac_addr_generic(lorvex_hw* hw, const uint8_t* address, uint32_t pool);
lorvex_status lorvex_set_quvix_generic(lorvex_hw* hw, uint32_t index, uint32_t pool);
// With its last pool an entry loses its address, except entry 0 and mac.san_rar_index.
lorvex_status lorvex_clear_quvix_generic(lorvex_hw* hw, uint32_t index, uint32_t pool);
// Makes this the only pool of the storage address.
lorvex_status lorvex_set_quvix_san_mac_generic(lorvex_hw* hw, uint32_t pool);
lorvex_status lorvex_init_uta_tables_generic(lorvex_hw* hw);

// With `bypass` a VLAN that has no entry in the pool filter gets none.
lorvex_status lorvex_set_vfta_generic(lorvex_hw* hw, uint32_t vlan, uint32_t pool, bool on,
                                      bool bypass);
// *change is the bit of the VLAN table that is to flip, `table_word` the word with it flipped.
// *change becomes 0 when other pools still need the VLAN.
lorvex_status lorvex_set_vlvf_generic(lorvex_hw* hw, uint32_t vlan, uint32_t pool, bool on,
                                      uint32_t* change, uint32_t table_word, bool bypass);
// The VLAN's entry of the pool filter, else a free one, else LORVEX_FAIL_NO_SPACE.
lorvex_status lorvex_find_vlvf_slot(lorvex_hw* hw, uint32_t vlan, bool bypass);
lorvex_status lorvex_clear_vfta_generic(lorvex_hw* hw);

void lorvex_set_mac_anti_spoofing_generic(lorvex_hw* hw, bool enable, uint32_t vf);
void lorvex_set_vlan_anti_spoofing_generic(lorvex_hw* hw, bool enable, uint32_t vf);
