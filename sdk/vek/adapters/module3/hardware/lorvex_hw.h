// All that the 10 GbE hardware code knows of one adapter.
// The module zeroes the structure, fills the fields that say so and calls lorvex_init_shared_code.
#pragma once
#include <array>
#include <cstdint>

#include "module3/hardware/lorvex_ops.h"
#include "vek/records.h"

enum lorvex_mac_type : uint32_t {
    lorvex_mac_none = 0,
    lorvex_mac_V128 = 1,
    lorvex_mac_V129 = 2,
    lorvex_mac_V129_vf = 3,
    lorvex_mac_V344 = 4,
    lorvex_mac_V344_vf = 5,
    lorvex_mac_V345 = 6,
    lorvex_mac_V345EM_x = 7,
    lorvex_mac_V345EM_a = 8,
    lorvex_mac_V345_vf = 9,
    lorvex_mac_V345EM_x_vf = 10,
    lorvex_mac_V345EM_a_vf = 11,
};

// Register offsets and masks that moved between the generations.
struct lorvex_mac_regs {
    uint32_t eec;  // EEPROM and flash control
    uint32_t flash_access;
    uint32_t spare_register;
    uint32_t flash_setup;
    uint32_t port_swap;
    uint32_t software_semaphore;
    uint32_t firmware_sync;
    uint32_t firmware_status;
    std::array<uint32_t, 6> spare_masks;
    std::array<uint32_t, 2> spare_registers;
    uint32_t i2c_clock_in;
    uint32_t i2c_clock_out;
    uint32_t i2c_data_in;
    uint32_t i2c_data_out;
    uint32_t i2c_data_enable;  // these three are 0 where there is no such bit
    uint32_t i2c_bit_bang_enable;
    uint32_t i2c_clock_enable;
    uint32_t i2c_control;
};

// Degrees Celsius.
struct lorvex_thermal_sensor {
    uint8_t location;  // 0: no sensor
    uint8_t temperature;
    uint8_t caution_threshold;
    uint8_t max_operating_threshold;
};

struct lorvex_thermal_sensor_data {
    lorvex_thermal_sensor sensor[3];
};

// DMA coalescing; the caller of dmac_config fills it.
struct lorvex_dmac_settings {
    uint16_t watchdog_timer;  // 0: no coalescing
    bool fcoe_enable;
    uint32_t link_speed;
    uint8_t fcoe_tc;
    uint8_t num_tcs;
};

struct lorvex_mac_info {
    lorvex_mac_ops ops;
    lorvex_mac_type type;
    uint8_t addr[6];         // in receive-address entry 0
    uint32_t mta_copy[128];  // of the multicast table
    uint32_t mta_hash_mode;
    uint32_t mta_register_count;
    uint32_t vlan_table_size;
    uint32_t rar_entry_count;
    uint32_t rar_in_use;    // entries that insertion manages; not addr_filter.rar_used_count
    uint8_t san_rar_index;  // the entry of the storage address
    uint32_t rx_buffer_kb;
    uint32_t max_tx_queues;
    uint32_t max_rx_queues;
    lorvex_dmac_settings dmac;
    bool fw_subsystem_valid;  // a reset has found firmware that provides the thermal sensor
    lorvex_thermal_sensor_data thermal_sensor_data;
    bool rx_8220_bit_saved;   // the virtual switch was on when receive was disabled
    bool link_status_needed;  // of a virtual function: its link counts as down until fetched again
    uint16_t msix_vector_count;
    uint8_t reset_flags;       // bit 0: another reset is needed
    bool fixed_link_platform;  // virtual functions and validation boards: 1 Gb/s, longer waits
    bool semaphore_bypass;     // the software semaphore is neither taken nor given back
    uint32_t eeprom_holds;     // of LORVEX_RESOURCE_EEPROM, one inside the other
    uint32_t link_up_polls;    // of 100 ms each

    // What a reset finds.
    uint8_t perm_addr[6];
    uint8_t san_addr[6];
    uint16_t wwnn_prefix;
    uint16_t wwpn_prefix;
    uint32_t saved_autoneg_control;  // these three at the first one; the later ones restore them
    uint32_t saved_autoneg_control2;
    bool saved_autoneg_control_valid;
    bool laser_flap_pending;  // from a start until the next flap
};

