/*
 * Switches the LED of a port and lets it blink for a given time. Blinking saves the LED control
 * register, puts one more LED dark on some devices, toggles through VekSetLed and at the end
 * writes the saved value back. One device also has an LED register in its PHY, which is cleared
 * for that time and then restored.
 */
#include "module3/link/lorvex_leds.h"

#include "adapter.h"
#include "module3/hardware/common/lorvex_glue.h"
#include "module3/hardware/lorvex_api.h"
#include "module3/lorvex_adapter.h"
#include "module3/phy/lorvex_phy_access.h"
#include "vek/pci_ids.h"

namespace {

constexpr BIT_FIELD LED_1 = Bits(15, 8);
constexpr BIT_FIELD LED_0 = Bits(7, 0);
constexpr uint32_t LED_DARK = 0x4E;  // always on, inverted

constexpr LORVEX_PHY_REGISTER PHY_LED_0 = {30, 0xC430};

VEK_STATUS WritePhyLed(VEK_ADAPTER_HANDLE handle, uint16_t value) {
    return VekWritePhyRegister16Ex(handle, PHY_LED_0.Device, PHY_LED_0.Number, value);
}

}  // namespace

VEK_STATUS _VekLorvexSetLed(VEK_ADAPTER_HANDLE handle, uint8_t on) {
    const bool embedded =
        handle->MacType == VEK_MAC_V345EM_X || handle->MacType == VEK_MAC_V345EM_A;
    const uint32_t led = embedded ? 0 : 2;
    const lorvex_status status =
        (on != 0 ? lorvex_led_on : lorvex_led_off)(_VekLorvexHw(handle), led);
    return status == LORVEX_SUCCESS ? VEK_SUCCESS : VEK_HARDWARE_FAILURE;
}

VEK_STATUS _VekLorvexBlinkAdapterLeds(VEK_ADAPTER_HANDLE handle, uint32_t seconds,
                                      uint32_t interval_ms) {
    const VEK_MAC_TYPE type = handle->MacType;
    const uint16_t device = handle->Ids.DeviceId;
    lorvex_hw* hw = _VekLorvexHw(handle);
    // Read before anything is changed, since the darkening and the toggling alter this register.
    const uint32_t control = lorvex_read_confirmed_reg(hw, LORVEX_LED_CONTROL);
    if (type == VEK_MAC_V344) {
        (void)VekWriteMacRegister32(handle, LORVEX_LED_CONTROL, PutBits(control, LED_0, LED_DARK));
    } else if (type == VEK_MAC_V129 && device == VEK_DEVICE_V129_P2) {
        (void)VekWriteMacRegister32(handle, LORVEX_LED_CONTROL, PutBits(control, LED_1, LED_DARK));
    }
    const bool at_the_phy = type == VEK_MAC_V345EM_X && device == VEK_DEVICE_V345X_T1;
    uint16_t phy_control = 0;
    VEK_STATUS status = VEK_SUCCESS;
    if (at_the_phy) {
        status = VekReadPhyRegister16Ex(handle, PHY_LED_0.Device, PHY_LED_0.Number, &phy_control);
    }
    // Without a value that was read there is nothing to write back, so the PHY is then left alone.
    const bool restore_phy = at_the_phy && status == VEK_SUCCESS;
    if (restore_phy) status = WritePhyLed(handle, 0);

    // An interval of 0 would never let `elapsed` grow, so it gives no blinking at all. The product
    // is 64 bits wide, as 32 would overflow from 4294968 seconds.
    const uint64_t duration = interval_ms == 0 ? 0 : uint64_t{seconds} * 1000;
    uint8_t on = 0;
    for (uint64_t elapsed = 0; elapsed < duration; elapsed += interval_ms) {
        // Goes between 0 and 0xFF. One second at 400 ms toggles at 0, 400 and 800, so the LED is
        // lit when the loop ends; hence the call with 0 below.
        on = ~on;
        status = VekFirstFailure(status, VekSetLed(handle, on));
        VekDelayMilliseconds(interval_ms);
    }

    status = VekFirstFailure(status, VekSetLed(handle, 0));
    lorvex_write_reg(hw, LORVEX_LED_CONTROL, control);
    if (restore_phy) status = VekFirstFailure(status, WritePhyLed(handle, phy_control));
    return status;
}
