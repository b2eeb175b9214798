// The LEDs that hang on the controller's own pins. Capability discovery says which pins these are.
#pragma once
#include <cstdint>

#include "module5/hardware/brenq_hw.h"

// The control register of a pin that drives an LED of this port, else 0.
uint32_t brenq_led_pin_register(brenq_hw* hw, uint32_t pin);

// Both work on the port's first LED that is not reserved (modes 10, 13 and 14). Without one the
// mode reads as 0 and nothing is set. Mode 12 never blinks.
uint32_t brenq_led_get(brenq_hw* hw);
void brenq_led_set(brenq_hw* hw, uint32_t mode, bool blink);
