// The controller's internal switch: its elements (VSIs and VEBs), which go by their SEIDs, and the
// filters of a VSI. Unless a comment says otherwise, outputs change only on success and may be
// null.
#pragma once
#include <cstdint>

#include "module5/hardware/brenq_adminq.h"

// The switch configuration is this header and `reported` elements behind it.
struct brenq_switch_config_header {
    uint16_t reported;
    uint16_t total;
    uint8_t reserved[12];
};

struct brenq_switch_element {
    uint8_t type;
    uint8_t revision;
    uint16_t seid;
    uint16_t uplink_seid;
    uint16_t downlink_seid;
    uint8_t reserved[8];
};
static_assert(sizeof(brenq_switch_config_header) == 16 && sizeof(brenq_switch_element) == 16);

constexpr uint8_t BRENQ_ELEMENT_MAC = 1;
constexpr uint8_t BRENQ_ELEMENT_PF = 2;
constexpr uint8_t BRENQ_ELEMENT_VEB = 17;
constexpr uint8_t BRENQ_ELEMENT_VSI = 19;

// *seid goes in as the element to start at and comes back as the next one, after a failure too.
brenq_status brenq_aq_get_switch_config(brenq_hw* hw, void* buffer, uint16_t length, uint16_t* seid,
                                        const brenq_aq_cmd_details* details = nullptr);
brenq_status brenq_aq_delete_element(brenq_hw* hw, uint16_t seid,
                                     const brenq_aq_cmd_details* details = nullptr);

struct brenq_vsi_properties {
    uint16_t valid_sections;  // the sections that an update changes
    uint16_t switch_word;
    uint8_t reserved1[2];
    uint8_t security_flags;
    uint8_t reserved2;
    uint16_t port_vlan_id;
    uint8_t reserved3[2];
    uint8_t port_vlan_flags;
    uint8_t reserved4[49];
    uint16_t first_class_queue_map;
    uint8_t reserved5[32];
    uint16_t first_queue_set_handle;
    uint8_t reserved6[30];
};
static_assert(sizeof(brenq_vsi_properties) == 128);

constexpr uint16_t BRENQ_VSI_SECTION_SWITCH = 0x01;
constexpr uint16_t BRENQ_VSI_SECTION_SECURITY = 0x02;
constexpr uint16_t BRENQ_VSI_SECTION_VLAN = 0x04;
constexpr uint16_t BRENQ_VSI_SECTION_QUEUE_MAP = 0x40;
constexpr uint16_t BRENQ_VSI_SWITCH_HAS_VEB = 0x2000;
constexpr uint16_t BRENQ_VSI_SWITCH_LOOPBACK = 0x4000;

struct brenq_vsi_context {
    uint16_t seid;
    uint16_t uplink_seid;
    uint16_t vsi_number;  // from add and get; also the index of its statistics
    uint16_t second_result;
    uint16_t third_result;
    uint16_t flags;
    uint8_t pf_number;
    uint8_t vf_number;
    uint8_t connection;
    brenq_vsi_properties properties;
};

brenq_status brenq_aq_add_vsi(brenq_hw* hw, brenq_vsi_context* context,
                              const brenq_aq_cmd_details* details = nullptr);
brenq_status brenq_aq_get_vsi_params(brenq_hw* hw, brenq_vsi_context* context,
                                     const brenq_aq_cmd_details* details = nullptr);
// The second and third result are written after a failure too.
brenq_status brenq_aq_update_vsi_params(brenq_hw* hw, brenq_vsi_context* context,
                                        const brenq_aq_cmd_details* details = nullptr);

// Both SEIDs are 0, for a VEB that floats, or neither is.
brenq_status brenq_aq_add_veb(brenq_hw* hw, uint16_t uplink_seid, uint16_t downlink_seid,
                              uint8_t traffic_classes, bool default_port, uint16_t* veb_seid,
                              bool statistics, const brenq_aq_cmd_details* details = nullptr);
brenq_status brenq_aq_get_veb_params(brenq_hw* hw, uint16_t veb_seid, uint16_t* first_result,
                                     bool* floating, uint16_t* second_result,
                                     uint16_t* third_result, uint16_t* fourth_result,
                                     const brenq_aq_cmd_details* details = nullptr);

struct brenq_mac_vlan_element {
    uint8_t address[6];
    uint16_t vlan_id;
    uint16_t flags;
    uint16_t queue;
    uint8_t reserved[4];
};
static_assert(sizeof(brenq_mac_vlan_element) == 16);

constexpr uint16_t BRENQ_MAC_VLAN_MATCH = 0x01;
constexpr uint16_t BRENQ_MAC_VLAN_ANY_VLAN = 0x04;
constexpr uint16_t BRENQ_MAC_VLAN_TO_QUEUE = 0x08;
constexpr uint16_t BRENQ_MAC_VLAN_MULTICAST = 0x10;  // the add sets it in the caller's elements

