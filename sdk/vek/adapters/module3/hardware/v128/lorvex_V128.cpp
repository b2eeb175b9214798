/*
 * Fills the operation tables in hw for this MAC and carries out its resets, analog core access,
 * address and VLAN filters, pause frames and buffer sizes. lorvex_init_ops_V128 comes first: it
 * lets the generic code fill the tables, then lays its own functions and limits over them. The
 * PHY's init operation runs later, during a reset, and swaps in more functions once the PHY is
 * known. Both resets share one polling step and one finishing step. State lives in hw and in the
 * device's registers, so the functions affect one another only through those.
 */
#include "module3/hardware/v128/lorvex_V128.h"

#include <algorithm>

#include "module3/hardware/common/lorvex_data_path.h"
#include "module3/hardware/common/lorvex_flow_control.h"
#include "module3/hardware/common/lorvex_glue.h"
#include "module3/hardware/common/lorvex_link.h"
#include "module3/hardware/common/lorvex_mac.h"
#include "module3/hardware/common/lorvex_words.h"
#include "module3/hardware/lorvex_generations.h"
#include "module3/hardware/phy/lorvex_module.h"
#include "module3/hardware/phy/lorvex_phy.h"
#include "module3/hardware/v128/lorvex_V128_link.h"
#include "module3/hardware/v344/lorvex_V344.h"

