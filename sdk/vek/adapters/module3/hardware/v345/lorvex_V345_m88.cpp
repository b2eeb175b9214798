/*
 * Resets and sets up a paged copper PHY by writing its registers over MDIO. The page register
 * decides which register a number means, so every sequence depends on the page that the step
 * before it left selected. RunSequence wraps the two long sequences: it takes the PHY and the
 * token once for the whole run, and goes back to page 0 if the run fails. A reset plays a fixed
 * script and then continues with the ordinary link set-up, which wakes the PHY, sets its
 * advertisement and restarts negotiation.
 */
#include "module3/hardware/v345/lorvex_V345_m88.h"

#include "module3/hardware/common/lorvex_glue.h"
#include "module3/hardware/phy/lorvex_phy.h"
#include "module3/hardware/v344/lorvex_V344_semaphore.h"
#include "module3/hardware/v345/lorvex_V345_access.h"

namespace {

constexpr uint32_t ID_M88E1512 = 0x0141'0DD0;
constexpr uint32_t ID_M88E1543 = 0x0141'0EA0;

constexpr uint32_t PAGE = 22;
constexpr uint16_t COPPER_PAGE = 0;
constexpr uint16_t SGMII_PAGE = 1;
constexpr uint16_t MAC_PAGE = 2;
constexpr uint16_t MODE_PAGE = 18;

constexpr uint16_t ADVERTISE_SLOW_SPEEDS = 0x3E0;
constexpr uint16_t ADVERTISE_100M_FULL = 1u << 8;
constexpr uint16_t ADVERTISE_10M_FULL = 1u << 6;
constexpr uint32_t GIGABIT_CONTROL = 9;
constexpr uint16_t GIGABIT_FULL = 1u << 9;
constexpr uint16_t GIGABIT_HALF = 1u << 8;
// Bit 2 is used on page 0 and bit 3 on the MAC page, so each of the two masks below is right only
// with its page selected.
constexpr uint32_t PAGE_CONTROL = 16;  // every page has its own
constexpr uint16_t COPPER_POWER_DOWN = 1u << 2;
constexpr uint16_t MAC_INTERFACE_POWER_DOWN = 1u << 3;
constexpr uint32_t MODE = 20;

// Order matters twice: a PAGE step directs the writes after it, and the mode is changed between
// two resets of page 1. The script ends on page 0.
constexpr struct {
    uint32_t Register;
    uint16_t Value;
} kResetScript[] = {
    {PAGE, SGMII_PAGE},
    {LORVEX_MII_CONTROL, 0x8140},  // reset, without negotiation
    {PAGE, MODE_PAGE},
    {MODE, 0x8001},  // SGMII to copper
    {PAGE, SGMII_PAGE},
    {LORVEX_MII_CONTROL, 0x9140},  // reset, with negotiation
    {PAGE, COPPER_PAGE},
    {PAGE_CONTROL, 0x3360},
    {LORVEX_MII_CONTROL, 0x9340},  // reset, and negotiate anew
};

// Takes no lock of its own; the sequences reach it with the PHY and the token held by RunSequence.
lorvex_status ReadPhy(lorvex_hw* hw, uint32_t reg, uint16_t* value) {
    return hw->phy.ops.read_phy_reg_mdi(hw, reg, 0, value);
}

lorvex_status WritePhy(lorvex_hw* hw, uint32_t reg, uint16_t value) {
    return hw->phy.ops.write_phy_reg_mdi(hw, reg, 0, value);
}

// IF_CHANGED spares a write that would change nothing. ALWAYS is for the advertisement and the
// restart, which are written even when the value read back is already the wanted one.
enum WRITE_RULE { IF_CHANGED, ALWAYS };

// Only a failed read is reported.
lorvex_status UpdatePhy(lorvex_hw* hw, uint32_t reg, uint16_t clear, uint16_t set,
                        WRITE_RULE rule) {
    uint16_t value = 0;
    const lorvex_status status = ReadPhy(hw, reg, &value);
    if (status != LORVEX_SUCCESS) return status;
    const uint16_t wanted = (value & ~clear) | set;
    if (rule == ALWAYS || wanted != value) (void)WritePhy(hw, reg, wanted);
    return LORVEX_SUCCESS;
}

lorvex_status ResetCopperSide(lorvex_hw* hw, uint32_t wait_us) {
    uint16_t control = 0;
    // The control register exists on other pages too, so page 0 has to be selected before it is
    // read.
    lorvex_status status = lorvex_m88_select_page0_v345em(hw);
    if (status == LORVEX_SUCCESS) status = ReadPhy(hw, LORVEX_MII_CONTROL, &control);
    if (status != LORVEX_SUCCESS) return status;
    status = WritePhy(hw, LORVEX_MII_CONTROL, control | LORVEX_MII_CONTROL_RESET);
    // The wait happens even after a failed write, whose status is still returned.
    VekDelayMicroseconds(wait_us);
    return status;
}

// The change takes effect with a reset.
lorvex_status WakeMacInterface(lorvex_hw* hw) {
    uint16_t control = 0;
    // An early return from here on can leave the MAC page selected; RunSequence repairs that. If
    // the interface is awake, page 0 is selected again at once and no reset takes place.
    lorvex_status status = WritePhy(hw, PAGE, MAC_PAGE);
    if (status == LORVEX_SUCCESS) status = ReadPhy(hw, PAGE_CONTROL, &control);
    if (status != LORVEX_SUCCESS) return status;
    if ((control & MAC_INTERFACE_POWER_DOWN) == 0) return lorvex_m88_select_page0_v345em(hw);
    status = WritePhy(hw, PAGE_CONTROL, control & ~MAC_INTERFACE_POWER_DOWN);
    return status != LORVEX_SUCCESS ? status : ResetCopperSide(hw, 50);
}

// Starts on page 0 and depends on its order. The power-down bits go first, the MAC interface may
// then need a reset, and negotiation is enabled after that reset. The restart is last, so that it
// negotiates with the new advertisement.
lorvex_status WakeAndAdvertise(lorvex_hw* hw) {
    lorvex_status status =
        UpdatePhy(hw, LORVEX_MII_CONTROL, LORVEX_MII_CONTROL_POWER_DOWN, 0, IF_CHANGED);
    if (status != LORVEX_SUCCESS) return status;
    status = UpdatePhy(hw, PAGE_CONTROL, COPPER_POWER_DOWN, 0, IF_CHANGED);
    if (status != LORVEX_SUCCESS) return status;
    status = WakeMacInterface(hw);
    if (status != LORVEX_SUCCESS) return status;
    status = UpdatePhy(hw, LORVEX_MII_CONTROL, 0, LORVEX_MII_CONTROL_AUTONEG, IF_CHANGED);
    if (status != LORVEX_SUCCESS) return status;

    const uint32_t speeds = hw->phy.advertised_speeds;
    // Half duplex is cleared and not offered at any speed. With all three speeds, register 9 gets
    // 0x200, and 0x140 is added to the advertisement after its five speed bits are cleared.
    status = UpdatePhy(hw, GIGABIT_CONTROL, GIGABIT_FULL | GIGABIT_HALF,
                       speeds & LORVEX_SPEED_1G ? GIGABIT_FULL : 0, ALWAYS);
    if (status != LORVEX_SUCCESS) return status;
    const uint16_t slow = (speeds & LORVEX_SPEED_100M ? ADVERTISE_100M_FULL : 0) |
                          (speeds & LORVEX_SPEED_10M ? ADVERTISE_10M_FULL : 0);
    status = UpdatePhy(hw, LORVEX_MII_ADVERTISEMENT, ADVERTISE_SLOW_SPEEDS, slow, ALWAYS);
    if (status != LORVEX_SUCCESS) return status;
    return UpdatePhy(hw, LORVEX_MII_CONTROL, 0, LORVEX_MII_CONTROL_RESTART, ALWAYS);
}

lorvex_status PlayResetScript(lorvex_hw* hw) {
    // The two models differ only in what precedes the script: one is reset on page 0, the other
    // just switched to page 0. Failures here are ignored, since the script selects its own page
    // first.
    if (hw->phy.id == ID_M88E1512) (void)lorvex_m88_soft_reset_v345em(hw);
    if (hw->phy.id == ID_M88E1543) (void)lorvex_m88_select_page0_v345em(hw);
    for (const auto& step : kResetScript) {
        const lorvex_status status = WritePhy(hw, step.Register, step.Value);
        if (status != LORVEX_SUCCESS) return status;
    }
    return LORVEX_SUCCESS;
}

lorvex_status RunSequence(lorvex_hw* hw, lorvex_status (*sequence)(lorvex_hw* hw)) {
    return lorvex_with_resources(hw, hw->phy.phy_sync_mask | LORVEX_RESOURCE_PHY_TOKEN, [&] {
        const lorvex_status status = sequence(hw);
        // Runs with the resources still held, and its own result is dropped, so the caller sees
        // the original failure.
        if (status != LORVEX_SUCCESS) (void)lorvex_m88_select_page0_v345em(hw);
        return status;
    });
}

}  // namespace

