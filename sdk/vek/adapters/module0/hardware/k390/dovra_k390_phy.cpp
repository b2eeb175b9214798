/*
 * Sets up the copper link and refits the interconnect to the speed and duplex that result. Setup
 * goes from the interconnect's timeouts to the PHY's wiring and idle settings, and ends in the
 * generic link setup. Later, the link-up code reads speed and duplex and adjusts the interconnect,
 * the packet gap and the PHY's own interconnect mode together. Interconnect accesses take and
 * release their resource at each call, so the routines here hold none in between.
 */
#include "module0/hardware/k390/dovra_k390_phy.h"

#include <iterator>

#include "module0/hardware/common/dovra_glue.h"
#include "module0/hardware/common/dovra_link.h"
#include "module0/hardware/common/dovra_start_up.h"
#include "module0/hardware/k390/dovra_k390_access.h"
#include "module0/hardware/phy/dovra_copper_link.h"
#include "module0/hardware/phy/dovra_phy.h"
#include "module0/hardware/phy/dovra_phy_power.h"
#include "module0/hardware/phy/dovra_phy_registers.h"

namespace {

constexpr uint32_t CTRL_EXT_LINK_MODE = 0x00C0'0000;

constexpr uint32_t TIPG = 0x0410;
constexpr BIT_FIELD TIPG_TRANSMIT_GAP = Bits(9, 0);
constexpr uint32_t kGapAt1000 = 8;
constexpr uint32_t kGapBelow1000 = 9;
constexpr uint16_t kHalfDuplexControlBelow1000 = 0x0004;
constexpr uint16_t kLongestTimeouts = 0xFFFF;

// Register 16 has the crossover and polarity fields of an M88.
constexpr uint32_t K273_CONTROL_2 = 26;
constexpr BIT_FIELD K273_CONTROL_2_REVERSE_AUTONEG = Bits(13, 13);

constexpr uint32_t K273_MAC_CONTROL = dovra_phy_offset(2, 21);
constexpr BIT_FIELD K273_MAC_CONTROL_CARRIER_ON_TX = Bits(4, 4);
constexpr BIT_FIELD K273_MAC_CONTROL_TX_CLOCK = Bits(2, 0);
constexpr uint32_t K273_TX_CLOCK_FOR_10 = 4;
constexpr uint32_t K273_TX_CLOCK_FOR_100 = 5;
constexpr uint32_t K273_TX_CLOCK_FOR_1000 = 7;

constexpr uint32_t K273_DISTANCE = dovra_phy_offset(5, 26);
constexpr BIT_FIELD K273_DISTANCE_INDEX = Bits(2, 0);

constexpr uint32_t K273_VLSK_MODE = dovra_phy_offset(193, 16);
constexpr BIT_FIELD K273_VLSK_MODE_PASS_FALSE_CARRIER = Bits(11, 11);

constexpr uint32_t K273_POWER = dovra_phy_offset(193, 20);
constexpr BIT_FIELD K273_POWER_ELECTRICAL_IDLE = Bits(0, 0);

constexpr uint32_t K273_IN_BAND = dovra_phy_offset(194, 18);
constexpr BIT_FIELD K273_IN_BAND_NO_PADDING = Bits(4, 4);

// Of phy.mdix_mode and mac.forced_speed_duplex.
constexpr uint8_t kStraight = 1;
constexpr uint8_t kCrossed = 2;
// Covers the two lowest mode bits: 0x1 and 0x2 count as 10, while 0x4 and 0x8 fall through to 100.
constexpr uint8_t kAny10 = 0x03;

constexpr uint32_t kResetUs = 1;
constexpr uint32_t kLinkPolls = 20;
constexpr uint32_t kLinkPauseUs = 100'000;
constexpr uint32_t kSteadyReadAttempts = 5;

// Metres.
constexpr struct {
    uint16_t Min;
    uint16_t Max;
} kCableLengths[] = {{0, 60}, {60, 115}, {115, 150}, {150, 180}, {150, 180}, {60, 255}};

// Polls up to 20 times with 100 ms between polls, and resets the DSP for a second round only if
// the first finds no link. The second result is not passed on: a link that stays down still gives
// success, so a forced port can be set up without a partner.
dovra_status WaitForForcedLink(dovra_hw* hw) {
    bool link = false;
    dovra_status status = dovra_phy_has_link_generic(hw, kLinkPolls, kLinkPauseUs, &link);
    if (status == DOVRA_SUCCESS && !link) status = dovra_phy_reset_dsp_generic(hw);
    if (status != DOVRA_SUCCESS) return status;
    return dovra_phy_has_link_generic(hw, kLinkPolls, kLinkPauseUs, &link);
}

// Sets the carrier bit in the same update as the clock: on an otherwise clear register, clock 4
// gives 0x14 and clock 7 gives 0x17.
dovra_status SetTransmitClock(dovra_hw* hw, uint32_t clock) {
    return dovra_update_phy_reg(
        hw, K273_MAC_CONTROL,
        {{K273_MAC_CONTROL_TX_CLOCK, clock}, {K273_MAC_CONTROL_CARRIER_ON_TX, 1}});
}

// The default argument is evaluated at the call, so a failed reset is reported under the caller's
// name. Mode values other than 1 and 2 select automatic crossover. The reset comes last because
// the PHY takes up new crossover and clock settings only with a software reset.
dovra_status SetWiring(dovra_hw* hw, const char* function = __builtin_FUNCTION()) {
    dovra_status status = SetTransmitClock(hw, K273_TX_CLOCK_FOR_1000);
    if (status != DOVRA_SUCCESS) return status;
    uint32_t crossover = DOVRA_M88_AUTOMATIC;
    if (hw->phy.mdix_mode == kStraight) crossover = DOVRA_M88_STRAIGHT;
    if (hw->phy.mdix_mode == kCrossed) crossover = DOVRA_M88_CROSSED;
    status =
        dovra_update_phy_reg(hw, DOVRA_M88_CONTROL,
                             {{DOVRA_M88_CONTROL_CROSSOVER, crossover},
                              {DOVRA_M88_CONTROL_POLARITY_OFF, hw->phy.polarity_correction_off}});
    if (status != DOVRA_SUCCESS) return status;
    return dovra_fail(hw->phy.ops.phy_sw_reset(hw), "Error Resetting the PHY", function);
}

// Management firmware that runs has set these two registers up for itself.
dovra_status AllowElectricalIdle(dovra_hw* hw) {
    uint16_t power = 0;
    dovra_status status = hw->phy.ops.read_reg(hw, K273_POWER, &power);
    // One exit for two cases: `status` is the error after a failed read, and success in management
    // mode.
    if (status != DOVRA_SUCCESS || hw->mac.ops.check_mng_mode(hw)) return status;
    status = hw->phy.ops.write_reg(hw, K273_POWER, PutBits(power, K273_POWER_ELECTRICAL_IDLE, 1));
    if (status != DOVRA_SUCCESS) return status;
    return dovra_update_phy_reg(hw, K273_VLSK_MODE, {{K273_VLSK_MODE_PASS_FALSE_CARRIER, 0}});
}

// A single read of this register cannot be trusted.
dovra_status ReadSteadyMode(dovra_hw* hw, uint16_t* mode) {
    // Reads in pairs, up to five of them, until both values agree or a read fails. If no pair
    // agrees, the caller gets the first value of the fifth pair, with success.
    for (uint32_t attempt = 0; attempt < kSteadyReadAttempts; ++attempt) {
        uint16_t again = 0;
        dovra_status status = hw->phy.ops.read_reg(hw, K273_VLSK_MODE, mode);
        if (status == DOVRA_SUCCESS) status = hw->phy.ops.read_reg(hw, K273_VLSK_MODE, &again);
        if (status != DOVRA_SUCCESS || *mode == again) return status;
    }
    return DOVRA_SUCCESS;
}

// Adjusts the MAC side first, then the PHY. Below 1000 the interconnect register gets 4 and the
// packet gap 9; at 1000 they get 0 and 8. Bit 11 of the PHY's mode is set for half duplex and
// cleared otherwise.
dovra_status ConfigureInterconnect(dovra_hw* hw, bool gigabit, bool half_duplex) {
    dovra_status status = dovra_write_vlsk_reg_k390(hw, K390_VLSK_HALF_DUPLEX,
                                                    gigabit ? 0 : kHalfDuplexControlBelow1000);
    if (status != DOVRA_SUCCESS) return status;
    dovra_set_packet_gap_k390(hw, gigabit);
    uint16_t mode = 0;
    status = ReadSteadyMode(hw, &mode);
    if (status != DOVRA_SUCCESS) return status;
    return hw->phy.ops.write_reg(hw, K273_VLSK_MODE,
                                 PutBits(mode, K273_VLSK_MODE_PASS_FALSE_CARRIER, half_duplex));
}

}  // namespace

