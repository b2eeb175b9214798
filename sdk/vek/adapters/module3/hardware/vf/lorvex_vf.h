// The MAC of a 10 GbE virtual function, which asks its port through the mailbox for what it may not
// do itself. Its register offsets are those of its own space. Requests fail until after the reset.
#pragma once
#include <cstdint>

#include "module3/hardware/lorvex_hw.h"

constexpr lorvex_status LORVEX_FAIL_UNICAST_REFUSED{-34};
constexpr lorvex_status LORVEX_FAIL_VLAN_REFUSED{0x4000'0000};  // the answer's own bit
constexpr lorvex_status LORVEX_FAIL_PORT_NOT_READY{-1};

lorvex_status lorvex_init_hw_vf(lorvex_hw* hw);
// Waits for the sign of a reset, then fetches mac.perm_addr and the multicast filter type from the
// port. Succeeds also when the port refuses, with the permanent address as it was.
lorvex_status lorvex_reset_hw_vf(lorvex_hw* hw);
void lorvex_reset_vf_queue_registers(lorvex_hw* hw);
lorvex_status lorvex_start_hw_vf(lorvex_hw* hw);
lorvex_status lorvex_stop_adapter_vf(lorvex_hw* hw);
lorvex_status lorvex_get_mac_addr_vf(lorvex_hw* hw, uint8_t* address);

// Does nothing: the link is the port's.
lorvex_status lorvex_setup_link_vf(lorvex_hw* hw, uint32_t speeds, bool wait);
// The link is up once the port's is and the port has said that it is ready, and stays so until the
// next reset. Only a call that finds it coming up sets *speed.
lorvex_status lorvex_check_mac_link_vf(lorvex_hw* hw, uint32_t* speed, bool* link_up, bool wait);

// ---- Requests

// `reply` may be `request`; both have `size` words.
lorvex_status lorvex_send_request_vf(lorvex_hw* hw, const uint32_t* request, uint32_t* reply,
                                     uint16_t size);
// Uses only `address`. After a refusal mac.addr is the permanent address again.
lorvex_status lorvex_set_rar_vf(lorvex_hw* hw, uint32_t index, const uint8_t* address,
                                uint32_t pool, uint32_t enable);
// `address` may be null.
lorvex_status lorvex_set_uc_addr_vf(lorvex_hw* hw, uint32_t index, const uint8_t* address);
// Sends the first 30 addresses, and waits for no answer.
lorvex_status lorvex_update_mc_addr_list_vf(lorvex_hw* hw, const uint8_t* list, uint32_t count,
                                            lorvex_address_iterator* next, bool clear);
lorvex_status lorvex_set_vfta_vf(lorvex_hw* hw, uint32_t vlan, uint32_t pool, bool on,
                                 bool pool_table_flag);
lorvex_status lorvex_set_max_frame_vf(lorvex_hw* hw, uint16_t size);
lorvex_status lorvex_negotiate_api_version_vf(lorvex_hw* hw, uint32_t version);
