/*
 * Reports the MAC's link and speed, gives access to the negotiation control register and drives
 * the port's LEDs. The link check first asks whether an empty cage rules a link out, and only then
 * decodes the LINKS register. Blinking ties the parts together: its start checks the link and
 * forces one through the negotiation register if there is none, and its stop takes the forcing
 * back. The LEDs share one register, a byte for each, so a change rewrites the whole register from
 * an earlier reading.
 */
#include "module3/hardware/common/lorvex_link.h"

#include "module3/hardware/common/lorvex_glue.h"
#include "vek/pci_ids.h"

namespace {

constexpr uint32_t PIN_MODULE_OF_V129 = 1u << 2;
constexpr uint32_t PIN_MODULE_OF_V345EM = 1u << 0;

constexpr uint32_t kLinkPauseMs = 100;
constexpr uint32_t kForcedLinkMs = 10;

// A pin that reads 0 means no module. The types without a pin here come out as empty, which works
// because fiber_link_quirk, the condition for asking, is set at start for just the three types
// handled here.
bool IsCageEmpty(lorvex_hw* hw) {
    const lorvex_mac_type type = hw->mac.type;
    if (type == lorvex_mac_V129)
        return (lorvex_read_reg(hw, LORVEX_PINS) & PIN_MODULE_OF_V129) == 0;
    if (type != lorvex_mac_V345EM_x && type != lorvex_mac_V345EM_a) return true;
    return (lorvex_read_reg(hw, LORVEX_PINS) & PIN_MODULE_OF_V345EM) == 0;
}

uint32_t SpeedOf(const lorvex_hw* hw, uint32_t links) {
    // From the V345 on this bit gives two speed codes a second meaning: the one for 10G becomes
    // 2.5G and the one for 100M becomes 5G. Older types ignore the bit.
    const bool non_standard =
        hw->mac.type >= lorvex_mac_V345 && (links & LORVEX_LINKS_NON_STANDARD_SPEED) != 0;
    switch (GetBits(links, LORVEX_LINKS_SPEED)) {
        case LORVEX_LINKS_SPEED_10G:
            return non_standard ? LORVEX_SPEED_2_5G : LORVEX_SPEED_10G;
        case LORVEX_LINKS_SPEED_1G:
            return LORVEX_SPEED_1G;
        case LORVEX_LINKS_SPEED_100M:
            return non_standard ? LORVEX_SPEED_5G : LORVEX_SPEED_100M;
        default:
            // The remaining code means 10M on these two devices and nothing known on the others.
            return hw->device_id == VEK_DEVICE_V345A_T2 || hw->device_id == VEK_DEVICE_V345A_T3
                       ? LORVEX_SPEED_10M
                       : LORVEX_SPEED_UNKNOWN;
    }
}

// `clear` and `set` are bits of one LED's byte, `leds` is the register as it was read.
void WriteLed(lorvex_hw* hw, uint32_t leds, uint32_t index, uint32_t clear, uint32_t set) {
    // Index 2 shifts both masks by 16 bits. Turning that LED on makes 0x1171'3344 into
    // 0x117E'3344: only the mode half of its byte changes.
    lorvex_write_reg(hw, LORVEX_LED_CONTROL, (leds & ~(clear << 8 * index)) | set << 8 * index);
    lorvex_flush(hw);
}

lorvex_status SetLedMode(lorvex_hw* hw, uint32_t index, uint32_t mode) {
    if (index >= LORVEX_LED_COUNT) return LORVEX_FAIL_RANGE;
    // The other LEDs' bytes are written back from this reading, so it has to be a confirmed one.
    WriteLed(hw, lorvex_read_confirmed_reg(hw, LORVEX_LED_CONTROL), index, LORVEX_LED_MODE, mode);
    return LORVEX_SUCCESS;
}

// The restart bit goes out in both directions, as the new force bit comes with a new negotiation.
// Starting from 0x100, forcing writes 0x1101 and releasing writes 0x1100. What the read says in
// `locked` must reach the write unchanged.
lorvex_status ForceLink(lorvex_hw* hw, bool forced) {
    bool locked = false;
    uint32_t control = 0;
    const lorvex_status status = hw->mac.ops.read_autoneg_control(hw, &locked, &control);
    if (status != LORVEX_SUCCESS) return status;
    control &= ~LORVEX_AUTONEG_CONTROL_FORCE_LINK;
    if (forced) control |= LORVEX_AUTONEG_CONTROL_FORCE_LINK;
    return hw->mac.ops.write_autoneg_control(hw, control | LORVEX_AUTONEG_CONTROL_RESTART, locked);
}

}  // namespace

bool lorvex_sfp_cage_check_needed(lorvex_hw* hw) {
    if (!hw->fiber_link_quirk) return false;
    const uint32_t media = hw->mac.ops.get_media_type(hw);
    return media == LORVEX_MEDIA_FIBER || media == LORVEX_MEDIA_FIBER_QSFP;
}

