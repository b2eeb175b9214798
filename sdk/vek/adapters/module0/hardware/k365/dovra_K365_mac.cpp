/*
 * Resets and initialises the MAC, clears its tables and counters, and sets a few switches for
 * virtualisation. A reset first quiets the port, then resets it, waits for the NVM load and masks
 * the interrupts again; initialisation comes after that and ends with the link and the counters.
 * Steps that may fail without making the port useless are traced or ignored, so that the later
 * steps still run. The port's type and function table in dovra_hw decide which variants are used.
 */
#include "module0/hardware/k365/dovra_K365_mac.h"

#include <iterator>

#include "module0/hardware/common/dovra_filters.h"
#include "module0/hardware/common/dovra_glue.h"
#include "module0/hardware/common/dovra_mac.h"
#include "module0/hardware/common/dovra_start_up.h"
#include "module0/hardware/k365/dovra_K365.h"
#include "module0/hardware/k365/dovra_K365_link.h"
#include "module0/hardware/k365/dovra_K365_phy.h"
#include "module0/hardware/k365/dovra_K365_registers.h"
#include "vek/pci_ids.h"

namespace {

constexpr uint32_t STATUS_RESET_SEEN = 0x0010'0000;

// In DOVRA_RCTL.
constexpr uint32_t RCTL_LONG_PACKETS = 0x20;
constexpr uint32_t RCTL_STORE_BAD_PACKETS = 0x04;
constexpr uint32_t RCTL_ENABLE = 0x02;

constexpr uint32_t RECEIVE_QUEUE_CONTROLS[] = {0x2828, 0x2928, 0x2A28, 0x2B28};
constexpr uint32_t RECEIVE_QUEUE_ENABLE = 0x0200'0000;

constexpr uint32_t TX_SWITCH_OF_K366 = 0x3500;
constexpr uint32_t TX_SWITCH_OF_K475 = 0x5ACC;
constexpr uint32_t TX_SWITCH_LOOPBACK = 0x8000'0000;
// Both types with a transmit switch share this layout and differ only in the register's offset.
constexpr BIT_FIELD TX_SWITCH_VLAN_CHECKS = Bits(15, 8);  // a bit for each pool
constexpr BIT_FIELD TX_SWITCH_ADDRESS_CHECKS = Bits(7, 0);

constexpr uint32_t CODE_VIOLATION_COUNTER = 0x4228;
constexpr uint32_t LONGEST_PACKET = 0x5004;

constexpr uint32_t FILTER_CONTROL = 0x5008;
constexpr uint32_t FILTER_CONTROL_LONG_PACKETS = 0x4'0000;
constexpr uint32_t FILTER_CONTROL_NO_IPV6_EXTENSIONS = 0x1'0000;

constexpr uint32_t VIRTUALISATION_CONTROL = 0x581C;
constexpr uint32_t VIRTUALISATION_REPLICATION = 0x4000'0000;

// In DOVRA_PCIE_CONTROL.
constexpr uint32_t PCIE_CAPABILITY_VERSION_2 = 0x4'0000;
constexpr uint32_t PCIE_TIME_OUT_RESEND = 0x1'0000;
constexpr BIT_FIELD PCIE_TIME_OUT = Bits(15, 12);
constexpr uint32_t PCIE_TIME_OUT_10_MS = 1;

constexpr uint32_t PCIE_LANE_CONTROL = 0x5B44;
constexpr uint32_t CLOCK_CONTROL = 0x5B48;
constexpr uint32_t SERDES_CLOCK_CONTROL = 0x5B4C;

constexpr uint32_t UNICAST_TABLE = 0xA000;

// Time for frames and bus transfers already under way to finish between stopping the traffic and
// the reset.
constexpr uint32_t kDrainMs = 10;
constexpr uint32_t kAfterResetMs = 5;
constexpr uint32_t kMtu = 1500;
constexpr uint32_t kVlanWriteRepeats = 10;  // the K475 and K476 may lose a single one
// Ten reads with a pause of 1 ms before each make the 10 ms that the time-out message speaks of.
constexpr uint32_t kQueueReads = 10;
constexpr uint32_t kQueuePauseUs = 1'000;
constexpr uint32_t kFifoDrainMs = 2;
constexpr uint32_t kPools = 8;

// These are read for their side effect alone, as a read sets the counter to 0.
constexpr uint32_t kHostCounters[] = {0x402C, 0x4128, 0x412C, 0x4130, 0x4134, 0x4138};
constexpr uint32_t kCountersOfDroppedFrames[] = {0x40AC, 0x40A0, 0x4010};
// The index is the code from the hardware, and the sizes do not rise with it: code 2 is 144 KB and
// code 3 is 1 KB.
constexpr uint16_t kReceiveBufferKb[] = {36, 72, 144, 1, 2, 4, 8, 16, 35, 70, 140};

// Each row becomes one register write with the index above the value, so index 0x01 with value
// 0x78 writes 0x178. The rows run in the order given.
constexpr struct {
    uint32_t Register;
    uint8_t Index;
    uint8_t Value;
} kResetScript[] = {
    // clang-format off
    {DOVRA_K365_SERDES_CONTROL, 0x00, 0x0C},
    {DOVRA_K365_SERDES_CONTROL, 0x01, 0x78},
    {DOVRA_K365_SERDES_CONTROL, 0x1B, 0x23},
    {DOVRA_K365_SERDES_CONTROL, 0x23, 0x15},
    {CLOCK_CONTROL, 0x14, 0x00},
    {CLOCK_CONTROL, 0x10, 0x00},
    {PCIE_LANE_CONTROL, 0x00, 0xEC},
    {PCIE_LANE_CONTROL, 0x61, 0xDF},
    {PCIE_LANE_CONTROL, 0x34, 0x05},
    {PCIE_LANE_CONTROL, 0x2F, 0x81},
    {SERDES_CLOCK_CONTROL, 0x02, 0x47},
    {SERDES_CLOCK_CONTROL, 0x14, 0x00},
    {SERDES_CLOCK_CONTROL, 0x10, 0x00},
    // clang-format on
};

// Without an NVM it never comes, and the port is of use all the same.
void WaitForLoad(dovra_hw* hw, const char* function = __builtin_FUNCTION()) {
    (void)dovra_fail(dovra_get_auto_rd_done_generic(hw), "Auto Read Done did not complete",
                     function);
}

// The repeats write the same value, so extra ones do no harm where the first has already arrived.
// One flush after the last is enough.
void WriteVlanEntry(dovra_hw* hw, uint32_t index, uint32_t value) {
    for (uint32_t repeat = 0; repeat < kVlanWriteRepeats; ++repeat)
        dovra_write_reg_array(hw, DOVRA_VLAN_TABLE, index, value);
    dovra_flush(hw);
}

// The controls are ORed together, so a single queue that is still enabled makes the result false.
bool AreReceiveQueuesOff(dovra_hw* hw) {
    uint32_t controls = 0;
    for (const uint32_t reg : RECEIVE_QUEUE_CONTROLS) controls |= dovra_read_reg(hw, reg);
    return (controls & RECEIVE_QUEUE_ENABLE) == 0;
}

// 0: the type has none.
uint32_t TransmitSwitchOf(const dovra_hw* hw) {
    if (hw->mac.type == dovra_K366) return TX_SWITCH_OF_K366;
    return hw->mac.type == dovra_K475 || hw->mac.type == dovra_K476 ? TX_SWITCH_OF_K475 : 0;
}

void Switch(dovra_hw* hw, uint32_t reg, uint32_t bit, bool on) {
    (on ? dovra_set_reg_bits : dovra_clear_reg_bits)(hw, reg, bit);
}

}  // namespace

