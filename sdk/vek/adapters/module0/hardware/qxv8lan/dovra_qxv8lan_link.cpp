/*
 * Brings up the copper link of a chipset LAN and retunes MAC, PHY, interconnect and platform when
 * that link changes. Set-up settles the flow-control mode, lets the PHY pick the speed, configures
 * the PHY, hands over to the generic link set-up and then programs the pause timing. Afterwards
 * the link check does the work: while mac.get_link_status is set it runs FollowLinkChange with or
 * without a link, and FollowLinkUp once there is one. Both choose their steps by MAC and PHY type
 * and stop at the first failure. Accessors ending in _locked rely on a caller having taken the
 * software flag or the PHY semaphore.
 */
#include "module0/hardware/qxv8lan/dovra_qxv8lan_link.h"

#include <algorithm>

#include "module0/hardware/common/dovra_flow_control.h"
#include "module0/hardware/common/dovra_glue.h"
#include "module0/hardware/common/dovra_link.h"
#include "module0/hardware/phy/dovra_copper_link.h"
#include "module0/hardware/phy/dovra_phy_access.h"
#include "module0/hardware/phy/dovra_phy_power.h"
#include "module0/hardware/phy/dovra_phy_status.h"
#include "module0/hardware/qxv8lan/dovra_qxv8lan_firmware.h"
#include "module0/hardware/qxv8lan/dovra_qxv8lan_phy_reset.h"
#include "module0/hardware/qxv8lan/dovra_qxv8lan_registers.h"
#include "module0/hardware/qxv8lan/dovra_qxv8lan_workarounds.h"