namespace {

constexpr uint32_t KB = 1024;

constexpr uint32_t PAUSE_TIMES(uint32_t pair) { return 0x3200 + 4 * pair; }  // of two classes each
constexpr uint32_t LOW_WATER(uint32_t traffic_class) { return 0x3220 + 8 * traffic_class; }
constexpr uint32_t HIGH_WATER(uint32_t traffic_class) { return 0x3260 + 8 * traffic_class; }
constexpr uint32_t WATER_ENABLE = 1u << 31;
constexpr uint32_t PAUSE_REFRESH = 0x32A0;
constexpr uint32_t TX_PAUSE_CONTROL = 0x3D00;
constexpr BIT_FIELD TX_PAUSE_CONTROL_MODE = Bits(4, 3);  // 1 sends pause frames

constexpr uint32_t ANALOG_ACCESS = 0x4800;
constexpr uint32_t ANALOG_ACCESS_READ = 1u << 16;
constexpr uint32_t ANALOG_ACCESS_REGISTER_SHIFT = 8;
constexpr uint32_t ANALOG_LOOPBACK = 0x24;
constexpr uint8_t ANALOG_LOOPBACK_TX_POWER_DOWN = 1u << 4;
constexpr uint32_t ANALOG_POWER_DOWNS[] = {0x0B, 0x0C, 0x0D};
constexpr uint8_t ANALOG_POWER_DOWN_TX_LANES = 0xF0;

constexpr uint32_t FILTER_CONTROL = 0x5080;
constexpr BIT_FIELD FILTER_CONTROL_OBEY_PAUSE = Bits(15, 15);
constexpr uint32_t FILTER_CONTROL_OBEY_PRIORITY_PAUSE = 1u << 14;
constexpr uint32_t FILTER_CONTROL_DISCARD_PAUSE = 1u << 13;

constexpr BIT_FIELD ADDRESS_POOL = Bits(21, 18);  // in LORVEX_ADDRESS_HIGH

constexpr uint32_t TX_CACHE_CONTROL(uint32_t queue) { return 0x7200 + 4 * queue; }
constexpr uint32_t CACHE_CONTROL_QUEUES = 16;

// Each word of the VLAN table has one in each bank, with four bits for each of eight VLANs.
constexpr uint32_t VLAN_POOLS(uint32_t bank, uint32_t word) {
    // The banks adjoin: 128 words of 4 bytes fill 0x200, so bank 1 starts at 0xA400, right after
    // the last word of bank 0 at 0xA3FC.
    return 0xA200 + 0x200 * bank + 4 * word;
}
constexpr uint32_t VLAN_POOL_BANKS = 4;
constexpr uint32_t VLAN_POOL_MASK = 0xF;
// VLAN 4095 falls in word 127, the last of the 128 that lorvex_init_ops_V128 gives as the table's
// size.
constexpr uint32_t LAST_VLAN = 4095;

constexpr uint32_t ERROR_CONTROL = 0x1'10B0;
constexpr uint32_t ERROR_CONTROL_CLEARED_AFTER_RESET = 1u << 21 | 1u << 18 | 1u << 9 | 1u << 6;

// In the EEPROM.
constexpr uint32_t PCIE_POINTER = 6;
constexpr uint32_t PCIE_FUNCTIONS = 5;  // a word of that section
constexpr uint16_t FUNCTIONS_DUMMY = 1u << 3;
constexpr uint16_t FUNCTIONS_ONE_DISABLED = 1u << 1;
constexpr uint16_t FUNCTIONS_IT_IS_THE_SECOND = 1u << 0;

constexpr uint32_t kRevision0Resets = 10;
// Ten polls with 1 microsecond before each, so the reset bit has about 10 microseconds to fall
// before the reset counts as failed.
constexpr uint32_t kResetPolls = 10;
constexpr uint32_t kResetPollUs = 1;
constexpr uint32_t kAfterResetMs = 50;
constexpr uint32_t kAnalogUs = 10;

// Changes *status only when it fails. The message carries the name of `function`.
void ResetOnce(lorvex_hw* hw, lorvex_status* status, const char* function = __builtin_FUNCTION()) {
    // The default argument is evaluated at the call, so the message names the reset function and
    // not this helper.
    lorvex_set_reg_bits(hw, LORVEX_CTRL, LORVEX_CTRL_RESET);
    lorvex_flush(hw);
    if (!VekPoll(POLL_ORDER::PAUSE_THEN_READ, kResetPolls, kResetPollUs,
                 [&] { return !(lorvex_read_reg(hw, LORVEX_CTRL) & LORVEX_CTRL_RESET); })) {
        *status = lorvex_fail(LORVEX_FAIL_RESET, "Reset polling failed to complete.", function);
    }
}

void FinishReset(lorvex_hw* hw, lorvex_status* status,
                 const char* function = __builtin_FUNCTION()) {
    // Gives the device 50 ms before the register work below. A second reset, when asked for, gets
    // its own 50 ms.
    VekDelayMilliseconds(kAfterResetMs);
    if (hw->mac.reset_flags & LORVEX_RESET_AGAIN) {
        // The flag is good for one extra reset. Clearing it first means the next call does not
        // repeat it.
        hw->mac.reset_flags &= ~LORVEX_RESET_AGAIN;
        ResetOnce(hw, status, function);
        VekDelayMilliseconds(kAfterResetMs);
    }
    lorvex_clear_reg_bits(hw, ERROR_CONTROL, ERROR_CONTROL_CLEARED_AFTER_RESET);

    // The register may no longer hold the link settings in use before the reset. The saved value
    // goes back, unless lorvex_keep_autoneg_control returns true or the register already holds it.
    const uint32_t control = lorvex_read_confirmed_reg(hw, LORVEX_AUTONEG_CONTROL);
    if (!lorvex_keep_autoneg_control(hw, control, 0) && control != hw->mac.saved_autoneg_control) {
        lorvex_write_reg(hw, LORVEX_AUTONEG_CONTROL, hw->mac.saved_autoneg_control);
    }
    (void)hw->mac.ops.get_mac_addr(hw, hw->mac.perm_addr);
}

uint8_t AnalogRegister(lorvex_hw* hw, uint32_t reg) {
    // The status of the read is dropped, so a read that stores nothing gives 0 here and not an
    // undefined value.
    uint8_t value = 0;
    (void)hw->mac.ops.read_analog_reg8(hw, reg, &value);
    return value;
}

void ClearAnalogBits(lorvex_hw* hw, uint32_t reg, uint8_t bits) {
    (void)hw->mac.ops.write_analog_reg8(hw, reg, AnalogRegister(hw, reg) & ~bits);
}

// A loopback test leaves the transmit lanes off, and no reset reaches the analog core.
void PowerUpTransmitLanes(lorvex_hw* hw) {
    // With the loopback bit clear there is nothing to undo, and a single read settles it.
    // Otherwise the loopback bit goes first, then the lane bits of the three power-down registers.
    // Each change reads a register and writes it back, so its other bits are kept.
    if (!(AnalogRegister(hw, ANALOG_LOOPBACK) & ANALOG_LOOPBACK_TX_POWER_DOWN)) return;
    ClearAnalogBits(hw, ANALOG_LOOPBACK, ANALOG_LOOPBACK_TX_POWER_DOWN);
    for (const uint32_t reg : ANALOG_POWER_DOWNS)
        ClearAnalogBits(hw, reg, ANALOG_POWER_DOWN_TX_LANES);
}

void AccessAnalogCore(lorvex_hw* hw, uint32_t reg, uint32_t request) {
    // `request` is either the read flag or, for a write, the byte to store. Reading register 0x24
    // sends 0x12400, and writing 0x0E to it sends 0x240E. A register number of 0x100 would run
    // into the read flag at bit 16.
    lorvex_write_reg(hw, ANALOG_ACCESS, reg << ANALOG_ACCESS_REGISTER_SHIFT | request);
    // The write has to reach the device before the 10 microseconds start to count.
    lorvex_flush(hw);
    VekDelayMicroseconds(kAnalogUs);
}

// `change` sets or clears bits of a register.
void ChangeRelaxedOrdering(lorvex_hw* hw, void (*change)(lorvex_hw*, uint32_t, uint32_t)) {
    // The 32 transmit and 64 receive queues set in lorvex_init_ops_V128 both come down to 16 here,
    // the number of registers these loops may touch.
    for (uint32_t queue = 0; queue < std::min(hw->mac.max_tx_queues, CACHE_CONTROL_QUEUES);
         ++queue) {
        change(hw, TX_CACHE_CONTROL(queue), LORVEX_TX_CACHE_RELAXED_ORDERING);
    }
    for (uint32_t queue = 0; queue < std::min(hw->mac.max_rx_queues, CACHE_CONTROL_QUEUES);
         ++queue) {
        change(hw, LORVEX_RX_CACHE_CONTROL(queue), LORVEX_RX_CACHE_RELAXED_ORDERING);
    }
}

lorvex_status CheckEntry(const lorvex_hw* hw, uint32_t index,
                         const char* function = __builtin_FUNCTION()) {
    // With the 16 entries set in lorvex_init_ops_V128, indexes 0 to 15 pass.
    return VekTraceFailure(index < hw->mac.rar_entry_count ? LORVEX_SUCCESS : LORVEX_FAIL_ARGUMENT,
                           VEK_TRACE_HARDWARE_CODE, "%s: RAR index %d is out of range.\n", function,
                           index);
}

bool SendsPause(const lorvex_fc_info& fc, uint32_t traffic_class) {
    // A high water mark of 0 turns pause frames off for that class alone. Such a class skips the
    // check of the marks and gets zeros in its registers.
    return (fc.current_mode & lorvex_fc_tx_pause) && fc.high_water[traffic_class] != 0;
}

// This MAC cannot obey pause frames at 1 Gb/s.
void LimitPauseToSpeed(lorvex_hw* hw) {
    // These start as unknown and down because lorvex_check_mac_link_V128 can return without
    // storing a speed. The call does not wait for a link.
    uint32_t speed = LORVEX_SPEED_UNKNOWN;
    bool link_up = false;
    (void)hw->mac.ops.check_link(hw, &speed, &link_up, false);
    if (!link_up || speed != LORVEX_SPEED_1G) return;
    // Receive only becomes none, and both directions become send only. Other requests pass
    // unchanged. This has to happen before lorvex_fc_autoneg runs.
    if (hw->fc.requested_mode == lorvex_fc_rx_pause) hw->fc.requested_mode = lorvex_fc_none;
    if (hw->fc.requested_mode == lorvex_fc_full) hw->fc.requested_mode = lorvex_fc_tx_pause;
}

}  // namespace

