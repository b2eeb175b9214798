#include "module3/hardware/common/lorvex_data_path.h"

#include <algorithm>

#include "module3/hardware/common/lorvex_glue.h"
#include "module3/hardware/common/lorvex_mac.h"
#include "module3/hardware/lorvex_api.h"

namespace {

constexpr uint32_t PRIORITY_MAP = 0x3020;
constexpr uint32_t PRIORITY_MAP_WIDTH = 3;
constexpr uint32_t PRIORITIES = 8;

constexpr uint32_t MAC_CONTROL = 0x4240;
constexpr uint32_t MAC_CONTROL_LOOPBACK = 1u << 15;

constexpr uint32_t TX_BUFFER_THRESHOLD(uint32_t traffic_class) {
    return 0x4950 + 4 * traffic_class;
}

constexpr uint32_t SWITCH_CONTROL = 0x8220;
constexpr uint32_t SWITCH_CONTROL_ENABLE = 1u << 0;

constexpr uint32_t SECURITY_RX_CONTROL = 0x8D00;
constexpr uint32_t SECURITY_RX_CONTROL_STOP = 1u << 1;
constexpr uint32_t SECURITY_RX_STATUS = 0x8D04;
constexpr uint32_t SECURITY_RX_STATUS_EMPTY = 1u << 0;

constexpr uint32_t PCIE_EXTENDED_CONTROL = 0x1'1050;
constexpr uint32_t PCIE_EXTENDED_CONTROL_CLEAR_BUFFERS = 1u << 30;

constexpr uint32_t PCIE_DEVICE_STATUS = 0xAA;  // in configuration space
constexpr uint16_t PCIE_DEVICE_STATUS_PENDING = 1u << 5;

constexpr uint32_t KB = 1024;
constexpr uint32_t TX_BUFFER_SPACE = 160 * KB;
constexpr uint32_t kLargestFrameKb = 10;

constexpr uint32_t kSecurityPolls = 40;
constexpr uint32_t kSecurityPollUs = 1000;
constexpr uint32_t kLoopbackMs = 3;
constexpr uint32_t kPendingPollUs = 100;
constexpr uint32_t kClearBuffersUs = 20;

// Gives the buffers from `first` to before `end` this size each.
void SizeReceiveBuffers(lorvex_hw* hw, uint32_t first, uint32_t end, uint32_t size_kb) {
    for (uint32_t i = first; i < end; ++i)
        lorvex_write_reg(hw, LORVEX_RX_BUFFER_SIZE(i), size_kb * KB);
}

}  // namespace

void lorvex_disable_rx_generic(lorvex_hw* hw) {
    VekTraceEntry();
    const uint32_t control = lorvex_read_reg(hw, LORVEX_RX_CONTROL);
    if (!(control & LORVEX_RX_CONTROL_ENABLE)) return;
    if (hw->mac.type != lorvex_mac_V128) {
        const uint32_t switching = lorvex_read_reg(hw, SWITCH_CONTROL);
        hw->mac.rx_8220_bit_saved = switching & SWITCH_CONTROL_ENABLE;
        if (hw->mac.rx_8220_bit_saved)
            lorvex_write_reg(hw, SWITCH_CONTROL, switching & ~SWITCH_CONTROL_ENABLE);
    }
    lorvex_write_reg(hw, LORVEX_RX_CONTROL, control & ~LORVEX_RX_CONTROL_ENABLE);
}

void lorvex_enable_rx_generic(lorvex_hw* hw) {
    VekTraceEntry();
    lorvex_set_reg_bits(hw, LORVEX_RX_CONTROL, LORVEX_RX_CONTROL_ENABLE);
    if (hw->mac.type == lorvex_mac_V128 || !hw->mac.rx_8220_bit_saved) return;
    lorvex_set_reg_bits(hw, SWITCH_CONTROL, SWITCH_CONTROL_ENABLE);
    hw->mac.rx_8220_bit_saved = false;
}

lorvex_status lorvex_enable_rx_dma_generic(lorvex_hw* hw, uint32_t receive_control) {
    VekTraceEntry();
    if (receive_control & LORVEX_RX_CONTROL_ENABLE) {
        lorvex_enable_rx(hw);
    } else {
        lorvex_disable_rx(hw);
    }
    return LORVEX_SUCCESS;
}

lorvex_status lorvex_disable_sec_rx_path_generic(lorvex_hw* hw) {
    VekTraceEntry();
    lorvex_set_reg_bits(hw, SECURITY_RX_CONTROL, SECURITY_RX_CONTROL_STOP);
    if (!VekPoll(POLL_ORDER::READ_THEN_PAUSE, kSecurityPolls, kSecurityPollUs, [&] {
            return lorvex_read_reg(hw, SECURITY_RX_STATUS) & SECURITY_RX_STATUS_EMPTY;
        })) {
        lorvex_trace(
            "Rx unit being enabled before security path fully disabled.  Continuing with init.");
    }
    return LORVEX_SUCCESS;
}