namespace {

constexpr uint32_t CTRL_EXT_SPEED_BYPASS = 0x8000;

constexpr uint32_t BEACON = 0x0024;
constexpr BIT_FIELD BEACON_DURATION = Bits(2, 0);

constexpr uint32_t OBFF_CONTROL = 0x00F0;
constexpr BIT_FIELD OBFF_CONTROL_TIMER = Bits(31, 16);  // microseconds
constexpr uint32_t OBFF_CONTROL_ENABLED = 0x1001;
constexpr uint32_t OBFF_HIGH_WATER = 0x00F4;
constexpr BIT_FIELD OBFF_HIGH_WATER_KB = Bits(4, 0);
// Not a register field: it cuts the interval out of the `throttle` argument of
// dovra_set_obff_timer_zwb_dmk and drops the bits above it.
constexpr BIT_FIELD THROTTLE_INTERVAL = Bits(19, 0);

constexpr uint32_t LTR = 0x00F8;
constexpr uint32_t LTR_REQUIRED = 0x8000'8000;  // for both codes
constexpr uint32_t LTR_SEND = 0x4000'0000;
constexpr BIT_FIELD LTR_NO_SNOOP_CODE = Bits(28, 16);
constexpr BIT_FIELD LTR_SNOOP_CODE = Bits(12, 0);
constexpr BIT_FIELD LTR_CODE_SCALE = Bits(12, 10);  // powers of 32
constexpr BIT_FIELD LTR_CODE_VALUE = Bits(9, 0);
// The scale field has three bits and could hold 7, but EncodeLatency refuses more than 5. The
// longest time it encodes is therefore 1023 * 32^5 ns, about 34 seconds.
constexpr uint32_t LTR_LARGEST_SCALE = 5;
constexpr uint32_t PCI_LONGEST_SNOOP_LATENCY = 0xA8;
constexpr uint32_t PCI_LONGEST_NO_SNOOP_LATENCY = 0xAA;

constexpr uint32_t PACKET_GAP = 0x0410;
constexpr BIT_FIELD PACKET_GAP_TRANSMIT = Bits(9, 0);
constexpr uint32_t PCIE_ANALOG = 0x0F18;
constexpr BIT_FIELD PCIE_ANALOG_K1 = Bits(31, 31);
constexpr uint32_t FC_REFRESH_THRESHOLD = 0x5F40;

constexpr uint32_t INTERCONNECT_TIMEOUTS = 4;
constexpr uint16_t INTERCONNECT_LONGEST_TIMEOUTS = 0xFFFF;
constexpr uint32_t INTERCONNECT_K1 = 7;
constexpr BIT_FIELD INTERCONNECT_K1_ENABLED = Bits(1, 1);
constexpr uint32_t INTERCONNECT_IN_BAND = 9;
constexpr uint16_t INTERCONNECT_IN_BAND_MOST_POLLS = 0x3F;

constexpr BIT_FIELD MII_ABILITY_100_FULL = Bits(8, 8);
constexpr BIT_FIELD K367_STATUS_NEGOTIATED = Bits(12, 12);
constexpr BIT_FIELD K367_STATUS_LINK = Bits(6, 6);
constexpr uint32_t PYM_PAUSE_TIME = dovra_phy_offset(769, 27);
constexpr uint32_t PYM_IN_BAND = dovra_phy_offset(770, 18);
constexpr BIT_FIELD PYM_IN_BAND_TIMEOUT = Bits(13, 8);
// ChooseK1 writes one of these two values whole. They differ in bit 14 alone, which is set while
// there is no link.
constexpr uint16_t PYM_DIAGNOSTICS_WITH_LINK = 0x0100;
constexpr uint16_t PYM_DIAGNOSTICS_WITHOUT_LINK = 0x4100;
constexpr uint32_t PYM_CLOCK_TIMER = dovra_phy_offset(772, 28);
constexpr BIT_FIELD PYM_CLOCK_TIMER_VALUE = Bits(10, 0);
constexpr uint16_t PYM_TRANSMIT_FIFO_BELOW_1000 = 0xC023;
constexpr uint32_t PYM_TRANSMIT_FIFO_LEAST_GAP_AT_1000 = 0x18;

constexpr uint16_t K369_EMI_RECEIVER = 0x3412;  // 0 at 10 Mb/s half duplex, else 1
constexpr uint16_t K467_EMI_RECEIVER = 0xB20C;
constexpr uint16_t K369_EMI_LPI = 0x4412;
constexpr BIT_FIELD K369_EMI_LPI_CLOCK_STOP = Bits(2, 2);

// EMI addresses of the same three EEE registers in two kinds of PHY, so that SetUpEee and
// AgreeOnEee need one code path for both.
struct EEE_REGISTERS {
    uint16_t Advertisement;
    uint16_t PartnerAbility;
    uint16_t Status;  // cleared by reading
};
constexpr EEE_REGISTERS kK369Eee = {0x040E, 0x040F, 0x182E};
constexpr EEE_REGISTERS kK467Eee = {K467_EMI_EEE_ADVERTISEMENT, 0x8002, 0x9401};

constexpr uint32_t kUsualGap = 0x08;
constexpr uint32_t kRqkGapBelow1000 = 0x0C;  // at full duplex
constexpr uint32_t kGapAt10Half = 0xFF;
constexpr uint32_t kClockTimerAt1000 = 250;
constexpr uint32_t kClockTimerBelow1000 = 1'000;
constexpr uint32_t kDmkBeacon = 7;
constexpr uint32_t kZwb2BeaconAt10 = 3;
constexpr uint32_t kInBandTimeoutAt100 = 5;
constexpr uint32_t kInBandTimeoutAt10 = 50;
constexpr uint32_t kLastRevisionWithShortTimeout = 5;
constexpr uint32_t kK1SettleUs = 20;
constexpr uint32_t kK1OffUs = 10;
constexpr uint8_t kMdixStraight = 1;
constexpr uint8_t kMdixCrossed = 2;

// Reads first so that the neighbouring fields survive: a gap of 8 put into 0xFFF at PACKET_GAP
// gives 0xC08.
void PutField(dovra_hw* hw, uint32_t reg, BIT_FIELD field, uint32_t bits) {
    dovra_write_reg(hw, reg, PutBits(dovra_read_reg(hw, reg), field, bits));
}

// ---- Set-up

void LetPhyChooseSpeed(dovra_hw* hw) {
    // Both force bits have to go, or the MAC would hold to its own speed and duplex whatever the
    // PHY negotiates. A control value of 0x1800, with both forced, becomes 0x40.
    const uint32_t control = dovra_read_reg(hw, DOVRA_CTRL) | DOVRA_CTRL_SET_LINK_UP;
    dovra_write_reg(hw, DOVRA_CTRL, control & ~(DOVRA_CTRL_FORCE_SPEED | DOVRA_CTRL_FORCE_DUPLEX));
}

// The timeout register is replaced whole, while the in-band register only has its low six bits
// raised, hence the read. If that read fails, nothing is written to it.
dovra_status RelaxInterconnectTimeouts(dovra_hw* hw) {
    dovra_status status =
        dovra_write_vlsk_reg_generic(hw, INTERCONNECT_TIMEOUTS, INTERCONNECT_LONGEST_TIMEOUTS);
    uint16_t in_band = 0;
    if (status == DOVRA_SUCCESS)
        status = dovra_read_vlsk_reg_generic(hw, INTERCONNECT_IN_BAND, &in_band);
    if (status != DOVRA_SUCCESS) return status;
    return dovra_write_vlsk_reg_generic(hw, INTERCONNECT_IN_BAND,
                                        in_band | INTERCONNECT_IN_BAND_MOST_POLLS);
}

// Any mode but straight (1) and crossed (2), zero included, leaves the choice to the PHY. The
// forced bit is then left as it was, so 0x40 becomes 0xC0; with mode 1 both bits are cleared.
dovra_status SetYalCrossover(dovra_hw* hw) {
    const uint8_t mode = hw->phy.mdix_mode;
    if (mode != kMdixStraight && mode != kMdixCrossed) {
        return dovra_update_phy_reg(hw, DOVRA_YAL_CROSSOVER, {{DOVRA_YAL_CROSSOVER_AUTOMATIC, 1}});
    }
    return dovra_update_phy_reg(
        hw, DOVRA_YAL_CROSSOVER,
        {{DOVRA_YAL_CROSSOVER_AUTOMATIC, 0}, {DOVRA_YAL_CROSSOVER_FORCED, mode == kMdixCrossed}});
}

// A PHY type without a branch here, such as K467, needs no preparation and counts as success.
dovra_status SetUpPhy(dovra_hw* hw) {
    const uint32_t type = hw->phy.type;
    if (type == dovra_phy_ovq3) return dovra_copper_link_setup_ovq(hw);
    if (type == dovra_phy_yal) return SetYalCrossover(hw);
    if (type == dovra_phy_qnl || type == dovra_phy_K368) return dovra_copper_link_setup_m88(hw);
    if (type == dovra_phy_K367 || type == dovra_phy_K369) return dovra_copper_link_setup_K367(hw);
    return DOVRA_SUCCESS;
}

// ---- A new speed

dovra_status TunePhyTimers(dovra_hw* hw, uint16_t speed, bool at_10_half) {
    // Each further step applies to fewer cases: the receiver setting to every MAC that gets here,
    // the clock timer not to zwb2lan, and the power-control bit only at 1000 Mb/s.
    const bool is_zwb2 = hw->mac.type == dovra_zwb2lan;
    dovra_status status = dovra_write_emi_reg_locked(
        hw, is_zwb2 ? K369_EMI_RECEIVER : K467_EMI_RECEIVER, !at_10_half);
    if (status != DOVRA_SUCCESS || is_zwb2) return status;
    const uint32_t timer = speed == 1000 ? kClockTimerAt1000 : kClockTimerBelow1000;
    status = dovra_update_phy_reg_locked(hw, PYM_CLOCK_TIMER, {{PYM_CLOCK_TIMER_VALUE, timer}});
    if (status != DOVRA_SUCCESS || speed != 1000) return status;
    return dovra_update_phy_reg_locked(hw, PYM_POWER_CONTROL, {{PYM_POWER_CONTROL_AT_1000, 1}});
}

// Below 1000 Mb/s the register gets a fixed value. At 1000 Mb/s the gap is only ever raised, and
// one that is large enough causes no write. In 0x805F the gap is 0x17, one too small, so the
// register becomes 0x8063.
dovra_status TuneTransmitFifo(dovra_hw* hw, uint16_t speed) {
    if (speed != 1000)
        return hw->phy.ops.write_reg_locked(hw, PYM_TRANSMIT_FIFO, PYM_TRANSMIT_FIFO_BELOW_1000);
    uint16_t fifo = 0;
    const dovra_status status = hw->phy.ops.read_reg_locked(hw, PYM_TRANSMIT_FIFO, &fifo);
    if (status != DOVRA_SUCCESS ||
        GetBits(fifo, PYM_TRANSMIT_FIFO_GAP) >= PYM_TRANSMIT_FIFO_LEAST_GAP_AT_1000) {
        return status;
    }
    fifo = PutBits(fifo, PYM_TRANSMIT_FIFO_GAP, PYM_TRANSMIT_FIFO_LEAST_GAP_AT_1000);
    return hw->phy.ops.write_reg_locked(hw, PYM_TRANSMIT_FIFO, fifo);
}

dovra_status TuneForSpeed(dovra_hw* hw) {
    uint16_t speed = 0;
    uint16_t duplex = 0;
    dovra_status status = dovra_get_speed_and_duplex_copper_generic(hw, &speed, &duplex);
    if (status != DOVRA_SUCCESS) return status;
    const bool is_rqk = hw->mac.type == dovra_zwb_rqk;
    const bool at_10_half = speed == 10 && duplex == DOVRA_HALF_DUPLEX;
    // 10 Mb/s at half duplex takes the widest gap, and the next line cannot overrule it because
    // that asks for full duplex. On zwb_rqk 100 Mb/s at full duplex gets 0x0C, while 1000 Mb/s
    // keeps 0x08.
    uint32_t gap = at_10_half ? kGapAt10Half : kUsualGap;
    if (is_rqk && duplex == DOVRA_FULL_DUPLEX && speed != 1000) gap = kRqkGapBelow1000;
    PutField(hw, PACKET_GAP, PACKET_GAP_TRANSMIT, gap);

    status =
        dovra_with_phy_semaphore(hw, false, [&] { return TunePhyTimers(hw, speed, at_10_half); });
    if (status != DOVRA_SUCCESS || !is_rqk) return status;
    return dovra_with_phy_semaphore(hw, false, [&] { return TuneTransmitFifo(hw, speed); });
}

// For a link that has come or gone.
dovra_status FollowLinkChange(dovra_hw* hw, bool link) {
    // Runs for a missing link too, and again at each check until a link is seen. The >= tests rest
    // on the order of dovra_mac_type: a type added at the end takes over the steps of the types
    // before it.
    const dovra_mac_type type = hw->mac.type;
    dovra_status status = DOVRA_SUCCESS;
    if (type == dovra_zwblan) status = dovra_k1_gig_workaround_pym(hw, link);
    if (type >= dovra_zwb2lan && link) status = TuneForSpeed(hw);
    if (status != DOVRA_SUCCESS) return status;

    if (type >= dovra_zwb_dmk) {
        PutField(hw, BEACON, BEACON_DURATION, kDmkBeacon);
        if (dovra_is_K468_connection(hw)) status = dovra_k1_fix_zwb_dmk(hw, link);
        if (status == DOVRA_SUCCESS) status = dovra_platform_pm_zwb_dmk(hw, link);
        if (status != DOVRA_SUCCESS) return status;
    }
    // Forgets the former partner before EEE is agreed anew. FollowLinkUp fills this in again for a
    // K467 PHY; without a link it stays 0.
    hw->dev_spec.qxv8lan.eee_partner_ability = 0;
    // Comes after dovra_k1_fix_zwb_dmk, which writes the same register whole. PutField reads that
    // result back and changes only the one field in it.
    if (type == dovra_zwb_rqk) {
        PutField(hw, ZWB_K1_CONTROL, ZWB_K1_CONTROL_ANALOG,
                 GetBits(dovra_read_reg(hw, PCIE_ANALOG), PCIE_ANALOG_K1));
    }
    return DOVRA_SUCCESS;
}

// Takes the duplex from the MAC's status register, not from the PHY. A FIFO control of 0xF001
// becomes 0x9001 at half duplex and 0x8001 at full duplex.
dovra_status SetPreamble(dovra_hw* hw) {
    const bool half_duplex = (dovra_read_reg(hw, DOVRA_STATUS) & DOVRA_STATUS_FULL_DUPLEX) == 0;
    return dovra_update_phy_reg(hw, PYM_FIFO_CONTROL, {{PYM_FIFO_CONTROL_PREAMBLE, half_duplex}});
}

// EEE comes last and only for a K467 PHY. A K369 PHY gets no EEE from the link check; for that
// dovra_set_eee_zwblan has to be called directly.
dovra_status FollowLinkUp(dovra_hw* hw) {
    const dovra_mac_type type = hw->mac.type;
    dovra_status status = type == dovra_zwb2lan ? dovra_k1_workaround_sdy(hw) : DOVRA_SUCCESS;
    if (status == DOVRA_SUCCESS && (type == dovra_zwblan || type == dovra_zwb2lan)) {
        if (hw->phy.type == dovra_phy_K368) status = dovra_link_stall_workaround_pym(hw);
        if (status == DOVRA_SUCCESS) status = SetPreamble(hw);
    }
    if (status == DOVRA_SUCCESS) status = dovra_check_downshift_generic(hw);
    if (status == DOVRA_SUCCESS && hw->phy.type == dovra_phy_K467)
        status = dovra_set_eee_zwblan(hw);
    return status;
}

// ---- K1

bool HasNegotiatedLink(uint16_t k367_status) {
    // The speed field of the same status value counts only when both bits are set, so both callers
    // test this before they look at the speed.
    return GetBits(k367_status, K367_STATUS_NEGOTIATED) && GetBits(k367_status, K367_STATUS_LINK);
}

// Leaves *gigabit alone for other PHY types, so the caller must start it at false. After a failed
// read its value means nothing.
dovra_status AskPhyForGigabit(dovra_hw* hw, bool* gigabit) {
    uint16_t value = 0;
    dovra_status status = DOVRA_SUCCESS;
    if (hw->phy.type == dovra_phy_K368) {
        status = hw->phy.ops.read_reg_locked(hw, DOVRA_M88_STATUS, &value);
        *gigabit = GetBits(value, DOVRA_K368_STATUS_LINK) &&
                   GetBits(value, DOVRA_K368_STATUS_RESOLVED) &&
                   GetBits(value, DOVRA_M88_STATUS_SPEED) == DOVRA_M88_SPEED_1000;
    } else if (hw->phy.type == dovra_phy_K367) {
        status = hw->phy.ops.read_reg_locked(hw, DOVRA_K367_STATUS, &value);
        *gigabit = HasNegotiatedLink(value) &&
                   GetBits(value, DOVRA_K367_STATUS_SPEED) == DOVRA_K367_SPEED_1000;
    }
    return status;
}

// K1 ends up on only if the NVM enables it and the link is not at 1000 Mb/s. Without a link the
// PHY is not asked, and the NVM alone decides.
dovra_status ChooseK1(dovra_hw* hw, bool link) {
    bool gigabit = false;
    dovra_status status = link ? AskPhyForGigabit(hw, &gigabit) : DOVRA_SUCCESS;
    if (status != DOVRA_SUCCESS) return status;
    status = hw->phy.ops.write_reg_locked(
        hw, PYM_INTERCONNECT_DIAGNOSTICS,
        link ? PYM_DIAGNOSTICS_WITH_LINK : PYM_DIAGNOSTICS_WITHOUT_LINK);
    if (status != DOVRA_SUCCESS) return status;
    return dovra_configure_k1_qxv8lan(hw, hw->dev_spec.qxv8lan.nvm_k1_enabled && !gigabit);
}

// The control register changes only after K1 has been off for kK1OffUs; if switching it off fails,
// the register is not written. The saved word goes back whole, so a K1 that was off before stays
// off. A word of 3 becomes 1 for the write and then 3 again.
dovra_status WriteK1ControlWhileK1IsOff(dovra_hw* hw, uint32_t control) {
    uint16_t k1 = 0;
    dovra_status status = dovra_read_vlsk_reg_locked(hw, INTERCONNECT_K1, &k1);
    if (status != DOVRA_SUCCESS) return status;
    status =
        dovra_write_vlsk_reg_locked(hw, INTERCONNECT_K1, PutBits(k1, INTERCONNECT_K1_ENABLED, 0));
    if (status != DOVRA_SUCCESS) return status;
    VekDelayMicroseconds(kK1OffUs);
    dovra_write_reg(hw, ZWB_K1_CONTROL, control);
    return dovra_write_vlsk_reg_locked(hw, INTERCONNECT_K1, k1);
}

// ---- EEE

// Adds to *control the speeds at which the PHY may idle.
dovra_status AgreeOnEee(dovra_hw* hw, const EEE_REGISTERS& registers, uint16_t* control) {
    // Refers into dev_spec, so the partner's ability is kept there even when nothing is agreed,
    // and a bit cleared below is cleared there too.
    uint16_t& partner = hw->dev_spec.qxv8lan.eee_partner_ability;
    uint16_t own = 0;
    dovra_status status = dovra_read_emi_reg_locked(hw, registers.PartnerAbility, &partner);
    if (status == DOVRA_SUCCESS)
        status = dovra_read_emi_reg_locked(hw, registers.Advertisement, &own);
    if (status != DOVRA_SUCCESS) return status;
    // A speed needs the offer of both ends. With 6 on this side and 2 on the other the common part
    // is 2, which allows 100 Mb/s but not 1000.
    if (own & partner & PYM_EEE_1000) *control = PutBits(*control, PYM_LPI_CONTROL_1000, 1);
    if ((own & partner & PYM_EEE_100) == 0) return DOVRA_SUCCESS;

    uint16_t modes = 0;
    // A shared offer at 100 Mb/s is not enough, as the partner must also be capable of full
    // duplex. If it is not, a saved ability of 6 shrinks to 4, and an agreement at 1000 Mb/s
    // stands.
    status = hw->phy.ops.read_reg_locked(hw, DOVRA_MII_PARTNER_ABILITY, &modes);
    if (status != DOVRA_SUCCESS) return status;
    if (GetBits(modes, MII_ABILITY_100_FULL)) {
        *control = PutBits(*control, PYM_LPI_CONTROL_100, 1);
    } else {
        partner &= ~PYM_EEE_100;  // there is no EEE at half duplex
    }
    return DOVRA_SUCCESS;
}

// Builds the new control value in memory and writes it last, so a failure on the way leaves the
// former one in the PHY. Both speed bits are cleared at the start, or an agreement with an earlier
// partner would outlast it.
dovra_status SetUpEee(dovra_hw* hw) {
    const bool is_k369 = hw->phy.type == dovra_phy_K369;
    const EEE_REGISTERS& registers = is_k369 ? kK369Eee : kK467Eee;
    uint16_t control = 0;
    dovra_status status = hw->phy.ops.read_reg_locked(hw, PYM_LPI_CONTROL, &control);
    if (status != DOVRA_SUCCESS) return status;
    control = PutBits(PutBits(control, PYM_LPI_CONTROL_1000, 0), PYM_LPI_CONTROL_100, 0);
    status = AgreeOnEee(hw, registers, &control);

    uint16_t value = 0;
    if (status == DOVRA_SUCCESS && is_k369) {
        status = dovra_read_emi_reg_locked(hw, K369_EMI_LPI, &value);
        if (status != DOVRA_SUCCESS) return status;
        status = dovra_write_emi_reg_locked(hw, K369_EMI_LPI,
                                            PutBits(value, K369_EMI_LPI_CLOCK_STOP, 0));
    }
    // The value is dropped; the read is there because it clears the status.
    if (status == DOVRA_SUCCESS) status = dovra_read_emi_reg_locked(hw, registers.Status, &value);
    return status != DOVRA_SUCCESS ? status
                                   : hw->phy.ops.write_reg_locked(hw, PYM_LPI_CONTROL, control);
}

// ---- Latency

struct TOLERANCE {
    // In LTR form, the scale above the ten value bits. Both members stay 0 when there is no link
    // or no room to spare in the buffer.
    uint16_t Code;
    uint32_t HighWaterKb;
};

// Rounds up.
dovra_status EncodeLatency(uint64_t nanoseconds, uint16_t* code, const char* function) {
    // Each pass divides by 32, so 188640 ns becomes 5895 and then 185 at scale 2, which is code
    // 0x8B9. A time of up to 1023 ns stays exact at scale 0.
    uint32_t scale = 0;
    for (; nanoseconds > MaxBits(LTR_CODE_VALUE); ++scale) nanoseconds = (nanoseconds + 31) / 32;
    if (scale > LTR_LARGEST_SCALE) {
        return VekTraceFailure(DOVRA_FAIL_CONFIG, VEK_TRACE_HARDWARE_CODE,
                               "%s: Invalid LTR latency scale %d\n", function, scale);
    }
    *code = PutBits(static_cast<uint16_t>(nanoseconds), LTR_CODE_SCALE, scale);
    return DOVRA_SUCCESS;
}

uint16_t LongestAllowedCode(dovra_hw* hw) {
    uint16_t snoop = 0;
    uint16_t no_snoop = 0;
    dovra_read_pci_cfg(hw, PCI_LONGEST_SNOOP_LATENCY, &snoop);
    dovra_read_pci_cfg(hw, PCI_LONGEST_NO_SNOOP_LATENCY, &no_snoop);
    // Compares the codes as they stand, without decoding them. The scale lies above the value, so
    // the code with the larger scale wins.
    return std::max(snoop, no_snoop);
}

// The time in which the wire fills the receive buffer up to two frames below its end.
dovra_status ComputeTolerance(dovra_hw* hw, TOLERANCE* tolerance,
                              const char* function = __builtin_FUNCTION()) {
    // Without a frame size the reserve of two frames would shrink to nothing, and the reported
    // time would be too long.
    if (hw->mac.max_frame_size == 0)
        return dovra_fail(DOVRA_FAIL_CONFIG, "max_frame_size not set.", function);
    uint16_t speed = 0;
    uint16_t duplex = 0;
    (void)hw->mac.ops.get_link_up_info(hw, &speed, &duplex);
    // The status of the query is ignored, so a speed still at 0 is the sign that it gave nothing.
    // The divisions by speed below depend on this test.
    if (speed == 0) return dovra_fail(DOVRA_FAIL_CONFIG, "Speed not set.", function);

    const int64_t buffer_kb =
        GetBits(dovra_read_reg(hw, QXV_PACKET_BUFFER), QXV_PACKET_BUFFER_RECEIVE_KB);
    // Signed, because two frames can exceed the buffer: 2 KB less two frames of 1522 bytes is
    // -996, which counts as 0 in the next step.
    const int64_t room = buffer_kb * 1024 - 2 * int64_t{hw->mac.max_frame_size};
    // Bits divided by Mb/s are microseconds, hence the factor 1000. A buffer of 26 KB and frames
    // of 1522 bytes leave 23580 bytes, or 188640 ns at 1000 Mb/s.
    int64_t nanoseconds = std::max<int64_t>(room, 0) * 8 * 1000 / speed;
    const dovra_status status = EncodeLatency(nanoseconds, &tolerance->Code, function);
    if (status != DOVRA_SUCCESS) return status;
    const uint16_t longest = LongestAllowedCode(hw);
    // The platform's limit wins, and the time is recomputed from it so that the mark matches what
    // is reported. A limit of 0x846 means 71680 ns, which puts the mark of a 26 KB buffer at 18
    // instead of 3.
    if (tolerance->Code > longest) {
        tolerance->Code = longest;
        nanoseconds = static_cast<int64_t>(dovra_decode_ltr_value(longest));
    }
    // Leaves the mark at 0. The formula below would give the whole buffer size instead.
    if (nanoseconds == 0) return DOVRA_SUCCESS;

    // Takes off the buffer what the wire delivers in that time: 188640 ns at 1000 Mb/s are 23 KB
    // after truncation, so 26 KB gives 3. The field ends at 31, and a larger mark is refused, not
    // cut.
    const int64_t mark = buffer_kb - nanoseconds * speed * 1000 / 8 / 1'000'000'000;
    if (mark < 0 || mark > static_cast<int64_t>(MaxBits(OBFF_HIGH_WATER_KB))) {
        return VekTraceFailure(DOVRA_FAIL_CONFIG, VEK_TRACE_HARDWARE_CODE,
                               "%s: Invalid high water mark %d\n", function,
                               static_cast<int32_t>(mark));
    }
    tolerance->HighWaterKb = static_cast<uint32_t>(mark);
    return DOVRA_SUCCESS;
}

}  // namespace

