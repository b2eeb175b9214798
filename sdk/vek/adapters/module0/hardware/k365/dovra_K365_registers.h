// Registers of the K365 and later controllers that several topics use. Single bits are masks.
#pragma once
#include <cstdint>

#include "vek/registers.h"

constexpr uint32_t DOVRA_K365_EECD_NVM_PRESENT = 0x0100;

// In DOVRA_CTRL_EXT.
constexpr uint32_t DOVRA_CTRL_EXT_I2C_ENABLE = 0x0200'0000;
constexpr BIT_FIELD DOVRA_CTRL_EXT_LINK_MODE = Bits(23, 22);
constexpr uint32_t DOVRA_CTRL_EXT_MODULE_OFF = 0x80;  // pin 3: an SFP module or SGMII PHY sleeps

constexpr uint32_t DOVRA_LINK_MODE_INTERNAL_PHY = 0;
constexpr uint32_t DOVRA_LINK_MODE_KX = 1;
constexpr uint32_t DOVRA_LINK_MODE_SGMII = 2;
constexpr uint32_t DOVRA_LINK_MODE_SERDES = 3;

constexpr uint32_t DOVRA_K365_SERDES_CONTROL = 0x0024;

// Where an SGMII PHY is: in the MDI control register up to the K366, later in one of its own.
constexpr uint32_t DOVRA_K365_MDIC = 0x0020;
constexpr uint32_t DOVRA_MDICNFG = 0x0E04;
constexpr uint32_t DOVRA_MDICNFG_EXTERNAL = 0x8000'0000;
constexpr uint32_t DOVRA_MDICNFG_COMMON = 0x4000'0000;
constexpr BIT_FIELD DOVRA_MDICNFG_PHY_ADDRESS = Bits(25, 21);

constexpr uint32_t DOVRA_PHY_POWER = 0x0E14;  // from the K330 on
constexpr uint32_t DOVRA_PHY_POWER_GO_LINK_DISCONNECT = 0x20;
constexpr uint32_t DOVRA_PHY_POWER_D3_LPLU = 0x04;
constexpr uint32_t DOVRA_PHY_POWER_D0_LPLU = 0x02;
constexpr uint32_t DOVRA_PHY_POWER_SMART_SPEED = 0x01;
