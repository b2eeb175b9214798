// The registers of a port's MAC and link. The firmware guards most of them: see
// brenq_port_access.h.
#pragma once
#include <cstdint>

#include "vek/registers.h"

// ---- One for each port: see _VekBrenqPortRegister

constexpr uint32_t BRENQ_MAC_10G_CONTROL = 0x1E2000;
constexpr BIT_FIELD BRENQ_MAC_10G_CONTROL_LOOPBACK = Bits(15, 15);
constexpr BIT_FIELD BRENQ_MAC_10G_CONTROL_OFFLOADS = Bits(10, 10);  // of a 40 Gb/s adapter

constexpr uint32_t BRENQ_MAC_40G_CONTROL = 0x1E3050;
constexpr BIT_FIELD BRENQ_MAC_40G_CONTROL_LOOPBACK = Bits(0, 0);

constexpr uint32_t BRENQ_MAC_SETUP = 0x8C260;
constexpr BIT_FIELD BRENQ_MAC_SETUP_LOOPED = Bits(30, 30);
constexpr BIT_FIELD BRENQ_MAC_SETUP_NORMAL = Bits(29, 29);
constexpr BIT_FIELD BRENQ_MAC_SETUP_OFF_IN_LOOPBACK = Bits(23, 23);
constexpr BIT_FIELD BRENQ_MAC_SETUP_RATE = Bits(10, 8);
constexpr uint32_t BRENQ_MAC_RATE_10G = 4;
constexpr uint32_t BRENQ_MAC_RATE_40G = 5;
constexpr uint32_t BRENQ_MAC_SETUP_FOR_PHY_LOOPBACK = 0x8000'0404;

constexpr uint32_t BRENQ_LINK_STATUS = 0x1E2420;
constexpr BIT_FIELD BRENQ_LINK_STATUS_UP = Bits(30, 30);
constexpr BIT_FIELD BRENQ_LINK_STATUS_SPEED = Bits(29, 27);
constexpr BIT_FIELD BRENQ_LINK_STATUS_FAST = Bits(28, 28);  // 10 or 40 Gb/s

// ---- The others

constexpr uint32_t BRENQ_TRANSMIT_PAUSE = 0x1E4640;
constexpr BIT_FIELD BRENQ_TRANSMIT_PAUSE_MODE = Bits(4, 3);
constexpr uint32_t BRENQ_TRANSMIT_PAUSE_ON = 1;

constexpr uint32_t BRENQ_RECEIVE_PAUSE = 0x1E2400;
constexpr BIT_FIELD BRENQ_RECEIVE_PAUSE_MODE = Bits(3, 2);
constexpr uint32_t BRENQ_RECEIVE_PAUSE_ON = 2;

constexpr uint32_t BRENQ_MAC_OFFLOADS = 0x1E3560;
constexpr BIT_FIELD BRENQ_MAC_OFFLOADS_ON = Bits(3, 3);  // of a slower adapter
