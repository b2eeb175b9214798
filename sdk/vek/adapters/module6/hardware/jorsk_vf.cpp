#include "module6/hardware/jorsk_vf.h"

#include "module6/hardware/jorsk_common.h"
#include "module6/hardware/jorsk_messages.h"
#include "module6/hardware/jorsk_osdep.h"
#include "module6/hardware/jorsk_stats.h"

namespace {

constexpr uint32_t kResetUs = 1000;

bool IsOwnQueue(jorsk_hw* hw, uint32_t queue) {
    return jorsk_read(hw, JORSK_TX_ASSIGNMENT(queue)) != JORSK_ABSENT &&
           jorsk_read(hw, JORSK_RX_CONTROL(queue)) != JORSK_ABSENT;
}

// The numbers behind the last queue lead to the first one again, which its interrupt word betrays.
uint16_t CountQueues(jorsk_hw* hw) {
    const uint32_t first_word = jorsk_read(hw, JORSK_TX_INTERRUPT(0));
    if (!IsOwnQueue(hw, 0)) return 0;
    uint16_t count = 1;
    for (; first_word != 0 && count < JORSK_MOST_VF_QUEUES; ++count) {
        const uint32_t word = jorsk_read(hw, JORSK_TX_INTERRUPT(count));
        if (word == 0 || word == first_word || !IsOwnQueue(hw, count)) break;
    }
    return count;
}

}  // namespace

jorsk_status jorsk_init_ops_vf(jorsk_hw* hw) {
    (void)jorsk_init_ops_generic(hw);
    jorsk_mac_ops* ops = &hw->mac.ops;
    ops->reset_hw = jorsk_reset_hw_vf;
    ops->init_hw = jorsk_init_hw_vf;
    ops->start_hw = jorsk_start_hw_generic;
    ops->stop_hw = jorsk_stop_hw_vf;
    ops->get_host_state = jorsk_get_host_state_generic;
    ops->is_slot_appropriate = jorsk_is_slot_appropriate_vf;
    ops->update_vlan_table = jorsk_update_vlan_table_vf;
    ops->read_mac_addr = jorsk_read_mac_addr_vf;
    ops->update_uc_addr = jorsk_update_uc_addr_vf;
    ops->update_mc_addr = jorsk_update_mc_addr_vf;
    ops->update_xcast_mode = jorsk_update_xcast_mode_vf;
    ops->update_interrupt_moderator = jorsk_update_interrupt_moderator_vf;
    ops->update_lport_state = jorsk_update_lport_state_vf;
    ops->update_hw_stats = jorsk_update_hw_stats_vf;
    ops->rebind_hw_stats = jorsk_rebind_hw_stats_vf;
    ops->configure_dglort_map = jorsk_configure_dglort_map_vf;
    hw->mac.msix_vector_count = jorsk_get_pcie_msix_count_generic(hw);
    return jorsk_pfvf_mbx_init(hw, &hw->mailbox, JORSK_MESSAGES_FROM_PF, 0);
}

jorsk_status jorsk_stop_hw_vf(jorsk_hw* hw) {
    VekTraceEntry();
    const jorsk_status status = jorsk_stop_hw_generic(hw);
    if (status != JORSK_SUCCESS && status != JORSK_FAIL_QUEUES_RUNNING) return status;

    const jorsk_planted_address address = jorsk_plant_address(hw->mac.address);
    const uint32_t scale = PutBits(0u, JORSK_TX_LENGTH_TIMER_SCALE, hw->mac.timer_scale);
    for (uint32_t queue = 0; queue < hw->mac.queue_count; ++queue) {
        jorsk_write(hw, JORSK_TX_BASE_LOW(queue), address.low);
        jorsk_write(hw, JORSK_RX_BASE_LOW(queue), address.low);
        jorsk_write(hw, JORSK_TX_BASE_HIGH(queue), address.high);
        jorsk_write(hw, JORSK_RX_BASE_HIGH(queue), address.high);
        jorsk_write(hw, JORSK_TX_LENGTH(queue), scale);
    }
    return status;
}

jorsk_status jorsk_reset_hw_vf(jorsk_hw* hw) {
    VekTraceEntry();
    const jorsk_status stopped = jorsk_stop_hw_vf(hw);
    if (stopped == JORSK_FAIL_QUEUES_RUNNING) {
        ++hw->mac.forced_resets;
    } else if (stopped != JORSK_SUCCESS) {
        return stopped;
    }
    jorsk_write(hw, JORSK_CONTROL, PutBits(0u, JORSK_CONTROL_VF_RESET, 1));
    jorsk_flush(hw);
    VekDelayMicroseconds(kResetUs);
    jorsk_write(hw, JORSK_CONTROL, 0);
    const bool stuck = GetBits(jorsk_read(hw, JORSK_CONTROL), JORSK_CONTROL_VF_RESET);
    return stuck ? JORSK_FAIL_RESET : JORSK_SUCCESS;
}

jorsk_status jorsk_init_hw_vf(jorsk_hw* hw) {
    VekTraceEntry();
    hw->mac.queue_count = 0;
    const uint16_t count = CountQueues(hw);
    if (count == 0) return JORSK_FAIL_NO_QUEUES;
    const jorsk_status status = jorsk_disable_queues_generic(hw, count);
    if (status != JORSK_SUCCESS) return status;

    hw->mac.queue_count = count;
    hw->mac.default_vlan =
        GetBits(jorsk_read(hw, JORSK_TX_ASSIGNMENT(0)), JORSK_TX_ASSIGNMENT_VLAN);
    hw->mac.timer_scale = GetBits(jorsk_read(hw, JORSK_TX_LENGTH(0)), JORSK_TX_LENGTH_TIMER_SCALE);
    return JORSK_SUCCESS;
}

jorsk_status jorsk_read_mac_addr_vf(jorsk_hw* hw) {
    VekTraceEntry();
    const uint32_t low = jorsk_read(hw, JORSK_TX_BASE_LOW(0));
    if (GetBits(low, JORSK_ADDRESS_LOWEST_BYTE) != 0) return JORSK_FAIL_MAC_ADDRESS;
    const uint32_t high = jorsk_read(hw, JORSK_TX_BASE_HIGH(0));
    if (GetBits(high, JORSK_ADDRESS_HIGHEST_BYTE) != 0xFF) return JORSK_FAIL_MAC_ADDRESS;
    jorsk_take_address(hw, GetBits(high, JORSK_ADDRESS_LOWER_BYTES),
                       GetBits(low, JORSK_ADDRESS_UPPER_BYTES));
    return JORSK_SUCCESS;
}

bool jorsk_is_slot_appropriate_vf(jorsk_hw* hw) {
    VekTraceEntry();
    return true;
}

jorsk_status jorsk_configure_dglort_map_vf(jorsk_hw* hw,
                                           const jorsk_dglort_description* description) {
    VekTraceEntry();
    return description != nullptr ? JORSK_SUCCESS : JORSK_FAIL_PARAMETER;
}
