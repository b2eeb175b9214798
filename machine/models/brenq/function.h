// What every function is given of its controller, beside its queues.
#pragma once
#include "machine/models/brenq/controller.h"

namespace brenq_model {

constexpr uint32_t INTERRUPTS_PER_FUNCTION = 64;
constexpr uint32_t INTERRUPTS_PER_VIRTUAL_FUNCTION = 5;
constexpr uint32_t VIRTUAL_FUNCTIONS_PER_FUNCTION = 16;

constexpr uint32_t FIRST_LED_PIN = 22;
constexpr uint32_t LEDS_PER_PORT = 2;

// Whether a transmit queue of the function was asked to prepare its disable.
bool IsQueuePredisabled(FUNCTION& function, uint32_t queue);

}  // namespace brenq_model
