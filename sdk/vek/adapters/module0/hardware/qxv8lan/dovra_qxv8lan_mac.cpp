/*
 * Brings a chipset LAN into a known state: a reset, the set-up after it, and the clearing of its
 * counters. The reset first stops bus mastering and traffic and gives them time to drain;
 * IssueReset then decides whether the PHY is reset as well, and its answer selects the PHY steps
 * that follow. The set-up begins with register bits that depend on the MAC type and ends with the
 * counters. Its state lives in the dovra_hw passed in, mainly mac.type, which picks the register
 * values, and mac.special_device, which leaves steps out.
 */
#include "module0/hardware/qxv8lan/dovra_qxv8lan_mac.h"

#include "module0/hardware/common/dovra_bus.h"
#include "module0/hardware/common/dovra_filters.h"
#include "module0/hardware/common/dovra_glue.h"
#include "module0/hardware/common/dovra_mac.h"
#include "module0/hardware/common/dovra_nvm.h"
#include "module0/hardware/common/dovra_start_up.h"
#include "module0/hardware/qxv8lan/dovra_qxv8lan_firmware.h"
#include "module0/hardware/qxv8lan/dovra_qxv8lan_phy_reset.h"
#include "module0/hardware/qxv8lan/dovra_qxv8lan_registers.h"

namespace {

constexpr uint32_t CTRL_MEMORY_ERRORS = 0x0008'0000;
constexpr uint32_t STATUS_QXV8_RESERVED = 0x8000'0000;
constexpr uint32_t CTRL_EXT_REQUIRED = 0x0040'0000;
constexpr uint32_t CTRL_EXT_REQUIRED_ON_ZWB = 0x0010'0000;
constexpr uint32_t CTRL_EXT_RELAXED_ORDERING_OFF = 0x0002'0000;
constexpr uint32_t TCTL_MULTIPLE_REQUESTS = 0x1000'0000;

constexpr uint32_t PACKET_BUFFER_SIZE = 0x1008;
constexpr uint32_t PACKET_BUFFER_ECC = 0x100C;
constexpr uint32_t PACKET_BUFFER_ECC_ENABLED = 0x1'0000;
constexpr uint32_t INTERCONNECT_BIAS = 0x3004;
constexpr uint32_t INTERCONNECT_BIAS_REQUIRED = 0x5'0000;

constexpr uint32_t TXDCTL_IN_DESCRIPTORS = 0x0100'0000;
constexpr BIT_FIELD TXDCTL_WRITE_BACK_THRESHOLD = Bits(21, 16);
constexpr BIT_FIELD TXDCTL_PREFETCH_THRESHOLD = Bits(5, 0);

constexpr uint32_t TX_ARBITRATION_0 = 0x3840;
constexpr uint32_t TX_ARBITRATION_0_REQUIRED_ON_QXV8 = 0x3000'0000;
constexpr uint32_t TX_ARBITRATION_0_REQUIRED = 0x0D80'0000;
constexpr uint32_t TX_ARBITRATION_1 = 0x3940;
constexpr uint32_t TX_ARBITRATION_1_REQUIRED = 0x4500'0000;
constexpr BIT_FIELD TX_ARBITRATION_1_SINGLE_REQUEST = Bits(28, 28);

constexpr uint32_t RX_FILTER_CONTROL = 0x5008;
constexpr uint32_t RX_FILTER_CONTROL_REQUIRED_ON_QXV8 = 0x3'0000;
constexpr uint32_t RX_FILTER_CONTROL_REQUIRED = 0x0'00C0;

constexpr uint32_t CRC_OFFSET = 0x5F50;  // first ZWB
constexpr uint32_t CRC_OFFSET_AFTER_RESET = 0x6565'6565;

constexpr uint16_t NVM_K1 = 0x1B;
constexpr BIT_FIELD NVM_K1_ENABLED = Bits(0, 0);

constexpr uint32_t kQxv8ReceiveBufferKb = 8;
constexpr uint32_t kQxv8PacketBufferKb = 16;
constexpr uint32_t kPrefetchThreshold = 0x1F;
constexpr uint32_t kQxv8NoSnoop = 0x3F;
constexpr uint32_t kDrainMs = 10;
constexpr uint32_t kResetMs = 20;

// Reading one of these registers clears it, so the values themselves are dropped.
constexpr uint32_t kCounters[] = {0x4004, 0x400C, 0x4034, 0x403C, 0x40F8, 0x40FC,
                                  0x40B4, 0x40B8, 0x40BC, 0x4100, 0x4124};
constexpr uint32_t kPhyCounterPage = 778;
constexpr uint32_t kPhyCounters[] = {16, 17, 18, 19, 20, 21, 23, 24, 25, 26, 27, 28, 29, 30};

// Answers whether the PHY was reset too. Both go together, or the interconnect would hang.
bool IssueReset(dovra_hw* hw, const char* function = __builtin_FUNCTION()) {
    const bool is_zwb2 = hw->mac.type == dovra_zwb2lan;
    // The other bits are kept: if the register holds 0x4, the reset writes 0x8400'0004 with the
    // PHY and 0x0400'0004 without it.
    const uint32_t control = dovra_read_reg(hw, DOVRA_CTRL) | DOVRA_CTRL_RESET;
    const bool with_phy = !dovra_is_phy_reset_blocked(hw);
    if (with_phy && is_zwb2 && !dovra_is_firmware_valid(hw))
        dovra_gate_hw_phy_config_qxv8lan(hw, true);

    // A flag that is not obtained does not hold the reset back. It only means that there is
    // nothing to drop afterwards.
    const bool has_flag = dovra_acquire_swflag_qxv8lan(hw) == DOVRA_SUCCESS;
    dovra_trace("Issuing a global reset to qxv8lan", function);
    dovra_write_reg(hw, DOVRA_CTRL, with_phy ? control | DOVRA_CTRL_PHY_RESET : control);
    VekDelayMilliseconds(kResetMs);  // without a flush: no register may be read meanwhile
    if (is_zwb2) dovra_set_phy_config_counter(hw);
    if (has_flag) dovra_ignore_mutex_request("release");  // the reset has cleared the flag
    return with_phy;
}

// Selects the page once and then reads register after register on it, so the caller must hold the
// PHY semaphore throughout. If the page cannot be selected, nothing is read.
dovra_status ClearPhyCounters(dovra_hw* hw) {
    const dovra_status status = hw->phy.ops.set_page(hw, dovra_phy_offset(kPhyCounterPage, 0));
    if (status != DOVRA_SUCCESS) return status;
    // A read that fails is passed over, and the remaining counters are still cleared.
    for (const uint32_t reg : kPhyCounters) {
        uint16_t value = 0;
        (void)hw->phy.ops.read_reg_page(hw, dovra_phy_offset(kPhyCounterPage, reg), &value);
    }
    return DOVRA_SUCCESS;
}

}  // namespace

