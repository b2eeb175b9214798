// The hardware code of the first 10 GbE controller: its structure, bringing the MAC up, link, flow
// control, addresses and MDIO. The module zeroes the structure and fills the first two fields.
#pragma once
#include <cstdint>

#include "vek/device.h"
#include "vek/operations.h"
#include "vek/registers.h"

constexpr uint32_t PEXA_EEPROM_WORDS = 64;
constexpr uint32_t PEXA_ADDRESS_BYTES = 6;

constexpr uint32_t PEXA_MAC_V120 = 1;

enum pexa_phy_type : uint32_t {
    pexa_phy_unknown = 0,
    pexa_phy_W705 = 1,
    pexa_phy_W814 = 2,
    pexa_phy_PKR2200 = 3,
    pexa_phy_PKR4400 = 4,
};

constexpr uint32_t pexa_lbm_none = 0;
constexpr uint32_t pexa_lbm_mac = 1;
constexpr uint32_t pexa_lbm_invalid = 255;

struct pexa_hw {
    void* reg_base;
    VEK_ADAPTER_HANDLE adapter;
    uint32_t fc_high_water;
    uint32_t fc_low_water;
    uint16_t fc_pause_time;
    bool fc_send_xon;
    uint32_t fc_type;    // VEK_FLOW_CONTROL_...
    uint32_t bus_speed;  // 1 to 5, from the slowest
    uint32_t bus_width;  // 1 or 2
    uint32_t bus_type;   // 1 PCI, 2 PCI-X
    uint32_t phy_id;     // nobody reads it from the optics
    uint32_t mdio_device;
    uint32_t mac_type;
    pexa_phy_type phy_type;
    uint32_t mc_filter_type;  // 0 to 3: which bits of an address are its hash
    uint32_t mc_addr_count;
    uint8_t mac_addr[PEXA_ADDRESS_BYTES];  // in receive-address slot 0
    bool link_up;
    bool adapter_stopped;
    uint16_t device_id;  // from the EEPROM
    uint16_t eeprom[PEXA_EEPROM_WORDS];
    uint32_t last_lfc;
    uint32_t last_rfc;
};

// Through the adapter's slots, so by memory or by ports. A failed read gives 0.
inline uint32_t pexa_read(pexa_hw* hw, uint32_t reg) {
    return _VekReadMacRegister32Value(hw->adapter, reg);
}
inline void pexa_write(pexa_hw* hw, uint32_t reg, uint32_t value) {
    (void)VekWriteMacRegister32(hw->adapter, reg, value);
}

// False: the register could not be read, and is not written, or the write failed.
bool pexa_update(pexa_hw* hw, uint32_t reg, BIT_FIELD field, uint32_t bits);

// False, with the adapter still stopped: the EEPROM or the MAC address is not valid.
[[nodiscard]] bool pexa_init_hw(pexa_hw* hw);
// True: the reset that ends it is still under way.
bool pexa_adapter_stop(pexa_hw* hw);
uint32_t pexa_global_reset(pexa_hw* hw);  // answers the control register after it
void pexa_read_bus_status(pexa_hw* hw);
void pexa_clear_hw_cntrs(pexa_hw* hw);  // not while the adapter is stopped
// Like all that changes a part of a register, these answer false when it could not be done.
bool pexa_led_on(pexa_hw* hw);
bool pexa_led_off(pexa_hw* hw);

// ---- Addresses

bool mac_addr_valid(const uint8_t* address);
void pexa_init_rx_addrs(pexa_hw* hw);
void pexa_rar_set(pexa_hw* hw, const uint8_t* address, uint32_t slot);
// `gap` bytes lie between two addresses of the list.
void pexa_mc_addr_list_update(pexa_hw* hw, const uint8_t* list, uint32_t count, uint32_t gap);
uint32_t pexa_hash_mc_addr(pexa_hw* hw, const uint8_t* address);
void pexa_set_hash_bit(pexa_hw* hw, uint32_t hash);
void pexa_write_filter_table(pexa_hw* hw, uint32_t index, uint32_t value);
void pexa_clear_filter_table(pexa_hw* hw);

// ---- Link and optics

bool pexa_setup_fc(pexa_hw* hw);
void pexa_check_for_link(pexa_hw* hw);  // into link_up; resets a link that is not up
bool pexa_relink(pexa_hw* hw);
bool pexa_check_for_bad_link(pexa_hw* hw);
bool pexa_set_loopback_mode(pexa_hw* hw, uint32_t mode);  // false for an unknown mode, too
bool pexa_set_mac_loopback(pexa_hw* hw);

// Neither reports a cycle that does not end.
uint16_t pexa_mdio_read(pexa_hw* hw, uint32_t reg, uint32_t phy, uint32_t device);
void pexa_mdio_write(pexa_hw* hw, uint32_t reg, uint32_t phy, uint32_t device, uint16_t value);
pexa_phy_type pexa_identify_phy(pexa_hw* hw);
uint32_t pexa_identify_xpak_vendor(pexa_hw* hw);  // 0: the maker's own optics; 1: another vendor's