lorvex_status lorvex_m88_select_page0_v345em(lorvex_hw* hw) {
    return WritePhy(hw, PAGE, COPPER_PAGE);
}

lorvex_status lorvex_m88_soft_reset_v345em(lorvex_hw* hw) { return ResetCopperSide(hw, 10); }

lorvex_status lorvex_reset_phy_m88_v345em(lorvex_hw* hw) {
    // A veto counts as success, and advertised_speeds is left alone too.
    if (lorvex_check_reset_blocked(hw)) return LORVEX_SUCCESS;
    const lorvex_status status = RunSequence(hw, PlayResetScript);
    if (status != LORVEX_SUCCESS) return status;
    // Defaults are filled in only when no speeds have been chosen, so an earlier choice survives a
    // reset. The link set-up below takes the resources again for itself.
    if (hw->phy.advertised_speeds == 0) {
        hw->phy.advertised_speeds = LORVEX_SPEED_1G | LORVEX_SPEED_100M | LORVEX_SPEED_10M;
    }
    return lorvex_setup_phy_link_m88_v345em(hw);
}

lorvex_status lorvex_setup_phy_link_m88_v345em(lorvex_hw* hw) {
    if (lorvex_check_reset_blocked(hw)) return LORVEX_SUCCESS;
    return RunSequence(hw, WakeAndAdvertise);
}