dovra_status dovra_setup_copper_link_k390(dovra_hw* hw) {
    VekTraceEntry();
    dovra_let_phy_lead_link(hw);
    dovra_status status = dovra_write_vlsk_reg_k390(hw, K390_VLSK_TIMEOUTS, kLongestTimeouts);
    if (status != DOVRA_SUCCESS) return status;
    status = dovra_set_vlsk_bits_k390(hw, K390_VLSK_PARAMETERS, K390_VLSK_PARAMETERS_MOST_POLLS);
    if (status != DOVRA_SUCCESS) return status;
    status = dovra_set_vlsk_bits_k390(hw, K390_VLSK_IN_BAND, K390_VLSK_IN_BAND_NO_PADDING);
    if (status != DOVRA_SUCCESS) return status;
    // The PHY is prepared before the generic setup, because that one starts the negotiation.
    status = dovra_copper_link_setup_k273_k390(hw);
    if (status != DOVRA_SUCCESS) return status;
    return dovra_setup_copper_link_generic(hw);
}

dovra_status dovra_copper_link_setup_k273_k390(dovra_hw* hw) {
    VekTraceEntry();
    // Disabling link setup skips only the wiring and its reset; the settings below are still
    // written.
    dovra_status status = hw->phy.link_setup_disabled ? DOVRA_SUCCESS : SetWiring(hw);
    if (status != DOVRA_SUCCESS) return status;
    status = dovra_write_vlsk_reg_k390(hw, K390_VLSK_FIFO, K390_VLSK_FIFO_BYPASS);
    if (status != DOVRA_SUCCESS) return status;
    status = dovra_set_vlsk_bits_k390(hw, K390_VLSK_MODE, K390_VLSK_MODE_ELECTRICAL_IDLE);
    if (status != DOVRA_SUCCESS) return status;
    status = dovra_update_phy_reg(hw, K273_CONTROL_2, {{K273_CONTROL_2_REVERSE_AUTONEG, 0}});
    if (status != DOVRA_SUCCESS) return status;
    dovra_clear_reg_bits(hw, DOVRA_CTRL_EXT, CTRL_EXT_LINK_MODE);
    status = AllowElectricalIdle(hw);
    if (status != DOVRA_SUCCESS) return status;
    return dovra_update_phy_reg(hw, K273_IN_BAND, {{K273_IN_BAND_NO_PADDING, 1}});
}

