// The messages of both kinds of mailbox: who builds them and who handles them. A builder gives the
// result of queueing its message, never the peer's answer. Every refusal is JORSK_FAIL_PARAMETER.
#pragma once
#include <cstdint>

#include "module6/hardware/jorsk_hw.h"

// ---- Between a virtual and a physical function, beside JORSK_TEST_MESSAGE

constexpr uint16_t JORSK_VF_MESSAGE_MSIX = 1;

constexpr uint16_t JORSK_VF_MESSAGE_MAC_VLAN = 2;
constexpr uint16_t JORSK_MAC_VLAN_RANGE = 0;
constexpr uint16_t JORSK_MAC_VLAN_FLAG = 1;
constexpr uint16_t JORSK_MAC_VLAN_UNICAST = 2;
constexpr uint16_t JORSK_MAC_VLAN_DEFAULT = 3;  // from the physical function
constexpr uint16_t JORSK_MAC_VLAN_MULTICAST = 4;

constexpr uint16_t JORSK_VF_MESSAGE_LPORT_STATE = 3;  // without attributes: enable, or it was reset
constexpr uint16_t JORSK_LPORT_DISABLE = 0;
constexpr uint16_t JORSK_LPORT_XCAST_MODE = 1;
constexpr uint16_t JORSK_LPORT_READY = 2;  // from the physical function

// The highest bit of a VLAN word, in a request and in JORSK_MAC_VLAN_DEFAULT.
constexpr uint16_t JORSK_VLAN_REMOVE = 0x8000;
constexpr uint16_t JORSK_VLAN_IMPOSED = 0x8000;

extern const jorsk_message_handler JORSK_MESSAGES_FROM_MANAGER[];
extern const jorsk_message_handler JORSK_MESSAGES_FROM_PF[];
extern const jorsk_message_handler JORSK_MESSAGES_FROM_VF[];  // for a jorsk_vf_info's mailbox only

// ---- A physical function's requests to the switch manager (jorsk_manager_messages.cpp)

// No glort is valid before the switch manager has sent the map.
bool jorsk_glort_valid_pf(jorsk_hw* hw, uint16_t glort);
jorsk_status jorsk_request_lport_map_pf(jorsk_hw* hw);
jorsk_status jorsk_update_xc_addr_pf(jorsk_hw* hw, uint16_t glort, const uint8_t* address,
                                     uint16_t vlan, bool add, uint8_t flags);
jorsk_status jorsk_update_uc_addr_pf(jorsk_hw* hw, uint16_t glort, const uint8_t* address,
                                     uint16_t vlan, bool add, uint8_t flags);
jorsk_status jorsk_update_mc_addr_pf(jorsk_hw* hw, uint16_t glort, const uint8_t* address,
                                     uint16_t vlan, bool add);
jorsk_status jorsk_update_xcast_mode_pf(jorsk_hw* hw, uint16_t glort, uint8_t mode);
jorsk_status jorsk_update_lport_state_pf(jorsk_hw* hw, uint16_t glort, uint16_t count, bool enable);

// ---- A virtual function's requests; its glort is the physical function's business
// (jorsk_vf_messages.cpp)

jorsk_status jorsk_update_vlan_table_vf(jorsk_hw* hw, uint32_t vlans, uint8_t vsi, bool set);
// A function that has an address may add no other.
jorsk_status jorsk_update_uc_addr_vf(jorsk_hw* hw, uint16_t glort, const uint8_t* address,
                                     uint16_t vlan, bool add, uint8_t flags);
jorsk_status jorsk_update_mc_addr_vf(jorsk_hw* hw, uint16_t glort, const uint8_t* address,
                                     uint16_t vlan, bool add);
jorsk_status jorsk_update_interrupt_moderator_vf(jorsk_hw* hw);
// The function has no logical port until the physical one says that it is ready.
jorsk_status jorsk_update_lport_state_vf(jorsk_hw* hw, uint16_t glort, uint16_t count, bool enable);
jorsk_status jorsk_update_xcast_mode_vf(jorsk_hw* hw, uint16_t glort, uint8_t mode);

// ---- What a physical function grants of them

// The mode itself or the next narrower one that is allowed, else JORSK_XCAST_DISABLED.
uint8_t jorsk_iov_fallback_xcast_mode_pf(const jorsk_vf_info* vf, uint8_t mode);
// 0 stands for the function's default. Negative: another VLAN is imposed on it.
int32_t jorsk_iov_select_vlan_pf(const jorsk_vf_info* vf, uint16_t vlan);

// ---- For all builders

inline jorsk_status jorsk_send(jorsk_hw* hw, const uint32_t* message) {
    return hw->mailbox.ops.enqueue_message(hw, &hw->mailbox, message);
}

// A message with one attribute, a number of `size` bytes, 4 at most.
inline jorsk_status jorsk_send_number(jorsk_hw* hw, uint16_t id, uint16_t attribute, uint32_t value,
                                      uint32_t size = 4) {
    uint32_t message[3];
    (void)jorsk_tlv_msg_init(message, id);
    (void)jorsk_tlv_attr_put_value(message, attribute, value, size);
    return jorsk_send(hw, message);
}
