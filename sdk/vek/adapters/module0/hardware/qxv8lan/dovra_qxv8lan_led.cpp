#include "module0/hardware/qxv8lan/dovra_qxv8lan_led.h"

#include <iterator>

#include "module0/hardware/common/dovra_glue.h"
#include "module0/hardware/qxv8lan/dovra_qxv8lan_nvm.h"
#include "module0/hardware/qxv8lan/dovra_qxv8lan_registers.h"

namespace {

constexpr uint32_t YAL_LED_CONTROL = 27;
constexpr uint16_t YAL_LEDS_NORMAL = 0x00;
constexpr uint16_t YAL_LEDS_OFF = 0x26;
constexpr uint16_t YAL_LEDS_ON = 0x27;

// Each LED's field in a ZWB's control word, and its code in the NVM's word.
constexpr BIT_FIELD LED_FIELDS[] = {Bits(4, 0), Bits(9, 5), Bits(14, 10), Bits(19, 15)};
constexpr BIT_FIELD LED_CODES[] = {Bits(3, 0), Bits(7, 4), Bits(11, 8), Bits(15, 12)};
constexpr uint32_t kLedsOfPhy = 3;

// The PHY has no mode that is always on or off: its LEDs follow the link, or its inverse.
constexpr uint32_t LED_INVERT = 0x8;
constexpr BIT_FIELD LED_MODE = Bits(2, 0);
constexpr uint32_t LED_MODE_LINK_UP = 2;

// Codes 1 to 9 go through all pairs of "as it is", "on" and "off", mode 2 changing fastest.
constexpr uint32_t kLastCode = 9;
constexpr uint32_t kStates = 3;

uint32_t WithState(uint32_t control, BIT_FIELD led, uint32_t state) {
    if (state == 0) return control;
    return PutBits(control, led, state == 1 ? LED_MODE_LINK_UP : LED_MODE_LINK_UP | LED_INVERT);
}

dovra_status DriveQxvLeds(dovra_hw* hw, uint16_t on_yal, uint32_t on_mac) {
    if (hw->phy.type == dovra_phy_yal) return hw->phy.ops.write_reg(hw, YAL_LED_CONTROL, on_yal);
    dovra_write_reg(hw, DOVRA_LEDCTL, on_mac);
    return DOVRA_SUCCESS;
}

dovra_status WritePhyLeds(dovra_hw* hw, uint32_t control) {
    return hw->phy.ops.write_reg(hw, PYM_LED_CONFIG, static_cast<uint16_t>(control));
}

dovra_status DriveZwbLeds(dovra_hw* hw, uint32_t control) {
    if (dovra_read_reg(hw, DOVRA_STATUS) & DOVRA_STATUS_LINK_UP) return WritePhyLeds(hw, control);
    for (uint32_t led = 0; led < kLedsOfPhy; ++led) {
        const uint32_t field = GetBits(control, LED_FIELDS[led]);
        if (GetBits(field, LED_MODE) != LED_MODE_LINK_UP) continue;
        control = PutBits(control, LED_FIELDS[led], field ^ LED_INVERT);
    }
    return WritePhyLeds(hw, control);
}

}  // namespace

dovra_status dovra_cleanup_led_qxv8lan(dovra_hw* hw) {
    VekTraceEntry();
    return DriveQxvLeds(hw, YAL_LEDS_NORMAL, hw->mac.ledctl_default);
}

dovra_status dovra_led_on_qxv8lan(dovra_hw* hw) {
    VekTraceEntry();
    return DriveQxvLeds(hw, YAL_LEDS_ON, hw->mac.ledctl_mode2);
}

dovra_status dovra_led_off_qxv8lan(dovra_hw* hw) {
    VekTraceEntry();
    return DriveQxvLeds(hw, YAL_LEDS_OFF, hw->mac.ledctl_mode1);
}

dovra_status dovra_id_led_init_zwblan(dovra_hw* hw) {
    VekTraceEntry();
    uint16_t codes = 0;
    const dovra_status status = dovra_valid_led_default_qxv8lan(hw, &codes);
    if (status != DOVRA_SUCCESS) return status;

    dovra_mac_info& mac = hw->mac;
    mac.ledctl_default = mac.ledctl_mode1 = mac.ledctl_mode2 = dovra_read_reg(hw, DOVRA_LEDCTL);
    for (size_t led = 0; led < std::size(LED_FIELDS); ++led) {
        const uint32_t code = GetBits(codes, LED_CODES[led]);
        if (code == 0 || code > kLastCode) continue;
        mac.ledctl_mode1 = WithState(mac.ledctl_mode1, LED_FIELDS[led], (code - 1) / kStates);
        mac.ledctl_mode2 = WithState(mac.ledctl_mode2, LED_FIELDS[led], (code - 1) % kStates);
    }
    return DOVRA_SUCCESS;
}

dovra_status dovra_setup_led_zwblan(dovra_hw* hw) {
    VekTraceEntry();
    return WritePhyLeds(hw, hw->mac.ledctl_mode1);
}

dovra_status dovra_cleanup_led_zwblan(dovra_hw* hw) {
    VekTraceEntry();
    return WritePhyLeds(hw, hw->mac.ledctl_default);
}

dovra_status dovra_led_on_zwblan(dovra_hw* hw) {
    VekTraceEntry();
    return DriveZwbLeds(hw, hw->mac.ledctl_mode2);
}

dovra_status dovra_led_off_zwblan(dovra_hw* hw) {
    VekTraceEntry();
    return DriveZwbLeds(hw, hw->mac.ledctl_mode1);
}
