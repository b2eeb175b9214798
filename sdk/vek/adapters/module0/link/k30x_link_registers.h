// What link and loopback use of the MAC beside hardware/common/dovra_registers.h.
#pragma once
#include <cstdint>

#include "module0/hardware/common/dovra_registers.h"

constexpr uint32_t K30X_CTRL_SPEED = 0x300;
constexpr uint32_t K30X_CTRL_1000 = 0x200;
constexpr uint32_t K30X_CTRL_100 = 0x100;
constexpr uint32_t K30X_CTRL_INVERT_SIGNAL = 0x80;  // loss of signal counts as a signal
constexpr uint32_t K30X_CTRL_FORCED_FULL_DUPLEX =
    DOVRA_CTRL_FORCE_DUPLEX | DOVRA_CTRL_FORCE_SPEED | DOVRA_CTRL_FULL_DUPLEX;
constexpr uint32_t K30X_CTRL_FORCED_LINK = K30X_CTRL_FORCED_FULL_DUPLEX | DOVRA_CTRL_SET_LINK_UP;

constexpr uint32_t K30X_CTRL_EXT_LINK_MODE = 0x00C0'0000;  // 0: the internal PHY

constexpr uint32_t K30X_SERDES_CONTROL = 0x0024;
constexpr uint32_t K30X_SERDES_NORMAL = 0x400;
constexpr uint32_t K30X_SERDES_LOOPBACK = 0x410;

constexpr uint32_t K30X_RCTL_LOOPBACK = 0xC0;
constexpr uint32_t K30X_RCTL_LOOPBACK_TRANSCEIVER = 0xC0;
constexpr uint32_t K30X_RCTL_LOOPBACK_MAC = 0x40;

// In DOVRA_PCS_LINK_CONTROL.
constexpr uint32_t K30X_PCS_NEGOTIATION_TIMEOUT = 0x4'0000;
constexpr uint32_t K30X_PCS_NEGOTIATE = 0x1'0000;
constexpr uint32_t K30X_PCS_FORCED_LINK = 0x39;  // up, in full duplex, at this speed:
constexpr uint32_t K30X_PCS_SPEED = 0x6;
constexpr uint32_t K30X_PCS_1000 = 0x4;
constexpr uint32_t K30X_PCS_100 = 0x2;

// Registers of the interconnect between a chipset's MAC and its PHY.
constexpr uint32_t K30X_INTERCONNECT_DIAGNOSTICS = 3;
constexpr uint16_t K30X_INTERCONNECT_FAR_LOOPBACK = 0x2000;
constexpr uint16_t K30X_INTERCONNECT_NEAR_LOOPBACK = 0x1000;
constexpr uint32_t K30X_INTERCONNECT_IN_BAND = 2;
constexpr uint32_t K30X_INTERCONNECT_MODE = 31;
constexpr uint16_t K30X_INTERCONNECT_AT_10 = 0x2190;
constexpr uint16_t K30X_INTERCONNECT_AT_100 = 0x2390;
constexpr uint16_t K30X_INTERCONNECT_AT_1000 = 0x2590;