dovra_status dovra_setup_link_qxv8lan(dovra_hw* hw) {
    VekTraceEntry();
    if (dovra_is_phy_reset_blocked(hw)) return DOVRA_SUCCESS;
    // This NVM has no word for flow control.
    if (hw->fc.requested_mode == dovra_fc_from_nvm) hw->fc.requested_mode = dovra_fc_full;
    // Must follow the replacement of dovra_fc_from_nvm, or that placeholder would be adopted as
    // the mode.
    dovra_adopt_requested_fc(hw);
    dovra_status status = hw->mac.ops.setup_physical_interface(hw);
    if (status != DOVRA_SUCCESS) return status;

    dovra_write_reg(hw, DOVRA_FC_TIMER, hw->fc.pause_time);
    // Such a PHY needs the pause time as well, so it goes to both the MAC and the PHY.
    if (dovra_has_pym_phy(hw)) {
        dovra_write_reg(hw, FC_REFRESH_THRESHOLD, hw->fc.refresh_time);
        status = hw->phy.ops.write_reg(hw, PYM_PAUSE_TIME, hw->fc.pause_time);
    }
    return status != DOVRA_SUCCESS ? status : dovra_set_fc_watermarks_generic(hw);
}

dovra_status dovra_setup_copper_link_qxv8lan(dovra_hw* hw) {
    VekTraceEntry();
    LetPhyChooseSpeed(hw);
    dovra_status status = RelaxInterconnectTimeouts(hw);
    if (status == DOVRA_SUCCESS) status = SetUpPhy(hw);
    return status != DOVRA_SUCCESS ? status : dovra_setup_copper_link_generic(hw);
}

