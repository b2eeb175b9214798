// The numbers in VEK_LINK_SETTINGS and VEK_LINK_STATE.
#pragma once
#include <cstdint>

// One bit each, so that they combine into masks.
constexpr uint32_t VEK_SPEED_10M_HALF = 0x1;
constexpr uint32_t VEK_SPEED_10M = 0x2;
constexpr uint32_t VEK_SPEED_100M_HALF = 0x4;
constexpr uint32_t VEK_SPEED_100M = 0x8;
constexpr uint32_t VEK_SPEED_1G_HALF = 0x10;
constexpr uint32_t VEK_SPEED_1G = 0x20;
constexpr uint32_t VEK_SPEED_10G = 0x80;
constexpr uint32_t VEK_SPEED_20G = 0x100;
constexpr uint32_t VEK_SPEED_40G = 0x200;
constexpr uint32_t VEK_SPEED_2500M = 0x400;
constexpr uint32_t VEK_SPEED_2500M_OTHER = 0x800;
constexpr uint32_t VEK_SPEED_25G = 0x1000;

// The directions in which pause frames count.
constexpr uint32_t VEK_FLOW_CONTROL_NONE = 0;
constexpr uint32_t VEK_FLOW_CONTROL_RECEIVE = 1;
constexpr uint32_t VEK_FLOW_CONTROL_TRANSMIT = 2;
constexpr uint32_t VEK_FLOW_CONTROL_BOTH = 3;

// Where transmitted frames turn round.
constexpr uint32_t VEK_LOOPBACK_NONE = 0;
constexpr uint32_t VEK_LOOPBACK_MAC = 1;
constexpr uint32_t VEK_LOOPBACK_PHY = 2;
constexpr uint32_t VEK_LOOPBACK_EXTERNAL = 4;
constexpr uint32_t VEK_LOOPBACK_SWITCH = 6;
constexpr uint32_t VEK_LOOPBACK_PCS = 7;

// Beside the media types of "vek/operations.h".
constexpr uint32_t VEK_MEDIA_DIRECT_ATTACH = 6;
constexpr uint32_t VEK_MEDIA_BACKPLANE = 7;
