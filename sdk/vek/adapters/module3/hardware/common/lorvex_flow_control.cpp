#include "module3/hardware/common/lorvex_flow_control.h"

#include <algorithm>

#include "module3/hardware/common/lorvex_glue.h"
#include "vek/pci_ids.h"

namespace {

// The 1 Gb/s PCS.
constexpr uint32_t PCS1GLCTL = 0x4208;
constexpr uint32_t PCS1GLCTL_TIMEOUT_ENABLE = 1u << 18;
constexpr uint32_t PCS_STATUS = 0x420C;
constexpr uint32_t PCS_STATUS_TIMED_OUT = 1u << 18;
constexpr uint32_t PCS_STATUS_COMPLETE = 1u << 16;
constexpr uint32_t PCS_ADVERTISEMENT = 0x4218;
constexpr uint32_t PCS_PARTNER = 0x421C;

constexpr uint32_t BACKPLANE_STATUS = 0x4324;
constexpr uint32_t BACKPLANE_PARTNER_NEGOTIATES = 1u << 6;

constexpr uint32_t PHY_AUTONEG_DEVICE = 7;
constexpr uint32_t PHY_ADVERTISEMENT = 0x10;
constexpr uint32_t PHY_PARTNER = 0x13;

constexpr uint32_t RX_PAUSE = 0x4294;
constexpr BIT_FIELD RX_PAUSE_KINDS = Bits(11, 2);  // of the link, and of each priority
constexpr uint32_t RX_PAUSE_OF_LINK = 1u << 3;
constexpr uint32_t RX_PAUSE_DISCARD_FRAMES = 1u << 1;
constexpr uint32_t TX_PAUSE = 0x3D00;
constexpr BIT_FIELD TX_PAUSE_KINDS = Bits(4, 3);
constexpr uint32_t TX_PAUSE_OF_LINK = 1u << 3;

constexpr uint32_t TRAFFIC_CLASSES = 8;
constexpr uint32_t PAUSE_TIMES(uint32_t pair) { return 0x3200 + 4 * pair; }
constexpr uint32_t LOW_WATER(uint32_t traffic_class) { return 0x3220 + 4 * traffic_class; }
constexpr uint32_t HIGH_WATER(uint32_t traffic_class) { return 0x3260 + 4 * traffic_class; }
constexpr uint32_t WATER_ENABLE = 1u << 31;
constexpr uint32_t PAUSE_REFRESH = 0x32A0;

// Between the high water mark and the buffer's end, in a class that sends no pause frames.
constexpr uint32_t kReserveBytes = 0x6000;

struct PAUSE_BITS {
    uint32_t Symmetric;
    uint32_t Asymmetric;
};

constexpr PAUSE_BITS kPcsBits = {1u << 7, 1u << 8};
constexpr PAUSE_BITS kBackplaneBits = {LORVEX_AUTONEG_CONTROL_SYMMETRIC_PAUSE,
                                       LORVEX_AUTONEG_CONTROL_ASYMMETRIC_PAUSE};
constexpr PAUSE_BITS kBasePageBits = {1u << 10, 1u << 11};  // copper, and a backplane's partner

constexpr uint16_t kNegotiatingCopperDevices[] = {
    VEK_DEVICE_V129_T1,  VEK_DEVICE_V129_T2,  VEK_DEVICE_V344_T1,  VEK_DEVICE_V344_T2,
    VEK_DEVICE_V344_T3,  VEK_DEVICE_V344_T4,  VEK_DEVICE_V345_T1,  VEK_DEVICE_V345_T2,
    VEK_DEVICE_V345X_T1, VEK_DEVICE_V345A_T1, VEK_DEVICE_V345A_T2, VEK_DEVICE_V345A_T3,
};

bool IsFiber(uint32_t media) {
    return media == LORVEX_MEDIA_FIBER || media == LORVEX_MEDIA_FIBER_FIXED ||
           media == LORVEX_MEDIA_FIBER_QSFP;
}

// Receiving alone cannot be advertised: it goes out as both, and the resolution settles it.
uint32_t Advertise(uint32_t value, PAUSE_BITS bits, lorvex_fc_mode mode) {
    value &= ~(bits.Symmetric | bits.Asymmetric);
    if (mode != lorvex_fc_none) value |= bits.Asymmetric;
    if (mode & lorvex_fc_rx_pause) value |= bits.Symmetric;
    return value;
}

lorvex_status Negotiate(lorvex_hw* hw, uint32_t local, PAUSE_BITS local_bits, uint32_t partner,
                        PAUSE_BITS partner_bits) {
    return lorvex_negotiate_fc(hw, local, partner, local_bits.Symmetric, local_bits.Asymmetric,
                               partner_bits.Symmetric, partner_bits.Asymmetric);
}

// False, with 0 in *value, after a failure.
bool ReadAutonegRegister(lorvex_hw* hw, uint32_t reg, uint16_t* value) {
    if (hw->phy.ops.read_phy_reg(hw, reg, PHY_AUTONEG_DEVICE, value) == LORVEX_SUCCESS) return true;
    *value = 0;
    return false;
}

// False without link.
bool CheckLink(lorvex_hw* hw, uint32_t* speed) {
    bool link_up = false;
    (void)hw->mac.ops.check_link(hw, speed, &link_up, false);
    return link_up;
}

lorvex_status NegotiateByMedia(lorvex_hw* hw, uint32_t speed) {
    const uint32_t media = hw->phy.media_type;
    if (IsFiber(media) && speed == LORVEX_SPEED_1G) return lorvex_fc_autoneg_fiber(hw);
    if (media == LORVEX_MEDIA_BACKPLANE) return lorvex_fc_autoneg_backplane(hw);
    if (media == LORVEX_MEDIA_COPPER && lorvex_device_supports_autoneg_fc(hw)) {
        return lorvex_fc_autoneg_copper(hw);
    }
    return LORVEX_FAIL_FLOW_CONTROL_AUTONEG;
}

bool SendsPause(const lorvex_fc_info& fc, uint32_t traffic_class) {
    return (fc.current_mode & lorvex_fc_tx_pause) != 0 && fc.high_water[traffic_class] != 0;
}

void WriteWaterMarks(lorvex_hw* hw, uint32_t traffic_class) {
    const lorvex_fc_info& fc = hw->fc;
    if (SendsPause(fc, traffic_class)) {
        lorvex_write_reg(hw, LOW_WATER(traffic_class),
                         fc.low_water[traffic_class] * 1024 | WATER_ENABLE);
        lorvex_write_reg(hw, HIGH_WATER(traffic_class),
                         fc.high_water[traffic_class] * 1024 | WATER_ENABLE);
        return;
    }
    lorvex_write_reg(hw, LOW_WATER(traffic_class), 0);
    const uint32_t buffer = lorvex_read_reg(hw, LORVEX_RX_BUFFER_SIZE(traffic_class));
    lorvex_write_reg(hw, HIGH_WATER(traffic_class), buffer - std::min(buffer, kReserveBytes));
}

}  // namespace

