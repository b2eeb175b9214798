/*
 * Lights, darkens and blinks the LEDs of a port through the LED control register, the hardware
 * code's LED operations or, on a K476, the PHY's LED registers as well. Single-LED work rests on
 * two patterns kept in hw->mac, ledctl_mode1 for off and ledctl_mode2 for on, which come from the
 * NVM or from built-in codes. Setting an LED works them out only if they are lacking; blinking the
 * adapter does so each time. Both blinking calls hold the caller until they are done.
 */
#include "module0/link/k30x_leds.h"

#include <algorithm>
#include <iterator>

#include "module0/eeprom/k30x_eeprom_detection.h"
#include "module0/flash/k30x_flash_identification.h"
#include "module0/hardware/common/dovra_registers.h"
#include "module0/hardware/dovra_api.h"
#include "module0/hardware/phy/dovra_phy.h"
#include "module0/hardware/phy/dovra_phy_pages.h"
#include "module0/k30x_adapter.h"
#include "module0/k30x_register_access.h"
#include "module0/phy/k30x_phy.h"

namespace {

// One byte of the control register for each LED, the first in the lowest.
constexpr BIT_FIELD LED_BYTES[] = {Bits(7, 0), Bits(15, 8), Bits(23, 16), Bits(31, 24)};
constexpr uint32_t LED_ON = 0xE;
constexpr uint32_t LED_OFF = 0xF;

// Bit 6 in each of the first three LED bytes.
constexpr uint32_t K364_LEDS_INVERTED = 0x40'4040;

constexpr uint32_t K476_LED_ROUTING = 0x8130;
constexpr uint32_t K476_LED_ROUTING_STRAIGHT = 0x3210;

constexpr uint32_t PHY_LED_PAGE = 3;
constexpr uint32_t PHY_LED_FUNCTION = 16;
constexpr uint16_t PHY_LED_FUNCTION_KEPT = 0x00F0;
constexpr uint16_t PHY_LED_FUNCTION_BLINK = 0xBB0B;
constexpr uint32_t PHY_LED_TIMER = 18;
constexpr BIT_FIELD PHY_LED_TIMER_RATE = Bits(10, 8);
constexpr uint16_t kPhyBlinkRate = 4;

// Four bits for each LED, as the NVM would have them.
constexpr uint16_t kCodesWithoutNvm = 0x1981;

constexpr uint64_t kSecondMs = 1000;
constexpr uint64_t kPatterns = 16;
constexpr uint64_t kShortestStepMs = 100;
// The counting loop stops with one round still left, so time for four rounds gives three.
constexpr uint64_t kLeastRounds = 4;
constexpr uint64_t kK476Stretch = 5;

// The total has 64 bits and the delay takes 32, so the wait is cut into pieces of at most a
// second.
void Wait(uint64_t milliseconds) {
    while (milliseconds != 0) {
        const uint64_t part = std::min(milliseconds, kSecondMs);
        VekDelayMilliseconds(static_cast<uint32_t>(part));
        milliseconds -= part;
    }
}

// ---- The LED that identifies the adapter

bool HasLedsOnPhy(VEK_ADAPTER_HANDLE handle) {
    return K30xIsOneOf(handle->MacType, K30X_ZWB1, K30X_ZWB2, K30X_ZWBD, K30X_ZWBR);
}

// A chipset's PHY may drive the LEDs, and nothing else may have identified it yet.
void IdentifyPhyOfLeds(VEK_ADAPTER_HANDLE handle) {
    if (K30xIsChipset(handle->MacType)) (void)_VekK30xInitPhyParamsIfNeeded(handle);
}

bool HasNvm(VEK_ADAPTER_HANDLE handle) { return (handle->InitFlags & VEK_INIT_SHADOW_RAM) != 0; }

// A chipset whose LEDs are not on the PHY gets nothing here: HasNvm stays false for it, and its
// patterns come from kCodesWithoutNvm.
void SetUpNvm(VEK_ADAPTER_HANDLE handle) {
    if (!K30xIsChipset(handle->MacType)) {
        _VekK30xRefreshNvmParameters(handle);
        handle->InitFlags |= VEK_INIT_SHADOW_RAM;
    } else if (HasLedsOnPhy(handle)) {
        handle->InitFlags |= VEK_INIT_SHADOW_RAM | VEK_INIT_FLASH;
        (void)VekK30xMapAndIdFlash(handle);
    }
}

// Codes 1 to 9 pair three choices for "off" with three for "on": leave, light, darken.
void UseDefaultPatterns(dovra_mac_info* mac, uint32_t control) {
    // All three start from the present control value, which is what a choice of "leave" keeps.
    mac->ledctl_default = mac->ledctl_mode1 = mac->ledctl_mode2 = control;
    uint32_t codes = kCodesWithoutNvm;
    for (const BIT_FIELD led : LED_BYTES) {
        const auto apply = [led](uint32_t* pattern, uint32_t choice) {
            if (choice != 0) *pattern = PutBits(*pattern, led, choice == 1 ? LED_ON : LED_OFF);
        };
        // Code 8 gives pair 7: 7 / 3 = 2 darkens the LED in the off pattern and 7 % 3 = 1 lights
        // it in the on pattern. Code 1 gives pair 0, which leaves both alone. A code of 0 would
        // wrap around, so each has to be 1 to 9.
        const uint32_t pair = codes % 16 - 1;
        apply(&mac->ledctl_mode1, pair / 3);
        apply(&mac->ledctl_mode2, pair % 3);
        codes /= 16;
    }
}

void WorkOutPatterns(VEK_ADAPTER_HANDLE handle, uint32_t control) {
    dovra_hw* hw = _VekK30xHw(handle);
    if (!HasNvm(handle)) return UseDefaultPatterns(&hw->mac, control);
    uint32_t word_count = 0;
    (void)VekGetEepromSize(handle, &word_count);
    (void)dovra_id_led_init(hw);
}

// A start works them out and so does a blinking, but there may have been neither.
bool LacksPatterns(VEK_ADAPTER_HANDLE handle) {
    // Equal patterns mean that on and off would look the same, which is taken as never worked out.
    const dovra_hw* hw = _VekK30xHw(handle);
    return handle->MacType >= K30X_K300 && hw->phy.media_type != dovra_media_fiber &&
           hw->mac.ledctl_mode2 == hw->mac.ledctl_mode1;
}

// The controllers in the first branch blink by themselves, and interval_ms plays no part. For the
// others it must not be 0, or the loop would not end. The LED starts dark and a step once begun is
// finished: 1000 ms at an interval of 300 makes four steps, off, on, off, on, and takes 1200 ms.
void Blink(VEK_ADAPTER_HANDLE handle, uint64_t total_ms, uint32_t interval_ms) {
    dovra_hw* hw = _VekK30xHw(handle);
    if (handle->MacType >= K30X_K361 && handle->MacType != K30X_K364 && !HasLedsOnPhy(handle) &&
        hw->phy.type != dovra_phy_yal) {
        (void)dovra_blink_led(hw);
        Wait(total_ms);
        (void)dovra_cleanup_led(hw);
        return;
    }
    for (uint64_t step = 0; step * interval_ms < total_ms; ++step) {
        (void)VekSetLed(handle, step % 2);
        Wait(interval_ms);
    }
    (void)VekSetLed(handle, 0);  // one on a pin would stay lit
}

// ---- All LEDs of the port

void CountThroughPatterns(VEK_ADAPTER_HANDLE handle, uint64_t total_ms, uint64_t step_ms) {
    // With the shortest step a round takes 1600 ms. A total of 6400 runs at 6400, 4800 and 3200
    // and stops at 1600, after three rounds.
    for (; total_ms > kPatterns * step_ms; total_ms -= kPatterns * step_ms) {
        for (uint32_t pattern = 0; pattern < kPatterns; ++pattern) {
            uint32_t control = 0;
            for (uint32_t led = 0; led < std::size(LED_BYTES); ++led) {
                // A set bit darkens its LED, so the count goes from all lit to all dark. Pattern 5
                // darkens the first and third and writes 0x0E0F'0E0F.
                control = PutBits(control, LED_BYTES[led], pattern >> led & 1 ? LED_OFF : LED_ON);
            }
            _VekK30xWriteRegister(handle, DOVRA_LEDCTL, control);
            Wait(step_ms);
        }
    }
}

// Saves the LED routing and two PHY registers, sets them for blinking, switches the LED through
// the control register and puts everything back. The control value to restore comes from the
// caller, who read it before any change.
void BlinkK476(VEK_ADAPTER_HANDLE handle, uint64_t total_ms, uint64_t step_ms, uint32_t control) {
    const uint32_t routing = _VekReadMacRegister32Value(handle, K476_LED_ROUTING);
    _VekK30xWriteRegister(handle, K476_LED_ROUTING, K476_LED_ROUTING_STRAIGHT);
    uint16_t function = 0;
    uint16_t timer = 0;
    const auto read = [handle](uint32_t reg, uint16_t* value) {
        return VekReadPhyRegister16Ex(handle, PHY_LED_PAGE, reg, value) == VEK_SUCCESS;
    };
    // A register that could not be read is not written either, since there would be no old value
    // to put back.
    const bool has_function = read(PHY_LED_FUNCTION, &function);
    const bool has_timer = read(PHY_LED_TIMER, &timer);
    const auto write_phy = [&](uint16_t new_function, uint16_t new_timer) {
        const auto write = [handle](uint32_t reg, uint16_t value) {
            (void)VekWritePhyRegister16Ex(handle, PHY_LED_PAGE, reg, value);
        };
        if (has_function) write(PHY_LED_FUNCTION, new_function);
        if (has_timer) write(PHY_LED_TIMER, new_timer);
    };
    // Bits 4 to 7 of the function stay as they were: 0x1234 becomes 0xBB3B. In the timer only the
    // three rate bits change.
    write_phy((function & PHY_LED_FUNCTION_KEPT) | PHY_LED_FUNCTION_BLINK,
              PutBits(timer, PHY_LED_TIMER_RATE, kPhyBlinkRate));

    bool lit = false;
    for (total_ms *= kK476Stretch; total_ms > kPatterns * step_ms;
         total_ms -= kPatterns * step_ms) {
        _VekK30xWriteRegister(handle, DOVRA_LEDCTL, lit ? LED_ON : LED_OFF);
        Wait(kK476Stretch * step_ms);
        lit = !lit;
    }
    _VekK30xWriteRegister(handle, DOVRA_LEDCTL, control);
    _VekK30xWriteRegister(handle, K476_LED_ROUTING, routing);
    write_phy(function, timer);
}

}  // namespace

