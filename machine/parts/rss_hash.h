// The Toeplitz hash of receive-side scaling. Which packets are hashed, and the table that turns a
// hash into a queue, are the model's.
#pragma once
#include <cstdint>
#include <span>

#include "machine/parts/frame.h"

// Over source and destination address, and with `ports` over the two ports behind them if the frame
// has a transport header; 0 without IP. The first byte of the key meets the first byte of the
// input. IPv6 with ports uses 40 bytes of it; those that it lacks count as 0.
uint32_t MachineRssHash(std::span<const uint8_t> key, std::span<const uint8_t> frame,
                        const MACHINE_HEADERS& headers, bool ports);
