// The MDIO master, through which a function reaches external PHYs, and the LEDs of a copper PHY.
// Every access is one whole transaction; BRENQ_POLL_TIMEOUT after 10 ms leaves the output alone.
// A frame has five bits each for the PHY's address and for the device or clause 22 register.
#pragma once
#include <cstdint>

#include "module5/hardware/brenq_hw.h"

// The number of the function's MDIO interface; 0 until the capabilities are known.
inline uint8_t brenq_mdio_port(const brenq_hw* hw) {
    return static_cast<uint8_t>(hw->function_capabilities.mdio_port_number);
}

brenq_status brenq_read_phy_register_c22(brenq_hw* hw, uint32_t reg, uint8_t phy, uint16_t* value);
brenq_status brenq_write_phy_register_c22(brenq_hw* hw, uint32_t reg, uint8_t phy, uint16_t value);
brenq_status brenq_read_phy_register_c45(brenq_hw* hw, uint8_t device, uint16_t reg, uint8_t phy,
                                         uint16_t* value);
brenq_status brenq_write_phy_register_c45(brenq_hw* hw, uint8_t device, uint16_t reg, uint8_t phy,
                                          uint16_t value);

uint8_t brenq_get_phy_mdio_address(brenq_hw* hw, uint32_t port);

// Leaves the LED as it was. BRENQ_NOT_AVAILABLE when the PHY uses none of its LEDs.
brenq_status brenq_blink_phy_led(brenq_hw* hw, uint32_t seconds, uint32_t interval_ms);

// The register of the LED in use and its value. Without such an LED *led stays as it was.
brenq_status brenq_get_phy_led(brenq_hw* hw, uint16_t* led, uint16_t* value);

// With this in `mode`, its low 16 bits end up in the LED's register.
constexpr uint32_t BRENQ_PHY_LED_APPLY_MODE = 0x80000000;
brenq_status brenq_set_phy_led(brenq_hw* hw, bool on, uint16_t led, uint32_t mode);