struct lorvex_addr_filter_info {
    uint32_t mc_addr_count;
    uint32_t rar_used_count;  // entry 0 included
    uint32_t mta_in_use;
    uint32_t overflow_promisc;  // unicast addresses that found no entry
    bool user_set_promisc;
};

enum lorvex_fc_mode : uint32_t {
    lorvex_fc_none = 0,
    lorvex_fc_rx_pause = 1,
    lorvex_fc_tx_pause = 2,
    lorvex_fc_full = 3,
    lorvex_fc_default = 4,
};

struct lorvex_fc_info {
    uint32_t high_water[8];  // KB, for each traffic class
    uint32_t low_water[8];
    uint16_t pause_time;
    bool strict_ieee;
    bool fc_autoneg_off;  // the module sets it
    bool fc_was_autonegged;
    lorvex_fc_mode current_mode;
    lorvex_fc_mode requested_mode;
};

struct lorvex_phy_info {
    lorvex_phy_ops ops;
    uint32_t type;  // 0: not identified
    uint32_t id;    // 0: not read
    uint32_t media_type;
    uint32_t smartspeed_mode;  // 0 automatic, 1 on, else off; the module sets 2
    bool reset_despite_overtemp;
    uint32_t mdio_addr;
    uint32_t id_revision;
    uint32_t mgmt_phy_select;  // the PHY's address in bits 7:3; 0: it is searched for
    uint32_t phy_sync_mask;    // the resources that guard PHY and I2C; 0 until identification
    uint32_t advertised_speeds;
    uint32_t supported_speeds;  // 0: not read yet
    uint32_t module_type;
    bool module_check_pending;  // it may have been exchanged since it was identified
    bool module_setup_pending;  // the module type has changed since the last reset
    bool dual_speed_fiber;
    bool i2c_bus_arbitrated;    // the other port has the same bus
    bool smartspeed_downshift;  // while the link is tried without KR
};

struct lorvex_link_info {
    lorvex_link_ops ops;
    uint8_t addr;  // for combined I2C transfers
};

struct lorvex_eeprom_info {
    lorvex_eeprom_ops ops;
    uint32_t type;             // 0 not known yet, 1 SPI EEPROM, 2 flash, 3 none
    uint32_t semaphore_delay;  // milliseconds after each release
    uint16_t word_size;
    uint16_t address_bits;
    uint16_t word_page_size;     // 0: not detected yet
    uint16_t lplu_control_word;  // as the last low-power link-up read it
    uint32_t lines;              // the control register of the serial lines, as last known
    bool lines_lost;             // an access to it has failed since the transfer began
};

struct lorvex_bus_info {
    uint32_t speed;  // MT/s
    uint32_t width;  // lanes
    uint32_t type;
    uint16_t func;   // after the port swap
    uint8_t lan_id;  // before it
    uint16_t instance_id;
};

struct lorvex_mbx_info {
    lorvex_mbx_ops ops;
    uint32_t messages_sent;
    uint32_t messages_received;
    uint32_t acknowledgements;
    uint32_t requests;
    uint32_t resets;
    uint32_t poll_count;
    uint32_t poll_delay;       // microseconds
    uint32_t latched_vf_bits;  // read, which cleared them, but not consumed yet
    uint16_t size;             // dwords
};

struct lorvex_hw {
    void* reg_base;  // these two are the module's to fill
    VEK_ADAPTER_STRUCTURE* adapter;
    lorvex_mac_info mac;
    lorvex_addr_filter_info addr_filter;
    lorvex_fc_info fc;
    lorvex_phy_info phy;
    lorvex_link_info link;
    lorvex_eeprom_info eeprom;
    lorvex_bus_info bus;
    lorvex_mbx_info mbx;
    const lorvex_mac_regs* mac_regs;
    uint16_t device_id;  // and so are the IDs and the first three flags, which start as true
    uint16_t vendor_id;
    uint16_t subsystem_device_id;
    uint16_t subsystem_vendor_id;
    uint8_t revision_id;
    bool adapter_stopped;
    uint32_t mbx_api_version;  // of a virtual function: the one that its port accepted
    bool reset_without_link_check;
    bool accept_untested_modules;  // with a warning
    bool fiber_link_quirk;
};

// Reads the vendor and device IDs, sets mac.type and mac_regs; touches no hardware.
lorvex_status lorvex_set_mac_type(lorvex_hw* hw);
// Then has the generation fill the tables of operations.
lorvex_status lorvex_init_shared_code(lorvex_hw* hw);
