// Ethernet frames inside NVGRE and VXLAN, over IPv4.
#pragma once
#include <functional>
#include <optional>

#include "machine/parts/frame.h"

// Offsets count from the outer frame's start.
struct MACHINE_TUNNEL {
    uint32_t InnerAt;  // at least an Ethernet header follows
    MACHINE_HEADERS Inner;
};

// UDP is a tunnel only on a port that the controller was told of.
std::optional<MACHINE_TUNNEL> MachineFindTunnel(std::span<const uint8_t> frame,
                                                const MACHINE_HEADERS& outer,
                                                const std::function<bool(uint16_t)>& is_vxlan_port);
