/*
 * Programs the internal PHY of an embedded port through the MAC's sideband operations, for a
 * backplane, an SGMII link, a fixed speed or an SFP+ cage. The register constants are port 0
 * addresses, and lorvex_read_serdes and lorvex_write_serdes move them to the calling port; the KX4
 * register has its own device number and bypasses them. Apart from KX4, a set-up changes the link
 * control and mode registers by read, modify and write, and restarts the PHY afterwards. The cage
 * set-ups first ask which module is plugged in, and also program an external PHY where the board
 * has one.
 */
#include "module3/hardware/v345/lorvex_V345_link.h"

#include "module3/hardware/common/lorvex_glue.h"
#include "module3/hardware/phy/lorvex_phy_codes.h"
#include "module3/hardware/v345/lorvex_V345.h"
#include "module3/hardware/v345/lorvex_V345_roles.h"

namespace {

constexpr uint32_t SERDES_DEVICE = 0;
// The second port's registers lie this far above the first port's: 0x420C becomes 0x820C.
constexpr uint32_t SERDES_PORT_DISTANCE = 0x4000;

constexpr uint32_t LINK_CONTROL = LORVEX_SERDES_LINK_CONTROL;
constexpr uint32_t LINK_RESTART = 1u << 31;
constexpr uint32_t LINK_AUTONEG = 1u << 29;
constexpr uint32_t LINK_ADVERTISE_10G = 1u << 18;
constexpr uint32_t LINK_ADVERTISE_1G = 1u << 16;
constexpr uint32_t LINK_SGMII = 1u << 13 | 1u << 12;
constexpr uint32_t LINK_SPEED = 7u << 8;
constexpr uint32_t LINK_SPEED_1G = 2u << 8;
constexpr uint32_t LINK_SPEED_10G = 4u << 8;

constexpr uint32_t SGMII_CONTROL = 0x42A0;
// Set when the SGMII link is forced to 1 Gb/s, and cleared by the set-up for an external PHY that
// leaves the speed open.
constexpr uint32_t SGMII_FORCED = 1u << 19 | 1u << 12;

constexpr uint32_t MODE = 0x5054;
constexpr uint32_t MODE_RESTART = 1u << 31;
// Bits 25 to 30, replaced as a whole by one of the kinds below. Bit 31 above them is the restart
// and is not part of the field.
constexpr uint32_t MODE_KIND = 0x3Fu << 25;
constexpr uint32_t MODE_KIND_1G = 2u << 28;
constexpr uint32_t MODE_KIND_10G = 3u << 28;
constexpr uint32_t MODE_KIND_KR = 4u << 28 | 1u << 27;
constexpr uint32_t MODE_KIND_SGMII = MODE_KIND_1G | 3u << 25;
constexpr uint32_t MODE_CABLE = 3u << 20;
constexpr uint32_t MODE_CABLE_NOT_PASSIVE = 1u << 20;

constexpr uint32_t KX4_DEVICE = 2;
constexpr uint32_t KX4_LINK = 0x4C;
constexpr uint32_t KX4_RESTART = 1u << 31;
constexpr uint32_t KX4_FORCED = 1u << 30;
constexpr uint32_t KX4_AUTONEG = 1u << 29;
constexpr uint32_t KX4_ADVERTISE_10G = 1u << 17;
constexpr uint32_t KX4_ADVERTISE_1G = 1u << 16;
constexpr uint32_t KX4_SPEED_2_5G = 7u << 8;

// Applied from top to bottom, each as (value & ~Clear) | Set, so that the bits not named in a step
// keep their value.
constexpr struct {
    uint32_t Register;
    uint32_t Clear;
    uint32_t Set;
} kFixedSpeedSteps[] = {
    {0x4B00, 0, 0x0000'0010},
    {0x4634, 0x0001'8040, 0},
    {0x4638, 0x0001'8040, 0},
    {0x5520, 0, 0x8000'000E},
};

// The external PHY of an SFP+ port has a slice of these for each port.
constexpr uint32_t SLICE_SIZE = 0x1000;
constexpr uint16_t SLICE_HOST_RATE = 0x12AD;
constexpr uint16_t SLICE_HOST_EQUALISER = 0x12B0;
constexpr uint16_t SLICE_LINE_RATE = 0x1AAD;
constexpr uint16_t SLICE_LINE_EQUALISER = 0x1AB0;
constexpr uint16_t RATE_10G = 0;
constexpr uint16_t RATE_1G = 0x8000;
constexpr uint16_t EQUALISER_PASSIVE_CABLE = 5;
constexpr uint16_t EQUALISER_OTHER = 9;
constexpr uint32_t EXTERNAL_PHY_MODEL = 1;
constexpr uint16_t EXTERNAL_PHY_FOUR_PORTS = 0x7003;  // it serves two controllers

// Any port number other than 0 gets the same single offset, so this covers the two ports of a
// controller and no more.
uint32_t OwnAddress(const lorvex_hw* hw, uint32_t reg) {
    return hw->bus.lan_id != 0 ? reg + SERDES_PORT_DISTANCE : reg;
}

// The default argument is evaluated where the call stands, so a failed read is logged under the
// name of the calling function. A failed write is returned without a log entry from here.
lorvex_status SetRestartBit(lorvex_hw* hw, uint32_t reg, uint32_t bit,
                            const char* function = __builtin_FUNCTION()) {
    uint32_t value = 0;
    const lorvex_status status = lorvex_read_serdes(hw, reg, &value);
    if (status == LORVEX_SUCCESS) return lorvex_write_serdes(hw, reg, value | bit);
    return lorvex_fail(status, "Auto-negotiation did not complete", function);
}

// Only a failed read is reported.
lorvex_status UpdateUnchecked(lorvex_hw* hw, uint32_t reg, uint32_t clear, uint32_t set) {
    uint32_t value = 0;
    const lorvex_status status = lorvex_read_serdes(hw, reg, &value);
    // The result of the write is dropped on purpose of the return value: callers go on to the next
    // register as long as the reads work.
    if (status == LORVEX_SUCCESS) (void)lorvex_write_serdes(hw, reg, (value & ~clear) | set);
    return status;
}

lorvex_status WriteSpeed(lorvex_hw* hw, uint32_t reg, uint32_t clear, uint32_t speed,
                         uint32_t for_1g, uint32_t for_10g) {
    uint32_t value = 0;
    const lorvex_status status = lorvex_read_serdes(hw, reg, &value);
    if (status != LORVEX_SUCCESS) return status;
    // The speed is compared as a whole, so a mask with both speeds is refused as well. The check
    // comes after the read, hence a failed read is reported ahead of a bad speed, and a bad speed
    // leaves the register unwritten.
    if (speed != LORVEX_SPEED_1G && speed != LORVEX_SPEED_10G) return LORVEX_FAIL_LINK_SETUP;
    const uint32_t set = speed == LORVEX_SPEED_1G ? for_1g : for_10g;
    return lorvex_write_serdes(hw, reg, (value & ~clear) | set);
}

uint16_t EqualiserFor(bool passive_cable) {
    return passive_cable ? EQUALISER_PASSIVE_CABLE : EQUALISER_OTHER;
}

// The fiber ports of a V345A come here too. They have no CS4227, and no operation for it.
lorvex_status WriteCs4227Slice(lorvex_hw* hw, uint16_t reg, uint16_t value) {
    if (hw->link.ops.write_link == nullptr) return LORVEX_SUCCESS;
    // Port 1 turns 0x12B0 into 0x22B0.
    const auto own = static_cast<uint16_t>(reg + SLICE_SIZE * hw->bus.lan_id);
    return hw->link.ops.write_link(hw, hw->link.addr, own, value);
}

}  // namespace

lorvex_status lorvex_read_serdes(lorvex_hw* hw, uint32_t reg, uint32_t* value) {
    return hw->mac.ops.read_mvrx_sb_reg(hw, OwnAddress(hw, reg), SERDES_DEVICE, value);
}

lorvex_status lorvex_write_serdes(lorvex_hw* hw, uint32_t reg, uint32_t value) {
    return hw->mac.ops.write_mvrx_sb_reg(hw, OwnAddress(hw, reg), SERDES_DEVICE, value);
}

lorvex_status lorvex_update_serdes(lorvex_hw* hw, uint32_t reg, uint32_t clear, uint32_t set) {
    uint32_t value = 0;
    const lorvex_status status = lorvex_read_serdes(hw, reg, &value);
    return status != LORVEX_SUCCESS ? status : lorvex_write_serdes(hw, reg, (value & ~clear) | set);
}

// A V345A needs a second restart, in the mode register, and gets it only if the first one went
// through. The other types are finished after the link control.
lorvex_status lorvex_restart_an_internal_phy_v345em(lorvex_hw* hw) {
    const lorvex_status status = SetRestartBit(hw, LINK_CONTROL, LINK_RESTART);
    if (status != LORVEX_SUCCESS || hw->mac.type != lorvex_mac_V345EM_a) return status;
    return SetRestartBit(hw, MODE, MODE_RESTART);
}

// Negotiates on a backplane. Both advertisement bits are cleared before those in `speeds` are set,
// so 10 Gb/s alone yields 0x2004'0000 from an empty register. A mask with neither speed leaves
// negotiation on with nothing advertised. The speed field is not touched.
lorvex_status lorvex_setup_kr_v345em(lorvex_hw* hw, uint32_t speeds) {
    const uint32_t advertised = (speeds & LORVEX_SPEED_10G ? LINK_ADVERTISE_10G : 0) |
                                (speeds & LORVEX_SPEED_1G ? LINK_ADVERTISE_1G : 0);
    lorvex_status status = UpdateUnchecked(hw, LINK_CONTROL, LINK_ADVERTISE_10G | LINK_ADVERTISE_1G,
                                           LINK_AUTONEG | advertised);
    if (status == LORVEX_SUCCESS) status = UpdateUnchecked(hw, MODE, MODE_KIND, MODE_KIND_KR);
    return status != LORVEX_SUCCESS ? status : lorvex_restart_an_internal_phy_v345em(hw);
}

lorvex_status lorvex_setup_kr_link_v345em(lorvex_hw* hw) {
    // Other types report success without any access.
    if (hw->mac.type != lorvex_mac_V345EM_x) return LORVEX_SUCCESS;
    return lorvex_setup_kr_v345em(hw, hw->phy.advertised_speeds);
}

lorvex_status lorvex_setup_kx4_link_v345em(lorvex_hw* hw) {
    uint32_t value = 0;
    // Read with the KX4 device number and without the port offset, so the helpers above cannot be
    // used for this register.
    const lorvex_status status = hw->mac.ops.read_mvrx_sb_reg(hw, KX4_LINK, KX4_DEVICE, &value);
    if (status != LORVEX_SUCCESS) return status;
    const uint32_t speeds =
        hw->phy.advertised_speeds & (LORVEX_SPEED_10G | LORVEX_SPEED_2_5G | LORVEX_SPEED_1G);
    // Speeds outside the three are masked off first, so the comparison holds only if 2.5 Gb/s is
    // the single one left. Together with 1 Gb/s (0x420) the link negotiates and advertises 1 Gb/s
    // alone.
    if (speeds == LORVEX_SPEED_2_5G) {  // that one cannot be negotiated
        value = (value & ~KX4_AUTONEG) | KX4_FORCED | KX4_SPEED_2_5G;
    } else {
        value &= ~(KX4_FORCED | KX4_ADVERTISE_10G | KX4_ADVERTISE_1G);
        value |= KX4_RESTART | KX4_AUTONEG;
        if (speeds & LORVEX_SPEED_10G) value |= KX4_ADVERTISE_10G;
        if (speeds & LORVEX_SPEED_1G) value |= KX4_ADVERTISE_1G;
    }
    return hw->mac.ops.write_mvrx_sb_reg(hw, KX4_LINK, KX4_DEVICE, value);
}

// Forces the internal side to 1 Gb/s SGMII: negotiation goes off and the link control gets 0x3200
// in place of the old speed. `speeds` and `wait` do not influence that side; they are passed to
// the external PHY, which is set up only after the internal restart has succeeded.
lorvex_status lorvex_setup_sgmii_v345em_a(lorvex_hw* hw, uint32_t speeds, bool wait) {
    lorvex_status status = lorvex_update_serdes(hw, LINK_CONTROL, LINK_AUTONEG | LINK_SPEED,
                                                LINK_SGMII | LINK_SPEED_1G);
    if (status == LORVEX_SUCCESS) status = lorvex_update_serdes(hw, SGMII_CONTROL, 0, SGMII_FORCED);
    if (status == LORVEX_SUCCESS)
        status = lorvex_update_serdes(hw, MODE, MODE_KIND, MODE_KIND_SGMII);
    if (status == LORVEX_SUCCESS) status = lorvex_restart_an_internal_phy_v345em(hw);
    return status != LORVEX_SUCCESS ? status : hw->phy.ops.setup_phy_link_speed(hw, speeds, wait);
}

lorvex_status lorvex_setup_sgmii_ext_phy_v345em_a(lorvex_hw* hw, uint32_t speeds, bool wait) {
    uint32_t control = 0;
    lorvex_status status = lorvex_read_serdes(hw, LINK_CONTROL, &control);
    // Unlike the forced variant this leaves the speed field at 0, so an empty register becomes
    // 0x3000. After a failed read the value is computed but not written.
    control = (control & ~(LINK_AUTONEG | LINK_SPEED)) | LINK_SGMII;
    if (status == LORVEX_SUCCESS) status = lorvex_write_serdes(hw, LINK_CONTROL, control);
    if (status == LORVEX_SUCCESS) status = lorvex_update_serdes(hw, SGMII_CONTROL, SGMII_FORCED, 0);
    // The same value goes in a second time, now that the forced bits are gone from SGMII_CONTROL.
    if (status == LORVEX_SUCCESS) status = lorvex_write_serdes(hw, LINK_CONTROL, control);
    if (status == LORVEX_SUCCESS)
        status = lorvex_update_serdes(hw, MODE, MODE_KIND, MODE_KIND_SGMII);
    if (status != LORVEX_SUCCESS) return status;
    (void)lorvex_restart_an_internal_phy_v345em(hw);
    return hw->phy.ops.setup_phy_link_speed(hw, speeds, wait);
}

// Turns negotiation off and fixes one speed: 0x400 in the link control for 10 Gb/s, 0x200 for 1
// Gb/s. On a V345X the fixed-speed steps come before the restart, and a failure in any of them
// leaves the PHY without that restart.
lorvex_status lorvex_set_internal_link_speed_v345em(lorvex_hw* hw, uint32_t speed) {
    lorvex_status status = WriteSpeed(hw, LINK_CONTROL, LINK_AUTONEG | LINK_SPEED, speed,
                                      LINK_SPEED_1G, LINK_SPEED_10G);
    if (status == LORVEX_SUCCESS && hw->mac.type == lorvex_mac_V345EM_x) {
        status = lorvex_setup_x_internal_link_v345em(hw);
    }
    return status != LORVEX_SUCCESS ? status : lorvex_restart_an_internal_phy_v345em(hw);
}

// Chooses the speed through the kind in the mode register, 0x2000'0000 for 1 Gb/s and 0x3000'0000
// for 10 Gb/s. The link control keeps its settings apart from the restart bit.
lorvex_status lorvex_set_pmd_speed_v345a(lorvex_hw* hw, uint32_t speed) {
    const lorvex_status status =
        WriteSpeed(hw, MODE, MODE_KIND, speed, MODE_KIND_1G, MODE_KIND_10G);
    return status != LORVEX_SUCCESS ? status : lorvex_restart_an_internal_phy_v345em(hw);
}

// Stops at the first failed step; the steps before it stay applied.
lorvex_status lorvex_setup_x_internal_link_v345em(lorvex_hw* hw) {
    for (const auto& step : kFixedSpeedSteps) {
        const lorvex_status status = lorvex_update_serdes(hw, step.Register, step.Clear, step.Set);
        if (status != LORVEX_SUCCESS) return status;
    }
    return LORVEX_SUCCESS;
}

lorvex_status lorvex_setup_mac_link_sfp_v345em(lorvex_hw* hw, uint32_t speed, bool wait) {
    bool passive_cable = false;
    lorvex_status status = lorvex_supported_sfp_modules_V345em(hw, &passive_cable);
    // An empty cage is no error, while a module that is refused is reported before any register
    // changes.
    if (status == LORVEX_FAIL_MODULE_ABSENT) return LORVEX_SUCCESS;
    if (status != LORVEX_SUCCESS) return status;

    // On such a board the internal PHY negotiates KR with `speed` as its advertisement, and in the
    // external PHY only the host equaliser is written.
    if (hw->phy.mgmt_phy_select & LORVEX_MGMT_SELECT_INTERNAL_KR) {
        (void)lorvex_setup_kr_v345em(hw, speed);
        return WriteCs4227Slice(hw, SLICE_HOST_EQUALISER, EqualiserFor(passive_cable));
    }
    (void)WriteCs4227Slice(hw, SLICE_HOST_RATE, RATE_10G);
    (void)WriteCs4227Slice(hw, SLICE_HOST_EQUALISER, EQUALISER_OTHER);
    (void)WriteCs4227Slice(hw, SLICE_LINE_RATE, speed & LORVEX_SPEED_10G ? RATE_10G : RATE_1G);
    // The host side was set to 10 Gb/s whatever the speed; only the line side follows it. The
    // internal link is set even if this write fails, but then the failure of the write is what the
    // caller gets.
    status = WriteCs4227Slice(hw, SLICE_LINE_EQUALISER, EqualiserFor(passive_cable));
    const lorvex_status internal = lorvex_set_internal_link_speed_v345em(hw, speed);
    return status != LORVEX_SUCCESS ? status : internal;
}

lorvex_status lorvex_setup_mac_link_sfp_v345a(lorvex_hw* hw, uint32_t speed, bool wait) {
    bool passive_cable = false;
    lorvex_status status = lorvex_supported_sfp_modules_V345em(hw, &passive_cable);
    if (status == LORVEX_FAIL_MODULE_ABSENT) return LORVEX_SUCCESS;
    if (status != LORVEX_SUCCESS) return status;

    // This role is served by the mode register alone. A passive cable clears both cable bits,
    // anything else sets bit 20, and the speed with its restart follows.
    if (lorvex_has_role(hw, lorvex_role::A_SFP_FIRST)) {
        status =
            lorvex_update_serdes(hw, MODE, MODE_CABLE, passive_cable ? 0 : MODE_CABLE_NOT_PASSIVE);
        return status != LORVEX_SUCCESS ? status : lorvex_set_pmd_speed_v345a(hw, speed);
    }
    (void)lorvex_setup_kr_v345em(hw, speed);
    // Checked after the KR set-up, so a bad address is reported with the internal link already
    // programmed.
    if (hw->phy.mdio_addr == 0 || hw->phy.mdio_addr == 0xFFFF) {
        return lorvex_fail(LORVEX_FAIL_PHY_ADDRESS, "Invalid NW_MNG_IF_SEL.MDIO_PHY_ADD value");
    }
    uint16_t model = 0;
    status = hw->phy.ops.read_phy_reg(hw, EXTERNAL_PHY_MODEL, 0, &model);
    if (status != LORVEX_SUCCESS) return status;
    // A PHY with four ports is shared by two controllers with two slices each: port 1 of instance
    // 1 uses slice 3, and its host equaliser is at 0x12B0 + 0x3000 = 0x42B0. With other models the
    // port number alone picks the slice.
    const uint32_t slice =
        hw->bus.lan_id + (model == EXTERNAL_PHY_FOUR_PORTS ? 2 * hw->bus.instance_id : 0);
    return hw->phy.ops.write_phy_reg(hw, SLICE_HOST_EQUALISER + SLICE_SIZE * slice, 0,
                                     EqualiserFor(passive_cable));
}