lorvex_status lorvex_init_ops_V128(lorvex_hw* hw) {
    VekTraceEntry();
    (void)lorvex_init_phy_ops_generic(hw);
    // The generic functions go in before the ones below; the other way round they could replace
    // this MAC's own. A failure here is returned at the end but does not stop the tables from
    // being filled.
    const lorvex_status status = lorvex_init_ops_generic(hw);

    hw->phy.ops.init = lorvex_init_phy_ops_V128;
    hw->phy.ops.read_i2c_eeprom = lorvex_read_i2c_eeprom_V128;
    hw->phy.ops.read_i2c_sff8472 = lorvex_read_i2c_sff8472_V128;

    lorvex_mac_ops& ops = hw->mac.ops;
    ops.start_hw = lorvex_start_hw_V128;
    ops.enable_relaxed_ordering = lorvex_enable_relaxed_ordering_V128;
    // The choice is made once, so callers use reset_hw without looking at the revision. Revision 0
    // gets the variant with ten resets.
    ops.reset_hw = hw->revision_id != 0 ? lorvex_reset_hw_V128 : lorvex_reset_hw_rev_0_V128;
    ops.get_media_type = lorvex_get_media_type_V128;
    ops.get_supported_physical_layer = lorvex_get_supported_physical_layer_V128;
    ops.read_analog_reg8 = lorvex_read_analog_reg8_V128;
    ops.write_analog_reg8 = lorvex_write_analog_reg8_V128;
    ops.set_lan_id = lorvex_set_lan_id_multi_port_pcie_V128;
    ops.enable_rx_dma = lorvex_enable_rx_dma_V128;
    ops.set_quvix = lorvex_set_quvix_V128;
    ops.clear_quvix = lorvex_clear_quvix_V128;
    ops.set_vfta = lorvex_set_vfta_V128;
    ops.clear_vfta = lorvex_clear_vfta_V128;
    ops.fc_enable = lorvex_fc_enable_V128;
    ops.check_link = lorvex_check_mac_link_V128;
    // This and the next entry are replaced by lorvex_init_phy_ops_V128 when the media turns out to
    // be copper.
    ops.setup_link = lorvex_setup_mac_link_V128;
    ops.get_link_capabilities = lorvex_get_link_capabilities_V128;
    ops.setup_rx_packet_buffers = lorvex_setup_rx_packet_buffers_V128;

    // Set after the generic setup, so these are null whatever it put there. A caller has to test
    // them before a call.
    ops.set_vlvf = nullptr;
    ops.flap_tx_laser = nullptr;
    ops.set_fw_drv_ver = nullptr;
    ops.get_user_priority_tc_map = nullptr;

    hw->mac.mta_register_count = 128;
    hw->mac.vlan_table_size = 128;
    hw->mac.rar_entry_count = 16;
    // The total that lorvex_setup_rx_packet_buffers_V128 divides among the receive buffers.
    hw->mac.rx_buffer_kb = 512;
    hw->mac.max_rx_queues = 64;
    hw->mac.max_tx_queues = 32;
    hw->mac.msix_vector_count = lorvex_get_pcie_msix_count_generic(hw);
    return status;
}

