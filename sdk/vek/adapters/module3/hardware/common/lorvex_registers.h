// The registers and codes that all generations of the 10 GbE hardware code share.
// Those that moved between generations are found through lorvex_mac_regs; only their bits are here.
#pragma once
#include <cstdint>

#include "module3/hardware/phy/lorvex_phy_codes.h"
#include "vek/registers.h"

// ---- Codes

// What software and firmware share; the software's bits of mac_regs->firmware_sync.
constexpr uint32_t LORVEX_RESOURCE_EEPROM = 0x1;
constexpr uint32_t LORVEX_RESOURCE_PHY0 = 0x2;
constexpr uint32_t LORVEX_RESOURCE_PHY1 = 0x4;
constexpr uint32_t LORVEX_RESOURCE_LINK_CONTROL = 0x8;
constexpr uint32_t LORVEX_RESOURCE_HOST_INTERFACE = 0x400;

// ---- Device

constexpr uint32_t LORVEX_CTRL = 0x0;
constexpr uint32_t LORVEX_CTRL_RESET = 1u << 26;
constexpr uint32_t LORVEX_CTRL_LINK_RESET = 1u << 3;
constexpr uint32_t LORVEX_CTRL_MASTER_DISABLE = 1u << 2;

constexpr uint32_t LORVEX_STATUS = 0x8;
constexpr uint32_t LORVEX_STATUS_MASTER_ENABLED = 1u << 19;
constexpr BIT_FIELD LORVEX_STATUS_LAN_ID = Bits(3, 2);

constexpr uint32_t LORVEX_EXTENDED_CTRL = 0x18;
constexpr uint32_t LORVEX_PINS = 0x20;

constexpr uint32_t LORVEX_LED_CONTROL = 0x200;  // a byte for each LED
constexpr uint32_t LORVEX_LED_COUNT = 4;
constexpr uint32_t LORVEX_LED_BLINK = 0x80;
constexpr uint32_t LORVEX_LED_MODE = 0xF;
constexpr uint32_t LORVEX_LED_MODE_LINK_ACTIVITY = 0x4;
constexpr uint32_t LORVEX_LED_MODE_ON = 0xE;
constexpr uint32_t LORVEX_LED_MODE_OFF = 0xF;

// mac_regs->software_semaphore
constexpr uint32_t LORVEX_SEMAPHORE_SWESMBI = 1u << 1;  // against the firmware
constexpr uint32_t LORVEX_SEMAPHORE_SMBI = 1u << 0;     // among drivers; reading 0 takes it

// mac_regs->eec
constexpr BIT_FIELD LORVEX_EEC_SIZE = Bits(14, 11);  // 64 words << this
constexpr uint32_t LORVEX_EEC_PRESENT = 1u << 8;

// ---- Link

constexpr uint32_t LORVEX_AUTONEG_CONTROL = 0x42A0;
constexpr uint32_t LORVEX_AUTONEG_CONTROL_ASYMMETRIC_PAUSE = 1u << 29;
constexpr uint32_t LORVEX_AUTONEG_CONTROL_SYMMETRIC_PAUSE = 1u << 28;
constexpr uint32_t LORVEX_AUTONEG_CONTROL_RESTART = 1u << 12;
constexpr uint32_t LORVEX_AUTONEG_CONTROL_FORCE_LINK = 1u << 0;

constexpr uint32_t LORVEX_LINKS = 0x42A4;
constexpr uint32_t LORVEX_LINKS_AUTONEG_COMPLETE = 1u << 31;
constexpr uint32_t LORVEX_LINKS_UP = 1u << 30;
constexpr BIT_FIELD LORVEX_LINKS_SPEED = Bits(29, 28);
constexpr uint32_t LORVEX_LINKS_SPEED_100M = 1;
constexpr uint32_t LORVEX_LINKS_SPEED_1G = 2;
constexpr uint32_t LORVEX_LINKS_SPEED_10G = 3;
constexpr uint32_t LORVEX_LINKS_NON_STANDARD_SPEED = 1u << 27;

constexpr uint32_t LORVEX_BACKPLANE_PARTNER = 0x42B0;

// ---- Receiving

constexpr uint32_t LORVEX_RX_CONTROL = 0x3000;
constexpr uint32_t LORVEX_RX_CONTROL_ENABLE = 1u << 0;

constexpr uint32_t LORVEX_RX_BUFFER_SIZE(uint32_t traffic_class) {
    return 0x3C00 + 4 * traffic_class;
}

// The direct cache access of a queue.
constexpr uint32_t LORVEX_RX_CACHE_CONTROL(uint32_t queue) {
    if (queue < 16) return 0x2200 + 4 * queue;
    return queue < 64 ? 0x100C + 0x40 * queue : 0xD00C + 0x40 * (queue - 64);
}
constexpr uint32_t LORVEX_RX_CACHE_RELAXED_ORDERING = 1u << 15 | 1u << 13;  // headers, data
// From the V129 on.
constexpr uint32_t LORVEX_TX_CACHE_CONTROL(uint32_t queue) { return 0x600C + 0x40 * queue; }
constexpr uint32_t LORVEX_TX_CACHE_RELAXED_ORDERING = 1u << 11;

constexpr uint32_t LORVEX_ADDRESS_LOW(uint32_t entry) {
    return (entry < 16 ? 0x5400 : 0xA200) + 8 * entry;
}
constexpr uint32_t LORVEX_ADDRESS_HIGH(uint32_t entry) { return LORVEX_ADDRESS_LOW(entry) + 4; }
constexpr uint32_t LORVEX_ADDRESS_VALID = 1u << 31;
constexpr BIT_FIELD LORVEX_ADDRESS_LAST_BYTES = Bits(15, 0);

constexpr uint32_t LORVEX_VLAN_TABLE(uint32_t word) { return 0xA000 + 4 * word; }