dovra_status dovra_phy_force_speed_duplex_k390(dovra_hw* hw) {
    VekTraceEntry();
    const dovra_phy_ops& ops = hw->phy.ops;
    if (ops.read_reg == nullptr) return DOVRA_SUCCESS;
    uint16_t value = 0;
    // Automatic crossover has to be off once the speed is forced, so the PHY is pinned to
    // straight, whatever `mdix_mode` asks for.
    dovra_status status = dovra_update_phy_reg(
        hw, DOVRA_M88_CONTROL, {{DOVRA_M88_CONTROL_CROSSOVER, DOVRA_M88_STRAIGHT}}, &value);
    if (status != DOVRA_SUCCESS) return status;
    VekDebugPrint(VEK_TRACE_HARDWARE_CODE, "%s: K273 PSCR: %X\n", __func__, value);

    status = ops.read_reg(hw, DOVRA_MII_CONTROL, &value);
    if (status != DOVRA_SUCCESS) return status;
    (void)dovra_phy_force_speed_duplex_setup(hw, &value);
    // The forced settings go out in the same write as the reset bit. For 100 full duplex that is
    // 0xA100: 0x8000 for the reset, 0x2000 for the speed and 0x0100 for the duplex.
    status = ops.write_reg(hw, DOVRA_MII_CONTROL, PutBits(value, DOVRA_MII_CONTROL_RESET, 1));
    if (status != DOVRA_SUCCESS) return status;
    VekDelayMicroseconds(kResetUs);

    if (hw->phy.wait_for_link) {
        dovra_trace("Waiting for forced speed/duplex link on K273 phy.");
        status = WaitForForcedLink(hw);
        if (status != DOVRA_SUCCESS) return status;
    }
    // Replaces the clock for 1000 that SetWiring chose, and comes after the reset above.
    return SetTransmitClock(
        hw, hw->mac.forced_speed_duplex & kAny10 ? K273_TX_CLOCK_FOR_10 : K273_TX_CLOCK_FOR_100);
}

