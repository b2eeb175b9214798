// The set-up of the hardware record, the calls through its table, and the operations that physical
// and virtual functions share.
#pragma once
#include <cstdint>

#include "module6/hardware/jorsk_hw.h"

// Needs the record's adapter and IDs. The mailbox is then ready to be connected.
jorsk_status jorsk_init_shared_code(jorsk_hw* hw);
jorsk_status jorsk_init_ops_generic(jorsk_hw* hw);

// ---- An empty slot gives JORSK_NOT_SUPPORTED, does nothing, or finds the slot appropriate

jorsk_status jorsk_call_reset_hw(jorsk_hw* hw);
jorsk_status jorsk_call_init_hw(jorsk_hw* hw);
jorsk_status jorsk_call_start_hw(jorsk_hw* hw);
jorsk_status jorsk_call_stop_hw(jorsk_hw* hw);
jorsk_status jorsk_call_get_bus_info(jorsk_hw* hw);
bool jorsk_call_is_slot_appropriate(jorsk_hw* hw);
jorsk_status jorsk_call_update_vlan_table(jorsk_hw* hw, uint32_t vlans, uint8_t vsi, bool set);
jorsk_status jorsk_call_read_mac_addr(jorsk_hw* hw);
jorsk_status jorsk_call_update_uc_addr(jorsk_hw* hw, uint16_t glort, const uint8_t* address,
                                       uint16_t vlan, bool add, uint8_t flags);
jorsk_status jorsk_call_update_mc_addr(jorsk_hw* hw, uint16_t glort, const uint8_t* address,
                                       uint16_t vlan, bool add);
void jorsk_call_update_hw_stats(jorsk_hw* hw, jorsk_hw_stats* stats);
void jorsk_call_rebind_hw_stats(jorsk_hw* hw, jorsk_hw_stats* stats);
jorsk_status jorsk_call_configure_dglort_map(jorsk_hw* hw,
                                             const jorsk_dglort_description* description);
void jorsk_call_set_dma_mask(jorsk_hw* hw, uint64_t mask);
jorsk_status jorsk_call_get_fault(jorsk_hw* hw, uint32_t group, jorsk_fault_record* fault);

// ---- For both kinds of function

jorsk_status jorsk_get_bus_info_generic(jorsk_hw* hw);
uint16_t jorsk_get_pcie_msix_count_generic(jorsk_hw* hw);
jorsk_status jorsk_start_hw_generic(jorsk_hw* hw);
jorsk_status jorsk_stop_hw_generic(jorsk_hw* hw);
// Queues 0 to count - 1 in both directions; waits a millisecond for all of them together.
jorsk_status jorsk_disable_queues_generic(jorsk_hw* hw, uint16_t count);
// To be called again and again: serves the mailbox, and asks for the logical ports until they are
// known. JORSK_FAIL_HOST_NOT_READY: the caller has to bring the function up anew.
jorsk_status jorsk_get_host_state_generic(jorsk_hw* hw, bool* ready);

// ---- MAC addresses

inline bool jorsk_is_multicast(const uint8_t* address) { return (address[0] & 1) != 0; }
bool jorsk_is_unicast(const uint8_t* address);  // and not all zero
bool jorsk_is_same_address(const uint8_t* a, const uint8_t* b);
// Makes it both the permanent and the current one. Each half is three bytes, the first one highest.
void jorsk_take_address(jorsk_hw* hw, uint32_t first_half, uint32_t second_half);

// A virtual function finds its address in the ring base registers of its idle queues.
struct jorsk_planted_address {
    uint32_t low;
    uint32_t high;
};
// Zeros for an address that is not unicast.
jorsk_planted_address jorsk_plant_address(const uint8_t* address);
