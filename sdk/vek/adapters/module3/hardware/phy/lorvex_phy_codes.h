// The codes for speeds, media, physical layers, PHYs and modules that all generations share.
#pragma once
#include <cstdint>

// Link speeds, as a set.
constexpr uint32_t LORVEX_SPEED_UNKNOWN = 0;
constexpr uint32_t LORVEX_SPEED_10M = 0x2;
constexpr uint32_t LORVEX_SPEED_100M = 0x8;
constexpr uint32_t LORVEX_SPEED_1G = 0x20;
constexpr uint32_t LORVEX_SPEED_10G = 0x80;
constexpr uint32_t LORVEX_SPEED_2_5G = 0x400;
constexpr uint32_t LORVEX_SPEED_5G = 0x800;

// get_media_type and phy.media_type.
constexpr uint32_t LORVEX_MEDIA_UNKNOWN = 0;
constexpr uint32_t LORVEX_MEDIA_FIBER = 1;        // also direct-attach cables in an SFP+ cage
constexpr uint32_t LORVEX_MEDIA_FIBER_FIXED = 2;  // dual-rate optics without a cage
constexpr uint32_t LORVEX_MEDIA_FIBER_QSFP = 3;
constexpr uint32_t LORVEX_MEDIA_FIBER_OTHER = 4;
constexpr uint32_t LORVEX_MEDIA_COPPER = 5;
constexpr uint32_t LORVEX_MEDIA_BACKPLANE = 6;
constexpr uint32_t LORVEX_MEDIA_CX4 = 7;

// get_supported_physical_layer, as a set.
constexpr uint32_t LORVEX_LAYER_NONE = 0;
constexpr uint32_t LORVEX_LAYER_10GBASE_T = 0x1;
constexpr uint32_t LORVEX_LAYER_1000BASE_T = 0x2;
constexpr uint32_t LORVEX_LAYER_100BASE_TX = 0x4;
constexpr uint32_t LORVEX_LAYER_PASSIVE_CABLE = 0x8;
constexpr uint32_t LORVEX_LAYER_10GBASE_LR = 0x10;
constexpr uint32_t LORVEX_LAYER_10GBASE_SR = 0x40;
constexpr uint32_t LORVEX_LAYER_10GBASE_KX4 = 0x80;
constexpr uint32_t LORVEX_LAYER_10GBASE_CX4 = 0x100;
constexpr uint32_t LORVEX_LAYER_1000BASE_KX = 0x200;
constexpr uint32_t LORVEX_LAYER_1000BASE_BX = 0x400;
constexpr uint32_t LORVEX_LAYER_10GBASE_KR = 0x800;
constexpr uint32_t LORVEX_LAYER_10G_PARALLEL = 0x1000;  // without a PMA
constexpr uint32_t LORVEX_LAYER_ACTIVE_CABLE = 0x2000;
constexpr uint32_t LORVEX_LAYER_1000BASE_SX = 0x4000;

// phy.type. Digits in a name are the OUI of a module's vendor or a PHY's identifier.
constexpr uint32_t LORVEX_PHY_UNKNOWN = 0;  // not identified
constexpr uint32_t LORVEX_PHY_NONE = 1;     // neither a PHY nor a module
constexpr uint32_t LORVEX_PHY_TNX = 2;
constexpr uint32_t LORVEX_PHY_10GBASE_T = 3;
constexpr uint32_t LORVEX_PHY_INTERNAL_KR = 4;
constexpr uint32_t LORVEX_PHY_INTERNAL_KX4 = 5;
constexpr uint32_t LORVEX_PHY_EXTERNAL_T = 6;
constexpr uint32_t LORVEX_PHY_OTHER_COPPER = 7;
constexpr uint32_t LORVEX_PHY_0043A400 = 8;
constexpr uint32_t LORVEX_PHY_NL = 10;
constexpr uint32_t LORVEX_PHY_SFP_PASSIVE_004076 = 11;
constexpr uint32_t LORVEX_PHY_SFP_PASSIVE_OTHER = 12;
constexpr uint32_t LORVEX_PHY_SFP_ACTIVE_OTHER = 13;
constexpr uint32_t LORVEX_PHY_SFP_00176A = 14;
constexpr uint32_t LORVEX_PHY_SFP_009065 = 15;
constexpr uint32_t LORVEX_PHY_SFP_ACTIVE_009065 = 16;
constexpr uint32_t LORVEX_PHY_SFP_OTHER = 17;
constexpr uint32_t LORVEX_PHY_SFP_OWN = 18;
constexpr uint32_t LORVEX_PHY_QSFP_PASSIVE = 19;
constexpr uint32_t LORVEX_PHY_QSFP_ACTIVE = 20;
constexpr uint32_t LORVEX_PHY_QSFP_OWN = 21;
constexpr uint32_t LORVEX_PHY_QSFP_OTHER = 22;
constexpr uint32_t LORVEX_PHY_MODULE_UNSUPPORTED = 23;
constexpr uint32_t LORVEX_PHY_MODULE_UNIDENTIFIED = 24;
constexpr uint32_t LORVEX_PHY_SGMII = 25;
constexpr uint32_t LORVEX_PHY_M88 = 26;
constexpr uint32_t LORVEX_PHY_OTHER = 27;

// phy.module_type. The first three are the first generation's, on either port.
constexpr uint32_t LORVEX_MODULE_V128_PASSIVE = 0;
constexpr uint32_t LORVEX_MODULE_V128_SR = 1;
constexpr uint32_t LORVEX_MODULE_V128_LR = 2;
constexpr uint32_t LORVEX_MODULE_PASSIVE_PORT0 = 3;
constexpr uint32_t LORVEX_MODULE_PASSIVE_PORT1 = 4;
constexpr uint32_t LORVEX_MODULE_SR_LR_PORT0 = 5;
constexpr uint32_t LORVEX_MODULE_SR_LR_PORT1 = 6;
constexpr uint32_t LORVEX_MODULE_ACTIVE_PORT0 = 7;
constexpr uint32_t LORVEX_MODULE_ACTIVE_PORT1 = 8;
constexpr uint32_t LORVEX_MODULE_1G_T_PORT0 = 9;
constexpr uint32_t LORVEX_MODULE_1G_T_PORT1 = 10;
constexpr uint32_t LORVEX_MODULE_1G_SX_PORT0 = 11;
constexpr uint32_t LORVEX_MODULE_1G_SX_PORT1 = 12;
constexpr uint32_t LORVEX_MODULE_1G_LX_PORT0 = 13;
constexpr uint32_t LORVEX_MODULE_1G_LX_PORT1 = 14;
constexpr uint32_t LORVEX_MODULE_ER_PORT0 = 15;
constexpr uint32_t LORVEX_MODULE_ER_PORT1 = 16;
constexpr uint32_t LORVEX_MODULE_ABSENT = 0xFFFE;  // or unreadable
constexpr uint32_t LORVEX_MODULE_UNKNOWN = 0xFFFF;
