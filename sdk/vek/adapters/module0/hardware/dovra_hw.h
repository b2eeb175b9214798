// All that the 1 GbE hardware code knows of one adapter.
// The module zeroes the record, fills the adapter, the bases and the IDs, and calls
// dovra_setup_init_funcs.
#pragma once
#include <cstdint>

#include "module0/hardware/dovra_ops.h"
#include "vek/records.h"

// The order matters: the code compares ranges of types.
enum dovra_mac_type : uint32_t {
    dovra_unrecognised = 0,
    dovra_K302 = 1,
    dovra_K303 = 2,
    dovra_K304 = 3,
    dovra_K300 = 4,
    dovra_K305 = 5,
    dovra_K305_b = 6,
    dovra_K306 = 7,
    dovra_K306_b = 8,
    dovra_K301 = 9,
    dovra_K301_b = 10,
    dovra_K307 = 11,
    dovra_K307_b = 12,
    dovra_K361 = 13,
    dovra_K362 = 14,
    dovra_K363 = 15,
    dovra_K364 = 16,
    dovra_K333 = 17,
    dovra_k390 = 18,
    dovra_qxv8lan = 19,
    dovra_qxv9lan = 20,
    dovra_qxv10lan = 21,
    dovra_zwblan = 22,
    dovra_zwb2lan = 23,
    dovra_zwb_dmk = 24,
    dovra_zwb_rqk = 25,
    dovra_K365 = 26,
    dovra_K366 = 27,
    dovra_K330 = 28,
    dovra_K475 = 29,
    dovra_K476 = 30,
    dovra_K461 = 31,
    dovra_K462 = 32,
    dovra_vf = 33,
    dovra_vf_K475 = 34,
};

enum dovra_nvm_type : uint32_t {
    dovra_nvm_unknown = 0,
    dovra_nvm_none = 1,
    dovra_nvm_spi = 2,
    dovra_nvm_microwire = 3,
    dovra_nvm_hardware_flash = 4,
    dovra_nvm_otp = 5,
    dovra_nvm_platform_flash = 6,
};

enum dovra_media_type : uint32_t {
    dovra_media_unknown = 0,
    dovra_media_copper = 1,
    dovra_media_fiber = 2,
    dovra_media_serdes = 3,
};

enum dovra_fc_mode : uint32_t {
    dovra_fc_none = 0,
    dovra_fc_rx_pause = 1,
    dovra_fc_tx_pause = 2,
    dovra_fc_full = 3,
    dovra_fc_from_nvm = 255,
};

enum dovra_bus_type : uint32_t {
    dovra_bus_unknown = 0,
    dovra_bus_pci = 1,
    dovra_bus_pci_x = 2,
    dovra_bus_pci_express = 3,
    dovra_bus_virtual = 4,
};

enum dovra_bus_speed : uint32_t {
    dovra_speed_unknown = 0,
    dovra_speed_33_mhz = 1,
    dovra_speed_66_mhz = 2,
    dovra_speed_100_mhz = 3,
    dovra_speed_133_mhz = 5,
    dovra_speed_2500_mts = 6,
    dovra_speed_reserved = 8,
};

// On PCI Express the number of lanes.
enum dovra_bus_width : uint32_t {
    dovra_width_unknown = 0,
    dovra_width_32_bits = 9,
    dovra_width_64_bits = 10,
};

struct dovra_thermal_sensor {
    uint8_t location;  // 1: inside the controller
    uint8_t temperature;
    uint8_t caution_threshold;
    uint8_t max_operating_threshold;
};

struct dovra_mac_info {
    dovra_mac_ops ops;
    uint8_t addr[6];  // in receive address 0
    uint8_t perm_addr[6];
    dovra_mac_type type;
    uint32_t collision_delta;  // the caller's, since the last adaptive update
    uint32_t ledctl_default;
    uint32_t ledctl_mode1;     // for "off"
    uint32_t ledctl_mode2;     // for "on"
    uint32_t mc_filter_type;   // hash variant, 0 to 3
    uint32_t tx_packet_delta;  // likewise
    uint32_t txcw;             // transmit configuration word as last written
    uint16_t current_ifs_val;
    uint16_t ifs_max_val;
    uint16_t ifs_min_val;
    uint16_t ifs_ratio;
    uint16_t ifs_step_size;
    uint16_t mta_reg_count;
    uint16_t uta_reg_count;
    uint32_t mta_shadow[128];
    uint16_t rar_entry_count;
    uint8_t forced_speed_duplex;  // 1 10 half, 2 10 full, 4 100 half, 8 100 full
    bool adaptive_ifs;
    bool has_fwsm;  // a firmware semaphore register
    bool arc_subsystem_valid;
    bool asf_firmware_present;
    bool autoneg;
    bool autoneg_failed;
    bool keep_hw_bits;     // leave transmit and receive control alone
    bool get_link_status;  // the link has to be checked again
    bool in_ifs_mode;
    uint32_t serdes_state;  // 0 down, 1 negotiating, 2 negotiated, 3 forced up
    bool serdes_has_link;
    bool tx_pkt_filtering;
    bool special_device;                      // a validation board
    uint32_t max_frame_size;                  // the caller's; bytes
    dovra_thermal_sensor thermal_sensors[3];  // the internal one first
};

struct dovra_fc_info {
    uint32_t high_water;
    uint32_t low_water;
    uint16_t pause_time;
    uint16_t refresh_time;
    bool send_xon;
    dovra_fc_mode current_mode;  // never dovra_fc_from_nvm
    dovra_fc_mode requested_mode;
};