// Neither a bus master that does not stop nor a load that does not finish ends the reset; both are
// only traced.
dovra_status dovra_reset_hw_K365(dovra_hw* hw) {
    VekTraceEntry();
    dovra_look_for_module_K365(hw);
    dovra_stop_bus_master(hw);
    (void)dovra_set_pcie_completion_timeout(hw);
    dovra_stop_traffic(hw);
    VekDelayMilliseconds(kDrainMs);

    // Read after the bus master was stopped, so the bit that stops it is written back along with
    // the reset: a register that held 40 gets 4000044.
    const uint32_t control = dovra_read_reg(hw, DOVRA_CTRL);
    dovra_trace("Issuing a global reset to MAC");
    dovra_write_reg(hw, DOVRA_CTRL, control | DOVRA_CTRL_RESET);
    WaitForLoad(hw);
    if ((dovra_read_reg(hw, DOVRA_EECD) & DOVRA_K365_EECD_NVM_PRESENT) == 0)
        (void)dovra_reset_init_script_K365(hw);
    // The reset came after the first masking, so the interrupts are masked and acknowledged once
    // more.
    dovra_silence_interrupts(hw);
    return dovra_check_alt_mac_addr_generic(hw);
}

// Differs from the K365 reset in leaving the completion time-out alone, running no script and
// restoring MDICNFG from the NVM.
dovra_status dovra_reset_hw_K330(dovra_hw* hw) {
    VekTraceEntry();
    dovra_look_for_module_K365(hw);
    // Read before the bus master is stopped, so the stop bit is not written back with the reset: a
    // register that held 40 gets 4000040.
    const uint32_t control = dovra_read_reg(hw, DOVRA_CTRL);
    dovra_stop_bus_master(hw);
    dovra_stop_traffic(hw);
    VekDelayMilliseconds(kDrainMs);

    dovra_write_reg(hw, DOVRA_CTRL, control | DOVRA_CTRL_RESET);
    if (hw->device_id != VEK_DEVICE_K330_K2) dovra_flush(hw);  // that one takes no read now
    // The port needs this pause before WaitForLoad starts to poll it.
    VekDelayMilliseconds(kAfterResetMs);
    WaitForLoad(hw);
    dovra_write_reg(hw, DOVRA_STATUS, STATUS_RESET_SEEN);
    dovra_silence_interrupts(hw);
    (void)dovra_fail(dovra_reset_mdicnfg_K330(hw), "Could not reset MDICNFG based on EEPROM");
    return dovra_check_alt_mac_addr_generic(hw);
}