// Leaves the interconnect timeouts as they are, unlike dovra_setup_copper_link_qxv8lan, and uses
// the K367 set-up without looking at phy.type.
dovra_status dovra_setup_copper_link_zwb_dmk(dovra_hw* hw) {
    VekTraceEntry();
    LetPhyChooseSpeed(hw);
    const dovra_status status = dovra_copper_link_setup_K367(hw);
    return status != DOVRA_SUCCESS ? status : dovra_setup_copper_link_generic(hw);
}

dovra_status dovra_check_for_copper_link_qxv8lan(dovra_hw* hw) {
    VekTraceEntry();
    if (!hw->mac.get_link_status) return DOVRA_SUCCESS;
    bool link = false;
    dovra_status status = dovra_phy_has_link_generic(hw, 1, 0, &link);
    if (status == DOVRA_SUCCESS) status = FollowLinkChange(hw, link);
    if (status != DOVRA_SUCCESS || !link) return status;

    // Cleared only once FollowLinkChange has succeeded, so a failure there is tried again at the
    // next check. After a later failure the next check returns at once, until something sets the
    // flag again.
    hw->mac.get_link_status = false;
    status = FollowLinkUp(hw);
    if (status != DOVRA_SUCCESS) return status;
    // The steps above apply at a forced speed too. Collision distance and flow control are left to
    // negotiated links.
    if (!hw->mac.autoneg) return DOVRA_FAIL_CONFIG;
    hw->mac.ops.config_collision_dist(hw);
    return dovra_fail(dovra_config_fc_after_link_up_generic(hw), "Error configuring flow control");
}

