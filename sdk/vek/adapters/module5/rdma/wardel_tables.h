// The commands for the engine's own tables of neighbours, local addresses, ports, connections and
// push pages, and those that suspend and resume a queue pair. None of them waits.
#pragma once
#include <cstdint>

#include "module5/rdma/wardel_cqp.h"

struct wardel_sc_qp;

constexpr uint32_t WARDEL_LOCAL_ADDRESSES = 64;

struct wardel_arp_entry {
    uint8_t mac[6];
    uint32_t value;
    uint16_t index;  // at most 4095
    bool permanent;
};

struct wardel_local_address {
    uint8_t mac[6];
    uint8_t index;
};

struct wardel_apbvt_entry {  // a TCP port that the engine handles
    uint16_t port;
    bool add;
};

struct wardel_push_page {
    uint32_t index;  // at most 4095, of which the engine gets 10 bits
    uint16_t handle;
    bool free;
};

struct wardel_qhash_entry {
    uint32_t manage;
    uint32_t type;  // 1 has the second address and port
    bool vlan_valid;
    bool ipv4;  // in the first word of an address
    uint8_t mac[6];
    uint16_t vlan_id;
    uint32_t qp_number;
    uint32_t first_address[4];
    uint32_t second_address[4];
    uint32_t first_port;
    uint16_t second_port;
};

wardel_status wardel_sc_add_arp_cache_entry(wardel_sc_cqp* cqp, const wardel_arp_entry* entry,
                                            uint64_t scratch, bool post);
wardel_status wardel_sc_del_arp_cache_entry(wardel_sc_cqp* cqp, uint16_t index, uint64_t scratch,
                                            bool post);
wardel_status wardel_sc_query_arp_cache_entry(wardel_sc_cqp* cqp, uint16_t index, uint64_t scratch,
                                              bool post);
// The index is the return value of the completion.
wardel_status wardel_sc_alloc_local_mac_ipaddr_entry(wardel_sc_cqp* cqp, uint64_t scratch,
                                                     bool post);
wardel_status wardel_sc_add_local_mac_ipaddr_entry(wardel_sc_cqp* cqp,
                                                   const wardel_local_address* entry,
                                                   uint64_t scratch, bool post);
wardel_status wardel_sc_del_local_mac_ipaddr_entry(wardel_sc_cqp* cqp, uint64_t scratch,
                                                   uint8_t index, bool ignore_ref_count, bool post);
wardel_status wardel_sc_manage_apbvt_entry(wardel_sc_cqp* cqp, const wardel_apbvt_entry* entry,
                                           uint64_t scratch, bool post);
wardel_status wardel_sc_manage_push_page(wardel_sc_cqp* cqp, const wardel_push_page* page,
                                         uint64_t scratch, bool post);
wardel_status wardel_sc_manage_qhash_table_entry(wardel_sc_cqp* cqp,
                                                 const wardel_qhash_entry* entry, uint64_t scratch,
                                                 bool post);
wardel_status wardel_sc_cqp_nop(wardel_sc_cqp* cqp, uint64_t scratch, bool post);
// These two always post.
wardel_status wardel_sc_suspend_qp(wardel_sc_cqp* cqp, const wardel_sc_qp* qp, uint64_t scratch);
wardel_status wardel_sc_resume_qp(wardel_sc_cqp* cqp, const wardel_sc_qp* qp, uint64_t scratch);