brenq_status brenq_aq_add_mac_vlan_filters(brenq_hw* hw, uint16_t vsi_seid,
                                           brenq_mac_vlan_element* elements, uint16_t count,
                                           const brenq_aq_cmd_details* details = nullptr);
brenq_status brenq_aq_remove_mac_vlan_filters(brenq_hw* hw, uint16_t vsi_seid,
                                              brenq_mac_vlan_element* elements, uint16_t count,
                                              const brenq_aq_cmd_details* details = nullptr);

// `receive_only` needs API 1.5; an older firmware is not told of it.
brenq_status brenq_aq_set_vsi_unicast_promiscuous(brenq_hw* hw, uint16_t seid, bool enable,
                                                  const brenq_aq_cmd_details* details,
                                                  bool receive_only);
brenq_status brenq_aq_set_vsi_multicast_promiscuous(brenq_hw* hw, uint16_t seid, bool enable,
                                                    const brenq_aq_cmd_details* details = nullptr);
brenq_status brenq_aq_set_vsi_vlan_unicast_promiscuous(
    brenq_hw* hw, uint16_t seid, bool enable, uint16_t vlan_id,
    const brenq_aq_cmd_details* details = nullptr);
brenq_status brenq_aq_set_vsi_vlan_multicast_promiscuous(
    brenq_hw* hw, uint16_t seid, bool enable, uint16_t vlan_id,
    const brenq_aq_cmd_details* details = nullptr);
brenq_status brenq_aq_set_vsi_broadcast(brenq_hw* hw, uint16_t seid, bool enable,
                                        const brenq_aq_cmd_details* details = nullptr);
brenq_status brenq_aq_set_vsi_promisc_flag_08(brenq_hw* hw, uint16_t seid,
                                              const brenq_aq_cmd_details* details = nullptr);
brenq_status brenq_aq_clear_vsi_promisc_flag_08(brenq_hw* hw, uint16_t seid,
                                                const brenq_aq_cmd_details* details = nullptr);
brenq_status brenq_aq_set_vsi_promisc_flag_10(brenq_hw* hw, uint16_t seid, bool enable,
                                              const brenq_aq_cmd_details* details = nullptr);

struct brenq_ethtype_filter_result {
    uint16_t values[4];
};

// `address` may be null; `queue` counts only when adding.
brenq_status brenq_aq_add_remove_ethtype_filter(brenq_hw* hw, const uint8_t* address,
                                                uint16_t ethertype, uint16_t flags,
                                                uint16_t vsi_seid, uint16_t queue, bool add,
                                                brenq_ethtype_filter_result* result,
                                                const brenq_aq_cmd_details* details = nullptr);
// A failure is only traced.
void brenq_add_filter_to_drop_tx_flow_control_frames(brenq_hw* hw, uint16_t vsi_seid);

struct brenq_cloud_filter_element {
    uint8_t first_address[6];
    uint8_t second_address[6];
    uint8_t reserved1[18];
    uint16_t flags;  // the filter type in bits 12:9
    uint32_t key;
    uint8_t reserved2[4];
    uint16_t queue;
    uint8_t reserved3[22];
};
static_assert(sizeof(brenq_cloud_filter_element) == 64);

// Moves the key of each element of type 2 up by a byte, where the firmware expects it.
void brenq_fix_cloud_filter_elements(brenq_cloud_filter_element* elements, uint8_t count);
// Both do that to the caller's elements, whatever the result: each call needs fresh ones.
brenq_status brenq_aq_add_cloud_filters(brenq_hw* hw, uint16_t vsi_seid,
                                        brenq_cloud_filter_element* elements, uint8_t count);
brenq_status brenq_aq_remove_cloud_filters(brenq_hw* hw, uint16_t vsi_seid,
                                           brenq_cloud_filter_element* elements, uint8_t count);

// The sizes are exponents.
struct brenq_filter_settings {
    uint32_t first_size;   // 0 to 10
    uint32_t second_size;  // 0 to 9
    uint32_t third_size;   // 0 to 5: 1024 x 2^size of the filter memory
    uint32_t fourth_size;  // 0 to 3: 512 x 2^size of the filter memory
    uint32_t mode;
    bool first_enable;  // false leaves the register's bit as it is
    bool second_enable;
    bool third_enable;
};

// BRENQ_TOO_LARGE when the filter memory is too small.
brenq_status brenq_validate_filter_settings(brenq_hw* hw, const brenq_filter_settings* settings);
brenq_status brenq_set_filter_control(brenq_hw* hw, const brenq_filter_settings* settings);