VEK_STATUS _VekK30xSetLed(VEK_ADAPTER_HANDLE handle, uint8_t on) {
    // A K364 is switched by the inversion bits alone and needs neither patterns nor a known PHY.
    if (handle->MacType == K30X_K364) {
        (void)_VekK30xChangeRegister(handle, DOVRA_LEDCTL, K364_LEDS_INVERTED,
                                     on != 0 ? K364_LEDS_INVERTED : 0);
        return VEK_SUCCESS;
    }
    if (LacksPatterns(handle)) {
        // Saved before SetUpNvm, which adds to them; WorkOutPatterns still needs the added flags,
        // so they go back only after it.
        const VEK_INIT_FLAGS flags = handle->InitFlags;
        if (!HasNvm(handle)) SetUpNvm(handle);
        WorkOutPatterns(handle, _VekReadMacRegister32Value(handle, DOVRA_LEDCTL));
        handle->InitFlags = flags;  // they decide whether a start resets the hardware
    }
    IdentifyPhyOfLeds(handle);
    (void)(on != 0 ? dovra_led_on : dovra_led_off)(_VekK30xHw(handle));
    return VEK_SUCCESS;
}

VEK_STATUS _VekK30xBlinkAdapterLeds(VEK_ADAPTER_HANDLE handle, uint32_t seconds,
                                    uint32_t interval_ms) {
    dovra_hw* hw = _VekK30xHw(handle);
    if (!HasNvm(handle)) SetUpNvm(handle);
    IdentifyPhyOfLeds(handle);
    // Nothing here puts the former operation back, so later PHY writes through hw take this one
    // too.
    if (HasLedsOnPhy(handle)) hw->phy.ops.write_reg = dovra_write_phy_reg_pym;
    // Before the K304 the control register is neither read nor restored, and the patterns start
    // from 0.
    const bool has_control = handle->MacType >= K30X_K304;
    const uint32_t control = has_control ? _VekReadMacRegister32Value(handle, DOVRA_LEDCTL) : 0;
    WorkOutPatterns(handle, control);
    if (HasNvm(handle)) (void)dovra_setup_led(hw);

    // A zero skips only the blinking. The set-up before it and the restoring after it still take
    // place.
    const bool blinks = seconds != 0 && interval_ms != 0;
    if (blinks) Blink(handle, seconds * kSecondMs, interval_ms);
    if (HasLedsOnPhy(handle)) {
        (void)dovra_cleanup_led(hw);
    } else if (has_control) {
        _VekK30xWriteRegister(handle, DOVRA_LEDCTL, control);
    }
    return blinks ? VEK_SUCCESS : VEK_INVALID_PARAMETER;
}

VEK_STATUS _VekK30xBlinkPortLeds(VEK_ADAPTER_HANDLE handle, uint32_t seconds,
                                 uint32_t interval_ms) {
    const uint32_t control = _VekReadMacRegister32Value(handle, DOVRA_LEDCTL);
    // An interval of 3200 ms gives steps of 200 ms; one of 1000 would give 62 and is raised to
    // 100. The total is raised in turn: 5 seconds at 100 ms a step become 6400 ms.
    const uint64_t step_ms = std::max(interval_ms / kPatterns, kShortestStepMs);
    const uint64_t total_ms = std::max(seconds * kSecondMs, kLeastRounds * kPatterns * step_ms);
    if (handle->MacType == K30X_K476) {
        BlinkK476(handle, total_ms, step_ms, control);
    } else {
        CountThroughPatterns(handle, total_ms, step_ms);
        _VekK30xWriteRegister(handle, DOVRA_LEDCTL, control);
    }
    return VEK_SUCCESS;
}
