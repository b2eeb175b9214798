// Registers of the chipset LAN and its pym PHYs that several of its topics use.
#pragma once
#include <cstdint>

#include "module0/hardware/dovra_hw.h"
#include "module0/hardware/phy/dovra_phy.h"
#include "module0/hardware/phy/dovra_phy_registers.h"

// ---- MAC

constexpr uint32_t QXV_STRAPS = 0x000C;
constexpr BIT_FIELD QXV_STRAPS_SMBUS_ADDRESS = Bits(23, 17);
constexpr BIT_FIELD QXV_STRAPS_SMBUS_FREQUENCY = Bits(13, 12);
constexpr BIT_FIELD QXV_STRAPS_NVM_SECTORS = Bits(5, 1);  // less one; RQK

// DOVRA_EECD on the QXV8 and QXV9.
constexpr BIT_FIELD QXV_EECD_BANK = Bits(22, 22);  // only while present and loaded
constexpr uint32_t QXV_EECD_PRESENT = 0x0100;
// The same offset from the DMK on, where it tunes the K1 state of the interconnect.
constexpr uint32_t ZWB_K1_CONTROL = 0x0010;
constexpr BIT_FIELD ZWB_K1_CONTROL_ANALOG = Bits(31, 31);
constexpr BIT_FIELD ZWB_K1_CONTROL_AT_10 = Bits(9, 9);
constexpr BIT_FIELD ZWB_K1_CONTROL_AT_1000 = Bits(8, 8);

constexpr uint32_t QXV_PHY_CONTROL = 0x0F10;
constexpr uint32_t QXV_PHY_CONTROL_GIGABIT_OFF = 0x40;
constexpr uint32_t QXV_PHY_CONTROL_GIGABIT_OFF_ASLEEP = 0x08;  // in every power state but D0
constexpr uint32_t QXV_PHY_CONTROL_LPLU_ASLEEP = 0x04;
constexpr uint32_t QXV_PHY_CONTROL_LPLU_D0 = 0x02;

constexpr uint32_t QXV_PACKET_BUFFER = 0x1000;
constexpr BIT_FIELD QXV_PACKET_BUFFER_RECEIVE_KB = Bits(15, 0);

// ---- PHY

constexpr uint32_t PYM_EMI_ADDRESS = 16;
constexpr uint32_t PYM_EMI_DATA = 17;

constexpr uint32_t PYM_OEM_BITS = dovra_phy_offset(768, 25);
constexpr BIT_FIELD PYM_OEM_BITS_RESTART = Bits(10, 10);
constexpr BIT_FIELD PYM_OEM_BITS_GIGABIT_OFF = Bits(6, 6);
constexpr BIT_FIELD PYM_OEM_BITS_LPLU = Bits(2, 2);

constexpr uint32_t PYM_LED_CONFIG = dovra_phy_offset(768, 30);

constexpr uint32_t PYM_INTERCONNECT_MODE = dovra_phy_offset(769, 16);
constexpr BIT_FIELD PYM_INTERCONNECT_MODE_STANDARD_FRAMES = Bits(13, 13);
constexpr BIT_FIELD PYM_INTERCONNECT_MODE_SLOW_MDIO = Bits(10, 10);

constexpr uint32_t PYM_PORT_CONFIG = dovra_phy_offset(769, 17);
constexpr BIT_FIELD PYM_PORT_CONFIG_HIGH_BYTE = Bits(15, 8);
constexpr BIT_FIELD PYM_PORT_CONFIG_HOST_WAKE_UP = Bits(4, 4);

constexpr uint32_t PYM_SMBUS_CONTROL = dovra_phy_offset(769, 23);
constexpr BIT_FIELD PYM_SMBUS_CONTROL_JUMBO = Bits(11, 5);
constexpr BIT_FIELD PYM_SMBUS_CONTROL_FORCED = Bits(0, 0);

constexpr uint32_t PYM_FIFO_CONTROL = dovra_phy_offset(770, 16);
constexpr BIT_FIELD PYM_FIFO_CONTROL_PREAMBLE = Bits(14, 12);

constexpr uint32_t PYM_POWER_CONTROL = dovra_phy_offset(770, 17);
constexpr BIT_FIELD PYM_POWER_CONTROL_K1 = Bits(14, 14);
constexpr BIT_FIELD PYM_POWER_CONTROL_JUMBO = Bits(10, 10);
constexpr BIT_FIELD PYM_POWER_CONTROL_AT_1000 = Bits(9, 9);

constexpr uint32_t PYM_INTERCONNECT_DIAGNOSTICS = dovra_phy_offset(770, 19);  // the ovq3's too
constexpr BIT_FIELD PYM_INTERCONNECT_DIAGNOSTICS_LOCK_LOST = Bits(1, 1);

constexpr uint32_t PYM_LPI_CONTROL = dovra_phy_offset(772, 20);
constexpr BIT_FIELD PYM_LPI_CONTROL_1000 = Bits(14, 14);
constexpr BIT_FIELD PYM_LPI_CONTROL_100 = Bits(13, 13);
constexpr BIT_FIELD PYM_LPI_CONTROL_FORCED = Bits(12, 12);

constexpr uint32_t PYM_TRANSMIT_FIFO = dovra_phy_offset(776, 20);
constexpr BIT_FIELD PYM_TRANSMIT_FIFO_GAP = Bits(11, 2);

// Behind the EMI address, on a K467; the partner's abilities have the same bits.
constexpr uint16_t K467_EMI_EEE_ADVERTISEMENT = 0x8001;
constexpr uint16_t PYM_EEE_1000 = 0x4;
constexpr uint16_t PYM_EEE_100 = 0x2;

inline bool dovra_has_pym_phy(const dovra_hw* hw) {
    return hw->phy.type >= dovra_phy_K368 && hw->phy.type <= dovra_phy_K467;
}

inline bool dovra_is_K468_connection(const dovra_hw* hw) {
    return hw->device_id == VEK_DEVICE_ZWBD_T5 || hw->device_id == VEK_DEVICE_ZWBD_T6 ||
           hw->device_id == VEK_DEVICE_ZWBD_T7 || hw->device_id == VEK_DEVICE_ZWBD_T8;
}