dovra_status dovra_get_link_up_info_qxv8lan(dovra_hw* hw, uint16_t* speed, uint16_t* duplex) {
    VekTraceEntry();
    const dovra_status status = dovra_get_speed_and_duplex_copper_generic(hw, speed, duplex);
    // The workaround is for one MAC and PHY pair at 1000 Mb/s. Speed and duplex are already stored
    // by then, even if it fails.
    if (status != DOVRA_SUCCESS || hw->mac.type != dovra_qxv8lan ||
        hw->phy.type != dovra_phy_ovq3 || *speed != 1000) {
        return status;
    }
    return dovra_vlsk_lock_loss_workaround_qxv8lan(hw);
}

dovra_status dovra_configure_k1_qxv8lan(dovra_hw* hw, bool enable) {
    VekTraceEntry();
    uint16_t k1 = 0;
    dovra_status status = dovra_read_vlsk_reg_locked(hw, INTERCONNECT_K1, &k1);
    if (status != DOVRA_SUCCESS) return status;
    status = dovra_write_vlsk_reg_locked(hw, INTERCONNECT_K1,
                                         PutBits(k1, INTERCONNECT_K1_ENABLED, enable));
    if (status != DOVRA_SUCCESS) return status;
    VekDelayMicroseconds(kK1SettleUs);

    // The interconnect takes the setting over at a change of speed.
    const uint32_t extended = dovra_read_reg(hw, DOVRA_CTRL_EXT);
    // Both registers are saved before the first write, since the forced speed must last only for
    // the pulse. A control value of 0x240 goes to 0x840 and back to 0x240.
    const uint32_t control = dovra_read_reg(hw, DOVRA_CTRL);
    dovra_write_reg(hw, DOVRA_CTRL, PutBits(control, DOVRA_CTRL_SPEED, 0) | DOVRA_CTRL_FORCE_SPEED);
    dovra_write_reg(hw, DOVRA_CTRL_EXT, extended | CTRL_EXT_SPEED_BYPASS);
    // Pushes the writes out to the device, so that the delay is counted from their arrival and not
    // from when they were issued.
    dovra_flush(hw);
    VekDelayMicroseconds(kK1SettleUs);
    dovra_write_reg(hw, DOVRA_CTRL, control);
    dovra_write_reg(hw, DOVRA_CTRL_EXT, extended);
    dovra_flush(hw);
    VekDelayMicroseconds(kK1SettleUs);
    return DOVRA_SUCCESS;
}