lorvex_status lorvex_init_phy_ops_V128(lorvex_hw* hw) {
    VekTraceEntry();
    lorvex_phy_ops& ops = hw->phy.ops;
    (void)ops.identify_phy(hw);  // most boards have none
    // Has to follow identify_phy, because the media type depends on the PHY's type before it falls
    // back on the device ID.
    if (hw->mac.ops.get_media_type(hw) == LORVEX_MEDIA_COPPER) {
        hw->mac.ops.setup_link = lorvex_setup_copper_link_V128;
        hw->mac.ops.get_link_capabilities = lorvex_get_copper_link_capabilities_generic;
    }
    if (hw->phy.type == LORVEX_PHY_TNX) {
        ops.setup_phy_link = lorvex_setup_phy_link_tnx;
        ops.check_phy_link = lorvex_check_phy_link_tnx;
        ops.get_phy_firmware_version = lorvex_get_phy_firmware_version_tnx;
    }
    if (hw->phy.type != LORVEX_PHY_NL) return LORVEX_SUCCESS;

    // Installed before the module is examined, so the nl reset stays in place even when the module
    // is missing or unsupported.
    ops.reset_phy = lorvex_reset_phy_nl;
    const lorvex_status status = ops.identify_sfp(hw);
    if (status != LORVEX_SUCCESS) return status;
    uint16_t list_offset = 0;
    uint16_t data_offset = 0;
    // Knowing the module's type is not enough: it must also have an init sequence that can be
    // looked up.
    if (hw->phy.module_type == LORVEX_MODULE_UNKNOWN ||
        lorvex_get_sfp_init_sequence_offsets(hw, &list_offset, &data_offset) != LORVEX_SUCCESS) {
        return LORVEX_FAIL_MODULE_UNSUPPORTED;
    }
    return LORVEX_SUCCESS;
}