lorvex_status lorvex_check_mac_link_generic(lorvex_hw* hw, uint32_t* speed, bool* link_up,
                                            bool wait) {
    VekTraceEntry();
    *link_up = false;
    *speed = LORVEX_SPEED_UNKNOWN;
    // An empty cage is a valid answer and not an error: success, no link, unknown speed, and LINKS
    // is not read.
    if (lorvex_sfp_cage_check_needed(hw) && IsCageEmpty(hw)) return LORVEX_SUCCESS;

    // The first read may still show a link that has gone.
    const uint32_t earlier = lorvex_read_reg(hw, LORVEX_LINKS);
    uint32_t links = lorvex_read_reg(hw, LORVEX_LINKS);
    if (links != earlier) {
        VekDebugPrint(VEK_TRACE_HARDWARE_CODE, "%s: LINKS changed from %08X to %08X\n", __func__,
                      earlier, links);
    }
    if (!wait) *link_up = (links & LORVEX_LINKS_UP) != 0;
    // Waits 100 ms between looks, up to link_up_polls of them, and stops at the first look that
    // shows a link. A link that is already there costs no wait.
    for (uint32_t poll = 0; wait && poll < hw->mac.link_up_polls; ++poll) {
        *link_up = (links & LORVEX_LINKS_UP) != 0;
        if (*link_up) break;
        VekDelayMilliseconds(kLinkPauseMs);
        links = lorvex_read_reg(hw, LORVEX_LINKS);
    }
    *speed = SpeedOf(hw, links);
    return LORVEX_SUCCESS;
}

lorvex_status lorvex_read_autoneg_control_generic(lorvex_hw* hw, bool* locked, uint32_t* value) {
    *locked = false;
    *value = lorvex_read_confirmed_reg(hw, LORVEX_AUTONEG_CONTROL);
    return LORVEX_SUCCESS;
}

lorvex_status lorvex_write_autoneg_control_generic(lorvex_hw* hw, uint32_t value, bool locked) {
    lorvex_write_reg(hw, LORVEX_AUTONEG_CONTROL, value);
    return LORVEX_SUCCESS;
}

bool lorvex_keep_autoneg_control(lorvex_hw* hw, uint32_t control, uint32_t control2) {
    lorvex_mac_info& mac = hw->mac;
    // Only the first pair is kept. A later call must not replace it with values the driver has set
    // itself.
    if (mac.saved_autoneg_control_valid) return false;
    mac.saved_autoneg_control = control;
    mac.saved_autoneg_control2 = control2;
    mac.saved_autoneg_control_valid = true;
    return true;
}

lorvex_status lorvex_led_on_generic(lorvex_hw* hw, uint32_t index) {
    VekTraceEntry();
    return SetLedMode(hw, index, LORVEX_LED_MODE_ON);
}

lorvex_status lorvex_led_off_generic(lorvex_hw* hw, uint32_t index) {
    VekTraceEntry();
    return SetLedMode(hw, index, LORVEX_LED_MODE_OFF);
}

lorvex_status lorvex_blink_led_start_generic(lorvex_hw* hw, uint32_t index) {
    // Read before the link is checked or forced, and written back at the end, so nothing in
    // between may change the LED register.
    const uint32_t leds = lorvex_read_reg(hw, LORVEX_LED_CONTROL);
    VekTraceEntry();
    if (index >= LORVEX_LED_COUNT) return LORVEX_FAIL_RANGE;

    uint32_t speed = LORVEX_SPEED_UNKNOWN;
    bool link_up = false;
    (void)hw->mac.ops.check_link(hw, &speed, &link_up, false);
    if (!link_up) {
        const lorvex_status status = ForceLink(hw, true);
        if (status != LORVEX_SUCCESS) return status;
        // The flush makes the 10 ms count from when the device has the new control value, and the
        // blinking is switched on only after that.
        lorvex_flush(hw);
        VekDelayMilliseconds(kForcedLinkMs);
    }
    WriteLed(hw, leds, index, LORVEX_LED_MODE, LORVEX_LED_BLINK);
    return LORVEX_SUCCESS;
}

lorvex_status lorvex_blink_led_stop_generic(lorvex_hw* hw, uint32_t index) {
    const uint32_t leds = lorvex_read_reg(hw, LORVEX_LED_CONTROL);
    VekTraceEntry();
    if (index >= LORVEX_LED_COUNT) return LORVEX_FAIL_RANGE;

    const lorvex_status status = ForceLink(hw, false);
    if (status != LORVEX_SUCCESS) return status;
    // Clears the blink bit along with the mode, because the start had set it. An LED byte of 0xF0
    // becomes 0x74.
    WriteLed(hw, leds, index, LORVEX_LED_MODE | LORVEX_LED_BLINK, LORVEX_LED_MODE_LINK_ACTIVITY);
    return LORVEX_SUCCESS;
}
