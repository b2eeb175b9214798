#include "module5/hardware/brenq_led_pins.h"

#include "module5/hardware/brenq_osdep.h"
#include "module5/hardware/brenq_registers.h"

namespace {

constexpr uint32_t kFirstLedPin = 22;
constexpr uint32_t kHighestMode = 15;
constexpr uint32_t kSteadyMode = 12;

struct led {
    uint32_t pin;
    uint32_t control;  // 0: there is none
};

bool is_reserved_mode(uint32_t mode) { return mode == 10 || mode == 13 || mode == 14; }

led find_led(brenq_hw* hw) {
    for (uint32_t pin = kFirstLedPin; pin < BRENQ_PIN_COUNT; ++pin) {
        const uint32_t control = brenq_led_pin_register(hw, pin);
        if (control != 0 && !is_reserved_mode(GetBits(control, BRENQ_PIN_CONTROL_LED_MODE))) {
            return {pin, control};
        }
    }
    return {};
}

}  // namespace

uint32_t brenq_led_pin_register(brenq_hw* hw, uint32_t pin) {
    if (pin >= BRENQ_PIN_COUNT || !hw->function_capabilities.led_pins[pin]) return 0;
    const uint32_t control = brenq_read_register(hw, BRENQ_PIN_CONTROL(pin));
    const bool ours = GetBits(control, BRENQ_PIN_CONTROL_NO_PORT) == 0 &&
                      GetBits(control, BRENQ_PIN_CONTROL_PORT) == hw->port;
    return ours ? control : 0;
}

uint32_t brenq_led_get(brenq_hw* hw) {
    return GetBits(find_led(hw).control, BRENQ_PIN_CONTROL_LED_MODE);
}

void brenq_led_set(brenq_hw* hw, uint32_t mode, bool blink) {
    if (mode > kHighestMode) brenq_trace("%s: invalid mode passed in %X\n", __func__, mode);
    auto [pin, control] = find_led(hw);
    if (control == 0) return;
    control = PutBits(control, BRENQ_PIN_CONTROL_LED_MODE, mode);
    control = PutBits(control, BRENQ_PIN_CONTROL_BLINK, blink && mode != kSteadyMode);
    brenq_write_register(hw, BRENQ_PIN_CONTROL(pin), control);
}
