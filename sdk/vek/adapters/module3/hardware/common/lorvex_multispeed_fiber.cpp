/*
 * Looks for a link by trying 10 Gb/s and then 1 Gb/s, setting the module's rate and the MAC for
 * each, until one comes up. Finding no partner is not an error: the status reports failed
 * operations, and the link state has to be asked for separately. The module's rate can also be
 * switched here directly, by two bits written over I2C.
 */
#include "module3/hardware/common/lorvex_multispeed_fiber.h"

#include "module3/hardware/common/lorvex_glue.h"
#include "module3/hardware/lorvex_api.h"
#include "module3/hardware/phy/lorvex_phy_codes.h"

namespace {

constexpr uint8_t MODULE_MONITOR = 0xA2;             // I2C address
// The index is the RS number that the traces print.
constexpr uint8_t RATE_SELECT_BYTES[] = {110, 118};  // RS0, RS1
constexpr BIT_FIELD RATE_SELECT_FULL = Bits(3, 3);

struct ATTEMPT {
    uint32_t Speed;
    uint32_t LinkChecks;
};
// Tried in this order, so the highest speed stays first. 10 Gb/s gets up to 5 * 100 = 500 ms to
// come up, 1 Gb/s gets 100 ms.
constexpr ATTEMPT kAttempts[] = {
    {LORVEX_SPEED_10G, 5},
    {LORVEX_SPEED_1G, 1},
};
constexpr uint32_t kBothSpeeds = LORVEX_SPEED_10G | LORVEX_SPEED_1G;

constexpr uint32_t kRateChangeMs = 40;
constexpr uint32_t kLinkCheckMs = 100;

// A link that is already up at this speed is left alone. Messages carry the name of `function`.
lorvex_status TrySpeed(lorvex_hw* hw, const ATTEMPT& attempt, bool wait, bool* link_up,
                       const char* function = __builtin_FUNCTION()) {
    uint32_t speed = LORVEX_SPEED_UNKNOWN;
    lorvex_status status = lorvex_check_link(hw, &speed, link_up, false);
    // A link that is up at another speed goes on to the change, and *link_up keeps that old answer
    // until the loop below asks again.
    if (status != LORVEX_SUCCESS || (*link_up && speed == attempt.Speed)) return status;

    const uint32_t media = hw->phy.media_type;
    if (media == LORVEX_MEDIA_FIBER || media == LORVEX_MEDIA_FIBER_FIXED) {
        lorvex_set_rate_select_speed(hw, attempt.Speed);
    } else if (media != LORVEX_MEDIA_FIBER_QSFP) {  // which detects the rate by itself
        lorvex_trace("Unexpected media type.", function);
    }
    VekDelayMilliseconds(kRateChangeMs);
    status = lorvex_setup_mac_link(hw, attempt.Speed, wait);
    if (status != LORVEX_SUCCESS) return status;
    lorvex_flap_tx_laser(hw);  // makes the partner start its own search again

    for (uint32_t checks = 0; checks < attempt.LinkChecks; ++checks) {
        VekDelayMilliseconds(kLinkCheckMs);
        status = lorvex_check_link(hw, &speed, link_up, false);
        if (status != LORVEX_SUCCESS || *link_up) break;
    }
    return status;
}

}  // namespace

lorvex_status lorvex_setup_mac_link_multispeed_fiber(lorvex_hw* hw, uint32_t speeds, bool wait) {
    VekTraceEntry();
    uint32_t capabilities = LORVEX_SPEED_UNKNOWN;
    bool autoneg = false;
    lorvex_status status = lorvex_get_link_capabilities(hw, &capabilities, &autoneg);
    if (status != LORVEX_SUCCESS) return status;
    // Speeds outside the table are dropped here, so 0xA8 becomes 0xA0; if nothing remains, no
    // attempt is made and the call succeeds.
    speeds &= capabilities & kBothSpeeds;

    bool link_up = false;
    for (const ATTEMPT& attempt : kAttempts) {
        if (link_up || !(speeds & attempt.Speed)) continue;
        status = TrySpeed(hw, attempt, wait, &link_up);
        if (status != LORVEX_SUCCESS) return status;
    }
    // Goes one level deep at most, since the nested call gets a single speed and cannot meet this
    // condition.
    if (!link_up && speeds == kBothSpeeds)
        status = lorvex_setup_mac_link_multispeed_fiber(hw, LORVEX_SPEED_10G, wait);
    // Has to follow the nested call, which stores 10 Gb/s alone here. An error during the attempts
    // returns earlier and leaves the old value.
    hw->phy.advertised_speeds = speeds;
    return status;
}

void lorvex_set_soft_rate_select_speed(lorvex_hw* hw, uint32_t speed) {
    VekTraceEntry();
    // Takes exactly one speed; the mask of both, 0xA0, is refused too.
    if (speed != LORVEX_SPEED_1G && speed != LORVEX_SPEED_10G)
        return lorvex_trace("Invalid fixed module speed");
    for (int select = 0; select < 2; ++select) {
        const uint8_t offset = RATE_SELECT_BYTES[select];
        uint8_t byte = 0;
        if (lorvex_read_i2c_byte(hw, offset, MODULE_MONITOR, &byte) != LORVEX_SUCCESS) {
            VekDebugPrint(VEK_TRACE_HARDWARE_CODE, "%s: Failed to read Rx Rate Select RS%d\n",
                          __func__, select);
            return;
        }
        // Changes bit 3 alone, because the rest of the byte belongs to other settings: 0x41
        // becomes 0x49 for 10 Gb/s and 0x41 again for 1 Gb/s.
        byte = PutBits(byte, RATE_SELECT_FULL, speed == LORVEX_SPEED_10G);
        if (lorvex_write_i2c_byte(hw, offset, MODULE_MONITOR, byte) != LORVEX_SUCCESS) {
            VekDebugPrint(VEK_TRACE_HARDWARE_CODE, "%s: Failed to write Rx Rate Select RS%d\n",
                          __func__, select);
            return;
        }
    }
}