// Chooses 10 ms only where the time-out field is 0 and the port lacks capability version 2; a
// field that is already set stays. Resending is switched off in every case. So 10000 becomes 1000,
// 12000 becomes 2000 and 50000 becomes 40000.
dovra_status dovra_set_pcie_completion_timeout(dovra_hw* hw) {
    VekTraceEntry();
    uint32_t control = dovra_read_reg(hw, DOVRA_PCIE_CONTROL);
    if (GetBits(control, PCIE_TIME_OUT) == 0 && (control & PCIE_CAPABILITY_VERSION_2) == 0)
        control = PutBits(control, PCIE_TIME_OUT, PCIE_TIME_OUT_10_MS);
    dovra_write_reg(hw, DOVRA_PCIE_CONTROL, control & ~PCIE_TIME_OUT_RESEND);
    return DOVRA_SUCCESS;
}

dovra_status dovra_reset_init_script_K365(dovra_hw* hw) {
    VekTraceEntry();
    if (hw->mac.type != dovra_K365) return DOVRA_SUCCESS;
    dovra_trace("Running reset init script for K365");
    for (const auto& step : kResetScript)
        (void)dovra_write_8bit_ctrl_reg_generic(hw, step.Register, step.Index, step.Value);
    return DOVRA_SUCCESS;
}

// Expects a port that has been reset. The VLAN table is cleared through the function table, so
// that types which need repeated writes get them. A failure to prepare the identification LED is
// not returned.
dovra_status dovra_init_hw_K365(dovra_hw* hw) {
    VekTraceEntry();
    dovra_prepare_id_led(hw);
    dovra_trace("Initializing the IEEE VLAN");
    hw->mac.ops.clear_vfta(hw);
    dovra_init_rx_addrs_generic(hw, hw->mac.rar_entry_count);
    dovra_zero_multicast_table(hw, /*flush_each=*/false);
    dovra_trace("Zeroing the UTA");
    for (uint32_t index = 0; index < hw->mac.uta_reg_count; ++index)
        dovra_write_reg_array(hw, UNICAST_TABLE, index, 0);

    // The status is kept rather than returned at once, so the counters are cleared even when the
    // link could not be set up. They come last so that nothing counted during the set-up remains.
    const dovra_status status = hw->mac.ops.setup_link(hw);
    hw->dev_spec.K365.mtu = kMtu;
    dovra_clear_hw_cntrs_K365(hw);
    return status;
}

// The alternate address has to be looked for first, since that step puts it into the port's
// address register, from which the second step then reads.
dovra_status dovra_read_mac_addr_K365(dovra_hw* hw) {
    VekTraceEntry();
    const dovra_status status = dovra_check_alt_mac_addr_generic(hw);
    return status != DOVRA_SUCCESS ? status : dovra_read_mac_addr_generic(hw);
}

void dovra_clear_hw_cntrs_K365(dovra_hw* hw) {
    VekTraceEntry();
    dovra_clear_counters_up_to(hw, DOVRA_COUNTERS::INTERRUPTS);
    for (const uint32_t counter : kHostCounters) dovra_read_reg(hw, counter);
    // This counter belongs to the PCS and is read only on ports that use it.
    if (dovra_uses_pcs_K365(hw)) dovra_read_reg(hw, CODE_VIOLATION_COUNTER);
}

void dovra_clear_vfta_k475(dovra_hw* hw) {
    VekTraceEntry();
    for (uint32_t index = 0; index < DOVRA_VLAN_TABLE_WORDS; ++index) WriteVlanEntry(hw, index, 0);
}

void dovra_write_vfta_k475(dovra_hw* hw, uint32_t index, uint32_t value) {
    VekTraceEntry();
    WriteVlanEntry(hw, index, value);
}