lorvex_status lorvex_reset_hw_V128(lorvex_hw* hw) {
    VekTraceEntry();
    // If the adapter does not stop, the reset is given up here, before the PHY or the MAC is
    // reset.
    lorvex_status status = hw->mac.ops.stop_adapter(hw);
    if (status != LORVEX_SUCCESS) return status;
    PowerUpTransmitLanes(hw);
    (void)hw->phy.ops.init(hw);
    (void)hw->phy.ops.reset_phy(hw);
    // The PHY's init comes before its reset because init installs the reset function for an nl
    // PHY. Both results are dropped, so a missing module does not keep the MAC from being reset.
    ResetOnce(hw, &status);
    // Fetches the permanent address into hw->mac.perm_addr, and so comes before init_rx_addrs.
    FinishReset(hw, &status);
    (void)hw->mac.ops.init_rx_addrs(hw);
    return status;
}

lorvex_status lorvex_reset_hw_rev_0_V128(lorvex_hw* hw) {
    VekTraceEntry();
    lorvex_status status = hw->mac.ops.stop_adapter(hw);
    if (status != LORVEX_SUCCESS) return status;
    (void)hw->phy.ops.reset_phy(hw);
    // The PCIe master is disabled again ahead of each reset. One pass that times out makes the
    // whole call fail, since a later success does not clear the status.
    for (uint32_t pass = 0; pass < kRevision0Resets; ++pass) {
        (void)lorvex_disable_pcie_master(hw);
        ResetOnce(hw, &status);
    }
    FinishReset(hw, &status);
    return status;
}

lorvex_status lorvex_start_hw_V128(lorvex_hw* hw) {
    VekTraceEntry();
    const lorvex_status status = lorvex_start_hw_generic(hw);
    if (status != LORVEX_SUCCESS) return status;
    // Each start turns relaxed ordering off. enable_relaxed_ordering therefore has to be called
    // after the start, or its effect is undone here.
    ChangeRelaxedOrdering(hw, lorvex_clear_reg_bits);
    lorvex_pcie_control_fixup_V128(hw);
    return LORVEX_SUCCESS;
}

void lorvex_enable_relaxed_ordering_V128(lorvex_hw* hw) {
    VekTraceEntry();
    ChangeRelaxedOrdering(hw, lorvex_set_reg_bits);
}

void lorvex_set_lan_id_multi_port_pcie_V128(lorvex_hw* hw) {
    VekTraceEntry();
    // The common code runs first. The rest only corrects hw->bus.func, and leaves it alone when
    // the EEPROM has no such section.
    lorvex_set_lan_id_multi_port_pcie(hw);
    uint16_t section = 0;
    (void)lorvex_read_word(hw, PCIE_POINTER, &section);
    if (lorvex_is_pointer_unset(section)) return;
    // A word of 0x2 makes this function 0. With 0x3 the disabled port is the second, and with 0xA
    // a dummy stands in, so both keep the number already set. So does 0, the value left by a read
    // that stores nothing.
    uint16_t functions = 0;
    (void)lorvex_read_word(hw, section + PCIE_FUNCTIONS, &functions);
    // With the first port disabled and no dummy in its place, the second is function 0.
    if ((functions & FUNCTIONS_ONE_DISABLED) &&
        !(functions & (FUNCTIONS_IT_IS_THE_SECOND | FUNCTIONS_DUMMY)))
        hw->bus.func = 0;
}

lorvex_status lorvex_read_analog_reg8_V128(lorvex_hw* hw, uint32_t reg, uint8_t* value) {
    VekTraceEntry();
    // The request goes out first. After its delay the answer is in the low byte of the same
    // register.
    AccessAnalogCore(hw, reg, ANALOG_ACCESS_READ);
    *value = static_cast<uint8_t>(lorvex_read_confirmed_reg(hw, ANALOG_ACCESS));
    return LORVEX_SUCCESS;
}

lorvex_status lorvex_write_analog_reg8_V128(lorvex_hw* hw, uint32_t reg, uint8_t value) {
    VekTraceEntry();
    AccessAnalogCore(hw, reg, value);
    return LORVEX_SUCCESS;
}

