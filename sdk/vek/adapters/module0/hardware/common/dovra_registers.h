// The registers that most 1 GbE controllers have, at the offsets of the K303 and later ones.
// Single bits are masks. A register that only one topic uses is named in that topic's file.
#pragma once
#include <cstdint>

#include "vek/registers.h"

constexpr uint32_t DOVRA_CTRL = 0x0000;
constexpr uint32_t DOVRA_CTRL_PHY_RESET = 0x8000'0000;
constexpr uint32_t DOVRA_CTRL_TX_FLOW_CONTROL = 0x1000'0000;
constexpr uint32_t DOVRA_CTRL_RX_FLOW_CONTROL = 0x0800'0000;
constexpr uint32_t DOVRA_CTRL_RESET = 0x0400'0000;
constexpr uint32_t DOVRA_CTRL_PIN0_OUTPUT = 0x0040'0000;
constexpr uint32_t DOVRA_CTRL_PIN1 = 0x0008'0000;  // fiber: the optical signal
constexpr uint32_t DOVRA_CTRL_PIN0 = 0x0004'0000;  // fiber: the LED
constexpr uint32_t DOVRA_CTRL_FORCE_DUPLEX = 0x0000'1000;
constexpr uint32_t DOVRA_CTRL_FORCE_SPEED = 0x0000'0800;
constexpr BIT_FIELD DOVRA_CTRL_SPEED = Bits(9, 8);  // 0 10, 1 100, 2 1000 Mb/s
constexpr uint32_t DOVRA_CTRL_SET_LINK_UP = 0x0000'0040;
constexpr uint32_t DOVRA_CTRL_AUTO_SPEED = 0x0000'0020;
constexpr uint32_t DOVRA_CTRL_LINK_RESET = 0x0000'0008;
constexpr uint32_t DOVRA_CTRL_MASTER_DISABLE = 0x0000'0004;
constexpr uint32_t DOVRA_CTRL_FULL_DUPLEX = 0x0000'0001;

constexpr uint32_t DOVRA_STATUS = 0x0008;
constexpr uint32_t DOVRA_STATUS_MASTER_ENABLED = 0x0008'0000;
constexpr BIT_FIELD DOVRA_STATUS_PCIX_SPEED = Bits(15, 14);
constexpr uint32_t DOVRA_STATUS_PCIX = 0x0000'2000;
constexpr uint32_t DOVRA_STATUS_BUS_64_BITS = 0x0000'1000;
constexpr uint32_t DOVRA_STATUS_PCI_66_MHZ = 0x0000'0800;
constexpr uint32_t DOVRA_STATUS_SPEED_1000 = 0x0000'0080;
constexpr uint32_t DOVRA_STATUS_SPEED_100 = 0x0000'0040;
constexpr BIT_FIELD DOVRA_STATUS_FUNCTION = Bits(3, 2);
constexpr uint32_t DOVRA_STATUS_LINK_UP = 0x0000'0002;
constexpr uint32_t DOVRA_STATUS_FULL_DUPLEX = 0x0000'0001;

constexpr uint32_t DOVRA_EECD = 0x0010;  // EEPROM and flash control
constexpr uint32_t DOVRA_EECD_LOAD_DONE = 0x0200;
constexpr uint32_t DOVRA_EECD_GRANT = 0x0080;
constexpr uint32_t DOVRA_EECD_REQUEST = 0x0040;
constexpr uint32_t DOVRA_EECD_DATA_OUT = 0x0008;  // "in" and "out" as the EEPROM sees them
constexpr uint32_t DOVRA_EECD_DATA_IN = 0x0004;
constexpr uint32_t DOVRA_EECD_SELECT = 0x0002;
constexpr uint32_t DOVRA_EECD_CLOCK = 0x0001;

constexpr uint32_t DOVRA_EERD = 0x0014;  // word read
constexpr uint32_t DOVRA_EEWR = 0x102C;  // word write; I2C pins from the K365 on
constexpr BIT_FIELD DOVRA_EERW_DATA = Bits(31, 16);
constexpr uint32_t DOVRA_EERW_ADDRESS_SHIFT = 2;
constexpr uint32_t DOVRA_EERW_DONE = 0x2;
constexpr uint32_t DOVRA_EERW_START = 0x1;

constexpr uint32_t DOVRA_CTRL_EXT = 0x0018;
constexpr uint32_t DOVRA_CTRL_EXT_RELOAD_NVM = 0x2000;

constexpr uint32_t DOVRA_FC_ADDRESS_LOW = 0x0028;
constexpr uint32_t DOVRA_FC_ADDRESS_HIGH = 0x002C;
constexpr uint32_t DOVRA_FC_TYPE = 0x0030;
constexpr uint32_t DOVRA_VLAN_ETHER_TYPE = 0x0038;
constexpr uint32_t DOVRA_INTERRUPT_CAUSE = 0x00C0;  // cleared by reading
constexpr uint32_t DOVRA_INTERRUPT_MASK_CLEAR = 0x00D8;
constexpr uint32_t DOVRA_ALL_INTERRUPTS = 0xFFFF'FFFF;