dovra_status dovra_reset_hw_qxv8lan(dovra_hw* hw) {
    VekTraceEntry();
    dovra_stop_bus_master(hw);
    dovra_stop_traffic(hw);
    VekDelayMilliseconds(kDrainMs);

    if (hw->mac.type == dovra_qxv8lan) {
        dovra_write_reg(hw, QXV_PACKET_BUFFER, kQxv8ReceiveBufferKb);
        dovra_write_reg(hw, PACKET_BUFFER_SIZE, kQxv8PacketBufferKb);
    }
    // This comes before the reset, so an NVM that cannot be read ends the call with no reset
    // issued. Bit 0 of the word is kept in dev_spec.
    if (hw->mac.type == dovra_zwblan) {
        uint16_t word = 0;
        const dovra_status status = dovra_read_nvm_word(hw, NVM_K1, &word);
        if (status != DOVRA_SUCCESS) return status;
        hw->dev_spec.qxv8lan.nvm_k1_enabled = GetBits(word, NVM_K1_ENABLED);
    }
    // A PHY that was not reset has no configuration to wait for and needs none of the work that
    // follows a PHY reset.
    if (IssueReset(hw)) {
        dovra_status status = hw->phy.ops.get_cfg_done(hw);
        if (status == DOVRA_SUCCESS) status = dovra_post_phy_reset_qxv8lan(hw);
        if (status != DOVRA_SUCCESS) return status;
    }

    if (hw->mac.type == dovra_zwblan) dovra_write_reg(hw, CRC_OFFSET, CRC_OFFSET_AFTER_RESET);
    dovra_silence_interrupts(hw);
    if (!hw->mac.special_device)
        dovra_set_reg_bits(hw, INTERCONNECT_BIAS, INTERCONNECT_BIAS_REQUIRED);
    return DOVRA_SUCCESS;
}

