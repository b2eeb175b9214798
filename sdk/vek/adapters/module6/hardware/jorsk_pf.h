// What a physical function does with its own registers. What it asks of the switch manager stands
// in jorsk_messages.h, what it does for virtual functions in jorsk_iov.h.
#pragma once
#include <cstdint>

#include "module6/hardware/jorsk_hw.h"
#include "vek/registers.h"

// A range of VLANs, in jorsk_update_vlan_table_pf and in messages.
constexpr BIT_FIELD JORSK_VLANS_FURTHER = Bits(31, 16);  // how many follow the first
constexpr BIT_FIELD JORSK_VLANS_FIRST = Bits(14, 0);

jorsk_status jorsk_init_ops_pf(jorsk_hw* hw);

// Queues that will not stop are counted in forced_resets, and the reset goes on.
jorsk_status jorsk_reset_hw_pf(jorsk_hw* hw);
// Takes all queues back from the virtual functions. Needs the bus information.
jorsk_status jorsk_init_hw_pf(jorsk_hw* hw);
bool jorsk_is_ari_hierarchy_pf(jorsk_hw* hw);
bool jorsk_is_slot_appropriate_pf(jorsk_hw* hw);
jorsk_status jorsk_read_mac_addr_pf(jorsk_hw* hw);
// Not ready, and nothing is done, until the switch is ready for this host.
jorsk_status jorsk_get_host_state_pf(jorsk_hw* hw, bool* ready);

// A range that does not lie within the table is refused whole.
jorsk_status jorsk_update_vlan_table_pf(jorsk_hw* hw, uint32_t vlans, uint8_t vsi, bool set);
// Ends the list of moderators at the highest vector that is not masked.
jorsk_status jorsk_update_interrupt_moderator_pf(jorsk_hw* hw);
jorsk_status jorsk_configure_dglort_map_pf(jorsk_hw* hw,
                                           const jorsk_dglort_description* description);
void jorsk_set_dma_mask_pf(jorsk_hw* hw, uint64_t mask);
// Takes the fault out of a JORSK_FAULT_GROUP; JORSK_FAIL_PARAMETER also when there is none.
jorsk_status jorsk_get_fault_pf(jorsk_hw* hw, uint32_t group, jorsk_fault_record* fault);

// The JORSK_TX_ASSIGNMENT of a queue that the physical function keeps.
uint32_t jorsk_own_queue_assignment_pf(const jorsk_hw* hw);
// The highest vector from `last` down that is not masked; `first` when none above it is in use.
uint32_t jorsk_last_used_vector_pf(jorsk_hw* hw, uint32_t first, uint32_t last);