lorvex_status lorvex_set_quvix_V128(lorvex_hw* hw, uint32_t index, uint32_t pool) {
    VekTraceEntry();
    const lorvex_status status = CheckEntry(hw, index);
    if (status != LORVEX_SUCCESS) return status;
    // Only the four pool bits change, so the rest of the register is read and written back as it
    // was.
    const uint32_t high = lorvex_read_reg(hw, LORVEX_ADDRESS_HIGH(index));
    lorvex_write_reg(hw, LORVEX_ADDRESS_HIGH(index), PutBits(high, ADDRESS_POOL, pool));
    return LORVEX_SUCCESS;
}

lorvex_status lorvex_clear_quvix_V128(lorvex_hw* hw, uint32_t index, uint32_t pool) {
    VekTraceEntry();
    const lorvex_status status = CheckEntry(hw, index);
    if (status != LORVEX_SUCCESS) return status;
    const uint32_t high = lorvex_read_reg(hw, LORVEX_ADDRESS_HIGH(index));
    // Pool 0 is both the cleared state and a real pool, so a cleared entry belongs to pool 0. One
    // that is already there costs no write.
    if (GetBits(high, ADDRESS_POOL) != 0)
        lorvex_write_reg(hw, LORVEX_ADDRESS_HIGH(index), PutBits(high, ADDRESS_POOL, 0));
    return LORVEX_SUCCESS;
}

lorvex_status lorvex_set_vfta_V128(lorvex_hw* hw, uint32_t vlan, uint32_t pool, bool on,
                                   bool pool_table_flag) {
    VekTraceEntry();
    if (vlan > LAST_VLAN) return LORVEX_FAIL_RANGE;
    // VLAN 77 shows the layout: word 2, bank 1 (77 / 8 is 9, and 9 % 4 is 1) and shift 20. Its
    // pool is in bits 23 to 20 of register 0xA408, and its filter bit is bit 13 of table word 2.
    const uint32_t word = vlan / 32;
    const uint32_t pools = VLAN_POOLS(vlan / 8 % VLAN_POOL_BANKS, word);
    const uint32_t shift = vlan % 8 * 4;
    // The old pool is masked out first. Otherwise a VLAN moving from pool 3 to pool 4 would end up
    // in pool 7.
    const uint32_t others = lorvex_read_reg(hw, pools) & ~(VLAN_POOL_MASK << shift);
    // The pool goes in before the filter bit, so a VLAN being switched on already has its pool. It
    // is written when `on` is false too.
    lorvex_write_reg(hw, pools, others | (pool & VLAN_POOL_MASK) << shift);
    (on ? lorvex_set_reg_bits : lorvex_clear_reg_bits)(hw, LORVEX_VLAN_TABLE(word),
                                                       1u << vlan % 32);
    return LORVEX_SUCCESS;
}

lorvex_status lorvex_clear_vfta_V128(lorvex_hw* hw) {
    VekTraceEntry();
    // The filter bits are cleared before the pools, so no VLAN is switched on while its pool is
    // being zeroed. With 128 words this takes 128 + 4 * 128 = 640 writes.
    const uint32_t words = hw->mac.vlan_table_size;
    for (uint32_t word = 0; word < words; ++word) lorvex_write_reg(hw, LORVEX_VLAN_TABLE(word), 0);
    for (uint32_t bank = 0; bank < VLAN_POOL_BANKS; ++bank) {
        for (uint32_t word = 0; word < words; ++word)
            lorvex_write_reg(hw, VLAN_POOLS(bank, word), 0);
    }
    return LORVEX_SUCCESS;
}