void dovra_initialize_hw_bits_qxv8lan(dovra_hw* hw) {
    VekTraceEntry();
    if (hw->mac.keep_hw_bits) return;
    const bool is_qxv8 = hw->mac.type == dovra_qxv8lan;
    // MAC types are compared by their order in the enumeration. From dovra_zwblan on, both
    // constants are set, together 0x0050'0000; earlier types get 0x0040'0000 alone.
    dovra_set_reg_bits(
        hw, DOVRA_CTRL_EXT,
        CTRL_EXT_REQUIRED | (hw->mac.type >= dovra_zwblan ? CTRL_EXT_REQUIRED_ON_ZWB : 0));
    for (const uint32_t reg : DOVRA_TXDCTL)
        dovra_set_reg_bits(hw, reg, DOVRA_TXDCTL_COUNT_DESCRIPTORS);
    dovra_set_reg_bits(
        hw, TX_ARBITRATION_0,
        TX_ARBITRATION_0_REQUIRED | (is_qxv8 ? TX_ARBITRATION_0_REQUIRED_ON_QXV8 : 0));

    // The single-request bit is kept opposite to the multiple-request bit of TCTL. With that one
    // clear, a register that was 0 becomes 0x4500'0000 plus bit 28, or 0x5500'0000.
    const uint32_t arbitration = dovra_read_reg(hw, TX_ARBITRATION_1) | TX_ARBITRATION_1_REQUIRED;
    const bool multiple = dovra_read_reg(hw, DOVRA_TCTL) & TCTL_MULTIPLE_REQUESTS;
    dovra_write_reg(hw, TX_ARBITRATION_1,
                    PutBits(arbitration, TX_ARBITRATION_1_SINGLE_REQUEST, !multiple));

    if (is_qxv8) dovra_clear_reg_bits(hw, DOVRA_STATUS, STATUS_QXV8_RESERVED);
    dovra_set_reg_bits(
        hw, RX_FILTER_CONTROL,
        RX_FILTER_CONTROL_REQUIRED | (is_qxv8 ? RX_FILTER_CONTROL_REQUIRED_ON_QXV8 : 0));
    if (hw->mac.type >= dovra_zwb_dmk) {
        dovra_set_reg_bits(hw, PACKET_BUFFER_ECC, PACKET_BUFFER_ECC_ENABLED);
        dovra_set_reg_bits(hw, DOVRA_CTRL, CTRL_MEMORY_ERRORS);
    }
}

dovra_status dovra_init_hw_qxv8lan(dovra_hw* hw) {
    VekTraceEntry();
    dovra_initialize_hw_bits_qxv8lan(hw);
    if (!hw->mac.special_device) dovra_prepare_id_led(hw);
    dovra_init_rx_addrs_generic(hw, hw->mac.rar_entry_count);
    dovra_zero_multicast_table(hw, /*flush_each=*/false);

    // A K368 with host wake-up on passes no frames, and needs a reset to forget it.
    if (hw->phy.type == dovra_phy_K368) {
        (void)dovra_update_phy_reg(hw, PYM_PORT_CONFIG, {{PYM_PORT_CONFIG_HOST_WAKE_UP, 0}});
        // Unlike a failed link set-up, a failed reset ends the initialisation at once.
        const dovra_status status = dovra_phy_hw_reset_qxv8lan(hw);
        if (status != DOVRA_SUCCESS) return status;
    }
    // The status is held back until the end, because the queue, snoop and counter steps below do
    // not depend on a link.
    const dovra_status status = hw->mac.ops.setup_link(hw);

    // The two thresholds are replaced and the other bits kept, among them the one set by
    // dovra_initialize_hw_bits_qxv8lan. From 0x007E'0020, the thresholds 0x3E and 0x20 become 1
    // and 0x1F, which gives 0x0141'001F.
    for (const uint32_t reg : DOVRA_TXDCTL) {
        const uint32_t control = PutBits(dovra_read_reg(hw, reg), TXDCTL_WRITE_BACK_THRESHOLD, 1);
        dovra_write_reg(hw, reg,
                        PutBits(control, TXDCTL_PREFETCH_THRESHOLD, kPrefetchThreshold) |
                            TXDCTL_IN_DESCRIPTORS);
    }
    // The later types get the complement, 0xFFFF'FFC0, so the lowest six bits are the ones left
    // out.
    dovra_set_pcie_no_snoop_generic(hw,
                                    hw->mac.type == dovra_qxv8lan ? kQxv8NoSnoop : ~kQxv8NoSnoop);
    dovra_set_reg_bits(hw, DOVRA_CTRL_EXT, CTRL_EXT_RELAXED_ORDERING_OFF);
    // Comes last, so that whatever the steps above have counted is dropped too.
    dovra_clear_hw_cntrs_qxv8lan(hw);
    return status;
}

void dovra_clear_hw_cntrs_qxv8lan(dovra_hw* hw) {
    VekTraceEntry();
    dovra_clear_hw_cntrs_base_generic(hw);
    for (const uint32_t counter : kCounters) dovra_read_reg(hw, counter);
    // The status is dropped, since this function has no way to report it and the MAC counters are
    // cleared by then.
    if (!dovra_has_pym_phy(hw)) return;
    (void)dovra_with_phy_semaphore(hw, false, [&] { return ClearPhyCounters(hw); });
}