// Turns the queues off, lets the receiver throw away what the FIFO holds, and then puts every
// register back. The one lasting change is the IPv6 extension bit in the filter control, which is
// set on all types, even when the flush itself is skipped.
void dovra_rx_fifo_flush_K365(dovra_hw* hw) {
    VekTraceEntry();
    const uint32_t filters = dovra_read_reg(hw, FILTER_CONTROL) | FILTER_CONTROL_NO_IPV6_EXTENSIONS;
    dovra_write_reg(hw, FILTER_CONTROL, filters);
    if (hw->mac.type != dovra_K365) return;
    if ((dovra_read_reg(hw, DOVRA_MANC) & DOVRA_MANC_RECEIVE_ENABLED) == 0) return;

    uint32_t queues[std::size(RECEIVE_QUEUE_CONTROLS)] = {};
    for (size_t queue = 0; queue < std::size(queues); ++queue) {
        // The whole control is saved, not just the enable bit, so a queue that was off before is
        // not turned on afterwards.
        queues[queue] = dovra_read_reg(hw, RECEIVE_QUEUE_CONTROLS[queue]);
        dovra_write_reg(hw, RECEIVE_QUEUE_CONTROLS[queue], queues[queue] & ~RECEIVE_QUEUE_ENABLE);
    }
    if (!VekPoll(POLL_ORDER::PAUSE_THEN_READ, kQueueReads, kQueuePauseUs,
                 [&] { return AreReceiveQueuesOff(hw); })) {
        // A queue that does not stop is only reported, and the flush goes on.
        dovra_trace("Queue disable timed out after 10ms");
    }

    // With a limit of 0 every frame is too long, so the running receiver drops them all.
    dovra_write_reg(hw, FILTER_CONTROL, filters & ~FILTER_CONTROL_LONG_PACKETS);
    // The old limit must be read before the 0 is written, as it is put back at the end.
    const uint32_t longest = dovra_read_reg(hw, LONGEST_PACKET);
    dovra_write_reg(hw, LONGEST_PACKET, 0);
    const uint32_t control = dovra_read_reg(hw, DOVRA_RCTL);
    const uint32_t dropping =
        (control & ~(RCTL_ENABLE | RCTL_STORE_BAD_PACKETS)) | RCTL_LONG_PACKETS;
    // The receiver is off in the first write and on in the second, so it starts with the new
    // settings. A control of 8006 gives 8020 and then 8022.
    dovra_write_reg(hw, DOVRA_RCTL, dropping);
    dovra_write_reg(hw, DOVRA_RCTL, dropping | RCTL_ENABLE);
    // Makes sure that the writes have reached the port before the waiting time begins.
    dovra_flush(hw);
    VekDelayMilliseconds(kFifoDrainMs);

    for (size_t queue = 0; queue < std::size(queues); ++queue)
        dovra_write_reg(hw, RECEIVE_QUEUE_CONTROLS[queue], queues[queue]);
    // The queues are back by now. The receiver gets its old control next, and the normal length
    // limit and filters follow once that write is flushed.
    dovra_write_reg(hw, DOVRA_RCTL, control);
    dovra_flush(hw);
    dovra_write_reg(hw, LONGEST_PACKET, longest);
    dovra_write_reg(hw, FILTER_CONTROL, filters);
    // Reading clears them, so the frames thrown away here do not show up as errors in the
    // statistics.
    for (const uint32_t counter : kCountersOfDroppedFrames) dovra_read_reg(hw, counter);
}

// A set bit turns on the check for that pool, in both the address and the VLAN field. Pool 3 gives
// F7 in each, so F7F7 in all; a pool of 8 or more exempts none and gives FFFF. Turning the checks
// off clears both fields and leaves the loopback bit as it is.
void dovra_set_spoof_check_pf(dovra_hw* hw, bool enable, uint32_t pool) {
    VekTraceEntry();
    const uint32_t reg = TransmitSwitchOf(hw);
    if (reg == 0) return;
    const uint32_t own = pool < kPools ? 1u << pool : 0;
    const uint32_t checked = enable ? ~own : 0;
    const uint32_t value = PutBits(dovra_read_reg(hw, reg), TX_SWITCH_ADDRESS_CHECKS, checked);
    dovra_write_reg(hw, reg, PutBits(value, TX_SWITCH_VLAN_CHECKS, checked));
}

void dovra_set_vm_loopback_pf(dovra_hw* hw, bool enable) {
    VekTraceEntry();
    const uint32_t reg = TransmitSwitchOf(hw);
    if (reg != 0) Switch(hw, reg, TX_SWITCH_LOOPBACK, enable);
}

// Unlike the two functions above, this one writes its register on every type.
void dovra_set_vm_replication_pf(dovra_hw* hw, bool enable) {
    VekTraceEntry();
    Switch(hw, VIRTUALISATION_CONTROL, VIRTUALISATION_REPLICATION, enable);
}

uint16_t dovra_rx_buffer_size_K330(uint32_t code) {
    return code < std::size(kReceiveBufferKb) ? kReceiveBufferKb[code] : 0;
}