dovra_status dovra_k1_gig_workaround_pym(dovra_hw* hw, bool link) {
    VekTraceEntry();
    if (hw->mac.type != dovra_zwblan) return DOVRA_SUCCESS;
    // dovra_configure_k1_qxv8lan expects its caller to hold the software flag, so it is taken here
    // around the whole choice.
    return dovra_with_swflag(hw, [&] { return ChooseK1(hw, link); });
}

dovra_status dovra_k1_workaround_sdy(dovra_hw* hw) {
    VekTraceEntry();
    if (hw->mac.type != dovra_zwb2lan) return DOVRA_SUCCESS;
    uint16_t value = 0;
    const dovra_status status = hw->phy.ops.read_reg(hw, DOVRA_K367_STATUS, &value);
    if (status != DOVRA_SUCCESS || !HasNegotiatedLink(value)) return status;
    // Speed code 0 is 10 Mb/s, where only the beacon duration is changed. At a higher speed K1 is
    // switched off in the PHY instead.
    if (GetBits(value, DOVRA_K367_STATUS_SPEED) != 0) {
        return dovra_update_phy_reg(hw, PYM_POWER_CONTROL, {{PYM_POWER_CONTROL_K1, 0}});
    }
    PutField(hw, BEACON, BEACON_DURATION, kZwb2BeaconAt10);
    return DOVRA_SUCCESS;
}