bool lorvex_device_supports_autoneg_fc(lorvex_hw* hw) {
    VekTraceEntry();
    const uint32_t media = hw->phy.media_type;
    bool supported = media == LORVEX_MEDIA_BACKPLANE;
    if (IsFiber(media)) {
        uint32_t speed = LORVEX_SPEED_UNKNOWN;
        supported = !CheckLink(hw, &speed) || speed == LORVEX_SPEED_1G;
    } else if (media == LORVEX_MEDIA_COPPER) {
        supported = std::ranges::count(kNegotiatingCopperDevices, hw->device_id) != 0;
    }
    if (!supported) {
        VekDebugPrint(VEK_TRACE_HARDWARE_CODE,
                      "%s: Device %x does not support flow control autoneg\n", __func__,
                      hw->device_id);
    }
    return supported;
}

lorvex_status lorvex_setup_fc_generic(lorvex_hw* hw) {
    VekTraceEntry();
    lorvex_fc_mode& mode = hw->fc.requested_mode;
    if (hw->fc.strict_ieee && mode == lorvex_fc_rx_pause) {
        return lorvex_fail(LORVEX_FAIL_FLOW_CONTROL_CONFIG,
                           "lorvex_fc_rx_pause not valid in strict IEEE mode\n");
    }
    if (mode == lorvex_fc_default) mode = lorvex_fc_full;

    const bool backplane = hw->phy.media_type == LORVEX_MEDIA_BACKPLANE;
    const bool copper = hw->phy.media_type == LORVEX_MEDIA_COPPER;
    bool locked = false;
    uint32_t control = 0;
    if (backplane) {
        const lorvex_status status = hw->mac.ops.read_autoneg_control(hw, &locked, &control);
        if (status != LORVEX_SUCCESS) return status;
    }
    uint32_t pcs = 0;
    if (backplane || IsFiber(hw->phy.media_type)) pcs = lorvex_read_reg(hw, PCS_ADVERTISEMENT);
    uint16_t phy = 0;
    const bool phy_answered = copper && ReadAutonegRegister(hw, PHY_ADVERTISEMENT, &phy);

    if (mode > lorvex_fc_full) {
        if (locked) hw->mac.ops.release_swfw_sync(hw, LORVEX_RESOURCE_LINK_CONTROL);
        return lorvex_fail(LORVEX_FAIL_CONFIG, "Flow control param set incorrectly\n");
    }

    pcs = Advertise(pcs, kPcsBits, mode);
    if (hw->mac.type < lorvex_mac_V344) {
        lorvex_write_reg(hw, PCS_ADVERTISEMENT, pcs);
        pcs = lorvex_read_reg(hw, PCS1GLCTL);
        if (hw->fc.strict_ieee) pcs &= ~PCS1GLCTL_TIMEOUT_ENABLE;
        lorvex_write_reg(hw, PCS1GLCTL, pcs);
        VekDebugPrint(VEK_TRACE_HARDWARE_CODE, "%s: Set up FC; PCS1GLCTL = 0x%08X\n", __func__,
                      pcs);
    }
    if (backplane) {
        const lorvex_status status = hw->mac.ops.write_autoneg_control(
            hw, Advertise(control, kBackplaneBits, mode) | LORVEX_AUTONEG_CONTROL_RESTART, locked);
        if (status != LORVEX_SUCCESS) return status;
    }
    if (copper && lorvex_device_supports_autoneg_fc(hw) && phy_answered) {
        (void)hw->phy.ops.write_phy_reg(hw, PHY_ADVERTISEMENT, PHY_AUTONEG_DEVICE,
                                        Advertise(phy, kBasePageBits, mode));
    }
    VekDebugPrint(VEK_TRACE_HARDWARE_CODE, "%s: Set up FC; PCS1GLCTL = 0x%08X\n", __func__, pcs);
    return LORVEX_SUCCESS;
}

