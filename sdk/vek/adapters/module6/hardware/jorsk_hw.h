// The record in which the switch family's hardware code keeps its state, with its two tables of
// operations. It points into itself, so it is never copied once jorsk_init_shared_code has run.
#pragma once
#include <cstdint>

#include "module6/hardware/jorsk_mbx.h"
#include "module6/hardware/jorsk_status.h"
#include "vek/records.h"

struct jorsk_hw_stats;
struct jorsk_queue_stats;
struct jorsk_vf_info;

enum jorsk_mac_type : uint32_t {
    jorsk_mac_none = 0,
    jorsk_mac_physical = 1,
    jorsk_mac_virtual = 2,
};

// 0 in every field that the configuration space does not tell.
struct jorsk_bus_info {
    uint32_t speed;    // MT/s: 2500, 5000 or 8000
    uint32_t width;    // lanes: 1, 2, 4 or 8
    uint32_t payload;  // 1: 128 bytes, 2: 256, 3: 512
};

// How a decoder spreads logical ports over queues. The lengths are exponents of two.
struct jorsk_dglort_description {
    uint16_t glort;
    uint16_t first_queue;
    uint8_t first_vsi;
    uint8_t decoder;
    uint8_t rss_length;
    uint8_t class_length;
    uint8_t vsi_length;
    uint8_t queue_length;
    uint8_t shared_length;
    bool inner_rss;
};

struct jorsk_fault_record {
    uint64_t address;
    uint32_t details;
    uint8_t type;
    uint8_t function;  // 0: the physical function; n + 1: virtual function n
};

// Null: this kind of function lacks the operation.
struct jorsk_mac_ops {
    jorsk_status (*reset_hw)(jorsk_hw* hw);
    jorsk_status (*init_hw)(jorsk_hw* hw);
    jorsk_status (*start_hw)(jorsk_hw* hw);
    jorsk_status (*stop_hw)(jorsk_hw* hw);
    jorsk_status (*get_bus_info)(jorsk_hw* hw);
    jorsk_status (*get_host_state)(jorsk_hw* hw, bool* ready);
    jorsk_status (*request_lport_map)(jorsk_hw* hw);
    bool (*is_slot_appropriate)(jorsk_hw* hw);
    jorsk_status (*update_vlan_table)(jorsk_hw* hw, uint32_t vlans, uint8_t vsi, bool set);
    jorsk_status (*read_mac_addr)(jorsk_hw* hw);
    jorsk_status (*update_uc_addr)(jorsk_hw* hw, uint16_t glort, const uint8_t* address,
                                   uint16_t vlan, bool add, uint8_t flags);
    jorsk_status (*update_mc_addr)(jorsk_hw* hw, uint16_t glort, const uint8_t* address,
                                   uint16_t vlan, bool add);
    jorsk_status (*update_xcast_mode)(jorsk_hw* hw, uint16_t glort, uint8_t mode);
    jorsk_status (*update_interrupt_moderator)(jorsk_hw* hw);
    jorsk_status (*update_lport_state)(jorsk_hw* hw, uint16_t glort, uint16_t count, bool enable);
    void (*update_hw_stats)(jorsk_hw* hw, jorsk_hw_stats* stats);
    void (*rebind_hw_stats)(jorsk_hw* hw, jorsk_hw_stats* stats);
    jorsk_status (*configure_dglort_map)(jorsk_hw* hw, const jorsk_dglort_description* description);
    void (*set_dma_mask)(jorsk_hw* hw, uint64_t mask);
    jorsk_status (*get_fault)(jorsk_hw* hw, uint32_t group, jorsk_fault_record* fault);
};

constexpr uint32_t JORSK_ADDRESS_BYTES = 6;

struct jorsk_mac_info {
    jorsk_mac_ops ops;
    jorsk_mac_type type;
    uint8_t permanent_address[JORSK_ADDRESS_BYTES];
    uint8_t address[JORSK_ADDRESS_BYTES];
    uint16_t default_vlan;
    uint16_t msix_vector_count;
    uint16_t queue_count;
    bool vlan_override;  // the physical function imposes the default VLAN
    bool host_state_stale;
    bool transmit_ready;
    uint32_t dglort_map;  // the function's logical ports; JORSK_MAP_NONE until it is told
    uint8_t timer_scale;
    uint64_t forced_resets;  // resets before which the queues would not stop
    jorsk_bus_info bus;      // as trained
    jorsk_bus_info bus_capabilities;
};

// A physical function's; see jorsk_iov.h.
struct jorsk_iov_ops {
    jorsk_status (*assign_vf_resources)(jorsk_hw* hw, uint16_t vf_count, uint16_t pool_count);
    jorsk_status (*configure_vf_rate)(jorsk_hw* hw, uint16_t index, uint32_t rate);
    jorsk_status (*assign_vf_interrupt_moderator)(jorsk_hw* hw, uint16_t index);
    jorsk_status (*assign_vf_default_mac_vlan)(jorsk_hw* hw, jorsk_vf_info* vf);
    jorsk_status (*reset_vf_resources)(jorsk_hw* hw, jorsk_vf_info* vf);
    jorsk_status (*set_vf_lport)(jorsk_hw* hw, jorsk_vf_info* vf, uint16_t lport, uint8_t flags);
    void (*reset_vf_lport)(jorsk_hw* hw, jorsk_vf_info* vf);
    jorsk_status (*update_vf_stats)(jorsk_hw* hw, jorsk_queue_stats* queues, uint16_t index);
};

struct jorsk_iov_info {
    jorsk_iov_ops ops;
    uint16_t total_vfs;  // 0 before init_hw
    uint16_t vf_count;
    uint16_t pool_count;
};

struct jorsk_swm_error {
    uint32_t words[7];
};

struct jorsk_hw {
    void* register_base;  // null: there is no hardware
    VEK_ADAPTER_HANDLE adapter;
    jorsk_mac_info mac;
    jorsk_iov_info iov;
    jorsk_mbx_info mailbox;  // to the switch manager; of a virtual function to its physical one
    jorsk_swm_error manager_error;  // from the switch manager's latest reply
    uint16_t device_id;
    uint16_t vendor_id;
    uint16_t subsystem_device_id;
    uint16_t subsystem_vendor_id;
    uint8_t revision_id;
    bool test_platform;  // it has no switch manager and no address of its own
};

void _VekJorskCopyIds(jorsk_hw* hw, const VEK_DEVICE_IDS& ids);
// From the IDs; an unknown device leaves mac.type as it is.
jorsk_status jorsk_set_mac_type(jorsk_hw* hw);
// The same as the library's MAC type; 0 for a device of another family.
VEK_MAC_TYPE _VekJorskGetMacTypeFromSharedCode(jorsk_hw* hw);