dovra_status dovra_k1_fix_zwb_dmk(dovra_hw* hw, bool link) {
    VekTraceEntry();
    uint32_t control = dovra_read_reg(hw, ZWB_K1_CONTROL);
    const uint32_t mode = dovra_read_reg(hw, DOVRA_STATUS);
    // The speed bits count only with a link. Without one the 1000 Mb/s bit is cleared by a plain
    // write further down.
    const bool at_1000 = link && (mode & DOVRA_STATUS_SPEED_1000);
    control = PutBits(control, ZWB_K1_CONTROL_AT_1000, at_1000);
    if (at_1000) {
        return dovra_with_phy_semaphore(hw, false,
                                        [&] { return WriteK1ControlWhileK1IsOff(hw, control); });
    }

    const bool at_100 = mode & DOVRA_STATUS_SPEED_100;
    // At 100 Mb/s full duplex, and on later PHY revisions, the timeout and the 10 Mb/s bit keep
    // their values. Otherwise 100 Mb/s half duplex gets a timeout of 5 and clears the bit, and 10
    // Mb/s gets 50 and sets it.
    if (link && hw->phy.revision <= kLastRevisionWithShortTimeout &&
        !(at_100 && (mode & DOVRA_STATUS_FULL_DUPLEX))) {
        const uint32_t timeout = at_100 ? kInBandTimeoutAt100 : kInBandTimeoutAt10;
        const dovra_status status =
            dovra_update_phy_reg(hw, PYM_IN_BAND, {{PYM_IN_BAND_TIMEOUT, timeout}});
        if (status != DOVRA_SUCCESS) return status;
        control = PutBits(control, ZWB_K1_CONTROL_AT_10, !at_100);
    }
    dovra_write_reg(hw, ZWB_K1_CONTROL, control);
    return DOVRA_SUCCESS;
}