lorvex_status lorvex_negotiate_fc(lorvex_hw* hw, uint32_t local_adv, uint32_t partner_adv,
                                  uint32_t local_sym, uint32_t local_asym, uint32_t partner_sym,
                                  uint32_t partner_asym) {
    if (local_adv == 0 || partner_adv == 0) {
        return VekTraceFailure(LORVEX_FAIL_FLOW_CONTROL_AUTONEG, VEK_TRACE_HARDWARE_CODE,
                               "%s: Local or link partner's advertised flow control settings are "
                               "NULL. Local: %x, link partner: %x\n\n",
                               __func__, local_adv, partner_adv);
    }
    const bool we_receive = (local_adv & local_sym) != 0;
    const bool partner_receives = (partner_adv & partner_sym) != 0;
    const bool one_way_allowed = (local_adv & local_asym) != 0 && (partner_adv & partner_asym) != 0;

    lorvex_fc_mode& mode = hw->fc.current_mode;
    if (we_receive && partner_receives) {
        const bool full = hw->fc.requested_mode == lorvex_fc_full;
        mode = full ? lorvex_fc_full : lorvex_fc_rx_pause;
        lorvex_trace(full ? "Flow Control = FULL." : "Flow Control=RX PAUSE frames only");
    } else if (one_way_allowed && partner_receives) {
        mode = lorvex_fc_tx_pause;
        lorvex_trace("Flow Control = TX PAUSE frames only.");
    } else if (one_way_allowed && we_receive) {
        mode = lorvex_fc_rx_pause;
        lorvex_trace("Flow Control = RX PAUSE frames only.");
    } else {
        mode = lorvex_fc_none;
        lorvex_trace("Flow Control = NONE.");
    }
    return LORVEX_SUCCESS;
}

lorvex_status lorvex_fc_autoneg_fiber(lorvex_hw* hw) {
    const uint32_t status = lorvex_read_reg(hw, PCS_STATUS);
    if ((status & PCS_STATUS_COMPLETE) == 0 || (status & PCS_STATUS_TIMED_OUT) != 0) {
        return lorvex_fail(LORVEX_FAIL_FLOW_CONTROL_AUTONEG,
                           "Auto-Negotiation did not complete or timed out");
    }
    const uint32_t local = lorvex_read_reg(hw, PCS_ADVERTISEMENT);
    return Negotiate(hw, local, kPcsBits, lorvex_read_reg(hw, PCS_PARTNER), kPcsBits);
}

