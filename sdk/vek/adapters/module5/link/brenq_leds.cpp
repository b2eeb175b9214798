/*
 * Works the port's LEDs by rewriting the control registers of the pins they hang on; a PHY's own
 * LED is left to brenq_blink_phy_led. One pass collects the pins that are set up as LEDs of this
 * port into a record indexed by pin, and a second pass writes such a record back. Blinking takes
 * the record before its first change and writes it last, which is what brings the LEDs back to
 * their earlier modes.
 */
#include "module5/link/brenq_leds.h"

#include "adapter.h"
#include "module5/brenq_adapter.h"
#include "module5/hardware/brenq_mdio.h"
#include "module5/hardware/brenq_osdep.h"
#include "module5/hardware/brenq_registers.h"
#include "module5/phy/brenq_phy.h"

namespace {

constexpr uint32_t kLedFunction = 1;
constexpr uint32_t kModeOn = 0x1F;
constexpr uint32_t kModeOff = 0;

struct LED_PINS {
    uint32_t Control[BRENQ_PIN_COUNT];  // 0: not an LED of the port
};

LED_PINS ReadLedPins(VEK_ADAPTER_HANDLE handle) {
    const uint32_t port = _VekBrenqGetPortNumber(handle);
    LED_PINS pins = {};
    for (uint32_t pin = 0; pin < BRENQ_PIN_COUNT; pin++) {
        const uint32_t control = brenq_read_register(_VekBrenqHw(handle), BRENQ_PIN_CONTROL(pin));
        // A pin that fails either test stays 0 in the record, which the writer skips. A matching
        // one cannot be 0, as its function field is 1.
        if (GetBits(control, BRENQ_PIN_CONTROL_FUNCTION) == kLedFunction &&
            GetBits(control, BRENQ_PIN_CONTROL_PORT) == port) {
            pins.Control[pin] = control;
        }
    }
    return pins;
}

void WriteLedPins(VEK_ADAPTER_HANDLE handle, const LED_PINS& pins) {
    for (uint32_t pin = 0; pin < BRENQ_PIN_COUNT; pin++) {
        if (pins.Control[pin] == 0) continue;
        brenq_write_register(_VekBrenqHw(handle), BRENQ_PIN_CONTROL(pin), pins.Control[pin]);
    }
}

}  // namespace

VEK_STATUS _VekBrenqSetLed(VEK_ADAPTER_HANDLE handle, uint8_t on) {
    LED_PINS pins = ReadLedPins(handle);
    for (uint32_t& control : pins.Control) {
        if (control == 0) continue;
        control = PutBits(control, BRENQ_PIN_CONTROL_LED_MODE, on ? kModeOn : kModeOff);
    }
    WriteLedPins(handle, pins);
    return VEK_SUCCESS;
}

VEK_STATUS _VekBrenqBlinkLeds(VEK_ADAPTER_HANDLE handle, uint32_t seconds, uint32_t interval_ms) {
    const LED_PINS original = ReadLedPins(handle);
    // An interval of 0 would never advance the loop. The product is 64 bits wide, so a large
    // `seconds` does not wrap. With 2 seconds and 300 ms the loop runs at 0 to 1800, seven steps,
    // and lasts 2100 ms.
    const uint64_t duration = interval_ms == 0 ? 0 : uint64_t{seconds} * 1000;
    bool on = true;
    for (uint64_t elapsed = 0; elapsed < duration; elapsed += interval_ms) {
        (void)VekSetLed(handle, on);
        VekDelayMilliseconds(interval_ms);
        on = !on;
    }
    (void)VekSetLed(handle, 1);
    WriteLedPins(handle, original);
    return VEK_SUCCESS;
}

VEK_STATUS _VekBrenqBlinkPhyLeds(VEK_ADAPTER_HANDLE handle, uint32_t seconds,
                                 uint32_t interval_ms) {
    const brenq_status status = brenq_blink_phy_led(_VekBrenqHw(handle), seconds, interval_ms);
    return status == BRENQ_SUCCESS ? VEK_SUCCESS : VEK_TIMEOUT;
}
