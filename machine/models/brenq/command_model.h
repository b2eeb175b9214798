// For a test that plays the function's network driver: the firmware without a ring in between.
#pragma once
#include "machine/models/brenq/brenq_model.h"

// Runs the command at once, as one from the function's own queue. `buffer` is what the request's
// length and flags speak of, and takes the reply.
BRENQ_MODEL_DESCRIPTOR BrenqModelRunCommand(MACHINE_DEVICE* device,
                                            const BRENQ_MODEL_DESCRIPTOR& request,
                                            std::span<uint8_t> buffer = {});