lorvex_status lorvex_enable_sec_rx_path_generic(lorvex_hw* hw) {
    VekTraceEntry();
    lorvex_clear_reg_bits(hw, SECURITY_RX_CONTROL, SECURITY_RX_CONTROL_STOP);
    lorvex_flush(hw);
    return LORVEX_SUCCESS;
}

void lorvex_enable_relaxed_ordering_gen2(lorvex_hw* hw) {
    VekTraceEntry();
    for (uint32_t queue = 0; queue < hw->mac.max_tx_queues; ++queue) {
        lorvex_set_reg_bits(hw, LORVEX_TX_CACHE_CONTROL(queue), LORVEX_TX_CACHE_RELAXED_ORDERING);
    }
    for (uint32_t queue = 0; queue < hw->mac.max_rx_queues; ++queue) {
        lorvex_set_reg_bits(hw, LORVEX_RX_CACHE_CONTROL(queue), LORVEX_RX_CACHE_RELAXED_ORDERING);
    }
}

void lorvex_setup_rx_packet_buffers_generic(lorvex_hw* hw, uint32_t count, uint32_t headroom_kb,
                                            uint32_t strategy) {
    VekTraceEntry();
    count = std::clamp(count, 1u, LORVEX_PACKET_BUFFERS);
    const uint32_t space_kb = hw->mac.rx_buffer_kb - std::min(headroom_kb, hw->mac.rx_buffer_kb);
    if (strategy == LORVEX_BUFFERS_EQUAL) {
        SizeReceiveBuffers(hw, 0, count, space_kb / count);
    } else if (strategy == LORVEX_BUFFERS_WEIGHTED) {
        const uint32_t large = count / 2;
        const uint32_t share_kb = space_kb * 5 / (count * 4);
        SizeReceiveBuffers(hw, 0, large, share_kb);
        SizeReceiveBuffers(hw, large, count, (space_kb - share_kb * large) / (count - large));
    }

    const uint32_t transmit_size = TX_BUFFER_SPACE / count;
    for (uint32_t i = 0; i < count; ++i) {
        lorvex_write_reg(hw, LORVEX_TX_BUFFER_SIZE(i), transmit_size);
        lorvex_write_reg(hw, TX_BUFFER_THRESHOLD(i), transmit_size / KB - kLargestFrameKb);
    }
    for (uint32_t i = count; i < LORVEX_PACKET_BUFFERS; ++i) {
        lorvex_write_reg(hw, LORVEX_RX_BUFFER_SIZE(i), 0);
        lorvex_write_reg(hw, LORVEX_TX_BUFFER_SIZE(i), 0);
        lorvex_write_reg(hw, TX_BUFFER_THRESHOLD(i), 0);
    }
}

void lorvex_get_user_priority_tc_map_generic(lorvex_hw* hw, uint8_t* map) {
    VekTraceEntry();
    const uint32_t classes = lorvex_read_reg(hw, PRIORITY_MAP);
    for (uint32_t priority = 0; priority < PRIORITIES; ++priority) {
        map[priority] =
            GetBits(classes >> PRIORITY_MAP_WIDTH * priority, Bits(PRIORITY_MAP_WIDTH - 1, 0));
    }
}

void lorvex_flush_pending_transactions(lorvex_hw* hw) {
    VekTraceEntry();
    if (!(hw->mac.reset_flags & LORVEX_RESET_AGAIN)) return;

    // In loopback, what is still being sent drains without a link.
    const uint32_t mac_control = lorvex_read_reg(hw, MAC_CONTROL);
    lorvex_write_reg(hw, MAC_CONTROL, mac_control | MAC_CONTROL_LOOPBACK);
    lorvex_flush(hw);
    VekDelayMilliseconds(kLoopbackMs);
    (void)VekPoll(
        POLL_ORDER::PAUSE_THEN_READ, lorvex_pcie_timeout_poll_count(hw), kPendingPollUs, [&] {
            return !(lorvex_read_pci_cfg(hw, PCIE_DEVICE_STATUS) & PCIE_DEVICE_STATUS_PENDING);
        });

    const uint32_t pcie_control = lorvex_read_reg(hw, PCIE_EXTENDED_CONTROL);
    lorvex_write_reg(hw, PCIE_EXTENDED_CONTROL, pcie_control | PCIE_EXTENDED_CONTROL_CLEAR_BUFFERS);
    lorvex_flush(hw);
    VekDelayMicroseconds(kClearBuffersUs);
    lorvex_write_reg(hw, PCIE_EXTENDED_CONTROL, pcie_control);
    lorvex_write_reg(hw, MAC_CONTROL, mac_control);
}
