// The way of frames through the MAC: the receive switch, the security block in front of it, the
// packet buffers and the ordering of DMA.
#pragma once
#include <cstdint>

#include "module3/hardware/lorvex_hw.h"

// The virtual switch must be off while receive is; enabling restores it.
void lorvex_disable_rx_generic(lorvex_hw* hw);
void lorvex_enable_rx_generic(lorvex_hw* hw);
// Looks at bit 0 of `receive_control` only.
lorvex_status lorvex_enable_rx_dma_generic(lorvex_hw* hw, uint32_t receive_control);

// Waits up to 40 ms for the path to empty, and succeeds in any case.
lorvex_status lorvex_disable_sec_rx_path_generic(lorvex_hw* hw);
lorvex_status lorvex_enable_sec_rx_path_generic(lorvex_hw* hw);

void lorvex_enable_relaxed_ordering_gen2(lorvex_hw* hw);

constexpr uint32_t LORVEX_PACKET_BUFFERS = 8;
constexpr uint32_t LORVEX_TX_BUFFER_SIZE(uint32_t traffic_class) {
    return 0xCC00 + 4 * traffic_class;
}

constexpr uint32_t LORVEX_BUFFERS_EQUAL = 0;
constexpr uint32_t LORVEX_BUFFERS_WEIGHTED = 1;  // the first half of them get 5/8 of the space

// `count` is taken as 1 to 8. Any other strategy leaves the receive sizes in use as they are.
void lorvex_setup_rx_packet_buffers_generic(lorvex_hw* hw, uint32_t count, uint32_t headroom_kb,
                                            uint32_t strategy);
// `map` gets the traffic class of each of the 8 user priorities.
void lorvex_get_user_priority_tc_map_generic(lorvex_hw* hw, uint8_t* map);

// Before a reset; does nothing unless the master disable has asked for a second one.
void lorvex_flush_pending_transactions(lorvex_hw* hw);
