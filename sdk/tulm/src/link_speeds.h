// The speed bits of VEK_LINK_SETTINGS that tests choose between.
#pragma once
#include <cstdint>

constexpr uint32_t TULM_SPEED_10_HALF = 0x1;
constexpr uint32_t TULM_SPEED_10_FULL = 0x2;
constexpr uint32_t TULM_SPEED_100_HALF = 0x4;
constexpr uint32_t TULM_SPEED_100_FULL = 0x8;
constexpr uint32_t TULM_SPEED_1G_HALF = 0x10;
constexpr uint32_t TULM_SPEED_1G_FULL = 0x20;
constexpr uint32_t TULM_SPEED_10G = 0x80;
constexpr uint32_t TULM_SPEED_20G = 0x100;
constexpr uint32_t TULM_SPEED_40G = 0x200;
constexpr uint32_t TULM_SPEED_2500 = 0x400;
constexpr uint32_t TULM_SPEED_2500_OTHER = 0x800;
constexpr uint32_t TULM_SPEED_NONE = 0xFFFF;