lorvex_status lorvex_fc_autoneg_backplane(lorvex_hw* hw) {
    if ((lorvex_read_reg(hw, LORVEX_LINKS) & LORVEX_LINKS_AUTONEG_COMPLETE) == 0) {
        return lorvex_fail(LORVEX_FAIL_FLOW_CONTROL_AUTONEG, "Auto-Negotiation did not complete");
    }
    if (hw->mac.type == lorvex_mac_V129 &&
        (lorvex_read_reg(hw, BACKPLANE_STATUS) & BACKPLANE_PARTNER_NEGOTIATES) == 0) {
        return lorvex_fail(LORVEX_FAIL_FLOW_CONTROL_AUTONEG, "Link partner is not AN enabled");
    }
    const uint32_t local = lorvex_read_reg(hw, LORVEX_AUTONEG_CONTROL);
    return Negotiate(hw, local, kBackplaneBits, lorvex_read_reg(hw, LORVEX_BACKPLANE_PARTNER),
                     kBasePageBits);
}

lorvex_status lorvex_fc_autoneg_copper(lorvex_hw* hw) {
    uint16_t local = 0;
    uint16_t partner = 0;
    ReadAutonegRegister(hw, PHY_ADVERTISEMENT, &local);
    ReadAutonegRegister(hw, PHY_PARTNER, &partner);
    return Negotiate(hw, local, kBasePageBits, partner, kBasePageBits);
}

void lorvex_fc_autoneg(lorvex_hw* hw) {
    VekTraceEntry();
    lorvex_status status = LORVEX_FAIL_FLOW_CONTROL_AUTONEG;
    uint32_t speed = LORVEX_SPEED_UNKNOWN;
    if (hw->fc.fc_autoneg_off) {
        lorvex_trace("Flow control autoneg is disabled");
    } else if (!CheckLink(hw, &speed)) {
        lorvex_trace("The link is down");
    } else {
        status = NegotiateByMedia(hw, speed);
    }
    hw->fc.fc_was_autonegged = status == LORVEX_SUCCESS;
    if (status != LORVEX_SUCCESS) hw->fc.current_mode = hw->fc.requested_mode;
}

lorvex_status lorvex_fc_enable_generic(lorvex_hw* hw) {
    VekTraceEntry();
    const lorvex_fc_info& fc = hw->fc;
    if (fc.pause_time == 0) return LORVEX_FAIL_FLOW_CONTROL_CONFIG;
    // By the mode in force so far, not by the one that is about to be resolved.
    for (uint32_t i = 0; i < TRAFFIC_CLASSES; ++i) {
        if (SendsPause(fc, i) && (fc.low_water[i] == 0 || fc.low_water[i] >= fc.high_water[i])) {
            return lorvex_fail(LORVEX_FAIL_FLOW_CONTROL_CONFIG, "Invalid water mark configuration");
        }
    }
    hw->mac.ops.fc_autoneg(hw);

    uint32_t receive = PutBits(lorvex_read_reg(hw, RX_PAUSE), RX_PAUSE_KINDS, 0);
    uint32_t transmit = PutBits(lorvex_read_reg(hw, TX_PAUSE), TX_PAUSE_KINDS, 0);
    if (fc.current_mode > lorvex_fc_full) {
        return lorvex_fail(LORVEX_FAIL_CONFIG, "Flow control param set incorrectly\n");
    }
    if (fc.current_mode & lorvex_fc_rx_pause) receive |= RX_PAUSE_OF_LINK;
    if (fc.current_mode & lorvex_fc_tx_pause) transmit |= TX_PAUSE_OF_LINK;
    lorvex_write_reg(hw, RX_PAUSE, receive | RX_PAUSE_DISCARD_FRAMES);
    lorvex_write_reg(hw, TX_PAUSE, transmit);

    for (uint32_t i = 0; i < TRAFFIC_CLASSES; ++i) WriteWaterMarks(hw, i);
    for (uint32_t pair = 0; pair < TRAFFIC_CLASSES / 2; ++pair) {
        lorvex_write_reg(hw, PAUSE_TIMES(pair), uint32_t{fc.pause_time} << 16 | fc.pause_time);
    }
    lorvex_write_reg(hw, PAUSE_REFRESH, fc.pause_time / 2);
    return LORVEX_SUCCESS;
}