struct dovra_phy_info {
    dovra_phy_ops ops;
    uint32_t type;             // 0: not identified
    uint32_t local_rx_status;  // 0 bad, 1 good, 255 undefined
    uint32_t remote_rx_status;
    uint32_t master_slave_request;  // 1 master, 2 slave, 3 automatic
    uint32_t master_slave_initial;
    uint32_t cable_polarity;    // 1: reversed
    uint32_t smart_speed_mode;  // 0 as it is, 1 on, 2 off
    uint32_t addr;              // on MDIO or I2C
    uint32_t id;                // without the revision; 0: not read
    uint32_t reset_assert_us;
    uint32_t revision;
    dovra_media_type media_type;
    uint16_t autoneg_advertised;  // as forced_speed_duplex; 0x20 1000 full
    uint16_t autoneg_allowed;
    uint16_t cable_length;  // metres; 255 undefined
    uint16_t cable_length_max;
    uint16_t cable_length_min;
    uint8_t mdix_mode;  // 0 and 3 automatic, 1 straight, 2 crossed
    bool polarity_correction_off;
    bool mdix_active;
    bool polarity_correction_state;
    bool link_setup_disabled;  // the base driver still runs
    bool speed_downshifted;
    bool wait_for_link;
};

struct dovra_nvm_info {
    dovra_nvm_ops ops;
    dovra_nvm_type type;
    uint32_t override;         // 0 none; SPI 1 small, 2 large; Microwire 3 small, 4 large
    uint32_t flash_bank_size;  // words
    uint32_t flash_base_addr;  // bytes
    uint32_t write_delay_ms;   // after each SPI page
    uint16_t word_size;
    uint16_t delay_usec;  // half a clock period
    uint16_t address_bits;
    uint16_t opcode_bits;
    uint16_t page_size;   // bytes
    bool lines_lost;      // an access to the serial lines has failed, and no more bits are sent
    bool held_by_caller;  // K461: over several transfers
};

struct dovra_bus_info {
    dovra_bus_type type;
    dovra_bus_speed speed;
    dovra_bus_width width;
    uint16_t func;
    uint16_t pci_cmd_word;  // saved by the module
};

struct dovra_mbx_info {
    dovra_mbx_ops ops;
    uint32_t messages_sent;
    uint32_t messages_received;
    uint32_t acks_seen;
    uint32_t requests_seen;
    uint32_t resets_seen;
    uint32_t timeout_polls;  // 0: posted writes fail
    uint32_t poll_delay_us;
    uint16_t size_words;
    uint32_t vf_index;  // the module's
};

struct dovra_fw_cookie {
    uint32_t signature;
    uint8_t status;
    uint8_t reserved1;
    uint16_t vlan_id;  // of the manageability traffic
    uint8_t reserved2[7];
    uint8_t checksum;
};

struct dovra_dev_spec_K303 {
    uint32_t tbi_flags;  // bit 0 compatibility, bit 1 store bad packets
    bool dma_fairness;
    bool phy_init_disabled;
};

struct dovra_dev_spec_K301 {
    uint32_t dsp_state;
    uint32_t ffe_state;
    uint32_t tx_fifo_head;
    uint32_t tx_fifo_start;
    uint32_t tx_fifo_size;
    uint16_t workaround_count;
    uint16_t saved_phy_register;
    bool phy_init_script;
    bool ttl_workaround;
};

struct dovra_dev_spec_K361 {
    bool has_local_address;
    uint32_t semaphore_timeouts;
};

struct dovra_dev_spec_k390 {
    bool check_page_select;
};

struct dovra_shadow_word {
    uint16_t value;
    bool modified;
};

struct dovra_dev_spec_qxv8lan {
    bool lock_loss_workaround;
    dovra_shadow_word shadow_ram[2048];
    bool nvm_k1_enabled;
    uint16_t eee_partner_ability;
};

struct dovra_dev_spec_K365 {  // also of K461 and K462
    bool sgmii_active;
    bool eee_disabled;
    bool sfp_module_present;
    bool semaphore_clear_allowed;
    uint32_t mtu;
    uint8_t sfp_compliance;
};

struct dovra_dev_spec_vf {
    uint32_t reserved;
    uint32_t vf_mailbox_bits;  // seen, but not consumed yet
};

struct dovra_hw {
    VEK_ADAPTER_STRUCTURE* back;
    void* hw_addr;
    void* flash_address;
    uint64_t io_base;
    dovra_mac_info mac;
    dovra_fc_info fc;
    dovra_phy_info phy;
    dovra_nvm_info nvm;
    dovra_bus_info bus;
    dovra_mbx_info mbx;
    dovra_fw_cookie fw_cookie;
    union {
        dovra_dev_spec_qxv8lan qxv8lan;  // the largest first, so that {} clears all
        dovra_dev_spec_K303 K303;
        dovra_dev_spec_K301 K301;
        dovra_dev_spec_K361 K361;
        dovra_dev_spec_k390 k390;
        dovra_dev_spec_K365 K365;
        dovra_dev_spec_vf vf;
    } dev_spec;
    uint16_t device_id;
    uint16_t subsystem_vendor_id;
    uint16_t subsystem_device_id;
    uint16_t vendor_id;
    uint8_t revision_id;
};

// Goes by the device ID alone and touches no hardware. An unknown one leaves mac.type as it is.
dovra_status dovra_set_mac_type(dovra_hw* hw);
// Fills the tables anew, also the slots that the caller replaced; with `init_device` then runs
// dovra_init_all_params.
dovra_status dovra_setup_init_funcs(dovra_hw* hw, bool init_device);
dovra_status dovra_init_all_params(dovra_hw* hw);  // the four below, in order, until one fails
dovra_status dovra_init_mac_params(dovra_hw* hw);
dovra_status dovra_init_nvm_params(dovra_hw* hw);
dovra_status dovra_init_phy_params(dovra_hw* hw);
dovra_status dovra_init_mbx_params(dovra_hw* hw);
