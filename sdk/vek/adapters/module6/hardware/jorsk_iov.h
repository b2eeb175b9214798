// What a physical function gives its virtual ones: a pool of queues at the top of its 256, a block
// of interrupt moderators, a rate limiter, an address, a VLAN and a logical port.
//
// The library never does this by itself. A caller that manages virtual functions runs init_hw and
// assign_vf_resources once. For each function it keeps a jorsk_vf_info, sets its mailbox up with
// jorsk_pfvf_mbx_init and JORSK_MESSAGES_FROM_VF, connects it, runs assign_vf_default_mac_vlan and
// set_vf_lport, and from then on processes that mailbox.
#pragma once
#include <cstdint>

#include "module6/hardware/jorsk_hw.h"
#include "vek/registers.h"

// Which frames a logical port takes beside its own: modes 0 to 3, of which 3 takes none.
constexpr uint8_t JORSK_XCAST_NONE = 3;
constexpr uint8_t JORSK_XCAST_DISABLED = 4;

// In both fields of a function's flags, bit k stands for xcast mode k.
constexpr BIT_FIELD JORSK_VF_CURRENT_MODE = Bits(7, 4);   // not 0: its logical port is up
constexpr BIT_FIELD JORSK_VF_ALLOWED_MODES = Bits(3, 0);  // set_vf_lport always allows mode 3

struct jorsk_vf_info {
    jorsk_mbx_info mailbox;  // first: the handlers find the record through it
    uint32_t rate;           // 0: unlimited
    uint16_t glort;
    uint16_t software_vlan;                // used while pf_vlan is 0
    uint16_t pf_vlan;                      // imposed by the physical function
    uint8_t address[JORSK_ADDRESS_BYTES];  // not unicast: the function has none
    uint8_t vsi;
    uint8_t index;
    uint8_t flags;
};

// An index that is not below the number of virtual functions gives JORSK_FAIL_PARAMETER.
// update_vf_stats takes a record for each queue of a pool, 16 at most.
extern const jorsk_iov_ops JORSK_IOV_OPERATIONS;

// `lport` counts from the physical function's first logical port.
jorsk_status jorsk_iov_set_lport_pf(jorsk_hw* hw, jorsk_vf_info* vf, uint16_t lport, uint8_t flags);
void jorsk_iov_reset_lport_pf(jorsk_hw* hw, jorsk_vf_info* vf);

inline bool jorsk_is_lport_up(const jorsk_vf_info* vf) {
    return GetBits(vf->flags, JORSK_VF_CURRENT_MODE) != 0;
}

inline uint16_t jorsk_default_vlan_of(const jorsk_vf_info* vf) {
    return vf->pf_vlan != 0 ? vf->pf_vlan : vf->software_vlan;
}