lorvex_status lorvex_fc_enable_V128(lorvex_hw* hw) {
    VekTraceEntry();
    // A reference, so the code after lorvex_fc_autoneg sees the mode as it stands then.
    const lorvex_fc_info& fc = hw->fc;
    if (fc.pause_time == 0) return LORVEX_FAIL_FLOW_CONTROL_CONFIG;
    for (uint32_t i = 0; i < LORVEX_PACKET_BUFFERS; ++i) {
        // A class that sends pause frames needs 0 < low < high. Marks of 32 and 48 pass, 48 and 48
        // do not. The gap keeps pausing and resuming from alternating at a single fill level.
        if (SendsPause(fc, i) && (fc.low_water[i] == 0 || fc.low_water[i] >= fc.high_water[i])) {
            return lorvex_fail(LORVEX_FAIL_FLOW_CONTROL_CONFIG, "Invalid water mark configuration");
        }
    }
    LimitPauseToSpeed(hw);
    lorvex_fc_autoneg(hw);

    uint32_t receive = lorvex_read_reg(hw, FILTER_CONTROL) & ~FILTER_CONTROL_OBEY_PRIORITY_PAUSE;
    uint32_t transmit = lorvex_read_reg(hw, TX_PAUSE_CONTROL);
    // An unknown mode stops here, before the first write, so the pause registers in the device
    // stay as they were.
    if (fc.current_mode > lorvex_fc_full)
        return lorvex_fail(LORVEX_FAIL_CONFIG, "Flow control param set incorrectly");
    receive =
        PutBits(receive, FILTER_CONTROL_OBEY_PAUSE, (fc.current_mode & lorvex_fc_rx_pause) != 0);
    transmit =
        PutBits(transmit, TX_PAUSE_CONTROL_MODE, (fc.current_mode & lorvex_fc_tx_pause) != 0);
    // The priority bit was masked out when `receive` was read, and the discard bit goes in
    // whatever the mode.
    lorvex_write_reg(hw, FILTER_CONTROL, receive | FILTER_CONTROL_DISCARD_PAUSE);
    lorvex_write_reg(hw, TX_PAUSE_CONTROL, transmit);

    for (uint32_t i = 0; i < LORVEX_PACKET_BUFFERS; ++i) {
        const bool sends = SendsPause(fc, i);
        // Marks are kept in KB and written in bytes with the enable bit: 48 gives 0x8000C000.
        // Writing 0 also clears the enable bit left by an earlier setup.
        lorvex_write_reg(hw, LOW_WATER(i), sends ? fc.low_water[i] * KB | WATER_ENABLE : 0);
        lorvex_write_reg(hw, HIGH_WATER(i), sends ? fc.high_water[i] * KB | WATER_ENABLE : 0);
    }
    for (uint32_t pair = 0; pair < LORVEX_PACKET_BUFFERS / 2; ++pair) {
        // The multiplication copies a 16-bit time into both halves, one for each class: 0x0680
        // gives 0x06800680.
        lorvex_write_reg(hw, PAUSE_TIMES(pair), fc.pause_time * 0x1'0001u);
    }
    // Half the pause time, 0x0340 for 0x0680, so a pause is renewed before the earlier one has run
    // out.
    lorvex_write_reg(hw, PAUSE_REFRESH, fc.pause_time / 2);
    return LORVEX_SUCCESS;
}

void lorvex_setup_rx_packet_buffers_V128(lorvex_hw* hw, uint32_t count, uint32_t headroom_kb,
                                         uint32_t strategy) {
    VekTraceEntry();
    if (count == 0) return;
    for (uint32_t i = 0; i < LORVEX_PACKET_BUFFERS; ++i) {
        // Both splits use the full 512 KB: 4 * 80 + 4 * 48, or 8 * 64. Whoever enlarges one buffer
        // has to shrink another to stay within rx_buffer_kb.
        const uint32_t weighted_kb = i < LORVEX_PACKET_BUFFERS / 2 ? 80 : 48;
        lorvex_write_reg(hw, LORVEX_RX_BUFFER_SIZE(i),
                         (strategy == LORVEX_BUFFERS_WEIGHTED ? weighted_kb : 64) * KB);
    }
    // The transmit side is the same for every strategy: 40 KB each, 320 KB in all.
    for (uint32_t i = 0; i < LORVEX_PACKET_BUFFERS; ++i)
        lorvex_write_reg(hw, LORVEX_TX_BUFFER_SIZE(i), 40 * KB);
}

lorvex_status lorvex_enable_rx_dma_V128(lorvex_hw* hw, uint32_t receive_control) {
    VekTraceEntry();
    // This replaces the whole register, so the caller passes all the bits it wants and not just
    // the enable bit.
    lorvex_write_reg(hw, LORVEX_RX_CONTROL, receive_control);
    return LORVEX_SUCCESS;
}