dovra_status dovra_set_eee_zwblan(dovra_hw* hw) {
    VekTraceEntry();
    if (hw->phy.type != dovra_phy_K369 && hw->phy.type != dovra_phy_K467) return DOVRA_SUCCESS;
    // Holds the semaphore over the whole exchange, because SetUpEee uses the _locked accessors
    // throughout.
    return dovra_with_phy_semaphore(hw, false, [&] { return SetUpEee(hw); });
}

uint64_t dovra_decode_ltr_value(uint16_t code) {
    VekTraceEntry();
    // One step of scale is a factor of 32, or five bits: 0x846 is 70 at scale 2, so 70 << 10 =
    // 71680. A scale of 7 shifts by 35, which needs the 64-bit type.
    return uint64_t{GetBits(code, LTR_CODE_VALUE)} << 5 * GetBits(code, LTR_CODE_SCALE);
}

dovra_status dovra_platform_pm_zwb_dmk(dovra_hw* hw, bool link) {
    VekTraceEntry();
    TOLERANCE tolerance = {};
    // A failure returns before the first write, so the platform keeps the former report. Without a
    // link the codes and the mark are 0 and the requirement bits stay clear, which tells the
    // platform that there is no limit.
    const dovra_status status = link ? ComputeTolerance(hw, &tolerance) : DOVRA_SUCCESS;
    if (status != DOVRA_SUCCESS) return status;

    const uint32_t report =
        PutBits(LTR_SEND | (link ? LTR_REQUIRED : 0), LTR_SNOOP_CODE, tolerance.Code);
    dovra_write_reg(hw, LTR, PutBits(report, LTR_NO_SNOOP_CODE, tolerance.Code));
    PutField(hw, OBFF_HIGH_WATER, OBFF_HIGH_WATER_KB, tolerance.HighWaterKb);
    dovra_set_reg_bits(hw, OBFF_CONTROL, OBFF_CONTROL_ENABLED);
    return DOVRA_SUCCESS;
}

dovra_status dovra_set_obff_timer_zwb_dmk(dovra_hw* hw, uint32_t throttle) {
    VekTraceEntry();
    // Turns units of 256 ns into whole microseconds, rounding down: 1000 units give 256. The
    // enable bits in the same register are kept.
    PutField(hw, OBFF_CONTROL, OBFF_CONTROL_TIMER,
             GetBits(throttle, THROTTLE_INTERVAL) * 256 / 1000);
    return DOVRA_SUCCESS;
}