dovra_status dovra_cfg_on_link_up_k390(dovra_hw* hw) {
    VekTraceEntry();
    if (hw->phy.media_type != dovra_media_copper) return DOVRA_SUCCESS;
    uint16_t speed = 0;
    uint16_t duplex = 0;
    const dovra_status status = dovra_get_speed_and_duplex_copper_generic(hw, &speed, &duplex);
    if (status != DOVRA_SUCCESS) return status;
    return speed == 1000 ? dovra_cfg_vlsk_1000_k390(hw) : dovra_cfg_vlsk_10_100_k390(hw, duplex);
}

dovra_status dovra_cfg_vlsk_10_100_k390(dovra_hw* hw, uint16_t duplex) {
    VekTraceEntry();
    return ConfigureInterconnect(hw, /*gigabit=*/false, duplex == DOVRA_HALF_DUPLEX);
}

dovra_status dovra_cfg_vlsk_1000_k390(dovra_hw* hw) {
    VekTraceEntry();
    return ConfigureInterconnect(hw, /*gigabit=*/true, /*half_duplex=*/false);
}

void dovra_set_packet_gap_k390(dovra_hw* hw, bool gigabit) {
    // Only the low ten bits change: 0xFFFFFFFF becomes 0xFFFFFC08 at 1000.
    const uint32_t gaps = dovra_read_reg(hw, TIPG);
    dovra_write_reg(hw, TIPG,
                    PutBits(gaps, TIPG_TRANSMIT_GAP, gigabit ? kGapAt1000 : kGapBelow1000));
}

dovra_status dovra_get_cable_length_k390(dovra_hw* hw) {
    VekTraceEntry();
    dovra_phy_info& phy = hw->phy;
    if (phy.ops.read_reg == nullptr) return DOVRA_SUCCESS;
    uint16_t distance = 0;
    const dovra_status status = phy.ops.read_reg(hw, K273_DISTANCE, &distance);
    if (status != DOVRA_SUCCESS) return status;
    const uint16_t index = GetBits(distance, K273_DISTANCE_INDEX);
    // The field is three bits wide and the table has six entries, so 6 and 7 fail here and leave
    // the lengths from an earlier call in place.
    if (index >= std::size(kCableLengths)) return DOVRA_FAIL_PHY;
    phy.cable_length_min = kCableLengths[index].Min;
    phy.cable_length_max = kCableLengths[index].Max;
    // The sum is formed as an int and the half rounded down, so 60 and 255 give 157.
    phy.cable_length = (phy.cable_length_min + phy.cable_length_max) / 2;
    return DOVRA_SUCCESS;
}

dovra_status dovra_get_cfg_done_k390(dovra_hw* hw) {
    VekTraceEntry();
    return dovra_wait_for_port_configuration(hw, hw->bus.func == 1 ? 1 : 0);
}

void dovra_power_down_phy_k390(dovra_hw* hw) {
    // Success from `check_reset_block` means that nothing blocks a reset; it is asked only when
    // management mode is off.
    if (hw->mac.ops.check_mng_mode(hw) || hw->phy.ops.check_reset_block(hw) != DOVRA_SUCCESS)
        return;
    dovra_phy_copper_power_down(hw);
}
