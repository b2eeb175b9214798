#include "module0/hardware/common/dovra_led.h"

#include <iterator>

#include "module0/hardware/common/dovra_glue.h"
#include "module0/hardware/common/dovra_nvm.h"
#include "module0/hardware/common/dovra_nvm_contents.h"

namespace {

// Each LED's byte of DOVRA_LEDCTL, and its code in the NVM's word.
constexpr BIT_FIELD LED_BYTES[] = {Bits(7, 0), Bits(15, 8), Bits(23, 16), Bits(31, 24)};
constexpr BIT_FIELD LED_CODES[] = {Bits(3, 0), Bits(7, 4), Bits(11, 8), Bits(15, 12)};

constexpr uint32_t LED_BLINK = 0x80;
constexpr uint32_t LED_INVERT = 0x40;
constexpr BIT_FIELD LED_MODE = Bits(3, 0);
constexpr uint32_t LED_ON = 0xE;
constexpr uint32_t LED_OFF = 0xF;

constexpr uint32_t kKeep = 0;
constexpr uint16_t kUsualCodes = 0x8911;

struct LED_PATTERNS {
    uint32_t WhenOff;
    uint32_t WhenOn;
};

// Higher codes keep both.
// clang-format off
constexpr LED_PATTERNS kPatternsOfCode[] = {
    {kKeep, kKeep},
    {kKeep, kKeep},
    {kKeep, LED_ON},
    {kKeep, LED_OFF},
    {LED_ON, kKeep},
    {LED_ON, LED_ON},
    {LED_ON, LED_OFF},
    {LED_OFF, kKeep},
    {LED_OFF, LED_ON},
    {LED_OFF, LED_OFF},
};
// clang-format on

uint32_t WithLitLedsBlinking(const dovra_mac_info& mac) {
    uint32_t control = mac.ledctl_mode2;
    for (BIT_FIELD led : LED_BYTES) {
        const uint32_t byte = GetBits(control, led);
        const uint32_t lit = GetBits(mac.ledctl_default, led) & LED_INVERT ? LED_OFF : LED_ON;
        if (GetBits(byte, LED_MODE) != lit) continue;
        control = PutBits(control, led, PutBits(byte, LED_MODE, LED_ON) | LED_BLINK);
    }
    return control;
}

}  // namespace

dovra_status dovra_valid_led_default_generic(dovra_hw* hw, uint16_t* word) {
    VekTraceEntry();
    *word = 0;
    const dovra_status status = dovra_read_nvm_word(hw, DOVRA_NVM_LED_DEFAULTS, word);
    if (status != DOVRA_SUCCESS || dovra_is_nvm_word_unset(*word)) *word = kUsualCodes;
    return DOVRA_SUCCESS;
}

dovra_status dovra_id_led_init_generic(dovra_hw* hw) {
    VekTraceEntry();
    uint16_t codes = 0;
    const dovra_status status = hw->nvm.ops.valid_led_default(hw, &codes);
    if (status != DOVRA_SUCCESS) return status;

    dovra_mac_info& mac = hw->mac;
    mac.ledctl_default = mac.ledctl_mode1 = mac.ledctl_mode2 = dovra_read_reg(hw, DOVRA_LEDCTL);
    for (size_t led = 0; led < std::size(LED_BYTES); ++led) {
        const uint16_t code = GetBits(codes, LED_CODES[led]);
        if (code >= std::size(kPatternsOfCode)) continue;
        const auto [when_off, when_on] = kPatternsOfCode[code];
        if (when_off != kKeep)
            mac.ledctl_mode1 = PutBits(mac.ledctl_mode1, LED_BYTES[led], when_off);
        if (when_on != kKeep) mac.ledctl_mode2 = PutBits(mac.ledctl_mode2, LED_BYTES[led], when_on);
    }
    return DOVRA_SUCCESS;
}

dovra_status dovra_setup_led_generic(dovra_hw* hw) {
    VekTraceEntry();
    if (hw->mac.ops.setup_led != dovra_setup_led_generic) return DOVRA_FAIL_CONFIG;
    if (hw->phy.media_type == dovra_media_fiber) {
        hw->mac.ledctl_default = dovra_read_reg(hw, DOVRA_LEDCTL);
        const uint32_t steady = hw->mac.ledctl_default & ~(LED_BLINK | LED_INVERT);
        dovra_write_reg(hw, DOVRA_LEDCTL, PutBits(steady, LED_MODE, LED_OFF));
    } else if (hw->phy.media_type == dovra_media_copper) {
        dovra_write_reg(hw, DOVRA_LEDCTL, hw->mac.ledctl_mode1);
    }
    return DOVRA_SUCCESS;
}

dovra_status dovra_cleanup_led_generic(dovra_hw* hw) {
    VekTraceEntry();
    dovra_write_reg(hw, DOVRA_LEDCTL, hw->mac.ledctl_default);
    return DOVRA_SUCCESS;
}

dovra_status dovra_blink_led_generic(dovra_hw* hw) {
    VekTraceEntry();
    const bool fiber = hw->phy.media_type == dovra_media_fiber;
    dovra_write_reg(hw, DOVRA_LEDCTL, fiber ? LED_BLINK | LED_ON : WithLitLedsBlinking(hw->mac));
    return DOVRA_SUCCESS;
}

dovra_status dovra_led_on_generic(dovra_hw* hw) {
    VekTraceEntry();
    if (hw->phy.media_type == dovra_media_fiber) {
        dovra_drive_led_pin(hw, /*high=*/false);
    } else {
        dovra_write_reg(hw, DOVRA_LEDCTL, hw->mac.ledctl_mode2);
    }
    return DOVRA_SUCCESS;
}

dovra_status dovra_led_off_generic(dovra_hw* hw) {
    VekTraceEntry();
    if (hw->phy.media_type == dovra_media_fiber) {
        dovra_drive_led_pin(hw, /*high=*/true);
    } else {
        dovra_write_reg(hw, DOVRA_LEDCTL, hw->mac.ledctl_mode1);
    }
    return DOVRA_SUCCESS;
}

void dovra_drive_led_pin(dovra_hw* hw, bool high) {
    const uint32_t control = dovra_read_reg(hw, DOVRA_CTRL) | DOVRA_CTRL_PIN0_OUTPUT;
    dovra_write_reg(hw, DOVRA_CTRL, high ? control | DOVRA_CTRL_PIN0 : control & ~DOVRA_CTRL_PIN0);
}