constexpr uint32_t DOVRA_RCTL = 0x0100;
constexpr uint32_t DOVRA_RCTL_RESET = 0x1;

constexpr uint32_t DOVRA_FC_TIMER = 0x0170;

constexpr uint32_t DOVRA_TXCW = 0x0178;  // the configuration word that a fiber port sends
constexpr uint32_t DOVRA_TXCW_AUTONEG = 0x8000'0000;
constexpr uint32_t DOVRA_TXCW_ASYMMETRIC_PAUSE = 0x0000'0100;
constexpr uint32_t DOVRA_TXCW_PAUSE = 0x0000'0080;
constexpr uint32_t DOVRA_TXCW_FULL_DUPLEX = 0x0000'0020;

constexpr uint32_t DOVRA_RXCW = 0x0180;
constexpr uint32_t DOVRA_RXCW_IN_SYNC = 0x4000'0000;
constexpr uint32_t DOVRA_RXCW_CONFIGURATION = 0x2000'0000;  // /C/ ordered sets arrive
constexpr uint32_t DOVRA_RXCW_INVALID_SYMBOL = 0x0800'0000;

constexpr uint32_t DOVRA_TCTL = 0x0400;
constexpr BIT_FIELD DOVRA_TCTL_COLLISION_DISTANCE = Bits(21, 12);
constexpr uint32_t DOVRA_TCTL_PAD_SHORT_PACKETS = 0x8;

constexpr uint32_t DOVRA_IFS_THROTTLE = 0x0458;
constexpr uint32_t DOVRA_LEDCTL = 0x0E00;  // a byte for each LED

constexpr uint32_t DOVRA_EXTCNF_CTRL = 0x0F00;
constexpr uint32_t DOVRA_EXTCNF_CTRL_SOFTWARE_FLAG = 0x20;

constexpr uint32_t DOVRA_FC_THRESHOLD_LOW = 0x2160;
constexpr uint32_t DOVRA_FC_THRESHOLD_LOW_SEND_XON = 0x8000'0000;
constexpr uint32_t DOVRA_FC_THRESHOLD_HIGH = 0x2168;

constexpr uint32_t DOVRA_PCS_LINK_CONTROL = 0x4208;
constexpr uint32_t DOVRA_PCS_LINK_CONTROL_FORCE_FC = 0x80;
constexpr uint32_t DOVRA_PCS_LINK_STATUS = 0x420C;
constexpr uint32_t DOVRA_PCS_LINK_STATUS_NEGOTIATED = 0x1'0000;
constexpr uint32_t DOVRA_PCS_ADVERTISEMENT = 0x4218;  // both with the bits of DOVRA_TXCW
constexpr uint32_t DOVRA_PCS_PARTNER_ABILITY = 0x421C;

constexpr uint32_t DOVRA_MULTICAST_TABLE = 0x5200;
constexpr uint32_t DOVRA_RECEIVE_ADDRESSES = 0x5400;  // a low and a high word each
constexpr uint32_t DOVRA_RECEIVE_ADDRESSES_FROM_16 = 0x54E0;
constexpr uint32_t DOVRA_RECEIVE_ADDRESS_VALID = 0x8000'0000;  // in the high word
constexpr uint32_t DOVRA_VLAN_TABLE = 0x5600;
constexpr uint32_t DOVRA_VLAN_TABLE_WORDS = 128;

constexpr uint32_t DOVRA_MANC = 0x5820;  // manageability control
constexpr uint32_t DOVRA_MANC_FLEX_BUSY = 0x4000'0000;
constexpr uint32_t DOVRA_MANC_BLOCK_PHY_RESET = 0x0004'0000;
constexpr uint32_t DOVRA_MANC_RECEIVE_ENABLED = 0x0002'0000;
constexpr uint32_t DOVRA_MANC_ASF_ENABLED = 0x0000'0002;
constexpr uint32_t DOVRA_MANC_SMBUS_ENABLED = 0x0000'0001;

constexpr uint32_t DOVRA_PCIE_CONTROL = 0x5B00;
constexpr BIT_FIELD DOVRA_PCIE_CONTROL_NO_SNOOP = Bits(5, 0);

constexpr uint32_t DOVRA_SWSM = 0x5B50;  // software semaphore
constexpr uint32_t DOVRA_SWSM_SOFTWARE = 0x2;
constexpr uint32_t DOVRA_SWSM_SMBI = 0x1;  // the read that finds it clear sets it

constexpr uint32_t DOVRA_FWSM = 0x5B54;  // firmware semaphore
constexpr uint32_t DOVRA_FWSM_VALID = 0x8000;
constexpr BIT_FIELD DOVRA_FWSM_MODE = Bits(3, 1);
